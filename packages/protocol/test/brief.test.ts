/*
 * Checks the small functions that turn a Brief and a layout plan into short texts, ids and counts.
 * Most cases compare the whole output string, so a change in punctuation, spacing or wording fails
 * here. The documents are given as bare objects with just the fields that a function needs.
 */
import {
  briefLabel,
  briefUnreadableText,
  chosenOption,
  countsOf,
  distributorNumber,
  factLines,
  isBriefId,
  isBriefSlug,
  mpnBase,
  type Need,
  needText,
  nextStepsMessage,
  specValue,
} from "@gavrovesk/protocol/brief";
import { activeStepId, isLayoutId, layoutLabel, layoutSummary, layoutUnreadableText } from "@gavrovesk/protocol/layout";
import { clipLine, plural } from "@gavrovesk/protocol/text";
import { expect, test } from "vitest";

test("lines are clipped and counted", () => {
  expect(clipLine(" two  words\n\u00a0here ", 80)).toBe("two words here");
  // The ellipsis counts towards the limit: 79 characters and the mark make 80.
  expect(clipLine("x".repeat(100), 80)).toBe(`${"x".repeat(79)}…`);
  expect(clipLine("abc def", 5)).toBe("abc…");
  // The cut leaves "abc · ", and the dangling separator goes along with its spaces.
  expect(clipLine("abc · def", 7)).toBe("abc…");
  expect([plural(1, "net"), plural(0, "net"), plural(2, "entry", "entries")]).toEqual(["1 net", "0 nets", "2 entries"]);
});

test("needs and specs read as engineers write them", () => {
  const need = (fields: Partial<Need>) =>
    needText({ param: "Vout", op: "covers", min: null, max: null, unit: "V", text: null, ...fields });
  expect(need({ min: 3, max: 5.5 })).toBe("Vout covers 3–5.5 V");
  // Equal bounds are told as one value, not as a range.
  expect(need({ min: 5, max: 5 })).toBe("Vout covers 5 V");
  expect(need({ op: ">=", param: "Iout", unit: "A" })).toBe("Iout ≥ ? A");
  expect(need({ op: "<=", min: 0.6, text: "at 85 °C" })).toBe("Vout ≤ 0.6 V (at 85 °C)");
  expect(need({ op: null })).toBe("Vout");
  // Without an operator the bound that is given supplies the sign; with only a text, the
  // parameter's name is left out too.
  expect(need({ op: null, min: 20 })).toBe("Vout: ≥ 20 V");
  expect(need({ op: null, text: "USB 2.0" })).toBe("USB 2.0");

  expect(specValue({ min: 2.7, max: 5.5, typ: 3.3, unit: "V" })).toBe("2.7–5.5 V (typ 3.3 V)");
  expect(specValue({ min: 4, max: 4 })).toBe("4");
  expect(specValue({ typ: 2, unit: "A", text: "pulsed" })).toBe("2 A, pulsed");
  // Zero is a real limit and must not be treated as missing.
  expect(specValue({ max: 0, unit: "V" })).toBe("≤ 0 V");
  expect(specValue({})).toBe("—");
});

test("part numbers lose their packaging, and a distributor's own are recognised", () => {
  // One known packaging suffix is removed, and only if something remains before it: "A/TR/TR"
  // becomes "A/TR", and "/TR" stays whole. "/ZZ" is not known as packaging and is kept.
  const bases = ["ABC123#PBF", "XY100-5.0/TR", "XY100/ZZ", "ab 12 cd", "/TR", "A/TR/TR"].map(mpnBase);
  expect(bases).toEqual(["ABC123", "XY100-5.0", "XY100/ZZ", "AB12CD", "/TR", "A/TR"]);
  // The digits before the hyphen matter: 512 is recognised but 206 is not, though the rest is
  // alike. Case matters too, as "abc-1-nd" shows.
  const numbers = ["ABC-1-ND", "999-XY100", "512-2X100", "206-2X100", "123-456", "abc-1-nd"].map(distributorNumber);
  expect(numbers).toEqual(["digikey", "mouser", "mouser", null, null, null]);
});

test("ids, facts and answers", () => {
  // A number may not be zero or start with one, and a trailing newline spoils the id.
  expect(["REQ-1", "Q-12", "CAND-3", "REQ-0", "REQ-01", "req-1", "R12", "Q7", "Q-1\n"].filter(isBriefId)).toHaveLength(
    3,
  );
  expect(["buck_3v3", "Buck", "3v3", "a".repeat(40), "a".repeat(41)].filter(isBriefSlug)).toHaveLength(2);
  expect(["LD-1", "RS-20", "RS-0", "REQ-1"].filter(isLayoutId)).toHaveLength(2);
  // A bullet or number is stripped only when a space follows its mark, so "-5 V" keeps its sign
  // and "1.5 V" its digits.
  expect(factLines("- one\n 2) two\r\n\n-5 V\n1.5 V\n• three")).toEqual(["one", "two", "-5 V", "1.5 V", "three"]);
  expect(factLines(null)).toEqual([]);
  const options = [{ text: "USB-C" }, { text: "usb-c" }];
  // Both options match if case is ignored; the exact match must win over the earlier one. toBe
  // compares identity, so the option itself is returned, not a copy.
  expect(chosenOption({ answer: " usb-c ", options })).toBe(options[1]);
  expect(chosenOption({ answer: null, options })).toBeNull();
});

