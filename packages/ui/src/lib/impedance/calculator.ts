// The line calculator's form, the request that it comes to, and the texts of its answer. Lengths are mm.

import {
  type DkSource,
  type ImpedanceInput,
  type ImpedanceResult,
  isCoplanar,
  isPair,
  isStripline,
  type LineDimension,
  type LineStructure,
  type MaskCoat,
  type Ply,
} from "@gavrovesk/protocol/impedance";
import { rounded } from "@gavrovesk/protocol/rounding";
import { type BoardStackup, calcLayers } from "@gavrovesk/protocol/stackup";
import type { TemplateRow } from "@gavrovesk/protocol/wire/impedance";
import { type Figure, figuresOf } from "../figure.js";
import { fixedOrDash, parseNumber, unclearText } from "../numbers.js";

/**
 * Stands in `template` in place of a template's name, so no template may have this name.
 */
export const BOARD_STACKUP_ID = "board";

/**
 * Keyed by the full union, so a new structure doesn't compile until it has its words here.
 */
export const STRUCTURE_WORDS: Readonly<Record<LineStructure, { label: string; title: string }>> = {
  microstrip: { label: "Microstrip", title: "A track over a plane, on an outer layer" },
  cpwg: { label: "CPWG", title: "Coplanar waveguide with ground: a track between ground copper, over a plane" },
  stripline: { label: "Stripline", title: "A track between two planes, on an inner layer" },
  "diff-microstrip": { label: "Pair", title: "An edge-coupled differential pair on an outer layer" },
  "diff-cpwg": { label: "Coplanar pair", title: "A differential pair between ground copper, on an outer layer" },
  "diff-stripline": { label: "Inner pair", title: "An edge-coupled differential pair between two planes" },
};

/** Numbers are the texts that were typed. */
export interface CalcForm extends Record<LineDimension | "target", string> {
  /**
   * What the person chose. The stackup may not allow it, so the request takes the structure from
   * `calcContext`.
   */
  structure: LineStructure;
  /** A template's name or `BOARD_STACKUP_ID`; empty until the person chooses. */
  template: string;
  /**
   * Goes into the request with a template only; a board's own layers are sent without it.
   */
  dk: DkSource;
  /** 1 is the top. */
  layer: number;
  /**
   * "fab" leaves the mask to the answering side, unless the board's stackup has one with a known
   * εr: then that one is sent.
   */
  mask: "fab" | "none";
  /**
   * The dimension to be found from `target`. With "none" the dimensions are all given and the
   * target is not used.
   */
  solve: LineDimension | "none";
}

/**
 * The target has to equal `defaultTarget` of the structure here, or `withStructure` would take it
 * for the person's own and keep it.
 */
export const CALC_DEFAULTS: CalcForm = {
  structure: "microstrip",
  template: "",
  dk: "published",
  layer: 1,
  w: "0.33",
  s: "0.15",
  g: "0.2",
  mask: "fab",
  solve: "none",
  target: "50",
};

/**
 * A string, since `withStructure` compares it with what was typed.
 */
export const defaultTarget = (structure: LineStructure): string => (isPair(structure) ? "90" : "50");

/**
 * The width always counts, `s` only for pairs and `g` only for coplanar lines. The order is also
 * the order in which `impedanceRequest` looks for mistakes.
 */
export const dimensionsOf = (structure: LineStructure): LineDimension[] =>
  (["w", "s", "g"] as const).filter((one) => one === "w" || (one === "s" ? isPair : isCoplanar)(structure));

/**
 * A dimension that the structure lacks can't be solved for: with `s` chosen, a change from a pair
 * to a single microstrip gives "none".
 */
const solveOf = ({ solve }: CalcForm, structure: LineStructure): CalcForm["solve"] =>
  dimensionsOf(structure).find((one) => one === solve) ?? "none";

/** A target that the person has not changed follows the structure. */
export function withStructure(form: CalcForm, structure: LineStructure): CalcForm {
  // From microstrip to a pair, "50" becomes "90" but "75" stays. The texts are compared, so "50.0"
  // counts as the person's own.
  const target = form.target === defaultTarget(form.structure) ? defaultTarget(structure) : form.target;
  return { ...form, structure, target, solve: solveOf(form, structure) };
}

