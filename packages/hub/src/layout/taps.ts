// Which pads take little more than its voltage off a supply. No current is to run on by them, and what a converter measures
// its output by is to leave from there: farther on, it would measure what its loads leave of it.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { type RouteStepSpec, refOf } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { quantity } from "@gavrovesk/protocol/partvalue";
import type { CopperSettings } from "../design/copper/types.js";
import { padsByNet } from "./checks/survey.js";
import { pinFn } from "./classify/names.js";
import { LEAST_OHMS, type PadCurrent, padCurrents } from "./padvias.js";
import { isShunt } from "./roles/parts.js";
import { FEEDBACK } from "./roles/passives.js";

type KindOf = (net: string) => ClassKind | null;

/** Those of some nets, each with the pads that it leaves from: any for none. */
export function tapsOn(
  board: BoardFile,
  nets: readonly string[],
  kindOf: KindOf,
  currents: readonly PadCurrent[],
): NonNullable<RouteStepSpec["taps"]> {
  const supplies = nets.filter((net) => ["power", "high-current"].includes(kindOf(net) ?? ""));
  if (supplies.length === 0) return new Map();
  const carrying = new Set(currents.map(({ pad }) => pad));
  const isMeasured = (net = "") =>
    !isGround(net) && (padsByNet(board).get(net) ?? []).some((pad) => isIc(pad.part.reference) && isFeedback(pad));
  return new Map(
    supplies.flatMap((net) => {
      const pads = padsByNet(board).get(net) ?? [];
      const taps = pads.filter((pad) => isTap(pad.part, pad) && !carrying.has(nameOf(pad)));
      // A capacitor from an output to a signal adds its ripple to what is measured.
      const isSense = ({ part, ...pad }: (typeof pads)[number]) =>
        isIc(part.reference)
          ? isFeedback(pad)
          : prefixOf(part.reference) === "C" || part.pads.some((other) => other.net !== net && isMeasured(other.net));
      const sense = taps.filter(isSense).map(nameOf);
      const outputs = pads.filter(({ part }) => isOutput(part, kindOf)).map(nameOf);
      const from = outputs.length > 0 ? [...outputs, ...sense] : [];
      return taps.map((pad) => [nameOf(pad), sense.includes(nameOf(pad)) ? from : []] as const);
    }),
  );
}

/** Those of which it is sure that they take no more than a signal. */
export function lightTaps(board: BoardFile, taps: ReadonlyMap<string, unknown>): { pad: string; net: string }[] {
  const refs = new Set([...taps.keys()].map(refOf));
  const isLight = (part: FootprintInfo) =>
    refs.has(part.reference) &&
    (isIc(part.reference)
      ? isFed(part)
      : prefixOf(part.reference) !== "R" || (quantity(part.value) ?? 0) >= LEAST_OHMS);
  const pads = board.footprints().flatMap((part) => (isLight(part) ? part.pads.map((pad) => ({ ...pad, part })) : []));
  return pads.flatMap((pad) => (taps.has(nameOf(pad)) && !isSupplyPin(pad) ? { pad: nameOf(pad), net: pad.net! } : []));
}

/** Whether a supply's track to one of these pads carries no more than a signal does, and may be as narrow. */
export function leadsToTap(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  net: string,
  pads: readonly string[],
): boolean {
  const currents = padCurrents(board, (each) => geometry(each).row);
  const taps = tapsOn(board, [net], (each) => geometry(each).kind, currents);
  return lightTaps(board, taps).some(({ pad }) => pads.includes(pad));
}

const nameOf = ({ part, number }: { part: FootprintInfo; number: string }): string => `${part.reference}.${number}`;

/** Chips' supplies that many symbols have typed as inputs. One called VBUS or BAT mostly only looks what is there. */
const SUPPLY_INPUT = /^(?:P?VIN|IN|VCC|VDD)$/i;

const isSupplyPin = ({ part, pinfunction, number: pin }: PadInfo & { part: FootprintInfo }): boolean =>
  isIc(part.reference) && SUPPLY_INPUT.test(pinFn({ fn: pinfunction ?? null, pin }));

/** Whether a chip has a pin for its supply. One without may take it by an input, as a valve's heater does. */
const isFed = (part: FootprintInfo): boolean =>
  part.pads.some(
    (pad) =>
      (pad.pintype?.startsWith("power_in") && pad.net !== undefined && !isGround(pad.net)) ||
      isSupplyPin({ ...pad, part }),
  );

/** Whether a chip measures its output at a pad, if it is a chip's. */
export const isFeedback = ({ pinfunction: fn = "", number: pin }: Pick<PadInfo, "pinfunction" | "number">): boolean =>
  FEEDBACK.test(pinFn({ fn, pin }));

/** Dividers and pull-ups, capacitors that lead on to a signal, and inputs of chips. */
function isTap({ reference: ref, value, libId: footprint, pads }: FootprintInfo, { pintype }: PadInfo): boolean {
  if (isIc(ref)) return pintype === "input";
  if (prefixOf(ref) === "R") return !isShunt({ ref, value, footprint });
  return prefixOf(ref) === "C" && !pads.some(({ net }) => net !== undefined && isGround(net));
}

/** A converter's coil. */
const isOutput = ({ reference, pads }: FootprintInfo, kindOf: KindOf): boolean =>
  prefixOf(reference) === "L" && pads.some(({ net }) => net !== undefined && kindOf(net) === "switching");
