// Cuts the model of an antenna out of a board: its copper, the board and its ground round it, the whole stack, one port
// at its feed pad, and air that absorbs. An antenna is a footprint or the tracks of a net. With the parts of its
// matching network left out, the model is the antenna as that network sees it.

import { areaOf, type Box, boxCorners, boxesMeet, centreOf, commonBox, grow } from "@gavrovesk/protocol/box";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { noAntennaText } from "@gavrovesk/protocol/sim";
import {
  type BoardFile,
  type CopperShape,
  copperLayers,
  type FootprintInfo,
  type PadInfo,
  padShape,
} from "../board.js";
import { child, childrenOf, firstOf, glance, textOf } from "../cst.js";
import { boxOf, ruleAreas } from "../geometry.js";
import { looseTracks, netCopper } from "../netpath.js";
import { clipPolygon, pointIn, type Ring, ringBox, signedArea, strokeRing } from "../polyclip.js";
import { arcPoints, type CopperItem, copperItems, openEnds } from "../route/copper.js";
import { type BoardPad, copperOn, padsOf } from "../route/pads.js";
import { boxHolds, fillHolds } from "../spatial.js";
import { type ZoneInfo, zones } from "../zones.js";
import { clearanceNote, crossedOut } from "./crossed.js";
import { ALWAYS_LEFT, FAR_TOLERANCE, simplifiedNote } from "./feed.js";
import {
  Axes,
  barrel,
  heightsOf,
  modelledBoard,
  nearestFrom,
  regionRound,
  roundedBox,
  roundedLayer,
  roundedPly,
  SAME_Z,
  type StackPly,
  viaBarrels,
} from "./frame.js";
import {
  antennaMesh,
  CUT_OUTS,
  EM_ANTENNA_MESH,
  EM_SCHEMA,
  type EmAntennaModel,
  type EmBand,
  type EmLayer,
  type EmMesh,
  EmModelError,
  type EmPly,
  type EmShape,
  fmt,
  type Left,
  leftText,
  quarterWave,
  r6,
} from "./model.js";
import { plateBeyond } from "./plate.js";
import { groundBeside, outerEdge, type PadEdge, portAt, portJoints, wallUnder, wayUnder } from "./port.js";
import {
  type CopperSource,
  coveredCells,
  drawnCopper,
  inShape,
  padRings,
  pointCount,
  polyArea,
  regionCopper,
  ringGap,
  shapeGap,
} from "./region.js";

export interface EmAntennaSpec {
  /** The antenna's reference, or the net that its tracks are on: one of the two. */
  footprint?: string;
  net?: string;
  /** The feed pad's name. With parts left out, the matching network's pad on the antenna's side. */
  feed?: string;
  /**
   * How far round the antenna the board's copper is drawn in detail, and how much air there is round the board, in mm.
   */
  margin?: number;
  clearance?: number;
  tolerance?: number;
  /** What other copper keeps out of round a footprint's antenna; else what its drawing crosses out. */
  free?: Box;
  /** Matching parts to leave out, open. */
  omit?: readonly string[];
  /** By how much to lengthen the open arm, in mm. */
  arm?: number;
  stack: readonly StackPly[];
  ground(net: string): boolean;
  ohms?: number;
  mesh?: Partial<EmMesh>;
  band: Omit<EmBand, "points"> & { points?: number };
  /** In Hz. */
  farfield?: number;
}

/** The track that ends in an antenna's open end. */
export interface EmArm {
  item: CopperItem;
  base: Point;
  /** With the change. */
  tip: Point;
  /** From the base to the tip. */
  along: Point;
  length: number;
  width: number;
  changed: number;
  /** Without the change. */
  board: { tip: Point; length: number };
}

interface AntennaRing {
  ring: Ring;
  layer: string;
  /** "track", a pad's name, "drawing" or "zone". */
  source: string;
}

interface Match {
  omit: string[];
  port: string;
  net: string;
  dropped: string[];
}

