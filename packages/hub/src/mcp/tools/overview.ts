// The project at a glance, also before a KiCad project exists, and what the person has on the screen.

import { looseText, oldFilesText } from "@gavrovesk/protocol/kicad/loose";
import { netKind } from "@gavrovesk/protocol/kicad/nets";
import { sheetLabels, unreadText } from "@gavrovesk/protocol/kicad/sheets";
import { unique } from "@gavrovesk/protocol/lists";
import { joined } from "@gavrovesk/protocol/text";
import type { ProjectView } from "@gavrovesk/protocol/wire/chats";
import { z } from "zod";
import { modeLine } from "../../hub/turns.js";
import { listSchematics, looseFiles, oldBoard, oldSheets, unreadSheets } from "../../kicad/designs.js";
import { projectSheets } from "../../kicad/project.js";
import { lines, text } from "../answers.js";
import { briefLine } from "../brief-tools/overview.js";
import { designOf, netlistOf, projectOf } from "../design.js";
import { READS, tool } from "../registry.js";

/**
 * Two read-only tools answer from what the hub holds about the chat's project. The larger one
 * first gathers what is known without a KiCad design and returns early if there is none; otherwise
 * it resolves the design once and reads netlist, sheets and board files through it. The smaller
 * one only formats the last reported view. Both find that view by project id.
 */
export const designOverview = tool(
  "design_overview",
  {
    title: "Design overview",
    description:
      "The project at a glance: its KiCad files, sheets, part and net counts, what KiCad has open, what the person is looking at, the chat's mode and the state of the Brief. Also works before there is a KiCad project.",
    inputSchema: z.object({}),
    annotations: READS,
  },
  async (chat) => {
    const { hub } = chat;
    // None of these values need a KiCad project, so the heading, the Brief line and the view can
    // be built before the check for a design.
    const { projectId, name, liveRoot, mode, drafting } = projectOf(chat);
    const head = [`# ${name}`, `Folder: ${liveRoot}`];
    const brief = await briefLine(chat);
    const view = viewLine(hub.views.get(projectId));
    // Must stay ahead of designOf: this branch is what lets the tool answer in a folder without a
    // project.
    if (!(await hub.designOrNull(projectId)))
      return answer([...head, await noProject(liveRoot), modeLine(mode), brief, view]);

    // Resolved once and handed to the calls below, so that they all work on the same root and
    // design.
    const found = await designOf(chat);
    // Both run at the same time. A failed query for open files is replaced by an empty list and
    // doesn't spoil the overview, while a failing netlist does end the call.
    const [{ parts, nets }, open] = await Promise.all([
      netlistOf(chat, found),
      hub.openInKicad(projectId).catch(() => []),
    ]);
    // Board and root schematic can each be null, which the Files line tells as “none yet”.
    const { pro, pcb, sch } = found.design;
    // Counts nets by kind. A Map keeps the order of insertion, so the kinds are listed as they
    // first turn up: signal, power, signal gives “2 signal, 1 power”.
    const kinds = new Map<string, number>();
    for (const net of nets) kinds.set(netKind(net), (kinds.get(netKind(net)) ?? 0) + 1);
    // Some hold only further units of their parts.
    const used = [...parts, ...nets.flatMap(({ nodes }) => nodes)].flatMap(({ sheet }) => sheet ?? []);
    // A root sheet may hold nothing but other sheets.
    const others = used.length > 0 && sch !== null ? await projectSheets(found.root, pro, sch) : [];
    // A sheet can be in both lists, and the printed count needs it once. With nothing placed, or
    // no root schematic, others is empty and the line shows 0 and “—”.
    const sheets = sheetLabels(unique([...used, ...others]));
    // Listed once and used twice, for the sheets that can't be read and for those in an old
    // format.
    const sheetFiles = await listSchematics(found.root, found.design);
    const unread = await unreadSheets(found.root, found.design, sheetFiles);
    const old = await oldBoard(found.root, found.design);
    return answer([
      ...head,
      modeLine(mode),
      drafting ? "These answers include your pending changes." : "",
      `Files: project ${pro}; board ${pcb ?? "none yet"}; root schematic ${sch ?? "none yet"}`,
      `Sheets (${sheets.length}): ${sheets.join(", ") || "—"}`,
      unread.length > 0 ? unreadText(unread) : "",
      oldFilesText(old, await oldSheets(found.root, found.design, sheetFiles)),
      `Parts: ${parts.length}. Nets: ${nets.length} (${[...kinds].map(([kind, count]) => `${count} ${kind}`).join(", ")})`,
      `Open in KiCad now: ${open.join(", ") || "nothing"}`,
      view,
      brief,
    ]);
  },
);

/**
 * Answers from the hub's memory alone, with no await and no KiCad file read, which is why it needs
 * no design.
 */
export const viewGet = tool(
  "view_get",
  {
    title: "What the person sees",
    description:
      "What the person has open in Vesk now: the stage and file on screen, what is attached to the chat, the part or net they are inspecting, and the Brief item they have open. Also works before there is a KiCad project.",
    inputSchema: z.object({}),
    annotations: READS,
  },
  (chat) => {
    const view = chat.hub.views.get(projectOf(chat).projectId);
    if (!view) return text("The person has not had this project open in Vesk since the hub started.");
    // The at value is a time in milliseconds, compared with the clock so that the reader can judge
    // how stale the view is: 4600 ms ago is told as “5s ago”.
    const { stage, file, attached = [], inspecting, brief, at } = view;
    return answer([
      `Stage: ${stage}`,
      `On screen: ${file || "no design file"}`,
      `Attached to the chat: ${attached.join(", ") || "nothing"}`,
      `Inspecting: ${inspecting || "nothing"}`,
      brief?.item ? `Brief item open: ${brief.item}` : "",
      `(reported ${Math.round((Date.now() - at) / 1000)}s ago)`,
    ]);
  },
);

/**
 * Adds what looseFiles finds in the folder, so that a folder without a project can still say what
 * it holds.
 */
async function noProject(root: string): Promise<string> {
  return joined(["No KiCad project in this folder yet.", looseText(await looseFiles(root))], " ");
}

const answer = (all: readonly string[]) => text(lines(all));

/**
 * The pieces are joined without a separator, so each brings its own punctuation: “The person is on
 * the board stage, showing a.kicad_pcb; inspecting U4.” No view gives an empty string.
 */
function viewLine(view: ProjectView | undefined): string {
  if (!view) return "";
  const { stage, file, attached = [], inspecting } = view;
  return [
    `The person is on the ${stage} stage`,
    file ? `, showing ${file}` : "",
    attached.length > 0 ? `; attached: ${attached.join(", ")}` : "",
    inspecting ? `; inspecting ${inspecting}` : "",
    ".",
  ].join("");
}
