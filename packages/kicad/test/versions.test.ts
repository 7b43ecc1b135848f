/*
 * Checks how schematic versions map to a release and a syntax, and how library fields and symbols
 * are converted between the syntaxes of KiCad 9 and 10. Inputs are short texts parsed into forms,
 * and results are flattened to one line for comparison.
 */
import { parseCst } from "@gavrovesk/kicad/cst";
import { format, toForm } from "@gavrovesk/kicad/format";
import { field9, field10, kicadOf, refuseNewer, refuseOlder, symbolIn, syntaxOf } from "@gavrovesk/kicad/versions";
import { expect, test } from "vitest";

const form = (text: string) => toForm(text, parseCst(text));
const flat = (item: ReturnType<typeof form>) => format(item).replace(/\s+/g, " ").replace(/ \)/g, ")");

// The rows stand on both sides of each boundary: 20231119 is refused and 20231120 accepted,
// 20260306 accepted and 20260307 refused. 20251024 still counts as syntax 9.
test.each([
  [20231119, "an older KiCad", 9],
  [20231120, "KiCad 8", 9],
  [20250114, "KiCad 9", 9],
  [20251024, "a KiCad 10 development build", 9],
  [20260306, "KiCad 10", 10],
  [20260307, "a KiCad newer than 10", 10],
] as const)("schematic version %i is %s", (version, release, syntax) => {
  expect([kicadOf("schematic", version), syntaxOf("schematic", version)]).toEqual([release, syntax]);
  const refusal = () => {
    refuseOlder("schematic", "a.kicad_sch", version);
    refuseNewer("schematic", "a.kicad_sch", version);
  };
  if (release === "an older KiCad") expect(refusal).toThrow(/^a.kicad_sch is in an older KiCad format \(20231119\)/);
  else if (release === "a KiCad newer than 10") expect(refusal).toThrow(/^a.kicad_sch is from a KiCad newer than 10/);
  else expect(refusal).not.toThrow();
});

test.each([
  [
    "hidden, name shown",
    `(property "A" "1" (at 0 0 0) (show_name) (effects (font (size 1 1)) (hide yes)))`,
    `(property "A" "1" (at 0 0 0) (show_name yes) (do_not_autoplace no) (hide yes) (effects (font (size 1 1))))`,
  ],
  [
    "shown",
    `(property "A" "1" (at 0 0 0) (effects (font (size 1 1))))`,
    `(property "A" "1" (at 0 0 0) (show_name no) (do_not_autoplace no) (effects (font (size 1 1))))`,
  ],
])("a library field in both syntaxes: %s", (_, nine, ten) => {
  // Each pair is converted both ways: `show_name no` and `do_not_autoplace no` appear on the way
  // to 10 and vanish on the way back, while `hide` moves out of `effects` and in again.
  expect(flat(field10(form(nine), false))).toBe(ten);
  expect(flat(field9(form(ten)))).toBe(nine);
});

test("a field's hide list counts only when it is on", () => {
  // Both places for `hide` are filled, the field itself and its `effects`, and neither may survive
  // as a hidden field.
  const field = form(`(property "A" "1" (hide no) (effects (font (size 1 1)) (hide no)))`);
  expect(flat(field9(field))).toBe(`(property "A" "1" (effects (font (size 1 1))))`);
});

test("a KiCad 9 file refuses what it cannot hold and loses what it does not know", () => {
  const target = { file: "a.kicad_sch", release: "KiCad 9" };
  const symbol = (body: string) => form(`(symbol "L:A" ${body})`);
  expect(() => symbolIn(symbol(`(power local) (body_styles "a" "b")`), 9, target)).toThrow(
    "L:A uses a local power symbol and named body styles, which a.kicad_sch cannot hold: it is in KiCad 9’s format.",
  );
  // Unlike the local power and named styles above, these are not refused: `power global` shrinks
  // to `power`, and `body_styles demorgan` and `in_pos_files` are dropped.
  const known = symbol("(power global) (body_styles demorgan) (in_bom yes) (in_pos_files yes)");
  expect(flat(symbolIn(known, 9, target))).toBe(`(symbol "L:A" (power) (in_bom yes))`);
});
