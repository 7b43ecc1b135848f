// Writes what a kept analysis result proposed, as one checked step of the person's own. A result belongs to the board
// as it was saved, so nothing is applied while a chat or KiCad holds another one.

import { join } from "node:path";
import type { ApplySource } from "@gavrovesk/protocol/events";
import type { ApplyOutcome } from "@gavrovesk/protocol/wire/design";
import type { ApplyStep } from "../../design/apply.js";
import { refused } from "../../design/refused.js";
import { hashFile } from "../../files.js";
import type { Hub } from "../../hub.js";
import { NO_KICAD_CLI } from "../../kicad/register.js";
import { busyText, lostMeanwhile, requireProject, runningChats } from "../core.js";
import { pcbStep, schStep, unwritable } from "../edits.js";
import { kicadBoard } from "../held.js";
import { recordTold } from "../outside.js";
import * as pipelines from "../pipelines.js";
import { fabOf } from "../services.js";
import type { PcbOutcome, SchOutcome } from "../types.js";
import { settleChange, withChangeNoted } from "./interrupted.js";
import { recordForPerson } from "./record.js";

/** @param known the answer was lost: applies nothing, but tells what was applied after so many others */
export async function applyDesign(hub: Hub, projectId: string, raw: unknown, known?: number): Promise<ApplyOutcome> {
  requireProject(hub, projectId);
  // Compared with undefined because 0 is a real count: it asks for the first entry of `applies`.
  // `raw` isn't parsed on this path.
  if (known !== undefined)
    return hub.exclusive(projectId, () => appliedSince(hub, projectId, known), "a question about an analysis result");
  try {
    const source = pipelines.parseApplySource(raw);
    // The `await` has to stay inside the `try`: a bare returned promise would reject past the
    // `catch`, and a refusal would reach the caller as an error.
    return await hub.exclusive(projectId, () => apply(hub, projectId, source), "the applying of an analysis result");
  } catch (error) {
    // Parsing the source and making the plan can both end here. Other errors go on to the caller.
    if (error instanceof pipelines.ApplyRefused) return refused(error.message);
    throw error;
  }
}

/**
 * Settles first, since an apply that was cut off gets its row only then, and reads the project
 * after that to see the row. `known` is a count used as an index: with 2 applies known,
 * `applies[2]` is the third, the one whose answer was lost.
 */
async function appliedSince(hub: Hub, projectId: string, known: number): Promise<ApplyOutcome> {
  await settleChange(hub, projectId);
  const made = requireProject(hub, projectId).applies?.[known];
  if (!made) throw lostMeanwhile("Not applied");
  const { label, files, before, after = null } = made;
  return { ok: true, label, files, summary: [], drc: null, before, after, afterTree: null };
}

async function apply(hub: Hub, projectId: string, source: ApplySource): Promise<ApplyOutcome> {
  const running = runningChats(hub, projectId);
  const busy = busyText(running, (them) => `Wait for ${them} to finish, or stop ${them}, before applying.`);
  if (busy !== null) return refused(busy);
  if (!(await hub.kicad())) return refused(NO_KICAD_CLI);
  const { root, design } = await hub.design(projectId);
  const { pcb, sch } = design;
  if (pcb === null) return refused("The project has no board.");
  // Taken from the file on disk, so it says nothing of edits that KiCad hasn't saved. That is why
  // those are refused next.
  const sha = await hashFile(join(root, pcb));
  // `unsaved` has three states: true refuses, false goes on, and null refuses only while the board
  // is open. A failed question counts as not open.
  const { open, unsaved } = await kicadBoard(hub, projectId).catch(() => ({ open: false, unsaved: null }));
  if (unsaved) return refused("KiCad has unsaved changes to the board. Save them in KiCad, then apply.");
  if (open && unsaved === null)
    return refused(
      "KiCad has the board open but did not answer (a dialog open or a tool in use). Finish there, then apply.",
    );

  // Reads the netlist only when the plan asks for a part. Null without a schematic, or when no
  // part has that reference.
  const sheetOf = async (ref: string) => {
    const parts = sch === null ? [] : (await hub.netlists().get(root, sch)).parts;
    return parts.find((part) => part.ref === ref)?.sheet ?? null;
  };
  const plan = await pipelines.applyPlan(source, {
    em: await hub.em(),
    projectId,
    sha,
    sheetOf,
    fab: await fabOf(hub, projectId),
    setupKept: async (setupId, kind) => (await hub.sim()).rf.kept(projectId, setupId, kind),
  });
  // Goes into the note on disk. If the apply is cut off, `settleChange` tells the change from
  // this, adding the versions and files; the summary is empty because nothing has been written
  // yet.
  const changing = { type: "DesignApplied", projectId, source, label: plan.label, summary: [] } as const;
  return withChangeNoted(hub, changing, () => applyPlanned(hub, projectId, source, plan));
}

async function applyPlanned(hub: Hub, projectId: string, source: ApplySource, plan: ApplyStep): Promise<ApplyOutcome> {
  const { label } = plan;
  let before = await recordTold(hub, projectId);
  const gate = () => unwritable(hub, projectId);
  const { outcome, kept }: { outcome: PcbOutcome | SchOutcome; kept: string | null } =
    plan.kind === "pcb"
      ? await pcbStep(hub, projectId, { threadId: null, ops: plan.ops, apply: true, gate })
      : await schStep(hub, projectId, { threadId: null, sheet: plan.sheet, ops: plan.ops });
  if (!outcome.ok) return refused([outcome.error, ...(outcome.failed ?? [])].join(" "));
  const { files, summary } = outcome;
  // Nothing was written, so no event is committed and there is no version to go back to.
  if (files.length === 0)
    return { ok: true, label, files, summary, drc: null, before: null, after: null, afterTree: null };

  before = kept ?? before;
  // The step has recorded itself.
  const version = await recordForPerson(hub, projectId, null);
  // Without a version before there is no row for this apply, though its files are written and the
  // answer is still ok.
  if (before !== null)
    hub.commit({
      type: "DesignApplied",
      projectId,
      source,
      label,
      files,
      summary: summary.slice(0, 20),
      before,
      ...(version.after !== null && { after: version.after }),
    });
  // Only an outcome with a `step` has a DRC result. `version` brings `after` and `afterTree`.
  return { ok: true, label, files, summary, drc: "step" in outcome ? outcome.step.drc : null, before, ...version };
}
