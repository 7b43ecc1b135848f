// What a surge meets on a line that has ESD parts: it comes in by a connector, and is to reach those before all else.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import type { NetSize } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isConnectorRef } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { type BoardPad, padsByNet } from "./checks/survey.js";
import { CARRYING } from "./ipc.js";
import { isSwitch, isTvs, toldOf } from "./roles/parts.js";

const isConnector = ({ reference }: FootprintInfo) => isConnectorRef(reference);

const isEsd = (part: FootprintInfo) =>
  (isTvs(toldOf(part)) || /^TVS\d/.test(part.reference)) && part.pads.some(({ net }) => isGround(net ?? ""));

/** Whether a surge that comes in by a line of some kind is an ESD part's to take: a supply's takes other clamps. */
export const isLine = (kind: ClassKind | null | undefined): boolean =>
  !!kind && kind !== "ground" && !CARRYING.includes(kind);

export const nearestTo = ({ at }: BoardPad, pads: readonly BoardPad[]): BoardPad[] =>
  pads.toSorted((a, b) => distance(a.at, at) - distance(b.at, at));

/**
 * By a net's pads the ESD parts on it, what else it joins besides connectors, and the connectors by which a surge comes
 * in, each by its pad nearest to an ESD part: those that one stands at, and those like them, as a bus has for the
 * cables in and out. The line may run on to others within the device, and a button's needs no such care.
 */
export function guardedLine(pads: readonly BoardPad[]) {
  const guards = pads.filter(({ part }) => isEsd(part));
  const others = pads.filter(({ part }) => !isConnector(part) && !isEsd(part));
  const ways = pads.filter(({ part }) => isConnector(part) || isSwitch(toldOf(part)));
  const guarded = guards.flatMap((esd) => nearestTo(esd, ways).slice(0, 1)).filter(({ part }) => isConnector(part));
  const alike = ways.filter(({ part }) => guarded.some((other) => other.part.libId === part.libId));
  const entries = [...groupBy(alike, ({ part }) => part.reference).values()].map(
    (own) => greatest(own, ({ at }) => -Math.min(...guards.map((esd) => distance(esd.at, at))))!,
  );
  return { guards, others, entries };
}

/** The same for the router: the parts' references, or null where there is nothing to care for. */
export function guardedOn(board: BoardFile, net: string): NetSize["guarded"] | null {
  const { guards, others, entries } = guardedLine(padsByNet(board).get(net) ?? []);
  if (entries.length === 0 || others.length === 0) return null;
  const refs = (pads: readonly BoardPad[]) => unique(pads.map(({ part }) => part.reference));
  return { entries: refs(entries), guards: refs(guards) };
}
