// The layout operations on footprints: moving, turning, flipping, placing and locking them. And the board's outline.

import { centreOf } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { plural } from "@gavrovesk/protocol/text";
import { angleText, type BoardFile, type FootprintInfo, norm180, toIU, writtenLayers } from "../board.js";
import { atomsOf, child, childrenOf, firstOf, parseCst } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { type FootprintPlacement, moveFootprint, turnFootprint } from "../footprint.js";
import { format, type KicadExpr, toForm } from "../format.js";
import { boardOutline, boxOf, shapeChords } from "../geometry.js";
import { closedRings, cutOuts, edgeDrawings, edgeFootprint, isAround, joinLooseEnds } from "../outline.js";
import { outlineShape } from "../outlineshape.js";
import { wholeOutline } from "../route/stitch.js";
import { carryKeepout } from "./areas.js";
import { followOutline, leftInside } from "./copper.js";
import { EDGE, fitOutline, looseEnds, pieceOf } from "./edgepiece.js";
import { outlineForms, outlineWidth } from "./forms.js";
import { drawingKey } from "./order.js";
import { add, boardNow, commit, footprintOf, putBack, type Run, refuseLocked, takeOff } from "./run.js";
import type { FlipOp, LockOp, MoveFootprintOp, OutlineOp, PlaceFootprintOp, RotateOp } from "./types.js";

/**
 * The footprint's form is copied out of the text it was read from, shifted, and put back by
 * settle; the keepout then takes the same step, so the two stay together. A step of 0, 0 passes
 * the check and is reported like any other.
 */
export function move(run: Run, { ref, by }: MoveFootprintOp): void {
  const board = boardNow(run);
  const footprint = movable(board, ref);
  const [dx, dy] = by;
  if (!Number.isFinite(dx) || !Number.isFinite(dy)) throw new EditError(`move ${ref}: by must be two numbers (mm).`);
  settle(run, footprint, moveFootprint(toForm(board.text, footprint.node), [toIU(dx), toIU(dy)]));
  carryKeepout(run, footprint, [toIU(dx), toIU(dy)]);
  run.summary.push(`moved ${ref} by ${dx}, ${dy} mm`);
}

/**
 * The angle is the one to end at, not a step to add: place and side are copied from the footprint
 * and only the angle is replaced. As the place stays, no keepout is carried.
 */
export function rotate(run: Run, { ref, angle }: RotateOp): void {
  const footprint = movable(boardNow(run), ref);
  if (!Number.isFinite(angle)) throw new EditError(`rotate ${ref}: angle must be a number (degrees).`);
  turn(run, footprint, { ...placementOf(footprint), angle });
  // `footprint` was read before the turn, so this still compares with the old angle. Whole turns
  // count as equal: 270 against -90 differs by 360, and the remainder is 0.
  const isSo = (angle - footprint.angle) % 360 === 0;
  run.summary.push(isSo ? `${ref} stands at ${degrees(angle)}° already` : `turned ${ref} to ${degrees(angle)}°`);
}

/**
 * The footprint keeps its place, changes sides and has its angle negated, so one at 30° on the
 * front ends at -30° on the back. This is the one caller here that passes true for `flip`; a
 * change of side through place leaves it false.
 */
export function flip(run: Run, { ref }: FlipOp): void {
  const footprint = movable(boardNow(run), ref);
  const { at, angle } = footprint;
  const side = footprint.side === "front" ? "back" : "front";
  turn(run, footprint, { at, angle: -angle, side }, true);
  run.summary.push(`flipped ${ref} to the ${side}`);
}

/**
 * What the operation leaves out keeps its present value, so a call with only a rotation turns the
 * part where it stands. One that changes neither place, angle nor side can still arrange the
 * texts.
 */
