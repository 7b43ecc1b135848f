import { BoardFile } from "@gavrovesk/kicad/board";
import {
  editBoard,
  fieldStyle,
  lessDecidedSince,
  touchingEnds,
  unusedNets,
  withAllUses,
  withoutFieldChange,
  withoutItemChange,
  withoutObjectChange,
  zoneOnPads,
} from "@gavrovesk/kicad/pcbsync";
import { instanceRefs, SheetFile } from "@gavrovesk/kicad/schematic";
import { expect, test } from "vitest";

const PART = `(footprint "R:R1" (layer "F.Cu") (uuid "f1") (at 10 10) (property "Reference" "R1")
		(pad "1" thru_hole circle (at 0 0) (size 1 1) (drill 0.5) (layers "*.Cu") (net 3 "GND")))`;

function board(...items: string[]): BoardFile {
  const layers = '(layers (0 "F.Cu" signal) (2 "B.Cu" signal))';
  const nets = '(net 0 "")\n\t(net 1 "A")\n\t(net 2 "unused")\n\t(net 3 "GND")';
  return new BoardFile(
    "amp.kicad_pcb",
    `(kicad_pcb (version 20241229) ${layers}\n\t${[nets, ...items].join("\n\t")}\n)`,
  );
}

const numbered = (id: string) => PART.replace('"R1")', `"R1") (property "MPN" "X" (at 0 0 0) (uuid "${id}"))`);
const via = (x: number, net = 3) =>
  `(via (at ${x} 10) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net ${net}) (uuid "v"))`;
const zone = (net: number, more: string, at = 9) =>
  `(zone (net ${net}) (layer "B.Cu") (uuid "12345678-9") ${more} (filled_polygon (layer "B.Cu") (pts (xy ${at} ${at}) (xy 20 ${at}) (xy 20 20) (xy ${at} 20))))`;

test("a part goes only when no copper holds it", () => {
  const remove = (...items: string[]) => editBoard(board(PART, ...items), [{ op: "remove_footprint", ref: "R1" }]);
  const copper = "R1 has copper on its pads (1 end); remove it in KiCad, or keep it.";
  expect(() => remove(via(10.8))).toThrow(copper);
  expect(touchingEnds(board(PART, via(10.801)), board(PART).footprint("R1")!)).toEqual([]);
  expect(() => remove(zone(3, ""))).toThrow("R1's pads are in zone 12345678's fill; remove it in KiCad, or keep it.");
  expect(() => remove(zone(3, '(name "pour")'))).toThrow("in zone pour's fill");
  const others = [zone(1, ""), zone(3, "(priority 30000)"), zone(3, "(keepout (tracks allowed))"), zone(3, "", 10.6)];
  expect(zoneOnPads(board(PART, ...others), board(PART).footprint("R1")!)).toBeUndefined();
  const gone = remove(...others, via(10.801));
  expect(gone.summary).toEqual(["removed R1 (R:R1), which has no part in the schematic", "removed unused net unused"]);
  expect(new BoardFile("b", gone.text).footprints()).toEqual([]);
});

test("a part number that only the library footprint has is told", () => {
  const footprint = "L:R_1005";
  const field = (name: string, text: string) => `(property "${name}" "${text}" (at 0 0 0) (layer "F.Fab"))`;
  const libText = `(footprint "R_1005" (version 20241229) (layer "F.Cu") ${field("MPN", "X-100K")} ${field("LCSC", "~")})`;
  const place = { footprint, libText, padNets: new Map() };
  const add = (ref: string, fields: Record<string, string> = {}) =>
    ({
      op: "add_footprint",
      ref,
      value: "1k",
      at: [0, 0],
      angle: 0,
      side: "front",
      ...place,
      path: null,
      fields: new Map(Object.entries(fields)),
    }) as const;
  const swap = { op: "swap_footprint", ref: "R1", ...place } as const;
  const edited = editBoard(board(PART), [add("R2"), add("R3", { MPN: "X-1K" }), add("R4", { MPN: "" }), swap]);
  expect(edited.warnings).toEqual([
    "L:R_1005 has no pad 1; R1.1 was on GND.",
    "R2, R1: MPN X-100K came with the library footprint L:R_1005, not from the schematic. An order would buy that: give each part its own number in the schematic.",
  ]);
});

