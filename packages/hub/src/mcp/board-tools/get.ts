// Answers `board_get`: from the board itself, in its thread; from KiCad's checks; and from the hub's searches.

import { sideLayer } from "@gavrovesk/kicad/board";
import { centreOf } from "@gavrovesk/protocol/box";
import { partInLabel } from "@gavrovesk/protocol/kicad/pins";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { firstFew, labelled, messageOf, plural } from "@gavrovesk/protocol/text";
import type { CallToolResult } from "@modelcontextprotocol/server";
import { z } from "zod";
import { layoutRecord, netsForThreads } from "../../hub/services.js";
import type { DesignChange, Routable } from "../../hub/types.js";
import { drcProblems } from "../../kicad/checks.js";
import { boardPicture } from "../../kicad/picture.js";
import { customRules, readProject, rulesFile } from "../../kicad/project.js";
import { pcbGate } from "../../layout/gate.js";
import type { ClassRow, LayoutRecord } from "../../layout/model.js";
import { valueMismatches } from "../../layout/netclasses.js";
import { whyWithParts } from "../../layout/routestep.js";
import { type LayoutFacts, netSettings } from "../../layout/walk.js";
import { type BoardPlace, type BoardQuestion, boardThread } from "../../threads/boardthread.js";
import { within } from "../../within.js";
import { fail, lines, picture, text } from "../answers.js";
import { type ChatProject, kicadsName, projectOf, table } from "../design.js";
import { capped as cappedText } from "../layout-tools/format.js";
import type { ToolContext } from "../registry.js";
import * as answers from "./answers.js";
import { capped, mm, place } from "./tables.js";

const QUESTIONS = [
  "summary",
  "part",
  "pads",
  "near",
  "edges",
  "copper",
  "zones",
  // Compares KiCad's classes with those of the layout plan.
  "classes",
  "rules",
  "unrouted",
  "routable",
  "fits",
  "findings",
  "picture",
  "changes",
] as const;

const numbers = (count: number) => z.array(z.number()).length(count);

export const boardGetInput = z.object({
  what: z.enum(QUESTIONS),
  side: z.enum(["front", "back"]).optional().describe("fits: the side it would go on (default its own)"),
  near: z.string().max(60).optional().describe("fits: a pin to be close to, such as U2.5"),
  ref: z.string().max(40).optional().describe("part, fits, picture: a footprint's reference"),
  refs: z.array(z.string().max(40)).max(50).optional().describe("pads: these footprints"),
  net: z.string().max(200).optional().describe("pads, copper, unrouted, routable, findings: a net"),
  at: numbers(2).optional().describe("near, picture: the point [x, y]"),
  r: z.number().min(0.1).optional().describe("near: the radius (default 2); picture: how far around (default 5)"),
  box: numbers(4).optional().describe("picture: the area [x1, y1, x2, y2]"),
  layers: z
    .array(z.string().max(30))
    .min(1)
    .max(8)
    .optional()
    .describe("picture: the layers (default F.Cu, B.Cu, Edge.Cuts; with fills only the side of ref, else the front)"),
  fills: z.boolean().optional().describe("picture: draw the pours too"),
  since: z.string().max(64).optional().describe("changes: a version of this chat, as a write printed it"),
  types: z.array(z.string().max(60)).max(20).optional().describe("findings: the DRC types to keep"),
});

type Input = z.output<typeof boardGetInput>;

export const BOARD_GET = [
  "Questions about the board, one per call, answered from Vesk's reading of it (from KiCad itself for net classes and DRC). Coordinates are board millimeters, y down, as KiCad shows them.",
  "- summary; part {ref}; pads {refs?, net?}; near {at, r?}; edges; copper {net}; zones; rules: the design rules and net classes; unrouted {net?}: where KiCad's count is lower, KiCad's holds, since Vesk's reading misses copper that joins by overlapping alone.",
  "- classes: each net's KiCad classes beside the layout's class table.",
  "- findings {types?, net?}: the DRC of the last board reading; checks_run runs ERC and DRC again.",
  "- routable {net?}: runs Vesk's router over the connections that are open in Vesk's reading, or one net's, writing nothing, on the layers that no plane holds (where that leaves one, on the outer ones, too). It says which connections it can't draw and what is in the way: a measure of how tight the design is.",
  "- fits {ref, side?, near?}: where a part could go, writing nothing: up to 5 clear spots on a side, nearest what it connects to first, or nearest a pin you name.",
  "- picture {ref or at, with r, or box; layers?, fills?}: draws part of the board with its parts' references and a millimeter grid, pours left out unless fills.",
  "- changes {since?}: what changed since a version of this chat (by default since your last turn, with what others did during it), a save in KiCad included.",
].join("\n");

