/*
 * Checks what is told and remembered about track widths that differ from what a net's class asks.
 * Most tests draw a track on a small board, take it off or replace it, and compare the board
 * before with the board now. From that come notes about lost width, and the widths to draw again
 * for a net. The last two tests start from finished routes instead, whose connections carry the
 * widths that were wanted. Throughout, the class width comes from the settings, so a change of
 * class is played by drawing with one width and comparing with another.
 */
import { type CopperSettings, copperOps } from "@gavrovesk/hub/design/copper";
import { lostWidthNotes, stoodNarrower, stoodWider, widthNotes } from "@gavrovesk/hub/design/pcbedit/widths";
import type { ClassRow } from "@gavrovesk/hub/layout/model";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { type RoutedConnection, type StepConnection, widthsBetween } from "@gavrovesk/kicad/steproute";
import { expect, test } from "vitest";
import { boardOf, part, track } from "../../../kicad/test/copper.js";

/**
 * Two pads of net A, 20 mm apart and without any copper: the board on which the connection is
 * open.
 */
const pads = boardOf(part("U1", "0 0", ["A", "0 0"]), part("U2", "20 0", ["A", "0 0"]));
/**
 * The same geometry for whichever net is asked, so that width is the one thing a test varies. The
 * least width of the board is 0.1.
 */
const drawnAt = (width: number): CopperSettings => ({
  geometry: () => ({
    ...{ kind: null, row: null, pair: null, controlled: false },
    ...{ width, clearance: 0.2, via: { size: 0.6, drill: 0.3 } },
  }),
  ...{ edge: 0.3, hole: 0.25, holeToHole: 0.25, minWidth: 0.1 },
});
const path = [{ layer: "F.Cu", points: [[0, 0], [20, 0]] as [number, number][] }]; // biome-ignore format: a line's ends

test.each([
  ["somebody drew wider than its class", { width: 0.6 }, 0.2, "A U1.1 → U2.1, 0.6 mm (its class: 0.2 mm)"],
  ["the router drew again as wide as that", { width: 0.6, routed: true }, 0.2, "0.6 mm"],
  ["the router drew as a former class asked", { routed: true }, 0.6, null],
])("tells of an open connection where a track stood that %s", (_, how, width, told) => {
  // The track is drawn with the class as it was then, and compared below with a class of 0.2. In
  // the last row the router drew 0.6 because the class asked for it, so nobody chose that width
  // and nothing is told.
  const before = copperOps(pads, [{ op: "track", net: "A", path, ...how }], drawnAt(width)).board;
  const notes = lostWidthNotes(before, pads, drawnAt(0.2));
  if (told === null) expect(notes).toEqual([]);
  else expect(notes).toEqual([expect.stringContaining(told)]);
});

test.each([
  ["a signal that somebody drew narrower", "A", { width: 0.12 }, 0.2, 0.12],
  ["one that the router drew again so", "A", { width: 0.12, routed: true }, 0.2, 0.12],
  ["one below the board's least width", "A", { width: 0.08 }, 0.2, 0.1],
  ["one that the router drew as a former class asked", "A", { routed: true }, 0.12, undefined],
  ["a supply", "VCC", { width: 0.12 }, 0.2, undefined],
])("knows how narrow it may draw again %s", (_, net, how, width, narrow) => {
  // The net's name matters here: VCC is taken for a supply, which isn't to be drawn again as
  // narrow as before.
  const parts = boardOf(part("U1", "0 0", [net, "0 0"]), part("U2", "20 0", [net, "0 0"]));
  // Only KiCad draws what is below the least width.
  const free = { ...drawnAt(width), minWidth: 0 };
  const before = copperOps(parts, [{ op: "track", net, path, ...how }], free).board;
  // A track of 0.08 comes back as 0.1, since the settings now allow no less. One that was narrow
  // because of a former class gives nothing, so the class of today applies to it.
  expect(stoodNarrower(before, parts, drawnAt(0.2)).get(net)?.width).toBe(narrow);
  const told = lostWidthNotes(before, parts, drawnAt(0.2));
  expect(told).toEqual(narrow ? [expect.stringContaining(`A U1.1 → U2.1, ${narrow} mm (its class: 0.2 mm)`)] : []);
});

test("tells of one open connection where one track went, though the net's other tracks are narrower", () => {
  const at = (x: number) => part(`U${x}`, `${x} 0`, ["A", "0 0"]);
  // A detour in three parts: away from the row of pads, along it at height y and back. This way it
  // passes the pads between without touching them.
  const thin = (y: number, ...[from, to]: [number, number]) => [
    track("A", `${from} 0`, `${from} ${y}`),
    track("A", `${from} ${y}`, `${to} ${y}`),
    track("A", `${to} ${y}`, `${to} 0`),
  ];
  // U0 is joined with U10 above the row, and U5 with U15 below it. The wide track from U0 to U5
  // was the link between the two groups.
  const left = [at(0), at(5), at(10), at(15), ...thin(4, 0, 10), ...thin(-4, 5, 15)];
  const before = boardOf(...left, track("A", "0 0", "5 0", { width: 0.6 }));
  // Without that link there is one opening between two groups of pads, told once with the ends of
  // the wide track. The thin detours don't lower the 0.6.
  expect(lostWidthNotes(before, boardOf(...left), drawnAt(0.2))).toEqual([
    expect.stringMatching(/^Open now, .*: A U0\.1 → U5\.1, 0\.6 mm \(its class: 0\.2 mm\)\. /),
  ]);
});

