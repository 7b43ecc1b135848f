// The steps that change a schematic or a board, for a chat's agent or for the person: where the change is made, who may
// make it, and how it is recorded. The checks by KiCad and the writing are the edit pipelines'.

import { dirname, join } from "node:path";
import { recordOf } from "@gavrovesk/protocol/json";
import { entryOf } from "@gavrovesk/protocol/state";
import { messageOf } from "@gavrovesk/protocol/text";
import { isDesignFile } from "../design/gate.js";
import { refused } from "../design/refused.js";
import type { EditorBoard, HeldNow, PcbEditDone, PcbEditInput, PcbOp, SchEditInput } from "../design/types.js";
import type { Hub } from "../hub.js";
import { majorOf, NO_KICAD_CLI } from "../kicad/register.js";
import type { LayoutRecord } from "../layout/model.js";
import type { LayoutFacts } from "../layout/walk.js";
import { within } from "../within.js";
import { logFailure, requireThread } from "./core.js";
import { draftFolder } from "./drafts/folder.js";
import { stagedRefs } from "./drafts/meta.js";
import { draftChanged, draftEdited } from "./drafts/record.js";
import { amissOn, workedOut } from "./edits/expand.js";
import { mayWrite, PLAN_REFUSALS, runningTurn } from "./gate.js";
import { heldBeforeWriting, waitsForKicad } from "./held.js";
import { tellKept } from "./outside.js";
import { recordWritten } from "./parts/record.js";
import * as pipelines from "./pipelines.js";
import { followNames, hasLostNets, passOver } from "./renumbered.js";
import { antennaNets, fabOf, layoutRecord, libraryIndex, needKicad, numbersNoted, planForBoard } from "./services.js";
import { followModels, keepModels } from "./spicemodels.js";
import { boardChecks, changeThroughKicad, countBoard, keepUnsaved, knownCounts, ownStep } from "./steps.js";
import { keepTargets, readTargets } from "./targets.js";
import type { Kept, PcbOutcome, SchEdit, SchOutcome } from "./types.js";

export { createProject } from "./edits/project.js";
export { fits, routable } from "./edits/questions.js";

/** How long an edit of a schematic waits for figures of its board: KiCad checks a large one for a minute. */
const COUNT_MS = 10_000;

const unkept = <Outcome>(outcome: Outcome): Kept<Outcome> => ({ outcome, kept: null });

// Schematics

export async function editSchematic(hub: Hub, projectId: string, edit: SchEdit): Promise<SchOutcome> {
  const { threadId } = edit;
  if (hub.inPlan(threadId)) return refused(PLAN_REFUSALS.edit);
  const running = runningTurn(hub, threadId);
  const step = async () => {
    const refusal = await mayWrite(hub, threadId, running);
    if (refusal !== null) return refused(refusal);
    return (await schStep(hub, projectId, edit)).outcome;
  };
  return hub.exclusive(projectId, step, "a schematic edit");
}

