/*
 * Checks how a layout's class table is carried into a KiCad project's net settings and into the
 * impedance targets kept beside them, and how the table is compared with what KiCad holds. `row`
 * and `table` build the layout, and most tests write it into `PROJECT` or a variant of it. Several
 * tests feed a call's output into the next call, so later expectations rest on what the earlier
 * writes left. Text goes in and comes out as strings, which lets the tests check that comments,
 * spacing and foreign entries survive.
 */
import { type ClassRow, emptyLayout, type LayoutRecord } from "@gavrovesk/hub/layout/model";
import {
  classMismatches,
  keepClasses,
  netclassWrite,
  parse,
  valueMismatches,
  withTargets,
} from "@gavrovesk/hub/layout/netclasses";
import { expect, test } from "vitest";

/**
 * Value columns start as null, which means that the table leaves them open. `more` is spread last,
 * so a test names just the columns it cares about.
 */
const row = (id: string, kicad: string, nets: string[], more: Partial<ClassRow> = {}) =>
  ({
    id,
    kicad,
    nets,
    pairs: [],
    width: null,
    clearance: null,
    via: null,
    pair: null,
    target: null,
    ...more,
  }) as ClassRow;
const table = (...classes: ClassRow[]): LayoutRecord => ({ ...emptyLayout(), classes });

/**
 * The comment and the `//` inside the URL string would trip a plain JSON parser or a careless
 * comment stripper. The first `null` in the text is the value of `netclass_assignments`, which a
 * test below replaces.
 */
const PROJECT = `{
  // by hand
  "net_settings": {
    "classes": [
      { "name": "Default", "priority": 2147483647, "track_width": 0.2 },
      { "name": "Power", "track_width": 0.5, "priority": 4 }
    ],
    "netclass_assignments": null,
    "netclass_patterns": [{ "netclass": "Power", "pattern": "+*V" }]
  },
  "text_variables": { "URL": "http://x // y" }
}
`;

test("names the nets that leave a class of the person's", () => {
  // `replace` with a string changes the first match only. Wide is now used by assignments and by a
  // pattern, yet has no entry in `classes`.
  const own = PROJECT.replace("null", '{ "CLK": ["Wide"], "EN": ["Wide"] }').replace(
    '"pattern": "+*V" }',
    '"pattern": "+*V" }, { "netclass": "Wide", "pattern": "RST" }',
  );
  // CLK was in Wide by name and RST by pattern, and both are reported. EN is in Wide too, but the
  // table has no such net, so the list ends before it.
  expect(netclassWrite(own, table(row("clk", "Power", ["CLK", "RST"])), null).summary).toContainEqual(
    expect.stringMatching(/^taken out of class Wide, which the table doesn’t have: CLK, RST;/),
  );
});

