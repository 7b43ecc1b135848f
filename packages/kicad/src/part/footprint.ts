// Draws the footprint of a part from its land pattern, and checks a part before it is saved. Footprint space has y
// pointing down; everything is in mm.

import { plural } from "@gavrovesk/protocol/text";
import { format, type KicadExpr, L, num, str } from "../format.js";
import { FORMATS } from "../versions.js";
import { type PartPin, type PartSpec, unspaced } from "./symbol.js";

export interface LandPad {
  /** "" for a mounting pad, which has no pin. */
  number: string;
  at: [number, number];
  size: [number, number];
  shape?: "rect" | "roundrect" | "circle" | "oval" | undefined;
  /** By default one with a drill is "thru". */
  kind?: "smd" | "thru" | undefined;
  drill?: number | undefined;
}

export interface LandPattern {
  name: string;
  pads: LandPad[];
  /** The package's body, centred on the origin. */
  body: { width: number; height: number };
  description?: string | undefined;
  tags?: string | undefined;
  /** The path of a 3D model. */
  model?: string | undefined;
}

export interface PartCheck {
  level: "error" | "warning" | "info";
  text: string;
}

interface Edges {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

const SILK_WIDTH = 0.12;

const r2 = (mm: number) => Math.round(mm * 100) / 100 + 0;
const r3 = (mm: number) => Math.round(mm * 1000) / 1000 + 0;

/** Onto the 0.01 mm grid, away from zero; six decimals first, or 1.23 would become 1.24. */
function outward(mm: number): number {
  const hundredths = Number((Math.abs(mm) * 100).toFixed(6));
  return (Math.sign(mm) * Math.ceil(hundredths)) / 100;
}

const padBox = ({ at: [x, y], size: [w, h] }: LandPad): Edges => ({
  x0: x - w / 2,
  y0: y - h / 2,
  x1: x + w / 2,
  y1: y + h / 2,
});

const grow = (box: Edges, by: number): Edges => ({
  x0: box.x0 - by,
  y0: box.y0 - by,
  x1: box.x1 + by,
  y1: box.y1 + by,
});

const union = (boxes: Edges[]): Edges => ({
  x0: Math.min(...boxes.map((box) => box.x0)),
  y0: Math.min(...boxes.map((box) => box.y0)),
  x1: Math.max(...boxes.map((box) => box.x1)),
  y1: Math.max(...boxes.map((box) => box.y1)),
});

export const isThru = ({ kind, drill }: LandPad): boolean => (kind ? kind === "thru" : drill !== undefined);

const shapeOf = (pad: LandPad) => pad.shape ?? (isThru(pad) ? (pad.number === "1" ? "rect" : "circle") : "roundrect");

/** The radius of a roundrect's corners, as a share of its shorter side. */
const ROUNDING = 0.25;
const RADIUS = { rect: 0, roundrect: ROUNDING, circle: 0.5, oval: 0.5 };

/** How far the copper of two pads is apart; negative when it overlaps. */
function gap(a: LandPad, b: LandPad): number {
  const [ra, rb] = [a, b].map((pad) => RADIUS[shapeOf(pad)] * Math.min(...pad.size)) as [number, number];
  // A pad is a box, grown by its corners' radius.
  const [p, q] = [grow(padBox(a), -ra), grow(padBox(b), -rb)];
  const [dx, dy] = [Math.max(p.x0 - q.x1, q.x0 - p.x1), Math.max(p.y0 - q.y1, q.y0 - p.y1)];
  return (dx > 0 && dy > 0 ? Math.hypot(dx, dy) : Math.max(dx, dy)) - ra - rb;
}

/** The pieces of a horizontal or vertical line that lie outside the boxes, without crumbs. */
export function clipSegment(
  a: [number, number],
  b: [number, number],
  keepouts: Edges[],
): [x0: number, y0: number, x1: number, y1: number][] {
  const horizontal = a[1] === b[1];
  const fixed = horizontal ? a[1] : a[0];
  const ends = horizontal ? [a[0], b[0]] : [a[1], b[1]];
  let pieces: [number, number][] = [[Math.min(...ends), Math.max(...ends)]];
  for (const box of keepouts) {
    const [near, far, from, to] = horizontal ? [box.y0, box.y1, box.x0, box.x1] : [box.x0, box.x1, box.y0, box.y1];
    if (fixed < near || fixed > far) continue;
    pieces = pieces.flatMap(([start, end]): [number, number][] => {
      if (to <= start || from >= end) return [[start, end]];
      const rest: [number, number][] = [
        [start, from],
        [to, end],
      ];
      return rest.filter(([low, high]) => high > low);
    });
  }
  return pieces
    .filter(([start, end]) => end - start > 0.2)
    .map(([start, end]) => (horizontal ? [start, fixed, end, fixed] : [fixed, start, fixed, end]));
}

const mm = (value: number) => num(value, 6);
const point = (name: string, x: number, y: number) => L(name, mm(x), mm(y));
const stroke = (width: number) => L("stroke", L("width", mm(width)), L("type", "solid"));
const layer = (name: string) => L("layer", str(name));
const effects = (size: number, thickness: number) =>
  L("effects", L("font", L("size", mm(size), mm(size)), L("thickness", mm(thickness))));

/** A whole `.kicad_mod` file. It carries no uuids; KiCad adds them. */
export function footprintText(land: LandPattern, kicad: 9 | 10 = 9): string {
  const { width, height } = land.body;
  const body: Edges = { x0: -width / 2, y0: -height / 2, x1: width / 2, y1: height / 2 };
  const rough = grow(union([...land.pads.map(padBox), body]), 0.25);
  const courtyard = { x0: outward(rough.x0), y0: outward(rough.y0), x1: outward(rough.x1), y1: outward(rough.y1) };
  const field = (name: string, value: string, y: number, on: string) =>
    L("property", str(name), str(value), L("at", mm(0), mm(r3(y)), mm(0)), layer(on), effects(1, 0.15));

  const form = L(
    "footprint",
    str(land.name),
    L("version", num(FORMATS.footprint[kicad])),
    L("generator", str("gavrovesk")),
    L("generator_version", str("0.1")),
    layer("F.Cu"),
    land.description ? L("descr", str(land.description)) : undefined,
    land.tags ? L("tags", str(land.tags)) : undefined,
    field("Reference", "REF**", courtyard.y0 - 1, "F.SilkS"),
    field("Value", land.name, courtyard.y1 + 1, "F.Fab"),
    L("attr", land.pads.some(isThru) ? "through_hole" : "smd"),
    kicad === 10 && L("duplicate_pad_numbers_are_jumpers", "no"),
    ...silkscreen(land.pads, body),
    pinOneDot(land.pads),
    fabrication(body),
    L(
      "fp_rect",
      point("start", courtyard.x0, courtyard.y0),
      point("end", courtyard.x1, courtyard.y1),
      stroke(0.05),
      L("fill", "no"),
      layer("F.CrtYd"),
    ),
    // biome-ignore lint/suspicious/noTemplateCurlyInString: KiCad's own placeholder
    L("fp_text", "user", str("${REFERENCE}"), L("at", mm(0), mm(0), mm(0)), layer("F.Fab"), effects(0.8, 0.12)),
    ...land.pads.map(padForm),
    L("embedded_fonts", "no"),
    land.model
      ? L(
          "model",
          str(land.model),
          L("offset", L("xyz", 0, 0, 0)),
          L("scale", L("xyz", 1, 1, 1)),
          L("rotate", L("xyz", 0, 0, 0)),
        )
      : undefined,
  );
  return `${format(form)}\n`;
}

/** The body's outline, cut back where ink would touch a pad. */
function silkscreen(pads: LandPad[], { x0, y0, x1, y1 }: Edges): KicadExpr[] {
  const keepouts = pads.map((pad) => grow(padBox(pad), 0.2 + SILK_WIDTH / 2));
  const edges: [[number, number], [number, number]][] = [
    [
      [x0, y0],
      [x1, y0],
    ], // top
    [
      [x1, y0],
      [x1, y1],
    ], // right
    [
      [x0, y1],
      [x1, y1],
    ], // bottom
    [
      [x0, y0],
      [x0, y1],
    ], // left
  ];
  return edges
    .flatMap(([a, b]) => clipSegment(a, b, keepouts))
    .map(([ax, ay, bx, by]) =>
      L("fp_line", point("start", r3(ax), r3(ay)), point("end", r3(bx), r3(by)), stroke(SILK_WIDTH), layer("F.SilkS")),
    );
}

/** Beside pin 1, on its outer side. */
function pinOneDot(pads: LandPad[]): KicadExpr {
  const pin = pads.find((pad) => pad.number === "1") ?? pads[0]!;
  const box = padBox(pin);
  let [x, y] = pin.at;
  if (Math.abs(x) >= Math.abs(y)) x = x < 0 ? box.x0 - 0.5 : box.x1 + 0.5;
  else y = y < 0 ? box.y0 - 0.5 : box.y1 + 0.5;
  return L(
    "fp_circle",
    point("center", r3(x), r3(y)),
    point("end", r3(x + 0.1), r3(y)),
    stroke(0.2),
    L("fill", "yes"),
    layer("F.SilkS"),
  );
}

/** The body with its top left corner cut. */
function fabrication({ x0, y0, x1, y1 }: Edges): KicadExpr {
  const chamfer = Math.min(1, (x1 - x0) / 4, (y1 - y0) / 4);
  const corners: [number, number][] = [
    [x0 + chamfer, y0],
    [x1, y0],
    [x1, y1],
    [x0, y1],
    [x0, y0 + chamfer],
  ];
  return L(
    "fp_poly",
    L("pts", ...corners.map(([x, y]) => point("xy", r3(x), r3(y)))),
    stroke(0.1),
    L("fill", "no"),
    layer("F.Fab"),
  );
}

function padForm(pad: LandPad): KicadExpr {
  const thru = isThru(pad);
  const shape = shapeOf(pad);
  const layers = thru ? ["*.Cu", "*.Mask"] : ["F.Cu", "F.Mask", "F.Paste"];
  return L(
    "pad",
    str(unspaced(pad.number)),
    thru ? "thru_hole" : "smd",
    shape,
    point("at", ...pad.at),
    point("size", ...pad.size),
    thru && L("drill", mm(pad.drill ?? 0.6 * Math.min(...pad.size))),
    L("layers", ...layers.map(str)),
    thru && L("remove_unused_layers", "no"),
    shape === "roundrect" && L("roundrect_rratio", ROUNDING),
  );
}

/**
 * The pitch that the footprint's name gives, where neighbours lie so, in a row or by turns in two (SOT-23, or a
 * one-row header with legs to both sides); else the distance met most often between neighbours of a row or column, the
 * smaller one on a tie.
 */
export function detectPitch(pads: LandPad[], name = ""): number | undefined {
  const counts = new Map<number, number>();
  const staggered = new Set<number>();
  const distances = (places: Iterable<number>) => {
    const line = [...places].sort((a, b) => a - b);
    return line.slice(1).map((place, i) => r2(place - line[i]!));
  };
  for (const [across, along] of [[1, 0] as const, [0, 1] as const]) {
    const lines = new Map<number, number[]>();
    for (const { at } of pads) {
      const line = lines.get(r2(at[across]));
      if (line) line.push(at[along]);
      else lines.set(r2(at[across]), [at[along]]);
    }
    for (const line of lines.values()) {
      for (const distance of distances(line)) if (distance > 0) counts.set(distance, (counts.get(distance) ?? 0) + 1);
    }
    for (const distance of distances(new Set(pads.map(({ at }) => at[along])))) staggered.add(distance);
  }
  // The distances are rounded: 0.635 mm is 0.64 here.
  const named = Number(namedPitch(name));
  if ([...counts.keys(), ...staggered].some((distance) => Math.abs(named - distance) < 0.006)) return named;
  return [...counts].sort(([a, m], [b, n]) => n - m || a - b)[0]?.[0];
}

const namedPitch = (name: string) => /_P(\d+(?:\.\d+)?)mm/.exec(name)?.[1];

/**
 * What is wrong with a part. `padNumbers` are those of its library footprint; leave them out when it could not be
 * read. A new footprint brings its own.
 */
export function checkPart(spec: PartSpec, padNumbers?: readonly string[]): PartCheck[] {
  const checks: PartCheck[] = [];
  const add = (level: PartCheck["level"], text: string) => checks.push({ level, text });

  const pins = spec.pins.map((pin) => ({ ...pin, number: unspaced(pin.number) }));
  const uses = new Map<string, number>();
  for (const { number } of pins) uses.set(number, (uses.get(number) ?? 0) + 1);
  for (const [number, count] of uses) if (count > 1) add("error", `Pin number ${number} is used ${count} times`);

  if (!/^[A-Za-z#]+$/.test(spec.reference)) {
    add("error", `Reference prefix "${spec.reference}" must be letters only (U, J, Q…)`);
  }

  const land = typeof spec.footprint === "string" ? undefined : spec.footprint;
  const numbers = land ? land.pads.map((pad) => unspaced(pad.number)) : padNumbers;
  if (!numbers) {
    add("warning", `Could not read the pads of ${spec.footprint}; pins and pads not compared`);
  } else {
    const pads = new Set(numbers);
    for (const { number, name } of pins) if (!pads.has(number)) add("error", `Pin ${number} (${name}) has no pad`);
    for (const number of pads) {
      if (number !== "" && !uses.has(number)) {
        add("warning", `Pad ${number} has no pin (mounting pads use number "")`);
      }
    }
  }
  if (land) checks.push(...checkLand(land, pins));
  return checks;
}

function checkLand({ name, pads }: LandPattern, pins: readonly PartPin[]): PartCheck[] {
  const checks: PartCheck[] = [];
  const add = (level: PartCheck["level"], text: string) => checks.push({ level, text });

  const names = new Map(pins.map(({ number, name, type }) => [number, type === "no_connect" ? "" : name]));
  // Mounting pads have no number to be told by.
  const called = ({ number, at }: LandPad) => number || `"" at ${at.join(", ")}`;
  const landOf = ({ number, at, size }: LandPad) => [names.get(unspaced(number)), ...at, ...size].join(" ");
  for (let i = 0; i < pads.length; i++) {
    for (let j = i + 1; j < pads.length; j++) {
      const [a, b] = [pads[i]!.number, pads[j]!.number];
      if (a !== "" && a === b) continue;
      // Without the noise of floating-point sums, or pads exactly 0.1 mm apart would be refused.
      const distance = Number(gap(pads[i]!, pads[j]!).toFixed(9));
      const both = `${called(pads[i]!)} and ${called(pads[j]!)}`;
      const pin = names.get(unspaced(a));
      // So KiCad's libraries draw the lands that two contacts of a USB-C socket share.
      if (pin && landOf(pads[i]!) === landOf(pads[j]!))
        add("info", `Pads ${a} and ${b} are one land, for two ${pin} pins`);
      else if (distance < 0) add("error", `Pads ${both} are overlapping`);
      else if (distance < 0.1) add("error", `Pads ${both} are ${r2(distance)} mm apart (minimum 0.1 mm)`);
      else if (distance < 0.15) {
        const advice = "some fabs go to 0.1 mm; most require 0.15 mm";
        add("warning", `Pads ${both} are ${r2(distance)} mm apart (${advice})`);
      }
    }
  }

  for (const pad of pads) {
    const { drill = 0, size } = pad;
    if (isThru(pad) && drill >= Math.min(...size)) {
      add("error", `Pad ${called(pad)} drill (${drill} mm) is not smaller than the pad`);
    }
  }

  const pitch = detectPitch(pads, name);
  if (pitch !== undefined) {
    add("info", `Pitch ${pitch} mm`);
    const named = namedPitch(name);
    if (named && Number(named) !== pitch) {
      add("error", `Name indicates pitch ${named} mm, but the pads are ${pitch} mm apart`);
    }
  }

  // A package's name counts its pins before its size. QFN-16-1EP_3x3mm has an exposed pad 17; of two numbers the larger
  // is a family's, a variant's or the places in the body (SOIC-14-16, MLPQ-16-14, TSOT-23-6). Elsewhere numbers are
  // those of families and order codes.
  const counted = /-(\d+)(?:-(\d+))?(?:-(\d+)EP)?_\d+(?:\.\d+)?x\d+(?:\.\d+)?mm/.exec(name);
  const signals = new Set(pads.map((pad) => pad.number).filter((number) => number && !/^(?:EP|MP|PAD)/i.test(number)));
  if (counted) {
    const [, first, second = first, exposed = 0] = counted;
    const count = Math.min(Number(first), Number(second));
    if (signals.size !== count && signals.size !== count + Number(exposed)) {
      add(
        "warning",
        `Name indicates ${plural(count, "pin")}, but the footprint has ${plural(signals.size, "numbered pad")}`,
      );
    }
  }
  return checks;
}
