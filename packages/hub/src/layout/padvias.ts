// What flows through a part's pads, by the currents that the plan has for their nets, and how many vias to
// the plane that fills. Through a coil, a connector or a converter flows all of it; what a capacitor, a clamp
// or a processor takes is little.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { fabAttributes } from "@gavrovesk/kicad/geometry";
import { isUnconnected } from "@gavrovesk/kicad/ops/nets";
import { refOf } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { ohmsOf } from "@gavrovesk/protocol/partvalue";
import type { CopperSettings } from "../design/copper/types.js";
import { nodeOf, padName, padsByNet, pinOf } from "./checks/survey.js";
import { circuitOf, circuitOn, circuitsOf } from "./circuits.js";
import {
  isDriven,
  isLoadPin,
  isNamedSupply,
  isOutputPin,
  isSensePin,
  isSetting,
  isSwitchOutput,
  pinFn,
  pinType,
  railVolts,
  takesSupply,
} from "./classify/names.js";
import { CARRYING, viaCurrent } from "./ipc.js";
import type { ClassRow } from "./model.js";
import {
  isBattery,
  isCap,
  isConnector,
  isCrystal,
  isFerrite,
  isFrugal,
  isFuse,
  isHighOhmic,
  isInductor,
  isJumper,
  isLed,
  isRelay,
  isRes,
  isShunt,
  isSwitch,
  isTestPoint,
  isTvs,
  isVariable,
  type Told,
  toldOf,
} from "./roles/parts.js";
import { isControl } from "./roles/topology.js";
import { hasFingers } from "./slots.js";

/** How many vias carry a current. */
export const viasFor = (amps: number, drill: number): number =>
  Math.ceil(amps / (viaCurrent(drill) || Number.POSITIVE_INFINITY) - 1e-9);

/** How many vias the current through each pad of some nets fills, by REF.PIN: 2.4 takes three. */
export const padVias = (
  currents: readonly PadCurrent[],
  nets: readonly string[],
  { geometry }: Pick<CopperSettings, "geometry">,
): Map<string, number> =>
  new Map(
    currents.flatMap(({ pad, net, amps }) => {
      const each = nets.includes(net) ? viaCurrent(geometry(net).via.drill) : 0;
      return each > 0 ? [[pad, amps / each] as const] : [];
    }),
  );

/** How many vias the most that can flow through pads of some nets fills, by REF.PIN. */
export const limitVias = (
  board: BoardFile,
  currents: readonly PadCurrent[],
  nets: readonly string[],
  { geometry }: Pick<CopperSettings, "geometry">,
): Map<string, number> =>
  new Map(
    nets.flatMap((net) => {
      const { row, via } = geometry(net);
      const each = row?.current ? viaCurrent(via.drill) : 0;
      if (each === 0) return [];
      const limits = padLimits(board, net, (other) => geometry(other).row, currents);
      return [...limits].map(([pad, amps]) => [pad, amps / each] as const);
    }),
  );

export interface PadCurrent {
  /** As REF.PIN. */
  pad: string;
  net: string;
  /** Above 0. */
  amps: number;
}

export type RowOf = (net: string) => Pick<ClassRow, "kind" | "current"> | null | undefined;

/** What a supply has at most whose name doesn't tell. */
const USUAL_VOLTS = 24;

/** From such a supply this resistor takes a quarter of an ampere at most, in Ω. */
export const LEAST_OHMS = 100;

/**
 * The most that can flow through each pad of a net, in A by REF.PIN, where the plan tells it: what comes in by one net
 * of a part goes out by its others. Through a pad that is left out may flow all that its net carries.
 */
