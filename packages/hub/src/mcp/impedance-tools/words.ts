// What agents are told of the tools for controlled impedance.

import type { Words } from "../words.js";

export const IMPEDANCE_WORDS: Words = {};
