// Whether the panel that KiKit wrote is the one that was asked for. Everything is measured on the panel's file.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { type CstList, child, firstOf } from "@gavrovesk/kicad/cst";
import { boardOutline, boxOf } from "@gavrovesk/kicad/geometry";
import { numberOf } from "@gavrovesk/kicad/util";
import { centreOf } from "@gavrovesk/protocol/box";
import { distance } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { plural } from "@gavrovesk/protocol/text";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { PanelSettings, PanelSummary } from "@gavrovesk/protocol/wire/panel";
import { type Fab, tierLabel } from "../fab/registry.js";
import { fewOf, firstOf as listOf } from "../fab/rules.js";
import { bitesByTab, isKikitFeature, type PanelCopy, panelCopies } from "./copies.js";
import { DEEPEST } from "./facts.js";
import { Findings, figure, mm } from "./findings.js";
import { vCutLines } from "./vcuts.js";

/**
 * There is no entry for "none", so the summary has to test for that type before it looks a name up
 * here.
 */
const RAILS = { "top-bottom": "top and bottom", "left-right": "left and right", frame: "frame" };

/** `refs` are the references of the board's own footprints. */
export function verifyPanel(
  panel: BoardFile,
  refs: readonly string[],
  settings: PanelSettings,
  fab: Fab,
): { summary: PanelSummary; findings: FabFinding[] } {
  const out = new Findings(fab, "built");
  const footprints = panel.footprints();
  const named = (start: string) => footprints.filter(({ reference }) => reference.startsWith(start));
  // Bites come grouped in rows, one array for each, while holes and marks are flat lists. The
  // marks are those on the top only; bottom ones are counted in the summary and checked nowhere.
  const [bites, holes, marks] = [bitesByTab(footprints), named("KiKit_TO_"), named("KiKit_FID_T_")];
  // A panel with no outline box measures 0 × 0 mm, so the checks after this still run.
  const box = boardOutline(panel, footprints).box ?? { x1: 0, y1: 0, x2: 0, y2: 0 };
  const [bite, hole, mark] = [measured(bites.flat(), "drill"), measured(holes, "drill"), measured(marks, "size")];
  const { rails, cuts } = settings;
  // Building the summary also adds findings: checkCopies fills `out` and answers the number of
  // boards. checkCuts and checkSize read the finished summary, so they have to come after it.
  const summary: PanelSummary = {
    boards: checkCopies(out, footprints, refs, settings),
    width: round3(box.x2 - box.x1),
    height: round3(box.y2 - box.y1),
    rails: rails.type === "none" ? "none" : `${RAILS[rails.type]}, ${mm(rails.width)}`,
    tabs: countTabs(bites, panelCopies(footprints).copies, settings),
    mouseBites: bites.flat().length,
    ...(bite && { biteDrill: bite.size }),
    vcuts: cuts.type === "vcut" ? vCutLines(panel).length : 0,
    fiducials: marks.length + named("KiKit_FID_B_").length,
    toolingHoles: holes.length,
    toolingDrill: hole?.size ?? null,
    fiducialCopper: mark?.size ?? null,
    fiducialOpening: mark?.opening ?? null,
    footprints: footprints.length,
  };
  checkFiducials(out, marks.length, mark, settings);
  checkTooling(out, holes.length, hole, settings);
  checkCuts(out, summary, settings);
  checkSize(out, summary, settings);
  // The difference is twice the mask margin. A 2 mm hole with a margin of 0.6 opens 3.2 mm and is
  // told of; a margin of 0.5 gives exactly 1 and passes.
  if (hole && hole.opening - hole.size > 1)
    out.add(
      "P-34",
      `Tooling mask ${mm(hole.opening)}`,
      `Tooling-hole mask openings measure ${mm(hole.opening)}.`,
      "warning",
    );
  return { summary, findings: out.all };
}

