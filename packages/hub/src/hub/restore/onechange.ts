// How one change is taken out of a design in which others have worked meanwhile or since.

import { TOLD_APART } from "@gavrovesk/protocol/documents";
import { CodedError } from "@gavrovesk/protocol/failure";
import { unique } from "@gavrovesk/protocol/lists";
import { entryOf } from "@gavrovesk/protocol/state";
import { bracketed, joined } from "@gavrovesk/protocol/text";
import { designSheets } from "../../design/sheets.js";
import type { EditorBoard } from "../../design/types.js";
import type { FileWrite } from "../../design/write.js";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { diffNow, readThen } from "../namethen.js";
import { hasOwnCalls } from "../outside.js";
import { isRewritten } from "../rewritten.js";
import { someFiles } from "../steps.js";
import { beforeAllBut, type Clash } from "../texts.js";
import type { RestoreRequest } from "../types.js";
import { changeBetween, type Extent } from "../writers.js";
import { changesInTheWay } from "./clash.js";
import type { Redrawing, Redrawn } from "./fault.js";
import { readAlike } from "./format.js";
import { takenOutBefore } from "./gone.js";
import { followNames } from "./renamed.js";
import { type Reordered, reordered } from "./reordered.js";
import { namesOf } from "./since.js";
import { type Blocked, blockedIn, fileWithout, isStuck, type Staying, spansOf, staysWith } from "./without.js";

/** What stays of one change that can't be taken out whole. */
export interface Leaving {
  /** What others changed as well. */
  items: readonly Clash[];
  /** All that it did to the files that hold such. */
  files: boolean;
}

export const NOTHING: Leaving = { items: [], files: false };

/** A refusal for what others changed since, or meanwhile. The rest of the change may be taken out. */
export class Blocking extends CodedError {
  constructor(
    message: string,
    /** Without these; none where that can't be told from them, but only from what is in other files. */
    readonly items: readonly Clash[] = [],
    /** What to undo first, as a sentence, if that is a way out. */
    readonly way = "",
  ) {
    super("changed-since", message);
  }
}

/** One change, taken out of the design. */
export interface TakenOut {
  /** The files that get back what they held before it. */
  files: ReadonlySet<string>;
  /** The files that others changed as well, written without it. */
  mixed: readonly FileWrite[];
  /** Of these, the board that KiCad has yet to fill and check. */
  made: FileWrite | null;
  /** Its own versions. */
  own: readonly string[];
  /** The versions from which its later parts went on with that board, after others had changed it. */
  begun: readonly string[];
  /** Its nets on which tracks would come back beside those that others have led since. */
  anew: readonly string[];
  /** The change, when sheets are among them that KiCad has yet to read. */
  redrawn: Redrawing | null;
  /** Nobody else drew anything while it was made. */
  alone: boolean;
  /** Nothing of it is there any more. */
  isOver: boolean;
  /** In some file newer changes replace all that comes back. */
  covered: boolean;
  /** What it may have written and others did, which is left alone. */
  left: readonly string[];
  /** Of that, what the change may have written, too. */
  unsure: readonly string[];
  /** The files in which it stays, since it can't be told from what others did. */
  kept: readonly string[];
  /** What of it stays in other files, and how that is found there. */
  items: readonly string[];
  keys: readonly string[];
}

/** A change that is to be taken out of the design at `before`. */
interface Asked extends Pick<RestoreRequest, "undo" | "step"> {
  /** The versions before and after it. */
  to: string;
  after: string;
  before: string | null;
}

/**
 * Works out how the one change, from `to` to `after`, is taken out of the design at `before`. Fails when others wrote
 * one of its files, then or since, and it can't be told apart there.
 */
