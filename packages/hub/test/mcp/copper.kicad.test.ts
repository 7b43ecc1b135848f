// Hard board edits on KiCad's demos, through the agent's tools. What counts is KiCad's check of the saved files.

import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { knownRuns } from "@gavrovesk/hub/hub/lastfound";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { copperItems } from "@gavrovesk/kicad/route";
import { unique } from "@gavrovesk/protocol/lists";
import { expect, test } from "vitest";
import { DEMOS, emptyBoard, kicadMajor, scratch } from "../../../../testing/kicad.js";
import { KICAD, KICADS } from "../../../../testing/register.js";
import { part, THROUGH } from "../../../kicad/test/copper.js";
import { chat, chatOf } from "./chat.js";

async function open(demo: string) {
  const { call, stage } = await chat({ design: join(DEMOS, demo), kicads: KICADS });
  const { root } = stage;
  const design = { pro: `${demo}.kicad_pro`, sch: `${demo}.kicad_sch`, pcb: `${demo}.kicad_pcb` };
  const board = () => new BoardFile(design.pcb, readFileSync(join(root, design.pcb), "utf8"));
  /** Edits, and answers the kinds of KiCad's findings on the board. */
  const saved = async (...ops: object[]) => {
    expect(await call("pcb_edit", { ops })).not.toMatch(/^✗/);
    const { findings } = await runChecks(root, design, KICAD);
    return findings.flatMap(({ source, type }) => (source === "erc" ? [] : type));
  };
  const lines: (string | null)[] = [];
  stage.hub.subscribe((message) => message.kind === "progress" && lines.push(message.text));
  // The chat's line shows one a second of what an edit tells on its way.
  const told: string[] = [];
  const edit = stage.hub.editPcb.bind(stage.hub);
  stage.hub.editPcb = (projectId, { tell, ...asked }) =>
    edit(projectId, {
      ...asked,
      tell(text) {
        told.push(text);
        tell?.(text);
      },
    });
  return { call, saved, board, root, lines, told };
}

test("a net is routed at the width of its class's pattern, and no track crosses a text", async () => {
  const { call, saved, board, root, lines, told } = await open("pic_programmer");
  const across = {
    op: "track",
    net: "GND",
    layer: "F.Cu",
    points: [
      [166, 48.9],
      [169, 48.9],
    ],
  };
  expect(await call("pcb_edit", { ops: [across] })).toMatch(/^✗ .*copper text on F\.Cu/s);
  // they are in line already, and keep their copper
  const align = { op: "align", refs: ["R1", "R2"], axis: "x", tracks: "remove" };
  const found = await saved(
    align,
    { op: "remove_copper", net: "VCC", near: "U2" },
    { op: "route_step", nets: ["VCC"] },
  );
  expect(found.filter((type) => /unconnected|short|clearance/.test(type))).toEqual([]);
  expect(told).toContainEqual(expect.stringMatching(/^(\d+) of \1 connections? made/));
  expect(lines).toContainEqual(expect.stringMatching(/^Routing 1 net: /));
  expect(lines.at(-1)).toBeNull();
  const before = new Set(
    copperItems(new BoardFile("", readFileSync(join(DEMOS, "pic_programmer/pic_programmer.kicad_pcb"), "utf8"))).map(
      ({ uuid }) => uuid,
    ),
  );
  const drawn = copperItems(board()).filter(({ kind, uuid }) => kind === "segment" && !before.has(uuid));
  expect(new Set(drawn.map(({ width }) => width))).toEqual(new Set([0.8]));

  writeFileSync(
    join(root, "pic_programmer.kicad_dru"),
    "(version 1)\n(rule near (constraint clearance (min 0.1mm)))\n",
  );
  expect(await call("pcb_edit", { ops: [across] })).toMatch(
    /^✗ .*\nThe board has custom rules .* goes by the net classes\.$/s,
  );
});

