// What agents are told of the tools for panels.

import type { Words } from "../words.js";

export const PANEL_WORDS: Words = {};
