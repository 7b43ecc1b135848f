// The sensors on a board that tell a temperature: each reads the copper under it, which a solve knows, and not the air.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { fabAttributes } from "@gavrovesk/kicad/geometry";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import type { ThermalGrid } from "@gavrovesk/protocol/thermal";
import type { ThermalSensor } from "@gavrovesk/protocol/wire/thermal";
import { cellAt } from "@gavrovesk/thermal/grid";
import type { LayerMap } from "@gavrovesk/thermal/solve";

import { isAirSensor, isConnector, isThermometer, toldOf } from "../layout/roles/parts.js";

/** Those that are fitted, with the number of the copper layer that they stand on. */
export function sensorsOn(board: BoardFile, layers: number) {
  return board.footprints().flatMap((footprint) => {
    const { reference: ref, side } = footprint;
    const told = toldOf(footprint);
    const ofAir = isIc(ref) && isAirSensor(told);
    // A connector may be called after the probe that is plugged in, which measures elsewhere.
    const isOnBoard = !isConnector(told) && !fabAttributes(footprint).dnp;
    if (!isOnBoard || (!ofAir && !isThermometer(told))) return [];
    return { footprint, ofAir, layer: side === "back" ? layers - 1 : 0 };
  });
}

export function sensorHeat(board: BoardFile, grid: ThermalGrid, layers: readonly LayerMap[]): ThermalSensor[] {
  return sensorsOn(board, layers.length).flatMap(({ footprint, ofAir, layer }) => {
    const t = meanUnder(footprint, grid, layers[layer]!.t);
    return t === null ? [] : { ref: footprint.reference, t, ofAir };
  });
}

/** Null for a part that has no pad on the board. */
function meanUnder({ pads }: FootprintInfo, grid: ThermalGrid, map: Float32Array): number | null {
  const cells = pads.flatMap(({ at }) => cellAt(grid, at) ?? []).filter((cell) => !Number.isNaN(map[cell]));
  return cells.length === 0 ? null : cells.reduce((sum, cell) => sum + map[cell]!, 0) / cells.length;
}
