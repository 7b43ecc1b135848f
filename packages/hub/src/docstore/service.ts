// What the services that keep a project document offer alike.

import type { DocEditResult } from "@gavrovesk/protocol/wire/documents";
import type { ChangeContext, Doc, DocItem, DocumentStore } from "../docstore.js";

/** What the Brief and the layout plan offer alike; most of it is their store's. */
export interface DocumentService<D extends Doc>
  extends Pick<DocumentStore<D, DocItem>, "undoTurn" | "head" | "at" | "bytesAt" | "observed" | "close"> {
  edit(projectId: string, ops: readonly unknown[], context: ChangeContext): Promise<DocEditResult>;
  restore(projectId: string, commit: string | null): Promise<{ rev: number }>;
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
