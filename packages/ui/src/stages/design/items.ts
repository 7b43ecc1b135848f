// A shown file's items, and what the file view asks about them. It runs in a worker (items-worker.ts), since a large
// board takes seconds; only small plain records go back to the page.

import { BoardFile } from "@gavrovesk/kicad/board";
import { projectChanges } from "@gavrovesk/kicad/projectchanges";
import { troubleOn } from "@gavrovesk/kicad/trouble";
import { type Box, boxesMeet, boxOf, centreOf } from "@gavrovesk/protocol/box";
import {
  boardPads,
  type CompareItem,
  compareTexts,
  EDITED,
  fullLabel,
  type ItemChange,
  instanceAt,
  instancesOf,
  isTeardrop,
  itemsOf,
  layerOf,
  partLabel,
  type TextKind,
} from "@gavrovesk/protocol/kicad/compare";
import { REFILLED, withoutRedrawn } from "@gavrovesk/protocol/kicad/redrawn";
import { type Finding, type FindingItem, partIn } from "@gavrovesk/protocol/kicad/reports";
import { atoms, child, children, isList, type SexprList, unread } from "@gavrovesk/protocol/kicad/sexpr";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { Point } from "@gavrovesk/protocol/point";
import { firstFew, joined, plural } from "@gavrovesk/protocol/text";
import { distanceToPath } from "@gavrovesk/viewer/geometry";
import type { CameraTarget } from "../../desk/requests.js";
import { linePath, nearestTrack, schematicPins, trackPath } from "../../lib/kicad-text.js";
import { hasRef, type PlacedChange, pointsOf, type Spot, unionBox } from "../../lib/marks.js";
import type { PickPoint } from "../../viewer/ViewerHost.js";

export interface Found extends Pick<CompareItem, "key" | "label" | "ref" | "net"> {
  /** Of a track. */
  layer?: string;
}

/** A row of a comparison, with where the item was and is. */
export interface ChangeRow extends PlacedChange {
  label: string;
  detail: string;
}

/** One file's version before and after each of some changes. */
export type Versions<File> = readonly (readonly [before: File, after: File])[];

/** A net, with the pins that the netlist has on it. */
export interface NetPins {
  name: string;
  nodes: readonly { ref: string; pin: string }[];
}

/** By a reference or by the item's key. */
interface Picked {
  ref?: string;
  uuid?: string;
}

/** Half the side of the square round a lit pin, in mm. */
const PIN_REACH = 0.9;
/** How near to a track's middle a place on it is, in mm. */
const ALONG = 0.01;

export class FileItems {
  private readonly items: CompareItem[];
  private board: BoardFile | undefined;
  private pads: ReturnType<typeof boardPads> | undefined;
  private pins: ReturnType<typeof schematicPins> | undefined;

  /** @param uuidPath of the shown use of a sheet; without it a symbol is found by its references in all of them */
  constructor(
    private readonly kind: TextKind,
    private readonly text: string,
    private readonly uuidPath = "",
  ) {
    this.items = (itemsOf(kind, text) ?? []).map((item) => (item.kind === "symbol" ? asUsed(item, uuidPath) : item));
  }

  /** What a click meant. Tracks are thin, so one near the click wins over a footprint under it. */
  pick(id: string | null, point: PickPoint | null): Found | null {
    const hit = this.items.find(({ key }) => key === id);
    const track = this.kind === "pcb" && point && (!hit || hit.kind === "footprint");
    const item = (track && nearestTrack(this.items, point, point.tol)) || hit;
    if (!item) return null;
    const { key, ref, net, form } = item;
    return { key, label: fullLabel(item), ref, net, ...(trackPath(item) && { layer: layerOf(form) }) };
  }

  boxesOf(picks: readonly Picked[]): Box[] {
    return this.itemsOf(picks).flatMap(({ box }) => box ?? []);
  }

  private itemsOf(picks: readonly Picked[]): CompareItem[] {
    return this.items.filter((item) => picks.some(({ ref, uuid }) => (ref ? hasRef(item, ref) : item.key === uuid)));
  }

