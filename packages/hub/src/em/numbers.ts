// How EM results round their figures and write them for people.

import { unique } from "@gavrovesk/protocol/lists";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { ComplexPair, EmStackUsed, FrequencySpan, NamedBand, PatternCut } from "@gavrovesk/protocol/wire/em";

export const GB = 2 ** 30;

export const gigabytes = (bytes: number): number => rounded(bytes / GB, 2);

export const secondsSince = (ms: number): number => Math.round((Date.now() - ms) / 100) / 10;

export const mhz = (hertz: number): string => `${Math.round(hertz / 1e5) / 10} MHz`;

export const spanText = ({ start, stop }: FrequencySpan): string => `${mhz(start)}–${mhz(stop)}`;

export const bandName = (band: NamedBand): string => band.name || spanText(band);

export const signedMm = (mm: number): string => `${mm > 0 ? "+" : mm < 0 ? "−" : ""}${Math.abs(rounded(mm, 2))} mm`;

export const mm = (length: number): string => `${rounded(length, 2)} mm`;

/** With commas between the thousands. */
export const count = (n: number): string => n.toLocaleString("en-US");

/** The least and the most, or the one value that there is. */
export const rangeText = (values: readonly number[], text: (value: number) => string = String): string =>
  unique([Math.min(...values), Math.max(...values)].map(text)).join("–");

/** With a true minus sign. */
export function signed(value: number, decimals?: number): string {
  const size = decimals === undefined ? `${Math.abs(value)}` : Math.abs(value).toFixed(decimals);
  return value < 0 && Number(size) > 0 ? `−${size}` : size;
}

export const dB = (value: number, decimals?: number): string => `${signed(value, decimals)} dB`;

/**
 * Where the angles of a pattern's cut point, on the board as its view shows it. With the
 * antenna on its back, up is down.
 */
export function cutAngles(axes: NonNullable<PatternCut["axes"]>, { layers }: Pick<EmStackUsed, "layers">): string {
  if (axes === "XY") return "0° right, 90° top of the board";
  const up = layers[0]?.name === "B.Cu" ? "below" : "above";
  return `0° ${up} the board, 90° ${axes === "XZ" ? "right" : "top"}`;
}

/** In dB; nothing at all reads −240. */
export const level = ([re, im]: ComplexPair): number => 20 * Math.log10(Math.max(Math.hypot(re, im), 1e-12));

/** A name as a part of a file's name; it may come out empty. */
export const fileSafe = (name: string): string => name.replace(/[^A-Za-z0-9_.-]+/g, "_").replace(/^_+/, "");
