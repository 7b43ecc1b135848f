// The KiKit of the tests and the benchmarks is the real one, put beside the npm packages by the application's own
// installer, once for each KiCad (100 MB, some seconds). Where KiCad is, `node testing/kikit.mjs` does that.

import { execFileSync } from "node:child_process";
import { cpSync, existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Kicads } from "@gavrovesk/hub/kicad/register";
import { findKikit, KIKIT_PIN, kikitHome, kikitHosts } from "@gavrovesk/hub/panel/kikit";
import { installKikit } from "@gavrovesk/hub/panel/kikit/install";
import { findUv, UV_VERSION, veskUv } from "@gavrovesk/hub/uv";

const HOME = fileURLToPath(new URL("../node_modules/.kikit", import.meta.url));

const kicadHere = async () =>
  /** @type {import("@gavrovesk/hub/panel/kikit").KikitHost} */ (kikitHosts(await new Kicads().all())[0]);

/** What GAVROVESK_KIKIT_PATH is to name; one that it names already is kept. */
export async function kikitPath() {
  if (process.env.GAVROVESK_KIKIT_PATH) return process.env.GAVROVESK_KIKIT_PATH;
  const target = kikitHome(HOME, (await kicadHere()).major);
  const lib = join(target, "lib");
  return existsSync(lib) ? join(lib, readdirSync(lib)[0], "site-packages") : target;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const kicad = await kicadHere();
  const { status } = await findKikit(HOME, kicad.major, await new Kicads().all());
  if (status.version !== KIKIT_PIN) {
    console.error(`Installing KiKit ${KIKIT_PIN} for KiCad ${kicad.major}…`);
    if (!(await findUv(HOME))) uvOfTheIndex();
    await installKikit(HOME, kicad);
  }
  process.exit(0);
}

/** Saves the installer its own download: whoever reaches KiKit's packages reaches this one, too. */
function uvOfTheIndex() {
  const venv = join(HOME, "uv-venv");
  execFileSync("python3", ["-m", "venv", "--clear", venv]);
  execFileSync(join(venv, "bin/pip"), ["install", "--quiet", "--disable-pip-version-check", `uv==${UV_VERSION}`]);
  cpSync(join(venv, "bin/uv"), veskUv(HOME));
  rmSync(venv, { recursive: true });
}
