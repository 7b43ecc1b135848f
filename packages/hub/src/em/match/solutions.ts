// The L, π and T networks that match a load, how well each does with real parts, and which the board has room for.

import type { MatchElement } from "@gavrovesk/protocol/matching";
import { rounded } from "@gavrovesk/protocol/rounding";
import { MATCH_RANK, PART_SPREAD } from "@gavrovesk/protocol/sim";
import type { EmResponse, MatchJudgement, MatchResult, MatchSlot, SlotSetting } from "@gavrovesk/protocol/wire/em";
import {
  bandStats,
  type Complex,
  type ElementLoss,
  type LoadModel,
  linspace,
  lNetworks,
  loadFromS11,
  neighbours,
  piNetworks,
  type RoundedNetwork,
  response,
  searchRounded,
  tNetworks,
  toNetwork,
} from "@gavrovesk/tline/matching";
import { kindOfValue, parseValue } from "./values.js";

export interface Candidate {
  /** Such as "L, shunt at load", "π, Q 2.5" or "One part". */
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
export const ONE_PART = "One part";
const POINTS = { band: 21, sweep: 101 };

/** `s11` is the antenna's, as the network sees it. */
export function benchOf(s11: EmResponse, ohms: number, of: Pick<MatchResult, "band" | "sweep" | "q">): Bench {
  const { band, sweep, q } = of;
  return {
    load: loadFromS11({ f: s11.f, re: s11.s11.map(([re]) => re), im: s11.s11.map(([, im]) => im), z0: ohms }),
    band: linspace(band.start, band.stop, POINTS.band),
    sweep: linspace(sweep.start, sweep.stop, POINTS.sweep),
    loss: { qL: q.inductor, qC: q.capacitor },
  };
}

/**
 * The last are single parts, which match no load exactly but most loads better. `why` are the reasons of the others.
 */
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
  if (load.re > 0) for (const elements of tuned(load, f)) add(ONE_PART, elements);
  return { found: [...found.values()], why: [...why] };
}

/** One part in series, or across the load, that takes its reactance away. */
const tuned = ({ re, im }: Complex, f: number): MatchElement[][] => [
  toNetwork([{ type: "series", v: -im }], f, Z0),
  toNetwork([{ type: "shunt", v: im / (re * re + im * im) }], f, Z0),
];

/** Where networks are looked for beside a part that stays, which no formula allows for: close enough to go on from. */
const ROUGH = { L: [0.56e-9, 33e-9], C: [0.3e-12, 33e-12] } as const;

/** The best of each kind of network, of one part or two, behind parts at the source that keep their values. */
export function solutionsBehind(stays: readonly MatchElement[], { load, band, loss }: Bench): Candidate[] {
  const seen = [band[0]!, band[band.length >> 1]!, band.at(-1)!];
  const ones = (["series", "shunt"] as const).flatMap((topology) =>
    (["L", "C"] as const).map((kind) => roughValues(kind).map((value): MatchElement => ({ kind, topology, value }))),
  );
  const twos = ones.flatMap((first) =>
    ones.flatMap((second) =>
      first[0]!.topology === second[0]!.topology ? [] : [first.flatMap((a) => second.map((b) => [a, b]))],
    ),
  );
  return [...ones.map((one) => one.map((element) => [element])), ...twos].map((networks) => {
    const power = (network: MatchElement[]) =>
      Math.min(...response([...stays, ...network], load, seen, Z0, loss).delivered);
    const rated = networks.map((elements) => ({ elements, power: power(elements) }));
    const { elements } = rated.reduce((best, next) => (next.power > best.power ? next : best));
    return { type: elements.length === 1 ? ONE_PART : "Two parts", elements };
  });
}

function roughValues(kind: MatchElement["kind"]): number[] {
  const [least, most] = ROUGH[kind];
  const values: number[] = [];
  for (let value: number = least; value <= most; value = neighbours(value * 1.4, SOLD[kind]).above) values.push(value);
  return values;
}

export function judge(
  network: readonly MatchElement[],
  { load, band, sweep, loss }: Bench,
): MatchJudgement & { delivered: number } {
  const { mag, delivered } = response(network, load, band, Z0, loss);
  const worst = Math.max(1e-6, ...mag);
  const { bandwidth } = bandStats(response(network, load, sweep, Z0, loss), 10);
  return {
    worst: rounded(20 * Math.log10(worst), 2),
    delivered: rounded(powerDb(Math.min(...delivered)), 2),
    bandwidth: bandwidth && { start: bandwidth.lo, stop: bandwidth.hi },
  };
}

