// The tools for panels, in the order in which an agent sees them. They act on the project's folder, never on a draft.

import type { McpServer } from "@modelcontextprotocol/server";
import { z } from "zod";
import { patchSchema } from "../panel/settings.js";
import { text } from "./answers.js";
import { projectOf } from "./design.js";
import { orderTools, profileTools } from "./fab-tools.js";
import { buildAndTell } from "./panel-tools/build.js";
import { describeStatus } from "./panel-tools/describe.js";
import { READS, type ToolContext, tool, WRITES } from "./registry.js";

/**
 * Defines the tools that read, change and build a project's panel, and registers them among the
 * fab tools. Reading and changing both go through the hub's panel service and answer with the same
 * status text, so an agent sees the new plan and findings right after a change. Building is handed
 * to `buildAndTell`, which also needs the request in order to report progress. Each handler looks
 * up the project from the chat when it is called.
 */
const get = tool(
  "panel_get",
  {
    title: "Panel",
    description:
      "The panel for this board: its settings, the plan from the board (panel size, where tabs go and what is in the way), KiKit, the last build, whether the panel saved in panel/ is up to date, and the findings against the fab’s rules.",
    inputSchema: z.object({}),
    annotations: READS,
  },
  async (chat) => text(describeStatus(await (await chat.hub.panels()).status(projectOf(chat).projectId))),
);

/**
 * `replace` shares the input object with the settings but is not one, so it is split off before
 * the rest goes on as the patch. For example, {replace: true, layout: {rows: 2}} becomes the patch
 * {layout: {rows: 2}} with the option {replace: true}. A new setting belongs in `patchSchema`,
 * from where it reaches the patch without a change here.
 */
const set = tool(
  "panel_set",
  {
    title: "Panel settings",
    description: [
      "Changes the given parts of the panel settings (.gavrovesk/panel.json) and no others, and answers the plan and the findings. Lengths in mm, angles in degrees.",
      "assembly (standard | economic | none) is the manufacturing profile's, and decides which rules apply.",
      "layout {rows, cols, spacing, rotation 0 | 90 | 180 | 270, alternate none | rows | cols | both}.",
      "cuts {type mousebites | vcut, drill, pitch, offset, prolong, clearance}: switching the type brings the spacing, tabs and rail gap that go with it, as they were last set for it.",
      "tabs {type clear-edge | fixed | full, width, count, partClearance}: clear-edge tabs are automatic: placed where the edge is clear (corners, keepouts, away from parts).",
      "rails {type top-bottom | left-right | frame | none, width, gap}. tooling {count 0 | 3 | 4, diameter, hoffset (across), voffset (in), maskMargin per side}. fiducials {count 0 | 3 | 4, copper, opening, hoffset, voffset}. Rails that run the other way swap these offsets.",
      "text (on the rail), millRadius, sourceTolerance (null: from the board), name (null: the board's name followed by -panel).",
    ].join(" "),
    inputSchema: patchSchema.extend({
      replace: z.boolean().optional().describe("true: start from Vesk’s defaults instead of the current settings"),
    }),
    annotations: WRITES,
  },
  async (chat, { replace, ...patch }) =>
    text(describeStatus(await (await chat.hub.panels()).set(projectOf(chat).projectId, patch, { replace }))),
);

/**
 * Both flags count as false when left out, so a plain call neither saves nor installs. The 50 s
 * told to the agent is the default wait of `waitMs` in panel-tools/build.ts; change the two
 * together.
 */
const build = tool(
  "panel_build",
  {
    title: "Build the panel",
    description: [
      "Builds the panel with KiKit from the board and the settings, on a copy in Vesk's cache: tabs, rails, fiducials, tooling holes, zones refilled, KiCad DRC, a picture of the top, and checks against the fab's rules on the built panel.",
      "A build takes 1 to 3 minutes and the call answers within 50 s: a build that is still running then goes on, so call again with the same arguments to wait for it. An unchanged build is reused at once.",
      "save: also saves it into the design's panel/ folder when nothing is an error, in Agent chats only (otherwise the person saves it from the Fab stage).",
      "install_kikit: first installs the pinned KiKit into Vesk's own folder when it is missing, without changing KiCad; only after the person has agreed.",
    ].join(" "),
    inputSchema: z.object({ save: z.boolean().optional(), install_kikit: z.boolean().optional() }),
    annotations: { ...WRITES, openWorldHint: true },
  },
  async (chat, { save = false, install_kikit: install = false }, request) =>
    text(await buildAndTell(chat, request, { save, install })),
);

/**
 * The order of this list is the order of registration: profile tools first, then reading, changing
 * and building the panel, then the order tools.
 */
export function registerPanelTools(server: McpServer, chat: ToolContext): void {
  for (const register of [...profileTools, get, set, build, ...orderTools]) register(server, chat);
}