/** On a tab between two boards each has its row of bites, which follows the board's edge. */
function countTabs(
  rows: readonly FootprintInfo[][],
  copies: readonly PanelCopy[],
  { layout: { spacing }, cuts: { offset } }: PanelSettings,
): number {
  const found = rows.map((row) => {
    const box = boxOf(row.map(({ at }) => at));
    const middle = centreOf(box);
    // The copy whose centre is nearest to the row's middle counts as its board. With no copies,
    // `own` is undefined, which isOneTab has to allow for.
    const [own] = copies.toSorted((a, b) => distance(a.centre, middle) - distance(b.centre, middle));
    // The index of the coordinate that runs across the edge: a row that extends along x gets 1, so
    // its distance to other rows is taken in y.
    return { middle, own, axis: box.x2 - box.x1 > box.y2 - box.y1 ? 1 : 0 };
  });
  // An edge may lie behind the board's outermost one, but rows on the same side of two boards are as far apart as these.
  const isOneTab = ({ middle, own, axis }: (typeof found)[number], other: (typeof found)[number]) => {
    const [across, along] = [axis, 1 - axis].map((k) => Math.abs(middle[k]! - other.middle[k]!));
    // Zero where two rows face each other over straight outermost edges. With a spacing of 2 and
    // an offset of 0.25, each row sits 0.25 inside its board and the two are 2.5 apart.
    const off = across! - spacing - 2 * offset;
    // Only rows of two different, known copies may be further apart than that, by up to DEEPEST
    // for each board. Otherwise the distance has to fit within MISFIT.
    const most = own && other.own && own !== other.own ? 2 * DEEPEST : 0;
    // Rows on the same side of two boards are as far apart as the boards' centres: at 50 mm
    // between centres, 50 < 49.5 fails and they stay two tabs. The first half of the test also
    // keeps `own!` from being read where a copy is unknown.
    const isFacing = most === 0 || across! < distance(own!.centre, other.own!.centre) - MISFIT;
    return along! < MISFIT && off > -MISFIT && off < most + MISFIT && isFacing;
  };
  // A row counts unless an earlier one belongs to the same tab. Two facing rows thus make one tab,
  // and a row that faces no other, as towards a rail, makes one by itself.
  return found.filter((row, i) => !found.slice(0, i).some((other) => isOneTab(row, other))).length;
}

/** How far the middles of two such rows may be from where they are at straight edges, in mm. */
const MISFIT = 0.5;

/** KiKit puts a fiducial's on its pad, and a tooling hole's on the footprint. */
export const maskMargin = (footprint: CstList, pad: CstList): number =>
  numberOf(firstOf(pad, "solder_mask_margin") ?? firstOf(footprint, "solder_mask_margin"));

type Measured = ReturnType<typeof measured>;

/**
 * One feature stands for its whole kind: the last that has a pad. Null means that there is none,
 * and the callers then compare no sizes.
 */
function measured(features: readonly FootprintInfo[], what: "drill" | "size") {
  const node = features.findLast(({ pads }) => pads.length > 0)?.node;
  if (!node) return null;
  const pad = child(node, "pad")!;
  const size = numberOf(firstOf(pad, what));
  // The margin applies on both sides: 1 mm of copper with a margin of 0.5 opens 2 mm.
  return { size, opening: round3(size + 2 * maskMargin(node, pad)) };
}

/** Answers how many there are. */
function checkCopies(
  out: Findings,
  footprints: readonly FootprintInfo[],
  refs: readonly string[],
  { layout }: PanelSettings,
): number {
  const wanted = layout.rows * layout.cols;
  // The copies of a board without nets can't be told apart; the outline shows them.
  if (!footprints.some(({ pads }) => pads.some(({ net }) => net))) return wanted;
  const { copies, copyOf } = panelCopies(footprints);
  if (copies.length !== wanted)
    out.add(
      "F-copies",
      `Copies ${copies.length} · settings ${wanted}`,
      `The panel holds ${plural(copies.length, "copy", "copies")} of the board; the layout asks for ${wanted}.`,
    );

  // Keys join copy and reference, as in "2 R1", so the same part is looked up in each copy
  // separately. A footprint without a copy gets "undefined R1", which matches no copy's index.
  const present = new Set([...copyOf].map(([{ reference }, copy]) => `${copy?.index} ${reference}`));
  // Blank references can't be looked up, and KiKit's own features are no parts of the board. As
  // this is a set, parts that share a reference count as one.
  const own = new Set(refs.filter((reference) => reference !== "" && !isKikitFeature({ reference })));
  // Grouped by part, not by copy, so that a part missing from several boards is told once: "R1
  // (boards 2, 3)".
  const missing = new Map<string, number[]>();
  for (const { index } of copies)
    for (const ref of own) if (!present.has(`${index} ${ref}`)) missing.set(ref, [...(missing.get(ref) ?? []), index]);
  const parts = [...missing].map(
    ([ref, from]) => `${ref} (${from.length > 1 ? "boards" : "board"} ${from.join(", ")})`,
  );
  if (parts.length > 0)
    out.add(
      "F-copies",
      `Missing from copies: ${fewOf([...missing.keys()])}`,
      `Parts missing from copies: ${listOf(parts, 8)}. Parts past the outline need a larger source tolerance.`,
    );
  return copies.length;
}

