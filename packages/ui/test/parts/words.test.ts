/*
 * Exercises plain functions behind part replacement, library hits, the net list and plan, and part
 * lines: literals go in and the returned value is compared, with nothing rendered. The replacement
 * tests follow one path: a picked part and typed changes become a request, a swap is laid over the
 * old part's details, and messages about it are shortened for a line of text. Many fixtures are
 * partial objects cast through unknown, so the type checker won't notice when a helper begins to
 * read a field that they lack. The tests share no state and can run in any order.
 */
import type { SwapView } from "@gavrovesk/protocol/events";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { endPlaces, footprintNames, notOnBoard, shortSwapMessage, stillOpen } from "@gavrovesk/protocol/swap";
import type { BriefReading } from "@gavrovesk/protocol/wire/brief";
import type { SourcedBomRow } from "@gavrovesk/protocol/wire/design";
import type { LibraryProblem, PartInspection, UsedHit } from "@gavrovesk/protocol/wire/library";
import { expect, test } from "vitest";
import { designIndex } from "../../src/lib/design-index.js";
import { candidateSeed, libraryProblemText, ofAmount, supplierUrl, usesText } from "../../src/parts/hits.js";
import {
  changesFor,
  oldPart,
  ownPick,
  partsAlike,
  replacedPart,
  swapRequest,
  withNumberFields,
} from "../../src/parts/swap.js";
import { filterNets, type NetFilter, netRows } from "../../src/stages/nets/netlist.js";
import { withNet } from "../../src/stages/nets/plan.js";
import {
  bomGroups,
  type Health,
  hasLibraryGap,
  healthMarks,
  plannedParts,
  worstHealth,
} from "../../src/stages/parts/lines.js";

test("like parts share a line, whose health is that of the worst", () => {
  const row = (ref: string, LCSC: string) => ({ ref, value: "1k", suppliers: { LCSC } }) as unknown as SourcedBomRow;
  // R10 is given before R2, yet their line reads R2, R10, so refs are sorted by number and not as
  // text. R9 has the same value but another LCSC number, which gives it its own line.
  const groups = bomGroups([row("R10", "C1"), row("R9", "C2"), row("R2", "C1")]);
  expect(groups.map(({ refs }) => refs)).toEqual([["R2", "R10"], ["R9"]]);

  const fine: Health = { symbol: "library", footprint: "none", model: "unknown", datasheet: true };
  const byRef = new Map<string, Health>([
    ["R2", { ...fine, footprint: "missing-lib" }],
    ["R10", { ...fine, footprint: "not-found", datasheet: false }],
    ["R9", fine],
  ]);
  // The worst is taken per aspect, not per part: the footprint comes from R2, as missing-lib
  // outranks not-found, and the missing datasheet from R10. The result is thus the health of
  // neither part.
  const health = groups.map((group) => worstHealth(group, byRef));
  expect(health).toEqual([{ ...fine, footprint: "missing-lib", datasheet: false }, fine]);
  expect(health.map(hasLibraryGap)).toEqual([true, false]);
  // The third mark is that of the 3D model, whose status is unknown in both cases. With the
  // footprint found, the title can blame the models; with the footprint not found, it just says
  // unknown.
  const titles = (["ok", "not-found"] as const).map((footprint) => healthMarks({ ...fine, footprint })[2]!.title);
  expect(titles).toEqual(["KiCad’s own 3D models are not installed", "3D model status unknown"]);
});

test("libraries of one name are told apart", () => {
  const problem = (kind: LibraryProblem["kind"], nickname: string, status: LibraryProblem["status"]) =>
    ({ kind, nickname, status, uri: `/${nickname}` }) as LibraryProblem;
  const problems = [
    problem("symbol", "own", "unsupported"),
    problem("symbol", "lost", "missing"),
    problem("footprint", "own", "unsupported"),
  ];
  // "own" is the nickname of two libraries and so gets its kind, while "lost" occurs once and
  // stays bare. The path is told for the missing library, not for those of an unsupported format.
  expect(libraryProblemText(problems)).toBe(
    "own symbols (unsupported format); lost (not found at /lost); own footprints (unsupported format)",
  );
  const rescued = { ...problem("symbol", "old-rescue", "unsupported"), uri: "/old-rescue.lib" };
  expect(libraryProblemText([rescued])).toContain("press Migrate Libraries");
});

