// Installs the pinned KiKit for one KiCad into the hub's home, with uv and every download checked against its hash. It
// is made in a folder beside its place and renamed when whole, so a failed install leaves the old one as it was.

import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { renameRetry, scratchRm } from "../../files.js";
import { kicadConfigHome } from "../../kicad/settings.js";
import { run } from "../../run.js";
import { ensureUv, lastWords, type QuietResult, runQuiet, uvEnv, uvWork, venvPython } from "../../uv.js";
import {
  forgetProbes,
  installedIn,
  KIKIT_LOCK,
  type KikitHost,
  type KikitLock,
  kikitEnv,
  kikitHome,
  probeKikit,
} from "../kikit.js";

export interface KikitInstalled {
  version: string;
  target: string;
  /** Not a plain folder of packages. */
  venv: boolean;
}

export interface InstallOptions {
  signal?: AbortSignal | undefined;
  onProgress?: ((words: string) => void) | undefined;
  /** In place of the shipped one. */
  lock?: KikitLock;
}

type Uv = (...args: string[]) => Promise<QuietResult>;

/** By target folder. */
const installs = new Map<string, Promise<KikitInstalled>>();

/** Joins an install that is under way for the same folder. */
export function installKikit(home: string, host: KikitHost, options: InstallOptions = {}): Promise<KikitInstalled> {
  const target = kikitHome(home, host.major);
  if (!installs.has(target))
    installs.set(
      target,
      install(home, target, host, options).finally(() => installs.delete(target)),
    );
  return installs.get(target)!;
}

export async function importsPcbnew(python: string, host: KikitHost): Promise<boolean> {
  const env = await kikitEnv({ ...host, python, extraPath: null });
  return !(await run(python, ["-c", "import pcbnew"], { cwd: kicadConfigHome(), env, timeoutMs: 120_000 })).error;
}

async function install(
  home: string,
  target: string,
  host: KikitHost,
  options: InstallOptions,
): Promise<KikitInstalled> {
  const { signal, onProgress, lock = KIKIT_LOCK } = options;
  if (!lock.requirements || !lock.build)
    throw new Error(
      `This build of Vesk has no package list for KiKit yet: install KiKit ${lock.kikit} into KiCad’s Python yourself.`,
    );
  const partial = `${target}.partial-${process.pid}`;
  await rm(partial, scratchRm());
  await mkdir(dirname(target), { recursive: true });
  if (!(await importsPcbnew(host.python, host)))
    throw new Error(`KiCad ${host.version}'s Python (${host.python}) cannot import pcbnew, which KiKit needs.`);

  const { path } = await ensureUv(home, { signal, onProgress, what: "KiKit" });
  const work = uvWork(home, `kikit-${host.major}`);
  try {
    const { PYTHONDONTWRITEBYTECODE: _, ...base } = await kikitEnv({ ...host, extraPath: null });
    const env = uvEnv({ UV_CACHE_DIR: work.cache }, base);
    const uv: Uv = (...args) => runQuiet(path, args, { cwd: work.dir, env, timeoutMs: 900_000, graceMs: 5000, signal });
    onProgress?.(`Installing KiKit ${lock.kikit}`);
    const into = (await makeVenv(uv, host, partial))
      ? ["--python", venvPython(partial)]
      : ["--python", host.python, "--target", partial];
    const ran = await uv("pip", "install", ...into, ...(await lockArguments(lock, work.dir)));
    if (ran.code !== 0)
      throw new Error(
        `Installing KiKit ${lock.kikit} for KiCad ${host.version} failed: ${lastWords(ran) || `uv exited with ${ran.code ?? ran.signal}`}`,
      );
    await rm(target, scratchRm());
    await renameRetry(partial, target);
  } finally {
    // What can't be removed now, the next install removes.
    await Promise.allSettled([work.done(), rm(partial, scratchRm())]);
  }

  forgetProbes();
  const place = installedIn(target, host.python);
  const version = place && (await probeKikit({ ...place, kicad: host.kicad }));
  if (!version)
    throw new Error(`KiKit was installed into ${target}, but KiCad ${host.version}'s Python cannot import it.`);
  return { version, target, venv: place.extraPath === null };
}

/** False, and no folder, where a virtual environment does not see KiCad's `pcbnew`. */
async function makeVenv(uv: Uv, host: KikitHost, folder: string): Promise<boolean> {
  const flags = ["--system-site-packages", "--relocatable", "--no-python-downloads", "--quiet"];
  const ran = await uv("venv", "--python", host.python, ...flags, folder);
  if (ran.code === 0 && (await importsPcbnew(venvPython(folder), host))) return true;
  const why = ran.code === 0 ? "a venv from its Python does not import pcbnew" : `uv venv failed (${lastWords(ran)})`;
  console.error(`KiKit for KiCad ${host.version}: ${why}; installing into a folder its Python is pointed at instead.`);
  await rm(folder, scratchRm());
  return false;
}

async function lockArguments({ requirements, build, sdists }: KikitLock, folder: string): Promise<string[]> {
  const [requirementsFile, buildFile] = [join(folder, "requirements.txt"), join(folder, "build-constraints.txt")];
  await Promise.all([writeFile(requirementsFile, requirements), writeFile(buildFile, build)]);
  return [
    ...["--require-hashes", "--no-deps", "--only-binary", ":all:"],
    ...sdists.flatMap((name) => ["--no-binary", name]),
    ...["--build-constraints", buildFile, "--compile-bytecode", "--quiet", "-r", requirementsFile],
  ];
}
