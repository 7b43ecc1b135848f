// What the tests need of the real KiCad: its demo projects, throw-away copies of them, its command-line tool and its
// Python. Everything here runs in the place where KiCad is installed (see scripts/kicad-root).
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import type { Readable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll } from "vitest";

export { random } from "./random.mjs";

export const DEMOS = "/usr/share/kicad/demos";
export const SYMBOLS = "/usr/share/kicad/symbols";
export const FOOTPRINTS = "/usr/share/kicad/footprints";

/** How often a random test tries; GAVROVESK_ROUNDS raises it for a long run by hand. */
export const rounds = (usual: number) => Number(process.env.GAVROVESK_ROUNDS ?? usual);

const made: string[] = [];
const started: ChildProcess[] = [];

// Registered as the module is loaded: what a running test registers is never called.
afterAll(() => {
  for (const child of started.splice(0).reverse()) {
    if (child.pid === undefined) continue;
    child.kill("SIGKILL");
    // A KiCad that is killed leaves it behind, and every hub on this computer would go on trying it.
    rmSync(`/tmp/kicad/api-${child.pid}.sock`, { force: true });
  }
  for (const dir of made.splice(0)) rmSync(dir, { recursive: true, force: true, maxRetries: 5 });
});

/** A new folder that is gone after the test file. */
export function scratch(name = "test"): string {
  const dir = mkdtempSync(join(tmpdir(), `vesk-${name}-`));
  made.push(dir);
  return dir;
}

/** A throw-away copy of a demo project's folder. */
export function copyOf(demo: string): string {
  const from = join(DEMOS, demo);
  const to = join(scratch("demo"), basename(demo));
  cpSync(from, to, { recursive: true });
  return to;
}

/** Prints a line on a board, as somebody who changes it: with other spaces or notes alone it is the same to a fab. */
export function drawOn(board: string): void {
  const line = `(gr_line (start 0 0) (end 1 0) (stroke (width 0.1) (type solid)) (layer "F.SilkS") (uuid "${randomUUID()}"))`;
  writeFileSync(board, readFileSync(board, "utf8").replace(/\)\s*$/, `\t${line}\n)\n`));
}

/** Every file below a folder with the given ending, in plain order. */
export function filesBelow(root: string, ending: string): string[] {
  if (!existsSync(root)) return [];
  return readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith(ending))
    .map((entry) => join(entry.parentPath, entry.name))
    .sort();
}

/** The demo boards but the largest, which KiCad itself needs minutes for. */
export const demoBoards = () => filesBelow(DEMOS, ".kicad_pcb").filter((file) => statSync(file).size < 2e7);

/** Runs a program and answers its standard output; fails with what it said on its error output. */
export function tool(program: string, args: string[], options: { cwd?: string; input?: string } = {}): string {
  return execFileSync(program, args, {
    encoding: "utf8",
    maxBuffer: 1 << 30,
    stdio: ["pipe", "pipe", "pipe"],
    ...options,
  });
}

export const kicadCli = (...args: string[]) => tool("kicad-cli", args);

export const kicadMajor = () => Number.parseInt(kicadCli("version"), 10);

/** Debian's KiCad 10 calls a method that its iterators lack, in `GetTracks` and `GetDrawings`. */
const ITERATES = "pcbnew.SwigPyIterator.next = pcbnew.SwigPyIterator.__next__";

/** Runs a script in KiCad's Python; `pcbnew`, `json` and `sys` are imported, and what it prints is answered. */
export function pcbnew(script: string, ...args: string[]): string {
  const file = join(scratch("python"), "script.py");
  writeFileSync(file, `import json, sys\nimport pcbnew\n${ITERATES}\n${script}`);
  const run = () => tool("python3", [file, ...args]);
  try {
    return run();
  } catch (error) {
    // Its zone filler does so now and then, on a board that it fills the next time.
    if ((error as { signal?: string }).signal === "SIGSEGV") return run();
    throw error;
  }
}

/** What KiCad makes of boards' Edge.Cuts, in mm²: the board without its cut-outs, and its largest outline. */
export function outlineAreas(files: string[]): { board: number; largest: number }[] {
  const script = `
areas = []
for file in sys.argv[1:]:
    shape = pcbnew.SHAPE_POLY_SET()
    infer = [False] if pcbnew.Version().startswith("10") else []
    pcbnew.LoadBoard(file).GetBoardPolygonOutlines(shape, *infer)
    outlines = [shape.Outline(i).Area() for i in range(shape.OutlineCount())]
    areas.append({"board": shape.Area() / 1e12, "largest": max(outlines, default=0) / 1e12})
print(json.dumps(areas))
`;
  return JSON.parse(pcbnew(script, ...files));
}

