import { partsApart } from "@gavrovesk/hub/design/pcbedit/apart";
import { syncOps } from "@gavrovesk/hub/design/pcbedit/sync";
import { boardFollows } from "@gavrovesk/hub/design/schedit";
import { BoardFile } from "@gavrovesk/kicad/board";
import { editBoard } from "@gavrovesk/kicad/pcbsync";
import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import { expect, test } from "vitest";

/** A footprint by reference, value, symbol path and the nets of its pads. */
const placed = (ref: string, value: string, path: string, ...nets: string[]) =>
  `(footprint "L:R" (layer "F.Cu") (at 0 0) ${path && `(path "/${path}")`} (attr smd)
    (property "Reference" "${ref}") (property "Value" "${value}")
    ${nets.map((net, i) => `(pad "${i + 1}" smd rect (at ${i} 0) (size 1 1) (layers "F.Cu") (net "${net}"))`).join("")})`;

const part = (ref: string, value: string, path: string, ...nets: string[]) => ({ ref, value, path, nets });

const boardOf = (footprints: string[]) =>
  new BoardFile("b.kicad_pcb", `(kicad_pcb (version 20260206) ${footprints.join("\n")})`);

function netlistOf(parts: ReturnType<typeof part>[], more: Partial<NetlistPart> = {}): Netlist {
  const names = [...new Set(parts.flatMap(({ nets }) => nets))];
  // KiCad lists parts of one reference once
  const listed = parts.filter(({ ref }, i) => parts.findIndex((other) => other.ref === ref) === i);
  return {
    parts: listed.map(({ ref, value, path }) => ({
      ...{ ref, value, footprint: "L:R", sheet: null, fields: {} },
      ...(path && { path: `/${path}` }),
      ...more,
    })),
    nets: names.map((name) => ({
      name,
      netClass: null,
      nodes: parts.flatMap(({ ref, nets }) =>
        nets.flatMap((net, i) => (net === name ? { ref, pin: String(i + 1), fn: null, type: "passive" } : [])),
      ),
    })),
  };
}

async function plan(footprints: string[], parts: ReturnType<typeof part>[], more?: Partial<NetlistPart>) {
  const netlist = netlistOf(parts, more);
  const { ops, notes } = await syncOps(boardOf(footprints), netlist, async (id) =>
    id === "L:R" ? '(footprint "R")' : null,
  );
  return { ops, notes };
}

const renames = (...pairs: [string, string][]) => pairs.map(([ref, to]) => ({ op: "rename", ref, to }));

test("renames footprints with their symbols, in place", async () => {
  const { ops, notes } = await plan(
    [placed("R2", "1k", "a", "A"), placed("R1", "1k", "b", "B")],
    [part("R1", "1k", "a", "A"), part("R2", "1k", "b", "B")],
  );
  expect(ops).toEqual(renames(["R2", "R2~sync"], ["R1", "R1~sync"], ["R2~sync", "R1"], ["R1~sync", "R2"]));
  expect(notes).toEqual([
    "R2 renamed R1 (the same symbol, annotated again).",
    "R1 renamed R2 (the same symbol, annotated again).",
  ]);
});

test("leaves every footprint whose reference another one keeps", async () => {
  // R1 is to become R2, R2 to become R3, and R3 is a stranger that stays.
  const { ops, notes } = await plan(
    [placed("R1", "1k", "a", "X"), placed("R2", "1k", "b", "B"), placed("R3", "9k", "c", "C")],
    [part("R2", "2k", "a", "A"), part("R3", "1k", "b", "B")],
  );
  expect(ops).toEqual([]);
  expect(notes).toEqual([
    expect.stringContaining("R2 is R3 in the schematic, but R3 is another footprint"),
    expect.stringContaining("R1 is R2 in the schematic, but R2 is another footprint"),
    expect.stringContaining("R3 has no part in the schematic"),
  ]);
});

