/*
 * Runs the event store against SQLite files in a scratch folder and checks what readers of the log
 * lean on: numbers that rise by one from 1, times that do not go back, and rows that fold to the
 * state the appended events gave. Some tests keep the path to enter the same file a second way,
 * through another store or a bare database connection.
 */
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { EventStore } from "@gavrovesk/hub/store";
import type { EventBody } from "@gavrovesk/protocol/events";
import { fold, foldAll } from "@gavrovesk/protocol/fold";
import { emptyState } from "@gavrovesk/protocol/state";
import Database from "better-sqlite3";
import { expect, onTestFinished, test, vi } from "vitest";
import { randomEvents } from "../../../testing/events.js";
import { rounds, scratch } from "../../../testing/kicad.js";

const file = () => join(scratch("events"), "events.sqlite");
const ended = (turnId: string): EventBody<"TurnEnded"> => ({
  type: "TurnEnded",
  threadId: "c",
  turnId,
  status: "failed",
});

test("a log read back folds to the state that its events gave as they came", () => {
  const path = file();
  const store = new EventStore(path);
  let state = emptyState();
  for (const body of randomEvents(rounds(20_000), 2)) state = fold(state, store.append(body));
  store.close();
  const events = new EventStore(path).all();
  expect(isDeepStrictEqual(foldAll(events), state)).toBe(true);
  expect(events.every((event, i) => event.seq === i + 1)).toBe(true);
});

test("events are numbered on after a restart, and keep what was written: null is not absence", () => {
  const path = file();
  const before = Date.now();
  const first = new EventStore(path);
  const asked = first.append({ type: "ThreadModelSet", threadId: "c", model: null });
  expect(asked).toEqual({ type: "ThreadModelSet", threadId: "c", model: null, seq: 1, at: expect.any(Number) });
  expect(asked.at).toBeGreaterThanOrEqual(before);
  first.close();

  const store = new EventStore(path);
  expect(store.lastSeq).toBe(1);
  // The body brings its own seq and at, which must give way to 2 and 5. The undefined error must
  // go too, as toStrictEqual tells a key set to undefined from a missing one.
  const foreign = { ...ended("t"), seq: 99, at: 99, error: undefined } as unknown as EventBody;
  expect(store.append(foreign, 5)).toStrictEqual({ ...ended("t"), seq: 2, at: 5 });
  expect(store.all()).toStrictEqual([asked, { ...ended("t"), seq: 2, at: 5 }]);
  // As clients get them.
  const sent = (after: number, upTo: number) => JSON.parse(`[${store.json(after, upTo)}]`);
  // The range leaves out its first number and takes in its last, so (1, 2) gives event 2 alone.
  expect([sent(0, 2), sent(1, 2), sent(2, 4)]).toStrictEqual([store.all(), store.all().slice(1), []]);
});

test("the newest of one type, oldest first", () => {
  const store = new EventStore(file());
  for (let i = 0; i < 5; i++) {
    store.append(ended(`t${i}`));
    store.append({ type: "QueueHeld", threadId: "c" });
  }
  // The limit counts events of the asked type, not rows: the last 3 rows hold just one turn, t4.
  expect(store.latest("TurnEnded", 3).map((event) => event.turnId)).toEqual(["t2", "t3", "t4"]);
  expect(store.latest("QueueHeld", 10)).toHaveLength(5);
  expect(store.latest("SimRan", 10)).toEqual([]);
});

test("a failed append leaves no gap, and a broken row is not passed over", () => {
  const path = file();
  const store = new EventStore(path);
  const other = new Database(path);
  other.exec("CREATE TRIGGER full BEFORE INSERT ON events BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  expect(() => store.append(ended("t"))).toThrow("disk full");
  other.exec("DROP TRIGGER full");
  expect(store.append(ended("t")).seq).toBe(1);
  // Takes number 2 behind the store, which counts on from its own last append and so collides. The
  // cut-off JSON then makes reading throw.
  other.exec("INSERT INTO events VALUES (2, 0, 'QueueHeld', '{')");
  expect(() => store.append(ended("t"))).toThrow("UNIQUE");
  expect(() => store.all()).toThrow(SyntaxError);
});

test("times never go back where the clock is set back, and are the clock's again once it is right", () => {
  const clock = vi.spyOn(Date, "now");
  onTestFinished(() => clock.mockRestore());
  const store = new EventStore(file());
  const at = (now: number) => {
    clock.mockReturnValue(now);
    return store.append({ type: "ThreadModelSet", threadId: "c", model: null }).at;
  };
  const [hour, start] = [3_600_000, 1_800_000_000_000];
  // The clock drops by an hour twice. Equal times pass the sorted check, but the last reading,
  // ahead of the rest, must come back unshifted.
  const times = [0, -hour, -hour + 500, 1000, 1000 - hour, 1500, 10_000].map((since) => at(start + since));
  expect(times).toEqual([...times].sort((a, b) => a - b));
  expect(times.at(-1)).toBe(start + 10_000);
});