export function emAntennaModel(board: BoardFile, spec: EmAntennaSpec): EmAntennaModel {
  const { ohms = 50 } = spec;
  const label = spec.footprint ?? spec.net;
  if (label === undefined || (spec.footprint !== undefined && spec.net !== undefined))
    throw new EmModelError("Name the antenna: its footprint, or the net its tracks are on.");
  const quarter = quarterWave(spec.band.start);
  const { margin = EM_DETAIL, clearance = quarter } = spec;
  if (spec.footprint !== undefined) needFootprint(board, spec.footprint);
  const match = matchOf(board, spec);
  const members = membersOf(board, spec, match);
  refuseBodies(board, spec, members);
  const { pads, arm, isGround } = members;
  const all = copperLayers(board.layers.copper);
  const rings = antennaRings(board, spec, members);
  if (rings.length === 0) throw new EmModelError(`${label} has no copper on the board.`);
  const extent = boxOf(rings.flatMap(({ ring }) => ring));
  const width = widthOf(rings);
  const tolerance = spec.tolerance ?? Math.max(LEAST_TOLERANCE, width * ROUNDNESS);
  const antennaLayers = new Set(rings.map(({ layer }) => layer));

  // The feed pad, and the board round the antenna
  const offGround = pads.filter((pad) => !isGround(pad.net) && !isShorted(board, pad, spec));
  const feedName = spec.feed ?? onlyFeed(board, spec, label, offGround);
  const feed = findPad(board, feedName);
  if (feed === null) throw new EmModelError(`There is no pad ${feedName} on the board.`);
  const feedNet = feed.pad.net ?? null;
  if (match === null && !pads.some(({ net }) => net === feedNet)) {
    const own = [...new Set(offGround.map(nameOf))].join(", ");
    throw new EmModelError(`${feed.name} is on ${feedNet ?? "no net"}, which is not the antenna's: name ${own}.`);
  }
  const feedLayers = copperOn(board, feed.pad.layers);
  const feedLayer = feedLayers.find((layer) => antennaLayers.has(layer)) ?? feedLayers[0];
  if (feedLayer === undefined) throw new EmModelError(`${feed.name} is on no copper layer.`);
  const reach = Math.max(REACH * quarter, margin);
  const region = regionRound(extent, reach);
  const { part: modelled, outline, hasCutOuts } = modelledBoard(board, region, feed.pad.at);
  if (modelled === undefined) throw new EmModelError(`${label} is outside the board outline.`);
  const isCut = outline !== null && Math.abs(Math.abs(signedArea(modelled)) - Math.abs(signedArea(outline))) > 0.001;

  // Copper. What feeds a footprint's own pad would hang on the port as an open stub: the port stands in for it.
  const line = match === null && spec.footprint === feed.fp.reference ? (feed.pad.net ?? null) : null;
  const isLine = (net: string | null) => net !== null && net === line;
  const items = members.items.filter(({ net }) => !isLine(net));
  const turnedOver = all.length > 1 && [...antennaLayers].every((layer) => layer === "B.Cu");
  const heights = heightsOf(board, spec.stack, turnedOver);
  const near = grow(extent, EM_ANTENNA_MESH.near);
  const coarser = Math.max(tolerance, FAR_TOLERANCE);
  const copperIn = (box: Box) =>
    regionCopper(board, {
      region: box,
      layers: new Set(all),
      all,
      tolerance: (point) => (boxHolds(near, point) ? tolerance : coarser),
      items,
      zones: members.zones.filter(({ net }) => !isLine(net)),
      role: (source) => (members.isOwn(source) ? "signal" : isGround(source.net) ? "ground" : "other"),
      track: members.redrawn,
      skipPad: (ref, number, net) => members.isPassedOver(ref, number, net) || (isLine(net) && ref !== spec.footprint),
      skipFootprint: members.isOmitted,
    });
  const cut = copperIn(region);

  // The port
  const copperAtFeed = rings.filter(({ layer }) => layer === feedLayer);
  const feeding = members.items.filter(
    ({ kind, net, layers }) => kind !== "via" && isLine(net) && layers[0] === feedLayer,
  );
  const { edge, foot } = fedEdge(feed, leavesPad(feed, copperAtFeed) ?? centreOf(extent), feeding);
  const from = heights.layers.findIndex(({ name }) => name === feedLayer);
  const below = nearestFrom(heights.layers, from).find(({ name }) =>
    cut.shapes.some((shape) => shape.role === "ground" && shape.layer === name && inShape(edge.at, shape)),
  );
  if (below === undefined) {
    const at = `its edge at ${fmt(edge.at[0])}, ${fmt(edge.at[1])}`;
    const grounds = members.zones.filter(({ net }) => isGround(net));
    throw new EmModelError(
      `No ground under ${feed.name}'s port (${at}) on another layer: ` +
        `the port runs from the feed pad down to a ground plane under it. ${wayUnder(board, grounds, feedLayer, edge.at)}.`,
    );
  }
  const grounds = cut.shapes.filter(({ role }) => role === "ground");
  const isOnBoth = (point: Point) =>
    [feedLayer, below.name].every((name) => grounds.some((shape) => shape.layer === name && inShape(point, shape)));
  const beside = groundBeside(edge, isOnBoth);

  // What is drawn: the copper near the antenna, and the rest of the board as one plate
  const least = quarterWave(spec.band.stop) * SMALL;
  const others = cut.shapes.filter(({ role }) => role !== "signal");
  const { plates, seam, detail } = plateBeyond(grow(extent, margin), others, ringBox(modelled), below.name, 3 * least);
  // Cut off before it is thinned: a pour's outline far away decides which of its corners are kept here.
  const { shapes: detailed } = copperIn(commonBox(region, detail));
  const drawn = new Set(detailed.map(({ layer }) => layer));
  const layers = heights.layers.filter(({ name }) => drawn.has(name)).map(roundedLayer);
  const plies = merged(heights.plies.map(roundedPly), layers);
  const [zTop, zBottom] = [Math.max(0, plies[0]?.top ?? 0), Math.min(0, plies[plies.length - 1]?.bottom ?? 0)];
  const axes = new Axes(region);
  const holes = [...viaBarrels(items), ...cut.holesAt];
  const added = [...portJoints(feed.name, beside, [feedLayer, below.name], holes), ...seam];
  const barrels = [...holes, ...added].flatMap((hole) => {
    if (!pointIn(hole.at, modelled) || !boxHolds(detail, hole.at)) return [];
    const isGrounded = isGround(hole.net) || added.includes(hole);
    // A footprint's antenna may wind through the board.
    const isOwn =
      hole.net === null ? hole.source.startsWith(`${spec.footprint}.`) && !isGrounded : hole.net === members.net;
    const role = isOwn ? "signal" : isGrounded ? "ground" : "other";
    if (role === "other" && !boxHolds(near, hole.at)) return [];
    return barrel(hole, heights.layers, [zTop, zBottom], role, axes) ?? [];
  });

  // What to know of it
  const keepout = keepoutIn(extent, all, detailed);
  const notes: string[] = [];
  if (plies.length < heights.plies.length) {
    const counts = `${plies.length} of ${heights.plies.length}`;
    notes.push(`Plies with no copper between them in the region are modeled as one: ${counts}`);
  }
  const own = spec.footprint === undefined ? null : board.footprint(spec.footprint);
  const free = spec.free ? boxCorners(spec.free) : own && crossedOut(board, own);
  const outlines = rings.map(({ ring }) => ring);
  notes.push(own && free ? clearanceNote(own.reference, free, outlines, others) : keepoutNote(extent, keepout));
  const copper = [...withoutSmall(detailed, near, least), ...plates].flatMap(axes.shapes);
  const vertices = copper.reduce((sum, shape) => sum + pointCount(shape), 0);
  if (vertices < cut.before)
    notes.push(
      `${simplifiedNote(coarser, vertices, cut.before)}, without pads and holes under ${fmt(round3(least))} mm away from the antenna`,
    );
  if (foot)
    copper.push(
      ...axes.shapes({ layer: feedLayer, net: line, role: "signal", source: feed.name, outer: foot, holes: [] }),
    );

  const parts = padsOf(board).filter(
    ({ ref, at }) => ref !== spec.footprint && !members.isOmitted(ref) && pointIn(at, modelled),
  );
  const refs = [...new Set(parts.map(({ ref }) => ref))];
  const left = leftOf(spec, match, refs, { detail: plates.length > 0 ? margin : null, board: isCut ? reach : null });
  const isFed =
    items.length < members.items.length || padsOf(board).some((p) => isLine(p.net) && p.ref !== spec.footprint);
  if (isFed) left.unshift([`The copper that feeds ${feed.name}`, `: the port stands in for ${line}`]);
  if (hasCutOuts) left.push(CUT_OUTS);

  const port = portAt(feed.name, edge, heights.layers[from]!.z, below.z, ohms, axes);
  const wall = wallUnder(port, beside);
  const { start, stop, points = 11 } = spec.band;
  const footprint = axes.ring(modelled);
  const around = grow(ringBox(footprint), clearance);
  const [upperLeft, lowerRight] = [axes.point([extent.x1, extent.y1]), axes.point([extent.x2, extent.y2])];
  return {
    schema: EM_SCHEMA,
    kind: "antenna",
    antenna: spec.footprint !== undefined ? { footprint: spec.footprint } : { net: label },
    feed: feed.name,
    origin: axes.origin,
    region: roundedBox(region),
    footprint,
    layers,
    plies,
    box: {
      x1: r6(around.x1),
      y1: r6(around.y1),
      z1: r6(zBottom - clearance),
      x2: r6(around.x2),
      y2: r6(around.y2),
      z2: r6(zTop + clearance),
      clearance: r6(clearance),
    },
    copper,
    vias: barrels,
    ports: [{ ...port, ...(wall && { wall }) }],
    extent: { x1: upperLeft[0], y1: lowerRight[1], x2: lowerRight[0], y2: upperLeft[1] },
    keepout,
    ...(match && { match }),
    arm: arm && {
      tip: axes.point(arm.tip),
      along: axes.direction(arm.along),
      length: r6(arm.length),
      width: arm.width,
      changed: arm.changed,
      reach: armReach(
        arm,
        cut.shapes.filter((_, i) => cut.from[i] !== arm.item),
        modelled,
      ),
    },
    mesh: { ...antennaMesh(stop, width), ...spec.mesh },
    band: { start, stop, points },
    farfield: { f: spec.farfield ?? (start + stop) / 2 },
    notes,
    left: left.map(leftText),
    leftOut: left.map(([short]) => short),
    stats: {
      shapes: copper.length,
      vertices,
      verticesBefore: cut.before,
      vias: barrels.length,
      area: signalArea(extent, antennaLayers, cut.shapes),
    },
  };
}

