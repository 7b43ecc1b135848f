/*
 * Checks what an exchange of parts does to a board and what is told of it afterwards.
 * `boardChange` works out the new board text from the old board, the part's new pads and the
 * schematic's nets; `boardView` then compares both boards and words the notes and the open track
 * ends. Some tests skip the first half and hand a ready edit to `boardView`, others read the nets
 * back from the changed text.
 */
import { boardView } from "@gavrovesk/hub/design/swap";
import { boardChange } from "@gavrovesk/hub/design/swap/boardchange";
import { BoardFile } from "@gavrovesk/kicad/board";
import { copperItems } from "@gavrovesk/kicad/route";
import { expect, it } from "vitest";
import { boardOf, part, track, via } from "../../../kicad/test/copper.js";

it("names a place to route to once, however many tracks ended there", () => {
  const board = boardOf();
  const at: [number, number] = [1, 2];
  const unconnected = ["1", "2"].map((uuid) => ({ kind: "segment" as const, uuid, at, layer: "F.Cu", net: "A" }));
  const edit = { text: board.text, summary: [], expect: [], addedNets: [], unconnected, warnings: [] };
  const view = boardView({ edit, refill: false, board, notes: [], renames: new Map() }, []);
  // Both ends agree in place, layer and net and differ in their uuid alone, so one line has to
  // stand for the two.
  expect(view.unconnected).toEqual(["Track end at (1.00, 2.00) on F.Cu, A"]);
});

it("tells at which angle an exchanged part's pads lie on the tracks of the old ones", () => {
  const old = part("U1", "5 5", ["A", "-1 -1"], ["B", "-1 1"], ["C", "1 1"]);
  const notes = (...pads: [net: string, at: string][]) => {
    const { text } = boardOf(part("U1", "5 5", ...pads).replace("L:P", "L:Other"));
    const edit = { text, summary: [], expect: [], addedNets: [], unconnected: [], warnings: [] };
    return boardView({ edit, refill: true, board: boardOf(old), notes: [], renames: new Map() }, ["U1"]).notes;
  };
  // KiCad's turn by 270° takes a pad from (x, y) to (-y, x). So A goes from (-1, 1) to (-1, -1),
  // where the old A was, and B and C land on their old places likewise.
  expect(notes(["A", "-1 1"], ["B", "1 1"], ["C", "1 -1"])).toEqual([
    "U1's pads lie where the old ones of their nets did only at 270°. Turn it there and leave its tracks: they fit again.",
  ]);
  // Pads that moved out by 0.2 mm still overlap the old ones of 1 mm, so no turn is called for.
  expect(notes(["A", "-1.2 -1"], ["B", "-1.2 1"], ["C", "1.2 1"]), "as it stands").toEqual([]);
  // A and B have changed places while C stayed. That is a mirror image, which no turn can undo.
  expect(notes(["A", "-1 1"], ["B", "-1 -1"], ["C", "1 1"]), "at none").toEqual([]);
});

it("takes along the tracks that lead to a pad alone which is on another net now, as KiCad does when it opens the board", () => {
  const u1 = part("U1", "5 5", ["A", "-1 0", 0.5], ["B", "1 0", 0.5]);
  const nets = new Map([
    ["1", { net: "B" }],
    ["2", { net: "A" }],
  ]);
  const change = boardChange({
    ...{ board: boardOf(u1, part("R1", "9 5", ["B", "0 0"]), track("A", "4 5", "4 9"), track("B", "6 5", "9 5")) },
    ...{
      refs: ["U1"],
      newSymbol: true,
      fpTo: null,
      fpText: null,
      fpLacking: "",
      asked: "symbol",
      fields: [],
      pins: () => nets,
    },
    ...{ nets: [], renames: new Map(), values: () => null, flags: () => null },
  });
  if ("error" in change) throw new Error(change.error);
  // The track at pad 1 leads to no other pad, so it goes from A to B together with its pad. The
  // one at pad 2 also reaches R1, which stays on B, so it keeps B although pad 2 is on A now.
  expect(copperItems(new BoardFile("amp.kicad_pcb", change.edit.text)).map(({ net }) => net)).toEqual(["B", "B"]);
  expect(boardView(change, ["U1"]).unconnected).toEqual([
    expect.stringContaining("(4.00, 5.00) on F.Cu, A, now on pad 1 (B); KiCad moves copper"),
    expect.stringContaining("(6.00, 5.00) on F.Cu, B, now on pad 2 (A); KiCad moves copper"),
  ]);
});

