/*
 * Takes boards through routing from the plan to the drawn copper: it orders a layout's nets into
 * steps, searches a step's ways, draws them and checks what is told of them. Most tests build a
 * small board from text, derive `spec` and `rules` with `stepSpec`, pass both to `routeStep` and
 * judge the ways by their ends, length or vias. The `geometry` function says what a net is for, so
 * tests override it for the nets that matter. Where something is added once, such as a via, the
 * result is drawn and the question asked again.
 */
import { connectOffLoop, proposePlan, routeOffLoop, stepParts, stepProgress } from "@gavrovesk/hub/design/connectpool";
import { copperOps } from "@gavrovesk/hub/design/copper";
import { freeRound } from "@gavrovesk/hub/design/pcbedit/roundgrounds";
import type { CopperOp } from "@gavrovesk/hub/design/pcbops";
import { trialOf, tryRouting } from "@gavrovesk/hub/hub/edits/searches";
import { backVias, bypassVias, cutOffNote, cutOffPads, farBackOn, isCapacitor } from "@gavrovesk/hub/layout/bypassvias";
import { isServed } from "@gavrovesk/hub/layout/handrouted";
import { heatNote, heatVias, onUnwired } from "@gavrovesk/hub/layout/heatvias";
import { matchVias } from "@gavrovesk/hub/layout/matchvias";
import { type ClassRow, emptyLayout, type LayoutRecord } from "@gavrovesk/hub/layout/model";
import { drivenReturns, padCurrents } from "@gavrovesk/hub/layout/padvias";
import { partedGrounds, partedNote } from "@gavrovesk/hub/layout/partedgrounds";
import { hotGrounds, returnPaths } from "@gavrovesk/hub/layout/returns";
import { returnVias } from "@gavrovesk/hub/layout/returnvias";
import {
  acrossCrystalsNote,
  aloneNote,
  alongAntennasNote,
  belowLinesNote,
  groundLostNote,
  hangingNote,
  namedStep,
  roundaboutNote,
  routedOps,
  routeNotes,
  signalLayers,
  stepSpec,
  throughGapsNote,
  throughPadsNote,
  underModulesNote,
  underNodesNote,
  untriedNote,
} from "@gavrovesk/hub/layout/routestep";
import { BoardFile } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { copperItems } from "@gavrovesk/kicad/route";
import { lengthWithin, type RoutedConnection, routeStep, shortWays } from "@gavrovesk/kicad/steproute";
import { boxCorners } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import { lineLength, type Point } from "@gavrovesk/protocol/point";
import { describe, expect, it, vi } from "vitest";
import { boardOf, corners, filled, part, STACKUP, THROUGH, track, via } from "../../../kicad/test/copper.js";

/**
 * The board reaches from (-5, -10) to (45, 30), and the tests rely on that: a line drawn to y = 40
 * and -40 runs past both edges and leaves no way round its ends, while a line of a few millimetres
 * does.
 */
const edge = '(gr_rect (start -5 -10) (end 45 30) (layer "Edge.Cuts"))';
const rules = { clearance: () => 0.2, edge: 0.3 };

describe("Searches in threads", () => {
  const board = boardOf(edge, part("U1", "0 0", ["A", "0 0"]), part("U2", "10 0", ["A", "0 0"]));
  const connect = { net: "A", from: "U1.1", to: "U2.1", layer: "F.Cu", width: 0.2, corridor: 1 };
  // Two pads on one net make a step of exactly one connection, on which the counts and the
  // progress below rest.
  const step = stepSpec(namedStep(["A"], ["F.Cu"], null), emptyLayout(), settings(), board);

  it("answer what they find", async () => {
    expect(await connectOffLoop(board, connect, rules)).toMatchObject({ ok: true, points: expect.any(Array) });
    const told: string[] = [];
    // Progress is told once before the first connection and once more after it, so this step gives
    // two messages.
    const tell = (made: number, of: number) => told.push(`${made} of ${of}`);
    const { routed, failed } = await routeOffLoop(board, step.spec, step.rules, undefined, tell);
    expect([routed.length, failed.length, ...told]).toEqual([1, 0, "0 of 1", "1 of 1"]);
  });

  it("fail with a sentence", async () => {
    await expect(connectOffLoop(board, { ...connect, to: "U9.1" }, rules)).rejects.toThrow(
      "No pad U9.1 on amp.kicad_pcb; name a pad as REF.PIN (U9.3).",
    );
    // The timers are faked before the searches start, so that their time limits are set on the
    // fake clock, and nothing but the two timeout functions is faked. An hour passes in one go,
    // which is beyond the router's 15 minutes, so both give up before a thread can answer.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const late = [connectOffLoop(board, connect, rules), routeOffLoop(board, step.spec, step.rules)];
    vi.advanceTimersByTime(3_600_000);
    vi.useRealTimers();
    expect(await Promise.allSettled(late)).toMatchObject([
      { reason: { message: "connect A: the search did not answer in time." } },
      { reason: { message: "route_step: the router did not answer in 15 minutes." } },
    ]);
  });

  it("stop when they are told to, before they start and while they run", async () => {
    const stop = new AbortController();
    // Started before `abort`, so the signal comes while the search is under way. The connection
    // below gets a signal that was aborted already; no event fires for that any more, so its state
    // has to be looked at before the start.
    const running = routeOffLoop(board, step.spec, step.rules, stop.signal);
    stop.abort();
    await expect(running).rejects.toThrow("the run was stopped.");
    await expect(connectOffLoop(board, connect, rules, stop.signal)).rejects.toThrow("the run was stopped.");
  });
});

/**
 * Has to stay a function declaration: the first `describe` runs its body while the module loads
 * and calls this from above, where a `const` would not be set yet. A net whose name starts with
 * USB gets pair values, other nets get null there.
 */
function settings() {
  const via = { size: 0.6, drill: 0.3 };
  const geometry = { kind: null, row: null, width: 0.25, clearance: 0.2, via, controlled: false };
  return {
    geometry: (net: string | null) => ({
      ...geometry,
      pair: net?.startsWith("USB") ? { width: 0.2, gap: 0.15 } : null,
    }),
    edge: 0.3,
    hole: 0.25,
    holeToHole: 0.25,
    minWidth: 0.1,
  };
}

/**
 * Fills in a class row so that a test names no more than it is about. `more` is spread last and
 * wins over the defaults; without it the row has no current, width, via or pairs of its own.
 */
const row = (id: string, kind: ClassRow["kind"], nets: string[], more: Partial<ClassRow> = {}): ClassRow => ({
  ...{ id, kind, nets, kicad: id, pairs: [], current: null, voltage: null, target: null, rate: null, width: null },
  ...{ clearance: null, via: null, pair: null, layers: null, viaBudget: null, origin: "agent", reason: "" },
  ...{ status: "accepted", rev: 0, at: 0, by: { kind: "person" } },
  ...more,
});

/**
 * Derived from the layout record, so that the short form which `planned` takes can't drift from
 * the roles that a layer may have.
 */
type Role = NonNullable<LayoutRecord["layers"]>["roles"][number];
/**
 * Makes a layout from class rows and, in short form, the roles of the layers: layer, role and, for
 * a plane, its net. The count stays 4 even where a test names two layers, and no direction is set.
 */
const planned = (classes: ClassRow[], roles: [Role["layer"], Role["role"], string?][] = []): LayoutRecord => ({
  ...emptyLayout(),
  classes,
  layers: {
    ...{ count: 4, template: null, vias: [], reason: "", status: "accepted", rev: 0, at: 0, by: { kind: "person" } },
    roles: roles.map(([layer, role, net = null]) => ({ layer, role, net, direction: null })),
  },
});