test.each([
  ["tells a track that ends where the pad was", [[10, 10, 5, 10, 3]], [[10, 10]]],
  ["tells tracks that go on there, away from the pad", [[5, 10, 10, 10, 3], [10, 10, 15, 10, 3]], [[10, 10], [10, 10]]], // biome-ignore format: a table
  ["tells no track that the pad still meets elsewhere", [[10, 10, 10, 15, 3], [10, 10, 5, 10, 3]], []], // biome-ignore format: a table
  ["tells no track of another net, which passed under the pad", [[5, 10, 10, 10, 1], [10, 10, 15, 10, 1]], []], // biome-ignore format: a table
])("what an exchanged footprint leaves to route: %s", (_what, tracks, open) => {
  const segments = tracks.map(
    ([x1, y1, x2, y2, net], i) =>
      `(segment (start ${x1} ${y1}) (end ${x2} ${y2}) (width 0.2) (layer "F.Cu") (net ${net}) (uuid "s${i}"))`,
  );
  const libText = `(footprint "R2" (version 20241229) (layer "F.Cu") (pad "1" smd circle (at 0 3) (size 1 1) (layers "F.Cu")))`;
  const swap = { op: "swap_footprint", ref: "R1", footprint: "R:R2", libText, padNets: new Map() } as const;
  const { unconnected } = editBoard(board(PART, ...segments), [swap]);
  expect(unconnected.map(({ at }) => at)).toEqual(open);
});

test.each([
  ["stays where it was by a part as large", 20, "", "15 -2"],
  ["goes where the library has it when it would lie off the part", 1, "", "0 1.5"],
  ["stays when it is hidden", 1, "(hide yes)", "15 -2"],
])("the value of an exchanged footprint %s", (_what, reach, hide, place) => {
  const pads = (x: number) =>
    [-x, x].map((at) => `(pad "1" smd circle (at ${at} 0) (size 1 1) (layers "F.Cu"))`).join(" ");
  const value = (at: string, layer: string, more = "") =>
    `(property "Value" "X" (at ${at} 0) (layer "${layer}") ${more} (uuid "v") (effects (font (size 1 1))))`;
  const module = `(footprint "R:R1" (layer "F.Cu") (uuid "f1") (at 10 10) (property "Reference" "R1") ${value("15 -2", "F.SilkS", hide)} ${pads(20)})`;
  const libText = `(footprint "R2" (version 20241229) (layer "F.Cu") ${value("0 1.5", "F.Fab")} ${pads(reach)})`;
  const swap = { op: "swap_footprint", ref: "R1", footprint: "R:R2", libText, padNets: new Map() } as const;
  expect(editBoard(board(module), [swap]).text).toMatch(new RegExp(`"Value" "X"\\s+\\(at ${place} 0\\)`));
});

test("nets that nothing uses go, and no item changes its net for it", () => {
  const used = board(PART, via(0, 1));
  const { text, dropped } = unusedNets(used)!;
  expect(dropped).toEqual(["unused"]);
  const after = new BoardFile("b", text);
  expect(after.nets()).toEqual([
    { code: 0, name: "" },
    { code: 1, name: "A" },
    { code: 2, name: "GND" },
  ]);
  expect(after.footprint("R1")!.pads[0]!.net).toBe("GND");
  expect(unusedNets(after)).toBeUndefined();
  // A code that the table lacks must not come to name a net.
  const astray = new BoardFile("b", unusedNets(board(PART, via(0, 7), via(1, 1)))!.text);
  expect(astray.copperEnds().map(({ net }) => net)).toEqual([undefined, "A"]);
  expect(astray.nets().map(({ code }) => code)).toEqual([0, 1, 3]);
});

test("added fields look as the project says", () => {
  const usual = { width: 1, height: 1, thickness: 0.15, italic: false, upright: false };
  const defaults = { fab_text_size_h: 0.8, fab_text_thickness: "thin", fab_text_italic: true, fab_text_upright: 1 };
  const project = JSON.stringify({ board: { design_settings: { defaults } } });
  expect(fieldStyle(project)).toEqual({ ...usual, width: 0.8, italic: true });
  expect(["{", "{}", undefined].map(fieldStyle)).toEqual([usual, usual, usual]);
});

