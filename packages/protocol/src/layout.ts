// Words and one-line texts of the layout plan (net classes, groups, layers, outline, edges, regions, anchors, routing
// steps, decisions) that the hub, the agent tools and the web UI must use alike. The plan's
// records belong to its service.
import { isBriefSlug, NEWER_FORMAT, type ReadError, unreadable } from "./brief.js";
import { clipLine, plural } from "./text.js";

/** The groups of layout checks, in the order of the work. */
export const PHASES = ["ready", "classes", "layers", "edges", "anchors", "placement", "routing", "review"] as const;
export type PhaseId = (typeof PHASES)[number];

export const PHASE_LABEL: Readonly<Record<PhaseId, string>> = {
  ready: "Ready",
  classes: "Net classes",
  layers: "Layers",
  edges: "Outline and edges",
  anchors: "Floorplan",
  placement: "Placement",
  routing: "Routing",
  review: "Review",
};

export const CLASS_KINDS = [
  "ground",
  "power",
  "switching",
  "high-current",
  "high-voltage",
  "rf",
  "diff",
  "clock",
  "analog",
  "signal",
] as const;
export type ClassKind = (typeof CLASS_KINDS)[number];

export const STEP_KINDS = [
  "planes",
  "rf",
  "diff",
  "clock",
  "high-current",
  "switching",
  "decoupling",
  "analog",
  "signals",
] as const;
export type StepKind = (typeof STEP_KINDS)[number];

export type RoutingTier = 1 | 2 | 3 | 4 | 5;

export const TIER_NAMES: Readonly<Record<RoutingTier, string>> = {
  1: "RF and high speed",
  2: "Planes and returns",
  3: "Power",
  4: "Local power and analog",
  5: "Signals",
};

export const TIER_OF: Readonly<Record<StepKind, RoutingTier>> = {
  rf: 1,
  diff: 1,
  clock: 1,
  planes: 2,
  "high-current": 3,
  switching: 3,
  decoupling: 4,
  analog: 4,
  signals: 5,
};

export const isPhaseId = (value: unknown): value is PhaseId => (PHASES as readonly unknown[]).includes(value);

/** Ids of decisions and waivers ("LD-1") and of routing steps ("RS-1"). */
export const isLayoutId = (text: string): boolean => /^(?:LD|RS)-[1-9][0-9]*$/.test(text);

/** Ids of net classes, groups and regions. */
export const isLayoutSlug = isBriefSlug;

/** Only a decision that the person agreed to binds the layout work. */
export const decisionAgreed = (decision: { status: string; agreed?: boolean | null }): boolean =>
  decision.status === "accepted" && decision.agreed === true;

/** What `layoutLabel` reads of an item; which fields it has depends on its kind. */
export interface LabelledLayoutItem {
  id?: string;
  kicad?: string;
  nets?: readonly unknown[];
  name?: string;
  count?: number | null;
  template?: string | null;
  kind?: string;
  edge?: string | null;
  ref?: string;
  title?: string;
}

export function layoutLabel(kind: string, item: LabelledLayoutItem): string {
  const { id = "", ref = "" } = item;
  switch (kind) {
    case "class":
      return clipLine(`${id} (${item.kicad ?? ""}, ${plural(item.nets?.length ?? 0, "net")})`, 80);
    case "group":
    case "region":
      return clipLine(`${id} ${item.name ?? ""}`, 80);
    case "layers":
      return clipLine(`Layers: ${item.count ?? ""}${item.template ? ` (${item.template})` : ""}`, 80);
    case "outline":
      return "Outline";
    case "edge":
      return clipLine(`${id} ${item.kind ?? ""}${item.edge ? ` ${item.edge}` : ""}`, 80);
    case "anchor":
      return `${ref} anchor`;
    case "passive":
      return `${ref} role`;
    default:
      return clipLine(`${id} ${item.title ?? ""}`, 80);
  }
}

/** How far the routing steps of a layout plan are. */
export interface LayoutSummary {
  /** The active routing step's id. */
  active: string | null;
  steps: { done: number; total: number };
}

export interface PlannedSteps {
  steps: readonly { id: string; order: number; state: string }[];
}

export function activeStepId(layout: PlannedSteps): string | null {
  const steps = [...layout.steps].sort((a, b) => a.order - b.order);
  return steps.find((step) => step.state !== "done" && step.state !== "deferred")?.id ?? null;
}

export function layoutSummary(layout: PlannedSteps): LayoutSummary {
  const done = layout.steps.filter((step) => step.state === "done").length;
  return { active: activeStepId(layout), steps: { done, total: layout.steps.length } };
}

export function layoutUnreadableText({ error, line }: ReadError): string {
  if (error === NEWER_FORMAT) return "layout.json written by a newer Vesk; read-only.";
  return `layout.json is not ${unreadable("a valid layout file", error, line)}`;
}
