// Board edits on KiCad's demos, judged by KiCad.

import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { editPcb } from "@gavrovesk/hub/design/pcbedit";
import { parsePcbOps } from "@gavrovesk/hub/design/pcbops";
import { findFootprint } from "@gavrovesk/hub/design/swap";
import type { PcbEditDone, PcbEditInput, PcbEditResult } from "@gavrovesk/hub/design/types";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { NetlistCache } from "@gavrovesk/hub/kicad/netlist";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { BoardFile } from "@gavrovesk/kicad/board";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { copyOf, scratch } from "../../../../testing/kicad.js";

const tmp = scratch("tmp");
beforeAll(() => void vi.stubEnv("TMPDIR", tmp));
afterAll(() => {
  vi.unstubAllEnvs();
  expect(readdirSync(tmp).filter((name) => /^gavrovesk-(?!kicad-config)|^gvz-/.test(name))).toEqual([]);
});

const configHome = scratch("config");
const netlists = new NetlistCache("kicad-cli");

async function open(demo: string) {
  const root = copyOf(demo);
  const design = (await discoverDesigns(root))[0]!;
  const edit = async (ops: object[], more: Partial<PcbEditInput> = {}): Promise<PcbEditResult> =>
    editPcb({
      root,
      design,
      cli: "kicad-cli",
      layout: emptyLayout(),
      ops: parsePcbOps(ops),
      apply: true,
      netlist: design.sch === null ? null : await netlists.get(root, design.sch),
      before: null,
      configHome,
      footprint: (id) => findFootprint(id, null, dirname(join(root, design.pro)), "kicad-cli"),
      ...more,
    });
  const read = (file: string) => readFileSync(join(root, file), "utf8");
  const board = () => new BoardFile(design.pcb!, read(design.pcb!));
  return { root, design, edit, read, board };
}

const done = (result: PcbEditResult): PcbEditDone => {
  if (!result.ok) throw new Error(result.error);
  return result;
};

test("moves a part with its copper removed", { timeout: 600_000 }, async () => {
  const { edit, board } = await open("stickhub");
  const t = performance.now();
  const result = await edit([{ op: "move", ref: "R1", by: [0.5, 0], tracks: "remove" }], { report: true });
  console.log(performance.now() - t, JSON.stringify(result, null, 1));
});