/** The step itself, for a caller that holds the project's section. */
export async function schStep(hub: Hub, projectId: string, edit: SchEdit): Promise<Kept<SchOutcome>> {
  const { threadId, sheet = null, ops, files = [] } = edit;
  const used = await hub.kicad();
  if (!used) return unkept(refused(NO_KICAD_CLI));
  const { root, design } = await hub.design(projectId);
  const input: Omit<SchEditInput, "root" | "openInKicad"> = {
    design,
    kicad: used,
    sheet,
    ops,
    index: await libraryIndex(hub),
    files,
    taken: await stagedRefs(hub, projectId, threadId),
  };

  const waits = await waitsForKicad(hub, threadId, /\.kicad_(?:sch|pcb)$/);
  const draft = await draftFolder(hub, threadId, true, waits);
  const at = draft?.root ?? root;
  // Looked up while the edit is checked, but before it is written.
  const before = threadId === null ? null : knownCounts(hub, projectId, at);
  const noted = numbersNoted(hub, root, design);
  const since = threadId === null ? 0 : requireThread(hub, threadId).steps.length;
  const afterLookup =
    (heldNow: HeldNow): HeldNow =>
    async (files) => {
      await Promise.all([before, noted]);
      return heldNow(files);
    };
  const isCounted = (written: readonly string[]) => design.pcb !== null && written.includes(design.pcb);
  /**
   * KiCad checks the board while the change is recorded; `count` joins that, or has another
   * looked at that was saved since.
   */
  const startChecks = (written: readonly string[]) => {
    if (threadId !== null && isCounted(written)) void boardChecks(hub, projectId, at);
  };
  const count = async (written: readonly string[]) => {
    if (threadId !== null && isCounted(written))
      await within(countBoard(hub, projectId, threadId, { before: await before, since, root: at }), COUNT_MS);
  };
  if (draft && threadId !== null) {
    const heldNow = afterLookup(async () => []);
    const outcome = await pipelines.editSchematic({ ...input, root: draft.root, openInKicad: [], heldNow });
    if (outcome.ok && outcome.files.length > 0) {
      startChecks(outcome.files);
      await draftEdited(hub, threadId, draft, edit, outcome);
      await count(outcome.files);
    }
    return unkept(outcome);
  }

  const { result, kicad, kept } = await changeThroughKicad(
    hub,
    projectId,
    threadId,
    await heldBeforeWriting(hub, projectId),
    (openInKicad, heldNow, board) =>
      pipelines.editSchematic({
        ...input,
        root,
        openInKicad,
        heldNow: afterLookup(heldNow),
        ...(board && { board }),
      }),
    (outcome) => (outcome.ok ? outcome.files : []),
  );
  if (!result.ok || result.files.length === 0) return { outcome: result, kept };

  startChecks(result.files);
  const summary = kicad === null ? result.summary : [...result.summary, kicad];
  await keepModels(
    hub,
    projectId,
    files.filter(({ path }) => result.files.includes(path)),
  );
  hub.commit({ type: "DesignEdited", projectId, threadId, files: result.files, summary });
  const saved = await recordEdit(hub, projectId, threadId, { kept, files: result.files, summary });
  // What the chat asks next, such as whether a step is drawn, goes by the nets that the plan names.
  if (result.pins === "moved" || hasLostNets(hub, projectId)) await followNames(hub, projectId);
  else if (threadId !== null && saved !== undefined && result.pins === "kept")
    await passOver(hub, projectId, threadId).catch(logFailure("Noting an edit that names nothing anew"));
  await count(result.files);
  const step = threadId !== null && saved !== undefined ? requireThread(hub, threadId).steps.at(-1) : undefined;
  const brings = step !== undefined && files.length > 0;
  const replaced = brings ? await followModels(hub, { projectId, before: step.parent }, step.commit, files) : [];
  const removed = replaced.map((path) => `removed ${path}, which nothing names any more`);
  return { outcome: { ...result, summary: [...summary, ...removed], ...(saved !== undefined && { saved }) }, kept };
}

// Boards

/** A change of the board as it was asked for. */
export interface PcbCall {
  /** Null for the person. */
  threadId: string | null;
  /** As the agent sent them. */
  ops: readonly unknown[];
  /** False writes and records nothing. */
  apply: boolean;
  /** Hears in a few words how far it is. */
  tell?: (stage: string) => void;
}

export async function editPcb(
  hub: Hub,
  projectId: string,
  { threadId, ops: raw, apply, tell }: PcbCall,
): Promise<PcbOutcome> {
  if (threadId !== null) requireThread(hub, threadId);
  const gate = async () =>
    pipelines.pcbGate(await layoutRecord(hub, projectId), raw, {
      mode: threadId === null ? "direct" : requireThread(hub, threadId).mode,
      apply,
      unwritable: await unwritable(hub, projectId),
    });
  const refusal = await gate();
  if (refusal !== null) return refused(refusal);
  let ops: PcbOp[];
  try {
    // Finding the fab may take a reading of the whole board.
    const needsFab = raw.some((op) => recordOf(op).op === "stackup");
    ops = pipelines.parsePcbOps(raw, needsFab ? await fabOf(hub, projectId) : undefined);
  } catch (error) {
    return refused(`Not done: ${messageOf(error)}`);
  }

  const running = runningTurn(hub, threadId);
  const step = async () => {
    const refusal = apply ? await mayWrite(hub, threadId, running) : null;
    if (refusal !== null) return refused(refusal);
    const search = new AbortController();
    if (threadId !== null) hub.searches.set(threadId, search);
    try {
      return (await pcbStep(hub, projectId, { threadId, ops, apply, gate, tell, signal: search.signal })).outcome;
    } finally {
      if (threadId !== null && hub.searches.get(threadId) === search) hub.searches.delete(threadId);
    }
  };
  return hub.exclusive(projectId, step, "a board edit");
}

