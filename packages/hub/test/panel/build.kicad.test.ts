// Panels from the tools to the order files, with the real KiKit and KiCad's own refill, DRC, picture and plots.

import { spawnSync } from "node:child_process";
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { majorOf } from "@gavrovesk/hub/kicad/register";
import { writeBuild } from "@gavrovesk/hub/panel/cache";
import { panelFacts } from "@gavrovesk/hub/panel/facts";
import { findKikit, KIKIT_LOCK, KIKIT_PIN, type KikitHost, kikitHosts } from "@gavrovesk/hub/panel/kikit";
import { installKikit } from "@gavrovesk/hub/panel/kikit/install";
import { panelHashes } from "@gavrovesk/hub/panel/source";
import { BoardFile } from "@gavrovesk/kicad/board";
import { childrenOf, parseCst } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import type { PanelBuild } from "@gavrovesk/protocol/wire/panel";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DEMOS, outlineAreas, pcbnew, scratch } from "../../../../testing/kicad.js";
import { kikitPath } from "../../../../testing/kikit.mjs";
import { KICAD, KICADS } from "../../../../testing/register.js";
import { chat, chatOf } from "../mcp/chat.js";

const KIKIT = await kikitPath();
const PERSON = { kind: "person" } as const;

beforeEach(() => {
  vi.stubEnv("GAVROVESK_KIKIT_PATH", KIKIT);
  vi.stubEnv("GAVROVESK_PANEL_WAIT_MS", "900000");
});
afterEach(() => vi.unstubAllEnvs());

async function demo(name: string) {
  const design = scratch("panel");
  const stem = basename(name);
  for (const ending of ["pcb", "pro", "sch"].filter((one) => existsSync(join(DEMOS, `${name}.kicad_${one}`))))
    cpSync(join(DEMOS, `${name}.kicad_${ending}`), join(design, `${stem}.kicad_${ending}`));
  const made = await chat({ design, kicads: KICADS });
  const { hub, root, projectId } = made.stage;
  return { ...made, hub, root, projectId, panels: await hub.panels(), pcb: join(root, `${stem}.kicad_pcb`) };
}

/** One that KiCad fills also where it leads nowhere. */
const zone = (net: string, layer: string, uuid: string, [x1, y1, x2, y2]: readonly [number, number, number, number]) =>
  `(zone ${net} (layer "${layer}") (uuid "${uuid}") (hatch edge 0.5) (priority 9) (connect_pads (clearance 0.5))
    (min_thickness 0.25) (fill yes (thermal_gap 0.5) (thermal_bridge_width 0.5) (island_removal_mode 1))
    (polygon (pts (xy ${x1} ${y1}) (xy ${x2} ${y1}) (xy ${x2} ${y2}) (xy ${x1} ${y2}))))`;

const addZones = (pcb: string, zones: readonly string[]) =>
  writeFileSync(pcb, readFileSync(pcb, "utf8").replace(/\)\s*$/, `${zones.join("")})`));

/** The areas of the added zones' fills in some boards, in mm². */
const FILLS = `
zones = lambda file: [z for z in pcbnew.LoadBoard(file).Zones() if z.GetAssignedPriority() == 9]
print(json.dumps([sorted(round(z.GetFilledPolysList(z.GetFirstLayer()).Area() / 1e12, 2) for z in zones(file)) for file in sys.argv[1:]]))
`;

/** Each part's place and turn, as KiCad loads them. */
const PARTS = `
parts = pcbnew.LoadBoard(sys.argv[1]).Footprints()
print(json.dumps([[p.GetReference(), pcbnew.ToMM(p.GetPosition().x), pcbnew.ToMM(p.GetPosition().y), p.GetOrientationDegrees()] for p in [parts[i] for i in range(len(parts))]]))
`;
const RESAVE = "pcbnew.LoadBoard(sys.argv[1]).Save(sys.argv[1]); pcbnew.GetSettingsManager().SaveProject(); print(1)";
type Part = [ref: string, x: number, y: number, angle: number];

/** The processes that work on something in a folder. */
const running = (folder: string) => spawnSync("pgrep", ["-f", folder], { encoding: "utf8" }).stdout.match(/\d+/g) ?? [];

