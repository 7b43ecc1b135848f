// The stackup templates that fabs publish, and which of them a board gets when nobody names one. Lengths are mm.

import type { MaskCoat, TraceRules } from "@gavrovesk/protocol/impedance";
import { round3, round4 } from "@gavrovesk/protocol/rounding";
import { type BoardStackup, emptyStackup, type StackupPly } from "@gavrovesk/protocol/stackup";
import { JLCPCB, jlcMask } from "@gavrovesk/tline/fab/jlcpcb";
import { type StackupTemplate, sameTemplate, type TemplatePly } from "@gavrovesk/tline/fab/template";

/** Of a board that states none. */
export const USUAL_THICKNESS = 1.6;
const OUNCE = 0.035;
const MASK = 0.01;

/** The most that a profile can order. */
const HEAVIEST = 4;

/** The weight that copper of some thickness is ordered by. */
export const ouncesOf = (thickness: number): number =>
  thickness < 0.025 ? 0.5 : thickness < 0.06 ? 1 : Math.min(Math.round(thickness / OUNCE), HEAVIEST);

/** A fab, by the id of its stackup data. */
export interface StackupOwner {
  stackups: string | null;
}

export interface SolderMask extends MaskCoat {
  /** A usual coat, not one fab's. */
  typical: boolean;
  source: string;
}

/** What a fab's entry may take from its stackup data. */
export interface StackupValues {
  mask: SolderMask;
  thickness: number[];
  trace: TraceRules;
  impedance: { min: number; max: number; checked: string };
}

export interface StackupDataSet {
  templates: readonly StackupTemplate[];
  values?(): StackupValues;
}

export interface TemplateGaps {
  /** From each copper layer to the next. */
  gaps: number[];
  /** `prepreg` is the glass style where a gap holds exactly one. */
  ers: { er: number; prepreg: string | null }[];
  copper: number[];
}

const DATA_SETS: ReadonlyMap<string | null, StackupDataSet> = new Map([
  ["jlcpcb", { templates: JLCPCB.templates, values: jlcValues }],
]);

export const stackupData = (id: string | null): StackupDataSet | undefined => DATA_SETS.get(id);

export const heldTemplates = (): readonly StackupTemplate[] => [...DATA_SETS.values()].flatMap((set) => set.templates);

/** Without a fab, those of all. */
export const templatesOf = (fab?: StackupOwner | null): readonly StackupTemplate[] =>
  fab ? (stackupData(fab.stackups)?.templates ?? []) : heldTemplates();

export const stackupTemplate = (fab: StackupOwner, name: string): StackupTemplate | undefined =>
  templatesOf(fab).find((template) => sameTemplate(template, name));

/** The template that is written into a board for this fab: its own, else for two layers a plain one, else any fab's. */
export const defaultFabTemplate = (fab: StackupOwner | undefined, layers: number, thickness?: number) =>
  defaultTemplate(withPlies(templatesOf(fab)), layers, thickness) ??
  (layers === 2 ? plainTemplate(thickness) : fallbackTemplate(layers, thickness));

/**
 * Two layers of 1 oz on one core, as any fab makes them and KiCad assumes them: with its masks as thick as it is sold.
 */
const plainTemplate = (thickness = USUAL_THICKNESS): StackupTemplate => ({
  name: "1 oz on one core",
  layers: 2,
  thickness,
  plies: [{ copper: OUNCE }, { core: round3(thickness - 2 * (OUNCE + MASK)), er: 4.5 }, { copper: OUNCE }],
});

export const fallbackTemplate = (layers: number, thickness?: number): StackupTemplate | undefined =>
  defaultTemplate(withPlies(heldTemplates()), layers, thickness);

/** Above two layers the one that the fab flags; else the one nearest to the thickness. */
export function defaultTemplate(
  templates: readonly StackupTemplate[],
  layers: number,
  thickness = USUAL_THICKNESS,
): StackupTemplate | undefined {
  const fitting = templates.filter((template) => template.layers === layers);
  if (layers > 2) return fitting.find((template) => template.default) ?? fitting[0];
  return nearest(fitting, (template) => template.thickness - thickness);
}

