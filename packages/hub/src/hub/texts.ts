// What the hub reads in KiCad's texts while agents and clients wait: in a thread of its own when the text is large.

import { stat } from "node:fs/promises";
import { BoardFile } from "@gavrovesk/kicad/board";
import { type CstList, parseCst } from "@gavrovesk/kicad/cst";
import { EditError, KicadSyntaxError } from "@gavrovesk/kicad/errors";
import { classesChangedSince, withoutJsonChange } from "@gavrovesk/kicad/jsontakeback";
import {
  connectionsOf,
  lessDecidedSince,
  wiresApart,
  withoutFieldChange,
  withoutItemChange,
  withoutObjectChange,
} from "@gavrovesk/kicad/pcbsync";
import { instanceRefs, SheetFile, uuidOf } from "@gavrovesk/kicad/schematic";
import { keepClear } from "@gavrovesk/kicad/silkscreen";
import { isNumbered } from "@gavrovesk/kicad/util";
import { type Box, boxesMeet } from "@gavrovesk/protocol/box";
import {
  type CompareItem,
  compareTexts,
  fullLabel,
  type ItemChange,
  type ItemState,
  isTeardrop,
  type TextKind,
} from "@gavrovesk/protocol/kicad/compare";
import { withoutRedrawn } from "@gavrovesk/protocol/kicad/redrawn";
import { atoms, child, isList, parseSexpr, type SexprItem } from "@gavrovesk/protocol/kicad/sexpr";
import { unique } from "@gavrovesk/protocol/lists";
import { messageOf } from "@gavrovesk/protocol/text";
import { readTextOrNull } from "../files.js";
import { lately } from "./lately.js";
import { inThread } from "./thread.js";
import type { ChangedItem, DesignChange } from "./types.js";

/** A thread takes longer to start than texts of this length take to read. */
const LARGE = 1 << 20;

type Question = (string | boolean | readonly (string | Clash)[])[];

/** Calls one of the functions here that answer at once, and are exported for threads. */
const ask = <Args extends Question, Answer>(answer: (...args: Args) => Answer, ...args: Args): Promise<Answer> =>
  lately([answer.name, ...args], () => {
    const length = args.reduce((sum: number, arg) => sum + (typeof arg === "string" ? arg.length : 0), 0);
    return length > LARGE ? inThread(import.meta.url, answer, args) : answer(...args);
  });

/** What changed from one text to another, item by item, as it is told; null when one of them can't be read. */
export const itemChanges = (kind: TextKind, before: string, after: string): Promise<DesignChange[] | null> =>
  ask(compare, kind, before, after);

export function compare(kind: TextKind, before: string, after: string): DesignChange[] | null {
  const plain = ({ form, text: _text, ...item }: ItemState): ChangedItem => {
    const [x, y] = item.ref === undefined ? [] : atoms(child(form, "at")).map(Number);
    return x === undefined || y === undefined ? item : { ...item, at: [x, y] };
  };
  const changes = compareTexts(kind, before, after);
  if (!changes) return null;
  return withoutRedrawn(changes).map((change) => {
    if (change.type === "added") return { type: "added", after: plain(change.after) };
    if (change.type === "removed") return { type: "removed", before: plain(change.before) };
    return { ...change, before: plain(change.before), after: plain(change.after) };
  });
}

/** Whether a file saved since still has all of the change from `before` to `after`; null where that can't be told. */
export async function holdsChange(path: string, text: string, before: string, after: string): Promise<boolean | null> {
  if (text === before) return false;
  const kind = /\.kicad_(pcb|pro|sch)$/.exec(path)?.[1] as "pcb" | "pro" | "sch" | undefined;
  if (!kind) return null;
  // KiCad completes the settings that it saves.
  if (kind === "pro") {
    const rest = withoutSettings(text, before, after);
    return rest === null ? null : rest !== text;
  }
  const isBack = await ask(isTakenBack, kind, text, before, after);
  return isBack === null ? null : !isBack;
}

