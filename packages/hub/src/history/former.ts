// The versions from before a project came to lie in a repository of the person's (`git init`). They stay in the private
// repository and are read from there. Lending its objects to the person's would be simpler and wrong: git stores no
// object that it can borrow, and their commits would then need a folder that they know nothing of.

import { formerRepository, gitMaybeIn, type HistoryRepo, hasPrivateFolder, isPrivate } from "./repository.js";
import { type RawChange, readTree, type TreeEntry } from "./versions.js";

/** Finds the repository that has an object: the former one only where the present one lacks it. */
export class Holders {
  readonly #root: string;
  #former: Promise<HistoryRepo> | null = null;

  constructor(root: string) {
    this.#root = root;
  }

  async of(repo: HistoryRepo, id: string): Promise<HistoryRepo> {
    if (isPrivate(repo) || !(await hasPrivateFolder(this.#root)) || (await holds(repo, id))) return repo;
    this.#former ??= formerRepository(this.#root).catch((error) => {
      this.#former = null;
      throw error;
    });
    const former = await this.#former;
    return (await holds(former, id)) ? former : repo;
  }
}

const holds = async (repo: HistoryRepo, id: string): Promise<boolean> =>
  (await gitMaybeIn(repo, ["cat-file", "-e", id])) !== null;

/** What `diffRaw` answers, for two versions in different repositories. */
export async function diffAcross(
  from: { repo: HistoryRepo; commit: string },
  to: { repo: HistoryRepo; commit: string },
): Promise<RawChange[]> {
  const [before, after] = await Promise.all([readTree(from.repo, from.commit), readTree(to.repo, to.commit)]);
  return [...new Set([...before.keys(), ...after.keys()])].sort().flatMap((path) => {
    const [old, now] = [before.get(path), after.get(path)];
    if (old?.blob === now?.blob && old?.mode === now?.mode) return [];
    return {
      status: statusOf(old, now),
      path,
      oldMode: old?.mode ?? null,
      newMode: now?.mode ?? null,
      oldBlob: old?.blob ?? null,
      newBlob: now?.blob ?? null,
    };
  });
}

function statusOf(old: TreeEntry | undefined, now: TreeEntry | undefined): RawChange["status"] {
  if (!old || !now) return old ? "D" : "A";
  // the first digits of a mode tell a file from a link
  return old.mode.slice(0, 3) === now.mode.slice(0, 3) ? "M" : "T";
}
