// Rounds a network to the preferred values of IEC 60063. The nearest values are often not the best set, since the
// errors of two elements can cancel, so every combination of neighbours is tried.

import type { MatchElement } from "@gavrovesk/protocol/matching";
import { type ElementLoss, Z0 } from "./chain.js";
import { type LoadModel, response } from "./response.js";

const MOST_ELEMENTS = 14;

export type ESeries = "E12" | "E24" | "E96";

/** What parts are sold in: a series' values, and below `under` the multiples of `step`. */
export interface Steps {
  series: ESeries;
  under: number;
  step: number;
}

type Values = ESeries | Steps;

const E24 = [10, 11, 12, 13, 15, 16, 18, 20, 22, 24, 27, 30, 33, 36, 39, 43, 47, 51, 56, 62, 68, 75, 82, 91];

const MANTISSAS: Record<ESeries, readonly number[]> = {
  E12: E24.filter((_, i) => i % 2 === 0).map((value) => value / 10),
  E24: E24.map((value) => value / 10),
  E96: Array.from({ length: 96 }, (_, i) => Math.round(100 * 10 ** (i / 96)) / 100),
};

export interface PreferredNeighbours {
  below: number;
  above: number;
  /** By ratio. */
  nearest: number;
}

export interface RoundedNetwork {
  elements: MatchElement[];
  /** The least share of the source's power that reaches the load, over the frequencies. */
  delivered: number;
  /** The same with the nearest values. */
  nearestDelivered: number;
  /** How many sets of values were rated. */
  tried: number;
}

/** `series` is one for all elements, or one for each kind, by default E24. */
export function searchRounded(
  network: readonly MatchElement[],
  series: ESeries | Partial<Record<MatchElement["kind"], Values>>,
  load: LoadModel,
  frequencies: readonly number[],
  z0 = Z0,
  loss?: ElementLoss,
): RoundedNetwork {
  if (network.length > MOST_ELEMENTS) throw new Error("too many elements for an exhaustive rounding search");
  const around = network.map(({ kind, value }) =>
    neighbours(value, typeof series === "string" ? series : (series[kind] ?? "E24")),
  );
  const rated = (values: number[]) => {
    const elements = network.map((element, i) => ({ ...element, value: values[i]! }));
    // Not by reflection: lossy parts hide a mismatch, since what they take does not come back.
    return { elements, delivered: Math.min(...response(elements, load, frequencies, z0, loss).delivered) };
  };
  const sets = around.reduce<number[][]>(
    (heads, { below, above }) => heads.flatMap((head) => [...new Set([below, above])].map((value) => [...head, value])),
    [[]],
  );
  const nearest = rated(around.map((values) => values.nearest));
  const best = sets.map(rated).reduce((kept, next) => (next.delivered > kept.delivered ? next : kept), nearest);
  return { ...best, nearestDelivered: nearest.delivered, tried: sets.length + 1 };
}

export function neighbours(value: number, values: Values): PreferredNeighbours {
  if (!(Number.isFinite(value) && value > 0)) throw new Error(`cannot round ${value}`);
  const candidates =
    typeof values === "string"
      ? decadesRound(value, values)
      : value < values.under
        ? stepsRound(value, values.step)
        : decadesRound(value, values.series);
  const same = candidates.find((candidate) => Math.abs(candidate / value - 1) < 1e-6);
  const above = same ?? candidates.find((candidate) => candidate > value)!;
  const below = same ?? candidates.findLast((candidate) => candidate < value) ?? above;
  return { below, above, nearest: value / below <= above / value ? below : above };
}

function decadesRound(value: number, series: ESeries): number[] {
  const decade = 10 ** Math.floor(Math.log10(value) + 1e-9);
  return [0.1, 1, 10].flatMap((factor) =>
    eSeriesValues(series).map((mantissa) => Number((mantissa * decade * factor).toPrecision(6))),
  );
}

function stepsRound(value: number, step: number): number[] {
  const first = Math.floor(value / step + 1e-6);
  return [first, first + 1].filter((n) => n > 0).map((n) => Number((n * step).toPrecision(6)));
}

/** Ascending, from 1 to below 10. */
export const eSeriesValues = (series: ESeries): readonly number[] => MANTISSAS[series];
