// What a thermal solve takes from a board, and whether another board still has it: a part's
// value or a text is none of it.

import { basename, dirname } from "node:path";
import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { fabAttributes } from "@gavrovesk/kicad/geometry";
import { readStackup } from "@gavrovesk/kicad/stackup";
import type { Point } from "@gavrovesk/protocol/point";
import { round4 } from "@gavrovesk/protocol/rounding";
import type { ThermalInput } from "@gavrovesk/thermal/input";
import type { BoardNow } from "../design/drawn.js";
import { sha256 } from "../files.js";
import { boardThread } from "../threads/boardthread.js";
import { partBox, thermalInput } from "./model.js";
import { sensorsOn } from "./sensors.js";
import { thermalStack } from "./stack.js";

/**
 * The hash of a model without its power, in whatever order the board's file has it. `refs` are the parts that heat it.
 */
export function takenHash(board: BoardFile, input: ThermalInput, refs: readonly string[]): string {
  const { outline, layers, dielectrics, vias, sources } = input;
  const pieces: unknown[] = [
    // KiCad may begin a loop elsewhere in its next save, and go round it the other way.
    ...outline.flat().flatMap((loop) => loop.map((point, i) => [point, loop.at(i - 1)!].map(cornerOf).sort())),
    dielectrics,
    layers.map(({ name, thickness }) => [name, thickness]),
    ...layers.flatMap(({ name, copper }) => copper.map((polygon) => [name, polygon])),
    ...vias,
    ...sources.flatMap(({ id, layer, pads }) => {
      if (!refs.includes(id)) return [];
      const footprint = board.footprint(id)!;
      const unfitted = fabAttributes(footprint).dnp ? ["not fitted"] : [];
      return [[id, layer, pads, partBox(board, footprint), ...unfitted]];
    }),
    ...sensorsOn(board, layers.length).map(({ footprint: { reference, pads }, ofAir, layer }) => {
      return [reference, ofAir, layer, pads.map(({ at }) => at)];
    }),
  ];
  return sha256(
    pieces
      .map((piece) => sha256(JSON.stringify(piece)))
      .sort()
      .join(),
  );
}

/** An arc's corners differ in their last digits by where it was begun. */
const cornerOf = (point: Readonly<Point>) => point.map(round4).join(" ");

export function isTaken(board: BoardFile, refs: readonly string[], taken: string): boolean {
  const { stack } = thermalStack(readStackup(board), copperLayers(board.layers.copper));
  const parts = refs.map((ref) => ({ ref, watts: 0 }));
  return takenHash(board, thermalInput(board, stack, parts), refs) === taken;
}

/** Whether the board as it is saved now is the same to a solve. One that can't be modelled is not. */
export const stillTaken = ({ pcb }: BoardNow, refs: readonly string[], taken: string): Promise<boolean> =>
  boardThread
    .ask({ root: dirname(pcb), file: basename(pcb) }, import.meta.url, isTaken, [refs, taken])
    .catch(() => false);