/** The same, and how much worse it may be with real parts: they go either way, each by itself. */
export function judgeSpread(network: readonly MatchElement[], bench: Bench): Required<MatchJudgement> {
  const { load, band, loss } = bench;
  const judged = judge(network, bench);
  const made = network.reduce<MatchElement[][]>(
    (all, element) => {
      const off = Math.max(PART_SPREAD[element.kind], PART_SPREAD.share * element.value);
      return [-off, 0, off].flatMap((by) => all.map((one) => [...one, { ...element, value: element.value + by }]));
    },
    [[]],
  );
  const seen = made.map((parts) => response(parts, load, band, Z0, loss));
  const most = Math.max(...seen.flatMap(({ mag }) => [...mag]));
  const least = Math.min(...seen.flatMap(({ delivered }) => delivered));
  return {
    ...judged,
    spread: Math.max(judged.worst, rounded(20 * Math.log10(Math.max(1e-6, most)), 2)),
    assured: Math.min(judged.delivered, rounded(powerDb(least), 2)),
  };
}

/**
 * The least share of the power that reaches the antenna over the band, where its resonance
 * lies off by a share of itself.
 */
export const deliveredOff = (network: readonly MatchElement[], { load, band, loss }: Bench, off: number): number =>
  Math.min(...response(network, (f) => load(f / (1 + off)), band, Z0, loss).delivered);

const powerDb = (share: number): number => 10 * Math.log10(Math.max(1e-12, share));

/** Capacitors under 1 pF are made in tenths of one, not in a series. */
const SOLD = { L: "E12", C: { series: "E24", under: 1e-12, step: 0.1e-12 } } as const;
/** A step to other values must bring so much more power. */
const WORTHWHILE = 1.002;

/**
 * Values that can be bought. Those that match the band's centre best are often not the best across the band: one or two
 * parts go on from there in steps, together, as the one makes up for the other. `stays` are parts at the source that
 * keep their values.
 */
export function buyable(
  ideal: readonly MatchElement[],
  { load, band, loss }: Bench,
  stays: readonly MatchElement[] = [],
): Pick<RoundedNetwork, "elements" | "delivered"> {
  const powerOf = (network: readonly MatchElement[]) =>
    Math.min(...response([...stays, ...network], load, band, Z0, loss).delivered);
  let best: Pick<RoundedNetwork, "elements" | "delivered"> =
    stays.length > 0
      ? { elements: [...ideal], delivered: powerOf(ideal) }
      : searchRounded(ideal, SOLD, load, band, Z0, loss);
  for (let from = null as typeof best | null; from !== best && ideal.length <= 2; ) {
    from = best;
    const [first = [], second = [[]]] = from.elements.map(stepsOf);
    for (const a of first)
      for (const b of second) {
        const elements = [a, b].flat();
        const delivered = powerOf(elements);
        if (delivered > best.delivered * WORTHWHILE) best = { elements, delivered };
      }
  }
  return best;
}

/** Smaller ones are hardly made, and a part's own pads come to as much. */
const LEAST = { L: 0.5e-9, C: 0.3e-12 } as const;

/** Between the ends of a small coil, in F: above its own resonance with that, it is a capacitor. */
const COIL_CAPACITANCE = 0.12e-12;

/** Whether there is such a part for this frequency. */
export const isSold = ({ kind, value }: MatchElement, f: number): boolean =>
  value >= LEAST[kind] && (kind === "C" || (2 * Math.PI * f) ** 2 * value * COIL_CAPACITANCE < 1);

/** As it is, and with the next value on either side. */
function stepsOf(element: MatchElement): MatchElement[][] {
  const { kind, value } = element;
  const { below } = neighbours(value / 1.01, SOLD[kind]);
  const { above } = neighbours(value * 1.01, SOLD[kind]);
  return [value, below, above].map((next) => [{ ...element, value: next }]);
}

/** Where a network's parts go. */
export interface Fit {
  /** The slot of each element. */
  at: number[];
  /** How many of these slots hold a part of another kind now. */
  swaps: number;
}

/** A network as far as its rank goes. */
export interface Rated {
  elements: readonly MatchElement[];
  swaps: number;
  after: Pick<Required<MatchJudgement>, "worst" | "assured">;
}

