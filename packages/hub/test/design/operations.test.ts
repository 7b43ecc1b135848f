import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { EditJob, HubCalls } from "@gavrovesk/hub/design/pcbedit/job";
import { carryOut } from "@gavrovesk/hub/design/pcbedit/operations";
import { settlePlaced } from "@gavrovesk/hub/design/pcbedit/references";
import { runEdit } from "@gavrovesk/hub/design/pcbedit/run";
import type { PcbOp } from "@gavrovesk/hub/design/types";
import { boardPlan } from "@gavrovesk/hub/layout/boardplan";
import { emptyLayout, type LayoutRecord } from "@gavrovesk/hub/layout/model";
import { BoardFile } from "@gavrovesk/kicad/board";
import { copperItems } from "@gavrovesk/kicad/route";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import { describe, expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { boardOf, track as drawn, filled, part, via } from "../../../kicad/test/copper.js";

const board = boardOf(
  part("U1", "0 0", ["A", "0 0"], ["B", "0 3"], ["C", "0 6"]),
  part("U2", "10 0", ["A", "0 0"], ["B", "0 3"], ["C", "0 6"]),
  part("U3", "5 0", ["X", "0 0"], ["X", "0 3"]),
);
const track = (net: string, y: number): PcbOp => ({
  op: "track",
  net,
  path: [
    {
      layer: "F.Cu",
      points: [
        [0, y],
        [10, y],
      ],
    },
  ],
});

function run(
  ops: PcbOp[],
  layout: LayoutRecord = emptyLayout(),
  on = board,
  antennas: string[] = [],
  more: Partial<EditJob> = {},
) {
  const job = {
    design: { pcb: board.file, pro: "amp.kicad_pro" },
    layout,
    ops,
    antennas,
    root: "/nowhere",
    ...more,
  } as unknown as EditJob;
  const project = JSON.stringify({ net_settings: { classes: [{ name: "Default", track_width: 0.25 }] } });
  const start = {
    project: { text: project, hash: "" },
    board: { text: on.text, hash: "" },
    read: on,
    fromEditor: false,
  };
  const hub = { footprint: async (id: string) => `(footprint "${id}" (version 20241229) (layer "F.Cu"))` } as HubCalls;
  return carryOut(job, start, hub, new AbortController().signal);
}

it("sets apart what operations say that changed nothing", async () => {
  const idle: PcbOp[] = [
    { op: "remove_copper", net: "B" },
    { op: "move", ref: "U3", by: [0, 0] },
  ];
  const edited = await run([track("A", -1), ...idle]);
  expect(edited.idle).toEqual(["remove_copper B: no copper to remove", "U3 stands there already"]);
  expect(edited.summary[0]).toMatch(/^track A/);
});

it("tells with a refusal which removals of the call found no copper", async () => {
  const on = boardOf(
    ...["0", "10", "20"].map((x) => part(`J${x}`, `${x} 0`, ["A", "0 0"])),
    ...[drawn("A", "0 0", "10 0"), drawn("A", "10 0", "20 0"), part("R1", "15 5", ["B", "0 0"])],
  );
  const move: PcbOp = { op: "move", ref: "R1", by: [0, -5] };
  const moved = (between: [string, string]) => run([{ op: "remove_copper", net: "A", between }, move], undefined, on);
  await expect(moved(["J0.1", "J20.1"])).rejects.toThrow(
    /a short\. .*\nEarlier in this call: remove_copper A: no copper .*: the tracks lead over J10\.1; remove them from pad to pad\.$/,
  );
  await expect(moved(["J0.1", "J10.1"])).rejects.not.toThrow("Earlier");
  expect((await moved(["J10.1", "J20.1"])).board!.footprint("R1")!.at).toEqual([15, 0]);
});

it("says that the board is as it was where the steps of a call cancel out", async () => {
  const root = scratch("cancel");
  writeFileSync(join(root, board.file), board.text);
  const told = async (...ops: PcbOp[]) => {
    const design = { pcb: board.file, pro: "amp.kicad_pro", sch: null };
    const job = { root, design, ops, layout: emptyLayout(), apply: true } as unknown as EditJob;
    const { result } = await runEdit(job, {} as HubCalls, new AbortController().signal);
    return result.ok && [result.files, result.summary];
  };
  const clear: PcbOp = { op: "remove_copper", net: "A" };
  expect([await told(clear), await told(track("A", -1), clear)]).toEqual([
    [[], ["remove_copper A: no copper to remove"]],
    [[], [expect.stringMatching(/^What this call did cancels out, so that the board is as it was: track A/)]],
  ]);
});

it("names what is in the way of all tracks of a call at once", async () => {
  const refused = run([track("A", 0), track("B", 3), track("C", 6)]);
  await expect(refused).rejects.toThrow(/^Not done: .*\n- segment 1 \(A on .*\n- segment 1 \(B on /s);
  await expect(refused).rejects.not.toThrow(/\(C on /);
});

it("takes a net by the name that KiCad's reports have for it", async () => {
  const on = boardOf(part("U1", "0 0", ["/D{slash}N", "0 0"]), part("U2", "10 0", ["/D{slash}N", "0 0"]));
  const { board: after, nets } = await run([track("/D/N", 0)], emptyLayout(), on);
  expect([copperItems(after!).map(({ net }) => net), [...nets]]).toEqual([["/D{slash}N"], ["/D{slash}N"]]);
});

it("takes a net without its sheet's path where only one can be meant", async () => {
  const ends = (net: string, y: number) => ["0", "10"].map((x) => part(`J${x}${y}`, `${x} ${y}`, [net, "0 0"]));
  const on = boardOf(...ends("/io/VBUS", 0), ...ends("/a/EN", 3), ...ends("/b/EN", 6));
  const { board: after } = await run([track("VBUS", 0)], emptyLayout(), on);
  expect(copperItems(after!).map(({ net }) => net)).toEqual(["/io/VBUS"]);
  await expect(run([track("EN", 3)], emptyLayout(), on)).rejects.toThrow("has no net EN");
});

it("tells whose references made room for a part that was placed beside theirs, and whose show again", async () => {
  const resistor = (ref: string, at: string) =>
    `(footprint "L:R" (layer "F.Cu") (uuid "${ref}") (at ${at})
      (property "Reference" "${ref}" (at 0 -1.3 0) (layer "F.SilkS") (effects (font (size 1 1) (thickness 0.15))))
      (fp_rect (start -1 -0.5) (end 1 0.5) (stroke (width 0.1) (type solid)) (fill no) (layer "F.Fab")))`;
  const edge = '(gr_rect (start 0 0) (end 40 30) (layer "Edge.Cuts"))';
  const on = boardOf(edge, resistor("R1", "10 10"), resistor("R2", "30 20"));
  const edited = await run([{ op: "place", ref: "R2", at: [10, 8.7] }], emptyLayout(), on);
  settlePlaced(edited);
  expect(edited.summary).toEqual(["placed R2 at 10, 8.7", "reference text moved clear of other parts: R1"]);

  const aside = resistor("R3", "20 20")
    .replace("(at 0 -1.3 0)", "(at 0 0 0) (hide yes)")
    .replace("1 1) (thickness 0.15", "0.8 0.8) (thickness 0.12");
  const roomy = await run(
    [{ op: "place", ref: "R2", at: [10, 8.7] }],
    emptyLayout(),
    boardOf(edge, aside, resistor("R2", "30 20")),
  );
  settlePlaced(roomy);
  expect(roomy.summary).toEqual(["placed R2 at 10, 8.7", "reference text shown again, as there is room now: R3"]);
});

it("follows no schematic where there is none", async () => {
  await expect(run([{ op: "sync" }])).rejects.toThrow("Not done: this design has no schematic");
});

it("tells of tracks that lead to a pad which the schematic has on another net now", async () => {
  const refs = ["U1", "C1", "R1"];
  const parts = refs.map((ref, i) => part(ref, `${10 * i} 0`, ["A", "0 0"], ["D", "0 3"], ["", "0 6"]));
  // KiCad gives a track without a net that of the pad that it leads to.
  const tracks = [drawn("A", "10 0", "20 0"), drawn("D", "0 3", "10 3"), drawn("", "0 6", "0 9")];
  const on = boardOf(...parts, drawn("A", "0 0", "10 0"), ...tracks);
  const node = (ref: string, pin = "1") => ({ ref, pin, fn: null, type: "passive" });
  const netlist = {
    parts: on
      .footprints()
      .map(({ reference: ref, libId: footprint, value }) => ({ ref, footprint, value, fields: {} })),
    nets: [
      { name: "B", netClass: null, nodes: ["1", "2", "3"].map((pin) => node("U1", pin)) },
      { name: "A", netClass: null, nodes: [node("C1"), node("R1")] },
      { name: "D", netClass: null, nodes: [node("C1", "2"), node("R1", "2")] },
    ],
  };
  const design = { pcb: on.file, pro: "amp.kicad_pro", sch: "amp.kicad_sch" };
  const warned = async (...ops: PcbOp[]) =>
    (await run([{ op: "sync" }, ...ops], emptyLayout(), on, [], { design, netlist } as unknown as EditJob)).warnings;
  expect(await warned()).toEqual([
    'Shorts, as tracks still lead to pads that are on other nets now: U1 pad 1 (B) at 0, 0 on a track (A) on F.Cu: remove_copper {net: "A", near: "U1"}; U1 pad 2 (B) at 0, 3 on a track (D) on F.Cu: remove_copper {net: "D", near: "U1"}.',
  ]);
  const clearing = ["A", "D"].map((net) => ({ op: "remove_copper", net, near: "U1" }) as const);
  expect(await warned(...clearing)).toEqual([]);

  // One removal takes off what leads to both.
  netlist.nets = [
    { name: "B", netClass: null, nodes: [node("U1"), node("C1")] },
    { name: "A", netClass: null, nodes: [node("R1")] },
    { name: "D", netClass: null, nodes: ["U1", "C1", "R1"].map((ref) => node(ref, "2")) },
  ];
  const [both] = await warned();
  const calls = [...both!.matchAll(/remove_copper \{net: "(\w+)", near: "(\w+)"\}/g)];
  expect(calls).toHaveLength(1);
  expect(
    await warned(...calls.map(([, net, near]) => ({ op: "remove_copper", net: net!, near: near! }) as const)),
  ).toEqual([]);
});

it("leaves the tracks to a part's other pads where it tells how one pad's short ends", async () => {
  const parts = [part("U1", "0 0", ["A", "0 0"], ["A", "0 3"]), part("C1", "10 0", ["A", "0 0"])];
  const bent = [drawn("A", "0 3", "7 3"), drawn("A", "7 3", "10 0")];
  const on = boardOf(...parts, drawn("A", "0 0", "10 0"), ...bent);
  const nets = Object.entries({ A: ["U1.1", "C1.1"], B: ["U1.2"] }).map(([name, pins]) => ({
    ...{ name, netClass: null },
    nodes: pins.map((pin) => ({ ref: pin.slice(0, 2), pin: pin.slice(3), fn: null, type: "passive" })),
  }));
  const netlist = {
    parts: on.footprints().map(({ reference: ref, libId, value }) => ({ ref, footprint: libId, value, fields: {} })),
    nets,
  };
  const design = { pcb: on.file, pro: "amp.kicad_pro", sch: "amp.kicad_sch" };
  const synced = (...ops: PcbOp[]) =>
    run([{ op: "sync" }, ...ops], emptyLayout(), on, [], { design, netlist } as unknown as EditJob);
  expect((await synced()).warnings.join("\n")).toMatch(
    /: remove_copper \{net: "A", at: \[0, 3\], r: 0\.1\}, cleanup \{net: "A"\}\.$/,
  );
  const after = await synced({ op: "remove_copper", net: "A", at: [0, 3], r: 0.1 }, { op: "cleanup", net: "A" });
  expect(after.warnings).toEqual([]);
  expect(copperItems(after.board!).map(({ points }) => points[1])).toEqual([[10, 0]]);
});

it("takes tracks along to the net of the pads that they join, as KiCad does, where another pad keeps theirs", async () => {
  const on = boardOf(...[0, 10, 20].map((x) => part(`U${x}`, `${x} 0`, ["A", "0 0"])), drawn("A", "0 0", "10 0"));
  const parts = ["U0", "U10"].map((ref) => ({ ref, footprint: "L:P", value: "", fields: {} }));
  const nodes = parts.map(({ ref }) => ({ ref, pin: "1", fn: null, type: "passive" }));
  const design = { pcb: on.file, pro: "amp.kicad_pro", sch: "amp.kicad_sch" };
  const job = { design, netlist: { parts, nets: [{ name: "B", netClass: null, nodes }] } } as unknown as EditJob;
  const { board: after, warnings } = await run([{ op: "sync" }], emptyLayout(), on, [], job);
  expect(copperItems(after!).map(({ net }) => net)).toEqual(["B"]);
  expect(warnings).toEqual([]);
});

it("tells which parts were put beside the board, but of none that waits there", async () => {
  const on = boardOf(
    '(gr_rect (start 100 60) (end 160 100) (layer "Edge.Cuts"))',
    ...[part("R1", "120 80", ["A", "0 0"]), part("R2", "0 0", ["B", "0 0"]), part("R3", "0 9", ["C", "0 0"])],
  );
  const { warnings } = await run(
    [
      { op: "place", ref: "R1", at: [20, 20] },
      { op: "place", ref: "R2", at: [110, 70] },
      { op: "move", ref: "R3", by: [5, 0] },
    ],
    emptyLayout(),
    on,
  );
  expect(warnings).toEqual(["Off the board, which reaches from 100, 60 to 160, 100: R1."]);
});

it("tells what a new outline leaves off the board, but not of what the same call brings onto it", async () => {
  const edge = '(gr_rect (start -5 -5) (end 45 25) (layer "Edge.Cuts"))';
  const on = boardOf(edge, ...[0, 30, 40, 60].map((x) => part(`U${x}`, `${x} 0`, ["A", "0 0"])));
  const outline: PcbOp = { op: "outline", shape: "rect", size: [30, 30] };
  const { warnings } = await run([outline, { op: "place", ref: "U30", at: [10, 10] }], emptyLayout(), on);
  expect(warnings).toEqual(["The new outline leaves U40 off the board: draw it larger, or move what belongs on it."]);
  // Before there is one, parts wait anywhere, but holes have their places.
  const bare = boardOf(...["U1", "H1"].map((ref) => part(ref, "0 0", ["A", "0 0"])));
  const first = await run([{ ...outline, origin: [100, 100] }], emptyLayout(), bare);
  expect(first.warnings).toEqual([expect.stringMatching(/^The new outline leaves H1 off the board: /)]);
});

it("draws tracks as the classes are that the same call has changed", async () => {
  const row = { id: "all", kind: "signal", kicad: "Default", nets: ["A"], pairs: [], width: 0.4 };
  const layout = { ...emptyLayout(), classes: [row] } as unknown as LayoutRecord;
  const { board: after } = await run([{ op: "netclasses" }, track("C", 6)], layout);
  expect(copperItems(after!).map(({ width }) => width)).toEqual([0.4]);
});

it.each([
  ["as narrow as the router does, where asked to", false, 0.25, 0.25],
  ["as narrow as what the call took off", true, undefined, 0.25],
  ["as wide as its class, where asked to", true, 0.8, 0.8],
  ["as wide as its class, where nothing stood", false, undefined, 0.8],
])("connects a supply to a pull-up %s", async (_, stood, width, drawnAs) => {
  const row = { id: "p", kind: "power", kicad: "P", nets: ["VOUT"], pairs: [], width: 0.8 };
  const layout = { ...emptyLayout(), classes: [row] } as unknown as LayoutRecord;
  const pullUp = part("R1", "10 0", ["VOUT", "0 0"], ["IO", "3 0"]).replace('"R1")', '"R1") (property "Value" "10k")');
  const thin = stood ? [drawn("VOUT", "0 0", "10 0", { width: 0.25 })] : [];
  const on = boardOf(part("J1", "0 0", ["VOUT", "0 0"]), pullUp, ...thin);
  const connect: PcbOp = {
    op: "connect",
    net: "VOUT",
    from: "J1.1",
    to: "R1.1",
    layer: "F.Cu",
    ...(width && { width }),
  };
  const removed: PcbOp[] = stood ? [{ op: "remove_copper", net: "VOUT", between: ["J1.1", "R1.1"] }] : [];
  const { board: after } = await run([...removed, connect], layout, on);
  expect(copperItems(after!).map(({ width }) => width)).toEqual([drawnAs]);
  // Where a load hangs on the pull-up, its current runs there, too.
  const load = [part("U1", "10 5", ["VOUT", "0 0"]), drawn("VOUT", "10 0", "10 5", { width: 0.8 })];
  const fed = run([...removed, connect], layout, boardOf(part("J1", "0 0", ["VOUT", "0 0"]), pullUp, ...thin, ...load));
  if (drawnAs < 0.8 && width) await expect(fed).rejects.toThrow("VOUT is in a power class");
  else expect(copperItems((await fed).board!).map((item) => item.width)).toEqual([0.8, 0.8]);
});

describe("A track thinner than a heavy net's class", () => {
  // A terminal, a fuse and a switched heater at 10 A; a small converter, a divider and an indicator beside them.
  const value = (text: string, value: string) =>
    text.replace(/\(property "Reference" "\w+"\)/, (own) => `${own} (property "Value" "${value}")`);
  const on = boardOf(
    part("J1", "0 0", ["VIN", "0 0"], ["GND", "0 5"]),
    // A fuse holder has two pins at each end.
    part("F1", "10 0", ["VIN", "0 0"], ["VHEAT", "5 0"], ["VHEAT", "5 -5"]).replace('pad "3"', 'pad "2"'),
    part("J2", "30 0", ["VHEAT", "0 0"], ["HEAT-", "0 -5"]),
    part("Q1", "40 -5", ["HEAT-", "0 0"], ["GND", "0 5"]),
    part(
      "U1",
      "15 20",
      ["VHEAT", "0 0", 1, 'smd rect (layers "F.Cu") (pinfunction "VIN") (pintype "power_in")'],
      ["+5V", "5 0", 1, 'smd rect (layers "F.Cu") (pintype "power_out")'],
    ),
    value(part("R1", "30 20", ["VHEAT", "0 0"], ["FB", "0 5"]), "47k"),
    value(part("R2", "45 20", ["VHEAT", "0 0"], ["LED", "0 5"]), "2k2"),
  );
  const row = (id: string, kind: string, current: number | null, width: number) => ({
    ...{ id, kind, kicad: id, nets: [id], pairs: [], current, width },
  });
  const planned = (five: number | null) =>
    ({
      ...emptyLayout(),
      classes: [
        ...[row("VIN", "power", 10.6, 5.15), row("VHEAT", "power", 10.6, 5.15), row("HEAT-", "high-current", 10, 4.8)],
        row("+5V", "power", five, 0.6),
      ],
    }) as unknown as LayoutRecord;
  const way = (from: string, to: string, points: [number, number][], width?: number): PcbOp => ({
    ...{ op: "track", net: "VHEAT", from, to, path: [{ layer: "F.Cu", points }] },
    ...(width && { width }),
  });
  const heavy = (width?: number) =>
    way(
      "F1.2",
      "J2.1",
      [
        [15, 0],
        [30, 0],
      ],
      width,
    );
  const toConverter = (width: number) =>
    way(
      "F1.2",
      "U1.1",
      [
        [15, 0],
        [15, 20],
      ],
      width,
    );

  it.each<[string, PcbOp[], RegExp | null, number?, string?]>([
    ["the way to a converter that takes little", [heavy(), toConverter(1)], null],
    ["the same before the heavy way is drawn", [toConverter(1), heavy()], null],
    [
      "the ways to a divider and an indicator",
      [
        heavy(),
        way(
          "J2.1",
          "R1.1",
          [
            [30, 0],
            [30, 20],
          ],
          0.3,
        ),
        way(
          "R1.1",
          "R2.1",
          [
            [30, 20],
            [45, 20],
          ],
          0.3,
        ),
      ],
      null,
    ],
    ["the heavy way", [heavy(1)], /at least 5.15 mm wide; .* 10 A/],
    [
      "the heavy way by a light part",
      [
        way(
          "F1.2",
          "R1.1",
          [
            [15, 0],
            [15, 5],
            [30, 20],
          ],
          1,
        ),
        way("R1.1", "J2.1", [
          [30, 20],
          [30, 0],
        ]),
      ],
      /10 A/,
    ],
    [
      "a branch thinner than it needs",
      [heavy(), toConverter(0.5)],
      /Up to 3 A may flow there, which take 0.9 mm on F.Cu/,
      3,
    ],
    [
      "a branch of which nobody knows",
      [heavy(), toConverter(1)],
      /how much of its 10.6 A U1 takes there is not known; .* Record the current of \+5V/,
      0,
    ],
    ["a branch of which only the Brief tells", [heavy(), toConverter(1)], null, 0, "VHEAT · 0.6 A"],
  ])("is judged by what can flow there: %s", async (_, ops, refusal, five = 0.6, told = "") => {
    const brief = { diagrams: [{ mermaid: `F1 -->|${told}| U1` }], functions: [] } as unknown as Brief;
    const drawn = run(ops, boardPlan(planned(five || null), brief), on);
    if (refusal) await expect(drawn).rejects.toThrow(refusal);
    else expect(copperItems((await drawn).board!)).toHaveLength(ops.length);
  });
});

it.each<[string, PcbOp]>([
  ["moves", { op: "move", ref: "", by: [0, 5], tracks: "remove" }],
  ["is cleared", { op: "remove_copper", near: "" }],
  ["has its net tidied", { op: "cleanup", net: "ANT" }],
])("leaves an antenna's arm where the part at its foot %s", async (_, op) => {
  const left = async (ref: string, antennas?: string[]) => {
    const tracks = [drawn("ANT", "0 0", "-5 0"), drawn("ANT", "0 0", "0 -6"), drawn("ANT", "0 -6", "12 -6")];
    const on = boardOf(part(ref, "0 0", ["ANT", "0 0"]), part("C1", "-5 0", ["ANT", "0 0"]), ...tracks);
    const named = { ...op, ...("ref" in op && { ref }), ...("near" in op && { near: ref }) } as PcbOp;
    const { board: after, warnings } = await run([named], emptyLayout(), on, antennas);
    const told = warnings.some((line) =>
      line.startsWith(`The antenna’s arm on ANT stays where it is, though it ends on ${ref}.`),
    );
    return [copperItems(after!).filter(({ uuid }) => uuid.includes("0 -6")).length, told];
  };
  const isTold = op.op !== "cleanup";
  expect([await left("AE1"), await left("L1", ["ANT"]), await left("L1")]).toEqual([
    [2, isTold],
    [2, isTold],
    [0, false],
  ]);
});

it("keeps parts out of an antenna's field only as long as the call leaves the arm there", async () => {
  const resistors = ["R1", "R2", "R3"].map((ref, i) => part(ref, `${10 * i} 60`, ["A", "0 0"], ["GND", "2 0"]));
  const on = boardOf(
    '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))',
    ...[part("U1", "34 6", ["A", "0 0"]), part("L1", "20 14", ["ANT", "0 0"]), ...resistors],
    ...[drawn("ANT", "20 14", "20 4"), drawn("ANT", "20 4", "40 4"), filled("GND", "B.Cu", "plane", 0, 10, 60, 40)],
  );
  const near = (ref: string): PcbOp => ({ op: "place_near", ref, anchor: "U1.1" });
  const ops = [near("R1"), near("R2"), { op: "remove_copper", net: "ANT" } as PcbOp, near("R3")];
  const { board: after } = await run(ops, emptyLayout(), on, ["ANT"]);
  expect(["R1", "R2", "R3"].map((ref) => after!.footprint(ref)!.at[1] > 9)).toEqual([true, true, false]);
});

it("tells of an antenna's feed between a part and the pin that it was put near", async () => {
  const ends = [2, 38].map((y, i) => part(`J${i}`, `23 ${y}`, ["RF", "0 0", 0.2]));
  const placed = async (left: number) => {
    const outline = `(gr_rect (start ${left} 0) (end 60 40) (layer "Edge.Cuts"))`;
    const parts = [part("U1", "22 20", ["A", "0 0", 0.3]), part("R1", "50 60", ["A", "0 0"], ["B", "2 0"])];
    const layout = { ...emptyLayout(), classes: [{ id: "rf", kind: "rf", nets: ["RF"] }] } as unknown as LayoutRecord;
    return run([{ op: "place_near", ref: "R1", anchor: "U1.1" }], layout, boardOf(outline, ...parts, ...ends));
  };
  expect((await placed(21)).warnings).toEqual([expect.stringMatching(/^RF, .* lies between R1 and U1\.1:/)]);
  expect((await placed(0)).warnings).toEqual([]);
});

it("tells which part found no room beside its pin", async () => {
  const warned = async (half: number) => {
    const yard = `(fp_rect (start -${half} -${half}) (end ${half} ${half}) (layer "F.CrtYd")))`;
    const chip = part("U1", "30 20", ["A", "0 0"]).replace(/\)$/, yard);
    const on = boardOf(
      '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))',
      ...[chip, part("C1", "50 60", ["A", "0 0"], ["G", "2 0"])],
    );
    return (await run([{ op: "place_near", ref: "C1", anchor: "U1.1" }], emptyLayout(), on)).warnings;
  };
  expect(await warned(2)).toEqual([]);
  expect(await warned(9)).toEqual([
    expect.stringMatching(/^Not beside the pin served: C1 \((9|10)\.?\d* mm from U1\.1\)/),
  ]);
});

it("moves no part that stands already where it is wanted, and leaves its copper", async () => {
  const outline = '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))';
  const on = boardOf(
    outline,
    part("U1", "20 20", ["A", "0 0"], ["B", "0 8"]),
    ...["C1", "C2"].map((ref, i) => part(ref, `${10 * i} 60`, [i ? "B" : "A", "0 0"], ["G", "2 0"])),
  );
  const near = (ref: string, anchor: string) => ({ op: "place_near", ref, anchor }) as const;
  const ops = [near("C1", "U1.1"), near("C2", "U1.2")];
  const { board: placed, ops: done } = await run([...ops, ...ops], emptyLayout(), on);
  const [c1, c2] = ["C1", "C2"].map((ref) => placed!.footprint(ref)!);
  // Made again where others have changed the board, another place would be found.
  expect(done[2]).toMatchObject({ op: "place", ref: "C1", at: c1!.at, rotation: c1!.angle });
  const lines = [c1!, c2!].map(({ pads }, i) => drawn(i ? "B" : "A", pads[0]!.at.join(" "), `20 ${20 + 8 * i}`));
  const routed = new BoardFile(placed!.file, placed!.text.replace(/\)\s*$/, `${lines.join("\n")}\n)`));
  const { at, angle: rotation } = c1!;
  const tracksAfter = async (...ops: PcbOp[]) => {
    const { board: after, summary } = await run(ops, emptyLayout(), routed);
    return [copperItems(after!).map(({ net }) => net), summary.filter((line) => /C1/.test(line))];
  };
  for (const tracks of ["remove", "leave", undefined] as const) {
    const how = tracks && { tracks };
    const there: PcbOp[] = [
      { op: "place", ref: "C1", at, rotation, ...how },
      { op: "move", ref: "C1", by: [0, 0], ...how },
      { ...ops[0]!, ...how },
    ];
    for (const op of there) expect(await tracksAfter(op)).toEqual([["A", "B"], ["C1 stands there already"]]);
  }
  // The reason is kept in the layout plan, and what that says of the part's edge with it.
  const toRecord = async (op: PcbOp, edges: object[] = []) => {
    const { summary } = await run([op], { ...emptyLayout(), edges } as never, routed);
    return summary.join().replace(/^.*layout_edit edge /, "");
  };
  const again: PcbOp = { op: "place", ref: "C1", at, rotation, reason: "Beside the lid" };
  expect([await toRecord(again), await toRecord(again, [{ id: "C1", edge: "left" }])]).toEqual([
    '{id: "C1", edge: null, reason}',
    '{id: "C1", reason}',
  ]);
  expect(await toRecord(again, [{ id: "C1", edge: null, reason: "Beside the lid" }])).toBe("C1 stands there already");
  // Of a block, only the tracks of what moves go.
  const block = (...ops: PcbOp[]) => ops.map((op) => ({ ...op, tracks: "remove", arranged: true }) as PcbOp);
  expect(await tracksAfter(...block(...ops))).toEqual([["A", "B"], []]);
  const beside = block({ op: "place", ref: "C1", at: [at[0] + 0.001, at[1]], rotation });
  expect(await tracksAfter(...beside)).toEqual([["A", "B"], []]);
  expect(await tracksAfter(...block(ops[0]!, { op: "place", ref: "C2", at: [50, 30] }))).toEqual([["A"], []]);
  // Of those of what stays, only what others come to lie on goes, from pad to pad.
  const [x, y] = c1!.pads[1]!.at;
  const far = [
    part("J1", `${x} 38`, ["G", "0 0"]),
    drawn("G", `${x} ${y}`, `${x} 30`),
    drawn("G", `${x} 30`, `${x} 38`),
  ];
  const led = new BoardFile(routed.file, routed.text.replace(/\)\s*$/, `${far.join("\n")}\n)`));
  const over = await run(block(ops[0]!, { op: "place", ref: "C2", at: [x, 34] }), emptyLayout(), led);
  expect(copperItems(over.board!).map(({ net }) => net)).toEqual(["A"]);
});

it("tells of a track that was left on another pad, of which KiCad says nothing", async () => {
  const other = [part("U1", "5 20", ["C", "0 0"]), drawn("C", "5 0", "5 20")];
  const on = boardOf(part("C1", "10 10", ["A", "0 0"], ["B", "2 0"]), drawn("A", "10 10", "10 20"), ...other);
  const warned = async (x: number) =>
    (await run([{ op: "move", ref: "C1", by: [x, 0], tracks: "leave" }], emptyLayout(), on)).warnings.join("\n");
  expect(await warned(-5)).toMatch(
    /^A short: C1 pad 1 \(A\) at 5, 10 on a track \(C\) on F\.Cu\. Take that copper off/,
  );
  expect(await warned(-2)).toContain("Left on another pad’s copper: C1 pad 2 (B) at 10, 10 on a track (A) on F.Cu.");
  expect(await warned(0.1)).not.toContain("Left on");
});

it("tells of a pad that was put over a via's hole, but of none that was there, is wide, or has a filled one", async () => {
  const warned = async (size: number, from = 10, ordered = "") => {
    const hole = via("A", "20 10").replace(/\)$/, `${ordered})`);
    const on = boardOf(part("C1", `${from} 10`, ["A", "0 0", size]), hole);
    return (await run([{ op: "place", ref: "C1", at: [20, 10.1], tracks: "leave" }], emptyLayout(), on)).warnings.join(
      "\n",
    );
  };
  expect(await warned(1)).toContain("Over a via’s hole, into which the solder runs: C1.1 (20, 10).");
  for (const silent of [warned(2), warned(1, 20), warned(1, 10, "(filling yes)")])
    expect(await silent).not.toContain("Over a via");
});

