// Records the design in its present state as the next version of a chain.

import { isUtf8 } from "node:buffer";
import { rm, writeFile } from "node:fs/promises";
import { join, sep } from "node:path";
import type { Step } from "@gavrovesk/protocol/state";
import type { Env } from "../env.js";
import { renameRetry, statOrNull } from "../files.js";
import { folded } from "../paths.js";
import { type Chain, chainRef, indexName } from "./chains.js";
import { beyondLinks, caseRenames, globspecs, pathspecs, requireNoPipes, userExcludes } from "./designfiles.js";
import { GitError, git, gitBytes } from "./git.js";
import { asPlaced } from "./moved.js";
import { commitTree, emptyTree, gitIn, gitMaybeIn, type HistoryRepo, IDENTITY, revision } from "./repository.js";
import { diff, withExcludes } from "./versions.js";

/** A file to record with this content instead of the disk's. */
export interface GivenFile {
  path: string;
  /** Null: it isn't there. */
  data: Uint8Array | string | null;
  /** Nobody keeps it out of the history: it was there, and is recorded though it isn't on disk any more. */
  isGone?: true;
}

/** A function is asked once the disk has been read: what it knows of the files by then holds for what was read. */
export type Given = readonly GivenFile[] | (() => Promise<readonly GivenFile[]>);

/**
 * What a version has from another one in place of the disk: what others saved meanwhile is
 * none of the change that made it.
 */
export interface Beside {
  /** Null where there is none yet: then all is from the disk. */
  version: string | null;
  /** The files that are recorded from the disk all the same, by their names there. */
  but: readonly string[];
}

export interface Sources {
  /** A folder laid out like the work tree, recorded instead of the project. */
  workTree?: string | undefined;
  beside?: Beside | undefined;
  /** Comes before `beside`. */
  given?: Given | undefined;
}

export interface CaptureOptions extends Sources {
  toolId: string | null;
  message?: string | undefined;
  /** Records an unchanged design, too. */
  always?: boolean;
}

const LITERAL: Env = { GIT_LITERAL_PATHSPECS: "1" };

/** Null when nothing changed since the chain's newest version, unless it is to be recorded always. */
export async function capture(
  repo: HistoryRepo,
  root: string,
  chain: Chain,
  options: CaptureOptions,
): Promise<Step | null> {
  const { toolId, always } = options;
  const ref = chainRef(chain);
  const newest = newestOf(repo, ref);
  newest.catch(() => {}); // awaited below, while the folder is looked at
  const excludes = await userExcludes(root);
  const index = join(repo.gitDir, indexName(chain));

  // Captures of a project run one by one, so a lock found here was left by a git that was killed.
  await rm(`${index}.lock`, { force: true });
  let tree: string;
  try {
    tree = await stage(repo, index, excludes, options, newest);
  } catch (error) {
    if (!(error instanceof GitError)) throw error;
    // The index only spares work, and may be damaged; or a file went away between two steps.
    await rm(index, { force: true });
    await rm(`${index}.lock`, { force: true });
    tree = await stage(repo, index, excludes, options, newest);
  }

  const { commit: head, tree: before } = await newest;
  if (tree === before && !always) return null;
  // Two chats that begin and go on within the same seconds would have the same versions, and one's Undo be the other's.
  const first = head === null ? `gavrovesk step of ${ref}` : "gavrovesk step";
  const message = options.message ?? (toolId === null ? first : `${first} after ${toolId}`);
  const commit = await commitTree(repo, tree, head, withExcludes(message, excludes));
  const move = head ? `update ${ref} ${commit} ${head}\n` : `create ${ref} ${commit}\n`;
  const [, files] = await Promise.all([
    gitIn(repo, ["update-ref", "--stdin"], IDENTITY, move),
    diff(repo, before, commit),
  ]);
  return { commit, parent: head, toolId, files, tree };
}

interface Newest {
  commit: string | null;
  tree: string;
}

async function newestOf(repo: HistoryRepo, ref: string): Promise<Newest> {
  const [commit, tree] = (await gitMaybeIn(repo, ["rev-parse", `${ref}^{commit}`, `${ref}^{tree}`]))?.split("\n") ?? [];
  if (!commit || !tree) return { commit: null, tree: await emptyTree(repo) };
  const placed = await asPlaced(repo, commit);
  return { commit, tree: placed === commit ? tree : placed };
}

/**
 * The tree that each index file held when it was last written. Most captures find nothing
 * changed, and a git takes time.
 */
const staged = new Map<string, { stamp: string; tree: string }>();

async function stampOf(index: string): Promise<string> {
  const found = await statOrNull(index);
  return found ? `${found.ino} ${found.mtimeMs} ${found.size}` : "";
}

