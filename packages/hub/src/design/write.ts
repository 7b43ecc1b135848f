// Guarded writes: the one way in which the hub changes files in a project folder. A list of files is written as a
// whole or not at all, and a save that another program makes at any moment either stops the write or survives it.
// There is no lock to rely on: KiCad, editors, git and file synchronisation write the same files. The order of the
// steps is the guard, so change it only with the killed and the racing writes in the tests at hand. A
// file that is replaced is at its name all the time: KiCad would save an empty sheet for one that a
// killed hub had left without its file.

import { AsyncLocalStorage } from "node:async_hooks";
import { mkdir, realpath, rm } from "node:fs/promises";
import { dirname, isAbsolute, join, posix, relative, sep } from "node:path";
import { messageOf } from "@gavrovesk/protocol/text";
import { codeOf, readFile } from "../files.js";
import { contentHash, type Disk, type Identity, idAt, look, plain, SETTLE, same, settledDisk } from "./write/disk.js";
import { beside, keepAt, moveAcross, placeAt, renameOver, symlinkExplained, take, writeNew } from "./write/place.js";
import { Trash, trashOf } from "./write/trash.js";
import { UnwritableError, whyUnwritable } from "./write/unwritable.js";

export { contentHash, linkHash } from "./write/disk.js";
export { symlinkExplained } from "./write/place.js";
export { recoverWrites } from "./write/recover.js";
export { UnwritableError } from "./write/unwritable.js";

export interface FileWrite {
  /** Relative to the root. */
  path: string;
  /** The new content, a link's target, or null to delete the file. */
  data: Uint8Array | string | null;
  /**
   * The hash of what the caller read, null when nothing may be there. A write without it replaces whatever is there,
   * and keeps in the trash what was not read.
   */
  expect?: string | null;
  /** Make a symbolic link whose target is `data`. */
  link?: boolean;
  /** Permission bits for a path without a regular file; one that is replaced keeps its own. 0644 unless given. */
  mode?: number;
}

/** What a write tells while it goes on; each is given the write's path and waited for. */
export interface WriteHooks {
  beforeSwap?(path: string): unknown;
  afterAside?(path: string): unknown;
  beforePutBack?(path: string): unknown;
}

export interface WriteOptions extends WriteHooks {
  trashRoot?: string;
}

const CHANGED = "Changed on disk since last read";

/** Files were not what the caller expected. Nothing is changed. */
export class ConflictError extends Error {
  override name = "ConflictError";
  readonly paths: string[];
  readonly reason: string;
  /** Whether another program has saved them meanwhile. */
  readonly changed: boolean;

  constructor(paths: string[], reason = CHANGED) {
    super(`${reason}: ${paths.join(", ")}`);
    this.paths = paths;
    this.reason = reason;
    this.changed = reason === CHANGED;
  }
}

/** A write failed, and these files could not be put back: each may hold the new bytes, the old ones or nothing. */
export class PartialWriteError extends Error {
  override name = "PartialWriteError";
  readonly paths: string[];

  constructor(failure: unknown, paths: string[]) {
    const message = messageOf(failure);
    super(`Write failed (${message}), and these files could not be reverted: ${paths.join(", ")}`, { cause: failure });
    this.paths = paths;
  }
}

/**
 * Asked first by every write made within its context, which waits for it; it throws to refuse. So a
 * Plan chat's tools can't write.
 */
export const writeCheck = new AsyncLocalStorage<
  (root: string, paths: string[], writes: readonly FileWrite[]) => unknown
>();

/** Told of every write made within its context as soon as the files are in place. */
export const writeWitness = new AsyncLocalStorage<
  (root: string, paths: string[], writes: readonly FileWrite[]) => Promise<void>
>();

interface Planned {
  write: FileWrite;
  path: string;
  found: Disk;
  /** The identity that proves the file unchanged; null when it was written too shortly before it was read. */
  trusted: Identity | null;
}

type Step =
  | { did: "created"; file: Planned }
  | { did: "replaced"; file: Planned; old: string }
  | { did: "trashed"; file: Planned; trash: string };

