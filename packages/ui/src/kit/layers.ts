import { layerLabel } from "@gavrovesk/protocol/kicad/layers";
import { useCallback } from "react";
import { useAsk } from "../client.js";
import { useDesign } from "./chips.js";

/** What the person calls a layer of the project's board, by KiCad's name for it. */
export function useLayerLabel(): (layer: string) => string {
  const { board } = useDesign();
  const { answer } = useAsk("design.stackup", board && { projectId: board.projectId }, { version: board?.version });
  const names = answer?.stackup.names;
  return useCallback((layer) => layerLabel(layer, names), [names]);
}
