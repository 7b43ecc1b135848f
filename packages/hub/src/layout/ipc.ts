// The design tables that copper is sized by: IPC-2221's width for a current, what a via carries, and IPC-2221B's
// spacing for a voltage. Lengths are mm, currents A, rises °C, copper weights ounces per square foot.

import type { ClassKind } from "@gavrovesk/protocol/layout";
import { round3 } from "@gavrovesk/protocol/rounding";
import { rule } from "./rules.js";

/** The kinds of nets whose tracks are as wide as their current asks for. */
export const CARRYING: readonly ClassKind[] = ["power", "high-current", "high-voltage", "switching"];

/** The cautious rise of a track, in °C. */
export const COOL = 10;

export type LayerModel = "outer" | "inner";

/** Of IPC-2221B's Table 6-1: internal conductors, external ones uncoated up to 3050 m, and external ones coated. */
export type SpacingColumn = "B1" | "B2" | "B4";

const MILS_PER_MM = 1000 / 25.4;
/** The thickness of copper of one ounce per square foot. */
export const OUNCE = 0.035;

/** At a rise of 10 °C on 1 oz copper, by finished drill (TI SLVA959B, Table 3-1). */
const VIA_CURRENT = [
  { drill: 0.15, amps: 0.2 },
  { drill: 0.2, amps: 0.55 },
  { drill: 0.25, amps: 0.81 },
  { drill: 0.3, amps: 0.84 },
  { drill: 0.4, amps: 1.1 },
];

export const MOST_PER_VIA = VIA_CURRENT.at(-1)!;

const TABLE_6_1 = [
  { upTo: 15, B1: 0.05, B2: 0.1, B4: 0.05 },
  { upTo: 30, B1: 0.05, B2: 0.1, B4: 0.05 },
  { upTo: 50, B1: 0.1, B2: 0.6, B4: 0.13 },
  { upTo: 100, B1: 0.1, B2: 0.6, B4: 0.13 },
  { upTo: 150, B1: 0.2, B2: 0.6, B4: 0.4 },
  { upTo: 170, B1: 0.2, B2: 1.25, B4: 0.4 },
  { upTo: 250, B1: 0.2, B2: 1.25, B4: 0.4 },
  { upTo: 300, B1: 0.2, B2: 1.25, B4: 0.4 },
  { upTo: 500, B1: 0.25, B2: 2.5, B4: 0.8 },
];

/** Added for every volt beyond the table's last row. */
const PER_VOLT = { B1: 0.0025, B2: 0.005, B4: 0.00305 };

/** By the chart's formula I = k · ΔT^0.44 · A^0.725, with A in square mils. */
export function ipcWidth(current: number, deltaT: number, layer: LayerModel = "outer", ounces = 1): number {
  if (!(current > 0)) return 0;
  const k = layer === "outer" ? 0.048 : 0.024;
  const section = (current / (k * deltaT ** 0.44)) ** (1 / 0.725);
  return section / (ounces * OUNCE * MILS_PER_MM) / MILS_PER_MM;
}

/** Rounded up to 0.05 mm. */
const widened = (width: number) => Math.ceil(width / 0.05 - 1e-9) * 0.05;

/** The width rounded up, and no less than the floor. */
export function classWidth(
  current: number,
  deltaT: number,
  floor: number,
  layer: LayerModel = "outer",
  ounces = 1,
): number {
  return round3(Math.max(floor, widened(ipcWidth(current, deltaT, layer, ounces))));
}

/**
 * A supply's track, or a load's, is 1 mm wide per ampere up to here: little drop, and room for what a fuse lets
 * through.
 */
const SUPPLY = 0.5;

/** The width for a class's current, at least that which its tracks are held to. */
export const widthForKind = (kind: ClassKind, current: number, deltaT: number, floor: number): number =>
  Math.max(classWidth(current, deltaT, floor), practiceWidth(kind, current));

/** How wide a class's tracks are at least for what they carry, in mm: narrower ones are told of. */
export const leastWidth = (
  kind: ClassKind,
  current: number,
  deltaT: number,
  layer: LayerModel = "outer",
  ounces = 1,
): number =>
  Math.max(
    ipcWidth(current, deltaT, layer, ounces),
    kind === "switching" ? current * rule("LW-601").params.converter : 0,
  );