describe("The routing plan", () => {
  const layout = planned(
    [
      row("gnd", "ground", ["GND"]),
      row("usb", "diff", ["USB+", "USB-"], {
        pairs: [["USB+", "USB-"]],
        target: { mode: "diff", ohms: 90, tolerance: 0.1 },
      }),
      row("rail", "power", ["VCC"]),
      row("io", "signal", ["S1", "S2", "ALONE"]),
    ],
    [
      ["F.Cu", "signal"],
      ["In1.Cu", "ground", "GND"],
      ["In2.Cu", "mixed"],
      ["B.Cu", "signal"],
    ],
  );
  // ALONE has a single pad here and S1 a track with a via that leads nowhere yet. U1 and U2 have
  // one capacitor each, about 4 mm below them, which the decoupling steps and the count of a
  // step's parts rest on.
  const board = boardOf(
    edge,
    part("U1", "0 0", ["GND", "0 0"], ["VCC", "2 0"], ["S1", "4 0"], ["S2", "6 0"], ["USB+", "8 0"], ["USB-", "10 0"]),
    part("U2", "20 0", ["GND", "0 0"], ["VCC", "2 0"], ["S1", "4 0"], ["S2", "6 0"]),
    part("J1", "0 20", ["USB+", "0 0"], ["USB-", "2 0"], ["ALONE", "4 0"]),
    part("C1", "4 4", ["VCC", "0 0"], ["GND", "1.5 0"]),
    part("C2", "24 4", ["VCC", "0 0"], ["GND", "1.5 0"]),
    filled("GND", "In1.Cu", "plane", -5, -10, 45, 30),
    via("S1", "4 2"),
    track("S1", "4 0", "4 2"),
  );

  it("routes what needs the open board first, then planes, power and signals", () => {
    const steps = proposePlan(layout, board);
    // ALONE is in no step, since a net with one pad has nothing to join. In1.Cu occurs in the step
    // for its own plane alone, while In2.Cu, which is mixed, is open to decoupling and signals.
    expect(steps.map(({ title, nets, layers, viaBudget }) => [title, nets.join(), layers.join(), viaBudget])).toEqual([
      ["usb pair USB+/USB-", "USB-,USB+", "F.Cu", 2],
      ["Planes: In1.Cu GND", "GND", "In1.Cu", null],
      ["Power rails", "VCC", "F.Cu,B.Cu", null],
      ["Decoupling U1", "GND,VCC", "F.Cu,In2.Cu,B.Cu", null],
      ["Decoupling U2", "GND,VCC", "F.Cu,In2.Cu,B.Cu", null],
      ["Plane and ground pads", "GND", "F.Cu,In2.Cu,B.Cu", null],
      ["Signals at U1", "S1,S2", "F.Cu,In2.Cu,B.Cu", 2],
    ]);
    expect(steps[0]!.reason).toBe("usb: 90 Ω differential; vias only in symmetric pairs, ESD in line.");
    expect(steps[1]!.reason).toMatch(/^After the RF and high-speed lines/);
    // Which pads there are to join is known from the board alone, so without one the same layout
    // gives no steps.
    expect(proposePlan(layout, null)).toEqual([]);
  });

  it.each([
    ["keeps a pair with an impedance on one layer", "USB_D+ USB_D-", "F F", ["F.Cu"]],
    ["leads it on the back where its parts stand there", "USB_D+ USB_D-", "B B", ["B.Cu"]],
    ["lets it change sides with its parts", "USB_D+ USB_D-", "B F", ["F.Cu", "B.Cu"]],
    ["lets a bus that works at any cross its lines", "CANH CANL", "F F", ["F.Cu", "B.Cu"]],
  ])("%s", (_, nets, sides, layers) => {
    const pair = nets.split(" ") as [string, string];
    // A letter of `sides` puts one part's pads on F.Cu or B.Cu, and the step's layers follow from
    // these pads. USB and CAN have the same front-side parts in the first and last case, so the
    // net names alone make the difference there.
    const parts = sides.split(" ").map((side, i) => {
      const pads = pair.map((net, at): [string, string, number, string] => [
        ...([net, `${at} 0`, 0.5] as const),
        `smd rect (layers "${side}.Cu")`,
      ]);
      return part(`U${i}`, `${9 * i} 0`, ...pads);
    });
    const roles: Parameters<typeof planned>[1] = [
      ["F.Cu", "signal"],
      ["B.Cu", "ground", "GND"],
    ];
    const steps = proposePlan(planned([row("bus", "diff", pair, { pairs: [pair] })], roles), boardOf(edge, ...parts));
    expect(steps.find(({ kind }) => kind === "diff")?.layers).toEqual(layers);
  });

  it("draws a radio's other lines to its balun right after their pair, as it does that", () => {
    const nets = ["RF_P", "RF_N", "RX_TX"];
    const pads = [...nets, "SDA"].map((net, i): [string, string] => [net, `${i} 0`]);
    const file = boardOf(edge, part("U1", "0 0", ...pads), part("FL1", "9 0", ...pads));
    // RX_TX shares the radio's class but is in no pair. It still gets the pair's single layer and
    // the place right behind it, whereas SDA may use both sides.
    const rows = [row("radio", "diff", nets, { pairs: [["RF_P", "RF_N"]] }), row("io", "signal", ["SDA"])];
    const steps = proposePlan(planned(rows, [["F.Cu", "signal"]]), file);
    expect(steps.map((step) => [step.nets.join(), step.layers.join()])).toEqual([
      ["RF_N,RF_P", "F.Cu"],
      ["RX_TX", "F.Cu"],
      ["SDA", "F.Cu,B.Cu"],
    ]);
  });

  it("gives a crystal's nets a step of their own, without vias, and each net of a high voltage one", () => {
    const clocked = boardOf(
      edge,
      part("U1", "0 0", ["XI", "0 0"], ["XO", "2 0"], ["SCK", "4 0"], ["SWCLK", "6 0"]),
      part("Y1", "0 5", ["XI", "0 0"], ["XO", "2 0"]),
      part("P1", "20 0", ["SCK", "0 0"], ["MAINS", "9 0"], ["SWCLK", "6 0"]),
      part("K1", "20 9", ["MAINS", "0 0"]),
    );
    const clocks = [row("clk", "clock", ["XI", "XO", "SCK"]), row("clock_debug", "clock", ["SWCLK"])];
    // XI and XO share a class with SCK. What Y1 touches leaves that class for a step with a via
    // budget of 0, and SCK stays behind among the clocks with 2.
    const steps = proposePlan(planned([...clocks, row("mains", "high-voltage", ["MAINS"])]), clocked);
    expect(steps.map(({ title, nets, viaBudget }) => [title, nets.join(), viaBudget])).toEqual([
      ["Crystal Y1", "XI,XO", 0],
      ["Clocks", "SCK", 2],
      ["High voltage MAINS", "MAINS", null],
      // A debugger's is slow, and on a single layer it would ring the chip.
      ["Signals at U1", "SWCLK", 2],
    ]);
  });

  it("draws a converter's switch node before the wide tracks that would wall it in", () => {
    const pads = ["SW", "OUT", "IN"].map((net, i): [string, string] => [net, `${i} 0`]);
    const file = boardOf(edge, part("U1", "0 0", ...pads), part("L1", "9 0", ...pads));
    // The rows are listed in the reverse of the order that is expected, so the result can't come
    // from the order of the plan.
    const rows = [row("load", "high-current", ["OUT"]), row("node", "switching", ["SW"])];
    const steps = proposePlan(planned([...rows, row("mains", "high-voltage", ["IN"])]), file);
    expect(steps.map(({ title }) => title)).toEqual(["High voltage IN", "Switching U1", "High current OUT"]);
  });

  it("joins a chip's pins to their own capacitors before the rails' vias wall them in", () => {
    const pads: [string, string][] = ["DEC", "VCC", "S1"].map((net, i) => [net, `${i} 0`]);
    const caps = ["DEC", "VCC"].map((net, i) => part(`C${i}`, `${i} 3`, [net, "0 0"]));
    // Two coils in a row lead from VCC over LX to DEC. LX touches no chip, yet it belongs in the
    // first step, since it is part of the way to U1's own pin; VCC serves two chips and stays with
    // the rails.
    const coils = ["DEC LX", "LX VCC"].map((nets, i) => {
      const [a, b] = nets.split(" ") as [string, string];
      return part(`L${i}`, `${i} 6`, [a, "0 0"], [b, "0 1"]);
    });
    const chips = [part("U1", "0 0", ...pads), part("U2", "9 0", ["VCC", "0 0"], ["S1", "1 0"])];
    const file = boardOf(edge, ...chips, ...caps, ...coils);
    const rows = [row("rail", "power", ["VCC"]), row("io", "signal", ["DEC", "LX", "S1"])];
    expect(proposePlan(planned(rows), file).map(({ title, nets }) => `${title}: ${nets.join()}`)).toEqual([
      "Chips’ own capacitors: DEC,LX",
      "Power rails: VCC",
      "Decoupling U1: VCC",
      "Decoupling U2: VCC",
      "Signals at U1: S1",
    ]);
  });

  it("leads lines through their ESD parts before a rail runs between those's pads", () => {
    const lines: [string, string][] = ["IN", "SDA"].map((net, i) => [net, `${i} 0`]);
    // The value is what tells this part as ESD protection, as its library name says nothing. A
    // plain string as pattern replaces the first match alone, so the property goes in once, before
    // the first pad.
    const esd = part("D1", "5 0", ["IN", "0 0"], ["GND", "1 0"]).replace("(pad", '(property "Value" "PESD5V0") (pad');
    const chips = ["U1", "U2"].map((ref, i) => part(ref, `${9 * i + 9} 0`, ...lines, ["VCC", "2 0"]));
    const rows = [row("rail", "power", ["VCC"]), row("io", "signal", ["IN", "SDA"])];
    const steps = proposePlan(planned(rows), boardOf(edge, part("J1", "0 0", ["IN", "0 0"]), esd, ...chips));
    // The decoupling steps of U1 and U2 are left out of the comparison; what counts is that IN
    // comes before the rail and SDA after it.
    expect(steps.flatMap(({ title, kind }) => (kind === "decoupling" ? [] : title))).toEqual([
      "Lines with ESD parts",
      "Power rails",
      "Signals at U1",
    ]);
  });

  it("draws a chain's links in one step", () => {
    // The second pad of an LED shares its net with the first pad of the next one. So N1 to N4
    // touch LEDs alone, N0 and N5 end at U1, and the two groups become two steps.
    const leds = [0, 1, 2, 3, 4].map((i) => part(`D${i}`, `${5 * i} 0`, [`N${i}`, "0 0"], [`N${i + 1}`, "1 0"]));
    const file = boardOf(edge, ...leds, part("U1", "0 9", ["N0", "0 0"], ["KEY", "1 0"], ["N5", "2 0"]));
    const rows = [row("io", "signal", ["N0", "N1", "N2", "N3", "N4", "N5"])];
    expect(proposePlan(planned(rows), file).map(({ title, nets }) => `${title}: ${nets.join()}`)).toEqual([
      "Signals at U1: N0,N5",
      "Signals between small parts: N1,N2,N3,N4",
    ]);
  });

  it("counts what a step still lacks at the parts that it serves", () => {
    const step = { id: "RS-1", nets: ["GND", "VCC"], refs: ["U2"], viaBudget: null };
    // The step names U2, yet the capacitor beside it counts as well, also when VCC is the step's
    // one net. C1 shares both nets but stands at U1 and is left out.
    expect(stepParts(board, layout, step)).toEqual(new Set(["U2", "C2"]));
    expect(stepParts(board, layout, { ...step, nets: ["VCC"] })).toEqual(new Set(["U2", "C2"]));
    const lacking = (refs: string[]) => stepProgress(board, { ...step, refs }, undefined, layout).unconnected;
    // Without named parts the pads of both nets on the whole board count, so that number has to be
    // the larger one.
    expect(lacking(["U2"])).toBeLessThan(lacking([]));
    // U1 and U2 aren't joined on S1, which leaves one connection open. With a budget of 0 the via
    // that stands at (4, 2) is one too many, and its place is told.
    expect(stepProgress(board, { ...step, nets: ["S1"], refs: [], viaBudget: 0 })).toMatchObject({
      ...{ unconnected: 1, vias: 1, overBudget: 1 },
      over: [{ net: "S1", at: [4, 2] }],
    });
  });

  it("leaves signals the layers that no plane holds", () => {
    expect(signalLayers(board, layout)).toEqual(["F.Cu", "In2.Cu", "B.Cu"]);
    // Without a plan the filled GND area on In1.Cu is what takes that layer away from the signals.
    expect(signalLayers(board, emptyLayout())).toEqual(["F.Cu", "In2.Cu", "B.Cu"]);
    const onlyPlanes = planned(
      [],
      [
        ["F.Cu", "ground"],
        ["In1.Cu", "ground"],
        ["In2.Cu", "power"],
        ["B.Cu", "power"],
      ],
    );
    // A plan that gives all four layers to planes would leave signals none, so in that case all
    // four come back.
    expect(signalLayers(board, onlyPlanes)).toHaveLength(4);
  });

  it("leads tracks round the planes that a board without a layer plan has", () => {
    const every = namedStep(["S1"], ["F.Cu", "In1.Cu", "In2.Cu", "B.Cu"], null);
    const { spec } = stepSpec(every, emptyLayout(), settings(), board);
    // All four layers are named for the step, so none is taken away. The one with a filled plane
    // is marked as dear instead, which leads tracks elsewhere while a crossing stays possible.
    expect([...(spec.dear ?? [])]).toEqual([["In1.Cu", 3]]);
  });

  it("lets tracks cross in the plane where one layer is left, but round crystals", () => {
    const clock = row("clk", "clock", ["XI"]);
    const layout = planned(
      [clock, row("io", "signal", ["S1"])],
      [
        ["F.Cu", "signal"],
        ["B.Cu", "ground", "GND"],
      ],
    );
    const pads = ["0 0", "20 0"].map((at, i) => part(`J${i}`, at, ["S1", "0 0"], ["XI", "0 5"]));
    const four = boardOf(edge, ...pads, part("Y1", "10 0", ["XI", "0 0"], ["GND", "2 0"]));
    // `boardOf` writes four copper layers. Cutting the two inner ones out of the text leaves F.Cu
    // and the ground on B.Cu, which is the case where a signal can't cross another without
    // entering the plane.
    const board = new BoardFile(four.file, four.text.replace(/\(4 "In1.Cu" signal\) \(6 "In2.Cu" signal\)/, ""));
    const own = settings();
    const geometry = (net: string | null) => ({ ...own.geometry(net), kind: net === "XI" ? clock.kind : null });
    const { spec } = stepSpec(namedStep(["S1"], [], null), layout, { ...own, geometry }, board);
    // With no layers named, the step gets both: the plane on B.Cu is open but dear. The areas
    // round the crystal's net are kept on both layers, where copper of GND may still run.
    expect([spec.layers, [...spec.dear!.keys()]]).toEqual([["F.Cu", "B.Cu"], ["B.Cu"]]);
    expect(spec.returns).toMatchObject([
      { layer: "F.Cu", also: ["GND"] },
      { layer: "B.Cu", also: ["GND"] },
    ]);
    const signals = proposePlan(layout, board).find(({ kind }) => kind === "signals");
    expect(signals?.layers).toEqual(["F.Cu", "B.Cu"]);
  });

  it("hands the router pairs that are whole", () => {
    const pairs = (...nets: string[]) => stepSpec(namedStep(nets, [], null), layout, settings(), board).spec.pairs;
    // Width and gap come from the pair values that `settings` gives to USB nets. With one half
    // named below, there is no pair to draw side by side, so the field is missing altogether.
    expect(pairs("USB+", "USB-")).toEqual([{ nets: ["USB+", "USB-"], width: 0.2, gap: 0.15 }]);
    expect(pairs("USB+")).toBeUndefined();
  });

  it.each<[string, boolean, [string, string], object]>([
    ["bus", false, ["A", "B"], { mayPart: true }],
    ["bus", true, ["A", "B"], {}],
    ["bus", true, ["CANH", "CANL"], { mayPart: true }],
    ["usb", false, ["A", "B"], { skew: 2.5 }],
  ])(
    "lets a pair of class %s (with a target: %s) on %j part only where it works without its impedance",
    (id, controlled, nets, more) => {
      const own = settings();
      const line = row(id, "diff", nets, { pairs: [nets] });
      const geometry = (net: string | null) => ({ ...own.geometry(net), controlled, row: line });
      const { spec } = stepSpec(namedStep(nets, [], null), planned([line]), { ...own, geometry }, null);
      // A and B have no pair values, so the pair falls back to the track's width of 0.25 mm and
      // the clearance of 0.2 mm as its gap.
      expect(spec.pairs).toEqual([{ nets, width: 0.25, gap: 0.2, ...more }]);
    },
  );
});

it.each([
  ["signal", ["D1.1 U1.1", "J1.1 J2.1"]],
  ["power", ["J1.1 U1.1", "J2.1 U1.1"]],
] as const)(
  "leads a %s from all its like connectors to the ESD part, and only from there to the chip",
  (kind, links) => {
    const tvs = part("D1", "22 7", ["A", "0 0"], ["GND", "0 2"]).replace("L:P", "L:USBLC6");
    const chip = part("U1", "15 3", ["A", "0 0"]);
    const sockets = ["0 0", "22 0"].map((at, i) => part(`J${i + 1}`, at, ["A", "0 0"]));
    // J2 is wired to the ESD part already. A signal from J1 therefore goes to J2, and the chip
    // hangs on D1 alone, so nothing reaches it past the protection. For a power net both
    // connectors lead to the chip directly.
    const board = boardOf(edge, ...sockets, tvs, chip, track("A", "22 0", "22 7"));
    const own = settings();
    const geometry = (net: string | null) => ({ ...own.geometry(net), kind });
    const { spec, rules } = stepSpec(namedStep(["A"], ["F.Cu"], null), emptyLayout(), { ...own, geometry }, board);
    const { routed } = routeStep(board, spec, rules);
    // From which end a way was searched doesn't matter, so both the ends and the list are sorted
    // before they are compared.
    expect(routed.map(({ from, to }) => [from, to].sort().join(" ")).sort()).toEqual(links);
  },
);

