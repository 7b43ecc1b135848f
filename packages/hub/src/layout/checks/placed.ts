// What the checks of anchors, placement and floorplan share: the circuit with each passive's role, as the plan has
// corrected them, and how strongly its parts belong together.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { once } from "@gavrovesk/kicad/util";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { greatest, sortedNames } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { Point } from "@gavrovesk/protocol/point";
import { waitingRooms } from "../../design/pcbedit/waiting.js";
import { WEIGHT } from "../blocks.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import { TOUCHED_VOLTS } from "../ipc.js";
import { servingLoads } from "../loads.js";
import type { ClassRow, LayoutRecord, PassiveOverride } from "../model.js";
import { pinsGiven } from "../reasoned.js";
import { matchedTopology } from "../roles/match.js";
import { netsOf, nowhere, pinRef, pinsOfPart } from "../roles/topology.js";
import {
  anchorCandidates,
  assignDecoupling,
  type DecouplingAssignment,
  type NetTopology,
  type PassiveRole,
  type Pin,
  type PinGap,
  type PinRef,
  passiveRoles,
  schematicPlaces,
} from "../roles.js";
import { type Piece, pinCopper, pinGap } from "./copper.js";
import { outlineOf, partsOf } from "./survey.js";

/** A row of the plan, or a proposed one, which has less. */
export type Row = Pick<ClassRow, keyof ClassRow & keyof ProposedClass> & Partial<ClassRow>;

export interface PlacementFacts {
  rows: readonly Row[];
  t: NetTopology;
  roles: readonly PassiveRole[];
  /** The middle of a pin's pad, of several the first's; null while it is not on the board. */
  pad(ref: string, pin: string): Point | null;
  gap: PinGap;
  decoupling: readonly DecouplingAssignment[];
}

export interface Relation {
  a: string;
  b: string;
  weight: number;
}

/** A power net of more parts ties none of them together. */
const WIDE_POWER = 6;

/** The rows that rules go by. */
export const rowsOf = ({ classes }: LayoutRecord, proposal: readonly ProposedClass[]): readonly Row[] =>
  classes.length > 0 ? classes : proposal;

export const netsOfKind = (rows: readonly Row[], ...kinds: ClassKind[]): string[] => [
  ...new Set(rows.flatMap(({ kind, nets }) => (kinds.includes(kind) ? nets : []))),
];

export function kindsOf(rows: readonly Row[]): (net: string) => ClassKind {
  const kinds = new Map(rows.flatMap(({ kind, nets }) => nets.map((net) => [net, kind] as const)));
  return (net) => kinds.get(net) ?? "signal";
}

/** How much it matters that a net is short: nothing else may come near a dangerous voltage. */
export function weightsOf(rows: readonly Row[]): (net: string) => number {
  const kindOf = kindsOf(rows);
  const dangerous = new Set(rows.flatMap(({ nets, voltage }) => ((voltage ?? 0) > TOUCHED_VOLTS ? nets : [])));
  return (net) => Math.max(WEIGHT[kindOf(net)], dangerous.has(net) ? WEIGHT["high-current"] : 0);
}

export const pinName = ({ ref, pin }: PinRef): string => `${ref}.${pin}`;

/** The nets at the converters' feedback pins. */
export const feedbackNets = ({ t, roles }: PlacementFacts): string[] =>
  roles.flatMap(
    ({ role, anchor }) => (role === "feedback" && anchor && t.pinsOf.get(anchor.ref)?.get(anchor.pin)?.net) || [],
  );

const kept = new WeakMap<LayoutFacts, { key: string; placed: PlacementFacts }>();

/** The same record for as long as the facts, the rows and the plan's passives stay the same. */
export function placementFacts(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
): PlacementFacts {
  const rows = rowsOf(layout, proposal);
  const { board, netlist } = facts;
  const overrides = board ? layout.passives : [];
  const key = JSON.stringify([rows, overrides]);
  const known = kept.get(facts);
  if (known?.key === key) return known.placed;

  const t = matchedTopology(
    netlist ?? { parts: [], nets: [] },
    new Set(netsOfKind(rows, "ground")),
    new Set(netsOfKind(rows, "power", "high-current", "switching")),
  );
  const on = onBoard(board);
  const places = schematicPlaces(facts.schematic);
  // What drawn parts are for must not change as others get their places, so where they wait
  // for theirs counts for nothing.
  const isPlaced = ({ ref }: Pin) => !board || !places.has(ref) || stands(board, ref);
  const standing: PinGap = (...pins) => (pins.every(isPlaced) ? on.gap(...pins) : Number.POSITIVE_INFINITY);
  const inferred = servingLoads(t, rows, passiveRoles(t, standing, places), places);
  const given = pinsGiven(facts, t, on.gap);
  const roles = withOverrides(withGiven(inferred, given, t), overrides, t);
  const decoupling = assignDecoupling(t, roles, places, standing);
  for (const ref of [...given.keys(), ...overrides.flatMap(({ ref, anchor }) => (anchor ? ref : []))]) {
    const role = roles.find((each) => each.ref === ref);
    if (role) reassign(decoupling, role);
  }
  const placed = { rows, t, roles, ...on, decoupling };
  kept.set(facts, { key, placed });
  return placed;
}

