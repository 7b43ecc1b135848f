/*
 * Counts a hub's use by the day and checks what leaves the computer, when, and after which answer
 * from the user. A count goes into today's tally; when the day is over the tally joins a queue,
 * which is sent until the service accepts it or the report grows too old. Tally and queue are kept
 * in usage.json, the user's choice in system.json beside it. The tests drive this with a faked
 * clock and a fetch that records each request, so a day passes at once and nothing is really sent.
 */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { readChoices, setUsageConsent, writeChoices } from "@gavrovesk/hub/setup/choices";
import { Usage, type UsageOptions, usageService } from "@gavrovesk/hub/usage";
import { afterEach, expect, test, vi } from "vitest";
import { scratch } from "../../../testing/kicad.js";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/**
 * Twelve hours before midnight in UTC, so advancing by 12 hours ends the day.
 */
const NOON = Date.parse("2026-03-10T12:00:00Z");
const SERVICE = { endpoint: "https://usage.example/v0/event", key: "A-1" };

// Gives the real clock back even when a test has failed halfway.
afterEach(() => void vi.useRealTimers());

/** A hub's statistics at noon of 10 March 2026, and what was sent; `answers` are the service's next statuses. */
function begin(options: Partial<UsageOptions> = {}, answers: number[] = []) {
  // Only the date and intervals are faked. Promises and file access run as usual, and the async
  // advance lets them go on between ticks.
  vi.useFakeTimers({ now: NOON, toFake: ["Date", "setInterval", "clearInterval"] });
  const sent: { url: unknown; headers: Record<string, string>; body: Record<string, Record<string, unknown>> }[] = [];
  const usage = new Usage({
    dir: null,
    version: "1.2.3",
    kicad: () => 9,
    // Names of tools and methods are counted only if listed here, so free text can't slip into a
    // report.
    known: () => ({ tools: new Set(["read"]), methods: new Set(["project.add"]), agents: new Set(["one"]) }),
    env: {},
    service: SERVICE,
    fetch: async (url, init) => {
      sent.push({ url, headers: init!.headers as Record<string, string>, body: JSON.parse(init!.body as string) });
      // Once the given statuses are used up, the service accepts everything.
      return new Response("{}", { status: answers.shift() ?? 200 });
    },
    ...options,
  });
  return { usage, sent };
}

test("a day's counts go out once, when the day is over", async () => {
  const { usage, sent } = begin({}, [500, 200]);
  // The last two must vanish: "rm -rf" is no known tool, and the other name is not one that is
  // counted.
  for (const name of ["turns", "turns", "tool.read", "failed.project.add", "tool.rm -rf", "my-secret-board"])
    usage.count(name);
  const counts = { turns: 2, "tool.read": 1, "failed.project.add": 1 };
  expect(usage.state()).toMatchObject({
    choice: null,
    blocked: false,
    today: { day: "2026-03-10", counts },
    last: null,
  });

  await vi.advanceTimersByTimeAsync(12 * HOUR);
  expect(sent).toHaveLength(1);
  // The first try was answered with 500, so the report is not done and stays in the queue.
  expect(usage.state().last).toBeNull();
  await vi.advanceTimersByTimeAsync(HOUR);
  await vi.advanceTimersByTimeAsync(DAY);
  // The second try got 200 and was the last: another midnight has passed since, but a day without
  // counts makes no report.
  expect(sent).toHaveLength(2);
  const { url, headers, body } = sent[1]!;
  expect(url).toBe(SERVICE.endpoint);
  expect(headers).toMatchObject({ "app-key": "A-1", "user-agent": "Gavro Vesk 1.2.3" });
  expect(body).toMatchObject({ eventName: "daily", systemProps: { isDebug: true, appVersion: "1.2.3" } });
  // An exact comparison, so that anything more in a report fails the test.
  expect(body.props).toEqual({ day: "2026-03-10", arch: process.arch, kicad: 9, ...counts });
  expect(usage.state()).toMatchObject({ today: { counts: {} }, last: { report: { day: "2026-03-10" } } });
  usage.close();
});

test("counts outlive the hub, and a week without an answer drops a report", () => {
  const dir = scratch("home");
  const file = join(dir, "usage.json");
  const saved = () => JSON.parse(readFileSync(file, "utf8"));
  const report = (day: string) => ({ day, counts: { turns: 1 } });
  // Seen from 10 March, the first report is eight days old and is dropped, while the one of 3
  // March is just seven and stays. The null stands for a damaged entry.
  const queue = [report("2026-03-02"), null, report("2026-03-03")];
  writeFileSync(file, JSON.stringify({ day: "2026-03-09", counts: { turns: 3, checks: -1, "sim.rf": "2" }, queue }));
  const { usage } = begin({ dir, fetch: () => new Promise(() => {}) });
  // The saved day is over, so its counts have joined the queue, without the negative number and
  // the one written as text. fetch never answers, so nothing leaves the queue.
  expect(saved().queue.map(({ day, counts }: { day: string; counts: object }) => [day, counts])).toEqual([
    ["2026-03-03", { turns: 1 }],
    ["2026-03-09", { turns: 3 }],
  ]);
  usage.count("turns");
  // The first count is held in memory for now, which spares a write for each.
  expect(saved().counts).toEqual({});
  // Setting the time fires no interval, so it is the next count that notices the minute gone by
  // and saves both.
  vi.setSystemTime(NOON + 60_000);
  usage.count("turns");
  expect(saved().counts).toEqual({ turns: 2 });
  usage.count("checks");
  // The count just before is too recent to have been saved; closing writes it.
  usage.close();
  expect(saved().counts).toEqual({ turns: 2, checks: 1 });
});

