// What the chat shows of an agent at work: its to-do list, and every tool call told in a few words ("Running DRC").
// Tool inputs come from agents as they are, so each field is looked at before it is read.

import { isRecord } from "./json.js";
import { isPhaseId, PHASE_LABEL } from "./layout.js";
import { unique } from "./lists.js";
import { clip, firstFew, oneLine, plural } from "./text.js";

const STATUSES = ["pending", "in_progress", "completed"] as const;
export type TodoStatus = (typeof STATUSES)[number];

export interface TodoItem {
  /** The agent's own id. */
  id: string;
  /** On one line, never empty. */
  text: string;
  status: TodoStatus;
  /** What the agent says while the entry is in progress. */
  active?: string;
}

interface TodoFields {
  text?: string | undefined;
  status?: string | undefined;
  active?: string | undefined;
}

/** One change as an agent's driver reports it: the whole list, a removal, or some fields of one entry. */
export type TodoChange =
  | { items: readonly ({ id: string; text: string; status: string } & TodoFields)[] }
  | { id: string; remove: true }
  | ({ id: string } & TodoFields);

const MAX_TODOS = 100;
const MAX_TEXT = 400;

const cleanText = (text: string | undefined): string => clip(oneLine(text ?? ""), MAX_TEXT);

function cleanItem(item: { id: string } & TodoFields): TodoItem | undefined {
  const text = cleanText(item.text);
  const active = cleanText(item.active);
  if (!text || !isTodoStatus(item.status)) return undefined;
  return { id: String(item.id), text, status: item.status, ...(active ? { active } : {}) };
}

/** The next to-do list; the very same one when the change changes nothing. */
export function applyTodos(list: readonly TodoItem[], change: TodoChange): readonly TodoItem[] {
  const next = changedTodos(list, change);
  return sameTodos(list, next) ? list : next;
}

function changedTodos(list: readonly TodoItem[], change: TodoChange): readonly TodoItem[] {
  if ("items" in change) return wholeList(list, change.items);
  const id = String(change.id);
  if ("remove" in change) return list.filter((item) => item.id !== id);
  const current = list.find((item) => item.id === id);
  const text = cleanText(change.text);
  const active = cleanText(change.active);
  if (!current) {
    if (!text || list.length >= MAX_TODOS) return list;
    const added = cleanItem({ id, text, status: change.status ?? "pending", active });
    return added ? [...list, added] : list;
  }
  // What was said of the old text does not fit a new one.
  const kept = text && text !== current.text ? undefined : current.active;
  const changed = cleanItem({
    id,
    text: text || current.text,
    status: isTodoStatus(change.status) ? change.status : current.status,
    active: active || kept,
  });
  return list.map((item) => (item === current ? changed! : item));
}

function wholeList(
  list: readonly TodoItem[],
  items: readonly ({ id: string; text: string; status: string } & TodoFields)[],
): TodoItem[] {
  const known = new Map(list.map((item) => [item.id, item]));
  const next = new Map<string, TodoItem>();
  for (const given of items) {
    const item = cleanItem(given);
    if (!item || next.has(item.id)) continue;
    const before = known.get(item.id);
    if (!item.active && before?.active && before.text === item.text) item.active = before.active;
    next.set(item.id, item);
    if (next.size === MAX_TODOS) break;
  }
  return [...next.values()];
}

export function sameTodos(a: readonly TodoItem[], b: readonly TodoItem[]): boolean {
  const same = (x: TodoItem, y: TodoItem) =>
    x.id === y.id && x.text === y.text && x.status === y.status && x.active === y.active;
  return a.length === b.length && a.every((item, i) => same(item, b[i]!));
}

export const isTodoStatus = (value: unknown): value is TodoStatus => (STATUSES as readonly unknown[]).includes(value);

/** Agent tools that do nothing but keep the to-do list. */
const TODO_TOOLS = new Set(["TodoWrite", "todowrite", "todo_write", "TaskCreate", "TaskUpdate", "TaskList", "TaskGet"]);

export const isTodoTool = (name: string): boolean => TODO_TOOLS.has(name);

/** Stands for a tool's name in a line of progress that tells why the agent waits for its model. */
export const MODEL_WAIT = "(model)";

const LIMIT_TEXT = /\b(?:hit|reached) your [\w\s-]*limit\b|\busage limit\b/i;

/** Whether an agent's error says that its plan's usage limit was hit. Other rate limits pass by themselves. */
export const isLimitText = (text: string): boolean => LIMIT_TEXT.test(text);

type Input = Readonly<Record<string, unknown>>;

