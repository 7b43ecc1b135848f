// The tools for the layout plan, in the order in which an agent sees them.

import type { McpServer } from "@modelcontextprotocol/server";
import type { Registration, ToolContext } from "./registry.js";

const tools: readonly Registration[] = [];

export function registerLayoutTools(server: McpServer, chat: ToolContext): void {
  for (const register of tools) register(server, chat);
}
