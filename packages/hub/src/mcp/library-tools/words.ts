// What agents are told of the tools for the parts library.

import type { Words } from "../words.js";

/**
 * Holds the fixed sentences that tell agents which library, datasheet and connection tool to use
 * for what, keyed by the slots of `Words`. Tool names stand in them as plain text, so the compiler
 * does not notice when a tool is renamed: `library_search`, for one, must stay as its registration
 * spells it.
 */
export const LIBRARY_WORDS: Words = {
  partsMap:
    "`library_search` finds installed symbols and footprints, and the parts of earlier boards with their MPN and distributor numbers; `library_get` gives a symbol's pins or a footprint's pads. `parts_health` lists parts that lack a symbol, footprint, 3D model, datasheet or source. `part_make` draws a symbol and footprint from a datasheet's description and has KiCad check them; `part_save` puts the part in the project library.",
  datasheetsMap:
    "`datasheet_get` keeps one for the project (by link, file, part or MPN); `datasheet_find` and `datasheet_page` read it.",
  connectionsMap:
    "The Nets stage's planned connections, which are not the Brief: `connections_get`, `connections_set`.",
  stagedMap: "The planned connections are always the project's.",
  sourcing:
    "Prefer parts on the person's earlier boards: `library_search` shows them with their MPNs and distributor numbers. To place a part, use the symbol and footprint that KiCad has or an earlier board used; make one with `part_make` only when none fits.",
};
