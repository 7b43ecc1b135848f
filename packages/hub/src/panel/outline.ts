// Whether a fab would mill the boards out of the panel as they were drawn. It mills exactly what Edge.Cuts says, so the
// closed rings there are compared with the copies' own, turned and placed as planned, on one grid of small squares.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boardOutline, boxOf } from "@gavrovesk/kicad/geometry";
import { closedRings, joinLooseEnds } from "@gavrovesk/kicad/outline";
import { pointIn, type Ring } from "@gavrovesk/kicad/polyclip";
import { addPoint, type Box, boxCorners, centreOf, emptyBox, grow } from "@gavrovesk/protocol/box";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { PanelSettings } from "@gavrovesk/protocol/wire/panel";
import { type Fab, fabOf } from "../fab/registry.js";
import { firstOf } from "../fab/rules.js";
import { bitesByTab } from "./copies.js";
import { copyAngle, hasRail, railGap, turned } from "./edges.js";
import type { PanelFacts } from "./facts.js";
import { boardNames, Findings, figure, mm } from "./findings.js";
import { isBent } from "./fixed.js";
import { panelSize } from "./plan.js";
import { hasFullTabs } from "./preset.js";
import { BENT, PIECES, tellPieces, tellTabs } from "./tabs.js";
import { uncut, vCutEnds } from "./vcuts.js";

/** A square's side in mm. A panel that would take more squares than the most gets larger ones. */
const SIDE = 0.1;
const MOST_SQUARES = 25_000_000;

/** A difference that holds no block of so many squares a side is rounding, or an arc drawn with other chords. */
const LEAST = 4;

/** A V-cut may run so far beside a board's side, and end so far before its corner, in mm. */
const OFF_SIDE = 0.2;

/** So far inside a corner, in mm both ways, a board with a rounding worth a word is open. */
const NEAR_CORNER = 0.15;

/** So far on either side of the edge it is clear which is the board's, in mm. */
const PAST_EDGE = 0.3;

/** What a square is planned to be: a copy of the board by its number from 1, or one of these. */
const OPEN = 0;
const RAIL = 65_535;
const TAB = 65_534;
/** Between boards that are joined along whole edges. */
const JOINT = 65_533;

/** Solid where it should be open, open where it should be solid, or a tab that is there. */
const [BLOCKED, LOST, HOLDS] = [1, 2, 3] as const;

interface Grid extends Box {
  side: number;
  wide: number;
  high: number;
}

interface Copy {
  centre: Point;
  angle: number;
  box: Box;
  /** Up to its neighbours and rails. */
  room: Box;
}

/** The extent of a tab's mouse bites, and whether they turn a corner. */
interface BiteRow extends Box {
  bent: boolean;
}

/** Connected squares that are alike. */
interface Piece {
  kind: number;
  /** Of their middles. */
  box: Box;
  /** The numbers of the copies that it touches or is part of, and whether it touches a rail. */
  copies: number[];
  rail: boolean;
  /** Its area, and its length along what is open, in mm² and mm. */
  area: number;
  open: number;
}

export function checkOutline(whole: BoardFile, facts: PanelFacts, settings: PanelSettings, fab: Fab): FabFinding[] {
  const scored = settings.cuts.type === "vcut";
  const panel = scored ? uncut(whole) : whole;
  const out = new Findings(fab, "built");
  const { chords, box } = boardOutline(panel);
  if (!box) {
    out.add(PIECES, "No outline", "The panel has no outline on Edge.Cuts.");
    return out.all;
  }
  const { rings } = closedRings(joinLooseEnds(chords));
  const copies = copiesOn(box, facts, settings);
  tellApart(out, rings, copies);
  if (scored) tellUnscored(out, vCutEnds(whole), copies, settings);

  const grid = gridOver(box);
  const rows = biteRows(panel.footprints());
  const plan = planSquares(grid, copies, rows, facts, settings);
  const solid = new Uint8Array(plan.length);
  fill(grid, rings, solid, 1);
  const pieces = piecesOf(grid, plan, solid);
  tellBent(out, rows);
  tellBlocked(out, pieces, copies, settings);
  tellLost(out, pieces);
  if (hasFullTabs(settings)) {
    tellSquare(out, grid, plan, solid, copies);
    return out.all;
  }
  const tabs = pieces.filter(({ kind, copies, rail }) => kind === HOLDS && copies.length + Number(rail) > 1);
  const tabsOf = ({ centre: [x, y] }: Copy, i: number) =>
    tabs
      .filter((tab) => tab.copies.includes(i + 1))
      .map(({ box }): Point => [(box.x1 + box.x2) / 2 - x, (box.y1 + box.y2) / 2 - y]);
  tellTabs(out, settings, copies.map(tabsOf));
  return out.all;
}

