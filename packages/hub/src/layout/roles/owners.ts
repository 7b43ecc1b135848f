// Whose capacitor is it? On one rail they are all alike to the netlist, so the schematic decides: a
// capacitor belongs to what it is drawn beside. Where a sheet has its small parts in rows of their own, that
// is another part of the same chip.

import { boxOf } from "@gavrovesk/kicad/geometry";
import type { Box } from "@gavrovesk/protocol/box";
import { isIc, mayConvert } from "@gavrovesk/protocol/kicad/refs";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { takesSupply } from "../classify/names.js";
import { rectGap } from "../floorplan/boxes.js";
import { type SchematicPlace, type SchematicPlaces, symbolWith } from "./drawn.js";
import { farads, isCap, isTvs } from "./parts.js";
import { isInputPin, isNamedInput, isSupply, type NetPin, type NetTopology, netsOf } from "./topology.js";

/**
 * What capacitors on a rail are for: a chip's supply, a regulator's output, or the coil or
 * diode that the rail comes out of.
 */
export interface Owner {
  ref: string;
  pins: readonly NetPin[];
  /** Whether the rail comes from it, which is not stable without a large capacitor. */
  isSource: boolean;
  /** Whether it switches its current in from the rail. */
  isSwitched: boolean;
  /** Itself, or the chip that switches the coil. */
  chip: string;
  /** The one that a capacitor is drawn beside which this one gets, as it has none of its own. */
  lender?: string;
}

/** The converters' switch pins by their nets, and what leads on from there. */
export interface Switching {
  switchPins: ReadonlyMap<string, NetPin>;
  isOutlet(part: NetlistPart): boolean;
}

/** The least that a linear regulator asks for at its output. */
const STABLE_FROM = 4.7e-7 - 1e-12;
/** What a supply has a bank of, and how far its parts are drawn from each other at most, in mm. */
const BULK_FROM = 4.7e-6 - 1e-12;
export const PITCH = 15.24;
/** In mm on the sheet: farther apart, nothing is drawn beside each other. */
const FAR = 50;
/** What has no capacitor gets one of another's that is at most so much farther from it. */
export const GIVEN = 25;
/** What a mm to one of a chip's small parts counts, beside one to its symbol. */
const ASIDE = 2;
/** A net of more pins doesn't tell whose a part is. */
const MOST_PINS = 6;

export const isLarge = (t: NetTopology, cap: string): boolean => (farads(t.parts.get(cap)!.value) ?? 0) >= STABLE_FROM;

const isBulk = (t: NetTopology, cap: string): boolean => (farads(t.parts.get(cap)!.value) ?? 0) >= BULK_FROM;

const areEqual = (t: NetTopology, one: string, other: string): boolean =>
  one !== other && t.parts.get(one)!.value === t.parts.get(other)!.value;

/** Whether a rail comes out of a converter's coil or diode. */
const isConverter = ({ ref, chip }: Owner): boolean => ref !== chip;

/** Tells rail by rail whose each capacitor to ground is, but for those that are drawn on a sheet without any owner. */
export function capacitorOwners(t: NetTopology, places: SchematicPlaces, switching: Switching) {
  const supplied = new Set(t.supplyPins.map(({ ref, pin }) => `${ref}.${pin}`));
  const company = partsByChip(t, (rail) => ownersOn(t, rail, supplied, switching).map(({ chip }) => chip));
  const known = new Map<string, ReadonlyMap<string, Owner>>();
  return (rail: string): ReadonlyMap<string, Owner> => {
    const found = known.get(rail);
    if (found) return found;
    const isDrawn = (ref: string) => isCap(t.parts.get(ref)!) && places.has(ref) && netsOf(t, ref).some(t.isGround);
    const caps = unique(t.on(rail).map(({ ref }) => ref)).filter(isDrawn);
    const owners = caps.length > 0 ? ownersOn(t, rail, supplied, switching) : [];
    const dealt = dealtOut(t, caps, owners, distances(places, caps, owners, company), places);
    known.set(rail, dealt);
    return dealt;
  };
}

/**
 * The parts that one chip alone is joined to, by that chip.
 * @param ownersOf the chips that capacitors on a rail may be for
 */