export function padLimits(
  board: BoardFile,
  net: string,
  rowOf: RowOf,
  currents: readonly PadCurrent[],
): Map<string, number> {
  const known = new Map(currents.flatMap((each) => (each.net === net ? [[each.pad, each.amps] as const] : [])));
  const pads = groupBy(padsByNet(board).get(net) ?? [], (pad) => circuitOf(board, pad));
  return new Map(
    [...pads].flatMap(([part, own]) => {
      const reading = readingPads(part, own).filter((each) => !known.has(padName(each)));
      const most = mostThrough(board, part, net, rowOf) / (own.length - reading.length);
      return own.flatMap((each) => {
        const pad = padName(each);
        const isGate = isIc(part.reference)
          ? reading.includes(each) || isBehindShunt(board, each, part.pads)
          : isControl(pinOf(part.reference, each));
        // A terminal whose other nets are signals has its return elsewhere.
        const amps = isGate ? 0 : Math.min(known.get(pad) ?? most, most || Number.POSITIVE_INFINITY);
        return Number.isFinite(amps) ? [[pad, amps] as const] : [];
      });
    }),
  );
}

/** Those of a chip's pads on a net that take none of its current, as another is there that supplies the chip. */
const readingPads = <Pad extends PadInfo>({ reference }: FootprintInfo, own: readonly Pad[]): Pad[] =>
  isIc(reference) && own.some((pad) => takesSupply(nodeOf(pad)) || isNamedSupply(nodeOf(pad)) || isWayIn(pad))
    ? own.filter((pad) => isSetting(nodeOf(pad)) && !isWayIn(pad))
    : [];

/** More than a logic chip's supply pin may carry at all, or a gas sensor takes while it heats. */
const FRUGAL_AMPS = 0.2;

/** The widest of them have 56 pins. An FPGA may be called 4003, too. */
const LOGIC_PINS = 56;

/**
 * Whether a resistor is not fitted, which opens a way. Other parts are often left out of the fab's assembly only, and
 * soldered by hand.
 */
export const isOpenLink = (info: FootprintInfo): boolean => isRes(toldOf(info)) && fabAttributes(info).dnp;

/** What flows between a part and one of its nets at most, in A: infinite where nobody knows. */
function mostThrough(board: BoardFile, info: FootprintInfo, net: string, rowOf: RowOf) {
  const { pads } = info;
  const part = toldOf(info);
  if (passesLittle(info) || isDeadEnd(board, info, net, rowOf)) return 0;
  if (isOpenLink(info)) return 0;
  if ((isFrugal(part) && pads.length <= LOGIC_PINS) || isCrystal(part)) return FRUGAL_AMPS;
  if (isLineClamp(board, info, net, rowOf) || isSupplyClamp(board, info, rowOf)) return 0;
  if (isTestPoint(part) && (isGround(net) || comesIn(board, net, rowOf))) return 0;
  if (isGround(net) && isLinear(info, rowOf)) return 0;
  const ohms = isRes(part) ? ohmsOf(part.value) : null;
  if (ohms) return (railVolts(net) ?? USUAL_VOLTS) / ohms;
  // What these lead to is often taken for a signal.
  if (isRes(part) || isInductor(part) || isFerrite(part) || isFuse(part) || isJumper(part))
    return Number.POSITIVE_INFINITY;
  const others = unique(pads.flatMap((pad) => pad.net ?? [])).filter((each) => each !== net && !isUnconnected(each));
  const live = others.filter((each) => !isGround(each));
  if (live.length === 0 || (!isGround(net) && live.length < others.length)) return Number.POSITIVE_INFINITY;
  return sum(
    live.map((each) => {
      const row = rowOf(each);
      const isSignal = row && !CARRYING.includes(row.kind);
      return (
        row?.current ?? (isSignal && (isGround(net) || !isWayOut(board, info, each)) ? 0 : Number.POSITIVE_INFINITY)
      );
    }),
  );
}

/** Whether a supply has a part to come by: one without any comes in by a test point. */
function comesIn(board: BoardFile, net: string, rowOf: RowOf): boolean {
  const parts = unique((padsByNet(board).get(net) ?? []).map(({ part }) => part));
  return (
    outletsOn(board, net, rowOf).length > 0 ||
    parts.some(isEnd) ||
    parts.some((part) => bringsIn(board, part, net, rowOf))
  );
}

/**
 * Whether a supply comes to a net by a part: from outside, or through a fuse, a jumper, a diode or the like from where
 * one does. `seen` are the nets that were asked already.
 */
