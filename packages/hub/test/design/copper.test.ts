/*
 * Runs copper operations on small boards built from text and compares the drawn items, the summary
 * lines, the warnings, the promises and the refusals. Most cases pass through copperOps with one
 * set of settings, either on a shared board by way of run or on a board made for the case.
 * Operations in one call are applied in their order, and a later call goes on from the board that
 * the former returned. The last groups follow the router's own tracks, which cleanup may merge,
 * cut or take off where it leaves those that somebody drew.
 */
import {
  type CopperSettings,
  connectLayer,
  copperOps,
  type NetGeometry,
  settleCopper,
  zoneNet,
} from "@gavrovesk/hub/design/copper";
import { isRouted, routedUuids } from "@gavrovesk/hub/design/copper/routed";
import type { CopperOp } from "@gavrovesk/hub/design/pcbops";
import type { RemoveCopperOp, ViaOp } from "@gavrovesk/hub/design/pcbops/types";
import type { ClassRow } from "@gavrovesk/hub/layout/model";
import { connectivity, islandsByNet } from "@gavrovesk/kicad/connectivity";
import { copperItems } from "@gavrovesk/kicad/route";
import { describe, expect, it } from "vitest";
import { boardOf, corners, filled, part, THROUGH, track, via } from "../../../kicad/test/copper.js";

/**
 * The ground that the geometry of a net is laid on: a net without an entry in the map below gets
 * these values as they are.
 */
const plain: NetGeometry = {
  kind: null,
  row: null,
  width: 0.2,
  clearance: 0.2,
  via: { size: 0.6, drill: 0.3 },
  pair: null,
  controlled: false,
};
const row = { target: { mode: "single", ohms: 50, tolerance: 0.1 } } as ClassRow;
/**
 * Each entry holds only what differs from plain. D+ keeps plain's width of 0.2 mm next to a pair
 * width of 0.42 mm, so a test can tell which of the two a track took. VCC's 0.6 A turns up again
 * in the refusals.
 */
const nets = new Map<string | null, Partial<NetGeometry>>([
  ["VCC", { kind: "power", width: 0.5, row: { current: 0.6 } as ClassRow }],
  ["HOT", { kind: "high-current" }],
  ["S", { kind: "signal" }],
  ["RF", { controlled: true, row, width: 0.35 }],
  ["ANT", { controlled: true, row, width: 0.67 }],
  ["D+", { controlled: true, row, kind: "diff", pair: { width: 0.42, gap: 0.2 } }],
]);
const settings: CopperSettings = {
  // Spreading undefined adds nothing, so an unknown net, or null, falls back to plain. The entry
  // comes second, or plain would overwrite it.
  geometry: (net) => ({ ...plain, ...nets.get(net) }),
  edge: 0.3,
  hole: 0.25,
  holeToHole: 0.25,
  minWidth: 0.1,
};

/**
 * The tests lean on exact places here. C has two tracks with a gap from 5 to 8 at y = 10, hence
 * four open ends; D's track ends 15 mm before the board's right edge at x = 40; the zone named
 * quiet has no net. Pads without a size are 1 mm wide. Moving an item changes the expected texts
 * below.
 */
const board = boardOf(
  '(gr_rect (start -20 -20) (end 40 20) (layer "Edge.Cuts"))',
  part("U1", "0 0", ["VCC", "0 0", 0.3], ["A", "0 3"], ["B", "0 6", 1, THROUGH]),
  part("U2", "10 0", ["VCC", "0 0"], ["A", "0 3"], ["B", "0 6", 1, THROUGH]),
  part("U3", "0 -15", ["C", "0 0"], ["P", "5 0"], ["N", "10 0"], ["HOT", "15 0"]),
  track("C", "0 10", "5 10"),
  track("C", "8 10", "12 10"),
  track("D", "20 10", "25 10"),
  part("C1", "-2 0", ["VCC", "0 0"]),
  part("IC1", "-4 0", ["VCC", "0 0", 0.3]),
  part("U4", "30 -15", ["G", "0 0", 3, THROUGH.replace("circle", "rect")]),
  track("/io/E", "-10 18", "-8 18"),
  via("/io/E", "-10 18"),
  via("/io/E", "-5 18"),
  via("D", "20 10"),
  filled("GND", "B.Cu", "ground", 30, 0, 35, 5),
  `(zone (net "") (layer "B.Cu") (name "quiet") (keepout (tracks not_allowed)) (polygon ${corners(36, 0, 38, 5)}))`,
);
/**
 * Every call starts from the same shared board, so what one test draws is not there for the next;
 * operations that build on each other go into one call.
 */
const run = (...ops: CopperOp[]) => copperOps(board, ops, settings);
/**
 * No width is given, so copperOps takes the one that the net's class asks for, unless a test adds
 * its own.
 */
const wire = (net: string, ...points: [number, number][]) => ({
  op: "track" as const,
  net,
  path: [{ layer: "F.Cu", points }],
});

