// Vias to the plane beside the ground of capacitors and of the chips that these serve. A pour on the pads' own layer
// may join them all before anything is drawn, but a capacitor works through the shortest way to the plane below.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { wholePads } from "@gavrovesk/kicad/route";
import type { RoutedConnection } from "@gavrovesk/kicad/steproute";
import { type Box, boxesMeet, boxOf, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import type { ViaOp } from "../design/pcbops/types.js";
import { copperWays, drawnPads, shortestWay } from "./checks/routing/ways.js";
import { padName, padsByNet } from "./checks/survey.js";
import { leadsFarRound, type WayBack, wayBack } from "./groundways.js";
import { isOverPlane } from "./matchvias.js";
import type { RoutingStep } from "./model.js";
import { type PlanePad, wayToPlane } from "./planeways.js";
import { isCap, toldOf } from "./roles/parts.js";
import { rule } from "./rules.js";

type NearVia = ViaOp & { near: string };

export const isCapacitor = (part: FootprintInfo): boolean => part.pads.length === 2 && isCap(toldOf(part));

/**
 * Those that some parts on a step's nets still lack, by the measure of the rule that tells of them. What no copper has
 * reached yet, the router joins.
 */
export function bypassVias(
  board: BoardFile,
  { id, nets, viaBudget }: Pick<RoutingStep, "id" | "nets" | "viaBudget">,
  isMeant: (part: FootprintInfo) => boolean,
): NearVia[] {
  if (viaBudget === 0) return [];
  const { max } = rule("LW-504").params;
  const isDrawn = drawnPads(board);
  return board.footprints().flatMap((part) => {
    if (!part.pads.some(({ net }) => net !== undefined && nets.includes(net)) || !isMeant(part)) return [];
    return wholePads(part).flatMap((pad) => {
      const { net = "", number, type, at } = pad;
      const near = `${part.reference}.${number}`;
      if (!isGround(net) || type === "thru_hole" || !isOverPlane(board, pad)) return [];
      const isLed = Number.isFinite(shortestWay(copperWays(board, net), at, max));
      return isLed || !isDrawn(net, near) ? [] : { op: "via" as const, net, near, stub: true, group: id };
    });
  });
}

/** How far from a track a via may end on the piece of a plane that the track cuts off, in mm. */
const AROUND = 5;

const boxesRound = (routed: readonly Pick<RoutedConnection, "path">[]): Box[] =>
  routed.map(({ path }) => grow(boxOf(path.flatMap((leg) => ("via" in leg ? [leg.via] : leg.points))), AROUND));

/** The pads of capacitors whose vias led to the plane before some tracks were drawn, and end on a small piece since. */
export function cutOffPads(
  before: BoardFile,
  after: BoardFile,
  routed: readonly Pick<RoutedConnection, "path">[],
): PlanePad[] {
  const { max } = rule("LW-504").params;
  const near = boxesRound(routed);
  return after
    .footprints()
    .filter(isCapacitor)
    .flatMap(({ reference, pads }) =>
      pads.flatMap(({ net = "", number, at }) => {
        const pad = { name: `${reference}.${number}`, net, at };
        if (!isGround(net) || !near.some((box) => boxesMeet(box, boxOf([at])))) return [];
        return wayToPlane(after, pad, max) > 0 && wayToPlane(before, pad, max) === 0 ? pad : [];
      }),
    );
}

/** Tells of them. `told` are the pads of which that is said already. */
export function cutOffNote(pads: readonly PlanePad[], told: readonly string[]): string | null {
  const lost = pads.flatMap(({ name, net }) => (told.includes(name) ? [] : `${name} (${net})`));
  return lost.length > 0
    ? `These tracks cut the planes below capacitors, whose vias end on small pieces of them now, so that their currents go on by other vias, maybe a long way round: ${lost.join(", ")}. Draw the tracks round them elsewhere, or move their parts.`
    : null;
}

/** A capacitor whose current comes back to its chip far round. */
export interface FarBack extends PlanePad, WayBack {}

/** Those near some tracks. */
export function farBackOn(board: BoardFile, routed: readonly Pick<RoutedConnection, "path">[]): FarBack[] {
  const near = boxesRound(routed);
  return board.footprints().flatMap((part) => {
    const ground = isCapacitor(part) ? part.pads.find(({ net = "" }) => isGround(net)) : undefined;
    if (!ground || !near.some((box) => boxesMeet(box, boxOf([ground.at])))) return [];
    const chip = chipAt(board, part);
    const pad = { name: `${part.reference}.${ground.number}`, net: ground.net!, at: ground.at };
    return chip === undefined ? [] : (farBackFrom(board, pad, chip) ?? []);
  });
}

export function farBackFrom(board: BoardFile, pad: PlanePad, chip: string): FarBack | null {
  const { max } = rule("LW-504").params;
  const found = wayBack(board, pad, chip);
  const down = shortestWay(copperWays(board, pad.net), pad.at, max);
  return found && leadsFarRound(board, pad, found, Number.isFinite(down) ? down : 0) ? { ...pad, ...found } : null;
}

/**
 * Vias beside the ground of chips to which that current comes back far round, where they end that: tracks may have cut
 * the pour that joined the two, over a plane that is whole. `far` are the capacitors that it still does from.
 */
export function backVias(
  board: BoardFile,
  { id, viaBudget }: Pick<RoutingStep, "id" | "viaBudget">,
  routed: readonly Pick<RoutedConnection, "path">[],
  draw: (board: BoardFile, via: NearVia) => BoardFile | null,
): { ops: NearVia[]; board: BoardFile; far: FarBack[] } {
  let now = board;
  const found = farBackOn(board, routed);
  const ops = (viaBudget === 0 ? [] : found).flatMap((each) => {
    const { net, back } = each;
    const chip = back.part.reference;
    // The via for another capacitor may have ended this, too.
    if (now !== board && !farBackFrom(now, each, chip)) return [];
    const via = { op: "via" as const, net, near: padName(back), stub: true, group: id };
    const made = draw(now, via);
    if (!made || farBackFrom(made, each, chip)) return [];
    now = made;
    return via;
  });
  const far = now === board ? found : found.flatMap((each) => farBackFrom(now, each, each.back.part.reference) ?? []);
  return { ops, board: now, far };
}

/** The chip that a capacitor smooths the supply of. */
function chipAt(board: BoardFile, { side, pads }: FootprintInfo): string | undefined {
  const fed = pads.find(({ net }) => net !== undefined && !isGround(net));
  const pins = fed ? (padsByNet(board).get(fed.net!) ?? []) : [];
  const near = pins.filter(
    ({ part, at }) => isIc(part.reference) && part.side === side && distance(at, fed!.at) <= rule("LW-503").params.warn,
  );
  return greatest(near, ({ at }) => -distance(at, fed!.at))?.part.reference;
}

export const bypassNote = (vias: readonly { net: string; near: string }[]): string =>
  `Vias lead the ground of capacitors and chips to its plane beside them: ${vias.map(({ near, net }) => `${near} (${net})`).join(", ")}.`;
