// The versions from before a project's folder was renamed or moved within the person's repository. They have its files
// under the folder's former name, and are read as if it had always lain where it is.

import { gitIn, type HistoryRepo, revision } from "./repository.js";

/** By repository, place and version. Nothing keeps the trees from git's cleaning but their age, two weeks at least. */
const placed = new Map<string, { tree: string; at: number }>();
const DAY_MS = 86_400_000;

/** What to read for a version: itself, or a tree that has the project's files where they belong today. */
export async function asPlaced(repo: HistoryRepo, version: string): Promise<string> {
  const { gitDir, prefix, formerly = [] } = repo;
  if (formerly.length === 0) return version;
  const key = [gitDir, prefix, version].join("\0");
  const known = placed.get(key);
  if (known && performance.now() - known.at < DAY_MS) return known.tree;
  const tree = await treeInPlace(repo, version, [prefix, ...formerly]);
  placed.set(key, { tree, at: performance.now() });
  return tree;
}

async function treeInPlace(repo: HistoryRepo, version: string, places: readonly string[]): Promise<string> {
  for (const place of places) {
    let tree = await revision(repo, `${version}:${place.slice(0, -1)}`);
    if (tree === null) continue;
    if (place === repo.prefix) break;
    for (const name of repo.prefix.split("/").slice(0, -1).reverse())
      tree = (await gitIn(repo, ["mktree", "-z"], {}, `040000 tree ${tree}\t${name}\0`)).trim();
    return tree;
  }
  return version;
}
