// The tools for the parts library, in three groups that stand at different places among the design tools.

import type { Registration } from "./registry.js";

/** Those that search the libraries and judge the design's parts. */
export const searchTools: readonly Registration[] = [];

/** Those for datasheets, then those that make and save a part. */
export const makingTools: readonly Registration[] = [];

/** Those for the planned connections. */
export const connectionTools: readonly Registration[] = [];