  /** Where some tracks, wires or edges run. */
  linesOf(keys: readonly string[]): Spot[][] {
    const wanted = this.items.filter(({ key }) => keys.includes(key));
    return wanted.map((item) => pointsOf(linePath(item))).filter(({ length }) => length > 1);
  }

  /** Where a finding's trouble is; undefined where its own place is as good, or that is all of a track. */
  troubleOn(about: Pick<Finding, "type" | "items">): Point | undefined {
    if (this.kind !== "pcb") return undefined;
    this.board ??= new BoardFile("", this.text);
    return troubleOn(this.board, about);
  }

  /** Round the nets' pads or pins. */
  netBoxes(nets: readonly NetPins[]): Box[] {
    if (nets.length === 0) return [];
    if (this.kind === "pcb") {
      return this.netPads()
        .filter((pad) => nets.some(({ name }) => name === pad.net))
        .map(({ box }) => box);
    }
    this.pins ??= schematicPins(this.text, this.uuidPath);
    const wanted = new Set(nets.flatMap(({ nodes }) => nodes.map(({ ref, pin }) => `${ref} ${pin}`)));
    return this.pins
      .filter(({ ref, pin }) => wanted.has(`${ref} ${pin}`))
      .map(({ x, y }) => ({ x1: x - PIN_REACH, y1: y - PIN_REACH, x2: x + PIN_REACH, y2: y + PIN_REACH }));
  }

  private netPads(): ReturnType<typeof boardPads> {
    this.pads ??= boardPads(this.text);
    return this.pads;
  }

  /** What to frame for parts' references or a net; absent when this file has nothing of them. */
  focusBox(target: readonly string[] | NetPins): Box | undefined {
    if (!("nodes" in target)) return unionBox(target.flatMap((ref) => this.boxesOf([{ ref }])[0] ?? []));
    return unionBox(this.netBoxes([target])) ?? unionBox(this.boxesOf(target.nodes));
  }

  /**
   * The copper layer that shows all of what is marked on a board when it lies on top; absent where the front does, and
   * where none does.
   */
  topLayer(located: CameraTarget | null, picked: readonly Picked[]): string | undefined {
    if (this.kind !== "pcb") return undefined;
    const marked = [
      ...this.itemsOf(picked).map(copperOf),
      ...(located?.kind === "place" ? this.copperAt(located) : []),
    ];
    const [first = [], ...others] = marked.filter(({ length }) => length > 0);
    const shared = first.filter((layer) => others.every((layers) => layers.includes(layer)));
    return shared.includes("F.Cu") ? undefined : shared[0];
  }

  /** The copper layers of each thing that a place is about, as of `copperOf`. */
  private copperAt({ finding, at, lines = [], ref }: CameraTarget & { kind: "place" }): string[][] {
    if (finding) {
      // A pad with a hole is seen from either side.
      const onLayers = finding.items.filter(({ description }) => !/^(?:N?PTH|Through hole) /.test(description));
      const partOrItem = (item: FindingItem) => {
        const name = partIn(item);
        return this.itemsOf([name ? { ref: name } : { uuid: item.uuid ?? "" }]).slice(0, 1);
      };
      return onLayers.flatMap(partOrItem).map(copperOf);
    }
    const middles = lines.map(([a, b]) => centreOf(boxOf([a!, b!])));
    return [...at, ...middles].map((place) => this.under(place, ref).flatMap(copperOf));
  }

  /** What has copper at a place on the board: this part, else those that have a pad there, else tracks. */
  private under([x, y]: Spot, ref = ""): CompareItem[] {
    const isThere = ({ box }: { box?: Box | undefined }) => box && boxesMeet(box, { x1: x, y1: y, x2: x, y2: y });
    const named = this.items.filter((item) => hasRef(item, ref) && isThere(item));
    if (named.length > 0) return named;
    const refs = new Set(this.netPads().flatMap((pad) => (isThere(pad) ? pad.ref : [])));
    const parts = this.items.filter((item) => item.ref && refs.has(item.ref));
    const isAlong = (path: number[] | undefined) => path && distanceToPath(path, x, y) < ALONG;
    return parts.length > 0 ? parts : this.items.filter((item) => isThere(item) && isAlong(trackPath(item)));
  }

