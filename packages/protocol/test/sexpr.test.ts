/*
 * Checks that an S-expression's lists are found by name and their atoms read as texts or numbers.
 */
import { atoms, child, children, num, parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import { expect, test } from "vitest";

test("a text's lists are found by name and read as texts and numbers", () => {
  const text = ' (é (at 1 "2" (x) -0.5e1) (at) (word a "" 0x10 1e999 +.5)) ';
  const root = parseSexpr(text)!;
  expect(children(root, "at").map(atoms)).toEqual([["1", "2", "-0.5e1"], []]);
  expect(atoms(child(root, "at")).map((atom) => num(atom))).toEqual([1, 2, -5]);
  // `a`, a hexadecimal number and one too large for a double give the fallback 7.
  expect(atoms(child(root, "word")).map((atom) => num(atom, 7))).toEqual([7, 0, 7, 7, 0.5]);
  expect([atoms(child(root, "none")), num(undefined), num(undefined, 7)]).toEqual([[], 0, 7]);
  // Offsets count UTF-8 bytes, not characters: `é` takes two.
  expect([root.start, root.end]).toEqual([1, 1 + new TextEncoder().encode(text.trim()).length]);
});
