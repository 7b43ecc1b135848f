// What each passive part is for, by the nets that it joins. The first rule that fits a part decides.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { greatest, groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { ohmsOf } from "@gavrovesk/protocol/partvalue";
import { CELL, DIFFERENCE_PIN, fnMatches, ownName, takesSupply } from "../classify/names.js";
import type { PassiveOverride } from "../model.js";
import { isRegulator, powerChain } from "../powerchain.js";
import { drawnApart, placedApart, type SchematicPlaces } from "./drawn.js";
import { isMatching, isRfPort, matchParts } from "./match.js";
import { capacitorOwners, isLarge } from "./owners.js";
import {
  farads,
  isBattery,
  isCap,
  isCard,
  isChip,
  isCoil,
  isConnector,
  isCrystal,
  isFerrite,
  isFuse,
  isInductor,
  isJumper,
  isLed,
  isRes,
  isShunt,
  isSwitch,
  isThermometer,
  isTvs,
  isVariable,
} from "./parts.js";
import { type Stage, stageAt } from "./stages.js";
import {
  boostOutput,
  controlledAcross,
  isControl,
  isInputPin,
  isOwnSwitch,
  isSupply,
  isSwitchPin,
  linesOf,
  type NetPin,
  type NetTopology,
  nearerFirst,
  netsOf,
  nowhere,
  type PinGap,
  type PinRef,
  partIs,
  pinRef,
  pinsAcross,
  pinsOfPart,
} from "./topology.js";

export interface PassiveRole {
  ref: string;
  role: NonNullable<PassiveOverride["role"]>;
  /** The pin that it serves. */
  anchor: PinRef | null;
  /** Whether the plan names that pin, or somebody put the part beside it. */
  planned?: boolean;
  /** The part that it is drawn beside, where that has several pins to serve. */
  beside?: string;
  /** The part that it is drawn beside where another one, which has none of its own, gets it. */
  lender?: string;
  net: string | null;
  why: string;
}

type Role = Omit<PassiveRole, "ref">;
type Circuit = ReturnType<typeof circuitOf>;

const BULK_ABOVE = 1e-6 + 1e-12;
/**
 * From so many Ω on, a resistor in the line of a connector ends no wave where it begins, at the driver: it keeps from the
 * chip what comes in from outside, and leaves the chip's pins their ways out.
 */
const LIMITING = 330;
/** From so many times another's resistance on, one to ground only holds the line down. */
const HOLDING = 5;
/** A TPS62902 also reads its settings there: FB/VSET. */
export const FEEDBACK = /^(?:V?FB[NP+-]?\d*|NFB\d*|FEEDBACK|ADJ|VO?SENSE|VO?SNS|VOS)(?:\/\w+)?$/i;
/** Also of one half-bridge of several: BOOT1, BST_A, VBOOTU. */
const BOOTSTRAP = /^(?:BT?ST|VBST|V?BOOT|BOOST|BOOTSTRAP|CB|[AB]?HB|VB)(?:(?:_?[A-D]|[LR])[+-]?|[U-W]|\d)?$/i;
/** Where an isolated gate driver has its outputs' own supplies, and these their returns. */
const FLOATING = /^VDD[A-D]$/i;
const RETURN = /^VSS[A-D]$/i;
/** Where a charger reads how warm its cell is. */
const WARMTH = /^(?:V?TS\d?|V?NTC|V?TH(?:ERM|M|B)?|TBATT?|BTS)$/i;
/** What selects, enables or resets a chip: a pull holds it until the controller has started. */
const HELD = /^(?:~\{)?(?:CSN?|SS|CE|(?:CHIP_)?EN|CHIP_PU|DE|RE|OE|N?RST|N?RESET|SHDN|STBY|CTRL)\d*\}?$/i;
const FEEDBACK_OR_COMP = new RegExp(`${FEEDBACK.source}|^COMP$`, "i");

/**
 * In reference order. Where a capacitor is drawn, else where it lies, tells whether it is a
 * converter's, and which one's.
 */
export function passiveRoles(
  t: NetTopology,
  gap: PinGap = nowhere,
  places: SchematicPlaces = new Map(),
): PassiveRole[] {
  const circuit = circuitOf(t, gap, places);
  return sortedNames(t.pinsOf.keys()).flatMap((ref) => {
    const role = roleOf(circuit, t.parts.get(ref)!, netsOf(t, ref));
    return role ? { ref, ...role } : [];
  });
}

