// The chat's project and design as its tools see them, and how they name parts and nets in their answers.

import { once } from "@gavrovesk/kicad/util";
import type { PointTarget, ThreadMode } from "@gavrovesk/protocol/events";
import { DISTRIBUTORS, distributorPart, mpnOf, type PartFields } from "@gavrovesk/protocol/fabs";
import { netsNamed, severalNets } from "@gavrovesk/protocol/kicad/nets";
import { refAndPin } from "@gavrovesk/protocol/kicad/pins";
import type { Design, Netlist, NetlistNet, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { sheetLabel } from "@gavrovesk/protocol/kicad/sheets";
import { saysUnfitted, type Unfitted } from "@gavrovesk/protocol/partvalue";
import { entryOf } from "@gavrovesk/protocol/state";
import { pinFinder } from "../design/plan.js";
import type { ChangeContext } from "../docstore/types.js";
import { requireFolder } from "../files.js";
import { runningChats } from "../hub/core.js";
import { waitingFor } from "../hub/held.js";
import { writingCall } from "../hub/steps.js";
import { partsBeside } from "../kicad/offboard.js";
import { netsOnSheets } from "./drawnnets.js";
import type { ToolContext } from "./registry.js";

const NO_DESIGN =
  "No KiCad project in this folder yet. The Brief tools (brief_get, brief_edit, brief_diagram, brief_candidates) work without one.";

export interface ChatProject {
  projectId: string;
  name: string;
  /** The project's own folder. */
  liveRoot: string;
  mode: ThreadMode;
  review: boolean;
  plan: boolean;
  /** The chat has pending changes. */
  drafting: boolean;
}

export interface ChatDesign extends ChatProject {
  design: Design;
  /** Where this chat reads the design: with its own pending changes. */
  root: string;
}

export function projectOf({ hub, threadId }: ToolContext): ChatProject {
  const thread = entryOf(hub.state.threads, threadId);
  if (!thread) throw new Error("This chat no longer exists.");
  const { projectId, mode, draft } = thread;
  const project = entryOf(hub.state.projects, projectId);
  if (!project) throw new Error("This chat’s project is no longer open in Vesk.");
  const { name, root: liveRoot } = project;
  return {
    projectId,
    name,
    liveRoot,
    mode,
    review: mode === "review",
    plan: mode === "plan",
    drafting: draft !== null,
  };
}

/** Who makes a change of the project's documents, or starts a run: the chat's agent, in its live turn. */
export const byAgent = ({ hub, threadId }: ToolContext): ChangeContext => ({
  by: { kind: "agent", threadId },
  threadId,
  turnId: hub.liveTurn(threadId),
});

/** The same for the change that a call is for: once that is written, the call counts as done, also if it is cut off. */
export function byCall(chat: ToolContext): ChangeContext {
  const toolId = writingCall(chat.hub, chat.threadId);
  return { ...byAgent(chat), ...(toolId !== null && { toolId }) };
}

/** Where the chat reads the design. */
export const inChat = async ({ hub, threadId }: ToolContext) => ({ threadId, root: await hub.workingRoot(threadId) });

export async function designOf(chat: ToolContext): Promise<ChatDesign> {
  const found = await designOrNull(chat);
  if (found) return found;
  await requireFolder(projectOf(chat).liveRoot);
  throw new Error(NO_DESIGN);
}

async function designOrNull(chat: ToolContext): Promise<ChatDesign | null> {
  const project = projectOf(chat);
  const found = await chat.hub.designOrNull(project.projectId);
  return found && { ...project, design: found.design, root: await chat.hub.workingRoot(chat.threadId) };
}

export const netlist = async (chat: ToolContext): Promise<Netlist> => netlistOf(chat, await designOf(chat));

export async function netlistOf({ hub }: ToolContext, { root, design }: ChatDesign): Promise<Netlist> {
  return design.sch ? hub.netlists().get(root, design.sch) : { parts: [], nets: [] };
}

/** For tools that work before there is a KiCad project. */
export async function netlistOrNone(chat: ToolContext): Promise<Netlist> {
  const found = await designOrNull(chat);
  return found ? netlistOf(chat, found) : { parts: [], nets: [] };
}

// Names

/** The net that somebody means, or a sentence that says why it can't be told. */
export function findNet<Net extends { name: string }>(nets: readonly Net[], name: string): Net | string {
  const found = netsMeant(nets, name);
  if (found.length > 1) return severalNets(name, found);
  return found[0] ?? `No net named “${name}”. Try nets_find.`;
}

/** The same, by any name that a power symbol or a label gives the net. */
export async function findDrawnNet(chat: ToolContext, netlist: Netlist, name: string): Promise<NetlistNet | string> {
  const drawn = await netsDrawn(chat, netlist, name);
  return drawn.length > 1 ? severalNets(name, drawn) : (drawn[0] ?? findNet(netlist.nets, name));
}

/** Every net that a name can mean, or that only the sheets call so: of a net's names, KiCad's netlist has one. */
export async function netsDrawn(chat: ToolContext, { nets }: Netlist, name: string): Promise<NetlistNet[]> {
  const meant = netsMeant(nets, name);
  if (meant.length > 0) return meant;
  const { root, design } = await designOf(chat);
  return design.sch === null ? [] : netsOnSheets(root, design, nets, name.trim());
}

/** What KiCad's netlist calls a net; null for none, and where that can't be told. */
export async function kicadsName(chat: ToolContext, name: string): Promise<string | null> {
  const found = await netlistOrNone(chat)
    .then((design) => netsDrawn(chat, design, name))
    .catch(() => []); // a board is read without KiCad or a schematic, too
  if (found.length > 1) throw new Error(severalNets(name, found));
  return found[0]?.name ?? null;
}

/** Every net that a name can mean. */
export function netsMeant<Net extends { name: string }>(nets: readonly Net[], name: string): Net[] {
  const names = finderOf(nets)(name);
  return nets.filter((net) => names.includes(net.name));
}

/** A netlist is kept as long as its design stays, and so are its names. */
const finderOf = once(netsNamed);

/** The parts on the sheets that KiCad's netlist leaves out. */
export const offBoardParts = async (
  { root, design: { sch } }: ChatDesign,
  parts: readonly NetlistPart[],
): Promise<NetlistPart[]> => (sch === null ? [] : partsBeside(root, sch, new Set(parts.map(({ ref }) => ref))));

/** What the written names mean: a part, a pin of one, or a net. */
export async function resolveTargets(
  chat: ToolContext,
  netlist: Netlist,
  written: readonly string[],
): Promise<{ targets: PointTarget[]; missing: string[] }> {
  const refs = new Set(netlist.parts.map(({ ref }) => ref));
  const isPart = (ref: string) => refs.has(ref);
  const pinsOf = pinFinder(netlist);
  const targets: PointTarget[] = [];
  const missing: string[] = [];
  for (const text of written) {
    const name = text.trim();
    // "U4.15", "U4.VDD", "U4:15" or "U4 pin 15"
    const [ref, wanted] = refAndPin(name.replace(/^(\S+)(?: pin |:)(?=\w+$)/, "$1."), isPart);
    const [found] = isPart(ref) ? pinsOf(ref, wanted) : [];
    if (isPart(name)) targets.push({ kind: "part", ref: name });
    else if (found) targets.push({ kind: "part", ref, pin: found.pin });
    else {
      const net = await findDrawnNet(chat, netlist, name);
      if (typeof net === "string") missing.push(text);
      else targets.push({ kind: "net", name: net.name });
    }
  }
  return { targets, missing };
}

/** A sheet file's name as people say it. */
export const sheetName = (file: string | null | undefined): string => (file ? sheetLabel(file) : "—");

/** The maker's part number, else the first distributor's with its name, else nothing. */
export function partNumber(fields: PartFields): string {
  const mpn = mpnOf(fields);
  if (mpn) return mpn;
  for (const { id } of DISTRIBUTORS) {
    const number = distributorPart(fields, id);
    if (number) return `${id} ${number}`;
  }
  return "";
}

/** The cells of a part's row: reference, value, footprint, part number and sheet. */
export const partLine = (part: NetlistPart): string[] => [
  part.ref,
  valueAsFitted(part),
  part.footprint.slice(part.footprint.lastIndexOf(":") + 1),
  partNumber(part.fields),
  sheetName(part.sheet),
];

/** A part's value, and whether it is fitted: a resistor that isn't pulls no bus up. */
export const valueAsFitted = ({ value, dnp }: Unfitted & { value: string }): string =>
  dnp && !saysUnfitted(value) ? `${value} (DNP)` : value;

export const partsOf = ({ parts }: Netlist): Map<string, NetlistPart> => new Map(parts.map((part) => [part.ref, part]));

export const isUnconnected = ({ name }: Pick<NetlistNet, "name">): boolean => name.startsWith("unconnected-");

// Answers

/** A Markdown table. */
export function table(head: readonly string[], rows: readonly (readonly string[])[]): string {
  const line = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;
  const clean = (cell: string) => cell.replaceAll("|", "/").replace(/\s*[\r\n]\s*/g, " ");
  return [line(head), line(head.map(() => "---")), ...rows.map((row) => line(row.map(clean)))].join("\n");
}

/** What an edit answers that found nothing to change: the chat must not count it among the changes. */
export function unchanged<Answer>({ hub, threadId }: ToolContext, answer: Answer): Answer {
  const call = writingCall(hub, threadId);
  if (call !== null) hub.idleCalls.add(`${threadId} ${call}`);
  return answer;
}

/** The first line of a design edit's answer: where the change is now, and what it did when that is given. */
export async function editHead(
  { hub, threadId }: ToolContext,
  files: readonly string[],
  what?: string,
  version?: string,
): Promise<string> {
  const written = files.join(", ");
  const change = what ? `${what} in ${written}` : written;
  const thread = entryOf(hub.state.threads, threadId);
  if (thread?.mode === "review") return `Drafted${what ? ":" : ""} ${change} (waiting for the person to approve).`;
  const held = thread ? await waitingFor(hub, thread) : null;
  if (held?.blocked) {
    const way = held.redo
      ? " If that stays in the way, the person has to press “Discard and redo” at the staged changes, and you then make them again on the design as it is now."
      : "";
    return `Pending: ${change}. This waits with the chat's pending changes, which before this one could not go into the design: ${held.blocked}${way}`;
  }
  if (held?.asked)
    return `Pending: ${change}. This waits with the chat's pending changes until the person applies them; carry on meanwhile.`;
  if (held) {
    const { open } = held;
    const others = runningChats(hub, thread!.projectId).length > 1;
    const ends = others ? "your turn and those of the project's other chats end" : "your turn ends";
    return open.length > 0
      ? `Pending: ${change}. KiCad has ${open.join(", ")} open, so this waits with the chat's pending changes and goes into the design once KiCad closes ${open.length > 1 ? "them" : "it"}; carry on meanwhile. Until ${ends} it waits in any case.`
      : `Pending: ${change}. KiCad has none of the changed files open, so this goes into the design with the chat's pending changes once ${ends}, onto whatever was saved there since; carry on meanwhile.`;
  }
  const saved = `${what ? `${what}: ${written} saved` : `Saved ${written}`}`;
  const failure = thread && hub.historyErrors.get(thread.id);
  if (failure !== undefined) return `${saved}, but Undo did not record it (${failure}).`;
  return `${saved}${version ? ` as v${version}` : ""} (a step the person can undo).`;
}
