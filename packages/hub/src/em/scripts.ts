// The two Python scripts that drive the solver. They ship in data/em and are copied beside the Python that runs them,
// which can't read from a packaged application.

import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { exists, readFileSync, readTextOrNull, replaceWith, sha256 } from "../files.js";
import { dataPath } from "../shipped/data.js";

export const EM_RUNNER_PY = readFileSync(dataPath("em/runner.py"), "utf8");
export const EM_SUPERVISE_PY = readFileSync(dataPath("em/supervise.py"), "utf8");

/** It is in every job's key, so that no edited script answers from a result of the old one. */
export const EM_RUNNER_VERSION = sha256(`${EM_RUNNER_PY}\0${EM_SUPERVISE_PY}`).slice(0, 16);

export async function writeScripts(dir: string): Promise<void> {
  const stamp = await readTextOrNull(join(dir, "runner-version"));
  if (stamp === EM_RUNNER_VERSION && (await exists(join(dir, "runner.py")))) return;
  await mkdir(dir, { recursive: true });
  // Each in one step: another caller may be about to start them.
  const files = { "supervise.py": EM_SUPERVISE_PY, "runner.py": EM_RUNNER_PY, "runner-version": EM_RUNNER_VERSION };
  for (const [name, text] of Object.entries(files))
    await replaceWith(join(dir, name), (temporary) => writeFile(temporary, text));
}
