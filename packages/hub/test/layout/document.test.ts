// The layout plan's file, its operations and its Markdown.

import { widthForKind } from "@gavrovesk/hub/layout/ipc";
import { layoutMarkdown } from "@gavrovesk/hub/layout/markdown";
import { emptyLayout, findItem, type LayoutRecord, regionName } from "@gavrovesk/hub/layout/model";
import { parseLayout, serializeLayout } from "@gavrovesk/hub/layout/model/file";
import { layoutEditInput, parseLayoutOps } from "@gavrovesk/hub/layout/model/opshapes";
import { applyLayoutOps, type LayoutOpsContext } from "@gavrovesk/hub/layout/ops";
import { resolveFixed, resolveRegions } from "@gavrovesk/hub/layout/ops/shorthand";
import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import { refusalToAgent } from "@gavrovesk/protocol/wire/documents";
import { describe, expect, it } from "vitest";
import { GADGET, modelsOf } from "./circuit.js";

/**
 * Checks how a layout plan is built from operations, stored as JSON, read back and written as
 * Markdown, and which notes, refusals and conflicts come out on the way. Most cases go through
 * apply, which fills in a context drawn from the GADGET circuit, so a case passes only the part of
 * the context it is about. FULL is one large batch run once at load, and its layout, PLAN, is the
 * shared starting point for the refusals, the conflicts, the round trip and the snapshot. A
 * changed or reordered operation in FULL therefore shifts ids, revisions and expected texts far
 * below. Cases must leave PLAN as it is, since they all read the same object.
 */
const AGENT = { kind: "agent", threadId: "T" } as const;
const PERSON = { kind: "person" } as const;

/**
 * Keyed by part and pin, as the operations write them: "U1.7" leads to "/SDA". The refusal of C6's
 * anchor further down depends on this lookup, as it compares the net of the pin named with the
 * nets of the part itself.
 */
const PINS = new Map(
  GADGET.nets.flatMap(({ name, nodes }) => nodes.map(({ ref, pin }) => [`${ref}.${pin}`, name] as const)),
);

/** As an agent, with a reason for each operation that gives none. */
const apply = (layout: LayoutRecord, ops: object[], context: Partial<LayoutOpsContext> = {}) =>
  applyLayoutOps(
    layout,
    ops.map((op) => ({ reason: "why", ...op }) as LayoutOp),
    {
      by: AGENT,
      rev: layout.rev + 1,
      at: 5,
      names: {
        nets: new Set(GADGET.nets.map(({ name }) => name)),
        refs: new Set(GADGET.parts.map(({ ref }) => ref)),
        pins: PINS,
      },
      proposal: modelsOf(GADGET).rows,
      widthFor: (current) => current / 2,
      ...context,
    },
  );

/**
 * Some values are untidy on purpose, and later expectations rely on how they are tidied: " VIN"
 * and "VIN" become one net, the lists are sorted, " I2C " is trimmed, and the bar and line break
 * in the first reason must not split a Markdown table row. The order counts too. Bus is added
 * first and becomes RS-1, then USB becomes RS-2 but goes to the front through after: null. The
 * decision takes LD-1 and the waiver LD-2 from one shared count.
 */
const FULL = apply(emptyLayout(), [
  { op: "class", id: "usb", adopt: true, pair: { width: 0.2, gap: 0.15 }, reason: "a | b\n  c" },
  { op: "class", id: "rail", kind: "power", kicad: "PWR", nets: [" VIN", "+3V3", "VIN"], current: 2 },
  { op: "group", id: "i2c", name: " I2C ", kind: "bus", nets: ["/SDA", "/SCL"] },
  {
    op: "layers",
    count: 4,
    roles: [{ layer: "In1.Cu", role: "ground", net: "GND" }],
    vias: [{ size: 0.6, drill: 0.3 }],
  },
  { op: "outline", shape: "rounded", size: [50, 30], radius: 2 },
  { op: "edge", id: "J1", kind: "connector", edge: "left", fixed: { at: [1, 2], rotation: 90, side: "back" } },
  { op: "edge", id: "under_antenna", kind: "keepout", along: 4 },
  { op: "region", id: "mcu", box: [0, 0, 20, 10] },
  { op: "anchor", ref: "U1", region: "mcu", at: [5, 5] },
  { op: "passive", ref: "C4", role: "decoupling", anchor: "U1.1" },
  { op: "step", title: "Bus", kind: "signals", nets: ["/SDA"], defer: "later" },
  { op: "step", title: "USB", kind: "diff", nets: ["/USB_D+"], layers: ["F.Cu"], viaBudget: 2, after: null },
  { op: "decision", group: "layers", title: "Four", text: "Four layers.", agreed: true },
  { op: "waiver", rule: "LW-503", target: "U1.2" },
]);
const { layout: PLAN } = FULL;

