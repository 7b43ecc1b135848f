// What agents are told of the tools for EM analysis.

import type { Words } from "../words.js";

export const EM_WORDS: Words = {};
