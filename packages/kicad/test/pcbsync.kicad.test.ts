/*
 * Runs board edits from editBoard and editItems through KiCad's own pcbnew and checks that KiCad
 * agrees with the result. Real library footprints are placed on an empty board, and judged writes
 * the edited text to a scratch file, lets KiCad load and save it, and hands back the re-read board
 * with KiCad's pad nets. Each test builds its next edit on such a saved board, so the steps within
 * a test depend on their order. Refused edits are tested at the end by their messages.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { textOf } from "@gavrovesk/kicad/cst";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { type AddFootprintOp, type BoardEditResult, type BoardOp, editBoard } from "@gavrovesk/kicad/pcbsync";
import { expect, test } from "vitest";
import { emptyBoard, FOOTPRINTS, pcbnew, scratch } from "../../../testing/kicad.js";

/**
 * Turns Library:Name into the path of a file in KiCad's layout, so R is read from
 * Resistor_SMD.pretty/R_0805_2012Metric.kicad_mod.
 */
const library = (name: string) => readFileSync(join(FOOTPRINTS, `${name.replace(":", ".pretty/")}.kicad_mod`), "utf8");
const R = "Resistor_SMD:R_0805_2012Metric";
const R1206 = "Resistor_SMD:R_1206_3216Metric";
const HEADER = "Connector_PinHeader_2.54mm:PinHeader_1x03_P2.54mm_Vertical";

const PATH = "/0f5f6c1e-6a4f-4d3c-8ad4-1d5fd4ad2c11";
const NEW_PATH = "/5b0b2a9e-33a8-4d0c-9d61-0d7a3f1d9c22";

/**
 * The reference alone decides the pose: R2 is turned by 90 degrees and R3 lies on the back. Nets
 * go to pads 1, 2, 3 in the order given, so "GND", "VCC" puts pad 1 on GND and pad 2 on VCC.
 */
const added = (ref: string, footprint: string, at: [number, number], ...nets: string[]): AddFootprintOp => ({
  op: "add_footprint",
  ref,
  footprint,
  libText: library(footprint),
  at,
  angle: ref === "R2" ? 90 : 0,
  side: ref === "R3" ? "back" : "front",
  value: footprint.slice(footprint.indexOf(":") + 1),
  fields: new Map([["Maker", "none"]]),
  path: PATH,
  sheetname: "/",
  sheetfile: "amp.kicad_sch",
  padNets: new Map(nets.map((net, i) => [String(i + 1), { net, pinfunction: "A", pintype: "passive" }])),
});

const footprintTexts = (board: BoardFile) => board.footprints().map(({ node }) => textOf(board.text, node));

/** The board after an edit, as our reader sees it once KiCad has saved it, with KiCad's map from pads to nets. */
function judged(before: BoardFile, result: BoardEditResult): { board: BoardFile; pads: Record<string, string> } {
  const file = join(scratch("sync"), "amp.kicad_pcb");
  writeFileSync(file, result.text);
  const script = `
board = pcbnew.LoadBoard(sys.argv[1])
print(json.dumps({f.GetReference() + "." + p.GetNumber(): p.GetNetname() for f in board.GetFootprints() for p in f.Pads()}))
pcbnew.SaveBoard(sys.argv[1], board, True)
`;
  const pads = JSON.parse(pcbnew(script, file));
  // This read must follow the pcbnew call, because the script saves over the file it loaded.
  const saved = new BoardFile(before.file, readFileSync(file, "utf8"));
  // Where tracks lie on pads of other nets, KiCad puts them on these nets as it loads the board.
  if (result.unconnected.length === 0) expect(saved.text).toBe(result.text);
  // Footprints are compared even when the whole text is not, as after the swap below, which leaves
  // three open track ends.
  expect(footprintTexts(saved)).toEqual(footprintTexts(new BoardFile(before.file, result.text)));
  // A promise of no net is null here, while KiCad names the net of an unconnected pad with an
  // empty string.
  for (const promise of result.expect)
    if (promise.kind === "pad-net") expect(pads[`${promise.ref}.${promise.pad}`]).toBe(promise.net ?? "");
  return { board: saved, pads };
}

