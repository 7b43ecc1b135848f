// The tools for panels, in the order in which an agent sees them.

import type { McpServer } from "@modelcontextprotocol/server";
import { orderTools, profileTools } from "./fab-tools.js";
import type { Registration, ToolContext } from "./registry.js";

const tools: readonly Registration[] = [];

export function registerPanelTools(server: McpServer, chat: ToolContext): void {
  for (const register of [...profileTools, ...tools, ...orderTools]) register(server, chat);
}