/** The board's own stackup where it can be calculated with, else the fab profile's template, else the usual one. */
export function firstStackup(
  templates: readonly TemplateRow[],
  board: BoardStackup | null,
  profile: string | null,
): string {
  // The board wins over the rest, so the caller has to pass null for a stackup that can't be
  // calculated with.
  if (board) return BOARD_STACKUP_ID;
  const usable = templates.filter((one) => one.usable);
  const defaults = usable.filter((one) => one.default);
  // The profile's template is taken without a look at `usable`; `impedanceRequest` tells of it if
  // its plies aren't known. Then come the default with 4 layers, another default, the first usable
  // one, and last an empty name.
  return profile ?? (defaults.find(({ layers }) => layers === 4) ?? defaults[0] ?? usable[0])?.name ?? "";
}

export type CalcContext = ReturnType<typeof calcContext>;

/** What of the form holds on its stackup. `usable` is the board's stackup, where it can be calculated with. */
export function calcContext(form: CalcForm, templates: readonly TemplateRow[], usable: BoardStackup | null) {
  // Null also where the board was chosen but can't be used. Then no template is found either, and
  // the request ends in "Choose a stackup."
  const board = form.template === BOARD_STACKUP_ID ? usable : null;
  const template = board ? undefined : templates.find(({ name }) => name === form.template);
  // With no stackup chosen, 4 layers are assumed so that the form has layers to offer.
  const copper = board?.copper ?? template?.layers ?? 4;
  const outer = isPair(form.structure) ? "diff-microstrip" : "microstrip";
  // With fewer than 3 copper layers there is no inner one, so a stripline turns into a microstrip
  // and a pair stays a pair. The form keeps its choice, which holds again on a thicker stackup.
  const structure: LineStructure = copper < 3 && isStripline(form.structure) ? outer : form.structure;
  // On 4 copper layers a stripline can lie on 2 or 3, the others on 1 or 4.
  const layers = isStripline(structure) ? Array.from({ length: copper - 2 }, (_, i) => i + 2) : [1, copper];
  // A layer that doesn't suit, such as 1 for a stripline, gives way to the first that does.
  const layer = layers.includes(form.layer) ? form.layer : (layers[0] ?? 1);
  return { board, template, copper, structure, layers, layer, solve: solveOf(form, structure) };
}

/** The solder mask that a board's stackup has over an outer layer; null where that doesn't tell its permittivity. */
export function ownMask({ top, bottom }: Pick<BoardStackup, "top" | "bottom">, layer: number): MaskCoat | null {
  // Only layer 1 has the top mask; other numbers are taken as the bottom, so this is meant for
  // outer layers.
  const own = layer === 1 ? top : bottom;
  // The stackup has one thickness, which stands for the mask on copper and on laminate alike.
  return own?.er ? { onCopper: own.thickness, onLaminate: own.thickness, er: own.er } : null;
}

/** The request, or what is wrong with the form. */
export function impedanceRequest(form: CalcForm, context: CalcContext): Omit<ImpedanceInput, "fab"> | string {
  // These come from the context and not from the form, whose own values may not fit the stackup.
  const { board, template, structure, layer, solve } = context;
  // Text that is no number, zero and negative values all come to 0, which the tests below refuse.
  const positive = (text: string) => Math.max(0, parseNumber(text) ?? 0);
  // The dimension to be solved for is neither checked nor sent, so its field may hold anything.
  const given = dimensionsOf(structure).filter((one) => one !== solve);
  // Comes before the test for positive values, so that an unclear text is named as such and not as
  // a wrong length. The target is looked at only when it is used.
  const unclear = [...given, ...(solve === "none" ? [] : ["target" as const])].find((one) => unclearText(form[one]));
  if (unclear) return `“${form[unclear]}” is ${unclearText(form[unclear])}.`;
  const wrong = given.find((one) => !positive(form[one]));
  if (wrong) return `${wrong.toUpperCase()} must be a positive length in mm.`;
  if (solve !== "none" && !positive(form.target)) return "The target must be a positive impedance in Ω.";
  // Null for a template, and where the board's stackup gives no layers to calculate with.
  const layers = board && calcLayers(board);
  if (!layers && !template) return "Choose a stackup.";
  if (template && !template.usable) return `${template.name}: plies not known. Choose another stackup.`;

  // "none" is sent as such, and the board's own mask as its values. Null stands for a mask not
  // known here and is left out of the request.
  const mask = form.mask === "none" ? "none" : board && ownMask(board, layer);
  // Spreading false adds no key, so mask and solve are absent where they don't apply. A stripline
  // gets no mask, whatever the form says.
  return {
    structure,
    stackup: layers ? { layers } : { template: form.template, dk: form.dk },
    layer,
    ...Object.fromEntries(given.map((one) => [one, positive(form[one])])),
    ...(mask && !isStripline(structure) && { mask }),
    ...(solve !== "none" && { solve: { for: solve, target: positive(form.target) } }),
  };
}

// The answer

