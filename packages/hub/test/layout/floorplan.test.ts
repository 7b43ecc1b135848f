/*
 * Checks how `proposeFloorplan` divides a board into regions for blocks of parts, and the search
 * beneath it. The tests of the plan state a board, blocks, links and standing parts in millimetres
 * through `plan`, then assert sizes, gaps, positions or the reason given in `why`, not exact
 * layouts where several would do. Single steps such as `grown` and `lacksFor` are also called
 * directly. The last test compares `arrange` with `plainScan`, a slow and simple search that has
 * to give the same boxes on random input, so a change to the cost or the order of the search must
 * be made in both.
 */
import type { BoardBlock, BoardModel } from "@gavrovesk/hub/layout/blocks";
import { type FloorInput, fits, fromBox, proposeFloorplan, rectGap } from "@gavrovesk/hub/layout/floorplan";
import { arrange, type Floor, lacksFor, type Mode, type Site } from "@gavrovesk/hub/layout/floorplan/arrange";
import { overlaps } from "@gavrovesk/hub/layout/floorplan/boxes";
import { grown } from "@gavrovesk/hub/layout/floorplan/grown";
import { chain } from "@gavrovesk/kicad/geometry";
import { areaOf, type Box, boxCorners, centreOf } from "@gavrovesk/protocol/box";
import { distance } from "@gavrovesk/protocol/point";
import { describe, expect, it } from "vitest";
import { random, rounds } from "../../../../testing/kicad.js";

/**
 * Takes a corner and a size, whereas the result holds two corners; y grows downwards in the tests'
 * wording, so y = 0 is the top edge.
 */
const box = (x: number, y: number, width: number, height: number): Box => ({
  x1: x,
  y1: y,
  x2: x + width,
  y2: y + height,
});
/**
 * Closes each box into a ring of edges. Several boxes give one flat list, which lets a cutout be
 * passed together with the outline.
 */
const edgesOf = (...boxes: Box[]) => boxes.flatMap((each) => chain(boxCorners(each), false, true));

/** A block of parts named after it, each of which needs 20 mm². */
const block = (id: string, parts: number, more: Partial<BoardBlock> = {}) =>
  ({
    id,
    name: id,
    kind: "circuit",
    copies: null,
    refs: Array.from({ length: parts }, (_, i) => `${id}${i + 1}`),
    ...more,
  }) as BoardBlock;
const link = (a: string, b: string, weight: number, kind: "signal" | "power" = "signal") => ({
  a,
  b,
  kind,
  nets: [],
  weight,
});
/**
 * A part known by its position alone: with `box` null it has no extent for a region to keep clear
 * of.
 */
const standing = (x: number, y: number) => ({ at: [x, y] as [number, number], box: null, onBoard: true });

/** A small box in the middle of another. */
const centred = (around: Box) => box(...(centreOf(around).map((at) => at - 2) as [number, number]), 4, 4);

/**
 * Everything not given is empty, so a test names only what matters to it. `more` is spread last
 * and can replace the outline too, while the edges stay those of the given width and height.
 */
function plan(width: number, height: number, model: Partial<BoardModel>, more: Partial<FloorInput> = {}) {
  const outline = box(0, 0, width, height);
  return proposeFloorplan({
    model: { blocks: [], copies: [], links: [], apart: [], cool: [], loose: [], ties: new Map(), ...model },
    outline,
    chords: edgesOf(outline),
    keepouts: [],
    parts: new Map(),
    pinned: new Set(),
    ...more,
  });
}

