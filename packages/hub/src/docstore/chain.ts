// A document's revisions in the design history. A history that fails (no git, no repository) counts as empty: the
// document is still written, and its event says that the revision is not on the chain.
import type { CommitInfo, DocumentFile } from "../history.js";
import type { Doc, DocItem, DocumentSpec, DocumentStoreHost } from "./types.js";

/** How far back a revision that reads, and the versions of a chat's turn, are looked for. */
export const CHAIN_WALK = 200;
/** How far back the product's own newest revision is looked for. */
const OWN_WALK = 50;

export interface Version {
  commit: string;
  /** What made it, such as "edit" or "outside"; null when its message does not tell. */
  source: string | null;
}

/** A version on the way back to the product's own newest revision. */
export interface OutsideRevision<D> {
  rev: number;
  at: number;
  doc: D;
  /** The document before it. */
  before: D;
}

export class DocumentChain<D extends Doc, I extends DocItem> {
  readonly jsonName: string;
  readonly mdName: string;
  readonly #host: DocumentStoreHost;
  readonly #spec: DocumentSpec<D, I>;

  constructor(host: DocumentStoreHost, spec: DocumentSpec<D, I>) {
    this.#host = host;
    this.#spec = spec;
    this.jsonName = spec.json.slice(spec.json.lastIndexOf("/") + 1);
    this.mdName = spec.md.slice(spec.md.lastIndexOf("/") + 1);
  }

  async head(projectId: string): Promise<string | null> {
    return orNull(() => this.#host.history(projectId).head(this.#spec.chain(projectId)));
  }

  /** Stores a version that the chain does not lead to yet. */
  async commit(projectId: string, files: DocumentFile[], parent: string | null, rev: number, source: string) {
    const message = `${this.#spec.name} rev ${rev}: ${source}`;
    return orNull(() => this.#host.history(projectId).documentCommit(files, parent, message));
  }

  async advance(projectId: string, commit: string, expect: string | null): Promise<boolean> {
    const chain = this.#spec.chain(projectId);
    return (await orNull(() => this.#host.history(projectId).advance(chain, commit, expect))) ?? false;
  }

  async bytesAt(projectId: string, commit: string, name = this.jsonName): Promise<Buffer | null> {
    return orNull(() => this.#host.history(projectId).documentFile(commit, name));
  }

  async docAt(projectId: string, commit: string): Promise<D | null> {
    const bytes = await this.bytesAt(projectId, commit);
    const read = bytes && this.#spec.parse(bytes.toString("utf8"));
    return read?.ok ? read.doc : null;
  }

  async info(projectId: string, commit: string) {
    return orNull(() => this.#host.history(projectId).commitInfo(commit));
  }

  /** The newest revision that reads. */
  async lastValid(projectId: string, head: string | null): Promise<{ bytes: Buffer; doc: D } | null> {
    let commit = head;
    for (let step = 0; commit !== null && step < CHAIN_WALK; step++) {
      const bytes = await this.bytesAt(projectId, commit);
      const read = bytes && this.#spec.parse(bytes.toString("utf8"));
      if (bytes && read?.ok) return { bytes, doc: read.doc };
      commit = (await this.info(projectId, commit))?.parent ?? null;
    }
    return null;
  }

  /**
   * The product's own newest revision, or else the one that came with the project, and the outside ones
   * after it, newest first. Versions that only keep an edited Markdown twin are no revisions of their own,
   * whoever made the one before them.
   */
  async sinceOwn(
    projectId: string,
    head: string,
  ): Promise<{ own: D | null; commit: string | null; outside: OutsideRevision<D>[] }> {
    const outside: OutsideRevision<D>[] = [];
    let commit: string | null = head;
    for (let step = 0; commit !== null && step < OWN_WALK; step++) {
      const info = await this.info(projectId, commit);
      const doc = await this.docAt(projectId, commit);
      const made = info && this.#readMessage(info.message);
      if (!info || !doc || !made || info.parent === null || (made.source !== "outside" && made.source !== "markdown"))
        return { own: doc, commit, outside };
      if (made.source === "outside") {
        const before = await this.docAt(projectId, info.parent);
        outside.push({ rev: made.rev, at: info.at, doc, before: before ?? this.#spec.empty() });
      }
      commit = info.parent;
    }
    return { own: null, commit: null, outside };
  }

  /** The versions after `from` up to and with `to`, newest first; null when the walk does not arrive. */
  async span(projectId: string, from: string | null, to: string): Promise<Version[] | null> {
    const found: Version[] = [];
    let commit: string | null = to;
    for (let step = 0; step < CHAIN_WALK; step++) {
      if (commit === from) return found;
      const info: CommitInfo | null = commit === null ? null : await this.info(projectId, commit);
      if (commit === null || info === null) return null;
      found.push({ commit, source: this.#readMessage(info.message)?.source ?? null });
      commit = info.parent;
    }
    return commit === from ? found : null;
  }

  #readMessage(message: string): { rev: number; source: string } | null {
    const { name } = this.#spec;
    if (!message.startsWith(`${name} rev `)) return null;
    const found = /^(\d+): (\w+)/.exec(message.slice(`${name} rev `.length));
    return found && { rev: Number(found[1]), source: found[2]! };
  }
}

async function orNull<T>(job: () => Promise<T>): Promise<T | null> {
  try {
    return await job();
  } catch {
    return null;
  }
}
