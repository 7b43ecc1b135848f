/*
 * Checks the words and marks that the page derives from messages, chat history, drafts and times.
 * Most tests pass plain data to a function and compare its text. The clock functions keep what
 * they were told between calls, so the tests that use them have to put that state back, and the
 * order of the last two matters.
 */
import { foldAll } from "@gavrovesk/protocol/fold";
import { MODEL_WAIT } from "@gavrovesk/protocol/progress";
import { readDraftBlock, readReload } from "@gavrovesk/protocol/recorded";
import type { ThreadItem, ThreadState } from "@gavrovesk/protocol/state";
import { afterEach, expect, test, vi } from "vitest";
import { draftState, readBriefDraft, writeBriefDraft } from "../../src/lib/brief-drafts.js";
import { movedText, nextVersionName, revisionLabel, turnRequests } from "../../src/lib/history.js";
import { changeMarks, pinMarks } from "../../src/lib/marks.js";
import { BLOCK_LABELS, RELOAD_LABELS, refusalText, relativeTime, reloadNote, svgDataUrl } from "../../src/lib/text.js";
import { noteClock, noteLags, onClock, timeNow } from "../../src/lib/time.js";
import { activityText, toolRunning } from "../../src/lib/tool-words.js";
import { limitText, turnEnding } from "../../src/lib/turns.js";

// The draft test replaces localStorage; without this the fake would stay for the tests after it.
afterEach(() => vi.unstubAllGlobals());

test("ages are rounded", () => {
  // The unit is picked before rounding, so 3599 s reads 60m and not 1h. 45 s is the first age that
  // is no longer "now", 90 s rounds up to 2m, and a time in the future also reads "now".
  const ages = [-10, 44, 45, 90, 3599, 86_399, 200_000].map((seconds) => relativeTime(0, seconds * 1000));
  expect(ages).toEqual(["now", "now", "1m", "2m", "60m", "24h", "2d"]);
});

test.each([
  ["Reloaded in the KiCad board editor (its undo history starts here).", null, null],
  ["The KiCad board editor closed before reloading the board; the change is in the file.", null, null],
  [
    "The KiCad board editor saved its own board as it closed, over this change.",
    "KiCad saved over",
    "KiCad overwrote change",
  ],
  ["KiCad did not answer.", "KiCad not reloaded", "Not reloaded in KiCad · Revert before saving"],
])("%s", (message, note, label) => {
  expect([reloadNote(message), RELOAD_LABELS[readReload(message)]]).toEqual([note, label]);
  // With true as second argument the note of a missed reload is dropped, but the one about KiCad
  // saving over the change stays.
  expect(reloadNote(message, true)).toBe(note === "KiCad not reloaded" ? null : note);
});

test("unsaved work in KiCad is named before any other conflict", () => {
  // The first message also asks for a new review, so it shows which of the two wins.
  const messages = ["KiCad has Unsaved changes; review them again.", "Review them again.", "No."];
  expect(messages.map((message) => BLOCK_LABELS[readDraftBlock(message)])).toEqual([
    "Unsaved board in KiCad",
    "Changed since review",
    "Conflict",
  ]);
});

test("a refusal names the field, not the operation that the page sent", () => {
  const [field, whole] = [
    { where: "op 1: patch.", text: "name: at most 120 characters." },
    { where: "ops[0] (note): ", text: "no note heat." },
  ];
  expect(refusalText(field!, whole!)).toBe("Name: at most 120 characters. No note heat.");
});

test("a drawing's address holds its text in UTF-8", async () => {
  // fetch decodes the address and text() reads the bytes as UTF-8, so an Ω encoded in any other
  // way would not come back.
  expect(await (await fetch(svgDataUrl("<text>10 kΩ</text>"))).text()).toBe("<text>10 kΩ</text>");
});

test("a progress line is shown only for the tool that runs last", () => {
  // The call has the full name mcp__vesk__em_run while progress names only em_run; the two still
  // have to be matched.
  const call = (name: string): ThreadItem => ({ kind: "tool", id: name, name, input: {}, state: "running", at: 0 });
  const solving = { items: [call("mcp__vesk__em_run")] };
  const progress = { tool: "em_run", text: "Meshing" };
  expect(activityText(solving, progress, false)).toEqual(["Meshing", "…"]);
  const counted = { tool: "em_run", text: "Solving: 2 of 9", title: "Solving" };
  // The title is split off the text, so the part that stays the same comes apart from the count
  // that moves.
  expect(activityText(solving, counted, false)).toEqual(["Solving", ": 2 of 9…"]);
  // Read is now the last running tool, so progress of em_run no longer belongs to the line.
  expect(activityText({ items: [...solving.items, call("Read")] }, progress, false)[0]).not.toContain("Meshing");
  expect(activityText({ items: [] }, progress, true)).toEqual(["Writing the reply", ""]);
  expect(activityText({ items: [] }, { tool: MODEL_WAIT, text: "Retry 1" }, false)).toEqual(["Retry 1", ""]);
  expect([toolRunning(solving, "em_run"), toolRunning(solving, "sim_run")]).toEqual([true, false]);
});

