// Short scripts of ours in KiCad's own Python, for what only KiCad can answer: which net classes a net ends up in, or how
// a zone fills. They work on a scratch copy of the board with its project file and design rules.

import { copyFile, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { pathWith } from "../env.js";
import { nullIfMissing, scratchRm } from "../files.js";
import { MB, run } from "../run.js";
import { type KicadInstall, kicadFor, kicadInstalls } from "./installs.js";

let installs: Promise<KicadInstall[]> | undefined;

/** The KiCad that reads boards of that major version: its own, else the newest. One installed later is seen after a restart. */
export async function pcbnewFor(major: number): Promise<KicadInstall | null> {
  installs ??= kicadInstalls().catch(() => []);
  return kicadFor(await installs, major);
}

/**
 * Copies a board (relative to `root`) with its project file and design rules into a new folder, with `text` as the
 * board's when given. The caller removes the folder (`scratchRm`).
 */
export async function scratchProject(
  root: string,
  pcb: string,
  text?: string | Uint8Array,
): Promise<{ folder: string; board: string }> {
  const folder = await mkdtemp(join(tmpdir(), "gavrovesk-pcbnew-"));
  try {
    const from = join(root, pcb);
    const stem = basename(pcb, ".kicad_pcb");
    for (const ending of [".kicad_pro", ".kicad_dru"])
      await copyFile(join(dirname(from), stem + ending), join(folder, stem + ending)).catch(nullIfMissing);
    const board = join(folder, basename(pcb));
    await (text === undefined ? copyFile(from, board) : writeFile(board, text));
    return { folder, board };
  } catch (error) {
    await rm(folder, scratchRm());
    throw error;
  }
}

export interface PythonResult {
  /** -1 when the run failed without an exit code. */
  code: number;
  out: string;
  err: string;
}

/** Runs a script in a KiCad's Python, with KiCad's settings in `configHome`. Never fails. */
export async function runPcbnew(
  { bin, python }: KicadInstall,
  script: string,
  args: readonly string[],
  cwd: string,
  configHome: string,
  timeoutMs = 120_000,
): Promise<PythonResult> {
  const env = process.platform === "win32" ? pathWith(process.env, [bin]) : process.env;
  // Isolated, without bytecode in KiCad's folders; isolated Python ignores the variable that sets its encoding.
  const result = await run(python, ["-I", "-B", "-X", "utf8", script, ...args], {
    cwd,
    env: { ...env, KICAD_CONFIG_HOME: configHome },
    timeoutMs,
    maxBuffer: 64 * MB,
  });
  return { code: result.code, out: result.stdout, err: result.stderr || (result.error?.message ?? "") };
}

/** Prints each net's name, a tab and its classes, with the patterns and assignments of the project file beside the board. */
const CLASSES_PY = `import sys
import pcbnew

board = pcbnew.LoadBoard(sys.argv[1])
nets = board.GetNetInfo().NetsByName().values()
lines = ["%s\\t%s\\n" % (net.GetNetname(), net.GetNetClassName()) for net in nets if net.GetNetname()]
sys.stdout.write("".join(sorted(lines)))
`;

/**
 * Each net's classes as KiCad resolves them, highest priority first; null when no KiCad can tell. `board` and `pro` are
 * texts to use instead of the files'.
 */
export async function boardClasses(
  root: string,
  pcb: string,
  major: number,
  configHome: string,
  instead: { board?: string | Uint8Array; pro?: string } = {},
): Promise<Map<string, string[]> | null> {
  const kicad = await pcbnewFor(major);
  if (!kicad) return null;
  const { folder, board } = await scratchProject(root, pcb, instead.board);
  try {
    if (instead.pro !== undefined) await writeFile(board.replace(/\.kicad_pcb$/, ".kicad_pro"), instead.pro);
    const script = join(folder, "classes.py");
    await writeFile(script, CLASSES_PY);
    await mkdir(configHome, { recursive: true }).catch(() => {});
    const { code, out } = await runPcbnew(kicad, script, [board], folder, configHome);
    return code === 0 ? classesIn(out) : null;
  } finally {
    await rm(folder, scratchRm());
  }
}

function classesIn(lines: string): Map<string, string[]> {
  const classes = new Map<string, string[]>();
  for (const line of lines.split(/\r?\n/)) {
    const tab = line.indexOf("\t");
    if (tab < 1) continue;
    const names = line.slice(tab + 1).split(",");
    classes.set(
      line.slice(0, tab),
      names.map((name) => name.trim()).filter((name) => name !== ""),
    );
  }
  return classes;
}
