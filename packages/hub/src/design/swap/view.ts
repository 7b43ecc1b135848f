// A part swap as the person and the agent see it, and the check of the new symbol's pins against the footprint's pads.

import { atomsOf, childrenOf, parseCst } from "@gavrovesk/kicad/cst";
import { blank, pinLabel, type SwapPlan, uniqueByNumber } from "@gavrovesk/kicad/swap";
import type { SwapView } from "@gavrovesk/protocol/events";
import { pinNumbers } from "@gavrovesk/protocol/kicad/pins";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { partFlags } from "@gavrovesk/protocol/partvalue";
import { padsWithoutPin, pinsWithoutPad } from "@gavrovesk/protocol/swap";

export interface Problems {
  errors: readonly string[];
  warnings: readonly string[];
}

export function swapView(plan: SwapPlan, footprint: SwapView["footprint"], more: Problems): SwapView {
  const { ref, from, to, refs, oldPins, newPins, pins, fields, stillShown } = plan;
  const { errors, impossible, pinErrors, unmapped, warnings } = plan;
  const news = uniqueByNumber(newPins);
  const named = new Map(news.map((pin) => [pin.number, blank(pin) ? "" : pin.name]));
  const names = (numbers: readonly string[]) =>
    numbers
      .map((number) => named.get(number))
      .filter(Boolean)
      .join(", ");
  const dropped = new Set(pins.dropped.filter(({ given }) => given).map(({ pin }) => pin.number));
  const kept = uniqueByNumber(oldPins).map((pin) => {
    const carried = pins.carry.filter((carry) => carry.from === pin.number);
    const takers = carried.map((carry) => carry.to);
    return {
      from: pin.number,
      fromName: blank(pin) ? "" : pin.name,
      to: takers,
      toName: names(takers),
      net: pin.net ?? null,
      by: carried[0]?.by ?? (dropped.has(pin.number) ? "dropped" : null),
    };
  });
  const added = pins.added.map(({ number }) => ({
    from: null,
    fromName: "",
    to: [number],
    toName: names([number]),
    net: null,
    by: null,
  }));
  return {
    ref,
    refs,
    from,
    to,
    pins: [...kept, ...added],
    newPins: firstOfEach(newPins).map(({ number, name, type }) => ({ number, name, type })),
    fields: fields.map(({ name, from, to }) => ({ name, from, to })),
    ...(stillShown.length > 0 && { stillShown }),
    footprint,
    board: null,
    errors: [...errors, ...more.errors],
    ...(impossible && { impossible }),
    ...(pinErrors.length > 0 && { pinErrors }),
    ...(unmapped && { unmapped }),
    // They are about a part that won't be there.
    warnings: impossible ? [] : [...warnings, ...more.warnings],
  };
}

/** The first pin of each number, in the symbol's order. */
const firstOfEach = <Pin extends { number: string }>(pins: readonly Pin[]): Pin[] =>
  [...new Map([...pins].reverse().map((pin) => [pin.number, pin])).values()].reverse();

/** A footprint's pad numbers, each once, without mounting holes; throws when the text can't be read. */
export function padNumbers(footprint: string): string[] {
  const pads = childrenOf(parseCst(footprint), "pad").map(atomsOf);
  const numbers = pads.flatMap(([number, type]) => (number && type !== "np_thru_hole" ? number : []));
  return [...new Set(numbers)];
}

/** Whether the new symbol's pins meet the pads of its footprint. */
export function padCheck({ newPins, pins }: SwapPlan, footprint: string, pads: readonly string[]): Problems {
  const news = firstOfEach(newPins);
  const carried = new Set(pins.carry.map(({ to }) => to));
  const homeless = news.filter(({ number }) => !pinNumbers(number).every((pad) => pads.includes(pad)));
  const errors = homeless
    .filter(({ number }) => carried.has(number))
    .map((pin) => `Pin ${pinLabel(pin)} has no pad on ${footprint}; its net would not reach the board.`);
  const warnings: string[] = [];
  const open = homeless.filter(({ number, type }) => !carried.has(number) && type !== "no_connect");
  if (open.length > 0)
    warnings.push(
      pinsWithoutPad(
        footprint,
        open.map(({ number }) => number),
      ),
    );
  const spare = pads.filter((pad) => !news.some(({ number }) => pinNumbers(number).includes(pad)));
  if (spare.length > 0) warnings.push(padsWithoutPin(footprint, spare));
  return { errors, warnings };
}

/** A part's flags as the netlist has them; null for a part that it lacks. */
export function flagsOf({ parts }: Netlist, ref: string): { dnp: boolean; excludeFromBom: boolean } | null {
  const part = parts.find((each) => each.ref === ref);
  return part ? partFlags(part) : null;
}
