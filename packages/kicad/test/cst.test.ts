import { atomsOf, type CstList, type CstNode, child, listsNamed, parseCst, textOf, walk } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { KicadSyntaxError } from "@gavrovesk/kicad/errors";
import { numberOf, strNumCmp } from "@gavrovesk/kicad/util";
import { byteMap } from "@gavrovesk/protocol/kicad/bytes";
import { parseSexpr, type SexprItem } from "@gavrovesk/protocol/kicad/sexpr";
import { expect, test } from "vitest";
import { random, rounds } from "../../../testing/kicad.js";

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

test.each([0, 200])("a teardrop whose last value KiCad 9.0 left unopened is read, with %i bytes before", (length) => {
  const name = `"${"x".repeat(length)}"`;
  const root = parseCst(`(a (pad ${name} (teardrops (curved_edges no)filter_ratio 0.9)\n(enabled yes)) (at 1)) (b))`);
  const pad = ["pad", name, ["teardrops", ["curved_edges", "no"], ["enabled", "yes"]], ["at", "1"]];
  expect(short(root)).toEqual(["a", pad, ["b"]]);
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

// Only large texts are read in part after a change, hence the long string.
test("the tree of an edited text is the same as if all of it were read", () => {
  const next = random(101);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]!;
  const start = `(é (a 1) ("–") b"c" d (long "${"x".repeat(200_000)}")\r\n\t(e (f (g 1) 2) "h\\"")\n(i)(j) k)\n`;
  const whole = ["(x 1)", " y ", '"é"', ' (z "–" (w))\n', "", "", ""];
  const broken = ["(", ")", '"', "\\", "a", ")(", ' "a" ) (b "'];
  let steps = 0;
  for (let text = start, round = 0; round < rounds(300); round++) {
    const edit = new TextEdit(text);
    const root = parseCst(text);
    const nodes: CstNode[] = [root, ...root.items, ...[...walk(root)].flatMap(({ items }) => items)];
    const wild = next() < 0.3;
    const bytes = byteMap(text);
    for (let count = Math.ceil(next() * 3); count > 0; count--) {
      const { start: from, end } = pick(nodes);
      const anywhere = Math.floor(next() * (next() < 0.5 ? 40 : root.end + 2));
      const at = wild ? bytes.byteOf(bytes.indexOf(anywhere)) : pick([from, end]);
      if (next() < 0.5) edit.insertAt(at, pick(wild ? [...whole, ...broken] : whole));
      else if (from !== root.start) edit.replace({ ...pick(nodes), start: from, end }, pick(whole));
    }
    let result: string;
    try {
      result = edit.apply();
    } catch {
      continue;
    }
    const read = (text: string) => {
      try {
        return places(parseCst(text));
      } catch (error) {
        return String(error);
      }
    };
    // With a blank more it is another text, of which nothing is known.
    const tree = read(result);
    expect(tree).toEqual(read(`${result} `));
    const map = byteMap(`${result} `);
    if (typeof tree !== "string")
      for (const node of parseCst(result).items)
        expect(textOf(result, node)).toBe(map.text.slice(map.indexOf(node.start), map.indexOf(node.end)));
    if (typeof tree === "string" || result.length < start.length) text = start;
    else {
      text = result;
      steps++;
    }
  }
  expect(steps).toBeGreaterThan(rounds(300) / 4);
});

const places = (node: CstNode): unknown[] =>
  node.kind === "atom"
    ? [node.start, node.end, node.value, node.quoted]
    : [node.start, node.end, node.name, ...node.items.map(places)];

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
