// The sections that show, below what the plan records, what the design itself tells. That half is written in the walk's
// thread (readings.ts), and is left out when there is no design.

import { PHASE_LABEL } from "@gavrovesk/protocol/layout";
import { labelled, messageOf } from "@gavrovesk/protocol/text";
import type { Hub } from "../../hub.js";
import { fixedCell, listCell, n, passiveRows, ROLE_HEAD, roleRows } from "../../layout/markdown.js";
import { type LayoutRecord, regionName } from "../../layout/model.js";
import { mm } from "../board-tools/tables.js";
import { table } from "../design.js";
import { linesOf, outlineSize, tableOf, type View, view } from "./format.js";
import type * as readings from "./readings.js";
import type { ControlledGeometry } from "./stackup.js";

/** Whose design is shown, and from which folder. */
export interface Viewing {
  hub: Hub;
  projectId: string;
  /**
   * Handed to the survey as it is, undefined included.
   */
  root: string | undefined;
}

/**
 * The module is imported above for its types alone. The survey gets its address and the name of an
 * export, so the names in readings.ts are what `read` may ask for.
 */
const READINGS = import.meta.resolve("./readings.js");

/**
 * Puts one question to the design and ties the type of the answer to the question's name. Null
 * means either that the survey failed or that the reading itself had nothing to answer, and
 * callers don't tell the two apart. `args` are what the reading takes after the proposal, such as
 * the reference for "part".
 */
async function read<Name extends keyof typeof readings>(
  name: Name,
  layout: LayoutRecord,
  { hub, projectId, root }: Viewing,
  ...args: string[]
): Promise<ReturnType<(typeof readings)[Name]> | null> {
  // It fails in a folder without a design.
  const survey = await hub
    .walk()
    .survey(projectId, root)
    .catch(() => null);
  if (!survey) return null;
  // Not covered by the catch above: an error while the question is answered reaches the caller
  // instead of passing for a folder without a design.
  return survey.ask<string[], ReturnType<(typeof readings)[Name]>>(READINGS, { name }, layout, args);
}

export async function blocksView(layout: LayoutRecord, viewing: Viewing): Promise<View> {
  // Blocks come from the design alone, so a sentence stands in when it can't be read; the other
  // sections still have the plan's own entries to show.
  const lines = (await read("blocks", layout, viewing)) ?? [
    "The schematic could not be read, so there are no blocks yet.",
  ];
  return view(["# Blocks", ...lines], 'layout_get {section: "blocks"}');
}

export async function layersView(layout: LayoutRecord, viewing: Viewing): Promise<View> {
  const { layers: plan } = layout;
  // Carries both the lines and the input for the controlled widths. On null the section shrinks to
  // the plan, and the pcb_edit hint goes too.
  const board = await read("layers", layout, viewing);
  const lines = [
    "# Layers",
    plan
      ? `Layer plan: ${plan.count} layers${labelled(", ", plan.template)}: ${plan.reason}`
      : "No layer plan yet (layout_edit layers {count, template, roles, reason}).",
    tableOf(ROLE_HEAD, roleRows(layout)),
    ...(board?.lines ?? []),
    ...(board?.geometry ? await geometryLines(board.geometry, viewing.hub) : []),
    board &&
      'pcb_edit stackup {count, template?, onRemoved?: {move: "<layer>"} | "delete"} writes a count and stackup.',
  ];
  return view(lines, "layout_get {id}", "layers");
}

/** Has the calculator find each controlled class's width. */
async function geometryLines({ label, lines, isOpen }: ControlledGeometry, hub: Hub): Promise<string[]> {
  const rows: string[][] = [];
  // A set, because several classes on one stackup can raise the same note, which is then printed
  // once.
  const notes = new Set<string>();
  for (const { id, ohms, pair, input } of lines) {
    const { structure, s, g } = input;
    // The try sits inside the loop so that a class that can't be solved gets a row with the
    // reason, and the rest are still worked out. It also covers a calculator that can't be had at
    // all: each row then says so.
    try {
      const { synthesis, model, z0, zdiff, flags } = await (await hub.impedance()).calc(input);
      // Compared with undefined rather than tested for truth, so a gap of 0 would still be
      // printed. A pair with a gap of 0.2 and no ground beside it reads "W …, S 0.2".
      const gaps = `${s === undefined ? "" : `, S ${s}`}${g === undefined ? "" : `, G ${g}`}`;
      const geometry = `W ${mm(synthesis?.value ?? model.w, 4)}${gaps}`;
      // The differential impedance is shown where the result has one, else the single-ended one.
      // It stands next to the target so that a width that misses it can be seen.
      rows.push([id, `${ohms} Ω${pair ? " diff" : ""}`, structure, geometry, `${(zdiff ?? z0 ?? 0).toFixed(1)} Ω`]);
      // Of the calculator's flags just this one is passed on; the others are dropped here.
      for (const { code, text } of flags) if (code === "er-assumed") notes.add(`Note: ${text}.`);
    } catch (error) {
      rows.push([id, `${ohms} Ω`, structure, "—", `not solved: ${messageOf(error)}`]);
    }
  }
  return [
    "",
    `## Controlled geometry on ${label} (F.Cu, the fab’s mask; record it on the class row with layout_edit class {width, clearance, pair})`,
    table(["Class", "Target", "Structure", "Geometry", "Solved"], rows),
    ...(isOpen
      ? [
          "Ground beside a line makes it narrower: take the cpwg rows where ground will be poured on F.Cu, the others where it won’t.",
        ]
      : []),
    // As the class's own clearance it would also hold between the chip's pads, which often lie closer.
    ...(lines.some(({ input }) => input.g !== undefined)
      ? [
          "G is the distance to the ground poured beside the line. The pour’s own clearance keeps it: the class’s may be smaller.",
        ]
      : []),
    ...notes,
  ];
}

