// What an agent may write in its chat's mode: asked before the agent program uses a tool of its own, and before the
// hub's design tools write for the chat.

import { accessSync, constants, existsSync, readdirSync } from "node:fs";
import { basename, dirname, join, posix, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isText, recordOf } from "@gavrovesk/protocol/json";
import { unique } from "@gavrovesk/protocol/lists";
import { blockedTool } from "@gavrovesk/protocol/recorded";
import { entryOf, type ProjectState, type Step } from "@gavrovesk/protocol/state";
import {
  carriesContent,
  commandText,
  type Dialect,
  dialectsFor,
  type HistoryPlace,
  historyHit,
  namedFiles,
  namedPaths,
  planHit,
  privateHistory,
  projectFiles,
  remembered,
  reviewHit,
  searchHit,
  shellWritesIn,
  toolWrites,
  VESK_DOCUMENTS,
  veskDocumentHit,
  type Within,
  withinHost,
} from "../design/gate.js";
import { writeCheck } from "../design/write.js";
import type { GateCall } from "../drivers/types.js";
import { isFile } from "../files.js";
import { threadChain } from "../history.js";
import type { Hub } from "../hub.js";
import { canonical, canonicalTarget, relativeIn } from "../paths.js";
import { alive, logFailure, quiet, requireThread } from "./core.js";
import { allHeld } from "./held/files.js";
import { beforeWrite, snapshot } from "./steps.js";
import { fileFault } from "./texts.js";
import type { GateRefusal, HookAnswer } from "./types.js";

/** The project's documents that a Plan chat's tools may still write. */
export const PLAN_WRITES: readonly string[] = [
  ".gavrovesk/brief.json",
  ".gavrovesk/brief.md",
  ".gavrovesk/plan.json",
  ".gavrovesk/parts.json",
  ".gavrovesk/layout.json",
  ".gavrovesk/layout.md",
  ".gavrovesk/sim.json",
  ".gavrovesk/sim.md",
];

/** How the design tools refuse a Plan chat. */
export const PLAN_REFUSALS = {
  edit: "Plan chat: the design is read-only, so nothing was changed. Propose the change with next_steps; the person presses Start.",
  save: (partId: string) =>
    `Plan chat: the design is read-only, so part ${partId} was not saved to the project library. It stays available: record it on a candidate with brief_candidates {part: "${partId}"}.`,
  swap: (ref: string) =>
    `Plan chat: the design is read-only, so ${ref} was not replaced. part_swap with apply: false shows the pin map without changing anything.`,
  note: "Plan chats have no pending changes.",
  create:
    "Plan chat: the design is read-only, so no project was created. Propose it with next_steps; the person starts the work, which carries on in Agent.",
} as const;

// Before a tool of the agent's own

const SHELL_TOOLS: readonly string[] = ["Bash", "Monitor", "PowerShell"];
const EDIT_TOOLS: readonly string[] = ["Write", "Edit", "MultiEdit", "NotebookEdit"];

/** Tools that write no files, and the hub's own, which keep their own rules. */
const READ_TOOLS = new RegExp(
  `^(?:Read|Glob|Grep|LS|WebFetch|WebSearch|TodoWrite|TodoRead|Task\\w*|Agent|ToolSearch|Skill|SlashCommand|BashOutput|
  KillShell|KillBash|AskUserQuestion|ListMcpResourcesTool|ReadMcpResourceTool|NotebookRead|EnterPlanMode|ExitPlanMode|
  mcp__vesk__\\w+)$`.replace(/\s+/g, ""),
);

/** Answers an agent program before it uses a tool; null lets it. Waits for nothing. */
export function preToolHook(hub: Hub, threadId: string, payload: unknown): HookAnswer | null {
  alive(hub, threadId);
  const { tool_name, tool_input, tool_use_id } = recordOf(payload);
  const tool = isText(tool_name) ? tool_name : "";
  const input = recordOf(tool_input);
  let writes: string[] = [];
  let command: string | null = null;
  if (SHELL_TOOLS.includes(tool)) command = commandText(input.command);
  else if (EDIT_TOOLS.includes(tool)) writes = [input.file_path, input.notebook_path].filter(isText);
  else if (!READ_TOOLS.test(tool)) ({ writes, command } = toolWrites(tool, input, inProjectOf(hub, threadId)));
  const dialects: Dialect[] = [tool === "PowerShell" ? "powershell" : "sh"];
  const refusal = gateDecision(hub, threadId, { writes, command, dialects, callId: textOrNull(tool_use_id) });
  return (
    refusal && {
      hookSpecificOutput: {
        hookEventName: "PreToolUse",
        permissionDecision: "deny",
        permissionDecisionReason: refusal.reason,
      },
    }
  );
}

