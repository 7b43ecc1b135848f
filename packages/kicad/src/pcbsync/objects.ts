// Takes a change out of a board that others have worked on since, object by object: footprints, tracks, zones and
// drawings keep their uuids. What is left is no board that anybody has seen, so KiCad has to
// fill its zones and check it.
import { isSameButIds } from "@gavrovesk/protocol/kicad/compare";
import { BoardFile } from "../board.js";
import { islandsOf, itemsByNet, type NetItem } from "../connectivity.js";
import { atomsOf, type CstList, type CstNode, firstOf, glance, listsNamed, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { kw, L, str, toForm } from "../format.js";
import { categoryOf, insertAll, keyOf, netCodes } from "../pcbops/order.js";
import { takeOff } from "../pcbops/run.js";
import { copperItems } from "../route/copper.js";
import { isNumbered, numberOf } from "../util.js";
import { refuseOlder } from "../versions.js";
import { isReplaced } from "./items.js";
import { nameNets } from "./netops.js";
import { unusedNets } from "./nets.js";

/** One object of a board, or a piece of one. */
interface Piece {
  text: string;
  node: CstNode;
  /** The whole board's text. */
  board: string;
}

type Pieces = ReadonlyMap<string, Piece>;

export interface BoardWithout {
  text: string;
  /** The nets on which tracks come back that others have led anew since. */
  anew: readonly string[];
}

/**
 * The board `text` without the change that led from `before` to `after`; null when others have changed the same of one
 * of its objects since, or took off what it drew in place of what would come back. What others have removed stays away,
 * and what they have drawn again stays there.
 * @param kept the objects, by their uuids, that stay as they are
 * @param carried the pads, fields and footprints, by their uuids, whose nets, words and flags follow from the
 * schematic: where others have brought these in step since, they stay, and keep nothing from going
 * @param isRedo the change is an Undo that is taken back: it can't give an object back its
 * place, say, while that isn't there
 */
export function withoutObjectChange(
  text: string,
  before: string,
  after: string,
  kept: readonly string[] = [],
  carried: ReadonlySet<string> = new Set(),
  isRedo = false,
): BoardWithout | null {
  const given = [text, before, after].map((each) => new BoardFile("the board", each));
  // Its objects may have no uuids.
  for (const board of given) refuseOlder("board", board.file, board.version);
  if (new Set(given.map(({ version }) => version)).size > 1) return null;
  const boards = underOneName(given as [BoardFile, BoardFile, BoardFile]);
  if (!boards) return null;
  const codes = sharedCodes(boards);
  const [now, old, made] = boards.map((board) => numbered(board, codes)) as [BoardFile, BoardFile, BoardFile];
  const [here, was, is] = [now, old, made].map(objectsOf) as [Pieces, Pieces, Pieces];

  const edit = new TextEdit(now.text);
  const gone = new Set<string>();
  const back: CstList[] = [];
  for (const key of new Set([...was.keys(), ...is.keys()])) {
    const [left, first, second] = [here.get(key), was.get(key), is.get(key)];
    if (same(first, second) || same(left, first)) continue;
    if (!left && second && !(first && isRedo)) continue;
    if (kept.includes(idOf((first ?? second)!))) continue;
    const node = (first ?? second)!.node as CstList;
    if (FRAME.has(node.name)) return null;
    if (first && left) {
      if (isUntouched(left, second)) edit.replace(left.node, first.text);
      else if (!second || !takeInside(edit, left, first, second, carried)) return null;
    } else if (!categoryOf(node.name) || !isAsMade(left, second, carried)) return null;
    else if (left) gone.add(key);
    else back.push(node);
  }
  // A part that is gone has made no room for tracks.
  const isPart = ({ name }: CstList) => name === "footprint";
  const drew = back.some(isPart) ? is : new Map([...is].filter(([, { node }]) => !isPart(node as CstList)));
  if (back.length > 0 && isReplaced(here, was, drew)) return null;
  const anew = back.length > 0 ? ledAnew([now, old, made], back) : [];

  let board = new BoardFile(now.file, edit.apply());
  const commit = (change: (edit: TextEdit) => void) => {
    const next = new TextEdit(board.text);
    change(next);
    if (next.changed) board = new BoardFile(board.file, next.apply());
  };
  if (gone.size > 0) {
    const left = objectsOf(board);
    const items = [...gone].flatMap((key) => (left.get(key)?.node as CstList | undefined) ?? []);
    commit((edit) => takeOff(edit, board, items));
  }
  // Nets may come back, or lose all that was on them: others could then not get their names back from the table.
  const isOther = [now, made].some((board) => String(board.netNames()) !== String(old.netNames()));
  if (isOther) commit((edit) => addNets(edit, board, old, codes));
  for (const category of new Set(back.map(({ name }) => categoryOf(name)!))) {
    const items = back
      .filter(({ name }) => categoryOf(name) === category)
      .map((node) => ({ key: keyOf(old, node, () => codes), form: toForm(old.text, node) }));
    commit((edit) => insertAll(edit, board, category, items));
  }
  if (isOther && board.syntax === 9) board = new BoardFile(board.file, unusedNets(board)?.text ?? board.text);
  return hasNetBack(board, now, made) || isTwice(board, [now, old]) ? null : { text: board.text, anew };
}

/**
 * Whether a net of `made` is back that others have done away with. One without pads and tracks has only left the table.
 */
function hasNetBack(board: BoardFile, now: BoardFile, made: BoardFile): boolean {
  const [known, own] = [now, made].map((each) => new Set(each.netNames())) as [Set<string>, Set<string>];
  const returned = board.netNames().filter((name) => !known.has(name) && own.has(name));
  const unused = (returned.length > 0 && unusedNets(made)?.dropped) || [];
  return returned.some((name) => !unused.includes(name));
}

/** Whether a reference is on a board twice that none of the others has twice. */
function isTwice(board: BoardFile, others: readonly BoardFile[]): boolean {
  let twice = repeated(board);
  for (const other of others) {
    if (twice.length === 0) return false;
    const known = repeated(other);
    twice = twice.filter((ref) => !known.includes(ref));
  }
  return twice.length > 0;
}

function repeated(board: BoardFile): string[] {
  const refs = board.footprints().flatMap(({ reference }) => (isNumbered(reference) ? reference : []));
  return refs.filter((ref, i) => refs.indexOf(ref) < i);
}

/** What all other objects rest on. */
const FRAME = new Set(["version", "layers"]);

/** In these each piece stands for itself: one moves a part while another gives it a value. */
const OPEN = new Set(["footprint", "property", "pad"]);

/**
 * The same inside one object; false where others changed the same piece of it. A text that others have put elsewhere
 * since stays there: whoever places a part clears the references that it covers.
 */
function takeInside(edit: TextEdit, whole: Piece, before: Piece, after: Piece, carried: ReadonlySet<string>): boolean {
  if (whole.node.kind === "atom" || !OPEN.has(whole.node.name)) return false;
  const isText = whole.node.name === "property";
  const [here, was, is] = [whole, before, after].map(insideOf) as [Pieces, Pieces, Pieces];
  for (const key of new Set([...was.keys(), ...is.keys()])) {
    const [left, first, second] = [here.get(key), was.get(key), is.get(key)];
    if (same(first, second) || same(left, first)) continue;
    if (!isUntouched(left, second)) {
      if ((isText && !key.startsWith("atom")) || isCarried((left ?? second)!, whole, carried)) continue;
      if (left && !first && isAsMade(left, second, carried)) edit.remove(left.node);
      else if (!left || !first || !second || !takeInside(edit, left, first, second, carried)) return false;
    } else if (left && first) edit.replace(left.node, first.text);
    else if (left) edit.remove(left.node);
    else if (first?.node.kind !== "list") return false;
    else {
      const { name } = first.node;
      const lists = [...here.values()].map(({ node }) => node).filter((node) => node.kind === "list");
      const beside = lists.findLast((node) => node.name === name) ?? lists.at(-1);
      if (!beside) return false;
      edit.insertAfter(beside, toForm(first.board, first.node));
    }
  }
  return true;
}

/**
 * Whether others have left something as a change made it, but for what they carried there from the schematic, and for
 * where and how its texts are printed: whoever places a part moves those of its neighbours.
 */
function isAsMade(left: Piece | undefined, made: Piece | undefined, carried: ReadonlySet<string>): boolean {
  if (isUntouched(left, made)) return true;
  if (!left || !made || left.node.kind === "atom" || !OPEN.has(left.node.name)) return false;
  const isText = left.node.name === "property";
  const [here, is] = [left, made].map(insideOf) as [Pieces, Pieces];
  return [...new Set([...here.keys(), ...is.keys()])].every((key) => {
    const [one, other] = [here.get(key), is.get(key)];
    const piece = (one ?? other)!;
    const isPrint = isText && piece.node.kind === "list" && PRINT.has(piece.node.name);
    return isPrint || isCarried(piece, left, carried) || isAsMade(one, other, carried);
  });
}

/** Where and how a text is printed. */
const PRINT = new Set(["at", "layer", "hide", "unlocked", "effects"]);

/** What of a pad, a field and a footprint follows from the schematic. */
const CARRIED: ReadonlyMap<string, readonly string[]> = new Map([
  ["pad", ["net", "pinfunction", "pintype"]],
  ["property", ["atom"]],
  ["footprint", ["attr"]],
]);

function isCarried({ node }: Piece, whole: Piece, carried: ReadonlySet<string>): boolean {
  if (whole.node.kind === "atom" || carried.size === 0) return false;
  const name = node.kind === "atom" ? "atom" : node.name;
  return (
    (CARRIED.get(whole.node.name)?.includes(name) ?? false) && carried.has(firstOf(glance(whole.node), "uuid") ?? "")
  );
}

/** The nets on which others have since joined, with tracks of their own, what the copper that comes back had joined. */
function ledAnew([now, old, made]: [BoardFile, BoardFile, BoardFile], back: readonly CstNode[]): string[] {
  const known = new Set([old, made].flatMap((board) => copperItems(board).map(({ uuid }) => uuid)));
  const drawn = new Set(copperItems(now).flatMap(({ uuid, net }) => (known.has(uuid) ? [] : net)));
  const lost = new Set(back);
  const nets = new Set(
    copperItems(old).flatMap(({ node, net }) => (net && drawn.has(net) && lost.has(node) ? net : [])),
  );
  if (nets.size === 0) return [];
  // What others had led on from it, and have taken off since, doesn't come back.
  const there = new Set(copperItems(now).map(({ uuid }) => uuid));
  const off = copperItems(old).flatMap(({ uuid, node }) => (there.has(uuid) || lost.has(node) ? [] : uuid));
  const without = [new Set<string>(), new Set(off), new Set<string>()];
  const items = [now, old, made].map((board, i) => itemsByNet(board, nets, without[i]));
  return [...nets].filter((net) => {
    const [here, was, is] = items.map((each) => islandByPad(islandsOf(each.get(net) ?? []))) as [Pads, Pads, Pads];
    // Of the pads that were joined and are again, all lay in one island meanwhile, unless the change had parted them.
    const meanwhile = new Map<string, number>();
    return [...was].some(([pad, island]) => {
      const [left, apart] = [here.get(pad), is.get(pad)];
      if (left === undefined || apart === undefined) return false;
      const both = `${island} ${left}`;
      if (!meanwhile.has(both)) meanwhile.set(both, apart);
      return meanwhile.get(both) !== apart;
    });
  });
}

type Pads = ReadonlyMap<string, number>;

const islandByPad = (islands: readonly NetItem[][]): Pads =>
  new Map(islands.flatMap((items, i) => items.flatMap(({ kind, id }) => (kind === "pad" ? [[id, i] as const] : []))));

// Nets

/**
 * The boards `now`, before and after a change, with each net under one name: KiCad names a net by its parts, so that
 * whoever adds one may rename it. The change's own renames are undone in all that others have put on these nets. Null
 * when others have renamed the same.
 */
function underOneName([now, old, made]: [BoardFile, BoardFile, BoardFile]): BoardFile[] | null {
  const names = new Set(now.netNames());
  const own = new Map([...renamedNets(made, old)].filter(([is, was]) => !isNameBack(now, old, names, is, was)));
  // An Undo of the rest of the change may have given a net its old name back.
  if ([...own].some(([is, was]) => names.has(is) === names.has(was))) return null;
  const [here, done] = [now, made].map((board) => withNames(board, own)) as [BoardFile, BoardFile];
  const since = renamedNets(done, here);
  if ([...since.values()].some((name) => old.netNames().includes(name))) return null;
  return [here, ...[old, done].map((board) => withNames(board, since))];
}

/**
 * Whether an Undo of the rest of a change has given a net its old name back, while what stays of the change keeps the
 * new one: all that is left of the old net's pads has the old name.
 */
function isNameBack(now: BoardFile, old: BoardFile, names: ReadonlySet<string>, is: string, was: string): boolean {
  if (!names.has(is) || !names.has(was)) return false;
  const first = new Map(old.footprints().map(({ uuid, pads }) => [uuid, pads]));
  const left = now.footprints().flatMap(({ uuid, pads }) => {
    const then = first.get(uuid) ?? [];
    return pads.filter(({ number }) => then.some((pad) => pad.number === number && pad.net === was));
  });
  return left.length > 0 && left.every(({ net }) => net === was);
}

/** The nets that another board has by a name of its own, going by the pads of the parts on both. */
function renamedNets(board: BoardFile, other: BoardFile): Map<string, string> {
  const [own, others] = [board, other].map((each) => new Set(each.netNames())) as [Set<string>, Set<string>];
  const renamed = new Map<string, string>();
  if ([...own].every((name) => others.has(name))) return renamed;
  const parts = new Map(other.footprints().map(({ uuid, pads }) => [uuid, pads]));
  const apart = new Set<string>();
  for (const { uuid, pads } of board.footprints())
    for (const { number, net } of pads) {
      if (net === undefined || others.has(net)) continue;
      const there = parts.get(uuid)?.find((pad) => pad.number === number);
      if (!there) continue;
      if (there.net === undefined || own.has(there.net) || (renamed.get(net) ?? there.net) !== there.net)
        apart.add(net);
      else renamed.set(net, there.net);
    }
  const whole = [...renamed].filter(([from]) => !apart.has(from));
  const joined = whole.map(([, to]) => to).filter((name, i, all) => all.indexOf(name) !== i);
  return new Map(whole.filter(([, to]) => !joined.includes(to)));
}

function withNames(board: BoardFile, names: ReadonlyMap<string, string>): BoardFile {
  if (names.size === 0) return board;
  const edit = new TextEdit(board.text);
  nameNets(edit, board, names);
  return edit.changed ? new BoardFile(board.file, edit.apply()) : board;
}

/** One numbering for all boards' nets, the first board's as far as that goes. */
function sharedCodes(boards: readonly BoardFile[]): ReadonlyMap<string, number> {
  const codes = new Map(netCodes(boards[0]!));
  let last = Math.max(0, ...codes.values());
  for (const board of boards) for (const name of board.netNames()) if (!codes.has(name)) codes.set(name, ++last);
  return codes;
}

/** A board with its nets numbered so, that its items read like another's. KiCad 10 names them instead. */
function numbered(board: BoardFile, codes: ReadonlyMap<string, number>): BoardFile {
  const names = board.netTable();
  const codeOf = (code: number) => codes.get(names.get(code) ?? "") ?? code;
  if ([...names.keys()].every((code) => codeOf(code) === code)) return board;
  const edit = new TextEdit(board.text);
  for (const { items } of listsNamed(board.root, "net")) {
    const [first] = items;
    const code = first?.kind === "atom" ? numberOf(first.value) : 0;
    if (codeOf(code) !== code) edit.replace(first!, String(codeOf(code)));
  }
  return new BoardFile(board.file, edit.apply());
}

/** Adds the nets of another board that a KiCad 9 board's table lacks. */
function addNets(edit: TextEdit, board: BoardFile, other: BoardFile, codes: ReadonlyMap<string, number>): void {
  const last = board.root.items.findLast((item): item is CstList => item.kind === "list" && item.name === "net");
  const known = new Set(board.netNames());
  if (board.syntax === 9 && last)
    for (const name of other.netNames())
      if (!known.has(name)) edit.insertAfter(last, L("net", kw(String(codes.get(name))), str(name)));
}

// Objects

/** A board's objects by their uuids, and the rest by name. The net table is no object. */
const objectsOf = ({ root, text }: BoardFile): Pieces =>
  piecesOf(
    text,
    root.items.filter((item) => item.kind === "atom" || item.name !== "net"),
  );

const insideOf = ({ board, node }: Piece): Pieces => piecesOf(board, node.kind === "list" ? glance(node).items : []);

function piecesOf(board: string, nodes: readonly CstNode[]): Pieces {
  const pieces = new Map<string, Piece>();
  const counts = new Map<string, number>();
  for (const node of nodes) {
    const piece = { text: textOf(board, node), node, board };
    const id = idOf(piece);
    const count = counts.get(id) ?? 0;
    counts.set(id, count + 1);
    pieces.set(`${id} ${count}`, piece);
  }
  return pieces;
}

function idOf(piece: Piece): string {
  const { node } = piece;
  if (node.kind === "atom") return "atom";
  const list = glance(node);
  const id = node.name === "property" ? atomsOf(list)[0] : firstOf(list, "uuid");
  // KiCad 10 gives teardrops none: one that differs is another.
  return id ?? (categoryOf(node.name) ? unfilled(piece) : node.name);
}

const same = (a: Piece | undefined, b: Piece | undefined): boolean =>
  a === b || (!!a && !!b && (a.text === b.text || isSameButIds(unfilled(a), unfilled(b))));

/** The same with its ids: a field with another one was given anew by others, whose it is. */
const isUntouched = (left: Piece | undefined, made: Piece | undefined): boolean =>
  left === made || (!!left && !!made && (left.text === made.text || unfilled(left) === unfilled(made)));

/** A zone's text without its fills, which follow from all the rest. */
function unfilled({ node, text, board }: Piece): string {
  if (node.kind === "atom" || node.name !== "zone") return text;
  const items = glance(node).items.filter((item) => item.kind === "atom" || item.name !== "filled_polygon");
  return items.map((item) => textOf(board, item).replace(/^\(fill\s+yes\b/, "(fill")).join("\n");
}
