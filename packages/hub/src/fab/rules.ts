// A fab's panel rules, and the findings made under them or under a check of our own. A finding is never more severe
// than its rule's sources allow.

import { once } from "@gavrovesk/kicad/util";
import { firstFew } from "@gavrovesk/protocol/text";
import type { FabFinding, FabRule, FabSeverity } from "@gavrovesk/protocol/wire/fab";
import type { PanelRule } from "./entry.js";
import type { Fab } from "./registry.js";

export const SEVERITY_RANK: Readonly<Record<FabSeverity, number>> = { info: 0, warning: 1, error: 2 };

/** By id. */
export const rulesOf = once(({ panel: { rules: file } }: Fab): ReadonlyMap<string, PanelRule & { checked: string }> => {
  return new Map(file?.rules.map((rule) => [rule.id, { ...rule, checked: file.checked }]));
});

export const hasRule = (fab: Fab, id: string): boolean => rulesOf(fab).has(id);

export const allRules = (fab: Fab): FabRule[] =>
  [...rulesOf(fab).values()].map(({ id, text, severity, confidence, checked, sources }) => {
    return { id, text, severity, confidence, checked, sources };
  });

/** Under a rule of the fab. An id of a fab's rule that this fab lacks is not named. */
export function finding(
  fab: Fab,
  id: string,
  stage: FabFinding["stage"],
  text: string,
  asked?: FabSeverity,
  short?: string,
): FabFinding {
  const rule = rulesOf(fab).get(id);
  if (!rule)
    return { ...veskFinding(id, stage, asked ?? "warning", text, short), rule: id.startsWith("F-") ? id : null };
  const cap = rule.confidence === "verified" ? rule.severity : milder(rule.severity, "warning");
  return veskFinding(id, stage, milder(asked ?? cap, cap), text, short);
}

export function veskFinding(
  id: string,
  stage: FabFinding["stage"],
  severity: FabSeverity,
  text: string,
  short?: string,
): FabFinding {
  return { severity, stage, text, ...(short && { short }), rule: id };
}

/** Bare boards are made whatever their parts lack. */
export const asInfo = (finding: FabFinding): FabFinding => ({ ...finding, severity: "info" });

export function countFindings(findings: readonly FabFinding[]): { errors: number; warnings: number; infos: number } {
  const count = (wanted: FabSeverity) => findings.filter(({ severity }) => severity === wanted).length;
  return { errors: count("error"), warnings: count("warning"), infos: count("info") };
}

/**
 * The text that the fab asks not to find on a board, such as the place-holder of an order number it no longer prints.
 */
export function orderMarker(fab: Fab): string | undefined {
  const marker = rulesOf(fab).get("P-50")?.marker;
  return typeof marker === "string" ? marker : undefined;
}

/** Names for a finding's text: "R1, R2 and 3 more". */
export const firstOf = (names: readonly string[], most = 12): string =>
  names.slice(0, most).join(", ") + (names.length > most ? ` and ${names.length - most} more` : "");

/** Names for its short text: "R1, R2, R3 +2". */
export const fewOf = (names: readonly string[]): string => firstFew(names, 3, ", ");

const milder = (a: FabSeverity, b: FabSeverity) => (SEVERITY_RANK[a] <= SEVERITY_RANK[b] ? a : b);
