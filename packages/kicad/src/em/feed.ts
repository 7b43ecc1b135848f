// Cuts the model of an RF feed out of a board: the tracks between two pads, the copper round them, the stack down to the
// ground plane next to them (or all of it), and a port at each pad.

import { type Box, boxCorners, boxesMeet } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 as r3 } from "@gavrovesk/protocol/rounding";
import { plural } from "@gavrovesk/protocol/text";
import { type BoardFile, type CopperShape, copperLayers } from "../board.js";
import { glance } from "../cst.js";
import { type NetPad, type NetPiece, type NetRoute, netRoute } from "../netpath.js";
import { pointIn, type Ring, ringBox } from "../polyclip.js";
import { copperItems } from "../route/copper.js";
import { boxOfShape, segmentShape } from "../route/distance.js";
import { padsOf } from "../route/pads.js";
import { fillHolds } from "../spatial.js";
import { isUnfilled, type ZoneInfo, zones } from "../zones.js";
import { corridorRound, ringShare, WORTH } from "./corridor.js";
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
  CUT_OUTS,
  EM_MESH,
  EM_SCHEMA,
  type EmBand,
  type EmFeedModel,
  type EmLayer,
  type EmMesh,
  type EmModel,
  EmModelError,
  type EmPort,
  type EmRole,
  type EmShape,
  emToBoard,
  fmt,
  type Left,
  leftText,
  r6,
} from "./model.js";
import { between, feedPorts, groundGap, JOINT, type PadEdge, type PortSite, SIDES, unit } from "./port.js";
import { drawings, pointCount, regionCopper, ringGap } from "./region.js";

export interface EmFeedSpec {
  net: string;
  /** The end pads' names; without them the net's main path has its own. */
  ends?: readonly [string, string];
  /** How much copper is kept round the feed, in mm. */
  margin?: number;
  /** How far simplified outlines may be off, in mm. */
  tolerance?: number;
  stack: readonly StackPly[];
  ground(net: string): boolean;
  ohms?: number;
  /** Above and below the board, in mm. */
  air?: number;
  mesh?: Partial<EmMesh>;
  band: Omit<EmBand, "points"> & { points?: number };
  /** Where the field is sampled, in Hz. */
  field?: number;
}

/** How much of the board next to the feed a ground layer must cover to stand as a floor. */
const FLOOR_SHARE = 0.97;
const SHARE_STEP = 0.2;
/**
 * How far the conducting walls and the lid stand off, in reaches of the line's field: they lower its impedance by about
 * 2%. Coplanar grounds shield a line from the walls.
 */
const WALLS = 3;
const LID = 6;
/** In mm: the least margin, that of a feed so long that more would make too large a model, and from what length on. */
const LEAST_MARGIN = 1.8;
const NARROW_MARGIN = 1;
const LONG = 25;
/** In mm: a net with so much track is modelled with all its branches; of a longer one they are cut off. */
const WHOLE = 60;
/** Where, in margins: that leaves them open, and not joined to the conducting walls. */
const CUT_OFF = 0.55;
/** A line between coplanar grounds keeps its field within so many gaps. */
const GAPS = 3;
/** The share of its length from which on a line whose field no coplanar grounds hold counts as open. Near walls take 7% off. */
const OPEN_SHARE = 1 / 3;
/** The share of its length from which on a line that has ground beside it nearer than below counts as coplanar. */
const COPLANAR_SHARE = 1 / 2;
/** In mm: the reach that `EM_MESH` was made for, and how many times coarser the mesh may be for a larger one. */
const MESH_REACH = 0.25;
const COARSEST = 3;
const FEED_STEP = 0.25;
/** How far outlines may be off, in mm, where the mesh is coarse. It closes no gap, and spares half the mesh of a full board. */
export const FAR_TOLERANCE = 0.05;
/** So far from a feed, in mm. */
const FAR = 1;
const STRETCH = 2;

