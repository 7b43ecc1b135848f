/*
 * Edits schematics through sheet operations and holds the written files to KiCad's own reading of
 * them. A common helper reads the nets, applies the operations, writes the sheets and reads the
 * nets again. It hands back the design as written, so one edit can build on the last. One test
 * proves computed pin places by the net names that labels give them, the other proves embedded
 * symbols by the electrical rules check.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { editSheet, type SheetOp } from "@gavrovesk/kicad/ops";
import { ownRefs, symbolPins } from "@gavrovesk/kicad/schematic";
import { expect, test } from "vitest";
import { kicadCli, kicadMajor, SYMBOLS, scratch } from "../../../testing/kicad.js";
import {
  broken,
  type Design,
  emptySheet,
  librarySymbols,
  netlistOf,
  readDesign,
  symbolNames,
  writeSheets,
} from "./design.js";

/**
 * The "../" takes off the sheet's own name, so the project file lands beside the sheet with the
 * same base name.
 */
function newDesign(): Design {
  const root = join(scratch("sheet"), "new.kicad_sch");
  writeFileSync(root, emptySheet(kicadMajor()));
  writeFileSync(join(root, "../new.kicad_pro"), "{}");
  return readDesign(root);
}

/** Runs operations on the root sheet, writes the result and holds it to KiCad's reading of it. */
function edit(design: Design, ops: SheetOp[], library = librarySymbols()) {
  // The nets must be read before the edit, which takes them as input; afterwards the files
  // describe the new sheet.
  const pinNets = netlistOf(design).pins;
  const result = editSheet(design.project, design.root, ops, { library, pinNets });
  const after = writeSheets(design, result.files);
  const netlist = netlistOf(after);
  expect(broken(result.expect, netlist)).toEqual([]);
  return { ...result, design: after, netlist };
}

/** A symbol whose pins lie elsewhere in De Morgan's drawing; the installed libraries have none. */
const GATE = `(symbol "Gate" (pin_names (offset 0)) (exclude_from_sim no) (in_bom yes) (on_board yes)
  (property "Reference" "U" (at 0 5.08 0) (effects (font (size 1.27 1.27))))
  (property "Value" "Gate" (at 0 -5.08 0) (effects (font (size 1.27 1.27))))
  ${["1", "2"]
    .map(
      (style) => `(symbol "Gate_1_${style}"
        (pin input line (at ${style === "1" ? "-5.08 2.54 0" : "2.54 7.62 270"}) (length 2.54)
          (name "A" (effects (font (size 1.27 1.27)))) (number "1" (effects (font (size 1.27 1.27)))))
        (pin output line (at ${style === "1" ? "7.62 0 180" : "-5.08 -2.54 0"}) (length 2.54)
          (name "Y" (effects (font (size 1.27 1.27)))) (number "2" (effects (font (size 1.27 1.27))))))`,
    )
    .join("\n")})`;

test("pins lie where KiCad has them, in every turn, mirror and body style", () => {
  const library = librarySymbols("Device:R_Potentiometer").set("Test:Gate", { libId: "Test:Gate", text: GATE });
  const ops = [0, 90, 180, 270].flatMap((rotation, column) =>
    [undefined, "x" as const, "y" as const].flatMap((mirror, row) =>
      [...library.keys()].map((lib, i): SheetOp => {
        // The second symbol's grid starts 254 mm below the first: turn 180 with mirror "y" puts
        // the gate at 203.2, 457.2.
        const at = [101.6 + column * 50.8, 101.6 + row * 50.8 + i * 254] as const;
        return { op: "place", lib, at, rotation, mirror };
      }),
    ),
  );
  const placed = edit(newDesign(), ops, library).design;
  const ten = kicadMajor() >= 10;
  // The lazy match ends at the first parenthesis closed at one tab, which takes in one whole
  // placed gate. Only gates switch to the second body style; potentiometers stay as placed.
  const text = placed.project
    .sheet(placed.root)
    .text.replace(/\n\t\(symbol\n\t\t\(lib_id "Test[\s\S]*?\n\t\)/g, (symbol) =>
      ten
        ? symbol.replace("(body_style 1)", "(body_style 2)")
        : symbol.replace("(unit 1)", "(unit 1)\n\t\t(convert 2)"),
    );
  const design = writeSheets(placed, new Map([[placed.root, text]]));

  const sheet = design.project.sheet(design.root);
  const paths = design.project.instancePaths(design.root);
  // Each label stands on the computed end of one pin and bears that pin's name. If the place were
  // wrong, the pin would not join the label's net.
  const labels = sheet.symbols().flatMap((sym) =>
    symbolPins(sym, sheet.placedLib(sym)!).map((pin): SheetOp & { op: "label" } => {
      const name = `${ownRefs(sym, paths)[0]}.${pin.number}`;
      return { op: "label", name, at: [pin.at.x, pin.at.y] };
    }),
  );
  // Four turns by three mirrors give 12 places, each with three potentiometer pins and two gate
  // pins.
  expect(labels.length).toBe(12 * 5);
  const { netlist } = edit(design, labels);
  for (const { name } of labels) expect(netlist.pins.get(name)).toBe(`/${name}`);
});

test("every embedded symbol is the one KiCad would embed", () => {
  const libraries = ["Device", "power", "Amplifier_Operational", "Regulator_Linear", "Transistor_FET", "74xx"];
  // Taking indexes 0, 41, 82 and so on samples each library without placing all of it.
  const libIds = libraries.flatMap((nickname) =>
    symbolNames(nickname)
      .filter((_, i) => i % 41 === 0)
      .map((name) => `${nickname}:${name}`),
  );
  const design = newDesign();
  const table = libraries.map(
    (name) => `(lib (name "${name}")(type "KiCad")(uri "${join(SYMBOLS, name)}.kicad_sym")(options "")(descr ""))`,
  );
  // The table must be in the project folder before the check runs, since KiCad finds the libraries
  // by nickname through it.
  writeFileSync(join(design.dir, "sym-lib-table"), `(sym_lib_table (version 7) ${table.join("\n")})`);
  const ops = libIds.map(
    (lib, i): SheetOp => ({
      op: "place",
      lib,
      at: [50.8 + (i % 20) * 50.8, 50.8 + Math.floor(i / 20) * 76.2],
    }),
  );
  const { design: after } = edit(design, ops, librarySymbols(...libIds));
  const out = join(after.dir, "erc.json");
  kicadCli("sch", "erc", "--format", "json", "--severity-all", "-o", out, join(after.dir, after.root));
  const { sheets } = JSON.parse(readFileSync(out, "utf8"));
  // Nothing is wired here, so other violations are expected; only those about libraries count.
  const differing = sheets[0].violations
    .filter(({ type }: { type: string }) => type.startsWith("lib_"))
    .map(
      ({ description, items }: { description: string; items: { description: string }[] }) =>
        `${items[0]?.description}: ${description}`,
    );
  expect(differing).toEqual([]);
});