function partsByChip(
  t: NetTopology,
  ownersOf: (rail: string) => readonly string[],
): ReadonlyMap<string, readonly string[]> {
  const chipsOn = (net: string, isRail: boolean) => {
    const pins = t.isGround(net) ? [] : t.on(net);
    if (pins.length > MOST_PINS) return [];
    const chips = unique(isRail ? ownersOf(net) : pins.map(({ ref }) => ref).filter(isIc));
    return chips.length === 1 ? chips : [];
  };
  const others = [...t.pinsOf.keys()].filter((ref) => !isIc(ref));
  return groupBy(others, (ref) => {
    const isOnRail = (net: string) => isCap(t.parts.get(ref)!) && isSupply(t, net);
    const [chip = "", ...more] = unique(netsOf(t, ref).flatMap((net) => chipsOn(net, isOnRail(net))));
    return more.length === 0 ? chip : "";
  });
}

function ownersOn(
  t: NetTopology,
  rail: string,
  supplied: ReadonlySet<string>,
  { switchPins, isOutlet }: Switching,
): Owner[] {
  const pins = t.on(rail);
  // A boost converter's own coil hangs at its input.
  const fed = new Set(pins.flatMap((pin) => (isInputPin(t, pin) ? pin.ref : [])));
  const outlets = pins.flatMap((pin): Owner[] => {
    const switched = isOutlet(t.parts.get(pin.ref)!)
      ? netsOf(t, pin.ref).flatMap((net) => switchPins.get(net) ?? [])
      : [];
    const by = switched.find(({ ref }) => !fed.has(ref));
    return by ? [{ ref: pin.ref, pins: [pin], isSource: true, isSwitched: false, chip: by.ref }] : [];
  });
  const converters = new Set([...switchPins.values()].map(({ ref }) => ref));
  const makers = new Set(outlets.map(({ chip }) => chip));
  // A symbol may call a charger's switched input an output.
  const isSource = (pin: NetPin) => pin.node.type === "power_out" && !isNamedInput(t, pin);
  const sources = new Set(pins.flatMap((pin) => (mayConvert(pin.ref) && isSource(pin) ? pin.ref : [])));
  const chips = pins.filter((pin) => {
    const { ref, node } = pin;
    if (isTvs(t.parts.get(ref)!) || makers.has(ref)) return false;
    if (mayConvert(ref) && (isSource(pin) || takesSupply(node))) return true;
    // What a chip leads from its own regulator to a reference input needs nothing there.
    return supplied.has(`${ref}.${pin.pin}`) && !sources.has(ref);
  });
  const byChip = groupBy(chips, (pin) => `${pin.ref} ${isSource(pin)}`);
  const own = [...byChip.values()].map((pins): Owner => {
    const { ref } = pins[0]!;
    const isSwitched = converters.has(ref) && pins.some((pin) => isInputPin(t, pin));
    return { ref, pins, isSource: isSource(pins[0]!), isSwitched, chip: ref };
  });
  return [...outlets, ...own];
}

/**
 * From an owner to a capacitor: to its symbol, as near as it seems by its chip's other parts, and as near as its whole
 * row seems; infinite between sheets.
 */
type Distances = (owner: Owner, cap: string) => { symbol: number; seeming: number; together: number };

interface Drawn {
  sheet: string;
  box: Box;
}

