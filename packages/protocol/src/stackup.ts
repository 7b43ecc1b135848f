// A board's stackup as its file gives it, and as the impedance calculator takes it:
// a list of copper and dielectric layers, top to bottom.

import type { OwnNames } from "./kicad/layers.js";

/** Relative permittivity taken for a dielectric whose stackup gives none: FR-4's. */
export const ER_FALLBACK = 4.5;

/** A board's physical stackup. Lengths are in mm. */
export interface BoardStackup {
  /** "none" for a board without a stackup section. */
  source: "board" | "none";
  /** From top to bottom. */
  plies: StackupPly[];
  /** The solder masks. */
  top: SolderMask | null;
  bottom: SolderMask | null;
  finish: string | null;
  /** Whether the board asks for controlled impedance. */
  impedance: boolean;
  /** The whole board's, as its general settings give it. */
  thickness: number | null;
  /** How many copper layers the board's layer table has, whatever the stackup lists. */
  copper: number;
  /** Of the layers that have names of their own, if any do. */
  names?: OwnNames;
  /** What lies between each copper layer and the next. */
  gaps: StackupGap[];
  /** The plies named anywhere in `unset`. */
  missing: string[];
  /** The plies that lack a value, or of which a sublayer does. */
  unset: { er: string[]; tand: string[]; thickness: string[] };
}

export interface StackupPly {
  name: string;
  kind: "copper" | "core" | "prepreg" | "mask";
  thickness: number;
  er: number | null;
  /** The loss tangent. */
  tand: number | null;
  material: string | null;
  sublayers: number;
  /** A solder mask's, as KiCad writes it: a name, or "#RRGGBBAA" for one of the person's own. */
  colour?: string;
}

export interface SolderMask {
  thickness: number;
  er: number | null;
}

export interface StackupGap {
  from: string;
  to: string;
  thickness: number;
  er: number | null;
  tand: number | null;
  material: string | null;
}

/** Of a design without a board. */
export const emptyStackup = (): BoardStackup => ({
  source: "none",
  plies: [],
  top: null,
  bottom: null,
  finish: null,
  impedance: false,
  thickness: null,
  copper: 0,
  gaps: [],
  missing: [],
  unset: { er: [], tand: [], thickness: [] },
});

/** What is read here of a board's stackup. */
export interface StackupPlies {
  /** Top to bottom; thickness in mm. */
  plies: readonly {
    name: string;
    kind: "copper" | "core" | "prepreg" | "mask";
    thickness: number;
    er?: number | null | undefined;
  }[];
  /** Names of plies whose thickness or permittivity the board file leaves out, wholly or for a sublayer. */
  unset?: { thickness: readonly string[]; er: readonly string[] } | undefined;
}

/** Thickness in mm. A copper layer without a name is called L1, L2 … by its place from the top. */
export type CalcLayer =
  | { kind: "copper"; thickness: number; name?: string }
  | {
      kind: "dielectric";
      thickness: number;
      er: number;
      /** A prepreg flows into the etched copper layer beside it; a core does not. */
      type?: "core" | "prepreg";
      name?: string;
      /** The value that stood in where the stackup gave no permittivity. */
      erAssumed?: number;
    };

/** The layers from top copper to bottom copper; absent when the stackup does not describe a board to calculate with. */
export function calcLayers(stackup: StackupPlies): CalcLayer[] | undefined {
  const plies = stackup.plies.filter((ply) => ply.kind !== "mask");
  if (plies.length < 3 || plies[0]!.kind !== "copper" || plies.at(-1)!.kind !== "copper") return undefined;
  const layers: CalcLayer[] = [];
  for (const { name, kind, thickness, er } of plies) {
    if (kind === "copper") {
      layers.push({ kind, thickness, name });
      continue;
    }
    if (!(thickness > 0) || stackup.unset?.thickness.includes(name)) return undefined;
    const assumed = er === undefined || er === null || stackup.unset?.er.includes(name);
    layers.push({
      kind: "dielectric",
      thickness,
      er: er ?? ER_FALLBACK,
      type: kind === "prepreg" ? "prepreg" : "core",
      name,
      ...(assumed ? { erAssumed: ER_FALLBACK } : {}),
    });
  }
  return layers;
}
