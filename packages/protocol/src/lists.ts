// What is often done with lists of names and figures.

import { naturalOrder } from "./order.js";

/** Each once, in the order met. */
export const unique = <T>(items: Iterable<T>): T[] => [...new Set(items)];

/** Each name once, in natural order. */
export const sortedNames = (names: Iterable<string>): string[] => unique(names).sort(naturalOrder);

/** A list as somebody changed it from `was` to `mine`, laid over what others have made of it meanwhile. */
export function changedList<T>(was: readonly T[], mine: readonly T[], theirs: readonly T[]): T[] {
  const kept = mine.filter((item) => theirs.includes(item) || !was.includes(item));
  return unique([...kept, ...theirs.filter((item) => !was.includes(item))]);
}

/** The items by their keys, both in the order met. */
export function groupBy<T, Key>(items: Iterable<T>, keyOf: (item: T) => Key): Map<Key, T[]> {
  const groups = new Map<Key, T[]>();
  for (const item of items) {
    const key = keyOf(item);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
}

/** The first item of the greatest measure. */
export function greatest<T>(items: Iterable<T>, measure: (item: T) => number): T | undefined {
  let best: { item: T; value: number } | undefined;
  for (const item of items) {
    const value = measure(item);
    if (!best || value > best.value) best = { item, value };
  }
  return best?.item;
}

export const sum = (values: readonly number[]): number => values.reduce((total, value) => total + value, 0);
