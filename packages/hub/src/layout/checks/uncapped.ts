// The chips' pins whose rail has no capacitor at all (LW-503, and LW-505 at a converter's input). Nothing stands too far
// off there, so what measures distances would call it right.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { firstFew } from "@gavrovesk/protocol/text";
import { mainsNets } from "../classify/mains.js";
import { isLeftOpen, isNamedSupply, takesSupply } from "../classify/names.js";
import type { LayoutRecord } from "../model.js";
import { isLink } from "../roles/match.js";
import { isCap, isRes, isShunt, type Told } from "../roles/parts.js";
import {
  isInputPin,
  isOwnSupplyName,
  isSwitchPin,
  type NetPin,
  type NetTopology,
  netsOf,
  type PinRef,
  partIs,
  pinsOfPart,
} from "../roles/topology.js";
import { capsOn, pinText } from "./passives.js";
import { type PlacementFacts, pinName } from "./placed.js";
import { tellOnce, type Verdicts } from "./verdicts.js";

export function withoutCapacitor(out: Verdicts, placed: PlacementFacts, layout: LayoutRecord) {
  const { t, pad } = placed;
  for (const [rail, pins] of groupBy(uncapped(t), ({ net }) => net)) {
    const unfitted = [...t.unfitted].flatMap(([ref, nets]) =>
      prefixOf(ref) === "C" && nets.includes(rail) && nets.some(t.isGround) ? ref : [],
    );
    const lacks =
      unfitted.length > 0
        ? `no capacitor from ${rail} to ground is fitted (not populated: ${firstFew(sortedNames(unfitted), 3, ", ")})`
        : `the schematic has no capacitor from ${rail} to ground`;
    for (const [id, alike] of groupBy(pins, (pin) => (isConverterInput(t, pin) ? "LW-505" : "LW-503"))) {
      const found = alike.map((pin) => ({
        name: pinName(pin),
        part: pin.ref,
        lead: pinText(placed, pin),
        at: pad(pin.ref, pin.pin),
      }));
      tellOnce(out, layout, [id, rail], found, (left) => {
        const leads = left.map(({ lead }) => lead);
        return `${firstFew(leads, 3, ", ")}: ${lacks}.`;
      });
    }
  }
}

/** The supply pins that want a capacitor: one that only measures its rail is content without. */
export function capacitorPins(t: NetTopology): PinRef[] {
  const lacking = new Set(uncapped(t).map(pinName));
  return t.supplyPins.filter(
    (pin) => lacking.has(pinName(pin)) || capsOn({ t }, t.pinsOf.get(pin.ref)!.get(pin.pin)!.net).length > 0,
  );
}

/** The pins that want a capacitor on a rail without any. */
function uncapped(t: NetTopology): NetPin[] {
  const supplied = t.supplyPins.map(({ ref, pin }) => t.pinsOf.get(ref)!.get(pin)!);
  // Without its capacitor, what a chip makes for itself looks like any other pin.
  const own = [...t.pinsOf.keys()].filter(isIc).flatMap((ref) => pinsOfPart(t, ref).filter(isOwnSupplyName));
  const mains = mainsNets(t);
  return unique([...supplied, ...own]).filter(
    (pin) =>
      !t.isGround(pin.net) &&
      !mains.has(pin.net) &&
      capsOn({ t }, pin.net).length === 0 &&
      (isOwnOutput(pin) || isFed(t, pin)) &&
      !hasCapacitor(t, pin),
  );
}

/** ERC tells of one that nothing is joined to. */
const isOwnOutput = (pin: NetPin): boolean =>
  (pin.node.type === "power_out" || isOwnSupplyName(pin)) &&
  !isLeftOpen(pin.node) &&
  !pin.net.startsWith("unconnected-");

/** What keeps a clock going hangs at a cell, which needs no help. */
const BACKUP = /^V_?B(?:AT|CKP|ACKUP)$/i;

/** Whether a supply comes to a pin: a resistor that sets something may lead from a power input to ground. */
function isFed(t: NetTopology, { ref, fn, net, node }: NetPin): boolean {
  const hasOther = pinsOfPart(t, ref).some((pin) => pin.net !== net && !t.isGround(pin.net) && takesSupply(pin.node));
  // What another pin feeds may take a signal in at its VIN.
  if (!takesSupply(node) && (hasOther || !isNamedSupply(node))) return false;
  if (hasOther && BACKUP.test(fn)) return false;
  return t
    .on(net)
    .some((end) => end.ref !== ref && !(partIs(t, end.ref, isRes) && netsOf(t, end.ref).some(t.isGround)));
}

/** What a receiver feeds its antenna's amplifier by: a few ohms limit that current, with the capacitor behind them. */
const ANTENNA_SUPPLY = /(?:^|_)(?:RF|ANT)(?:_|$)/i;

/**
 * Whether a capacitor leads from a pin's rail to another pin of its chip, as from a high side's supply to the switch
 * pin, or to ground from behind a link, the shunt by which the current is measured or what limits an antenna's.
 */
function hasCapacitor(t: NetTopology, { ref, net, fn, node }: NetPin): boolean {
  const own = new Set(netsOf(t, ref));
  const limits = (part: Told) => node.type === "power_out" && ANTENNA_SUPPLY.test(fn) && isRes(part);
  return t.on(net).some((end) => {
    const others = netsOf(t, end.ref).filter((other) => other !== net);
    if (partIs(t, end.ref, isCap)) return others.some((other) => own.has(other));
    return (
      [isShunt, isLink, limits].some((is) => partIs(t, end.ref, is)) &&
      others.some((other) => capsOn({ t }, other).length > 0)
    );
  });
}

const isConverterInput = (t: NetTopology, pin: NetPin): boolean =>
  isInputPin(t, pin) && pinsOfPart(t, pin.ref).some((own) => isSwitchPin(t, own));