/** Applies the writes in their order, all or nothing. Answers the trash folder that they used, or null. */
export async function writeFiles(
  root: string,
  writes: readonly FileWrite[],
  options: WriteOptions = {},
): Promise<{ trash: string | null }> {
  await writeCheck.getStore()?.(
    root,
    writes.map((write) => write.path),
    writes,
  );
  const trash = new Trash(options.trashRoot ?? trashOf(root));
  const realRoot = await realpath(root);

  const files: Planned[] = [];
  for (const write of writes) files.push(await plan(root, realRoot, write));
  for (const file of files) await refuseLink(file);
  refuse(
    files.filter(({ write, found }) => write.expect !== undefined && write.expect !== found.hash),
    undefined,
  );
  refuse(
    files.filter(({ found }) => found.kind === "other"),
    "Not a regular file, so not replaced",
  );

  const staged = await stage(files, trash);
  const steps: Step[] = [];
  try {
    for (const file of files) {
      await options.beforeSwap?.(file.write.path);
      if (file.write.data === null) await remove(file, trash, steps);
      else if (await swap(file, staged.get(file)!, steps, options)) staged.delete(file);
      else throw new ConflictError([file.write.path]);
    }
  } catch (error) {
    const left = await putBack(steps, trash, options);
    await unstage(staged, trash);
    throw left.length > 0 ? new PartialWriteError(error, left) : error;
  }

  await writeWitness.getStore()?.(
    root,
    writes.map((write) => write.path),
    writes,
  );
  for (const step of steps) if (step.did === "replaced") await forget(step.file, step.old, trash).catch(() => {});
  return { trash: trash.folder };
}

/** The absolute path of a project file that somebody names; the name must stay inside the root. */
export function inside(root: string, path: string): string {
  const normal = posix.normalize(path.split(sep).join("/"));
  if (normal === "." || normal === "./" || normal === ".." || normal.startsWith("../") || posix.isAbsolute(normal))
    throw new Error(`Not a file in the project: ${path}`);
  return join(root, normal);
}

/** Fails when a link on the way to a file leads out of the root. */
export async function contained(realRoot: string, file: string, path: string): Promise<void> {
  let folder = dirname(file);
  let real: string;
  for (;;) {
    try {
      real = await realpath(folder);
      break;
    } catch (error) {
      if (codeOf(error) !== "ENOENT" || dirname(folder) === folder) throw error;
      folder = dirname(folder);
    }
  }
  const way = relative(realRoot, real);
  if (way === ".." || way.startsWith(`..${sep}`) || isAbsolute(way))
    throw new Error(`${path} is outside the project (via a link to ${real}).`);
}

async function plan(root: string, realRoot: string, write: FileWrite): Promise<Planned> {
  const path = inside(root, write.path);
  const inTheWay = (error: unknown): never => {
    if (codeOf(error) !== "ENOTDIR") throw error;
    throw new UnwritableError(`${write.path} can’t be written: a file stands where one of its folders should be`);
  };
  await contained(realRoot, path, write.path).catch(inTheWay);
  const begun = BigInt(Date.now()) * 1_000_000n;
  const found = await settledDisk(path).catch(inTheWay);
  return { write, path, found, trusted: found.id && found.id.mtime + SETTLE < begun ? found.id : null };
}

/** A file that was read through a link has not changed, as its hash would have it: trying again is of no use. */
async function refuseLink({ write, path, found }: Planned): Promise<void> {
  if (found.kind !== "link" || !write.expect || write.expect === found.hash) return;
  // where the link leads nowhere, it is a conflict after all
  const behind = await readFile(path).catch(() => null);
  if (behind && contentHash(behind) === write.expect)
    throw new UnwritableError(`${write.path} is a link to ${found.target}, and Vesk does not write through links`);
}

function refuse(files: Planned[], reason: string | undefined): void {
  if (files.length > 0)
    throw new ConflictError(
      files.map((file) => file.write.path),
      reason,
    );
}

/** Writes the new bytes to hidden files beside their targets, flushed to the disk before any old file is touched. */
async function stage(files: Planned[], trash: Trash): Promise<Map<Planned, string>> {
  const staged = new Map<Planned, string>();
  for (const file of files) {
    const { write, found } = file;
    if (write.data === null) continue;
    try {
      await mkdir(dirname(file.path), { recursive: true });
      const hidden = beside(file.path, "tmp");
      if (write.link) await symlinkExplained(textOf(write.data), hidden);
      else await writeNew(hidden, write.data, found.mode ?? write.mode ?? 0o644);
      staged.set(file, hidden);
    } catch (error) {
      await unstage(staged, trash);
      throw await whyUnwritable(dirname(file.path), error);
    }
  }
  return staged;
}

async function unstage(staged: Map<Planned, string>, trash: Trash): Promise<void> {
  for (const [file, hidden] of staged)
    await isForeign(file, hidden)
      .then((foreign) => (foreign ? trash.keep(hidden, file.write.path) : rm(hidden, { force: true })))
      .catch(() => {});
}

/** Whether another program's save has changed places with a staged file. */
async function isForeign({ write }: Planned, hidden: string): Promise<boolean> {
  const { hash } = await settledDisk(hidden);
  return hash !== null && hash !== contentHash(write.data!, write.link);
}

