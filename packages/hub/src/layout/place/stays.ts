// Which parts of a block keep their places when it is placed anew: those lent to another block, those that somebody put
// there for a reason, those with tracks, and those whose place is on record.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { copperItems } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import type { Box } from "@gavrovesk/protocol/box";
import { hasTracks } from "../../design/pcbops/items.js";
import { copperGoing } from "../../em/arms.js";
import type { BoardBlock } from "../blocks.js";
import { isServed, type PlacementFacts, partsOf, placementFacts, suppliesAt } from "../checks.js";
import { clearanceOf } from "../context.js";
import { edgePlacement, tabFor } from "../edges.js";
import { fromBox } from "../floorplan.js";
import type { LayoutRecord } from "../model.js";
import { outletsOn } from "../padvias.js";
import { placedApart } from "../roles/drawn.js";
import { isConnector } from "../roles/parts.js";
import { linesOf, partIs, pinsOfPart } from "../roles/topology.js";
import type { PassiveRole, PinRef } from "../roles.js";
import { armFields, keptOff, type OffCopper, offEdge, offPads, tracksOn, withArms } from "../slots.js";
import type { Site } from "./progress.js";
import { pinsServed } from "./sides.js";
import { hasPlaces } from "./standing.js";
import { placeOp } from "./trial.js";

/**
 * Whether a capacitor would be lost where it stands: at another chip's supply pin, while no pin of these parts counts
 * on it, or as a large one at the output that its supply comes from.
 */
export function isLent(
  board: BoardFile,
  known: PlacementFacts,
  cap: string,
  region: Box,
  isOwn: (ref: string) => boolean,
): boolean {
  const at = partsOf(board).get(cap)?.at;
  const outline = boardOutline(board).box;
  if (!at || !outline || !boxHolds(outline, at) || boxHolds(region, at)) return false;
  const role = known.roles.find(({ ref }) => ref === cap);
  if (role?.role === "bulk" && !role.planned && isAtOutlet(board, known, role, isOwn)) return true;
  const supplied = known.decoupling.flatMap(({ pin, caps }) => (caps.includes(cap) ? pin : []));
  if ([...pinsServed(known, cap), ...supplied].some((pin) => isOwn(pin.ref))) return false;
  return suppliesAt(known, cap, (ref) => !isOwn(ref));
}

function isAtOutlet(
  board: BoardFile,
  known: PlacementFacts,
  { ref, net }: PassiveRole,
  isOwn: (ref: string) => boolean,
): boolean {
  const own = pinsOfPart(known.t, ref).find((pin) => pin.net === net);
  const rowOf = (name: string) => known.rows.find(({ nets }) => nets.includes(name));
  return (
    own !== undefined &&
    outletsOn(board, own.net, rowOf).some(
      ({ part: { reference: outlet }, number: pin }) =>
        !isOwn(outlet) && isServed({ d: known.gap(own, { ref: outlet, pin }) }),
    )
  );
}

/**
 * The parts on the board that somebody put where they are for a reason, and those of them that are `called` away: one
 * that serves a part which is placed anew goes along with it, unless it stands at another that stays, and a block's key
 * part goes into the region that was made for it.
 */
export function leftInPlace(
  { facts, layout, proposal, board, region, meant }: Omit<Site, "offCopper">,
  members: readonly BoardBlock[],
  pinned: ReadonlySet<string>,
): { left: ReadonlySet<string>; called: string[] } {
  const outline = boardOutline(board).box;
  const known = placementFacts(facts, layout, proposal);
  const refs = members.flatMap((block) => block.refs);
  // Whoever uses a connector comes from where it is: its region was made beside it.
  const keys = members.flatMap(({ anchor }) => (anchor === null || partIs(known.t, anchor, isConnector) ? [] : anchor));
  const planned = layout.anchors.flatMap(({ ref, position }) => (position ? ref : []));
  const isIn = (room: Box | null, ref: string) => {
    const at = partsOf(board).get(ref)?.at;
    return at !== undefined && room !== null && boxHolds(room, at);
  };
  const put = refs.filter((ref) => meant.has(ref) && !pinned.has(ref) && !planned.includes(ref) && isIn(outline, ref));
  const left = new Set(put.filter((ref) => !keys.includes(ref) || isIn(fromBox(region.box), ref)));
  const moves = (ref: string) => refs.includes(ref) && !left.has(ref) && !pinned.has(ref);
  const stays = (ref: string) => !refs.includes(ref) || pinned.has(ref);
  const atOthers = new Set(put.filter((ref) => standsAtOne(known, ref, stays)));
  // A crystal's capacitors go along with it, which goes along with its chip.
  for (let size = Number.POSITIVE_INFINITY; left.size < size; ) {
    size = left.size;
    for (const ref of left)
      if (!atOthers.has(ref) && pinsServed(known, ref).some((pin) => moves(pin.ref))) left.delete(ref);
  }
  return { left, called: put.filter((ref) => !left.has(ref)) };
}

/**
 * The parts that would lose their tracks to others which wait for their places, though the call says nothing of tracks:
 * a block that is routed gets a new part without being placed anew.
 */
export function keepingTracks(
  { board, also, tracks }: Omit<Site, "offCopper">,
  refs: readonly string[],
  pinned: ReadonlySet<string>,
): string[] {
  const free = refs.filter((ref) => partsOf(board).has(ref) && !pinned.has(ref) && !also.includes(ref));
  if (tracks !== undefined || hasPlaces(board, free)) return [];
  return free.filter((ref) => hasPlaces(board, [ref]) && hasTracks(board, ref));
}

/** Whether a part stands at a pin of one of these parts that it may serve. */
function standsAtOne(known: PlacementFacts, part: string, isOne: (ref: string) => boolean): boolean {
  const { t, gap } = known;
  const isNear = (pin: PinRef) => isServed({ d: placedApart(t, gap, pin, part) });
  const joined = linesOf(t, part).some((net) =>
    t.on(net).some((pin) => pin.ref !== part && isOne(pin.ref) && isNear(pin)),
  );
  return joined || suppliesAt(known, part, isOne);
}

/** What keeps parts off the board's edge, and off the tracks that stay when some move. */
export function offTracks(
  { facts, layout, board, antennas }: Omit<Site, "offCopper">,
  refs: readonly string[],
): OffCopper {
  const { edge, hole } = facts.boardRules;
  const rules = { clearance: clearanceOf(facts, layout), edge, hole };
  if (copperItems(board).length === 0) return offPads(offEdge(rules), board, rules);
  const tracks = tracksOn(board, copperGoing(board, new Set(refs), antennas));
  const standing = withArms(tracks, armFields(board, antennas));
  return offPads(keptOff(standing, rules), board, rules);
}

/** What puts the parts that the plan has a place for there; a part without a recorded angle keeps its own. */
export function recordedPlaces(board: BoardFile, { anchors }: LayoutRecord, refs: ReadonlySet<string>) {
  return anchors.flatMap(({ ref, position: at, rotation, side }) => {
    const part = refs.has(ref) ? partsOf(board).get(ref) : undefined;
    if (!at || !part) return [];
    return { op: "place" as const, ref, at, rotation: ((rotation ?? part.angle) + 360) % 360, side };
  });
}

/** What puts a card's gold fingers on the outline's tab. */
export const cardPlaces = (board: BoardFile, refs: readonly string[]) =>
  refs.flatMap((ref) => {
    const part = partsOf(board).get(ref);
    const tab = part && tabFor(board, part);
    return tab ? { ...placeOp(ref, edgePlacement(board, { ref, ...tab })), side: part.side } : [];
  });
