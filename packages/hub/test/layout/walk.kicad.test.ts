import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { walkOf } from "./walkof.js";

test("gathers a design's facts once for each state of its files", async () => {
  const { root, walk } = walkOf("pic_programmer");
  const pcb = join(root, "pic_programmer.kicad_pcb");
  const [facts, same] = await Promise.all([walk.facts("P"), walk.facts("P")]);
  expect(same).toBe(facts);
  expect(facts.problems).toEqual([]);
  expect(facts.board?.footprint("U1")?.reference).toBe("U1");
  expect(facts.netlist?.parts.some(({ ref }) => ref === "U1")).toBe(true);
  expect(facts.schematic?.sheets.size).toBe(2);
  // how many there are depends on the libraries that the person has set up
  expect(facts.checks?.findings).toEqual(expect.any(Array));
  expect([facts.classSource, facts.kicadClasses?.get("GND")]).toEqual(["pcbnew", ["POWER"]]);
  expect(await (await walk.survey("P")).walkFacts()).toMatchObject({
    board: "pic_programmer.kicad_pcb",
    writable: true,
  });

  walk.forget("P");
  const again = await walk.facts("P");
  expect(again).not.toBe(facts);
  expect(again.board, "parsed once for each text").toBe(facts.board);
  expect((await walk.boardOf("P")).board).toBe(facts.board);

  const told = ({ checks }: typeof again) => checks!.findings.length;
  rmSync(join(root, "libs"), { recursive: true });
  expect(told(await walk.facts("P")), "with its own footprints missing").toBeGreaterThan(told(again));

  writeFileSync(pcb, readFileSync(pcb, "utf8").replace(/\)\s*$/, ""));
  const broken = await walk.facts("P");
  expect([broken.board, broken.major]).toEqual([null, null]);
  expect(broken.problems[0]).toMatch(/^pic_programmer\.kicad_pcb could not be read: /);
  await expect(walk.boardOf("P")).rejects.toThrow("pic_programmer.kicad_pcb could not be read: ");
  rmSync(pcb);
  await expect(walk.boardOf("P")).rejects.toThrow("No board in this project yet.");
});