it("asks for the vias that a net's current needs", () => {
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), row: { current: 2 } as ClassRow });
  const { spec } = stepSpec(namedStep(["A"], ["F.Cu"], null), emptyLayout(), { ...own, geometry }, null);
  // A current of 2 A asks for three vias of the size that the settings give. No board is needed
  // for this, as the number follows from the net's geometry.
  expect(spec.geometry.get("A")?.vias).toBe(3);
});

// The first net has the plane, the second is on the part's other pad. Three vias are what 2 A
// needs, one is for parts that pass little: a resistor of 50m carries the supply's current, one of
// 10k doesn't. ADC has no current in the plan, so a small diode or a switch towards it gets one
// via, while a fuse still gets three.
it.each([
  ["R1", "50m", "GND", "VIN", 3],
  ["R1", "10k", "GND", "VIN", 1],
  ["C1", "47u", "GND", "VIN", 1],
  ["C1", "47u", "VIN", "GND", 1],
  ["D1", "SMBJ26A", "GND", "VIN", 1],
  ["D1", "SS34", "GND", "SW", 3],
  ["D1", "SS34", "VIN", "SW", 3],
  ["D1", "BAT54", "VIN", "ADC", 1],
  ["L1", "10uH", "VIN", "SW", 3],
  ["F1", "3A", "VIN", "ADC", 3],
  ["J1", "DC in", "VIN", "GND", 3],
  ["J1", "DC in", "GND", "VIN", 3],
  ["U1", "power_out", "VIN", "GND", 3],
  ["U1", "power_in", "VIN", "GND", 1],
  ["U1", "power_in", "VIN", "SW", 3],
  ["U1", "power_in", "GND", "SW", 3],
  ["BT1", "18650", "GND", "VIN", 3],
  ["SW1", "SPST", "VIN", "SW", 3],
  ["SW1", "SPST", "VIN", "ADC", 1],
  ["JP1", "Bridged", "VIN", "SW", 3],
])("leads %s of %s to the %s plane by the vias that the current through it needs", (ref, value, net, other, vias) => {
  // An IC's value stands for the type of its pin, which runs to the capacitor beside it: that one drops for both.
  const kind = `smd rect (layers "F.Cu") (pintype "${value}")`;
  // The value doubles as the pin type of the first pad, and the second pad is an output. For parts
  // other than ICs that type is no real one, and the value property added below is what counts.
  const pads = part(ref, "0 0", [net, "0 0", 1, kind], [other, "3 0", 1, kind.replace(value, "output")]);
  const valued = pads.replace("(pad", `(property "Value" "${value}") (pad`);
  const beside = part("C9", "0 3", [net, "0 0"]);
  const board = boardOf(edge, valued, beside, filled(net, "In1.Cu", "p", -5, -10, 45, 30));
  const rows = [row("vin", "power", ["VIN"], { current: 2 }), row("sw", "switching", ["SW"], { current: 2 })];
  const own = settings();
  const geometry = (net: string | null) => {
    const found = rows.find(({ nets }) => nets.includes(net!)) ?? null;
    return { ...own.geometry(net), row: found, kind: found?.kind ?? null };
  };
  const { spec, rules } = stepSpec(namedStep([net], [], null), emptyLayout(), { ...own, geometry }, board);
  const { routed } = routeStep(board, spec, rules);
  // The pad may join C9, 3 mm away, and share its way down to the plane. The vias to count are
  // then those of the way that starts at C9.
  const way = routed.find(({ from }) => from === `${ref}.1`);
  expect((way?.to === "C9.1" ? routed.find(({ from }) => from === "C9.1") : way)?.vias).toBe(vias);
});

it.each([
  [false, 2],
  [true, 0],
])("crosses a line that is controlled (%s) by %i vias: the plane below it is not cut", (controlled, vias) => {
  const ends = ["0 0", "10 0"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  // RF is 8 mm long and lies across the straight way of 10 mm. Passing below it takes two vias and
  // cuts the ground on In1.Cu; going round its end on F.Cu takes none, which is what a controlled
  // line has to bring about.
  const board = boardOf(edge, ...ends, track("RF", "5 -4", "5 4"), filled("GND", "In1.Cu", "p", -5, -10, 45, 30));
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), controlled: controlled && net === "RF" });
  const step = namedStep(["A"], ["F.Cu", "In1.Cu"], null);
  const { spec, rules } = stepSpec(step, emptyLayout(), { ...own, geometry }, board);
  expect(routeStep(board, spec, rules).routed).toMatchObject([{ vias }]);
});

it.each([
  ["antenna", "", 1.5],
  ["antenna's rule area, where its feed may run", "(vias not_allowed) (copperpour not_allowed)", 4],
])("leads only an antenna's own nets through the %s", (_, barred, reach) => {
  const ends = ["0 0", "20 0"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  const chip = part("AE1", "10 0", ["RF", "0 -1.5"], ["NC", "0 1.5"]);
  const match = [part("L1", "10 -3.5", ["RF", "0 0.6"], ["FEED", "0 -0.6"]), part("J1", "10 -8", ["FEED", "0 0"])];
  // In the first case `barred` is empty and the area isn't put on the board, so the antenna's pads
  // at y = -1.5 and 1.5 alone have to keep A away. In the second one the area reaches to y = 4,
  // and so does the expected distance.
  const area = `(zone (net "") (layers "*.Cu") (keepout ${barred}) (polygon ${corners(6, -4, 14, 4)}))`;
  const board = boardOf(edge, ...ends, chip, ...match, ...(barred ? [area] : []));
  const { spec, rules } = stepSpec(namedStep(["A", "RF", "FEED"], [], null), emptyLayout(), settings(), board);
  const { routed, failed } = routeStep(board, spec, rules);
  expect(failed).toEqual([]);
  // Gives the smallest distance of a net's corners from y = 0, the antenna's middle, for x between
  // 6 and 14. With no corner there `Math.min` gives Infinity, which is far enough for A but would
  // fail for RF, whose feed has to get in.
  const nearest = (net: string) => {
    const points = routed
      .flatMap((way) => (way.net === net ? way.path : []))
      .flatMap((leg) => ("via" in leg ? [] : leg.points));
    return Math.min(...points.flatMap(([x, y]) => (x > 6 && x < 14 ? Math.abs(y) : [])));
  };
  expect(nearest("A")).toBeGreaterThan(reach);
  expect(nearest("RF")).toBeLessThan(3);
});

it.each([
  ["round a module", "RF_GPS:MAX", true],
  ["round a socket's shell", "Connector_USB:USB_C_Receptacle", true],
  ["between the pads of another chip", "Package_SO:SOIC-8", false],
  ["round a motion sensor", "Package_LGA:LGA-16", true, "3-Axis Accelerometer, LGA-16"],
])("leads a track %s", (_, library, isRound, about = "") => {
  // The pads stand in two columns at x = 1 and 9, with a free lane of 7 mm between them. Both ends
  // are at x = 5, right above and below that lane.
  const pads = [1, 9].flatMap((x) => [3, 5, 7].map((y): [string, string] => [`M${x}`, `${x} ${y}`]));
  const ends = ["5 -3", "5 13"].map((at, i) => part(`J${i}`, at, ["A", "0 0"]));
  // The description is empty but for the last case, where it tells what the library name of the
  // package doesn't: that the part is a motion sensor.
  const chip = part("U1", "0 0", ...pads).replace("(pad", `(property "Description" "${about}") (pad`);
  const board = boardOf(edge, chip.replace("L:P", library), ...ends);
  const { spec, rules } = stepSpec(namedStep(["A"], ["F.Cu"], 0), emptyLayout(), settings(), board);
  const [way] = routeStep(board, spec, rules).routed;
  // Straight through the lane the way is 16 mm, from y = -3 to 13. More than 17 mm means that it
  // went round the part.
  expect(way!.length > 17).toBe(isRound);
});

it.each([
  ["round it", 3, null],
  ["under it where that is much shorter, and tells of that", 13, /: A J1\.1 → U1\.7 \(U1\)\.$/],
])("leads a track from a module's pin to its other side %s", (_, pins, told) => {
  const row = (x: number) => Array.from({ length: pins }, (_, i): [string, string] => [`M${x}`, `${x} ${2 * i}`]);
  const pads = [...row(1), ...row(9)];
  // Puts the middle pin of the left column on A, level with J1 on the other side. With 13 pins
  // that is index 6, U1.7 at y = 12, and the way round has to pass 12 mm of pins up or down; with
  // 3 pins it is 2 mm.
  pads[(pins - 1) / 2]![0] = "A";
  const module = part("U1", "0 0", ...pads).replace("L:P", "RF_Module:WROOM");
  const board = boardOf(edge, module, part("J1", `14 ${pins - 1}`, ["A", "0 0"]));
  const { spec, rules } = stepSpec(namedStep(["A"], ["F.Cu"], 0), emptyLayout(), settings(), board);
  const note = underModulesNote(routeStep(board, spec, rules).routed, board, settings());
  if (told) expect(note).toMatch(told);
  else expect(note).toBeNull();
});

it("leads a track round a module's corner to the pad there", () => {
  const pads = [0, 12].flatMap((y) => [0, 1.5, 3].map((x): [string, string] => [`M${x} ${y}`, `${x} ${y}`]));
  pads[3]![0] = "A";
  // The body's edge stands 1 mm left of the pads, at x = 5 on the board. A straight line from J1
  // at (0, 0) to the pad at (6, 12) would pass that edge at y = 10 and run the rest below the
  // module, so it has to come down outside first.
  const body = '(fp_line (start -1 0) (end -1 12) (layer "F.Fab"))';
  const module = part("U1", "6 0", ...pads)
    .replace('"L:P"', `"RF_Module:WROOM" ${body}`)
    .replaceAll("(size 1 1)", "(size 0.9 1.5)");
  const board = boardOf(edge, module, part("J1", "0 0", ["A", "0 0"]));
  const { spec, rules } = stepSpec(namedStep(["A"], ["F.Cu"], 0), emptyLayout(), settings(), board);
  const { routed } = routeStep(board, spec, rules);
  expect(routed).toHaveLength(1);
  expect(underModulesNote(routed, board, settings())).toBeNull();
});

it.each([
  ["round the ground along it", [], null],
  [
    "through that where nothing else goes, and tells of it",
    [track("B", "-4 4.2", "44 4.2", { layer: "B.Cu" })],
    /: A J1\.1 → U1\.1 \(U1’s on B\.Cu\)\.$/,
  ],
])("leads a module's supply along its antenna %s", (_, others, told) => {
  const bars = "(keepout (tracks not_allowed) (vias not_allowed) (copperpour not_allowed))";
  const area = `(zone (layers "*.Cu") ${bars} (polygon ${corners(0, -10, 40, 0)}))`;
  const pads = [part("U1", "0 2", ["A", "0 0", 1, THROUGH]), part("J1", "40 2", ["A", "0 0", 1, THROUGH])];
  // The pattern matches the closing bracket of the whole footprint, so the area ends up inside the
  // module and counts as its antenna's.
  const module = pads[0]!.replace('"L:P"', '"RF_Module:WROOM"').replace(/\)$/, `${area})`);
  const ground = filled("GND", "B.Cu", "p", -5, 0, 45, 30);
  // The antenna's area ends at y = 0 and both pads are at y = 2. The extra track in the second
  // case runs at y = 4.2 over nearly the whole width of the board, so the strip along the antenna
  // is all that is left on B.Cu.
  const board = boardOf(edge, module, pads[1]!, ground, ...others);
  const { spec, rules } = stepSpec(namedStep(["A"], ["B.Cu"], null), emptyLayout(), settings(), board);
  const { routed } = routeStep(board, spec, rules);
  expect(routed).toHaveLength(1);
  const note = alongAntennasNote(routed, board);
  if (told) expect(note).toMatch(told);
  else expect(note).toBeNull();
});

