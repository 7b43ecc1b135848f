// Tells of the pins that parts which were placed together leave no way out: else only the router would, when these have tracks.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { walledPins } from "@gavrovesk/kicad/steproute";
import type { CopperSettings } from "../../design/copper/types.js";
import type { LayoutRecord } from "../model.js";
import { namedStep, stepSpec } from "../routestep.js";

export const walledNotes = (
  board: BoardFile,
  placed: readonly string[],
  layout: LayoutRecord,
  settings: CopperSettings,
): string[] =>
  walledPins(board, placed, (nets) =>
    stepSpec(namedStep(nets, copperLayers(board.layers.copper), null), layout, settings, board),
  ).map(({ pin, net, by }) => `${by} leaves ${pin} (${net}) no way out for a track: move it a little before routing.`);