/**
 * Whether a text has again, in any item, what the change from `before` to `after` replaced; null when it can't be read.
 * A newer KiCad writes the rest of an item anew, so only what the change was about is looked at.
 */
export function isTakenBack(kind: TextKind, text: string, before: string, after: string): boolean | null {
  const changes = changesSince(kind, text, before, after);
  if (!changes) return null;
  const later = new Map(changes.map((change) => [keyOf(change), change]));
  return (compareTexts(kind, before, after) ?? []).some((change) => {
    const since = later.get(keyOf(change));
    if (change.type !== "changed" || since?.type !== "changed")
      return since?.type === (change.type === "added" ? "removed" : "added");
    const [was, made, is] = [wordsOf(change.before), wordsOf(change.after), wordsOf(since.after)];
    return [...was.keys(), ...made.keys()].some(
      // KiCad's own save orders a footprint's texts and drops the hidden ones.
      (name) => name !== "fp_text" && was.get(name) !== made.get(name) && is.get(name) === was.get(name),
    );
  });
}

/**
 * Whether a file saved since has nothing of the change from `before` to `after`;
 * false where that can't be told.
 */
export async function lacksChange(path: string, text: string, before: string, after: string): Promise<boolean> {
  const kind = /\.kicad_(pcb|sch)$/.exec(path)?.[1] as TextKind | undefined;
  return text === before || (kind !== undefined && ask(isAllGone, kind, text, before, after));
}

/**
 * Fills don't count: KiCad makes them anew. A newer KiCad writes every item anew, so of one that differs only what the
 * change was about is looked at.
 */
export function isAllGone(kind: TextKind, text: string, before: string, after: string): boolean {
  const made = withoutFills(kind, before, after);
  const since = made.length > 0 && compareTexts(kind, before, text);
  if (!since) return false;
  const differing = new Map(since.map((change) => [keyOf(change), change]));
  return made.every((change) => {
    const other = differing.get(keyOf(change));
    if (other?.type !== "changed") return !other;
    if (change.type !== "changed") return true;
    const [was, is] = [change.before, other.after].map(wordsOf);
    const names = namesChanged(change);
    return names.length > 0 && names.every((name) => is!.get(name) === was!.get(name));
  });
}

/**
 * Whether a sheet or board that was saved without the change from `before` to `after` has something of it again;
 * false where that can't be told.
 */
export async function hasSomeAgain(path: string, text: string, before: string, after: string): Promise<boolean> {
  const kind = /\.kicad_(pcb|sch)$/.exec(path)?.[1] as TextKind | undefined;
  return kind !== undefined && text !== before && ask(isSomeThere, kind, text, before, after);
}

/** A part that was put on the board once more has another uuid there, and the same symbol. */
export function isSomeThere(kind: TextKind, text: string, before: string, after: string): boolean {
  const made = withoutFills(kind, before, after);
  const since = (made.length > 0 && compareTexts(kind, before, text)) || [];
  const differing = new Map(since.map((change) => [keyOf(change), change]));
  const placed = new Set(since.flatMap((change) => (change.type === "added" ? symbolOf(change.after) : [])));
  return made.some((change) => {
    const other = differing.get(keyOf(change));
    if (change.type === "added") return other?.type === "added" || symbolOf(change.after).some((it) => placed.has(it));
    if (change.type === "removed" || other?.type !== "changed") return other?.type === change.type;
    const [is, isMade] = [other.after, change.after].map(wordsOf);
    return namesChanged(change).some((name) => is!.get(name) === isMade!.get(name));
  });
}

const withoutFills = (kind: TextKind, before: string, after: string): ItemChange[] =>
  withoutRedrawn(compareTexts(kind, before, after) ?? []).filter(
    (change) => change.type !== "changed" || change.after.kind !== "zone",
  );