/**
 * How far round an antenna the board's copper is drawn in detail, in mm, unless somebody asks for another margin. On a
 * dense board twice as much moved the resonance by less than 0.1 MHz.
 */
export const EM_DETAIL = 6;

/** How much of a board the model holds at most round the antenna, in quarters of a wave. */
const REACH = 4;

/**
 * How far the outlines near an antenna may be off: in mm, and of its copper's width. Round
 * ends have edges by the hundred.
 */
const LEAST_TOLERANCE = 0.005;
const ROUNDNESS = 1 / 25;

/** What is smaller, in quarters of a wave, is not felt where the antenna is not near. */
const SMALL = 1 / 12;

/** Copper without the small pads of other nets and the small holes that lie outside a box. */
function withoutSmall(shapes: readonly EmShape[], near: Box, least: number): EmShape[] {
  const isFelt = (ring: Ring) => {
    const box = ringBox(ring);
    return Math.max(box.x2 - box.x1, box.y2 - box.y1) >= least || boxesMeet(box, near);
  };
  return shapes.flatMap((shape) =>
    shape.role !== "other" || isFelt(shape.outer) ? { ...shape, holes: shape.holes.filter(isFelt) } : [],
  );
}

/** How many references are listed before the rest is counted. */
const NAMED = 6;

