// What a class's own current asks of a net's pads. The currents behind fuses, coils and regulators tell
// which of its branches carry less; where these don't add up to what somebody has recorded for the net
// itself, that holds all the same.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { refOf } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sum } from "@gavrovesk/protocol/lists";
import { nodeOf, padName, padsByNet, pinOf } from "./checks/survey.js";
import { takesSupply } from "./classify/names.js";
import { isEnd, outletsOn, passesLittle, type Return, type RowOf } from "./padvias.js";
import { isTestPoint, toldOf } from "./roles/parts.js";
import { isControl } from "./roles/topology.js";

/** Parts of a net through which more flows, together, than the currents on their other sides tell. */
export interface Unaccounted {
  /** By REF.PIN. */
  pads: readonly string[];
  amps: number;
}

/** A part, and what flows between it and a net, in A. */
export interface Taker {
  part: FootprintInfo;
  pads: readonly string[];
  amps: number;
}

/** `limits` are the most that the other currents let through each pad of the net, in A by REF.PIN. */
export function unaccounted(
  board: BoardFile,
  net: string,
  rowOf: RowOf,
  limits: ReadonlyMap<string, number>,
): Unaccounted[] {
  const row = rowOf(net);
  const all = row?.current;
  if (!all || isGround(net)) return [];
  const takers = takersOn(board, net, limits, all);
  const less = takers.filter(({ amps }) => amps > 0 && amps < all - 1e-9);
  const alone = () => less.map(({ pads, amps }) => ({ pads, amps: all - amps }));
  // A converter's switch, coil and diode take turns at carrying all of it.
  if (row.kind === "switching") return alone();
  const [only, ...more] = takers.filter(({ amps }) => amps > 0);
  // What its other parts lead to may all be taken for signals, as a relay's coil and its transistor are.
  if (only && more.length === 0 && (isEnd(only.part) || feedersOf(board, net, rowOf).includes(only.part))) {
    const pads = takers.flatMap((taker) => (taker !== only && leadsOn(taker.part, net) ? taker.pads : []));
    return pads.length > 0 ? [{ pads, amps: all }] : [];
  }
  // Between two it all flows through both.
  if (takers.filter(({ amps }) => amps > 0).length === 2) return alone();

  const outlets = feedersOf(board, net, rowOf);
  const isSource = ({ part }: Taker) => (outlets.length > 0 ? outlets.includes(part) : !isIc(part.reference));
  const missing = Math.max(0, all - sum(takers.filter(isSource).map(({ amps }) => amps)));
  const feeding = missing > 0 ? less.filter(isSource) : [];
  const fed = less.filter((taker) => !feeding.includes(taker) && !outlets.includes(taker.part));
  // What comes in goes out.
  const rest = 2 * all - sum(takers.map(({ amps }) => amps)) - missing;
  // Nobody knows which of them feed the others.
  if (feeding.length > 1 && fed.length === 0 && rest > 1e-9) return alone();
  const shares = [
    { of: feeding, amps: missing },
    { of: fed, amps: rest },
  ];
  return shares.flatMap(({ of, amps }) =>
    of.length > 0 && amps > 1e-9 ? { pads: of.flatMap(({ pads }) => pads), amps } : [],
  );
}

const leadsOn = (part: FootprintInfo, net: string): boolean =>
  !isIc(part.reference) &&
  !isTestPoint(toldOf(part)) &&
  !passesLittle(part) &&
  part.pads.some((pad) => pad.net === net && !isControl(pinOf(part.reference, pad)));

/**
 * What of a ground's own current flows through the pads of which `limits` tells nothing, nobody knows how much through
 * each. All of it comes in once and leaves once; `returned` tells what surely comes in, or leaves, by some parts.
 */
export function leftToOthers(
  board: BoardFile,
  ground: string,
  all: number,
  limits: ReadonlyMap<string, number>,
  returned: readonly Return[],
): Unaccounted[] {
  const pads = (padsByNet(board).get(ground) ?? []).map(padName);
  const known = [...groupBy(pads, refOf)].map(([ref, own]) => ({
    ref,
    amps: Math.min(all, sum(own.map((pad) => limits.get(pad) ?? 0))),
  }));
  // By one part it leaves the board, or comes from there.
  const outlet = greatest(known, ({ amps }) => amps);
  const others = returned.filter(({ ref }) => ref !== outlet?.ref);
  const amps = Math.min(all, 2 * all - (outlet?.amps ?? 0) - sum(others.map((each) => each.amps)));
  const unknown = pads.filter((pad) => !limits.has(pad));
  return unknown.length > 0 && amps > 1e-9 ? [{ pads: unknown, amps }] : [];
}

/** A net's parts, with `most` for what flows through a part or a pad of which `limits` tells no less. */
export const takersOn = (
  board: BoardFile,
  net: string,
  limits: ReadonlyMap<string, number>,
  most = Number.POSITIVE_INFINITY,
): Taker[] =>
  [...groupBy(padsByNet(board).get(net) ?? [], ({ part }) => part)].map(([part, own]) => {
    const pads = own.map(padName);
    return { part, pads, amps: Math.min(most, sum(pads.map((pad) => limits.get(pad) ?? most))) };
  });

/** The parts by which a supply that the board makes comes to its net. */
export const feedersOf = (board: BoardFile, net: string, rowOf: RowOf): FootprintInfo[] =>
  outletsOn(board, net, rowOf).flatMap(({ part }) => (isFedFrom(board, part, net, rowOf) ? [] : part));

/** Whether a coil takes its current from a net, as that of a step-up converter does, whose chip is fed there, too. */
function isFedFrom(board: BoardFile, part: FootprintInfo, net: string, rowOf: RowOf): boolean {
  if (isIc(part.reference)) return false;
  const nodes = part.pads.flatMap((pad) => (pad.net && rowOf(pad.net)?.kind === "switching" ? pad.net : []));
  return nodes.some((node) =>
    (padsByNet(board).get(node) ?? []).some(
      (pad) =>
        isIc(pad.part.reference) && pad.part.pads.some((other) => other.net === net && takesSupply(nodeOf(other))),
    ),
  );
}