/** Agents give up on a call after a minute. KiCad's checks go on, and the next call finds them. */
const FACTS_MS = 50_000;

/** One call: whose it is, what it asks, and the board that it is about. */
interface Call {
  chat: ToolContext;
  project: ChatProject;
  input: Input;
  board: BoardPlace;
  design: Design;
  look: answers.Look;
}

export async function boardGet(chat: ToolContext, input: Input): Promise<CallToolResult> {
  const project = projectOf(chat);
  const { design } = await chat.hub.design(project.projectId);
  if (design.pcb === null) throw new Error("No board in this project yet.");
  const root = await chat.hub.workingRoot(chat.threadId);
  const board = { root, file: design.pcb, nets: await netsForThreads(chat.hub, project.projectId, root) };
  const lookAt = (net: string | null) => ask({ board }, answers.look, net, input.ref ?? null);
  const look = await lookAt(input.net ?? null).catch(async (error) => {
    const name = input.net ? await kicadsName(chat, input.net) : null;
    if (name === null || name === input.net) throw error;
    return lookAt(name);
  });
  const answer = await ANSWERS[input.what]({ chat, project, input, board, design, look });
  return typeof answer === "string" ? text(answer) : answer;
}

const ask = <Args extends unknown[], Answer>(
  { board }: Pick<Call, "board">,
  question: BoardQuestion<Args, Answer>,
  ...args: Args
) => boardThread.ask(board, answers.ANSWERS, question, args);

type Answer = (call: Call) => string | CallToolResult | Promise<string | CallToolResult>;

const ANSWERS: Readonly<Record<(typeof QUESTIONS)[number], Answer>> = {
  summary: async (call) => {
    const { chat, project, board, design } = call;
    const classes = netSettings(await readProject(board.root, design.pro)).classes.map(({ name }) => name);
    const open = await chat.hub.openInKicad(project.projectId).catch(() => []);
    return ask(call, answers.summary, classes, open);
  },
  part: (call) => ask(call, answers.partText, call.input.ref ?? null),
  pads: (call) => ask(call, answers.padTable, call.input.refs ?? null, call.look.net),
  near: (call) => ask(call, answers.near, pointOf(call.input), call.input.r ?? 2),
  edges: (call) => ask(call, answers.edges),
  copper: (call) => ask(call, answers.copper, call.look.net),
  zones: (call) => ask(call, answers.zoneTable),
  classes: async (call) => classesText(await factsOf(call), await layoutRecord(call.chat.hub, call.project.projectId)),
  rules: ({ board, design }) => rulesText(board.root, design.pro),
  unrouted: async (call) => {
    const { findings } = drcOf(await factsOf(call));
    return ask(call, answers.unrouted, call.look.net, findings);
  },
  routable: async ({ chat, project, board, look }) => {
    const found = await orNotDone(chat.hub.routable(project.projectId, chat.threadId, board, look.net));
    return found
      ? routableText(found, look.net)
      : "Still checking. Ask again in a minute: the check goes on meanwhile.";
  },
  fits: fitsText,
  findings: async (call) => {
    const { findings, around, problems } = drcOf(await factsOf(call));
    const found = findings ?? around;
    if (!found) return fail(`DRC did not run on the whole board: ${problems.join(" ")}`);
    const told = await ask(call, answers.findingTable, found, call.input.types ?? null, call.look.net);
    return lines([told, ...(findings ? [] : problems)]);
  },
  picture: pictureOf,
  changes: changesText,
};

const pointOf = ({ at }: Input) => (at ? (at as [number, number]) : null);

async function orNotDone<T>(job: Promise<T>): Promise<T> {
  try {
    return await job;
  } catch (error) {
    throw new Error(`Not done: ${messageOf(error)}`);
  }
}

// From KiCad

async function factsOf({ chat, project, board }: Call): Promise<LayoutFacts> {
  const facts = await within(chat.hub.walk().facts(project.projectId, board.root), FACTS_MS);
  if (!facts) throw new Error("KiCad is still checking the board. Ask again in a minute.");
  if (facts.major === null) throw new Error(`${board.file} could not be read: ${facts.problems.join(" ")}`);
  return facts;
}

/**
 * What the checks found; null when the DRC did not run on the whole board, with what there is to say of that. On a
 * large one it may still have found something `around` the last change.
 */
export function drcOf({ checks, problems }: Pick<LayoutFacts, "checks" | "problems">) {
  const ran = checks !== null && drcProblems(checks).length === 0;
  const failed = checks?.problems.map(({ text }) => text) ?? [];
  const around = !ran && checks?.findings.some(({ source }) => source !== "erc") ? checks.findings : null;
  return { findings: ran ? checks.findings : null, around, problems: unique([...problems, ...failed]) };
}

