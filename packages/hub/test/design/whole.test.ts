import { rejoinedNote, routeAgain, routeWhole } from "@gavrovesk/hub/design/pcbedit/whole";
import { copperItems } from "@gavrovesk/kicad/route";
import type { RoutedConnection, RouteStepSpec } from "@gavrovesk/kicad/steproute";
import type { Point } from "@gavrovesk/protocol/point";
import { expect, it, vi } from "vitest";
import { boardOf, filled, part, track, via } from "../../../kicad/test/copper.js";

/**
 * Ends, length and via count are the same whatever the points are, so a test that needs true ends
 * or an own via count has to spread its own values over the result.
 */
const line = (net: string, ...points: Point[]): RoutedConnection => ({
  ...{ net, from: "U1.1", to: "U2.1", length: 1, vias: 0 },
  path: [{ layer: "F.Cu", points }],
});
/**
 * The outline spans x from -5 to 25 and y from -10 to 10. J1 at 0, 0 and J2 at 20, 0 both have a
 * GND pad, so GND is whole just when the copper passed in as items joins these two.
 */
const ground = (...items: string[]) =>
  boardOf(
    '(gr_rect (start -5 -10) (end 25 10) (layer "Edge.Cuts"))',
    ...[part("J1", "0 0", ["GND", "0 0"]), part("J2", "20 0", ["GND", "0 0"])],
    ...items,
  );
/**
 * One fill over the whole outline, which joins J1 with J2.
 */
const all = filled("GND", "F.Cu", "all", -5, -10, 25, 10);
/**
 * Two fills with a gap from x = 8 to x = 12. J1 lies in the left one and J2 in the right one, so
 * GND falls into two pieces. A track at x = 10 runs through the middle of that gap.
 */
const parted = [filled("GND", "F.Cu", "left", -5, -10, 8, 10), filled("GND", "F.Cu", "right", 12, -10, 25, 10)];
const whole = ground(all);
const halves = ground(...parted);
/**
 * What a search answers that found nothing and lost nothing; tests spread it and put in what they
 * need.
 */
const none = { routed: [], failed: [], ripped: 0, states: 0 };
/**
 * A step without a limit on vias, without widths or directions of its own. The same function goes
 * in as specOf beside route and draw, where the code under test uses it to make the specs of its
 * further searches.
 */
const specOf = (nets: string[]): RouteStepSpec => ({
  ...{ nets, layers: ["F.Cu"], viaBudget: null, refs: [] },
  ...{ geometry: new Map(), direction: new Map(), cost: { bend: 0, via: 0, against: 1 } },
});

it("takes out only the route that cuts a plane apart, and looks for no way round one that is everywhere", async () => {
  // The short one lies nearer to both halves than the one that parts them.
  const routed = [line("SHORT", [7, 0], [9, 0]), line("LONG", [10, -10], [10, 10])];
  // Counts the ordinary searches alone. A second one would mean that another way was sought for
  // LONG, which is pointless as the plane lies everywhere inside the outline.
  let searches = 0;
  const result = await routeWhole(whole, specOf(["SHORT", "LONG"]), {
    route: async (_, { cutOff }) => {
      // A search with cutOff asks for a way to join the cut-off pads to their plane again. Finding
      // none leaves taking out a route as the way to heal the plane.
      if (cutOff) return none;
      searches++;
      return { ...none, routed };
    },
    // The board is cut exactly when LONG is among the routes, so trying boards without one or the
    // other can show which is to blame.
    draw: async (routes) => (routes.includes(routed[1]!) ? halves : whole),
    specOf,
  });
  expect(result.routed).toEqual([routed[0]]);
  expect(result.failed).toMatchObject([{ net: "LONG", why: expect.stringMatching(/^its way cuts GND apart at J/) }]);
  expect(searches).toBe(1);
});