/**
 * The sentence that refuses to write a board of this format; null when it can be written, or when that can't be told.
 */
export async function unwritable(hub: Hub, projectId: string): Promise<string | null> {
  const read = async () => {
    const { writable, kicad } = await hub.walk().format(projectId);
    return writable ? null : pipelines.formatRefusal(Number(kicad));
  };
  return read().catch(() => null);
}

interface CheckedPcbCall extends PcbCall {
  ops: readonly PcbOp[];
  /** Answers a refusal or null. */
  gate(): Promise<string | null>;
  signal?: AbortSignal;
}

/** The step itself, for a caller that holds the project's section. */
export async function pcbStep(hub: Hub, projectId: string, call: CheckedPcbCall): Promise<Kept<PcbOutcome>> {
  const { threadId, ops: asked, apply, gate, signal, tell } = call;
  // The person may have just saved a schematic in which nets that the plan names have other names.
  await followNames(hub, projectId);
  const refusal = await gate();
  if (refusal !== null) return unkept(refused(refusal));
  if (!(await hub.kicad())) return unkept(refused(`Not done: ${NO_KICAD_CLI}`));

  const classes = asked.some(({ op }) => op === "netclasses");
  const thread = threadId === null ? null : requireThread(hub, threadId);
  const staged = thread !== null && (thread.mode === "review" || thread.draft !== null);
  const held = apply ? await heldBeforeWriting(hub, projectId) : [];
  // These don't wait for KiCad: it holds the project for as long as its window is open, and all
  // later edits would wait, too.
  if (classes && !staged && held.length > 0)
    return unkept(refused("Not done: KiCad has the project open. Close it in KiCad, then apply net classes."));
  const draft = apply
    ? await draftFolder(hub, threadId, true, await waitsForKicad(hub, threadId, /\.kicad_pcb$/))
    : null;
  const root = draft?.root ?? (threadId === null ? undefined : await hub.workingRoot(threadId));

  const survey = await hub.walk().survey(projectId, root);
  const { facts } = survey;
  const input: Omit<PcbEditInput, "ops"> = {
    ...(await boardInput(hub, projectId, facts)),
    apply,
    ...(threadId !== null && { report: true }),
    ...(signal && { signal }),
    tell,
  };
  const targets = classes && apply ? await readTargets(facts.root) : undefined;
  const change = async (given: typeof input, editor: EditorBoard | null) => {
    const worked = await workedOut(asked, survey, given, editor);
    if ("error" in worked) return worked;
    const result = await pipelines.changeBoard(worked.input);
    if (!result.ok) return result;
    const { board, measured = [], ...done } = result;
    // The step is written by now, whatever comes of that.
    const amiss = board && (await amissOn(survey, board, worked.input).catch(logFailure("Judging a placed block")));
    return { ...done, notes: [...worked.notes, ...measured, ...(amiss || [])] };
  };
  const { result, kicad, kept } =
    draft || !apply
      ? { result: await change(input, null), kicad: null, kept: null }
      : await changeThroughKicad(
          hub,
          projectId,
          threadId,
          held,
          (_held, heldNow, board) => change({ ...input, heldNow, ...(board && { board }) }, board),
          (outcome) => (outcome.ok && outcome.applied ? outcome.files : []),
        );
  if (!result.ok) return unkept(result);
  const { notes, ...changed } = result;
  const done = { ...changed, summary: [...changed.summary, ...notes], keep: notes };
  if (!done.applied || done.files.length === 0) return unkept(done);
  if (kicad !== null) {
    done.summary.push(kicad);
    done.keep = [...notes, kicad];
  }

  hub.walk().forget(projectId);
  if (draft && threadId !== null) {
    const { classes, layers } = input.layout;
    const found = targets !== undefined && { targets };
    const edit = { kind: "pcb", ops: done.ops, layout: { classes, layers }, ...found } as const;
    await draftChanged(hub, threadId, draft, edit, done.summary);
    tellBoardEdit(hub, projectId, threadId, done, true, kicad);
    return { outcome: done, kept };
  }
  tellBoardEdit(hub, projectId, threadId, done, false, kicad);
  await moveRoutingSteps(hub, projectId, threadId, input.layout, done);
  hub.commit({
    type: "DesignEdited",
    projectId,
    threadId,
    files: done.files,
    summary: done.summary,
    ...(done.step.counts && { checked: true }),
  });
  const saved = await recordEdit(hub, projectId, threadId, { kept, files: done.files, summary: done.summary });
  // A version that holds nothing of this change would have it undone with somebody else's.
  if (targets !== undefined && threadId !== null && saved !== undefined && done.files.some(isDesignFile)) {
    const { commit } = requireThread(hub, threadId).steps.at(-1)!;
    await keepTargets(hub, projectId, commit, { was: targets, is: await readTargets(facts.root) });
  }
  return { outcome: { ...done, ...(saved !== undefined && { saved }) }, kept };
}

