// In which order KiCad plots a schematic's pages. KiCad 9.0 goes level by level, and on each by page number. KiCad 10.0
// follows the hierarchy, the sheets on a page by their numbers, and first gives a repeated
// number the smallest free one.

import { plainOrder } from "@gavrovesk/protocol/order";

export interface Page<Use> {
  use: Use;
  number: string;
  /** How far below the root. */
  level: number;
}

/** `pages` are in the order of the hierarchy, each before those below it. */
export const inPlotOrder = <Use>(pages: readonly Page<Use>[], major: number): Page<Use>[] =>
  major < 10 ? pages.toSorted((a, b) => a.level - b.level || byNumber(a, b)) : alongHierarchy(renumbered(pages));

function alongHierarchy<Use>([top, ...below]: readonly Page<Use>[]): Page<Use>[] {
  if (!top) return [];
  const branches: Page<Use>[][] = [];
  for (const page of below) {
    if (page.level === top.level + 1) branches.push([page]);
    else branches.at(-1)!.push(page);
  }
  return [top, ...branches.sort(([a], [b]) => byNumber(a!, b!)).flatMap(alongHierarchy)];
}

/** Of equal numbers the one that comes first in the hierarchy stays. */
function renumbered<Use>(pages: readonly Page<Use>[]): Page<Use>[] {
  const taken = new Set(pages.map(({ number }) => number));
  const met = new Set<string>();
  const given = new Map<Page<Use>, string>();
  let free = 1;
  for (const page of pages.toSorted(byNumber)) {
    if (met.has(page.number)) {
      while (taken.has(`${free}`)) free++;
      given.set(page, `${free++}`);
    }
    met.add(page.number);
  }
  return pages.map((page) => ({ ...page, number: given.get(page) ?? page.number }));
}

/** Whole numbers come before all others, in which runs of digits count as numbers. */
function byNumber({ number: a }: Page<unknown>, { number: b }: Page<unknown>): number {
  const [first, second] = [a, b].map((page) => (/^[+-]?\d+$/.test(page) ? Number(page) : Number.POSITIVE_INFINITY));
  if (first !== second) return first! < second! ? -1 : 1;
  const padded = (page: string) => page.replace(/\d+/g, (digits) => digits.padStart(12, "0"));
  return first === Number.POSITIVE_INFINITY ? plainOrder(padded(a), padded(b)) : 0;
}
