// What a kept analysis result stands for as a step of the design: an antenna's tuned arm, the values of a
// matching network, a keepout round an antenna. A result belongs to the board as it was saved then, and only
// what it proposed is written.

import { EmModelError } from "@gavrovesk/kicad/em";
import { EditError } from "@gavrovesk/kicad/errors";
import type { ApplySource } from "@gavrovesk/protocol/events";
import { plural } from "@gavrovesk/protocol/text";
import type { KeepoutProposal, MatchResult, TuneResult } from "@gavrovesk/protocol/wire/em";
import type { Fab } from "../fab/registry.js";
import { parsePcbOps } from "./pcbops.js";
import type { PcbOp, SheetOp } from "./types.js";

/** Its message says why a result can't be applied, and what to do. */
export class ApplyRefused extends Error {
  override name = "ApplyRefused";
}

/**
 * One step touches either the board or a single schematic sheet, never both. The label names the
 * step by its antenna or keepout, such as "tuning AE1".
 */
export type ApplyStep =
  | { kind: "pcb"; ops: readonly PcbOp[]; label: string }
  | { kind: "sch"; sheet: string; ops: readonly SheetOp[]; label: string };

/** The latest kept results of a project's antennas, and what follows from them. */
export interface KeptResults {
  tuneResult(projectId: string, antenna: string): Promise<TuneResult | null>;
  matchResult(projectId: string, antenna: string): Promise<MatchResult | null>;
  /** Null when there is no area to keep out of; throws `EmModelError` for a board that can't be modelled. */
  keepout(projectId: string, antenna: string): Promise<KeepoutProposal | null>;
}

export interface ApplyContext {
  em: KeptResults;
  projectId: string;
  /** SHA-256 of the board as it is saved. */
  sha: string;
  /** The schematic file that a part is drawn on. */
  sheetOf(ref: string): Promise<string | null>;
  fab?: Fab | undefined;
  /** An antenna setup's kept Tune or Match. */
  setupKept?(setupId: string, kind: "tune" | "match"): Promise<{ stale: boolean; result: unknown } | null>;
}

/**
 * Returns never, so it can stand after `??` and leave the value non-null. As its const has no type
 * annotation, a bare call doesn't narrow what follows; where narrowing is needed, the call is
 * returned.
 */
const refuse = (sentence: string): never => {
  throw new ApplyRefused(sentence);
};

// The source

export const KINDS: readonly ApplySource["kind"][] = ["tune", "match", "keepout"];

/**
 * A new field of the source has to be added here too, or parseApplySource refuses it as not taken.
 */
const FIELDS: readonly string[] = ["kind", "id", "choice", "setupId"];

/**
 * Checks the shape of a request and nothing about the project: whether the result exists or still
 * fits the board is found out by applyPlan. Each refusal throws, so later lines may rely on the
 * earlier checks.
 */
export function parseApplySource(raw: unknown): ApplySource {
  if (typeof raw !== "object" || raw === null || Array.isArray(raw))
    return refuse('design.apply takes a kept result: {kind: "tune" | "match" | "keepout", id, choice?}.');
  // Unknown fields are refused, not ignored: {kind: "tune", id: "AE1", ops: []} fails on `ops`, so
  // a caller can't believe its own operations were written.
  const others = Object.keys(raw).filter((field) => !FIELDS.includes(field));
  if (others.length > 0)
    refuse(
      `design.apply writes only what a kept result proposed; ${others.join(", ")} ${others.length === 1 ? "is" : "are"} not taken.`,
    );
  const { kind: asked, id: named, choice, setupId } = raw as Record<string, unknown>;
  const kind = KINDS.find((each) => each === asked) ?? refuse("The kind is tune, match or keepout.");
  const id = typeof named === "string" ? named.trim() : "";
  if (id === "" || id.length > 200)
    refuse('Name the antenna the result is for: its footprint ("AE1") or net ("/ANT").');
  // Only a match has several solutions to choose from. The upper bound isn't known yet; `match`
  // checks it against the kept solutions.
  if (choice !== undefined && (kind !== "match" || !Number.isInteger(choice) || (choice as number) < 0))
    refuse("choice is a matching network solution’s index (0 the best).");
  if (setupId !== undefined && (kind === "keepout" || typeof setupId !== "string" || !/^RF-\d{1,9}$/.test(setupId)))
    refuse("setupId is an antenna setup (RF-n) whose latest Tune or Match to apply.");
  // Optional fields are left out when not given, so `match` falls back to solution 0 and
  // keptBySetup sees no setup.
  return {
    kind,
    id,
    ...(choice !== undefined && { choice: choice as number }),
    ...(setupId !== undefined && { setupId: setupId as string }),
  };
}

// The step

export function applyPlan(source: ApplySource, context: ApplyContext): Promise<ApplyStep> {
  const { kind } = source;
  if (kind === "tune") return tune(source, context);
  return kind === "match" ? match(source, context) : keepout(source, context);
}

/** Board operations as every `pcb_edit` call has them checked. */
export function checked(ops: readonly unknown[], fab: Fab | undefined): PcbOp[] {
  // Only an EditError, which is about the operations themselves, becomes a refusal; any other
  // error passes through unchanged.
  try {
    return parsePcbOps(ops, fab);
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    return refuse(`Not applied: ${error.message}`);
  }
}

