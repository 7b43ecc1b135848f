/*
 * Covers the writing side of KiCad files: laying out forms as text, quoting atoms and numbers, and
 * editing an existing file in place. Forms built with L, or taken from parsed text by toForm, go
 * to format, whose line breaks are compared exactly. TextEdit collects edits against nodes parsed
 * from its text and carries them out together in apply. Positions are counted in UTF-8 bytes,
 * which is why the sample texts hold characters of several bytes.
 */
import { atomsOf, parseCst } from "@gavrovesk/kicad/cst";
import { depthAt, TextEdit } from "@gavrovesk/kicad/edit";
import { format, type KicadExpr, kw, L, number, quote, str, toForm } from "@gavrovesk/kicad/format";
import { describe, expect, test } from "vitest";

const xy = (count: number) =>
  Array.from({ length: count }, (_, i) => L("xy", kw(`${100 + i}.123456`), kw("50.123456")));
/**
 * After "(a " this fills a line to 73 characters, enough to push the next atom onto a new line.
 */
const long = "x".repeat(70);

describe("format", () => {
  // The number is the depth the form stands at. It indents the lines after the first, children one
  // tab deeper and the closing bracket at the depth itself; the first line gets no indent from it.
  // Absent and false items are skipped, so a caller can write optional ones inline.
  test.each<[string, KicadExpr, number, string]>([
    ["atoms only", L("at", 1, 2, 90), 3, "(at 1 2 90)"],
    ["nothing", L("fill"), 0, "(fill)"],
    ["absent and false items", L("pad", str("1"), false, undefined, null, "smd"), 0, '(pad "1" smd)'],
    ["lists", L("a", "b", L("c", 1), L("d", L("e"))), 1, "(a b\n\t\t(c 1)\n\t\t(d\n\t\t\t(e)\n\t\t)\n\t)"],
    ["a long line of atoms", L("a", long, "b", "c"), 1, `(a ${long}\n\t\tb c\n\t)`],
    ["a long line before lists", L("a", long, "b", L("c")), 0, `(a ${long}\n\tb\n\t(c)\n)`],
    ["an atom after a list", L("a", L("b", L("c")), "d"), 0, "(a\n\t(b\n\t\t(c)\n\t) d)"],
  ])("%s", (_, form, depth, text) => {
    expect(format(form, depth)).toBe(text);
  });

  test("points stand several to a line, an arc alone", () => {
    const [point, ...more] = xy(12);
    const lengths = (form: KicadExpr) =>
      format(form, 2)
        .split("\n")
        .map((line) => line.split("(xy").length - 1);
    // The zeros are the opening "(pts" line and the closing bracket; the 12 points between them
    // fill three lines.
    expect(lengths(L("pts", point, ...more))).toEqual([0, 4, 4, 4, 0]);
    const arc = L("arc", L("start", 1, 2));
    expect(format(L("pts", point, arc, point, point)).split("\n")).toEqual([
      "(pts",
      "\t(xy 100.123456 50.123456)",
      "\t(arc",
      "\t\t(start 1 2)",
      "\t)",
      "\t(xy 100.123456 50.123456) (xy 100.123456 50.123456)",
      ")",
    ]);
  });
});

test("numbers have no needless digits", () => {
  // Four decimals are kept by default and ties go away from zero on both sides: 0.03125 gives
  // 0.0313 and -0.03125 gives -0.0313. A negative number that rounds to zero loses its sign.
  const texts = [100, 2.5, 3.00001, -0.00001, 0.03125, -0.03125, 0.00005].map((n) => number(n));
  expect(texts).toEqual(["100", "2.5", "3", "0", "0.0313", "-0.0313", "0.0001"]);
  expect(number(1 / 3, 6)).toBe("0.333333");
  // The failure comes when the form is built, before anything is formatted.
  expect(() => L("at", Number.NaN)).toThrow("not a number: NaN");
});

test("a quoted text reads back as it was", () => {
  // The backslash before the n is a character of the text. Unless it is escaped itself, the pair
  // would read back as a line break.
  const text = 'a "b" \\n\\ \t\r\n\x01 é𝄞';
  expect(quote(text)).toBe('"a \\"b\\" \\\\n\\\\ \\t\\r\\n\x01 é𝄞"');
  expect(atomsOf(parseCst(`(a ${quote(text)})`))).toEqual([text]);
});

