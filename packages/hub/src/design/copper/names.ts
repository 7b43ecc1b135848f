// A board knows its nets by their full names only, while agents often leave the sheet's path out, or write
// a name as KiCad's reports do.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { once } from "@gavrovesk/kicad/util";
import { netSpelling, netsNamed } from "@gavrovesk/protocol/kicad/nets";
import type { PcbOp } from "../pcbops/types.js";

const finderOf = once((board: BoardFile) => netsNamed(board.netNames().map((name) => ({ name }))));

/** The sentence on the first net that the board has only under a longer name, or null. */
export function shortNet(board: BoardFile, nets: readonly string[]): string | null {
  for (const net of nets) {
    const meant = finderOf(board)(net);
    if (meant.length > 0 && !meant.includes(net))
      return `${board.file} has no net ${net}; give its full name (${meant.join(", ")}).`;
  }
  return null;
}

const spellingOf = once((board: BoardFile) => netSpelling(board.netNames()));

/** What the schematic calls nets of a board's file otherwise, with the file's names. */
export type FileNames = ReadonlyMap<string, string>;

const ofSchematic = once((names: FileNames) => netSpelling(names.keys()));

/** A net as the board writes it. A name that can mean several nets, or none, stays as it is. */
export function fullName(board: BoardFile, net: string, names?: FileNames): string {
  const own = spellingOf(board)(net);
  return (own === net && names?.get(ofSchematic(names)(net))) || own;
}

/** The operation with its nets as the board writes them. */
export function inBoardNames(board: BoardFile, op: PcbOp, names?: FileNames): PcbOp {
  const full = (written: string) => {
    const net = fullName(board, written, names);
    const short = shortNet(board, [net]);
    // A KiCad 10 board takes any name for a new net.
    if (short !== null) throw new EditError(short);
    return net;
  };
  if ("zone" in op) return { ...op, zone: op.zone.replace(/^.+(?=@[^@]*$)/, (net) => fullName(board, net, names)) };
  if (op.op === "pair") return { ...op, nets: [full(op.nets[0]), full(op.nets[1])] };
  if (!("net" in op) || op.net === undefined) return op;
  const named = { ...op, net: full(op.net) };
  return named.op === "stitch" && named.along
    ? { ...named, along: { ...named.along, net: full(named.along.net) } }
    : named;
}
