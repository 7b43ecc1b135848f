/*
 * Runs relieved with callbacks that imitate KiCad: one proposes a piece of track for each starved
 * pad, one draws the routes, and one tells which pads still starve.
 */
import { relieved } from "@gavrovesk/hub/design/pcbedit/relief";
import type { RoutedConnection, StarvedPad } from "@gavrovesk/kicad/steproute";
import { expect, test } from "vitest";
import { boardOf, part } from "../../../kicad/test/copper.js";

test("a pad whose piece of track KiCad doesn't count gets another, and keeps none where neither helps", async () => {
  const board = boardOf(...["0 0", "0 5"].map((at, i) => part(`C${i + 1}`, at, ["GND", "0 0"])));
  const pads = [0, 5].map((y): StarvedPad => ({ net: "GND", at: [0, y], layer: "F.Cu" }));
  const pieceFrom = ({ at: [x, y], layer }: StarvedPad, length: number): RoutedConnection => ({
    ...{ net: "GND", from: y === 0 ? "C1.1" : "C2.1", to: "", length, vias: 0 },
    path: [{ layer, points: [[x, y], [x + length, y]] }], // biome-ignore format: a line's ends
  });
  /** KiCad counts the second piece of C1's pad, and none of C2's. */
  const helped = async (pads: readonly StarvedPad[]) => {
    // Holds what the last draw was given. The check counts pieces in it, so a later draw has to
    // bring the earlier pieces along.
    let drawn: readonly RoutedConnection[] = [];
    const { added, pads: left } = await relieved(
      board,
      { pads: [...pads], unknown: null },
      (_, pads) => pads.map((pad) => pieceFrom(pad, drawn.length + 1)),
      async (routes) => {
        drawn = routes;
        return board;
      },
      async () => ({
        pads: pads.filter(({ at }) => at[1] === 5 || drawn.filter(({ from }) => from === "C1.1").length < 2),
        unknown: null,
      }),
    );
    return [added.map(({ from }) => from), left];
  };
  // With one piece C1 still starves, and with two it is served, so both are kept. C2 starves
  // whatever is drawn, so its pieces are not among those added and its pad is what is left.
  expect(await helped(pads)).toEqual([["C1.1", "C1.1"], [pads[1]]]);
});
