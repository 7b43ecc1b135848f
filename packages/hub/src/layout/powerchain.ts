// The way that power takes through a design: entry, protection, regulator, its coil, and the first of its loads.

import { isUnsurePair } from "@gavrovesk/protocol/kicad/pins";
import { isIc, mayConvert, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { quantity } from "@gavrovesk/protocol/partvalue";
import { AC_PIN, CELL, isOutputPin, isTerminal, pinType, takesSupply } from "./classify/names.js";
import {
  isFuse,
  isHighOhmic,
  isInductor,
  isJumper,
  isLed,
  isRes,
  isShunt,
  isSwitch,
  isTvs,
  type Told,
} from "./roles/parts.js";
import {
  drawnDownAt,
  isControl,
  isNamedInput,
  isSameOfTwo,
  isSupply,
  isSwitchPin,
  type NetPin,
  type NetTopology,
  netsOf,
  type PinRef,
  partIs,
  pinsOfPart,
} from "./roles/topology.js";

/** Behind which a charger has another input of its own. */
const CHARGER_INPUT = /^VBUS$/i;
/** A way over more parts than this is not followed further. */
const LONGEST_WAY = 5;
const MOST_LOADS = 3;

/** A part that passes power on, and the net behind it. */
export interface Stretch {
  ref: string;
  net: string;
}

/**
 * The nets that are reached from one over the stretches that begin on each, with the shortest way to every one of them.
 */
export function powerWays(start: string, onwards: (net: string) => readonly Stretch[]): Map<string, Stretch[]> {
  const ways = new Map<string, Stretch[]>([[start, []]]);
  // A map's iteration takes in what is added meanwhile, so this is the search's queue.
  for (const [net, way] of ways) {
    if (way.length >= LONGEST_WAY) continue;
    for (const next of onwards(net)) if (!ways.has(next.net)) ways.set(next.net, [...way, next]);
  }
  return ways;
}

/** The chain as the supply takes it: `way` in turn, and at its end the loads side by side, which feed nothing. */
export interface PowerWay {
  way: string[];
  loads: string[];
}

/** All parts of it in one row. */
export function powerChain(t: NetTopology): string[] {
  const { way, loads } = powerWay(t);
  return [...way, ...loads];
}

/**
 * The longest chain from a connector or battery through a regulator, the first of equal ones; empty without any. A
 * connector on a supply that the board makes itself, as a programmer's is, brings none. One behind a switch that the
 * board turns on is an output where another connector brings the supply, and so are those of `suppliedOut`.
 */
export function powerWay(t: NetTopology): PowerWay {
  const parts = sortedNames(t.parts.keys());
  const regulators = parts.toReversed().filter((ref) => isRegulator(t, ref));
  const chargers = regulators.filter((ref) => isCharger(t, ref));
  const others = regulators.filter((ref) => !chargers.includes(ref));
  const regulatorOn = new Map(
    [...chargers, ...others].flatMap((ref) => inputsOf(t, ref).map((net) => [net, ref] as const)),
  );
  // From outside, a diode alone leads into a supply that is made here as well.
  const isWayIn = ({ ref, net }: Stretch) => prefixOf(ref) === "D" || !isMade(t, net);
  // What comes in often feeds the board past the cell's charger.
  const endsAt = (net: string) => regulatorOn.has(net) && !chargers.includes(regulatorOn.get(net)!);
  const onwards = (net: string) => (endsAt(net) ? [] : stretchesFrom(t, net).filter(isWayIn));

  const behindResistors = (net: string) =>
    refsOn(t, net, (ref) => partIs(t, ref, isRes)).flatMap((ref) => netsOf(t, ref).filter((other) => other !== net));
  const isOffAtFirst = (ref: string) => heldAt(pinsOfPart(t, ref), behindResistors, t.isGround) !== undefined;

  const entries = parts.filter(isTerminal);
  const outputs = suppliedOut(t);
  const isBrought = (net: string) => isSupply(t, net) && !isMade(t, net) && !isSunk(t, net) && !outputs.has(net);

  /** Whether a way leads over a shunt to another connector's supply: the load whose current that tells hangs there. */
  const isMeasuredOut = (way: readonly Stretch[], entry: string) =>
    way.some(
      ({ ref, net }) =>
        partIs(t, ref, isShunt) && entries.some((other) => other !== entry && liveNets(t, other).includes(net)),
    );

  let best: PowerWay = { way: [], loads: [] };
  let fewest = Number.POSITIVE_INFINITY;
  for (const entry of entries) {
    for (const start of liveNets(t, entry).filter(isBrought)) {
      for (const [net, way] of powerWays(start, onwards)) {
        const regulator = regulatorOn.get(net);
        if (regulator === undefined || isMeasuredOut(way, entry)) continue;
        const through = way.map(({ ref }) => ref);
        const { outlet, loads } = behind(t, regulator);
        const chain = { way: [entry, ...through, regulator, ...outlet], loads };
        const switches = through.filter(isOffAtFirst).length;
        if (switches > fewest || (switches === fewest && lengthOf(chain) <= lengthOf(best))) continue;
        best = chain;
        fewest = switches;
      }
    }
  }
  return best;
}

/**
 * The nets of connectors to which a supply goes out past a fuse or a shunt: another connector is on the supply and several
 * hang there past one like the others', or the fuse bears less than another one, by which all that comes in must pass.
 */
export function suppliedOut(t: NetTopology): Set<string> {
  const entered = new Set([...t.parts.keys()].filter(isTerminal).flatMap((ref) => liveNets(t, ref)));
  const outputsOn = (net: string) => {
    const guards = stretchesFrom(t, net)
      .filter((next) => entered.has(next.net) && partIs(t, next.ref, isGuard))
      .map((next) => ({ ...next, ...t.parts.get(next.ref)! }))
      .map((guard) => ({ ...guard, amps: isFuse(guard) ? (quantity(guard.value) ?? undefined) : undefined }));
    const most = Math.max(...guards.flatMap(({ amps = [] }) => amps));
    const alike = groupBy(guards, ({ lib, value }) => `${lib} ${value}`);
    const shared = entered.has(net) ? [...alike.values()].filter((each) => each.length > 1).flat() : [];
    return [...shared, ...guards.filter(({ amps = most }) => amps < most)].map((guard) => guard.net);
  };
  return new Set(unique([...t.rails, ...entered]).flatMap(outputsOn));
}

/** The parts on a net that pass power on, each with the nets behind it. */
const stretchesFrom = (t: NetTopology, net: string): Stretch[] =>
  refsOn(t, net, () => true).flatMap((ref) => passedTo(t, ref, net).map((next) => ({ ref, net: next })));

const lengthOf = ({ way, loads }: PowerWay): number => way.length + loads.length;

/**
 * The net where the current comes in to a transistor that is off until the board turns it on: a resistor holds its gate
 * or base there. Ground holds that of one that only guards against a reversed supply.
 */
export function heldAt(
  pins: readonly (PinRef & { net: string })[],
  behindResistors: (net: string) => readonly string[],
  isGround: (net: string) => boolean,
): string | undefined {
  const control = pins.find(isControl);
  const holding = control ? behindResistors(control.net) : [];
  if (holding.some(isGround)) return;
  return pins.find((pin) => pin !== control && holding.includes(pin.net))?.net;
}

/**
 * The nets to which a part passes the supply on from one of its own: none of a clamp, a lamp, a divider or a pull-up.
 */
function passedTo(t: NetTopology, ref: string, from: string): string[] {
  const part = t.parts.get(ref)!;
  const pins = pinsOfPart(t, ref);
  const entered = pins.filter(({ net }) => net === from);
  const others = pins.filter(({ net }) => net !== from && !t.isGround(net));
  const netsAt = (is: (pin: NetPin) => boolean) => unique(others.flatMap((pin) => (is(pin) ? pin.net : [])));
  if (isTvs(part) || isLed(part)) return [];
  if (isIc(ref)) return entered.some(({ node }) => takesSupply(node)) ? netsAt(({ node }) => isOutputPin(node)) : [];
  if (prefixOf(ref) === "Q") {
    const ends = entered.filter((pin) => !isControl(pin));
    return netsAt((pin) => !isControl(pin) && ends.some((end) => isSameOfTwo(end, pin)));
  }
  if (prefixOf(ref) === "D") {
    const isCathode = ({ fn }: NetPin) => /^(?:K|C|\+)\d*$/i.test(fn);
    if (entered.some(isCathode) || isUnsurePair(pins.map(({ fn }) => fn))) return [];
    return netsAt((pin) => isCathode(pin) || !pins.some(isCathode));
  }
  const isContact = isSwitch(part) || isJumper(part);
  const isThrough = isFuse(part) || isInductor(part) || isContact || (isRes(part) && !isHighOhmic(part));
  return isThrough ? netsAt(() => true) : [];
}

/** The chain by twos, each part with one that it feeds. Its loads feed nothing, but for further regulators. */
export function powerFeeds(t: NetTopology, chain = powerChain(t)): [from: string, to: string][] {
  const regulator = chain.findIndex((ref) => isRegulator(t, ref));
  return chain.slice(1).flatMap((to, i): [string, string][] => {
    if (i < regulator) return [[chain[i]!, to]];
    return isRegulator(t, to) ? [[chain[regulator]!, to]] : [];
  });
}

/** Whether an IC makes a supply, by itself or behind the coil or diode at its switch pin. */
export function isMade(t: NetTopology, net: string): boolean {
  const pins = t.on(net);
  const makers = [
    ...pins.filter((pin) => mayConvert(pin.ref) && pin.node.type === "power_out"),
    ...pins.filter(({ ref }) => isOutlet(t, ref)).flatMap(({ ref }) => switchPinsOf(t, ref)),
  ];
  return makers.some(({ ref }) => !inputsOf(t, ref).includes(net));
}

/**
 * Whether the current of a load comes in on a line, to a transistor or a driver: the diode
 * across the load is no way in.
 */
const isSunk = (t: NetTopology, net: string): boolean =>
  drawnDownAt(t, net) !== undefined || t.on(net).some(({ ref, node }) => isIc(ref) && node.type === "open_collector");

export const isRegulator = (t: NetTopology, ref: string): boolean =>
  mayConvert(ref) && inputsOf(t, ref).length > 0 && outputsOf(t, ref).length > 0;

/** A regulator's coil or diode, where it switches, and its loads. */
function behind(t: NetTopology, regulator: string): { outlet: string[]; loads: string[] } {
  const loadsOn = (net: string) =>
    sortedNames(
      t.supplyPins
        .filter(({ ref, pin }) => isIc(ref) && ref !== regulator && t.pinsOf.get(ref)!.get(pin)!.net === net)
        .map(({ ref }) => ref),
    ).slice(0, MOST_LOADS);
  const inputs = inputsOf(t, regulator);
  const outputs = outputsOf(t, regulator);
  // A linear regulator has its loads right there, whatever else a diode or a bead leads on from it. A charger feeds its
  // battery, too.
  const direct = outputs.filter((net) => !t.on(net).some((pin) => pin.ref === regulator && isSwitchPin(t, pin)));
  const fed = direct.map(loadsOn).find((loads) => loads.length > 0);
  if (fed) return { outlet: [], loads: fed };
  for (const outlet of outputs.flatMap((net) => refsOn(t, net, (ref) => isOutlet(t, ref)))) {
    const rail = liveNets(t, outlet).find((net) => t.rails.has(net) && !outputs.includes(net) && !inputs.includes(net));
    if (rail !== undefined) return { outlet: [outlet], loads: loadsOn(rail) };
  }
  return { outlet: [], loads: [] };
}

const isGuard = (part: Told) => isFuse(part) || isShunt(part);

const isOutlet = (t: NetTopology, ref: string) => prefixOf(ref) === "D" || partIs(t, ref, isInductor);

const switchPinsOf = (t: NetTopology, ref: string): NetPin[] =>
  liveNets(t, ref).flatMap((net) => t.on(net).filter((pin) => isSwitchPin(t, pin)));

const liveNets = (t: NetTopology, ref: string) => unique(netsOf(t, ref)).filter((net) => !t.isGround(net));

const isCharger = (t: NetTopology, ref: string): boolean =>
  pinsOfPart(t, ref).some(({ node, fn }) => pinType(node) === "power_out" && CELL.test(fn));

/** A module's input; an amplifier or a converter of voltages takes a difference at such pins. */
const isModuleInput = ({ fn, node }: NetPin) => pinType(node) === "power_in" && /^\+?VIN\+?$/i.test(fn);

/** Many chargers, as MCP73831 and TP4056, call their input VDD or VCC. */
function inputsOf(t: NetTopology, ref: string): string[] {
  const pins = pinsOfPart(t, ref);
  const named = pins.filter(
    (pin) => isNamedInput(t, pin) || CHARGER_INPUT.test(pin.fn) || AC_PIN.test(pin.fn) || isModuleInput(pin),
  );
  const isFed = ({ node, net }: NetPin) => takesSupply(node) && !t.isGround(net);
  return (named.length === 0 && isCharger(t, ref) ? pins.filter(isFed) : named).map(({ net }) => net);
}

const outputsOf = (t: NetTopology, ref: string) =>
  pinsOfPart(t, ref).flatMap((pin) => (isOutputPin(pin.node) && !t.isGround(pin.net) ? pin.net : []));

const refsOn = (t: NetTopology, net: string, is: (ref: string) => boolean) =>
  sortedNames(t.on(net).flatMap(({ ref }) => (is(ref) ? ref : [])));