// Both runs have the same routes and the same cut, and differ just in the time allowed. With time
// enough LONG alone is blamed and SHORT stays. Without it neither can be cleared, so both are
// given up as late, and neither is said to cut GND.
it("names no cut as the reason where the time was over before it was known which route made it", async () => {
  const routed = [line("SHORT", [7, 0], [9, 0]), line("LONG", [10, -10], [10, 10])];
  const reasonsWith = async (until: number) => {
    let now = 0;
    // Time stands still but for the drawing of boards, which makes the run independent of how fast
    // the machine is.
    const clock = vi.spyOn(Date, "now").mockImplementation(() => now);
    try {
      const { failed } = await routeWhole(
        whole,
        { ...specOf(["SHORT", "LONG"]), until },
        {
          route: async (_, { cutOff }) => (cutOff ? none : { ...none, routed }),
          draw: async (routes) => {
            // A board costs one unit of time. With until at 1 the time is over after the first
            // board, which shows the cut but not its cause; with 99 there is room to try the
            // routes apart.
            now++;
            return routes.includes(routed[1]!) ? halves : whole;
          },
          specOf,
        },
      );
      return failed.map(({ net, why, late = false, cuts }) => [net, late, cuts, why]);
    } finally {
      // Restored also where the write-up above fails, as the spy would otherwise hold the clock
      // still for later tests.
      clock.mockRestore();
    }
  };
  expect(await reasonsWith(99)).toEqual([["LONG", false, "GND", expect.stringMatching(/^its way cuts GND apart/)]]);
  const late = [true, undefined, expect.stringMatching("time was over")];
  expect(await reasonsWith(1)).toEqual([
    ["SHORT", ...late],
    ["LONG", ...late],
  ]);
});

it("loses none of many routes that lie nearer to a cut than the one that made it", async () => {
  // Twenty short routes from x = 7 to x = 9, at y = 0, 0.25 and so on up to 4.75. They end beside
  // the gap or in it, so a choice by distance alone would suspect them before LONG.
  const near = Array.from({ length: 20 }, (_, i) => line(`N${i}`, [7, i / 4], [9, i / 4]));
  const routed = [...near, line("LONG", [10, -10], [10, 10])];
  const nets = routed.map(({ net }) => net);
  const result = await routeWhole(whole, specOf(nets), {
    // Answers just for the nets asked, so that a further search for fewer nets doesn't bring LONG
    // back by itself.
    route: async (_, { cutOff, nets }) =>
      cutOff ? none : { ...none, routed: routed.filter(({ net }) => nets.includes(net)) },
    draw: async (routes) => (routes.some(({ net }) => net === "LONG") ? halves : whole),
    specOf,
  });
  expect([result.routed.length, result.failed.map(({ net }) => net)]).toEqual([20, ["LONG"]]);
});

// The three routes are all on net A, so the net can't decide what goes. LONG's counterpart here
// runs along x = 10: the tap that ends at 10, 0 lies on it and would hang in the air without it,
// while the one that ends at 9, 1 doesn't touch it.
it("takes out with a route what ends on its track, and nothing that ends elsewhere", async () => {
  const long = line("A", [10, -10], [10, 10]);
  // A tap starts at x = 7 on the height of its end and has a track as its target instead of a pad.
  // For 10, 0 the target reads "the track at 10, 0".
  const tap = (...to: Point): RoutedConnection => ({
    ...line("A", [7, to[1]], to),
    ...{ from: "U3.1", to: `the track at ${to.join(", ")}`, onto: { to: "zone" } },
  });
  const [onLong, elsewhere] = [tap(10, 0), tap(9, 1)];
  const { routed } = await routeWhole(whole, specOf(["A"]), {
    route: async (_, { cutOff }) => (cutOff ? none : { ...none, routed: [onLong, elsewhere, long] }),
    draw: async (routes) => (routes.includes(long) ? halves : whole),
    specOf,
  });
  expect(routed).toEqual([elsewhere]);
});

