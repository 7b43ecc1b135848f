// Which pads take little more than its voltage off a supply or a switch node. No current is to run on by them, and what
// a converter measures its output by is to leave from there: farther on, it would measure what its loads leave of it.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { islandsByNet, isPour } from "@gavrovesk/kicad/connectivity";
import { type RouteStepSpec, refOf } from "@gavrovesk/kicad/steproute";
import { isGround, lastSegment } from "@gavrovesk/protocol/kicad/nets";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { unique } from "@gavrovesk/protocol/lists";
import { ohmsOf } from "@gavrovesk/protocol/partvalue";
import { distance } from "@gavrovesk/protocol/point";
import type { CopperSettings } from "../design/copper/types.js";
import { type BoardPad, nodeOf, padName, padsByNet, pinOf } from "./checks/survey.js";
import { DEBUG_CLOCK, isOutputPin, isSensePin, pinFn, takesSupply } from "./classify/names.js";
import { CARRYING } from "./ipc.js";
import { LEAST_OHMS, type PadCurrent, padCurrents } from "./padvias.js";
import { farads, isConnector, isShunt, isTestPoint, toldOf } from "./roles/parts.js";
import { FEEDBACK } from "./roles/passives.js";
import { isControl } from "./roles/topology.js";

/** From so many F on a capacitor is there for a load's ripple, whatever the plan calls the net on its other side. */
const RIPPLED = 1e-6;

type KindOf = (net: string) => ClassKind | null;

/** How near to a converter's output its capacitors stand, in mm. */
const AT_OUTPUT = 6;

/** Those of some nets, each with the pads that it leaves from: any for none. */
export function tapsOn(
  board: BoardFile,
  nets: readonly string[],
  kindOf: KindOf,
  currents: readonly PadCurrent[],
): NonNullable<RouteStepSpec["taps"]> {
  const supplies = nets.filter((net) => ["power", "high-current", "switching"].includes(kindOf(net) ?? ""));
  if (supplies.length === 0) return new Map();
  const carrying = new Set(currents.map(({ pad }) => pad));
  return new Map(
    supplies.flatMap((net) => {
      const pads = padsByNet(board).get(net) ?? [];
      // At a switch node, capacitors and small resistors carry pulses: those of a bootstrap or a snubber.
      const isNode = kindOf(net) === "switching";
      const isMade = pads.some((pad) => isSwitched(pad.part, kindOf) || isSource(pad));
      const isOwnTap = (pad: BoardPad) =>
        (isNode ? isLargeResistor(pad.part) : isTap(pad.part, pad, kindOf) || isGateClamp(board, pad)) &&
        !carrying.has(padName(pad));
      // Any other connector may feed something.
      const found = pads.filter((pad) => isOwnTap(pad) || (isMade && isOnlyProbed(pad.part)));
      // What flows on through shunts comes from a driver by what its symbol may call an input, if nothing else is
      // there.
      const ends = pads.filter((pad) => !found.includes(pad) && prefixOf(pad.part.reference) !== "C");
      const isShunted =
        ends.every((pad) => isShunt(toldOf(pad.part)) && carrying.has(padName(pad))) &&
        unique(ends.flatMap(({ part }) => across(part, net))).length === 1;
      const taps = isShunted ? found.filter(({ part }) => !isIc(part.reference)) : found;
      const sense = isNode ? [] : taps.filter((pad) => isSense(board, net, pad));
      const fromOf = (pad: BoardPad) => {
        const outputs = outputsOn(board, pads, kindOf, measuring(board, pad)).map(padName);
        return outputs.length > 0 ? [...outputs, ...sense.map(padName)] : [];
      };
      return taps.map((pad) => {
        return [padName(pad), sense.includes(pad) ? fromOf(pad) : isNode ? [] : shuntsOf(pad, pads)] as const;
      });
    }),
  );
}

/**
 * The pads of the shunt across which a chip measures a current by a pad of its own: what flows through a track between
 * the two would count, too.
 */
function shuntsOf({ part: chip, net }: BoardPad, pads: readonly BoardPad[]): string[] {
  if (!isIc(chip.reference)) return [];
  const isAcross = (part: FootprintInfo) =>
    isShunt(toldOf(part)) && across(part, net!).some((other) => chip.pads.some((own) => own.net === other));
  return pads.flatMap((pad) => (isAcross(pad.part) ? padName(pad) : []));
}

/** Those of some taps by which chips measure currents: each is to leave from its shunt alone. */
export function measuringTaps(board: BoardFile, taps: ReadonlyMap<string, readonly string[]>): string[] {
  const shunts = new Set(board.footprints().flatMap((part) => (isShunt(toldOf(part)) ? part.reference : [])));
  return [...taps].flatMap(([pad, from]) =>
    from.length > 0 && from.every((end) => shunts.has(refOf(end))) ? pad : [],
  );
}

