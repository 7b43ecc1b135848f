// The thermal service on KiCad's USB hub, with its cases and its bench's power given by hand.

import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore/types";
import { rampAt } from "@gavrovesk/hub/heatmap";
import { describeThermal } from "@gavrovesk/hub/mcp/thermal-tools/describe";
import type { ThermalCase, ThermalServiceHost } from "@gavrovesk/hub/thermal/host";
import { ThermalService } from "@gavrovesk/hub/thermal/service";
import { spokedLayers } from "@gavrovesk/hub/thermal/spokes";
import { BoardFile } from "@gavrovesk/kicad/board";
import { childrenOf, textOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import type { EventBody } from "@gavrovesk/protocol/events";
import { distance } from "@gavrovesk/protocol/point";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { expect, it } from "vitest";
import { copyOf, DEMOS, scratch } from "../../../../testing/kicad.js";

/**
 * A run asked for with this context is recorded in a ThermalRan event under its threadId; one with
 * PERSON_CONTEXT commits none. The tests count events on that difference.
 */
const CHAT = { ...PERSON_CONTEXT, threadId: "chat", turnId: "turn" };
/** Heats the board to less than 85 °C, and its junction to more. */
const HEATED = { ref: "U1", watts: 0.9, thetaJB: 20 };

/**
 * Builds a service over a fresh copy of the board. The cases are numbered in order, TH-1 first,
 * and whatever a case gives replaces the usual fields whole, so `power: []` means no power at all.
 * The returned objects are the very ones the host reads, so a test can change doc, models, sources
 * or the host's methods between two calls.
 */
function stage(...cases: Partial<ThermalCase>[]) {
  const root = copyOf("stickhub");
  const usual = { name: "Busy", rev: 1, ambient: 25, air: "still" as const, power: [HEATED], bench: null };
  const doc = {
    thermal: cases.map((own, i) => ({ id: `TH-${i + 1}`, ...usual, ...own })),
    benches: [{ id: "SB-1", rev: 3 }],
  };
  const events: EventBody[] = [];
  const told: string[] = [];
  const hooks = { onDetail() {} };
  const models = { files: ["spice/u2.lib"], sha: "models" };
  const sources = { schematic: "sheets.settings", reads: "deck" };
  let time = 0;
  const host: ThermalServiceHost = {
    dataDir: scratch("home"),
    // Time is a counter and not a clock, so the second run of a test is known to be at 2.
    now: () => ++time,
    design: async () => ({ root, design: { pro: "StickHub.kicad_pro", sch: null, pcb: "StickHub.kicad_pcb" } }),
    settled: async () => {},
    read: async () => ({ doc, invalid: null }),
    // What the inputs are now, to compare with what a result was made from. The tests change these
    // strings to make a result stale.
    sourcesNow: async () => ({
      schematic: sources.schematic,
      // Power that used no models has no models to go out of date, hence null.
      models: async (used) => (used ? models.sha : null),
      reads: async () => sources.reads,
    }),
    commit: (event) => events.push(event),
    runs: {
      // The steps and the end of each run go to one list with their project in front, so that the
      // order of runs across projects can be read from it.
      start: (project) => ({
        step: (id) => told.push(`${project} ${id}`),
        // Looked up at each call, so a test can put in another onDetail once the service exists.
        detail: () => hooks.onDetail(),
        meter() {},
        end: (ok) => told.push(`${project} ${ok ? "ok" : "failed"}`),
      }),
    },
  };
  // The saved runs of project p as they lie on disk, which shows whether replaced, forgotten and
  // stopped runs leave anything behind.
  const runs = () => readdirSync(join(host.dataDir, "thermal/p/runs"));
  return {
    thermal: new ThermalService(host),
    host,
    doc,
    events,
    told,
    hooks,
    models,
    sources,
    runs,
    pcb: join(root, "StickHub.kicad_pcb"),
  };
}

it("finds the part that is heated, cooler with a fan and hotter without the zones' copper", async () => {
  const { thermal, host, doc, pcb, runs } = stage({}, { air: "fan" });
  const still = await thermal.run("p", "TH-1", PERSON_CONTEXT);
  const board = new BoardFile(pcb, readFileSync(pcb, "utf8"));
  const { at, pads } = board.footprint("U1")!;
  // The hottest point must lie on the heated part: no farther from its origin than its farthest
  // pad's centre, plus 1 mm for the pad's own size.
  expect(distance([still.max.x, still.max.y], at)).toBeLessThan(
    Math.max(...pads.map((pad) => distance(pad.at, at))) + 1,
  );
  expect(still.stats.balance).toBeLessThanOrEqual(1e-5);
  expect(describeThermal(still, "Busy", false)).toMatch(
    /^# TH-1 Busy: hottest U1’s junction at [\d.]+ °C; on the board [\d.]+ °C on [FB]\.Cu at .* · 25 °C ambient, still air\n.*U1 \| 0.9 \|.*20 K\/W.*typed.*F\.Cu 35 µm · /s,
  );
  // A junction cannot be cooler than the board under the part that heats it, so a tj 1 below the
  // part's mean has to bring the warning.
  const tooLow = { ...still, parts: still.parts.map((part) => ({ ...part, tj: part.mean - 1 })) };
  expect(describeThermal(tooLow, "Busy", false)).toContain(
    "Warning: U1’s θJB does not hold on this copper: it gives a Tj of ",
  );
  // Here tj is no lower than the mean but below the hottest point under the part. The table then
  // gives that point as a lower bound, "> 99.0 °C", and not the tj itself.
  const between = { ...still, parts: still.parts.map((part) => ({ ...part, tj: part.mean, max: 99 })) };
  expect(describeThermal(between, "Busy", false)).toMatch(/\| > 99\.0 °C \|/);
  expect(describeThermal(still, "Busy", false)).not.toContain("spokes");
  const spoked = { ...still, parts: still.parts.map((part) => ({ ...part, onSpokes: ["B.Cu"] })) };
  expect(describeThermal(spoked, "Busy", false)).toContain(
    "Thermal spokes join the exposed pad of U1 (B.Cu) to the pour",
  );
  // Both cases share the board and the power and differ only in their air, so the fan alone must
  // bring at least 5 degrees.
  expect((await thermal.run("p", "TH-2", PERSON_CONTEXT)).max.t).toBeLessThan(still.max.t - 5);
  // KiCad 10 saves the same items in another order, and a part's value is no copper.
  const track = textOf(board.text, childrenOf(board.root, "segment")[0]!);
  // The first track is cut out and put back before the root's closing parenthesis. That
  // replacement is a function because a dollar sign in a plain string would be read as a pattern.
  writeFileSync(
    pcb,
    board.text
      .replace(track, "")
      .replace(/\)\s*$/, () => `${track})`)
      .replace(/"Value" "[^"]*"/, '"Value" "another"'),
  );
  // The log's time tells which is the latest: the computer's clock may have been set back.
  expect(await thermal.latest("p")).toMatchObject({ caseId: "TH-2", stale: false, result: { at: 2 } });

  // The edit starts from the text read at the beginning, so writing it also undoes the reordering
  // above. What differs from the first run is the fills alone.
  const edit = new TextEdit(board.text);
  for (const zone of childrenOf(board.root, "zone"))
    for (const fill of ["filled_polygon", "fill"].flatMap((name) => childrenOf(zone, name))) edit.remove(fill);
  writeFileSync(pcb, edit.apply());
  // A changed board does not take the old result away: it comes back whole, marked as stale.
  expect(await thermal.result("p", "TH-1")).toEqual({ result: still, stale: true });
  const bare = await thermal.run("p", "TH-1", PERSON_CONTEXT);
  expect(bare.max.t).toBeGreaterThan(still.max.t + 5);
  // The same case now says in its notes that zones are not filled, since the missing copper makes
  // it hotter than the real board would be.
  expect([still, bare].map(({ left }) => left.some((note) => /zones not filled/.test(note)))).toEqual([false, true]);
  await thermal.forget("p", "TH-2");
  // Two runs of TH-1 and one of TH-2 were made. The second of TH-1 took the place of the first,
  // and TH-2's went with forget, so one is left.
  expect(runs()).toEqual([bare.id]);
  expect([...(await thermal.results("p")).keys()]).toEqual(["TH-1"]);

  // A document that is reported as invalid must not hide a result that is already there.
  host.read = async () => ({ doc, invalid: { error: "cut short" } });
  expect(await thermal.latest("p")).toMatchObject({ name: "Busy" });
});