/**
 * The network first that is sure to bring the antenna most power, with any parts that may come: what a match wins by
 * hundredths of a dB at its nominal values, their tolerance can cost a hundred times. Before all stand those that only
 * need other values, where they meet the band and bring about as much.
 */
export function ranked<Network extends Rated>(networks: readonly Network[]): Network[] {
  const worth = ({ elements, swaps, after }: Network) =>
    rounded(after.assured - MATCH_RANK.part * elements.length - MATCH_RANK.swap * swaps, 3);
  const sorted = networks.toSorted((a, b) => worth(b) - worth(a));
  const most = Math.max(...networks.map(({ after }) => after.assured));
  const isAtHand = ({ swaps, after }: Network) =>
    swaps === 0 && rounded(most - after.assured, 2) <= MATCH_RANK.atHand && meetsBand({ after });
  return [...sorted.filter(isAtHand), ...sorted.filter((each) => !isAtHand(each))];
}

/**
 * The networks in their order, the first being what to fit: the parts that are `fitted`, unless others are worth a
 * change. `bare` has none, and competes where the others bring no more power.
 */
export function advised<Network extends Rated>(
  networks: readonly Network[],
  bare: Network,
  fitted: Network | null,
): Network[] {
  const isIdle = networks.every(({ after }) => after.assured <= bare.after.assured);
  const inOrder = [...(isIdle ? [bare] : []), ...ranked(networks)];
  if (!fitted) return inOrder;
  const isWorthIt = (each: Network) => {
    const more = rounded(each.after.assured - fitted.after.assured, 2);
    const least = meetsBand(each) && !meetsBand(fitted) ? 0 : MATCH_RANK.change;
    return more >= least && ranked([fitted, each])[0] === each;
  };
  const first = inOrder.find(isWorthIt) ?? fitted;
  return [first, ...inOrder.filter(({ elements }) => !isSameNetwork(elements, first.elements))];
}

const meetsBand = ({ after }: Pick<Rated, "after">): boolean => after.worst <= -10;

/** Whether two networks are made of the same parts, each within 1% of the other's value. */
export const isSameNetwork = (
  one: readonly Pick<SlotSetting, "kind" | "topology" | "value">[],
  other: readonly MatchElement[],
): boolean =>
  one.length === other.length &&
  one.every(({ kind, topology, value }, i) => {
    const its = other[i]!;
    return kind === its.kind && topology === its.topology && Math.abs(value / its.value - 1) < 0.01;
  });

/**
 * The slot of each element; null when they don't all find one in their order. A slot is a place, which can take a part
 * of any kind: of the ways that there are, the one that keeps most kinds.
 */
export function fitToSlots(slots: readonly MatchSlot[], elements: readonly MatchElement[]): Fit | null {
  const [first, ...others] = elements;
  if (!first) return { at: [], swaps: 0 };
  let best: Fit | null = null;
  for (const [i, slot] of slots.entries()) {
    const rest = slot.topology === first.topology ? fitToSlots(slots.slice(i + 1), others) : null;
    const swaps = rest && rest.swaps + Number(slot.kind !== first.kind);
    if (rest && (!best || swaps! < best.swaps)) best = { at: [i, ...rest.at.map((at) => at + i + 1)], swaps: swaps! };
  }
  return best;
}

export const labelOf = (elements: readonly MatchElement[]): string =>
  elements.map(({ topology, kind }) => `${topology} ${kind}`).join(" – ");

export const isEmptyPlace = ({ value, dnp }: Pick<MatchSlot, "value" | "dnp">): boolean =>
  dnp === true || /^(?:nc|nf)?$/i.test(value.trim());

/** The network as the board's values stand; null when they make none that can be worked out. */
export function currentNetwork(slots: readonly MatchSlot[]): MatchElement[] | null {
  const elements: MatchElement[] = [];
  for (const slot of slots) {
    const { topology, value: text } = slot;
    if (isEmptyPlace(slot)) {
      // An empty place in series is a gap, through which nothing reaches the antenna.
      if (topology === "series") return null;
      continue;
    }
    const value = parseValue(text);
    if (value === 0 && topology === "series") continue;
    // Whatever its symbol, an R6 of 0.7pF is no resistor.
    const kind = kindOfValue(text) ?? slot.kind;
    if (!value || kind === "R") return null;
    elements.push({ kind, topology, value });
  }
  return elements;
}