function circuitOf(t: NetTopology, gap: PinGap, places: SchematicPlaces) {
  const pinsWhere = (is: (part: NetlistPart) => boolean) => {
    const pins = [...t.pinsOf.keys()].filter((ref) => is(t.parts.get(ref)!)).flatMap((ref) => pinsOfPart(t, ref));
    const byNet = groupBy(pins, ({ net }) => net);
    return (net: string) => byNet.get(net) ?? [];
  };
  const ics = pinsWhere(isChip);
  /** The first IC pin of that function, net by net. */
  const icPin = (nets: readonly string[], name: RegExp) => nets.flatMap(ics).find(({ fn }) => name.test(fn));
  // Known beforehand: ground and the rails have thousands of pins, and each part asks for its nets.
  const coilNets = [...t.parts.values()].filter(isInductor).flatMap(({ ref }) => netsOf(t, ref));
  const switchPins = new Map(
    unique(coilNets).flatMap((net) => {
      const pin = ics(net).find((each) => isSwitchPin(t, each));
      return pin ? [[net, pin] as const] : [];
    }),
  );
  const switchPin = (net: string) => switchPins.get(net);
  /** What leads from a switch node to the converter's output; a boost converter's coil, to its input. */
  const isOutlet = (part: NetlistPart) =>
    (isCoil(part) || prefixOf(part.ref) === "D") && netsOf(t, part.ref).some((net) => switchPins.has(net));
  const outlets = [...switchPins.keys()].flatMap(t.on).filter(({ ref }) => isOutlet(t.parts.get(ref)!));
  const chips = [...t.pinsOf.keys()].filter((ref) => isChip(t.parts.get(ref)!));
  const stages = [...switchPins.values()].flatMap((pin) => stageAt(t, pin) ?? []);
  const converters = chips.filter((ref) => netsOf(t, ref).some((net) => switchPins.has(net)));
  const inputs = converters.flatMap((ref) => pinsOfPart(t, ref).filter((pin) => isInputPin(t, pin)));
  const inputsOn = groupBy(inputs, ({ net }) => net);
  const boostedOn = groupBy(
    chips.flatMap((ref) => boostOutput(t, ref) ?? []),
    ({ net }) => net,
  );
  const made = new Set(outlets.flatMap(({ ref }) => netsOf(t, ref)).filter((net) => !switchPins.has(net)));
  return {
    t,
    gap,
    places,
    ownersOn: capacitorOwners(t, places, { switchPins, isOutlet }),
    ics,
    icPin,
    switchPin,
    stages,
    isSwitchNet: (net: string) => switchPins.has(net),
    isOutlet,
    /** Where converters take their current in from a rail, and where those that step up without a diode feed it. */
    inputsOn: (rail: string) => inputsOn.get(rail) ?? [],
    boostedOn: (rail: string) => boostedOn.get(rail) ?? [],
    isRail: (net: string) => t.rails.has(net) || (made.has(net) && !t.isGround(net)),
    crystals: pinsWhere(isCrystal),
    connectors: pinsWhere(isConnector),
    cards: pinsWhere(isCard),
    leds: pinsWhere(isLed),
    shunts: pinsWhere(isShunt),
    match: matchParts(t),
  };
}

const serving = (role: Role["role"], pin: NetPin, why: string): Role => ({
  role,
  anchor: pinRef(pin),
  net: pin.net,
  why,
});
const onNet = (role: Role["role"], net: string | undefined, why: string): Role => ({
  role,
  anchor: null,
  net: net ?? null,
  why,
});
/** A supply is no signal. */
const betweenWords = (t: NetTopology, nets: readonly string[]) =>
  nets.some((net) => isSupply(t, net)) ? `between ${unique(nets).join(" and ")}` : "between two signals";
const named = ({ ref, pin, fn }: PinRef) => `${ref}.${pin} ${fn}`;
const ownEnd = ({ fn }: PinRef) => (/^B/i.test(fn) ? "emitter" : "source");
const filtersFor = (pin: PinRef) => `filters the supply of ${named(pin)}`;

