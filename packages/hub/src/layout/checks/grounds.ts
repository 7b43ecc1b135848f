// Whether capacitors and converters have their ground beside them (LW-504, and the way back of LW-506), by the copper
// that is drawn: a track may part a pad from the via that stands next to it.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { NetItem } from "@gavrovesk/kicad/connectivity";
import { sum } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { hotReturns, nearestReturns } from "../hotreturns.js";
import { meetsPour, wayToPlane } from "../planeways.js";
import { isCap } from "../roles/parts.js";
import { partIs, pinsOfPart } from "../roles/topology.js";
import { rule } from "../rules.js";
import { isDrilled } from "../slots.js";
import { kindsOf, type PlacementFacts, pinName, stands } from "./placed.js";
import { copperWays, drawnPads, shortestWay } from "./routing/ways.js";
import { copperByNet, padsByNet } from "./survey.js";
import type { Verdicts } from "./verdicts.js";
import { tenths } from "./words.js";

/** How many times as far as it should be a way by copper is looked for. */
const LOOKED_FOR = 4;

export function groundVias(out: Verdicts, board: BoardFile, { t, roles, pad }: PlacementFacts) {
  const vias = [...copperByNet(board)].flatMap(([net, items]) =>
    t.isGround(net) ? items.filter(({ kind }) => kind === "via") : [],
  );
  if (vias.length === 0)
    return out.skip("LW-504", copperByNet(board).size > 0 ? "No ground vias." : "No ground vias yet (not routed).");
  const { max } = rule("LW-504").params;
  // A chip's own holes below it lead down as well.
  const holes = [...padsByNet(board)].flatMap(([net, pads]) => (t.isGround(net) ? pads.filter(isDrilled) : []));
  const ways = [...vias.map(({ points }) => points[0]!), ...holes.map((hole) => hole.at)];
  const isDrawn = drawnPads(board);
  for (const { ref, role } of roles) {
    const isCapacitor =
      role === "decoupling" || role === "bulk" || (["filter", "hot-loop"].includes(role) && partIs(t, ref, isCap));
    const ground = isCapacitor && pinsOfPart(t, ref).find(({ net }) => t.isGround(net));
    const at = ground && stands(board, ref) && pad(ref, ground.pin);
    if (!at) continue;
    const reach = LOOKED_FOR * max;
    const way = shortestWay(copperWays(board, ground.net), at, reach);
    const isReached = Number.isFinite(way);
    const isLost = !isReached && isDrawn(ground.net, pinName(ground));
    // Before a pad's first copper is drawn, what counts is whether there is a via.
    const d = isReached ? way : Math.min(...ways.map((to) => distance(at, to)));
    const how = isReached ? " by copper" : isLost ? `, but copper leads to none within ${reach} mm` : "";
    if (d <= max && !isLost) {
      const own = { name: pinName(ground), net: ground.net, at };
      const on = wayToPlane(board, own, max, reach);
      if (on === 0) continue;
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
    const call = `pcb_edit with via {net: "${ground.net}", near: "${pinName(ground)}"}`;
    out.hit("LW-504", ref, `${ref}'s ground pad: the nearest ground via is ${tenths(d)} away${how}.`, { at, call });
  }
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