/** What the facts say of where things are on a board. */
export const onBoard = (board: BoardFile | null): Pick<PlacementFacts, "pad" | "gap"> =>
  board
    ? { pad: (ref, pin) => pinCopper(board, { ref, pin })[0]?.a ?? null, gap: pinGap(board) }
    : { pad: () => null, gap: nowhere };

/** Whether a part has a place on the board. */
export function stands(board: BoardFile, ref: string): boolean {
  const part = partsOf(board).get(ref);
  return part !== undefined && isPlacedAt(board, part.at);
}

/**
 * Whether what lies at a point has its place: parts that wait for theirs lie beside the board, near anything. Before there
 * is an outline, they wait where a sync puts them.
 */
export function isPlacedAt(board: BoardFile, at: Point): boolean {
  const { box } = outlineOf(board);
  return box ? boxHolds(box, at) : !waitingOn(board).some((room) => boxHolds(room, at));
}

const waitingOn = once(waitingRooms);

export const placedOf = (board: BoardFile, copper: readonly Piece[]): Piece[] =>
  copper.filter(({ a }) => isPlacedAt(board, a));

/** A supply's capacitor that somebody put beside a pin serves that. What others serve, the circuit tells. */
const withGiven = (inferred: readonly PassiveRole[], given: ReadonlyMap<string, PinRef>, t: NetTopology) =>
  inferred.map((role): PassiveRole => {
    const anchor = isDealt(role) ? given.get(role.ref) : undefined;
    const net = anchor && t.pinsOf.get(anchor.ref)!.get(anchor.pin)!.net;
    return anchor ? { ...role, anchor, planned: true, net: net!, why: `placed at ${pinName(anchor)}` } : role;
  });

/** Whether any of a rail's pins may have a part. */
export const isDealt = ({ role }: Pick<PassiveRole, "role">): boolean => role === "decoupling" || role === "bulk";

function withOverrides(inferred: readonly PassiveRole[], overrides: readonly PassiveOverride[], t: NetTopology) {
  const roles = new Map(inferred.map((role) => [role.ref, role]));
  for (const override of overrides) {
    const was = roles.get(override.ref);
    const role = override.role ?? was?.role;
    if (!role) continue;
    const [ref, pin] = override.anchor?.split(".") ?? [];
    const known = ref && pin ? t.pinsOf.get(ref)?.get(pin) : undefined;
    // The circuit may have changed since it was recorded.
    const isServed = known && netsOf(t, override.ref).includes(known.net);
    roles.set(override.ref, {
      ref: override.ref,
      role,
      anchor: isServed ? pinRef(known) : (was?.anchor ?? null),
      planned: !!isServed,
      net: (isServed ? known.net : was?.net) ?? null,
      why: `recorded: ${override.reason}`,
    });
  }
  return [...roles.values()];
}

/** Gives a capacitor to the pin that the plan names for it. */
function reassign(decoupling: DecouplingAssignment[], { ref, role, anchor, net }: PassiveRole) {
  if (!anchor || !isDealt({ role })) return;
  for (const each of decoupling) each.caps = each.caps.filter((cap) => cap !== ref);
  const own = decoupling.find(({ pin }) => pinName(pin) === pinName(anchor));
  if (own) own.caps.push(ref);
  else if (role === "decoupling") decoupling.push({ pin: anchor, net: net ?? "", caps: [ref] });
}

/** The pairs of parts of which one at least can anchor a floorplan, the heaviest first. */
export function relationWeights({ nets }: Netlist, { rows, t, roles }: PlacementFacts): Relation[] {
  const anchors = new Set(anchorCandidates(t, roles).map(({ ref }) => ref));
  const kindOf = kindsOf(rows);
  const pairs = new Map<string, Relation>();
  for (const { name: net } of nets) {
    const parts = t.isGround(net) ? [] : sortedNames(t.on(net).map(({ ref }) => ref));
    if (kindOf(net) === "power" && parts.length > WIDE_POWER) continue;
    for (const [i, a] of parts.entries()) {
      for (const b of parts.slice(i + 1)) {
        if (!anchors.has(a) && !anchors.has(b)) continue;
        const before = pairs.get(`${a}–${b}`)?.weight ?? 0;
        pairs.set(`${a}–${b}`, { a, b, weight: before + WEIGHT[kindOf(net)] / (parts.length - 1) });
      }
    }
  }
  return [...pairs].sort(([p, x], [q, y]) => y.weight - x.weight || naturalOrder(p, q)).map(([, pair]) => pair);
}

/** A part's pad that is nearest to a pin; null when either is not on the board. */
export function nearest({ t, pad, gap }: PlacementFacts, ref: string, to: Pin): { at: Point; d: number } | null {
  const measured = pinsOfPart(t, ref).flatMap((own) => {
    const [at, d] = [pad(ref, own.pin), gap(own, to)];
    return at && Number.isFinite(d) ? { at, d } : [];
  });
  return greatest(measured, ({ d }) => -d) ?? null;
}
