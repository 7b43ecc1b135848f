// The records of the layout plan: how a project's board is to be laid out. Lengths and coordinates are millimetres on
// the board, y downwards; rotations are degrees.

import type { ClassKind, PhaseId, StepKind } from "../layout.js";
import type { Point } from "../point.js";
import type { ItemMeta } from "../wire/documents.js";

export interface LayoutRecord {
  format: 1;
  rev: number;
  /** The numbers that the next decision or waiver and the next routing step get. */
  next: { LD: number; RS: number };
  /** The board file that the plan is for. */
  board: string | null;
  /** `deltaT`: the rise in °C that current-carrying nets are sized for. `rules`: the date of the rules planned with. */
  settings: { fab: string; deltaT: number; rules: string };
  classes: ClassRow[];
  groups: NetGroup[];
  layers: LayerPlan | null;
  outline: OutlinePlan | null;
  edges: EdgeItem[];
  regions: LayoutRegion[];
  anchors: LayoutAnchor[];
  passives: PassiveOverride[];
  steps: RoutingStep[];
  decisions: LayoutDecision[];
}

interface Planned extends ItemMeta {
  status: "proposed" | "accepted";
  reason: string;
}

/** One KiCad net class and the nets in it. */
export interface ClassRow extends Planned {
  id: string;
  kind: ClassKind;
  kicad: string;
  nets: string[];
  /** Differential pairs, P first. */
  pairs: [p: string, n: string][];
  /** Amperes, continuous. */
  current: number | null;
  /** Volts, highest to ground. */
  voltage: number | null;
  /** `tolerance` is a fraction: 0.1 for ±10 %. */
  target: { mode: "single" | "diff"; ohms: number; tolerance: number } | null;
  rate: string | null;
  width: number | null;
  clearance: number | null;
  via: { size: number; drill: number } | null;
  pair: { width: number; gap: number } | null;
  layers: string[] | null;
  viaBudget: number | null;
  origin: "vesk" | "agent" | "person" | "kicad";
}

export interface NetGroup extends Planned {
  id: string;
  name: string;
  kind: "bus" | "interface" | "function";
  nets: string[];
  refs: string[];
}

export interface LayerPlan extends Planned {
  count: 2 | 4 | 6;
  /** The fab's stackup template. */
  template: string | null;
  roles: {
    layer: string;
    role: "signal" | "ground" | "power" | "mixed";
    net: string | null;
    direction: "h" | "v" | null;
  }[];
  vias: { size: number; drill: number; kind: "through" }[];
}

export interface OutlinePlan extends Planned {
  shape: "rect" | "rounded" | "polygon";
  size: [width: number, height: number] | null;
  radius: number | null;
  origin: Point;
  points: Point[] | null;
}

export interface EdgeItem extends Planned {
  /** A part's reference, or a keepout's own name. */
  id: string;
  kind: "connector" | "switch" | "indicator" | "antenna" | "mount" | "keepout" | "other";
  edge: "top" | "bottom" | "left" | "right" | "cutout" | null;
  along: number | null;
  inset: number | null;
  rotation: number | null;
  hole: { size: "M2" | "M2.5" | "M3" | "M4"; drill: number; keepout: number } | null;
  shape: { kind: "circle" | "rect" | "polygon"; points: Point[]; layers: string[] } | null;
  /** Where the person put the part for fit; it is never moved. */
  fixed: { at: Point; rotation: number; side: BoardSide } | null;
}

export type BoardSide = "front" | "back";

export interface LayoutRegion extends Planned {
  id: string;
  name: string;
  box: [x1: number, y1: number, x2: number, y2: number];
  groups: string[];
  blocks: string[];
}

const PART = /^[a-z]+\d+$/;

/**
 * What a region is called. One without a name of its own whose id is a part's is called after
 * the part that it is for now.
 */
export function regionName({ id, name, blocks }: Pick<LayoutRegion, "id" | "name" | "blocks">): string {
  if (name && name !== id) return name;
  return PART.test(id) ? (blocks.find((block) => PART.test(block)) ?? id).toUpperCase() : id;
}

export interface LayoutAnchor extends Planned {
  ref: string;
  region: string | null;
  position: Point | null;
  rotation: number | null;
  side: BoardSide;
}