/** Whether a panel hangs together, and can be milled at all. */
export function checkPieces(panel: BoardFile): FabFinding[] {
  const out = new Findings(fabOf(), "built");
  tellApart(out, closedRings(joinLooseEnds(boardOutline(panel).chords)).rings, []);
  return out.all;
}

// The plan

/** From the top left, row by row. */
function copiesOn(panel: Box, facts: PanelFacts, settings: PanelSettings): Copy[] {
  const { layout, rails } = settings;
  const { rows, cols, spacing } = layout;
  const { boardW: wide, boardH: high } = panelSize(facts, settings);
  const gap = railGap(settings);
  const left = panel.x1 + (hasRail(rails, "left") ? rails.width + gap : 0);
  const top = panel.y1 + (hasRail(rails, "top") ? rails.width + gap : 0);
  return Array.from({ length: rows * cols }, (_, i) => {
    const [row, col] = [Math.floor(i / cols), i % cols];
    const [x1, y1] = [left + col * (wide + spacing), top + row * (high + spacing)];
    const box = { x1, y1, x2: x1 + wide, y2: y1 + high };
    const room = {
      x1: x1 - (col === 0 ? gap : spacing),
      y1: y1 - (row === 0 ? gap : spacing),
      x2: box.x2 + (col === cols - 1 ? gap : spacing),
      y2: box.y2 + (row === rows - 1 ? gap : spacing),
    };
    return { centre: centreOf(box), angle: copyAngle(layout, row, col), box, room };
  });
}

/** What is drawn later lies on top. */
function planSquares(
  grid: Grid,
  copies: readonly Copy[],
  bites: readonly BiteRow[],
  { outline, centre: [cx, cy] }: PanelFacts,
  settings: PanelSettings,
): Uint16Array {
  const { rails } = settings;
  const full = hasFullTabs(settings);
  const plan = new Uint16Array(grid.wide * grid.high).fill(full ? JOINT : OPEN);
  const draw = (what: number, ...rings: Ring[]) => fill(grid, rings, plan, what);
  const placed = copies.map(({ centre: [x, y], angle }) => {
    const place = ([px, py]: Point): Point => {
      const [dx, dy] = turned([px - cx, py - cy], angle);
      return [x + dx, y + dy];
    };
    return outline.map((ring) => ring.map(place));
  });

  // Joined along whole edges, boards are open only where their own edges turn inwards.
  if (full) for (const rings of placed) draw(OPEN, convexHull(rings.flat()));
  else for (const row of bites) for (const tab of tabsFrom(row, copies, placed, settings)) draw(TAB, boxCorners(tab));
  const { x1, y1, x2, y2 } = grid;
  if (hasRail(rails, "top")) {
    draw(RAIL, boxCorners({ x1, y1, x2, y2: y1 + rails.width }));
    draw(RAIL, boxCorners({ x1, y1: y2 - rails.width, x2, y2 }));
  }
  if (hasRail(rails, "left")) {
    draw(RAIL, boxCorners({ x1, y1, x2: x1 + rails.width, y2 }));
    draw(RAIL, boxCorners({ x1: x2 - rails.width, y1, x2, y2 }));
  }
  for (const [i, rings] of placed.entries()) draw(i + 1, ...rings);
  return plan;
}

function biteRows(footprints: readonly FootprintInfo[]): BiteRow[] {
  return bitesByTab(footprints).map((row) => {
    const holes = row.toSorted((a, b) => naturalOrder(a.reference, b.reference)).map(({ at }) => at);
    return { ...boxOf(holes), bent: isBent(holes) };
  });
}

/**
 * A tab leads from the edge of its copy straight away from it, up to what it holds that copy to. Its row of bites may
 * lie outside the edge, and ends up to half a pitch before the tab does.
 */
