// Draws the library symbol of a part from its pin list. Symbol space has y pointing up, and a pin's position is its
// outer end, where a wire connects.

import { format, type KicadExpr, L, num, str } from "../format.js";
import { FORMATS, kicadOf, symbolIn } from "../versions.js";
import type { LandPattern } from "./footprint.js";

export type PinSide = "left" | "right" | "top" | "bottom";

export interface PartPin {
  number: string;
  name: string;
  /** KiCad's electrical type, such as `power_in`. */
  type: string;
  /** Where the pin must go; otherwise its type and name decide. */
  side?: PinSide | undefined;
  /** The unit that draws the pin, from 1. */
  unit?: number | undefined;
}

export interface PartSpec {
  name: string;
  /** The reference prefix: U, J, Q. */
  reference: string;
  value?: string | undefined;
  description?: string | undefined;
  keywords?: string | undefined;
  datasheet?: string | undefined;
  fields?: Record<string, string> | undefined;
  pins: PartPin[];
  /** A library footprint ("Lib:Name") or a new one. */
  footprint: string | LandPattern;
}

export interface UnitLayout {
  placed: { pin: PartPin; x: number; y: number; angle: number }[];
  /** `y0` is the top edge, so it is above `y1`. */
  body: { x0: number; y0: number; x1: number; y1: number };
}

const SIDES: readonly PinSide[] = ["left", "right", "top", "bottom"];

/** All in mm: the pin pitch, the length of a pin, the text size, and what a character of a pin name takes. */
const GRID = 2.54;
const PIN_LENGTH = 2.54;
const FONT = 1.27;
const CHAR = 0.8;

/** Power pins of these names go to the bottom. */
const GROUND = /^(?:[ADPSEC]?GND|[ADP]?VSS|VEE|EXP)|^(?:V-|0V|EP|PAD)$/i;

/** The nearest grid line, a half going up. Adding 0 turns -0 into 0. */
const snap = (mm: number) => Math.round(mm / GRID) * GRID + 0;

/** The next grid line at or above. */
const up = (mm: number) => Math.ceil(mm / GRID - 1e-9) * GRID + 0;

const longestName = (pins: PartPin[]) => Math.max(0, ...pins.map((pin) => pin.name.length));

export function pinSides(pins: PartPin[]): PinSide[] {
  let left = 0;
  let right = 0;
  const count = (side: PinSide) => {
    if (side === "left") left++;
    if (side === "right") right++;
    return side;
  };
  const decided = pins.map((pin) => {
    const side = pin.side ?? sideByType(pin);
    return side && count(side);
  });
  return decided.map((side) => side ?? count(left <= right ? "left" : "right"));
}

/** Pins of the other types go where there is room. */
function sideByType(pin: PartPin): PinSide | undefined {
  switch (pin.type) {
    case "power_in":
    case "power_out":
      return GROUND.test(pin.name) ? "bottom" : "top";
    case "input":
      return "left";
    case "output":
    case "open_collector":
    case "open_emitter":
    case "tri_state":
      return "right";
    default:
      return undefined;
  }
}

/** Places the pins of one unit, which must all belong to it. */
export function layoutUnit(pins: PartPin[]): UnitLayout {
  const sides = pinSides(pins);
  const on = (side: PinSide) => pins.filter((_, i) => sides[i] === side);
  const [left, right, top, bottom] = [on("left"), on("right"), on("top"), on("bottom")];

  const rows = Math.max(left.length, right.length, 1);
  const columns = Math.max(top.length, bottom.length);
  const half = Math.max(
    up(((longestName(left) + longestName(right)) * CHAR + 2.032 + 2.54) / 2),
    up(((columns - 1) * GRID) / 2 + GRID),
    2 * GRID,
  );
  const firstRow = snap(((rows - 1) * GRID) / 2);
  const row = (i: number) => firstRow - i * GRID;
  const column = (i: number, n: number) => snap((-(n - 1) * GRID) / 2) + i * GRID;
  const y0 = firstRow + GRID + up(longestName(top) * CHAR);
  const y1 = row(rows - 1) - GRID - up(longestName(bottom) * CHAR);

  return {
    placed: [
      ...left.map((pin, i) => ({ pin, x: -half - PIN_LENGTH, y: row(i), angle: 0 })),
      ...right.map((pin, i) => ({ pin, x: half + PIN_LENGTH, y: row(i), angle: 180 })),
      ...top.map((pin, i) => ({ pin, x: column(i, top.length), y: y0 + PIN_LENGTH, angle: 270 })),
      ...bottom.map((pin, i) => ({ pin, x: column(i, bottom.length), y: y1 - PIN_LENGTH, angle: 90 })),
    ],
    body: { x0: -half, y0, x1: half, y1 },
  };
}

