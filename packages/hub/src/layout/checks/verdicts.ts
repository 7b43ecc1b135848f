// How a check tells what it found: hits, rules that it could not apply, and facts.

import type { PhaseFact, PhaseResult, RuleHit, RuleSeverity } from "@gavrovesk/protocol/layout/status";
import type { Point } from "@gavrovesk/protocol/point";
import { rule } from "../rules.js";

export const RANK: Readonly<Record<RuleSeverity, number>> = { info: 0, warning: 1, error: 2 };

interface HitOptions {
  severity?: RuleSeverity;
  at?: Point | null;
}

export interface Verdicts {
  hit(id: string, target: string, text: string, options?: HitOptions): void;
  skip(ids: string | readonly string[], why: string): void;
  fact(label: string, value: string, more?: Pick<PhaseFact, "line">): void;
}

/** No hit weighs more than its rule, and none of a rule that rests on practice more than a warning. */
export function hit(id: string, target: string, text: string, options: HitOptions = {}): RuleHit {
  const row = rule(id);
  const cap = row.confidence === "practice" ? lesser(row.severity, "warning") : row.severity;
  return {
    rule: id,
    severity: lesser(options.severity ?? cap, cap),
    target,
    text,
    at: options.at ?? null,
    waived: null,
  };
}

const lesser = (a: RuleSeverity, b: RuleSeverity) => (RANK[a] <= RANK[b] ? a : b);

export function judged(check: (out: Verdicts) => void): PhaseResult {
  const result: PhaseResult = { hits: [], skipped: [], facts: [] };
  check({
    hit: (...args) => result.hits.push(hit(...args)),
    skip: (ids, why) => result.skipped.push(...[ids].flat().map((id) => ({ rule: id, why }))),
    fact: (label, value, more) => result.facts.push({ label, value, ...more }),
  });
  return result;
}

/** The ids from LW-`first` to LW-`last`. */
export const ruleIds = (first: number, last: number): string[] =>
  Array.from({ length: last - first + 1 }, (_, i) => `LW-${first + i}`);