test("KiCad has the nets and footprints that the schematic's changes ask for", () => {
  const blank = new BoardFile("amp.kicad_pcb", emptyBoard());
  const parts = editBoard(blank, [
    added("R1", R, [10, 10], "GND", "VCC"),
    added("R2", R, [20, 10], "OUT", "VCC"),
    added("R3", R, [30, 10], "GND", "OUT"),
    added("J1", HEADER, [40, 10], "GND", "OUT", "IN"),
  ]);
  expect(parts.summary).toEqual([
    `added R1 (${R}) at 10, 10`,
    `added R2 (${R}) at 20, 10`,
    `added R3 (${R}) at 30, 10`,
    `added J1 (${HEADER}) at 40, 10`,
    "added nets GND, VCC, OUT, IN",
  ]);
  let { board, pads } = judged(blank, parts);
  const first = { "R1.1": "GND", "R1.2": "VCC", "R2.1": "OUT", "R2.2": "VCC", "R3.1": "GND", "R3.2": "OUT" };
  expect(pads).toEqual({ ...first, "J1.1": "GND", "J1.2": "OUT", "J1.3": "IN" });

  // Two nets exchange their names, a third joins one of them, and a fourth goes.
  const ops: BoardOp[] = [
    { op: "rename_nets", join: true, renames: new Map([["GND", "VCC"], ["VCC", "GND"], ["IN", "OUT"]]) }, // biome-ignore format: a table
    { op: "set_pad_nets", ref: "R2", padNets: new Map([["1", null], ["2", { net: "NEW", pintype: "input" }]]) }, // biome-ignore format: a table
    { op: "rename", ref: "R1", to: "R1~sync" },
    { op: "rename", ref: "R3", to: "R3~sync" },
    { op: "rename", ref: "R3~sync", to: "R1" },
    { op: "rename", ref: "R1~sync", to: "R3" },
    { op: "relink", ref: "R1", path: NEW_PATH, sheetfile: "b.kicad_sch" },
    { op: "set_flags", ref: "R1", dnp: true, excludeFromBom: false },
    { op: "set_fields", ref: "R1", fields: new Map([["Value", "1k"], ["Maker", null], ["Rating", '0.1 "W"'], ["Datasheet", null]]) }, // biome-ignore format: a table
  ];
  // The operations apply in order. R1 and R3 trade references by way of the ~sync names, since a
  // rename to a reference in use is refused, so every later operation on R1 changes the former R3.
  const nets = editBoard(board, ops);
  expect(nets.summary).toEqual([
    "renamed net GND to VCC",
    "renamed net VCC to GND",
    "joined net IN to OUT",
    "set nets on 2 pads of R2",
    "renamed R3 R1",
    "renamed R1 R3",
    "re-linked R1 to its schematic symbol",
    "set do not populate on R1",
    "set Value, Rating on R1",
    "removed Maker on R1",
    "added net NEW",
    ...(board.syntax === 9 ? ["removed unused net IN"] : []),
  ]);
  ({ board, pads } = judged(board, nets));
  // The net renames act all at once; one after another, GND would become VCC and then GND again.
  // R3 is the former R1, so its pad 1 goes from GND to VCC and its pad 2 from VCC to GND.
  const second = { "R3.1": "VCC", "R3.2": "GND", "R2.1": "", "R2.2": "NEW", "R1.1": "VCC", "R1.2": "OUT" };
  expect(pads).toEqual({ ...second, "J1.1": "VCC", "J1.2": "OUT", "J1.3": "OUT" });
  // With syntax 9 the codes stay without gaps: 0 for no net, then four for GND, VCC, OUT and NEW,
  // as IN is gone. Otherwise the board lists no nets.
  expect(board.nets().map(({ code }) => code)).toEqual(board.syntax === 9 ? [0, 1, 2, 3, 4] : []);
  const one = board.footprint("R1")!;
  // The back side shows that this is the former R3.
  expect(one).toMatchObject({ side: "back", path: NEW_PATH, value: "1k" });
  // Removing Datasheet leaves it empty instead of taking it out, unlike Maker, and the summary
  // doesn't mention it.
  expect([...one.properties]).toEqual(expect.arrayContaining([["Rating", '0.1 "W"'], ["Datasheet", ""]])); // biome-ignore format: a table
  expect(one.properties.has("Maker")).toBe(false);
  expect(textOf(board.text, one.node)).toContain("(attr smd dnp)");
});

