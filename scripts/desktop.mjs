// npm run desktop [-- ARGUMENTS]: starts the desktop application from this checkout. The first run downloads Electron.

import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { build, node, ROOT } from "./steps.mjs";

const ELECTRON = join(ROOT, "node_modules", "electron");

build();
if (!existsSync(join(ELECTRON, "path.txt")) && !process.env.ELECTRON_OVERRIDE_DIST_PATH) download();
node(join(ELECTRON, "cli.js"), "apps/desktop", ...process.argv.slice(2));

/** Electron would do it by itself, but tells a failure as two stack traces. */
function download() {
  console.error("Downloading Electron, once…");
  const { status, stderr } = spawnSync(process.execPath, [join(ELECTRON, "install.js")], { encoding: "utf8" });
  if (status === 0) return;
  const reason = /^\w*Error\b.*/m.exec(stderr)?.[0] ?? stderr.trim();
  console.error(
    `Electron could not be downloaded (${reason}).\n\`npm start\` shows the same workbench in your browser.`,
  );
  process.exit(1);
}
