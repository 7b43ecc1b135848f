// What an agent's shell command would write, as far as its text tells. The analysis fills this record, the
// decisions of the chat modes read it.

import type { Unseen } from "./search.js";

export interface ShellWrites {
  /** Paths written, as the command names them. */
  files: string[];
  /**
   * Of `files`, folders for a tool's exports, or with what is git's own: of the design files only those named change.
   */
  exports: string[];
  /** Folders filled with files that the command does not name: an unpacked archive, a recursive copy. */
  folders: string[];
  /** Paths removed or moved away. */
  removed: string[];
  /** Words for the first command that can rewrite files without naming them. */
  wholesale: string | null;
  /** Words for the first command that writes among the project's documents without naming one. */
  veskDocuments: string | null;
  /** Commands that may write places they do not name, with the paths that they do name. */
  unlisted: { what: string; paths: string[] }[];
  /** Writers of files that some search finds. */
  unseen: Unseen[];
  /** What writes each path of `files` and `folders`. */
  by: Map<string, string>;
}

export const noWrites = (): ShellWrites => ({
  files: [],
  exports: [],
  folders: [],
  removed: [],
  wholesale: null,
  veskDocuments: null,
  unlisted: [],
  unseen: [],
  by: new Map(),
});

/** Adds one record to another. */
export function mergeWrites(into: ShellWrites, from: ShellWrites): void {
  for (const path of from.files) into.files.push(path);
  for (const path of from.exports) into.exports.push(path);
  for (const path of from.folders) into.folders.push(path);
  for (const path of from.removed) into.removed.push(path);
  for (const entry of from.unlisted) into.unlisted.push(entry);
  for (const entry of from.unseen) into.unseen.push(entry);
  into.wholesale ??= from.wholesale;
  into.veskDocuments ??= from.veskDocuments;
  for (const [path, by] of from.by) if (!into.by.has(path)) into.by.set(path, by);
}

/** Whether a record holds anything at all. */
export const writesAnything = (writes: ShellWrites): boolean =>
  writes.files.length + writes.folders.length + writes.removed.length + writes.unlisted.length > 0 ||
  writes.wholesale !== null;
