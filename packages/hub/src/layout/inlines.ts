// The lines with an impedance to keep, and the parts in them. Between the pads of such a part the line goes on without
// copper of its own on the board: what is drawn there couples into it, though KiCad's DRC has nothing against that.

import { type BoardFile, type FootprintInfo, sideLayer } from "@gavrovesk/kicad/board";
import { strip } from "@gavrovesk/kicad/route";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import type { Point } from "@gavrovesk/protocol/point";
import type { NetGeometry } from "../design/copper/types.js";
import { padsByNet } from "./checks/survey.js";
import { isOnlyReported } from "./classify/interfaces.js";
import { CARRYING } from "./ipc.js";
import { isMatching, MOST_PINS } from "./roles/match.js";
import { isCap, isInductor, isJumper, isRes, toldOf } from "./roles/parts.js";

/** What the plan says of a net. */
export type LineOf = (net: string) => Pick<NetGeometry, "kind" | "controlled">;

/**
 * The nets of RF lines. A plan that keeps only one of them to an impedance may call the others signals: they lie behind
 * the parts of its match, and carry the same.
 */
export function radioLines(board: BoardFile, lineOf: LineOf): ReadonlySet<string> {
  const lines = new Set(board.netNames().filter((net) => lineOf(net).kind === "rf"));
  // Nets that are met on the way are walked too.
  for (const net of lines) {
    for (const { part } of padsByNet(board).get(net) ?? []) {
      const { reference: ref, value, libId: footprint, pads } = part;
      const beyond = pads.length === 2 ? pads.find((pad) => pad.net !== net)?.net : undefined;
      if (!beyond || !isMatching({ ref, value, footprint }) || isGround(beyond)) continue;
      const isSupply = CARRYING.includes(lineOf(beyond).kind ?? "signal");
      if (!isSupply && (padsByNet(board).get(beyond) ?? []).length <= MOST_PINS) lines.add(beyond);
    }
  }
  return lines;
}

/** Tells whether a net has an impedance to keep, or carries the same as one that has. */
export function controlledLines(board: BoardFile, lineOf: LineOf): (net: string | null | undefined) => net is string {
  const radio = radioLines(board, lineOf);
  return (net): net is string => {
    if (typeof net !== "string") return false;
    const { controlled, kind } = lineOf(net);
    return radio.has(net) || (controlled && !(kind === "diff" && isOnlyReported([net])));
  };
}

export interface PartInLine {
  part: FootprintInfo;
  /** On its two sides. */
  nets: [string, string];
  layer: string;
  /** The middles of its pads. */
  a: Point;
  b: Point;
  /** Its pads'. */
  width: number;
}

/** The parts between whose two pads a controlled line runs on. */
export function partsInLines(
  board: BoardFile,
  isControlled: (net: string | null | undefined) => net is string,
): PartInLine[] {
  return board.footprints().flatMap((part) => {
    const [a, b] = part.pads;
    if (part.pads.length !== 2 || !isControlled(a!.net) || !isControlled(b!.net) || a!.net === b!.net) return [];
    const nets: PartInLine["nets"] = [a!.net, b!.net];
    return { part, nets, layer: sideLayer(part.side), a: a!.at, b: b!.at, width: Math.min(...a!.size) };
  });
}

/** Where such a line runs on between the pads of a resistor or the like, on that one's own side. */
export const gapsInLines = (
  board: BoardFile,
  lineOf: LineOf,
): (Pick<PartInLine, "nets" | "layer"> & { ref: string; polygon: Point[] })[] =>
  partsInLines(board, controlledLines(board, lineOf)).flatMap(({ part, nets, layer, a, b, width }) => {
    const told = toldOf(part);
    const isIn = [isRes, isCap, isInductor, isJumper].some((is) => is(told));
    return isIn ? { ref: part.reference, nets, layer, polygon: strip(a, b, width / 2) } : [];
  });
