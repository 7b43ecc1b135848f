// What is said of a bench's run and of the parts' models, in the Simulate stage and on the chat's cards.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { measuredText, pointsOf } from "@gavrovesk/protocol/sim/outcome";
import type {
  ModelHealth,
  ModelHealthRow,
  ModelKind,
  RunVectors,
  SetupOutcome,
  SimRunSummary,
} from "@gavrovesk/protocol/wire/sim";
import { solvedQuantity } from "../numbers.js";

export type RunTone = "ok" | "warn" | "error" | "faint";

export const RUN_TONES: Readonly<Record<SetupOutcome["status"], RunTone>> = {
  ok: "ok",
  warn: "warn",
  fail: "error",
  stale: "warn",
  running: "faint",
  none: "faint",
};

const CHANGED = { bench: "Bench changed", schematic: "Schematic changed", models: "Models changed" } as const;

/** Why a result is not of the design as it is now; null while it is. */
export const changedText = (outcome: Pick<SetupOutcome, "changed"> | null | undefined): string | null =>
  outcome?.changed ? CHANGED[outcome.changed] : null;

/** For a narrow list, whose tooltip has the whole. Of an antenna's, the figure stays. */
export const shortCheckText = (verdict: string): string =>
  verdict.replace(/^.*: (?=S11 )/, "").replace(/^(\d+) of (\d+) fail/, "$1/$2 fail");

const NOT_MEASURED = { text: "—", error: undefined };

/** A row for each measure, a column for each point. */
export function measuresTable(run: SimRunSummary) {
  const points = pointsOf(run);
  const all = points.flatMap((point) => point.measures);
  return {
    head: run.sweep?.points.map(({ value }) => `${run.sweep?.target} ${value}`) ?? ["Value"],
    rows: all
      .filter(({ id }, at) => all.findIndex((first) => first.id === id) === at)
      .map(({ id, of, ...how }) => ({
        id,
        of: measuredText({ ...how, of: unescapeNet(of) }),
        cells: points.map(({ measures }) => measures.find((measure) => measure.id === id) ?? NOT_MEASURED),
      })),
  };
}

/**
 * What is numerical noise beside the largest value of its unit reads as 0. Nets without a voltage come last, after what
 * flows inside the parts' models.
 */
export function opPointRows({ series }: RunVectors): { name: string; text: string }[] {
  const shown = series.filter(({ name, again }) => name !== "V(0)" && !again);
  const largest = new Map<string, number>();
  for (const { unit, values } of shown)
    if (Number.isFinite(values[0])) largest.set(unit, Math.max(largest.get(unit) ?? 0, Math.abs(values[0]!)));
  const rank = ({ name, undriven }: (typeof shown)[number]) => (undriven ? 2 : INSIDE_MODEL.test(name) ? 1 : 0);
  return shown
    .toSorted((a, b) => rank(a) - rank(b))
    .map(({ name, unit, values, undriven }) => {
      if (undriven) return { name, text: "Not driven" };
      const value = values[0] ?? Number.NaN;
      return { name, text: solvedQuantity(Math.abs(value) < 1e-12 * (largest.get(unit) ?? 0) ? 0 : value, unit) };
    });
}

/** ngspice's name for an element of a part's subcircuit: "I(V.XU1.VMEAS)". */
const INSIDE_MODEL = /^I\(\w\.X/i;

export const MODEL_KIND_WORDS: Readonly<Record<ModelKind, string>> = {
  vendor: "Model file",
  typed: "Sim fields",
  value: "From value",
  source: "Source",
  generic: "Generic default",
  excluded: "Excluded",
  missing: "No model",
};

export type HealthFilter = "problems" | "missing" | "all";

export function modelHealthRows({ rows }: ModelHealth, filter: HealthFilter): ModelHealthRow[] {
  if (filter === "all") return rows;
  if (filter === "missing") return rows.filter(({ kind }) => kind === "missing");
  const rank = ({ problem, kind }: ModelHealthRow) => [problem, kind === "generic", kind === "missing"].indexOf(true);
  return rows.filter((row) => rank(row) >= 0).sort((a, b) => rank(a) - rank(b) || naturalOrder(a.ref, b.ref));
}
