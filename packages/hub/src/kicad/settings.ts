// The environment in which the hub and its agents run KiCad. KiCad writes its settings whenever it runs, and the
// person's must stay as they are; yet a design must find the same libraries and path variables as in the person's own
// KiCad. So KiCad gets a settings folder of ours, into which the few files that decide this are copied before each run.

import { copyFile, mkdir, open, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join, resolve } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { Env } from "../env.js";
import { isReachable, renameRetry } from "../files.js";
import { kicadCliVersion, kicadConfigHome } from "./cli.js";

const SHARED_SETTINGS = ["kicad_common.json", "sym-lib-table", "fp-lib-table", "design-block-lib-table"] as const;

/** The folder in which the person's KiCad keeps one settings folder per version. */
export async function personalKicadBase(): Promise<string> {
  const { env, platform } = process;
  if (env.KICAD_CONFIG_HOME) return env.KICAD_CONFIG_HOME;
  const home = homedir();
  if (platform === "darwin") return join(home, "Library/Preferences/kicad");
  if (platform === "win32") return join(env.APPDATA ?? join(home, "AppData/Roaming"), "kicad");
  const usual = join(env.XDG_CONFIG_HOME || join(home, ".config"), "kicad");
  const flatpak = join(home, ".var/app/org.kicad.KiCad/config/kicad");
  return !(await isReachable(usual)) && (await isReachable(flatpak)) ? flatpak : usual;
}

/** The person's settings folder of one settings version ("10.0"). */
export async function personalKicadSettings(version: string): Promise<string> {
  return join(await personalKicadBase(), version);
}

/** The environment for a KiCad program, its settings folder in step with the person's own. */
export async function kicadEnv(cli: string, env: Env = process.env): Promise<Env> {
  const version = await kicadCliVersion(cli);
  if (version === null) await mkdir(kicadConfigHome(), { recursive: true }).catch(() => {});
  else await inStep(settingsVersion(version));
  return { ...env, KICAD_CONFIG_HOME: kicadConfigHome() };
}

/** The settings folder for an agent's own KiCad runs, in step for every version that the person has. */
export async function agentKicadConfig(cli: string): Promise<string> {
  const versions = new Set(await personalVersions());
  const own = await kicadCliVersion(cli);
  if (own !== null) versions.add(settingsVersion(own));
  await mkdir(kicadConfigHome(), { recursive: true }).catch(() => {});
  await Promise.all([...versions].map(inStep));
  return kicadConfigHome();
}

/** The settings version of the KiCad that saved a file, as its first lines tell. */
export async function savedBy(file: string): Promise<string | null> {
  const head = await readStart(file, 512).catch(() => "");
  return /\(generator_version\s+"(\d+\.\d+)"\)/.exec(head)?.[1] ?? null;
}

/** At most the first bytes of a file, as text. */
export async function readStart(file: string, bytes: number): Promise<string> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(bytes), 0, bytes, 0);
    return buffer.toString("utf8", 0, bytesRead);
  } finally {
    await handle.close();
  }
}

/** One sentence for a run of kicad-cli that did not do its work. */
export async function cliFailure(what: string, stderr: string, file: string | undefined, cli: string): Promise<string> {
  const [saved, have] = await Promise.all([file === undefined ? null : savedBy(file), kicadCliVersion(cli)]);
  if (have === null && stderr.trim() === "")
    return `${what} failed: ${cli} does not start. Choose a working KiCad in Settings › Setup.`;
  if (file !== undefined && saved && have && Number.parseFloat(saved) > Number.parseFloat(have))
    return `${what} failed: ${basename(file)} was saved by KiCad ${saved}; the KiCad Vesk uses here is ${have}, which cannot read it. Install KiCad ${saved} or later.`;
  const lines = stderr
    .trim()
    .split("\n")
    .filter((line) => !/Font '.*' not found/.test(line));
  return `${what} failed: ${lines.at(-1)?.trim() || "no output"}`;
}

export const settingsVersion = (version: string) => version.split(".").slice(0, 2).join(".");

/** Orders settings versions: "9.0" before "10.0". */
export function byVersion(a: string, b: string): number {
  const [majorA = 0, minorA = 0] = a.split(".").map(Number);
  const [majorB = 0, minorB = 0] = b.split(".").map(Number);
  return majorA - majorB || minorA - minorB;
}