function roleOf(circuit: Circuit, part: NetlistPart, nets: string[]): Role | null {
  const { t, gap, places, switchPin, match } = circuit;
  const matched = match.get(part.ref);
  if (matched) return serving(nets.some(t.isGround) ? "filter" : "series", matched, "matches an RF line");
  const cell = isThermometer(part) && isVariable(part) && cellOf(circuit, linesOf(t, part.ref));
  if (cell) return serving("pull", cell, `measures the cell at ${cell.ref}`);
  if (isCap(part)) return capacitorRole(circuit, part, nets);
  if (isCoil(part)) return circuit.isOutlet(part) ? null : coilRole(circuit, nets);
  if (isRes(part) || isFerrite(part)) return resistorRole(circuit, part, nets);
  if (isTvs(part)) {
    const entries = entriesOf(t, part.ref);
    const [pin] = (entries.length > 0 ? entries : inletOf(circuit, part.ref)).sort(
      (a, b) =>
        nearerFirst(drawnApart(places, a, part.ref), drawnApart(places, b, part.ref)) ||
        nearerFirst(placedApart(t, gap, a, part.ref), placedApart(t, gap, b, part.ref)),
    );
    if (pin && nets.some(t.isGround)) return serving("esd", pin, `protects ${pin.ref}`);
  }
  if (prefixOf(part.ref) !== "D" || isLed(part)) return null;
  // It holds the gate near its source, as a resistor there does.
  const gate = controlledAcross(t, part.ref);
  if (gate) return serving("pull", gate, `clamps ${named(gate)}`);
  const pin = !isTvs(part) && nets.map(switchPin).find(Boolean);
  const at = pin && (circuit.stages.find(({ controller }) => controller === pin)?.upper.node ?? pin);
  return at ? serving("hot-loop", at, "the catch diode") : null;
}

/** A coil in a chip's own converter or filter: the pin whose line ends there, or that it filters the supply of. */
function coilRole({ t, ics, isRail }: Circuit, nets: readonly string[]): Role | null {
  if (nets.some(t.isGround)) return null;
  const lines = nets.filter((net) => !t.rails.has(net) && !isRail(net));
  const fed = lines.length === 0 && suppliedThrough(t, nets);
  if (fed) return serving("series", fed, filtersFor(fed));
  // A chip's own supply may come back to it through two coils in a row.
  const ends = [...lines, ...nets.filter((net) => t.ownRails.has(net))];
  const pins = ends.flatMap((net) => (ics(net).length === 1 ? ics(net) : []));
  return pins[0] ? serving("series", pins[0], `at ${named(pins[0])}`) : null;
}

/** Where a finger or a plug reaches a part's signals: a line may run from one connector to another. */
export function entriesOf(t: NetTopology, ref: string): NetPin[] {
  const pins = linesOf(t, ref)
    .flatMap(t.on)
    .filter((pin) => [isConnector, isSwitch].some((is) => is(t.parts.get(pin.ref)!)));
  // A jumper is a header by its footprint, and a header may be called JP1: it is one where nothing else leads out.
  const outside = pins.filter((pin) => !isJumper(t.parts.get(pin.ref)!));
  return outside.length > 0 ? outside : pins;
}

/**
 * The terminal at which a part clamps a further supply, as a solar panel is beside a battery, or the output of one that
 * the main supply feeds as well: then the one that it is drawn nearest to. What clamps the main one is laid out with all
 * that this passes on its way in.
 */
function inletOf({ t, places }: Circuit, ref: string): NetPin[] {
  const nets = unique(netsOf(t, ref)).filter((net) => !t.isGround(net));
  const pins = nets.length === 1 ? t.on(nets[0]!).filter((pin) => isConnector(t.parts.get(pin.ref)!)) : [];
  const terminals = unique(pins.map((pin) => pin.ref));
  const chain = terminals.length > 0 ? powerChain(t) : [];
  const regulator = chain.findIndex((each) => isRegulator(t, each));
  // Where nothing stands in the main one's way, as on USB, its clamp has no place but at the terminal.
  if (regulator === 1 && terminals.length === 1 && terminals[0] === chain[0]) return pins;
  const wayIn = t.on(nets[0] ?? "").filter((pin) => chain.slice(0, regulator).includes(pin.ref));
  const ends = [...wayIn, ...pins.filter((pin) => !wayIn.includes(pin))];
  const away = (pin: NetPin) => drawnApart(places, pin, ref);
  const nearest = greatest(ends, (pin) => -away(pin));
  if (nearest && Number.isFinite(away(nearest))) return wayIn.includes(nearest) ? [] : [nearest];
  return chain.length === 0 || terminals.length > 1 || terminals[0] === chain[0] ? [] : pins;
}

/** What protects a part's lines stands in them, on the way in from outside. */
export const guardsOf = (t: NetTopology, roles: readonly PassiveRole[], ref: string): string[] => {
  const lines = linesOf(t, ref);
  return roles.flatMap((each) =>
    each.role === "esd" && netsOf(t, each.ref).some((net) => lines.includes(net)) ? each.ref : [],
  );
};

