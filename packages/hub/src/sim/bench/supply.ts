// Whether a bench's parts ever have a voltage between their supply pins, which only ngspice can tell.

import { unique } from "@gavrovesk/protocol/lists";
import { firstFew } from "@gavrovesk/protocol/text";
import { giveWay } from "../../giveway.js";
import { unfed } from "./lacks.js";
import { GROUND_VECTOR } from "./probes.js";
import { concernedIn } from "./proof.js";
import { type BenchCircuit, type DeckElement, isInDeck } from "./resolve.js";

/** No part runs on less. */
const LEAST_VOLTS = 0.1;
const NETS_SHOWN = 3;
const PARTS_SHOWN = 5;

/** Where a part takes its supply. */
export interface Supply {
  ref: string;
  nets: string[];
  /** ngspice's for these nets, and for the ground if the part is on it. */
  vectors: string[];
}

const supplyNets = ({ nets, takes = [] }: DeckElement): string[] => unique(nets.filter((_, i) => takes[i] === "power"));

/** Those of the parts whose models have two supply pins or more. What nothing feeds was said already. */
export function suppliesOf(circuit: BenchCircuit): Supply[] {
  const { elements, ground, nodes } = circuit;
  const unfedNets = unfed(circuit);
  const vector = (net: string) => (net === ground ? GROUND_VECTOR : `v(${nodes.get(net)})`);
  return elements
    .filter((one) => isInDeck(one) && supplyNets(one).length > 1 && unfedNets(one).length === 0)
    .filter(concernedIn(circuit))
    .map((element) => {
      const nets = supplyNets(element);
      // KiCad's symbols make all but one of several ground pins passive, so the ground need not look like a supply.
      const taken = element.nets.filter((net) => nets.includes(net) || net === ground);
      return { ref: element.ref, nets, vectors: unique(taken).map(vector) };
    });
}

type Find = (vector: string) => Float64Array | undefined;

/**
 * The highest voltage that each supply had at any moment of a run; null when it was not kept.
 * @param find a vector's values by its name
 */
export async function supplyVolts(supplies: readonly Supply[], find: Find): Promise<(number | null)[]> {
  const volts = new Map<string, number | null>();
  for (const { vectors } of supplies) {
    if (volts.has(vectors.join())) continue;
    volts.set(vectors.join(), highestBetween(vectors, find));
    await giveWay(); // a transient may have millions of points
  }
  return supplies.map(({ vectors }) => volts.get(vectors.join())!);
}

function highestBetween(vectors: readonly string[], find: Find): number | null {
  const kept = vectors.filter((name) => name !== GROUND_VECTOR).map(find);
  if (!kept.every((values) => values !== undefined)) return null;
  const isGrounded = kept.length < vectors.length;
  let highest = 0;
  for (let i = 0; i < (kept[0]?.length ?? 0); i++) {
    let low = isGrounded ? 0 : kept[0]![i]!;
    let high = low;
    for (const values of kept) {
      low = Math.min(low, values[i]!);
      high = Math.max(high, values[i]!);
    }
    highest = Math.max(highest, high - low);
  }
  return highest;
}

/** @param volts what `supplyVolts` tells of them */
export function unpowered(supplies: readonly Supply[], volts: readonly (number | null)[]): string[] {
  const unknown = supplies.filter((_, i) => volts[i] === null).map(({ ref }) => ref);
  const off = supplies.filter((_, i) => typeof volts[i] === "number" && volts[i] < LEAST_VOLTS);
  return [
    ...off.map(
      ({ ref, nets }) =>
        `${ref} is off: there is no voltage between its supply pins (${firstFew(nets, NETS_SHOWN, ", ")})`,
    ),
    ...(unknown.length > 0
      ? [
          `The supply of ${firstFew(unknown, PARTS_SHOWN, ", ")} was not checked: the run had no room for it. Take fewer probes or a longer step`,
        ]
      : []),
  ];
}