/** A field's text on one line; empty when the field holds no text. */
const word = (input: Input, field: string): string => {
  const value = Object.hasOwn(input, field) ? input[field] : undefined;
  return typeof value === "string" ? oneLine(value) : "";
};

const quoted = (value: string): string => (value ? ` “${clip(value, 48)}”` : "");

const baseName = (path: string): string => /[^/\\]*$/.exec(path)![0] || path;

/** A net's name without its sheet path; empty when the value is no text. */
const netWord = (value: unknown): string =>
  typeof value === "string" ? oneLine(value.slice(value.lastIndexOf("/") + 1)) : "";

/** The design tool's own name when an agent's call is one of ours, however the agent writes it. */
export function veskToolName(name: string, input: unknown): DesignTool | undefined {
  const found =
    name === "use_tool"
      ? /^vesk__([a-z_]+)$/.exec(isRecord(input) ? word(input, "tool_name") : "")
      : /^(?:mcp__vesk__|vesk_)([a-z_]+)$/.exec(name);
  // An old chat may hold one that is no more.
  return found?.[1] as DesignTool | undefined;
}

/** A tool call as a short phrase for the person; never empty. */
export function activityWords(name: string, given: unknown): string {
  const input = isRecord(given) ? given : {};
  const tool = veskToolName(name, input);
  if (tool !== undefined) {
    const row: ToolWords = Object.hasOwn(VESK_WORDS, tool) ? VESK_WORDS[tool] : `Vesk: ${tool.replaceAll("_", " ")}`;
    return typeof row === "string" ? row : row(name === "use_tool" ? wrappedInput(input) : input);
  }
  if (isTodoTool(name)) return "Updating the task list";
  if (Object.hasOwn(AGENT_WORDS, name)) return AGENT_WORDS[name]!(input);
  const other = oneLine(name);
  return clip(other.slice(0, 1).toUpperCase() + other.slice(1), 80) || "Working";
}

/** A "use_tool" call carries the tool's own input in one of its fields. */
function wrappedInput(input: Input): Input {
  const fields = ["arguments", "args", "input", "parameters"].map((field) => input[field]);
  return fields.find(isRecord) ?? input;
}

// URL is there in browsers and in Node, but not in the language's own types.
declare const URL: new (url: string) => { host: string };

function hostOf(url: string): string {
  try {
    return new URL(url).host;
  } catch {
    return "";
  }
}

const fileWord = (input: Input): string =>
  baseName(word(input, "file_path") || word(input, "notebook_path") || word(input, "path")) || "a file";

const editing = (input: Input): string => `Editing ${fileWord(input)}`;

const about = (start: string, input: Input, otherwise: string): string => {
  const description = word(input, "description");
  return description ? `${start}: ${clip(description, 70)}` : otherwise;
};

const shell = (input: Input): string => {
  const command = word(input, "command");
  return (!kicadCheck(command) && clip(word(input, "description"), 80)) || commandWords(command);
};

const subagent = (input: Input): string => about("Subagent", input, "Running a subagent");

/** The agent programs' own tools. */
const AGENT_WORDS: Readonly<Record<string, (input: Input) => string>> = {
  Read: (input) => `Reading ${fileWord(input)}`,
  Write: (input) => `Writing ${fileWord(input)}`,
  Edit: editing,
  MultiEdit: editing,
  NotebookEdit: editing,
  Bash: shell,
  PowerShell: shell,
  run_terminal_command: shell,
  Monitor: (input) => about("Watching", input, "Watching a command"),
  Grep: (input) => `Searching for${quoted(word(input, "pattern"))}`,
  Glob: (input) => `Finding files${quoted(word(input, "pattern"))}`,
  WebSearch: (input) => `Searching the web for${quoted(word(input, "query"))}`,
  WebFetch: (input) => `Reading ${hostOf(word(input, "url")) || "a web page"}`,
  Task: subagent,
  Agent: subagent,
  ToolSearch: () => "Loading tools",
  list_dir: (input) => `Listing ${baseName(word(input, "target_directory") || word(input, "path")) || "a folder"}`,
};

/** Whether a shell command has kicad-cli do this. A Flatpak's comes as `--command=kicad-cli org.kicad.KiCad …`. */
const hasKicad = (command: string, task: string): boolean =>
  new RegExp(`kicad-cli\\S*(?:\\s+org\\.kicad\\.KiCad)?\\s+${task}\\b`).test(command);

/** The check of KiCad's that a shell command runs. */
export function kicadCheck(command: string): "DRC" | "ERC" | null {
  if (hasKicad(command, "pcb\\s+drc")) return "DRC";
  return hasKicad(command, "sch\\s+erc") ? "ERC" : null;
}

