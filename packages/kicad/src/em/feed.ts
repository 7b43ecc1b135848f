// Cuts the model of an RF feed out of a board: the tracks between two pads, the copper round them, the stack down to
// the ground plane next to them (or all of it), and a port at each pad.

import { type Box, boxCorners, boxesMeet } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 as r3 } from "@gavrovesk/protocol/rounding";
import { plural } from "@gavrovesk/protocol/text";
import { type BoardFile, type CopperShape, copperLayers, type FootprintInfo } from "../board.js";
import { glance } from "../cst.js";
import type { NetPad, NetPiece, NetRoute } from "../netpath.js";
import { pointIn, type Ring, ringBox } from "../polyclip.js";
import { type CopperItem, copperItems } from "../route/copper.js";
import { boxOfShape, segmentShape } from "../route/distance.js";
import { padsOf } from "../route/pads.js";
import { fillHolds } from "../spatial.js";
import { isUnfilled, type ZoneInfo, zones } from "../zones.js";
import { corridorRound, ringShare, WORTH } from "./corridor.js";
import {
  Axes,
  barrel,
  type Heights,
  modelledBoard,
  regionRound,
  roundedBox,
  roundedLayer,
  roundedPly,
  SAME_Z,
  type StackPly,
  viaBarrels,
} from "./frame.js";
import { type FeedLine, feedLine, inOrder, LEAST_MARGIN, lengthOf } from "./line.js";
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
  type EmPly,
  type EmPort,
  type EmRole,
  type EmShape,
  emToBoard,
  fmt,
  type Left,
  leftText,
  quarterWave,
  r6,
} from "./model.js";
import { feedPorts, JOINT, type PortSite } from "./port.js";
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
/** In mm: the margin of a feed so long that more would make too large a model, and from what length on. */
const NARROW_MARGIN = 1;
const LONG = 25;
/** In mm: a net with so much track is modelled with all its branches; of a longer one they are cut off. */
const WHOLE = 60;
/** Where, in margins: that leaves them open, and not joined to the conducting walls. */
const CUT_OFF = 0.55;
/** In quarter waves in air: an open stub of that length on a board reflects a tenth of the power. */
const REFLECTS = 0.25;
/** In mm: the reach that `EM_MESH` was made for, and how many times coarser the mesh may be for a larger one. */
const MESH_REACH = 0.25;
const COARSEST = 3;
const FEED_STEP = 0.25;
/**
 * How far outlines may be off, in mm, where the mesh is coarse. It closes no gap, and spares
 * half the mesh of a full board.
 */
export const FAR_TOLERANCE = 0.05;
/** So far from a feed, in mm. */
const FAR = 1;