test("tells a part without a footprint from one that is gone", async () => {
  const board = [placed("R1", "1k", "a", "A"), placed("R2", "1k", "b", "B")];
  const parts = [part("R1", "1k", "a", "A"), part("R10", "1k", "d"), part("R9", "1k", "e")];
  const { ops, notes } = await plan(board, parts, { footprint: "" });
  expect(ops).toEqual([]);
  expect(notes).toEqual([
    expect.stringMatching(/^Without a footprint in the schematic, these keep theirs on the board: R1 \(L:R\)\. /),
    expect.stringMatching(
      /^R2 has no part in the schematic, or one with “Exclude from board” ticked; remove it in KiCad/,
    ),
    expect.stringMatching(/^Not brought to the board, for lack of a footprint: R9, R10\. Give the symbol one/),
  ]);
});

test("has a part follow whose footprint only the board names", async () => {
  const board = [placed("R1", "1k", "a", "OLD", "A"), placed("R2", "1k", "b", "OLD", "B")];
  const netlist = netlistOf([part("R1", "1k", "a", "NEW", "B"), part("R2", "2k", "b", "NEW", "B")]);
  netlist.parts[0]!.footprint = "";
  const { ops } = await syncOps(boardOf(board), netlist, async () => null);
  expect(ops).toEqual([
    {
      op: "rename_nets",
      renames: new Map([
        ["OLD", "NEW"],
        ["A", "B"],
      ]),
      join: true,
    },
    { op: "set_fields", ref: "R2", fields: new Map([["Value", "2k"]]) },
  ]);
  const apart = partsApart(
    boardOf([placed("R1", "1k", "a", "NEW", "B"), placed("R2", "2k", "b", "NEW", "B")]),
    netlist,
  );
  expect(apart).toEqual([{ ref: "R1", how: ["footprint: R on the board, empty in the schematic"] }]);
  // That alone may be written into the schematic without the board.
  const naming = (footprint: string) => {
    const parts = netlist.parts.map((part) => (part.ref === "R1" ? { ...part, footprint } : part));
    return boardFollows(netlist, { ...netlist, parts }, boardOf(board)).footprints;
  };
  expect([naming("L:R"), naming("L:Q")]).toEqual([[], ["R1"]]);
});

test("has no footprint removed whose part KiCad leaves out of the netlist", async () => {
  const board = new BoardFile("b.kicad_pcb", `(kicad_pcb (version 20260206) ${placed("U6", "ROM", "c", "C")})`);
  const undrawn = [{ ref: "U6", lib: "Old:ROM" }];
  const { notes } = await syncOps(board, { parts: [], nets: [], undrawn }, async () => null);
  expect(notes).toEqual([
    expect.stringMatching(/^The schematic lacks the symbol of U6 \(Old:ROM\), so KiCad leaves it out/),
  ]);
});

test("calls no footprint a stranger while sheets are missing from the netlist", async () => {
  const board = new BoardFile("b.kicad_pcb", `(kicad_pcb (version 20260206) ${placed("R3", "9k", "c", "C")})`);
  expect(await syncOps(board, { parts: [], nets: [] }, async () => null, false)).toEqual({ ops: [], notes: [] });
});

test("brings the fields that KiCad 10 misses on the board", async () => {
  const fields = { "Sim.Library": "buck.lib", Datasheet: "https://example.com" };
  const { ops } = await plan([placed("U1", "1k", "a", "A")], [part("U1", "1k", "a", "A")], { fields });
  expect(ops).toEqual([{ op: "set_fields", ref: "U1", fields: new Map(Object.entries(fields)) }]);
});

test("tells once of footprints that came from a library of another name", async () => {
  const refs = ["R1", "R2"];
  const { notes } = await plan(
    refs.map((ref) => placed(ref, "1k", ref, "A")),
    refs.map((ref) => part(ref, "1k", ref, "A")),
    { footprint: "Moved:R" },
  );
  expect(notes).toEqual([expect.stringMatching(/of one name from different libraries: R1, R2\.$/)]);
});

