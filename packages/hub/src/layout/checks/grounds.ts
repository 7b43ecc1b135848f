// Whether capacitors and converters have their ground beside them (LW-504, and the way back of LW-506), by the copper
// that is drawn: a track may part a pad from the via that stands next to it.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { NetItem } from "@gavrovesk/kicad/connectivity";
import { refOf } from "@gavrovesk/kicad/steproute";
import { pours } from "@gavrovesk/kicad/zones";
import type { Advice } from "@gavrovesk/protocol/advice";
import { sum } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { LOOKED_FOR, leadsFarRound, wayBack } from "../groundways.js";
import { hotReturns, nearestReturns } from "../hotreturns.js";
import { liesInPlane, mayMeetPour, meetsPour, type PlanePad, wayToPlane } from "../planeways.js";
import { isCap } from "../roles/parts.js";
import { partIs, pinsOfPart } from "../roles/topology.js";
import { rule } from "../rules.js";
import { isDrilled } from "../slots.js";
import { supplyPinAt } from "./passives.js";
import { kindsOf, type PlacementFacts, pinName, stands } from "./placed.js";
import { copperWays, drawnPads, shortestWay } from "./routing/ways.js";
import { copperByNet, padName, padsByNet } from "./survey.js";
import type { Verdicts } from "./verdicts.js";
import { tenths } from "./words.js";

export function groundVias(out: Verdicts, board: BoardFile, placed: PlacementFacts) {
  const { t, roles, pad } = placed;
  const viasOn = (net: string) => (copperByNet(board).get(net) ?? []).filter(({ kind }) => kind === "via");
  if (![...copperByNet(board).keys()].some((net) => t.isGround(net) && viasOn(net).length > 0))
    return out.skip("LW-504", copperByNet(board).size > 0 ? "No ground vias." : "No ground vias yet (not routed).");
  const { max } = rule("LW-504").params;
  /** A chip's own holes below it lead down as well. Another ground's via is none of this one's. */
  const waysDown = (net: string) => [
    ...viasOn(net).map(({ points }) => points[0]!),
    ...padsByNet(board)
      .get(net)!
      .flatMap((own) => (isDrilled(own) ? [own.at] : [])),
  ];
  const isDrawn = drawnPads(board);
  const poured = new Set(pours(board).map(({ net }) => net));
  for (const { ref, role } of roles) {
    const isCapacitor =
      role === "decoupling" || role === "bulk" || (["filter", "hot-loop"].includes(role) && partIs(t, ref, isCap));
    const ground = isCapacitor && pinsOfPart(t, ref).find(({ net }) => t.isGround(net));
    const at = ground && stands(board, ref) && pad(ref, ground.pin);
    // A ground that runs in tracks, as an isolated side's may, has no plane to lead down to.
    if (!at || (poured.size > 0 && !poured.has(ground.net))) continue;
    const reach = LOOKED_FOR * max;
    const way = shortestWay(copperWays(board, ground.net), at, reach);
    const isReached = Number.isFinite(way);
    const isLost = !isReached && isDrawn(ground.net, pinName(ground));
    // Before a pad's first copper is drawn, what counts is whether there is a via.
    const d = isReached ? way : Math.min(...waysDown(ground.net).map((to) => distance(at, to)));
    const how = isReached ? " by copper" : isLost ? `, but copper leads to none within ${reach} mm` : "";
    const own = { name: pinName(ground), net: ground.net, at };
    // Of several grounds, one may have no vias yet, or lie on one layer.
    if (d === Infinity) continue;
    const isBeside = d <= max && !isLost;
    if (isBeside || liesInPlane(board, own)) {
      const on = wayToPlane(board, own, max, reach);
      if (on === 0) {
        // LW-506 looks at a converter's.
        const pin = role === "hot-loop" ? undefined : supplyPinAt(placed, ref);
        const round = pin && wayRound(board, own, isBeside ? d : 0, pin.ref);
        if (round) out.hit("LW-504", ref, round.text, { at, call: round.call });
        continue;
      }
      const next = Number.isFinite(on)
        ? `the nearest to the plane is ${tenths(on)} away by copper`
        : `copper leads to none to the plane within ${reach} mm`;
      const [why, what] = meetsPour(board, own, max)
        ? ["end on small pieces of ground that tracks have cut off", "lead these tracks elsewhere"]
        : ["meet no ground pour on other layers", "set one where the plane is"];
      const text = `${ref}'s ground pad: the vias beside it ${why}, and ${next}: ${what}, or move ${ref}.`;
      out.hit("LW-504", ref, text, { at });
      continue;
    }
    const found = `${ref}'s ground pad: the nearest ground via is ${tenths(d)} away${how}`;
    if (mayMeetPour(board, own)) {
      const call = `pcb_edit with via {net: "${ground.net}", near: "${pinName(ground)}"}`;
      out.hit("LW-504", ref, `${found}.`, { at, call });
    } else
      out.hit(
        "LW-504",
        ref,
        `${found}, and no ground is poured below it that another via could meet: move ${ref} to where there is.`,
        { at },
      );
  }
}

