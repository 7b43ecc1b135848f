// The words of the design's history and its versions.

import {
  type Approval,
  leftApart,
  lostFiles,
  type Moved,
  overKicad,
  type Redo,
  restoresInEffect,
  type Undone,
  undoneBy,
} from "@gavrovesk/protocol/documents";
import { sortedNames } from "@gavrovesk/protocol/lists";
import {
  type Author,
  type ById,
  type DocLogEntry,
  type DraftState,
  entryOf,
  type OverKicad,
  type PartApart,
  type ProjectOutside,
  type ProjectState,
  type RestoreRecord,
  type ThreadState,
} from "@gavrovesk/protocol/state";
import { allOf, capitalize, clipLine, firstFew, joined, labelled, lowerFirst, plural } from "@gavrovesk/protocol/text";
import { dayText, onClock, timeNow, timeOfDay } from "./time.js";
import { isRequest } from "./turns.js";

export type HistoryGroup = "design" | "brief" | "layout" | "setups";

const SHOWN_LABELS = 3;

export const chatLabel = ({ title }: Pick<ThreadState, "title">): string => `Chat “${title}”`;

const TITLE_LENGTH = 24;

/** Several chats: “Supply”, “Bus” and 2 more. */
export function chatsText(chats: readonly Pick<ThreadState, "title">[]): string {
  const titles = chats.map(({ title }) => `“${clipLine(title, TITLE_LENGTH)}”`);
  const shown = titles.length > 3 ? [...titles.slice(0, 2), `${titles.length - 2} more`] : titles;
  return `Chats ${allOf(shown)}`;
}

/** Whose changes a restore took out of the design, and whose it brought back; empty where all are one's. */
export function movedText({ out, back }: Record<"out" | "back", Moved>): string {
  const chats = new Set([...out.chats, ...back.chats]);
  if (chats.size + (out.person || back.person ? 1 : 0) < 2) return "";
  const by = ({ chats, person }: Moved) => {
    const [first, ...more] = chats.map(({ title }) => ({ title: clipLine(title, TITLE_LENGTH) }));
    const them = first && lowerFirst(more.length > 0 ? chatsText([first, ...more]) : chatLabel(first));
    return joined([person && "you", them], " and ");
  };
  return joined([labelled("Took out changes by ", by(out)), labelled("Brought back changes by ", by(back))], " · ");
}

/** By turn: the request that it answers. */
export function turnRequests({
  items,
  runningTurn,
}: Pick<ThreadState, "items"> & { runningTurn?: string | null }): Map<string, string> {
  const requests = new Map<string, string>();
  let request: string | null = null;
  for (const item of items) {
    if (item.kind === "message" && item.role === "user") {
      if (request === null || isRequest(item)) request = item.label ?? item.text;
    } else if (item.kind === "turn-end" && request !== null) requests.set(item.turnId, request);
  }
  if (runningTurn && request !== null) requests.set(runningTurn, request);
  return requests;
}

/** The turns that only go on with an earlier one's request. */
export function resumedTurns({ items, runningTurn }: Pick<ThreadState, "items" | "runningTurn">): Set<string> {
  const resumed = new Set<string>();
  let goesOn = false;
  for (const item of items) {
    if (item.kind === "message" && item.role === "user") goesOn = !isRequest(item);
    else if (item.kind === "turn-end" && goesOn) resumed.add(item.turnId);
  }
  return runningTurn && goesOn ? resumed.add(runningTurn) : resumed;
}

/** What a document's revision changed. */
export function revisionLabel({ rev, labels }: { rev: number; labels: readonly string[] }): string {
  if (labels.length === 0) return `Rev ${rev}`;
  const more = labels.length - SHOWN_LABELS;
  return [...labels.slice(0, SHOWN_LABELS), ...(more > 0 ? [`+${more}`] : [])].join(" · ");
}

export function filterHistory<Entry extends { group: HistoryGroup }>(
  entries: readonly Entry[],
  group: HistoryGroup | "all",
): readonly Entry[] {
  return group === "all" ? entries : entries.filter((entry) => entry.group === group);
}

/**
 * Where a name surely tells a revision. Any other number may be a chip's or a supply's: "nRF54L feather", "12V input".
 */
const REVISIONS = [
  /(?<![a-z\d])((?:rev|revision|ver|version|v)[ ._-]?(?:\d+\.)*)(\d+)/i,
  /(?<![a-z\d])(rev(?:ision)?[ ._-]?)([a-y])(?![a-z\d])/i,
  /([ _-])([1-9]|1\d)$/,
];