export async function changeOnly(
  hub: Hub,
  projectId: string,
  asked: Asked,
  viaKicad: readonly string[],
  board: EditorBoard | null,
  leaving: Leaving,
): Promise<TakenOut> {
  const { before, step } = asked;
  const scope = await scopeOf(hub, projectId, asked, viaKicad, board);
  const { extent, isRenaming, all, own, since, unsaved } = scope;
  const staying = await staysWith(hub, projectId, leaving.items, scope.steps, asked.to);
  const { done, blocked, ...taken } = await takenApart(hub, projectId, asked, scope, staying);
  const rest = await leftAlone(hub, projectId, asked, scope);

  const files = own.filter((path) => !done.has(path));
  // Chats that work at one time note each other's versions as steps, too, without files of their own.
  const mine = extent.steps.filter(({ files }) => files.length > 0).map((step) => step.to);
  const theirs = extent.others.filter(({ path }) => files.includes(path) && !blocked.has(path));
  const lost = files.filter((path) => since.includes(path) || blocked.has(path));
  const mixedUp = own.filter((path) => lost.includes(path) || theirs.some((other) => other.path === path));
  const kept = withTheirs(mixedUp, own);
  const without = (kept: readonly string[]): TakenOut => {
    const isOut = (path: string) => !kept.includes(path);
    const mixed = taken.mixed.filter(({ path }) => isOut(path));
    return {
      ...taken,
      ...rest,
      files: new Set(files.filter(isOut)),
      mixed,
      made: taken.made && isOut(taken.made.path) ? taken.made : null,
      own: mine,
      redrawn: mixed.some(({ path }) => path.endsWith(".kicad_sch")) ? taken.redrawn : null,
      alone: !extent.others.some(({ path }) => /\.kicad_(?:pcb|sch)$/.test(path)),
      isOver: !step && kept.length === 0 && staying.keys.length === 0 && (all.length > 0 || rest.left.length === 0),
      kept,
      items: staying.names,
      keys: staying.keys,
    };
  };
  // KiCad finds a design's files by their names, which have to fit each other.
  if (leaving.files && kept.length > 0 && kept.length < own.length && !isRenaming) return without(kept);
  // What others did to the board can be told apart only once it is saved.
  if (unsaved !== null && !step) {
    const way = "the board has unsaved changes in KiCad: save them there first";
    throw new Blocking(`${refusalOf(asked)}. Changed since: ${someFiles(lost)} (${way})`);
  }
  if (theirs.length > 0) throw alsoChanged(hub, asked, theirs);
  if (lost.length > 0 && step)
    throw new Error(
      `Not done: ${someFiles(lost)} changed since that version (unsaved work in KiCad, or a save), and restoring would lose that.`,
    );
  if (lost.length > 0) {
    const made = { by: extent.by, versions: mine, undone: isRedo(asked) ? asked.after : undefined };
    const { text, undo, redo } = await changesInTheWay(hub, projectId, before, lost, blocked, made);
    const isTold = lost.every((path) => blocked.get(path)?.isTold);
    const items = isTold ? [...blocked].flatMap(([path, { ways }]) => clashesIn(path, ways)) : [];
    const told = `${refusalOf(asked)}. Changed since: ${someFiles(lost)}${bracketed(text)}`;
    throw new Blocking(joined([told, redo], ". "), items, undo);
  }
  return without([]);
}

const isRedo = ({ undo, step }: Asked): boolean => !undo && !step;

export const refusalOf = ({ undo }: Pick<RestoreRequest, "undo">): string => (undo ? "Not undone" : "Not redone");

type Others = Extent["others"];

function alsoChanged(hub: Hub, asked: Asked, theirs: Others): Blocking {
  const surely = theirs.filter(({ unsure }) => !unsure);
  const shared = surely.length > 0 ? surely : theirs;
  const names = namesOf(
    hub,
    shared.map(({ by }) => by),
  );
  const what = `changed by ${names}: ${someFiles(unique(shared.map(({ path }) => path)))}`;
  return new Blocking(
    surely.length > 0
      ? `${refusalOf(asked)}. Also ${what}`
      : `${refusalOf(asked)}. Maybe also ${what}. History can restore the version before the reply.`,
  );
}

/** What a change is about. */
interface Scope {
  extent: Extent;
  /** It renamed files of the design. */
  isRenaming: boolean;
  /** Its parts; those of a try that was cut off come first. */
  steps: Extent["steps"];
  order: Reordered | null;
  /** All files that differ between its versions. */
  differing: readonly string[];
  /** Those that it wrote. */
  all: readonly string[];
  /** Of these, the ones in which some of it may still be. */
  own: readonly string[];
  /** Of these, the ones that have changed since. */
  since: readonly string[];
  /** The board, when KiCad has unsaved changes of it. */
  unsaved: string | null;
}

const SUBMODULE = "160000";