export async function edgesView(layout: LayoutRecord, viewing: Viewing): Promise<View> {
  const { outline, edges } = layout;
  // An item deliberately kept off the edges has `edge` null, which is shown as "none".
  const rows = edges.map((item) => {
    const { id, kind, edge, along, inset, reason } = item;
    return [id, kind, edge ?? "none", n(along), n(inset), fixedCell(item), reason];
  });
  const lines = [
    "# Outline and edges",
    outline
      ? `Outline plan: ${outlineSize(outline)}${outline.radius ? `, corners ${outline.radius} mm` : ""}: ${outline.reason}`
      : "No outline plan yet (layout_edit outline).",
    tableOf(["Item", "Kind", "Edge", "Along", "Inset", "Fixed", "Reason"], rows) ??
      "No edge items yet (layout_edit edge {id: ref, kind, edge, along?, inset?, reason}).",
    ...((await read("edges", layout, viewing)) ?? []),
  ];
  return view(lines, 'layout_get {id: "<ref>"}', "outline", "edge");
}

/** The plan with its regions' blocks as the design calls them now. */
export async function planNow(layout: LayoutRecord, viewing: Viewing): Promise<LayoutRecord> {
  // Without recorded regions there is nothing to rename, so the design isn't asked. If it can't be
  // read, the layout comes back unchanged; otherwise the new regions go into a copy and the
  // caller's record keeps its own.
  const regions = layout.regions.length > 0 ? await read("regions", layout, viewing) : null;
  return regions ? { ...layout, regions } : layout;
}

export async function anchorsView(layout: LayoutRecord, viewing: Viewing): Promise<View> {
  // Uses the blocks' present names, while the anchors below are shown as recorded.
  const regions = (await planNow(layout, viewing)).regions.map((region) => {
    const { id, blocks, groups, box, reason } = region;
    return [id, regionName(region), listCell(blocks), listCell(groups), listCell(box), reason];
  });
  const anchors = layout.anchors.map(({ ref, region, position, rotation, side, reason }) => [
    ref,
    n(region),
    listCell(position),
    n(rotation),
    side,
    reason,
  ]);
  // The regions table has no sentence to replace it when empty, since the reading that follows
  // says what could be proposed; the anchors table has one that tells how to record the first.
  const lines = [
    `# ${PHASE_LABEL.anchors}`,
    tableOf(["Region", "Name", "Blocks", "Groups", "Box", "Reason"], regions),
    tableOf(["Anchor", "Region", "Position", "Rotation", "Side", "Reason"], anchors) ??
      "No anchors yet (layout_edit anchor {ref, region?, at?, rotation?, side?, reason}).",
    ...((await read("anchors", layout, viewing)) ?? []),
  ];
  return view(lines, "layout_get {id}", "region", "anchor");
}

export async function placementView(layout: LayoutRecord, viewing: Viewing): Promise<View> {
  // What is recorded here are exceptions to the roles read from the netlist, so an empty table is
  // no gap: the reading below gives the roles themselves.
  const lines = [
    `# ${PHASE_LABEL.placement}`,
    tableOf(["Part", "Role", "Anchor", "Reason"], passiveRows(layout)) ??
      "No role or anchor overrides recorded (layout_edit passive {ref, role?, anchor?, reason}).",
    ...((await read("placement", layout, viewing)) ?? []),
  ];
  return view(lines, "layout_get {id}", "passive");
}

/** A part of which the plan records nothing; null where the design has none of that name. */
export async function partView(layout: LayoutRecord, viewing: Viewing, ref: string): Promise<string | null> {
  const lines = await read("part", layout, viewing, ref);
  // Null passes through untouched, so the caller can tell an unknown part from text. It also
  // stands for a design that couldn't be read.
  return lines && linesOf(lines);
}