/** The text of a new board as this KiCad saves it, with a net table of these nets where it keeps one (KiCad 9). */
export function emptyBoard(copper = 2, nets: string[] = []): string {
  const file = join(scratch("board"), "empty.kicad_pcb");
  const script = `
board = pcbnew.BOARD()
board.SetCopperLayerCount(int(sys.argv[2]))
pcbnew.SaveBoard(sys.argv[1], board, True)
`;
  pcbnew(script, file, String(copper));
  const table = nets.map((net, i) => `\n\t(net ${i + 1} ${JSON.stringify(net)})`).join("");
  return readFileSync(file, "utf8").replace('\t(net 0 "")', (none) => none + table);
}

/** KiCad's netlist of a root sheet, as the text of its S-expression export. */
export function netlistText(sheet: string): string {
  const out = join(scratch("netlist"), "out.net");
  kicadCli("sch", "export", "netlist", "--format", "kicadsexpr", "-o", out, sheet);
  return readFileSync(out, "utf8");
}

/**
 * Opens a file in a KiCad editor ("pcbnew", "eeschema" or "kicad") on a screen and with settings of its own, and
 * answers once the editor has locked the file. It is killed after the test file. `common` is its `kicad_common.json`.
 */
export async function openEditor(
  program: string,
  file: string,
  options: { api?: boolean; common?: object } = {},
): Promise<ChildProcess> {
  const home = scratch("editor");
  const settings = join(home, "kicad", `${kicadMajor()}.0`);
  mkdirSync(settings, { recursive: true });
  // Without these an editor asks its questions first, and its API stays "not ready".
  for (const table of ["sym-lib-table", "fp-lib-table"])
    cpSync(`/usr/share/kicad/template/${table}`, join(settings, table));
  writeFileSync(join(settings, "design-block-lib-table"), "(design_block_lib_table (version 7))\n");
  writeFileSync(
    join(settings, "kicad_common.json"),
    JSON.stringify({
      ...(options.common ?? { api: { enable_server: options.api ?? false } }),
      do_not_show_again: { data_collection_prompt: true, update_check_prompt: true },
    }),
  );

  const env = {
    ...process.env,
    DISPLAY: await virtualScreen(),
    HOME: home,
    KICAD_CONFIG_HOME: join(home, "kicad"),
    // There it looks whether another one runs, and asks first if so; its API's socket lies there, too.
    ...(!options.api && !options.common && { TMPDIR: home }),
  };
  const editor = spawn(program, [file], { stdio: "ignore", env });
  started.push(editor);
  screens.set(editor, env);
  const lock = join(dirname(file), `~${basename(file)}.lck`);
  while (!existsSync(lock)) {
    if (editor.exitCode !== null) throw new Error(`${program} ended with ${editor.exitCode} before it opened ${file}`);
    await wait(100);
  }
  return editor;
}

/** Starts a screen that nobody sees, until the test file ends; answers its name for DISPLAY. */
export async function virtualScreen(): Promise<string> {
  // By default it starts anew once its last program has gone, and shuts out one that has just come.
  const screen = spawn("Xvfb", ["-noreset", "-displayfd", "3", "-screen", "0", "1280x1024x24"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  started.push(screen);
  const [display] = await once(screen.stdio[3] as Readable, "data");
  return `:${String(display).trim()}`;
}

const screens = new WeakMap<ChildProcess, NodeJS.ProcessEnv>();

/**
 * Does at an editor what a person at its screen would: "@800,600" points there, "^s" is Ctrl+S, "click" and "esc" too.
 */
export function press(editor: ChildProcess, ...steps: string[]): void {
  const script = join(scratch("press"), "press.py");
  writeFileSync(
    script,
    `import sys, wx
app = wx.App(False)
person = wx.UIActionSimulator()
for step in sys.argv[1:]:
    if step[0] == "@":
        person.MouseMove(*map(int, step[1:].split(",")))
    elif step == "click":
        person.MouseClick()
    elif step == "esc":
        person.Char(wx.WXK_ESCAPE)
    else:
        person.Char(ord(step[-1].upper()), wx.MOD_CONTROL if step[0] == "^" else wx.MOD_NONE)
    wx.MilliSleep(100)
`,
  );
  execFileSync("python3", [script, ...steps], { env: screens.get(editor), stdio: "ignore" });
}

/**
 * Draws and saves in the schematic editor until that has `done` what a test waits for. It takes all attention, so that
 * no test's time limit would end it.
 */
export function saveUntil(editor: ChildProcess, done: () => boolean): void {
  for (let tries = 0; !done(); tries++) {
    if (tries === 30) throw new Error("KiCad was told to save 30 times, and did not do what was waited for");
    press(editor, "@800,600", "click", "q", "click", "esc", "esc", "^s");
  }
  // It writes the project's file last. Ended in between, it would leave half of that.
  execFileSync("sleep", ["1"]);
  editor.kill("SIGKILL");
}
