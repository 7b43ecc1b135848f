// Which of the fabs' published stackups a `stackup` operation writes, and with which plies.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import type { StackupPly } from "@gavrovesk/kicad/pcbops";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { type StackupTemplate, sameTemplate, type TemplatePly } from "@gavrovesk/tline/fab/template";
import { nominalThickness } from "../../fab/matching.js";
import type { Fab } from "../../fab/registry.js";
import { defaultFabTemplate, heldTemplates, plyEr, templatesOf } from "../../fab/stackups.js";
import type { StackupOp } from "./types.js";
import type { Fields, Need } from "./values.js";

/** A fab as far as its stackups go. */
export type StackupMaker = Pick<Fab, "id" | "stackups">;

/** The stackup data of all fabs. No fab stands for any maker. */
export interface FabStackups {
  /** What a fab publishes. */
  of(fab: StackupMaker | undefined): readonly StackupTemplate[];
  /** What all fabs publish. */
  held(): readonly StackupTemplate[];
  /** The template with plies to take when none is named: the fab's, else any. Two layers go by the thickness. */
  standard(fab: StackupMaker | undefined, layers: number, thickness?: number): StackupTemplate | undefined;
  /** Null where the data gives none. */
  er(ply: TemplatePly): number | null;
}

export const FAB_STACKUPS: FabStackups = {
  of: templatesOf,
  held: heldTemplates,
  standard: defaultFabTemplate,
  er: plyEr,
};

/** The name of the template that a `stackup` writes; a board of two layers chooses its own by its thickness. */
export function askedTemplate(
  { count, template }: Fields,
  need: Need,
  fab: StackupMaker | undefined,
  stackups: FabStackups,
): string | undefined {
  const layers = count as number;
  if (template === undefined) {
    const standard = stackups.standard(fab, layers);
    need(standard !== undefined, `no ${layers}-layer stackup in Vesk’s data`);
    return layers > 2 ? standard!.name : undefined;
  }
  const offered = stackups.of(fab).filter((one) => one.layers === layers && one.plies !== null);
  need(
    offered.length > 0,
    `template: the fab publishes no ${layers}-layer stackups; leave template out for Vesk’s default`,
  );
  const found = typeof template === "string" ? offered.find((one) => sameTemplate(one, template)) : undefined;
  const names = offered.slice(0, 6).map(({ name }) => name);
  need(
    found !== undefined,
    `template is one of the fab’s ${layers}-layer stackups with its plies (${names.join(", ")}${offered.length > 6 ? "…" : ""})`,
  );
  return found!.name;
}

/** Throws `EditError` when there is none with its plies. */
export async function stackupFor(board: BoardFile, op: StackupOp, stackups: FabStackups): Promise<StackupTemplate> {
  const { count, template: asked } = op;
  // Every edit's thread loads this module, and few of them need the registry with its schemas.
  const fab = op.fab === undefined ? undefined : (await import("../../fab/registry.js")).fabOf(op.fab);
  const found =
    asked === undefined
      ? stackups.standard(fab, count, nominalThickness(readStackup(board)))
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
