// The board's stackup as the EM models and the 2D line solver take it. Missing material values are filled in, and said.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import type { EmLayer, EmPly, StackPly } from "@gavrovesk/kicad/em";
import { readStackup } from "@gavrovesk/kicad/stackup";
import type { MaskCoat } from "@gavrovesk/protocol/impedance";
import { rounded } from "@gavrovesk/protocol/rounding";
import { type CalcLayer, ER_FALLBACK } from "@gavrovesk/protocol/stackup";
import type { EmStackUsed } from "@gavrovesk/protocol/wire/em";

export interface EmStack {
  /** From top to bottom, without the solder masks. */
  stack: StackPly[];
  notes: string[];
  /** The plies with a value that was filled in. */
  assumed: Set<string>;
}

/** By outer copper layer. "default" leaves the coat to the line solver. */
export type BoardMasks = Map<string, MaskCoat | "default">;

export const FR4_TAND = 0.02;
/** The models draw copper as a sheet; the line solver needs some thickness, in mm. */
const THIN_COPPER = 0.001;

export function emStack(board: BoardFile): EmStack {
  const { plies, unset } = readStackup(board);
  const dielectrics = plies.filter(({ kind }) => kind !== "copper" && kind !== "mask");
  const lacking = (value: "er" | "tand") =>
    dielectrics.filter((ply) => ply[value] === null || unset[value].includes(ply.name)).map(({ name }) => name);
  const [noEr, noTand] = [lacking("er"), lacking("tand")];
  const notes = [];
  if (noEr.length > 0) notes.push(`The stackup gives no εr for some plies: ${ER_FALLBACK} is used`);
  if (noTand.length > 0) notes.push(`The stackup gives no loss tangent for some plies: FR-4's ${FR4_TAND} is used`);
  const stack = plies.flatMap(({ kind, name, thickness, er, tand }): StackPly | [] => {
    if (kind === "mask") return [];
    if (kind === "copper") return { kind, name, thickness };
    return { kind: "dielectric", name, thickness, er: er ?? ER_FALLBACK, tand: tand ?? FR4_TAND };
  });
  return { stack, notes, assumed: new Set([...noEr, ...noTand]) };
}

export function boardMasks(board: BoardFile): BoardMasks {
  const { top, bottom, copper } = readStackup(board);
  const layers = copperLayers(copper);
  const coat = (mask: typeof top) =>
    mask?.er == null ? "default" : { onCopper: mask.thickness, onLaminate: mask.thickness, er: mask.er };
  return new Map([
    [layers.at(-1)!, coat(bottom)],
    [layers[0]!, coat(top)],
  ]);
}

export const stackUsed = (
  model: { layers: EmLayer[]; plies: EmPly[]; floor?: EmLayer | null },
  assumed: ReadonlySet<string>,
): EmStackUsed => ({
  layers: model.layers.map(({ name, z }) => ({ name, z })),
  plies: model.plies.map((ply) => ({
    name: ply.name,
    thickness: thicknessOf(ply),
    er: ply.er,
    tand: ply.tand,
    // An antenna's model makes one ply of several, and joins their names so.
    assumed: ply.name.split(" + ").some((name) => assumed.has(name)),
  })),
  floor: model.floor?.name ?? null,
});

export const thicknessOf = ({ top, bottom }: Pick<EmPly, "top" | "bottom">): number => rounded(top - bottom, 3);

/** `thin` names the copper layer that is taken as a sheet. */
export const tlStack = (stack: readonly StackPly[], thin: string | null): CalcLayer[] =>
  stack.map((ply) => {
    const { name, thickness } = ply;
    if (ply.kind === "copper") return { kind: "copper", thickness: name === thin ? THIN_COPPER : thickness, name };
    return { kind: "dielectric", thickness, er: ply.er, type: /core/i.test(name) ? "core" : "prepreg", name };
  });