export function bringsIn(
  board: BoardFile,
  info: FootprintInfo,
  to: string,
  rowOf: RowOf,
  seen = new Set<string>(),
): boolean {
  seen.add(to);
  const { pads } = circuitOn(board, info, to);
  const others = unique(pads.flatMap(({ net }) => net ?? [])).filter((net) => net !== to && !isUnconnected(net));
  const live = others.filter((net) => !isGround(net));
  const isGrounded = live.length < others.length;
  if (isEnd(info)) return isGrounded && !live.some((net) => rowOf(net)?.current);
  const part = toldOf(info);
  const leadsOn = !isIc(part.ref) && !isCap(part) && !isLed(part) && !isHighOhmic(part);
  if (isGrounded || !leadsOn) return false;
  return live.some((from) => {
    if (seen.has(from)) return false;
    const parts = unique((padsByNet(board).get(from) ?? []).map((pad) => pad.part));
    return (
      outletsOn(board, from, rowOf).length > 0 ||
      parts.some((other) => other !== info && bringsIn(board, other, from, rowOf, seen))
    );
  });
}

/** By which a supply may come to the board, or leave it. */
export const isEnd = (part: FootprintInfo): boolean =>
  isConnector(toldOf(part)) || isBattery(toldOf(part)) || hasFingers(part);

/**
 * Whether a chip, a resistor or an LED leads from a net only to what large resistors and capacitors part from all else,
 * as the supervisor does that measures a battery's cells: what comes in by a net must go out by another.
 */
function isDeadEnd(board: BoardFile, first: FootprintInfo, net: string, rowOf: RowOf): boolean {
  const reached = new Set<string>();
  /** Whether a part may be passed, and its other nets carry no supply. */
  const enter = (info: FootprintInfo) => {
    const part = toldOf(info);
    if (!isIc(part.ref) && !isRes(part) && !isVariable(part) && !isLed(part)) return false;
    const others = info.pads.flatMap((pad) => pad.net ?? []).filter((each) => each !== net && !isUnconnected(each));
    for (const each of others) reached.add(each);
    const carries = (row: ReturnType<RowOf>) => row && (CARRYING.includes(row.kind) || row.current);
    return !others.some((each) => isGround(each) || carries(rowOf(each)));
  };
  if (!enter(first)) return false;
  for (const each of reached) {
    const parts = unique((padsByNet(board).get(each) ?? []).map(({ part }) => part));
    if (parts.length < 2 || !parts.every((part) => passesLittle(part) || enter(part))) return false;
  }
  return reached.size > 0;
}

/**
 * Whether diodes only hold a signal's line between a steady supply and ground. By those of a rectifier comes what its
 * supply gives: from a terminal, a transformer or a capacitor, and no chip or resistor is there.
 */
function isLineClamp(board: BoardFile, info: FootprintInfo, net: string, rowOf: RowOf): boolean {
  const nets = unique(info.pads.flatMap((pad) => pad.net ?? []));
  const { footprint, fields } = toldOf(info);
  // A resistor that empties the mains filter's capacitor makes no signal of what a bridge takes in.
  const isBridge = /bridge/i.test(`${footprint} ${fields?.Description}`);
  if (prefixOf(info.reference) !== "D" || isBridge || !nets.some(isGround)) return false;
  const [supplies, lines] = [[], []] as [string[], string[]];
  for (const each of nets) if (!isGround(each)) (rowOf(each)?.kind === "power" ? supplies : lines).push(each);
  const isLine = (line: string) =>
    !CARRYING.includes(rowOf(line)?.kind ?? "signal") &&
    (padsByNet(board).get(line) ?? []).some(({ part }) => isIc(part.reference) || isRes(toldOf(part)));
  return supplies.length === 1 && (isGround(net) || supplies[0] === net) && lines.length > 0 && lines.every(isLine);
}

/**
 * Whether a diode only holds a steady supply above ground, and below what it lets through: its current flows between
 * other parts. A lamp may be all that its driver feeds, and single diodes may make up a bridge.
 */
