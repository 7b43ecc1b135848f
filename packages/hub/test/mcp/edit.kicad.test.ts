// An agent draws a supply in an empty folder, through its tools alone.

import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { chat } from "./chat.js";

test("an agent makes a project, draws a supply and replaces a part", async () => {
  const { call, stage, threadId } = await chat({ design: scratch("empty"), kicads: KICADS });
  /** Calls a tool and looks for each of these in its answer. */
  const say = async (name: string, input: object, ...parts: (string | RegExp)[]) => {
    const answer = await call(name, input);
    for (const part of parts)
      expect(answer).toEqual(typeof part === "string" ? expect.stringContaining(part) : expect.stringMatching(part));
  };
  const sheet = () => readFileSync(join(stage.root, "supply.kicad_sch"), "utf8");

  await say(
    "project_create",
    { name: "supply", layers: 4, kicad: 9 },
    "Created supply.kicad_pro, supply.kicad_sch and supply.kicad_pcb: KiCad 9 format, 4 copper layers, titled “supply”. KiCad ",
  );
  await say("project_create", {}, "✗ This folder already has a KiCad project (supply.kicad_pro).");
  await say("design_overview", {}, "\nSheets (0): —\nParts: 0. Nets: 0 ()\nOpen in KiCad now: nothing");
  await say("parts_find", {}, /^No parts in this design\.$/);

  const capacitor = { op: "place", lib: "Device:C", footprint: "Capacitor_SMD:C_0805_2012Metric" };
  const ops = [
    { op: "place", lib: "Regulator_Linear:AMS1117-3.3", at: [101.6, 76.2], as: "reg" },
    { ...capacitor, at: [76.2, 88.9], value: "10u", as: "in" },
    { ...capacitor, at: [127, 88.9], value: "22u", as: "out", fields: { LCSC: "C45783" } },
    { op: "place", lib: "power:GND", at: [101.6, 101.6], as: "gnd" },
    { op: "connect", net: "VIN", pins: ["reg.VI", "in.1"] },
    { op: "connect", net: "OUT", pins: ["reg.VO", "out.1"] },
    { op: "connect", net: "GND", pins: ["reg.GND", "in.2", "out.2", "gnd.1"] },
  ];
  await say(
    "sch_edit",
    { ops },
    /^Saved supply\.kicad_sch as v\w{7} \(a step the person can undo\)\.\n- placed Regulator_Linear:AMS1117-3\.3 as U1 /,
    "\nNew parts: reg = U1, in = C1, out = C2, gnd = #PWR",
    "\nNetlist changes (from KiCad):\n- C2.1 added on /OUT\n",
  );
  await say("sch_edit", { ops: [{ op: "annotate" }] }, /^Nothing changed\.\n- /);
  await say("sch_edit", { sheet: "x", ops }, "✗ Sheet x not found. Sheets: supply.kicad_sch");

  await say("net_get", { name: "OUT" }, /^# \/OUT\nKind: power · class Default · 2 pins · sheets: supply\n\| Part /);
  await say("nets_find", { kind: "power", limit: 1 }, "3 nets (first 1)\n\n| Net |");
  await say("parts_find", { query: " C45" }, "1 part\n\n", "| C2 | 22u | C_0805_2012Metric | LCSC C45783 | supply |");
  await say("part_get", { ref: "C2" }, "\nSheet: supply · placed not on the board\nFields: LCSC: C45783");
  await say(
    "sheet_get",
    { sheet: "supply" },
    "Drawing spans x 76.2–127, y 76.2–95.25.",
    "| U1 | AMS1117-3.3 | Regulator_Linear:AMS1117-3.3 | 101.6, 76.2 | 0 |",
  );
  await say("sch_edit", { ops: [{ op: "set_flags", target: "C2", dnp: true }] }, /^Saved /);
  for (const [tool, input] of [
    ["net_get", { name: "OUT" }],
    ["parts_find", {}],
    ["sheet_get", {}],
  ] as const)
    await say(tool, input, " 22u (DNP) |");
  await say("sch_edit", { ops: [{ op: "set_flags", target: "C2", on_board: false }] }, /^Saved /);
  await say("part_get", { ref: "C2" }, /^Excluded from the board, .*: C2 \(22u\) on supply\. /);
  await say("parts_find", { query: "C45783" }, /^Excluded from the board, .*: C2 \(22u\) on supply\. /);
  await say("parts_find", { query: "regulator" }, /^1 part\n/);
  await say(
    "parts_find",
    {},
    /^2 parts\n/,
    "\n\nExcluded from the board, so that KiCad joins nothing to them: C2 (22u) on supply. ",
  );
  await say("show", { targets: ["C2"] }, "✗ Not shown, being kept off the board: C2.");
  await say("comment_add", { on: "C2", text: "Fit it?" }, /^Pinned comment \w+ to C2\.$/);
  await say("comments_get", {}, "| C2 | you | Fit it? |");
  await say("sch_edit", { ops: [{ op: "set_flags", target: "C2", on_board: true }] }, /^Saved /);
  await say("checks_run", { limit: 1 }, /^ERC: \d errors, /, " erc power_pin_not_driven ×2", "more (raise limit).");

  const swap = { ref: "U1", symbol: "Regulator_Linear:LD1117S33TR_SOT223" };
  const before = sheet();
  await say(
    "part_swap",
    { ...swap, apply: false },
    /^Plan for replacing U1 \(nothing written; call again with apply: true\):\nU1: /,
    "| 2 | VO | 2 | VO | /OUT | number and name |",
  );
  expect(sheet()).toBe(before);
  await say("part_swap", { ...swap, apply: true }, /^U1 replaced: supply\.kicad_sch saved as v\w{7} \(a step/);
  await say(
    "part_swap",
    { ...swap, apply: true },
    "Nothing changed: in the schematic, U1 already has this symbol, footprint and fields.",
  );

  await say(
    "show",
    { targets: ["U1 pin 2", "OUT", "R7"], caption: " Here " },
    /^Showing the person U1\.2, net \/OUT\. Not/,
  );
  expect(stage.events("AgentPointed")[0]).toMatchObject({ caption: "Here", targets: [{ ref: "U1", pin: "2" }, {}] });
  await say("show", { targets: ["R7", "R8"] }, "✗ Nothing to show: R7, R8 not found.");
  await say("comment_add", { on: "U1.2", text: "Warm" }, /^Pinned comment \w+ to U1\.2\.$/);
  for (const on of ["X", "C2.3"])
    await say(
      "comment_add",
      { on, text: "?" },
      `✗ No part, pin or net “${on}”. Try parts_find, part_get or nets_find.`,
    );
  stage.hub.addComment(stage.projectId, { net: "/OLD" }, "Short", { kind: "person" });
  await say("comments_get", {}, /\| U1\.2 \|.*\| net \/OLD \(not in the schematic\) \|/s);

  stage.hub.setMode(threadId, "plan");
  await say("part_swap", { ref: "U1", symbol: "Device:C", apply: false }, "Map each such pin with pins: ");
  const planned = sheet();
  await say("sch_edit", { ops }, "✗ Plan chat: the design is read-only, so nothing was changed.");
  await say("part_swap", { ...swap, apply: true }, "✗ Plan chat: the design is read-only, so U1 was not replaced.");

  stage.hub.setMode(threadId, "review");
  await say(
    "sch_edit",
    { ops: [{ op: "set_fields", target: "C1", fields: { MPN: "GRM21" } }] },
    /^Drafted supply\.kicad_sch \(w/,
  );
  expect(sheet()).toBe(planned);
  await say("part_get", { ref: "C1" }, "MPN: GRM21");
  await say("design_overview", {}, "\nThese answers include your pending changes.\n");
  appendFileSync(join(stage.root, "supply.kicad_sch"), "\n");
  await say("part_get", { ref: "C1" }, "but not what was saved in the design since they began: supply.kicad_sch (");
  await say("draft_note", { note: "Sourcing" }, "Noted; the person sees it with your pending changes.");
  await say("comment_add", { on: "GND", text: "Thin" }, " to net GND (it goes with your pending changes: if ");
});
