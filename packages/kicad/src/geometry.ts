// Reads a board's drawings, courtyards, tracks, rule areas and holes as plain geometry in board millimetres,
// y downward. What a footprint holds is placed on the board in whole nanometres, as KiCad places it; only
// its zones already stand in board coordinates. Nothing here fails on a board's content: what is missing
// reads as zero, empty or null.

import { type Box, boxesMeet, boxOf } from "@gavrovesk/protocol/box";
import { arcEnds } from "@gavrovesk/protocol/kicad/arcs";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import type { Point } from "@gavrovesk/protocol/point";
import { eachLine } from "@gavrovesk/protocol/scanlines";
import {
  arcThrough,
  type BoardFile,
  bezier,
  copperLayers,
  type FootprintInfo,
  insidePolygon,
  netName,
  onBoard,
  ptsOf,
  writtenLayers,
} from "./board.js";
import { atomsOf, type CstList, child, childrenOf, firstOf, glance } from "./cst.js";
import { numberOf } from "./util.js";
import { FORMATS } from "./versions.js";

export { boxOf };

/** One straight piece of a drawing. */
export interface Chord {
  a: Point;
  b: Point;
  /** Whether it belongs to a flattened arc, circle or curve. */
  arc: boolean;
}

export interface BoardOutline {
  chords: Chord[];
  box: Box | null;
}

export interface Courtyard {
  ref: string;
  side: "front" | "back";
  box: Box;
}

export interface TrackInfo {
  kind: "segment" | "arc" | "via";
  points: Point[];
  /** A track's width or a via's diameter. */
  width: number;
  /** A track's one layer, or every copper layer that a via spans. */
  layers: string[];
  net: string | null;
}

/** What an area forbids; `pour` is copper pour. */
export interface Forbidden {
  tracks: boolean;
  vias: boolean;
  pads: boolean;
  pour: boolean;
  footprints: boolean;
}

/** An area with rules, which KiCad holds as a zone without copper. */
export interface RuleArea {
  name: string;
  /** The footprint that holds it; null for the board's own. */
  ref: string | null;
  /** Wildcards such as *.Cu stay. */
  layers: string[];
  points: Point[];
  box: Box;
  no: Forbidden;
}

export interface FabAttributes {
  type: "smd" | "through_hole" | "other";
  /** As its mark or its value says. */
  dnp: boolean;
  /** Only its value says so. */
  unmarked: boolean;
  excludeFromBom: boolean;
  excludeFromPos: boolean;
  boardOnly: boolean;
}

export interface PadHole {
  ref: string;
  /** The pad's number. */
  pad: string;
  at: Point;
  /** The hole's diameter, or a slot's smaller width. */
  drill: number;
  plated: boolean;
}

type LayerName = (written: string) => string;

const asWritten: LayerName = (name) => name;

// Boxes and points

/** Whether a box holds nothing, or a bound is no number. */
export function isEmptyBox(box: Box): boolean {
  return !(box.x2 >= box.x1 && box.y2 >= box.y1);
}

/** In mm: what is smaller is a mark at pin 1, which imported footprints have in place of the part's body. */
const BODY = 0.5;

/** Whether what a footprint draws for the assembly may be the part itself. */
export const isBody = ({ x1, y1, x2, y2 }: Box): boolean => Math.max(x2 - x1, y2 - y1) >= BODY;

/** How far two boxes are apart: 0 when they touch or overlap. */
export function rectGap(a: Box, b: Box): number {
  const dx = Math.max(0, a.x1 - b.x2, b.x1 - a.x2);
  const dy = Math.max(0, a.y1 - b.y2, b.y1 - a.y2);
  return Math.sqrt(dx * dx + dy * dy);
}

/** The point that a list such as (start x y) holds. */
export function xy(list: CstList | undefined): Point {
  const [x, y] = atomsOf(list);
  return [numberOf(x), numberOf(y)];
}

const pointIn = (list: CstList, name: string) => xy(child(list, name));

// Drawings

/** The names of graphic items, on a board and in a footprint. */
export const GRAPHICS = /^(?:gr|fp)_(?:line|arc|circle|rect|poly|curve)$/;

/** The chords from point to point. */
export function chain(points: readonly Point[], arc: boolean, closed = false): Chord[] {
  const chords = points.slice(1).map((b, i): Chord => ({ a: points[i]!, b, arc }));
  if (closed && points.length > 2) chords.push({ a: points[points.length - 1]!, b: points[0]!, arc });
  return chords;
}