test("settings that are set back count as Vesk's own again", async () => {
  const { panels, projectId } = await demo("ecc83/ecc83-pp");
  const first = await panels.status(projectId);
  const { text, rails } = first.settings;
  expect(first.defaults).toBe(true);
  expect(await panels.set(projectId, { text: "A", rails: { width: 7 } })).toMatchObject({ defaults: false });
  expect(await panels.set(projectId, { text, rails })).toMatchObject({ defaults: true, settings: first.settings });
});

test("settings that differ from the last build's by the chosen fab alone are told from what somebody has set", async () => {
  const { call, panels, projectId } = await demo("ecc83/ecc83-pp");
  const { settings } = await panels.status(projectId);
  const build = { id: "b1", at: 1, key: "k", ok: true, sourceSha: "s", seconds: 1, kikit: "1", kicad: "9" };
  const rest = { summary: null, drc: null, findings: [], log: null, files: {} };
  mkdirSync(join(panels.cacheDir(projectId), build.id), { recursive: true });
  writeBuild(panels.cacheDir(projectId), { ...build, ...rest, settings, fab: "generic" });
  await call("fab_profile_set", { fab: "jlcpcb" });
  expect((await panels.status(projectId)).standing).toMatchObject({ settings, byFab: true });
  await panels.set(projectId, { text: "A" });
  expect((await panels.status(projectId)).standing).not.toHaveProperty("byFab");
});