test("new parts, a mounting hole and a new edge leave no faults of their own", async () => {
  const { call, saved, board, root } = await open("complex_hierarchy");
  expect(await call("pcb_edit", { ops: [{ op: "route_step", nets: ["+12V"] }] })).toContain("has nothing to draw");
  expect(await call("pcb_edit", { ops: [{ op: "route_step", nets: ["+12V", "NONE"] }] })).toMatch(/has no net NONE\./);
  const footprint = "Resistor_THT:R_Axial_DIN0207_L6.3mm_D2.5mm_P7.62mm_Horizontal";
  const ops = [1, 2, 3].map((n) => ({ op: "place", lib: "Device:R", at: [508, 25.4 * n], footprint }));
  expect(await call("sch_edit", { ops })).toContain("sync the board");
  const { x1, y1, x2, y2 } = boardOutline(board()).box!;
  const hole = { op: "mounting_hole", size: "M3", at: [x1 - 10, y1] };
  expect(await call("pcb_edit", { ops: [{ op: "sync" }, hole] })).toContain("Warning: 1 mounting hole off the board");
  const found = await saved({ op: "sync" });
  expect(found.filter((type) => /extra_footprint|short|courtyard|hole/.test(type))).toEqual([]);

  const outline = { op: "outline", shape: "rect", origin: [x1, y1], size: [x2 - x1, y2 - y1 - 2] };
  expect(await call("pcb_edit", { ops: [outline] })).toMatch(/^Planes GND B\.Cu 5\d{3}→4\d{3}$/m);
  rmSync(join(root, "complex_hierarchy.kicad_pcb"));
  expect(await call("checks_run")).toContain("No DRC ran: the design has no board.");
});

