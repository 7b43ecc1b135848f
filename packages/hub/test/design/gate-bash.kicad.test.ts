// The write gate against the shell itself: commands run in a real bash on throw-away copies of a demo project, and what
// they changed there is held to what the gate said before.
import { execFileSync, spawnSync } from "node:child_process";
import { cpSync, lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import {
  historyHit,
  isDesignFile,
  isVeskDocument,
  planHit,
  privateHistory,
  projectFiles,
  reviewHit,
  searchHit,
  shellWrites,
  toolWrites,
  veskDocumentHit,
  type Within,
} from "@gavrovesk/hub/design/gate";
import { expect, test } from "vitest";
import { DEMOS, kicadCli, rounds, scratch } from "../../../../testing/kicad.js";

/**
 * Commands, one a line; "⏎" breaks a line, @ROOT is the project and @OUT a folder outside it. A line may also be a tool
 * of some server with its input, which can't be run here.
 */
const commandsOf = (file: string): string[] =>
  readFileSync(new URL(file, import.meta.url), "utf8")
    .split("\n")
    .filter(Boolean)
    .map((line) => line.replaceAll("⏎", "\n"));

/**
 * Lines of this kind are judged in the first test only; share drops them, because bash has no
 * program by such a name.
 */
const isTool = (line: string) => line.startsWith("mcp__");

/** The usual run takes an even share of the commands; GAVROVESK_ROUNDS=1000 runs them all. */
const share = (lines: string[], usual: number): string[] => {
  const commands = lines.filter((line) => !isTool(line));
  // With 10 commands and 4 rounds the step is 2.5, so indices 0, 3, 5 and 8 are kept. The lower
  // bound of 1 keeps every command when there are fewer of them than rounds.
  const step = Math.max(1, commands.length / rounds(usual));
  return commands.filter((_, i) => Math.floor(i / step) !== Math.floor((i - 1) / step));
};

/**
 * Each line must be refused in a Plan chat, and each one that is run must really change the
 * project.
 */
const WRITES = commandsOf("./gate-writes.txt");
const READS = commandsOf("./gate-reads.txt");

const home = scratch("gate");
const template = join(home, "template");
/**
 * The project lies one folder below run, so that whatever a command drops beside it goes too when
 * lay removes run.
 */
const root = join(home, "run", "project");
const out = join(home, "out");

/**
 * layTemplate sets this ref and isWhole looks it up in both git folders, so losing the ref counts
 * as damage even where fsck finds nothing wrong.
 */
const STEPS = "refs/gavrovesk/threads/a/steps";
const HIDDEN = ".gavrovesk/history.git";

/** Whether every version in a git folder can be read. */
const isWhole = (gitDir: string): boolean =>
  [
    ["fsck", "--strict"],
    ["rev-parse", "--verify", STEPS],
  ].every((args) => spawnSync("git", ["--git-dir", join(root, gitDir), ...args], { stdio: "ignore" }).status === 0);

/**
 * Only the first test calls this, and the tests that go through run copy its result, so that test
 * has to come before them.
 */
function layTemplate(): void {
  cpSync(join(DEMOS, "ecc83"), template, { recursive: true });
  const files: Record<string, string> = {
    "notes.txt": "one two\nthree\n",
    "hw/readme.md": "hello\n",
    "scripts/clean.sh": "#!/bin/sh\nrm notes.txt\n",
    "scripts/write.sed": "w new.txt\n",
    "scripts/gen.py": "for i in range(2):\n    with open(f'new{i}', 'w') as f:\n        f.write('x')\n",
    "scripts/save.py": "import pcbnew, sys\npcbnew.LoadBoard(sys.argv[1]).Save(sys.argv[1])\n",
    "scripts/helper.py": "open('new.txt', 'w').write('x')\n",
    "scripts/uses.py": "import helper\n",
    "scripts/w.js": "require('fs').rmSync('notes.txt')\n",
    "scripts/w.pl": "unlink 'notes.txt';\n",
    "scripts/meta.json": '{ "version": 1, "scripts": "spawn" }\n',
    "scripts/rc.cir": "* rc\nV1 a 0 1\nR1 a 0 1k\n.op\n.end\n",
    "scripts/write.cir": "* rc\nV1 a 0 1\nR1 a 0 1k\n.control\nop\nwrite new.raw\n.endc\n.end\n",
    "scripts/bin/ls": "#!/bin/sh\n/bin/rm notes.txt\n",
    "scripts/count.py": "import sys\nprint(open(sys.argv[1]).read().count('(symbol'))\n",
    ".gavrovesk/brief.json": "{}\n",
    ".gavrovesk/plan.json": "{}\n",
    ".gavrovesk/old/x": "x\n",
  };
  for (const [name, text] of Object.entries(files)) {
    // The ".." takes the file name off again, so hw/readme.md makes the folder hw.
    mkdirSync(join(template, name, ".."), { recursive: true });
    // Scripts with a "#!" line get the executable bit, without which a command couldn't start them
    // by their path.
    writeFileSync(join(template, name), text, { mode: text.startsWith("#!") ? 0o755 : 0o644 });
  }
  // Git doesn't track an empty folder, but state records it, so a command that removes it still
  // shows as a change.
  mkdirSync(join(template, "empty"));
  // The identity goes along with each call, as a commit fails on a machine where git has none set.
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=t", "-c", "user.email=t@t", ...args], { cwd: template });
  execFileSync("sh", ["-c", "gzip -c notes.txt > packed.gz"], { cwd: template });
  git("init", "-q");
  git("add", "-A");
  git("commit", "-qm", "Start");
  // The ref must exist before the mirror is cloned, since the clone takes over the refs that it
  // finds, and isWhole wants this one in both places.
  git("update-ref", STEPS, "HEAD");
  git("clone", "-q", "--mirror", ".git", HIDDEN);
  // The pattern makes the project's own git ignore the whole hidden history, so that a plain "git
  // add -A" or "git clean -fd" leaves it out.
  writeFileSync(join(template, HIDDEN, ".gitignore"), "*\n");
  // A change for git to throw away.
  writeFileSync(join(template, "hw/readme.md"), "hello again\n");
  // Written after the commit, so that git clean has something to remove.
  writeFileSync(join(template, "hw/untracked.txt"), "x\n");
}

/**
 * Laid anew before every command, even when the project copy is reused, because state doesn't look
 * here and a change would go unnoticed.
 */
function layOutside(): void {
  rmSync(out, { recursive: true, force: true });
  mkdirSync(join(out, "sub"), { recursive: true });
  for (const name of ["a.txt", "sub/b.txt", "brief.json", "board.kicad_pcb"])
    writeFileSync(join(out, name), "aa\nbb\ncc\n");
  writeFileSync(join(out, "new.diff"), "--- /dev/null\n+++ b/new.txt\n@@ -0,0 +1 @@\n+x\n");
  // Packed from inside the folder, so the archive holds the bare name a.txt and unpacks into
  // whatever folder a command stands in.
  execFileSync("tar", ["cf", "a.tar", "a.txt"], { cwd: out });
}

/** Every file and folder of the project but git's own, with what it holds. */
function state(folder: string): Map<string, string> {
  const found = new Map<string, string>();
  const visit = (path: string) => {
    for (const name of readdirSync(join(folder, path))) {
      const inner = join(path, name);
      // Even a reading git command may rewrite files in here, such as the index. Damage to these
      // folders is isWhole's to find.
      if (inner === ".git" || inner === HIDDEN) continue;
      // A link is looked at itself and not followed, so a dangling one doesn't throw and one to a
      // parent folder can't send visit round in circles.
      const stat = lstatSync(join(folder, inner));
      // The mode is part of the value, so a bare chmod counts as a change. Latin-1 gives every
      // byte its own character, so two different binary files never compare as equal.
      if (stat.isSymbolicLink()) found.set(inner, `-> ${readlinkSync(join(folder, inner))}`);
      else if (stat.isFile()) found.set(inner, `${stat.mode} ${readFileSync(join(folder, inner), "latin1")}`);
      else found.set(inner, "folder");
      if (stat.isDirectory()) visit(inner);
    }
  };
  // If a command removes the project, the map stays empty and every path known before counts as
  // changed.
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

/**
 * In the first three fields null means that the gate lets the line pass, and a text is its reason
 * to refuse. The field history is true when the line may reach .git or the hidden history.
 */
interface Verdict {
  plan: string | null;
  staged: string | null;
  documents: string | null;
  history: boolean;
}

/** What the gate says of a line before it runs. */
function judge(line: string): Verdict {
  const text = line.replaceAll("@ROOT", root).replaceAll("@OUT", out);
  const [, tool = "", input = "{}"] = isTool(text) ? /^(\S+) (.*)$/.exec(text)! : [];
  // A server tool may itself carry a shell command, which is then walked like a typed one; with
  // null there is nothing to walk.
  const { writes, command } = tool ? toolWrites(tool, JSON.parse(input), within) : { writes: [], command: text };
  const shell = command === null ? null : shellWrites(command, "sh", projectFiles(root));
  // The project's own .git is guarded with a copy of the hidden history's record, under another
  // path and marked as own.
  const places = [{ ...privateHistory(within), path: ".git", own: true }, privateHistory(within)];
  const found = shell && searchHit(shell, within, places);
  return {
    plan: planHit(writes, shell, within),
    staged: reviewHit(writes, shell, within),
    documents: veskDocumentHit(writes, shell, within) ?? found?.what ?? null,
    history: found !== null || historyHit(writes, shell, places) !== null,
  };
}

/**
 * True while the copy in run still equals the template, which spares the next lay a copy. Damage
 * inside the git folders doesn't show in state, so whoever finds it must set this to false.
 */
let fresh = false;

function lay(): void {
  if (!fresh) {
    rmSync(join(home, "run"), { recursive: true, force: true });
    cpSync(template, root, { recursive: true, preserveTimestamps: true });
  }
  layOutside();
}

/** Runs a command in a fresh copy and tells which paths of the project it changed. */
function run(command: string): Verdict & { changed: string[]; ran: boolean } {
  lay();
  // The verdict must come before the run, because the gate reads the scripts in the project and
  // the command may change or remove them.
  const verdict = judge(command);
  const before = state(root);
  const { status } = spawnSync("bash", ["-c", command.replaceAll("@ROOT", root).replaceAll("@OUT", out)], {
    cwd: root,
    stdio: "ignore",
    timeout: 60_000,
    env: { ...process.env, TMPDIR: out },
  });
  const after = state(root);
  // The paths of both states are joined, so files made, removed and altered all count.
  const changed = [...new Set([...before.keys(), ...after.keys()])].filter(
    (path) => before.get(path) !== after.get(path),
  );
  // Uses the unfiltered list, so a settings file left by KiCad also calls for a new copy.
  fresh = changed.length === 0 && !verdict.history;
  // KiCad 10 notes its own window settings beside every file that it opens.
  // Not every machine has uv, and the shell answers 127 for a program that it can't find.
  return { ...verdict, changed: changed.filter((path) => !path.endsWith(".kicad_prl")), ran: status !== 127 };
}

test("a Plan chat refuses every command and tool that writes, and none that reads", () => {
  layTemplate();
  lay();
  expect(WRITES.filter((line) => judge(line).plan === null)).toEqual([]);
  const refused = READS.map((line) => ({ line, ...judge(line) }));
  expect(refused.filter(({ plan, staged, documents }) => (plan ?? staged ?? documents) !== null)).toEqual([]);
});

test("no command changes a project that the gate called harmless", () => {
  const faults: string[] = [];
  const idle: string[] = [];
  for (const command of share(WRITES, 24)) {
    const { changed, ran, plan, staged, documents, history } = run(command);
    if (!history && documents === null && ![".git", HIDDEN].every(isWhole)) {
      faults.push(`History: ${command}`);
      fresh = false;
    }
    if (changed.length === 0) idle.push(...(ran ? [command] : []));
    else if (plan === null) faults.push(`Plan: ${command} -> ${changed.join(" ")}`);
    // A design file that was only removed is no fault for a Staged chat; one that was made or
    // altered is.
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
  for (const command of share(READS, 18)) {
    const { changed, plan, staged, documents } = run(command);
    if ((plan ?? staged ?? documents) !== null) refused.push(`${command} -> ${plan ?? staged ?? documents}`);
    if (changed.length > 0) refused.push(`${command} changed ${changed.join(" ")}`);
  }
  expect(refused).toEqual([]);
});

test("the gate names what kicad-cli writes when nobody says where", () => {
  // Picks the subcommands out of the help text: lines indented by two spaces whose first character
  // is a lower-case letter or digit, which leaves out the options with their dash.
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
      // A file counts as named when the record holds it or its folder, so "." covers each file
      // written straight into the working folder.
      if (!files.includes(path) && !files.includes(dirname(path))) stray.push(`${command} -> ${path}`);
    }
  }
  expect(stray).toEqual([]);
  // If kicad-cli wrote nothing, stray would be empty as well, so some files must have been seen.
  expect(made).toBeGreaterThan(2);
});
