// One build of a panel, in a folder of its own in the cache: KiKit makes it from a copy of the board, KiCad refills its
// zones, checks and draws it. What KiKit or KiCad fail at is a finding of the build's record, and never thrown.

import { randomUUID } from "node:crypto";
import { mkdir, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { PanelBuild, PanelSettings } from "@gavrovesk/protocol/wire/panel";
import { keepFromEdge, keepingEdge, keptGap } from "../design/edgekept.js";
import { REFILL_PY } from "../design/refill.js";
import type { Fab } from "../fab/registry.js";
import { SEVERITY_RANK, veskFinding } from "../fab/rules.js";
import { fabThread } from "../fab/thread.js";
import { copyFile, exists, nullIfMissing, readFileSync, replaceJson, scratchRm, sha256 } from "../files.js";
import { DRC_REPORT } from "../kicad/export.js";
import type { Kicad } from "../kicad/register.js";
import { cliFailure, kicadEnv, neededFor } from "../kicad/settings.js";
import { againIfCrashed, MB } from "../run.js";
import { dataPath } from "../shipped/data.js";
import { VESK } from "../shipped/version.js";
import { named } from "../threads.js";
import { runQuiet } from "../uv.js";
import { buildFile, listBuilds, prune, writeBuild } from "./cache.js";
import { copyAngles } from "./edges.js";
import type { PanelFacts } from "./facts.js";
import type * as jobs from "./jobs.js";
import { kikitErrors, kikitFinding, linesOf } from "./kikit/errors.js";
import { type KikitEnv, kikitEnv } from "./kikit.js";
import { planPanel } from "./plan.js";
import { bareLengths, hasFullTabs, kikitPreset, type Preset, unknownKeys } from "./preset.js";
import type { BoardReading } from "./reading.js";
import { panelName } from "./settings.js";
import { exactSha } from "./source.js";
import { BENT, BITTEN, PIECES } from "./tabs.js";

export const JOBS = import.meta.resolve("./jobs.js");

const LIMIT_MS = { python: 900_000, drc: 600_000, render: 300_000 };
/**
 * And so much longer for each MB of the panel's boards: KiCad needs minutes for large ones, and more on a busy machine.
 */
const LONGER_MS = 10_000;
const GRACE_MS = 5000;
const PLAIN = "plain";

/** Ours, which run in KiKit's Python, by name. */
const SCRIPTS = new Map(["vesk_kikit.py", "vesk_tabs.py"].map((name) => [name, readFileSync(dataPath(name), "utf8")]));

/** The hash of them all: other ones may make a panel in another way. */
export const SCRIPTS_SHA = sha256([...SCRIPTS.values()].join("\0"));

export interface BuildStep {
  /** From 1. */
  step: number;
  of: number;
  what: string;
}

export interface BuildInput {
  board: BoardReading & { facts: PanelFacts };
  settings: PanelSettings;
  fab: Fab;
  cacheDir: string;
  /** By the log's clock. */
  now(): number;
  kicad: Kicad;
  kikit: { env: KikitEnv; version: string };
  signal?: AbortSignal | undefined;
  onProgress?(step: BuildStep): void;
}

interface Build extends BuildInput {
  folder: string;
  record: PanelBuild;
  /** The board's copy, and the panel. */
  source: string;
  pcb: string;
  /** The board's `keptGap`. */
  gap: number | null;
  /** The panel as KiCad checks and draws it. */
  plain: string;
  /** Whether KiCad has filled the zones of both. */
  filled: boolean;
  /** What its size adds to each time limit. */
  longerMs: number;
}

/** A good build of the same board and settings is answered again, and becomes the newest. */
export async function buildPanel(input: BuildInput): Promise<PanelBuild> {
  const { board, settings, fab, cacheDir, kicad, kikit } = input;
  const plan = planPanel(board.facts, settings, fab);
  const { width, height, anchor } = board.facts;
  const tabs = plan.tabs && { width, height, anchor, angles: copyAngles(settings.layout), tabs: plan.tabs.placed };
  const plugin = tabs ? "VeskTabs" : hasFullTabs(settings) && "VeskFullTabs";
  const presetFor = (folder: string) =>
    kikitPreset(settings, {
      sourceTolerance: plan.sourceTolerance,
      tabsPlugin: plugin ? { code: `${join(folder, "vesk_tabs.py")}.${plugin}`, arg: join(folder, "tabs.json") } : null,
      refillZones: false,
    });
  const { sha: sourceSha, exact, rules } = board.src;
  const made = { sourceSha, settings, fab: fab.id };
  // Another Vesk may finish a panel in another way, and find other faults in it.
  const versions = { kikit: kikit.version, kicad: kicad.version, vesk: VESK, scripts: SCRIPTS_SHA };
  // DRC goes by more of the project file than the panel does.
  const all = { ...made, exact, preset: presetFor("<build>"), tabs, ...versions };
  const key = sha256(JSON.stringify(all)).slice(0, 24);
  const known = await reused(input, key);
  if (known) return known;

  const began = Date.now();
  const id = `${new Date(began).toISOString().slice(0, 19).replace(/[-:]/g, "").replace("T", "-")}-${randomUUID().slice(0, 6)}`;
  const folder = join(cacheDir, id);
  const blank = { seconds: 0, summary: null, drc: null, findings: [...plan.findings], log: null };
  const record: PanelBuild = {
    id,
    at: input.now(),
    key,
    ok: false,
    ...made,
    ...versions,
    rules,
    ...blank,
    files: { preset: "preset.json" },
  };
  const pcb = join(folder, "out", `${panelName(settings, board.src.pcb)}.kicad_pcb`);
  const source = await copySource(board, folder);
  const { rows, cols } = settings.layout;
  const longerMs = (LONGER_MS * rows * cols * (await stat(source)).size) / MB;
  const gap = await keptGap(source);
  const build = { ...input, folder, record, source, pcb, gap, plain: pcb, filled: false, longerMs };
  if (await writePreset(build, presetFor(folder), tabs)) await runSteps(build);

  record.seconds = Math.round((Date.now() - began) / 100) / 10;
  writeBuild(cacheDir, record);
  // A folder that is in use goes with the next build.
  await prune(cacheDir).catch(() => {});
  return record;
}

async function reused({ cacheDir, now }: BuildInput, key: string): Promise<PanelBuild | null> {
  const builds = await listBuilds(cacheDir);
  // One that KiCad could not fill or check is tried again: that may have been for a reason that passes.
  const whole = ({ ok, drc, findings }: PanelBuild) =>
    ok && drc !== null && !findings.some(({ rule }) => rule === "F-zones");
  const build = builds.find((one) => one.key === key && whole(one));
  if (!build || !(await exists(buildFile(cacheDir, build, "pcb")!))) return null;
  if (build !== builds[0]) {
    build.at = now();
    writeBuild(cacheDir, build);
  }
  return { ...build, reused: true };
}

/** Answers the path of the board's copy, which is the very board that was planned for. */
async function copySource({ src }: BoardReading, folder: string): Promise<string> {
  const copies = join(folder, "src");
  for (const sub of [copies, join(folder, "out")]) await mkdir(sub, { recursive: true });
  for (const file of [src.pcb, src.pro, src.dru]) if (file) await copyFile(file, join(copies, basename(file)));
  const copy = join(copies, basename(src.pcb));
  if ((await exactSha(copy)) === src.exact) return copy;
  await rm(folder, scratchRm());
  throw new Error("The board changed as the build began: build the panel again.");
}

/** False for a preset that KiKit would misread. */
async function writePreset({ folder, record, kikit }: Build, preset: Preset, tabs: object | null): Promise<boolean> {
  const [unknown, bare] = [unknownKeys(preset).join(", "), bareLengths(preset).join(", ")];
  if (unknown || bare) {
    const text = unknown
      ? `KiKit ${kikit.version} does not know these preset keys: ${unknown}.`
      : `Lengths without units: ${bare}.`;
    record.findings.push(veskFinding("F-preset", "built", "error", text));
    return false;
  }
  replaceJson(join(folder, "preset.json"), preset);
  // Written anew, since a packaged application keeps its data in an archive.
  for (const [name, script] of SCRIPTS) await writeFile(join(folder, name), script);
  if (tabs) replaceJson(join(folder, "tabs.json"), tabs);
  return true;
}

async function runSteps(build: Build): Promise<void> {
  const { record, signal, onProgress } = build;
  const later = Object.entries({ "refilling zones": refill, DRC: check, "rendering the top": render });
  const of = later.length + 1;
  onProgress?.({ step: 1, of, what: "KiKit" });
  const clean = await panelize(build);
  if (!record.files.pcb) return;
  for (const [i, [what, step]] of later.entries()) {
    if (signal?.aborted) break;
    onProgress?.({ step: i + 2, of, what });
    await step(build);
  }
  await rm(join(build.folder, PLAIN), scratchRm());
  if (signal?.aborted) record.findings.push(kikitFinding("The build was stopped."));
  else record.ok = clean;
}

async function python({ kikit: { env }, folder, signal, longerMs }: Build, ...args: string[]) {
  const options = {
    cwd: folder,
    env: await kikitEnv(env),
    timeoutMs: LIMIT_MS.python + longerMs,
    graceMs: GRACE_MS,
    signal,
  };
  return againIfCrashed(() => runQuiet(env.python, args, options));
}

async function kicadCli({ kicad, signal, longerMs }: Build, limitMs: number, args: readonly string[], board: string) {
  return runQuiet(kicad.cli, ["pcb", ...args, board], {
    cwd: dirname(board),
    env: await kicadEnv(kicad),
    timeoutMs: limitMs + longerMs,
    graceMs: GRACE_MS,
    signal,
  });
}

/** Whether KiKit ended well. The record names the panel when there is one to go on with. */
async function panelize(build: Build): Promise<boolean> {
  const { folder, record, source, pcb, gap } = build;
  const [preset, resolved] = [join(folder, "preset.json"), join(folder, "resolved.json")];
  const { code, signal, stdout, stderr } = await python(
    build,
    "vesk_kikit.py",
    `${gap ?? 0}`,
    "panelize",
    "-p",
    preset,
    "-d",
    resolved,
    source,
    pcb,
  );
  await writeFile(join(folder, "kikit.log"), `${stdout}\n${stderr}`);
  let failure = { fatal: false, findings: [] as FabFinding[] };
  if (code !== 0) {
    const lines = linesOf(stderr);
    record.log = lines
      .filter((line) => !line.includes("Debug: Adding duplicate"))
      .slice(-12)
      .join("\n");
    // KiKit writes a stub of the board as it starts, so a file says nothing of how far it came.
    const stopped = kikitFinding(`KiKit stopped (${signal}). ${lines.slice(-2).join(" ")}`.trim());
    failure = signal ? { fatal: true, findings: [stopped] } : kikitErrors(stderr);
  }
  const kicad = build.kikit.env.kicad ?? build.kicad;
  if (failure.fatal && (await neededFor(source, kicad)))
    failure.findings = [kikitFinding(await cliFailure("KiKit", stderr, source, kicad))];
  record.findings.push(...failure.findings);
  if (failure.fatal) return false;
  if (!(await exists(pcb))) {
    if (code === 0) record.findings.push(kikitFinding("KiKit finished without writing the panel."));
    return false;
  }
  const stem = `out/${basename(pcb, ".kicad_pcb")}`;
  const written = {
    pcb: `${stem}.kicad_pcb`,
    pro: `${stem}.kicad_pro`,
    dru: `${stem}.kicad_dru`,
    resolved: "resolved.json",
  };
  for (const [role, file] of Object.entries(written))
    if (await exists(join(folder, file))) record.files[role as keyof typeof written] = file;
  await fabThread.call(JOBS, named<typeof jobs.finishFile>("finishFile"), [pcb]);
  return code === 0;
}

/** KiCad 9's kicad-cli can't refill zones, and KiCad 10's also draws the teardrops anew. */
async function refill(build: Build): Promise<void> {
  const script = join(build.folder, "refill.py");
  await writeFile(script, REFILL_PY);
  const { pcb, source, gap } = build;
  // For good, since the panel is filled anew for its order files, and its edges are drawn in another width.
  if (gap !== null) await keepFromEdge(pcb, gap);
  const fill = (board: string) => python(build, script, board);
  // The board's too, since what its stale fills hide is no fault of the panel's.
  const ofBoard = keepingEdge(source, () => fill(source), Promise.resolve(gap));
  const [{ code, signal, stderr }, own] = await Promise.all([fill(pcb), ofBoard]);
  build.filled = code === 0 && own.code === 0;
  if (code === 0) return;
  const reason = linesOf(stderr).findLast((line) => !line.includes("Debug:")) || `exit ${code ?? signal}`;
  const text = `Zones were not refilled: ${reason}. Refill them in KiCad before plotting.`;
  build.record.findings.push(veskFinding("F-zones", "built", "warning", text));
}

const PLANNED: ReadonlySet<string | null> = new Set(["P-40", "F-tabs", BENT, BITTEN, PIECES]);

async function check(build: Build): Promise<void> {
  const { folder, record, pcb, source, board, settings, fab, kicad } = build;
  if (settings.cuts.type === "vcut") build.plain = await withoutCuts(build);
  const files = {
    pcb,
    board: build.filled ? source : null,
    drc: join(folder, "drc.json"),
    boardDrc: join(folder, "board-drc.json"),
  };
  const drc = (of: string, report: string) => kicadCli(build, LIMIT_MS.drc, ["drc", ...DRC_REPORT, "-o", report], of);
  const [{ stderr }] = await Promise.all([drc(build.plain, files.drc), drc(source, files.boardDrc)]);
  if (build.signal?.aborted) return;
  const { summary, findings, classified } = await fabThread.call(
    JOBS,
    named<typeof jobs.inspectPanel>("inspectPanel"),
    [files, { copied: board.copied, fitted: board.fitted, facts: board.facts }, settings, fab],
  );
  record.summary = summary;
  // The plan has judged the panel's size, the tabs that it places and what they hold already.
  const planned = (rule: string | null) =>
    Math.max(-1, ...record.findings.filter((one) => one.rule === rule).map(({ severity }) => SEVERITY_RANK[severity]));
  const news = findings.filter(({ rule, severity }) => !PLANNED.has(rule) || SEVERITY_RANK[severity] > planned(rule));
  record.findings.push(...news, ...(classified?.findings ?? []));
  if (classified) {
    record.drc = classified.drc;
    record.files.drc = basename(files.drc);
  } else record.findings.push(veskFinding("F-drc", "drc", "warning", await cliFailure("DRC", stderr, pcb, kicad)));
}

/** A build is good without its picture. */
async function render(build: Build): Promise<void> {
  const { width, height } = build.record.summary!;
  const high = Math.min(2400, Math.max(400, Math.round((1600 * height) / Math.max(1, width))));
  const picture = join(build.folder, "preview-top.png");
  const look = ["--side", "top", "--quality", "basic", "--background", "opaque", "-w", "1600", "-h", `${high}`];
  const { code } = await kicadCli(build, LIMIT_MS.render, ["render", ...look, "-o", picture], build.plain);
  if (code === 0 && (await exists(picture))) build.record.files.preview = basename(picture);
}

/** KiCad takes V-cuts for edges of the board: it would neither draw the cut-outs nor find a fault in the outline. */
async function withoutCuts({ folder, pcb }: Build): Promise<string> {
  const copy = join(folder, PLAIN, basename(pcb));
  await mkdir(dirname(copy));
  await fabThread.call(JOBS, named<typeof jobs.copyUncut>("copyUncut"), [pcb, copy]);
  for (const kind of ["pro", "dru"])
    await copyFile(pcb.replace(/pcb$/, kind), copy.replace(/pcb$/, kind)).catch(nullIfMissing);
  return copy;
}
