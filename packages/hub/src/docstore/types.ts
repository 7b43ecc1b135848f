// What a kind of project document (the Brief, the layout plan, the simulation setups) gives its store, what the Hub
// gives it, and what a read finds.
import type { Author, ChangeOp, DocChange, DocRevision, EventBody } from "@gavrovesk/protocol/events";
import type { DocCard, DocTurn, HubState } from "@gavrovesk/protocol/state";
import type { ItemMeta } from "@gavrovesk/protocol/wire/documents";
import type { Chain, DesignHistory } from "../history.js";

export type { ChangeOp, DocChange };

/** What tells a document's new revision. */
export type DocChanged = EventBody<"BriefChanged" | "LayoutChanged" | "SimChanged">;

/** A document: the store knows only its revision number, 0 for one never written. */
export interface Doc {
  rev: number;
}

/** What the store knows of a document's items: who last changed them, in which revision, and when. */
export type DocItem = ItemMeta;

export interface Invalid {
  error: string;
  line: number | null;
}

/** The revision, time and author that a change puts on its items. */
export type Stamp = Pick<DocItem, "rev" | "at" | "by">;

/** Who makes a change. */
export interface ChangeContext {
  by: Author;
  threadId: string | null;
  turnId: string | null;
  /** The agent's call, if it is for this change. */
  toolId?: string;
}

export const PERSON_CONTEXT: ChangeContext = { by: { kind: "person" }, threadId: null, turnId: null };

export interface DocumentSpec<D extends Doc, I extends DocItem> {
  /** The word that begins the messages of its versions. */
  name: string;
  /** The file's name in sentences, such as "brief.json". */
  label: string;
  /** The paths of the document and of its generated Markdown twin in the project. */
  json: string;
  md: string;
  /** The largest file in bytes that is read or written. */
  limit: number;
  chain(projectId: string): Chain;
  empty(): D;
  parse(text: string): { ok: true; doc: D } | ({ ok: false } & Invalid);
  serialize(doc: D): string;
  render(doc: D): string;
  /** Puts the lists in their stored order, in place. */
  sort(doc: D): void;
  diff(from: D, to: D): DocChange[];
  /** Whether two documents with the same items hold them in another order, which `diff` does not report. */
  reordered?(from: D, to: D): boolean;
  find(doc: D, id: string): { kind: string; item: I } | null;
  /** Whether two items hold the same content, whoever changed them. */
  same(kind: string, a: I, b: I): boolean;
  /** An item with what only the hub tells of it taken from another version. An undo leaves that as it is. */
  withOwn?(item: I, from: I): I;
  /** Sets an item in place, or removes it. */
  put(doc: D, kind: string, id: string, item: I | null): void;
  /** Marks an item that somebody changed in the file; `own` is the item as the product last wrote it. */
  markOutside?(item: I, meta: { rev: number; at: number }, own: I | null): void;
  /** Items that an edit of the file changed beyond what `diff` reports. */
  outsideIds?(from: D, to: D): string[];
  unreadableText(invalid: Invalid): string;
  record(state: HubState, projectId: string): DocCard | null | undefined;
  turn(state: HubState, threadId: string, turnId: string): DocTurn | null | undefined;
  /** Refuses a turn that did not change the document. */
  noTurn: string;
  /** The changed event, from the fields that all kinds share. */
  changed(revision: DocRevision, doc: D): DocChanged;
  unreadable(projectId: string, invalid: Invalid): EventBody;
  mdEdited(projectId: string, commit: string | null): EventBody;
  /** For a kind that may come as Markdown alone, written by hand. */
  legacy?: {
    isExport(markdown: string): boolean;
    convert(markdown: string, meta: { rev: number; at: number }): D;
  };
}

export interface DocumentNotes {
  read<Note extends object>(projectId: string, name: string): Promise<Note | null>;
  /** Never fails, as the next. */
  write(projectId: string, name: string, note: object): Promise<void>;
  drop(projectId: string, name: string): Promise<void>;
}

export interface DocumentStoreHost {
  state(): HubState;
  /** Fails with "Project not found.". */
  root(projectId: string): string;
  history(projectId: string): DesignHistory;
  commit(body: EventBody): unknown;
  /** A note on disk of what is being written, by the project and the document's name: it outlives a killed hub. */
  notes: DocumentNotes;
  /** The time as the log has it; without it, the computer's. */
  now?(): number;
}

/** The two files as read; the hashes guard the next write. */
export interface DocumentFiles {
  root: string;
  json: Buffer | null;
  jsonHash: string | null;
  md: Buffer | null;
  mdHash: string | null;
}

export type DocumentOrigin = "json" | "legacy" | "none";

export interface Current<D extends Doc> {
  disk: DocumentFiles;
  /** The chain's newest version. */
  head: string | null;
  doc: D;
  source: DocumentOrigin;
  /** The file is gone, and the last valid revision stands in. */
  missing: boolean;
  /** The file does not read, and the last valid revision stands in. */
  invalid: Invalid | null;
  /** The Markdown that `doc` was made from. */
  legacy: string | null;
}

/** A write's bytes would not read back. Nothing was saved. */
export class UnreadableWrite extends Error {
  override name = "UnreadableWrite";
}
