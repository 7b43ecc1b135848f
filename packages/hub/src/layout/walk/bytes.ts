// A design's files as the walk keeps them: in memory that threads share, since copying 70 MB
// to one holds the hub's loop.

import { createHash } from "node:crypto";
import { giveWay } from "../../giveway.js";

export async function shared(data: Uint8Array): Promise<Uint8Array> {
  const copy = new Uint8Array(new SharedArrayBuffer(data.length));
  await inPieces(data, (piece, from) => copy.set(piece, from));
  return copy;
}

export async function shaOf(data: Uint8Array): Promise<string> {
  const hash = createHash("sha256");
  await inPieces(data, (piece) => hash.update(piece));
  return hash.digest("hex");
}

export const textOf = (data: Uint8Array): string =>
  Buffer.from(data.buffer, data.byteOffset, data.length).toString("utf8");

/** A few milliseconds of work at a time: several readers may share one turn of the loop. */
const AT_ONCE = 1 << 20;

async function inPieces(data: Uint8Array, take: (piece: Uint8Array, from: number) => void): Promise<void> {
  for (let from = 0; from < data.length; from += AT_ONCE) {
    if (from > 0) await giveWay();
    take(data.subarray(from, from + AT_ONCE), from);
  }
}
