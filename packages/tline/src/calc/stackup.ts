// The stackup of a request as a list of layers, and the ways in which a request may name a copper layer.

import type { CopperReference, ImpedanceInput, LineFlag } from "@gavrovesk/protocol/impedance";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { jlcStackup, jlcTemplate, jlcTemplates } from "../fab/jlcpcb.js";
import { info } from "../validity.js";

export interface ResolvedStackup {
  /** Every copper layer has a name. */
  layers: CalcLayer[];
  name: string;
  notes: string[];
  flags: LineFlag[];
}

/**
 * `er` goes only into the name here; the layers returned keep their own permittivities. A template
 * also brings its notes, while a list of layers is checked and named first.
 */
export function resolveStackup({ stackup, er }: Pick<ImpedanceInput, "stackup" | "er">): ResolvedStackup {
  const throughout = er === undefined ? undefined : `, εr ${er} throughout`;
  if (!("template" in stackup)) {
    return { layers: checked(stackup.layers), name: `stackup as given${throughout ?? ""}`, notes: [], flags: [] };
  }
  const template = jlcTemplate(stackup.template);
  if (!template) {
    // Offers only templates whose plies are known, since `jlcStackup` throws for the others.
    const names = jlcTemplates().flatMap(({ name, plies }) => (plies ? [name] : []));
    throw new Error(`Unknown JLCPCB template ${stackup.template}. Templates: ${names.join(", ")}.`);
  }
  const { dk = "published" } = stackup;
  return {
    ...jlcStackup(template, dk),
    name: template.name + (throughout ?? ` (${dk} Dk)`),
    flags: template.layers < 4 ? [info("jlc-layers", "JLCPCB controls impedance on 4–32 layer boards only")] : [],
  };
}

/** A layer's place among `count` copper layers, 1 being the top. */
export function copperNumber(reference: CopperReference, count: number): number {
  const text = String(reference).trim().toLowerCase();
  if (text === "f.cu") return 1;
  if (text === "b.cu") return count;
  // Takes "L3" or plain "3". Without a match this is NaN, which fails both comparisons and falls
  // through to the next form.
  const place = Number(/^l?(\d+)$/.exec(text)?.[1]);
  if (place >= 1 && place <= count) return place;
  // Inner layers count from below the top: of 4 coppers, In1.Cu is 2 and In2.Cu is 3, while In3.Cu
  // is refused.
  const inner = Number(/^in(\d+)\.cu$/.exec(text)?.[1]);
  if (inner >= 1 && inner <= count - 2) return inner + 1;
  const inners = count === 2 ? "" : count > 3 ? `In1.Cu–In${count - 2}.Cu, ` : "In1.Cu, ";
  throw new Error(`No copper layer ${reference}: the stackup has L1–L${count} (F.Cu, ${inners}B.Cu).`);
}

/**
 * An empty list fails the first test too, as it has no copper at either end.
 */
function checked(layers: readonly CalcLayer[]): CalcLayer[] {
  if (layers[0]?.kind !== "copper" || layers.at(-1)?.kind !== "copper") {
    throw new Error("The layers run from the top copper to the bottom copper; give solder mask as mask.");
  }
  let coppers = 0;
  return layers.map((layer) => {
    // Written as a negation so that NaN is refused as well.
    if (!(layer.thickness >= 0)) throw new Error("Layer thicknesses must be zero or more.");
    if (layer.kind === "copper") {
      coppers++;
      // Given names stay, but their layers still count: copper, core, copper without names become
      // L1 and L2 around the core. An empty name counts as none.
      return { ...layer, name: layer.name || `L${coppers}` };
    }
    if (!(layer.er >= 1)) throw new Error("Dielectric εr must be 1 or more.");
    return layer;
  });
}
