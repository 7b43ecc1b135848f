// npm run desktop [-- ARGUMENTS]: starts the desktop application from this checkout. The first run downloads Electron.

import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { build, node, ROOT } from "./steps.mjs";

const ELECTRON = join(ROOT, "node_modules", "electron");
const DIST = process.env.ELECTRON_OVERRIDE_DIST_PATH ?? join(ELECTRON, "dist");
const options = process.argv.slice(2);

build();
if (!existsSync(join(ELECTRON, "path.txt")) && !process.env.ELECTRON_OVERRIDE_DIST_PATH) download();
if (process.platform === "linux" && process.getuid?.() !== 0 && !options.includes("--no-sandbox")) needSandbox();
node(join(ELECTRON, "cli.js"), "apps/desktop", ...options);

/** Electron would do it by itself, but tells a failure as two stack traces. */
function download() {
  console.error("Downloading Electron, once…");
  const { status, stderr } = spawnSync(process.execPath, [join(ELECTRON, "install.js")], { encoding: "utf8" });
  if (status === 0) return;
  const reason = /^\w*Error: (.*)/m.exec(stderr)?.[1] ?? stderr.trim();
  console.error(
    `Electron could not be downloaded (${reason}).\n\`npm start\` shows the same workbench in your browser.`,
  );
  process.exit(1);
}

/**
 * Electron makes its sandbox from namespaces, which some systems (Ubuntu since 24.04) keep from ordinary programs, or
 * by a helper that runs as root. With neither it aborts.
 */
function needSandbox() {
  const helper = join(DIST, "chrome-sandbox");
  const { uid, mode } = statSync(helper);
  if (uid === 0 && mode & 0o4000) return;
  const restriction = "/proc/sys/kernel/apparmor_restrict_unprivileged_userns";
  const restricted = existsSync(restriction) && readFileSync(restriction, "utf8").trim() === "1";
  if (!restricted && spawnSync("unshare", ["-Ur", "true"]).status === 0) return;
  console.error(
    `This system allows Electron's sandbox only with root's help: sudo chown root '${helper}' && sudo chmod 4755 '${helper}'\n\`npm start\` shows the same workbench in your browser.`,
  );
  process.exit(1);
}