export function place(run: Run, { ref, at, rotation, side, fieldsLike }: PlaceFootprintOp): void {
  const board = boardNow(run);
  const footprint = movable(board, ref);
  const to: FootprintPlacement = {
    at: at ?? footprint.at,
    angle: rotation ?? footprint.angle,
    side: side ?? footprint.side,
  };
  if (![...to.at, to.angle].every(Number.isFinite))
    throw new EditError(`place ${ref}: at and rotation must be numbers.`);
  const by = offset(footprint.at, to.at);
  const isTurned = to.side !== footprint.side || to.angle !== footprint.angle;
  if (!isTurned && by.every((step) => step === 0)) {
    if (fieldsLike !== undefined) placeFields(run, ref, fieldsLike);
    // placeFields commits even when it had nothing to replace, so only a comparison of the text
    // before and after tells whether a field moved.
    const isSame = boardNow(run).text === board.text;
    run.summary.push(
      isSame ? `${ref} stands there already` : `arranged the texts of ${ref} like those of ${fieldsLike}`,
    );
    return;
  }
  // One or the other, never both: turn takes the new place along with the angle and side, and each
  // builds its form from the footprint as first read, so a second would undo the first.
  if (isTurned) turn(run, footprint, to);
  else settle(run, footprint, moveFootprint(toForm(board.text, footprint.node), by));
  carryKeepout(run, footprint, by);
  // This comes after the footprint is back on the board, because the fields are looked up anew
  // there; done earlier, it would be overwritten by the form made from the old node.
  if (fieldsLike !== undefined) placeFields(run, ref, fieldsLike);
  const turned = to.angle === 0 ? "" : `, ${degrees(to.angle)}°`;
  run.summary.push(`placed ${ref} at ${to.at[0]}, ${to.at[1]}${turned}${to.side === "back" ? ", on the back" : ""}`);
}

/**
 * A field's place is written from its footprint's, so it is the same text in both. One that is hidden has none to
 * repeat.
 */
function placeFields(run: Run, ref: string, like: string): void {
  const board = boardNow(run);
  // Maps each visible field's name to its `at` list, so that fields of two footprints are matched
  // by name and not by order.
  const placesOf = (part: string) =>
    new Map(
      childrenOf(footprintOf(board, part).node, "property")
        .filter((field) => firstOf(field, "hide") !== "yes")
        .map((field) => [atomsOf(field)[0], child(field, "at")]),
    );
  const models = placesOf(like);
  const edit = new TextEdit(board.text);
  for (const [name, at] of placesOf(ref)) {
    const model = models.get(name);
    // A field that the model lacks or hides keeps its own place.
    if (at && model) edit.replaceList(at, toForm(board.text, model));
  }
  commit(run, edit);
}

const degrees = (angle: number) => angleText(norm180(angle));
const placementOf = ({ at, angle, side }: FootprintInfo): FootprintPlacement => ({ at, angle, side });
/**
 * Each end is converted to nanometres before subtracting, so the result is a step between two
 * places in the board's own unit.
 */
const offset = (from: Readonly<Point>, to: Readonly<Point>): [number, number] => [
  toIU(to[0]) - toIU(from[0]),
  toIU(to[1]) - toIU(from[1]),
];

function turn(run: Run, footprint: FootprintInfo, to: FootprintPlacement, flip = false): void {
  const { board } = run;
  const options = { kicad: board.syntax, layers: board.layers, flip };
  const form = turnFootprint(toForm(board.text, footprint.node), placementOf(footprint), to, options);
  settle(run, footprint, form, to.side);
}

/** Puts a footprint where it now belongs, and the outline round the piece of the board's edge that it draws itself. */
function settle(run: Run, footprint: FootprintInfo, form: KicadExpr, side = footprint.side): void {
  // The piece has to be read before putBack, while the footprint still stands in its old place;
  // fitOutline closes the outline there.
  const before = pieceOf(run.board, footprint);
  // This is wider than `before`, which is null unless there are exactly two loose ends. A
  // footprint with four still gets its outline fitted, while one that draws no edge or a closed
  // one leaves the outline alone.
  const drawsEdge = looseEnds(run.board, footprint).length > 0;
  putBack(run, footprint, form, side);
  // The footprint is looked up again, as the old one describes the place it has left.
  if (drawsEdge) fitOutline(run, before, footprintOf(boardNow(run), footprint.reference));
}

/** The footprint of that reference, which must not be locked. */
function movable(board: BoardFile, ref: string): FootprintInfo {
  const footprint = footprintOf(board, ref);
  refuseLocked(footprint.node, ref);
  return footprint;
}

export function lock(run: Run, { refs }: LockOp): void {
  const board = boardNow(run);
  const edit = new TextEdit(board.text);
  const locked: string[] = [];
  // The set drops references given twice; otherwise both would insert at the same spot and the
  // footprint would say `locked` twice. All insertions share one edit, so an error on a later
  // reference leaves none of them locked.
  for (const ref of new Set(refs)) {
    const footprint = footprintOf(board, ref);
    if (footprint.locked) continue;
    const name = footprint.node.items[0];
    if (name?.kind !== "atom") throw new EditError(`${ref} has no library name.`);
    edit.insertAt(name.end, "\n\t\t(locked yes)");
    locked.push(ref);
  }
  commit(run, edit);
  run.summary.push(locked.length > 0 ? `locked ${locked.join(", ")}` : `${refs.join(", ")} already locked`);
}

