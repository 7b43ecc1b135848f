// What is found on a board without solving: a feed's cross-sections, an antenna's keepout, a matching network.

import { plannedAntenna, solvableAntenna, withDetailThatFits } from "@gavrovesk/hub/em/antenna/fit";
import { openAntenna } from "@gavrovesk/hub/em/antenna/open";
import type { SavedBoard } from "@gavrovesk/hub/em/board";
import { feedCut } from "@gavrovesk/hub/em/feed/cut";
import { withoutCuts } from "@gavrovesk/hub/em/feed/lines";
import { feedSections } from "@gavrovesk/hub/em/feed/sections";
import { EmRunError } from "@gavrovesk/hub/em/job";
import { antennaKeepout } from "@gavrovesk/hub/em/keepout";
import { matchAnalysis } from "@gavrovesk/hub/em/match";
import { fiftyOhmNets, saysFifty } from "@gavrovesk/hub/em/match/lines";
import { findNetwork, networkOf } from "@gavrovesk/hub/em/match/network";
import { type KnownPart, replacedIn, type Shelf, settle } from "@gavrovesk/hub/em/match/parts";
import {
  benchOf,
  currentNetwork,
  deliveredOff,
  isSold,
  judge,
  judgeSpread,
  ranked,
} from "@gavrovesk/hub/em/match/solutions";
import { formatLike, formatValue, parseValue } from "@gavrovesk/hub/em/match/values";
import { antennaModel, feedModel } from "@gavrovesk/hub/em/models";
import { answer } from "@gavrovesk/hub/em/questions";
import { type DrawnShape, drawShapes } from "@gavrovesk/hub/em/view";
import { describeMatch } from "@gavrovesk/hub/mcp/em-tools/proposals";
import { rfOverlay } from "@gavrovesk/hub/sim/overlay";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { circleRing } from "@gavrovesk/kicad/polyclip";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import type {
  AntennaRequest,
  AntennaResult,
  EmResponse,
  FarField,
  MatchRequest,
  MatchSlot,
} from "@gavrovesk/protocol/wire/em";
import { complex, linspace, zToGamma } from "@gavrovesk/tline/matching";
import { afterEach, expect, test, vi } from "vitest";
import { boardOf, filled, part, STACKUP, track } from "../../../kicad/test/copper.js";

// Some tests below set a memory limit by the environment, which would otherwise hold for the tests
// after them.
afterEach(() => vi.unstubAllEnvs());

const sweep = { start: 2e9, stop: 3e9 };
/**
 * A board of 40 by 20 mm whose first inner layer is ground from edge to edge. Tests that need less
 * ground take the first two items alone.
 */
const BOARD = [
  STACKUP,
  '(gr_rect (start 0 0) (end 40 20) (layer "Edge.Cuts"))',
  filled("GND", "In1.Cu", "plane", 0, 0, 40, 20),
];
/**
 * A straight line of 10 mm between two pads, so a distance along the feed is its x less 10.
 */
const LINE = [
  part("U1", "10 10", ["RF", "0 0"]),
  part("J1", "20 10", ["RF", "0 0"]),
  track("RF", "10 10", "20 10", { width: 0.3 }),
];

test("a feed is cut where ground begins beside it, and drawn with its sections and ports", () => {
  // The gap varies a little, and a spoke comes nearer: neither makes a section of its own.
  const ground = [
    filled("GND", "F.Cu", "beside", 15, 10.35, 25, 14),
    filled("GND", "F.Cu", "wider", 17, 10.34, 25, 14),
  ];
  const board = boardOf(...BOARD, ...LINE, ...ground, filled("GND", "F.Cu", "spoke", 16, 10.25, 16.3, 14));
  const model = feedModel(board, { net: "RF", sweep });
  expect(model.stackNotes).toEqual(["The stackup gives no loss tangent for some plies: FR-4's 0.02 is used"]);
  // The track's edge is at y 10.15, which leaves a gap of 0.2 mm from x 15 and of 0.19 mm from x
  // 17. Over the second section that is 2 mm of the one and 1.5 mm of the other: (0.4 + 0.285) /
  // 3.5 = 0.196. The spoke's gap of 0.1 mm would have pulled this lower. No ground lies on the
  // other side, hence the null, which the label below writes as ∞.
  expect(feedSections(board, model).map(withoutCuts)).toEqual([
    { from: 1.5, to: 5, layer: "F.Cu", structure: "microstrip", w: 0.3, g: null },
    { from: 5, to: 8.5, layer: "F.Cu", structure: "cpwg", w: 0.3, g: 0.196, gMax: null },
  ]);
  const setup = { kind: "feed", net: "RF", ends: null, margin: null, sweep: null, bands: [] } as unknown as RfSetup;
  const { marks, pads } = rfOverlay(board, setup)!;
  // Each label stands at the middle of its section: 1.5 to 5 mm along the line is centred on x
  // 13.25, and 5 to 8.5 mm on x 16.75. Marks of other kinds are left out of the comparison.
  expect(marks.flatMap((mark) => (mark.kind === "label" ? [[mark.text, ...mark.at]] : []))).toEqual([
    ["0.3 mm", 13.25, 9.3],
    ["0.3 / 0.196–∞ mm", 16.75, 9.404],
    ["P1", 9.5, 10],
    ["P2", 20.5, 10],
  ]);
  expect(pads).toEqual(["J1.1", "U1.1"]);
  const none = { ...setup, net: "NONE" };
  // A net that the board doesn't have gives no overlay while the setup has no bands yet, and a
  // refusal that names the net once it has one.
  expect(rfOverlay(board, none)).toBeNull();
  expect(rfOverlay(board, { ...none, bands: [sweep] })).toEqual({ marks: [], refused: expect.stringMatching(/NONE/) });
});

