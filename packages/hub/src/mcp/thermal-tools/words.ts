// What agents are told of the tools for thermal analysis.

import type { Words } from "../words.js";

export const THERMAL_WORDS: Words = {};
