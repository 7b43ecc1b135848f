// Whether a part's datasheet figures meet what its function needs. A typical value promises nothing, and a maximum is
// what the part can do only when it is a rating: a dropout "up to 1 V" meets no need of "at least 0.5 V".

import { needText, specValue } from "@gavrovesk/protocol/brief";
import type { CandidateSpec, FunctionNeed } from "@gavrovesk/protocol/brief/document";
import type { NeedResult } from "@gavrovesk/protocol/brief/status";
import { PREFIXES } from "@gavrovesk/protocol/partvalue";
import { bracketed, labelled } from "@gavrovesk/protocol/text";

export const checkNeeds = (needs: readonly FunctionNeed[], specs: readonly CandidateSpec[]): NeedResult[] =>
  needs.flatMap((need) => checkNeed(need, specs) ?? []);

/** Null for a need that is only shown: one without an operator or a bound. */
export function checkNeed(need: FunctionNeed, specs: readonly CandidateSpec[]): NeedResult | null {
  const { param } = need;
  if (need.op === null || (need.min === null && need.max === null)) return null;
  const undecided = (why: string): NeedResult => ({ param, ok: null, text: `${param}: ${why}` });
  const said = needText({ ...need, min: need.op === ">=" ? (need.min ?? need.max) : need.min, text: null });
  const spec = specs.find((other) => keyOf(other.param) === keyOf(param));
  if (!spec || (spec.min === null && spec.typ === null && spec.max === null)) return undecided("not stated");

  const page = spec.page === null ? "" : `p. ${spec.page}`;
  const onPage = labelled(", ", page);
  const scales = scalesOf(spec.unit, need.unit);
  if (!scales) return undecided(`${specValue(spec)}${onPage}; not comparable with ${said}`);
  if (spec.min === null && spec.max === null)
    return undecided(`${specValue(spec)} typical only${onPage}; not checked against ${said}`);

  const scaled = (value: number | null) => (value === null ? null : (value * scales.from) / scales.to);
  const ok = verdict(need, scaled(spec.min), scaled(spec.max), rating(spec));
  const oneSided = oneSidedForm(spec);
  if (ok === null && need.op === ">=" && oneSided)
    return undecided(`${specValue(spec)}, not noted as a rating${onPage}; not enough to check ${said}`);
  const value = `${oneSided ?? specValue(spec)}${onPage}`;
  if (ok === null) return undecided(`${value}; not enough to check ${said}`);
  if (ok && need.op === "covers" && ABSOLUTE.test(`${spec.param} ${spec.text ?? ""}`))
    return undecided(`${value}, not a working range; not enough to check ${said}`);
  if (!ok)
    return { param, ok, text: `${param} ${value}; needs ${said.slice(param.length).replace(/^ (?:covers )?/, "")}` };
  return { param, ok, text: oneSided ? `${said}: ${oneSided}${bracketed(page)}` : `${said} (${value})` };
}

/** The same in a cell of a table: without the page, and without the figure of a need that is met. */
export function needCell({ param, ok, text }: NeedResult): string {
  if (ok === null) return `${param} ? (${text.slice(`${param}: `.length)})`;
  // The figure in brackets may hold brackets of its own: "(3–5 V (typ 3.3 V), p. 4)".
  if (ok) return `${text.replace(/ \((?:[^()]|\([^()]*\))*\)$/, "")} ✓`;
  return `${text.replace(/, p\. \d+/, "").replace("; needs ", " ✗ (needs ")})`;
}

