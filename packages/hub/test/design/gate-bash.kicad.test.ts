// The write gate against the shell itself: commands run in a real bash on throw-away copies of a demo project, and what they
// changed there is held to what the gate said before.
import { execFileSync, spawnSync } from "node:child_process";
import { cpSync, lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import {
  isDesignFile,
  isVeskDocument,
  planHit,
  projectFiles,
  reviewHit,
  shellWrites,
  veskDocumentHit,
  type Within,
} from "@gavrovesk/hub/design/gate";
import { expect, test } from "vitest";
import { DEMOS, kicadCli, rounds, scratch } from "../../../../testing/kicad.js";

/** Commands, one a line; "⏎" breaks a line, @ROOT is the project and @OUT a folder outside it. */
const commandsOf = (file: string): string[] =>
  readFileSync(new URL(file, import.meta.url), "utf8")
    .split("\n")
    .filter(Boolean)
    .map((line) => line.replaceAll("⏎", "\n"));

/** The usual run takes an even share of the commands; GAVROVESK_ROUNDS=1000 runs them all. */
const share = (commands: string[], usual: number): string[] => {
  const step = Math.max(1, commands.length / rounds(usual));
  return commands.filter((_, i) => Math.floor(i / step) !== Math.floor((i - 1) / step));
};

const WRITES = share(commandsOf("./gate-writes.txt"), 24);
const READS = share(commandsOf("./gate-reads.txt"), 18);

const home = scratch("gate");
const template = join(home, "template");
const root = join(home, "run", "project");
const out = join(home, "out");

function layTemplate(): void {
  cpSync(join(DEMOS, "ecc83"), template, { recursive: true });
  const files: Record<string, string> = {
    "notes.txt": "one two\nthree\n",
    "hw/readme.md": "hello\n",
    "scripts/clean.sh": "#!/bin/sh\nrm notes.txt\n",
    "scripts/write.sed": "w new.txt\n",
    "scripts/gen.py": "for i in range(2):\n    with open(f'new{i}', 'w') as f:\n        f.write('x')\n",
    "scripts/save.py": "import pcbnew, sys\npcbnew.LoadBoard(sys.argv[1]).Save(sys.argv[1])\n",
    "scripts/count.py": "import sys\nprint(open(sys.argv[1]).read().count('(symbol'))\n",
    ".gavrovesk/brief.json": "{}\n",
    ".gavrovesk/plan.json": "{}\n",
    ".gavrovesk/old/x": "x\n",
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(join(template, name, ".."), { recursive: true });
    writeFileSync(join(template, name), text, { mode: name.endsWith(".sh") ? 0o755 : 0o644 });
  }
  mkdirSync(join(template, "empty"));
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=t", "-c", "user.email=t@t", ...args], { cwd: template });
  execFileSync("sh", ["-c", "gzip -c notes.txt > packed.gz"], { cwd: template });
  git("init", "-q");
  git("add", "-A");
  git("commit", "-qm", "Start");
  // A change for git to throw away.
  writeFileSync(join(template, "hw/readme.md"), "hello again\n");
  writeFileSync(join(template, "hw/untracked.txt"), "x\n");
}

function layOutside(): void {
  rmSync(out, { recursive: true, force: true });
  mkdirSync(join(out, "sub"), { recursive: true });
  for (const name of ["a.txt", "sub/b.txt", "brief.json", "board.kicad_pcb"])
    writeFileSync(join(out, name), "aa\nbb\ncc\n");
  writeFileSync(join(out, "new.diff"), "--- /dev/null\n+++ b/new.txt\n@@ -0,0 +1 @@\n+x\n");
  execFileSync("tar", ["cf", "a.tar", "a.txt"], { cwd: out });
}

/** Every file and folder of the project but git's own, with what it holds. */
function state(folder: string): Map<string, string> {
  const found = new Map<string, string>();
  const visit = (path: string) => {
    for (const name of readdirSync(join(folder, path))) {
      const inner = join(path, name);
      if (inner === ".git") continue;
      const stat = lstatSync(join(folder, inner));
      if (stat.isSymbolicLink()) found.set(inner, `-> ${readlinkSync(join(folder, inner))}`);
      else if (stat.isFile()) found.set(inner, `${stat.mode} ${readFileSync(join(folder, inner), "latin1")}`);
      else found.set(inner, "folder");
      if (stat.isDirectory()) visit(inner);
    }
  };
  try {
    visit("");
  } catch {
    // The project itself is gone.
  }
  return found;
}

const within: Within = (path) => {
  const way = relative(root, resolve(root, path.replace(/^~(?=\/|$)/, process.env.HOME ?? "~")));
  return way.startsWith("..") ? null : way || ".";
};

let fresh = false;

/** Runs a command in a fresh copy and tells which paths of the project it changed. */
function run(command: string): {
  changed: string[];
  plan: string | null;
  staged: string | null;
  documents: string | null;
} {
  if (!fresh) {
    rmSync(join(home, "run"), { recursive: true, force: true });
    cpSync(template, root, { recursive: true, preserveTimestamps: true });
  }
  layOutside();
  const text = command.replaceAll("@ROOT", root).replaceAll("@OUT", out);
  const shell = shellWrites(text, "sh", projectFiles(root));
  const before = state(root);
  spawnSync("bash", ["-c", text], {
    cwd: root,
    stdio: "ignore",
    timeout: 60_000,
    env: { ...process.env, TMPDIR: out },
  });
  const after = state(root);
  const changed = [...new Set([...before.keys(), ...after.keys()])].filter(
    (path) => before.get(path) !== after.get(path),
  );
  fresh = changed.length === 0;
  return {
    // KiCad 10 notes its own window settings beside every file that it opens.
    changed: changed.filter((path) => !path.endsWith(".kicad_prl")),
    plan: planHit([], shell, within),
    staged: reviewHit([], shell, within),
    documents: veskDocumentHit([], shell, within),
  };
}

test("no command changes a project that the gate called harmless", () => {
  layTemplate();
  const faults: string[] = [];
  const idle: string[] = [];
  for (const command of WRITES) {
    const { changed, plan, staged, documents } = run(command);
    if (changed.length === 0) idle.push(command);
    else if (plan === null) faults.push(`Plan: ${command} -> ${changed.join(" ")}`);
    const gone = (path: string) => !state(root).has(path);
    if (staged === null && changed.some((path) => isDesignFile(path) && !gone(path))) faults.push(`Staged: ${command}`);
    if (documents === null && changed.some(isVeskDocument)) faults.push(`Documents: ${command}`);
  }
  expect(faults).toEqual([]);
  // A command that changes nothing proves nothing.
  expect(idle).toEqual([]);
});

test("no plain read is refused, and none changes anything", () => {
  const refused: string[] = [];
  for (const command of READS) {
    const { changed, plan, staged, documents } = run(command);
    if ((plan ?? staged ?? documents) !== null) refused.push(`${command} -> ${plan ?? staged ?? documents}`);
    if (changed.length > 0) refused.push(`${command} changed ${changed.join(" ")}`);
  }
  expect(refused).toEqual([]);
});

test("the gate names what kicad-cli writes when nobody says where", () => {
  const kinds = (tool: string) =>
    [...kicadCli(tool, "export", "--help").matchAll(/^ {2}([a-z0-9][\w-]*) /gm)].map(([, kind]) => kind!);
  const commands = [
    ...kinds("sch").map((kind) => `sch export ${kind} hw/a.kicad_sch`),
    ...kinds("pcb").map((kind) => `pcb export ${kind} hw/a.kicad_pcb`),
    ...["svg", "dxf", "pdf", "ps", "gerber"].map((kind) => `pcb export ${kind} --layers F.Cu,B.Cu hw/a.kicad_pcb`),
    "pcb export pos --format csv hw/a.kicad_pcb",
    "sch export netlist --format spice hw/a.kicad_sch",
    "sch erc hw/a.kicad_sch",
    "sch erc --format json hw/a.kicad_sch",
    "pcb drc hw/a.kicad_pcb",
    "sym export svg hw/a.kicad_sym",
    "fp export svg hw/footprints.pretty",
  ];
  const folder = join(home, "exports");
  const stray: string[] = [];
  let made = 0;
  for (const command of share(commands, 6)) {
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(join(folder, "hw"), { recursive: true });
    for (const kind of ["sch", "pcb", "pro", "sym"])
      cpSync(join(DEMOS, `ecc83/ecc83-pp.kicad_${kind}`), join(folder, `hw/a.kicad_${kind}`));
    cpSync(join(DEMOS, "ecc83/footprints.pretty"), join(folder, "hw/footprints.pretty"), { recursive: true });
    const before = state(folder);
    spawnSync("kicad-cli", command.split(" "), { cwd: folder, stdio: "ignore" });
    const { files } = shellWrites(`kicad-cli ${command}`);
    for (const path of state(folder).keys()) {
      if (before.has(path) || path.endsWith(".kicad_prl")) continue;
      made++;
      if (!files.includes(path) && !files.includes(dirname(path))) stray.push(`${command} -> ${path}`);
    }
  }
  expect(stray).toEqual([]);
  expect(made).toBeGreaterThan(2);
});
