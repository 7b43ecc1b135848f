// How tight a converter's placement is: its hot loop, round which the switched current runs, and its switch node.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import type { PlacementFacts } from "../checks.js";
import { prefixOf, SWITCH_PIN } from "../classify.js";
import { pinsOfPart } from "../roles/topology.js";
import { farads } from "../roles.js";

/** A stretch between two parts: from a pad of one to the nearest pad of the other, each by its number. */
interface Link {
  from: { ref: string; pads: string[] };
  to: { ref: string; pads: string[] };
}

export interface HotLoop {
  ic: string;
  /** The parts whose places decide. */
  refs: ReadonlySet<string>;
  loop: Link[];
  coil: Link;
}

/** The hot loop of a converter through its smallest input capacitor; null for any other part. */
export function hotLoopOf({ t, roles }: Pick<PlacementFacts, "t" | "roles">, ic: string): HotLoop | null {
  const node = pinsOfPart(t, ic).find(({ fn }) => SWITCH_PIN.test(fn))?.net;
  const coil = node === undefined ? undefined : t.on(node).find(({ ref }) => prefixOf(ref) === "L");
  const hot = roles.filter(({ role, anchor }) => role === "hot-loop" && anchor?.ref === ic);
  const size = ({ ref }: { ref: string }) => farads(t.parts.get(ref)?.value ?? "") ?? 1;
  const input = greatest(
    hot.filter(({ ref }) => prefixOf(ref) === "C"),
    (cap) => -size(cap),
  );
  if (node === undefined || !coil || !input) return null;
  const diode = hot.find(({ ref }) => prefixOf(ref) === "D");

  const padsOf = (ref: string, is: (net: string) => boolean) => ({
    ref,
    pads: pinsOfPart(t, ref).flatMap(({ pin, net }) => (is(net) ? pin : [])),
  });
  const link = (from: string, to: string, is: (net: string) => boolean): Link => ({
    from: padsOf(from, is),
    to: padsOf(to, is),
  });
  const isNode = (net: string) => net === node;
  const back = diode
    ? [link(ic, diode.ref, isNode), link(diode.ref, input.ref, t.isGround)]
    : [link(ic, input.ref, t.isGround)];
  return {
    ic,
    refs: new Set([ic, coil.ref, input.ref, ...(diode ? [diode.ref] : [])]),
    loop: [link(ic, input.ref, (net) => net === input.net), ...back],
    coil: link(ic, coil.ref, isNode),
  };
}

/** In mm, between the pads' centres. */
export function lengthsOn(board: BoardFile, { loop, coil }: HotLoop): { loop: number; node: number } {
  const at = ({ ref, pads }: Link["from"]) =>
    board.footprint(ref)?.pads.flatMap((pad) => (pads.includes(pad.number) ? [pad.at] : [])) ?? [];
  const lengthOf = ({ from, to }: Link) => Math.min(...at(from).flatMap((a) => at(to).map((b) => distance(a, b))));
  return { loop: loop.reduce((all, each) => all + lengthOf(each), 0), node: lengthOf(coil) };
}
