// The flags by which a model says that it was used outside its range, and how their numbers are written.

import type { LineFlag } from "@gavrovesk/protocol/impedance";

export const warn = (code: string, text: string): LineFlag => ({ code, level: "warn", text });

export const info = (code: string, text: string): LineFlag => ({ code, level: "info", text });

/** Adds a warning unless lo ≤ value ≤ hi. */
export function inRange(
  out: LineFlag[],
  code: string,
  label: string,
  value: number,
  lo: number,
  hi: number,
  model: string,
): void {
  if (value >= lo && value <= hi) return;
  out.push(warn(code, `${label} ${fmt(value)} outside ${model}’s ${fmt(lo)}–${fmt(hi)}`));
}

/** Three significant figures. */
export const fmt = (value: number): string => String(Number(value.toPrecision(3)));

/** A value just past a limit, with enough decimals (two to four) not to read as the limit itself. */
export function past(value: number, limit: number): string {
  return [value.toFixed(2), value.toFixed(3)].find((text) => Number(text) !== limit) ?? value.toFixed(4);
}

/** A length to a tenth of a micrometre, with its unit. */
export const mmText = (length: number): string => `${Number(length.toFixed(4))} mm`;
