// The one way to read or copy a file that may belong to a project. A project comes from anywhere, and a name in it may
// lead to a device or a pipe: reading one never ends, and four such reads hold every file of the hub, since Node has
// four threads for all of them. Other programs are handed only what `isFile` has seen.

import { closeSync, constants, fstatSync, openSync, readFileSync as readSync, type Stats } from "node:fs";
import { type FileHandle, open, rm, stat } from "node:fs/promises";

/** In bytes. Boards of 70 MB exist, and Node makes no text of more. */
const LARGEST = 512 * 1_048_576;

/** Opening a pipe waits for its writer unless told otherwise, and a terminal may become the hub's own. */
const AT_ONCE = constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOCTTY;

/**
 * Opens a file for reading. Fails for what is none, and for one of more bytes than the limit. One without a size has
 * nothing to read: there are files in /proc that never end.
 */
export async function openFile(path: string, limit = LARGEST): Promise<{ handle: FileHandle; found: Stats }> {
  const handle = await open(path, AT_ONCE);
  try {
    const found = await handle.stat();
    requirePlain(path, found, limit);
    return { handle, found };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

export function readFile(path: string, encoding?: null, limit?: number): Promise<Buffer>;
export function readFile(path: string, encoding: BufferEncoding, limit?: number): Promise<string>;
export async function readFile(
  path: string,
  encoding: BufferEncoding | null = null,
  limit = LARGEST,
): Promise<Buffer | string> {
  const { handle, found } = await openFile(path, limit);
  try {
    if (found.size > 0) return await handle.readFile(encoding);
    return encoding === null ? Buffer.alloc(0) : "";
  } finally {
    await handle.close();
  }
}

/** For worker threads, and for the small files that the hub needs before it goes on. */
export function readFileSync(path: string, encoding?: null, limit?: number): Buffer;
export function readFileSync(path: string, encoding: BufferEncoding, limit?: number): string;
export function readFileSync(path: string, encoding: BufferEncoding | null = null, limit = LARGEST): Buffer | string {
  const file = openSync(path, AT_ONCE);
  try {
    const found = fstatSync(file);
    requirePlain(path, found, limit);
    if (found.size > 0) return readSync(file, encoding);
    return encoding === null ? Buffer.alloc(0) : "";
  } finally {
    closeSync(file);
  }
}

/** In bytes. Larger ones copy no faster. */
const PIECE = 1_048_576;

/**
 * Copies a file, or leaves it where both paths lead to the same one; "wx" refuses to replace any. Node's own copy never
 * ends once its source is cut short under it, as by a program that saves in place, so this one reads to the file's end.
 */
export async function copyFile(from: string, to: string, flag: "w" | "wx" = "w"): Promise<void> {
  const { handle, found } = await openFile(from, Number.POSITIVE_INFINITY);
  try {
    const copy = await openCopy(handle, to, found.mode & 0o777, flag);
    if (copy === null) return;
    try {
      const piece = Buffer.allocUnsafe(Math.min(found.size, PIECE));
      while (piece.length > 0) {
        const { bytesRead } = await handle.read(piece);
        if (bytesRead === 0) break;
        await copy.writeFile(piece.subarray(0, bytesRead));
      }
    } catch (error) {
      await rm(to, { force: true });
      throw error;
    } finally {
      await copy.close();
    }
  } finally {
    await handle.close();
  }
}

/** Null where the path leads to the source itself, which must not be emptied. */
async function openCopy(source: FileHandle, to: string, mode: number, flag: "w" | "wx"): Promise<FileHandle | null> {
  try {
    return await open(to, "wx", mode);
  } catch (error) {
    if (flag === "wx" || (error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
  const [ours, theirs] = await Promise.all([
    source.stat({ bigint: true }),
    stat(to, { bigint: true }).catch(() => null),
  ]);
  return ours.dev === theirs?.dev && ours.ino === theirs.ino ? null : open(to, "w", mode);
}

function requirePlain(path: string, found: Stats, limit: number): void {
  if (!found.isFile()) throw refusal(`${path} is not a plain file.`, "EINVAL");
  if (found.size > limit) throw refusal(`${path} is larger than ${Math.round(limit / 1_048_576)} MB.`, "EFBIG");
}

/** With a code, as the disk's own failures have one: the file is there, and is not taken for missing. */
const refusal = (sentence: string, code: string): Error => Object.assign(new Error(sentence), { code });
