/*
 * Checks how requests about parts, holes, stackups and rule areas become plain changes to a board.
 * itemOps takes a board, the requests and a footprint lookup, and returns resolved operations or
 * rejects with a message; it leaves the board as it is, so tests that look at the outcome apply
 * the operations with editItems and measure the new board. Other tests cover what is reported
 * about copper on a part's pads: ends that a move would tear off, shorts and cut tracks. Small
 * boards are built from text, with positions in millimetres and y growing downwards.
 */
import {
  copperOn,
  type FabStackups,
  type ItemOp,
  itemOps,
  parsePcbOps,
  shortLines,
  shortsAt,
} from "@gavrovesk/hub/design/pcbops";
import { armFields } from "@gavrovesk/hub/layout/slots";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { ruleAreas } from "@gavrovesk/kicad/geometry";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { obstacles, shapeGap } from "@gavrovesk/kicad/route";
import { expect, it } from "vitest";
import { boardOf, filled, part, THROUGH, track, via } from "../../../kicad/test/copper.js";

/**
 * The references H1 and H3 leave a gap in the numbering on purpose of the later hole tests, and R1
 * is the one resistor with a track end on its pads. The outline of 60 by 40 puts the middle at 30,
 * 20.
 */
const board = boardOf(
  '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))',
  part("R1", "10 10", ["A", "0 0"], ["B", "2 0"]),
  part("R2", "20 12", ["A", "0 0"]),
  part("H1", "5 5", ["", "0 0", 3, THROUGH]),
  part("H3", "55 5", ["", "0 0", 3, THROUGH.replace("thru", "np_thru")]),
  track("A", "10 10", "15 10"),
  track("B", "12 10", "12 20", { layer: "B.Cu" }),
  via("C", "5 6.7"),
  track("C", "55 5", "50 5"),
);
/**
 * Knows mounting holes alone and answers null for any other footprint. The text is a bare stub,
 * enough to see that it is passed on unchanged.
 */
const library = async (id: string) => (id.startsWith("MountingHole:") ? `(footprint "${id}")` : null);
type Given = Parameters<typeof itemOps>[1][number];
const items = (...ops: Given[]) => itemOps(board, ops, library);

it("counts the copper that ends on a part's pads", () => {
  // R1 counts 1: track A starts on pad 1, while track B starts under pad 2 on the other side of
  // the board. The via 1.7 mm from H1's centre counts, but the track that starts in the middle of
  // H3 does not, as that hole has no plating. An unknown reference gives 0 and no error.
  expect(["R1", "R2", "H1", "H3", "X1"].map((ref) => copperOn(board, ref))).toEqual([1, 0, 1, 0, 0]);
});

it("says at once that a part is locked, not first what may become of its copper", async () => {
  const move = (text: string) =>
    itemOps(boardOf(text, track("A", "10 10", "15 10")), [{ op: "move", ref: "R1", by: [1, 0] }], library);
  const r1 = part("R1", "10 10", ["A", "0 0"]);
  // The unlocked part shows that the copper refusal is due here too, so the next line proves that
  // the lock is looked at first.
  await expect(move(r1)).rejects.toThrow("R1 has copper on its pads");
  await expect(move(r1.replace("(layer", "(locked yes) (layer"))).rejects.toThrow("R1 is locked.");
});

it("tells each of a part's pads that lies on another net's track", () => {
  const r1 = part("R1", "10 10", ["A", "0 0"], ["B", "0 3"]);
  // Each net's track runs 3 mm below the one before, so the first crosses pad 1 at y = 10 and the
  // second pad 2 at y = 13. Swapping the nets turns two proper connections into two shorts.
  const on = (...nets: string[]) =>
    boardOf(r1, ...nets.map((net, i) => track(net, `8 ${10 + 3 * i}`, `15 ${10 + 3 * i}`)));
  expect([on("A"), on("B", "A")].map((board) => shortsAt(board, "R1").map(({ text }) => text))).toEqual([
    [],
    ["R1 pad 1 (A) at 10, 10 on a track (B) on F.Cu", "R1 pad 2 (B) at 10, 13 on a track (A) on F.Cu"],
  ]);
});