export function outOfReachText({ for: dimension, value, reason }: NonNullable<ImpedanceResult["synthesis"]>): string {
  // A full stop at the end of the reason is cut, as the sentence adds its own.
  const why = (reason ?? "Not reachable on this stackup").replace(/\.$/, "");
  return `${why}. Shown for ${dimension.toUpperCase()} ${rounded(value, 4)} mm.`;
}

/** @param asked what the result answers */
export function calcFigures(result: ImpedanceResult, asked: Pick<ImpedanceInput, "stackup" | "mask">): Figure[] {
  const { zcm, zodd, zeven, eeff, eeffEven, solver, model } = result;
  const pair = isPair(result.structure);
  // `figuresOf` drops false values, so a single line has no Zcm or Zodd rows. The remark on the
  // mask is added only where the request had the board's layers but no mask: there the result used
  // another than the board's.
  const figures = figuresOf({
    Zcm: pair && `${fixedOrDash(zcm, 1)} Ω`,
    "Zodd / Zeven": pair && `${fixedOrDash(zodd, 1)} / ${fixedOrDash(zeven, 1)} Ω`,
    εeff: fixedOrDash(eeff, 3) + (pair ? ` / ${fixedOrDash(eeffEven, 3)} even` : ""),
    Delay: delayText(result),
    Method: result.method === "field" ? "Field solver" : "Formula",
    Dielectric: modelText(result),
    Copper: microns(model.t),
    Mask: model.mask && maskText(model.mask) + ("layers" in asked.stackup && !asked.mask ? whyOther(model.mask) : ""),
  });
  // 12400 nodes read "12k nodes". Without a solver the tooltip names the formula's model.
  const title = solver
    ? `${(solver.nodes / 1000).toFixed(0)}k nodes · ${solver.ms.toFixed(0)} ms`
    : result.estimate.model;
  // Finds the row by its label, which has to stay the same as the key above.
  return figures.map((figure) => (figure.label === "Method" ? { ...figure, title } : figure));
}

/** KiCad gives every mask a thickness of 10 µm, but no permittivity. */
const whyOther = ({ typical }: MaskCoat) =>
  ` (${typical ? "a typical one" : "the fab’s"}, as in the board’s check: the stackup gives no εr for its own)`;

/**
 * The answer's lengths are mm: 0.035 comes to 35 µm.
 */
const microns = (mm: number) => `${fixedOrDash(mm * 1000, 1)} µm`;

/**
 * A null `delayEven` marks a line with a single delay; otherwise the first number is that of the
 * odd mode.
 */
const delayText = ({ delay, delayEven }: ImpedanceResult) =>
  delayEven === null
    ? `${fixedOrDash(delay)} ps/mm`
    : `${fixedOrDash(delay)} odd / ${fixedOrDash(delayEven)} even ps/mm`;

const maskText = ({ onCopper, onLaminate, er }: MaskCoat) =>
  onCopper === onLaminate
    ? `${microns(onCopper)}, εr ${er.toFixed(1)}`
    : `${microns(onCopper)} on copper, ${microns(onLaminate)} on laminate, εr ${er.toFixed(1)}`;

const dielectricText = (plies: readonly Ply[]) =>
  plies
    .map(({ thickness, name, er }) => `${thickness.toFixed(4)} mm${name ? ` ${name}` : ""} εr ${er.toFixed(2)}`)
    .join(" + ");

/**
 * Without plies above, those below are the whole dielectric and need no "below". `fill` is told
 * only along with plies above.
 */
function modelText({ model: { below, above, fill } }: ImpedanceResult): string {
  if (!above?.length) return dielectricText(below);
  const around = fill === null ? "" : ` · around the track εr ${fill.toFixed(2)}`;
  return `below ${dielectricText(below)} · above ${dielectricText(above)}${around}`;
}

export function calcFlags({ flags, method }: ImpedanceResult): { label: string; details: string[] }[] {
  // Taken by code at whatever level, and shown for both methods.
  const narrow = flags.filter(({ code }) => code === "fab-min").map(({ text }) => text);
  // "unreachable" is left out, as `outOfReachText` has the words for it.
  const others = flags.filter(({ code, level }) => level === "warn" && code !== "fab-min" && code !== "unreachable");
  const rough = ["Closed form; the field solver did not answer.", ...others.map(({ text }) => text)];
  // The other warnings appear only under "Rough estimate", so an answer of the field solver shows
  // none of them.
  return [
    ...(narrow.length > 0 ? [{ label: "Below fab minimum", details: narrow }] : []),
    ...(method === "field" ? [] : [{ label: "Rough estimate", details: rough }]),
  ];
}