function isSupplyClamp(board: BoardFile, info: FootprintInfo, rowOf: RowOf): boolean {
  const isDiode = (part: FootprintInfo) => prefixOf(part.reference) === "D";
  const liveOf = ({ pads }: FootprintInfo) =>
    unique(pads.flatMap((pad) => pad.net ?? [])).filter((net) => !isGround(net));
  const [supply, ...more] = liveOf(info);
  if (!isDiode(info) || isLed(toldOf(info)) || supply === undefined || more.length > 0) return false;
  if (rowOf(supply)?.kind !== "power" || !info.pads.some((pad) => isGround(pad.net ?? ""))) return false;
  const others = unique((padsByNet(board).get(supply) ?? []).map(({ part }) => part)).filter((part) => part !== info);
  const passing = others.filter((part) => !isDiode(part) && !passesLittle(part));
  return passing.length > 1 && !others.some((part) => isDiode(part) && liveOf(part).length > 1);
}

/** Whether a part never takes more than little of a supply. */
export const passesLittle = (info: FootprintInfo): boolean => {
  const part = toldOf(info);
  return isCap(part) || isTvs(part) || (isRes(part) && (ohmsOf(info.value) ?? 0) >= LEAST_OHMS);
};

/** Also in a library of the design's own. */
const TRANSISTOR_PACKAGE = /:(?:T?SOT|TO|SC)-?\d/i;

/**
 * Whether a chip passes on all of what it takes, as a linear regulator or a supply's switch does: next to nothing goes
 * to its ground. A converter with a coil inside is in no such package.
 */
const isLinear = ({ reference, libId, pads }: FootprintInfo, rowOf: RowOf): boolean =>
  isIc(reference) &&
  TRANSISTOR_PACKAGE.test(libId) &&
  pads.some((pad) => typeOf(pad) === "power_out") &&
  !pads.some((pad) => isSwitchOutput(nodeOf(pad)) || rowOf(pad.net ?? "")?.kind === "switching");

/** All pads of a part but those of a linear regulator to ground. */
const usedPads = (part: FootprintInfo, rowOf: RowOf): readonly PadInfo[] =>
  isLinear(part, rowOf) ? part.pads.filter(({ net }) => !isGround(net ?? "")) : part.pads;

/** The nets to which a part hands on what it takes from a supply. */
export function passedOnTo(board: BoardFile, part: FootprintInfo, from: string): string[] {
  const { reference: ref, pads } = circuitOn(board, part, from);
  if (isEnd(part) || isCap(toldOf(part))) return [];
  const isOut = (pad: PadInfo) => (isIc(ref) ? isOutputPin(nodeOf(pad)) : !isControl(pinOf(ref, pad)));
  const nets = pads.flatMap((pad) => (pad.net && isOut(pad) ? pad.net : []));
  return unique(nets).filter((net) => net !== from && !isGround(net) && !isUnconnected(net));
}

/** Whether a part that passes power on may get it from a terminal, or feed one, by a net that is taken for a signal. */
function isWayOut(board: BoardFile, info: FootprintInfo, net: string): boolean {
  const part = toldOf(info);
  const isPassing = isSwitch(part) || isRelay(part) || (["D", "Q"].includes(prefixOf(part.ref)) && !isLed(part));
  const others = (padsByNet(board).get(net) ?? []).flatMap((pad) =>
    pad.part.reference === info.reference ? [] : toldOf(pad.part),
  );
  const isHeard = others.some(({ ref }) => isIc(ref) || prefixOf(ref) === "Q");
  return isPassing && !isHeard && others.some((other) => isConnector(other) || isBattery(other));
}

/** A part by which all comes back to a ground that a net carries, in A. */
export interface Return {
  ref: string;
  from: string;
  amps: number;
}

/**
 * What surely comes back to a ground: what flows on a net by two parts alone goes through both, and on by the ground of
 * one that has no other net. `limitsOn` tells the most that flows through the pads of a net, as `padLimits` does.
 */
