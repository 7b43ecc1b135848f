// Gives fine pins that later steps are to draw their ways out again, where the ways of this one have shut them in: none
// of those would give way to a later step.

import { centreOf, grow } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { placesOn } from "../route/neck.js";
import { boxHolds, fillHolds } from "../spatial.js";
import { dropsBy, wayOf } from "./escapes.js";
import { connections as linksOf, planes } from "./open.js";
import { CORRIDORS, isForeign, ROUND, sizeOf } from "./search.js";
import { areMade, isSpent, LEVEL_BUDGET, place, search, searchDirect, type Work } from "./single.js";
import type { FilledArea, RoutedConnection, StepConnection } from "./types.js";

/** How many times its length a track counts where it would shut a pin in. */
const SHUT = 100;
/** How closely a route is looked over for them, in mm. */
const BETWEEN = 0.25;
/** How long the links of a pin's net are that keep their ways, in mm. A pin with a longer one keeps a way to a via. */
const NEAR = 6;
/** How much longer a way may be for them that takes no via, in mm: a crystal's line is to be short. */
const WITHOUT_VIAS = 10;

/**
 * Draws the ways that shut pins in anew, round those that the pins need. `made` are joined by ways that lead past them.
 */
export function openPins(work: Work, made: readonly number[]): void {
  const { board, spec, rules, outline, connections, firstMissing, routes } = work;
  if (spec.cutOff || !outline) return;
  const mayMove = (i: number) => {
    const { b, meant, wider, orDrop } = connections[i]!;
    return i >= firstMissing && b && !meant && !wider && !orDrop;
  };
  const farthest = spec.viaBudget === 0 ? WITHOUT_VIAS : ROUND;
  const crossing = () =>
    routes.inOrder().flatMap(([i, route]) => {
      const waysOut = mayMove(i) ? waysOutAt(route, spec) : [];
      return waysOut.length > 0 ? { i, length: route.length, waysOut } : [];
    });
  const crossed = unique(crossing().flatMap(({ waysOut }) => waysOut));
  if (crossed.length === 0) return;
  const others = (spec.areas ?? []).filter(({ net, isWayOut }) => isWayOut && !spec.nets.includes(net));
  const poured = planes(board, unique(others.map(({ net }) => net)));
  // Pins in a pour are joined by that, or led to it again. Beside one on another layer they need a via.
  const isPoured = ({ net, layer, box }: FilledArea) =>
    poured.get(net)?.some((fill) => fill.layer === layer && fillHolds(fill.polygon, centreOf(box)));
  const later = new Set(others.filter((way) => !isPoured(way)));
  const neededBy = (way: FilledArea) =>
    dropsBy(board, [way], spec, outline).flatMap((out) =>
      poured.has(way.net) ? [{ link: out, isOwn: true }] : linksFrom(work, out),
    );
  const hasWay = (link: StepConnection) => wayOf(board, routes.around, link, spec, rules, outline).ok;
  const isShut = (needed: readonly Needed[]) => needed.some(({ isOwn, link }) => isOwn && !hasWay(link));
  for (const way of crossed) {
    const needed = later.has(way) ? neededBy(way) : [];
    if (!isShut(needed)) continue;
    if (isSpent(work)) return;
    const closing = crossing().filter(({ waysOut }) => waysOut.includes(way));
    const shutByThem = () => {
      const waysOut = unique(closing.flatMap(({ i }) => waysOutAt(routes.at(i)!, spec)));
      return waysOut.filter((each) => later.has(each) && isShut(neededBy(each))).length;
    };
    const before = shutByThem();
    const areas = spec.areas!.map((area) => (area === way ? { ...area, cost: SHUT } : area));
    routes.attempt(() => {
      routes.remove(closing.map(({ i }) => i));
      const places = keep(work, needed);
      if (!places) return false;
      const areRound = closing.every(({ i, length }) => {
        const whole = connections[i]!;
        const { connection, found } = searchDirect(work, whole, { areas }) ?? {
          connection: whole,
          found: search(work, whole, CORRIDORS, { areas, budget: LEVEL_BUDGET }),
        };
        if (!found.ok || found.length > length + farthest) return false;
        place(work, i, connection, found);
        return true;
      });
      routes.remove(places);
      // Round one pin, a way may close the next.
      return areRound && shutByThem() <= before && areMade(work, made);
    });
  }
}

/** The ways out of other nets' pins that a route crosses, or closes from beside: by its width, or by a via. */
function waysOutAt({ net, width, path }: RoutedConnection, spec: Work["spec"]): FilledArea[] {
  const size = sizeOf(spec, net);
  const half = (width ?? size.width) / 2;
  const places = path.flatMap((leg): { at: Point; off: number; layer: string | null }[] =>
    "via" in leg
      ? [{ at: leg.via, off: size.via.size / 2, layer: null }]
      : placesOn(leg.points, BETWEEN).map((at) => ({ at, off: half, layer: leg.layer })),
  );
  return (spec.areas ?? []).filter(
    (area) =>
      area.isWayOut &&
      isForeign(area, net) &&
      places.some(({ at, off, layer }) => (!layer || layer === area.layer) && boxHolds(grow(area.box, off), at)),
  );
}

interface Needed {
  link: StepConnection;
  /** Whether it is the pin's. */
  isOwn: boolean;
}

/** The short links of a pin's net, and the pin's way to a via if none of them is its own. */
function linksFrom({ board, spec }: Work, out: StepConnection): Needed[] {
  const all = linksOf(board, { ...spec, nets: [out.net], refs: [] }, new Map());
  const near = all.flatMap((link) => {
    const isOwn = [link.a.name, link.b?.name].includes(out.a.name);
    return link.length <= NEAR ? { link, isOwn } : [];
  });
  return near.some(({ isOwn }) => isOwn) ? near : [{ link: out, isOwn: true }, ...near];
}

/**
 * Draws these as if they were the step's, so that what is drawn after them goes round them. Answers their places;
 * null where a pin has no way.
 */
function keep({ board, spec, rules, outline, connections, routes }: Work, needed: readonly Needed[]): number[] | null {
  const places: number[] = [];
  for (const { link, isOwn } of needed) {
    const { net, a, b, width } = link;
    const found = wayOf(board, routes.around, link, spec, rules, outline!);
    if (!found.ok && isOwn) return null;
    if (!found.ok) continue;
    const place = connections.length + places.length;
    routes.put(place, { ...found, net, from: a.name, to: b?.name ?? "", ...(width !== undefined && { width }) });
    places.push(place);
  }
  return places;
}
