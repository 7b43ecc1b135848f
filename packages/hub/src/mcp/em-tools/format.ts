// The figures and lines that the EM tools' answers share.

import { toAgent } from "@gavrovesk/protocol/advice";
import { BOARD_SPREAD, BOARD_SPREAD_WHY } from "@gavrovesk/protocol/sim";
import { joined, percent } from "@gavrovesk/protocol/text";
import type { EmFinding, ForeignCopper, FrequencySpan, Resonance } from "@gavrovesk/protocol/wire/em";
import { mhz, spanText } from "../../em/numbers.js";

export const NO_BANDWIDTH = "none below −10 dB";

export const parts = (all: readonly (string | false | null | undefined)[]): string => joined(all, "\n\n");

export const zText = ({ r, x }: { r: number; x: number }): string =>
  `${r.toFixed(1)} ${x < 0 ? "−" : "+"} j${Math.abs(x).toFixed(1)} Ω`;

export const bwText = (span: FrequencySpan | null, more = ""): string =>
  span ? `${spanText(span)} (${mhz(span.stop - span.start)}${more})` : NO_BANDWIDTH;

export const resonanceText = (f: number, { edge, reactive }: Partial<Pick<Resonance, "edge" | "reactive">>): string =>
  `${mhz(f)}${edge ? " (sweep’s edge)" : reactive ? " (only the best match, no resonance)" : ""}`;

export const boardText = (f: number): string =>
  `The real board may resonate up to about ${percent(BOARD_SPREAD)} (${mhz(BOARD_SPREAD * f)}) away from this. ${BOARD_SPREAD_WHY}`;

export const copperText = ({ area, share }: ForeignCopper): string => `${area} mm² (${percent(share)})`;

/** Those that only repeat a band's row of the table are left out. */
export const findingLines = (findings: readonly EmFinding[], bands: readonly { name: string }[] = []): string[] =>
  findings
    .filter(({ severity, band }) => severity === "warning" || !bands.some(({ name }) => name === band))
    .map((finding) => `${finding.severity === "warning" ? "Warning" : "Finding"}: ${toAgent(finding)}`);

export const noteLines = ({ notes, left }: { notes: readonly string[]; left: readonly string[] }): string[] => [
  ...notes.map((note) => `Note: ${note}.`),
  `Left out of the model: ${left.join("; ")}.`,
];
