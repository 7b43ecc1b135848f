// How the board, layout and Brief tools keep their answers short, and what they make of lists that KiCad seldom gives.

import { edgeFacts } from "@gavrovesk/hub/layout/edges";
import { n } from "@gavrovesk/hub/layout/markdown";
import {
  edges,
  findingTable,
  near,
  notPlaced,
  padTable,
  partText,
  unrouted,
} from "@gavrovesk/hub/mcp/board-tools/answers";
import { classesText, drcOf, routableText } from "@gavrovesk/hub/mcp/board-tools/get";
import { capped as cappedTable, mm } from "@gavrovesk/hub/mcp/board-tools/tables";
import { clip, host } from "@gavrovesk/hub/mcp/brief-tools/format";
import { capped as cappedSection, groupName } from "@gavrovesk/hub/mcp/layout-tools/format";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import { expect, it } from "vitest";
import { boardOf, filled, part, THROUGH } from "../../../kicad/test/copper.js";

it("cuts tables by fifths, down to one row, and says how to ask for the rest", () => {
  const rows = (count: number, width: number) => Array.from({ length: count }, () => ["x".repeat(width)]);
  const shown = (table: string) => table.split("\n").slice(2);
  // 420 rows of 28 characters with their line breaks would just fit.
  const cut = shown(cappedTable(["A"], rows(1000, 24), "a smaller r"));
  expect([cut.length, cut.at(-1)]).toEqual([410, "+591 more: a smaller r"]);
  const giants = shown(cappedTable(["A"], rows(2, 13_000), "less"));
  expect([giants[0]!.length, giants[1]]).toEqual([13_004, "+1 more: less"]);
  expect(shown(cappedTable(["A"], rows(3, 5), "less"))).toHaveLength(3);
});

it("cuts sections after whole lines, and a first line that is too long at the limit", () => {
  const line = `${"x".repeat(99)}\n`;
  const whole = line.repeat(120);
  expect(cappedSection(whole, "less")).toBe(whole);
  expect(cappedSection(`${whole}y`, "less")).toBe(`${whole.slice(0, -1)}\n+1 more line: less`);
  expect(cappedSection(`${"z".repeat(12_001)}\nend`, "less")).toBe(`${"z".repeat(12_000)}\n+2 more lines: less`);
});

it("writes values, groups, texts and sites in their short forms", () => {
  expect([mm(1.5), mm(2), mm(12.6, 0), mm(-0.001), mm(0.12345, 3)]).toEqual(["1.5", "2", "13", "0", "0.123"]);
  expect([n(null, " A"), n(1.5, " A"), groupName("edges")]).toEqual(["—", "1.5 A", "edges (Outline and edges)"]);
  expect(clip(` a\n ${"b".repeat(300)}`, 20)).toBe(`a ${"b".repeat(17)}…`);
  expect(["https://www.ti.com:8443/a.pdf", "docs/a.pdf", "C:\\a.pdf"].map(host)).toEqual([
    "ti.com:8443",
    "docs/a.pdf",
    "C:\\a.pdf",
  ]);
});

it("sets apart what DRC finds between parts that are not placed yet", () => {
  const box = { x1: 0, y1: 0, x2: 10, y2: 10 };
  const finding = (type: string, ...items: [description: string, x: number | null][]) =>
    ({
      source: "drc",
      type,
      description: "",
      items: items.map(([description, x]) => ({ description, uuid: null, x, y: null })),
    }) as unknown as Finding;
  const findings = [
    finding("between", ["Pad 1 [A] of C1 on F.Cu", 20], ["Pad 2 [B] of C2 on F.Cu", 21]),
    finding("own", ["Pad 1 [A] of U1 on F.Cu", 20], ["Pad 2 [B] of U1 on F.Cu", 21]),
    finding("own text", ["Reference field of U1", 20], ["Segment (on F.Silkscreen of U1)", 21]),
    finding("one", ["Footprint C1", 20]),
    // KiCad reports it of the placed footprint, too.
    finding("lib_footprint_mismatch", ["Footprint U1", 20]),
    finding("half", ["Footprint C1", 20], ["Footprint C2", 5]),
    finding("nowhere", ["Footprint C1", null]),
    finding("invalid_outline", ["PCB", 20]),
    { ...finding("parity", ["Footprint C1", 20]), source: "parity" as const },
  ];
  const types = (outline: typeof box | null) => notPlaced(findings, outline).map(({ type }) => type);
  expect(types(box)).toEqual(["between", "one"]);
  expect(types(null)).toEqual(["between", "one", "half"]);
});

