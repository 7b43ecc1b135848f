// What a board says about its layers, and how many copper layers its design should have. Lengths are mm, areas mm².

import { type BoardFile, copperLayers, type FootprintInfo, type PadInfo } from "@gavrovesk/kicad/board";
import { boardOutline, polygonArea } from "@gavrovesk/kicad/geometry";
import { copperItems, padArea, wholePads } from "@gavrovesk/kicad/route";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { once } from "@gavrovesk/kicad/util";
import { allZones, pours } from "@gavrovesk/kicad/zones";
import type { Box } from "@gavrovesk/protocol/box";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { Netlist, NetlistNet } from "@gavrovesk/protocol/kicad/reports";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round2 } from "@gavrovesk/protocol/rounding";
import type { Fab } from "../fab/registry.js";
import { isFree } from "./classify/interfaces.js";
import { outlineJoints } from "./edges.js";
import { overlaps } from "./floorplan/boxes.js";
import type { ClassRow, LayerPlan } from "./model.js";
import { rule } from "./rules.js";

export interface BoardStack {
  copper: number;
  /** The copper layers, front to back. */
  layers: string[];
  /** Without the solder masks; empty for a board without a stackup. */
  plies: {
    name: string;
    type: "copper" | "core" | "prepreg";
    thickness: number;
    er: number | null;
    material: string | null;
    tand: number | null;
  }[];
  thickness: number | null;
}

export interface LayerUse {
  layer: string;
  /** The filled area by net; copper without a net is under the empty name. */
  fills: Map<string, number>;
  /** Their length, an arc counting by its chord. */
  tracks: number;
}

export interface PadDensity {
  pads: number;
  areaCm2: number | null;
  perCm2: number | null;
  /** Such as "U1 (0.5 mm, 48 pads)". */
  finePitch: string[];
  /** Of the deepest ball-grid array, from its edge to its centre. */
  bgaRows: number;
}

export interface LayerAdvice {
  count: 2 | 4 | 6;
  reasons: string[];
}

export type DefaultRole = Omit<LayerPlan["roles"][number], "net">;

export function boardStack(board: BoardFile): BoardStack {
  const { copper, plies, thickness } = readStackup(board);
  return {
    copper,
    layers: copperLayers(copper),
    plies: plies.flatMap(({ name, kind, thickness, er, material, tand }) =>
      kind === "mask" ? [] : { name, type: kind, thickness, er, material, tand },
    ),
    thickness,
  };
}

/** The area inside the largest chain of Edge.Cuts, closed or not; cut-outs are not taken off. */
export function outlineArea(board: BoardFile): number | null {
  const joints = outlineJoints(boardOutline(board).chords);
  const seen = new Set<string>();
  let largest: number | null = null;
  for (const start of joints.keys()) {
    const points: Point[] = [];
    for (let key: string | undefined = start; key !== undefined && !seen.has(key); ) {
      seen.add(key);
      points.push(joints.get(key)!.at);
      key = joints.get(key)!.to.find((next) => !seen.has(next));
    }
    if (points.length >= 3) largest = Math.max(largest ?? 0, polygonArea(points));
  }
  return largest;
}

/** Every copper layer, front to back. */
export function layerUse(board: BoardFile): LayerUse[] {
  const use = new Map(
    copperLayers(board.layers.copper).map((layer) => [layer, { layer, fills: new Map<string, number>(), tracks: 0 }]),
  );
  for (const zone of allZones(board).filter(({ keepout }) => !keepout)) {
    for (const [layer, area] of zone.area) {
      const fills = use.get(layer)?.fills;
      fills?.set(zone.net ?? "", (fills.get(zone.net ?? "") ?? 0) + area);
    }
  }
  for (const { kind, layers, points } of copperItems(board)) {
    const layer = kind !== "via" && use.get(layers[0]!);
    if (layer) layer.tracks += distance(points[0]!, points.at(-1)!);
  }
  return [...use.values()].map(({ layer, fills, tracks }) => ({
    layer,
    fills: new Map([...fills].map(([net, area]) => [net, round2(area)])),
    tracks: round2(tracks),
  }));
}

