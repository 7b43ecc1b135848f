// How wide the tracks were that a step draws again. Whoever drew them wider than their net
// asks for had a reason for it.

import { type Box, boxesMeet, boxOf } from "@gavrovesk/protocol/box";
import { greatest, groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { lineLength, offset, type Point } from "@gavrovesk/protocol/point";
import { shapeDistance } from "../board/padshape.js";
import type { BoardFile } from "../board.js";
import {
  ends as endsOf,
  islandsByNet,
  islandsOf,
  isPour,
  itemsByNet,
  linksBetween,
  looseEnds,
  type NetItem,
  type TrackItem,
  touch,
  type UnroutedLink,
} from "../connectivity.js";
import { trackWays } from "../netpath.js";
import { type CopperItem, copperItems } from "../route/copper.js";
import { isInNeck, necksPads } from "../route/neck.js";
import { type BoardPad, padsOf } from "../route/pads.js";
import { SpatialIndex } from "../spatial.js";

/** Pads that are joined, by their names; a net's plane is "". */
type Joined = readonly ReadonlySet<string>[];

/** What tracks that went had joined. */
export interface Stood {
  /** What is joined without any of them. */
  otherwise: Joined;
  /** What those joined that were at least so wide, the widest first. */
  widths: readonly { width: number; joined: Joined }[];
}

/** By net, how wide the tracks joined its pads that are gone from a board; only the widths of those `isMeant` count. */
export function stoodOn(
  board: BoardFile,
  gone: readonly CopperItem[],
  isMeant: (item: CopperItem) => boolean,
): ReadonlyMap<string, Stood> {
  const byNet = new Map([...groupBy(gone, ({ net }) => net!)].filter(([, items]) => items.some(isMeant)));
  const former = formerPlaces(board, byNet);
  return new Map(
    [...byNet].map(([net, items]): [string, Stood] => {
      const widths = unique(items.flatMap((item) => (isMeant(item) ? item.width : []))).sort((a, b) => b - a);
      const isThinner = thinnerOn(board, net);
      const without = (left: readonly CopperItem[], former?: Places) =>
        joinedOn(board, net, new Set(left.map(({ uuid }) => uuid)), former);
      const joined = widths.map((width) => {
        const thinner = items.filter((item) => isThinner(item, width));
        return { width, joined: without(thinner, former) };
      });
      return [net, { otherwise: without(items), widths: joined }];
    }),
  );
}

/**
 * The same for pads that are on another net now than the tracks that led to them, as where a part is put into a line.
 * That part's pads had nothing yet, and get what led to their partners. By the pads' nets.
 */
export function stoodApart(
  before: BoardFile,
  now: BoardFile,
  gone: readonly CopperItem[],
  isMeant: (item: CopperItem) => boolean,
): ReadonlyMap<string, Stood> {
  const nets = new Map(padsOf(now).map((pad) => [nameOf(pad), pad.net]));
  const tracks = new SpatialIndex<{ track: CopperItem; end: Point }>();
  const meant = gone.filter(isMeant);
  for (const track of meant)
    for (const end of [track.points[0]!, track.points.at(-1)!]) tracks.add({ track, end }, boxOf([end]), track.layers);
  const ends =
    meant.length === 0
      ? []
      : padsOf(before).flatMap((pad) => {
          const net = nets.get(nameOf(pad));
          const leads = tracks
            .query(pad.box, null)
            .filter(
              ({ track, end }) =>
                track.net !== net &&
                track.layers.some((layer) => pad.layers.includes(layer)) &&
                shapeDistance(pad.shape, end) === 0,
            );
          return net && leads.length > 0
            ? { net, pad: nameOf(pad), width: Math.max(...leads.map(({ track }) => track.width)) }
            : [];
        });
  return new Map(
    [...groupBy(ends, ({ net }) => net)].map(([net, own]): [string, Stood] => {
      const bare = islandsWithout(now, net, new Set()).flatMap(([item, ...more]) =>
        more.length === 0 && item?.kind === "pad" ? item.id : [],
      );
      const widths = unique(own.map(({ width }) => width)).sort((a, b) => b - a);
      const joined = (least: number) => own.flatMap(({ pad, width }) => (width >= least ? pad : []));
      return [
        net,
        {
          otherwise: [],
          widths: widths.map((width) => ({ width, joined: [new Set([...joined(width), ...bare])] })),
        },
      ];
    }),
  );
}

const nameOf = ({ ref, number }: { ref: string; number: string }) => `${ref}.${number}`;

/** Where pads cover the board, by their names. */
type Places = ReadonlyMap<string, Box>;

/**
 * Where the pads were whose part was moved away from its tracks, as one can in KiCad: the tracks still end there. The
 * pads that no copper reaches tell together how far the part went, or each by the nearest track that leads nowhere.
 */
function formerPlaces(board: BoardFile, gone: ReadonlyMap<string, readonly CopperItem[]>): Places {
  const byNet = islandsByNet(board, gone.keys());
  const bare = [...byNet.values()].flat().filter((items) => items.every(({ kind }) => kind === "pad"));
  const alone = new Set(bare.flatMap((items) => items.map(({ id }) => id)));
  const pads = padsOf(board).filter(({ ref, number, net }) => net !== null && alone.has(nameOf({ ref, number })));
  const nearest = (ways: Point[]) => greatest(ways, ([x, y]) => -Math.hypot(x, y));
  return new Map(
    [...groupBy(pads, ({ ref }) => ref).values()].flatMap((own) => {
      const ways = own.flatMap(({ net, at }) => {
        const ends = (gone.get(net!) ?? []).flatMap(({ points }) => [points[0]!, points.at(-1)!]);
        return [...groupBy(ends, (end) => wayKey(offset(at, end))).values()].map(([end]) => offset(at, end!));
      });
      const byLength = ways.sort((a, b) => Math.hypot(...a) - Math.hypot(...b));
      const most = greatest([...groupBy(byLength, wayKey).values()], ({ length }) => length) ?? [];
      return own.flatMap(({ ref, number, net, at, box }): [string, Box][] => {
        const loose = () => looseEnds(byNet.get(net!)!.flat()).map((end) => offset(at, end.at));
        const way = most.length > 1 ? most[0] : nearest(loose());
        return way ? [[nameOf({ ref, number }), moved(box, way)]] : [];
      });
    }),
  );
}

const wayKey = (way: Point): string => way.map((mm) => mm.toFixed(3)).join();

const moved = ({ x1, y1, x2, y2 }: Box, [x, y]: Point): Box => ({ x1: x1 + x, y1: y1 + y, x2: x2 + x, y2: y2 + y });

/** Tells a net's tracks that are thinner than that, and not only where they run into a pad or pass something. */
function thinnerOn(board: BoardFile, net: string): (item: CopperItem, least: number) => boolean {
  const pads = padsOf(board).filter((pad) => pad.net === net);
  const narrows = new Map<number, ReadonlySet<string>>();
  return ({ kind, uuid, width, points }, least) => {
    if (kind === "via" || width >= least - SAME || isInNeck(points, width, least, necksPads(pads, width))) return false;
    if (!narrows.has(least)) narrows.set(least, narrowsOn(board, net, pads, least));
    return !narrows.get(least)!.has(uuid);
  };
}

/** The longest narrow place, as a share of the rest of its line. */
const NARROW_SHARE = 0.25;

/**
 * The thinner tracks of a wider line with which it passes between two pads, say, or leaves a pad that is too fine for
 * it. What leads to any other pad or a pour, or is long for its line, isn't among them.
 */
function narrowsOn(board: BoardFile, net: string, pads: readonly BoardPad[], least: number): ReadonlySet<string> {
  const items = itemsByNet(board, new Set([net])).get(net) ?? [];
  const isWide = (item: NetItem) => item.kind === "track" && item.width >= least - SAME;
  const lines = islandsOf(items.filter((item) => item.kind === "via" || isWide(item))).filter((line) =>
    line.some(isWide),
  );
  if (lines.length === 0) return new Set();
  const thin = islandsOf(items.filter((item) => !isWide(item) && !(item.kind === "fill" && item.teardrop)));
  const meet = (place: readonly NetItem[], line: readonly NetItem[]) =>
    place.some((item) => line.some((other) => item === other || touch(item, other)));
  const byName = new Map(pads.map((pad) => [nameOf(pad), pad]));
  const isFine = (name: string, tracks: readonly TrackItem[]) => {
    const pad = byName.get(name);
    return !!pad && pad.across < least - SAME && tracks.every(({ width }) => necksPads([pad], width).length > 0);
  };
  let wayOf: ReturnType<typeof trackWays> | undefined;
  const toNext = (name: string) => {
    wayOf ??= trackWays(board, net);
    return Math.min(...[...byName.keys()].flatMap((other) => (other === name ? [] : (wayOf!(name, other) ?? []))));
  };
  return new Set(
    thin.flatMap((place) => {
      const tracks = place.filter((item) => item.kind === "track");
      const ends = place.filter((item) => item.kind === "pad");
      const [end] = ends;
      const isPlain = place.every(({ kind }) => kind === "via" || kind === "track" || kind === "pad");
      if (tracks.length === 0 || !isPlain || ends.length > 1 || (end && !isFine(end.id, tracks))) return [];
      const beyond = lines.filter((line) => meet(place, line)).map(lengthOf);
      if (beyond.length !== (end ? 1 : 2)) return [];
      const length = lengthOf(place);
      const isShort = length <= Math.min(NARROW_SHARE * sum(beyond), ...beyond);
      const isMeant = isShort && (!end || length <= NARROW_SHARE * (toNext(end.id) - length));
      return isMeant ? tracks.flatMap(({ uuid }) => uuid ?? []) : [];
    }),
  );
}

const lengthOf = (line: readonly NetItem[]): number =>
  sum(line.flatMap((item) => (item.kind === "track" ? lineLength(item.points) : [])));

/** What of a net joins without some tracks and vias. */
function islandsWithout(board: BoardFile, net: string, but: ReadonlySet<string>): NetItem[][] {
  const items = itemsByNet(board, new Set([net]), but).get(net) ?? [];
  return islandsOf(items.filter((item) => item.kind !== "fill" || isPour(item)));
}

function joinedOn(board: BoardFile, net: string, but: ReadonlySet<string>, former: Places = new Map()): Joined {
  return islandsWithout(board, net, but).map((island) => {
    const pads = island.flatMap((item) => (item.kind === "pad" ? item.id : isPour(item) ? "" : []));
    const ends = island.flatMap((item) =>
      item.kind === "track" ? endsOf(item) : item.kind === "via" ? [item.at] : [],
    );
    const left = [...former].flatMap(([pad, box]) => (ends.some((end) => boxesMeet(box, boxOf([end]))) ? pad : []));
    return new Set([...pads, ...left]);
  });
}

/** The links that a net lacks if only its tracks of at least that width count. */
export function linksAt(board: BoardFile, net: string, width: number): UnroutedLink[] {
  const isThinner = thinnerOn(board, net);
  const thin = copperItems(board).filter((item) => item.net === net && isThinner(item, width));
  return linksBetween(net, islandsWithout(board, net, new Set(thin.map(({ uuid }) => uuid))));
}

/** How wide the tracks that went had joined two pads, and all widths below that down to the least; the widest first. */
export function widthsBetween(stood: Stood | undefined, a: string, b: string, least: number): number[] {
  const isIn = (joined: Joined) => joined.some((names) => names.has(a) && names.has(b));
  if (!stood || isIn(stood.otherwise)) return [];
  const first = stood.widths.findIndex(({ joined }) => isIn(joined));
  return first < 0 ? [] : stood.widths.slice(first).flatMap(({ width }) => (width > least + SAME ? width : []));
}

const SAME = 1e-6;