async function tune(source: ApplySource, { em, projectId, sha, fab, setupKept }: ApplyContext): Promise<ApplyStep> {
  const { id } = source;
  // With a setupId, keptBySetup returns a result or throws, so the antenna's latest tuning is used
  // only when no setup was named.
  const result =
    (await keptBySetup<TuneResult>(source, "tune", setupKept)) ??
    (await em.tuneResult(projectId, id)) ??
    refuse(`No tuning of ${id}. Tune it first.`);
  // A result holds for the very board it was computed on, so any saved change, however small,
  // makes it unusable here.
  if (result.boardSha !== sha) refuse(`The board changed since ${id} was tuned. Tune it again.`);
  const { op, arm, status } = result;
  if (!op)
    return refuse(
      status === "unchanged"
        ? `${id} meets the target as drawn: nothing to apply.`
        : `The tuning of ${id} proposes no change. Tune it for another target.`,
    );
  const end = op.end;
  // The operation must extend this antenna's own net, and from the exact end the tuning measured.
  // The coordinates are compared without tolerance, as both come from the same result.
  const isArm =
    op.op === "extend" &&
    arm.net === id &&
    op.net === id &&
    Array.isArray(end) &&
    end.length === 2 &&
    end.every((mm, i) => mm === arm.end[i]);
  if (!isArm) refuse(`The tuning of ${id} does not propose the extend of its own arm. Tune it again.`);
  return { kind: "pcb", ops: checked([op], fab), label: `tuning ${id}` };
}

async function match(source: ApplySource, context: ApplyContext): Promise<ApplyStep> {
  const { id, choice = 0 } = source;
  const { em, projectId, sha, sheetOf, setupKept } = context;
  const result =
    (await keptBySetup<MatchResult>(source, "match", setupKept)) ??
    (await em.matchResult(projectId, id)) ??
    refuse(`No matching network for ${id}. Match it first.`);
  if (result.boardSha !== sha) refuse(`The board changed since ${id} was matched. Match it again.`);
  const { solutions } = result;
  // Solutions count from 0 in the request and from 1 in the message: with two solutions, choice 2
  // is refused as "no solution 3".
  const { ops, swaps = [] } =
    solutions[choice] ??
    refuse(`${id} has ${plural(solutions.length, "matching solution")}; there is no solution ${choice + 1}.`);
  // Swapped parts come first: a solution may need both swaps and new values, and writing the
  // values alone would leave the network half changed.
  if (swaps.length > 0)
    refuse(
      `This solution needs parts of another kind: replace ${swaps.map(({ ref, symbol, value }) => `${ref} by ${symbol} ${value}`).join(" and ")}, then match again (the solve is kept) and apply the rest.`,
    );
  if (ops.length === 0) refuse("The parts already hold these values: nothing to apply.");

  // Several operations may set the same part; L1, C1, L1 asks for the sheets of L1 and C1 once
  // each.
  const refs = [...new Set(ops.map((op) => op.target))];
  const sheets = new Set<string>();
  for (const ref of refs)
    sheets.add(
      (await sheetOf(ref)) ??
        refuse(`${ref} is not in the schematic. Update the schematic from the board, then match again.`),
    );
  // A schematic step names one sheet, so a network spread over two can't be written as one step.
  if (sheets.size > 1)
    refuse(
      `${refs.join(", ")} are on different sheets (${[...sheets].join(", ")}). Have an agent write these values, one sheet at a time.`,
    );
  // There is exactly one sheet here: `ops` isn't empty, each part added its sheet or was refused,
  // and more than one sheet was refused above.
  return { kind: "sch", sheet: [...sheets][0]!, ops, label: `matching ${id}` };
}

const RESULTS = { tune: ["tuning", "Tune"], match: ["matching network", "Match"] } as const;

/** The result of the setup that a source names; null when it names none. */
async function keptBySetup<Result extends TuneResult | MatchResult>(
  { id, setupId }: ApplySource,
  kind: "tune" | "match",
  setupKept: ApplyContext["setupKept"],
): Promise<Result | null> {
  if (setupId === undefined) return null;
  const [what, run] = RESULTS[kind];
  // A missing `setupKept` and a setup without a result are refused alike, rather than falling back
  // to the antenna's latest result, which may be another one than the caller meant.
  const kept =
    (await setupKept?.(setupId, kind)) ?? refuse(`${setupId} has no ${what}. Run its ${run} in Simulate first.`);
  if (kept.stale)
    refuse(`${setupId}’s ${what} is stale (the board or the setup changed since). Run its ${run} again in Simulate.`);
  const result = kept.result as Result;
  // The setup was named separately from the antenna, so the two may disagree: a setup whose result
  // is for AE2 can't be applied to AE1.
  if (result.antenna !== id) refuse(`${setupId}’s ${what} is of ${result.antenna}, not ${id}.`);
  return result;
}

async function keepout({ id }: ApplySource, { em, projectId, fab }: ApplyContext): Promise<ApplyStep> {
  // A board that can't be modelled is a reason to tell the caller, so its message is kept in a
  // refusal; other errors are rethrown as they are.
  const proposal = await em.keepout(projectId, id).catch((error) => {
    throw error instanceof EmModelError ? new ApplyRefused(error.message) : error;
  });
  if (!proposal) return refuse(`${id}'s copper leaves no area for a keepout beside its feed.`);
  const { name, exists, others, op } = proposal;
  // Checked before `exists`, so when both hold, the message is that the area is already covered
  // and not that the old keepout should be removed.
  if (others) refuse(`The board’s rule areas already keep out all that ${name} would.`);
  if (exists) refuse(`${name} is on the board already. Remove it in KiCad to draw it again.`);
  return { kind: "pcb", ops: checked([op], fab), label: `keepout ${name}` };
}