test("a turned panel has its tabs on every copy, is saved and ordered, and goes out of date with the board", async () => {
  const { call, stage, hub, root, projectId, panels, pcb } = await demo("ecc83/ecc83-pp");
  // Only parts with a number are placed.
  const number = '(property "MPN" "X" (at 0 0) (layer "F.Fab") (hide yes))';
  const attr = "(attr through_hole)";
  // The first is of no type, as many a part that somebody drew.
  writeFileSync(pcb, readFileSync(pcb, "utf8").replace(attr, number).replaceAll(attr, `${number} $&`));
  const a = { layout: { rows: 1, cols: 2, rotation: 90, alternate: "cols" }, rails: { type: "frame" } };
  expect(await call("panel_set", a)).toContain(
    "| Grid | 1 row × 2 columns, 2 mm apart, turned 90°, alternate cols turned 180° |",
  );
  const said = await call("panel_build");
  expect(said).toMatch(/: built in .*\| Boards \| 2 \|.*Picture of the top: .*Not saved: with an error, /s);
  const { plan, lastBuild: first } = await panels.status(projectId);
  expect(first!.summary).toMatchObject({
    width: expect.closeTo(plan!.panel.width, 2),
    height: expect.closeTo(plan!.panel.height, 2),
    fiducials: 6,
    tabs: 14, // two of them between the boards, with a row of bites at either
    toolingHoles: 3,
    biteDrill: 0.5,
  });
  expect(first!.findings.filter(({ stage }) => stage === "built")).toEqual([]);

  // What another Vesk checked counts for nothing.
  const cache = panels.cacheDir(projectId);
  writeBuild(cache, { ...first!, vesk: "0.1.0" });
  expect(await panels.status(projectId)).toMatchObject({ buildCurrent: false, drcCurrent: false });
  expect(await call("fab_outputs", { target: "panel" })).toContain("No panel yet");
  // KiCad's DRC goes by the board's rules, not by those of a fab.
  writeBuild(cache, { ...first!, fab: "another" });
  expect(await panels.status(projectId)).toMatchObject({ buildCurrent: false, drcCurrent: true });
  writeBuild(cache, first!);

  // Other settings, then the first again.
  const other = { layout: { cols: 1 }, rails: { type: "top-bottom" }, name: "other" };
  await call("panel_set", other);
  const begun = panels.build(projectId, null);
  await new Promise((step) => panels.follow(projectId, step));
  await call("panel_set", { ...a, name: null });
  expect((await panels.build(projectId, null)).id).toBe(first!.id);
  expect((await begun).settings.name).toBe("other");
  await call("panel_set", other);
  expect(await call("panel_build", { save: true })).toMatch(
    /: built before, and as it would be now \(.*Saved into panel\/: other\.kicad_pcb, other\.kicad_pro, /s,
  );
  await call("panel_set", { ...a, name: null });
  const returned = { buildCurrent: true, lastBuild: { id: first!.id }, otherSettings: true };
  const standing = { buildCurrent: true, settings: { name: "other" }, lastBuild: { settings: { name: "other" } } };
  expect(await panels.status(projectId)).toMatchObject({ ...returned, standing });
  expect((await panels.set(projectId, (await panels.status(projectId)).standing!.settings)).standing).toBeNull();
  await call("panel_set", { ...a, name: null });
  // Once it is out of date, it is still what the settings speak of.
  writeBuild(cache, { ...first!, vesk: "0.1.0" });
  expect(await panels.status(projectId)).toMatchObject({ ...returned, buildCurrent: false });
  writeBuild(cache, first!);
  const [one, two] = await Promise.all([panels.build(projectId, null), panels.build(projectId, null)]);
  expect([one.id, two]).toEqual([first!.id, one]);

  const staged = await chatOf(stage, hub.createThread(projectId, { mode: "review" }));
  expect(await staged.call("panel_build", { save: true })).toContain("Not saved: In a Staged or Plan chat");
  expect(await call("panel_build", { save: true })).toMatch(
    /Not saved: The build has .* Only the person can save it anyway\.$/,
  );
  const stored = JSON.parse(readFileSync(join(root, ".gavrovesk/panel.json"), "utf8"));
  stored.saved.files.push(
    "ecc83-pp.kicad_sch",
    "ecc83-pp.kicad_pcb",
    "panel/../ecc83-pp.kicad_pro",
    "panel/mine.kicad_sch",
  );
  writeFileSync(join(root, ".gavrovesk/panel.json"), JSON.stringify(stored));
  writeFileSync(join(root, "panel/mine.kicad_sch"), "");
  await expect(panels.save(projectId, PERSON, { force: true })).rejects.toThrow(
    "panel/ holds KiCad files Vesk did not write: mine.kicad_sch.",
  );
  await panels.save(projectId, PERSON, { force: true, overwrite: true });
  expect(await panels.status(projectId)).toMatchObject({ saved: { buildId: first!.id }, otherSettings: false });
  expect(
    readdirSync(join(root, "panel"))
      .filter((name) => !name.endsWith("dru"))
      .sort(),
  ).toEqual(["ecc83-pp-panel.kicad_pcb", "ecc83-pp-panel.kicad_pro", "ecc83-pp-panel.kikit.json", "mine.kicad_sch"]);
  expect(["pcb", "pro", "sch"].filter((ending) => existsSync(join(root, `ecc83-pp.kicad_${ending}`)))).toHaveLength(3);
  expect((await hub.design(projectId)).design.pcb).toBe("ecc83-pp.kicad_pcb");

  // Each tab's place follows from how KiCad finds one part of its copy turned and moved.
  const parts: Part[] = JSON.parse(pcbnew(PARTS, join(root, "panel/ecc83-pp-panel.kicad_pcb")));
  const [, x0, y0, angle0] = (JSON.parse(pcbnew(PARTS, pcb)) as Part[]).find(([ref]) => ref === "U1")!;
  const { box, centre } = panelFacts(new BoardFile("", readFileSync(pcb, "utf8")), "");
  const valves = parts.filter(([ref]) => ref === "U1").sort((p, q) => p[1] - q[1]);
  expect(valves.map(([, , , angle]) => (angle - angle0 + 360) % 360)).toEqual([90, 270]);
  expect(plan!.tabs!.placed.length).toBeGreaterThan(3);
  for (const [, x, y, angle] of valves)
    for (const { edge, at } of plan!.tabs!.placed) {
      const [tx, ty] = {
        top: [centre[0] + at, box.y1],
        bottom: [centre[0] + at, box.y2],
        left: [box.x1, centre[1] + at],
        right: [box.x2, centre[1] + at],
      }[edge];
      const sin = Math.sin(((angle - angle0) * Math.PI) / 180);
      const [px, py] = [x + sin * (ty! - y0), y - sin * (tx! - x0)];
      const holes = parts.filter(([ref, hx, hy]) => ref.startsWith("KiKit_MB_") && Math.hypot(hx - px, hy - py) < 0.6);
      expect(holes, `${edge} ${at}`).not.toEqual([]);
    }

  expect(await call("fab_outputs", { target: "panel", folder: "order" })).not.toContain("unrouted");
  const [, ...rows] = readFileSync(join(root, "order/ecc83-pp-panel-cpl.csv"), "utf8").trim().split("\n");
  const across = new Map(rows.map((row) => [row.split(",")[0]!, Number(row.split(",").at(-4))]));
  const refs = ["C1", "C2", "P1", "P2", "P3", "P4", "R1", "R2", "R3", "R4", "U1"];
  expect(rows.map((row) => row.split(",")[0]).sort()).toEqual(refs.flatMap((ref) => [`${ref}_1`, `${ref}_2`]));
  expect(refs.filter((ref) => across.get(`${ref}_1`)! < across.get(`${ref}_2`)!)).toEqual(refs);

  // Other part numbers ask for other order files, but for no other panel.
  const todos = async () => (await (await hub.fab()).notes(projectId, "panel")).missing.map(({ text }) => text);
  const current = { stale: false, otherSettings: false, otherVesk: false, buildCurrent: true };
  writeFileSync(pcb, readFileSync(pcb, "utf8").replaceAll('"MPN" "X"', '"MPN" "Y"'));
  expect(await panels.status(projectId)).toMatchObject(current);
  expect(await todos()).toContain("Order files: written before the part numbers’ last change; write them again.");
  await call("fab_outputs", { target: "panel", folder: "order" });
  const bom = readFileSync(join(root, "order/ecc83-pp-panel-bom.csv"), "utf8");
  expect(new Set(bom.match(/\b[XY]\b/g))).toEqual(new Set("Y"));

  // Vesk's own scripts bear on how zones are filled.
  const settings = join(root, ".gavrovesk/panel.json");
  const asSaved = readFileSync(settings, "utf8");
  writeFileSync(settings, asSaved.replace(/"scripts": "\w+"/, '"scripts": "other"'));
  expect(await call("panel_get")).toContain("but built by another version of Vesk, which may fill zones differently.");
  expect(await todos()).toContain(
    `The way Vesk makes panels changed since panel build ${first!.id}. Rebuild the panel.`,
  );
  writeFileSync(settings, asSaved);

  // What DRC found holds for the rules that it went by.
  const pro = pcb.replace(/pcb$/, "pro");
  const project = readFileSync(pro, "utf8");
  writeFileSync(pro, project.replace(/"silk_overlap": "\w+"/, '"silk_overlap": "ignore"'));
  expect(await panels.status(projectId)).toMatchObject({ stale: false, otherSettings: true, buildCurrent: false });
  expect(await todos()).toContain(`The design rules changed since panel build ${first!.id}. Rebuild the panel.`);
  await expect(panels.save(projectId, PERSON)).rejects.toThrow("The design rules changed since this build");
  writeFileSync(pro, project);
  expect(await panels.status(projectId)).toMatchObject(current);

  const panel = join(root, "panel/ecc83-pp-panel.kicad_pcb");
  const { sha } = await panelHashes(panel);
  pcbnew(RESAVE, panel);
  expect((await panelHashes(panel)).sha).toBe(sha);

  writeFileSync(pcb, readFileSync(pcb, "utf8").replace("(thickness 1", "$&1"));
  expect(await call("panel_get")).toMatch(
    /OUT OF DATE: the board changed since.*older than the board, its design rules or/s,
  );
  expect(await call("fab_outputs", { target: "panel" })).toContain("✗ The saved panel is out of date");
  await expect(panels.save(projectId, PERSON)).rejects.toThrow("The board changed since this build");
  rmSync(panel);
  expect(await call("panel_get")).toContain("Saved: no panel in panel/ yet.");
});

/** Of the boards and rails, in mm², as KiCad finds it without the V-cuts, which KiKit draws wider than edges. */
function milledArea(panel: string): number {
  const plain = join(scratch("plain"), "panel.kicad_pcb");
  const script = `
board = pcbnew.LoadBoard(sys.argv[1])
for line in list(board.GetDrawings()):
    if line.GetLayer() == pcbnew.Edge_Cuts and line.GetWidth() > pcbnew.FromMM(0.2): board.Delete(line)
pcbnew.SaveBoard(sys.argv[2], board, True)
`;
  pcbnew(script, panel, plain);
  return outlineAreas([plain])[0]!.board;
}

test("boards that are scored keep the notches in their edges, and their nets and parts their classes", async () => {
  const { call, projectId, panels, pcb } = await demo("ecc83/ecc83-pp");
  const corners = [
    [140, 90.17],
    [140, 93.17],
    [145, 93.17],
    [145, 90.17],
  ].map((corner) => corner.join(" "));
  const edge = (from: string, to: string) =>
    `(gr_line (start ${from}) (end ${to}) (stroke (width 0.1) (type solid)) (layer "Edge.Cuts"))`;
  // KiCad closes a gap of some µm, and so must KiKit.
  const near = corners[0]!.replace("140", "140.006");
  const notch = corners.slice(1).map((corner, i) => edge(corners[i]!, corner));
  const board = readFileSync(pcb, "utf8")
    .replace("(start 173.355 90.17)\n\t\t(end 121.285 90.17)", `(start 173.355 90.17)\n\t\t(end ${corners[3]})`)
    .replace(/\)\s*$/, `${notch.join("")}${edge(near, "121.285 90.17")})`);
  writeFileSync(pcb, board);
  const pro = pcb.replace(/pcb$/, "pro");
  const project = JSON.parse(readFileSync(pro, "utf8"));
  for (const [priority, name] of ["wide", "main"].entries()) {
    project.net_settings.classes.push({ ...project.net_settings.classes[0], name, clearance: 0.41, priority });
    project.net_settings.netclass_patterns.push({ netclass: name, pattern: "^GN." });
  }
  const conditions = { REFERENCE: { primary: "P1", secondary: "" } };
  const assignments = [{ component_class: "mains", conditions, conditions_operator: "ALL" }];
  project.component_class_settings = { assignments, meta: { version: 0 } };
  // A new project has none before KiCad first saves it.
  delete project.board.design_settings.rule_severities;
  writeFileSync(pro, JSON.stringify(project));
  const layout = { layout: { rows: 1, cols: 2 }, cuts: { type: "vcut" }, rails: { type: "left-right" } };
  await call("panel_set", { ...layout, fiducials: { hoffset: 2.5, voffset: 8 } });
  const { summary, findings, id, files } = await panels.build(projectId, null);
  expect(findings.filter(({ severity }) => severity === "error")).toEqual([]);
  const rails = 2 * 5 * summary!.height;
  const [single] = outlineAreas([pcb]);
  const panel = join(panels.cacheDir(projectId), id, files.pcb!);
  expect(milledArea(panel)).toBeCloseTo(2 * single!.board + rails, 0);
  const classes = `
board = pcbnew.LoadBoard(sys.argv[1])
nets = {net.GetNetname(): pcbnew.ToMM(net.GetNetClassSlow().GetClearance()) for net in board.GetNetInfo().NetsByName().values()}
kept = [zone.GetBoundingBox() for zone in board.Zones() if zone.GetIsRuleArea()]
widths = [round(pcbnew.ToMM(min(box.GetWidth(), box.GetHeight())), 2) for box in kept]
print(json.dumps([nets, board.FindFootprintByReference("P1").GetComponentClassAsString(), widths]))
`;
  const [nets, part, widths] = JSON.parse(pcbnew(classes, panel));
  expect(new Set(widths), "copper stays 0.4 mm back on either side of a cut").toEqual(new Set([0.8]));
  expect(nets).toMatchObject({ "Board_0-GND": 0.41, "Board_1-GND": 0.41 });
  // KiCad 9 assigns none by the project.
  expect(part).toBe(majorOf(KICAD) < 10 ? "" : "mains");
  const { sha } = await panelHashes(panel);
  pcbnew(RESAVE, panel);
  expect((await panelHashes(panel)).sha).toBe(sha);
});