export interface PassiveOverride extends Planned {
  ref: string;
  role:
    | "decoupling"
    | "bulk"
    | "bootstrap"
    | "feedback"
    | "hot-loop"
    | "crystal-load"
    | "esd"
    | "pull"
    | "series"
    | "led"
    | "filter"
    | "other"
    | null;
  /** The pin that it serves, "U9.6". */
  anchor: string | null;
}

export interface RoutingStep extends Planned {
  id: string;
  order: number;
  title: string;
  kind: StepKind;
  nets: string[];
  layers: string[];
  /** Vias for each connection; null where the current sizes them. */
  viaBudget: number | null;
  /** The parts that it serves; every one when empty. */
  refs: string[];
  state: "planned" | "active" | "done" | "deferred";
  reviewed: boolean;
  /** Why it is deferred. */
  defer: string | null;
}

/** A decision, or a waiver of what one rule found. */
export interface LayoutDecision extends ItemMeta {
  id: string;
  phase: PhaseId;
  kind: "decision" | "waiver";
  title: string;
  text: string;
  reason: string;
  rule: string | null;
  target: string | null;
  links: string[];
  status: "proposed" | "accepted" | "superseded";
  /** The person's own words settled it. */
  agreed?: true;
  /** What a waived hit stood for: it does not hold for what comes later. Older waivers lack it, and hold for all. */
  names?: string[];
  /** How far each of them was off its rule: it does not hold for what has become worse. */
  off?: number[];
}

/** The items by their kinds. */
export interface LayoutItems {
  class: ClassRow;
  group: NetGroup;
  layers: LayerPlan;
  outline: OutlinePlan;
  edge: EdgeItem;
  region: LayoutRegion;
  anchor: LayoutAnchor;
  passive: PassiveOverride;
  step: RoutingStep;
  decision: LayoutDecision;
}

export type LayoutKind = keyof LayoutItems;
export type LayoutItem = LayoutItems[LayoutKind];

/** What one plan holds at most. Texts count UTF-16 code units. */
export const LIMITS = {
  fileBytes: 2_097_152,
  reason: 2000,
  text: 2000,
  title: 120,
  links: 50,
  nets: 2000,
  /** Of a routing step or a group. */
  stepNets: 16,
  items: {
    classes: 300,
    groups: 300,
    edges: 300,
    regions: 300,
    anchors: 24,
    passives: 300,
    steps: 400,
    decisions: 600,
  },
  ops: 100,
} as const;

/** The kinds of which a plan has many, each with its field, in the file's order. */
export const LISTS = {
  class: "classes",
  group: "groups",
  edge: "edges",
  region: "regions",
  anchor: "anchors",
  passive: "passives",
  step: "steps",
  decision: "decisions",
} as const;

export type ListKind = keyof typeof LISTS;

export const listOf = <Kind extends ListKind>(layout: LayoutRecord, kind: Kind) =>
  layout[LISTS[kind]] as LayoutItems[Kind][];

export type LayoutEntry = { [Kind in LayoutKind]: { kind: Kind; id: string; item: LayoutItems[Kind] } }[LayoutKind];

export function idOf(kind: LayoutKind, item: LayoutItem): string {
  if ("id" in item) return item.id;
  if ("ref" in item) return item.ref;
  return kind === "layers" ? "layer_plan" : "outline";
}

/** In the file's order. */
export const LAYOUT_KINDS = [
  "class",
  "group",
  "layers",
  "outline",
  "edge",
  "region",
  "anchor",
  "passive",
  "step",
  "decision",
] as const;

/** Every item, in the file's order. */
export const itemsOf = (layout: LayoutRecord): LayoutEntry[] =>
  LAYOUT_KINDS.flatMap((kind) => {
    const items = kind === "layers" || kind === "outline" ? [layout[kind]] : listOf(layout, kind);
    return items.flatMap((item) => (item ? ({ kind, id: idOf(kind, item), item } as LayoutEntry) : []));
  });

export const findItem = (layout: LayoutRecord, id: string): LayoutEntry | null =>
  itemsOf(layout).find((entry) => entry.id === id) ?? null;
