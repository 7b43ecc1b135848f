// The tabs of real boards in every layout, turned onto the panel by plain trigonometry.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { panelFacts } from "@gavrovesk/hub/panel/facts";
import { applyPatch, defaultSettings } from "@gavrovesk/hub/panel/settings";
import { planTabs } from "@gavrovesk/hub/panel/tabs";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { PlacedTab } from "@gavrovesk/protocol/wire/panel";
import { expect, test } from "vitest";
import { DEMOS } from "../../../../testing/kicad.js";

/**
 * Plans the tabs of a demo board in 64 layouts of three by three copies and checks two things:
 * neighbouring copies have their tabs at the same places, and no tab reaches into a blocked
 * stretch. `planTabs` gives places along the board's own edges, `shown` turns them as each copy is
 * turned, and `OUTWARDS` tells which way an edge then points, with y growing downwards.
 */
const OUTWARDS = { top: [0, -1], bottom: [0, 1], left: [-1, 0], right: [1, 0] } as const;

/** Where a turned copy has its tabs on the side that points one way, along the panel's axis. */
function shown(tabs: readonly PlacedTab[], angle: number, [dx, dy]: readonly [number, number]): number[] {
  // Rounding makes the quarter turns exact, as the cosine of 90° comes out slightly off 0 and the
  // directions are compared with `===`.
  const [cos, sin] = [Math.cos, Math.sin].map((of) => Math.round(of((angle * Math.PI) / 180))) as [number, number];
  const turn = (x: number, y: number) => [x * cos + y * sin, y * cos - x * sin] as const;
  const places = tabs.flatMap(({ edge, at }) => {
    const [ox, oy] = OUTWARDS[edge];
    // At 90° the right edge's [1, 0] becomes [0, -1], so it faces up, and its tab at 10 lands at x
    // = 10.
    const [[nx, ny], [x, y]] = [turn(ox, oy), ox === 0 ? turn(at, 0) : turn(0, at)];
    // Adding 0 turns -0 into 0, which `toEqual` tells apart.
    return nx === dx && ny === dy ? [(dx === 0 ? x : y) + 0] : [];
  });
  return places.sort((a, b) => a - b);
}

test.each(["stickhub/StickHub", "ecc83/ecc83-pp"])("neighbouring copies of %s meet at clear tabs", (name) => {
  const facts = panelFacts(new BoardFile(name, readFileSync(join(DEMOS, `${name}.kicad_pcb`), "utf8")), name);
  let met = 0;
  for (const rotation of [0, 90, 180, 270])
    for (const alternate of ["none", "rows", "cols", "both"])
      for (const type of ["top-bottom", "left-right", "frame", "none"]) {
        const patch = {
          layout: { rows: 3, cols: 3, rotation, alternate },
          rails: { type },
          tabs: { width: 2, partClearance: 0.2 },
        };
        const { placed, blocked } = planTabs(facts, applyPatch(defaultSettings(facts, fabOf()), patch));
        // "none" isn't in the table and falls back to 0. With "both", copy 1, 1 gets two half
        // turns and stands like copy 0, 0.
        const flips = (row: number, col: number) => ({ rows: row, cols: col, both: row + col })[alternate] ?? 0;
        const side = (row: number, col: number, edge: keyof typeof OUTWARDS) =>
          shown(placed, rotation + 180 * flips(row, col), OUTWARDS[edge]);
        for (const row of [0, 1])
          for (const col of [0, 1]) {
            const [below, beside] = [side(row, col, "bottom"), side(row, col, "right")];
            expect([side(row + 1, col, "top"), side(row, col + 1, "left")]).toEqual([below, beside]);
            met += below.length + beside.length;
          }
        // The 1 is half the tab's width. A tab at 10 reaches to 11.499, so a block from 11.5 is
        // clear of it and one from 11.4 is not.
        const reach = 1 + 0.5 - 0.001;
        expect(
          placed.filter(({ edge, at }) =>
            blocked.some((block) => block.edge === edge && at + reach > block.from && at - reach < block.to),
          ),
        ).toEqual([]);
      }
  // Empty lists would match as well, so some tabs must really have met.
  expect(met).toBeGreaterThan(0);
});
