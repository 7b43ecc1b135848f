// The layout plan as copper is drawn and judged by it. The tools that draw and the rules that judge must know the same,
// or one refuses what the other finds right: what counts besides the plan travels with it, also to other threads.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import { briefLoads, type PartLoads } from "./classify/currents.js";
import type { LayoutRecord } from "./model.js";

export interface BoardPlan extends LayoutRecord {
  /** What the Brief says that parts take. */
  loads?: PartLoads;
}

export const boardPlan = (layout: LayoutRecord, brief: Pick<Brief, "diagrams" | "functions"> | null): BoardPlan => ({
  ...layout,
  loads: briefLoads(brief),
});
