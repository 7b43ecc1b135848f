// Which blocks measure the air, and which ones would warm it for them: a sensor beside a
// processor tells that one's heat.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { isRegulator } from "../powerchain.js";
import { isAirSensor, isThermometer, isTvs } from "../roles/parts.js";
import { netsOf, partIs } from "../roles/topology.js";
import type { BoardBlock } from "./block.js";
import type { Wiring } from "./wiring.js";

export interface BlockCool {
  /** The block that measures the air, and its part that does. */
  id: string;
  ref: string;
  /** The blocks that get warm, each with how much it heats the board beside a processor or a radio. */
  from: Map<string, number>;
  /** Those of them that pass on a current which isn't known. */
  guessed?: readonly string[];
}

/** What a processor or a radio turns to heat, in W. */
const CHIP = 0.15;
/** The share that a converter loses of what it passes on, where its rails tell their voltage. */
const CONVERTED = 0.12;
/**
 * What is lost of a current that is passed on, in V: a converter or a transistor loses a small part, a linear regulator
 * far more. Beside it, how much each heats the board where its current isn't known.
 */
const LOST = {
  linear: { volts: 2, guess: 0.5 },
  driver: { volts: 0.5, guess: 0.5 },
  converter: { volts: 1, guess: 0.25 },
  transistor: { volts: 0.1, guess: 0.1 },
};

/** A thermometer may as well watch a part that gets hot, unless its block is called after what it measures. */
const OF_AIR = /\b(?:ambient|air|room|weather|(?:in|out)door)\b/i;

export function keptCool(blocks: readonly BoardBlock[], wiring: Wiring): BlockCool[] {
  const { t, isConnector } = wiring;
  const warm = blocks.flatMap((block) => {
    const lost = lossOf(block, wiring);
    if (!lost) return [];
    if (lost === "chip") return { id: block.id, heat: 1, isGuess: false };
    const { id, amps } = block;
    const { guess, volts } = LOST[lost];
    const drop = lost === "converter" && block.volts.length > 0 ? CONVERTED * Math.min(...block.volts) : volts;
    return { id, heat: amps === null ? guess : (amps * drop) / CHIP, isGuess: amps === null };
  });
  const from = new Map(warm.map(({ id, heat }) => [id, heat]));
  const guessed = warm.flatMap(({ id, isGuess }) => (isGuess ? id : []));
  const measuresAir = (ref: string, { name }: BoardBlock) =>
    (isIc(ref) && partIs(t, ref, isAirSensor)) ||
    (!isConnector(ref) && OF_AIR.test(name) && partIs(t, ref, isThermometer));
  return blocks.flatMap((block) => {
    const ref = from.has(block.id) ? undefined : block.refs.find((each) => measuresAir(each, block));
    return ref === undefined || from.size === 0 ? [] : { id: block.id, ref, from, guessed };
  });
}

/** By what a block turns something to heat. */
function lossOf({ kind, refs }: BoardBlock, { t, kindOf }: Wiring): keyof typeof LOST | "chip" | null {
  const chips = refs.filter((ref) => isIc(ref) && !partIs(t, ref, isTvs));
  const isDriver = (ref: string) => netsOf(t, ref).some((net) => kindOf(net) === "high-current");
  if (["rf", "mcu"].includes(kind) && chips.length > 0) return "chip";
  if (kind === "converter") return "converter";
  if (chips.some((ref) => isRegulator(t, ref))) return "linear";
  if (chips.some(isDriver)) return "driver";
  return refs.some((ref) => prefixOf(ref) === "Q" && isDriver(ref)) ? "transistor" : null;
}
