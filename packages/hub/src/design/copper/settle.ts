// What the promises of several copper operations come to once all of them ran: a later one may take away what an
// earlier one drew, or draw again what an earlier one took away.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type CopperItem, copperItems } from "@gavrovesk/kicad/route";
import { once } from "@gavrovesk/kicad/util";
import type { Point } from "@gavrovesk/protocol/point";
import type { CopperStep } from "./run.js";
import type { CopperExpectation } from "./types.js";

/** How far apart, in mm, two places are the same to KiCad's exports, and how far apart they may be: those round. */
const SAME = 0.0005;
const ALIKE = 0.005;

/** What KiCad must read of the board that the last operation left. Give the steps in the order in which they ran. */
export function settleCopper(steps: readonly CopperStep[], board: BoardFile): CopperExpectation[] {
  const lying = (expected: CopperExpectation) =>
    (itemsByNet(board).get(expected.net) ?? []).filter((item) => liesAt(item, expected)).length;

  // Copper drawn by a step stands unless a later one changed its net.
  const drawn = steps.flatMap(({ expect }, i) =>
    expect.filter(
      (one) => one.kind !== "gone" && (!steps.slice(i + 1).some(({ nets }) => nets.has(one.net)) || lying(one) > 0),
    ),
  );
  const drawnOn = new Map<string, CopperExpectation[]>();
  for (const one of drawn) drawnOn.set(one.net, [...(drawnOn.get(one.net) ?? []), one]);
  const standing = new Set(drawn);
  return steps.flatMap(({ expect }) =>
    expect.flatMap((one): CopperExpectation | [] => {
      if (one.kind !== "gone") return standing.has(one) ? one : [];
      if (drawnOn.get(one.net)?.some((other) => replaces(other, one))) return [];
      return { ...one, left: lying(one) };
    }),
  );
}

const itemsByNet = once((board: BoardFile) => {
  const byNet = new Map<string, CopperItem[]>();
  for (const item of copperItems(board)) {
    const net = item.net ?? "";
    const known = byNet.get(net);
    if (known) known.push(item);
    else byNet.set(net, [item]);
  }
  return byNet;
});

const sizeOf = (drawn: Exclude<CopperExpectation, { kind: "gone" }>): number =>
  drawn.kind === "via" ? drawn.size : drawn.width;

type Ends = readonly [from: Point, to: Point];

const isAt = (a: Point, b: Point, within = SAME) => Math.hypot(a[0] - b[0], a[1] - b[1]) <= within;
const sameEnds = ([a, b]: Ends, [c, d]: Ends, within: number) =>
  (isAt(a, c, within) && isAt(b, d, within)) || (isAt(a, d, within) && isAt(b, c, within));

function liesAt({ kind, layers, points, width }: CopperItem, expected: CopperExpectation): boolean {
  const isVia = expected.kind === "via" || (expected.kind === "gone" && expected.what === "via");
  if (isVia !== (kind === "via")) return false;
  // A wider track may lie where the cleanup has taken a narrow one off.
  if (expected.kind !== "gone" && Math.abs(width - sizeOf(expected)) > SAME) return false;
  if (expected.kind === "via") return isAt(points[0]!, expected.at);
  const within = expected.kind === "gone" ? ALIKE : SAME;
  if (isVia) return isAt(points[0]!, expected.from, within);
  const { layer, from, to } = expected;
  const ends = [points[0]!, points[points.length - 1]!] as const;
  return (layer === undefined || layer === layers[0]) && sameEnds(ends, [from, to], within);
}

function replaces(drawn: CopperExpectation, gone: CopperExpectation & { kind: "gone" }): boolean {
  if (drawn.kind === "via") return gone.what === "via" && isAt(drawn.at, gone.from, ALIKE);
  if (drawn.kind !== "segment" || gone.what !== "segment") return false;
  return (gone.layer ?? drawn.layer) === drawn.layer && sameEnds([drawn.from, drawn.to], [gone.from, gone.to], ALIKE);
}