it("refuses a part on another net's pad, and a hole through one, unless that makes way in the same call", async () => {
  const on = boardOf(
    part("C1", "10 10", ["A", "0 0"], ["B", "2 0"]),
    part("C2", "20 10", ["B", "0 0"], ["A", "2 0"]),
    '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))',
  );
  const place = (ref: string, x: number): PcbOp => ({ op: "place", ref, at: [x, 10] });
  const placed = (...ops: PcbOp[]) => run(ops, emptyLayout(), on);
  await expect(placed(place("C1", 20))).rejects.toThrow("puts C1 pad 1 (A) at 20, 10 on C2 pad 1 (B), a short.");
  await expect(placed({ op: "mounting_hole", at: [20, 10], size: "M2" })).rejects.toThrow("through C2 pad 1 (B)");
  // Pads of one net may overlap.
  for (const ops of [[place("C1", 18)], [place("C1", 20), place("C2", 10)]]) await placed(...ops);
});

it("takes off a track from a part's own pad that this comes to lie on, though another runs close beside it", async () => {
  const ways = [
    ["0 0", "0.9 0", "2.3 1.4", "9 1.4"],
    ["0.4 0", "1.9 1.5", "1.9 6"],
  ];
  const on = boardOf(
    ...ways.map((way, i) => part(`J${i}`, way.at(-1)!, ["V", "0 0"])),
    part("C1", "0 0", ["V", "0 0"], ["G", "3 0"]),
    ...ways.flatMap((way) => way.slice(1).map((to, i) => drawn("V", way[i]!, to, { width: 0.5 }))),
  );
  const { board: after } = await run([{ op: "move", ref: "C1", by: [0, 0.9], tracks: "remove" }], emptyLayout(), on);
  const left = copperItems(after!).map(({ uuid }) => uuid);
  expect([left.includes("2.3 1.4>9 1.4"), left.includes("1.9 1.5>1.9 6")]).toEqual([false, true]);
});