/** The shunts whose current a chip measures. */
export const shuntsAt = ({ t, roles }: { t: NetTopology; roles: readonly PassiveRole[] }, chip: string): string[] =>
  roles.flatMap(({ ref, role, anchor }) =>
    role === "series" && anchor?.ref === chip && partIs(t, ref, isShunt) ? ref : [],
  );

/**
 * The lines by which a chip measures currents, each with the end of the shunt that it comes from: at its own pin, or
 * behind a resistor where another one leads from the shunt's other end to the same amplifier.
 */
export function measuringLines(
  facts: { t: NetTopology; roles: readonly PassiveRole[] },
  chip: string,
): Map<string, NetPin> {
  const { t } = facts;
  const direct = shuntsAt(facts, chip).flatMap((ref) => pinsOfPart(t, ref));
  const inputs = pinsOfPart(t, chip).filter(({ net, node }) => !t.isGround(net) && fnMatches(node, DIFFERENCE_PIN));
  const behind = ({ net }: NetPin) =>
    t.on(net).flatMap(({ ref }) => (partIs(t, ref, isRes) ? netsOf(t, ref).filter((other) => other !== net) : []));
  const filtered = inputs.flatMap((pin) => {
    const others = inputs.filter(({ net }) => net !== pin.net).flatMap(behind);
    const ends = behind(pin).flatMap((net) => (t.isGround(net) ? [] : t.on(net)));
    const end = ends.find(
      ({ ref, net }) =>
        partIs(t, ref, isShunt) && netsOf(t, ref).some((other) => other !== net && others.includes(other)),
    );
    return end ? [[pin.net, end] as const] : [];
  });
  return new Map([...filtered, ...direct.flatMap((end) => (t.isGround(end.net) ? [] : [[end.net, end] as const]))]);
}

function capacitorRole(circuit: Circuit, part: NetlistPart, nets: string[]): Role {
  const { t, ics, icPin, isSwitchNet, isRail, crystals } = circuit;
  const live = nets.filter((net) => !t.isGround(net));
  const [other] = live;
  const toGround = other !== undefined && live.length < nets.length;

  const boot = (nets.some(isSwitchNet) && icPin(nets, BOOTSTRAP)) || floatingPin(circuit, live);
  if (boot) return serving("bootstrap", boot, `between ${named(boot)} and the switch node`);
  // An oscillator has a supply pin too, and its rail's capacitors load nothing.
  const crystal = toGround && !isSupply(t, other) && crystals(other)[0];
  if (crystal) return serving("crystal-load", crystal, `between ${crystal.ref} pin ${crystal.pin} and ground`);
  const signals = live.filter((net) => !isSupply(t, net) && !isRail(net));
  const feedback = icPin(signals, FEEDBACK_OR_COMP);
  if (feedback) return serving("feedback", feedback, `on ${named(feedback)}`);
  const input = toGround && isRail(other) ? converterInput(circuit, part, other) : undefined;
  const switched = toGround && switchedFrom(circuit, part, other, input);
  if (switched) return serving("hot-loop", switched.pin, `feeds what ${switched.by} switches`);
  if (toGround && isRail(other)) {
    if (input) return serving("hot-loop", input, `${input.ref}'s input cap`);
    const boosted = boostedPin(circuit, part, other);
    if (boosted) return serving("hot-loop", boosted, `${boosted.ref}'s output cap`);
    const coil = smoothed(circuit, part, other);
    if (coil) return serving("decoupling", coil, `smooths what comes through ${coil.ref}`);
    const [own, ...others] = t.ownRails.has(other) ? ics(other) : [];
    if (own && others.length === 0) return serving("decoupling", own, `at ${named(own)}`);
    if ((farads(part.value) ?? 0) <= BULK_ABOVE || t.ownRails.has(other)) {
      const output = steadied(circuit, part, other);
      if (output) return serving("decoupling", output, `keeps ${output.ref} stable`);
      const { ref: beside, lender } = circuit.ownersOn(other).get(part.ref) ?? {};
      return {
        ...onNet("decoupling", other, `between ${other} and ground`),
        ...(beside && { beside }),
        ...(lender && { lender }),
      };
    }
    const served = bulkPin(circuit, part, other);
    return served
      ? serving("bulk", served, `${served.ref}'s bulk cap`)
      : onNet("bulk", other, `between ${other} and ground`);
  }
  const gate = controlledAcross(t, part.ref);
  if (gate) return serving("filter", gate, `between ${named(gate)} and its ${ownEnd(gate)}`);
  if (isInLine(t, nets)) {
    const [pin] = pinsAcross(t, part.ref) ?? [];
    if (pin) return serving("filter", pin, `between two pins of ${pin.ref}`);
    const pumped = nets.some((net) => t.rails.has(net)) && nets.flatMap((net) => chargePump(circuit, net) ?? [])[0];
    if (pumped) return serving("filter", pumped, `holds ${named(pumped)} above its supply`);
    const before = pinBefore(circuit, part.ref, nets);
    return before ? serving("filter", before, `follows ${before.ref}`) : onNet("filter", other, betweenWords(t, nets));
  }
  if (!toGround) return onNet("other", other, "no rule fits");
  // A button, a header or a clamp on a reset line needs no capacitor.
  const pin = ics(other).find(({ node }) => node.type === "input") ?? icPin([other], HELD) ?? onlyIcPin(t, other);
  const why = `from ${other} to ground`;
  const served = pin ?? pinBefore(circuit, part.ref, [other]);
  return served ? serving("filter", served, why) : onNet("filter", other, why);
}

