// KiCad annotates a schematic anew: what the project has on record of its parts must stay with them.

import { readFileSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PLAN_PATH, readPlan, writePlan } from "@gavrovesk/hub/design/plan";
import { FAB_PATH, readFabSettings } from "@gavrovesk/hub/fab/settings";
import { observe } from "@gavrovesk/hub/hub/projects";
import { expect, it } from "vitest";
import { DEMOS } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { WAIT_MS } from "../../../../testing/wait.js";
import { stage } from "./stage.js";

it("has the plan, comments and the order follow their parts, there and back", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, root, projectId } = scene;
  const file = join(root, "ecc83-pp.kicad_sch");
  const swap = () =>
    readFileSync(file, "utf8").replace(
      /((?:"Reference"|\(reference) )"P([13])"/g,
      (_, head, n) => `${head}"P${4 - n}"`,
    );
  const found = () => {
    observe(hub, projectId, 0);
    return hub.exclusive(projectId, async () => {}, "the test");
  };
  await found();
  const layout = await hub.layout();
  const threadId = hub.createThread(projectId, {});
  const context = { by: { kind: "agent", threadId }, threadId, turnId: "t" } as const;
  const reason = "why";
  const done = await layout.edit(
    projectId,
    [
      { op: "anchor", ref: "P1", at: [100, 100], reason },
      { op: "anchor", ref: "P3", at: [120, 100], reason: "Beside P1." },
      { op: "class", id: "plate", kind: "power", kicad: "Plate", nets: ["Net-(P1-PM)"], reason },
    ],
    context,
  );
  expect(done).toMatchObject({ ok: true });
  hub.addComment(projectId, { ref: "P1" }, "Loose.", { kind: "person" });
  writeFileSync(join(root, FAB_PATH), JSON.stringify({ outputs: { leaveOff: ["P1"] } }));
  await writePlan(root, { nets: [{ name: "IN", pins: ["P1.1"] }] });
  /** What is written along with the schematic comes from git, with that version's own names. */
  const later = () => utimesSync(join(root, PLAN_PATH), 0, 0);
  later();
  const named = async () => {
    const plan = (await layout.peek(projectId)).layout;
    return {
      anchors: plan.anchors.map(({ ref, position, reason }) => [ref, position![0], reason]),
      nets: plan.classes[0]!.nets,
      comment: hub.state.projects[projectId]!.comments[0]!.anchor.ref,
      off: (await readFabSettings(root)).outputs.leaveOff,
      pins: (await readPlan(root)).nets[0]!.pins,
    };
  };
  const before = await named();
  const first = (await layout.head(projectId))!;

  const was = hub.state.projects[projectId]!.version!;
  writeFileSync(file, swap());
  await found();
  const after = {
    anchors: [
      ["P3", 100, reason],
      ["P1", 120, "Beside P3."],
    ],
    nets: ["Net-(P3-PM)"],
    comment: "P3",
    off: ["P3"],
    pins: ["P3.1"],
  };
  await expect.poll(named, { timeout: WAIT_MS }).toEqual(after);
  expect(hub.state.projects[projectId]!.layout!.log.at(-1)).toMatchObject({ source: "renumbered" });
  // What a chat did to the plan can be undone and done again.
  const reverted = ["P3", "P1", "plate"];
  expect(await layout.undoTurn(threadId, "t")).toMatchObject({
    reverted: expect.arrayContaining(reverted),
    skipped: [],
  });
  expect((await layout.peek(projectId)).layout.anchors).toEqual([]);
  expect(await layout.undoTurn(threadId, "t", true)).toMatchObject({ skipped: [] });
  expect(await named()).toEqual(after);
  // An earlier revision of the plan is brought back for the same parts.
  await layout.restore(projectId, first);
  expect(await named()).toEqual(after);

  later();
  expect(await hub.restore(projectId, was)).toMatchObject({ ok: true });
  await found();
  await expect.poll(named, { timeout: WAIT_MS }).toEqual(before);
  await hub.exclusive(projectId, async () => {}, "the end of the test");
});
