// Which parts belong at the board's edge (connectors, switches, side-view LEDs, antennas, mounting holes), how they sit
// there, and where a part goes that is put at a side. Lengths are mm; a box is as KiCad draws it, y downwards.

import {
  type BoardFile,
  type CopperShape,
  copperLayers,
  expandLayers,
  type FootprintInfo,
  insidePolygon,
  onBoard,
  padShape,
  segmentDistance,
} from "@gavrovesk/kicad/board";
import { atomsOf, child, childrenOf, glance, textOf } from "@gavrovesk/kicad/cst";
import {
  boardOutline,
  boxOf,
  type Chord,
  courtyards,
  footprintChords,
  holes,
  isEmptyBox,
  isWithin,
  itemLayer,
  type PadHole,
  type RuleArea,
  ruleAreas,
  xy,
} from "@gavrovesk/kicad/geometry";
import { joinLooseEnds } from "@gavrovesk/kicad/outline";
import { looseEnds } from "@gavrovesk/kicad/pcbops/edgepiece";
import { boxOfShape, obstacles, segmentShape } from "@gavrovesk/kicad/route";
import { drawingsOn } from "@gavrovesk/kicad/route/drawings";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { areaOf, type Box, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { atLeast, round3 } from "@gavrovesk/protocol/rounding";
import { type EdgePart, edgeKind } from "./edges/kind.js";
import { EDGE_SIDES, type EdgeSide, insetsOf, nearestSide, opposite, SIDES } from "./floorplan/boxes.js";
import type { BoardSide } from "./model.js";
import { rule } from "./rules.js";
import { hasFingers, padBox, printedCopper, turn } from "./slots.js";

export type { EdgeKind } from "@gavrovesk/protocol/layout/status";
export { EDGE_SIDES, type EdgePart, type EdgeSide, edgeKind };

/** The close-fit hole of each screw size (ISO 273), as KiCad's mounting holes drill it. */
const DRILLS = { M2: 2.2, "M2.5": 2.7, M3: 3.2, M4: 4.3 } as const;
type Screw = keyof typeof DRILLS;

export interface EdgeCandidate extends EdgePart, SidePosition {
  ref: string;
  libId: string;
  /** As `courtyardOf` has it, or its pads where it has no courtyard. */
  box: Box;
  /** With its body, which some footprints draw past their courtyard, over the board's edge. */
  extent: Box;
  padsInside: boolean;
  /** From its extent to the nearest side, whether it is used from there or not. */
  nearest: number;
  /** How far its body reaches over `edge`, or its courtyard where no body is drawn; negative inside. */
  over: number;
  /** The sides that it may be used from; `edge` is the nearest of them. */
  faces: readonly EdgeSide[];
  /** The inset at which `edgePlacement` puts it where it stands: that of its own mark of the board's edge, if it has one. */
  placedInset: number;
}

interface SidePosition {
  edge: EdgeSide;
  /** How far inside the side; negative when it overhangs. */
  inset: number;
  /** From the side's start to the part's centre: top and bottom from the left, left and right from the top. */
  along: number;
}

export interface OutlineLoops {
  box: Box | null;
  /** Closed loops, and chains that do not close. */
  loops: number;
  open: number;
  /** Loops inside the largest one. */
  cutouts: number;
}

export interface MountHole {
  ref: string;
  at: Point;
  drill: number;
  size: Screw | null;
  /** The radius that copper keeps off on every layer. */
  keepout: number | null;
  /** From the hole's centre to the nearest side. */
  inset: number;
}

export interface EdgeFacts {
  outline: OutlineLoops;
  candidates: EdgeCandidate[];
  holes: MountHole[];
  areas: RuleArea[];
}

export interface FootprintPlace {
  at: Point;
  rotation: number;
  side: BoardSide;
  /** Null on a board without an outline. */
  onBoard: boolean | null;
}

// The outline

const keyOf = ([x, y]: Point) => `${round3(x)} ${round3(y)}`;

/** The points where the outline's chords end, to 0.001 mm, each with the keys of those that it is joined to. */
export function outlineJoints(chords: readonly Chord[]): Map<string, { at: Point; to: string[] }> {
  const joined = new Map<string, { at: Point; to: string[] }>();
  const join = (from: Point, to: string) => {
    const key = keyOf(from);
    const end = joined.get(key);
    if (end) end.to.push(to);
    else joined.set(key, { at: [round3(from[0]), round3(from[1])], to: [to] });
  };
  for (const { a, b } of joinLooseEnds(chords)) {
    if (keyOf(a) === keyOf(b)) continue;
    join(a, keyOf(b));
    join(b, keyOf(a));
  }
  return joined;
}

export function outlineLoops(board: BoardFile): OutlineLoops {
  const { chords, box } = boardOutline(board);
  const chains = chainsOf(chords);
  const closed = chains.filter(({ isClosed }) => isClosed);
  return { box, loops: closed.length, open: chains.length - closed.length, cutouts: cutoutsIn(chains).length };
}

/** The board's outer edge: its outline without the cutouts. */
export function rimOf(chords: readonly Chord[]): Chord[] {
  const cut = new Set(cutoutsIn(chainsOf(chords)).flatMap(({ joints }) => joints));
  return joinLooseEnds(chords).filter(({ a }) => !cut.has(keyOf(a)));
}

/** Chords of the outline that are joined with each other. */
interface Chain {
  joints: readonly string[];
  box: Box;
  isClosed: boolean;
}

function chainsOf(chords: readonly Chord[]): Chain[] {
  const joined = outlineJoints(chords);
  const seen = new Set<string>();
  return [...joined.keys()].flatMap((start): Chain[] => {
    if (seen.has(start)) return [];
    seen.add(start);
    const joints = [start];
    for (const key of joints) {
      for (const next of joined.get(key)!.to) {
        if (seen.has(next)) continue;
        seen.add(next);
        joints.push(next);
      }
    }
    const isClosed = joints.every((key) => joined.get(key)!.to.length === 2);
    return [{ joints, box: boxOf(joints.map((key) => joined.get(key)!.at)), isClosed }];
  });
}

/** The closed loops inside the largest one. */
function cutoutsIn(chains: readonly Chain[]): Chain[] {
  const closed = chains.filter(({ isClosed }) => isClosed);
  const outer = greatest(closed, ({ box }) => areaOf(box));
  return closed.filter((loop) => loop !== outer && isInside(loop.box, outer!.box));
}

const isInside = (box: Box, outer: Box) =>
  box.x1 >= outer.x1 && box.y1 >= outer.y1 && box.x2 <= outer.x2 && box.y2 <= outer.y2;

/** The side that a part sits against, or passes the most. */
export function sideOf(box: Box, outline: Box, faces: readonly EdgeSide[] = EDGE_SIDES): SidePosition {
  const edge = nearestSide(box, outline, faces);
  const along = isUpright(edge) ? (box.y1 + box.y2) / 2 - outline.y1 : (box.x1 + box.x2) / 2 - outline.x1;
  return { edge, inset: round3(insetsOf(box, outline)[edge]), along: round3(along) };
}

/**
 * Whether somebody has put a part at its side. The searches for places keep parts as far inside as LW-302 allows, or
 * further, so that an upright header that was only placed with its block may move again. What faces the edge has no
 * better place than there.
 */
export function standsAtEdge({ kind, nearest, inset, faces, padsInside }: EdgeCandidate): boolean {
  const limit = rule("LW-302").params.inset;
  const isFacing = kind === "antenna" || faces.length < EDGE_SIDES.length;
  return kind !== "excluded" && padsInside && (nearest < limit || (isFacing && inset <= limit));
}

const STANDING = /vertical|straight/i;
/** In mm: what a courtyard keeps round its pads in any case is less. */
const BODY = 1;
/** Where the footprint's name doesn't say that the part lies flat. */
const LONG_BODY = 1.6;
/** A side that the body reaches to so many times farther than to any other is where the plug comes in. */
const FARTHER = 1.5;

/** As KiCad turns parts: a quarter turn brings the top to the left. */
const TURNING: readonly EdgeSide[] = ["top", "left", "bottom", "right"];

const isTerminalBlock = ({ libId }: FootprintInfo): boolean => libId.startsWith("TerminalBlock");
/**
 * Wires come into KiCad's terminal blocks from below, and from above once they are flipped; a
 * card is plugged in downwards.
 */
const wiredAt = ({ side }: FootprintInfo): number => (side === "back" ? 0 : 2);

/**
 * Where the body of a part that lies flat reaches well beyond its pads, a plug comes to it. Of several such sides it is
 * the one where a jack's body narrows to its barrel, or the one that it reaches to by far the most; none of two where a
 * body is as much wider than its pads. An antenna's open side is told in the same way.
 */
function facesOf(board: BoardFile, footprint: FootprintInfo, box: Box, pads: Box): readonly EdgeSide[] {
  const { libId, angle } = footprint;
  if (angle % 90 !== 0 || STANDING.test(libId)) return EDGE_SIDES;
  const fed = printedCopper(board, footprint)?.fed ?? [];
  if (fed.length === 1) return [opposite(fed[0]!)];
  const plugged = pluggedAt(board, footprint);
  if (plugged) return [plugged];
  const isFlat = /horizontal/i.test(libId);
  if (isFlat && isTerminalBlock(footprint)) return [TURNING[(angle / 90 + wiredAt(footprint) + 4) % 4]!];
  const sides = bodySides(board, footprint, insetsOf(pads, box), isFlat);
  const across = isFlat && sides.length > 1 ? acrossRow(footprint, box) : null;
  return across ? [across] : sides;
}

/** What a footprint draws beyond its own courtyard on one side is the card or the plug that comes there. */
function pluggedAt(board: BoardFile, footprint: FootprintInfo): EdgeSide | null {
  const courtyard = courtyardOf(board, footprint);
  const drawn = boxOf(bodyLines(board, footprint).flatMap(({ a, b }) => [a, b]));
  if (!courtyard || isEmptyBox(drawn)) return null;
  const within = insetsOf(drawn, courtyard);
  const [side, ...others] = EDGE_SIDES.filter((side) => within[side] < -BODY);
  return others.length === 0 ? (side ?? null) : null;
}

/** The sides to which a part's body reaches so far beyond its pads that a plug may come there. */
function bodySides(
  board: BoardFile,
  footprint: FootprintInfo,
  reach: Record<EdgeSide, number>,
  isFlat: boolean,
): readonly EdgeSide[] {
  const { libId } = footprint;
  const most = Math.max(...Object.values(reach));
  if (most < (isFlat ? BODY : LONG_BODY)) return EDGE_SIDES;
  const far = EDGE_SIDES.filter((side) => reach[side] >= most / 2);
  // Also of a connector from a library of one's own, whose name needn't tell anything.
  const isPlugged = edgeKind(footprint, 0)?.kind === "connector" && !/^(?:Connector_PCBEdge|TerminalBlock)/.test(libId);
  if (far.length === 1 && (isFlat || isPlugged || libId.startsWith("RF_Module"))) return far;
  if (!isFlat && !libId.startsWith("RF_Module")) return EDGE_SIDES;
  const ends = endsOfBody(board, footprint);
  const barrels = far.filter((side) => ends[side] < BARREL && ends[opposite(side)] > BARREL);
  if (barrels.length === 1) return barrels;
  const uneven = far.filter((side) => Math.abs(reach[side] - reach[opposite(side)]) > EVEN * most);
  const [first, second] = uneven.toSorted((a, b) => reach[b] - reach[a]);
  if (first && second && reach[first] > FARTHER * reach[second]) return [first];
  return uneven.length > 0 ? uneven : far;
}

/** What holds a connector, beside its contacts, takes no more pads than this. */
const HOLDING = 4;

/**
 * The side where a plug comes to a row of contacts: they are soldered behind it, and what else holds the connector is
 * often at its mouth. Contacts are the pads like the first one.
 */
function acrossRow({ pads }: FootprintInfo, box: Box): EdgeSide | null {
  const first = pads.find(({ number }) => /^A?0*1$/.test(number));
  const row = pads.filter(({ size }) => first && distance(size, first.size) < STRAIGHT);
  // A contact may have several pads, one behind another.
  const ends = new Map(row.toReversed().map(({ number, at }) => [number, at]));
  if (ends.size < 2 || pads.length - row.length > HOLDING) return null;
  const { x1, y1, x2, y2 } = boxOf([...ends.values()]);
  const [width, height] = [x2 - x1, y2 - y1];
  if (Math.max(width, height) < 2 * Math.min(width, height)) return null;
  const reach = insetsOf(padBox({ pads: row, at: row[0]!.at }), box);
  const sides = EDGE_SIDES.filter((side) => isUpright(side) === height > width);
  const [far, near] = sides.sort((a, b) => reach[b] - reach[a]) as [EdgeSide, EdgeSide];
  return reach[far] >= BODY && reach[far] > FARTHER * reach[near] ? far : null;
}

/** A jack's barrel is narrower than this share of its body, and the end behind it is not. */
const BARREL = 0.9;
/** Two sides that differ by less than this share of the longest reach are alike. */
const EVEN = 0.1;
/** How far, in mm, a line may lie inside the body's end and still draw it. */
const AT_END = 0.3;

const bodyLines = (board: BoardFile, footprint: FootprintInfo, layers = ["Fab"]): Chord[] =>
  footprintChords(footprint, new Set(layers.flatMap((layer) => [`F.${layer}`, `B.${layer}`])), (name) =>
    board.layer(name),
  );

/** The share of a body's breadth at which it ends on each side, by the body as its footprint draws it. */
function endsOfBody(board: BoardFile, footprint: FootprintInfo): Record<EdgeSide, number> {
  const lines = bodyLines(board, footprint);
  const body = boxOf(lines.flatMap(({ a, b }) => [a, b]));
  const shareAt = (side: EdgeSide) => {
    const at = lines.flatMap(({ a, b }) => {
      const isAtEnd = [a, b].every((point) => insetsOf(boxOf([point]), body)[side] < AT_END);
      return isAtEnd ? [a, b] : [];
    });
    const along = isUpright(side) ? (["y1", "y2"] as const) : (["x1", "x2"] as const);
    const [end, whole] = [boxOf(at), body].map((box) => box[along[1]] - box[along[0]]) as [number, number];
    return at.length > 0 ? end / whole : 0;
  };
  return { top: shareAt("top"), bottom: shareAt("bottom"), left: shareAt("left"), right: shareAt("right") };
}

/**
 * Sockets whose plugs go round the barrel, which can't be over the board. Those of audio and barrel jacks go into it.
 */
const BARRELED = /^Connector_Coaxial:(?!.*edge)/i;

/**
 * How far inside a side a socket's body ends before its barrel, which points there, as its footprint draws them; null
 * for other parts, and for those that mark the board's edge themselves.
 */
export function shoulderInset(board: BoardFile, ref: string, edge: EdgeSide): number | null {
  const faced = facedBody(board, ref, edge, BARRELED);
  if (!faced || edgeMark(board, faced.footprint)) return null;
  const { points, body, outline } = faced;
  const flanks = EDGE_SIDES.filter((side) => isUpright(side) !== isUpright(edge)).map((side) =>
    boxOf(points.filter((point) => insetsOf(boxOf([point]), body)[side] < AT_END)),
  );
  const inset = Math.max(...flanks.map((flank) => insetsOf(flank, outline)[edge]));
  return inset - insetsOf(body, outline)[edge] < LONG_BODY ? null : round3(inset);
}

/** Sockets whose plugs have a housing that reaches below the board's top, and so can't be over the board. */
const HOUSED = /^(?!.*(?:vertical|plug)).*(?:usb|hdmi)/i;

/** How far inside a side the mouth of such a socket is, which faces that; negative over it, null for other parts. */
export function mouthInset(board: BoardFile, ref: string, edge: EdgeSide): number | null {
  const faced = facedBody(board, ref, edge, HOUSED);
  return faced && round3(insetsOf(faced.body, faced.outline)[edge]);
}

/** The body of a socket of some kinds, as its footprint draws it, where a plug comes to it from a side. */
function facedBody(board: BoardFile, ref: string, edge: EdgeSide, kinds: RegExp) {
  const footprint = board.footprint(ref);
  const outline = outlineFor(board, ref).box;
  if (!footprint || !outline || !kinds.test(footprint.libId)) return null;
  const box = courtyardOf(board, footprint) ?? padBox(footprint);
  const [face, ...others] = facesOf(board, footprint, box, padBox(footprint));
  const points = bodyLines(board, footprint).flatMap(({ a, b }) => [a, b]);
  if (face !== edge || others.length > 0 || points.length === 0) return null;
  return { footprint, outline, points, body: boxOf(points) };
}

/**
 * The inset that brings to its side what a part has `within` it, or as near as its pads may come, which keep `clearance`
 * from the board's edge; null where that is no farther out.
 */
export function insetToEdge(
  board: BoardFile,
  { ref, edge, inset }: Pick<SidePosition, "edge" | "inset"> & { ref: string },
  within: number,
  clearance: number,
): { inset: number; isHeld: boolean } | null {
  const footprint = board.footprint(ref);
  const outline = outlineFor(board, ref).box;
  const room = footprint && outline ? insetsOf(padBox(footprint), outline)[edge] - clearance : 0;
  const by = Math.min(within, room);
  return by > 0 ? { inset: atLeast(inset - by, 2), isHeld: room < within } : null;
}

/**
 * The angle at which what is plugged into a part comes from a side. Where its footprint doesn't tell, or it is so
 * already, the part keeps its own.
 */
function angleFor(board: BoardFile, footprint: FootprintInfo, box: Box, edge: EdgeSide): number {
  const { angle } = footprint;
  if (angle % 90 !== 0) return angle;
  if (isTerminalBlock(footprint) || hasFingers(footprint))
    return ((TURNING.indexOf(edge) - wiredAt(footprint)) * 90 + 360) % 360;
  const face = faceOf(board, footprint, box);
  if (face === null) return angle;
  return (angle + (TURNING.indexOf(edge) - TURNING.indexOf(face)) * 90 + 720) % 360;
}

/** How far inside a side, in mm, a part may stand and still be used from there. */
const AT_SIDE = 3;

/**
 * Where what is plugged into a part comes from. Of a jack whose ends look alike, the side at which it stands tells; of
 * a footprint that tells nothing, the one side that its body hangs over.
 */
function faceOf(board: BoardFile, footprint: FootprintInfo, box: Box): EdgeSide | null {
  const faces = facesOf(board, footprint, box, padBox(footprint));
  if (faces.length < 2) return faces[0] ?? null;
  const outline = outlineFor(board, footprint.reference).box;
  if (!outline) return null;
  if (faces.length === EDGE_SIDES.length) {
    if (STANDING.test(footprint.libId)) return null;
    const insets = insetsOf(box, outline);
    const [over, ...others] = EDGE_SIDES.filter((side) => insets[side] < -BODY);
    return others.length === 0 ? (over ?? null) : null;
  }
  const { edge, inset } = sideOf(box, outline, faces);
  return Math.abs(inset) < AT_SIDE ? edge : null;
}

/** Whether a connector that lies flat keeps its angle at any side, as nothing tells at which end its plug goes in. */
export function hidesFace(board: BoardFile, ref: string): boolean {
  const footprint = board.footprint(ref);
  const box = footprint && courtyardOf(board, footprint);
  if (!box || edgeKind(footprint, 0)?.kind !== "connector") return false;
  if (edgeMark(board, footprint) || isTerminalBlock(footprint) || hasFingers(footprint)) return false;
  const { length } = facesOf(board, footprint, box, padBox(footprint));
  return length > 1 && length < EDGE_SIDES.length && faceOf(board, footprint, box) === null;
}

const isUpright = (edge: EdgeSide) => edge === "left" || edge === "right";

// A board's edge parts

/** By reference; of several footprints with one reference the first. */
export function footprintPlaces(board: BoardFile): Map<string, FootprintPlace> {
  const outline = boardOutline(board).box;
  const places = new Map<string, FootprintPlace>();
  for (const { reference, at, angle, side, pads } of board.footprints()) {
    if (reference === "" || places.has(reference)) continue;
    const points = pads.length > 0 ? pads.map((pad) => pad.at) : [at];
    places.set(reference, {
      at,
      rotation: angle,
      side,
      onBoard: outline && points.some((point) => boxHolds(outline, point)),
    });
  }
  return places;
}

/** KiCad's draw the card with the body, which is there only once somebody has put it in. */
export const CARD_SOCKETS = "Connector_Card:";

/** @param refs the parts to look at: all of a large board take a second */
export function edgeFacts(board: BoardFile, refs?: readonly string[]): EdgeFacts {
  const footprints = board.footprints().filter(({ reference }) => !refs || refs.includes(reference));
  const outline = outlineLoops(board);
  const areas = ruleAreas(board, footprints);
  const { box: edge } = outline;
  if (!edge) return { outline, candidates: [], holes: [], areas };

  const own = new Map<string | null, number>();
  for (const { ref } of areas) own.set(ref, (own.get(ref) ?? 0) + 1);
  const found = footprints.flatMap((footprint) => {
    const { reference: ref, libId, node } = footprint;
    const areas = own.get(ref) ?? 0;
    const part =
      edgeKind(footprint, areas, areas > 0 ? textOf(board.text, node) : "") ??
      shaftAtEdge(board, footprint) ??
      (hasFingers(footprint) ? { kind: "connector", why: "gold fingers" } : null);
    if (!part) return [];
    const pads = padBox(footprint);
    const box = courtyardOf(board, footprint) ?? pads;
    const padsInside = isInside(pads, edge);
    const faces = padsInside ? facesOf(board, footprint, box, pads) : EDGE_SIDES;
    const body = libId.startsWith(CARD_SOCKETS) ? [] : bodyLines(board, footprint).flatMap(({ a, b }) => [a, b]);
    const extent = boxOf([...boxCorners(box), ...body]);
    const nearest = sideOf(extent, edge).inset;
    const side = sideOf(box, edge, faces);
    const placedInset = markInset(board, footprint, side.edge) ?? side.inset;
    const over = round3(0 - insetsOf(body.length > 0 ? boxOf(body) : box, edge)[side.edge]);
    const used = { ...side, nearest, faces, placedInset, over };
    const candidate: EdgeCandidate = { ref, ...part, libId, box, extent, ...used, padsInside };
    return { footprint, candidate };
  });
  found.sort((a, b) => naturalOrder(a.candidate.ref, b.candidate.ref));

  const keepouts = copperKeepouts(board, areas);
  return {
    outline,
    candidates: found.map(({ candidate }) => candidate),
    holes: found.flatMap(({ footprint, candidate }) =>
      candidate.kind === "mount" ? (mountHole(footprint, keepouts, edge) ?? []) : [],
    ),
    areas,
  };
}

/**
 * A module whose courtyard reaches so far, in mm, past what is drawn of it, at so many sides, counts
 * its antenna's free space in.
 */
const FREE = 3;
const FREE_SIDES = 3;

/**
 * What a part takes of the board: its courtyards, but not the space in which nothing is to
 * stand round a module's antenna.
 */
export function courtyardOf(board: BoardFile, footprint: FootprintInfo): Box | null {
  const drawn = courtyards(board, [footprint]).map(({ box }) => box);
  return drawn.length === 0 ? null : withoutFreeSpace(board, footprint, boxOf(drawn.flatMap(boxCorners)));
}

/** `taken` is what a part's courtyards enclose. */
export function withoutFreeSpace(board: BoardFile, footprint: FootprintInfo, taken: Box): Box {
  const body = bodyLines(board, footprint, ["Fab", "SilkS"]).flatMap(({ a, b }) => [a, b]);
  if (body.length === 0) return taken;
  const part = boxOf([...body, ...boxCorners(padBox(footprint))]);
  const free = Object.values(insetsOf(part, taken)).filter((by) => by > FREE);
  return free.length >= FREE_SIDES ? part : taken;
}

/** The areas that keep tracks, vias and pour off every copper layer. */
function copperKeepouts(board: BoardFile, areas: readonly RuleArea[]): RuleArea[] {
  const copper = copperLayers(board.layers.copper);
  return areas.filter(({ no, layers, points }) => {
    const covered = expandLayers(layers);
    return no.tracks && no.vias && no.pour && points.length >= 3 && copper.every((layer) => covered.includes(layer));
  });
}

const SAME_DRILL = 0.15;

function mountHole(footprint: FootprintInfo, keepouts: readonly RuleArea[], outline: Box): MountHole | null {
  const [hole] = holes([footprint]).sort((a, b) => b.drill - a.drill);
  if (!hole) return null;
  const { at, drill } = hole;
  const size = (Object.keys(DRILLS) as Screw[]).find((screw) => Math.abs(DRILLS[screw] - drill) <= SAME_DRILL + 1e-9);
  const kept = keepouts
    .filter(({ points }) => insidePolygon(at, points))
    .map(({ points }) =>
      Math.min(...points.map((point, i) => segmentDistance(at, point, points[(i + 1) % points.length]!))),
    );
  const insets = [at[0] - outline.x1, outline.x2 - at[0], at[1] - outline.y1, outline.y2 - at[1]];
  return {
    ref: footprint.reference,
    at,
    drill,
    size: size ?? null,
    keepout: kept.length > 0 ? round3(Math.max(...kept)) : null,
    inset: round3(Math.min(...insets)),
  };
}

/** The parts that stood at an edge before the outline was drawn anew, and how far from one they are now. */
export function leftByOutline(before: BoardFile, now: BoardFile): { ref: string; by: number }[] {
  const atEdge = edgeFacts(before).candidates.filter((was) => standsAtEdge(was) && was.kind !== "mount");
  const refs = atEdge.map(({ ref }) => ref);
  const candidates = refs.length > 0 ? edgeFacts(now, refs).candidates : [];
  return atEdge.flatMap((was) => {
    const part = candidates.find(({ ref }) => ref === was.ref);
    const by = part ? round3(part.inset - was.inset) : 0;
    return by > ROUGHNESS ? { ref: was.ref, by } : [];
  });
}

/** In mm: less is the drawing's own roughness. */
export const ROUGHNESS = 0.05;

/**
 * What reaches over each side, the farthest first; sides that nothing passes are left out. Round a mounting hole it is
 * the room of a screw's head that does, not a part.
 */
export function overhangs(
  candidates: readonly EdgeCandidate[],
): { edge: EdgeSide; parts: { ref: string; by: number }[] }[] {
  return EDGE_SIDES.flatMap((edge) => {
    const parts = candidates
      .filter(
        ({ kind, ...part }) => part.edge === edge && part.over >= ROUGHNESS && kind !== "excluded" && kind !== "mount",
      )
      .map(({ ref, over }) => ({ ref, by: over }))
      .sort((a, b) => b.by - a.by || naturalOrder(a.ref, b.ref));
    return parts.length > 0 ? { edge, parts } : [];
  });
}

// Putting a part at a side

const MARK_LAYERS = ["Dwgs.User", "Cmts.User"];
const LEAST_MARK = 0.5;
const WRITTEN_ON = 0.1;
/** How far a mark may lean and still lie along a side: those that footprints draw themselves are not quite straight. */
const STRAIGHT = 0.02;

interface Mark {
  a: Point;
  b: Point;
  /** Round the notch or tongue that the footprint draws there. */
  cut: readonly { a: Point; b: Point }[];
}

/** The line by which some of KiCad's footprints show where the board ends, on the board. */
function edgeMark(board: BoardFile, footprint: FootprintInfo): Mark | null {
  const layerName = (written: string) => board.layer(written);
  const texts = childrenOf(glance(footprint.node), "fp_text").map((text) => glance(text));
  for (const layer of MARK_LAYERS) {
    const text = texts.find(
      (item) => layerName(itemLayer(item)) === layer && /\b(?:pcb|board)\s*edge\b/i.test(atomsOf(item)[1] ?? ""),
    );
    if (!text) continue;
    const at = onBoard(footprint.at, footprint.angle, xy(child(text, "at")));
    const lineAt = (chords: readonly Chord[]) =>
      greatest(
        chords.filter(({ a, b, arc }) => !arc && distance(a, b) > LEAST_MARK),
        ({ a, b }) => -segmentDistance(at, a, b),
      );
    // Many USB sockets draw the line with their body, and write on it.
    const onBody = lineAt(bodyLines(board, footprint));
    const isWrittenOn = onBody && segmentDistance(at, onBody.a, onBody.b) < WRITTEN_ON;
    const line = lineAt(footprintChords(footprint, new Set([layer]), layerName)) ?? (isWrittenOn ? onBody : undefined);
    if (line) return { a: line.a, b: line.b, cut: [] };
  }
  return ownEdge(board, footprint) ?? clampedEdge(board, footprint);
}

/** A connector that is pushed onto the board's edge, which its face then lies against. */
const CLAMPED = /EdgeMount/i;
/** How far beyond the pads' ends that face may be drawn, in mm. */
const FACE = 1;

/** Where such a connector marks no edge, it ends at that face, or at its pads' ends, and its body goes on. */
function clampedEdge(board: BoardFile, footprint: FootprintInfo): Mark | null {
  const body = CLAMPED.test(footprint.libId) && footprint.angle % 90 === 0 && courtyardOf(board, footprint);
  if (!body) return null;
  const pads = padBox(footprint);
  const reach = insetsOf(pads, body);
  const side = greatest(EDGE_SIDES, (each) => reach[each])!;
  if (reach[side] < LONG_BODY) return null;
  const [across, along] = isUpright(side) ? ([0, 1] as const) : ([1, 0] as const);
  const breadth = isUpright(side) ? pads.y2 - pads.y1 : pads.x2 - pads.x1;
  const beyond = bodyLines(board, footprint).flatMap(({ a, b }) => {
    const isFace = Math.abs(a[across] - b[across]) < STRAIGHT && Math.abs(a[along] - b[along]) > breadth / 2;
    const by = -insetsOf(boxOf([a, b]), pads)[side];
    return isFace && by > -STRAIGHT && by < FACE ? by : [];
  });
  const line = grow(pads, beyond.length > 0 ? Math.min(...beyond) : 0)[SIDES[side]];
  const { x1, y1, x2, y2 } = isUpright(side) ? { ...pads, x1: line, x2: line } : { ...pads, y1: line, y2: line };
  return { a: [x1, y1], b: [x2, y2], cut: [] };
}

/** How far the edge that such a connector is made for lies from the board's; null for other parts. */
export function offClampedEdge(board: BoardFile, ref: string): number | null {
  const footprint = board.footprint(ref);
  const mark = footprint && CLAMPED.test(footprint.libId) ? edgeMark(board, footprint) : null;
  const { chords } = mark ? outlineFor(board, ref) : { chords: [] };
  if (!mark || chords.length === 0) return null;
  const middle: Point = [(mark.a[0] + mark.b[0]) / 2, (mark.a[1] + mark.b[1]) / 2];
  return Math.min(...chords.map(({ a, b }) => segmentDistance(middle, a, b)));
}

/**
 * How far the board's edge may lie inside the line that a part marks for it, in mm: more cuts into the part's place.
 */
const INSIDE_MARK = 0.1;

/** How far the middle of a castellated pad's hole may lie from the board's edge, in mm. */
const IN_HALF = 0.05;

/** The holes that the outline cuts, each with the piece that does. */
function cutHoles(board: BoardFile, footprints: readonly FootprintInfo[]): (PadHole & { edge: Chord })[] {
  const { chords } = boardOutline(board);
  return holes(footprints).flatMap((hole) => {
    const edge = chords.find(({ a, b }) => segmentDistance(hole.at, a, b) < hole.drill / 2);
    return edge ? { ...hole, edge } : [];
  });
}

export const isMount = (footprint: FootprintInfo): boolean => edgeKind(footprint, 0)?.kind === "mount";

/**
 * Castellated pads: plated holes of which the board keeps half. A part that has them has most of its pins there; a
 * socket with one row of its legs on the edge only stands too far out.
 */
export function halfHoles(board: BoardFile, footprints: readonly FootprintInfo[]) {
  const pins = (found: readonly PadHole[]) => unique(found.map(({ pad }) => pad)).length;
  const parts = footprints.filter((one) => !isMount(one));
  const cut = groupBy(
    cutHoles(board, parts).filter(({ plated }) => plated),
    ({ ref }) => ref,
  );
  const drilled = groupBy(
    holes(parts.filter(({ reference }) => cut.has(reference))).filter(({ plated }) => plated),
    ({ ref }) => ref,
  );
  return [...cut].flatMap(([ref, found]) => (pins(found) * 2 > pins(drilled.get(ref)!) ? found : []));
}

/** The mounting holes that the outline cuts, by their references. */
export const cutMounts = (board: BoardFile, footprints: readonly FootprintInfo[]): string[] =>
  unique(cutHoles(board, footprints.filter(isMount)).map(({ ref }) => ref));

const isParallel = (one: Chord, other: Chord): boolean => {
  const [[u, v], [x, y]] = [one, other].map(({ a, b }): Point => [b[0] - a[0], b[1] - a[1]]) as [Point, Point];
  return Math.abs(u * y - v * x) < 0.01 * Math.hypot(u, v) * Math.hypot(x, y);
};

/**
 * Tells of a part's pads, by their places, whether one is too near to the board's edge only because it is
 * made for that: the edge cuts a row of holes in half, or runs where the part marks it, or beyond, and no
 * other is within `clearance` of the pad. One hole alone, or holes cut beside their middles, are those of a
 * part that stands too far out.
 */
export function padsOfEdge(board: BoardFile, ref: string): (at: Readonly<Point>, clearance: number) => boolean {
  const footprint = board.footprint(ref);
  if (!footprint) return () => false;
  const cut = halfHoles(board, [footprint]).filter(({ at, edge }) => segmentDistance(at, edge.a, edge.b) < IN_HALF);
  // With two pads it is a lead part that somebody has moved onto the edge.
  const halves = cut.length > 1 && footprint.pads.length > 2 ? cut : [];
  const inner = insideOwnEdge(board, footprint);
  const lists = childrenOf(glance(footprint.node), "pad");
  return (at, clearance) => {
    const index = footprint.pads.findIndex((pad) => distance(pad.at, at) < 0.001);
    const half = halves.find((hole) => distance(hole.at, at) < 0.001);
    const others = half ? boardOutline(board).chords.filter((chord) => !isParallel(chord, half.edge)) : inner;
    if (index < 0 || !others) return false;
    const copper = padShape(footprint, lists[index]!);
    return others.every((chord) => segmentShape(chord.a, chord.b, copper) >= clearance);
  };
}

/** What of the outline runs further in than a part marks the board's edge; null where it marks none. */
function insideOwnEdge(board: BoardFile, footprint: FootprintInfo): Chord[] | null {
  const mark = edgeMark(board, footprint);
  if (!mark) return null;
  const { a, b } = mark;
  const length = distance(a, b);
  const across = ([x, y]: Point) => ((x - a[0]) * (b[1] - a[1]) - (y - a[1]) * (b[0] - a[0])) / length;
  const outwards = across(centreOf(padBox(footprint))) > 0 ? -1 : 1;
  const isBeyond = (point: Point) => outwards * across(point) > -INSIDE_MARK;
  return outlineFor(board, footprint.reference).chords.filter((chord) => !isBeyond(chord.a) || !isBeyond(chord.b));
}

/**
 * Where the edge that a footprint draws itself leaves the board's side and comes back to it, past a notch or a tongue.
 */
function ownEdge(board: BoardFile, footprint: FootprintInfo): Mark | null {
  const ends = looseEnds(board, footprint);
  const farthest = (from: Point | undefined) => from && greatest(ends, (end) => distance(from, end));
  const a = farthest(ends[0]);
  const b = farthest(a);
  if (!a || !b || ends.some((end) => segmentDistance(end, a, b) > STRAIGHT)) return null;
  const drawn = footprintChords(footprint, new Set(["Edge.Cuts"]), (name) => board.layer(name));
  return { a, b, cut: ends.length === 2 ? [...drawn, { a, b }] : [] };
}

/** A potentiometer whose shaft leaves the board is operated as a switch is; a trimmer is not. */
const shaftAtEdge = (board: BoardFile, footprint: FootprintInfo): EdgePart | null =>
  /^(?:Potentiometer|Rotary_Encoder)/.test(footprint.libId) && edgeMark(board, footprint)
    ? { kind: "switch", why: "its footprint marks the board's edge" }
    : null;

/** Whether its footprint says that a part is made to stand at the board's edge, whatever it is. */
export const isForEdge = (board: BoardFile, footprint: FootprintInfo): boolean =>
  /right_?angle|edge/i.test(footprint.libId) || hasFingers(footprint) || edgeMark(board, footprint) !== null;

export interface Tab extends SidePosition {
  /** The room on it that the fingers take. */
  box: Box;
}

/** The tab of the outline that a card's gold fingers go on: of those that are long enough the shortest. */
export function tabFor(board: BoardFile, footprint: FootprintInfo): Tab | null {
  if (!hasFingers(footprint)) return null;
  const others = board.footprints().filter(({ reference }) => reference !== footprint.reference);
  const { box, chords } = boardOutline(board, others);
  if (!box) return null;
  const taken = courtyardOf(board, footprint) ?? padBox(footprint);
  const [deep, long] = [taken.x2 - taken.x1, taken.y2 - taken.y1].sort((a, b) => a - b) as [number, number];
  const tabs = EDGE_SIDES.flatMap((edge) => {
    const isAt = (point: Point) => Math.abs(insetsOf(boxOf([point]), box)[edge]) < STRAIGHT;
    const ends = chords.flatMap(({ a, b }) => (isAt(a) && isAt(b) ? [a, b] : []));
    if (ends.length === 0) return [];
    const axis = isUpright(edge) ? 1 : 0;
    const [from, to] = [Math.min(...ends.map((end) => end[axis])), Math.max(...ends.map((end) => end[axis]))];
    const [start, end] = axis === 1 ? [box.y1, box.y2] : [box.x1, box.x2];
    const isTab = from > start + deep / 2 || to < end - deep / 2;
    return isTab && to - from > long - deep / 2 ? { edge, from, to, start } : [];
  });
  const tab = greatest(tabs, ({ from, to }) => from - to);
  if (!tab) return null;
  const { edge, from, to, start } = tab;
  const across = isUpright(edge) ? { y1: from, y2: to } : { x1: from, x2: to };
  const inwards = {
    top: { y2: box.y1 + deep },
    bottom: { y1: box.y2 - deep },
    left: { x2: box.x1 + deep },
    right: { x1: box.x2 - deep },
  }[edge];
  return { edge, inset: 0, along: round3((from + to) / 2 - start), box: { ...box, ...across, ...inwards } };
}

/** How a part's mark lies to a side at an angle, and how many of the part's pads are then off the board. */
function markAt({ at, angle, pads }: FootprintInfo, { a, b, cut }: Mark, edge: EdgeSide, turned: number) {
  const outward = edge === "top" || edge === "left" ? -1 : 1;
  const reach = (point: Point) => outward * turn(offset(at, point), turned - angle)[isUpright(edge) ? 0 : 1];
  const isOff = (point: Point) => reach(point) > reach(a) + STRAIGHT !== isWithin(point, cut);
  return {
    facing: outward * reach(a),
    isAlong: Math.abs(reach(a) - reach(b)) <= STRAIGHT,
    off: pads.filter((pad) => isOff(pad.at)).length,
  };
}

/** How far inside a side a part's mark lies; null where it has none, or it doesn't lie along that side. */
function markInset(board: BoardFile, footprint: FootprintInfo, edge: EdgeSide): number | null {
  const mark = edgeMark(board, footprint);
  const outline = mark && outlineFor(board, footprint.reference).box;
  if (!outline || !markAt(footprint, mark, edge, footprint.angle).isAlong) return null;
  return round3(insetsOf(boxOf([mark.a]), outline)[edge]);
}

/** The angle at which a part's mark lies along a side with the most pads on the board; of equally good ones its own. */
function angleByMark(footprint: FootprintInfo, mark: Mark, edge: EdgeSide): number | undefined {
  const angles = [0, 90, 180, 270].map((more) => (footprint.angle + more + 360) % 360);
  const fitting = angles.filter((angle) => markAt(footprint, mark, edge, angle).isAlong);
  return greatest(fitting, (angle) => -markAt(footprint, mark, edge, angle).off);
}

/**
 * Where a part's mark lies across a side. Throws a sentence when it doesn't lie along it, or
 * with all pads off the board.
 */
function facingMark(footprint: FootprintInfo, mark: Mark, edge: EdgeSide, angle: number): number {
  const { reference: ref, pads } = footprint;
  const { facing, isAlong, off } = markAt(footprint, mark, edge, angle);
  const better = angleByMark(footprint, mark, edge);
  const advice = better === undefined ? "" : ` Its pads lie on the board at ${better}°.`;
  if (!isAlong)
    throw new Error(
      `${ref}’s PCB Edge mark runs across the ${edge} edge at ${angle}°; turn it a quarter (rotation) so the mark lies along the edge.${advice}`,
    );
  if (pads.length > 0 && off === pads.length)
    throw new Error(`At ${angle}° ${ref} faces the board, with its pads beyond the ${edge} edge.${advice}`);
  return facing;
}

/** A tongue that a part draws itself is no side for it to stand at. */
const outlineFor = (board: BoardFile, ref: string) =>
  boardOutline(
    board,
    board.footprints().filter(({ reference }) => reference !== ref),
  );

/** How much farther in a part is set where a corner of the board is rounded, in mm, and in which steps. */
const PAST_CORNER = 2;
const STEP = 0.05;
const INWARDS: Readonly<Record<EdgeSide, Point>> = { top: [0, 1], bottom: [0, -1], left: [1, 0], right: [-1, 0] };

/** What a mark on the silkscreen keeps from the board's edge, in mm. */
const PRINT_GAP = 0.05;
/**
 * A mark of its first pin may reach so far over a part's courtyard, in mm. What reaches
 * farther draws a plug off the board.
 */
const MARK = 0.5;

export interface ClearInset {
  inset: number;
  /** What needs more than was asked for. */
  needs: "copper" | "print" | null;
}

/**
 * How far inside a side a part goes: as asked, or as far as its copper needs to keep its distance from the board's
 * edge, and its print not to be cut. What is to overhang, or is made for the edge, may have both there. KiCad 9 and 10
 * ask no distance of bare holes. Throws as `edgePlacement` does.
 */
export function clearInset(
  board: BoardFile,
  place: SidePosition & { ref: string; rotation?: number },
  clearance: number,
): ClearInset {
  const { ref, edge, inset } = place;
  const footprint = board.footprint(ref);
  if (!footprint || inset < 0 || isForEdge(board, footprint)) return { inset, needs: null };
  const { at, rotation } = edgePlacement(board, place);
  const moved = (point: Readonly<Point>): Point => {
    const [x, y] = turn(offset(footprint.at, point), rotation - footprint.angle);
    return [at[0] + x, at[1] + y];
  };
  const outline = outlineFor(board, ref);
  const chords = joinLooseEnds(outline.chords);
  /** How much farther in some of its shapes have it go, which lack so much at the side itself. */
  const more = (all: readonly CopperShape[], gap: number, isOwn = (_lacking: number) => true) => {
    const shapes = all.map(({ parts }) => ({
      parts: parts.map(({ pts, radius }) => ({ pts: pts.map(moved), radius })),
    }));
    if (shapes.length === 0) return 0;
    const lacking = gap - insetsOf(boxOf(shapes.flatMap((shape) => boxCorners(boxOfShape(shape)))), outline.box!)[edge];
    const least = lacking > 1e-6 ? atLeast(lacking, 3) : 0;
    return isOwn(lacking) ? pastCorner(shapes, chords, edge, gap, least) : 0;
  };
  const copper = obstacles(board).list.flatMap((item) =>
    item.ref === ref && ["pad", "drawing"].includes(item.kind) && !item.unplated ? item.shape : [],
  );
  const print = drawingsOn(board, footprint, ["F.SilkS", "B.SilkS"]).flatMap(({ kind, shape }) =>
    kind === "shape" ? shape : [],
  );
  const byCopper = more(copper, clearance);
  const byPrint = more(print, PRINT_GAP, (lacking) => lacking > 0 && lacking < MARK);
  const needs = byPrint > byCopper ? "print" : byCopper > 0 ? "copper" : null;
  return { inset: round3(inset + Math.max(byCopper, byPrint)), needs };
}

/**
 * How far copper goes inwards from a side until the whole outline is clear of it: `least`, or
 * more where a corner is cut off.
 */
function pastCorner(
  copper: readonly CopperShape[],
  outline: readonly Pick<Chord, "a" | "b">[],
  edge: EdgeSide,
  clearance: number,
  least: number,
): number {
  const [dx, dy] = INWARDS[edge];
  const isClear = (by: number) => {
    // The outline is moved the other way, as it has fewer points.
    const off = ([x, y]: Readonly<Point>): Point => [x - by * dx, y - by * dy];
    const around = outline.map(({ a, b }) => ({ a: off(a), b: off(b) }));
    return copper.every(
      (shape) =>
        isWithin(shape.parts[0]!.pts[0]!, around) &&
        around.every(({ a, b }) => segmentShape(a, b, shape) >= clearance - 1e-6),
    );
  };
  const tries = Array.from({ length: PAST_CORNER / STEP + 1 }, (_, i) => least + i * STEP);
  // What is too near to another side stays so wherever it goes from this one.
  return tries.find(isClear) ?? least;
}

/**
 * Where a part goes so that its courtyard, or its own mark of the board's edge, lies `inset` inside a side and its
 * centre `along` from the side's start. Throws a sentence when it can't be placed so.
 */
export function edgePlacement(
  board: BoardFile,
  { ref, edge, along, inset, rotation }: SidePosition & { ref: string; rotation?: number },
): { at: Point; rotation: number } {
  const footprint = board.footprint(ref);
  if (!footprint) throw new Error(`No footprint ${ref} on the board.`);
  const outline = outlineFor(board, ref).box;
  if (!outline) throw new Error("The board has no outline yet; draw it first (pcb_edit outline).");
  const box = courtyardOf(board, footprint);
  if (!box || isEmptyBox(box)) throw new Error(`${ref} has no courtyard; place it with place {at, rotation} instead.`);

  const mark = edgeMark(board, footprint);
  const own = mark ? angleByMark(footprint, mark, edge) : angleFor(board, footprint, box, edge);
  const angle = rotation ?? own ?? footprint.angle;
  const part = boxOf(boxCorners(box).map((corner) => turn(offset(footprint.at, corner), angle - footprint.angle)));
  const upright = isUpright(edge);
  const length = round3(upright ? outline.y2 - outline.y1 : outline.x2 - outline.x1);
  if (along < 0 || along > length)
    throw new Error(`along ${along} would put ${ref} beside the board: its ${edge} edge is ${length} mm long.`);

  /** What lies on the line `inset` inside the side: the facing edge of the courtyard, or the mark. */
  const facing = mark
    ? facingMark(footprint, mark, edge, angle)
    : { top: part.y1, bottom: part.y2, left: part.x1, right: part.x2 }[edge];
  const line = {
    top: outline.y1 + inset,
    bottom: outline.y2 - inset,
    left: outline.x1 + inset,
    right: outline.x2 - inset,
  }[edge];
  const at: Point = upright
    ? [line - facing, outline.y1 + along - (part.y1 + part.y2) / 2]
    : [outline.x1 + along - (part.x1 + part.x2) / 2, line - facing];
  return { at: [round3(at[0]), round3(at[1])], rotation: angle };
}
