// The operations that change the layout plan. A field left out keeps its value, and null clears it. A step or a
// decision without an id is a new one.

import type { PhaseId } from "../layout.js";
import type { Point } from "../point.js";
import type {
  ClassRow,
  EdgeItem,
  LayerPlan,
  LayoutAnchor,
  LayoutDecision,
  LayoutRegion,
  NetGroup,
  OutlinePlan,
  PassiveOverride,
  RoutingStep,
} from "./document.js";

/** Any of a record's own fields but those named. */
type Some<Item, Not extends string = never> = Partial<Omit<Item, "rev" | "at" | "by" | Not>>;

type Role = LayerPlan["roles"][number];

interface Fields {
  /** `adopt` takes the proposed row of that id. */
  class: Some<ClassRow, "origin"> & { id: string; adopt?: boolean };
  group: Some<NetGroup> & { id: string };
  layers: Some<LayerPlan, "roles" | "vias"> & {
    roles?: (Pick<Role, "layer" | "role"> & Partial<Role>)[];
    vias?: { size: number; drill: number }[];
  };
  outline: Some<OutlinePlan>;
  /** `fixed: true` keeps the part where the board has it now. */
  edge: Some<EdgeItem, "fixed"> & { id: string; fixed?: EdgeItem["fixed"] | true };
  /** `adopt` takes the proposed region of that id. */
  region: Some<LayoutRegion> & { id: string; adopt?: true };
  anchor: Some<LayoutAnchor, "position"> & { ref: string; at?: Point | null };
  passive: Some<PassiveOverride> & { ref: string };
  /** `after: null` puts it first. */
  step: Some<RoutingStep, "order" | "state"> & { after?: string | null };
  decision: Some<LayoutDecision, "phase" | "kind" | "rule" | "target"> & { group?: PhaseId };
  waiver: { rule: string; target: string; reason?: string };
  remove: { id: string };
}

/** `base` is the item's revision as the sender last saw it. */
export type LayoutOp<Kind extends keyof Fields = keyof Fields> = {
  [Op in Kind]: { op: Op; base?: number } & Fields[Op];
}[Kind];
