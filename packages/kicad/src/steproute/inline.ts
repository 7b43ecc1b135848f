// Which parts of a line follow each other. By the shortest links alone, a line may lead from a connector past its ESD
// part, and the two of a pair to different parts.

import { groupBy, sum } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import type { Apart } from "../connectivity.js";
import { type BoardPad, padsOf } from "../route/pads.js";
import { sizeOf } from "./search.js";
import type { RouteStepSpec } from "./types.js";

type Parts = ReadonlyMap<string, readonly BoardPad[]>;

/** How much farther off counts what stands on one line of a pair alone, in mm. */
const ASIDE = 1000;

/**
 * How far apart the pads count of a pair's line, or of one with ESD parts; nothing for any other. A way past an ESD
 * part is as long as that through it, and between two parts it is the same for both lines of a pair. Led through what
 * stands on one of them alone, as each half of a terminator does, these would part there: that hangs on them. Only an
 * ESD part is to be met on the way.
 */
export function inLine(board: BoardFile, spec: RouteStepSpec, net: string): Apart | undefined {
  const nets = spec.pairs?.find(({ nets }) => nets.includes(net))?.nets ?? [net];
  const { guarded } = sizeOf(spec, net);
  if (nets.length === 1 && !guarded) return undefined;
  const lines = nets.map((each) => partsOn(board, each));
  const own = lines[nets.indexOf(net)]!;
  const { entries = [], guards: all = [] } = guarded ?? {};
  // Led through a diode of its own each, a pair's lines would part there.
  const guards = all.filter((ref) => lines.every((parts) => parts.has(ref)));

  const between = (one: string, other: string) => {
    const both = lines.filter((parts) => parts.has(one) && parts.has(other));
    return sum(both.map((parts) => gapOn(parts, one, other))) / both.length;
  };
  const isBehind = (ref: string) => !entries.includes(ref) && !guards.includes(ref);
  const isAside = (ref: string) => !all.includes(ref) && !lines.every((parts) => parts.has(ref));
  const leadsPast = (one: string, other: string) => entries.includes(one) && isBehind(other);
  const partOf = new Map([...own].flatMap(([ref, pads]) => pads.map(({ at }) => [at, ref])));
  return (a, b) => {
    const [one, other] = [partOf.get(a)!, partOf.get(b)!];
    if (one === other) return distance(a, b);
    const isPast = guards.length > 0 && (leadsPast(one, other) || leadsPast(other, one));
    const way = isPast
      ? Math.min(...guards.map((guard) => between(one, guard) + between(guard, other)))
      : between(one, other);
    return way + distance(a, b) - gapOn(own, one, other) + (isAside(one) || isAside(other) ? ASIDE : 0);
  };
}

const partsOn = (board: BoardFile, net: string): Parts =>
  groupBy(
    padsOf(board).filter((pad) => pad.net === net),
    ({ ref }) => ref,
  );

const gapOn = (parts: Parts, one: string, other: string): number =>
  Math.min(...parts.get(one)!.flatMap((a) => parts.get(other)!.map((b) => distance(a.at, b.at))));
