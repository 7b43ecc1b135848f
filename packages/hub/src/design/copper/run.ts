// The board as the operations of one call leave it: each change is written into the board's text at once,
// and the text is read again. What the board's copper stands for goes along, so that only a change other
// than new copper reads it anew.

import { randomUUID } from "node:crypto";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { type BoardItemOp, editItems } from "@gavrovesk/kicad/pcbops";
import {
  type BuiltTrack,
  type ClearanceHit,
  type ClearanceRules,
  type CopperItem,
  clearanceHits,
  copperItems,
  type NewCopper,
  Obstacles,
  obstacles,
  teardropsOn,
  toldAt,
  trackObstacles,
  viaObstacles,
} from "@gavrovesk/kicad/route";
import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import { round3 } from "@gavrovesk/protocol/rounding";
import { plural } from "@gavrovesk/protocol/text";
import { routedUuids } from "./routed.js";
import type { CopperExpectation, CopperPlan, CopperSettings } from "./types.js";

export interface CopperRun extends Omit<CopperPlan, "text" | "expect"> {
  settings: CopperSettings;
  rules: ClearanceRules;
  options: { uuid?: () => string; project?: string; antennas?: readonly string[] };
  /** What each operation promises. */
  steps: CopperStep[];
}

/** One operation's promises, and the nets that it changed. */
export interface CopperStep {
  expect: CopperExpectation[];
  nets: Set<string>;
}

/** How far copper keeps from other copper and from the board's edge. */
export const rulesOf = (settings: CopperSettings): ClearanceRules => ({
  clearance: (net) => (net === null ? 0 : settings.geometry(net).clearance),
  coupled: (net) => settings.geometry(net).coupled,
  edge: settings.edge,
  hole: settings.hole,
  holeToHole: settings.holeToHole,
});

/** Makes changes of the board's items. */
export function apply(run: CopperRun, ops: readonly BoardItemOp[], uuids?: string[]): void {
  run.board = editItems(run.board, ops, { ...run.options, ...(uuids && { uuid: () => uuids.shift()! }) }).board;
}

export function promise(run: CopperRun, net: string, ...expect: CopperExpectation[]): void {
  const step = run.steps[run.steps.length - 1]!;
  step.expect.push(...expect);
  step.nets.add(net);
  run.nets.add(net);
}

// What stands on the board

const grown = new WeakMap<BoardFile, Obstacles>();

export const standingOn = (board: BoardFile): Obstacles => grown.get(board) ?? obstacles(board);

/** Makes changes that only add this copper of a net: the board's obstacles are those before and the new ones. */
function applyNew(
  run: CopperRun,
  ops: readonly BoardItemOp[],
  net: string,
  { segments, vias }: NewTrack,
  uuids?: string[],
): void {
  const before = run.board;
  apply(run, ops, uuids);
  const all = grown.get(before) ?? new Obstacles(obstacles(before));
  const added = [
    ...segments.flatMap(({ layer, from, to, width }) => trackObstacles(net, layer, [from, to], width, "track")),
    ...vias.flatMap(({ at, size, drill }) => viaObstacles(net, at, size, drill, "via")),
  ];
  for (const { obstacle, layers } of added) all.add(obstacle, layers);
  grown.delete(before);
  grown.set(run.board, all);
}

// New copper

export type NewTrack = Pick<BuiltTrack, "segments" | "vias" | "length">;

/**
 * Draws tracks and vias of a net, unless they come too close to other copper. `word` names the operation, `isRouted`
 * tells whether the router found them.
 */
export function write(run: CopperRun, net: string, built: NewTrack, word: string, isRouted = false): void {
  const { segments, vias, length } = built;
  const taken = isRouted ? uuidsOn(run.board) : null;
  refuseClose(run, [
    ...segments.map((segment) => ({ kind: "segment" as const, net, ...segment })),
    ...vias.map((via) => ({ kind: "via" as const, net, ...via })),
  ]);
  applyNew(
    run,
    [
      ...(segments.length > 0 ? [{ op: "track" as const, net, segments }] : []),
      ...vias.map((via) => ({ op: "via" as const, net, ...via })),
    ],
    net,
    built,
    taken ? freshUuids(taken, built) : undefined,
  );
  if (taken) named.set(run.board, taken);
  promise(
    run,
    net,
    ...segments.map(({ layer, from, to, width }) => ({ kind: "segment" as const, net, layer, from, to, width })),
    ...vias.map(({ at, size, drill }) => ({ kind: "via" as const, net, at, size, drill })),
  );
  const layers = new Set(segments.map(({ layer }) => layer));
  for (const layer of layers) run.layers.add(layer);
  run.segments += segments.length;
  run.vias += vias.length;
  run.length.set(net, round3((run.length.get(net) ?? 0) + length));
  const width = segments.length > 0 ? Math.max(...segments.map(({ width }) => width)) : "—";
  const where = layers.size > 0 ? ` on ${[...layers].join(", ")}` : "";
  run.summary.push(
    segments.length === 0 && vias.length === 1
      ? `via ${net} at ${vias[0]!.at.map(round3).join(", ")}`
      : `${word} ${net}${where}: ${plural(segments.length, "segment")}, ${round3(length)} mm, W ${width}, ${plural(vias.length, "via")}`,
  );
}