/** `min` and `max` are the part's, in the need's unit. */
function verdict(need: FunctionNeed, min: number | null, max: number | null, isRating: boolean): boolean | null {
  if (need.op !== "covers") {
    const limit = need.op === ">=" ? (need.min ?? need.max) : (need.max ?? need.min);
    if (limit !== null && min !== null && max !== null) {
      // What a part takes, it takes from end to end: a supply of 3 to 28 V may be 24 V or more.
      if (TAKEN.test(keyOf(need.param))) return atMost(min, limit)! && atMost(limit, max)!;
      // From -36 to 36 V is what a part stands, whatever its figure is called, and from -2 to 0.5% it may be 2% off.
      if (min < 0 && max > 0 && limit > 0)
        return need.op === ">=" ? atMost(limit, max) : atMost(Math.max(-min, max), limit);
    }
    return need.op === "<=" ? atMost(max, limit) : atMost(limit, isRating && !min ? max : min);
  }
  const ends = [need.min === null || atMost(min, need.min), need.max === null || atMost(need.max, max)];
  return ends.includes(false) ? false : ends.includes(null) ? null : true;
}

/** What a part is given: its supply, and the temperature round it. */
const TAKEN =
  /^(?:v(?:in|i|cc|dd|s|bat|bus|m|supply)|(?:input|supply)voltage|t(?:a|amb|op)?|(?:operating|ambient)?temp(?:erature)?)$/;

const EPS = 1e-9;

const atMost = (a: number | null, b: number | null): boolean | null =>
  a === null || b === null ? null : a <= b + EPS * Math.max(1, Math.abs(a), Math.abs(b));

function oneSidedForm({ min, typ, max, unit, text }: CandidateSpec): string | null {
  if (typ !== null || (min === null) === (max === null)) return null;
  return `rated ${min === null ? `up to ${max}` : `from ${min}`}${labelled(" ", unit)}${labelled(", ", text)}`;
}

const keyOf = (param: string) => param.toLowerCase().replace(/[\s_()-]/g, "");

const ABSOLUTE = /\babs(?:olute)?\.? max/i;
const RATING_WORDS = /\b(?:rated|rating|abs max|absolute max|breakdown|withstand|continuous|capab)/i;
const RATING_KEYS = /^(?:vds|vce|vceo|vcbo|vgs|vr|vrrm|vbr|viso|[vip](?:rated|rating))$|^(?:bv|isol)/;

/** Whether a figure's maximum is what the part can do, rather than the worst that it does. */
export function rating({ param, min, typ, max, unit, text }: CandidateSpec): boolean {
  if (max === null || typ !== null) return false;
  if (RATING_WORDS.test(`${param} ${text ?? ""}`) || RATING_KEYS.test(keyOf(param))) return true;
  const base = parseUnit(unit)?.base;
  return (base === "A" || base === "W") && !min;
}

// Units

export interface ParsedUnit {
  /** Empty for a plain number. */
  base: string;
  scale: number;
}

const OHM = "\u03a9";

/** Each way of writing a base unit. U+2126 is the ohm sign, which looks like the Greek letter. */
const BASES = new Map([
  ...["V", "A", "W", "Hz", OHM, "F", "H", "°C", "s", "m", "%", "bps", "SPS", "Ah"].map((base) => [base, base] as const),
  ...["ohm", "ohms", "Ohm", "Ohms", "R", "\u2126"].map((written) => [written, OHM] as const),
  ...Object.entries({ degC: "°C", "℃": "°C", VDC: "V", Vdc: "V", "b/s": "bps", "bit/s": "bps", "bits/s": "bps" }),
]);

/** Null for a unit that is not known here. "m" alone is the metre. */
export function parseUnit(written: string | null): ParsedUnit | null {
  const unit = written?.trim() ?? "";
  const whole = unit === "" ? "" : BASES.get(unit);
  if (whole !== undefined) return { base: whole, scale: 1 };
  const scale = PREFIXES.get(unit[0]!);
  const base = BASES.get(unit.slice(1));
  return scale && base && base !== "%" && base !== "°C" ? { base, scale } : null;
}

/** Null when the units do not compare. Two that are written alike do, known or not. */
function scalesOf(from: string | null, to: string | null): { from: number; to: number } | null {
  if (from?.trim() && from.trim() === to?.trim()) return { from: 1, to: 1 };
  const [a, b] = [parseUnit(from), parseUnit(to)];
  return a && b && a.base === b.base ? { from: a.scale, to: b.scale } : null;
}