it("names all pads that lie on a net’s copper, each once, and a pad of several nets with each", () => {
  const r1 = part("R1", "10 10", ["A", "0 0"], ["B", "0 3"]);
  // The first track of C runs down through both pads, the second touches neither, and D crosses
  // pad 2 alone. The board gets the first one twice, which must not name a pad twice. Lines are
  // made per net, so pad 2 appears under both C and D.
  const [down, far, over] = [track("C", "10 8", "10 15"), track("C", "10 15", "20 15"), track("D", "5 13", "15 13")];
  expect(shortLines("R1", [], shortsAt(boardOf(r1, down, far, over, down), "R1"))).toEqual([
    "A short: R1 pad 1 (A) at 10, 10 on a track (C) on F.Cu; R1 pad 2 (B) at 10, 13 on a track (C) on F.Cu. Take that copper off, or place R1 elsewhere.",
    "A short: R1 pad 2 (B) at 10, 13 on a track (D) on F.Cu. Take that copper off, or place R1 elsewhere.",
  ]);
});

it("tells of a hole without plating that is drilled through a track, also through one of the part's own nets", () => {
  // The bare hole lands at 10 + 5 = 15, 10. Track A belongs to the part's own net and would be no
  // short, yet the drill still severs it; track B passes 0.4 mm off the centre on the far side and
  // is cut as well.
  const socket = part("J1", "10 10", ["A", "0 0"], ["", "5 0", 1, THROUGH.replace("thru", "np_thru")]);
  const drilled = boardOf(socket, track("A", "10 10", "20 10"), track("B", "10 10.4", "20 10.4", { layer: "B.Cu" }));
  expect(shortLines("J1", [], shortsAt(drilled, "J1"))).toEqual([
    "Cut: J1’s hole at 15, 10 through a track (A) on F.Cu. Take that copper off, or place J1 elsewhere.",
    "Cut: J1’s hole at 15, 10 through a track (B) on B.Cu. Take that copper off, or place J1 elsewhere.",
  ]);
});

it("puts a part beside its pin where its pads keep their clearance from other nets' tracks", async () => {
  // Four tracks of B run 1 and 2 mm to either side of the pin at x = 20, so the spot closest to
  // the pin is often too tight.
  const bus = [18, 19, 21, 22].map((x) => track("B", `${x} 5`, `${x} 35`));
  const pads = [part("U1", "20 20", ["A", "0 0"]), part("C1", "50 30", ["A", "0 0"], ["G", "2 0"])];
  const routed = boardOf('(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))', ...pads, ...bus);
  const gapWith = async (clearance: number) => {
    const copper = { clearance: (net: string | null) => (net === "B" ? clearance : 0.1), edge: 0 };
    // Only B gets the clearance under test; other nets ask for 0.1.
    const placed = await itemOps(routed, [{ op: "place_near", ref: "C1", anchor: "U1.1" }], library, { copper });
    const { board } = editItems(routed, placed, {});
    const tracks = obstacles(board).list.filter(({ kind }) => kind === "track");
    const own = obstacles(board).list.filter(({ ref }) => ref === "C1");
    // The smallest gap between any pad of C1 and any track, measured on the edited board and not
    // taken from the operation.
    return Math.min(...own.flatMap(({ shape }) => tracks.map((track) => shapeGap(shape, track.shape))));
  };
  // The tiny allowance absorbs floating-point error in the gap.
  for (const clearance of [0.1, 0.3, 0.8]) expect(await gapWith(clearance)).toBeGreaterThanOrEqual(clearance - 1e-6);
  // When no spot near the pin keeps the clearance, the request is refused; the part is not put
  // down with less.
  await expect(gapWith(20)).rejects.toThrow("its pads would be too close to copper of other nets");
});

