// An agent checks a feed, and analyses, tunes and matches an antenna, through its tools and the real runner.

import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { inflateSync } from "node:zlib";
import { EM_LOCK } from "@gavrovesk/hub/em/install";
import { platformKey } from "@gavrovesk/hub/uv";
import { THERMAL_RAMP } from "@gavrovesk/protocol/thermal";
import type { EmProjectStatus } from "@gavrovesk/protocol/wire/em";
import { beforeAll, expect, test, vi } from "vitest";
import { pcbnew, scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { chatOf, rowsOf } from "../mcp/chat.js";
import { bearing, client, served } from "../server/clients.js";
import { ANTENNA, FEED, makeRadio } from "./radio.js";
import { useStandIn } from "./solver.js";

let design: string;
beforeAll(async () => {
  design = await makeRadio();
});

async function bench() {
  const { stage, local, token } = await served({ design, kicads: KICADS });
  const { hub, projectId } = stage;
  const { call } = await chatOf(stage, hub.createThread(projectId));
  const person = await client(local, token);
  const ask = (method: string, params: object = {}) => person.ask(method, { projectId, ...params });
  vi.stubEnv("GAVROVESK_EM_WAIT_MS", "800000");
  return {
    stage,
    call,
    ask,
    status: () => ask("em.status") as Promise<EmProjectStatus>,
    get: (url: string) => fetch(local + url, { headers: bearing(token) }),
    board: join(stage.root, "radio.kicad_pcb"),
  };
}

test("a feed is planned, solved while the agent comes back for it, and kept", async () => {
  const { stage, call, ask, status, get, board } = await bench();
  const [log, hold] = ["log", "hold"].map((name) => join(scratch("solver"), name)) as [string, string];
  useStandIn({ log, hold });
  const plan = await call("em_plan", FEED);
  expect(plan).toMatch(
    /^# \/RF: U1\.1 to J1\.1, 11 mm of 0\.35 mm track\n.*F\.Cu over In1\.Cu.*\nEstimate by formula: meshes of about/s,
  );

  writeFileSync(hold, "");
  vi.stubEnv("GAVROVESK_EM_WAIT_MS", "1");
  expect(await call("em_run", FEED)).toMatch(
    /^The check is running \(\d+ s so far[^)]*\) and goes on in Vesk\. Call em_run again/,
  );
  await expect.poll(async () => (await status()).running?.stage).toBe("Coarser mesh: frequency 1 of 6");
  expect(await call("em_result", { net: "RF" })).toMatch(
    /^✗ No EM result of \/RF yet: a check of it is running \(\d+ s so far[^)]*\)/,
  );
  expect(await call("em_result", { kind: "antenna", net: "/ANT" })).toMatch(
    / makes one\. A check of \/RF is running \(/,
  );
  expect(await call("em_run", { ...FEED, margin: 2 })).toMatch(
    /^✗ A check of \/RF is running for this project\. No tool stops it: wait for it .* press Stop \(in Simulate › RF\)\.$/,
  );
  // Work goes on meanwhile: the antenna's arm is none of the feed's.
  writeFileSync(board, readFileSync(board, "utf8").replace("(end 127 104)", "(end 126 104)"));
  rmSync(hold);
  vi.stubEnv("GAVROVESK_EM_WAIT_MS", "800000");
  const answer = await call("em_run", FEED);
  expect(answer).toMatch(/^# \/RF: U1\.1 \(port 1\) to J1\.1 \(port 2\), .*: S11 at or under −15 dB in every band\n/);
  expect(answer).not.toContain("has changed since");
  expect(stage.events("EmRan")).toMatchObject([
    { setupId: null, card: { kind: "feed", subject: "/RF", status: "ok" } },
  ]);

  const [result] = (await status()).results;
  const { points, field, sections, meshes, id } = result!;
  expect(meshes[1]!.tets).toBeGreaterThan(meshes[0]!.tets);
  // Hammerstad's formula gives 54.5 Ω for this line.
  expect(sections).toMatchObject([{ z3d: expect.closeTo(54.5, 0), z2dModel: expect.closeTo(54.5, -0.5) }]);
  const rows = (await (await get(result!.touchstoneUrl!)).text()).split("\n").filter((line) => /^\d/.test(line));
  expect(rows.map((row) => row.split(" ").slice(0, 5).map(Number))).toEqual(
    points.f.map((f, i) => [f, ...[...points.s11[i]!, ...points.s21[i]!].map((part) => expect.closeTo(part, 8))]),
  );

  // The track runs along the region's lower side and up its right one.
  const png = Buffer.from(await (await get(result!.fieldUrl!)).arrayBuffer());
  const pixels = inflateSync(png.subarray(41));
  const colourAt = (x: number, y: number) => {
    const [column, row] = [x - field!.box.x1, y - field!.box.y1].map((mm) => Math.floor(mm / field!.pitch));
    return [...pixels.subarray(row! * (4 * field!.nx + 1) + 1 + 4 * column!).subarray(0, 3)];
  };
  const heat = (x: number, y: number) => colourAt(x, y).reduce((sum, part) => sum + part);
  expect(colourAt(105, 114)).toEqual([...THERMAL_RAMP[0]!]);
  expect(Math.min(heat(105, 119.15), heat(109.15, 116))).toBeGreaterThan(2 * Math.max(heat(105, 114), heat(103, 116)));
  expect((await get(result!.fieldUrl!.replace(id, "0".repeat(24)))).status).toBe(404);
  expect(await ask("em.model", { id })).toMatchObject({ kind: "feed", run: id, floor: { layer: "In1.Cu" } });

  const started = readFileSync(log, "utf8");
  expect(rowsOf(await call("em_run", { ...FEED, net: "RF" }))).toEqual(rowsOf(answer));
  expect([await call("em_plan", FEED), readFileSync(log, "utf8")]).toEqual([plan, started]);
  expect(await call("em_result", { kind: "antenna", net: "/ANT" })).toMatch(
    / makes one\. There are results of \/RF\.$/,
  );
  // KiCad saves its dialogs' choices with the board.
  const changed = async (from: string, to: string) => {
    writeFileSync(board, readFileSync(board, "utf8").replace(from, to));
    return (await call("em_result", { net: "/RF" })).includes("\nThe board has changed since this check");
  };
  expect(await changed("(pcbplotparams", "(grid_origin 1 1) $&")).toBe(false);
  expect(await ask("sim.judged")).toMatchObject([{ kind: "feed", failed: false, last: { status: "ok" } }]);
  expect(await changed("(end 126 104)", "(end 127 104)")).toBe(false);
  expect(await ask("sim.judged")).toMatchObject([{ last: { status: "ok" } }]);
  expect(await changed("(end 109 114)", "(end 109 114.2)")).toBe(true);
  expect(await ask("sim.judged")).toMatchObject([{ setupId: null, name: "/RF", last: { status: "stale" } }]);
  const sheet = join(stage.root, "radio.kicad_sch");
  writeFileSync(sheet, readFileSync(sheet, "utf8").replaceAll('"RF"', '"LINE"'));
  expect(await ask("sim.judged")).toEqual([]);

  // What can't be solved is refused before it is drawn, by the name that the schematic has for it by now.
  vi.stubEnv("GAVROVESK_EM_MAX_GB", "0.5");
  for (const name of ["em_plan", "em_run"])
    expect(await call(name, FEED)).toMatch(
      /^✗ The model of \/LINE is too large to solve: \d+ mm of track on \d+ × \d+ mm/,
    );
});

test("of an antenna that is all in its body an agent is told so, before any band is asked for", async () => {
  const { call, board } = await bench();
  const pad = (number: number, x: number) =>
    `(pad "${number}" smd rect (at ${x} 0) (size 0.5 1) (layers "F.Cu") (net "/RF"))`;
  const chip = `(footprint "RF_Antenna:Chip" (layer "F.Cu") (at 120 108) (property "Reference" "AE9") ${pad(1, 0)} ${pad(2, 3)})`;
  writeFileSync(board, readFileSync(board, "utf8").replace(/\)\s*$/, `${chip})`));
  for (const name of ["em_plan", "em_run", "em_match"])
    expect(await call(name, { footprint: "AE9" })).toMatch(/^✗ AE9 is only pads on the board: its body radiates/);
});