// Just N cuts the plane, yet P has to go with it, as half a pair is of no use. The first round
// marks the two as coupled, the second as the first and second of a pair that runs apart; both
// markings have to be followed.
it("takes both tracks of a pair out where one cuts a plane apart, also of one that runs uncoupled", async () => {
  const [p, n] = [line("P", [7, 0], [9, 0]), line("N", [10, -10], [10, 10])];
  for (const routed of [
    [
      { ...p, pair: {} as never },
      { ...n, coupled: "P" },
    ],
    [
      { ...p, apart: "first" as const },
      { ...n, apart: "second" as const },
    ],
  ]) {
    const result = await routeWhole(whole, specOf(["P", "N"]), {
      route: async (_, { cutOff }) => (cutOff ? none : { ...none, routed }),
      draw: async (routes) => (routes.includes(routed[1]!) ? halves : whole),
      specOf,
    });
    // P is told as failed as well, though its own way harmed nothing.
    expect([result.routed, result.failed.map(({ net }) => net)]).toEqual([[], ["P", "N"]]);
  }
});

// C was lost before and A is given up on purpose, so both are searched again while B and the
// rejoining via stay as they are.
it("draws some nets of a step again with what it lacks, beside its other routes", async () => {
  const [via, a, b] = ["GND", "A", "B"].map((net, i) => line(net, [0, i], [9, i])) as [
    RoutedConnection,
    RoutedConnection,
    RoutedConnection,
  ];
  const lost = { ...{ net: "C", from: "U1.3", to: "U2.3", why: "no path" }, obstacles: [] };
  const before = { ...none, routed: [a, b], rejoined: [via], drawn: [via, a, b], failed: [lost], board: whole };
  // The new ways lie at y = 5 for C and y = 6 for A, away from the old ones at 0, 1 and 2, so old
  // and new can't be taken for each other.
  const instead = ["C", "A"].map((net, i) => line(net, [0, 5 + i], [9, 5 + i]));
  const boards: (readonly RoutedConnection[])[] = [];
  const result = await routeAgain(before, ["A"], specOf(["A", "B", "C"]), {
    route: async (_, { nets, lostAt }) => {
      // The lost net comes before the one named in the call. One connection was missing before,
      // and that count is handed on as lostAt, so a try that loses as many can be stopped early.
      expect([nets, lostAt]).toEqual([["C", "A"], 1]);
      return { ...none, routed: instead };
    },
    draw: async (routes) => {
      boards.push(routes);
      return whole;
    },
    specOf,
  });
  // The first board is the one to search on, with A's old route taken off and the via and B kept.
  // The second has the new routes added behind them.
  expect(boards).toEqual([[via, b], [via, b, ...instead]]); // biome-ignore format: a line for each
  expect(result).toMatchObject({ routed: [b, ...instead], drawn: [via, b, ...instead], rejoined: [via], failed: [] });
});

// The search here loses one connection in each case. With lostAt at 1 that is already too many, so
// no board is drawn; with 2 the try may still win and is drawn.
it("draws nothing of a further try that can't win any more, or has no time left", async () => {
  const routed = [line("SHORT", [7, 0], [9, 0])];
  const failed = [{ net: "LONG", from: "J1.1", to: "J2.1", why: "no path", obstacles: [] }];
  const boardsFor = async (more: Partial<RouteStepSpec>) => {
    let boards = 0;
    const { isGivenUp = false } = await routeWhole(
      whole,
      { ...specOf(["SHORT", "LONG"]), ...more },
      {
        route: async () => ({ ...none, routed, failed }),
        draw: async () => {
          boards++;
          return whole;
        },
        specOf,
      },
    );
    return [isGivenUp, boards > 0];
  };
  // An until of 0 is long past by the real clock. It ends a try that has a lostAt to beat, but not
  // one without, which has to give a result in any case.
  expect(await boardsFor({ lostAt: 1 })).toEqual([true, false]);
  expect(await boardsFor({ lostAt: 2 })).toEqual([false, true]);
  expect(await boardsFor({ lostAt: 2, until: 0 })).toEqual([true, false]);
  expect(await boardsFor({ until: 0 }), "the first one stands").toEqual([false, true]);
});