/** With ground on more than this share of the board, a layer's lines are coplanar. */
const POURED = 0.1;

/** Whether a layer's lines have ground beside them: as poured, or as planned while nothing is poured on that layer. */
export function isCoplanar(
  layer: string,
  use: readonly LayerUse[],
  area: number | null,
  isGround: (net: string) => boolean,
  plan: Pick<LayerPlan, "roles"> | null,
): boolean {
  const fills = [...(use.find((each) => each.layer === layer)?.fills ?? [])];
  if (fills.length > 0) return !!area && fills.some(([net, fill]) => isGround(net) && fill > POURED * area);
  const planned = plan?.roles.find((role) => role.layer === layer);
  return planned?.net ? isGround(planned.net) : planned?.role === "ground";
}

/**
 * The gap between a line and the ground poured beside it: the greatest of the line's own clearance, the pour's
 * and that of the ground's net.
 */
export function pourGap(
  board: BoardFile,
  layer: string,
  isGround: (net: string) => boolean,
  clearanceOf: (net: string) => number,
  own: number,
): number {
  const grounds = pours(board).filter(({ net }) => isGround(net));
  const main = greatest(grounds, ({ area }) => area.get(layer) ?? 0);
  const pour = main?.area.has(layer) ? main : null;
  const net = pour?.net ?? board.netNames().find(isGround);
  return Math.max(own, pour?.clearance ?? 0, net === undefined ? 0 : clearanceOf(net));
}

/** From so many pads on, this close together, a part counts as one of fine pitch. */
export const FINE_PADS = 24;
export const FINE_PITCH = 0.500001;

export function density(board: BoardFile): PadDensity {
  const footprints = outerPadsOn(board);
  const pads = sum(footprints.map(({ own }) => own.length));
  const finePitch = finePitched(board).map(({ ref, pitch, pads }) => `${ref} (${pitch} mm, ${pads} pads)`);
  let bgaRows = 0;
  for (const { footprint, own } of footprints) {
    const smd = own.filter(({ type }) => type === "smd");
    if (/BGA/i.test(footprint.libId))
      bgaRows = Math.max(bgaRows, Math.floor(new Set(smd.map(({ at }) => round2(at[1]))).size / 2));
  }
  const area = outlineArea(board);
  const areaCm2 = area === null ? null : round2(area / 100);
  return { pads, areaCm2, perCm2: areaCm2 ? round2(pads / areaCm2) : null, finePitch, bgaRows };
}

/** The parts of fine pitch, in file order. */
export const finePitched = once((board: BoardFile): { ref: string; pitch: number; pads: number }[] =>
  outerPadsOn(board).flatMap(({ footprint, own }) => {
    const smd = own.filter(({ type }) => type === "smd");
    const pitch = smd.length >= FINE_PADS ? pitchOf(smd) : Number.POSITIVE_INFINITY;
    return pitch <= FINE_PITCH ? { ref: footprint.reference, pitch: round2(pitch), pads: smd.length } : [];
  }),
);

const outerPadsOn = once((board: BoardFile) =>
  board.footprints().map((footprint) => ({ footprint, own: outerPads(footprint) })),
);

/**
 * A footprint's pads without what lies in them: an exposed pad has its thermal vias there, and pieces for the paste.
 */
function outerPads(footprint: FootprintInfo): PadInfo[] {
  const whole: { pad: PadInfo; box: Box }[] = [];
  for (const pad of wholePads(footprint).toSorted((a, b) => padArea(b) - padArea(a))) {
    const { box } = pad;
    const isPiece = whole.some((other) => other.pad.number === pad.number && overlaps(other.box, box, 0));
    if (pad.type !== "np_thru_hole" && pad.number !== "" && !isPiece) whole.push({ pad, box });
  }
  return whole.map(({ pad }) => pad);
}

