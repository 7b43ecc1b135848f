// How the signals of a board are drawn whose chip has its pins close together. Every project starts with KiCad's Default
// class of 0.2 mm tracks, 0.2 mm apart: at a chip with a pin every 0.5 mm they shut each other in, whoever draws them.

import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { round3 } from "@gavrovesk/protocol/rounding";
import { joined } from "@gavrovesk/protocol/text";
import type { Fab } from "../fab/registry.js";
import { copperByNet } from "./checks/survey.js";
import type { LayoutFacts } from "./context.js";
import type { ClassRow } from "./model.js";
import { FINE_PADS, FINE_PITCH, finePitched } from "./stack.js";

/** How a class's tracks and vias are drawn, in mm. */
export interface Lines {
  width: number;
  clearance: number;
  via: NonNullable<ClassRow["via"]>;
}

/** What a project starts with (KiCad 9 and 10). */
export const USUAL: Lines = { width: 0.2, clearance: 0.2, via: { size: 0.6, drill: 0.3 } };

/** What does at such a chip: finer ones cost more at many fabs. */
const FINE: Lines = { width: 0.15, clearance: 0.15, via: { size: 0.5, drill: 0.3 } };

const EPS = 1e-6;

export const linesText = ({ width, clearance, via }: Lines): string =>
  `tracks of ${width} mm, ${clearance} mm apart, and vias of ${via.size}/${via.drill} mm`;

export interface FineChip {
  ref: string;
  /** From pin to pin, in mm. */
  pitch: number;
}

/** The chips with many pins so close together, by the board, or by what their footprints are called. */
export function fineChips({ netlist, board }: Pick<LayoutFacts, "netlist" | "board">): FineChip[] {
  const pins = new Map<string, number>();
  for (const { ref } of netlist?.nets.flatMap(({ nodes }) => nodes) ?? []) pins.set(ref, (pins.get(ref) ?? 0) + 1);
  const large = (netlist?.parts ?? []).filter(({ ref, dnp }) => isIc(ref) && !dnp && (pins.get(ref) ?? 0) >= FINE_PADS);
  if (large.length === 0) return [];
  const placed = new Map(board && finePitched(board).map(({ ref, pitch }) => [ref, pitch]));
  return large
    .flatMap(({ ref, footprint }) => {
      const pitch = placed.get(ref) ?? pitchNamed(footprint);
      return pitch !== null && pitch <= FINE_PITCH ? { ref, pitch } : [];
    })
    .sort((a, b) => a.pitch - b.pitch || naturalOrder(a.ref, b.ref));
}

/** KiCad's libraries and others name it: QFN-32-1EP_5x5mm_P0.5mm, QFN-32_L5.0-W5.0-P0.50. */
const pitchNamed = (footprint: string): number | null => Number(/[_-]P(\d*\.\d+)/.exec(footprint)?.[1]) || null;

/**
 * What signals need at such chips, as far as the fab makes it and the board's own rules allow it. Before a fab is chosen,
 * the vias that are typical are no limit: they would leave a signal or two without a way.
 */
export function fineLines(
  { board, boardRules: { minTrack, minClearance, via: least } }: Pick<LayoutFacts, "board" | "boardRules">,
  { capabilities }: Pick<Fab, "capabilities">,
): Lines {
  const { trace } = capabilities;
  const via = capabilities.typical ? { pad: FINE.via.size, drill: FINE.via.drill } : capabilities.via;
  const { track, space } = (board?.layers.copper ?? 2) > 2 ? trace.multilayer : trace.twoLayer;
  const drill = Math.max(FINE.via.drill, via.drill, least?.drill ?? 0);
  const ring = Math.max((via.pad - via.drill) / 2, least?.ring ?? 0);
  return {
    width: Math.max(FINE.width, track, minTrack ?? 0),
    clearance: Math.max(FINE.clearance, space, minClearance ?? 0),
    via: { size: Math.max(FINE.via.size, via.pad, least?.size ?? 0, round3(drill + 2 * ring)), drill },
  };
}

/** What to say of vias that not every fab makes, where none is chosen. */
export const unsureVia = (
  { capabilities: { typical, via } }: Pick<Fab, "capabilities">,
  { size }: Lines["via"],
): string =>
  typical && size < via.pad
    ? `. Many fabs make such vias, but no particular one is chosen, and typical is ${via.pad}/${via.drill} mm: tell the person`
    : "";

/** How the Default class draws, by the project. */
export function defaultLines({ classes }: Pick<LayoutFacts, "classes">): Lines {
  const own = classes.find(({ name }) => name === "Default");
  const length = (key: string, usual: number) => (typeof own?.[key] === "number" ? own[key] : usual);
  return {
    width: length("track_width", USUAL.width),
    clearance: length("clearance", USUAL.clearance),
    via: { size: length("via_diameter", USUAL.via.size), drill: length("via_drill", USUAL.via.drill) },
  };
}

/** What would leave signals more room that are drawn as `own`. */
export const finerThan = (own: Lines, fine: Lines): Partial<Lines> => ({
  ...(own.width > fine.width + EPS && { width: fine.width }),
  ...(own.clearance > fine.clearance + EPS && { clearance: fine.clearance }),
  ...(own.via.size > fine.via.size + EPS && { via: fine.via }),
});

export const isCoarser = (own: Lines, fine: Lines): boolean => Object.keys(finerThan(own, fine)).length > 0;

/**
 * What the Default class is to become for its signals, and why; null where it does, and where somebody has set it or
 * drawn signals by it.
 */
export function signalLines(
  facts: Pick<LayoutFacts, "netlist" | "board" | "boardRules" | "classes">,
  fab: Pick<Fab, "capabilities">,
  nets: readonly string[],
): (Lines & { why: string }) | null {
  if (linesText(defaultLines(facts)) !== linesText(USUAL)) return null;
  const chips = fineChips(facts);
  if (chips.length === 0) return null;
  const { board } = facts;
  const isDrawn = (net: string) =>
    copperByNet(board!)
      .get(net)
      ?.some(({ kind }) => kind !== "via");
  if (board && nets.some(isDrawn)) return null;
  const lines = fineLines(facts, fab);
  if (!isCoarser(USUAL, lines)) return null;
  const [{ ref, pitch }] = chips as [FineChip];
  const others = chips.length > 1 && `${chips.length - 1} more`;
  return {
    ...lines,
    why: `${linesText(lines)}, as ${joined([ref, others], " and ")} has a pin every ${pitch} mm: at KiCad's usual ${USUAL.width} mm its signals shut each other in${unsureVia(fab, lines.via)}`,
  };
}
