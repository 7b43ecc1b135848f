/*
 * Checks how planned nets are judged against a netlist, and how the plan file is read, tidied and
 * written. The first test works in memory, the second in a scratch folder, where its steps build
 * on each other.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { PLAN_PATH, planStatus, readPlan, writePlan } from "@gavrovesk/hub/design/plan";
import { expect, it } from "vitest";
import { filesBelow, scratch } from "../../../../testing/kicad.js";
import { put } from "../library/fixtures.js";

it.each([
  ["vcc", "U1.1 U1.~{RESET}", "done", "ok ok"],
  ["OTHER", "U1.1 U1.reset", "joined", "elsewhere elsewhere"],
  ["VCC", "U1.1 U1.2 U1.4", "partial", "ok elsewhere unconnected"],
  ["VCC", "U1.2", "todo", "elsewhere"],
  ["VCC", "U1 .1 U2.1 U1.9", "todo", "unknown-pin missing-part missing-part unknown-pin"],
  ["VCC", "", "todo", ""],
  ["VCC", "U1.1 U1.5", "partial", "ok elsewhere"],
  ["VCC", "U1.VDD", "todo", "elsewhere"],
  ["R/W", "U1.P0.13 U1.[7-8]", "done", "ok ok"],
])("holds the net %s with %s against the netlist", (name, pins, state, states) => {
  const net = (name: string, ...nodes: [string, string][]) => ({
    name,
    netClass: null,
    nodes: nodes.map(([pin, fn]) => ({ ref: "U1", pin, fn, type: null })),
  });
  const { nets } = planStatus(
    { nets: [{ name, pins: pins.split(" ").filter(Boolean) }], parts: [] },
    {
      parts: [{ ref: "U1", value: "", footprint: "", sheet: null, fields: {} }],
      nets: [
        net("/power/VCC", ["1", "2"], ["3", "~{RESET}"]),
        net("/R{slash}W", ["7", "P0.13"], ["8", "D"]),
        net("GND", ["2", "G"], ["6", "VDD"]),
        net("/sensor/VCC", ["5", "VDD"]),
        net("unconnected-(U1-4)", ["4", "~"]),
      ],
    },
  );
  expect([nets[0]!.state, nets[0]!.pins.map((pin) => pin.state).join(" ")]).toEqual([state, states]);
});

it("tidies what it writes, and keeps a file that it could not read", async () => {
  const root = scratch("plan");
  // This is valid JSON but no plan, since pins is a string and not a list.
  const slip = '{"nets": [{"name": "A", "pins": "U1.1"}]}';
  put(root, { [PLAN_PATH]: slip });
  expect(await readPlan(root)).toEqual({ nets: [], parts: [] });
  const nets = [{ note: " ", pins: [" U1.3 ", "U1.3", "", 7], name: " A " }, { name: " ", pins: [] }, null];
  // Names are trimmed; repeated and empty pins, the number 7, the blank note, and nets and parts
  // without a name go.
  const plan = await writePlan(root, { nets, parts: [{ ref: " " }, { ref: "U1", value: "x" }] });
  expect(plan).toEqual({ nets: [{ name: "A", pins: ["U1.3"] }], parts: [{ ref: "U1", value: "x" }] });
  await expect(writePlan(root, "nothing")).rejects.toThrow("no plan");
  expect(await readPlan(root)).toEqual(plan);
  await writePlan(root, { nets: [] });
  const kept = filesBelow(join(root, ".gavrovesk/trash"), "plan.json");
  // The second write replaced a plan that could be read, and left no copy of it in the trash.
  expect(kept.map((file) => readFileSync(file, "utf8"))).toEqual([slip]);
});
