// Cuts a request's line out of its stackup. The order of the checks decides which sentence a faulty request gets.

import {
  type ImpedanceInput,
  isCoplanar,
  isPair,
  isStripline,
  type LineDimension,
  type LineFlag,
  type MaskCoat,
  type Ply,
} from "@gavrovesk/protocol/impedance";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { jlcMask, jlcTemplate } from "../fab/jlcpcb.js";
import { type LineSection, thickness } from "../line.js";
import { info, warn } from "../validity.js";
import { copperNumber } from "./stackup.js";

/** `layers` are `resolveStackup`'s. Adds to `notes` and `flags`; answers the line and the names of its layers. */
export function buildLine(
  input: ImpedanceInput,
  layers: readonly CalcLayer[],
  notes: string[],
  flags: LineFlag[],
): { line: LineSection; layer: string; refs: string[] } {
  const { structure, er } = input;
  // Positions of the copper layers in the whole stackup. With a dielectric between each two
  // coppers they are 0, 2, 4 and so on, so copper number 2 is `layers[2]`.
  const coppers = layers.flatMap(({ kind }, index) => (kind === "copper" ? [index] : []));
  if (coppers.length < 2) throw new Error("A stackup needs at least two copper layers.");
  const [own, ...planes] = placeOf(input, coppers.length).map((place) => coppers[place - 1]!) as [number, ...number[]];

  // The planes are sorted from the top, so the last is the deeper one of an inner line and the
  // first the shallower. An outer line has one plane, and `below` then means towards the board,
  // even for a line on the bottom layer.
  const below = pliesBetween(layers, own, planes.at(-1)!);
  const above = isStripline(structure) ? pliesBetween(layers, own, planes[0]!) : null;
  // Written as a negated comparison so that a NaN thickness is refused as well as a zero one.
  if (!(thickness(below) > 0) || (above && !(thickness(above) > 0))) {
    throw new Error("No dielectric between the line and its reference.");
  }
  if (er === undefined) {
    flags.push(...assumedEr(layers, Math.min(own, ...planes), Math.max(own, ...planes)));
  } else {
    if (!(er >= 1)) throw new Error("εr must be 1 or more.");
    // The plies were newly made by `pliesBetween`, so this leaves the stackup's own layers as they
    // are. Voided copper takes the given εr too.
    for (const ply of [...below, ...(above ?? [])]) ply.er = er;
    notes.push(`εr ${er} for every dielectric`);
  }
  const t = input.t ?? layers[own]!.thickness;
  if (!(t >= 0)) throw new Error("Copper thickness must be zero or more.");
  // Speaks up only when the request names a coat outright. The default coat is dropped from an
  // inner line without a word.
  if (above && (typeof input.mask === "object" || input.mask === "jlcpcb-calculator")) {
    flags.push(info("mask-inner", "No solder mask on an inner layer"));
  }
  const mask = above ? null : maskOf(input);
  return {
    line: { structure, ...dimensionsOf(input), t, below, above, fill: er ?? fillOf(layers, own), mask },
    layer: layers[own]!.name!,
    refs: planes.map((index) => layers[index]!.name!),
  };
}

/** The copper numbers of the line and then of its planes, from the top. */
function placeOf({ structure, layer, refs }: ImpedanceInput, count: number): number[] {
  const own = copperNumber(layer, count);
  const outer = own === 1 || own === count;
  if (outer && isStripline(structure)) {
    const others = "microstrip, cpwg or their diff- forms";
    throw new Error(`${structure} is for an inner layer; L${own} is an outer layer (${others}).`);
  }
  if (!outer && !isStripline(structure)) {
    throw new Error(`${structure} is for an outer layer; L${own} is an inner layer (stripline or diff-stripline).`);
  }
  // Without `refs` the neighbours are taken: [1, 3] for L2 of four, and for L1 just [2], since 0
  // is filtered out. The caller relies on the sorted order to tell the upper plane from the lower.
  const planes = (refs ?? [own - 1, own + 1].filter((place) => place >= 1 && place <= count))
    .map((reference) => copperNumber(reference, count))
    .sort((a, b) => a - b);
  // A plane listed twice counts as two here and is refused.
  if (outer && (planes.length !== 1 || planes[0] === own)) {
    throw new Error(`An outer-layer line has one reference plane, on the board side of L${own}.`);
  }
  if (!outer && !(planes.length === 2 && planes[0]! < own && planes[1]! > own)) {
    const why = "embedded microstrip is not modeled";
    throw new Error(`An inner-layer line needs a reference plane on each side of L${own} (${why}).`);
  }
  return [own, ...planes];
}

