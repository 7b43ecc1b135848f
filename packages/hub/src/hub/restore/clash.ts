// What keeps a change from being taken out of a sheet or board, and who did that: whoever wrote the file last may
// have had nothing to do with it.

import { isTakenBack, originsOf, turnPlace, undoneBy } from "@gavrovesk/protocol/documents";
import type { FileChange } from "@gavrovesk/protocol/events";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import type { ProjectState, RestoreRecord, ThreadState, TurnRecord } from "@gavrovesk/protocol/state";
import { firstFew, joined, timeMark } from "@gavrovesk/protocol/text";
import type { Hub } from "../../hub.js";
import { requireProject, requireThread } from "../core.js";
import { diffNow, nameNow } from "../namethen.js";
import { someFiles } from "../steps.js";
import { type Clash, changedWith, connectedSince, differingIn, inTheWay, partsCalled } from "../texts.js";
import { changeBetween, chatsOf } from "../writers.js";
import { readAlike, readLike } from "./format.js";
import { isInPart, takesBack, timing } from "./order.js";
import { changedBy, namesOf, wordsOf, YOU } from "./since.js";
import type { Blocked, InTheWay } from "./without.js";

/** Why a change stays in some files, as a refusal tells that. */
export interface Reason {
  text: string;
  /** What is to be undone first, as a sentence; empty where that is no way out. */
  undo: string;
  /** What is to be done again first, if Undos alone are in the way. */
  redo: string;
}

/** The change that is to be taken out. */
export interface Own {
  /** The chat that made it; none for the person's, or an approved one. */
  by?: string | undefined;
  versions: readonly string[];
  /** For a Redo, the version that its Undo made. */
  undone?: string | undefined;
}

/**
 * What keeps a change in some files, and who did it.
 * @param now the version that holds them
 * @param blocked where that is known
 */
export async function changesInTheWay(
  hub: Hub,
  projectId: string,
  now: string | null,
  paths: readonly string[],
  blocked: ReadonlyMap<string, Blocked>,
  own: Own,
): Promise<Reason> {
  const found: Obstacle[] = [];
  for (const path of paths) {
    const at = blocked.get(path);
    found.push(
      ...(at ? await obstaclesIn(hub, projectId, path, at, own) : await wholeFile(hub, projectId, path, now, own)),
    );
  }
  if (found.every(({ by }) => by !== null)) {
    const changes = [...groupBy(found, makerOf)].sort(([, [a]], [, [b]]) => (b!.at ?? 0) - (a!.at ?? 0));
    const told = changes.map(([by, all]) => {
      const items = all.flatMap(({ items }) => items);
      if (items.length === 0) return all.some(({ at }) => at === undefined) ? `saved by ${by}` : `by ${by}`;
      return `${someFiles(namesIn(items))} ${items.every(isTaken) ? "taken by" : "by"} ${by}`;
    });
    const them = changes.length === 1 ? "that" : "those";
    const items = found.flatMap(({ items }) => items);
    const isFree = items.length === 0 || !items.every(isTaken);
    const or = isFree ? "" : `, or renumber ${someFiles(namesIn(items))} in KiCad,`;
    return {
      text: firstFew(told, CHANGES_TOLD, "; "),
      undo: found.every(({ canUndo }) => canUndo) ? `Undo ${them}${or} first` : "",
      redo: found.every(({ canRedo }) => canRedo) ? `Redo ${them} first` : "",
    };
  }
  const items = namesIn(found.flatMap(({ items }) => items));
  const names = await changedBy(hub, projectId, now, paths);
  // Who wrote a file last need not have changed these in it.
  const last = items.length > 0 ? `${paths.length === 1 ? "file" : "files"} last changed ` : "";
  return { text: joined([someFiles(items), names && `${last}by ${names}`], "; "), undo: "", redo: "" };
}

const CHANGES_TOLD = 3;

const isTaken = ({ taken }: Clash): boolean => taken !== undefined;

const makerOf = ({ by, at, isReply }: Obstacle): string =>
  joined([by, at !== undefined && (isReply ? "reply of " : "") + timeMark(at)], ", ");

