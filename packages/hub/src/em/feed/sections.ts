// Cuts a feed into stretches of one layer, one track width and one gap to coplanar ground, by looking to both sides of it
// every quarter of a millimetre. The launches at its two pads are no lines and are left out.

import { rayToEdge } from "@gavrovesk/kicad/spatial";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { FeedSection } from "@gavrovesk/protocol/wire/em";
import type { RunnableFeed } from "../job.js";

type Edge = [Point, Point];

interface Segment {
  a: Point;
  /** Its direction. */
  u: Point;
  length: number;
  /** How far along the feed it begins. */
  from: number;
  layer: string;
  width: number;
}

interface Sample {
  position: number;
  step: number;
  layer: string;
  width: number;
  gap: number | null;
}

// In mm
const SAMPLE_STEP = 0.25;
const SECTION_BREAK = 0.6;
/** The share by which a gap may change: that changes a line's impedance by 2% at most. */
const SAME_GAP = 0.1;
/** In sizes of the pad. */
const LAUNCH = 1.5;
/** From the centre line, in track widths. */
const GROUND_REACH = 3.5;

/** From port 1 to port 2. */
export function feedSections(model: Pick<RunnableFeed, "feed" | "pads" | "copper">): FeedSection[] {
  const runs: Sample[][] = [];
  for (const sample of steadied([...samples(model)])) {
    const run = runs.at(-1);
    const goesOn = run && isAlike(run[0]!, sample);
    if (goesOn && sample.position - run.at(-1)!.position <= SECTION_BREAK) run.push(sample);
    else runs.push([sample]);
  }
  return runs.map((run) => {
    const [first, last] = [run[0]!, run.at(-1)!];
    return {
      from: rounded(first.position - first.step / 2, 3),
      to: rounded(last.position + last.step / 2, 3),
      layer: first.layer,
      structure: first.gap === null ? "microstrip" : "cpwg",
      w: rounded(first.width, 3),
      g: first.gap === null ? null : rounded(run.reduce((sum, { gap }) => sum + gap!, 0) / run.length, 3),
    };
  });
}

/** The point so far along the feed, and its direction there; its end for a distance beyond that. */
export function alongFeed(model: Pick<RunnableFeed, "feed">, d: number): { at: Point; u: Point } | undefined {
  const all = segments(model);
  const segment = all.find(({ from, length }) => from + length >= d) ?? all.at(-1);
  if (!segment) return undefined;
  return { at: pointOn(segment, Math.min(Math.max(0, d - segment.from), segment.length)), u: segment.u };
}

export const groundEdges = ({ copper }: Pick<RunnableFeed, "copper">, layer: string): Edge[] =>
  copper
    .filter((shape) => shape.layer === layer && shape.role === "ground")
    .flatMap(({ outer, holes }) => [outer, ...holes])
    .flatMap((ring) => ring.map((a, i): Edge => [a, ring[(i + 1) % ring.length]!]));

/** How far from `p` in the direction `u` the nearest edge lies; infinity without one within `max`. */
export const ray = (edges: readonly Edge[], p: Point, u: Point, max: number): number =>
  edges.reduce((nearest, [a, b]) => Math.min(nearest, rayToEdge(p, u, max, a, b)), Infinity);

function* samples(model: Pick<RunnableFeed, "feed" | "pads" | "copper">): Generator<Sample> {
  const layers = new Set(model.feed.map(({ layer }) => layer));
  const edges = new Map([...layers].map((layer) => [layer, groundEdges(model, layer)]));
  for (const segment of segments(model)) {
    const { u, length, from, layer, width } = segment;
    const n = Math.max(1, Math.round(length / SAMPLE_STEP));
    for (let k = 0; k < n; k++) {
      const t = ((k + 0.5) * length) / n;
      const p = pointOn(segment, t);
      if (model.pads.some(({ at, size }) => distance(p, at) < LAUNCH * size)) continue;
      const toGround = (side: number) => ray(edges.get(layer)!, p, [-side * u[1], side * u[0]], GROUND_REACH * width);
      const d = Math.min(toGround(1), toGround(-1));
      yield { position: from + t, step: length / n, layer, width, gap: Number.isFinite(d) ? d - width / 2 : null };
    }
  }
}

/** A via adds no length. */
function segments({ feed }: Pick<RunnableFeed, "feed">): Segment[] {
  const all: Segment[] = [];
  let from = 0;
  for (const { layer, width, pts } of feed) {
    for (const [i, b] of pts.slice(1).entries()) {
      const a = pts[i]!;
      const length = distance(a, b);
      if (length < 1e-6) continue;
      all.push({ a, u: [(b[0] - a[0]) / length, (b[1] - a[1]) / length], length, from, layer, width });
      from += length;
    }
  }
  return all;
}

const pointOn = ({ a, u }: Segment, t: number): Point => [a[0] + t * u[0], a[1] + t * u[1]];

/** Each with the median gap of those round it: a via or a pad beside the line makes no line of its own. */
const steadied = (samples: readonly Sample[]): Sample[] =>
  samples.map((sample, i) => {
    const near = samples.slice(Math.max(0, i - 2), i + 3).filter((other) => isOneTrack(sample, other));
    const gaps = near.map(({ gap }) => gap ?? Infinity).sort((a, b) => a - b);
    const gap = gaps[gaps.length >> 1]!;
    return { ...sample, gap: Number.isFinite(gap) ? gap : null };
  });

const isOneTrack = (a: Sample, b: Sample): boolean =>
  a.layer === b.layer && rounded(a.width, 3) === rounded(b.width, 3);

function isAlike(a: Sample, b: Sample): boolean {
  if (!isOneTrack(a, b)) return false;
  return a.gap === null || b.gap === null ? a.gap === b.gap : Math.abs(a.gap - b.gap) <= SAME_GAP * a.gap;
}