describe("a floorplan", () => {
  // The header is 4 by 50 mm and the board only 30 mm high, so the region has to lie across: 50.5
  // by 6.5 mm. Like other parts still to be placed, the header waits at y = 99, off the board.
  it("gives a long part a region that it fits into", () => {
    const parts = new Map([["header1", { at: [0, 99] as [number, number], box: box(0, 99, 4, 50), onBoard: false }]]);
    const { x1, y1, x2, y2 } = fromBox(plan(80, 30, { blocks: [block("header", 1)] }, { parts }).regions[0]!.box);
    expect([x2 - x1, y2 - y1]).toEqual([50.5, 6.5]);
  });

  // `withLarge` says that chip1 with its large neighbours is 13 mm across. On 40 by 30 mm the
  // shorter side of the region honours that, so the chip can turn; a board 12 mm high cannot give
  // 13 mm, and the block still gets a smaller region.
  it("gives a chip a region as wide as it is with the large parts beside it, whichever way it turns, but on a full board", () => {
    const at: [number, number] = [0, 99];
    const parts = new Map(["chip1", "chip2"].map((ref) => [ref, { at, box: box(0, 99, 5, 5), onBoard: false }]));
    const sizeOn = (width: number, height: number) => {
      const more = { parts, withLarge: new Map([["chip1", 13]]) };
      const { x1, y1, x2, y2 } = fromBox(plan(width, height, { blocks: [block("chip", 2)] }, more).regions[0]!.box);
      return Math.min(x2 - x1, y2 - y1);
    };
    expect(sizeOn(40, 30)).toBeGreaterThanOrEqual(13);
    expect(sizeOn(40, 12)).toBeLessThanOrEqual(10);
  });

  // Two regions for parts of 20 by 15 mm cannot stand side by side on 34 by 24 mm, as 2 × 20 and 2
  // × 15 are both too much. Both are placed only if they may overlap, and the drilled pins of the
  // second part take that away.
  it("lays regions over one another whose parts are on opposite sides of the board, but not where pins go through", () => {
    const parts = (more: object) =>
      new Map(
        ["top1", "under1"].map((ref, i) => {
          // The first part is on the front. Only the second goes to the back and takes `more`,
          // which is where the drilled area comes in.
          const part = { at: [50 * i, 99] as [number, number], box: box(50 * i, 99, 20, 15), onBoard: false };
          return [ref, i === 0 ? part : { ...part, side: "back" as const, ...more }];
        }),
      );
    const blocks = [block("top", 1), block("under", 1)].map((each) => ({ ...each, copies: null }));
    const regionsWith = (more: object) =>
      plan(34, 24, { blocks }, { parts: parts(more) }).regions.map((region) => region.id);
    expect(regionsWith({})).toEqual(["top", "under"]);
    expect(regionsWith({ drilled: box(50, 99, 20, 15) })).toHaveLength(1);
  });

  // The board is only 46 mm wide and `in` and `out` are held at its two ends. If the regions used
  // up all the room, `mid` could end up away from `out`, its only link; their centres have to be
  // less than 15 mm apart.
  it("leaves out some of the regions' room for a block to stand beside what it connects to", () => {
    const blocks = [block("in", 10), block("mid", 8), block("out", 14)];
    const parts = new Map([
      ["in1", standing(1, 15)],
      ["out1", standing(45, 15)],
    ]);
    const links = [link("mid", "out", 8)];
    const { regions } = plan(46, 30, { blocks, links }, { parts, pinned: new Set(parts.keys()) });
    const [mid, out] = ["mid", "out"].map((id) => centreOf(fromBox(regions.find((each) => each.id === id)!.box)));
    expect(distance(mid!, out!)).toBeLessThan(15);
  });

  // relay1 at x = 12 is the anchor and relay2 at x = 88 the pinned terminal. A region drawn to
  // both alike would lie near x = 50; a centre below 30 shows that the anchor wins although it is
  // not pinned.
  it("brings a block's other parts to its key part that is on the board, not to its terminal alone", () => {
    const blocks = [block("relay", 6, { anchor: "relay1" })];
    const parts = new Map([
      ["relay1", standing(12, 20)],
      ["relay2", standing(88, 20)],
    ]);
    const ties = new Map([["relay1", 5]]);
    const { regions } = plan(90, 40, { blocks, ties }, { parts, pinned: new Set(["relay2"]) });
    expect(centreOf(fromBox(regions[0]!.box))[0]).toBeLessThan(30);
    expect(regions[0]!.why).toBe("beside relay1, which is on the board (with 1 more of its parts there)");
  });

  // The connector's box begins at y = 6, so there is a strip between it and the edge. The region
  // must come within 2 mm of it without covering it.
  it("lays a region beside its own connector, not over it, also where that stands a way off the edge", () => {
    const jack = { ...standing(30, 10), box: box(24, 6, 12, 8) };
    const more = { parts: new Map([["jack1", jack]]), edgeParts: new Set(["jack1"]) };
    const { regions } = plan(60, 40, { blocks: [block("jack", 3, { anchor: "jack1" })] }, more);
    expect(rectGap(fromBox(regions[0]!.box), jack.box)).toBeLessThan(2);
    expect(overlaps(fromBox(regions[0]!.box), jack.box)).toBe(false);
  });

  // Several rules meet in one plan. The jack's only part is on the board, so it is listed as
  // placed and gets no region. The small `led` joins `mcu` by a signal link of 1, not `usb` by a
  // supply link of 9. The id `usb` is in `taken`, so that region is called `usb_area`.
  it("leaves what stands, merges small blocks, and follows pinned parts and links", () => {
    const blocks = [block("mcu", 5), block("led", 2), block("usb", 4), block("jack", 1)];
    const links = [
      link("led", "usb", 9, "power"),
      link("led", "mcu", 1),
      link("mcu", "usb", 4),
      link("jack", "mcu", 1),
    ];
    const parts = new Map([
      ["usb1", standing(58, 20)],
      ["jack1", standing(2, 2)],
    ]);
    const more = { parts, pinned: new Set(["usb1"]), edgeParts: new Set(["jack1"]), taken: new Set(["usb"]) };
    const { regions, placed } = plan(60, 40, { blocks, links }, more);
    expect(placed).toEqual([{ id: "jack", blocks: ["jack"], parts: 1 }]);
    expect(regions.map(({ id, blocks, why }) => [id, blocks, why])).toEqual([
      ["mcu", ["mcu", "led"], "next to usb, which it connects to most"],
      ["usb_area", ["usb"], "beside usb1, fixed or at its edge"],
    ]);
    // A gap of 0 means that the region touches or covers the millimetre round the pinned usb1.
    expect(rectGap(fromBox(regions[1]!.box), box(57.5, 19.5, 1, 1))).toBe(0);
  });

  // Three blocks of two parts have the same link of 4 to the radio, and only `sensor` may share
  // its region. `module` has to stay 10 mm away, and `switch` carries a direct link of 3 on to
  // `lamp`, so it goes there instead.
  it("gives a small block no room with a radio that it must keep from, or past which it carries much", () => {
    const blocks = [block("radio", 5, { kind: "rf" }), ...["sensor", "switch", "module"].map((id) => block(id, 2))];
    const links = [
      ...["sensor", "switch", "module"].map((id) => link(id, "radio", 4)),
      { ...link("switch", "lamp", 3), direct: 3 },
    ];
    const apart = [{ a: "module", b: "radio", mm: 10, rule: "LW-402" as const, why: "" }];
    const { regions } = plan(60, 40, { blocks: [...blocks, block("lamp", 4)], links, apart });
    expect(regions.map((region) => region.blocks)).toEqual([["radio", "sensor"], ["module"], ["lamp", "switch"]]);
    // Also where the radio is the smaller one.
    const three = [block("radio", 1, { kind: "rf" }), block("switch", 2), block("lamp", 4)];
    // Takes only the links of `switch`, to the radio and to the lamp. The radio now has one part
    // and is the smaller block, and must still not be merged with the switch.
    const besides = plan(60, 40, { blocks: three, links: [links[1]!, links[3]!] });
    expect(besides.regions.map((region) => region.blocks)).toEqual([["radio"], ["lamp", "switch"]]);
  });

  // On a strip 12 mm high there is little room beside the jack. `near` has the stronger link, 9
  // against 1, and gets it; `far` must then give its distance and not claim to be next to the
  // jack.
  it("says how far a region is from what it connects to most where others have the room next to that", () => {
    const parts = new Map([["jack1", standing(2, 5)]]);
    const blocks = [block("jack", 1), block("near", 9), block("far", 4)];
    const links = [link("jack", "near", 9), link("jack", "far", 1)];
    const { regions } = plan(60, 12, { blocks, links }, { parts, edgeParts: new Set(["jack1"]) });
    expect(regions.map(({ why }) => why)).toEqual([
      "next to jack, which it connects to most",
      expect.stringMatching(/^where the board has room, \d+ mm from jack, which it connects to most$/),
    ]);
  });

  // The pinned socket draws `radio` and `match` to the right edge, while the pinned usb1 and sign1
  // draw `mcu` down and to the left. The link of 9 to the radio is only just above the 8 to usb,
  // and the region still has to end up beside the radio.
  it("brings a region back to what it connects to most, though that is little beside what the whole plan costs", () => {
    const parts = new Map([
      ["sma1", standing(97, 30)],
      ["usb1", standing(50, 75)],
      ["sign1", standing(6, 59)],
    ]);
    const blocks = [
      ...[block("mcu", 12, { kind: "mcu" }), block("radio", 4), block("match", 4, { kind: "rf" }), block("swd", 4)],
      ...[block("sma", 1, { kind: "rf" }), block("usb", 3), block("sign", 2)],
    ];
    const links = [
      ...[link("mcu", "radio", 9), link("mcu", "usb", 8), link("mcu", "sign", 2), link("mcu", "swd", 5)],
      ...[link("radio", "match", 13), link("match", "sma", 8)],
    ];
    const held = new Set(parts.keys());
    const { regions } = plan(100, 80, { blocks, links }, { parts, pinned: held, edgeParts: held });
    expect(regions[0]!.why).toBe("next to radio, which it connects to most");
  });

  // The reason must be worked out once all regions have their places: `codec` comes after `mcu` in
  // the list, yet its link of 9 outweighs the radio's 1.
  it("names what a region connects to most also where that got its place later", () => {
    const blocks = [block("radio", 4, { kind: "rf" }), block("mcu", 4), block("codec", 4)];
    const { regions } = plan(60, 40, { blocks, links: [link("radio", "mcu", 1), link("mcu", "codec", 9)] });
    expect(regions[1]!.why).toBe("next to codec, which it connects to most");
  });

  // The jack stands by the driver with a signal link of 3, while a supply link of 5 leads to the
  // buck. "Most" would be untrue there; with a second link of 3 the driver has 6 against 5, and
  // the word is right.
  it("says only that a region connects to its neighbour where a supply joins it more to another", () => {
    const blocks = [block("jack", 4), block("driver", 4), block("buck", 4)];
    const parts = new Map([
      ["driver1", standing(8, 20)],
      ["buck1", standing(52, 20)],
    ]);
    const links = [link("jack", "buck", 5, "power"), link("jack", "driver", 3)];
    const whyOf = (more: typeof links) =>
      plan(60, 40, { blocks, links: [...links, ...more] }, { parts, pinned: new Set(parts.keys()) }).regions.find(
        ({ id }) => id === "jack",
      )!.why;
    expect(whyOf([])).toMatch(/driver, which it connects to$/);
    expect(whyOf([link("jack", "driver", 3)])).toMatch(/driver, which it connects to most$/);
  });

  // `axis` is the direction in which the module stands off its socket: 0 along x for a socket at
  // the right edge, 1 along y for one at the top.
  it.each([
    ["beside", [58, 20], 0],
    ["above", [30, 2], 1],
  ] as const)("leaves a module and its match room straight in front of the socket %s it", (_, [x, y], axis) => {
    const module = { at: [0, 99] as [number, number], box: box(0, 99, 18, 16), onBoard: false };
    const parts = new Map<string, typeof module | ReturnType<typeof standing>>([
      ["jack1", standing(x, y)],
      ["radio1", module],
    ]);
    const blocks = [block("radio", 4, { kind: "rf" }), block("jack", 1)];
    const at: [number, number] = [x, y];
    // The module needs 22 mm of depth in front of the socket, and across that 16 mm on one side of
    // the socket's line and 4 mm on the other.
    const feeds = new Map([["radio1", { to: "jack1", at, length: 22, reach: [16, 4] as const }]]);
    const more = { parts, feeds, edgeParts: new Set(["jack1"]) };
    const { x1, y1, x2, y2 } = fromBox(
      plan(60, 40, { blocks, links: [link("radio", "jack", 8)] }, more).regions[0]!.box,
    );
    // Reads the depth along `axis` and the two reaches across it, so that both cases share one
    // expectation.
    const [size, from, to] = axis === 0 ? [x2 - x1, y - y1, y2 - y] : [y2 - y1, x - x1, x2 - x];
    expect([size >= 22, from >= 16, to >= 4]).toEqual([true, true, true]);
  });

  // The entry, the large `mcu` and the `buck` compete for 50 by 30 mm. The radio's region must
  // still offer the whole depth and reach of its feed, which is what an empty list from `lacksFor`
  // says.
  it("has a radio stand in front of its socket also where others would rather have that place", () => {
    const module = { at: [0, 99] as [number, number], box: box(0, 99, 18, 16), onBoard: false };
    const parts = new Map<string, typeof module | ReturnType<typeof standing>>([
      ["jack1", standing(28, 2)],
      ["entry1", standing(14, 28)],
      ["radio1", module],
    ]);
    const feed = { to: "jack1", at: [28, 2] as [number, number], length: 22, reach: [16, 4] as const };
    const blocks = [
      ...[block("radio", 4, { kind: "rf" }), block("jack", 1), block("mcu", 10), block("entry", 1), block("buck", 6)],
    ];
    const links = [link("radio", "jack", 8), link("radio", "mcu", 5), link("buck", "entry", 4)];
    const more = { parts, feeds: new Map([["radio1", feed]]), edgeParts: new Set(["jack1"]) };
    const { regions } = plan(50, 30, { blocks, links }, { ...more, pinned: new Set(["entry1"]) });
    expect(lacksFor(fromBox(regions.find(({ id }) => id === "radio")!.box), feed)).toEqual([]);
  });

  // The sensor's pins sit at x = 4 of the chip and its antenna pin at x = 0, so the lines leave to
  // the right. The entry at the left edge pulls the sensor the other way by a weak link of 0.5 and
  // must not win.
  it("has what a radio's lines lead to on the side on which they leave the chip, though the other is a little nearer", () => {
    const at: [number, number] = [30, 2];
    const module = { at: [0, 99] as [number, number], box: box(0, 99, 8, 8), onBoard: false };
    const parts = new Map<string, typeof module | ReturnType<typeof standing>>([
      ["jack1", standing(...at)],
      ["entry1", standing(4, 12)],
      ["radio1", module],
    ]);
    const pins = [6, 7, 8].map((back) => ({ at: [4, back] as [number, number], to: ["sensor1"] }));
    const lines = { from: [0, 2] as [number, number], middle: [0, 7] as [number, number], pins };
    const feed = { to: "jack1", at, length: 12, reach: [5, 5] as const, lines };
    const blocks = [block("radio", 4, { kind: "rf" }), block("jack", 1), block("sensor", 4), block("entry", 1)];
    const links = [link("radio", "jack", 8), link("radio", "sensor", 3), link("sensor", "entry", 0.5)];
    const more = { parts, feeds: new Map([["radio1", feed]]), edgeParts: new Set(["jack1", "entry1"]) };
    const { regions } = plan(60, 24, { blocks, links }, { ...more, pinned: new Set(["entry1"]) });
    const [radio, sensor] = ["radio", "sensor"].map((id) =>
      centreOf(fromBox(regions.find((each) => each.id === id)!.box)),
    );
    expect(sensor![0]).toBeGreaterThan(radio![0]);
  });

  // Three parts of 4 by 4 mm would do with a small region. The feed asks for 12 mm of depth and 5
  // + 5 mm across, and that sets the size instead.
  it("makes room for an antenna switch in front of its antenna, though its few parts need less", () => {
    const small = { at: [0, 99] as [number, number], box: box(0, 99, 4, 4), onBoard: false };
    const parts = new Map<string, typeof small | ReturnType<typeof standing>>([
      ["jack1", standing(59, 20)],
      ...["switch1", "switch2", "switch3"].map((ref) => [ref, small] as const),
    ]);
    const feed = { to: "jack1", at: [59, 20] as [number, number], length: 12, reach: [5, 5] as const };
    const blocks = [block("switch", 3, { kind: "rf" }), block("jack", 1)];
    const more = { parts, feeds: new Map([["switch1", feed]]), edgeParts: new Set(["jack1"]) };
    const { regions } = plan(60, 40, { blocks, links: [link("switch", "jack", 8)] }, more);
    expect(lacksFor(fromBox(regions[0]!.box), feed)).toEqual([]);
  });

  // All parts are 3 by 2 mm, except that mcu1 is then set again as a standing chip. The `mcu`
  // region must exceed 300 mm², so closeness to `bus` and `io` may not squeeze it on a board with
  // room to spare.
  it("leaves a chip's parts their room where the board has it, though its neighbours then stand a little farther", () => {
    const blocks = [block("mcu", 12), block("bus", 6), block("io", 6)];
    const small = { at: [0, 99] as [number, number], box: box(0, 99, 3, 2), onBoard: false };
    const parts = new Map<string, typeof small>(blocks.flatMap(({ refs }) => refs.map((ref) => [ref, small] as const)));
    parts.set("mcu1", { at: [20, 2], box: box(18, 1, 4, 2), onBoard: true });
    const links = [link("mcu", "bus", 3), link("mcu", "io", 3)];
    const { regions } = plan(40, 36, { blocks, links }, { parts, pinned: new Set(["mcu1"]) });
    expect(areaOf(fromBox(regions.find(({ id }) => id === "mcu")!.box))).toBeGreaterThan(300);
  });

  // The region starts as 10 by 10 mm and wants 180 mm². To the right it must stay at x = 20, as
  // the neighbour begins at 22 and keeps 2 mm; downwards it may go right up to the obstacle at y =
  // 22. The rest has to come from the left or the top.
  it("gives a region more of an empty stretch beside it, but leaves the others their channel", () => {
    const outline = box(0, 0, 60, 30);
    const floor = { usable: outline, chords: edgesOf(outline), edge: 1, gap: 2 };
    const next = { box: box(22, 10, 10, 10), apart: 2 };
    const region = grown(box(10, 10, 10, 10), 180, { obstacles: [box(10, 22, 5, 5)], others: [next] }, floor);
    expect(areaOf(region)).toBeGreaterThanOrEqual(180);
    expect([region.x2, region.y2]).toEqual([20, 22]);
  });

  // sensor2 serves a pad near one end or the other of a part 16 mm wide. The region has to follow
  // the pad, not the middle of the part, and come within 3 mm of it either way.
  it("puts what serves one pad of a part that stays beside that pad", () => {
    const parts = new Map([["sensor1", { ...standing(30, 1), box: box(22, 0, 16, 4) }]]);
    const regionAt = (x: number) => {
      const served = new Map([["sensor2", { ref: "sensor1", at: [x, 2] as [number, number] }]]);
      const more = { parts, pinned: new Set(["sensor1"]), served };
      return fromBox(plan(60, 40, { blocks: [block("sensor", 2)] }, more).regions[0]!.box);
    };
    for (const x of [23, 37]) expect(rectGap(regionAt(x), box(x, 2, 0, 0))).toBeLessThan(3);
  });

  // The two-part blocks `in` and `bat` each have a standing terminal and a diode that serves its
  // pad. The large blocks fill much of the 50 by 35 mm and could take those places first; both
  // diodes still have to land within 5 mm, with all five regions placed.
  it("holds a surge diode's place at its terminal on a full board", () => {
    const terminals = { in: 9, bat: 27 };
    const parts = new Map(
      Object.entries(terminals).flatMap(([id, y]) => [
        [`${id}1`, { ...standing(5, y), box: box(0, y - 5, 10, 10) }] as const,
        [`${id}2`, { at: [0, 99] as [number, number], box: box(0, 99, 5, 3), onBoard: false }] as const,
      ]),
    );
    const served = new Map(
      Object.entries(terminals).map(([id, y]) => [`${id}2`, { ref: `${id}1`, at: [5, y - 2] as [number, number] }]),
    );
    const blocks = [block("mcu", 19), block("charger", 15), block("buck", 10), block("in", 2), block("bat", 2)];
    const links = [
      ...[link("charger", "in", 6, "power"), link("charger", "bat", 7, "power")],
      ...[link("buck", "bat", 4, "power"), link("mcu", "buck", 1)],
    ];
    const { regions } = plan(50, 35, { blocks, links }, { parts, served, pinned: new Set(["in1", "bat1"]) });
    // Measures only the two terminal blocks. Their number is checked as well, since `Math.max` of
    // nothing is -Infinity and would pass the limit.
    const gaps = regions.flatMap(({ id, box }) =>
      id in terminals ? rectGap(fromBox(box), parts.get(`${id}1`)!.box) : [],
    );
    expect([regions.length, gaps.length, Math.max(...gaps) < 5]).toEqual([5, 2, true]);
  });

  // Each block needs 4 × 20 = 80 mm². With room the gap is 2 mm or more; on 21 by 11 mm two
  // regions of 9 by 9 mm and a gap of 1 mm already take 19 mm of the width, so the gap shrinks
  // rather than a block being left out.
  it("leaves room between regions for what joins them, but on a full board", () => {
    const model = { blocks: [block("a", 4), block("b", 4)], links: [link("a", "b", 1)] };
    const gapOn = (...size: [number, number]) => {
      const [a, b] = plan(...size, model).regions.map((region) => fromBox(region.box));
      return rectGap(a!, b!);
    };
    expect(gapOn(60, 40)).toBeGreaterThanOrEqual(2);
    expect(gapOn(21, 11)).toBe(1);
  });

  // The module's box is far larger than its pads, which take only 25 to 35 by 5 to 15. The region
  // goes 4 mm round the pads on every side, and so lies within the module's own box.
  it("puts a module's other parts round it where it stays", () => {
    const module = { ...standing(30, 10), box: box(10, 0, 40, 20), pads: box(25, 5, 10, 10) };
    const more = { parts: new Map([["esp1", module]]), pinned: new Set(["esp1"]) };
    const [region] = plan(60, 40, { blocks: [block("esp", 8)] }, more).regions;
    const { x1, y1, x2, y2 } = fromBox(region!.box);
    expect([x1, y1, x2, y2]).toEqual([21, 1, 39, 19]);
  });

  // The cell is 24 by 21 mm, so the region must reach more than 21 mm beyond the module to the
  // left, the right or the bottom. The jack blocks part of the right side, and above there are
  // only 5 mm, so that side is not measured.
  it("leaves a module's large part room at one of its sides, whatever stands at another", () => {
    const module = { ...standing(30, 10), box: box(25, 5, 10, 10), pads: box(25, 5, 10, 10) };
    const cell = { at: [0, 99] as [number, number], box: box(0, 99, 24, 21), onBoard: false };
    const jack = { ...standing(47, 5), box: box(44, 0, 6, 10) };
    const parts = new Map(Object.entries({ esp1: module, esp2: cell, jack1: jack }));
    const more = { parts, pinned: new Set(["esp1", "jack1"]) };
    const { regions } = plan(80, 60, { blocks: [block("esp", 8), block("jack", 1)] }, more);
    const region = fromBox(regions[0]!.box);
    expect(overlaps(region, jack.box)).toBe(false);
    expect(Math.max(25 - region.x1, region.x2 - 35, region.y2 - 15)).toBeGreaterThan(21);
  });

  // First the free plan, in which `light` shares the region of `mcu`. Then a recorded region takes
  // `light` and sits in the middle of that very place: it has to stay, while the proposed regions
  // drop the block and move clear of it.
  it("leaves the plan's regions as they are, keeps the others clear of them, and shares none that is recorded", () => {
    const blocks = [block("mcu", 12), block("light", 2), block("buck", 8)];
    const links = [link("light", "mcu", 4), link("buck", "mcu", 9)];
    const all = plan(40, 30, { blocks, links });
    expect(all.regions.map((each) => each.blocks)).toEqual([["mcu", "light"], ["buck"]]);
    const own = { id: "lamp", blocks: ["light"], box: centred(fromBox(all.regions[0]!.box)) };
    const { regions, recorded } = plan(40, 30, { blocks, links }, { recorded: [own] });
    expect([regions.map((each) => each.blocks), recorded.map(({ id }) => id)]).toEqual([[["mcu"], ["buck"]], ["lamp"]]);
    for (const region of regions) expect(rectGap(fromBox(region.box), own.box)).toBeGreaterThan(0);
  });

  // The terminals are 8 mm apart at the same edge, and `one` has the stronger link to the mcu on
  // the far side of `other`. Following links alone it could take the place of `other`; each region
  // must stay within 1 mm of its own terminal.
  it("leaves each block the place beside its own terminal", () => {
    const parts = new Map([
      ["one1", standing(30, 38)],
      ["other1", standing(38, 38)],
      ["mcu1", standing(75, 38)],
    ]);
    const blocks = [block("one", 9), block("other", 9), block("mcu", 1)];
    const more = { parts, pinned: new Set(["one1", "other1"]), edgeParts: new Set(["mcu1"]) };
    const { regions } = plan(80, 40, { blocks, links: [link("one", "mcu", 3), link("other", "mcu", 1)] }, more);
    const away = regions.map(({ id, box: region }) => rectGap(fromBox(region), box(...parts.get(`${id}1`)!.at, 0, 0)));
    expect(Math.max(...away)).toBeLessThan(1);
  });

  // On 60 by 40 mm the 10 mm are kept although a link pulls the two together. On 25 by 12 mm they
  // cannot be, and the plan gives both regions with the shortfall in the reason rather than none.
  it("keeps a converter from a radio where there is room, and else says so", () => {
    const model = {
      blocks: [block("buck", 4, { kind: "converter" }), block("radio", 4, { kind: "rf" })],
      links: [link("buck", "radio", 1)],
      apart: [{ a: "buck", b: "radio", mm: 10, rule: "LW-402" as const, why: "" }],
    };
    const [buck, radio] = plan(60, 40, model).regions;
    expect(rectGap(fromBox(buck!.box), fromBox(radio!.box))).toBeGreaterThanOrEqual(10);
    expect(plan(25, 12, model).regions[0]!.why).toMatch(
      /; closer to radio than LW-402 or LW-405 asks, for want of room$/,
    );
  });

  // Without an entry in `cool` the small block merges with the radio, to which its link is
  // strongest. With one it stands alone in the corner opposite radio1 at 10, 10, and the distance
  // in the reason has to agree with the regions.
  it("stands what measures the air by itself, in the corner that is farthest from what gets warm, and says so", () => {
    const parts = new Map([["radio1", standing(10, 10)]]);
    const blocks = [block("air", 2), block("radio", 8, { kind: "rf" }), block("buck", 6, { kind: "converter" })];
    const links = [link("air", "radio", 4), link("buck", "radio", 1)];
    const planWith = (...cool: BoardModel["cool"]) =>
      plan(70, 40, { blocks, links, cool }, { parts, pinned: new Set(parts.keys()) }).regions;
    expect(planWith().map((region) => region.blocks)).toEqual([["radio", "air"], ["buck"]]);
    const from = new Map(Object.entries({ radio: 1, buck: 0.25 }));
    const [air, radio] = planWith({ id: "air", ref: "air1", from });
    const [, , x2, y2] = air!.box;
    expect([x2 > 68, y2 > 38]).toEqual([true, true]);
    const gap = Math.round(rectGap(fromBox(air!.box), fromBox(radio!.box)));
    expect(air!.why).toMatch(new RegExp(`^it measures the air, .*: ${gap} mm from radio; `));
    // A source listed in `guessed` has no recorded power, and the reason must say so.
    const [guess] = planWith({ id: "air", ref: "air1", from, guessed: ["buck"] });
    expect(guess!.why).toMatch(/; a guess, as no thermal case lists the watts of buck$/);
  });

  // The keepouts leave two places of 10 by 10 mm at the top edge: x from 40 to 50, and the corner
  // from 80 to 90. A right side at or below 50 shows that the first was chosen.
  it("knows a corner for warmer than the middle of an edge, as heat leaves no board over its edges", () => {
    const parts = new Map([
      ["radio1", standing(70, 20)],
      ["buck1", standing(40, 30)],
    ]);
    const blocks = ["radio", "buck", "air"].map((id) => block(id, 1));
    const from = new Map(Object.entries({ radio: 4, buck: 4 }));
    // Room is left in the corner, which is farther from both, and at the edge between them.
    const keepouts = [box(0, 0, 40, 60), box(50, 0, 30, 60), box(40, 10, 50, 50)];
    const more = { parts, pinned: new Set(parts.keys()), keepouts };
    const [air] = plan(90, 60, { blocks, cool: [{ id: "air", ref: "air1", from }] }, more).regions;
    expect(air!.box[2]).toBeLessThanOrEqual(50);
  });

  // A place beyond the radio would keep the 10 mm too, but lie far from the entry at x = 2. The
  // expectation fixes the order from left to right: buck, 10 mm of distance, radio.
  it("puts a converter between the entry that feeds it and the radio that it keeps from, not behind that", () => {
    const blocks = [block("radio", 16, { kind: "rf" }), block("buck", 8, { kind: "converter" }), block("entry", 8)];
    const parts = new Map([
      ["radio1", standing(45, 2)],
      ["entry1", standing(2, 12)],
    ]);
    const apart = [{ a: "buck", b: "radio", mm: 10, rule: "LW-402" as const, why: "" }];
    const links = [link("buck", "entry", 4, "power")];
    const { regions } = plan(80, 24, { blocks, links, apart }, { parts, pinned: new Set(parts.keys()) });
    const [radio, buck] = regions.map((each) => fromBox(each.box));
    expect(buck!.x2).toBeLessThanOrEqual(radio!.x1 - 10);
  });

  // Motor and cells are both at the right edge of a board only 14 mm high. Each converter-like
  // block has a direct link of 6 to one of them, so it matters who stands nearest: the driver has
  // to lie wholly to the right of `boost`.
  it("leaves no converter between a driver and the connector of its load", () => {
    const parts = new Map([
      ["mcu1", standing(2, 7)],
      ["motor1", standing(44, 4)],
      ["cells1", standing(44, 10)],
    ]);
    const blocks = [
      ...[...parts.keys()].map((ref) => block(ref.slice(0, -1), 1)),
      block("driver", 6),
      block("boost", 8),
    ];
    // Without a `kind` the argument is undefined, and `link` falls back to its default, "signal".
    const direct = (a: string, b: string, kind?: "power") => ({ ...link(a, b, 6, kind), direct: 6 });
    const links = [link("driver", "mcu", 4), direct("driver", "motor"), direct("boost", "cells", "power")];
    const pinned = new Set(parts.keys());
    const { regions } = plan(46, 14, { blocks, links }, { parts, pinned, edgeParts: pinned });
    const [driver, boost] = regions.map((region) => fromBox(region.box));
    expect(driver!.x1).toBeGreaterThan(boost!.x2);
  });

  // load1 spans x = 40 to 60. Both a block of 21 parts and one of 4 must cover that whole width,
  // so the small one becomes a flat strip rather than a square at one end.
  it("lays a region along the whole of its connector", () => {
    const parts = new Map([
      ["load1", { ...standing(50, 3), box: box(40, 0, 20, 6) }],
      ["driver1", { ...standing(5, 20), box: box(4, 19, 2, 2) }],
    ]);
    const links = [link("load", "driver", 1)];
    const more = { parts, pinned: new Set(parts.keys()) };
    for (const count of [21, 4]) {
      const blocks = [block("load", count), block("driver", 4)];
      const { x1, x2 } = fromBox(plan(80, 40, { blocks, links }, more).regions[0]!.box);
      expect([x1 <= 40, x2 >= 60], `${count} parts`).toEqual([true, true]);
    }
  });

  // The blocks fit by area, 280 of 432 mm² in the first case and 400 of 572 in the second, but a
  // poor first choice can split what is left. The search has to try another order before it
  // reports a block as unplaced.
  it("gives the largest block its room first where the others would leave none, else the one that is left", () => {
    const { regions, unplaced } = plan(24, 18, { blocks: [block("radio", 4, { kind: "rf" }), block("module", 10)] });
    expect([regions.map(({ id }) => id), unplaced]).toEqual([["radio", "module"], []]);
    const three = { blocks: [block("a", 7), block("b", 7), block("c", 6)], links: [link("a", "b", 4)] };
    expect(plan(26, 22, three).unplaced).toEqual([]);
  });

  it("lines up copies, or tells why there is no room", () => {
    const blocks = ["a", "b", "c"].map((id) => block(id, 2, { copies: "io" }));
    const { regions } = plan(12, 60, { blocks });
    // Same left side, right side and height for all three copies gives one distinct string, so
    // they stand in one column.
    expect(new Set(regions.map(({ box: [x1, y1, x2, y2] }) => [x1, x2, y2 - y1].join())).size).toBe(1);
    expect(regions[2]!.why).toBe("a copy of a: the same size, in line with it");
    // Each text rests on its own arithmetic. Three copies of 2 × 20 mm² need 120, and 12 by 12 mm
    // less 1 mm at each edge leaves 100. The keepout leaves a ring 4 mm wide and 18 mm long per
    // side, 72 mm² where 80 are needed.
    const whyNot = (...given: Parameters<typeof plan>) => plan(...given).unplaced[0]!.why;
    expect(whyNot(12, 12, { blocks })).toBe("No room: its 3 copies need 120 mm² and 100 mm² of the board is free.");
    expect(whyNot(20, 20, { blocks: [block("a", 4)] }, { keepouts: [box(5, 5, 10, 10)] })).toBe(
      "No spot of 80 mm² clear of the parts and regions already there.",
    );
    expect(whyNot(20, 20, { blocks }, { outline: null })).toBe("No outline yet.");
  });
});

