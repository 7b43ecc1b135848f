// The versions of the design that a chat records: at the start and end of each turn, and after each tool call.

import type { BoardCheckCounts } from "@gavrovesk/protocol/events";
import type { Step, ThreadState } from "@gavrovesk/protocol/state";
import type { Hub } from "../hub.js";
import { notBuilt } from "./core.js";
import type { DesignChanges } from "./types.js";

/** Records the design as the chat's next version; null when nothing changed or it failed (which is reported). */
export async function snapshot(
  _hub: Hub,
  _threadId: string,
  _toolId: string | null,
  _byTool = false,
  _counts: BoardCheckCounts | null = null,
): Promise<Step | null> {
  throw notBuilt("The recording of a chat's versions");
}

/** Records the board as KiCad's editor held it, taken from the version `kept`, as a version of the chat. Never fails. */
export async function keptStep(
  _hub: Hub,
  _projectId: string,
  _threadId: string,
  _kept: string,
  _pcb: string,
): Promise<void> {
  throw notBuilt("The recording of KiCad's board");
}

/** Makes a version the base of the chat's running turn. */
export async function turnStartsAt(_hub: Hub, _projectId: string, _threadId: string, _kept: string): Promise<void> {
  throw notBuilt("The recording of KiCad's board");
}

/** Whether the running turn has recorded its base and nothing since. */
export function firstStep(_hub: Hub, _threadId: string): boolean {
  throw notBuilt("The recording of a chat's versions");
}

/** Records what a design tool wrote for a chat as the chat's own version; answers its first 7 digits. */
export async function ownStep(
  _hub: Hub,
  _threadId: string,
  _facts: readonly string[],
  _counts: BoardCheckCounts | null,
): Promise<string | undefined> {
  throw notBuilt("The recording of a chat's versions");
}

/** The line that tells an agent what changed in the design since its last turn, or null. */
export async function changedOutside(_hub: Hub, _thread: ThreadState): Promise<string | null> {
  throw notBuilt("The comparison with the last turn");
}

/** What changed, item by item, since a version of the chat. */
export async function designChanges(_hub: Hub, _threadId: string, _since?: string): Promise<DesignChanges> {
  throw notBuilt("The comparison with an earlier version");
}

/** A list of files in a sentence. */
export function someFiles(files: readonly string[]): string {
  if (files.length <= 2) return files.join(" and ");
  return `${files.slice(0, 2).join(", ")} and ${files.length - 2} more`;
}
