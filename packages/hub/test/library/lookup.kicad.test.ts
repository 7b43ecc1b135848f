/*
 * Looks symbols and footprints up by "nickname:name" through a scratch design folder and the
 * installed KiCad libraries. The two library tables and the small libraries are written first,
 * because every lookup reads the folder through them. Each case then asks `librarySymbol` or
 * `findFootprint` and compares the text returned with what was written or what the installed file
 * holds.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { findFootprint, librarySymbol } from "@gavrovesk/hub/library/tables";
import { expect, it } from "vitest";
import { FOOTPRINTS, SYMBOLS, scratch } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";

it("finds symbols and footprints in the design's own libraries, else in the installed ones", async () => {
  const folder = scratch("lookup");
  const row = (name: string, file: string) =>
    `(lib (name "${name}")(type "KiCad")(uri "\${KIPRJMOD}/${file}")(options "")(descr ""))`;
  // Builds a ring: A extends B, B extends C and C extends A, so following parents from A never
  // reaches a root.
  const chain = ["A", "B", "C", "A"].slice(1).map((parent, i) => `(symbol "${"ABC"[i]}" (extends "${parent}"))`);
  writeFileSync(join(folder, "own.kicad_sym"), `(kicad_symbol_lib\n${chain.join("\n")}\n(symbol "D" (extends "X")))`);
  // "Device" points at a file that is never written, so its nickname is known while its library
  // can't be read.
  writeFileSync(
    join(folder, "sym-lib-table"),
    `(sym_lib_table ${row("Own", "own.kicad_sym")} ${row("Device", "gone.kicad_sym")})`,
  );
  mkdirSync(join(folder, "own.pretty"));
  writeFileSync(join(folder, "own.pretty/F.kicad_mod"), "own");
  writeFileSync(join(folder, "outside.kicad_mod"), "outside");
  writeFileSync(
    join(folder, "fp-lib-table"),
    `(fp_lib_table ${row("Own", "own.pretty")} ${row("Resistor_SMD", "own.pretty")})`,
  );
  const symbol = (id: string) => librarySymbol(id, null, folder, KICAD);
  const footprint = (id: string) => findFootprint(id, folder, KICAD);

  // The parent X is in no library here, so the symbol still comes back, with an empty list of
  // ancestors.
  expect(await symbol("Own:D")).toEqual({ libId: "Own:D", text: '(symbol "D" (extends "X"))', ancestors: [] });
  const { ancestors = [] } = (await symbol("Own:A")) ?? {};
  // The ring has to be cut off somewhere: the walk stops after 16 ancestors, which begin B, C, A
  // and then repeat.
  expect(ancestors).toHaveLength(16);
  expect(ancestors.slice(0, 3)).toEqual([chain[1], chain[2], chain[0]]);
  // the design's table names that nickname, so the installed library is not asked
  expect(await symbol("Device:R")).toBeNull();
  expect(await footprint("Resistor_SMD:R_0603_1608Metric")).toBeNull();
  expect(await footprint("Own:F")).toBe("own");
  // `own.pretty/../outside.kicad_mod` does exist, so null means that the name was refused, not
  // that the file was absent.
  expect(await footprint("Own:../outside")).toBeNull();

  // a library of many megabytes
  const text = readFileSync(join(SYMBOLS, "MCU_ST_STM32F4.kicad_sym"), "utf8");
  const derived = /\(symbol "([^"]+)"\s+\(extends "([^"]+)"/.exec(text)!;
  const found = await symbol(`MCU_ST_STM32F4:${derived[1]}`);
  expect(text).toContain(found?.text);
  expect(found?.text).toMatch(`(symbol "${derived[1]}"`);
  expect(found?.ancestors).toHaveLength(1);
  expect(text).toContain(found?.ancestors[0]);
  expect(await footprint("Capacitor_SMD:C_0402_1005Metric")).toBe(
    readFileSync(join(FOOTPRINTS, "Capacitor_SMD.pretty/C_0402_1005Metric.kicad_mod"), "utf8"),
  );
  // In turn: no colon, an empty nickname, a nickname in no table, and a library without that
  // symbol.
  for (const id of ["R", ":R", "Nowhere:R", "power:no such symbol"]) {
    expect(await symbol(id)).toBeNull();
    expect(await footprint(id)).toBeNull();
  }
});
