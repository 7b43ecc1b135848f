// The view of each stage, fetched when it is first shown.

import type { ComponentType } from "react";
import { lazyView } from "../kit.js";
import type {
  BriefStageProps,
  DesignStageProps,
  FabStageProps,
  NetsStageProps,
  PartsStageProps,
  ReviewStageProps,
  SimulateStageProps,
} from "./inputs.js";

/**
 * Pairs each stage with the props its view takes, so a view that wants other props fails the type
 * check here.
 */
interface StageViews {
  brief: ComponentType<BriefStageProps>;
  parts: ComponentType<PartsStageProps>;
  nets: ComponentType<NetsStageProps>;
  /** Schematic and Layout. */
  design: ComponentType<DesignStageProps>;
  simulate: ComponentType<SimulateStageProps>;
  review: ComponentType<ReviewStageProps>;
  fab: ComponentType<FabStageProps>;
}

/**
 * Each import sits inside a function, so naming a stage here does not load its module. The string
 * is the name of the export to take from it. The views are made once, at module level, so a stage
 * keeps the same component from render to render and isn't mounted again.
 */
export const STAGE_VIEWS: StageViews = {
  brief: lazyView(() => import("./brief/BriefStage.js"), "BriefStage"),
  parts: lazyView(() => import("./parts/PartsStage.js"), "PartsStage"),
  nets: lazyView(() => import("./nets/NetsStage.js"), "NetsStage"),
  review: lazyView(() => import("./review/ReviewStage.js"), "ReviewStage"),
  design: lazyView(() => import("./design/DesignStage.js"), "DesignStage"),
  simulate: lazyView(() => import("./simulate/SimulateStage.js"), "SimulateStage"),
  fab: lazyView(() => import("./fab/FabStage.js"), "FabStage"),
};
