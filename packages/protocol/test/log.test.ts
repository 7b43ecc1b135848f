// Logs live for years. `log/events.ts` is one with every kind of event, its last chat as older hubs wrote them, and
// `log/state.json` what it always folded to. Lines and facts are added to the two; what they hold stays as it is.

import { readFileSync } from "node:fs";
import { foldAll } from "@gavrovesk/protocol/fold";
import {
  blockedTool,
  CHANGED_OUTSIDE,
  changedSinceReview,
  changedSinceStaging,
  differencesIn,
  HELD_MEANWHILE,
  isUncheckedPart,
  movedPart,
  onPart,
  RELOADED,
  readDraftBlock,
  readNotice,
  readReload,
  SAVED_OVER,
  STAGED_MEANWHILE,
  UNCHECKED_PART,
  UNSAVED_IN_KICAD,
  UNSAVED_SINCE_STAGING,
} from "@gavrovesk/protocol/recorded";
import * as thermal from "@gavrovesk/protocol/thermal";
import { expect, test } from "vitest";
import { randomEvents } from "../../../testing/events.js";
import { EVENTS } from "./log/events.js";

test("a stored log folds to the state that it always had", () => {
  const now = foldAll(EVENTS);
  const then = JSON.parse(readFileSync(new URL("log/state.json", import.meta.url), "utf8"));
  // The stored state has to be found within today's, so a state may gain fields, but may not lose
  // or change one that was stored.
  expect(now).toMatchObject(then);
  // `toMatchObject` would let an extra project pass, so the ids are compared exactly. The log adds
  // a project and removes it again, and it must not come back.
  expect(Object.keys(now.projects)).toEqual(Object.keys(then.projects));

  const held = new Set(EVENTS.map(({ type }) => type));
  // The random generator stands for the kinds that exist today. Each kind it makes that has no
  // line in the log is named once in the failure.
  const lacking = new Set(Array.from(randomEvents(20_000), ({ type }) => type).filter((type) => !held.has(type)));
  expect([...lacking], "kinds of events that the stored log lacks").toEqual([]);
});

test("the sentences that screens decide by are read back, in today's wording and in older ones", () => {
  // The last sentence is written out rather than imported, since it has to be understood without a
  // constant for it.
  expect([RELOADED, ...Object.values(SAVED_OVER), "KiCad did not reload the board."].map(readReload)).toEqual([
    "shown",
    ...Object.values(SAVED_OVER).map(() => "saved-over"),
    "not-shown",
  ]);
  const changed = [changedSinceReview, changedSinceStaging].map((told) => told(["R1 added"]));
  // Both builders wrap the same difference in a sentence of their own, and it is read back out; a
  // sentence without a list gives `null`.
  expect([...changed, STAGED_MEANWHILE].map(differencesIn)).toEqual(["R1 added", "R1 added", null]);
  const unsaved = [UNSAVED_IN_KICAD, UNSAVED_SINCE_STAGING];
  // The expected answers follow this order. The two sentences with differences part ways: since
  // the review means `changed`, since staging means `unreviewed`. Text that fits none of them,
  // like `No.`, counts as a `conflict`.
  expect([...unsaved, STAGED_MEANWHILE, ...changed, HELD_MEANWHILE, "No."].map(readDraftBlock)).toEqual([
    "unsaved",
    "unsaved",
    "changed",
    "changed",
    "unreviewed",
    "unreviewed",
    "conflict",
  ]);
  expect(readNotice("refused", blockedTool("Write", "Use sch_edit."))).toEqual({
    blocked: "Write",
    why: "Use sch_edit.",
  });
  // The fourth sentence is an older wording and is read as `review`; an unrelated one gives
  // `null`.
  expect(
    [
      CHANGED_OUTSIDE.direct,
      CHANGED_OUTSIDE.plan,
      CHANGED_OUTSIDE.review,
      "Design files changed outside pending changes:",
      "Model changed.",
    ].map((text) => readNotice("outside", text)),
  ).toEqual([{ changedIn: "direct" }, { changedIn: "plan" }, { changedIn: "review" }, { changedIn: "review" }, null]);
  // Goes there and back: `onPart` writes the reference into a target and `movedPart` takes it out
  // again.
  expect(movedPart({ op: "flip", target: onPart({ op: "flip", ref: "U1" }) })).toBe("U1");
  expect(isUncheckedPart(UNCHECKED_PART)).toBe(true);
  // Eight notes go in and five short ones come out, in the same order: the one on copper drawings
  // and the two on a bench's power have no short form.
  const left = [
    thermal.COPPER_DRAWINGS,
    ...[true, false].map((transient) => thermal.benchPowerNote("SB-2", transient)),
    thermal.asFr4(["Rogers"]),
    thermal.offBoard(["U1"]),
    thermal.notInBench("SB-2", ["U2"]),
    thermal.deliveringPower("U3"),
    thermal.unsteady("SB-2"),
  ];
  expect(thermal.thermalNotes(left).map(({ short }) => short)).toEqual([
    "FR-4: Rogers",
    "Off board: U1",
    "No power: U2",
    "Sources: U3",
    "SB-2: perhaps no steady state",
  ]);
});
