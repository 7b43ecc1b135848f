// The design tools of a chat's server, in the order in which an agent sees them.

import type { McpServer } from "@modelcontextprotocol/server";
import { registerBoardTools } from "./board-tools.js";
import { registerBriefTools } from "./brief-tools.js";
import { registerEmTools } from "./em-tools.js";
import { registerImpedanceTools } from "./impedance-tools.js";
import { registerLayoutTools } from "./layout-tools.js";
import { connectionTools, makingTools, searchTools } from "./library-tools.js";
import { registerPanelTools } from "./panel-tools.js";
import { asChat, type Registration, type ToolContext } from "./registry.js";
import { registerSimTools } from "./sim-tools.js";
import { registerThermalTools } from "./thermal-tools.js";
import { checksRun } from "./tools/checks.js";
import { partSwap, projectCreate, schEdit } from "./tools/edit.js";
import { designOverview, viewGet } from "./tools/overview.js";
import { netGet, netsFind, partGet, partsFind } from "./tools/parts.js";
import { commentAdd, commentResolve, commentsGet, draftNote, show } from "./tools/person.js";
import { sheetGet } from "./tools/sheet.js";

/**
 * Offers a chat's tools on its MCP server. The entries of this list are registered first and then
 * the groups, one call after another, which sets the order that agents see; moving an entry or a
 * call changes it. Each entry is a function that takes the server and the chat.
 */
const DESIGN_TOOLS: readonly Registration[] = [
  designOverview,
  partGet,
  netGet,
  partsFind,
  netsFind,
  checksRun,
  ...searchTools,
  sheetGet,
  projectCreate,
  schEdit,
  ...makingTools,
  partSwap,
  draftNote,
  ...connectionTools,
  viewGet,
  show,
  commentsGet,
  commentAdd,
  commentResolve,
];

export function registerTools(server: McpServer, chat: ToolContext): void {
  // The registrations below get this wrapped server and not `server` itself. A new group has to be
  // given `tools` as well, or it would go round what asChat does for the chat.
  const tools = asChat(server, chat);
  for (const register of DESIGN_TOOLS) register(tools, chat);
  registerImpedanceTools(tools, chat);
  registerPanelTools(tools, chat);
  registerBriefTools(tools, chat);
  registerLayoutTools(tools, chat);
  registerBoardTools(tools, chat);
  registerSimTools(tools, chat);
  registerEmTools(tools, chat);
  registerThermalTools(tools, chat);
}
