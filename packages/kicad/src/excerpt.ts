// Cuts a board down to what lies around some places, so that KiCad fills and checks in seconds what would take it many
// minutes on a whole large board. The excerpt has no fills: have KiCad make them.

import { type Box, boxesMeet, boxOf, grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { type BoardFile, ptsOf } from "./board.js";
import { atomsOf, type CstList, child, childrenOf, firstOf, glance, parseCst, textOf } from "./cst.js";
import { quote } from "./format.js";
import { numberOf } from "./util.js";

/** A board with the footprints, tracks, vias and zones that reach into these boxes, and all of its drawings. */
export function excerptOf({ root, text }: BoardFile, boxes: readonly Box[]): string {
  const isNear = (box: Box) => boxes.some((each) => boxesMeet(each, box));
  const left = new Set<string>();
  const items = root.items.flatMap((item) => {
    if (item.kind !== "list") return textOf(text, item);
    // What a pattern was drawn by may be gone.
    if (["group", "generated", "embedded_files"].includes(item.name)) return [];
    const box = boxOfItem(text, item);
    if (box !== null && !isNear(box)) return [];
    left.add(firstOf(glance(item), "uuid") ?? "");
    return item.name === "zone" ? withoutFills(text, item) : textOf(text, item);
  });
  return `(${root.name}\n\t${[...items, ...groupsOf(root, text, left)].join("\n\t")}\n)\n`;
}

/** The groups of the items that are left, by which custom rules may go. A group may hold others. */
function groupsOf(root: CstList, text: string, left: Set<string>): string[] {
  let waiting = childrenOf(root, "group").map((group) => glance(group));
  const found: CstList[] = [];
  for (let before = -1; before !== found.length; ) {
    before = found.length;
    const isLeft = (group: CstList) => atomsOf(child(group, "members")).some((uuid) => left.has(uuid));
    for (const group of waiting.filter(isLeft)) {
      found.push(group);
      left.add(firstOf(group, "uuid") ?? "");
    }
    waiting = waiting.filter((group) => !found.includes(group));
  }
  return found.map((group) => {
    const members = atomsOf(child(group, "members")).filter((uuid) => left.has(uuid));
    const own = group.items.filter((item) => item.kind !== "list" || item.name !== "members");
    return `(group ${own.map((item) => textOf(text, item)).join(" ")} (members ${members.map(quote).join(" ")}))`;
  });
}

/**
 * The boxes of all that differs between two states of a board but for their fills; null where something differs that
 * concerns all of it, such as its outline or its setup.
 */
export function changedBoxes(before: BoardFile, after: BoardFile): Box[] | null {
  const lists = ({ root }: BoardFile) => root.items.filter((item) => item.kind === "list");
  const beyond = (own: BoardFile, other: BoardFile) => {
    const known = new Set(lists(other).map((item) => textOf(other.text, item)));
    return lists(own).filter((item) => !known.has(textOf(own.text, item)));
  };
  const changed = [
    { board: before, items: beyond(before, after) },
    { board: after, items: beyond(after, before) },
  ].map(({ board: { text }, items }) => ({
    text,
    items: items.map((item) => ({ item, drawn: item.name === "zone" ? withoutFills(text, item) : "" })),
  }));
  const boxes: Box[] = [];
  for (const [i, { text, items }] of changed.entries()) {
    const filled = new Set(changed[1 - i]!.items.map(({ drawn }) => drawn));
    for (const { item, drawn } of items) {
      if (item.name === "zone" ? filled.has(drawn) : NOWHERE.has(item.name)) continue;
      const box = boxOfItem(text, item);
      if (box === null) return null;
      boxes.push(box);
    }
  }
  return boxes;
}

/** Lists that name nets, or items that stand for themselves. */
const NOWHERE: ReadonlySet<string> = new Set(["net", "group", "generated"]);

const boxOfItem = (text: string, item: CstList): Box | null => {
  switch (item.name) {
    case "segment":
    case "arc":
    case "via":
      return trackBox(glance(item));
    case "footprint":
      return footprintBox(text, item);
    case "zone":
      return boxOf(cornersOf(item));
    default:
      return null;
  }
};

const pointIn = (list: CstList, name: string): Point[] => {
  const [x, y] = atomsOf(child(list, name));
  return x === undefined ? [] : [[numberOf(x), numberOf(y)]];
};

function trackBox(item: CstList): Box {
  const width = numberOf(firstOf(item, item.name === "via" ? "size" : "width"));
  const points = ["at", "start", "mid", "end"].flatMap((name) => pointIn(item, name));
  return grow(boxOf(points), width / 2);
}

const cornersOf = (zone: CstList): Point[] =>
  childrenOf(glance(zone), "polygon").flatMap((polygon) => ptsOf(child(polygon, "pts")));

const withoutFills = (text: string, zone: CstList): string => {
  const own = glance(zone).items.filter((item) => item.kind !== "list" || item.name !== "filled_polygon");
  return `(zone\n\t\t${own.map((item) => textOf(text, item)).join("\n\t\t")}\n\t)`;
};

const footprintBox = (text: string, footprint: CstList): Box =>
  grow(boxOf(pointIn(footprint, "at")), reachOn(text, footprint));

/** How far a footprint reaches from its origin at most, in mm, whichever way it is turned. */
export const reachOf = (footprint: string): number => reachOn(footprint, parseCst(footprint));

function reachOn(text: string, footprint: CstList): number {
  let reach = 0;
  let size = 0;
  for (const item of glance(footprint).items) {
    // Its zones stand in the board's own coordinates.
    if (item.kind !== "list" || ["at", "zone", "model"].includes(item.name)) continue;
    for (const [, name, x, y] of textOf(text, item).matchAll(PLACE)) {
      const length = Math.hypot(Number(x), Number(y));
      if (name === "size") size = Math.max(size, length);
      else reach = Math.max(reach, length);
    }
  }
  return reach + size / 2;
}

const PLACE = /\((at|xy|start|mid|end|center|size) (-?[\d.]+) (-?[\d.]+)/g;