/**
 * What a capacitor follows in a match or a filter where one of its lines leads through coils and capacitors alone, to no
 * chip: the radio that the other one comes from, else the coil.
 */
function pinBefore({ t, ics }: Circuit, cap: string, nets: readonly string[]): NetPin | undefined {
  const inside = nets.filter((net) => t.on(net).every(({ ref }) => isMatching(t.parts.get(ref)!)));
  const coil = inside.flatMap(t.on).find((pin) => pin.ref !== cap && partIs(t, pin.ref, isCoil));
  const radio = nets.flatMap(ics).find((pin) => !isRfPort(t, pin));
  return coil && (radio ?? coil);
}

/** The pin by which a gate driver or an amplifier has the supply that rides on its output, where it has both lines. */
function floatingPin({ t, ics }: Circuit, [one, other, ...more]: readonly string[]): NetPin | undefined {
  if (one === undefined || other === undefined || more.length > 0) return;
  const hasReturn = ({ ref, fn, net }: NetPin) =>
    t
      .on(net === one ? other : one)
      .some((pin) => pin.ref === ref && (BOOTSTRAP.test(fn) || (FLOATING.test(fn) && RETURN.test(pin.fn))));
  return [...ics(one), ...ics(other)].find(
    (pin) => (BOOTSTRAP.test(pin.fn) || FLOATING.test(pin.fn)) && hasReturn(pin),
  );
}

/** A chip's pin that has nothing but capacitors: where one leads to a supply, a charge pump keeps its voltage in it. */
function chargePump({ t, ics }: Circuit, net: string): NetPin | undefined {
  const isAlone =
    t.on(net).length > 1 && t.on(net).every(({ ref }) => isChip(t.parts.get(ref)!) || partIs(t, ref, isCap));
  return isAlone && ics(net).length === 1 ? ics(net)[0] : undefined;
}

/** The IC's pin on a net that nothing else shares but small parts: what is measured, or steadied, there. */
function onlyIcPin(t: NetTopology, net: string): NetPin | undefined {
  const [pin, ...others] = t.on(net).filter(({ ref }) => !["C", "R", "L"].includes(prefixOf(ref)));
  return pin && others.length === 0 && isIc(pin.ref) && pin.node.type !== "output" ? pin : undefined;
}

const isInLine = (t: NetTopology, nets: string[]) => nets.length >= 2 && !nets.slice(0, 2).some(t.isGround);

/**
 * The input pin of the converter that a capacitor on its rail is for: the one that it is drawn beside, if that is
 * nearer than where another converter makes the rail. Undrawn, it is a converter's whatever else is on the rail: of one
 * on its sheet, then of the nearest on the board.
 */
function converterInput(circuit: Circuit, cap: NetlistPart, rail: string): NetPin | undefined {
  const { t, gap, places, ownersOn } = circuit;
  const inputs = circuit.inputsOn(rail);
  if (inputs.length > 0 && places.has(cap.ref)) {
    const owner = ownersOn(rail).get(cap.ref);
    return owner?.isSource ? undefined : inputs.find(({ ref }) => ref === owner?.ref);
  }
  const sheetOf = (part: NetlistPart) => part.sheetName ?? part.sheet;
  const isElsewhere = ({ ref }: NetPin) => Number(!sheetOf(cap) || sheetOf(t.parts.get(ref)!) !== sheetOf(cap));
  const away = (pin: NetPin) => placedApart(t, gap, pin, cap.ref);
  return [...inputs].sort(
    (a, b) => isElsewhere(a) - isElsewhere(b) || nearerFirst(away(a), away(b)) || naturalOrder(a.ref, b.ref),
  )[0];
}