/**
 * A count of 0 in the settings skips both checks. Otherwise number and size are judged separately,
 * and a panel can get a finding for each.
 */
function checkFiducials(out: Findings, found: number, mark: Measured, { fiducials }: PanelSettings): void {
  const { count, copper, opening } = fiducials;
  if (count === 0) return;
  if (found !== count)
    out.add(
      "F-features",
      `Top fiducials ${found} · settings ${count}`,
      `${found} fiducials on the top; the settings ask for ${count}.`,
    );
  // The larger of the two deviations decides: copper of 1.02 where 1 was asked for is told of even
  // if the opening fits exactly.
  if (mark && Math.max(Math.abs(mark.size - copper), Math.abs(mark.opening - opening)) > 0.01)
    out.add(
      "F-features",
      `Fiducials ${figure(mark.size)}/${figure(mark.opening)} · settings ${figure(copper)}/${figure(opening)}`,
      `Fiducials measure ${mm(mark.size)} copper with a ${mm(mark.opening)} opening; the settings ask for ${mm(copper)} and ${mm(opening)}.`,
    );
}

function checkTooling(
  out: Findings,
  found: number,
  hole: Measured,
  { tooling: { count, diameter } }: PanelSettings,
): void {
  if (count === 0) return;
  if (found !== count)
    out.add(
      "F-features",
      `Tooling holes ${found} · settings ${count}`,
      `${found} tooling holes; the settings ask for ${count}.`,
    );
  // `hole` is null where no tooling hole has a pad; the count above is then the only thing
  // checked.
  if (hole && Math.abs(hole.size - diameter) > 0.005)
    out.add(
      "F-features",
      `Tooling drill ${figure(hole.size)} · settings ${figure(diameter)}`,
      `Tooling holes are drilled ${mm(hole.size)}; the settings ask for ${mm(diameter)}.`,
    );
}

function checkCuts(out: Findings, { vcuts, tabs, boards }: PanelSummary, { cuts, rails }: PanelSettings): void {
  const most = out.number("P-11", "lines");
  // `vcuts` counts the lines of both directions together, while the fab's limit is for one, hence
  // the doubling. With a limit of 5, 10 lines pass and 11 are told of.
  if (vcuts > 2 * most)
    out.add(
      "P-11",
      `V-cut lines ${vcuts} · max ${most} per direction`,
      `${vcuts} V-cut lines; ${out.fab.call} scores at most ${most} per direction.`,
      "warning",
    );
  // A lone board without rails has nothing to be attached to.
  const joined = boards > 1 || (boards === 1 && rails.type !== "none");
  // Tabs are counted from rows of bites, so a count of 0 says something only where the cuts are
  // mouse bites.
  if (cuts.type === "mousebites" && tabs === 0 && joined)
    out.add("F-tabs", "No tabs", "No mouse-bite tabs in the panel: the boards are not attached.");
}

function checkSize(out: Findings, { width, height }: PanelSummary, { assembly }: PanelSettings): void {
  const [least, most] = out.range("P-40", assembly);
  const [short, text] = [`Panel ${figure(width)}×${figure(height)}`, `The panel measures ${mm(width)} × ${mm(height)}`];
  // The shorter side is held against the minimum, for standard assembly only, and the longer side
  // against the maximum for every kind. At most one finding comes of it: with limits of 70 and
  // 500, a panel of 60 × 600 is told only that it is too small.
  if (assembly === "standard" && Math.min(width, height) < least)
    out.add(
      "P-40",
      `${short} · min ${least}×${least}`,
      `${text}; ${tierLabel(out.fab, assembly)} needs at least ${least} × ${least} mm.`,
    );
  else if (Math.max(width, height) > most)
    out.add(
      "P-40",
      `${short} · max ${most}×${most}`,
      `${text}, over ${out.fab.call}’s ${most} × ${most} mm for assembly.`,
      "warning",
    );
}
