// The design tools of a chat's server, in the order in which an agent sees them. What has no service yet is not listed.

import type { McpServer } from "@modelcontextprotocol/server";
import { registerBoardTools } from "./board-tools.js";
import { registerBriefTools } from "./brief-tools.js";
import { asChat, type Registration, type ToolContext } from "./registry.js";
import { checksRun } from "./tools/checks.js";
import { partSwap, projectCreate, schEdit } from "./tools/edit.js";
import { designOverview, viewGet } from "./tools/overview.js";
import { netGet, netsFind, partGet, partsFind } from "./tools/parts.js";
import { commentAdd, commentResolve, commentsGet, draftNote, show } from "./tools/person.js";
import { sheetGet } from "./tools/sheet.js";

const DESIGN_TOOLS: readonly Registration[] = [
  designOverview,
  partGet,
  netGet,
  partsFind,
  netsFind,
  checksRun,
  sheetGet,
  projectCreate,
  schEdit,
  partSwap,
  draftNote,
  viewGet,
  show,
  commentsGet,
  commentAdd,
  commentResolve,
];

export function registerTools(server: McpServer, chat: ToolContext): void {
  const tools = asChat(server, chat);
  for (const register of DESIGN_TOOLS) register(tools, chat);
  registerBriefTools(tools, chat);
  registerBoardTools(tools, chat);
}