export function returnsTo(
  board: BoardFile,
  ground: string,
  rowOf: RowOf,
  limitsOn: (net: string) => ReadonlyMap<string, number>,
): Return[] {
  const parts = unique((padsByNet(board).get(ground) ?? []).map(({ part }) => part));
  return parts.flatMap((part) => {
    const { reference: ref, pads } = part;
    const told = toldOf(part);
    if (prefixOf(ref) !== "Q" && !isConnector(told) && !isBattery(told) && !isShunt(told)) return [];
    const ends = pads.filter((pad) => pad.net !== undefined && !isUnconnected(pad.net) && !isControl(pinOf(ref, pad)));
    const [from, ...more] = unique(ends.map(({ net }) => net!)).filter((net) => net !== ground);
    const amps = from === undefined || more.length > 0 || isGround(from) ? 0 : currentOf(rowOf, from);
    return amps > 0 && isBetweenTwo(board, part, from!, limitsOn(from!)) ? { ref, from: from!, amps } : [];
  });
}

/** What a chip returns by some pads of a ground, in A by REF.PIN, of what it leads to loads. */
export interface DrivenReturn extends Return {
  lines: readonly string[];
  pads: ReadonlyMap<string, number>;
}

/** `currents` are those of `padCurrents`. */
export const drivenReturns = (
  board: BoardFile,
  ground: string,
  rowOf: RowOf,
  currents: readonly PadCurrent[],
): DrivenReturn[] =>
  [...groupBy(currents, ({ pad }) => refOf(pad))].flatMap(([ref, known]) => {
    const own = known.filter(({ net }) => net === ground);
    const part = isIc(ref) && own.length > 0 ? board.footprint(ref) : undefined;
    const lines = part ? fedBy(board, part, rowOf).filter((line) => rowOf(line)?.kind === "high-current") : [];
    // An exposed pad and the holes in it have one number.
    const pads = new Map(
      [...groupBy(own, ({ pad }) => pad)].map(([pad, each]) => [pad, sum(each.map(({ amps }) => amps))]),
    );
    return lines.length > 0 ? [{ ref, from: lines[0]!, lines, pads, amps: sum([...pads.values()]) }] : [];
  });

/**
 * Whether a net's current flows between a part and one other, but for what a diode across that one
 * takes when it is switched off.
 */
function isBetweenTwo(board: BoardFile, part: FootprintInfo, net: string, limits: ReadonlyMap<string, number>) {
  const pads = (padsByNet(board).get(net) ?? []).filter((pad) => limits.get(padName(pad)) !== 0);
  const carrying = unique(pads.map((pad) => pad.part));
  return carrying.includes(part) && carrying.filter((one) => !isAcross(one, carrying)).length === 2;
}

/** Whether a part is a diode that lies across one of the others. */
const isAcross = (diode: FootprintInfo, others: readonly FootprintInfo[]): boolean =>
  prefixOf(diode.reference) === "D" &&
  others.some((other) => other !== diode && netsOf(diode).every((net) => netsOf(other).includes(net)));

const netsOf = ({ pads }: FootprintInfo): string[] => unique(pads.flatMap(({ net }) => net ?? []));

/**
 * What the pads of loads that a transistor switches to ground surely take of their supply, in A by REF.PIN. Several may
 * hang on one terminal. A diode across one takes nothing: through it goes round what the load had taken, once the
 * transistor opens.
 */
export function switchedLoads(board: BoardFile, supply: string, rowOf: RowOf): Map<string, number> {
  const pads = padsByNet(board).get(supply) ?? [];
  const parts = unique(pads.map(({ part }) => part));
  const lows = unique(parts.flatMap(netsOf)).filter((net) => net !== supply && currentOf(rowOf, net) > 0);
  const switched = lows.flatMap((low) => {
    const others = unique((padsByNet(board).get(low) ?? []).map(({ part }) => part)).filter(
      (part) => !passesLittle(part),
    );
    const isSwitched = others.some((part) => isPullingDown(part, low));
    const [load, ...more] = others.filter((part) => !isPullingDown(part, low) && !isAcross(part, others));
    return isSwitched && load && more.length === 0 && parts.includes(load) ? { low, load, others } : [];
  });
  const taken = new Map<string, number>();
  for (const [load, own] of groupBy(switched, (each) => each.load)) {
    // By its other nets it may take more, or have it from elsewhere.
    if (!netsOf(circuitOn(board, load, supply)).every((net) => net === supply || own.some(({ low }) => low === net)))
      continue;
    const beside = new Set(own.flatMap(({ others }) => others));
    for (const pad of pads) if (pad.part !== load && beside.has(pad.part)) taken.set(padName(pad), 0);
    const ways = pads.filter(({ part }) => part === load);
    for (const pad of ways) taken.set(padName(pad), sum(own.map(({ low }) => currentOf(rowOf, low))) / ways.length);
  }
  return taken;
}

