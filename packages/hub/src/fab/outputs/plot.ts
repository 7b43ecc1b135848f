// Has KiCad plot a board's Gerbers and drill files. A set with a layer missing or cut short must never pass for whole:
// kicad-cli that is killed, or finds the disk full, leaves the files that it had begun.

import { mkdir, readdir, writeFile } from "node:fs/promises";
import { basename, dirname, join, sep } from "node:path";
import { copperLayers } from "@gavrovesk/kicad/board";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import { keepingEdge } from "../../design/edgekept.js";
import { fillZones } from "../../design/refill.js";
import { isWholeExport } from "../../files/whole.js";
import { copyFile, readFile } from "../../files.js";
import { copyBeside } from "../../kicad/pcbnew.js";
import { type Kicad, majorOf } from "../../kicad/register.js";
import { cliFailure, kicadEnv } from "../../kicad/settings.js";
import { MB, type RunResult, run } from "../../run.js";
import type { Fab } from "../registry.js";
import { veskFinding } from "../rules.js";

/** By the ending: names hold the board's own layer names. Inner layers end in ".g1", ".g2" … */
export const GERBER_FILE = /\.(?:g[a-z0-9]{1,3}|gbrjob|drl)$/i;

const TECHNICAL_LAYERS = ["F.Paste", "B.Paste", "F.SilkS", "B.SilkS", "F.Mask", "B.Mask", "Edge.Cuts"];

const EXPORT_MS = 600_000;

export interface PlotJob {
  kicad: Kicad;
  fab: Fab;
  /** A scratch copy, which may be changed. */
  board: string;
  copperLayers: number;
  hasStackup: boolean;
  hasZones: boolean;
  /** Those of the texts that are plotted. */
  fonts: readonly string[];
  /** How far the zones stay from the edge, in mm, where the project has no rule for it. */
  gap: Promise<number | null>;
  /** A new folder for the files. */
  out: string;
  /** The settings folder for KiCad's Python. */
  configHome: string;
  signal: AbortSignal;
  tell(stage: string): void;
}

export interface FilledBoard {
  file: string;
  /** Why its zones are as they were last filled, if they are. */
  fault: string | null;
}

/** Reads the board with its zones filled as they are plotted: `filled` waits until they are. */
type ReadFills<Fills> = (filled: () => Promise<FilledBoard>) => Promise<Fills>;

/** Answers the names of the plotted files, in order. KiCad plots while the fills are read, and may be done before. */
export async function plot<Fills>(
  job: PlotJob,
  readFills: ReadFills<Fills>,
): Promise<{ names: string[]; findings: FabFinding[]; fills: Promise<Fills> }> {
  const { kicad, fab, out, tell } = job;
  await mkdir(out);
  const refills = majorOf(kicad) < 10 && job.hasZones;
  if (refills) tell("refilling zones");
  const findings = refills ? await refill(job) : [];
  tell("Gerbers and drill files");
  // Each loads the board first, which is most of the work for the drill files.
  const drilled = exported(job, [
    "drill",
    ...["--format", "excellon", "--drill-origin", "absolute", "--excellon-units", "mm"],
    ...["--excellon-zeros-format", "decimal", "--excellon-oval-format", "alternate"],
    ...(fab.outputs.drill.separate ? ["--excellon-separate-th"] : []),
  ]);
  const fillsToo = majorOf(kicad) >= 10;
  const ofLayers = async () => {
    const filled = fillsToo ? await toFill(job, drilled) : async () => ({ file: job.board, fault: null });
    const fills = readFills(filled);
    const layers = await exported(job, [
      "gerbers",
      ...(fab.outputs.gerber.x2 ? [] : ["--no-x2"]),
      ...["--no-netlist", "--subtract-soldermask", "--precision", "6"],
      ...(fillsToo ? ["--check-zones"] : []),
      ...["--layers", [...copperLayers(job.copperLayers), ...TECHNICAL_LAYERS].join(",")],
    ]);
    return { layers, fills };
  };
  const [{ layers: gerbers, fills }, drill] = await Promise.all([
    fillsToo ? keepingEdge(job.board, ofLayers, job.gap) : ofLayers(),
    drilled,
  ]);
  findings.push(...otherFonts(gerbers.stderr, job.fonts));
  const names = (await readdir(out)).filter((name) => GERBER_FILE.test(name)).sort();
  const isDrill = (name: string) => /\.drl$/i.test(name);
  const plots = names.filter((name) => !isDrill(name));
  await requireWhole(job, "Gerber export", gerbers, plots, /\.gtl$/i);
  await requireWhole(job, "Drill export", drill, names.filter(isDrill), /./);
  const jobs = plots.filter((name) => /\.gbrjob$/i.test(name));
  await Promise.all(jobs.map((name) => asSetUp(join(out, name), job.hasStackup)));
  return { names, findings, fills };
}

