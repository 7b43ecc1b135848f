/*
 * Checks the plain functions behind the Brief's forms and candidate tables: sorting and comparing
 * parts, working out which fields an edit really changes, and turning typed text into ids, options
 * and diagrams. They take values and return values, so no hub or page is needed. Those for edits
 * work together: the changed fields decide what is sent, on which base, and what is shown of
 * somebody else's change.
 */
import type { Brief, BriefFunction, Candidate } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { expect, test } from "vitest";
import { lcscCheck, sortCandidates, specColumns } from "../../src/stages/brief/candidates.js";
import {
  changedIn,
  editOf,
  noteId,
  optionsFromText,
  rationaleView,
  starterDiagram,
  theirsIn,
  withChecks,
} from "../../src/stages/brief/words.js";

const candidate = (id: string, status: string, params: string, recommended = false) =>
  ({ id, status, recommended, specs: params.split(" ").map((param) => ({ param })) }) as Candidate;

test("candidates stand by status and number, and are compared by what is needed, then by what two of them state", () => {
  const sorted = sortCandidates([
    candidate("CAND-1", "rejected", "Iq fsw Rds Tj"),
    candidate("CAND-12", "candidate", "iq FSW Rds Tj"),
    candidate("CAND-3", "candidate", "Alone Alone"),
    candidate("CAND-20", "candidate", "vin", true),
    candidate("CAND-30", "chosen", "VIN"),
  ]);
  // The chosen one comes first and the rejected one last. Between them the recommended CAND-20
  // leads, and the rest go by number, as text would put 12 before 3.
  expect(sorted.map(({ id }) => id)).toEqual(["CAND-30", "CAND-20", "CAND-3", "CAND-12", "CAND-1"]);
  const needs = [
    { param: "Unstated", op: ">=" },
    { param: "Alone", op: null },
    { param: "Vin", op: "covers" },
  ];
  // Names match in any case: "vin" and "VIN" count for the need, which gives its own spelling.
  // "Alone" is left out, as one candidate stating it twice is still one. "iq" and "FSW" are
  // spelled as in CAND-12, which is sorted before CAND-1. Tj is stated by two as well, but the
  // columns end at four.
  expect(specColumns({ needs } as BriefFunction, sorted)).toEqual(["Vin", "iq", "FSW", "Rds"]);
});

// In `sames`, false is another part, true the same one and null a part that isn't named. One board
// with the same part is enough to clear the number.
test.each([
  [[false], "C1 is LM317 on amp", true],
  [[false, true], "C1: same part on earlier boards", false],
  [[null], "C1: on earlier boards, part not named there", false],
  [[], "C1", false],
])("an LCSC number that earlier boards have on the same part: %j", (sames, text, bad) => {
  const seen = sames.map((same) => ({ folder: "amp", part: "LM317", same }));
  expect(lcscCheck({ lcsc: "C1" }, { lcsc: { state: "ok", seen } })).toMatchObject({ text, bad });
});

test("an edit overrides only what the person changed, and what somebody else changed meanwhile is shown", () => {
  const was = { id: "REQ-7", text: "Three years.", status: "agreed", verify: null, links: ["U1"], rev: 3 };
  const op: BriefOp = { op: "requirement", text: "Four years.", status: "agreed", verify: null, links: ["U1"] };
  const mine = changedIn(op, was);
  // Lists are compared by content: the two `links` are different arrays, yet they don't count as a
  // change.
  expect(mine).toEqual({ op: "requirement", text: "Four years." });
  const theirs = { ...was, text: "Five years.", verify: "BOM count", rev: 4 };
  expect(theirsIn(theirs, was, mine)).toBe("“Five years.” · Verification “BOM count”");
  // Without the earlier state nobody can tell that the verification changed, so only the field
  // that the edit touches is shown.
  expect(theirsIn(theirs, undefined, mine)).toBe("“Five years.”");
  expect(theirsIn(theirs, undefined, { op: "remove", id: "REQ-7" })).toBe("“Five years.”");
  const answer = { op: "question", answer: "Two", status: "open", for: "person" } as const;
  // The status goes along with a changed answer although it is the same, while in the next case,
  // where only the question's text changed, it is left out.
  expect(changedIn(answer, { answer: null, status: "open", for: "person" })).toEqual({
    op: "question",
    answer: "Two",
    status: "open",
  });
  const question = { text: "How many?", answer: null, status: "open" } as const;
  expect(changedIn({ op: "question", ...question, text: "How many cells?" }, question)).toEqual({
    op: "question",
    text: "How many cells?",
  });
});

