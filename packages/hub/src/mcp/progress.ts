// The progress of a tool whose work takes long, and may go on in the hub after the call has answered.

import type { DesignTool } from "@gavrovesk/protocol/progress";
import type { ServerContext } from "@modelcontextprotocol/server";
import type { ToolContext } from "./registry.js";

/**
 * Tells a tool's progress to the chat, behind the title, and to the agent if it asked for that. Of what comes more
 * often than `everyMs`, the latest is told.
 */
export function progressLine(
  tool: DesignTool,
  title: string,
  { hub, threadId }: ToolContext,
  request: ServerContext,
  everyMs = 0,
) {
  let told = 0;
  let ended = false;
  let next = 0;
  let timer: NodeJS.Timeout | undefined;
  /** Without a percentage the messages are counted. */
  const tell = (message: string, percent?: number): void => {
    clearTimeout(timer);
    // A job that goes on after the call must not bring the chat's line back.
    if (ended) return;
    const wait = Math.min(next - Date.now(), everyMs);
    if (wait > 0) {
      timer = setTimeout(tell, wait, message, percent);
      return;
    }
    next = Date.now() + everyMs;
    hub.toolProgress(threadId, tool, `${title}: ${message}`, title);
    const progress = percent === undefined ? { progress: told++ } : { progress: percent, total: 100 };
    tellAgent(request, { ...progress, message });
  };
  return {
    tell,
    end(): void {
      ended = true;
      clearTimeout(timer);
      hub.toolProgress(threadId, tool, null);
    },
  };
}

const PULSE_MS = 30_000;

/**
 * Runs a call, and shows the agent that it still runs. Programs give a silent call up (Copilot 1.0 after three minutes,
 * Claude Code 2.1 after five) and tell their model that it failed, while the edit of a large board goes on and lands.
 */
export async function withPulse<T>(request: ServerContext, run: () => T): Promise<Awaited<T>> {
  const timer = setInterval(() => tellAgent(request, { progress: 0 }), PULSE_MS);
  try {
    return await run();
  } finally {
    clearInterval(timer);
  }
}

/** The protocol wants each figure of a call greater than the last. */
const lastTold = new WeakMap<ServerContext, number>();

/** Tells the agent how far its call has come, if it asked for that. */
export function tellAgent(request: ServerContext, state: { progress: number; total?: number; message?: string }): void {
  const progressToken = request.mcpReq._meta?.progressToken;
  if (progressToken === undefined) return;
  const progress = Math.max(state.progress, (lastTold.get(request) ?? -1) + 0.001);
  lastTold.set(request, progress);
  // The agent may have hung up.
  request.mcpReq
    .notify({ method: "notifications/progress", params: { progressToken, ...state, progress } })
    .catch(() => {});
}