test("a parsed list keeps its atoms as written", () => {
  // 1.50 keeps its zero and "b\\q" its odd escape because atoms are copied from the source, not
  // decoded and written anew.
  const text = '(é (a 1.50 "b\\q" (c "\\n")) )';
  expect(format(toForm(text, parseCst(text)))).toBe('(é\n\t(a 1.50 "b\\q"\n\t\t(c "\\n")\n\t)\n)');
});

describe("TextEdit", () => {
  const text = '(é "ß"\n\t(a 1)\n\t(b\n\t\t(c "–") (d)\n\t)\n\t(e) (f)\n)\n';
  const open = (eol = "\n") => {
    const edit = new TextEdit(text.replaceAll("\n", eol));
    // Parses the text anew and walks down by list name; without names it gives the outermost list.
    // Calls made after an edit still find the old positions, since edits wait for apply.
    const at = (...path: string[]) =>
      path.reduce(
        (list, name) => list.items.find((i) => i.kind === "list" && i.name === name) as typeof list,
        parseCst(edit.text),
      );
    return { edit, at };
  };
  const form = L("new", L("x", 1));

  // Removing a list takes the line break and tabs before it along. What stood behind it on the
  // line moves up: without (e), (f) follows the bracket that closes b.
  test.each<[string, (to: ReturnType<typeof open>) => void, string]>([
    ["nothing", () => {}, text],
    ["replace", ({ edit, at }) => edit.replace(at("b", "c").items[0]!, '"∞"'), text.replace("–", "∞")],
    [
      "replaceList",
      ({ edit, at }) => edit.replaceList(at("b"), form),
      text.replace(/\(b.*?\n\t\)/s, "(new\n\t\t(x 1)\n\t)"),
    ],
    ["remove a line", ({ edit, at }) => edit.remove(at("b")), text.replace(/\n\t\(b.*?\n\t\)/s, "")],
    ["remove what follows on a line", ({ edit, at }) => edit.remove(at("f")), text.replace("(f)", "")],
    ["remove what others follow", ({ edit, at }) => edit.remove(at("e")), text.replace("\n\t(e)", "")],
    ["remove the first line", ({ edit, at }) => edit.remove(at()), "\n"],
    [
      "append to a list",
      ({ edit, at }) => edit.appendChild(at("b"), form),
      text.replace("(d)", "(d)\n\t\t(new\n\t\t\t(x 1)\n\t\t)"),
    ],
    [
      "append to an empty list",
      ({ edit, at }) => edit.appendChild(at("e"), L("x")),
      text.replace("(e)", "(e\n\t\t(x))"),
    ],
    [
      "insert before",
      ({ edit, at }) => edit.insertBefore(at("a"), form),
      text.replace("(a", "(new\n\t\t(x 1)\n\t)\n\t(a"),
    ],
    [
      "insert after, twice",
      ({ edit, at }) => {
        // Both insertions aim at the same spot and must come out in the order they were asked for.
        edit.insertAfter(at("a"), L("x"));
        edit.insertAfter(at("a"), L("y"));
      },
      text.replace("(a 1)", "(a 1)\n\t(x)\n\t(y)"),
    ],
    [
      "an insertion takes a removed item's place",
      ({ edit, at }) => {
        edit.remove(at("b"));
        edit.insertAfter(at("a"), L("x"));
      },
      text.replace(/\(b.*?\n\t\)/s, "(x)"),
    ],
  ])("%s", (_, ask, expected) => {
    // New lines must take the file's own line ending, so each case also runs on a CRLF copy.
    for (const eol of ["\n", "\r\n"]) {
      const to = open(eol);
      ask(to);
      expect(to.edit.changed).toBe(expected !== text);
      expect(to.edit.apply()).toBe(expected.replaceAll("\n", eol));
    }
  });

  test("contradicting edits fail", () => {
    const { edit, at } = open();
    edit.remove(at("b", "c"));
    edit.replace(at("b"), "(b)");
    // Removing c starts at the line break before it, byte 19, and ends at 31, inside b's 17 to 38.
    // The conflict shows up only in apply, not when the second edit is asked for.
    expect(() => edit.apply()).toThrow("overlapping edits at bytes 17-38 and 19-31");
  });

  test("only tabs at a line's start count as its depth", () => {
    const lines = "\t\ta\n  \tb\n\n\té c";
    // Offset 0 lies before the tabs yet gets the depth of its whole line, 2. The line starting
    // with spaces counts 0 despite its later tab. Offset 14 is the c, counted in bytes because é
    // takes two.
    expect([0, 3, 5, 7, 9, 14].map((offset) => depthAt(lines, offset))).toEqual([2, 2, 0, 0, 0, 1]);
  });
});
