// One look at the machine. The probes run in two waves, the second asking only what the first made necessary, and a
// probe that fails never fails the look.

import { readFileSync } from "node:fs";
import type { AgentConnection, AgentTemplate } from "@gavrovesk/protocol/wire/agents";
import type { EmStatus } from "@gavrovesk/protocol/wire/em";
import { AGENT_TEMPLATES } from "../agents/templates.js";
import type { Env } from "../env.js";
import type { Kicad, Register } from "../kicad/register.js";
import { commonOf } from "../kicad/settings.js";
import { KIKIT_SIZE } from "../panel/kikit.js";
import type { NgspiceInstall } from "../sim/engine/find.js";
import { readChoices } from "./choices.js";
import { GMSH_SONAMES, type SetupPlatform, type SetupTools } from "./plans.js";
import { type GitFacts, type KikitFacts, NO_GIT, type SetupProbes } from "./probes.js";
import type { KicadRelease } from "./release.js";

export interface SetupFacts {
  platform: SetupPlatform;
  arch: string;
  tools: SetupTools;
  /** The text of /etc/os-release on Linux. */
  osRelease: string;
  /** Whether a terminal window can be shown. */
  terminal: boolean;

  /** The one in use, also when it does not answer. */
  kicad: Kicad | null;
  installs: readonly Kicad[];
  chosenKicad: string | null;
  kicadFromEnv: boolean;
  /** Asked only where KiCad would be downloaded. */
  release: KicadRelease | null;
  /** Whether KiCad's API server is on, and the settings file that says so. */
  api: boolean | null;
  kicadCommon: string | null;
  kicadRunning: boolean;
  plugin: boolean;

  ngspice: NgspiceInstall | null;
  /** Its version, or why it does not start. */
  simulator: Awaited<ReturnType<SetupProbes["simulator"]>>;
  /** Why this KiCad's own ngspice can't be used. */
  ngspiceWhy: string | null;
  ngspiceChosen: string | null;
  ngspiceFromEnv: boolean;

  em: EmStatus;
  emDir: string;
  emSize: number | null;
  emPython: string | null;
  emPythonVersion: string | null;
  /** The Python that the environment names for the solver. */
  emFromEnv: string | null;
  /** The solver's system libraries that Linux lacks. */
  emLibs: string[];

  kikits: KikitFacts[];
  kikitSize: string;
  git: GitFacts;
  /** Null where there is none, or it doesn't answer. */
  nodeVersion: string | null;
  templates: readonly AgentTemplate[];
  agents: AgentConnection[];
}

/** Where a look is taken, and with what. */
export interface Lookout {
  /** The hub's. */
  home: string;
  kicads: Pick<Register, "all" | "current" | "named" | "refresh">;
  probes: SetupProbes;
  env: Env;
  platform: NodeJS.Platform;
  arch: string;
  osRelease(): string;
  emDir(): string;
}

const NO_SOLVER: EmStatus = {
  state: "error",
  error: "Not found",
  source: null,
  version: "",
  download: "",
  size: "",
  platform: "",
};

export async function gather(at: Lookout, refresh: boolean): Promise<SetupFacts> {
  const { probes, env } = at;
  if (refresh) {
    probes.forget();
    await at.kicads.refresh();
  }
  const [kicad, installs] = await Promise.all([at.kicads.current(), at.kicads.all()]);
  const working = kicad?.version ? kicad : null;
  const choices = readChoices(at.home);
  const platform = at.platform === "darwin" || at.platform === "win32" ? at.platform : "linux";
  const emDir = at.emDir();

  const first = await allOf({
    ngspice: or(null, () => probes.ngspice(kicad, env)),
    em: or(NO_SOLVER, probes.emStatus),
    emPython: or(null, probes.emPython),
    kikits: or([], () => probes.kikits(installs)),
    git: or(NO_GIT, probes.git),
    nodeVersion: or(null, probes.nodeVersion),
    agents: or([], () => probes.agents(refresh)),
    kicadRunning: or(false, probes.kicadRunning),
  });
  const { ngspice, em, emPython } = first;
  const solverReady = em.state === "ready";
  const second = await allOf({
    simulator: or(null, () => (ngspice ? probes.simulator() : null)),
    ngspiceWhy: or(null, () => probes.ngspiceWhy(kicad)),
    emSize: or(null, () => (solverReady && em.source !== "env" ? probes.dirSize(emDir) : null)),
    emPythonVersion: or(null, () => (emPython ? probes.pythonVersion(emPython) : null)),
    emLibs: or([], () => (platform === "linux" && !solverReady ? probes.missingLibs(GMSH_SONAMES) : [])),
    release: or(null, () => (!kicad && platform !== "linux" ? probes.kicadRelease() : null)),
    tools: or({}, probes.tools),
    terminal: or(false, probes.terminal),
    osRelease: or("", () => (platform === "linux" ? at.osRelease() : "")),
  });
  return {
    ...first,
    ...second,
    // Asked last, though they wait for nothing: the person may have turned them on during the look.
    ...(await changesOf(probes, kicad)),
    platform,
    arch: at.arch,
    kicad,
    installs,
    kicadCommon: working && commonOf(working),
    chosenKicad: choices.kicadCli ?? null,
    kicadFromEnv: Boolean(env.GAVROVESK_KICAD_CLI),
    ngspiceChosen: choices.ngspice ?? null,
    ngspiceFromEnv: Boolean(env.GAVROVESK_NGSPICE),
    emDir,
    emFromEnv: env.GAVROVESK_EM_PYTHON || null,
    kikitSize: KIKIT_SIZE,
    templates: AGENT_TEMPLATES,
  };
}

/** What the setup changes of KiCad's own. */
export function changesOf(probes: SetupProbes, kicad: Kicad | null): Promise<Pick<SetupFacts, "api" | "plugin">> {
  const working = kicad?.version ? kicad : null;
  return allOf({
    api: or(null, () => working && probes.kicadApi(working)),
    plugin: or(false, () => working !== null && probes.plugin(working)),
  });
}

export const readOsRelease = (): string => readFileSync("/etc/os-release", "utf8");

/** A probe's answer, or the fallback when it fails. */
export async function or<T>(fallback: NoInfer<T>, probe: () => T | Promise<T>): Promise<T> {
  try {
    return await probe();
  } catch {
    return fallback;
  }
}

async function allOf<T extends object>(asked: { [Name in keyof T]: Promise<T[Name]> }): Promise<T> {
  const answers = Object.entries(asked).map(async ([name, answer]) => [name, await answer]);
  return Object.fromEntries(await Promise.all(answers));
}