/** A circle as a closed polyline of 5° steps: the last point repeats the first. */
export function circlePoints([x, y]: readonly [x: number, y: number], radius: number): Point[] {
  return Array.from({ length: 73 }, (_, i) => {
    const angle = (2 * Math.PI * i) / 72;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
  });
}

/** The polyline of a drawn arc, or of a track's. */
export function arcOf(item: CstList): Point[] {
  const angle = firstOf(item, "angle");
  return arcThrough(...arcEnds((name) => pointIn(item, name), angle === undefined ? undefined : numberOf(angle)));
}

/** The layer that an item names, as written. */
export function itemLayer(item: CstList): string {
  return firstOf(item, "layer") ?? "";
}

/** A graphic item's centre line or outline, in the item's own frame. */
export function shapeChords(item: CstList): Chord[] {
  switch (GRAPHICS.test(item.name) ? item.name.slice(3) : "") {
    case "line":
      return chain([pointIn(item, "start"), pointIn(item, "end")], false);
    case "arc":
      return chain(arcOf(item), true);
    case "circle": {
      const centre = pointIn(item, "center");
      const end = pointIn(item, "end");
      return chain(circlePoints(centre, Math.hypot(end[0] - centre[0], end[1] - centre[1])), true);
    }
    case "rect": {
      const [x1, y1] = pointIn(item, "start");
      const [x2, y2] = pointIn(item, "end");
      const corners: Point[] = [
        [x1, y1],
        [x2, y1],
        [x2, y2],
        [x1, y2],
      ];
      return chain(corners, false, true);
    }
    case "poly":
      return chain(ptsOf(child(item, "pts")), false, true);
    case "curve":
      return chain(bezier(ptsOf(child(item, "pts"))), true);
    default:
      return [];
  }
}

/** What a footprint draws on some layers, on the board. */
export function footprintChords(
  footprint: Pick<FootprintInfo, "node" | "at" | "angle">,
  layers: ReadonlySet<string>,
  layer: LayerName = asWritten,
): Chord[] {
  return placedChords(footprint, graphicsOn(glance(footprint.node), layers, layer));
}

function placedChords({ at, angle }: Pick<FootprintInfo, "at" | "angle">, items: readonly CstList[]): Chord[] {
  const place = (point: Point) => onBoard(at, angle, point);
  return items.flatMap((item) => shapeChords(item).map(({ a, b, arc }) => ({ a: place(a), b: place(b), arc })));
}

function graphicsOn(list: CstList, layers: ReadonlySet<string>, layer: LayerName): CstList[] {
  const found: CstList[] = [];
  for (const item of list.items) {
    if (item.kind !== "list" || !GRAPHICS.test(item.name)) continue;
    const read = glance(item);
    if (layers.has(layer(itemLayer(read)))) found.push(read);
  }
  return found;
}

const EDGE: ReadonlySet<string> = new Set(["Edge.Cuts"]);

/**
 * What is drawn on Edge.Cuts, by the board first and then by its footprints; the pieces are not joined into loops. A
 * notch that a connector brings along is none of the board's while the part still waits beside it.
 */
export function boardOutline(
  board: BoardFile,
  footprints = board.footprintsWith(writtenLayers(board, EDGE)),
): BoardOutline {
  const layer = (name: string) => board.layer(name);
  const own = graphicsOn(board.root, EDGE, layer).flatMap(shapeChords);
  const isThere = (chords: readonly Chord[]) => own.length === 0 || boxesMeet(chordBox(chords), chordBox(own));
  const brought = footprints.map((footprint) => footprintChords(footprint, EDGE, layer));
  const chords = [...own, ...brought.filter(isThere).flat()];
  const box = chordBox(chords);
  return { chords, box: isEmptyBox(box) ? null : box };
}

const chordBox = (chords: readonly Chord[]) => boxOf(chords.flatMap(({ a, b }) => [a, b]));

/** The extent of each footprint's courtyard, front before back. */
export const courtyards = (board: BoardFile, footprints = board.footprints()): Courtyard[] =>
  footprints.flatMap((footprint) =>
    courtyardLines(board, footprint).map(({ side, chords }) => ({
      ref: footprint.reference,
      side,
      box: chordBox(chords),
    })),
  );

