// The steps that the npm commands share. Plain Node without a package, since they run on a fresh clone and on Windows:
// a package's program is started as `node FILE`, never through a shell.

import { spawnSync } from "node:child_process";
import { copyFileSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const ROOT = fileURLToPath(new URL("..", import.meta.url));
export const KICAD_ROOT = join(ROOT, "scripts", "kicad-root");

/** Compiles everything, bundles the UI, and notes the revision that it was made from. */
export function build() {
  install();
  console.error("Building…");
  compile();
  bundleUi();
  const revision = output("git", ["rev-parse", "HEAD"]) ?? "";
  writeFileSync(join(ROOT, "packages/hub/dist/build-id"), revision && `${revision.slice(0, 7)}\n`);
}

export function compile() {
  install();
  node("node_modules/typescript/bin/tsc", "-b");
}

/** After `compile`: the UI imports the other packages' compiled files. */
export function bundleUi() {
  node("node_modules/vite/bin/vite.js", "build", "packages/ui", "--logLevel", "warn");
  node("scripts/notices.mjs");
}

/** An older Node would install for minutes and then fail in some package's words. */
function needNode() {
  const needed = JSON.parse(readFileSync(join(ROOT, "package.json"), "utf8")).engines.node.replace(">=", "");
  const { node } = process.versions;
  if (node.localeCompare(needed, "en", { numeric: true }) >= 0) return;
  console.error(
    `Gavro Vesk needs Node ${needed} or later, and this is Node ${node}. https://nodejs.org has newer ones.`,
  );
  process.exit(1);
}

/** Installs what the lock file names, unless that is done already. */
function install() {
  needNode();
  const lock = join(ROOT, "package-lock.json");
  const stamp = join(ROOT, "node_modules", ".ready");
  const isDone = () => existsSync(stamp) && readFileSync(stamp).equals(readFileSync(lock));
  if (isDone()) return;
  const release = takeTurn();
  if (isDone()) return release();
  console.error("Installing the packages. The first time this takes a few minutes, as SQLite may have to be compiled.");
  // `npm ci` would throw away what is there, and compile SQLite again.
  const how = existsSync(stamp) ? ["install", "--no-save"] : ["ci"];
  const status = statusOf(...npmCommand([...how, "--no-audit", "--no-fund", "--loglevel", "error"]));
  if (status === 0) copyFileSync(lock, stamp);
  release();
  if (status === 0) return;
  console.error(
    "\nThe packages could not be installed. That takes the internet and, where SQLite has to be compiled, a C++ compiler, make and Python 3.",
  );
  process.exit(status);
}

/** Two installs at once throw away each other's packages. The file names the process whose turn it is. */
function takeTurn() {
  const file = join(ROOT, ".installing");
  for (let told = false; ; Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500)) {
    try {
      writeFileSync(file, String(process.pid), { flag: "wx" });
      return () => rmSync(file, { force: true });
    } catch (error) {
      if (/** @type {NodeJS.ErrnoException} */ (error).code !== "EEXIST") throw error;
    }
    let holder = 0;
    try {
      holder = Number(readFileSync(file, "utf8"));
    } catch {
      // The other one has just ended.
      continue;
    }
    // After a restart of the machine another process, or this one, may have the id of one that was killed.
    if (holder === process.pid || (holder && !isRunning(holder))) rmSync(file, { force: true });
    else if (!told)
      console.error(`Waiting for another command that installs the packages. If none does, delete ${file}.`);
    told = true;
  }
}

/** @param {number} pid */
function isRunning(pid) {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return /** @type {NodeJS.ErrnoException} */ (error).code === "EPERM";
  }
}

/** @param {string[]} args */
export const npm = (...args) => run(...npmCommand(args));

/**
 * Under `npm run` npm names its own script; on Windows "npm" is a batch file, which only a shell starts.
 * @param {string[]} args
 * @returns {Parameters<typeof run>}
 */
const npmCommand = (args) =>
  process.env.npm_execpath
    ? [process.execPath, [process.env.npm_execpath, ...args]]
    : ["npm", args, { shell: process.platform === "win32" }];

/** @param {string[]} args */
export const node = (...args) => run(process.execPath, args);

/**
 * Runs a program in the checkout's folder; when it fails, this script ends with its code.
 * @param {string} program
 * @param {string[]} args
 * @param {import("node:child_process").SpawnSyncOptions} [options]
 */
export function run(program, args, options) {
  const status = statusOf(program, args, options);
  if (status !== 0) process.exit(status);
}

/** @param {Parameters<typeof run>} command */
function statusOf(...[program, args, options]) {
  const { status, signal, error } = spawnSync(program, args, { cwd: ROOT, stdio: "inherit", ...options });
  if (status === null) console.error(`${program}: ${error?.message ?? `ended by ${signal}`}`);
  return status ?? 1;
}

/**
 * What a program prints; null when it is missing or fails.
 * @param {string} program
 * @param {string[]} args
 */
export function output(program, args) {
  const { status, stdout } = spawnSync(program, args, { cwd: ROOT, encoding: "utf8" });
  return status === 0 ? stdout.trim() : null;
}

/** @param {string} program */
export const onPath = (program) =>
  (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, program)));

/** Whether scripts/kicad-root can set up what the tests need: as root on Debian or Ubuntu. */
export const maySetUp = () => process.getuid?.() === 0 && onPath("apt-get");