/**
 * The name with its revision higher, up to one that is free: "v09" gives "v10", "Rev B" "Rev C", and "draft" "draft-2".
 */
export function nextVersionName(name: string, taken: readonly string[] = []): string {
  const revision = REVISIONS.find((each) => each.test(name));
  const next = revision
    ? name.replace(revision, (_, before: string, last: string) => before + following(last))
    : `${name}-2`;
  const isTaken = taken.some((one) => one.toLowerCase() === next.toLowerCase());
  return isTaken ? nextVersionName(next, taken) : next;
}

function following(last: string): string {
  if (/\D/.test(last)) return String.fromCharCode(last.charCodeAt(0) + 1);
  return String(BigInt(last) + 1n).padStart(last.length, "0");
}

/** How many files staged changes write, or wrote. */
export const stagedFiles = ({ files, beside = [] }: Pick<DraftState, "files" | "beside">): number =>
  files.length + beside.length;

/** The files of a change, and how many of them still have it where KiCad's save took it back in others. */
export const keptFiles = (files: number, lost: readonly string[] = []): string =>
  lost.length > 0 ? `${files - lost.length} of ${plural(files, "file")}` : plural(files, "file");

/** @param left what of the change it left as it was, for others' changes there */
export function restoreToast(undo: boolean, files: number, left: readonly string[], lost?: readonly string[]): string {
  const word = undo ? "undone" : "restored";
  return `${left.length > 0 ? `Partly ${word}` : capitalize(word)} · ${keptFiles(files, lost)}`;
}

/** What a person is told before the whole design goes back to a saved version, or to that before a change. */
export const restoreAsks = (isSaved: boolean): string =>
  `The KiCad files go back to ${isSaved ? "this version" : "the version before this change"}, without all that you and the ` +
  `chats did since${isSaved ? "" : " it began"}. They are saved first. The Brief stays as it is.`;

/** The same of a document that goes back to one of its revisions. */
export const documentAsks = (on: "brief" | "layout"): string =>
  `The whole ${on === "brief" ? "Brief" : "layout plan"} goes back to how it was after this change, without all that ` +
  "changed in it since. The KiCad files stay as they are.";

/** The files of an approval that KiCad's save took it back in; once all of it is undone nobody asks. */
export const lostNow = (project: ProjectState, approval: Approval, undone: Undone | null): readonly string[] =>
  undone && !undone.gone && !undone.part ? [] : lostFiles(project, approval);

export const UNDO_REST = { label: "Undo the rest", title: "Revert what the design still has of this change" };

export interface WayBack {
  redoes: boolean;
  way: Redo | null;
  /** What takes back the part of an undone change that is still in the design. */
  rest: Redo | null;
  /** What KiCad has or had open of the change, or of what brought it back. */
  over: OverKicad | undefined;
  /** The same of what took it out: where KiCad's save took that back, the change is there again. */
  outOver: OverKicad | undefined;
  apart: readonly PartApart[];
}

/**
 * What the button of a change does: Undo, or Redo once that is done. After a save in which KiCad
 * took the Undo back, Undo again.
 */
export function wayBack(project: ProjectState, change: Redo, undone: Undone | null): WayBack {
  if (undone?.gone) {
    const over = overKicad(project, change.after);
    // Some of it may still be in the design, until an Undo has found nothing.
    const isOver = project.restores.some(
      ({ to, undid, files }) => to === change.commit && undid === change.after && files.length === 0,
    );
    return {
      redoes: false,
      way: over?.anew || isOver ? null : change,
      rest: null,
      over,
      outOver: undefined,
      apart: [],
    };
  }
  const last = undone ? undone.redo?.after : lastMade(project.restores, change);
  const found = overKicad(project, last);
  const apart = leftApart(project, last);
  if (!undone) {
    const standing = lastMade(restoresInEffect(project), change);
    const over = overKicad(project, standing) ?? overKicad(project, change.after);
    return { redoes: false, way: change, rest: null, over, outOver: found?.gone ? found : undefined, apart };
  }
  // What KiCad's save took back of an Undo may have been undone since.
  const outOver = found && !undone.part ? { ...found, lost: [] } : found;
  const redoes = !outOver?.lost.length;
  const rest = redoes && undone.part ? change : null;
  return { redoes, way: redoes ? undone.redo : change, rest, over: undefined, outOver, apart };
}

/**
 * The parts of which a restore has left one thing on the board and another in the schematic; others may have differed
 * before. With `still`, for what names them for as long as that is so.
 */