test("a no drops everything, and nothing is counted until a yes", async () => {
  // The same must hold with the choice in a file and with it in memory alone.
  for (const dir of [null, scratch("home")]) {
    const { usage, sent } = begin({ dir }, [500]);
    usage.count("turns");
    await vi.advanceTimersByTimeAsync(12 * HOUR);
    usage.count("turns");
    // By now one refused report waits in the queue and the new day has a count. The no drops both,
    // so the later yes starts from nothing and the number sent stays at 1.
    expect(usage.set(false)).toEqual({ choice: "none", blocked: false, today: null, last: null });
    usage.count("turns");
    expect(usage.set(true)).toMatchObject({ choice: "share", today: { counts: {} }, last: null });
    await vi.advanceTimersByTimeAsync(DAY);
    expect(sent).toHaveLength(1);
    usage.close();
  }
});

test("a no given while a report is on its way leaves no trace of it", async () => {
  const dir = scratch("home");
  // Holds the request's resolve, so that the test can let the answer come after the no.
  let answer = (_: Response) => {};
  const { usage } = begin({ dir, fetch: () => new Promise((resolve) => (answer = resolve)) });
  usage.count("turns");
  await vi.advanceTimersByTimeAsync(12 * HOUR);
  usage.set(false);
  answer(new Response(""));
  // Moves no time, but lets the promises that wait for the answer run. Without it the check could
  // pass before the answer was dealt with.
  await vi.advanceTimersByTimeAsync(0);
  usage.close();
  expect(JSON.parse(readFileSync(join(dir, "usage.json"), "utf8"))).toMatchObject({
    counts: {},
    queue: [],
    last: null,
  });
});

test("the environment forbids it, and so does a build without a service or an answer that can't be read", () => {
  // Any one of these is enough, and capitals in the value make no difference.
  for (const options of [{ env: { DO_NOT_TRACK: "TRUE" } }, { env: { GAVROVESK_NO_USAGE: "1" } }, { service: null }]) {
    const { usage } = begin(options);
    usage.count("turns");
    expect(usage.state()).toEqual({ choice: null, blocked: true, today: null, last: null });
    usage.close();
  }
  const dir = scratch("home");
  const { usage } = begin({ dir });
  // Without any choice on file, counts are shared.
  expect(usage.sharing()).toBe(true);
  // One file is cut short, the other lacks the time and notice that a full answer has. Both count
  // as a no, and the file is read anew after each change.
  for (const damaged of ['{"usage": {"share": fal', '{"usage": {"share": false}}']) {
    writeFileSync(join(dir, "system.json"), damaged);
    expect(usage.sharing()).toBe(false);
    // also once another choice has replaced the file
    writeChoices(dir, { ...readChoices(dir), ngspice: "/lib/ng.so" });
    expect([usage.sharing(), readChoices(dir).ngspice]).toEqual([false, "/lib/ng.so"]);
  }
  // Only a new, explicit yes lifts the no that was taken from the damaged file.
  usage.set(true);
  expect(usage.sharing()).toBe(true);
  usage.close();
});

test("counting goes on where nothing can be written, and a no ends it", () => {
  const dir = scratch("home");
  // A folder in the file's place makes both reading and writing fail.
  mkdirSync(join(dir, "usage.json"));
  const { usage } = begin({ dir });
  usage.count("turns");
  expect(usage.state().today!.counts).toEqual({ turns: 1 });
  // This blocks the temporary file through which choices are written. The no can't be saved and
  // set throws, yet it holds in memory for as long as this hub runs.
  mkdirSync(join(dir, `system.json.${process.pid}.tmp`));
  expect(() => usage.set(false)).toThrow();
  expect(usage.state()).toEqual({ choice: "none", blocked: false, today: null, last: null });
  usage.close();
});

test("one choice is changed and the others stay", () => {
  const home = scratch("home");
  const file = join(home, "system.json");
  writeFileSync(file, '{"kicadCli": "", "ngspice": "/lib/ng.so", "usage": {"share": true}, "other": 1}');
  chmodSync(file, 0o644);
  // The incomplete consent and the unknown field are left out when reading, and so they are gone
  // from the file after the next write.
  expect(readChoices(home)).toEqual({ ngspice: "/lib/ng.so" });
  const usage = setUsageConsent(home, false, 1);
  expect(usage).toEqual({ share: false, at: expect.stringMatching(/^\d{4}-.*Z$/), notice: 1 });
  expect(readFileSync(file, "utf8")).toBe(`${JSON.stringify({ ngspice: "/lib/ng.so", usage }, null, 2)}\n`);
});

test("reports go only where the defaults say, encrypted or to this computer", () => {
  const env = { GAVROVESK_DEFAULTS: scratch("defaults") };
  expect(usageService(env)).toBeNull();
  // The third address only begins like this computer's own, so the whole host name has to be
  // compared, not its start.
  for (const [endpoint, taken] of [
    ["https://usage.example/", true],
    ["http://127.0.0.1:8000/", true],
    ["http://127.0.0.1.example/", false],
    ["http://usage.example/", false],
  ] as const) {
    writeFileSync(join(env.GAVROVESK_DEFAULTS, "usage.json"), JSON.stringify({ endpoint, key: "" }));
    expect(usageService(env)).toEqual(taken ? { endpoint, key: null } : null);
  }
});
