// The table of layout rules, read once from data/layout-rules.json. A check takes its numbers from its row's `params`.

import type { ClassKind, PhaseId, RoutingTier } from "@gavrovesk/protocol/layout";
import { readFileSync } from "../files.js";
import { dataPath } from "../shipped/data.js";
import type { SpacingColumn } from "./ipc.js";

export interface LayoutRule<Params = object> {
  /** "LW-" and three digits, the first of which tells the phase. */
  id: string;
  phase: PhaseId;
  topic: string;
  /** The tiers that a routing rule bears on. */
  tiers?: RoutingTier[];
  text: string;
  check: string;
  params: Params;
  severity: "error" | "warning" | "info";
  /** What it rests on: Vesk's own process, its sources as read and checked, or practice, which at most warns. */
  confidence: "vesk" | "verified" | "practice";
  sources: string[];
  /** When the table was last checked against its sources. */
  checked: string;
}

/** The rows that have parameters. Lengths are mm. */
interface RuleParams {
  "LW-004": { writes: readonly number[] };
  "LW-101": { minPins: number };
  "LW-102": { kinds: readonly ClassKind[] };
  "LW-103": { column: SpacingColumn; inner: SpacingColumn; masked: SpacingColumn };
  "LW-104": { kinds: readonly ClassKind[] };
  "LW-202": { plane: number };
  "LW-203": { coverage: number };
  "LW-205": { two: number; six: number };
  "LW-302": { inset: number };
  "LW-304": {
    holes: Record<"M2" | "M2.5" | "M3" | "M4", { drill: number; keepout: number; inset: number; footprint: string }>;
  };
  "LW-308": { tolerance: number };
  "LW-401": { fraction: number };
  "LW-402": { min: number };
  "LW-403": { max: number };
  "LW-405": { min: number };
  "LW-406": { max: number };
  "LW-407": { parts: number };
  "LW-408": { overlap: number };
  "LW-410": { size: number; line: number };
  "LW-502": { min: number };
  "LW-503": { pass: number; warn: number; load: number };
  "LW-504": { max: number };
  "LW-505": { pass: number; warn: number };
  "LW-506": { diode: number; inductor: number };
  "LW-507": { max: number };
  "LW-508": { min: number };
  "LW-509": { max: number };
  "LW-510": { pass: number; warn: number };
  "LW-512": { max: number };
  "LW-516": { slack: number };
  "LW-517": { channel: number };
  "LW-601": { converter: number };
  "LW-604": { rf: number; diff: number; crystal: number; clock: number; signal: number; cost: { via: number } };
  "LW-605": { tiny: number; cost: { bend: number } };
  "LW-606": { pass: number; info: number };
  "LW-608": { parallel: number };
  "LW-609": { skew: number; length: number };
  "LW-610": { branch: number };
  "LW-611": { pad: number };
  "LW-612": { cost: { against: number } };
  "LW-613": { margin: number };
}

const table: { checked: string; rules: Omit<LayoutRule, "checked">[] } = JSON.parse(
  readFileSync(dataPath("layout-rules.json"), "utf8"),
);

/** The date of the rules that new plans are made against. */
export const RULES_CHECKED = table.checked;

const ROWS = new Map(table.rules.map((row) => [row.id, { ...row, checked: table.checked }]));

export function rule<Id extends keyof RuleParams>(id: Id): LayoutRule<RuleParams[Id]>;
export function rule(id: string): LayoutRule;
export function rule(id: string): LayoutRule {
  const row = ROWS.get(id);
  if (!row) throw new Error(`No layout rule ${id}`);
  return row;
}

export const allRules = (): LayoutRule[] => [...ROWS.values()];

export const rulesOf = (phase: PhaseId): LayoutRule[] => allRules().filter((row) => row.phase === phase);