export function emFeedModel(board: BoardFile, spec: EmFeedSpec): EmFeedModel {
  const { net, tolerance = 0.005, ohms = 50 } = spec;
  if (spec.ground(net)) throw new EmModelError(`${net} is a ground net: a feed carries a signal.`);
  const items = copperItems(board);
  const route = feedRoute(board, spec);
  const { path, ends } = route;
  const pathLayers = [...new Set(path.map(({ layer }) => layer))];
  const length = lengthOf(path);
  const width = path.reduce((sum, piece) => sum + piece.width * piece.length, 0) / (length || 1);

  const signalLayer = pathLayers.length === 1 ? pathLayers[0] : undefined;
  const turnedOver = signalLayer === "B.Cu" && board.layers.copper > 1;
  const heights = heightsOf(board, spec.stack, turnedOver);
  const copperZones = zones(board).filter(({ keepout }) => !keepout);
  const ground = copperZones.filter(({ net, teardrop }) => !teardrop && net !== null && spec.ground(net));
  const isCovered = (layer: string, point: Point) =>
    ground.some(({ fills }) => fills.get(layer)?.some((fill) => fillHolds(fill, point)));
  const { reach, gap, open } = fieldReach(path, heights.layers, ground, isCovered);
  const isWhole = lengthOf(route.pieces) <= WHOLE;
  const feed = feedShape(isWhole ? route : { ...route, pieces: path, pads: ends });
  const least = lengthOf(isWhole ? route.pieces : path) > LONG ? NARROW_MARGIN : LEAST_MARGIN;
  const clear = Math.max(least, r3(WALLS * open));
  const { margin = clear, air = Math.max(1.5, r3(LID * Math.max(reach, open))) } = spec;

  const region = regionRound(boxOfShape(feed), margin);
  const corridor = corridorRound(feed, region, margin);
  const walls = ringShare(corridor, region) < WORTH ? corridor : undefined;
  const own = isWhole ? (walls ?? region) : corridorRound(feed, region, CUT_OFF * margin);
  const { part: footprint, hasCutOuts } = modelledBoard(board, walls ?? region, path[path.length >> 1]!.pts[0]!);
  if (footprint === undefined) throw new EmModelError("The feed is outside the board outline.");
  const sides = walls ?? boxCorners(region);
  /** No mesher takes a barrel that a wall cuts. */
  const isClear = (at: Point, radius: number) => pointIn(at, sides) && ringGap(at, sides) > radius + JOINT;

  const notes: string[] = [];
  if (margin < clear)
    notes.push(
      `A margin of ${fmt(margin)} mm puts the model's conducting walls into the line's field, which lowers its impedance: leave the margin out`,
    );
  const unfilled = ground.filter(
    (zone) => isUnfilled(zone) && zone.outline.some((ring) => boxesMeet(ringBox(ring), region)),
  );
  if (unfilled.length > 0)
    notes.push(
      `${plural(unfilled.length, "ground zone")} without a fill counted as no copper: fill all zones in KiCad (B) and save the board`,
    );
  let floor: EmLayer | null = null;
  let percent = 0;
  const [first, reference] = heights.layers;
  if (signalLayer !== undefined && reference && first!.name === signalLayer) {
    const covered = (point: Point) => isCovered(reference.name, point);
    const near = WALLS * Math.abs(first!.z - reference.z);
    const isNear = (point: Point) => pointIn(point, footprint) && segmentShape(point, point, feed) < near;
    const share = coveredShare(region, isNear, covered);
    const underFeed = feedPoints(board, route, footprint).every(covered);
    percent = Math.floor(share * 100);
    if (share >= FLOOR_SHARE && underFeed) floor = reference;
    else {
      const but = underFeed ? "" : ", not under all of the feed";
      notes.push(
        `${reference.name} is ground under ${percent}% of the board next to the feed${but}: the whole stack is modeled`,
      );
    }
  } else if (signalLayer === undefined) {
    notes.push(`The feed changes layer (${pathLayers.join(", ")}): the whole stack is modeled`);
  }

  const modelled = floor ? [first!, floor] : heights.layers;
  const sheets = modelled.filter((layer) => layer !== floor);
  const [zTop, zBottom] = [modelled[0]!.z, modelled[modelled.length - 1]!.z];
  const roleOf = (other: string | null): EmRole => {
    if (other === net) return "signal";
    return other !== null && spec.ground(other) ? "ground" : "other";
  };
  const ties = footprintsThatTie(board, net);
  if (ties.length > 0)
    notes.push(`The copper drawn in ${ties.join(" and ")} is left out: it joins ${net} to other nets`);
  const cut = regionCopper(board, {
    region,
    skipFootprint: (ref) => ties.includes(ref),
    within: (source) => (source.net === net ? own : (walls ?? region)),
    layers: new Set(sheets.map(({ name }) => name)),
    all: copperLayers(board.layers.copper),
    tolerance: nearFeed(feed, tolerance, Math.max(tolerance, FAR_TOLERANCE)),
    items,
    zones: copperZones,
    role: (source) => roleOf(source.net),
  });

  const axes = new Axes(region);
  const barrels = [...viaBarrels(items), ...cut.holesAt].flatMap((hole) => {
    const role = roleOf(hole.net);
    // A floor has no openings: what passes through it in the board would be shorted to it.
    if (!pointIn(hole.at, footprint) || (floor && role !== "ground")) return [];
    if (!isClear(hole.at, hole.radius)) return [];
    if (role === "signal" && Array.isArray(own) && !pointIn(hole.at, own)) return [];
    return barrel(hole, modelled, [zTop, zBottom], role, axes) ?? [];
  });

  const ordered = inOrder(path, ends[0].at);
  const site: PortSite = {
    ...{ net, ohms, items, axes, ground, isCovered, isClear, floor },
    layers: modelled,
    trackLayers: pathLayers,
    isCoplanar: gap !== null,
    isGround: spec.ground,
    isFilled: unfilled.length === 0,
  };
  const {
    ports,
    joints,
    notes: portNotes,
  } = feedPorts(site, barrels, [
    { pad: ends[0], away: ordered },
    { pad: ends[1], away: inOrder(path.toReversed(), ends[1].at) },
  ]);
  const vias = [...barrels, ...joints];
  notes.push(...portNotes);

  const copper = cut.shapes.flatMap(axes.shapes);
  const vertices = copper.reduce((sum, shape) => sum + pointCount(shape), 0);
  if (vertices < cut.before) notes.push(simplifiedNote(tolerance, vertices, cut.before));
  if (route.stubs.length > 0) {
    const stubs = route.stubs.map(
      ({ length, to }) => `${fmt(length)} mm${to.length > 0 ? ` to ${to.join(", ")}` : ""}`,
    );
    const cut = isWhole ? "" : `. The model cuts them off ${fmt(CUT_OFF * margin)} mm from the feed`;
    notes.push(`Stubs on ${net}: ${stubs.join("; ")}${cut}`);
  }
  const left: Left[] = [
    [`The bodies of ${[...new Set(ends.map(({ ref }) => ref))].join(" and ")}`, " (their pads are in the model)"],
    ...ALWAYS_LEFT,
  ];
  if (floor) {
    const why = `${floor.name} is ground under ${percent}% of the board next to the feed and all of the feed`;
    left.push([`The layers past ${floor.name}`, `: ${why}, so it is modeled as a conducting floor`]);
  }
  left.push([`Copper more than ${fmt(margin)} mm from the feed`, ": the region's sides and top are conducting walls"]);
  if (hasCutOuts) left.push(CUT_OUTS);

  const { start, stop, points = 9 } = spec.band;
  return {
    schema: EM_SCHEMA,
    kind: "feed",
    net,
    ends: [ends[0].name, ends[1].name],
    origin: axes.origin,
    region: roundedBox(region),
    ...(walls && { walls: axes.ring(walls) }),
    footprint: axes.ring(footprint),
    layers: sheets.map(roundedLayer),
    plies: heights.plies
      .filter(({ top, bottom }) => top <= zTop + SAME_Z && bottom >= zBottom - SAME_Z)
      .map(roundedPly),
    floor: floor && roundedLayer(floor),
    air: { above: air, below: floor ? 0 : air },
    copper,
    vias,
    ports,
    feed: ordered.map(({ layer, pts, width }) => ({ layer, pts: pts.map(axes.point), width })),
    pads: ends.map(({ name, at, size }) => ({ name, at: axes.point(at), size: Math.max(...size) })),
    mesh: { ...feedMesh(reach, width, gap, ports), ...spec.mesh },
    band: { start, stop, points },
    field: { f: spec.field ?? (start + stop) / 2 },
    notes,
    left: left.map(leftText),
    leftOut: left.map(([short]) => short),
    stats: {
      shapes: copper.length,
      vertices,
      verticesBefore: cut.before,
      vias: vias.length,
      length: r6(length),
      width: r6(width),
    },
  };
}

