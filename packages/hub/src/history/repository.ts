// Where a project's history lives: in the person's own git repository when the project lies in one, else in a private
// one in the project's .gavrovesk folder. The private one travels with the project, so what it says about itself may
// come from a stranger: a repository's configuration can name commands that git runs.

import { chmodSync, type Dirent, existsSync, lstatSync } from "node:fs";
import { lstat, mkdir, open, readdir, realpath, rm } from "node:fs/promises";
import { dirname, join, relative, resolve, sep } from "node:path";
import { hideFromGit, Trash, trashOf } from "../design/write/trash.js";
import type { Env } from "../env.js";
import { codeOf, readFile, renameRetry } from "../files.js";
import { relativeIn, samePath } from "../paths.js";
import { git, gitBytes, gitMaybe } from "./git.js";

export interface HistoryRepo {
  gitDir: string;
  /** The top folder of the work tree, links resolved. */
  workTree: string;
  /** Set on every git call: nothing for the person's own repository. */
  env: Env;
  /** The project folder within the work tree, with a slash at its end; empty when it is the top. */
  prefix: string;
  /** What the prefix was before, the latest first. */
  formerly?: readonly string[];
  clock?: LogClock;
}

/** The time as the log has it, and by how much the computer's clock is behind that. */
export interface LogClock {
  now(): number;
  readonly behind: number;
}

const FOLDER = ".gavrovesk";
const PRIVATE = "history.git";

/** Runs git in the repository's work tree. */
export const gitIn = (repo: HistoryRepo, args: readonly string[], env?: Env, input?: string | Uint8Array) =>
  git(repo.workTree, args, { ...repo.env, ...env }, input);
export const gitBytesIn = (repo: HistoryRepo, args: readonly string[], env?: Env, input?: string | Uint8Array) =>
  gitBytes(repo.workTree, args, { ...repo.env, ...env }, input);
export const gitMaybeIn = (repo: HistoryRepo, args: readonly string[], env?: Env) =>
  gitMaybe(repo.workTree, args, { ...repo.env, ...env });

/** An object or commit by name, or null. */
export async function revision(repo: HistoryRepo, name: string, env?: Env): Promise<string | null> {
  return (await gitMaybeIn(repo, ["rev-parse", "--verify", "--quiet", name], env))?.trim() || null;
}

/** Who the history's commits are by, whatever the person's own git settings say. */
export const IDENTITY: Env = {
  GIT_AUTHOR_NAME: "Gavro Vesk",
  GIT_AUTHOR_EMAIL: "history@gavrovesk.invalid",
  GIT_COMMITTER_NAME: "Gavro Vesk",
  GIT_COMMITTER_EMAIL: "history@gavrovesk.invalid",
};

export async function commitTree(
  repo: HistoryRepo,
  tree: string,
  parent: string | null,
  message: string,
): Promise<string> {
  const args = ["commit-tree", "--no-gpg-sign", ...(parent ? ["-p", parent] : []), "-m", message, tree];
  return (await gitIn(repo, args, { ...IDENTITY, ...dateFor(repo) })).trim();
}

/** Versions are told in their order by when they were committed. That they have an author's date, too, is for people. */
const dateFor = ({ clock }: HistoryRepo): Env =>
  clock && clock.behind > 0 ? { GIT_COMMITTER_DATE: `@${Math.floor(clock.now() / 1000)} +0000` } : {};

/** The empty tree's id; nothing is stored. */
export async function emptyTree(repo: HistoryRepo): Promise<string> {
  return (await gitIn(repo, ["hash-object", "-t", "tree", "--stdin"], {}, "")).trim();
}

export const isPrivate = (repo: HistoryRepo): boolean => repo.env.GIT_DIR !== undefined;

/** The project's repository; a private one is made when there is none. */
export async function openRepository(root: string): Promise<HistoryRepo> {
  const project = await realpath(root);
  const repo = (await personsRepository(project)) ?? (await privateRepository(project));
  await dropRefLocks(repo);
  return repo;
}

/** Whether `openRepository` would find a history rather than make one. */
export async function hasRepository(root: string): Promise<boolean> {
  let project: string;
  try {
    project = await realpath(root);
  } catch {
    return false;
  }
  return (await personsRepository(project)) !== null || hasPrivateFolder(project);
}

export const hasPrivateFolder = async (root: string): Promise<boolean> =>
  (await lstat(join(root, FOLDER, PRIVATE)).catch(() => null))?.isDirectory() ?? false;

/** The private repository of a project that lies in one of the person's by now. */
export const formerRepository = async (root: string): Promise<HistoryRepo> => privateRepository(await realpath(root));