/** The file at its name if it is still what was read, else null. */
function asRead(file: Planned): Promise<Identity | null> {
  return look(file.path, file.found.hash, file.trusted);
}

async function remove(file: Planned, trash: Trash, steps: Step[]): Promise<void> {
  if (file.found.kind === "none") return;
  const conflict = () => new ConflictError([file.write.path]);
  const seen = await asRead(file);
  if (!seen) throw conflict();
  const to = await trash.place(file.write.path);
  const moved = await moveAcross(file.path, to);
  if (moved === null) throw conflict();
  steps.push({ did: "trashed", file, trash: to });
  const arrived = moved ? same(await idAt(to), seen) : (await settledDisk(to)).hash === file.found.hash;
  if (!arrived) throw conflict();
}

/**
 * Puts a staged file at its name, and notes that in `steps`, so that it can be put back whatever comes next. A guarded
 * write gives up when another program saves meanwhile; a free one sets that save aside too.
 */
async function swap(file: Planned, staged: string, steps: Step[], hooks: WriteHooks): Promise<boolean> {
  const { path, write } = file;
  const guarded = write.expect !== undefined;
  let present = file.found.kind !== "none";
  for (let tries = 0; tries < 5; tries++) {
    if (!present) {
      if (await placeAt(staged, path)) {
        steps.push({ did: "created", file });
        return true;
      }
      if (guarded) return false;
      present = true;
      continue;
    }

    const seen = guarded ? await asRead(file) : await idAt(path);
    if (!seen) {
      if (guarded) return false;
      present = false;
      continue;
    }
    if (!plain(seen)) return false;
    const old = await replace(file, staged, seen, hooks);
    if (old) {
      steps.push({ did: "replaced", file, old });
      return true;
    }
    if (guarded || (await isForeign(file, staged))) return false;
  }
  return false;
}

/** Renames a staged file over the one seen. Answers where that one is kept, or null when it is there no more. */
async function replace(file: Planned, staged: string, seen: Identity, hooks: WriteHooks): Promise<string | null> {
  const { path, write, found, trusted } = file;
  const old = beside(path, "old");
  const kept = await keepAt(path, old);
  if (!kept) return null;
  let done = false;
  try {
    await hooks.afterAside?.(write.path);
    // a copy, unlike a second name, doesn't tell afterwards what was written into the file meanwhile
    const byStatus = kept === "linked" || write.expect === undefined || trusted !== null;
    const now = byStatus ? seen : await look(path, found.hash, null);
    done = now !== null && (await renameOver(staged, path, now));
  } finally {
    if (!done) await rm(old, { force: true });
  }
  return done ? old : null;
}

/** Removes a replaced file, or keeps it in the trash when its bytes are not those that were read. */
async function forget(file: Planned, old: string, trash: Trash): Promise<void> {
  if (await look(old, file.found.hash, file.trusted)) await rm(old);
  else await trash.keep(old, file.write.path);
}

/**
 * Undoes the steps, newest first, and answers the paths that could not be undone. What another program put at a name
 * meanwhile stays there; what it displaced goes to the trash.
 */
async function putBack(steps: Step[], trash: Trash, hooks: WriteHooks): Promise<string[]> {
  const left = new Set<string>();
  for (const step of steps.toReversed()) {
    try {
      await undo(step, trash, hooks);
    } catch {
      left.add(step.file.write.path);
    }
  }
  return [...left];
}

async function undo(step: Step, trash: Trash, hooks: WriteHooks): Promise<void> {
  const { path, write } = step.file;
  if (step.did === "trashed") {
    await hooks.beforePutBack?.(write.path);
    await placeAt(step.trash, path);
    return;
  }

  const ours = contentHash(write.data!, write.link);
  if (step.did === "replaced") {
    await hooks.beforePutBack?.(write.path);
    const now = await look(path, ours, null);
    if (now && (await renameOver(step.old, path, now))) return;
    if (!(await placeAt(step.old, path))) await trash.keep(step.old, write.path);
    return;
  }

  const seen = await look(path, ours, null);
  await hooks.beforePutBack?.(write.path);
  const off = beside(path, "off");
  if (!seen || !(await take(path, off))) return;
  // somebody saved in between
  if (!same(await idAt(off), seen) && (await placeAt(off, path))) return;
  if ((await settledDisk(off)).hash === ours) await rm(off);
  else await trash.keep(off, write.path);
}

function textOf(data: Uint8Array | string): string {
  return typeof data === "string" ? data : Buffer.from(data).toString("utf8");
}
