// What the buttons of the Setup rows do. Each operation fails with a sentence for the row's tooltip, and counts as done
// only once the probes find what it installed.

import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join, resolve, win32 } from "node:path";
import { isText, listOf } from "@gavrovesk/protocol/json";
import { KIKIT_ORIGIN } from "@gavrovesk/protocol/setup";
import type { EmStatus } from "@gavrovesk/protocol/wire/em";
import type { InstallEntry } from "@gavrovesk/protocol/wire/system";
import { prependPath } from "../env.js";
import { nullIfMissing, renameRetry, scratchRm } from "../files.js";
import { logFailure } from "../hub/core.js";
import { noKicad } from "../kicad/register.js";
import { commonOf } from "../kicad/settings.js";
import { relativeIn } from "../paths.js";
import { readChoices, setEmConsent } from "./choices.js";
import { type Lookout, or, type SetupFacts } from "./facts.js";
import { CANCELED, type StepResult } from "./installers.js";
import { LiveLinkRefused } from "./livelink.js";
import {
  agentPlan,
  EMERGE,
  emLibsPlan,
  gitPlan,
  type InstallPlan,
  type InstallStep,
  kicadPlan,
  ngspicePlan,
} from "./plans.js";
import type { SetupInstallers } from "./probes.js";
import { INSTALLING, type InstallProgress, lastLines, phaseOf } from "./progress.js";
import { forgetInstall } from "./record.js";
import { RELEASE_HOST } from "./release.js";

/** What the setup needs of the hub. */
export interface SetupHost {
  /** Installs the RF solver, and notes the person's consent. */
  emInstall(onProgress: (words: string) => void, signal: AbortSignal): Promise<EmStatus>;
  /** Null: the one that is found. */
  setNgspice(lib: string | null): void;
  /**
   * Called once an agent is found after its install. A failure here is only logged, as the agent
   * itself is installed.
   */
  agentInstalled?(template: string): unknown;
}

export interface Machine extends Lookout, SetupHost {
  installers: SetupInstallers;
  /** The person's home folder. */
  userHome: string;
}

export interface InstallContext extends Machine {
  /**
   * Taken before the operation began. What an install may have changed has to be asked of the
   * probes again.
   */
  facts: SetupFacts;
  signal: AbortSignal;
  progress(progress: InstallProgress, detail?: string): void;
  output(text: string): void;
}

/**
 * The entry without its date, which an operation does not set.
 */
export type Installed = Omit<InstallEntry, "date">;

export interface Operation {
  /** Answers what to record, if anything. */
  run(context: InstallContext): Promise<Installed | null>;
  /** Shown in place of the progress, and then without Cancel. */
  words?: string;
  /** Shown after a failure, even on a row that is ready. */
  failed?: string;
  /** False: too short to be shown as running. */
  shown?: false;
}

/**
 * Keyed by action, a space and the item, as operationFor puts them together. Agents and KiKits are
 * not here, because their items carry an id or a KiCad major.
 */
const OPERATIONS = new Map<string, Operation>([
  ["install kicad", { run: installKicad }],
  ["install git", { run: installGit }],
  ["install em", { run: installEm }],
  ["remove em", { run: removeEm, words: "Removing", failed: "Remove failed" }],
  ["install spice", { run: installNgspice }],
  ["turn-on link", { run: (context) => turnLink(context, true), shown: false }],
  ["turn-off link", { run: (context) => turnLink(context, false), shown: false, failed: "Not turned off" }],
  ["add plugin", { run: addPlugin, shown: false }],
  ["remove plugin", { run: removePlugin, shown: false, failed: "Remove failed" }],
]);

/**
 * "install" with "kikit:9" gives kind "kikit" and which "9", so KiKit is installed for KiCad 9.
 * Any other action skips the pattern and is looked up in the map, so "remove" with "kikit:9" finds
 * nothing and answers undefined.
 */
