import { readFileSync } from "node:fs";
import { createRequire } from "node:module";

/** The hub's version, from its package. */
export const VERSION: string = createRequire(import.meta.url)("../../package.json").version;

/** The revision that the hub was built from, seven digits; zeros where the build had none to name. */
export const BUILD: string = readBuild();

/** Both, for what is kept and must not outlive an update. */
export const VESK = `${VERSION} (${BUILD})`;

function readBuild(): string {
  try {
    const id = readFileSync(new URL("../build-id", import.meta.url), "utf8").trim();
    return /^[0-9a-f]{7}$/.test(id) ? id : "0000000";
  } catch {
    return "0000000";
  }
}