it("leaves a part where it stands when the search ends within a hair of that", async () => {
  const chip = part("U1", "20 20", ["A", "0 0"]);
  const place = (at: string) => {
    const board = boardOf('(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))', chip, part("C1", at, ["A", "0 0"]));
    return itemOps(board, [{ op: "place_near", ref: "C1", anchor: "U1.1" }], library);
  };
  // A first run from far away finds where the search ends. The next two runs start 0.001 and 0.1
  // mm from there: the first shift is too small to be worth an operation, the second yields one.
  const [{ at } = { at: undefined }] = (await place("50 30")) as { at?: [number, number] }[];
  expect(await place(`${at![0] + 0.001} ${at![1]}`)).toEqual([]);
  expect(await place(`${at![0] + 0.1} ${at![1]}`)).toHaveLength(1);
});

it("puts a new part on the side of the pin that it serves, and leaves any other on its own", async () => {
  const chip = part("U1", "20 20", ["A", "0 0"], ["G", "3 0"]);
  const behind = chip.replaceAll('"F.', '"B.');
  const drilled = part("U1", "20 20", ["A", "0 0", 1, THROUGH]);
  // The board ends at y = 40, so the part at 50, 60 lies outside it and counts as new, while the
  // one at 50, 30 already has its place.
  const [waiting, standing] = ["50 60", "50 30"].map((at) => part("C1", at, ["A", "0 0"], ["G", "2 0"])) as [
    string,
    string,
  ];
  const placedWith = async (chip: string, capacitor: string, oneSide = false) => {
    const start = boardOf('(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))', chip, capacitor);
    const rules = { pads: { clearance: () => 0.2, holeClearance: 0.25 }, oneSide };
    const ops = await itemOps(start, [{ op: "place_near", ref: "C1", anchor: "U1.1" }], library, rules);
    const { side, pads } = editItems(start, ops, {}).board.footprint("C1")!;
    const [x, y] = pads[0]!.at;
    // Besides the side, the first pad has to end up within 3 mm of the pin at 20, 20.
    return [side, Math.hypot(x - 20, y - 20) < 3];
  };
  expect(await placedWith(behind, waiting)).toEqual(["back", true]);
  // Three reasons to stay in front: the pin is there, the pin goes through the board, or the part
  // already stands on the board.
  const onFront = [placedWith(chip, waiting), placedWith(drilled, waiting), placedWith(behind, standing)];
  for (const placed of [...onFront, placedWith(behind, waiting, true)]) expect(await placed).toEqual(["front", true]);
  // A part that waits on the back stays there, even though the pin is in front.
  expect(await placedWith(chip, waiting.replaceAll('"F.', '"B.'))).toEqual(["back", true]);
  const full = part("X1", "30 20", ...[-24, -12, 0, 12, 24].map((x): [string, string] => ["", `${x} 0`]));
  // X1's courtyard reaches 30 mm to each side and 20 mm up and down from 30, 20, which fills the
  // whole back. With no room beside the pin there, C1 has to go to the front.
  const crowded =
    behind + full.replace(/\)$/, '(fp_rect (start -30 -20) (end 30 20) (layer "F.CrtYd")))').replaceAll('"F.', '"B.');
  expect(await placedWith(crowded, waiting)).toEqual(["front", true]);
});

