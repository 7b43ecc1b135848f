// What is drawn over a sheet or a board. Places are the design's, in millimetres; widths are CSS pixels.

import { type Box, boxOf, centreOf, grow } from "@gavrovesk/protocol/box";
import type { CompareItem, ItemChange } from "@gavrovesk/protocol/kicad/compare";
import type { RegionBox } from "@gavrovesk/protocol/layout/status";
import { clamp } from "@gavrovesk/protocol/order";
import type { BoardOverlay, OverlayTone } from "@gavrovesk/protocol/overlay";
import { distance, type Point } from "@gavrovesk/protocol/point";

export type Spot = Readonly<Point>;

export type Mark =
  | { kind: "image"; box: Box; url: string; range?: { min: number; max: number } }
  | {
      kind: "polygon";
      points: readonly Spot[];
      holes?: readonly (readonly Spot[])[];
      color: string;
      /** The fill's opacity. */
      fill?: number;
      dashed?: boolean;
    }
  | {
      kind: "box";
      box: Box;
      color: string;
      dashed?: boolean;
      strong?: boolean;
      /** Else a small one is lost among pads, which may have its colour. */
      halo?: boolean;
    }
  | {
      kind: "line";
      points: readonly Spot[];
      color: string;
      width?: number;
      dashed?: boolean;
      arrow?: boolean;
      /** Without a dark halo, which would hide the lines close by. */
      bare?: boolean;
    }
  | { kind: "circle"; at: Spot; r: number; color: string }
  | { kind: "label"; at: Spot; text: string; color: string };

/** Lowest first. */
export const MARK_ORDER: Readonly<Record<Mark["kind"], number>> = {
  image: -1,
  polygon: 0,
  box: 1,
  line: 2,
  circle: 3,
  label: 4,
};

// Not the theme's: they lie on KiCad's colours.
const CHANGE_COLORS = { added: "#3fb37f", changed: "#e0a63a", removed: "#e5534b" } as const;
export const PICK_COLOR = "#3fb37f";
const PIN_COLOR = "#e5534b";
const PIN_MARGIN = 1.5;
/** Where places lie close to each other, in mm: round a via. */
const LEAST_MARGIN = 0.3;
/** Of more, some always do. */
const MOST_APART = 500;
/** The front's copper is as red as the frame of a pin, and the back's is blue. */
const TRACK_COLOR = "#ffffff";

export const MARK_COLORS: Readonly<Record<OverlayTone, string>> = {
  accent: "#4fa3ff",
  info: "#7cc4e8",
  ok: "#3fb37f",
  warn: "#e0a63a",
  bad: "#e5534b",
  muted: "#9aa4b2",
};

export const resultMarks = (overlay: BoardOverlay | null | undefined): Mark[] =>
  (overlay?.marks ?? []).map((mark) => (mark.kind === "image" ? mark : { ...mark, color: MARK_COLORS[mark.tone] }));

/** What the colours of an overlay's picture span. */
export const pictureRange = (overlay: BoardOverlay | null | undefined) =>
  overlay?.marks.find((mark) => mark.kind === "image")?.range;

/** As much of a change as says where it is. */
export interface PlacedChange {
  type: ItemChange["type"];
  before?: Spotted;
  after?: Spotted;
  /** Others made it while the chat worked whose changes are shown. */
  theirs?: true;
  /** It only followed from the others, and is marked when it is the current one. */
  follows?: true;
}

export const changeColor = ({ type, theirs }: PlacedChange): string =>
  theirs ? MARK_COLORS.muted : CHANGE_COLORS[type];

interface Spotted {
  box: Box | undefined;
  /** Of a track: x and y in turn. */
  path?: readonly number[];
}