test("a change of fields and flags can be taken out of a board that went on, and no other", () => {
  const other = PART.replaceAll("1", "2");
  const valued = PART.replace('"R1")', '"R1")\n\t\t(property "Value" "4k7") (attr dnp)');
  const moved = (part: string) => part.replace("(at 10 10)", "(at 11 10)");
  const without = (now: string[], made: string[]) =>
    withoutFieldChange(board(...now).text, board(PART, other).text, board(...made).text);
  const later = [via(0), moved(other)];
  expect(without([...later, valued], [valued, other])).toBe(board(...later, PART).text);
  expect(without([...later, moved(valued)], [valued, other])?.replaceAll(" \n", "\n")).toBe(
    board(...later, moved(PART)).text,
  );
  expect(without([...later], [valued, other])).toBeNull();
  for (const made of [
    [moved(PART), other],
    [PART, other, via(0)],
    [PART.replace('"R1"', '"R9"'), other],
    [PART, via(0)],
  ])
    expect(without(made, made)).toBeNull();
  // So it is in a sheet.
  const symbol = (value: string, dnp: string) => `(symbol (dnp ${dnp}) (uuid "r1") (property "Value" "${value}"))`;
  const sheet = (...items: string[]) => `(kicad_sch (lib_symbols (symbol "R")) ${items.join(" ")})`;
  const mine = '(text "mine")';
  const made = symbol("11k", "yes");
  expect(withoutFieldChange(sheet(mine, made), sheet(symbol("10k", "no")), sheet(made))).toBe(
    sheet(mine, symbol("10k", "no")),
  );
  // Others may have moved the value's text, or changed another field; but not the value itself, nor the part's number.
  const field = (value: string, at = 0, note = "", mpn = "") => {
    const fields = `(property "Value" "${value}" (at ${at} 0)) (property "Note" "${note}") (property "MPN" "${mpn}")`;
    return sheet(`(symbol (uuid "r1") ${fields})`);
  };
  for (const [now, left] of [
    [field("11k", 5), field("10k", 5)],
    [field("11k", 0, "new"), field("10k", 0, "new")],
    [field("11k", 0, "", "11K-1"), null],
    [field("12k"), null],
  ] as const)
    expect(withoutFieldChange(now, field("10k"), field("11k"))).toBe(left);
  // Others have given a part the same number again, which has another id on a board.
  const again = board(numbered("m2"), via(0)).text;
  expect(withoutFieldChange(again, board(numbered("m1")).text, board(PART).text)).toBe(again);
  expect(withoutFieldChange(again, board(PART).text, board(numbered("m1")).text)).toBe(null);
  // A field that the change removed comes back in its place.
  const part = (...fields: string[]) =>
    sheet(`(symbol\n\t\t(uuid "r1")${fields.map((field) => `\n\t\t(property ${field})`).join("")}\n\t)`);
  const [old, now, note, size] = ['"Value" "10k"', '"Value" "11k"', '"Note" "new"', '"Size" "1"'] as const;
  expect(withoutFieldChange(part(now, size), part(old, note, size), part(old, size))).toBe(part(now, note, size));
  // What others have decided anew can stay; a part number only with all that the change said of which part is bought.
  const bought = (value: string, mpn: string, size = "0603") =>
    part(`"Value" "${value}"`, `"MPN" "${mpn}"`, `"Footprint" "${size}"`);
  const anew = '"Note" "other"';
  for (const [here, was, is, stays] of [
    [bought("2k", "B"), bought("10k", ""), bought("1k", "A"), true],
    [bought("1k", "B"), bought("10k", ""), bought("1k", "A"), false],
    [bought("2k", "B", "0805"), bought("10k", ""), bought("1k", "A", "0805"), false],
    [part(old, anew), part(old), part(old, note), true],
    [part(old, anew), part(old, note), part(old), true],
    [part(old), part(old, note), part(old, anew), true],
  ] as const)
    expect(withoutFieldChange(here, ...lessDecidedSince(here, was, is))).toBe(stays ? here : null);
  const placed = (y: number, value: string) =>
    sheet(
      `(symbol\n\t\t(at 1 ${y})\n\t\t(uuid "r1")\n\t\t(property "Value" "${value}"\n\t\t\t(at 1 ${y + 1})\n\t\t)\n\t)`,
    );
  const elsewhere = placed(9, "1k");
  const value = lessDecidedSince(elsewhere, placed(1, "10k"), placed(2, "1k"));
  expect(withoutFieldChange(elsewhere, ...value)).toBe(placed(9, "10k"));
  // A datasheet that came since is the new part's, if there is one.
  type Diode = [value: string, mpn: string];
  const diode = ([value, mpn]: Diode, datasheet = "") => {
    const fields = `(property "Value" "${value}") (property "MPN" "${mpn}") (property "Datasheet" "${datasheet}")`;
    return sheet(`(symbol (uuid "d1") ${fields})`);
  };
  const rows: [was: Diode, is: Diode, isLeft: boolean][] = [
    [["SS34", ""], ["PMEG3020EH", ""], false],
    [["4.7u", ""], ["2.2u", ""], false],
    [["4.7u", "A-475"], ["4.7u", "B-475"], false],
    [["0.1uF", ""], ["100n", ""], true],
    [["SS34", ""], ["SS34", "SS34-E3"], true],
  ];
  for (const [was, is, isLeft] of rows)
    expect(withoutFieldChange(diode(is, "a.pdf"), diode(was), diode(is))).toBe(isLeft ? diode(was, "a.pdf") : null);
  // A maker who came since is that of the new number, if another comes back.
  const from = (mpn: string, maker: string) => part(`"MPN" "${mpn}"`, `"Manufacturer" "${maker}"`);
  for (const [was, maker, now, isLeft] of [
    ["", "", "C", true],
    ["A-1", "", "C", false],
    ["A-1", "C", "", true],
  ] as const)
    expect(withoutFieldChange(from("B-2", now), from(was, maker), from("B-2", maker))).toBe(
      isLeft ? from(was, now) : null,
    );
});

