// The figures and lines that the EM tools' answers share.

import { joined, percent } from "@gavrovesk/protocol/text";
import type { EmFinding, ForeignCopper, FrequencySpan } from "@gavrovesk/protocol/wire/em";
import { mhz, spanText } from "../../em/numbers.js";

export const NO_BANDWIDTH = "none below −10 dB";

export const parts = (all: readonly (string | false | null | undefined)[]): string => joined(all, "\n\n");

export const dB = (value: number): string => `${value} dB`;

export const zText = ({ r, x }: { r: number; x: number }): string =>
  `${r.toFixed(1)} ${x < 0 ? "−" : "+"} j${Math.abs(x).toFixed(1)} Ω`;

export const bwText = (span: FrequencySpan | null, more = ""): string =>
  span ? `${spanText(span)} (${mhz(span.stop - span.start)}${more})` : NO_BANDWIDTH;

export const resonanceText = (f: number, edge: boolean): string => `${mhz(f)}${edge ? " (sweep’s edge)" : ""}`;

/**
 * How far a board's resonance may lie from its model's, on which two solvers agree within 1%. A printed antenna on 18 mm of
 * width went up by 2.4% with an εr 10% lower, and by 5 to 7% with the metal of a plug behind its 44 mm of ground.
 */
const BOARD_SPREAD = 0.05;

export const boardText = (f: number): string =>
  `The real board may resonate up to about ${percent(BOARD_SPREAD)} (${mhz(BOARD_SPREAD * f)}) away from this: its laminate’s εr is known to some 10%. A plug, a cable or a battery that lengthens a small board’s ground can move it further. Measure a first board before more are made.`;

export const copperText = ({ area, share }: ForeignCopper): string => `${area} mm² (${percent(share)})`;

/** Those that only repeat a band's row of the table are left out. */
export const findingLines = (findings: readonly EmFinding[], bands: readonly { name: string }[] = []): string[] =>
  findings
    .filter(({ severity, band }) => severity === "warning" || !bands.some(({ name }) => name === band))
    .map(({ severity, text }) => `${severity === "warning" ? "Warning" : "Finding"}: ${text}`);

export const noteLines = ({ notes, left }: { notes: readonly string[]; left: readonly string[] }): string[] => [
  ...notes.map((note) => `Note: ${note}.`),
  `Left out of the model: ${left.join("; ")}.`,
];
