/*
 * Checks with stubs when findings on zones call for a second look: with the same list before and
 * after, that very list comes back, while a different one leads to `place`, which rejects here to
 * show the call.
 */
import { withoutOldFills } from "@gavrovesk/hub/design/boardend";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import { expect, it } from "vitest";

it("checks a board with new fills only where these change what KiCad finds of them", async () => {
  const near = {
    source: "drc",
    type: "clearance",
    description: "",
    items: [{ description: "Zone [GND] on F.Cu", uuid: "z" }],
  };
  const found = [near] as unknown as Finding[];
  const place = () => Promise.reject(new Error("filled anew"));
  const hub = { isFilled: async () => false } as never;
  const again = (after: Finding[]) => withoutOldFills(found, place, hub, async () => [], after);
  expect(await again(found)).toBe(found);
  await expect(again([])).rejects.toThrow("filled anew");
});
