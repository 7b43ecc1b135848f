// What the line calculator is asked and what it answers. Lengths are in mm, impedances in Ω, frequencies in GHz and
// delays in ps/mm.

import type { CalcLayer } from "./stackup.js";

/** In the order of every list that a person sees. */
export const STRUCTURES = [
  "microstrip",
  "cpwg",
  "stripline",
  "diff-microstrip",
  "diff-cpwg",
  "diff-stripline",
] as const;

export type LineStructure = (typeof STRUCTURES)[number];

export const isPair = (structure: LineStructure): boolean => structure.startsWith("diff-");

export const isStripline = (structure: LineStructure): boolean =>
  structure === "stripline" || structure === "diff-stripline";

/** A stripline may have coplanar ground too, but is not coplanar in this sense. */
export const isCoplanar = (structure: LineStructure): boolean => structure === "cpwg" || structure === "diff-cpwg";

/** Between a track and the coplanar ground beside it. */
export interface Gaps {
  /** The least; null without such ground. */
  g: number | null;
  /** The greatest, where they differ from side to side or along the track; null where one side has no such ground. */
  gMax?: number | null;
}

/** The least and the greatest where they differ, which may be infinite. */
export const gapsOf = ({ g, gMax }: Gaps): number[] =>
  g === null ? [] : gMax === undefined ? [g] : [g, gMax ?? Number.POSITIVE_INFINITY];

export const gapsText = (gaps: Gaps): string => gapsOf(gaps).map(gapText).join("–");

/** "0.3 mm", and with ground beside it "0.3 / 0.2 mm" or "0.3 / 0.2–0.5 mm". */
export const lineSize = ({ w, ...gaps }: Gaps & { w: number }): string =>
  gaps.g === null ? `${w} mm` : `${w} / ${gapsText(gaps)} mm`;

export const gapText = (mm: number): string => (Number.isFinite(mm) ? `${mm}` : "∞");

/** A track's width, the gap inside a pair, or the gap to coplanar ground. */
export type LineDimension = "w" | "s" | "g";

/** A copper layer by its place: 1, "L1" or "F.Cu" for the top one. The layers' own names play no part. */
export type CopperReference = number | string;

/** Which of a fab's permittivities to take: those on its pages, or those its own calculator uses. */
export type DkSource = "published" | "calculator";

export type ImpedanceMethod = "field" | "closed-form";

export interface ImpedanceInput {
  structure: LineStructure;
  /** A fab's template, or layers from the top copper to the bottom copper. */
  stackup: { template: string; dk?: DkSource } | { layers: readonly CalcLayer[] };
  layer: CopperReference;
  /** The reference planes; by default the copper layers next to the line's. */
  refs?: readonly CopperReference[];
  w?: number;
  s?: number;
  g?: number;
  /** The track's copper thickness; by default its layer's. */
  t?: number;
  /** One permittivity for every dielectric, in place of the stackup's. */
  er?: number;
  /** Outer layers only; by default the fab's. */
  mask?: "jlcpcb" | "jlcpcb-calculator" | "none" | MaskCoat;
  /** The target is Z0, or Zdiff for a pair. */
  solve?: { for: LineDimension; target: number; min?: number; max?: number };
  /** By default "field". */
  method?: ImpedanceMethod;
  /** The signal's frequency, for a microstrip's dispersion. */
  f?: number;
  /** Added by the hub, never by a client. Without it JLCPCB's data stands in. */
  fab?: ImpedanceFab;
}

export interface ImpedanceFab {
  /** How a sentence names the fab. */
  call: string;
  mask: MaskCoat;
  rules: TraceRules;
}

/** The narrowest track and space that a fab makes. */
export interface TraceRules {
  twoLayer: { track: number; space: number };
  multilayer: { track: number; space: number };
}

export interface ImpedanceResult extends LineValues {
  structure: LineStructure;
  method: ImpedanceMethod;
  /** A pair's is the odd mode's. */
  delay: number;
  delayEven: number | null;
  /** The closed form's values, whatever the method. */
  estimate: LineEstimate;
  /** The line as it was solved. */
  model: {
    stackup: string;
    layer: string;
    refs: string[];
    w: number;
    s: number | null;
    g: number | null;
    t: number;
    below: Ply[];
    above: Ply[] | null;
    /** Striplines only. */
    fill: number | null;
    mask: MaskCoat | null;
    notes: string[];
  };
  flags: LineFlag[];
  solver: SolverCounts | null;
  synthesis: SynthesisResult | null;
  dispersion: Dispersion | null;
}

/** A single line has `z0` and `eeff`; a pair has all but `z0`. */
export interface LineValues {
  z0: number | null;
  zdiff: number | null;
  zcm: number | null;
  zodd: number | null;
  zeven: number | null;
  /** A pair's is the odd mode's, in which a differential signal travels. */
  eeff: number;
  eeffEven: number | null;
}

export interface LineEstimate extends LineValues {
  /** The closed form's name, for people. */
  model: string;
  flags: LineFlag[];
}

/** A note on how far a result can be trusted. */
export interface LineFlag {
  /** Conditions of one kind share a code. */
  code: string;
  level: "warn" | "info";
  /** One sentence without its full stop. */
  text: string;
}

/** A dielectric layer between a line and one of its planes. */
export interface Ply {
  thickness: number;
  er: number;
  /** For display only. */
  name?: string;
}

/** Solder mask: its thickness over copper and over bare laminate. */
export interface MaskCoat {
  onCopper: number;
  onLaminate: number;
  er: number;
  /** Not the fab's own figures, as it states none. */
  typical?: boolean;
}

export interface SolverCounts {
  /** Of the last mode's grid. */
  nodes: number;
  /** Of all modes together. */
  iterations: number;
  ms: number;
}

export interface SynthesisResult {
  for: LineDimension;
  target: number;
  value: number;
  /** The impedance at `value`. */
  z: number;
  /** False only when the target lies beyond the range: a search that stopped short of it is still reachable. */
  reachable: boolean;
  reason: string | null;
  evaluations: number;
}

/** The effective permittivities at the signal's frequency. */
export interface Dispersion {
  f: number;
  eeff: number;
  eeffEven: number | null;
}
