// What agents are told of the tools for simulation.

import type { Words } from "../words.js";

export const SIM_WORDS: Words = {};
