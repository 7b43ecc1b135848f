// Boards and schematics that Vesk can't show, or not wholly, and what makes KiCad mend that.

import { firstFew, lastPart } from "../text.js";

/** Why the first of some such files doesn't show, and what makes it a design; empty without any. */
export function looseText(files: readonly string[]): string {
  const [file] = files;
  if (file === undefined) return "";
  if (file.endsWith(".sch"))
    return `${file} is of KiCad 5 or earlier, which Vesk can’t read. Open its project in KiCad, and save the schematic and the board there.`;
  const project = lastPart(file).replace(/\.kicad_\w+$/, ".kicad_pro");
  return `${file} lacks its project file (${project}), by which Vesk finds a design. Open it in KiCad and save it there: that makes one.`;
}

/** Of a board that KiCad 7 or earlier saved. */
export const oldBoardText = (board: string): string =>
  `${board} is of KiCad 7 or earlier, and Vesk can’t read which parts are on it: layout rules, impedances, the BOM and the placement file go without them. Open it in KiCad and save it once.`;

/** The same with the schematic files of that age, which Vesk reads but doesn't write; empty where all are newer. */
export function oldFilesText(board: string | null, sheets: readonly string[]): string {
  const named = firstFew(sheets, 3, ", ");
  if (board !== null) {
    const also = `Do so with the schematic as well, which Vesk can’t change before: ${named}.`;
    return sheets.length > 0 ? `${oldBoardText(board)} ${also}` : oldBoardText(board);
  }
  if (sheets.length === 0) return "";
  const are = sheets.length === 1 ? "is" : "are";
  return `${named} ${are} of KiCad 7 or earlier: Vesk reads the schematic, but can’t change it. Open it in KiCad and save it once.`;
}
