// The machine's queue, the kept results, and the pruning of what they don't need.

import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { antennaVerdict } from "@gavrovesk/hub/em/card";
import { cutHash, feedCut } from "@gavrovesk/hub/em/feed/cut";
import { emLimitBytes, pruneRuns } from "@gavrovesk/hub/em/job";
import { copperHash, copperOf } from "@gavrovesk/hub/em/match/fitted";
import { networkOf } from "@gavrovesk/hub/em/match/network";
import { antennaModel } from "@gavrovesk/hub/em/models";
import { EmQueue, type QueuedCheck } from "@gavrovesk/hub/em/queue";
import { EmService, type EmServiceOptions } from "@gavrovesk/hub/em/service";
import { EmStore, fileOf } from "@gavrovesk/hub/em/store";
import { KeptThread } from "@gavrovesk/hub/threads/kept";
import type { AntennaResult, FeedResult, MatchResult, SetupResults, TuneResult } from "@gavrovesk/protocol/wire/em";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import { expect, onTestFinished, test, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { boardOf, filled, part, STACKUP, track } from "../../../kicad/test/copper.js";

const DAY = 24 * 3_600_000;
/**
 * Repeats a digit to 24 characters, so key(1) is "111…". Pruning below removes folders named like
 * this and leaves "notes" alone, so a shorter name here would no longer stand for a job folder.
 */
const key = (digit: number) => String(digit).repeat(24);

/**
 * Hands out a promise together with the functions that settle it, so a test decides when a piece
 * of work ends. The executor runs synchronously inside the Promise constructor, which is why
 * settle is assigned by the time it is spread into the answer.
 */
function later<T>() {
  let settle!: { resolve(value: T): void; reject(error: Error): void };
  const promise = new Promise<T>((resolve, reject) => {
    settle = { resolve, reject };
  });
  return { promise, ...settle };
}

/**
 * Fills in a feed check of /RF with no setup. What comes in `more` is spread last and so wins over
 * these values. The parameter `key` hides the helper of the same name here, and the tests pass
 * plain words for it.
 */
const check = (
  key: string,
  work: () => Promise<string>,
  more: Partial<QueuedCheck<string>> = {},
): QueuedCheck<string> => ({
  ...{ key, label: "/RF", kind: "feed" as const, findSetup: async () => null, work },
  ...more,
});

test("an equal check is joined, another of the project is refused, and other projects wait their turn", async () => {
  const queue = new EmQueue(
    () => {},
    () => {},
  );
  // Holds project A's check open until it is resolved near the end. Everything asked in between
  // therefore meets a queue that is busy.
  const first = later<string>();
  // Stands in wherever work must not be started. The last line of the test looks at its calls, so
  // a joined, refused, cancelled or put-off job that ran after all would show there.
  const never = vi.fn(async () => "never");
  const running = queue.check(
    "A",
    check("one", () => first.promise),
  );
  // Read without an await in between: the check counts as running, with its first stage, as soon
  // as check() has returned.
  expect(queue.running("A")?.stage).toBe("Reading the board");
  // The same project and key join the work under way, so this work isn't called and the answer is
  // "done" from the first. The setup that the second asker names still reaches the progress of the
  // running check.
  const joined = queue.check("A", check("one", never, { setupId: "RF-2" }));
  expect(queue.progress("A")).toMatchObject([{ setupId: "RF-2" }]);
  await expect(queue.check("A", check("two", never))).rejects.toThrow(
    "A check of /RF is running for this project; cancel it first.",
  );

  // The key is "one" again, but for project B, so it isn't joined to A's check and waits instead.
  // The catch is attached at once, since the cancel below rejects this promise before anything
  // awaits it.
  const waiting = queue.check("B", check("one", never)).catch((error) => error.message);
  // Its work reports what runs for A at the moment it starts. The expected "after null" shows that
  // A's check is cleared away before the next project's begins.
  const third = queue.check(
    "C",
    check("one", async () => `after ${queue.running("A")}`),
  );
  expect(queue.running("B")?.stage).toBe("Waiting for another check to finish");
  // Estimates give way to checks of other projects too: D has nothing running, yet its mesh isn't
  // started and the plan says why.
  const plan = queue.estimates("D", 1000);
  await plan.slot("mesh", never);
  // B is cancelled while it still waits, and before A's check is let go. In the other order B's
  // work could have had its turn.
  queue.cancel("B");
  first.resolve("done");
  expect(await Promise.all([running, joined, waiting, third])).toEqual(["done", "done", "Stopped", "after null"]);
  expect([plan.why, never.mock.calls]).toEqual(["a check is running", []]);
});

test("who left a check running gets its answer when it asks again, and only then", async () => {
  const queue = new EmQueue(
    () => {},
    () => {},
  );
  // Asks under one and the same key each time with a different answer, so the answer that comes
  // back tells whether the work was done anew or a kept result was handed out.
  const ask = (answer: string, claims?: boolean) =>
    queue.check(
      "A",
      check("one", async () => answer, { claims }),
    );
  const left = ask("first");
  queue.leave("A");
  await left;
  // The entries are awaited from left to right, and the order matters. An ask without a claim runs
  // anew and leaves the kept answer where it is. The first claim then gets "first" and uses it up,
  // so the second claim finds nothing and has its own work done.
  expect([await ask("the person's"), await ask("never", true), await ask("anew", true)]).toEqual([
    ...["the person's", "first", "anew"],
  ]);
  const last = ask("last");
  queue.leave("A");
  await last;
  // Started but not awaited, so the project is busy with another key when the claim comes. A kept
  // answer is handed over even then, where a new check of "one" would have been refused.
  const other = queue.check(
    "A",
    check("two", async () => "other"),
  );
  expect([await ask("never", true), await other]).toEqual(["last", "other"]);
});

test("a plan without an estimate has the reason, and its mesh makes way for a check", async () => {
  const queue = new EmQueue(
    () => {},
    () => {},
  );
  // Makes a new plan for every question, because the wait and the reason belong to the plan. The
  // reason is read after the slot has ended, when it is settled.
  const whyOf = async (waitMs: number, key: string, mesh: (signal: AbortSignal) => Promise<unknown>) => {
    const plan = queue.estimates("A", waitMs);
    await plan.slot(key, mesh);
    return plan.why;
  };
  const failed = later<void>();
  const never = vi.fn(async () => {});
  // The mesh hangs and the plan waits 1 ms, so the plan gives up first. The mesh itself goes on,
  // which the next question under the same key depends on.
  const first = whyOf(1, "crashes", () => failed.promise);
  expect(await first).toBe("the mesh is still being made, ask again in a minute");
  // Joins the mesh that is still being made instead of starting `never`. When that mesh fails, the
  // error's text becomes the reason, with a small first letter and without its full stop.
  const again = whyOf(1000, "crashes", never);
  failed.reject(new Error("The solver stopped."));
  expect(await again).toBe("the solver stopped");

  // This mesh ends on nothing but its abort signal. That `slow` is answered at all therefore shows
  // that the check aborted it, and `waits`, queued behind it under another key, ends without
  // having been started.
  const slow = whyOf(1000, "slow", (signal) => new Promise((resolve) => signal.addEventListener("abort", resolve)));
  const waits = whyOf(1000, "waits", never);
  expect(
    await queue.check(
      "A",
      check("one", async () => "checked"),
    ),
  ).toBe("checked");
  expect([await slow, await waits, never.mock.calls]).toEqual(["a check is running", "a check is running", []]);

  const prepared = later<void>();
  // Preparation stays open until it is resolved below. Meanwhile an estimate is turned away with a
  // reason, while a check is accepted and waits.
  const preparing = queue.prepare(() => prepared.promise);
  expect(await whyOf(1000, "mesh", never)).toBe("the solver is being prepared, ask again in a few minutes");
  const behind = queue.check(
    "A",
    check("two", async () => "checked"),
  );
  const stage = "Waiting for the solver to be prepared, about 5 minutes, once";
  // The same sentence is read in two places, as what the project waits for and as the detail of
  // the first step in its progress. They have to agree.
  expect([queue.waiting("A"), queue.progress("A")[0]!.steps[0]]).toMatchObject([stage, { detail: stage }]);
  prepared.resolve();
  expect(await Promise.all([preparing, behind])).toEqual([undefined, "checked"]);
});

test("a plan waits once for all its meshes", async () => {
  vi.useFakeTimers();
  // Registered before anything can fail, so that a failed expectation doesn't leave later tests on
  // fake time.
  onTestFinished(() => void vi.useRealTimers());
  const queue = new EmQueue(
    () => {},
    () => {},
  );
  // The 100 ms are for the plan as a whole, not for each slot. The first mesh uses 60 of them,
  // which leaves the second 40: after 39 ms it is still waiting, and one more millisecond ends it.
  const plan = queue.estimates("A", 100);
  const late = plan.slot("late", () => new Promise((resolve) => setTimeout(resolve, 60)));
  await vi.advanceTimersByTimeAsync(60);
  await late;
  expect(plan.why).toBeNull();
  const hangs = vi.fn();
  // A mesh that doesn't settle by itself, so the slot can end through the plan's time alone.
  plan.slot("hangs", () => new Promise(() => {})).then(hangs);
  await vi.advanceTimersByTimeAsync(39);
  expect(hangs).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(hangs).toHaveBeenCalled();
});

test("a held check frees its project, and its progress ends as the hold does", async () => {
  const told: (RunProgress | null)[] = [];
  // Collects the progress that the queue reports, with null for its end, so the order of the last
  // two reports can be read.
  const queue = new EmQueue(
    (_project, _run, progress) => told.push(progress),
    () => {},
  );
  const hold = later<void>();
  // The work is finished at once and check() answers, though the hold is still open. The project
  // is free again by then, while its progress remains listed until the hold settles.
  await queue.check(
    "A",
    check("one", async () => "", { hold: hold.promise, analysis: "match" }),
  );
  expect([queue.running("A"), queue.progress("A")]).toMatchObject([null, [{ analysis: "match" }]]);
  hold.reject(new Error("No network."));
  // The queue hears of the rejection in a later turn, hence the polling. The report before the
  // final null must show the step as failed, or a hold that broke would look like one that ended
  // well.
  await expect.poll(() => told.at(-1)).toBeNull();
  expect(told.at(-2)!.steps[0]!.state).toBe("failed");
});

test("a damaged result counts as none, and the others hold their job folders", async () => {
  const home = scratch("em");
  const store = new EmStore(home);
  expect(fileOf("/RF_OUT")).toBe("RF_OUT-700c28.json");
  // Names two job folders in two ways: key(1) as the result's own id, and key(2) within the path
  // of its field file below runsDir. With the match's `solve`, key(3), these are the three that
  // referenced() has to find.
  const result = { id: key(1), at: 1, field: { file: join(store.runsDir, key(2), "field.f32") } } as FeedResult;
  await store.keep("P", "feed", "/RF", result);
  await store.keepForSetup("P", "RF-1", "match", { result: { solve: key(3) } } as NonNullable<SetupResults["match"]>);
  // JSON that breaks off in the middle of a string. It is left out of the list without an error,
  // so one bad file doesn't hide the rest. Using fileOf() for the name puts it where the store
  // looks.
  writeFileSync(join(home, "results", "P", fileOf("/CUT")), '{"id": "');
  expect(await store.all("P", "feed")).toEqual([result]);
  expect(await store.referenced()).toEqual(new Set([key(1), key(2), key(3)]));
  // What an older version kept was read in another way.
  writeFileSync(join(home, "results", "P", fileOf("/OLD")), '{"id": "1", "at": 0, "boardSha": "now"}');
  expect((await store.all("P", "feed")).at(-1)).toEqual({ id: "1", at: 0, boardSha: "" });
  // Project and setup names become parts of a path, so one that would lead out of its folder is
  // refused before any file is touched.
  await expect(store.all("..", "feed")).rejects.toThrow("Invalid project.");
  await expect(store.forgetSetup("P", "../RF-1")).rejects.toThrow("Invalid setup.");
});

test("job folders go when they are old, then the least recently used until the rest fit", async () => {
  const runs = scratch("runs");
  // Ages in days. key(1) is old but in `keep`, key(2) is old and unused, key(3) and key(4) are
  // recent, and "notes" is the oldest but has no job folder's name.
  for (const [name, days] of [
    [key(1), 50],
    [key(2), 40],
    [key(3), 3],
    [key(4), 2],
    ["notes", 90],
  ] as const) {
    mkdirSync(join(runs, name));
    writeFileSync(join(runs, name, "field.f32"), "0123456789");
    // Has to come after the file is written, since creating a file in a folder sets the folder's
    // own time to now.
    utimesSync(join(runs, name), new Date(Date.now() - days * DAY), new Date(Date.now() - days * DAY));
  }
  const keep = new Set([key(1)]);
  // Without a size given, age alone decides here: the folder of 40 days goes and the one of 3 days
  // stays. Being in `keep` outweighs the 50 days of key(1).
  expect(await pruneRuns(runs, { keep })).toEqual([key(2)]);
  // Three job folders of 10 bytes make 30, so one has to go for 20, and key(3) is the oldest that
  // isn't kept. The kept folder counts towards the total, as otherwise 20 would already fit.
  // "notes" doesn't count, as otherwise key(4) would have to go as well.
  expect(await pruneRuns(runs, { keep, maxBytes: 20 })).toEqual([key(3)]);
  expect(readdirSync(runs).sort()).toEqual([key(1), key(4), "notes"]);
});

test("a solve may take 40% of the machine's memory, within 2 to 8 GB", () => {
  // A setting that is no number is passed over, and the rule by share applies.
  vi.stubEnv("GAVROVESK_EM_MAX_GB", "much");
  // Of 4 GB, 40% are 1.6, raised to 2. Of 10 GB they are 4, taken as they are. Of 64 GB they are
  // 25.6, cut to 8.
  expect([4, 10, 64].map((gb) => emLimitBytes(gb * 2 ** 30) / 2 ** 30)).toEqual([2, 4, 8]);
  vi.unstubAllEnvs();
});

/** An antenna in tracks behind 3.3 nH. */
const COIL = part("L1", "10 10", ["SRC", "0 0"], ["ANT", "2 0"]).replace('"L1")', '"L1") (property "Value" "3n3")');
/**
 * The ground ends at x = 20 while the track runs on to x = 30, so its last 10 mm are free of the
 * plane. The track has to stay last in the list, because a later test swaps it with slice(0, -1).
 */
const BARE = [
  STACKUP,
  '(gr_rect (start 0 0) (end 40 20) (layer "Edge.Cuts"))',
  filled("GND", "In1.Cu", "plane", 0, 0, 20, 20),
  track("ANT", "12 10", "30 10"),
];
/** 50 − j50 Ω, of which 3.3 nH take the reactance away at 2.41 GHz. */
const POINTS = { f: [2.4e9, 2.5e9], s11: Array.from({ length: 2 }, () => [0.2, -0.4]) };
const ISM = { name: "ISM", start: 2.4e9, stop: 2.5e9 };
const SWEEP = { start: 2e9, stop: 3e9 };

test("what is solved stays the same whatever changes far off, and however KiCad fills that anew", () => {
  // The near edge of the top pour: 121 points from x = 0 to x = 60, waving 1 mm to either side of
  // y = 14. It passes both the antenna and the feed, so moving it touches what both solve.
  const wave = Array.from({ length: 121 }, (_, i) => [i / 2, 14 + Math.sin(i / 4)] as const);
  // `far` is the list of points on the pour's side away from the tracks, and `near` shifts the
  // waving edge in y. Answers the antenna's hash and the feed's, both read from the same board.
  const solvedWith = (far: string, near = 0) => {
    // Six decimals of a millimetre are KiCad's own step of one nanometre, so a shift of 1e-6 moves
    // the points by the smallest amount that can be written.
    const edge = wave.map(([x, y]) => `(xy ${x} ${(y + near).toFixed(6)})`);
    const pour = `(filled_polygon (layer "F.Cu") (pts ${far} ${edge.join(" ")} (xy 60 13) (xy 119 13)))`;
    const board = boardOf(
      ...[
        STACKUP,
        '(gr_rect (start 0 0) (end 120 40) (layer "Edge.Cuts"))',
        filled("GND", "In1.Cu", "a", 0, 0, 20, 40),
      ],
      ...[track("ANT", "12 10", "30 10"), COIL, filled("GND", "In1.Cu", "b", 40, 0, 60, 40)],
      ...[part("U1", "44 12", ["RF", "0 0"]), part("J1", "54 12", ["RF", "0 0"]), track("RF", "44 12", "54 12")],
      `(zone (net "GND") (layer "F.Cu") (name "top") (polygon (pts (xy 0 13) (xy 119 13) (xy 119 39) (xy 0 39))) ${pour})`,
    );
    const antenna = antennaModel(board, { kind: "antenna", net: "ANT", sweep: SWEEP, band: ISM });
    return [copperHash(antenna), cutHash(feedCut(board, { net: "RF", sweep: SWEEP }))];
  };
  const solved = solvedWith("(xy 119 39) (xy 0 39)");
  // Two more points on the far side together with a shift of 1 nm near the tracks give the same
  // hashes, so a refill doesn't cost a new solve.
  expect(solvedWith("(xy 119 39) (xy 100 38.8) (xy 98 39) (xy 0 39)", 1e-6)).toEqual(solved);
  // A shift of 0.1 mm on the near edge must change both hashes. Without this, hashes that ignored
  // the pour altogether would pass as well.
  const [antenna, feed] = solvedWith("(xy 119 39) (xy 0 39)", 0.1);
  expect([antenna === solved[0], feed === solved[1]]).toEqual([false, false]);
});

test("without a match too, an antenna counts with its parts where it was solved at their pad", async () => {
  const root = scratch("fitted");
  const pad = part("TP1", "16 10", ["ANT", "0 0"]);
  const shunts = ["C8", "C9"].map((ref) => part(ref, "16 12", ["ANT", "0 0"], ["GND", "2 0"]));
  const store = new EmStore(join(root, "em"));
  const design = async () => ({ root, design: { pcb: "amp.kicad_pcb" } });
  // SRC is answered as a line, and the verdicts below tell the matched S11 for 50 Ω at SRC. The
  // cast lets the service be made with the few options that these calls need.
  const em = new EmService({ dataDir: root, design, lines: async () => ["SRC"] } as unknown as EmServiceOptions);
  onTestFinished(() => em.close());
  const told = [];
  // Each case gives the pad asked for, the resistance that was solved and the parts on the board.
  // Without a pad the model picks one itself, and the first case expects it to be L1.2.
  for (const [feed, r, ...parts] of [
    [undefined, 50, COIL],
    ["L1.2", 50, COIL],
    ["TP1.1", 50, COIL],
    ["L1.2", 50, COIL, ...shunts],
    ["L1.2", 50, COIL.replace("3n3", "3n3 5%")],
    ["TP1.1", 50],
    // what can be no antenna, with and without its match
    ["L1.2", -2, COIL],
    ["TP1.1", -2, COIL],
  ] as const) {
    const board = boardOf(...BARE, pad, ...parts);
    writeFileSync(join(root, "amp.kicad_pcb"), board.text);
    const request = { kind: "antenna", net: "ANT", sweep: SWEEP, band: ISM, ...(feed && { feed }) } as const;
    const model = antennaModel(board, request);
    const solved = { request, copper: copperHash(model) };
    const read = { band: { ...ISM, s11: -7 }, sweep: SWEEP, ohms: 50, points: POINTS, curve: null, zin: { r } };
    // The sha "earlier" belongs to no board here, so that the result counts as current below rests
    // on the copper hash in `solved`. The status starts as "warning", and any other one in the
    // answers was worked out when the result was read.
    const kept = {
      kind: "antenna",
      antenna: "ANT",
      boardSha: "earlier",
      status: "warning",
      findings: [],
      at: told.length,
    };
    await store.keep("P", "antenna", "ANT", { ...kept, ...read, feed: model.feed, solved } as unknown as AntennaResult);
    const result = (await em.antennaResult("P", "ANT"))!;
    told.push(`${result.feed} ${result.status}: ${antennaVerdict(result)}`);
    expect(await em.current("P", result)).toBe(true);
  }
  const matched = expect.stringMatching(/^L1\.2 ok: S11 −\d\d\.\d dB with L1 3n3, 50 Ω at SRC$/);
  // S11 of 0.2 − j0.4 has a size of 0.447, which is −7.0 dB, the antenna without its parts. The
  // replace in the list below turns this into "L1 3n3 5% not counted", as the part's value is told
  // the way the board writes it.
  const without = "note: S11 −7.0 dB alone, L1 3n3 not counted";
  expect(told).toEqual([
    ...[matched, matched, `TP1.1 ${without}`, `L1.2 ${without}`, `L1.2 ${without.replace(" not", " 5% not")}`],
    ...["TP1.1", "L1.2", "TP1.1"].map((feed) => `${feed} warning: S11 −7.0 dB`),
  ]);
});

test("an antenna counts with the parts that its board holds, whichever of them the last question named", async () => {
  const root = scratch("asked");
  // A shunt on the far side of L1, on the net RF_50 and not on ANT. Being found at all means that
  // the network was followed through L1.
  const shunt = part("C5", "10 12", ["RF_50", "0 0"], ["GND", "2 0"]).replace('"C5")', '"C5") (property "Value" "1p")');
  const board = boardOf(...BARE, COIL.replace("SRC", "RF_50"), shunt);
  writeFileSync(join(root, "amp.kicad_pcb"), board.text);
  const kept = { antenna: "ANT", band: ISM, boardSha: "earlier", findings: [], solutions: [], sweep: SWEEP };
  const store = new EmStore(join(root, "em"));
  // Holds the solved points under the id key(1), to which each match refers by `solve`. The result
  // kept for ANT itself has no points, so the S11 has to come from here.
  const solve = { ...kept, antenna: "ANT at L1.2", id: key(1), ohms: 50, points: POINTS, curve: null, at: 1 };
  await store.keep("P", "antenna", "ANT at L1.2", solve as unknown as AntennaResult);
  await store.keep("P", "antenna", "ANT", { ...kept, at: 1 } as unknown as AntennaResult);
  const design = async () => ({ root, design: { pcb: "amp.kicad_pcb" } });
  const em = new EmService({ dataDir: root, design, lines: async () => [] } as unknown as EmServiceOptions);
  onTestFinished(() => em.close());
  const verdicts = [];
  // The match is asked without parts, then with L1 alone, then with both. An empty list is left
  // out of the request altogether, since "no parts named" and "these parts" are different
  // questions.
  for (const [at, parts] of [[], ["L1"], ["C5", "L1"]].entries()) {
    const request = { kind: "match" as const, net: "ANT", sweep: SWEEP, band: ISM, ...(parts.length > 0 && { parts }) };
    const { network } = networkOf(board, request, { lines: [] });
    const solved = { request, copper: copperOf(board, request, network) };
    const q = { inductor: 20 + at, capacitor: 60, at: 2.45e9 };
    const match = { ...kept, kind: "match", solve: key(1), solved, network, q, at };
    await store.keep("P", "match", "ANT", match as unknown as MatchResult);
    verdicts.push((await em.antennaResult("P", "ANT"))!.matched);
  }
  // Also the match that named L1 alone is answered with C5 and L1, in the same order. No line was
  // given to this service, so the reference at RF_50 is taken from the net's name.
  expect(verdicts[0]).toMatchObject({ parts: ["C5 1p", "L1 3n3"], at: "RF_50", reference: { why: "by its name" } });
  expect(verdicts.slice(1)).toEqual([verdicts[0], verdicts[0]]);
});

test("an antenna counts with its match until that is gone from the board, also after judging it has failed", async () => {
  const root = scratch("judged");
  const board = boardOf(...BARE, COIL);
  const save = ({ text }: typeof board) => writeFileSync(join(root, "amp.kicad_pcb"), text);
  save(board);

  const band = ISM;
  const request = { kind: "match", net: "ANT", sweep: SWEEP, band } as const;
  const { network } = networkOf(board, request, { lines: [] });
  const solved = { request, copper: copperOf(board, request, network) };
  const store = new EmStore(join(root, "em"));
  const kept = { antenna: "ANT", band, boardSha: "earlier", at: 1, findings: [] };
  // Its finding asks for em_match on the ground that the antenna is unmatched. Further down, that
  // call has to disappear once the board carries the parts that the match puts first.
  const drawnAlone = { ...kept, findings: [{ severity: "info", text: "", call: "em_match", unmatched: true }] };
  await store.keep("P", "antenna", "ANT", drawnAlone as unknown as AntennaResult);
  const bareSolve = { ...kept, antenna: "ANT at L1.2", id: key(1), ohms: 50, points: POINTS, curve: null };
  await store.keep("P", "antenna", "ANT at L1.2", bareSolve as unknown as AntennaResult);
  const q = { inductor: 1000, capacitor: 1000, at: 2.45e9 };
  const match = { ...kept, kind: "match", sweep: request.sweep, solve: key(1), solved, network, q, solutions: [] };
  await store.keep("P", "match", "ANT", match as unknown as MatchResult);

  const design = async () => ({ root, design: { pcb: "amp.kicad_pcb", pro: "amp.kicad_pro", sch: "amp.kicad_sch" } });
  const em = new EmService({ dataDir: root, design, lines: async () => [] } as unknown as EmServiceOptions);
  onTestFinished(() => em.close());
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  // Fails the first call to the thread and lets the later ones through. The first reading then has
  // no match and the second has it, so a failure must not be remembered as the answer. The error
  // is logged, which the last line of the test counts.
  vi.spyOn(KeptThread.prototype, "call").mockRejectedValueOnce(new Error("The thread ended"));
  const matched = async () => (await em.antennaResult("P", "ANT"))?.matched?.s11;
  expect([await matched(), await matched()]).toEqual([undefined, expect.closeTo(-32.1, 1)]);
  // What it proposes is for this board, until a part of its network is another.
  const drawn = { kind: "antenna", net: "ANT", sweep: SWEEP, band } as const;
  const tuned = { request: drawn, copper: copperHash(antennaModel(board, drawn, 0)) };
  // Names L1 3n3 as a part that the tuning left out. It stays current through every change of the
  // sheet below and stops being so when the board's L1 becomes 1n.
  const tune = { ...kept, kind: "tune", solved: tuned, uncounted: ["L1 3n3"] };
  await store.keep("P", "tune", "ANT", tune as unknown as TuneResult);
  const areProposed = async () => {
    const proposals = [await em.matchResult("P", "ANT"), await em.tuneResult("P", "ANT")];
    return Promise.all(proposals.map((one) => em.current("P", one!)));
  };
  expect(await areProposed()).toEqual([true, true]);
  // A part may be replaced by one of another kind under its reference and value, which the board's copper doesn't tell.
  const drawL1 = (symbol: string, value = "3n3") => {
    const fields = `(property "Reference" "L1") (property "Value" "${value}")`;
    writeFileSync(join(root, "amp.kicad_sch"), `(kicad_sch (symbol (lib_id "Device:${symbol}") ${fields}))`);
  };
  // The sheet now calls L1 a capacitor while its value still agrees with the board. 3.3 nF in
  // series have about 0.02 Ω at 2.45 GHz, next to nothing against −j50 Ω, so S11 falls back to the
  // −7 dB of the bare antenna, and the proposed match no longer holds.
  drawL1("C");
  expect([await matched(), await areProposed()]).toEqual([expect.closeTo(-7, 1), [false, true]]);
  // The board has yet to follow this sheet.
  drawL1("C", "2p");
  // With 2p on the sheet and 3n3 on the board the two don't speak of the same part, so the board's
  // value counts as an inductor again. The proposal still doesn't hold, because the sheet's symbol
  // is another.
  expect([await matched(), await areProposed()]).toEqual([expect.closeTo(-32.1, 1), [false, true]]);
  drawL1("L");
  expect([await matched(), await areProposed()]).toEqual([expect.closeTo(-32.1, 1), [true, true]]);
  // 1 nH has about 15 Ω at 2.4 GHz and leaves some 35 of the 50 Ω of reactance standing, hence
  // −9.7 dB in place of −32.1.
  save(boardOf(...BARE, COIL.replace("3n3", "1n")));
  expect([await matched(), await areProposed()]).toEqual([expect.closeTo(-9.7, 1), [false, false]]);
  // Once the parts are those that the match puts first, it isn't to be asked again.
  const next = async () => (await em.antennaResult("P", "ANT"))?.findings.at(-1)?.call;
  // The solution in the form that the match keeps. The value 1e-9 is what the board writes as 1n,
  // and with the fit "link" it answers to the 0R on the board.
  const setting = { fit: "element", kind: "L", topology: "series", value: 1e-9 };
  for (const [at, text, best] of [
    [2, "0R", { ...setting, fit: "link" }],
    [3, "1n", setting],
  ] as const) {
    save(boardOf(...BARE, COIL.replace("3n3", text)));
    // Asked before and after the match is kept, so that the call's absence afterwards comes from
    // the new solution and not from the changed board.
    expect(await next()).toBe("em_match");
    await store.keep("P", "match", "ANT", {
      ...match,
      at,
      solutions: [{ settings: [best] }],
    } as unknown as MatchResult);
    expect(await next()).toBeUndefined();
  }
  // Puts the first match back, without solutions, so that what follows doesn't depend on the loop
  // above.
  await store.keep("P", "match", "ANT", match as unknown as MatchResult);
  // An analysis of other copper keeps its parts, and stays one of an older board. What the match
  // solved of this one then tells.
  const alone = { kind: "antenna", net: "ANT", feed: "L1.2", sweep: request.sweep, band } as const;
  const shorter = boardOf(...BARE.slice(0, -1), track("ANT", "12 10", "28 10"), COIL);
  // The board on disk has L1 as 1n. The hash of `board`, where L1 is 3n3, still holds for it,
  // since a part's value isn't in the copper. The track that ends at x = 28 instead of 30 is other
  // copper, so that analysis is one of an older board.
  for (const [at, of, holds] of [
    [2, board, true],
    [3, shorter, false],
  ] as const) {
    const analysis = {
      ...kept,
      at,
      ...{ feed: "L1.2", sweep: SWEEP, ohms: 50, points: POINTS, curve: null, zin: { r: 50 } },
      solved: { request: alone, copper: copperHash(antennaModel(of, alone)) },
    };
    await store.keep("P", "antenna", "ANT", analysis as unknown as AntennaResult);
    const result = (await em.antennaResult("P", "ANT"))!;
    expect([result.matched?.parts, await em.current("P", result)]).toEqual([["L1 1n"], holds]);
    const now = (await em.antennaLatest("P", "ANT"))!;
    // The kept analysis has no id, so undefined means that it was chosen itself. In the other case
    // key(1) shows that the solve behind the match took its place, as that is still of this board.
    expect([now.id, now.matched?.parts, await em.current("P", now)]).toEqual([
      holds ? undefined : key(1),
      ["L1 1n"],
      true,
    ]);
    const { s11 } = await em.plots("P", "ANT", null);
    expect(s11!.series[0]!.label).toBe("With L1 1n");
  }
  // Once neither is of the board, the newest tells.
  save(boardOf(...BARE, track("ANT", "12 10", "12 14"), COIL.replace("3n3", "1n")));
  const { s11 } = await em.plots("P", "ANT", null);
  expect([(await em.antennaLatest("P", "ANT"))?.at, s11!.series[0]!.label]).toEqual([3, "With L1 1n · stale"]);
  save(boardOf(...BARE));
  expect(await matched()).toBeUndefined();
  // A footprint's analysis counts until another footprint stands there.
  const solvedAs = (libId: string) => ({ ...kept, antenna: "AE1", findings: [], part: { ref: "AE1", libId } });
  await store.keep("P", "antenna", "AE1", solvedAs("L:P") as unknown as AntennaResult);
  const chip = part("AE1", "10 10", ["ANT", "0 0"]);
  const known = async () => (await em.antennaResult("P", "AE1")) !== null;
  // The same footprint, another one under the same reference, and none at all. Only the first may
  // bring the kept analysis back.
  const after = [boardOf(...BARE, chip), boardOf(...BARE, chip.replace("L:P", "L:PAD")), boardOf(...BARE)];
  const counts: boolean[] = [];
  for (const board of after) {
    save(board);
    counts.push(await known());
  }
  expect(counts).toEqual([true, false, false]);
  // Once for the thread that was made to fail, and for nothing else in this long test. An error
  // swallowed into the log along the way would raise the count.
  expect(log).toHaveBeenCalledOnce();
});
