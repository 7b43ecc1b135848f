// Antennas drawn in tracks. Their copper is on the net of the line that feeds them, and no
// rule on lines is meant for it.

import { type BoardFile, copperLayers, segmentDistance } from "@gavrovesk/kicad/board";
import { openEnds } from "@gavrovesk/kicad/route";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { runsBy } from "../../../impedance/runs.js";
import { copperByNet } from "../survey.js";
import { antennaRoomAt } from "./antennas.js";
import { type NetCopper, type Routed, type Seg, samples } from "./nets.js";
import { referenceLayers, referencesOf } from "./planes.js";

/** In mm. */
const STEP = 0.25;
const TOUCHING = 0.001;

export const withoutArms = (routed: Routed): Routed => ({
  ...routed,
  nets: routed.nets.map((net) => (net.row?.kind === "rf" ? { ...net, segs: lineOf(routed.board, net) } : net)),
});

/** A feed's tracks without those that go on past the planes of all layers to an open end. */
export function lineOf(board: BoardFile, { name, segs, pads }: NetCopper): Seg[] {
  const tips = pads.length > 0 ? openEnds(board, name, copperByNet(board).get(name) ?? []).map(({ tip }) => tip) : [];
  const planeOn = referencesOf(board);
  const planes = tips.length > 0 ? copperLayers(board.layers.copper).flatMap((layer) => planeOn(layer) ?? []) : [];
  const isBare = (point: Point) => !planes.some((plane) => plane.holds(point));
  const reached = tips.filter(isBare);
  if (planes.length === 0 || reached.length === 0) return segs;

  const pieces = segs.flatMap((seg) => piecesOf(seg, isBare));
  const bare = new Set(pieces.filter((piece) => piece.isBare));
  const arm = new Set<Piece>();
  for (const point of reached)
    for (const piece of bare) {
      const { a, b } = piece.seg;
      if (segmentDistance(point, a, b) > TOUCHING) continue;
      bare.delete(piece);
      arm.add(piece);
      reached.push(a, b);
    }
  return pieces.flatMap((piece) => (arm.has(piece) ? [] : piece.seg));
}

interface Piece {
  seg: Seg;
  isBare: boolean;
}

/** What of a track lies over a plane, and what beside it. They meet at the last point that is still over it. */
export function piecesOf(seg: Seg, isBare: (point: Point) => boolean): Piece[] {
  const places = samples(seg, STEP).map((at) => ({ at, isBare: isBare(at) }));
  const runs = runsBy(places, (place) => `${place.isBare}`);
  const ends = runs.map((run, i) => (run[0]!.isBare ? runs[i + 1]?.[0] : run.at(-1))?.at ?? seg.b);
  return runs.flatMap(([first], i) => {
    const [a, b] = [ends[i - 1] ?? seg.a, ends[i]!];
    const length = distance(a, b);
    return length > 0 || runs.length === 1 ? { seg: { ...seg, a, b, length }, isBare: first!.isBare } : [];
  });
}

/** Whether a place on a layer lies in the room of the antenna that some nets lead to, which wants no plane next to it. */
export const isInAntennaRoom = (
  board: BoardFile,
  layers: readonly string[],
  layer: string,
  at: Point,
  nets: readonly string[],
): boolean => referenceLayers(layers, layer).some((each) => antennaRoomAt(board, each, at, nets) !== undefined);