test("parts get a reference in each use of their sheet that they lack, and units of one part the same", () => {
  const part = (id: string, unit: number, ...refs: string[]) => {
    const uses = refs.map((ref, i) => `(path "/${i}" (reference "${ref}") (unit ${unit}))`);
    return `(symbol (uuid "${id}") (property "Reference" "${refs[0]}") (instances (project "p" ${uses.join(" ")})))`;
  };
  const sheet = (...parts: string[]) => new SheetFile("a", `(kicad_sch (version 20250114) ${parts.join(" ")})`);
  const r = part("r", 1, "R201", "R301", "R401");
  const given = sheet(r, part("a", 1, "U202", "U302"), part("b", 2, "U202", "U302"), part("c", 1, "C202", "C302"));
  const text = withAllUses(given, given.symbols().slice(1), ["/0", "/1", "/2"], new Set(["C402", "C1"]));
  const refs = new SheetFile("a", text).symbols().map((symbol) => instanceRefs(symbol).map((use) => use.reference));
  expect(refs.map((each) => each.join(" "))).toEqual([
    "R201 R301 R401",
    "U202 U302 U402",
    "U202 U302 U402",
    "C202 C302 C2",
  ]);
});

test("a change of some items can be taken out of a sheet on which others worked", () => {
  const part = (id: string, lib: string, value = "1") =>
    `(symbol (lib_id "${lib}") (uuid "${id}") (property "Value" "${value}"))`;
  const wire = (id: string, x = 0, end = 9) =>
    `(wire\n\t\t(pts\n\t\t\t(xy ${x} 0) (xy ${end} 0)\n\t\t)\n\t\t(uuid "${id}")\n\t)`;
  const sheet = (libs: string[], ...items: string[]) =>
    `(kicad_sch (version 20250114) (uuid "s") (lib_symbols${libs.map((lib) => `\n\t\t(symbol "${lib}")`).join("")}\n\t)\n\t${items.join("\n\t")}\n)`;
  const bare = (text: string | null) => text?.replace(/\s+/g, "");
  const [c, polar, r] = [part("c", "C"), part("c", "P"), part("r", "R")];
  const start = sheet(["C", "R"], wire("a"), c, r);
  const replaced = sheet(["P", "R"], wire("a"), polar, r);
  const valued = part("r", "R", "2");
  const noted = (symbol: string) => symbol.replace(/\)$/, ' (property "Note" "new"))');
  const dot = '(junction (at 5 0) (uuid "j"))';
  const joint = [wire("a", 0, 5), wire("b", 5)];
  const branch = wire("c", 5, 5).replace("(xy 5 0)\n", "(xy 5 4)\n");
  type Row = [now: string, before: string, after: string, left: string | null];
  const rows: Row[] = [
    // another symbol and its library's, beside a new value and a wire
    [
      sheet(["P", "R"], wire("a"), wire("b"), polar, valued),
      start,
      replaced,
      sheet(["C", "R"], wire("a"), wire("b"), c, valued),
    ],
    // a later part needs the library's symbol, too
    [
      sheet(["P", "R"], wire("a"), polar, part("d", "P"), r),
      start,
      replaced,
      sheet(["C", "P", "R"], wire("a"), c, part("d", "P"), r),
    ],
    // the last other part that needed it has gone since
    [sheet(["P"], polar), sheet(["C"], c, part("d", "C")), sheet(["C", "P"], polar, part("d", "C")), sheet(["C"], c)],
    // wires drawn and taken off
    [sheet([], wire("a"), wire("b")), sheet([]), sheet([], wire("a")), sheet([], wire("b"))],
    [sheet([], wire("b")), sheet([], wire("a")), sheet([]), sheet([], wire("a"), wire("b"))],
    [sheet([], wire("a", 5)), sheet([]), sheet([], wire("a")), null],
    // one wire in place of another, which the next has replaced since
    [sheet([], wire("b"), wire("c")), sheet([], wire("a")), sheet([], wire("b")), sheet([], wire("a"), wire("c"))],
    [sheet([], wire("c")), sheet([], wire("a")), sheet([], wire("b")), null],
    // wires that KiCad has only joined when it saved the sheet, whichever of them it kept; and one that goes on
    ...[wire("a"), wire("b", 9, 0), wire("b", 0, 10)].map((joined, i): Row => {
      const first = sheet([], wire("a", 0, 5));
      return [sheet([], joined), first, sheet([], wire("a", 0, 5), wire("b", 5)), i < 2 ? first : null];
    }),
    // numbers that KiCad writes otherwise
    [
      sheet([], wire("a"), wire("b")),
      sheet([]),
      sheet([], wire("a").replace("xy 9 0", "xy 9.00 0")),
      sheet([], wire("b")),
    ],
    // a branch that was taken off: KiCad drops its junction and joins what is left
    [
      sheet([], wire("a")),
      sheet([], dot, ...joint, branch),
      sheet([], dot, ...joint),
      sheet([], dot, ...joint, branch),
    ],
    // a junction that joins nothing, which the change drew with another wire
    [sheet([], wire("b", 0, 5)), sheet([], wire("a")), sheet([], dot, wire("b", 0, 5)), sheet([], wire("a"))],
    [sheet(["P", "R"], wire("a"), part("c", "P", "3"), r), start, replaced, null],
    // a value, beside a wire, of a part to which others have given a note since; or yet another value
    ...["2", "3"].map((value): Row => {
      const now = sheet(["R"], wire("a"), noted(part("r", "R", value)));
      return [now, sheet(["R"], r), sheet(["R"], wire("a"), valued), value === "2" ? sheet(["R"], noted(r)) : null];
    }),
  ];
  for (const [now, before, after, left] of rows)
    expect(bare(withoutItemChange(now, before, after)?.text ?? null)).toBe(left ? bare(left) : undefined);
});

