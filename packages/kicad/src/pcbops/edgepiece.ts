// Some connectors and potentiometers draw the piece of the board's edge at which they stand. KiCad 9 and 10 call an
// outline malformed that has this piece too, so it is left out as long as the part is there.

import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, type FootprintInfo, onBoard, segmentDistance } from "../board.js";
import { type CstList, child, childrenOf, glance } from "../cst.js";
import { TextEdit } from "../edit.js";
import { toPoint } from "../formvalues.js";
import { boardOutline, footprintChords, itemLayer, xy } from "../geometry.js";
import { closedRings, joinLooseEnds } from "../outline.js";
import { edgeLine, outlineWidth } from "./forms.js";
import { drawingKey } from "./order.js";
import { add, boardNow, commit, type Draft, footprintOf, takeOff } from "./run.js";

type Piece = readonly [Point, Point];

/** A straight side of the outline, and what draws it: a line or a whole rectangle. */
interface Side {
  item: CstList;
  ends: Piece;
}

export const EDGE: ReadonlySet<string> = new Set(["Edge.Cuts"]);
/** Points this near, in mm, are the same. */
const SAME = 0.002;
const isSame = (a: Point, b: Point) => distance(a, b) <= SAME;
/**
 * How far, in mm, the ends of a piece may lie off the side that it belongs to: those of
 * KiCad's plugs are not quite level.
 */
const OFF_SIDE = 0.02;

/** Where what a footprint draws of the board's edge begins and ends; none where it is closed. */
export function looseEnds(board: BoardFile, footprint: FootprintInfo): Point[] {
  const drawn = footprintChords(footprint, EDGE, (name) => board.layer(name));
  const ends = closedRings(joinLooseEnds(drawn)).open.flatMap(({ a, b }) => [a, b]);
  return ends.filter((end) => ends.filter((other) => isSame(end, other)).length === 1);
}

/** The one piece of the edge that a footprint draws, by its ends. */
export function pieceOf(board: BoardFile, footprint: FootprintInfo): Piece | null {
  const [from, to, more] = looseEnds(board, footprint);
  return from && to && !more ? [from, to] : null;
}

/** Fits the outline to a footprint that is new in its place; `before` is the piece that was drawn there until now. */
export function fitOutline(run: Draft & { summary: string[] }, before: Piece | null, footprint: FootprintInfo): void {
  const { reference } = footprint;
  if (before) drawAgain(run, before);
  const isWhole = takeRepeats(run, footprint);
  const piece = pieceOf(run.board, isWhole ? footprint : footprintOf(run.board, reference));
  if (piece && leaveOut(run, piece)) run.summary.push(`outline: left out where ${reference} draws the edge itself`);
}

/**
 * Takes those lines off a footprint that draw the board's straight side once more, past the notch that it draws beside
 * them: KiCad's XLR jacks do. False where there were some.
 */
function takeRepeats(run: Draft & { summary: string[] }, footprint: FootprintInfo): boolean {
  const board = boardNow(run);
  if (looseEnds(board, footprint).length <= 2) return true;
  const sides = sidesOf(board);
  const repeats = childrenOf(footprint.node, "fp_line").filter((line) => {
    const read = glance(line);
    const ends = ["start", "end"].map((name) => onBoard(footprint.at, footprint.angle, xy(child(read, name))));
    const isRepeat = sides.some((side) => ends.every((end) => isOn(side, end)));
    return board.layer(itemLayer(read)) === "Edge.Cuts" && isRepeat;
  });
  if (repeats.length === 0) return true;
  const edit = new TextEdit(board.text);
  for (const line of repeats) edit.remove(line);
  commit(run, edit);
  run.summary.push(`outline: taken off ${footprint.reference}'s footprint where it draws the board's side once more`);
  return false;
}

/** Leaves a piece out of the straight side on which it begins and ends; false where there is none. */
function leaveOut(draft: Draft, [from, to]: Piece): boolean {
  const sides = sidesOf(boardNow(draft));
  const side = sides.find((each) => isOn(each, from) && isOn(each, to));
  if (!side) return false;
  const [a, b] = side.ends;
  const [first, last] = distance(a, from) < distance(a, to) ? [from, to] : [to, from];
  const others = sides.flatMap((each) => (each.item === side.item && each !== side ? [each.ends] : []));
  redraw(draft, [side.item], [...others, [a, first], [last, b]]);
  return true;
}

/** Draws a piece again that was left out, as one line with what is left of its side. */
export function drawAgain(draft: Draft, [from, to]: Piece): void {
  const board = boardNow(draft);
  const sides = sidesOf(board);
  const ends = boardOutline(board, []).chords.flatMap(({ a, b }) => [a, b]);
  const isLeftOut = [from, to].every((point) => ends.some((end) => isSame(end, point)));
  if (!isLeftOut || sides.some((side) => isOn(side, from) && isOn(side, to))) return;
  const onwards = (end: Point, other: Point) =>
    sides.flatMap(({ item, ends: [a, b] }) => {
      const far = isSame(a, end) ? b : isSame(b, end) ? a : null;
      return far && item.name === "gr_line" && segmentDistance(end, far, other) <= OFF_SIDE ? { item, far } : [];
    })[0];
  const [before, after] = [onwards(from, to), onwards(to, from)];
  redraw(
    draft,
    [before, after].flatMap((part) => part?.item ?? []),
    [[before?.far ?? from, after?.far ?? to]],
  );
}

const isOn = ({ ends: [a, b] }: Side, point: Point) => segmentDistance(point, a, b) <= OFF_SIDE;

function sidesOf(board: BoardFile): Side[] {
  return board.root.items.flatMap((item): Side[] => {
    if (item.kind !== "list" || (item.name !== "gr_line" && item.name !== "gr_rect")) return [];
    const read = glance(item);
    // KiCad 10 rounds a rectangle's corners by a radius of its own.
    if (board.layer(itemLayer(read)) !== "Edge.Cuts" || child(read, "radius")) return [];
    const [a, b] = [xy(child(read, "start")), xy(child(read, "end"))];
    if (item.name === "gr_line") return [{ item, ends: [a, b] }];
    const corners: Point[] = [a, [b[0], a[1]], b, [a[0], b[1]]];
    return corners.map((corner, i) => ({ item, ends: [corner, corners[(i + 1) % 4]!] }));
  });
}

function redraw(draft: Draft, old: readonly CstList[], lines: readonly Piece[]): void {
  const board = boardNow(draft);
  const [stroke] = old.flatMap((item) => child(glance(item), "stroke") ?? []);
  const width = stroke ? xy(child(stroke, "width"))[0] : outlineWidth();
  const edit = new TextEdit(board.text);
  takeOff(edit, board, old);
  commit(draft, edit);
  for (const [from, to] of lines) {
    if (isSame(from, to)) continue;
    const form = edgeLine(toPoint(from), toPoint(to), width, draft.uuid);
    add(draft, "drawing", drawingKey(form, board.syntax), form);
  }
}