test("an edge that leans by 10 µm beside a notch leaves no slit at its rail", async () => {
  const { call, projectId, panels, pcb } = await demo("ecc83/ecc83-pp");
  const corners = ["121.285 95", "122.285 95", "122.285 105", "121.285 105", "121.2949 130", "123 136.525"];
  const edges = corners.slice(1).map((corner, i) => {
    const line = `(gr_line (start ${corners[i]}) (end ${corner}) (stroke (width 0.1) (type solid)) (layer "Edge.Cuts")`;
    return `${line} (uuid "00000000-0000-4000-8000-00000000000${i}"))`;
  });
  const board = readFileSync(pcb, "utf8")
    .replace("(end 121.285 136.525)", "(end 121.285 95)")
    .replace("(start 121.285 136.525)", "(start 123 136.525)")
    .replace(/\)\s*$/, `${edges.join("")})`);
  writeFileSync(pcb, board);
  await call("panel_set", { layout: { rows: 1, cols: 1 }, cuts: { type: "vcut" }, rails: { type: "left-right" } });
  const { findings } = await panels.build(projectId, null);
  expect(findings.map(({ text }) => text).join()).not.toContain("invalid_outline");
});

test("a slot that the mill radius closes is told, and without a radius it stays open", async () => {
  const { call, projectId, panels, pcb } = await demo("video/video");
  // Its outline is what counts here. KiKit needs a minute for all of its parts and copper.
  const edit = new TextEdit(readFileSync(pcb, "utf8"));
  const tree = parseCst(edit.text);
  const kept = new BoardFile("", edit.text).footprint("C1")!.node;
  for (const name of ["segment", "via", "zone", "footprint"])
    for (const item of childrenOf(tree, name)) if (item.start !== kept.start) edit.remove(item);
  writeFileSync(pcb, edit.apply());
  const build = async (millRadius: number) => {
    await call("panel_set", { layout: { rows: 2, cols: 1, spacing: 3 }, millRadius });
    const { findings, id, files } = await panels.build(projectId, null);
    const told = findings.filter(({ rule }) => rule === "F-outline").map(({ text }) => text);
    return { told, area: milledArea(join(panels.cacheDir(projectId), id, files.pcb!)) };
  };
  const [open, closed] = [await build(0), await build(1)];
  expect(open.told).toEqual([]);
  expect(closed.told).toEqual([
    expect.stringMatching(
      /^The panel is solid where the board has a slot, at [\d.]+, [\d.]+ \(boards 1 and 2\)\. The mill radius of 1 mm closes/,
    ),
  ]);
  expect(closed.area - open.area).toBeGreaterThan(2 * 1.78 * 5);
});