/** Whether a supply is measured by a pad on it, or by what the pad's part leads on to. */
function isSense(board: BoardFile, supply: string, { part, ...pad }: BoardPad): boolean {
  if (isIc(part.reference)) return isFeedback(pad);
  // A capacitor from an output adds its ripple to what is measured; one of a charge pump or a reset does not.
  const isCap = prefixOf(part.reference) === "C";
  return across(part, supply).some((net) => isMeasured(board, net) || (isCap && leadsToMeasured(board, net, supply)));
}

/** The nets on a part's other pads. */
const across = ({ pads }: FootprintInfo, net: string): string[] =>
  pads.flatMap((pad) => (pad.net === net ? [] : (pad.net ?? [])));

const isMeasured = (board: BoardFile, net: string): boolean => measuringOn(board, net).length > 0;

/** The chips that measure a net. */
const measuringOn = (board: BoardFile, net: string): FootprintInfo[] =>
  isGround(net)
    ? []
    : (padsByNet(board).get(net) ?? []).flatMap((pad) => (isIc(pad.part.reference) && isFeedback(pad) ? pad.part : []));

/** The chips that measure a supply by a pad on it, or by what the pad's part leads on to. */
const measuring = (board: BoardFile, { part, net }: BoardPad): FootprintInfo[] =>
  isIc(part.reference) ? [part] : across(part, net!).flatMap((other) => measuringOn(board, other));

/** Whether a resistor or a capacitor stands between a net and the pin that measures. */
const leadsToMeasured = (board: BoardFile, net: string, supply: string): boolean =>
  !isGround(net) &&
  (padsByNet(board).get(net) ?? []).some(
    ({ part }) =>
      ["R", "C"].includes(prefixOf(part.reference)) &&
      across(part, net).some((other) => other !== supply && isMeasured(board, other)),
  );

/** Those of which it is sure that they take no more than a signal. */
export function lightTaps(board: BoardFile, taps: ReadonlyMap<string, unknown>): { pad: string; net: string }[] {
  const refs = new Set([...taps.keys()].map(refOf));
  const isLight = (part: FootprintInfo) =>
    refs.has(part.reference) &&
    (isIc(part.reference) ? isFed(part) : prefixOf(part.reference) !== "R" || isLargeResistor(part));
  const pads = board.footprints().flatMap((part) => (isLight(part) ? part.pads.map((pad) => ({ ...pad, part })) : []));
  return pads.flatMap((pad) =>
    taps.has(padName(pad)) && !isSupplyPin(pad) ? { pad: padName(pad), net: pad.net! } : [],
  );
}

const isLargeResistor = ({ reference, value }: FootprintInfo): boolean =>
  prefixOf(reference) === "R" && (ohmsOf(value) ?? 0) >= LEAST_OHMS;

/** Whether a supply's new track to one of these pads carries no more than a signal does, and may be as narrow. */
export function leadsToTap(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  net: string,
  pads: readonly string[],
): boolean {
  const currents = padCurrents(board, (each) => geometry(each).row);
  const taps = tapsOn(board, [net], (each) => geometry(each).kind, currents);
  const light = new Set(lightTaps(board, taps).map(({ pad }) => pad));
  if (!pads.some((pad) => light.has(pad))) return false;
  // What is joined to the pad already hangs on the track, too.
  const islands = islandsByNet(board, [net]).get(net) ?? [];
  return islands.some(
    (items) =>
      items.some(({ kind, id }) => kind === "pad" && pads.includes(id)) &&
      items.every((item) => (item.kind === "pad" ? light.has(item.id) : !isPour(item))),
  );
}

/** Chips' supplies that many symbols have typed as inputs. One called VBUS or BAT mostly only looks what is there. */
const SUPPLY_INPUT = /^(?:P?VIN|IN|VCC|VDD)$/i;

const isSupplyPin = ({ part, pinfunction, number: pin }: PadInfo & { part: FootprintInfo }): boolean =>
  isIc(part.reference) && SUPPLY_INPUT.test(pinFn({ fn: pinfunction ?? null, pin }));

/** Whether a chip has a pin for its supply. One without may take it by an input, as a valve's heater does. */
const isFed = (part: FootprintInfo): boolean =>
  part.pads.some(
    (pad) => (takesSupply(nodeOf(pad)) && pad.net !== undefined && !isGround(pad.net)) || isSupplyPin({ ...pad, part }),
  );