it.each([true, false])(
  "gives a pad its via first where none fits beside the route that cuts it off: %s",
  async (helps) => {
    // LONG runs along x = 10 between two pads of its own, R0 and R1, and parts J1 from J2.
    const across = line("LONG", [10, -9], [10, 9]);
    // A GND connection without a second pad: it leaves J2.1 at 20, 0 and ends in a via at 19, 0.
    const drop = { ...line("GND", [20, 0], [19, 0]), from: "J2.1", to: "", drop: [19, 0] as Point, vias: 1 };
    const ends = ["10 -9", "10 9"].map((at, i) => part(`R${i}`, at, ["LONG", "0 0"]));
    const open = ground(...ends, all);
    const result = await routeWhole(open, specOf(["LONG"]), {
      // The flag ahead has to be looked at first, as it can come together with cutOff. A plain
      // cutOff search finds nothing beside LONG, and that leads to the try with the via set first.
      route: async (_, { cutOff, ahead }) => ({ ...none, routed: ahead ? [drop] : cutOff ? [] : [across] }),
      draw: async (routes) => {
        if (!routes.includes(across)) return open;
        // The via heals the plane just when helps is true. Otherwise the board stays parted
        // although the via is there.
        return ground(...ends, track("LONG", "10 -9", "10 9"), ...(helps && routes.includes(drop) ? [all] : parted));
      },
      specOf,
    });
    const { routed, rejoined, failed, drawn } = result;
    // In vain, it goes again.
    expect([routed, rejoined, failed.length]).toEqual(helps ? [[across], [drop], 0] : [[], [], 1]);
    // The via stands before the route it was set for. Where it doesn't help, neither is left on
    // the board.
    expect(drawn).toEqual(helps ? [drop, across] : []);
  },
);

// The old copper at J2 is a track to 19, 0, one to 20, 1 and a via at 18, 0. The new connection
// runs from 20, 0 to 18, 0, over the first track and onto the old via.
it("lets no old way to a plane give way any more where a via set before the routes takes it", async () => {
  const across = line("LONG", [10, -9], [10, 9]);
  const drop = { ...line("GND", [20, 0], [18, 0]), from: "J2.1", to: "", drop: [18, 0] as Point, vias: 1 };
  const ends = ["10 -9", "10 9"].map((at, i) => part(`R${i}`, at, ["LONG", "0 0"]));
  const open = ground(...ends, track("GND", "20 0", "19 0"), track("GND", "20 0", "20 1"), via("GND", "18 0"), all);
  // At first all of the copper items may be moved aside by a route.
  const yielding = copperItems(open).map(({ uuid }) => uuid);
  const asked: (readonly string[] | undefined)[] = [];
  await routeWhole(
    open,
    { ...specOf(["LONG"]), yielding },
    {
      async route(_, { cutOff, ahead, yielding }) {
        if (cutOff) return { ...none, routed: ahead ? [drop] : [] };
        asked.push(yielding);
        return { ...none, routed: [across] };
      },
      draw: async (routes) =>
        routes.includes(across) && !routes.includes(drop)
          ? ground(...ends, track("LONG", "10 -9", "10 9"), ...parted)
          : open,
      specOf,
    },
  );
  // The second search comes after the via is set. Of the old items just the track to 20, 1 may
  // still yield, as the new connection doesn't use it. Later searches aren't looked at.
  expect(asked.slice(0, 2)).toEqual([yielding, ["20 0>20 1"]]);
});

