// Logs live for years. `log/events.jsonl` is one with every kind of event, its last chat as older hubs wrote them, and
// `log/state.json` what it always folded to. Lines and facts are added to the two; what they hold stays as it is.

import { readFileSync } from "node:fs";
import type { HubEvent } from "@gavrovesk/protocol/events";
import { foldAll } from "@gavrovesk/protocol/fold";
import {
  blockedTool,
  CHANGED_OUTSIDE,
  changedSinceReview,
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
} from "@gavrovesk/protocol/recorded";
import { expect, test } from "vitest";
import { randomEvents } from "../../../testing/events.js";

const read = (name: string) => readFileSync(new URL(`log/${name}`, import.meta.url), "utf8");

test("a stored log folds to the state that it always had", () => {
  const events = read("events.jsonl")
    .trim()
    .split("\n")
    .map((line): HubEvent => JSON.parse(line));
  const [now, then] = [foldAll(events), JSON.parse(read("state.json"))];
  expect(now).toMatchObject(then);
  expect(Object.keys(now.projects)).toEqual(Object.keys(then.projects));

  const held = new Set(events.map(({ type }) => type));
  const lacking = new Set(Array.from(randomEvents(20_000), ({ type }) => type).filter((type) => !held.has(type)));
  expect([...lacking], "kinds of events that the stored log lacks").toEqual([]);
});

test("the sentences that screens decide by are read back, in today's wording and in older ones", () => {
  expect([RELOADED, ...Object.values(SAVED_OVER), "KiCad did not reload the board."].map(readReload)).toEqual([
    "shown",
    ...Object.values(SAVED_OVER).map(() => "saved-over"),
    "not-shown",
  ]);
  expect([UNSAVED_IN_KICAD, STAGED_MEANWHILE, changedSinceReview(["R1 added"]), "No."].map(readDraftBlock)).toEqual([
    "unsaved",
    "changed",
    "changed",
    "conflict",
  ]);
  expect(readNotice("refused", blockedTool("Write", "Use sch_edit."))).toEqual({
    blocked: "Write",
    why: "Use sch_edit.",
  });
  expect(
    [
      CHANGED_OUTSIDE.plan,
      CHANGED_OUTSIDE.review,
      "Design files changed outside pending changes:",
      "Model changed.",
    ].map((text) => readNotice("outside", text)),
  ).toEqual([{ changedIn: "plan" }, { changedIn: "review" }, { changedIn: "review" }, null]);
  expect(movedPart({ op: "flip", target: onPart({ op: "flip", ref: "U1" }) })).toBe("U1");
  expect(isUncheckedPart(UNCHECKED_PART)).toBe(true);
});
