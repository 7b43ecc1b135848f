/*
 * Checks how the client reads its address and browser, and how its snapshot follows the hub. The
 * snapshot tests start from `firstSnapshot` and fold messages over it one by one, merging into the
 * old snapshot whatever `changesOf` returns. They then look at drafts, progress, the update flag
 * or a file's key. The sequence number is shared by the tests, so events keep rising across them.
 */
import type { EventBody, HubEvent } from "@gavrovesk/protocol/events";
import type { HubHello, HubMessage } from "@gavrovesk/protocol/wire";
import { expect, test } from "vitest";
import { browserLabel, splitToken } from "../../src/client/session.js";
import { type ClientSnapshot, changesOf, fileKey, firstSnapshot } from "../../src/client/snapshot.js";

const TOKEN = "a".repeat(64);

// A token is taken only as a whole parameter: one of 63 characters or one under a longer name is
// not split off. Empty parts between the remaining parameters are dropped.
test.each([
  [`#token=${TOKEN}`, ""],
  [`#s=fab&token=${TOKEN}&&p=abc`, "#s=fab&p=abc"],
  [`#token=${TOKEN.slice(1)}`, undefined],
  [`#mytoken=${TOKEN}`, undefined],
])("of the fragment %s stays %s", (hash, rest) => {
  expect(splitToken(hash)?.rest).toBe(rest);
});

// These strings name several candidates at once, so the more specific has to win: Edg over Chrome
// and Safari, iPad over Mac OS X, Android over Linux.
test.each([
  ["(Windows NT 10.0) Chrome/1 Safari/1 Edg/1", "Edge on Windows"],
  ["(iPad; like Mac OS X) Safari/1", "Safari on iPad"],
  ["(Linux; Android 14) Chrome/1 Safari/1", "Chrome on Android"],
  ["curl", "Browser"],
])("%s pairs as %s", (userAgent, label) => {
  expect(browserLabel(userAgent)).toBe(label);
});

let seq = 0;
const threadId = "chat";
const event = (body: EventBody): HubMessage => ({ kind: "event", event: { ...body, seq: ++seq, at: 0 } as HubEvent });
const withMessage = (now: ClientSnapshot, message: HubMessage | HubHello) => ({
  ...now,
  ...changesOf(now, message, 1),
});
const after = (was: ClientSnapshot, ...messages: (HubMessage | HubHello)[]) => messages.reduce(withMessage, was);

test("streamed text gives way to what is recorded, and a progress line lasts as long as its own tool", () => {
  const streaming = after(
    firstSnapshot(),
    event({ type: "ThreadCreated", threadId, projectId: "p", title: "", harness: "a", mode: "direct" }),
    { kind: "delta", threadId, text: "One " },
    { kind: "delta", threadId: "other", text: "Two" },
  );
  const longer = after(streaming, { kind: "delta", threadId, text: "more" });
  expect(longer.drafts.chat).toBe("One more");
  // `toBe` compares identity: a delta must leave the very same state object in place, not an equal
  // copy.
  expect(longer.state).toBe(streaming.state);

  // The progress line names its tool without the prefix that the start event carries. The start
  // and end of tool 2 must leave it alone, and the end of tool 1 removes it.
  const building = after(
    longer,
    event({ type: "ToolStarted", threadId, toolId: "1", name: "vesk_panel_build", input: {}, doing: null }),
    { kind: "progress", threadId, tool: "panel_build", text: "Cutting" },
    event({ type: "ToolStarted", threadId, toolId: "2", name: "Read", input: {}, doing: null }),
    event({ type: "ToolEnded", threadId, toolId: "2", ok: true }),
  );
  expect([building.drafts, building.progress.chat?.text]).toEqual([{ other: "Two" }, "Cutting"]);
  expect(after(building, event({ type: "ToolEnded", threadId, toolId: "1", ok: true })).progress).toEqual({});
});

test("a hub that was updated is noticed at its next hello", () => {
  const hello = (build: string) => ({ kind: "hello", build, events: [] }) as unknown as HubHello;
  const updated = (...builds: string[]) => after(firstSnapshot(), ...builds.map(hello)).updated;
  // Going a, b, a ends as not updated, so the build is compared with the first one seen and not
  // with the one before.
  expect([updated("a"), updated("a", "a"), updated("a", "b"), updated("a", "b", "a")]).toEqual([
    false,
    false,
    true,
    false,
  ]);
});

test("a file's key changes with its version, with every hello and when a project moves, not with other files", () => {
  const hello = { kind: "hello", events: [] } as unknown as HubHello;
  // Each call starts from a fresh snapshot, so two keys differ only through the messages given
  // here.
  const key = (...messages: (HubMessage | HubHello)[]) => fileKey(after(firstSnapshot(), ...messages), "p", ["a"]);
  expect(key({ kind: "file", projectId: "q", path: "a", version: "1" })).toBe(key());
  const versions = ["1", ""].map((version) => key({ kind: "file", projectId: "p", path: "a", version }));
  expect(new Set([key(), ...versions]).size).toBe(3);
  expect(key(hello)).not.toBe(key());
  // The page may have asked while a restarted hub had yet to put the file back.
  const told: HubMessage = { kind: "file", projectId: "p", path: "a", version: "1" };
  // Both sides have had the same hello. The difference comes from the version being told once more
  // after it, even though that version is the one known before.
  expect(key(told, hello, told)).not.toBe(key(told, hello));
  expect(key(event({ type: "ProjectMoved", projectId: "p", root: "/moved" }))).not.toBe(key());
});
