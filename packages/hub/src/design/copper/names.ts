// A board knows its nets by their full names only, while agents often leave the sheet's path out, or write a name as KiCad's
// reports do.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { netAliases, netSpelling } from "@gavrovesk/protocol/kicad/nets";
import type { PcbOp } from "../pcbops/types.js";

/** The sentence on the first net that the board has only under a longer name, or null. */
export function shortNet(board: BoardFile, nets: readonly string[]): string | null {
  const names = new Set(board.netNames());
  const short = nets.filter((net) => !names.has(net));
  if (short.length === 0) return null;
  const aliases = netAliases([...names].map((name) => ({ name })));
  const net = short.find((each) => aliases.has(each));
  return net === undefined
    ? null
    : `${board.file} has no net ${net}; give its full name (${aliases.get(net)!.join(", ")}).`;
}

/** The operations with their nets as the board writes them. */
export function inBoardNames(board: BoardFile, ops: readonly PcbOp[]): PcbOp[] {
  let spelling: ((net: string) => string) | undefined;
  const spelt = (net: string) => (spelling ??= netSpelling(board.netNames()))(net);
  return ops.map((op) => {
    if ("zone" in op) return { ...op, zone: op.zone.replace(/^.+(?=@[^@]*$)/, spelt) };
    if (op.op === "pair") return { ...op, nets: [spelt(op.nets[0]), spelt(op.nets[1])] };
    if (!("net" in op) || op.net === undefined) return op;
    const named = { ...op, net: spelt(op.net) };
    return named.op === "stitch" && named.along
      ? { ...named, along: { ...named.along, net: spelt(named.along.net) } }
      : named;
  });
}