/** Each where it is now, and the current one also where it was: the ways of many moved parts would hide them all. */
export function changeMarks(changes: readonly PlacedChange[], current: number | null): Mark[] {
  return changes.flatMap((change, index): Mark[] => {
    const { type, before, after } = change;
    const [was, is] = [before?.box, after?.box];
    const color = changeColor(change);
    const box = is ?? was;
    if (!box || (change.follows && index !== current)) return [];
    const path = (after ?? before)?.path;
    // The frames of a routed board's tracks would hide it.
    if (path && index !== current)
      return [{ kind: "line", points: pointsOf(path), color, dashed: type === "removed", bare: true }];
    const now: Mark = { kind: "box", box, color, dashed: type === "removed", strong: index === current };
    if (index !== current || !was || !is || overlaps(was, is)) return [now];
    const way: Mark = { kind: "line", points: [centreOf(was), centreOf(is)], color, arrow: true };
    return [now, { kind: "box", box: was, color, dashed: true }, way];
  });
}

export function pointsOf(path: readonly number[]): Spot[] {
  const points: Spot[] = [];
  for (let i = 0; i < path.length; i += 2) points.push([path[i]!, path[i + 1]!]);
  return points;
}

const overlaps = (a: Box, b: Box): boolean => a.x1 < b.x2 && b.x1 < a.x2 && a.y1 < b.y2 && b.y1 < a.y2;

/** Where the item was and where it is. */
export const changeBox = ({ before, after }: PlacedChange): Box | undefined =>
  unionBox([before?.box, after?.box].filter((box) => box !== undefined));

/** All of one size, at which each can be told from the next and what lies between them is seen. */
export function pinMarks(places: readonly Spot[]): Mark[] {
  const margin = clamp(leastApart(places) / 3, LEAST_MARGIN, PIN_MARGIN);
  return places.map((place) => ({
    kind: "box",
    box: grow(boxOf([place]), margin),
    color: PIN_COLOR,
    strong: true,
    halo: true,
  }));
}

function leastApart(places: readonly Spot[]): number {
  if (places.length > MOST_APART) return 0;
  let least = Number.POSITIVE_INFINITY;
  for (const [i, [x, y]] of places.entries())
    for (const [otherX, otherY] of places.slice(i + 1)) {
      const apart = Math.max(Math.abs(x - otherX), Math.abs(y - otherY));
      // A place may be told twice.
      if (apart > 0 && apart < least) least = apart;
    }
  return least;
}

export const lineMark = (points: readonly Spot[], onBoard: boolean): Mark => ({
  kind: "line",
  points,
  color: onBoard ? TRACK_COLOR : PIN_COLOR,
  width: 5,
});

/** A region of the layout plan. */
export const regionMarks = ({ name, box }: RegionBox): Mark[] => [
  { kind: "box", box, color: MARK_COLORS.info, dashed: true },
  { kind: "label", at: [box.x1, box.y1], text: name, color: MARK_COLORS.info },
];

export const hasRef = (item: Pick<CompareItem, "ref" | "refs">, ref: string): boolean =>
  item.ref === ref || (item.refs?.includes(ref) ?? false);

export function unionBox(boxes: readonly Box[]): Box | undefined {
  if (boxes.length === 0) return undefined;
  return boxes.reduce((a, b) => ({
    x1: Math.min(a.x1, b.x1),
    y1: Math.min(a.y1, b.y1),
    x2: Math.max(a.x2, b.x2),
    y2: Math.max(a.y2, b.y2),
  }));
}

/** Strokes the current path dark, so that a mark drawn on it shows on any background. Leaves the line width set. */
export function strokeHalo(context: CanvasRenderingContext2D, width: number): void {
  const color = context.strokeStyle;
  context.strokeStyle = "rgba(0, 0, 0, 0.6)";
  context.lineWidth = width;
  context.stroke();
  context.strokeStyle = color;
}

/** Fills an arrow head in the middle of a segment that has room for one. All in pixels. */
export function arrowHead(context: CanvasRenderingContext2D, from: Spot, to: Spot, size: number): void {
  const length = distance(from, to);
  if (length < 2 * size) return;
  const dx = ((to[0] - from[0]) / length) * size;
  const dy = ((to[1] - from[1]) / length) * size;
  const x = (from[0] + to[0] + dx) / 2;
  const y = (from[1] + to[1] + dy) / 2;
  context.beginPath();
  context.moveTo(x, y);
  context.lineTo(x - dx - 0.6 * dy, y - dy + 0.6 * dx);
  context.lineTo(x - dx + 0.6 * dy, y - dy - 0.6 * dx);
  context.closePath();
  context.fill();
}