/** The same for the program, which then goes on to write: what happened before is recorded first. */
export async function beforeTool(hub: Hub, threadId: string, payload: unknown): Promise<HookAnswer | null> {
  const refusal = preToolHook(hub, threadId, payload);
  if (!refusal) await beforeHandEdit(hub, threadId, textOrNull(recordOf(payload).tool_use_id));
  return refusal;
}

const textOrNull = (value: unknown): string | null => (isText(value) ? value : null);

/** The reason to refuse a tool call that a program of the Agent Client Protocol asks permission for, or null. */
export function gateAcp(hub: Hub, threadId: string, call: GateCall): string | null {
  const refusal = gateDecision(hub, threadId, acpCall(hub, threadId, call));
  if (!refusal) return null;
  hub.commit({
    type: "GateNotice",
    threadId,
    kind: "refused",
    text: blockedTool(call.tool, refusal.notice),
    files: [],
  });
  return refusal.reason;
}

function acpCall(hub: Hub, threadId: string, call: GateCall): OwnCall {
  const { callId = null, tool, kind, paths } = call;
  const input = recordOf(call.input);
  const other = kind === null || kind === "other";
  const changes = ["edit", "delete", "move"].includes(kind ?? "") || (other && carriesContent(input));
  const given = commandText(input.command);
  const inProject = inProjectOf(hub, threadId);
  // Codex titles a call "server: tool"; another title of several words is no tool's name
  const name = tool.replace(/^([\w-]+): ([\w-]+)$/, "mcp__$1__$2");
  const named =
    other && !/\s/.test(name) && !READ_TOOLS.test(name)
      ? toolWrites(name, input, inProject)
      : { writes: [], command: given };
  return {
    callId,
    writes: changes ? [...paths, ...namedPaths(input, inProject)] : named.writes,
    command: kind === "execute" ? (given ?? tool) : other ? named.command : null,
    // a list of words is quoted for sh, whichever shell the program would use
    dialects: Array.isArray(input.command) ? ["sh"] : dialectsFor(tool),
  };
}

/** A call of a tool that is the agent program's own, or another server's. */
interface OwnCall {
  callId: string | null;
  writes: readonly string[];
  command: string | null;
  dialects: readonly Dialect[];
}

/** What a call would write, as far as it tells. */
function readCall(hub: Hub, { root }: ProjectState, { writes, command, dialects }: OwnCall) {
  const inProject = withinHost(remembered(within(hub, root)));
  const shell = command === null ? null : shellWritesIn(command, dialects, projectFiles(root));
  return { inProject, shell, names: namedFiles(writes, shell, inProject, command ?? "") };
}

/** Whether a hand edit or shell command is refused in the chat's mode. */
function gateDecision(hub: Hub, threadId: string, call: OwnCall): GateRefusal | null {
  const thread = entryOf(hub.state.threads, threadId);
  const project = thread && entryOf(hub.state.projects, thread.projectId);
  if (!project) return null;
  const { writes, callId } = call;
  const { inProject, shell, names } = readCall(hub, project, call);
  if (callId !== null && names)
    hub.writers.announced(threadId, callId, { root: project.root, names, command: shell !== null });

  const places = historyPlaces(hub, project, inProject);
  const history = historyHit(writes, shell, places);
  if (history !== null) return historyRefusal(history);
  const document = veskDocumentHit(writes, shell, inProject);
  if (document) return documentRefusal(document);
  const documents = VESK_DOCUMENTS.filter((path) => isFile(join(project.root, path)));
  const found = shell && searchHit(shell, inProject, places, documents);
  if (found) return searchRefusal(found);
  if (thread.mode === "plan") {
    const what = planHit(writes, shell, inProject);
    if (what === null) return null;
    return {
      reason: `This chat is in Plan mode, which reads only: ${what} was refused, as files in the project folder are read-only. Propose the work with next_steps; Vesk's documents are written with brief_edit, brief_diagram, brief_candidates and layout_edit. Give check outputs (kicad-cli -o) an absolute path outside the project folder.`,
      notice: "Project files are read-only in Plan mode.",
    };
  }
  const what = thread.mode === "review" ? reviewHit(writes, shell, inProject) : null;
  if (what === null) return null;
  return {
    reason: `This chat is in Staged mode: design files change only through Vesk's tools, which put your changes in a draft the person reviews and approves. Use ${veskToolFor(what)} instead of ${what}. Reading files and running checks are allowed.`,
    notice: "In Staged mode, design files can only be changed with Vesk tools.",
  };
}