it.each([
  ["an RF setup names", "L1", ["ANT"]],
  ["a part at its foot names", "AE1", []],
])("puts no part into the field of an antenna's arm that %s, but its match to its foot", async (_, foot, antennas) => {
  const parts = [
    part("U1", "34 6", ["A", "0 0"]),
    part(foot, "20 14", ["ANT", "0 0"]),
    part("R1", "50 30", ["A", "0 0"], ["GND", "2 0"]),
    part("C1", "55 30", ["ANT", "0 0"], ["GND", "2 0"]),
  ];
  // The arm rises from the foot at 20, 14 to y = 4 and then runs right, passing 2 mm above U1's
  // pin at 34, 6.
  const arm = [track("ANT", "20 14", "20 4"), track("ANT", "20 4", "40 4")];
  const placed = async (ref: string, anchor: string, ...ground: string[]) => {
    const board = boardOf('(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))', ...parts, ...arm, ...ground);
    const copper = { clearance: () => 0.2, edge: 0.3 };
    const rules = { copper, arms: (board: BoardFile) => armFields(board, antennas) };
    const ops = await itemOps(board, [{ op: "place_near", ref, anchor }], library, rules);
    return editItems(board, ops, {})
      .board.footprint(ref)!
      .pads.map(({ at }) => at);
  };
  const ground = filled("GND", "B.Cu", "plane", 0, 10, 60, 40);
  const heights = async (...ground: string[]) => (await placed("R1", "U1.1", ...ground)).map(([, y]) => y);
  // The pin at y = 6 pulls R1 up into the field, as the check without ground shows. With ground
  // from y = 10 down, both its pads must land below the field instead.
  expect(Math.min(...(await heights(ground)))).toBeGreaterThan(9);
  // Without ground, nothing tells an arm from its feed line.
  expect(Math.max(...(await heights()))).toBeLessThan(9);
  // C1 shares the antenna's net and is measured by its first pad: it may sit close to the foot,
  // where R1 could not go.
  const [[x, y]] = (await placed("C1", `${foot}.1`, ground)) as [[number, number]];
  expect(Math.hypot(x - 20, y - 14)).toBeLessThan(2.5);
});

// Each row pairs one request with the full text of its refusal. The stackup row fails because the
// items helper passes no stackup data along.
it.each<[Given, string]>([
  [
    { op: "flip", ref: "R1" },
    'R1 has copper on its pads (1 end). Give tracks: "remove" (clears it, then moves the part) or "leave" (moves the part and reports the open ends).',
  ],
  [{ op: "align", refs: ["R2", "R9"], axis: "x" }, "No footprint R9 on amp.kicad_pcb."],
  [{ op: "mounting_hole", ref: "H1", at: [0, 0], size: "M3" }, "H1 is already on amp.kicad_pcb."],
  [
    { op: "edge", ref: "R2", edge: "top", along: 1, inset: 0 },
    "R2 has no courtyard; place it with place {at, rotation} instead.",
  ],
  [{ op: "stackup", count: 4, template: "X" }, "stackup: no 4-layer stackup X with its plies in Vesk’s data."],
  [
    { op: "place_block", region: "io" },
    "place_block is arranged by the hub before the step; it reached the board unexpanded.",
  ],
])("refuses %j", async (op, refusal) => {
  // Comparing the message as a property demands the exact text, where a plain string in toThrow
  // would accept a part of it.
  await expect(items(op)).rejects.toThrow(expect.objectContaining({ name: "EditError", message: refusal }));
});

it("refuses a reference that two parts have before it asks what becomes of their tracks", async () => {
  // One track joins both parts and the move says nothing about tracks, so the copper refusal would
  // fit too; the doubled reference has to win.
  const twice = boardOf(...["10 10", "20 10"].map((at) => part("R1", at, ["A", "0 0"])), track("A", "10 10", "20 10"));
  await expect(itemOps(twice, [{ op: "move", ref: "R1", by: [1, 0] }], library)).rejects.toThrow(
    "R1 is on amp.kicad_pcb 2",
  );
});

