// Every recorded version of a project's design, kept in git. A version is a commit that holds the design files;
// versions follow one another on chains, each a ref of the product's own. Paths are relative to the project folder,
// whatever the repository around it.

import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join, sep } from "node:path";
import type { FileChange, Step } from "@gavrovesk/protocol/state";
import { whyUnwritable } from "./design/write/unwritable.js";
import { newTmpFolder, requireFolder } from "./files.js";
import { type CaptureOptions, capture, type Sources } from "./history/capture.js";
import {
  type Chain,
  type ChainKind,
  chainOf,
  chainRef,
  checkChain,
  checkpointRef,
  indexName,
  isCommitId,
  SAFE_ID,
} from "./history/chains.js";
import {
  advance,
  type CommitInfo,
  commitInfo,
  type DocumentFile,
  documentCommit,
  documentFile,
  filesToRecord,
  retract,
} from "./history/documents.js";
import { diffAcross, Holders } from "./history/former.js";
import { GitError } from "./history/git.js";
import { type BlobHasher, blobHasher } from "./history/hasher.js";
import { ignored, type MirrorOutcome, mirror } from "./history/mirror.js";
import { asPlaced } from "./history/moved.js";
import {
  emptyTree,
  gitBytesIn,
  gitIn,
  gitMaybeIn,
  type HistoryRepo,
  hasRepository,
  IDENTITY,
  isPrivate,
  type LogClock,
  openRepository,
  revision,
} from "./history/repository.js";
import {
  diff,
  diffRaw,
  leftOutOf,
  materialize,
  type RawChange,
  readBlobs,
  readRaw,
  readTree,
  type TreeEntry,
} from "./history/versions.js";

export type { Step } from "@gavrovesk/protocol/state";
export type { Beside, Given, GivenFile, Sources } from "./history/capture.js";
export {
  briefChain,
  type Chain,
  type ChainKind,
  chainRef,
  checkpointRef,
  draftChain,
  indexName,
  isCommitId,
  layoutChain,
  modelChain,
  projectChain,
  SAFE_ID,
  savesChain,
  settingsChain,
  simChain,
  targetsChain,
  threadChain,
  VESK_BRANCH,
  VESK_MADE,
} from "./history/chains.js";
export {
  beyondLinks,
  caseRenames,
  DESIGN_PATTERNS,
  EXCLUDES,
  parseNameStatus,
  pathspecs,
  userExcludes,
} from "./history/designfiles.js";
export type { CommitInfo, DocumentFile } from "./history/documents.js";
export { GitError, GitMissingError, gitAvailable, gitMissingMessage } from "./history/git.js";
export type { BlobHasher } from "./history/hasher.js";
export type { MirrorOutcome } from "./history/mirror.js";
export type { HistoryRepo } from "./history/repository.js";
export { isLfsPointer, type RawChange, type TreeEntry } from "./history/versions.js";
export { type BranchNote, branchMessage, branchNote, VeskBranch, type VeskBranchHost } from "./history/veskbranch.js";

export interface Whereabouts {
  gitDir: string;
  workTree: string;
  /** The person's own repository. */
  own: boolean;
  /** When the newest version was recorded, in ms since the epoch. */
  latest: number | null;
}

export class DesignHistory {
  readonly root: string;
  /** The person's own git folder, once `locate` found the history there. */
  ownGitDir: string | null = null;
  #repo: Promise<HistoryRepo> | null = null;
  readonly #holders: Holders;
  /** The end of the queue of writes; it never fails. */
  #writes: Promise<unknown> = Promise.resolve();

  readonly #formerly: readonly string[];
  readonly #clock: LogClock | undefined;

  /** @param formerly where older versions have the folder in the person's repository */
  constructor(root: string, formerly: readonly string[] = [], clock?: LogClock) {
    this.root = root;
    this.#formerly = formerly;
    this.#clock = clock;
    this.#holders = new Holders(root);
  }

  /** Where the history lives; a private repository is made when the project has none. */
  async locate(): Promise<HistoryRepo> {
    const known = await this.#known();
    if (known) return known;
    this.#repo ??= openRepository(this.root).then((repo) => ({
      ...repo,
      ...(!isPrivate(repo) && { formerly: this.#formerly }),
      ...(this.#clock && { clock: this.#clock }),
    }));
    const repo = await this.#repo;
    this.ownGitDir = isPrivate(repo) ? null : repo.gitDir;
    return repo;
  }

