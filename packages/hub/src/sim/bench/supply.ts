// Whether a bench's parts have a voltage between their supply pins, which only ngspice can tell.

import { firstFew } from "@gavrovesk/protocol/text";
import { unfed } from "./lacks.js";
import { type BenchCircuit, type DeckElement, isInDeck } from "./resolve.js";

/** No part runs on less. */
const LEAST_VOLTS = 0.1;
const NETS_SHOWN = 3;

const supplyNets = ({ nets, takes = [] }: DeckElement): string[] => [
  ...new Set(nets.filter((_, i) => takes[i] === "power")),
];

/** The parts whose models have two supply pins or more. What nothing feeds was said already. */
export function supplied(circuit: BenchCircuit): DeckElement[] {
  const unfedNets = unfed(circuit);
  return circuit.elements.filter((one) => isInDeck(one) && supplyNets(one).length > 1 && unfedNets(one).length === 0);
}

/** `voltsOn` tells a net's voltage at an operating point. */
export function unpowered(circuit: BenchCircuit, voltsOn: (net: string) => number | undefined): string[] {
  const at = (net: string) => (net === circuit.ground ? 0 : (voltsOn(net) ?? Number.NaN));
  return supplied(circuit).flatMap((element) => {
    const nets = supplyNets(element);
    // KiCad's symbols make all but one of several ground pins passive, so the ground need not look like a supply.
    const volts = element.nets.filter((net) => nets.includes(net) || net === circuit.ground).map(at);
    const between = Math.max(...volts) - Math.min(...volts);
    if (!(between < LEAST_VOLTS)) return [];
    const named = firstFew(nets, NETS_SHOWN, ", ");
    return [`${element.ref} is off: there is no voltage between its supply pins (${named})`];
  });
}