test("a usage limit tells when it ends, else all that the agent said of it", () => {
  // Built in local time, so the expected 12:00 holds in any time zone.
  const noon = new Date(2027, 0, 4, 12).getTime();
  // By default the present is one millisecond before noon, so a limit that ends at noon is still
  // ahead and reads "resets". With now at noon it has passed and reads "reset".
  const told = (error: string, resetsAt: number | null = null, now = noon - 1) => {
    const limit = { resetsAt, window: null };
    const ending = turnEnding({ kind: "turn-end", turnId: "t", status: "failed", error, limit, at: now });
    // Formatted times may contain a narrow no-break space, which is made a plain one here. A turn
    // that did not end at a limit gives false.
    return ending.kind === "limit" && limitText(ending, now).replace(/\s/g, " ");
  };
  expect(told("You've hit your session limit · resets 1am")).toBe("resets 1am");
  expect(told("Limit reached.", noon)).toMatch(/^resets 12:00/);
  // The number after the bar is in Unix seconds, hence the division by 1000.
  expect(told(`Usage limit reached|${noon / 1000}`, null, noon)).toMatch(/^reset 12:00/);
  expect(told("You've hit your usage limit.\nTry again at 9 PM.")).toBe(
    "You've hit your usage limit. Try again at 9 PM",
  );
});

test("the history's words", () => {
  // Only a number or letter that stands as a version is raised, and by its last part: V1.9 becomes
  // V1.10. The 54 in royalblue54L and the "rev" in reverb are no versions, so those names get -2.
  const next = {
    v09: "v10",
    "rev 7b": "rev 8b",
    "Amp_V1.9 final": "Amp_V1.10 final",
    "Amp Rev B": "Amp Rev C",
    "amp-2": "amp-3",
    royalblue54L_feather: "royalblue54L_feather-2",
    "3v3 reverb, 12V": "3v3 reverb, 12V-2",
  };
  expect(Object.keys(next).map((name) => nextVersionName(name))).toEqual(Object.values(next));
  // Names taken are compared without regard to case: amp-2 and Amp-3 are both in use, which leaves
  // Amp-4.
  expect(nextVersionName("Amp", ["amp", "amp-2", "Amp-3"])).toBe("Amp-4");
  expect(revisionLabel({ rev: 2, labels: [..."abcde"] })).toBe("a · b · c · +2");
  const items: ThreadItem[] = [
    { kind: "message", id: "1", role: "user", text: "Do these steps…", label: "Start", at: 0 },
    { kind: "message", id: "2", role: "assistant", text: "Done.", at: 0 },
    { kind: "turn-end", turnId: "t", status: "interrupted", at: 0 },
    { kind: "message", id: "3", role: "user", text: "Resume the work…", label: "Resume", at: 0 },
    { kind: "turn-end", turnId: "u", status: "completed", at: 0 },
    { kind: "message", id: "4", role: "user", text: "Approval failed…", label: "Redo", at: 0 },
    { kind: "turn-end", turnId: "v", status: "interrupted", at: 0 },
  ];
  // Resume and Redo carry on earlier work, so their turns are still put down to the message
  // labelled Start.
  expect([...turnRequests({ items })]).toEqual([
    ["t", "Start"],
    ["u", "Start"],
    ["v", "Start"],
  ]);
});

test("places close to each other have marks that leave each to be seen, and a lone one is marked from afar", () => {
  // Gives the width of each place's box, rounded to hide floating-point noise.
  const sizes = (...xs: number[]) =>
    pinMarks(xs.map((x) => [x, 5])).map((mark) => mark.kind === "box" && +(mark.box.x2 - mark.box.x1).toFixed(3));
  // The closest pair sets the size for all: with 1 and 4 present, even the far mark at 90 shrinks
  // from 3 to 2. Places that coincide keep the full 3, as no size could part them.
  expect([sizes(1), sizes(1, 90), sizes(1, 4, 90), sizes(1, 1.5, 90), sizes(1, 1)]).toEqual([
    [3],
    [3, 3],
    [2, 2, 2],
    [0.6, 0.6, 0.6],
    [3, 3],
  ]);
});