/** A shell command in words: what KiCad does, or else the first program that is run. */
function commandWords(command: string): string {
  const check = kicadCheck(command);
  if (check) return `Running ${check}`;
  if (hasKicad(command, "\\w+\\s+export")) return "Exporting with kicad-cli";
  const pieces = command.split(/&&|;|\|\|/).map((piece) => piece.trim());
  const piece = pieces.find((text) => text !== "" && !/^cd\s/.test(text)) ?? command.trim();
  const program = piece.split(/\s+/).find((text) => !/^\w+=/.test(text)) ?? piece;
  return `Running ${clip(baseName(program.replace(/^["']/, "").replace(/["']$/, "")), 40)}`.trimEnd();
}

const operations = (input: Input): Input[] => (Array.isArray(input.ops) ? input.ops.filter(isRecord) : []);

type OpWords = (op: Input, all: readonly Input[]) => string;

const moving: OpWords = (_, all) => {
  const refs = [...new Set(toldBy(moving, all).map((op) => word(op, "ref")))];
  return `Moving ${refs.length === 1 && refs[0] ? refs[0] : plural(refs.length, "part")}`;
};

const routing: OpWords = (last, all) => {
  const nets = [
    ...new Set(toldBy(routing, all).flatMap(({ nets, net }) => (Array.isArray(nets) ? nets : [net]).map(netWord))),
  ];
  return `Routing ${nets.length === 1 && nets[0] && last.op !== "pair" ? nets[0] : plural(nets.length, "net")}`;
};

const aligning: OpWords = ({ refs }) => `Aligning ${Array.isArray(refs) ? refs.length : "the"} parts`;
const changingZone: OpWords = (op) => `Changing zone ${word(op, "zone")}`.trimEnd();

const clearing: OpWords = (op) => {
  const near = word(op, "near");
  return `Clearing ${netWord(op.net) || word(op, "group") || (near ? `copper near ${near}` : "copper")}`;
};

/** The operations of `pcb_edit` that an agent can ask for. The hub's table of them has to name the same. */
const BOARD_OP_WORDS = {
  sync: () => "Syncing the board",
  netclasses: () => "Writing net classes",
  stackup: () => "Changing the stackup",
  outline: () => "Changing the outline",
  mounting_hole: () => "Adding a mounting hole",
  keepout: () => "Adding a keepout",
  rule_area: () => "Adding a keepout",
  rule_area_delete: () => "Removing a keepout",
  lock: () => "Locking parts",
  place: moving,
  move: moving,
  rotate: moving,
  flip: moving,
  edge: moving,
  place_near: moving,
  place_block: (op) => `Placing region ${word(op, "region")}`.trimEnd(),
  replicate: (op) => `Copying placement from ${word(op, "from") || "a copy"}`,
  align: aligning,
  distribute: aligning,
  zone: (op) => `Changing zone ${word(op, "name")}`.trimEnd(),
  zone_edit: changingZone,
  zone_delete: changingZone,
  track: routing,
  pair: routing,
  connect: routing,
  route_step: (op) =>
    `Routing ${Array.isArray(op.nets) ? plural(op.nets.length, "net") : word(op, "step") || "the active step"}`,
  replicate_copper: (op) => `Copying copper from ${word(op, "from") || "a copy"}`,
  via: ({ net }) => (netWord(net) ? `Adding a via on ${netWord(net)}` : "Adding a via"),
  stitch: ({ net }) => `Stitching ${netWord(net) || "vias"}`,
  remove_copper: clearing,
  cleanup: (op) => `Cleaning up ${netWord(op.net) || word(op, "group") || "copper"}`,
  extend: ({ net }) => `Extending ${netWord(net) || "a track"}`,
} satisfies Record<string, OpWords>;

export type BoardOpName = keyof typeof BOARD_OP_WORDS;

/**
 * Chats may hold calls with another name of `remove_copper`, and steps an operation that only placing a block makes.
 */
const OP_WORDS: ReadonlyMap<string, OpWords> = new Map([
  ...Object.entries(BOARD_OP_WORDS),
  ["rip_up", clearing],
  ["place_in", moving],
]);

export const movesPart = (op: string): boolean => OP_WORDS.get(op) === moving;

const toldBy = (words: OpWords, ops: readonly Input[]) => ops.filter((op) => OP_WORDS.get(word(op, "op")) === words);

