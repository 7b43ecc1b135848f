/*
 * Checks which old pin hands its connection to which new pin when a part is swapped, and what is
 * said about doubtful pairs. `pins` turns short texts into library pins, and `plan` runs planPins
 * on two such lists and flattens the result into strings such as “3→7 name”, whose last words tell
 * how the pair was found. An optional table of nets tells the planner which old pins are connected
 * to each other.
 */
import { clash, type LibraryPin, pinName, planPins } from "@gavrovesk/kicad/swap";
import type { PinMap } from "@gavrovesk/protocol/wire/parts";
import { expect, test } from "vitest";

/** Pins as "number name type side unit", the rest optional. */
const pins = (...texts: string[]): LibraryPin[] =>
  texts.map((text) => {
    // The fields go by position, so a unit can be given only after a type and a side. “2 GND”
    // becomes a passive pin in unit 1 with an undefined side.
    const [number, name, type = "passive", side, unit = "1"] = text.split(" ");
    return { number: number!, name: name!, type, side: side as LibraryPin["side"], unit: Number(unit) };
  });

/** Old pins on the same letter share a net; "-" is not connected. */
const nets = (byPin: Record<string, string>) => (a: string, b: string) =>
  byPin[a] !== undefined && byPin[a] !== "-" && byPin[a] === byPin[b];

/**
 * Without `on`, planPins gets undefined instead of a net test, which differs from a table in which
 * no two pins share a net. A dropped pin reads “2 given” where the planner marks it as the
 * caller's wish, as for EN mapped to null below.
 */
const plan = (olds: LibraryPin[], news: LibraryPin[], given?: PinMap, on?: Record<string, string>) => {
  const { carry, dropped, added, errors, notes } = planPins(olds, news, given, on && nets(on));
  return {
    carry: carry.map(({ from, to, by }) => `${from}→${to} ${by}`),
    dropped: dropped.map(({ pin, given }) => pin.number + (given ? " given" : "")),
    added: added.map((pin) => pin.number),
    errors,
    notes,
  };
};

/**
 * Spread into a toEqual, this fails a test on any unexpected drop, addition, error or note;
 * toMatchObject ignores the lists it isn't given.
 */
const none = { carry: [], dropped: [], added: [], errors: [], notes: [] };

test("names are compared without their markup", () => {
  // A bar, in the new style or the old, becomes “!” before what it covers, but a lone “~” stays,
  // as KiCad writes an empty name so. Case, spaces and subscript markup are dropped.
  const names = { "~{RST}": "!rst", "~RST": "!rst", "~": "~", "V DD": "vdd", "R~{W}": "r!w", "V_{IN}": "vin" };
  expect(Object.keys(names).map(pinName)).toEqual(Object.values(names));
  const clashes = [
    ["input", "power_in"],
    ["input", "output"],
    ["no_connect", "input"],
    ["output", "passive"],
  ];
  expect(clashes.map(([a, b]) => clash(a!, b!))).toEqual([false, true, true, false]);
});

test.each([
  ["IN", "OUT"],
  ["VI", "VO"],
])("a pin is known by its short name too, at another number where nothing else matches it: %s, %s", (input, output) => {
  const olds = pins("1 VIN power_in", "2 GND", "3 VOUT power_out");
  expect(plan(olds, pins(`1 ${input} power_in`, "2 GND", `3 ${output} power_out`)).carry).toEqual([
    "1→1 number and name",
    "2→2 number and name",
    "3→3 number and name",
  ]);
  // Input and output have changed places, so going by number would put the supply on the output.
  // The note lists just the pairs that moved: GND → VSS stays at 2 and goes untold.
  expect(plan(olds, pins(`3 ${input} power_in`, "2 VSS", `1 ${output} power_out`))).toMatchObject({
    carry: ["3→1 name", "2→2 number and name", "1→3 name"],
    notes: [`Matched by names that mean the same: 1 (VIN) → 3 (${input}), 3 (VOUT) → 1 (${output}).`],
  });
});