/**
 * KiCad 10 fills the zones for the plots in its memory alone. For their reading it fills those of a copy, by the same
 * rules, once the drill files are made: on a large board each KiCad takes gigabytes.
 */
async function toFill(
  { kicad, board, hasZones, out, configHome, gap, signal }: PlotJob,
  drilled: Promise<unknown>,
): Promise<() => Promise<FilledBoard>> {
  if (!hasZones) return async () => ({ file: board, fault: null });
  const [folder, pcb] = [join(dirname(out), "filled"), basename(board)];
  const file = join(folder, pcb);
  await mkdir(folder);
  await Promise.all([copyFile(board, file), copyBeside(board, folder)]);
  return async () => {
    await drilled;
    const job = { folder, pcb, major: majorOf(kicad), kicad, pcbnew: null, configHome, gap };
    return { file, fault: await fillZones(job, signal) };
  };
}

/**
 * Takes out of a job file what the board's setup doesn't say. To a fab the finish "None" is bare copper; KiCad writes it
 * for every board whose setup names none. For one without a stackup it makes one up, with other copper than is ordered.
 */
async function asSetUp(path: string, hasStackup: boolean): Promise<void> {
  const job = JSON.parse((await readFile(path)).toString());
  const isUnfinished = job.GeneralSpecs?.Finish === "None";
  if (!isUnfinished && hasStackup) return;
  if (isUnfinished) delete job.GeneralSpecs.Finish;
  if (!hasStackup) delete job.MaterialStackup;
  await writeFile(path, `${JSON.stringify(job, null, 2)}\n`);
}

/**
 * KiCad plots a text in another font where this computer lacks the text's own, though the
 * board file holds its outlines.
 */
function otherFonts(said: string, plotted: readonly string[]): FabFinding[] {
  const swaps = [...said.matchAll(/Font '([^']+)' not found; substituting '([^']+)'/g)];
  return [...new Map(swaps.map(([, font, by]) => [font!, by!]))].flatMap(([font, by]) => {
    if (!plotted.includes(font)) return [];
    const text = `This computer lacks the font “${font}”: KiCad plotted its texts in “${by}”, wider or narrower than drawn`;
    const way = "Install the font and write the files again, or look at the silkscreen in them";
    return veskFinding("F-outputs", "outputs", "warning", `${text}. ${way}.`, `Font missing: ${font}`);
  });
}

/** KiCad 9 plots zones as they were last filled, or empty, and says nothing. */
async function refill({ kicad, board, configHome, gap, signal }: PlotJob): Promise<FabFinding[]> {
  const by = { major: majorOf(kicad), kicad, pcbnew: kicad, configHome, gap };
  const failure = await fillZones({ folder: dirname(board), pcb: basename(board), ...by }, signal);
  if (failure === null) return [];
  const text = `Zones were not refilled: ${failure}. Refill them in KiCad before plotting.`;
  return [veskFinding("F-zones", "outputs", "warning", text)];
}

async function exported({ kicad, board, out, signal }: PlotJob, args: string[]): Promise<RunResult> {
  const options = { cwd: dirname(out), env: await kicadEnv(kicad), timeoutMs: EXPORT_MS, maxBuffer: 64 * MB, signal };
  return run(kicad.cli, ["pcb", "export", ...args, "-o", out + sep, board], options);
}

/** Fails unless an export has left whole files, `expected` among them. */
async function requireWhole(
  { kicad, board, out }: PlotJob,
  what: string,
  { error, stderr }: RunResult,
  names: readonly string[],
  expected: RegExp,
): Promise<void> {
  const whole = await Promise.all(names.map((name) => isWholeExport(join(out, name))));
  const cut = names.find((_, i) => !whole[i]);
  if (!error && !cut && names.some((name) => expected.test(name))) return;
  // KiCad's own last words go before ours, but it has none for a full disk.
  const why = !error && cut ? `${cut} lacks its end: the disk may be full` : `${error?.message ?? ""}\n${stderr}`;
  throw new Error(await cliFailure(what, why, board, kicad));
}
