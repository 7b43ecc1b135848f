// Reads versions of the design: their files, and what differs between two of them.

import { mkdir, readdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { FileChange } from "@gavrovesk/protocol/state";
import { symlinkExplained } from "../design/write/place.js";
import { inside } from "../design/write.js";
import { codeOf, copyFile } from "../files.js";
import { globspecs, parseNameStatus } from "./designfiles.js";
import { commitInfo } from "./documents.js";
import { GitError } from "./git.js";
import { storedAsIs } from "./hasher.js";
import { emptyTree, gitBytesIn, gitIn, type HistoryRepo } from "./repository.js";

export interface TreeEntry {
  /** Six digits: "100644", "100755" for an executable file, "120000" for a symbolic link. */
  mode: string;
  blob: string;
}

/** One file that differs between two versions. A side without the file is null. */
export interface RawChange {
  /** "T": the file became a link or the other way round. */
  status: "A" | "M" | "D" | "T";
  path: string;
  oldMode: string | null;
  newMode: string | null;
  oldBlob: string | null;
  newBlob: string | null;
}

const READERS = 8;
const LINK = "120000";

interface StoredFile {
  blob: string;
  path: string;
}

/**
 * The contents of many blobs as a checkout would write them at their paths. Those that a filter changes
 * have a git each: in one batch, git announces a filtered blob's size as it was before the filter, and the
 * output can't be taken apart.
 */
export async function readBlobs(repo: HistoryRepo, items: readonly StoredFile[]): Promise<Buffer[]> {
  const stored = await readStored(repo, items);
  const contents: Buffer[] = new Array(items.length);
  let next = 0;
  let failed = false;
  const reader = async () => {
    while (next < items.length && !failed) {
      const i = next++;
      const item = items[i]!;
      try {
        contents[i] = stored.get(item) ?? (await readFiltered(repo, item));
      } catch (error) {
        failed = true;
        throw error;
      }
    }
  };
  await Promise.all(Array.from({ length: Math.min(READERS, items.length) }, reader));
  return contents;
}

const readFiltered = (repo: HistoryRepo, { blob, path }: StoredFile): Promise<Buffer> =>
  gitBytesIn(repo, ["cat-file", "--filters", `--path=${repo.prefix}${path}`, blob]);

/** The contents of those that are written as they are stored, from one git; what it doesn't tell is left out. */
async function readStored(repo: HistoryRepo, items: readonly StoredFile[]): Promise<ReadonlyMap<StoredFile, Buffer>> {
  const contents = new Map<StoredFile, Buffer>();
  // For a few files, to ask for their attributes takes as long as to read them.
  if (items.length < READERS) return contents;
  const asIs = await storedAsIs(
    repo,
    items.map(({ path }) => path),
  );
  const stored = items.filter(({ path }) => asIs.has(path));
  const input = stored.map(({ blob }) => `${blob}\n`).join("");
  const output = await gitBytesIn(repo, ["cat-file", "--batch"], {}, input).catch((error) => {
    if (error instanceof GitError) return null;
    throw error;
  });
  if (!output) return contents;
  let at = 0;
  for (const item of stored) {
    const end = output.indexOf("\n", at);
    const size = /^[0-9a-f]+ blob (\d+)$/.exec(output.toString("latin1", at, end))?.[1];
    at = end + 1;
    if (size === undefined) continue; // a line that says that the blob is missing
    contents.set(item, output.subarray(at, at + Number(size)));
    at += Number(size) + 1;
  }
  return contents;
}

/** A blob's bytes as they are stored. */
export function readRaw(repo: HistoryRepo, blob: string): Promise<Buffer> {
  return gitBytesIn(repo, ["cat-file", "blob", blob]);
}

/** The files of a version by their path in the project folder. */
export async function readTree(repo: HistoryRepo, commit: string): Promise<Map<string, TreeEntry>> {
  const files = new Map<string, TreeEntry>();
  for (const line of (await gitIn(repo, ["ls-tree", "-r", "-z", "--full-tree", commit])).split("\0")) {
    const [, mode, type, blob, path] = /^(\d{6}) (\w+) ([0-9a-f]+)\t(.*)$/s.exec(line) ?? [];
    if (type === "blob" && path!.startsWith(repo.prefix))
      files.set(path!.slice(repo.prefix.length), { mode: mode!, blob: blob! });
  }
  return files;
}

/** Writes a version into a folder as it stands in the work tree, and answers the project folder in it. */
export async function materialize(repo: HistoryRepo, root: string, commit: string, dir: string): Promise<string> {
  const project = join(dir, repo.prefix);
  await copyAttributes(repo, root, dir);

  // a repository that came from elsewhere may hold names that lead out of the folder
  const entries = [...(await readTree(repo, commit))].map(([path, entry]) => ({
    ...entry,
    path,
    to: inside(project, path),
  }));
  const files = entries.filter(({ mode }) => mode !== LINK);
  const links = entries.filter(({ mode }) => mode === LINK);
  const contents = await readAll(repo, files);
  for (const [i, { to, mode }] of files.entries()) {
    await mkdir(dirname(to), { recursive: true });
    await writeFile(to, contents[i]!, { mode: mode === "100755" ? 0o755 : 0o644 });
  }
  for (const { to, blob } of links) {
    await mkdir(dirname(to), { recursive: true });
    await symlinkExplained((await readRaw(repo, blob)).toString("utf8"), to);
  }
  await mkdir(project, { recursive: true });
  return project;
}

/** When a filter fails, only the files that need it are taken as stored (an LFS pointer without git-lfs). */
async function readAll(repo: HistoryRepo, items: { blob: string; path: string }[]): Promise<Buffer[]> {
  try {
    return await readBlobs(repo, items);
  } catch (error) {
    if (!(error instanceof GitError)) throw error;
  }
  const contents: Buffer[] = [];
  for (const item of items)
    contents.push((await readBlobs(repo, [item]).catch(() => null))?.[0] ?? (await readRaw(repo, item.blob)));
  return contents;
}

const ATTRIBUTES = ".gitattributes";

/** A later capture of the folder must apply the same filters as one of the project. */
async function copyAttributes(repo: HistoryRepo, root: string, dir: string): Promise<void> {
  const copy = async (from: string, to: string) => {
    await mkdir(to, { recursive: true });
    await copyFile(join(from, ATTRIBUTES), join(to, ATTRIBUTES)).catch((error) => {
      if (codeOf(error) !== "ENOENT") throw error;
    });
  };
  let way = "";
  await copy(repo.workTree, dir);
  for (const name of repo.prefix.split("/").slice(0, -1)) {
    way = join(way, name);
    await copy(join(repo.workTree, way), join(dir, way));
  }

  const walk = async (folder: string, depth: number): Promise<void> => {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    if (depth > 0 && entries.some((entry) => entry.name === ATTRIBUTES))
      await copy(join(root, folder), join(dir, repo.prefix, folder));
    if (depth === 6) return;
    for (const { name } of entries.filter((entry) => entry.isDirectory()))
      if (!name.startsWith(".") && name !== "node_modules" && !name.endsWith("-backups"))
        await walk(join(folder, name), depth + 1);
  };
  await walk("", 0);
}

const LEFT_OUT = "Left out: ";

/** A version notes what the person kept out of it: it lacks those files, and yet they may have been there. */
export const withExcludes = (message: string, globs: readonly string[]): string =>
  globs.length === 0 ? message : `${message}\n\n${globs.map((glob) => LEFT_OUT + glob).join("\n")}`;

/** The files of one version that another was recorded without; the two may lie in different repositories. */
export async function leftOutOf(
  without: { repo: HistoryRepo; commit: string },
  { repo, commit: among }: { repo: HistoryRepo; commit: string },
): Promise<Set<string>> {
  const lines = (await commitInfo(without.repo, without.commit))?.message.split("\n") ?? [];
  const globs = lines.filter((line) => line.startsWith(LEFT_OUT)).map((line) => line.slice(LEFT_OUT.length));
  if (globs.length === 0) return new Set();
  // `ls-tree` takes no patterns
  const args = ["diff-tree", "-r", "-z", "--no-commit-id", "--name-only", await emptyTree(repo), among, "--"];
  const names = (await gitIn(repo, [...args, ...globspecs(repo.prefix, globs)])).split("\0");
  return new Set(names.filter((name) => name.startsWith(repo.prefix)).map((name) => name.slice(repo.prefix.length)));
}

/** The design files that differ; without `from`, all of `to`. */
export async function diff(repo: HistoryRepo, from: string | null, to: string): Promise<FileChange[]> {
  return parseNameStatus(await diffTree(repo, "--name-status", from, to), repo.prefix);
}

export async function diffRaw(repo: HistoryRepo, from: string | null, to: string): Promise<RawChange[]> {
  const fields = (await diffTree(repo, "--raw", from, to)).split("\0");
  const changes: RawChange[] = [];
  for (let i = 0; i + 1 < fields.length; i += 2) {
    const [, oldMode, newMode, oldBlob, newBlob, status] =
      /^:(\d{6}) (\d{6}) ([0-9a-f]+) ([0-9a-f]+) ([AMDT])$/.exec(fields[i]!) ?? [];
    const path = fields[i + 1]!;
    if (!status || !path.startsWith(repo.prefix)) continue;
    const before = oldMode !== "000000";
    const after = newMode !== "000000";
    changes.push({
      status: status as RawChange["status"],
      path: path.slice(repo.prefix.length),
      oldMode: before ? oldMode! : null,
      newMode: after ? newMode! : null,
      oldBlob: before ? oldBlob! : null,
      newBlob: after ? newBlob! : null,
    });
  }
  return changes;
}

/** Only the project folder is compared: versions from before it moved in the work tree hold other paths. */
async function diffTree(repo: HistoryRepo, form: string, from: string | null, to: string): Promise<string> {
  const args = ["diff-tree", "-r", "-z", "--no-commit-id", "--no-renames", form, "--full-index"];
  const folder = repo.prefix === "" ? [] : ["--", repo.prefix.slice(0, -1)];
  return gitIn(repo, [...args, from ?? (await emptyTree(repo)), to, ...folder], { GIT_LITERAL_PATHSPECS: "1" });
}

const LFS_POINTER = "version https://git-lfs.github.com/spec/v1";

/** Whether a file's content is only a pointer to what Git LFS keeps elsewhere. */
export function isLfsPointer(data: string | Uint8Array): boolean {
  const start = typeof data === "string" ? data : Buffer.from(data.subarray(0, LFS_POINTER.length)).toString("latin1");
  return start.startsWith(LFS_POINTER);
}