test("an antenna's model has the whole board, which counts as one plate of ground away from the antenna", () => {
  const request = { kind: "antenna", net: "RF", feed: "U1.1", sweep, band: sweep } as const;
  const setup = { ...request, ends: ["U1.1", "U1.1"], margin: null, bands: [sweep] } as unknown as RfSetup;
  const long = [STACKUP, '(gr_rect (start 0 0) (end 120 20) (layer "Edge.Cuts"))'];
  // 140 columns of four short ground tracks, from x 25 to 108.4. Drawn one by one they would have
  // far more corners than the 500 allowed below, so the count shows that they were merged.
  const dense = Array.from({ length: 560 }, (_, i) => {
    const [x, y] = [25 + 0.6 * Math.floor(i / 4), [1, 4, 14, 17][i % 4]!];
    return track("GND", `${x} ${y}`, `${x} ${y + 2}`);
  });
  // Its far end has ground on another layer only.
  const ground = [filled("GND", "In1.Cu", "plane", 0, 0, 80, 20), filled("GND", "B.Cu", "end", 25, 0, 118, 20)];
  const board = boardOf(...long, ...ground, ...LINE, ...dense);
  const { copper, vias, stats, left } = antennaModel(board, request);
  const [plate, ...others] = copper.filter(({ source }) => source === "plate");
  expect([plate!.layer, others]).toEqual(["In1.Cu", []]);
  // The model's coordinates fit an origin at 15 10, the middle of the line: the board's y of 0 to
  // 20 becomes -10 to 10. The right edge is 118 - 15 = 103, so the plate reaches the end of the
  // ground on B.Cu, though the plane on its own layer stops at x 80.
  expect(boxOf(plate!.outer)).toEqual({ x1: 10.5, y1: -10, x2: 103, y2: 10 });
  expect([stats.vertices < 500, vias.filter(({ source }) => source === "seam").length]).toEqual([true, 5]);
  expect(left).toContainEqual(expect.stringMatching(/^The copper's gaps and layers more than 6 mm from the antenna/));
  // Between two of them, a strip that is cut there would hang loose.
  const strip = filled("GND", "F.Cu", "strip", 15, 12, 60, 12.9);
  // The strip is 0.9 mm wide. A seam of the usual 0.4 mm radius would leave 0.05 mm of copper on
  // either side, so the sixth via that holds it is smaller.
  const seam = antennaModel(boardOf(...long, ...ground, ...LINE, strip), request).vias.slice(-6);
  expect(seam.map(({ source, radius }) => [source, radius])).toEqual([
    ...Array.from({ length: 5 }, () => ["seam", 0.4]),
    ["seam", expect.closeTo(0.28, 1)],
  ]);
  expect(rfOverlay(board, setup)!.focus).toEqual({ x1: 0, y1: 0, x2: 120, y2: 20 });

  vi.stubEnv("GAVROVESK_EM_MAX_GB", "2.2");
  // With a margin asked for, the advice is to go without one. Below, where none was asked for and
  // the limit is lower still, there is no such way out, and the message lays it on the antenna's
  // own copper.
  expect(() => plannedAntenna(board, { ...request, margin: 70 })).toThrow(
    /^The model of RF is too large to solve: its \d+ copper shapes would take over [\d,]+ tetrahedra, and 13,157 fit in Vesk's memory limit for a solve. Without a margin, as much of the board/,
  );
  vi.stubEnv("GAVROVESK_EM_MAX_GB", "1");
  expect(() => plannedAntenna(board, request)).toThrow(/for a solve\. Most of that is the antenna's own copper/);
});

test("less of the board is drawn in detail until an antenna's mesh fits, unless a margin was asked for", async () => {
  const request: AntennaRequest = { kind: "antenna", net: "RF", sweep, band: sweep };
  const tried: unknown[] = [];
  const solve = async ({ margin }: AntennaRequest) => {
    tried.push(margin);
    // Fits at a margin of 1 mm and nowhere else, so the search must pass through its steps: no
    // margin, then 2, then 1. The 4 at the end of the list stands alone, because a margin that the
    // caller chose is not made smaller but fails with a hint.
    if (margin !== 1) throw new EmRunError("too-large", "Too large.");
    return { notes: [] };
  };
  const { notes } = await withDetailThatFits(request, solve);
  expect(notes).toEqual([expect.stringContaining("in detail only 1 mm round the antenna")]);
  await expect(withDetailThatFits({ ...request, margin: 4 }, solve)).rejects.toThrow("Too large. Without a margin,");
  expect(tried).toEqual([undefined, 2, 1, 4]);
});

test("a cut-out leaves the board its outline, and is said to be left out", () => {
  const hole = '(gr_circle (center 30 5) (end 31 5) (layer "Edge.Cuts"))';
  const request = { kind: "antenna", net: "RF", feed: "U1.1", sweep, band: sweep } as const;
  // The same board without and with the hole. The hole is drawn on the layer of the board's edge,
  // so it could be mistaken for the outline, which the equal footprints rule out.
  const [whole, holed] = [[], [hole]].map((more) => antennaModel(boardOf(...BOARD, ...LINE, ...more), request));
  expect(holed!.footprint).toEqual(whole!.footprint);
  expect(holed!.leftOut).toEqual([...whole!.leftOut, "Cut-outs in the board"]);
});

/**
 * A part that ties /ANT at 20 10 to ground at 22 10. The "$&" in the replacement puts the matched
 * text back, so the new property is inserted before it.
 */
const SHORT = part("NT1", "20 10", ["/ANT", "0 0"], ["GND", "2 0"]).replace("(layer", '(net_tie_pad_groups "1, 2") $&');
/** An inverted F that its footprint draws, and the last part of its match. */
const PRINTED = [
  part("AE1", "20 10", ["/ANT", "0 0"], ["GND", "2 0"]).replace(
    "(pad",
    '(fp_line (start 0 0) (end 0 -8) (stroke (width 0.5)) (layer "F.Cu")) $&',
  ),
  part("L5", "10 10", ["/RF", "-1 0"], ["/ANT", "0 0"]),
];
/**
 * Covers the ground pad at 22 10 but begins 1.5 mm to the right of the antenna's pad, so it joins
 * the one without shorting the other.
 */
const GROUNDED = filled("GND", "F.Cu", "foot", 21.5, 9, 30, 20);
const arm = (from: string, to = "20 10") => track("/ANT", from, to);

// Each row has a label, what is asked, the copper that is drawn and the complaint, or null where
// the antenna can be solved. An arm from 12 10 stops 2 mm short of the feed at 10 10, and a stub
// to 11 10 still leaves a gap of 1 mm. A loose piece beside an arm that is joined does no harm.
// With L5 left out as part of the match, the feed is its second pad, also at 10 10, and the arm
// has to run from there to AE1.1.
test.each<[string, Partial<AntennaRequest>, string[], string | null]>([
  ["arm", { net: "/ANT" }, [arm("10 10")], null],
  ["arm beside what was left over", { net: "/ANT" }, [arm("10 10"), arm("12 12", "13 12")], null],
  ["arm", { net: "/ANT" }, [arm("12 10")], "/ANT is open: no track joins U1.1, the feed, to all of its copper."],
  ["arm behind a stub", { net: "/ANT" }, [arm("10 10", "11 10"), arm("12 10")], "/ANT is open: no track joins U1.1"],
  ["net", { net: "/ANT" }, [], "/ANT has no copper but pads: draw the antenna first, from U1.1"],
  [
    "short",
    { net: "/ANT", feed: "U1.1" },
    [arm("10 10"), SHORT],
    "NT1.2 is open: no copper joins it to the rest of GND.",
  ],
  ["short", { net: "/ANT", feed: "U1.1" }, [arm("10 10"), SHORT, GROUNDED], null],
  ["match", { footprint: "AE1", feed: "L5.2", omit: ["L5"] }, [...PRINTED, GROUNDED, arm("10 10")], null],
  [
    "match",
    { footprint: "AE1", feed: "L5.2", omit: ["L5"] },
    [...PRINTED, GROUNDED],
    "/ANT is open: no track joins L5.2, where the antenna's match ends, to AE1.1. Draw that first",
  ],
  ["antenna alone", { footprint: "AE1" }, [...PRINTED, GROUNDED], null],
  ["antenna alone", { footprint: "AE1" }, PRINTED, "AE1.2 is open: no copper joins it to the rest of GND."],
])("an antenna is not solved before its copper is joined, but planned with a word on it: %s", (_, of, items, why) => {
  // Only the rows that ask for a net get a chip. In the others the feed is at L5, or at the
  // printed antenna itself.
  const board = boardOf(...BOARD, ...(of.net ? [part("U1", "10 10", ["/ANT", "0 0"])] : []), ...items);
  const request = { kind: "antenna", ...of, sweep, band: sweep } as const;
  const refused = (ask: () => unknown) => {
    try {
      ask();
      return null;
    } catch (error) {
      return (error as Error).message;
    }
  };
  // Null stays null through the "&&", so the same line also proves that nothing is thrown. Solving
  // throws the reason, while planning succeeds and openAntenna then gives the same reason as a
  // text.
  expect(refused(() => solvableAntenna(board, request))).toEqual(why && expect.stringContaining(why));
  expect(openAntenna(board, plannedAntenna(board, request))?.text ?? null).toEqual(why && expect.stringContaining(why));
});

test("a feed goes between its chip and its connector, and waits for a track that joins them", () => {
  const place = part("C1", "14 10", ["RF", "0 0"], ["GND", "0 1.5"]);
  // Leaves the line's own track out and draws one from U1 to the given point, with C1's pad on the
  // way at 14 10.
  const cut = (to: string, more: object = {}) =>
    feedCut(boardOf(...BOARD, LINE[0]!, LINE[1]!, place, track("RF", "10 10", to)), { net: "RF", sweep, ...more });
  // A track that stops at the capacitor is no feed by default, because the connector isn't
  // reached, but it is one when those two pads are named. Drawn on to 20 10 it passes the
  // capacitor, which is then not taken for an end.
  expect(() => cut("14 10")).toThrow("RF is open: no track joins J1.1 to U1.1. Draw that first, or name the two pads");
  expect(cut("14 10", { ends: ["U1.1", "C1.1"] }).model.ends).toEqual(["U1.1", "C1.1"]);
  expect(cut("20 10").model.ends).toEqual(["U1.1", "J1.1"]);
});

// Each row gives the arm's tip, two opposite corners of the keepout and any further parts. For a
// tip at 20 10 it goes 5.1 mm past the tip and 5.5 mm to either side, and begins 0.5 mm beyond the
// feed pad. Where that would leave the board it is cut off: a tip at 2 10 would reach x -3.1 and
// gets 0. With C1 as the last part of the match, it begins 0.5 mm beyond that pad instead, at 12.
// A part on ground at y 13 stops it at 11.5.
test.each<[string, number[], ...string[]]>([
  ["20 10", [10.5, 4.5, 25.1, 15.5]],
  ["2 10", [0, 4.5, 9.5, 15.5]],
  ["10 3", [4.5, 0, 15.5, 9.5]],
  ["10 17", [4.5, 10.5, 15.5, 20]],
  // Past a shunt capacitor of its match, and up to a part beside it, but not to a mounting hole
  ["20 10", [12, 4.5, 25.1, 15.5], part("C1", "11.5 10", ["/ANT", "0 0"], ["GND", "0 1.5"])],
  ["20 10", [10.5, 4.5, 25.1, 11.5], part("J1", "17 13", ["GND", "0 0"])],
  ["20 10", [10.5, 4.5, 25.1, 15.5], part("H1", "17 13", ["", "0 0"])],
])(
  "the keepout of an arm to %s reaches as far as copper detunes it, and ends at its feed",
  (tip, [x1, y1, x2, y2], ...more) => {
    const board = boardOf(...BOARD, part("U1", "10 10", ["/ANT", "0 0"]), track("/ANT", "10 10", tip), ...more);
    const keepout = antennaKeepout(board, antennaModel(board, { kind: "antenna", net: "/ANT", sweep, band: sweep }))!;
    expect([keepout.name, keepout.outline[0], keepout.outline[2]]).toEqual(["KO_ANT", [x1, y1], [x2, y2]]);
  },
);

test("a keepout is there where other areas keep as much out of all of it", () => {
  // A zone from y 4 to 16, which is more than the keepout's 4.5 to 15.5, so the x range alone
  // decides whether it covers it. By default it keeps pours out of every copper layer.
  const area = (name: string, x1: number, x2: number, { layers = '"*.Cu"', pour = "not_allowed" } = {}) =>
    `(zone (net 0) (layers ${layers}) (name "${name}")
      (keepout (tracks allowed) (vias not_allowed) (pads allowed) (copperpour ${pour}) (footprints allowed))
      (polygon (pts (xy ${x1} 4) (xy ${x2} 4) (xy ${x2} 16) (xy ${x1} 16))))`;
  const thereWith = (...areas: string[]) => {
    const board = boardOf(...BOARD, part("U1", "10 10", ["/ANT", "0 0"]), track("/ANT", "10 10", "20 10"), ...areas);
    const model = antennaModel(board, { kind: "antenna", net: "/ANT", sweep, band: sweep });
    const { exists, others } = antennaKeepout(board, model)!;
    return [exists, others];
  };
  // The keepout wanted here runs from x 10.5 to 25.1. One area from 10 to 26 covers it and is
  // named, while "hole", which covers a part of it, is not. Two areas that meet at 15 cover it
  // together, and the one without a name is not listed. An area called KO_ANT counts by its name,
  // even at x 30, where it covers nothing.
  expect(thereWith(area("hole", 18, 30), area("antenna", 10, 26))).toEqual([true, ["antenna"]]);
  expect(thereWith(area("left", 10, 15), area("", 15, 26))).toEqual([true, ["left"]]);
  expect(thereWith(area("KO_ANT", 30, 35))).toEqual([true, undefined]);
  // Each fails in one way: it ends at x 21, it holds for F.Cu alone, or it lets copper be poured.
  const open = [
    area("short", 10, 21),
    area("top", 10, 26, { layers: '"F.Cu"' }),
    area("vias", 10, 26, { pour: "allowed" }),
  ];
  for (const one of open) expect(thereWith(one)).toEqual([false, undefined]);
});

test("a new antenna is at the board's antenna part, or is the arm in tracks that leaves that part's pads", () => {
  // U1 with its /ANT pad is on each board, so the null below shows that a net of that name is not
  // enough without an antenna part.
  const antennaOf = (...items: string[]) => {
    const bytes = Uint8Array.from(Buffer.from(boardOf(...items, part("U1", "5 5", ["/ANT", "0 0"])).text));
    return answer({ name: "a.kicad_pcb", key: items.join(), bytes, nets: null }, "boardAntenna", []);
  };
  const place = part("AE1", "10 5", ["/ANT", "0 0"]);
  const feed = track("/ANT", "5 5", "10 5");
  // The track from U1 to AE1's pad is just its feed, so the antenna is still the footprint. A
  // further track from that pad to 30 5 is an arm of its own, and then the net is the antenna.
  expect([antennaOf(), antennaOf(place, feed), antennaOf(place, feed, track("/ANT", "10 5", "30 5"))]).toEqual([
    null,
    { footprint: "AE1" },
    { net: "/ANT" },
  ]);
});

test("a chip antenna and the feed that ends off its ground can never be solved, a feed without a track not yet", () => {
  // AE1 is at x 60, 20 mm beyond the end of the ground plane and of the board's outline.
  const chip = [part("U1", "10 10", ["RF", "0 0"]), part("AE1", "60 10", ["RF", "0 0"])];
  const asked = (request: object, ...items: string[]) => {
    const bytes = new TextEncoder().encode(boardOf(...BOARD, ...chip, ...items).text);
    return answer({ name: "a.kicad_pcb", key: items.join(), bytes, nets: null }, "unsolvable", [request]);
  };
  const feed = { kind: "feed", request: { net: "RF", sweep } };
  const line = track("RF", "10 10", "60 10", { width: 0.3 });
  const antenna = { kind: "antenna", request: { kind: "antenna", footprint: "AE1", sweep, band: sweep } };
  expect(asked(antenna, line)).toMatch(/^AE1 is only pads on the board: .* by a measurement/);
  expect(asked(feed, line)).toMatch(/^No ground under AE1\.1 .* Leave that as it is/);
  // Null means that nothing rules it out for good: a track can still be drawn.
  expect(asked(feed)).toBeNull();
});

test("a keepout leaves the ground under the feed line, and clears it under an arm that comes back over it", () => {
  const arm = (...points: string[]) => {
    const tracks = points.slice(1).map((to, i) => track("/ANT", points[i]!, to, { width: 0.4 }));
    // Ground begins at y 8 here, so the feed line from 10 14 runs over it for 6 mm before it
    // leaves it. The first two items of BOARD bring the stackup and the outline without the full
    // plane.
    const ground = filled("GND", "In1.Cu", "plane", 0, 8, 40, 20);
    const items = [...BOARD.slice(0, 2), ground, part("U1", "10 14", ["/ANT", "0 0"]), ...tracks];
    const board = boardOf(...items);
    const keepout = antennaKeepout(board, antennaModel(board, { kind: "antenna", net: "/ANT", sweep, band: sweep }))!;
    return keepout.outline.map((point) => point.map((mm) => Math.round(10 * mm) / 10).join(" "));
  };
  // The track is 0.4 mm wide, so 5 mm from its edges gives x 10 - 5.2 = 4.8 and 30 + 5.2 = 35.2.
  // Downwards the keepout stops at the ground's edge. When the arm comes back to 30 12, a piece is
  // added that ends 0.5 mm past it, at x 30.5 and y 12.5. It starts at x 11.1, which leaves the
  // ground within 1.1 mm of the feed line's middle.
  expect(arm("10 14", "10 4", "30 4")).toEqual(["4.8 0", "35.2 0", "35.2 8", "4.8 8"]);
  expect(arm("10 14", "10 4", "30 4", "30 12")).toEqual([
    ...["4.8 0", "35.2 0", "35.2 8", "30.5 8", "30.5 12.5", "11.1 12.5", "11.1 8", "4.8 8"],
  ]);
});

test("copper over the budget keeps the signal first, then the largest", () => {
  const disc = (role: DrawnShape["role"], radius: number) => ({
    layer: "F.Cu",
    role,
    outer: circleRing([0, 0], radius, 8),
    holes: [],
  });
  const shapes = [disc("ground", 20), disc("ground", 30), disc("signal", 10)];
  // Each disc is a ring of 8 points, so a budget of 16 holds two: the signal, though it is the
  // smallest, and the larger ground. They come back in the order they were given in. A budget of 3
  // is less than one disc, and the signal is kept all the same.
  expect(drawShapes(shapes, 16)).toEqual(shapes.slice(1));
  expect(drawShapes(shapes, 3)).toEqual([shapes[2]]);
});

// Matching networks

const between = (ref: string, a: string, b: string) => part(ref, "0 0", [a, "0 0"], [b, "1 0"]);
/**
 * C1 across the source, L1 in series, C2 across the antenna. L1 and C2 have their pads the other
 * way round from C1, so the order of the pads can't be taken from their numbers.
 */
const PI = [
  part("U1", "0 0", ["SRC", "0 0"]),
  between("C1", "SRC", "GND"),
  between("L1", "ANT", "SRC"),
  between("C2", "GND", "ANT"),
];

test("a network is found from the source to the antenna", () => {
  // The slots go from the source towards the antenna. Of its pads, a part in series has the
  // source's side first, and a part to ground the signal's side: C2 has ground at pad 1, so it
  // reads 2, 1. The port is the pad of L1 that is on the antenna's net.
  expect(findNetwork(boardOf(...PI), "ANT")).toMatchObject({
    sourceNet: "SRC",
    sourcePads: ["U1.1"],
    port: "L1.1",
    slots: [
      { ref: "C1", topology: "shunt", pads: ["1", "2"] },
      { ref: "L1", topology: "series", pads: ["2", "1"] },
      { ref: "C2", topology: "shunt", pads: ["2", "1"] },
    ],
  });
});

test("a network begins at the pad of a chip antenna that is connected", () => {
  const chip = part("AE1", "0 0", ["ANT", "0 0"], ["unconnected-(AE1-Pad2)", "1 0"]);
  // The second pad has a net too, but one that KiCad gives to a pad that joins nothing, so it must
  // not be taken as the antenna's.
  const { network } = networkOf(boardOf(...PI, chip), { footprint: "AE1" }, { lines: [] });
  expect(network.antennaNet).toBe("ANT");
});

test("a solve that can't be an antenna's proposes no parts", async () => {
  const found = networkOf(boardOf(...PI), { net: "ANT" }, { lines: [] });
  const board = { ask: async () => found } as unknown as SavedBoard;
  // Radiates 0.2% of the power it takes, which the message rounds to 0%. The s11 beside it
  // reflects nearly all power, as a failed solve might.
  const farfield = { efficiency: { radiation: 0.002, total: 0 } } as FarField;
  const s11: EmResponse = { f: [2e9], s11: [[0.97, -0.18]] };
  const solve = async () => ({ s11, ohms: 50, id: "", farfield, of: { boardSha: "" }, convergence: null });
  const request = { kind: "match", net: "ANT", sweep, band: sweep } as unknown as MatchRequest;
  await expect(matchAnalysis(board, request, { solve, schematics: [], parts: null, lines: [] })).rejects.toThrow(
    /^No antenna radiates only 0% of the power that it takes, as the solve of ANT at L1\.1 has it, so no parts/,
  );
});

/** A series circuit by its resonance, its resistance and its coil's reactance there. */
const resonator = (at: number, ohms: number, slope: number): EmResponse => {
  const f = linspace(2e9, 2.9e9, 181);
  // The reactance is nothing at the resonance, negative below it and positive above it. With 12 Ω,
  // a slope of 60 and a resonance at 2.44 GHz, it is about -2 Ω at 2.4 GHz. The 181 points lie 5
  // MHz apart.
  const s11 = f.map((each) => zToGamma(complex(ohms, slope * (each / at - at / each)), 50));
  return { f, s11: s11.map(({ re, im }) => [re, im]) };
};

const ISM = { name: "ISM", start: 2.4e9, stop: 2.4835e9 };
const WIDE = { start: 2e9, stop: 2.9e9 };

/**
 * The resonance moved by 2 MHz between the meshes, well within the 12 MHz that are allowed.
 */
const CONVERGED = { shift: 2e6, s11: 0.1, converged: true, tolerance: 12e6 };

/** What is proposed for the places of a board whose antenna is known. */
function matchOn(
  parts: readonly string[],
  s11: EmResponse,
  span = WIDE,
  convergence: AntennaResult["convergence"] = CONVERGED,
  named?: string[],
) {
  // The network is read from a real board text, but the antenna's response is the one passed in
  // and nothing is solved. Any question other than "networkOf" gets null, and without a far field
  // there is no efficiency to refuse.
  const found = networkOf(boardOf(...parts), { net: "ANT", ...(named && { parts: named }) }, { lines: [] });
  const ask = async (question: string) => (question === "networkOf" ? found : null);
  const board = { ask, stamp: async () => ({ boardSha: "" }) } as unknown as SavedBoard;
  const request = { kind: "match", net: "ANT", sweep: span, band: ISM } as unknown as MatchRequest;
  const solve = async () => ({ s11, ohms: 50, id: "", farfield: null, of: { boardSha: "" }, convergence });
  return matchAnalysis(board, request, { solve, schematics: [], parts: null, lines: [] });
}

// Each row has what is fitted now, what should be proposed, and the antenna. Where the two are
// alike, the parts are to stay even if a search would find slightly better ones.
test.each<[string, string, string, EmResponse]>([
  // The search, which begins with the match of the band's centre, ends at 1.5 pF.
  ["the best that can be had", "C1 1.3pF, L1 1nH", "C1 1.3pF, L1 1nH", resonator(2.407e9, 20, 300)],
  ["short of the best by 0.16 dB", "C1 2pF, L1 1.2nH", "C1 2pF, L1 1.2nH", resonator(2.44e9, 12, 60)],
  ["some values to begin with", "C1 10pF, L1 10nH", "C1 2pF, L1 1.5nH", resonator(2.44e9, 12, 60)],
  ["those of an antenna that is matched by now", "C1 2pF, L1 1.5nH", "C1 not fitted, L1 0R", resonator(2.44e9, 50, 30)],
])("a match keeps the fitted parts unless others bring worthwhile more: %s", async (_, now, best, s11) => {
  // The second round fits what the first one proposed, which must then be kept. This is what stops
  // a user from being sent from one set of values to the next without end.
  for (const fitted of [now, best]) {
    const [c1 = "", l1 = ""] = fitted.split(", ").map((part) => part.slice(3));
    const places = [valued("C1", c1, "SRC", "GND"), valued("L1", l1, "ANT", "SRC")];
    // "not fitted" is how the answer writes an empty place. On the board it becomes the value DNP
    // together with the attribute, so the answer can be fed back in as a board.
    const board = places.map((place) => place.replace('"not fitted")', '"DNP") (attr smd dnp)'));
    const answer = describeMatch(await matchOn([PI[0]!, ...board], s11), { row: 1, stale: false });
    const isBest = fitted === best;
    const advice = isBest ? `Keep the parts as they are, no others are worth a change (${best})` : `Fit ${best}`;
    expect(answer).toContain(`\n${advice}: S11`);
    expect(answer.includes("The parts already hold these values: nothing to change.")).toBe(isBest);
  }
});

test("a match says when its antenna was solved on one mesh only, or on two that don't agree", async () => {
  const noted = async (convergence: AntennaResult["convergence"]) =>
    (await matchOn(PI, resonator(2.44e9, 12, 60), WIDE, convergence)).notes.filter((note) => note.includes("mesh"));
  expect(await noted(CONVERGED)).toEqual([]);
  expect(await noted(null)).toEqual([expect.stringContaining("solved on one mesh only")]);
  // The flag is what makes it disagree, and the shift of 40 MHz is the number that the note
  // repeats.
  const apart = { ...CONVERGED, shift: 40e6, converged: false };
  expect(await noted(apart)).toEqual([
    expect.stringMatching(/^The resonance moves 40 MHz between the meshes .* The values/),
  ]);
});

test("a match says what it brings where the board's resonance lies off the solved one", async () => {
  // The first antenna resonates at 2.3 GHz, 100 MHz below the band, the others inside it. A shift
  // of 5% is about 122 MHz at 2.44 GHz, while a sweep of the band alone is 83.5 MHz wide, so there
  // it can't be told what a shift would do.
  const noteOn = async (at: number, ohms: number, slope: number, span = WIDE) =>
    (await matchOn(PI, resonator(at, ohms, slope), span)).unsure;
  expect(await noteOn(2.3e9, 30, 300)).toMatch(/So order the first board with a 0 Ω link in each series place/);
  expect(await noteOn(2.44e9, 12, 60)).toMatch(/\. Measure the antenna on a first board before more are made/);
  expect(await noteOn(2.44e9, 12, 60, ISM)).toMatch(/The sweep is too narrow to tell .* 5% off it/);

  const q = { inductor: 30, capacitor: 60, at: 2.44e9 };
  const benchAt = (at: number) => benchOf(resonator(at, 30, 300), 50, { band: ISM, sweep: WIDE, q });
  const parts = [{ kind: "C", topology: "series", value: 2e-12 }] as const;
  // An antenna built to resonate 5% higher must come out as the solved one does when it is moved
  // by 0.05. The first is in dB and the second a share of the power, hence the logarithm. They
  // need to agree within 0.05 dB.
  const moved = judge(parts, benchAt(2.3e9 * 1.05)).delivered;
  expect(10 * Math.log10(deliveredOff(parts, benchAt(2.3e9), 0.05))).toBeCloseTo(moved, 1);
});

// From ANT, L1 leads to SRC and R1 to TEST. A row gives the values of R1 and L1, what the caller
// says, and the net that must be found. A named part or a feed pad decides by itself, as in the
// second row, where both are fitted. With neither, the way whose part is fitted wins.
test.each<[string, string, string, Parameters<typeof findNetwork>[2], string]>([
  ["named", "", "", { parts: ["R1"] }, "TEST"],
  ["at the feed pad", "0R", "3n3", { feed: "R1.1" }, "TEST"],
  ["fitted", "0R", "DNP", {}, "TEST"],
  ["fitted", "DNP", "3n3", {}, "SRC"],
])("of two ways on from an antenna, its network takes the one that is %s", (_, r1, l1, how, source) => {
  const board = boardOf(PI[0]!, valued("L1", l1, "ANT", "SRC"), valued("R1", r1, "ANT", "TEST"));
  expect(findNetwork(board, "ANT", how).sourceNet).toBe(source);
});

/**
 * Tests above use this too, which works because their callbacks run after the whole module has
 * loaded. A table of test.each is built at once, so one placed above this line could not call it.
 */
const valued = (ref: string, value: string, a: string, b: string, x = 0) =>
  part(ref, `${x} 0`, [a, "0 0"], [b, "1 0"]).replace(`"${ref}")`, `"${ref}") (property "Value" "${value}")`);

/** A radio with a match of its own (L2, C15), and the antenna's behind it. */
const radio = (line: string, behindPin = valued("L2", "3.9nH", "PIN", line)) => [
  part("U2", "0 0", ["PIN", "0 0"]),
  behindPin,
  valued("C15", "0.8pF", line, "GND", 2),
  valued("C14", "1.2pF", "GND", line, 8),
  valued("R6", "0.7pF", line, "ANT", 9),
  valued("C16", "DNP", "ANT", "GND", 11),
];

// The path is U2, L2, the line, R6, ANT. C15 at x 2 lies by L2 and is the radio's, while C14 at 8
// lies by R6 at 9 and is the antenna's, even as the only part to ground on the line. R6 holds a
// capacitor's value despite its name. When all three nets are given as 50 Ω lines, none of them
// stands out, so the reference is assumed from L2. The 100 pF in series matches nothing, so there
// U2's pin itself is assumed to have 50 Ω.
test.each<[string, string[], string[], string, string, boolean]>([
  ["its name", radio("RF_50"), [], "C14 R6 C16", "RF_50: by its name", false],
  ["its class", radio("RF"), ["RF"], "C14 R6 C16", "RF: by its net class", false],
  [
    "where the only part to ground lies",
    radio("RF_50").filter((text) => !text.includes('"C15"')),
    [],
    "C14 R6 C16",
    "RF_50: by its name",
    false,
  ],
  ["no word", radio("RF"), ["PIN", "RF", "ANT"], "C14 R6 C16", "RF: if U2 is matched to it by L2", true],
  [
    "a socket",
    [...radio("RF"), part("J1", "0 0", ["RF", "0 0"]).replace('"L:P"', '"Connector_Coaxial:U.FL"')],
    [],
    "C14 R6 C16",
    "RF: at J1's socket",
    false,
  ],
  [
    "a pin behind a blocking capacitor",
    radio("RF", valued("C9", "100pF", "PIN", "RF")).filter((text) => !text.includes('"C15"')),
    [],
    "C14 R6 C16",
    "RF: if U2 has it",
    true,
  ],
])("a radio's own match is none of the antenna's, by %s", (_, parts, lines, slots, at, assumed) => {
  const network = findNetwork(boardOf(...parts), "ANT", { lines });
  expect(network.slots.map(({ ref }) => ref).join(" ")).toBe(slots);
  expect(`${network.sourceNet}: ${network.reference!.why}`).toBe(at);
  expect(network.reference!.assumed).toBe(assumed);
});

/** A radio whose match may end with C21, and the antenna's parts behind that. */
const inRow = (antenna: number, atPin: readonly string[] = []) => [
  part("U3", "-2 0", ["PIN", "0 0"]),
  ...atPin.map((ref) => valued(ref, "0.8p", "PIN", "GND", -1)),
  valued("L3", "3.9n", "PIN", "RF_50R", -1),
  part("C21", "1.1 0", ["RF_50R", "0 0"], ["GND", "0 1"]).replace('"C21")', '"C21") (property "Value" "0.5p")'),
  valued("L4", "1n", "RF_50R", "ANT", antenna + 0.2),
  valued("C22", "0.5p", "ANT", "GND", antenna + 2),
];

// L3's pad on the line is at x 0, C21 at 1.1 and L4's pad at the given number plus 0.2. For 2 that
// is 1.1 mm to either side. C21 is then the radio's, unless C20 already stands at the pin: the
// radio may be complete without it, so C21 stays in the network with a note that leaves it open.
// At 1.8 it is 0.9 mm from L4, which is not near enough to change sides. At 0.9 both are at 1.1,
// and it is the antenna's without a word.
test.each<[string, number, string[], string, RegExp | null]>([
  [
    "midway, and the radio has one at its pin",
    2,
    ["C20"],
    "C21 L4 C22",
    /^C21 0\.5p at RF_50R may end .* C20 and L3, or/,
  ],
  ["midway, and the radio has none else", 2, [], "L4 C22", /^C21 0\.5p at RF_50R ends the radio's own match, with L3:/],
  ["a little nearer to the antenna's parts", 1.8, [], "L4 C22", /^C21 .* ends/],
  ["beside the antenna's parts", 0.9, [], "C21 L4 C22", null],
  ["at the radio's end of the line", 6, ["C20"], "L4 C22", /^C21 .* ends/],
])("an only part to ground at the 50 Ω point stands %s", async (_, antenna, atPin, slots, told) => {
  const { network, notes } = await matchOn(inRow(antenna, atPin), resonator(2.44e9, 12, 60));
  expect(network.slots.map(({ ref }) => ref).join(" ")).toBe(slots);
  const note = notes.find((each) => each.startsWith("C21"));
  if (told) expect(note).toMatch(told);
  else expect(note).toBeUndefined();
});

test("what may be the radio's keeps its value in every network, until it is named as the antenna's", async () => {
  const board = inRow(2, ["C20"]);
  const off = resonator(2.3e9, 30, 300);
  const { solutions, unsure } = await matchOn(board, off);
  // Makes sure that the loop has several networks to look at.
  expect(solutions.length).toBeGreaterThan(2);
  for (const { settings, ops } of solutions) {
    // C21 is first because the slots begin at the source. It counts in the calculation with the
    // 0.5 pF it has, and no change to the schematic may mention it.
    expect(settings[0]).toMatchObject({ ref: "C21", fit: "element", kind: "C", value: 0.5e-12 });
    expect(JSON.stringify(ops)).not.toContain("C21");
  }
  expect(unsure).toContain("nothing across (C21 as it is, L4 0R, C22 not fitted)");
  // Close to what is free to change all three.
  const named = await matchOn(board, off, WIDE, CONVERGED, ["C21", "L4", "C22"]);
  // Both figures are in dB. Holding C21 fixed may cost up to 0.25 dB against a search that is free
  // to change the three.
  expect(solutions[0]!.after.assured).toBeGreaterThan(named.solutions[0]!.after.assured! - 0.25);
  expect(named.notes.join()).toContain("It counts to the antenna's because it was named");
});

test("a blocking capacitor is none of a radio's match under a coil's reference either", () => {
  // The value "100n" has no unit, so under the reference L2 the symbol has to say what it is: 100
  // nH would be a part of a match, 100 nF just blocks direct current.
  const parts = radio("RF", valued("L2", "100n", "PIN", "RF")).filter((text) => !text.includes('"C15"'));
  const why = (symbol: string) => {
    const replaced = replacedIn(new Map([["L2", { libId: `Device:${symbol}`, value: "100n" }]]));
    return findNetwork(boardOf(...parts), "ANT", { replaced }).reference!.why;
  };
  expect([why("L"), why("C")]).toEqual(["if U2 is matched to it by L2", "if U2 has it"]);
});

test("a net is a 50 Ω line by its name, by the plan's target or by its class", () => {
  // The first four must be taken, and the slice below depends on that order. The others have a 50
  // in a reference, a pin, a voltage, a longer number or a clock rate.
  const names = ["/RF_50", "/radio/ANT_50R", "RF50", "50OHM", "Net-(C50-Pad1)", "GPIO50", "+50V", "RF_500", "CLK_50M"];
  expect(names.filter(saysFifty)).toEqual(names.slice(0, 4));
  const row = (nets: string[], mode: "single" | "diff", ohms: number) => ({
    nets,
    target: { mode, ohms, tolerance: 0.1 },
  });
  // /A gets its class by a pattern and /B by an assignment, which may be a list or a single name.
  // /C has a class that speaks of 90.
  const settings = {
    netclass_patterns: [{ netclass: "RF_50", pattern: "/A" }],
    netclass_assignments: { "/B": ["50R"], "/C": "USB_90" },
  };
  // Of the plan's rows only /D counts: /E asks for 75 Ω, and the 50 Ω of /F are those of a pair.
  const rows = [row(["/D"], "single", 50), row(["/E"], "single", 75), row(["/F"], "diff", 50)];
  expect(fiftyOhmNets(rows, { net_settings: settings }).sort()).toEqual(["/A", "/B", "/D"]);
});

// Each row adds parts to PI, or names some of its parts, and gives the reason that must be told.
// "/GND" counts as ground like "GND", so C3 is a second part across SRC. In the third row, L1 with
// C3, FB1 and R1 makes four in series. C1 and C2 alone leave out L1, so nothing leads from the
// antenna to the source.
test.each<[string[], string[], string]>([
  [[between("R1", "ANT", "TEST")], [], "L1 and R1 are all in series from ANT: name the network's footprints (parts)."],
  [[between("C3", "SRC", "/GND")], [], "C1 and C3 all shunt SRC to ground"],
  [
    [between("C3", "SRC", "A"), between("FB1", "A", "B"), between("R1", "B", "C")],
    [],
    "More than three parts in series",
  ],
  [[], ["C1", "C2"], "between the antenna's feed and the RF side among the parts named."],
  [[], ["U1"], "U1 is not a two-pad capacitor, inductor or resistor"],
  [[between("C9", "A", "GND")], ["L1", "C9"], "C9 is not on the path from ANT"],
])("a network that is not clear is refused (%#)", (more, named, reason) => {
  expect(() => findNetwork(boardOf(...PI, ...more), "ANT", { parts: named })).toThrow(reason);
});

const slot = (ref: string, topology: MatchSlot["topology"], value: string, dnp?: true): MatchSlot => ({
  ...{
    ref,
    kind: ref[0] as MatchSlot["kind"],
    topology,
    value,
    footprint: "0402",
    pads: ["1", "2"] as [string, string],
  },
  ...unfittedBy(dnp === true, value),
});

test("the values that a board has are read, unless they make no network", () => {
  // A letter may stand for the decimal point, and the unit may be left out. "4k7" is no value for
  // a match, and a capital P is not read as pico.
  expect(["3n3", "2.2 pF", "0R", "4k7", "10P"].map(parseValue)).toEqual([
    expect.closeTo(3.3e-9, 15),
    expect.closeTo(2.2e-12, 18),
    0,
    null,
    null,
  ]);
  expect([formatValue(1e-6, "C"), formatValue(1.5e-6, "L")]).toEqual(["1000nF", "1.5uH"]);
  // The link of 0 Ω changes nothing and the unfitted C2 isn't there, so C1 is left alone. In the
  // next case the unit in the value outweighs the R of the reference. An unfitted part in series
  // breaks the path, which gives null and not an empty network.
  expect(currentNetwork([slot("C1", "shunt", "1p"), slot("R1", "series", "0"), slot("C2", "shunt", "DNP")])).toEqual([
    { kind: "C", topology: "shunt", value: 1e-12 },
  ]);
  expect(currentNetwork([slot("R6", "series", "1pF")])).toEqual([{ kind: "C", topology: "series", value: 1e-12 }]);
  expect(currentNetwork([slot("L1", "series", "3n3", true)])).toBeNull();
});

// The same 220 nH are offered at 868 MHz but not at 2.44 GHz, so a value can't be ruled out
// without its frequency.
test.each([
  ["L", 33e-9, 2.44e9, true],
  ["L", 220e-9, 2.44e9, false],
  ["L", 220e-9, 868e6, true],
  ["C", 0.1e-12, 2.44e9, false],
] as const)("a match proposes an %s of %d at %d Hz: %s", (kind, value, f, isMade) => {
  expect(isSold({ kind, topology: "shunt", value }, f)).toBe(isMade);
});

test("networks are ranked by the power that they are sure to bring, and by their parts where that is the same", () => {
  // What is assured is in dB, so nearer to zero is better. The swaps count the parts that would
  // have to change, and the worst S11 of -12 dB is good enough unless a case says otherwise.
  const network = (assured: number, parts: number, swaps: number, worst = -12) => ({
    elements: Array.from({ length: parts }, () => ({ kind: "L", topology: "series", value: 1e-9 }) as const),
    ...{ swaps, after: { worst, assured } },
  });
  // in this order, from any other
  const orders = {
    "the surest first, and a part for hundredths of a dB last": [
      ...[network(-0.78, 2, 1), network(-0.76, 2, 2), network(-0.76, 3, 1), network(-1.14, 3, 1)],
    ],
    // they would change places twice if all within a tenth counted as alike
    "a row of small steps": [network(-1.02, 2, 1), network(-0.97, 3, 1), network(-0.95, 3, 2), network(-1.11, 2, 2)],
    "other values first": [network(-0.8, 2, 0), network(-0.6, 2, 1)],
    "but not where they miss the band": [network(-0.6, 2, 1), network(-0.8, 2, 0, -9)],
    "nor where they bring much less": [network(-0.6, 2, 1), network(-1.2, 2, 0)],
  };
  // Fed in backwards, so a ranking that leaves its input as it is would fail. The name tells which
  // of the orders broke.
  for (const [name, order] of Object.entries(orders)) expect(ranked(order.toReversed()), name).toEqual(order);
});

test("a network is judged with its parts as far off as they are sold", () => {
  const matched = {
    f: [2.4e9, 2.5e9],
    s11: [
      [0, 0],
      [0, 0],
    ],
  } as EmResponse;
  const span = { start: 2.4e9, stop: 2.5e9 };
  const bench = benchOf(matched, 50, { band: span, sweep: span, q: { inductor: 30, capacitor: 60, at: 2.45e9 } });
  // 10 nH are sold within 5 %, and 1 pF within 0.1 pF.
  const pair = (nH: number, pF: number) =>
    [
      { kind: "L", topology: "series", value: nH * 1e-9 },
      { kind: "C", topology: "series", value: pF * 1e-12 },
    ] as const;
  // The antenna is a perfect 50 Ω, so whatever reactance the pair adds is mismatch. At 2.45 GHz,
  // 10 nH and 1 pF leave about 89 Ω. Both at their upper limits leave 103 Ω and both at their
  // lower ones 74 Ω, so the upper corner is the worst and sets the spread and what is assured. The
  // other figures stay those of the nominal values.
  const most = judge(pair(10.5, 1.1), bench);
  expect(judgeSpread(pair(10, 1), bench)).toEqual({
    ...judge(pair(10, 1), bench),
    ...{ spread: most.worst, assured: most.delivered },
  });
});

// The new value takes over the old one's space, its unit or lack of one, and a p in place of the
// decimal point. "DNP" has no style to follow, so the value is written in full.
test.each([
  ["2.7p", "2.4p"],
  ["2p7", "2p4"],
  ["2.7 pF", "2.4 pF"],
  ["DNP", "2.4pF"],
])("a value is written as the one before it: %s", (before, after) => {
  expect(formatLike(2.4e-12, "C", before)).toBe(after);
});

test("a solution leaves the parts that hold its values as they are", () => {
  const murata = { MPN: "GJM-0R5", Manufacturer: "Murata" };
  const fields = new Map([["L3", new Map(Object.entries({ Value: "0.5p", ...murata }))]]);
  const known = (value: string, mpn: string, maker: string): KnownPart => ({
    ...{ libId: "Device:C", value, footprint: "C_0402_1005Metric", lcsc: null, mpn, maker },
  });
  // Another part with 0.5p comes first in the list, so the test fails if the first match by value
  // is taken and not the part that L3 already names.
  const shelf: Shelf = {
    project: [known("0.5p", "OTHER", "Other"), known("0.5p", "GJM-0R5", "Murata"), known("0.7p", "GJM-0R7", "Murata")],
    ...{ source: null, names: { mpn: "MPN", distributor: null }, fields },
  };
  const slots = [slot("C14", "shunt", "1p", true), slot("L3", "series", "0.5p")].map((each) => ({
    ...each,
    kind: "C" as const,
  }));
  // The elements go with the slots by position, and undefined leaves a place empty. C14 is
  // unfitted already, so that costs no change.
  const fitted = (value: number) => settle(slots, [undefined, { kind: "C", topology: "series", value }], shelf);
  expect(fitted(0.5e-12)).toMatchObject({ ops: [], settings: [{ fit: "dnp" }, { part: { mpn: "GJM-0R5" } }] });
  expect(fitted(0.7e-12).ops).toEqual([
    { op: "set_fields", target: "L3", fields: { Value: "0.7p", MPN: "GJM-0R7", Manufacturer: "Murata" } },
  ]);
  // Also where only the symbol is still a coil's.
  const drawn = slots.map((each) => ({ ...each, kind: "L" as const }));
  const project = shelf.project.map((part) => ({ ...part, ...(part.mpn === murata.MPN && { libId: "Device:L" }) }));
  const element = { kind: "C", topology: "series", value: 0.5e-12 } as const;
  expect(settle(drawn, [undefined, element], { ...shelf, project }).swaps).toEqual([
    { ref: "L3", symbol: "Device:C", value: "0.5p", fields: murata },
  ]);
});

test("a solution takes known parts, and leaves no number of the old part behind", () => {
  const known = (value: string, footprint: string, lcsc: string): KnownPart => ({
    libId: "Device:C",
    value,
    footprint,
    lcsc,
    mpn: "",
  });
  const shelf: Shelf = {
    project: [known("2p2", "C_0603_1608Metric", "C1"), known("2p2", "C_0402_1005Metric", "C2")],
    source: { used: () => [], library: (kind) => ({ libId: `Device:${kind}`, footprint: "Inductor_SMD:L_0402" }) },
    names: { mpn: "MPN", distributor: { id: "LCSC", field: "LCSC" } },
    fields: new Map([
      [
        "L1",
        new Map(
          Object.entries({
            ...{ Value: "1n", "Part Number": "OLD", MPN_ALT: "OLDER", Manufacturer: "Old", Mouser: "81-OLD" },
            LCSC: "",
          }),
        ),
      ],
    ]),
  };
  const slots = [
    slot("C1", "shunt", "", true),
    slot("L1", "series", "1n"),
    slot("C2", "shunt", "1p"),
    slot("C3", "series", "9p"),
  ];
  // There are two elements for four places. An unused place to ground is left unfitted, but one in
  // series must become a 0 Ω link, or the antenna would be cut off.
  const { settings, ops, notes } = settle(
    slots,
    [
      { kind: "C", topology: "shunt", value: 2.2e-12 },
      { kind: "L", topology: "series", value: 3.3e-9 },
    ],
    shelf,
  );
  expect(settings.map(({ part }) => part?.source)).toEqual(["project", "library", undefined, undefined]);
  // C1 was unfitted, so its flag is cleared before its fields are set. Its value was empty and is
  // written in full, while L1 keeps the short style of "1n".
  expect(ops).toEqual([
    { op: "set_flags", target: "C1", dnp: false },
    { op: "set_fields", target: "C1", fields: { Value: "2.2pF", LCSC: "C2" } },
    {
      op: "set_fields",
      target: "L1",
      fields: { Value: "3.3n", "Part Number": null, MPN_ALT: null, Manufacturer: null, Mouser: null },
    },
    { op: "set_flags", target: "C2", dnp: true },
    { op: "set_fields", target: "C3", fields: { Value: "0R" } },
  ]);
  expect(notes).toEqual([
    expect.stringMatching(/^L1: no part number on file for 3\.3n:/),
    expect.stringMatching(/^C2 is not fitted/),
    expect.stringMatching(/^C3 is a 0 Ω link.*swap the part/),
  ]);
});