test("a board with small holes to come and teardrops makes a good panel with the settings as they are", async () => {
  const { projectId, panels, pcb } = await demo("complex_hierarchy/complex_hierarchy");
  // Each pad of a pin that is marked as not connected has a net of its own, and they may touch.
  const twin = 'net 900 "unconnected-(U102-LV-Pad6)_1"';
  const touching = `(pad "6" smd rect (at 7.62 5.08 90) (size 2 2) (layers "B.Cu") (${twin}) (pintype "input+no_connect"))`;
  writeFileSync(
    pcb,
    readFileSync(pcb, "utf8")
      .replace('(net 52 "', `(${twin}) $&`)
      .replace(/\(pad "6"(?=[^"]+"\*\.Cu" "\*\.Mask"[^"]+"unconnected-)/, `${touching} $&`),
  );
  // Of neighbours with one priority KiCad fills the one with the higher id first.
  const zones = [0, 1, 2, 3, 4, 5, 6, 7].map((n) => {
    const [net, left, right] = n % 2 ? ['2) (net_name "/12Vext")', 91, 94] : ['1) (net_name "-VAA")', 98.1, 100];
    return zone(`(net ${net}`, "F.Cu", `0000000${n}-0000-4000-8000-000000000000`, [
      left + 4 * n,
      56,
      right + 4 * n,
      58,
    ]);
  });
  // A strip of bare copper along the edge, in whose opening mouse bites are drilled.
  const bare = [
    '(gr_rect (start 87 51) (end 190 54) (stroke (width 0) (type default)) (fill yes) (layer "F.Mask"))',
    '(segment (start 95 53) (end 180 53) (width 0.5) (layer "F.Cu") (net 1))',
  ];
  addZones(pcb, [...zones, ...bare]);
  const { findings, id, files } = await panels.build(projectId, null);
  expect(findings.filter(({ severity }) => severity === "error")).toEqual([]);
  const drops = `
zones = lambda file: [z for z in pcbnew.LoadBoard(file).Zones() if z.IsTeardropArea()]
print(json.dumps([sum(z.Outline().Area() for z in zones(file)) / 1e12 for file in sys.argv[1:]]))
`;
  const [single, panel] = JSON.parse(pcbnew(drops, pcb, join(panels.cacheDir(projectId), id, files.pcb!)));
  expect(panel).toBeCloseTo(2 * single, 6);
  const build = join(panels.cacheDir(projectId), id);
  const [own, copied] = JSON.parse(pcbnew(FILLS, join(build, "src", basename(pcb)), join(build, files.pcb!)));
  expect(copied).toEqual(own.flatMap((area: number) => [area, area]));
});

test("copies without a part that shows how they are turned are held all the same", async () => {
  const { call, projectId, panels, pcb } = await demo("microwave/microwave");
  // The project's rule is half the edge line's width, and the last fill kept farther off.
  const plane = zone('(net 0) (net_name "")', "B.Cu", "00000000-0000-4000-8000-000000000000", [50, 70, 360, 210]);
  const fill = '(filled_polygon (layer "B.Cu") (pts (xy 59.99 90) (xy 70 90) (xy 70 100)))';
  addZones(pcb, [plane.replace(/\)$/, `${fill})`)]);
  // As of a module at the edge, whose antenna wants free space past it.
  const no = ["tracks", "vias", "pads", "copperpour", "footprints"].map((what) => `(${what} not_allowed)`).join(" ");
  const space = [372, 55].map(
    (end, i) => `(zone (net 0) (net_name "") (layers "F.Cu" "B.Cu") (uuid "00000000-0000-4000-8000-00000000000${i + 1}")
      (hatch full 0.5) (connect_pads (clearance 0)) (min_thickness 0.25) (keepout ${no}) (fill (thermal_gap 0.5)
      (thermal_bridge_width 0.5)) (polygon (pts (xy 40 100) (xy ${end} 100) (xy ${end} 110) (xy 40 110))))`,
  );
  writeFileSync(pcb, readFileSync(pcb, "utf8").replace("(at 203.17968 117.21084)", `$& ${space.join("")}`));
  const layout = { rows: 2, cols: 1, rotation: 90, alternate: "rows" };
  await call("panel_set", { layout, cuts: { offset: -0.5 } });
  const build = await panels.build(projectId, null);
  const errors = ({ findings }: PanelBuild) =>
    findings.flatMap(({ severity, short }) => (severity === "error" ? short : []));
  expect([errors(build), build.summary!.tabs > 6]).toEqual([[], true]);

  // Where something joins the board, its copper keeps as far from the edge as elsewhere.
  const fills = ({ id, files }: PanelBuild) => {
    const folder = join(panels.cacheDir(projectId), id);
    return JSON.parse(pcbnew(FILLS, join(folder, "src", basename(pcb)), join(folder, files.pcb!)));
  };
  const [[own], copied] = fills(build);
  expect(copied).toEqual([expect.closeTo(own, 0), expect.closeTo(own, 0)]);
  await call("panel_set", {
    layout: { rows: 1 },
    tabs: { type: "full" },
    rails: { type: "frame" },
    cuts: { pitch: 5 },
  });
  const whole = await panels.build(projectId, null);
  expect([errors(whole), fills(whole)[1]]).toEqual([["Full tabs won’t break"], [expect.closeTo(own, 0)]]);
});

test("a KiKit that fails, leaves markers or is stopped gives no panel to save", async () => {
  const { call, projectId, panels, pcb } = await demo("ecc83/ecc83-pp");
  const board = readFileSync(pcb, "utf8");
  await call("panel_set", { layout: { rows: 1, cols: 1 }, cuts: { type: "vcut" } });

  writeFileSync(
    pcb,
    board.replace(/generator_version "[^"]+"/, 'generator_version "99.0"').replace(/version \d+/, "version 20990101"),
  );
  const newer = await panels.build(projectId, null);
  expect(newer.findings.map(({ text }) => text)).toContainEqual(
    expect.stringMatching(/^KiKit failed: ecc83-pp\.kicad_pcb was saved by KiCad 99\.0; .* which cannot read it\./),
  );

  // A board is scored only straight across, and now the top edge falls by 0.02 mm, and then by 0.2 mm.
  const askew = (by: number) =>
    writeFileSync(pcb, board.replaceAll("(start 173.355 90.17)", `(start 173.355 ${90.17 + by})`));
  askew(0.02);
  expect(await panels.build(projectId, null)).toMatchObject({ ok: true, summary: { vcuts: 2 } });
  askew(0.2);
  const marked = await panels.build(projectId, null);
  expect(marked).toMatchObject({ ok: false, summary: { boards: 1 } });
  expect(marked.findings.map(({ text }) => text)).toContainEqual(
    expect.stringMatching(
      /^KiKit at \(-?[\d.]+, -?[\d.]+\) mm: Cannot perform V-Cut which is not horizontal or vertical/,
    ),
  );

  // KiCad loads no board with a word that it doesn't know.
  writeFileSync(pcb, board.replace("(paper ", "(unheard_of 1) $&"));
  expect(await call("panel_build", { save: true })).toMatch(
    /: failed in .*KiKit: .*Not saved: That build did not produce a usable panel\./s,
  );

  writeFileSync(pcb, board);
  vi.stubEnv("GAVROVESK_PANEL_WAIT_MS", "-1");
  const stop = new AbortController();
  const stopped = panels.build(projectId, null, stop.signal);
  expect(await call("panel_build")).toMatch(/^Building the panel: KiKit \(\d+ s so far\); the build goes on in Vesk\./);
  const cache = panels.cacheDir(projectId);
  await expect.poll(() => running(cache)).toHaveLength(1);
  stop.abort();
  const { ok, findings, files } = await stopped;
  expect([ok, files.pcb, findings.at(-1)!.text, running(cache)]).toEqual([
    false,
    undefined,
    expect.stringMatching(/^KiKit stopped \(SIGTERM\)\./),
    [],
  ]);
});

test("a missing KiKit is asked about, and installed only from a lock that has its hashes", async () => {
  vi.stubEnv("GAVROVESK_KIKIT_PATH", "");
  const { call, projectId, panels } = await demo("ecc83/ecc83-pp");
  expect(await panels.buildForPerson(projectId)).toMatchObject({ blocked: "kikit-missing" });
  expect(await call("panel_build")).toMatch(/^✗ KiKit is not installed for KiCad .* Ask the person;/);

  const home = scratch("home");
  const [kicad] = kikitHosts([KICAD]) as [KikitHost];
  await expect(installKikit(home, kicad, { lock: { ...KIKIT_LOCK, requirements: "" } })).rejects.toThrow(
    "has no package list for KiKit yet",
  );

  // This uv makes no virtual environments, so the packages go into a plain folder.
  const uv = join(home, "uv.sh");
  const script = `case $1 in --version) echo uv 9.9.9;; venv) exit 1;; pip) echo "$@" >${home}/asked; cat requirements.txt >>${home}/asked; ln -s ${KIKIT} "$6";; esac`;
  writeFileSync(uv, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv("GAVROVESK_UV", uv);
  vi.spyOn(console, "error").mockImplementationOnce(() => {});
  mkdirSync(join(home, `kikit/kicad-${kicad.major}/old`), { recursive: true });
  const options = { lock: { ...KIKIT_LOCK, requirements: "the test's own", build: "the test's own" } };
  const installing = installKikit(home, kicad, options);
  expect(installKikit(home, kicad, options)).toBe(installing);
  expect(await installing).toMatchObject({ version: KIKIT_PIN, venv: false });
  expect(readFileSync(join(home, "asked"), "utf8")).toMatch(/--require-hashes --no-deps .*\nthe test's own/);
  expect(
    readdirSync(join(home, "kikit"), { recursive: true }).filter((path) => /partial|old$/.test(`${path}`)),
  ).toEqual([]);
  const ready = { state: "ready", where: "vesk", note: null };
  expect((await findKikit(home, kicad.major, [KICAD])).status).toMatchObject(ready);

  // One that is too old hides no later one.
  const old = join(scratch("old"), "kikit");
  mkdirSync(old);
  writeFileSync(join(old, "__init__.py"), '__version__ = "1.7.0"');
  vi.stubEnv("GAVROVESK_KIKIT_PATH", dirname(old));
  expect((await findKikit(home, kicad.major, [KICAD])).status).toMatchObject(ready);
  expect((await findKikit(scratch("none"), kicad.major, [KICAD])).status).toMatchObject({
    state: "error",
    version: "1.7.0",
  });
});