/** What no model has. */
export const ALWAYS_LEFT: readonly Left[] = [
  ["Solder mask"],
  ["Copper thickness and loss", ": copper is drawn as sheets of perfect conductor"],
];

export const simplifiedNote = (tolerance: number, after: number, before: number) =>
  `Copper outlines simplified to ${fmt(tolerance)} mm: ${after} points from ${before}`;

const lengthOf = (pieces: readonly NetPiece[]) => pieces.reduce((sum, { length }) => sum + length, 0);

function feedShape({ pieces, pads }: Pick<NetRoute, "pieces" | "pads">): CopperShape {
  const tracks = pieces.flatMap(({ pts, width }) =>
    pts.slice(1).map((b, i) => ({ pts: [pts[i]!, b], radius: width / 2 })),
  );
  return { parts: [...tracks, ...pads.flatMap(({ shape }) => shape.parts)] };
}

/** Net ties, bridged solder jumpers and printed antennas: drawn copper joins their pads. */
const footprintsThatTie = (board: BoardFile, net: string): string[] =>
  board
    .footprints()
    .filter(({ pads }) => pads.some((pad) => pad.net === net) && pads.some((pad) => pad.net !== net))
    .filter(({ node }) => drawings(board, glance(node), new Set(copperLayers(board.layers.copper))).length > 0)
    .map(({ reference }) => reference);