const nameOf = ({ ref, number }: Pick<BoardPad, "ref" | "number">) => `${ref}.${number}`;

// The request

function needFootprint(board: BoardFile, ref: string): void {
  if (!board.footprint(ref)) throw new EmModelError(`There is no footprint ${ref} on the board.`);
}

/** The matching parts to leave out, and the nets that go with them. */
function matchOf(board: BoardFile, { omit = [], footprint, feed, ground }: EmAntennaSpec): Match | null {
  const refs = [...new Set(omit)];
  if (refs.length === 0) return null;
  for (const ref of refs) needFootprint(board, ref);
  if (footprint !== undefined && refs.includes(footprint))
    throw new EmModelError(`${footprint} is the antenna: it cannot be left out as a matching part.`);
  if (feed === undefined) throw new EmModelError("Name the port pad: the matching network’s antenna-side pad.");
  const port = findPad(board, feed);
  if (port === null) throw new EmModelError(`There is no pad ${feed} on the board.`);
  if (!refs.includes(port.fp.reference))
    throw new EmModelError(`${feed} is not on one of the parts left out (${refs.join(", ")}).`);
  const net = port.pad.net;
  if (net === undefined || ground(net)) {
    throw new EmModelError(
      `${feed} is on ${net ?? "no net"}: the port goes at the network's antenna-side pad, ` +
        "which is on the antenna's signal net.",
    );
  }
  const others = padsOf(board).flatMap((pad) => (refs.includes(pad.ref) && pad.net !== null ? pad.net : []));
  const dropped = [...new Set(others)].filter((other) => other !== net && !ground(other));
  return { omit: refs, port: port.name, net, dropped };
}

/**
 * What the model leaves out; `ends` is how far from the antenna the board's details and the board itself end, in mm.
 */
function leftOf(
  { footprint }: EmAntennaSpec,
  match: Match | null,
  others: string[],
  ends: { detail: number | null; board: number | null },
): Left[] {
  const left: Left[] = [];
  if (match) left.push(matchLeft(match));
  if (footprint !== undefined) left.push([`${footprint}'s body`, " (its copper is in the model)"]);
  left.push(...ALWAYS_LEFT);
  if (others.length > 0) {
    const more = others.length > NAMED ? ` and ${others.length - NAMED} more` : "";
    left.push([
      `The bodies of ${others.slice(0, NAMED).join(", ")}${more}`,
      " (their pads near the antenna are in the model)",
    ]);
  }
  if (ends.detail !== null)
    left.push([
      `The copper's gaps and layers more than ${fmt(ends.detail)} mm from the antenna`,
      ": the rest of the board is in the model as one plate of ground",
    ]);
  if (ends.board !== null) left.push([`The board more than ${fmt(ends.board)} mm from the antenna`]);
  left.push(["Anything round the board", " (enclosure, cables, battery, a hand): the board is modeled in free space"]);
  return left;
}

function matchLeft({ omit, port, dropped }: Match): Left {
  const nets = dropped.length > 0 ? `; the copper on ${dropped.join(", ")} is left out` : "";
  const why = `: the model is the antenna as the network sees it, with the port at ${port}${nets}`;
  return [`The matching parts ${omit.join(", ")}, open`, why];
}