it.each([true, false])(
  "looks for a pad's via together with the lines at its part where the one set before them bars their way: %s",
  async (helps) => {
    // LONG is the line that cuts GND. NEAR starts at J2, the part whose GND pad gets cut off,
    // which makes it one of the lines to be searched along with the via.
    const across = line("LONG", [10, -9], [10, 9]);
    const near = { ...line("NEAR", [12, -9], [12, 9]), from: "J2.2", to: "R3.1" };
    const drop = { ...line("GND", [20, 0], [19, 0]), from: "J2.1", to: "", drop: [19, 0] as Point, vias: 1 };
    // The same pad's via in another place, at 20, 1 instead of 19, 0. It is what the joint search
    // finds.
    const aside = { ...drop, drop: [20, 1] as Point };
    const pads = ["10 -9", "10 9", "12 -9", "12 9"].map((at, i) => part(`R${i}`, at, [i < 2 ? "LONG" : "NEAR", "0 0"]));
    let set: readonly RoutedConnection[] = [];
    const { drawn, failed } = await routeWhole(ground(...pads, all), specOf(["LONG", "NEAR"]), {
      async route(_, { nets, cutOff, ahead }) {
        const found = [across, near].filter(({ net }) => nets.includes(net));
        // Both flags together ask for a via by itself, which is the one at 19, 0. With ahead
        // alone, on the next line, the via is sought together with the lines and lands at 20, 1.
        if (cutOff) return { ...none, routed: ahead ? [drop] : [] };
        if (ahead) return { ...none, routed: [aside, ...found] };
        // The via at 19, 0 bars LONG in both runs. The one at 20, 1 does so just when helps is
        // false, and then LONG is lost however the via is set. NEAR gets through in any case.
        const isBarred = set.includes(drop) || (set.includes(aside) && !helps);
        const routed = found.filter((way) => way === near || !isBarred);
        const left = found.filter((way) => !routed.includes(way));
        return { ...none, routed, failed: left.map((way) => ({ ...way, why: "no path", obstacles: [] })) };
      },
      async draw(routes) {
        set = routes;
        // Only the via at 20, 1 keeps GND whole beside LONG, so a result with LONG and the other
        // via would show as cut.
        const isCut = routes.includes(across) && !routes.includes(aside);
        const tracks = [across, near].filter((way) => routes.includes(way));
        const drawn = tracks.map(({ net }) =>
          net === "LONG" ? track(net, "10 -9", "10 9") : track(net, "12 -9", "12 9"),
        );
        return ground(...pads, ...drawn, ...(isCut ? parted : [all]));
      },
      specOf,
    });
    // Where it helps, the via comes first and nothing is lost. Otherwise the via is taken back as
    // well, and NEAR stays alone.
    expect([drawn, failed.map(({ net }) => net)]).toEqual(helps ? [[aside, across, near], []] : [[near], ["LONG"]]);
  },
);

it("names no via as in the way that was set for a pad beforehand and is taken back", async () => {
  const across = line("LONG", [10, -9], [10, 9]);
  const drop = { ...line("GND", [20, 0], [19, 0]), from: "J2.1", to: "", drop: [19, 0] as Point, vias: 1 };
  const { net, from, to } = across;
  // A failure that blames the via at 19, 0. That via is just on the board for a try, so its name
  // would mislead once it is gone.
  const hemmed = { net, from, to, why: "no path", obstacles: ["via at 19, 0 (GND)"], closedBy: ["GND"] };
  // The pads are called U1 and U2 here, so that they match the ends U1.1 and U2.1 which the route
  // carries.
  const ends = ["10 -9", "10 9"].map((at, i) => part(`U${i + 1}`, at, ["LONG", "0 0"]));
  let isLed = false;
  const { failed, drawn } = await routeWhole(ground(...ends, all), specOf(["LONG"]), {
    async route(_, { cutOff, ahead }) {
      // Stays true once a via was sought ahead, so that the ordinary searches from then on run
      // into it. The flag may be missing, hence the comparison with true.
      isLed ||= ahead === true;
      if (ahead) return { ...none, routed: [drop] };
      return cutOff ? none : isLed ? { ...none, failed: [hemmed] } : { ...none, routed: [across] };
    },
    draw: async (routes) =>
      routes.includes(across) ? ground(...ends, track("LONG", "10 -9", "10 9"), ...parted) : ground(...ends, all),
    specOf,
  });
  expect(drawn).toEqual([]);
  // The reason goes back to the cut that was there before the via, and the list of obstacles is
  // emptied. The nets in closedBy are kept.
  expect(failed).toEqual([
    { ...hemmed, why: expect.stringMatching(/^its way cuts GND apart at J/), cuts: "GND", without: [], obstacles: [] },
  ]);
});

