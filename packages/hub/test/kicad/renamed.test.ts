// A board whose nets an older KiCad named after other pins than the schematic's KiCad does.

import { inBoardNames } from "@gavrovesk/hub/design/copper";
import { asTold, inFileNames } from "@gavrovesk/hub/design/pcbedit/filenames";
import type { EditJob } from "@gavrovesk/hub/design/pcbedit/job";
import { asDrawn, fileNames, nameNow, nameOnFile, onFile } from "@gavrovesk/hub/kicad/renamed";
import { expect, test } from "vitest";
import { boardOf, part, track } from "../../../kicad/test/copper.js";
import { planOf, row } from "../layout/checked.js";
import { netlistOf } from "../layout/circuit.js";

/**
 * Two names for one net: the board's file has the first, the schematic's netlist the second. On
 * the board it joins pin 1 of C1 and of D1 with a single track, while A and B hold the second
 * pins.
 */
const OLD = "Net-(C1-Pad2)";
const NOW = "Net-(D1-K)";
const board = boardOf(
  part("C1", "0 0", [OLD, "0 0", 0.2], ["A", "0 1", 0.2]),
  part("D1", "5 0", [OLD, "0 0", 0.2], ["B", "0 1", 0.2]),
  track(OLD, "0 0", "5 0"),
);

test("is read with the schematic's names, and known by its own", () => {
  // Names are matched by pins: C1.1 and D1.1 share a net on both sides, so the board's name gives
  // way to the schematic's. A and B already agree and stay.
  const drawn = asDrawn(board, netlistOf({ [NOW]: "C1.1 D1.1", A: "C1.2", B: "D1.2" }).nets);
  expect(drawn.netNames().sort()).toEqual(["A", "B", NOW]);
  expect(drawn.copperEnds().map(({ net }) => net)).toEqual([NOW, NOW]);
  expect([nameNow(drawn, OLD), nameOnFile(drawn, NOW), fileNames(drawn)]).toEqual([NOW, OLD, [[NOW, OLD]]]);
  // Going back to the file's names must give the very same text, or saving a board that was merely
  // read would change it.
  expect(onFile(drawn).text).toBe(board.text);
});

// Each row breaks one condition for renaming: the names already agree, the pins are split over two
// nets, the new name B is taken by D1.2 on the board, or the schematic uses the old name for C1.2.
// Renaming in the last two would make two nets look like one.
test.each([
  ["has its names", { [OLD]: "C1.1 D1.1", A: "C1.2", B: "D1.2" }],
  ["joins other pins", { [NOW]: "C1.1", C: "D1.1", A: "C1.2", B: "D1.2" }],
  ["calls the net as the board does another", { B: "C1.1 D1.1", A: "C1.2", C: "D1.2" }],
  ["calls another net as the board does this one", { C: "C1.1 D1.1", [OLD]: "C1.2", B: "D1.2" }],
])("stays as it is where the schematic %s", (_, nets) => {
  const drawn = asDrawn(board, netlistOf(nets as unknown as Record<string, string>).nets);
  expect(drawn.copperEnds().map(({ net }) => net)).toEqual([OLD, OLD]);
});

test("is edited by its own names, whichever somebody gives", () => {
  const netlist = netlistOf({ [NOW]: "C1.1 D1.1", A: "C1.2", B: "D1.2" });
  const layout = planOf({ classes: [row("rf", "rf", [NOW, "A"])] });
  // The layout arrives with the schematic's names and has to leave with the file's, because the
  // edits are made on the file. A has one name and passes unchanged.
  const job = inFileNames({ netlist, layout, ops: [] } as unknown as EditJob, board);
  expect(job.layout.classes[0]!.nets).toEqual([OLD, "A"]);
  // Both names must end as the file's, since a person may read either one.
  for (const net of [NOW, OLD])
    expect(inBoardNames(board, { op: "remove_copper", net }, job.called?.names)).toMatchObject({ net: OLD });
  // On the way back the summary, which people read, gets the schematic's name even inside a
  // sentence, while the operations keep the name that the file knows.
  const said = asTold({ summary: [`track ${OLD}: 5 mm`], ops: [{ net: OLD }] }, job);
  expect(said).toEqual({ summary: [`track ${NOW}: 5 mm`], ops: [{ net: OLD }] });
});
