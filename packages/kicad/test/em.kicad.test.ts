// Models cut out of KiCad's demo boards: every ring in them must be a simple polygon, or no mesher takes it.
import { readFileSync } from "node:fs";
import { BoardFile } from "@gavrovesk/kicad/board";
import { type EmModel, EmModelError, emAntennaModel, emFeedModel, type StackPly } from "@gavrovesk/kicad/em";
import type { Ring } from "@gavrovesk/kicad/polyclip";
import { readStackup } from "@gavrovesk/kicad/stackup";
import type { Point } from "@gavrovesk/protocol/point";
import { expect, test } from "vitest";
import { copyOf, filesBelow, pcbnew } from "../../../testing/kicad.js";

const open = (file: string) => new BoardFile(file, readFileSync(file, "utf8"));
const ground = (net: string) => /GND/.test(net);
const band = { start: 2.4e9, stop: 2.5e9 };
const DEFAULT_STACK: StackPly[] = [
  { kind: "copper", name: "F.Cu", thickness: 0.035 },
  { kind: "dielectric", name: "core", thickness: 1.5, er: 4.5, tand: 0.02 },
  { kind: "copper", name: "B.Cu", thickness: 0.035 },
];

function stackOf(board: BoardFile): StackPly[] {
  const { source, plies } = readStackup(board);
  if (source === "none") return DEFAULT_STACK;
  return plies.flatMap(({ kind, name, thickness, er, tand }): StackPly[] => {
    if (kind === "mask") return [];
    return [
      kind === "copper" ? { kind, name, thickness } : { kind: "dielectric", name, thickness, er: er!, tand: tand! },
    ];
  });
}

const side = (a: Point, b: Point, p: Point) => Math.sign((b[0] - a[0]) * (p[1] - a[1]) - (b[1] - a[1]) * (p[0] - a[0]));
const between = (a: number, p: number, b: number) => Math.min(a, b) <= p && p <= Math.max(a, b);

/** Where a ring meets itself; nothing when it is simple. */
function selfMeeting(ring: Ring): string | undefined {
  if (ring.length < 3) return `${ring.length} points`;
  const on = (a: Point, b: Point, p: Point) =>
    side(a, b, p) === 0 && between(a[0], p[0], b[0]) && between(a[1], p[1], b[1]);
  for (const [i, a] of ring.entries()) {
    const b = ring[(i + 1) % ring.length]!;
    // The next edge may share the corner, but not turn back.
    if (on(a, b, ring[(i + 2) % ring.length]!) || on(b, ring[(i + 2) % ring.length]!, a)) return `turns back at ${b}`;
    for (let j = i + 2; j < ring.length - (i === 0 ? 1 : 0); j++) {
      const [c, d] = [ring[j]!, ring[(j + 1) % ring.length]!];
      const crosses = side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0;
      if (crosses || on(a, b, c) || on(a, b, d) || on(c, d, a) || on(c, d, b)) return `meets itself near ${c}`;
    }
  }
  return undefined;
}

function faults(model: EmModel): string[] {
  const rings = [
    { source: "board", ring: model.footprint },
    ...model.copper.flatMap(({ source, outer, holes }) => [outer, ...holes].map((ring) => ({ source, ring }))),
  ];
  return rings.flatMap(({ source, ring }) => {
    const fault = selfMeeting(ring);
    return fault === undefined ? [] : `${source} ${fault}`;
  });
}

test("a ring that meets itself is told", () => {
  const rings: Ring[] = [
    [
      [0, 0],
      [1, 0],
      [1, 1],
      [0, 1],
    ],
    [
      [0, 0],
      [1, 1],
      [1, 0],
      [0, 1],
    ],
    [
      [0, 0],
      [2, 0],
      [2, 2],
      [1, 0],
      [0, 2],
    ],
    [
      [0, 0],
      [2, 0],
      [1, 0],
      [1, 1],
    ],
  ];
  expect(rings.map((ring) => selfMeeting(ring) === undefined)).toEqual([true, false, false, false]);
});

test("the feeds and antennas of a whole board", () => {
  const board = open(filesBelow(copyOf("stickhub"), ".kicad_pcb")[0]!);
  const stack = stackOf(board);
  let models = 0;
  const pads = board
    .footprints()
    .flatMap(({ reference, pads }) => pads.map(({ number, net }) => ({ name: `${reference}.${number}`, net })));
  for (const net of board.netNames()) {
    const feed = pads.find((pad) => pad.net === net)?.name;
    if (ground(net) || feed === undefined) continue;
    for (const build of [
      () => emFeedModel(board, { net, stack, ground, band }),
      () => emAntennaModel(board, { net, feed, stack, ground, band, margin: 5 }),
    ]) {
      try {
        expect(faults(build()), net).toEqual([]);
        models++;
      } catch (error) {
        // Most of the board's nets have no ground below their pads.
        if (!(error instanceof EmModelError)) throw error;
        expect(error.message).toMatch(/^No ground under|does not join two pads/);
      }
    }
  }
  expect(models).toBeGreaterThan(30);
});

test("a microwave footprint over a ground plane that KiCad fills", () => {
  const file = filesBelow(copyOf("microwave"), ".kicad_pcb")[0]!;
  pcbnew(
    `
board = pcbnew.LoadBoard(sys.argv[1])
net = pcbnew.NETINFO_ITEM(board, 'GND')
board.Add(net)
zone = pcbnew.ZONE(board)
zone.SetLayer(pcbnew.B_Cu)
zone.SetNet(net)
edge = board.GetBoardEdgesBoundingBox()
zone.Outline().NewOutline()
for x, y in ((edge.GetLeft(), edge.GetTop()), (edge.GetRight(), edge.GetTop()),
             (edge.GetRight(), edge.GetBottom()), (edge.GetLeft(), edge.GetBottom())):
    zone.Outline().Append(x, y)
board.Add(zone)
pcbnew.ZONE_FILLER(board).Fill(board.Zones())
pcbnew.SaveBoard(sys.argv[1], board)
`,
    file,
  );
  const board = open(file);
  const model = emAntennaModel(board, { footprint: "POLY", feed: "POLY.1", stack: stackOf(board), ground, band });
  expect(faults(model)).toEqual([]);
  expect(model.copper.map(({ role }) => role)).toContain("signal");
  expect(model.copper.filter(({ layer }) => layer === "B.Cu").map(({ role }) => role)).toEqual(["ground", "ground"]);
});
