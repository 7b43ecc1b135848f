// Parts of KiCad's demos, freed of their copper and put where they are said to fit; KiCad's checks judge the places.

import { copperOps, rulesOf } from "@gavrovesk/hub/design/copper";
import { newFaults } from "@gavrovesk/hub/design/pcbedit/findings";
import { itemOps } from "@gavrovesk/hub/design/pcbops";
import type { BoardSide } from "@gavrovesk/hub/layout/model";
import { fitsFor, placeNear } from "@gavrovesk/hub/layout/slots";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { editItems } from "@gavrovesk/kicad/pcbops";
import type { Point } from "@gavrovesk/protocol/point";
import { beforeAll, expect, it } from "vitest";
import { random, rounds } from "../../../../testing/kicad.js";
import { judgedDemo } from "../design/judged.js";

const [name = "pic_programmer", stem = name] = (process.env.GAVROVESK_DEMO ?? "").split("/").filter(Boolean);
let demo: Awaited<ReturnType<typeof judgedDemo>>;
beforeAll(async () => void (demo = await judgedDemo(name, stem)));

const next = random(10);
const pick = <T>(list: readonly T[]): T | undefined => list[Math.floor(next() * list.length)];

const put = async (board: BoardFile, ref: string, spot: { at: Point; rotation: number; side?: BoardSide }) => {
  const { at, rotation, side } = spot;
  const changes = await itemOps(board, [{ op: "place", ref, at, rotation, ...(side && { side }) }], async () => null);
  return editItems(board, changes).text;
};

it("finds places where KiCad has nothing against a part", async () => {
  const { start, settings, before, judge } = demo;
  let placed = 0;
  for (let round = 0; round < rounds(3); round++) {
    const part = pick(start.footprints().filter(({ pads }) => pads.length > 1))!;
    const ref = part.reference;
    const { board } = copperOps(start, [{ op: "remove_copper", near: ref }], settings);
    const side = round % 2 ? "back" : "front";
    const options = { rules: rulesOf(settings), skip: new Set<string>(), planeNets: new Set<string>(), side } as const;
    const [spot] = fitsFor(board, ref, { ...options, max: 1 });
    if (!spot) continue;
    placed++;
    const after = await judge(await put(board, ref, spot));
    expect(newFaults(before, after), `${ref} ${JSON.stringify(spot)}`).toEqual([]);
  }
  expect(placed).toBeGreaterThan(0);
});

it("finds slots beside pins that keep parts apart", async () => {
  const { start, settings, before, judge } = demo;
  const ics = start.footprints().filter(({ reference }) => /^U\d/.test(reference));
  for (let round = 0; round < rounds(2); round++) {
    const part = pick(start.footprints().filter(({ reference }) => /^[CR]\d/.test(reference)))!;
    const ref = part.reference;
    const served = ics.flatMap((ic) =>
      ic.pads
        .filter(({ net }) => part.pads.some((pad) => pad.net === net))
        .map(({ number }) => `${ic.reference}.${number}`),
    );
    const anchor = pick(served);
    if (anchor === undefined) continue;
    const { board } = copperOps(start, [{ op: "remove_copper", near: ref }], settings);
    let spot: ReturnType<typeof placeNear>;
    try {
      spot = placeNear(board, ref, anchor);
    } catch (error) {
      expect((error as Error).message).toMatch(/^No legal slot/);
      continue;
    }
    const overlaps = newFaults(before, await judge(await put(board, ref, spot))).filter(
      ({ type }) => type === "courtyards_overlap",
    );
    expect(overlaps, `${ref} by ${anchor}`).toEqual([]);
  }
});