export function emFeedModel(board: BoardFile, spec: EmFeedSpec): EmFeedModel {
  const { net, tolerance = 0.005 } = spec;
  if (spec.ground(net)) throw new EmModelError(`${net} is a ground net: a feed carries a signal.`);
  const around = copperRound(board, spec);
  const line = feedLine(board, spec, around);
  const { path, ends } = line;
  const part = partRound(board, spec, line);
  const { floor, percent, notes: floorNotes } = floorUnder(board, line, part, around);
  const layers = floor ? [line.heights.layers[0]!, floor] : line.heights.layers;
  const axes = new Axes(part.region);
  const drawn = drawnCopper(board, spec, { around, part, layers, floor, axes });
  const unfilled = unfilledIn(part.region, around);

  const ordered = inOrder(path, ends[0].at);
  const site: PortSite = {
    ...{
      board,
      net,
      ohms: spec.ohms ?? 50,
      axes,
      floor,
      layers,
      trackLayers: line.layers,
      isCoplanar: line.gap !== null,
    },
    ...{ ...around, isClear: part.isClear, isGround: spec.ground, isFilled: unfilled === 0 },
  };
  const {
    ports,
    joints,
    notes: portNotes,
  } = feedPorts(site, drawn.barrels, [
    { pad: ends[0], away: ordered },
    { pad: ends[1], away: inOrder(path.toReversed(), ends[1].at) },
  ]);

  const { copper } = drawn;
  const vias = [...drawn.barrels, ...joints];
  const vertices = copper.reduce((sum, shape) => sum + pointCount(shape), 0);
  const left = leftOut(line, part, floor && { name: floor.name, percent });
  const { start, stop, points = 9 } = spec.band;
  return {
    schema: EM_SCHEMA,
    kind: "feed",
    net,
    ends: [ends[0].name, ends[1].name],
    origin: axes.origin,
    region: roundedBox(part.region),
    ...(part.walls && { walls: axes.ring(part.walls) }),
    footprint: axes.ring(part.footprint),
    layers: layers.filter((layer) => layer !== floor).map(roundedLayer),
    plies: pliesBetween(line.heights, layers).map(roundedPly),
    floor: floor && roundedLayer(floor),
    air: { above: part.air, below: floor ? 0 : part.air },
    copper,
    vias,
    ports,
    feed: ordered.map(({ layer, pts, width }) => ({ layer, pts: pts.map(axes.point), width })),
    pads: ends.map(({ name, at, size }) => ({ name, at: axes.point(at), size: Math.max(...size) })),
    mesh: { ...feedMesh(line, ports), ...spec.mesh },
    band: { start, stop, points },
    field: { f: spec.field ?? (start + stop) / 2 },
    notes: [
      ...partNotes(part, unfilled),
      ...floorNotes,
      ...drawn.notes,
      ...portNotes,
      ...(vertices < drawn.before ? [simplifiedNote(tolerance, vertices, drawn.before)] : []),
      ...stubNotes(spec, line, part),
    ],
    left: left.map(leftText),
    leftOut: left.map(([short]) => short),
    stats: {
      shapes: copper.length,
      vertices,
      verticesBefore: drawn.before,
      vias: vias.length,
      length: r6(line.length),
      width: r6(line.width),
    },
  };
}

/** What the board has that a feed's model is made of. */
interface CopperRound {
  items: readonly CopperItem[];
  zones: readonly ZoneInfo[];
  /** The zones of ground nets. */
  ground: readonly ZoneInfo[];
  isCovered(layer: string, point: Point): boolean;
}

function copperRound(board: BoardFile, spec: EmFeedSpec): CopperRound {
  const copperZones = zones(board).filter(({ keepout }) => !keepout);
  const ground = copperZones.filter(({ net, teardrop }) => !teardrop && net !== null && spec.ground(net));
  const isCovered = (layer: string, point: Point) =>
    ground.some(({ fills }) => fills.get(layer)?.some((fill) => fillHolds(fill, point)));
  return { items: copperItems(board), zones: copperZones, ground, isCovered };
}

/** The part of the board that is modelled, between conducting walls. */
interface BoardPart {
  feed: CopperShape;
  /** Whether the net's branches are modelled to their ends. */
  isWhole: boolean;
  margin: number;
  /** The least margin that keeps the walls out of the line's field. */
  clear: number;
  air: number;
  region: Box;
  /** Where they follow the feed, and not the region's sides. */
  walls: Ring | undefined;
  /** Within which the net's own copper is drawn, and all other. */
  own: Box | Ring;
  others: Box | Ring;
  footprint: Ring;
  hasCutOuts: boolean;
  /** Whether a barrel at a point is clear of the walls: no mesher takes one that a wall cuts. */
  isClear(at: Point, radius: number): boolean;
}

function partRound(board: BoardFile, spec: EmFeedSpec, line: FeedLine): BoardPart {
  const { route, path, ends, reach, open } = line;
  const isWhole = lengthOf(route.pieces) <= WHOLE;
  const modelled = isWhole ? route.pieces : path;
  const feed = feedShape(modelled, isWhole ? route.pads : ends);
  const clear = Math.max(lengthOf(modelled) > LONG ? NARROW_MARGIN : LEAST_MARGIN, r3(WALLS * open));
  const { margin = clear, air = Math.max(1.5, r3(LID * Math.max(reach, open))) } = spec;

  const region = regionRound(boxOfShape(feed), margin);
  const corridor = corridorRound(feed, region, margin);
  const walls = ringShare(corridor, region) < WORTH ? corridor : undefined;
  const others = walls ?? region;
  const own = isWhole ? others : corridorRound(feed, region, CUT_OFF * margin);
  const { part: footprint, hasCutOuts } = modelledBoard(board, others, path[path.length >> 1]!.pts[0]!);
  if (footprint === undefined) throw new EmModelError("The feed is outside the board outline.");
  const sides = walls ?? boxCorners(region);
  const isClear = (at: Point, radius: number) => pointIn(at, sides) && ringGap(at, sides) > radius + JOINT;
  return { feed, isWhole, margin, clear, air, region, walls, own, others, footprint, hasCutOuts, isClear };
}

