/*
 * Drives the setup service through installs, removals, choices and sign-ins, with probes and
 * installers that a test can replace. A test calls `act` with a row's id and an action, then
 * checks the returned state, the states gathered in `seen.told`, or the files in the hub's home.
 * Probes answer from variables that the test changes between calls, so the next look finds a
 * changed computer. Where order matters, promises are held open and released by hand, which puts a
 * look or an install exactly before or after another step. Some tests join the service to a staged
 * hub, to check that news travels both ways.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { EM_LOCK, emHome } from "@gavrovesk/hub/em/install";
import { agentsSeen } from "@gavrovesk/hub/hub/agents";
import { emConsented, readChoices } from "@gavrovesk/hub/setup/choices";
import { runFollowed, type StepResult } from "@gavrovesk/hub/setup/installers";
import { type SetupInstallers, templateConnections } from "@gavrovesk/hub/setup/probes";
import { readInstalls, recordInstall } from "@gavrovesk/hub/setup/record";
import type { SystemServiceOptions } from "@gavrovesk/hub/setup/service";
import { platformKey } from "@gavrovesk/hub/uv";
import { setupCount } from "@gavrovesk/protocol/setup";
import { afterEach, describe, expect, it, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { kicadAt } from "../../../../testing/kicads.js";
import { stage } from "../hub/stage.js";
import { agent, kikit, machine, rowIn, solver } from "./machine.js";

// A test that fails half-way would otherwise leave its fake clock, silenced console or changed
// PATH to the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

const BUSY = "Another install is running. Wait for it, or cancel it.";
/**
 * Says which package managers are there. The keys serve a second time as the names of the fake
 * programs in the table of failures.
 */
const tools = () => ({ pkcon: true, flatpak: true, npm: true });
const NO_SOCKET = "Failed to contact PackageKit: no socket";
const APT = "Install it in a terminal: sudo apt install";

/** A machine on which installing git takes until the test ends it. */
function slowGit(options: Parameters<typeof machine>[0] = {}) {
  // The test's handles: `there` is what the probe finds, `hold` is what it waits for, and `end`
  // and `print` do nothing until the installer has been called and has put its own in their place.
  const git = { there: false, hold: Promise.resolve(), end: (_: StepResult) => {}, print: (_: string) => {} };
  // Keeping `resolve` as `git.end` leaves the install running until the test gives it an exit
  // code. Tests therefore await `started()` before they call `end` or `print`.
  const run = vi.fn<SetupInstallers["run"]>((_, { onOutput }) => {
    git.print = onOutput!;
    return new Promise((resolve) => (git.end = resolve));
  });
  const probe = async () => {
    // Read before the wait, so a held look reports what was true when it began, even if git has
    // been installed by the time it is released.
    const ok = git.there;
    await git.hold;
    return { ok, version: "2.39.5", path: "/bin/git" };
  };
  // Polled, because `act` may do other work before it reaches the installer.
  const started = () => expect.poll(() => run).toHaveBeenCalled();
  // Turning KiCad's API server on takes no time, but the look afterwards does.
  let isOn = false;
  const liveLink = async () => {
    isOn = true;
    return null;
  };
  const probes = { tools, git: probe, kicadApi: async () => isOn };
  // The spread is shallow and comes last: a test that passes its own `probes` or `installers`
  // replaces the whole set above, not single members.
  return { git, run, started, ...machine({ installers: { run, liveLink }, probes, ...options }) };
}