test("writes the table into the project and leaves every other byte", () => {
  const layout = table(
    row("gnd", "Default", ["GND"], { clearance: 0.15 }),
    row("vbus", "Power", ["+5V"], { width: 0.8, via: { size: 0.8, drill: 0.4 } }),
    row("usb", "USB", ["USB_D+", "USB_D-"], {
      pairs: [["USB_D+", "USB_D-"]],
      pair: { width: 0.21, gap: 0.15 },
      target: { mode: "diff", ohms: 90, tolerance: 0.1 },
    }),
    row("clk", "Clock", ["CLK"]),
  );
  const written = netclassWrite(PROJECT, layout, null);
  // The table holds five nets, but GND belongs to Default and needs no assignment, which leaves
  // four.
  expect(written.summary).toEqual([
    "class Clock added",
    "class Default: clearance 0.15",
    "class Power: track_width 0.5 → 0.8, via_diameter 0.8, via_drill 0.4",
    "class USB added (diff_pair_width 0.21, diff_pair_gap 0.15)",
    "4 net assignments by name",
    "1 impedance target in .gavrovesk/impedance.json",
  ]);
  // New classes count on from Power's priority 4, giving 5 and 6. The 2147483647 of Default must
  // stay out of that count.
  const { net_settings } = parse(written.pro) as { net_settings: Record<string, unknown> };
  expect(net_settings.classes).toMatchObject([
    { name: "Default", clearance: 0.15, track_width: 0.2 },
    { name: "Power", priority: 4, via_drill: 0.4 },
    { name: "Clock", priority: 5 },
    { name: "USB", priority: 6, diff_pair_gap: 0.15 },
  ]);
  expect(net_settings.netclass_assignments).toEqual({ "+5V": "Power", CLK: "Clock", "USB_D+": "USB", "USB_D-": "USB" });
  // Anchored at both ends: the comment, the inner spacing of the pattern and URL lines and the
  // final newline must all come through.
  expect(written.pro).toMatch(
    /^{\n {2}\/\/ by hand\n[\s\S]*"netclass_patterns": \[\{ "netclass": "Power", "pattern": "\+\*V" }]\n {2}},\n {2}"text_variables": { "URL": "http:\/\/x \/\/ y" }\n}\n$/,
  );
  expect(JSON.parse(written.impedance!)).toMatchObject({
    format: 1,
    targets: [{ class: "usb", kicad: "USB", mode: "diff", ohms: 90, pairs: [["USB_D+", "USB_D-"]] }],
  });
  // Writing the same table again changes nothing: the project text is identical, and a null
  // `impedance` stands for no new text.
  expect(netclassWrite(written.pro, layout, written.impedance)).toEqual({
    pro: written.pro,
    open: [],
    impedance: null,
    summary: [],
  });
  // Emptying a value in the table doesn't delete it from the project. The 0.8 written before stays
  // and is reported as open.
  const without = { classes: layout.classes.map((own) => (own.kicad === "Power" ? { ...own, width: null } : own)) };
  expect(netclassWrite(written.pro, without, written.impedance).open).toEqual([
    expect.stringMatching(/^class Power keeps track_width 0\.8 in KiCad, which the table leaves open/),
  ]);

  // Here the memberships become patterns, with the `+` of a net name escaped. The handmade `+*V`
  // stays first and unescaped, and the rest sort by character code: CLK, USB_D-, USB_D\+, \+5V.
  const kept = keepClasses(written.pro, layout);
  expect((parse(kept) as { net_settings: object }).net_settings).toMatchObject({
    netclass_patterns: [
      { netclass: "Power", pattern: "+*V" },
      { netclass: "USB", pattern: "USB_D-" },
      { netclass: "USB", pattern: "USB_D\\+" },
      { netclass: "Power", pattern: "\\+5V" },
      { netclass: "Clock", pattern: "CLK" },
    ].sort(({ pattern: a }, { pattern: b }) => (a === "+*V" ? -1 : b === "+*V" ? 1 : a < b ? -1 : 1)),
  });
  expect(keepClasses(kept, layout)).toBe(kept);
  // CLK moves to Default, so its old pattern must go without a successor, while USB_D+ gets one
  // for its new class.
  const moved = table(row("clk", "Default", ["CLK"]), row("usb", "Fast", ["USB_D+"]));
  expect((parse(keepClasses(kept, moved)) as { net_settings: object }).net_settings).toMatchObject({
    netclass_patterns: expect.not.arrayContaining([{ netclass: "Clock", pattern: "CLK" }]),
  });
  expect(keepClasses(kept, moved)).toContain('"netclass": "Fast"');
});

test("writes only the rows asked for, and only their targets", () => {
  const target = (ohms: number) => ({ target: { mode: "single", ohms, tolerance: 0.1 } as const });
  const layout = (a: number, b: number) => table(row("a", "A", ["N1"], target(a)), row("b", "B", ["N2"], target(b)));
  const targets = (text: string | null) => JSON.parse(text!).targets.map((one: { ohms: number }) => one.ohms);
  // The last argument lists row ids. Row a is in the table with 50 ohms, but neither its class nor
  // its target is written.
  const written = netclassWrite(PROJECT, layout(50, 60), null, ["b"]);
  expect(written.summary).toEqual([
    "class B added",
    "1 net assignment by name",
    expect.stringContaining("1 impedance target"),
  ]);
  expect(targets(written.impedance)).toEqual([60]);
  // The table now says 70 for b, but only a is asked for, so b keeps the 60 written before.
  const both = netclassWrite(written.pro, layout(50, 70), written.impedance, ["a"]);
  expect(targets(both.impedance)).toEqual([50, 60]);
  // Row a has lost its target and row b is gone. Asking for a drops just the 50; asking for no
  // rows in particular drops b's 60 as well.
  const rest = table(row("a", "A", ["N1"]));
  expect(targets(netclassWrite(both.pro, rest, both.impedance, ["a"]).impedance)).toEqual([60]);
  expect(targets(netclassWrite(both.pro, rest, both.impedance).impedance)).toEqual([]);
});