export function classesText(
  { kicadClasses, classSource, classes: written }: Pick<LayoutFacts, "kicadClasses" | "classSource" | "classes">,
  { classes }: Pick<LayoutRecord, "classes">,
): string {
  const others = valueMismatches({ classes }, written);
  const stateOf = ({ kicad }: ClassRow, [own = "Default"]: readonly string[]) => {
    if (own !== kicad) return "differs";
    return others.some((told) => told.startsWith(`${kicad}: `)) ? "its class, other values" : "as the table";
  };
  const rows = [...(kicadClasses ?? [])]
    .sort(([a], [b]) => naturalOrder(a, b))
    .map(([net, names]) => {
      const row = classes.find(({ nets }) => nets.includes(net));
      const state = row ? stateOf(row, names) : "not in the table";
      return [net, names.join(", "), row ? `${row.id} → ${row.kicad}` : "—", state];
    });
  const head = lines([
    `Read from KiCad: ${classSource ?? "none"}.`,
    others.length > 0 ? `KiCad has other values than the table: ${others.join("; ")}.` : "",
  ]);
  return `${head}\n${capped(["Net", "KiCad", "Layout", "State"], rows, 'layout_get {section: "classes"}')}`;
}

/** How much of the project's own rules is shown. */
const RULES_SHOWN = 2000;

async function rulesText(root: string, pro: string): Promise<string> {
  const project = await readProject(root, pro);
  if (project === "unreadable") throw new Error(`${pro} could not be read.`);
  const custom = await customRules(root, pro);
  const rules = (project as { board?: { design_settings?: { rules?: object } } }).board?.design_settings?.rules ?? {};
  const minimums = Object.entries(rules).filter(([key, value]) => key.startsWith("min_") && typeof value === "number");
  const length = (value: unknown) => (typeof value === "number" ? mm(value, 3) : "—");
  const { classes } = netSettings(project);
  return lines([
    `# Design rules: ${pro}`,
    minimums.length === 0
      ? "No board minimums in the project."
      : table(
          ["Board minimum", "mm"],
          minimums.map(([key, value]) => [key, length(value)]),
        ),
    classes.length === 0
      ? ""
      : table(
          ["Net class", "Clearance", "Track", "Via", "Drill"],
          classes.map((each) => [
            each.name || "—",
            ...["clearance", "track_width", "via_diameter", "via_drill"].map((key) => length(each[key])),
          ]),
        ),
    labelled("Custom rules (.kicad_dru):\n", cappedText(custom, `read ${rulesFile(pro)}`, RULES_SHOWN)),
  ]);
}

async function pictureOf(call: Call): Promise<CallToolResult> {
  const { chat, input, board, look } = call;
  const kicad = await chat.hub.walk().kicadFor(look.major);
  if (!kicad) return fail("A picture needs kicad-cli, and Vesk could not find it.");
  const { ref = null, r = 5, fills = false } = input;
  // Pours of both sides would hide each other.
  const copper = fills ? [sideLayer(look.side ?? "front")] : ["F.Cu", "B.Cu"];
  const layers = input.layers ?? [...copper, "Edge.Cuts"];
  const box = await ask(call, answers.pictureArea, { box: input.box ?? null, ref, at: pointOf(input), r });
  const { png, pxPerMm } = await orNotDone(boardPicture({ kicad, board, layers, box, fills }));
  const area = `x ${mm(box.x1)} to ${mm(box.x2)}, y ${mm(box.y1)} to ${mm(box.y2)} mm; ${mm(pxPerMm, 1)} px per mm`;
  const pours = fills ? "Pours drawn." : "Pours left out.";
  return picture(
    `${layers.join(", ")}; ${area}. ${pours} References: front parts in black, back parts in blue.`,
    Buffer.from(png, "base64"),
  );
}

// From the hub's searches

const STUCK_SHOWN = 20;
const CULPRITS_SHOWN = 5;

export function routableText({ layers, total, drawn, failed }: Routable, net: string | null): string {
  if (total === 0) return `Nothing to route${net === null ? "" : ` on ${net}`}: every connection is made.`;
  const inWay = new Map<string, number>();
  for (const { obstacles } of failed)
    for (const ref of new Set(obstacles.flatMap((label) => partInLabel(label) ?? [])))
      inWay.set(ref, (inWay.get(ref) ?? 0) + 1);
  const culprits = [...inWay].sort(([, a], [, b]) => b - a).slice(0, CULPRITS_SHOWN);
  return lines([
    `Vesk's router, nothing written, on ${layers.join(" and ")}: it can draw ${drawn} of ${plural(total, "open connection")}; ${failed.length} stuck.`,
    ...failed.slice(0, STUCK_SHOWN).map((stuck) => {
      const { net, from, to, obstacles } = stuck;
      const beside = obstacles.length > 0 ? ` (near ${obstacles.slice(0, 2).join("; ")})` : "";
      return `- ${net} ${from} → ${to}: ${whyWithParts(stuck)}${beside}`;
    }),
    failed.length > STUCK_SHOWN ? `and ${failed.length - STUCK_SHOWN} more` : "",
    culprits.length === 0
      ? ""
      : `In the way most often: ${culprits.map(([ref, count]) => `${ref} (${count})`).join(", ")}.`,
    besideTracks(failed),
    failed.length === 0
      ? ""
      : "This measures Vesk's router, which gives up before a person does: tight, not impossible.",
  ]);
}