/** Every size at every position against everything. */
function plainScan(sites: Site[], { usable, chords, edge }: Floor, mode: Mode): Box[] | null {
  // The price of one site at one place. Anything that overlaps an obstacle or fails `fits` costs
  // Infinity, which no later sum can bring back.
  const costOf = ({ neighbours, obstacles, pins }: Site, at: Box) => {
    if (obstacles.some((each) => overlaps(at, each)) || !fits(at, chords, edge)) return Infinity;
    // Each pin pulls by the mean gap to its two ends: with a pull of 20 and gaps of 0 and 3 mm,
    // that is 30.
    let cost = pins.reduce(
      (sum, { ends, pull }) => sum + (pull * (rectGap(at, ends[0]) + rectGap(at, ends[1]))) / 2,
      0,
    );
    // A neighbour costs weight times the distance between centres. Being too close rules the place
    // out in strict mode and costs 100 per missing millimetre in loose mode: with `apart` 10 and a
    // gap of 7, that is 300.
    for (const { boxes, apart, weight, centre } of neighbours) {
      const short = apart - Math.min(...boxes.map((each) => rectGap(at, each)));
      cost += weight * distance(centreOf(at), centre) + (short <= 0 ? 0 : mode === "strict" ? Infinity : 100 * short);
    }
    return cost;
  };
  // All sites get the same size, so the largest need decides.
  const need = Math.max(...sites.map((site) => site.need));
  // Rounds up to half a millimetre, so an area is never cut below the need.
  const up = (length: number) => Math.ceil(length * 2) / 2;
  // Width and height for an aspect: a need of 40 at 1.5 gives 7.75 by 5.16 mm, rounded up to 8 by
  // 5.5.
  const square = (aspect: number) => [need * aspect, need / aspect].map((area) => up(Math.sqrt(area)));
  /** Along what stays, where that is longer than the others. */
  const along = (longest: number) =>
    sites.flatMap(({ pins }) =>
      pins.flatMap(({ ends }) => {
        const [a, b] = ends.map(centreOf) as [[number, number], [number, number]];
        const [across, down] = [Math.abs(a[0] - b[0]), Math.abs(a[1] - b[1])];
        // The size runs along the longer direction between the pin's two ends, and only as deep as
        // the need asks: a span of 16 mm for 40 mm² gives 16 by 2.5. Spans no longer than
        // `longest` add nothing, as the plain sizes cover them.
        const span = up(Math.max(across, down));
        if (span <= longest) return [];
        return [across > down ? [span, up(need / span)] : [up(need / span), span]];
      }),
    );
  // Two groups in order of preference. The second is tried only if the first gave no result at
  // all, so a squat box wins even where a long one would be cheaper.
  const sizes = [
    [...[1, 1.5, 1 / 1.5].map(square), ...along(up(Math.sqrt(need * 1.5)))],
    [...[2, 1 / 2, 3, 1 / 3].map(square), ...along(up(Math.sqrt(need * 3)))],
  ];
  let best = { boxes: null as Box[] | null, cost: Infinity };
  for (const group of sizes) {
    // Long and narrow for other reasons only for want of room.
    if (best.boxes) break;
    for (const [width, height] of group) {
      const rows: Box[][] = [];
      // Positions go in steps of 1 mm from the corner of the usable area, and the far side may
      // touch its limit.
      for (let y = usable.y1; y + height! <= usable.y2; y++) {
        rows.push([]);
        for (let x = usable.x1; x + width! <= usable.x2; x++) rows.at(-1)!.push(box(x, y, width!, height!));
      }
      // One site has no line to keep, and its columns would only repeat the places in the rows.
      const columns = sites.length > 1 ? (rows[0] ?? []).map((_, i) => rows.map((row) => row[i]!)) : [];
      // Rows come before columns, and an earlier line keeps a tie. `arrange` has to agree on this
      // order, or equal costs give different boxes.
      for (const line of [...rows, ...columns]) {
        const boxes: Box[] = [];
        let total = 0;
        // Sites with pins choose first, as they are bound to a place; the others take what is left
        // on the line.
        for (const site of [...sites.filter(({ pins }) => pins.length), ...sites.filter(({ pins }) => !pins.length)]) {
          // The box of the site before this one in the given order, not in the order of choosing.
          // It is undefined for the first site and for one that has not chosen yet, and then adds
          // no cost.
          const before = boxes[sites.indexOf(site) - 1];
          let own = { at: undefined as Box | undefined, cost: Infinity };
          // Holes in `boxes` stand for sites still to come and are passed over. The 0.5 is the
          // same gap that the test's floor states.
          for (const at of line.filter((each) => !boxes.some((other) => other && overlaps(each, other, 0.5)))) {
            const cost = costOf(site, at) + (before ? 2 * distance(centreOf(at), centreOf(before)) : 0);
            // The margin keeps rounding errors from counting as an improvement, so the first of
            // equal places stays.
            if (cost < own.cost - 1e-9) own = { at, cost };
          }
          // If no place was possible `own.at` is undefined, but then the cost is Infinity and this
          // line can never become the best.
          boxes[sites.indexOf(site)] = own.at!;
          total += own.cost;
        }
        if (total < best.cost - 1e-9) best = { boxes, cost: total };
      }
    }
  }
  return best.boxes;
}