/** Of an item's lists and fields, those that a change was about. */
function namesChanged({ before, after }: Extract<ItemChange, { type: "changed" }>): string[] {
  const [was, made] = [wordsOf(before), wordsOf(after)];
  return unique([...was.keys(), ...made.keys()]).filter((name) => was.get(name) !== made.get(name));
}

/** The path of a footprint's symbol; none for any other item. */
const symbolOf = ({ kind, form }: CompareItem): string[] =>
  kind === "footprint" ? atoms(child(form, "path")).slice(0, 1) : [];

/**
 * What differs in a text since the change from `before` to `after`, but for wires and junctions
 * that KiCad has only tidied up.
 */
function changesSince(kind: TextKind, text: string, before: string, after: string): ItemChange[] | undefined {
  const changes = compareTexts(kind, after, text);
  const lacks = changes?.some((one) => one.type === "removed" && /^(?:wire|junction)$/.test(one.before.kind));
  const mayJoin = lacks && compareTexts(kind, before, after);
  return mayJoin ? compareTexts(kind, after, wiresApart(text, before, after)) : changes;
}

/** The items of which two changes of one text both changed the same, and not alike. */
export const changedTwice = (kind: TextKind, text: string, one: string, other: string): Promise<Clash[]> =>
  ask(clashes, kind, text, one, other);

export function clashes(kind: TextKind, text: string, one: string, other: string): Clash[] {
  const [mine, theirs] = [one, other].map((to) => compareTexts(kind, text, to) ?? []);
  return clashesOf(mine!, theirs!);
}

/**
 * The items, by their names, that came with the first of two changes which follow each other and went with the second.
 */
export const comeAndGone = (kind: TextKind, text: string, one: string, other: string): Promise<string[]> =>
  ask(passing, kind, text, one, other);

export function passing(kind: TextKind, text: string, one: string, other: string): string[] {
  const [come, gone] = [compareTexts(kind, text, one) ?? [], compareTexts(kind, one, other) ?? []].map(withoutRedrawn);
  const added = new Set(come!.flatMap((change) => (change.type === "added" ? keyOf(change) : [])));
  return gone!.flatMap((change) =>
    change.type === "removed" && added.has(keyOf(change)) && !isTeardrop(change.before.form)
      ? fullLabel(change.before)
      : [],
  );
}

/** The tracks and vias, by their names, that go from one text to the second, and are still in the third. */
export const copperLeft = (text: string, one: string, other: string): Promise<string[]> =>
  ask(leftStanding, text, one, other);

export function leftStanding(text: string, one: string, other: string): string[] {
  const [asked, made] = [one, other].map((to) => compareTexts("pcb", text, to) ?? []);
  const gone = new Set(made!.flatMap((change) => (change.type === "removed" ? keyOf(change) : [])));
  return withoutRedrawn(asked!).flatMap((change) =>
    change.type === "removed" && /^(?:segment|arc|via)$/.test(change.before.kind) && !gone.has(keyOf(change))
      ? fullLabel(change.before)
      : [],
  );
}

/**
 * Whether two changes of one text touch each other, so that nobody can tell from the two what both together are to be:
 * in an item of which each changed more than fields, in a net's copper, or at one place of a sheet. What follows from
 * both, such as clearances and connections, KiCad tells.
 */
export const changesMeet = (kind: TextKind, text: string, one: string, other: string): Promise<boolean> =>
  ask(meeting, kind, text, one, other);

export function meeting(kind: TextKind, text: string, one: string, other: string): boolean {
  const both = [one, other].map((to) => compareTexts(kind, text, to));
  if (both.includes(undefined)) return true;
  const [mine, theirs] = both.map((changes) => withoutRedrawn(changes!).filter((change) => !isFill(change)));
  const others = new Map(theirs!.map((change) => [keyOf(change), change]));
  const nets = new Set(theirs!.flatMap(copperNet));
  const drawn = kind === "sch" ? boxesOf(theirs!) : [];
  return mine!.some((change) => {
    const same = others.get(keyOf(change));
    if (same && isRedrawn(change, []) && isRedrawn(same, [])) return true;
    if (copperNet(change).some((net) => nets.has(net))) return true;
    return boxesOf([change]).some((box) => drawn.some((other) => boxesMeet(box, other)));
  });
}

