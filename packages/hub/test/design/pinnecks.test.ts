/*
 * Checks pinNecks on a small board where a long pin faces a pour of its own net and its connection
 * has failed: one straight track is to bridge the gap, and none when a foreign pad lies in it.
 */
import { type CopperSettings, copperOps, type NetGeometry } from "@gavrovesk/hub/design/copper";
import { pinNecks } from "@gavrovesk/hub/design/pcbedit/pinnecks";
import type { CopperOp, PcbOp } from "@gavrovesk/hub/design/pcbops";
import type { ClassRow } from "@gavrovesk/hub/layout/model";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { expect, it } from "vitest";
import { boardOf, filled, part } from "../../../kicad/test/copper.js";

it("joins a power chip's pin to the pour before it where the router's necks are too short, and nothing lies between", () => {
  const motor = { kind: "high-current", width: 3.5, row: { current: 8 } as ClassRow } as const;
  const settings: CopperSettings = {
    // The spread of motor comes last, so for MOT its width of 3.5 replaces the 0.2; for other
    // nets, spreading false adds nothing.
    geometry: (net): NetGeometry => ({
      ...{ kind: null, row: null, width: 0.2, clearance: 0.2, via: { size: 0.6, drill: 0.3 }, pair: null },
      ...{ controlled: false, ...(net === "MOT" && motor) },
    }),
    ...{ edge: 0.3, hole: 0.25, holeToHole: 0.25, minWidth: 0.1 },
  };
  // The pad becomes 4.6 long and so ends at x = 2.3, while the pour starts at 3.7.
  const pin = part("U1", "0 0", ["MOT", "0 0", 0.8]).replace("(size 0.8 0.8)", "(size 4.6 0.8)");
  const load = [part("J1", "9 0", ["MOT", "0 0", 3]), filled("MOT", "F.Cu", "mot", 3.7, -5, 13, 5)];
  const failed = [{ net: "MOT", from: "U1.1", to: "the MOT plane", why: "no path", obstacles: [] }];
  const draw = (start: BoardFile, ops: readonly PcbOp[]) => copperOps(start, ops as CopperOp[], settings).board;
  const found = (...more: string[]) => pinNecks(boardOf(pin, ...load, ...more), failed, settings, draw);
  const [neck, ...others] = found();
  expect(others).toEqual([]);
  // The neck is as wide as the pad's short side and ends at 3.8, which is 0.1 inside the pour.
  // R1's pad, from 2.75 to 3.25, would lie across it.
  expect(neck).toMatchObject({ from: "U1.1", to: "zone", width: 0.8, path: [{ points: [[0, 0], [3.8, 0]] }] }); // biome-ignore format: a line
  expect(found(part("R1", "3 0", ["B", "0 0", 0.5]))).toEqual([]);
});
