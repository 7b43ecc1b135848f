// Tells which lines with an impedance to keep an edit took the ground from. Their own copper is as it was, so that no
// step of theirs is judged again, and KiCad's DRC knows nothing of impedances.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { obstacles, placesOn } from "@gavrovesk/kicad/route";
import { grow } from "@gavrovesk/protocol/box";
import type { MaskCoat } from "@gavrovesk/protocol/impedance";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { sum, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { firstFew } from "@gavrovesk/protocol/text";
import type { LineReport } from "@gavrovesk/protocol/wire/impedance";
import { controlledLines } from "../../impedance/lines.js";
import { normalOf, sidesOf } from "../../impedance/samples.js";
import { LEAST, misses } from "../../impedance/stretches.js";
import { type TracedLine, traceLines } from "../../impedance/trace.js";
import { impedanceOf } from "../../layout/checks/routing/lines.js";
import { planesOf } from "../../layout/checks/routing/planes.js";
import { copperByNet } from "../../layout/checks/survey.js";
import { targetText } from "../../layout/checks/words.js";
import type { LayoutRecord } from "../../layout/model.js";

/** How far off a track may run that has cut the ground beside a line off from the rest, in mm. */
const BESIDE = 4;
/** How closely ground is looked for along a line, in mm. */
const LOOK = 0.5;

/** `nets` are those that the edit works on. */
export function baredLines(
  before: BoardFile,
  after: BoardFile,
  { classes }: Pick<LayoutRecord, "classes">,
  nets: ReadonlySet<string>,
  mask?: MaskCoat,
): string[] {
  // To follow a line along its copper takes long.
  const lines = controlledLines(classes).flatMap((line) => line.nets.filter((net) => losesGround(before, after, net)));
  if (lines.length === 0) return [];
  const [had, has] = [before, after].map((board) => traceLines(board, classes, { nets: lines }).lines) as [
    TracedLine[],
    TracedLine[],
  ];
  const heldBefore = new Map(had.map(({ report }) => [report.line.label, held(report)]));
  return has.flatMap(({ report }) => {
    const { line } = report;
    const lost = (heldBefore.get(line.label) ?? 0) - held(report);
    if (lost < LEAST) return [];
    const [was, is] = [before, after].map((board) => impedanceOf(board, line, mask));
    if (!was || !is || was.some((ohms) => misses(ohms, line)) || !is.some((ohms) => misses(ohms, line))) return [];
    const [from, to] = [was, is].map((ohms) => unique(ohms.map((each) => each.toFixed(1))).join("–"));
    const beside = besideOf(after, report, nets);
    const why = beside.length > 0 ? `, with ${firstFew(beside, 3, ", ")} beside it` : "";
    return `Impedance ${line.label}: ${from}→${to} Ω (${targetText(line.target!)}), as ground along it is gone${why}`;
  });
}

/** Whether ground is gone somewhere that was as near to a net's tracks as these are wide. */
function losesGround(before: BoardFile, after: BoardFile, net: string): boolean {
  const [was, is] = [before, after].map((board) => planesOf(board, isGround));
  return (copperByNet(after).get(net) ?? []).some(({ kind, points, width, layers: [layer] }) => {
    const ends: [Point, Point] = [points[0]!, points.at(-1)!];
    const [had, has] = [was!(layer!), is!(layer!)];
    if (kind === "via" || !had || distance(...ends) === 0) return false;
    const [u, v] = normalOf(ends);
    return [1.5 * width, -1.5 * width].some((aside) =>
      placesOn(
        ends.map(([x, y]): Point => [x + u * aside, y + v * aside]),
        LOOK,
      ).some((at) => had.holds(at) && !has?.holds(at)),
    );
  });
}

/** How much of a line has ground as near as the line is wide, each side by itself, in mm. */
const held = ({ sections }: LineReport): number =>
  sum(sections.map((section) => section.length * sidesOf(section).filter((gap) => gap <= section.w).length));

/** Those of some nets whose copper stands beside a line on its own layer. */
function besideOf(board: BoardFile, { line, sections }: LineReport, nets: ReadonlySet<string>): string[] {
  const near = sections.flatMap(({ layer, from, to }) =>
    obstacles(board)
      .near(grow(boxOf([from, to]), BESIDE), layer)
      .flatMap(({ net }) => net ?? []),
  );
  return unique(near).filter((net) => nets.has(net) && !isGround(net) && !line.nets.includes(net));
}
