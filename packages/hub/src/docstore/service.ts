// What the services that keep a project document offer alike.

import type { DocChange } from "@gavrovesk/protocol/events";
import type { ChangeContext, Doc, DocItem, DocumentStore } from "../docstore.js";

export type DocEdit =
  | { ok: true; rev: number; ids?: string[]; changes: DocChange[]; warnings: string[]; notes: string[] }
  | { ok: false; errors: string[]; conflicts: { id: string; rev: number }[] };

/** What the Brief and the layout plan offer alike; most of it is their store's. */
export interface DocumentService<D extends Doc>
  extends Pick<DocumentStore<D, DocItem>, "undoTurn" | "head" | "at" | "bytesAt" | "observed" | "close"> {
  edit(projectId: string, ops: readonly unknown[], context: ChangeContext): Promise<DocEdit>;
  restore(projectId: string, commit: string | null): Promise<unknown>;
}
