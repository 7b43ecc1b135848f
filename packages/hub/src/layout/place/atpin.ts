// Places one part: by the pin that it serves, else by its strongest partner, else anywhere in the region.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { isCrystal } from "../classify/names.js";
import { WIDE } from "../regions.js";
import { coilPin, freewheelPin, isUnhurried } from "../roles/hanging.js";
import { matchParts } from "../roles/match.js";
import { isBalun, isCap, isCoil, isInductor, isRelay } from "../roles/parts.js";
import { isControl, type NetTopology, netsOf, partIs, pinsAcross, pinsOfPart } from "../roles/topology.js";
import type { NetPin, PassiveRole, PinRef } from "../roles.js";
import type { Compass } from "../slots.js";
import { ROUND_CRYSTAL } from "./laying.js";
import type { Progress } from "./progress.js";
import { pullsFor } from "./pulls.js";

/**
 * What other parts keep free round them as far as their region has room, in mm: for tracks, vias and their references.
 */
export const AIR = 1;

/**
 * What a capacitor between two pins of a chip, which lies across the next ones, leaves in
 * front of them for a via, in mm.
 */
const FOR_VIA = 0.65;

/** What must stand at its pin, whatever room there is. */
const HURRIED: readonly PassiveRole["role"][] = ["hot-loop", "bootstrap", "decoupling", "crystal-load", "feedback"];

/** Places a part by the pin that it serves, else by its strongest partner, else anywhere in the region. */
export function placePart(progress: Progress, ref: string, pin?: PinRef | null, side?: Compass): void {
  if (!progress.waits(ref)) return;
  const { t } = progress.shared;
  const served = pin ?? coilPin(t, ref) ?? progress.pinOutside(ref);
  // What it serves comes first: a block may hold several ICs, transistors and relays.
  const isPlanned = progress.shared.roles.some((each) => each.ref === ref && each.planned);
  const switching = served && freewheelPin(t, served.ref);
  if (
    served &&
    served.ref !== ref &&
    (isPlanned || switching || isIc(served.ref) || prefixOf(served.ref) === "Q" || partIs(t, served.ref, isRelay))
  )
    placePart(progress, served.ref, switching);
  const kept = served && progress.canAnchor(served) ? served : undefined;
  const anchor = kept ?? feedingPin(progress, ref) ?? partnerOf(progress, ref, false) ?? partnerOf(progress, ref, true);
  if (anchor)
    progress.add({
      ...{ op: "place_near", ref, anchor: `${anchor.ref}.${anchor.pin}` },
      ...(kept && side && { side }),
      ...(kept && pinsAcross(t, ref)?.some((each) => each.ref === kept.ref && each.pin === kept.pin) && { both: true }),
      ...gapOf(progress, ref),
    });
  else progress.add({ op: "place_in", ref, gap: AIR, pulls: pullsFor(progress, ref) });
}

/**
 * What a part keeps from others where there is room; one that must be as near to its pin as it goes has the usual
 * gap.
 */
function gapOf(progress: Progress, ref: string): { gap?: number } {
  if (isCrystal(ref)) return { gap: ROUND_CRYSTAL };
  if (pumpedPin(progress.shared.t, ref)) return { gap: FOR_VIA };
  return isHurried(progress, ref) ? {} : { gap: AIR };
}

function isHurried(progress: Progress, ref: string): boolean {
  const { t, roles } = progress.shared;
  return (
    partIs(t, ref, isCoil) ||
    partIs(t, ref, isBalun) ||
    matchParts(t).has(ref) ||
    roles.some(
      (each) => each.ref === ref && (HURRIED.includes(each.role) || (each.role === "filter" && !isUnhurried(t, each))),
    )
  );
}

/**
 * Where the supply comes from to a fuse or a diode in its way, which stands on that side of the block; where it goes
 * on, as long as what feeds the block has no place.
 */