/** What a footprint draws for its courtyard on each side that has one, front before back. */
export function courtyardLines(
  board: BoardFile,
  footprint: FootprintInfo,
): { side: Courtyard["side"]; chords: Chord[] }[] {
  const layer = (name: string) => board.layer(name);
  const drawn = graphicsOn(glance(footprint.node), COURTYARDS, layer);
  return (["front", "back"] as const).flatMap((side) => {
    const own = drawn.filter((item) => layer(itemLayer(item)) === (side === "front" ? "F.CrtYd" : "B.CrtYd"));
    const chords = placedChords(footprint, own);
    return chords.length === 0 ? [] : { side, chords };
  });
}

const COURTYARDS: ReadonlySet<string> = new Set(["F.CrtYd", "B.CrtYd"]);

// Copper, rule areas and footprints

/** The board's segments, arcs and vias, in file order. */
export function tracks(board: BoardFile): TrackInfo[] {
  const nets = board.netTable();
  const found: TrackInfo[] = [];
  for (const node of board.root.items) {
    if (node.kind !== "list" || !isTrack(node.name)) continue;
    const item = glance(node);
    const net = netName(child(item, "net"), nets) ?? null;
    found.push({
      kind: node.name,
      ...(node.name === "via" ? viaGeometry(board, item) : trackGeometry(board, item)),
      net,
    });
  }
  return found;
}

const trackGeometry = (board: BoardFile, item: CstList) => ({
  points: item.name === "arc" ? arcOf(item) : [pointIn(item, "start"), pointIn(item, "end")],
  width: numberOf(firstOf(item, "width")),
  layers: [board.layer(itemLayer(item))],
});

const viaGeometry = (board: BoardFile, item: CstList) => ({
  points: [pointIn(item, "at")],
  width: numberOf(firstOf(item, "size")),
  layers: viaSpan(board, item),
});

export function isTrack(name: string): name is "segment" | "arc" | "via" {
  return name === "segment" || name === "arc" || name === "via";
}

/** Every copper layer that a via spans. It names two layers, in either order. */
export function viaSpan(board: BoardFile, via: CstList): string[] {
  const copper = copperLayers(board.layers.copper);
  const [first = "F.Cu", second = "B.Cu"] = atomsOf(child(via, "layers"));
  const from = copper.indexOf(board.layer(first));
  const to = copper.indexOf(board.layer(second));
  return from < 0 || to < 0 ? copper : copper.slice(Math.min(from, to), Math.max(from, to) + 1);
}

/**
 * Tells whether a via asks for its hole to be filled, or capped over that; the board says so for
 * those that say nothing or "none".
 */
export function viaAsks(board: BoardFile, what: "filling" | "capping"): (via: CstList) => boolean {
  const forAll = firstOf(child(board.root, "setup") ?? board.root, what);
  return (via) => {
    const own = firstOf(via, what) ?? "none";
    return (own === "none" ? forAll : own) === "yes";
  };
}

/** What a zone's keepout list forbids; null for a zone without one. */
export function forbiddenBy(zone: CstList): Forbidden | null {
  const keepout = child(zone, "keepout");
  if (keepout === undefined) return null;
  const barred = (name: string) => firstOf(keepout, name) === "not_allowed";
  return {
    tracks: barred("tracks"),
    vias: barred("vias"),
    pads: barred("pads"),
    pour: barred("copperpour"),
    footprints: barred("footprints"),
  };
}

/** A zone's rule area; null when it is a copper zone. */
export function ruleArea(
  zone: CstList,
  ref: string | null,
  place: (point: Point) => Point,
  layer: LayerName,
): RuleArea | null {
  const no = forbiddenBy(zone);
  if (no === null) return null;
  const points = childrenOf(zone, "polygon").flatMap((polygon) => ptsOf(child(polygon, "pts")).map(place));
  return {
    name: firstOf(zone, "name") ?? "",
    ref,
    layers: [...atomsOf(child(zone, "layers")), ...atomsOf(child(zone, "layer"))].map(layer),
    points,
    box: boxOf(points),
    no,
  };
}

/** The rule areas of the board, then those of its footprints. */
export function ruleAreas(board: BoardFile, footprints = board.footprints()): RuleArea[] {
  const read = (holder: CstList, ref: string | null) =>
    childrenOf(holder, "zone").flatMap(
      (zone) =>
        ruleArea(
          glance(zone),
          ref,
          (point) => point,
          (name) => board.layer(name),
        ) ?? [],
    );
  return [...read(board.root, null), ...footprints.flatMap(({ node, reference }) => read(glance(node), reference))];
}