function tabsFrom(
  row: BiteRow,
  copies: readonly Copy[],
  placed: readonly (readonly Ring[])[],
  { cuts: { offset, pitch }, tabs: { width } }: PanelSettings,
): Box[] {
  const [x, y] = centreOf(row);
  const off = ({ box }: Copy) => Math.max(box.x1 - x, x - box.x2, box.y1 - y, y - box.y2);
  const { centre, room } = copies.reduce((nearest, copy) => (off(copy) < off(nearest) ? copy : nearest));
  const [run, outside] = [row.bent ? width : pitch / 2, Math.max(0, -offset)];
  const across = { x1: row.x1 - run, x2: row.x2 + run, y1: room.y1, y2: room.y2 };
  const along = { x1: room.x1, x2: room.x2, y1: row.y1 - run, y2: row.y2 + run };
  if (row.bent) return [across, along];

  const past = Math.abs(offset) + PAST_EDGE;
  const isBoard = (at: Point) => placed.some((rings) => rings.filter((ring) => pointIn(at, ring)).length % 2 === 1);
  /** Whether the board lies on the far side of the row. */
  const leadsBack = (before: Point, after: Point, byPlace: boolean) =>
    isBoard(before) === isBoard(after) ? byPlace : isBoard(after);
  if (row.x2 - row.x1 >= row.y2 - row.y1)
    return leadsBack([x, y - past], [x, y + past], y < centre[1])
      ? [{ ...across, y2: row.y2 + outside }]
      : [{ ...across, y1: row.y1 - outside }];
  return leadsBack([x - past, y], [x + past, y], x < centre[0])
    ? [{ ...along, x2: row.x2 + outside }]
    : [{ ...along, x1: row.x1 - outside }];
}

/** Andrew's monotone chain. */
function convexHull(points: readonly Point[]): Ring {
  const sorted = points.toSorted((a, b) => a[0] - b[0] || a[1] - b[1]);
  const half = (along: readonly Point[]) => {
    const hull: Ring = [];
    for (const point of along) {
      while (hull.length > 1 && turn(hull.at(-2)!, hull.at(-1)!, point) <= 0) hull.pop();
      hull.push(point);
    }
    return hull.slice(0, -1);
  };
  return [...half(sorted), ...half(sorted.toReversed())];
}

const turn = (a: Point, b: Point, c: Point) => (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);

// The squares

function gridOver(box: Box): Grid {
  const [width, height] = [box.x2 - box.x1, box.y2 - box.y1];
  const side = Math.max(SIDE, Math.sqrt((width * height) / MOST_SQUARES));
  return { ...box, side, wide: Math.ceil(width / side), high: Math.ceil(height / side) };
}

/** Sets the squares whose middles lie inside the rings, by the even-odd rule. */
function fill(grid: Grid, rings: readonly Ring[], squares: Uint8Array | Uint16Array, value: number): void {
  const { x1, y1, side, wide, high } = grid;
  const after = (length: number) => Math.ceil(length / side - 0.5);
  const crossings: number[][] = [];
  for (const ring of rings)
    for (const [i, b] of ring.entries()) {
      const a = ring.at(i - 1)!;
      const [upper, lower] = a[1] < b[1] ? [a, b] : [b, a];
      const last = Math.min(high, after(lower[1] - y1));
      for (let row = Math.max(0, after(upper[1] - y1)); row < last; row++) {
        const down = (y1 + (row + 0.5) * side - upper[1]) / (lower[1] - upper[1]);
        (crossings[row] ??= []).push(upper[0] + down * (lower[0] - upper[0]));
      }
    }
  // Rows without a crossing are holes in the array, which forEach passes over.
  crossings.forEach((row, at) => {
    const ends = row.sort((a, b) => a - b).map((x) => Math.min(wide, Math.max(0, after(x - x1))));
    for (let i = 0; i + 1 < ends.length; i += 2) squares.fill(value, at * wide + ends[i]!, at * wide + ends[i + 1]!);
  });
}

function piecesOf(grid: Grid, plan: Uint16Array, solid: Uint8Array): Piece[] {
  const { wide } = grid;
  const kinds = new Uint8Array(plan.length);
  for (let i = 0; i < plan.length; i++) {
    const planned = plan[i]!;
    if (planned === OPEN) kinds[i] = solid[i] ? BLOCKED : 0;
    else if (planned === TAB) kinds[i] = solid[i] ? HOLDS : 0;
    else if (planned < JOINT) kinds[i] = solid[i] ? 0 : LOST;
  }
  const pieces: Piece[] = [];
  /**
   * The side of the largest block of one kind that ends at each square of this row and, until overwritten, the last.
   */
  const blocks = new Uint8Array(wide);
  for (let i = 0, corner = 0; i < kinds.length; i++) {
    const col = i % wide;
    const above = blocks[col]!;
    const kind = kinds[i]!;
    const alike = kind !== 0 && col > 0 && [i - 1, i - wide, i - wide - 1].every((other) => kinds[other] === kind);
    blocks[col] = kind === 0 ? 0 : alike ? Math.min(above, blocks[col - 1]!, corner, LEAST) + 1 : 1;
    corner = above;
    // A tab is as short as the gap that it bridges.
    if (blocks[col]! >= (kind === HOLDS ? 1 : LEAST)) pieces.push(takePiece(grid, plan, solid, kinds, i));
  }
  return pieces;
}