/** What is in the model, and what of it is the antenna's own. */
interface Members {
  /** The net of an antenna drawn in tracks, or of the port that stands in for a matching network. */
  net: string | null;
  items: CopperItem[];
  zones: ZoneInfo[];
  /** The antenna's own. */
  pads: BoardPad[];
  arm: EmArm | null;
  isOwn(source: Pick<CopperSource, "ref" | "net">): boolean;
  isGround(net: string | null): boolean;
  isOmitted(ref: string): boolean;
  isPassedOver(ref: string, number: string, net: string | null): boolean;
  /** The arm's track with its change; nothing for others. */
  redrawn(item: CopperItem): Point[] | undefined;
}

function membersOf(board: BoardFile, spec: EmAntennaSpec, match: Match | null): Members {
  const net = spec.net ?? match?.net ?? null;
  const isDropped = (other: string | null) => other !== null && (match?.dropped.includes(other) ?? false);
  const isOwn: Members["isOwn"] = (source) =>
    (spec.footprint !== undefined && source.ref === spec.footprint) ||
    (source.net !== null && (source.net === net || source.net === match?.net));
  const isOmitted = (ref: string) => match?.omit.includes(ref) ?? false;
  const isPassedOver: Members["isPassedOver"] = (ref, number, other) =>
    isDropped(other) || (isOmitted(ref) && `${ref}.${number}` !== match?.port);
  const items = copperItems(board).filter((item) => !isDropped(item.net));
  const arm = armOf(board, spec, items);
  return {
    net,
    items,
    zones: zones(board).filter((zone) => !zone.keepout && !isDropped(zone.net)),
    pads: padsOf(board).filter(
      (pad) => pad.type !== "np_thru_hole" && isOwn(pad) && !isPassedOver(pad.ref, pad.number, pad.net),
    ),
    arm,
    isOwn,
    isGround: (other) => other !== null && spec.ground(other),
    isOmitted,
    isPassedOver,
    redrawn: (item) => {
      if (item !== arm?.item) return undefined;
      return distance(item.points[0]!, arm.base) <= 1e-9 ? [arm.base, arm.tip] : [arm.tip, arm.base];
    },
  };
}

function antennaRings(board: BoardFile, { footprint }: EmAntennaSpec, members: Members): AntennaRing[] {
  const isOnNet = ({ net }: { net: string | null }) => net !== null && net === members.net;
  const found: AntennaRing[] = [];
  for (const item of members.items.filter(isOnNet)) {
    if (item.kind === "via") continue;
    const line = members.redrawn(item) ?? arcPoints(item.points);
    found.push({ ring: strokeRing(line, item.width / 2, 8), layer: item.layers[0]!, source: "track" });
  }
  for (const pad of members.pads) {
    const source = nameOf(pad);
    for (const layer of pad.layers) for (const ring of padRings(pad.shape)) found.push({ ring, layer, source });
  }
  if (footprint !== undefined)
    found.push(...drawnCopper(board, board.footprint(footprint)!).map((one) => ({ ...one, source: "drawing" })));
  for (const { fills } of members.zones.filter(isOnNet))
    for (const [layer, polygons] of fills) for (const ring of polygons) found.push({ ring, layer, source: "zone" });
  return found;
}

/** How wide the copper is on the whole, without pads where it has more. */
function widthOf(rings: readonly AntennaRing[]): number {
  const drawn = rings.filter(({ source }) => ["track", "drawing", "zone"].includes(source));
  const measured = (drawn.length > 0 ? drawn : rings).map(({ ring }) => ring);
  const area = measured.reduce((sum, ring) => sum + Math.abs(signedArea(ring)), 0);
  const around = measured.flatMap((ring) => ring.map((point, i) => distance(point, ring.at(i - 1)!)));
  return (2 * area) / around.reduce((sum, edge) => sum + edge, 0);
}

/** Whether copper of this size is not far shorter than a wave. */
export const canRadiate = ({ x1, y1, x2, y2 }: Box, { start }: Pick<EmBand, "start">): boolean =>
  Math.max(x2 - x1, y2 - y1) >= quarterWave(start) / 6;

const ANTENNA_PART = /^(?:AE|ANT)\d/i;

/**
 * Refuses an antenna with nothing but pads far shorter than a wave: what radiates is the part's body,
 * which no model here holds. Such a part may also sit at the end of the named net, whose tracks then only
 * feed it unless they have an arm.
 */
function refuseBodies(board: BoardFile, spec: EmAntennaSpec, { pads, items }: Members): void {
  const { footprint, net, band } = spec;
  if (net !== undefined && hasArm(board, net, items, band)) return;
  const refs =
    footprint !== undefined ? [footprint] : pads.map(({ ref }) => ref).filter((ref) => ANTENNA_PART.test(ref));
  for (const ref of new Set(refs)) {
    if (!isOnlyPads(board, ref, pads, band)) continue;
    const part = board.footprint(ref)!;
    if (hasOwnAntenna(board, part))
      throw new EmModelError(
        `${ref} is a module that carries its antenna itself: no copper of this board is one, and there is nothing to solve. ` +
          "What counts is the free area round its antenna, which the layout checks judge.",
        "unsolvable",
      );
    const arm = armNetAt(board, ref, spec);
    if (arm !== null)
      throw new EmModelError(
        `${ref} is only pads, and the antenna is the tracks that leave it: analyze their net, ${arm}, in place of ${ref}.`,
      );
    if (part.libId.startsWith("Package_")) throw new EmModelError(noAntennaText(ref));
    const drawing = sheetOf(part);
    const match = isIc(ref)
      ? ". Its antenna is matched inside it."
      : ", and find its matching network by a measurement on the board.";
    throw new EmModelError(
      `${ref} is only pads on the board: its body radiates, and the model holds only copper, so it cannot be analyzed. ` +
        `Lay it out, with its keepout, as its maker's drawing shows${drawing && ` (${drawing})`}${match}`,
      "unsolvable",
    );
  }
}