/** The drilled holes of the footprints' pads. */
export function holes(footprints: readonly FootprintInfo[]): PadHole[] {
  const found: PadHole[] = [];
  for (const { node, reference, at, angle } of footprints) {
    for (const pad of childrenOf(glance(node), "pad")) {
      const sizes = atomsOf(child(pad, "drill"))
        .filter((atom) => atom !== "oval")
        .map((atom) => numberOf(atom))
        .filter((size) => Number.isFinite(size) && size > 0);
      if (sizes.length === 0) continue;
      found.push({
        ref: reference,
        pad: atomsOf(pad)[0] ?? "",
        at: onBoard(at, angle, pointIn(pad, "at")),
        drill: Math.min(...sizes),
        plated: atomsOf(pad)[1] !== "np_thru_hole",
      });
    }
  }
  return found;
}

/** How a footprint counts for fabrication. */
export function fabAttributes(footprint: Pick<FootprintInfo, "node" | "value" | "properties">): FabAttributes {
  const node = glance(footprint.node);
  const words = atomsOf(child(node, "attr"));
  const flag = (name: string) => words.includes(name) || firstOf(node, name) === "yes";
  const [type] = words;
  const { dnp = false, unmarked = false } = unfittedBy(flag("dnp"), footprint.value, footprint.properties);
  return {
    type: type === "smd" || type === "through_hole" ? type : "other",
    dnp,
    unmarked,
    excludeFromBom: flag("exclude_from_bom"),
    excludeFromPos: flag("exclude_from_pos_files"),
    boardOnly: flag("board_only"),
  };
}

/** Nothing but holes that the solder mask covers: before KiCad 5, vias that stand by themselves were drawn as footprints. */
export const isVia = ({ node, pads }: Pick<FootprintInfo, "node" | "pads">): boolean =>
  pads.length > 0 &&
  pads.every(({ type, layers }) => type === "thru_hole" && !layers.some((layer) => layer.endsWith(".Mask"))) &&
  !child(glance(node), "model");

// Polygons and versions

/** Of `unionArea`; the width in mm. */
const [FEWEST_STRIPS, WIDEST_STRIP] = [200, 0.1];

/** The area of a polygon by its corners, in the square of their unit. */
export function polygonArea(points: readonly (readonly [x: number, y: number])[]): number {
  if (points.length < 3) return 0;
  let sum = 0;
  let before = points[points.length - 1]!;
  for (const point of points) {
    sum += before[0] * point[1] - point[0] * before[1];
    before = point;
  }
  return Math.abs(sum) / 2;
}

/** The area that polygons cover together, added up in strips: of a plane's it is right within a hundredth. */
export function unionArea(polygons: readonly (readonly Point[])[]): number {
  const { x1, y1, x2, y2 } = boxOf(polygons.flat());
  const lines = Math.max(FEWEST_STRIPS, Math.ceil((y2 - y1) / WIDEST_STRIP));
  const pitch = (y2 - y1) / lines;
  if (!(pitch > 0)) return 0;
  let length = 0;
  const along = { left: x1, top: y1, pitch, lines, width: x2 - x1, unit: 1 };
  eachLine(
    polygons.map((ring) => [ring]),
    along,
    (_, spans, count) => {
      for (let i = 0; i < count; i += 2) length += spans[i + 1]! - spans[i]!;
    },
  );
  return length * pitch;
}

/** Whether a point lies inside a polygon, by the even-odd rule. */
export const pointInPolygon = insidePolygon;

/** The same for a board's edge, cut-outs included: its chords must close (`joinLooseEnds`). */
export function isWithin([x, y]: Readonly<Point>, chords: readonly Pick<Chord, "a" | "b">[]): boolean {
  let inside = false;
  for (const { a, b } of chords)
    if (a[1] > y !== b[1] > y && x < a[0] + ((b[0] - a[0]) * (y - a[1])) / (b[1] - a[1])) inside = !inside;
  return inside;
}

/** The KiCad release that wrote a board, from its format number and its generator's version. */
export function formatMajor(version: number, generatorVersion: string | null): number {
  const major = Number.parseInt(generatorVersion ?? "", 10);
  if (major > 0) return major;
  if (version >= FORMATS.board[10]) return 10;
  return version >= FORMATS.board[9] ? 9 : 8;
}