describe("Copper operations", () => {
  // A lone track of a pair takes the pair's 0.42 mm though the net's plain width is 0.2 mm. Only
  // the op marked as routed gets 0.2 mm.
  it("draw one track of a pair with an impedance as wide as side by side, but for the router's", () => {
    const line = wire("D+", [0, 0], [5, 0]);
    const draw = (op: CopperOp) => copperOps(boardOf(part("U1", "0 0", ["D+", "0 0"])), [op], settings).board;
    const drawn = [line, { ...line, width: 0.42 }, { ...line, routed: true }].map(draw);
    expect(drawn.flatMap((board) => copperItems(board).map(({ width }) => width))).toEqual([0.42, 0.42, 0.2]);
    // Here 0.2 mm is refused although it is the width in the net's geometry: for a track that is
    // not the router's, the pair's width counts.
    expect(() => draw({ ...line, width: 0.2 })).toThrow("its width is its class's, 0.42 mm");
    // The doubled pads of a socket leave no room for that.
    const socket = boardOf(part("J1", "0 0", ["D+", "0 0"], ["D+", "5 0"]));
    // Both ends are pads of one part on one net, and with them named the same 0.2 mm that was
    // refused above passes.
    const joined = copperOps(socket, [{ ...line, from: "J1.1", to: "J1.2", width: 0.2 }], settings).board;
    expect(copperItems(joined)).toMatchObject([{ width: 0.2 }]);
  });

  it("reach a pad that is narrower than a controlled line by a neck, and tell of it", () => {
    // The pins are 0.25 mm wide at a pitch of 0.5 mm. A line of 0.67 mm led onto the middle one
    // would leave 0.5 - 0.335 - 0.125 = 0.04 mm to each neighbour where 0.2 mm is needed, so it
    // must get narrow before it arrives.
    const chip = part("U1", "0 0", ["A", "0 -0.5", 0.25], ["ANT", "0 0", 0.25], ["B", "0 0.5", 0.25]);
    const fine = boardOf(chip, part("L1", "5 0", ["ANT", "0 0", 0.8]));
    const ends = { from: "U1.2", to: "L1.1" };
    for (const op of [
      { ...wire("ANT", [0, 0], [5, 0]), ...ends },
      { op: "connect" as const, net: "ANT", ...ends },
    ]) {
      const { summary, board } = copperOps(fine, [op], settings);
      // The length counts from the pad's edge: 0.125 mm of pad and 0.425 mm of neck put the change
      // to the full width 0.55 mm from the pin's middle.
      expect(summary[0]).toBe("ANT necks to 0.25 mm over 0.425 mm into U1.2 (0.25 mm wide; the class is 0.67 mm)");
      expect(
        copperItems(board)
          .map(({ width }) => width)
          .sort(),
      ).toEqual([0.25, 0.67]);
      // A path made of a narrow and a wide piece must still count as a connection, or each
      // repeated connect would lay a second track over it.
      const again = copperOps(board, [{ op: "connect", net: "ANT", ...ends }], settings).summary;
      expect(again).toEqual(["connect ANT: nothing to draw, its tracks lead there already"]);
    }
    // The stub between pin and via needs the neck as well; without a stub there is no track, and
    // so nothing to tell of.
    const viaBeside = (stub: boolean) =>
      copperOps(fine, [{ op: "via", net: "ANT", near: "U1.2", within: 2, stub }], settings);
    expect([true, false].map((stub) => viaBeside(stub).summary.some((line) => line.includes("necks")))).toEqual([
      true,
      false,
    ]);
    const supply = boardOf(chip.replace("ANT", "VCC"), part("L1", "5 0", ["VCC", "0 0", 0.8]));
    // 0.67 mm is given by hand and is more than the 0.5 mm of VCC's class, so the note must name
    // the track's width and not the class's.
    const wide = { ...wire("VCC", [0, 0], [5, 0]), ...ends, width: 0.67 };
    expect(copperOps(supply, [wide], settings).summary[0]).toMatch(/ \(0\.25 mm wide; the track is 0\.67 mm\)$/);
    // Two such pins only 1 mm apart: a neck of 0.55 mm from either middle makes 1.1 mm, so no wide
    // piece fits between and the whole track is narrow. The 0.75 mm told are the 1 mm less half a
    // pad at either end.
    const beside = boardOf(chip, chip.replace('"U1"', '"U2"').replace("(at 0 0)", "(at 1 0)"));
    expect(copperOps(beside, [{ ...wire("ANT", [0, 0], [1, 0]), from: "U1.2", to: "U2.2" }], settings).summary).toEqual(
      [
        "ANT necks to 0.25 mm over 0.75 mm into U1.2 (0.25 mm wide; the class is 0.67 mm)",
        "track ANT on F.Cu: 1 segment, 1 mm, W 0.25, 0 vias",
      ],
    );
    // Between pads that meet, the track is narrow in their copper alone.
    const meeting = boardOf(chip, part("L1", "0.5 0", ["ANT", "0 0", 0.8]));
    // U1's pad reaches to 0.125 and L1's begins at 0.1, so no bit of the track lies outside of pad
    // copper and no neck is told.
    expect(copperOps(meeting, [{ ...wire("ANT", [0, 0], [0.5, 0]), ...ends }], settings).summary).toEqual([
      "track ANT on F.Cu: 1 segment, 0.5 mm, W 0.25, 0 vias",
    ]);
    // This pin is 0.35 mm wide and the other 0.25 mm. The track starts at the wider one, yet the
    // note has to name the narrower, which sets the neck.
    const wider = part("U2", "1 0", ["A", "0 -0.5", 0.25], ["ANT", "0 0", 0.35], ["B", "0 0.5", 0.25]);
    const between = { ...wire("ANT", [1, 0], [0, 0]), from: "U2.2", to: "U1.2" };
    expect(copperOps(boardOf(chip, wider), [between], settings).summary[0]).toMatch(/ into U1\.2 \(0\.25 mm wide; /);
    // Another pad is so near that the track's round end may not pass its own towards that.
    const coil = part("L1", "5 0", ["ANT", "0 0", 0.6], ["B", "0.82 0", 0.6]);
    // L1's pad for B begins at x = 5.52. A round end of radius 0.335 mm at x = 5 would reach 5.335
    // and leave only 0.185 mm. The track stops at 4.965 instead, where its end is flush with its
    // own pad at 5.3 and leaves 0.22 mm.
    const within = copperOps(
      boardOf(part("U1", "0 0", ["ANT", "0 0", 0.8]), coil),
      [{ ...wire("ANT", [0, 0], [5, 0]), from: "U1.1", to: "L1.1" }],
      settings,
    );
    expect(within.summary).toEqual(["track ANT on F.Cu: 1 segment, 4.965 mm, W 0.67, 0 vias"]);
  });

  it("lead a supply to what takes little of it by a signal's width", () => {
    // The value of 10k is what marks R1 as a part that draws little from the supply.
    const divider = part("R1", "0 0", ["VCC", "0 0"], ["FB", "3 0"]).replace('"R1")', '"R1") (property "Value" "10k")');
    const board = boardOf(divider, part("U1", "0 5", ["VCC", "0 0"]), part("U2", "0 9", ["VCC", "0 0"]));
    // A function comes back instead of a summary, since toThrow has to make the call itself; the
    // first case calls it at once.
    const drawn = (from: [number, number], ends: object) => () =>
      copperOps(board, [{ ...wire("VCC", from, [0, 5]), ...ends, width: 0.2 }], settings).summary;
    expect(drawn([0, 0], { from: "R1.1", to: "U1.1" })()).toEqual([
      "track VCC on F.Cu: 1 segment, 5 mm, W 0.2, 0 vias",
    ]);
    // The same net and width between two chips is refused, so it is the resistor at the end that
    // allows 0.2 mm and not the width as such.
    expect(drawn([0, 9], { from: "U2.1", to: "U1.1" })).toThrow("VCC is in a power class");
  });

  it("stitches where the net has an area, and not into another's island in it", () => {
    // The box runs from x to 20 and from 0 to 8. Where two areas overlap, the one with the higher
    // priority gets the copper, so ISO at priority 1 cuts into GND at 0.
    const area = (net: string, x: number, priority: number, layers = "F&B.Cu") =>
      `(zone (net "${net}") (layers "${layers}") (priority ${priority}) (polygon ${corners(x, 0, 20, 8)}))`;
    const field: [number, number][] = [
      [0, 0],
      [20, 0],
      [20, 8],
      [0, 8],
    ];
    // On one side alone, its vias would join nothing either.
    for (const layers of ["F&B.Cu", "F.Cu"]) {
      const board = boardOf(area("GND", 0, 0), area("ISO", 8, 1, layers));
      const { summary } = copperOps(board, [{ op: "stitch", net: "GND", area: field, pitch: 4 }], settings);
      // At a pitch of 4 mm the field has ten spots, at x = 2, 6, 10, 14, 18 and y = 2, 6. ISO
      // begins at x = 8, which takes the six on the right and leaves four.
      expect(summary).toEqual(["stitch GND: area at pitch 4 mm: 4 vias (6 spots skipped: in other nets’ areas)"]);
    }

    // A fab mills the edge no more exactly where the project's rule asks for less.
    const outline = `(gr_rect (start 0 0) (end 20 8) (layer "Edge.Cuts"))`;
    // The area starts right on the outline at y = 0, and the edge setting passed below is 0, so
    // only a minimum of the code's own keeps the vias away.
    const atEdge = { op: "stitch" as const, net: "GND", area: [[4, 0], [8, 0], [8, 4], [4, 4]] as [number, number][], pitch: 0.8 }; // biome-ignore format: corners
    const { board: stitched } = copperOps(boardOf(outline, area("GND", 0, 0)), [atEdge], { ...settings, edge: 0 });
    const rows = copperItems(stitched).map(({ points }) => points[0]![1]);
    // A via has a radius of 0.3 mm, so a centre at 0.5 or more leaves at least 0.2 mm to the edge.
    // The count is checked as well because Math.min of no rows is Infinity, which would pass.
    expect([rows.length > 0, Math.min(...rows) >= 0.5]).toEqual([true, true]);

    // Between planes of a supply and of the ground, what joins the latter to a pad or a track
    // of it makes more than a hole.
    const planes = ["In1.Cu", "In2.Cu"].map((layer, i) => area(["GND", "VCC"][i]!, 0, 0, layer));
    const pins = [-3, -1, 1, 3].map((x): [string, string] => ["A", `${x} 4`]);
    // The ground pad of 5 mm covers x from 7.5 to 12.5 and y from 1.5 to 6.5, so the spots at 10,
    // 2 and 10, 6 lie in it.
    const chip = part("U1", "10 4", ["GND", "0 0", 5], ...pins);
    const among = boardOf(...planes, chip, track("GND", "0 2", "5 2"));
    // The track covers the spot at 2, 2 and the pad the two at x = 10. These three vias join the
    // ground plane to something; the other seven would only pierce the supply's plane.
    expect(copperOps(among, [{ op: "stitch", net: "GND", area: field, pitch: 4 }], settings).summary).toEqual([
      "stitch GND: area at pitch 4 mm: 3 vias (7 spots skipped: in other nets’ areas)",
    ]);

    // Filled, but for a pocket round 14, 2 that no pour reaches, and with a piece round 18, 2 that reaches no pad
    const poured = (...fills: [number, number, number, number][]) =>
      `(zone (net "GND") (layers "F&B.Cu") (fill yes) (polygon ${corners(0, 0, 20, 8)}) ${fills
        .map((box) => `(filled_polygon (layer "F.Cu") ${corners(...box)})`)
        .join(" ")})`;
    // C1's first pad lies right on the spot at 2, 6. Its second is 2.5 mm wide round 6, 3.5 and so
    // begins at y = 2.25, which a via of radius 0.3 mm at 6, 2 would overlap.
    const pocket = boardOf(
      poured([0, 0, 12, 8], [16, 0, 20, 4]),
      part("C1", "2 6", ["GND", "0 0"], ["GND", "4 -2.5", 2.5]),
    );
    const fenced = copperOps(pocket, [{ op: "stitch", net: "GND", area: field, pitch: 4 }], settings);
    // The ten spots add up: four vias at 2, 2, at 6, 6 and at x = 10; one spot on each of C1's
    // pads; and the four at x = 14 and 18, which lie in no fill or in the piece that reaches no
    // pad.
    expect(fenced.summary).toEqual([
      "stitch GND: area at pitch 4 mm: 4 vias (1 spot skipped: not legal, near C1 pad 1 (an SMD pad narrower than 2 mm: no via in it); 1 spot skipped: in pads; 4 spots skipped: no copper of GND to join there)",
    ]);
    // Stitching a second time must add nothing. The four spots drawn before now count as taken,
    // while the other reasons stay the same.
    const again = copperOps(fenced.board, [{ op: "stitch", net: "GND", area: field, pitch: 4 }], settings);
    expect(again.summary[0]).toContain("0 vias (1 spot skipped: not legal, near C1 pad 1");
    expect(again.summary[0]).toContain("; 4 spots skipped: GND has a via or a plated hole there; ");
  });

  // The whole text is compared, since it tells the caller what to change. In the first row 0.2 mm
  // is less than the pad's 0.3 mm, which no neck may be. In the second the width fits the pad, but
  // 1.2 - 0.15 = 1.05 mm lie beyond it, just over the 1 mm that a neck has when it leads to no
  // pad.
  it.each<[CopperOp, string]>([
    [
      { ...wire("VCC", [0, 0], [0.8, 0]), from: "U1.1", width: 0.2 },
      "VCC is in a power class: its tracks are at least 0.5 mm wide; a neck into U1.1 is no narrower than the pad (0.3 mm). 0.2 mm carry its 0.6 A, but lose more voltage: set its class’s width first (layout_edit class) where that may be. This is the track from U1.1 to 0.8, 0, 0.8 mm long, 0.65 mm of it beyond its pads.",
    ],
    [
      { ...wire("VCC", [0, 0], [1.2, 0]), from: "U1.1", width: 0.3 },
      "VCC is in a power class: its tracks are at least 0.5 mm wide; a neck that reaches 1 mm or less beyond the pad (3 mm from a chip’s pin to a capacitor, and to a pour or a wide pad of the net where its recorded current leaves it cool), one leg into a pad of the net narrower than that (from or to the pad), may be as narrow as the pad. 0.3 mm carry its 0.6 A, but lose more voltage: set its class’s width first (layout_edit class) where that may be. This is the track from U1.1 to 1.2, 0, 1.2 mm long, 1.05 mm of it beyond its pads.",
    ],
    [{ ...wire("A", [0, 3], [1, 3]), width: 0.05 }, "A: 0.05 mm is under the board's narrowest track (0.1 mm)."],
    [
      { ...wire("RF", [20, 0], [21, 0]), width: 0.3 },
      "RF is controlled (50 Ω): its width is its class's, 0.35 mm; change the class (layers phase) to change it. Without a width it necks by itself where a narrower pad's neighbours leave no room.",
    ],
    [
      wire("A", [0, 3], [0, 9.9]),
      "the new copper comes too close to other copper.\n" +
        "- segment 1 (A on F.Cu, 0, 3 → 0, 9.9): 0 mm from U1 pad 3 (B) at 0, 6; it needs 0.2 mm\n" +
        "- segment 1 (A on F.Cu, 0, 3 → 0, 9.9): 0 mm from track on F.Cu (C) at 0, 10; it needs 0.2 mm",
    ],
    [wire("NOPE", [0, 3], [0, 9.9]), "amp.kicad_pcb has no net NOPE."],
    [
      { op: "connect", net: "B", from: "U1.3", to: { via: [20, 10] } },
      "connect B: its pads share F.Cu, In1.Cu, In2.Cu, B.Cu; give layer.",
    ],
    [
      {
        op: "pair",
        nets: ["P", "N"],
        layer: "F.Cu",
        center: [
          [20, 0],
          [25, 0],
        ],
        gap: 0.1,
      },
      "the new copper comes too close to other copper.\n" +
        "- segment 1 (N on F.Cu, 20, 0.15 → 25, 0.15): 0.1 mm from track on F.Cu (P) at 20, -0.15; it needs 0.2 mm",
    ],
    [
      { op: "extend", net: "C", by: 1 },
      "extend C: the net has 4 open track ends (5, 10; 0, 10; 12, 10; 8, 10); give end.",
    ],
    [{ op: "remove_copper", net: "E" }, "amp.kicad_pcb has no net E; give its full name (/io/E)."],
    [{ op: "remove_copper", near: "R99" }, "No footprint R99 on amp.kicad_pcb."],
    [{ op: "extend", net: "A", by: 1 }, "extend A: the net has no open track end."],
    [
      { op: "extend", net: "D", by: 16 },
      "the new copper comes too close to other copper.\n" +
        "- segment 1 (D on F.Cu, 25, 10 → 41, 10): 0 mm from board edge at 40, 10; it needs 0.3 mm",
    ],
    [
      { op: "zone", net: "GND", name: "ground", layers: ["F.Cu"], outline: "board" },
      "zone ground: a zone of that name is on the board; change it with zone_edit, or give another name.",
    ],
    [
      {
        op: "stitch",
        net: "GND",
        area: [
          [-19, -19],
          [39, -19],
          [39, -5],
          [-19, -5],
        ],
        pitch: 1,
      },
      "stitch GND: more than 200 vias; take a larger pitch or a smaller area.",
    ],
  ])("refuse %j", (op, refusal) => {
    // Some numbers of the table: the pair with a gap of 0.1 mm has its middles at y = -0.15 and
    // 0.15, half of width plus gap from the centre line, and so breaks the clearance of 0.2 mm
    // between its own two tracks. Extending D from x = 25 by 16 mm ends at 41, past the edge at
    // 40.
    expect(() => run(op)).toThrow(expect.objectContaining({ name: "EditError", message: refusal }));
  });

  it("join a power chip's long pin to the pour before it by a neck that stays cool", () => {
    // The pin is 4.6 mm long and 0.8 mm wide. Its middle is at 0, so only what lies past x = 2.3
    // counts as neck.
    const pin = part("U1", "0 0", ["MOT", "0 0", 0.8]).replace("(size 0.8 0.8)", "(size 4.6 0.8)");
    const on = boardOf(pin, filled("MOT", "F.Cu", "mot", 3.7, -5, 13, 5));
    // Up to 1 mm beyond the pin, as with an end at 3.3, a neck needs no copper at its far end. An
    // end at 3.5 is 1.2 mm away and still before the pour at 3.7, so it is refused, while 3.8 lies
    // in the pour. An end at 5.4 makes 3.1 mm, over the limit of 3 mm.
    const draw = (current: number, width: number, x1: number, x2: number) => {
      const motor: NetGeometry = { ...plain, kind: "high-current", width: 3.5, row: { current } as ClassRow };
      const op = { ...wire("MOT", [x1, 0], [x2, 0]), from: "U1.1", width };
      // The geometry is replaced for whatever net is asked, so the class width is 3.5 mm and only
      // the current varies. Starting at 0 or at 2 makes no difference, as both are in the pin.
      return copperOps(on, [op], { ...settings, geometry: () => motor }).segments;
    };
    // The pin ends at 2.3 mm, and its pour begins 1.4 mm before it.
    for (const [current, from, to] of [[8, 0, 3.3], [8, 2, 3.3], [8, 0, 3.8], [8, 2, 3.8]] as const) // biome-ignore format: a table
      expect(draw(current, 0.8, from, to), `${current} A from ${from} to ${to}`).toBe(1);
    // It ends in no other copper, gets hot, is too long, or narrower than the pin.
    for (const [current, width, to] of [[8, 0.8, 3.5], [30, 0.8, 3.8], [8, 0.8, 5.4], [8, 0.7, 3.8]] as const) // biome-ignore format: a table
      expect(() => draw(current, width, 0, to), `${current} A by ${width} mm to ${to}`).toThrow("at least 3.5 mm wide");
  });

  // A neck's length leaves out the copper of both pads: from U1.1 to C1.1 it is 2 - 0.15 - 0.5 =
  // 1.35 mm. That is over 1 mm, and passes because a capacitor is at the other end. The row with
  // 0.2 mm passes between these two pads as well, though the table of refusals turns that width
  // down where the track leaves U1.1 for no pad.
  it.each<[CopperOp, string[]]>([
    [
      { ...wire("VCC", [0, 0], [0.8, 0]), from: "U1.1", width: 0.3 },
      [
        "track VCC on F.Cu: 1 segment, 0.8 mm, W 0.3, 0 vias",
        "VCC necks to 0.3 mm over 0.65 mm into U1.1 (0.3 mm wide; the class is 0.5 mm)",
      ],
    ],
    [
      { ...wire("VCC", [0, 0], [-2, 0]), from: "U1.1", to: "C1.1", width: 0.3 },
      [
        "track VCC on F.Cu: 1 segment, 2 mm, W 0.3, 0 vias",
        "VCC necks to 0.3 mm over 1.35 mm into U1.1 (0.3 mm wide; the class is 0.5 mm)",
      ],
    ],
    [
      { ...wire("VCC", [-4, 0], [-2, 0]), from: "IC1.1", to: "C1.1", width: 0.3 },
      [
        "track VCC on F.Cu: 1 segment, 2 mm, W 0.3, 0 vias",
        "VCC necks to 0.3 mm over 1.35 mm into IC1.1 (0.3 mm wide; the class is 0.5 mm)",
      ],
    ],
    [
      { ...wire("VCC", [-2, 0], [0, 0]), from: "C1.1", to: "U1.1", width: 0.2 },
      [
        "track VCC on F.Cu: 1 segment, 2 mm, W 0.2, 0 vias",
        "VCC necks to 0.2 mm over 1.35 mm into U1.1 (0.3 mm wide; the class is 0.5 mm)",
      ],
    ],
    [
      { op: "connect", net: "VCC", from: "U1.1", to: { via: [0.8, 0] }, layer: "F.Cu", width: 0.3 },
      [
        "connect VCC on F.Cu: 1 segment, 0.8 mm, W 0.3, 0 vias",
        "VCC necks to 0.3 mm over 0.65 mm into U1.1 (0.3 mm wide; the class is 0.5 mm)",
      ],
    ],
    [
      { ...wire("VCC", [-2.4, 0], [0, 0]), from: "C1.1", to: "U1.1", width: 0.3 },
      [
        "track VCC on F.Cu: 1 segment, 2 mm, W 0.3, 0 vias",
        "track VCC begins at -2, 0, on C1.1, not at -2.4, 0",
        "VCC necks to 0.3 mm over 1.35 mm into U1.1 (0.3 mm wide; the class is 0.5 mm)",
      ],
    ],
    // Into a large pad a track runs as it was given, not to its middle.
    [{ ...wire("G", [30.8, -10], [30.8, -14]), to: "U4.1" }, ["track G on F.Cu: 1 segment, 4 mm, W 0.2, 0 vias"]],
    [{ op: "connect", net: "A", from: "U1.2", to: "U2.2" }, ["connect A on F.Cu: 1 segment, 10 mm, W 0.2, 0 vias"]],
    [
      { op: "connect", net: "/io/E", from: { via: [-10, 18] }, to: { via: [-5, 18] }, layer: "B.Cu" },
      ["connect /io/E on B.Cu: 1 segment, 5 mm, W 0.2, 0 vias"],
    ],
    [{ op: "via", net: "C", at: [20, 0], stub: true }, ["via C at 20, 0"]],
    [wire("C", [20, 0], [20, 0]), ["track C: 0 segments, 0 mm, W —, 0 vias"]],
    [
      {
        op: "pair",
        nets: ["P", "N"],
        layer: "F.Cu",
        center: [
          [20, 0],
          [25, 0],
        ],
      },
      [
        "pair P on F.Cu: 1 segment, 5 mm, W 0.2, 0 vias",
        "pair N on F.Cu: 1 segment, 5 mm, W 0.2, 0 vias",
        "pair P/N: W 0.2 S 0.2, lengths 5 and 5 mm (skew 0 mm)",
      ],
    ],
    [
      { op: "stitch", net: "GND", along: { net: "D", offset: 1, pitch: 0.5 } },
      [
        "stitch GND along D: offset 1 mm, pitch 0.5 mm: 12 vias (10 spots skipped: too close to the others for this pitch)",
      ],
    ],
    [
      {
        op: "stitch",
        net: "GND",
        area: [
          [36, 10],
          [44, 10],
          [44, 12],
          [36, 12],
        ],
        pitch: 2,
      },
      ["stitch GND: area at pitch 2 mm: 2 vias (2 spots skipped: off the board)"],
    ],
    [
      {
        op: "stitch",
        net: "GND",
        area: [
          [0, -9],
          [2, -7],
          [2, -6.9],
          [0, -8.9],
        ],
        pitch: 2,
      },
      ["stitch GND: area at pitch 2 mm: 0 vias (no spot at that pitch lies there: take a smaller one)"],
    ],
    [{ op: "remove_copper", near: "U1" }, ["remove_copper copper: no copper to remove serving U1"]],
    [{ op: "remove_copper", net: "X" }, ["remove_copper X: no copper to remove: amp.kicad_pcb has no net X"]],
    [{ op: "remove_copper", net: "C" }, ["remove_copper C: 2 track segments and 0 vias removed"]],
    [
      { op: "extend", net: "D", by: -0.5 },
      ["extend D: the open end at 25, 10 shortened by 0.5 mm along its segment (5 to 4.5 mm), now at 24.5, 10"],
    ],
    [{ op: "cleanup", net: "A" }, ["cleanup A: nothing to clean"]],
    [{ op: "cleanup", net: "X" }, ["cleanup X: nothing to clean: amp.kicad_pcb has no net X"]],
    [
      { op: "zone", net: "HOT", name: "quiet", layers: ["F.Cu"], outline: { rect: { at: [20, 0], size: [5, 5] } } },
      ["zone quiet (HOT) on F.Cu: 4 corners, clearance 0.2 mm, solid pad connections"],
    ],
    [
      { op: "zone_edit", zone: "GND@B.Cu", cut: { rect: { at: [31, 1], size: [1, 1] } }, set: { priority: 2 } },
      ["zone GND@B.Cu: cut 4-cornered hole; settings priority"],
    ],
  ])("tell of %j", (op, summary) => {
    // The row that stitches along D: 5 mm at a pitch of 0.5 mm give 11 spots on either side, 22 in
    // all. Holes of 0.3 mm would stand 0.2 mm apart, under the 0.25 mm asked between holes, so
    // every second spot stays: 6 a side, 12 vias and 10 skipped. In the area from x = 36 to 44,
    // the spots at 37 and 39 are on the board, and 41 and 43 are past its edge.
    expect(run(op).summary).toEqual(summary);
  });

  it("tell which pads the tracks between two lead over, where none joins these alone", () => {
    const pads = ["U1", "C1", "U2"].map((ref, i) => part(ref, `${5 * i} 0`, ["A", "0 0"]));
    // Both tracks end on C1's pad in the middle, so none runs from U1 to U2 alone. Taking them off
    // would cut C1 off as well, which is why the op removes nothing and names the pad between.
    const board = boardOf(...pads, track("A", "0 0", "5 0"), track("A", "5 0", "10 0"));
    expect(copperOps(board, [{ op: "remove_copper", net: "A", between: ["U1.1", "U2.1"] }], settings).summary).toEqual([
      "remove_copper A: no copper to remove between U1.1 and U2.1: the tracks lead over C1.1; remove them from pad to pad",
    ]);
  });

  it.each<[string, string, Pick<ViaOp, "near" | "at">]>([
    ["beside it", "A", { near: "U1.2" }],
    ["in its own copper", "G", { near: "U4.1" }],
    ["at a place beside it", "A", { at: [1.2, 3.1] }],
  ])("put a stub between a pad and the via %s", (_, net, where) => {
    // The promises are renamed here because the result's field would hide vitest's expect.
    const { expect: promised, vias } = run({ op: "via", net, ...where, stub: true });
    expect(vias).toBe(1);
    const [at] = promised.flatMap((one) => (one.kind === "via" ? [one.at] : []));
    // The stub must end exactly at the via's centre. In the third row the via at 1.2, 3.1 stands
    // clear of the pad, whose edge is at x = 0.5, and still gets its track.
    expect(promised).toContainEqual(expect.objectContaining({ kind: "segment", layer: "F.Cu", width: 0.2, to: at }));
    // At 20, 0 there is no copper of either net to lead to. The via is set all the same, and a
    // warning tells of it.
    expect(run({ op: "via", net, at: [20, 0], stub: true }).warnings[0]).toContain(`none of ${net} lies within 1 mm`);
  });

  it.each([
    ["joined to its pad where it would touch nothing there", {}, true],
    ["alone where that is asked for", { stub: false }, false],
    ["alone in a pour that joins both", { zone: true }, false],
  ])("put a via near a pad %s", (_, { zone, ...more }: { zone?: boolean; stub?: boolean }, isJoined) => {
    // The outline is larger than the board, so the pour is there wherever the via lands.
    const outline = { rect: { at: [-20, -20], size: [80, 60] } };
    const pour = { op: "zone", name: "a", net: "A", layers: ["F.Cu"], outline } as Parameters<typeof run>[number];
    // The zone comes before the via in the same call; the via can only count on a pour that an
    // earlier operation has put on the board.
    const made = run(...(zone ? [pour] : []), { op: "via", net: "A", near: "U1.2", ...more });
    expect(made.expect.some(({ kind }) => kind === "segment")).toBe(isJoined);
  });

  it("put a via near a pad where it meets its net's plane, if that is in reach", () => {
    // Gives the place of the single via for one GND pad at the origin, with the planes passed in
    // as the only difference between the boards.
    const placeOver = (...pours: string[]) => {
      const board = boardOf(part("C1", "0 0", ["GND", "0 0"]), ...pours);
      const made = copperOps(board, [{ op: "via", net: "GND", near: "C1.1" }], settings);
      return copperItems(made.board).find(({ kind }) => kind === "via")!.points[0]!;
    };
    const plane = (from: number) => filled("GND", "B.Cu", "", from, -20, from + 20, 20);
    const nearest = placeOver();
    // A plane from -10 to 10 already lies under the nearest place, and one that begins at x = 5 is
    // out of reach. Neither may move the via from where it goes without a plane.
    expect([plane(-10), plane(5)].map((pour) => placeOver(pour))).toEqual([nearest, nearest]);
    const [right, left] = [placeOver(plane(1)), placeOver(plane(-21))];
    // The planes end 1 mm to the right and to the left of the pad's middle, so the via has to go
    // to that side and its centre has to lie over the plane.
    expect(right[0]).toBeGreaterThanOrEqual(1);
    expect(left[0]).toBeLessThanOrEqual(-1);
  });

  it("put a via near a pad where it leaves fine pins room for the tracks that they still need, if that is in reach", () => {
    // Eight pins of 0.3 mm at a pitch of 0.5 mm, each on a net of its own, in a column from y = 0
    // to 3.5.
    const pins = Array.from({ length: 8 }, (_, i): [string, string, number] => [`S${i}`, `0 ${i / 2}`, 0.3]);
    const partners = part("J1", "20 0", ...pins.map(([net], i): [string, string] => [net, `0 ${2 * i}`]));
    // Without J1 the nets of the pins have one pad each, so no track is still to come; with it
    // each pin has a partner at x = 20. Nothing else differs between the two boards.
    const places = [[], [partners]].map((more) => {
      const parts = [
        part("U1", "0 0", ...pins),
        part("C1", "-1.5 1.75", ["GND", "0 0", 0.5]),
        track("B", "-3 1.1", "-1 1.1"),
        ...more,
      ];
      // The ground plane covers the whole surroundings, so meeting the plane cannot be what
      // decides the place.
      const file = boardOf(...parts, filled("GND", "B.Cu", "", -20, -20, 20, 20));
      const made = copperOps(file, [{ op: "via", net: "GND", near: "C1.1", within: 2 }], settings);
      return copperItems(made.board).find(({ kind }) => kind === "via")!.points[0]!;
    });
    // With tracks still to draw, the via goes to the far side of C1, which stands at x = -1.5,
    // away from the pins. Without them it need not.
    expect(places.map(([x]) => x < -2)).toEqual([false, true]);
  });

  it("put a via rather where a track leads to its pad than beyond others' tracks, and tell where none does", () => {
    const pad = part("U1", "0 0", ["A", "0 0", 0.4]);
    // Two tracks of B, one on either side of the pad, with their middles 1.1 mm apart. A via of
    // 0.6 mm with 0.2 mm of clearance on both sides takes 1 mm of that, which leaves 0.1 mm for
    // the halves of both tracks. A via beside the pad must therefore leave the lane.
    const beside = [0.55, -0.55].map((y) => track("B", `-2 ${y}`, `1.4 ${y}`));
    // The first closes the lane on the left at x = -2, the second on the right at x = 1.4. With
    // both in place the pad is shut in.
    const ends = [track("B", "-2 -0.55", "-2 0.55"), track("B", "1.4 -0.55", "1.4 0.55")];
    // A piece of A's own pour beyond the upper track. It looks like a good place for a via of A,
    // but no track on this layer gets there from the pad.
    const isle = filled("A", "F.Cu", "", -1, 0.85, 1, 3);
    const near = (...items: string[]) => {
      const op = { op: "via", net: "A", near: "U1.1", within: 2 } as const;
      // Inside this function expect is the list of promises and not vitest's.
      const { segments, expect, warnings } = copperOps(boardOf(pad, ...beside, ...items), [op], settings);
      const [at] = expect.flatMap((one) => (one.kind === "via" ? [one.at] : []));
      return { segments, at, warnings };
    };
    for (const items of [[], [isle]]) {
      const { at, ...open } = near(ends[0]!, ...items);
      expect(open).toEqual({ segments: 1, warnings: [] });
      // Only the right end is open, so the via stands past x = 1.4, with one segment leading to
      // it, and the pour across the track does not draw it away.
      expect(at![0]).toBeGreaterThan(1.4);
      // Shut in, the pad still gets its via, but no segment. The warning then carries a connect op
      // that the caller can go on with.
      expect(near(...ends, ...items)).toMatchObject({
        segments: 0,
        warnings: [expect.stringMatching(/^The via at \S+ \S+ has no track to U1\.1: .* connect \{net: "A", /)],
      });
    }
  });

  it("tell of a track under a module", () => {
    // Two rows of pads, at x = 1 and x = 9, leave the middle free, so a straight track at x = 5
    // meets no pad and breaks no clearance. Only the warning can tell of it.
    const rows = [1, 9].flatMap((x) => [3, 5, 7].map((y): [string, string] => [`M${x}`, `${x} ${y}`]));
    const ends = ["5 -3", "5 13"].map((at, i) => part(`J${i + 1}`, at, ["A", "0 0"]));
    // The footprint's library name is all that changes here; it is what lets the code know a
    // module.
    const module = part("U1", "0 0", ...rows).replace("L:P", "RF_Module:WROOM");
    const ways: CopperOp[] = [
      { op: "connect", net: "A", from: "J1.1", to: "J2.1" },
      {
        op: "track",
        net: "A",
        path: [
          {
            layer: "F.Cu",
            points: [
              [5, -3],
              [5, 13],
            ],
          },
        ],
      },
      {
        op: "track",
        net: "A",
        path: [
          {
            layer: "B.Cu",
            points: [
              [5, -3],
              [5, 13],
            ],
          },
        ],
        any: true,
      },
    ];
    const told = ways.map((op) => copperOps(boardOf(module, ...ends), [op], settings).warnings.join());
    // The text up to the first comma is enough to compare. On F.Cu both the searched connect and
    // the given track are told; the same line on B.Cu is not.
    expect(told.map((text) => text.split(",")[0])).toEqual(["connect A runs under U1", "track A runs under U1", ""]);
  });

  it("tell of a track through an isolator's gap", () => {
    // Two grounds, GND at x = 0 and GND_BUS at x = 10, on one part: the strip between them is the
    // gap that copper must not bridge.
    const pads = ["GND", "GND_BUS"].map((net, i): [string, string] => [net, `${10 * i} 0`]);
    const board = boardOf(part("U1", "0 0", ...pads));
    const told = [5, 12].map((x) => {
      const points = [-5, 5].map((y): [number, number] => [x, y]);
      return copperOps(board, [{ op: "track", net: "GND", path: [{ layer: "B.Cu", points }] }], settings).warnings;
    });
    // The track at x = 5 runs between the two pads and is told even on B.Cu, unlike a track under
    // a module. The one at x = 12 lies beyond both and is not.
    expect(told).toEqual([[expect.stringMatching(/^track GND runs through the gap .* of U1,/)], []]);
  });

  it("set a via beside a pad outside of its isolator's gap, and tell of one that is set in it", () => {
    const isolator = part("U1", "0 0", ["GND", "0 0"], ["GND_BUS", "10 0"]);
    const viaOf = (op: Partial<ViaOp>) => {
      const { board, warnings } = copperOps(boardOf(isolator), [{ op: "via", net: "GND_BUS", ...op }], settings);
      return { at: copperItems(board).find(({ kind }) => kind === "via")!.points[0]!, warnings };
    };
    const told = expect.stringMatching(/^The via at 5, 0 stands in the gap .* of U1,/);
    // The pad reaches 0.5 mm from its middle and the via has a radius of 0.3 mm, so at 0.8 mm it
    // just touches the pad. It goes off at a right angle to the gap, not towards x = 5.
    expect(viaOf({ near: "U1.2" })).toEqual({ at: [10, -0.8], warnings: [] });
    // A place given outright is kept even in the gap; only a warning comes with it.
    expect(viaOf({ at: [5, 0] }).warnings).toEqual([told]);
  });

  it("take off for the router only its own items, not what lies across them", () => {
    const crossed = run(wire("C", [0, 14], [4, 14]), wire("C", [2, 13], [2, 15])).board;
    // The second wire was drawn last, so the last segment is the one from 2, 13 to 2, 15. It
    // crosses the first at 2, 14 on the same net.
    const { uuid } = copperItems(crossed).findLast(({ kind }) => kind === "segment")!;
    // With uuids given, only those named go. Were the crossing counted as a connection to follow,
    // the first wire would be lost as well.
    const left = copperOps(crossed, [{ op: "remove_copper", net: "C", uuids: [uuid] }], settings);
    expect([left.removed, left.summary]).toEqual([
      { segments: 1, vias: 0 },
      ["remove_copper C that the new tracks replace: 1 track segment and 0 vias removed"],
    ]);
  });

  it("take off what ends on a part's pads since before their pin went to another net", () => {
    // R1's pad is on A, yet a track of VCC starts on it, as after a change of the schematic.
    // Removing by net alone would leave that track as a short on the pad.
    const changed = boardOf(part("R1", "0 0", ["A", "0 0"]), track("A", "0 0", "5 0"), track("VCC", "0 0", "0 5"));
    expect(copperOps(changed, [{ op: "remove_copper", near: "R1" }], settings).summary).toEqual([
      "remove_copper copper serving R1: 2 track segments and 0 vias removed",
      "copper of VCC went, too: it ended on pads of R1, which are on other nets",
    ]);
  });

  it("take off a former net's track that joins others across a part's pad, too: it shorts that", () => {
    const others = [part("U1", "0 0", ["VCC", "0 0"]), part("U2", "10 0", ["VCC", "0 0"])];
    // The two VCC tracks lead from U1 to U2 with R1's pad of net A in their middle. Joining two
    // parts would be a reason to keep them, but here they tie VCC to A.
    const shorted = boardOf(
      ...[part("R1", "5 5", ["A", "0 0"]), ...others],
      ...[track("VCC", "0 0", "5 5"), track("VCC", "5 5", "10 0")],
    );
    expect(copperOps(shorted, [{ op: "remove_copper", near: "R1" }], settings).removed.segments).toBe(2);
  });

  it("take off a track of a part's own net that another footprint's pads have come too near to", () => {
    const others = [part("U1", "0 0", ["VCC", "0 0"]), part("U2", "20 0", ["VCC", "0 0"])];
    // Three pieces in a line at y = 0; the middle one, from 8 to 12, passes in front of U3's pad
    // at x = 10.
    const way = [track("VCC", "0 0", "8 0"), track("VCC", "8 0", "12 0"), track("VCC", "12 0", "20 0")];
    const removed = (y: number, asks = "") => {
      // U3 has a VCC pad of its own 8 mm further down, which is what makes this a net of the part.
      // The pad at its origin is on A and 1 mm wide, and asks may give it a clearance of its own.
      const regulator = part("U3", `10 ${y}`, ["A", "0 0", 1, `smd rect (layers "F.Cu") ${asks}`], ["VCC", "0 8"]);
      return copperOps(boardOf(...others, ...way, regulator), [{ op: "remove_copper", near: "U3" }], settings);
    };
    // The last pad has a clearance of its own.
    const [near, off, asking] = [removed(0.7), removed(2), removed(2, "(clearance 1.5)")];
    // At y = 0.7 the pad's edge is 0.2 mm from the track's middle, so less than 0.2 mm is left to
    // its copper. At y = 2 there is room, until the pad itself asks for 1.5 mm. Where the track
    // has to go, all three pieces go and not just the middle one.
    expect([near, off, asking].map(({ removed }) => removed.segments)).toEqual([3, 0, 3]);
    expect(near!.summary.join("\n")).toContain("copper of VCC went, too, as pads or holes of U3 lie on it");
  });

  it("tell of another net's copper that a part's pads have come too near to, with what takes it off", () => {
    // VCC has no pad on R1, unlike in the test before. Its track therefore stays and is only told
    // of.
    const crossed = boardOf(part("R1", "5 0.7", ["A", "0 0"]), track("A", "5 0.7", "5 5"), track("VCC", "0 0", "10 0"));
    const { removed, warnings } = copperOps(crossed, [{ op: "remove_copper", near: "R1" }], settings);
    expect([removed.segments, warnings]).toEqual([1, [expect.stringContaining('{net: "VCC", at: [5, 0], r: 0.1}')]]);
    // These are the values from the warning, run as an op to show that they do take off the very
    // track it tells of.
    const asked: RemoveCopperOp = { op: "remove_copper", net: "VCC", at: [5, 0], r: 0.1 };
    expect(copperOps(crossed, [asked], settings).removed.segments).toBe(1);
  });

  it("leave what somebody has locked, and say so", () => {
    const [one, other] = [track("C", "0 0", "5 0"), track("C", "5 0", "10 0")];
    // Puts KiCad's lock into the text of a segment, as if it had been set in the editor.
    const lock = (item: string) => item.replace("(segment", "(segment (locked yes)");
    const clear: CopperOp = { op: "remove_copper", net: "C" };
    const { removed, warnings } = copperOps(boardOf(lock(one), other), [clear], settings);
    expect([removed.segments, warnings]).toEqual([
      1,
      ["1 locked track or via of C stayed. The person unlocks it in KiCad."],
    ]);
    const held = boardOf(lock(one), lock(other));
    // Where part of the net can go, the lock is a warning; where none can, the call fails, so that
    // nobody takes the net for cleared.
    expect(() => copperOps(held, [clear], settings)).toThrow("remove_copper C: all of it is locked.");
    // Both lead nowhere, and run on straight.
    expect(copperOps(held, [{ op: "cleanup", net: "C" }], settings).board.text).toBe(held.text);
    // Only the locked piece is left: the open one leads nowhere and goes, and it is not merged
    // into its locked neighbour either.
    expect(
      copperItems(copperOps(boardOf(lock(one), other), [{ op: "cleanup", net: "C" }], settings).board),
    ).toHaveLength(1);
  });

  it("leave the rail on which a part hangs", () => {
    const rail = [part("J1", "0 0", ["VCC", "0 0"]), part("U1", "20 0", ["VCC", "0 0"]), track("VCC", "0 0", "20 0")];
    // C1 hangs on the middle of the track from J1 to U1. Only its branch of 5 mm serves it alone;
    // without the track along the rail, J1 and U1 would lose each other.
    const hung = boardOf(...rail, part("C1", "10 5", ["VCC", "0 0"]), track("VCC", "10 0", "10 5"));
    expect(copperOps(hung, [{ op: "remove_copper", near: "C1" }], settings).summary).toEqual([
      "remove_copper copper serving C1: 1 track segment and 0 vias removed",
    ]);
  });

  it("promise only what later operations leave", () => {
    const clear: CopperOp = { op: "remove_copper", net: "C" };
    const again = wire("C", [0, 10], [5, 10]);
    // C's second track, from 8 to 12, is not drawn again, so it is the only one that stays gone.
    // The first, from 0 to 5, comes back in the same place and may not be promised as gone.
    const gone = { kind: "gone", net: "C", what: "segment", layer: "F.Cu", from: [8, 10], to: [12, 10], left: 0 };
    const drawn = { kind: "segment", net: "C", layer: "F.Cu", from: [0, 10], to: [5, 10], width: 0.2 };
    expect(run(clear, again).expect).toEqual([gone, drawn]);
    // In the other order the clearing comes last and takes off both tracks of the board and the
    // one just drawn, so nothing is promised as drawn.
    expect(run(again, clear).expect.map(({ kind }) => kind)).toEqual(["gone", "gone", "gone"]);
    // Drawn again as near as KiCad's exports can't tell apart, none of it reads as gone.
    const near = wire("C", [0.0006, 10], [5.0006, 10]);
    // Shifted by 0.0006 mm, the track is not equal to the old one number for number. An exact
    // comparison would promise the old one as gone, though a reading of the board would still find
    // it there.
    expect(run(again, clear, near).expect.map(({ kind }) => kind)).toEqual(["gone", "segment"]);

    // As the pipeline runs them, one at a time.
    const first = run(clear);
    const second = copperOps(first.board, [again], settings);
    expect(first.expect).toHaveLength(2);
    // The first call promised both old tracks as gone, as it could not know of the second.
    // settleCopper weighs the promises of both against the final board and comes to the same list
    // as the single call.
    expect(settleCopper([first, second], second.board)).toEqual([gone, drawn]);
  });

  it("merge segments of a board without uuids", () => {
    // The uuids are cut out of the text, so the two segments can't be told apart by name. The pads
    // at 0 and 2 hold the outer ends, or cleanup would take the tracks off as loose instead of
    // merging them.
    const bare = boardOf(
      ...[track("C", "0 0", "1 0"), track("C", "1 0", "2 0"), part("R1", "0 0", ["C", "0 0"], ["C", "2 0"])].map(
        (item) => item.replace(/ \(uuid "[^"]*"\)/, ""),
      ),
    );
    const { board, summary } = copperOps(bare, [{ op: "cleanup", net: "C" }], settings);
    expect(summary).toContain("cleanup C: 1 pair of collinear segments merged");
    expect(copperItems(board).map(({ points }) => points)).toEqual([
      [
        [0, 0],
        [2, 0],
      ],
    ]);
  });

  it("merge what the router drew into a track that still counts as its own", () => {
    const pads = boardOf(part("R1", "0 0", ["C", "0 0"], ["C", "2 0"]));
    const merged = (...routed: boolean[]) => {
      // The wires follow each other, from 0 to 1 and from 1 to 2, so each pair merges into one
      // track.
      const drawn = routed.map((isOwn, i) => ({ ...wire("C", [i, 0], [i + 1, 0]), routed: isOwn }));
      return copperItems(copperOps(pads, [...drawn, { op: "cleanup", net: "C" }], settings).board).map(isRouted);
    };
    // Only a merge of two routed pieces counts as the router's. With one drawn by somebody in it,
    // in either place, the result is theirs, and later steps that remove the router's own must
    // pass it by.
    expect([merged(true, true), merged(true, false), merged(false, true)]).toEqual([[true], [false], [false]]);
  });

  it("leave nothing that the router drew under a wider track of its net", () => {
    const pads = boardOf(part("R1", "0 0", ["VCC", "0 0"], ["VCC", "8 0"], ["VCC", "5 3"], ["VCC", "9 3"]));
    const routed = { routed: true } as const;
    // The two wide pieces cover y = 0 from x = 0 to 8. Of the narrow ones, the first lies on them
    // up to x = 2, the second up to x = 8.
    const drawn = [
      { ...wire("VCC", [0, 0], [4, 0]), ...routed, width: 0.5 },
      { ...wire("VCC", [4, 0], [8, 0]), ...routed, width: 0.5 },
      // One leaves it, and one goes on past its end.
      { ...wire("VCC", [0, 0], [2, 0], [5, 3]), ...routed, width: 0.2 },
      { ...wire("VCC", [0, 0], [9, 0], [9, 3]), ...routed, width: 0.2 },
    ];
    const { board } = copperOps(pads, [...drawn, { op: "cleanup", net: "VCC", routed: "overlaid" }], settings);
    const narrow = copperItems(board).filter(({ width }) => width === 0.2);
    // What lay under the wide track is gone, and the narrow pieces now begin where they leave it,
    // at 2, 0 and at 8, 0.
    expect(narrow.map(({ points }) => points.join(" ")).sort()).toEqual(["2,0 5,3", "8,0 9,0", "9,0 9,3"]);
    expect(copperItems(board).every(isRouted)).toBe(true);
    // Cutting them there must not part the net: its four pads still form one island.
    expect(islandsByNet(board, ["VCC"]).get("VCC")).toHaveLength(1);
  });

  it("promise no narrow track that a cleanup took off under a wide one with the same ends", () => {
    const pads = boardOf(part("R1", "0 0", ["VCC", "0 0"], ["VCC", "5 0"]));
    // Both tracks have the same ends and differ only in width, so a promise matched by its ends
    // alone would still find the removed one on the board.
    const drawn = [0.2, 0.5].map((width) => ({ ...wire("VCC", [0, 0], [5, 0]), routed: true, width }));
    const { expect: promised } = copperOps(
      pads,
      [...drawn, { op: "cleanup", net: "VCC", routed: "overlaid" }],
      settings,
    );
    expect(promised).toMatchObject([{ kind: "segment", width: 0.5 }]);
  });

  it("cut the router's tracks back to where other copper leaves them, as a part that moved away has left them", () => {
    // The pads are at 0, 0 and 5, 3. The first way runs on past its branch at x = 5 to x = 8, and
    // the third leads to 1, 3, where nothing is.
    const pads = boardOf(part("R1", "0 0", ["C", "0 0"], ["C", "5 3"]));
    const last = (routed: boolean) => {
      const ways = [wire("C", [0, 0], [8, 0]), wire("C", [5, 0], [5, 3]), wire("C", [0, 0], [0, 2], [1, 3])];
      const drawn = ways.map((op) => ({ ...op, routed }));
      const { board } = copperOps(pads, [...drawn, { op: "cleanup", net: "C", routed: "overlong" }], settings);
      return copperItems(board)
        .flatMap((item) => (isRouted(item) === routed ? item.points.join(" ") : []))
        .sort();
    };
    // The router's track is cut from 8 back to the branch at 5, and its way to 1, 3 goes
    // altogether. Drawn by somebody, the same tracks all stay, loose ends included.
    expect([last(true), last(false)]).toEqual([
      ["0,0 5,0", "5,0 5,3"],
      ["0,0 0,2", "0,0 8,0", "0,2 1,3", "5,0 5,3"],
    ]);
  });

  it("part a track wherever the router's short ones join its middle, which KiCad would call loose", () => {
    const pads = boardOf(part("R1", "0 0", ["C", "0 0"], ["C", "0 8"], ["C", "8 6"], ["C", "8 3"]));
    // Each way ends with a short slanted piece on the middle of the long track at x = 0, at y =
    // 5.85 and at y = 3.15, where that track has no end of its own.
    const joining = [wire("C", [8, 6], [0.15, 6], [0, 5.85]), wire("C", [8, 3], [0.15, 3], [0, 3.15])];
    const ways = [wire("C", [0, 0], [0, 8]), ...joining.map((way) => ({ ...way, routed: true }))];
    for (const routed of [true, false])
      for (const cleanup of [{}, { routed: "parted" }, { routed: "overlong" }] as const) {
        const drawn = [{ ...ways[0]!, routed }, ...ways.slice(1)];
        const { board: before } = copperOps(pads, drawn, settings);
        // Makes sure that both joints do read as loose at first, or an empty list after the
        // cleanup would show nothing.
        expect(connectivity(before).dangling).toHaveLength(2);
        const { board } = copperOps(before, [{ op: "cleanup", net: "C", ...cleanup }], settings);
        expect(connectivity(board).dangling).toEqual([]);
        const pieces = copperItems(board).map((item) => [item.points.join(" "), isRouted(item)]);
        // The long track is parted at both joints, 0 to 3.15, 3.15 to 5.85 and 5.85 to 8, and each
        // piece keeps the mark of the track it came from. The plain cleanup and both router modes
        // have to do this.
        expect(pieces).toEqual(
          expect.arrayContaining([
            ["0,0 0,3.15", routed],
            ["0,3.15 0,5.85", routed],
            ["0,5.85 0,8", routed],
          ]),
        );
      }
  });

  it("take one of two ways where one does: not the one that somebody drew, and none of a supply", () => {
    const left = (net: string, routed: boolean) => {
      const pads = boardOf(part("R1", "0 0", [net, "0 0"], [net, "8 0"]));
      const ring = [wire(net, [0, 0], [8, 0]), { ...wire(net, [0, 0], [0, 3], [8, 3], [8, 0]), routed }];
      // The defaults stand before the op, so the direct wire counts as routed while the detour
      // keeps the flag it was given.
      const drawn = ring.map((op) => ({ routed: true, width: 0.2, ...op }));
      return copperItems(copperOps(pads, [...drawn, { op: "cleanup", net }], settings).board).length;
    };
    // One direct segment and a detour of three join the same pads. Both routed, the direct one is
    // enough. If somebody drew the detour, its three stay and the router's goes. On a supply all
    // four stay, as there both ways share the current.
    expect([left("S", true), left("S", false), left("VCC", true)]).toEqual([1, 3, 4]);
  });

  it("know the router's tracks where they lie on each other, as on earlier boards", () => {
    const pads = part("R1", "0 0", ["C", "0 0"], ["C", "2 0"]);
    // One shape has several names, so that a second track in the same place need not repeat the
    // first one's uuid.
    const names = routedUuids({
      kind: "segment",
      layer: "F.Cu",
      points: [
        [0, 0],
        [2, 0],
      ],
      width: 0.2,
      drill: 0,
    });
    const twice = names.slice(0, 2).map((uuid) => track("C", "0 0", "2 0").replace(/uuid "[^"]*"/, `uuid "${uuid}"`));
    // Both names must be known as the router's. If only the first were, the track on top would
    // count as drawn by somebody and never be cleaned up.
    expect(copperItems(boardOf(pads, ...twice)).map(isRouted)).toEqual([true, true]);
  });

  it("draw nothing that the router finds where tracks of the net lie already", () => {
    const pads = boardOf(part("R1", "0 0", ["C", "0 0"], ["C", "8 0"], ["C", "8 3"]));
    const first = wire("C", [0, 0], [4, 0], [7, 3], [8, 3]);
    const long = wire("C", [0, 0], [8, 0]);
    const back = wire("C", [8, 3], [7, 3], [4, 0], [0, 0]);
    const linesOf = (...ops: CopperOp[]) =>
      copperItems(copperOps(pads, ops, settings).board).map(({ points }) => points.join(" "));
    // Draws first and the given ways as the router's, then takes first's own lines out of the
    // list, so that what is left is what the ways added.
    const besideFirst = (...ops: (typeof first & { width?: number })[]) => {
      const all = linesOf(...[first, ...ops].map((op) => ({ ...op, routed: true })));
      for (const line of linesOf(first)) all.splice(all.indexOf(line), 1);
      return all;
    };
    // From 0 to 4 the long way lies on the first one, so only 4 to 8 is new. The second long way
    // and the first one walked backwards add nothing.
    expect(besideFirst(long, long, back)).toEqual(["4,0 8,0"]);
    // A wider track is not covered by a narrow one, so it is drawn over its full length.
    expect(besideFirst({ ...long, width: 0.3 })).toEqual(["0,0 8,0"]);
    // What runs beside the first one's middle joins no more than that does, nor does a last bit within it.
    const [off, into] = [
      wire("C", [1, -3], [1, -0.05], [3, -0.05], [3, -3]),
      wire("C", [2, -3], [2, -0.05], [2.05, 0]),
    ];
    // At y = -0.05 the way runs within the copper of a track 0.2 mm wide, which reaches to 0.1.
    // That leg from x = 1 to 3 is left out and the two that lead to it stay.
    expect(besideFirst(off)).toEqual(["1,-3 1,-0.05", "3,-0.05 3,-3"]);
    expect(besideFirst(into)).toEqual(["2,-3 2,-0.05"]);
    const again = copperOps(pads, [long, { op: "connect", net: "C", from: "R1.1", to: "R1.2" }], settings);
    expect(again.summary.at(-1)).toBe("connect C: nothing to draw, its tracks lead there already");
  });

  it("name layers and nets for the pipeline", () => {
    expect(connectLayer(board, { op: "connect", net: "A", from: "U1.2", to: "U2.2" })).toBe("F.Cu");
    // A zone is found by its name or by net and layer. The answer is null both for quiet, which
    // has no net, and for an id that no zone has, so a caller can't tell these two apart by it.
    expect(["ground", "GND@B.Cu", "quiet", "none"].map((id) => zoneNet(board, id))).toEqual(["GND", "GND", null, null]);
  });
});
