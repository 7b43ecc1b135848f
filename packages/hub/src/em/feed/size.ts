// How large a feed's mesh will be, by a formula: making it takes a minute and more, and a large one many.

import { signedArea } from "@gavrovesk/kicad/polyclip";
import { rounded } from "@gavrovesk/protocol/rounding";
import { type MemoryLine, maxTetsFor, tooLarge } from "../check.js";
import type { RunnableFeed } from "../job.js";

/** A little over what solves of 6,000 to 53,000 tetrahedra took. */
export const FEED_GB: MemoryLine = { base: 0.95, perKtet: 0.11 };
/** The finer mesh has about so many times the coarser's tetrahedra. */
export const FINE_RATIO = 1.6;

/**
 * Tetrahedra for each corner of the copper, fewer over a floor; for each via in each ply; and for each
 * square of the mesh's size on the signal's copper, and of its largest size on every layer. Of 55 real meshes 53 had
 * 0.7 to 1.09 times what this gives, and the largest 1.16 times.
 */
const TETS = { cornerOnFloor: 3.9, corner: 6.8, via: 207, signal: 27, square: 21 };

type Sized = Pick<RunnableFeed, "copper" | "floor" | "footprint" | "layers" | "mesh" | "plies" | "stats">;

/** On the coarser mesh. */
export const feedTets = (model: Sized): number => tetsOf(model, 1);
export const leastTets = (model: Sized): number => Math.round(0.7 * feedTets(model));

function tetsOf({ copper, floor, footprint, layers, mesh, plies, stats }: Sized, times: number): number {
  const signal = copper
    .filter(({ role }) => role === "signal")
    .reduce((sum, { outer }) => sum + Math.abs(signedArea(outer)), 0);
  const board = Math.abs(signedArea(footprint)) * layers.length;
  const squares = TETS.signal * (signal / mesh.signal ** 2) + TETS.square * (board / mesh.max ** 2);
  const corners = (floor ? TETS.cornerOnFloor : TETS.corner) * stats.vertices;
  return Math.round(corners + TETS.via * stats.vias * plies.length + squares / times ** 2);
}

/** Up to here both meshes are solved in some minutes, and fit in the memory of a common machine. */
const SOON = 30_000;
/**
 * How many times coarser a large feed's mesh may be. On the whole a line of 51.3 Ω reads 50.2 to 53.4 Ω at all of them.
 */
const COARSER = [1, 1.2, 1.4, 1.7, 2];

/** A large feed gets a coarser mesh, and a note that says so. */
export function withMeshThatFits<Model extends Sized & { notes: string[] }>(model: Model): Model {
  const times = COARSER.find((times) => tetsOf(model, times) <= SOON) ?? COARSER.at(-1)!;
  if (times === 1) return model;
  const { signal, copper, port, max } = model.mesh;
  const mesh = { ...model.mesh };
  for (const [size, value] of Object.entries({ signal, copper, port, max }))
    mesh[size as "signal"] = rounded(value * times, 3);
  const note = `The feed is large, so its mesh is ${times} times coarser than a short one's: read its impedance to ±3%`;
  return { ...model, mesh, notes: [...model.notes, note] };
}

export const WAY_OUT =
  "Name two of its pads (ends) that are nearer to each other, if it has such. The impedance of its track alone needs no such model: the impedance calculator gives it.";

/** Drawing and meshing a model that can't be solved takes many minutes. */
export function refuseTooLarge(model: RunnableFeed, limitBytes: number): void {
  const [about, most] = [feedTets(model), maxTetsFor(limitBytes, FEED_GB)];
  if (about <= most) return;
  const { net, region, stats } = model;
  const sides = [region.x2 - region.x1, region.y2 - region.y1].map((side) => Math.round(side)).join(" × ");
  const holds = `${rounded(stats.length, 0)} mm of track on ${sides} mm of board`;
  throw tooLarge(net, holds, { least: about, most, wayOut: WAY_OUT, how: "about" });
}