it("puts pads on the nets that the board knows by other names than the schematic, and has a net take its new name whole", () => {
  const net = (name: string, ...pins: string[]) => ({
    ...{ name, netClass: "" },
    nodes: pins.map((pin) => ({ ref: pin.split(".")[0]!, pin: pin.split(".")[1]!, fn: "", type: "" })),
  });
  // Exchanges Q1 against a fixed schematic and returns the nets of all pads, one group per part.
  // `pins` are the schematic's nets for pins 1, 2 and 3 in that order; `renames` holds net names
  // that the schematic has changed.
  const swapped = (board: BoardFile, renames: [old: string, now: string][], ...pins: string[]) => {
    const change = boardChange({
      ...{ board, refs: ["Q1"], newSymbol: true, fpTo: null, fpText: null, fpLacking: "", asked: "symbol", fields: [] },
      nets: [net("Net-(Q1-D)", "Q1.1", "R1.1"), net("Net-(Q1-S)", "Q1.2", "R2.1"), net("GND", "Q1.3", "R3.1", "R4.1")],
      pins: () => new Map(pins.map((net, i) => [`${i + 1}`, { net }])),
      ...{ renames: new Map(renames), values: () => null, flags: () => null },
    });
    if ("error" in change) throw new Error(change.error);
    const parts = new BoardFile(board.file, change.edit.text).footprints();
    return parts.map(({ pads }) => pads.map((pad) => pad.net).join(" ")).join(", ");
  };
  const boardWith = (q1: string[], ...others: string[]) =>
    boardOf(
      part("Q1", "5 5", ...q1.map((net, i): [string, string] => [net, `${i} 0`])),
      ...others.map((net, i) => part(`R${i + 1}`, `${9 + 3 * i} 5`, [net, "0 0"])),
    );

  const older = boardWith(["Net-(Q1-Pad1)", "Net-(Q1-Pad2)", "GND"], "Net-(Q1-Pad1)", "Net-(Q1-Pad2)", "GND", "GND");
  const rest = "Net-(Q1-Pad1), Net-(Q1-Pad2), GND, GND";
  // The schematic's Net-(Q1-D) also holds R1, whose pad is on Net-(Q1-Pad1) here. That is this
  // board's name for the net, so Q1's pad has to take it, or it would be cut off from R1.
  expect(swapped(older, [], "Net-(Q1-D)", "Net-(Q1-S)", "GND")).toBe(`Net-(Q1-Pad1) Net-(Q1-Pad2) GND, ${rest}`);
  // Another pin each, and names that the board has for the other.
  const crossed: [string, string][] = [
    ["Net-(Q1-D)", "Net-(Q1-Pad2)"],
    ["Net-(Q1-S)", "Net-(Q1-Pad1)"],
  ];
  // Pin 1 is on Net-(Q1-Pad1) now, which was Net-(Q1-S) before the renaming and is Net-(Q1-Pad2)
  // on this board. Taking the new name literally would join pad 1 to the other net.
  expect(swapped(older, crossed, "Net-(Q1-Pad1)", "Net-(Q1-Pad2)", "GND")).toBe(
    `Net-(Q1-Pad2) Net-(Q1-Pad1) GND, ${rest}`,
  );
  const inStep = boardWith(["Net-(Q1-D)", "Net-(Q1-S)", "GND"], "Net-(Q1-D)", "Net-(Q1-S)", "GND", "GND");
  // Here the board has the names from before the renaming, so R1 and R2 change theirs along with
  // Q1, each to the name that its old one maps to.
  expect(swapped(inStep, crossed, "Net-(Q1-Pad1)", "Net-(Q1-Pad2)", "GND")).toBe(
    "Net-(Q1-Pad1) Net-(Q1-Pad2) GND, Net-(Q1-Pad2), Net-(Q1-Pad1), GND, GND",
  );
  // A pad alone on the schematic's name, as earlier exchanges left it, comes back to the others.
  const apart = boardWith(["Net-(Q1-D)", "Net-(Q1-S)", "GND"], "Net-(Q1-Pad1)", "Net-(Q1-S)", "GND", "VCC");
  expect(swapped(apart, [], "Net-(Q1-D)", "Net-(Q1-S)", "GND")).toBe(
    "Net-(Q1-Pad1) Net-(Q1-S) GND, Net-(Q1-Pad1), Net-(Q1-S), GND, VCC",
  );
});

