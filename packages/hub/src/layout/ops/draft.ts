// What every kind of operation works with, and the checks that they share. The order of an operation's checks decides
// which reason its sender reads.

import type { Author } from "@gavrovesk/protocol/events";
import { netSpelling } from "@gavrovesk/protocol/kicad/nets";
import { type ClassKind, isLayoutSlug } from "@gavrovesk/protocol/layout";
import type { ProposedClass, RuleHit } from "@gavrovesk/protocol/layout/status";
import { plainOrder } from "@gavrovesk/protocol/order";
import { firstFew } from "@gavrovesk/protocol/text";
import { checkLengths, clean, refuse, setGiven, shortLines } from "../../docstore/ops.js";
import { RESERVED } from "../model/file.js";
import {
  type ClassRow,
  type EdgeItem,
  findItem,
  type LayoutItems,
  type LayoutKind,
  type LayoutRecord,
  LIMITS,
  LISTS,
  type ListKind,
  listOf,
} from "../model.js";
import type { BoardRules } from "../walk/project.js";

export interface LayoutOpsContext {
  by: Author;
  /** The revision that this change makes, and its time. */
  rev: number;
  at: number;
  /** For an agent: the revision at which its chat last read each item. */
  seen?: ReadonlyMap<string, number> | undefined;
  /** Null when the design could not be read: any name is then taken. */
  names: {
    nets: ReadonlySet<string>;
    refs: ReadonlySet<string>;
    /** The net of each pin, by REF.PIN. */
    pins?: ReadonlyMap<string, string>;
  } | null;
  /** The net classes that the project has, which KiCad lets people call anything. */
  kicadNames?: ReadonlySet<string> | undefined;
  /** The track widths that they have, in mm. A current alone makes none narrower. */
  classWidths?: ReadonlyMap<string, number> | undefined;
  /** What the classes of the ground nets keep from other copper, in mm. */
  groundClearances?: ReadonlyMap<string, number> | undefined;
  /** What the board's copper keeps apart at least, in mm: all of it, and that of the project's net classes. */
  clearances?:
    | { least: number; usual: number; ofClass: ReadonlyMap<string, number>; hasRules?: boolean | undefined }
    | undefined;
  /** The least that the board's tracks and vias may have. */
  least?: Pick<BoardRules, "minTrack" | "via"> | undefined;
  /** What a rule finds there now, which is to be waived; it may name its target more closely. */
  findingOf?: ((rule: string, target: string) => Pick<RuleHit, "target" | "names" | "off"> | undefined) | undefined;
  /** Of the parts that belong at an edge, how they stand on the board. */
  edges?: ReadonlyMap<string, EdgeReading> | undefined;
  /** What `adopt` takes from. */
  proposal: readonly ProposedClass[];
  /** The track width in mm for a current in amperes. */
  widthFor(current: number, kind: ClassKind): number;
}

/** The kind of a part that belongs at an edge, and its place there once somebody has put it there. */
export type EdgeReading = Pick<EdgeItem, "kind"> & Partial<Pick<EdgeItem, "edge" | "along" | "inset" | "rotation">>;

/** The copy that a list of operations works on, and what they have to tell. */
export interface Draft {
  layout: LayoutRecord;
  context: LayoutOpsContext;
  agent: boolean;
  /** How a refusal names the running operation. */
  label: string;
  notes: string[];
  /** The class rows that this change adopts, with the nets that it brought into them. */
  adopted: Map<ClassRow, readonly string[]>;
  /** The nets that class rows had before they were given others. */
  replaced: Map<ClassRow, readonly string[]>;
}

export const NOUN: Readonly<Record<LayoutKind, string>> = {
  class: "class row",
  group: "group",
  layers: "layer plan",
  outline: "outline",
  edge: "edge item",
  region: "region",
  anchor: "anchor",
  passive: "passive",
  step: "routing step",
  decision: "decision",
};

const aNoun = (kind: LayoutKind) => `${/^[aeiou]/.test(NOUN[kind]) ? "an" : "a"} ${NOUN[kind]}`;

// Items

/** The item that has this snake_case id; undefined when there is none yet. */
export function slugged<Kind extends ListKind>(draft: Draft, kind: Kind, id: string): LayoutItems[Kind] | undefined {
  if (!isLayoutSlug(id) || RESERVED.has(id))
    refuse(`${id} is not ${aNoun(kind)} id: use snake_case (rf_50, usb, i2c_imu), not a group name.`);
  const found = findItem(draft.layout, id);
  if (found && found.kind !== kind) refuse(`${id} is already ${aNoun(found.kind)} id. Use another id.`);
  return found?.item as LayoutItems[Kind] | undefined;
}

