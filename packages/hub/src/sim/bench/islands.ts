// Which nets of a bench no current can leave to its ground: those of an isolated supply, or around a part
// without a model. Only the 1 TΩ of each node holds them, and that is lost beside a capacitor's conductance
// over a short step, so ngspice finds a singular matrix or gives them any voltage. One resistor to the ground
// ends that, and takes no current.

import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { type BenchCircuit, type DeckElement, inBench, inductorsOf, type LooseElement } from "./resolve.js";

type Element = Pick<DeckElement | LooseElement, "letter" | "nodes">;

export interface Island {
  /** The net whose voltage counts as 0 V there, and its node. */
  net: string;
  node: string;
  /**
   * Of the resistor that sees to it. Where capacitors lead to the ground it must leave their current alone, and still
   * carry that of all nodes' 1 TΩ.
   */
  ohms: string;
  /** Whether something in it makes voltages. */
  fed: boolean;
}

/** The letters of what only joins its nets. A switch has its control behind them. */
export const JOINING = "RLDQMJZSW";
/** Those of sources, which may have their control behind their own two nodes. */
export const SOURCES = "VIBEFGH";

export function islands(circuit: BenchCircuit): Island[] {
  const inDeck = inBench(circuit);
  const all = inDeck.filter(({ letter, nodes }) => letter !== "K" && nodes !== null);
  const coupled = new Set(inDeck.flatMap(inductorsOf).map((name) => name.toLowerCase()));
  const sources = all.filter(({ letter }) => SOURCES.includes(letter));
  const coils = all.filter(({ name }) => coupled.has(name.toLowerCase()));
  const feeding = new Set([...sources, ...coils].flatMap(({ nodes }) => nodes!.slice(0, 2)));
  const nets = new Map([...circuit.nodes].map(([net, node]) => [node, net]));
  const minus = new Set(sources.map(({ nodes }) => nodes![1]!));
  const found: Island[] = [];
  for (const [still, ohms] of [
    [false, "1"],
    [true, "100Meg"],
  ] as const) {
    const { grounded, reachedFrom } = joining(all.map((element) => currentThrough(element, still)));
    const seen = reachedFrom([...grounded, ...found.map(({ node }) => node)]);
    for (const first of all.flatMap(({ nodes }) => nodes!)) {
      if (first === "0" || seen.has(first)) continue;
      const island = [...reachedFrom([first])];
      for (const node of island) seen.add(node);
      if (island.length === 1) continue;
      const node = island.find((one) => isGround(nets.get(one) ?? "")) ?? island.find((one) => minus.has(one)) ?? first;
      found.push({ net: nets.get(node) ?? node, node, ohms, fed: island.some((one) => feeding.has(one)) });
    }
  }
  return found;
}

/** The nodes that lists of joined ones lead to. The ground leads nowhere: `grounded` are those beside it. */
export function joining(lists: readonly (readonly string[])[]) {
  const beside = new Map<string, string[]>();
  const grounded: string[] = [];
  for (const joined of lists) {
    const others = joined.filter((node) => node !== "0");
    if (others.length < joined.length) grounded.push(...others);
    for (const node of others) beside.set(node, [...(beside.get(node) ?? []), ...others]);
  }
  const reachedFrom = (nodes: Iterable<string>) => {
    const reached = new Set(nodes);
    // a set gives what is added to it while it is walked
    for (const node of reached) for (const next of beside.get(node) ?? []) reached.add(next);
    return reached;
  };
  return { grounded, reachedFrom };
}

/** The nodes between which a part lets a voltage through; `still` where none changes. */
export function joinedBy({ letter, nodes }: Element, still: boolean): readonly string[] {
  if (letter === "C") return still ? [] : nodes!;
  if ("SW".includes(letter)) return nodes!.slice(0, 2);
  // no current flows into a gate
  if (letter === "M" && still) return nodes!.filter((_, i) => i !== 1);
  return JOINING.includes(letter) ? nodes! : [];
}

/** What is in a model may lead to the ground. */
function currentThrough(element: Element, still: boolean): readonly string[] {
  const { letter, nodes } = element;
  if (SOURCES.includes(letter)) return nodes!.slice(0, 2);
  return letter === "C" || JOINING.includes(letter) ? joinedBy(element, still) : [...nodes!, "0"];
}
