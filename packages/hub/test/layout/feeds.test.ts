/*
 * Checks that `feedsNote` speaks up when a power pin gets its net over far more track than its
 * distance from the source, and stays silent for a signal net or once a direct track exists.
 */
import { feedsNote } from "@gavrovesk/hub/layout/feeds";
import { expect, it } from "vitest";
import { boardOf, part, track } from "../../../kicad/test/copper.js";

it("tells of a chip that gets its supply by a long way round, though its regulator is near", () => {
  const pin = (type: string) => `smd rect (layers "F.Cu") (pintype "${type}")`;
  const chips = ["0 30", "10 30", "10 0"].map((at, i) => part(`U${i + 2}`, at, ["VCC", "0 0", 1, pin("power_in")]));
  // Runs 30 + 10 + 30 = 70 mm past U2 and U3 to U4, which stands 10 mm from U1.
  const round = [track("VCC", "0 0", "0 30"), track("VCC", "0 30", "10 30"), track("VCC", "10 30", "10 0")];
  const items = [part("U1", "0 0", ["VCC", "0 0", 1, pin("power_out")]), ...chips, ...round];
  const board = boardOf(...items);
  const straight = boardOf(...items, track("VCC", "0 0", "10 0"));
  const told = (board: ReturnType<typeof boardOf>, kind: "power" | "signal") =>
    feedsNote(board, ["VCC"], { geometry: () => ({ kind }) as never });
  expect(told(board, "power")).toMatch(/: U4\.1 gets VCC by 70 mm of track, though U1\.1 is 10 mm away\. /);
  expect(told(board, "signal")).toBeNull();
  expect(told(straight, "power")).toBeNull();
});
