// Thermal cases through the agents' tools in a Plan chat, on KiCad's USB hub.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { DEMOS, drawOn } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { eventually } from "../../../../testing/wait.js";
import { chatOf, rowsOf } from "../mcp/chat.js";
import { bearing, served } from "../server/clients.js";

it("solves a case, shows it as a row and a card, and keeps it while a removed case can come back", async () => {
  const { stage, local, token } = await served({ design: join(DEMOS, "stickhub"), kicads: KICADS });
  const { hub, projectId } = stage;
  const { call, threadId } = await chatOf(stage, hub.createThread(projectId, { mode: "plan" }));
  const [sim, thermal] = await Promise.all([hub.sim(), hub.thermal()]);
  const cards = () => stage.thread(threadId).items.filter(({ kind }) => kind === "thermal");
  // Finds the case in the list the person sees. It is undefined while the case is removed, which
  // is checked further down.
  const row = async () => (await sim.list(projectId)).find(({ id }) => id === "TH-1");

  // R1 gets 0.5 W from a bench: 10 mA through 5 kΩ.
  const { nets } = await hub.netlists().get(stage.root, "StickHub.kicad_sch");
  // Which of R1's two nets comes first does not matter: the bench takes the other as its ground,
  // and I²R is the same in both directions, (10 mA)² × 5 kΩ = 0.5 W.
  const [pos, neg] = nets.filter(({ nodes }) => nodes.some(({ ref }) => ref === "R1")).map(({ name }) => name);
  const bench = {
    name: "Heater",
    ground: neg,
    scope: { sheets: [], parts: ["R1"] },
    overrides: [{ ref: "R1", value: "5k" }],
    elements: [{ id: "I1", kind: "I", pos, neg, value: "10m" }],
    analysis: { kind: "op" },
  };
  await call("sim_bench_edit", { ops: [{ op: "add", bench }] });
  // Power comes from two places here: U1's 1 W is typed into the case, while R1's is read from
  // bench SB-1. The bench therefore has to exist before the case is solved.
  const busy = { name: "Busy", power: [{ ref: "U1", watts: 1, thetaJB: 20 }], bench: "SB-1" };
  // The bench was revision 1, and benches and cases share one document, so adding the case makes
  // revision 2.
  expect(await call("sim_setup_edit", { ops: [{ op: "add", thermal: busy }] })).toBe(
    'TH-1 added (setups rev 2). Solve with thermal_run {case: "TH-1"}.',
  );
  expect(await call("sim_setup_edit", { ops: [{ op: "set", id: "TH-1", patch: { air: "wind" } }] })).toContain(
    "patch.air: expected one of still, fan",
  );
  expect(await call("thermal_run", { case: "TH-2" })).toBe("✗ No thermal case TH-2. Cases: TH-1 Busy.");

  const said = await call("thermal_run", { case: "TH-1" });
  // Reduces each row to the part, its watts and where they came from. The tool's whole answer is
  // passed as the message, so a mismatch shows what was really said.
  expect(Object.fromEntries(rowsOf(said).map((cells) => [cells[0], [Number(cells[1]), cells.at(-1)]])), said).toEqual({
    U1: [1, "typed"],
    R1: [expect.closeTo(0.5, 6), "SB-1"],
  });
  expect(cards()).toHaveLength(1);
  const { result } = (await thermal.result(projectId, "TH-1"))!;
  // The bench leaves all but R1 out, and U1's power is typed.
  const verdictOf = ({ max }: typeof result) => `Max ${Math.round(max.t)} °C · no power for 44 parts`;
  expect(await row()).toMatchObject({
    subtitle: "25 °C · Still air · 1 W + SB-1",
    last: { status: expect.not.stringMatching("stale"), verdict: verdictOf(result) },
  });
  for (const { name } of result.layers) {
    // The layer's map is an image mark whose url is relative to the server. For a mark of another
    // kind the address would end in "false", and the checks on the response would fail.
    const [map] = (await sim.overlay(projectId, "TH-1", name, null))!.marks;
    const response = await fetch(local + (map?.kind === "image" && map.url), { headers: bearing(token) });
    expect(response.headers.get("content-type")).toBe("image/png");
    // The bytes served over HTTP must be those that the thermal service gives for the same result
    // and layer.
    expect(Buffer.from(await response.arrayBuffer())).toEqual(await thermal.raster(projectId, result.id, name));
  }
  const board = join(stage.root, "StickHub.kicad_pcb");
  // What drawOn does to the board leaves the solved case current. Moving the start of one track
  // segment, just below, changes the copper and makes it stale.
  drawOn(board);
  expect((await row())!.last!.status).not.toBe("stale");
  writeFileSync(board, readFileSync(board, "utf8").replace(/\(segment\s+\(start [\d.]+/, "(segment (start 100"));
  expect((await row())!.last!.status).toBe("stale");

  // One millisecond is too short for a solve, so the tool answers while the case is still being
  // solved. The variable is put back whether or not the call succeeds.
  vi.stubEnv("GAVROVESK_THERMAL_WAIT_MS", "1");
  expect(await call("thermal_run", { case: "TH-1" }).finally(vi.unstubAllEnvs)).toMatch(
    /^TH-1 is still solving in Vesk\./,
  );
  // The solve goes on after the tool has answered, and its card arrives in the thread by itself.
  await eventually(() => expect(cards()).toHaveLength(2));

  // Taken again because the board has changed since the first solve, so the verdict may differ
  // from the one above.
  const { result: last } = (await thermal.result(projectId, "TH-1"))!;
  const remove = (id: string) => call("sim_setup_edit", { ops: [{ op: "remove", id }] });
  // A copy from before the removal. Restoring must give back the same case, with only its rev
  // raised to that of the document.
  const removed = (await sim.read(projectId)).doc.thermal[0]!;
  await remove("TH-1");
  expect(await row()).toBeUndefined();
  await sim.restore(projectId, "TH-1");
  const { doc } = await sim.read(projectId);
  expect(doc.thermal).toEqual([{ ...removed, rev: doc.rev }]);
  // The result outlived the removal: the verdict is back at once, without another solve.
  expect((await row())!.last!.verdict).toBe(verdictOf(last));

  await remove("TH-1");
  // Numbers are not reused, so the twenty new cases are known beforehand to be TH-2 to TH-21.
  // Removing them after TH-1 pushes it out of what can be restored.
  const others = Array.from({ length: 20 }, (_, i) => `TH-${i + 2}`);
  await call("sim_setup_edit", { ops: others.map((name) => ({ op: "add", thermal: { name } })) });
  await call("sim_setup_edit", { ops: others.map((id) => ({ op: "remove", id })) });
  await expect(sim.restore(projectId, "TH-1")).rejects.toThrow("TH-1 can’t be brought back any more.");
  // Once the case can't come back, its rasters are dropped as well. That happens some time after
  // the edit, hence the wait.
  await eventually(async () => expect(await thermal.raster(projectId, last.id, last.layers[0]!.name)).toBeNull());
});