/** A board of 40 by 20 mm with a pad for each part, and with further parts. */
async function ownBoard(pads: Record<string, [net: string, at: string, kind?: string]>, ...more: string[]) {
  const parts = [
    ...Object.entries(pads).map(([ref, [net, at, kind]]) => part(ref, at, [net, "0 0", 1, kind])),
    ...more,
  ];
  const nets = unique(parts.flatMap((text) => [...text.matchAll(/\(net "([^"]+)"\)/g)].map(([, net]) => net!)));
  const named = (text: string) =>
    text.replace(/\(net "([^"]+)"\)/g, (name, net) =>
      kicadMajor() >= 10 ? name : `(net ${nets.indexOf(net) + 1} "${net}")`,
    );
  const design = scratch("supply");
  writeFileSync(join(design, "supply.kicad_pro"), '{"net_settings": {"classes": [], "meta": {"version": 4}}}\n');
  const pcb = "supply.kicad_pcb";
  writeFileSync(join(design, pcb), emptyBoard(2, nets).replace(/\)\s*$/, `${parts.map(named).join("\n")}\n)\n`));
  const { call, stage } = await chat({ design, kicads: KICADS });
  const edit = (...ops: object[]) => call("pcb_edit", { ops });
  await edit({ op: "outline", shape: "rect", origin: [0, 0], size: [40, 20] });
  const open = async () => {
    const { findings } = await runChecks(stage.root, { pro: "supply.kicad_pro", sch: null, pcb }, KICAD);
    return findings.filter(
      ({ source, type }) => source === "unconnected" || /^(isolated_copper|starved_thermal)$/.test(type),
    );
  };
  return { call, edit, open, stage };
}

const area = (net: string, layers: string[], at: number[], size: number[]) => ({
  ...{ op: "zone", name: net, net, layers },
  outline: { rect: { at, size } },
});

test("a step draws no route that cuts another net's supply area apart, and says why", async () => {
  const { edit, open } = await ownBoard({
    ...{ J1: ["VIN", "20 3"], J2: ["VIN", "20 17"], U1: ["A", "5 10"], U2: ["A", "35 10"] },
    ...{ U3: ["B", "5 3"], U4: ["B", "10 3"] },
  });
  await edit(area("VIN", ["F.Cu"], [15, 0], [10, 20]));

  const above = await edit({ op: "route_step", nets: ["A", "B"], layers: ["F.Cu"] });
  expect(above).toContain("1 of 2 connections drawn");
  expect(above).toMatch(/Not drawn: A U1\.1 → U2\.1: its way cuts VIN apart at J[12]\.1; a step that names VIN, too/);
  expect(await edit({ op: "route_step", nets: ["A"] })).toContain("1 of 1 connection drawn");
  expect(await open()).toEqual([]);
});

test("a call that names nets alone keeps them to the layers that the plan gives to their class", async () => {
  const { call, edit } = await ownBoard({ U1: ["A", "5 10"], U2: ["A", "35 10"], J1: ["B", "20 1", THROUGH] });
  await edit({ op: "track", net: "B", layer: "F.Cu", points: [[20, 1], [20, 19]], width: 1 }); // biome-ignore format: a line's ends
  const line = {
    op: "class",
    id: "line",
    kind: "signal",
    kicad: "Line",
    nets: ["A"],
    layers: ["F.Cu"],
    reason: "for the test",
  };
  expect(await call("layout_edit", { ops: [line] })).not.toMatch(/^✗/);
  expect(await edit({ op: "route_step", nets: ["A"] })).toContain("drew nothing");
  expect(await edit({ op: "route_step", nets: ["A"], layers: ["F.Cu", "B.Cu"] })).toContain("1 of 1 connection drawn");
});

test("a step draws a route far round another net's supply area where a way past it is open", async () => {
  const { edit, open } = await ownBoard({
    ...{ J1: ["VIN", "20 6"], J2: ["VIN", "20 18"], U1: ["A", "12 13"], U2: ["A", "28 13"] },
  });
  await edit(area("VIN", ["F.Cu"], [16, 4], [8, 16]));
  expect(await edit({ op: "route_step", nets: ["A"], layers: ["F.Cu"] })).toContain("1 of 1 connection drawn");
  expect(await open()).toEqual([]);
});

test("a step is not done while a ground pour of its net floats, which KiCad counts as no open connection", async () => {
  const { call, edit, open } = await ownBoard({ J1: ["GND", "5 10"], J2: ["GND", "35 10"] });
  const step = { op: "step", title: "Ground", kind: "signals", nets: ["GND"], reason: "for the test" };
  await call("layout_edit", { ops: [step] });
  const below = { ...area("GND", ["B.Cu"], [0, 0], [40, 20]), name: "below" };
  const poured = await edit(area("GND", ["F.Cu"], [0, 0], [40, 20]), below);
  expect(poured).toContain("RS-1 active: 1 connection open.");
  expect(await open()).toMatchObject([{ type: "isolated_copper" }]);
  const drawn = await edit({ op: "route_step", step: "RS-1" });
  expect(drawn).toMatch(/RS-1 done\..*1 of 1 connection drawn/s);
  expect(await open()).toEqual([]);
});

test.each([
  ["another net", ["A"], []],
  ["a net of its own at parts that it doesn't serve", ["A", "GND"], ["U1"]],
])("a step leads a pad that its tracks cut off from the ground there again: %s", async (_, nets, refs) => {
  const { call, edit, open } = await ownBoard({
    ...{ U1: ["A", "17 1"], U2: ["A", "23 1"], U3: ["GND", "20 1"] },
    ...{ J1: ["GND", "5 15"], J2: ["GND", "35 15", THROUGH] },
  });
  await edit(area("GND", ["F.Cu", "B.Cu"], [0, 0], [40, 20]));
  const step = { op: "step", title: "A", kind: "signals", nets, refs, layers: ["F.Cu"], reason: "for the test" };
  const ground = { op: "class", id: "gnd", kind: "ground", kicad: "GND", nets: ["GND"], reason: "for the test" };
  await call("layout_edit", { ops: [ground, step] });
  const drawn = await edit({ op: "route_step", step: "RS-1" });
  expect(drawn).toContain("1 of 1 connection drawn");
  expect(drawn).toContain("a via leads each there again: U3.1 (GND).");
  expect(await open()).toEqual([]);
});

test("a step of decoupling is done once its capacitors have vias to ground, though a pour joined them before", async () => {
  const { call, edit, open } = await ownBoard(
    { J1: ["GND", "5 15", THROUGH] },
    part("C2", "30 5", ["A", "0 0"], ["GND", "0 2"]),
  );
  await edit(area("GND", ["F.Cu", "B.Cu"], [0, 0], [40, 20]));
  const step = { op: "step", title: "C", kind: "decoupling", nets: ["GND"], layers: ["F.Cu"], reason: "for the test" };
  expect(await call("layout_edit", { ops: [step] })).not.toContain("Done already");
  const drawn = await edit({ op: "route_step" });
  expect(drawn).toContain("beside them: C2.2 (GND).");
  expect(drawn).toContain("RS-1 done.");
  expect(await edit({ op: "route_step", step: "RS-1" })).toContain("has nothing to draw");
  expect(await open()).toEqual([]);
});

test("a chip’s pin that is no signal’s has its capacitor led to ground beside it", async () => {
  const pin = (type: string) =>
    part("U1", "10 5", ["DEC", "0 0"]).replace(/(?<=pad "1" .*?)\(net/, `(pintype "${type}") $&`);
  const drawn = async (type: string) => {
    const { edit } = await ownBoard(
      { J1: ["GND", "5 15", THROUGH] },
      pin(type),
      part("C2", "30 5", ["DEC", "0 0"], ["GND", "0 2"]),
    );
    await edit(area("GND", ["F.Cu", "B.Cu"], [0, 0], [40, 20]));
    return edit({ op: "route_step", nets: ["DEC"] });
  };
  expect(await drawn("passive")).toContain("beside them: C2.2 (GND).");
  expect(await drawn("input")).not.toContain("beside them");
});

test("a step says that a net is joined already where its chip’s exposed pad has room for more vias", async () => {
  const pins = Array.from({ length: 8 }, (_, i): [string, string, number] => [`P${i}`, `${i - 3.5} 3`, 0.3]);
  const { edit } = await ownBoard({}, part("U1", "20 10", ["GND", "0 0", 3.7], ...pins));
  await edit(area("GND", ["B.Cu"], [0, 0], [40, 20]), { op: "via", net: "GND", at: [20, 10] });
  const again = await edit({ op: "route_step", nets: ["GND"] });
  expect(again).toMatch(/^✗ Not done: route_step nets has nothing to draw: every connection of its nets/);
});

test("no stitching via stands where the pour, as the same call leaves it, reaches no pad", async () => {
  const { edit, open } = await ownBoard({ J1: ["GND", "5 10"], J2: ["GND", "35 10"], U1: ["A", "18 8"] });
  const ring = [[18, 8], [22, 8], [22, 12], [18, 12], [18, 8]]; // biome-ignore format: a line's corners
  const field = [[10, 8], [30, 8], [30, 12], [10, 12]]; // biome-ignore format: an area's corners
  const drawn = await edit(
    area("GND", ["F.Cu"], [0, 0], [40, 20]),
    { op: "track", net: "A", layer: "F.Cu", points: ring },
    { op: "stitch", net: "GND", area: field, pitch: 4 },
  );
  expect(drawn).toContain("4 vias (1 spot skipped: no copper of GND to join there)");
  expect(await open()).toEqual([]);
});

test("a pad that tracks leave too few spokes into its pour gets a piece of track", async () => {
  // KiCad's reports, which agents read, write it plainly.
  const [net, plain] = ["GND{slash}0V", "GND/0V"];
  const { edit, open } = await ownBoard({
    ...{ J1: [net, "10 10"], J2: [net, "30 10"], U1: ["A", "14 8.7"], U2: ["A", "14 11.3"] },
  });
  const round = [[14, 8.7], [8.7, 8.7], [8.7, 11.3], [14, 11.3]]; // biome-ignore format: a line's corners
  const drawn = { op: "track", net: "A", layer: "F.Cu", points: round };
  const pour = { ...area(net, ["F.Cu"], [0, 0], [40, 20]), name: "ground" };
  expect(await edit(drawn, pour)).toContain(`route_step {nets: ["${plain}"]} gives`);
  expect(await open()).toMatchObject([{ type: "starved_thermal" }]);
  expect(await edit({ op: "route_step", nets: [plain] })).toMatch(
    /^Saved.*a piece of track, which KiCad counts as one, leads from each: J1\.1 \(GND\/0V\)/s,
  );
  expect(await open()).toEqual([]);
  const again = await edit({ op: "zone_edit", zone: `${plain}@F.Cu`, set: { priority: 1 } });
  expect(again).toMatch(/^Saved(?!.*Warning: )/s);
});

test.each([
  ["D+", "D-", /^Saved(?!.*[Cc]learance)/s],
  ["CANH", "CANL", /^✗.*needs 0\.2/s],
])("%s and %s run at a pair's gap under their clearance only where KiCad knows them as a pair", async (p, n, told) => {
  const { call, edit } = await ownBoard({ J1: [p, "5 10"], J2: [p, "35 10"], J3: [n, "5 13"], J4: [n, "35 13"] });
  const size = { width: 0.2, clearance: 0.2, pair: { width: 0.2, gap: 0.12 } };
  const row = {
    ...size,
    id: "pair",
    kind: "signal",
    kicad: "PAIR",
    nets: [p, n],
    pairs: [[p, n]],
    reason: "for the test",
  };
  await call("layout_edit", { ops: [{ op: "class", ...row }] });
  expect(await edit({ op: "netclasses" })).toMatch(/^Saved/);
  const track = (net: string, points: number[][]) => ({ op: "track", net, layer: "F.Cu", points });
  const beside = [[5, 13], [7.68, 10.32], [32.32, 10.32], [35, 13]]; // biome-ignore format: a line's corners
  expect(await edit(track(p, [[5, 10], [35, 10]]), track(n, beside))).toMatch(told); // biome-ignore format: a line's ends
});

test("pours keep a class's clearance as soon as it is written, and one taken out of the table is told to stay", async () => {
  const { call, edit } = await ownBoard({ J1: ["A", "10 10"], J2: ["GND", "30 10"] });
  await edit({ ...area("GND", ["F.Cu"], [0, 0], [40, 20]) });
  const row = { op: "class", id: "a", kind: "signal", kicad: "A", nets: ["A"], reason: "for the test" };
  await call("layout_edit", { ops: [{ ...row, clearance: 3 }] });
  expect(await edit({ op: "netclasses" })).toMatch(/class A added \(clearance 3\).*Zones refilled by KiCad/s);
  expect(await call("checks_run")).not.toContain("clearance");
  await call("layout_edit", { ops: [{ ...row, clearance: null }] });
  expect(await edit({ op: "netclasses" })).toContain("class A keeps clearance 3 in KiCad");
});

test("a call's own via budget is told to be unknown to the plan, which allows fewer vias", async () => {
  const { call, edit } = await ownBoard({
    ...{ U1: ["A", "1.2 10"], U2: ["A", "38.8 10"], J1: ["B", "20 5"], J2: ["B", "20 15"] },
  });
  const across = [[1.2, 10], [38.8, 10]]; // biome-ignore format: a line's ends
  const row = { op: "class", id: "slow", kind: "signal", kicad: "SLOW", nets: ["B"], reason: "for the test" };
  await call("layout_edit", { ops: [{ ...row, viaBudget: 0 }] });
  const route = { op: "route_step", nets: ["B"], viaBudget: 2 };
  const drawn = await edit({ op: "track", net: "A", layer: "F.Cu", points: across }, route);
  expect(drawn).toMatch(/1 of 1 connection drawn, 2 vias.*LW-604 counts the vias of B by the plan's\./s);
  expect(drawn).toContain('record it: layout_edit class {id: "slow", viaBudget: 2, reason}.');
});

test("a step joins a pad to the via beside it that leaves no room for another, and goes on from there", async () => {
  const { edit, open } = await ownBoard({ U1: ["A", "5 10"], U2: ["A", "30 10"], U3: ["W", "5.5 8.3"] });
  const corners = [
    [4, 8.8],
    [7.2, 8.8],
    [7.2, 11.2],
    [4, 11.2],
    [4, 8.8],
  ];
  const cell = { op: "track", net: "W", layer: "F.Cu", points: corners };
  await edit(cell, { op: "via", net: "A", at: [6.3, 10], size: { size: 0.5, drill: 0.3 } });
  // Where no way goes on from there, nothing is drawn, nor told as drawn.
  const closed = await edit({ op: "route_step", nets: ["A"], layers: ["F.Cu"] });
  expect([closed.startsWith("✗ Not done: route_step nets drew nothing."), closed.includes("Tracks join")]).toEqual([
    true,
    false,
  ]);
  expect(await edit({ op: "route_step", nets: ["A"] })).toMatch(
    /^Tracks join .*: U1\.1 → the via at 6\.3, 10 \(A\)\.$/m,
  );
  expect(await open()).toEqual([]);
});

test("a step moves what another step drew where that leaves it no way, and nothing drawn by hand", async () => {
  const { edit, open } = await ownBoard({
    ...{ U1: ["A", "1.2 10"], U2: ["A", "38.8 10"], J1: ["B", "20 9"], J2: ["B", "20 15"], J3: ["W", "9 2"] },
  });
  const route = (net: string) => ({ op: "route_step", nets: [net], layers: ["F.Cu"] });
  const across = [[1.2, 10], [38.8, 10]]; // biome-ignore format: a line's ends
  await edit({ op: "track", net: "A", layer: "F.Cu", points: across });
  expect(await edit(route("B"))).toMatch(/^✗ Not done: route_step nets drew nothing\. Not drawn: B J1\.1 → J2\.1/);
  // Round this, A's way begins as before once it is drawn again.
  const wall = { op: "track", net: "W", layer: "F.Cu", points: [[9, 2], [9, 14]] }; // biome-ignore format: a line's ends
  await edit({ op: "remove_copper", net: "A" }, wall, route("A"));
  expect(await edit(route("B"))).toMatch(/1 of 1 connection drawn.*Tracks of A made room and were drawn again\./s);
  expect(await open()).toEqual([]);
});

test("a pair whose parts lie on both sides is left open, with its single tracks ready to be drawn", async () => {
  const { call, stage } = await chat({ design: join(DEMOS, "stickhub"), kicads: KICADS });
  const files = { pro: "StickHub.kicad_pro", sch: "StickHub.kicad_sch", pcb: "StickHub.kicad_pcb" };
  const open = async () => {
    const { findings } = await runChecks(stage.root, files, KICAD);
    return findings.flatMap(({ source, type }) => (/unconnected|short|clearance|dangling/.test(type) ? source : []));
  };
  const nets = ["/U1D+", "/U1D-"];
  const size = { width: 0.15, clearance: 0.15, pair: { width: 0.15, gap: 0.15 } };
  const row = { ...size, id: "usb1", kind: "diff", kicad: "USB1", nets, pairs: [nets], reason: "for the test" };
  await call("layout_edit", { ops: [{ op: "class", ...row }] });
  const again = [...nets.map((net) => ({ op: "remove_copper", net })), { op: "route_step", nets }];
  const drawn = await call("pcb_edit", { ops: again });
  expect(drawn).toMatch(/2 of 4 connections drawn.*no layer of the step's .* holds all four of its pads/s);
  expect(await open()).toEqual(["unconnected", "unconnected"]);
  const ops = /draw them: pcb_edit \{ops: (.*)\}\.$/m.exec(drawn)?.[1];
  expect(await call("pcb_edit", { ops: JSON.parse(ops!) })).toMatch(/^Saved/);
  expect(await open()).toEqual([]);
});

test("checks tell errors that old zone fills are at fault for, and the next edit ends them", async () => {
  const { call, edit, stage } = await ownBoard({ J1: ["VIN", "5 10"], J2: ["VIN", "35 10"], U1: ["A", "20 5"] });
  await edit(area("VIN", ["F.Cu"], [2, 2], [36, 16]));
  const told = /^DRC errors: 1 by zone fills that are out of date\. .* pcb_edit/m;
  expect(await call("checks_run")).not.toMatch(told);
  const file = join(stage.root, "supply.kicad_pcb");
  writeFileSync(file, readFileSync(file, "utf8").replace("(at 20 5)", "(at 20 15)"));
  expect(await call("checks_run")).toMatch(told);
  const { drc } = await knownRuns(stage.hub, stage.projectId);
  expect(drc?.oldFills).toBe(1);
  const readOnly = await chatOf(stage, stage.hub.createThread(stage.projectId, { mode: "plan" }));
  expect(await readOnly.call("checks_run")).toMatch(/^DRC errors: 1 by zone fills .* anew: once the person fills/m);
  await edit({ op: "move", ref: "U1", by: [1, 0] });
  expect(await call("checks_run")).toContain("DRC: 0 errors");
});
