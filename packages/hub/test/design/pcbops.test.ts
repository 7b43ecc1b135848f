/*
 * Checks that board operations are refused, passed on, labelled and classed as expected, and that
 * the text agents read about them in PCB_EDIT agrees with the hub's own tables. The first tables
 * send one operation at a time through parse and compare the exact refusal or the tidied result.
 * toldFields then reads the field names out of the prose, so that the text and rowOf can be held
 * against each other in both directions. A new field thus needs both a check and a mention in the
 * text, or a place in the lists of exceptions here.
 */
import { checkFields, kindOf, opTarget, PCB_OPS, parsePcbOps, rowOf } from "@gavrovesk/hub/design/pcbops";
import { FAB_STACKUPS } from "@gavrovesk/hub/design/pcbops/stackup";
import { PCB_EDIT } from "@gavrovesk/hub/mcp/board-tools/words";
import { EditError } from "@gavrovesk/kicad/errors";
import { movedPart } from "@gavrovesk/protocol/recorded";
import { describe, expect, it } from "vitest";

const parse = (op: object) => parsePcbOps([op])[0];

/** What the agents' text has in an operation's braces: the names of fields, and all words beside them. */
function toldFields(op: string) {
  // A name starts an operation where it stands after "- " at the head of a line, or after "; " or
  // ". ", with a brace behind it. The lookbehind keeps these marks out of the match, so index
  // points at the name itself.
  const starts = [...PCB_EDIT.matchAll(/(?<=^- |[;.] )([a-z_]+) \{/gm)];
  const at = starts.findIndex(([, name]) => name === op);
  if (at < 0) return null;
  // Runs to the next operation or to the end of the line, whichever comes first. After the last
  // operation the end is undefined, and slice takes the rest of the text before the split.
  const text = PCB_EDIT.slice(starts[at]!.index, starts[at + 1]?.index).split("\n")[0]!;
  let depth = 0;
  let fields = "";
  // Collects the characters at depth 1, so nested shapes lose their contents: "move {ref, by: [x,
  // y]}" leaves "ref, by: []" between commas, which gives the names ref and by. Quoted values go
  // first, since brackets or bars in them would upset the count and the split.
  for (const char of text.replace(/"[^"]*"/g, "")) {
    // Closing comes before the test of depth and opening after it. The outer braces are then both
    // left out, while a nested pair leaves its bare marks in fields.
    if (depth > 0 && /[\]}]/.test(char)) depth--;
    if (depth === 1) fields += char;
    if (char === "{" || (depth > 0 && char === "[")) depth++;
    // Text outside the braces turns into commas, so a second group of braces on the line can't run
    // into the last field of the first.
    if (depth === 0) fields += ",";
  }
  // The first word of each part between commas or bars is a name, so a|b gives two fields. Parts
  // that don't begin with a word, such as an emptied quotation, drop out.
  const names = fields.split(/[,|]/).flatMap((field) => /^\s*([a-z]\w*)/i.exec(field)?.[1] ?? []);
  return { names, words: fields.match(/\w+/g) ?? [] };
}

