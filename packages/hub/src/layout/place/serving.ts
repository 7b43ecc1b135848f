// Places what serves a chip, in the order in which the room at its pins is worth most.

import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { PlaceInOp } from "../../design/pcbops/types.js";
import type { BoardBlock } from "../blocks.js";
import { isCrystal } from "../classify/names.js";
import { OUTWARDS } from "../floorplan/boxes.js";
import { WIDE } from "../regions.js";
import { freewheelPin, type Hanging, isUnhurried, leadsOf } from "../roles/hanging.js";
import { isMatching, matchParts } from "../roles/match.js";
import { isBalun, isCap, isChip, isCoil, isInductor, isRes, type Told } from "../roles/parts.js";
import { isOwnSwitch, isSupply, isSwitchPin, netsOf, partIs, pinsOfPart } from "../roles/topology.js";
import {
  farads,
  measuringLines,
  type NetPin,
  type NetTopology,
  type PassiveRole,
  type PinRef,
  shuntsAt,
} from "../roles.js";
import { rule } from "../rules.js";
import { type Compass, isFine, sideOfPad, turn } from "../slots.js";
import { AIR, drivingPin, partnerOf, placePart, pumpedPin } from "./atpin.js";
import { headerLines } from "./headers.js";
import type { Progress } from "./progress.js";
import { linesHere, pullsFor } from "./pulls.js";
import { areaOfPart } from "./trial.js";

const LATER = ["esd", "series", "filter", "pull", "led"] as const;
/**
 * How hard the rest of its line pulls a pull-up against its chip's 1: it may stand anywhere
 * between, but rather near the chip.
 */
const ALONG = 0.9;

/** In which order plans differ. */
export interface Turns {
  /** Whether headers come before what is in no hurry, or last. */
  headersFirst?: boolean;
  /** Whether the supply that a chip makes for its transmitter comes after the others. */
  ownLast?: boolean;
}