/**
 * A program is kept waiting for this long at most: it takes a hook that doesn't answer for a refusal, after 30 s. A
 * large board takes seconds to record, and longer while the history is being packed.
 */
const BEFORE_MS = 20_000;

/**
 * Records what happened before an agent writes a file by hand as a version of its own: else a save of the person's
 * would pass for the agent's work. Where that takes too long or fails, nobody can tell the two apart.
 */
export async function beforeHandEdit(hub: Hub, threadId: string, callId: string | null): Promise<void> {
  if (callId === null || !hub.writers.isAnnounced(threadId, callId)) return;
  const record = async () => {
    // What is saved while a version is being recorded is not in it.
    if (await snapshot(hub, threadId, null)) await snapshot(hub, threadId, null);
    return !hub.historyErrors.has(threadId);
  };
  const limit = hub.opts.beforeHandEditMs ?? BEFORE_MS;
  const isApart = await Promise.race([record(), wait(limit, false, { ref: false })]);
  const { projectId } = requireThread(hub, threadId);
  begin(hub, projectId, threadId, callId, new Set(await allHeld(hub, projectId)), isApart);
}

/** Adds to `open` what KiCad opens while the call runs: the person may save and close it before the call ends. */
function begin(
  hub: Hub,
  projectId: string,
  threadId: string,
  callId: string,
  open: Set<string>,
  isApart: boolean,
): void {
  hub.writers.begins(threadId, callId, open, isApart);
  const look = async () => {
    while (!hub.closed && hub.writers.isAnnounced(threadId, callId)) {
      for (const file of await allHeld(hub, projectId)) open.add(file);
      await wait(hub.opts.heldPollMs || 3000, null, { ref: false });
    }
  };
  hub.outside(look).catch(logFailure("Looking for what KiCad opens while an agent works"));
}

/** A call that its program began without asking: nobody could look before. */
export function unaskedCall(hub: Hub, threadId: string, call: GateCall): void {
  const { callId } = call;
  const project = entryOf(hub.state.projects, entryOf(hub.state.threads, threadId)?.projectId ?? "");
  if (!project || !callId || hub.writers.isAnnounced(threadId, callId)) return;
  const { names, shell } = readCall(hub, project, acpCall(hub, threadId, call));
  if (!names) return;
  hub.writers.announced(threadId, callId, { root: project.root, names, command: shell !== null });
  begin(hub, project.id, threadId, callId, new Set(), true);
}

/** The project's folders that hold a private history of their own, such as those of projects that aren't open now. */
function innerProjects(root: string, history: string): string[] {
  try {
    const folders = readdirSync(root, { withFileTypes: true }).filter((entry) => entry.isDirectory());
    return folders.map(({ name }) => join(root, name)).filter((folder) => existsSync(join(folder, history)));
  } catch {
    return []; // its disk is away
  }
}

/**
 * Where versions of designs lie: in the private histories of the project and of those in its folder, and in the
 * person's own repository.
 */