/** A board edit call, told by its last operation. */
export function pcbWords(input: Input): string {
  const ops = operations(input);
  const last = ops.at(-1) ?? {};
  return OP_WORDS.get(word(last, "op"))?.(last, ops) ?? "Editing the board";
}

/** A schematic edit call, told by its last operation and those like it. */
export function schWords(input: Input): string {
  const ops = operations(input);
  const last = ops.at(-1) ?? {};
  switch (word(last, "op")) {
    case "disconnect":
      return `Taking ${word(last, "pin") || "a pin"} off its net`;
    case "connect":
      return `Connecting ${netWord(last.net) || "pins"}`;
    case "place":
      return "Placing a part";
    case "delete":
      return `Deleting ${word(last, "target") || "from the sheet"}`;
    case "set_fields":
      return `Updating ${firstFew(targetsOf(ops, "set_fields"), 3, ", ") || "a part"}`;
    default:
      return `Editing ${word(input, "sheet").replace(/\.kicad_sch$/, "") || "the schematic"}`;
  }
}

const targetsOf = (ops: readonly Input[], name: string): string[] =>
  unique(ops.flatMap((op) => (word(op, "op") === name ? word(op, "target") || [] : [])));

type ToolWords = string | ((input: Input) => string);

/** The design tools, one row for each. The hub registers no others. */
const VESK_WORDS = {
  design_overview: "Reading the design overview",
  part_get: (input) => `Reading ${word(input, "ref") || "a part"}`,
  net_get: (input) => `Reading net ${word(input, "name")}`.trimEnd(),
  parts_find: "Finding parts",
  nets_find: "Finding nets",
  sheet_get: (input) => `Reading sheet ${word(input, "sheet") || "layout"}`,
  checks_run: "Running ERC and DRC",
  library_search: (input) => `Searching libraries for${quoted(word(input, "query"))}`,
  library_get: (input) => `Reading ${word(input, "id") || "a library item"}`,
  parts_health: "Checking parts health",
  sch_edit: schWords,
  datasheet_get: (input) => {
    const part = word(input, "part") || word(input, "mpn");
    return part ? `Getting the ${part} datasheet` : "Getting a datasheet";
  },
  datasheet_find: "Searching a datasheet",
  datasheet_page: "Reading a datasheet page",
  part_make: (input) => `Making ${word(input, "name") || "a part"}`,
  part_save: "Saving a part to the library",
  part_swap: (input) =>
    `${input.apply === false ? "Planning a replacement for" : "Replacing"} ${word(input, "ref") || "a part"}`,
  draft_note: "Describing the pending changes",
  connections_get: "Reading the planned connections",
  connections_set: "Writing the planned connections",
  view_get: "Checking the view",
  show: "Pointing at parts and nets",
  comments_get: "Reading comments",
  comment_add: "Adding a comment",
  comment_resolve: "Resolving a comment",
  impedance_calc: "Calculating impedance",
  panel_get: "Reading the panel",
  panel_set: "Changing panel settings",
  panel_build: "Building the panel",
  fab_outputs: "Writing order files",
  brief_get: "Reading the Brief",
  brief_edit: "Updating the Brief",
  brief_diagram: "Drawing a Brief diagram",
  brief_candidates: "Recording part candidates",
  next_steps: "Proposing next steps",
  project_create: "Creating the project",
  fab_profile_get: "Reading the manufacturing profile",
  fab_profile_set: "Changing the manufacturing profile",
  layout_get: "Reading the layout",
  layout_edit: "Updating the layout",
  layout_check: (input) =>
    isPhaseId(input.group) ? `Checking ${PHASE_LABEL[input.group]}` : "Running the layout checks",
  board_get: (input) => {
    if (input.what === "routable") return "Checking the net lines";
    return input.what === "picture" ? "Drawing the board" : "Reading the board";
  },
  pcb_edit: pcbWords,
  design_restore: "Restoring a step",
  sim_status: "Reading the simulation",
  sim_models: "Reading the simulation",
  sim_bench_get: "Reading the simulation",
  sim_vectors: "Reading the simulation",
  sim_model_add: "Adding a model",
  sim_bench_edit: "Changing a setup",
  sim_setup_edit: "Changing a setup",
  sim_run: "Running a simulation",
  sim_sweep: "Sweeping values",
  thermal_run: "Solving thermal",
  em_plan: "Reading the RF check",
  em_result: "Reading the RF check",
  em_run: "Solving RF",
  em_match: "Finding a match",
  em_tune: "Tuning the antenna",
  impedance_check: "Measuring impedance",
} satisfies Readonly<Record<string, ToolWords>>;

export type DesignTool = keyof typeof VESK_WORDS;
