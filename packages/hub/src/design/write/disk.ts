// What is at a path, and whether it is still the same. Most files are proved unchanged by their status alone; within
// two seconds of a file's last write its status proves nothing, and its bytes are hashed again.

import { type BigIntStats, constants, lstatSync } from "node:fs";
import { lstat, readlink } from "node:fs/promises";
import { codeOf, hashFile, sha256 } from "../../files.js";

/** A file as its status tells it, links not followed. */
export interface Identity {
  dev: bigint;
  ino: bigint;
  /** The type bits of the mode. */
  type: bigint;
  size: bigint;
  /** Modification time in nanoseconds. */
  mtime: bigint;
}

export interface Disk {
  kind: "none" | "link" | "file" | "other";
  /** The SHA-256 of a file's bytes, the link hash of a link, null for nothing. */
  hash: string | null;
  /** The permission bits of a regular file. */
  mode: number | null;
  id: Identity | null;
  target?: string;
}

/**
 * The coarsest modification time of the file systems met, in nanoseconds (FAT 2 s, HFS+ 1 s, exFAT 10 ms). Within it a
 * file can be rewritten in place at the same size and keep its identity.
 */
export const SETTLE = 2_000_000_000n;

const TYPE = BigInt(constants.S_IFMT);
const REGULAR = BigInt(constants.S_IFREG);
const LINK = BigInt(constants.S_IFLNK);

export function linkHash(target: string): string {
  return sha256(`symlink\0${target}`);
}

/** The hash that an expectation compares with, for content about to be written. */
export function contentHash(data: string | Uint8Array, link = false): string {
  return link ? linkHash(typeof data === "string" ? data : Buffer.from(data).toString("utf8")) : sha256(data);
}

export function idOf(stat: BigIntStats): Identity {
  return { dev: stat.dev, ino: stat.ino, type: stat.mode & TYPE, size: stat.size, mtime: stat.mtimeNs };
}

/** The same file, not written since. FAT renumbers an empty file when it is renamed, so its number doesn't count. */
export function same(a: Identity | null, b: Identity | null): boolean {
  if (!a || !b) return false;
  if (a.dev !== b.dev || a.type !== b.type || a.size !== b.size || a.mtime !== b.mtime) return false;
  return a.ino === b.ino || a.size === 0n;
}

/** A regular file or a symbolic link. */
export function plain(id: Identity): boolean {
  return id.type === REGULAR || id.type === LINK;
}

/** The identity of whatever is at a path, or null. */
export async function idAt(path: string): Promise<Identity | null> {
  try {
    return idOf(await lstat(path, { bigint: true }));
  } catch (error) {
    if (codeOf(error) === "ENOENT") return null;
    throw error;
  }
}

/** The same without a pause, for what must follow at once. */
export function idNow(path: string): Identity | null {
  const stat = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return stat ? idOf(stat) : null;
}

/** What is at a path. The status is taken before the bytes are read, so a later write shows in it. */
async function disk(path: string): Promise<Disk> {
  let stat: BigIntStats;
  try {
    stat = await lstat(path, { bigint: true });
  } catch (error) {
    if (codeOf(error) === "ENOENT") return { kind: "none", hash: null, mode: null, id: null };
    throw error;
  }
  const id = idOf(stat);
  if (id.type === LINK) {
    const target = await readlink(path);
    return { kind: "link", hash: linkHash(target), mode: null, id, target };
  }
  if (id.type === REGULAR) return { kind: "file", hash: await hashFile(path), mode: Number(stat.mode & 0o7777n), id };
  return { kind: "other", hash: `other:${stat.mode}`, mode: null, id: null };
}

const MOVED = new Set(["ENOENT", "ENOTDIR", "EINVAL", "EISDIR"]);

/** What is at a path, read again when the name changes hands between its status and its bytes. */
export async function settledDisk(path: string): Promise<Disk> {
  for (let reads = 1; ; reads++) {
    try {
      return await disk(path);
    } catch (error) {
      if (reads === 5 || !MOVED.has(codeOf(error) ?? "")) throw error;
    }
  }
}

/**
 * The identity of the file at a path if it is the one with this hash, else null. A trusted identity stands for its
 * bytes; without one they are read where they are: the name is never emptied in order to look.
 */
export async function look(path: string, hash: string | null, trusted: Identity | null): Promise<Identity | null> {
  const id = await idAt(path);
  if (!id) return null;
  if (same(id, trusted)) return id;
  const now = await settledDisk(path);
  return now.hash === hash ? now.id : null;
}