/** One value for points near the feed, another for those far from it: kept, since every corner of the copper asks. */
function nearFeed(feed: CopperShape, near: number, far: number): (point: Point) => number {
  const known = new Map<string, number>();
  return (point) => {
    const cell = point.map((v) => Math.round(v / SHARE_STEP) * SHARE_STEP) as Point;
    const key = String(cell);
    const value = known.get(key) ?? (segmentShape(cell, cell, feed) < FAR ? near : far);
    known.set(key, value);
    return value;
  };
}

/** The net's path; unless the ends were named, it begins at an IC when one of them is one. */
function feedRoute(board: BoardFile, { net, ends: named }: EmFeedSpec): NetRoute & { ends: [NetPad, NetPad] } {
  const route = netRoute(board, net, named && { ends: named });
  const { path, ends } = route;
  if (ends === null || path.length === 0) {
    const joins = named ? `${named[0]} and ${named[1]}` : "two pads yet";
    throw new EmModelError(`${net}'s copper does not join ${joins}.`);
  }
  if (!named && ends[1].ic && !ends[0].ic) return { ...route, path: path.toReversed(), ends: [ends[1], ends[0]] };
  return { ...route, ends };
}

/**
 * How far the line's field reaches, in mm: the height over its ground, or less beside coplanar ground; and its gap to
 * that, null where the ground below is nearer for most of the way. Both are means along the feed. `open` is how far the field reaches to the
 * sides where no coplanar grounds hold it, else 0.
 */
function fieldReach(
  path: readonly NetPiece[],
  layers: readonly EmLayer[],
  ground: readonly ZoneInfo[],
  isCovered: (layer: string, point: Point) => boolean,
): { reach: number; gap: number | null; open: number } {
  const thickness = layers[0]!.z - layers.at(-1)!.z;
  let [reach, gaps, coplanar, heights, length, bare] = [0, 0, 0, 0, 0, 0];
  for (const { layer, across, long } of stretches(path)) {
    const from = layers.findIndex(({ name }) => name === layer);
    const below = nearestFrom(layers, from).find(({ name }) => isCovered(name, across.at));
    const height = below ? Math.abs(layers[from]!.z - below.z) : thickness;
    const beside = ground.flatMap(({ fills }) => fills.get(layer) ?? []).map((fill) => ringGap(across.at, fill));
    const gap = Math.max(0, Math.min(...beside) - across.width / 2);
    const isGround = (point: Point) => isCovered(layer, point);
    const isHeld =
      GAPS * gap < height || SIDES.every((side) => groundGap(across, side, LEAST_MARGIN, isGround) !== null);
    if (!isHeld) bare += long;
    reach += Math.min(height, GAPS * gap) * long;
    if (gap < 0.99 * height) {
      gaps += gap * long;
      coplanar += long;
    }
    heights += height * long;
    length += long;
  }
  const gap = coplanar > COPLANAR_SHARE * length ? gaps / coplanar : null;
  const isOpen = gap === null || bare > OPEN_SHARE * length;
  return { reach: reach / (length || 1), gap, open: isOpen ? heights / (length || 1) : 0 };
}