it("turns operations into changes of the board's items", async () => {
  const made = await items(
    { op: "mounting_hole", at: [1, 1], size: "M3" },
    { op: "mounting_hole", at: [2, 2], size: "M2" },
    { op: "rotate", ref: "R1", angle: 45, any: true, tracks: "leave", reason: "fit" },
    { op: "align", refs: ["R1", "R2"], axis: "y", tracks: "leave" },
    { op: "place_in", ref: "R2", within: [0, 0, 1, 1], pulls: [], ignore: [] },
    { op: "netclasses" },
  );
  const hole = (name: string) => ({ footprint: `MountingHole:${name}`, libText: `(footprint "MountingHole:${name}")` });
  // Six requests give five operations, as netclasses changes no item. New holes take the free
  // numbers H2 and H4. The rotation loses the fields that were needed for checking alone. Aligning
  // brings R2 from y = 12 to R1's 10, hence -2, and the range 0 to 1 spans the whole board, so R2
  // lands in its middle at 30, 20.
  expect(made).toEqual([
    { op: "mounting_hole", ref: "H2", at: [1, 1], ...hole("MountingHole_3.2mm_M3"), keepout: 3.5 },
    { op: "mounting_hole", ref: "H4", at: [2, 2], ...hole("MountingHole_2.2mm_M2"), keepout: 2.5 },
    { op: "rotate", ref: "R1", angle: 45 },
    { op: "move", ref: "R2", by: [0, -2] },
    { op: "place", ref: "R2", at: [30, 20], rotation: 0 },
  ]);
});

it("writes the stackups that a fab publishes", async () => {
  const template = {
    name: "FOUR",
    layers: 4,
    thickness: 1.6,
    plies: [
      { copper: 0.035 },
      { prepreg: "7628", t: 0.2 },
      { copper: 0.015 },
      { core: 1.1 },
      { copper: 0.015 },
      { prepreg: "1080", t: 0.2 },
      { copper: 0.035 },
    ],
  };
  const stackups: FabStackups = {
    of: (fab) => (fab?.id === "acme" ? [template] : []),
    held: () => [template],
    standard: (_, layers) => (layers === 4 ? template : undefined),
    // The 1080 prepreg has no value on purpose, to reach the refusal below; cores get 4.6.
    er: (ply) => ("prepreg" in ply ? (ply.prepreg === "7628" ? 4.4 : null) : 4.6),
  };
  const acme = { id: "acme", stackups: "acme" };
  const parse = (op: object, fab?: typeof acme) => parsePcbOps([{ op: "stackup", ...op }], fab, stackups) as ItemOp[];
  // The name is matched without regard to case or outer spaces, and the stored operation carries
  // the published spelling and the fab's id.
  expect(parse({ count: 4, template: " four " }, acme)).toEqual([
    { op: "stackup", count: 4, template: "FOUR", fab: "acme" },
  ]);
  expect(() => parse({ count: 4, template: "FIVE" }, acme)).toThrow(
    "template is one of the fab’s 4-layer stackups with its plies (FOUR).",
  );
  // Without a fab there is no list to choose from, so even a name that exists is refused.
  expect(() => parse({ count: 4, template: "FOUR" })).toThrow("leave template out for Vesk’s default");

  const write = (plies: unknown[]) =>
    itemOps(board, parse({ count: 4 }), library, {
      stackups: { ...stackups, held: () => [{ ...template, plies: plies as [] }] },
    });
  // One ply without a value stops the whole stackup; nothing is written in part or filled in with
  // a guess.
  await expect(write(template.plies)).rejects.toThrow("stackup: FOUR’s data gives no εr for its 1080 prepreg.");
  // The first four plies leave out the 1080, so writing succeeds. Prepreg keeps its own name as
  // material and the core becomes FR4. The 1.6 mm is the template's stated thickness, not the sum
  // of the plies.
  expect(await write(template.plies.slice(0, 4))).toEqual([
    {
      op: "stackup",
      known: "FOUR, sold as 1.6 mm",
      count: 4,
      plies: [
        { kind: "copper", thickness: 0.035 },
        { kind: "prepreg", thickness: 0.2, material: "7628", er: 4.4 },
        { kind: "copper", thickness: 0.015 },
        { kind: "core", thickness: 1.1, material: "FR4", er: 4.6 },
      ],
    },
  ]);
});