/** The next layer, if it is ground all along the feed: it then stands for all that lies past it. */
function floorUnder(board: BoardFile, line: FeedLine, part: BoardPart, { isCovered }: CopperRound) {
  const none = (...notes: string[]) => ({ floor: null, percent: 0, notes });
  const [first, reference] = line.heights.layers;
  if (line.layers.length > 1)
    return none(`The feed changes layer (${line.layers.join(", ")}): the whole stack is modeled`);
  if (!reference || first!.name !== line.layers[0]) return none();
  const covered = (point: Point) => isCovered(reference.name, point);
  const near = WALLS * Math.abs(first!.z - reference.z);
  const isNear = (point: Point) => pointIn(point, part.footprint) && segmentShape(point, point, part.feed) < near;
  const share = coveredShare(part.region, isNear, covered);
  const underFeed = feedPoints(board, line.route, part.footprint).every(covered);
  const percent = Math.floor(share * 100);
  if (share >= FLOOR_SHARE && underFeed) return { floor: reference, percent, notes: [] };
  const but = underFeed ? "" : ", not under all of the feed";
  return none(
    `${reference.name} is ground under ${percent}% of the board next to the feed${but}: the whole stack is modeled`,
  );
}

interface Drawing {
  around: CopperRound;
  part: BoardPart;
  layers: readonly EmLayer[];
  floor: EmLayer | null;
  axes: Axes;
}

/** The copper on the modelled layers, and the vias and plated holes between them. */
function drawnCopper(board: BoardFile, spec: EmFeedSpec, { around, part, layers, floor, axes }: Drawing) {
  const { net, tolerance = 0.005 } = spec;
  const { own, others, footprint, isClear } = part;
  const roleOf = (other: string | null): EmRole => {
    if (other === net) return "signal";
    return other !== null && spec.ground(other) ? "ground" : "other";
  };
  const ties = footprintsThatTie(board, net);
  const cut = regionCopper(board, {
    region: part.region,
    skipFootprint: (ref) => ties.some(({ reference }) => reference === ref),
    within: (source) => (source.net === net ? own : others),
    layers: new Set(layers.flatMap((layer) => (layer === floor ? [] : layer.name))),
    all: copperLayers(board.layers.copper),
    tolerance: nearFeed(part.feed, tolerance, Math.max(tolerance, FAR_TOLERANCE)),
    items: around.items,
    zones: around.zones,
    role: (source) => roleOf(source.net),
  });

  const span = [layers[0]!.z, layers.at(-1)!.z] as const;
  const barrels = [...viaBarrels(around.items), ...cut.holesAt].flatMap((hole) => {
    const role = roleOf(hole.net);
    // A floor has no openings: what passes through it in the board would be shorted to it.
    if (!pointIn(hole.at, footprint) || (floor && role !== "ground")) return [];
    if (!isClear(hole.at, hole.radius)) return [];
    if (role === "signal" && Array.isArray(own) && !pointIn(hole.at, own)) return [];
    return barrel(hole, layers, span, role, axes) ?? [];
  });
  return { copper: cut.shapes.flatMap(axes.shapes), before: cut.before, barrels, notes: tieNotes(ties, net) };
}

/** The other pads of a printed antenna may have no net: its copper is no short then. */
function tieNotes(ties: readonly FootprintInfo[], net: string): string[] {
  const leadsTo = ({ pads }: FootprintInfo) =>
    pads.some((pad) => pad.net && pad.net !== net) ? "other nets" : "pads without a net";
  return [...groupBy(ties, leadsTo)].map(([others, parts]) => {
    const refs = parts.map(({ reference }) => reference).join(" and ");
    return `The copper drawn in ${refs} is left out: it joins ${net} to ${others}`;
  });
}

