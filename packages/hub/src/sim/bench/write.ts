// Writes a bench's deck from what was resolved. Include cards stay in it; their files are inlined afterwards.

import { parseSpiceNumber } from "@gavrovesk/protocol/spice";
import { islands } from "./islands.js";
import { type BenchCircuit, type DeckElement, isInDeck } from "./resolve.js";
import { isReason } from "./values.js";

const SAVES_PER_CARD = 40;
/** What a resistor of 0 Ω has on a board. */
const LINK = "1m";
const RESISTOR = /^([ \t]*r\S*[ \t]+\S+[ \t]+\S+[ \t]+(?:r[ \t]*=[ \t]*)?)(\d\S*)/gim;

/** Only for a bench that lacks nothing: what can't be written is passed over. */
export function writeDeck(circuit: BenchCircuit): string {
  const { bench, title, files, keep, elements, loose, analysis, saves } = circuit;
  const [parts, own] = [false, true].map((of) => elements.filter((one) => one.own === of && isInDeck(one)));
  const everything = bench.analysis.kind === "op" || bench.options.saveAll;
  return [
    `* ${title}: bench ${bench.id} ${bench.name}`.replace(/\p{Cc}+/gu, " ").trimEnd(),
    ...files.filter(({ out }) => !out).map(({ card }) => card),
    ...keep,
    ...parts!.flatMap(cards),
    ...loose
      .filter(({ out }) => out === null)
      .map(({ name, nodes, tail, text }) => (nodes ? [name, ...nodes, ...tail].join(" ") : text)),
    ...own!.flatMap(cards),
    ...islands(circuit).map(({ node, ohms }, i) => `risland_${i} ${node} 0 ${ohms} noisy=0`),
    ...settings(circuit),
    ...written(analysis),
    ...(everything ? [".save all"] : []),
    ...Array.from({ length: Math.ceil(saves.length / SAVES_PER_CARD) }, (_, i) =>
      [".save", ...saves.slice(i * SAVES_PER_CARD, (i + 1) * SAVES_PER_CARD)].join(" "),
    ),
    ".end",
  ].join("\n");
}

/**
 * ngspice makes 0 Ω 1 pΩ, beside which it loses all that is above some 10 kΩ: in 1 kΩ, 0 Ω and 1 kΩ in series, the
 * middle of 5 V is at 2.56 V. Models may have such resistors too.
 */
export const withLinks = (deck: string): string =>
  deck.replace(RESISTOR, (card, before, value) => (parseSpiceNumber(value) === 0 ? before + LINK : card));

function cards({ name, nodes, tail, ammeters, bead }: DeckElement): string[] {
  const pins = nodes.map((node, i) => ammeters[i]?.inner ?? node);
  const sources = ammeters.map(({ source, node, inner }) => `${source} ${node} ${inner} dc 0`);
  if (bead) {
    const [from, to] = pins;
    const inner = `nbead_${name}`;
    const lossy = [`${name} ${from} ${inner} ${bead.inductance}`, `rbead_${name} ${from} ${inner} ${bead.beside}`];
    return [...lossy, `rwire_${name} ${inner} ${to} ${bead.series}`, ...sources];
  }
  return [[name, ...pins, ...(isReason(tail) ? [] : tail)].join(" "), ...sources];
}

function settings({ bench, tolerance, temperature }: BenchCircuit): string[] {
  const options = [
    ...(bench.options.rshunt === false ? [] : ["rshunt=1e12"]),
    ...written(tolerance).map((value) => `reltol=${value}`),
  ];
  return [
    ...(options.length > 0 ? [`.options ${options.join(" ")}`] : []),
    // With a unit behind it, ngspice leaves it at 27 °C.
    ...written(temperature).map((value) => `.temp ${parseSpiceNumber(value)}`),
  ];
}

const written = (text: BenchCircuit["temperature"]): string[] => (text === null || isReason(text) ? [] : [text]);
