// Reads a board's physical stackup as one plain record. Never trust a ply's numbers alone: a ply named in `unset` has
// defaults where the board gives nothing. Each of a dielectric's sublayers counts in series.
import { type OwnNames, ownNames } from "@gavrovesk/protocol/kicad/layers";
import { type BoardStackup, emptyStackup } from "@gavrovesk/protocol/stackup";
import { type BoardFile, kiRound } from "./board.js";
import { atomsOf, type CstList, child, childrenOf, firstOf } from "./cst.js";
import { numberOf } from "./util.js";

export type { BoardStackup, SolderMask, StackupGap, StackupPly } from "@gavrovesk/protocol/stackup";

/** The εr of FR-4, taken for a dielectric that gives none. */
export const ER_FALLBACK = 4.5;
/** In mm (1 oz), taken for a copper layer that gives no thickness. */
export const COPPER_DEFAULT = 0.035;

export interface Sublayer {
  thickness: number | undefined;
  er: number | null;
  tand: number | null;
  material: string | null;
}

/** The layers that a board gives names of their own. */
export const boardNames = (board: BoardFile): OwnNames =>
  ownNames([...board.layerNames].map(([shown, layer]) => [layer, shown]));

export function readStackup(board: BoardFile): BoardStackup {
  const setup = child(board.root, "setup") ?? board.root;
  const general = child(board.root, "general") ?? board.root;
  const stackup = child(setup, "stackup");
  const names = boardNames(board);
  const read: BoardStackup = {
    ...emptyStackup(),
    source: stackup ? "board" : "none",
    thickness: numberIn(general, "thickness") ?? null,
    copper: board.layers.copper,
    ...(names.length > 0 && { names }),
  };
  if (stackup === undefined) return read;

  const { plies, unset } = read;
  let gap: { from: string; layers: Sublayer[] } | undefined;
  for (const layer of childrenOf(stackup, "layer")) {
    const name = atomsOf(layer)[0] ?? "";
    const type = (firstOf(layer, "type") ?? "").toLowerCase();
    const layers = sublayers(layer);
    if (type === "copper") {
      if (gap) read.gaps.push({ from: gap.from, to: name, ...combined(gap.layers) });
      gap = { from: name, layers: [] };
      const thickness = layers[0]?.thickness;
      if (thickness === undefined) unset.thickness.push(name);
      const ply = { thickness: rounded(thickness ?? COPPER_DEFAULT, 4), er: null, tand: null, material: null };
      plies.push({ name, kind: "copper", ...ply, sublayers: 1 });
    } else if (type === "core" || type === "prepreg" || type === "dielectric") {
      if (layers.length === 0) layers.push({ ...BLANK });
      if (layers.some(({ er }) => er === null)) unset.er.push(name);
      if (layers.some(({ tand }) => tand === null)) unset.tand.push(name);
      if (layers.some(({ thickness }) => thickness === undefined)) unset.thickness.push(name);
      const kind = type === "prepreg" ? "prepreg" : "core";
      plies.push({ name, kind, ...combined(layers), sublayers: layers.length });
      gap?.layers.push(...layers);
    } else if (type === "top solder mask" || type === "bottom solder mask") {
      const { thickness = 0, er, tand, material } = layers[0] ?? BLANK;
      const mask = { thickness: rounded(thickness, 4), er };
      const colour = firstOf(layer, "color");
      plies.push({ name, kind: "mask", ...mask, tand, material, sublayers: 1, ...(colour && { colour }) });
      read[type === "top solder mask" ? "top" : "bottom"] = mask;
    }
  }
  const lacking = new Set([...unset.er, ...unset.tand, ...unset.thickness]);
  read.missing = plies.map(({ name }) => name).filter((name) => lacking.has(name));
  const finish = firstOf(stackup, "copper_finish");
  read.finish = finish === undefined || finish === "" || finish === "None" ? null : finish;
  read.impedance = firstOf(stackup, "dielectric_constraints") === "yes";
  return read;
}

const BLANK: Sublayer = { thickness: undefined, er: null, tand: null, material: null };

/** The sublayers of one of the stackup's layers; none when it gives no values. A bare "addsublayer" parts them. */
export function sublayers(layer: CstList): Sublayer[] {
  let current = { ...BLANK };
  const found = [current];
  for (const item of layer.items) {
    if (item.kind === "atom") {
      if (item.quoted || item.value !== "addsublayer") continue;
      current = { ...BLANK };
      found.push(current);
    } else if (item.name === "thickness") current.thickness = firstNumber(item);
    else if (item.name === "epsilon_r") current.er = firstNumber(item) ?? null;
    else if (item.name === "loss_tangent") current.tand = firstNumber(item) ?? null;
    else if (item.name === "material") current.material = atomsOf(item)[0] ?? null;
  }
  return found.filter(
    ({ thickness, er, tand, material }) => thickness !== undefined || er !== null || tand !== null || material !== null,
  );
}

/** The εr and loss tangent of sublayers that lie on each other, as plate capacitors in series. */
export function series(layers: readonly Sublayer[]): { er: number | null; tand: number | null } {
  let height = 0;
  /** The sum of h / εr, of all and of those that give a loss tangent. */
  let inverse = 0;
  let lossy = 0;
  let loss = 0;
  for (const { thickness = 0, er, tand } of layers) {
    if (!(thickness > 0)) continue;
    const share = thickness / (er ?? ER_FALLBACK);
    height += thickness;
    inverse += share;
    if (tand === null) continue;
    lossy += share;
    loss += share * tand;
  }
  const firstEr = layers.find(({ er }) => er !== null)?.er ?? null;
  const firstTand = layers.find(({ tand }) => tand !== null)?.tand ?? null;
  return {
    er: firstEr !== null && height > 0 ? height / inverse : firstEr,
    tand: firstTand !== null && lossy > 0 ? loss / lossy : firstTand,
  };
}

/** Sublayers as one. */
function combined(layers: readonly Sublayer[]) {
  const { er, tand } = series(layers);
  return {
    thickness: rounded(
      layers.reduce((sum, { thickness = 0 }) => sum + thickness, 0),
      4,
    ),
    er: er === null ? null : rounded(er, 3),
    tand: tand === null ? null : rounded(tand, 4),
    material: layers.find(({ material }) => material)?.material ?? null,
  };
}

/** To so many decimals, halves away from zero. */
const rounded = (value: number, decimals: number) => kiRound(value * 10 ** decimals) / 10 ** decimals;

function numberIn(list: CstList, name: string): number | undefined {
  const item = child(list, name);
  return item && firstNumber(item);
}

/** A list's first atom when it is a number. */
function firstNumber(list: CstList): number | undefined {
  const value = numberOf(atomsOf(list)[0], Number.NaN);
  return Number.isFinite(value) ? value : undefined;
}
