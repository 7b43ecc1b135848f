/*
 * Checks the advice to make signal classes finer when a routed neighbour shuts a connection in at
 * a chip with fine pins. `advice` builds a plan, project settings and a board with one drawn
 * track, adds a failure made by hand and asks for the note. The expectations then vary one or two
 * inputs at a time. Both the full text with its calls and the cases that must give null are
 * covered.
 */
import { copperOps } from "@gavrovesk/hub/design/copper";
import { coarseNote } from "@gavrovesk/hub/design/pcbedit/coarse";
import { copperSettings } from "@gavrovesk/hub/design/pcbedit/settings";
import { fabOf } from "@gavrovesk/hub/fab/registry";
import type { ClassRow } from "@gavrovesk/hub/layout/model";
import { expect, it } from "vitest";
import { boardOf, part } from "../../../kicad/test/copper.js";
import { planOf, row } from "../layout/checked.js";
import { netlistOf } from "../layout/circuit.js";

const nets = Array.from({ length: 24 }, (_, i) => `N${i}`);
const chip = (pitch: number) =>
  part("U1", "0 0", ...nets.map((net, i): [string, string, number] => [net, `${i * pitch} 0`, 0.25]));
const to = { from: "U1.1", to: "R1.1" };

it("has signals drawn finer first, where they shut each other in at a chip with fine pins", () => {
  const advice = (
    more: Partial<ClassRow> = {},
    { pitch = 0.5, fab = "jlcpcb", isRouted = true, isPlanned = true, Default = {}, own = "" } = {},
  ) => {
    const layout = planOf({
      classes: !isPlanned
        ? []
        : [
            row("clock", "clock", ["N23"], { kicad: "Default", clearance: more.clearance ?? null }),
            row("signal", "signal", nets.slice(0, 23), { kicad: "Default", ...more }),
          ],
    });
    const project = JSON.stringify({ net_settings: { classes: [{ name: "Default", ...Default }] } });
    const settings = copperSettings(layout, project);
    const bare = boardOf(chip(pitch), part("R1", "0 5", ["N0", "0 0"]));
    // N1's track leaves the pad right beside N0's and is named in `closedBy` as what shuts N0 in.
    // With `isRouted` false it counts as drawn by a person, and no advice comes, as that would
    // have it removed.
    const path = [{ layer: "F.Cu", points: [[pitch, 0], [pitch, 3]] as [number, number][] }]; // biome-ignore format: a line's ends
    const { board } = copperOps(bare, [{ op: "track", net: "N1", path, routed: isRouted }], settings);
    const failed = [{ net: "N0", ...to, why: "no path", obstacles: [], closedBy: ["N1"] }];
    const netlist = netlistOf(Object.fromEntries(nets.map((net, i) => [net, `U1.${i + 1} J1.${i + 1}`])));
    const kicadClasses = new Map(own ? nets.slice(2).map((net) => [net, [own]]) : []);
    const job = { fab: fabOf(fab), layout, netlist, kicadClasses };
    return coarseNote({ board, failed }, { layers: ["F.Cu"] }, settings, job, project);
  };
  const again = 'netclasses, remove_copper {net: "N1"}, route_step {nets: ["N0","N1"], layers: ["F.Cu"]}.';
  const reason = 'reason: "U1 has a pin every 0.5 mm"';
  const usual =
    "U1 has a pin every 0.5 mm, where tracks of 0.2 mm, 0.2 mm apart, and vias of 0.6/0.3 mm shut signals in.";
  expect(advice()).toBe(
    `${usual} Before anything else, make them finer: layout_edit class {id: "signal", width: 0.15, clearance: 0.15, via: {size: 0.5, drill: 0.3}, ${reason}}. Then, in one call: ${again}`,
  );
  // Width and via are fine enough already, so the gap alone goes from 0.18 to 0.15 mm. The clock
  // class is named, too, since the plan gives it the same clearance.
  expect(advice({ width: 0.15, clearance: 0.18, via: { size: 0.5, drill: 0.3 } }, { fab: "generic" })).toContain(
    `layout_edit class {id: "clock", clearance: 0.15, ${reason}}, layout_edit class {id: "signal", clearance: 0.15, ${reason}}. Then`,
  );
  const finest = { width: 0.15, clearance: 0.15, via: { size: 0.5, drill: 0.3 } };
  // The plan has the fine values but the project doesn't, so the call to make is the one that
  // writes them. Once the project's Default class has the 0.15 mm gap as well, nothing is left to
  // say.
  expect(advice(finest)).toContain("write the class table into the project, which has finer ones, and draw them again");
  expect(advice(finest, { Default: { clearance: 0.15 } })).toBeNull();
  expect(advice({}, { isPlanned: false })).toContain('layout_edit class {id: "signal", adopt: true, width: 0.15,');
  // All nets but N0 and N1 belong to a project class named Signal here, and the id of the class to
  // adopt then carries that name as a second part.
  const named = advice({}, { isPlanned: false, own: "Signal" });
  expect(named).toContain('layout_edit class {id: "signal_signal", adopt: true, width: 0.15,');
  expect(advice({}, { pitch: 0.65 })).toBeNull();
  expect(advice({}, { isRouted: false })).toBeNull();
  expect(advice({}, { Default: { track_width: 0.25 } })).toBeNull();
});
