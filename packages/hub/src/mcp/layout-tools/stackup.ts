// The board's layers as an agent reads them, and the lines whose widths the calculator is to find.

import { readStackup } from "@gavrovesk/kicad/stackup";
import type { ImpedanceInput } from "@gavrovesk/protocol/impedance";
import { numberOrNull } from "@gavrovesk/protocol/json";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { type BoardStackup, calcLayers } from "@gavrovesk/protocol/stackup";
import { bracketed, capitalize, joined, listed, plural } from "@gavrovesk/protocol/text";
import { nominalThickness, presetOf } from "../../fab/matching.js";
import { type Fab, impedanceFab } from "../../fab/registry.js";
import { defaultFabTemplate, templateStackup, templatesOf } from "../../fab/stackups.js";
import type { ProposedClass } from "../../layout/classify.js";
import { clearanceOf, fabOfFacts, type LayoutFacts, rowClearance } from "../../layout/context.js";
import { listCell, n } from "../../layout/markdown.js";
import type { ClassRow, LayerPlan, LayoutRecord } from "../../layout/model.js";
import {
  boardStack,
  defaultRoles,
  density,
  isCoplanar,
  type LayerUse,
  layerUse,
  outlineArea,
  pourGap,
  recommendLayers,
} from "../../layout/stack.js";
import type { Study } from "../../layout/walk/thread.js";
import { table } from "../design.js";

export interface ControlledGeometry {
  /** Of the stackup that they are solved on. */
  label: string;
  /** Each twice, without ground beside it and with, while nothing tells which it will be. */
  lines: { id: string; ohms: number; pair: boolean; input: ImpedanceInput }[];
  /**
   * True while neither the layer plan nor copper on F.Cu settles whether ground lies beside the
   * lines. `geometryLines` then adds the sentence on which of the two rows to take.
   */
  isOpen: boolean;
}

/**
 * Recorded and proposed rows go through the same code. `lineOf` tests for `pair` before reading
 * it, because not every row has that field.
 */
type Row = ProposedClass | ClassRow;
/**
 * `label` is for the reader and may carry a remark; `stackup` is what the calculator gets, either
 * a template's name or the layers written out.
 */
type StackupChoice = { label: string; stackup: ImpedanceInput["stackup"] };

/** A pair's gap in mm where neither its row nor its KiCad class has one. */
const USUAL_GAP = 0.2;

/**
 * Answers with finished lines and with input that is still to be solved: the widths are found
 * later by `geometryLines` in views.ts, through the hub's calculator. Without a board there is no
 * answer; without a controlled class or a usable stackup the lines come with `geometry` null.
 */
export const layers: Study<[], { lines: string[]; geometry: ControlledGeometry | null } | null> = (
  facts,
  layout,
  proposal,
) => {
  const { board } = facts;
  if (!board) return null;
  // One recorded class row is enough to turn to the plan entirely; the proposal is used while
  // there is none, and the two aren't mixed.
  const rows: readonly Row[] = layout.classes.length > 0 ? layout.classes : proposal;
  const fab = fabOfFacts(facts);
  const { copper, thickness } = boardStack(board);
  const stackup = readStackup(board);
  const pads = density(board);
  const advice = recommendLayers(pads, rows, fab, facts.netlist);
  const use = layerUse(board);
  const area = outlineArea(board);

  // Roles are given for the recommended number of layers, which may differ from what the board has
  // now.
  const roles = defaultRoles(advice.count, use).map(
    ({ layer, role, direction }) => `${layer} ${role}${bracketed(direction)}`,
  );
  const lines = [
    "",
    "## Vesk's reading of the board",
    `${copper} copper layers${thickness === null ? "" : `, ${thickness} mm`}; stackup ${stackupText(stackup, fab)}${listed("; the file leaves values off ", stackup.missing)}.`,
    `Density: ${n(pads.perCm2)} pads per cm² (${plural(pads.pads, "pad")}${pads.areaCm2 ? `, ${pads.areaCm2} cm²` : ""})${listed("; fine pitch: ", pads.finePitch)}.`,
    `Recommended: ${advice.count} layers. ${advice.reasons.map(capitalize).join(". ")}.`,
    table(
      ["Layer", "Fill by net (share of the board)", "Tracks"],
      use.map((layer) => layerRow(layer, area)),
    ),
    `Roles by count (design): ${roles.join(", ")}.`,
  ];

  // Only RF and differential rows with a target are solved for. `lineOf` relies on this filter
  // when it asserts that the target is there.
  const controlled = rows.filter(({ kind, target }) => (kind === "rf" || kind === "diff") && target);
  // Whoever has drawn copper has settled how many layers there are.
  const isDrawn = use.some(({ fills, tracks }) => fills.size > 0 || tracks > 0);
  // On a board of 2 layers with 4 recommended, the expected count is 2 once there is a fill or
  // track, and 4 while it is bare.
  const count = isDrawn ? copper : advice.count;
  // False without controlled rows and null where no stackup fits; the next line treats both alike
  // and keeps the text.
  const choice = controlled.length > 0 && geometryStackup(stackup, fab, layout.layers, count);
  if (!choice) return { lines, geometry: null };
  const coplanar = isCoplanar("F.Cu", use, area, isGround, layout.layers);
  // A net planned for F.Cu settles the question even if it isn't ground. The lines are then solved
  // once, in the way `coplanar` says.
  const isPlanned = layout.layers?.roles.some(({ layer, net }) => layer === "F.Cu" && net);
  const isOpen = !coplanar && !isPlanned && !use.some(({ layer, fills }) => layer === "F.Cu" && fills.size > 0);
  // While the question is open each row is solved twice, first without ground beside it and then
  // with: two controlled rows give four lines. Once it is settled, each gives one.
  const solves = controlled.flatMap((row) =>
    (isOpen ? [false, true] : [coplanar]).map((beside) => lineOf(row, facts, layout, choice, beside)),
  );
  return { lines, geometry: { label: choice.label, lines: solves, isOpen } };
};

