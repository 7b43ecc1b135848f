/*
 * Exercises the advice to move a part aside when it blocks a route. The cases route net A across a
 * small walled board, hand the router's failure to givingFor, and check which parts are to move
 * and which nets are to be routed again. Routing and copper removal go in as tools that share one
 * set of settings.
 */
import { copperOps } from "@gavrovesk/hub/design/copper";
import { givingFor, givingNote } from "@gavrovesk/hub/design/pcbedit/giving";
import { copperSettings } from "@gavrovesk/hub/design/pcbedit/settings";
import { emptyLayout, type LayoutRecord } from "@gavrovesk/hub/layout/model";
import { namedStep, stepSpec } from "@gavrovesk/hub/layout/routestep";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { routeStep } from "@gavrovesk/kicad/steproute";
import { unique } from "@gavrovesk/protocol/lists";
import { expect, test } from "vitest";
import { boardOf, part, track } from "../../../kicad/test/copper.js";

const settings = copperSettings(emptyLayout(), null);
/**
 * The board handed in is spread last, so the result carries it even if routeStep returns one of
 * its own.
 */
const drawn = (board: BoardFile, nets: readonly string[]) => {
  const { spec, rules } = stepSpec(namedStep(nets, ["F.Cu"], null), emptyLayout(), settings, board);
  return { ...routeStep(board, spec, rules), rejoined: [], drawn: [], board };
};
const tools = {
  route: async (board: BoardFile, nets: readonly string[]) => drawn(board, nets),
  // Copper comes as a flat list, but a remove_copper operation names one net, so items are grouped
  // first: two tracks of B and one of A make two operations. No net here may be null.
  without: (board: BoardFile, copper: readonly { net: string | null; uuid: string }[]) =>
    copperOps(
      board,
      unique(copper.map(({ net }) => net!)).map((net) => ({
        ...{ op: "remove_copper", net },
        uuids: copper.flatMap((item) => (item.net === net ? item.uuid : [])),
      })),
      settings,
    ).board,
};

/** A wall with a gap, and what stands there. */
const walled = (...items: string[]) =>
  boardOf(
    '(gr_rect (start -5 -10) (end 25 10) (layer "Edge.Cuts"))',
    ...["0 0", "10 0"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"])),
    ...["5 -10>5 -1", "5 1>5 10"].map((ends) => track("WALL", ...(ends.split(">") as [string, string]))),
    ...items,
  );
/**
 * R9 is tied to the part in the gap by a track of B, so moving that part breaks B while it frees
 * the way for A.
 */
const parts = (inGap: string) =>
  walled(part(inGap, "5 0", ["B", "0 0"]), part("R9", "7 5", ["B", "0 0"]), track("B", "5 0", "7 5"));

test("an agent is told how far a part has to give way, once the router has found ways with it there", async () => {
  const { signal } = new AbortController();
  const plan = { anchors: [], edges: [] };
  const given = async (ref: string, more: Partial<LayoutRecord> = {}, until = Number.POSITIVE_INFINITY) => {
    const result = drawn(parts(ref), ["A"]);
    expect(result.failed).toMatchObject([{ net: "A", without: [ref] }]);
    return givingFor({ result }, settings, { ...plan, ...more }, tools, signal, { until });
  };
  const { giving } = await given("C1");
  expect(giving).toMatchObject({ nets: ["A", "B"], left: [], open: 0, moves: [{ ref: "C1" }] });
  const [x, y] = giving!.moves[0]!.by;
  expect(Math.hypot(x, y)).toBeLessThan(3);
  // A fixed shift replaces the one found, so the wording does not hang on where the search ends.
  // Positive y reads as down.
  expect(givingNote({ ...giving!, moves: [{ ref: "C1", by: [-1.25, 0.5] }] }, { layers: ["F.Cu"] })).toBe(
    'Parts stand in the way: with C1 1.25 mm to the left and 0.5 mm down the router has found ways for what is left. To have it so, in one call: move {ref: "C1", by: [-1.25,0.5], tracks: "remove"}, route_step {nets: ["A","B"], layers: ["F.Cu"]}.',
  );
  const result = drawn(parts("C1"), ["A"]);
  // R9 is added to the blockers by hand. It stands at 7, 5, off the gap, so the answer has to drop
  // it again.
  const failed = result.failed.map((each) => ({ ...each, without: ["C1", "R9"] }));
  const { giving: one } = await givingFor({ result: { ...result, failed } }, settings, plan, tools, signal, {});
  expect(
    one!.moves.map(({ ref }) => ref),
    "without what may stay where it stands",
  ).toEqual(["C1"]);
  // What joins others over its pad stays, and the part has to be led there again.
  const joining = drawn(
    walled(
      part("C1", "5 0", ["C", "0 0"], ["B", "-3 5"]),
      ...["-2 5", "2 9"].map((at, i) => part(`R${i + 1}`, at, ["B", "0 0"])),
      ...[track("B", "-2 5", "2 5"), track("B", "2 5", "2 9")],
    ),
    ["A"],
  );
  // C1's pad of B lies at 5 - 3 = 2, 5, just where both tracks of B meet.
  const { giving: through } = await givingFor({ result: joining }, settings, plan, tools, signal, {});
  expect(through).toMatchObject({ nets: ["A", "B"], open: 0 });
  const anchored = [{ ref: "C1", position: { at: [5, 0] } }] as unknown as LayoutRecord["anchors"];
  const fixed = [{ id: "C1", edge: null, fixed: { at: [5, 0] } }] as unknown as LayoutRecord["edges"];
  // Either an anchor or a fixed edge entry holds C1 in place, and then no move is offered.
  for (const more of [{ anchors: anchored }, { edges: fixed }]) expect(await given("C1", more)).toEqual({ inVain: [] });
  // A deadline that has already passed gives the same empty answer, not an error.
  expect(await given("C1", {}, Date.now() - 1)).toEqual({ inVain: [] });
});
