// A board's pads as copper, read once for each board.

import type { Box } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import {
  type BoardFile,
  type CopperShape,
  copperLayers,
  expandLayers,
  type FootprintInfo,
  type PadInfo,
  padShape,
  placeShape,
} from "../board.js";
import { atomsOf, type CstList, child, childrenOf, firstOf, glance } from "../cst.js";
import { EditError } from "../errors.js";
import { lazily, numberOf, once } from "../util.js";
import { boxOfShape, disc, stroke } from "./distance.js";
import { isExposed, wholePad } from "./wholepads.js";

export interface BoardPad {
  /** The footprint's reference. */
  ref: string;
  number: string;
  /** Its place among the footprint's pads. */
  index: number;
  /** smd, thru_hole, np_thru_hole or connect. */
  type: string;
  net: string | null;
  /** Its centre. */
  at: Point;
  shape: CopperShape;
  box: Box;
  /** The board's copper layers that it has, wildcards written out. */
  layers: string[];
  /** The smaller of its two sizes. */
  narrow: number;
  /** The same of all its copper: of a drawn pad the sizes are only those of its anchor. */
  across: number;
  /** The pad that it is a piece of, mostly itself. */
  whole: Pick<PadInfo, "size">;
  /** Whether it is the large pad under a chip, or a piece of it, which takes vias for its heat. */
  exposed: boolean;
  /** The first size of its hole; 0 without one. */
  drill: number;
  /** Its hole, which is a stroke for a slot; null without one. */
  hole: CopperShape | null;
  /** The layers on which it has a ring only when something is joined there. */
  ringless: string[];
  /** Its own clearance or the margin of its mask opening, whichever is larger; 0 when it has neither. */
  margin: number;
}

/** A pad as tracks end on it. */
export interface PadRef {
  at: Point;
  shape: CopperShape;
  /** The board's copper layers that it has. */
  layers: string[];
  net: string | null;
  smd: boolean;
  /** How narrow its copper is. */
  narrow: number;
}

/** The footprints with their pads, which are read when somebody asks for them: a run of edits makes many boards. */
const footprintsOf = once((board: BoardFile) =>
  board
    .footprints()
    .map((footprint) => lazily({ ref: () => footprint.reference, pads: () => readPads(board, footprint) })),
);

const footprintsByRef = once((board: BoardFile) => groupBy(footprintsOf(board), ({ ref }) => ref));

/** Every pad, footprint by footprint. */
export const padsOf: (board: BoardFile) => readonly BoardPad[] = once((board) =>
  footprintsOf(board).flatMap(({ pads }) => pads),
);

function readPads(board: BoardFile, footprint: FootprintInfo): BoardPad[] {
  const node = glance(footprint.node);
  const lists = childrenOf(node, "pad");
  const [clearance, maskMargin] = ["clearance", "solder_mask_margin"].map((name) => {
    const usual = firstOf(node, name);
    return (pad: CstList) => numberOf(firstOf(pad, name) ?? usual);
  });
  return footprint.pads.map((pad, index) => {
    const list = lists[index]!;
    const shape = padShape(footprint, list);
    const [drill = 0, across = drill] = atomsOf(child(list, "drill")).flatMap((atom) =>
      /^[\d.]+$/.test(atom) ? Number(atom) || 0 : [],
    );
    const layers = copperOn(board, pad.layers);
    const isMasked = pad.layers.some((layer) => layer.endsWith(".Mask"));
    const box = boxOfShape(shape);
    return {
      ref: footprint.reference,
      number: pad.number,
      index,
      type: pad.type,
      net: pad.net ?? null,
      at: pad.at,
      shape,
      box,
      layers,
      narrow: Math.min(...pad.size),
      whole: wholePad(pad, footprint),
      exposed: pad.type === "smd" && isExposed(pad, footprint),
      across: acrossPad(pad),
      drill,
      hole: drill > 0 ? placeShape(oval(drill, across), pad.at, pad.angle) : null,
      ringless: drill > 0 ? ringlessOn(list, layers) : [],
      margin: Math.max(0, clearance!(list), isMasked ? maskMargin!(list) : 0),
    };
  });
}

/** How narrow a pad's copper is. */
export const acrossPad = ({ shape, size, box: { x1, y1, x2, y2 } }: Pick<PadInfo, "shape" | "size" | "box">): number =>
  Math.min(...(shape === "custom" ? [x2 - x1, y2 - y1] : size));

function oval(width: number, height: number): CopperShape {
  if (width === height) return disc([0, 0], width / 2);
  const narrow = Math.min(width, height);
  const [x, y] = [(width - narrow) / 2, (height - narrow) / 2];
  return stroke([-x, -y], [x, y], narrow);
}

/** Those of a pad's or via's layers from which KiCad removes an unused ring. */
export function ringlessOn(item: CstList, layers: readonly string[]): string[] {
  const isOn = (name: string) => child(item, name) !== undefined && firstOf(item, name) !== "no";
  if (!isOn("remove_unused_layers")) return [];
  return isOn("keep_end_layers") ? layers.slice(1, -1) : [...layers];
}

/** The board's copper layers among some layers, wildcards written out. */
export function copperOn(board: BoardFile, layers: Iterable<string>): string[] {
  const copper = copperLayers(board.layers.copper);
  return expandLayers(layers).filter((layer) => copper.includes(layer));
}

/**
 * The pad that REF.PIN names: of several the first, or the one nearest to a point. A socket that clamps the board's edge
 * has two at one place, one on each side: `on` tells by its layers which is meant.
 */
export function padByName(board: BoardFile, name: string, near?: Point, on: Iterable<string> = []): PadRef {
  const all = padsByName(board, name);
  const wanted = new Set(on);
  const there = all.filter(({ layers }) => layers.some((layer) => wanted.has(layer)));
  const named = there.length > 0 ? there : all;
  return near
    ? named.reduce((best, pad) => (distance(pad.at, near) < distance(best.at, near) ? pad : best))
    : named[0]!;
}

const padsByPart = once((_board: BoardFile) => new Map<string, readonly BoardPad[]>());

/** One part's pads, without reading the others. */
export function padsOfPart(board: BoardFile, ref: string): readonly BoardPad[] {
  const known = padsByPart(board);
  let pads = known.get(ref);
  if (!pads) {
    const footprint = board.footprint(ref);
    pads = footprint ? readPads(board, footprint) : [];
    known.set(ref, pads);
  }
  return pads;
}

/** The pads that a pin has: of several footprints with its reference, on the first that has any. */
export function padsOfPin(board: BoardFile, ref: string, pin: string): BoardPad[] {
  const footprint = footprintsByRef(board)
    .get(ref)
    ?.find(({ pads }) => pads.length > 0);
  return footprint?.pads.filter(({ number }) => number === pin) ?? [];
}

/** The pads that REF.PIN names, one or more. */
export function padsByName(board: BoardFile, name: string): PadRef[] {
  const dot = name.lastIndexOf(".");
  const [ref, pin] = [name.slice(0, dot), name.slice(dot + 1)];
  if (dot <= 0 || !footprintsByRef(board).has(ref))
    throw new EditError(`No pad ${name} on ${board.file}; name a pad as REF.PIN (U9.3).`);
  const named = padsOfPin(board, ref, pin);
  if (named.length === 0) throw new EditError(`${ref} has no pad ${pin}.`);
  return named.map(({ at, shape, layers, net, type, across }) => ({
    ...{ at, shape, layers, net, narrow: across },
    smd: type === "smd",
  }));
}

/** How messages name a net that may be none. */
export const netText = (net: string | null): string => net ?? "no net";
