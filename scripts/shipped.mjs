// Which packages a workspace needs when it runs, as they are installed here.

import { existsSync, readFileSync, realpathSync } from "node:fs";
import { dirname, join } from "node:path";
import { ROOT } from "./steps.mjs";

/**
 * The folders of a package and of all that it depends on, each by its way through node_modules: a workspace by its
 * link. Optional packages count where they are installed.
 * @param {string} name
 */
export function packagesOf(name) {
  /** @type {Map<string, string>} by real path */
  const found = new Map();
  const visit = (/** @type {string} */ folder) => {
    if (found.has(realpathSync(folder))) return;
    found.set(realpathSync(folder), folder);
    const { dependencies = {}, optionalDependencies = {} } = manifestOf(folder);
    for (const wanted of Object.keys({ ...dependencies, ...optionalDependencies })) {
      if (wanted.startsWith("@types/")) continue;
      const installed = locate(wanted, folder);
      if (installed) visit(installed);
      else if (!(wanted in optionalDependencies)) throw new Error(`${folder} needs ${wanted}, which is not installed.`);
    }
  };
  visit(join(ROOT, "node_modules", name));
  return [...found.values()];
}

/** @param {string} folder */
export const manifestOf = (folder) => JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));

/**
 * @param {string} name
 * @param {string} from
 * @returns {string | null}
 */
function locate(name, from) {
  const folder = join(from, "node_modules", name);
  if (existsSync(join(folder, "package.json"))) return folder;
  return dirname(from) === from ? null : locate(name, dirname(from));
}
