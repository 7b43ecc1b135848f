/*
 * Tests the rules that decide which footprints belong at a board's edge, which side they face and
 * where they land when put there. Boards are built as KiCad text by boardOf from an outline and
 * footprints, then handed to the layout functions, whose results are compared with values worked
 * out from the drawn shapes. Lengths are millimetres, y grows downwards and an angle turns
 * counterclockwise, so at 90° what pointed down points right. An inset is measured inwards from a
 * side and goes negative beyond it. The tests of placing share one board of overlapping parts,
 * which works because each request names the part it is about.
 */
import {
  clearInset,
  edgeFacts,
  edgeKind,
  edgePlacement,
  hidesFace,
  insetToEdge,
  leftByOutline,
  offClampedEdge,
  outlineLoops,
  overhangs,
  padsOfEdge,
  shoulderInset,
  standsAtEdge,
  tabFor,
} from "@gavrovesk/hub/layout/edges";
import { describe, expect, it } from "vitest";
import { boardOf, corners, part, THROUGH } from "../../../kicad/test/copper.js";

/**
 * The outline has its top at y = 0 and its bottom at y = 40, so most expected places follow by
 * subtraction: a part that reaches 3 mm down touches the bottom at y = 37.
 */
const edge = '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))';
/** A part whose courtyard reaches this far to each side and up and down. */
const sized = (libId: string, ref: string, at: string, reach: string) =>
  `(footprint "${libId}" (layer "F.Cu") (at ${at}) (property "Reference" "${ref}")
    (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu"))
    (fp_rect (start -${reach.replace(" ", " -")}) (end ${reach}) (layer "F.CrtYd")))`;

it("takes a row of holes in the outline for castellated, not a capacitor's leads or an upright socket's rear ones", () => {
  // Puts the holes on a part at 10 0, so a hole at y = 0 has its centre exactly on the top edge.
  // Three in a row there count as meant for the edge and two do not. The last case also has just
  // two on the edge, with the other three further in.
  const isMeant = (...places: string[]) => {
    const pads = places.map((at): [string, string, number, string] => ["A", at, 1, THROUGH]);
    return padsOfEdge(boardOf(edge, part("U1", "10 0", ...pads)), "U1")([10, 0], 0.2);
  };
  expect([isMeant("0 0", "2 0"), isMeant("0 0", "2 0", "4 0"), isMeant("0 0", "5 0", "2.5 2.5", "0 5", "5 5")]).toEqual(
    [false, true, false],
  );
});

