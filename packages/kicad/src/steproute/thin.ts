// Which of a supply's copper carries its current on, and which only leads to taps: pads that
// take no more than a signal does.

import { islandsOf, isPour, type NetItem, touch } from "../connectivity.js";
import { segmentShape } from "../route/distance.js";
import { isInNeck } from "../route/neck.js";
import { pinTracks } from "./pincap.js";
import { sizeOf } from "./search.js";
import type { RouteStepSpec } from "./types.js";

const SAME = 1e-6;
/**
 * How many times as wide as the router draws one a track to a tap may be that somebody drew, and which share of what its
 * supply needs.
 */
const BY_HAND = 1.5;
const SMALL = 0.25;

/** Why a connection counts as open that tracks join. */
export const THIN = "only a track as narrow as a signal’s, or the rim of one, joins them";

type Thin = Pick<RouteStepSpec, "thin" | "geometry" | "padVias">;

/** Whether an item of a net is a track about as narrow as those to its taps, by the pads among all its items. */
export function thinAmong(spec: Thin, net: string, items: readonly NetItem[]): (item: NetItem) => boolean {
  const pads = items.filter((item) => item.kind === "pad");
  const most = Math.max(0, ...pads.map(({ id }) => spec.thin?.get(id) ?? 0));
  const { width: usual, pinWidth = usual } = sizeOf(spec, net);
  if (most === 0 || most >= usual - SAME) return () => false;
  const widest = Math.max(most, Math.min(BY_HAND * most, SMALL * usual));
  // A neck is as wide as its pad.
  const fine = pads
    .map(({ shape, box }) => ({ shape, across: Math.min(box.x2 - box.x1, box.y2 - box.y1) }))
    .filter(({ across }) => across <= most + SAME);
  const isAtPin = pinTracks(items);
  return (item) =>
    item.kind === "track" &&
    item.width <= widest + SAME &&
    !isInNeck(item.points, item.width, usual, fine) &&
    !(item.width >= pinWidth - SAME && isAtPin(item.points));
}

/** From so much of half its width beside a pad on, a track that touches it is joined by less than half its width. */
const RIM = 0.5;

/**
 * Tells what copper joins for a net's current. A track that passes may touch a pad with its rim alone: that joins them
 * in KiCad, but it is no way for what surely flows through the pad, as through that of a converter's coil.
 */
export const joinsFor =
  ({ padVias }: Pick<RouteStepSpec, "padVias">) =>
  (a: NetItem, b: NetItem): boolean => {
    const [pad, other] = a.kind === "pad" ? [a, b] : [b, a];
    const isGrazed =
      pad.kind === "pad" &&
      padVias?.has(pad.id) &&
      (other.kind === "track" || other.kind === "shape") &&
      other.shape.parts.every(
        ({ pts: [from, to, more], radius }) =>
          from && to && !more && segmentShape(from, to, pad.shape) > RIM * radius + SAME,
      );
    return !isGrazed && touch(a, b);
  };

/** The parts of some copper that wide tracks join, those without any pad but taps left out. */
const loadsAmong = (spec: Thin, items: readonly NetItem[], isThin: (item: NetItem) => boolean): NetItem[][] =>
  islandsOf(
    items.filter((item) => !isThin(item)),
    joinsFor(spec),
  ).filter((part) => part.some(({ kind, id }) => kind === "pad" && !spec.thin?.has(id)));

/** What of a net's piece may carry its current on: not what hangs on a thin track. */
export function carrying(spec: Thin, items: NetItem[], isThin: (item: NetItem) => boolean): NetItem[] {
  if (!items.some(isThin)) return items;
  const loads = loadsAmong(spec, items, isThin);
  return loads.length > 0 ? loads.flat() : items;
}

/**
 * A net's piece as its current finds it: parts with wide tracks of their own, or poured, are apart if only a thin track
 * joins them, and so are pads through which its current surely flows. What is poured comes first.
 */
export function byCurrent(spec: Thin, items: NetItem[], isThin: (item: NetItem) => boolean): NetItem[][] {
  const isCarrying = ({ id }: NetItem) => spec.padVias?.has(id) ?? false;
  if (!items.some((item) => isThin(item) || isCarrying(item))) return [items];
  const loads = loadsAmong(spec, items, isThin);
  const isLed = (part: NetItem[]) => part.some(({ kind }) => kind === "track");
  const parts = loads.filter((part) => isLed(part) || part.some((item) => isPour(item) || isCarrying(item)));
  const rankOf = (part: NetItem[]) => (part.some(isPour) ? 0 : isLed(part) ? 1 : 2);
  const [first, ...others] = parts.sort((one, other) => rankOf(one) - rankOf(other));
  if (!first || others.length === 0) return [items];
  // A load's pad that only a thin track reaches stays as it is, but nothing is to be fed from there.
  const loaded = new Set(loads.flat());
  return [[...first, ...items.filter((item) => !loaded.has(item))], ...others];
}
