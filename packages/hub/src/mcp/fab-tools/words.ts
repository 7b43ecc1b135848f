// What agents are told of the tools for the fab profile and the order files.

import type { Words } from "../words.js";

export const FAB_WORDS: Words = {};