/** Whether a part is a transistor from a net to ground. */
function isPullingDown({ reference: ref, pads }: FootprintInfo, net: string): boolean {
  const ends = pads.flatMap((pad) => (isControl(pinOf(ref, pad)) ? [] : (pad.net ?? [])));
  return prefixOf(ref) === "Q" && ends.includes(net) && ends.some(isGround);
}

/** What flows through the pads through which more than little flows, as far as the class rows tell it. */
export function padCurrents(board: BoardFile, rowOf: RowOf): PadCurrent[] {
  const carried = carriedBy(board, rowOf);
  return [...carried, ...onlyLoads(board, carried, rowOf)];
}

/**
 * What the one IC takes that a supply feeds, such as a modem: where nothing else passes the
 * current on, all of it ends there.
 */
function onlyLoads(board: BoardFile, carried: readonly PadCurrent[], rowOf: RowOf): PadCurrent[] {
  const carriers = new Set(carried.map(({ pad }) => refOf(pad)));
  const loads = board.footprints().flatMap((part) => {
    const { reference: ref } = part;
    if (!isIc(ref) || carriers.has(ref)) return [];
    const own = usedPads(part, rowOf).filter((pad) => pad.net !== undefined && carriesSupply(pad));
    const byNet = groupBy(own, ({ net }) => net!);
    return { ref, byNet: new Map([...byNet].filter(([net]) => !isDeadEnd(board, part, net, rowOf))) };
  });
  return loads.flatMap(({ ref, byNet }) => {
    const isOnly = (net: string) =>
      !isGround(net) &&
      unique(carried.flatMap((each) => (each.net === net ? refOf(each.pad) : []))).length === 1 &&
      loads.every((load) => load.ref === ref || !load.byNet.has(net));
    const taken = new Map([...byNet.keys()].map((net) => [net, isOnly(net) ? currentOf(rowOf, net) : 0]));
    const back = Math.max(0, ...taken.values());
    return [...byNet].flatMap(([net, own]) => {
      const amps = (isGround(net) ? back : taken.get(net)!) / own.length;
      return amps > 0 ? own.map(({ number }) => ({ pad: `${ref}.${number}`, net, amps })) : [];
    });
  });
}

const carriedBy = (board: BoardFile, rowOf: RowOf): PadCurrent[] => {
  const circuits = board.footprints().flatMap((part) => circuitsOf(board, part));
  return circuits.flatMap((part) => {
    const { reference: ref } = part;
    const wired = usedPads(part, rowOf).filter(({ net }) => net !== undefined && !isUnconnected(net));
    const carrying = isIc(ref) ? supplyPads(board, wired, rowOf) : wired.filter((pad) => !isControl(pinOf(ref, pad)));
    const byNet = groupBy(carrying, ({ net }) => net!);
    const nets = [...byNet.keys()];
    return [...byNet].flatMap(([net, own]) => {
      const all = isIc(ref)
        ? throughIc(board, part, carrying, net, rowOf)
        : throughPart(toldOf(part), net, nets, rowOf);
      if (all <= 0) return [];
      const through = own.filter((pad) => isIc(ref) && isWayIn(pad));
      const carriers = through.length > 0 ? through : own;
      const ampsOf = (pad: PadInfo) => (carriers.includes(pad) ? all / carriers.length : Math.min(all, FRUGAL_AMPS));
      return own.map((pad) => ({ pad: `${ref}.${pad.number}`, net, amps: ampsOf(pad) }));
    });
  });
};

/** By such a pin comes what a chip passes on: its own supply beside that (VDD, AVIN, BIAS) takes little. */
const WAY_IN = /^(?:P?VIN|IN|D|DRAIN)\d*$/i;
const isWayIn = (pad: PadInfo): boolean => WAY_IN.test(pinFn(nodeOf(pad)));