test.each([
  ["two old pins of that meaning on different nets", ["1 VIN power_in", "2 IN input"], ["3 VI power_in"]],
  ["one that has found its pin", ["1 VIN power_in", "2 IN input"], ["1 VIN power_in", "3 VI power_in"]],
  ["a pin of another kind", ["1 VIN power_in"], ["3 VI power_out"]],
  ["its opposite, or another voltage", ["1 ~{EN} input", "2 VCC power_in"], ["3 SHDN input", "4 VDD power_in"]],
])("what names mean matches no pin beside %s", (_, olds, news) => {
  const { carry } = plan(pins(...olds), pins(...news), {}, { 1: "a", 2: "b" });
  // Pairs that agree in number and name are allowed: in the second case VIN may stay at 1, but
  // neither VIN nor IN may claim VI at 3.
  expect(carry.filter((pair) => !pair.endsWith("number and name"))).toEqual([]);
});

test("a supply is known by its other usual name at its own number, unless the part has a pin of the first", () => {
  const olds = pins("4 GND power_in", "8 VCC power_in");
  expect(plan(olds, pins("4 VSS power_in", "8 Vdd power_in")).dropped).toEqual([]);
  // Going by number, VCC would land on VDD at 8, but the new part has a VCC of its own at 7, which
  // wins.
  expect(plan(olds, pins("4 GND power_in", "7 VCC power_in", "8 VDD power_in")).carry).toContain("8→7 name");
});

test("an amplifier's pins are known whether a library calls them IN+ or +, and its output or not", () => {
  const named = pins("1 OUT output", "2 IN- input", "3 IN+ input", "5 +IN input", "6 -IN input", "7 OUT output");
  const plain = pins("1 ~ output", "2 - input", "3 + input", "5 + input", "6 - input", "7 ~ output");
  // Each pin has its own net, so two inputs of one polarity, such as 3 and 5, can't pass for a
  // group that may be joined.
  const on = { 1: "a", 2: "b", 3: "c", 5: "d", 6: "e", 7: "f" };
  for (const [olds, news] of [
    [named, plain],
    [plain, named],
  ] as const)
    expect(plan(olds, news, {}, on)).toEqual({
      ...none,
      carry: ["1", "2", "3", "5", "6", "7"].map((number) => `${number}→${number} number and name`),
    });
  expect(plan(named, pins("2 + input", "3 - input", "1 ~ input"), {}, on).carry).toEqual([]);
});

test("a pin keeps its connection where only one library draws the bar over its name", () => {
  const [barred, plain] = [pins("2 VIN", "3 ~{SHDN} input"), pins("2 VIN", "3 SHDN input")];
  for (const [olds, news] of [
    [barred, plain],
    [plain, barred],
  ] as const)
    expect(plan(olds, news)).toEqual({
      ...none,
      carry: ["2→2 number and name", "3→3 number and name"],
      notes: [`Pin 3 (${olds[1]!.name} → ${news[1]!.name}): only one name has a bar; check the active level.`],
    });
  // Slashes separate functions, and one in common is enough at the same number. HOLD is found as
  // ~{HOLD}, so pin 7 gets the note about the level; DO is found unbarred, so pin 2 gets none.
  const flash = plan(pins("2 DO output", "7 HOLD input"), pins("2 DO/IO_{1}", "7 ~{HOLD}/~{RESET}/IO_{3}"));
  expect(flash.carry, "a function among others").toEqual(["2→2 number and name", "7→7 number and name"]);
  expect(flash.notes).toEqual([expect.stringMatching(/^Pin 7 .* check the active level/)]);
  const address = plan(pins("4 SDO/SA0"), pins("4 SDA/SDI/SDO"));
  expect(address.notes).toEqual([
    "Pin 4 (SDO/SA0 → SDA/SDI/SDO): only some functions are the same; check which is used.",
  ]);
  // I/O and I/Q share the I, A/D and D/C the D. If a single letter counted as a function, both
  // pairs would be carried.
  expect(plan(pins("1 I/O", "2 A/D"), pins("1 I/Q", "2 D/C")).carry, "letters are none").toEqual([]);
  // Q and its inverse are two pins.
  expect(plan(pins("5 Q", "6 ~{Q}"), pins("5 ~{Q}", "7 X")).carry).toEqual(["6→5 name"]);
});

