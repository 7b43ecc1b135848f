// Where on the board a DRC finding's trouble is. KiCad's report gives each item's own place only, and a track's is its
// start, which may lie centimetres from where it comes too close to another one.

import { type Finding, type FindingItem, findingPlace } from "@gavrovesk/protocol/kicad/reports";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { BoardFile } from "./board.js";
import { boardOutline } from "./geometry.js";
import { arcPoints, type CopperItem, copperItems, nearestOn, openEnds } from "./route.js";
import { once } from "./util.js";
import { zones } from "./zones.js";

type About = Pick<Finding, "type" | "items">;

/** `board` is the one that KiCad checked. */
export function troubleAt(board: BoardFile, about: About): Point | undefined {
  const place = findingPlace(about.items);
  return place && (troubleOnTrack(board, about) ?? [place.x, place.y]);
}

/** Undefined for a finding that has a better place than a track's, or is about all of the track. */
export function troubleOnTrack(board: BoardFile, { type, items }: About): Point | undefined {
  const place = findingPlace(items);
  const item = items.find(({ x, y }) => x === place?.x && y === place?.y);
  const track = place && item && trackOf(board, item);
  if (!track) return undefined;
  const others = items.filter((other) => other !== item).flatMap((other) => edgesOf(board, track, other));
  const at =
    type === "track_dangling" && track.net !== null
      ? openEnds(board, track.net).find(({ item }) => item.uuid === track.uuid)?.tip
      : nearestOn(arcPoints(track.points), others);
  return at && [round3(at[0]), round3(at[1])];
}

type Edge = [a: Point, b: Point];

/** The lines that an item is drawn by, as far as a track on that layer can come close to them. */
function edgesOf(board: BoardFile, { layers }: CopperItem, item: FindingItem): Edge[] {
  const other = trackOf(board, item);
  if (other) return edgesAlong(arcPoints(other.points));
  if (/\bEdge\.Cuts\b/.test(item.description)) return outlineOf(board).chords.map(({ a, b }) => [a, b]);
  const zone = zones(board).find(({ uuid }) => uuid === item.uuid);
  const rings = zone?.fills.get(layers[0]!) ?? zone?.outline ?? [];
  return rings.flatMap((ring) => edgesAlong([...ring, ring[0]!]));
}

const edgesAlong = (line: readonly Point[]): Edge[] => line.slice(1).map((b, i) => [line[i]!, b]);

const outlineOf = once((board: BoardFile) => boardOutline(board));

const trackOf = (board: BoardFile, { uuid }: FindingItem): CopperItem | undefined =>
  uuid === null ? undefined : tracksOf(board).get(uuid);

const tracksOf = once(
  (board: BoardFile) =>
    new Map(copperItems(board).flatMap((item) => (item.kind === "via" ? [] : [[item.uuid, item] as const]))),
);
