/*
 * Routes one net on small boards written as KiCad text and checks whether the router finds a way
 * and where that way runs. Each case passes a named step, an empty layout, the shared settings and
 * the board to stepSpec, then hands the resulting spec and rules, with the same board, to
 * routeStep. The first two tests read only whether anything failed, while the last one reads the
 * points of the drawn path.
 */
import type { CopperSettings } from "@gavrovesk/hub/design/copper";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { namedStep, stepSpec } from "@gavrovesk/hub/layout/routestep";
import { routeStep } from "@gavrovesk/kicad/steproute";
import { expect, test } from "vitest";
import { boardOf, part, track } from "../../../kicad/test/copper.js";

const sizes = { width: 0.2, clearance: 0.2, via: { size: 0.6, drill: 0.3 } };
const settings: CopperSettings = {
  geometry: () => ({ kind: null, row: null, pair: null, controlled: false, ...sizes }),
  ...{ edge: 0, hole: 0.25, holeToHole: 0.25, minWidth: 0.1 },
};

/** Whether A finds its way from left to right, past the end of a wall and what else is there. */
function isDrawn(end: number, ...more: string[]): boolean {
  const board = boardOf(
    '(gr_rect (start 0 0) (end 20 10) (layer "Edge.Cuts"))',
    ...["2 5", "18 5"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"])),
    track("B", `10 ${end}`, "10 9.9"),
    ...more,
  );
  const { spec, rules } = stepSpec(namedStep(["A"], ["F.Cu"], null), emptyLayout(), settings, board);
  return routeStep(board, spec, rules).failed.length === 0;
}

test("no way leads where the edge is milled, whatever the project's rule", () => {
  // The wall is 0.2 mm wide, so an end at 0.55 has copper from 0.45 on. Less 0.2 mm of clearance,
  // a 0.2 mm track would lie 0.05 mm from the edge, which edge: 0 in the settings permits, yet it
  // must not be drawn. An end at 0.9 leaves 0.4 mm.
  expect([0.55, 0.9].map((end) => isDrawn(end))).toEqual([false, true]);
});

test("no way leads through an opening in the solder mask where another net's copper lies bare", () => {
  const opening = '(gr_rect (start 8 0) (end 12 3.8) (stroke (width 0)) (fill yes) (layer "F.Mask"))';
  const contact = (net: string) => part("J1", "9 3", [net, "0 0", 0.5]);
  expect([[opening], [contact("GND")], [opening, contact("A")]].map((more) => isDrawn(4, ...more))).toEqual([
    ...[true, true, true],
  ]);
  // The wall now ends at y 4, so A has to pass above it and across the opening, which reaches from
  // y 0 to 3.8. The 0.5 mm pad at 9, 3 blocks that way only when it is bare and on another net.
  expect(isDrawn(4, opening, contact("GND"))).toBe(false);
});

test("an antenna's own line leaves its free room by the shortest way, and has ground on both sides beside it", () => {
  const bars = "(tracks allowed) (vias not_allowed) (copperpour not_allowed)";
  const room = `(zone (net "") (layers "*.Cu") (keepout ${bars}) (polygon (pts (xy 1 1) (xy 21 1) (xy 21 9) (xy 1 9))))`;
  const board = boardOf(
    '(gr_rect (start 0 0) (end 40 30) (layer "Edge.Cuts"))',
    ...[part("AE1", "5 8", ["RF", "0 0"], ["", "0 -4"]), part("U1", "30 4", ["RF", "0 0"]), room],
  );
  const { spec, rules } = stepSpec(namedStep(["RF"], ["F.Cu"], null), emptyLayout(), settings, board);
  const [way] = routeStep(board, spec, rules).routed;
  const points = way!.path.flatMap((leg) => ("via" in leg ? [] : leg.points));
  // Middles tell where a segment runs even when both its ends lie outside the room. Element i of
  // the slice is point i + 1, so points[i] is the one before it.
  const middles = points.slice(1).map(([x, y], i) => [(points[i]![0] + x) / 2, (points[i]![1] + y) / 2] as const);
  // Along its side it keeps a millimetre off.
  expect(middles.filter(([x, y]) => x > 6 && x < 21 && y < 10)).toEqual([]);
  // The pad at y 8 is 1 mm from the room's lower side at y 9. With a millimetre kept off, the
  // track runs at y 10 or a little more, so 11 rules out a detour.
  expect(Math.max(...points.map(([, y]) => y))).toBeLessThan(11);
});
