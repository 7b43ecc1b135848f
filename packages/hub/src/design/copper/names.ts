// A board knows its nets by their full names only, while agents often leave the sheet's path out.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { netAliases } from "@gavrovesk/protocol/kicad/nets";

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