test("a connector keeps its contacts, whatever they are called", () => {
  const olds = pins("1 P1 passive left", "2 PM passive left");
  const [carry, notes] = [["1→1 number", "2→2 number"], ["Matched by number, not by name: 2 (PM → Pin_2)."]];
  // The contacts change from the left side to the right, which doesn't stop a connector's match by
  // number. P1 and Pin_1 agree on the 1, but PM holds no number, so just pin 2 is noted.
  expect(plan(olds, pins("1 Pin_1 passive right", "2 Pin_2 passive right"))).toEqual({ ...none, carry, notes });
  expect(plan(olds, pins("1 K", "2 A")).dropped).toEqual(["1", "2"]);
  const mounted = pins("1 1 passive left", "2 2 passive left", "MP1 MP1", "MP2 MP2");
  const generic = pins("1 Pin_1 passive right", "2 Pin_2 passive right", "MP MountPin");
  // Two old pins are given one new pin. Both are on gnd, so this is no error: the first takes MP
  // and the second is dropped.
  expect(plan(mounted, generic, { MP1: "MP", MP2: "MP" }, { MP1: "gnd", MP2: "gnd" })).toEqual({
    ...none,
    carry: ["1→1 number", "2→2 number", "MP1→MP given"],
    dropped: ["MP2"],
  });
  const wider = pins("1 Pin_1", "2 Pin_2", "3 Pin_3");
  // The given pair uses up old pin 2, so new pin 2 is left over and counts as added, although its
  // number and name would have matched.
  expect(plan(wider.slice(0, 2), wider, { 2: "3" })).toMatchObject({
    carry: ["1→1 number and name", "2→3 given"],
    added: ["2"],
  });
});

test("a switch keeps its ends by their numbers where one library calls them A and B", () => {
  const [plain, lettered] = [
    pins("1 1 passive left", "2 2 passive right"),
    pins("1 A passive top", "2 B passive left"),
  ];
  const carry = ["1→1 number", "2→2 number"];
  expect([plan(plain, lettered), plan(lettered, plain)]).toEqual([
    { ...none, carry },
    { ...none, carry },
  ]);
  expect(plan(plain, pins("1 A", "2 K")).carry, "a diode has a way round").toEqual([]);
});

test("the same symbol keeps its pins", () => {
  const same = pins("1 VDD", "2 GND", "3 ~", "10 10");
  // “~” and a name that repeats the number say nothing, so 3 and 10 are matched by number only,
  // though their names are identical.
  expect(plan(same, same)).toEqual({
    ...none,
    carry: ["1→1 number and name", "2→2 number and name", "3→3 number", "10→10 number"],
  });
});

test("names move, and groups of one name stay together", () => {
  expect(plan(pins("3 ~{RST}", "4 A"), pins("7 ~RST", "4 B"))).toMatchObject({
    carry: ["3→7 name"],
    dropped: ["4"],
    added: ["4"],
  });
  const [olds, news] = [pins("2 GND", "5 GND"), pins("3 GND", "4 GND", "9 GND", "10 NC no_connect")];
  // Pins 2 and 5 share net a, so one can feed the whole group: the three new GND pins are
  // connected from 2, and 5 is dropped without losing a net.
  expect(plan(olds, news, {}, { 2: "a", 5: "a" })).toEqual({
    ...none,
    carry: ["2→3 name group", "2→4 name group", "2→9 name group"],
    dropped: ["5"],
    added: ["10"],
  });
  // With 2 on a and 5 on b, either choice could be wrong, so nothing is carried and each new GND
  // pin gets its own note.
  expect(plan(olds, news, {}, { 2: "a", 5: "b" })).toMatchObject({
    carry: [],
    notes: [
      "Old pins 2, 5 (GND) are on different nets; map them explicitly.",
      ...["3", "4", "9"].map(
        (pin) => `New pin ${pin} (GND) is named like old pins on different nets (2, 5); map it explicitly.`,
      ),
    ],
  });
  // A further pin of the name joins the old one; one of type no_connect doesn't.
  expect(plan(pins("1 GND"), pins("1 GND", "EP GND", "8 GND no_connect"), {}, { 1: "a" })).toMatchObject({
    carry: ["1→1 number and name", "1→EP name group"],
    added: ["8"],
  });
  // Nor has anybody to map what is on nothing.
  const open = pins("1 NC no_connect", "2 NC no_connect");
  expect(plan(open, pins("3 NC no_connect", "4 NC no_connect"), {}, { 1: "a", 2: "b" }).notes).toEqual([]);
});

