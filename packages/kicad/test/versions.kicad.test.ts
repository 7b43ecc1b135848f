/*
 * Compares the library symbols that symbolIn converts to KiCad 10's syntax with those that KiCad's
 * own upgrade writes for the same schematic, character by character.
 */
import { readFileSync } from "node:fs";
import { atomsOf, childrenOf, textOf } from "@gavrovesk/kicad/cst";
import { format, toForm } from "@gavrovesk/kicad/format";
import { SheetFile } from "@gavrovesk/kicad/schematic";
import { FORMATS, symbolIn } from "@gavrovesk/kicad/versions";
import { expect, test } from "vitest";
import { copyOf, filesBelow, kicadCli, kicadMajor } from "../../../testing/kicad.js";

test.runIf(kicadMajor() >= 10)("symbols of KiCad 9 become what KiCad 10 makes of them", () => {
  let compared = 0;
  for (const path of ["ecc83", "interf_u", "stickhub"].flatMap((demo) => filesBelow(copyOf(demo), ".kicad_sch"))) {
    // Must be read before the upgrade, which rewrites the file in place.
    const before = new SheetFile(path, readFileSync(path, "utf8"));
    if (before.version !== FORMATS.schematic[9]) continue;
    kicadCli("sch", "upgrade", "--force", path);
    const after = new SheetFile(path, readFileSync(path, "utf8"));
    for (const symbol of childrenOf(before.libSymbols!, "symbol")) {
      const upgraded = after.libSymbol(atomsOf(symbol)[0]!);
      if (!upgraded) continue; // KiCad drops what nothing uses
      const ours = symbolIn(toForm(before.text, symbol), 10, { file: path, release: "KiCad 10" });
      // Depth 2, because a symbol stands in the list of library symbols, itself an item of the
      // sheet's root list.
      expect(format(ours, 2)).toBe(textOf(after.text, upgraded));
      compared++;
    }
  }
  // Without this, the test would pass even if the version check skipped each sheet.
  expect(compared).toBeGreaterThan(30);
});