// GND belongs to the step itself here, so its pads are to be joined by moving the step's own
// routes instead of giving up LONG at once. This has to happen with the time over as well, as a
// step mustn't end with its own net open unless there is no way.
it.each([
  ["", Number.POSITIVE_INFINITY],
  [", also once its time is over", 0],
])("lets the router move the step's earlier routes to join what they cut off of its own nets%s", async (_, until) => {
  const across = line("LONG", [10, -10], [10, 10]);
  // A way at x = -4, left of J1 and thus beside both pads instead of between them.
  const round = line("LONG", [-4, -10], [-4, 10]);
  const drawn = (isFree: boolean) =>
    routeWhole(
      whole,
      { ...specOf(["GND", "LONG"]), until },
      {
        async route(_, { earlier }) {
          if (!earlier) return { ...none, routed: [across] };
          // The moved list holds places in the earlier routes. Here it says that the new LONG
          // replaces the old one, which must then be gone from the result rather than stand beside
          // its substitute.
          return isFree ? { ...none, routed: [round], moved: [earlier.routes.indexOf(across)] } : none;
        },
        draw: async (routes) => (routes.includes(across) ? halves : whole),
        specOf,
      },
    );
  const { routed, failed } = await drawn(true);
  expect([routed, failed]).toEqual([[round], []]);
  // The failure is told for GND, not for LONG. An until of 0 counts as false here and picks the
  // text about the time.
  expect((await drawn(false)).failed).toMatchObject([
    { net: "GND", why: expect.stringMatching(until ? "open again" : "time was over") },
  ]);
});

it("tells of no connection as failed that a later one has made", async () => {
  const pads = ["0 0", "4 0", "4 8"].map((at, i) => part(`R${i}`, at, ["A", "0 0"]));
  // Two losses towards R1.1: one from a pad, the other from a point on the track from 4, 0 to 4,
  // 8. The second has no pad as its start, so it has to be found by its position.
  const failed = ["R0.1", "the track at 4, 2"].map((from) => ({
    ...{ net: "A", from, to: "R1.1", why: "no path", obstacles: [] },
  }));
  const later = { ...line("A", [0, 0], [4, 4]), from: "R0.1", to: "R2.1" };
  const open = ground(...pads, all);
  const failedOf = async (routed: RoutedConnection[]) => {
    const { failed: left } = await routeWhole(open, specOf(["A"]), {
      route: async (_, { earlier, cutOff }) => ({ ...none, failed, routed: earlier || cutOff ? [] : routed }),
      // The route from 0, 0 meets the track from R1 to R2 at 4, 4, so R0 reaches R1 by way of it.
      // The same board is answered in both runs; what differs is whether the step made a route.
      draw: async () => ground(...pads, track("A", "0 0", "4 4"), track("A", "4 0", "4 8"), all),
      specOf,
    });
    return left;
  };
  expect([await failedOf([later]), await failedOf([])]).toEqual([[], failed]);
});

it.each([true, false])(
  "links a net elsewhere where its nearest pads have no way, or one that cuts: %s",
  async (cuts) => {
    const pads = ["0 0", "4 0", "0 8", "4 8"].map((at, i) => part(`R${i}`, at, ["A", "0 0"]));
    // R0 is joined with R2 and R1 with R3, so a link between R2 and R3 at y = 8 does the same for
    // the net as one between R0 and R1 at y = 0.
    const joints = [track("A", "0 0", "0 8"), track("A", "4 0", "4 8")];
    const board = (...fills: string[]) => ground(...pads, ...joints, ...fills);
    const ends: [Point, Point] = [
      [0, 0],
      [4, 0],
    ];
    const [from, to] = ends.map((at, i) => ({ name: `R${i}.1`, at, layers: ["F.Cu"] }));
    // A route brings its end points in its connection, a failure in ends. Both runs thus tell
    // where the refused link was, one as a way that cuts and the other as no way.
    const near = { ...line("A", ...ends), connection: { net: "A", a: from!, b: to!, length: 4 } };
    const far = line("A", [0, 8], [4, 8]);
    const found = cuts
      ? { ...none, routed: [near] }
      : { ...none, failed: [{ ...near, why: "no path", obstacles: [], ends }] };
    const { routed, failed } = await routeWhole(board(all), specOf(["A"]), {
      // Once A is in blocked, the nearest link is ruled out and the search answers with the far
      // one. The chain ends there, as the far one leaves the plane whole.
      route: async (_, { blocked, cutOff }) => (cutOff ? none : blocked?.has("A") ? { ...none, routed: [far] } : found),
      draw: async (routes) =>
        board(...(routes.includes(near) ? parted : [all]), ...(routes.includes(far) ? [track("A", "0 8", "4 8")] : [])),
      specOf,
    });
    expect([routed, failed]).toEqual([[far], []]);
  },
);

