// The operations on a board's nets: pads put on nets, and nets renamed or joined.

import { plainOrder } from "@gavrovesk/protocol/order";
import { plural } from "@gavrovesk/protocol/text";
import type { BoardFile } from "../board.js";
import { atomsOf, type CstAtom, type CstList, childrenOf, firstOf, glance, listsNamed } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import type { PadNetSpec } from "../footprint.js";
import { quote } from "../format.js";
import { boardNow, commit } from "../pcbops/run.js";
import { padNet, setPadNet, stillUnconnected, touchingEnds } from "./nets.js";
import { find, resolve, type Sync, trackEnds } from "./run.js";
import type { RenameNetOp, RenameNetsOp, SetPadNetsOp } from "./types.js";

export function setPadNets(sync: Sync, { ref, padNets }: SetPadNetsOp): void {
  const before = find(boardNow(sync), ref);
  const contacts = touchingEnds(sync.board, before, trackEnds(sync));
  const numbers = new Set(before.pads.map(({ number }) => number));
  const nets = new Map<string, PadNetSpec | null>();
  for (const [number, request] of padNets) {
    if (number === "" || !numbers.has(number)) throw new EditError(`${ref} has no pad ${number}.`);
    nets.set(number, request && resolve(sync, request));
  }

  const edit = new TextEdit(sync.board.text);
  for (const pad of childrenOf(find(sync.board, ref).node, "pad")) {
    const [number = "", type] = atomsOf(pad);
    const net = nets.get(number);
    if (net === undefined) continue;
    if (type === "np_thru_hole") throw new EditError(`${ref} pad ${number} is a plain hole; it can't be on a net.`);
    setPadNet(edit, pad, net, sync.board.syntax === 10);
  }
  commit(sync, edit);
  keepApart(sync, ref);
  sync.lost.push(...stillUnconnected(sync.board, find(sync.board, ref), contacts).map((copper) => ({ ref, copper })));
  for (const [pad, net] of nets) sync.expect.push({ kind: "pad-net", ref, pad, net: net?.net.name ?? null });
  sync.summary.push(`set nets on ${plural(nets.size, "pad")} of ${ref}`);
}

/**
 * Gives several pads of a pin that is marked as not connected a net each, as KiCad's update from the schematic does: on
 * one net, copper would have to join them. KiCad numbers them in the order of their uuids.
 */
export function keepApart(sync: Sync, ref: string): void {
  const padsOf = () => childrenOf(find(sync.board, ref).node, "pad");
  const marked = padsOf().flatMap((pad, i) => {
    const read = glance(pad);
    const pin = { pinfunction: firstOf(read, "pinfunction"), pintype: firstOf(read, "pintype") };
    const net = pin.pintype?.includes("no_connect") ? padNet(sync.board, read) : undefined;
    return net === undefined ? [] : { i, uuid: firstOf(read, "uuid") ?? "", net, pin };
  });
  const taken = new Set<string>();
  const apart = new Map<number, PadNetSpec>();
  for (const { i, net, pin } of marked.sort((a, b) => plainOrder(a.uuid, b.uuid))) {
    let name = net;
    for (let n = 1; taken.has(name); n++) name = `${net}_${n}`;
    taken.add(name);
    if (name !== net) apart.set(i, { ...pin, net: resolve(sync, { net: name }).net });
  }
  if (apart.size === 0) return;
  const edit = new TextEdit(sync.board.text);
  const pads = padsOf();
  for (const [i, spec] of apart) setPadNet(edit, pads[i]!, spec, sync.board.syntax === 10);
  commit(sync, edit);
}

export const renameNet = (sync: Sync, { from, to }: RenameNetOp): void =>
  renameNets(sync, { op: "rename_nets", renames: new Map([[from, to]]) });

export function renameNets(sync: Sync, { renames, join = false }: RenameNetsOp): void {
  const board = boardNow(sync);
  const names = new Set(board.netNames());
  const pairs = new Map<string, string>();
  for (const [from, to] of renames) {
    if (from === to) continue;
    if (names.has(from)) pairs.set(from, to);
    else sync.warnings.push(`No net ${from} on ${board.file} to rename.`);
  }
  if (pairs.size === 0) return;

  const codes = new Map(board.nets().map(({ code, name }) => [name, code]));
  const joined = new Map<number, number>();
  /** Who has each new name: a net that keeps it, or the first to take it. */
  const holders = new Map([...names].filter((name) => !pairs.has(name)).map((name) => [name, name]));
  const summary: string[] = [];
  for (const [from, to] of pairs) {
    const holder = holders.get(to);
    summary.push(holder === undefined ? `renamed net ${from} to ${to}` : `joined net ${from} to ${to}`);
    if (holder === undefined) holders.set(to, from);
    else if (!join) throw new EditError(`${board.file} already has a net ${to}; renaming ${from} would join the two.`);
    else if (codes.has(from)) joined.set(codes.get(from)!, codes.get(holder)!);
  }

  const edit = new TextEdit(board.text);
  nameNets(edit, board, pairs, joined);
  commit(sync, edit);
  sync.ends = undefined;
  sync.names = undefined;
  sync.summary.push(...summary);
}

/**
 * Queues the new names of nets, wherever the board has them.
 * @param joined the codes of nets that join another, to the codes of these
 */
export function nameNets(
  edit: TextEdit,
  board: BoardFile,
  names: ReadonlyMap<string, string>,
  joined: ReadonlyMap<number, number> = new Map(),
): void {
  const rename = (atom: CstAtom | undefined) => {
    const to = atom && names.get(atom.value);
    if (to !== undefined) edit.replace(atom!, quote(to));
  };
  const table = new Set(childrenOf(board.root, "net").map(({ start }) => start));
  for (const list of listsNamed(board.root, "net")) {
    const [first, second] = atomNodes(list);
    if (first === undefined) continue;
    const code = first.quoted ? undefined : joined.get(Number(first.value));
    // The entry of a net that joins another is then unused, and goes.
    if (code !== undefined && table.has(list.start)) continue;
    if (code !== undefined) edit.replace(first, String(code));
    rename(second ?? (first.quoted ? first : undefined));
  }
  for (const list of listsNamed(board.root, "net_name")) rename(atomNodes(list)[0]);
}

const atomNodes = (list: CstList): CstAtom[] =>
  glance(list).items.filter((item): item is CstAtom => item.kind === "atom");
