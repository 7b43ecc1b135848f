// Ferrite beads. KiCad has no model for them: it leaves an FB1 out, which cuts off the supply behind it, and takes the
// 600 of an L1 "600R@100MHz" for henries.

import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { formatSi, formatSpice, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import { hasModelFields } from "./models.js";
import { type Element, type KicadCircuit, withElements } from "./spice/circuit.js";

/**
 * An inductor beside a resistor, and in series with both the wire's own resistance. Numbers are as SPICE reads them.
 */
export interface Bead {
  inductance: string;
  beside: string;
  series: string;
  /** "600 Ω at 100 MHz". */
  impedance: string;
}

/** "120 ohm @100MHz", "BLM18 1k5/100MHz 2A", "600R". */
const IMPEDANCE =
  /^(?:[a-z]\S*\s+)*(\d+(?:\.\d+)?(?:\s*k\d*)?)(?!\d)\s*(R|Ω|ohms?|Z)?(?:(?:\s*(?:@|\/|at)\s*|(?<=[RΩmsZ])\s+)(\d+(?:\.\d+)?)\s*([kMG])(?:Hz)?(?![a-z]))?(?![\w.])/i;
const HERTZ: Readonly<Record<string, number>> = { K: 1e3, M: 1e6, G: 1e9 };
/** At which makers give a bead's impedance. */
const USUAL = 1e8;
/** Makers' beads have about so much of their impedance at DC. */
const DC_SHARE = 1 / 2000;
const DIGITS = 3;

export const looksLikeBead = ({ lib, footprint, fields, prefix }: NetlistPart): boolean =>
  prefix === "FB" || /ferrite|bead/i.test([lib, footprint, fields.Description].join(" "));

/** The circuit with a model for each bead that says its impedance, unless somebody gave it one. */
export function withBeads(circuit: KicadCircuit, netlist: Netlist): KicadCircuit {
  const inductors = new Set(circuit.parts.filter(({ letter }) => letter === "L").map(({ ref }) => ref));
  const beads = new Map<string, Bead>();
  for (const part of netlist.parts) {
    const bead = !hasModelFields(part) && (inductors.has(part.ref) || looksLikeBead(part)) ? beadOf(part) : null;
    if (bead) beads.set(part.ref, bead);
  }
  if (beads.size === 0) return circuit;
  const known = circuit.parts.map((part) => {
    const bead = inductors.has(part.ref) && beads.get(part.ref);
    return bead ? { ...part, bead } : part;
  });
  const elements = [...beads].map(([ref, bead]): [string, Element] => [
    ref,
    { letter: "L", tail: [bead.inductance], bead },
  ]);
  return withElements({ ...circuit, parts: known }, netlist, new Map(elements));
}

function beadOf(part: NetlistPart): Bead | null {
  const [, number = "", unit, frequency, scale = ""] = IMPEDANCE.exec(part.value.trim()) ?? [];
  const ohms = parseSpiceNumber(number.replace(/\s/g, ""));
  const hertz = frequency ? Number(frequency) * HERTZ[scale.toUpperCase()]! : unit && looksLikeBead(part) ? USUAL : 0;
  if (!ohms || hertz === 0) return null;
  // Half of its impedance there is loss, as of most beads.
  const beside = Math.SQRT2 * ohms;
  return {
    inductance: formatSpice(beside / (2 * Math.PI * hertz), DIGITS),
    beside: formatSpice(beside, DIGITS),
    series: formatSpice(ohms * DC_SHARE, DIGITS),
    impedance: `${formatSi(ohms, "Ω")} at ${formatSi(hertz, "Hz")}`,
  };
}

/** "600 Ω at 100 MHz: 1.35 µH beside 849 Ω, and 300 mΩ at DC" */
export function beadText({ impedance, inductance, beside, series }: Bead): string {
  const [henries, ...ohms] = [inductance, beside, series].map((text) => parseSpiceNumber(text)!);
  const [lossy, wire] = ohms.map((value) => formatSi(value, "Ω"));
  return `${impedance}: ${formatSi(henries!, "H")} beside ${lossy}, and ${wire} at DC`;
}
