// Finds where a net's name can be read at a pin: where its label or power symbol stands, which way that points,
// and the new wire that leads there. A pin that is wired gets the name along its wires, as what is drawn straight
// out of it would lie on them.

import { round4 } from "@gavrovesk/protocol/rounding";
import { key, type SheetFile, type SheetPoint, type SymbolPin } from "../schematic.js";
import { freeStubEnds } from "../sheetitems.js";
import { joinedWith } from "../swap/connections.js";
import { indexOf } from "../swap/sheetindex.js";
import { onSegment } from "./wiring.js";

/** The end of a part's pin, or of a sheet's: where it connects, and which way leads off it. */
export type Tip = Pick<SymbolPin, "at" | "out">;

/**
 * Where a label or power symbol stands, pointing `out`. A new wire leads there from `from`,
 * unless that is the same point.
 */
export interface SignPlace {
  from: SheetPoint;
  at: SheetPoint;
  out: SheetPoint;
}

export interface Sign {
  kind: "text" | "flag" | "power";
  /** Whether a power symbol that points that way is upright. */
  isUpright: (out: SheetPoint) => boolean;
}

/** How far along its wires a pin's net is named, in mm. */
const REACH = 20.32;
/** From one place on a wire to the next. */
const STEP = 2.54;
/**
 * What it is worth to have a power symbol upright, a text lie flat, a wire whole, and no branch right at a pin, which
 * would be hard to free: as more of the way from the pin.
 */
const UPRIGHT = 7.62;
const FLAT = 2.54;
const WHOLE = 1.27;
const HELD = 5.08;

/** KiCad warns where more than this many wires and pins meet: it can't be seen whether they are joined. */
const MOST_MEETING = 3;

const WAYS: readonly SheetPoint[] = [
  { x: 1, y: 0 },
  { x: -1, y: 0 },
  { x: 0, y: -1 },
  { x: 0, y: 1 },
];

const isSame = (a: SheetPoint, b: SheetPoint) => a.x === b.x && a.y === b.y;
const opposite = ({ x, y }: SheetPoint): SheetPoint => ({ x: 0 - x, y: 0 - y });

/** The places at a pin without a wire, the best first; none where one passes over it and leaves no room. */
export function placesBeside(
  sheet: SheetFile,
  tip: Tip,
  { kind, isUpright }: Sign,
  stubs: readonly [SheetPoint, SheetPoint][],
  isCrossed: boolean,
): SignPlace[] {
  const from = tip.at;
  const [onTip, ...turned] = placesAt(tip);
  const wiresTo = (out: SheetPoint) =>
    freeStubEnds(sheet, { at: from, out }, stubs).map((at): SignPlace => ({ from, at, out }));
  const across = turned.map(({ out }) => out);
  const [nearest, next, ...others] = wiresTo(tip.out);
  if (!nearest) return isCrossed ? [] : [onTip, ...across.flatMap((way) => wiresTo(way).slice(0, 2))];
  const straight = next ? [nearest, next] : [nearest];
  const ways = kind === "power" ? across.filter(isUpright) : across;
  return [
    nearest,
    // a label there would end where the labels beside it begin
    ...(kind === "power" && !isCrossed ? [onTip] : []),
    ...straight.slice(1),
    ...others,
    ...straight.flatMap((place) => ways.map((out) => ({ ...place, out }))),
  ];
}

/** Right at a pin, without a wire: straight out of it first, then to its sides. */
export function placesAt({ at, out }: Tip): [SignPlace, ...SignPlace[]] {
  const across = WAYS.filter((way) => way.x * out.x + way.y * out.y === 0);
  return [{ from: at, at, out }, ...across.map((way) => ({ from: at, at, out: way }))];
}

/**
 * The places at a pin that has wires, the best first: on these, or beside them at the end of a short one of its own.
 */