test("a Brief is counted and its items are named", () => {
  // Dropped requirements, rejected candidates, superseded decisions and answered questions are
  // left out of the counts. Of two functions, buck has a chosen candidate and usb only a rejected
  // one, which gives chosen 1 and open 1. A summary of mere white space counts as none.
  const counts = countsOf({
    summary: { text: " \n" },
    requirements: [{ status: "proposed" }, { status: "agreed" }, { status: "dropped" }],
    functions: [{ id: "buck" }, { id: "usb" }],
    candidates: [
      { function: "buck", status: "chosen" },
      { function: "usb", status: "rejected" },
    ],
    diagrams: [],
    decisions: [{ status: "superseded" }, { status: "accepted" }],
    questions: [
      { status: "open", for: "person" },
      { status: "open", for: "agent" },
      { status: "answered", for: "person" },
    ],
    notes: [{}],
  });
  expect(counts).toEqual({
    ...{ requirements: 2, proposed: 1, functions: 2, chosen: 1, open: 1, candidates: 1, diagrams: 0 },
    ...{ decisions: 1, questions: 2, forPerson: 1, notes: 1, summary: false },
  });
  expect(briefLabel("candidate", { id: "CAND-3", mpn: "XY100", function: "buck" })).toBe("CAND-3 XY100 (buck)");
  expect(briefLabel("note", { id: "emc" })).toBe("emc");
});

test("the layout plan's items are named and its steps followed", () => {
  const label = (kind: string, item: object) => layoutLabel(kind, item);
  expect(label("class", { id: "usb", kicad: "USB", nets: ["D+"] })).toBe("usb (USB, 1 net)");
  expect(label("layers", { count: 4, template: "JLC04161H-7628" })).toBe("Layers: 4 (JLC04161H-7628)");
  expect(label("edge", { id: "J6", kind: "connector", edge: null })).toBe("J6 connector");
  expect(label("passive", { ref: "C4" })).toBe("C4 role");

  const step = (id: string, order: number, state: string) => ({ id, order, state });
  const steps = [
    step("RS-1", 2, "done"),
    step("RS-2", 1, "deferred"),
    step("RS-3", 3, "active"),
    step("RS-4", 3, "planned"),
  ];
  // The deferred step still counts in the total, giving 1 of 4. RS-3 and RS-4 share order 3, and
  // the state tells which is active.
  expect(layoutSummary({ steps })).toEqual({ active: "RS-3", steps: { done: 1, total: 4 } });
  // The first two steps are done and deferred, so none is active.
  expect(activeStepId({ steps: steps.slice(0, 2) })).toBeNull();
});

test("unreadable documents say what to do", () => {
  // The error's text selects the message: "newer format" and "not valid JSON" have wordings of
  // their own, and anything else is quoted in brackets. A line number is added when there is one.
  const texts = [
    briefUnreadableText({ error: "newer format", line: null }),
    briefUnreadableText({ error: "not valid JSON", line: null }),
    briefUnreadableText({ error: "rev: not a number", line: null }),
    layoutUnreadableText({ error: "not valid JSON", line: 3 }),
    layoutUnreadableText({ error: "next: missing", line: null }),
  ];
  expect(texts).toEqual([
    "Brief written by a newer Vesk; read-only.",
    "brief.json is not valid JSON. Fix it, or restore the last valid version.",
    "brief.json is not a valid Brief (rev: not a number). Fix it, or restore the last valid version.",
    "layout.json is not valid JSON (line 3). Fix it, or restore the last valid version.",
    "layout.json is not a valid layout file (next: missing). Fix it, or restore the last valid version.",
  ]);
});

test("the message that starts planned work", () => {
  expect(nextStepsMessage(["Place U1", "Route USB"]).split("\n")).toEqual([
    "The person pressed Start on this work.",
    "1. Place U1",
    "2. Route USB",
    "Planned before the work; where the board disagrees, the board is right.",
  ]);
  // The slice skips the opening line and what follows the assumptions. The third argument stands
  // before the numbered work, the assumptions after it.
  expect(nextStepsMessage(["Place U1"], ["5 V in"], "Start small").split("\n").slice(1, 5)).toEqual([
    "Start small",
    "1. Place U1",
    "Assumed while their questions stay open:",
    "- 5 V in",
  ]);
});