/** Tells what a step may draw all the same: it has others' tracks make room, which takes KiCad and minutes. */
function besideTracks(failed: Routable["failed"]): string {
  const closed = failed.filter(({ closedBy = [] }) => closedBy.length > 0);
  if (closed.length === 0) return "";
  const [whose, by] = [closed.map(({ net }) => net), closed.flatMap(({ closedBy = [] }) => closedBy)].map((nets) =>
    firstFew(unique(nets), CULPRITS_SHOWN, ", "),
  );
  return `Tried beside all tracks as they run now: those of ${by} close off ${whose}. route_step also has tracks make room, and may draw ${closed.length > 1 ? "these" : "this"}.`;
}

async function fitsText({ chat, project, input, board, look }: Call): Promise<string> {
  const { ref, near = null } = input;
  if (ref === undefined) throw new Error("fits needs ref.");
  const spots = await orNotDone(chat.hub.fits(project.projectId, board, ref, { side: input.side, near }));
  const side = input.side ?? look.side ?? "front";
  if (spots.length === 0) return `No clear spot for ${ref} on the ${side}, its copper aside.`;
  const turned = side === look.side ? "" : `, side: "${side}"`;
  const asked = { op: "place", ref, ...(side !== look.side && { side }) };
  const plan = await layoutRecord(chat.hub, project.projectId);
  const stays = look.locked
    ? `${ref} is locked, so it stays where it is until the person unlocks it in KiCad.`
    : pcbGate(plan, [asked], { mode: "direct", apply: false, unwritable: null })?.replace(/^Not done: /, "");
  return [
    `Where ${ref} fits on the ${side}, nothing written, nearest ${near ?? "what it connects to"} first:`,
    ...spots.map(({ at, rotation, netLines, fromPin, barred, covers, bare, drained }, i) => {
      const distance =
        fromPin === undefined ? `${mm(netLines, 1)} mm of net lines` : `${mm(fromPin, 1)} mm from ${near}`;
      const across = barred ? ", but behind an antenna’s feed or a switch node, which no other line may cross" : "";
      const on = covers ? ", on a printed text or logo" : "";
      const open = bare ? ", among bare copper: the board leaves its solder mask open there" : "";
      const hole = drained ? ", with a pad over a via’s hole, into which the solder runs" : "";
      return `${i + 1}. at ${place(at, 2)}, turned ${rotation}: ${distance}${across}${on}${open}${hole}`;
    }),
    stays ??
      `To put it there: pcb_edit place {ref: "${ref}", at, rotation${turned}, tracks: "remove"}, which clears the copper that serves it.`,
  ].join("\n");
}

// From the chat's history

async function changesText({ chat, input, board }: Call): Promise<string | CallToolResult> {
  const changes = await chat.hub.designChanges(chat.threadId, input.since);
  if ("error" in changes) return fail(changes.error);
  const since = `v${changes.from.slice(0, 7)}`;
  if (changes.board?.length === 0 && changes.sheets.length === 0) return `Nothing has changed since ${since}.`;
  return lines([
    `Since ${since}:`,
    changes.board === null
      ? `${board.file} could not be compared.`
      : changes.board.length === 0
        ? ""
        : `## ${board.file}\n${changeRows(changes.board)}`,
    ...changes.sheets.map(
      ({ file, changes, gone }) =>
        `## ${file}\n${changes?.length === 0 ? "New, with nothing on it yet." : changes ? changeRows(changes) : gone ? "Deleted." : "Changed, but could not be compared."}`,
    ),
  ]);
}

function changeRows(changes: readonly DesignChange[]): string {
  const rows = changes.map((change) => {
    const {
      ref,
      label,
      net,
      box,
      at = box && centreOf(box),
    } = change.type === "removed" ? change.before : change.after;
    return [
      change.type,
      ref && !label.startsWith(ref) ? `${ref} (${label})` : label,
      net ?? "—",
      at ? place(at, 2) : "—",
      change.type === "changed" ? change.detail : "",
    ];
  });
  return capped(["What", "Item", "Net", "At", "How"], rows, "a later version with since");
}