  /**
   * What to frame of the lit nets and the picked items; absent when the view shows any of it, or this file has none.
   */
  outOfSight(nets: readonly NetPins[], picked: readonly Picked[], view: Box): Box | undefined {
    const boxes = [...this.netBoxes(nets), ...this.boxesOf(picked)];
    const copper = this.items.filter((item) => nets.some(({ name }) => name === item.net));
    const vias = copper.flatMap(({ kind, box }) => (kind === "via" && box) || []);
    const [x, y] = centreOf(view);
    const isInSight =
      [...boxes, ...vias].some((box) => boxesMeet(box, view)) ||
      nearestTrack(copper, { x, y }, Math.min(view.x2 - view.x1, view.y2 - view.y1) / 2) !== null;
    return isInSight ? undefined : unionBox(boxes);
  }

  /**
   * Absent when a text cannot be read. What others did comes last.
   * @param base null for a version that lacks the file
   * @param meanwhile the text before and after each change of others since the base, in order
   * @param project KiCad's project file at the base and now, and then the same of it
   */
  changesSince(
    base: string | null,
    meanwhile: Versions<string | null> = [],
    project: Versions<string | null> = [],
  ): ChangeRow[] | undefined {
    const design = apart((from, to) => changesBetween(this.kind, from, to), [base, this.text], meanwhile);
    if (!design) return undefined;
    const [settings, ...theirSettings] = project;
    const set = settings && apart(settingsChanges, settings, theirSettings);
    const rows = (who: "own" | "theirs") =>
      rowsOf([...design[who].sort((a, b) => partsFirst(itemOf(a), itemOf(b))), ...(set?.[who] ?? [])]);
    return [...rows("own"), ...rows("theirs").map((row) => ({ ...row, theirs: true as const }))];
  }
}

/**
 * The copper layers on whose side of the board an item is, print and all; none for what shows whatever lies on top, such
 * as a via or the board's edge.
 */
function copperOf({ kind, form }: CompareItem): string[] {
  const item = unread(form);
  const names = atoms(child(item, "layers") ?? child(item, "layer"));
  if (kind === "via" || names.some((name) => /^(?:\*|F&B)\./.test(name))) return [];
  return names.map((name) => name.replace(/^([FB])\..*/, "$1.Cu")).filter((name) => name.endsWith(".Cu"));
}

/** The symbol with the reference that it has there; as it was where it has none. */
function asUsed(item: CompareItem, uuidPath: string): CompareItem {
  const form = unread(item.form);
  const use = instanceAt(form, uuidPath);
  const ref = use && atoms(child(use, "reference"))[0];
  return ref ? { ...item, ref, refs: undefined, label: partLabel(form, ref) } : item;
}

type Comparing = (from: string | null, to: string | null) => ItemChange[] | undefined;

/**
 * What has changed between two versions, and what of it others did. Of an item that both changed, each has his own
 * change: the whole one would tell a value that others set as the chat's.
 */
function apart(
  compare: Comparing,
  [base, now]: Versions<string | null>[number],
  meanwhile: Versions<string | null>,
): { own: ItemChange[]; theirs: ItemChange[] } | undefined {
  const changes = compare(base, now);
  if (!changes) return undefined;
  const runs = withoutPauses(meanwhile);
  const steps = runs.map(([from, to]) => compare(from, to) ?? []);
  const isTheirs = madeBy(steps);
  const [theirs, rest] = [changes.filter(isTheirs), changes.filter((change) => !isTheirs(change))];
  const touched = new Set(steps.flat().map(keyOf));
  const shared = new Set(rest.map(keyOf).filter((key) => touched.has(key)));
  if (shared.size === 0) return { own: rest, theirs };
  const turning = [base, ...runs.flat(), now];
  const mine = Array.from({ length: runs.length + 1 }, (_, i) => compare(turning[2 * i]!, turning[2 * i + 1]!) ?? []);
  const both = new Set(mine.flatMap((step) => step.map(keyOf).filter((key) => shared.has(key))));
  const ofBoth = (all: readonly ItemChange[][]) => all.flat().filter((change) => both.has(keyOf(change)));
  return {
    own: [...rest.filter((change) => !both.has(keyOf(change))), ...ofBoth(mine)],
    theirs: [...theirs, ...ofBoth(steps)],
  };
}

