/*
 * When a differential pair can't be routed as a pair, `singlyNotes` tells whether its two tracks
 * have ways one by one, and these tests check the wording and worth of those notes. `notesOn`
 * first lets the router fail on the pair, then hands over that failure with a `route` and a `draw`
 * callback built on the real router and copper operations. Boards are small, with U1 on the front
 * and U2 on the back. One test swaps in a `route` that rejects, to see how a failing search is
 * reported.
 */
import { copperOps } from "@gavrovesk/hub/design/copper";
import { singlyNotes } from "@gavrovesk/hub/design/pcbedit/singly";
import { routeWhole } from "@gavrovesk/hub/design/pcbedit/whole";
import { type CopperOp, type PcbOp, parsePcbOps } from "@gavrovesk/hub/design/pcbops";
import type { ClassRow } from "@gavrovesk/hub/layout/model";
import { routedOps } from "@gavrovesk/hub/layout/routestep";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { type RouteStepSpec, routeStep } from "@gavrovesk/kicad/steproute";
import { expect, it, vi } from "vitest";
import { boardOf, part, track } from "../../../kicad/test/copper.js";

const EDGE = '(gr_rect (start -5 -10) (end 25 10) (layer "Edge.Cuts"))';
const BACK = 'smd rect (layers "B.Cu")';
/**
 * Only the gap varies between tests. The pair is listed beside its two nets, so the router must
 * treat P and N as coupled.
 */
const pair = (gap: number): RouteStepSpec => ({
  ...{ nets: ["P", "N"], layers: ["F.Cu", "B.Cu"], viaBudget: null, refs: [] },
  ...{ geometry: new Map(), direction: new Map(), cost: { bend: 0.2, via: 2, against: 1.5 } },
  pairs: [{ nets: ["P", "N"], width: 0.2, gap }],
});
const via = { size: 0.6, drill: 0.3 };
const target = { mode: "diff", ohms: 90, tolerance: 0.1 };
const usb = {
  ...{ kind: "diff", width: 0.2, clearance: 0.15, via, controlled: true },
  pair: { width: 0.2, gap: 0.15 },
};
/**
 * `geometry` ignores the net it is asked for, so P and N share one width, via and target.
 */
const settings = {
  geometry: () => ({ ...usb, kind: "diff" as const, row: { target } as ClassRow }),
  ...{ edge: 0.3, hole: 0.25, holeToHole: 0.25, minWidth: 0.1 },
};
/**
 * The distances equal those in `settings`, so what the router finds is drawn under the same
 * limits.
 */
const rules = { clearance: () => 0.15, edge: 0.3, hole: 0.25, holeToHole: 0.25 };
const drawnBy = (given: typeof settings) => (board: BoardFile, ops: readonly PcbOp[]) =>
  copperOps(board, ops as CopperOp[], given, {}).board;
const draw = drawnBy(settings);

function notesOn(board: BoardFile, spec: RouteStepSpec, given = settings, draw = drawnBy(given)) {
  const route = (start: BoardFile, spec: RouteStepSpec) =>
    routeWhole(start, spec, {
      route: async (board, spec) => routeStep(board, spec, rules),
      // Drawing starts from the board this search began with, not from the outer `board`, so
      // copper already added to `start` is kept.
      draw: async (routed) => draw(start, routedOps({ routed }, "RS-1")),
      // Narrows the spec to the nets asked for and leaves layers, costs and geometry as they were.
      specOf: (nets) => ({ ...spec, nets }),
    });
  const { failed } = routeStep(board, spec, rules);
  // Precondition of every case: both nets must fail as a pair, or there would be nothing for the
  // notes to explain.
  expect(failed.map(({ net }) => net)).toEqual(["P", "N"]);
  const { signal } = new AbortController();
  return singlyNotes({ board, failed }, [], spec, rules, given, { route, draw }, signal);
}

const front = part("U1", "0 0", ["P", "0 0.5", 0.4], ["N", "0 -0.5", 0.4]);
/**
 * U2's pads lie on B.Cu only and U1's on the front, so each track needs a via on its way.
 */