it("takes off what led to several parts of a block alone", async () => {
  const parts = ["U1 0 4", "C1 8 0", "R1 -6 0"].map((each) => part(each.slice(0, 2), each.slice(3), ["A", "0 0"]));
  // Their ends overlap, though none lies in the other.
  const wide = [drawn("A", "-6 0", "0 0", { width: 1.5 }), drawn("A", "1 0", "8 0", { width: 1.5 })];
  const on = boardOf(...parts, ...wide, drawn("A", "0 4", "0 0"));
  const ops = ["U1", "C1"].map((ref): PcbOp => {
    return { op: "move", ref, by: [0, 20], tracks: "remove", arranged: true } as PcbOp;
  });
  const { board: after } = await run(ops, emptyLayout(), on);
  expect(copperItems(after!)).toEqual([]);
});

it.each<[string, string[], PcbOp[]]>([
  ["leaves them", ["0 0>5 0", "5 0>10 0", "10 0>10 -3", "10 -3>20 -3"], [{ op: "move", ref: "C1", by: [0, 1] }]],
  [
    "takes off what its other pad comes to lie on",
    ["0 0>5 0", "10 -3>20 -3"],
    [{ op: "move", ref: "C1", by: [-2, 0] }],
  ],
  [
    "does so, too, where it moves with a block",
    ["0 0>5 0", "10 -3>20 -3"],
    [
      { op: "move", ref: "C1", by: [-2, 0], arranged: true },
      { op: "move", ref: "R1", by: [0, 1], arranged: true },
    ] as PcbOp[],
  ],
])("a part at whose pad tracks join others %s", async (_, left, ops) => {
  const ends = [part("J1", "0 0", ["V", "0 0"]), part("U1", "20 -3", ["V", "0 0"])];
  const moving = [part("R1", "10 9", ["A", "0 0"]), part("C1", "10 0", ["V", "0 0"], ["G", "2 0"])];
  const supply = [drawn("V", "0 0", "5 0"), drawn("V", "5 0", "10 0"), drawn("V", "10 0", "10 -3")];
  const on = boardOf(...ends, ...moving, ...supply, drawn("V", "10 -3", "20 -3"));
  const removing = ops.map((op) => ({ ...op, tracks: "remove" }) as PcbOp);
  const { board: after, summary, unasked, warnings } = await run(removing, emptyLayout(), on);
  expect([copperItems(after!).map(({ uuid }) => uuid), warnings]).toEqual([left, []]);
  expect(unasked).toEqual(summary.filter((line) => line.includes("serving")));
  expect(unasked.every((line) => line.includes("serving C1:"))).toBe(true);
});

it("takes off all of the router's ways over a part that comes to lie on one, also where its new pad touches them", async () => {
  const layout = { ...emptyLayout(), classes: [{ id: "v", kind: "power", nets: ["V"], pairs: [], width: 1.8 }] };
  const ends = ["J1 0 0", "U1 40 0"].map((each) => part(each.slice(0, 2), each.slice(3), ["V", "0 0"]));
  const on = boardOf(...ends, part("C1", "20 0", ["V", "0 0"], ["G", "-3 1.8"]));
  const way = (from: number): PcbOp => {
    const points: [number, number][] = [
      [from, 0],
      [from + 20, 0],
    ];
    return { op: "track", net: "V", routed: true, path: [{ layer: "F.Cu", points }] };
  };
  const { board: joined } = await run([way(0), way(20)], layout as never, on);
  const left = async (y: number) => {
    const { board } = await run([{ op: "move", ref: "C1", by: [0, y], tracks: "remove" }], layout as never, joined!);
    return copperItems(board!).length;
  };
  expect([await left(0.5), await left(-1.2)]).toEqual([2, 0]);
});
