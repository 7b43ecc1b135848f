// What the layout plan records, as an agent reads it: in brief, one item, or a section that needs nothing of the board.

import type { Author } from "@gavrovesk/protocol/events";
import { decisionAgreed } from "@gavrovesk/protocol/layout";
import type { LayoutStatus, ProposedClass } from "@gavrovesk/protocol/layout/status";
import { bracketed, firstFew, joined, labelled, listed, plural } from "@gavrovesk/protocol/text";
import type { LayoutReading } from "@gavrovesk/protocol/wire/layout";
import {
  CLASS_HEAD,
  classRow,
  GROUP_HEAD,
  groupRows,
  n,
  netsCell,
  pairsOf,
  targetText,
} from "../../layout/markdown.js";
import type { LayerPlan, LayoutDecision, LayoutEntry, LayoutRecord } from "../../layout/model.js";
import { table } from "../design.js";
import { checksInBrief } from "./checks.js";
import { outlineSize, tableOf, type View, view } from "./format.js";

/**
 * Gives counts and the sections to ask for, not the entries themselves. An unreadable layout.json
 * is reported near the top, before the counts, because writes are held back until it is restored.
 */
export function overview(project: string, reading: LayoutReading): string {
  const { layout, status, invalid } = reading;
  const lines = [
    `# Layout: ${project}, rev ${layout.rev}`,
    `Board: ${status.board ?? "none"}${bracketed(labelled("KiCad ", status.kicad))}${status.writable ? "" : unwritable(Number(status.kicad))}`,
    invalid && `layout.json can't be read: ${invalid.error}. Writes wait until the person restores it.`,
    "## Recorded",
    ...recorded(reading).map((line) => `- ${line}.`),
    "## Checks",
    ...checksInBrief(status),
    "Sections: blocks, classes, groups, layers, edges, anchors, placement, routing, decisions, checks; id: one item (LD-n, RS-n, a class, a reference). layout_check {group} runs one group in full.",
  ];
  return view(lines, "layout_get {section}").text;
}

/**
 * Used when the status says that the board can't be written. A major below 9 is called older and
 * anything else newer: 8 gives the first wording, 11 the second.
 */
const unwritable = (major: number) =>
  `. Its format is ${major < 9 ? "older than KiCad 9’s" : "newer than KiCad 10’s"}: pcb_edit writes KiCad 9 and 10 boards; KiCad’s own checks work.`;

/**
 * Each string comes without a full stop, since `overview` puts the dash before it and the stop
 * behind it.
 */
function recorded({ layout, status: { proposal, summary } }: LayoutReading): string[] {
  const { classes, layers, outline, edges, regions, anchors, passives, steps } = layout;
  // Counts proposed rows that the plan doesn't cover yet, by the same test that `classesView` uses
  // to name them, so the brief and the section agree.
  const more = notTaken(layout, proposal.classes).length;
  const proposed = more > 0 ? `; Vesk proposes ${plural(more, "more row")} (section classes)` : "";
  const fixed = edges.filter((edge) => edge.fixed).length;
  // The number done comes from the status summary and the total from the plan's own steps: 2 done
  // among 5 steps reads "2 of 5 steps done". It is used only when there are steps.
  const progress = `${summary.steps.done} of ${plural(steps.length, "step")} done`;
  // Superseded decisions are left out of this count; `decisionsView` still lists them.
  const { agreed, notes, waivers } = sorted(layout);
  return [
    `Net classes: ${plural(classes.length, "row")}; ${plural(proposal.unclassified.length, "net")} in none${proposed}`,
    `Layers: ${layers ? layersText(layers) : "no layer plan"}`,
    `Outline and edges: ${outline ? outlineSize(outline) : "no outline plan"}; ${plural(edges.length, "edge item")}${bracketed(fixed > 0 && `${fixed} fixed`)}`,
    `Floorplan: ${plural(regions.length, "region")}, ${plural(anchors.length, "anchor")}; ${plural(passives.length, "part role")} recorded`,
    `Routing: ${steps.length === 0 ? "no steps recorded" : joined([progress, summary.active && `${summary.active} active`], "; ")}`,
    `Decisions: ${agreed.length} agreed with the person; ${plural(notes.length, "note")} from chats; ${plural(waivers.length, "waiver")} (section decisions)`,
  ];
}

/** A proposed row follows KiCad's classes, so it may be called otherwise once the plan's are written there. */
function notTaken({ classes }: LayoutRecord, proposed: readonly ProposedClass[]): ProposedClass[] {
  // Nets of all recorded rows together, because a proposed row may have been split over several of
  // them.
  const recorded = new Set(classes.flatMap(({ nets }) => nets));
  // A proposal counts as taken if a row has its id, or if each of its nets is in some recorded
  // row. One with nets A and B is gone once A sits in one row and B in another, but stays while B
  // is in none. One without nets counts as taken too, since `every` holds on an empty list.
  return proposed.filter(
    ({ id, nets }) => !classes.some((row) => row.id === id) && !nets.every((net) => recorded.has(net)),
  );
}

function layersText({ count, template, roles }: LayerPlan): string {
  // One entry per layer role, as the layer, its role and the net it carries, with nothing said in
  // place of a net that isn't set.
  const uses = roles.map(({ layer, role, net }) => joined([layer, role, net], " "));
  return `${count} copper layers${labelled(", ", template)}${listed("; ", uses)}`;
}