const currentOf = (rowOf: RowOf, net: string): number => rowOf(net)?.current ?? 0;

/** The pads of an IC by which a current comes in and goes on: none unless it feeds or drives something. */
function supplyPads(board: BoardFile, pads: readonly PadInfo[], rowOf: RowOf): PadInfo[] {
  const isOutlet = (pad: PadInfo) => feeds(board, pad, pads, rowOf);
  return pads.some(isOutlet) ? pads.filter((pad) => isOutlet(pad) || carriesSupply(pad)) : [];
}

/**
 * KiCad's symbols have one of a chip's ground pins as a power input, and the others and its
 * exposed pad as passive ones.
 */
const carriesSupply = (pad: PadInfo): boolean =>
  takesSupply(nodeOf(pad)) || (["passive", "unspecified"].includes(typeOf(pad)) && isGround(pad.net!));

const typeOf = (pad: PadInfo): string => pinType(nodeOf(pad));

/**
 * Whether a pad, among those of its chip, is the output of a regulator, a converter or a driver. One that is tied to the
 * chip's own supply feeds nothing, whatever its symbol calls it.
 */
const feeds = (board: BoardFile, pad: PadInfo, own: readonly PadInfo[], rowOf: RowOf): boolean => {
  if (isGround(pad.net!) || isBehindShunt(board, pad, own)) return false;
  const isTied = () => own.some((other) => other.net === pad.net && takesSupply(nodeOf(other)));
  // A module may take a supply by a passive pin without a name, too.
  const isLine = rowOf(pad.net!)?.kind === "high-current";
  const isSupplied = () => own.some((other) => takesSupply(nodeOf(other)) && !isGround(other.net!));
  const drives = isDriven(nodeOf(pad)) ? !isSensePin(nodeOf(pad)) : isLine && isLoadPin(nodeOf(pad)) && isSupplied();
  return isOutputPin(nodeOf(pad)) || (drives && currentOf(rowOf, pad.net!) > 0 && !isTied());
};

/**
 * Whether a converter only measures at a pad, among those of its chip, what its coil gives through a shunt: a charger's
 * symbol may call its BAT an output.
 */
function isBehindShunt(board: BoardFile, pad: PadInfo, own: readonly PadInfo[]): boolean {
  if (typeOf(pad) !== "output" || isOutputPin(nodeOf(pad))) return false;
  if (!own.some((other) => isSwitchOutput(nodeOf(other)))) return false;
  const isBefore = (net: string) => net !== pad.net && !isGround(net) && own.some((other) => other.net === net);
  return (padsByNet(board).get(pad.net ?? "") ?? []).some(
    ({ part }) => isShunt(toldOf(part)) && netsOf(part).some(isBefore),
  );
}

/** The nets that a chip feeds or drives. */
export const fedBy = (board: BoardFile, { pads }: FootprintInfo, rowOf: RowOf): string[] =>
  unique(pads.flatMap((pad) => (pad.net !== undefined && feeds(board, pad, pads, rowOf) ? pad.net : [])));

/** The pads by which a supply's current comes from its regulator, or from a converter's coil. */
export const outletsOn = (board: BoardFile, net: string, rowOf: RowOf) =>
  (padsByNet(board).get(net) ?? []).filter((pad) => {
    const { reference: ref, value, libId: footprint, pads } = pad.part;
    if (isIc(ref)) return feeds(board, pad, pads, rowOf);
    return isInductor({ ref, value, footprint }) && pads.some((other) => rowOf(other.net ?? "")?.kind === "switching");
  });

/** The pads by which chips take a supply, those of each together. */
export const loadsOn = (board: BoardFile, net: string) => {
  const pads = (padsByNet(board).get(net) ?? []).filter((pad) => isIc(pad.part.reference) && takesSupply(nodeOf(pad)));
  return [...groupBy(pads, ({ part }) => part).values()];
};

/** The pads by which capacitors hold a supply to ground. */
export const capsOn = (board: BoardFile, net: string) =>
  (padsByNet(board).get(net) ?? []).filter(
    ({ part }) => isCap(toldOf(part)) && part.pads.some((pad) => isGround(pad.net ?? "")),
  );