/**
 * The pin where a controller's transistor takes its current from a capacitor's rail: the loop runs there, not at the
 * controller, whose supply pin may be behind a resistor.
 */
function switchedFrom({ stages, ownersOn }: Circuit, cap: NetlistPart, rail: string, input: NetPin | undefined) {
  const owner = input?.ref ?? ownersOn(rail).get(cap.ref)?.ref;
  const isOwn = ({ controller, upper }: Stage) => [undefined, upper.node.ref, controller.ref].includes(owner);
  return stages
    .filter(isOwn)
    .flatMap(({ upper }) => upper.fedBy.map((pin) => ({ pin, by: upper.node.ref })))
    .find(({ pin }) => pin.net === rail);
}

/** The output of the boost converter that a capacitor is for: the current is switched between these two. */
function boostedPin({ places, boostedOn, ownersOn }: Circuit, cap: NetlistPart, rail: string): NetPin | undefined {
  const owner = places.has(cap.ref) && ownersOn(rail).get(cap.ref)?.ref;
  return boostedOn(rail).find(({ ref }) => owner === false || owner === ref);
}

/** The pin on a rail that a large capacitor is drawn beside: of what takes the rail, or of what makes it. */
function bulkPin({ places, ownersOn }: Circuit, cap: NetlistPart, rail: string): NetPin | undefined {
  return greatest(ownersOn(rail).get(cap.ref)?.pins ?? [], (pin) => -drawnApart(places, pin, cap.ref));
}

/** A regulator's output, where a capacitor is the nearest of its own that are large enough to keep it stable. */
function steadied({ t, places, ownersOn }: Circuit, cap: NetlistPart, rail: string): NetPin | undefined {
  const owner = ownersOn(rail).get(cap.ref);
  const output = owner?.isSource && isIc(owner.ref) && isLarge(t, cap.ref) ? owner.pins[0] : undefined;
  if (!output) return undefined;
  const own = [...ownersOn(rail)].flatMap(([ref, each]) => (each === owner && isLarge(t, ref) ? ref : []));
  return greatest(own, (ref) => -drawnApart(places, output, ref)) === cap.ref ? output : undefined;
}

/**
 * The coil that a rail comes through from a chip's own small converter: the largest of several capacitors stands there,
 * the others at that chip's pins.
 */
function smoothed({ t, places }: Circuit, cap: NetlistPart, rail: string): NetPin | undefined {
  const isOutlet = ({ ref }: NetPin) =>
    partIs(t, ref, isCoil) && netsOf(t, ref).some((net) => net !== rail && isOwnSwitch(t, net));
  const coil = t.on(rail).find(isOutlet);
  const caps = coil ? unique(t.on(rail).map(({ ref }) => ref)).filter((ref) => partIs(t, ref, isCap)) : [];
  if (!coil || caps.length < 2) return;
  const nearest = caps.toSorted((a, b) => nearerFirst(drawnApart(places, coil, a), drawnApart(places, coil, b)));
  return greatest(nearest, (ref) => farads(t.parts.get(ref)!.value) ?? 0) === cap.ref ? coil : undefined;
}

