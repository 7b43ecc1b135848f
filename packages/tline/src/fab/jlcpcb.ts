// JLCPCB's stackup templates, solder mask and least track, from a dated snapshot that is never fetched at run time.

import type { DkSource, MaskCoat, TraceRules } from "@gavrovesk/protocol/impedance";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import data from "#jlcpcb-stackups" with { type: "json" };
import { type StackupTemplate, sameTemplate, type TemplatePly } from "./template.js";

/** Millimetres in a mil. */
export const MIL = 0.0254;

/** In mil. */
type Coat = Pick<MaskCoat, "onCopper" | "onLaminate">;

/** What is read of the snapshot. The rest of it is for the record. */
interface Snapshot {
  checked: string;
  dielectrics: {
    /** By glass style. */
    prepreg: Partial<Record<string, { er: number }>>;
    core: { er: number };
    /** By the core's thickness. */
    calculatorCores: { er: Partial<Record<string, number>> };
    twoLayer: { er: number };
  };
  mask: { published: MaskCoat; calculator: { er: number; outer1oz: Coat; outer2oz: Coat } };
  /** `layers` is a sentence that holds the range of layer counts. */
  tolerance: { layers: string };
  rules: TraceRules;
  templates: readonly StackupTemplate[];
}

export const JLCPCB = data as Snapshot;

export const jlcTemplates = (): readonly StackupTemplate[] => JLCPCB.templates;

export const jlcTemplate = (name: string): StackupTemplate | undefined =>
  JLCPCB.templates.find((template) => sameTemplate(template, name));

/** A template as the calculator's layers. Throws for one of which only the total is known. */
export function jlcStackup(
  template: StackupTemplate,
  dk: DkSource = "published",
): { layers: CalcLayer[]; notes: string[] } {
  const { name, plies, total, plyNote } = template;
  if (!plies) {
    const held = `the snapshot holds its total thickness only (${total} mm)`;
    throw new Error(`${name}: ${held}. Give the stackup’s layers explicitly.`);
  }
  const { prepreg, core, calculatorCores, twoLayer } = JLCPCB.dielectrics;
  const notes = new Set<string>();
  const coreEr = (ply: Extract<TemplatePly, { core: number }>): number => {
    if (template.layers === 2) return (dk === "calculator" ? ply.er : undefined) ?? twoLayer.er;
    if (dk === "published") return core.er;
    const er = calculatorCores.er[ply.core];
    if (er === undefined) {
      notes.add(`Core ${ply.core} mm: no calculator Dk in the snapshot; the published ${core.er} is used`);
    }
    return er ?? core.er;
  };
  let coppers = 0;
  const layers = plies.map((ply): CalcLayer => {
    if ("copper" in ply) return { kind: "copper", thickness: ply.copper, name: `L${++coppers}` };
    if ("core" in ply) return { kind: "dielectric", type: "core", thickness: ply.core, er: coreEr(ply), name: "core" };
    const er = prepreg[ply.prepreg]?.er;
    if (er === undefined) throw new Error(`${name}: no Dk for prepreg ${ply.prepreg}`);
    return { kind: "dielectric", type: "prepreg", thickness: ply.t, er, name: ply.prepreg };
  });
  return { layers, notes: [...notes, ...(plyNote ? [plyNote] : [])] };
}

/** In mm. Only the calculator's coat goes by the outer copper's weight. */
export function jlcMask(kind: DkSource = "published", outerOz = 1): MaskCoat {
  const { published, calculator } = JLCPCB.mask;
  const coat = kind === "published" ? published : outerOz >= 2 ? calculator.outer2oz : calculator.outer1oz;
  return { onCopper: coat.onCopper * MIL, onLaminate: coat.onLaminate * MIL, er: JLCPCB.mask[kind].er };
}
