/*
 * Checks the setup against programs that really run on this computer: KiCad's command line and
 * editor, ngspice, git and a terminal. Homes, settings and projects are scratch folders or copies,
 * filled before the hub or program that reads them starts. What the hub reports is then compared
 * with what the program itself prints, or with the files it left. Where a program needs time to
 * open or to write, the test polls.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Auth, loadSecret } from "@gavrovesk/hub/auth";
import { findCommand } from "@gavrovesk/hub/env";
import { apiSockets } from "@gavrovesk/hub/kicad/api/client";
import { KicadLink } from "@gavrovesk/hub/kicad/api/link";
import { kicadRunning } from "@gavrovesk/hub/kicad/held";
import { Kicads } from "@gavrovesk/hub/kicad/register";
import { run } from "@gavrovesk/hub/run";
import { readChoices, writeChoices } from "@gavrovesk/hub/setup/choices";
import { openTerminal } from "@gavrovesk/hub/setup/terminal";
import { projectInfo } from "@gavrovesk/hub/setup/wiring";
import { findNgspice } from "@gavrovesk/hub/sim/engine/find";
import { afterEach, expect, it, vi } from "vitest";
import {
  copyOf,
  DEMOS,
  kicadCli,
  kicadMajor,
  openEditor,
  SYMBOLS,
  scratch,
  tool,
  virtualScreen,
} from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { stage } from "../hub/stage.js";
import { client } from "../server/clients.js";
import { READY, start } from "../server/program.js";
import { rowIn } from "./machine.js";

// Otherwise KiCad's settings folder would stay redirected for the tests that follow.
afterEach(() => void vi.unstubAllEnvs());

it("names the real versions, and reads a netlist with a kicad-cli that is chosen while the hub runs", async () => {
  const home = scratch("home");
  writeChoices(home, { kicadCli: "/none" });
  // The choice is passed as a function, not a value, so it is read again when needed, and a
  // kicad-cli chosen later counts without a restart.
  const kicads = new Kicads(() => readChoices(home).kicadCli ?? null);
  const { hub, projectId } = await stage({ design: join(DEMOS, "ecc83"), dataDir: home, kicads, watch: false });
  const system = await hub.system();
  const before = await system.status();
  expect(rowIn(before, "kicad").state).toBe("Not working");
  expect(tool("git", ["--version"]).trim()).toBe(`git version ${rowIn(before, "git").state}`);
  const { root, design } = await hub.design(projectId);
  // Shows that the broken choice is really used, and that the hub doesn't quietly turn to another
  // kicad-cli.
  await expect(hub.netlists().get(root, design.sch!)).rejects.toThrow("/none does not start.");

  const after = await system.act("kicad", "path", "kicad-cli");
  // Keeps just the leading digits and dots, since a packaged version may carry a suffix:
  // `9.0.2+dfsg-1` gives 9.0.2.
  expect(rowIn(after, "kicad")).toMatchObject({ dot: "ready", state: /^[\d.]+/.exec(kicadCli("version"))![0] });
  const packaged = tool("dpkg-query", ["-W", "libngspice0"]);
  // dpkg-query prints the name, a tab and the version, so a line ending in `42+ds-3` gives 42.
  expect(rowIn(after, "spice").state).toBe(`ngspice ${/\t([\d.]+)/.exec(packaged)![1]}`);
  expect((await hub.netlists().get(root, design.sch!)).parts.map(({ ref }) => ref)).toContain("U1");
  // A bare name was typed, but its full path is saved, so the choice doesn't change with a later
  // PATH.
  expect(readChoices(home).kicadCli).toBe(findCommand("kicad-cli"));
});

it("simulates with the chosen ngspice after a restart, before anybody has opened the setup", async () => {
  const [home, ngspice] = [scratch("home"), join(scratch("lib"), "libngspice.so")];
  // The same library under another path: the answer can name this link only if the choice was
  // used, not the ordinary search.
  symlinkSync(findNgspice(null)!.lib, ngspice);
  writeChoices(home, { ngspice });
  const port = await start(["--home", home, "--port", "0"]).line(READY);
  const person = await client(`http://127.0.0.1:${port}`, new Auth(await loadSecret(home)).uiToken());
  expect(await person.ask("sim.status")).toMatchObject({ lib: ngspice });
});

it("turns on the API server in settings that KiCad wrote, once its editor is closed", async () => {
  const base = scratch("settings");
  vi.stubEnv("KICAD_CONFIG_HOME", base);
  // Any run of kicad-cli would do. It is there to make KiCad write its own settings files, and the
  // drawing is thrown away.
  await run("kicad-cli", ["sym", "export", "svg", "-s", "R", "-o", scratch(), join(SYMBOLS, "Device.kicad_sym")]);
  const folder = join(base, `${kicadMajor()}.0`);
  const read = (name: string) => JSON.parse(readFileSync(join(folder, name), "utf8"));
  expect(read("kicad_common.json").api.enable_server).toBe(false);

  // Gives a fresh copy at each call, so the second editor doesn't meet what the killed one left
  // beside its board.
  const board = () => join(copyOf("ecc83"), "ecc83-pp.kicad_pcb");
  const editor = await openEditor("pcbnew", board());
  // Other tests' editors run on this machine too.
  const running = async () => !editor.killed && (await kicadRunning());
  const system = await (await stage({ kicads: new Kicads(), watch: false, kicadRunning: running })).hub.system();
  await expect
    .poll(async () => rowIn(await system.status(), "link").button?.confirm?.blocked)
    .toBe("Close KiCad first");
  expect(rowIn(await system.act("link", "turn-on"), "link").state).toBe("Close KiCad first");
  editor.kill("SIGKILL");
  expect(rowIn(await system.act("link", "turn-on"), "link").state).toBe("On");
  // The backup holds the settings as they were before the change, which makes it the measure for
  // both steps: turning on may alter `enable_server` and nothing else, and turning off must give
  // back the same content.
  const backup = read(readdirSync(folder).find((name) => name.endsWith(".bak"))!);
  const common = read("kicad_common.json");
  expect(common).toEqual({ ...backup, api: { ...backup.api, enable_server: true } });
  expect(rowIn(await system.act("link", "turn-off"), "link").state).toBe("Off");
  expect(read("kicad_common.json")).toEqual(backup);

  const pcb = board();
  // The last proof is KiCad itself: an editor started with the changed settings has to open its
  // API, through which the link finds the board by its path.
  await openEditor("pcbnew", pcb, { common });
  const link = new KicadLink(apiSockets);
  await expect.poll(() => link.find(pcb)).not.toBeNull();
  link.close();
});

it("runs a command in a real terminal with its words unchanged", async () => {
  const out = join(scratch(), "words");
  const words = ["a b", `it's "so"`, "$HOME; &", ""];
  // After `-c` and the script, the shell takes the next argument as `$0`, here the file to write,
  // and the rest as `"$@"`. Each word gets a line of its own, so one that was split, expanded or
  // dropped on the way would show.
  const command = ["/bin/sh", "-c", `printf '%s\\n' "$@" > "$0"`, out, ...words];
  const env = { ...process.env, DISPLAY: await virtualScreen(), TERMINAL: "xterm", SHELL: "/bin/true" };
  expect(await openTerminal(command, scratch(), "linux", env)).toBe(true);
  // The file appears before it is filled, so the content is polled as well. The empty last word
  // adds an empty line at the end.
  await expect.poll(() => existsSync(out) && readFileSync(out, "utf8")).toBe(`${words.join("\n")}\n`);
});

it("tells a project's files, outputs and history, and makes nothing by asking", async () => {
  const { hub, root, projectId } = await stage({
    design: join(DEMOS, "complex_hierarchy"),
    kicads: KICADS,
    watch: false,
  });
  // Each folder tries one rule: files in a subfolder, a folder with nothing but a hidden file, an
  // output folder inside another, one outside the project, and the hub's own.
  for (const [folder, file] of [
    ["jlcpcb/gerbers", "a.gbr"],
    ["panel", ".hidden"],
    ["panel/jlcpcb", "c.zip"],
    ["../out", "b.zip"],
    [".gavrovesk", "x"],
  ]) {
    mkdirSync(join(root, folder!), { recursive: true });
    writeFileSync(join(root, folder!, file!), "");
  }
  writeFileSync(
    join(root, ".gavrovesk/fab.json"),
    JSON.stringify({ outputs: { folder: { board: "../out", panel: "." } } }),
  );
  // Counted before asking: the visible files directly in the project folder, which is what the
  // output folder `.` should report.
  const beside = readdirSync(root, { withFileTypes: true }).filter((entry) => entry.isFile() && entry.name[0] !== ".");
  const info = await projectInfo(hub, projectId);
  expect(info.files.map(({ kind }) => kind)).toEqual(["project", "schematic", "schematic", "board"]);
  // The project file names no KiCad version, while the two schematics and the board do.
  expect(info.files.map(({ kicad }) => kicad)).toEqual([null, ...Array(3).fill(expect.stringContaining("KiCad"))]);
  // `jlcpcb` counts the file in its subfolder. `panel` itself is missing because it holds just a
  // hidden file, and `../out` is missing though the settings name it.
  expect(info.outputs.map(({ path, files }) => `${path} ${files}`)).toEqual([
    `. ${beside.length}`,
    "jlcpcb 1",
    "panel/jlcpcb 1",
  ]);
  // The same two names as were written above, so asking has not started a history.
  expect([info.history, readdirSync(join(root, ".gavrovesk"))]).toEqual([null, ["fab.json", "x"]]);

  // The first capture creates the repository, and from then on the project has a history to tell
  // of.
  await hub.history(projectId).capture(hub.createThread(projectId), null);
  const repo = join(root, ".gavrovesk/history.git");
  expect((await projectInfo(hub, projectId)).history).toEqual({ repo, own: false, latest: expect.any(Number) });
});