test("a use of the sheet that came or went since keeps no change of its parts from being taken out", () => {
  const used = (value: string, refs: string, shown = refs[0]) => {
    const uses = [...refs].map((ref) => `(path "/root/${ref}" (reference "R${ref}") (unit 1))`);
    const fields = `(property "Reference" "R${shown}") (property "Value" "${value}")`;
    return `(symbol (lib_id "R") (at 1 1) (uuid "r") ${fields} (instances (project "amp" ${uses.join(" ")})))`;
  };
  const sheet = (...items: string[]) =>
    `(kicad_sch (version 20250114) (uuid "s") (lib_symbols (symbol "R")) ${items.join(" ")})`;
  const bare = (text: string | null | undefined) => text?.replace(/\s+/g, "");
  const rows: [now: string[], before: string[], after: string[], left: string[] | null][] = [
    [[used("2", "123")], [used("1", "12")], [used("2", "12")], [used("1", "123")]],
    [[used("2", "123", "3")], [used("1", "12")], [used("2", "12")], [used("1", "123", "3")]],
    [[used("2", "2")], [used("1", "12")], [used("2", "12")], [used("1", "2")]],
    // it had numbered the parts, or placed one
    [[used("1", "456")], [used("1", "12")], [used("1", "45")], [used("1", "126")]],
    [[used("1", "123")], [], [used("1", "12")], []],
    [[used("2", "123")], [], [used("1", "12")], null],
    [[used("3", "123")], [used("1", "12")], [used("2", "12")], null],
  ];
  for (const [now, before, after, left] of rows) {
    const texts = [now, before, after].map((items) => sheet(...items)) as [string, string, string];
    const wanted = left ? bare(sheet(...left)) : undefined;
    expect(bare(withoutItemChange(...texts)?.text)).toBe(wanted);
    const isValue = before.length > 0 && after[0] !== used("1", "45");
    if (isValue) expect(bare(withoutFieldChange(...texts))).toBe(wanted);
  }
});

