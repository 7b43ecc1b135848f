// A comparison as a person reads it: what was drawn again where it lay has another id, and is no change to them.

import { groupBy } from "../lists.js";
import { EDITED, type ItemChange, type ItemState } from "./compare.js";

/** The changes but for those that only KiCad can tell. Whatever writes goes by all of them. */
export function withoutRedrawn(changes: readonly ItemChange[]): ItemChange[] {
  const isAnyNew = changes.some(({ type }) => type === "added");
  const gone = changes.flatMap((change) => (isAnyNew && change.type === "removed" ? change.before : []));
  const twins = groupBy(
    gone.filter(({ kind }) => !TIED_BY_ID.has(kind)),
    shapeOf,
  );
  const redrawn = new Set<ItemState>();
  const told = changes.flatMap((change): ItemChange | [] => {
    if (change.type === "removed") return change;
    const { after } = change;
    const before =
      change.type === "changed" ? sameBefore(change) : twins.size > 0 && twins.get(shapeOf(after))?.shift();
    if (!before) return change;
    redrawn.add(before);
    const detail = fillChange(before, after);
    return detail ? { type: "changed", before, after, detail } : [];
  });
  return told.filter((change) => change.type !== "removed" || !redrawn.has(change.before));
}

/** By their ids they belong to their parts on the board and to the sheets below them. */
const TIED_BY_ID = new Set(["symbol", "sheet"]);

/** A symbol whose own text is the same has other pins. */
const sameBefore = ({ before, after, detail }: ItemChange & { type: "changed" }): ItemState | undefined =>
  detail === EDITED && before.text !== after.text && shapeOf(before) === shapeOf(after) ? before : undefined;

/** An item's text without ids, a zone's fill and what only a newer KiCad writes. Each KiCad has its own order of lists. */
function shapeOf(item: ItemState): string {
  const own = item.text.slice(0, item.text.length - (fillOf(item).length || 1)).replace("(fill yes", "(fill");
  const lists = own
    .replace(IDS, "")
    .replace(USUAL, "")
    .split(/\n\t\t(?=\()/);
  const plain = lists.map((list) => list.replace(/\s+/g, " ").trimEnd()).sort();
  return plain.join(" ").replace(HIDDEN, "$1(hide yes) )");
}

/** The end of a filled zone's text; else empty. */
function fillOf({ kind, text }: ItemState): string {
  const start = kind === "zone" ? text.indexOf("(filled_polygon") : -1;
  return start < 0 ? "" : text.slice(start);
}

const IDS = /\((?:uuid|tstamp)\s[^)]*\)\s*/g;

/** What is off, a list of nothing else, and what most have: an older KiCad leaves it out. */
const USUAL = /\((?:in_pos_files yes|body_style 1|island_removal_mode 0|\w+ no|\w+(?:\s*\(\w+ no\))+\s*)\)\s*/g;

/** A field's, before its effects; an older KiCad writes it as the last of them. */
const HIDDEN = /\(hide yes\) (\(effects (?:[^()]|\((?:[^()]|\([^()]*\))*\))*)\)/g;

function fillChange(before: ItemState, after: ItemState): string {
  const [was, is] = [fillOf(before), fillOf(after)];
  if (was === is) return "";
  return is ? (was ? "filled anew" : "filled") : "fill removed";
}
