// The routed nets as the rules on copper read them. An arc counts by its chord in all of them.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { type CopperItem, isInNeck } from "@gavrovesk/kicad/route";
import type { MaskCoat } from "@gavrovesk/protocol/impedance";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { greatest, groupBy, sortedNames, sum } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { BoardPlan } from "../../boardplan.js";
import { isCrystal } from "../../classify/names.js";
import { isOnlyReported } from "../../classify.js";
import type { ClassRow } from "../../model.js";
import { type BoardPad, copperByNet, padsByNet } from "../survey.js";
import { padCopper } from "./lands.js";

export interface RoutingInput {
  board: BoardFile;
  layout: BoardPlan;
  /** Null for every net of the class table. */
  nets: ReadonlySet<string> | null;
  /** The rise that tracks are sized for, in °C. */
  deltaT: number;
  /** Over the outer layers. */
  mask?: MaskCoat | undefined;
}

export interface Seg {
  a: Point;
  b: Point;
  length: number;
  width: number;
  layer: string;
  isArc: boolean;
}

export interface Via {
  at: Point;
  size: number;
  drill: number;
  layers: readonly string[];
}

export interface NetCopper {
  name: string;
  segs: Seg[];
  vias: Via[];
  pads: readonly BoardPad[];
}

export interface RoutedNet extends NetCopper {
  row: ClassRow | undefined;
}

export interface Routed extends Omit<RoutingInput, "nets"> {
  /** Those that have copper, in natural order. */
  nets: RoutedNet[];
  only: RoutingInput["nets"];
  rows: ReadonlyMap<string, ClassRow>;
  /** The copper layers, front to back. */
  layers: string[];
  /** Those that LW-602 found to leave their plane: LW-613 doesn't tell it again. */
  astray: Set<string>;
}

export function routedOf({ board, layout, nets: only, deltaT, mask }: RoutingInput): Routed {
  const rows = new Map(layout.classes.flatMap((row) => row.nets.map((net) => [net, row] as const)));
  const nets = sortedNames(only ?? rows.keys())
    .filter((name) => name !== "" && copperByNet(board).has(name))
    .map((name) => ({ ...copperOf(board, name), row: rows.get(name) }));
  const layers = copperLayers(board.layers.copper);
  return { board, layout, deltaT, mask, nets, only, rows, layers, astray: new Set() };
}

export function copperOf(board: BoardFile, name: string): NetCopper {
  const items = copperByNet(board).get(name) ?? [];
  return {
    name,
    segs: items.filter(({ kind }) => kind !== "via").map(segOf),
    vias: items.flatMap(({ kind, points, width, drill, layers }) =>
      kind === "via" ? { at: points[0]!, size: width, drill, layers } : [],
    ),
    pads: padsByNet(board).get(name) ?? [],
  };
}

function segOf({ kind, points, width, layers }: CopperItem): Seg {
  const [a, b] = [points[0]!, points.at(-1)!];
  return { a, b, length: distance(a, b), width, layer: layers[0]!, isArc: kind === "arc" };
}

/** Tells the pieces that are narrower than their net's others only in front of a pad, which may be none of `past`. */
export function neckTest(
  board: BoardFile,
  { name, segs }: NetCopper,
  past: ReadonlySet<string> = new Set(),
): (seg: Seg) => boolean {
  const widest = Math.max(...segs.map(({ width }) => width));
  const pads = (padCopper(board).get(name) ?? []).filter(({ ref, number }) => !past.has(`${ref}.${number}`));
  return ({ a, b, width }) => isInNeck([a, b], width, widest, pads);
}

export const lengthOf = (segs: readonly Seg[]): number => sum(segs.map(({ length }) => length));

/** Whether its return current keeps close under it. */
export function isFast({ name, row, pads }: RoutedNet): boolean {
  if (pads.some(({ part }) => isClockCrystal(part))) return false;
  if (row?.kind === "clock") return !isDebugClock(row);
  return row?.kind === "rf" || (row?.kind === "diff" && !isOnlyReported([name]));
}

