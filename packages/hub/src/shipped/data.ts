// The data that comes with the hub: JSON that people may edit, or that changes with the world.

import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import type { Env } from "../env.js";

const DATA = fileURLToPath(new URL("../../data", import.meta.url));

/** Where a data file or folder lies. */
export const dataPath = (name: string): string => join(DATA, name);

/** The folder of the defaults, which a packaged application keeps somewhere else. Its files may be missing. */
export const defaultsDir = (env: Env = process.env): string =>
  env.GAVROVESK_DEFAULTS ? resolve(env.GAVROVESK_DEFAULTS) : dataPath("defaults");