it("names the clearance that a class needs for its voltage as soon as that is given", () => {
  // Each call starts from an empty layout, so a note can come only from the one row and not from
  // an earlier voltage or clearance.
  const notes = (more: object) =>
    apply(emptyLayout(), [{ op: "class", id: "hv", kind: "power", kicad: "HV", nets: ["VIN"], ...more }]).notes;
  // At 42 V there are two figures, one for bare copper and one for tracks under solder mask. The
  // lower one is enough to silence the note, as the case with a clearance of 0.13 shows below.
  expect(notes({ voltage: 42 })).toEqual([
    "hv: 42 V needs a clearance of 0.6 mm, or 0.13 mm where solder mask covers its tracks (IPC-2221); give it to the row.",
  ]);
  // Here the standard's name follows the 0.6 mm directly, so the text offers no smaller figure for
  // masked tracks at 61 V, unlike at 42 V.
  expect(notes({ voltage: 61 })[0]).toContain("a clearance of 0.6 mm (IPC-2221)");
  // Both lists are joined so that one comparison proves both empty: 42 V with the masked clearance
  // given, and 12 V with no clearance given at all.
  expect([...notes({ voltage: 42, clearance: 0.13 }), ...notes({ voltage: 12 })]).toEqual([]);
  // enough between its own conductors, but not towards a socket beside it
  expect(notes({ voltage: 354, clearance: 2.5 })).toEqual([
    expect.stringMatching(/^hv: .* usually 5 mm and up for mains\./),
  ]);
});

it("says that KiCad keeps a clearance which is taken out of a row", () => {
  // The null takes the clearance out of the row, which is different from leaving the field away.
  // The plan then holds no value to write, so what the KiCad class has by itself goes on applying.
  const row = { op: "class", id: "hv", kind: "power", kicad: "HV", nets: ["VIN"], clearance: null };
  const notes = (own: number) => {
    const clearances = { least: 0, usual: 0.2, ofClass: new Map([["HV", own]]) };
    return apply(emptyLayout(), [row], { clearances }).notes;
  };
  // Only a class clearance that differs from the usual 0.2 mm is worth telling: 3 mm is reported,
  // while 0.2 mm in the next case is what the nets would have anyway.
  expect(notes(3)).toEqual(["hv: KiCad's class HV keeps its clearance of 3 mm until a row gives it another."]);
  expect(notes(0.2)).toEqual([]);
});

it("tells as it is set that the board's own rules allow no track or via so fine", () => {
  // The limits themselves are allowed. A 0.5/0.3 via leaves a ring of (0.5 − 0.3) / 2 = 0.1 mm,
  // just what is asked, while 0.4/0.3 leaves 0.05 mm.
  const least = { minTrack: 0.15, via: { size: 0.5, drill: 0.3, ring: 0.1 } };
  const notes = (width: number, size: number) => {
    const row = {
      op: "class",
      id: "io",
      kind: "signal",
      kicad: "IO",
      nets: ["/SDA"],
      width,
      via: { size, drill: 0.3 },
    };
    return apply(emptyLayout(), [row], { least }).notes;
  };
  expect(notes(0.15, 0.5)).toEqual([]);
  // Track and via are both too fine here, and a single note has to name the two of them, each with
  // the least that the board takes. Two separate notes would fail the comparison.
  expect(notes(0.1, 0.4)).toEqual([
    expect.stringMatching(
      /^io: .* tracks of 0\.1 mm, .* 0\.15 mm, and vias of 0\.4\/0\.3 mm, .* 0\.5\/0\.3 mm, and they/,
    ),
  ]);
});

it("says that a controlled line's gap can't be had where the ground's own class keeps more", () => {
  // Returns just the number of notes, as the cases differ only in whether the clash is told. The
  // ground's KiCad class keeps 0.2 mm in the project unless a row in the same batch gives it
  // another clearance.
  const notes = (clearance: number, ...more: object[]) => {
    const usb = { op: "class", id: "usb", adopt: true, clearance } as const;
    return apply(emptyLayout(), [usb, ...more], { groundClearances: new Map([["GND", 0.2]]) }).notes.length;
  };
  const ground = { op: "class", id: "gnd", kind: "ground", kicad: "GND", nets: ["GND"], clearance: 0.15 };
  const signals = { op: "class", id: "io", kind: "signal", kicad: "GND", nets: ["/SDA"], clearance: 0.15 };
  // Both rows write to the KiCad class GND. The ground row gives no clearance, but the signal row
  // gives that class 0.15 mm, so the ground ends up with 0.15 as well and the note goes away.
  // Looking only at the row of kind ground would miss this.
  const shared = [{ ...ground, clearance: null }, signals];
  // In order: 0.15 is less than the ground's 0.2 and is told; 0.2 equals it; a ground row lowers
  // it to 0.15; a row that shares the ground's class lowers it to 0.15.
  expect([notes(0.15), notes(0.2), notes(0.15, ground), notes(0.15, ...shared)]).toEqual([1, 0, 0, 0]);
});

