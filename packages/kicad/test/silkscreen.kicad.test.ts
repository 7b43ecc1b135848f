// References among crowded parts, judged by KiCad's DRC.
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { type AddFootprintOp, editBoard } from "@gavrovesk/kicad/pcbsync";
import { settleReferences } from "@gavrovesk/kicad/silkscreen";
import { expect, test } from "vitest";
import { emptyBoard, FOOTPRINTS, kicadCli, pcbnew, random, scratch } from "../../../testing/kicad.js";

/**
 * The order matters: a kind's index also picks its letter from "RCQDU", and index 4 is the large
 * package that is placed less often.
 */
const KINDS = [
  "Resistor_SMD:R_0402_1005Metric",
  "Capacitor_SMD:C_0603_1608Metric",
  "Package_TO_SOT_SMD:SOT-23",
  "Diode_SMD:D_SOD-123",
  "Package_SO:SOIC-8_3.9x4.9mm_P1.27mm",
];

/** Rows of parts, turned any way on both sides, whose references lie on their neighbours. */
function crowded(file: string): BoardFile {
  const next = random(5);
  const ops = Array.from({ length: 60 }, (_, i): AddFootprintOp => {
    // Parts 0, 17, 34 and 51 are the large package and the others cycle through the first four
    // kinds, so part 18 is a SOT-23 called Q19.
    const footprint = KINDS[i % 17 === 0 ? 4 : i % 4]!;
    const libText = readFileSync(join(FOOTPRINTS, `${footprint.replace(":", ".pretty/")}.kicad_mod`), "utf8");
    // The last part, 59, stands at 42, 22, still inside the outline of 48 by 27 mm.
    const at: [number, number] = [6 + 4 * (i % 10), 5 + 3.4 * Math.floor(i / 10)];
    return {
      ...{ op: "add_footprint", ref: `${"RCQDU"[KINDS.indexOf(footprint)]}${i + 1}`, footprint, libText, at },
      angle: [0, 90, 180, 270, 30][Math.floor(5 * next())]!,
      side: i % 3 === 0 ? "back" : "front",
      value: "1",
      path: null,
      padNets: new Map(),
    };
  });
  const { board } = editItems(new BoardFile(file, emptyBoard()), [
    { op: "outline", shape: "rect", size: [48, 27], origin: [0, 0] },
  ]);
  return new BoardFile(file, editBoard(board, ops).text);
}

test("KiCad finds every settled reference clear, and its next save changes none", () => {
  const file = join(scratch("silk"), "crowded.kicad_pcb");
  // Each call overwrites the same board file, so the file holds whichever text was checked last.
  const covered = (text: string): string[] => {
    writeFileSync(file, text);
    kicadCli("pcb", "drc", "--severity-all", "--format", "json", "-o", `${file}.json`, file);
    const { violations } = JSON.parse(readFileSync(`${file}.json`, "utf8"));
    return violations.flatMap(({ type, items }: { type: string; items: { description: string }[] }) =>
      type.startsWith("silk_") && items.some(({ description }) => description.startsWith("Reference field"))
        ? `${type}: ${items.map(({ description }) => description).join(", ")}`
        : [],
    );
  };
  const board = crowded(file);
  // Without enough covered references at the start, the empty list below would prove little.
  expect(covered(board.text).length).toBeGreaterThan(20);
  const { board: settled, hidden } = settleReferences(board, new Set(board.footprints().map((part) => part.reference)));
  expect(covered(settled.text)).toEqual([]);
  // Hiding every reference would also satisfy the check above, so the number hidden is limited.
  expect(hidden.length).toBeLessThan(5);

  const fields = (text: string) => text.match(/\(property "Reference"[\s\S]*?\n\t\t\)/g);
  // KiCad loads and saves the settled board here, because the last call of `covered` wrote it. A
  // field that KiCad writes differently shows up in the comparison below.
  pcbnew("pcbnew.SaveBoard(sys.argv[1], pcbnew.LoadBoard(sys.argv[1]), True)", file);
  expect(fields(readFileSync(file, "utf8"))).toEqual(fields(settled.text));
});