test("refuses what can't be written", () => {
  // Sharing a KiCad class is no error in itself: the equal widths pass, and the clearances
  // conflict.
  const split = table(
    row("a", "X", [], { width: 0.2, clearance: 0.1 }),
    row("b", "X", [], { width: 0.2, clearance: 0.2 }),
  );
  expect(() => netclassWrite(PROJECT, split, null)).toThrow(
    "Rows a and b both write KiCad class X with different clearance (0.1 and 0.2). Give one row its own KiCad class, or the same values.",
  );
  expect(() => netclassWrite("{}", split, null)).toThrow(/^The project file has no net_settings\./);
});

test("tells which nets KiCad has in another class", () => {
  const layout = table(row("a", "A", ["N1", "N2", "N3"]), row("d", "Default", ["N4"]));
  // The first class listed decides. N1 has A first and agrees, N2 has B first, N3 is unknown to
  // KiCad and is passed over, and an empty list counts as Default for N4.
  const read = new Map([
    ["N1", ["A", "B"]],
    ["N2", ["B", "A"]],
    ["N4", []],
  ]);
  expect(classMismatches(layout, read)).toEqual([{ net: "N2", want: "A", got: "B,A" }]);
});

test("puts one change into the impedance targets, and leaves what others wrote there", () => {
  // Null stands for no file and stays null, whereas `{}` becomes a file with an empty target list.
  // The cases below keep the two apart.
  const text = (rows: Record<string, number> | null) =>
    rows && JSON.stringify({ targets: Object.entries(rows).map(([id, ohms]) => ({ class: id, ohms })) });
  const rowsIn = (text: string | null) =>
    text &&
    Object.fromEntries(JSON.parse(text).targets.map((row: { class: string; ohms: number }) => [row.class, row.ohms]));
  type Rows = Record<string, number> | null;
  // `now` is the file as it stands, and `was` to `is` the change put into it. In the fourth case
  // someone has made 55 of the 50 that the change starts from: the plain call writes 70, the
  // gentle one keeps 55. Row b, which the change doesn't mention, stays either way.
  const cases: [now: Rows, was: Rows, is: Rows, result: Rows, gently: Rows][] = [
    [null, null, { a: 50 }, { a: 50 }, { a: 50 }],
    [{ c: 1 }, null, { a: 50, c: 90 }, { a: 50, c: 90 }, { a: 50, c: 1 }],
    [{ a: 50, b: 60 }, { a: 50 }, { a: 70 }, { a: 70, b: 60 }, { a: 70, b: 60 }],
    [{ a: 55, b: 60 }, { a: 50 }, { a: 70 }, { a: 70, b: 60 }, { a: 55, b: 60 }],
    [{ a: 50, b: 60 }, { a: 50 }, null, { b: 60 }, { b: 60 }],
    [{ a: 50 }, { a: 50 }, null, null, null],
    [{ a: 50 }, { a: 50 }, {}, {}, {}],
  ];
  for (const [now, was, is, result, gently] of cases) {
    const change = { was: text(was), is: text(is) };
    expect([false, true].map((isGentle) => rowsIn(withTargets(text(now), change, isGentle)))).toEqual([result, gently]);
  }
  // In the table's order.
  const made = withTargets(text({ a: 1, c: 3 }), { was: null, is: text({ a: 1, b: 2, c: 3 }) });
  // `toEqual` ignores the order of keys, so the place of b between a and c is checked on the key
  // list.
  expect(Object.keys(rowsIn(made)!)).toEqual(["a", "b", "c"]);
  expect(() => withTargets("<<<", { was: null, is: text({ a: 1 }) })).toThrow("impedance.json can’t be read");
});

test("tells which values KiCad's classes have otherwise than the table", () => {
  const layout = table(row("v5", "Power", ["+5V"], { width: 0.5, clearance: 0.15 }), row("clk", "Clock", ["CLK"]));
  // Own is missing from the table and Clock from KiCad's classes; neither counts as a mismatch.
  const kicad = (clearance: number) => [{ name: "Power", track_width: 0.5, clearance }, { name: "Own" }];
  expect(valueMismatches(layout, kicad(0.2))).toEqual(["Power: clearance 0.2 (the table: 0.15)"]);
  expect(valueMismatches(layout, kicad(0.15))).toEqual([]);
  // KiCad takes from the default class what another lacks.
  const lacking = [
    { name: "Default", clearance: 0.2 },
    { name: "Power", track_width: 0.5, clearance: null },
  ];
  expect(valueMismatches(layout, lacking)).toEqual(["Power: clearance 0.2 (the table: 0.15)"]);
});
