// Hashes of texts, bytes and files, in hexadecimal digits.

import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";

export function sha256(data: string | Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}

/** Large boards are hashed in pieces, so that the hub goes on with its other work meanwhile. */
const PIECE = 4 * 1024 * 1024;

/** The digest of these bytes after a header, in hexadecimal digits. */
export async function digest(algorithm: string, data: Uint8Array, header = ""): Promise<string> {
  const hash = createHash(algorithm).update(header);
  for (let at = 0; at < data.length; at += PIECE) {
    if (at > 0) await new Promise(setImmediate);
    hash.update(data.subarray(at, at + PIECE));
  }
  return hash.digest("hex");
}

/** The SHA-256 of a file, which is never in memory as a whole. */
export async function hashFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(path, { highWaterMark: PIECE })) hash.update(piece);
  return hash.digest("hex");
}