/** The first of those that are least off. Lengths count to 0.1 µm, so that rounding decides no tie. */
export const nearest = <T>(list: readonly T[], off: (item: T) => number): T | undefined =>
  list.toSorted((a, b) => round4(Math.abs(off(a))) - round4(Math.abs(off(b))))[0];

/** Null for copper, and for a glass style that the data lacks. */
export function plyEr(ply: TemplatePly): number | null {
  if ("copper" in ply) return null;
  return "core" in ply ? (ply.er ?? JLCPCB.dielectrics.core.er) : (JLCPCB.dielectrics.prepreg[ply.prepreg]?.er ?? null);
}

/** Null without plies, or when an εr is not known. */
export function templateGaps({ plies }: StackupTemplate): TemplateGaps | null {
  if (!plies) return null;
  const found: TemplateGaps = { gaps: [], ers: [], copper: [] };
  let gap: { height: number; inverse: number; styles: string[] } | undefined;
  for (const ply of plies) {
    if ("copper" in ply) {
      if (gap) {
        found.gaps.push(round4(gap.height));
        found.ers.push({
          er: round3(gap.height / gap.inverse),
          prepreg: gap.styles.length === 1 ? gap.styles[0]! : null,
        });
      }
      found.copper.push(ply.copper);
      gap = { height: 0, inverse: 0, styles: [] };
    } else if (gap) {
      const er = plyEr(ply);
      if (er === null) return null;
      const height = "core" in ply ? ply.core : ply.t;
      gap.height += height;
      gap.inverse += height / er;
      if ("prepreg" in ply) gap.styles.push(ply.prepreg);
    }
  }
  return found;
}

/** A template as a board's stackup, for drawing. */
export function templateStackup(template: StackupTemplate): BoardStackup | null {
  const found = templateGaps(template);
  if (!found) return null;
  const count = found.copper.length;
  let coppers = 0;
  let dielectrics = 0;
  const plies = template.plies!.map((ply): StackupPly => {
    const rest = { er: plyEr(ply), tand: null, sublayers: 1 };
    if ("copper" in ply) {
      const name = ++coppers === 1 ? "F.Cu" : coppers === count ? "B.Cu" : `In${coppers - 1}.Cu`;
      return { name, kind: "copper", thickness: ply.copper, material: null, ...rest };
    }
    const name = `dielectric ${++dielectrics}`;
    return "core" in ply
      ? { name, kind: "core", thickness: ply.core, material: "FR4", ...rest }
      : { name, kind: "prepreg", thickness: ply.t, material: ply.prepreg, ...rest };
  });
  const gaps = found.gaps.map((thickness, i) => {
    return { from: `L${i + 1}`, to: `L${i + 2}`, thickness, er: found.ers[i]!.er, tand: null, material: null };
  });
  return { ...emptyStackup(), source: "board", plies, thickness: template.thickness, copper: count, gaps };
}

/** The range of layer counts in a sentence. */
export function layersFrom(note: string): { min: number; max: number } {
  const range = /(\d+)[-–](\d+)/.exec(note);
  if (!range) throw new Error("The stackup data states no impedance layers.");
  return { min: Number(range[1]), max: Number(range[2]) };
}

const withPlies = (templates: readonly StackupTemplate[]) => templates.filter(({ plies }) => plies !== null);

function jlcValues(): StackupValues {
  const { checked, templates, rules, tolerance } = JLCPCB;
  const source = `packages/tline/data/jlcpcb-stackups.json: mask.published (impedance page, checked ${checked})`;
  return {
    mask: { ...jlcMask("published"), typical: false, source },
    thickness: [...new Set(templates.map(({ thickness }) => thickness))].sort((a, b) => a - b),
    trace: { twoLayer: { ...rules.twoLayer }, multilayer: { ...rules.multilayer } },
    impedance: { ...layersFrom(tolerance.layers), checked },
  };
}
