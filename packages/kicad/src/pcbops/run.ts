// A board that several operations change one after the other. New items are gathered and written together, so that a
// thousand added tracks read the board once; ask `boardNow` for a board that has them.
import { BoardFile, type FootprintInfo, isLocked } from "../board.js";
import { atomsOf, type CstList, child, firstOf, glance } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { type KicadExpr, L, str } from "../format.js";
import { type Category, footprintKey, type ItemKey, insertAll, insertTop } from "./order.js";

export interface Draft {
  /** The board without what is in `added`. Its layers, nets and format are always right. */
  board: BoardFile;
  added: Added;
  uuid: () => string;
}

/** New items of one category that the text has not got yet. */
interface Added {
  category: Category;
  items: { key: ItemKey; form: KicadExpr }[];
  /** What waits until the board has them. */
  waiting: (() => void)[];
}

export const newDraft = (board: BoardFile, uuid: () => string): Draft => ({
  board,
  added: { category: "drawing", items: [], waiting: [] },
  uuid,
});

/** One run of layout operations. */
export interface Run extends Draft {
  summary: string[];
  warnings: string[];
  /** References of the footprints that were moved or added. */
  touched: Set<string>;
  /** Whether copper may have changed. */
  copper: boolean;
  project: string | undefined;
}

/** Queues a new top-level item for its place in the file; `written` is called once the board has it. */
export function add(draft: Draft, category: Category, key: ItemKey, form: KicadExpr, written?: () => void): void {
  if (draft.added.category !== category) {
    boardNow(draft);
    draft.added.category = category;
  }
  draft.added.items.push({ key, form });
  if (written) draft.added.waiting.push(written);
}

/** The board with everything that was added. */
export function boardNow(draft: Draft): BoardFile {
  const { category, items, waiting } = draft.added;
  if (items.length > 0) {
    const edit = new TextEdit(draft.board.text);
    insertAll(edit, draft.board, category, items);
    draft.added = { category, items: [], waiting: [] };
    commit(draft, edit);
    for (const written of waiting) written();
  }
  return draft.board;
}

/** What somebody has locked, in the text, is changed in KiCad alone. */
export function refuseLocked(item: CstList, name: string): void {
  if (isLocked(glance(item))) throw new EditError(`${name} is locked. The person unlocks it in KiCad.`);
}

/** Takes over an edit of the draft's board. */
export function commit(draft: Draft, edit: TextEdit): void {
  if (edit.changed) draft.board = new BoardFile(draft.board.file, edit.apply());
}

/**
 * Takes items off the board, and out of the groups and tuning patterns that hold them, which go with their last item.
 */
export function takeOff(edit: TextEdit, board: BoardFile, items: readonly CstList[]): void {
  const gone = new Set<string>();
  const remove = (item: CstList) => {
    edit.remove(item);
    gone.add(firstOf(glance(item), "uuid") ?? "");
  };
  for (const item of items) remove(item);
  let holders = board.root.items.flatMap((node) => {
    if (node.kind !== "list" || (node.name !== "group" && node.name !== "generated")) return [];
    const members = child(node, "members");
    return members && !items.includes(node) ? { node, members, uuids: atomsOf(members) } : [];
  });
  for (let before = 0; before !== holders.length; ) {
    before = holders.length;
    holders = holders.filter(({ node, uuids }) => {
      const empty = uuids.length > 0 && uuids.every((uuid) => gone.has(uuid));
      if (empty) remove(node);
      return !empty;
    });
  }
  for (const { members, uuids } of holders) {
    const left = uuids.filter((uuid) => !gone.has(uuid));
    if (left.length < uuids.length) edit.replaceList(members, L("members", ...left.map(str)));
  }
}

/** The one footprint with that reference. */
export function footprintOf(board: BoardFile, ref: string): FootprintInfo {
  const [found, ...others] = board.footprintsNamed(ref);
  if (!found) throw new EditError(`No footprint ${ref} on ${board.file}.`);
  if (others.length > 0) {
    throw new EditError(
      `${ref} is on ${board.file} ${others.length + 1} times; give each footprint its own reference first.`,
    );
  }
  return found;
}

/** Writes a footprint's new form in place of the old one, or among the footprints of its new side. */
export function putBack(run: Run, footprint: FootprintInfo, form: KicadExpr, side = footprint.side): void {
  const edit = new TextEdit(run.board.text);
  if (side === footprint.side) edit.replaceList(footprint.node, form);
  else {
    edit.remove(footprint.node);
    insertTop(edit, run.board, "footprint", footprintKey(side, footprint.uuid), form, footprint.node);
  }
  commit(run, edit);
  run.touched.add(footprint.reference);
  run.copper = true;
}