/** Pads that lie on top of each other are one. */
function pitchOf(pads: readonly PadInfo[]): number {
  let least = Number.POSITIVE_INFINITY;
  for (const [i, { at }] of pads.entries())
    for (let j = 0; j < i; j++) least = Math.min(least, distance(at, pads[j]!.at) || least);
  return least;
}

/** @param netlist tells which of the high-current rows only a relay or a switch turns on: these have no hot loop */
export function recommendLayers(
  { perCm2, finePitch, bgaRows }: PadDensity,
  rows: readonly Pick<ClassRow, "id" | "kind" | "target" | "pairs" | "nets">[],
  { call, capabilities: { impedance }, stackups }: Pick<Fab, "call" | "capabilities" | "stackups">,
  netlist: Netlist | null,
): LayerAdvice {
  const { two, six } = rule("LW-205").params;
  const controlled = rows.filter((row) => (row.kind === "rf" || row.kind === "diff") && row.target && !isFree(row));
  const isSwitchedFast = ({ nodes }: NetlistNet) => nodes.some(({ ref }) => isIc(ref) || prefixOf(ref) === "Q");
  const fast = new Set((netlist?.nets ?? []).flatMap((net) => (isSwitchedFast(net) ? net.name : [])));
  const power = rows.filter(
    ({ kind, nets }) =>
      kind === "switching" || (kind === "high-current" && (!netlist || nets.some((net) => fast.has(net)))),
  );
  const ids = (some: typeof rows) => some.map(({ id }) => id).join(", ");
  const reasons: string[] = [];
  const offered = impedance && `${call} controls impedance on ${impedance.min} layers and more, and `;
  if (controlled.length > 0)
    reasons.push(
      `controlled impedance (${ids(controlled)}): ${offered ?? ""}a controlled line needs a plane next to it`,
    );
  if (power.length > 0)
    reasons.push(`switching or high-current nets (${ids(power)}): an unbroken ground plane under the hot loops`);
  if (finePitch.length > 0)
    reasons.push(`packages at 0.5 mm pitch or finer with 24+ pins (${finePitch.join(", ")}): escape room and a plane`);

  const matched = controlled.filter(({ kind, target }) => kind === "diff" && target!.ohms <= 100);
  const pairs = sum(matched.map((row) => row.pairs.length || 1));
  const dense = `${perCm2} pads per cm²`;
  const advice = (count: LayerAdvice["count"], reason: string) => ({ count, reasons: [...reasons, reason] });
  if ((perCm2 ?? 0) > six) return advice(6, `${dense} (above ${six})`);
  if (bgaRows >= 3) return advice(6, `a BGA with ${bgaRows} rows`);
  if (pairs >= 4) return advice(6, `${pairs} high-speed controlled pairs`);
  if (perCm2 === null)
    return reasons.length > 0
      ? { count: 4, reasons }
      : advice(4, `four layers: the standard${stackups === null ? "" : `, and ${call}’s default stackup`}`);
  if (perCm2 > two) return advice(4, `${dense} (${two} to ${six}: four layers)`);
  if (reasons.length > 0) return advice(4, dense);
  return advice(2, `${dense} with no controlled, switching or fine-pitch parts: two layers are enough`);
}

/** What each layer is for, front to back. Any count but 2 and 4 gets the plan for six. */
export function defaultRoles(count: number, use: readonly LayerUse[] = []): DefaultRole[] {
  const row = (layer: string, role: DefaultRole["role"], direction: DefaultRole["direction"] = null) => ({
    layer,
    role,
    direction,
  });
  const front = row("F.Cu", "signal", "h");
  if (count === 2) return [front, row("B.Cu", "ground", "v")];
  const isRouted = use.some(({ layer, tracks }) => layer === "In2.Cu" && tracks > 0);
  const inner =
    count === 4
      ? [row("In2.Cu", isRouted ? "mixed" : "power")]
      : [row("In2.Cu", "signal", "h"), row("In3.Cu", "power"), row("In4.Cu", "ground")];
  return [front, row("In1.Cu", "ground"), ...inner, row("B.Cu", "signal", "v")];
}
