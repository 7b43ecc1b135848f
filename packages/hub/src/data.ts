// The data that comes with the hub: JSON that people may edit, or that changes with the world.

import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import type { Env } from "./env.js";

/** Where a data file or folder lies. */
export const dataPath = (name: string): string => fileURLToPath(new URL(`../data/${name}`, import.meta.url));

/** The folder of the defaults, which a packaged application keeps somewhere else. Its files may be missing. */
export const defaultsDir = (env: Env = process.env): string =>
  env.GAVROVESK_DEFAULTS ? resolve(env.GAVROVESK_DEFAULTS) : dataPath("defaults");
