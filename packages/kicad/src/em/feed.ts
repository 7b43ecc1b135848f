// Cuts the model of an RF feed out of a board: the tracks between two pads, the copper round them, the stack down to the
// ground plane next to them (or all of it), and a port at each pad.

import { type Box, boxesMeet } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 as r3 } from "@gavrovesk/protocol/rounding";
import { plural } from "@gavrovesk/protocol/text";
import { type BoardFile, type CopperShape, copperLayers } from "../board.js";
import { glance } from "../cst.js";
import { type NetPad, type NetPiece, type NetRoute, netRoute } from "../netpath.js";
import { pointIn, type Ring, ringBox, toSegment } from "../polyclip.js";
import { type CopperItem, copperItems } from "../route/copper.js";
import { boxOfShape, segmentShape, shapeGap } from "../route/distance.js";
import { padsOf } from "../route/pads.js";
import { fillHolds } from "../spatial.js";
import { isUnfilled, outlineHolds, type ZoneInfo, zones } from "../zones.js";
import { corridorRound, ringShare, WORTH } from "./corridor.js";
import {
  Axes,
  barrel,
  cornersOf,
  heightsOf,
  modelledBoard,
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
  type EmBarrel,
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
  const sides = walls ?? cornersOf(region);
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

  const withJoints = new Set<string>();
  const portOf = (pad: NetPad, away: readonly NetPiece[]): EmPort => {
    const onPad = pad.layers.find((name) => isSheet(name) && pathLayers.includes(name)) ?? pad.layers.find(isSheet);
    if (onPad === undefined) throw new EmModelError(`${pad.name} is on no modeled layer.`);
    const places = [...portPlaces(pad, onPad, away, ground)].map((place) => ({ ...place, along: ALONG }));
    // A port that is partly over an opening reads power that goes nowhere. At the pad's edge that is the last resort.
    for (const { edge, inward, layer, along } of [...places, { ...places[0]!, along: [0] }]) {
      const from = modelled.findIndex(({ name }) => name === layer);
      const under = along.map((part) => alongEdge(edge, part));
      const below =
        floor ?? nearestFrom(modelled, from).find(({ name }) => under.every((point) => isCovered(name, point)));
      if (below === undefined) continue;
      const isGround = (point: Point) => isClear(point, 0) && isCovered(layer, point) && isCovered(below.name, point);
      const beside = groundBeside(edge, isGround);
      if (gap !== null && beside.length < SIDES.length) {
        const strapped = strappedPort(pad, places, below.z);
        if (strapped) return strapped;
      }
      for (const { at } of beside) {
        const joined = { at, radius: JOINT, net: null, source: `${pad.name} port`, span: [layer, below.name] };
        if (barrels.some((other) => distance(other.at, axes.point(at)) < other.radius + 2 * JOINT)) continue;
        barrels.push(barrel(joined, modelled, [zTop, zBottom], "ground", axes)!);
        withJoints.add(pad.name);
      }
      noteInward(pad, inward, "ground begins under it");
      const port = portAt(pad.name, edge, modelled[from]!.z, below.z, ohms, axes);
      const wall = wallUnder(port, beside);
      return { ...port, ...(wall && { wall }) };
    }
    const strapped = strappedPort(pad, places);
    if (strapped) return strapped;
    const others = inTheWay(items, pad, (other) => other !== net && !spec.ground(other));
    const place = pad.at.map(fmt).join(", ");
    let mend = `draw a filled ground zone under the pad and the track that leaves it, at ${place}`;
    if (unfilled.length > 0)
      mend = "the ground zones there have no fill: fill all zones in KiCad (B) and save the board";
    else if (others.length > 0 && ground.some((zone) => outlineHolds(zone, pad.at)))
      mend = `${others.join(", ")} keep${others.length > 1 ? "" : "s"} the ground zone away there, at ${place}. Lead it past the pad, draw ground within ${BESIDE} mm beside the pad, or name another of the net's pads (ends)`;
    throw new EmModelError(`No ground under ${pad.name} on any layer, where the feed's port goes: ${mend}.`);
  };
  /** A port on the ground beside it: where none lies under it, or only far below, and a coplanar line's is not joined to that. */
  const strappedPort = (pad: NetPad, places: readonly PortPlace[], below?: number): EmPort | undefined => {
    for (const { edge, inward, layer } of places) {
      const from = modelled.findIndex(({ name }) => name === layer);
      const next = modelled[from + 1] ?? modelled[from - 1];
      const beside = groundBeside(edge, (point) => isClear(point, 0) && isCovered(layer, point));
      if (beside.length === 0 || next === undefined) continue;
      const top = modelled[from]!.z;
      if (below !== undefined && !isFarBelow(top - below, beside)) continue;
      const { bottom, strap } = strapUnder(edge.width, top, next.z, beside);
      const ends = [strap.from, strap.to].map((along) => axes.point(alongEdge(edge, along / edge.width)));
      const isHit = ({ at, radius, role }: EmBarrel) =>
        role !== "ground" && toSegment(at, ends[0]!, ends[1]!) < radius + JOINT;
      if (barrels.some(isHit)) continue;
      const gaps = beside.map(({ gap }) => gap);
      notes.push(`${pad.name}'s port stands on the ground beside it, ${fmt(Math.min(...gaps))} mm away`);
      noteInward(pad, inward, "there is ground beside it");
      return { ...portAt(pad.name, edge, top, bottom, ohms, axes), strap };
    }
    return undefined;
  };
  const noteInward = ({ name }: NetPad, inward: number, where: string) => {
    if (inward > 0)
      notes.push(
        `${name}'s port stands ${fmt(inward)} mm in from the pad's edge, where ${where}: the copper outside it is solved as a stub, not as part of the line`,
      );
  };
  const isSheet = (name: string) => sheets.some((sheet) => sheet.name === name);
  const ordered = inOrder(path, ends[0].at);
  const backwards = inOrder(path.toReversed(), ends[1].at);
  const ports: [EmPort, EmPort] = [portOf(ends[0], ordered), portOf(ends[1], backwards)];
  if (withJoints.size > 0)
    notes.push(
      `The model joins the ground beside ${[...withJoints].join(" and ")} to the ground below: have vias there on the board`,
    );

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
    vias: barrels,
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
      vias: barrels.length,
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

/** The other layers: first the ones below, then the ones above, each from the nearest on. */
export const nearestFrom = (layers: readonly EmLayer[], from: number): EmLayer[] => [
  ...layers.slice(from + 1),
  ...layers.slice(0, from).reverse(),
];

const lastOf = ({ pts }: NetPiece) => pts[pts.length - 1]!;

/** The end of a piece that is farther from a point. */
const farEnd = (piece: NetPiece, point: Point): Point =>
  distance(piece.pts[0]!, point) > distance(lastOf(piece), point) ? piece.pts[0]! : lastOf(piece);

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

// Ports

/** An edge of a pad: its middle, its direction and its width. */
export interface PadEdge {
  at: Point;
  along: Point;
  width: number;
}

export function portAt(
  name: string,
  { at, along, width }: PadEdge,
  top: number,
  bottom: number,
  ohms: number,
  axes: Axes,
): EmPort {
  return {
    name,
    pad: name,
    at: axes.point(at),
    along: axes.direction(along),
    width: r6(width),
    top: r6(top),
    bottom: r6(bottom),
    ohms,
  };
}

/** The nets whose tracks run under a pad, on other layers than its own. */
function inTheWay(items: readonly CopperItem[], pad: NetPad, counts: (net: string) => boolean): string[] {
  const nets = items.flatMap(({ kind, layers, net, points, width }) => {
    if (kind === "via" || net === null || pad.layers.includes(layers[0]!) || !counts(net)) return [];
    const line = { parts: [{ pts: points.length > 2 ? [points[0]!, points.at(-1)!] : points, radius: width / 2 }] };
    return shapeGap(pad.shape, line) < PORT_PAST ? [net] : [];
  });
  return [...new Set(nets)];
}

/** In mm: how far in from its pad's edge a port may stand, and how far past a pad that no ground is drawn round. */
const PORT_INWARD = 4;
const PORT_PAST = 0.6;
const PORT_STEP = 0.1;
/** Where the ground under a port is looked for, in shares of its width. */
const ALONG: readonly number[] = [-0.5, -0.25, 0, 0.25, 0.5];

interface PortPlace {
  edge: PadEdge;
  /** How far in from the pad's outer edge. */
  inward: number;
  layer: string;
}

/**
 * Where a port can stand: at the pad's outer edge, or where no ground reaches that (at the board's edge, round a plated
 * hole), further in through the pad and its antipad. What is left outside stays as the short stub that it is: a longer
 * piece of track without ground would spoil the answer.
 */
function* portPlaces(
  pad: NetPad,
  onPad: string,
  away: readonly NetPiece[],
  ground: readonly ZoneInfo[],
): Generator<PortPlace> {
  const edge = farEdge(pad, farEnd(away[0]!, pad.at));
  const toCentre = distance(edge.at, pad.at);
  for (let inward = 0; inward < toCentre; inward = r6(inward + PORT_STEP))
    yield { edge: { ...edge, at: between(edge.at, pad.at, inward / toCentre) }, inward, layer: onPad };
  // The ground's curves are drawn as short lines, so it may begin a little later.
  const past = Math.max(PORT_PAST, antipad(pad, onPad, ground) + 2 * PORT_STEP);
  let walked = toCentre;
  for (const { pts, width, layer } of away) {
    if (layer !== away[0]!.layer) return;
    for (const [i, b] of pts.slice(1).entries()) {
      const a = pts[i]!;
      const length = distance(a, b);
      const [x, y] = unit(a, b);
      for (let d = PORT_STEP; d < length; d += PORT_STEP) {
        const at = between(a, b, d / length);
        if (walked + d > PORT_INWARD || segmentShape(at, at, pad.shape) > past) return;
        yield { edge: { at, along: [-y, x], width }, inward: r3(walked + d), layer };
      }
      walked += length;
    }
  }
}

/**
 * What the ground on other layers keeps from a plated hole's pad, as KiCad has filled it; 0 where none is drawn round it.
 * Under a pad without a hole it is ground that the feed lacks.
 */
function antipad({ at, shape, layers }: NetPad, onPad: string, ground: readonly ZoneInfo[]): number {
  if (layers.length === 1) return 0;
  const around = ground.filter((zone) => outlineHolds(zone, at)).flatMap(({ fills }) => [...fills]);
  const gaps = around.flatMap(([layer, rings]) =>
    layer === onPad ? [] : rings.map((pts) => shapeGap(shape, { parts: [{ pts, radius: 0 }] })),
  );
  return gaps.length > 0 ? Math.min(...gaps) : 0;
}

/** In mm: the radius of what joins the grounds at a port, and how far from the port it is looked for. */
export const JOINT = 0.1;
const BESIDE = 1;

interface GroundBeside {
  side: -1 | 1;
  /** Where it is joined to the ground below. */
  at: Point;
  gap: number;
}

/**
 * Where the ground beside a port is joined to the ground below it, as the connector or the IC there does. A coplanar
 * line's current returns beside it, and without that the port would add half a nanohenry.
 */
export function groundBeside(edge: PadEdge, isGround: (point: Point) => boolean): GroundBeside[] {
  return SIDES.flatMap((side) => {
    const gap = groundGap(edge, side, BESIDE, isGround);
    if (gap === null || !isGround(besideEdge(edge, side, gap + 2 * JOINT))) return [];
    return [{ side, at: besideEdge(edge, side, gap + 1.5 * JOINT), gap }];
  });
}

/** How far under a coplanar line's pad its port's ground begins, in gaps to the ground beside. */
const WALL_DEPTH = 1.5;

/**
 * On a thick board a port that reached all the way down would take a coplanar line's current far from the ground that it
 * returns in, and read a line of 50 Ω as 46 to 49 Ω.
 */
export function wallUnder({ top, bottom, width }: EmPort, beside: readonly GroundBeside[]): EmPort["wall"] {
  if (beside.length < SIDES.length || !isFarBelow(top - bottom, beside)) return undefined;
  return {
    top: r6(top + Math.sign(bottom - top) * depthUnder(beside)),
    width: r6(width + 2 * (Math.max(...beside.map(({ gap }) => gap)) + 1.5 * JOINT)),
  };
}

const depthUnder = (beside: readonly GroundBeside[]): number => WALL_DEPTH * mean(beside.map(({ gap }) => gap));
const isFarBelow = (height: number, beside: readonly GroundBeside[]) => Math.abs(height) >= 1.5 * depthUnder(beside);

/** A strap of ground under a port, which rises to the ground beside it. It keeps clear of the next layer's copper. */
function strapUnder(width: number, top: number, next: number, beside: readonly GroundBeside[]) {
  const depth = Math.min(depthUnder(beside), Math.abs(next - top) / 2);
  const at = (depth: number) => r6(top + Math.sign(next - top) * depth);
  const [from, to] = SIDES.map((side) => {
    const ground = beside.find((each) => each.side === side);
    return r6(side * (width / 2 + (ground ? ground.gap + 2 * JOINT : 0)));
  }) as [number, number];
  return { bottom: at(1.5 * depth), strap: { top: at(depth), from, to } };
}

const SIDES = [-1, 1] as const;

/** How far beside an edge ground begins; null where none does within a distance. */
function groundGap(edge: PadEdge, side: number, within: number, isGround: (point: Point) => boolean): number | null {
  for (let gap = PORT_STEP / 2; gap <= within; gap += PORT_STEP / 2)
    if (isGround(besideEdge(edge, side, gap))) return gap;
  return null;
}

const besideEdge = (edge: PadEdge, side: number, gap: number): Point =>
  alongEdge(edge, side * (0.5 + gap / edge.width));

const between = (a: Point, b: Point, part: number): Point => [a[0] + (b[0] - a[0]) * part, a[1] + (b[1] - a[1]) * part];

const alongEdge = ({ at, along, width }: PadEdge, part: number): Point => [
  at[0] + along[0] * width * part,
  at[1] + along[1] * width * part,
];

interface Shaped {
  shape: CopperShape;
}

/** The pad's edge whose middle is farthest from a point. */
export const farEdge = (pad: Shaped, from: Point): PadEdge => edgeOf(pad, from, ({ at }) => distance(at, from), 0);

/** The pad's edge that faces away from a point; a long pad's ends don't win for being farther away. */
export function outerEdge(pad: Shaped, from: Point): PadEdge {
  return edgeOf(
    pad,
    from,
    ({ normal }, centre) => {
      const away = unit(from, centre);
      return normal[0] * away[0] + normal[1] * away[1];
    },
    1e-9,
  );
}

/** A port as wide as a round pad's radius has its ends on the pad so far from its centre, in radii. */
const CHORD = 0.85;

type Score = (edge: PadEdge & { normal: Point }, centre: Point) => number;

/** The pad's edge with the highest score; a later one must beat it by a margin. */
function edgeOf({ shape: { parts } }: Shaped, from: Point, score: Score, margin: number): PadEdge {
  const { pts, radius } = parts.find(({ pts }) => pts.length >= 4) ?? parts[0]!;
  if (pts.length <= 2) {
    const [a, b = a] = pts as [Point, Point?];
    const centre = distance(a, from) > distance(b, from) ? a : b;
    const [x, y] = unit(from, centre);
    const out = CHORD * radius;
    return { at: [centre[0] + x * out, centre[1] + y * out], along: [-y, x], width: Math.max(radius, 0.1) };
  }
  const centre: Point = [mean(pts.map(([x]) => x)), mean(pts.map(([, y]) => y))];
  let best: { edge: PadEdge; score: number } | undefined;
  for (const [i, a] of pts.entries()) {
    const b = pts[(i + 1) % pts.length]!;
    const width = distance(a, b);
    if (width <= 1e-6) continue;
    const along = unit(a, b);
    const middle: Point = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
    const outward = along[1] * (middle[0] - centre[0]) - along[0] * (middle[1] - centre[1]) < 0 ? -1 : 1;
    const normal: Point = [outward * along[1], -outward * along[0]];
    const at: Point = [middle[0] + normal[0] * radius, middle[1] + normal[1] * radius];
    const scored = score({ at, along, width, normal }, centre);
    if (!best || scored > best.score + margin) best = { edge: { at, along, width }, score: scored };
  }
  // Only a pad without size has no edge.
  return best?.edge ?? { at: centre, along: [1, 0], width: 0.1 };
}

const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

/** The direction from one point to another; nowhere when they are one. */
function unit(from: Point, to: Point): Point {
  const length = distance(from, to) || 1;
  return [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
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
