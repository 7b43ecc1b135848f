// A person's change of something that others have changed meanwhile.

import { isRecord, stableJson } from "@gavrovesk/protocol/json";

/**
 * `mine` was made from `was`, which is `theirs` by now. In a list the two changes meet item by item. Where both have
 * changed the same thing, the answer holds the person's, and `onClash` is called.
 */
export function laidOver<Value>(was: Value, mine: Value, theirs: Value, onClash: () => void): Value {
  if (isSame(mine, was) || isSame(mine, theirs)) return theirs;
  if (isSame(theirs, was)) return mine;
  if (Array.isArray(was) && Array.isArray(mine) && Array.isArray(theirs)) {
    const byName = (list: unknown[]) => new Map(list.map((item) => [nameOf(item), item]));
    const [before, own, now] = [byName(was), byName(mine), byName(theirs)];
    const names = [...new Set([...own.keys(), ...now.keys()])];
    return names.flatMap((name) => laidOver(before.get(name), own.get(name), now.get(name), onClash) ?? []) as Value;
  }
  onClash();
  return mine;
}

/** What tells a list's items apart. */
const nameOf = (item: unknown): unknown => (isRecord(item) ? (item.id ?? item.ref) : item);

export const isSame = (a: unknown, b: unknown): boolean => stableJson(a) === stableJson(b);
