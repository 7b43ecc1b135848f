// What the hub is writing into a project: noted on disk from before the first file until the change is told. A hub that
// was killed in between, or ran into a full disk, may have written a half, and what comes next takes that back.

import { mkdir, open, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { FileChange } from "@gavrovesk/protocol/state";
import { isDesignFile } from "../design/gate.js";
import { asRecorded, type RestorePlan } from "../design/restore.js";
import { settledDisk } from "../design/write/disk.js";
import { contentHash, type FileWrite, inside, writeCheck, writeFiles, writeWitness } from "../design/write.js";
import { digest, readCopyOrNull, readTextOrNull, replacePrivate, requireFolder } from "../files.js";
import { type Beside, type GivenFile, isLfsPointer } from "../history.js";
import type { Hub } from "../hub.js";
import { logFailure, requireProject } from "./core.js";
import { kicadHolds } from "./held/files.js";
import { holdsChange } from "./texts.js";

export interface Written {
  /** Its name on disk. */
  path: string;
  /** The hash of what it held and is to hold, null for no file. */
  was: string | null;
  is: string | null;
}

export interface UnderWay {
  /** The version of the design before. */
  before: string | null;
  files: readonly FileChange[];
  /** Those of `files` come first. */
  writes: readonly Written[];
  /** All of them were made, whatever the files hold by now. */
  isWritten?: true;
}

export async function underWay(
  before: string | null,
  { files }: Pick<RestorePlan, "files">,
  writes: readonly FileWrite[],
): Promise<UnderWay> {
  const noted: Written[] = [];
  for (const { path, data, expect = null, link } of writes)
    noted.push({ path, was: expect, is: data === null ? null : await hashOf(data, link) });
  return { before, files, writes: noted };
}

/** Large boards are hashed in pieces. */
async function hashOf(data: Uint8Array | string, link = false): Promise<string> {
  return link ? contentHash(data, link) : digest("sha256", typeof data === "string" ? Buffer.from(data) : data);
}

/** Runs a change of the design, and calls `note` just before it writes some of the project's design files. */
export function notingWrites<T>(
  project: string,
  note: (writes: readonly FileWrite[]) => Promise<void>,
  run: () => Promise<T>,
): Promise<T> {
  const check = writeCheck.getStore();
  return writeCheck.run(async (root: string, paths: string[], writes: readonly FileWrite[]) => {
    await check?.(root, paths, writes);
    // The rest are scratch copies, and documents that follow the design.
    if (root === project && paths.some(isDesignFile)) await note(writes);
  }, run);
}

/**
 * Runs a change and adds to its note that all is written, as soon as that is so. KiCad may save what it had open over a
 * part of it before the change is told, which would then pass for a half.
 */
export function notingWritten<T>(hub: Hub, projectId: string, id: string, run: () => Promise<T>): Promise<T> {
  const { root } = requireProject(hub, projectId);
  const witness = writeWitness.getStore();
  return writeWitness.run(async (folder, paths, writes) => {
    const note = folder === root ? await readNote<UnderWay>(hub, id).catch(() => null) : null;
    if (note?.writes.every(({ path }) => paths.includes(path))) await writeNote(hub, id, { ...note, isWritten: true });
    await witness?.(folder, paths, writes);
  }, run);
}

/** A restore's note goes by its project's id, an agent's edit by its chat's, a document's by both its names. */
const noteFile = (hub: Hub, id: string): string => join(hub.restoresRoot, `${id}.json`);

/** Never fails: it must keep nobody from writing. */
export async function writeNote(hub: Hub, id: string, note: object): Promise<void> {
  const file = noteFile(hub, id);
  const write = async () => {
    replacePrivate(file, JSON.stringify(note));
    await onDisk(file);
  };
  await write().catch(logFailure("Noting a change"));
}

export async function readNote<Note extends object>(hub: Hub, id: string): Promise<Note | null> {
  const text = await readTextOrNull(noteFile(hub, id));
  return text === null ? null : JSON.parse(text);
}

export async function dropNote(hub: Hub, id: string): Promise<void> {
  const remove = async () => {
    await rm(noteFile(hub, id), { force: true });
    await rm(keptFolder(hub, id), { recursive: true, force: true });
  };
  await remove().catch(logFailure("Removing the note of a change"));
}

const keptFolder = (hub: Hub, id: string): string => join(hub.restoresRoot, id);

/** Keeps what a change writes until its note goes: the person may save more into the same files. Never fails. */
export async function keepWritten(hub: Hub, id: string, writes: readonly FileWrite[]): Promise<void> {
  const folder = keptFolder(hub, id);
  const keep = async () => {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    for (const [i, { data, link }] of writes.entries())
      if (data !== null && !link) await writeFile(join(folder, String(i)), data);
  };
  await keep().catch(async (error) => {
    logFailure("Keeping what a change writes")(error);
    // On a full disk the files themselves need the room.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  });
}

/** What the change wrote into a file; null when that was not kept whole. */
async function keptText(hub: Hub, id: string, { writes }: UnderWay, path: string): Promise<string | null> {
  const i = writes.findIndex((write) => write.path === path);
  const text = await readCopyOrNull(join(keptFolder(hub, id), String(i)));
  return text !== null && contentHash(text) === writes[i]?.is ? text : null;
}

/** A file of a change that somebody has saved since. */
export interface SavedOver {
  path: string;
  /** As the change left it; as it was before, when the save holds nothing of the change. */
  data: string | null;
  isEdited: boolean;
}

/** Null when what the change wrote can't be told from the save. */
export async function savedOver(
  hub: Hub,
  projectId: string,
  id: string,
  note: UnderWay,
  path: string,
): Promise<SavedOver | null> {
  const made = await keptText(hub, id, note, path);
  const now = await readTextOrNull(inside(requireProject(hub, projectId).root, path));
  if (made === null || now === null) return null;
  const history = hub.history(projectId);
  const was = (await history.tree(note.before!)).has(path) ? String(await history.read(note.before!, path)) : null;
  return overBetween(path, now, was, made);
}

/** The same of the texts: the file as it is, before the change and as that left it. */
export async function overBetween(
  path: string,
  now: string,
  was: string | null,
  made: string,
): Promise<SavedOver | null> {
  const isWhole = was === null || (await holdsChange(path, now, was, made));
  if (isWhole === null) return null;
  // Who sets back a part of it has changed the rest no more than who leaves it all.
  const isEdited = isWhole || (await holdsChange(path, now, made, was!)) === false;
  return { path, data: isEdited ? made : was, isEdited };
}

/** A power cut must not lose the note and keep what is written after it. */
export async function onDisk(noteFile: string): Promise<void> {
  const note = await open(noteFile, "r+");
  await note.sync().finally(() => note.close());
}

/** What the version of a change has from the one before. */
export const besideOf = (version: string | null, writes: readonly { path: string }[]): Beside => ({
  version,
  but: writes.map(({ path }) => path),
});

export const hashesOf = (root: string, writes: readonly Written[]): Promise<(string | null)[]> =>
  Promise.all(writes.map(async ({ path }) => (await settledDisk(inside(root, path))).hash));

/**
 * Gives the files that were written what they held before, unless somebody has saved them
 * since, and answers their names.
 * @param found what the files hold now
 */
export async function takeBack(
  hub: Hub,
  projectId: string,
  { before, files, writes }: UnderWay,
  found: readonly (string | null)[],
): Promise<string[]> {
  const { root } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const old = before === null ? new Map() : await history.tree(before);
  const back: FileWrite[] = [];
  for (const [i, { path, was, is }] of writes.entries()) {
    if (found[i] !== is) continue;
    const write = await asRecorded(history, old, files[i]?.path ?? path);
    if (write.data !== null && !write.link && isLfsPointer(write.data) && contentHash(write.data) !== was) continue;
    // The person may keep a file out of the history, which then can't give it back.
    if (was === null || write.data !== null) back.push({ ...write, path, expect: is });
  }
  await hub.writers.noting(null, root, () => writeFiles(root, back));
  return back.map(({ path }) => path);
}

/**
 * Settles a change that was cut off: one that is half written is taken back, and `tell` gets the files of one that was
 * written, with what its version is to hold in place of later saves. Answers those that may hold a
 * part of the change all the same.
 * @param id of the note
 */
export async function settleWrites(
  hub: Hub,
  projectId: string,
  id: string,
  note: UnderWay,
  tell: (made: readonly string[], given: readonly GivenFile[]) => Promise<void>,
): Promise<Written[]> {
  const { made, saved, left } = await (note.isWritten ? savedSince : settledAndSaved)(hub, projectId, id, note);
  if (made && made.length > 0) await tell(made, saved);
  return left;
}

/**
 * The same for a caller that tells it afterwards; `made` is null for a change that was half written, as it was
 * where a save holds nothing of it.
 */
export const settledAlone = (hub: Hub, projectId: string, id: string, note: UnderWay) =>
  settled(hub, projectId, note, async (path) => {
    const saved = note.before === null ? null : await savedOver(hub, projectId, id, note, path);
    return saved?.isEdited === false;
  });

interface Settled {
  /** The files of the change; null for one that was half written. */
  made: string[] | null;
  /** What it wrote into those that somebody has saved since. */
  saved: GivenFile[];
  left: Written[];
}

/** Of a change that may have been cut off in the middle. */
async function settledAndSaved(hub: Hub, projectId: string, id: string, note: UnderWay): Promise<Settled> {
  const { made, left: found } = await settledAlone(hub, projectId, id, note);
  if (!made || note.before === null) return { made, saved: [], left: found };
  const saved: GivenFile[] = [];
  const left: Written[] = [];
  for (const file of found) {
    const over = await savedOver(hub, projectId, id, note, file.path);
    if (over) saved.push({ path: over.path, data: over.data });
    else left.push(file);
  }
  return { made: [...made, ...saved.map(({ path }) => path)], saved, left };
}

/** Of one that was written whole. */
async function savedSince(hub: Hub, projectId: string, id: string, note: UnderWay): Promise<Settled> {
  const { root } = requireProject(hub, projectId);
  await requireFolder(root);
  const found = await hashesOf(root, note.writes);
  const saved: GivenFile[] = [];
  const left: Written[] = [];
  for (const [i, write] of note.writes.entries()) {
    if (found[i] === write.is) continue;
    const data = write.is === null ? null : await keptText(hub, id, note, write.path);
    if (data === null && write.is !== null) left.push(write);
    else saved.push({ path: write.path, data });
  }
  return { made: note.writes.filter((write) => !left.includes(write)).map(({ path }) => path), saved, left };
}

/** @param lacksAll whether a file that somebody has saved since is known to hold nothing of the change */
async function settled(
  hub: Hub,
  projectId: string,
  note: UnderWay,
  lacksAll: (path: string) => Promise<boolean>,
): Promise<{ made: string[] | null; left: Written[] }> {
  const { root } = requireProject(hub, projectId);
  await requireFolder(root);
  const { writes } = note;
  const found = await hashesOf(root, writes);
  const without: string[] = [];
  for (const [i, { path, was, is }] of writes.entries())
    if (was !== is && (found[i] === was || (found[i] !== is && (await lacksAll(path))))) without.push(path);
  const isHalf = without.length > 0;
  const made = writes.filter(({ is }, i) => found[i] === is).map(({ path }) => path);
  const done = isHalf ? await takeBack(hub, projectId, note, found) : made;
  // What KiCad has open of a half, it saves again.
  const open = isHalf ? await kicadHolds(hub, projectId, done) : [];
  const left = writes.filter(
    ({ path, was }, i) => open.includes(path) || (found[i] !== was && ![...done, ...without].includes(path)),
  );
  return { made: isHalf ? null : made, left };
}