it("tells what an answer leaves out, where it would read as if there were nothing", () => {
  const poured = filled("GND", "B.Cu", "ground", 0, 0, 20, 20);
  const board = boardOf(part("R1", "30 30", ["A", "0 0"]), poured);
  const short = {
    source: "drc",
    type: "shorting_items",
    severity: "error",
    description: "",
    excluded: false,
    items: [],
  };
  const drc = (types: string[] | null, net: string | null) =>
    findingTable(board, [short as unknown as Finding], types, net).split("\n")[0];
  expect([drc(["clearance"], null), drc(null, "A"), drc(null, null)]).toEqual([
    "DRC on amp.kicad_pcb: no findings of clearance, 1 other.",
    "DRC on amp.kicad_pcb: no findings on A, 1 other.",
    "DRC on amp.kicad_pcb: shorting_items 1.",
  ]);
  expect(near(board, [10, 10], 2)).toBe("Nothing within 2 mm of (10, 10) but the pour of GND on B.Cu.");
  expect(near(board, [50, 10], 2)).toBe("Nothing within 2 mm of (50, 10).");
  expect(padTable(board, ["R1", "R9"], null)).toMatch(/^Not on the board: R9\.\n\| Pad /);
});

it("tells what the DRC found around a change of a large board, though not of the whole", () => {
  const found = (source: Finding["source"], ...problems: string[]) => {
    const finding: Finding = {
      source,
      severity: "error",
      type: "hole_clearance",
      description: "",
      excluded: false,
      file: null,
      items: [],
    };
    const checks = { findings: [finding], problems: problems.map((text) => ({ check: "drc" as const, text })) };
    const { findings, around } = drcOf({ checks, problems: [] });
    return [findings?.length, around?.length];
  };
  expect([found("drc"), found("drc", "only within 10 mm"), found("erc", "kicad-cli failed")]).toEqual([
    [1, undefined],
    [undefined, 1],
    [undefined, undefined],
  ]);
});

it("says how to ask for the findings of a kind that one answer can't hold, and answers that", () => {
  const findings = Array.from(
    { length: 200 },
    (_, i): Finding => ({
      ...{ source: "drc", type: "length_out_of_range", severity: "error", description: "Out of range ".repeat(9) },
      ...{
        excluded: false,
        file: null,
        items: [{ description: `Pad 1 [/D${i}] of U1`, uuid: null, x: null, y: null }],
      },
    }),
  );
  const told = (types: string[] | null, net: string | null) => findingTable(boardOf(""), findings, types, net);
  expect(told(null, null)).toContain("more: board_get findings {types}");
  expect(told(["length_out_of_range"], null)).toContain("more: board_get findings {types, net}");
  expect(told(["length_out_of_range"], "/D199").match(/\/D\d+/g)).toEqual(["/D199"]);
});

it("counts KiCad's open connections of the net that is asked for, and not of those whose names hold its", () => {
  const open = ["GND", "GND", "GNDA", "/GND_SENSE"].map(
    (net): Finding => ({
      ...{ source: "unconnected", type: "unconnected_items", severity: "error", description: "Missing connection" },
      ...{ excluded: false, file: null },
      items: [1, 2].map((pin) => ({ description: `Pad ${pin} [${net}] of U1 on F.Cu`, uuid: null, x: 0, y: 0 })),
    }),
  );
  const told = (net: string | null) => unrouted(boardOf(""), net, open);
  expect([told("GND"), told(null)].map((text) => /DRC: (\d+)/.exec(text)![1])).toEqual(["2", "4"]);
});

it("names what is in the router's way most often, each part once for a connection", () => {
  const failed = Array.from({ length: 21 }, (_, i) => ({
    net: "A",
    from: `R${i}.1`,
    to: "U1.1",
    why: "no way",
    obstacles: i === 0 ? [] : ["U2 pad 1 (B)", "U2 pad 2 (C)", ...(i > 18 ? ["J1 pad 3"] : [])],
  }));
  const lines = routableText({ layers: ["F.Cu", "B.Cu"], total: 22, drawn: 1, failed }, null).split("\n");
  expect(lines).toHaveLength(24);
  expect(lines.slice(0, 3)).toEqual([
    "Vesk's router, nothing written, on F.Cu and B.Cu: it can draw 1 of 22 open connections; 21 stuck.",
    "- A R0.1 → U1.1: no way",
    "- A R1.1 → U1.1: no way (near U2 pad 1 (B); U2 pad 2 (C))",
  ]);
  expect(lines.slice(21, 23)).toEqual(["and 1 more", "In the way most often: U2 (20), J1 (2)."]);
  // A step draws what this leaves, as it may move tracks.
  const closed = failed.slice(0, 2).map((each, i) => ({ ...each, ...(i === 0 && { closedBy: ["B", "C"] }) }));
  expect(routableText({ layers: ["F.Cu"], total: 2, drawn: 0, failed: closed }, null)).toContain(
    "Tried beside all tracks as they run now: those of B, C close off A. route_step also has tracks make room, and may draw this.",
  );
});