export function placesAlong(
  sheet: SheetFile,
  tip: Tip,
  { kind, isUpright }: Sign,
  stubs: readonly [SheetPoint, SheetPoint][],
): SignPlace[] {
  const { wires, entriesAt, pinsAt, sheetPinsAt, buses } = indexOf(sheet);
  const joined = joinedWith(sheet, [tip.at]);
  const own = wires.filter(({ a }) => joined.has(key(a)));
  const spots = new Map(own.flatMap(({ a, b }) => stepsAlong(a, b)).map((at) => [key(at), at]));
  const found: { place: SignPlace; cost: number }[] = [];
  for (const [there, from] of spots) {
    const away = lengthOf(tip.at, from);
    const touching = wires.filter(({ a, b }) => onSegment(there, a, b));
    const ending = touching.filter(({ a, b }) => key(a) === there || key(b) === there);
    const isMiddle = ending.length === 0;
    const isShared = isMiddle ? touching.length > 1 || entriesAt.has(there) : ending.length < touching.length;
    if (away > REACH || isShared || buses.some(([a, b]) => onSegment(there, a, b))) continue;

    const wired = touching.flatMap(({ a, b }) => [a, b].flatMap((end) => (key(end) === there ? [] : wayTo(from, end))));
    const pins = pinsAt.get(there) ?? [];
    const isFull = ending.length + pins.length + (sheetPinsAt.get(there)?.length ?? 0) >= MOST_MEETING;
    // KiCad warns of a wire's end that has lost its label
    const isLoose = ending.length === 1 && entriesAt.get(there)?.length === 1;
    const taken = pins.map(({ pin }) => opposite(pin.out));
    if (there === key(tip.at)) taken.push(opposite(tip.out));
    const add = (at: SheetPoint, out: SheetPoint) => {
      const turned = kind === "power" ? (isUpright(out) ? 0 : UPRIGHT) : out.x === 0 ? FLAT : 0;
      const isBranch = kind === "power" || at !== from;
      if (isBranch && isFull) return;
      const spoilt = isBranch ? (isMiddle ? WHOLE : pins.length > 0 ? HELD : 0) : 0;
      const caps = isLoose && at === from ? REACH : 0;
      found.push({ place: { from, at, out }, cost: away + lengthOf(from, at) + turned + spoilt - caps });
    };
    for (const out of WAYS) {
      const isAlong = (way: SheetPoint) => isSame(way, out);
      // only a label's text stands on its line; the others would cover the wire
      if (wired.some(isAlong) && kind === "text") add(from, out);
      if ([...wired, ...taken].some(isAlong)) continue;
      const goesOn = [...wired, ...taken].some((way) => isSame(way, opposite(out)));
      if (kind === "power" || goesOn) add(from, out);
      for (const end of freeStubEnds(sheet, { at: from, out }, stubs).slice(0, 2)) add(end, out);
    }
  }
  return found.sort((a, b) => a.cost - b.cost).map(({ place }) => place);
}

const lengthOf = (a: SheetPoint, b: SheetPoint) => Math.abs(b.x - a.x) + Math.abs(b.y - a.y);

function wayTo(from: SheetPoint, to: SheetPoint): SheetPoint {
  const length = Math.hypot(to.x - from.x, to.y - from.y);
  return { x: round4((to.x - from.x) / length), y: round4((to.y - from.y) / length) };
}

/** The ends of a wire, and the places between them where it meets the grid again. */
function stepsAlong(a: SheetPoint, b: SheetPoint): SheetPoint[] {
  const [x, y] = [b.x - a.x, b.y - a.y];
  const [short, long] = [Math.abs(x), Math.abs(y)].sort((one, other) => one - other) as [number, number];
  const isRegular = [0, long].some((each) => Math.abs(short - each) < 1e-6);
  const count = isRegular ? Math.ceil(long / STEP - 1e-6) : 1;
  const between = Array.from({ length: Math.max(0, count - 1) }, (_, i) => ({
    x: round4(a.x + (x / long) * STEP * (i + 1)),
    y: round4(a.y + (y / long) * STEP * (i + 1)),
  }));
  return [a, ...between, b];
}