/**
 * Where the person's repository had a folder before it came to `root`, with a slash at the end; undefined where it was
 * the same place, or outside.
 */
export function formerPlace(root: string, former: string): string | undefined {
  let top = root;
  while (!existsSync(join(top, ".git"))) {
    if (top === dirname(top)) return undefined;
    top = dirname(top);
  }
  const way = relativeIn(top, former);
  return way && way !== relativeIn(top, root) ? `${way}/` : undefined;
}

async function personsRepository(project: string): Promise<HistoryRepo | null> {
  const top = await gitMaybe(project, ["rev-parse", "--show-toplevel"]);
  if (top === null) return null;
  const workTree = await realpath(withoutLineEnd(top));
  const gitDir = resolve(workTree, withoutLineEnd(await git(project, ["rev-parse", "--absolute-git-dir"])));
  if (relativeIn(workTree, project) === null || !(await isOwn(project, workTree, gitDir))) return null;
  const way = relative(workTree, project).split(sep).join("/");
  return { gitDir, workTree, env: {}, prefix: way === "" ? "" : `${way}/` };
}

/**
 * Whether a git folder belongs to the work tree that names it. A `.git` that was unpacked with a project may name any
 * other folder's; those of submodules and linked work trees lie in another's, too, but name their work tree in return.
 */
async function isOwn(project: string, workTree: string, gitDir: string): Promise<boolean> {
  const name = join(workTree, ".git");
  // a folder is whole by itself, and has no business with another's objects and refs
  if ((await lstat(name).catch(() => null))?.isDirectory())
    return (await lstat(join(gitDir, "commondir")).catch(() => null)) === null;
  if (!gitDir.split(sep).includes(".git")) return true; // git init --separate-git-dir
  const back = await readFile(join(gitDir, "gitdir"), "utf8").catch(() => null);
  if (back !== null) return samePath(resolve(gitDir, withoutLineEnd(back)), name);
  return (await gitMaybe(project, ["config", "--local", "core.worktree"])) !== null;
}

/** The projects whose private histories can't be listed, made already or not. */
const hidden = new Set<string>();

/**
 * Says whether a project's private history can be listed. git knows its files by their names and works on without;
 * whatever looks for files, such as `grep -r` and `rm -r`, finds none there. Modes stop neither root nor Windows.
 */
export function listHistory(root: string, listed: boolean): void {
  if (listed) hidden.delete(root);
  else hidden.add(root);
  changeMode(root, listed);
}

function changeMode(root: string, listed: boolean): void {
  const folder = join(root, FOLDER, PRIVATE);
  try {
    const found = lstatSync(folder);
    if (!found.isDirectory() || process.platform === "win32") return;
    const wasListed = (found.mode & 0o444) > 0;
    // who may enter could read before
    const mode = listed ? found.mode | ((found.mode & 0o111) << 2) : found.mode & ~0o444;
    if (listed !== wasListed) chmodSync(folder, mode & 0o7777);
  } catch {
    // there is none, its disk is away or knows no modes, or it is somebody else's
  }
}

const preparing = new Map<string, Promise<void>>();

/** One after the other: a folder in another's place is looked at for both projects, and both try git out there. */
function privateRepository(project: string): Promise<HistoryRepo> {
  const repo = (preparing.get(project) ?? Promise.resolve()).then(() => listedRepository(project));
  const forget = () => void (preparing.get(project) === done && preparing.delete(project));
  const done: Promise<void> = repo.then(forget, forget);
  preparing.set(project, done);
  return repo;
}

async function listedRepository(project: string): Promise<HistoryRepo> {
  changeMode(project, true);
  try {
    return await preparedRepository(project);
  } finally {
    if (hidden.has(project)) changeMode(project, false);
  }
}

async function preparedRepository(project: string): Promise<HistoryRepo> {
  const gitDir = join(project, FOLDER, PRIVATE);
  const repo = { gitDir, workTree: project, env: { GIT_DIR: gitDir, GIT_WORK_TREE: project }, prefix: "" };
  await mkdir(dirname(gitDir), { recursive: true });
  const there = await lstat(gitDir).catch(() => null);
  const trash = new Trash(trashOf(project));
  // a link, or a file that names another folder
  if (there && !there.isDirectory()) await trash.keep(gitDir, `${FOLDER}/${PRIVATE}`);
  await mkdir(gitDir, { recursive: true });
  // git would write wherever a link in it leads, and wait for ever at a pipe
  for (const { path, entry } of await entriesBelow(gitDir))
    if (!entry.isFile() && !entry.isDirectory()) await trash.keep(path, relative(project, path));
  // the person may make the project a repository later
  await hideFromGit(gitDir);
  // names another folder whose configuration git would read
  await rm(join(gitDir, "commondir"), { recursive: true, force: true });

  const formats = await formatsOf(project, gitDir);
  const config = await freshConfig(project, gitDir, formats);
  await writeConfig(gitDir, config);
  if ((await gitMaybeIn(repo, ["rev-parse", "--git-dir"])) === null) {
    await gitIn(repo, ["init", "--quiet", "--template="], formats);
    await writeConfig(gitDir, config);
  }
  return repo;
}

