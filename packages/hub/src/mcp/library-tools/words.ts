// What agents are told of the tools for the parts library.

import type { Words } from "../words.js";

export const LIBRARY_WORDS: Words = {};
