// What the View of a card shows of a chat's work: the button's title tells it, and the design stages do it.

import { stepsOfTurn } from "@gavrovesk/protocol/documents";
import type { FileChange } from "@gavrovesk/protocol/events";
import { unique } from "@gavrovesk/protocol/lists";
import { veskToolName } from "@gavrovesk/protocol/progress";
import {
  entryOf,
  ownFiles,
  type Step,
  type ThreadItem,
  type ThreadItemOf,
  type ThreadState,
} from "@gavrovesk/protocol/state";
import { approvedVersion, replyVersion, stepVersion } from "./entries.js";

type BoardEdit = ThreadItemOf<"pcb-step">;

interface WorkVersion {
  shows: "version";
  title: string;
  id: string;
  /** Of the design as the work left it, where that is known. */
  tree?: string;
  /** Where there is something to see. */
  files: readonly string[];
  /** With the version that the work started from. */
  compares: boolean;
}

export type Work = WorkVersion | { shows: "staged" | "now"; title: string };

const NOW: Work = { shows: "now", title: "Show the board as it is now" };

export function replyWork(thread: ThreadState, turnId: string): Work {
  const steps = stepsOfTurn(thread, turnId);
  if (ownFiles(steps).length > 0) return stepsWork(replyVersion(thread.id, turnId), "this reply", steps);
  const counts = entryOf(thread.designTurns, turnId);
  const staged = counts?.wasStaged || counts?.unstaged !== undefined;
  const end = thread.items.find((item) => item.kind === "turn-end" && item.turnId === turnId);
  return staged ? stagedWork(thread, end) : NOW;
}

export function boardEditWork(thread: ThreadState, edit: BoardEdit): Work {
  const { turnId, inDraft } = edit;
  if (inDraft) return stagedWork(thread, edit);
  if (turnId === null) return NOW;
  const step = stepOf(edit, turnId, thread);
  // Only a reply of several steps has a version of each.
  const isOne = step && stepsOfTurn(thread, turnId).length > 1;
  return isOne ? stepsWork(stepVersion(step.commit), "this step", [step]) : replyWork(thread, turnId);
}

/**
 * The step that a board edit made. Nothing but their order tells which of a reply's steps that is; absent where
 * one of them was not recorded.
 */
export function stepOf(edit: BoardEdit, turnId: string | null, thread: ThreadState): Step | undefined {
  if (turnId === null) return undefined;
  const calls = new Set(
    thread.items.flatMap((item) =>
      item.kind === "tool" && veskToolName(item.name, item.input) === "pcb_edit" ? item.id : [],
    ),
  );
  const edits = thread.items.filter((item) => item.kind === "pcb-step" && item.turnId === turnId && !item.inDraft);
  const steps = stepsOfTurn(thread, turnId).filter(
    (step) => step.toolId !== null && calls.has(step.toolId) && ownFiles([step]).length > 0,
  );
  return edits.length === steps.length ? steps[edits.indexOf(edit)] : undefined;
}

/**
 * Staged changes show all together, while they wait and as they went into the design.
 * @param last of the items that tell of the work; none while its turn runs
 */
function stagedWork({ id, items, draft }: ThreadState, last: ThreadItem | undefined): Work {
  const closed = last && items.slice(items.indexOf(last)).find((item) => item.kind === "draft");
  if (!closed) return draft ? { shows: "staged", title: "Show all staged changes" } : NOW;
  const { outcome, before, step, files, at } = closed;
  if (outcome !== "approved" || !before || !step) return NOW;
  return versionWork(approvedVersion(id, at), "the staged changes were applied", files);
}

function stepsWork(id: string, what: string, steps: readonly Step[]): Work {
  const own = new Set(ownFiles(steps));
  const files = steps.flatMap(({ files }) => files).filter(({ path }) => own.has(path));
  return { ...versionWork(id, what, files), tree: steps.at(-1)?.tree };
}

function versionWork(id: string, what: string, changes: readonly FileChange[]): WorkVersion {
  const files = unique(changes.map(({ path }) => path));
  // All of a new file is new.
  const made = new Set(changes.flatMap(({ path, status }) => (status === "A" ? path : [])));
  const compared = files.filter((path) => /\.kicad_(?:sch|pcb)$/.test(path) && !made.has(path));
  const compares = compared.length > 0;
  const title = `${compares ? "Compare with the design before" : "Show the design after"} ${what}`;
  return { shows: "version", title, id, files: compares ? compared : files, compares };
}
