// The bill of materials of a demo with fields that KiCad's own columns are called by.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { exportBom } from "@gavrovesk/hub/kicad/bom";
import { expect, it } from "vitest";
import { copyOf } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";

it("tells which parts aren't fitted, by their mark, their value or a field called DNP, and finds part numbers by any of their names", async () => {
  const root = copyOf("ecc83");
  const sch = "ecc83-pp.kicad_sch";
  let text = readFileSync(join(root, sch), "utf8");
  // For each part: its own mark, then what the DNP field says. R1 is fitted by both; R2 is left
  // out by the mark alone, R3 by the field alone.
  for (const [ref, dnp, said] of [
    ["R1", "no", "No"],
    ["R2", "yes", "No"],
    ["R3", "no", "DNP"],
  ] as const) {
    // Looks for the value from the part's reference onwards, so another part's value can't be hit.
    const at = text.indexOf('(property "Value"', text.indexOf(`(property "Reference" "${ref}"`));
    const fields = `(property "DNP" "${said}" (at 0 0 0)) (property "Manufacturer_Part_Number" "RC-1" (at 0 0 0)) `;
    // The lookahead takes the last mark before the value, which is the one of this symbol; earlier
    // ones belong to other parts.
    const before = text.slice(0, at).replace(/\(dnp no\)(?![\s\S]*\(dnp no\))/, `(dnp ${dnp})`);
    text = before + fields + text.slice(at);
  }
  // R4 gets neither mark nor fields, only "DNP " in front of its value, and so it has no part
  // number.
  const at = text.indexOf('(property "Value" "', text.indexOf('(property "Reference" "R4"'));
  text = text.slice(0, at) + text.slice(at).replace('"Value" "', '"Value" "DNP ');
  writeFileSync(join(root, sch), text);
  const bom = (await exportBom(KICAD, root, sch)).filter(({ ref }) => /^R[1-4]$/.test(ref));
  expect(bom.map(({ ref, dnp, mpn, symbol }) => [ref, dnp, mpn, symbol])).toEqual([
    ["R1", false, "RC-1", "R"],
    ["R2", true, "RC-1", "R"],
    ["R3", true, "RC-1", "R"],
    ["R4", true, "", "R"],
  ]);
});
