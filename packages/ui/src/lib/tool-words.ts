// What the chat and the history call the agents' tools.

import { recordOf } from "@gavrovesk/protocol/json";
import {
  activityWords,
  type DesignTool,
  isTodoTool,
  kicadCheck,
  MODEL_WAIT,
  veskToolName,
} from "@gavrovesk/protocol/progress";
import type { ThreadItem, ThreadItemOf, ThreadState } from "@gavrovesk/protocol/state";
import { clipLine } from "@gavrovesk/protocol/text";
import { capitalize } from "./text.js";

/** Our own tools; one that is not here is titled from its name. */
const TOOL_TITLES: ReadonlyMap<string, string> = new Map<DesignTool, string>([
  ["design_overview", "Overview"],
  ["part_get", "Part"],
  ["net_get", "Net"],
  ["parts_find", "Part search"],
  ["nets_find", "Net search"],
  ["sheet_get", "Sheet"],
  ["checks_run", "ERC · DRC"],
  ["library_search", "Library search"],
  ["library_get", "Library"],
  ["parts_health", "Parts health"],
  ["sch_edit", "Schematic edit"],
  ["datasheet_get", "Datasheet"],
  ["datasheet_find", "Datasheet search"],
  ["datasheet_page", "Datasheet"],
  ["part_make", "New part"],
  ["part_save", "Library save"],
  ["part_swap", "Replacement"],
  ["draft_note", "Change note"],
  ["connections_get", "Connections"],
  ["connections_set", "Connections"],
  ["view_get", "View"],
  ["show", "Pointing"],
  ["comments_get", "Comments"],
  ["comment_add", "Comment"],
  ["comment_resolve", "Comment"],
  ["impedance_calc", "Impedance"],
  ["panel_get", "Panel"],
  ["panel_set", "Panel"],
  ["panel_build", "Panel build"],
  ["fab_outputs", "Order files"],
  ["brief_get", "Brief"],
  ["brief_edit", "Brief edit"],
  ["brief_diagram", "Diagram"],
  ["brief_candidates", "Candidates"],
  ["next_steps", "Next steps"],
  ["project_create", "New project"],
  ["fab_profile_get", "Fab profile"],
  ["fab_profile_set", "Fab profile"],
  ["layout_get", "Layout"],
  ["layout_edit", "Layout edit"],
  ["layout_check", "Layout checks"],
  ["board_get", "Board"],
  ["pcb_edit", "Board edit"],
]);

/** The tools that agent programs bring along. */
const AGENT_TOOL_WORDS: ReadonlyMap<string, string> = new Map([
  ["Read", "Reading"],
  ["Write", "Writing"],
  ["Edit", "Editing"],
  ["MultiEdit", "Editing"],
  ["NotebookEdit", "Editing"],
  ["Monitor", "Watching"],
  ["Grep", "Search"],
  ["Glob", "Search"],
  ["WebSearch", "Web search"],
  ["WebFetch", "Web"],
  ["Task", "Subagent"],
  ["Agent", "Subagent"],
  ["ToolSearch", "Tools"],
  ["list_dir", "Listing"],
]);

const SHELLS = new Set(["Bash", "PowerShell", "run_terminal_command"]);

/** A tool call's short title, for lists of steps. */
export function toolTitle(name: string, input: unknown): string {
  const own = veskToolName(name, input);
  if (own) return TOOL_TITLES.get(own) ?? capitalize(own.replaceAll("_", " "));
  if (isTodoTool(name)) return "Tasks";
  if (SHELLS.has(name)) return kicadCheck(String(recordOf(input).command)) ?? "Command";
  return AGENT_TOOL_WORDS.get(name) ?? (clipLine(capitalize(name.trim().split(/\s+/, 2).join(" ")), 24) || "Working");
}

type Items = Pick<ThreadState, "items">;

const isRunning = (item: ThreadItem): item is ThreadItemOf<"tool"> => item.kind === "tool" && item.state === "running";

/** Whether one of our own tools is running in the chat. */
export const toolRunning = ({ items }: Items, tool: string): boolean =>
  items.findLast((item) => isRunning(item) && veskToolName(item.name, item.input) === tool) !== undefined;

/**
 * The line that says what a running chat is doing, in two pieces: what it does, and how far that is. The latter may
 * change every second, which a screen reader must not read out.
 */
export function activityText(
  { items }: Items,
  progress: { tool: string; text: string; title?: string } | null | undefined,
  streaming: boolean,
): [doing: string, far: string] {
  const call = items.findLast(isRunning);
  if (!call && progress?.tool === MODEL_WAIT) return [progress.text, ""];
  if (!call) return [streaming ? "Writing the reply" : "Working", ""];
  if (progress && progress.tool === veskToolName(call.name, call.input)) {
    const { text, title = text } = progress;
    return [title, `${text.slice(title.length)}…`];
  }
  return [activityWords(call.name, call.input), ""];
}