describe("Edge parts", () => {
  // Columns are reference, library id, number of keepout areas, expected kind and reason. Null
  // means the part is no edge part at all, while "excluded" is a kind of its own. Several rows pit
  // the two names against each other: AE1 is an antenna by its reference, yet a coaxial library
  // makes it a connector. The count matters too, as the same RF module is an antenna part with one
  // area and nothing without.
  it.each<[string, string, number, string | null, string?]>([
    ["J3", "Connector:Tag-Connect_TC2030", 0, "excluded"],
    ["TP4", "X:Y", 0, "excluded"],
    ["JP1", "Connector_PinHeader_2.54mm:P", 0, "excluded"],
    ["AE1", "TestPoint:TestPoint_Pad_1.0x1.0mm", 0, "antenna", "ref AE"],
    ["AE1", "Connector_Coaxial:SMA_Amphenol_132134_Vertical", 0, "connector", "library Connector_Coaxial"],
    ["J5", "Connector_Coaxial:U.FL_Hirose_U.FL-R-SMT-1_Vertical", 1, "excluded"],
    ["J5", "Own:CONN_UFL-R-SMT", 1, "excluded"],
    ["H1", "X:Y", 0, "mount", "ref H"],
    ["X1", "MountingHole:MountingHole_3.2mm_M3", 0, "mount", "library MountingHole"],
    ["U2", "RF_Module:ESP32-WROOM-32", 1, "antenna", "an RF module with an antenna keepout"],
    ["U2", "RF_Module:ESP32-WROOM-32", 0, null],
    ["J12", "X:Y", 0, "connector", "ref J"],
    ["TB1", "X:Y", 0, "connector", "ref TB"],
    ["X1", "TerminalBlock_Phoenix:T", 0, "connector", "library TerminalBlock_Phoenix"],
    ["X1", "X:Micro_USB_B_Receptacle", 0, "connector", "footprint Micro_USB_B_Receptacle"],
    ["SW1", "Button_Switch_SMD:B", 0, "switch", "library Button_Switch_SMD"],
    ["U1", "Package_DIP:DIP-8_W7.62mm", 0, null],
    ["D3", "LED_SMD:LED_RightAngle", 0, "indicator", "a side-view LED"],
    ["D3", "LED_SMD:LED_0603_1608Metric", 0, null],
  ])("%s of %s with %i areas: %s", (reference, libId, areas, kind, why) => {
    // A null kind short-circuits to null, which is then the whole expected result. Rows that give
    // no reason still demand that there is one, as some string.
    expect(edgeKind({ reference, libId }, areas)).toEqual(kind && { kind, why: why ?? expect.any(String) });
  });

  // The text alone is not enough: with no keepout area the result is null, which the optional
  // chaining turns into undefined, and with one area the module counts as an antenna.
  it("are modules of any library that draw their antenna's keepout", () => {
    const text = '(fp_text user "Antenna Keepout" (at 0 0))';
    const kinds = [0, 1].map((areas) => edgeKind({ reference: "U1", libId: "maker:BM15" }, areas, text)?.kind);
    expect(kinds).toEqual([undefined, "antenna"]);
    // The file's places count bytes: what stands before in other scripts moves none of the module's text.
    const area = `(zone (layers "*.Cu") (keepout (tracks not_allowed)) (polygon (pts (xy 9 0) (xy 19 0) (xy 19 6) (xy 9 6))))`;
    // The pattern matches the footprint's last bracket, so the text and the zone go inside the
    // footprint before it is closed again. The same trick adds drawings to parts throughout these
    // tests.
    const drawn = sized("maker:BM15", "U1", "14 4", "5 4").replace(/\)$/, `${text} ${area})`);
    // Each of these letters takes two bytes in UTF-8, so the title is 500 bytes longer than its
    // count of characters. Slicing the file by characters with byte offsets would miss the
    // module's text, and the second result would lose its antenna.
    const title = `(gr_text "${"Плата".repeat(100)}" (at 50 30) (layer "F.SilkS"))`;
    const found = (...before: string[]) =>
      edgeFacts(boardOf(edge, ...before, drawn)).candidates.map(({ kind }) => kind);
    expect([found(), found(title)]).toEqual([["antenna"], ["antenna"]]);
  });

  it("are placed by the side they sit against or pass", () => {
    const { candidates } = edgeFacts(
      boardOf(
        edge,
        sized("Connector:USB", "J1", "30 1.8", "4 3"),
        sized("X:Y", "J2", "4 4", "1 1"),
        sized("X:Y", "TP1", "30 40", "1 1"),
        sized("X:Y", "R1", "30 20", "1 1"),
        sized("X:Y", "H1", "30 38", "3 3"),
      ),
    );
    // The result is sorted by reference, not in the order of the file. J1 reaches from 1.8 up by
    // 3, so its inset is -1.2. J2 is 3 mm from both the top and the left, and the top wins. R1 is
    // left out, but TP1 is listed although its kind is an excluded one.
    expect(candidates.map(({ ref, edge, inset, along }) => [ref, edge, inset, along])).toEqual([
      ["H1", "bottom", -1, 30],
      ["J1", "top", -1.2, 30],
      ["J2", "top", 3, 4],
      ["TP1", "bottom", -1, 30],
    ]);
    // H1 and TP1 also pass the bottom by 1 mm, yet only the connector is reported, with its
    // overhang as a positive number.
    expect(overhangs(candidates)).toEqual([{ edge: "top", parts: [{ ref: "J1", by: 1.2 }] }]);
  });

  it("stay where somebody put them at a side, whichever they face, as does a potentiometer that marks the edge", () => {
    const jack = sized("X:Jack_Horizontal", "J1", "30 37", "9 3");
    // Both potentiometers end exactly on the bottom side, 37 + 3 = 40. What tells them apart is
    // the line on Edge.Cuts in RV1's footprint; without such a mark RV2 does not count as standing
    // at the edge.
    const shaft = (ref: string, mark: string) =>
      sized("Potentiometer_THT:P", ref, "10 37", "4 3").replace(/\)$/, `${mark})`);
    const line = '(fp_line (start -4 3) (end 4 3) (layer "Edge.Cuts"))';
    const { candidates } = edgeFacts(boardOf(edge, jack, shaft("RV1", line), shaft("RV2", "")));
    expect(candidates.filter(standsAtEdge).map(({ ref }) => ref)).toEqual(["J1", "RV1"]);
  });

  it("stand at the edge also as far inside as the rule on them allows, where a plug comes in or an antenna is", () => {
    // Every courtyard ends at y + 3, the jack's too, as it starts 6 mm higher and reaches 9. The
    // three heights tried below thus give insets of 0.9, 1 and 1.1.
    const parts = (y: number) => [
      sized("X:Jack_Horizontal", "J1", `15 ${y - 6}`, "3 9"),
      sized("Connector_PinHeader_2.54mm:P_Vertical", "J2", `30 ${y}`, "4 3"),
      sized("X:Antenna", "AE1", `45 ${y}`, "4 3"),
    ];
    const standing = (y: number) =>
      edgeFacts(boardOf(edge, ...parts(y))).candidates.flatMap((part) => (standsAtEdge(part) ? part.ref : []));
    // At exactly 1 mm the jack and the antenna still count while the upright header no longer
    // does, and at 1.1 mm none do. The middle value pins down that the limit is inclusive for the
    // first two.
    expect([36.1, 36, 35.9].map(standing)).toEqual([["AE1", "J1", "J2"], ["AE1", "J1"], []]);
  });

  it("are a card's gold fingers, which go on the outline's tab", () => {
    const fingers = Array.from({ length: 5 }, (_, i): [string, string, number, string] => [
      `N${i}`,
      `${i * 3 - 6} 0`,
      2,
      'connect rect (layers "F.Cu")',
    ]);
    const courtyard = '(fp_rect (start -7.5 -2) (end 7.5 2) (layer "F.CrtYd")))';
    const card = part("BUS1", "30 20", ...fingers).replace(/\)$/, courtyard);
    // The same card goes on two outlines whose bottom is at y = 36; the first has a tab from x =
    // 18 to 35 that sticks out to y = 40, the second has none.
    const [tabbed, plain] = ["(xy 35 36) (xy 35 40) (xy 18 40) (xy 18 36)", ""].map((tab) =>
      boardOf(`(gr_poly (pts (xy 0 0) (xy 60 0) (xy 60 36) ${tab} (xy 0 36)) (layer "Edge.Cuts"))`, card),
    );
    expect(edgeFacts(tabbed!).candidates).toMatchObject([{ ref: "BUS1", kind: "connector", why: "gold fingers" }]);
    const tab = tabFor(tabbed!, tabbed!.footprint("BUS1")!)!;
    // The middle of the tab is (18 + 35) / 2 = 26.5. The place can be spread straight into a
    // request for edgePlacement, which puts the courtyard's lower side, 2 mm below the centre, on
    // the tab's end: 40 - 2 = 38.
    expect(tab).toEqual({ edge: "bottom", along: 26.5, inset: 0, box: { x1: 18, y1: 36, x2: 35, y2: 40 } });
    expect(edgePlacement(tabbed!, { ref: "BUS1", ...tab })).toEqual({ at: [26.5, 38], rotation: 0 });
    expect(tabFor(plain!, plain!.footprint("BUS1")!)).toBeNull();
  });

  it("tell the screws of mounting holes, and what keeps copper off them", () => {
    const hole = (ref: string, at: string, drill: number) =>
      part(ref, at, ["", "0 0", 6, THROUGH.replace("0.5", String(drill))]);
    const keepout = (no: string) =>
      `(zone (net "") (layers "*.Cu") (keepout (tracks not_allowed) (vias not_allowed) (copperpour ${no})) (polygon ${corners(6, 6, 14, 14)}))`;
    const read = (no: string) =>
      edgeFacts(boardOf(edge, hole("H1", "10 10", 3.1), hole("H2", "50 10", 3.5), keepout(no))).holes;
    // The keepout is a square from 6 to 14 round H1, so it reaches 4 mm from the hole's centre. H2
    // lies outside it and gets null, as does its size, because 3.5 mm matches no screw here. The
    // inset is taken from the centre of the hole to the nearest side.
    expect(read("not_allowed")).toEqual([
      { ref: "H1", at: [10, 10], drill: 3.1, size: "M3", keepout: 4, inset: 10 },
      { ref: "H2", at: [50, 10], drill: 3.5, size: null, keepout: null, inset: 10 },
    ]);
    // The zone still forbids tracks and vias, but one that lets copper pours in does not count as
    // keeping copper off the screw.
    expect(read("allowed")[0]!.keepout).toBeNull();
  });

  it("need an outline that closes", () => {
    const line = (from: string, to: string) => `(gr_line (start ${from}) (end ${to}) (layer "Edge.Cuts"))`;
    const round = '(gr_circle (center 10 10) (end 12 10) (layer "Edge.Cuts"))';
    // The circle lies within the rectangle, so it is a second closed loop and counts as a cutout.
    // Two lines that meet in a corner make one open chain, and a board with nothing drawn has no
    // box.
    expect(outlineLoops(boardOf(edge, round))).toMatchObject({ loops: 2, open: 0, cutouts: 1 });
    expect(outlineLoops(boardOf(line("0 0", "5 0"), line("5 0", "5 5")))).toMatchObject({ loops: 0, open: 1 });
    expect(outlineLoops(boardOf())).toEqual({ box: null, loops: 0, open: 0, cutouts: 0 });
  });
});

