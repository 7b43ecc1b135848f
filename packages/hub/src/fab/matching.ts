// Which of the fabs' templates a board's own stackup follows, how near it comes, and what differs. Lengths are mm.

import { round4 } from "@gavrovesk/protocol/rounding";
import type { BoardStackup } from "@gavrovesk/protocol/stackup";
import type { StackupSummary, TemplateMatch } from "@gavrovesk/protocol/wire/fab";
import type { StackupTemplate } from "@gavrovesk/tline/fab/template";
import {
  defaultTemplate,
  heldTemplates,
  nearest,
  type StackupOwner,
  type TemplateGaps,
  templateGaps,
  templatesOf,
  USUAL_THICKNESS,
} from "./stackups.js";

/** Two thicknesses are the same within this: a fab lists plies to 0.1 µm, and KiCad keeps what was typed. */
export const SAME = 0.005;
export const SAME_ER = 0.005;

/** The template whose gaps a board has. */
export interface StackupPreset {
  name: string;
  /** Its permittivities too. */
  exact: boolean;
  notes: string[];
}

export interface NearestTemplate extends TemplateGaps {
  template: StackupTemplate;
  /** How many times as high the gaps are, or as low: impedance goes by that, and a core is the thickest. */
  score: number;
  differences: string[];
}

/** Null when it lists no copper. */
export function fabStackup({ plies, gaps, finish, impedance }: BoardStackup): StackupSummary | null {
  const copper = plies.filter(({ kind }) => kind === "copper").map(({ thickness }) => round4(thickness));
  if (copper.length === 0) return null;
  return { gaps: gaps.map(({ thickness, er, material }) => ({ thickness, er, material })), copper, finish, impedance };
}

/** The nearest template; for a board whose dielectrics nobody has chosen, the default one. */
export function matchTemplate(
  summary: StackupSummary | null,
  layers: number,
  thickness: number,
  templates = heldTemplates(),
): TemplateMatch | null {
  const standard = defaultTemplate(templates, layers, thickness);
  if (!standard) return null;
  if (!summary) return assumed(standard, "The board has no physical stackup");
  const { gaps } = summary;
  if (gaps.length !== layers - 1)
    return assumed(standard, `The board's stackup has ${gaps.length + 1} copper layers listed`);
  const filled = filledIn(summary);
  if (filled) return assumed(standard, filled);
  const found = closest(summary, ofLayers(templates, layers));
  if (!found) return null;
  const { name } = found.template;
  const coppers = summary.copper.flatMap((own, i) => difference(`L${i + 1} copper`, own, found.copper[i] ?? own, name));
  return { template: name, exact: found.differences.length === 0, differences: [...found.differences, ...coppers] };
}

/** Tells dielectrics that nobody has chosen. No fab builds so, but impedances were figured on them. */
export function filledIn({ gaps, impedance }: StackupSummary): string | null {
  const [first, ...others] = gaps;
  if (!first || others.length === 0 || impedance) return null;
  if (!others.every(({ thickness }) => within(thickness, first.thickness, SAME))) return null;
  return `all dielectrics ${round4(first.thickness)} mm, as KiCad fills them in`;
}

const assumed = ({ name }: StackupTemplate, why: string): TemplateMatch => {
  return { template: name, exact: false, assumed: true, differences: [why] };
};

/** Whether a board of this thickness can be ordered with a template: each is for one. */
export const isFor = ({ thickness }: StackupTemplate, ordered: number): boolean => within(thickness, ordered, SAME);

export const matchFabTemplate = (
  fab: StackupOwner,
  summary: StackupSummary | null,
  layers: number,
  thickness: number,
) => matchTemplate(summary, layers, thickness, templatesOf(fab));

export function presetOf(stackup: BoardStackup, templates = heldTemplates()): StackupPreset | null {
  const summary = fabStackup(stackup);
  const found = summary?.gaps.length ? closest(summary, ofLayers(templates, stackup.copper)) : undefined;
  if (!summary || !found || found.differences.length > 0) return null;
  const { name } = found.template;
  const plies = stackup.plies.filter(({ kind }) => kind !== "mask");
  const underCopper = plies.flatMap(({ kind }, i) => (kind === "copper" ? [plies[i + 1]] : []));
  const notes = summary.gaps.flatMap(({ er }, i) => {
    const theirs = found.ers[i]!;
    if (er === null || within(er, theirs.er, SAME_ER)) return [];
    const ply = underCopper[i];
    const where = ply && ply.kind !== "copper" ? ply.name : gapName(i);
    return [`${where}: εr ${er} on the board, ${theirs.er} in ${name}${theirs.prepreg ? ` (${theirs.prepreg})` : ""}`];
  });
  return { name, exact: notes.length === 0, notes };
}

/** What the board is sold as. */
export function nominalThickness(stackup: BoardStackup, templates = heldTemplates()): number {
  const preset = presetOf(stackup, templates);
  return templates.find(({ name }) => name === preset?.name)?.thickness ?? stackup.thickness ?? USUAL_THICKNESS;
}

/** Whether a stackup is the template just as we write it: gaps, permittivities and copper. */
export function writtenAs(summary: StackupSummary | null, template: StackupTemplate): boolean {
  const theirs = templateGaps(template);
  if (!summary || !theirs) return false;
  const { gaps, copper } = summary;
  return (
    gaps.length === theirs.gaps.length &&
    copper.length === theirs.copper.length &&
    gaps.every(({ thickness }, i) => within(thickness, theirs.gaps[i]!, SAME)) &&
    gaps.every(({ er }, i) => er !== null && within(er, theirs.ers[i]!.er, SAME_ER)) &&
    copper.every((thickness, i) => within(thickness, theirs.copper[i]!, SAME))
  );
}

export function closest({ gaps }: StackupSummary, templates: readonly StackupTemplate[]): NearestTemplate | undefined {
  const candidates = templates.flatMap((template) => {
    const theirs = templateGaps(template);
    if (theirs?.gaps.length !== gaps.length) return [];
    const score = gaps.reduce((sum, { thickness }, i) => sum + Math.abs(Math.log(thickness / theirs.gaps[i]!)), 0);
    const differences = gaps.flatMap((gap, i) => difference(gapName(i), gap.thickness, theirs.gaps[i]!, template.name));
    return [{ ...theirs, template, score, differences }];
  });
  return nearest(candidates, ({ score }) => score);
}

const ofLayers = (templates: readonly StackupTemplate[], count: number) =>
  templates.filter(({ layers }) => layers === count);

const within = (a: number, b: number, tolerance: number) => round4(Math.abs(a - b)) <= tolerance;

const gapName = (index: number) => `L${index + 1}–L${index + 2}`;

const difference = (what: string, own: number, theirs: number, template: string): string[] =>
  within(own, theirs, SAME) ? [] : [`${what}: ${round4(own)} mm on the board, ${round4(theirs)} mm in ${template}`];