/** Whether a chip measures its output at a pad, if it is a chip's. */
export const isFeedback = ({ pinfunction: fn = "", number: pin }: Pick<PadInfo, "pinfunction" | "number">): boolean =>
  FEEDBACK.test(pinFn({ fn, pin }));

/** Dividers and pull-ups, capacitors that lead on to a signal, and inputs of chips. */
function isTap(
  { reference: ref, value, libId: footprint, pads }: FootprintInfo,
  { net: own, ...pad }: PadInfo,
  kindOf: KindOf,
): boolean {
  // Symbols from part catalogs leave their pins untyped.
  if (isIc(ref))
    return pad.pintype === "input" || isSensePin(nodeOf(pad)) || (pad.pintype === "unspecified" && isFeedback(pad));
  if (prefixOf(ref) === "R") return !isShunt({ ref, value, footprint });
  // One between two supplies, as across a load that is switched to ground, carries ripple like one to ground.
  const isSupplied = (net: string) => isGround(net) || (net !== own && CARRYING.includes(kindOf(net) ?? "signal"));
  const isLarge = (farads(value) ?? 0) >= RIPPLED;
  return prefixOf(ref) === "C" && !isLarge && !pads.some(({ net }) => net !== undefined && isSupplied(net));
}

/**
 * Whether a diode only holds a transistor's gate near the supply: what flows there comes through large resistors. One
 * to ground takes surges, and keeps the supply's width.
 */
function isGateClamp(board: BoardFile, { part, net }: BoardPad): boolean {
  if (prefixOf(part.reference) !== "D") return false;
  const behind = across(part, net!).flatMap((other) => padsByNet(board).get(other) ?? []);
  const others = behind.filter((pad) => pad.part !== part);
  const isGate = (pad: BoardPad) => prefixOf(pad.part.reference) === "Q" && isControl(pinOf(pad.part.reference, pad));
  return others.some(isGate) && others.every((pad) => isGate(pad) || isLargeResistor(pad.part));
}

/** A debug probe only reads the board's voltage at its connector, unless it feeds the board. */
export const isForProbe = (part: FootprintInfo): boolean =>
  isConnector(toldOf(part)) && part.pads.some(({ net }) => net !== undefined && DEBUG_CLOCK.test(lastSegment(net)));

/** A test point, too, may be where the board is fed. */
const isOnlyProbed = (part: FootprintInfo): boolean => isTestPoint(toldOf(part)) || isForProbe(part);

const isSource = (pad: BoardPad): boolean => isIc(pad.part.reference) && isOutputPin(nodeOf(pad));

/**
 * The pads by which a supply's converter is to measure it: those of the capacitors at its output, or else its output
 * itself, which is a coil or diode at a switch node, the shunt behind that, or a pin of the chip that measures. What
 * another converter takes from the same supply is none, unless the chip's own is not found.
 */
function outputsOn(
  board: BoardFile,
  pads: readonly BoardPad[],
  kindOf: KindOf,
  chips: readonly FootprintInfo[],
): BoardPad[] {
  const measures = ({ reference, pads }: FootprintInfo) => isIc(reference) && pads.some(isFeedback);
  const isOwn = (net: string) =>
    kindOf(net) === "switching" && chips.some((chip) => chip.pads.some((pad) => pad.net === net));
  const isOwnOutput = ({ part, net }: BoardPad): boolean => isCoilOrDiode(part) && across(part, net!).some(isOwn);
  const isBehindShunt = ({ part, net }: BoardPad) =>
    isShunt(toldOf(part)) && across(part, net!).some((other) => (padsByNet(board).get(other) ?? []).some(isOwnOutput));
  const own = pads.filter(
    (pad) => isOwnOutput(pad) || isBehindShunt(pad) || (isOutputPin(nodeOf(pad)) && chips.includes(pad.part)),
  );
  const all = () =>
    pads.filter((pad) => isSwitched(pad.part, kindOf) || (isOutputPin(nodeOf(pad)) && measures(pad.part)));
  const outputs = own.length > 0 ? own : all();
  const capacitors = pads.filter(
    ({ part, at }) =>
      prefixOf(part.reference) === "C" &&
      part.pads.some(({ net }) => net !== undefined && isGround(net)) &&
      outputs.some((output) => distance(output.at, at) <= AT_OUTPUT),
  );
  return capacitors.length > 0 ? capacitors : outputs;
}

const isSwitched = (part: FootprintInfo, kindOf: KindOf): boolean =>
  isCoilOrDiode(part) && part.pads.some(({ net }) => net !== undefined && kindOf(net) === "switching");

const isCoilOrDiode = ({ reference }: FootprintInfo): boolean => ["L", "D"].includes(prefixOf(reference));