export function operationFor(item: string, action: string): Operation | undefined {
  const [, kind, which = ""] = (action === "install" && /^(agent|kikit):(.+)$/.exec(item)) || [];
  if (kind === "agent") return { run: (context) => installAgent(context, which) };
  if (kind === "kikit") return { run: (context) => installKikit(context, Number(which)) };
  return OPERATIONS.get(`${action} ${item}`);
}

/**
 * A disk image goes to its own installer; every other plan goes through runPlan. Either way the
 * register is refreshed afterwards, and a KiCad without a version counts as a failure.
 */
async function installKicad(context: InstallContext): Promise<Installed> {
  const { facts, probes, signal } = context;
  const plan = kicadPlan(facts.platform, facts.tools, facts.osRelease);
  if (plan.kind === "dmg") {
    // The look asks for the release only where no KiCad was found, and leaves null when that
    // fails, so it is asked for here once more.
    const release = facts.release ?? (await probes.kicadRelease());
    if (!release) throw new Error(`The KiCad releases could not be read: no connection to ${RELEASE_HOST}?`);
    await context.installers.dmg(release, { signal, onProgress: context.progress });
  } else await runPlan(plan, context);
  probes.forget();
  await context.kicads.refresh();
  const version = (await context.kicads.current())?.version;
  if (!version)
    throw new Error(
      "KiCad was installed, but Vesk does not find its kicad-cli. Check again, or choose it with Other kicad-cli….",
    );
  return entryOf("kicad", "KiCad", version, plan);
}

async function installGit(context: InstallContext): Promise<Installed> {
  const { facts, probes, env } = context;
  // Forgets first, so that the answer can't be one from before the install.
  const askAgain = () => {
    probes.forget();
    return probes.git();
  };
  const plan = gitPlan(facts.platform, facts.tools, facts.osRelease);
  // The last argument matters only to a dialog plan, whose program returns while the installer is
  // still open: the wait ends when git answers.
  await runPlan(plan, context, async () => (await askAgain()).ok);
  // The installer changes the PATH of programs that start later, not the hub's.
  if (facts.platform === "win32")
    prependPath([win32.join(env.ProgramFiles || "C:\\Program Files", "Git", "cmd")], env, "win32");
  // Asked after the PATH was extended, since on Windows git could not be found by name before
  // that.
  const git = await askAgain();
  if (!git.ok) throw new Error("git was installed, but Vesk does not find it on PATH yet.");
  return entryOf("git", "git", git.version, plan);
}

/**
 * Runs the template's plan, puts the folders where the command may have landed on the hub's PATH,
 * and only then looks for the agent. Looking earlier could miss a command in a folder that is new
 * to the PATH.
 */
async function installAgent(context: InstallContext, id: string): Promise<Installed> {
  const { facts, userHome } = context;
  const template = facts.templates.find((template) => template.id === id);
  if (!template) throw new Error(`No agent “${id}”.`);
  const { label, command, install } = template;
  const plan = agentPlan(template, facts.platform, facts.tools);
  const step = plan.kind === "run" ? plan.steps[0] : undefined;
  const npm = step?.file === "npm" ? await context.installers.npmPrefix() : null;
  // Changes the step inside the plan itself, so it must happen before runPlan. A null prefix
  // leaves npm's own setting alone.
  if (step && npm !== null) step.env = { npm_config_prefix: npm };
  await runPlan(plan, context);

  // Places that don't apply come out as false and are filtered out below, as are folders that
  // don't exist. npm puts commands in the prefix itself on Windows and in its bin folder
  // elsewhere.
  const folders = [
    ...listOf(install.bin).map((folder) => isText(folder) && join(userHome, ...folder.split("/"))),
    npm !== null && (context.platform === "win32" ? npm : join(npm, "bin")),
    step?.file === "scoop" && join(userHome, "scoop", "shims"),
  ];
  prependPath(folders.filter(isText).filter(existsSync), context.env, context.platform);

  const connection = await context.probes.agentOne(id);
  if (!connection?.installed) throw new Error(`${label} was installed, but Vesk does not find \`${command}\` on PATH.`);
  try {
    await context.agentInstalled?.(id);
  } catch (error) {
    logFailure(`${label} installed; adding it to the agents`)(error);
  }
  return entryOf(`agent:${id}`, label, connection.version, plan);
}

