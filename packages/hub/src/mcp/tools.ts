// The design tools of a chat's server. Each kind of tools has a module of its own; their order here is the order in
// which an agent sees them.

import type { McpServer } from "@modelcontextprotocol/server";
import { asChat, type ToolContext } from "./registry.js";

export function registerTools(server: McpServer, chat: ToolContext): void {
  const _tools = asChat(server, chat);
}