function copperNet(change: ItemChange): string[] {
  const { kind, net } = change.type === "removed" ? change.before : change.after;
  return net !== undefined && /^(?:segment|arc|via)$/.test(kind) ? [net] : [];
}

/** Where something is drawn now that was not there before. */
const boxesOf = (changes: readonly ItemChange[]): Box[] =>
  changes.flatMap((change) => (change.type !== "removed" && isRedrawn(change, []) && change.after.box) || []);

/** An item of which others changed the same as a change did. */
export interface Clash {
  key: string;
  name: string;
  /** What of it, as `wordsOf` names that; nothing for all of it. */
  parts: readonly string[];
  /** The reference that would come back, where another part has it: nothing else of that part is meant then. */
  taken?: string;
  /** The words in it by which it is at fault: of its fields, only those with one of them are meant. */
  words?: readonly string[];
  /** The part that has it in the design: once that has changed its number, it may be another one. */
  holder?: Clash;
}

function clashesOf(mine: readonly ItemChange[], theirs: readonly ItemChange[]): Clash[] {
  const others = new Map(theirs.map((change) => [keyOf(change), change]));
  return mine.flatMap((change) => {
    const other = others.get(keyOf(change));
    if (change.type === "added" || !other || other.type === "added") return [];
    const was = wordsOf(change.before);
    const [one, now] = [wordsAfter(change), wordsAfter(other)];
    const parts = [...new Set([...was.keys(), ...one.keys(), ...now.keys()])]
      // KiCad 9 numbers the nets anew when one is added.
      .filter((name) => name !== "net")
      .filter((name) => new Set([was, one, now].map((words) => words.get(name))).size === 3);
    return parts.length > 0 ? [{ key: keyOf(change), name: fullLabel(change.before), parts }] : [];
  });
}

/**
 * Whether a text has all of the change from `before` to `after`, whoever made it there, and which items that was about.
 */
export const madeIn = (kind: TextKind, text: string, before: string, after: string): Promise<Made> =>
  ask(isMadeIn, kind, text, before, after);

interface Made {
  all: boolean;
  items: Clash[];
}

export function isMadeIn(kind: TextKind, text: string, before: string, after: string): Made {
  const [made, later] = [compareTexts(kind, before, after), compareTexts(kind, after, text)].map(
    (changes) => changes && withoutRedrawn(changes).filter((change) => !isFill(change)),
  );
  if (!made || !later) return { all: false, items: [] };
  const since = new Set(later.map(keyOf));
  const items = made.flatMap((change) => {
    if (change.type === "added") return [];
    const [was, is] = [wordsOf(change.before), wordsAfter(change)];
    const parts = change.type === "removed" ? [] : [...is.keys()].filter((name) => was.get(name) !== is.get(name));
    return { key: keyOf(change), name: fullLabel(change.before), parts };
  });
  return { all: made.length > 0 && made.every((change) => !since.has(keyOf(change))), items };
}

/** KiCad fills a zone anew for whatever changes near it. */
const isFill = (change: ItemChange): boolean => change.type === "changed" && /^fill(?:ed| removed)/.test(change.detail);

/**
 * What keeps the change from `before` to `after` from being taken out of a text; of settings, only net classes are
 * named.
 * @param now the file as it is, which tells the names: KiCad may have annotated parts anew since
 */
export async function inTheWay(
  kind: TextKind | "pro",
  text: string,
  before: string,
  after: string,
  now = text,
): Promise<Clash[]> {
  if (kind === "pro") return classClashes(text, before, after);
  return ask(obstacles, kind, text, before, after, now !== text && now);
}