interface Obstacle {
  /** What others changed of the same. */
  items: readonly Clash[];
  /** Who did it last, as far as that can be told. */
  by: string | null;
  /** The time by which the change is found in History. */
  at?: number;
  /** That is of a reply, whose changes History has in one row: this one may be much older. */
  isReply?: boolean;
  /** It is a change that has an Undo. */
  canUndo?: boolean;
  /** It is an Undo, which has a Redo. */
  canRedo?: boolean;
  /** The version from which it went on, unless that is the one since which changes were looked for. */
  from?: string | undefined;
  /** Whether all of it is undone. */
  isOut?: (() => boolean) | undefined;
}

const NO_NAMES: Obstacle = { items: [], by: null };

async function obstaclesIn(
  hub: Hub,
  projectId: string,
  path: string,
  { ways, newer }: Blocked,
  own: Own,
): Promise<Obstacle[]> {
  if (newer) return [{ items: [], by: "a newer KiCad" }];
  const found: Obstacle[] = [];
  if (!kindOf(path)) return [{ ...NO_NAMES, items: ways.flatMap(({ items }) => items) }];
  for (const way of ways) {
    const { now, items } = way;
    const undone = own.undone === undefined ? null : await readLike(hub, projectId, own.undone, path, now);
    const all = items.map((item) => item.holder ?? item);
    // What is still as the Undo left it, nobody has changed since.
    const there = undone === null ? all : await differingIn(kindOf(path)!, undone, now, all);
    found.push(...(await eachInTheWay(hub, projectId, path, way, own, there)));
  }
  return found.length > 0 ? found : [NO_NAMES];
}

/** All who changed a file since, where the change goes only with the whole of it, as a sheet that it added. */
async function wholeFile(hub: Hub, projectId: string, path: string, now: string | null, own: Own): Promise<Obstacle[]> {
  const made = own.versions.at(-1);
  const all = made === undefined ? [] : await madeSince(hub, projectId, path, made, own);
  const later = all.slice(all.findLastIndex(({ isOwn }) => isOwn) + 1);
  const lasting = lastingOf(later.flatMap(({ restore }) => restore ?? []));
  const since = later.filter(({ restore }) => !restore || lasting.includes(restore));
  const last = since.at(-1);
  // Whoever has changed it after all that is on record, nothing tells.
  const isKnown = last && now && !(await diffNow(hub, projectId, last.commit, now)).some((file) => file.path === path);
  return isKnown
    ? since.map(({ by, row: at, isReply, canUndo, canRedo }) => ({ items: [], by, at, isReply, canUndo, canRedo }))
    : [NO_NAMES];
}

/** Who changed each of some items last, and, up to the few that are told, who would be in the way after their Undo. */
async function eachInTheWay(
  hub: Hub,
  projectId: string,
  path: string,
  { now, version, part }: InTheWay,
  own: Own,
  items: readonly Clash[],
): Promise<Obstacle[]> {
  const found = await eachChanged(hub, projectId, path, { version, now, own }, items);
  // One that was undone below others may have gone on from what is in the way.
  const told = () => found.filter(({ isOut }) => !isOut?.());
  // Also those that are added on the way.
  for (const { items, from, canUndo } of found) {
    // A reply may be in the way with each of its steps.
    if (unique(told().map(makerOf)).length >= CHANGES_TOLD) break;
    const then = canUndo && from ? await readLike(hub, projectId, from, path, now) : null;
    if (then === null) continue;
    const still = new Set(
      (await inTheWay(kindOf(path)!, then, ...part)).map(({ key, holder }) => (holder ?? { key }).key),
    );
    const left = items.filter(({ key }) => still.has(key));
    const earlier = await eachChanged(hub, projectId, path, { version, now: then, own, until: from }, left);
    found.push(...earlier.filter(({ canUndo }) => canUndo));
  }
  return told();
}

