// Plans how a project folder comes to hold another version of the design. Nothing is written here; but a plan is only
// made while every file on disk still holds the version that the caller has just recorded, so that a restore never
// throws away later work.

import { type BigIntStats, constants } from "node:fs";
import { lstat, readdir, readlink } from "node:fs/promises";
import { join } from "node:path";
import { groupBy } from "@gavrovesk/protocol/lists";
import type { FileChange } from "@gavrovesk/protocol/state";
import { codeOf, digest, readFile } from "../files.js";
import {
  type BlobHasher,
  type Chain,
  type DesignHistory,
  isLfsPointer,
  type RawChange,
  type TreeEntry,
} from "../history.js";
import { folded } from "../paths.js";
import { type Identity, idOf, same } from "./write/disk.js";
import { ConflictError, type FileWrite, linkHash } from "./write.js";

export interface RestorePlan {
  /** For `writeFiles`; each path is the file's name as it is on disk now. */
  writes: FileWrite[];
  /** What changes, under the history's names. */
  files: FileChange[];
  /** Names to correct after the writes: the disk has them in other letter case. A rename that fails is no failure. */
  renames: { from: string; to: string }[];
}

export interface RestoreOptions {
  /** Only these files. */
  only?: ReadonlySet<string>;
  /** Earlier names of files, which stay as they are called now. */
  renamed?: ReadonlyMap<string, string> | undefined;
  /** The chain on which the base was just recorded. */
  chain?: Chain | string;
  /** The plan approves staged changes. */
  approval?: boolean;
  /** A file whose recorded version is the one in KiCad's memory; the one on disk has this hash. */
  held?: { path: string; expect: string };
}

/** A change whose old path may differ from the new one in letter case. */
export type CasedChange = RawChange & { oldPath?: string };

/** Why a restore gave up: another program has saved a file while it was at work. */
export const CHANGED_MEANWHILE = "Changed on disk during restore (nothing was restored; try again)";
/** The same for the board in KiCad's editor. */
export const EDITED_MEANWHILE = "Changed in KiCad during restore (nothing was restored; try again)";

const SUBMODULE = "160000";
const LINK = "120000";
const NOT_A_FILE = "not-a-file";

/** How the project folder gets from one version of the design to another. */
export async function planRestore(
  history: DesignHistory,
  root: string,
  base: string,
  target: string,
  options: RestoreOptions = {},
): Promise<RestorePlan> {
  const raw = underNames(await history.diffRaw(base, target), options.renamed).filter(
    (change) => change.oldMode !== SUBMODULE && change.newMode !== SUBMODULE,
  );
  const fold = await history.ignoresCase();
  let changes: CasedChange[] = fold ? pairCases(raw) : raw;
  if (changes.some(({ newBlob }) => newBlob === null)) {
    const leftOut = await history.leftOutOf(target, base);
    changes = changes.filter(({ newBlob, path }) => newBlob !== null || !leftOut.has(path));
  }
  const { only } = options;
  if (only)
    changes = changes.filter(({ path, oldPath }) => only.has(path) || (oldPath !== undefined && only.has(oldPath)));

  const names = new Map<CasedChange, string>();
  for (const change of changes) {
    const name = await nameOnDisk(root, change.oldPath ?? change.path, fold);
    if (name !== null) names.set(change, name);
  }
  const hashes = await learn(history, root, changes, names, options);
  const contents = await readContents(
    history,
    changes.filter((change) => change.newBlob !== null && !(change.status === "A" && names.has(change))),
  );

  const plan: RestorePlan = { writes: [], files: [], renames: [] };
  for (const change of changes) {
    const { path } = change;
    // the history leaves this file out, and so does the restore
    if (change.status === "A" && names.has(change)) continue;
    const expect = hashes.get(change) ?? null;
    const name = expect === null ? null : names.get(change)!;
    if (change.newBlob === null) {
      if (name === null) continue;
      plan.writes.push({ path: name, data: null, expect });
      plan.files.push({ status: "D", path });
      continue;
    }
    const data = contents.get(change)!;
    const link = change.newMode === LINK;
    if (!link && isLfsPointer(data) && !(name !== null && (await holdsPointer(join(root, name)))))
      throw new Error(
        `${path} is stored in Git LFS, and git could not provide its contents. Nothing was restored. Check that git-lfs is installed.`,
      );
    plan.writes.push({
      path: name ?? path,
      data,
      expect,
      ...(link && { link }),
      ...(change.newMode === "100755" && { mode: 0o755 }),
    });
    plan.files.push({ status: name === null ? "A" : "M", path });
    if (name !== null && !sameName(name, path)) plan.renames.push({ from: name, to: path });
  }
  return plan;
}

