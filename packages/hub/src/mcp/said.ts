// Gathers what the services' tools say at each place of the texts for agents.

import { BRIEF_WORDS } from "./brief-tools/words.js";
import { EM_WORDS } from "./em-tools/words.js";
import { FAB_WORDS } from "./fab-tools/words.js";
import { IMPEDANCE_WORDS } from "./impedance-tools/words.js";
import { LAYOUT_WORDS } from "./layout-tools/words.js";
import { LIBRARY_WORDS } from "./library-tools/words.js";
import { PANEL_WORDS } from "./panel-tools/words.js";
import { SIM_WORDS } from "./sim-tools/words.js";
import { THERMAL_WORDS } from "./thermal-tools/words.js";
import type { Words } from "./words.js";

const ALL = [
  LIBRARY_WORDS,
  BRIEF_WORDS,
  LAYOUT_WORDS,
  FAB_WORDS,
  PANEL_WORDS,
  IMPEDANCE_WORDS,
  SIM_WORDS,
  EM_WORDS,
  THERMAL_WORDS,
];

/** The pieces that are not empty, as one text. */
export const sentences = (...pieces: readonly (string | undefined)[]): string => pieces.filter(Boolean).join(" ");

/** Empty when no service says anything there. */
export const said = (...places: readonly (keyof Words)[]): string =>
  sentences(...places.flatMap((place) => ALL.map((words) => words[place])));
