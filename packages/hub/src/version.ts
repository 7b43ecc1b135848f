import { createRequire } from "node:module";

/** The hub's version, from its package. */
export const VERSION: string = createRequire(import.meta.url)("../package.json").version;
