// What agents are told of the tools for the layout plan.

import type { Words } from "../words.js";

export const LAYOUT_WORDS: Words = {};
