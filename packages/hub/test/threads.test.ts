/*
 * Runs small jobs on other threads and checks what crosses to them and back: arguments, answers,
 * errors, progress and questions to the hub. Three ways of running are compared: offThread alone,
 * offThread with a SpareThread that is used again when its last job ended well, and a KeptThread
 * that works through a queue and holds its state. The jobs live in one module given as a data URL,
 * and its counter shows whether a thread was used again. Spare and kept threads are closed at the
 * end of their tests.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  askHub,
  fromPieces,
  KeptThread,
  named,
  offThread,
  piecesOf,
  SpareThread,
  STOPPED,
  tellHub,
} from "@gavrovesk/hub/threads";
import { expect, test } from "vitest";
import { scratch } from "../../../testing/kicad.js";

/**
 * A data URL has no folder from which to find packages, so the import gets the hub module's
 * resolved address. `calls` lives as long as the thread that loaded the module: a fresh thread
 * counts 1, a reused one goes on.
 */
const JOBS = `data:text/javascript,${encodeURIComponent(`
  import { handOver } from "${import.meta.resolve("@gavrovesk/hub/threads")}";
  let calls = 0;
  export const count = () => ++calls;
  export const spin = (begun) => { begun(); for (;;); };
  export const leave = (hub) => void hub.who();
  export const quit = () => process.exit(3);
  export const bug = () => null.field;
  export const ends = (text) => text.length + text.slice(-3);
  export const twice = (bytes) => { const out = bytes.map((v) => 2 * v); return handOver({ out }, [out.buffer]); };
  export const talk = async (hub, tell) => { tell(1); tell(2); return [await hub.who(), await hub.fail().catch((e) => e.message)]; };
  export const tidy = (signal, begun) => new Promise((end) => { signal.onabort = () => end("tidied"); begun(); });
`)}`;
const job = (name: string) => named<(...args: unknown[]) => unknown>(name);

test("arguments, answers and failures cross", async () => {
  const bytes = new Uint8Array([1, 2]);
  // Transferring moves the buffer instead of copying it, so the caller's array has length 0
  // afterwards. The job hands its own buffer back in the same way.
  const doubled = offThread(JOBS, job("twice"), [bytes], { transfer: [bytes.buffer] });
  expect([await doubled, bytes.length]).toEqual([{ out: new Uint8Array([2, 4]) }, 0]);
  // The job sees 9,000,000 + 3 characters and the last three are still "end", so a long text
  // crosses whole.
  expect(await offThread(JOBS, job("ends"), [`${"x".repeat(9_000_000)}end`])).toBe("9000003end");
  await expect(offThread(JOBS, job("bug"), [])).rejects.toBeInstanceOf(TypeError);
  await expect(offThread(JOBS, job("quit"), [])).rejects.toThrow("quit ended without an answer (exit 3).");

  const stop = new AbortController();
  // The job calls begun only once its abort handler is set, so the stop cannot come too early. An
  // answer given after the stop still counts.
  expect(await offThread(JOBS, job("tidy"), [stop.signal, tellHub(() => stop.abort())])).toBe("tidied");
});

test("a job tells its progress, and asks the hub in its own caller's context", async () => {
  const context = new AsyncLocalStorage<string>();
  const hub = askHub({ who: async () => context.getStore(), fail: () => Promise.reject(new Error("no")) });
  const kept = new KeptThread();
  const spare = new SpareThread(JOBS);
  // Both threads live through both rounds. The second must answer "second", not the context in
  // which the thread was started.
  for (const who of ["first", "second"]) {
    const told: number[] = [];
    const args = [hub, tellHub((step: number) => told.push(step))];
    expect(await context.run(who, () => kept.call(JOBS, job("talk"), args))).toEqual([who, "no"]);
    expect(await context.run(who, () => offThread(JOBS, job("talk"), args, { spare }))).toEqual([who, "no"]);
    expect(told).toEqual([1, 2, 1, 2]);
  }
  kept.close();
  spare.close();
});

test("a spare thread serves again, unless its job failed or left a question open", async () => {
  const spare = new SpareThread(JOBS);
  const call = (name: string, ...args: unknown[]) => offThread(JOBS, job(name), args, { spare }).catch(() => "failed");
  expect([await call("count"), await call("count")]).toEqual([1, 2]);
  // The failed job's thread is given up, so the next count begins at 1 again.
  expect([await call("bug"), await call("count")]).toEqual(["failed", 1]);
  // This job ends without waiting for its question, which is never answered. Had the thread been
  // kept, one of the counts below would be 2.
  await call("leave", askHub({ who: () => new Promise(() => {}) }));
  expect(await Promise.all([call("count"), call("count")])).toEqual([1, 1]);
  spare.close();
});

test("a kept thread keeps its state, and a stopped or late job fails alone", async () => {
  const kept = new KeptThread();
  const count = (signal?: AbortSignal) => kept.call(JOBS, job("count"), [], { signal });
  const outcomes = (...calls: Promise<unknown>[]) => Promise.all(calls.map((call) => call.catch((e) => e.message)));

  const leave = new AbortController();
  const queued = outcomes(count(), count(leave.signal), count());
  leave.abort();
  // The job that was stopped in the queue never ran: the third call gets 2, not 3.
  expect(await queued).toEqual([1, STOPPED, 2]);

  const stop = new AbortController();
  // A job that loops for ever can't listen to a signal, so stopping it costs the thread. The count
  // after it starts at 1.
  const stopped = kept.call(JOBS, job("spin"), [tellHub(() => stop.abort())], { signal: stop.signal });
  const late = kept.call(JOBS, job("spin"), [tellHub(() => {})], { limit: { ms: 1, late: "Too long." } });
  expect(await outcomes(stopped, late, count())).toEqual([STOPPED, "Too long.", 1]);

  const closed = outcomes(count(), count());
  kept.close("Closed.");
  expect(await closed).toEqual(["Closed.", "Closed."]);
});

test("a kept thread that is started ahead has loaded its modules before a job comes, and keeps its state", async () => {
  const file = join(scratch("ahead"), "loaded");
  const module = `import { writeFileSync } from "node:fs"; writeFileSync(${JSON.stringify(file)}, "");`;
  const kept = new KeptThread();
  kept.start(`data:text/javascript,${encodeURIComponent(module)}`);
  // The module writes its file when it loads, so the file appears before any job has been called.
  await expect.poll(() => existsSync(file)).toBe(true);
  expect(await kept.call(JOBS, job("count"), [])).toBe(1);
  // Starting a thread that already runs changes nothing, as the count going on to 2 shows.
  kept.start();
  expect(await kept.call(JOBS, job("count"), [])).toBe(2);
  kept.close();
});

test.each([0, 1, 200, 401])("a list of %i items is the same after crossing in pieces", async (length) => {
  const list = Array.from({ length }, (_, i) => ({ ref: `R${i}` }));
  const pieces = piecesOf(list);
  expect(await fromPieces((number) => pieces[number])).toEqual(list);
});