/** Brings a chain's index up to the folder being recorded, and answers its tree. */
async function stage(
  repo: HistoryRepo,
  index: string,
  excludes: readonly string[],
  { workTree, beside, given = [] }: CaptureOptions,
  newest: Promise<Newest>,
): Promise<string> {
  const other = beside?.version ? await asPlaced(repo, beside.version) : null;
  const folder = workTree ?? repo.workTree;
  const env = {
    ...repo.env,
    ...(workTree !== undefined && { GIT_DIR: repo.gitDir, GIT_WORK_TREE: workTree }),
    GIT_INDEX_FILE: index,
  };
  const call = (args: readonly string[], more?: Env, input?: string | Uint8Array) =>
    git(folder, args, { ...env, ...more }, input);
  const unstage = ["rm", "--cached", "--force", "--quiet", "--ignore-unmatch"];
  const unstageExcluded = async () => {
    if (excludes.length > 0) await call([...unstage, "-r", "--", ...globspecs(repo.prefix, excludes)]);
  };
  // git outlives a hub that is killed, and would take a list that ends early in a pipe for the whole one. Cut after a
  // folder's name, that names every file in the folder. So it reads a file, which gets its name only once it is whole.
  const withPaths = async (args: readonly string[], paths: readonly string[]) => {
    if (paths.length === 0) return;
    const list = `${index}.paths`;
    await rm(`${list}.new`, { force: true });
    await writeFile(`${list}.new`, paths.join("\0"), { flag: "wx" });
    await renameRetry(`${list}.new`, list);
    try {
      await call([...args, `--pathspec-from-file=${list}`, "--pathspec-file-nul"], LITERAL);
    } finally {
      await rm(list, { force: true });
    }
  };
  const unstagePaths = (paths: readonly string[]) => withPaths(unstage, paths);

  if (repo.formerly?.length)
    await call([
      ...unstage,
      "-r",
      "--",
      ...repo.formerly.map((place) => `:(literal)${place}`),
      `:(exclude,literal)${repo.prefix}`,
    ]);
  await unstageExcluded();
  const which = ["--cached", "--others", "--modified", "--deleted"];
  const listing = ["ls-files", "-z", "-t", ...which, "--", ...pathspecs(repo.prefix, excludes)];
  // Each line begins with a letter and a blank: "H" for what the index has, another one for what is new or differs.
  const lines = namesIn(await gitBytes(folder, listing, env));
  const paths = new Set(lines.map((line) => line.slice(2)));

  const beyond = await beyondLinks(folder, [...paths]);
  await unstagePaths(beyond);
  for (const path of beyond) paths.delete(path);

  const renames = await caseRenames(folder, [...paths]);
  await unstagePaths(renames.map((rename) => rename.from));
  for (const { from, to } of renames) {
    paths.delete(from);
    paths.add(to);
  }

  const nameOf = (path: string) => repo.prefix + path.split(sep).join("/");
  const inPlaceOfDisk = async () => (typeof given === "function" ? given() : given);
  const last = staged.get(index);
  const isAsStaged =
    beyond.length + renames.length === 0 &&
    lines.every((line) => line.startsWith("H ")) &&
    last?.stamp === (await stampOf(index));
  if (isAsStaged) {
    const expected = other ? await revision(repo, `${other}^{tree}`) : (await newest).tree;
    if (last.tree === expected && (await inPlaceOfDisk()).length === 0) return last.tree;
  }

  await requireNoPipes(folder, paths);
  // Named files that are gone leave the index without `--all`, which with no names would add every file there is.
  await withPaths(["add", "--force"], [...paths]);
  if (renames.length > 0) await unstageExcluded();

  const inPlace = await inPlaceOfDisk();
  if (beside && other) {
    const but = new Set([...beside.but, ...inPlace.map(({ path }) => path)].map((path) => folded(nameOf(path))));
    const changed = await call(["diff-index", "--cached", "--no-renames", "--full-index", "-z", other]);
    const back = [...changed.matchAll(/:(\d{6}) \d{6} ([0-9a-f]+) [0-9a-f]+ \w\0([^\0]*)\0/g)].filter(
      ([, , , name]) => name!.startsWith(repo.prefix) && !but.has(folded(name!)),
    );
    const entries = back.map(([, mode, blob, name]) => `${mode} ${blob}\t${name}\0`);
    if (entries.length > 0) {
      await call(["update-index", "-z", "--index-info"], {}, entries.join(""));
      await unstageExcluded();
    }
  }
  for (const { path, data, isGone } of inPlace) {
    const name = nameOf(path);
    const entry = await call(["ls-files", "-s", "-z", "--", name], LITERAL);
    if (entry === "" && !isGone) continue;
    if (data === null) {
      await call([...unstage, "--", name], LITERAL);
      continue;
    }
    const blob = (await call(["hash-object", "-w", "--stdin", `--path=${name}`], {}, data)).trim();
    const mode = entry.startsWith("100755") ? "100755" : "100644";
    await call(["update-index", "--add", "--cacheinfo", `${mode},${blob},${name}`]);
  }
  const tree = (await call(["write-tree"])).trim();
  staged.set(index, { stamp: await stampOf(index), tree });
  return tree;
}

/** The names in git's `-z` output. One that is not UTF-8, as from an old zip file, is left out: no text can name it. */
function namesIn(listed: Buffer): string[] {
  return listed
    .toString("latin1")
    .split("\0")
    .map((name) => Buffer.from(name, "latin1"))
    .filter((name) => name.length > 0 && isUtf8(name))
    .map(String);
}