/** A path in short stretches, each by the line across its middle. */
function* stretches(path: readonly NetPiece[]): Generator<{ layer: string; across: PadEdge; long: number }> {
  for (const { layer, width, pts } of path) {
    for (const [i, b] of pts.slice(1).entries()) {
      const a = pts[i]!;
      const count = Math.max(1, Math.ceil(distance(a, b) / STRETCH));
      const [x, y] = unit(a, b);
      for (let k = 0; k < count; k++)
        yield {
          layer,
          across: { at: between(a, b, (k + 0.5) / count), along: [-y, x], width },
          long: distance(a, b) / count,
        };
    }
  }
}

/** A thick board's line needs no finer a mesh than a thin one's, in heights; a coplanar line needs a fine one in its gaps. */
function feedMesh(reach: number, width: number, gap: number | null, ports: readonly EmPort[]): EmMesh {
  const times = (size: number) => Math.min(Math.max(size / MESH_REACH, 1), COARSEST);
  const narrowest = Math.min(...ports.map(({ width }) => width));
  const [near, atPorts, far] = [width, narrowest, reach].map((size) => times(Math.min(reach, size))) as [
    number,
    number,
    number,
  ];
  const { signal, copper, port, max } = EM_MESH;
  return {
    signal: r3(signal * near),
    copper: r3(copper * far),
    port: r3(port * atPorts),
    max: r3(max * far),
    reach: r3(WALLS * reach),
    ...(gap !== null && { edge: r3(Math.max(1.25 * gap, 0.05)), near: r3(gap) }),
  };
}

/** How much of what counts in the region is covered, from 0 to 1. */
function coveredShare(
  { x1, y1, x2, y2 }: Box,
  counts: (point: Point) => boolean,
  isCovered: (point: Point) => boolean,
): number {
  let inside = 0;
  let covered = 0;
  for (let i = 0, x = x1 + SHARE_STEP / 2; x < x2; x = x1 + SHARE_STEP / 2 + SHARE_STEP * ++i) {
    for (let j = 0, y = y1 + SHARE_STEP / 2; y < y2; y = y1 + SHARE_STEP / 2 + SHARE_STEP * ++j) {
      if (!counts([x, y])) continue;
      inside++;
      if (isCovered([x, y])) covered++;
    }
  }
  return inside === 0 ? 0 : covered / inside;
}

/** Points of the feed that a floor must lie under: its end pads, its tracks, and its vias and plated holes. */
function feedPoints(board: BoardFile, { net, path, ends, vias }: NetRoute, footprint: Ring): Point[] {
  const points = ends!.flatMap(({ shape }) => shape.parts.flatMap(({ pts }) => pts));
  for (const { pts } of path) {
    for (const [i, b] of pts.slice(1).entries()) {
      const a = pts[i]!;
      const steps = Math.max(1, Math.ceil(distance(a, b) / FEED_STEP));
      for (let k = 0; k <= steps; k++)
        points.push([a[0] + ((b[0] - a[0]) * k) / steps, a[1] + ((b[1] - a[1]) * k) / steps]);
    }
  }
  const holes = padsOf(board).filter((pad) => pad.net === net && pad.type === "thru_hole" && pad.drill > 0);
  const through = [...vias.map(({ points }) => points[0]!), ...holes.map(({ at }) => at)];
  return [...points, ...through.filter((at) => pointIn(at, footprint))];
}

const lastOf = ({ pts }: NetPiece) => pts[pts.length - 1]!;

/** The path's pieces, each turned to begin where the one before it ends. */
function inOrder(path: readonly NetPiece[], start: Point): NetPiece[] {
  let at = start;
  return path.map((piece) => {
    const turned = distance(lastOf(piece), at) < distance(piece.pts[0]!, at);
    const pts = turned ? piece.pts.toReversed() : piece.pts;
    at = pts[pts.length - 1]!;
    return { ...piece, pts };
  });
}

// Beside the model

/** The copper that a model's floor stands for, on the board. */
export function emLeftCopper(board: BoardFile, model: EmModel, tolerance = 0.01): EmShape[] {
  if (model.kind !== "feed" || model.floor === null) return [];
  const drawn = new Set([model.floor.name, ...model.layers.map(({ name }) => name)]);
  const all = copperLayers(board.layers.copper);
  const left = new Set(all.filter((layer) => !drawn.has(layer)));
  if (left.size === 0) return [];
  const within = model.walls?.map((point) => emToBoard(model, point)) ?? model.region;
  return regionCopper(board, {
    region: model.region,
    within: () => within,
    layers: left,
    all,
    tolerance,
    items: copperItems(board),
    zones: zones(board).filter(({ keepout }) => !keepout),
    role: () => "other",
  }).shapes;
}
