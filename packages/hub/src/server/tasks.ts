// What the person has asked for and takes long, told to the pages that did not ask. The one that did may have been
// loaded anew since: it then knows of nothing under way, and a failure would be answered to nobody.

import { randomUUID } from "node:crypto";
import type { Method } from "@gavrovesk/protocol/access";
import { failureCode } from "@gavrovesk/protocol/failure";
import { isRecord, isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { entryOf } from "@gavrovesk/protocol/state";
import { messageOf, plural } from "@gavrovesk/protocol/text";
import type { Task } from "@gavrovesk/protocol/wire";
import { push } from "../hub/core.js";
import type { Hub } from "../hub.js";

/** What is soon done needs no word. */
const LONG_MS = 1000;

type Words = string | ((params: Record<string, unknown>) => string | null);

const TASKS: ReadonlyMap<string, Words> = new Map<Method, Words>([
  ["part.swap", ({ apply, request }) => (apply ? `Replacing ${replaced(recordOf(request))}` : null)],
  ["part.save", "Saving a part"],
  ["design.apply", "Applying a result"],
  ["history.restore", ({ undo, after }) => (undo === true ? "Undoing" : isText(after) ? "Redoing" : "Restoring")],
  ["history.fork", "Copying a version"],
  ["draft.approve", "Applying staged changes"],
  ["draft.discard", "Discarding staged changes"],
  ["review.checks", "Running ERC and DRC"],
  ["kikit.install", "Installing KiKit"],
  ["panel.build", "Building the panel"],
  ["panel.save", "Saving the panel"],
  ["fab.outputs", "Writing order files"],
]);

/** They tell every page by themselves how far they are (`sim/runs.ts`), but not why they failed. */
const ANALYSES: ReadonlyMap<string, Words> = new Map<Method, Words>([
  ["sim.runSetup", ({ setupId }) => `Solving ${setupId}`],
  ["thermal.run", ({ caseId }) => `Solving ${caseId}`],
]);

/** A stage shows these while the person is there; the page that asked is told as well, for the other stages. */
const OF_A_STAGE: ReadonlySet<string> = new Set<Method>(["panel.build", "panel.save", "fab.outputs"]);

const replaced = ({ ref, alike }: Record<string, unknown>): string => {
  const others = listOf(alike).length;
  return others > 0 ? plural(others + 1, "part") : String(ref);
};

/**
 * Answers a request, and tells of it when it takes long.
 * @param asker what its page is not to be told of, and whether that is still there
 */
export async function attendedTask<Result>(
  hub: Hub,
  method: string,
  params: unknown,
  asker: { own: Set<string>; isThere(): boolean },
  answer: () => Promise<Result>,
): Promise<Result> {
  const words = TASKS.get(method) ?? ANALYSES.get(method);
  const given = recordOf(params);
  const what = typeof words === "function" ? words(given) : words;
  const projectId = given.projectId ?? entryOf(hub.state.threads, String(given.threadId))?.projectId;
  if (!what || !isText(projectId)) return answer();

  const id = randomUUID();
  const task: Task = { projectId, what };
  if (!OF_A_STAGE.has(method)) asker.own.add(id);
  const isTold = !ANALYSES.has(method);
  // At once: whoever is about to end the hub asks for what it would stop.
  if (isTold) hub.tasks.set(id, task);
  const telling = isTold ? setTimeout(() => push(hub, { kind: "task", id, task }), LONG_MS).unref() : undefined;
  const end = (error: string | null) => {
    clearTimeout(telling);
    const isUntold = error !== null && !asker.isThere();
    if (hub.tasks.delete(id) || isUntold) push(hub, { kind: "task", id, task: isUntold ? { ...task, error } : null });
    asker.own.delete(id);
  };
  try {
    const result = await answer();
    end(refusalIn(result));
    return result;
  } catch (error) {
    end(failureCode(error) === "stopped" ? null : messageOf(error));
    throw error;
  }
}

/** Why nothing was done, of an answer that says so; null for any other. */
function refusalIn(result: unknown): string | null {
  if (!isRecord(result) || result.ok !== false) return null;
  const { error, conflict, again, unsaved, openInKicad } = result;
  const reason = [error, conflict, again, unsaved].find(isText);
  return reason ?? (Array.isArray(openInKicad) ? `Open in KiCad: ${openInKicad.join(", ")}` : null);
}