const behind = boardOf(EDGE, front, part("U2", "15 0", ["P", "0 0.5", 0.4, BACK], ["N", "0 -0.5", 0.4, BACK]));

it("names the single tracks of a pair whose parts lie on both sides, as operations that join it", async () => {
  const notes = await notesOn(behind, pair(0.15));
  expect(notes).toEqual([
    expect.stringMatching(/uncoupled, and so without their 90 Ω: [PN] U1\.\d → U2\.\d [\d.]+ mm, 1 via;/),
  ]);
  // The operations are cut out of the note's text, parsed and drawn, which proves that what a
  // reader would paste really joins both nets.
  const ops = JSON.parse(/pcb_edit \{ops: (.*)\}\.$/.exec(notes[0]!)![1]!);
  expect(connectivity(draw(behind, parsePcbOps(ops)), ["P", "N"]).unrouted).toEqual([]);
  // The gap of 0.1 is below the clearance of 0.15. The pair fails here too, but no note about
  // single tracks is given.
  expect(await notesOn(behind, pair(0.1)), "too small a gap has another cure").toEqual([]);
});

it("finds them ways as wide as they are drawn by hand, past what is beside them", async () => {
  const wide = { ...usb, pair: { width: 0.5, gap: 0.15 } };
  const given = { ...settings, geometry: () => ({ ...wide, kind: "diff" as const, row: { target } as ClassRow }) };
  // The walls block x = 7 from y = -3 to 3 on both layers, so changing layer doesn't help. The
  // outline reaches from -10 to 10, which leaves room to go round.
  const walls = ["F.Cu", "B.Cu"].map((layer) => track("X", "7 -3", "7 3", { layer }));
  const board = boardOf(
    EDGE,
    front,
    part("U2", "15 0", ["P", "0 0.5", 0.4, BACK], ["N", "0 -0.5", 0.4, BACK]),
    ...walls,
  );
  const geometry = new Map(["P", "N"].map((net) => [net, { width: 0.2, via, paired: 0.5 }]));
  const notes = await notesOn(board, { ...pair(0.15), geometry }, given);
  expect(notes).toEqual([expect.stringMatching(/its tracks have ways one by one/)]);
});

it("says so where the search for single tracks fails by itself", async () => {
  const { failed } = routeStep(behind, pair(0.15), rules);
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  // The note quotes this message without its leading "Not done: " and its final full stop.
  const route = () => Promise.reject(new Error("Not done: the router ended without an answer."));
  const { signal } = new AbortController();
  const notes = singlyNotes({ board: behind, failed }, [], pair(0.15), rules, settings, { route, draw }, signal);
  // The rejection must not escape: the promise still resolves, with a note that leaves the
  // question open instead of denying that ways exist.
  expect(await notes).toEqual([
    "Whether the tracks of P/N have ways one by one is not known: the search for them failed (the router ended without an answer).",
  ]);
  log.mockRestore();
});

it("names what closes the way of a single track", async () => {
  const corners = ["14.3 2.3", "15.7 2.3", "15.7 3.7", "14.3 3.7"];
  // The modulo joins the last corner to the first (for i = 3, index 0), so the square around P's
  // pad at 15, 3 has no opening on B.Cu. N's pad at y = -0.5 lies outside it.
  const wall = corners.map((from, i) => track("X", from, corners[(i + 1) % 4]!, { layer: "B.Cu" }));
  const apart = part("U2", "15 0", ["P", "0 3", 0.4, BACK], ["N", "0 -0.5", 0.4, BACK]);
  // Exactly one note is expected, and it is about P, with the track of net X named as what is
  // near.
  expect(await notesOn(boardOf(EDGE, front, apart, ...wall), pair(0.15))).toEqual([
    expect.stringMatching(
      /^Not by itself either: P U1\.1 → U2\.1: .*\(near: track on B\.Cu .*\(X\).*\)\. Move one of its parts/,
    ),
  ]);
});
