/*
 * Checks how a routing step is given a way by moving copper that already stands, and how the
 * outcome is put into words for an agent. The boards are small texts parsed afresh. The first
 * tests pass routeWithRoom a set of tools whose route either answers from a script or runs
 * routeStep, while freed is the real freedBy. What they compare is the order of the tries, the
 * nets that moved and the connections still open. The later tests mostly skip the routing and hand
 * finished results to closedNote, swapFor, longerNote and cutNote, so there the exact wording
 * counts. The shared board, the open connection of B and the drawn one of A are spread into new
 * objects where a test needs them changed.
 */
import { type CopperSettings, copperOps } from "@gavrovesk/hub/design/copper";
import { closedNote, type RouteAfter, roomFor, swapFor } from "@gavrovesk/hub/design/pcbedit/closed";
import { cutNote, longerNote, roomNote } from "@gavrovesk/hub/design/pcbedit/longer";
import { type RoomTools, routeWithRoom } from "@gavrovesk/hub/design/pcbedit/makeroom";
import { takingRoom } from "@gavrovesk/hub/design/pcbedit/others";
import type { CopperOp } from "@gavrovesk/hub/design/pcbops";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { namedStep, stepSpec, undrawnText } from "@gavrovesk/hub/layout/routestep";
import { BoardFile } from "@gavrovesk/kicad/board";
import { copperItems } from "@gavrovesk/kicad/route";
import {
  dropsOn,
  freedBy,
  type NetSize,
  type RoutedConnection,
  type RouteStepSpec,
  routeStep,
} from "@gavrovesk/kicad/steproute";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { unique } from "@gavrovesk/protocol/lists";
import { expect, test, vi } from "vitest";
import { boardOf, corners, filled, part, THROUGH, track } from "../../../kicad/test/copper.js";

/**
 * A's and C's pads go through the board, so they can be joined on the back without a via. B's two
 * are declared without that, near the lower corners at y 9, far from the line of A at y 0.
 */
