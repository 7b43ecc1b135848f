// Benches and their runs as an agent reads them.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { NO_MODEL } from "@gavrovesk/protocol/sim";
import type { Bench, Setup } from "@gavrovesk/protocol/sim/document";
import {
  judgedWith,
  measuredText,
  ownPoint,
  partsWithoutModel,
  reservations,
  runOutcome,
} from "@gavrovesk/protocol/sim/outcome";
import { inUnit } from "@gavrovesk/protocol/spice";
import { bracketed, joined, labelled, listed, plural } from "@gavrovesk/protocol/text";
import { refusalToAgent } from "@gavrovesk/protocol/wire/documents";
import type { CheckResult, Outlived, SetupOutcome, SimEditResult, SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import type { SimService } from "../../sim/service.js";
import { fail, lines } from "../answers.js";
import { itemsNow } from "../conflicts.js";
import { table } from "../design.js";

/**
 * The most warnings of a run that an answer repeats: of 15, the first 12 are shown.
 */
const WARNINGS = 12;

/**
 * Only a removal needs its id here. The ids of what was added or changed are taken from the result
 * of the edit.
 */
type SetupOp = { op: "add" | "set" } | { op: "remove"; id: string };

/**
 * Each line is worked out on its own and comes out false, empty or undefined where it doesn't
 * apply. A sweep gets one table over its values, a plain run the tables of its measures and
 * checks.
 */
export function describeRun(run: SimRunSummary, bench: Bench): string {
  const { ok, cached, engine, ms, x, vectors, sweep, generic, excluded, outside } = run;
  // Matters only when the run as a whole is not ok: a sweep of three values of which one ran is
  // "ran in part". Without a sweep it is undefined, which reads as "did not run".
  const isPartial = sweep?.points.some((point) => point.ok);
  const outcome = `${ok ? "ran" : isPartial ? "ran in part" : "did not run"}${cached ? " (from the cache)" : ""}`;
  // Parts left out for the same reason share one entry, as in "J1, J2 (reason)". Those without a
  // model are skipped because `withoutModels` tells of them in a line of its own, with what to do
  // about it.
  const others = [...groupBy(excluded, ({ why }) => why)].flatMap(([why, parts]) =>
    why === NO_MODEL ? [] : `${parts.map(({ ref }) => ref).join(", ")} (${why})`,
  );
  // A sweep's own id names no values.
  const kept = sweep ? sweep.points.find((point) => point.ok)?.run : run.id;
  // The order is what an agent reads first: the outcome and its error, then what was left out for
  // want of a model, then where to find values, then the verdicts. Time is given in seconds with
  // one decimal, so 2340 ms reads "2.3 s".
  return joined(
    [
      `# ${bench.id} ${bench.name}: ${outcome} · ${engine} · ${(ms / 1000).toFixed(1)} s`,
      labelled("Error: ", run.error),
      `Analysis: ${analysisLine(bench)}.`,
      withoutModels(partsWithoutModel(run)),
      x &&
        vectors.length > 0 &&
        `Kept: ${vectors.map(({ name }) => name).join(", ")} over ${plural(x.length, "point")} of ${x.name}${bracketed(x.unit)}. Read values with sim_vectors {run: "${kept}"}.`,
      ok && bench.analysis.kind === "op" && `Read the nodes’ voltages with sim_vectors {run: "${kept}"}.`,
      ...(sweep ? sweepTable(sweep, reservations(run)) : judgedTables(run)),
      ownPoint(run) && `${judgedWith(run)}: ${runOutcome(run).verdict}.`,
      generic.length > 0 && `Generic default models (not the parts’ own): ${generic.join(", ")}.`,
      listed("Left out: ", others, "; "),
      outside > 0 && `${plural(outside, "part")} outside the bench’s scope.`,
      ...run.warnings.slice(0, WARNINGS).map((warning) => `Warning: ${warning}`),
    ],
    "\n",
  );
}

/**
 * One line for the lists of benches and for the head of a run. Each kind returns by itself and
 * there is no default, so a new kind needs its own case here.
 */
export function analysisLine({ analysis: a }: Pick<Bench, "analysis">): string {
  switch (a.kind) {
    case "op":
      return "operating point";
    case "dc":
      // The range stays as it was written, with no unit, unlike the frequencies and times of the
      // other kinds.
      return `DC sweep of ${a.source}, ${a.start} to ${a.stop} by ${a.step}`;
    case "ac":
      return `AC ${a.sweep} ${a.points}, ${inUnit(a.start, "Hz")} to ${inUnit(a.stop, "Hz")}`;
    case "tran":
      // `maxStep` is optional; the `&&` keeps `inUnit` from being called without a value.
      return `transient to ${inUnit(a.stop, "s")} (step ${inUnit(a.step, "s")}${labelled(", max ", a.maxStep && inUnit(a.maxStep, "s"))})`;
    case "noise":
      return `noise at ${a.output} from ${a.source}, ${inUnit(a.start, "Hz")} to ${inUnit(a.stop, "Hz")}`;
  }
}

/** What a bench's checks are there to prove, as the Brief has it now: their limits do not follow it. */
export function needsNow({ checks }: Pick<Bench, "checks">, { requirements }: Pick<Brief, "requirements">): string {
  // Checks without a requirement add nothing, and one that several checks name is told once:
  // REQ-3, none, REQ-3 gives a single line.
  const ids = unique(checks.flatMap(({ requirement }) => requirement ?? []));
  const told = ids.map((id) => {
    const need = requirements.find((one) => one.id === id);
    // A dropped requirement is still quoted, but marked, and an id that the Brief doesn't have is
    // said to be missing instead of being passed over.
    return need
      ? `${id}${bracketed(need.status === "dropped" && "dropped")}: ${need.text}`
      : `${id} is not in the Brief.`;
  });
  // Empty when no check names a requirement, so the heading never stands alone.
  return told.length > 0 ? lines(["\nIn the Brief now; the limits above are the bench’s own:", ...told]) : "";
}

/** `field` is where an edit says that the same still holds. */
export function outlivedText(outlived: readonly Outlived[] = [], field: "need" | "part"): string {
  // One warning for each entry, and the advice once below them all. The default covers `undefined`
  // only, so a caller must not pass null.
  const told = outlived.map(({ text }) => `Warning: ${text}`);
  return told.length > 0 ? lines([...told, `Give it anew, or with ${field}: "" where it still holds.`]) : "";
}

/**
 * By what changed since the run: first the words that follow a verdict, for `outcomeText`, then
 * those that follow "Last run", for `olderText`. The two readers pick by position, so the order
 * within a pair matters.
 */
const SINCE = {
  bench: ["the bench or the schematic changed since", "before the bench’s last change"],
  schematic: ["the bench or the schematic changed since", "before the schematic’s last change"],
  models: ["the models changed since", "before the models’ last change"],
} as const;

/** As the Simulate stage judges it. */
export const outcomeText = (outcome: SetupOutcome | undefined): string =>
  outcome
    ? `${outcome.verdict}${bracketed(outcome.changed && SINCE[outcome.changed][0])}`
    : "none known on this computer";

/** Behind "Last run", when it is of another design than there is now. */
export const olderText = (outcome: SetupOutcome | null): string =>
  bracketed(outcome?.changed && SINCE[outcome.changed][1]);

/** `kept` are the setups that were added or changed and are still there. */
export function describeEdit({ added, changed }: SimEditResult & { ok: true }, ops: readonly SetupOp[]) {
  // Taken from the operations, as the result is read here only for what was added and changed.
  const removed = ops.flatMap((op) => (op.op === "remove" ? [op.id] : []));
  // A setup that the same edit also removes is told as removed. With `changed` as ["SB-1", "SB-2"]
  // and a removal of SB-2, the text is "SB-1 changed, SB-2 removed" and `kept` is ["SB-1"].
  const done = (ids: readonly string[], what: string) =>
    ids.map((id) => `${id} ${removed.includes(id) ? "removed" : what}`);
  const said = [...done(added, "added"), ...done(changed, "changed")].join(", ") || "Nothing changed";
  return { said, kept: [...added, ...changed].filter((id) => !removed.includes(id)) };
}

/**
 * `at` and `by` are taken out only to keep them from the JSON, and `rev` moves to the heading. The
 * rest is shown under its own field names, so an agent can copy from it into a patch.
 */
export const setupText = ({ rev, at: _at, by: _by, ...fields }: Setup): string =>
  `# ${fields.id} ${fields.name} (rev ${rev})\n\`\`\`json\n${JSON.stringify(fields, null, 1)}\n\`\`\``;

/** What an agent is told of an edit that was refused. It has then read what others made of the setups. */
export function refusedEdit(sim: SimService, threadId: string, { error, conflicts }: SimEditResult & { ok: false }) {
  // Without conflicts nobody else's change is involved, and the error alone is the answer.
  if (!conflicts) return fail(refusalToAgent(error));
  // `texts` are the current setups written out, `shown` the setups behind them, and `left` those
  // that this answer only names.
  const { texts, shown, left } = itemsNow(conflicts, ({ current }) => setupText(current));
  // Only what is written out counts as seen. Marking those in `left` as well would claim that the
  // chat had read setups it knows by id alone.
  sim.saw(threadId, shown);
  const others = left.map(({ id }) => id).join(", ");
  return fail(
    lines([
      `${error.text} Others have changed this, and this chat may not have read it. Now:`,
      ...texts,
      "Send the change again, made to fit.",
      others && `You will then be shown ${others}.`,
    ]),
  );
}

/**
 * `pass` has more than two states. The strict test for false keeps a check that could not be
 * judged (null), or that a failed sweep point lacks (undefined), from reading as FAIL.
 * Reservations go with a pass only.
 */
const verdictOf = (check: CheckResult | undefined, reserved: string) =>
  check?.pass ? joined(["pass", reserved], " · ") : check?.pass === false ? "FAIL" : "—";

/**
 * A table with no rows is left out as false. The reservations are those of the whole run, so every
 * passed check carries the same ones.
 */
const judgedTables = (run: SimRunSummary, { measures, checks } = run) => [
  measures.length > 0 &&
    table(
      ["Measure", "Of", "Value"],
      measures.map((measure) => [measure.id, measuredText(measure), measure.text]),
    ),
  // Without an empty line, Markdown would take two tables for one.
  checks.length > 0 &&
    (measures.length > 0 ? "\n" : "") +
      table(
        ["Check", "Result", "Measured (limits)", "Requirement"],
        checks.map((check) => [check.id, verdictOf(check, reservations(run)), check.text, check.requirement ?? ""]),
      ),
];

function sweepTable({ target, points }: NonNullable<SimRunSummary["sweep"]>, reserved: string): string[] {
  // Split into single faults so that those common to all points can be told from a point's own.
  // With "a; b" and "a; c", `own` becomes "b" and "c". A point without an error has an empty list,
  // so then nothing is common and each failed point keeps its full text.
  const errors = points.map((point) => point.error?.split("; ") ?? []);
  // What is wrong with all of them was said above.
  const own = errors.map((all) => all.filter((one) => !errors.every((others) => others.includes(one))).join("; "));
  // Where no point ran and none has a fault of its own, a table would only repeat itself. A sweep
  // of a single value still gets its table, with "as above" in the last column.
  if (points.length > 1 && points.every(({ ok }, i) => !ok && own[i] === ""))
    return [`Sweep of ${target}: the same fault with each of its ${points.length} values.`];
  // A point that failed has no measures to name the columns.
  const { measures, checks } = points.find(({ ok }) => ok) ?? points[0]!;
  // Cells are matched to the headings by position, not by id. A failed point shows "—" where it
  // has no result, and its own error in place of the run id that `sim_vectors` takes.
  const rows = table(
    [target, ...[...measures, ...checks].map(({ id }) => id), "run"],
    points.map((point, k) => [
      point.value || "—",
      ...measures.map((_, i) => point.measures[i]?.text ?? "—"),
      ...checks.map((_, i) => verdictOf(point.checks[i], reserved)),
      point.ok ? point.run : `error: ${own[k] || "as above"}`,
    ]),
  );
  // A cell has no room for why; the first value tells it for the others.
  const unjudged = checks.flatMap(({ id }, i) => {
    // Looks only at points that ran: a failed one has its error in the table already. One line for
    // each check is enough, however many values went unjudged.
    const first = points.find(({ ok, checks }) => ok && checks[i]?.pass === null);
    return first ? `“—” of ${id}, first with ${target} ${first.value || "—"}: ${first.checks[i]!.text}` : [];
  });
  return [`Sweep of ${target}:`, rows, ...unjudged];
}

/**
 * The wording follows the number: one part gives "It is … give it a model", two give "They are …
 * give them a model".
 */
function withoutModels(refs: readonly string[]): string {
  if (refs.length === 0) return "";
  const [itIs, it] = refs.length === 1 ? ["It is", "it"] : ["They are", "them"];
  return `Left out, no model: ${refs.join(", ")}. ${itIs} in the bench’s scope: give ${it} a model (sim_model_add), or leave ${it} out on purpose (exclude).`;
}