test("a thermistor doesn't change with the resistors of its value, unless one number buys them all", () => {
  const part = (ref: string, prefix = "R", fields = {}) => {
    return { ref, prefix, value: "10k", footprint: "R_0603", sheet: null, fields };
  };
  // R9 has the prefix TH here, so what counts is the prefix field and not the letters that the ref
  // begins with.
  expect(partsAlike([part("R1"), part("R2"), part("TH1", "TH"), part("R9", "TH")], "R1")).toEqual(["R1", "R2"]);
  const numbered = [part("J1", "J", { MPN: "M1" }), part("P1", "P", { MPN: "M1" })];
  expect(partsAlike(numbered, "J1")).toEqual(["J1", "P1"]);
  const key = ({ key }: { key: string }) => key;
  // Both rows get the default prefix R, so it is the refs R1 and TH1 that must keep these
  // otherwise equal rows apart.
  const rows = ["R1", "TH1"].map((ref) => ({ ...part(ref), mpn: "", dnp: false, suppliers: {} }));
  expect(new Set(bomGroups(rows as unknown as SourcedBomRow[]).map(key)).size).toBe(2);
});

test("a planned part is told apart from one that another part stands in for", () => {
  const ids = ["new", "other", "done"];
  const read = {
    brief: {
      functions: ids.map((id) => ({ id })),
      candidates: ids.map((id) => ({ id: `C-${id}`, function: id, status: "chosen" })),
    },
    status: {
      candidates: {},
      functions: {
        new: { state: "chosen", detail: "" },
        other: { state: "differs", detail: "Q2 has B; chosen: A" },
        done: { state: "placed", detail: "Placed: U1" },
      },
    },
  } as unknown as BriefReading;
  // The placed function drops out. A function that differs stays planned, and its status detail
  // becomes the text of what stands there instead.
  expect(plannedParts(read).map(({ candidate, instead }) => [candidate.id, instead])).toEqual([
    ["C-new", null],
    ["C-other", "Q2 has B; chosen: A"],
  ]);
});

// R5 is trimmed and finds the R50 net through its name, which contains that text. C1 finds nothing
// although GND has pin C10.1, so a ref isn't matched by its beginning. D/N is found by the escaped
// name ("slash") as well as by the displayed one, whatever the case. Under "single", a net that
// KiCad names as unconnected is left out though it has one pin too.
test.each<[NetFilter, string, string[]]>([
  ["all", "", ["GND", "D/N", "unconnected-(R50-Pad1)"]],
  ["all", " R5 ", ["GND", "D/N", "unconnected-(R50-Pad1)"]],
  ["all", "r5.2", ["D/N"]],
  ["all", "slash", ["D/N"]],
  ["all", "d/n", ["D/N"]],
  ["all", "C1", []],
  ["single", "", ["D/N"]],
])("the nets under %s that match %j", (filter, text, shown) => {
  // The pin is the last character alone, so the pins written in these fixtures must have a single
  // digit.
  const net = (name: string, ...pins: string[]) => ({
    name,
    netClass: null,
    nodes: pins.map((each) => ({ ref: each.split(".")[0]!, pin: each.at(-1)!, fn: null, type: null })),
  });
  const nets = [net("unconnected-(R50-Pad1)", "R50.1"), net("/D{slash}N", "R5.2"), net("GND", "R5.1", "C10.1")];
  expect(filterNets(netRows(designIndex({ parts: [], nets })), filter, text).map(({ display }) => display)).toEqual(
    shown,
  );
});

test("a planned net is found again by its content, else by a name that only it has", () => {
  const net = (name: string, ...pins: string[]) => ({ name, pins });
  const plan = { nets: [net("A", "R1.1"), net("A", "R2.1"), net("B", "R3.1")], parts: [] };
  // Two nets are called A, so the pins decide which one goes; null in place of a new net removes
  // it.
  expect(withNet(plan, net("A", "R2.1"), null).nets).toEqual([net("A", "R1.1"), net("B", "R3.1")]);
  // B is passed without pins and therefore matches by its name, which is unique. The rename is
  // applied to the net in the plan, which keeps its pin R3.1. The same attempt with A throws,
  // because two nets have that name, while removing a net that is gone leaves the plan as it was.
  expect(withNet(plan, net("B"), net("C")).nets[2]).toEqual(net("C", "R3.1"));
  expect(() => withNet(plan, net("A"), net("C"))).toThrow("no longer in the plan");
  expect(withNet(plan, net("Gone"), null)).toEqual(plan);
});

