// What a bench's last run came to, in the same words wherever it is shown: as its row in the list of setups, on a
// chat's card, and to an agent. So none of them can leave out that the result is in doubt, or of another design.

import { NO_MODEL } from "../sim.js";
import { firstFew, joined, plural } from "../text.js";
import type { Judged, MeasureResult, SetupOutcome, SimRunSummary, SweepPoint } from "../wire/sim.js";

/** References in a verdict. */
const LEFT_OUT = 3;
const VALUES_SHOWN = 3;

/** A sweep's points, or else the run itself as one point without a value. */
export const pointsOf = (run: SimRunSummary): readonly (Judged & { value?: string })[] => run.sweep?.points ?? [run];

/** Of a sweep that tries values for a part, the point that has the part's own. */
export const ownPoint = ({ sweep }: SimRunSummary): SweepPoint | undefined =>
  sweep?.own === undefined ? undefined : sweep.points[sweep.own];

/** "The design is judged with R7 39k alone". Empty for any other run. */
export function judgedWith(run: SimRunSummary): string {
  const own = ownPoint(run);
  if (!own) return "";
  return `The design is judged ${own.value ? `with ${run.sweep!.target} ${own.value} alone` : "without the sweep"}`;
}

/** The points by which the design is judged. */
export function judgedPoints(run: SimRunSummary): ReturnType<typeof pointsOf> {
  const own = ownPoint(run);
  return own ? [own] : pointsOf(run);
}

/** "R7 39k", when a check fails with that value of the sweep and not with all of them. */
export function failingWith(run: SimRunSummary): string | undefined {
  const points = judgedPoints(run);
  const failing = points.filter(({ checks }) => checks.some(({ pass }) => pass === false));
  if (!run.sweep || failing.length === 0 || failing.length === points.length) return undefined;
  return `${run.sweep.target} ${firstFew(
    failing.map(({ value }) => value!),
    VALUES_SHOWN,
    ", ",
  )}`;
}

export const partsWithoutModel = (run: SimRunSummary): string[] => partsLeftOut(run, NO_MODEL);

export const partsLeftOut = ({ excluded }: SimRunSummary, reason: string): string[] =>
  excluded.filter(({ why }) => why === reason).map(({ ref }) => ref);

/** What a measure's value is: "min of V(OUT) from 6 ms to 8 ms". */
export function measuredText({ fn, of, span }: Pick<MeasureResult, "fn" | "of" | "span">): string {
  const what = fn === "at" && span ? of : `${fn} of ${of}`;
  return joined([what, span], " ");
}

/** What a pass must not be read without: "left out: K1 · 1 doubt". Empty when there is nothing. */
export function reservations(run: SimRunSummary): string {
  const left = partsWithoutModel(run);
  const { doubts = [] } = run;
  return joined(
    [
      left.length > 0 && `left out: ${firstFew(left, LEFT_OUT, ", ")}`,
      doubts.length > 0 && plural(doubts.length, "doubt"),
    ],
    " · ",
  );
}

/** `changed` is what is not as the run had it. */
export function runOutcome(run: SimRunSummary, changed: SetupOutcome["changed"] = null): SetupOutcome {
  const { at } = run;
  const { ok } = ownPoint(run) ?? run;
  const told = (status: SetupOutcome["status"], verdict: string): SetupOutcome => ({
    at,
    status: changed ? "stale" : status,
    verdict,
    changed,
  });
  if (!ok) return told("fail", "Failed");
  const checks = judgedPoints(run).flatMap((point) => point.checks);
  const count = (pass: boolean | null) => checks.filter((check) => check.pass === pass).length;
  const [pass, fail, unjudged] = [count(true), count(false), count(null)];
  const judged = fail > 0 ? `${fail} of ${checks.length} fail` : pass > 0 && `${pass} pass`;
  const verdict = joined([judged, unjudged > 0 && `${unjudged} not judged`], " · ") || "Ran";
  const reserved = reservations(run);
  const inDoubt = unjudged > 0 || reserved !== "";
  return told(
    fail > 0 ? "fail" : inDoubt ? "warn" : checks.length === 0 ? "none" : "ok",
    joined([verdict, reserved], " · "),
  );
}
