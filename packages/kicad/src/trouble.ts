// Where on the board a DRC finding's trouble is. KiCad's report gives each item's own place only: the start of a track,
// a drawn line or a zone, and a footprint's anchor. They may lie centimetres from what is wrong.

import type { Box } from "@gavrovesk/protocol/box";
import { type Finding, type FindingItem, findingPlace, partIn } from "@gavrovesk/protocol/kicad/reports";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type BoardFile, onBoard, segmentDistance } from "./board.js";
import { type CstList, type CstNode, firstOf, glance } from "./cst.js";
import { boardOutline, courtyardLines, GRAPHICS, shapeChords } from "./geometry.js";
import { arcPoints, type BoardPad, type CopperItem, copperItems, nearestOn, openEnds, padsOf } from "./route.js";
import { once } from "./util.js";
import { allZones } from "./zones.js";

type About = Pick<Finding, "type" | "items">;
type Line = readonly Point[];
type Edge = [a: Point, b: Point];

/** `board` is the one that KiCad checked. */
export function troubleAt(board: BoardFile, about: About): Point | undefined {
  const place = findingPlace(about.items);
  return place && (troubleOn(board, about) ?? [place.x, place.y]);
}

/** So many pairs of points, as two large planes have, take a second. */
const MOST = 2e7;

/** Undefined for a finding whose own place is as good, or that is about all of one thing. */
export function troubleOn(board: BoardFile, { type, items }: About): Point | undefined {
  const place = findingPlace(items);
  const item = items.find(({ x, y }) => x === place?.x && y === place?.y);
  if (!item || isEdge(item)) return undefined;
  const track = trackOf(board, item);
  if (type === "track_dangling") {
    const end = track?.net && openEnds(board, track.net).find((end) => end.item.uuid === track.uuid);
    return end ? rounded(end.tip) : undefined;
  }
  const others = items.filter((other) => other !== item);
  const layer = others.length > 0 ? copperLayerOf(board, items) : undefined;
  const own = others.length > 0 ? linesOf(board, item, layer) : [];
  const beside = own.length > 0 ? others.flatMap((other) => reachOf(board, other, layer)) : [];
  const count = (lines: readonly Line[]) => lines.reduce((sum, { length }) => sum + length, 0);
  if (count(own) * count(beside) > MOST) return undefined;
  const edges = beside.flatMap(edgesAlong);
  let nearest: { at: Point; gap: number } | undefined;
  for (const line of own) {
    const at = nearestOn(line, edges);
    if (!at) continue;
    const gap = edges.reduce((least, [a, b]) => Math.min(least, segmentDistance(at, a, b)), Number.POSITIVE_INFINITY);
    if (!nearest || gap < nearest.gap) nearest = { at, gap };
  }
  return nearest && rounded(nearest.at);
}

const rounded = ([x, y]: Point): Point => [round3(x), round3(y)];

const isEdge = ({ description }: FindingItem) => /\bEdge\.Cuts\b/.test(description);

/** Where a zone is looked at: a track's layer, or the one that an item names. */
function copperLayerOf(board: BoardFile, items: readonly FindingItem[]): string | undefined {
  const [track] = items.flatMap((item) => trackOf(board, item) ?? []);
  return track?.layers[0] ?? items.flatMap(({ description }) => / on (\S+\.Cu)\b/.exec(description)?.[1] ?? [])[0];
}

/** What another item can be met at: at least its own place. */
function reachOf(board: BoardFile, item: FindingItem, layer: string | undefined): Line[] {
  if (isEdge(item)) return outlineOf(board).chords.map(({ a, b }) => [a, b]);
  const lines = linesOf(board, item, layer);
  return lines.length > 0 || item.x === null || item.y === null ? lines : [[[item.x, item.y]]];
}

/** The lines that an item is drawn by; none for one that is small, as a via or a text. */
function linesOf(board: BoardFile, item: FindingItem, layer: string | undefined): Line[] {
  const track = trackOf(board, item);
  if (track) return [arcPoints(track.points)];
  const { uuid, description } = item;
  const zone = uuid === null ? undefined : zonesOf(board).get(uuid);
  if (zone) return ((layer && zone.fills.get(layer)) || zone.outline).map(closed);
  const ref = partIn(item);
  if (ref === undefined) return uuid === null ? [] : [drawnBy(drawingsOf(board).get(uuid))];
  if (description.startsWith("Pad ")) {
    const isIt = (pad: BoardPad) => pad.ref === ref && pad.at[0] === item.x && pad.at[1] === item.y;
    return padsOf(board).flatMap((pad) =>
      isIt(pad) && isLarge(pad.box) ? pad.shape.parts.map(({ pts }) => closed(pts)) : [],
    );
  }
  // A panel has several of a name.
  const parts = board.footprints().filter(({ reference }) => reference === ref);
  if (description.startsWith("Footprint "))
    return parts
      .flatMap((part) => courtyardLines(board, part))
      .flatMap(({ chords }) => chords.map(({ a, b }) => [a, b]));
  return parts.map(({ node, at, angle }) => {
    const drawn = glance(node).items.find((one) => isDrawing(one) && firstOf(one, "uuid") === uuid);
    return drawnBy(drawn as CstList | undefined).map((point) => onBoard(at, angle, point));
  });
}

/** In mm: from there on the middle of a pad may be far from its edge. */
const LARGE = 2;
const isLarge = ({ x1, y1, x2, y2 }: Box) => Math.max(x2 - x1, y2 - y1) > LARGE;

const isDrawing = (item: CstNode): item is CstList => item.kind === "list" && GRAPHICS.test(item.name);

function drawnBy(drawing: CstList | undefined): Line {
  const chords = drawing ? shapeChords(glance(drawing)) : [];
  return chords[0] ? [chords[0].a, ...chords.map(({ b }) => b)] : [];
}

const closed = (ring: Line): Line => (ring.length > 2 ? [...ring, ring[0]!] : ring);

/** A point alone is an edge without length. */
const edgesAlong = (line: Line): Edge[] =>
  line.length === 1 ? [[line[0]!, line[0]!]] : line.slice(1).map((b, i) => [line[i]!, b]);

const outlineOf = once((board: BoardFile) => boardOutline(board));
const zonesOf = once((board: BoardFile) => new Map(allZones(board).map((zone) => [zone.uuid, zone])));
const drawingsOf = once(
  (board: BoardFile) => new Map(board.root.items.filter(isDrawing).map((item) => [firstOf(item, "uuid") ?? "", item])),
);

const trackOf = (board: BoardFile, { uuid }: FindingItem): CopperItem | undefined =>
  uuid === null ? undefined : tracksOf(board).get(uuid);

const tracksOf = once(
  (board: BoardFile) =>
    new Map(copperItems(board).flatMap((item) => (item.kind === "via" ? [] : [[item.uuid, item] as const]))),
);
