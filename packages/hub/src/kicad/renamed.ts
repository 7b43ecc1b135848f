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

/**
 * What a board calls the schematic's nets, also where it lags behind in more than names: a net is the one that has most
 * of its pads, or one of the same name. Whoever puts a pad on a net that others are on needs the board's name.
 * @param moving parts whose own pads count only where a net has no others
 */
export function namesOnBoard(
  board: BoardFile,
  schematic: readonly NetlistNet[],
  moving: readonly string[],
): Map<string, string> {
  const drawn = new Map(
    schematic.flatMap(({ name, nodes }) =>
      name.startsWith("unconnected-") ? [] : nodes.map(({ ref, pin }) => [`${ref}\n${pin}`, name]),
    ),
  );
  const pads = board.footprints().flatMap(({ reference: ref, pads }) =>
    pads.flatMap(({ number, net: own }) => {
      const net = drawn.get(`${ref}\n${number}`);
      return own && number !== "" ? { own, net, stays: !moving.includes(ref) } : [];
    }),
  );
  const shares = [...groupBy(pads, ({ own }) => own)].flatMap(([own, all]) =>
    [...groupBy(all, ({ net }) => net)].flatMap(([net, joined]) => {
      const staying = joined.filter(({ stays }) => stays).length;
      const isSame = net === own && staying > 0;
      if (net === undefined || !(isSame || joined.length * 2 > all.length)) return [];
      return { own, net, rank: [Number(isSame), staying, joined.length] };
    }),
  );
  const names = new Map<string, string>();
  // Of one net, the board may have two.
  for (const { own, net } of shares.sort((a, b) => compareRanks(b.rank, a.rank)))
    if (!names.has(net)) names.set(net, own);
  return names;
}

const compareRanks = (a: readonly number[], b: readonly number[]): number =>
  a.map((rank, i) => rank - b[i]!).find((by) => by !== 0) ?? 0;

export const isNetConflict = ({ type }: Pick<Finding, "type">): boolean => type === "net_conflict";

/** Of what KiCad tells of pads on other nets than the schematic's, that which only a name makes. */
export const isRenaming = (finding: Finding, renamed: ReadonlyMap<string, string>): boolean =>
  isNetConflict(finding) && finding.items.some((item) => renamed.has(unescapeNet(netIn(item) ?? "")));