/** The product's own KiCad settings, for KiCad's Python. */
export const configHome = (hub: Hub): string => join(hub.opts.dataDir ?? hub.privateDir, "kicad-config");

/** What a board edit works from in the folder that the facts are of. */
export async function boardInput(
  hub: Hub,
  projectId: string,
  { root, design, kicad, major, netlist, kicadClasses, fab }: LayoutFacts,
): Promise<Omit<PcbEditInput, "ops" | "apply">> {
  const used = kicad ?? (await needKicad(hub));
  return {
    root,
    design,
    kicad: used,
    pcbnew: await hub.kicadFor(major ?? majorOf(used)),
    layout: await planForBoard(hub, projectId),
    netlist,
    kicadClasses,
    fab,
    antennas: await antennaNets(hub, projectId),
    configHome: configHome(hub),
    ...(hub.opts.largeFrom !== undefined && { largeFrom: hub.opts.largeFrom }),
    footprint: async (id) => pipelines.findFootprint(id, dirname(join(root, design.pro)), used),
  };
}

function tellBoardEdit(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  { step, summary }: PcbEditDone,
  inDraft: boolean,
  kicad: string | null,
): void {
  const { ops, readback, drc, counts, routing } = step;
  hub.commit({
    type: "PcbEdited",
    projectId,
    threadId,
    turnId: runningTurn(hub, threadId),
    inDraft,
    ops,
    readback,
    drc,
    summary: summary.slice(0, 20),
    kicad,
    step: routing ?? null,
    ...(counts && { counts }),
  });
}

/** Sets the layout plan's routing steps to what the written board holds. */
async function moveRoutingSteps(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  judged: LayoutRecord,
  { step: { routing, also = [], moves = [] } }: PcbEditDone,
): Promise<void> {
  const served = [...(routing ? [routing] : []), ...also].map(({ id, state }) => ({ id, state }));
  const all = [...served, ...moves];
  if (all.length === 0) return;
  const by = threadId === null ? ({ kind: "person" } as const) : ({ kind: "agent", threadId } as const);
  await hub
    .layout()
    .then((layout) => layout.boardSteps(projectId, all, judged, { by, threadId: null, turnId: null }))
    .catch(logFailure("Following an edit in the board's routing steps"));
}

/**
 * Records a written change as the chat's own version, and answers its first digits; without a chat on the project's
 * chain. A failure to record leaves the change as written.
 */
async function recordEdit(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  { kept, files, summary }: { kept: string | null; files: readonly string[]; summary: readonly string[] },
): Promise<string | undefined> {
  if (threadId !== null && entryOf(hub.state.threads, threadId)) {
    if (kept !== null) await keepUnsaved(hub, projectId, threadId, kept, files);
    return ownStep(hub, threadId);
  }
  if (kept !== null) await tellKept(hub, projectId, kept);
  const message = `vesk edit: ${summary.join("; ").slice(0, 200)}`;
  await recordWritten(hub, projectId, message, { version: kept, but: files }).catch(
    logFailure("Recording an edit of the design"),
  );
  return undefined;
}
