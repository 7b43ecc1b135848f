import { atomsOf, type CstList, type CstNode, child, listsNamed, parseCst, textOf, walk } from "@gavrovesk/kicad/cst";
import { KicadSyntaxError } from "@gavrovesk/kicad/errors";
import { numberOf, strNumCmp } from "@gavrovesk/kicad/util";
import { parseSexpr, type SexprItem } from "@gavrovesk/protocol/kicad/sexpr";
import { expect, test } from "vitest";

test.each([
  ["", "no list at byte 0"],
  [" \n\t", "no list at byte 0"],
  ["(a)(b)", "a second top-level list at byte 3"],
  ["(a))", "an unmatched ) at byte 3"],
  [") (a)", "an unmatched ) at byte 0"],
  ["a (b)", "text outside the top-level list at byte 0"],
  ["(b) a", "text outside the top-level list at byte 4"],
  ['(b) "a', "text outside the top-level list at byte 4"],
  ["\ufeff(a)", "text outside the top-level list at byte 0"],
  ['(a "b', "an unterminated string at byte 3"],
  ['(a "b\\', "an unterminated string at byte 3"],
  ['(é "b\\"', "an unterminated string at byte 4"],
  ["(a (b)", "an unclosed list at byte 0"],
  ["(a (b", "an unclosed list at byte 3"],
  [`(a ("${"b".repeat(999)}") (c`, "an unclosed list at byte 1007"],
])("%j fails: %s", (text, message) => {
  expect(() => parseCst(text)).toThrow(message);
  expect(() => parseCst(text)).toThrow(KicadSyntaxError);
  expect(parseSexpr(text)).toBeUndefined();
});

/** A tree in short: names and values, a quoted one in quotes. */
const short = (node: CstNode): unknown =>
  node.kind === "atom" ? (node.quoted ? `"${node.value}"` : node.value) : [node.name, ...node.items.map(short)];

const plain = (item: SexprItem): unknown => (typeof item === "string" ? item : [item.name, ...item.items.map(plain)]);

test("a text's tokens become names, atoms and lists", () => {
  const text = '\n(a  (\x01 b c"d"e;#) ("x\\n\\q\\\\\\"\n") ((f)) (\tg\x00h) "")\r\n ';
  const root = parseCst(text);
  expect(short(root)).toEqual(["a", ["b", "c", '"d"', "e;#"], ["", '"x\nq\\"\n"'], ["", ["f"]], ["g", "h"], '""']);
  expect(plain(parseSexpr(text)!)).toEqual([
    "a",
    ["b", "c", "d", "e;#"],
    ["", 'x\nq\\"\n'],
    ["", ["f"]],
    ["g", "h"],
    "",
  ]);
  expect([...walk(root)].map(({ name }) => name)).toEqual(["a", "b", "", "", "f", "g"]);
  expect(atomsOf(child(root, "none"))).toEqual([]);
});

// One, two, three and four bytes a character, and halves of a pair, which are written as three.
test.each(["A", "é", "–", "𝄞", "\ud834", "\udd1e"])(
  "offsets count the bytes of %j, in short and in long lists",
  (sign) => {
    const item = (i: number) => `(${sign}i ${i} "${sign.repeat(i)}" (in ${sign}))`;
    const items = Array.from({ length: 300 }, (_, i) => item(i));
    const text = `(root ${items.join(sign === "A" ? "" : " ")})`;
    const bytes = new TextEncoder().encode(text);
    const decoder = new TextDecoder();
    const written = (node: CstNode) => decoder.decode(bytes.subarray(node.start, node.end));
    const root = parseCst(text);
    expect(root.end).toBe(bytes.length);
    root.items.forEach((node, i) => {
      expect(textOf(text, node)).toBe(items[i]);
      expect(written(node)).toBe(decoder.decode(new TextEncoder().encode(items[i])));
      const atom = (node as CstList).items[1]!;
      expect(textOf(text, atom)).toBe(`"${sign.repeat(i)}"`);
      expect(atom).toMatchObject({ value: sign.repeat(i), quoted: true });
    });
    const inner = listsNamed(root, "in");
    expect(inner.map((list) => list.start)).toEqual(
      [...walk(root)].filter(({ name }) => name === "in").map((list) => list.start),
    );
    expect(inner).toHaveLength(300);
  },
);

test("numbers are decimal", () => {
  const read = [undefined, "", " 1.27 ", "-.5", "1e3", "x", "0x1f"].map((text) => numberOf(text, 7));
  expect(read).toEqual([7, 7, 1.27, -0.5, 1000, Number.NaN, Number.NaN]);
});

test("pin numbers have their natural order", () => {
  const sorted = ["", "2", "10", "A2", "A2B", "A10", "B", "a"];
  for (const [i, a] of sorted.entries())
    for (const [j, b] of sorted.entries()) expect(strNumCmp(a, b)).toBe(Math.sign(i - j));
  expect(strNumCmp("012", "12")).toBe(0);
});