test("has nets and pads follow the schematic", async () => {
  const { ops } = await plan(
    [placed("R1", "1k", "a", "OLD", "SPLIT"), placed("R2", "1k", "b", "OLD", "SPLIT"), placed("R3", "1k", "c", "GONE")],
    [part("R1", "1k", "a", "NEW", "S1"), part("R2", "2k", "b", "NEW", "S2"), part("R3", "1k", "c")],
    { dnp: true },
  );
  const on = (net: string) => ({ net, pintype: "passive" });
  expect(ops).toEqual([
    { op: "rename_nets", renames: new Map([["OLD", "NEW"]]), join: true },
    { op: "set_pad_nets", ref: "R1", padNets: new Map([["2", on("S1")]]) },
    { op: "set_flags", ref: "R1", dnp: true },
    { op: "set_pad_nets", ref: "R2", padNets: new Map([["2", on("S2")]]) },
    { op: "set_fields", ref: "R2", fields: new Map([["Value", "2k"]]) },
    { op: "set_flags", ref: "R2", dnp: true },
    { op: "set_pad_nets", ref: "R3", padNets: new Map([["1", null]]) },
    { op: "set_flags", ref: "R3", dnp: true },
  ]);
});

test("marks no part on the board that only its value says isn't fitted", async () => {
  const value = "1k DNP";
  const { ops } = await plan([placed("R1", value, "a", "A")], [part("R1", value, "a", "A")], unfittedBy(false, value));
  expect(ops).toEqual([]);
});

test("joins no part that is gone to another net, which has got the name of its own", async () => {
  // R5 is gone from D2, and D1 and D2 have changed names.
  const { ops } = await plan(
    [
      placed("D1", "LED", "a", "Net-(D1-A)"),
      placed("R4", "330", "b", "Net-(D1-A)"),
      placed("D2", "LED", "c", "Net-(D2-A)"),
      placed("R5", "330", "d", "Net-(D2-A)"),
    ],
    [part("D2", "LED", "a", "Net-(D2-A)"), part("R4", "330", "b", "Net-(D2-A)"), part("D1", "LED", "c")],
  );
  const renames = [["Net-(D2-A)", "Net-(D2-A)_old"], ["Net-(D1-A)", "Net-(D2-A)"]] as const; // biome-ignore format: pairs
  expect(ops[0]).toEqual({ op: "rename_nets", renames: new Map(renames), join: true });
});

test("gives the pads of a pin that is marked as not connected a net each, as KiCad does", async () => {
  const type = "passive+no_connect";
  const pad = (uuid: string, x: number, net = "free") =>
    `(pad "MP" smd rect (at ${x} 0) (size 1 1) (layers "F.Cu") (net "${net}") (pintype "${type}") (uuid "${uuid}"))`;
  const socket = (...pads: string[]) =>
    `(kicad_pcb (version 20260206) (footprint "L:R" (layer "F.Cu") (at 0 0) (property "Reference" "J1") (property "Value" "x") ${pads.join(" ")}))`;
  const netlist = {
    parts: [{ ref: "J1", value: "x", footprint: "L:R", sheet: null, fields: {} }],
    nets: [{ name: "free", netClass: null, nodes: [{ ref: "J1", pin: "MP", fn: null, type }] }],
  };
  const synced = async (text: string) => {
    const board = new BoardFile("b.kicad_pcb", text);
    const { ops } = await syncOps(board, netlist, async () => null);
    return { ops, text: editBoard(board, ops).text };
  };
  const nets = (text: string) => new BoardFile("b.kicad_pcb", text).footprint("J1")!.pads.map(({ net }) => net);
  const { text } = await synced(socket(pad("b", 0), pad("a", 3)));
  expect(nets(text)).toEqual(["free_1", "free"]);
  expect((await synced(text)).ops).toEqual([]);
  // a board's copies of a footprint may repeat its uuids
  expect(nets((await synced(socket(pad("a", 0), pad("a", 3)))).text)).toEqual(["free", "free_1"]);
  // pads that touch are joined as they are
  expect((await synced(socket(pad("b", 0), pad("a", 0.5)))).ops).toEqual([]);
});