/** Who changed each of some items of a file last since a version; the rest comes last where that can't be told. */
async function eachChanged(
  hub: Hub,
  projectId: string,
  path: string,
  span: Span,
  items: readonly Clash[],
): Promise<Obstacle[]> {
  const found: Obstacle[] = [];
  let left = items;
  while (left.length > 0) {
    const last = await lastChanged(hub, projectId, path, span, left);
    found.push(last);
    // By their keys: from a thread come copies.
    const told = new Set(last.items.map(({ key }) => key));
    left = last.by === null ? [] : left.filter(({ key }) => !told.has(key));
  }
  return found;
}

/** The value beside a part's name is one of several by now. */
export const namesIn = (items: readonly Clash[]): string[] =>
  unique(items.map(({ name }) => name.replace(/ \(.*\)$/, "")));

interface Span {
  version: string;
  /** The file as it is. */
  now: string;
  /** A change that is not in `now`, though later versions have it. */
  own?: Own;
  /** The version that `now` is of, unless that is the latest. */
  until?: string | undefined;
}

/** Which of some items of a file were changed last since a version, and who did that. */
export async function lastChanged(
  hub: Hub,
  projectId: string,
  path: string,
  { version, now, own, until }: Span,
  items: readonly Clash[],
): Promise<Obstacle> {
  const since = items.length > 0 ? await madeSince(hub, projectId, path, version, own) : [];
  if (until) since.splice(since.findLastIndex(({ commit }) => commit === until) + 1);
  const read = (version: string) => readLike(hub, projectId, version, path, now);
  const differing = async (then: string | null, later: string | null, items: readonly Clash[]) =>
    then === null || later === null ? items : differingIn(kindOf(path)!, then, later, items);
  const changedAfter = async ({ commit }: Made, items: readonly Clash[]) => differing(await read(commit), now, items);
  let left = items;
  /** The version before the last Redo of what is looked for: others may have been undone or done again below it. */
  let without: string | undefined;
  for (;;) {
    const found = await lastIn(since, left, own !== undefined, changedAfter);
    if (!found) return { items, by: null };
    const { place, items: last } = found;
    const { commit, by, row, isReply, canUndo, canRedo, isOwn, isOut, isRedo, restore } = since[place]!;
    if (isOwn) return { items: last, by: null };
    // What is as it was in the version that came back, was changed before that.
    let changed = last;
    let back: (Back & { items: readonly Clash[] }) | undefined;
    for (const way of restore ? await waysBack(hub, projectId, path, restore, version) : []) {
      if (changed.length === 0) break;
      const others = await differing(await read(way.to), await read(commit), changed);
      const keys = new Set(others.map(({ key }) => key));
      const items = changed.filter(({ key }) => !keys.has(key));
      if (items.length > 0) back ??= { ...way, items };
      changed = others;
    }
    const from = without ?? since[place - 1]?.commit;
    if (!back || changed.length > 0) return { items: changed, by, at: row, isReply, canUndo, canRedo, isOut, from };
    if (isRedo) without = from;
    const { to, since: taken } = back;
    const first = since.findIndex(({ at, commit }) => at >= taken && commit !== to);
    since.splice(first, place + 1 - first);
    left = back.items;
  }
}

/** A version from which a restore gave back what it had, and from when on it took out what was done. */
interface Back {
  to: string;
  since: number;
}

/**
 * Where what a restore gave back may be from, the latest first: a reply may have gone on with what others did meanwhile.
 * @param version one that had been made before what is looked for
 */
async function waysBack(
  hub: Hub,
  projectId: string,
  path: string,
  restore: RestoreRecord,
  version: string,
): Promise<Back[]> {
  const { restores } = requireProject(hub, projectId);
  const { to, undid } = restore;
  const madeAt = timing(hub, projectId);
  const start = await startOf(hub, projectId, version);
  const taken = restores.findLast((earlier) => takesBack(restore, earlier));
  const steps = taken || undid === undefined ? [] : (changeBetween(hub, projectId, to, undid)?.steps ?? []);
  const own = steps.filter(({ files }) => files.includes(path));
  const ways: Back[] = [];
  for (const [i, { from, to }] of own.entries())
    if (from !== null && from !== own[i - 1]?.to) ways.unshift({ to: from, since: await madeAt(to) });
  const oldest = ways.at(-1);
  if (!oldest) ways.push({ to, since: taken?.at ?? (await madeAt(to)) });
  // What was done again below the change comes to light with its Undo.
  for (const { after, at } of oldest ? restores.toReversed() : [])
    if (after && at > oldest!.since && at < restore.at) ways.push({ to: after, since: at });
  return ways.filter(({ since }) => since > start);
}

