// What there is to say about each block: its kind, its anchor, its size and its nets.

import { greatest, sortedNames, sum } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import { fnMatches, PORT, railVolts } from "../classify/names.js";
import { powerChain } from "../powerchain.js";
import { isSounder } from "../roles/parts.js";
import { isOwnSwitch, isSupply, type NetTopology, pinsOfPart } from "../roles/topology.js";
import { anchorCandidates, netsOf, type PassiveRole } from "../roles.js";
import { currentsOf } from "./currents.js";
import type { Seed } from "./seeds.js";
import type { Wiring } from "./wiring.js";

export interface BoardBlock extends Seed {
  /** A "chip" is placed as a processor is: one with many pins that isn't any, such as an Ethernet or a CAN controller. */
  kind: "rf" | "converter" | "mcu" | "chip" | "power-entry" | "interface" | "circuit";
  /** The part that it is built round. */
  anchor: string | null;
  /** Its nets that stay inside it and those that leave it; grounds are neither. */
  inner: string[];
  outer: string[];
  /** The room that it takes, in mm². */
  area: number | null;
  /** What flows through it, where that is known. */
  amps: number | null;
  volts: number[];
  rates: string[];
  noisy: string[];
  sensitive: string[];
  /** The id of the sheet's copies that it is one of. */
  copies: string | null;
}

/** A part takes so many times its courtyard, which leaves room for copper. */
export const FILL = 1.6;
const MANY_PINS = 32;
/** With a crystal; a clock's IC has fewer. */
const MANY_BY_CRYSTAL = 10;
/** A processor has so many pins that its program may give any task. */
const PORTS = 6;

export function blocksOf(seeds: readonly Seed[], wiring: Wiring): BoardBlock[] {
  const { t, roles, brief, kindOf, pinCount, isKeyChip, isConnector } = wiring;
  const candidates = new Set(anchorCandidates(t, roles).map(({ ref }) => ref));
  const chain = powerChain(t);
  const [entry] = chain;
  const currents = currentsOf(seeds, wiring, chain);

  return seeds.map((seed) => {
    const { refs } = seed;
    const own = new Set(refs);
    const nets = sortedNames(refs.flatMap((ref) => netsOf(t, ref))).filter((net) => !t.isGround(net));
    const held = new Set(nets);
    const rows = wiring.rows.filter((row) => row.nets.some((net) => held.has(net)));
    const playing = (...played: PassiveRole["role"][]) =>
      roles.filter(({ ref, role }) => own.has(ref) && played.includes(role));
    const loops = playing("bootstrap", "hot-loop");
    const loopNets = loops.flatMap(({ ref }) => netsOf(t, ref)).filter((net) => !t.rails.has(net));
    const quietNets = playing("feedback", "crystal-load").map(({ net }) => net);
    const ics = refs.filter(isKeyChip);
    // A large capacitor that is for another part of the block goes where that is.
    const isServing = (ref: string) =>
      roles.some((each) => each.ref === ref && each.anchor && own.has(each.anchor.ref));
    const anchor =
      greatest(ics, pinCount) ??
      refs.find((ref) => candidates.has(ref) && !isServing(ref)) ??
      refs.find(isConnector) ??
      refs.find((ref) => isSounder(t.parts.get(ref)!)) ??
      greatest(refs, pinCount)!;

    const kind = (): BoardBlock["kind"] => {
      if (nets.some((net) => kindOf(net) === "rf")) return "rf";
      if (loops.length > 0 || nets.some((net) => kindOf(net) === "switching" && !isOwnSwitch(t, net)))
        return "converter";
      const many = playing("crystal-load").length > 0 ? MANY_BY_CRYSTAL : MANY_PINS;
      const large = ics.filter((ref) => pinCount(ref) >= many);
      if (large.length > 0) return large.some((ref) => portsOf(t, ref) >= PORTS) ? "mcu" : "chip";
      if (entry !== undefined && own.has(entry)) return "power-entry";
      return refs.some(isConnector) ? "interface" : "circuit";
    };
    const isInner = (net: string) => wiring.partsOn(net).every((ref) => own.has(ref));
    const areas = refs.flatMap((ref) => wiring.area?.(ref) ?? []);
    const volts = nets.flatMap((net) => (isSupply(t, net) ? (railVolts(net) ?? []) : []));
    return {
      ...seed,
      kind: kind(),
      fn: seed.fn ?? brief?.functions.find((fn) => fn.refs.includes(anchor))?.id ?? null,
      anchor,
      inner: nets.filter(isInner),
      outer: nets.filter((net) => !isInner(net)),
      area: areas.length > 0 ? Math.round(sum(areas) * FILL) : null,
      amps: currents.get(seed) ?? null,
      volts: [...new Set(volts)].sort((a, b) => a - b),
      rates: [...new Set(rows.flatMap(({ rate }) => rate ?? []))].sort(plainOrder),
      noisy: nets.filter((net) => ["switching", "clock"].includes(kindOf(net)) || loopNets.includes(net)),
      sensitive: nets.filter((net) => ["analog", "rf"].includes(kindOf(net)) || quietNets.includes(net)),
      copies: null,
    };
  });
}

const portsOf = (t: NetTopology, ref: string): number =>
  pinsOfPart(t, ref).filter((pin) => fnMatches(pin, PORT)).length;
