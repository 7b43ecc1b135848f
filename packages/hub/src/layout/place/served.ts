// Tells which parts of a block stand farther from the pins that they serve than the layout rules ask for: a region may
// have no room for all of them at their pins.

import { toAgent } from "@gavrovesk/protocol/advice";
import type { RuleHit } from "@gavrovesk/protocol/layout/status";
import { facingAway } from "../checks/facing.js";
import { radiosAside } from "../checks/feeds.js";
import { placedAnew } from "../checks/floor.js";
import { checkPassives } from "../checks/passives.js";
import { placementFacts } from "../checks/placed.js";
import { judged } from "../checks/verdicts.js";
import { tenths } from "../checks/words.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import { crossedPorts } from "../crossedports.js";
import { waiversIn } from "../model/items.js";
import type { LayoutRecord } from "../model.js";
import { placedApart } from "../roles/drawn.js";
import { freewheelPin } from "../roles/hanging.js";
import { freerPlaces } from "./freer.js";
import { hasPlaces } from "./standing.js";

/**
 * Of capacitors at supply pins, what belongs to converters, and crystals. How long a
 * converter's loop is, is told besides.
 */
const RULES: ReadonlySet<string> = new Set(["LW-503", "LW-506", "LW-507", "LW-509"]);

/** How far a diode may stand from the transistor or relay whose load it lies across, in mm. */
const FREEWHEEL = 10;

/** In sentences, of the parts that were placed and of what serves them. */
export function farFromPins(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  refs: readonly string[],
): string[] {
  const { board } = facts;
  if (!board) return [];
  const known = placementFacts(facts, layout, proposal);
  const isOne = (ref: string) => refs.includes(ref);
  // A chip that waits for its place says nothing of what is to stand beside it.
  const stands = ({ ref }: { ref: string }) => hasPlaces(board, [ref]);
  const own = {
    ...known,
    t: { ...known.t, supplyPins: known.t.supplyPins.filter(({ ref }) => isOne(ref)) },
    roles: known.roles.filter(({ ref, anchor }) => anchor && stands(anchor) && (isOne(ref) || isOne(anchor.ref))),
    decoupling: known.decoupling.filter(({ pin, caps }) => stands(pin) && (isOne(pin.ref) || caps.some(isOne))),
  };
  const waiverOf = waiversIn(layout);
  const { hits } = judged((out) => checkPassives(out, board, own, layout));
  // Coils are looked at on the whole board. What is only noted will do.
  const isOwn = ({ rule, target, severity }: RuleHit) =>
    RULES.has(rule) && severity !== "info" && (rule !== "LW-506" || isOne(target));
  const far = hits.filter((hit) => isOwn(hit) && !waiverOf(hit));
  const across = hits.filter((hit) => hit.rule === "LW-508" && isOne(hit.target) && !waiverOf(hit));
  const aside = judged((out) => {
    radiosAside(out, board, known, placedAnew(facts, layout, proposal));
    facingAway(out, board, known);
  }).hits;
  return [
    ...aside.flatMap((hit) => (isOne(hit.on ?? "") && !waiverOf(hit) ? toAgent(hit) : [])),
    ...(far.length > 0 ? [`Farther off than the layout rules ask: ${far.map(({ text }) => text).join(" ")}`] : []),
    ...across.map(({ text }) => text),
    ...crossedPorts(known.t, known.pad).flatMap(({ ref, ports, to }) =>
      (isOne(ref) || isOne(to)) && hasPlaces(board, [ref, to])
        ? `The lines from ${to} to ${ref} (${ports.map(({ fn, pin }) => fn || pin).join(", ")}) cross, wherever the two parts stand: one has to go far round. Exchange these two ports in the schematic, with what switches between them.`
        : [],
    ),
    ...freerPlaces(facts, layout, proposal, known, refs),
    ...refs.flatMap((ref) => {
      const pin = freewheelPin(known.t, ref);
      const d = pin && stands(pin) ? placedApart(known.t, known.gap, pin, ref) : 0;
      // A footprint may lack the pin's pad.
      const isFar = d > FREEWHEEL && Number.isFinite(d);
      return isFar ? `${ref}, which lies across a switched load, is ${tenths(d)} from ${pin!.ref}.` : [];
    }),
  ];
}
