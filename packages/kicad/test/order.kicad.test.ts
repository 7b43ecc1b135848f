/*
 * Holds the sort order and the insertion code against files that KiCad saved. Boards are read as
 * they come, or saved anew through pcbnew, then walked once for neighbours whose section and key
 * run backwards. Schematic sheets take another path: items are cut out, put back, and the text is
 * compared with the original. Both tests collect the offenders and expect an empty list, so a
 * failure names the files.
 */
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { type CstList, child } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { categoryOf, cmpKey, type ItemKey, keyOf, netCodes, SECTIONS } from "@gavrovesk/kicad/pcbops/order";
import { withItems } from "@gavrovesk/kicad/pcbsync/joined";
import { SheetFile } from "@gavrovesk/kicad/schematic";
import { expect, test } from "vitest";
import { DEMOS, demoBoards, filesBelow, pcbnew, scratch } from "../../../testing/kicad.js";

/** The pairs of neighbours that do not stand in our order. */
function misplaced(file: string): string[] {
  const board = new BoardFile(file, readFileSync(file, "utf8"));
  const codes = netCodes(board);
  const found: string[] = [];
  let before: { section: number; key: ItemKey } | undefined;
  for (const item of board.root.items) {
    if (item.kind !== "list") continue;
    const section = SECTIONS.indexOf(categoryOf(item.name)!);
    // KiCad 10 orders texts and groups by their look, and gives teardrops no uuid. No edit adds any of them.
    const added = ["footprint", "track", "zone"].includes(categoryOf(item.name)!) || /^gr_(?!text)/.test(item.name);
    // A skipped item leaves `before` as it was, so two added items are still compared when a text
    // or a group stands between them.
    if (!added || !child(item, "uuid")) continue;
    const key = keyOf(board, item, () => codes);
    // The section decides first, and the key only within one section. Equal keys pass, since just
    // a result above 0 counts as misplaced.
    if (before && (before.section > section || (before.section === section && cmpKey(before.key, key) > 0)))
      found.push(`${file}: ${JSON.stringify(before.key)} before ${item.name} ${JSON.stringify(key)}`);
    before = { section, key };
  }
  return found;
}

test("the items of boards that KiCad saved stand in our order", () => {
  const demos = demoBoards();
  const released = demos.filter((file) => /^\s*\(generator_version "(9|10)\.0"\)/m.test(readFileSync(file, "utf8")));
  // Without this floor an empty selection would pass, because no boards give no misplaced items.
  expect(released.length).toBeGreaterThan(10);
  const dir = scratch("order");
  // The two largest take as long as all the others.
  const saved = demos.filter((file) => statSync(file).size < 4e6);
  const again = saved.map((_, i) => join(dir, `${i}.kicad_pcb`));
  const pairs = join(dir, "pairs.json");
  writeFileSync(pairs, JSON.stringify(saved.map((file, i) => [file, again[i]])));
  pcbnew(
    `
for file, again in json.load(open(sys.argv[1])):
    # Twice: KiCad 10 numbers the nets of its own boards only.
    pcbnew.SaveBoard(again, pcbnew.LoadBoard(file), True)
    pcbnew.SaveBoard(again, pcbnew.LoadBoard(again), True)
`,
    pairs,
  );
  expect([...released, ...again].flatMap(misplaced)).toEqual([]);
});

test("what is put on a sheet stands where KiCad saved it", () => {
  const sheets = filesBelow(DEMOS, ".kicad_sch").map((file) => new SheetFile(file, readFileSync(file, "utf8")));
  const released = sheets.filter(({ version }) => version >= 20250114);
  expect(released.length).toBeGreaterThan(10);
  const moved = released.filter((sheet) => {
    const edit = new TextEdit(sheet.text);
    const items = sheet.root.items.filter((item) => item.kind === "list" && child(item, "uuid") !== undefined);
    // Of seven items this takes those at 0, 3 and 6, so each has to find its place again among
    // neighbours that stayed.
    const taken = items.filter((_, i) => i % 3 === 0) as CstList[];
    for (const item of taken) edit.remove(item);
    return withItems(new SheetFile(sheet.file, edit.apply()), sheet, taken).text !== sheet.text;
  });
  expect(moved.map(({ file }) => file)).toEqual([]);
});