test("a change of some objects can be taken out of a board on which others worked", () => {
  const moved = (part: string) => part.replace("(at 10 10)", "(at 11 10)");
  const valued = (part: string) => part.replace('"R1")', '"R1") (property "Value" "4k7")');
  const lettered = (part: string, at: number) => part.replace('"R1")', `"R1" (at 0 ${at} 0))`);
  const other = via(5).replace('"v"', '"w"');
  const third = via(7).replace('"v"', '"x"');
  const hole = PART.replace('"R1"', '"REF**"');
  const pour = zone(3, "(fill yes)");
  const bare = (text: string | null) => text?.replace(/\s+/g, "");
  const without = (now: string[], before: string[], after: string[]) =>
    bare(withoutObjectChange(board(...now).text, board(...before).text, board(...after).text)?.text ?? null);
  const rows: [now: string[], before: string[], after: string[], left: string[] | null][] = [
    // tracks drawn, taken off and led otherwise, beside another's
    [[valued(PART), via(0), other], [PART], [PART, via(0)], [valued(PART), other]],
    [[valued(PART), other], [PART, via(0)], [PART], [valued(PART), via(0), other]],
    [
      [PART, via(1), other],
      [PART, via(0)],
      [PART, via(1)],
      [PART, via(0), other],
    ],
    [[PART, via(2)], [PART, via(0)], [PART, via(1)], null],
    // a track in place of another, which the next has replaced since
    [[PART, third], [PART, via(0)], [PART, other], null],
    // a track taken off beside a new part, which is gone since
    [[], [via(0)], [PART], [via(0)]],
    // a track taken off, which the next has drawn again in its place
    [[PART, via(0)], [PART, via(0), other], [PART], [PART, via(0), other]],
    // one moves a part, another gives it a value
    [[moved(valued(PART))], [PART], [moved(PART)], [valued(PART)]],
    [[moved(valued(PART))], [moved(PART)], [moved(valued(PART))], [moved(PART)]],
    [[moved(PART)], [PART], [PART.replace("(at 10 10)", "(at 12 10)")], null],
    // one moves a part and gives it a number, which another has given it again
    [[numbered("m2")], [moved(numbered("m1"))], [PART], [moved(numbered("m2"))]],
    [[numbered("m2")], [PART], [numbered("m1")], null],
    // one places a part, and who places another beside it clears its reference
    [[moved(lettered(PART, 3))], [lettered(PART, 1)], [moved(lettered(PART, 2))], [lettered(PART, 3)]],
    [[lettered(PART, 3), other], [], [lettered(PART, 2)], [other]],
    [[moved(PART), other], [], [PART], null],
    // one takes a part off, another places it anew
    [[PART.replace('"f1"', '"f2"')], [PART], [], null],
    // which goes beside another hole or logo
    [[hole.replace('"f1"', '"f2"')], [hole], [], [hole, hole.replace('"f1"', '"f2"')]],
    // fills follow from the rest
    [[other, zone(3, "(fill yes)", 7)], [zone(3, "(fill)", 8)], [pour], [other, zone(3, "(fill yes)", 7)]],
    [[other], [pour], [], [other, pour]],
  ];
  for (const [now, before, after, left] of rows)
    expect(without(now, before, after)).toBe(left ? bare(board(...left).text) : undefined);

  // A part that is gone stays away when its move is undone. Without it, the move can't be done again.
  const [there, placed] = [board(PART).text, board(moved(PART)).text];
  expect(bare(withoutObjectChange(board().text, there, placed)!.text)).toBe(bare(board().text));
  expect(withoutObjectChange(board().text, placed, there, [], new Set(), true)).toBeNull();

  // A part whose pad a sync has put on another net since.
  const padOn = (net: string) => board(PART.replace('(net 3 "GND")', `(net ${net}) (uuid "p1")`)).text;
  const synced = padOn('1 "A"');
  for (const [before, left] of [
    [board().text, board().text],
    [padOn('2 "unused"'), synced],
  ] as const) {
    expect(withoutObjectChange(synced, before, padOn('3 "GND"'))).toBeNull();
    expect(bare(withoutObjectChange(synced, before, padOn('3 "GND"'), [], new Set(["p1"]))!.text)).toBe(bare(left));
  }

  // The change brought a net that nothing else uses, and another has numbered the nets anew since.
  const named = (text: string, ...nets: string[]) =>
    text.replace(/\(net 0.*"GND"\)/s, ["", ...nets].map((net, i) => `(net ${i} "${net}")`).join("\n\t"));
  const before = named(board(via(0, 1)).text, "GND");
  const after = named(board(via(0, 1), via(5, 2).replace('"v"', '"w"')).text, "GND", "NEW");
  const now = named(board(via(0, 2), via(5, 1).replace('"v"', '"w"')).text, "NEW", "GND");
  expect(withoutObjectChange(now, before, after)?.text).toBe(before);
  // It put another part on a net, which got a new name. Its first Undo has left that part there, and the rest is back.
  const onNet = (id: string, net: string) => PART.replace("f1", id).replace('"R1"', `"${id}"`).replace('3 "GND"', net);
  const joined = named(board(onNet("a", '2 "NEW"'), onNet("b", '2 "NEW"')).text, "OLD", "NEW");
  const [first, half] = [[], [onNet("b", '2 "NEW"')]].map((more) =>
    named(board(onNet("a", '1 "OLD"'), ...more).text, "OLD", ...more.map(() => "NEW")),
  ) as [string, string];
  expect(bare(withoutObjectChange(half, first, joined)!.text)).toBe(bare(first));
  // The change took off the last of a net, and another has cleared the table of it since.
  const ground = (net: number) => via(5, net).replace('"v"', '"w"');
  const bared = named(board(ground(2)).text, "A", "GND");
  const back = withoutObjectChange(
    named(board(ground(1)).text, "GND"),
    named(board(via(0, 1), ground(2)).text, "A", "GND"),
    bared,
  );
  expect(bare(back!.text)).toBe(bare(named(board(ground(1), via(0, 2)).text, "GND", "A")));

  // A connection was taken off, and others have led their own: a part of the way, and all of it.
  const parts = [PART, PART.replaceAll("1", "2").replace("(at 20 20)", "(at 10 20)")];
  const track = (x: number, y: number) =>
    `(segment (start ${x} 10) (end ${x} ${y}) (width 0.2) (layer "F.Cu") (net 3) (uuid "${x}"))`;
  const anew = (y: number) => {
    const [now, before, after] = [[track(10.4, y)], [track(10, 20)], []].map((led) => board(...parts, ...led).text);
    return withoutObjectChange(now!, before!, after!)!.anew;
  };
  expect([anew(15), anew(20)]).toEqual([[], ["GND"]]);
  // A part goes whose pad others had led on from, and these lead to the next one since: it comes back beside that.
  const [at1, at2, at3] = ["10 10", "10 20", "30 30"] as const;
  const led = (from: string, to: string) =>
    `(segment (start ${from}) (end ${to}) (width 0.2) (layer "F.Cu") (net 3) (uuid "${from}${to}"))`;
  const [R1, R2, R3] = [...parts, PART.replaceAll("1", "3")] as [string, string, string];
  const own = led(at1, at2);
  const [here, with2, without2] = [
    [R1, R3, led(at1, at3)],
    [R1, R2, R3, own, led(at2, at3)],
    [R1, R3, led(at2, at3)],
  ].map((all) => board(...all).text) as [string, string, string];
  expect(withoutObjectChange(here, with2, without2)!.anew).toEqual([]);

  // Who adds a part may rename a net: what comes back is on it by its new name, and what others drew by its old one.
  const [plain, drawn] = [board(PART).text, board(PART, via(0)).text];
  const earth = (text: string) => text.replaceAll("GND", "EARTH");
  expect(bare(withoutObjectChange(earth(plain), drawn, plain)!.text)).toBe(bare(earth(drawn)));
  expect(withoutObjectChange(earth(drawn), plain, earth(plain))?.text).toBe(drawn);
  // The net has its old name again, but not all of the change that had renamed it is gone.
  expect(withoutObjectChange(drawn, plain, earth(drawn))?.text).toBe(plain);
  // Without a part on both boards nobody can tell which net it is now.
  expect(withoutObjectChange(earth(board().text), drawn, plain)).toBeNull();
});
