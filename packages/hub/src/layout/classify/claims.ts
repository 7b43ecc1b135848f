// Tells each net's kind. The passes run in a fixed order and a net belongs to the first that claims it. A KiCad
// class of the design's own keeps its nets, but does not say what they are: a class Power may hold rails and a
// ground. Some patterns are tested on a pin's whole function and some on each of its uses (`fnMatches`): VCC/NC is
// no supply, while RF/GPIO is an RF pin.

import {
  isGround,
  isPowerInName,
  isTap,
  namesNoSupply,
  otherHalf,
  PLAIN_GROUND,
  POWER_CLASS,
  VOLTS_FIRST,
} from "@gavrovesk/protocol/kicad/nets";
import { passiveOf } from "@gavrovesk/protocol/kicad/passives";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { NetlistNet, NetlistNode, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { greatest, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { CARRYING, TOUCHED_VOLTS } from "../ipc.js";
import { isMade, suppliedOut } from "../powerchain.js";
import { balunNets, coupledNets, isRfPort, matchedNets, probePin, switchedNets } from "../roles/match.js";
import {
  isBattery,
  isCap,
  isCoil,
  isConnector,
  isFerrite,
  isFuse,
  isHighOhmic,
  isInductor,
  isLed,
  isLoad,
  isRelay,
  isRes,
  isReservoir,
  isRfFilter,
  isShunt,
  isSounder,
  isSwitch,
  isTransformer,
  isTvs,
  isVariable,
  libraryText,
  type Told,
} from "../roles/parts.js";
import { FEEDBACK } from "../roles/passives.js";
import {
  isControl,
  isSupply,
  isSwitchPin,
  type NetPin,
  type NetTopology,
  netsOf,
  partIs,
  pinsOfPart,
  topology,
} from "../roles/topology.js";
import { feeds, TRANSISTOR_ENDS } from "./feeds.js";
import { type InterfaceRow, interfaceOfNets } from "./interfaces.js";
import { isIsolator, liveGrounds, mainsNets, PEAK } from "./mains.js";
import {
  ANALOG_PIN,
  CELL,
  DEBUG_CLOCK,
  DIFFERENCE_PIN,
  EARTH,
  fnMatches,
  isCrystal,
  isDriven,
  isLoadPin,
  isRfPart,
  isRfPin,
  isTerminal,
  isUnnamed,
  kicadName,
  MEASURED_CURRENT,
  OWN_SWITCH_PIN,
  ownName,
  PORT,
  pinFn,
  pinType,
  pinWord,
  RF_NAME,
  rowId,
  SWITCH_PIN,
  takesSupply,
} from "./names.js";
import { findPairs, type NetPair } from "./pairs.js";
import { standingAt } from "./standing.js";

export interface Claim {
  kind: ClassKind;
  /** The id of the row that the net joins, and that row's KiCad class. */
  row: string;
  kicad: string;
  confidence: "high" | "medium" | "low";
  why: string;
  isolated?: boolean;
  /** Where it isn't told by the net's name. */
  volts?: number;
}

type Parts = ReadonlyMap<string, NetlistPart>;

const RF_CLASS = /50ohm|(?<![a-z])RF/i;
const SUPPLY_PIN = /^(?:VBUS|VIN?|VCC|VDD|VAA|V?BAT|V?SYS|PMID|V\+)\d*$/i;
const RAIL_NAME = new RegExp(`^(?:${VOLTS_FIRST}|VCC|VDD|VIN|VBAT)|VBUS|_BUS$|PWR|POWER|BATT`, "i");
/** Power symbols of the mains, or of what may be as dangerous. */
const MAINS = /^(?:LINE|NEUT|V?AC|PRI_(?:HI|LO|MID))$/i;
/** What asks for a clock, as CLKREQ and CLK_EN do, is none. */
const CLOCK_NAME = /CLK(?!_?(?:REQ|EN(?![a-z])))|SCK|XIN|XOUT|MCO/i;
/** That of I2C is slow. */
const SLOW_CLOCK = /(?:^|[^a-z])SCL\d*(?:$|[^a-z])/i;
/** What a sensor or an amplifier tells a voltage at; a converter's DOUT and a memory's SO give levels. */
const ANALOG_OUTPUT = /^(?:[VI]?OUT[\dA-D]?|~?)$/i;
/** By KiCad's libraries, by what their symbols say, or by the supply that only a driver has. */
const LOAD_DRIVER = /^Driver_(?:Haptic|Motor|Relay|TEC):/;
const LOAD_CHIP =
  /\b(?:half|full|h)[- ]?bridge\b|\d[ -]?W\b.*\baudio\b|\baudio power amplifier\b|\bclass[ -]D\b.*\b(?:amplifier|speaker)|\bDAC with amplifier\b.*\d ?W\b/i;
/** The same by what the part itself is called, in whatever library. */
const LOAD_PART = /(?<![A-Z\d])(?:TMC[25]\d{3}|DRV88\d\d|A49[5-8]\d|TB6[67]\d\d|L29[38]|PAM8[34]\d\d|MAX98357)/i;
/** What switches a load as well as a supply, which other pins tell. */
const LOAD_SWITCH =
  /\b(?:power(?:train)?|load|(?:high|low)[- ]side) switch(?:es)?\b|\b(?:darlington|transistor) arrays?\b|\bsource driver\b/i;
const DRAIN_PIN = /^D(?:RAIN)?\d*$/i;
/** What measures by a bridge, or drives one of transistors. */
const NO_LOAD_CHIP = /\b(?:sens(?:or|ing)|gate|FET|controller|ADC|transducer|\d ?mW)\b/i;
const LOAD_SUPPLY = /^V(?:M|MM|MOT|BB)[AB]?\d?$/i;
const ANALOG_NAME = /_(?:SENSE|FB)$/i;
const USB_PIN = /^(?:USB_)?D[-+]$/i;

/** `nets` are in name order; each of them gets a claim. */
export function claimNets(
  nets: readonly NetlistNet[],
  parts: Parts,
  kicadClasses: ReadonlyMap<string, readonly string[]> | null | undefined,
): { claims: Map<string, Claim>; pairs: NetPair[] } {
  const claims = new Map<string, Claim>();
  const t = topology({ nets: [...nets], parts: [...parts.values()] });
  const largest = (is: (net: string) => boolean) =>
    greatest(
      nets.filter(({ name }) => is(name)),
      ({ nodes }) => nodes.length,
    );
  const mainGround = largest((net) => PLAIN_GROUND.test(ownName(net))) ?? largest(isGround) ?? largest(t.isGround);
  const own = new Map(
    nets.flatMap(({ name, netClass }) => {
      const kicad = kicadClasses?.get(name)?.[0] ?? netClass?.split(",")[0]?.trim();
      return kicad && kicad !== "Default" ? [[name, kicad] as const] : [];
    }),
  );
  for (const net of nets) {
    const kicad = own.get(net.name);
    const claim =
      asGround(net, mainGround) ??
      asSwitchNode(net, parts, t) ??
      asProbe(net, t) ??
      asRf(net, parts, t) ??
      // the pair of a differential clock may have a class of its own
      (kicad === undefined ? asCrystal(net, parts) : asRfClass(net, kicad, t));
    if (claim) claims.set(net.name, claim);
  }
  const coupled = nets.flatMap((net) => (claims.has(net.name) ? [] : { net, claim: asCoupledNode(net, claims, t) }));
  for (const { net, claim } of coupled) if (claim) claims.set(net.name, claim);
  const { pairs, feeding } = claimPairs(nets, claims, t);
  for (const net of nets) {
    if (claims.has(net.name)) continue;
    const claim =
      asCrystal(net, parts) ??
      asBehindCrystal(net, parts, t) ??
      asLoad(net, t) ??
      asLowSide(net, t) ??
      asPower(net, t) ??
      asFed(net, t) ??
      asClock(net) ??
      asAnalog(net, t) ??
      asContact(net, t);
    claims.set(net.name, claim ?? asSignal(net));
  }
  const lines = nets.flatMap(({ name }) => (claims.get(name)!.kind === "rf" ? name : []));
  for (const [net, ref] of [...matchedNets(t, lines), ...switchedNets(t, lines), ...coupledNets(t, lines)])
    if (claims.get(net)!.kind === "signal") claims.set(net, radio("medium", `behind ${ref} of an RF line's match`));
  const atBaluns = [...balunNets(t)].filter(([net]) => claims.has(net));
  for (const [net, { balun, chip }] of atBaluns) {
    const isInLine = partIs(t, balun, isRfFilter) && netsOf(t, balun).some((each) => claims.get(each)?.kind === "rf");
    if (isInLine && claims.get(net)!.kind === "signal")
      claims.set(net, radio("medium", `behind ${balun} of an RF line`));
    const pair = atBaluns.find(
      ([other, ends]) => ends.balun === balun && ends.chip === chip && claims.get(other)!.kind === "diff",
    )?.[0];
    if (pair === undefined || claims.get(net)!.kind !== "signal") continue;
    claims.set(net, { ...claims.get(pair)!, why: `leads to ${balun} beside ${pair}` });
  }
  // What one net is found to carry, others lead to it: a charger's shunt has its current from a terminal.
  const out = suppliedOut(t);
  // A charger's cell gives back what it takes.
  const isCell = (net: string) => t.on(net).some(({ fn }) => CELL.test(fn));
  const made = new Set(
    nets.flatMap(({ name }) => (claims.get(name)!.kind === "power" && isMade(t, name) && !isCell(name) ? name : [])),
  );
  const addFeeds = () => {
    for (
      let found = feeds(nets, parts, claims, out, made);
      found.size > 0;
      found = feeds(nets, parts, claims, out, made)
    )
      for (const [net, { why, confidence }] of found) claims.set(net, power(net, why, confidence));
  };
  addFeeds();
  for (const pair of feeding)
    for (const net of pair)
      if (claims.get(net)!.kind === "signal")
        claims.set(net, power(net, `${pair.map(ownName).join(" and ")} lead power; confirm their current`, "low"));
  // A battery's guard lies between such a line and its cells.
  if (feeding.length > 0) addFeeds();
  for (const net of nets) {
    const claim = claims.get(net.name)!.kind === "signal" && asLoad(net, t, isLoadSwitch);
    if (claim) claims.set(net.name, claim);
  }
  for (const [net, claim] of lamps(claims, t)) claims.set(net, claim);
  const names = nets.map(({ name }) => name);
  const carrying = new Set(names.filter((net) => CARRYING.includes(claims.get(net)!.kind)));
  const standing = standingAt(t, names, carrying);
  const mains = mainsNets(t);
  for (const [net, { pin, isLine }] of mains) {
    const claim = claims.get(net);
    if (!claim) continue;
    const told = claim.row === "signal" ? "" : `${claim.why}; `;
    const ask = standing.has(net) ? "" : `: give its voltage, ${PEAK}`;
    const why = `${told}${pinWord(pin.node)} takes the mains${ask}`;
    claims.set(net, { ...(asMains(net, claim, isLine) ?? claim), confidence: "low", why });
  }
  for (const [net, { ref, line }] of liveGrounds(t, mains)) {
    const claim = claims.get(net);
    const why = `live: ${ref} joins it to ${ownName(line)}, which carries the mains`;
    if (claim) claims.set(net, { ...(asMains(net, claim, true) ?? claim), why: `${claim.why}; ${why}` });
  }
  for (const [net, { from, volts, isDivided }] of standing) {
    const claim = claims.get(net);
    if (!claim) continue;
    if (CARRYING.includes(claim.kind)) claims.set(net, { ...claim, why: `${claim.why}; ${volts} V by ${from}`, volts });
    else if (volts > TOUCHED_VOLTS && ["signal", "analog"].includes(claim.kind))
      claims.set(net, {
        kind: "high-voltage",
        row: rowId("hv_", `${volts}V`),
        kicad: `HV_${volts}V`,
        confidence: "medium",
        why: isDivided
          ? `has ${volts} V between the resistors from ${from}`
          : `has the ${volts} V of ${from} while no current flows`,
        volts,
      });
  }
  for (const [net, kicad] of own) {
    const told = claims.get(net)!;
    const claim = told.kind === "signal" && POWER_CLASS.test(kicad) ? power(net, "a power class", "medium") : told;
    claims.set(net, { ...claim, row: rowId("", kicad), kicad, why: `KiCad class ${kicad}; ${claim.why}` });
  }
  return { claims, pairs };
}

/** A claim for a row that stays in KiCad's Default class. */
const plain = (kind: ClassKind, confidence: Claim["confidence"], why: string, row: string = kind): Claim => ({
  kind,
  row,
  kicad: "Default",
  confidence,
  why,
});

const isPowerPin = (node: NetlistNode) => takesSupply(node) || node.type === "power_out";
const libraryOf = (parts: Parts, { ref }: NetlistNode) => parts.get(ref)?.footprint.split(":")[0] ?? "";
const icPin = ({ nodes }: NetlistNet, pattern: RegExp) =>
  nodes.find((node) => isIc(node.ref) && fnMatches(node, pattern));

function asGround(net: NetlistNet, main: NetlistNet | undefined): Claim | null {
  const name = ownName(net.name);
  if (!isGround(net.name))
    return net === main
      ? plain("ground", "medium", `no net is called a ground, and chips have theirs at ${name}`, "gnd")
      : null;
  if (net === main || PLAIN_GROUND.test(name)) return plain("ground", "high", `named ${name}`, "gnd");
  const row = rowId("gnd_", name.replace(/^GND_?|_?GND$/i, "") || name);
  return { ...plain("ground", "high", `named ${name}; a ground of its own`, row), isolated: true };
}

function asSwitchNode(net: NetlistNet, parts: Parts, t: NetTopology): Claim | null {
  const pins = t.on(net.name);
  const pin =
    icPin(net, SWITCH_PIN) ??
    icPin(net, OWN_SWITCH_PIN) ??
    pins.find((each) => isSwitchPin(t, each))?.node ??
    pins.find((each) => isChopper(t, each) || isWindingDriver(t, each))?.node;
  const coil = net.nodes.find(({ ref }) => [isInductor, isTransformer].some((is) => partIs({ parts }, ref, is)));
  if (!pin || !coil) return null;
  const why = `${pinWord(pin)} with ${coil.ref}`;
  return { kind: "switching", row: rowId("sw_", pin.ref), kicad: `SW_${kicadName(pin.ref)}`, confidence: "high", why };
}

/**
 * The other end of the capacitor over which a switch node drives a second coil, as in a converter to a negative voltage:
 * it swings as far.
 */
function asCoupledNode({ name }: NetlistNet, claims: ReadonlyMap<string, Claim>, t: NetTopology): Claim | null {
  const pins = t.on(name);
  const coil = pins.find(({ ref }) => partIs(t, ref, isCoil));
  if (!coil || t.isGround(name)) return null;
  for (const { ref } of pins) {
    const from = partIs(t, ref, isCap) && netsOf(t, ref).find((net) => claims.get(net)?.kind === "switching");
    if (from && from !== name)
      return { ...claims.get(from)!, why: `behind ${ref} of ${ownName(from)}, with ${coil.ref}` };
  }
  return null;
}

/**
 * Whether a transistor switches a coil at a pin, whose current goes on through a diode or another transistor meanwhile.
 * One that guards against a reversed supply may have both behind it, too, but nothing drives its gate.
 */
function isChopper(t: NetTopology, switching: NetPin): boolean {
  const { ref, net } = switching;
  const pins = t.on(net);
  const isSwitched = (pin: NetPin) => {
    if (prefixOf(pin.ref) !== "Q" || !TRANSISTOR_ENDS.test(pin.fn)) return false;
    const gates = pinsOfPart(t, pin.ref).flatMap((own) => (isControl(own) ? own.net : []));
    const behind = gates.flatMap(t.on).flatMap((own) => (partIs(t, own.ref, isRes) ? netsOf(t, own.ref) : []));
    return [...gates, ...behind].some(
      (line) =>
        line !== net &&
        !t.isGround(line) &&
        !isSupply(t, line) &&
        // An e-paper panel drives the transistor beside its socket.
        t.on(line).some((own) => isIc(own.ref) || partIs(t, own.ref, isConnector)),
    );
  };
  const isCatching = ({ ref: other }: NetPin) =>
    prefixOf(other) === "D" && !partIs(t, other, isTvs) && !partIs(t, other, isLed);
  const isCaught = () => pins.some((pin) => pin.ref !== ref && (isCatching(pin) || isSwitched(pin)));
  return (
    isSwitched(switching) &&
    // A transformer's current goes on in its other winding.
    pins.some((pin) => partIs(t, pin.ref, isTransformer) || (partIs(t, pin.ref, isCoil) && isCaught())) &&
    // A steady voltage has one.
    !pins.some((pin) => partIs(t, pin.ref, isCap) && netsOf(t, pin.ref).some(t.isGround))
  );
}

const isWindingDriver = (t: NetTopology, { ref, node }: NetPin): boolean =>
  isDriven(node) && isCalled(t, ref, /\btransformer drivers?\b/i);

function asProbe({ name }: NetlistNet, t: NetTopology): Claim | null {
  const pin = probePin(t, name);
  return pin ? plain("analog", "medium", `a socket’s line to ${pinWord(pin.node)}`) : null;
}

function asRf({ name, nodes }: NetlistNet, parts: Parts, t: NetTopology): Claim | null {
  const pin = nodes.find(isRfPin) ?? t.on(name).find((each) => isRfPort(t, each))?.node;
  const end = nodes.find(({ ref }) => isRfPart(parts.get(ref)));
  // A chip's own pin tells better what it is.
  const isNamed = RF_NAME.test(ownName(name)) && !nodes.some(({ ref }) => isIc(ref));
  if (!pin && !end) return isNamed ? radio("medium", "by its name") : null;
  const why = [pin && pinWord(pin), end && `${end.ref} ${parts.get(end.ref)!.footprint}`].filter(Boolean).join("; ");
  return radio("high", why);
}

const radio = (confidence: Claim["confidence"], why: string): Claim => ({
  kind: "rf",
  row: "rf",
  kicad: "RF_50",
  confidence,
  why,
});

/** A class PWR_RF_3V3 holds a supply. */
const asRfClass = (net: NetlistNet, kicad: string, t: NetTopology): Claim | null =>
  RF_CLASS.test(kicad) && asPower(net, t)?.confidence !== "high" ? plain("rf", "high", "an RF class") : null;

function asCrystal({ nodes }: Pick<NetlistNet, "nodes">, parts: Parts): Claim | null {
  // An oscillator is on a rail too.
  if (nodes.some(isPowerPin)) return null;
  const pin = nodes.find((node) => {
    const library = libraryOf(parts, node);
    if (isCrystal(node.ref) || library === "Crystal") return true;
    return library === "Oscillator" && (node.type === "output" || fnMatches(node, /OUT|CLK/i));
  });
  return pin ? plain("clock", "high", `${pinWord(pin)} (${parts.get(pin.ref)?.value ?? "crystal"})`) : null;
}

/** What a chip drives a crystal by through a resistor or a coil, or an oscillator a chip. */
function asBehindCrystal({ name }: NetlistNet, parts: Parts, t: NetTopology): Claim | null {
  const pins = t.on(name);
  if (!pins.some(({ ref }) => isIc(ref))) return null;
  for (const { ref } of pins) {
    const [other, ...more] = isSeries(t, ref) ? netsOf(t, ref).filter((net) => net !== name) : [];
    const crystal =
      other !== undefined && more.length === 0 && asCrystal({ nodes: t.on(other).map(({ node }) => node) }, parts);
    if (crystal) return { ...crystal, why: `behind ${ref} of ${crystal.why}` };
  }
  return null;
}

/** The pairs, and what is called like one and leads power. */
function claimPairs(nets: readonly NetlistNet[], claims: Map<string, Claim>, t: NetTopology) {
  // The two ends of a load are called like a pair's lines, and an amplifier's two supplies: V+ and V-.
  const isExcluded = (net: NetlistNet) =>
    ["ground", "clock", "switching"].includes(claims.get(net.name)?.kind ?? "") ||
    (net.nodes.some(isPowerPin) && !net.nodes.some((node) => fnMatches(node, USB_PIN))) ||
    t.on(net.name).some(({ ref }) => partIs(t, ref, isReservoir) && netsOf(t, ref).some(t.isGround)) ||
    (asLoad(net, t) ?? asFed(net, t)) !== null;
  const byName = new Map(nets.map((net) => [net.name, net]));
  const found = findPairs(nets, new Set(nets.filter(isExcluded).map(({ name }) => name))).flatMap((pair) => {
    const own = pair.map((net) => byName.get(net)!);
    const known = interfaceOfNets([...own, ...switchedOn(pair[0], t).map((net) => byName.get(net)!)], "diff");
    return known || !UNPAIRED.some((is) => is(pair, t)) ? [{ pair, known }] : [];
  });
  const feeding = found.flatMap(({ pair, known }) => (!known && isFeeding(pair, t) ? [pair] : []));
  const lines = found.filter(({ pair }) => !feeding.includes(pair));
  for (const { pair, known } of lines) {
    const claim = (!known && asMeasured(pair, t)) || pairClaim(pair, known);
    for (const net of pair) if (!claims.has(net)) claims.set(net, claim);
  }
  const pairs = lines.flatMap(({ pair }) => (pair.every((net) => claims.get(net)!.kind !== "analog") ? [pair] : []));
  return { pairs, feeding };
}

/** The lines that a USB switch leads on to D1+ or HSD2+, one for each. */
function switchedOn(line: string, t: NetTopology): string[] {
  const at = t.on(line).find(({ ref, fn }) => isIc(ref) && /^(?:HS)?D\d[+-]$/.test(fn));
  return at ? pinsOfPart(t, at.ref).flatMap(({ fn, net }) => (USB_PIN.test(fn) ? net : [])) : [];
}

/**
 * Whether each line of what is called like a pair goes a way of its own: the wires of a sensor's current loop lead to a
 * supply and to ground, and to no chip together.
 */
function isApart(pair: NetPair, t: NetTopology): boolean {
  // Both of a clock's lines may end at ground.
  const heldAt = (line: string) => {
    const parts = t.on(line).map(({ ref }) => t.parts.get(ref)!);
    const holding = parts.filter((part) => isRes(part) || isInductor(part) || isFuse(part));
    const nets = holding.flatMap(({ ref }) => netsOf(t, ref)).filter((net) => t.isGround(net) || t.rails.has(net));
    return sortedNames(nets).join();
  };
  const chipsOn = (line: string) =>
    [line, ...t.on(line).flatMap(({ ref }) => (isSeries(t, ref) ? netsOf(t, ref) : []))]
      .flatMap(t.on)
      .flatMap(({ ref }) => (isIc(ref) && !isTvs(t.parts.get(ref)!) ? ref : []));
  const [p, n] = pair;
  const chips = chipsOn(n);
  return heldAt(p) !== heldAt(n) && !chipsOn(p).some((chip) => chips.includes(chip));
}

/** Whether two lines are the ends of a charge pump's capacitor, and lead nowhere else. */
function isPumped(pair: NetPair, t: NetTopology): boolean {
  const [one, other] = pair.map((line) => sortedNames(t.on(line).map(({ ref }) => ref)));
  return one!.length === 2 && one!.join() === other!.join() && one!.some((ref) => partIs(t, ref, isCap));
}

/** Whether a chip takes each line for itself, as a driver does at T1IN and T2IN, though one may be the other's opposite. */
function isTwofold([p, n]: NetPair, t: NetTopology): boolean {
  const isInput = ({ fn, node }: NetPin) =>
    pinType(node) === "input" || (pinType(node) === "unspecified" && /IN\d*$/i.test(fn));
  const inputs = (line: string) => t.on(line).filter((pin) => isIc(pin.ref) && isInput(pin));
  const channel = ({ ref, fn }: NetPin) => `${ref} ${fn.replace(/\d+/, "#")}`;
  return inputs(p).some((one) =>
    inputs(n).some((other) => one.fn !== other.fn && /\d/.test(one.fn) && channel(one) === channel(other)),
  );
}

/** Whether two lines light what lies between them: a digital input's IN+ and IN- lead to an optocoupler. */
function isLighting(pair: NetPair, t: NetTopology): boolean {
  const isLit = ({ ref, node }: NetPin) =>
    partIs(t, ref, isLed) || (pinType(node) === "passive" && partIs(t, ref, isIsolator));
  const [one, other] = pair.map((line) =>
    [line, ...t.on(line).flatMap(({ ref }) => (isSeries(t, ref) ? netsOf(t, ref) : []))].flatMap(t.on).filter(isLit),
  );
  return one!.some(({ ref, pin }) => other!.some((end) => end.ref === ref && end.pin !== pin));
}

/** What lines are that are only called like a pair. */
const UNPAIRED = [isApart, isPumped, isTwofold, isLighting];

const BRIDGE = /\bDiode_Bridge:|:D_Bridge/;

/** Whether two lines lead power, as BAT+ and BAT- do: one of them is fused, rectified or switched, or goes over a shunt. */
const isFeeding = (pair: NetPair, t: NetTopology): boolean =>
  pair.some((line) => {
    const pins = t.on(line);
    // A resettable fuse may guard a bus, too.
    const isHeard = (net: string) =>
      !isSupply(t, net) && t.on(net).some(({ ref }) => isIc(ref) && !partIs(t, ref, isTvs));
    const has = (...kinds: ((part: Told) => boolean)[]) =>
      pins.some(({ ref }) => kinds.some((is) => partIs(t, ref, is)));
    const isRectifier = (part: Told) =>
      prefixOf(part.ref) === "D" &&
      (pinsOfPart(t, part.ref).length === 2 || BRIDGE.test(libraryText(part))) &&
      !isTvs(part) &&
      !isLed(part);
    // A bus's choke leads to its transceiver, a supply's to what it feeds.
    const isFilter = ({ ref }: NetPin) =>
      (partIs(t, ref, isFerrite) || (partIs(t, ref, isInductor) && unique(netsOf(t, ref)).length > 2)) &&
      netsOf(t, ref).some((net) => t.isGround(net) || isSupply(t, net));
    return (
      has(isBattery, isRelay, isRectifier) ||
      pins.some(isFilter) ||
      pins.some(({ ref }) => partIs(t, ref, isFuse) && !netsOf(t, ref).some(isHeard)) ||
      pins.some((pin) => prefixOf(pin.ref) === "Q" && !isControl(pin)) ||
      (has(isShunt) && has(isConnector, isInductor))
    );
  });

const pairWord = ([p, n]: NetPair) => `pair ${ownName(p)} / ${ownName(n)}`;

function pairClaim(pair: NetPair, known: InterfaceRow | undefined): Claim {
  const row = known?.id === "usb2" ? "usb" : (known?.id ?? "diff");
  const why = known ? `${pairWord(pair)} (${known.name})` : pairWord(pair);
  return { kind: "diff", row, kicad: row.toUpperCase(), confidence: known ? "high" : "medium", why };
}

/** Where a chip measures a shunt: SRP, CSN, ISENSE+. */
const CURRENT_PIN = /^(?:SR|CS|I?SNS|I?SENS?E?)_?[PN+-]\d?$/i;
const SOUND = /(?:^|_)(?:MIC|SPK|SPEAKER|HP|HEADPHONE|LINE_?(?:IN|OUT)|[LR]_?(?:IN|OUT)|AUDIO)(?![A-Z])/i;

/**
 * A pair that leads to an analog input, be it through resistors, is slow, as a load cell's is, and asks for no
 * impedance.
 */
function asMeasured(pair: NetPair, t: NetTopology): Claim | null {
  if (pair.some((line) => SOUND.test(ownName(line)) || t.on(line).some(({ ref }) => partIs(t, ref, isSounder))))
    return plain("analog", "medium", `${pairWord(pair)}, a sound’s`);
  const behind = pair.flatMap(t.on).flatMap(({ ref }) => (isSeries(t, ref) ? netsOf(t, ref) : []));
  const coupled = pair.flatMap(t.on).flatMap(({ ref }) => (partIs(t, ref, isCap) ? netsOf(t, ref) : []));
  const isAmplifier = ({ ref }: NetPin) =>
    t.parts.get(ref)!.lib?.startsWith("Amplifier_") || pinsOfPart(t, ref).some((own) => isLoadDriver(t, own));
  const input =
    [...pair, ...behind]
      .flatMap(t.on)
      // A motor's driver has Hall sensors there.
      .find((pin) => isMeasuring(t, pin) || isAmplifier(pin) || isMotorChip(t, pin.ref)) ??
    coupled.flatMap((net) => (t.isGround(net) || t.rails.has(net) ? [] : t.on(net))).find(isAmplifier);
  return input ? plain("analog", "medium", `${pairWord(pair)} at ${pinWord(input.node)}`) : null;
}

/** A converter's own, such as a charger's SRP, is beside its coil. */
const isOwnSense = (t: NetTopology, { ref }: NetPin): boolean => pinsOfPart(t, ref).some((own) => isSwitchPin(t, own));

/** Whether a chip takes the difference to another pin at one, which a line receiver does, too. */
const isMeasuring = (t: NetTopology, { ref, fn, node }: NetPin): boolean =>
  isIc(ref) &&
  !partIs(t, ref, isLoad) &&
  !fnMatches(node, PORT) &&
  (fnMatches(node, DIFFERENCE_PIN) || (fnMatches(node, CURRENT_PIN) && hasOtherHalf(t, ref, fn))) &&
  !t.parts.get(ref)!.lib?.startsWith("Interface");

/** A chip select may be called CSN, too. */
const hasOtherHalf = (t: NetTopology, ref: string, fn: string): boolean =>
  pinsOfPart(t, ref).some((own) => own.fn === otherHalf(fn));

const isSeries = (t: NetTopology, ref: string) =>
  (partIs(t, ref, isRes) || partIs(t, ref, isInductor)) &&
  !netsOf(t, ref).some((net) => t.isGround(net) || t.rails.has(net));

function power(net: string, why: string, confidence: Claim["confidence"] = "high"): Claim {
  const key = ownName(net).replace(/^Net-\((.*)\)$/, "$1");
  return { kind: "power", row: rowId("pwr_", key), kicad: `PWR_${kicadName(key)}`, confidence, why };
}

/** What a chip takes levels at is a signal. Of what else nothing tells, that is only assumed. */
function asSignal({ nodes }: NetlistNet): Claim {
  const pin = nodes.find((node) => isIc(node.ref) && ["input", "bidirectional"].includes(pinType(node)));
  return pin ? plain("signal", "high", pinWord(pin)) : plain("signal", "medium", "nothing tells of another kind");
}

/**
 * Among the signals, what carries the mains would keep no farther from other copper than they do, and a ground there
 * would give its clearance to all of them.
 */
function asMains(net: string, claim: Claim, isLine: boolean): Claim | null {
  const { kind, row } = claim;
  if (kind === "ground") {
    const own = rowId("gnd_", ownName(net));
    return { ...claim, row: own, kicad: kicadName(own), isolated: true };
  }
  if (kind !== "signal" && kind !== "analog" && row !== CONTACTS) return null;
  if (isLine) return power(net, "", "low");
  return { kind: "high-voltage", row: "mains", kicad: "MAINS", confidence: "low", why: "" };
}

const isLoadDriver = (t: NetTopology, { ref, node }: NetPin): boolean =>
  isLoadPin(node) && (isMotorChip(t, ref) || LOAD_PART.test(t.parts.get(ref)!.value) || isCalled(t, ref, LOAD_CHIP));

/** By its library, or by its motor's supply. */
const isMotorChip = (t: NetTopology, ref: string): boolean =>
  LOAD_DRIVER.test(t.parts.get(ref)!.lib ?? "") ||
  (isIc(ref) && pinsOfPart(t, ref).some((own) => fnMatches(own.node, LOAD_SUPPLY)));

const isLoadSwitch = (t: NetTopology, { ref, fn, node }: NetPin): boolean =>
  (isLoadPin(node) || DRAIN_PIN.test(fn)) && isCalled(t, ref, LOAD_SWITCH);

function isCalled(t: NetTopology, ref: string, chip: RegExp): boolean {
  const { Description: text = "" } = t.parts.get(ref)!.fields;
  return isIc(ref) && chip.test(text) && !NO_LOAD_CHIP.test(text);
}

/**
 * What a motor's, a speaker's or a relay's driver feeds through a connector, over the coil, the bead or the large
 * capacitor of its filter, too.
 */
function asLoad({ name }: NetlistNet, t: NetTopology, drives = isLoadDriver): Claim | null {
  const way = new Set([name]);
  // A set that grows while it is walked gives what was added, too.
  for (const net of way)
    for (const { ref } of t.on(net))
      if (partIs(t, ref, isInductor) || partIs(t, ref, isReservoir))
        for (const next of netsOf(t, ref)) if (!t.isGround(next) && !t.rails.has(next)) way.add(next);
  const pins = [...way].flatMap(t.on);
  const driver = pins.find((pin) => drives(t, pin));
  // A motor's M1 reads like a module's.
  const isOwnLoad = ({ ref }: NetPin) => partIs(t, ref, isLoad);
  const terminal = pins.find((pin) => isTerminal(pin.ref) || isOwnLoad(pin));
  if (!driver || !terminal || pins.some((pin) => isIc(pin.ref) && pin.ref !== driver.ref && !isOwnLoad(pin)))
    return null;
  return load(driver.ref, `${pinWord(driver.node)} drives what is at ${terminal.ref}; confirm its current`);
}

function asLowSide({ name }: NetlistNet, t: NetTopology): Claim | null {
  const low = t.lowSides.get(name);
  const fed = t.on(name).find(({ ref, node }) => ref !== low?.ref && isIc(ref) && takesSupply(node));
  return low && fed
    ? load(low.ref, `${low.ref} switches what ${fed.ref} takes, at ${pinWord(fed.node)}; confirm its current`)
    : null;
}

const load = (driver: string, why: string): Claim => ({
  kind: "high-current",
  row: rowId("load_", driver),
  kicad: `LOAD_${kicadName(driver)}`,
  confidence: "low",
  why,
});

/**
 * What a converter or a chopper feeds and no other chip is on: behind its coil, or from the shunt that it measures
 * the current by to a terminal.
 */
function asFed({ name }: NetlistNet, t: NetTopology): Claim | null {
  const pins = t.on(name);
  const chips = unique(pins.flatMap(({ ref }) => (isIc(ref) ? ref : [])));
  if (chips.length > 1) return null;
  const sensor = pins.find(({ fn }) => MEASURED_CURRENT.test(fn));
  if (sensor) return load(sensor.ref, `${pinWord(sensor.node)} measures its current; confirm it`);
  const held = heldBy(pins, t);
  if (held) return held;
  for (const { ref } of pins) {
    const isLeading = partIs(t, ref, isCoil);
    // Most parts are neither, and the rails behind them have thousands of pins.
    if (!isLeading && !partIs(t, ref, isShunt)) continue;
    const others = netsOf(t, ref).filter((net) => net !== name && !t.isGround(net));
    if (isLeading) {
      const by = others.flatMap(t.on).find((pin) => isSwitchPin(t, pin) || isChopper(t, pin));
      if (by && chips.every((chip) => chip === by.ref))
        return load(by.ref, `${ref} leads the current of ${pinWord(by.node)} there; confirm it`);
      continue;
    }
    const isAtTerminal = pins.some((pin) => isTerminal(pin.ref));
    const [chip] = chips;
    if (chip && isAtTerminal && others.length > 0) return load(chip, `${ref} measures its current; confirm it`);
  }
  return null;
}

/**
 * What a regulator holds at one current, by a few ohms from its output to the pin that it regulates by, or from there to
 * ground, as an LED's driver does.
 */
function heldBy(pins: readonly NetPin[], t: NetTopology): Claim | null {
  const by = pins.find(({ ref, fn }) => isIc(ref) && FEEDBACK.test(fn));
  // A divider is there otherwise.
  const isLoaded = pins.some((pin) => pin !== by && passiveOf(t.parts.get(pin.ref)!) === null);
  if (!by || !isLoaded) return null;
  const isOutput = (net: string) => t.on(net).some(({ ref, node }) => ref === by.ref && pinType(node) === "power_out");
  const set = pins.find(
    ({ ref }) =>
      partIs(t, ref, isRes) &&
      !partIs(t, ref, isHighOhmic) &&
      netsOf(t, ref).some((net) => t.isGround(net) || isOutput(net)),
  );
  return set ? load(by.ref, `${by.ref} holds its current by ${set.ref}; confirm it`) : null;
}

/** The nets between the LEDs of a string: what a driver leads to its end flows through them all. */
function lamps(claims: ReadonlyMap<string, Claim>, t: NetTopology): Map<string, Claim> {
  const found = new Map<string, Claim>();
  const isBetween = (net: string) =>
    claims.get(net)!.kind === "signal" && t.on(net).every(({ ref }) => partIs(t, ref, isLed));
  const fed = new Set([...claims].flatMap(([net, { kind }]) => (kind === "high-current" ? net : [])));
  // A set that grows while it is walked gives what was added, too.
  for (const from of fed)
    for (const { ref } of t.on(from)) {
      if (!partIs(t, ref, isLed)) continue;
      for (const net of netsOf(t, ref).filter((net) => !fed.has(net) && isBetween(net))) {
        found.set(net, {
          ...(found.get(from) ?? claims.get(from)!),
          why: `the current of ${from} flows through ${ref}`,
        });
        fed.add(net);
      }
    }
  return found;
}

function asPower(net: NetlistNet, t: NetTopology): Claim | null {
  const { name, nodes, supply } = net;
  const source = nodes.find(({ type }) => type === "power_out");
  if (source) return power(name, `${pinWord(source)} power out`);
  const loads = nodes.filter(takesSupply);
  if (loads.length > 0)
    return power(
      name,
      `supply pins ${loads.slice(0, 3).map(pinWord).join(", ")}${loads.length > 3 ? ` +${loads.length - 3}` : ""}`,
    );
  const named = nodes.find(
    (node) => (SUPPLY_PIN.test(pinFn(node)) && !isReadOnly(t, name, node)) || isUntypedOutput(t, node),
  );
  if (named) return power(name, `${pinWord(named)} (a supply pin by its name)`);
  const own = ownName(name);
  if (isUnnamed(name) || namesNoSupply(own)) return null;
  if (supply && MAINS.test(own))
    return power(name, "drawn with a power symbol; confirm its voltage and current", "low");
  if (supply && !EARTH.test(own)) return power(name, "drawn with a power symbol", "medium");
  if (!RAIL_NAME.test(own) || isPowerInName(own, nodes) || isDivided(net, t)) return null;
  return power(name, `named like a rail (${own}); confirm from the datasheets`, "low");
}

/** Whether a chip that is supplied elsewhere only reads a voltage at an input called VIN or VBUS. */
const isReadOnly = (t: NetTopology, net: string, node: NetlistNode): boolean =>
  pinType(node) === "input" &&
  pinsOfPart(t, node.ref).some((own) => own.net !== net && !t.isGround(own.net) && takesSupply(own.node));

/** Whether a regulator or a load switch gives its supply at a pin whose type EasyEDA's symbol doesn't tell: VOUT beside VIN. */
const isUntypedOutput = (t: NetTopology, node: NetlistNode): boolean =>
  isIc(node.ref) &&
  pinType(node) === "unspecified" &&
  /^P?VO(?:UT)?\d*$/i.test(pinFn(node)) &&
  pinsOfPart(t, node.ref).some(({ fn }) => /^P?VIN?\d*$/i.test(fn));

function asClock({ name, nodes }: NetlistNet): Claim | null {
  const own = ownName(name);
  if (SLOW_CLOCK.test(own)) return null;
  const pin = nodes.find(
    (node) => (fnMatches(node, CLOCK_NAME) && !fnMatches(node, ANALOG_PIN)) || /^J?TCK$/i.test(pinFn(node)),
  );
  if (!pin && (isUnnamed(name) || !(CLOCK_NAME.test(own) || /^J?TCK$/i.test(own)))) return null;
  const why = pin ? pinWord(pin) : own;
  const isDebug = DEBUG_CLOCK.test(own) || nodes.some((node) => fnMatches(node, DEBUG_CLOCK));
  return isDebug ? plain("clock", "medium", `${why} (debug clock)`, "clock_debug") : plain("clock", "medium", why);
}

function asAnalog(net: NetlistNet, t: NetTopology): Claim | null {
  // A motor's driver has its levels at AIN1 and AIN2.
  const isLevel = ({ ref, node }: NetPin) =>
    fnMatches(node, /^AIN\d$/i) && pinsOfPart(t, ref).some((own) => isLoadDriver(t, own));
  const pin = t.on(net.name).some(isLevel) ? undefined : icPin(net, ANALOG_PIN);
  // A port can read a voltage but need not: P0.31/AIN7, PA3/ADC3.
  if (pin && (!fnMatches(pin, PORT) || hasVoltage(net, pin.ref, t))) return plain("analog", "medium", pinWord(pin));
  const input = t.on(net.name).find((own) => isMeasuring(t, own) && !isLevel(own) && !isOwnSense(t, own));
  if (input && !t.rails.has(net.name)) return plain("analog", "medium", pinWord(input.node));
  const own = ownName(net.name);
  if (isUnnamed(own)) return null;
  if (isDivided(net, t) && RAIL_NAME.test(own)) return plain("analog", "medium", `${own}, divided by resistors`);
  return ANALOG_NAME.test(own) ? plain("analog", "medium", `named ${own}`) : null;
}

/** Pull-ups to what a chip feeds divide nothing. */
const isDivided = ({ name, nodes }: NetlistNet, t: NetTopology): boolean =>
  isTap(nodes) && t.on(name).some(({ ref }) => partIs(t, ref, isRes) && netsOf(t, ref).some(t.isGround));

/** Whether there is a voltage to read for a chip's port: a sensor's, an amplifier's or that of a divider. */
function hasVoltage({ name }: NetlistNet, chip: string, t: NetTopology): boolean {
  const others = t.on(name).filter(({ ref }) => ref !== chip);
  const chips = others.filter(({ ref }) => isIc(ref));
  if (chips.length > 0) return chips.some(({ fn, node }) => node.type === "output" && ANALOG_OUTPUT.test(fn));
  const parts = others.map(({ ref }) => t.parts.get(ref)!);
  if (others.some(isControl) || parts.some((part) => isSwitch(part) || isLed(part))) return false;
  // A header has a ground pin, too.
  const isGrounded = (part: NetlistPart) => (isRes(part) || isCap(part)) && netsOf(t, part.ref).some(t.isGround);
  return parts.some(isVariable) || (parts.length > 1 && parts.some(isGrounded));
}

const CONTACTS = "relay";

/** What a relay switches may be the mains, or a few milliamperes. */
function asContact({ name }: NetlistNet, t: NetTopology): Claim | null {
  const pins = t.on(name);
  const contact = pins.find(({ ref }) => isRelay(t.parts.get(ref)!));
  // A coil has what drives it and its diode on it.
  if (!contact || pins.some(({ ref }) => isIc(ref) || ["Q", "D"].includes(prefixOf(ref)))) return null;
  const why = `${pinWord(contact.node)}, a relay’s contact; confirm its voltage and current`;
  return { kind: "high-current", row: CONTACTS, kicad: "RELAY", confidence: "low", why };
}