export function itemView({ kind, id, item }: LayoutEntry, threadId: string): string {
  // A decision can be stored as accepted without `decisionAgreed` holding for it. Such a one is a
  // note, and is printed with status "proposed" so that the reader doesn't take it for the
  // person's agreement. The change is made on a copy; the stored item keeps its status.
  const note = kind === "decision" && item.kind === "decision" && item.status === "accepted" && !decisionAgreed(item);
  return [
    `# ${id} (${kind})`,
    "```json",
    JSON.stringify(note ? { ...item, status: "proposed" } : item, null, 2),
    "```",
    `Last changed at rev ${item.rev} by ${who(item.by, threadId)}.`,
  ].join("\n");
}

/**
 * An agent is told apart by its thread, so the same entry reads "this chat" to the one that wrote
 * it and "another chat" elsewhere. An author that is neither agent nor person is put down as
 * outside Vesk.
 */
function who(by: Author, threadId: string): string {
  if (by.kind === "agent") return by.threadId === threadId ? "this chat" : "another chat";
  return by.kind === "person" ? "the person" : "outside Vesk";
}

export function classesView(layout: LayoutRecord, { proposal, kicadClasses }: LayoutStatus): View {
  const { unclassified } = proposal;
  // Nets that KiCad keeps in its Default class are left out, so the line shows the nets that have
  // a class of their own and is dropped when there are none.
  const read = Object.entries(kicadClasses).flatMap(([net, name]) => (name === "Default" ? [] : `${net} → ${name}`));
  const rows = layout.classes.map((row) => classRow(row));
  // The tables may be cut, and nobody could take a row whose id they don't know.
  const left = notTaken(layout, proposal.classes).map(({ id }) => id);
  // Recorded rows come before the proposal. The unclassified nets are cut at 40 but counted in
  // full: 55 of them give "(55)", the first 40 names and an ellipsis.
  const lines = [
    "# Net classes",
    listed("Proposed and not taken yet: ", left) || null,
    tableOf(CLASS_HEAD, rows) ?? "No class rows yet.",
    listed("Pairs: ", pairsOf(layout), "; ") || null,
    "",
    "## Vesk's proposal",
    'Deterministic from the netlist and the Brief; layout_edit {op: "class", id, adopt: true, reason} takes a row (then change what the datasheets say otherwise).',
    table(PROPOSED_HEAD, proposal.classes.map(proposedRow)),
    unclassified.length > 0 &&
      `Unclassified (${unclassified.length}): ${unclassified.slice(0, 40).join(", ")}${unclassified.length > 40 ? " …" : ""}`,
    read.length > 0 && `KiCad reads now: ${firstFew(read, 30, "; ")}`,
  ];
  return view(lines, 'layout_get {id: "<row id>"} for one row', "class");
}

/**
 * The cells of `proposedRow` follow this order; a column added here needs its cell at the same
 * place there.
 */
const PROPOSED_HEAD = ["Row", "Kind", "KiCad", "Nets", "Current", "Width", "Target", "Confidence", "Evidence"];

/**
 * Shows the first two pieces of evidence and leaves out the rest, which keeps a row short.
 */
const proposedRow = (row: ProposedClass): string[] => [
  row.id,
  row.kind,
  row.kicad,
  netsCell(row),
  n(row.current, " A"),
  n(row.width, " mm"),
  targetText(row.target),
  row.confidence,
  row.evidence.slice(0, 2).join("; "),
];

/**
 * Where no group is recorded, `tableOf` gives nothing and the sentence takes its place, so the
 * section isn't a bare heading.
 */
export const groupsView = (layout: LayoutRecord): View =>
  view(["# Groups", tableOf(GROUP_HEAD, groupRows(layout)) ?? "No groups yet."], "layout_get {id}", "group");

/**
 * Superseded entries are set aside first, whatever their kind, so a replaced waiver is found among
 * them and not among the waivers. Standing decisions are then split by `decisionAgreed`, which
 * puts each in either `agreed` or `notes`.
 */
function sorted({ decisions }: LayoutRecord) {
  const standing = decisions.filter(({ status }) => status !== "superseded");
  return {
    agreed: standing.filter((each) => each.kind === "decision" && decisionAgreed(each)),
    notes: standing.filter((each) => each.kind === "decision" && !decisionAgreed(each)),
    waivers: standing.filter(({ kind }) => kind === "waiver"),
    superseded: decisions.filter(({ status }) => status === "superseded"),
  };
}

export function decisionsView(layout: LayoutRecord): View {
  const { agreed, notes, waivers, superseded } = sorted(layout);
  // Returns the headings together with the table, or nothing at all for an empty list, so no
  // heading stands over an empty table.
  const under = (list: readonly LayoutDecision[], ...head: string[]) => {
    const rows = list.map(({ id, phase, title, text, reason }) => [id, phase, title, text, reason]);
    return list.length > 0 ? [...head, table(["ID", "Checks", "Title", "Text", "Reason"], rows)] : [];
  };
  // Agreed decisions come before notes, and the notes carry a warning of their own so that they
  // aren't acted on as if agreed. "None yet." looks at the whole list: a plan with nothing but
  // superseded entries shows those and not that sentence.
  const lines = [
    "# Decisions and waivers",
    ...under(agreed, "## Agreed with the person"),
    ...under(
      notes,
      "## Notes from chats, not agreed",
      "What an agent did or proposed and why, at the time. They may be out of date, and the board is what counts. Mention one if it matters; don't act on one or update it unless the person asks.",
    ),
    ...under(waivers, "## Waivers"),
    ...under(superseded, "## Superseded"),
    layout.decisions.length === 0 && "None yet.",
  ];
  return view(lines, 'layout_get {id: "LD-n"}', "decision");
}
