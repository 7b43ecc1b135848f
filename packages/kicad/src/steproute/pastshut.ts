// Joins pads of a net with each other that were all to be led to one that is shut in: without it they would all stay
// open, though there may be ways between them.

import { unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { isFirst } from "./open.js";
import { sizeOf } from "./search.js";
import { drawAs, isMade, isSpent, NEAR, type Work } from "./single.js";
import type { ConnectionEnd, FailedConnection } from "./types.js";

/** Answers what is still without a way. */
export function linkPastShut(work: Work, failed: readonly FailedConnection[]): FailedConnection[] {
  const made = unique(failed.map(({ net }) => net)).flatMap((net) => linkOn(work, net));
  const isNow = ({ net, from, to }: FailedConnection) =>
    made.some((i) => {
      const { net: its, a, b } = work.connections[i]!;
      return its === net && a.name === from && b?.name === to;
    });
  return failed.filter((each) => !isNow(each));
}

/** The places of the connections that such ways stand for: one less than lead to the pad. */
function linkOn(work: Work, net: string): number[] {
  const { spec, planes, connections, firstMissing, routes } = work;
  if (planes.has(net) || sizeOf(spec, net).padsOnly) return [];
  const open = [...connections.keys()].slice(firstMissing).flatMap((i) => {
    const { net: its, a, b } = connections[i]!;
    const isOpen =
      its === net && b && !routes.at(i) && !isFirst(spec, a.name, b.name) && !isMade(work, connections[i]!);
    return isOpen ? [{ i, ends: [a, b] }] : [];
  });
  const leadingTo = (name: string) => open.filter(({ ends }) => ends.some((end) => end.name === name));
  const shut = open.flatMap(({ ends }) => ends).find(({ name }) => leadingTo(name).length > 1);
  if (!shut) return [];
  const waiting = leadingTo(shut.name);
  const others = waiting.flatMap(({ ends }) => ends.filter(({ name }) => name !== shut.name && !spec.taps?.has(name)));
  const made: number[] = [];
  for (const [a, b] of nearestFirst(others)) {
    if (waiting.length < 2 || isSpent(work)) break;
    const link = { net, a, b, length: distance(a.at, b.at) };
    const { i } = waiting[0]!;
    if (isMade(work, link) || !drawAs(work, i, link, NEAR).ok) continue;
    made.push(i);
    waiting.shift();
  }
  return made;
}

const nearestFirst = (ends: readonly ConnectionEnd[]) =>
  ends
    .flatMap((a, i) => ends.slice(i + 1).map((b) => [a, b] as const))
    .sort(([a, b], [c, d]) => distance(a.at, b.at) - distance(c.at, d.at));