function isOnlyPads(board: BoardFile, ref: string, pads: readonly BoardPad[], band: Pick<EmBand, "start">): boolean {
  const own = pads.filter((pad) => pad.ref === ref).flatMap(({ shape }) => padRings(shape));
  // An antenna may be drawn in many short lines.
  const drawn = drawnCopper(board, board.footprint(ref)!).flatMap(({ ring }) => ring);
  return own.length > 0 && ![...own, drawn].some((ring) => canRadiate(ringBox(ring), band));
}

/**
 * Whether a part is a radio module with an antenna of its own, by how many rule areas its
 * footprint holds and by its text.
 */
export const isAntennaModule = (libId: string, areas: number, written: string): boolean =>
  areas > 0 && (libId.startsWith("RF_Module:") || /\bantenna\b/i.test(written));

function hasOwnAntenna(board: BoardFile, part: FootprintInfo): boolean {
  const areas = ruleAreas(board, [part]).filter(({ ref }) => ref !== null).length;
  const isModule = isIc(part.reference) || part.libId.startsWith("RF_Module:");
  return isModule && isAntennaModule(part.libId, areas, textOf(board.text, part.node));
}

/**
 * Where a part is only pads, such as a test point at the foot of an antenna drawn in tracks: the net of those tracks.
 * Null for a part that is or has an antenna itself.
 */
export function armNetAt(
  board: BoardFile,
  ref: string,
  { ground, band }: Pick<EmAntennaSpec, "ground"> & { band: Pick<EmBand, "start"> },
): string | null {
  const pads = padsOf(board).filter((pad) => pad.ref === ref && pad.type !== "np_thru_hole");
  const part = board.footprint(ref)!;
  if (!isOnlyPads(board, ref, pads, band) || hasOwnAntenna(board, part)) return null;
  const items = copperItems(board);
  // A chip's supply may end in a pour.
  const fed = part.pads.flatMap(({ net, pintype }) => (net && pintype?.startsWith("power") ? net : []));
  const nets = new Set(pads.flatMap(({ net }) => (net && !ground(net) && !fed.includes(net) ? net : [])));
  return [...nets].find((net) => hasArm(board, net, items, band)) ?? null;
}

const hasArm = (board: BoardFile, net: string, items: readonly CopperItem[], band: Pick<EmBand, "start">): boolean =>
  armCopper(board, net, band, items).length > 0;

/** The tracks of a net that end in the open and are more than what somebody left over when drawing, with their vias. */
export function armCopper(
  board: BoardFile,
  net: string,
  band: Pick<EmBand, "start">,
  items: readonly CopperItem[] = copperItems(board),
): CopperItem[] {
  const copper = netCopper(board, items, net);
  return openEnds(board, net, items).flatMap((end) => {
    const loose = looseTracks(copper, end);
    const places = loose.flatMap(({ pts }) => pts);
    if (!canRadiate(boxOf(places), band)) return [];
    const vias = copper.vias.filter(({ points: [at], width }) =>
      places.some((place) => distance(place, at!) < width / 2),
    );
    return [...loose.map(({ item }) => item), ...vias];
  });
}

/** Where a part's datasheet is; KiCad's footprints name it in their description. */
export const sheetOf = ({ node, properties }: FootprintInfo): string =>
  [properties.get("Datasheet"), firstOf(glance(node), "descr")].flatMap(
    (text) => /https?:\S+/.exec(text ?? "") ?? [],
  )[0] ?? "";

/** The pad that REF.PIN names: the first of that number on the first footprint of that reference. */
export function findPad(
  board: BoardFile,
  name: string,
): { fp: FootprintInfo; pad: PadInfo; shape: CopperShape; name: string } | null {
  const dot = name.lastIndexOf(".");
  const [ref, number] = dot > 0 ? [name.slice(0, dot), name.slice(dot + 1)] : [name, ""];
  for (const fp of board.footprintsNamed(ref)) {
    const index = fp.pads.findIndex((pad) => pad.number === number);
    if (index < 0) continue;
    const list = childrenOf(glance(fp.node), "pad")[index]!;
    return { fp, pad: fp.pads[index]!, shape: padShape(fp, list), name };
  }
  return null;
}