it("tries a net, before anybody routes it, round the arms of the RF setups' antennas, too", () => {
  const ends = ["0 0", "40 0"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  const ground = filled("GND", "In1.Cu", "p", -5, -10, 5, 30);
  // The arm runs from y = -9 to 29 on a board that ends at -10 and 30, so it stands between the
  // two parts almost from edge to edge.
  const arm = [part("U3", "20 -9", ["RF", "0 0", 0.5]), track("RF", "20 -9", "20 29")];
  const board = boardOf(edge, ...ends, ground, ...arm);
  const drawn = (...antennas: string[]) => {
    const copper = { layout: emptyLayout(), project: null, classes: null, antennas };
    return tryRouting(board, copper, "A", trialOf(board, copper, "A").key).drawn;
  };
  // As an ordinary track RF can be crossed and the trial draws A. Named as an antenna it can't,
  // and nothing is drawn. The trial's key is made from the same board, copper and net that are
  // then tried.
  expect([drawn(), drawn("RF")]).toEqual([1, 0]);
});

it.each([
  ["round an isolator", [], false],
  [
    "through an isolator's gap where nothing else goes, and tells of it",
    [track("B", "-4 5", "1 5"), track("B", "9 5", "44 5")],
    true,
  ],
])("leads a track %s", (_, others, isThrough) => {
  // The left pads are on GND, the right ones on GND_BUS. Two grounds on one part are what sets it
  // apart as an isolator here.
  const rows = [0, 10].flatMap((x, i) => [0, 5, 10].map((y): [string, string] => [i ? "GND_BUS" : "GND", `${x} ${y}`]));
  const ends = ["5 -4", "5 14"].map((at, i) => part(`J${i + 1}`, at, ["A", "0 0"]));
  // In the second case B's tracks at y = 5 close the board left and right of the part. With F.Cu
  // alone and no vias allowed, the gap between the two rows is then the one way down.
  const board = boardOf(edge, part("U1", "0 0", ...rows), ...ends, ...others);
  const { spec, rules } = stepSpec(namedStep(["A"], ["F.Cu"], 0), emptyLayout(), settings(), board);
  const [route] = routeStep(board, spec, rules).routed;
  // Spans the gap between the facing edges of the two columns of pads, so a way with any length in
  // it went through the isolator and not round it.
  const box = { x1: 0.5, y1: 0, x2: 9.5, y2: 10 };
  const gap = { net: "", layer: "F.Cu", polygon: boxCorners(box), box };
  expect(lengthWithin("A", route!.path, [gap]) > 0).toBe(isThrough);
  const note = throughGapsNote([route!], board, settings());
  if (isThrough) expect(note).toMatch(/: A J1\.1 → J2\.1 \(U1\)\.$/);
  else expect(note).toBeNull();
});

const NEEDED = /: A U1\.1 → U2\.1 \(below RF\w* on In1\.Cu.*\)\.$/;

it.each([
  ["round a line and the part in it", ["RF1", "RF2"], { controlled: true }, 4, 0, null],
  ["below it where nothing else goes, and tells of that", ["RF1", "RF2"], { controlled: true }, 40, 2, NEEDED],
  ["so, too, where the plan calls one half of it a signal", ["RF1"], { kind: "rf" as const }, 40, 2, NEEDED],
])("leads a track %s", (_, planned, as, reach, vias, told) => {
  const ends = ["0 0", "10 0"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  // With a reach of 4 mm the line ends inside the board and can be passed on F.Cu. With 40 it runs
  // past both edges, so A has to dive to In1.Cu and come up again, which makes two vias.
  const line = [track("RF1", `5 ${-reach}`, "5 -0.7"), track("RF2", "5 0.7", `5 ${reach}`)];
  const coil = part("L1", "5 0", ["RF1", "0 -0.7"], ["RF2", "0 0.7"]);
  const board = boardOf(edge, ...ends, ...line, coil, filled("GND", "In1.Cu", "p", -5, -10, 45, 30));
  const own = settings();
  // `as` goes to the nets in `planned` alone; for others the spread gets `false`, which adds
  // nothing. In the last case RF2 has no role of its own, yet the line as a whole has to be
  // respected.
  const geometry = (net: string | null) => ({ ...own.geometry(net), ...(planned.includes(net ?? "") && as) });
  const step = namedStep(["A"], ["F.Cu", "In1.Cu"], null);
  const { spec, rules } = stepSpec(step, emptyLayout(), { ...own, geometry }, board);
  const { routed } = routeStep(board, spec, rules);
  expect(routed).toMatchObject([{ vias }]);
  const note = belowLinesNote(routed, spec);
  if (told) expect(note).toMatch(told);
  else expect(note).toBeNull();
});

it.each([
  [
    "across a line by its pads rather than far round it",
    14,
    1.5,
    2,
    /by their pads, .*: A R1\.1 → R2\.1 \(below RF on B\.Cu\)\.$/,
  ],
  ["round it where that is about as short", 10, 6, 0, null],
  ["to its pads to cross it there", 20, 4, 2, /by their pads, /],
])("on two layers leads a track %s", (_, length, x, vias, told) => {
  const line = [
    part("J1", "0 0", ["RF", "0 0"]),
    part("U1", `${length} 0`, ["RF", "0 0"]),
    track("RF", "0 0", `${length} 0`),
  ];
  const ends = [-3, 3].map((y, i) => part(`R${i + 1}`, `${x} ${y}`, ["A", "0 0", 0.5]));
  // The left edge stands 0.3 mm from J1's pad, so no track gets past the line at that end. What is
  // left is to go round the far end at U1 or to cross by vias.
  const outline = '(gr_rect (start -0.8 -10) (end 45 10) (layer "Edge.Cuts"))';
  const four = boardOf(outline, ...line, ...ends, filled("GND", "B.Cu", "p", -0.8, -10, 45, 10));
  const board = new BoardFile("two", four.text.replace(/\(\d "In\d.Cu" signal\) /g, ""));
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), controlled: net === "RF" });
  const step = namedStep(["A"], ["F.Cu", "B.Cu"], null);
  const { spec, rules } = stepSpec(step, emptyLayout(), { ...own, geometry }, board);
  const { routed } = routeStep(board, spec, rules);
  // From x = 6 the far end at 10 is near, and A goes round it without a via. From x = 1.5 it is
  // 12.5 mm to the end at 14, and from x = 4 it is 16 mm to the one at 20, so there crossing by
  // the pads wins.
  expect(routed).toMatchObject([{ vias }]);
  const note = belowLinesNote(routed, spec);
  if (told) expect(note).toMatch(told);
  else expect(note).toBeNull();
});

it.each([
  ["round the feed where one of its parts leaves a gap", true],
  ["straight between the pads of any other part", false],
])("leads a track %s", (_, isFeed) => {
  const line = [
    part("R1", "20 0", ["RF", "-1 0", 0.8], ["ANT", "1 0", 0.8]),
    track("RF", "10 0", "19 0"),
    track("ANT", "21 0", "30 0"),
  ];
  const ends = [-5, 5].map((y, i) => part(`U${i + 1}`, `20 ${y}`, ["A", "0 0", 0.5]));
  const board = boardOf(edge, ...line, ...ends);
  const own = settings();
  // Both halves of the feed are marked, the one before R1 and the one behind it. Unmarked, R1 is a
  // part like any other and its gap is open to tracks.
  const geometry = (net: string | null) => ({ ...own.geometry(net), controlled: isFeed && /RF|ANT/.test(`${net}`) });
  const { spec, rules } = stepSpec(namedStep(["A"], ["F.Cu"], null), emptyLayout(), { ...own, geometry }, board);
  const [way] = routeStep(board, spec, rules).routed;
  // Both ends are at x = 20, right above and below R1's gap of 1.2 mm, and 10 mm apart. A way over
  // 11 mm has therefore gone round.
  expect(way!.length > 11).toBe(isFeed);
});

it("counts a track beside a line's pad as below neither", () => {
  const pads = [part("U1", "5 0", ["RF", "0 0"]), track("RF", "5 0", "20 0")];
  const board = boardOf(edge, ...pads, filled("GND", "In1.Cu", "p", -5, -10, 45, 30));
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), controlled: net === "RF" });
  const closed = returnPaths(board, { geometry }, ["In1.Cu"]).filter(({ isClosed }) => isClosed);
  // Measures a straight piece of 2 mm on In1.Cu. At y = 0 it passes below the pad and the line's
  // start; at y = 1.2 it is 0.7 mm outside the pad's edge and must not count as below.
  const through = (y: number) => lengthWithin("A", [{ layer: "In1.Cu", points: [[4, y], [6, y]] }], closed); // biome-ignore format: ends
  expect([through(0) > 0, through(1.2)]).toEqual([true, 0]);
});

it.each([
  [
    "round a line's far end, not below the pad at the board's edge",
    ["10 -7", "30 -7"],
    "20 -7",
    6,
    "In1.Cu",
    0.2,
    33.7,
  ],
  ["past the ground beside a line", ["19.4 -4", "19.4 9"], "20 -2", 0.2, "F.Cu", 0.2, 13.4],
  ["straight along a line that has no ground beside it", ["19.4 -4", "19.4 9"], "20 -2", 0.2, "In2.Cu", 0.2, 13],
  [
    "over a few mm through wide ground beside it rather than by vias",
    ["21.5 0", "24.5 0"],
    "20 -2",
    0.2,
    "F.Cu",
    1.5,
    3,
  ],
] as const)("leads a track %s", (_, ends, top, pad, ground, height, length) => {
  const parts = ends.map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  const line = [part("J1", top, ["RF", "0 0", pad]), track("RF", top, "20 5")];
  const plies = ["F.Cu", "core", "In1.Cu"].map((name) => {
    // The one insulating layer takes its thickness from the case, which sets how far the line
    // stands above the next copper: 0.2 mm, or 1.5 mm in the last case.
    const [type, thickness] = name === "core" ? ["core", height] : ["copper", 0.035];
    return `(layer "${name}" (type "${type}") (thickness ${thickness}))`;
  });
  const stackup = `(setup (stackup ${plies.join(" ")}))`;
  const board = boardOf(edge, stackup, ...parts, ...line, filled("GND", ground, "p", -5, -10, 45, 30));
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), controlled: net === "RF" });
  const { spec, rules } = stepSpec(
    namedStep(["A"], ["F.Cu", "In1.Cu"], null),
    emptyLayout(),
    { ...own, geometry },
    board,
  );
  const [way] = routeStep(board, spec, rules).routed;
  // With one digit, `closeTo` allows less than 0.05 mm. That keeps the 13.4 mm past the ground
  // beside the line apart from the 13 mm of the straight way from y = -4 to 9.
  expect([way!.vias, way!.length]).toEqual([0, expect.closeTo(length, 1)]);
});

it("leads a connection by itself past the ground beside a line, too, unless the call says how wide its corridor is", () => {
  const ends = ["19.4 -4", "19.4 9"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  const line = [part("J1", "20 -2", ["RF", "0 0", 0.2]), track("RF", "20 -2", "20 5")];
  const board = boardOf(edge, STACKUP, ...ends, ...line, filled("GND", "F.Cu", "p", -5, -10, 45, 30));
  const own = { ...settings(), minWidth: 0.1 };
  const geometry = (net: string | null) => ({ ...own.geometry(net), pair: null, controlled: net === "RF" });
  // Returns the smallest x that the drawn copper of A reaches. Straight down from U1 to U2 that is
  // 19.4, so less than 19 means that the way gave the line's ground more room. Without a corridor
  // the field is left out of the call, so the default has to allow for this, while 0.5 mm holds
  // the track near.
  const farthest = (corridor?: number) => {
    const op = { op: "connect", net: "A", from: "U1.1", to: "U2.1", ...(corridor && { corridor }) } as const;
    const drawn = copperOps(board, [op], { ...own, geometry }).board;
    const ways = copperItems(drawn).filter(({ net }) => net === "A");
    return Math.min(...ways.flatMap(({ points }) => points.map(([x]) => x)));
  };
  expect([farthest() < 19, farthest(0.5) > 19]).toEqual([true, true]);
});

it("keeps the ground whole under lines that need it, not under a bus that works however it runs", () => {
  const lines = ["RS485_A", "SCAN_CLK"].map((net, i) => track(net, `0 ${i}`, `10 ${i}`));
  const board = boardOf(edge, part("U1", "0 5", ["A", "0 0"]), ...lines, filled("GND", "In1.Cu", "p", -5, -10, 45, 30));
  const own = settings();
  const geometry = (net: string | null) => {
    const kind = net === "RS485_A" ? ("diff" as const) : ("clock" as const);
    // Both lines are controlled, so what tells them apart is their kind and name. The RS-485 half
    // gets no protected area in the plane below it, the clock does.
    return { ...own.geometry(net), kind, controlled: net !== "A" };
  };
  const { spec } = stepSpec(namedStep(["A"], ["In1.Cu"], null), emptyLayout(), { ...own, geometry }, board);
  expect(new Set(spec.returns!.map(({ net }) => net))).toEqual(new Set(["SCAN_CLK"]));
});

it.each([
  ["round a switch node", 5, 0, null],
  ["below it where nothing else goes, and tells of that", 40, 2, /: A U1\.1 → U2\.1 \(switch node SW\)\.$/],
])("leads a track %s", (_, reach, vias, told) => {
  const ends = ["0 0", "10 0"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  // At a reach of 5 mm the node can be passed round its end on F.Cu. At 40 mm it crosses the whole
  // board, and the two vias to In1.Cu and back are the way that remains.
  const board = boardOf(edge, ...ends, track("SW", `5 ${-reach}`, `5 ${reach}`));
  const own = settings();
  const geometry = (net: string | null) => ({
    ...own.geometry(net),
    ...(net === "SW" && { kind: "switching" as const }),
  });
  const step = namedStep(["A"], ["F.Cu", "In1.Cu"], null);
  const { spec, rules } = stepSpec(step, emptyLayout(), { ...own, geometry }, board);
  const { routed } = routeStep(board, spec, rules);
  expect(routed).toMatchObject([{ vias }]);
  const note = underNodesNote(routed, board, { geometry });
  if (told) expect(note).toMatch(told);
  else expect(note).toBeNull();
});

it.each([
  ["round a crystal's line on the next layer", 1, null],
  ["across it where the way round is long, and tells of that", 20, /: A J1\.1 → J2\.1 \(across XO\)\.$/],
])("leads a track %s", (_, reach, told) => {
  const ends = ["0 0", "10 0"].map((at, i) => part(`J${i + 1}`, at, ["A", "0 0", 1, THROUGH]));
  const chip = part("U1", `5 ${reach}`, ["XO", "0 0"]);
  // A may use In1.Cu alone, hence the through pads at its ends. XO starts at y = -5; where it
  // stops at y = 1, its lower end is close to A's straight way and worth going round, while at y =
  // 20 it isn't.
  const board = boardOf(edge, ...ends, part("Y1", "5 -5", ["XO", "0 0"]), chip, track("XO", "5 -5", `5 ${reach}`));
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), ...(net === "XO" && { kind: "clock" as const }) });
  const { spec, rules } = stepSpec(namedStep(["A"], ["In1.Cu"], null), emptyLayout(), { ...own, geometry }, board);
  const note = acrossCrystalsNote(routeStep(board, spec, rules).routed, board, { geometry });
  if (told) expect(note).toMatch(told);
  else expect(note).toBeNull();
  // The line itself goes straight across what was there before.
  const across = track("A", "0 0", "10 0").replace("F.Cu", "In1.Cu");
  // Now the roles are turned round: A lies on In1.Cu already and the crystal's line is drawn over
  // it. The note then has to ask for A to be drawn again, since the line itself has the better
  // claim to the short way.
  const open = boardOf(edge, ...ends, part("Y1", "5 -5", ["XO", "0 0"]), chip, across);
  const line = stepSpec(namedStep(["XO"], ["F.Cu"], null), emptyLayout(), { ...own, geometry }, open);
  expect(acrossCrystalsNote(routeStep(open, line.spec, line.rules).routed, open, { geometry })).toMatch(
    /were on neighbouring layers before, .*; draw those tracks again, .*: XO U1\.1 → Y1\.1 \(across A\)\.$/,
  );
});

