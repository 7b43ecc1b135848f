// Finds the solver, and installs it: EMerge in a private Python environment, made with uv from packages whose digests
// are pinned in data/em/lock.json. Nothing here asks the person; the caller has their consent. An install that stands
// is replaced only once the new one has been seen to start.

import { mkdir, rm, statfs, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { isText } from "@gavrovesk/protocol/json";
import type { EmStatus } from "@gavrovesk/protocol/wire/em";
import { exists, readFileSync, readJsonOrNull, renameRetry, replaceWith, scratchRm } from "../files.js";
import { dataPath } from "../shipped/data.js";
import { ensureUv, lastWords, platformKey, type QuietResult, runQuiet, uvEnv, uvWork, venvPython } from "../uv.js";
import { type EmEnv, pythonEnv } from "./job.js";
import { GB } from "./numbers.js";
import { writeScripts } from "./scripts.js";

export interface EmLock {
  emerge: string;
  /** In words, for the person, by platform; with the Python. */
  download: Record<string, string>;
  size: Record<string, string>;
  /** A platform without a build is not supported. */
  python: { version: string; builds: Record<string, { file: string; sha256: string; size: number }> };
  /** Why, by platform. */
  unsupported: Record<string, string>;
  /** In pip's format, with hashes. */
  requirements: string;
}

export interface InstallOptions {
  onProgress?: ((words: string) => void) | undefined;
  signal?: AbortSignal | undefined;
  /** Where uv is downloaded from, if it must be. */
  baseUrl?: string | undefined;
}

export const EM_LOCK: EmLock = JSON.parse(readFileSync(dataPath("em/lock.json"), "utf8"));

const MINUTE = 60_000;
const ROOM_GB = 5;
/** Of the install folder's path. Windows takes 260 characters, and the packages' own paths are long. */
const DEEP = 100;
const VERSION = "import importlib.metadata; print(importlib.metadata.version('emerge'))";
/** By the path of a Python that the person named. */
const namedVersions = new Map<string, string>();
const CHECK = "import importlib.metadata, gmsh, psutil, emerge; print(importlib.metadata.version('emerge'))";

export const emHome = (dataDir: string, lock = EM_LOCK): string => join(dataDir, "em", `emerge-${lock.emerge}`);

/** `env` is null unless the solver is ready. */
export async function findEm(dataDir: string, lock = EM_LOCK): Promise<{ status: EmStatus; env: EmEnv | null }> {
  const none = (state: EmStatus["state"], error: string | null = null, source: EmStatus["source"] = null) => ({
    status: statusOf(lock, state, error, source),
    env: null,
  });
  const ready = async (env: Omit<EmEnv, "version">, version = lock.emerge) => {
    await writeScripts(env.dir);
    return { status: statusOf(lock, "ready", null, env.source), env: { ...env, version } };
  };

  const named = process.env.GAVROVESK_EM_PYTHON;
  if (named) {
    if (!(await exists(named)))
      return none("error", `GAVROVESK_EM_PYTHON names ${named}, which does not exist.`, "env");
    const version = namedVersions.get(named) ?? (await versionAt(named));
    if (!version) return none("error", `GAVROVESK_EM_PYTHON names ${named}, which has no EMerge.`, "env");
    namedVersions.set(named, version);
    // Kept solves are found by it: another solver's must not pass for this one's.
    const env = { python: named, dir: join(dataDir, "em", "scripts-env"), source: "env" } as const;
    const { status, env: found } = await ready(env, `${version} (${named})`);
    return { status: { ...status, version }, env: found };
  }
  const reason = lock.unsupported[platformKey()];
  if (reason) return none("unsupported", `${reason}.`);
  if (!lock.python.builds[platformKey()]) return none("unsupported", noBuild());

  const dir = emHome(dataDir, lock);
  const { emerge, uv, base } = (await readJsonOrNull(join(dir, "installed.json"))) ?? {};
  const python = uv ? venvPython(join(dir, "venv")) : legacyPython(dir);
  if (emerge !== lock.emerge || !(await exists(python))) return none("missing");
  return ready({ python, dir, source: "vesk", ...(Boolean(uv) && isText(base) && { base: join(dir, base) }) });
}

export async function installEm(dataDir: string, options: InstallOptions = {}, lock = EM_LOCK): Promise<EmEnv> {
  const { onProgress } = options;
  const reason = lock.unsupported[platformKey()];
  if (reason) throw new Error(`The EM solver cannot run here: ${reason}.`);
  if (!lock.python.builds[platformKey()]) throw new Error(noBuild());
  await needRoom(join(dataDir, "em"));
  const dir = emHome(dataDir, lock);
  const isWindows = process.platform === "win32";
  if (isWindows && dir.length > DEEP)
    onProgress?.(
      `Vesk's folder is deep (${dir.length} characters); Windows may refuse the longest package paths. A shorter data folder avoids this.`,
    );

  const uv = await ensureUv(dataDir, { ...options, what: "EMerge", wayOut: ownPython(lock) });
  const [record, venv] = [join(dir, "installed.json"), join(dir, "venv")];
  const isFirst = !(await exists(record));
  const partial = join(dir, isWindows ? `v${process.pid}` : `venv.partial-${process.pid}`);
  await rm(partial, scratchRm());
  const work = uvWork(dataDir, "em");
  try {
    const env = uvEnv({ UV_CACHE_DIR: work.cache, UV_PYTHON_INSTALL_DIR: join(dir, "uv-python") });
    const run: Uv = (minutes, ...args) =>
      runQuiet(uv.path, args, { cwd: work.dir, env, timeoutMs: minutes * MINUTE, signal: options.signal });
    const base = await installPython(run, lock, options);
    await installPackages(run, lock, { base, venv: partial, work: work.dir }, options);
    onProgress?.("Checking the solver");
    await checkSolver(venvPython(partial), work.dir, lock);

    await rm(venv, scratchRm());
    await renameRetry(partial, venv);
    await writeScripts(dir);
    const installed = {
      emerge: lock.emerge,
      python: lock.python.version,
      uv: uv.version,
      base: relative(dir, base),
      platform: platformKey(),
      at: new Date().toISOString(),
    };
    await replaceWith(record, (temporary) => writeFile(temporary, `${JSON.stringify(installed, null, 2)}\n`));
    await rm(join(dir, "python"), scratchRm());
    return { python: venvPython(venv), dir, source: "vesk", version: lock.emerge, base };
  } catch (error) {
    // What can't be removed must not hide why the install failed.
    await rm(isFirst ? dir : partial, scratchRm()).catch(() => {});
    throw error;
  } finally {
    // A work folder that stays only takes room.
    await work.done().catch(() => {});
  }
}

type Uv = (minutes: number, ...args: string[]) => Promise<QuietResult>;

/** Of no use is a uv of the person's own where uv can't be fetched: the Python comes from the same host. */
const ownPython = ({ emerge }: EmLock): string =>
  `A Python of your own that has EMerge ${emerge} does as well: start Vesk with GAVROVESK_EM_PYTHON set to its path.`;

/** Answers its path. */
async function installPython(uv: Uv, lock: EmLock, { onProgress }: InstallOptions): Promise<string> {
  const { version, builds } = lock.python;
  onProgress?.(`Downloading Python ${version} (${Math.round(builds[platformKey()]!.size / 1e6)} MB)`);
  const installed = await uv(10, "python", "install", version, "--no-bin", "--no-registry");
  succeed(installed, `Installing EMerge’s Python ${version}`, ownPython(lock));
  const found = await uv(1, "python", "find", "--managed-python", "--no-python-downloads", version);
  const path = lastLine(found.stdout);
  if (found.code === 0 && path !== "" && (await exists(path))) return path;
  throw new Error(`uv installed Python ${version} but does not find it: ${lastWords(found) || path}`);
}

async function installPackages(
  uv: Uv,
  lock: EmLock,
  { base, venv, work }: Record<"base" | "venv" | "work", string>,
  { onProgress }: InstallOptions,
): Promise<void> {
  const made = await uv(5, "venv", "--python", base, "--relocatable", "--no-python-downloads", "--quiet", venv);
  succeed(made, "Making the solver's Python environment");
  onProgress?.(`Installing EMerge ${lock.emerge} and its packages (${lock.download[platformKey()]})`);
  const requirements = join(work, "requirements.txt");
  await writeFile(requirements, lock.requirements);
  // Only built wheels whose digests are in the lock: nothing is resolved, and no package's own set-up code runs.
  const pinned = ["--require-hashes", "--only-binary", ":all:", "--no-deps", "--compile-bytecode", "--quiet"];
  const installed = await uv(30, "pip", "install", "--python", venvPython(venv), ...pinned, "-r", requirements);
  succeed(installed, `Installing EMerge ${lock.emerge}`);
}

const versionAt = (python: string): Promise<string | null> =>
  runQuiet(python, ["-I", "-c", VERSION], { cwd: tmpdir(), env: pythonEnv(), timeoutMs: MINUTE }).then(
    ({ code, stdout }) => (code === 0 ? lastLine(stdout) : null),
    () => null,
  );

async function checkSolver(python: string, cwd: string, lock: EmLock): Promise<void> {
  const { code, stdout, stderr } = await runQuiet(python, ["-I", "-c", CHECK], {
    cwd,
    env: pythonEnv(),
    timeoutMs: 5 * MINUTE,
  });
  if (code === 0 && lastLine(stdout) === lock.emerge) return;
  const said = stderr.trim().split(/\r?\n/).slice(-2).join(" ") || stdout.trim();
  throw new Error(`The solver was installed but does not start: ${said.slice(0, 400)}`);
}

function succeed(result: QuietResult, what: string, wayOut = ""): void {
  if (result.code === 0) return;
  const why = lastWords(result) || `uv exited with ${result.code}`;
  throw new Error(`${what} failed: ${wayOut ? `${why.replace(/\.?$/, ".")} ${wayOut}` : why}`);
}

async function needRoom(dir: string): Promise<void> {
  await mkdir(dir, { recursive: true });
  // Not every file system tells.
  const disk = await statfs(dir).catch(() => null);
  const free = disk && (disk.bavail * disk.bsize) / GB;
  if (free !== null && free < ROOM_GB)
    throw new Error(
      `The solver needs about ${ROOM_GB} GB free while it installs (${free.toFixed(1)} GB free where Vesk keeps its files).`,
    );
}

const statusOf = (
  lock: EmLock,
  state: EmStatus["state"],
  error: string | null,
  source: EmStatus["source"],
): EmStatus => ({
  state,
  version: lock.emerge,
  download: `Python ${lock.python.version} and EMerge ${lock.emerge} with the packages it needs (numpy, scipy, gmsh, vtk and others), ${lock.download[platformKey()] ?? ""}`,
  size: lock.size[platformKey()] ?? "",
  error,
  platform: platformKey(),
  source,
});

const noBuild = (): string => `There is no build of the solver for this machine (${platformKey()}).`;

const lastLine = (text: string): string => text.trim().split("\n").at(-1)!.trim();

/** Of an install without uv. */
const legacyPython = (dir: string): string =>
  process.platform === "win32" ? join(dir, "python", "python.exe") : join(dir, "python", "bin", "python3");