async function scopeOf(
  hub: Hub,
  projectId: string,
  { to, after, before, step }: Asked,
  viaKicad: readonly string[],
  board: EditorBoard | null,
): Promise<Scope> {
  const isRenaming = before !== null && (await followNames(hub, projectId, before, { to, after }));
  const changes = await diffNow(hub, projectId, to, after);
  const differing = changes
    .filter(({ oldMode, newMode }) => oldMode !== SUBMODULE && newMode !== SUBMODULE)
    .map(({ path }) => path);
  const extent: Extent = changeBetween(hub, projectId, to, after) ?? {
    steps: [{ from: to, to: after, files: differing }],
    others: [],
  };
  const { tried = [], others } = extent;
  const steps = [...tried, ...extent.steps];
  const triedIn = tried.flatMap(({ files }) => files);
  const order = step ? null : await reordered(hub, projectId, { to, after });
  const isOwn = (path: string) => steps.some(({ files }) => files.includes(path));
  // One may have done again what another had undone meanwhile: its file is then as it was.
  const shared = others.map(({ path }) => path).filter((path) => isOwn(path) && TOLD_APART.test(path));
  // An earlier Undo may have taken out a part. What can be told apart is looked into item by item, but for a file that
  // the change made or took away.
  const away = before === null ? null : new Set((await diffNow(hub, projectId, to, before)).map(({ path }) => path));
  const comesWhole = new Set(changes.flatMap(({ path, status }) => (status === "M" ? [] : path)));
  const isBack = (path: string) => away !== null && !away.has(path) && (comesWhole.has(path) || !TOLD_APART.test(path));
  const all = unique([...differing.filter(isOwn), ...shared, ...triedIn, ...(order?.files ?? [])]);
  const own = all.filter((path) => !isBack(path));
  const moved = before && new Set((await diffNow(hub, projectId, after, before)).map(({ path }) => path));
  const since = own.filter((path) => !moved || moved.has(path) || triedIn.includes(path));
  const held = own.find((path) => viaKicad.includes(path));
  const unsaved = held !== undefined && board && (await board.read()).unsaved ? held : null;
  if (unsaved !== null && !since.includes(unsaved)) since.push(unsaved);
  return { extent, isRenaming, steps, order, differing, all, own, since, unsaved };
}

/** What `takenApart` finds of a change. */
interface Apart extends Pick<TakenOut, "mixed" | "made" | "begun" | "anew" | "redrawn" | "covered"> {
  /** The files that it is out of. */
  done: ReadonlySet<string>;
  /** Those in which it stays, since others changed the same. */
  blocked: ReadonlyMap<string, Blocked>;
}

/** Takes a change out of those of its files in which several can be told apart. */
async function takenApart(
  hub: Hub,
  projectId: string,
  asked: Asked,
  { extent, steps, order, own, since, unsaved }: Scope,
  staying: Staying,
): Promise<Apart> {
  const { to, after, step } = asked;
  // KiCad judges only the design's own board and sheets.
  const design = (await hub.kicad()) && (await hub.designOrNull(projectId))?.design;
  const sheets = design?.sch ? await designSheets(requireProject(hub, projectId).root, design, design.sch) : [];
  const judged = [design?.pcb, ...("error" in sheets ? [] : sheets)];
  const gone = step || order ? [] : await takenOutBefore(hub, projectId, { to, after });
  const told = step ? [] : own.filter((path) => TOLD_APART.test(path) && path !== unsaved);
  const isBoard = (path: string) => path.endsWith(".kicad_pcb");

  const mixed: FileWrite[] = [];
  let made: FileWrite | null = null;
  let anew: readonly string[] = [];
  let isRedrawn = false;
  let covered = false;
  let beside = false;
  let stays: readonly string[] = staying.keys;
  const sheetStates: SheetStates[] = [];
  const done = new Set<string>();
  const blocked = new Map<string, Blocked>();
  // The board comes last: it follows the sheets, once the change is out of them.
  for (const path of [...told.filter((path) => !isBoard(path)), ...told.filter(isBoard)]) {
    const theirs = extent.others.filter((other) => other.path === path);
    const isAlone = !order && theirs.length === 0 && !since.includes(path) && staying.keys.length === 0;
    if (isAlone || theirs.some(({ too }) => too)) continue;
    // Somebody may have made anew what an earlier Undo has taken out: that is theirs.
    const keys = gone.length > 0 && !path.endsWith(".kicad_pro") ? [...staying.keys, ...gone] : staying.keys;
    // Whoever has synced the board since did no more to the change than carry over what the schematic said.
    const taking = { follows: blocked.size === 0, isRedo: isRedo(asked) };
    const without = (kept: readonly string[]) => fileWithout(hub, projectId, path, steps, order, { ...taking, kept });
    let left = await without(keys);
    if (left) stays = unique([...stays, ...keys]);
    else if (keys !== staying.keys) left = await without(staying.keys);
    if (left && isStuck(left)) {
      // Where older changes have come or gone, even a file that is as this one left it may hold something newer.
      if (order || theirs.length > 0 || since.includes(path))
        blocked.set(path, await blockedIn(hub, projectId, path, steps, order, left, gone, taking));
      continue;
    }
    if (!left) continue;
    if (left.isNew && !judged.includes(path)) {
      if (order) blocked.set(path, { ways: [], newer: false, isTold: false });
      continue;
    }
    done.add(path);
    if (left.write) mixed.push(left.write);
    covered ||= order?.comesBack === true && left.states !== undefined && left.states[0] === left.states[1];
    if (left.isNew && path === design?.pcb) [made, anew] = [left.write, left.anew];
    else if (left.isNew) isRedrawn = true;
    beside ||= left.beside ?? false;
    if (left.states && path.endsWith(".kicad_sch")) sheetStates.push({ path, states: left.states });
  }
  const begun = made ? spansOf(steps, made.path).flatMap(({ from }) => (from === to ? [] : (from ?? []))) : [];
  const redrawn = isRedrawn && {
    parts: await redrawnBy(hub, projectId, steps, order, sheetStates, stays),
    beside,
    staying: staying.keys.length > 0 ? staying.names : undefined,
  };
  return { mixed, made, begun, anew, redrawn: redrawn || null, covered, done, blocked };
}