it("tells of the ground that a step has taken from below a crystal's line", () => {
  const line = [part("Y1", "5 -5", ["XO", "0 0"]), part("U1", "5 1", ["XO", "0 0"]), track("XO", "5 -5", "5 1")];
  const on = (...fills: string[]) => boardOf(edge, ...line, ...fills);
  const whole = on(filled("GND", "In1.Cu", "g", -5, -10, 45, 30));
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), ...(net === "XO" && { kind: "clock" as const }) });
  // `upTo` is the y at which the ground that is left begins. The line runs from y = -5 to 1, so
  // with -1 it loses about 4 mm of the ground below it, and with -4 about 1 mm, which isn't told.
  // `drawn` are the nets of the step itself.
  const told = (upTo: number, ...drawn: string[]) =>
    groundLostNote(whole, on(filled("GND", "In1.Cu", "g", -5, upTo, 45, 30)), { geometry }, drawn);
  expect(told(-1)).toMatch(/^The ground below crystals’ lines is gone, .*: XO \(3\.9 mm\)\. /);
  // The gap round one track is no loss, and of what the step draws itself the rules tell.
  expect([told(-4), told(-1, "XO")]).toEqual([null, null]);
});

it("tells of the capacitors whose vias a step has cut off from the plane", () => {
  const on = (...fills: string[]) =>
    boardOf(
      edge,
      part("C1", "0 0", ["VCC", "-2 0"], ["GND", "0 0"]),
      track("GND", "0 0", "0 1"),
      via("GND", "0 1"),
      ...fills,
    );
  const plane = (from: number) => filled("GND", "B.Cu", "", from, -20, 60, 40);
  // After the step the via at (0, 1) stands on a patch of 2 by 2 mm, while the plane begins at x =
  // 2. The routed track at x = 1.5 runs right in the gap between the two and is what the note
  // blames.
  const [whole, cut] = [on(plane(-5)), on(plane(2), filled("GND", "B.Cu", "", -1, 0, 1, 2))];
  const routed = [{ path: [{ layer: "B.Cu", points: [[1.5, -5] as Point, [1.5, 5] as Point] }] }];
  // `told` here lists the pads that an earlier note has named, so the same loss isn't reported
  // twice.
  const told = (before: BoardFile, after: BoardFile, told: string[] = []) =>
    cutOffNote(cutOffPads(before, after, routed), told);
  expect(told(whole, cut)).toMatch(/^These tracks cut the planes below capacitors, .*: C1\.2 \(GND\)\./);
  // Of the second one it is said already, and the third was so before.
  expect([told(whole, whole), told(whole, cut, ["C1.2"]), told(cut, cut)]).toEqual([null, null, null]);
});

describe("a capacitor's current that a step leaves a long way back to its chip", () => {
  // Both ground pads are at x = 0, 5 mm apart, the chip's at y = 5 and the capacitor's at y = 0.
  // The routed track of A runs between them at y = 2.5 on the layer of the plane.
  const ends = [part("U1", "0 5", ["VCC", "-2 0"], ["GND", "0 0"]), part("C1", "0 0", ["VCC", "-2 0"], ["GND", "0 0"])];
  // Leads a ground pad by a short track to a via, through which it reaches the plane on B.Cu.
  const down = (at: string, to: string) => [track("GND", at, to), via("GND", to)];
  const plane = filled("GND", "B.Cu", "", -30, -30, 30, 30);
  const routed = [{ net: "A", path: [{ layer: "B.Cu", points: [[-9, 2.5] as Point, [9, 2.5] as Point] }] }];
  const own = settings();

  it("gets a via beside the chip's ground where that ends it", () => {
    // The chip's ground goes 25 mm sideways before it meets the plane, so the current's way back
    // is long although the plane is whole. In `led` its via is 1 mm away, and nothing is to be
    // done.
    const board = boardOf(edge, ...ends, ...down("0 0", "0 -1"), ...down("0 5", "25 5"), plane);
    // The callback draws one proposed via on a copy of the board, by which `backVias` can see
    // whether it shortens the way back. A budget of 0 rules such vias out from the start.
    const near = (copper: BoardFile, viaBudget: number | null = null) =>
      backVias(copper, { id: "RS-1", viaBudget }, routed, (on, via) => copperOps(on, [via], own).board).ops.map(
        (via) => via.near,
      );
    const led = boardOf(edge, ...ends, ...down("0 0", "0 -1"), ...down("0 5", "0 6"), plane);
    expect([near(board), near(board, 0), near(led)]).toEqual([["U1.2"], [], []]);
  });

  it("is told, with the call that leads what runs between the two elsewhere", async () => {
    const on = (...fills: string[]) => boardOf(edge, ...ends, ...down("0 0", "0 -1"), ...down("0 5", "0 6"), ...fills);
    // The plane is split between y = 2 and 3, where the track runs. A bridge at x = 20 joins the
    // halves again in `cut`, so the ground is still one net, but the current has to go 20 mm aside
    // to get from the capacitor to the chip.
    const parts = [filled("GND", "B.Cu", "", -30, -30, 30, 2), filled("GND", "B.Cu", "", -30, 3, 30, 30)];
    const cut = on(...parts, filled("GND", "B.Cu", "", 20, 1, 21, 4));
    // Wants at least one parted ground, as the first one found serves as the one that the call is
    // written for.
    const note = (before: BoardFile, after: BoardFile) => {
      const [ground, ...more] = partedGrounds(before, farBackOn(after, routed), routed);
      return partedNote(after, [ground!, ...more], ground!);
    };
    expect(note(on(plane), cut)).toEqual({
      text: expect.stringContaining(": C1.2 → U1.2 (GND, more than 20 mm for 5, across A). "),
      call: 'pcb_edit with remove_copper {net: "A"}, keepout {id: "ground_C1", polygon: [[-0.4, 0], [-0.4, 5], [0.4, 5], [0.4, 0]], layers: ["B.Cu"], no: {tracks: true}}, route_step {nets: ["A"]}, in this order',
    });
    // Compared with itself a board has lost nothing: the whole one has no detour, and the cut one
    // had the same detour before.
    expect([on(plane), cut].map((same) => partedGrounds(same, farBackOn(same, routed), routed))).toEqual([[], []]);
    // What was tried may cut off the same capacitor in another way, or another one.
    const parted = partedGrounds(on(plane), farBackOn(cut, routed), routed);
    // Stands in for a real trial round: it draws nothing and returns the whole plane, so the offer
    // depends on `harmed` alone.
    const tried = async () => ({
      ...{ routed: [], rejoined: [], failed: [], drawn: [] },
      ripped: 0,
      states: 0,
      board: on(plane),
    });
    // The last list has the pads that are cut off already. C2.2 is one of them, so harm there is
    // nothing new and the offer stands. C1.2 is the pad that should be helped, and C3.2 would be
    // lost anew; either of these takes the offer back.
    const offered = (...harmed: string[]) =>
      freeRound(parted, [], tried, new AbortController().signal, {}, () => harmed, ["C1.2", "C2.2"]);
    expect(await Promise.all([offered("C2.2"), offered("C1.2"), offered("C3.2")])).toEqual([parted[0], null, null]);
    // B's track starts at (0, 1), inside the area that the call would close to tracks. The area
    // can't stay then, so the call ends by deleting it once A is drawn again.
    const beside = on(...parts, filled("GND", "B.Cu", "", 20, 1, 21, 4), track("B", "0 1", "9 1", { layer: "B.Cu" }));
    expect(note(on(plane), beside).call, "where another's track stays").toMatch(
      /, route_step {nets: \["A"\]}, rule_area_delete {area: "ground_C1"}, in this order$/,
    );
    // This time a piece of ground round the chip is joined to the rest by one track at x = 20, not
    // by a filled bridge. The text has to say so, because such a track is a poor way back even
    // where it is short.
    const island = filled("GND", "B.Cu", "", -30, 3, 30, 10);
    const hanging = on(parts[0]!, island, via("GND", "0 5"), track("GND", "20 1", "20 4", { layer: "B.Cu" }));
    expect(note(on(plane), hanging).text).toContain(" All ground of U1 hangs on the rest by thin tracks. ");
  });
});

it("leads a converter's supply round its coil, not between that's pads", () => {
  const ends = [part("J1", "0 -5", ["A", "0 0"]), part("U1", "0 5", ["A", "0 0"], ["SW", "0 3"])];
  // The coil's pads are at x = -2 and 2, and A's ends at x = 0 above and below them. The straight
  // way of 10 mm would run between the pads, so more than 11 mm shows that it went round.
  const board = boardOf(edge, ...ends, part("L1", "0 0", ["SW", "-2 0"], ["VOUT", "2 0"]));
  const own = settings();
  const geometry = (net: string | null) => ({
    ...own.geometry(net),
    ...(net === "SW" && { kind: "switching" as const }),
    ...(net === "A" && { kind: "power" as const }),
  });
  const { spec, rules } = stepSpec(namedStep(["A"], ["F.Cu"], 0), emptyLayout(), { ...own, geometry }, board);
  const [way] = routeStep(board, spec, rules).routed;
  expect(way!.length).toBeGreaterThan(11);
});

it.each([
  ["past the pads that only hang on it", -9, ["C1.2 J1.1", "D1.1 0.3", "L1.1 0.6"], null],
  [
    "through them where it has no room beside them, and tells of that",
    -0.6,
    ["C1.2 L1.1", "D1.1 J1.1", "L1.1 D1.1"],
    /ANT through L1\.1, D1\.1\./,
  ],
])("leads a line with an impedance %s", (_, opposite, ways, told) => {
  const board = boardOf(
    edge,
    part("C1", "0 0", ["RF", "0 0", 0.6], ["ANT", "1 0", 0.6]),
    part("L1", "3 -0.4", ["ANT", "0 0", 0.6], ["BIAS", "0 -1", 0.6]),
    part("D1", "6 0.4", ["ANT", "0 0", 0.3], ["GND", "0 0.5", 0.3]),
    part("J1", "12 0", ["ANT", "0 0", 2], ["GND", "0 5", 2]),
    part("C9", `6 ${opposite}`, ["GND", "0 0", 0.6]),
  );
  const own = { ...settings(), minWidth: 0 };
  const line = { controlled: true, kind: "rf" as const, width: 0.9 };
  const geometry = (net: string | null) => ({ ...own.geometry(net), ...(["RF", "ANT"].includes(net ?? "") && line) });
  const { spec, rules } = stepSpec(namedStep(["ANT"], ["F.Cu"], null), emptyLayout(), { ...own, geometry }, board);
  const { routed } = routeStep(board, spec, rules);
  // A branch with a width of its own is listed by that width, a way at the line's width by its
  // end. In the first case the line of 0.9 mm goes from C1 to J1 in one piece, and L1 and D1 hang
  // on it by branches as wide as their pads, 0.6 and 0.3 mm.
  expect(routed.map(({ from, to, width }) => `${from} ${width ?? to}`).sort()).toEqual(ways);
  // In the second case C9's pad stands opposite D1 and takes the room beside it, so the line runs
  // from pad to pad. The note then names the pads in the order in which they are passed.
  const note = throughPadsNote(routed, spec);
  if (told) expect(note).toMatch(told);
  else expect(note).toBeNull();
  // Drawing the ways proves that the branches really touch the line: the net has to come out as
  // one piece of copper.
  const after = copperOps(board, routedOps({ routed }, "RS-1") as CopperOp[], { ...own, geometry }, {}).board;
  expect(connectivity(after, ["ANT"]).islands.get("ANT")).toHaveLength(1);
});