const pliesBetween = ({ plies }: Heights, layers: readonly EmLayer[]): EmPly[] =>
  plies.filter(({ top, bottom }) => top <= layers[0]!.z + SAME_Z && bottom >= layers.at(-1)!.z - SAME_Z);

const unfilledIn = (region: Box, { ground }: CopperRound): number =>
  ground.filter((zone) => isUnfilled(zone) && zone.outline.some((ring) => boxesMeet(ringBox(ring), region))).length;

function partNotes({ margin, clear }: BoardPart, unfilled: number): string[] {
  const notes: string[] = [];
  if (margin < clear)
    notes.push(
      `A margin of ${fmt(margin)} mm puts the model's conducting walls into the line's field, which lowers its impedance: leave the margin out`,
    );
  if (unfilled > 0)
    notes.push(
      `${plural(unfilled, "ground zone")} without a fill counted as no copper: fill all zones in KiCad (B) and save the board`,
    );
  return notes;
}

function stubNotes({ net, band }: EmFeedSpec, { route }: FeedLine, { isWhole, margin }: BoardPart): string[] {
  if (route.stubs.length === 0) return [];
  const stubs = route.stubs.map(({ length, to }) => `${fmt(length)} mm${to.length > 0 ? ` to ${to.join(", ")}` : ""}`);
  const reflects = route.stubs.some(({ length }) => length > REFLECTS * quarterWave(band.stop));
  const more = !isWhole
    ? `. The model cuts them off ${fmt(CUT_OFF * margin)} mm from the feed`
    : reflects
      ? ". So long a stub reflects power by itself: an antenna drawn in tracks is analyzed as an antenna, not as a feed"
      : "";
  return [`Stubs on ${net}: ${stubs.join("; ")}${more}`];
}

function leftOut(
  { ends }: FeedLine,
  { margin, hasCutOuts }: BoardPart,
  floor: { name: string; percent: number } | null,
): Left[] {
  const left: Left[] = [
    [`The bodies of ${[...new Set(ends.map(({ ref }) => ref))].join(" and ")}`, " (their pads are in the model)"],
    ...ALWAYS_LEFT,
  ];
  if (floor) {
    const why = `${floor.name} is ground under ${floor.percent}% of the board next to the feed and all of the feed`;
    left.push([`The layers past ${floor.name}`, `: ${why}, so it is modeled as a conducting floor`]);
  }
  left.push([`Copper more than ${fmt(margin)} mm from the feed`, ": the region's sides and top are conducting walls"]);
  if (hasCutOuts) left.push(CUT_OUTS);
  return left;
}

/** What no model has. */
export const ALWAYS_LEFT: readonly Left[] = [
  ["Solder mask"],
  ["Copper thickness and loss", ": copper is drawn as sheets of perfect conductor"],
];

export const simplifiedNote = (tolerance: number, after: number, before: number) =>
  `Copper outlines simplified to ${fmt(tolerance)} mm: ${after} points from ${before}`;

function feedShape(pieces: readonly NetPiece[], pads: readonly NetPad[]): CopperShape {
  const tracks = pieces.flatMap(({ pts, width }) =>
    pts.slice(1).map((b, i) => ({ pts: [pts[i]!, b], radius: width / 2 })),
  );
  return { parts: [...tracks, ...pads.flatMap(({ shape }) => shape.parts)] };
}

/** Net ties, bridged solder jumpers and printed antennas: drawn copper joins their pads. */
const footprintsThatTie = (board: BoardFile, net: string): FootprintInfo[] =>
  board
    .footprints()
    .filter(({ pads }) => pads.some((pad) => pad.net === net) && pads.some((pad) => pad.net !== net))
    .filter(({ node }) => drawings(board, glance(node), new Set(copperLayers(board.layers.copper))).length > 0);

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

/**
 * A thick board's line needs no finer a mesh than a thin one's, in heights; a coplanar line
 * needs a fine one in its gaps.
 */
function feedMesh({ reach, width, gap }: FeedLine, ports: readonly EmPort[]): EmMesh {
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
