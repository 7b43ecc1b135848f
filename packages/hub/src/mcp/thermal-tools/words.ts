// What agents are told of the tools for thermal analysis.

import type { Words } from "../words.js";

export const THERMAL_WORDS: Words = {
  setupsMap:
    "Simulate's RF setups and thermal cases: `sim_setup_edit` adds, changes and removes them. `thermal_run` solves a case on the board with Vesk's own solver (board temperatures per copper layer, parts' junction temperatures from their junction-to-board resistance).",
};