/** A part of the design, and its item when it has one yet. */
export function part<Kind extends "edge" | "anchor" | "passive">(draft: Draft, kind: Kind, given: string) {
  const [ref = refuse("ref is required: a part's reference.")] = refList(draft, [given]);
  const found = findItem(draft.layout, ref);
  if (found && found.kind !== kind)
    refuse(`${ref} is already ${aNoun(found.kind)}; a part is an edge item, an anchor or a passive, not two.`);
  return { ref, known: found?.item as LayoutItems[Kind] | undefined };
}

export function checkRoom({ layout }: Draft, kind: ListKind): void {
  const most = LIMITS.items[LISTS[kind]];
  if (listOf(layout, kind).length >= most) refuse(`the layout holds at most ${most} ${NOUN[kind]}s.`);
}

type Shared = "status" | "reason" | "rev" | "at" | "by";

/** What every new item starts with. */
export const fresh = ({ context: { rev, at, by } }: Draft) =>
  ({ status: "accepted", reason: "", rev, at, by }) as const;

/** Adds an item to its list; `fields` may refuse. */
export function add<Kind extends ListKind>(
  draft: Draft,
  kind: Kind,
  fields: () => Omit<LayoutItems[Kind], Shared>,
): LayoutItems[Kind] {
  checkRoom(draft, kind);
  const item = { ...fresh(draft), ...fields() } as LayoutItems[Kind];
  listOf(draft.layout, kind).push(item);
  return item;
}

// Values

export function checkReason({ agent }: Draft, op: { reason?: string }): void {
  checkLengths(op, { reason: LIMITS.reason });
  if (agent && clean(op.reason) === null)
    refuse("reason is required: say why, with its evidence (a datasheet page, a net, a rule).");
}

/** Sets those texts that the operation gives; a blank one counts as not given. */
export function setTexts<Field extends string>(
  item: Record<NoInfer<Field>, string | null>,
  op: Partial<Record<NoInfer<Field>, string | null>>,
  ...fields: Field[]
): void {
  for (const field of fields) item[field] = clean(op[field]) ?? item[field];
}

/** Sets the fields that every kind has. */
export function setShared<Item extends { status: string; reason: string }>(
  item: Item,
  op: Partial<Pick<Item, "status" | "reason">>,
): void {
  setGiven(item, op, "status");
  setTexts(item, op, "reason");
}

export type Bounds = readonly [min: number, max: number];

export const BOUNDS = {
  rotation: [-360, 360],
  viaBudget: [0, 50],
  viaSize: [0.2, 5],
  viaDrill: [0.1, 5],
} as const satisfies Record<string, Bounds>;

export function checkNumber(field: string, value: number | null | undefined, [min, max]: Bounds): void {
  if (value !== null && value !== undefined && !(value >= min && value <= max))
    refuse(`${field} must be a number from ${min} to ${max}.`);
}

/** Sets those numbers that the operation gives, each within its bounds. */
export function setNumbers<Field extends string>(
  item: Record<NoInfer<Field>, number | null>,
  op: Partial<Record<NoInfer<Field>, number | null>>,
  bounds: Record<Field, Bounds>,
): void {
  for (const field of Object.keys(bounds) as Field[]) {
    checkNumber(field, op[field], bounds[field]);
    setGiven(item, op, field);
  }
}

export function checkVia(field: string, via: { size: number; drill: number } | null | undefined): void {
  checkNumber(`${field}.size`, via?.size, BOUNDS.viaSize);
  checkNumber(`${field}.drill`, via?.drill, BOUNDS.viaDrill);
}

const sortedOnce = (names: readonly string[]) => [...new Set(names)].sort(plainOrder);

/** How the design writes a net that is named. */
export const spelling = ({ context: { names } }: Draft): ((net: string) => string) =>
  names ? netSpelling(names.nets) : (net) => net;

export function netList(draft: Draft, given: readonly string[], field = "nets"): string[] {
  const { names } = draft.context;
  if (given.length > LIMITS.nets) refuse(`at most ${LIMITS.nets} ${field}.`);
  const nets = sortedOnce(shortLines(given).map(spelling(draft)));
  const unknown = nets.filter((net) => names && !names.nets.has(net));
  if (unknown.length > 0)
    refuse(`${firstFew(unknown, 5, ", ")}: no such net in the design. Use full net names (board_get or nets_find).`);
  return nets;
}

export function refList({ context: { names } }: Draft, given: readonly string[]): string[] {
  const refs = sortedOnce(shortLines(given));
  const unknown = refs.filter((ref) => names && !names.refs.has(ref));
  if (unknown.length > 0) refuse(`${firstFew(unknown, 5, ", ")}: no such part in the design.`);
  return refs;
}
