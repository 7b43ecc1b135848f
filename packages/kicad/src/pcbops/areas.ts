// The layout operations that add and remove areas with rules, which KiCad holds as zones without copper: keepouts, rule
// areas, and mounting holes with the keepout around them. Polygons are in whole nanometres.

import { boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { distance, type NmPoint, segmentsCross } from "@gavrovesk/protocol/point";
import { round2 } from "@gavrovesk/protocol/rounding";
import { type BoardFile, copperLayers, expandLayers, type FootprintInfo, ptsOf, rotateIU, toIU } from "../board.js";
import { type CstList, child, childrenOf, firstOf, glance } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { setChild } from "../footprint/frame.js";
import { placeFootprint } from "../footprint.js";
import { type KicadExpr, kw, L, toForm } from "../format.js";
import { atomText, mapLists, mapPoints, toPoint } from "../formvalues.js";
import { boxOf, courtyards, type Forbidden, polygonArea } from "../geometry.js";
import { kicadOf } from "../versions.js";
import { circlePoints, HOLE_KEEPOUT, keepoutLayers, ruleAreaForm } from "./forms.js";
import { footprintKey, zoneKey } from "./order.js";
import { add, boardNow, commit, footprintOf, type Run, refuseLocked, takeOff } from "./run.js";
import type { KeepoutOp, MountingHoleOp, RuleAreaDeleteOp, RuleAreaOp } from "./types.js";

/**
 * Keepouts, rule areas and mounting holes all end here, so `copper` is set for each new area, even
 * for one that bars nothing. The sort key and the form must get the same layers and uuid.
 */
function addArea(
  run: Run,
  name: string,
  layers: string[],
  bars: Forbidden,
  points: readonly NmPoint[],
  uuid: string,
): void {
  add(run, "zone", zoneKey(layers, uuid), ruleAreaForm(run.board, name, layers, bars, points, uuid));
  run.copper = true;
}

/**
 * The shape, the name, and the layers are worked out before a uuid is drawn and anything is added.
 * A refusal on the way leaves the draft without a half-made area.
 */
export function keepout(run: Run, op: KeepoutOp): void {
  const points = keepoutPoints(op);
  refuseTaken(boardNow(run), "keepout", op.id);
  const layers = keepoutLayers(run.board, op.layers);
  const bars = keepoutBars(op.no);
  addArea(run, op.id, layers, bars, points, run.uuid());
  // Compared by number: with four copper layers on the board and four in the list, the summary
  // says "every copper layer" instead of naming them.
  const all = layers.length === copperLayers(run.board.layers.copper).length;
  run.summary.push(
    `keepout ${op.id} on ${all ? "every copper layer" : layers.join(", ")}; not allowed: ${barredBy(bars)}`,
  );
}

/** Whoever says what is not allowed means nothing else; without that it is as round a mounting hole. */
const keepoutBars = (no: KeepoutOp["no"] = {}): Forbidden => ({
  ...(Object.values(no).includes(true) ? NOTHING : HOLE_KEEPOUT),
  ...no,
});

/**
 * The base when `no` sets at least one kind to true: {tracks: true} bars tracks and nothing else.
 * A `no` with just false in it starts from the mounting hole's bars instead, and lifts the kinds
 * it names.
 */
const NOTHING: Readonly<Forbidden> = { tracks: false, vias: false, pads: false, pour: false, footprints: false };

/**
 * Gives the barred kinds in a fixed order, whatever the order of the keys. Pours are called
 * "copperpour", as in the rules of a rule_area operation.
 */
const barredBy = (bars: Forbidden): string =>
  (["tracks", "vias", "pads", "pour", "footprints"] as const)
    .filter((kind) => bars[kind])
    .map((kind) => (kind === "pour" ? "copperpour" : kind))
    .join(", ") || "nothing";

/** A keepout's polygon. */
export function keepoutPoints({ id, circle, rect, polygon }: KeepoutOp): NmPoint[] {
  // If several shapes are given, the circle wins over the rect, and the rect over the polygon.
  if (circle) {
    // Finiteness needs its own test, because NaN <= 0 is false and would pass the second one.
    if (![...circle.at, circle.r].every(Number.isFinite) || circle.r <= 0)
      throw new EditError(`keepout ${id}: a circle needs at and r above 0 (mm).`);
    return circlePoints(circle.at, circle.r);
  }
  if (rect) {
    // From here on the numbers are nanometres. A rect at 10, 20 with size 5, 3 (mm) has its
    // corners at 10, 20 and 15, 23, since y grows downwards.
    const [x, y] = toPoint(rect.at);
    const [w, h] = toPoint(rect.size);
    if (![x, y, w, h].every(Number.isFinite) || w <= 0 || h <= 0)
      throw new EditError(`keepout ${id}: a rect needs at (its top left corner) and size above 0 (mm).`);
    return boxCorners({ x1: x, y1: y, x2: x + w, y2: y + h });
  }
  if (polygon && polygon.length >= 3) return polygon.map(toPoint);
  throw new EditError(`keepout ${id}: give a circle, a rect or a polygon of three or more points.`);
}

/**
 * Adds an area whose polygon `ruleAreaGeometry` has worked out on the run's current board. The
 * summary names the uuid because an area may have no name, and `deleteRuleArea` then needs the
 * uuid to find it.
 */
export function ruleArea(run: Run, op: RuleAreaOp): void {
  const board = boardNow(run);
  const { name = "", rules = {} } = op;
  const { layers, points, said } = ruleAreaGeometry(board, op);
  // Areas without a name may be as many as one likes; a given name must be free.
  if (name !== "") refuseTaken(board, "rule_area", name);
  // Silence bars tracks, vias and pours but lets footprints in. With no rules at all, an area
  // given by points bars pads too, while one around a footprint or under a pad leaves them
  // allowed.
  const bars: Forbidden = {
    tracks: rules.tracks !== "allowed",
    vias: rules.vias !== "allowed",
    // The pads that the area is made for lie in it.
    pads: rules.pads ? rules.pads === "not_allowed" : op.points !== undefined,
    pour: rules.copperpour !== "allowed",
    footprints: rules.footprints === "not_allowed",
  };
  const uuid = run.uuid();
  addArea(run, name, layers, bars, points, uuid);
  // A warning, not a refusal: the area is added all the same. It is given when tracks are barred
  // around a footprint that has a pad with a net on one of the area's layers.
  const closed = bars.tracks && op.around && hasNetOn(board, op.around.ref, layers);
  run.summary.push(
    `rule area ${name && `${name} `}(uuid ${uuid}) on ${layers.join(", ")}, ${said}; not allowed: ${barredBy(bars)}` +
      (closed
        ? `. No track reaches ${op.around!.ref}'s own pads: leave a way to them with points, or allow tracks`
        : ""),
  );
}

/** By its name one is deleted again. */
function refuseTaken(board: BoardFile, op: string, name: string): void {
  // Only rule areas are compared; a copper zone may carry the same name.
  if (!ruleAreaNodes(board).some((area) => firstOf(area, "name") === name)) return;
  const way = "delete it with rule_area_delete, or give another name";
  throw new EditError(`${op} ${name}: a rule area of that name is on ${board.file}; ${way}.`);
}

/**
 * A pad without a net needs no track, so it does not count. Pad layers may be patterns such as
 * "*.Cu" and are expanded before they are compared with the area's layers.
 */
const hasNetOn = (board: BoardFile, ref: string, layers: readonly string[]): boolean =>
  footprintOf(board, ref).pads.some(
    (pad) => pad.net !== undefined && expandLayers(pad.layers).some((layer) => layers.includes(layer)),
  );

export interface RuleAreaGeometry {
  layers: string[];
  points: NmPoint[];
  /** What the polygon was taken from. */
  said: string;
}

/**
 * Works out and checks a rule area without changing the board. Each of the three ways to give the
 * polygon ends in the same test, so what is answered has an area and no crossing edges.
 */
export function ruleAreaGeometry(board: BoardFile, op: RuleAreaOp): RuleAreaGeometry {
  const { points, around, under } = op;
  // Null counts as not given. Two ways at once are refused just as none is, since there would be
  // no telling which is meant.
  if ([points, around, under].filter((way) => way !== undefined && way !== null).length !== 1) {
    throw new EditError(
      "rule_area: give the polygon one way: points (board mm), around (a footprint's courtyard) or under (a pad).",
    );
  }
  // An empty list counts as none. Only `under` can bring layers of its own; for points and around,
  // the operation must name them.
  const named = op.layers?.length ? op.layers : under?.layers;
  if (!named?.length) throw new EditError('rule_area: name the copper layers it covers (layers: ["F.Cu", "In1.Cu"]).');
  const layers = keepoutLayers(board, named);
  const margin = around?.margin ?? under?.margin ?? 0;
  // Infinity is above 0, so the comparison alone would let it through.
  if (!(Number.isFinite(margin) && margin >= 0)) throw new EditError("rule_area: a margin is 0 mm or more.");

  let area: Omit<RuleAreaGeometry, "layers">;
  if (points) area = { points: points.map(toPoint), said: `${points.length} points` };
  else if (around) area = aroundFootprint(board, around.ref, margin);
  else area = underPad(board, under!.pad, margin);
  if (!simplePolygon(area.points))
    throw new EditError("rule_area: the polygon needs three or more points, an area, and edges that do not cross.");
  return { layers, ...area };
}

function aroundFootprint(board: BoardFile, ref: string, margin: number): Omit<RuleAreaGeometry, "layers"> {
  const footprint = footprintOf(board, ref);
  const drawn = courtyards(board, [footprint]);
  // A courtyard may be drawn on both sides. The one on the footprint's own side is preferred, and
  // the first one found stands in if that side has none.
  const courtyard = drawn.find(({ side }) => side === footprint.side) ?? drawn[0];
  if (!courtyard) throw new EditError(`${ref} has no courtyard to take the area from; give points.`);
  // The area follows the courtyard's box, not its shape, so the notch of an L-shaped courtyard is
  // covered too. A box from 10, 5 to 20, 9 with a margin of 0.5 gives 9.5, 4.5 to 20.5, 9.5.
  const { x1, y1, x2, y2 } = courtyard.box;
  return {
    points: boxCorners({ x1: toIU(x1 - margin), y1: toIU(y1 - margin), x2: toIU(x2 + margin), y2: toIU(y2 + margin) }),
    said: `${ref}'s courtyard (${courtyard.side}) plus ${margin} mm`,
  };
}

function underPad(board: BoardFile, name: string, margin: number): Omit<RuleAreaGeometry, "layers"> {
  // Split at the first dot: "J1.1" is pad 1 of J1, and a later dot belongs to the pad number. "J1"
  // (no dot), ".1" (no reference) and "J1." (no number) are refused below.
  const dot = name.indexOf(".");
  const [ref, number] = [name.slice(0, dot), name.slice(dot + 1)];
  if (dot <= 0 || number === "")
    throw new EditError(`rule_area: under.pad is a footprint reference and pad number, "J1.1"; got "${name}".`);
  const { pads } = footprintOf(board, ref);
  // A footprint may have several pads with one number. Which of them is meant cannot be told from
  // the name, so that case is refused instead of taking the first.
  const [pad, ...others] = pads.filter((pad) => pad.number === number);
  if (!pad) {
    // Each number is listed once, and pads without a number are left out, as they cannot be named
    // here.
    const numbers = new Set(pads.map((pad) => pad.number).filter((number) => number !== ""));
    throw new EditError(`${ref} has no pad ${number} (it has ${[...numbers].join(", ")}).`);
  }
  if (others.length > 0) {
    throw new EditError(
      `${ref} has ${others.length + 1} pads numbered ${number}; the area under one of them needs points.`,
    );
  }
  const said = `under ${ref}.${number} plus ${margin} mm`;
  // The size of a custom pad does not tell how far its shape reaches, so its box is taken. That
  // box lies along the board's axes and is not turned again.
  if (pad.shape === "custom") return { points: boxCorners(grow(pad.box, margin)).map(toPoint), said };
  const [x, y] = toPoint(pad.at);
  // Half the size plus the margin, on each side of the centre: a 2 by 1 mm pad with a margin of
  // 0.2 gives 1.2 and 0.7.
  const [hw, hh] = pad.size.map((size) => size / 2 + margin) as [number, number];
  // The corners are built round 0, 0, turned by the pad's angle and only then shifted to its
  // centre. Shifted first, they would swing about the board's origin.
  const points = boxCorners({ x1: toIU(-hw), y1: toIU(-hh), x2: toIU(hw), y2: toIU(hh) }).map((corner): NmPoint => {
    const [dx, dy] = rotateIU(...corner, pad.angle);
    return [x + dx, y + dy];
  });
  return { points, said };
}

/** Smaller areas, in nm², are none. */
const LEAST_AREA = 1_000_000;

/** Whether a polygon has three or more points, an area, and sides that do not cross. */
export function simplePolygon(points: readonly NmPoint[]): boolean {
  const count = points.length;
  // The points must be known to be finite before the area is compared: NaN is not less than the
  // limit and would pass.
  if (count < 3 || !points.flat().every(Number.isFinite) || polygonArea(points) < LEAST_AREA) return false;
  for (let i = 0; i < count; i++) {
    const [a, b] = [points[i]!, points[i + 1 < count ? i + 1 : 0]!];
    // Neighbouring sides share a corner, so the search starts two sides on. Earlier pairs were
    // tested when `i` was the smaller one.
    for (let j = i + 2; j < count; j++) {
      // The first and the last side are neighbours as well. In a four-cornered polygon this leaves
      // the pairs 0 and 2, and 1 and 3.
      if (i === 0 && j === count - 1) continue;
      const [c, d] = [points[j]!, points[(j + 1) % count]!];
      if (segmentsCross(a, b, c, d)) return false;
    }
  }
  return true;
}

/** The board's own rule areas; those inside footprints belong to them. */
export function ruleAreaNodes(board: BoardFile): CstList[] {
  // What tells a rule area from a copper zone is its `keepout` list; `copperZones` in copper.ts
  // takes the zones without one.
  return childrenOf(board.root, "zone").filter((zone) => child(glance(zone), "keepout") !== undefined);
}

export function deleteRuleArea(run: Run, { area }: RuleAreaDeleteOp): void {
  const board = boardNow(run);
  const areas = ruleAreaNodes(board);
  const having = (name: string) => areas.filter((node) => firstOf(node, name) === area);
  const byUuid = having("uuid");
  // A uuid match goes before any name, so an area can be picked out by uuid even where another one
  // bears that text as its name.
  const [found, ...others] = byUuid.length > 0 ? byUuid : having("name");
  if (!found) throw new EditError(`No rule area ${area} on ${board.file}.`);
  if (others.length > 0) {
    const alike = [found, ...others].map(
      (node) => `${firstOf(node, "uuid")} round ${middleOf(node).map(round2).join(", ")}`,
    );
    throw new EditError(
      `${alike.length} rule areas are named ${area} on ${board.file}; name the one to delete by its uuid. They are ${alike.join("; ")}.`,
    );
  }
  // `||`, not `??`: an empty name must give way to the uuid, too.
  const name = firstOf(found, "name") || firstOf(found, "uuid");
  refuseLocked(found, `Rule area ${name}`);
  const edit = new TextEdit(board.text);
  takeOff(edit, board, [found]);
  commit(run, edit);
  run.copper = true;
  run.summary.push(`rule area ${name} deleted`);
}

/**
 * Places the footprint and, around the same centre, a keepout named after its reference.
 * `carryKeepout` relies on both the name and the centre to find that area again, so neither may
 * change here alone.
 */
export function mountingHole(run: Run, op: MountingHoleOp): void {
  const { ref, at, footprint, libText } = op;
  const board = boardNow(run);
  if (board.footprintsNamed(ref).length > 0) throw new EditError(`${ref} is already on ${board.file}.`);
  // Captures the library's value with its quotes and escapes, which `atomText` undoes. If the
  // library has no such property, the part of the id after the colon serves: "Holes:M3" gives
  // "M3".
  const written = /\(property\s+"Value"\s+("(?:[^"\\]|\\.)*")/.exec(libText)?.[1];
  const uuid = run.uuid();
  // Both uuids are drawn before `placeFootprint` draws its own from the same source. With a
  // repeatable source, another order would change the text.
  const area = run.uuid();
  const form = placeFootprint({
    libText,
    libId: footprint,
    placement: { at, angle: 0, side: "front" },
    uuid,
    reference: ref,
    value: (written === undefined ? footprint.split(":")[1] : atomText({ atom: written })) ?? "",
    padNets: new Map(),
    // no symbol stands for it, and KiCad's parity check must not ask for one
    flags: { boardOnly: true },
    uuidGen: run.uuid,
    layers: board.layers,
    kicad: board.syntax,
    board: { file: board.file, kicad: kicadOf("board", board.version) },
  });
  add(run, "footprint", footprintKey("front", uuid), mapLists(form, unlabelled));
  addArea(run, ref, keepoutLayers(board), HOLE_KEEPOUT, circlePoints(at, op.keepout), area);
  // Makes `editItems` answer where the new footprint is expected.
  run.touched.add(ref);
  run.summary.push(
    `mounting hole ${ref} (${footprint}) at ${at[0]}, ${at[1]}, keepout r ${op.keepout} mm on every copper layer`,
  );
}

/** Takes along the keepout that a mounting hole was made with. */
export function carryKeepout(run: Run, { reference, at }: FootprintInfo, [dx, dy]: NmPoint): void {
  // `at` must be the footprint's place before the move, because the keepout still lies there. The
  // shift is in nanometres, like the polygon's points.
  const board = boardNow(run);
  const moved = ([x, y]: NmPoint): NmPoint => [x + dx, y + dy];
  const edit = new TextEdit(board.text);
  for (const node of ruleAreaNodes(board)) {
    // The name alone is not enough: an area of the same name that is centred elsewhere was not
    // made with this hole and stays.
    if (firstOf(glance(node), "name") !== reference) continue;
    // An area without a polygon has no middle: its distance is NaN.
    if (!(distance(middleOf(node), at) <= 0.001)) continue;
    // The whole zone is written anew, but only the points inside its `polygon` lists are shifted;
    // its layers, rules and uuid stay as they were.
    const form = toForm(board.text, node);
    const carried = (polygon: KicadExpr) => mapLists(polygon, (points) => mapPoints(points, moved));
    edit.replaceList(
      node,
      mapLists(form, (item) => (item.name === "polygon" ? carried(item) : item)),
    );
  }
  commit(run, edit);
}

/** In mm. */
const middleOf = (area: CstList) =>
  centreOf(boxOf(childrenOf(glance(area), "polygon").flatMap((polygon) => ptsOf(child(polygon, "pts")))));

/** Hides a hole's fields: nothing is assembled there, and in a corner its reference would be printed off the board. */
function unlabelled(item: KicadExpr): KicadExpr {
  if (item.name !== "property") return item;
  // `setChild` changes the list it is given, so it gets a copy with its own items and the form
  // passed in stays as it is.
  const field = { ...item, items: [...item.items] };
  setChild(field, L("hide", kw("yes")), ["uuid", "effects"]);
  return field;
}