function historyPlaces(hub: Hub, { id, root }: ProjectState, inProject: Within): HistoryPlace[] {
  const canList = (folder: string) => {
    try {
      accessSync(folder, constants.R_OK);
      return true;
    } catch {
      return false; // not there, or hidden while a chat works
    }
  };
  const hidden = privateHistory(inProject);
  const open = Object.values(hub.state.projects).map((other) => other.root);
  const places = unique([...open, ...innerProjects(root, hidden.path)]).flatMap((other) => {
    const way = relativeIn(root, other);
    const path = way === null ? null : posix.join(way, hidden.path);
    return path === null ? [] : [{ ...hidden, path, listed: canList(join(root, path)) }];
  });
  const gitDir = hub.history(id).ownGitDir;
  if (gitDir === null) return places;
  const around = withinHost(remembered(within(hub, dirname(gitDir), root)));
  return [...places, { path: basename(gitDir), within: around, own: true, listed: canList(gitDir) }];
}

const historyRefusal = (path: string): GateRefusal => ({
  reason: `${path} holds every earlier version of the design, which the person's Undo needs, and only Vesk writes it. Leave it as it is; design_restore takes back your own steps.`,
  notice: "The design’s history is written only by Vesk.",
});

const searchRefusal = ({ what, path }: { what: string; path: string }): GateRefusal => ({
  reason: `${what} changes whatever is found, and that may be in ${path}, where only Vesk writes. Ask for the files you mean, as in grep --include='*.kicad_sch' or find -name '*.kicad_sch', take them from git ls-files, or leave ${path} out (grep --exclude-dir=${basename(path)}, find -not -path './${path}/*').`,
  notice: "A command would also change what Vesk keeps of the design.",
});

function documentRefusal(name: string): GateRefusal {
  if (/^\.gavrovesk\/layout\./i.test(name.replaceAll("\\", "/")))
    return {
      reason: `${name} is the layout record; it changes only through layout_edit (layout_get reads it). .gavrovesk/layout.md is generated from .gavrovesk/layout.json.`,
      notice: "layout.json changes only through Vesk’s tools.",
    };
  const start =
    name === ".gavrovesk" ? ".gavrovesk holds Vesk’s documents, which change" : `${name} is kept by Vesk and changes`;
  return {
    reason: `${start} only through its tools: brief_edit, brief_diagram and brief_candidates for the Brief (brief_get reads it), connections_set for the connection plan. .gavrovesk/brief.md is generated from .gavrovesk/brief.json.`,
    notice: "The Brief and the connection plan change only through Vesk tools.",
  };
}

/** The design tool that changes the kind of file that a text mentions. */
export function veskToolFor(text: string): string {
  if (/\.kicad_pcb\b/i.test(text)) return "pcb_edit";
  if (/\.kicad_sch\b/i.test(text)) return "sch_edit";
  if (/\.(?:kicad_sym|kicad_mod|pretty)\b|\b(?:fp|sym)-lib-table\b/i.test(text)) return "part_make and part_save";
  return "Vesk’s tools (sch_edit, pcb_edit, part_swap, part_save)";
}

/**
 * Where a path that an agent names lies in the project: "." for its folder, nothing outside it.
 * @param from the folder that the agent works in
 */
export function within(hub: Hub, root: string, from = root): Within {
  const real = realRoot(hub, root);
  return (path) => {
    const file = resolve(realRoot(hub, from), path);
    const place = relativeIn(real, canonicalTarget(file)) ?? (isFile(file) ? relativeIn(real, canonical(file)) : null);
    return place === "" ? "." : place;
  };
}

/** The same for a chat's project; nothing lies in one that is gone. */
function inProjectOf(hub: Hub, threadId: string): Within {
  const project = entryOf(hub.state.projects, entryOf(hub.state.threads, threadId)?.projectId ?? "");
  return project ? withinHost(within(hub, project.root)) : () => null;
}

function realRoot(hub: Hub, root: string): string {
  let real = hub.realRoots.get(root);
  if (real === undefined) hub.realRoots.set(root, (real = canonical(root)));
  return real;
}

// After a tool of the agent's own

const PARSED = /\.kicad_(?:sch|pcb|sym|mod)$/;