  /** The same, but null rather than a new repository. */
  async existing(): Promise<HistoryRepo | null> {
    return (await this.#known()) ?? ((await hasRepository(this.root)) ? this.locate() : null);
  }

  /** What `locate` found, unless it failed (git may be installed by now) or the person has deleted the folder. */
  async #known(): Promise<HistoryRepo | null> {
    const repo = this.#repo;
    const found = await repo?.catch(() => null);
    if (found && existsSync(found.gitDir)) return found;
    if (this.#repo === repo) this.#repo = null;
    return null;
  }

  /** The repository that has a version or a blob. */
  async #holder(id: string): Promise<HistoryRepo> {
    return this.#holders.of(await this.locate(), id);
  }

  /** The same, but null rather than a new repository. */
  async #existingHolder(id: string): Promise<HistoryRepo | null> {
    const repo = await this.existing();
    return repo && this.#holders.of(repo, id);
  }

  /** Where the history lives and when it was last written, or null. */
  async whereabouts(chains: readonly Chain[]): Promise<Whereabouts | null> {
    const repo = await this.existing();
    if (!repo) return null;
    const refs = chains.filter((chain) => SAFE_ID.test(chain.id)).map(chainRef);
    const args = ["for-each-ref", "--sort=-committerdate", "--count=1", "--format=%(authordate:unix)", ...refs];
    const seconds = refs.length > 0 ? (await gitMaybeIn(repo, args))?.trim() : "";
    return {
      gitDir: repo.gitDir,
      workTree: repo.workTree,
      own: !isPrivate(repo),
      latest: seconds ? Number(seconds) * 1000 : null,
    };
  }

  /**
   * Records the design as it is now as the next version of a chain (a chat's id stands for its own). Null when nothing
   * changed.
   * @param sources what is recorded in place of the project folder, or of some of its files
   */
  async capture(
    chain: Chain | string,
    toolId: string | null,
    message?: string,
    sources: Sources = {},
  ): Promise<Step | null> {
    return this.#capture(chain, { toolId, message, ...sources });
  }

  /** Records the design as it is now, also when nothing changed: what found nothing to do has a version of its own. */
  async mark(chain: Chain, message: string, sources: Sources = {}): Promise<Step> {
    return (await this.#capture(chain, { toolId: null, message, always: true, ...sources }))!;
  }

  async #capture(chain: Chain | string, options: CaptureOptions): Promise<Step | null> {
    const line = chainOf(chain);
    checkChain(line);
    return this.#queue(async () => {
      // The person's repository would still be there, and have all files as deleted.
      if (!options.workTree) await requireFolder(this.root);
      try {
        return await capture(await this.locate(), this.root, line, options);
      } catch (error) {
        throw existsSync(this.root) ? await whyUnwritable(this.root, error) : error;
      }
    });
  }

  /**
   * Packs a private repository once it holds this many loose objects. Versions that no chain leads to any more stay
   * readable. The person's own repository is left to the person.
   */
  pack(loose = 300): Promise<void> {
    return this.#queue(async () => {
      const repo = await this.existing();
      if (!repo || !isPrivate(repo) || Number.parseInt(await gitIn(repo, ["count-objects"]), 10) < loose) return;
      // versions of a 70 MB board would otherwise take gigabytes to compare
      await gitIn(repo, ["repack", "-a", "-d", "-k", "-q", "--window-memory=256m"]);
    });
  }

  /**
   * A file at a version, as a checkout would write it. A `GitError` means that the version could not be read at all.
   */
  async read(commit: string, path: string): Promise<Buffer> {
    const repo = await this.#holder(commit);
    const version = await asPlaced(repo, commit);
    const name = `${repo.prefix}${path.split(sep).join("/")}`;
    try {
      return await gitBytesIn(repo, ["cat-file", "--filters", `${version}:${name}`]);
    } catch (error) {
      // git says that the path does not exist also when it is the commit that does not.
      const listed = await gitBytesIn(repo, ["--literal-pathspecs", "ls-tree", "--full-tree", version, "--", name]);
      throw listed.length > 0 ? error : new Error(`${path} is not in that version.`);
    }
  }

  async readBlobs(items: readonly { blob: string; path: string }[]): Promise<Buffer[]> {
    const repo = await this.locate();
    try {
      return await readBlobs(repo, items);
    } catch (error) {
      if (!(error instanceof GitError) || isPrivate(repo)) throw error;
    }
    // Some may be from before the project came to lie in this repository.
    const contents: Buffer[] = [];
    for (const item of items) contents.push(...(await readBlobs(await this.#holder(item.blob), [item])));
    return contents;
  }

  async readRaw(blob: string): Promise<Buffer> {
    return readRaw(await this.#holder(blob), blob);
  }

  async tree(commit: string): Promise<Map<string, TreeEntry>> {
    const repo = await this.#holder(commit);
    return readTree(repo, await asPlaced(repo, commit));
  }

  /** Writes a version into a new temporary folder `dir`, which the caller removes; `root` is the project in it. */
  async checkout(commit: string): Promise<{ dir: string; root: string }> {
    const dir = await newTmpFolder("gavrovesk-step-");
    try {
      return { dir, root: await this.materialize(commit, dir) };
    } catch (error) {
      await rm(dir, { recursive: true, force: true });
      throw error;
    }
  }

  /** Writes a version into a folder, laid out like the work tree, and answers the project folder in it. */
  async materialize(commit: string, dir: string): Promise<string> {
    const [repo, holder] = [await this.locate(), await this.#holder(commit)];
    const version = await asPlaced(holder, commit);
    return materialize(holder, this.root, version, holder === repo ? dir : join(dir, repo.prefix));
  }

  async treeOf(commit: string | null): Promise<string | null> {
    if (!commit) return null;
    const repo = await this.#holder(commit);
    return revision(repo, `${await asPlaced(repo, commit)}^{tree}`);
  }

  /** Where the project lies in a folder laid out like the work tree. */
  async rootIn(dir: string): Promise<string> {
    return join(dir, (await this.locate()).prefix);
  }

  /** A chain's newest version. */
  async head(chain: Chain | string): Promise<string | null> {
    const repo = await this.existing();
    return repo && revision(repo, `${chainRef(chainOf(chain))}^{commit}`);
  }

  /** The ids of all chains of a kind, the last written first. */
  async chainIds(kind: ChainKind): Promise<string[]> {
    const repo = await this.existing();
    const args = ["for-each-ref", "--sort=-committerdate", "--format=%(refname)", `refs/gavrovesk/${kind}/`];
    const refs = repo && (await gitMaybeIn(repo, args));
    return (refs || "").split("\n").flatMap((ref) => ref.split("/")[3] ?? []);
  }

  /**
   * A chain's newest version. A chain without any begins with a version that has no design, so that the first
   * one can be taken back as well.
   */
  begin(chain: Chain | string): Promise<string | null> {
    return this.#queue(async () => {
      const line = chainOf(chain);
      const head = await this.head(line);
      if (head !== null) return head;
      const commit = await this.documentCommit([], null, "no design yet");
      return (await this.advance(line, commit, null)) ? commit : this.head(line);
    });
  }

  /** The version recorded on a chain right after this one. */
  async nextOn(chain: Chain | string, commit: string): Promise<string | null> {
    const repo = isCommitId(commit) ? await this.#existingHolder(commit) : null;
    if (!repo) return null;
    const range = `${commit}..${chainRef(chainOf(chain))}`;
    return (await gitMaybeIn(repo, ["rev-list", "--reverse", "--ancestry-path", range]))?.split("\n")[0] || null;
  }

  async has(commit: string): Promise<boolean> {
    if (!isCommitId(commit)) return false;
    return (await gitMaybeIn(await this.#holder(commit), ["cat-file", "-e", `${commit}^{commit}`])) !== null;
  }

  /** Whether two paths that differ only in letter case name one file. */
  async ignoresCase(): Promise<boolean> {
    return (await gitMaybeIn(await this.locate(), ["config", "--bool", "core.ignorecase"]))?.trim() === "true";
  }

  /** Forgets a chain; its versions stay readable by their ids. */
  async dropChain(chain: Chain): Promise<void> {
    checkChain(chain);
    const repo = await this.locate();
    await gitMaybeIn(repo, ["update-ref", "-d", chainRef(chain)], IDENTITY);
    await rm(join(repo.gitDir, indexName(chain)), { force: true });
  }

  async emptyTree(): Promise<string> {
    return emptyTree(await this.locate());
  }

  /** The design files that differ between two versions; without `from`, all of `to`. */
  async diff(from: string | null, to: string): Promise<FileChange[]> {
    if (from === to) return [];
    const repo = await this.#holder(to);
    if (from === null || (await this.#holder(from)) === repo)
      return diff(repo, from && (await asPlaced(repo, from)), await asPlaced(repo, to));
    return (await this.diffRaw(from, to)).flatMap(({ status, path }) => (status === "T" ? [] : { status, path }));
  }

  async diffRaw(from: string | null, to: string): Promise<RawChange[]> {
    const repo = await this.#holder(to);
    const now = await asPlaced(repo, to);
    if (from === null) return diffRaw(repo, from, now);
    const other = await this.#holder(from);
    const then = await asPlaced(other, from);
    return other === repo ? diffRaw(repo, then, now) : diffAcross({ repo: other, commit: then }, { repo, commit: now });
  }

  /** The files of a version that another, `commit`, was recorded without, since the person keeps them out. */
  async leftOutOf(commit: string, among: string): Promise<Set<string>> {
    const [repo, other] = [await this.#holder(commit), await this.#holder(among)];
    return leftOutOf({ repo, commit }, { repo: other, commit: await asPlaced(other, among) });
  }

  async blobHasher(paths: readonly string[], chain: Chain | string | null = null): Promise<BlobHasher> {
    return blobHasher(await this.locate(), paths, chain === null ? null : chainOf(chain));
  }

  /** Stores a version of a document that no chain leads to until `advance`. */
  async documentCommit(files: readonly DocumentFile[], parent: string | null, message: string): Promise<string> {
    return documentCommit(await this.locate(), files, parent, message);
  }

  async advance(chain: Chain, commit: string, expect: string | null): Promise<boolean> {
    return advance(await this.locate(), chain, commit, expect);
  }

  async retract(chain: Chain, commit: string): Promise<boolean> {
    return retract(await this.locate(), chain, commit);
  }

  async documentFile(commit: string, name: string): Promise<Buffer | null> {
    const repo = await this.#existingHolder(commit);
    return repo && documentFile(repo, commit, name);
  }

  async commitInfo(commit: string): Promise<CommitInfo | null> {
    const repo = await this.#existingHolder(commit);
    return repo && commitInfo(repo, commit);
  }

  /** Records project files, as they are on disk now, on a document chain. Null when nothing changed. */
  recordFiles(chain: Chain, files: readonly { name: string; path: string }[], message: string): Promise<string | null> {
    return this.#queue(async () => {
      const head = await this.head(chain);
      const found = await filesToRecord(this.root, files, async (name) =>
        head === null ? null : this.documentFile(head, name),
      );
      if (!found) return null;
      const commit = await this.documentCommit(found, head, message);
      return (await this.advance(chain, commit, head)) ? commit : null;
    });
  }

  /** Whether a version was made from another one, or is the same. */
  async follows(commit: string, earlier: string): Promise<boolean> {
    const repo = await this.#existingHolder(commit);
    return repo !== null && (await gitMaybeIn(repo, ["merge-base", "--is-ancestor", earlier, commit])) !== null;
  }

  /** Keeps a version under a name; null forgets the name. */
  async setCheckpoint(id: string, commit: string | null): Promise<void> {
    if (!SAFE_ID.test(id)) throw new Error(`Not a checkpoint id: ${id}.`);
    const ref = checkpointRef(id);
    const repo = await (commit ? this.#holder(commit) : this.locate());
    await gitIn(repo, ["update-ref", ...(commit ? [ref, commit] : ["-d", ref])], IDENTITY);
  }

  ignored(repo: HistoryRepo, paths: readonly string[]): Promise<string[]> {
    return ignored(repo, paths);
  }

  /** Puts the design files of a version on the branch "vesk" of the person's own repository. */
  mirror(tree: string, message: string): Promise<MirrorOutcome> {
    return this.#queue(() => this.mirrorNow(tree, message));
  }

  async mirrorNow(tree: string, message: string, tries = 3): Promise<MirrorOutcome> {
    return mirror(await this.existing(), this.root, tree, message, tries);
  }

  #queue<T>(work: () => Promise<T>): Promise<T> {
    const turn = this.#writes.then(work);
    this.#writes = turn.catch(() => {});
    return turn;
  }
}