/** What differs between a change's versions and is not its own, as far as that is known. */
async function leftAlone(
  hub: Hub,
  projectId: string,
  { to, after }: Asked,
  { extent: { by, others }, differing, all }: Scope,
): Promise<Pick<TakenOut, "left" | "unsure">> {
  // A save is told by all its files. One over a part of an Undo also has the rest of that between its versions.
  const { outside = [] } = requireProject(hub, projectId);
  if (outside.some((save) => save.before === to && save.after === after)) return { left: [], unsure: [] };
  // What passes for the person's may be the chat's own, by a command that can't be read.
  const chat = entryOf(hub.state.threads, by ?? "");
  const turnId = chat && Object.keys(chat.turns).find((id) => chat.turns[id]!.steps.includes(after));
  const isSure = turnId !== undefined && !hasOwnCalls(chat!, turnId);
  const isTheirs = (path: string) => {
    const writers = others.filter((other) => other.path === path);
    return writers.length > 0 && writers.every(({ by, too, unsure }) => (by !== null || isSure) && !too && !unsure);
  };
  const foreign = differing.filter((path) => !all.includes(path) && !isTheirs(path));
  const at = (version: string, path: string) => () => readThen(hub, projectId, version, path);
  const rewritten = await Promise.all(foreign.map((path) => isRewritten(path, at(to, path), at(after, path))));
  const left = foreign.filter((_, i) => !rewritten[i]);
  const unsure = left.filter((path) => others.some((other) => other.path === path && other.too === "maybe"));
  return { left, unsure };
}

/** What can be as it was while the drawings and their libraries are not. */
const SETTINGS = /\.kicad_(?:dru|pro)$/;

/**
 * The files in which a change stays, of all that it wrote: sheets, board and libraries keep it all, or none does. A
 * part may have gone from one sheet to another, and what is drawn needs its symbols, footprints and models.
 */
function withTheirs(kept: readonly string[], all: readonly string[]): string[] {
  const isDrawn = (path: string) => !SETTINGS.test(path);
  const staysDrawn = kept.some(isDrawn);
  return all.filter((path) => kept.includes(path) || (staysDrawn && isDrawn(path)));
}

/** Of the settings in a project file, only net classes are told by name. */
function clashesIn(path: string, ways: Blocked["ways"]): readonly Clash[] {
  const items = ways.flatMap(({ items }) => items);
  return items.length > 0 ? items : [{ key: path, name: path, parts: [] }];
}

interface SheetStates {
  path: string;
  states: readonly [without: string, there: string];
}

/**
 * The sheets before and after each part of a change.
 * @param kept the items in which it stays, by their uuids
 */
async function redrawnBy(
  hub: Hub,
  projectId: string,
  steps: Extent["steps"],
  order: Reordered | null,
  sheets: readonly SheetStates[],
  kept: readonly string[],
): Promise<Redrawn[]> {
  if (order) {
    const drawing = (state: 0 | 1) => ({
      version: order.version,
      writes: sheets.map(({ path, states }) => ({ path, data: states[state] })),
    });
    return [{ from: drawing(0), to: drawing(1) }];
  }
  const parts: Redrawn[] = [];
  const paths = kept.length > 0 ? unique(steps.flatMap(({ files }) => files)) : [];
  for (const { from, to } of spansOf(steps, /\.kicad_sch$/)) {
    const writes: FileWrite[] = [];
    for (const path of paths.filter((path) => from !== null && path.endsWith(".kicad_sch"))) {
      const [before, after] = await readAlike(hub, projectId, [from, to], path);
      const data = before && after && (await beforeAllBut("sch", before, after, kept));
      if (data) writes.push({ path, data });
    }
    parts.push({ from: from === null ? null : { version: from, writes }, to: { version: to, writes: [] } });
  }
  return parts;
}
