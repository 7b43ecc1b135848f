// A board's stackup as the thermal model takes it. A thickness is never guessed: a stackup that lacks one is refused.

import type { BoardStackup } from "@gavrovesk/kicad/stackup";
import { asFr4 } from "@gavrovesk/protocol/thermal";
import type { ThermalInput } from "@gavrovesk/thermal/input";

/** Thicknesses in mm, top to bottom. */
export interface ThermalStack {
  copper: number[];
  dielectrics: ThermalInput["dielectrics"];
}

/** What the board's stackup lacks, with where a person sets it. */
export class StackupError extends Error {
  readonly layers: number;

  constructor(what: string, layers: readonly string[]) {
    super(`${what}. Set it in KiCad’s Board Setup › Physical Stackup.`);
    this.layers = layers.length;
  }
}

const FR4_LIKE = /^(?:fr-?4|prepreg|core|standard|default)/i;

/** `left` names the materials that are taken for FR-4 although they are not. */
export function thermalStack(
  stackup: BoardStackup,
  layers: readonly string[],
): { stack: ThermalStack; left: string[] } {
  const { source, plies, gaps, unset } = stackup;
  if (source === "none") throw new StackupError("No stackup", layers);
  const indexOf = (layer: string) => plies.findIndex(({ name, kind }) => kind === "copper" && name === layer);
  const copper = layers.map((layer) => {
    const ply = plies[indexOf(layer)];
    if (!ply) throw new StackupError(`The stackup has no ${layer}`, layers);
    if (!(ply.thickness > 0) || unset.thickness.includes(layer))
      throw new StackupError(`${layer} has no thickness in the stackup`, layers);
    return ply.thickness;
  });

  const others = new Set<string>();
  const dielectrics = layers.slice(1).map((to, i) => {
    const from = layers[i]!;
    const gap = gaps.find((each) => each.from === from && each.to === to);
    if (!gap) throw new StackupError(`The stackup has no dielectric between ${from} and ${to}`, layers);
    const between = plies.slice(indexOf(from) + 1, indexOf(to));
    if (!(gap.thickness > 0) || between.some(({ name }) => unset.thickness.includes(name)))
      throw new StackupError(`The dielectric between ${from} and ${to} has no thickness`, layers);
    const material = gap.material?.trim();
    const isOther = material && !FR4_LIKE.test(material);
    if (isOther) others.add(material);
    return { thickness: gap.thickness, ...(gap.er !== null && { er: gap.er }), ...(isOther && { material }) };
  });
  return { stack: { copper, dielectrics }, left: others.size > 0 ? [asFr4([...others])] : [] };
}
