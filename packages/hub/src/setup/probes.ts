// All that the setup service knows of the machine: probes, which find out, and installers, which change it. Both are
// records of operations, so that the hub and tests can replace single ones.

import { constants } from "node:fs";
import { access, lstat, readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { recordOf } from "@gavrovesk/protocol/json";
import type { AgentConnection } from "@gavrovesk/protocol/wire/agents";
import type { SimStatus } from "@gavrovesk/protocol/wire/sim";
import { AgentConnections, type ProbeOptions } from "../agents/probes.js";
import { AGENT_TEMPLATES } from "../agents/templates.js";
import { findEm } from "../em/install.js";
import { findCommand } from "../env.js";
import { codeOf, readObject } from "../files.js";
import { kicadRunning } from "../kicad/held.js";
import { installPlugin, pluginInstalled, pluginsDir, removePlugin } from "../kicad/plugin.js";
import type { Kicad } from "../kicad/register.js";
import { commonOf, kicadConfigHome } from "../kicad/settings.js";
import { installKikit } from "../panel/kikit/install.js";
import { findKikit, forgetProbes, type KikitHost, kikitHosts } from "../panel/kikit.js";
import { MB, run } from "../run.js";
import { findNgspice, ngspiceWhy } from "../sim/engine/find.js";
import { type DmgOptions, installKicadDmg } from "./dmg.js";
import { type Followed, runFollowed, runInTerminal, runScript, waitForInstaller } from "./installers.js";
import { switchKicadApi } from "./livelink.js";
import { INSTALLER_NAMES, type InstallStep, type ScriptPlan, type SetupTools } from "./plans.js";
import { lastLines } from "./progress.js";
import { type KicadRelease, kicadRelease } from "./release.js";
import { hasTerminal, openTerminal } from "./terminal.js";

export type SetupProbes = ReturnType<typeof realProbes>;
export type SetupInstallers = ReturnType<typeof realInstallers>;

export interface KikitFacts {
  kicad: KikitHost;
  /** KiKit's, when it is ready. */
  version: string | null;
  error: string | null;
  where: "env" | "kicad" | "vesk" | null;
  /** The version of that KiCad's Python. */
  python: string | null;
}

export interface GitFacts {
  ok: boolean;
  version: string | null;
  path: string | null;
}

export const NO_GIT: GitFacts = { ok: false, version: null, path: null };

/** One agent for each template, whether the person has added it or not. */
export const templateConnections = (options: Partial<ProbeOptions> = {}): AgentConnections =>
  new AgentConnections(
    () => AGENT_TEMPLATES.map(({ id, label, driver, command, args }) => ({ id, label, driver, command, args })),
    { ...options, models: false },
  );

export function realProbes(home: string, connections: AgentConnections, platform: NodeJS.Platform = process.platform) {
  return {
    kicadApi,
    kicadRunning,
    kicadRelease,
    plugin: async (kicad: Kicad) => pluginInstalled(pluginsDir(kicad)),
    installPlugin: async (kicad: Kicad) => installPlugin(pluginsDir(kicad)),
    removePlugin: async (kicad: Kicad) => removePlugin(pluginsDir(kicad)),
    ngspice: findNgspice,
    /** Whether that ngspice starts. Only the simulation service can tell. */
    simulator: async (): Promise<Pick<SimStatus, "version" | "why"> | null> => null,
    ngspiceWhy,
    emStatus: async () => (await findEm(home)).status,
    async emPython(): Promise<string | null> {
      const { env } = await findEm(home);
      return env?.base ?? env?.python ?? null;
    },
    missingLibs,
    dirSize,
    kikits: (kicads: readonly Kicad[]) => kikits(home, kicads),
    installKikit: async (kicad: KikitHost, options: { signal: AbortSignal; onProgress(words: string): void }) =>
      (await installKikit(home, kicad, options)).version,
    pythonVersion: pyVersion,
    /** Of the Node.js that programs from npm run on. */
    async nodeVersion(): Promise<string | null> {
      const { error, stdout } = await run(findCommand("node") ?? "node", ["--version"], { timeoutMs: 15_000 });
      return error ? null : firstVersion(stdout);
    },
    git: () => git(platform),
    agents: (refresh: boolean): Promise<AgentConnection[]> => connections.connections(refresh),
    agentOne: (id: string) => connections.refreshOne(id),
    tools: (): SetupTools => Object.fromEntries(INSTALLER_NAMES.map((name) => [name, findCommand(name) !== null])),
    terminal: () => hasTerminal(platform),
    /** Something may have been installed since the probes last asked. */
    forget(): void {
      forgetProbes();
      connections.invalidate();
    },
  };
}

export function realInstallers(home: string, connections: AgentConnections, running: () => Promise<boolean>) {
  const work = join(home, "setup");
  return {
    run: (step: InstallStep, options: Followed) => runFollowed(step, options),
    script: (plan: ScriptPlan, options: Followed) => runScript(plan, work, options),
    dmg: (release: KicadRelease, options: Omit<DmgOptions, "work">) =>
      installKicadDmg(release, { ...options, work: join(work, "kicad") }),
    // The window's own PATH may not hold the program.
    terminal: (step: InstallStep, options: Followed) =>
      runInTerminal({ ...step, file: findCommand(step.file) ?? step.file }, work, { ...options, open: openInTerminal }),
    installer: waitForInstaller,
    async signIn(id: string): Promise<void> {
      await connections.signIn(id, (line) => openTerminal(line, work));
    },
    liveLink: (file: string, on: boolean) => switchKicadApi(file, on, { running }),
    npmPrefix,
  };
}

/** The KiKit of every KiCad. */
async function kikits(home: string, kicads: readonly Kicad[]): Promise<KikitFacts[]> {
  const facts = kikitHosts(kicads).map(async (host) => {
    const [{ status }, python] = await Promise.all([
      findKikit(home, host.major, [host.kicad!]),
      pyVersion(host.python),
    ]);
    return {
      kicad: host,
      version: status.state === "ready" ? status.version : null,
      error: status.error,
      where: status.where,
      python,
    };
  });
  return Promise.all(facts);
}

async function openInTerminal(file: string): Promise<void> {
  const { code, output } = await runFollowed({ file: "/usr/bin/open", args: ["-a", "Terminal", file] });
  if (code !== 0) throw new Error(`Terminal did not open: ${lastLines(output)}`);
}

/**
 * The folder in which npm installs programs. The npm of a Linux distribution has /usr, where only root may write; then
 * it is the one in which agents' own installers put them, too.
 */
async function npmPrefix(): Promise<string | null> {
  const { code, output } = await runFollowed({ file: "npm", args: ["prefix", "-g"] });
  const prefix = code === 0 ? lastLines(output, 1) : "";
  if (prefix === "") return null;
  if (process.platform === "win32") return prefix;
  for (const folder of ["lib/node_modules", "lib", "."]) {
    const refused = await access(join(prefix, folder), constants.W_OK).then(() => null, codeOf);
    if (refused !== "ENOENT") return refused === null ? prefix : join(homedir(), ".local");
  }
  return prefix;
}

/** Whether a KiCad's API server is on; null when its settings don't say. */
async function kicadApi(kicad: Kicad): Promise<boolean | null> {
  const on = recordOf(readObject(commonOf(kicad))?.api).enable_server;
  return typeof on === "boolean" ? on : null;
}

async function git(platform: NodeJS.Platform): Promise<GitFacts> {
  const path = findCommand("git");
  if (path === null) return NO_GIT;
  // Without the Command Line Tools that git is a stub, which opens their installer when it is run.
  const maybeStub = platform === "darwin" && path === "/usr/bin/git";
  if (maybeStub && (await run("/usr/bin/xcode-select", ["-p"], { timeoutMs: 10_000 })).error) return NO_GIT;
  const { error, stdout } = await run(path, ["--version"], { timeoutMs: 15_000 });
  return { ok: !error, version: firstVersion(stdout), path };
}

/** None where the linker's cache can't be listed. ldconfig is seldom on a user's PATH. */
async function missingLibs(sonames: readonly string[]): Promise<string[]> {
  for (const ldconfig of ["/sbin/ldconfig", "/usr/sbin/ldconfig", "/usr/bin/ldconfig"]) {
    const { error, stdout } = await run(ldconfig, ["-p"], { timeoutMs: 10_000, maxBuffer: 16 * MB });
    if (error) continue;
    const there = new Set(Array.from(stdout.matchAll(/^[ \t]+(\S+) \(/gm), ([, soname]) => soname));
    return sonames.filter((soname) => !there.has(soname));
  }
  return [];
}

export async function pyVersion(python: string): Promise<string | null> {
  const env = { ...process.env, KICAD_CONFIG_HOME: kicadConfigHome() };
  const { error, stdout, stderr } = await run(python, ["--version"], { timeoutMs: 15_000, env });
  return error ? null : firstVersion(stdout + stderr);
}

const firstVersion = (text: string) => /\d+(\.\d+)+/.exec(text)?.[0] ?? null;

/** The bytes of the files below a folder, links not followed; null when a folder can't be listed. */
export const dirSize = (folder: string): Promise<number | null> => sizeBelow(folder).catch(() => null);

async function sizeBelow(folder: string): Promise<number> {
  const sizes = (await readdir(folder, { withFileTypes: true })).map(async (entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return sizeBelow(path);
    // a file that is gone since
    return (entry.isFile() && (await lstat(path).catch(() => null))?.size) || 0;
  });
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}