async function personalVersions(): Promise<string[]> {
  const names = await readdir(await personalKicadBase()).catch(() => []);
  return names.filter((name) => /^\d+\.\d+$/.test(name)).sort(byVersion);
}

/** Which of the person's folders a version copies: its own, else that of the newest older KiCad. */
async function sourceOf(version: string): Promise<string | null> {
  const older = (await personalVersions()).filter((name) => byVersion(name, version) < 0).reverse();
  for (const name of [version, ...older]) {
    const folder = await personalKicadSettings(name);
    if ((await stat(folder).catch(() => null))?.isDirectory()) return folder;
  }
  return null;
}

/** How the two sides of each copied file looked when they were last compared. */
interface Copies {
  from: string | null;
  files: Record<string, { theirs: string; mine: string }>;
}

const copiesRead = new Map<string, Promise<Copies>>();

function copiesIn(file: string): Promise<Copies> {
  let copies = copiesRead.get(file);
  if (!copies) copiesRead.set(file, (copies = readCopies(file)));
  return copies;
}

async function readCopies(file: string): Promise<Copies> {
  const copies: Copies = { from: null, files: {} };
  try {
    const { from, files } = JSON.parse(await readFile(file, "utf8"));
    if (typeof from === "string") copies.from = from;
    for (const name of SHARED_SETTINGS) {
      const { theirs, mine } = files?.[name] ?? {};
      if (typeof theirs === "string" && typeof mine === "string") copies.files[name] = { theirs, mine };
    }
  } catch {
    // there is none yet, or it is damaged: everything is copied anew
  }
  return copies;
}

const steps = new Map<string, Promise<void>>();

/** Brings one version in step; requests for the same version run one after another. */
function inStep(version: string): Promise<void> {
  const key = join(kicadConfigHome(), version);
  const step = (steps.get(key) ?? Promise.resolve()).then(() => bringInStep(version)).catch(() => {});
  steps.set(key, step);
  return step;
}

async function bringInStep(version: string): Promise<void> {
  const folder = join(kicadConfigHome(), version);
  const source = await sourceOf(version);
  if (source !== null && resolve(source) === folder) return;
  await mkdir(folder, { recursive: true });

  const record = `${folder}-copies.json`;
  const copies = await copiesIn(record);
  const before = JSON.stringify(copies);
  const sameSource = copies.from === source;
  copies.from = source;
  const failures: string[] = [];
  for (const name of SHARED_SETTINGS) {
    const ours = join(folder, name);
    const personal = source === null ? null : join(source, name);
    try {
      const theirs = personal === null ? "" : await stampOf(personal);
      const mine = await stampOf(ours);
      const last = copies.files[name];
      if (sameSource && last && last.theirs === theirs && last.mine === mine) continue;
      if (personal === null || theirs === "") {
        if (last && last.theirs !== "") await rm(ours, { force: true });
      } else if (
        !(sameSource && last?.theirs === theirs && name === "kicad_common.json" && (await sameCommon(personal, ours)))
      ) {
        const temporary = `${ours}.${process.pid}.tmp`;
        await copyFile(personal, temporary);
        await renameRetry(temporary, ours);
      }
      copies.files[name] = { theirs, mine: await stampOf(ours) };
    } catch (error) {
      failures.push(`${name} (${(error as Error).message})`);
    }
  }
  if (failures.length > 0)
    console.error(`Vesk's KiCad ${version} settings: not brought in step: ${failures.join("; ")}`);
  const after = JSON.stringify(copies);
  if (after !== before) {
    const temporary = `${record}.${process.pid}.tmp`;
    await writeFile(temporary, `${after}\n`);
    await renameRetry(temporary, record);
  }
}

/** Tells whether a file was touched, without reading it; empty for what is no regular file. */
async function stampOf(file: string): Promise<string> {
  const found = await stat(file).catch(() => null);
  return found?.isFile() ? `${found.mtimeMs}:${found.size}` : "";
}

/** Whether two kicad_common.json differ at most in KiCad's last working folder, which kicad-cli writes on every run. */
async function sameCommon(a: string, b: string): Promise<boolean> {
  const read = async (file: string) => {
    const common = JSON.parse(await readFile(file, "utf8"));
    if (common.system) delete common.system.working_dir;
    return common;
  };
  try {
    return isDeepStrictEqual(await read(a), await read(b));
  } catch {
    return false;
  }
}
