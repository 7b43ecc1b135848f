// Long lists cross between the hub and a thread in pieces of JSON. A large design's netlist has many megabytes, and
// would hold the hub's loop for a few tenths of a second if it were copied, written or read in one go.

import { giveWay } from "../giveway.js";

const ITEMS = 200;

/** The list's piece of this number; null beyond its end. */
export const pieceOf = (list: readonly unknown[], number: number): string | null =>
  number * ITEMS < list.length ? JSON.stringify(list.slice(number * ITEMS, (number + 1) * ITEMS)) : null;

export const piecesOf = (list: readonly unknown[]): string[] =>
  Array.from({ length: Math.ceil(list.length / ITEMS) }, (_, number) => pieceOf(list, number)!);

/** Puts a list together again, giving way between its pieces. */
export async function fromPieces<Item>(
  piece: (number: number) => Promise<string | null> | string | undefined,
): Promise<Item[]> {
  const list: Item[] = [];
  for (let number = 0; ; number++) {
    const json = await piece(number);
    if (!json) return list;
    list.push(...JSON.parse(json));
    await giveWay();
  }
}