it("leads all of a supply's current to the one IC that takes it, and little to one of several", () => {
  const kind = 'smd rect (layers "F.Cu") (pintype "power_in")';
  const ic = (ref: string, at: string) => part(ref, at, ["VIN", "0 0", 1, kind], ["GND", "3 0", 1, kind]);
  const source = part("J1", "0 0", ["VIN", "0 0"], ["GND", "3 0"]);
  const row = { current: 2, kind: "power" } as ClassRow;
  // Keeps the pads of ICs alone, since the connector that feeds them has currents of its own. VIN
  // is the only net with a class row, so what a ground pin carries must follow from it.
  const taken = (...chips: string[]) =>
    padCurrents(boardOf(source, ...chips), (net) => (net === "VIN" ? row : null)).flatMap(({ pad, amps }) =>
      pad.startsWith("U") ? `${pad} ${amps}` : [],
    );
  const one = ic("U1", "9 0");
  // With one IC the 2 A of the supply go in by VIN and out by GND. With two, nobody can tell how
  // the current is shared, so neither gets a number.
  expect([taken(one), taken(one, ic("U2", "18 0"))]).toEqual([["U1.1 2", "U1.2 2"], []]);
  // Only one of a chip's ground pins is a power input to KiCad.
  const passive = kind.replace("power_in", "passive");
  const driver = part("U1", "9 0", ["VIN", "0 0", 1, kind], ["GND", "3 0", 1, kind], ["GND", "6 0", 1, passive]);
  // The passive pin is on the same ground as the power input, so the 2 A are shared between both,
  // 1 A each.
  expect(taken(driver)).toEqual(["U1.1 2", "U1.2 1", "U1.3 1"]);
});

it("leads to a ground no more than comes in by a part's other nets, and all where nobody knows that", () => {
  const parts = { D1: ["LED"], U1: ["VIN", "LED"], J1: ["LED", "MOTOR"], TP1: [], NT1: ["AGND"], J2: [], R1: ["LED"] };
  const board = boardOf(
    ...Object.entries(parts).map(([ref, nets], i) =>
      part(ref, `${9 * i} 0`, ...["GND", ...nets].map((net, y): [string, string] => [net, `0 ${2 * y}`])),
    ),
  );
  const rows = new Map<string | null, Pick<ClassRow, "kind" | "current">>([
    ["GND", { kind: "ground", current: 8.4 }],
    ["VIN", { kind: "power", current: 0.84 }],
    ["MOTOR", { kind: "power", current: null }],
    ["LED", { kind: "signal", current: null }],
  ]);
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), row: (rows.get(net) ?? null) as ClassRow | null });
  const { spec } = stepSpec(namedStep(["GND"], ["F.Cu"], null), emptyLayout(), { ...own, geometry }, board);
  // The ground's class says 8.4 A, but a part returns no more than it takes in. D1 has just a
  // signal besides and TP1 nothing, so current asks for no vias there; U1 takes in 0.84 A, for
  // which one via does. J1 has no entry, because the current of MOTOR isn't known.
  expect(spec.mostVias).toEqual(new Map(Object.entries({ "D1.1": 0, "U1.1": 1, "TP1.1": 0 })));
});

it("leaves no current to what only measures a supply, and leads nothing else below its switch node", () => {
  const feedback = 'smd rect (layers "F.Cu") (pinfunction "FB")';
  const board = boardOf(
    part("U1", "0 0", ["SW", "0 0"], ["FB", "0 3", 1, feedback]),
    part("L1", "5 0", ["SW", "0 0"], ["VOUT", "3 0"]),
    part("C1", "8 3", ["VOUT", "0 0"], ["GND", "3 0"]),
    part("R1", "3 6", ["VOUT", "0 0"], ["FB", "3 0"]),
    part("R2", "20 0", ["VOUT", "0 0"], ["IO", "3 0"]).replace('"R2")', '"R2") (property "Value" "10k")'),
    track("SW", "0 0", "5 0"),
  );
  const kinds = new Map<string | null, ClassRow["kind"]>([
    ["SW", "switching"],
    ["VOUT", "power"],
  ]);
  const own = settings();
  const width = (net: string | null) => (net === "VOUT" ? 0.8 : 0.2);
  const geometry = (net: string | null) => ({ ...own.geometry(net), kind: kinds.get(net) ?? null, width: width(net) });
  const step = namedStep(["VOUT"], ["F.Cu", "In1.Cu"], null);
  const { spec } = stepSpec(step, emptyLayout(), { ...own, geometry }, board);
  // R1 leads the output to the feedback pin, so it belongs to the output capacitor C1.1, where the
  // voltage is steady. R2 is a resistor of 10k to a signal and gets an empty list: it draws next
  // to nothing and may hang on anywhere.
  expect([...spec.taps!]).toEqual([
    ["R1.1", ["C1.1", "R1.1"]],
    ["R2.1", []],
  ]);
  // VOUT is 0.8 mm wide, but for the little that flows into R2 the 0.2 mm of an ordinary track is
  // enough.
  expect([...spec.thin!]).toEqual([["R2.1", 0.2]]);
  // U1.2 and R1.2 are the two ends of the feedback net, which picks up noise easily. They are to
  // be kept away from the switch node's copper.
  expect(spec.quiet).toMatchObject({ ends: ["U1.2", "R1.2"], from: ["SW"], keep: 1 });
  // Below the track and both pads, under the coil, and between that and its capacitor.
  expect(spec.returns).toMatchObject([
    ...Array(3).fill({ net: "SW", also: ["SW", "GND"], layer: "In1.Cu" }),
    { net: "SW", also: ["GND", "SW", "VOUT"], layer: "F.Cu" },
    { net: "VOUT", layer: "F.Cu" },
  ]);
});

it("keeps the ground between a converter and the capacitors at its input whole, and the plane below its loop", () => {
  const kinds = new Map<string | null, ClassRow["kind"]>([
    ["SW", "switching"],
    ["VIN", "power"],
  ]);
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), kind: kinds.get(net) ?? null });
  const board = boardOf(
    edge,
    part("U1", "0 0", ["SW", "0 2"], ["VIN", "1 0"], ["GND", "0 0"]),
    part("C1", "1 -3", ["VIN", "0 0"], ["GND", "-1 0"]),
    ...[part("C2", "9 -9", ["VIN", "0 0"], ["GND", "1 0"]), part("C3", "0 3", ["REF", "0 0"], ["GND", "1 0"])],
    ...[part("L1", "-4 2", ["SW", "0 0"], ["VOUT", "-3 0"]), filled("GND", "In1.Cu", "p", -5, -10, 45, 30)],
  );
  const areas = hotGrounds(board, { geometry }, ["F.Cu", "In1.Cu"]);
  // The narrow areas join the ground pads of U1 and C1, at (0, 0) and (0, -3), and are as wide as
  // a pad, on both layers. The large one is the box round the pads of U1, C1 and L1, from (-7, -3)
  // to (1, 2), grown by 2.5 mm on each side. C2 is too far off to count, and C3 isn't at the
  // converter's input.
  expect(areas.map(({ layer, box: { x1, y1, x2, y2 } }) => [layer, x1, y1, x2, y2])).toEqual([
    ["F.Cu", -0.5, -3, 0.5, 0],
    ["In1.Cu", -0.5, -3, 0.5, 0],
    ["In1.Cu", -9.5, -5.5, 3.5, 4.5],
  ]);
  // Only the capacitor's supply is led through there, right to the chip.
  expect(areas.map(({ also }) => also)).toEqual([["VIN"], undefined, undefined]);
});

it("leads a line round a converter rather than between that and the capacitors at its input and its output", () => {
  const kinds = new Map<string | null, ClassRow["kind"]>([
    ["SW", "switching"],
    ["VIN", "power"],
    ["VOUT", "power"],
  ]);
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), kind: kinds.get(net) ?? null });
  const converter = part("U1", "10 0", ["VIN", "0 0"], ["SW", "3 0"], ["GND", "1.5 2"], ["VOUT", "3 2"]);
  const coil = part("L1", "16 0", ["SW", "0 0"], ["VOUT", "4 0"]);
  const capacitors = [
    part("C1", "7.5 0", ["VIN", "0 0"], ["GND", "0 2"]),
    part("C2", "23 0", ["VOUT", "0 0"], ["GND", "0 2"]),
  ];
  // Leads A straight down at the given x and tells whether the way left the space between the
  // capacitors, that is, went beyond C1 at 7.5 or C2 at 23.
  const crossing = (x: number) => {
    const ends = [part("J1", `${x} -6`, ["A", "0 0"]), part("J2", `${x} 8`, ["A", "0 0"])];
    const board = boardOf(edge, converter, coil, ...capacitors, ...ends);
    const { spec, rules } = stepSpec(namedStep(["A"], ["F.Cu"], 0), emptyLayout(), { ...own, geometry }, board);
    const [route] = routeStep(board, spec, rules).routed;
    const points = route!.path.flatMap((leg) => ("via" in leg ? [] : leg.points));
    return points.some(([at]) => at < 7 || at > 23.5);
  };
  // At 8.75 the straight way would pass between C1 and the converter's VIN pad, at 21.5 between
  // the coil's output pad and C2. Both gaps are wide enough for a track, so it is the loop that
  // keeps it out.
  expect([8.75, 21.5].map(crossing)).toEqual([true, true]);
});

it("names a via that a joined net has no use for", () => {
  const ends = [part("U1", "0 0", ["A", "0 0"]), part("U2", "9 0", ["A", "0 0"]), track("A", "0 0", "9 0")];
  const out = [track("A", "0 0", "0 4"), via("A", "0 4")];
  const told = (...items: string[]) => hangingNote(boardOf(edge, ...items), ["A"]);
  expect(told(...ends, ...out)).toMatch(/\(cleanup removes them\): A at 0, 4\.$/);
  // Without the stub there is nothing to name. In the second case the track between U1 and U2 is
  // missing, and as long as a net is open its vias are left out of the note.
  expect([told(...ends), told(...ends.slice(0, 2), ...out)]).toEqual([null, null]);
});

it.each([
  [3.7, 1, [via("GND", "5 5")], 9],
  [3.7, 2, [], 9],
  [1.6, 1, [], 4],
  [1.2, 1, [], 1],
])("fills a chip's exposed pad of %d mm in %d² pieces with vias to its plane, once", (width, n, standing, count) => {
  const pins = Array.from({ length: 8 }, (_, i): [string, string, number] => [`P${i}`, `${i - 3.5} 2.5`, 0.3]);
  // One piece sits in the middle, while two per side stand a quarter of the width off it, so that
  // the four squares together cover the same area as the single pad.
  const offsets = n === 1 ? [0] : [-width / 4, width / 4];
  const pieces = offsets.flatMap((x) => offsets.map((y): [string, string, number] => ["GND", `${x} ${y}`, width / n]));
  // The eight pins have taken the numbers 1 to 8. Giving the pieces from 9 on the same number
  // makes them one exposed pad to the router, as such pads are commonly drawn in parts.
  const chip = part("U1", "5 5", ...pins, ...pieces).replace(/\(pad "(?:9|1\d)"/g, '(pad "9"');
  const board = boardOf(edge, chip, ...standing, filled("GND", "B.Cu", "p", -5, -10, 45, 30));
  const vias = (board: BoardFile, budget: number | null) => {
    const { spec, rules } = stepSpec(namedStep(["GND"], [], budget), emptyLayout(), settings(), board);
    return heatVias(board, spec, rules, "RS-1");
  };
  const found = vias(board, null);
  // However many pieces there are, the pad is served by one entry. A budget of 2 can't hold the
  // vias that it needs, and then none are set rather than too few.
  expect([found.map(({ pad }) => pad), vias(board, 2)]).toEqual([["U1.9"], []]);
  const after = copperOps(
    board,
    found.map(({ op }) => op),
    settings(),
    {},
  ).board;
  // The via that stands in the first case counts towards the 9, so the grid is completed round it
  // and not laid over it.
  expect(copperItems(after).filter(({ kind }) => kind === "via")).toHaveLength(count);
  expect(vias(after, null)).toEqual([]);
});

it("sets such vias for nets that are named alone only where the chip isn't wired yet", () => {
  const chip = (ref: string, at: string, net: string) =>
    part(
      ref,
      at,
      ["GND", "0 0", 3.7],
      ...Array.from({ length: 8 }, (_, i): [string, string, number] => [net, `${i - 3.5} 2.5`, 0.3]),
    );
  // U1's pins are all unconnected, while one track joins the eight pins of U2, which makes U2 the
  // wired chip. Both have a single via in their exposed pad already.
  const chips = [
    chip("U1", "5 5", "A"),
    chip("U2", "25 5", "B"),
    track("B", "21.5 7.5", "28.5 7.5"),
    via("GND", "5 5"),
    via("GND", "25 5"),
  ];
  const board = boardOf(edge, ...chips, filled("GND", "B.Cu", "p", -5, -10, 45, 30));
  const { spec, rules } = stepSpec(namedStep(["GND"], [], null), emptyLayout(), settings(), board);
  const found = heatVias(board, spec, rules, "nets");
  // `heatVias` would fill both pads; `onUnwired` then takes out U2, where somebody may have left
  // the pad as it is on purpose.
  expect([found, onUnwired(board, found)].map((all) => all.map(({ pad }) => pad))).toEqual([
    ["U1.1", "U2.1"],
    ["U1.1"],
  ]);
  // Puts the same vias on a net that is no ground. They then carry the output's current to a pour,
  // and the sentence has to change with that.
  const ofDriver = found.map(({ op, ...each }) => ({ ...each, op: { ...op, net: "MOT" } }));
  expect([found, ofDriver].map(heatNote)).toEqual([
    "Vias in the exposed pads lead heat and ground to the plane: U1.1 (GND), U2.1 (GND).",
    "Vias in the exposed pads lead heat and current to their nets’ pours: U1.1 (MOT), U2.1 (MOT).",
  ]);
});

it("stands a via beside each part to ground of an RF line's match, once", () => {
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), ...(net === "RF" && { kind: "rf" as const }) });
  const match = [part("C1", "5 5", ["RF", "0 0"], ["GND", "0 2"]), part("C2", "9 5", ["A", "0 0"], ["GND", "0 2"])];
  const board = boardOf(edge, ...match, track("RF", "5 5", "12 5"), filled("GND", "B.Cu", "p", -5, -10, 45, 30));
  const lacking = (board: BoardFile) => matchVias(board, { geometry }, ["RF"], "RS-1");
  // C1 leads from the RF line to ground and counts as part of the match. C2 is on net A, so it is
  // passed over although it stands right at the line.
  expect(lacking(board).map(({ near }) => near)).toEqual(["C1.2"]);
  expect(lacking(copperOps(board, lacking(board), { ...own, geometry }, {}).board)).toEqual([]);
});