/** From the line outward. A copper layer on the way is taken as etched away. */
function pliesBetween(layers: readonly CalcLayer[], own: number, plane: number): Ply[] {
  const plies: Ply[] = [];
  // Walks up or down the stackup as the plane requires, leaving out both the line's layer and the
  // plane's.
  const step = Math.sign(plane - own);
  for (let index = own + step; index !== plane; index += step) {
    const layer = layers[index]!;
    const { thickness, name } = layer;
    if (layer.kind === "copper") plies.push({ thickness, er: fillOf(layers, index), name: `${name} voided` });
    else plies.push({ thickness, er: layer.er, ...(name ? { name } : {}) });
  }
  return plies;
}

/** The εr of what fills a copper layer where it is etched: the resin of a prepreg beside it, if there is one. */
function fillOf(layers: readonly CalcLayer[], copper: number): number {
  // At the top or bottom of the stackup one neighbour is undefined and drops out here. With no
  // dielectric on either side the fill counts as air, 1.
  const beside = [layers[copper - 1], layers[copper + 1]].filter((layer) => layer?.kind === "dielectric");
  if (beside.length === 0) return 1;
  // Of two prepregs the upper one decides. Without any, the neighbours are averaged: 4.2 and 4.6
  // give 4.4.
  return (
    beside.find(({ type }) => type === "prepreg")?.er ?? beside.reduce((sum, { er }) => sum + er, 0) / beside.length
  );
}

/** One warning for each value that stood in for a missing εr between two layers. */
function assumedEr(layers: readonly CalcLayer[], top: number, bottom: number): LineFlag[] {
  const names = new Map<number, string[]>();
  let dielectrics = 0;
  for (const [index, layer] of layers.entries()) {
    if (layer.kind === "copper") continue;
    // Counted before the range is tested, so that "dielectric 3" is the third of the whole stackup
    // and not the third near the line.
    dielectrics++;
    if (layer.erAssumed === undefined || index < top || index > bottom) continue;
    names.set(layer.erAssumed, [...(names.get(layer.erAssumed) ?? []), layer.name || `dielectric ${dielectrics}`]);
  }
  return [...names].map(([er, list]) => warn("er-assumed", `εr assumed ${er}: ${list.join(", ")}`));
}

/**
 * A mask in the request wins over the fab's, and the fab's over "jlcpcb".
 */
function maskOf({ stackup, fab, mask = fab?.mask ?? "jlcpcb" }: ImpedanceInput): MaskCoat | null {
  if (mask === "none") return null;
  if (mask === "jlcpcb") return jlcMask("published");
  if (mask === "jlcpcb-calculator") {
    // The copper weight comes from the template when the stackup names one, and is 1 otherwise.
    return jlcMask("calculator", "template" in stackup ? jlcTemplate(stackup.template)?.outerOz : 1);
  }
  if (typeof mask !== "object") {
    throw new Error(`Unknown mask ${mask}: jlcpcb, jlcpcb-calculator, none, or {onCopper, onLaminate, er}.`);
  }
  const { onCopper, onLaminate, er, typical } = mask;
  if (!(onCopper >= 0 && onLaminate >= 0 && er >= 1)) {
    throw new Error("Mask thicknesses must be zero or more and its εr 1 or more.");
  }
  // A coat of no thickness becomes null, the same answer as for "none".
  return onCopper === 0 && onLaminate === 0 ? null : { onCopper, onLaminate, er, ...(typical && { typical }) };
}

/** The one being solved is NaN, unless the request gives a value to start from. */
function dimensionsOf(input: ImpedanceInput): Pick<LineSection, LineDimension> {
  const { structure, solve } = input;
  // A dimension also counts as given when it is the one to solve for, so a solve for `s` on a
  // single track is refused like a value of `s`.
  const asked = (key: LineDimension) => input[key] !== undefined || solve?.for === key;
  const required = (key: LineDimension, what: string): number => {
    const value = input[key];
    // Comes before the two checks below, so the dimension being solved may be missing, and a
    // starting value is not tested for its sign here.
    if (solve?.for === key) return value ?? Number.NaN;
    if (value === undefined) throw new Error(`${structure} needs ${what} (${key}).`);
    if (!(value > 0)) throw new Error(`${key} must be positive.`);
    return value;
  };
  const w = required("w", "a track width");
  const pair = isPair(structure);
  if (!pair && asked("s")) throw new Error(`${structure} is a single line; s is for pairs.`);
  const s = pair ? required("s", "the gap between its tracks") : null;
  // Coplanar ground is optional for a stripline, required for the coplanar structures and refused
  // for the plain microstrip ones, which have a structure of their own for it.
  if (!isCoplanar(structure) && !asked("g")) return { w, s, g: null };
  if (!isCoplanar(structure) && !isStripline(structure)) {
    throw new Error(`${structure} has no coplanar ground; use ${pair ? "diff-cpwg" : "cpwg"}.`);
  }
  return { w, s, g: required("g", "the gap to coplanar ground") };
}
