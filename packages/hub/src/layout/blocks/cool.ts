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
}

/**
 * What a converter or a transistor loses is a small part of what it passes on; a linear
 * regulator turns far more to heat.
 */
const HEAT = { chip: 1, linear: 0.5, converter: 0.25, transistor: 0.1 };

/** A thermometer may as well watch a part that gets hot, unless its block is called after what it measures. */
const OF_AIR = /\b(?:ambient|air|room|weather|(?:in|out)door)\b/i;

export function keptCool(blocks: readonly BoardBlock[], wiring: Wiring): BlockCool[] {
  const { t, isConnector } = wiring;
  const from = new Map(
    blocks.map((block) => [block.id, heatOf(block, wiring)] as const).filter(([, heat]) => heat > 0),
  );
  const measuresAir = (ref: string, { name }: BoardBlock) =>
    (isIc(ref) && partIs(t, ref, isAirSensor)) ||
    (!isConnector(ref) && OF_AIR.test(name) && partIs(t, ref, isThermometer));
  return blocks.flatMap((block) => {
    const ref = from.has(block.id) ? undefined : block.refs.find((each) => measuresAir(each, block));
    return ref === undefined || from.size === 0 ? [] : { id: block.id, ref, from };
  });
}

function heatOf({ kind, refs }: BoardBlock, { t, kindOf }: Wiring): number {
  const chips = refs.filter((ref) => isIc(ref) && !partIs(t, ref, isTvs));
  const isDriver = (ref: string) => netsOf(t, ref).some((net) => kindOf(net) === "high-current");
  if (["rf", "mcu"].includes(kind) && chips.length > 0) return HEAT.chip;
  if (kind === "converter") return HEAT.converter;
  if (chips.some((ref) => isRegulator(t, ref) || isDriver(ref))) return HEAT.linear;
  return refs.some((ref) => prefixOf(ref) === "Q" && isDriver(ref)) ? HEAT.transistor : 0;
}