test("tells of narrower tracks than stood there", () => {
  // Both boards join the pads: one with 0.6, the other with the 0.2 of the class.
  const [wide, thin] = [{ width: 0.6 }, {}].map(
    (how) => copperOps(pads, [{ op: "track", net: "A", path, ...how }], drawnAt(0.2)).board,
  ) as [BoardFile, BoardFile];
  const told = "Joined now by narrower tracks than stood there: A U1.1 → U2.1, 0.6 mm (its class: 0.2 mm).";
  expect(lostWidthNotes(wide, thin, drawnAt(0.2))).toEqual([expect.stringContaining(told)]);
  // Nothing is told where the wide track still stands, nor for a net that is named in the set of
  // routed ones.
  for (const [now, ...routed] of [[wide], [thin, "A"]] as const)
    expect(lostWidthNotes(wide, now, drawnAt(0.2), new Set(routed))).toEqual([]);
});

// U1 and U2 were both on net A. With F1 between them, U1 is on B and U2 on C, so the old width has
// to be found by pads and copper, not by the name of the net.
test("knows what led to pads that a part put between them has on other nets now", () => {
  const stood = copperOps(pads, [{ op: "track", net: "A", path, width: 0.6 }], drawnAt(0.2)).board;
  const [from, to, fuse] = [
    part("U1", "0 0", ["B", "0 0"]),
    part("U2", "20 0", ["C", "0 0"]),
    part("F1", "10 9", ["B", "0 0"], ["C", "2 0"]),
  ];
  const now = boardOf(from!, to!, fuse!);
  // The parts have their new nets already but the old track of net A still lies between the pads.
  // It has to count the same as the board from before the change.
  const left = boardOf(from!, to!, fuse!, track("A", "0 0", "20 0", { width: 0.6 }));
  for (const before of [stood, left]) {
    const wider = stoodWider(before, now, drawnAt(0.2));
    const between = (net: string, ...[a, b]: [string, string]) => widthsBetween(wider.get(net), a, b, 0.2);
    // The 0.6 that led from U1 to U2 now applies to both halves of the way, from U1 to F1 and from
    // F1 to U2.
    expect([between("B", "U1.1", "F1.1"), between("C", "F1.2", "U2.1")]).toEqual([[0.6], [0.6]]);
  }
});

test("tells which tracks are as wide as what stood there, and which are thinner", () => {
  const ends = { net: "A", from: "U1.1", to: "U2.1" };
  // The widths worth trying, the widest first. The notes measure a route against the 0.6.
  const connection = { net: "A", wider: [{ width: 0.6 }, { width: 0.4 }] } as unknown as StepConnection;
  const route = (width?: number): RoutedConnection => ({
    ...{ ...ends, path, length: 20, vias: 0, connection },
    ...(width !== undefined && { width }),
  });
  expect(widthNotes([route(0.6)], drawnAt(0.2))).toEqual([
    "Drawn as wide as what stood there: A 0.6 mm (its class: 0.2 mm).",
  ]);
  // A route without a width of its own was drawn at the class's 0.2. One at 0.4 is wider than the
  // class, but still thinner than what stood there, so both are told.
  expect(widthNotes([route(), route(0.4)], drawnAt(0.2))).toEqual([
    "A drawn 0.2 mm wide where 0.6 mm stood (U1.1 → U2.1): no wider way was found.",
    "A drawn 0.4 mm wide where 0.6 mm stood (U1.1 → U2.1): no wider way was found.",
  ]);
  // Here the route has no width and its connection asks for none; the 0.15 comes from the map of
  // narrower widths.
  const plain = { ...route(), connection: { net: "A" } as StepConnection };
  expect(widthNotes([plain], drawnAt(0.2), new Map([["A", { width: 0.15 }]]))).toEqual([
    expect.stringMatching(/^Drawn as narrow as what stood there: A 0.15 mm \(its class: 0.2 mm\)/),
  ]);
  // Both routes are 0.2 wide where the class asks 0.5, but for different reasons: the first by a
  // width set in its connection, the second by a short direct way of 2 mm. They get a note each.
  const toTap = { ...route(0.2), connection: { net: "A", width: 0.2 } as unknown as StepConnection };
  const direct = { net: "A", direct: [{ width: 0.2 }] } as unknown as StepConnection;
  const toPin = { ...route(0.2), length: 2, connection: direct };
  const told = "A U1.1 → U2.1, 0.2 mm (its class: 0.5 mm).";
  expect(widthNotes([toTap, toPin], drawnAt(0.5))).toEqual([
    expect.stringMatching(/^As narrow as a signal’s/),
    `Narrow from chips’ pins to the capacitors beside them, as nothing wider leads there directly: ${told}`,
  ]);
});

test("tells of a line that is to hold an impedance for which no width is recorded", () => {
  const usb = {
    id: "usb",
    pairs: [["USB_P", "USB_N"]],
    target: { mode: "diff", ohms: 90, tolerance: 0.15 },
    width: null,
    pair: null,
  };
  // Two nets with the same row, which must still give one note and not two.
  const routes: RoutedConnection[] = ["A", "B"].map((net) => ({ net, from: "", to: "", path, length: 20, vias: 0 }));
  const told = (row: object) => {
    const settings = drawnAt(0.2);
    return widthNotes(routes, { geometry: (net) => ({ ...settings.geometry(net), row: row as ClassRow }) });
  };
  expect(told(usb)).toEqual([expect.stringMatching(/^usb is to have 90 Ω and records no width for it/)]);
  // CAN works on its short way whatever that measures.
  const fine = [{ width: 0.43 }, { target: null }, { pairs: [["CAN_H", "CAN_L"]] }];
  // Nothing is told as soon as a width is recorded, no impedance is asked, or the pair is CAN.
  expect(fine.flatMap((row) => told({ ...usb, ...row }))).toEqual([]);
});