/** Changes of others with nothing between them are one. */
function withoutPauses(versions: Versions<string | null>): Versions<string | null> {
  const runs: [string | null, string | null][] = [];
  for (const [from, to] of versions) {
    const last = runs.at(-1);
    if (last && last[1] === from) last[1] = to;
    else runs.push([from, to]);
  }
  return runs;
}

/**
 * KiCad makes a teardrop anew with its track or pad, and gives each symbol of a sheet a reference for each use
 * of that: they have one row, and no place of their own. A zone is filled anew round every change, and its
 * frame may hold the whole board.
 */
function rowsOf(all: readonly ItemChange[]): ChangeRow[] {
  const changes = withoutRedrawn(all);
  const isRefill = (change: ItemChange) => change.type === "changed" && change.detail === REFILLED;
  const isOtherPlaced = changes.some((change) => !isRefill(change) && itemOf(change).box);
  const drops = changes.filter((change) => isTeardrop(itemOf(change).form));
  const uses = new Map(changes.map((change) => [change, usesChanged(change)]));
  const rows = changes
    .filter((change) => !isTeardrop(itemOf(change).form) && !uses.get(change))
    .map((change) => ({
      type: change.type,
      label: rowLabel(itemOf(change)),
      detail: change.type === "changed" ? detailOf(change) : change.type,
      ...("before" in change && { before: spotOf(change.before) }),
      ...("after" in change && { after: spotOf(change.after) }),
      ...(isOtherPlaced && isRefill(change) && { follows: true as const }),
    }));
  const common = (label: string, counts: readonly (string | false)[]) =>
    counts.some(Boolean) ? [{ type: "changed" as const, label, detail: joined(counts, ", ") }] : [];
  const references = (["added", "removed"] as const).map((type) => {
    const count = [...uses.values()].reduce((sum, use) => sum + (use?.[type] ?? 0), 0);
    return count > 0 && `${plural(count, "reference")} ${type}`;
  });
  const counts = (["added", "changed", "removed"] as const).map((type) => {
    const count = drops.filter((change) => change.type === type).length;
    return count > 0 && `${count} ${type}`;
  });
  return [...rows, ...common("Uses of the sheet", references), ...common("Teardrops", counts)];
}

/**
 * Of a part that stands as it stood, its texts may have changed alone: a reference makes room for a part beside its
 * own.
 */
function detailOf({ before, after, detail }: ItemChange & { type: "changed" }): string {
  if (detail !== EDITED) return detail;
  const [was, is] = [before, after].map(({ form }) => textsOf(unread(form))) as [PartTexts, PartTexts];
  const changes = [...is].flatMap(([name, { at, hidden }]) => {
    const old = was.get(name);
    if (!old || (old.hidden && hidden)) return [];
    if (old.hidden !== hidden) return `${name} text ${hidden ? "hidden" : "shown"}`;
    return old.at === at ? [] : `${name} text moved`;
  });
  return firstFew(changes, 4, ", ") || detail;
}

type PartTexts = ReadonlyMap<string, { at: string; hidden: boolean }>;

const textsOf = (part: SexprList): PartTexts =>
  new Map(
    children(part, "property").map((field) => {
      const effects = child(field, "effects");
      // Older KiCads hide a text in its effects, and by the word alone.
      const hidden =
        atoms(effects).includes("hide") ||
        [field, effects].some((list) => list && atoms(child(list, "hide"))[0] === "yes");
      return [atoms(field)[0] ?? "", { at: atoms(child(field, "at")).map(Number).join(" "), hidden }];
    }),
  );

