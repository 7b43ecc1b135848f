/*
 * Checks that a missed reload is stored in the home folder under the board's path: a new
 * MissedReloads on the same home finds it, another path gives null, and a deletion also holds for
 * the next one.
 */
import { MissedReloads } from "@gavrovesk/hub/hub/held/missed";
import { expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

it("remembers over a restart which copy KiCad was left with, until it has reloaded the board", async () => {
  const home = scratch("home");
  const missed = { editor: "one", was: "a1", is: "", copy: "(kicad_pcb\n\t(net 0)\n)\n" };
  await new MissedReloads(home).set("/amp.kicad_pcb", missed);
  const later = new MissedReloads(home);
  expect(await later.get("/amp.kicad_pcb")).toEqual(missed);
  expect(await later.get("/other.kicad_pcb")).toBeNull();
  await later.delete("/amp.kicad_pcb");
  expect(await later.get("/amp.kicad_pcb")).toBeNull();
  expect(await new MissedReloads(home).get("/amp.kicad_pcb")).toBeNull();
});
