// What any fab publishes for the calculator: the layer builds it sells, and its least track and space. Lengths in mm.

import type { TraceRules } from "@gavrovesk/protocol/impedance";

export interface StackupTemplate {
  /** Unique without regard to case. */
  name: string;
  /** Copper layers. */
  layers: number;
  /** What the board is sold as, not the sum of its plies. */
  thickness: number;
  /** Copper weights in oz. */
  outerOz?: number;
  innerOz?: number;
  /** The one that the fab's form offers first for its layer count. */
  default?: boolean;
  /** What the fab's order page says; for the record. */
  expedited?: boolean;
  fee?: readonly number[];
  charge?: boolean;
  /** The sum of the plies. */
  total?: number;
  /** Top to bottom; null where only the total is known. */
  plies: readonly TemplatePly[] | null;
  /** The id of the page it comes from, and when that was read. */
  source?: string;
  checked?: string;
  /** Shown where templates are listed. */
  note?: string;
  /** Why a ply is in doubt; shown with every calculation. */
  plyNote?: string;
}

export type TemplatePly =
  | { copper: number }
  /** A glass style such as "7628", and the thickness. */
  | { prepreg: string; t: number }
  /** `er` is what the fab's calculator takes for a two-layer board's core. */
  | { core: number; er?: number };

export interface TraceMinimum {
  track: number;
  space: number;
  /** The boards it holds for, in words. */
  boards: string;
}

export const sameTemplate = ({ name }: StackupTemplate, asked: string): boolean =>
  name.toUpperCase() === asked.trim().toUpperCase();

export function traceMinimum({ twoLayer, multilayer }: TraceRules, coppers: number): TraceMinimum {
  return coppers > 2 ? { ...multilayer, boards: "multilayer boards" } : { ...twoLayer, boards: "1–2 layer boards" };
}