// Random boards are small and coarse on purpose: half-millimetre positions and whole weights make
// equal costs likely, and ties are where two searches would differ first.
it("the search answers as a plain scan of the grid does, ties included", () => {
  const next = random(23);
  // A whole number from 0 to `most`, both included, so `some` may also give an empty list.
  const upTo = (most: number) => Math.floor(next() * (most + 1));
  const some = <T>(most: number, make: () => T) => Array.from({ length: upTo(most) }, make);
  const spot = () => box(upTo(56) / 2, upTo(44) / 2, 1 + upTo(3), 1 + upTo(3));
  // The second ring of edges is a cutout of 3 by 3 mm inside the board, which a region must not
  // cross.
  const floor = { usable: box(1, 1, 28, 22), chords: edgesOf(box(0, 0, 30, 24), box(18, 8, 3, 3)), edge: 1, gap: 0.5 };
  const outcomes = new Set<boolean>();
  for (let round = 0; round < rounds(40); round++) {
    const neighbours = some(3, () => {
      const boxes = [spot(), ...some(2, spot)];
      return { name: "", centre: centreOf(boxes[0]!), boxes, weight: upTo(2), apart: 5 * upTo(2) };
    });
    const obstacles = some(10, spot);
    // Sites in one round share obstacles and neighbours but have their own need and pins. `least`,
    // `feeds` and `fences` are left empty because `plainScan` does not reckon with them.
    const site = (): Site => ({
      need: 10 + upTo(40),
      least: [0, 0],
      obstacles,
      neighbours,
      pins: some(1, () => ({ ref: "", ends: [spot(), spot()], pull: 20 })),
      feeds: [],
      fences: [],
    });
    const sites = [site(), ...some(2, site)];
    for (const mode of ["strict", "loose"] as const) {
      const found = arrange(sites, floor, mode);
      expect(found, `round ${round}`).toEqual(plainScan(sites, floor, mode));
      outcomes.add(found === null);
    }
  }
  // Both outcomes, a plan and null, must have come up. Otherwise the comparison could pass without
  // ever testing one of them.
  expect(outcomes.size).toBe(2);
});
