// For tools whose work may outlast a call: an agent gives up on one after a minute, so a tool waits a while and then lets
// the work go on in the hub.

import type { ServerContext } from "@modelcontextprotocol/server";
import type { ToolContext } from "./registry.js";

/** Null when the time has passed first; a later failure of the job then goes to nobody. */
export function within<Result>(job: Promise<Result>, ms: number): Promise<{ result: Result } | null> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => resolve(null), ms).unref();
    job.then((result) => resolve({ result }), reject).finally(() => clearTimeout(timer));
  });
}

/** Tells a tool's progress to the chat, behind the title, and to the agent if it asked for that. */
export function progressLine(tool: string, title: string, { hub, threadId }: ToolContext, { mcpReq }: ServerContext) {
  const progressToken = mcpReq._meta?.progressToken;
  let told = 0;
  let ended = false;
  return {
    /** Without a percentage the messages are counted. */
    tell(message: string, percent?: number): void {
      // A job that goes on after the call must not bring the chat's line back.
      if (ended) return;
      hub.toolProgress(threadId, tool, `${title}: ${message}`);
      if (progressToken === undefined) return;
      const progress = percent === undefined ? { progress: told++ } : { progress: percent, total: 100 };
      // The agent may have hung up.
      mcpReq
        .notify({ method: "notifications/progress", params: { progressToken, ...progress, message } })
        .catch(() => {});
    },
    end(): void {
      ended = true;
      hub.toolProgress(threadId, tool, null);
    },
  };
}