test("an antenna is analysed and tuned, and its arm and keepout are written", async () => {
  const { stage, call, ask, status, board } = await bench();
  useStandIn();
  const rf = {
    ...{ name: "Antenna", kind: "antenna", net: "/ANT", ends: ["L1.2", "L1.2"], sweep: { start: 2e9, stop: 3e9 } },
    bands: [{ name: "ISM", start: 2400e6, stop: 2483.5e6 }],
    tune: { target: { kind: "resonance", f: 2440e6 }, tolerance: null },
  };
  const noAntenna = "L1 is no antenna: name the antenna’s own part, or the net of its tracks.";
  const ofCoil = await ask("sim.edit", { ops: [{ op: "add", rf: { ...rf, footprint: "L1" } }] });
  expect(ofCoil).toMatchObject({ ok: false, error: { text: noAntenna } });
  const onCoil = { kind: "antenna", ...ANTENNA, net: undefined, footprint: "L1" };
  expect(await call("em_run", onCoil)).toContain(noAntenna);
  expect(await ask("sim.edit", { ops: [{ op: "add", rf }] })).toMatchObject({ added: ["RF-1"] });
  const setupId = "RF-1";
  expect(await call("em_tune", { setup: setupId })).toMatch(/^✗ RF-1’s antenna has no analysis yet/);
  expect(await call("em_result", { setup: setupId })).toMatch(/^✗ No EM result of RF-1 yet/);
  await call("em_tune", { ...ANTENNA, target: "resonance", resonance_mhz: 2440 });
  expect(await call("em_result", { net: "ANT" })).toMatch(/^# \/ANT \(antenna, feed L1\.2\): its arm tuned for/);
  const analysis = { kind: "antenna", ...ANTENNA };
  expect(await call("em_run", analysis)).toMatch(
    /may resonate up to about 5% \(\d+(?:\.\d)? MHz\) away.* is electrically short; a longer arm lowers it\..*\nFinding: Next: tune the arm's length, then [^\n]* Call em_tune, then em_match\.\n/s,
  );
  const headOf = async (...asked: Parameters<typeof call>) => (await call(...asked)).split("\n", 1);
  for (const name of ["em_run", "em_plan"])
    expect(await headOf(name, { setup: setupId })).toEqual(await headOf(name, analysis));
  const { farfield, meshes, id } = (await status()).antennas[0]!;
  const { gain, theta, phi } = farfield!.grid!;
  expect([farfield!.peak.directivity, gain.length, gain[0]!.length]).toEqual([1.77, 37, 73]);
  expect([gain[theta.indexOf(90)]![phi.indexOf(0)], gain[theta.indexOf(90)]![phi.indexOf(90)]]).toEqual([-120, 1.8]);
  expect(farfield!.cuts.map(({ plane, axes }) => `${plane} ${axes}`)).toEqual(["E XZ", "H YZ"]);
  expect(await call("em_plan", analysis)).toContain(
    `about ${meshes.map(({ tets }) => tets.toLocaleString("en-US")).join(" and ")} tetrahedra`,
  );

  const ran = { setupId, card: { kind: "antenna", status: "note" } };
  expect(stage.events("EmRan")).toMatchObject([ran, ran, ran]);
  expect(await call("em_result", { setup: setupId })).toBe(await call("em_result", { kind: "antenna", net: "/ANT" }));
  expect(await ask("sim.polar", { setupId })).toMatchObject({ floor: -20, cuts: [{ label: "E plane · XZ" }, {}] });
  expect(await ask("em.model", { setupId })).toMatchObject({ subject: "/ANT", run: id });
  expect(await ask("sim.overlay", { setupId, view: "field" })).toMatchObject({
    marks: ["image", "box", "box", "circle", "label"].map((kind) => ({ kind })),
  });

  // Asked without the setup, it is still that setup's own Tune.
  const tuning = await call("em_tune", { ...ANTENNA, target: "resonance", resonance_mhz: 2440 });
  expect(tuning).toMatch(
    /: a change proposed\n.*\| 1 \| coarser \(kept\) \|.*op: "extend", net: "\/ANT", end: \[127, 104\]/s,
  );
  expect((await status()).tunes[0]!.solves.length).toBeLessThanOrEqual(6);
  expect(await ask("em.plots", { antenna: "/ANT" })).toMatchObject({
    s11: { series: [{ id: "s11" }, { id: "tuned" }] },
  });
  expect(await ask("design.apply", { source: { kind: "tune", id: "/ANT", setupId } })).toMatchObject({ ok: true });
  expect(await ask("sim.runSetup", { setupId })).toMatchObject({ kind: "antenna", result: { status: "ok" } });
  expect(await ask("sim.list")).toMatchObject([{ last: { status: "ok" }, tune: { last: { status: "stale" } } }]);
  expect(Math.abs((await status()).antennas[0]!.resonance.f - 2440e6)).toBeLessThanOrEqual(6.1e6);

  /** Under the feed line and under the arm. */
  const ground = (change = "") =>
    pcbnew(
      `board = pcbnew.LoadBoard(sys.argv[1])
at = lambda x, y: pcbnew.VECTOR2I(pcbnew.FromMM(x), pcbnew.FromMM(y))
${change}
pcbnew.ZONE_FILLER(board).Fill(board.Zones())
pcbnew.SaveBoard(sys.argv[1], board, True)
poured = [zone for zone in board.Zones() if not zone.GetIsRuleArea()]
covers = lambda layer, place: any(zone.IsOnLayer(layer) and zone.HitTestFilledArea(layer, place) for zone in poured)
print(covers(pcbnew.In1_Cu, at(118, 111)), covers(pcbnew.B_Cu, at(124, 104)))`,
      board,
    ).trim();
  const underArm = `zone = pcbnew.ZONE(board)
zone.SetLayer(pcbnew.B_Cu); zone.SetNet(board.FindNet("GND")); zone.SetIslandRemovalMode(pcbnew.ISLAND_REMOVAL_MODE_NEVER)
zone.Outline().NewOutline()
for corner in [(120, 101), (133, 101), (133, 121), (120, 121)]:
    zone.Outline().Append(at(*corner))
board.Add(zone)`;
  expect(ground(underArm)).toBe("True True");
  expect(await ask("design.apply", { source: { kind: "keepout", id: "/ANT" } })).toMatchObject({ ok: true });
  expect(ground()).toBe("True False");
  expect(await ask("em.antennaPlan", { antenna: { net: "/ANT" }, quick: true })).toMatchObject({
    estimate: null,
    addKeepout: { name: "KO_ANT", exists: true },
  });
});

test("the places of a π network get the parts that match best, of whatever kind, by the calls of the answer", async () => {
  const { stage, call, ask, status, board } = await bench();
  const log = join(scratch("solver"), "log");
  useStandIn({ log });
  await call("em_match", ANTENNA);
  const { matches, antennas } = await status();
  // The first needs other values alone, the one that brings most power other parts.
  const { solutions } = matches[0]!;
  const row = solutions.findIndex(({ swaps }) => swaps);
  expect(row).toBeGreaterThan(0);
  const { settings, after } = solutions[row]!;
  const answer = await call("em_match", { ...ANTENNA, row: row + 1 });
  expect(antennas[0]!.antenna).toBe("/ANT at L1.2");

  // The ladder by hand, from the antenna to the source
  type Z = [number, number];
  const inverse = ([a, b]: Z): Z => [a / (a * a + b * b), -b / (a * a + b * b)];
  const { f, s11 } = antennas[0]!.curve!;
  const levels = f.flatMap((hertz, i) => {
    if (hertz < 2400e6 || hertz > 2483.5e6) return [];
    const [a, b] = s11[i]!;
    let z: Z = [(50 * (1 - a * a - b * b)) / ((1 - a) ** 2 + b * b), (100 * b) / ((1 - a) ** 2 + b * b)];
    for (const { fit, kind, topology, value } of settings.toReversed()) {
      if (fit !== "element") continue;
      const x = 2 * Math.PI * hertz * value;
      const own: Z = kind === "L" ? [x / 30, x] : inverse([x / 60, x]);
      const add = ([a, b]: Z, [c, d]: Z): Z => [a + c, b + d];
      z = topology === "series" ? add(z, own) : inverse(add(inverse(z), inverse(own)));
    }
    return 20 * Math.log10(Math.hypot(z[0] - 50, z[1]) / Math.hypot(z[0] + 50, z[1]));
  });
  expect(after.worst).toBeCloseTo(Math.max(...levels), 0);
  expect(after.worst).toBeLessThan(-10);
  expect(await ask("sim.judged")).toEqual([]);

  expect(answer).toContain("\npart_swap {");
  expect(answer).toMatch(/\nNo tool changes a reference: the person can give C\d a free L number in KiCad/);
  for (const [, name, input] of answer.matchAll(/^(part_swap|sch_edit) (\{.*)$/gm))
    expect(await call(name!, JSON.parse(input!))).toMatch(/^(?:Saved|\w+ replaced)/);
  const { parts } = await stage.hub.netlists().get(stage.root, "radio.kicad_sch");
  for (const { ref, fit, kind, text } of settings)
    if (fit === "element")
      expect(parts.find((part) => part.ref === ref)).toMatchObject({ value: text, lib: `Device:${kind}` });
  expect(readFileSync(join(stage.root, "radio.kicad_sch"), "utf8")).not.toContain("OLD-0R");
  expect(await call("em_result", { kind: "antenna", net: "/ANT" })).toMatch(
    /^# \/ANT \(antenna, feed L1\.2\), .*: with its match, S11 at or under −10 dB across ISM\n.*\| ISM worst S11, alone \| With its match \|\n.*realized \S+ dBi without its match/s,
  );
  const analysis = { kind: "antenna", ...ANTENNA };
  const met = expect.stringContaining(`S11 −${Math.abs(after.worst).toFixed(1)} dB with `);
  const judged = async () => (await ask("sim.judged")) as object[];
  expect(await judged()).toMatchObject([{ name: "/ANT", failed: false, last: { status: "ok", verdict: met } }]);
  const solves = readFileSync(log, "utf8");
  expect(await call("em_run", analysis)).toMatch(
    /: with its match, S11 at or under −10 dB across ISM\n(?!.*Next: ).*\nFinding: With its match: S11 at worst/s,
  );
  expect(await judged()).toMatchObject([{ name: "/ANT", failed: false, last: { status: "ok", verdict: met } }]);
  expect(await call("em_match", ANTENNA)).toMatch(/\nSolution 1 .* The parts already hold these values/);
  expect(await judged()).toMatchObject([{ last: { status: "ok", verdict: met } }]);
  expect(readFileSync(log, "utf8")).toBe(solves);

  // Another value, and then other copper
  const saved = readFileSync(board, "utf8");
  const fitted = settings.find(({ fit, topology }) => fit === "element" && topology === "shunt")!;
  writeFileSync(board, saved.replace(`"Value" "${fitted.text}"`, '"Value" "33pF"'));
  const missed = { failed: true, last: { status: "fail", verdict: expect.stringMatching(/^S11 .* with .*33pF/) } };
  expect(await judged()).toMatchObject([missed]);
  expect(await call("em_result", { kind: "antenna", net: "/ANT" })).toMatch(
    /\nFinding: Next: tune the arm's length, .* Call em_tune, then em_match\.\n/,
  );
  writeFileSync(board, saved.replace("(end 127 104)", "(end 126 104)"));
  expect(await judged()).toMatchObject([{ failed: false, last: { status: "stale", verdict: met } }]);
  expect(await call("em_result", { kind: "antenna", net: "/ANT" })).toMatch(
    /: with its match, .*\n+The board has changed since this analysis: run em_run again/,
  );
  expect(await call("em_tune", { ...ANTENNA, target: "band" })).toMatch(
    /\nWarning: The board has .* before the antenna, which no figure here counts: .*, match it again\. Call em_match\./,
  );
});

test("a match whose board has changed since its solve began says so, and gives no calls that would write it", async () => {
  const { call, status, board } = await bench();
  const hold = join(scratch("solver"), "hold");
  writeFileSync(hold, "");
  useStandIn({ hold });
  vi.stubEnv("GAVROVESK_EM_WAIT_MS", "1");
  expect(await call("em_match", ANTENNA)).toContain("Call em_match again");
  await expect.poll(async () => (await status()).running?.stage).toMatch(/^Coarser mesh/);
  writeFileSync(board, readFileSync(board, "utf8").replace("(end 127 104)", "(end 126 104)"));
  rmSync(hold);
  vi.stubEnv("GAVROVESK_EM_WAIT_MS", "800000");
  const older = await call("em_match", ANTENNA);
  expect(older).toMatch(/^# Matching .*\n+The board has changed since this solve: ask again for the board as it is/);
  expect(older).not.toMatch(/^(?:Solution 1|part_swap|sch_edit) /m);
  const now = await call("em_match", ANTENNA);
  expect(now).toMatch(/^(?:part_swap|sch_edit) \{/m);
  expect(now).not.toContain("has changed since");

  const solved = (await status()).matches;
  writeFileSync(board, readFileSync(board, "utf8").replace("(start 118 113.515)", "(start 118 112.4)"));
  const open = "✗ /ANT is open: no track joins L1.2, the feed, to the copper at C2.1. Draw that first";
  for (const [name, kind] of [["em_match"], ["em_run", "antenna"]] as const) {
    const answer = await call(name, { ...(kind && { kind }), ...ANTENNA });
    expect([answer.slice(0, open.length), answer.slice(-26)]).toEqual([open, " Call pcb_edit route_step."]);
  }
  expect((await status()).matches.map(({ at }) => at)).toEqual(solved.map(({ at }) => at));
});

test("without the person's consent nothing is installed, and a check can be stopped", async ({ onTestFinished }) => {
  const { stage, call, ask, status } = await bench();
  const shipped = { ...EM_LOCK };
  const builds = { [platformKey()]: { file: "", sha256: "", size: 1 } };
  Object.assign(EM_LOCK, { python: { ...shipped.python, builds }, unsupported: {} });
  onTestFinished(() => void Object.assign(EM_LOCK, shipped));
  expect(await call("em_run", { ...FEED, install: true })).toMatch(/^✗ .* only when the person agrees: ask them/);
  expect(await call("em_run", FEED)).toMatch(
    /^✗ The EM solver \(EMerge 2\.8\.9\) is not installed: .* Ask the person to install/,
  );
  const { net: _, ...asked } = ANTENNA;
  expect(await call("em_run", { ...asked, kind: "antenna", footprint: "J1" })).toMatch(/^✗ J1 is no antenna/);
  expect(["em", "uv"].filter((folder) => existsSync(join(stage.home, folder)))).toEqual([]);

  const hold = join(scratch("solver"), "hold");
  writeFileSync(hold, "");
  useStandIn({ hold });
  const running = call("em_run", FEED);
  await expect.poll(async () => (await status()).running).not.toBeNull();
  await ask("em.cancel");
  expect([await running, await status()]).toMatchObject(["✗ Stopped", { running: null, results: [] }]);
});