/** The parts that serve a pin, those first whose distance matters most. */
export function placeServing(
  progress: Progress,
  { refs }: BoardBlock,
  { headersFirst = false, ownLast = false }: Turns,
): void {
  const { t, roles, decoupling } = progress.shared;
  const own = new Set(refs);
  const those = (is: (part: Told) => boolean) => sortedNames(refs).filter((ref) => partIs(t, ref, is));
  const serving = (...wanted: PassiveRole["role"][]) =>
    roles.filter(({ ref, role }) => own.has(ref) && wanted.includes(role)).sort((a, b) => naturalOrder(a.ref, b.ref));
  const place = (parts: readonly PassiveRole[]) => {
    for (const { ref, anchor } of parts) placePart(progress, ref, anchor);
  };
  const atAnchors = (role: PassiveRole["role"]) => place(serving(role));
  const atIcPin = (ref: string, fits: (pin: NetPin) => boolean) => {
    const pin = pinsOfPart(t, ref)
      .flatMap(({ net }) => t.on(net))
      .find((other) => other.ref !== ref && partIs(t, other.ref, isChip) && fits(other));
    if (pin) placePart(progress, ref, pin);
  };
  // a diode's value, 1N5819, reads like a capacitor's
  const capacity = (ref: string) => (partIs(t, ref, isCap) && farads(t.parts.get(ref)?.value ?? "")) || 1;
  /** A capacitor that is larger than its IC would take the room beside several pins, so the small parts go first. */
  const large: [ref: string, anchor: PinRef][] = [];
  const placeCapacitor = (ref: string, anchor: PinRef | null) => {
    if (anchor && partIs(t, ref, isCap) && isLarger(progress, ref, anchor.ref)) large.push([ref, anchor]);
    else placePart(progress, ref, anchor);
  };

  for (const ref of those(isCoil)) atIcPin(ref, (pin) => isSwitchPin(t, pin));
  for (const { ref, anchor } of serving("hot-loop").sort((a, b) => capacity(a.ref) - capacity(b.ref)))
    placeCapacitor(ref, anchor);
  atAnchors("bootstrap");
  // What only measures a shunt has it right there. One that also switches the current needs its capacitors first.
  const switches = (chip: string) => pinsOfPart(t, chip).some((pin) => isSwitchPin(t, pin));
  const isMonitored = ({ ref, anchor }: PassiveRole) =>
    anchor !== null &&
    shuntsAt(progress.shared, anchor.ref).includes(ref) &&
    !netsOf(t, ref).some(t.isGround) &&
    !switches(anchor.ref);
  place(serving("series").filter(isMonitored));
  for (const chip of sortedNames(refs).filter(isIc)) placeMeasured(progress, chip);
  // An RF line's match stands in the line's way, before what serves the pins beside it.
  const inMatch = (role: PassiveRole["role"]) =>
    [...matchParts(t).keys()].flatMap((ref) => serving(role).find((each) => each.ref === ref) ?? []);
  const isAtChip = ({ anchor }: PassiveRole) => anchor !== null && isIc(anchor.ref);
  place([...inMatch("series"), ...inMatch("filter").filter(isAtChip)]);
  const placeBalun = (ref: string) => {
    const pin = balancedPin(progress, ref);
    if (pin) placePart(progress, ref, pin);
  };
  // A coil that feeds the line from a supply of its chip hangs on it there, before that
  // supply's capacitors take the place; a balun that the line leads to stands in its way.
  const ownLines = (ref: string) => netsOf(t, ref).filter((net) => !t.isGround(net));
  const match = those(isMatching);
  const pair = pairBehind(progress, match);
  const isRadio = (net: string) => progress.isFeed(net) || pair.has(net);
  const balunsOn = (net: string) => those(isBalun).filter((ref) => netsOf(t, ref).includes(net));
  for (const { ref, anchor } of serving("series").filter((each) => partIs(t, each.ref, isCoil))) {
    const baluns = ownLines(ref).flatMap(balunsOn);
    for (const balun of baluns) placeBalun(balun);
    if (baluns.length > 0 || ownLines(ref).some(isRadio)) placePart(progress, ref, anchor);
  }
  // It goes on from there, to its switch, before other parts shut it in.
  for (const ref of match) if (netsOf(t, ref).every(isRadio)) placePart(progress, ref);
  for (const ref of match) if (netsOf(t, ref).some((net) => pair.has(net))) placePart(progress, ref);
  // A crystal's lines must be short and go past nothing. What stands in them comes before it.
  const isLine = ({ net }: NetPin) => !t.isGround(net) && !isSupply(t, net);
  const isClock = (pin: NetPin) => isLine(pin) && t.on(pin.net).some(({ ref }) => isCrystal(ref));
  for (const ref of those((part) => isCoil(part) || isRes(part)))
    if (pinsOfPart(t, ref).some(isClock)) atIcPin(ref, (pin) => isLine(pin) && !isClock(pin));
  // A crystal's case is on ground and an oscillator is on a rail, as every IC is.
  for (const ref of sortedNames(refs).filter(isCrystal)) atIcPin(ref, isLine);
  const supplied = decoupling
    .filter(({ pin }) => own.has(pin.ref))
    .map(({ pin, net, caps }) => ({ pin, net, caps: sortedNames(caps).sort((a, b) => capacity(a) - capacity(b)) }));
  const turn = ({ net }: { net: string }) => Number(leadsOn(t, net) === ownLast);
  supplied.sort((a, b) => turn(a) - turn(b));
  for (const [i, { pin, net, caps }] of supplied.entries()) {
    const sharer = supplied.slice(0, i).find((each) => each.caps[0] === caps[0]);
    const [larger] =
      sharer && isFar(progress, pin, sharer.pin)
        ? serving("bulk").filter((each) => each.net === net && each.anchor?.ref === pin.ref && progress.waits(each.ref))
        : [];
    const first = larger?.ref ?? caps[0];
    if (first) placeCapacitor(first, pin);
  }
  for (const ref of sortedNames(refs)) {
    const pin = pumpedPin(t, ref);
    if (pin) placePart(progress, ref, pin);
  }
  place(inMatch("filter"));
  // A balun that a switch parts from its antenna leaves the supply pins their capacitors, but comes before the rest.
  those(isBalun).forEach(placeBalun);
  // A pin with nothing but capacitors is the output of its chip's own regulator: a crystal's can stand farther off.
  const isOwn = ({ net, anchor }: PassiveRole) =>
    net !== null &&
    t.on(net).every(({ ref }) => ref === anchor?.ref || partIs(t, ref, isCap) || partIs(t, ref, isCoil));
  place(serving("filter").filter(isOwn));
  for (const { ref, anchor } of serving("series").filter((each) => partIs(t, each.ref, isCoil)))
    placePart(progress, ref, behindCapacitor(progress, ref, anchor) ?? anchor);
  // What smooths a chip's own supply stands at the coil that this comes through.
  place(serving("decoupling").filter(({ anchor }) => anchor !== null && partIs(t, anchor.ref, isCoil)));
  atAnchors("crystal-load");
  for (const { ref, anchor } of serving("feedback"))
    if (anchor) placePart(progress, ref, anchor, quietSide(progress, anchor));
  // What filters a pin's own supply goes behind its capacitor, before other parts take that place.
  const isFiltered = (net: string) => t.on(net).length <= WIDE && supplied.some((each) => each.net === net);
  for (const ref of those(isInductor))
    if (pinsOfPart(t, ref).some(({ net }) => isFiltered(net)))
      placePart(progress, ref, behindCapacitor(progress, ref, roles.find((each) => each.ref === ref)?.anchor ?? null));
  for (const [ref, anchor] of large.splice(0)) placePart(progress, ref, anchor);
  // A pin's further capacitors can stand back.
  for (const { pin, caps } of supplied) for (const ref of caps) placeCapacitor(ref, pin);
  place(serving("filter").filter((each) => isAtChip(each) && !isUnhurried(t, each)));
  // What a chip drives and reads back belongs at these pins, before its larger capacitors.
  for (const ref of sortedNames(refs)) {
    const pin = drivingPin(t, ref);
    if (pin) placePart(progress, ref, pin, ownSide(progress, pin));
  }
  for (const { ref, anchor, beside, net } of serving("decoupling", "bulk")) {
    const pin =
      anchor ??
      t.on(net ?? "").find((p) => p.ref === beside && own.has(p.ref)) ??
      t.supplyPins.find((p) => own.has(p.ref) && t.pinsOf.get(p.ref)?.get(p.pin)?.net === net);
    if (pin) placeCapacitor(ref, pin);
  }
  // A supply's way, with what clamps it, comes before what only holds a level beside it.
  for (const ref of progress.way.inTurn(refs)) placePart(progress, ref);
  for (const ref of sortedNames(refs)) {
    const pin = freewheelPin(t, ref);
    if (pin) placePart(progress, ref, pin);
  }
  for (const header of headersFirst ? refs.filter(isIc).flatMap((ref) => headersOf(progress, ref)) : [])
    progress.add({
      op: "place_in",
      ref: header,
      pulls: linesHere(progress, header),
      ...offChips(progress),
      offLines: true,
    });
  for (const role of LATER)
    for (const each of serving(role)) {
      const half = otherHalf(progress, each);
      // One that serves nothing here follows the parts whose line it measures.
      if (!half && !each.anchor && role === "pull") continue;
      if (half || !isUnhurried(t, each) || !placeOff(progress, each))
        placePart(progress, each.ref, half ?? each.anchor);
    }
  for (const [ref, anchor] of large) placePart(progress, ref, anchor);
}