test("a change is marked where the item is, and the current one also where it was", () => {
  const at = (x: number) => ({ box: { x1: x, y1: 0, x2: x + 1, y2: 1 } });
  // The 2 is the index of the current change, the one from 0 to 7. It alone is strong and also
  // gets a dashed box at its old place and a line.
  const marks = changeMarks(
    [
      { type: "added", after: { box: undefined } },
      { type: "changed", before: at(0), after: at(5) },
      { type: "changed", before: at(0), after: at(7) },
      { type: "removed", before: at(2) },
      { type: "added", after: { ...at(3), path: [3, 0, 4, 1] } },
      { type: "changed", before: at(9), after: at(9), follows: true },
    ],
    2,
  );
  // The array must match in length too, so the six marks also show that the added item without a
  // box and the change that follows another get none.
  expect(marks).toMatchObject([
    { box: { x1: 5, x2: 6 }, strong: false },
    { box: { x1: 7, x2: 8 }, strong: true },
    { box: { x1: 0, x2: 1 }, dashed: true },
    { kind: "line" },
    { dashed: true, strong: false },
    {
      kind: "line",
      points: [
        [3, 0],
        [4, 1],
      ],
    },
  ]);
});

test("a Brief draft is kept until it equals the saved text, also one of an older version", () => {
  // An older draft was stored as bare text with no base revision, so it has to read back with base
  // 0.
  const kept = new Map([["gavrovesk.brief.p.old", "5 V in"]]);
  // A missing key gives null, as in real storage, and set is bound because a Map's method fails
  // without its map.
  vi.stubGlobal("localStorage", { getItem: (key: string) => kept.get(key) ?? null, setItem: kept.set.bind(kept) });
  writeBriefDraft("p", "new", { text: "12 V", base: 3 });
  expect(readBriefDraft("p", "old")).toEqual({ text: "5 V in", base: 0 });
  const draft = readBriefDraft("p", "new");
  // While the texts differ the draft keeps base 3, though revision 4 is saved, so it still tells
  // what it was started from. Once they are equal the base moves to 4 and nothing is unsaved.
  expect(draftState(draft, { text: "9 V", rev: 4 })).toEqual({ text: "12 V", base: 3, unsaved: true });
  expect(draftState(draft, { text: "12 V", rev: 4 })).toEqual({ text: "12 V", base: 4, unsaved: false });
});

test("a restore that moved several people's changes says which way they went", () => {
  const chats = ["Power LED", "Bus"].map((title) => ({ title })) as ThreadState[];
  const none = { chats: [], person: false };
  const [one, two] = [chats.slice(0, 1), chats].map((chats) => ({ chats, person: true }));
  expect(movedText({ out: one!, back: none })).toBe("Took out changes by you and chat “Power LED”");
  expect(movedText({ out: none, back: two! })).toBe("Brought back changes by you and chats “Power LED” and “Bus”");
  expect(movedText({ out: { ...none, person: true }, back: { ...one!, person: false } })).toBe(
    "Took out changes by you · Brought back changes by chat “Power LED”",
  );
  // Changes of a single chat and nobody else need no explanation, so the text is empty.
  expect(movedText({ out: none, back: { ...one!, person: false } })).toBe("");
});

test("shows when something was done as the clock said it, though that has been set back since", () => {
  const [now, day] = [Date.now(), 86_400_000];
  // The second event says that the clock was a day behind at that point. Times from it onwards are
  // shown a day earlier, while the one a second before it stays as it was.
  const { lags } = foldAll([
    { type: "ProjectRemoved", projectId: "p", seq: 1, at: now - 1000 },
    { type: "ProjectRemoved", projectId: "p", seq: 2, at: now, behind: day },
  ]);
  noteLags(lags);
  expect([now - 1000, now, now + 5000].map(onClock)).toEqual([now - 1000, now - day, now + 5000 - day]);
  // The lags are kept outside this test, so they are cleared before the next one reads times.
  noteLags(undefined);
});

test("goes by the hub's clock on a device whose own is wrong, and by its own where the two agree to the second", () => {
  const [now, hour] = [Date.now(), 3_600_000];
  // toUTCString keeps whole seconds only, so even a clock that agrees can seem up to a second off.
  const told = (at: number) => noteClock(new Date(at).toUTCString(), now);
  for (const wrong of [-3 * hour, 3 * hour]) {
    told(now - wrong);
    // Five minutes before the hub's present must read 5m, whether the device is three hours ahead
    // or behind.
    expect(relativeTime(now - wrong - 300_000)).toBe("5m");
  }
  told(now);
  // A precision of -1 allows a difference below 5 ms. Taking over the hub's time, cut to the
  // second, would usually miss that, so the device's own clock must be in use.
  expect(timeNow() - Date.now()).toBeCloseTo(0, -1);
});