const pads = boardOf(
  '(gr_rect (start -5 -10) (end 25 10) (layer "Edge.Cuts"))',
  ...["0 0", "20 0"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0", 1, THROUGH])),
  part("U3", "0 5", ["C", "0 0", 1, THROUGH]),
  ...["-4 9", "24 9"].map((at, i) => part(`J${i + 1}`, at, ["B", "0 0"])),
);
/**
 * Answers with the same sizes whatever net is asked for. The width is what a net would get if
 * drawn now, so a board can be drawn with one call's settings and then judged with another's.
 */
const drawnAt = (width: number, kind: ClassKind | null = null): CopperSettings => {
  const sizes = { width, clearance: 0.2, via: { size: 0.6, drill: 0.3 } };
  return {
    geometry: () => ({ kind, row: null, pair: null, controlled: false, ...sizes }),
    ...{ edge: 0.3, hole: 0.25, holeToHole: 0.25, minWidth: 0.1 },
  };
};
/**
 * The 20 mm between U1 and U2 in a straight line, on the layer asked for.
 */
const across = (layer: string) => ({ layer, points: [[0, 0], [20, 0]] as [number, number][] }); // biome-ignore format: a line's ends
const withA = (settings: CopperSettings) =>
  copperOps(pads, [{ op: "track", net: "A", path: [across("F.Cu")], routed: true }], settings).board;

/** The same with a net that hops over to the back. */
const withC = (settings: CopperSettings) => {
  // Five millimetres to the right at y 5, starting from U3's pad when the start is 0.
  const leg = (layer: string, from: number) => ({ layer, points: [[from, 5], [from + 5, 5]] as [number, number][] }); // biome-ignore format: a line's ends
  const via = (x: number) => ({ via: [x, 5] as [number, number] });
  // Front from x 0 to 5, back to 10, front to 15: 15 mm with two vias. Those two vias are what C
  // can save when it is drawn again.
  const path = [leg("F.Cu", 0), via(5), leg("B.Cu", 5), via(10), leg("F.Cu", 10)];
  return copperOps(withA(settings), [{ op: "track", net: "C", path, routed: true }], settings).board;
};

/**
 * Binds the rules that stepSpec gave for a step, so that the real search for nets in the way runs
 * behind the asynchronous signature the tools ask for.
 */
const freedUnder =
  (rules: Parameters<typeof freedBy>[2]): RoomTools["freed"] =>
  async (board, spec, others) =>
    freedBy(board, spec, rules, others);

/** For steps whose own tracks are in no way. */
const redraw: RoomTools["redraw"] = async (made) => made;

/**
 * A drawn again on the back, as long as before and without vias. The cases below change its vias
 * to make the move dearer.
 */
const below: RoutedConnection = { net: "A", from: "U1.1", to: "U2.1", path: [across("B.Cu")], length: 20, vias: 0 };
const [from, to, why] = ["J1.1", "J2.1", "no path"];
/**
 * B stays open and blames A. Tests copy this entry and replace single fields, such as the net, the
 * start or the list of those who close the way.
 */
const failed = [{ net: "B", from, to, why, obstacles: [], closedBy: ["A"] }];

test.each<
  [
    string,
    {
      /**
       * Width of the tracks already on the board. The step is set up with 0.2, so 0.5 stands for
       * copper wider than a new drawing would be.
       */
      width?: number;
      /**
       * Layers of the layout's own step for A. With F.Cu alone there, A may not go to the back,
       * although the step being routed may use both sides.
       */
      planned?: string[];
      breaks?: boolean;
      /**
       * The step then names A as well as B, and a second try would leave A open in place of two
       * connections of B. One open instead of two is still refused.
       */
      lost?: boolean;
      kind?: ClassKind;
      /**
       * Vias that A needs when it is drawn again. It has none now, so for its one connection 2 are
       * accepted and 4 are not.
       */
      vias?: number;
      /**
       * Adds C with its two vias and lets it come back with none. Together the nets then go from
       * two vias to four, which is two more for two connections, so the same 4 that A alone is
       * refused are accepted.
       */
      hops?: boolean;
    },
    moved: string[],
  ]
>([
  ["makes room for a step that lacks a way", {}, ["A"]],
  ["stays on the layers of its own step", { planned: ["F.Cu"] }, []],
  ["stays where it is wider than it would be drawn now", { width: 0.5 }, []],
  ["stays where the second try breaks", { breaks: true }, []],
  ["stays where the step's own would be lost for more of others", { lost: true }, []],
  ["makes room by two vias for each connection", { vias: 2 }, ["A"]],
  ["stays where it would need more", { vias: 4 }, []],
  ["makes room by more where another then needs fewer", { vias: 4, hops: true }, ["A", "C"]],
  ["stays where a clock would need vias for it", { vias: 2, kind: "clock" }, []],
])(
  "a net that the router drew %s",
  async (_, { width = 0.2, planned = [], breaks = false, lost = false, kind, vias = 0, hops = false }, expected) => {
    // The step is judged at 0.2 and with the case's kind, while the board below is drawn at the
    // case's width with no kind.
    const settings = drawnAt(0.2, kind);
    const board = (hops ? withC : withA)(drawnAt(width));
    // Both nets must be blamed when C is on the board, or C would be no candidate to move along
    // with A.
    const closing = failed.map((each) => ({ ...each, closedBy: hops ? ["A", "C"] : ["A"] }));
    // Only A has a step in the layout, so the planned layers bind A and not C.
    const layout = { ...emptyLayout(), steps: [namedStep(["A"], planned, null)] };
    const { spec, rules } = stepSpec(
      namedStep(lost ? ["A", "B"] : ["B"], ["F.Cu", "B.Cu"], null),
      layout,
      settings,
      board,
    );
    // The same open connection listed twice makes the first result count two, against the single
    // one that the second try leaves in the case of a loss.
    const open = lost ? [...closing, ...closing] : closing;
    // Keeps the expected message out of the test's output and counts it: a try that throws is
    // logged once, and any other case logs nothing.
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const drawn = { failed: [], routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
    const tools: RoomTools = {
      async route(_, { moved }) {
        // The plain first try carries no list of moved nets. For a step that names A itself, an
        // empty list counts as nothing moved by others, so it gets the same answer.
        if (!moved || (lost && moved.length === 0)) return { ...drawn, failed: open };
        // Thrown from the second try on, so a first result already exists. It has to be returned
        // with the fault beside it, instead of the whole call being rejected.
        if (breaks) throw new Error("the router did not answer");
        if (lost) return { ...drawn, failed: [{ ...failed[0]!, net: "A" }] };
        // C is copied from A's way with its zero vias, so the case's via count is put on A alone.
        return { ...drawn, routed: [{ ...below, vias }, ...(hops ? [{ ...below, net: "C", length: 15 }] : [])] };
      },
      ...{ freed: freedUnder(rules), redraw, drops: [] },
      // Whatever copper is to go, the answer is the board without any tracks, as the scripted
      // router doesn't look at it.
      without: async () => pads,
      // A spec for other nets is built on the step's layers but from the same layout, which is
      // where a planned step of A can narrow them.
      specOf: (nets) => stepSpec(namedStep(nets, spec.layers, null), layout, settings, board).spec,
    };
    const { signal } = new AbortController();
    const { result, moved, fault } = await routeWithRoom(board, spec, settings, layout, tools, signal);
    // Either the nets moved and nothing is open, or nobody moved and the open list is the one from
    // the first try.
    expect([moved, result.failed]).toEqual([expected, expected.length > 0 ? [] : open]);
    expect(log).toHaveBeenCalledTimes(breaks ? 1 : 0);
    // The sentence names the net whose move is unknown and quotes the error's own message in
    // brackets.
    expect(fault).toEqual(breaks ? expect.stringMatching(/^Whether A .* \(the router did not answer\)\.$/) : null);
    log.mockRestore();
  },
);

test("a step's own tracks are drawn again after what they leave no way, as long as it then lacks less", async () => {
  const settings = drawnAt(0.2);
  const board = withA(settings);
  // A and B both belong to this step, so A's track is the step's own and no other net has to give
  // way.
  const { spec, rules } = stepSpec(namedStep(["A", "B"], ["F.Cu"], null), emptyLayout(), settings, board);
  const drawn = { routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
  const again: unknown[] = [];
  const tools: RoomTools = {
    // Two connections of B are open at first, one from J1.1 and one from J3.1, both to J2.1.
    route: async () => ({ ...drawn, failed: [...failed, { ...failed[0]!, from: "J3.1" }] }),
    // Notes which nets are to be drawn again and which connections go before them, then leaves the
    // first of the open ones. Two open become one, so another round follows; in that round one
    // stays one, and the rounds end.
    async redraw({ failed }, nets, { hard }) {
      again.push([nets, hard]);
      return { ...drawn, failed: failed.slice(0, 1) };
    },
    ...{ freed: freedUnder(rules), drops: [], without: async () => pads, specOf: () => spec },
  };
  const { signal } = new AbortController();
  const { result } = await routeWithRoom(board, spec, settings, emptyLayout(), tools, signal);
  expect(result.failed).toEqual(failed);
  // The names hold the net and both ends in sorted order: the way from J3.1 to J2.1 reads J2.1
  // first.
  const [one, other] = ["B J1.1 J2.1", "B J2.1 J3.1"];
  // In both rounds A is what gets drawn again. The list of ways that go first shrinks from two to
  // the one still open, which shows that it is taken from the latest result.
  expect(again).toEqual([[["A"], [one, other]], [["A"], [one]]]); // biome-ignore format: a line for each
});

test("others make room for what is left beside all that a step has drawn, where all drawn anew left them none", async () => {
  const settings = drawnAt(0.2);
  const board = withA(settings);
  const stepOf = (nets: string[]) => stepSpec(namedStep(nets, ["F.Cu", "B.Cu"], null), emptyLayout(), settings, board);
  const { spec, rules } = stepOf(["B", "C"]);
  // C is the part of the step that gets drawn at the first attempt, and it has to survive the
  // later rounds.
  const other = { ...below, net: "C" };
  const again: unknown[] = [];
  const drawn = { routed: [other], rejoined: [], ripped: 0, states: 0, board, drawn: [other] };
  const tools: RoomTools = {
    // Drawing all of it together with moved nets solves B but leaves A without a way, so this path
    // alone can't give a good result.
    route: async (_, { moved }) => ({ ...drawn, failed: moved ? [{ ...failed[0]!, net: "A" }] : failed }),
    async redraw(made, nets) {
      again.push([made.routed, nets]);
      // With no nets named it hands back what it was given, with B still open. Once A is named, B
      // and A are both drawn beside C and nothing is left.
      return nets.length === 0 ? made : { ...drawn, routed: [other, { ...below, net: "B" }, below], failed: [] };
    },
    ...{ freed: freedUnder(rules), drops: [], without: async () => pads, specOf: (nets) => stepOf(nets).spec },
  };
  const { signal } = new AbortController();
  const { result, moved, gone } = await routeWithRoom(board, spec, settings, emptyLayout(), tools, signal);
  // The board holds no copper but A's track, so what had to go equals all its items.
  expect([result.failed, moved, gone]).toEqual([[], ["A"], copperItems(board)]);
  expect(again, "others only where it has no way beside them").toEqual([[[other], []], [[other], ["A"]]]); // biome-ignore format: a line for each
});

test.each<[string, ClassKind | null, string[], number?, boolean?]>([
  ["a signal then gives up all", null, ["A0 C0", "A0 A20 C0 C20"]],
  ["a supply gives up all last", "power", ["A0 C0", "A0 C0 C20", "A0 A20 C0 C20"]],
  ["a try that breaks ends no others", "power", ["A0 C0", "A0 C0 C20", "A0 A20 C0 C20"], 0.2, true],
  ["a load's net only its sense lines", "high-current", ["A0 C0", "A0 C0 C20"], 0.5],
  ["what a load's current takes stays", "high-current", ["C0", "C0 C20"]],
])("what lies in the way makes room first, and %s", async (_, kind, expected, width = 0.2, breaks = false) => {
  // The tracks are drawn at 0.2 with these settings, whatever width A is asked to have below.
  const plain = drawnAt(0.2);
  // The case's kind and width go to A alone; C stays a plain net of 0.2. In the fourth case A
  // should be 0.5 wide but lies there at 0.2, so its thin tracks may give way. In the fifth its
  // 0.2 is the full width, and A is missing from the expected lists.
  const settings = { ...plain, geometry: (net: string) => (net === "A" ? drawnAt(width, kind) : plain).geometry(net) };
  // Three parts at x 0, 20 and 40 give A and C two connections each, A at y 0 and C at y 3.
  const parts = [0, 20, 40].map((x, i) => part(`U${i + 1}`, `${x} 0`, ["A", "0 0"], ["C", "0 3"]));
  // B runs from y -3 to y 6 at x 10, so it must cross A and C between x 0 and 20 while the pieces
  // from 20 to 40 lie aside. The outline ends 0.9 beyond the outer pads, which leaves no way
  // round, and the step has one layer.
  const bare = boardOf(
    '(gr_rect (start -0.9 -10) (end 40.9 10) (layer "Edge.Cuts"))',
    ...[...parts, part("J1", "10 -3", ["B", "0 0"], ["B", "0 9"])],
  );
  // A piece of 20 mm to the right. Its start, 0 or 20, later identifies it in the recorded lists.
  const leg = (x: number, y: number) => ({ layer: "F.Cu", points: [[x, y], [x + 20, y]] as [number, number][] }); // biome-ignore format: a line's ends
  const { board } = copperOps(
    bare,
    [0, 20].flatMap((x) => [
      { op: "track" as const, net: "A", path: [leg(x, 0)], routed: true },
      { op: "track" as const, net: "C", path: [leg(x, 3)], routed: true },
    ]),
    plain,
  );
  const stepOf = (nets: string[]) => stepSpec(namedStep(nets, ["F.Cu"], null), emptyLayout(), settings, board);
  const { spec, rules } = stepOf(["B"]);
  const gone: string[] = [];
  const tools: RoomTools = {
    // Runs the real router on the board it is given, but reports the old board and no drawn
    // copper, since the test reads only what was asked to go.
    route: async (start, spec) => ({ ...routeStep(start, spec, rules), rejoined: [], board, drawn: [] }),
    // Records the copper of each try in order. The board comes back with its tracks still on it,
    // so the way stays closed and the next, larger set is asked for.
    async without(copper) {
      // Net and start make the name: A's piece from x 20 to 40 becomes A20. Sorted, the names
      // don't depend on the order in which the copper is listed.
      const names = copper.map(({ net, points }) => `${net}${points[0]![0]}`);
      gone.push(names.sort().join(" "));
      // The first try breaks after its copper was noted. The expected list is the same as for an
      // unbroken supply, so the later tries must still run.
      if (breaks && gone.length === 1) throw new Error("the new copper comes too close");
      return board;
    },
    ...{ freed: freedUnder(rules), redraw, drops: [], specOf: (nets) => stepOf(nets).spec },
  };
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const { fault } = await routeWithRoom(board, spec, settings, emptyLayout(), tools, new AbortController().signal);
  log.mockRestore();
  // The nearest pieces, A0 and C0, come first. For a supply the rest of C follows and then the
  // rest of A, whereas a signal gives up both at once.
  expect(gone).toEqual(expected);
  // The fault survives the later tries that don't break.
  expect(fault !== null).toBe(breaks);
});

test.each<[string, ClassKind | null, Partial<NetSize>]>([
  ["a signal makes room for a large current that would change layer by too few vias", null, { vias: 30 }],
  [
    "a supply's thin branch makes room for a line that would reach its ESD part by vias",
    "power",
    { guarded: { entries: ["U1"], guards: ["U2"] } },
  ],
])("%s", async (_, kind, size) => {
  // The settings ask 0.4 of any net, but A's line is drawn at 0.2 below. With the kind of a supply
  // that makes it the thin branch which may still give way.
  const settings = drawnAt(0.4, kind);
  // B has to go from x 0 to x 20 at y 0, across A's line at x 10.
  const ends = ["0 0", "20 0"].map((at, i) => part(`U${i + 1}`, at, ["B", "0 0"]));
  const signal = ["10 -9", "10 9"].map((at, i) => part(`J${i + 1}`, at, ["A", "0 0"]));
  const bare = boardOf('(gr_rect (start -5 -10) (end 25 10) (layer "Edge.Cuts"))', ...ends, ...signal);
  // 18 mm from y -9 to 9, with the outline at 10 on both sides, so on the front it parts B's two
  // ends.
  const line = { layer: "F.Cu", points: [[10, -9], [10, 9]] as [number, number][] }; // biome-ignore format: a line's ends
  const { board } = copperOps(bare, [{ op: "track", net: "A", path: [line], width: 0.2, routed: true }], settings);
  const stepOf = (nets: string[]) => stepSpec(namedStep(nets, ["F.Cu", "B.Cu"], null), emptyLayout(), settings, board);
  const { spec, rules } = stepOf(["B"]);
  // Sizes for B alone: 0.8 wide, plus what the case adds. Thirty vias for a change of layer, or a
  // guard part to be reached before the entry, are what make a way by the back unwelcome for B.
  const geometry = new Map([["B", { width: 0.8, via: { size: 0.6, drill: 0.3 }, ...size }]]);
  const tools: RoomTools = {
    route: async (start, spec) => ({ ...routeStep(start, spec, rules), rejoined: [], board: start, drawn: [] }),
    ...{ freed: freedUnder(rules), redraw, drops: [], without: async () => bare, specOf: (nets) => stepOf(nets).spec },
  };
  // The case's sizes replace those that stepSpec worked out; the rest of the spec stays.
  const given = { ...spec, geometry };
  const best = await routeWithRoom(board, given, settings, emptyLayout(), tools, new AbortController().signal);
  // B ends up straight through on the front with no via, and A takes the two vias in its stead.
  // The order matters too: the step's own connection comes before the net that moved.
  expect([best.moved, best.result.routed]).toMatchObject([["A"], [{ net: "B", vias: 0 }, { net: "A", vias: 2 }]]); // biome-ignore format: one a line
});

test("a supply that alone makes room has all the step's time for it", async () => {
  const settings = drawnAt(0.2, "power");
  const board = withA(settings);
  const { spec, rules } = stepSpec(namedStep(["B"], ["F.Cu"], null), emptyLayout(), settings, board);
  // Every item of the net is listed as lying in the way, so taking what is in the way and taking
  // the whole supply are the same try.
  const inWay = copperItems(board).map(({ uuid }) => uuid);
  const open = failed.map((each) => ({ ...each, inWay }));
  const until = Date.now() + 60_000;
  const tries: unknown[] = [];
  const tools: RoomTools = {
    async route(_, { moved, until: end }) {
      // Compares two deadlines instead of reading the clock, so the figures are exact however long
      // the test runs: 0 is the step's full time, 15,000 is a quarter of the 60 seconds held back.
      tries.push([moved, until - end!]);
      return { failed: open, routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
    },
    ...{ freed: freedUnder(rules), redraw, drops: [], without: async () => pads, specOf: () => spec },
  };
  await routeWithRoom(board, { ...spec, until }, settings, emptyLayout(), tools, new AbortController().signal);
  // The rest is for what the answer advises.
  expect(tries).toEqual([[undefined, 0], [["A"], 15_000]]); // biome-ignore format: a line for each
});

test("nothing makes room for a way beside thin tracks, not even a plane on an outer layer", async () => {
  const settings = drawnAt(0.2, "power");
  const { spec, rules } = stepSpec(namedStep(["B"], ["F.Cu"], null), emptyLayout(), settings, pads);
  // The connection is marked as thin: copper for a way exists but isn't enough, so moving other
  // tracks is no remedy to look for.
  const thin = { net: "B", from, to: "the B plane", why, obstacles: [], isThin: true as const };
  const route = vi.fn(async () => {
    return { failed: [thin], routed: [], rejoined: [], ripped: 0, states: 0, board: pads, drawn: [] };
  });
  const tools = { route, freed: freedUnder(rules), redraw, drops: [], without: async () => pads, specOf: () => spec };
  // The back counts as a plane layer with a price of 2, which would otherwise invite a try through
  // that plane.
  const over = { ...spec, dear: new Map([["B.Cu", 2]]) };
  await routeWithRoom(pads, over, settings, emptyLayout(), tools, new AbortController().signal);
  // One call means that neither a try through the plane nor one with moved nets came after the
  // first.
  expect(route).toHaveBeenCalledTimes(1);
});

test("the ways that were short before their net made room are told", () => {
  // U1 and U2 are 4 mm apart and joined directly. U2 goes on to U3 by 9, 26 and 9 mm, a part that
  // both boards share.
  const parts = ["0 0", "4 0", "30 0"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  const on = [track("A", "4 0", "4 9"), track("A", "4 9", "30 9"), track("A", "30 9", "30 0")];
  // 4 mm and the shared 44 make 48 in all.
  const before = boardOf(...parts, track("A", "0 0", "4 0"), ...on);
  // U1 now joins at the far end: 12, 30 and 3 mm, then back along the shared 26 and 9 to U2, which
  // makes 80. The whole net has 45 and 44, so 89.
  const after = boardOf(
    ...parts,
    track("A", "0 0", "0 12"),
    track("A", "0 12", "30 12"),
    track("A", "30 12", "30 9"),
    ...on,
  );
  // The longer way is told between the two pins it concerns, not for the net as a whole.
  expect(longerNote(before, after, ["A"], () => null)).toMatch(/: A U1\.1 – U2\.1 4 → 80 mm\. Where/);
  // With the boards exchanged the way gets shorter, and there is nothing to tell.
  expect(longerNote(after, before, ["A"], () => null)).toBe(null);
  // A chip's pin far from where its supply comes from: other pads are nearer to both.
  const pin = (type: string) => `smd rect (layers "F.Cu") (pintype "${type}")`;
  // The pin types mark U1 as the source and U2 as the one fed, which is what makes the note pair
  // these two and not the nearer resistors.
  const fed = [
    part("U1", "0 0", ["A", "0 0", 1, pin("power_out")]),
    part("U2", "24 0", ["A", "0 0", 1, pin("power_in")]),
  ];
  // Three resistors stand beside each chip, within 3 mm of it, on the same net.
  const taps = ["0 1", "0 2", "0 3", "24 1", "24 2", "24 3"].map((at, i) => part(`R${i}`, at, ["A", "0 0"]));
  const beyond = [part("D1", "24.5 0", ["A", "0 0"]), track("A", "24 0", "24.5 0")];
  const own = [track("A", "0 0", "0 3"), track("A", "24 0", "24 3"), ...beyond];
  // Source and chip are joined straight, 24 mm.
  const near = boardOf(...fed, ...taps, ...own, track("A", "0 0", "24 0"));
  // The detour goes 40 mm up, 24 across and 37 down to the last resistor, then 3 along the stub to
  // U2: 104 in all.
  const far = boardOf(
    ...fed,
    ...taps,
    ...own,
    track("A", "0 0", "0 40"),
    track("A", "0 40", "24 40"),
    track("A", "24 40", "24 3"),
  );
  // A is in the last list both times, and once also among the moved nets. The note must be the
  // same whether it made room for others or not.
  const notes = [["A"], []].map((moved) => longerNote(near, far, moved, () => null, ["A"]));
  expect(notes).toEqual(
    [0, 1].map(() =>
      expect.stringMatching(
        /: A U1\.1 – U2\.1 24 → 104 mm\. .* between: \["U2\.1", "R3\.1"\]\}, .* first: \["U1\.1", "U2\.1"\]/,
      ),
    ),
  );
  // Leaves the plane layers out of the options when none are given, instead of passing them as
  // undefined.
  const told = (nets: string[], dear?: Map<string, number>) =>
    roomNote(before, after, ["A"], { nets, ...(dear && { dear }) });
  const made = "Tracks of A made room and were drawn again.";
  const more = `${made} Longer now: A 48 → 89 mm`;
  // A step that names A itself hears only that its tracks were drawn again. A step for B also gets
  // the lengths, and with the front as a plane layer the part on it, here the same 48 and 89 as
  // all of A lies there.
  expect([told(["A"]), told(["B"]), told(["B"], new Map([["F.Cu", 3]]))]).toEqual([
    made,
    `${more}.`,
    `${more}, in the plane on F.Cu 48 → 89 mm.`,
  ]);
});

test("a pad's via to its plane makes room, and no net does where that is enough", async () => {
  const parts = [part("C1", "0 0", ["GND", "0 0"]), part("C2", "0 5", ["A", "0 0"])];
  // The plane lies on the back, and the pad on the front reaches it through a track of 1 mm and a
  // via.
  const ground = boardOf(...parts, filled("GND", "B.Cu", "plane", -5, -10, 25, 10));
  const settings = drawnAt(0.2);
  const path = [{ layer: "F.Cu", points: [[0, 0], [1, 0]] as [number, number][] }, { via: [1, 0] as [number, number] }]; // biome-ignore format: a line's ends
  const other = [{ layer: "F.Cu", points: [[0, 5], [5, 5]] as [number, number][] }]; // biome-ignore format: a line's ends
  const tracks = [
    { op: "track", net: "GND", path, from: "C1.1", routed: true } as const,
    { op: "track", net: "A", path: other, from: "C2.1", routed: true } as const,
  ];
  const { board } = copperOps(ground, tracks, settings);
  const { spec, rules } = stepSpec(namedStep(["B"], ["F.Cu"], null), emptyLayout(), settings, board);
  const drawn = { failed: [], routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
  // The copper by which pads reach their plane, found on the board for a step of B. It is handed
  // to the tools as its own list, apart from the nets that can move.
  const drops = dropsOn(board, ["B"]);
  const tools: RoomTools = {
    // The way opens as soon as any such copper yields. Without it B stays closed, by GND as well
    // as by A.
    route: async (_, { yielding = [] }) => ({
      ...drawn,
      failed: yielding.length > 0 ? [] : [{ ...failed[0]!, closedBy: ["GND", "A"] }],
    }),
    ...{ freed: freedUnder(rules), redraw, drops, without: async () => board, specOf: () => spec },
  };
  const tried = (drops: RoomTools["drops"]) =>
    routeWithRoom(board, spec, settings, emptyLayout(), { ...tools, drops }, new AbortController().signal);
  const [best, without] = [await tried(drops), await tried([])];
  // With the vias on offer nothing is left open and the list of moved nets is empty, so A kept its
  // tracks. Without them the connection stays open.
  expect([best.result.failed.length, best.moved, without.result.failed.length]).toEqual([0, [], 1]);
});

test("a via to a plane whose pad would get no other stays while the others make room, also for a step of its net", async () => {
  const ground = boardOf(
    ...["0 0", "0 5"].map((at, i) => part(`C${i + 1}`, at, ["GND", "0 0"])),
    filled("GND", "B.Cu", "plane", -5, -10, 25, 10),
  );
  const settings = drawnAt(0.2);
  // Two pads, each with its own via to the plane, at y 0 and y 5. They must be separate drops, so
  // that one can yield while the other stays.
  const tracks = [0, 5].map((y, i) => {
    const path = [{ layer: "F.Cu", points: [[0, y], [1, y]] as [number, number][] }, { via: [1, y] as [number, number] }]; // biome-ignore format: a line's ends
    return { op: "track", net: "GND", path, from: `C${i + 1}.1`, routed: true } as const;
  });
  const { board } = copperOps(ground, tracks, settings);
  // The step names the plane's net too, so a pad of GND that loses its via shows up among the
  // step's own open connections.
  const { spec, rules } = stepSpec(namedStep(["B", "GND"], ["F.Cu"], null), emptyLayout(), settings, board);
  const drops = dropsOn(board, []);
  const [first, second] = drops.map((drop) => drop.map(({ uuid }) => uuid));
  // Three connections of B are open and blame GND, which leaves room for a result that is better
  // but not complete.
  const open = ["1", "2", "3"].map((pin) => ({ ...failed[0]!, from: `J1.${pin}`, closedBy: ["GND"] }));
  // What is lost when the first via yields: its pad no longer reaches the plane.
  const cutOff = { ...failed[0]!, net: "GND", from: "C1.1", to: "the GND plane" };
  const tries: (readonly string[])[] = [];
  const tools: RoomTools = {
    async route(_, { yielding = [] }) {
      tries.push(yielding);
      // If the first via yields, B is solved but C1 is cut off. If only the second does, two of
      // the three stay open. If none does, all three.
      const left = yielding.includes(first![0]!) ? [cutOff] : yielding.length > 0 ? open.slice(0, 2) : open;
      return { failed: left, routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
    },
    ...{ freed: freedUnder(rules), redraw, drops, without: async () => board, specOf: () => spec },
  };
  const signal = new AbortController().signal;
  const best = await routeWithRoom(board, spec, settings, emptyLayout(), tools, signal);
  // Nothing yields, then both vias, then the second alone: the via whose pad was cut off is kept
  // out of the next try.
  expect(tries.slice(0, 3)).toEqual([[], [...first!, ...second!], second]);
  // Two open connections of B are preferred to the single one from the second try, because that
  // one is a pad that had its plane before.
  expect(best.result.failed).toEqual(open.slice(0, 2));

  // A step that doesn't name the plane's net can't join its pads again: the call that does is told.
  const alone = stepSpec(namedStep(["B"], ["F.Cu"], null), emptyLayout(), settings, board).spec;
  // The yielding via opens B's way but the result names GND as cut apart. This step doesn't
  // include GND and so couldn't join it again itself.
  const cutting: RoomTools["route"] = async (_, { yielding = [] }) => ({
    failed: yielding.length > 0 ? [{ ...failed[0]!, closedBy: [], cuts: "GND" }] : open.slice(0, 1),
    ...{ routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] },
  });
  const cut = await routeWithRoom(board, alone, settings, emptyLayout(), { ...tools, route: cutting }, signal);
  // The advised call therefore adds GND to the nets, not just the freed copper.
  expect(closedNote(board, alone, cut, settings)).toMatch(
    'would cut GND apart. To have them looked for in a step that names that, too, and so may join it again, in one call: route_step {nets: ["B","GND"], layers: ["F.Cu"]}.',
  );
});

test("an open connection may run through a plane on the back before any net makes room, through an inner one never", async () => {
  const settings = drawnAt(0.2);
  const board = withA(settings);
  const { spec, rules } = stepSpec(namedStep(["B"], ["F.Cu", "B.Cu"], null), emptyLayout(), settings, board);
  const drawn = { failed: [], routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
  const open = failed.map((each) => ({ ...each, closedBy: ["A"] }));
  const tried = async (...planes: string[]) => {
    const tries: unknown[] = [];
    const tools: RoomTools = {
      async route(_, { through, moved }) {
        // Notes the plane layers opened for the step, the nets that may use them and the nets
        // moved, to show which of the two remedies is tried first.
        tries.push([through?.layers, through?.nets, moved]);
        // Succeeds with any moved net. With an empty list it succeeds only when the back is a
        // plane, so the case of the front goes on to a third try.
        return { ...drawn, failed: moved?.length || (moved && planes.includes("B.Cu")) ? [] : open };
      },
      ...{ freed: freedUnder(rules), redraw, drops: [], without: async () => pads, specOf: () => spec },
    };
    // The layers given are priced as planes, each at 3.
    const dear = new Map(planes.map((layer) => [layer, 3]));
    await routeWithRoom(board, { ...spec, dear }, settings, emptyLayout(), tools, new AbortController().signal);
    return tries;
  };
  const first = [undefined, undefined, undefined];
  // Two planes are priced, but only the back is opened, and as that solves it A is not asked to
  // move.
  expect(await tried("In1.Cu", "B.Cu")).toEqual([first, [["B.Cu"], ["B"], []]]);
  // An inner plane is no offer at all: the try with A comes right after the first.
  expect(await tried("In1.Cu")).toEqual([first, [undefined, undefined, ["A"]]]);
  // Nets that make room keep off all planes.
  expect(await tried("F.Cu")).toEqual([first, [["F.Cu"], ["B"], []], [["F.Cu"], ["B"], ["A"]]]);
});

test("a net makes room on its own layers, which a step on fewer keeps to, and for a pair once that is drawn", async () => {
  const settings = drawnAt(0.2);
  // A's pads go through the board, so its line can change to the back without vias. They stand 0.5
  // from the outline, above and below.
  const ends = ["10 -2.5", "10 2.5"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0", 1, THROUGH]));
  // B and N are 0.6 apart on both sides, small enough to be drawn as a pair.
  const pins = ["0 0", "20 0"].map((at, i) => part(`J${i + 1}`, at, ["B", "0 0", 0.3], ["N", "0 0.6", 0.3]));
  const bare = boardOf('(gr_rect (start -1 -3) (end 21 3) (layer "Edge.Cuts"))', ...ends, ...pins);
  // A's line of 5 mm closes the front between the two connectors on a board only 6 mm high.
  const wall = { layer: "F.Cu", points: [[10, -2.5], [10, 2.5]] as [number, number][] }; // biome-ignore format: a line's ends
  const { board } = copperOps(bare, [{ op: "track", net: "A", path: [wall], routed: true }], settings);
  // A may use both sides by its own step, while the step under test is limited to the front. Both
  // limits have to hold in one result.
  const layout = { ...emptyLayout(), steps: [namedStep(["A"], ["F.Cu", "B.Cu"], null)] };
  // Built on the board without A's wall, as the rules here are used for tries in which it is gone.
  const specOn = (nets: string[], layers: readonly string[] = ["F.Cu"]) =>
    stepSpec(namedStep(nets, layers, null), layout, settings, bare);
  const layersOf = async (nets: string[], more: Partial<RouteStepSpec> = {}) => {
    const { spec, rules } = specOn(nets);
    const calls: string[] = [];
    const route = async (start: BoardFile, spec: RouteStepSpec) => {
      // The nets of each real routing run are recorded in order, including those that come through
      // redraw.
      calls.push(spec.nets.join());
      const made = routeStep(start, spec, rules);
      return { ...made, rejoined: [], board: start, drawn: made.routed };
    };
    const tools: RoomTools = {
      ...{ route, freed: freedUnder(rules), drops: [], without: async () => bare },
      // Lays what the step has drawn on the board given as the last argument, then routes the
      // named nets on that. The board must be passed, since without it there is nothing to lay the
      // copper on.
      async redraw(made, nets, spec, on) {
        const drawn = made.routed.map(({ net, path }): CopperOp => ({ op: "track", net, path, any: true }));
        const more = await route(copperOps(on!, drawn, settings).board, { ...spec, nets });
        // Keeps the earlier ways in the result; the new run knows them as copper on the board, not
        // as connections it routed.
        return { ...more, routed: [...made.routed, ...more.routed] };
      },
      specOf: (nets, layers) => specOn(nets, layers).spec,
    };
    const { signal } = new AbortController();
    const { result } = await routeWithRoom(board, { ...spec, ...more }, settings, layout, tools, signal);
    // Turns each leg into its net and layer, or the word via. As the list below has no via, A
    // reached the back through its pads.
    const on = result.routed.map(({ net, path }) => path.map((leg) => `${net} ${"via" in leg ? "via" : leg.layer}`));
    return [calls, unique(on.flat()).sort()];
  };
  // A goes to the back although the step may not, and B stays on the front although A's layers
  // would allow more. Both are routed in one run.
  expect(await layersOf(["B"])).toEqual([["B", "B,A"], ["A B.Cu", "B F.Cu"]]); // biome-ignore format: a line for each
  const pairs = [{ nets: ["B", "N"] as const, width: 0.2, gap: 0.2 }];
  // With a pair the second run is still for the pair alone, and A follows in a third, once the
  // pair's copper lies on the board.
  expect(await layersOf(["B", "N"], { pairs })).toEqual([["B,N", "B,N", "A"], ["A B.Cu", "B F.Cu", "N F.Cu"]]); // biome-ignore format: a line for each
});

test("the net that alone takes the room makes it first, before all that lie near, and all that is tried fits into the step's time", async () => {
  const settings = drawnAt(0.2);
  const ends = ["0 0", "20 0"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  // B goes from y -3 to y 3 at x 5 and must cross A at y 0.
  const parts = [...ends, part("J1", "5 -3", ["B", "0 0"], ["B", "0 6"]), part("U3", "9 5", ["C", "0 0"])];
  const bare = boardOf('(gr_rect (start -0.9 -10) (end 20.9 10) (layer "Edge.Cuts"))', ...parts);
  // C lies at y 5 from x 9 to 15, beside the way of B and not across it.
  const beside = { layer: "F.Cu", points: [[9, 5], [15, 5]] as [number, number][] }; // biome-ignore format: a line's ends
  const routed = { op: "track", routed: true } as const;
  const tracks = [
    { ...routed, net: "A", path: [across("F.Cu")] },
    { ...routed, net: "C", path: [beside] },
  ];
  const { board } = copperOps(bare, tracks, settings);
  const stepOf = (nets: string[]) => stepSpec(namedStep(nets, ["F.Cu"], null), emptyLayout(), settings, board);
  const { spec, rules } = stepOf(["B"]);
  // C is named first on purpose: the order of the blame must not decide who is tried first.
  const open = failed.map((each) => ({ ...each, closedBy: ["C", "A"] }));
  const drawn = { failed: open, routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
  const tries: unknown[] = [];
  const until = Date.now() + 60_000;
  const tools: RoomTools = {
    async route(_, { moved, until: end }) {
      tries.push([moved, until - end!]);
      return drawn;
    },
    ...{ freed: freedUnder(rules), redraw, drops: [], without: async () => bare, specOf: (nets) => stepOf(nets).spec },
  };
  const { signal } = new AbortController();
  await routeWithRoom(board, { ...spec, until }, settings, emptyLayout(), tools, signal);
  // The rest is for what the answer advises.
  expect(tries).toEqual([[undefined, 0], [["A"], 15_000], [["C", "A"], 15_000]]); // biome-ignore format: a line for each

  const advised = async (until: number) => {
    // Collects the deadline of each advised try, to see that it is passed on and that none starts
    // when time is up.
    const ends: number[] = [];
    const route = async (_: string[], { until }: typeof spec) => {
      ends.push(until!);
      return { failed: [] };
    };
    const room = await roomFor({ result: drawn, tried: new Set() }, settings, tools, route, signal, { until });
    return [room, ends];
  };
  const soon = Date.now() + 10_000;
  // With 10 seconds left, the try for A gets the caller's own deadline and finds a way for B, so
  // nothing is left.
  expect(await advised(soon)).toEqual([{ freed: [{ by: "A", nets: ["B"] }], left: [] }, [soon]]);
  // A deadline already past starts no try. What would be left is then null, meaning unknown, and
  // not an empty list, which would mean that nothing is.
  expect(await advised(Date.now() - 1)).toEqual([{ freed: [], left: null }, []]);
  // One track of a pair by itself would be promised a way that the pair doesn't have.
  const pairs = [{ nets: ["B", "N"] as const, width: 0.2, gap: 0.2 }];
  const paired = { ...tools, specOf: (nets: string[]) => ({ ...stepOf(nets).spec, pairs }) };
  // Only B is listed as open, but as it is half of a pair, the room is stated for both nets.
  expect(await takingRoom(drawn, ["A"], settings, paired, signal, {})).toEqual([{ by: "A", nets: ["B", "N"] }]);
});

test("a net of the step's own that cuts a plane over a long way is told, but not where none may be poured", () => {
  // A straight piece from the origin, of which only layer and length matter here.
  const leg = (layer: string, length: number) => ({ layer, points: [[0, 0], [length, 0]] as [number, number][] }); // biome-ignore format: a line's ends
  const routed = [
    { net: "A", path: [leg("B.Cu", 9), leg("F.Cu", 50)] },
    { net: "A", path: [leg("B.Cu", 9)] },
    { net: "B", path: [leg("B.Cu", 9)] },
  ];
  // The back is the plane. A's 50 mm on the front don't count, its two pieces of 9 on the back add
  // up to 18, and B's single 9 is too little to be told.
  const [nets, dear] = [["A", "B"], new Map([["B.Cu", 3]])];
  expect(cutNote(pads, routed, { nets, layers: ["F.Cu", "B.Cu"], dear })).toMatch(/ found: A 18 mm on B\.Cu\.$/);
  // If the step has the back alone, the tracks had no other layer to take, so there is nothing to
  // tell.
  expect(cutNote(pads, routed, { nets, layers: ["B.Cu"], dear })).toBeNull();
  const noteBeside = (layer: string, pour: string) => {
    // An area on one layer that may or may not forbid poured copper. The note is dropped only if
    // it forbids it, and on the plane's own layer.
    const area = `(zone (net "") (layer "${layer}") (keepout (copperpour ${pour})) (polygon ${corners(-1, -1, 4, 1)}))`;
    return cutNote(boardOf(area), routed, { nets, layers: ["F.Cu", "B.Cu"], dear });
  };
  expect(noteBeside("B.Cu", "not_allowed")).toBeNull();
  expect([noteBeside("F.Cu", "not_allowed"), noteBeside("B.Cu", "allowed")]).not.toContain(null);
});

test("an agent is told how tracks that close a way in are drawn again with it", () => {
  const settings = drawnAt(0.2);
  // The open connection also knows a part without which there would be a way. While tracks close
  // it, that hint is left out of the short text.
  const barred = failed.map((each) => ({ ...each, without: ["C1"] }));
  expect([undrawnText(barred[0]!), undrawnText({ ...barred[0]!, closedBy: [] })]).toEqual([
    "B J1.1 → J2.1: no path",
    "B J1.1 → J2.1: no path; there is one without C1: place that elsewhere",
  ]);
  const told = (
    tried: string[],
    kind: ClassKind | null = null,
    cuts: string[] = [],
    isCutShort = false,
    nets = ["B", "C"],
    board = withA(settings),
  ) => {
    // Only the kind, the tried nets, the cuts and the board vary from call to call; the open
    // connection of B remains the same.
    const result = { failed: barred, routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
    const best = { result, moved: [], tried: new Set(tried), cuts, isCutShort };
    return closedNote(board, { nets, layers: ["F.Cu"] }, best, drawnAt(0.2, kind));
  };
  expect(told([])).toMatch(
    'remove_copper {net: "A"}, route_step {nets: ["B","A"], layers: ["F.Cu"]}. If that leaves some, move C1, or',
  );
  // This opening belongs to a search that ran out of time, and the pair below differs in nothing
  // else.
  const late = /^Tracks that stood before leave B no way, and the step’s time was over before .* route_step/;
  expect([told([]), told([], null, [], true)]).toEqual([expect.not.stringMatching(late), expect.stringMatching(late)]);
  // Without A's tracks out of the way the same places are taken as before.
  expect(told(["A"], null, ["GND"])).toMatch(
    'in one call: remove_copper {net: "A"}, route_step {nets: ["B","GND","A"], layers: ["F.Cu"]}. If that',
  );
  // A supply that made room may have found no way back.
  expect(told(["C"], "power", ["GND"])).toMatch('in one call: route_step {nets: ["B","GND","C"], layers: ["F.Cu"]}.');
  // Sixteen nets cut apart are too many to add to one call, so the advice falls back to moving C1.
  const many = Array.from({ length: 16 }, (_, i) => `GND${i}`);
  // Fewer nets can be named while the step has two. With B alone the advice turns to the part or
  // the pin instead.
  expect(told(["A"], null, [], true)).toMatch("time was over while others’ places were tried: name fewer nets");
  expect(told(["A"], null, [], true, ["B"])).toMatch("were tried: move C1, or take another pin.");
  // Four cases in which no call to draw A again is offered: it was tried in vain, it is of a kind
  // that stays, the same with the time over, and too many nets would be cut.
  for (const left of [told(["A"]), told([], "rf"), told([], "rf", [], true), told(["A"], null, many)])
    expect(left).toMatch(/^Other tracks leave B no way. Untried, but may help: move/);
  // The board's text is changed and parsed again, as the helper draws its tracks unlocked. Locked
  // tracks are not advised to be removed.
  const { file, text } = withA(settings);
  const locked = new BoardFile(file, text.replaceAll("(segment", "(segment (locked yes)"));
  expect(told([], null, [], false, ["B"], locked)).toMatch(/^Other tracks leave B no way. Untried, but may help: move/);
  // Renaming the part is enough: the reference's first letter decides here, not the net or its
  // kind.
  const clocked = new BoardFile(file, text.replaceAll('"U2"', '"Y2"'));
  expect(told([], null, [], false, ["B"], clocked), "a crystal's line stays").toMatch(/^Other tracks leave B no way/);
  // Nobody has tried what the step's own tracks would leave room for elsewhere.
  expect(told([], "rf", ["GND"])).toMatch(/^Other tracks leave B no way. Untried, but may help: move/);
});

test("of a supply that closes a way in an agent is told to remove no more than lies in it, from pad to pad", () => {
  // Four pads in a row with a piece of 10 mm between neighbours, so what lies between two pads is
  // exactly one track.
  const parts = [0, 10, 20, 30].map((x, i) => part(`U${i + 1}`, `${x} 0`, ["A", "0 0"]));
  const all = boardOf(...parts, track("A", "0 0", "10 0"), track("A", "10 0", "20 0"), track("A", "20 0", "30 0"));
  // Both pads now have the number 1, so the ends at x 0 and x 10 would both be called U1.1.
  const twins = part("U1", "0 0", ["A", "0 0"], ["A", "10 0"]).replace('pad "2"', 'pad "1"');
  const told = (inWay: string[], kind: ClassKind, board = all) => {
    const result = {
      failed: [{ ...failed[0]!, inWay }],
      routed: [],
      rejoined: [],
      ripped: 0,
      states: 0,
      board,
      drawn: [],
    };
    const best = { result, moved: [], tried: new Set<string>(), cuts: [], isCutShort: false };
    return closedNote(board, { nets: ["B"], layers: ["F.Cu"] }, best, drawnAt(0.2, kind));
  };
  // The removal either names the two pads it goes between or, with nothing added, takes the whole
  // net.
  const call = (what: string) => `in one call: remove_copper {net: "A"${what}}, route_step {nets: ["B","A"], layers`;
  // The middle piece lies in the way, and it joins U2 and U3. The supply's other two pieces stay.
  expect(told(["10 0>20 0"], "power")).toMatch(call(', between: ["U2.1", "U3.1"]'));
  // A signal is removed whole even though just one piece is in the way.
  expect(told(["10 0>20 0"], "signal")).toMatch(call(""));
  // No two names tell apart what joins a part's pads of one number.
  for (const left of [told([], "power"), told(["0 0>10 0"], "power", boardOf(twins, track("A", "0 0", "10 0")))])
    expect(left).toMatch(/^Other tracks leave B no way. Untried, but may help: move J1\.$/);
});

test("of a supply that makes room only as a whole, and takes a longer way then, an agent is told to draw all of it anew", async () => {
  const parts = [0, 10, 20].map((x, i) => part(`U${i + 1}`, `${x} 0`, ["A", "0 0"]));
  const boardWith = (...tracks: string[]) => boardOf(...parts, ...tracks);
  // 20 mm of A in two pieces, made without the mark that the router drew them, hence the remark
  // about drawing by hand below.
  const board = boardWith(track("A", "0 0", "10 0"), track("A", "10 0", "20 0"));
  const drawn = { routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
  const shut = {
    ...failed[0]!,
    inWay: ["10 0>20 0"],
    shut: [{ pin: "J1.1", by: ["A"], width: 0.2, layers: ["F.Cu"] }],
  };
  const way = { net: "B", from: "J1.1", to: "J2.1", path: [], length: 1, vias: 0 };
  // 30 mm up and then aslant over 20 by 30, about 36, which gives the 66 of the expected text.
  const round = boardWith(track("A", "0 0", "0 30"), track("A", "0 30", "20 0"));
  const all = { ...drawn, board: round, routed: [way], failed: [] };
  const best = { result: { ...drawn, failed: [shut] }, moved: [], tried: new Set(["A"]), cuts: [], isCutShort: false };
  // An earlier try that did find ways for all, but made A take the long way round, so it was not
  // accepted as the result.
  const inVain = [{ result: all, moved: ["A"], gone: copperItems(board) }];
  const settings = drawnAt(0.2, "power");
  // Fails if the removal is limited to what lies between two pads, and succeeds if the whole net
  // goes. The advice must then be the wider call.
  const route: RouteAfter = async ([op]) => (op && "between" in op ? best.result : all);
  const swap = await swapFor({ ...best, inVain }, settings, route, new AbortController().signal, {});
  expect(closedNote(board, { nets: ["B"], layers: ["F.Cu"] }, best, settings, undefined, { swap })).toBe(
    'The router has found ways for all of these where they are drawn together, in one call: remove_copper {net: "A"}, route_step {nets: ["B","A"], layers: ["F.Cu"]}. A then takes 66 mm of track instead of 20. Some of A was drawn by hand, and would be drawn anew.',
  );
  const lacking = vi.fn<RouteAfter>(async () => best.result);
  // Both pieces now lie in the way, so removing between the pads is the same as removing the net.
  const whole = { ...best.result, failed: [{ ...shut, inWay: ["0 0>10 0", "10 0>20 0"] }] };
  await swapFor({ result: whole, inVain }, settings, lacking, new AbortController().signal, {});
  // The second try would repeat the first, so it is not made.
  expect(lacking, "once where the ways between its pads are all of it").toHaveBeenCalledTimes(1);
});

test("of a ground pad, which has no other pin, an agent is told what makes room for it, and what then lacks a way", async () => {
  const settings = drawnAt(0.2);
  const board = withA(settings);
  const drawn = { routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
  // The far end is the plane and not a pin, so the advice can be about C1 alone. The object is
  // changed further down and read again by each call.
  const ground = { ...failed[0]!, net: "GND", from: "C1.2", to: "the GND plane" };
  const via = { net: "GND", from: "C1.2", to: "", path: [], length: 1, vias: 1 };
  const step = { nets: ["GND"], layers: ["F.Cu", "B.Cu"] };
  const told = async (...lost: string[]) => {
    // The ground pad gets its via in each of these results; the names given are the nets that lose
    // their way in exchange.
    const lacking = (nets: string[]) => ({
      ...drawn,
      routed: [via],
      failed: nets.map((net) => ({ ...failed[0]!, net })),
    });
    // A try ends with the first that has no way.
    const inVain = [{ result: lacking(lost.slice(0, 1)), moved: ["A"], gone: [] }];
    const best = {
      result: { ...drawn, failed: [ground] },
      moved: [],
      tried: new Set(["A"]),
      cuts: [],
      isCutShort: false,
    };
    const { signal } = new AbortController();
    // The call tried for the advice answers with all the lost nets, while the earlier vain try
    // listed no more than the first.
    const swap = await swapFor({ ...best, inVain }, settings, async () => lacking(lost), signal, {});
    return closedNote(board, step, best, settings, undefined, { swap });
  };
  // Only the net that made room lacks a way, so the exchange is worth telling, with the limits
  // stated.
  expect(await told("A")).toBe(
    'There is a way from C1.2 where A makes room, but then A J1.1 → J2.1 has none, unless others make room in turn, and may take another pin. Where it can, in one call: remove_copper {net: "A"}, route_step {nets: ["GND","A"], layers: ["F.Cu","B.Cu"]}. Or move C1.',
  );
  expect(await told()).toBe(
    'The router has found ways for all of these where they are drawn together, in one call: remove_copper {net: "A"}, route_step {nets: ["GND","A"], layers: ["F.Cu","B.Cu"]}.',
  );
  // If a net other than A is left without a way, whether beside A or by itself, the exchange isn't
  // offered and plain advice remains.
  for (const lost of [["A", "C"], ["AGND"]])
    expect(await told(...lost)).toBe("Other tracks leave GND no way. Untried, but may help: move C1.");
  // The start is now a spot on a track, so there is no part whose name could be given to move.
  ground.from = "the track at 1.5, 2.5";
  expect(await told("AGND")).toBe("Other tracks leave GND no way. Untried, but may help: move what is in their way.");
});

test("an agent is told to take another pin only where another would do", () => {
  // Adds the pin's function at the end of the pad's text, since the pattern matches the end of the
  // string.
  const fn = (name: string) => THROUGH.replace(/$/, ` (pinfunction "${name}")`);
  const board = boardOf(
    part("U1", "0 0", ["B", "0 0", 1, fn("GPIO4/ADC1")], ["B", "0 2", 1, fn("XTAL_P")], ["B", "0 4"]),
    part("J1", "9 0", ["B", "0 0", 1, fn("Pin_1")], ["B", "0 2", 1, fn("D+")]),
    part("R1", "5 0", ["B", "0 0"]),
  );
  const told = (from: string, to: string, kind: ClassKind | null = null, net = "B") => {
    const result = {
      failed: [{ ...failed[0]!, net, from, to }],
      routed: [],
      rejoined: [],
      ripped: 0,
      states: 0,
      drawn: [],
    };
    const best = { result: { ...result, board }, moved: [], tried: new Set<string>(), cuts: [], isCutShort: false };
    const note = closedNote(board, { nets: ["B"], layers: ["F.Cu"] }, best, drawnAt(0.2, kind));
    // A note is expected in each case, so a null one makes the test throw instead of counting as a
    // no.
    return note!.includes("take another pin");
  };
  // A GPIO pin can be exchanged, and so can a numbered pin of a connector. A crystal pin and one
  // without a function can't.
  expect([told("U1.1", "R1.1"), told("U1.2", "J1.1"), told("U1.2", "U1.3")]).toEqual([true, true, false]);
  // A data pin of the connector is fixed as well, and for a supply no other pin is suggested, even
  // where both ends would allow one.
  expect([told("U1.2", "J1.2"), told("R1.1", "J1.2"), told("U1.1", "J1.1", "power")]).toEqual([false, false, false]);
  // The net's name can rule it out on a pin that is otherwise free: reset, boot and debug clock
  // stay, but a reset line for the radio may move.
  const named = ["/RF_RST", "/SWCLK", "/NRST", "/CPU/BOOT0"].map((net) => told("U1.1", "R1.1", null, net));
  expect(named).toEqual([true, false, false, false]);
});

test("an agent is told to move or change only the end that is shut in, and by what", () => {
  const gpio = THROUGH.replace(/$/, ' (pinfunction "GPIO4")');
  // Three more pads make U1 a chip of five, which the advice treats as something not to be moved.
  const others = [4, 6, 8].map((y): [string, string] => ["GND", `0 ${y}`]);
  const chip = part("U1", "0 0", ["B", "0 0", 1, gpio], ["B", "0 2"], ...others);
  const board = boardOf(chip, part("R1", "9 0", ["B", "0 0"]));
  // The pin that is shut in may be either end of the connection, or be left out, and pinned parts
  // are those that must stay.
  const told = (from: string, shut?: string, room?: Parameters<typeof closedNote>[4], pinned = new Set<string>()) => {
    const link = {
      ...failed[0]!,
      from,
      to: "R1.1",
      ...(shut && { shut: [{ pin: shut, by: ["A", "C"], width: 0.2, layers: ["F.Cu", "B.Cu"], via: 0.6 }] }),
    };
    const result = { failed: [link], routed: [], rejoined: [], ripped: 0, states: 0, drawn: [], board };
    const best = { result, moved: [], tried: new Set<string>(), cuts: [], isCutShort: false };
    return closedNote(board, { nets: ["B"], layers: ["F.Cu"] }, best, drawnAt(0.2), room, { pinned });
  };
  const [no, size] = [
    "Other tracks leave B no way. Untried, but may help:",
    "for a track of 0.2 mm on F.Cu, B.Cu with vias of 0.6 mm",
  ];
  // Each shut end gets its own remedy: another pin for the GPIO, clearing the way for the chip's
  // plain pin, moving the part for the resistor.
  expect(["U1.1", "U1.2", "R1.1"].map((pin) => told(pin === "U1.2" ? pin : "U1.1", pin))).toEqual([
    `U1.1 is shut in by tracks of A, C ${size}. ${no} take another pin.`,
    `U1.2 is shut in by tracks of A, C ${size}. ${no} move what is in their way.`,
    `R1.1 is shut in by tracks of A, C ${size}. ${no} move R1.`,
  ]);
  expect(told("U1.2")).toBe(`${no} move R1.`);
  // With R1 pinned, neither end can be moved, so only what stands in the way is left to name.
  expect(told("U1.2", undefined, undefined, new Set(["R1"]))).toBe(`${no} move what is in their way.`);
  // Room was found by moving A, and that text takes the place of the one about the end being shut
  // in.
  const room = { freed: [{ by: "A", nets: ["B"] }], left: [] };
  expect(told("U1.1", "U1.1", room), "which the call opens").toMatch(/^A’s tracks take the room of B\. The router has/);
});

test("an agent is told which net takes the room, and that a pull-up for each side of a chip would spare it the way round", () => {
  // Two columns at x 0 and x 8, each with A between two pads of C. A's pads are thus pins 2 and 5,
  // on opposite sides of the chip.
  const chip = part(
    "U1",
    "0 0",
    ...[0, 8].flatMap((x) => ["C", "A", "C"].map((net, i): [string, string] => [net, `${x} ${2 * i}`])),
  );
  // The part that joins A to VCC makes A a pulled-up line, so a second resistor could replace the
  // track between the two sides.
  const pullUp = part("R1", "0 9", ["A", "0 0"], ["VCC", "0 2"]);
  const items = [chip, pullUp, part("J1", "9 9", ["B", "0 0"]), track("A", "0 2", "8 2")];
  const told = (left: typeof failed | null, ...more: string[]) => {
    const board = boardOf(...items, ...more);
    const result = { failed, routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
    const best = { result, moved: [], tried: new Set<string>(), cuts: [], isCutShort: false };
    const room = { freed: [{ by: "A", nets: ["B"] }], left };
    return closedNote(board, { nets: ["B"], layers: ["F.Cu"] }, best, drawnAt(0.2, "rf"), room);
  };
  const remedies = "give U1.2 and U1.5, which A joins round U1, a resistor each, or take another pin.";
  const call = 'remove_copper {net: "A"}, route_step {nets: ["B","A"], layers: ["F.Cu"]}.';
  const byHand = "Some of A was drawn by hand, and would be drawn anew.";
  // It joins again what the ways cut apart, and what lies on other layers stays whole.
  const poured = ["F.Cu", "B.Cu"].map((layer) => filled(`${layer} GND`, layer, layer, -5, -5, 9, 9));
  expect(told([], ...poured)).toContain(
    'route_step {nets: ["B","A","F.Cu GND"], layers: ["F.Cu"]}. Whether the new tracks cut off pads of F.Cu GND that',
  );
  // Null means that no try has told what is left, so no call is promised. An empty list promises
  // all of them, and a list with B names it as the exception and adds the remedies for it.
  expect([null, [], failed].map((left) => told(left))).toEqual([
    `A’s tracks take the room of B. Other tracks leave B no way. Untried, but may help: ${remedies}`,
    `A’s tracks take the room of B. The router has found ways for all of these where they are drawn together, in one call: ${call} ${byHand}`,
    `A’s tracks take the room of B. The router has found ways for all of these but B J1.1 → J2.1 where they are drawn together, in one call: ${call} ${byHand} If that leaves some, ${remedies}`,
  ]);
});

test("an agent is told which of a net’s connections an advised call may leave open, and to move only what stands at those", () => {
  const [to, chip] = ["the B plane", part("U1", "0 0", ["B", "0 0"])];
  const board = boardOf(chip, ...["C1", "C2"].map((ref, i) => part(ref, `${9 * i} 9`, ["B", "0 0"])), track("A", "0 2", "8 2")); // biome-ignore format: the parts in a line
  const links = ["C1.1", "C2.1"].map((from) => ({ ...failed[0]!, from, to }));
  const result = { failed: links, routed: [], rejoined: [], ripped: 0, states: 0, board, drawn: [] };
  const best = { result, moved: [], tried: new Set<string>(), cuts: [], isCutShort: false };
  // The advised call has drawn A again and left the second connection open. C1 is then served and
  // must not be named among the parts to move.
  const anew = { nets: ["A"], left: links.slice(1) };
  const note = closedNote(board, { nets: ["B"], layers: ["F.Cu"] }, best, drawnAt(0.2), undefined, { anew });
  expect(note).toMatch(
    /^The router has found ways for all of these but B C2\.1 → the B plane where .* If that leaves some, move C2\.$/,
  );
});