interface Learnt {
  change: CasedChange;
  name: string;
  stat: Identity | null;
  hash: string;
  /** What git would store for the file; null while git has not been asked. */
  blob: string | null;
}

/**
 * The hash of every file that is on disk and that the base has. Fails when one of them no longer holds the base's
 * version.
 */
async function learn(
  history: DesignHistory,
  root: string,
  changes: readonly CasedChange[],
  names: ReadonlyMap<CasedChange, string>,
  { chain, approval, held }: RestoreOptions,
): Promise<Map<CasedChange, string>> {
  const present = changes.filter((change) => change.status !== "A" && names.has(change));
  const hasher = await history.blobHasher(
    present.map((change) => names.get(change)!),
    chain,
  );
  const learnt: Learnt[] = [];
  for (const change of present) {
    const name = names.get(change)!;
    if (held && (change.path === held.path || change.oldPath === held.path))
      learnt.push({ change, name, stat: null, hash: held.expect, blob: change.oldBlob });
    else {
      const found = await readFound(root, name, hasher);
      if (found) learnt.push({ change, name, ...found });
    }
  }

  const changed = new Set<Learnt>();
  const moved = async (file: Learnt) => !same(await statusAt(join(root, file.name)), file.stat);
  const waiting = learnt.filter((file) => file.blob === null);
  let failure: unknown = null;
  let blobs: string[] = [];
  try {
    blobs = await hasher.onDisk(waiting.map((file) => file.name));
  } catch (error) {
    failure = error;
  }
  for (const file of waiting) if (await moved(file)) changed.add(file);
  if (failure !== null && changed.size === 0) throw failure;
  for (const [i, file] of waiting.entries()) file.blob = blobs[i] ?? null;

  // Line ends can make git store a file otherwise than its bytes say; then the chain's own staging decides.
  const differing = learnt.filter(
    (file) => file.blob !== null && file.blob !== file.change.oldBlob && !changed.has(file),
  );
  const indexed = chain === undefined ? [] : await hasher.indexed(differing.map((file) => file.name));
  for (const [i, file] of differing.entries())
    if ((indexed[i] ?? null) !== file.change.oldBlob || (await moved(file))) changed.add(file);

  if (changed.size > 0)
    throw new ConflictError(
      learnt.filter((file) => changed.has(file)).map(({ change }) => change.oldPath ?? change.path),
      approval ? "Changed on disk during approval (nothing was written; try again)" : CHANGED_MEANWHILE,
    );
  return new Map(learnt.map((file) => [file.change, file.hash]));
}

async function readFound(
  root: string,
  name: string,
  hasher: BlobHasher,
): Promise<Pick<Learnt, "stat" | "hash" | "blob"> | null> {
  const path = join(root, name);
  const stat = await statusAt(path);
  if (!stat) return null;
  try {
    if (stat.type === BigInt(constants.S_IFLNK)) {
      const target = await readlink(path);
      return { stat, hash: linkHash(target), blob: await hasher.link(target) };
    }
    if (stat.type === BigInt(constants.S_IFREG)) {
      const data = await readFile(path, null, Number.POSITIVE_INFINITY);
      return { stat, hash: await digest("sha256", data), blob: await hasher.asIs(data, name) };
    }
  } catch (error) {
    if (codeOf(error) === "ENOENT") return null;
    throw error;
  }
  return { stat, hash: NOT_A_FILE, blob: NOT_A_FILE };
}

