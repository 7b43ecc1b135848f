// uv, the Python tool manager with which the RF solver and KiKit are installed into environments of the hub's own. One
// that is on the machine is used; else the pinned one is downloaded, and only for an install that the person asked for.

import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { chmod, mkdir, readdir, rename, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, posix, win32 } from "node:path";
import { StringDecoder } from "node:string_decoder";
import { fileURLToPath } from "node:url";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { messageOf } from "@gavrovesk/protocol/text";
import { reach, saveBody, unreachable, whatCame } from "./download.js";
import { type Env, findCommand } from "./env.js";
import { renameRetry, scratchRm } from "./files.js";
import { type Command, type FollowOptions, follow, keepEnd } from "./run.js";
import { dataPath } from "./shipped/data.js";

export interface UvBuild {
  /** The archive's name. */
  file: string;
  sha256: string;
  size: number;
}

export interface FoundUv {
  path: string;
  version: string;
}

const PINS: { uv: string; base: string; builds: Record<string, UvBuild> } = JSON.parse(
  readFileSync(dataPath("uv.json"), "utf8"),
);

export const UV_VERSION = PINS.uv;

const OWN_UV = `A uv of your own does as well: put version ${UV_VERSION} or later on the PATH.`;

const PROGRAM = process.platform === "win32" ? "uv.exe" : "uv";

export interface EnsureUvOptions {
  env?: Env | undefined;
  signal?: AbortSignal | undefined;
  onProgress?: ((words: string) => void) | undefined;
  /** What is installed with it, for the sentence on a failure: the person has not asked for a uv. */
  what?: string;
  /** The sentence that then tells what does without a download, where a uv alone does not. */
  wayOut?: string;
  /** In place of the pinned address. */
  baseUrl?: string | undefined;
  /** In place of the pinned builds, by platform key. */
  builds?: Record<string, UvBuild>;
}

/** By home. */
const downloads = new Map<string, Promise<FoundUv>>();

/** A uv for an install: one that is found, else the pinned one, downloaded. */
export async function ensureUv(home: string, options: EnsureUvOptions = {}): Promise<FoundUv> {
  const found = await findUv(home, options.env);
  if (found) return found;
  const build = (options.builds ?? PINS.builds)[platformKey()];
  if (!build) throw new Error(`uv ${UV_VERSION} has no build for this machine (${platformKey()}). ${OWN_UV}`);
  if (!downloads.has(home))
    downloads.set(
      home,
      downloadUv(home, build, options).finally(() => downloads.delete(home)),
    );
  const { what, wayOut = OWN_UV, signal } = options;
  return downloads.get(home)!.catch((error) => {
    throw what && !signal?.aborted
      ? new Error(`${what} was not installed: ${messageOf(error).replace(/\.?$/, ".")} ${wayOut}`, { cause: error })
      : error;
  });
}

export async function findUv(home: string, env: Env = process.env, desktop = desktopUv()): Promise<FoundUv | null> {
  const named = env.GAVROVESK_UV;
  if (named) {
    const version = await uvVersion(named);
    if (version === null) throw new Error(`GAVROVESK_UV names ${named}, which is not a working uv.`);
    return { path: named, version };
  }
  const candidates = [
    { path: desktop, least: "0" },
    // an older one may not know the Python that the installs ask for
    { path: findCommand("uv", env), least: UV_VERSION },
    { path: veskUv(home), least: "0" },
  ];
  for (const { path, least } of candidates) {
    const version = path && (await uvVersion(path));
    if (path && version && naturalOrder(version, least) >= 0) return { path, version };
  }
  return null;
}

export async function uvVersion(path: string): Promise<string | null> {
  // one that is not there, or is no program
  const result = await runQuiet(path, ["--version"], { cwd: tmpdir(), timeoutMs: 15_000 }).catch(() => null);
  return result?.code === 0 ? (/uv (\d+\.\d+\.\d+)/.exec(result.stdout)?.[1] ?? null) : null;
}

export const platformKey = (platform: string = process.platform, arch: string = process.arch): string =>
  `${platform === "darwin" ? "macos" : platform === "win32" ? "windows" : platform}-${arch}`;

/** Where the hub's own download lies. */
export const veskUv = (home: string): string => join(home, "uv", UV_VERSION, PROGRAM);

/** Where the desktop application keeps a copy. A program can't be started from inside its archive. */
function desktopUv(): string {
  const system = process.platform === "darwin" ? "mac" : process.platform === "win32" ? "win" : "linux";
  const path = fileURLToPath(new URL(`uv/${system}-${process.arch}/${PROGRAM}`, import.meta.url));
  return path.replace(/\.asar(?=[\\/])/, ".asar.unpacked");
}

// Downloading

async function downloadUv(home: string, build: UvBuild, options: EnsureUvOptions): Promise<FoundUv> {
  const { signal, onProgress, baseUrl = PINS.base } = options;
  const target = join(home, "uv", UV_VERSION);
  const partial = `${target}.partial-${process.pid}`;
  await rm(partial, scratchRm());
  try {
    await mkdir(join(partial, "unpacked"), { recursive: true });
    onProgress?.(`Downloading uv ${UV_VERSION} (${Math.round(build.size / 1e6)} MB)`);
    const archive = join(partial, build.file);
    await download(baseUrl + encodeURIComponent(build.file), archive, build, signal);
    const version = await uvVersion(await unpack(archive, partial, signal));
    if (version !== UV_VERSION)
      throw new Error(`The downloaded uv reports ${version ?? "no version"}, not ${UV_VERSION}.`);
    await rm(target, scratchRm());
    await renameRetry(partial, target);
  } finally {
    await rm(partial, scratchRm());
  }
  return { path: veskUv(home), version: UV_VERSION };
}