/** Takes the piece that holds a square out of `kinds`. */
function takePiece(grid: Grid, plan: Uint16Array, solid: Uint8Array, kinds: Uint8Array, first: number): Piece {
  const { x1, y1, side, wide } = grid;
  const kind = kinds[first]!;
  const touched = new Set<number>();
  const box = emptyBox();
  let [squares, open] = [0, 0];
  const left = [first];
  kinds[first] = 0;
  for (let at = left.pop(); at !== undefined; at = left.pop()) {
    const [col, row] = [at % wide, Math.floor(at / wide)];
    addPoint(box, x1 + (col + 0.5) * side, y1 + (row + 0.5) * side);
    touched.add(plan[at]!);
    squares++;
    for (const next of [at - wide, at + wide, col > 0 ? at - 1 : -1, col < wide - 1 ? at + 1 : -1]) {
      if (next < 0 || next >= plan.length) continue;
      if (kinds[next] === kind) {
        kinds[next] = 0;
        left.push(next);
      } else if (plan[next] !== OPEN) touched.add(plan[next]!);
      else if (!solid[next]) open++;
    }
  }
  const copies = [...touched].filter((what) => what !== OPEN && what < JOINT).sort((a, b) => a - b);
  return { kind, box, copies, rail: touched.has(RAIL), area: squares * side ** 2, open: open * side };
}

// The findings

/** Of the mill's radius: a right corner's fillet is a tenth of it deep along its arc, and one of 60° a quarter. */
const FILLET_DEPTH = 0.3;

/**
 * A mill leaves a fillet in an inside corner, hardly longer than the mill is wide. What it can't enter stays deeper.
 */
const isFillet = ({ area, open, box }: Piece, millRadius: number) =>
  area <= FILLET_DEPTH * millRadius * open &&
  Math.max(box.x2 - box.x1, box.y2 - box.y1) <= 2 * millRadius + LEAST * SIDE;

function tellApart(out: Findings, rings: readonly Ring[], copies: readonly Copy[]): void {
  const around = (ring: Ring) => rings.filter((other) => other !== ring && pointIn(ring[0]!, other)).length;
  // Inside a hole there can be another piece, such as boards that nothing holds to the frame around them.
  const pieces = rings.filter((ring) => around(ring) % 2 === 0).map((ring) => grow(boxOf(ring), SIDE));
  if (pieces.length === 1) return;
  if (pieces.length === 0) {
    out.add(PIECES, "Outline not closed", "The panel’s outline on Edge.Cuts is not closed: a fab can’t mill it.");
    return;
  }
  const areaOf = ({ x1, y1, x2, y2 }: Box) => (x2 - x1) * (y2 - y1);
  const inner = pieces.toSorted((a, b) => areaOf(a) - areaOf(b));
  const pieceOf = copies.map(({ box }) => inner.find((piece) => holds(piece, box)));
  tellPieces(
    out,
    pieces.map((piece) => pieceOf.flatMap((one, i) => (one === piece ? [i + 1] : []))),
  );
}

/** Scored boards come apart only where a V-cut runs along the side by which each is joined to something. */
function tellUnscored(
  out: Findings,
  cuts: readonly [Point, Point][],
  copies: readonly Copy[],
  { layout: { cols }, rails }: PanelSettings,
): void {
  const runs = (axis: 0 | 1, at: number, from: number, to: number) =>
    cuts.some((ends) => {
      const along = ends.map((end) => end[1 - axis]!);
      return (
        ends.every((end) => Math.abs(end[axis] - at) <= OFF_SIDE) &&
        Math.min(...along) <= from + OFF_SIDE &&
        Math.max(...along) >= to - OFF_SIDE
      );
    });
  const whole = copies.flatMap(({ box: { x1, y1, x2, y2 } }, i) => {
    const joined = {
      left: i % cols > 0 || hasRail(rails, "left"),
      right: i % cols < cols - 1 || hasRail(rails, "right"),
      top: i >= cols || hasRail(rails, "top"),
      bottom: i + cols < copies.length || hasRail(rails, "bottom"),
    };
    const scored =
      (!joined.left || runs(0, x1, y1, y2)) &&
      (!joined.right || runs(0, x2, y1, y2)) &&
      (!joined.top || runs(1, y1, x1, x2)) &&
      (!joined.bottom || runs(1, y2, x1, x2));
    return scored ? [] : [i + 1];
  });
  if (whole.length > 0)
    out.add(
      "F-vcut",
      `V-cut missing · ${boardNames(whole)}`,
      `No V-cut runs along a side by which ${boardNames(whole)} ${whole.length === 1 ? "is" : "are"} joined, so it can’t be broken there. Mouse bites hold boards of any shape.`,
    );
}

