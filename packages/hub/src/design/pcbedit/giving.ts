// Finds out how far small parts have to move for the connections that these leave no way, and has the router try it
// before an answer says so. No step moves a part by itself.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type CopperItem, copperItems, copperServing, Obstacles } from "@gavrovesk/kicad/route";
import { isOver, type RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { allOf } from "@gavrovesk/protocol/text";
import { plannedPins } from "../../layout/checks/floor.js";
import type { LayoutRecord } from "../../layout/model.js";
import { type Spot, withPart } from "../../layout/place/trial.js";
import { FEW_PADS, placesNear } from "../../layout/place/walled.js";
import { tracksOn } from "../../layout/slots.js";
import type { CopperSettings } from "../copper/types.js";
import type { Best } from "./makeroom.js";
import { MOST_NAMED, partsOf } from "./others.js";
import type { WholeStep } from "./whole.js";

/** Parts that move, and what is drawn then. */
export interface Giving {
  moves: readonly { ref: string; by: Point }[];
  nets: readonly string[];
  /** The nets that still lack ways, and how many. */
  left: readonly string[];
  open: number;
}

export interface GivingTools {
  /** The board without some copper. */
  without(board: BoardFile, copper: readonly CopperItem[]): BoardFile;
  /** Draws some nets on a board. */
  route(board: BoardFile, nets: readonly string[], limit: Partial<RouteStepSpec>): Promise<WholeStep>;
}

interface Found {
  giving?: Giving;
  inVain: readonly string[];
}

/** How far a part gives way, in mm, and how far apart the places are that are tried. */
const REACH = 3;
const APART = 0.5;
/** How often the router tries it, each time with parts farther off. */
const MOST_TRIES = 4;
/** The most parts that make room for one connection. */
const MOST_PARTS = 3;

/**
 * Tries what is left with those parts elsewhere that bar its ways. `inVain` are those for
 * which no place near theirs helps.
 */
export async function givingFor(
  { result }: Pick<Best, "result">,
  settings: CopperSettings,
  layout: Pick<LayoutRecord, "anchors" | "edges">,
  tools: GivingTools,
  signal: AbortSignal,
  limit: Pick<RouteStepSpec, "until">,
): Promise<Found> {
  try {
    return await elsewhere(result, settings, layout, tools, limit);
  } catch (error) {
    // What was drawn stands without the advice.
    if (signal.aborted) throw error;
    console.error("Looking for ways with parts elsewhere failed:", error);
    return { inVain: [] };
  }
}

async function elsewhere(
  { board, failed }: WholeStep,
  settings: CopperSettings,
  { anchors, edges }: Pick<LayoutRecord, "anchors" | "edges">,
  tools: GivingTools,
  { until = Number.POSITIVE_INFINITY }: Pick<RouteStepSpec, "until">,
): Promise<Found> {
  const planned = [...anchors.flatMap(({ ref, position }) => (position ? ref : [])), ...plannedPins({ edges })];
  const mayMove = (ref: string) => {
    const part = board.footprint(ref);
    return part !== undefined && !part.locked && part.pads.length <= FEW_PADS && !planned.includes(ref);
  };
  const barred = failed.filter(
    ({ without = [], past }) => past && without.length <= MOST_PARTS && without.every(mayMove),
  );
  const refs = unique(barred.flatMap(({ without = [] }) => without));
  if (refs.length === 0 || isOver({ until })) return { inVain: [] };
  const ofParts = (throughPads: boolean) => {
    const uuids = copperServing(board, new Set(refs), throughPads);
    return copperItems(board).filter(({ uuid }) => uuids.has(uuid));
  };
  const serving = ofParts(true);
  // A track that joins others over a part's pad stays there, but the part has to be led to it again.
  const nets = unique([...failed.map(({ net }) => net), ...ofParts(false).flatMap(({ net }) => net ?? [])]);
  if (nets.length > MOST_NAMED) return { inVain: [] };
  const bare = serving.length > 0 ? tools.without(board, serving) : board;
  const tracks = new Obstacles(tracksOn(bare));
  for (const { past = [] } of barred) for (const { obstacle, layers } of past) tracks.add(obstacle, layers);

  let best: Giving | undefined;
  let now = new Map<string, Spot>();
  let going = refs;
  for (let tries = 0; tries < MOST_TRIES && going.length > 0 && !isOver({ until }); tries++) {
    const next = new Map(now);
    let moved = bare;
    for (const ref of refs) {
      const spot = going.includes(ref) ? spotFrom(moved, ref, tracks, settings, now.get(ref)) : now.get(ref);
      if (!spot) continue;
      next.set(ref, spot);
      moved = withPart(moved, ref, spot);
    }
    if (going.every((ref) => next.get(ref) === now.get(ref))) break;
    now = next;
    const { failed: open, isGivenUp } = await tools.route(moved, nets, { lostAt: failed.length + refs.length, until });
    if (isOver({ until })) break;
    const moves = movesOn(board, now);
    if (!isGivenUp && moves.length > 0 && open.length < (best?.open ?? failed.length))
      best = { moves, nets, left: unique(open.map(({ net }) => net)), open: open.length };
    const isLeft = (ref: string) => (each: WholeStep["failed"][number]) => {
      const ends = partsOf(each);
      const isSame = (link: typeof each) =>
        link.net === each.net && link.without!.includes(ref) && partsOf(link).some((end) => ends.includes(end));
      return ends.includes(ref) || barred.some(isSame);
    };
    going = refs.filter((ref) => open.some(isLeft(ref)));
  }
  if (best) return { giving: best, inVain: [] };
  return { inVain: isOver({ until }) ? [] : refs };
}

/** The next place for a part, turned as it is, that is farther off than the last one and leaves some tracks free. */
function spotFrom(board: BoardFile, ref: string, tracks: Obstacles, settings: CopperSettings, last?: Spot) {
  const { at } = board.footprint(ref)!;
  const least = last ? distance(last.at, at) + APART : 0;
  for (const [spot] of placesNear(board, ref, settings, REACH)(tracks, [0]))
    if (spot && distance(spot.at, at) >= least) return spot;
  return last;
}

/** Where others have moved, a part may do where it stands. */
const movesOn = (board: BoardFile, spots: ReadonlyMap<string, Spot>): Giving["moves"] =>
  [...spots].flatMap(([ref, { at }]) => {
    const from = board.footprint(ref)!.at;
    const by: Point = [round3(at[0] - from[0]), round3(at[1] - from[1])];
    return by.some((mm) => mm !== 0) ? { ref, by } : [];
  });

/** Which parts have to give way, how far, and how an agent has it so. */
export function givingNote({ moves, nets, left }: Giving, { layers }: Pick<RouteStepSpec, "layers">): string {
  const parts = moves.map(({ ref, by }) => `${ref} ${wayText(by)}`);
  const ops = moves.map(({ ref, by }) => `move {ref: "${ref}", by: ${JSON.stringify(by)}, tracks: "remove"}, `);
  const but = left.length > 0 ? `, but for ${left.join(", ")}` : "";
  return `Parts stand in the way: with ${allOf(parts)} the router has found ways for what is left${but}. To have it so, in one call: ${ops.join("")}route_step {nets: ${JSON.stringify(nets)}, layers: ${JSON.stringify(layers)}}.`;
}

/** On the board y runs down. */
function wayText([x, y]: Point): string {
  const along = x === 0 ? [] : [`${Math.abs(x)} mm to the ${x > 0 ? "right" : "left"}`];
  const across = y === 0 ? [] : [`${Math.abs(y)} mm ${y > 0 ? "down" : "up"}`];
  return [...along, ...across].join(" and ");
}