async function statusAt(path: string): Promise<Identity | null> {
  const stat: BigIntStats | null = await lstat(path, { bigint: true }).catch((error) => {
    if (codeOf(error) === "ENOENT" || codeOf(error) === "ENOTDIR") return null;
    throw error;
  });
  return stat && idOf(stat);
}

/** The write that gives a path what a version has there; `files` are the version's. */
export async function asRecorded(
  history: DesignHistory,
  files: ReadonlyMap<string, TreeEntry>,
  path: string,
): Promise<FileWrite> {
  const entry = files.get(path);
  if (!entry) return { path, data: null };
  const { mode, blob } = entry;
  if (mode === LINK) return { path, data: await history.readRaw(blob), link: true };
  const [data] = await history.readBlobs([{ blob, path }]);
  return { path, data: data!, mode: mode === "100755" ? 0o755 : 0o644 };
}

/** What to write for each change: files as a checkout gives them, links by their target. */
async function readContents(
  history: DesignHistory,
  changes: readonly CasedChange[],
): Promise<Map<CasedChange, Buffer>> {
  const files = changes.filter((change) => change.newMode !== LINK);
  const data = await history.readBlobs(files.map(({ newBlob, path }) => ({ blob: newBlob!, path })));
  const contents = new Map(files.map((change, i) => [change, data[i]!]));
  for (const change of changes)
    if (change.newMode === LINK) contents.set(change, await history.readRaw(change.newBlob!));
  return contents;
}

async function holdsPointer(path: string): Promise<boolean> {
  const data = await readFile(path).catch(() => null);
  return data !== null && isLfsPointer(data);
}

/** A file's name as it is on disk now, or null. The folder's listing decides, not whether the name can be opened. */
export async function nameOnDisk(root: string, path: string, fold: boolean): Promise<string | null> {
  const end = path.lastIndexOf("/") + 1;
  const name = path.slice(end);
  const names = await readdir(join(root, path.slice(0, end))).catch((): string[] => []);
  const found =
    names.find((other) => other === name) ??
    names.find((other) => sameName(other, name)) ??
    (fold ? names.find((other) => folded(other) === folded(name)) : undefined);
  return found === undefined ? null : path.slice(0, end) + found;
}

/** Joins each deletion with the addition of the same name in other letter case: on such disks it is one file. */
export function pairCases(changes: readonly RawChange[]): CasedChange[] {
  const groups = new Map<string, RawChange[]>();
  for (const change of changes) {
    const key = folded(change.path);
    groups.set(key, [...(groups.get(key) ?? []), change]);
  }
  return [...groups.values()].flatMap((group): CasedChange[] => {
    const gone = group.find((change) => change.status === "D");
    const kept = group.find((change) => change.status !== "D");
    if (group.length !== 2 || !gone || !kept) return group;
    return [{ ...kept, status: "M", oldMode: gone.oldMode, oldBlob: gone.oldBlob, oldPath: gone.path }];
  });
}

/** Changes by other names of their files: one that only got another is none. */
export function underNames(
  changes: readonly RawChange[],
  names: ReadonlyMap<string, string> = new Map(),
): readonly RawChange[] {
  if (!changes.some(({ path }) => names.has(path))) return changes;
  const groups = groupBy(changes, ({ path }) => names.get(path) ?? path);
  return [...groups].flatMap(([path, group]): RawChange[] => {
    const [gone, kept] = [group.find(({ newBlob }) => !newBlob), group.find(({ newBlob }) => newBlob)];
    if (!gone || !kept) return group.map((change) => ({ ...change, path }));
    const { oldMode, oldBlob } = gone;
    const isSame = oldMode === kept.newMode && oldBlob === kept.newBlob;
    return isSame ? [] : [{ ...kept, status: "M", path, oldMode, oldBlob }];
  });
}

/** macOS writes names decomposed where git records them composed. */
function sameName(a: string, b: string): boolean {
  return a === b || a.normalize("NFC") === b.normalize("NFC");
}
