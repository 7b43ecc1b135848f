// Replaces a part by another and keeps its connections, for a chat's agent or for the person.

import type { SwapView } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import { joined } from "@gavrovesk/protocol/text";
import type { PartSwapRequest, SwapOutcome } from "@gavrovesk/protocol/wire/parts";
import { refused } from "../../design/refused.js";
import type { SwapInput, SwapResult } from "../../design/types.js";
import type { Hub } from "../../hub.js";
import { NO_KICAD_CLI } from "../../kicad/register.js";
import { busyText, requireThread, runningChats } from "../core.js";
import { draftFolder } from "../drafts/folder.js";
import { draftChanged } from "../drafts/record.js";
import { followFor } from "../edits/follow.js";
import { configHome } from "../edits.js";
import { mayWrite, PLAN_REFUSALS } from "../gate.js";
import { heldBeforeWriting, heldBeyondKicad, waitsForKicad } from "../held.js";
import { recordTold, tellKept } from "../outside.js";
import * as pipelines from "../pipelines.js";
import { followNames } from "../renumbered.js";
import { libraryIndex, numbersNoted } from "../services.js";
import { changeThroughKicad, keepUnsaved, ownStep } from "../steps.js";
import type { DraftFolder, KicadOutcome } from "../types.js";
import { withChangeNoted } from "./interrupted.js";
import { recordForPerson } from "./record.js";

/** Without `apply` only says how. No chat: the person does it. */
export async function swapPart(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  request: PartSwapRequest,
  apply: boolean,
): Promise<SwapOutcome> {
  // Only applying is refused in plan mode; asking how it would go is still allowed.
  if (apply && hub.inPlan(threadId)) return refused(PLAN_REFUSALS.swap(request.ref));
  // Read before the wait for the project's section: by the time that is free, another turn may be
  // running, and `mayWrite` has to get the one that asked.
  const running = threadId === null ? null : (entryOf(hub.state.threads, threadId)?.runningTurn ?? null);
  const now = () => swapNow(hub, projectId, { threadId, request, apply, running });
  // A plan takes KiCad minutes on a large board, and holds the section only while it copies the files.
  if (!apply) return now();
  // Only the person's own swap gets a note on disk. It is written inside the section, which
  // `settleChange` needs its caller to hold.
  const swap = threadId === null ? () => withChangeNoted(hub, asAsked(projectId, request), now) : now;
  return hub.exclusive(projectId, swap, "the replacement of a part");
}

/** What History tells of a replacement that was cut off. */
function asAsked(projectId: string, { ref, alike = [], symbol, value, footprint }: PartSwapRequest) {
  // Symbol and value name the new part; when both are missing, the footprint does, and without
  // that `other fields`.
  const to = joined([symbol, value], ", ") || (footprint ?? "other fields");
  // Made from the request alone, before the pipeline has run, so pins, fields and findings are
  // blank. `ref` R1 with `alike` R2 and R3 gives `refs` R1, R2, R3.
  const swap: SwapView = {
    ...{ ref, refs: [ref, ...alike], from: "", to, footprint: { from: null, to: footprint ?? null } },
    ...{ pins: [], newPins: [], fields: [], board: null, errors: [], warnings: [] },
  };
  return { type: "PartSwapped", projectId, threadId: null, swap, inDraft: false } as const;
}

interface AskedSwap {
  threadId: string | null;
  request: PartSwapRequest;
  apply: boolean;
  /** The turn that ran when the call came in. */
  running: string | null;
}

/**
 * Serves plan and apply alike. A plan skips the permission check, the draft and the recording, and
 * leaves at the `applied` test; an apply goes on to one of three endings: a draft, the person's
 * own version, or a chat's step.
 */