/**
 * Which of some items were changed last, and the place of the version that did it; null if none did.
 * @param changedAfter tells those that were yet to become as they are now
 */
async function lastIn(
  since: readonly Made[],
  items: readonly Clash[],
  hasOwn: boolean,
  changedAfter: (made: Made, items: readonly Clash[]) => Promise<readonly Clash[]>,
): Promise<{ place: number; items: readonly Clash[] } | null> {
  let [last, low, high] = [items, -1, since.length - 1];
  while (high >= 0) {
    // By their keys: from a thread come copies.
    const later = new Set((await changedAfter(since[high]!, items)).map(({ key }) => key));
    last = items.filter(({ key }) => !later.has(key));
    if (hasOwn ? last.length > 0 : later.size === 0) break;
    high = since.findLastIndex(({ isOwn }, place) => isOwn && place <= high) - 1;
  }
  if (high < 0) return null;
  // Between these two versions the last of them became as they are now.
  const known = last;
  // Each way back may have brought an older value: only from one to the next does halving tell the last change.
  for (let place = high - 1; place >= 0; place--) {
    if (!since[place]!.restore) continue;
    const later = await changedAfter(since[place]!, known);
    if (later.length > 0) {
      [last, low] = [later, place];
      break;
    }
    high = place;
  }
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    const later = await changedAfter(since[middle]!, known);
    if (later.length > 0) [last, low] = [later, middle];
    else high = middle;
  }
  return { place: high, items: last };
}

/**
 * Who has given some references to parts on the sheets since a version; nobody unless that can be told of each of them.
 */
export async function takenBy(
  hub: Hub,
  projectId: string,
  refs: readonly string[],
  version: string,
  now: string,
): Promise<string[]> {
  const found: Obstacle[] = [];
  for (const { path } of await diffNow(hub, projectId, version, now)) {
    const [was, is] = path.endsWith(".kicad_sch") ? await readAlike(hub, projectId, [version, now], path) : [];
    const parts = was && is ? await partsCalled(was, is, refs) : [];
    found.push(...(await eachChanged(hub, projectId, path, { version, now: is ?? "" }, parts)));
  }
  const told = found.flatMap(({ items }) => items.map(({ taken }) => taken));
  const isKnown = refs.every((ref) => told.includes(ref)) && found.every(({ canUndo }) => canUndo);
  return isKnown ? unique(found.map(makerOf)) : [];
}

/**
 * Who has connected some pins or parts since a version, and what to do about it, as the end of a refusal; empty where
 * nothing tells.
 */
export async function connectedBy(
  hub: Hub,
  projectId: string,
  pins: readonly string[],
  version: string,
  now: string,
): Promise<string> {
  const refs = unique(pins.map((pin) => pin.replace(/\.[^.]*$/, "")));
  const found: Obstacle[] = [];
  for (const { path } of await diffNow(hub, projectId, version, now)) {
    const [was, is] = path.endsWith(".kicad_sch") ? await readAlike(hub, projectId, [version, now], path) : [];
    const joints = was && is ? await connectedSince(was, is, refs) : [];
    found.push(...(await eachChanged(hub, projectId, path, { version, now: is ?? "" }, joints)));
  }
  const known = found.filter(({ by }) => by !== null);
  if (known.length === 0) return "";
  const way = known.every(({ canUndo }) => canUndo) ? "Undo that first, or check" : "Check";
  return `, connected by ${firstFew(unique(known.map(makerOf)), CHANGES_TOLD, "; ")}. ${way} these connections afterwards`;
}

/**
 * What to undo, or do again, where KiCad finds fault with a board that an Undo or Redo would leave, as the end of the
 * refusal; empty where nothing tells.
 * @param change the versions before and after it, and its own between them
 * @param now the version that the design is at
 * @param words what stands in the items at fault
 */