function classClashes(text: string, before: string, after: string): Clash[] {
  try {
    const names = classesChangedSince(text, before, after);
    return names.map((name) => ({ key: name, name: `net class ${name}`, parts: [] }));
  } catch {
    return []; // somebody's own hand left comments or half a file
  }
}

export function obstacles(
  kind: TextKind,
  text: string,
  before: string,
  after: string,
  now: string | false = false,
): Clash[] {
  const since = changesSince(kind, text, before, after) ?? [];
  const there = statesAfter(now === false ? since : compareTexts(kind, after, now));
  const names = new Map(there.map((item) => [item.key, fullLabel(item)]));
  return clashesSince(kind, since, before, after).map((clash) => {
    const { key, name, taken } = clash;
    const holder = taken === undefined ? undefined : there.find(({ ref }) => ref === taken);
    return { ...clash, name: names.get(key) ?? name, ...(holder && { holder: { ...whole(holder), taken: taken! } }) };
  });
}

const statesAfter = (changes: readonly ItemChange[] = []): ItemState[] =>
  changes.flatMap((change) => (change.type === "removed" ? [] : change.after));

function clashesSince(kind: TextKind, since: readonly ItemChange[], before: string, after: string): Clash[] {
  const back = compareTexts(kind, after, before) ?? [];
  const gone = new Set(since.flatMap((change) => (change.type === "removed" ? change.before.key : [])));
  // Others may have put their own in place of what the change drew instead of something.
  const replaced = back.some(({ type }) => type === "added")
    ? back.flatMap((change) => (change.type === "removed" && !isTeardrop(change.before.form) ? change.before : []))
    : [];
  const clashes = [...clashesOf(back, since), ...replaced.filter(({ key }) => gone.has(key)).map(whole)];
  if (clashes.length > 0) return clashes;
  // A sheet has one reference for several units, a board for one part.
  const isCalledAnew = (change: ItemChange) =>
    change.type === "added" || (change.type === "changed" && change.before.ref !== change.after.ref);
  const refs = new Set(statesAfter(back.filter(isCalledAnew)).flatMap(({ ref = [] }) => ref));
  const namesakes =
    kind === "pcb" ? statesAfter(since).filter(({ ref }) => ref && isNumbered(ref) && refs.has(ref)) : [];
  if (namesakes.length > 0) return namesakes.map((item) => ({ ...whole(item), taken: item.ref! }));
  // They may lie deeper, such as in a pad. Zones are filled anew all the time, but may also be gone.
  const changed = new Set(since.map(keyOf));
  const both = back.flatMap((change) => (change.type === "added" ? [] : change.before));
  return both.filter(({ key, kind }) => (kind === "zone" ? gone : changed).has(key)).map(whole);
}

const whole = (item: CompareItem): Clash => ({ key: item.key, name: fullLabel(item), parts: [] });

/** The items that differ in two texts, of those in which one of these words stands: an id, or a list. */
export const changedWith = (kind: TextKind, one: string, other: string, words: readonly string[]): Promise<Clash[]> =>
  ask(differingWith, kind, one, other, words);

export function differingWith(kind: TextKind, one: string, other: string, words: readonly string[]): Clash[] {
  return (compareTexts(kind, one, other) ?? []).flatMap((change) => {
    const item = change.type === "removed" ? change.before : change.after;
    // Zones are filled anew all the time.
    const isNamed = item.kind !== "zone" && words.some((word) => item.text.includes(word));
    return isNamed && isRedrawn(change, words) ? { ...whole(item), words } : [];
  });
}

/**
 * Whether more of an item has changed than fields in which none of these words stand: a part's
 * new value brings no such fault.
 */
