// How a check tells what it found: hits, rules that it could not apply, and facts.

import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import type { PhaseFact, PhaseResult, RuleHit, RuleSeverity, SkippedRule } from "@gavrovesk/protocol/layout/status";
import { groupBy } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { joined } from "@gavrovesk/protocol/text";
import { isWaivedBy } from "../model/items.js";
import type { LayoutRecord } from "../model.js";
import { rule } from "../rules.js";

export const RANK: Readonly<Record<RuleSeverity, number>> = { info: 0, warning: 1, error: 2 };

interface HitOptions {
  severity?: RuleSeverity;
  at?: Point | null;
  places?: Point[][];
  regions?: RuleHit["regions"];
  /**
   * What the hit stands for, which is all that a waiver of it holds for. Where a rule finds one of several faults on a
   * target, each of them has a name.
   */
  names?: string[] | undefined;
  /** Which finding on the target it is, where there may be several at a time: each is waived by itself. */
  about?: string | undefined;
  /** What was found, and the rule's figure that it misses, where nothing fails just beyond that. */
  missed?: readonly [found: number, figure: number];
  /** How far it is off its rule, or each of its names, where `missed` doesn't say so: more is worse. */
  off?: number | readonly number[] | undefined;
  /** What another check has found, which the hit tells again. */
  repeats?: readonly Finding[] | "impedance";
  /** By which an agent does what the text asks for. */
  call?: string | undefined;
}

/** The project says in KiCad how much a finding weighs. */
export const severityOf = ({ severity }: Finding): RuleSeverity =>
  severity === "error" || severity === "warning" ? severity : "info";

/** A figure of ours that is missed by a smaller share is only noted. */
const SLIGHT = 0.2;

const isSlight = (found: number, figure: number): boolean => Math.abs(found - figure) < SLIGHT * figure - 1e-9;

export interface Verdicts {
  hit(id: string, target: string, text: string, options?: HitOptions): void;
  skip(ids: string | readonly string[], why: string, more?: Pick<SkippedRule, "counted" | "partly">): void;
  fact(label: string, value: string, more?: Pick<PhaseFact, "line">): void;
}

/** No hit weighs more than its rule, and none of a rule that rests on practice more than a warning. */
export function hit(id: string, target: string, text: string, options: HitOptions = {}): RuleHit {
  const row = rule(id);
  const isPractice = row.confidence === "practice";
  const least = options.missed && isSlight(...options.missed) ? "info" : isPractice ? "warning" : row.severity;
  const cap = lesser(row.severity, least);
  const severity = lesser(options.severity ?? cap, cap);
  const also = otherCheck(severity, options.repeats);
  const off = offOf(options);
  return {
    rule: id,
    severity,
    target: joined([target, options.about], " "),
    ...(options.about && { on: target }),
    text,
    ...(options.call && { call: options.call }),
    ...(options.names && { names: options.names }),
    ...(off && { off }),
    at: options.at ?? null,
    ...(options.places && options.places.length > 1 && { places: options.places }),
    ...(options.regions && { regions: options.regions }),
    waived: null,
    ...(also && { also }),
  };
}

/** For what is missing altogether: JSON has no infinite number. */
const FARTHEST = 1e6;

function offOf({ off, missed, names = [] }: HitOptions): number[] | undefined {
  const [found, figure] = missed ?? [];
  const all = off ?? (found === undefined || names.length > 1 ? undefined : found > figure! ? found : -found);
  return all === undefined ? undefined : [all].flat().map((each) => round3(Math.min(each, FARTHEST)));
}

/** What KiCad takes more lightly than the rule is the rule's own fault. */
function otherCheck(severity: RuleSeverity, repeats: HitOptions["repeats"]): RuleHit["also"] {
  if (!repeats || repeats === "impedance") return repeats;
  const same = repeats.find((finding) => RANK[severityOf(finding)] >= RANK[severity]);
  return same && (same.source === "erc" ? "erc" : "drc");
}

const lesser = (a: RuleSeverity, b: RuleSeverity) => (RANK[a] <= RANK[b] ? a : b);

export function judged(check: (out: Verdicts) => void): PhaseResult {
  const result: PhaseResult = { hits: [], skipped: [], facts: [] };
  check({
    hit: (...args) => result.hits.push(hit(...args)),
    skip: (ids, why, more) => result.skipped.push(...[ids].flat().map((id) => ({ rule: id, why, ...more }))),
    fact: (label, value, more) => result.facts.push({ label, value, ...more }),
  });
  const found = new Set(result.hits.map(({ rule }) => rule));
  for (const skipped of result.skipped) if (found.has(skipped.rule)) skipped.partly = true;
  return result;
}

/** One of the things or places in which a rule finds the same cause, by the name that a waiver of it alone has. */
export interface Instance {
  name: string;
  /** The part that it belongs to: a waiver of that holds for it too. */
  part?: string | undefined;
  at?: Point | null;
  /** How far it is off the rule: more is worse. */
  off?: number | undefined;
}

/**
 * Tells a cause once, whatever number of things have it. What is waived by itself is left out, and what an earlier
 * waiver of the cause named, once there is more.
 */
export function tellOnce<Each extends Instance>(
  out: Verdicts,
  { decisions }: Pick<LayoutRecord, "decisions">,
  [id, cause]: readonly [rule: string, cause: string],
  found: readonly Each[],
  text: (left: readonly Each[]) => string,
  options: (left: readonly Each[]) => Pick<HitOptions, "severity" | "missed" | "repeats"> = () => ({}),
) {
  const waivers = decisions.filter(({ rule, status }) => rule === id && status !== "superseded");
  const ofCause = waivers.filter(({ target, names }) => target === cause && names);
  const isAlone = ({ name, part, off }: Each) =>
    waivers.some((one) => (one.target === name || one.target === part) && isWaivedBy(one, undefined, off));
  const all = found.filter((each) => !isAlone(each));
  const added = all.filter(({ name, off }) => !ofCause.some((one) => isWaivedBy(one, name, off)));
  const left = added.length > 0 ? added : all;
  if (left.length === 0) return;
  const byName = [...groupBy(left, ({ name }) => name)];
  const names = byName.map(([name]) => name);
  const off = left.some((each) => each.off === undefined)
    ? undefined
    : byName.map(([, alike]) => Math.max(...alike.map((each) => each.off!)));
  const places = left.flatMap(({ at }) => (at ? [[at]] : []));
  out.hit(id, cause, text(left), { ...options(left), names, off, at: places[0]?.[0] ?? null, places });
}

/** The ids from LW-`first` to LW-`last`. */
export const ruleIds = (first: number, last: number): string[] =>
  Array.from({ length: last - first + 1 }, (_, i) => `LW-${first + i}`);