export function apartText(parts: readonly PartApart[], still = ""): string {
  const refs = parts.map(({ ref }) => ref);
  return refs.length > 0 ? `${firstFew(sortedNames(refs), 4, ", ")}: board and schematic ${still}differ` : "";
}

/** As many parts as a tooltip can tell of without covering the page. */
const MOST_APART = 12;

export const apartLines = (parts: readonly PartApart[]): string[] => [
  ...parts.slice(0, MOST_APART).map(({ ref, how }) => `${ref} ${how.join("; ")}`),
  ...(parts.length > MOST_APART ? [`and ${plural(parts.length - MOST_APART, "more part")}`] : []),
];

/** The version that a change led to, or the last Undo or Redo of it. */
function lastMade(restores: readonly RestoreRecord[], { after }: Pick<Redo, "after">): string | null | undefined {
  const made = [after];
  for (const restore of restores) if (restore.undid && made.includes(restore.undid)) made.push(restore.after);
  return made.at(-1);
}

/**
 * The last save outside Vesk that took back one of the versions of a change that is in the design, or the Redo that
 * brought it back there, unless that save has been undone. `isAll`: nothing is left of that version.
 */
export function savedOver(
  project: ProjectState,
  versions: readonly string[],
): { save: ProjectOutside; isAll: boolean } | undefined {
  const after = versions.at(-1) ?? null;
  const last = lastMade(restoresInEffect(project), { after });
  const standing = last && last !== after ? [last] : versions;
  const isOf = (taken: readonly string[] = []) => taken.some((version) => standing.includes(version));
  const save = project.outside?.findLast(
    ({ before, after, at, tookBack }) => isOf(tookBack) && undoneBy(project, before, after, at) === null,
  );
  return save && { save, isAll: isOf(save.tookAll) };
}

/**
 * The files that an Undo leaves alone, as they have other changes, the person's or a chat's, made meanwhile or since;
 * `unsure` are those of them that it may have had to change.
 */
export function leftText(files: readonly string[], unsure: readonly string[] = []): string {
  const told = (some: readonly string[], why: string) =>
    some.length > 0 ? [`${some.length === 1 ? some[0] : plural(some.length, "file")} ${why}`] : [];
  const sure = files.filter((file) => !unsure.includes(file));
  return [
    ...told(sure, "left out: other changes there"),
    ...told(unsure, "not undone: maybe other changes there"),
  ].join(" · ");
}

/** What an Undo or Redo left as it is in the files that it wrote; empty for nothing. */
export const itemsText = (items: readonly string[] = [], most = 4): string =>
  items.length > 0 ? `${firstFew(sortedNames(items), most, ", ")} left out: other changes there` : "";

/** Whose fields, flags or nets an Undo left on the board; empty for nothing. */
export const followedText = (followed: readonly string[] = [], most = 4): string =>
  followed.length > 0 ? `${firstFew(sortedNames(followed), most, ", ")} left on the board as in the schematic` : "";

/** Who made a change. */
export function authorText(by: Author | null | undefined, threads: ById<ThreadState>): string {
  if (!by) return "—";
  if (by.kind !== "agent") return by.kind === "person" ? "Person" : OUTSIDE;
  const thread = entryOf(threads, by.threadId);
  return thread ? chatLabel(thread) : "Chat";
}

const OUTSIDE = "Outside Gavro Vesk";

const SOURCE_WORDS: Partial<Record<DocLogEntry["source"], string>> = {
  undo: "Undo",
  accept: "Accept",
  restore: "Restore",
  outside: OUTSIDE,
  renumbered: "New names",
};

/** Who made a document's revision, and how. */
export function revisionSourceText({ by, source, redo, labels }: DocLogEntry, threads: ById<ThreadState>): string {
  if (source === "migrate") return "Imported from brief.md";
  // It came with the project's folder, where nobody changed it since.
  if (source === "outside" && labels.length === 0) return "As found in the folder";
  const [author, how] = [authorText(by, threads), redo ? "Redo" : SOURCE_WORDS[source]];
  return how && how !== author ? `${author} · ${how}` : author;
}

const HALF_DAY_MS = 12 * 3_600_000;

/** The time of day when it is today or a few hours ago, else the month and day. */
export function shortDate(done: number): string {
  const [at, now] = [onClock(done), timeNow()];
  const date = new Date(at);
  if (date.toDateString() !== new Date(now).toDateString() && Math.abs(now - at) > HALF_DAY_MS) return dayText(at);
  return timeOfDay(date);
}
