// Which nets and pairs of a class table are lines to measure.

import type { ClassRow } from "@gavrovesk/protocol/layout/document";
import type { ControlledLine } from "@gavrovesk/protocol/wire/impedance";
import { FEED_PERMITTIVITY, frequenciesIn, wavelength } from "../layout/checks/radio.js";
import { isOnlyReported } from "../layout/classify.js";
import { LEAST } from "./stretches.js";

/** A row of the layout's table, or a proposed one, which has no `pair`. */
export type LineClass = Pick<ClassRow, "id" | "kicad" | "nets" | "pairs" | "target"> &
  Partial<Pick<ClassRow, "pair" | "kind" | "rate">>;

/** The pairs of every row with a pair's target, and each net of those with a single line's, its pairs among them. */
export function controlledLines(rows: readonly LineClass[]): ControlledLine[] {
  return rows.flatMap((row): ControlledLine[] => {
    const { target, pairs, nets } = row;
    if (!target) return [];
    const cls = className(row);
    return target.mode === "single"
      ? nets.map((net) => ({ ...netLine(net), target, cls, gap: null, ...frequencyOf(row) }))
      : pairs.map((pair) => ({ ...pairLine(pair), target, cls, gap: row.pair?.gap ?? null }));
  });
}

/** The controlled lines with one of the nets, and a line without a target for each other net that is to be measured. */
export function linesOfNets(rows: readonly LineClass[], nets: readonly string[], measured: (net: string) => boolean) {
  const lines = controlledLines(rows).filter((line) => line.nets.some((net) => nets.includes(net)));
  for (const net of nets) {
    if (lines.some((line) => line.nets.includes(net)) || !measured(net)) continue;
    const pair = rows.flatMap(({ pairs }) => pairs).find((both) => both.includes(net));
    const row = rows.find((one) => one.nets.includes(net));
    lines.push({
      ...(pair ? pairLine(pair) : netLine(net)),
      target: null,
      cls: row ? className(row) : "Default",
      gap: null,
    });
  }
  return lines;
}

/** Of a wavelength. Twice the target's impedance over so little sends back a hundredth of the power. */
const FELT = 1 / 50;

/** Wi-Fi's, Bluetooth's and more. */
const USUAL = 2.4e9;

/** Only of radio lines: a clock's edges hold far higher frequencies than its rate. */
function frequencyOf({ kind, rate }: LineClass): Pick<ControlledLine, "least" | "hertz"> {
  if (kind !== "rf") return {};
  const hertz = Math.max(0, ...frequenciesIn(rate ?? ""));
  if (hertz === 0) return { hertz: USUAL };
  return { hertz, least: Math.max(LEAST, FELT * wavelength(hertz, FEED_PERMITTIVITY)) };
}

const className = ({ kicad, id }: LineClass) => kicad || id;

const pairLine = (pair: [string, string]) => ({
  label: pair.join("/"),
  nets: [...pair],
  pair,
  ...(isOnlyReported(pair) && { onlyReported: true as const }),
});

const netLine = (net: string) => ({ label: net, nets: [net], pair: null });
