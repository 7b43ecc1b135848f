// Which blocks measure the air, and which ones would warm it for them: a sensor beside a
// processor tells that one's heat.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { sum } from "@gavrovesk/protocol/lists";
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
  /** Those of them whose heat isn't known. */
  guessed?: readonly string[];
}

/** What a processor or a radio turns to heat, in W, where nobody has told: one that mostly sleeps has far less. */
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
  const { t, isConnector, watts = new Map<string, number>() } = wiring;
  const measuresAir = (ref: string, { name }: BoardBlock) =>
    (isIc(ref) && partIs(t, ref, isAirSensor)) ||
    (!isConnector(ref) && OF_AIR.test(name) && partIs(t, ref, isThermometer));
  const warm = blocks.flatMap((block) => {
    const { id, anchor, refs } = block;
    const told = sum(refs.map((ref) => (measuresAir(ref, block) ? 0 : (watts.get(ref) ?? 0)))) / CHIP;
    const lost = anchor !== null && watts.has(anchor) ? null : lossOf(block, wiring);
    const { heat, isGuess } = lost ? heatBy(lost, block) : { heat: 0, isGuess: false };
    return told + heat > 0 ? { id, heat: told + heat, isGuess } : [];
  });
  const from = new Map(warm.map(({ id, heat }) => [id, heat]));
  const guessed = warm.flatMap(({ id, isGuess }) => (isGuess ? id : []));
  return blocks.flatMap((block) => {
    const ref = from.has(block.id) ? undefined : block.refs.find((each) => measuresAir(each, block));
    return ref === undefined || from.size === 0 ? [] : { id: block.id, ref, from, guessed };
  });
}

type Loss = keyof typeof LOST | "chip";

/** How much a block heats the board by what it turns to heat, beside a processor. */
function heatBy(lost: Loss, { amps, volts }: BoardBlock): { heat: number; isGuess: boolean } {
  if (lost === "chip") return { heat: 1, isGuess: true };
  const { guess, volts: usual } = LOST[lost];
  const drop = lost === "converter" && volts.length > 0 ? CONVERTED * Math.min(...volts) : usual;
  return { heat: amps === null ? guess : (amps * drop) / CHIP, isGuess: amps === null };
}

/** By what a block turns something to heat. */
function lossOf({ kind, refs }: BoardBlock, { t, kindOf }: Wiring): Loss | null {
  const chips = refs.filter((ref) => isIc(ref) && !partIs(t, ref, isTvs));
  const isDriver = (ref: string) => netsOf(t, ref).some((net) => kindOf(net) === "high-current");
  if (["rf", "mcu", "chip"].includes(kind) && chips.length > 0) return "chip";
  if (kind === "converter") return "converter";
  if (chips.some((ref) => isRegulator(t, ref))) return "linear";
  if (chips.some(isDriver)) return "driver";
  return refs.some((ref) => prefixOf(ref) === "Q" && isDriver(ref)) ? "transistor" : null;
}