test("a replacement takes the new part's numbers, then what the person typed", () => {
  const fields = ["lcsc", "MPN", "Mouser", "DigiKey", "MPN2"].map((name) => ({ name, value: "old" }));
  const pick = { label: "", symbol: "L:S", footprint: "", mpn: "NEW", lcsc: "C5" };
  const changes = {
    pins: new Map([
      ["1", []],
      ["2", ["3"]],
    ]),
    fields: new Map([
      ["Mouser", ""],
      ["Val", "22k"],
    ]),
  };
  // An empty pin list and an emptied field both become null. The number goes under the name that
  // the old part spells "lcsc", without a second LCSC field beside it, and DigiKey and MPN2 are
  // not in the request.
  expect(swapRequest({ ref: "U1", fields }, pick, changes)).toEqual({
    ref: "U1",
    symbol: "L:S",
    pins: { 1: null, 2: ["3"] },
    fields: { lcsc: "C5", MPN: "NEW", Mouser: null, Val: "22k" },
  });
  const others = ["Part Number", "Part Number", "MPN"].map(
    (name) => ({ fields: { [name]: "X" } }) as unknown as NetlistPart,
  );
  // R7 has no number fields to go by. Two of the other parts say "Part Number" and one says MPN,
  // so the more common name wins; none has an LCSC field, and that name falls back to LCSC.
  const bare = withNumberFields({ ref: "R7", fields: [] }, others);
  const none = { pins: new Map(), fields: new Map() };
  expect(swapRequest(bare, pick, none).fields, "as the design's other parts call it").toEqual({
    "Part Number": "NEW",
    LCSC: "C5",
  });
});

test("a value that was typed to find the new part is that part's, but no other search is", () => {
  // 680R reads as a resistor's value and is taken. 470R is what the part has already, Device is no
  // value, and for U6 a number such as 4017 is a search for a chip.
  const found = (ref: string, text: string) => ownPick({ ref, value: "470R" }, "Device:R", text).value;
  expect([found("R6", "680R"), found("R6", "470R"), found("R6", "Device"), found("U6", "4017")]).toEqual([
    "680R",
    undefined,
    undefined,
    undefined,
  ]);
});

test("a replaced part has its new fields at once, and none of the old one that it lost", () => {
  const info = { value: "1k", footprint: "A:B", datasheet: "https://a.test/old.pdf", description: "Old" };
  const fields = [{ name: "LCSC", value: "C1" }];
  const changes = { Value: "2k", Datasheet: "~", LCSC: null, MPN: "NEW" };
  const swap = {
    to: "L:R",
    footprint: { from: "A:B", to: null },
    fields: Object.entries(changes).map(([name, to]) => ({ name, from: null, to })),
  };
  // Value and Datasheet land in their own properties instead of the field list, and KiCad's blank
  // "~" becomes null. A null target removes LCSC, but a null footprint target means no change, so
  // A:B stays.
  expect(replacedPart({ ...info, fields } as PartInspection, swap as unknown as SwapView)).toEqual({
    ...{ libId: "L:R", value: "2k", footprint: "A:B", datasheet: null, description: "Old" },
    fields: [{ name: "MPN", value: "NEW" }],
  });
});

test("a pin map holds for the part that it was made for, however that is mapped, and for no other", () => {
  const plan = (from: string, ...names: string[]) => {
    const pins = names.map((fromName, i) => ({ from: String(i + 1), fromName }));
    // The last entry has no pin of the old part behind it, so it must not count towards that
    // part's identity.
    return { from, pins: [...pins, { from: null, fromName: "" }] } as unknown as SwapView;
  };
  const old = plan("L:REG", "IN", "GND", "OUT");
  const changes = { value: "3V3", pins: new Map([["1", ["3"]]]), fields: new Map(), pinsOf: oldPart(old) };
  // Reversing the pins makes no other part, and toBe demands the very same object back. With the
  // names shifted over the numbers, or another symbol, the pin map is emptied while the typed
  // value stays.
  expect(changesFor(changes, oldPart({ ...old, pins: old.pins.toReversed() }))).toBe(changes);
  for (const other of [plan("L:REG", "GND", "OUT", "IN"), plan("L:LDO", "IN", "GND", "OUT")])
    expect(changesFor(changes, oldPart(other))).toEqual({ ...changes, pins: new Map() });
});

