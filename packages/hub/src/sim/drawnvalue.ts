// Resistors, capacitors and inductors whose Sim fields name their kind but no value. KiCad leaves them out without a
// word; here they have the value that is drawn, where that is clear.

import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { quantity } from "@gavrovesk/protocol/partvalue";
import { isClearValue, shortest } from "./bench/values.js";
import { type Element, type KicadCircuit, withElements } from "./spice/circuit.js";

/** Whether Sim.Params has its main parameter empty, as in c="". */
export function givesNoValue({ fields }: NetlistPart): boolean {
  const { "Sim.Device": device = "", "Sim.Type": type, "Sim.Params": params = "" } = fields;
  return /^[RCL]$/.test(device) && !type && new RegExp(`(?:^|\\s)${device}=(?:""|\\s|$)`, "i").test(params);
}

export function withDrawnValues(circuit: KicadCircuit, netlist: Netlist): KicadCircuit {
  const drawn = netlist.parts.filter(givesNoValue).flatMap((part): [string, Element][] => {
    const letter = part.fields["Sim.Device"]!;
    const amount = isClearValue(letter, part.value) ? quantity(part.value) : null;
    return amount ? [[part.ref, { letter, tail: [shortest(amount)] }]] : [];
  });
  return withElements(circuit, netlist, new Map(drawn));
}
