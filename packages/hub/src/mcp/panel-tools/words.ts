// What agents are told of the tools for panels.

import type { Words } from "../words.js";

export const PANEL_WORDS: Words = {
  panelMap: "`panel_get`, `panel_set` and `panel_build` plan and build a panel (KiKit, run by Vesk).",
  exports:
    "Panels and order files come from panel_build and fab_outputs, never from KiKit or kicad-cli exports run by hand.",
};