function tellBent(out: Findings, rows: readonly BiteRow[]): void {
  const bent = rows.filter(({ bent }) => bent).map((row) => `(${placeWords(centreOf(row))})`);
  if (bent.length > 0)
    out.add(
      BENT,
      `Tabs across corners · ${bent.length}`,
      `A tab lies across a corner of a board’s edge and can’t be broken off along a line, at ${firstOf(bent, 8)}: automatic tabs keep to straight edges.`,
    );
}

function tellBlocked(out: Findings, pieces: readonly Piece[], copies: readonly Copy[], settings: PanelSettings): void {
  const blocked = pieces.filter((piece) => piece.kind === BLOCKED && !isFillet(piece, settings.millRadius));
  const slots: { at: Point; drawn: Point; boards: number[] }[] = [];
  const gaps: string[] = [];
  for (const { box, copies: touched } of blocked) {
    const at = centreOf(box);
    const owner = copies.findIndex((copy) => holds(copy.box, box));
    if (owner < 0) {
      const where = touched.length > 1 ? "between" : "beside";
      gaps.push(`${where} ${touched.length > 0 ? boardNames(touched) : "a rail"}, at ${placeWords(at)}`);
      continue;
    }
    const { centre, angle } = copies[owner]!;
    const drawn = turned([at[0] - centre[0], at[1] - centre[1]], (360 - angle) % 360);
    const known = slots.find((slot) => distance(slot.drawn, drawn) < LEAST * SIDE);
    if (known) known.boards.push(owner + 1);
    else slots.push({ at, drawn, boards: [owner + 1] });
  }
  const { millRadius } = settings;
  const cause =
    millRadius > 0
      ? ` The mill radius of ${mm(millRadius)} closes what is narrower than ${mm(2 * millRadius)}: set it to 0.`
      : "";
  if (slots.length > 0) {
    const places = slots.map(({ at, boards }) => `${placeWords(at)} (${boardNames(boards.toSorted((a, b) => a - b))})`);
    out.add(
      "F-outline",
      `Slots closed · ${slots.length}`,
      `The panel is solid where the board has a slot, at ${firstOf(places, 8)}.${cause}`,
    );
  }
  if (gaps.length > 0) out.add("F-outline", "Boards joined", `The panel is solid ${firstOf(gaps, 8)}.${cause}`);
}

function tellLost(out: Findings, pieces: readonly Piece[]): void {
  const places = pieces
    .filter(({ kind }) => kind === LOST)
    .map(({ box, copies }) => `${placeWords(centreOf(box))} (${boardNames(copies)})`);
  if (places.length > 0)
    out.add("F-outline", "Boards cut into", `The panel is open where the board is solid, at ${firstOf(places, 8)}.`);
}

/** Small roundings are left out of what is milled between scored boards. */
function tellSquare(out: Findings, grid: Grid, plan: Uint16Array, solid: Uint8Array, copies: readonly Copy[]): void {
  const { x1, y1, side, wide } = grid;
  const isFilled = ([x, y]: Point) => {
    const square = Math.floor((y - y1) / side) * wide + Math.floor((x - x1) / side);
    return plan[square] === JOINT && solid[square] === 1;
  };
  const square = copies.flatMap(({ box }, i) => (boxCorners(grow(box, -NEAR_CORNER)).some(isFilled) ? [i + 1] : []));
  if (square.length > 0)
    out.add(
      "F-outline",
      "Corners come out square",
      `The rounded corners of ${boardNames(square)} come out square: V-cuts run straight past them. Mouse bites keep them round.`,
      "warning",
    );
}

const placeWords = ([x, y]: Point) => `${figure(x, 1)}, ${figure(y, 1)}`;

const holds = (outer: Box, inner: Box) =>
  inner.x1 >= outer.x1 && inner.y1 >= outer.y1 && inner.x2 <= outer.x2 && inner.y2 <= outer.y2;