it("leads capacitors to the plane that only a pour on their own side joins, where no via is near by copper", () => {
  const capacitor = (ref: string, at: string) => part(ref, at, ["VCC", "0 0"], ["GND", "0 2"]);
  const parts = [capacitor("C1", "5 5"), capacitor("C2", "20 5"), capacitor("C3", "60 5")];
  // The cut through the pour parts C2 from the via beside it.
  const pours = [
    ...[filled("GND", "F.Cu", "left", -5, -10, 21.5, 30), filled("GND", "F.Cu", "right", 22, -10, 45, 30)],
    filled("GND", "B.Cu", "plane", -5, -10, 45, 30),
  ];
  // The ground pad of C2 is at (20, 7), and the via at (22.5, 7) is close to it but in the other
  // pour. By copper its nearest via is the one at (8, 7), 12 mm away. C1 has that same via at 3
  // mm, and C3 lies outside both pours.
  const board = boardOf(edge, ...parts, ...pours, via("GND", "8 7"), via("GND", "22.5 7"));
  const step = { id: "RS-1", nets: ["VCC"], viaBudget: null };
  const lacking = (board: BoardFile, more = {}) =>
    bypassVias(board, { ...step, ...more }, isCapacitor).map(({ near }) => near);
  // The step's nets choose the capacitors by their supply pad, so a step for A leaves them alone,
  // and a budget of 0 leaves no via to set.
  expect([lacking(board), lacking(board, { viaBudget: 0 }), lacking(board, { nets: ["A"] })]).toEqual([
    ["C2.2"],
    [],
    [],
  ]);
  expect(lacking(copperOps(board, bypassVias(board, step, isCapacitor), settings(), {}).board)).toEqual([]);
});