/** Ferrites too. */
function resistorRole(circuit: Circuit, part: NetlistPart, nets: string[]): Role {
  const { t, ics, icPin, switchPin, connectors, cards, leds } = circuit;
  const isOthers = ({ ref }: NetPin) => ref !== part.ref;
  const isFixed = (net: string) => t.isGround(net) || t.rails.has(net);
  const signals = nets.filter((net) => !isFixed(net));

  // A driver of LEDs stands in their string, too.
  const isAcross = ({ ref }: NetPin) => nets.every((net) => !t.isGround(net) && netsOf(t, ref).includes(net));
  const measuring = isShunt(part) && signals.flatMap(ics).find(isAcross);
  if (measuring) return serving("series", measuring, `carries the current that ${measuring.ref} measures`);
  // A lamp on the supply that a divider hangs on is in series with neither half.
  const lines = signals.filter((net) => !isSupply(t, net));
  const led = isRes(part) && !isFerrite(part) && lines.flatMap(leds).find(isOthers);
  if (led) return serving("led", led, `in series with ${led.ref}`);
  // A converter may read its output there itself, with all that hangs on that.
  const read = nets.some(t.isGround) ? signals : signals.filter((net) => !isSupply(t, net));
  const feedback = icPin(read, FEEDBACK);
  if (feedback) return serving("feedback", feedback, `on ${named(feedback)}`);
  const shunt = measuredShunt(circuit, part, nets);
  if (shunt) return serving("series", shunt, `measures the voltage across ${shunt.ref}`);
  // A few ohms filter a chip's supply, and pull nothing up.
  const filtered = nets.length === 2 && nets.every((net) => !t.isGround(net) && isSupply(t, net));
  const filteredAt = filtered && suppliedThrough(t, nets);
  if (filteredAt) return serving("series", filteredAt, filtersFor(filteredAt));
  const [signal] = signals;
  const fixed = nets.find(isFixed);
  const transistors = signals.flatMap(t.on).filter(({ ref }) => prefixOf(ref) === "Q");
  const gate = transistors.find(isControl);
  if (signal !== undefined && fixed !== undefined) {
    const switched = isShunt(part) && transistors.find((pin) => !isControl(pin));
    if (switched) return serving("other", switched, `carries ${switched.ref}'s current`);
    const pins = ics(signal).filter(isOthers);
    if (isShunt(part) && pins[0] && t.isGround(fixed))
      return serving("series", pins[0], `carries the current that ${pins[0].ref} measures`);
    const held = pins.find(({ fn, node }) => node.type === "input" && HELD.test(fn));
    // It keeps the transistor off while the chip's pin floats; an array's lines come together at the chip.
    const driven = signals.length === 1 ? gate : undefined;
    // A bus's may stand at any chip on it that has the rail, and the smallest has the fewest other lines to bar.
    const onBus = [...pins, ...cards(signal)].filter(({ ref }) => netsOf(t, ref).includes(fixed));
    const smallest = greatest(onBus, ({ ref }) => -t.pinsOf.get(ref)!.size);
    if (isShunt(part) && smallest && !t.isGround(fixed))
      return serving("series", smallest, `carries the current that ${smallest.ref} measures`);
    const pin = held ?? driven ?? smallest ?? pins[0] ?? connectors(signal)[0] ?? gate;
    const why = `between ${signal} and ${t.isGround(fixed) ? "ground" : fixed}`;
    return pin ? serving("pull", pin, why) : onNet("pull", signal, why);
  }
  const other = nets.find((net) => !t.isGround(net));
  if (!isInLine(t, nets)) return onNet("other", other, "no rule fits");
  if (gate) return serving("series", gate, `drives ${gate.ref}`);
  // Of two transistors, the one that a converter switches its coil by.
  const isSwitching = ({ ref }: NetPin) => Number(netsOf(t, ref).some(circuit.isSwitchNet));
  const carried = isShunt(part) && greatest(transistors, isSwitching);
  if (carried) return serving("other", carried, `carries ${carried.ref}'s current`);
  // As a snubber's does, and what feeds a converter's ripple to its feedback: the end on the node is the loud one.
  const node = nets.map(switchPin).find(Boolean);
  if (node) return serving("series", node, "at the switch node");
  const fed = signals.length === 0 && suppliedThrough(t, nets);
  if (fed) return serving("series", fed, filtersFor(fed));
  const taken = pinsAcross(t, part.ref);
  if (taken?.every(({ node }) => node.type === "input"))
    return serving("series", taken[0], `between two inputs of ${taken[0].ref}`);
  // An amplifier's own, wherever its output leads.
  const back = taken?.some(({ node }) => node.type === "output") && taken.find(({ node }) => node.type === "input");
  if (back) return serving("series", back, `leads ${back.ref}’s output back to it`);
  const ends = nets
    .slice(0, 2)
    .flatMap(t.on)
    .filter((pin) => isOthers(pin) && !partIs(t, pin.ref, isCap) && !partIs(t, pin.ref, isRes));
  // Nothing drives a line against a capacitor: where a pin has one, the signal comes in there.
  const isFiltered = ({ net }: NetPin) => t.on(net).some(({ ref }) => isCap(t.parts.get(ref)!));
  const driving = ends.filter((pin) => pin.node.type === "output" || !(pin.node.type === "input" || isFiltered(pin)));
  const driver =
    ["output", "bidirectional"].flatMap((type) => driving.find(({ node }) => node.type === type) ?? [])[0] ??
    driving[0] ??
    ends[0];
  const ohms = ohmsOf(part.value) ?? 0;
  const terminal = ohms >= LIMITING && ends.find(({ ref }) => isConnector(t.parts.get(ref)!));
  const away = (pin: NetPin) => placedApart(t, circuit.gap, pin, part.ref);
  // A divider's two halves stand together, where it is read.
  const lower = ({ net }: NetPin) =>
    t.on(net).flatMap((pin) => {
      const other = t.parts.get(pin.ref)!;
      return isOthers(pin) && isRes(other) && netsOf(t, pin.ref).some(t.isGround) ? (ohmsOf(other.value) ?? 0) : [];
    });
  const reader = terminal && ends.find((pin) => isIc(pin.ref) && lower(pin).some((half) => half < HOLDING * ohms));
  if (reader) return serving("series", reader, `divides what comes in at ${terminal.ref}`);
  const fused = nets.find((net) => isFusedRail(t, net) || (ohms >= LIMITING && circuit.isRail(net)));
  // That supply may lead to the line's terminal alone.
  const hasBoth = ({ ref, net }: NetPin) => net !== fused && netsOf(t, ref).includes(fused!);
  const pulled = fused && (ends.find(hasBoth) ?? ends.find((pin) => isIc(pin.ref) && pin.net !== fused));
  if (pulled) return serving("pull", pulled, `between ${pulled.net} and ${fused}`);
  if (driver && terminal && lower(driver).length === 0 && !(away(driver) < away(terminal)))
    return serving("series", terminal, `${isFerrite(part) ? "filters" : "limits"} what comes in at ${terminal.ref}`);
  const why = betweenWords(t, nets);
  return driver ? serving("series", driver, why) : onNet("series", undefined, why);
}