/**
 * Looks the KiCad up among the present installs, not in the facts. A major that is not a number
 * becomes NaN, which equals nothing, and so fails as not found.
 */
async function installKikit(context: InstallContext, major: number): Promise<Installed> {
  const { kicads, probes, signal, progress } = context;
  const found = (await probes.kikits(await kicads.all())).find(({ kicad }) => kicad.major === major);
  if (!found) throw new Error(`KiCad ${major} was not found.`);
  const onProgress = (words: string) => progress(phaseOf(words), words);
  return kikitEntry(major, await probes.installKikit(found.kicad, { signal, onProgress }));
}

/**
 * The system libraries come first, and a failure there ends the install before the solver is
 * fetched.
 */
async function installEm(context: InstallContext): Promise<Installed> {
  if (context.facts.emLibs.length > 0) await installEmLibs(context);
  const status = await context.emInstall((words) => context.progress(phaseOf(words), words), context.signal);
  if (status.state !== "ready") throw new Error(status.error ?? "The RF solver was not installed.");
  return emEntry(status.version);
}

async function installEmLibs(context: InstallContext): Promise<void> {
  const { tools, osRelease, emLibs } = context.facts;
  const { step, command } = emLibsPlan(tools, osRelease, emLibs);
  // Without a step Vesk can't install them itself, so the message names the libraries, with the
  // command to type where there is one.
  if (!step) throw new Error(`The RF solver needs ${emLibs.join(", ")}${command ? `: ${command}` : "."}`);
  succeeded(await runSteps([step], context), context, command);
  // Asks only for the libraries that were missing before. The package manager's success alone does
  // not prove that they are there.
  const missing = await context.probes.missingLibs(emLibs);
  if (missing.length > 0) throw new Error(`The RF solver still needs ${missing.join(", ")}.`);
}

/**
 * Both refusals come before anything is touched: the folder must lie inside the hub's em folder,
 * and the solver must not be one that the environment names.
 */
async function removeEm({ home, env, emDir }: InstallContext): Promise<null> {
  const folder = resolve(emDir());
  if (!relativeIn(resolve(home, "em"), folder))
    throw new Error("Not removed: that folder is not inside Vesk’s em folder.");
  if (env.GAVROVESK_EM_PYTHON)
    throw new Error("The solver comes from GAVROVESK_EM_PYTHON; Vesk has nothing to remove.");
  // Aside first: a deletion that stops half-way would leave a solver that counts as ready and fails every run.
  const aside = `${folder}.removed`;
  // An earlier removal that stopped half-way may have left this folder, which would be in the way
  // of the rename.
  await rm(aside, scratchRm());
  await renameRetry(folder, aside).catch(nullIfMissing);
  // Consent and record go as soon as the solver is out of its place, before the long deletion. If
  // that fails, neither still speaks of a solver that is gone.
  setEmConsent(home, false);
  forgetInstall(home, "em");
  await rm(aside, scratchRm());
  return null;
}

async function installNgspice(context: InstallContext): Promise<Installed> {
  const { facts, probes } = context;
  const plan = ngspicePlan(facts.tools, facts.osRelease);
  await runPlan(plan, context);
  // Hands the hub the saved choice again, or null for the one that is found, before the probe
  // below looks for the library.
  context.setNgspice(readChoices(context.home).ngspice ?? null);
  if (!(await probes.ngspice(await context.kicads.current(), context.env)))
    throw new Error("ngspice was installed, but Vesk does not find libngspice.so.0.");
  // A simulator that does not answer costs only the version in the record, not the install.
  return entryOf("ngspice", "ngspice", (await or(null, probes.simulator))?.version ?? null, plan);
}

/**
 * Needs a KiCad that answers with its version, because the settings file is worked out from it.
 * Null means that nothing is recorded, as for the plugin operations below.
 */
async function turnLink({ kicads, installers }: InstallContext, on: boolean): Promise<null> {
  const kicad = await kicads.current();
  if (!kicad?.version) throw new LiveLinkRefused("Needs KiCad", "No KiCad found.");
  await installers.liveLink(commonOf(kicad), on);
  return null;
}