function feedingPin(progress: Progress, ref: string): NetPin | undefined {
  const feeder = isIc(ref) ? undefined : progress.way.feederOf(ref);
  if (feeder === undefined) return;
  if (!progress.way.isClamp(ref) && !isFed(progress, ref)) return fedPin(progress, ref);
  placePart(progress, feeder);
  const { t } = progress.shared;
  const pin = pinsOfPart(t, ref)
    .flatMap(({ net }) => (t.isGround(net) ? [] : t.on(net)))
    .find((each) => each.ref === feeder && progress.canAnchor(each));
  // What clamps the line comes before the next part in its way, or its track would run back.
  if (pin && !progress.way.isClamp(ref))
    for (const other of t.on(pin.net)) if (progress.way.isClamp(other.ref)) placePart(progress, other.ref, pin);
  return pin;
}

/** Whether the supply comes to a part from one that stands, past others that this call is to place. */
function isFed(progress: Progress, ref: string): boolean {
  const feeder = progress.way.feederOf(ref);
  return (
    feeder !== undefined &&
    (progress.waits(feeder) ? isFed(progress, feeder) : progress.done.has(feeder) || progress.stands(feeder))
  );
}

/** Where the next part in the supply's way has its place: the pin of a capacitor there, else its own. */
function fedPin(progress: Progress, ref: string): NetPin | undefined {
  const { t } = progress.shared;
  const next = progress.way.chain[progress.way.chain.indexOf(ref) + 1];
  if (next === undefined) return;
  placePart(progress, next);
  const lines = netsOf(t, ref).filter((net) => !t.isGround(net) && netsOf(t, next).includes(net));
  const placed = lines.flatMap(t.on).filter((pin) => pin.ref !== ref && progress.canAnchor(pin));
  return placed.find((pin) => partIs(t, pin.ref, isCap)) ?? placed.find((pin) => pin.ref === next);
}

export function partnerOf(progress: Progress, ref: string, rails: boolean): NetPin | undefined {
  const { t } = progress.shared;
  const byName = (a: PinRef, b: PinRef) => naturalOrder(a.ref, b.ref) || naturalOrder(a.pin, b.pin);
  // What filters a chip's supply stands there, not at what else its rail feeds.
  const isFilter = partIs(t, ref, isInductor);
  const pinsOn = ({ net }: NetPin) => (isFilter ? t.on(net).length : 0);
  const candidates = pinsOfPart(t, ref)
    .sort((a, b) => pinsOn(a) - pinsOn(b) || byName(a, b))
    .flatMap(({ net }) => {
      const pins = t.on(net);
      const wide = pins.length > WIDE;
      if (t.isGround(net) || (wide && !rails)) return [];
      return pins.filter((pin) => progress.canAnchor(pin) && (!wide || progress.done.has(pin.ref))).sort(byName);
    });
  const nearness = ({ ref }: NetPin) => (progress.done.has(ref) ? 2 : progress.refs.includes(ref) ? 1.5 : 1);
  return greatest(candidates, (pin) => progress.weightOf(pin.net) * nearness(pin));
}

/** The chip's pin that a capacitor has for itself whose other end is at that chip, too: a charge pump's. */
export function pumpedPin(t: NetTopology, ref: string): NetPin | undefined {
  const nets = partIs(t, ref, isCap) ? netsOf(t, ref) : [];
  if (nets.some(t.isGround)) return;
  const pins = nets.map((net) => t.on(net).filter((pin) => pin.ref !== ref));
  return pins
    .flatMap((own) => (own.length === 1 && isIc(own[0]!.ref) ? own : []))
    .find((pin) => pins.every((others) => others.some((other) => other.ref === pin.ref)));
}

/** The pin by which a chip drives a transistor all of whose lines lead to it. */
export function drivingPin(t: NetTopology, ref: string): NetPin | undefined {
  const pins = prefixOf(ref) === "Q" ? pinsOfPart(t, ref) : [];
  const lines = unique(pins.map(({ net }) => net));
  const driving = pins.filter(isControl).flatMap(({ net }) => t.on(net).filter((pin) => isIc(pin.ref)));
  const isWhole = (chip: string) => lines.every((net) => !t.isGround(net) && netsOf(t, chip).includes(net));
  return lines.length > 2 ? driving.find((pin) => isWhole(pin.ref)) : undefined;
}
