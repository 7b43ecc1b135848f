// One run of the operations that carry a schematic's changes onto a board, and what they share.
import type { BoardFile, CopperEnd, FootprintInfo } from "../board.js";
import { childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import type { FieldStyle, PadNetSpec } from "../footprint.js";
import { kw, L, str } from "../format.js";
import { netCodes } from "../pcbops/order.js";
import { boardNow, commit, type Draft } from "../pcbops/run.js";
import type { BoardEditResult, PadNetRequest, UnconnectedCopper } from "./types.js";

/** Copper that met a footprint's pads and meets none of its net there now. */
export interface LostContact {
  ref: string;
  copper: UnconnectedCopper;
}

export interface Sync extends Draft, Omit<BoardEditResult, "text" | "unconnected"> {
  lost: LostContact[];
  style: FieldStyle;
  /** References of footprints that wait to be written. */
  adding: Set<string>;
  /** References by the part numbers that came with their library footprints, in words. */
  brought: Map<string, string[]>;
  /** The board's track ends. No operation but a net's renaming changes them. */
  ends: CopperEnd[] | undefined;
  /** The names of a KiCad 10 board's nets, which are spread over its items. */
  names: Set<string> | undefined;
}

/** The one footprint with that reference. */
export function find(board: BoardFile, ref: string): FootprintInfo {
  const [found, ...others] = board.footprintsNamed(ref);
  if (!found) throw new EditError(`No footprint ${ref} on ${board.file}.`);
  if (others.length > 0) {
    throw new EditError(
      `${ref} is on ${board.file} ${others.length + 1} times. Give each footprint its own reference ` +
        "(annotate the schematic and update the board), then try again.",
    );
  }
  return found;
}

export function trackEnds(sync: Sync): CopperEnd[] {
  sync.ends ??= boardNow(sync).copperEnds();
  return sync.ends;
}

/** What a pad is written with, its net brought onto the board when it is new there. */
export const resolve = (sync: Sync, { net, ...pin }: PadNetRequest): PadNetSpec => ({ ...pin, net: netFor(sync, net) });

function netFor(sync: Sync, name: string): PadNetSpec["net"] {
  const { board } = sync;
  if (board.syntax === 10) {
    sync.names ??= new Set(board.netNames());
    if (!sync.names.has(name)) sync.addedNets.push(name);
    sync.names.add(name);
    return { code: 0, name };
  }

  const codes = netCodes(board);
  const known = codes.get(name);
  if (known !== undefined) return { code: known, name };
  const code = Math.max(0, ...codes.values()) + 1;
  const last = (list: string) => childrenOf(board.root, list).at(-1);
  const before = last("net") ?? last("setup") ?? last("layers");
  if (!before) throw new EditError(`${board.file} has no layer table.`);
  const edit = new TextEdit(board.text);
  edit.insertAfter(before, L("net", kw(String(code)), str(name)));
  commit(sync, edit);
  sync.addedNets.push(name);
  return { code, name };
}
