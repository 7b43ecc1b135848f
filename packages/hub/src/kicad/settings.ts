// The environment in which the hub and its agents run KiCad. KiCad writes its settings whenever it runs, and the
// person's must stay as they are; yet a design must find the same libraries and path variables as in the person's own
// KiCad. So KiCad gets a settings folder of ours, into which the few files that decide this are copied before each run.

import { rmSync } from "node:fs";
import { mkdir, readdir, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { messageOf } from "@gavrovesk/protocol/text";
import { type Env, inUtf8 } from "../env.js";
import { copyFile, openFile, readFile, renameRetry } from "../files.js";
import { commandText } from "../run.js";
import { mustSee } from "./register/sandbox.js";
import type { Kicad } from "./register.js";

let configHome: string | undefined;

/** Sets the settings folder in which the hub runs KiCad; once, before anything is run. */
export function useKicadConfig(folder: string | undefined): void {
  configHome = folder === undefined ? undefined : resolve(folder);
  // What killed programs left.
  rmSync(temporary(), { recursive: true, force: true });
}

export function kicadConfigHome(): string {
  return configHome ?? join(tmpdir(), `gavrovesk-kicad-config-${process.getuid?.() ?? "user"}`);
}

const temporary = (): string => join(kicadConfigHome(), "tmp");

const SHARED_SETTINGS = ["kicad_common.json", "sym-lib-table", "fp-lib-table", "design-block-lib-table"] as const;

/** The environment for a KiCad program, its settings folder in step with the person's own. */
export async function kicadEnv(kicad: Kicad, env: Env = process.env): Promise<Env> {
  await mustSee(kicad, kicadConfigHome());
  if (kicad.version === "") await mkdir(kicadConfigHome(), { recursive: true }).catch(() => {});
  else await inStep(dirname(kicad.settings), settingsVersion(kicad.version));
  return { ...inUtf8(env), ...(await ownTemporary(env)), KICAD_CONFIG_HOME: kicadConfigHome() };
}

/**
 * On Linux all users share one folder for temporary files. KiCad's programs note there that they run, and where another
 * user's does, kicad-cli (9.0.2) complains of that note in place of telling why it failed.
 */
async function ownTemporary({ TMPDIR }: Env): Promise<Env> {
  if (process.platform !== "linux" || TMPDIR) return {};
  // On a full disk KiCad takes the shared one.
  await mkdir(temporary(), { recursive: true, mode: 0o700 }).catch(() => {});
  return { TMPDIR: temporary() };
}

/** The settings folder for an agent's own KiCad runs, in step for every version that the person has. */
export async function agentKicadConfig({ version, settings }: Kicad): Promise<string> {
  const base = version === "" ? settings : dirname(settings);
  const versions = new Set(await versionsIn(base));
  if (version !== "") versions.add(settingsVersion(version));
  await mkdir(kicadConfigHome(), { recursive: true }).catch(() => {});
  await Promise.all([...versions].map((each) => inStep(base, each)));
  return kicadConfigHome();
}

/**
 * The person's settings folder that counts for a KiCad: its own, else that of the newest older one, which it copies.
 */
export const personalSettings = async ({ version, settings }: Kicad): Promise<string | null> =>
  version === "" ? null : sourceOf(dirname(settings), settingsVersion(version));

/** The person's own settings that all of a KiCad's programs share. */
export const commonOf = ({ settings }: Kicad): string => join(settings, "kicad_common.json");

/**
 * The settings version of the KiCad that saved a file, as its first lines tell: for "9.99", a build before 10.0, that
 * release.
 */
export async function savedBy(file: string): Promise<string | null> {
  const head = await readStart(file, 512).catch(() => "");
  const saved = /\(generator_version\s+"(\d+\.\d+)"\)/.exec(head)?.[1] ?? null;
  return saved?.endsWith(".99") ? `${Number.parseInt(saved, 10) + 1}.0` : saved;
}

/** At most the first bytes of a file, as text. */
export async function readStart(file: string, bytes: number): Promise<string> {
  const { handle } = await openFile(file, Number.POSITIVE_INFINITY);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(bytes), 0, bytes, 0);
    return buffer.toString("utf8", 0, bytesRead);
  } finally {
    await handle.close();
  }
}

/** One sentence for a run of kicad-cli that did not do its work. */
export async function cliFailure(
  what: string,
  stderr: string,
  file: string | undefined,
  kicad: Kicad,
): Promise<string> {
  const { version: have } = kicad;
  if (have === "" && stderr.trim() === "") return `${what} failed: ${doesNotStart(kicad)}`;
  const tooNew = file !== undefined && (await savedByNewer(file, kicad));
  if (tooNew) return `${what} failed: ${tooNew}`;
  const lines = stderr
    .trim()
    .split("\n")
    .filter((line) => !/Font '.*' not found/.test(line));
  return `${what} failed: ${messageOf(lines.at(-1)?.trim() || "no output")}`;
}

/** Why this KiCad can't read a file that a newer one has saved; null for any other. */
export async function savedByNewer(file: string, kicad: Kicad): Promise<string | null> {
  const needs = await neededFor(file, kicad);
  return (
    needs &&
    `${basename(file)} was saved by KiCad ${needs}; the KiCad Vesk uses here is ${kicad.version}, which cannot read it. Install KiCad ${needs} or later.`
  );
}

/** The KiCad that saved the file, when this one is too old to read it. */
export async function neededFor(file: string, { version: have }: Kicad): Promise<string | null> {
  const saved = await savedBy(file);
  return saved && have && Number.parseFloat(saved) > Number.parseFloat(have) ? saved : null;
}

export const doesNotStart = ({ cli }: Kicad): string =>
  `${commandText(cli)} does not start. Choose a working KiCad in Settings › Setup.`;

export const settingsVersion = (version: string) => version.split(".").slice(0, 2).join(".");

/** Orders settings versions: "9.0" before "10.0". */
export function byVersion(a: string, b: string): number {
  const [majorA = 0, minorA = 0] = a.split(".").map(Number);
  const [majorB = 0, minorB = 0] = b.split(".").map(Number);
  return majorA - majorB || minorA - minorB;
}

async function versionsIn(base: string): Promise<string[]> {
  const names = await readdir(base).catch(() => []);
  return names.filter((name) => /^\d+\.\d+$/.test(name)).sort(byVersion);
}

async function sourceOf(base: string, version: string): Promise<string | null> {
  const older = (await versionsIn(base)).filter((name) => byVersion(name, version) < 0).reverse();
  for (const name of [version, ...older]) {
    const folder = join(base, name);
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

/** Brings one version in step with the person's in `base`; requests for the same version run one after another. */
function inStep(base: string, version: string): Promise<void> {
  const key = join(kicadConfigHome(), version);
  const step = (steps.get(key) ?? Promise.resolve()).then(() => bringInStep(base, version)).catch(() => {});
  steps.set(key, step);
  return step;
}

async function bringInStep(base: string, version: string): Promise<void> {
  const folder = join(kicadConfigHome(), version);
  const source = await sourceOf(base, version);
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
