// The tools for simulation, in the order in which an agent sees them.

import type { McpServer } from "@modelcontextprotocol/server";
import type { Registration, ToolContext } from "./registry.js";
import { benchEdit, benchGet, status } from "./sim-tools/benches.js";
import { modelAdd, models } from "./sim-tools/models.js";
import { run, sweep, vectors } from "./sim-tools/runs.js";

const tools: readonly Registration[] = [status, models, modelAdd, benchGet, benchEdit, run, sweep, vectors];

export function registerSimTools(server: McpServer, chat: ToolContext): void {
  for (const register of tools) register(server, chat);
}