const named = new WeakMap<BoardFile, Set<string>>();

/** Of the copper on a board, which the next board of a run takes over. */
export function uuidsOn(board: BoardFile): Set<string> {
  const known = named.get(board);
  named.delete(board);
  return known ?? new Set(copperItems(board).map(({ uuid }) => uuid));
}

/** Of the router's copper, each new among those that are taken, and taken then. */
export function freshUuids(taken: Set<string>, { segments, vias }: Pick<NewTrack, "segments" | "vias">): string[] {
  const made = [
    ...segments.map(({ layer, from, to, width }) =>
      routedUuids({ kind: "segment", layer, points: [from, to], width, drill: 0 }),
    ),
    ...vias.map(({ at, size, drill }) => routedUuids({ kind: "via", layer: "", points: [at], width: size, drill })),
  ];
  return made.map((names) => {
    const uuid = names.find((name) => !taken.has(name)) ?? randomUUID();
    taken.add(uuid);
    return uuid;
  });
}

/** Adds vias whose places were chosen clear of everything. */
export function writeVias(run: CopperRun, net: string, vias: NewTrack["vias"]): void {
  if (vias.length > 0)
    applyNew(
      run,
      vias.map((via) => ({ op: "via", net, ...via })),
      net,
      { segments: [], vias, length: 0 },
    );
  promise(run, net, ...vias.map(({ at, size, drill }) => ({ kind: "via" as const, net, at, size, drill })));
}

export function refuseClose({ board, rules }: CopperRun, copper: readonly NewCopper[]): void {
  const hits = clearanceHits(standingOn(board), copper, rules);
  if (hits.length === 0) return;
  // A mistyped net is too close to everything, its own copper included.
  const nets = new Set(board.netNames());
  for (const { net } of copper) if (!nets.has(net)) throw new EditError(`${board.file} has no net ${net}.`);
  refuseHits(hits);
}

const SHOWN_HITS = 5;

export function refuseHits(found: readonly ClearanceHit[]): never {
  // A rounded corner is many short pieces of one edge.
  const byPlace = groupBy(found, (hit) => (hit.kind === "edge" ? hit.item : hit));
  const hits = [...byPlace.values()].map((alike) => greatest(alike, ({ gap }) => -gap)!);
  const lines = hits.slice(0, SHOWN_HITS).map(({ item, obstacle, net, at, gap, need }) => {
    const needs = need === 0 ? "" : `; it needs ${need} mm`;
    return `${item}: ${gap} mm from ${toldAt(obstacle, net, at)}${needs}`;
  });
  if (hits.length > SHOWN_HITS) lines.push(`and ${hits.length - SHOWN_HITS} more`);
  throw new EditError({ text: "the new copper comes too close to other copper.", found: lines });
}

// Copper that goes

/** Takes copper off, with the teardrops that hang on it, and answers how many items went. `head` begins the line. */
export function remove(run: CopperRun, items: readonly CopperItem[], head: string): number {
  if (items.length === 0) return 0;
  const vias = items.filter(({ kind }) => kind === "via").length;
  run.removed.vias += vias;
  run.removed.segments += items.length - vias;
  const teardrops = teardropsOn(run.board, items);
  apply(run, [{ op: "remove", uuids: [...items.map(({ uuid }) => uuid), ...teardrops] }]);
  for (const item of items) promise(run, item.net ?? "", gone(item));
  const hanging = teardrops.length > 0 ? `, with ${plural(teardrops.length, "teardrop")}` : "";
  run.summary.push(
    `${head}: ${plural(items.length - vias, "track segment")} and ${plural(vias, "via")} removed${hanging}`,
  );
  return items.length;
}

function gone({ kind, net, layers, points }: CopperItem): CopperExpectation {
  const ends = { from: points[0]!, to: points[points.length - 1]!, left: 0 };
  return kind === "via"
    ? { kind: "gone", net: net ?? "", what: "via", ...ends }
    : { kind: "gone", net: net ?? "", what: "segment", layer: layers[0]!, ...ends };
}
