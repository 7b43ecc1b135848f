// Short scripts of ours in KiCad's own Python, for what only KiCad can answer: which net classes a net ends up in, or
// how a zone fills. They work on a scratch copy of the board with its project file and design rules.

import { mkdir, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { copyFile, nullIfMissing, readTextOrNull } from "../files.js";
import { MB, run } from "../run.js";
import { besideEnv } from "./register/around.js";
import type { Kicad } from "./register.js";
import { inScratchFolder } from "./scratch.js";

export interface PythonResult {
  /** -1 when the run failed without an exit code. */
  code: number;
  out: string;
  err: string;
  crashed?: true;
}

/** A board of 70 MB takes minutes on a busy machine. */
const TIMEOUT_MS = 600_000;

/** Runs a script in a KiCad's Python and in its own folder, with KiCad's settings in `configHome`. Never fails. */
export async function runPcbnew(
  { python }: Kicad,
  script: string,
  args: readonly string[],
  configHome: string,
  signal?: AbortSignal,
): Promise<PythonResult> {
  if (!python) return { code: -1, out: "", err: "this KiCad has no Python that imports pcbnew" };
  // Isolated, without bytecode in KiCad's folders; isolated Python ignores the variable that sets its encoding.
  const result = await run(python, ["-I", "-B", "-X", "utf8", script, ...args], {
    cwd: dirname(script),
    env: { ...besideEnv(python), KICAD_CONFIG_HOME: configHome },
    timeoutMs: TIMEOUT_MS,
    maxBuffer: 64 * MB,
    signal,
  });
  const { code, stdout, stderr, error, crashed } = result;
  return { code, out: stdout, err: stderr || (error?.message ?? ""), ...(crashed && { crashed }) };
}

/**
 * Prints each net's name, a tab and its classes, with the patterns and assignments of the
 * project file beside the board.
 */
const CLASSES_PY = `import sys
import pcbnew

board = pcbnew.LoadBoard(sys.argv[1])
nets = board.GetNetInfo().NetsByName().values()
lines = ["%s\\t%s\\n" % (net.GetNetname(), net.GetNetClassName()) for net in nets if net.GetNetname()]
sys.stdout.write("".join(sorted(lines)))
`;

/**
 * Each net's classes as KiCad resolves them, highest priority first; null when it can't tell. `board` and `pro` are
 * texts to use instead of the files'.
 */
export async function boardClasses(
  kicad: Kicad | null,
  root: string,
  pcb: string,
  configHome: string,
  instead: { board?: string | Uint8Array; pro?: string } = {},
): Promise<Map<string, string[]> | null> {
  if (!kicad?.python) return null;
  return inScratchFolder(kicad, "gavrovesk-pcbnew-", async (folder) => {
    const board = join(folder, basename(pcb));
    await (instead.board === undefined ? copyFile(join(root, pcb), board) : writeFile(board, instead.board));
    await copyBeside(join(root, pcb), folder);
    if (instead.pro !== undefined) await writeFile(board.replace(/\.kicad_pcb$/, ".kicad_pro"), instead.pro);
    const script = join(folder, "classes.py");
    await writeFile(script, CLASSES_PY);
    await mkdir(configHome, { recursive: true }).catch(() => {});
    const { code, out } = await runPcbnew(kicad, script, [board], configHome);
    return code === 0 ? classesIn(out) : null;
  });
}

const SAVED_PY = `import sys
import pcbnew

pcbnew.SaveBoard(sys.argv[2], pcbnew.LoadBoard(sys.argv[1]))
`;

/**
 * A board's text as a KiCad saves it that has loaded it and changed nothing: each writes some of an older one's board
 * otherwise. Undefined when it can't tell.
 */
export async function savedAnew(kicad: Kicad, text: string, configHome: string): Promise<string | undefined> {
  return inScratchFolder(kicad, "gavrovesk-pcbnew-", async (folder) => {
    const [board, saved, script] = ["board.kicad_pcb", "saved.kicad_pcb", "save.py"].map((name) => join(folder, name));
    await writeFile(board!, text);
    await writeFile(script!, SAVED_PY);
    await mkdir(configHome, { recursive: true }).catch(() => {});
    const { code } = await runPcbnew(kicad, script!, [board!, saved!], configHome);
    return code === 0 ? ((await readTextOrNull(saved!)) ?? undefined) : undefined;
  });
}

/** Copies what tells how KiCad reads a board, its project file and its design rules, into another folder. */
export async function copyBeside(board: string, folder: string): Promise<void> {
  const stem = basename(board, ".kicad_pcb");
  for (const name of [`${stem}.kicad_pro`, `${stem}.kicad_dru`])
    await copyFile(join(dirname(board), name), join(folder, name)).catch(nullIfMissing);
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