export async function undoFirst(
  hub: Hub,
  projectId: string,
  path: string,
  change: Ours,
  now: string,
  words: readonly string[],
): Promise<string> {
  const [made, text] = await readAlike(hub, projectId, [change.after, now], path);
  if (!made || !text) return "";
  const changed = await changedWith("pcb", made, text, words);
  const found =
    changed.length > 0
      ? await lastChanged(hub, projectId, path, { version: change.after, now: text }, changed)
      : await changedMeanwhile(hub, projectId, path, change, words);
  if (found.by === null) return "";
  const theirs = `the change of ${someFiles(namesIn(found.items))}`;
  const how = found.canRedo ? `Redoing ${theirs} after` : `Undoing ${theirs} by`;
  return `. ${how} ${makerOf(found)}, may help, before or after this`;
}

interface Ours {
  to: string;
  after: string;
  own: readonly string[];
}

/** What another chat did to the items at fault while the change was made: all later versions of that have it, too. */
async function changedMeanwhile(
  hub: Hub,
  projectId: string,
  path: string,
  { to, after, own }: Ours,
  words: readonly string[],
): Promise<Obstacle> {
  const madeAt = timing(hub, projectId);
  const [start, end] = [await madeAt(to), await madeAt(after)];
  const isIt = (named: string) => nameNow(hub, projectId, named) === path;
  const theirs = chatsOf(hub, projectId)
    .flatMap(({ id, steps }) => steps.map((step) => ({ ...step, id })))
    .filter(({ commit, at = 0 }) => at > start && at <= end && !own.includes(commit))
    .filter(
      ({ files, others = [] }) => files.some((file) => isIt(file.path)) && !others.some((other) => isIt(other.path)),
    )
    .sort((a, b) => b.at! - a.at!);
  for (const { id, parent, commit, at } of theirs) {
    const [was, is] = await readAlike(hub, projectId, [parent, commit], path);
    const items = was && is ? await changedWith("pcb", was, is, words) : [];
    const row = rowAt(hub, requireProject(hub, projectId), id, at!);
    if (items.length > 0) return { items, by: namesOf(hub, [id]), at: row, isReply: true };
  }
  return NO_NAMES;
}

const kindOf = (path: string) => (["pcb", "sch"] as const).find((kind) => path.endsWith(`.kicad_${kind}`));

interface Made {
  commit: string;
  at: number;
  by: string;
  /** When History has the change. */
  row: number;
  isReply: boolean;
  canUndo: boolean;
  canRedo: boolean;
  isOwn: boolean;
  isOut?: () => boolean;
  /** An Undo, a Redo or a restore of an older version. */
  restore?: RestoreRecord;
  /** It did one change again. */
  isRedo?: boolean;
}