/** The ground terminal of the cell that a charger has, which reads how warm that is by one of some lines. */
function cellOf({ t, ics }: Circuit, lines: readonly string[]): NetPin | undefined {
  const charged = lines
    .flatMap(ics)
    .filter(({ fn }) => WARMTH.test(fn))
    .flatMap(({ ref }) => pinsOfPart(t, ref))
    .filter(({ fn }) => CELL.test(fn));
  const isCell = ({ ref }: NetPin) => [isConnector, isBattery].some((is) => partIs(t, ref, is));
  const cells = charged.flatMap(({ net }) => t.on(net)).filter(isCell);
  return cells.flatMap(({ ref }) => pinsOfPart(t, ref)).find(({ net }) => t.isGround(net));
}

/** Whether a net is a rail behind a fuse or a bead, which may feed nothing but what is plugged in. */
const isFusedRail = (t: NetTopology, net: string): boolean =>
  t.power.has(net) &&
  t
    .on(net)
    .some(
      ({ ref }) =>
        partIs(t, ref, (part) => isFuse(part) || isFerrite(part)) &&
        netsOf(t, ref).some((other) => other !== net && t.rails.has(other)),
    );

/**
 * The end of a shunt that a chip measures through a resistor, where one like it leads from the other end to the same
 * chip.
 */
function measuredShunt({ t, ics, shunts }: Circuit, part: NetlistPart, nets: readonly string[]): NetPin | undefined {
  const chipsOn = (net: string) => (isSupply(t, net) ? [] : ics(net).map(({ ref }) => ref));
  const chips = nets.flatMap(chipsOn);
  const isLike = ({ ref }: NetPin) => ref !== part.ref && t.parts.get(ref)!.value === part.value;
  const isMeasured = (end: string) =>
    t.on(end).some(
      (pin) =>
        isLike(pin) &&
        netsOf(t, pin.ref)
          .flatMap(chipsOn)
          .some((chip) => chips.includes(chip)),
    );
  const isBeyond = (net: string) => !nets.includes(net) && !t.isGround(net);
  return nets
    .flatMap((net) => (t.isGround(net) ? [] : shunts(net)))
    .find(({ ref }) => ref !== part.ref && netsOf(t, ref).some((end) => isBeyond(end) && isMeasured(end)));
}

/** What the quiet part of a supply is called beside it: +3V3A, +3V3_RF. */
const QUIET = /^_?(?:A|ANA|ANALOG|RF|PLL|F|FILT|FILTERED)$/i;

/** Of the two rails that a part joins, the supply pin on the one that is called quiet, or else is for fewer. */
function suppliedThrough(t: NetTopology, nets: readonly string[]): NetPin | undefined {
  const names = nets.map(ownName);
  const isQuiet = (net: string) =>
    names.some((name) => ownName(net).startsWith(name) && QUIET.test(ownName(net).slice(name.length)));
  const taking = (net: string) => t.on(net).find(({ ref, node }) => isIc(ref) && takesSupply(node));
  const own = nets.find(isQuiet) ?? greatest(unique(nets).filter(taking), (net) => -t.on(net).length);
  return own === undefined ? undefined : taking(own);
}