it("tells that a heated part is not fitted, and that the board is another once it is", async () => {
  const { thermal, pcb } = stage({});
  const { text, root } = new BoardFile(pcb, readFileSync(pcb, "utf8"));
  const edit = new TextEdit(text);
  const part = childrenOf(root, "footprint").find((each) => textOf(text, each).includes('"Reference" "U1"'))!;
  // Only the attributes change; copper, pads and position stay as they were. The staleness below
  // therefore comes from the dnp flag alone.
  edit.replace(childrenOf(part, "attr")[0]!, "(attr smd dnp)");
  writeFileSync(pcb, edit.apply());
  expect(describeThermal(await thermal.run("p", "TH-1", PERSON_CONTEXT), "Busy", false)).toContain(
    "Warning: U1 is not fitted (“do not populate”), but its heat counts here.",
  );
  // The result was made with the part unfitted, so it is current until the original text, where
  // the part is fitted, is written back.
  expect(await thermal.result("p", "TH-1")).toMatchObject({ stale: false });
  writeFileSync(pcb, text);
  expect(await thermal.result("p", "TH-1")).toMatchObject({ stale: true });
});

it("tells the exposed pads that KiCad has joined to their pour by spokes", () => {
  const file = join(DEMOS, "tiny_tapeout/tinytapeout-demo.kicad_pcb");
  const text = readFileSync(file, "utf8");
  // Takes the text as a parameter, so that three variants of one board can be tried without
  // writing to the demo.
  const toldOn = (text: string) => {
    const board = new BoardFile(file, text);
    return spokedLayers(board, board.footprint("U6")!, "57");
  };
  // The lookahead puts the setting before the net without consuming it. Asking for a pinfunction
  // after the net keeps the change to pads, as tracks and zones have none.
  const solidPads = text.replace(/(?=\(net \d+ "GND"\)\s+\(pinfunction)/g, "(zone_connect 2) ");
  // Matches where the clearance follows at once, that is, where the zone names no way of
  // connecting yet and so uses spokes.
  const solidZones = text.replace(/\(connect_pads(?=\s+\(clearance)/g, "(connect_pads yes");
  // Solid joints set on either side, at the pad or at the zone, are enough to end the spokes.
  expect([text, solidPads, solidZones].map(toldOn)).toEqual([["F.Cu"], [], []]);
});

it("does not call a part cool that lies outside the outline", async () => {
  const { thermal, pcb } = stage({});
  const board = new BoardFile(pcb, readFileSync(pcb, "utf8"));
  const [x, y] = board.footprint("U1")!.at;
  // The pattern stops before the closing parenthesis, so a rotation after the position is kept.
  // Moved by 100 mm, U1 has no board to give its heat to, and the run must fail instead of showing
  // a cool part.
  writeFileSync(pcb, board.text.replace(`(at ${x} ${y}`, `(at ${x + 100} ${y}`));
  await expect(thermal.run("p", "TH-1", PERSON_CONTEXT)).rejects.toThrow("Outside the board’s outline: U1.");
});

it("keeps a heat map of each layer, whose hottest pixel lies where the result says", async () => {
  const { thermal } = stage({});
  // Asked before the first run, so there is nothing to mark yet.
  expect(await thermal.overlay("p", "TH-1", null)).toMatchObject({ marks: [] });
  const { id, grid, layers, range, max } = await thermal.run("p", "TH-1", PERSON_CONTEXT);
  // Within the loop max is the layer's own highest temperature and hides the result's max, which
  // is used again after it. The range belongs to the whole run, so one colour means the same
  // temperature on each layer.
  for (const { name, hot, max } of layers) {
    const image = await loadImage(Buffer.from((await thermal.raster("p", id, name))!));
    expect([image.width, image.height]).toEqual([grid.nx, grid.ny]);
    const canvas = createCanvas(grid.nx, grid.ny).getContext("2d");
    canvas.drawImage(image, 0, 0);
    // Turns board coordinates into a pixel, one for each grid cell. With x0 at 10 and cells of
    // 0.5, a hot spot at 12.3 gives 4.6 and so column 4.
    const { data } = canvas.getImageData(
      Math.floor((hot[0] - grid.x0) / grid.cell),
      Math.floor((hot[1] - grid.y0) / grid.cell),
      1,
      1,
    );
    const colour = [...rampAt((max - range.min) / (range.max - range.min)), 225];
    // A canvas keeps its colours multiplied by their alpha, which costs a step.
    for (const [i, value] of colour.entries()) expect(Math.abs(data[i]! - value)).toBeLessThanOrEqual(2);
  }
  // A layer name that climbs out of the folder and a run id that does not exist both answer null.
  // A bad project name is an error instead, as the next check shows.
  expect(await Promise.all([thermal.raster("p", id, "../F.Cu"), thermal.raster("p", id.slice(1), "F.Cu")])).toEqual([
    null,
    null,
  ]);
  await expect(thermal.raster("..", id, "F.Cu")).rejects.toThrow("Invalid project.");
  expect((await thermal.overlay("p", "TH-1", max.layer))!.marks).toMatchObject([
    { kind: "image", url: `/api/thermal/raster?project=p&run=${id}&layer=${max.layer}` },
    { kind: "label", text: `U1 ${max.t.toFixed(1)} °C` },
    { kind: "circle", at: [max.x, max.y] },
  ]);
});

// The cases are one with a bench and some power of its own, one with neither, and one that leaves
// everything to the bench.
it("takes from a bench the power that the case leaves open", async () => {
  const { thermal, host, doc, models, sources } = stage(
    { bench: "SB-1", power: [HEATED, { ref: "U2", watts: 0, thetaJB: 22.1 }] },
    { power: [] },
    { bench: "SB-1", power: [] },
  );
  await expect(thermal.run("p", "TH-2", CHAT)).rejects.toThrow("No power: give a part its watts.");
  // The host has no benchPower yet, so a case that names a bench must fail, even though U1 has
  // watts of its own.
  await expect(thermal.run("p", "TH-1", CHAT)).rejects.toThrow("Power from SB-1 is not available");
  const parts = ["U1", "U2", "U99"].map((ref) => ({ ref, watts: 0.1 }));
  const made = { benchRev: 3, schematicSha: "sheets", reads: "deck" };
  // The models are copied, because models.sha is changed later and this power must go on saying
  // what it was made with.
  host.benchPower = async () => ({ parts, left: [], ...made, models: { ...models } });
  const result = await thermal.run("p", "TH-1", CHAT);
  // U1 keeps the case's 0.9 W over the bench's 0.1 W. For U2, 0 W in the case counts as open, so
  // the bench's 0.1 W is taken while the case's thetaJB stays.
  expect(result.parts).toMatchObject([
    { ref: "U1", watts: 0.9, from: "case" },
    { ref: "U2", watts: 0.1, from: "bench", thetaJB: 22.1 },
  ]);
  expect(result.left.at(-1)).toBe("Not on the board: U99");
  expect((await thermal.result("p", "TH-1"))!.stale).toBe(false);
  // An Undo brings a case back under another revision.
  Object.assign(doc.thermal[0]!, { rev: 9 });
  expect((await thermal.result("p", "TH-1"))!.stale).toBe(false);
  // Another sheet's part has another value, and then one of the bench's.
  sources.schematic = "others.settings";
  // The schematic's part before the dot no longer matches "sheets", but reads still gives the
  // "deck" the power was made with, so the result holds.
  expect((await thermal.result("p", "TH-1"))!.stale).toBe(false);
  sources.reads = "other";
  // Now neither the schematic nor what the bench reads from it matches.
  expect((await thermal.result("p", "TH-1"))!.stale).toBe(true);
  sources.schematic = "sheets.settings";
  models.sha = "other";
  expect((await thermal.result("p", "TH-1"))!.stale).toBe(true);
  models.sha = "models";
  doc.benches = [];
  expect((await thermal.result("p", "TH-1"))!.stale).toBe(true);
  // Only U99 is left, which the board lacks. TH-3 has no power of its own to fall back on, so
  // nothing would be heated.
  host.benchPower = async () => ({ parts: parts.slice(2), left: [], benchRev: 3, schematicSha: "sheets" });
  await expect(thermal.run("p", "TH-3", CHAT)).rejects.toThrow("SB-1 heats nothing on the board (only U99)");
});

it("runs one solve at a time: the same case joins, another is refused, another project waits", async () => {
  const { thermal, events, told } = stage({}, {});
  // All five are called before any is awaited, so the first already holds project p when the
  // others come. allSettled keeps the refusals beside the results.
  const [first, joined, other, unknown, waiting] = await Promise.allSettled([
    thermal.run("p", "TH-1", CHAT),
    thermal.run("p", "TH-1", { ...CHAT, threadId: "late" }),
    thermal.run("p", "TH-2", CHAT),
    thermal.run("q", "TH-9", CHAT),
    thermal.run("r", "TH-1", PERSON_CONTEXT),
  ]);
  expect([first.status, waiting.status]).toEqual(["fulfilled", "fulfilled"]);
  expect(joined).toEqual(first);
  expect([other, unknown]).toMatchObject([
    { reason: { message: "TH-1 is solving for this project; stop it first." } },
    { reason: { message: "No thermal case TH-9. Cases: TH-1 Busy, TH-2 Busy." } },
  ]);
  // The joined, refused and unknown calls start no run. r begins only after p has ended, though it
  // is another project.
  expect(told).toEqual(["p solve", "p done", "p ok", "r solve", "r done", "r ok"]);
  // One event for one solve: the call that joined from thread "late" adds none, and r was run by a
  // person.
  expect(events).toMatchObject([{ type: "ThermalRan", threadId: "chat", run: { caseName: "Busy", error: null } }]);
});

it("leaves the earlier result as it was when stopped while waiting, reading or solving", async () => {
  const { thermal, host, hooks, events, runs, pcb } = stage({});
  const result = await thermal.run("p", "TH-1", PERSON_CONTEXT);
  // The anchors ask for the bare message, so an error that merely mentions stopping does not pass.
  const stopped = () => expect(thermal.run("p", "TH-1", CHAT)).rejects.toThrow(/^Stopped$/);

  const waiting = stopped();
  // Cancelled in the same tick as the call, before the run has got anywhere.
  thermal.cancelCase("p", "TH-1");
  await waiting;

  const { design } = host;
  // Cancels while the run is fetching its design. The real answer is still given, so the run has
  // to notice the stop by itself.
  host.design = (projectId) => {
    setImmediate(() => thermal.cancel("p"));
    return design(projectId);
  };
  await stopped();
  host.design = design;

  // A frame far round the board makes the solve as large as one can be.
  const wide =
    '(gr_rect (start 50 20) (end 250 170) (layer "Edge.Cuts")) (gr_rect (start 49 19) (end 251 171) (layer "Edge.Cuts"))';
  writeFileSync(pcb, readFileSync(pcb, "utf8").replace(/\)\s*$/, `${wide})`));
  // The first sign of progress comes from within the solve, so this stop arrives in the middle of
  // the work.
  hooks.onDetail = () => thermal.cancel("p");
  await stopped();

  // Each stop is told to the chat as a run without a result. The array's length is compared too,
  // so the person's first run must have added no event.
  expect(events).toMatchObject(Array(3).fill({ run: { result: null, error: "Stopped" } }));
  expect((await thermal.result("p", "TH-1"))!.result).toEqual(result);
  // The stopped runs leave no folder of their own.
  expect(runs()).toEqual([result.id]);
});
