// What a panel's plan and its checks need to know of the board: its straight edges, and what lies near them. Lengths
// are mm on the board; a position along an edge counts from the middle of the outline's box.

import { type BoardFile, type CopperShape, type FootprintInfo, padShape } from "@gavrovesk/kicad/board";
import { atomsOf, child, childrenOf, glance } from "@gavrovesk/kicad/cst";
import { drawnCopper } from "@gavrovesk/kicad/em";
import {
  boardOutline,
  boxOf,
  type Chord,
  fabAttributes,
  footprintChords,
  isVia,
  tracks,
} from "@gavrovesk/kicad/geometry";
import { closedRings, joinLooseEnds } from "@gavrovesk/kicad/outline";
import type { Ring } from "@gavrovesk/kicad/polyclip";
import { arcPoints } from "@gavrovesk/kicad/route";
import { boxHolds, EVERY_LAYER, SpatialIndex } from "@gavrovesk/kicad/spatial";
import { boardNames } from "@gavrovesk/kicad/stackup";
import { numberOf } from "@gavrovesk/kicad/util";
import { kicadOf } from "@gavrovesk/kicad/versions";
import { type Box, boxCorners, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { layerLabel } from "@gavrovesk/protocol/kicad/layers";
import type { Point } from "@gavrovesk/protocol/point";
import { round2, round3, round4 } from "@gavrovesk/protocol/rounding";
import type { BoardEdge } from "@gavrovesk/protocol/wire/panel";
import { CARD_SOCKETS, withoutFreeSpace } from "../layout/edges.js";
import { boardMajor } from "../layout/walk/project.js";
import { isKikitFeature } from "./copies.js";

export const EDGES = ["top", "bottom", "left", "right"] as const;
export type Edge = BoardEdge;

/** How near to an edge something is told. */
export const NEAR = 3;

export interface NearEdgeItem {
  edge: Edge;
  /** An overhang is a part that passes the edge. */
  kind: "copper" | "part" | "overhang";
  /** The footprint's reference; null for tracks and vias. */
  ref: string | null;
  what: string;
  /** Its extent along the edge. */
  from: number;
  to: number;
  /** How far inside the edge it lies; negative beyond it. */
  depth: number;
  /** The same of its body alone, where that lies further in: a courtyard is more than the part. */
  body?: number;
  /** Not so for a part whose place stays empty. */
  fitted: boolean;
}

/** Copper, or a fitted part, that the mouse bites of a tab can reach. */
export interface RimItem extends Pick<NearEdgeItem, "ref" | "what"> {
  kind: "copper" | "part";
  box: Box;
  /** Of a part its courtyard's extent. */
  shape: CopperShape;
}

/** Along an edge. */
export type Run = [from: number, to: number];

/** How far in tabs can meet an edge, such as between ears for screws or beside a connector's tongue. */
export interface EdgeLevel {
  runs: Run[];
  /** What of the outline stands in front of it, beside the runs. */
  walls: Run[];
  /** What lies near it, by how far inside it. */
  items: NearEdgeItem[];
  /** The edge is level only in the middle of its runs. */
  round: boolean;
}

export interface EdgeOverhang {
  mm: number;
  refs: string[];
}

/** A part by which each copy of the board on a panel shows how it is turned. */
export interface PanelAnchor {
  ref: string;
  /** From the middle of the outline's box. */
  dx: number;
  dy: number;
}

export interface PanelFacts {
  name: string;
  box: Box;
  width: number;
  height: number;
  centre: [x: number, y: number];
  copperLayers: number;
  thickness: number;
  /** The major version of the KiCad that wrote the board. */
  kicad: number;
  /** The same in words, also of boards from before KiCad 8. */
  format: string;
  footprints: number;
  /** Its rings, the cut-outs' among them. */
  outline: Ring[];
  /** The straight runs of the outline on each edge; the crest of a rounding that is drawn as short lines is none. */
  straight: Record<Edge, Run[]>;
  /** Of each edge from the outside in, and last where it is round and comes farthest out. */
  levels: Record<Edge, EdgeLevel[]>;
  items: NearEdgeItem[];
  /** What lies along the outline, wherever that runs. */
  rim: RimItem[];
  /** The parts that no board gets (DNP). */
  absent: string[];
  /** Without those. */
  overhang: Record<Edge, EdgeOverhang>;
  /** How far the free space that modules' antennas want reaches past each edge. */
  antennas: Record<Edge, EdgeOverhang>;
  /** How far the origins of parts on the board lie past it, by which KiKit takes them along. */
  origins: EdgeOverhang;
  /** How far the silkscreen of parts reaches past each edge. */
  silk: Record<Edge, EdgeOverhang>;
  anchor: PanelAnchor | null;
}

const forEdges = <T>(make: (edge: Edge) => T): Record<Edge, T> => ({
  top: make("top"),
  bottom: make("bottom"),
  left: make("left"),
  right: make("right"),
});

export const runsAcross = (edge: Edge): boolean => edge === "top" || edge === "bottom";

export function panelFacts(board: BoardFile, name: string): PanelFacts {
  const footprints = board.footprints();
  const { chords, box } = boardOutline(board);
  if (!box) throw new Error("The board has no outline on Edge.Cuts.");
  const middle: Point = [(box.x1 + box.x2) / 2, (box.y1 + box.y2) / 2];
  const things = thingsOn(board, footprints, box);
  const items = nearEdges(things, box, middle);
  const absent = footprints.flatMap((footprint) => (fabAttributes(footprint).dnp ? footprint.reference : []));
  const general = child(board.root, "general") ?? board.root;
  return {
    name,
    box,
    width: round3(box.x2 - box.x1),
    height: round3(box.y2 - box.y1),
    centre: [round4(middle[0]), round4(middle[1])],
    copperLayers: board.layers.copper,
    thickness: numberOf(atomsOf(child(general, "thickness"))[0], 1.6),
    kicad: boardMajor(board),
    format: kicadOf("board", board.version),
    footprints: footprints.length,
    outline: closedRings(joinLooseEnds(chords)).rings,
    straight: forEdges((edge) => cutRuns(chords, box, middle, edge)),
    levels: forEdges((edge) => levelsOf(chords, things, box, middle, edge)),
    items,
    rim: rimOf(things, chords),
    absent,
    overhang: forEdges((edge) => overhangAt(present({ items, absent }), edge)),
    antennas: antennasPast(
      things.filter(({ ref }) => ref === null || !absent.includes(ref)),
      box,
    ),
    origins: originsPast(things, footprints, box),
    silk: silkPast(board, footprints, box),
    anchor: anchorOf(footprints, box, middle),
  };
}

// The outline

const SIDE = { top: "y1", bottom: "y2", left: "x1", right: "x2" } as const;
/** Two points of the outline are the same within this. */
const SAME = 0.01;
/** An edge drawn this far out of true is straight to a router bit. */
const ASKEW = 0.05;
const SHORTEST_RUN = 0.5;
/** Tabs that led farther into the board's box would bend. */
export const DEEPEST = 5;
/** How far a round edge may fall off from its outermost point where a tab still meets it. */
const CREST = 1;
/** Mouse bites follow a step of this height. */
const STEP = 0.1;

/** Where the outline comes to the edge, and keeps within `off` of it. */
function runsAlong(chords: readonly Chord[], box: Box, middle: Point, edge: Edge, off: number): Run[] {
  const [line, along] = runsAcross(edge) ? [1, 0] : [0, 1];
  const at = ({ [along]: place, [line]: level }: Point) => ({
    place: place! - middle[along]!,
    depth: Math.abs(level! - box[SIDE[edge]]),
  });
  const pieces = chords
    .map(({ a, b }) => [at(a), at(b)].sort((one, other) => one.place - other.place))
    .map(([from, to]) => ({ from: from!, to: to!, least: Math.min(from!.depth, to!.depth) }))
    .filter(({ from, to }) => Math.max(from.depth, to.depth) <= off)
    // Steep ones are the sides of a step.
    .filter(({ from, to }) => Math.abs(to.depth - from.depth) <= to.place - from.place)
    .sort((a, b) => a.from.place - b.from.place);
  const joined: typeof pieces = [];
  for (const piece of pieces) {
    const last = joined.at(-1);
    if (!last || piece.from.place > last.to.place + SAME || Math.abs(piece.from.depth - last.to.depth) > STEP) {
      joined.push(piece);
      continue;
    }
    if (piece.to.place > last.to.place) last.to = piece.to;
    last.least = Math.min(last.least, piece.least);
  }
  return joined
    .filter(({ from, to, least }) => to.place - from.place > SHORTEST_RUN && least <= ASKEW)
    .map(({ from, to }) => [round3(from.place), round3(to.place)]);
}

const straightRuns = (chords: readonly Chord[], box: Box, middle: Point, edge: Edge): Run[] =>
  runsAlong(
    chords.filter(({ arc }) => !arc),
    box,
    middle,
    edge,
    ASKEW,
  );

/** The straight runs but for the crests of roundings: those that fall off gently to both sides, almost as far again. */
function cutRuns(chords: readonly Chord[], box: Box, middle: Point, edge: Edge): Run[] {
  const lines = chords.filter(({ arc }) => !arc);
  const gentle = runsAlong(lines, box, middle, edge, CREST);
  return straightRuns(lines, box, middle, edge).filter(([from, to]) => {
    const again = 0.75 * (to - from);
    return !gentle.some(([start, end]) => from - start > again && end - to > again);
  });
}

function levelsOf(
  chords: readonly Chord[],
  things: readonly Thing[],
  box: Box,
  middle: Point,
  edge: Edge,
): EdgeLevel[] {
  const side = SIDE[edge];
  const depth = (at: number) => Math.abs(at - box[side]);
  const drawn = chords.flatMap(({ a, b, arc }) => (arc ? [] : boxOf([a, b])[side]));
  const places = [box[side]];
  for (const at of drawn.filter((at) => depth(at) <= DEEPEST).sort((a, b) => depth(a) - depth(b)))
    if (Math.abs(at - places.at(-1)!) > ASKEW) places.push(at);

  const level = (outline: Box, runs: Run[], round: boolean): EdgeLevel[] => {
    const walls = runs.length > 0 ? inFront(chords, outline, middle, edge) : [];
    const open = runs.filter(([from, to]) => walls.every(([start, end]) => end <= from + SAME || start >= to - SAME));
    return open.length > 0 ? [{ runs: open, walls, items: nearEdges(things, outline, middle, [edge]), round }] : [];
  };
  return [
    ...places
      .map((at) => ({ ...box, [side]: at }))
      .flatMap((outline) => level(outline, straightRuns(chords, outline, middle, edge), false)),
    ...level(box, runsAlong(chords, box, middle, edge, CREST), true),
  ];
}

/** The pieces of the outline that lie in front of a level. */
function inFront(chords: readonly Chord[], box: Box, middle: Point, edge: Edge): Run[] {
  const along = runsAcross(edge) ? 0 : 1;
  return chords
    .filter(({ a, b }) => depthAt(box, boxOf([a, b]), edge) < -ASKEW)
    .map(({ a, b }) => [Math.min(a[along], b[along]) - middle[along], Math.max(a[along], b[along]) - middle[along]]);
}

// What lies near it

interface Thing extends Pick<NearEdgeItem, "ref" | "what"> {
  kind: "copper" | "part";
  box: Box;
  /** With the space round a module's antenna in which nothing is to stand. */
  free: Box | null;
  /** Of a part, as far as its footprint draws it. */
  body?: Box | undefined;
  /** What is not fitted takes no room, but its place past the edge does once somebody fits it. */
  fitted: boolean;
  /** Made only for what lies near the outline: a large board has thousands of pads. */
  shape(): CopperShape;
}

function thingsOn(board: BoardFile, footprints: FootprintInfo[], outline: Box): Thing[] {
  const names = boardNames(board);
  const things: Thing[] = tracks(board).map(({ kind, points, width, layers }) => ({
    kind: "copper",
    ref: null,
    what: kind === "via" ? "via" : `track on ${layerLabel(layers[0]!, names)}`,
    box: grow(boxOf(points), width / 2),
    free: null,
    fitted: true,
    shape: () => lineShape(arcPoints(points), width / 2),
  }));
  for (const part of [undefined, ...footprints])
    for (const { ring, layer } of drawnCopper(board, part))
      things.push({
        kind: "copper",
        ref: part?.reference ?? null,
        what: `copper ${part ? `of ${part.reference}` : `on ${layerLabel(layer, names)}`}`,
        box: boxOf(ring),
        free: null,
        fitted: true,
        shape: () => ({ parts: [{ pts: ring, radius: 0 }] }),
      });
  // Several footprints may be one part by their reference, but not those that have none of their own, as "REF**".
  const partOf = (footprint: FootprintInfo) => (/\d/.test(footprint.reference) ? footprint.reference : footprint);
  const rooms = new Map<string | FootprintInfo, Box>();
  const spaces = new Map<string | FootprintInfo, Box>();
  const bodies = new Map<string | FootprintInfo, Box>();
  for (const footprint of footprints) {
    const { pads } = footprint;
    const part = partOf(footprint);
    const drawnOn = (layers: ReadonlySet<string>) =>
      footprintChords(footprint, layers, (name) => board.layer(name)).flatMap(({ a, b }) => [a, b]);
    const [courtyard, body] = [drawnOn(COURTYARD), drawnOn(BODY)];
    // Imported footprints often have no courtyard, and of the body only a dot at pin 1.
    const onPads =
      courtyard.length > 0 ? [] : padBoxes(footprint).flatMap(({ box, copper }) => (copper ? boxCorners(box) : []));
    const hasBody = pads.length > 0 && !footprint.libId.startsWith(CARD_SOCKETS);
    const points = [...courtyard, ...(hasBody ? body : []), ...onPads.filter((corner) => boxHolds(outline, corner))];
    if (points.length === 0) continue;
    const drawnBox = boxOf(points);
    const room = pads.length > 0 ? withoutFreeSpace(board, footprint, drawnBox) : drawnBox;
    if (room !== drawnBox) spaces.set(part, drawnBox);
    rooms.set(part, boxOf(boxCorners(room), rooms.get(part)));
    if (body.length > 0 && pads.length > 0) bodies.set(part, boxOf(body, bodies.get(part)));
  }
  for (const footprint of footprints) {
    const { reference: ref, pads } = footprint;
    const fitted = isFitted(footprint);
    for (const [i, { box, copper }] of padBoxes(footprint).entries()) {
      const shape = () => padShape(footprint, childrenOf(glance(footprint.node), "pad")[i]!);
      const what = isVia(footprint) ? "via" : `pad of ${ref}`;
      if (copper) things.push({ kind: "copper", ref, what, box, free: null, fitted: true, shape });
    }
    const part = partOf(footprint);
    const room = isVia(footprint) ? undefined : rooms.get(part);
    const isHole = pads.length > 0 && pads.every(({ type }) => type === "np_thru_hole");
    if (room && (fitted || !isHole))
      things.push({
        kind: "part",
        ref,
        what: ref,
        box: room,
        free: spaces.get(part) ?? null,
        body: bodies.get(part),
        fitted,
        shape: () => ({ parts: [{ pts: boxCorners(room), radius: 0 }] }),
      });
  }
  return things;
}

/** Mouse bites lie at most so far inside the outline, in mm: their offset, radius and clearance. */
const RIM = 4;

function rimOf(things: readonly Thing[], chords: readonly Chord[]): RimItem[] {
  const outline = new SpatialIndex<Chord>();
  for (const chord of chords) outline.add(chord, boxOf([chord.a, chord.b]), [EVERY_LAYER]);
  return things.flatMap(({ kind, ref, what, box, fitted, shape }) =>
    fitted && outline.query(grow(box, RIM), null).length > 0 ? [{ kind, ref, what, box, shape: shape() }] : [],
  );
}

const lineShape = ([first, ...rest]: readonly Point[], radius: number): CopperShape => ({
  parts:
    rest.length > 0 ? rest.map((b, i) => ({ pts: [rest[i - 1] ?? first!, b], radius })) : [{ pts: [first!], radius }],
});

const COURTYARD: ReadonlySet<string> = new Set(["F.CrtYd", "B.CrtYd"]);
/** With the body, which reaches past the courtyard where a part lies down over the board's edge. */
const BODY: ReadonlySet<string> = new Set(["F.Fab", "B.Fab"]);

function nearEdges(
  things: readonly Thing[],
  outline: Box,
  middle: Point,
  edges: readonly Edge[] = EDGES,
): NearEdgeItem[] {
  // parts that wait beside the board are near no edge
  const onBoard = things.filter(({ box }) => boxesMeet(outline, box));
  return onBoard.flatMap(({ kind, ref, what, box, body, fitted }) =>
    edges.flatMap((edge): NearEdgeItem[] => {
      const depth = depthAt(outline, box, edge);
      if (!(depth < (fitted ? NEAR : 0))) return [];
      const bodyDepth = body ? depthAt(outline, body, edge) : depth;
      const [from, to] = runsAcross(edge)
        ? [box.x1 - middle[0], box.x2 - middle[0]]
        : [box.y1 - middle[1], box.y2 - middle[1]];
      return [
        {
          edge,
          kind: kind === "part" && depth < 0 ? "overhang" : kind,
          ref,
          what,
          from: round3(from),
          to: round3(to),
          depth: round3(depth),
          ...(depth < 0 && bodyDepth > depth && { body: round3(bodyDepth) }),
          fitted,
        },
      ];
    }),
  );
}

const depthAt = (outline: Box, box: Box, edge: Edge): number =>
  ({
    top: box.y1 - outline.y1,
    bottom: outline.y2 - box.y2,
    left: box.x1 - outline.x1,
    right: outline.x2 - box.x2,
  })[edge];

/** Whether a part stands there. One of no type takes no room, whatever is bought for it. */
export function isFitted(footprint: FootprintInfo): boolean {
  const { type, dnp, excludeFromPos, boardOnly } = fabAttributes(footprint);
  return type !== "other" && !dnp && !excludeFromPos && !boardOnly;
}

/** Each pad's extent on the board. One that is turned by an odd angle takes the square that it fits in at any. */
export const padBoxes = ({ pads }: FootprintInfo): { box: Box; copper: boolean }[] =>
  pads.map(({ at, angle, size, shape, box, type, layers }) => ({
    box:
      Math.round(angle) % 90 === 0 || shape === "custom"
        ? box
        : boxOf([...boxCorners(grow(boxOf([at]), Math.hypot(...size) / 2)), ...boxCorners(box)]),
    copper: type !== "np_thru_hole" && layers.some((layer) => layer.endsWith(".Cu")),
  }));

/** What is near the edges of a board as it is made. */
export const present = ({ items, absent }: Pick<PanelFacts, "items" | "absent">): NearEdgeItem[] =>
  items.filter(({ ref }) => ref === null || !absent.includes(ref));

const overhangAt = (items: readonly NearEdgeItem[], edge: Edge): EdgeOverhang =>
  overhangOf(items.filter((item) => item.edge === edge));

function overhangOf(items: readonly Pick<NearEdgeItem, "ref" | "depth">[]): EdgeOverhang {
  const past = items.filter(({ ref, depth }) => depth < 0 && ref !== null);
  return {
    mm: Math.max(0, ...past.map(({ depth }) => round2(-depth))),
    refs: [...new Set(past.map(({ ref }) => ref!))],
  };
}

const antennasPast = (things: readonly Thing[], outline: Box) =>
  forEdges((edge) =>
    overhangOf(
      things.flatMap(({ ref, box, free }) =>
        free && boxesMeet(outline, box) ? { ref, depth: depthAt(outline, free, edge) } : [],
      ),
    ),
  );

function originsPast(things: readonly Thing[], footprints: readonly FootprintInfo[], outline: Box): EdgeOverhang {
  const onBoard = new Set(things.filter(({ box }) => boxesMeet(outline, box)).map(({ ref }) => ref));
  const depth = (at: Point) => Math.min(...EDGES.map((edge) => depthAt(outline, boxOf([at]), edge)));
  return overhangOf(
    footprints.flatMap(({ reference: ref, at }) => (onBoard.has(ref) ? { ref, depth: depth(at) } : [])),
  );
}

const SILK: ReadonlySet<string> = new Set(["F.SilkS", "B.SilkS"]);

function silkPast(board: BoardFile, footprints: readonly FootprintInfo[], outline: Box) {
  const drawn = footprints
    .filter(({ pads }) => pads.length > 0)
    .map((footprint) => {
      const chords = footprintChords(footprint, SILK, (name) => board.layer(name));
      return { ref: footprint.reference, box: boxOf(chords.flatMap(({ a, b }) => [a, b])), pads: padBoxes(footprint) };
    })
    // parts that wait beside the board are near no edge
    .filter(({ box, pads }) => [box, ...pads.map((pad) => pad.box)].some((one) => boxesMeet(outline, one)));
  return forEdges((edge) => overhangOf(drawn.map(({ ref, box }) => ({ ref, depth: depthAt(outline, box, edge) }))));
}

/** An anchor nearer to the middle than this would hardly show a turn. */
const ANCHOR_OFF = 2;

/** The part farthest from the middle that is on the board once only. */
function anchorOf(footprints: readonly FootprintInfo[], box: Box, [cx, cy]: Point): PanelAnchor | null {
  const count = new Map<string, number>();
  for (const { reference } of footprints) count.set(reference, (count.get(reference) ?? 0) + 1);
  let anchor: PanelAnchor | null = null;
  let farthest = ANCHOR_OFF;
  for (const { reference: ref, at, pads } of footprints) {
    const [x, y] = at;
    if (ref === "" || count.get(ref) !== 1 || isKikitFeature({ reference: ref }) || pads.length === 0) continue;
    if (x < box.x1 || x > box.x2 || y < box.y1 || y > box.y2) continue;
    const off = Math.hypot(x - cx, y - cy);
    if (off <= farthest) continue;
    farthest = off;
    anchor = { ref, dx: round4(x - cx), dy: round4(y - cy) };
  }
  return anchor;
}
