// What an agent may write in its chat's mode: asked before the agent program uses a tool of its own, and before the
// hub's design tools write for the chat.

import type { Dialect } from "../design/gate.js";
import type { GateCall } from "../drivers/types.js";
import type { Hub } from "../hub.js";
import { notBuilt } from "./core.js";
import type { GateRefusal, HookAnswer } from "./types.js";

/** The project's documents that a Plan chat's tools may still write. */
export const PLAN_WRITES: readonly string[] = [
  ".gavrovesk/brief.json",
  ".gavrovesk/brief.md",
  ".gavrovesk/plan.json",
  ".gavrovesk/parts.json",
  ".gavrovesk/layout.json",
  ".gavrovesk/layout.md",
  ".gavrovesk/sim.json",
  ".gavrovesk/sim.md",
];

/** How the design tools refuse a Plan chat. */
export const PLAN_REFUSALS = {
  edit: "Plan chat: the design is read-only, so nothing was changed. Propose the change with next_steps; the person presses Start.",
  save: (partId: string) =>
    `Plan chat: the design is read-only, so part ${partId} was not saved to the project library. It stays available: record it on a candidate with brief_candidates {part: "${partId}"}.`,
  swap: (ref: string) =>
    `Plan chat: the design is read-only, so ${ref} was not replaced. part_swap with apply: false shows the pin map without changing anything.`,
  note: "Plan chats have no pending changes.",
  create:
    "Plan chat: the design is read-only, so no project was created. Propose it with next_steps; the person starts the work, which carries on in Agent.",
} as const;

/** Answers an agent program before it uses a tool; null lets it. Waits for nothing. */
export function preToolHook(_hub: Hub, _threadId: string, _payload: unknown): HookAnswer | null {
  throw notBuilt("The gate for agents' own edits");
}

/** Records the design after a tool of an agent program, and has the agent repair a file that KiCad can't read. */
export async function toolHook(_hub: Hub, _threadId: string, _payload: unknown): Promise<HookAnswer | null> {
  throw notBuilt("The recording of agents' own edits");
}

/** The reason to refuse a tool call that a program of the Agent Client Protocol asks permission for, or null. */
export function gateAcp(_hub: Hub, _threadId: string, _call: GateCall): string | null {
  throw notBuilt("The gate for agents' own edits");
}

/** Whether a hand edit or shell command is refused in the chat's mode. */
export function gateDecision(
  _hub: Hub,
  _threadId: string,
  _writes: readonly string[],
  _command: string | null,
  _dialects: readonly Dialect[] = ["sh"],
): GateRefusal | null {
  throw notBuilt("The gate for agents' own edits");
}

/**
 * Asked within the project's section just before a design tool writes for a chat: the sentence that refuses, or null.
 * `running` is the turn that ran when the call came in.
 */
export async function mayWrite(_hub: Hub, _threadId: string | null, _running: string | null): Promise<string | null> {
  throw notBuilt("The check before a chat's writes");
}

export function inPlan(_hub: Hub, _threadId: string | null): boolean {
  throw notBuilt("The check of a chat's mode");
}

/** Runs a tool call with its chat's rights to write. */
export function asChat<T>(_hub: Hub, _threadId: string, _run: () => T): T {
  throw notBuilt("The running of design tools");
}
