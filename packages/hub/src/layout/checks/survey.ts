// What many rules look up on a board, read once for as long as the board lives.

import { type BoardFile, type FootprintInfo, type PadInfo, segmentDistance } from "@gavrovesk/kicad/board";
import { boardOutline, boxOf, courtyards, fabAttributes, isWithin } from "@gavrovesk/kicad/geometry";
import { joinLooseEnds } from "@gavrovesk/kicad/outline";
import { copperItems } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { once } from "@gavrovesk/kicad/util";
import type { Box } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { calcLayers } from "@gavrovesk/protocol/stackup";
import { type PinKind, pinFn } from "../classify/names.js";
import { edgeFacts } from "../edges.js";

export interface BoardPad extends PadInfo {
  part: FootprintInfo;
}

/** As REF.PIN. */
export const padName = ({ part, number }: Pick<BoardPad, "part" | "number">): string => `${part.reference}.${number}`;

/** A pad as one refers to its pin. */
export const pinOf = (ref: string, { number: pin, pinfunction }: PadInfo) => ({
  ref,
  pin,
  fn: pinFn({ fn: pinfunction ?? "", pin }),
});

/** A pad as the netlist has its pin. */
export const nodeOf = ({
  number: pin,
  pinfunction,
  pintype,
}: Pick<PadInfo, "number" | "pinfunction" | "pintype">): PinKind => ({
  pin,
  fn: pinfunction ?? null,
  type: pintype ?? null,
});

/** Of several footprints with one reference the first. */
export const partsOf = once((board: BoardFile): ReadonlyMap<string, FootprintInfo> => {
  const named = groupBy(board.footprints(), ({ reference }) => reference);
  return new Map([...named].map(([ref, [first]]) => [ref, first!]));
});

/** A part's first pad on a net. */
export const padOn = (board: BoardFile, ref: string, net: string): PadInfo | undefined =>
  partsOf(board)
    .get(ref)
    ?.pads.find((pad) => pad.net === net);

/** Whether a part's pins go through the board; thermal vias have the number of the flat pad that they lie in. */
export function isLeaded(part: FootprintInfo | undefined): boolean {
  const numbers = (type: PadInfo["type"]) => part?.pads.flatMap((pad) => (pad.type === type ? pad.number : [])) ?? [];
  const flat = numbers("smd");
  return numbers("thru_hole").some((number) => !flat.includes(number));
}

export const padsByNet = once((board: BoardFile): ReadonlyMap<string, readonly BoardPad[]> => {
  const pads = board.footprints().flatMap((part) => part.pads.flatMap((pad) => (pad.net ? { ...pad, part } : [])));
  return groupBy(pads, ({ net }) => net!);
});

/** Tracks, arcs and vias, in file order; those without a net are under the empty name. */
export const copperByNet = once((board: BoardFile) => groupBy(copperItems(board), ({ net }) => net ?? ""));

/** The chords have the gaps closed that KiCad closes. */
export const outlineOf = once((board: BoardFile) => {
  const { box, chords } = boardOutline(board);
  return { box, chords: joinLooseEnds(chords) };
});

export const edgesOf = once(edgeFacts);

/** In mm: a castellated pad has its centre on the outline. */
export const ON_OUTLINE = 0.01;

/** The fitted parts with a pad off the board. KiCad's DRC tells only of what crosses the edge. */
export const offBoard = once((board: BoardFile): FootprintInfo[] => {
  const { box, chords } = outlineOf(board);
  if (!box) return [];
  const isClosed = edgesOf(board).outline.open === 0;
  const isOff = ({ at }: PadInfo) =>
    !boxHolds(box, at) ||
    (isClosed && !isWithin(at, chords) && chords.every(({ a, b }) => segmentDistance(at, a, b) > ON_OUTLINE));
  return board
    .footprints()
    .filter((part) => part.pads.some(isOff) && !fabAttributes(part).dnp)
    .sort((a, b) => naturalOrder(a.reference, b.reference));
});

export const courtyardsOf = once((board: BoardFile) => courtyards(board));

/** One box for each part, over its front and back courtyards. */
export const yardsOf = once((board: BoardFile): ReadonlyMap<string, Box> => {
  const yards = new Map<string, Box>();
  for (const { ref, box } of courtyardsOf(board)) {
    const corners = [[box.x1, box.y1] as const, [box.x2, box.y2] as const];
    yards.set(ref, boxOf(corners, yards.get(ref)));
  }
  return yards;
});

/** The stackup as the field solver takes it; null when the board has none to solve on. */
export const tlineStack = (board: BoardFile) => calcLayers(readStackup(board)) ?? null;
