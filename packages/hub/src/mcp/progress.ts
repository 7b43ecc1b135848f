// The progress of a tool whose work takes long, and may go on in the hub after the call has answered.

import type { ServerContext } from "@modelcontextprotocol/server";
import type { ToolContext } from "./registry.js";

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