function distances(
  places: SchematicPlaces,
  caps: readonly string[],
  owners: readonly Owner[],
  company: ReadonlyMap<string, readonly string[]>,
): Distances {
  const boxed = (symbols: readonly (SchematicPlace | undefined)[]) =>
    unique(symbols).flatMap((symbol) => (symbol ? { sheet: symbol.sheet, box: boxOfSymbol(symbol) } : []));
  const drawn = new Map(
    owners.map((owner) => {
      // A converter's coil is often drawn on one side of its chip, and its output capacitors on the other.
      const others = unique([owner.chip, ...(company.get(owner.chip) ?? [])]).filter((ref) => ref !== owner.ref);
      const own = boxed(owner.pins.map(({ ref, pin }) => symbolWith(places, ref, pin)));
      return [owner, { own, others: boxed(others.map((ref) => places.get(ref)?.[0])) }];
    }),
  );
  const spots = new Map(
    caps.map((cap) => {
      const place = places.get(cap)![0]!;
      return [cap, { sheet: place.sheet, at: boxOf([place.at]), whole: boxOfSymbol(place) }];
    }),
  );
  const least = (cap: string, symbols: readonly Drawn[]) => {
    const { sheet, at } = spots.get(cap)!;
    return Math.min(
      ...symbols.map((each) => (each.sheet === sheet ? rectGap(at, each.box) : Number.POSITIVE_INFINITY)),
    );
  };
  const inRow = (cap: string, symbols: readonly Drawn[]) => {
    const { whole } = spots.get(cap)!;
    return least(
      cap,
      symbols.filter(({ box }) => isInRow(whole, box)),
    );
  };
  const gaps = new Map(
    owners.map((owner) => {
      const { own, others } = drawn.get(owner)!;
      const toCap = (cap: string) => ({ symbol: least(cap, own), own: inRow(cap, own), others: inRow(cap, others) });
      return [owner, new Map(caps.map((cap) => [cap, toCap(cap)]))];
    }),
  );
  const rows = rowsOf(caps, (cap, other) => {
    const { sheet, whole } = spots.get(other)!;
    return inRow(cap, [{ sheet, box: whole }]) <= PITCH;
  });
  const ends = new Map(
    rows.flatMap((row) => {
      const end = endsOf(row, gaps);
      return row.map((cap) => [cap, end] as const);
    }),
  );
  return (owner, cap) => {
    const { symbol, others } = gaps.get(owner)!.get(cap)!;
    const seeming = (aside: number) => {
      const near = Math.min(symbol, ASIDE * aside);
      return Number.isFinite(near) ? Math.min(near, FAR) : near;
    };
    return { symbol, seeming: seeming(others), together: seeming(ends.get(cap)!.get(owner) ?? others) };
  };
}

/**
 * How near a row comes to its chip's other parts, where all that stands next to it is one
 * chip's; empty between two chips.
 */
function endsOf(
  row: readonly string[],
  gaps: ReadonlyMap<Owner, ReadonlyMap<string, { own: number; others: number }>>,
): ReadonlyMap<Owner, number> {
  const next = [...gaps].flatMap(([owner, toCaps]) => {
    const near = row.map((cap) => toCaps.get(cap)!);
    const others = Math.min(...near.map((gap) => gap.others));
    return Math.min(others, ...near.map(({ own }) => own)) <= PITCH ? [[owner, others] as const] : [];
  });
  return new Map(unique(next.map(([{ chip }]) => chip)).length === 1 ? next : []);
}

/** Capacitors that stand in a row, from one to the next. */
function rowsOf(caps: readonly string[], isNext: (cap: string, other: string) => boolean): string[][] {
  const left = new Set(caps);
  return caps.flatMap((first) => {
    if (!left.delete(first)) return [];
    const row = [first];
    for (const cap of row) {
      for (const other of left) {
        if (!isNext(cap, other)) continue;
        left.delete(other);
        row.push(other);
      }
    }
    return [row];
  });
}

const boxOfSymbol = ({ at, pins }: SchematicPlace): Box => boxOf(pins.size > 0 ? pins.values() : [at]);

/** Whether another part stands beside one, not past one of its ends, where another row may begin. */
function isInRow({ x1, y1, x2, y2 }: Box, other: Box): boolean {
  const isLevel = other.y1 <= y2 && other.y2 >= y1;
  const isUpright = other.x1 <= x2 && other.x2 >= x1;
  return x2 - x1 === y2 - y1 ? isLevel || isUpright : x2 - x1 < y2 - y1 ? isLevel : isUpright;
}

