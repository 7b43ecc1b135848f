// Which of the fabs' published stackups a `stackup` operation writes, and with which plies.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import type { StackupPly } from "@gavrovesk/kicad/pcbops";
import { type BoardStackup, readStackup } from "@gavrovesk/kicad/stackup";
import type { StackupOp } from "./types.js";

/** A layer build that a fab sells. Lengths in mm. */
export interface StackupTemplate {
  name: string;
  /** Copper layers. */
  layers: number;
  /** What the board is sold as, not the sum of its plies. */
  thickness: number;
  /** Top to bottom; null where the fab publishes only the total. */
  plies: readonly TemplatePly[] | null;
}

export type TemplatePly =
  | { copper: number }
  /** A glass style such as "7628", and the thickness. */
  | { prepreg: string; t: number }
  | { core: number; er?: number };

/** The stackup data of all fabs. A fab is named by its id; none stands for any maker. */
export interface FabStackups {
  /** What a fab publishes. */
  of(fab: string | undefined): readonly StackupTemplate[];
  /** What all fabs publish. */
  held(): readonly StackupTemplate[];
  /** The template with plies to take when none is named: the fab's, else any. Two layers go by the thickness. */
  standard(fab: string | undefined, layers: number, thickness?: number): StackupTemplate | undefined;
  /** Null where the data gives none. */
  er(ply: TemplatePly): number | null;
  /** What the board is sold as. */
  nominalThickness(stackup: BoardStackup): number;
}

/** For a hub that holds no stackup data: every `stackup` operation is refused. */
export const NO_STACKUPS: FabStackups = {
  of: () => [],
  held: () => [],
  standard: () => undefined,
  er: () => null,
  nominalThickness: ({ thickness }) => thickness ?? 1.6,
};

export const sameTemplate = ({ name }: StackupTemplate, asked: string): boolean =>
  name.toLowerCase() === asked.trim().toLowerCase();

/** Throws `EditError` when there is none with its plies. */
export function stackupFor(board: BoardFile, op: StackupOp, stackups: FabStackups): StackupTemplate {
  const { count, template: asked, fab } = op;
  const found =
    asked === undefined
      ? stackups.standard(fab, count, stackups.nominalThickness(readStackup(board)))
      : (stackups.of(fab).find((one) => sameTemplate(one, asked)) ??
        stackups.held().find(({ name }) => name === asked));
  if (!found?.plies || found.layers !== count) {
    const named = asked === undefined ? "" : ` ${asked}`;
    throw new EditError(`stackup: no ${count}-layer stackup${named} with its plies in Vesk’s data.`);
  }
  return found;
}

export function templatePlies({ name, plies }: StackupTemplate, stackups: FabStackups): StackupPly[] {
  return (plies ?? []).map((ply) => {
    if ("copper" in ply) return { kind: "copper", thickness: ply.copper };
    const er = stackups.er(ply);
    const what = "prepreg" in ply ? `${ply.prepreg} prepreg` : "core";
    if (er === null) throw new EditError(`stackup: ${name}’s data gives no εr for its ${what}.`);
    return "prepreg" in ply
      ? { kind: "prepreg", thickness: ply.t, material: ply.prepreg, er }
      : { kind: "core", thickness: ply.core, material: "FR4", er };
  });
}