function practiceWidth(kind: ClassKind, current: number): number {
  const supply = Math.min(current, SUPPLY);
  if (kind === "power" || kind === "high-current") return round3(widened(supply));
  // A coil's peaks are higher than the current that is given.
  return kind === "switching" ? round3(widened(Math.max(supply, current * rule("LW-601").params.converter))) : 0;
}

/** What such a width rests on. `floor` is that of a class without a current, and `ipc` names the standard's. */
export function widthBasis(kind: ClassKind, current: number, width: number, floor: number, ipc: string): string {
  const isPractice = width === practiceWidth(kind, current);
  const perAmpere = `1 mm per ampere, up to ${SUPPLY} mm`;
  if (kind === "switching") return `a converter's path${isPractice && width <= SUPPLY ? `: ${perAmpere}` : ""}`;
  if (isPractice) return `a ${kind === "power" ? "supply" : "load"}'s ${perAmpere}`;
  return width === floor ? "the board’s default track width" : ipc;
}

export function viaCurrent(drill: number): number {
  return VIA_CURRENT.findLast((row) => row.drill <= drill + 1e-9)?.amps ?? 0;
}

/** Up to this voltage any clearance that a fab can make will do. */
const LOW_VOLTS = 30;

/** What a class's exposed outer copper keeps from others at a voltage; 0 at a low one. */
export const classSpacing = (voltage: number | null): number =>
  voltage !== null && voltage > LOW_VOLTS ? ipcSpacing(voltage, "B2") : 0;

/** Above this, people must be kept from it, in V DC. */
export const TOUCHED_VOLTS = 60;

/** What 120 and 240 V of the mains come to at their peak. */
const LOW_MAINS = 170;
const HIGH_MAINS = 340;

/**
 * About how far what people may touch keeps from a voltage along a clean board, in mm: reinforced insulation, by IEC
 * 62368-1. The product's own standard may ask for more.
 */
export function touchSpacing(voltage: number | null = null): number {
  const volts = voltage ?? 0;
  // Above the mains it grows with the voltage: 8 mm at the 400 V behind a power factor correction.
  if (volts > HIGH_MAINS) return round3(volts / 50);
  return volts > LOW_MAINS ? 6 : volts > TOUCHED_VOLTS ? 3 : 0;
}

/**
 * What does where that copper lies under solder mask; null where nothing may rest on a mask alone, or nothing is asked.
 */
export const maskedSpacing = (voltage: number | null): number | null =>
  classSpacing(voltage) > 0 && voltage! <= TOUCHED_VOLTS ? ipcSpacing(voltage!, "B4") : null;

/** What that spacing is not for; empty at a voltage that may be touched. The board may have custom rules on clearances. */
export const spacingLimits = (voltage: number | null, hasRules = false): string =>
  voltage !== null && voltage > TOUCHED_VOLTS
    ? `IPC-2221’s figure is for DC or an AC voltage’s peak (1.41 times its RMS value), between conductors that nobody touches. From circuits that people can touch (USB, data lines, a metal case), the product’s safety standard asks for more: usually 5 mm and up for mains. ${measuredBy(hasRules)}`
    : "";

/** What measures the distance between a dangerous voltage and what people can touch. */
export const measuredBy = (hasRules = false): string =>
  `${hasRules ? "KiCad’s DRC measures that distance if the board’s custom rules ask for it: see that they do" : "No check here measures that distance: a custom rule between the net classes has KiCad’s DRC do it"} (Board Setup › Custom Rules).`;

/** The least spacing for a voltage, DC or peak. */
export function ipcSpacing(voltage: number, column: SpacingColumn): number {
  const volts = Math.abs(voltage);
  const row = TABLE_6_1.find(({ upTo }) => upTo >= volts);
  if (row) return row[column];
  const last = TABLE_6_1.at(-1)!;
  return Math.round((last[column] + (volts - last.upTo) * PER_VOLT[column]) * 1e6) / 1e6;
}