// Two different limits are at work. KiCad takes USB_D+ and USB_D- as a pair by their names, so
// their gap has to keep only the board's least of 0.12 mm, and 0.15 passes although the class has
// 0.2. CANH and CANL are no pair to it, so the class clearance of 0.2 applies between them and
// 0.15 is told, while 0.2 itself passes.
it.each([
  ["USB_D+", "USB_D-", 0.15, []],
  ["USB_D+", "USB_D-", 0.1, [/^usb: DRC faults a gap of 0\.1 mm, as all of the board’s copper keeps 0\.12 mm;/]],
  ["CANH", "CANL", 0.15, [/^usb: KiCad doesn’t know CANH and CANL as a pair .* the clearance of 0\.2 mm between them/]],
  ["CANH", "CANL", 0.2, []],
])("tells as it is set where the gap of %s and %s can't be %s mm", (p, n, gap, told) => {
  const row = {
    op: "class",
    id: "usb",
    kind: "diff",
    kicad: "USB",
    nets: [p, n],
    pairs: [[p, n]],
    pair: { width: 0.2, gap },
  };
  const clearances = { least: 0.12, usual: 0.25, ofClass: new Map([["USB", 0.2]]) };
  // With names set to null the nets aren't checked against the design, which these made-up names
  // need, as GADGET's nets would not include them all.
  const { notes } = apply(emptyLayout(), [row], { clearances, names: null });
  expect(notes).toEqual(told.map((text) => expect.stringMatching(text)));
  // Another row gives the Default class, whose clearance this one then has, as little.
  const signals = { op: "class", id: "io", kind: "signal", kicad: "Default", nets: ["IO"], clearance: 0.12 };
  // The empty map leaves USB without a clearance of its own, so it falls back to Default. The io
  // row in the same batch sets that to 0.12, which counts in place of the usual 0.25.
  const inDefault = { clearances: { ...clearances, ofClass: new Map() }, names: null };
  // Now 0.12 is the limit for both kinds of name. Only the gap of 0.1 is below it; CANH and CANL
  // at 0.15, told above, pass.
  expect(apply(emptyLayout(), [row, signals], inDefault).notes).toHaveLength(gap < 0.12 ? 1 : 0);
});

describe("the file", () => {
  it("reads back as it was written, and fills in what it leaves out", () => {
    // Checked first, because the other cases that use PLAN mean little if one of the operations in
    // FULL was refused. The only note expected is the width worked out for rail, 2 A / 2 = 1 mm.
    expect(FULL).toMatchObject({ errors: [], notes: ["rail: width 1 mm from 2 A (IPC-2221, warming by 20 °C)."] });
    const text = serializeLayout(PLAN);
    expect(parseLayout(text)).toEqual({ ok: true, layout: PLAN });
    // Fields without a value are left out of the text. J1 is the one edge item with a fixed place,
    // so the key appears once although there are two items, and the region without blocks writes
    // no such key.
    expect([text.match(/"fixed"/g)?.length, text.includes('"blocks"')]).toEqual([1, false]);
    expect(parseLayout('{"format": 1}')).toEqual({ ok: true, layout: emptyLayout() });
    // The file carries no counters here, so the next step number must come from the ids in it:
    // RS-7 makes it 8. Starting again at 1 could hand out an id that is already taken.
    const step = { id: "RS-7", order: 0, title: "t", kind: "rf" };
    expect(parseLayout(JSON.stringify({ format: 1, steps: [step] }))).toMatchObject({ layout: { next: { RS: 8 } } });
  });

  const row = { kind: "rf", kicad: "RF" };
  // Ids are shared across the sections of the plan, so a class and a region can't both be a, nor
  // J6 both an edge item and an anchor. An id shaped like a decision's, such as LD-2, can't name
  // an edge item either. The error gives the path of the field, and line stays null because the
  // JSON itself can be parsed.
  it.each([
    [{ classes: [{ id: "review", ...row }] }, "classes[0].id: expected a snake_case id"],
    [
      { classes: [{ id: "a", ...row }], regions: [{ id: "a", name: "", box: [0, 0, 1, 1] }] },
      "regions[0].id: a appears twice",
    ],
    [{ edges: [{ id: "J6", kind: "other" }], anchors: [{ ref: "J6" }] }, "anchors[0]: J6 appears twice"],
    [{ edges: [{ id: "LD-2", kind: "other" }] }, "edges[0]: expected a reference or a snake_case id"],
    [{ layers: { count: 3 } }, "layers.count: expected one of 2, 4, 6"],
    [{ decisions: [{ id: "LD-1", phase: "ready", title: "", agreed: false }] }, "decisions[0].agreed: expected true"],
  ])("names the fault of %j", (fields, error) => {
    expect(parseLayout(JSON.stringify({ format: 1, ...fields }))).toEqual({ ok: false, error, line: null });
  });
});