it("draws the area round a printed antenna from its pads on, out to the board's edge and up to other parts", async () => {
  const arm = '(fp_poly (pts (xy -5 -4) (xy 0.5 -4) (xy 0.5 0.5) (xy -5 0.5)) (layer "F.Cu") (fill yes))';
  const yard = '(fp_rect (start -6 -5) (end 2 2) (layer "F.CrtYd"))';
  // Returns the box of the first rule area and whether it forbids tracks and pads. With x = 15 the
  // arm spans 10 to 15.5, the courtyard 9 to 17 by 1 to 8, and C1 stands at 19, 3.
  const areaOf = async (ref: string, margin?: number, x = 15, drawn = arm) => {
    const antenna = part(ref, `${x} 6`, ["RF", "0 0"], ["GND", "-4 0"]).replace(/\)$/, ` ${drawn} ${yard})`);
    const outline = '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))';
    const start = boardOf(outline, antenna, part("C1", `${x + 4} 3`, ["A", "0 0"]));
    const around = { ref, ...(margin !== undefined && { margin }) };
    const ops = await itemOps(start, [{ op: "rule_area", layers: ["F.Cu"], around }], library);
    const [{ box, no } = { box: null, no: null }] = ruleAreas(editItems(start, ops, {}).board);
    return [box, no?.tracks, no?.pads];
  };
  // To the left the area goes 5 mm past the arm, 10 - 5 = 5; to the right it stops 1.5 mm short of
  // C1's centre, at 17.5. It reaches the board's edge at y = 0 and ends at 5.5, just above the
  // pads' centres at 6.
  expect(await areaOf("AE1")).toEqual([{ x1: 5, y1: 0, x2: 17.5, y2: 5.5 }, false, false]);
  // Five millimetres past the arm would be 7 - 5 = 2, which leaves a 2 mm strip, so the area goes
  // on to the edge at 0.
  expect(await areaOf("AE1", undefined, 12), "and no finger of ground beside it").toEqual([
    { x1: 0, y1: 0, x2: 14.5, y2: 5.5 },
    false,
    false,
  ]);
  // To the right 3.5 mm stay open up to the edge at 60, because C1 stands there at 58.
  expect(await areaOf("AE1", undefined, 54), "but where a part stands there").toEqual([
    { x1: 44, y1: 0, x2: 56.5, y2: 5.5 },
    false,
    false,
  ]);
  // A given margin replaces the default reach, so the area no longer extends to the board's edge.
  expect(await areaOf("AE1", 1)).toEqual([{ x1: 9, y1: 1, x2: 17, y2: 5.5 }, false, false]);
  const wired = await areaOf("AE1", undefined, 15, "");
  expect(wired, "of one that draws none its courtyard, which its feed may enter").toEqual([
    { x1: 9, y1: 1, x2: 17, y2: 8 },
    false,
    false,
  ]);
  const kept = (x: number) =>
    `(zone (layers "F.Cu" "B.Cu") (keepout (tracks not_allowed) (vias not_allowed) (pads allowed) (copperpour not_allowed) (footprints allowed)) (polygon (pts (xy ${x} 1) (xy ${x + 5} 1) (xy ${x + 5} 5) (xy ${x} 5))))`;
  // The description and the keepout zone mark this part as a module with an antenna. The area
  // takes over the zone's box, 17 to 22 by 1 to 5, and forbids tracks, unlike the area of a bare
  // antenna.
  const module = (x: number) => areaOf("U1", undefined, 15, `(descr "module with antenna") ${kept(x)}`);
  expect(await module(17), "of a module the end that it keeps free, not its pads").toEqual([
    { x1: 17, y1: 1, x2: 22, y2: 5 },
    true,
    false,
  ]);
  // The drawing is the same as AE1's and only the reference differs, yet the area is the plain
  // courtyard and tracks are forbidden.
  expect(await areaOf("NT1"), "of any other part its courtyard").toEqual([
    { x1: 9, y1: 1, x2: 17, y2: 8 },
    true,
    false,
  ]);
});
