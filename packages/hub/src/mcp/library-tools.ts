// The tools for the parts library, in three groups that stand at different places among the design tools.

import { connectionsGet, connectionsSet } from "./library-tools/connections.js";
import { datasheetFind, datasheetGet, datasheetPage } from "./library-tools/datasheets.js";
import { libraryGet } from "./library-tools/get.js";
import { partsHealth } from "./library-tools/health.js";
import { partMake, partSave } from "./library-tools/making.js";
import { librarySearch } from "./library-tools/search.js";
import type { Registration } from "./registry.js";

/** Those that search the libraries and judge the design's parts. */
export const searchTools: readonly Registration[] = [librarySearch, libraryGet, partsHealth];

/** Those for datasheets, then those that make and save a part. */
export const makingTools: readonly Registration[] = [datasheetGet, datasheetFind, datasheetPage, partMake, partSave];

/** Those for the planned connections. */
export const connectionTools: readonly Registration[] = [connectionsGet, connectionsSet];
