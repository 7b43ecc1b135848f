// What copper joins, held to the links that KiCad counts as missing.
import { readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { copperItems } from "@gavrovesk/kicad/route";
import { connections, planes, type RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { expect, test } from "vitest";
import { demoBoards, emptyBoard, kicadMajor, pcbnew, scratch } from "../../../testing/kicad.js";

function kicadCounts(boards: readonly BoardFile[]): number[] {
  const folder = scratch("links");
  // Files are named by index and passed in that order, so the counts line up with the boards. One
  // Python run loads them all.
  const files = boards.map((board, i) => {
    writeFileSync(join(folder, `${i}.kicad_pcb`), board.text);
    return join(folder, `${i}.kicad_pcb`);
  });
  const script =
    "print([pcbnew.LoadBoard(file).GetConnectivity().GetUnconnectedCount(False) for file in sys.argv[1:]])";
  // A printed Python list of integers is also valid JSON. Only the last line is parsed, so other
  // output before it does no harm.
  return JSON.parse(
    pcbnew(script, ...files)
      .trim()
      .split("\n")
      .at(-1)!,
  );
}

/** KiCad also asks for a link to copper that reaches no pad, unless that is a lone fill. */
function ourCount(board: BoardFile): number {
  const isLoneFill = (items: string[]) => items.length === 1 && items[0]!.startsWith("zone:");
  // Joining n islands takes n - 1 links. A net with two pad islands and one lone fill counts as 2
  // - 1 = 1, and the floor of 0 is for nets whose islands are all lone fills.
  return [...connectivity(board).islands.values()].reduce(
    (sum, islands) => sum + Math.max(0, islands.filter(({ items }) => !isLoneFill(items)).length - 1),
    0,
  );
}

test.each(demoBoards().map((file) => [basename(file), file]))(
  "%s, whole and without a tenth of its tracks",
  (_, file) => {
    const whole = new BoardFile(file, readFileSync(file, "utf8"));
    const edit = new TextEdit(whole.text);
    // Items 3, 13, 23 and so on go. The removals refer to nodes of the whole board, so they are
    // gathered in one edit and applied together.
    for (const [i, { node }] of copperItems(whole).entries()) if (i % 10 === 3) edit.remove(node);
    const boards = [whole, new BoardFile(file, edit.apply())];
    const counts = kicadCounts(boards);
    expect(boards.map(ourCount)).toEqual(counts);

    const nets = whole.netNames();
    const step = { nets, refs: [], geometry: new Map() } as unknown as RouteStepSpec;
    // Where KiCad misses nothing on the whole board, the router must find nothing to connect
    // either.
    if (counts[0] === 0) expect(connections(whole, step, planes(whole, nets))).toEqual([]);
  },
);

test("overlapping copper, grazing copper, and vias without rings", () => {
  const net = kicadMajor() < 10 ? "(net 1)" : '(net "A")';
  const track = (from: string, to: string, layer = "F.Cu") =>
    `(segment (start ${from}) (end ${to}) (width 0.2) (layer "${layer}") ${net})`;
  const via = (more = "") => `(via (at 10 10) (size 1) (drill 0.3) (layers "F.Cu" "B.Cu") ${more} ${net})`;
  // This via keeps its rings on the end layers only; on inner layers just the hole's wall is left
  // to join.
  const ringless = via("(remove_unused_layers yes) (keep_end_layers yes)");
  const plate = `(gr_rect (start 9 9) (end 11 11) (stroke (width 0) (type solid)) (fill yes) (layer "F.Cu") ${net})`;
  // Tracks 0.2 wide overlap at a distance of 0.199 but merely touch at 0.2, which does not join
  // them. On In1 a track starting at 10.5 reaches back to 10.4, inside the ring's edge at 10.5 but
  // short of the hole's at 10.15. Starting at 10.2 it reaches 10.1 and joins even without a ring.
  const cases: [missing: number, ...items: string[]][] = [
    [0, track("0 10", "20 10"), track("10 0", "10 20")],
    [0, track("0 10", "20 10"), track("0 10.199", "20 10.199")],
    [1, track("0 10", "20 10"), track("0 10.2", "20 10.2")],
    [0, via(), track("10.5 10", "20 10", "In1.Cu")],
    [1, ringless, track("10.5 10", "20 10", "In1.Cu")],
    [0, ringless, track("10.2 10", "20 10", "In1.Cu")],
    [0, ringless, track("10.5 10", "20 10")],
    [0, plate, track("0 10", "9.5 10"), track("10.5 10", "20 10")],
  ];
  // The closing bracket of the empty board is cut off so that the items fit inside; the next line
  // puts it back.
  const empty = emptyBoard(4, ["A"]).trimEnd().slice(0, -1);
  const boards = cases.map(([, ...items]) => new BoardFile("case.kicad_pcb", `${empty}${items.join("\n")})`));
  const missing = cases.map(([count]) => count);
  expect({ kicad: kicadCounts(boards), ours: boards.map(ourCount) }).toEqual({ kicad: missing, ours: missing });
});
