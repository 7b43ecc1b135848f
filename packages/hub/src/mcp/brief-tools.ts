// The tools with which an agent reads and drafts the Brief, and proposes work. The Brief is the project's in every
// mode, and needs no KiCad project.

import type { McpServer } from "@modelcontextprotocol/server";
import { briefCandidates } from "./brief-tools/candidates.js";
import { briefDiagram, briefEdit } from "./brief-tools/edit.js";
import { briefGet } from "./brief-tools/get.js";
import { nextSteps } from "./brief-tools/steps.js";
import type { ToolContext } from "./registry.js";

export function registerBriefTools(server: McpServer, chat: ToolContext): void {
  for (const register of [briefGet, briefEdit, briefDiagram, briefCandidates, nextSteps]) register(server, chat);
}