describe("A part put at a side", () => {
  // The mark lies 2 mm below the centre and the courtyard ends at 3. Placing by the mark therefore
  // gives y = 38 at the bottom, where the courtyard alone would give 37.
  const marked = sized("X:Y", "J1", "30 20", "4 3").replace(
    /\)$/,
    '(fp_line (start -4 2) (end 4 2) (layer "Dwgs.User")) (fp_text user "PCB Edge" (at 0 1) (layer "Dwgs.User")))',
  );
  // Here the line is on the body's layer and the text is 0.05 mm off it, on another layer. The
  // part is still expected where J1 would go, so the two are matched by nearness.
  const onBody = marked
    .replace("J1", "J17")
    .replace('(end 4 2) (layer "Dwgs.User")', '(end 4 2) (layer "F.Fab")')
    .replace("(at 0 1)", "(at 0 2.05)");
  const drawn = sized("X:Y", "RV1", "30 20", "4 3").replace(
    /\)$/,
    '(fp_line (start -4 2) (end 4 2) (layer "Edge.Cuts")))',
  );
  // Joins the points into a chain: slice(1) shifts the index by one, so way[i] is the point before
  // end and each line starts where the last one stopped.
  const cut = (ref: string, ...way: string[]) => {
    const lines = way.slice(1).map((end, i) => `(fp_line (start ${way[i]}) (end ${end}) (layer "Edge.Cuts"))`);
    return sized("X:Y", ref, "30 20", "4 3").replace(/\)$/, `${lines.join("")})`);
  };
  // A notch 1 mm deep below its pad, and a tongue round the pad that the board holds from below.
  const notched = cut("J9", "-4 2", "-1 2", "-1 1", "1 1", "1 2", "4 2");
  // The open ends at y = 2 are what meets the board, so the pad ends up outside the rectangle: at
  // the top the centre goes to y = -2, and at the right to x = 62.
  const tongue = cut("J10", "-3 2", "-3 -2", "3 -2", "3 2");
  // Its notch opens at a line of its own, as some jacks draw it.
  const crossed = cut("J11", "-3 2", "-3 1", "-1 1", "-1 2").replace(
    /\)$/,
    '(fp_line (start 4 2) (end -4 2) (layer "Edge.Cuts")))',
  );
  // Its body reaches 9 mm to the left of its one pad.
  const jack = sized("X:BarrelJack_Horizontal", "J4", "30 20", "2 3").replace("(start -2", "(start -9");
  // Its body is as long on both sides of its pad, and narrower at the left end.
  const barrel = sized("X:Jack_Horizontal", "J6", "30 20", "9 3").replace(
    /\)$/,
    '(fp_line (start -9 -1) (end -9 1) (layer "F.Fab")) (fp_line (start 9 -3) (end 9 3) (layer "F.Fab")))',
  );
  // Its body is as much wider on both sides, and reaches down.
  const wide = sized("X:DSUB_Horizontal", "J7", "30 20", "9 3").replace("(end 9 3)", "(end 9 9)");
  /** Its courtyard reaches so far up, and 1 mm to the other sides. */
  const upwards = (libId: string, ref: string, up: number, ...more: string[]) =>
    sized(libId, ref, "30 20", "1 1")
      .replace("(start -1 -1)", `(start -1 -${up})`)
      .replace(/\)$/, `${more.join("")})`);
  // Its copper reaches farthest to the left, and its pad is at its lower end.
  const printed = upwards("RF_Antenna:T", "AE1", 5, '(fp_rect (start -9 -4) (end 1 0.5) (layer "F.Cu"))');
  // Its body reaches down from its pads, and only half as far to the left.
  const lopsided = sized("X:BarrelJack_Horizontal", "J14", "30 20", "1 9").replace("(start -1 -9)", "(start -4.9 -1)");
  // The hole is as wide as the pad, so no copper is left round it even though the copper layers
  // are named. Two pegs in opposite corners put one 0.5 mm from the edge whichever way the part is
  // turned, and that must not push it inwards.
  const peg = (at: string) => `(pad "" np_thru_hole circle (at ${at}) (size 1 1) (drill 1) (layers "*.Cu" "*.Mask"))`;
  const pegged = sized("X:Y", "J15", "30 20", "3 3").replace(/\)$/, `${peg("2 2")}${peg("-2 -2")})`);
  /** Two contacts, and two pads that hold it nearer to its mouth, which is below; its body ends with them. */
  const held = (ref: string) =>
    part(ref, "30 20", ["A", "-1 -3", 1], ["B", "1 -3", 1], ["", "-3 3", 2], ["", "3 3", 2])
      .replace("L:P", "Connector:S2B_Horizontal")
      .replace(/\)$/, '(fp_rect (start -4.5 -4) (end 4.5 4.5) (layer "F.CrtYd")))');
  // Its courtyard counts in the free space round its antenna, at three sides.
  const module = sized("RF_Module:ESP", "U2", "30 20", "16 1.5")
    .replace("(start -16 -1.5)", "(start -16 -21)")
    .replace(/\)$/, '(fp_rect (start -1 -6) (end 1 1) (layer "F.Fab")))');
  // Its pad ends at the board's edge, and its body goes on to the right.
  const clamped = upwards("Connector_Coaxial:SMA_EdgeMount", "J18", 1).replace("(end 1 1)", "(end 9 1)");
  // Everything but J3 sits at 30 20, far from the sides, so no part's present position hints at
  // the side it faces. J3 has no courtyard and serves the refusals further down.
  const board = boardOf(
    edge,
    clamped,
    module,
    held("J16"),
    onBody,
    pegged,
    upwards("Connector_USB:USB_C_Receptacle", "J12", 4),
    upwards("Connector_JST:JST_Vertical", "J13", 4),
    upwards("RF_Module:ESP", "U1", 9),
    printed,
    lopsided,
    barrel,
    wide,
    marked,
    drawn,
    notched,
    tongue,
    crossed,
    sized("X:Y", "J2", "30 20 90", "4 3"),
    part("J3", "0 0", ["", "0 0"]),
    jack,
    // The card stands out of it, downwards.
    sized("Connector_Card:SD", "J19", "30 20", "4 3").replace(
      /\)$/,
      '(fp_line (start 0 0) (end 0 6) (layer "F.Fab")))',
    ),
    sized("TerminalBlock:T", "J5", "30 20", "4 3"),
    sized("TerminalBlock:T", "J8", "30 20", "4 3").replace('(layer "F.Cu")', '(layer "B.Cu")'),
  );

  // Without a rotation in the request the part is turned to face the side. J14 reaches 9 mm down,
  // so 90° points that to the right and x = 60 - 9 = 51. Its courtyard runs from -4.9 to 1 across,
  // with its middle at -1.95, so y becomes 18.05 to centre it on 20. J5 shows what a given
  // rotation does: at 0° its half width of 4 counts instead of 3, which gives 56.
  it.each<[Parameters<typeof edgePlacement>, [number, number], number]>([
    [[board, { ref: "J2", edge: "bottom", along: 20, inset: 0.5 }], [20, 35.5], 90],
    [[board, { ref: "J2", edge: "left", along: 20, inset: -1, rotation: 0 }], [3, 20], 0],
    [[board, { ref: "J1", edge: "bottom", along: 20, inset: 0 }], [20, 38], 0],
    [[board, { ref: "J1", edge: "right", along: 20, inset: 0, rotation: 90 }], [58, 20], 90],
    [[board, { ref: "J4", edge: "bottom", along: 20, inset: 0 }], [20, 31], 90],
    [[board, { ref: "J4", edge: "left", along: 20, inset: 0 }], [9, 20], 0],
    [[board, { ref: "J6", edge: "bottom", along: 20, inset: 0 }], [20, 31], 90],
    [[board, { ref: "J7", edge: "left", along: 20, inset: 0 }], [9, 20], 270],
    [[board, { ref: "J5", edge: "right", along: 20, inset: 0 }], [57, 20], 90],
    [[board, { ref: "J5", edge: "right", along: 20, inset: 0, rotation: 0 }], [56, 20], 0],
    [[board, { ref: "J8", edge: "right", along: 20, inset: 0 }], [57, 20], 270],
    [[board, { ref: "J1", edge: "right", along: 20, inset: 0 }], [58, 20], 90],
    [[board, { ref: "J1", edge: "top", along: 20, inset: 0 }], [20, 2], 180],
    [[board, { ref: "RV1", edge: "bottom", along: 20, inset: 0 }], [20, 38], 0],
    [[board, { ref: "J9", edge: "left", along: 20, inset: 0 }], [2, 20], 270],
    [[board, { ref: "J10", edge: "right", along: 20, inset: 0 }], [62, 20], 270],
    [[board, { ref: "J11", edge: "bottom", along: 20, inset: 0 }], [20, 38], 0],
    [[board, { ref: "J10", edge: "top", along: 20, inset: 0 }], [20, -2], 0],
    [[board, { ref: "J12", edge: "right", along: 20, inset: 0 }], [56, 20], 270],
    [[board, { ref: "J13", edge: "right", along: 20, inset: 0 }], [59, 21.5], 0],
    [[board, { ref: "U1", edge: "left", along: 20, inset: 0 }], [9, 20], 90],
    [[board, { ref: "J18", edge: "right", along: 20, inset: 0 }], [59.5, 20], 0],
    [[board, { ref: "U2", edge: "top", along: 20, inset: 0 }], [20, 6], 0],
    [[board, { ref: "U2", edge: "right", along: 20, inset: 0 }], [54, 20], 270],
    [[board, { ref: "AE1", edge: "bottom", along: 20, inset: 0 }], [20, 35], 180],
    [[board, { ref: "J14", edge: "right", along: 20, inset: 0 }], [51, 18.05], 90],
    [[board, { ref: "J17", edge: "top", along: 20, inset: 0 }], [20, 2], 180],
    [[board, { ref: "J19", edge: "top", along: 20, inset: 0 }], [20, 3], 180],
    [[board, { ref: "J16", edge: "right", along: 20, inset: 0 }], [55.5, 20], 90],
  ])("lies there by its courtyard or its own mark (%#)", (request, at, rotation) => {
    expect(edgePlacement(...request)).toEqual({ at, rotation });
  });

  it("has no place past the edge's ends", () => {
    // Returns a function rather than a result, since toThrow has to make the call itself to catch
    // the error. The limits differ by side: 60 mm along the top and 40 along the left. A string
    // given to toThrow need only be part of the message.
    const past = (edge: "top" | "left", along: number) => () =>
      edgePlacement(board, { ref: "J1", edge, along, inset: 0 });
    expect(past("top", 60.1)).toThrow("along 60.1 would put J1 beside the board: its top edge is 60 mm long.");
    expect(past("left", 50)).toThrow("its left edge is 40 mm long");
    expect(past("top", -1)).toThrow("beside the board");
  });

  it.each([
    ["own:SOCKET-16P", "J1", 180],
    ["own:SOCKET-16P", "U1", 0],
    ["own:SOCKET_Vertical", "J1", 0],
  ])("turns a connector of one's own library by its body (%s, %s)", (libId, ref, rotation) => {
    // The courtyard now reaches 6 mm down and half a millimetre up, so the opening is taken to be
    // below and the top side needs 180°. The same shape stays at 0° when the reference is U1 or
    // the name says it is upright.
    const board = boardOf(edge, sized(libId, ref, "30 20", "2 6").replace("start -2 -6", "start -2 -0.5"));
    expect(edgePlacement(board, { ref, edge: "top", along: 20, inset: 0 }).rotation).toBe(rotation);
  });

  it("takes a jack with two like ends to be plugged in where it stands at an edge, and tells where it can't know", () => {
    const at = (x: number) => boardOf(edge, sized("X:Jack_Horizontal", "J1", `${x} 20`, "9 3"));
    const turned = (x: number) => edgePlacement(at(x), { ref: "J1", edge: "bottom", along: 20, inset: 0 }).rotation;
    // At x = 10 the left end is 1 mm from the left side and at x = 50 the right end is as near to
    // the right, so that end is turned to the bottom. In the middle nothing decides between the
    // two: the part stays at 0° and hidesFace says so.
    expect([10, 50, 30].map((x) => [turned(x), hidesFace(at(x), "J1")])).toEqual([
      [90, false],
      [270, false],
      [0, true],
    ]);
    const capacitor = boardOf(edge, sized("X:CP_Axial_Horizontal", "C1", "30 20", "9 3"));
    expect(hidesFace(capacitor, "C1"), "which has no plug").toBe(false);
  });

  it.each([
    ["own:SUBCLICK", "4 20", 270],
    ["own:SUBCLICK", "30 20", 0],
    ["own:Header_Vertical", "4 20", 0],
  ])("takes %s at %s to be plugged in at the side that it hangs over, if any", (libId, at, rotation) => {
    // With a reach of 9 mm, the part at x = 4 hangs 5 mm over the left side. That end is then its
    // mouth, and 270° brings left to the top. The upright header hangs over just as far but is not
    // turned.
    const board = boardOf(edge, sized(libId, "P8", at, "9 3"));
    expect(edgePlacement(board, { ref: "P8", edge: "top", along: 20, inset: -5 }).rotation).toBe(rotation);
  });

  it("takes a terminal block to face the side that it was turned to, however long its back is", () => {
    const block = (at: string) =>
      boardOf(edge, sized("TerminalBlock:T_Horizontal", "J5", at, "3 9").replace("(end 3 9)", "(end 3 2)"));
    // Places the block first, then writes the result back into a new board and reads it again. The
    // two functions must agree on the face, here the side that reaches just 2 mm, although the
    // back reaches 9.
    const { at, rotation } = edgePlacement(block("30 20"), { ref: "J5", edge: "left", along: 20, inset: 0 });
    expect(edgeFacts(block(`${at.join(" ")} ${rotation}`)).candidates).toMatchObject([
      { edge: "left", faces: ["left"] },
    ]);
  });

  it("tells how far a connector that clamps the board's edge is off it, and what a new outline leaves inside", () => {
    // Its face is drawn half a millimetre beyond its pads' ends.
    const face = clamped.replace(/\)$/, '(fp_line (start 1 -1) (end 1 1) (layer "F.Fab")))');
    // The pattern has no global flag, so it changes just the first position in the text, which is
    // the footprint's own, and leaves the pad's alone.
    const at = (x: number, outline = edge) => boardOf(outline, face.replace(/\(at [^)]*\)/, `(at ${x} 20)`));
    const wider = edge.replace("(end 60", "(end 62");
    expect(edgePlacement(at(30), { ref: "J18", edge: "right", along: 20, inset: 0 }).at).toEqual([59, 20]);
    expect([at(59), at(59, wider)].map((board) => offClampedEdge(board, "J18"))).toEqual([0, 2]);
    // The connector's face was on the old side at 59 + 1 = 60 and the new side is at 62, so it is
    // now 2 mm inside. One that stood in the middle of the board was never at the edge, and the
    // new outline does not report it.
    expect(leftByOutline(at(59), at(59, wider))).toEqual([{ ref: "J18", by: 2 }]);
    expect(leftByOutline(at(30), at(30, wider))).toEqual([]);
  });

  it("tells how far inside a side a socket's body ends before its barrel", () => {
    const rect = (layer: string, x: number, y1: number, y2: number) =>
      `(fp_rect (start -${x} ${y1}) (end ${x} ${y2}) (layer "${layer}"))`;
    const drawn = `${rect("F.CrtYd", 8, -34, 3)} ${rect("F.Fab", 7, -13, 2)} ${rect("F.Fab", 5, -33, -13)}`;
    const at = (libId: string) =>
      boardOf(
        edge,
        part("J1", "30 34", ["A", "0 0"], ["GND", "5 -5"]).replace("L:P", libId).replace(/\)$/, ` ${drawn})`),
      );
    // The wide part of the body ends 13 mm above the origin, where the narrow barrel starts. With
    // the origin at y = 34 that shoulder is 34 - 13 = 21 mm from the top. Towards the bottom there
    // is no barrel, hence null.
    const told = (libId: string, side: "top" | "bottom" = "top") => shoulderInset(at(libId), "J1", side);
    expect([told("Connector_Coaxial:BNC_Horizontal"), told("Connector_Coaxial:BNC_Horizontal", "bottom")]).toEqual([
      21,
      null,
    ]);
    const others = [
      "Connector_Coaxial:SMA_EdgeMount",
      "Connector_Audio:Jack_Horizontal",
      "Connector_JST:JST_Horizontal",
    ];
    expect(others.map((libId) => told(libId))).toEqual([null, null, null]);
  });

  it("offers no inset at which pads would be nearer to the board's edge than they may be", () => {
    // The pad's edge is 7.025 mm inside the courtyard's, which lies on the side.
    const jack = part("J1", "30 34", ["A", "0 0"]).replace(
      /\)$/,
      '(fp_rect (start -2 -7.525) (end 2 2) (layer "F.CrtYd")))',
    );
    const place = { ref: "J1", edge: "top", inset: 0 } as const;
    const board = boardOf(edge, jack.replace("30 34", "30 7.525"));
    const to = (within: number, clearance: number) => insetToEdge(board, place, within, clearance);
    // The pads may move out by 7.025 - 0.5 = 6.525 mm, cut to 6.52 so that the clearance is kept,
    // and isHeld tells that the pads set the limit. With 3.333 the allowed overhang ends first. A
    // clearance of 8 can't be met even at inset 0, so there is no answer.
    expect([to(9, 0.5), to(3.333, 0.5), to(9, 8)]).toEqual([
      { inset: -6.52, isHeld: true },
      { inset: -3.33, isHeld: false },
      null,
    ]);
  });

  // AE1 turns its upper end to the side, where its copper stops 1 mm short of the courtyard. A
  // clearance of 1.5 thus needs an inset of 0.5. A larger inset is kept as it is, and a negative
  // one is taken as a wish to overhang.
  it.each<[string, number, number]>([
    ["AE1", 0, 0.5],
    ["AE1", 0.8, 0.8],
    ["AE1", -1, -1],
    ["J1", 0, 0],
    ["J15", 0, 0],
  ])("keeps its copper off the edge, unless it overhangs or is made for it: %s at %s", (ref, inset, expected) => {
    expect(clearInset(board, { ref, edge: "bottom", along: 20, inset }, 1.5).inset).toBe(expected);
  });

  it("keeps its copper off a corner that is cut off, too", () => {
    const cut = '(gr_poly (pts (xy 0 0) (xy 60 0) (xy 60 40) (xy 4 40) (xy 0 36)) (layer "Edge.Cuts"))';
    const inCorner = boardOf(cut, sized("X:Y", "R1", "30 20", "1 1"));
    const at = (along: number) => clearInset(inCorner, { ref: "R1", edge: "bottom", along, inset: 0 }, 0.5);
    // At 4 the pad's lower left corner is at (3.5, 39.5), right on the slanted cut. Moving up by d
    // gains d / √2 of distance, so 0.5 needs about 0.71, which ends up as 0.75. At 0.5 the whole
    // pad is past the cut, and the inset stays as asked.
    expect([at(20), at(4), at(0.5)].map(({ inset }) => inset)).toEqual([0, 0.75, 0]);
  });

  it("has the mark of its first pin on the board, but not what it draws of a plug", () => {
    const drawn = (y: number) => `(fp_line (start 0 0) (end 0 ${y}) (stroke (width 0.1)) (layer "F.SilkS"))`;
    const at = (y: number) =>
      clearInset(
        boardOf(edge, sized("TerminalBlock:T", "J1", "30 20", "3 3").replace(/\)$/, `${drawn(y)})`)),
        { ref: "J1", edge: "bottom", along: 20, inset: 0, rotation: 0 },
        0.5,
      );
    // The line is 0.1 wide, so at 3.2 its end is 0.25 mm beyond the courtyard and the part moves
    // in, with print named as the cause. At 8 the line goes 5 mm beyond, which is taken as a
    // drawing of the plug and left to hang over.
    expect([at(2.5), at(3.2), at(8)]).toEqual([
      { inset: 0, needs: null },
      { inset: 0.3, needs: "print" },
      { inset: 0, needs: null },
    ]);
  });

  it.each<[Parameters<typeof edgePlacement>, string]>([
    [
      [board, { ref: "J1", edge: "right", along: 20, inset: 0, rotation: 0 }],
      "J1’s PCB Edge mark runs across the right edge at 0°; turn it a quarter (rotation) so the mark lies along the edge. Its pads lie on the board at 90°.",
    ],
    [
      [board, { ref: "J1", edge: "left", along: 20, inset: 0, rotation: 90 }],
      "At 90° J1 faces the board, with its pads beyond the left edge. Its pads lie on the board at 270°.",
    ],
    [
      [board, { ref: "J3", edge: "right", along: 20, inset: 0 }],
      "J3 has no courtyard; place it with place {at, rotation} instead.",
    ],
    [
      [boardOf(marked), { ref: "J1", edge: "top", along: 0, inset: 0 }],
      "The board has no outline yet; draw it first (pcb_edit outline).",
    ],
  ])("is refused with a reason (%#)", (request, reason) => {
    // An Error object makes toThrow compare the whole message, so the advice at its end is checked
    // as well.
    expect(() => edgePlacement(...request)).toThrow(new Error(reason));
  });
});