/** The units that the pins use, in rising order. */
function unitsOf(spec: PartSpec): { unit: number; pins: PartPin[] }[] {
  const units = [...new Set(spec.pins.map((pin) => pin.unit ?? 1))].sort((a, b) => a - b);
  return units.map((unit) => ({ unit, pins: spec.pins.filter((pin) => (pin.unit ?? 1) === unit) }));
}

export function footprintId(spec: PartSpec, library: string): string {
  return typeof spec.footprint === "string" ? spec.footprint : `${library}:${spec.footprint.name}`;
}

const font = () => L("font", L("size", FONT, FONT));

const field = (name: string, value: string, x: number, y: number, ...effects: KicadExpr[]) =>
  L("property", str(name), str(value), L("at", x, y, 0), L("effects", font(), ...effects));

/** The symbol as it stands in the library named `library`. */
export function symbolForm(spec: PartSpec, library: string, kicad: 9 | 10 = 9): KicadExpr {
  const units = unitsOf(spec).map(({ unit, pins }) => ({ unit, ...layoutUnit(pins) }));
  const { body, placed } = units[0]!;
  const hasTopPins = placed.some((pin) => pin.angle === 270);
  // Right of the bottom pins: below them, a ground symbol or a wire would run through the value.
  const valueX = Math.max(body.x0, ...placed.filter((pin) => pin.angle === 90).map((pin) => pin.x + 1.27));
  const shown = (name: string, value: string, x: number, y: number) => field(name, value, x, y, L("justify", "left"));
  const hidden = (name: string, value: string) => field(name, value, 0, 0, L("hide", "yes"));

  const form = L(
    "symbol",
    str(spec.name),
    L("exclude_from_sim", "no"),
    L("in_bom", "yes"),
    L("on_board", "yes"),
    shown("Reference", spec.reference, body.x0, body.y0 + 1.27 + (hasTopPins ? 2.54 : 0)),
    shown("Value", spec.value ?? spec.name, valueX, body.y1 - 1.27),
    hidden("Footprint", footprintId(spec, library)),
    hidden("Datasheet", spec.datasheet ?? ""),
    hidden("Description", spec.description ?? ""),
    ...Object.entries(spec.fields ?? {}).map(([name, value]) => hidden(name, value)),
    spec.keywords ? hidden("ki_keywords", spec.keywords) : undefined,
    ...units.map((unit) => unitForm(`${spec.name}_${unit.unit}_1`, unit)),
    L("embedded_fonts", "no"),
  );
  if (kicad === 9) return form;
  return symbolIn(form, 10, { file: `${library}.kicad_sym`, release: kicadOf("symbols", FORMATS.symbols[10]) });
}

/** As KiCad 9 and 10 read pin names and numbers. They leave pad numbers as they are, so a new pad takes its pin's. */
export const unspaced = (text: string) => text.replaceAll(" ", "_");

function unitForm(name: string, { body, placed }: UnitLayout): KicadExpr {
  const text = (list: string, value: string) => L(list, str(value), L("effects", font()));
  // KiCad 9 saves a unit's pins from left to right, and then from top to bottom.
  const pins = [...placed].sort((a, b) => a.x - b.x || b.y - a.y);
  return L(
    "symbol",
    str(name),
    L(
      "rectangle",
      L("start", body.x0, body.y0),
      L("end", body.x1, body.y1),
      L("stroke", L("width", 0.254), L("type", "default")),
      L("fill", L("type", "background")),
    ),
    ...pins.map(({ pin, x, y, angle }) =>
      L(
        "pin",
        pin.type,
        "line",
        L("at", x, y, angle),
        L("length", PIN_LENGTH),
        text("name", unspaced(pin.name)),
        text("number", unspaced(pin.number)),
      ),
    ),
  );
}

/** A whole `.kicad_sym` file. */
export function symbolLibrary(symbols: KicadExpr[], kicad: 9 | 10 = 9): string {
  const library = L(
    "kicad_symbol_lib",
    L("version", num(FORMATS.symbols[kicad])),
    L("generator", str("gavrovesk")),
    L("generator_version", str("0.1")),
    ...symbols,
  );
  return `${format(library)}\n`;
}

/** Which pins ended up on which side, one line a side, for the agent that described the part. */
export function describeSymbol(spec: PartSpec): string[] {
  const side = new Map<PartPin, PinSide>();
  for (const { pins } of unitsOf(spec)) {
    const sides = pinSides(pins);
    pins.forEach((pin, i) => {
      side.set(pin, sides[i]!);
    });
  }
  return SIDES.flatMap((name) => {
    const pins = spec.pins.filter((pin) => side.get(pin) === name);
    return pins.length ? [`${name}: ${pins.map((pin) => `${pin.number} ${pin.name}`).join(", ")}`] : [];
  });
}
