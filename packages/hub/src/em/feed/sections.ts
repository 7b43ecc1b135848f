// Cuts a feed into stretches of one layer, one track width and one gap to coplanar ground. It is measured
// where the check of impedances measures it, so that both speak of one line. The launches at its pads and vias
// are no lines, and are left out.

import { type BoardFile, shapeDistance } from "@gavrovesk/kicad/board";
import { netRoute } from "@gavrovesk/kicad/netpath";
import { sum } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { FeedSection } from "@gavrovesk/protocol/wire/em";
import { betweenSides, chords, type LineSample, meanGaps, samplesOf, sidesOf } from "../../impedance/samples.js";
import type { CrossSection } from "../../impedance/solve.js";
import { isLong } from "../../impedance/stretches.js";
import { surroundings } from "../../impedance/trace.js";
import type { RunnableFeed } from "../job.js";

/** Along the feed. */
interface Span {
  from: number;
  to: number;
}

/** What has one cross-section. */
export type FeedCut = Span & CrossSection & { length: number };

export interface CutSection extends FeedSection {
  cuts: FeedCut[];
}

// In mm
const SECTION_BREAK = 0.35;
/** The share by which a gap may change, and the greater of two: that changes a line's impedance by 2% at most. */
const SAME_GAP = 0.1;
const SAME_FARTHER = 0.3;

/** From port 1 to port 2. Where the gaps change all the time, the short pieces make one section. */
export function feedSections(board: BoardFile, feed: Pick<RunnableFeed, "net" | "ends">): CutSection[] {
  const cuts = runsOf(steadied(lineSamples(board, feed)), isAlike).map(cutOf);
  return runsOf(cuts, (first, cut) => isOneTrack(first, cut) && !isLong(first) && !isLong(cut)).map((cuts) => {
    const { from, layer, refs, w } = cuts[0]!;
    const sides = cuts.map(sidesOf);
    const gaps = betweenSides([Math.min(...sides.map(([near]) => near)), Math.max(...sides.map(([, far]) => far))]);
    const structure = refs.length > 1 ? "stripline" : gaps.g === null ? "microstrip" : "cpwg";
    return { from: round3(from), to: round3(cuts.at(-1)!.to), layer, structure, w, ...gaps, cuts };
  });
}

/** The point so far along the feed, and its direction there; its end for a distance beyond that. */
export function alongFeed({ feed }: Pick<RunnableFeed, "feed">, d: number): { at: Point; u: Point } | undefined {
  let left = Math.max(0, d);
  let reached: { at: Point; u: Point } | undefined;
  for (const [a, b] of feed.flatMap(({ pts }) => chords(pts))) {
    const length = distance(a, b);
    if (length < 1e-6) continue;
    const u: Point = [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
    const t = Math.min(left, length);
    reached = { at: [a[0] + t * u[0], a[1] + t * u[1]], u };
    if (left <= length) break;
    left -= length;
  }
  return reached;
}

type Sample = Span & LineSample;

/** A feed that is all launch is taken from pad to pad. */
function lineSamples(board: BoardFile, { net, ends }: Pick<RunnableFeed, "net" | "ends">): Sample[] {
  const route = netRoute(board, net, { ends });
  const samples: Sample[] = [];
  for (const sample of route.ends ? samplesOf(surroundings(board), route) : []) {
    const from = samples.at(-1)?.to ?? 0;
    samples.push({ ...sample, from, to: from + sample.step });
  }
  const clear = samples.filter(({ launch }) => !launch);
  const isOnPad = ({ at, layer }: Sample) =>
    route.ends!.some(({ layers, shape }) => layers.includes(layer) && shapeDistance(shape, at) === 0);
  return clear.length > 0 ? clear : samples.filter((sample) => !isOnPad(sample));
}

/** Neighbours that go on as the first of them. */
function runsOf<Item extends Span>(items: readonly Item[], goesOn: (first: Item, item: Item) => boolean): Item[][] {
  const runs: Item[][] = [];
  for (const item of items) {
    const run = runs.at(-1);
    if (run && item.from - run.at(-1)!.to < SECTION_BREAK && goesOn(run[0]!, item)) run.push(item);
    else runs.push([item]);
  }
  return runs;
}

function cutOf(run: readonly Sample[]): FeedCut {
  const { from, layer, refs, w } = run[0]!;
  const gaps = meanGaps(run);
  const single = refs.length > 1 ? "stripline" : gaps.g === null ? "microstrip" : "cpwg";
  const structure = refs.length === 0 ? "none" : single;
  const length = sum(run.map(({ step }) => step));
  return { from, to: run.at(-1)!.to, length, structure, layer, refs, w: round3(w), s: null, ...gaps };
}

/** Each with the median gaps of those round it: a via or a pad beside the line makes no line of its own. */
const steadied = (samples: readonly Sample[]): Sample[] =>
  samples.map((sample, i) => {
    const near = samples.slice(Math.max(0, i - 2), i + 3).filter((other) => isOneTrack(sample, other));
    const median = (side: 0 | 1) => near.map((other) => sidesOf(other)[side]).sort((a, b) => a - b)[near.length >> 1]!;
    const { gMax: _, ...rest } = sample;
    return { ...rest, ...betweenSides([median(0), median(1)]) };
  });

type Track = Pick<LineSample, "layer" | "refs" | "w">;

const isOneTrack = (a: Track, b: Track): boolean =>
  a.layer === b.layer && `${a.refs}` === `${b.refs}` && round3(a.w) === round3(b.w);

function isAlike(a: Sample, b: Sample): boolean {
  const isNear = (one: number, other: number, share: number) =>
    one === other || (Number.isFinite(one) && Math.abs(one - other) <= share * one);
  const [[near, far], [otherNear, otherFar]] = [sidesOf(a), sidesOf(b)];
  return isOneTrack(a, b) && isNear(near, otherNear, SAME_GAP) && isNear(far, otherFar, SAME_FARTHER);
}
