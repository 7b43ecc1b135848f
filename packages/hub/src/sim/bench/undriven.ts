// Which of a bench's nets nothing in it drives: ngspice gives them 0 V, or what an amplifier's bias makes there, which
// is no result. It is one where a resistor alone holds the net at the ground, and where a model may set its own input,
// as a timer does its control voltage, unless a part that the bench leaves out could drive them.

import type { Netlist, NetlistNode } from "@gavrovesk/protocol/kicad/reports";
import { NOT_POPULATED } from "@gavrovesk/protocol/sim";
import { JOINING, joinedBy, joining, SOURCES } from "./islands.js";
import { type BenchCircuit, exclusions, inBench, inductorsOf } from "./resolve.js";

const ONLY_TAKES: ReadonlySet<string | null> = new Set(["power_in", "input", "no_connect"]);

type Element = ReturnType<typeof inBench>[number];

/** The deck's names of those nets. */
export function undriven(circuit: BenchCircuit, { nets }: Pick<Netlist, "nets">): string[] {
  const { analysis } = circuit.bench;
  const inDeck = inBench(circuit);
  const all = inDeck.filter(({ letter }) => letter !== "K");
  if (analysis.kind === "noise" || all.some(isUnclear)) return [];
  const still = analysis.kind === "op" || analysis.kind === "dc";
  const coils = new Map(all.map(({ name, nodes }) => [name.toLowerCase(), nodes!]));
  const coupled = (still ? [] : inDeck).map((element) =>
    inductorsOf(element).flatMap((name) => coils.get(name.toLowerCase()) ?? []),
  );
  const { grounded, reachedFrom } = joining([...all.map((element) => joinedBy(element, still)), ...coupled]);
  const left = new Set(exclusions(circuit).flatMap(({ ref, why }) => (why === NOT_POPULATED ? [] : ref)));
  // The symbols of sources may have pins of any type.
  const sources = new Set(
    circuit.elements.flatMap(({ letter, ref }) => (letter && SOURCES.includes(letter) ? ref : [])),
  );
  const couldDrive = ({ ref, type }: NetlistNode) => left.has(ref) && (sources.has(ref) || !ONLY_TAKES.has(type));
  const driven = reachedFrom(all.flatMap(drivenBy));
  const held = reachedFrom([...grounded, ...all.flatMap(inputsOf)]);
  const open = reachedFrom(
    nets.filter(({ nodes }) => nodes.some(couldDrive)).flatMap(({ name }) => circuit.nodes.get(name) ?? []),
  );
  return [...circuit.nodes.values()].filter((node) => !driven.has(node) && (open.has(node) || !held.has(node)));
}

/** What has an initial voltage drives a transient, and of some SPICE text the nodes can't be told. */
const isUnclear = ({ nodes, tail }: Element): boolean => nodes === null || /\bic\b/i.test([tail].flat().join(" "));

function drivenBy(element: Element): readonly string[] {
  const { letter, nodes } = element;
  if (letter === "C" || JOINING.includes(letter)) return [];
  if (SOURCES.includes(letter)) return nodes!.slice(0, 2);
  const takes = "takes" in element ? element.takes : undefined;
  return nodes!.filter((_, i) => !takes?.[i]);
}

const inputsOf = (element: Element): readonly string[] =>
  element.letter === "X" && "takes" in element ? element.nodes.filter((_, i) => element.takes?.[i] === "signal") : [];