test("adds what is missing below the board, unless it may be there already", async () => {
  const { ops, notes } = await plan(
    [placed("R1", "1k", "x", "A"), placed("R9", "9k", "", "A")],
    [part("R1", "1k", "a", "A"), part("R2", "1k", "b", "A"), part("R10", "1k", "c"), part("R11", "9k", "")],
  );
  const added = { op: "add_footprint", footprint: "L:R", angle: 0, side: "front" };
  expect(ops).toMatchObject([
    { op: "relink", ref: "R1", path: "/a" },
    { ...added, ref: "R2", at: [0, 10], path: "/b", padNets: new Map([["1", { net: "A", pintype: "passive" }]]) },
    { ...added, ref: "R10", at: [6, 10] },
  ]);
  expect(notes).toEqual([
    "R1 re-linked to its schematic symbol, which replaced the one the board’s footprint was made from.",
    "R11 is not on the board; R9 (the same footprint and value, no part of its own) may be it annotated again. Rename it in KiCad (Update PCB from Schematic), or add R11 there.",
  ]);
  const lost = await plan([], [part("R1", "1k", "a")], { footprint: "L:Lost" });
  expect(lost).toEqual({
    ops: [],
    notes: [
      "R1: L:Lost is in no library Vesk can read. Give the part another footprint (part_swap), or add the library in KiCad and update the PCB from the schematic there.",
    ],
  });
});

test("waits until every part has a reference of its own", async () => {
  const placedOnce = [placed("R1", "1k", "a", "A", "B")];
  const message = (refs: string) => `a reference of its own in the schematic first, and ${refs} may be several parts.`;
  const unnumbered = plan(placedOnce, [part("R1", "1k", "a", "A", "B"), part("R?", "1k", "b", "A")]);
  await expect(unnumbered).rejects.toThrow(message("R?"));
  const twice = plan(placedOnce, [part("R1", "1k", "a", "A", "B"), part("R1", "1k", "b", "B", "C")]);
  await expect(twice).rejects.toThrow(message("R1"));
  // a pin that two units of a part draw, and that is wired at one of them
  const { ops } = await plan(placedOnce, [
    part("R1", "1k", "a", "A", "B"),
    part("R1", "1k", "a", "unconnected-(R1B-Pad1)"),
  ]);
  expect(ops).toEqual([]);
});

test("takes a net that KiCad alone names otherwise for no difference, but one that the board has in two", () => {
  const apart = (...nets: [string, string]) => {
    const board = boardOf([placed("R1", "1k", "a", nets[0], "IN"), placed("R2", "1k", "b", nets[1])]);
    const drawn = netlistOf([part("R1", "1k", "a", "Net-(R1-Pad1)", "OUT"), part("R2", "1k", "b", "Net-(R1-Pad1)")]);
    return partsApart(board, drawn).map(({ ref, how }) => `${ref}: ${how.join("; ")}`);
  };
  const label = "net of pad 2: IN on the board, OUT in the schematic";
  expect(apart("Net-(R2-Pad1)", "Net-(R2-Pad1)")).toEqual([`R1: ${label}`]);
  expect(apart("Net-(R1-Pad1)", "Net-(R2-Pad1)")).toEqual([
    `R1: ${label}`,
    "R2: net of pad 1: Net-(R2-Pad1) on the board, Net-(R1-Pad1) in the schematic",
  ]);
  const none = netlistOf([part("R1", "1k", "a", "unconnected-(R1-Pad1)"), part("R2", "1k", "b", "GND")]);
  const alone = (other: string) =>
    partsApart(boardOf([placed("R1", "1k", "a", "Net-(R1-Pad1)"), placed("R2", "1k", "b", other)]), none);
  expect(alone("GND")).toEqual([]);
  expect(alone("Net-(R1-Pad1)").map(({ ref }) => ref)).toEqual(["R1", "R2"]);
});

test.each([
  ["joined with another part now", [part("Q2", "N", "q2", "Net-(Q2-D)", "Net-(Q2-S)")], "J1.1, J1.2"],
  ["joined with a part that has another number now", [part("Q7", "N", "q1", "Net-(Q7-D)", "Net-(Q7-S)")], null],
])("tells of the old connections of pins that are %s", (_, transistor, pins) => {
  const connector = (nets: string[]) => part("J1", "Plug", "j", ...nets);
  const were = ["Net-(Q1-D)", "Net-(Q1-S)"];
  const board = boardOf([placed("J1", "Plug", "j", ...were), placed("Q1", "N", "q1", ...were)]);
  const before = netlistOf([connector(were), part("Q1", "N", "q1", ...were)]);
  const after = netlistOf([connector(transistor[0]!.nets), ...transistor]);
  const told = boardFollows(before, after, board).notes.flatMap(
    (note) => /old connections of (.*);/.exec(note)?.[1] ?? [],
  );
  expect(told).toEqual(pins === null ? [] : [pins]);
});
