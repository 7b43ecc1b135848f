// Puts the design on the branch "vesk" of the person's own repository, as an ordinary commit. It is put together in an
// index file of its own, so the person's HEAD, index, working files and other branches stay as they are.

import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { VESK_BRANCH, VESK_MADE } from "./chains.js";
import { pathspecs, userExcludes } from "./designfiles.js";
import { GitError } from "./git.js";
import {
  commitTree,
  emptyTree,
  gitIn,
  gitMaybeIn,
  type HistoryRepo,
  IDENTITY,
  isPrivate,
  revision,
} from "./repository.js";

export type MirrorOutcome =
  /** There is no history yet, or it is private. */
  | "no-repo"
  /** The branch is the person's. */
  | "not-ours"
  | "checked-out"
  /** The branch holds this design already. */
  | "same"
  | "moved";

// Two projects of one repository share the branch and its index file.
const last = new Map<string, Promise<unknown>>();

/** Puts the design files of a version on the branch; the base's other files stay. */
export function mirror(
  repo: HistoryRepo | null,
  root: string,
  tree: string,
  message: string,
  tries = 3,
): Promise<MirrorOutcome> {
  if (!repo || isPrivate(repo)) return Promise.resolve("no-repo");
  const turn = (last.get(repo.gitDir) ?? Promise.resolve()).then(() => attempts(repo, root, tree, message, tries));
  const settled = turn.catch(() => {});
  last.set(repo.gitDir, settled);
  void settled.then(() => {
    if (last.get(repo.gitDir) === settled) last.delete(repo.gitDir);
  });
  return turn;
}

async function attempts(
  repo: HistoryRepo,
  root: string,
  tree: string,
  message: string,
  tries: number,
): Promise<MirrorOutcome> {
  for (let left = tries; ; left--) {
    const made = await attempt(repo, root, tree, message);
    if (typeof made === "string") return made;
    try {
      await gitIn(repo, ["update-ref", "--stdin"], IDENTITY, made.move);
      return "moved";
    } catch (error) {
      // the person moved the branch meanwhile
      if (!(error instanceof GitError) || left <= 1) throw error;
    }
  }
}

async function attempt(
  repo: HistoryRepo,
  root: string,
  tree: string,
  message: string,
): Promise<MirrorOutcome | { move: string }> {
  const tip = await revision(repo, `${VESK_BRANCH}^{commit}`);
  if (tip) {
    const record = await revision(repo, `${VESK_MADE}^{commit}`);
    // commits that the person added on top of the last one made here keep the branch ours
    if (!record || (await gitMaybeIn(repo, ["merge-base", "--is-ancestor", record, tip])) === null) return "not-ours";
  }
  const worktrees = await gitIn(repo, ["worktree", "list", "--porcelain"]);
  if (worktrees.split("\n").includes(`branch ${VESK_BRANCH}`)) return "checked-out";

  const base = tip ?? (await revision(repo, "HEAD^{commit}"));
  const index = join(repo.gitDir, "gavrovesk-vesk.index");
  try {
    await rm(`${index}.lock`, { force: true });
    const made = await combine(repo, root, tree, base, index);
    const before = base ? await revision(repo, `${base}^{tree}`) : await emptyTree(repo);
    if (made === before) return "same";
    const commit = await commitTree(repo, made, base, message);
    const branch = tip ? `update ${VESK_BRANCH} ${commit} ${tip}` : `create ${VESK_BRANCH} ${commit}`;
    return { move: `${branch}\nupdate ${VESK_MADE} ${commit}\n` };
  } finally {
    await rm(index, { force: true });
    await rm(`${index}.lock`, { force: true });
  }
}

/** The base's tree with the project's design files replaced by those of `tree`. */
async function combine(
  repo: HistoryRepo,
  root: string,
  tree: string,
  base: string | null,
  index: string,
): Promise<string> {
  const env = { GIT_INDEX_FILE: index };
  const list = async (args: string[]) => (await gitIn(repo, args, env)).split("\0").filter((entry) => entry !== "");
  await gitIn(repo, ["read-tree", base ?? "--empty"], env);

  const excludes = await userExcludes(root);
  const listed = (place: string) => list(["ls-files", "-z", "--cached", "--", ...pathspecs(place, excludes)]);
  const held = new Set(await listed(repo.prefix));
  // By now another project may lie where this one was.
  for (const place of repo.formerly ?? [])
    for (const path of await listed(place)) if (!existsSync(join(repo.workTree, path))) held.add(path);
  if (held.size > 0)
    await gitIn(repo, ["update-index", "-z", "--force-remove", "--stdin"], env, `${[...held].join("\0")}\0`);

  const entries = (await list(["ls-tree", "-r", "-z", "--full-tree", tree]))
    .map((line) => ({ line, path: line.slice(line.indexOf("\t") + 1) }))
    .filter(({ path }) => path.startsWith(repo.prefix));
  const fresh = entries.filter(({ path }) => !held.has(path)).map(({ path }) => path);
  const out = new Set(await ignored(repo, fresh));
  const lines = entries.filter(({ path }) => !out.has(path)).map(({ line }) => `${line}\0`);
  if (lines.length > 0) await gitIn(repo, ["update-index", "-z", "--index-info"], env, lines.join(""));
  return (await gitIn(repo, ["write-tree"], env)).trim();
}

/** Of paths in the work tree, those that the person's ignore rules leave out; tracked ones never are. */
export async function ignored(repo: HistoryRepo, paths: readonly string[]): Promise<string[]> {
  if (paths.length === 0) return [];
  try {
    const out = await gitIn(repo, ["check-ignore", "-z", "--stdin"], {}, `${paths.join("\0")}\0`);
    return out.split("\0").filter((path) => path !== "");
  } catch (error) {
    if (error instanceof GitError && error.code === 1) return [];
    throw error;
  }
}
