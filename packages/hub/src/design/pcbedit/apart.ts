// Where a board and its schematic don't say the same, as KiCad's parity check and its update from the schematic see it.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import type { BoardOp } from "@gavrovesk/kicad/pcbsync";
import type { PartApart } from "@gavrovesk/protocol/events";
import { itemName } from "@gavrovesk/protocol/kicad/libid";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";
import { renamedOn } from "../../kicad/renamed.js";
import { boardNetlist, match, pinsOf, sharedReferences, updates } from "./sync.js";

/** Parts whose reference is not theirs alone are left out: KiCad's netlist mixes them up. */
export function partsApart(board: BoardFile, netlist: Netlist): PartApart[] {
  const footprints = board.footprints();
  const kept = boardNetlist(netlist, footprints);
  const shared = sharedReferences(kept);
  const parts = kept.parts.filter(({ ref }) => !shared.includes(ref));
  const pins = pinsOf(netlist, board.syntax === 10);
  const { matched } = match(parts, footprints);
  const placed = new Set(matched.values());
  const orphans = footprints.filter((each) => !placed.has(each));

  const renamed = renamedOn({ board, netlist });
  const onNets = groupBy(
    footprints.flatMap(({ pads }) => pads),
    ({ net }) => net,
  );
  const isSame: SameNet = (own, pin) => {
    if (!own?.startsWith("Net-(") || !pin) return false;
    // Up to KiCad 5 a pin that is on none had such a net as well.
    if (pin.startsWith("unconnected-(")) return onNets.get(own)?.length === 1;
    return pin.startsWith("Net-(") && renamed.get(unescapeNet(own)) === unescapeNet(pin);
  };

  const apart = parts.flatMap((part) => {
    const own = matched.get(part);
    if (!own) return { ref: part.ref, how: ["only in the schematic"] };
    // A net that somebody gave another name counts as another, as it does to KiCad.
    const how = differences(part, own, updates(part, own, pins), isSame);
    return how.length > 0 ? { ref: part.ref, how } : [];
  });
  const alone = orphans.filter(({ path, reference }) => path && !shared.includes(reference));
  return [...apart, ...alone.map(({ reference: ref }) => ({ ref, how: ["only on the board"] }))];
}

/** Whether only KiCad calls a net otherwise, after one of its pins: each version takes another, and so may a new part. */
type SameNet = (onBoard: string | undefined, drawn: string | undefined) => boolean;

/** Something of a part, and what it is on the board and in the schematic. */
type Told = [what: string, board: string, sheet: string];

function differences(
  { ref, footprint }: NetlistPart,
  placed: FootprintInfo,
  ops: readonly BoardOp[],
  isSame: SameNet,
): string[] {
  const told: Told[] = [
    ["reference", placed.reference, ref],
    ["footprint", itemName(placed.libId), itemName(footprint)],
    ...ops.flatMap((op) => toldBy(op, placed, isSame)),
  ];
  return told
    .filter(([, board, sheet]) => board !== sheet)
    .map(([what, board, sheet]) => `${what}: ${board || "empty"} on the board, ${sheet || "empty"} in the schematic`);
}

/** What an operation would change that brings the footprint in step. */
function toldBy(op: BoardOp, { properties, pads }: FootprintInfo, isSame: SameNet): Told[] {
  if (op.op === "set_fields")
    return [...op.fields].map(([name, text]) => [name, properties.get(name) ?? "", text ?? ""]);
  if (op.op === "set_pad_nets")
    return [...op.padNets].flatMap(([number, pin]): Told[] => {
      const own = pads.find((pad) => pad.number === number)?.net;
      return isSame(own, pin?.net) ? [] : [[`net of pad ${number}`, netWord(own), netWord(pin?.net)]];
    });
  if (op.op !== "set_flags") return [];
  const flag = (what: string, isOff: boolean | undefined): Told[] =>
    isOff === undefined ? [] : [[what, isOff ? "yes" : "no", isOff ? "no" : "yes"]];
  return [...flag("fitted", op.dnp), ...flag("in the BOM", op.excludeFromBom)];
}

const netWord = (net: string | undefined): string => (!net || net.startsWith("unconnected-") ? "none" : net);