/** Where a board without an outline gets its top left corner, in mm. */
const CORNER: Point = [100, 100];

/**
 * Everything is checked and drawn up before the first commit, so a refused outline changes
 * nothing. `board` stays the state from before, which the comparisons and warnings further down
 * need.
 */
export function outline(run: Run, op: OutlineOp): void {
  const board = boardNow(run);
  const { box } = boardOutline(board, []);
  // Without an origin the new outline starts at the old one's top left corner. A polygon brings
  // its own coordinates, and outlineForms doesn't look at the origin then.
  const [x, y] = op.origin ?? (box ? [box.x1, box.y1] : CORNER);
  const forms = outlineForms({ ...op, origin: [x, y] }, op.width ?? outlineWidth(run.project), run.uuid);
  const holder = edgeFootprint(board)?.ref;
  if (holder !== undefined)
    throw new EditError(
      `outline: the edge around the parts is drawn in the footprint ${holder}, and a second one would make the circuit ` +
        "a hole in a frame. The person changes or removes that edge in KiCad.",
    );
  // The new forms are written out and parsed back, because shapeChords reads parsed lists. Their
  // ring decides which cut-outs stay; without a ring none do.
  const [around] = closedRings(joinLooseEnds(forms.flatMap((form) => shapeChords(parseCst(format(form)))))).rings;
  const holes = cutOuts(board);
  const staying = holes.filter(({ ring }) => around && isAround(around, ring));
  const kept = new Set(staying.flatMap(({ items }) => items));
  const old = edgeDrawings(board).filter((item) => !kept.has(item));
  const edit = new TextEdit(board.text);
  takeOff(edit, board, old);
  commit(run, edit);
  for (const form of forms) add(run, "drawing", drawingKey(form, board.syntax), form);
  // The new outline runs straight through where connectors draw their own edge, so each is fitted
  // now. `before` is null because nothing has been left out of the new lines yet.
  for (const footprint of boardNow(run).footprintsWith(writtenLayers(run.board, EDGE)))
    fitOutline(run, null, footprint);
  // zones keep their distance from the edge
  run.copper = true;
  const along = followOutline(run, wholeOutline(board), wholeOutline(boardNow(run)));

  const rounded = op.shape === "rounded";
  const shape = op.polygon
    ? `${op.polygon.length}-sided polygon`
    : `${rounded ? "rounded rectangle" : "rectangle"} ${op.size?.[0]} × ${op.size?.[1]} mm from ${round3(x)}, ${round3(y)}${rounded ? `, corners ${op.radius} mm` : ""}`;
  run.summary.push(`outline: ${shape}${old.length > 0 ? ` (replaced ${plural(old.length, "Edge.Cuts item")})` : ""}`);
  const gone = holes.filter((hole) => !staying.includes(hole)).map(({ ring }) => centreOf(boxOf(ring)));
  if (gone.length > 0)
    run.warnings.push(
      `Cut-outs that don’t lie inside the new outline went with the old one: ${gone.map((at) => `at ${at.map(round3).join(", ")}`).join("; ")}.`,
    );
  // A null radius gives the first warning and one above 0 the second, when the new shape is not
  // rounded; a radius of 0 gives neither. A polygon silences both.
  const was = outlineShape(board);
  if (was && was.radius === null && !op.polygon)
    run.warnings.push(
      `The old outline was ${was.closed ? "no rectangle" : "not closed"}, and its shape is gone. It ran: ${was.way}. Give its corners as a polygon to keep it.`,
    );
  else if (was?.radius && op.shape !== "rounded" && !op.polygon)
    run.warnings.push(`The old outline had rounded corners, ${was.radius} mm.`);
  // Asked of the board after followOutline, so zones that were redrawn along the new edge are
  // judged as they now stand. Without an old box there is no old edge to compare with.
  const inside = box ? leftInside(boardNow(run), box) : [];
  if (inside.length > 0)
    run.warnings.push(
      `Zones that reached the old edge end inside the new one: ${inside.join(", ")}. Draw them anew where the board has grown.`,
    );
  if (along.length > 0)
    run.summary.push(`drawn along the new outline: ${along.map((name) => `zone ${name}`).join(", ")}`);
}