/** Whether a net tie joins the pad to ground. An antenna may be a tie itself. */
const isShorted = (board: BoardFile, { ref }: BoardPad, { footprint, ground }: EmAntennaSpec): boolean =>
  ref !== footprint && board.footprintsNamed(ref).some((part) => isGroundTie(part, ground));

/** Whether a part is the short of an inverted F, which KiCad wants drawn as a net tie. */
export const isGroundTie = ({ node, pads }: FootprintInfo, ground: (net: string) => boolean): boolean =>
  child(glance(node), "net_tie_pad_groups") !== undefined && pads.some(({ net }) => Boolean(net) && ground(net!));

function onlyFeed(board: BoardFile, spec: EmAntennaSpec, label: string, pads: readonly BoardPad[]): string {
  // Pads without a number carry paste or stitch the antenna's layers, and several with one number are one pin.
  const numbered = pads.filter(({ number }) => number !== "");
  if (numbered.length === 0) throw new EmModelError(`${label} has no pad off ground to feed: name the feed pad.`);
  const all = new Map(numbered.map((pad) => [nameOf(pad), pad]));
  const ways = [...all].filter(([, pad]) => spec.net === undefined || !isDeadEnd(board, pad, spec));
  const [first, ...more] = ways.length > 0 ? ways : [...all];
  if (more.length === 0) return first![0];
  const told = [first!, ...more].map(([name, pad]) => {
    const far = spec.net === undefined ? null : farNet(board, pad);
    return far ? `${name} (to ${far})` : name;
  });
  throw new EmModelError(`Name the feed pad, which is the one towards the radio: ${told.join(", ")}.`);
}

/**
 * Whether no radio can be behind a pad on an antenna's net: a test point's, the antenna's own,
 * or that of a part to ground.
 */
function isDeadEnd(board: BoardFile, pad: BoardPad, { ground }: EmAntennaSpec): boolean {
  const far = farNet(board, pad);
  // A connector has a shield on ground.
  return /^(?:AE|ANT|TP)\d/i.test(pad.ref) || (far !== null && ground(far) && /^(?:C|L|R|D|FB)\d/i.test(pad.ref));
}

/** The net on the other side of a part with two pads. */
function farNet(board: BoardFile, { ref, net }: BoardPad): string | null {
  const pads = board.footprintsNamed(ref).flatMap((part) => part.pads.filter(({ number }) => number !== ""));
  return (pads.length === 2 && pads.find((pad) => pad.net !== net)?.net) || null;
}

// The arm

function armOf(board: BoardFile, spec: EmAntennaSpec, items: readonly CopperItem[]): EmArm | null {
  const { net, arm: asked } = spec;
  if (net === undefined) {
    if (asked === undefined) return null;
    throw new EmModelError("Only an antenna drawn in tracks can have its arm changed in the model.");
  }
  const open = openEnds(board, net, items);
  const [end] = open;
  if (end === undefined || open.length > 1) {
    if (asked === undefined) return null;
    throw new EmModelError(
      end === undefined
        ? `${net} has no open track end to lengthen.`
        : `${net} has ${open.length} open track ends, not one arm: the arm cannot be changed.`,
    );
  }
  const { item, base, tip } = end;
  const changed = asked ?? 0;
  const was = distance(base, tip);
  const length = was + changed;
  if (changed < 0 && length < item.width / 2)
    throw new EmModelError(`The arm's end segment is ${fmt(was)} mm: it cannot be shortened by ${fmt(-changed)} mm.`);
  const along: Point = [(tip[0] - base[0]) / was, (tip[1] - base[1]) / was];
  const moved: Point = [tip[0] + along[0] * changed, tip[1] + along[1] * changed];
  return { item, base, tip: moved, along, length, width: item.width, changed, board: { tip, length: was } };
}

const ARM_STEP = 0.01;
const ARM_STEPS = 2000;
/** What the arm's round end keeps from the board's edge and from copper on its layer. */
const TO_EDGE = 0.3;
const TO_COPPER = 0.2;

/** By how much the arm that the board has may be shortened and lengthened, in mm. */
export function armReach(
  { item, along, width, board: { tip, length } }: EmArm,
  others: readonly EmShape[],
  outline: Ring,
): { shorten: number; lengthen: number } {
  const half = width / 2;
  const near = others.map((shape) => {
    const gap = half + (shape.layer === item.layers[0] ? TO_COPPER : 0);
    return { shape, gap, box: grow(ringBox(shape.outer), gap) };
  });
  const isFree = (steps: number) => {
    const at: Point = [tip[0] + along[0] * steps * ARM_STEP, tip[1] + along[1] * steps * ARM_STEP];
    return (
      pointIn(at, outline) &&
      ringGap(at, outline) >= half + TO_EDGE &&
      near.every(({ shape, gap, box }) => !boxHolds(box, at) || shapeGap(at, shape) >= gap)
    );
  };
  let steps = 0;
  while (steps < ARM_STEPS && isFree(steps + 1)) steps++;
  const shorten = Math.floor((length - half) / ARM_STEP + 1e-9) * ARM_STEP;
  return { shorten: r6(Math.min(Math.max(shorten, 0), ARM_STEPS * ARM_STEP)), lengthen: r6(steps * ARM_STEP) };
}

