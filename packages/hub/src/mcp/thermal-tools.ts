// The tools for thermal analysis, in the order in which an agent sees them.

import type { McpServer } from "@modelcontextprotocol/server";
import type { Registration, ToolContext } from "./registry.js";

const tools: readonly Registration[] = [];

export function registerThermalTools(server: McpServer, chat: ToolContext): void {
  for (const register of tools) register(server, chat);
}
