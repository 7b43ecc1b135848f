import { boardView } from "@gavrovesk/hub/design/swap";
import { expect, it } from "vitest";
import { boardOf } from "../../../kicad/test/copper.js";

it("names a place to route to once, however many tracks ended there", () => {
  const board = boardOf();
  const at: [number, number] = [1, 2];
  const unconnected = ["1", "2"].map((uuid) => ({ kind: "segment" as const, uuid, at, layer: "F.Cu", net: "A" }));
  const edit = { text: board.text, summary: [], expect: [], addedNets: [], unconnected, warnings: [] };
  const view = boardView({ edit, refill: false, board, notes: [], renames: new Map() }, []);
  expect(view.unconnected).toEqual(["Track end at (1.00, 2.00) on F.Cu, A"]);
});