async function swapNow(
  hub: Hub,
  projectId: string,
  { threadId, request, apply, running }: AskedSwap,
): Promise<SwapOutcome> {
  const used = await hub.kicad();
  if (!used) return refused(NO_KICAD_CLI);
  const { root, design } = await hub.design(projectId);
  if (threadId !== null && requireThread(hub, threadId).projectId !== projectId)
    throw new Error("This chat belongs to another project.");
  const refusal = apply ? await mayApply(hub, projectId, threadId, running) : null;
  if (refusal !== null) return refused(refusal);

  const waits = apply ? await waitsForKicad(hub, threadId, /\.kicad_(?:sch|pcb)$/) : [];
  const draft = apply ? await draftFolder(hub, threadId, true, waits) : null;
  // The pipeline works in the draft if there is one, else in the project's folder for the person
  // and in the chat's working folder for an agent.
  const input: Omit<SwapInput, "openInKicad"> = {
    root: draft?.root ?? (threadId === null ? root : await hub.workingRoot(threadId)),
    design,
    kicad: used,
    kicadFor: (major) => hub.kicadFor(major),
    configHome: configHome(hub),
    index: await libraryIndex(hub),
    request,
    apply,
    // The person's plan is made anew whenever the form changes, so it has to be quick.
    judged: apply || threadId !== null,
    ...(!apply && { copying: (copy) => hub.exclusive(projectId, copy, "the plan for replacing a part") }),
  };
  if (apply) await numbersNoted(hub, root, design);
  const byPerson = apply && threadId === null;
  // Taken before `run` writes anything, as it is what an Undo goes back to. It stays null for a
  // chat, whose event then has neither `before` nor `after`.
  let before = byPerson ? await recordTold(hub, projectId) : null;

  const { result, kicad, kept } = await run(hub, projectId, threadId, input, draft);
  if (!result.ok) return result;
  const { applied, swap, files, counts } = result;
  const summary = kicad === null ? result.summary : [...result.summary, kicad];
  // A version that `run` kept on the way is closer to the state just before the swap, so it takes
  // the place of the earlier one.
  if (byPerson) before = kept ?? before;
  const inDraft = draft !== null;
  const made = { ok: true as const, applied, swap, files, summary, inDraft };
  // Plans and swaps that changed no file end here. Everything below commits events or records
  // versions.
  if (!applied || files.length === 0) return made;
  const answer = { ...made, ...(before !== null && { before }) };

  // `before` has to be in the event: `settleChange` takes a noted swap as told once a row has the
  // same one, and would otherwise tell it a second time.
  const tell = (written = files, after: string | null = null) =>
    hub.commit({
      type: "PartSwapped",
      projectId,
      threadId,
      swap,
      files: written,
      inDraft,
      ...(counts && { counts }),
      ...(before !== null && { before, ...(after && { after }) }),
    });
  // The swap went into the draft's folder, so the change is noted with the draft and no
  // `DesignEdited` is committed for the project.
  if (draft && threadId !== null) {
    await draftChanged(hub, threadId, draft, { kind: "swap", request }, summary);
    tell();
    return answer;
  }
  if (byPerson && kept !== null) await tellKept(hub, projectId, kept);
  hub.commit({ type: "DesignEdited", projectId, threadId, files, summary, ...(counts && { checked: true, counts }) });
  if (files.some((path) => path.endsWith(".kicad_pcb"))) await followFor(hub, projectId, threadId);
  if (threadId === null) {
    // At most 200 characters of the summary follow the prefix.
    const message = `vesk edit: ${summary.join("; ").slice(0, 200)}`;
    // Recorded before `tell`, which needs the new version for `after`. Passing `before` and the
    // written files lets what somebody saved beside them be told apart from the swap.
    const version = await recordForPerson(hub, projectId, message, { version: before, but: files });
    tell(files, version.after);
    return { ...answer, ...version };
  }
  // For a chat, what was kept is dealt with before the chat's own step is recorded, and the swap
  // is told last.
  if (kept !== null) await keepUnsaved(hub, projectId, threadId, kept, files);
  const saved = await ownStep(hub, threadId);
  await followNames(hub, projectId);
  tell();
  return { ...answer, ...(saved !== undefined && { saved }) };
}

/**
 * Null means go ahead. A chat is judged by its own turn, while the person has to wait for the
 * project's running chats.
 */
async function mayApply(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  running: string | null,
): Promise<string | null> {
  if (threadId !== null) return mayWrite(hub, threadId, running);
  return busyText(
    runningChats(hub, projectId),
    (them) => `Wait for ${them} to finish, or stop ${them}, before replacing a part.`,
  );
}

/**
 * Chooses how the pipeline meets KiCad: alone with nothing counted as open, alone with a list of
 * what is held, or through KiCad when the project's own files are to be changed.
 */
async function run(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  input: Omit<SwapInput, "openInKicad">,
  draft: DraftFolder | null,
): Promise<KicadOutcome<SwapResult>> {
  const { apply } = input;
  const alone = async (openInKicad: readonly string[]) => ({
    result: await pipelines.swapPart({ ...input, openInKicad }),
    kicad: null,
    kept: null,
  });
  // Comes first, so it holds for plans and applies alike: a draft or a chat in review mode never
  // goes through KiCad here.
  if (draft || (threadId !== null && requireThread(hub, threadId).mode === "review")) return alone([]);
  // A plan says what the person would have to close.
  if (!apply) return alone(await heldBeyondKicad(hub, projectId));
  // The last callback names the files that were changed; a failed swap, or one that applied
  // nothing, gives an empty list.
  return changeThroughKicad(
    hub,
    projectId,
    threadId,
    await heldBeforeWriting(hub, projectId),
    (openInKicad, heldNow, board) => pipelines.swapPart({ ...input, openInKicad, heldNow, ...(board && { board }) }),
    (result) => (result.ok && result.applied ? result.files : []),
  );
}