/** Records the design after a tool of an agent program, and has the agent repair a file that KiCad can't read. */
export async function toolHook(hub: Hub, threadId: string, payload: unknown): Promise<HookAnswer | null> {
  alive(hub, threadId);
  const { tool_use_id } = recordOf(payload);
  const toolId = isText(tool_use_id) ? tool_use_id : null;
  if (toolId !== null) hub.live.get(threadId)?.hooked.add(toolId);
  let step: Step | null;
  try {
    step = await snapshot(hub, threadId, toolId, true);
  } finally {
    if (toolId !== null) hub.writers.ended(threadId, toolId);
  }
  const project = entryOf(hub.state.projects, entryOf(hub.state.threads, threadId)?.projectId ?? "");
  return step && project ? repairRequest(project, step) : null;
}

async function repairRequest({ root }: ProjectState, { files }: Step): Promise<HookAnswer | null> {
  const broken: { path: string; fault: string }[] = [];
  for (const { status, path } of files) {
    if (status === "D" || !PARSED.test(path)) continue;
    const fault = await fileFault(join(root, path));
    if (fault !== null) broken.push({ path, fault });
  }
  if (broken.length === 0) return null;
  const [what, it] = broken.length === 1 ? ["a KiCad file", "it"] : ["KiCad files", "them"];
  const names = broken.map(({ path, fault }) => `${path}: ${fault}`).join("; ");
  const tools = [...new Set(broken.map(({ path }) => veskToolFor(path)))].join(" or ");
  return {
    decision: "block",
    reason: `This edit left ${what} unreadable: ${names}. KiCad will refuse to open ${it}. Fix ${it} now (or restore ${it}), and make such changes with ${tools}.`,
  };
}

// Before and during the hub's own design tools

export const runningTurn = (hub: Hub, threadId: string | null): string | null =>
  (threadId !== null && entryOf(hub.state.threads, threadId)?.runningTurn) || null;

/**
 * Asked within the project's section just before a design tool writes for a chat: the sentence that refuses, or null.
 * `running` is the turn that ran when the call came in.
 */
export async function mayWrite(hub: Hub, threadId: string | null, running: string | null): Promise<string | null> {
  const thread = threadId === null ? undefined : entryOf(hub.state.threads, threadId);
  if (!thread) return null;
  const { id, projectId, runningTurn } = thread;
  if (running !== null && runningTurn !== running) return "Not done: the run was stopped.";
  // A program that works on after its turn, or what a killed one left behind: no reply would show and undo its change.
  if (runningTurn === null && thread.items.some(({ kind }) => kind === "turn-end"))
    return "Not done: the run has ended.";
  if (quiet(hub, thread)) return null;
  const baseless = runningTurn !== null && entryOf(thread.turns, runningTurn)?.base === null;
  const refusal = await beforeWrite(hub, id);
  if (refusal !== null || !baseless) return refusal;
  const history = hub.history(projectId);
  const commit = await history.begin(threadChain(id)).catch(() => null);
  if (commit === null)
    return "Not done: Undo is not recording (no version of the design to return to). Nothing was written.";
  const tree = await history.treeOf(commit).catch(() => null);
  hub.commit({ type: "TurnBaseRecorded", threadId: id, turnId: runningTurn, commit, tree });
  return null;
}

export const inPlan = (hub: Hub, threadId: string | null): boolean =>
  threadId !== null && entryOf(hub.state.threads, threadId)?.mode === "plan";

/** Runs a tool call with its chat's rights to write. */
export const asChat = <T>(hub: Hub, threadId: string, run: () => T): T =>
  writeCheck.run((root, paths) => checkPlanWrite(hub, threadId, root, paths), run);

/** Throws when a Plan chat's tool is about to write anything in the project but its documents. */
function checkPlanWrite(hub: Hub, threadId: string, root: string, paths: readonly string[]): void {
  const thread = entryOf(hub.state.threads, threadId);
  const project = thread?.mode === "plan" ? entryOf(hub.state.projects, thread.projectId) : undefined;
  const place = project ? relativeIn(realRoot(hub, project.root), canonical(root)) : null;
  if (place === null) return;
  const refused = paths
    .map((path) => posix.join(place, path.replaceAll("\\", "/")))
    .filter((path) => !PLAN_WRITES.includes(path));
  if (refused.length > 0)
    throw new Error(
      `Plan chat: the project folder is read-only, so ${refused.join(", ")} ${refused.length === 1 ? "was" : "were"} not written. The person switches this chat to Agent to change it.`,
    );
}
