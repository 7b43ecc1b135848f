// The L, π and T networks that match a load, how well each does with real parts, and which the board has room for.

import type { MatchElement } from "@gavrovesk/protocol/matching";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { MatchJudgement, MatchSlot } from "@gavrovesk/protocol/wire/em";
import {
  bandStats,
  type Complex,
  type ElementLoss,
  type LoadModel,
  lNetworks,
  piNetworks,
  type RoundedNetwork,
  response,
  tNetworks,
} from "@gavrovesk/tline/matching";
import { parseValue } from "./values.js";

export interface Candidate {
  /** Such as "L, shunt at load" or "π, Q 2.5". */
  type: string;
  elements: MatchElement[];
}

/** What networks are tried on. */
export interface Bench {
  load: LoadModel;
  /** Frequencies across the band, and across the sweep. */
  band: number[];
  sweep: number[];
  loss: ElementLoss;
}

export const Z0 = 50;

/** `why` are the reasons of the families that have none. */
export function solutionsAt(load: Complex, f: number): { found: Candidate[]; why: string[] } {
  const found = new Map<string, Candidate>();
  const why = new Set<string>();
  const add = (type: string, elements: MatchElement[]) => {
    const key = elements.map(({ kind, topology, value }) => `${kind} ${topology} ${value.toPrecision(3)}`).join();
    if (elements.length > 0 && !found.has(key)) found.set(key, { type, elements });
  };
  const sections = lNetworks(load, f, Z0);
  if (sections.ok) for (const { form, elements } of sections.solutions) add(`L, ${form}`, elements);
  else why.add(sections.reason);
  for (const networks of [piNetworks, tNetworks]) {
    const least = networks(load, f, Z0);
    if (!least.ok) {
      why.add(least.reason);
      continue;
    }
    const { qMin } = least;
    for (const q of [qMin, Math.max(1.5 * qMin, qMin + 0.5), Math.max(2.5 * qMin, qMin + 1.5)]) {
      const atQ = networks(load, f, Z0, q);
      if (atQ.ok) for (const { form, elements } of atQ.solutions) add(`${form}, Q ${q.toFixed(1)}`, elements);
    }
  }
  return { found: [...found.values()], why: [...why] };
}

export function judge(network: readonly MatchElement[], { load, band, sweep, loss }: Bench): MatchJudgement {
  const { mag, delivered } = response(network, load, band, Z0, loss);
  const worst = Math.max(1e-6, ...mag);
  const { bandwidth } = bandStats(response(network, load, sweep, Z0, loss), 10);
  return {
    worst: rounded(20 * Math.log10(worst), 2),
    delivered: rounded(powerDb(Math.min(...delivered)), 2),
    bandwidth: bandwidth && { start: bandwidth.lo, stop: bandwidth.hi },
  };
}

const powerDb = (share: number): number => 10 * Math.log10(Math.max(1e-12, share));

/** Sorts the network first that brings the antenna most power. Under a tenth of a dB fewer parts count for more. */
export function byPower(a: RoundedNetwork, b: RoundedNetwork): number {
  const tenths = ({ delivered }: RoundedNetwork) => Math.round(10 * powerDb(delivered));
  return tenths(b) - tenths(a) || a.elements.length - b.elements.length || b.delivered - a.delivered;
}

/** The slot of each element, the earliest that can be; null when they don't all find one in their order. */
export function fitToSlots(slots: readonly MatchSlot[], elements: readonly MatchElement[]): number[] | null {
  const at: number[] = [];
  for (const { kind, topology } of elements) {
    const after = at.at(-1) ?? -1;
    at.push(slots.findIndex((slot, i) => i > after && slot.kind === kind && slot.topology === topology));
    if (at.at(-1) === -1) return null;
  }
  return at;
}

export const labelOf = (elements: readonly MatchElement[]): string =>
  elements.map(({ topology, kind }) => `${topology} ${kind}`).join(" – ");

/** The network as the board's values stand; null when they make none that can be worked out. */
export function currentNetwork(slots: readonly MatchSlot[]): MatchElement[] | null {
  const elements: MatchElement[] = [];
  for (const { kind, topology, value: text, dnp } of slots) {
    if (dnp || /^(?:dnp|nc|nf)?$/i.test(text.replace(/\s/g, ""))) {
      // An empty place in series is a gap, through which nothing reaches the antenna.
      if (topology === "series") return null;
      continue;
    }
    const value = parseValue(text);
    if (value === 0 && topology === "series") continue;
    if (!value || kind === "R") return null;
    elements.push({ kind, topology, value });
  }
  return elements;
}