// The 64 routes stand 1/32 apart from x = 9 to just below 11, all within the gap. The board is
// answered as cut whatever is on it, so no single route can be cleared or convicted.
it("has KiCad fill a limited number of boards, however many routes cut a plane apart", async () => {
  const nets = Array.from({ length: 64 }, (_, i) => `N${i}`);
  const routed = nets.map((net, i) => line(net, [9 + i / 32, -10], [9 + i / 32, 10]));
  let boards = 0;
  const result = await routeWhole(whole, specOf(nets), {
    route: async (_, { cutOff }) => (cutOff ? none : { ...none, routed }),
    draw: async () => {
      boards++;
      return halves;
    },
    specOf,
  });
  // One board for each route would be 64. Staying below 40 takes judging them in groups, which is
  // why the reason speaks of a route "or one near it".
  expect(boards).toBeLessThan(40);
  expect([result.routed.length, result.failed.length]).toEqual([0, 64]);
  expect(result.failed[0]!.why).toMatch(/^its way, or one near it, cuts GND apart at J/);
});

it("tells how many vias lead a pad to its plane again", () => {
  // The number of vias alone decides the wording, as the ends stay U1.1 and U2.1.
  const back = (vias: number) => ({ ...line("GND", [0, 0], [1, 0]), vias });
  // With one via for each pad the count is left out. As soon as one pad needs two, the counts are
  // told for all of them. A pad with no via was led to a neighbour by a track, so that neighbour
  // is named instead.
  expect(rejoinedNote([back(1)])).toMatch(/planes; a via leads each there again: U1\.1 \(GND\)\.$/);
  expect(rejoinedNote([back(1), back(2)])).toMatch(
    /; vias lead them .*: U1\.1 \(GND, 1 via\), U1\.1 \(GND, 2 vias\)\.$/,
  );
  expect(rejoinedNote([back(1), { ...back(0), to: "U1.9" }])).toMatch(
    /; a via leads each there again, or a track to a pad beside it: .*, U1\.1 \(GND, on U1\.9\)\.$/,
  );
});

it("tells what is in the way between a net's nearest pads where it can't be linked elsewhere either", async () => {
  const pads = ["0 5", "5 5", "15 5"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0"]));
  // U2 and U3 are joined already, so U1 could be linked to either. The nearest is U2, 5 away, and
  // U3 is 15 away.
  const board = ground(...pads, track("A", "5 5", "15 5"));
  const near = { net: "A", from: "U1.1", to: "U2.1", why: "no path; there is one without C2", obstacles: [] };
  const tried: unknown[] = [];
  const { failed } = await routeWhole(board, specOf(["A"]), {
    route: async (_, { blocked }) => {
      tried.push(blocked!.has("A"));
      if (blocked!.has("A")) return { ...none, failed: [{ ...near, to: "U3.1", why: "no path", closedBy: ["B"] }] };
      return {
        ...none,
        failed: [
          {
            ...near,
            closedBy: ["C"],
            ends: [
              [0, 5],
              [5, 5],
            ],
          },
        ],
      };
    },
    draw: async () => board,
    specOf,
  });
  expect(tried).toEqual([false, true]);
  // The failure keeps the ends and the reason of the nearest pair, which say more than those of
  // the second try. Just the nets that closed the way are put together from both, the first try's
  // in front.
  expect(failed).toMatchObject([{ ...near, closedBy: ["C", "B"] }]);
});