test("a form's edit is based on what the form shows, unless the person typed over what has changed since", () => {
  const seen = { id: "REQ-1", rev: 3, text: "Old.", note: "Old note" };
  const noted = { ...seen, rev: 4, note: "Their note" };
  const mine = { op: "requirement", text: "Mine.", note: "Their note" } as const;
  // Only the note changed between revisions 3 and 4, and the form shows the new one already, so
  // the edit can stand on 4.
  expect(editOf(mine, noted, seen)).toEqual({
    op: { op: "requirement", id: "REQ-1", text: "Mine.", base: 4 },
    was: noted,
  });
  const theirs = { ...noted, rev: 5, text: "Theirs." };
  const clash = editOf(mine, theirs, seen);
  // Here the text itself changed after revision 3, and the person typed over it. The base stays 3,
  // so that the hub reports a conflict.
  expect(clash.op).toEqual({ op: "requirement", id: "REQ-1", text: "Mine.", base: 3 });
  expect(theirsIn(theirs, clash.was, clash.op)).toBe("“Theirs.”");
});

test("typed texts become ids, options, facts and diagrams", () => {
  const brief = {
    functions: [{ id: "power", name: 'A 1" jack' }],
    diagrams: [],
    notes: [{ id: "power_2" }],
  } as unknown as Brief;
  // "power" is taken by a function and "power_2" by a note, so ids are unique across both. An id
  // can't begin with a digit, and a title without usable characters gives an empty one.
  expect(["Power", "3V3 rail", "?!"].map((title) => noteId(title, brief))).toEqual(["power_3", "n_3v3_rail", ""]);
  const yes = { id: "a", text: "yes" };
  // A line that equals an existing option keeps that option's id; a new one is passed on as
  // trimmed text.
  expect(optionsFromText("yes\n\n maybe", [yes, { id: "b", text: "no" }])).toEqual([yes, "maybe"]);
  expect(["x".repeat(150), "- a\n- b", "\n"].map(rationaleView)).toEqual(["x".repeat(150), ["a", "b"], null]);
  // A double quote in the name would end the diagram's quoted label, so it becomes a single one.
  expect(starterDiagram("block", brief)).toBe(`flowchart LR\n  power["A 1' jack"]`);
});

test("a need's check follows the bounds that are typed until the person chooses another", () => {
  // Replays the steps on one row, handing over the rows from before each step, because only the
  // comparison shows whether the person changed the bound or the check.
  const typed = (...steps: Partial<Record<"op" | "min" | "max", string>>[]) =>
    steps.reduce<Record<"op" | "min" | "max", string>[]>(
      (rows, step) => withChecks([{ ...rows[0]!, ...step }], rows),
      [{ op: "", min: "", max: "" }],
    )[0]!.op;
  expect(typed({ min: "20" })).toBe(">=");
  expect(typed({ max: "5" })).toBe("<=");
  expect(typed({ min: "3" }, { max: "5" })).toBe("covers");
  // The check is emptied by hand after it had become ">=", and a later bound must not fill it
  // again.
  expect(typed({ min: "3" }, { op: "" }, { max: "5" })).toBe("");
  expect(typed({ op: "<=" }, { min: "3" })).toBe("<=");
});