// The port's side, plies and areas

/**
 * The port is as wide as the track that it stands in for: a narrower one is an inductance that the board doesn't have.
 * A track that is wider than its pad leaves its end on it, as the port's foot.
 */
function fedEdge(
  feed: NonNullable<ReturnType<typeof findPad>>,
  from: Point,
  feeding: readonly CopperItem[],
): { edge: PadEdge; foot: Ring | null } {
  const edge = outerEdge(feed, from);
  const { at, along } = edge;
  const widths = feeding.flatMap(({ points, width }) =>
    pointIn(at, strokeRing(arcPoints(points), width / 2, 8)) ? width : [],
  );
  if (widths.length === 0) return { edge, foot: null };
  const width = Math.max(...widths);
  const inward: Point = [-along[1], along[0]];
  const depth = (feed.pad.at[0] - at[0]) * inward[0] + (feed.pad.at[1] - at[1]) * inward[1];
  const corner = (side: number, deep: number): Point => [
    at[0] + (side * along[0] * width) / 2 + deep * inward[0],
    at[1] + (side * along[1] * width) / 2 + deep * inward[1],
  ];
  const foot = width > edge.width ? [corner(-1, 0), corner(1, 0), corner(1, depth), corner(-1, depth)] : null;
  return { edge: { ...edge, width }, foot };
}

/** Round the feed pad, the middle of the antenna's other copper: where it leaves the pad. */
function leavesPad({ pad, shape, name }: NonNullable<ReturnType<typeof findPad>>, rings: readonly AntennaRing[]) {
  const own = padRings(shape);
  const others = rings.filter(({ source }) => source !== name);
  const [cx, cy] = pad.at;
  const found: Point[] = [];
  for (let i = 0; i <= 40; i++) {
    for (let j = 0; j <= 40; j++) {
      const at: Point = [cx - 2 + 0.1 * i, cy - 2 + 0.1 * j];
      if (distance(at, pad.at) > 2 || own.some((ring) => pointIn(at, ring))) continue;
      if (others.some(({ ring }) => fillHolds(ring, at))) found.push(at);
    }
  }
  if (found.length === 0) return null;
  const sum = found.reduce(([x, y], at): Point => [x + at[0], y + at[1]], [0, 0]);
  return [sum[0] / found.length, sum[1] / found.length] as Point;
}

/** Joins plies of one material that no drawn copper parts. */
function merged(plies: readonly EmPly[], layers: readonly EmLayer[]): EmPly[] {
  const kept: EmPly[] = [];
  for (const ply of plies) {
    const above = kept[kept.length - 1];
    const isParted = layers.some(({ z }) => Math.abs(z - ply.top) <= SAME_Z);
    if (!above || above.er !== ply.er || above.tand !== ply.tand || isParted) kept.push({ ...ply });
    else {
      above.name = `${above.name} + ${ply.name}`;
      above.bottom = ply.bottom;
    }
  }
  return kept;
}

/** The copper within the antenna's extent that is not its own, by layer. */
function keepoutIn(extent: Box, layers: readonly string[], shapes: readonly EmShape[]): EmAntennaModel["keepout"] {
  return layers.flatMap((layer) => {
    const area = shapes
      .filter((shape) => shape.layer === layer && shape.role !== "signal")
      .flatMap((shape) => clipPolygon(shape, extent))
      .reduce((sum, part) => sum + polyArea(part), 0);
    return area > 1e-6 ? { layer, area: round3(area), share: round3(area / areaOf(extent)) } : [];
  });
}

function keepoutNote({ x1, y1, x2, y2 }: Box, keepout: EmAntennaModel["keepout"]): string {
  if (keepout.length === 0) return "No other copper inside the antenna's extent on any layer";
  const areas = keepout.map(({ layer, area, share }) => `${layer} ${fmt(area)} mm² (${Math.round(share * 100)}%)`);
  return `Other copper inside the antenna's extent (${fmt(x2 - x1)} × ${fmt(y2 - y1)} mm): ${areas.join(", ")}`;
}

const CELL = 0.05;

/** The antenna's own copper in mm²: by cells, since its shapes overlap. */
function signalArea(extent: Box, layers: ReadonlySet<string>, shapes: readonly EmShape[]): number {
  let cells = 0;
  for (const layer of layers) {
    const own = shapes.filter((shape) => shape.role === "signal" && shape.layer === layer);
    for (const column of coveredCells(extent, CELL, own)) cells += column.reduce((sum, cell) => sum + cell, 0);
  }
  return Math.round(cells * CELL * CELL * 100) / 100;
}