/** Each capacitor goes to the nearest; then what has none takes one that its owner can spare. */
function dealtOut(
  t: NetTopology,
  caps: readonly string[],
  owners: readonly Owner[],
  away: Distances,
  places: SchematicPlaces,
) {
  const dealt = new Map<string, Owner>();
  const apart: string[] = [];
  for (const cap of caps) {
    const gaps = owners.map((owner) => ({ owner, ...away(owner, cap) }));
    const least = Math.min(...gaps.map(({ together }) => together));
    const nearest = greatest(gaps, ({ together, symbol }) => (together === least ? -symbol : Number.NEGATIVE_INFINITY));
    if (nearest && Number.isFinite(least)) dealt.set(cap, nearest.owner);
    if (least === FAR && isBulk(t, cap) && gaps.some(({ symbol }) => Number.isFinite(symbol))) apart.push(cap);
  }
  dealByNeed(t, dealt, apart, owners, away);
  const suits = ({ isSource }: Owner, cap: string) => (isSource ? isLarge(t, cap) : !apart.includes(cap));
  const has = (owner: Owner, but?: string) =>
    [...dealt].some(([cap, each]) => each === owner && cap !== but && suits(owner, cap));
  /** A converter counts on each of its equal large ones, and a chip keeps its only one from what is drawn far off. */
  const isKept = (cap: string, from: Owner, to: Owner) => {
    const hasEqual = [...dealt].some(([other, each]) => each === from && areEqual(t, other, cap));
    return isBulk(t, cap) && (isConverter(from) ? hasEqual : !hasEqual && away(to, cap).seeming >= FAR);
  };
  /** A converter needs the only one more than a load switch before it, or a linear regulator. */
  const yields = (from: Owner, to: Owner) => from.isSource && !isConverter(from) && to.isSwitched;
  const lenders = new Map<string, string>();
  for (const owner of owners.filter((each) => !has(each))) {
    const farther = (cap: string) => away(owner, cap).seeming - away(dealt.get(cap)!, cap).seeming;
    const canSpare = (from: Owner, cap: string) => (has(from, cap) ? !isKept(cap, from, owner) : yields(from, owner));
    const spare = [...dealt].flatMap(([cap, from]) =>
      suits(owner, cap) && farther(cap) <= GIVEN && canSpare(from, cap) ? cap : [],
    );
    const cap = greatest(spare, (each) => -farther(each));
    if (cap === undefined) continue;
    const from = dealt.get(cap)!;
    // Beside one of its small parts is not yet beside it.
    const { symbol, seeming } = away(from, cap);
    if (symbol < FAR && seeming < away(owner, cap).seeming) lenders.set(cap, from.ref);
    dealt.set(cap, owner);
  }
  followBanks(t, dealt, away, places);
  for (const [cap, lender] of lenders) dealt.set(cap, { ...dealt.get(cap)!, lender });
  return dealt;
}

/**
 * Large capacitors that are drawn far from all, as in a row of their own: the supply's output needs one, then each chip
 * with several pins on the rail. Which of them is a little less far tells nothing.
 */
function dealByNeed(
  t: NetTopology,
  dealt: Map<string, Owner>,
  apart: readonly string[],
  owners: readonly Owner[],
  away: Distances,
): void {
  for (const cap of apart) dealt.delete(cap);
  for (const cap of apart) {
    const served = new Set([...dealt].flatMap(([other, { chip }]) => (isBulk(t, other) ? chip : [])));
    const need = ({ chip, isSource, pins }: Owner) => {
      // A chip with a single pin there does with a small one, so the supply rather has a second.
      if (isSource) return served.has(chip) ? 1.5 : Number.POSITIVE_INFINITY;
      return served.has(chip) ? 0 : pins.length;
    };
    const far = (owner: Owner) => away(owner, cap).symbol;
    const nearestFirst = owners.filter((owner) => Number.isFinite(far(owner))).sort((a, b) => far(a) - far(b));
    dealt.set(cap, greatest(nearestFirst, need)!);
  }
}

/**
 * Equal large capacitors in a row are the bank at a supply's output as soon as one of them stands there, though the
 * others are drawn nearer to chips that have small ones.
 */
function followBanks(t: NetTopology, dealt: Map<string, Owner>, away: Distances, places: SchematicPlaces): void {
  const isAlone = (cap: string, { chip }: Owner) =>
    ![...dealt].some(([other, owner]) => other !== cap && owner.chip === chip);
  const bank = [...dealt].flatMap(([cap, { isSource }]) => (isSource && isBulk(t, cap) ? cap : []));
  // What joins the bank brings its other neighbour.
  for (const cap of bank) {
    const [own, owner] = [places.get(cap)![0]!, dealt.get(cap)!];
    for (const [other, held] of dealt) {
      const place = places.get(other)![0]!;
      const gap = distance(own.at, place.at);
      const isNext = place.sheet === own.sheet && gap <= PITCH && isInRow(boxOfSymbol(own), boxOfSymbol(place));
      const isInput = held.pins.some((pin) => isNamedInput(t, pin));
      if (!isNext || !areEqual(t, other, cap) || held.isSource || isInput || away(held, other).symbol <= gap) continue;
      // A linear regulator does with one, so it leaves a chip its only one.
      if (!isConverter(owner) && isAlone(other, held)) continue;
      dealt.set(other, owner);
      bank.push(other);
    }
  }
}
