// The tools for EM analysis, in the order in which an agent sees them.

import type { McpServer } from "@modelcontextprotocol/server";
import { emMatch, emTune } from "./em-tools/propose.js";
import { emPlan, emResult, emRun } from "./em-tools/solve.js";
import type { Registration, ToolContext } from "./registry.js";

const tools: readonly Registration[] = [emPlan, emRun, emMatch, emResult, emTune];

export function registerEmTools(server: McpServer, chat: ToolContext): void {
  for (const register of tools) register(server, chat);
}