describe("Board operations as agents send them", () => {
  // Refusals are given in full and count operations from 1. Plain objects inherit a property
  // called constructor, so a bare lookup in a table would find something under that name. The flip
  // has an empty ref as well, and its refusal shows that tracks is looked at first. The box [2, 0,
  // 1, 1] fails because its x runs from 2 back to 1.
  it.each<[object, string]>([
    [{ op: "constructor" }, "op 1 (constructor): is not a pcb_edit operation."],
    [{ op: "place_in", ref: "U1" }, "op 1 (place_in): is not a pcb_edit operation."],
    [{ op: "move", width: 1, ref: "U1" }, "op 1 (move): unknown field width. Fields: by, ref, tracks, reason."],
    [{ op: "sync", all: true }, "op 1 (sync): unknown field all. Fields: none."],
    [{ op: "cleanup", near: "U1" }, "op 1 (cleanup): unknown field near. Fields: net, group."],
    [
      { op: "flip", ref: "", tracks: "keep" },
      "op 1 (flip): tracks is 'remove' (clears the copper on the part's pads, then moves it) or 'leave' (moves it and reports the open ends).",
    ],
    [{ op: "place", ref: "U1" }, "op 1 (place): give at, rotation or side."],
    [{ op: "rotate", ref: "U1", angle: 45 }, "op 1 (rotate): angle is a multiple of 90 unless any: true."],
    [
      { op: "keepout", id: "k", circle: { at: [0, 0], r: 1 }, rect: { at: [0, 0], size: [1, 1] } },
      "op 1 (keepout): give one of circle {at, r}, rect {at, size} and polygon.",
    ],
    [
      {
        op: "rule_area",
        points: [
          [0, 0],
          [1, 0],
          [1, 1],
        ],
        layers: [],
      },
      "op 1 (rule_area): layers lists copper layers (F.Cu, In1.Cu…).",
    ],
    [
      { op: "zone", net: "GND", layers: ["B.Cu"], outline: "board" },
      "op 1 (zone): name is missing: it names the zone (letters, digits, blanks, _ - . +; at most 40).",
    ],
    [{ op: "zone_delete", zone: "" }, "op 1 (zone_delete): zone names the zone (its name or uuid)."],
    [{ op: "stackup", count: 8 }, "op 1 (stackup): count is 2, 4 or 6 copper layers."],
    [
      { op: "stackup", count: 2, template: "X" },
      "op 1 (stackup): template is one of the fab’s 2-layer stackups with its plies (JLC0220, JLC0216, JLC0212, JLC0210, JLC0208, JLC0206…).",
    ],
    [{ op: "route_step", step: "RS-1", nets: ["A"] }, "op 1 (route_step): give step or nets."],
    [{ op: "route_step", layers: ["F.Cu"] }, "op 1 (route_step): layers lists copper layers, with nets."],
    [
      { op: "route_step", nets: ["A"], first: ["U1.1"] },
      "op 1 (route_step): first lists 2 to 8 pads of one of the nets (U9.3), with nets.",
    ],
    [
      { op: "connect", net: "A", from: { via: [1] }, to: "U1.1" },
      "op 1 (connect): from and to are pads (U9.3) or vias you placed ({via: [x, y]}).",
    ],
    [{ op: "cleanup" }, "op 1 (cleanup): give net or group."],
    [{ op: "remove_copper", net: "A", at: [1, 1] }, "op 1 (remove_copper): at is [x, y] with r, a radius up to 50 mm."],
    [{ op: "remove_copper", net: "A", r: 1 }, "op 1 (remove_copper): r goes with at."],
    [{ op: "remove_copper", box: [2, 0, 1, 1] }, "op 1 (remove_copper): box is [x1, y1, x2, y2] (mm)."],
    [
      { op: "extend", net: "A", by: 0 },
      "op 1 (extend): by is mm along the segment, not 0, at most 20 either way (negative: shorter).",
    ],
  ])("refuses %j", (op, refusal) => {
    // An error as the expected value compares the whole message; a string would be content with a
    // part of it.
    expect(() => parse(op)).toThrow(new EditError(refusal));
  });

  // A row with one entry must come through unchanged. Those with two show what is dropped or
  // rewritten: a shape beside a polygon and a null circle go, a single layer with points becomes a
  // path of one piece, and centre becomes center.
  it.each<[object, object?]>([
    [{ op: "flip", ref: "U1", tracks: "refuse" }],
    [{ op: "rotate", ref: "U1", angle: 45, any: true }],
    [{ op: "remove_copper", near: "U9" }],
    [{ op: "connect", net: "A", from: "U1.1", to: { via: [1, 2] } }],
    [{ op: "netclasses", classes: [] }],
    [{ op: "zone", net: "GND", name: "antenna ground", layers: ["F.Cu"], outline: "board" }],
    [
      {
        op: "outline",
        polygon: [
          [0, 0],
          [1, 0],
          [1, 1],
        ],
        shape: 7,
      },
      {
        op: "outline",
        polygon: [
          [0, 0],
          [1, 0],
          [1, 1],
        ],
      },
    ],
    [{ op: "outline", shape: "rect", size: [10, 20] }],
    [
      { op: "keepout", id: "k", circle: null, rect: { at: [0, 0], size: [1, 1] } },
      { op: "keepout", id: "k", rect: { at: [0, 0], size: [1, 1] } },
    ],
    [
      {
        op: "track",
        net: "A",
        layer: "F.Cu",
        points: [
          [0, 0],
          [1, 0],
        ],
      },
      {
        op: "track",
        net: "A",
        path: [
          {
            layer: "F.Cu",
            points: [
              [0, 0],
              [1, 0],
            ],
          },
        ],
      },
    ],
    [
      {
        op: "pair",
        nets: ["P", "N"],
        layer: "F.Cu",
        centre: [
          [0, 0],
          [1, 0],
        ],
      },
      {
        op: "pair",
        nets: ["P", "N"],
        layer: "F.Cu",
        center: [
          [0, 0],
          [1, 0],
        ],
      },
    ],
  ])("passes %j on", (op, passed = op) => {
    // Strict equality tells an absent key from one that is undefined, so a dropped field must
    // really be gone.
    expect(parse(op)).toStrictEqual(passed);
  });

  it("have the fields that agents are told of", () => {
    // Told once for all operations, another spelling, and what the hub fills in itself.
    const elsewhere = ["tracks", "reason", "group", "centre", "fab"];
    // Gathers the differences as sentences, so that a failure shows them together. A field counts
    // as told when its name stands anywhere at depth 1 of the braces, not just at the head of a
    // part.
    const differing = PCB_OPS.flatMap((op) => {
      const told = toldFields(op);
      if (!told) return `${op} is not told`;
      const fields: readonly string[] = rowOf(op).fields;
      return [
        ...told.names.flatMap((name) => (fields.includes(name) ? [] : `${op} has no ${name}`)),
        ...fields.flatMap((name) => (elsewhere.concat(told.words).includes(name) ? [] : `${op} tells no ${name}`)),
      ];
    });
    expect(differing).toEqual([]);
  });

  it("take a reason, say what becomes of the copper and come one at a time, as agents are told", () => {
    // Takes a list out of a sentence and splits it: "a, b and c" gives three names. A comma before
    // the "and" would leave "and c" as a name, and a sentence worded otherwise gives null, which
    // stops the test here.
    const told = (before: RegExp) => before.exec(PCB_EDIT)![0].split(/, | and /);
    const reasoned = told(/(?<=^- )[a-z_, ]+(?= also take reason)/m);
    const taking = (field: string) => PCB_OPS.filter((op) => (rowOf(op).fields as readonly string[]).includes(field));
    // Neither side is sorted, so the text must name these operations in the order of PCB_OPS.
    expect(reasoned).toEqual(taking("reason"));
    // Whatever takes a reason takes tracks as well, and the second sentence adds those that take
    // tracks without one. An operation named in both would appear twice and fail.
    expect([...reasoned, ...told(/(?<=\. )[a-z_, ]+(?= take tracks too)/)].sort()).toEqual(taking("tracks").sort());
    const single = told(/(?<=at most one of )[a-z_, ]+(?=, and at most)/);
    expect(single.sort()).toEqual(PCB_OPS.filter((op) => kindOf(op) === "whole").sort());
  });

  it("have a check for each field", () => {
    const unread = PCB_OPS.flatMap((op) => {
      const left = new Set<unknown>(rowOf(op).fields);
      // A field that is asked for is struck off, and void answers undefined, as if it were absent.
      // A field that is read only once another has been found therefore stays in left.
      const asked = new Proxy({}, { get: (_, name) => void left.delete(name) });
      checkFields(op, asked, () => {}, { fab: undefined, stackups: FAB_STACKUPS });
      return [...left].map((name) => `${op} ${name}`);
    });
    // The board's own maker is taken whatever is said; the others may hold anything.
    expect(unread).toEqual(["stackup fab", "track any", "via stub"]);
  });

  it("names the operation that stops a call", () => {
    // The two sync operations count too, so the flip without a ref is number 3.
    expect(() => parsePcbOps([{ op: "sync" }, { op: "sync" }, { op: "flip" }])).toThrow(/^op 3 \(flip\): ref is/);
  });

  // A label is made from what the operation holds: a mounting hole with a ref is named by it, one
  // without by its size. A route_step without a step stands for the active one, and sync has just
  // its name.
  it.each<[Parameters<typeof opTarget>[0], string]>([
    [{ op: "mounting_hole", at: [0, 0], ref: "H3", size: "M3" }, "mounting_hole H3"],
    [{ op: "mounting_hole", at: [0, 0], size: "M3" }, "mounting hole M3"],
    [{ op: "rule_area", under: { pad: "J1.1" } }, "rule area under J1.1"],
    [{ op: "route_step", nets: ["A"] }, "route the active step"],
    [{ op: "replicate", from: "io1", to: ["io2", "io3"] }, "replicate io1 to io2, io3"],
    [{ op: "stitch", net: "GND", along: { net: "RF", offset: 1, pitch: 2 } }, "stitch GND along RF"],
    [{ op: "cleanup", group: "RS-2" }, "cleanup RS-2"],
    [{ op: "sync" }, "sync"],
  ])("labels %j", (op, label) => {
    expect(opTarget(op)).toBe(label);
  });

  it("leads to the part that was moved, and to nothing else", () => {
    // The target has the same form for each operation, such as "move U1", so it is the operation's
    // name that decides whether movedPart answers. Both lists filter PCB_OPS and share its order;
    // an operation of kind "part" that movedPart does not know would show up as a difference.
    const shown = PCB_OPS.filter((op) => movedPart({ op, target: `${op} U1` }) === "U1");
    expect(shown).toEqual(PCB_OPS.filter((op) => kindOf(op) === "part"));
  });
});
