// A bench's probes, V(net), V(net,net) and I(part), as the vectors that ngspice keeps for them.

import type { Bench } from "@gavrovesk/protocol/sim/document";
import type { DeckNames, Reason } from "./values.js";

export interface BenchProbe {
  probe: string;
  unit: "V" | "A";
  vectors: string[];
  /** "diff": the first vector minus the second. */
  combine: "one" | "diff";
}

/** The ground's vector, which no deck saves: it reads as zeros. */
export const GROUND_VECTOR = "v(0)";

/** Probes are the same that differ in their blanks alone. */
export const bareProbe = (probe: string): string => probe.replace(/\s/g, "");

/** By which a probe's trace is found. */
export const probeKey = (probe: string): string => bareProbe(probe).toUpperCase();

/** What a noise analysis keeps, whatever its probes are. Its measures name these. */
export const isNoiseProbe = (probe: string): boolean => /^[OI]NOISE$/.test(probeKey(probe));

/** The bench's probes and those of its measures, each once. */
export function uniqueProbes({ probes, measures }: Pick<Bench, "probes" | "measures">): string[] {
  const unique = new Map<string, string>();
  for (const probe of [...probes, ...measures.map(({ of }) => of)]) {
    const bare = bareProbe(probe);
    if (!unique.has(bare)) unique.set(bare, probe.trim());
  }
  return [...unique.values()];
}

/** Splits at the commas outside round brackets: a net may be called "Net-(U1-A,B)". */
function probeArgs(inner: string): string[] {
  const args = [""];
  let depth = 0;
  for (const char of inner) {
    if (char === "(") depth++;
    if (char === ")" && --depth < 0) return [];
    if (char === "," && depth === 0) args.push("");
    else args[args.length - 1] += char;
  }
  return depth === 0 ? args.map((arg) => arg.trim()).filter(Boolean) : [];
}

/** The nodes of "a" or "a,b". A label may hold commas ("3,3V"), so that reading counts in which all are nets. */
export function probeNodes(inner: string, node: DeckNames["node"]): (string | Reason)[] {
  const args = probeArgs(inner);
  const splits = args.slice(1).map((_, i) => [args.slice(0, i + 1), args.slice(i + 1)].map((some) => some.join(",")));
  for (const names of [[args.join(",")], ...splits]) {
    const nodes = names.map(node);
    if (nodes.every((one) => typeof one === "string")) return nodes;
  }
  return args.map(node);
}

export function readProbe(probe: string): { current: boolean; inner: string; args: string[] } {
  const [, letter = "", inner = ""] = /^([VI])\s*\((.*)\)$/is.exec(probe.trim()) ?? [];
  return { current: letter.toUpperCase() === "I", inner, args: probeArgs(inner) };
}

export function probeVectors(text: string, names: DeckNames): BenchProbe | Reason {
  const probe = text.trim();
  const { current, inner, args } = readProbe(probe);
  const [target] = args;
  if (target === undefined) return { reason: "write V(net), V(net,net) or I(part)" };
  if (!current) {
    const nodes = probeNodes(inner, names.node);
    if (nodes.length > 2) return { reason: "V(a) or V(a,b)" };
    const vectors = nodes.map((node) => `v(${node})`);
    const refused = nodes.find((node) => typeof node !== "string");
    return refused ?? { probe, unit: "V", vectors, combine: nodes.length === 2 ? "diff" : "one" };
  }
  if (args.length > 1) return { reason: "I(part): one part" };
  const element = names.element(target);
  if (!element) return { reason: `${target} is not a part of the circuit or an element of the bench` };
  if ("reason" in element) return element;
  const { letter, nets, ammeters } = element;
  // Without its model, KiCad wrote none of its nets; that is said of the part itself.
  if (nets.length !== 2 && nets.length > 0)
    return {
      reason: `I(…) is for parts with two terminals; ${target} has ${nets.length}: probe a part in series with it`,
    };
  const name = element.name.toLowerCase();
  const source = letter === "V" ? name : ammeters[0]?.source;
  const vector = source ? `${source}#branch` : `@${name}[${letter === "I" ? "current" : "i"}]`;
  return { probe, unit: "A", vectors: [vector], combine: "one" };
}