it("compares KiCad's net classes with the layout's", () => {
  const kicadClasses = new Map([
    ["N10", ["Power"]],
    ["N2", []],
    ["N3", ["Fast", "Default"]],
    ["N4", ["Mains"]],
  ]);
  const row = (id: string, kicad: string, ...nets: string[]) => ({ id, kicad, nets, clearance: 3 });
  const written = [
    { name: "Power", clearance: 3 },
    { name: "Mains", clearance: 0.2 },
  ];
  const classes = [
    row("power", "Power", "N10"),
    row("rf", "RF", "N3"),
    row("mains", "Mains", "N4"),
  ] as unknown as Parameters<typeof classesText>[1]["classes"];
  expect(classesText({ kicadClasses, classSource: "pcbnew", classes: written }, { classes }).split("\n")).toEqual([
    "Read from KiCad: pcbnew.",
    "KiCad has other values than the table: Mains: clearance 0.2 (the table: 3).",
    "| Net | KiCad | Layout | State |",
    "| --- | --- | --- | --- |",
    "| N2 |  | — | not in the table |",
    "| N3 | Fast, Default | rf → RF | differs |",
    "| N4 | Mains | mains → Mains | its class, other values |",
    "| N10 | Power | power → Power | as the table |",
  ]);
});

it("tells of a reference that several footprints have, as stitching vias do", () => {
  const vias = ["1 1", "5 1"].map((at) => part("V1", at, ["GND", "0 0"]));
  const told = (...parts: string[]) => partText(boardOf(...parts), "V1").split("\n")[1]!;
  expect(told(vias[0]!)).toMatch(/^At 1, 1/);
  expect(told(...vias)).toMatch(/^The first of 2 footprints with this reference\. /);
});

it("calls a pad's pin what the symbol calls it, without the number that KiCad 10 appends", () => {
  const named = ["RO_1", "~{RE}_2"].map((fn): [string, string, number, string] => [
    "A",
    "0 0",
    1,
    `smd rect (layers "F.Cu") (pinfunction "${fn}")`,
  ]);
  expect(partText(boardOf(part("U1", "1 1", ...named)), "U1")).toMatch(/^\| 1 \| RO \|.*\n\| 2 \| ~\{RE\} \|/m);
});

it("names the mounting holes near an edge, to which nothing is fitted", () => {
  const outline = '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))';
  const hole = part("MT1", "57 37", ["GND", "0 0", 5, THROUGH]);
  const unplated = (ref: string, at: string, room: string) =>
    part(ref, at, ["", "0 0", 3, `np_thru_hole circle (layers "*.Mask")`]).replace(
      /\)$/,
      `(fp_circle (center 0 0) (end ${room} 0) (layer "F.CrtYd")))`,
    );
  const inside = [unplated("MT2", "4 4", "3.4"), unplated("MT3", "20 20", "3.4")];
  const resistor = part("R1", "30 20", ["A", "0 0"]);
  expect(edges(boardOf(outline, hole, ...inside, resistor))).toMatch(/aren’t fitted: MT1, MT2\.$/m);
});

it("tells of a part over the edge, and of one that only its courtyard reaches past", () => {
  const box = (layer: string, x1: number) => `(fp_rect (start ${x1} -1) (end 3 1) (layer "${layer}"))`;
  const drawn = (ref: string, at: string, body: number) =>
    part(ref, at, ["A", "0 0"]).replace(/\)$/, `${box("F.CrtYd", -3)}${box("F.Fab", body)})`);
  const board = boardOf(
    '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))',
    drawn("J1", "2 10", -1.5),
    drawn("J2", "2 20", -2.6),
  );
  expect(edges(board)).toMatch(
    /^Overhangs: left 0\.6 mm \(J2\)\.\nPast the edge with the courtyard alone: left 1 mm \(J1\)\.$/m,
  );
});

it("measures to all the copper of a custom pad, as an antenna has it, not to its anchor", () => {
  const outline = `(gr_rect (start 0 0) (end 40 40) (layer "Edge.Cuts"))`;
  const arm = 'smd custom (layers "F.Cu") (primitives (gr_line (start 0 0) (end 0 -8) (width 0.4)))';
  const board = (y: number) => boardOf(outline, part("AE1", `20 ${y}`, ["ANT", "0 0", 1, arm]));
  expect(near(board(20), [21, 13], 1)).toMatch(/^\| pad \| AE1\.1 \| .* \| 0\.8 \|$/m);
  expect(partText(board(20), "AE1")).toContain("| 20, 20 | 1 × 8.7 |");
  expect(edgeFacts(board(20)).candidates).toMatchObject([{ edge: "top", inset: 11.8, padsInside: true }]);
  expect(edgeFacts(board(5)).candidates).toMatchObject([{ edge: "top", inset: -3.2, padsInside: false }]);
  expect(edges(board(10))).toContain("there: top 1 (the nearest 1.8 mm inside).");
  expect(edges(board(5))).toMatch(/there: top 1 \(reaching 3\.2 mm past it\)[\s\S]*Overhangs: top 3\.2 mm \(AE1\)\.$/m);
});