/** A symbol on a sheet that stands in the design several times is as many parts. */
const rowLabel = ({ ref, refs, ...item }: CompareItem): string =>
  ref && refs ? fullLabel(item).replace(ref, firstFew(refs.toSorted(naturalOrder), 4, ", ")) : fullLabel(item);

/** How many uses of its sheet a symbol has got and lost, if nothing else of it has changed. */
function usesChanged(change: ItemChange): { added: number; removed: number } | null {
  if (change.type !== "changed" || change.detail !== EDITED || change.after.kind !== "symbol") return null;
  const [was, is] = [change.before, change.after].map(({ text, form }) => ({
    rest: text.slice(0, text.lastIndexOf("(instances")),
    uses: usesIn(form),
  })) as [Uses, Uses];
  const added = [...is.uses.keys()].filter((path) => !was.uses.has(path)).length;
  const removed = [...was.uses.keys()].filter((path) => !is.uses.has(path)).length;
  const isOther = [...is.uses].some(([path, part]) => (was.uses.get(path) ?? part) !== part);
  return was.rest === is.rest && added + removed > 0 && !isOther ? { added, removed } : null;
}

interface Uses {
  /** The symbol's text without them. */
  rest: string;
  /** What each says of the part, such as its reference and (KiCad 10) its variants; by their paths. */
  uses: ReadonlyMap<string, string>;
}

function usesIn(form: SexprList): ReadonlyMap<string, string> {
  return new Map(instancesOf(unread(form)).map((use) => [atoms(use)[0] ?? "", wordsOf(use)]));
}

const wordsOf = (list: SexprList): string =>
  list.items.map((item) => (isList(item) ? `(${item.name} ${wordsOf(item)})` : JSON.stringify(item))).join(" ");

/** Null stands for a version that lacks the file. */
function changesBetween(kind: TextKind, from: string | null, to: string | null): ItemChange[] | undefined {
  const none = `(kicad_${kind})`;
  return compareTexts(kind, from ?? none, to ?? none);
}

/** A version that lacks the file has nothing set. */
const settingsChanges = (from: string | null, to: string | null): ItemChange[] =>
  projectChanges(from ?? "{}", to ?? "{}").map(({ heading, before, after, detail }) => {
    const form = { name: "settings", items: [], start: 0, end: 0 };
    // A board has text variables, too.
    const item = { key: `project ${heading}`, kind: "settings", label: heading, box: undefined, form };
    return { type: "changed", before: { ...item, text: before }, after: { ...item, text: after }, detail };
  });

/** Whether a sheet differs in anything that a comparison lists, or can't be compared. */
export function sheetDiffers(from: string | null, to: string | null): boolean {
  const changes = from === to ? [] : changesBetween("sch", from, to);
  return !changes || withoutRedrawn(changes).length > 0;
}

/** Whether these changes, one after the other, are all that became of an item. */
function madeBy(steps: readonly (readonly ItemChange[])[]): (change: ItemChange) => boolean {
  const byKey = steps.map((changes) => new Map(changes.map((change) => [keyOf(change), change])));
  return (change) => {
    const way = byKey.flatMap((changes) => changes.get(keyOf(change)) ?? []);
    const states = [...way.map(stateBefore), stateAfter(change)];
    return way.length > 0 && [stateBefore(change), ...way.map(stateAfter)].every((state, i) => state === states[i]);
  };
}

const stateBefore = (change: ItemChange) => ("before" in change ? change.before.text : null);
const stateAfter = (change: ItemChange) => ("after" in change ? change.after.text : null);

const keyOf = (change: ItemChange): string => itemOf(change).key;

const itemOf = (change: ItemChange): CompareItem => (change.type === "removed" ? change.before : change.after);

/** The parts by their references, then the rest in the files' own order. */
const partsFirst = (a: CompareItem, b: CompareItem): number =>
  a.ref && b.ref ? naturalOrder(a.ref, b.ref) : Number(!a.ref) - Number(!b.ref);

function spotOf(item: CompareItem): PlacedChange["after"] {
  const path = trackPath(item);
  return { box: item.box, ...(path && { path }) };
}