it("stands vias where a load's current comes back to ground, as many as that needs, once", () => {
  const own = settings();
  const row = { kind: "high-current", current: 1.5 } as ClassRow;
  const carrying = ["LOAD", "DC", "MOTOR"];
  // Handed out to U1's pads in their order as the text is rewritten. `shift` empties the list on
  // the way, so it serves that one part and no other.
  const types = ["power_in", "power_in", "input", "passive"];
  const geometry = (net: string | null) => ({ ...own.geometry(net), ...(carrying.includes(net ?? "") && { row }) });
  const parts = [
    // A half bridge whose output has no name, and whose pin 3 only sets it.
    part("U1", "35 15", ["+12V", "0 0"], ["GND", "0 2", 0.5], ["GND", "0 4"], ["MOTOR", "2 1"]).replace(
      /\(net/g,
      () => `(pintype "${types.shift()}") (net`,
    ),
    part("J1", "5 5", ["+12V", "0 0"], ["LOAD", "0 2"]),
    part("Q1", "15 5", ["GND", "0 2"], ["LOAD", "2 1"]),
    part("Q2", "25 5", ["GND", "0 2"], ["OTHER", "2 1"]),
    part("D1", "35 5", ["GND", "0 2"], ["LOAD", "2 1"]).replace("L:P", "L:D_SMAJ"),
    part("D3", "25 15", ["GND", "0 2"], ["LINE1", "2 1"], ["LINE2", "2 3"]).replace("L:P", "L:D_SMAJ"),
    // One pole as KiCad 9 writes it, the other as KiCad 10.
    part("D2", "15 15", ["GND", "0 2"], ["DC", "2 1"], ["AC1", "0 5"], ["AC2", "2 5"])
      .replace(/(?<=pad "1" .*?)\(net/, '(pinfunction "-") $&')
      .replace(/(?<=pad "2" .*?)\(net/, '(pinfunction "+_2") $&'),
  ];
  const board = boardOf(edge, ...parts, filled("GND", "B.Cu", "p", -5, -10, 45, 30));
  const lacking = (board: BoardFile, net = "LOAD") => returnVias(board, { geometry }, [net], "RS-1");
  // Two vias each go to the transistor and the diode that lead LOAD to ground, as 1.5 A is too
  // much for one. J1 has no ground pad, and Q2 switches another net.
  expect(lacking(board).map(({ near }) => near)).toEqual(["Q1.1", "Q1.1", "D1.1", "D1.1"]);
  // D2 is a bridge rectifier. Its minus pole is where the current of DC comes back, and it is
  // known by the pin's function and not by its number.
  expect(lacking(board, "DC").map(({ near }) => near)).toEqual(["D2.1", "D2.1"]);
  // U1.3 is on ground, too, but it is an input that carries no load, so the vias go to the
  // supply's ground pin alone.
  expect(lacking(board, "MOTOR").map(({ near }) => near)).toEqual(["U1.2", "U1.2"]);
  // By such a pin a module may take a supply as well.
  const fed = padCurrents(board, (net) => (net === "MOTOR" ? { ...row, kind: "power" } : null));
  expect(fed.filter(({ pad }) => pad.startsWith("U1."))).toEqual([]);
  expect(lacking(board, "LINE2").map(({ near }) => near)).toEqual(["D3.1"]);
  // For the ground itself the vias of all nets add up: two each for Q1, D1, D2 and U1 and one for
  // the protection diode D3 make 9.
  expect([lacking(board, "GND").length, lacking(board, "OTHER").length]).toEqual([9, 0]);
  const { board: after } = copperOps(board, lacking(board), { ...own, geometry }, {});
  // Ways and vias that were drawn are found again on the next run, which keeps a repeated step
  // from adding more.
  expect(lacking(after)).toEqual([]);
  // Half of the current flows through each.
  const widths = copperItems(after).flatMap(({ kind, width }) => (kind === "segment" ? width : []));
  expect(unique(widths)).toEqual([0.25]);
});

it("knows all that a driver returns by pads of one number, as an exposed one with holes in it has", () => {
  const types = ["power_in", "power_in", "power_in", "passive"];
  const driver = part("U1", "0 0", ["+12V", "0 0"], ["GND", "0 2"], ["GND", "0 4"], ["MOTOR", "2 1"])
    .replace(/\(net/g, () => `(pintype "${types.shift()}") (net`)
    .replace('(pad "3"', '(pad "2"');
  const board = boardOf(edge, driver, part("J1", "9 0", ["MOTOR", "0 0"], ["+12V", "0 2"], ["GND", "0 4"]));
  const rows = new Map([row("load", "high-current", ["MOTOR"], { current: 3 })].map((each) => ["MOTOR", each]));
  const rowOf = (net: string) => rows.get(net);
  const [back] = drivenReturns(board, "GND", rowOf, padCurrents(board, rowOf));
  // The two ground pads both carry the number 2 now, so they are one entry with the whole 3 A.
  // Counting them apart would share the current and ask for too little at each.
  expect([back!.amps, [...back!.pads]]).toEqual([3, [["U1.2", 3]]]);
});

it("takes a load between two of a driver's lines once, as what goes out by one comes back by the other", () => {
  const lines = ["M1", "M2", "M3", "M4"];
  // Builds a driver with four outputs and the connectors that are given, and returns the amps that
  // go in by its supply pin U1.1. The expression looks ahead to the net's name to make the lines
  // outputs and the other pads power inputs.
  const taken = (description: string, ...terminals: string[][]) => {
    const pads = ["+12V", "GND", ...lines].map((net, i): [string, string] => [net, `0 ${2 * i}`]);
    const driver = part("U1", "0 0", ...pads)
      .replace(
        /\(net(?=.*?"(.+?)")/g,
        (found, net) => `(pintype "${lines.includes(net) ? "output" : "power_in"}") ${found}`,
      )
      .replace("(pad", `(property "Description" "${description}") (pad`);
    const ends = terminals.map((nets, k) =>
      part(`J${k + 1}`, `${9 * k + 9} 0`, ...nets.map((net, j): [string, string] => [net, `0 ${2 * j}`])),
    );
    const load = row("load", "high-current", lines, { current: 2 });
    const known = padCurrents(boardOf(edge, driver, ...ends), (net) => (lines.includes(net) ? load : rows.get(net)));
    return known.find(({ pad }) => pad === "U1.1")?.amps;
  };
  // Read by `taken` when it is called, not when it is defined, so it may stand below it. The 9 A
  // are what the supply can give to everything on it, more than the driver takes.
  const rows = new Map([["+12V", row("supply", "power", ["+12V"], { current: 9 })]]);
  // Each line is rated 2 A. Two loads between two lines each take 4 A, and a stepper driver with
  // all four lines on one plug counts the same way. A high-side switch feeds four loads, which
  // makes 8 A, and so does a stepper driver whose lines each have a ground beside them.
  expect([
    taken("", ["M1", "M2"], ["M3", "M4"]),
    taken("Stepper driver", [...lines, "ANOTHERS"]),
    taken("High-side switch", [...lines, "ANOTHERS"]),
    taken("Stepper driver", ["M1", "GND"], ["M2", "GND"], ["M3", "GND"], ["M4", "GND"]),
  ]).toEqual([4, 4, 8, 8]);
});

it("leaves parts alone that people have routed, and serves those that lack a connection, or all that the router joined", () => {
  const parts = [0, 10, 20, 30].map((x, i) => part(`U${i + 1}`, `${x} 5`, ["A", "0 0"]));
  const ways = (routed: boolean): CopperOp[] => [
    { op: "track", net: "A", path: [{ layer: "F.Cu", points: [[0, 5], [10, 5]] }], routed }, // biome-ignore format: ends
  ];
  // Draws the track from U1 to U2, as the router's or as a person's, and lists which of the first
  // three parts may be served. `count` says how many parts the net has in all.
  const served = (routed: boolean, count = 3) => {
    const { board } = copperOps(boardOf(edge, ...parts.slice(0, count)), ways(routed), settings(), {});
    return ["U1", "U2", "U3"].filter((ref) => isServed(board, ref));
  };
  // By hand, one of two connections is drawn, so U1 and U2 are taken as finished and U3 alone
  // still needs one. With four parts it is one of three, and the drawn part of the net no longer
  // counts as a decision.
  expect([served(false), served(true)]).toEqual([["U3"], ["U1", "U2", "U3"]]);
  // Somebody has only begun.
  expect(served(false, 4)).toEqual(["U1", "U2", "U3"]);
});

it("stands vias at a converter's ground, its nearest capacitor's and its diode's, but where copper leads to one beside", () => {
  const kinds = new Map<string | null, ClassRow["kind"]>([
    ["SW", "switching"],
    ["VIN", "power"],
  ]);
  const own = settings();
  // The supply feeds others, too: the converter's own current is that of its coil.
  const rows = new Map(
    [...kinds].map(([net, kind]) => [net, row(net!, kind, [net!], { current: net === "SW" ? 0.5 : 5 })]),
  );
  const geometry = (net: string | null) => {
    return { ...own.geometry(net), kind: kinds.get(net) ?? null, row: rows.get(net) ?? null };
  };
  const parts = [
    part("U1", "10 5", ["SW", "0 2"], ["VIN", "0 -2"], ["GND", "0 0"]),
    part("C1", "13 3", ["VIN", "0 0"], ["GND", "0 2"]),
    part("C2", "15 3", ["VIN", "0 0"], ["GND", "0 2"]),
    part("D1", "10 9", ["SW", "0 0"], ["GND", "2 0"]),
  ];
  const plane = filled("GND", "B.Cu", "p", -5, -10, 45, 30);
  const lacking = (nets: string[], ...more: string[]) =>
    returnVias(boardOf(edge, ...parts, plane, ...more), { geometry }, nets, "RS-1").map(({ near }) => near);
  // One via each is enough, as the coil's 0.5 A counts and not the 5 A of the whole supply. C2 has
  // the same nets as C1 but stands 2 mm farther from the converter and isn't part of the loop.
  expect([lacking(["SW"]), lacking(["OTHER"])]).toEqual([["U1.3", "C1.2", "D1.2"], []]);
  // The via is 1.5 mm from both U1's ground and C1's, but the track leads to C1 alone. So C1 is
  // served and U1 still lacks one, although it stands just as near.
  const beside = [via("GND", "11.5 5"), track("GND", "11.5 5", "13 5")];
  expect(lacking(["VIN"], ...beside)).toEqual(["U1.3"]);
});

it.each([
  ["a via", "B.Cu", track("A", "1 0.15", "1 3", { width: 0.5 })],
  ["a track", "F.Cu", track("A", "3.05 -3", "3.05 0.07")],
])("draws %s to a plane as it was found, past other copper of the net", (_, layer, beside) => {
  // For the track the pour is on the pad's own layer and begins 3 mm to the right, so A has to run
  // there. For the via it lies below the pad on B.Cu and covers the whole board.
  const start = layer === "F.Cu" ? 3 : -5;
  const board = boardOf(
    edge,
    part("U1", "0 0", ["A", "0 0", 0.6]),
    beside,
    filled("A", layer, "p", start, -10, 45, 30),
  );
  const { spec, rules } = stepSpec(namedStep(["A"], [], null), emptyLayout(), settings(), board);
  const { routed } = routeStep(board, spec, rules);
  const { board: after } = copperOps(board, routedOps({ routed }, "RS-1") as CopperOp[], settings(), {});
  // One way is found, and once it is drawn the net is a single piece. Were its end pulled to the
  // other copper of A nearby instead, the plane could stay unconnected.
  expect([routed.length, connectivity(after, ["A"]).islands.get("A")?.length]).toEqual([1, 1]);
});

it("tells and draws what the router found", () => {
  const line: RoutedConnection = { net: "S", from: "U1.1", to: "U2.1", path: [], length: 5, vias: 0 };
  const pair: NonNullable<RoutedConnection["pair"]> = {
    nets: ["P", "N"],
    layer: "F.Cu",
    centre: [],
    from: ["U1.1", "U1.2"],
    to: ["U2.1", "U2.2"],
    necked: true,
  };
  // Made by hand to hold every kind of result at once: a coupled pair, a drop to a plane with one
  // via less than wanted, a way that is blocked, pads without copper on the step's layers, and two
  // connections for which the time ran out.
  const result = {
    routed: [
      { ...line, net: "P", pair },
      { ...line, net: "N", coupled: "P" },
      { ...line, to: "", vias: 2, drop: [1, 2] as Point, more: [{ path: [], drop: [3, 4] as Point }], wanted: 3 },
    ],
    failed: [
      { net: "X", from: "U1.9", to: "U2.9", why: "no path", obstacles: ["a", "b", "c", "d"] },
      ...["C1.2", "C2.2"].map((from) => ({ net: "G", from, to: "", why: "", obstacles: [], offLayers: from })),
      ...["Y", "Z"].map((net) => ({ net, from: "U1.1", to: "U2.1", why: "", obstacles: [], late: true as const })),
    ],
    ripped: 2,
    states: 9,
  };
  const { centre: center, ...ends } = pair;
  // The pair becomes one operation, taken from the half that carries `pair`, and the coupled half
  // adds none. The drop at U1.1 becomes two tracks, one for itself and one for its entry in
  // `more`.
  expect(routedOps(result, "RS-1")).toEqual([
    { op: "pair", ...ends, center, group: "RS-1" },
    { op: "track", net: "S", path: [{ via: [1, 2] }], from: "U1.1", group: "RS-1", routed: true },
    { op: "track", net: "S", path: [{ via: [3, 4] }], from: "U1.1", group: "RS-1", routed: true },
  ]);
  // Three routed and five failed connections make the 8. Failures are told in groups by their
  // reason, and the list of what stands near is cut after three.
  expect(routeNotes(namedStep(["S", "P", "N"], [], null), result)).toEqual([
    "route_step nets (3 nets): 3 of 8 connections drawn (1 to its plane by a via; 1 pair coupled), 2 vias; 2 connections removed and drawn again.",
    "S at U1.1: its current asks for 3 vias to the plane, and there is room for 2.",
    "Left open, as the step’s time was over before all ways were tried for them (call route_step again): Y U1.1 → U2.1; Z U1.1 → U2.1.",
    "Not drawn: X U1.9 → U2.9: no path (near: a; b; c).",
    "Not drawn, as these pads have no copper on the step’s layers: C1.2 (G), C2.2 (G).",
  ]);
  const planes = { ...namedStep(["G"], ["B.Cu"], null), kind: "planes" as const };
  const waiting = result.failed.filter(({ net }) => net === "G");
  // A step for planes has no tracks of its own, so pads off its layer are no failure there: the
  // sentence says that later steps will lead them down.
  expect(routeNotes(planes, { ...result, routed: [], failed: waiting, ripped: 0 })).toEqual([
    "route_step nets (G): no tracks to draw on its layers.",
    "Later steps with these pads’ layers lead them to the plane by vias: C1.2 (G), C2.2 (G).",
  ]);
  // The same call would come no farther.
  const lateOf = (...nets: string[]) => {
    // Builds the second note for the given nets with nothing drawn. X failed for good, so with it
    // the advice is to ask for the late nets alone; if all were late, to name fewer; and a single
    // late net gets no advice, as it can't be split further.
    const failed = result.failed.filter(({ net }) => nets.includes(net));
    return routeNotes(namedStep(nets, [], null), { ...result, routed: [], failed })[1];
  };
  expect(lateOf("X", "Y", "Z")).toMatch(/tried for them \(call route_step for these nets alone\): Y /);
  expect(lateOf("Y", "Z")).toMatch(/tried for them \(call route_step with fewer nets\): Y /);
  expect(lateOf("Y")).toMatch(/tried for them: Y /);
  // The numbers fit together: 6.25 less 5 mm gives the skew of 1.25, and 5 less 3.2 as well as
  // 6.25 less 4.45 gives 1.8 mm coupled. Of the two lengths apart the longer one, 4.45, is told.
  const short: RoutedConnection[] = [
    { ...line, net: "D+", apart: "first", single: 3.2, across: ["U1.1", "J1.1"], closes: ["J1.4 (VBUS)"] },
    { ...line, net: "D-", length: 6.25, apart: "second", single: 4.45 },
  ];
  expect(routeNotes(namedStep(["D+", "D-"], [], null), { ...result, routed: short, failed: [], ripped: 0 })).toEqual([
    "route_step nets (2 nets): 2 of 2 connections drawn.",
    "D+/D- U1.1 → U2.1: skew 1.25 mm; coupled 1.8 mm, apart 4.45 mm.",
    expect.stringMatching(/D\+ goes far round from U1\.1 to U2\.1, .* close J1\.4 \(VBUS\): place U2 /),
    expect.stringMatching(
      /^D\+\/D- U1\.1 → U2\.1 goes far round the pair’s own tracks U1\.1 → J1\.1, .*: turn U2 or J1, or swap /,
    ),
  ]);
  // Two ways of a pair that run apart, one where 22 mm side by side would have been possible and
  // one where no such way was found. The note has to word both.
  const parted = [22, null].map((coupled) => ({ ...line, parted: { other: "D-", length: 6, coupled } }));
  expect(routeNotes(namedStep(["S"], [], null), { ...result, routed: parted, failed: [] })[1]).toMatch(
    /side by side .*: S\/D- U1\.1 → U2\.1 5 and 6 mm \(22 mm side by side\); .* \(no way side by side\)\.$/,
  );
  // Each half of a terminator, or a resistor in series, stands on one line alone.
  const led = (net: string, to: string, length: number, how = {}) => ({ ...line, net, to, length, ...how });
  // P runs 37.6 mm by itself to its resistor, which is told as 38, and N's 8 mm are short enough
  // to pass. The last one is coupled and counts for neither. A pair that may part is left alone
  // altogether.
  const lines = [led("P", "R1.1", 37.6), led("N", "R2.1", 8), led("N", "U2.2", 40, { coupled: "P" })];
  const { spec } = stepSpec(namedStep(["P", "N"], [], null), emptyLayout(), settings(), null);
  const alone = (mayPart: boolean) =>
    aloneNote(lines, { ...spec, pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.2, mayPart }] });
  expect([alone(false), alone(true)]).toEqual([expect.stringMatching(/: P U1\.1 → R1\.1 \(38 mm\)\.$/), null]);
  const board = boardOf();
  expect(untriedNote(namedStep(["S"], [], null), ["F.Cu"], board)).toMatch(/on F\.Cu alone, since .* B\.Cu among/);
  expect(untriedNote(namedStep(["S"], [], null), ["F.Cu", "In1.Cu", "In2.Cu", "B.Cu"], board)).toBeNull();
  // The result is the same as before, but now the step allows two vias, so the budget is named as
  // the reason for the missing third and not the lack of room.
  const budgeted = routeNotes(namedStep(["S"], [], 2), result);
  expect(budgeted[1]).toMatch(/asks for 3 vias to the plane, and the step’s via budget allows 2\.$/);
  // What the router would have done within the budget: 63.9 mm through the plane on B.Cu, told as
  // 64. It explains why a way with six vias was kept where two are allowed.
  const fewer = { vias: 2, inPlane: 63.9, layers: ["B.Cu"] };
  const many = { ...result, routed: [{ ...line, vias: 4 }, { ...line, vias: 6, fewer }, result.routed[2]!] };
  expect(routeNotes(namedStep(["S"], [], 2), many)[1]).toMatch(
    /budget of 2 per connection, .*: S U1\.1 → U2\.1 \(4\); S U1\.1 → U2\.1 \(6; with 2 it would cut 64 mm into the plane on B\.Cu\)\.$/,
  );
});

it("tells the ways that go far round", () => {
  const way = (net: string, ...points: [number, number][]) => ({
    ...{ net, from: "R1.1", to: "R2.1", vias: 0 },
    path: [{ layer: "F.Cu", points }],
    length: lineLength(points),
  });
  // A takes 30 + 8 + 30 = 68 mm for ends that are 8 mm apart, B takes 9 + 8 + 9 = 26. Among
  // ordinary connections A alone is worth telling.
  const round = way("A", [0, 0], [0, 30], [8, 30], [8, 0]);
  const less = way("B", [0, 0], [0, 9], [8, 9], [8, 0]);
  expect(roundaboutNote([round, less])).toMatch(/: A R1\.1 → R2\.1 \(68 mm for 8\)\.$/);
  // The same 26 mm are too much at a crystal, so B is told as soon as one of its ends is Y1.
  expect(roundaboutNote([{ ...less, to: "Y1.1" }])).toMatch(/: B R1\.1 → Y1\.1 \(26 mm for 8\)\.$/);
  // One that the call has asked for before all others.
  expect(roundaboutNote([less], undefined, [less.from, less.to])).toMatch(/: B R1\.1 → R2\.1 \(26 mm for 8\)\.$/);
});

it.each([
  [
    true,
    /^These ways go far round what .* \(\d+ mm for 3; one of 3 mm would run through the ground below RF on In1\.Cu\)\.$/,
  ],
  [false, null],
])("tells what a way goes far round where a short one is free: a line that is controlled (%s)", (controlled, told) => {
  const ends = ["U1", "Y1"].map((ref, i) => part(ref, `${3.5 + 3 * i} 0`, ["A", "0 0", 1, THROUGH]));
  const board = boardOf(edge, ...ends, track("RF", "5 -9", "5 6"), filled("GND", "In1.Cu", "p", -5, -10, 45, 30));
  const own = settings();
  const geometry = (net: string | null) => ({ ...own.geometry(net), controlled: controlled && net === "RF" });
  // In1.Cu is the only layer, and it holds the ground below RF. The straight way of 3 mm from x =
  // 3.5 to 6.5 crosses that ground at x = 5, which is free of tracks but closed once the line is
  // controlled.
  const step = namedStep(["A"], ["In1.Cu"], null);
  const { spec, rules } = stepSpec(step, emptyLayout(), { ...own, geometry }, board);
  // `shortWays` searches again for the ways that came out long, to find what kept them from the
  // short one. Without the controlled line the first search takes the 3 mm at once, and there is
  // nothing to tell.
  const note = roundaboutNote(routeStep(board, spec, rules).routed, shortWays(board, spec, rules));
  expect(note).toEqual(told && expect.stringMatching(told));
});