test("an exchanged footprint keeps its place and nets, and tells which copper lost its pad", () => {
  const parts = [added("R1", R, [10, 10], "GND", "VCC"), added("J1", HEADER, [20, 10], "GND", "OUT", "IN")];
  const blank = new BoardFile("amp.kicad_pcb", emptyBoard());
  const { board: bare } = judged(blank, editBoard(blank, parts));
  // Makes a vertical track from y = 0 down to the point. The header's pads share x = 20, so the
  // OUT and IN tracks replace the start to come in from the left; from above they would cross pad
  // 1.
  const to = (at: [number, number]) => ({ from: [at[0], 0], to: at, width: 0.25, layer: "F.Cu" }) as const;
  const tracked = editItems(bare, [
    { op: "track", net: "OUT", segments: [{ ...to([20, 12.54]), from: [0, 12.54] }] },
    { op: "track", net: "IN", segments: [{ ...to([20, 15.08]), from: [0, 15.08] }] },
    { op: "track", net: "GND", segments: [to([9, 10]), to([20, 10])] },
  ]);
  const board = new BoardFile("amp.kicad_pcb", tracked.text);
  // An empty padNets keeps R1's nets. J1 shrinks from three pads to two: pad 1 keeps GND, pad 2
  // moves from OUT to GND, and pad 3 has nowhere to go.
  const swapped = editBoard(board, [
    { op: "swap_footprint", ref: "R1", footprint: R1206, libText: library(R1206), padNets: new Map() },
    {
      op: "swap_footprint",
      ref: "J1",
      footprint: R,
      libText: library(R),
      padNets: new Map([["2", { net: "GND" }], ["3", { net: "IN" }]]), // biome-ignore format: a table
      fields: new Map([["Value", "0R"]]),
      flags: { excludeFromBom: true },
    },
  ]);
  // Pad 3 is told twice, once for the net asked for and once for the net it had.
  expect(swapped.warnings).toEqual([
    `${R} has no pad 3; J1.3 was not put on IN.`,
    `${R} has no pad 3; J1.3 was on IN.`,
  ]);
  // The GND end at 20, 10 is open although J1.1 is still on GND, because the new pad no longer
  // lies there. The end at 9, 10 isn't listed, as R1's larger footprint still meets it.
  expect(swapped.unconnected).toMatchObject([
    { at: [20, 10], net: "GND", layer: "F.Cu" },
    { at: [20, 12.54], net: "OUT", layer: "F.Cu" },
    { at: [20, 15.08], net: "IN", layer: "F.Cu" },
  ]);
  const { board: after, pads } = judged(board, swapped);
  expect(pads).toEqual({ "R1.1": "GND", "R1.2": "VCC", "J1.1": "GND", "J1.2": "GND" });
  expect(after.footprint("R1")).toMatchObject({ uuid: board.footprint("R1")!.uuid, value: "R_1206_3216Metric" });

  const refused: [BoardOp, string][] = [
    [{ op: "remove_footprint", ref: "R1" }, "R1 has copper on its pads (1 end); remove it in KiCad, or keep it."],
    [{ op: "rename_net", from: "GND", to: "OUT" }, "already has a net OUT; renaming GND would join the two."],
    [{ op: "set_pad_nets", ref: "R1", padNets: new Map([["3", null]]) }, "R1 has no pad 3."],
    [{ op: "rename", ref: "R1", to: "J1" }, "J1 is already on amp.kicad_pcb."],
    [{ op: "rename", ref: "R1", to: "1R" }, "1R is not a reference."],
    [{ op: "set_fields", ref: "R1", fields: new Map([[" ", ""]]) }, "“ ” can’t be a field name."],
    [{ ...parts[0]!, footprint: "R" }, "“R” is not a footprint; write it as Library:Name."],
  ];
  // Each operation runs alone, and toThrow looks for the message as a part of the error's text.
  // The last row reuses R1, which is on the board already, yet the malformed footprint name is
  // what must be told.
  for (const [op, message] of refused) expect(() => editBoard(after, [op])).toThrow(message);
});