describe("operations", () => {
  // Each operation is tried alone on PLAN, so the ids in the messages are those from FULL. Long
  // lists are cut: six unknown nets show five and "+1". A new step that fails is already called
  // RS-3, the number after RS-1 and RS-2. Targets are trimmed before they are compared, so " U1.2"
  // meets the waiver LD-2. RS-1 can't be removed because it was deferred, which counts as started,
  // while RS-2 is still only planned.
  it.each([
    [{ op: "class", id: "rail", reason: " " }, "(class rail): reason is required"],
    [{ op: "class", id: "routing" }, "routing is not a class row id"],
    [{ op: "group", id: "under_antenna" }, "under_antenna is already an edge item id"],
    [{ op: "class", id: "rf_75", adopt: true }, "Vesk proposes no class rf_75"],
    [{ op: "class", id: "rail", nets: ["A", "B", "C", "D", "E", "F"] }, "A, B, C, D, E +1: no such net"],
    [{ op: "class", id: "rail", via: { size: 9, drill: 1 } }, "via.size must be a number from 0.2 to 5."],
    [{ op: "class", id: "usb", nets: ["/USB_D+"] }, "pair /USB_D+//USB_D-: both nets must be in the row's nets."],
    [{ op: "class", id: "more", kind: "power", kicad: "P", nets: ["VIN"] }, "VIN is in class rows rail and more"],
    [{ op: "anchor", ref: "J1" }, "J1 is already an edge item; a part is"],
    [{ op: "passive", ref: "C99" }, "C99: no such part in the design."],
    [{ op: "edge", id: "H9", kind: "mount" }, "H9: the board has no such hole yet. pcb_edit mounting_hole"],
    [
      { op: "passive", ref: "C6", anchor: "U1.7" },
      "anchor: C6 has no pin on U1.7's net (/SDA); name a pin on one of its own nets (GND, Net-(U1-XIN)).",
    ],
    [{ op: "edge", id: "under_antenna", fixed: true }, "only a part is fixed"],
    [{ op: "step", title: "t", kind: "rf", nets: [], after: "RS-9" }, "(step RS-3): after: no step RS-9."],
    [{ op: "step", id: "RS-9" }, "No RS-9. Omit id to add a routing step."],
    [{ op: "remove", id: "RS-1" }, "RS-1 has started; defer it"],
    [{ op: "remove", id: "ready" }, "ready is a group of checks, not an item."],
    [{ op: "waiver", rule: "LW-503", target: " U1.2" }, "LD-2 already waives LW-503 for U1.2."],
    [{ op: "waiver", rule: "LW-801", target: "x" }, "LW-801: a waiver names one rule"],
    [{ op: "decision", id: "LD-2", text: "x" }, "LD-2 is a waiver"],
  ])("refuses %j", (op, error) => {
    // The array has one element, so an operation that draws a second error fails as well, not only
    // one with the wrong text.
    expect(apply(PLAN, [op]).errors.map(refusalToAgent)).toEqual([expect.stringContaining(error)]);
  });

  it("take the project's own name for a class, whatever it is", () => {
    // The space makes this name invalid for a new class. It is accepted once kicadNames holds it,
    // as a class that the project already has must remain usable under its own name.
    const ops = [{ op: "class", id: "usb_diff", kind: "diff", kicad: "USB Diff" }];
    expect(apply(PLAN, ops).errors.map(refusalToAgent)).toEqual([
      expect.stringContaining("kicad: a KiCad net class name"),
    ]);
    expect(apply(PLAN, ops, { kicadNames: new Set(["USB Diff"]) }).errors).toEqual([]);
  });

  it("adopt a class without the nets that another row holds in the end, and say where those stay", () => {
    const bus = { op: "class", id: "bus", kind: "signal", kicad: "Bus", nets: ["/SDA"] };
    const adopt = { op: "class", id: "signal", adopt: true };
    // Runs everything as one batch with the adoption in the middle. Which nets the adopted row may
    // take is settled only after the last operation, so a later change to bus still counts.
    const adopted = (...ops: object[]) => {
      const { errors, layout, notes } = apply(emptyLayout(), [bus, adopt, ...ops]);
      expect(errors).toEqual([]);
      expect(layout.classes[1]!.nets).toContain("Net-(U1-PA0)");
      return [layout.classes[1]!.nets.includes("/SDA"), ...notes];
    };
    const stays = [false, "signal: /SDA stays in bus; to move it, give both rows their nets."];
    expect(adopted()).toEqual(stays);
    expect(adopted({ op: "class", id: "signal", pairs: [] })).toEqual(stays);
    // Bus gives up /SDA and takes /SCL after the adoption, so signal receives /SDA and the note
    // names /SCL instead. With an empty list for bus, the next case, nothing is held back and
    // there is no note.
    expect(adopted({ op: "class", id: "bus", nets: ["/SCL"] })).toEqual([
      true,
      "signal: /SCL stays in bus; to move it, give both rows their nets.",
    ]);
    expect(adopted({ op: "class", id: "bus", nets: [] })).toEqual([true]);
  });

  it("say which nets a row's new list leaves in no row", () => {
    const give = (...nets: string[]) => ({ op: "class", id: "bus", kind: "signal", kicad: "Bus", nets });
    const { layout } = apply(emptyLayout(), [give("/SDA", "/SCL")]);
    const told = "bus: /SCL is in no row now: a row’s nets are given all together.";
    // The second batch first repeats the full list and then shortens it. The note must still come,
    // and only once, so repeating a row's nets doesn't hide what is lost.
    for (const ops of [[give("/SDA")], [give("/SDA", "/SCL"), give("/SDA")]])
      expect(apply(layout, ops).notes).toEqual([told]);
    // From an empty layout, /SCL was in the row only between two operations of this batch, and its
    // loss is told all the same.
    expect(apply(emptyLayout(), [give("/SDA", "/SCL"), give("/SDA")]).notes).toEqual([told]);
    const other = { op: "class", id: "more", kind: "signal", kicad: "More", nets: ["/SCL"] };
    // No note is due when another row picks /SCL up in the same batch, nor, in the case below,
    // when the whole row is removed, as that is no shortened list.
    expect(apply(layout, [give("/SDA"), other]).notes).toEqual([]);
    expect(apply(layout, [{ op: "remove", id: "bus" }]).notes).toEqual([]);
  });

  it("take the nets that the design has by now into a row that was adopted earlier", () => {
    const adopt = { op: "class", id: "signal", adopt: true };
    // Imitates a row adopted against an older design: names is null, so /GONE gets in though
    // GADGET has no such net.
    const taken = { ...adopt, nets: ["/GONE", "/SDA"], width: 0.3 };
    const { layout: then } = apply(emptyLayout(), [taken], { names: null });
    const [row] = apply(then, [adopt]).layout.classes;
    // Adopting again renews the nets from the design but keeps the width of 0.3 that was recorded.
    // /GONE has to drop out, or the row would keep a net that no longer exists.
    expect(row).toMatchObject({ width: 0.3, nets: expect.arrayContaining(["/SDA", "Net-(U1-PA0)"]) });
    expect(row!.nets).not.toContain("/GONE");
    // Somebody has put it there, whichever row comes first.
    const power = { op: "class", id: "pwr_vin", adopt: true };
    // /SDA is put by hand into the power row, which comes first here. Adopting both rows again
    // must leave it there rather than return it to signal, whose proposal also includes it.
    const { layout: moved } = apply(emptyLayout(), [{ ...power, nets: ["VIN", "/SDA"] }, adopt]);
    const again = apply(moved, [power, adopt]);
    expect(again.layout.classes.map(({ nets }) => nets.includes("/SDA"))).toEqual([true, false]);
    const unsized =
      "pwr_vin has no current yet, which its tracks are sized by and no board is ready to order without (LW-102): give it from the datasheets or the Brief’s power tree.";
    expect(again.notes).toEqual(["signal: /SDA stays in pwr_vin; to move it, give both rows their nets.", unsized]);
    expect(apply(moved, [{ ...power, current: 1 }]).notes).not.toContain(unsized);
  });

  it("have an adopted class's signals drawn as is proposed, also one that was adopted earlier, but for what is recorded", () => {
    const lines = { width: 0.15, clearance: 0.15, via: { size: 0.5, drill: 0.3 } };
    // Only the signal row's proposal is changed, with line sizes and a piece of evidence to be
    // told as a note. The 0.15 mm width is taken although the Default class has 0.2, as it comes
    // from the proposal and not from a current.
    const proposal = modelsOf(GADGET).rows.map((row) =>
      row.id === "signal" ? { ...row, ...lines, evidence: ["fine pins"] } : row,
    );
    const adopt = { op: "class", id: "signal", adopt: true };
    const adopted = (layout: LayoutRecord, more: object = {}) => {
      const done = apply(layout, [{ ...adopt, ...more }], { proposal, classWidths: new Map([["Default", 0.2]]) });
      return [done.layout.classes[0], done.notes];
    };
    const told = [expect.objectContaining(lines), ["signal: fine pins."]];
    expect(adopted(emptyLayout())).toEqual(told);
    expect(adopted(apply(emptyLayout(), [adopt]).layout)).toEqual(told);
    // A width given with the adoption wins over the proposed one, while the clearance and via are
    // still filled in. The evidence isn't told then.
    expect(adopted(emptyLayout(), { width: 0.3 })).toEqual([expect.objectContaining({ ...lines, width: 0.3 }), []]);
  });

  it("make no KiCad class of the project narrower for a current", () => {
    const given = { op: "class", id: "pwr_vin", kicad: "Main" };
    const ops = [
      { ...given, adopt: true, current: 1 },
      { ...given, width: 0.3 },
    ];
    // Runs the first operation alone and then both together, to see the width after each. By the
    // rule in apply 1 A would need only 0.5 mm, but Main already has 2 mm and keeps it. The 0.3
    // given outright is taken even though it is narrower.
    const widths = ops.map((_, i) => {
      const { layout, notes } = apply(emptyLayout(), ops.slice(0, i + 1), { classWidths: new Map([["Main", 2]]) });
      return [layout.classes[0]!.width, ...notes];
    });
    expect(widths).toEqual([[2], [0.3]]);
  });

  it("let a width that came from a current follow it, and keep one that somebody gave, saying when it is too narrow", () => {
    const rail = { op: "class", id: "rail", kind: "power", kicad: "RAIL", nets: ["VIN"] };
    const widthFor: LayoutOpsContext["widthFor"] = (current, kind) => widthForKind(kind, current, 20, 0.2);
    // The table has been written into the project meanwhile, by which the signals' tracks may have become finer.
    const finer: LayoutOpsContext["widthFor"] = (current, kind) => widthForKind(kind, current, 20, 0.15);
    // Applies the changes one batch at a time, since the rule depends on what was recorded before.
    // Between batches the row's last width is handed in as the KiCad class's own, as if it had
    // been written to the project; a row without a width counts as 0. Only the last batch's notes
    // are returned.
    const after = (...changes: object[]) => {
      const ops = changes.map((change) => ({ ...rail, ...change }));
      let { layout, notes } = apply(emptyLayout(), ops.slice(0, 1), { widthFor });
      for (const op of ops.slice(1)) {
        const classWidths = new Map([["RAIL", layout.classes[0]!.width ?? 0]]);
        ({ layout, notes } = apply(layout, [op], { classWidths, widthFor: finer }));
      }
      return [layout.classes[0]!.width, ...notes];
    };
    const ipc = "(IPC-2221, warming by 20 °C)";
    expect(after({ current: 2 }, { current: 12 })).toEqual([6.1, `rail: width 6.1 mm from 12 A ${ipc}.`]);
    // The class in the project has 6.1 mm by now, which must not hold the width up: it came from
    // the plan's own 12 A and so follows the current down to 0.9 mm.
    expect(after({ current: 12 }, { current: 3 })).toEqual([0.9, `rail: width 0.9 mm from 3 A ${ipc}.`]);
    expect(after({ current: 12 }, { current: null })).toEqual([null]);
    expect(after({ current: 0.05 }, { current: 0.1 })).toEqual([0.2]);
    expect(after({ current: 0.05 }, { current: 0.4 })[0]).toBe(0.4);
    // The 1.2 mm was given and not derived, so a lower current leaves it alone.
    expect(after({ current: 2, width: 1.2 }, { current: 1 })).toEqual([1.2]);
    // A relay's contacts are in a row of signals until somebody says what they switch.
    const kind = "signal";
    expect(after({ kind, current: 5 })).toEqual([1.85, `rail: width 1.85 mm from 5 A ${ipc}.`]);
    // A small current gives a signal row no width of its own, and one that falls from 5 A to 0.1 A
    // loses the derived 1.85 mm again instead of keeping it.
    expect([after({ kind, current: 0.1 }), after({ kind, current: 5 }, { kind, current: 0.1 })]).toEqual([
      [null],
      [null],
    ]);
    // All signals have the Default class's width.
    expect(after({ kind, kicad: "Default", current: 5 })).toEqual([
      null,
      expect.stringMatching(/^rail: 5 A need 1\.85 mm .* to a row with a KiCad class of its own\.$/),
    ]);
    const narrow = `rail: its width is 1.2 mm, and 12 A need 6.1 mm ${ipc}; give it that width.`;
    expect(after({ current: 2, width: 1.2 }, { current: 12 })).toEqual([1.2, narrow]);
    // Setting the width to null gives up the 1.2 mm, so that the current decides again. Without
    // the null the row keeps 1.2 mm and gets the warning above.
    expect(after({ current: 2, width: 1.2 }, { current: 12, width: null })).toEqual([
      6.1,
      `rail: width 6.1 mm from 12 A ${ipc}.`,
    ]);
  });

  it("take an edge part as it stands at its edge, unless it is to go elsewhere", () => {
    const standing = { kind: "connector", edge: "left", along: 36, inset: 0, rotation: 270 } as const;
    // The operation is spread after the id, so a case can replace J1 by another part. J1's
    // standing place is offered each time, and what the operation says goes before it.
    const made = (op: object) => {
      const edges = new Map([["J1", standing]]);
      const { kind, edge, along } = apply(emptyLayout(), [{ op: "edge", id: "J1", ...op }], { edges }).layout.edges[0]!;
      return [kind, edge, along];
    };
    // One that may stand inside needs no kind.
    const others = [
      { kind: "other", edge: null },
      { id: "D1", edge: null },
    ];
    // An empty operation takes kind, edge and along from where J1 stands. Naming the same edge
    // with along 9 changes only that. With edge null the standing 36 mm is dropped too, as a
    // distance along no edge means nothing; D1 has no standing place and becomes other.
    expect([made({}), made({ edge: "left", along: 9 }), ...others.map(made)]).toEqual([
      ["connector", "left", 36],
      ["connector", "left", 9],
      ["other", null, null],
      ["other", null, null],
    ]);
  });

  it("tries every operation, changes nothing of its input, and hands out no number twice", () => {
    const before = structuredClone(PLAN);
    const waiver = { op: "waiver", rule: "LW-001", target: "x" };
    // The refused second operation doesn't stop the ones after it, and has null in ids. The
    // repeated waiver gets LD-3 again rather than a further number. Since one operation failed,
    // the layout returned is still at revision 1.
    const tried = apply(PLAN, [{ op: "remove", id: "RS-2" }, { op: "step", id: "RS-2" }, waiver, waiver]);
    expect(tried).toMatchObject({ ids: ["RS-2", null, "LD-3", "LD-3"], layout: { rev: 1 } });
    expect(tried.errors.map(refusalToAgent)).toEqual([
      expect.stringContaining("ops[1] (step RS-2): RS-2 was removed; its number is not"),
    ]);
    expect(PLAN).toEqual(before);
  });

  it("takes a decision as agreed only from the person or on their word", () => {
    const note = { op: "decision", group: "ready", title: "t", text: "x" };
    // Reads the last decision, which is the one just added. The same operation ends as proposed
    // from an agent and as accepted from the person; for a superseded one the agreement isn't
    // kept, even when the person sends it.
    const made = (op: object, by: LayoutOpsContext["by"]) => {
      const { status, agreed } = apply(PLAN, [{ ...note, ...op }], { by }).layout.decisions.at(-1)!;
      return [status, agreed];
    };
    expect([made({}, AGENT), made({}, PERSON), made({ status: "superseded", agreed: true }, PERSON)]).toEqual([
      ["proposed", undefined],
      ["accepted", true],
      ["superseded", undefined],
    ]);
  });

  it("conflicts over what somebody else changed unseen, but not over steps that were only renumbered", () => {
    const by = { kind: "agent", threadId: "other" } as const;
    const ops = [{ op: "step", id: "RS-1", after: null }];
    const conflicts = (list: object[], context: Partial<LayoutOpsContext>) =>
      apply(PLAN, list, context).conflicts.map(({ id }) => id);
    // PLAN was written by thread T at revision 1, so another agent that hasn't seen RS-1
    // conflicts, and one that saw it at revision 1 doesn't. The person conflicts only when the
    // operation carries a base older than that, such as 0.
    expect(conflicts(ops, { by })).toEqual(["RS-1"]);
    expect(conflicts(ops, { by, seen: new Map([["RS-1", 1]]) })).toEqual([]);
    expect([conflicts(ops, { by: PERSON }), conflicts([{ ...ops[0], base: 0 }], { by: PERSON })]).toEqual([
      [],
      ["RS-1"],
    ]);
    // Moving RS-1 to the front pushes RS-2 to place 2 and raises its revision to 2, though no
    // operation named it. That is the renumbering which must not count as a conflict above.
    expect(findItem(apply(PLAN, ops).layout, "RS-2")?.item).toMatchObject({ order: 2, rev: 2 });
  });

  it("fills in a part's place and a proposed region, or says why not", () => {
    const place = { at: [1, 2] as [number, number], rotation: 0, side: "front" as const };
    const fix = (onBoard: boolean) =>
      resolveFixed([{ op: "edge", id: "J1", fixed: true }], new Map([["J1", { ...place, onBoard }]]));
    expect(fix(true)).toEqual([{ op: "edge", id: "J1", fixed: place }]);
    expect(() => fix(false)).toThrow("J1 is outside the outline");
    expect(
      apply(PLAN, [{ op: "edge", id: "R3", fixed: place }]).layout.edges.at(-1),
      "any part may be kept",
    ).toMatchObject({ id: "R3", kind: "other", fixed: place });
    const [blocks, box] = [["u3"], [0, 0, 1, 1] as [number, number, number, number]];
    // One block stands in each state that a proposal can report: in a region, placed already,
    // without room, or in a recorded region. Each state gives its own reason when its id can't be
    // adopted, as the loop at the end checks.
    const proposed = {
      regions: [
        { id: "radio", name: "Radio", isPart: false, blocks: ["u3", "u4"], box, why: "" },
        { id: "u3", name: "U3 RFM95W", isPart: true, blocks, box, why: "" },
      ],
      placed: [{ id: "u5", blocks: ["u5", "buck"], parts: 4 }],
      unplaced: [{ id: "u6", blocks: ["u6"], why: "No room." }],
      recorded: [{ id: "old", blocks: ["u7"] }],
    };
    const known = [{ id: "own", name: "My radio", blocks: ["u4"] }];
    const adopt = (id: string, name?: string) =>
      resolveRegions([{ op: "region", id, adopt: true, ...(name && { name }) }], proposed, known);
    expect(adopt("radio", "Mine")).toEqual([{ op: "region", id: "radio", name: "Mine", blocks: ["u3", "u4"], box }]);
    expect(adopt("radio")).toMatchObject([{ name: "Radio" }]);
    // The recorded region own isn't in the proposal by id. It is matched through its block u4,
    // which lies in radio, and takes radio's box and both blocks while keeping its own name.
    expect(adopt("own")).toEqual([{ op: "region", id: "own", name: "My radio", blocks: ["u3", "u4"], box }]);
    const [taken] = apply(emptyLayout(), adopt("u3")).layout.regions;
    // A region that is a single part goes by the reference of its block, not by the proposed "U3
    // RFM95W", so the name follows when the block is exchanged.
    expect(regionName(taken!)).toBe("U3");
    expect(regionName({ ...taken!, blocks: ["u9"] }), "another part takes its place").toBe("U9");
    for (const [id, why] of [
      ["mcu", "; its regions are radio, u3. For one of your own, give box and blocks"],
      ["u4", ": its block is in region radio; adopt that one."],
      ["buck", ": its block stands as placed. Give it its box and blocks"],
      ["u6", ": No room. Give it its box and blocks"],
      ["u7", ": its block is in region old; adopt that one, or remove it first."],
    ] as const)
      expect(() => adopt(id)).toThrow(`Vesk proposes no region ${id}${why}`);
  });

  it("takes from the person what it does not from an agent", () => {
    const ops = [{ op: "step", id: "RS-1", reviewed: true, base: 1 }];
    // The same list passes the parser for the person's operations and fails the input schema for
    // agents, so an agent can't mark a step as reviewed.
    expect([parseLayoutOps(ops), layoutEditInput.safeParse({ ops }).success]).toEqual([ops, false]);
    expect(parseLayoutOps([])).toMatchObject({ errors: [{ text: "at least 1 items" }] });
    expect(parseLayoutOps([{ op: "layers", colour: 1 }])).toMatchObject({ errors: [{ text: "unknown field colour" }] });
  });
});

