// What the services that keep a project document share.

import { type Doc, type DocItem, type DocumentSpec, DocumentStore, type DocumentStoreHost } from "../docstore.js";

/** What is asked of a document whatever it holds. */
export abstract class DocumentService<D extends Doc, I extends DocItem> {
  protected readonly store: DocumentStore<D, I>;

  constructor(host: DocumentStoreHost, spec: DocumentSpec<D, I>) {
    this.store = new DocumentStore(host, spec);
  }

  at(projectId: string, commit: string): Promise<D | null> {
    return this.store.at(projectId, commit);
  }

  /**
   * The document and its Markdown twin of a revision, by their paths in the project; null when the commit holds none.
   */
  async filesAt(projectId: string, commit: string): Promise<Map<string, Buffer | string> | null> {
    const { json, md, render } = this.store.spec;
    const [data, doc] = await Promise.all([this.bytesAt(projectId, commit), this.at(projectId, commit)]);
    return data && doc && new Map<string, Buffer | string>().set(json, data).set(md, render(doc));
  }

  bytesAt(projectId: string, commit: string): Promise<Buffer | null> {
    return this.store.bytesAt(projectId, commit);
  }

  head(projectId: string): Promise<string | null> {
    return this.store.head(projectId);
  }

  /** Notes that a chat has read these items: its changes to them are no conflicts until somebody else changes them. */
  saw(threadId: string, items: Iterable<{ id: string; rev: number }>): void {
    this.store.saw(threadId, items);
  }

  /** The items that a chat has read, whatever became of them since. */
  readBy(threadId: string): ReadonlySet<string> {
    return new Set(this.store.seenOf(threadId).keys());
  }

  follow(...renumbered: Parameters<DocumentStore<D, I>["follow"]>): Promise<void> {
    return this.store.follow(...renumbered);
  }

  observed(projectId: string, delay?: number): Promise<void> {
    return this.store.observed(projectId, delay);
  }

  sync(projectId: string): Promise<void> {
    return this.store.sync(projectId);
  }

  close(): void {
    this.store.close();
  }
}

/** What a document's service asks about the design; null when that fails. */
export async function ifKnown<T>(ask: () => Promise<T> | undefined): Promise<T | null> {
  try {
    return (await ask()) ?? null;
  } catch {
    // No design, no KiCad, or a schematic that it can't read: a document works without.
    return null;
  }
}