it("leaves a ground's via its net that a larger pad comes to lie on, and says nothing of it once the pad is gone", () => {
  const pads = (size: number) => `(pad "1" smd rect (at 0 0) (size ${size} ${size}) (layers "F.Cu"))`;
  const swapped = (board: BoardFile, fpTo: string, size: number) => {
    const change = boardChange({
      ...{ board, refs: ["Q1"], newSymbol: false, fpTo, fpLacking: "", asked: "footprint", fields: [] },
      ...{ fpText: `(footprint "P" (version 20241229) (layer "F.Cu") ${pads(size)})` },
      ...{ pins: () => new Map([["1", { net: "OUT" }]]), flags: () => null },
      ...{ nets: [], renames: new Map(), values: () => null },
    });
    if ("error" in change) throw new Error(change.error);
    return { board: new BoardFile(board.file, change.edit.text), open: boardView(change, ["Q1"]).unconnected };
  };
  // At 8 mm the pad reaches from x = 1 to 9 and covers the via at (8, 5). The second exchange
  // starts from the board that this one leaves, and at 1 mm its pad ends at 5.5, clear of the via.
  const larger = swapped(boardOf(part("Q1", "5 5", ["OUT", "0 0"]), via("GND", "8 5")), "L:Large", 8);
  const back = swapped(larger.board, "L:Small", 1);
  expect([larger, back].map(({ board }) => copperItems(board).map(({ net }) => net))).toEqual([["GND"], ["GND"]]);
  expect(back.open).toEqual([]);
});

it("sends a part back to its old place only where that is free", () => {
  const old = part("U1", "5 5", ["A", "-1 0"], ["B", "1 0"]);
  // Its pads are larger, and 2 mm beside its origin.
  const now = part("U1", "5 5", ["A", "1 0", 1.5], ["B", "3 0", 1.5]).replace("L:P", "L:Other");
  const notes = (...others: string[]) => {
    const { text } = boardOf(now, ...others);
    const edit = { text, summary: [], expect: [], addedNets: [], unconnected: [], warnings: [] };
    return boardView({ edit, refill: true, board: boardOf(old, ...others), notes: [], renames: new Map() }, ["U1"])
      .notes;
  };
  // The old pads were at x = 4 and 6. The new ones sit 1 and 3 mm from the part's origin, so an
  // origin at (3, 5) brings them there again.
  expect(notes()).toEqual([expect.stringContaining("elsewhere: move it back, to (3, 5).")]);
  // Back at (3, 5), pad 2 would reach from x = 5.25 to 6.75 and from y = 4.25, over C2's pad,
  // which begins at 6.65, and over D's track at y = 4.4.
  expect(notes(part("C2", "6.9 5", ["C", "0 0", 0.5]), track("D", "0 4.4", "9 4.4"))).toEqual([
    expect.stringContaining(
      "That, (3, 5), is no longer free: C2 and a track or via of D would lie under it. Clear that before it goes back there.",
    ),
  ]);
});

it("tells of another part's reference that has to make room for an exchanged part", () => {
  /** Its reference stands above it. */
  const named = (ref: string, at: string) =>
    part(ref, at, ["A", "0 0"]).replace(
      `"${ref}")`,
      `"${ref}" (at 0 -1.3 0) (layer "F.SilkS") (effects (font (size 1 1) (thickness 0.15))))`,
    );
  const outline = '(gr_rect (start 0 0) (end 40 30) (layer "Edge.Cuts"))';
  const change = boardChange({
    board: boardOf(outline, named("R1", "10 10"), named("R2", "10 6.5")),
    refs: ["R2"],
    newSymbol: false,
    fpTo: "L:Large",
    fpLacking: "",
    fpText: `(footprint "Large" (version 20241229) (layer "F.Cu") (pad "1" smd rect (at 0 0) (size 6 6) (layers "F.Cu" "F.Mask")))`,
    asked: "footprint",
    fields: [],
    pins: () => new Map([["1", { net: "A" }]]),
    nets: [],
    renames: new Map(),
    values: () => null,
    flags: () => null,
  });
  // R2's new pad reaches from y = 3.5 to 9.5, over R1's reference at y = 8.7. So R1's text is the
  // one to move, although R2 alone is exchanged.
  expect(change).toMatchObject({ notes: ["reference text moved clear of other parts: R1"] });
});
