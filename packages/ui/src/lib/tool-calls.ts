// An agent's tool calls in a few words, for the head and the rows of a tool group.

import { recordOf } from "@gavrovesk/protocol/json";
import { type DesignTool, isTodoTool, veskToolName } from "@gavrovesk/protocol/progress";
import { oneLine, plural } from "@gavrovesk/protocol/text";
import { baseName } from "./os.js";

interface Call {
  name: string;
  input: unknown;
  idle?: true;
}

/** For one call and for several; "%" stands for their number. */
const TOOL_VERB_WORDS = {
  design: ["1 design change", "% design changes"],
  brief: ["1 Brief update", "% Brief updates"],
  layout: ["1 layout update", "% layout updates"],
  board: ["1 board change", "% board changes"],
  vesk: ["1 Gavro Vesk query", "% Gavro Vesk queries"],
  read: ["Read 1 file", "Read % files"],
  edit: ["Edited 1 file", "Edited % files"],
  command: ["Ran 1 command", "Ran % commands"],
  search: ["1 search", "% searches"],
  web: ["1 web lookup", "% web lookups"],
  agent: ["1 subagent", "% subagents"],
  todo: ["Tasks", "Tasks"],
  tool: ["1 other tool", "% other tools"],
} as const;

export type ToolVerb = keyof typeof TOOL_VERB_WORDS;

/** What each of our own tools does; "vesk" those that only ask, solve or point. */
const OWN_VERBS: Readonly<Record<DesignTool, ToolVerb>> = {
  sch_edit: "design",
  part_save: "design",
  part_swap: "design",
  project_create: "design",
  design_restore: "design",
  sim_model_add: "design",
  brief_edit: "brief",
  brief_diagram: "brief",
  brief_candidates: "brief",
  layout_edit: "layout",
  pcb_edit: "board",
  datasheet_get: "tool",
  part_make: "tool",
  draft_note: "tool",
  connections_set: "tool",
  comment_add: "tool",
  comment_resolve: "tool",
  panel_set: "tool",
  panel_build: "tool",
  fab_outputs: "tool",
  next_steps: "tool",
  fab_profile_set: "tool",
  sim_bench_edit: "tool",
  sim_setup_edit: "tool",
  design_overview: "vesk",
  part_get: "vesk",
  net_get: "vesk",
  parts_find: "vesk",
  nets_find: "vesk",
  sheet_get: "vesk",
  checks_run: "vesk",
  library_search: "vesk",
  library_get: "vesk",
  parts_health: "vesk",
  datasheet_find: "vesk",
  datasheet_page: "vesk",
  connections_get: "vesk",
  view_get: "vesk",
  show: "vesk",
  comments_get: "vesk",
  impedance_calc: "vesk",
  panel_get: "vesk",
  brief_get: "vesk",
  fab_profile_get: "vesk",
  layout_get: "vesk",
  layout_check: "vesk",
  board_get: "vesk",
  sim_status: "vesk",
  sim_models: "vesk",
  sim_bench_get: "vesk",
  sim_vectors: "vesk",
  sim_run: "vesk",
  sim_sweep: "vesk",
  thermal_run: "vesk",
  em_plan: "vesk",
  em_result: "vesk",
  em_run: "vesk",
  em_match: "vesk",
  em_tune: "vesk",
  impedance_check: "vesk",
};

/** Of the agent programs' tools, the first that fits. */
const BY_NAME: readonly [ToolVerb, RegExp][] = [
  ["read", /^(?:read|view|cat)(?:ing)?(?![a-z])/],
  ["edit", /edit|write|patch|^(?:writing|creating) /],
  ["command", /bash|shell|command|exec|terminal/],
  ["search", /grep|glob|search|find|ls/],
  ["web", /web|fetch|url/],
  ["agent", /task|agent/],
  ["todo", /todo/],
];

export function toolKind({ name, input, idle }: Call): ToolVerb {
  const own = veskToolName(name, input);
  // Some programs name a command's call by the command, or by what the model says of it.
  if (!own && typeof recordOf(input).command === "string") return "command";
  if (!own)
    return isTodoTool(name) ? "todo" : (BY_NAME.find(([, pattern]) => pattern.test(name.toLowerCase()))?.[0] ?? "tool");
  if (idle || recordOf(input).apply === false) return "vesk";
  // Old chats may hold tools that are gone.
  return Object.hasOwn(OWN_VERBS, own) ? OWN_VERBS[own as DesignTool] : "tool";
}

/** "2 design changes, Read 1 file". */
export function toolSummary(calls: readonly Call[]): string {
  const counts = new Map<ToolVerb, number>();
  for (const verb of calls.map(toolKind)) counts.set(verb, (counts.get(verb) ?? 0) + 1);
  return [...counts].map(([verb, n]) => TOOL_VERB_WORDS[verb][n === 1 ? 0 : 1].replace("%", String(n))).join(", ");
}

type Input = ReturnType<typeof recordOf>;

const textIn = (input: Input, ...keys: string[]): string | undefined =>
  keys.map((key) => input[key]).find((value) => typeof value === "string") as string | undefined;

const fileIn = (input: Input) => textIn(input, "file_path", "filePath", "path", "notebook_path");

/** The file that a call of an agent program's own tool writes, as the agent names it. */
export const editedFile = (call: Call): string | undefined =>
  toolKind(call) === "edit" ? fileIn(recordOf(call.input)) : undefined;

/** What the call is about: a task, a file, a command. */
export function toolTarget(given: unknown): string {
  const input = recordOf(given);
  const text = (...keys: string[]) => textIn(input, ...keys);
  if (typeof input.taskId === "string" || typeof input.taskId === "number") {
    return [`#${input.taskId}`, text("status")?.replace("_", " "), text("subject")].filter(Boolean).join(" ");
  }
  if (typeof input.subject === "string") return input.subject;
  if (Array.isArray(input.todos)) return plural(input.todos.length, "item");
  const file = fileIn(input);
  return file ? baseName(file) : oneLine(text("command", "pattern", "url", "query", "description") ?? "");
}