async function addPlugin({ kicads, probes }: InstallContext): Promise<null> {
  const kicad = await kicads.current();
  if (!kicad) throw noKicad();
  await probes.installPlugin(kicad);
  return null;
}

async function removePlugin({ kicads, probes }: InstallContext): Promise<null> {
  const kicad = await kicads.current();
  if (!kicad) throw noKicad();
  await probes.removePlugin(kicad);
  return null;
}

// Plans

/** `done` tells a dialog's wait that the tool is there. */
async function runPlan(plan: InstallPlan, context: InstallContext, done = async () => true): Promise<void> {
  // Only a "run" plan brings a command for the person to type instead; the other kinds fail with
  // their reason alone.
  succeeded(await carryOut(plan, context, done), context, plan.kind === "run" ? plan.instead : null);
}

/**
 * Answers how the program ended without judging it, which is left to `succeeded`. Only a plan that
 * can't be carried out here throws at once, naming its source.
 */
function carryOut(plan: InstallPlan, context: InstallContext, done: () => Promise<boolean>): Promise<StepResult> {
  const { installers, signal, output: onOutput } = context;
  switch (plan.kind) {
    case "run":
      return runSteps(plan.steps, context);
    case "script":
      return installers.script(plan, { signal, onOutput });
    case "terminal":
      return installers.terminal(plan.step, { signal, onOutput });
    case "dialog":
      // The dialog's wait passes on no output that could move the progress, so the phase is set
      // here.
      context.progress(INSTALLING);
      return installers.installer(plan.step, { signal, done });
    default:
      throw new Error(`Vesk cannot install this here: ${sourceOf(plan)}.`);
  }
}

/**
 * Later steps may build on earlier ones, so the first that does not end with 0 stops the rest, one
 * ended by a signal (null) included. The result is that of the last step run.
 */
async function runSteps(steps: InstallStep[], { installers, signal, output }: InstallContext): Promise<StepResult> {
  let result: StepResult = { code: 0, output: "" };
  for (const step of steps) {
    result = await installers.run(step, { signal, onOutput: output });
    if (result.code !== 0) break;
  }
  return result;
}

/** With these words pkcon ends with 0, and has installed nothing. */
const NO_PACKAGEKIT = /^Failed to contact PackageKit/m;

/**
 * Turns a result into an error or lets it pass. The abort is looked at first, so a cancel reads as
 * one even if the program had just ended with 0.
 */
function succeeded({ code, output }: StepResult, { signal }: InstallContext, instead?: string | null): void {
  if (signal.aborted) throw new Error(CANCELED);
  if (code === 0 && !NO_PACKAGEKIT.test(output)) return;
  // A program that printed nothing still gets a sentence: code 3 gives "Exited with 3." and null
  // gives "Exited with a signal."
  const reason = lastLines(output) || `Exited with ${code ?? "a signal"}.`;
  throw new Error(instead ? `${reason}\nInstall it in a terminal: ${instead}` : reason);
}

// What is recorded

const sourceOf = (plan: InstallPlan) => (plan.kind === "download" ? plan.url : plan.source);

/**
 * The plan's origin is spread last, so a field that it shares with those above would win.
 */
const entryOf = (id: string, name: string, version: string | null, plan: InstallPlan): Installed => ({
  id,
  name,
  version,
  source: sourceOf(plan),
  ...plan.origin,
});

/**
 * Shared by the solver and KiKit entries, which have no install plan to take a source from.
 */
const source = "PyPI, hash-locked (uv)";

export const emEntry = (version: string): Installed => ({ id: "em", name: "EMerge", version, source, ...EMERGE });

/**
 * The major is part of the id, so each KiCad has a KiKit entry of its own: 9 gives "kikit:9", the
 * same form that operationFor reads.
 */
export const kikitEntry = (major: number, version: string): Installed => ({
  id: `kikit:${major}`,
  name: `KiKit (KiCad ${major})`,
  version,
  source,
  ...KIKIT_ORIGIN,
});
