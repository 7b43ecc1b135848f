// The tools for simulation, in the order in which an agent sees them.

import type { McpServer } from "@modelcontextprotocol/server";
import type { Registration, ToolContext } from "./registry.js";

const tools: readonly Registration[] = [];

export function registerSimTools(server: McpServer, chat: ToolContext): void {
  for (const register of tools) register(server, chat);
}
