/*
 * Checks where unsaved text goes when the place it was typed in is no longer there. Most tests
 * keep a text on a Desk under a subject, call settleStrays with a Places value that says which
 * chat is in the pane and what is gone, and then read which subject holds the text. The others run
 * actions on one of the Desk's queues and look at its error. Each test makes its own Desk, so no
 * text carries over.
 */
import { CodedError } from "@gavrovesk/protocol/failure";
import { expect, test } from "vitest";
import { addMessage } from "../../src/chat/sending.js";
import { type About, Desk } from "../../src/desk/desk.js";
import { type Places, settleStrays } from "../../src/shell/strays.js";

test("a text that isn't saved holds back the action that uses it, and no other, whether or not its field shows", async () => {
  const desk = new Desk();
  const queue = desk.queue("fab");
  const run = (label: string) => queue.run(label, () => {});
  const field = { view: "panel", work: "fab", action: "Building", reason: "Rows: “x” is not a number" };
  // Asked for before the text is kept but awaited after it, so its true shows that a run already
  // under way is not held back. The second Building gets false, while Writing on the same queue
  // still runs.
  const before = run("Building");
  desk.keep("rows", "x", true, { field });
  expect([await before, await run("Writing"), await run("Building")]).toEqual([true, true, false]);
  expect(queue.state.error).toBe(field.reason);

  // Its tab is closed, and is there again with the field or without it.
  const closes = [desk.show("panel", null), desk.show("rows", null)];
  // The text must survive this call because its field still shows, and the next one because the
  // panel itself is closed. Only when the panel is open without the field does dropping free the
  // action and clear the error.
  desk.dropMissing("panel");
  for (const close of closes) close();
  desk.dropMissing("panel");
  expect(await run("Building")).toBe(false);
  desk.show("panel", null);
  desk.dropMissing("panel");
  expect([queue.state.error, desk.hasUnsent(), await run("Building")]).toEqual([null, false, true]);
});

test("what the lost connection cut off says so only until the hub is there again", async () => {
  const desk = new Desk();
  const queue = desk.queue("fab");
  await queue.run("Writing", () => Promise.reject(new CodedError("disconnected", "Disconnected from the hub.")));
  const lost = queue.state.error;
  desk.connected();
  expect([lost, queue.state.error]).toEqual([
    "Disconnected from the hub.",
    "Connected again. Check whether your last action was done.",
  ]);
  // An error set by other means has to stay as it is, so connected() may replace only the text
  // that the lost connection left.
  queue.setError("Refused.");
  desk.connected();
  expect(queue.state.error).toBe("Refused.");
});

/**
 * The defaults are the bleakest case: another chat in the pane, and everything gone, decided and
 * settled. Each row below overrides just what it is about.
 */
const PLACES: Places = {
  pane: { id: "other" },
  beside: null,
  inspected: null,
  hasGone: () => true,
  isDecided: () => true,
  isSettled: () => true,
};
const U1 = { ref: "U1" };
const STAGED: About = { kind: "staged changes", threadId: "own" };
const ASIDE: About = { kind: "side chat", anchor: U1, threadId: "own" };

test.each<[what: string, About, Partial<Places>, subject: string, text: string]>([
  ["what staged changes lacked waits for their chat", STAGED, {}, "messages for own", "Closer"],
  ["it goes on in their chat", STAGED, { pane: { id: "own" } }, "composer", "Closer"],
  [
    "it goes on in their side chat",
    STAGED,
    { beside: { anchor: U1, threadId: "own" }, hasGone: () => false },
    "side chat U1",
    "Closer",
  ],
  ["a side chat's text waits for its chat", ASIDE, {}, "messages for own", "Closer"],
  ["it stays where its side chat can be opened again", ASIDE, { hasGone: () => false }, "typed", "Closer"],
  ["a question for a new chat names its part", { ...ASIDE, threadId: null }, {}, "composer", "U1: Closer"],
  ["a comment names its net", { kind: "item", anchor: { net: "VCC by USB" } }, {}, "composer", "VCC by USB: Closer"],
  ["a comment stays while its inspector is open", { kind: "item", anchor: U1 }, { inspected: U1 }, "typed", "Closer"],
])("a text that lost its place: %s", (_what, about, places, subject, text) => {
  const desk = new Desk();
  desk.keep("typed", "Closer", true, { about });
  settleStrays(desk, { ...PLACES, ...places });
  // Looks in all four subjects, so a text that was copied instead of moved fails too.
  const there = ["typed", "composer", "side chat U1", "messages for own"].filter((subject) => desk.read(subject));
  // Texts waiting for a chat are a list of messages, the other subjects hold a plain string.
  const found = subject === "messages for own" ? [{ text, instructions: null }] : text;
  expect([there, desk.read(subject)?.value]).toEqual([[subject], found]);
});

test("a text that came to the composer for one chat leaves it with that chat, and comes back with it", () => {
  const desk = new Desk();
  const composer = () => desk.read("composer")?.value;
  const own = { ...PLACES, pane: { id: "own" } };
  desk.keep("side chat U1", "Closer", true, { about: ASIDE });
  settleStrays(desk, own);
  // The composer is taken by "Closer", so this message has to wait and shows up once that chat
  // leaves the pane.
  addMessage(desk, "composer", { text: "U2: Hot", instructions: null }, null);
  expect(composer()).toBe("Closer");
  settleStrays(desk, PLACES);
  expect(composer()).toBe("U2: Hot");
  // Coming back doesn't push out what the composer holds now; "Closer" returns only after the
  // drop.
  settleStrays(desk, own);
  expect(composer()).toBe("U2: Hot");
  desk.drop("composer");
  settleStrays(desk, own);
  expect(composer()).toBe("Closer");
});

test("a pin map outlasts its part, and counts again when the part is back", () => {
  const desk = new Desk();
  const map = { pins: new Map([["1", ["2"]]]) };
  desk.keep("map", map, true, { about: { kind: "item", anchor: U1 } });
  settleStrays(desk, PLACES);
  // Kept but not counted: with its part gone, the map alone must not make the desk report unsent
  // work.
  expect([desk.read("map")?.value, desk.hasUnsent()]).toEqual([map, false]);
  settleStrays(desk, { ...PLACES, hasGone: () => false });
  expect(desk.hasUnsent()).toBe(true);
});
