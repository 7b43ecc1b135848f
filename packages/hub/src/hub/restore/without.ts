// One change, taken out of a file that others have changed as well.

import { rm } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import { BoardFile } from "@gavrovesk/kicad/board";
import { connectionsOf, leadingOn, tracksFrom } from "@gavrovesk/kicad/pcbsync";
import { ownRefs, type SchematicProject, uuidOf } from "@gavrovesk/kicad/schematic";
import { isNumbered } from "@gavrovesk/kicad/util";
import { changesMovedBy, coursesOf, restoresInEffect } from "@gavrovesk/protocol/documents";
import type { StepItems } from "@gavrovesk/protocol/events";
import { unique } from "@gavrovesk/protocol/lists";
import type { RestoreRecord } from "@gavrovesk/protocol/state";
import { type DesignCopy, designSheets, readSheets } from "../../design/sheets.js";
import { type FileWrite, inside } from "../../design/write.js";
import { nullIfMissing, readHashed, readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { diffNow, nameNow, renameAsNow } from "../namethen.js";
import {
  beforeAllBut,
  type Clash,
  differingIn,
  inTheWay,
  itemChanges,
  type Left,
  withNewValues,
  withoutChange,
} from "../texts.js";
import { inThread } from "../thread.js";
import type { ChangedItem, DesignChange } from "../types.js";
import { afterRestore, changeBetween, type Extent } from "../writers.js";
import { carriedOnto } from "./along.js";
import { namesIn } from "./clash.js";
import { isOlder, readAlike, readLike } from "./format.js";
import type { Reordered, Steps } from "./reordered.js";

/** A part of a change: from one version to another. */
export interface Span {
  from: string | null;
  to: string;
  /** The items, by their uuids, in which it stays. */
  kept?: readonly string[];
}

/** The steps that wrote some of the files, as one where they follow each other. */
export function spansOf(steps: Steps, some: RegExp | string): Span[] {
  const spans: Span[] = [];
  for (const { from, to, files, kept } of steps) {
    if (!files.some((path) => (typeof some === "string" ? path === some : some.test(path)))) continue;
    const last = spans.at(-1);
    if (last?.to === from && last.kept === kept) last.to = to;
    else spans.push({ from, to, ...(kept && { kept }) });
  }
  return spans;
}

export interface FileWithout {
  /** None when nothing of the change is left there. */
  write: FileWrite | null;
  isNew: boolean;
  /** As in `Left`. */
  anew: readonly string[];
  beside?: boolean;
  /** What the change was found by, where that is not its own steps: the file without it and with it. */
  states?: readonly [string, string];
}

/** What others changed of the same as a change did. */
export interface InTheWay {
  /** The file as others left it. */
  now: string;
  /** The version that a part led to, and others went on from. */
  version: string;
  items: readonly Clash[];
  /** The file before the part and after it. */
  part: readonly [string, string];
}

/** A file of which only some of a change can be taken out, or nothing. */
export interface Blocked {
  ways: readonly InTheWay[];
  /** A newer KiCad wrote the file anew. */
  newer: boolean;
  /** The rest of the change can be told from what is in the way. */
  isTold: boolean;
}

/** A part of a change that can't be taken out of a text, since others changed the same. */
export interface Stuck {
  /** The file as others left it, and what is left of it without the parts that can be taken out. */
  now: string;
  text: string;
  before: string;
  after: string;
  /** The version that the part led to. */
  to: string;
}

export interface Taking {
  /** The items, by their uuids, in which the change stays. */
  kept?: readonly string[];
  /** As `withoutChange` has it. */
  leavesTheirs?: boolean;
  /** A board's schematic goes back, and the board follows it in what others have synced since. */
  follows?: boolean;
  /** The change is an Undo that is taken back. */
  isRedo?: boolean;
}

/**
 * The write that takes a change out of a file and leaves what others did to it. Several chats work on the one board,
 * and KiCad completes the project file of a board that is only looked at: none of them could ever be undone otherwise.
 * Null when the file was not there all the time.
 */
export async function fileWithout(
  hub: Hub,
  projectId: string,
  path: string,
  steps: Extent["steps"],
  order: Reordered | null,
  taking: Taking = {},
): Promise<FileWithout | Stuck | null> {
  const now = await readHashed(inside(requireProject(hub, projectId).root, path)).catch(nullIfMissing);
  if (!now) return null;
  const left = await textWithout(hub, projectId, path, steps, order, taking, now);
  if (!left || !isStuck(left)) return left;
  // An Undo may have brought the file back as an older KiCad wrote it: it has no words for all that a newer one draws.
  const newest = isOlder(left.after, left.before) ? left.before : left.after;
  if (!isOlder(now.text, newest)) return left;
  const text = await readLike(hub, projectId, left.to, path, newest, now.text);
  return text === null ? left : textWithout(hub, projectId, path, steps, order, taking, { ...now, text });
}

async function textWithout(
  hub: Hub,
  projectId: string,
  path: string,
  steps: Extent["steps"],
  order: Reordered | null,
  { kept = [], leavesTheirs = false, follows = false, isRedo = false }: Taking,
  now: { text: string; hash: string },
): Promise<FileWithout | Stuck | null> {
  const kind = kindOf(path);
  const butKept = async (before: string | null, after: string | null, some = kept) =>
    some.length > 0 && kind !== "pro" && before !== null && after !== null
      ? beforeAllBut(kind, before, after, some)
      : before;
  const leaves = kind === "pro" ? kept.length > 0 : leavesTheirs;
  const without = async (text: string, before: string, after: string, whole = text): Promise<Left | null> => {
    const less = (leaves: boolean, carried: readonly string[] = []) =>
      withoutChange(kind, text, before, after, leaves, carried, isRedo);
    const left = (await less(leaves)) ?? ((await isAgain(kind, whole, text, before, after)) ? await less(true) : null);
    // No KiCad here writes the older format as the newer: what others did since is done to the older text instead.
    if (!left && kind !== "pro" && isOlder(before, after)) {
      const older = await withNewValues(before, after, text);
      if (older !== null) return { text: older, isNew: false };
    }
    if (left || !follows || kind !== "pcb") return left;
    const carried = await carriedOnto(hub, projectId, path, now.text);
    return carried.length > 0 ? less(leaves, carried) : null;
  };
  const at = (version: string) => readLike(hub, projectId, version, path, now.text);

  // One by one, as a board may have 70 MB.
  const takenOut = async (text: string | null, steps: Steps): Promise<Left | Stuck | null> => {
    if (text === null) return null;
    let left: Left = { text, isNew: false };
    for (const { from, to, kept: more = [] } of spansOf(steps, path).toReversed()) {
      const after = await at(to);
      const before = await butKept(from === null ? null : await at(from), after, [...kept, ...more]);
      if (before === null || after === null) return null;
      const rest = await without(left.text, before, after, text);
      if (!rest) return { now: left.text, text: left.text, before, after, to };
      // It may have gone already.
      const isNew = left.isNew || (rest.isNew && rest.text !== left.text);
      left = { text: rest.text, isNew, ...both(left, rest) };
    }
    return left;
  };
  /** Null where they can't be; `but` are items that they leave, beside their own such. */
  const laidOver = async (start: string | null, steps: Steps, but: readonly string[] = []): Promise<string | null> => {
    let text = start;
    for (const { from, to, kept: own = [] } of spansOf(steps, path)) {
      const [before, made] = [from === null ? null : await at(from), await at(to)];
      const leaving = [...own, ...but];
      const after =
        made && before && leaving.length > 0 && kind !== "pro" ? await beforeAllBut(kind, made, before, leaving) : made;
      if (text === null || before === null || after === null) return null;
      text = (await withoutChange(kind, after, text, before, true))?.text ?? null;
    }
    return text;
  };
  const written = (left: Left): FileWithout => {
    const isSame = left.text === now.text;
    if (isSame) return { write: null, isNew: false, anew: [] };
    const { isNew, anew = [], beside } = left;
    return { write: { path, data: left.text, expect: now.hash }, isNew, anew, ...(beside && { beside }) };
  };
  const own = spansOf(steps, path).at(-1);
  const start = order && (await at(order.version));
  // What stays may have nothing to lie on: its own item went with another change.
  const lay = async (steps: Steps) =>
    (await laidOver(start, steps)) ?? (kept.length > 0 ? laidOver(start, steps, kept) : null);
  const [less, more] = order ? [await lay(order.without), await lay(order.with)] : [];
  const first = less && more && (await butKept(less, more));
  if (first && more) {
    const left = await without(now.text, first, more);
    if (left) return { ...written(left), states: [first, more] };
    return { now: now.text, text: now.text, before: first, after: more, to: own?.to ?? order!.version };
  }
  if (!own) return null;
  // What can't be laid over an older version may still be taken out as it was made.
  const left = await takenOut(now.text, steps);
  return left && !isStuck(left) ? written(left) : left;
}

/**
 * Whether the change went on with all things that others had changed in between: without its later parts,
 * these are as others had them.
 * @param text the file, and what is `left` of it without the later parts
 */
async function isAgain(
  kind: "pcb" | "pro" | "sch",
  text: string,
  left: string,
  before: string,
  after: string,
): Promise<boolean> {
  if (kind === "pro" || text === left) return false;
  const items = (await inTheWay(kind, left, before, after)).map((item) => ({ ...item, parts: [] }));
  return items.length > 0 && (await differingIn(kind, text, left, items)).length === items.length;
}

/**
 * What keeps a change in a file.
 * @param gone the items, by their uuids, that it is no longer in
 * @param taking as `fileWithout` has it
 */
export async function blockedIn(
  hub: Hub,
  projectId: string,
  path: string,
  steps: Extent["steps"],
  order: Reordered | null,
  stuck: Stuck,
  gone: readonly string[],
  taking: Taking,
): Promise<Blocked> {
  const kind = kindOf(path);
  const ways: InTheWay[] = [];
  if (kind === "pro") {
    const { now, text, before, after, to: version } = stuck;
    const items = await inTheWay(kind, text, before, after);
    ways.push({ now, version, items, part: [before, after] });
    return { ways, newer: false, isTold: true };
  }
  let left: FileWithout | Stuck | null = stuck;
  while (left && isStuck(left)) {
    const { now, text, before, after, to: version }: Stuck = left;
    const newer = isOlder(after, text);
    const known = [...gone, ...ways.flatMap(({ items }) => items.map(({ key }) => key))];
    const found = newer ? [] : await inTheWay(kind, text, before, after, now);
    const items = found.filter(({ key }) => !known.includes(key));
    if (items.length === 0) return { ways, newer, isTold: false };
    ways.push({ now, version, items, part: [before, after] });
    const kept = [...known, ...items.map(({ key }) => key)];
    left = await fileWithout(hub, projectId, path, steps, order, { ...taking, kept });
  }
  return { ways, newer: false, isTold: left !== null };
}

/** What stays of a change: items by their uuids, and what a person calls them. */
export interface Staying {
  keys: readonly string[];
  names: readonly string[];
}

/**
 * These items, and with each all of its part that the change touched: neither its footprint and symbol nor its units
 * would fit each other, one as it was and one as it is. A sheet that is used twice has one symbol for two parts, which
 * go apart where only the board was changed. What the change drew to connect the part stays, too, but for tracks that
 * lead to what goes. A label stays without them: the part's pads have its net on the board.
 * @param first the version before the change, with what it took away: at a part that stays, that does not come back
 */
export async function staysWith(
  hub: Hub,
  projectId: string,
  items: readonly Clash[],
  steps: Extent["steps"],
  first: string,
): Promise<Staying> {
  const stays = { keys: items.map(({ key }) => key), names: namesIn(items) };
  const found = items.length > 0 ? await hub.designOrNull(projectId) : null;
  if (!found) return stays;
  const { root, design } = found;
  const { removed, ...touched } = await itemsChanged(hub, projectId, steps);
  const staysIn = async (folder: string, stays: Staying, touched: Touched, isAway = false): Promise<Staying> => {
    const sheets = design.sch === null ? [] : await designSheets(folder, design, design.sch);
    const copy = { folder, design, sheets: "error" in sheets ? [] : sheets };
    return inThread(import.meta.url, withWholeParts, [copy, stays, touched, isAway]);
  };
  let { keys, names } = await staysIn(root, stays, touched);
  if (removed.size > 0) {
    const version = await hub.history(projectId).checkout(first);
    try {
      await renameAsNow(hub, projectId, first, version.root);
      ({ keys, names } = await staysIn(version.root, { keys, names }, { ...touched, added: removed }, true));
    } finally {
      await rm(version.dir, { recursive: true, force: true });
    }
  }
  return { keys, names: names.filter((name) => stays.names.includes(name) || touched.refs.has(name)) };
}

/**
 * Which changes had any of what is left as it is when an older version of the whole design is taken back, by the
 * versions that they led to, and which of them stay whole: all others are in the design again. Undefined where that
 * can't be told, and for the Undo of one change.
 */
export async function changesLeft(
  hub: Hub,
  projectId: string,
  { to, after }: { to: string; after: string },
  { kept, keys }: { kept: readonly string[]; keys: readonly string[] },
): Promise<Pick<RestoreRecord, "leftOf" | "unmoved"> | undefined> {
  const project = requireProject(hub, projectId);
  const restore = project.restores.findLast((made) => made.before === to && afterRestore(made) === after);
  const moved = restore ? changesMovedBy(project, hub.state.threads, restore) : [];
  if (moved.length < 2) return undefined;
  // Net classes go by their names.
  const isSetting = keys.some((key) => !/^[\da-f]{8}-/.test(key));
  const whole = { from: to, to: after, files: restore!.files.map(({ path }) => nameNow(hub, projectId, path)) };
  let ofWhole: Promise<Touched> | undefined;
  const [leftOf, unmoved]: [string[], string[]] = [[], []];
  for (const { before, after } of moved) {
    const steps = changeBetween(hub, projectId, before, after)?.steps ?? [];
    const isIn = ({ files }: (typeof steps)[number]) =>
      files.some((path) => kept.includes(path) || (isSetting && path.endsWith(".kicad_pro")));
    const hasItems = async () => {
      const { ids } = await itemsChanged(hub, projectId, steps, keys);
      return keys.some((key) => ids.has(key));
    };
    /** Nothing that the older version did to it is taken back. */
    const staysWhole = async () => {
      const rest = steps.map((step) => ({ ...step, files: step.files.filter((path) => !kept.includes(path)) }));
      if (rest.some(({ files }) => files.some((path) => !/\.kicad_(?:pcb|sch)$/.test(path)))) return false;
      const { ids } = await itemsChanged(hub, projectId, rest);
      const { ids: moved } = await (ofWhole ??= itemsChanged(hub, projectId, [whole]));
      return [...ids].every((id) => keys.includes(id) || !moved.has(id));
    };
    if (!steps.some(isIn) && !(keys.length > 0 && (await hasItems()))) continue;
    leftOf.push(after);
    if (await staysWhole()) unmoved.push(after);
  }
  if (leftOf.length === 0) return undefined;
  return { leftOf, ...(unmoved.length > 0 && { unmoved }) };
}

/**
 * Of the changes that an Undo or Redo moves, the steps that were about nothing but parts which it, or another before it,
 * has left as they were.
 */
export async function stepsOfParts(
  hub: Hub,
  projectId: string,
  { to, after }: { to: string; after: string },
  { items, keys }: { items: readonly string[]; keys: readonly string[] },
): Promise<StepItems[]> {
  const project = requireProject(hub, projectId);
  const restores = restoresInEffect(project);
  const names = new Set([...items, ...restores.flatMap(({ items = [] }) => items)]);
  const left = new Set([...keys, ...restores.flatMap(({ uuids = [] }) => uuids)]);
  const moved = coursesOf(project, hub.state.threads, { to, undid: after }).filter(({ hasMoved }) =>
    hasMoved(restores.length, restores.length + 1),
  );
  const told: StepItems[] = [];
  for (const step of moved.flatMap(({ before, after }) => changeBetween(hub, projectId, before, after)?.steps ?? [])) {
    if (step.from === null || !step.files.every((path) => /\.kicad_(?:pcb|sch)$/.test(path))) continue;
    // To compare all of a large board takes long.
    if ((await itemsChanged(hub, projectId, [step], [...left])).ids.size === 0) continue;
    const { ids, refs } = await itemsChanged(hub, projectId, [step]);
    // A part may have another reference now.
    if (![...ids].every((id) => left.has(id)) || ![...refs].every((ref) => isNumbered(ref) && names.has(ref))) continue;
    // A file that it added or took away holds more than is compared.
    const whole = (await diffNow(hub, projectId, step.from, step.to)).filter(({ status }) => status !== "M");
    if (!whole.some(({ path }) => step.files.includes(path))) told.push({ version: step.to, items: [...refs] });
  }
  return told;
}

interface Touched {
  /** The uuids of items, and those of them that were not there before, or elsewhere. */
  ids: ReadonlySet<string>;
  added: ReadonlySet<string>;
  /** The references of their parts. */
  refs: ReadonlySet<string>;
}

/**
 * What some steps changed on the board or in the schematic.
 * @param some the uuids that are asked for, if not all: files that have these as they were are
 * not compared, which takes long
 */
export async function itemsChanged(
  hub: Hub,
  projectId: string,
  steps: Extent["steps"],
  some?: readonly string[],
): Promise<Touched & { removed: ReadonlySet<string> }> {
  const all = await designChanges(hub, projectId, steps, some);
  const items = all.flatMap(statesOf);
  const refs = items.flatMap(({ refs, ref = "" }) => refs ?? [ref]);
  // A wire may have been led from an old pin to a new one.
  const moved = all.flatMap((change) => (change.type === "changed" && hasMoved(change) ? change.after.key : []));
  const added = all.flatMap((change) => (change.type === "added" ? change.after.key : []));
  const removed = all.flatMap((change) => (change.type === "removed" ? change.before.key : []));
  return {
    ids: new Set(items.map(({ key }) => key)),
    added: new Set([...added, ...moved]),
    removed: new Set([...removed, ...moved]),
    refs: new Set(refs),
  };
}

/** The items that some steps changed, as they were before and after. */
export const changedItems = async (hub: Hub, projectId: string, steps: Extent["steps"]): Promise<ChangedItem[]> =>
  (await designChanges(hub, projectId, steps)).flatMap(statesOf);

async function designChanges(
  hub: Hub,
  projectId: string,
  steps: Extent["steps"],
  some?: readonly string[],
): Promise<DesignChange[]> {
  const all: DesignChange[] = [];
  for (const path of unique(steps.flatMap(({ files }) => files))) {
    const kind = kindOf(path);
    if (kind === "pro" || !/\.kicad_(?:pcb|sch)$/.test(path)) continue;
    for (const { from, to } of spansOf(steps, path)) {
      const [before, after] = from === null ? [null, null] : await readAlike(hub, projectId, [from, to], path);
      if (before && after && some?.every((id) => isSameAround(id, before, after))) continue;
      all.push(...((before && after && (await itemChanges(kind, before, after))) || []));
    }
  }
  return all;
}

/** Whether a wire, label or power symbol lies elsewhere. A symbol's box changes with its drawing, too. */
const hasMoved = ({ before, after }: { before: ChangedItem; after: ChangedItem }): boolean =>
  (/^wire$|label$/.test(after.kind) || after.ref?.startsWith("#") === true) &&
  !isDeepStrictEqual(before.at ?? before.box, after.at ?? after.box);

/** Whether the item with an id, as KiCad writes it, has the same text twice; false also where that can't be told. */
function isSameAround(id: string, ...texts: [string, string]): boolean {
  const [one, other] = texts.map((text) => {
    const own = text.indexOf(`(uuid "${id}")`);
    const at = own < 0 ? text.indexOf(id) : own;
    if (at < 0) return "";
    const [start, end] = [text.lastIndexOf("\n\t(", at), text.indexOf("\n\t)", at)];
    return start < 0 || end < 0 ? null : text.slice(start, end);
  });
  return one !== null && one === other;
}

const statesOf = (change: DesignChange): ChangedItem[] => [
  ...(change.type === "added" ? [] : [change.before]),
  ...(change.type === "removed" ? [] : [change.after]),
];

/**
 * Threads call it.
 * @param isAway what stays is what does not come back
 */
export async function withWholeParts(
  copy: DesignCopy,
  { keys, names }: Staying,
  { ids: touched, added }: Touched,
  isAway: boolean,
): Promise<Staying> {
  const project = (await readSheets(copy).catch(() => null))?.project; // KiCad may read what we can't
  const { folder, design } = copy;
  const text = design.pcb && (await readTextOrNull(inside(folder, design.pcb)));
  const board = text ? new BoardFile(design.pcb!, text) : null;
  let others = piecesOfParts(board, project, touched);
  const [ids, refs] = [new Set(keys), new Set<string>()];
  for (let size = -1; size < ids.size + refs.size; ) {
    size = ids.size + refs.size;
    others = others.filter((piece) => {
      if (!piece.ids.some((id) => ids.has(id)) && !piece.refs.some((ref) => refs.has(ref))) return true;
      for (const id of piece.ids) ids.add(id);
      for (const ref of piece.refs) refs.add(ref);
      return false;
    });
  }
  const wired = [...(project?.sheets.values() ?? [])].flatMap((sheet) => connectionsOf(sheet, ids, added));
  const tracks = board ? tracksFrom(board, ids, added) : [];
  const staying = new Set([...ids, ...tracks]);
  const isGoing = (id: string) => added.has(id) && !staying.has(id);
  const useful = board && !isAway ? leadingOn(board, tracks, isGoing) : tracks;
  return { keys: [...ids, ...wired, ...useful], names: unique([...names, ...refs]) };
}

/**
 * The footprints of a design and those of its symbols that a change touched, each with the uuids and references that
 * tell which part it belongs to.
 */
function piecesOfParts(
  board: BoardFile | null,
  project: SchematicProject | undefined,
  touched: ReadonlySet<string>,
): { ids: string[]; refs: string[] }[] {
  return [
    ...(board?.footprints() ?? []).map(({ uuid, path, reference }) => ({
      ids: [uuid, ...(path?.split("/").slice(-1) ?? []).filter((id) => touched.has(id))],
      refs: [reference].filter(isNumbered),
    })),
    ...[...(project?.sheets.values() ?? [])].flatMap((sheet) => {
      const paths = project!.instancePaths(sheet.file);
      return sheet
        .symbols()
        .filter((symbol) => touched.has(uuidOf(symbol)))
        .map((symbol) => ({ ids: [uuidOf(symbol)], refs: ownRefs(symbol, paths).filter(isPartRef) }));
    }),
  ];
}

/** Power symbols have numbers as well, which nobody knows them by. */
const isPartRef = (ref: string): boolean => isNumbered(ref) && !ref.startsWith("#");

const kindOf = (path: string) => (/(?:pcb|pro)$/.exec(path)?.[0] ?? "sch") as "pcb" | "pro" | "sch";

export const isStuck = (left: object): left is Stuck => "to" in left;

const both = (one: Left, other: Left): Pick<Left, "anew" | "beside"> => ({
  anew: unique([...(one.anew ?? []), ...(other.anew ?? [])]),
  beside: one.beside || other.beside || false,
});