describe("an install", () => {
  it("has the one slot, tells its progress sparingly, and is recorded", async () => {
    const { service, home, seen, git, run, started } = slowGit();
    await expect(service.act("git", "remove")).rejects.toThrow("Nothing to remove on git.");
    // Left unawaited on purpose: the slot must be taken while this is pending, so that the next
    // call is refused.
    const install = service.act("git", "install");
    await expect(service.act("kicad", "install")).rejects.toThrow(BUSY);
    await started();
    // Cancelling a row that isn't being installed must not stop the one that is.
    expect((await service.act("kicad", "cancel")).busy).toBe("git");

    // A hundred lines, 10 ms apart, make one second on the fake clock. Four tellings are expected,
    // one per 250 ms with the newest line: just before 250 ms the last line printed was 25%,
    // before 500 ms it was 50%, and so on.
    vi.useFakeTimers();
    for (let percent = 1; percent <= 100; percent++) {
      git.print(`Downloading packages ${percent}%\r`);
      vi.advanceTimersByTime(10);
    }
    vi.useRealTimers();
    const states = ["Installing", ...[25, 50, 75, 100].map((percent) => `Downloading ${percent}%`)];
    expect(seen.told.map((state) => rowIn(state, "git").state)).toEqual(states);
    expect(rowIn(service.state(), "git")).toMatchObject({ dot: "running", button: { act: "cancel" }, menu: [] });

    // Has to come before `end`, because the service looks for git again once the installer is done
    // and reports a failure if it isn't found.
    git.there = true;
    git.end({ code: 0, output: "" });
    // The caller gets the same state that was told last, so both views agree once the slot is
    // free.
    expect(await install).toEqual(seen.told.at(-1));
    expect([(await install).busy, setupCount((await install).rows)]).toEqual([null, 2]);
    expect(run).toHaveBeenCalledOnce();
    const entry = { id: "git", version: "2.39.5", source: "PackageKit git", licence: "GPL-2.0", host: "debian.org" };
    expect(await service.installs()).toMatchObject([entry]);
    // The mask drops the file type from the mode. What is left lets the owner alone read and write
    // the record.
    expect(statSync(join(home, "installs.json")).mode & 0o777).toBe(0o600);
  });

  it("is not undone by a look that began while it ran", async () => {
    const { service, home, git, started } = slowGit();
    const install = service.act("git", "install");
    await started();
    let release = () => {};
    // Looks that start from here on wait for `release`. The one on the next line has already read
    // git as absent when it stops.
    git.hold = new Promise((resolve) => (release = resolve));
    const stale = service.status(true);
    // Later looks now find git and don't wait, while the stale one still waits for the old promise
    // that it took before.
    Object.assign(git, { there: true, hold: undefined });
    git.end({ code: 0, output: "" });
    // The entry shows that the install has got past its own look, so the stale answer released
    // next arrives after the newer one.
    await expect.poll(() => readInstalls(home)).toHaveLength(1);
    release();
    // The stale look found no git, yet its result may neither end the running row nor, below, hide
    // the installed version.
    expect(rowIn(await stale, "git").dot).toBe("running");
    expect(rowIn(await install, "git").state).toBe("2.39.5");
  });

  it("does not wait for the look after a change of KiCad's settings, which shows at once", async () => {
    const { service, seen, git, started } = slowGit({ kicad: "/kicad/9.0.7" });
    await service.status();
    let release = () => {};
    // Holding git's probe holds every look as a whole, including the one that follows the change
    // of the link.
    git.hold = new Promise((resolve) => (release = resolve));
    const look = service.status(true);
    const link = service.act("link", "turn-on");
    // Seen before `release` is called, so the row can't have waited for the look to finish.
    await expect.poll(() => rowIn(seen.told.at(-1), "link").state).toBe("On");
    // Accepted although `link` is still pending: the change itself is over, and the look after it
    // doesn't keep the slot.
    const install = service.act("git", "install");
    await started();
    release();
    // This look began while the link was off, and must not bring that back. The second argument is
    // the message shown if the check fails.
    expect(rowIn(await look, "link").state, "by a look that began before").toBe("On");
    // By the time the link's own look is done, the slot belongs to git, and the returned state
    // says so.
    expect((await link).busy).toBe("git");
    git.there = true;
    git.end({ code: 0, output: "" });
    expect(rowIn(await install, "git").state).toBe("2.39.5");
  });

  // The codes stand for an installer that finished in spite of the cancel, one that failed, and
  // one ended by a signal. The cancel outweighs all three.
  it.each([0, 1, null])("leaves neither failure nor record when it ends with %s after its cancel", async (code) => {
    const { service, git, started } = slowGit();
    const install = service.act("git", "install");
    await started();
    await service.act("git", "cancel");
    // With code 0 the program really is there, and even then no entry is written, since the person
    // had called the install off.
    git.there = code === 0;
    git.end({ code, output: "E: stopped" });
    await install;
    expect([service.failure("git"), await service.installs()]).toEqual([null, []]);
  });

  it("succeeds when it can't be recorded", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const { service, home } = machine();
    // A folder in the record's place makes writing the file fail. That costs one line in the log,
    // but not the install.
    mkdirSync(join(home, "installs.json"));
    await service.act("em", "install");
    expect([service.failure("em"), log.mock.calls.length]).toEqual([null, 1]);
  });

  // Each case gives a row, what the fake package manager does, and the failure to be shown. In the
  // first, the output is a, b, an empty line, c, d and the error: empty lines are dropped and the
  // last four kept, so a is lost. Without output the exit code speaks, and `kill -9 $$` leaves no
  // code, hence "a signal". An empty script succeeds without installing anything, so there the
  // look afterwards has to find the fault.
  it.each([
    ["git", "echo a; echo b; echo; echo c; echo d; echo E: no network; exit 5", `b\nc\nd\nE: no network\n${APT} git`],
    ["git", "exit 5", `Exited with 5.\n${APT} git`],
    ["agent:gemini", "kill -9 $$", "Exited with a signal."],
    ["git", "", "git was installed, but Vesk does not find it on PATH yet."],
    ["spice", `echo ${NO_SOCKET}`, `${NO_SOCKET}\n${APT} libngspice0 ngspice`],
    ["em", `echo ${NO_SOCKET}`, `${NO_SOCKET}\n${APT} libglu1-mesa`],
    ["spice", "", "ngspice was installed, but Vesk does not find libngspice.so.0."],
    ["em", "", "The RF solver still needs libGLU.so.1."],
    ["agent:gemini", "", "Gemini CLI was installed, but Vesk does not find `gemini` on PATH."],
    ["agent:nobody", "", "No agent “nobody”."],
    ["kikit:7", "", "KiCad 7 was not found."],
    ["kicad", '[ "$1" = install ] || exit 3', "Exited with 3."],
  ])("of %s keeps its failure when the package manager does `%s`", async (row, script, failure) => {
    // PATH holds nothing but these scripts, so no real package manager can be reached. They get by
    // with what the shell has built in.
    const PATH = scratch("bin");
    for (const name of Object.keys(tools())) writeFileSync(join(PATH, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    const { service } = machine({
      probes: { tools, missingLibs: async () => ["libGLU.so.1"], agentOne: async () => null },
      installers: {
        // The real runner starts the fake programs, so exit codes, signals and output take their
        // true path. Its `env` comes after the spread and replaces the one that the service
        // passes.
        run: (step, options) => runFollowed(step, { ...options, env: { PATH } }),
        npmPrefix: async () => null,
      },
    });
    const shown = rowIn(await service.act(row, "install"), row);
    expect([service.failure(row), await service.installs()]).toEqual([failure, []]);
    // An unknown agent or KiCad version may have no row to show the failure in, but `failure` must
    // still know it.
    if (shown) expect(shown).toMatchObject({ state: "Install failed", title: failure });
  });

  it("of KiCad has the hub use it, and one through npm puts npm's folder on PATH", async () => {
    // `env` is handed over as an object and read again at the end: the service is expected to
    // change its PATH in place.
    const [env, prefix, agentInstalled] = [{ PATH: "/usr/bin" }, scratch("npm"), vi.fn()];
    const bin = join(prefix, "bin");
    const given: unknown[] = [];
    const { service, seen } = machine({
      env,
      agentInstalled,
      probes: { tools, agentOne: async (id) => agent(id, null) },
      installers: {
        // Plays both installers: it makes the folder that npm would fill, and adds a KiCad for the
        // next look to find.
        async run({ env }) {
          given.push(env?.npm_config_prefix);
          mkdirSync(bin, { recursive: true });
          seen.found.push(kicadAt("/kicad/10.0.7"));
          return { code: 0, output: "" };
        },
        npmPrefix: async () => prefix,
      },
    });
    expect(rowIn(await service.act("kicad", "install"), "kicad").state).toBe("10.0.7");
    await service.act("agent:gemini", "install");
    // The new folder goes in front, giving `<prefix>/bin:/usr/bin`, and `agentInstalled` is told
    // the bare id, without `agent:`.
    expect([env.PATH, given.at(-1), agentInstalled.mock.calls]).toEqual([`${bin}:/usr/bin`, prefix, [["gemini"]]]);
  });
});

it("tells of an RF solver that was installed from elsewhere, or was not", async () => {
  // The probe reads this at each look, so every assignment below stands for a change made outside
  // the service.
  let state: Parameters<typeof solver>[0] = "missing";
  const { service, seen } = machine({ probes: { emStatus: async () => solver(state) } });
  const said = (told: unknown) => rowIn(told, "em").state;
  expect(said(await service.status())).toMatch(/^Not installed/);
  state = "error";
  expect(said(await service.status())).toBe("Install failed");
  state = "ready";
  // No `status` is called here: being told of a change must make the service look and pass the
  // news on by itself.
  await service.solverChanged();
  expect(said(seen.told.at(-1))).toMatch(/^EMerge/);
});

it("lists what lies in the hub's own folders after the record's valid entries", async () => {
  // Three plugin folders, but two belong to KiCad 9 and share the id `kikit:9`, so they may give
  // only one entry.
  const kikits = async () => [kikit("10.0.7", "1.8.0"), kikit("9.0.7", "1.8.0"), kikit("9.0.2", "1.8.0")];
  const { service, home } = machine({ probes: { kikits, emStatus: async () => solver("ready") } });
  const entry = (id: string, date: string) => ({
    id,
    date,
    name: "",
    version: null,
    source: "",
    licence: "",
    host: "",
  });
  // The `kicad` entry has a number as its version, which makes it invalid, and it is left out of
  // the list without spoiling the others.
  const saved = [entry("git", "2025"), { ...entry("kicad", "2026"), version: 9 }, entry("kikit:10", "2026")];
  writeFileSync(join(home, "installs.json"), JSON.stringify(saved));
  // Takes the place of the older git entry, so the id is listed once, with 2027.
  recordInstall(home, entry("git", "2027"));
  const listed = (await service.installs()).map(({ id, date }) => `${id} ${date}`);
  // What is found only as a folder has an empty date, hence the blank at the end of `em ` and
  // `kikit:9 `. `kikit:10` is in the record already and isn't listed again.
  expect(listed).toEqual(["git 2027", "kikit:10 2026", "em ", "kikit:9 "]);
});

describe("the RF solver", () => {
  it("is asked for with the person's consent, found in the hub's home, and removed with that consent", async () => {
    // The staged hub and the machines below share this home, so what one service writes there the
    // other has to find.
    const { hub, home, messages } = await stage({ watch: false });
    const system = await hub.system();
    // Points to a program that doesn't exist, so the first install is bound to fail.
    vi.stubEnv("GAVROVESK_UV", "/none");
    // The lock may name no Python for this machine; none is fetched here.
    EM_LOCK.python.builds[platformKey()] ??= { file: "", sha256: "", size: 0 };
    // The libraries that this machine may lack are not installed by a test.
    const emInstall: SystemServiceOptions["emInstall"] = async (...how) => (await hub.em()).install(...how);
    const failing = machine({ home, emInstall }).service;
    expect(rowIn(await failing.act("em", "install"), "em").state).toBe("Install failed");
    // Consent is written down even though the install failed, so it doesn't depend on the outcome.
    expect(emConsented(home)).toBe(true);

    // Lays out by hand what a finished install leaves: a Python that answers with its version, and
    // a note naming the locked release.
    mkdirSync(join(emHome(home), "venv", "bin"), { recursive: true });
    writeFileSync(join(emHome(home), "venv/bin/python"), "#!/bin/sh\necho Python 3.12.4\n", { mode: 0o755 });
    writeFileSync(join(emHome(home), "installed.json"), JSON.stringify({ emerge: EM_LOCK.emerge, uv: "0.13.1" }));
    await machine({ home }).service.act("em", "install");
    // Asked of the hub's own service, which didn't do the install and can know of it only by
    // looking in the shared home.
    expect(rowIn(await system.status(true), "em")).toMatchObject({
      state: `EMerge ${EM_LOCK.emerge}`,
      title: `${emHome(home)}\n1 MB\nPython 3.12.4`,
    });

    expect(rowIn(await system.act("em", "remove"), "em").dot).toBe("absent");
    // `find` gives the earliest such message, which has to be the removal in progress, with no
    // button to press meanwhile.
    const told = messages.find((message) => message.kind === "system")!;
    expect(rowIn(told.state, "em")).toMatchObject({ state: "Removing", button: undefined });
    // Removal undoes all three traces: the folder's contents, the consent and the entry in the
    // record.
    expect([readdirSync(join(home, "em")), emConsented(home), readInstalls(home)]).toEqual([[], false, []]);
  });

  it("is not removed from a folder that is not the hub's own", async () => {
    const folder = scratch();
    // The solver is reported as ready but lies outside the hub's home. Removing it must fail and
    // leave both the row and the folder as they were.
    const { service } = machine({ emDir: () => folder, probes: { emStatus: async () => solver("ready") } });
    expect(rowIn(await service.act("em", "remove"), "em")).toMatchObject({ dot: "ready", state: "Remove failed" });
    expect(existsSync(folder)).toBe(true);
  });
});

it("keeps the chosen kicad-cli and ngspice, refuses what does not work, and clears both", async () => {
  const { service, home, seen } = machine({ kicad: "/kicad/10.0.7" });
  writeFileSync(join(home, "lib.so"), "");
  // The blanks around the path are trimmed before it is tried.
  await service.act("kicad", "path", " /kicad/9.0.2 ");
  await service.act("spice", "path", join(home, "lib.so"));
  // Compared as text after the two refusals, to show that a bad path leaves the earlier choices
  // untouched.
  const saved = readFileSync(join(home, "system.json"), "utf8");
  await expect(service.act("kicad", "choose", "/none")).rejects.toThrow("/none is not a working kicad-cli.");
  await expect(service.act("spice", "path", "/none")).rejects.toThrow("/none does not exist.");
  expect(readFileSync(join(home, "system.json"), "utf8")).toBe(saved);
  expect(rowIn(await service.status(), "kicad").state).toBe("9.0.2");
  // `choose` without a value and `path` with a blank one both clear a choice, and KiCad falls back
  // to the one found, 10.0.7.
  await service.act("kicad", "choose");
  expect(rowIn(await service.act("spice", "path", " "), "kicad").state).toBe("10.0.7");
  // ngspice was told of no choice, then of the library, then of none again. The refused `/none`
  // never got that far.
  expect([seen.ngspice, readChoices(home)]).toEqual([[null, join(home, "lib.so"), null], {}]);

  // A kicad-cli named in the environment wins over the person's choice. The choice is still saved,
  // though the row goes on showing 9.0.7.
  const fixed = machine({ kicad: "/kicad/9.0.7", env: { GAVROVESK_KICAD_CLI: "/kicad/9.0.7" } });
  expect(rowIn(await fixed.service.act("kicad", "choose", "/kicad/9.0.2"), "kicad").state).toBe("9.0.7");
  expect(readChoices(fixed.home)).toEqual({ kicadCli: "/kicad/9.0.2" });
});

it("waits for a sign-in until the agent has signed in, and for three minutes at most", async () => {
  vi.useFakeTimers();
  let signedIn = false;
  const agentOne = vi.fn(async (id: string) => agent(id, signedIn));
  const agents = async () => [agent("claude", false)];
  // Signing in returns at once, as it does no more than start something that the person finishes
  // elsewhere.
  const { service, seen } = machine({ probes: { agents, agentOne }, installers: { signIn: async () => {} } });
  const state = () => rowIn(seen.told.at(-1), "agent:claude").state;
  await service.status();
  await service.act("agent:claude", "sign-in");
  expect(state()).toBe("Finish in the browser");
  // The async form also lets promises settle between timers, which each question to the agent
  // needs before the next is timed.
  await vi.advanceTimersByTimeAsync(600_000);
  // Ten minutes pass, but questions stop after three: 180 seconds at one every 4 seconds make 45.
  // The row then falls back to "Signed out".
  expect([agentOne.mock.calls.length, state()]).toEqual([45, "Signed out"]);
  await service.act("agent:claude", "sign-in");
  signedIn = true;
  await vi.advanceTimersByTimeAsync(600_000);
  // The first question after the second try finds the agent signed in, so the count rises by one
  // and the waiting ends.
  expect([agentOne.mock.calls.length, state()]).toEqual([46, "Signed in"]);
});

it("shares with the agents what either side learns of a sign-in or sign-out", async () => {
  const bin = scratch("bin");
  const account = join(bin, "account");
  // The file `account` stands for being signed in: creating or deleting it changes the answer
  // without the hub or the service being told.
  const status = `[ -e ${account} ] && echo '{"loggedIn":true}' || echo '{"loggedIn":false}'`;
  const refused = `echo '{"type":"assistant","error":"authentication_failed"}'; echo '{"type":"result","is_error":true}'`;
  // `auth` answers the question about the sign-in, and `-p` plays a chat that is turned away once
  // it has read its message.
  const script = `#!/bin/sh\ncase $1 in auth) ${status};; -p) read -r message && ${refused};; esac\n`;
  writeFileSync(join(bin, "claude"), script, { mode: 0o755 });
  // Put in front of the real PATH before the hub is staged, so that this `claude` is found first.
  vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
  const { hub, projectId } = await stage({ watch: false });
  hub.removeAgent("stand-in");
  hub.addAgent({ template: "claude" });
  // `templates` is declared further down, which works because the probe isn't called before
  // `status` is.
  const { service, seen } = machine({
    probes: { agents: (refresh) => templates.connections(refresh) },
    // One half of the exchange: what the service finds out goes to the hub.
    onAgents: (connections) => void agentsSeen(hub, connections),
  });
  const templates = templateConnections();
  // The other half: the hub now uses this service as its own, so what its agents learn reaches the
  // rows. Without it, the checks on `seen.told` below would wait in vain.
  hub.services.system.made = service as never;
  const labels = () =>
    hub
      .providers()
      .starts()
      .map(({ label }) => label);
  await service.status(true);
  await hub.discoverAgents();
  await expect.poll(labels).toEqual(["Claude Code · signed out"]);

  writeFileSync(account, "");
  // Only the hub asks here, yet the service's row has to change.
  await hub.agentConnections().connections(true);
  await expect.poll(() => rowIn(seen.told.at(-1), "agent:claude").dot).toBe("ready");
  // From here the service does the asking and the hub's labels have to follow, first to signed out
  // and then back.
  rmSync(account);
  await service.status(true);
  await expect.poll(labels).toEqual(["Claude Code · signed out"]);
  writeFileSync(account, "");
  await service.status(true);
  await expect.poll(labels).toEqual(["Claude Code"]);

  // A chat learns of it, too.
  rmSync(account);
  // Neither side is asked to look again. The refused chat is the one source of the news, and both
  // the label and the row must take it up.
  await hub.send(hub.createThread(projectId), "Hello");
  await expect.poll(labels).toEqual(["Claude Code · signed out"]);
  await expect.poll(() => rowIn(seen.told.at(-1), "agent:claude").state).toBe("Signed out");
});

it("says of a program that can't be asked about its sign-in what its last chat found out", async () => {
  const bin = scratch("bin");
  const account = join(bin, "account");
  // The program always agrees to `initialize`, so it seems to work until a session is opened.
  // Without the account file, all other requests get the error that signing in is required.
  const answer = `{ jsonrpc: "2.0", id, ...(method === "initialize" || fs.existsSync("${account}")
    ? { result: { protocolVersion: 1, sessionId: "1", stopReason: "end_turn" } }
    : { error: { code: -32000, message: "Authentication required" } }) }`;
  const agent = `require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method } = JSON.parse(line);
    if (id !== undefined) console.log(JSON.stringify(${answer}));
  })`;
  writeFileSync(join(bin, "agent.cjs"), `const fs = require("fs"); ${agent}`);
  // `--version` is answered by the shell alone, so a look at the version starts no agent and
  // learns nothing of the sign-in.
  const script = `#!/bin/sh\ncase $1 in --version) echo 0.72.0;; *) exec '${process.execPath}' ${join(bin, "agent.cjs")};; esac\n`;
  writeFileSync(join(bin, "gemini"), script, { mode: 0o755 });
  vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
  const { hub, projectId } = await stage({ watch: false });
  hub.removeAgent("stand-in");
  hub.addAgent({ template: "gemini" });
  const templates = templateConnections();
  const probes = { agents: (refresh: boolean) => templates.connections(refresh) };
  // The hub and the service share this one object, which is how a refusal met in a chat gets to
  // the row.
  const { service } = machine({ probes, refused: hub.refusedAgents });
  // Reads the state as it stands and starts no look, so a change seen here came from the chat.
  const row = () => {
    const { dot, state } = rowIn(service.state(), "agent:gemini");
    return `${dot} ${state}`;
  };
  const provider = () => {
    const [gemini] = hub.providers().current().providers;
    return gemini && [gemini.connected, gemini.untold, gemini.connect?.command];
  };
  await service.status(true);
  await hub.providers().list(true);
  // Before any chat the agent counts as connected, with `untold` set because its sign-in couldn't
  // be asked about.
  expect([row(), provider()]).toEqual(["ready 0.72.0", [true, true, undefined]]);
  const chat = hub.createThread(projectId);
  await hub.send(chat, "Hello");
  await expect.poll(row).toBe("missing Signed out");
  await hub.providers().list(true);
  expect(provider()).toEqual([false, undefined, "gemini"]);
  writeFileSync(account, "");
  // The same chat goes on after the sign-in, and one turn that succeeds is enough to take the
  // refusal back.
  await hub.send(chat, "Hello again");
  await expect.poll(row).toBe("ready 0.72.0");
  expect(provider()).toEqual([true, true, undefined]);
});

it("says why the live link was not turned off, though it is on, for as long as that holds", async () => {
  let isRunning = true;
  // The link is on and KiCad runs, so turning it off is refused. The reason has to show in a row
  // that would otherwise just say "On".
  const probes = { kicadApi: async () => true, kicadRunning: async () => isRunning };
  const { service } = machine({ kicad: "/kicad/9.0.7", probes });
  const row = rowIn(await service.act("link", "turn-off"), "link");
  expect([row.state, row.failed, row.title]).toEqual([
    "Close KiCad first",
    true,
    expect.stringMatching(/ then turn the live link off\.$/),
  ]);
  // The reason held only while KiCad was running, so the next plain look drops it.
  isRunning = false;
  expect(rowIn(await service.status(), "link").state).toBe("On");
});

it("notices what was installed or upgraded by hand, and tells it", async () => {
  const git = { ok: false, version: "2.47.3", path: "/bin/git" };
  let api: boolean | null = false;
  // The spread gives the service a copy. Handing over `git` itself would let a later change alter
  // the earlier result too, and there would be no difference to notice.
  const { service, seen } = machine({ probes: { git: async () => ({ ...git }), kicadApi: async () => api } });
  // The first two rows are KiCad and git.
  const states = async () => (await service.status()).rows.slice(0, 2).map(({ state }) => state);
  expect(await states()).toEqual(["Missing", "Missing"]);
  seen.found.push(kicadAt("/kicad/9.0.7"));
  git.ok = true;
  expect(await states()).toEqual(["9.0.7", "2.47.3"]);
  // KiCad's preferences have the live link, too.
  api = true;
  expect(rowIn(await service.status(), "link").state).toBe("On");
  api = false;

  // Fails because there is no settings file at that path, and the row keeps the refusal as its
  // title.
  await service.act("link", "turn-on");
  const refusal = "/settings/9.0/kicad_common.json does not exist";
  expect(rowIn(service.state(), "link").title).toMatch(refusal);
  // The person asked for a fresh look, which clears the old refusal although nothing has changed.
  expect(rowIn(await service.status(true), "link").title).not.toMatch(refusal);
  // With `null` the link's setting is unknown, and an ordinary look keeps the refusal. Once the
  // answer turns to `false`, the situation is a new one and the refusal goes.
  api = null;
  await service.act("link", "turn-on");
  expect(rowIn(await service.status(), "link").title).toMatch(refusal);
  api = false;
  expect(rowIn(await service.status(), "link").title).not.toMatch(refusal);
  await service.act("link", "turn-on");
  // Another KiCad has its own settings, so a refusal about 9.0's file no longer applies and the
  // title names 10.0's.
  seen.found[0] = kicadAt("/kicad/10.0.7");
  await service.kicadChanged();
  expect(rowIn(seen.told.at(-1), "link")).toMatchObject({
    state: "Off",
    title: expect.stringMatching(/^\/settings\/10.0\/kicad_common.json\n/),
  });
});

// Node's own path certainly exists and `/none` doesn't. The absent program raises the count from 2
// to 3, so a command of the person's own that can't be found counts as something to see to.
it.each([
  [process.execPath, "ready", 2],
  ["/none", "absent", 3],
])("counts the person's own program %s as an agent that is %s", async (command, dot, count) => {
  const own = { id: "mine", template: null, label: "Mine", driver: "acp" as const, command, args: [] };
  const state = await machine({ agents: () => [own] }).service.status();
  expect([rowIn(state, "own:mine").dot, setupCount(state.rows)]).toEqual([dot, count]);
});
