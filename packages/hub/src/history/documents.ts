// Versions of the project's own documents: flat trees of a few files, stored byte for byte, each on a chain whose ref
// moves only by compare-and-swap.

import { join } from "node:path";
import { readOrNull } from "../files.js";
import { type Chain, chainRef, checkChain } from "./chains.js";
import { GitError } from "./git.js";
import { commitTree, gitBytesIn, gitIn, gitMaybeIn, type HistoryRepo, IDENTITY, revision } from "./repository.js";

export interface DocumentFile {
  /** Letters, digits, dots, underscores and hyphens. */
  name: string;
  data: Uint8Array | string;
}

export interface CommitInfo {
  parent: string | null;
  /** In ms since the epoch; 0 when unreadable. */
  at: number;
  message: string;
}

/** Stores a version that no chain leads to yet. */
export async function documentCommit(
  repo: HistoryRepo,
  files: readonly DocumentFile[],
  parent: string | null,
  message: string,
): Promise<string> {
  for (const { name } of files) if (!/^[A-Za-z0-9._-]+$/.test(name)) throw new Error(`Not a document name: ${name}.`);
  const blobs = await Promise.all(
    files.map(({ data }) => gitIn(repo, ["hash-object", "-w", "--no-filters", "--stdin"], {}, data)),
  );
  const lines = files.map(({ name }, i) => `100644 blob ${blobs[i]!.trim()}\t${name}\n`);
  const tree = (await gitIn(repo, ["mktree"], {}, lines.join(""))).trim();
  return commitTree(repo, tree, parent, message);
}

/** Moves a chain on from `expect`. False when it had moved meanwhile. */
export async function advance(
  repo: HistoryRepo,
  chain: Chain,
  commit: string,
  expect: string | null,
): Promise<boolean> {
  checkChain(chain);
  const ref = chainRef(chain);
  return moveRef(repo, expect ? `update ${ref} ${commit} ${expect}\n` : `create ${ref} ${commit}\n`);
}

/** Withdraws a chain's newest version. False when it is no longer the newest. */
export async function retract(repo: HistoryRepo, chain: Chain, commit: string): Promise<boolean> {
  checkChain(chain);
  const ref = chainRef(chain);
  const parent = await revision(repo, `${commit}^1`);
  return moveRef(repo, parent ? `update ${ref} ${parent} ${commit}\n` : `delete ${ref} ${commit}\n`);
}

async function moveRef(repo: HistoryRepo, line: string): Promise<boolean> {
  try {
    await gitIn(repo, ["update-ref", "--stdin"], IDENTITY, line);
    return true;
  } catch (error) {
    if (error instanceof GitError) return false;
    throw error;
  }
}

export async function documentFile(repo: HistoryRepo, commit: string, name: string): Promise<Buffer | null> {
  try {
    return await gitBytesIn(repo, ["cat-file", "blob", `${commit}:${name}`]);
  } catch (error) {
    if (error instanceof GitError) return null;
    throw error;
  }
}

export async function commitInfo(repo: HistoryRepo, commit: string): Promise<CommitInfo | null> {
  const text = await gitMaybeIn(repo, ["cat-file", "commit", commit]);
  if (text === null) return null;
  const end = text.indexOf("\n\n");
  const header = end === -1 ? text : text.slice(0, end);
  return {
    parent: /^parent ([0-9a-f]+)$/m.exec(header)?.[1] ?? null,
    at: Number(/^committer .* (\d+) [+-]\d{4}$/m.exec(header)?.[1] ?? 0) * 1000,
    message: end === -1 ? "" : text.slice(end).trim(),
  };
}

/** The project files as they are on disk now, or null when a version holds just these already. */
export async function filesToRecord(
  root: string,
  files: readonly { name: string; path: string }[],
  before: (name: string) => Promise<Buffer | null>,
): Promise<DocumentFile[] | null> {
  const found: DocumentFile[] = [];
  let changed = false;
  for (const { name, path } of files) {
    const data = await readOrNull(join(root, path));
    const old = await before(name);
    if (data) found.push({ name, data });
    if (data && old ? !data.equals(old) : data !== old) changed = true;
  }
  return changed ? found : null;
}