/** Places the shunts that a chip measures by resistors in its lines: close to those pins, else where their current goes. */
function placeMeasured(progress: Progress, chip: string): void {
  const pins = pinsOfPart(progress.shared.t, chip);
  const lines = [...measuringLines(progress.shared, chip)].filter(([line, end]) => line !== end.net);
  for (const ref of unique(lines.map(([, end]) => end.ref))) {
    if (!progress.waits(ref)) continue;
    const others = pullsFor(progress, ref);
    const w = 1 + sum(others.map((pull) => pull.w));
    const ends = lines.flatMap(([line, end]) => (end.ref === ref ? { line, pin: end.pin } : []));
    const own = ends.map(({ line, pin }) => ({ pin, to: `${chip}.${pins.find(({ net }) => net === line)!.pin}`, w }));
    progress.add({ op: "place_in", ref, gap: AIR, pulls: [...others, ...own] });
  }
}

/**
 * For what filters a chip's supply, the pin of that supply's capacitor there: the current passes that on its way, and
 * the chip's next pins keep their ways out.
 */
function behindCapacitor({ shared: { t, decoupling }, done }: Progress, ref: string, served: PinRef | null) {
  const net = served && t.pinsOf.get(served.ref)?.get(served.pin)?.net;
  if (!net || !netsOf(t, ref).every((each) => isSupply(t, each))) return;
  const caps = decoupling.flatMap((each) => (each.net === net && each.pin.ref === served.ref ? each.caps : []));
  return t.on(net).findLast((pin) => caps.includes(pin.ref) && done.has(pin.ref));
}