// The wording that notOnBoard builds and the one written out must both be recognised and give the
// same line. A message that fits no pattern comes back whole.
test.each([
  ["KiCad has a.kicad_sch open: save and close it.", "Open in KiCad: a.kicad_sch"],
  ["Pins with no pad on Lib:SOT-23: 4, 5.", "No pad: 4, 5"],
  ["Pads of Lib:SOT-223 with no pin, left unconnected: 4.", "Unconnected pads: 4"],
  ["U1: A → B, in place at 1, 2", "U1: A → B"],
  ["Net A renamed B (tracks follow)", "Net A renamed B"],
  [notOnBoard("U1"), "U1 not on board · Update PCB in KiCad"],
  ["U1 is not on the board yet; update the PCB from the schematic in KiCad.", "U1 not on board · Update PCB in KiCad"],
  ["Something else.", "Something else."],
])("%s", (message, line) => expect(shortSwapMessage(message)).toBe(line));

test("of the copper that a replacement left open only what still has connections to make is told", () => {
  const ends = [
    "Track end at (1.00, 2.00) on F.Cu, /D{slash}N",
    "Via at (1.00, 2.00) on B.Cu, GND",
    "Track end at (1.00, 2.00) on F.Cu, VCC, now on pad 1 (GND); KiCad moves copper whose pads are all on one net onto that net when it opens the board",
  ];
  // The third end is on VCC but touches a GND pad, so it counts as open for GND. The first is
  // matched by its displayed name /D/N, not by the escaped one.
  expect([["/D/N"], ["GND"], []].map((nets) => stillOpen(ends, new Set(nets)))).toEqual([[ends[0]], ends.slice(1), []]);
  // Coordinates are read with or without parentheses, repeated places are kept, and an end without
  // coordinates is dropped.
  expect(endPlaces([...ends.slice(1), "Track end at -1, 2.5", "Track end"])).toEqual([
    [1, 2],
    [1, 2],
    [-1, 2.5],
  ]);
});

test("a change between libraries alone names them", () => {
  expect(footprintNames("A:SOT-23", "A:SOT-23-5")).toEqual(["SOT-23", "SOT-23-5"]);
  expect(footprintNames("A:SOT-23", "B:SOT-23")).toEqual(["A:SOT-23", "B:SOT-23"]);
});

test("a resistor's value finds neither capacitors nor resistors of another unit", () => {
  // The capture group makes the split stop at the first space and keep the rest: "R3 100R 1%"
  // gives R3 and "100R 1%".
  const parts = ["C1 100nF", "R1 100", "R2 100K", "R3 100R 1%", "C2 100"].map((part) => part.split(/ (.*)/));
  const hits = parts.map(
    ([ref, value]) => ({ value, uses: [{ folder: "a", refs: [ref], at: 0 }] }) as unknown as UsedHit,
  );
  // C2 has the very text searched for and is still left out, because its ref is a capacitor's.
  expect(ofAmount(hits, "R9", "100").map(({ value }) => value)).toEqual(["100", "100R 1%"]);
});

test("a part of earlier boards starts a candidate, with only what the Brief takes", () => {
  const uses = ["a", "b", "c", "d"].map((folder) => ({ folder, refs: folder === "a" ? [..."12345"] : ["R1"], at: 0 }));
  const hit: UsedHit = {
    libId: "Device:R",
    value: "1k",
    footprint: "",
    lcsc: "x",
    mpn: "RC06",
    datasheet: "",
    uses,
    symbolHash: null,
  };
  // "x" has not the form of an LCSC number, so it is dropped, and an empty footprint becomes null.
  expect(candidateSeed({ kind: "used", hit })).toMatchObject({ mpn: "RC06", value: "1k", footprint: null, lcsc: null });
  const sheets = ["~", "http://a.test/b.pdf", "https://a.test/b.pdf", "docs/b.pdf"];
  const kept = sheets.map((datasheet) => candidateSeed({ kind: "used", hit: { ...hit, datasheet } }).datasheet);
  expect(kept).toEqual([null, null, ...sheets.slice(2)]);
  // Four refs are written out before the ellipsis and three folders before the rest is counted,
  // here +1 for d.
  expect(usesText(hit)).toBe("a (1, 2, 3, 4…) · b (R1) · c (R1) +1");
  expect([supplierUrl("LCSC", "x"), supplierUrl("Mouser PN", "a&b")]).toEqual([
    null,
    expect.stringMatching(/\/c\/\?q=a%26b$/),
  ]);
});