/** What flows between an IC and one of its nets, in A: no more comes in, or returns to ground, than goes on. */
function throughIc(board: BoardFile, part: FootprintInfo, pads: readonly PadInfo[], net: string, rowOf: RowOf): number {
  const outlets = pads.filter((pad) => feeds(board, pad, pads, rowOf));
  if (outlets.some((pad) => pad.net === net)) return currentOf(rowOf, net);
  const unknown = (out: string) =>
    outlets.some((pad) => pad.net === out && isSwitchOutput(nodeOf(pad))) ? Number.POSITIVE_INFINITY : 0;
  const lines = unique(outlets.map((pad) => pad.net!));
  const out = sum(
    linesByLoad(board, part, lines, rowOf).map((own) => {
      const amps = own.map((each) => currentOf(rowOf, each) || unknown(each));
      return Math.max(...amps, own.length > 1 ? sum(amps) / 2 : 0);
    }),
  );
  const most = isGround(net) ? Math.max(...pads.map((pad) => currentOf(rowOf, pad.net!))) : currentOf(rowOf, net);
  return Math.min(most, out);
}

/** What leads its loads' current back as well, by its description. */
const BRIDGE = /\b(?:motors?|steppers?|bridges?)\b/i;

/**
 * A chip's lines, those together between which loads lie, as a motor does at a bridge: what goes out by one of them
 * comes back by another. Lamps at a terminal of more than two may have their return elsewhere.
 */
function linesByLoad(board: BoardFile, chip: FootprintInfo, lines: readonly string[], rowOf: RowOf): string[][] {
  const left = new Set(lines);
  const isBridge = BRIDGE.test(chip.properties.get("Description") ?? "");
  const isReturn = (net: string) => isGround(net) || rowOf(net)?.kind === "power";
  const isLoad = (part: FootprintInfo) =>
    !isIc(part.reference) && !["D", "Q"].includes(prefixOf(part.reference)) && !passesLittle(part);
  return lines.flatMap((line) => {
    if (!left.has(line)) return [];
    const parts = unique((padsByNet(board).get(line) ?? []).map(({ part }) => part)).filter(isLoad);
    const own = parts
      .map(netsOf)
      .filter((nets) => nets.length === 2 || (isBridge && !nets.some(isReturn)))
      .map((nets) => nets.filter((net) => left.has(net)))
      .find((nets) => nets.length > 1) ?? [line];
    for (const each of own) left.delete(each);
    return [own];
  });
}

/** What flows between another part and one of its nets, in A; 0 where that is little, or nobody knows. */
function throughPart(part: Told, net: string, nets: readonly string[], rowOf: RowOf): number {
  const live = nets.filter((each) => !isGround(each));
  const known = live.map((each) => currentOf(rowOf, each)).filter((amps) => amps > 0);
  if (known.length === 0) return 0;
  if (isConnector(part) || isBattery(part)) return isGround(net) ? Math.max(...known) : currentOf(rowOf, net);
  // The same flows in as out.
  const through = Math.min(...known);
  if (!isFerrite(part) && (isInductor(part) || isFuse(part) || isShunt(part))) return through;
  // A contact leads from one supply to another: a relay's coil and a push button have a signal on their other side.
  if (isSwitch(part) || isRelay(part) || isJumper(part)) {
    const others = live.filter((each) => each !== net).map((each) => currentOf(rowOf, each));
    return isGround(net) ? 0 : Math.min(currentOf(rowOf, net), Math.max(0, ...others));
  }
  // These may as well feed something small or clamp a signal.
  return known.length === live.length && (isFerrite(part) || isSwitchOrRectifier(part, live, rowOf)) ? through : 0;
}

/** Transistors and rectifiers. A diode from a steady supply to ground only clamps it. */
function isSwitchOrRectifier(part: Told, live: readonly string[], rowOf: RowOf): boolean {
  const prefix = prefixOf(part.ref);
  if (prefix !== "D") return prefix === "Q";
  return !isLed(part) && !isTvs(part) && (live.length > 1 || rowOf(live[0]!)?.kind === "switching");
}