test("a pair of diodes in series is replaced by its numbers, as KiCad names the pins of one wrongly", () => {
  const bav99 = pins("1 K passive left", "2 A passive right", "3 K passive bottom");
  const bat54s = pins("1 A passive left", "2 K passive right", "3 COM passive bottom");
  const on = { 1: "gnd", 2: "vcc", 3: "in" };
  const carry = ["1→1 number", "2→2 number", "3→3 number"];
  const notes = ["Matched by number alone (the names say nothing): 1, 2, 3. Check them against both datasheets."];
  // Going by name would move K from 1 to 2 and A from 2 to 1, turning the pair round between gnd
  // and vcc. The numbers are kept instead, with a note to check them.
  expect(plan(bav99, bat54s, {}, on)).toEqual({ ...none, carry, notes });
  expect(plan(bat54s, bav99, {}, on)).toEqual({ ...none, carry, notes });
  expect(plan(bav99, bav99, {}, on).notes).toEqual([]);
});

test("what the caller maps comes first", () => {
  const olds = pins("1 VDD", "2 EN", "8 VDD", "9 A");
  const news = pins("1 VDD", "4 B", "5 C", "6 EN");
  // Keys and values may be numbers or names, and one old pin may feed several new ones. EN: null
  // cuts pin 2 loose, so EN at 6 counts as added. Old 8 is dropped because the one new VDD went to
  // 1.
  expect(plan(olds, news, { EN: null, 9: ["B", "5"] })).toMatchObject({
    carry: ["1→1 number and name", "9→4 given", "9→5 given"],
    dropped: ["2 given", "8"],
    added: ["6"],
  });
  // VDD fits old pins 1 and 8; 9 and 2 would join nets a and en at new pin 4; X doesn't exist. The
  // three are reported together, not just the first.
  expect(plan(olds, news, { VDD: "1", 9: "4", 2: "4", A: "X" }, { 2: "en", 9: "a" }).errors).toEqual([
    "New pin 4 is given two old pins on different nets; map each new pin once.",
    "“VDD” names 2 old pins (1, 8); give the pin number.",
    "The new part has no pin “X”.",
  ]);
});

test("numbers alone, units and types are worth a look", () => {
  expect(plan(pins("1 ~", "2 ~"), pins("1 1", "2 2")).notes).toEqual([]);
  // one library's resistor stands, another's lies
  expect(
    plan(pins("1 ~ passive top", "2 ~ passive bottom"), pins("1 ~ passive left", "2 ~ passive right")),
  ).toMatchObject({
    carry: ["1→1 number", "2→2 number"],
    notes: [],
  });
  // Top to left, as above, is a quarter turn and is accepted. Left to right may mean that the ends
  // are exchanged, so pin 1 isn't carried while the other two are.
  expect(plan(pins("1 ~ passive left", "2 ~", "3 ~"), pins("1 ~ passive right", "2 ~", "3 ~"))).toMatchObject({
    carry: ["2→2 number", "3→3 number"],
    notes: [
      "Pin 1 is on the left of the old symbol and the right of the new; the numbers may not mean the same contact. Map it explicitly.",
      "Matched by number alone (the names say nothing): 2, 3. Check them against both datasheets.",
    ],
  });
  expect(plan(pins("1 IN input left 1"), pins("2 IN output left 2")).notes).toEqual([
    "Pin 1 is in unit 1; new pin 2 is in unit 2.",
    "Pin 1 (IN, input) → 2 (IN, output): electrical types differ.",
  ]);
});