/** Leaves the program alone in the folder, and answers its path. */
async function unpack(archive: string, folder: string, signal: AbortSignal | undefined): Promise<string> {
  const unpacked = join(folder, "unpacked");
  const tar = await runQuiet(tarProgram(), ["-xf", archive, "-C", unpacked], {
    cwd: folder,
    timeoutMs: 300_000,
    signal,
  });
  if (tar.code !== 0) throw new Error(`Unpacking uv failed: ${tar.stderr.trim().split(/\r?\n/).slice(-2).join(" ")}`);
  const entries = await readdir(unpacked, { recursive: true, withFileTypes: true });
  const found = entries.find((entry) => entry.isFile() && entry.name === PROGRAM);
  if (!found) throw new Error(`The uv ${UV_VERSION} archive has no ${PROGRAM}.`);
  const program = join(folder, PROGRAM);
  await rename(join(found.parentPath, PROGRAM), program);
  await chmod(program, 0o755);
  for (const path of [archive, unpacked]) await rm(path, scratchRm());
  return program;
}

/** Fetches a file, and keeps it only when it is the pinned one. */
export async function download(
  url: string,
  file: string,
  pin: { sha256: string; size: number },
  signal?: AbortSignal,
): Promise<void> {
  const response = await reach(url, { signal: signal ?? null });
  if (!response.ok || !response.body) throw new Error(`Downloading ${url} failed: HTTP ${response.status}.`);
  const saved = await saveBody(response.body, file, pin.size);
  if (saved.sha256 === pin.sha256 && saved.bytes === pin.size) return;
  await rm(file, { force: true });
  const name = posix.basename(new URL(url).pathname);
  throw new Error(`${name} does not match its published checksum (${whatCame(saved)}); nothing was installed.`);
}

/** On Windows the system's own, which also unpacks zip archives: Git's, often first on PATH, takes "C:" for a host. */
export const tarProgram = (platform: NodeJS.Platform = process.platform, env: Env = process.env): string =>
  platform === "win32" ? win32.join(env.SystemRoot || env.windir || "C:\\Windows", "System32", "tar.exe") : "tar";

// Running

/** The person's settings of how uv reaches the network. */
const KEPT = new Set(["UV_NATIVE_TLS", "UV_SYSTEM_CERTS", "UV_HTTP_TIMEOUT", "UV_HTTP_RETRIES"]);
/** What would point uv, or the Pythons that it runs, at another environment. */
const DROPPED = new Set(["VIRTUAL_ENV", "CONDA_PREFIX", "PYTHONHOME", "PYTHONPATH", "PYTHONSTARTUP"]);

/** An environment in which uv reads no configuration, and its Pythons add nothing to PATH or the Windows registry. */
export function uvEnv(set: Env = {}, base: Env = process.env): Env {
  const stays = (name: string) => (name.startsWith("UV_") ? KEPT.has(name) : !DROPPED.has(name));
  return {
    ...Object.fromEntries(Object.entries(base).filter(([name]) => stays(name.toUpperCase()))),
    UV_NO_CONFIG: "1",
    UV_NO_PROGRESS: "1",
    UV_PYTHON_INSTALL_BIN: "0",
    UV_PYTHON_INSTALL_REGISTRY: "0",
    ...set,
  };
}

/** An empty folder for one install. Call `done` however the install ends. */
export function uvWork(home: string, name: string): { dir: string; cache: string; done(): Promise<void> } {
  const dir = join(home, "uv", `work-${name}-${process.pid}`);
  rmSync(dir, scratchRm());
  mkdirSync(dir, { recursive: true });
  return { dir, cache: join(dir, "cache"), done: () => rm(dir, scratchRm()) };
}

export const venvPython = (venv: string, platform: NodeJS.Platform = process.platform): string =>
  platform === "win32" ? win32.join(venv, "Scripts", "python.exe") : posix.join(venv, "bin", "python");

export interface QuietResult {
  /** Null when the program was killed. */
  code: number | null;
  signal?: NodeJS.Signals;
  crashed?: true;
  stdout: string;
  stderr: string;
}

const KEPT_CHARACTERS = 1_000_000;

/** Runs a program that may print a great deal, keeping the end. Fails only when the program can't be started. */
export async function runQuiet(
  program: string | Command,
  args: readonly string[],
  options: Pick<FollowOptions, "cwd" | "env" | "timeoutMs" | "graceMs" | "signal"> = {},
): Promise<QuietResult> {
  const output = { stdout: "", stderr: "" };
  const decoders = { stdout: new StringDecoder(), stderr: new StringDecoder() };
  const { started, error, ...ending } = await follow(program, args, options, (chunk, stream) => {
    output[stream] = keepEnd(output[stream], decoders[stream].write(chunk), KEPT_CHARACTERS);
  });
  if (!started) throw error;
  return { ...ending, ...output };
}

/** The end of what a failed run said, in one line and without uv's advice on its own command line. */
export function lastWords({ stdout, stderr }: Pick<QuietResult, "stdout" | "stderr">, lines = 3): string {
  const said = (stderr.trim() || stdout)
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter((line) => line !== "" && !/^(hint|help):/i.test(line));
  // As uv 0.13 says that it is offline, each cause on a line of its own.
  const [, url] = /error sending request for url \((https?:\S+)\)$/m.exec(said.join("\n")) ?? [];
  if (url) return unreachable(url, said.at(-1)!.replace(/^cause: /, ""));
  return said.slice(-lines).join(" ");
}