const boardPreset = (stackup: BoardStackup, fab: Fab) => presetOf(stackup, templatesOf(fab));

/**
 * A file without a stackup is told apart from one whose stackup matches no template, and the
 * latter from a fab that has no templates to match.
 */
function stackupText(stackup: BoardStackup, fab: Fab): string {
  if (stackup.source === "none") return "none in the file (the KiCad default)";
  const preset = boardPreset(stackup, fab);
  if (preset) return `${preset.name}${bracketed(preset.notes.join("; "))}`;
  return fab.stackups ? "matches none of the fab’s templates" : "the board’s own (the fab publishes no stackups)";
}

function layerRow({ layer, fills, tracks }: LayerUse, area: number | null): string[] {
  // The spread makes an array of its own, so sorting leaves the fills as they were. The four
  // largest are shown as a share of the board: 1200 mm² on 3000 mm² is 40%. Without a known area
  // the figure is in mm².
  const largest = [...fills]
    .sort(([, a], [, b]) => b - a)
    .slice(0, 4)
    .map(([net, fill]) => `${net} ${area ? `${Math.round((fill / area) * 100)}%` : `${Math.round(fill)} mm²`}`);
  return [layer, listCell(largest), tracks > 0 ? `${Math.round(tracks)} mm` : "—"];
}

/** What controlled lines are solved on: the board as it is planned, which need not be the board as it is. */
export function geometryStackup(
  stackup: BoardStackup,
  fab: Fab,
  plan: Pick<LayerPlan, "count" | "template"> | null,
  expected: number,
): StackupChoice | null {
  const named = (template: string, label = template) => ({ label, stackup: { template } });
  // A planned template comes before everything else, even when the board isn't made that way yet;
  // the label says so, since the widths will then not suit the board as it stands.
  if (plan?.template) {
    const isMade = boardPreset(stackup, fab)?.name === plan.template;
    return named(
      plan.template,
      isMade ? plan.template : `${plan.template} (as planned, which the board’s stackup is not)`,
    );
  }
  // The board's own stackup counts where there is no plan or the plan has the same number of
  // layers. Its layers are preferred; if they can't be turned into the calculator's form, a
  // matching preset goes by name.
  if (!plan || plan.count === stackup.copper) {
    const layers = calcLayers(stackup);
    if (layers) return { label: "the board’s stackup", stackup: { layers } };
    const preset = boardPreset(stackup, fab);
    if (preset) return named(preset.name);
  }
  const thickness = nominalThickness(stackup);
  // Reached when neither a planned template nor the board's own stackup can be used. The planned
  // count is asked for first, then the expected one, and a template of 2 layers is the last
  // resort, all at the board's nominal thickness.
  const usual = defaultFabTemplate(fab, plan?.count ?? expected, thickness) ?? defaultFabTemplate(fab, 2, thickness);
  if (!usual) return null;
  // Widths for more layers than the board has are no widths for the board.
  const other = usual.layers !== stackup.copper && `for ${usual.layers} layers, where the board has ${stackup.copper}`;
  const label = `${usual.name}${bracketed(joined([other, !fab.stackups && "Vesk’s default; the fab publishes no stackups"], "; "))}`;
  // A template in this list can be passed by name. For any other the layers are written out, and
  // if that fails there is nothing to solve on.
  if (templatesOf().includes(usual)) return named(usual.name, label);
  const layers = calcLayers(templateStackup(usual)!);
  return layers ? { label, stackup: { layers } } : null;
}

/**
 * Builds the question for one width. The assertions on the target and the board hold because
 * `layers` has returned without a board and filtered out rows without a target.
 */
function lineOf(row: Row, facts: LayoutFacts, layout: LayoutRecord, { stackup }: StackupChoice, coplanar: boolean) {
  const kicad = facts.classes.find(({ name }) => name === row.kicad);
  const pair = row.kind === "diff";
  const { ohms } = row.target!;
  const fab = impedanceFab(fabOfFacts(facts), "template" in stackup ? stackup.template : undefined);
  // A pair beside ground becomes "diff-cpwg", a single line without it "microstrip". The gap is
  // the row's own, else that of its KiCad class, else 0.2 mm. `s` is set for pairs and `g` for
  // coplanar lines alone, and `geometryLines` reads their absence as "not part of this structure".
  const input: ImpedanceInput = {
    structure: `${pair ? "diff-" : ""}${coplanar ? "cpwg" : "microstrip"}`,
    stackup,
    layer: "F.Cu",
    ...(pair && { s: ("pair" in row ? row.pair?.gap : null) ?? numberOrNull(kicad?.diff_pair_gap) ?? USUAL_GAP }),
    ...(coplanar && {
      g: pourGap(facts.board!, "F.Cu", isGround, clearanceOf(facts, layout), rowClearance(row, facts, layout)),
    }),
    solve: { for: "w", target: ohms },
    ...(fab && { fab }),
  };
  return { id: row.id, ohms, pair, input };
}
