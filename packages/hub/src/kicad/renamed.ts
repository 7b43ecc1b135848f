// Nets that only have another name. KiCad names many after their parts, and each version after another pin of them.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { NetPad } from "@gavrovesk/protocol/kicad/compare";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { type Finding, type Netlist, type NetlistNet, netIn } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";

export const NO_NET = "—";

/** A pad's net on two sides. */
export interface PadNets {
  old: string;
  now: string;
}

/** Tells the pads whose net went over to its new name with all its pads, and met no others there. */
export function renaming(pads: readonly PadNets[]): (pad: PadNets) => boolean {
  const ends = (side: keyof PadNets, other: keyof PadNets) =>
    new Map([...groupBy(pads, (pad) => pad[side])].map(([net, all]) => [net, new Set(all.map((one) => one[other]))]));
  const [became, came] = [ends("old", "now"), ends("now", "old")];
  return ({ old, now }) => {
    const sources = came.get(now)!;
    return (
      old !== NO_NET &&
      now !== NO_NET &&
      became.get(old)!.size === 1 &&
      sources.size === 1 + Number(sources.has(NO_NET))
    );
  };
}

type PadOnNet = Pick<NetPad, "ref" | "pad" | "net">;

/** The nets of a board that its schematic calls otherwise, and that join the same pins there, with its names of them. */
export function renamedNets(board: readonly PadOnNet[], schematic: readonly NetlistNet[]): Map<string, string> {
  const key = ({ ref, pad }: Omit<PadOnNet, "net">) => `${ref}\n${pad}`;
  const nets = new Map(
    schematic.flatMap(({ name, nodes }) => nodes.map(({ ref, pin }) => [key({ ref, pad: pin }), unescapeNet(name)])),
  );
  const numbered = board.filter(({ pad }) => pad !== "");
  const pads = numbered.map((pad) => ({ old: unescapeNet(pad.net), now: nets.get(key(pad)) ?? NO_NET }));
  // A pin whose pad has no net yet will have the schematic's.
  const isRenamed = renaming(pads);
  return new Map(pads.flatMap((pad) => (pad.old !== pad.now && isRenamed(pad) ? [[pad.old, pad.now]] : [])));
}

export const renamedOn = ({
  board,
  netlist,
}: {
  board: BoardFile | null;
  netlist: Netlist | null;
}): Map<string, string> =>
  renamedNets(
    (board?.footprints() ?? []).flatMap(({ reference: ref, pads }) =>
      pads.flatMap(({ number: pad, net }) => (net ? { ref, pad, net } : [])),
    ),
    netlist?.nets ?? [],
  );

export const isNetConflict = ({ type }: Pick<Finding, "type">): boolean => type === "net_conflict";

/** Of what KiCad tells of pads on other nets than the schematic's, that which only a name makes. */
export const isRenaming = (finding: Finding, renamed: ReadonlyMap<string, string>): boolean =>
  isNetConflict(finding) && finding.items.some((item) => renamed.has(unescapeNet(netIn(item) ?? "")));
