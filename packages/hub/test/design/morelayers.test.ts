import { moreLayersNote, onMoreLayers } from "@gavrovesk/hub/design/pcbedit/morelayers";
import { expect, test, vi } from "vitest";
import { boardOf } from "../../../kicad/test/copper.js";

const board = boardOf("");
const link = (net: string) => ({ net, from: "U1.1", to: "U2.1", why: "no path", obstacles: [] });
const made = { routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
const size = { kind: null, pair: null, width: 0.2, clearance: 0.2, via: { size: 0.6, drill: 0.3 } };

test("a step that was kept to one layer offers others only where what is left has ways there", async () => {
  const told = async (left: string[], had = ["F.Cu"], controlled = false) => {
    const route = vi.fn(async () => ({ ...made, failed: left.map(link) }));
    const settings = { geometry: () => ({ ...size, row: null, controlled }) };
    const result = { board, failed: ["A", "B"].map(link) };
    const { signal } = new AbortController();
    const found = await onMoreLayers(result, { layers: had }, ["F.Cu", "B.Cu"], settings, route, signal);
    return found ? moreLayersNote(found, { layers: had }, 2) : route.mock.calls.length;
  };
  const call = 'route_step {nets: ["A","B"], layers: ["F.Cu","B.Cu"], viaBudget: 2}.';
  const lead = "Tried on F.Cu alone. With B.Cu, too, the router has found ways for all that is left";
  expect([await told([]), await told(["B"]), await told(["A", "B"])]).toEqual([
    `${lead}: ${call}`,
    `${lead} but B U1.1 → U2.1: ${call}`,
    null,
  ]);
  expect([await told([], ["F.Cu", "B.Cu"]), await told([], ["F.Cu"], true)], "nothing to try").toEqual([0, 0]);
});
