// Hashes of texts, bytes and files, in hexadecimal digits.

import { createHash, type Hash } from "node:crypto";
import { giveWay } from "../giveway.js";
import { openFile } from "./plain.js";
import { unlessUnchanged } from "./unchanged.js";

export function sha256(data: string | Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}

/** Large boards are hashed in pieces, so that the hub goes on with its other work meanwhile. */
const PIECE = 4 * 1024 * 1024;

/** The digest of these bytes after a header, in hexadecimal digits. */
export async function digest(algorithm: string, data: Uint8Array, header = ""): Promise<string> {
  const hash = createHash(algorithm).update(header);
  for (let at = 0; at < data.length; at += PIECE) {
    if (at > 0) await giveWay();
    hash.update(data.subarray(at, at + PIECE));
  }
  return hash.digest("hex");
}

/** The SHA-256 of a file, which is never in memory as a whole. */
export async function hashFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  await addFile(hash, path);
  return hash.digest("hex");
}

/** A library in a project can have thousands of footprints. */
const HASHES_KEPT = 10_000;

/** The same for what is made of a file: it is read only when it may have changed. What guards a write reads it. */
export const knownHash = unlessUnchanged(HASHES_KEPT, hashFile);

/** Adds a file's bytes to a hash, a piece at a time, since a board can be large. */
export async function addFile(hash: Hash, file: string): Promise<void> {
  const { handle, found } = await openFile(file, Number.POSITIVE_INFINITY);
  try {
    if (found.size === 0) return;
    // One buffer for all pieces: a stream makes and copies a new one for each, which takes longer than
    // hashing it. It is no larger than the file, since a large one for each of a library's footprints
    // keeps the garbage collector busy.
    const piece = Buffer.allocUnsafe(Math.min(found.size, 1 << 19));
    for (;;) {
      const { bytesRead } = await handle.read(piece, 0, piece.length, null);
      if (bytesRead === 0) return;
      hash.update(piece.subarray(0, bytesRead));
    }
  } finally {
    await handle.close();
  }
}