/** The recorded versions after one in which a file was changed, oldest first, with who changed it. */
async function madeSince(
  hub: Hub,
  projectId: string,
  path: string,
  version: string,
  own: Own = { versions: [] },
): Promise<Made[]> {
  const project = requireProject(hub, projectId);
  const { applies = [], swaps = [], outside = [], restores } = project;
  const origins = originsOf(project, hub.state.threads);
  const start = await startOf(hub, projectId, version);
  const made: Made[] = [];
  const isIt = (named: string) => nameNow(hub, projectId, named) === path;
  const add = (
    commit: string | null | undefined,
    at: number,
    files: readonly (string | FileChange)[],
    by: string,
    more: Partial<Omit<Made, "commit" | "at" | "by">> = {},
  ) => {
    const isIn = files.some((file) => isIt(typeof file === "string" ? file : file.path));
    if (commit && at > start && isIn)
      made.push({
        commit,
        at,
        by,
        row: at,
        isReply: false,
        canUndo: true,
        canRedo: false,
        isOwn: false,
        ...more,
      });
  };
  for (const { before, after, at, files } of [...applies, ...swaps, ...outside]) {
    const undone = () => (before && after ? undoneBy(project, before, after, at) : null);
    add(after, at, files, YOU, { isOut: () => isWhole(undone()) });
  }
  for (const restore of restores.filter(({ at }) => at > start)) {
    const { after, at, files, undo, threadId } = restore;
    const isOut = () => isTakenBack(project, origins, restore);
    const redone = undo ? undefined : origins.get(restore)?.made;
    if (redone) {
      // Whoever presses Redo has made none of it.
      const by = redone.change ? null : threadId;
      const row = rowsOf(hub, project, by).findLast((row) => row <= redone.at);
      const isApproval = (id: string) => requireThread(hub, id).items.some((i) => i.kind === "draft" && i.at === row);
      const isReply = by !== null && row !== undefined && !isApproval(by);
      add(after, at, files, namesOf(hub, [by]), { row: row ?? redone.at, isReply, isOut, restore, isRedo: true });
    } else
      add(after, at, files, `your ${wordsOf(hub, project, restore)}`, {
        canUndo: !undo,
        canRedo: undo,
        isOut,
        restore,
      });
  }
  for (const thread of chatsOf(hub, projectId)) {
    const { id, steps, items } = thread;
    for (const { commit, at = 0, files, others = [] } of steps) {
      const other = others.find((other) => isIt(other.path));
      // Another chat at work notes it as well, which may be later than what came next.
      if (other && other.by === own.by && !other.too) continue;
      const by = other ? [other.by, ...(other.too ? [id] : [])] : [id];
      const isOwn = !other && (own.by ?? id) === id && own.versions.includes(commit);
      add(commit, at, files, namesOf(hub, by), {
        isOwn,
        row: rowAt(hub, project, by[0]!, at),
        isReply: by[0] !== null,
        ...(!other && { isOut: () => isReplyOut(project, thread, commit) }),
      });
    }
    for (const item of items)
      if (item.kind === "draft" && item.outcome === "approved") add(item.step, item.at, item.files, namesOf(hub, [id]));
  }
  return made.sort((a, b) => a.at - b.at);
}

const isWhole = (undone: { part?: true } | null): boolean => undone !== null && !undone.part;

/** Whether the reply that recorded a version is undone. */
function isReplyOut(project: ProjectState, thread: ThreadState, commit: string): boolean {
  const [turnId] = Object.entries(thread.turns).find(([, { steps }]) => steps.includes(commit)) ?? [];
  const end = thread.items.findLast((item) => item.kind === "turn-end" && item.turnId === turnId);
  const place = turnId !== undefined && end ? turnPlace(project, thread, turnId, end.at) : null;
  return place?.place === "undone" && isWhole(place);
}

/** When a version was made, from which on changes are looked for. */
const startOf = async (hub: Hub, projectId: string, version: string): Promise<number> =>
  requireProject(hub, projectId).restores.findLast(({ after }) => after === version)?.at ??
  (await timing(hub, projectId)(version));

/** Without those that were wholly taken back, and what did that. */
function lastingOf(restores: readonly RestoreRecord[]): readonly RestoreRecord[] {
  const left: RestoreRecord[] = [];
  for (const restore of restores) {
    const place = isInPart(restore) ? -1 : left.findLastIndex((earlier) => takesBack(restore, earlier));
    if (place < 0) left.push(restore);
    else left.splice(place, 1);
  }
  return left;
}

/** When History has what somebody did at a time: a reply stands there at its last step. */
const rowAt = (hub: Hub, project: ProjectState, by: string | null, at: number): number =>
  rowsOf(hub, project, by).find((row) => row >= at) ?? at;

/** The times of what a chat did in History, or the person outside Vesk. */
function rowsOf(hub: Hub, { outside = [], applies = [], swaps = [] }: ProjectState, by: string | null): number[] {
  const ends = () => {
    const { turns, steps, items } = requireThread(hub, by!);
    const last = (turn: TurnRecord) => steps.findLast(({ commit }) => turn.steps.includes(commit))?.at ?? [];
    return [...Object.values(turns).flatMap(last), ...items.flatMap((item) => (item.kind === "draft" ? item.at : []))];
  };
  const rows = by === null ? [...outside, ...applies, ...swaps].map(({ at }) => at) : ends();
  return rows.sort((a, b) => a - b);
}