/** Tells of a capacitor whose current comes back to its chip far round; `down` is how far its nearest via is. */
function wayRound(board: BoardFile, pad: PlanePad, down: number, chip: string): Advice | null {
  const found = wayBack(board, pad, chip);
  if (!found || !leadsFarRound(board, pad, found, down)) return null;
  const { back, apart, way, within, isLedDown } = found;
  const { name, net } = pad;
  const long = Number.isFinite(way) ? tenths(way) : `more than ${within} mm`;
  const lead = `${name} and ${padName(back)} (${net}) are ${tenths(apart)} apart, but ${long} by copper`;
  return isLedDown
    ? { text: `${lead}: tracks cut the ground between them. Lead these elsewhere, or move ${refOf(name)}.` }
    : {
        text: `${lead}: ${chip} has no ground via beside it.`,
        call: `pcb_edit with via {net: "${net}", near: "${padName(back)}"}`,
      };
}

/**
 * A converter's switched current has to come back beside its way there, whether by a pour or by vias and the plane
 * below. Where tracks leave it neither, the loop is as long as its way round them.
 */
export function hotLoopReturns(out: Verdicts, board: BoardFile, { rows, roles }: PlacementFacts) {
  const { warn } = rule("LW-505").params;
  const isDrawn = drawnPads(board);
  const hot = new Set(roles.flatMap(({ ref, role }) => (role === "hot-loop" ? ref : [])));
  for (const { chip, back, cap, ground } of nearestReturns(hotReturns(board, kindsOf(rows)))) {
    if (!hot.has(cap)) continue;
    const waysFrom = copperWays(board, ground.net!);
    const straight = distance(back.at, ground.at);
    const isBack = (item: NetItem) => item.kind === "pad" && distance(item.at, back.at) === 0;
    const beside = shortestWay(waysFrom, ground.at, LOOKED_FOR * warn, isBack);
    const down = [ground, back].map(({ at }) => shortestWay(waysFrom, at, LOOKED_FOR * warn));
    const way = Math.min(beside, straight + sum(down));
    const isReached = Number.isFinite(way);
    const ends = [`${chip.reference}.${back.number}`, `${cap}.${ground.number}`];
    if (isReached ? way <= Math.max(warn, 2 * straight) : !ends.every((pad) => isDrawn(ground.net!, pad))) continue;
    const long = isReached ? `${tenths(way)} by copper` : `no copper joins them within ${LOOKED_FOR * warn} mm`;
    const text = `${chip.reference}'s hot loop: its ground and ${cap}'s are ${tenths(straight)} apart, but ${long}: join them directly, or lead each to the plane by a via beside it.`;
    out.hit("LW-506", chip.reference, text, { about: `return from ${cap}`, at: ground.at });
  }
}
