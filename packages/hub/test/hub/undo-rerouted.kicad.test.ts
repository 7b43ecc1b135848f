// Two replies of one time, one of which rerouted on the board what the other had connected in the schematic.

import type { SheetOp } from "@gavrovesk/hub/design/types";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { countFaults } from "@gavrovesk/protocol/kicad/reports";
import { expect, it } from "vitest";
import { KICAD } from "../../../../testing/register.js";
import { demo, give, text, working } from "./undoing.js";

const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];

it.each([
  ["the reroute first", false],
  ["the connection first, once the person accepts what that leaves", true],
])("takes both back, %s", async (_, isReversed) => {
  const scene = await demo("ecc83");
  const { hub, projectId, root } = scene;
  // The uuids are sorted, so that two results are equal when the board holds the same segments, in
  // whatever order its file lists them. The `s` flag lets a match run over line ends from a
  // segment to its uuid.
  const tracks = () => [...text(scene, pcb).matchAll(/\(segment\b.*?\(uuid "([^"]*)"/gs)].map(([, id]) => id).sort();
  const start = [text(scene, sch), tracks()];
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const moved: SheetOp[] = [
    { op: "disconnect", pin: "U1.2" },
    { op: "disconnect", pin: "U1.7" },
    { op: "connect", net: "IN", pins: ["U1.7", "R4.1"] },
  ];
  // After this U1.2 hangs on nothing and U1.7 is on IN with R4.1, so that the tracks which led to
  // these pads no longer fit the schematic. The second chat has to sync before it can route that.
  await one.edit(null, ...moved, give("R4", "1K"));
  await two.draw({ op: "sync" });
  await two.draw({ op: "remove_copper", net: "Net-(U1A-G)" });
  await two.draw({ op: "route_step", nets: ["IN"] });
  // It also clears the board of nets that nothing is on any more.
  await one.edit(null, give("R4", "2K"));
  const [first, second] = [await one.stop(), await two.stop()];
  // Its pads are on the rerouted nets, too.
  const three = await working(scene, "Three");
  await three.edit(null, give("U1", "E83CC"));
  await three.draw({ op: "sync" });
  const third = await three.stop();

  const undo = ({ to, after }: typeof first, withFaults = false) =>
    hub.restore(projectId, to, { after, undo: true, withFaults });
  // Both cases start with this refusal, as the first reply's connections cannot go alone without
  // faults on the board. The message points to the other chat's change as the one that may help.
  await expect(undo(first)).rejects.toMatchObject({
    code: "faults",
    message: expect.stringMatching(/Undoing the change of .* by chat “Two”, .*, may help, before or after this$/),
  });
  // Either this line or the one after the second Undo runs. Ahead of that Undo the first needs
  // `withFaults`; behind it the plain request passes.
  if (isReversed) expect(await undo(first, true)).toMatchObject({ ok: true });
  expect(await undo(second)).toMatchObject({ ok: true });
  if (!isReversed) expect(await undo(first)).toMatchObject({ ok: true });
  expect(await undo(third)).toMatchObject({ ok: true });
  // The schematic has to be back to the character, the board by which segments it holds.
  expect([text(scene, sch), tracks()]).toEqual(start);
  const { design } = await hub.design(projectId);
  const { findings } = await runChecks(root, design, KICAD);
  expect(countFaults(findings)).toEqual({ drc: 0, open: 0 });
  expect(findings.filter(({ source, description }) => source === "parity" && /\bnet\b/.test(description))).toEqual([]);
});