it("writes the Markdown", () => {
  expect(layoutMarkdown(emptyLayout())).toBe("# Layout, rev 0\n");
  // Shows the tidied values from FULL: the bar in the first reason has become a slash and its line
  // break a space, nets are sorted, and steps stand in routing order, so RS-2 precedes RS-1. A
  // missing value is a dash. Vitest can rewrite an inline snapshot when asked to update, so read
  // the difference before accepting it.
  expect(layoutMarkdown(PLAN)).toMatchInlineSnapshot(`
    "# Layout, rev 1

    ## Net classes

    | Class | Kind | KiCad | Nets | Current | Width | Clearance | Target | Reason |
    | --- | --- | --- | --- | --- | --- | --- | --- | --- |
    | usb | diff | USB | /USB_D-, /USB_D+ | — | — | — | 90 Ω diff ±15% | a / b c |
    | rail | power | PWR | +3V3, VIN | 2 A | 1 mm | — | — | why |

    Pairs: usb: /USB_D+ / /USB_D-.

    ## Groups

    | Group | Kind | Nets | Parts | Reason |
    | --- | --- | --- | --- | --- |
    | i2c I2C | bus | /SCL, /SDA | — | why |

    ## Layers

    4 copper layers. why

    | Layer | Role | Net | Direction |
    | --- | --- | --- | --- |
    | In1.Cu | ground | GND | — |

    Vias: 0.6/0.3 mm.

    ## Outline and edges

    Outline: rounded 50 × 30 mm, corners r 2 mm. why

    | Ref | Kind | Edge | Along | Inset | Fixed | Reason |
    | --- | --- | --- | --- | --- | --- | --- |
    | J1 | connector | left | — | — | 1, 2, 90°, back | why |
    | under_antenna | keepout | — | 4 mm | — | — | why |

    ## Floorplan

    | Region | Box | Groups | Reason |
    | --- | --- | --- | --- |
    | mcu mcu | 0, 0, 20, 10 | — | why |

    | Anchor | Region | At | Side | Reason |
    | --- | --- | --- | --- | --- |
    | U1 | mcu | 5, 5 | front | why |

    ## Placement

    | Ref | Role | Anchor | Reason |
    | --- | --- | --- | --- |
    | C4 | decoupling | U1.1 | why |

    ## Routing steps

    | Step | Kind | Nets | Layers | Vias | State | Reason |
    | --- | --- | --- | --- | --- | --- | --- |
    | RS-2 USB | diff | /USB_D+ | F.Cu | 2 | planned | why |
    | RS-1 Bus | signals | /SDA | — | — | deferred | why (deferred: later) |

    ## Decisions

    | ID | Checks | Decision | Reason | Superseded |
    | --- | --- | --- | --- | --- |
    | LD-1 | Layers | Four: Four layers. | why |  |
    | LD-2 | Placement | Waive LW-503 for U1.2 | why |  |
    "
  `);
});
