// What a package's name, as a datasheet writes it, says of its pins, pitch and mounting.

import { itemName, sizeCode } from "@gavrovesk/protocol/kicad/libid";
import { plural } from "@gavrovesk/protocol/text";
import type { FoundFootprint } from "./find.js";

/** Packages whose name does not count their pins. */
const FIXED = new Map(
  Object.entries({
    "SOT-23": 3,
    "SOT-323": 3,
    "SOT-523": 3,
    "SOT-89": 3,
    "SOT-143": 4,
    "SOT-223": 4,
    "SOT-353": 5,
    "SOT-363": 6,
    "SOT-563": 6,
    "SOD-123": 2,
    "SOD-323": 2,
    "SOD-523": 2,
    "SOD-923": 2,
  }),
);

/** Families whose number is the pin count, whatever letters go before: TSSOP20. */
const COUNTED = /(?:QFN|DFN|SON|QFP|SOIC|SOP|DIP|SIP|BGA|LGA|PLCC|CSP|MLF|MLP|SO)$/;

const PITCHES = [/(?:^|[ _,;(-])P ?(\d+(?:\.\d+)?)(?![\d.])/, /pitch *(\d+(?:\.\d+)?)/i, /(\d+(?:\.\d+)?) *mm *pitch/i];

export interface NamedSize {
  pins: number | null;
  /** In mm. */
  pitch: number | null;
}

export function packageSize(name: string): NamedSize {
  const pitch = PITCHES.map((form) => form.exec(name)?.[1]).find((found) => found !== undefined);
  return { pins: pinCount(name), pitch: pitch === undefined ? null : Number(pitch) };
}

function pinCount(name: string): number | null {
  // An exposed pad is "-1EP", "-EP" or "EP". In "QFN-24EP" the number is the package's own.
  const bare = name.toUpperCase().replace(/(?:(?<=\d)-\d|-)?EP(?![A-Z0-9])/g, " ");
  // Makers write "SOT-23-5L", "SOT-23 (5)" and "5-pin SOT-23".
  const spelt = /\b\d(?=L\b|[- ]?(?:PIN|LEAD))|(?<=\()\d(?=\))/.exec(bare)?.[0];
  for (const [, family = "", first, second] of bare.matchAll(/\b([A-Z]+)-?(\d{1,3})(?:-(\d{1,3}))?\b/g)) {
    const small = family === "SOT" || family === "SC" || family === "SOD";
    const count = small
      ? (second ?? spelt ?? FIXED.get(`${family}-${first}`))
      : COUNTED.test(family)
        ? first
        : undefined;
    if (count !== undefined) return Number(count);
  }
  return null;
}

const THT = /\b(?:P?DIP|SIP|TO-?(?:92|126|220|247|251|262)|THT|through[- ]hole|radial|axial)\b/i;
const SMD =
  /\b(?:SO|SOP|SOIC|T?SSOP|MSOP|VSSOP|QSOP|SOT|SOD|SC|[VW]?QFN|DFN|(?:V|W|X2)?SON|[LT]?QFP|BGA|LGA|(?:WL)?CSP|MLF|MLP|PLCC|D2?PAK|TO-?(?:252|263|277)|SMD|SMT|0201|0402|0603|0805|1206|1210|2010|2512|LCC)\b/i;

export const packageMount = (name: string): "smd" | "tht" | null =>
  THT.test(name) ? "tht" : SMD.test(name) ? "smd" : null;

/** Where the footprint is not of the package, in words; `id` is its "Lib:Name". */
export function misfitsOf(name: string, { id, pads, lands, pitch }: FoundFootprint): string[] {
  const size = packageSize(name);
  const [wanted, drawn] = [bodyOf(name), bodyOf(id ?? "")];
  const misfits: string[] = [];
  const named = packageSize(itemName(id ?? "").replaceAll("_", " ")).pins;
  if (size.pins !== null && pads !== null && !padsFit(size.pins, pads, lands, named))
    misfits.push(`Package ${name}, footprint has ${plural(pads, "pad")}`);
  else if (wanted && drawn && wanted !== drawn)
    misfits.push(`Package ${name}, footprint is ${/^[A8]/.test(drawn) ? "an" : "a"} ${drawn}`);
  if (size.pitch !== null && pitch !== null && !pitchFits(size.pitch, pitch))
    misfits.push(`Package pitch ${size.pitch} mm, footprint ${pitch} mm`);
  return misfits;
}

/**
 * One pad more than pins is an exposed pad; one less is a tab with its pin's number, as in SOT-223-3_TabPin2. Several
 * leads of a power transistor are one pin, and its footprint has fewer numbers than its name: PowerPAK_SO-8_Single.
 */
const padsFit = (pins: number, pads: number, lands: number | null, named: number | null): boolean =>
  [pads, pads - 1, named].includes(pins) ||
  (pads === pins - 1 && lands === pins) ||
  (named === null && pads < pins && lands !== null && lands >= pins);

/** To 0.005 mm, and a little for the rounding of the difference. */
const pitchFits = (a: number, b: number): boolean => Math.abs(a - b) <= 0.005 + 1e-9;

/**
 * The body that a package or footprint names, where others of another size have as many pins: a chip's, a diode's or a
 * transistor's. SOT-353 and SOT-363 have the body of SOT-323.
 */
export function bodyOf(name: string): string | undefined {
  const chip = sizeCode(name);
  if (chip) return chip;
  const upper = itemName(name).toUpperCase();
  const [, leaded, number] = LEADED.exec(upper) ?? [];
  if (leaded) return `${leaded}-${number}`;
  const [, family, size] = /(?<![A-Z])(SO[TD])-?(\d+)/.exec(upper) ?? [];
  const outline = `${family}-${size}`;
  return FIXED.has(outline) ? outline.replace(/SOT-3[56]3/, "SOT-323") : undefined;
}

/** Only those that have no second name which is as usual. */
const LEADED = /(?<![A-Z\d])(A(?=-?405)|DO(?=-?(?:15|27|34|35|41)(?!\d))|TO(?=-?(?:92|126|220|247)(?!\d)))-?(\d+)/;
