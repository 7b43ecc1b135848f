// A line's cross-section as boxes and bands for the field solver. x runs across the board from the line's plane of
// symmetry, y up from its (lower) reference plane: a line on the bottom layer is seen upside down.

import { isPair, isStripline, type MaskCoat, type Ply } from "@gavrovesk/protocol/impedance";
import { type LineSection, thickness } from "../line.js";

/** How far away the open boundaries lie, in sizes of the section. */
const FAR = 50;
/** The finest cell is never larger, in mm. */
const FINEST = 0.001;

export interface Box {
  x0: number;
  x1: number;
  y0: number;
  y1: number;
}

export interface Conductor {
  box: Box;
  /** "mirror" is a pair's other track, which only a full section holds. */
  role: "signal" | "mirror" | "ground";
}

/** A coordinate, and the cell size wanted there. */
export interface Refinement {
  at: number;
  size: number;
}

export interface FdSection {
  /** The domain's bounds: x runs from 0 (from −X when `full`) and y from 0. */
  X: number;
  Y: number;
  full: boolean;
  slabs: { y0: number; y1: number; er: number }[];
  conductors: Conductor[];
  mask: { boxes: Box[]; er: number } | null;
  /** Coordinates that must be grid lines. */
  xKeys: number[];
  yKeys: number[];
  xRefine: Refinement[];
  yRefine: Refinement[];
  /** The finest cell's size. */
  cell: number;
}

export interface SectionOptions {
  /** The whole width instead of one half. */
  full?: boolean;
  cell?: number;
  far?: number;
}

export function fdSection(line: LineSection, options: SectionOptions = {}): FdSection {
  const { w, g, t } = line;
  const full = options.full === true;
  const far = options.far || FAR;
  const pair = isPair(line.structure);
  const inner = isStripline(line.structure);
  const above = inner ? line.above! : [];

  const tx0 = pair ? line.s! / 2 : -w / 2;
  const tx1 = tx0 + w;
  const outside = tx1 + (g ?? 0);
  const yb = thickness(line.below);
  const yt = yb + t;
  const top = yt + thickness(above);
  const reach = far * Math.max(outside, top);
  const Y = inner ? top : yt + reach;
  const X = outside + (inner ? (far / 5) * Y : reach);
  const left = full ? -X : 0;
  const cell = options.cell || finestCell(line);

  const copper = (role: Conductor["role"], x0: number, x1: number) => ({ box: { x0, x1, y0: yb, y1: yt }, role });
  const conductors = [copper("signal", Math.max(tx0, left), tx1)];
  if (pair && full) conductors.push(copper("mirror", -tx1, -tx0));
  if (g !== null) conductors.push(copper("ground", outside, X));
  if (g !== null && full) conductors.push(copper("ground", -X, -outside));

  const edges = [tx1, ...(pair ? [tx0] : []), ...(g === null ? [] : [outside])];
  if (full) edges.push(...edges.map((x) => -x));
  const slabs = stacked([
    ...line.below.toReversed(),
    ...(inner && t > 0 ? [{ thickness: t, er: line.fill }] : []),
    ...above,
  ]);
  const coat = inner ? null : line.mask;
  const boxes = coat ? maskBoxes(coat, conductors, left, X, yb) : [];
  return {
    X,
    Y,
    full,
    slabs,
    conductors,
    mask: coat && boxes.length > 0 ? { boxes, er: coat.er } : null,
    xKeys: [...edges, ...boxes.flatMap(({ x0, x1 }) => [x0, x1]), left, X],
    yKeys: [0, ...slabs.flatMap(({ y0, y1 }) => [y0, y1]), yb, yt, ...boxes.map(({ y1 }) => y1), Y],
    xRefine: edges.map((at) => ({ at, size: cell })),
    yRefine: [yb, yt].map((at) => ({ at, size: cell })),
    cell,
  };
}

function finestCell({ structure, w, s, g, t, below, above }: LineSection): number {
  const gaps = [thickness(below)];
  if (isPair(structure)) gaps.push(s!);
  if (g !== null) gaps.push(g);
  if (isStripline(structure)) gaps.push(thickness(above!));
  return Math.min(FINEST, t > 0 ? t / 48 : w / 400, w / 100, Math.min(...gaps) / 50);
}

/** Plies laid on each other from y = 0. */
function stacked(plies: readonly Ply[]): FdSection["slabs"] {
  let y = 0;
  return plies.map((ply) => ({ y0: y, y1: (y += ply.thickness), er: ply.er }));
}

/** The coat on the laminate, and one over the top and both sides of each conductor. */
function maskBoxes(
  { onCopper, onLaminate }: MaskCoat,
  conductors: Conductor[],
  left: number,
  right: number,
  y0: number,
) {
  const boxes: Box[] = onLaminate > 0 ? [{ x0: left, x1: right, y0, y1: y0 + onLaminate }] : [];
  if (!(onCopper > 0)) return boxes;
  for (const { box } of conductors) {
    const x0 = Math.max(left, box.x0 - onCopper);
    boxes.push({ x0, x1: Math.min(right, box.x1 + onCopper), y0, y1: box.y1 + onCopper });
  }
  return boxes;
}