/** Whether a chip makes a supply for itself that a coil leads on, as to its transmitter's line. */
export const leadsOn = (t: NetTopology, net: string): boolean =>
  t.ownRails.has(net) &&
  t.on(net).some(({ ref }) => partIs(t, ref, isCoil) && !netsOf(t, ref).some((other) => isOwnSwitch(t, other)));

/** The lines of the pair by which a chip takes in what comes from an antenna, behind the parts of its match. */
function pairBehind(progress: Progress, match: readonly string[]): ReadonlySet<string> {
  const { t } = progress.shared;
  const linesAt = new Map(match.map((ref) => [ref, netsOf(t, ref)]));
  const met = new Set([...linesAt.values()].flat().filter((net) => progress.isFeed(net)));
  // Lines that are met on the way are walked too.
  for (const line of met)
    for (const lines of linesAt.values())
      if (lines.includes(line)) for (const net of lines) if (progress.kindOf(net) === "diff") met.add(net);
  return new Set([...met].filter((net) => !progress.isFeed(net)));
}

/** What hangs on a chip by one signal stands together, and leaves the chip's pins their ways out. */
export function placeHanging(progress: Progress, { at, refs }: Hanging): void {
  const { t } = progress.shared;
  // Of equal ones, that at the chip's line: the next would else stand between it and the chip.
  const isFirst = (ref: string) => Number(leadsOf(t, ref).includes(at.net));
  const key = greatest(
    refs.toSorted((a, b) => isFirst(b) - isFirst(a)),
    (ref) => areaOfPart(progress.board, ref),
  );
  if (key !== undefined && progress.canAnchor(at) && refs.every((ref) => progress.waits(ref))) {
    const lines = leadsOf(t, key);
    const line = lines.includes(at.net) ? at.net : lines[0];
    const { pin } = pinsOfPart(t, key).find(({ net }) => net === line)!;
    progress.add({
      op: "place_in",
      ref: key,
      gap: AIR,
      pulls: [{ pin, to: `${at.ref}.${at.pin}`, w: 1 }],
      ...offChips(progress),
      offLines: true,
    });
  }
  // The others follow from those that have their places. Resistors leave pins at a fine pitch their ways out as well.
  const chip = progress.footprints.get(at.ref);
  const isAside = (ref: string) => chip !== undefined && isFine(chip) && partIs(t, ref, isRes);
  const met = refs.filter((ref) => !progress.waits(ref));
  for (const ref of met)
    for (const next of refs) {
      const pin = pinsOfPart(t, ref).find(({ net }) => leadsOf(t, next).includes(net));
      if (!pin || !progress.waits(next)) continue;
      const own = isAside(next) && progress.canAnchor(pin) && pinsOfPart(t, next).find(({ net }) => net === pin.net);
      if (own) {
        const pulls = [{ pin: own.pin, to: `${pin.ref}.${pin.pin}`, w: 1 }];
        progress.add({ op: "place_in", ref: next, pulls, offLines: true });
      } else placePart(progress, next, pin);
      met.push(next);
    }
  for (const ref of refs) placePart(progress, ref);
}

/**
 * Places a part a way off its pin where that is one of many at a fine pitch, which need their
 * ways out; tells whether it is.
 */
function placeOff(progress: Progress, { ref, role, anchor: served }: PassiveRole): boolean {
  // A button's capacitor serves no pin of its own.
  const anchor = served ?? partnerOf(progress, ref, false);
  const chip = anchor && isIc(anchor.ref) && progress.footprints.get(anchor.ref);
  if (!chip || !isFine(chip) || !progress.waits(ref)) return false;
  placePart(progress, anchor.ref);
  const { t } = progress.shared;
  const net = t.pinsOf.get(anchor.ref)?.get(anchor.pin)?.net;
  const own = pinsOfPart(t, ref).find((pin) => pin.net === net);
  if (!own || !progress.canAnchor(anchor)) return false;
  const pulls: PlaceInOp["pulls"] = [{ pin: own.pin, to: `${anchor.ref}.${anchor.pin}`, w: 1 }];
  // A pull does as well anywhere along its line.
  const ends = role === "pull" ? otherEnds(progress, own.net, [ref, anchor.ref]) : [];
  for (const to of ends) pulls.push({ pin: own.pin, to, w: ALONG / ends.length });
  progress.add({ op: "place_in", ref, gap: AIR, pulls, ...offChips(progress), offLines: true });
  return true;
}