function isRedrawn(change: ItemChange, words: readonly string[]): boolean {
  if (change.type !== "changed") return true;
  const plain = (item: SexprItem): unknown => (isList(item) ? [item.name, ...item.items.map(plain)] : item);
  const [was, is] = [change.before, change.after].map(({ text }) =>
    (parseSexpr(text)?.items ?? [])
      .map((item) => JSON.stringify(plain(item)))
      .filter((item) => !/^\["(?:property|fp_text)"/.test(item) || words.some((word) => item.includes(word)))
      .join(),
  );
  return was !== is;
}

/** Those of some clashes in which two texts differ. */
export const differingIn = (kind: TextKind, one: string, other: string, known: readonly Clash[]): Promise<Clash[]> =>
  ask(differing, kind, one, other, known);

export function differing(kind: TextKind, one: string, other: string, known: readonly Clash[]): Clash[] {
  const changes = new Map(compareTexts(kind, one, other)?.map((change) => [keyOf(change), change]));
  return known.filter(({ key, parts, taken, words }) => {
    const change = changes.get(key);
    if (change && words) return isRedrawn(change, words);
    if (change?.type === "changed" && taken !== undefined)
      return isCalled(change.before, taken) !== isCalled(change.after, taken);
    if (change?.type !== "changed" || parts.length === 0) return change !== undefined;
    const [was, is] = [wordsOf(change.before), wordsOf(change.after)];
    return parts.some((name) => was.get(name) !== is.get(name));
  });
}

/** The parts on a sheet that have some references by now, and did not in an earlier text. */
export const partsCalled = (one: string, other: string, refs: readonly string[]): Promise<Clash[]> =>
  ask(nowCalled, one, other, refs);

export const nowCalled = (one: string, other: string, references: readonly string[]): Clash[] =>
  (compareTexts("sch", one, other) ?? []).flatMap((change) =>
    change.type === "removed"
      ? []
      : references
          .filter((ref) => isCalled(change.after, ref) && !(change.type === "changed" && isCalled(change.before, ref)))
          .map((taken) => ({ ...whole(change.after), taken })),
  );

/** What connects some parts of a sheet by now, and did not in an earlier text: wires, labels and power symbols. */
export const connectedSince = (one: string, other: string, refs: readonly string[]): Promise<Clash[]> =>
  ask(nowConnecting, one, other, refs);

export function nowConnecting(one: string, other: string, references: readonly string[]): Clash[] {
  const drawn = statesAfter(compareTexts("sch", one, other));
  if (drawn.length === 0) return [];
  const sheet = new SheetFile("the sheet", other);
  const isOne = (symbol: CstList) => instanceRefs(symbol).some(({ reference }) => references.includes(reference));
  const parts = new Set(sheet.symbols().filter(isOne).map(uuidOf));
  const joining = connectionsOf(sheet, parts, new Set(drawn.map(({ key }) => key)));
  return drawn.filter(({ key }) => joining.includes(key)).map(whole);
}

const isCalled = ({ ref = "", refs = [ref] }: CompareItem, reference: string): boolean => refs.includes(reference);

const keyOf = (change: ItemChange): string => (change.type === "removed" ? change.before : change.after).key;

/** The words of an item's own lists, by their names; those of its fields by the fields' names. */
const wordsOf = ({ form }: CompareItem): ReadonlyMap<string, string> =>
  new Map(
    form.items.filter(isList).map((list) => {
      const words = atoms(list);
      return [list.name === "property" ? `property ${words[0]}` : list.name, words.join(" ")];
    }),
  );

/** None of an item that was removed. */
const wordsAfter = (change: ItemChange): ReadonlyMap<string, string> =>
  change.type === "removed" ? new Map() : wordsOf(change.after);

/** What a change was taken out of. */
export interface Left {
  text: string;
  /** It is a board or sheet that nobody has seen, so KiCad has yet to judge it. */
  isNew: boolean;
  /** The nets of a board on which tracks have come back that others have led anew since. */
  anew?: readonly string[];
  /** Connections of a sheet have come back, and others have drawn some since. */
  beside?: boolean;
}

/**
 * A board, a sheet or a project file without the change from `before` to `after`. Null when that can't be taken out
 * alone.
 * @param leavesTheirs also what others have decided anew since, of fields, whole parts and settings
 * @param carried as `withoutObjectChange` has it, and `isRedo`
 */
export async function withoutChange(
  kind: "pcb" | "sch" | "pro",
  text: string,
  before: string,
  after: string,
  leavesTheirs = false,
  carried: readonly string[] = [],
  isRedo = false,
): Promise<Left | null> {
  if (kind === "pro") {
    const left = withoutSettings(text, before, after, leavesTheirs);
    return left === null ? null : { text: left, isNew: false };
  }
  return ask(takenOut, kind, text, before, after, leavesTheirs, carried, isRedo);
}

/**
 * A sheet or board before a change, but with some of its items, by their uuids, as the change left them; null where
 * these can't be told from the rest.
 */
export const beforeAllBut = (
  kind: TextKind,
  before: string,
  after: string,
  kept: readonly string[],
): Promise<string | null> => ask(takenBut, kind, before, after, kept);

export const takenBut = (kind: TextKind, before: string, after: string, kept: readonly string[]): string | null =>
  readable(() => {
    if (kind !== "pcb") return withoutItemChange(after, before, after, kept)?.text ?? null;
    const left = withoutObjectChange(after, before, after, kept);
    // Whoever places a part clears the references that it covers: they stay clear of one that stays.
    return left && keepClear(new BoardFile("the board", left.text), new BoardFile("the board", after), kept).text;
  });

function withoutSettings(text: string, before: string, after: string, leavesTheirs = false): string | null {
  try {
    return withoutJsonChange(text, before, after, leavesTheirs);
  } catch {
    return null; // somebody's own hand left comments or half a file
  }
}

export const takenOut = (
  kind: TextKind,
  text: string,
  before: string,
  after: string,
  leavesTheirs = false,
  carried: readonly string[] = [],
  isRedo = false,
): Left | null =>
  readable(() => {
    const [was, is] = leavesTheirs ? lessDecidedSince(text, before, after) : [before, after];
    const fields = withoutFieldChange(text, was, is);
    if (fields !== null) return { text: fields, isNew: false };
    const left =
      kind === "pcb"
        ? withoutObjectChange(text, was, is, [], new Set(carried), isRedo)
        : withoutItemChange(text, was, is);
    return left && { ...left, isNew: true };
  });

/**
 * A text that an older KiCad wrote with the change from `before` to `after`, which others made to it in a newer one's
 * words; null where that did more than give parts' fields other values.
 */
export const withNewValues = (text: string, before: string, after: string): Promise<string | null> =>
  ask(valuesOnto, text, before, after);

export function valuesOnto(text: string, before: string, after: string): string | null {
  const made = readable(() => withoutFieldChange(text, after, before));
  const fields = (one: string) => one.split('(property "').length;
  // The older KiCad may not know the words of a new field.
  return made !== null && fields(made) <= fields(text) ? made : null;
}

/** Null for texts that can't be read. */
function readable<T>(read: () => T): T | null {
  try {
    return read();
  } catch (error) {
    if (error instanceof KicadSyntaxError || error instanceof EditError) return null;
    throw error;
  }
}

/** Why KiCad could not read a file; null when it could, and when the file is gone. */
export async function fileFault(file: string): Promise<string | null> {
  const found = await stat(file).catch(() => null); // to read it tells why
  if (found && !found.isFile()) return null;
  return found && found.size > LARGE ? inThread(import.meta.url, faultOf, [file]) : faultOf(file);
}

export async function faultOf(file: string): Promise<string | null> {
  try {
    const text = await readTextOrNull(file);
    if (text !== null) parseCst(text);
    return null;
  } catch (error) {
    return messageOf(error);
  }
}