/** Whether a class's clocks are a debugger's: slow, and no more than signals. */
export const isDebugClock = ({ id, rate }: Pick<ClassRow, "id" | "rate">): boolean =>
  /debug/i.test(id) || /SWD|JTAG|debug/i.test(rate ?? "");

/** One of 32.768 kHz, whose current finds its way back however the plane is cut. */
const isClockCrystal = ({ reference, value }: BoardPad["part"]): boolean =>
  isCrystal(reference) && /^32(?:[.,k]?768|k)/i.test(value);

/** Whether a pair's class is USB's, which asks for 90 Ω and little skew also where the class names no target. */
export const isUsb = ({ id, kicad, rate, target }: ClassRow): boolean =>
  /usb/i.test(`${id} ${kicad} ${rate ?? ""}`) || target?.ohms === 90;

/** Of the whole board, whichever nets are checked. */
export const groundVias = (board: BoardFile): Point[] =>
  [...copperByNet(board)].flatMap(([net, items]) =>
    isGround(net) ? items.flatMap(({ kind, points }) => (kind === "via" ? points : [])) : [],
  );

/** The point at a share of the way from `a` to `b`. */
export const along = ({ a, b }: Pick<Seg, "a" | "b">, share: number): Point => [
  a[0] + (b[0] - a[0]) * share,
  a[1] + (b[1] - a[1]) * share,
];

/** Both ends, and points between them at most `step` mm apart. */
export function samples(seg: Pick<Seg, "a" | "b" | "length">, step: number): Point[] {
  const n = Math.max(1, Math.ceil(seg.length / step));
  return Array.from({ length: n + 1 }, (_, i) => along(seg, i / n));
}

/** From how many mm on it is told that a line has no plane below it: the gap round one track is less. */
export const BARE = 2;
/** How closely a track's length is told, in mm. */
const FINE = 0.1;

/** How many mm of a track lie where a test says so. */
export function lengthWhere(seg: Pick<Seg, "a" | "b" | "length">, test: (point: Point) => boolean): number {
  const points = samples(seg, FINE);
  return (seg.length * points.filter(test).length) / points.length;
}

/** The same for ends that meet, to 0.0001 mm. */
export const endKey = ([x, y]: Point): string => `${Math.round(x * 1e4)} ${Math.round(y * 1e4)}`;

const reversed = (seg: Seg): Seg => ({ ...seg, a: seg.b, b: seg.a });

export const heading = ({ a, b, length }: Seg): Point => [(b[0] - a[0]) / length, (b[1] - a[1]) / length];

/** The pieces joined end to end, all of a run pointing one way. At a branch a run goes on as straight as it can. */
export function runsOf(segs: readonly Seg[]): Seg[][] {
  const left = new Set(segs.filter(({ length }) => length > 0).sort((p, q) => q.length - p.length));
  const ends = [...left].flatMap((seg) => [seg, reversed(seg)].map((leaving) => ({ seg, leaving })));
  const leavingAt = groupBy(ends, ({ leaving }) => endKey(leaving.a));
  const onward = (from: Seg): Seg[] => {
    const run = [from];
    for (const last of run) {
      const [x, y] = heading(last);
      const open = leavingAt.get(endKey(last.b))!.filter(({ seg }) => left.has(seg));
      const next = greatest(open, ({ leaving }) => x * heading(leaving)[0] + y * heading(leaving)[1]);
      if (next && left.delete(next.seg)) run.push(next.leaving);
    }
    return run.slice(1);
  };
  const runs: Seg[][] = [];
  for (const seg of left) {
    left.delete(seg);
    runs.push([...onward(reversed(seg)).map(reversed).reverse(), seg, ...onward(seg)]);
  }
  return runs;
}