/** Where a line leads besides some parts. */
function otherEnds(progress: Progress, net: string, but: readonly string[]): Point[] {
  const others = progress.shared.t.on(net).filter(({ ref }) => !but.includes(ref));
  return others.flatMap((pin) => {
    const to = progress.stands(pin.ref) ? progress.pointOf(pin) : progress.otherRegionOf(pin.ref);
    return to ? [to] : [];
  });
}

/** Keeps a part as far off the region's chips as off other blocks. */
function offChips(progress: Progress): Pick<PlaceInOp, "channel"> {
  const isKey = (ref: string) => isIc(ref) || progress.members.some(({ anchor }) => anchor === ref);
  return { channel: { gap: rule("LW-517").params.channel, own: progress.refs.filter((ref) => !isKey(ref)) } };
}

/** Of a divider's second resistor, the first one's pin that they share. */
function otherHalf(progress: Progress, { ref, role, net, anchor }: PassiveRole): PinRef | undefined {
  const { t, roles } = progress.shared;
  if (role !== "pull" || !anchor) return;
  const first = roles.find(
    (each) => each.ref !== ref && each.role === role && each.net === net && progress.done.has(each.ref),
  );
  return first && pinsOfPart(t, first.ref).find((pin) => pin.net === net);
}

/** The chip's pin for a balun: the one that is farther from the chip's other radio lines, whose own match is there. */
function balancedPin(progress: Progress, balun: string): NetPin | undefined {
  const { t } = progress.shared;
  const lines = pinsOfPart(t, balun).filter(({ net }) => !t.isGround(net) && !isSupply(t, net));
  const pins = lines.flatMap(({ net }) => t.on(net).filter(({ ref }) => partIs(t, ref, isChip)));
  return greatest(pins, (pin) => {
    const others = pinsOfPart(t, pin.ref).filter(({ net }) => progress.isFeed(net));
    const at = progress.pointOf(pin);
    const away = others.map((other) => distance(at ?? [0, 0], progress.pointOf(other) ?? [0, 0]));
    return away.length > 0 ? Math.min(...away) : 0;
  });
}

/** Whether two pins are too far from each other to share a capacitor. */
function isFar(progress: Progress, pin: PinRef, other: PinRef): boolean {
  const [a, b] = [progress.pointOf(pin), progress.pointOf(other)];
  return a !== null && b !== null && distance(a, b) > rule("LW-503").params.pass;
}

/** The side of a feedback pin that faces away from its IC's switch node. */
function quietSide(progress: Progress, feedback: PinRef): Compass | undefined {
  const { t } = progress.shared;
  const switching = pinsOfPart(t, feedback.ref).find((pin) => isSwitchPin(t, pin));
  const [from, to] = [switching && progress.pointOf(switching), progress.pointOf(feedback)];
  return from && to ? away(from, to) : undefined;
}

/** The side of its chip that a pin is on. */
function ownSide({ planned, footprints }: Progress, { ref, pin }: PinRef): Compass | undefined {
  const chip = footprints.get(ref);
  const pad = chip?.pads.find(({ number }) => number === pin);
  const rotation = planned.get(ref)?.rotation ?? chip?.angle ?? 0;
  return chip && pad && away([0, 0], turn(OUTWARDS[sideOfPad(chip, pad)], rotation - chip.angle));
}

/** The headers that wait for their places, each with its chip. */
export function headersWaiting(progress: Progress): [ref: string, chip: string][] {
  return progress.refs
    .filter(isIc)
    .flatMap((chip) => headersOf(progress, chip).map((ref): [string, string] => [ref, chip]));
}

/** The headers of a chip that wait for their places. */
function headersOf(progress: Progress, chip: string): string[] {
  return [...progress.toPlace].filter(
    (ref) => progress.waits(ref) && headerLines(progress.shared.t, ref, chip).length > 0,
  );
}

function isLarger(progress: Progress, ref: string, than: string): boolean {
  const area = (each: string) => (progress.footprints.has(each) ? areaOfPart(progress.board, each) : 0);
  return area(ref) > area(than);
}

/** On which side of a point a pin lies. */
export function away(from: Point, pin: Point): Compass {
  const [x, y] = [pin[0] - from[0], pin[1] - from[1]];
  if (Math.abs(x) >= Math.abs(y)) return x > 0 ? "e" : "w";
  return y > 0 ? "s" : "n";
}