/**
 * The formats that a repository was made with, as the environment in which `git init` uses them; the oldest formats
 * for a new one, since it may travel to a computer with an older git.
 */
async function formatsOf(project: string, gitDir: string): Promise<Env> {
  const config = join(gitDir, "config");
  const formats = { GIT_DEFAULT_HASH: "sha1", GIT_DEFAULT_REF_FORMAT: "files" };
  if (!(await lstat(config).catch(() => null))?.isFile()) return formats;
  const args = ["config", "--file", config, "--no-includes", "-z", "--get-regexp", "^extensions\\."];
  for (const entry of ((await gitMaybe(project, args)) ?? "").split("\0")) {
    const [key, value = ""] = entry.split("\n");
    if (key === "extensions.objectformat" && value === "sha256") formats.GIT_DEFAULT_HASH = value;
    if (key === "extensions.refstorage" && value === "reftable") formats.GIT_DEFAULT_REF_FORMAT = value;
  }
  return formats;
}

// Git for Windows converts line ends unless told otherwise, and a version would come back with others than it had.
const OWN_SETTINGS = "[core]\n\tlongpaths = true\n\tautocrlf = false\n";

/** What `git init` finds out about the disk, such as whether it ignores letter case, and the settings above. */
async function freshConfig(project: string, gitDir: string, formats: Env): Promise<string> {
  const probe = join(gitDir, "gavrovesk-probe");
  await rm(probe, { recursive: true, force: true });
  try {
    await git(project, ["init", "--quiet", "--template=", probe], formats);
    return (await readFile(join(probe, ".git", "config"), "utf8")) + OWN_SETTINGS;
  } finally {
    await rm(probe, { recursive: true, force: true });
  }
}

async function writeConfig(gitDir: string, text: string): Promise<void> {
  const fresh = join(gitDir, "gavrovesk-config");
  await rm(fresh, { recursive: true, force: true });
  const file = await open(fresh, "wx");
  try {
    await file.writeFile(text);
    await file.sync().catch(() => {});
  } finally {
    await file.close();
  }
  await renameRetry(fresh, join(gitDir, "config"));
}

const unlocked = new Map<string, Promise<void>>();

/**
 * Removes the locks that a killed git left on the product's own refs, once per process and git folder: later ones may
 * belong to a git that runs. Two projects may share the folder, so both wait for it.
 */
function dropRefLocks(repo: HistoryRepo): Promise<void> {
  let dropped = unlocked.get(repo.gitDir);
  if (!dropped) unlocked.set(repo.gitDir, (dropped = removeRefLocks(repo).catch(() => {})));
  return dropped;
}

async function removeRefLocks(repo: HistoryRepo): Promise<void> {
  const common = await readFile(join(repo.gitDir, "commondir"), "utf8").catch(() => ".");
  const refs = join(await realpath(resolve(repo.gitDir, withoutLineEnd(common))), "refs", "gavrovesk");
  // behind a link they would be anybody's files, such as a yarn.lock
  if ((await realpath(refs).catch(() => null)) === refs)
    for (const { path, entry } of await entriesBelow(refs))
      if (entry.isFile() && entry.name.endsWith(".lock")) await rm(path, { force: true });
  if (isPrivate(repo)) await rm(join(repo.gitDir, "packed-refs.lock"), { force: true });
}

/** All in a folder and in the folders below it; no link is followed. */
async function entriesBelow(folder: string): Promise<{ path: string; entry: Dirent }[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error) => {
    // git removes folders that have become empty
    if (codeOf(error) === "ENOENT") return [];
    throw error;
  });
  const found = entries.map((entry) => ({ path: join(folder, entry.name), entry }));
  const below = await Promise.all(
    found.filter(({ entry }) => entry.isDirectory()).map(({ path }) => entriesBelow(path)),
  );
  return [...found, ...below.flat()];
}

/** A folder's name may end in blanks. */
function withoutLineEnd(text: string): string {
  return text.replace(/\r?\n$/, "");
}
