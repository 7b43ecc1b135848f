import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { prebuild3d } from "@gavrovesk/hub/hub/services";
import { findKicadCli } from "@gavrovesk/hub/kicad/cli";
import { expect, it, vi } from "vitest";
import { DEMOS, scratch } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import { stage } from "./stage.js";

const scene = async () =>
  stage({
    watch: false,
    design: join(DEMOS, "ecc83"),
    kicadCli: await findKicadCli(),
    cacheDir: scratch("models"),
    prebuild3d: true,
  });

it("names every part and net of the design", async () => {
  const { hub, projectId } = await scene();
  const names = await hub.designNames(projectId);
  for (const name of ["U1", "GND", "Net-(U1A-G)"]) expect(names).toContain(name);
  expect((await hub.designParts(projectId))?.map(({ ref }) => ref)).toContain("U1");
  hub.setKicadCli(null);
  expect([await hub.designNames(projectId), await hub.designParts(projectId)]).toEqual([null, null]);
  expect(() => hub.netlists()).toThrow("kicad-cli not found.");
});

it("gives the person every right after a Plan chat's tools used everything first", async () => {
  const { hub, root, projectId } = await scene();
  const { design } = await hub.design(projectId);
  const plan = hub.createThread(projectId, { mode: "plan" });
  await hub.asChat(plan, async () => {
    expect(await hub.designNames(projectId)).toContain("U1");
    expect(await hub.walk().facts(projectId)).toMatchObject({ problems: [] });
    expect(await hub.plots().info(root, design, "schematic")).not.toBeNull();
    expect(await hub.fits(projectId, { root, file: design.pcb! }, "C2")).toBeDefined();
  });
  expect(
    await hub.editPcb(projectId, { threadId: null, ops: [{ op: "lock", refs: ["C2"] }], apply: true }),
  ).toMatchObject({ applied: true });
});

it("makes the 3D model of the board as it is, and as a version recorded it", async () => {
  const { hub, root, projectId } = await scene();
  const { design } = await hub.design(projectId);
  const board = join(root, design.pcb!);
  const version = await hub.history(projectId).capture({ kind: "projects", id: projectId }, null);
  const model = await hub.boardGlb(projectId, null, "shell");
  expect(readFileSync(model).subarray(0, 4).toString()).toBe("glTF");
  writeFileSync(board, "(kicad_pcb)");
  expect(await hub.boardGlb(projectId, version!.commit, "shell")).toBe(model);
  await expect(hub.boardGlb(projectId, version!.commit.toUpperCase())).rejects.toThrow("Invalid version ID.");
});

it("makes the models ahead once for a burst of saves", async () => {
  const { hub, projectId } = await scene();
  const ahead = vi.spyOn(hub.glb(), "ahead").mockResolvedValue();
  prebuild3d(hub, projectId, 0);
  prebuild3d(hub, projectId, 0);
  await eventually(() => expect(ahead.mock.calls).toEqual([[expect.stringMatching(/\.kicad_pcb$/)]]));
});
