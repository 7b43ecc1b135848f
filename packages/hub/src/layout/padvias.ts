// How many vias a part's pads take to their planes, by the currents that the plan has for their nets. What flows through a
// coil or a connector needs all of them; what a capacitor or a clamp takes does not.

import type { BoardFile, PadInfo } from "@gavrovesk/kicad/board";
import { groupBy } from "@gavrovesk/protocol/lists";
import type { CopperSettings } from "../design/copper/types.js";
import { isGround } from "./checks/routing/planes.js";
import { isIc, pinFn, prefixOf } from "./classify/names.js";
import { viaCurrent } from "./ipc.js";
import { isConnector, isFerrite, isFuse, isInductor, isLed, isShunt, isTvs, type Told } from "./roles/parts.js";
import { isControl } from "./roles/topology.js";

/** How many vias carry a current. */
export const viasFor = (amps: number, drill: number): number =>
  Math.ceil(amps / (viaCurrent(drill) || Number.POSITIVE_INFINITY) - 1e-9);

/** By REF.PIN, for the pads on these nets that take more than one. */
export function padVias(
  board: BoardFile,
  nets: readonly string[],
  { geometry }: Pick<CopperSettings, "geometry">,
): Map<string, number> {
  const found = new Map<string, number>();
  for (const { reference: ref, value, libId: footprint, pads } of board.footprints()) {
    const byNet = groupBy(
      pads.filter((pad) => pad.net !== undefined && mayCarry(ref, pad)),
      ({ net }) => net!,
    );
    for (const [net, own] of byNet) {
      if (!nets.includes(net)) continue;
      const amps = ampsAt({ ref, value, footprint }, net, [...byNet.keys()], geometry) / own.length;
      const vias = viasFor(amps, geometry(net).via.drill);
      if (vias > 1) for (const { number } of own) found.set(`${ref}.${number}`, vias);
    }
  }
  return found;
}

/** Whether more may flow through a pad than its own pin takes: of an IC's pads only through the outputs of a supply. */
const mayCarry = (ref: string, { number: pin, pinfunction, pintype }: PadInfo) =>
  isIc(ref) ? pintype === "power_out" : !isControl({ ref, pin, fn: pinFn({ fn: pinfunction ?? "", pin }) });

/** What flows between a part and one of its nets, in A; 0 where that is little, or nobody knows. */
function ampsAt(part: Told, net: string, nets: readonly string[], geometry: CopperSettings["geometry"]): number {
  const live = nets.filter((each) => !isGround(each));
  const currentOf = (each: string) => geometry(each).row?.current ?? 0;
  const known = live.map(currentOf).filter((amps) => amps > 0);
  if (known.length === 0) return 0;
  if (isConnector(part) || isIc(part.ref)) return isGround(net) ? Math.max(...known) : currentOf(net);
  // The same flows in as out.
  const through = Math.min(...known);
  if (!isFerrite(part) && (isInductor(part) || isFuse(part) || isShunt(part))) return through;
  // These may as well feed something small or clamp a signal.
  return known.length === live.length && (isFerrite(part) || isSwitchOrRectifier(part, live, geometry)) ? through : 0;
}

/** Transistors and rectifiers. A diode from a steady supply to ground only clamps it. */
function isSwitchOrRectifier(part: Told, live: readonly string[], geometry: CopperSettings["geometry"]): boolean {
  const prefix = prefixOf(part.ref);
  if (prefix !== "D") return prefix === "Q";
  return !isLed(part) && !isTvs(part) && (live.length > 1 || geometry(live[0]!).kind === "switching");
}
