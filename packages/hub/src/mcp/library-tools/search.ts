// `library_search`.

import { bracketed, joined, plural } from "@gavrovesk/protocol/text";
import type { FoundFootprint, SymbolHit, UsedHit } from "@gavrovesk/protocol/wire/library";
import { z } from "zod";
import { text } from "../answers.js";
import { netlist, partLine, projectOf, table } from "../design.js";
import { READS, tool } from "../registry.js";
import { freshLibrary } from "./fresh.js";

/**
 * Answers one query from two places: the open design's netlist and the library index of symbols,
 * footprints and parts on earlier boards. The handler loads both at once, runs the search, and
 * turns each kind of hit into rows through its own row helper. Sections without rows come out
 * empty and fall away when they are joined, so the answer holds only what matched. Cells stand in
 * the order of their section's headings, so the two must change together.
 */
export const librarySearch = tool(
  "library_search",
  {
    title: "Search libraries and past parts",
    description:
      'Searches the installed KiCad symbol and footprint libraries, and the parts of the person\'s earlier boards (value, footprint, MPN, LCSC number, where used). It matches fragments of part numbers and names ("CP2102", "C969151", "QFN-24 0.5") and, for earlier boards, what a part does as its symbol describes it ("step-down", "buck", "LDO", "ESD"). It also lists symbols that only earlier boards have, which sch_edit place can use.',
    inputSchema: z.object({
      query: z.string().min(1),
      limit: z.int().min(1).max(50).optional().describe("Rows per section (default 10)"),
    }),
    annotations: READS,
  },
  async (chat, { query, limit = 10 }) => {
    const { liveRoot } = projectOf(chat);
    // A netlist that cannot be read becomes null and the search goes on without the design, while
    // a failure to load the library fails the call.
    const [library, design] = await Promise.all([freshLibrary(chat.hub), netlist(chat).catch(() => null)]);
    const { progress, inDesign, used, symbols, footprints } = await library.search(query, design, limit, liveRoot);
    // Capped at 5 whatever `limit` says, as these rows come on top of the other sections.
    const copies = library.index
      .searchUsedSymbols(query, 5, liveRoot)
      .map(({ libId, pins, folder }) => [libId, `${pins}`, folder]);
    const sections = [
      progress.state === "indexing" &&
        `(The library index is still being built: ${progress.done} of ${plural(progress.total, "file")}. Results may be incomplete.)`,
      section("In this design", ["Ref", "Value", "Footprint", "Part number", "Sheet"], inDesign.map(partLine)),
      section("Used on earlier boards", ["Symbol", "Value", "Footprint", "MPN", "LCSC", "Where"], used.map(usedRow)),
      section(
        "Installed symbols",
        ["Symbol", "Description", "Pins", "Default footprint", "Datasheet"],
        symbols.map(symbolRow),
      ),
      copies.length > 0 &&
        `${section("Symbols only on earlier boards", ["Symbol", "Pins", "Copy on"], copies)}\nNo installed library has these; sch_edit place uses the earlier board’s copy, and library_get shows its pins.`,
      section("Installed footprints", ["Footprint", "Pads", "Kind", "Pitch", "3D model"], footprints.map(footprintRow)),
    ];
    // While the index is being built its notice is in the text, so “Nothing matches” appears only
    // once no indexing is under way.
    return text(joined(sections, "\n\n") || `Nothing matches “${query}”.`);
  },
);

const section = (title: string, head: string[], rows: string[][]) =>
  rows.length > 0 ? `## ${title}\n${table(head, rows)}` : "";

const usedRow = ({ libId, matchedBy, value, footprint, mpn, lcsc, uses }: UsedHit) => [
  libId + bracketed(matchedBy && "by symbol description"),
  value,
  footprint,
  mpn,
  lcsc,
  uses.map(({ folder, refs }) => folder + bracketed(refs.join(", "))).join("; "),
];

/**
 * A symbol with no pins of its own that extends another shows “(as Parent)” instead of a
 * misleading 0.
 */
const symbolRow = (hit: SymbolHit) => [
  `${hit.lib}:${hit.name}`,
  hit.description,
  hit.pins === 0 && hit.extends ? `(as ${hit.extends})` : `${hit.pins}`,
  hit.footprint,
  hit.datasheet,
];

const MODEL = { ok: "yes", missing: "file missing", none: "no", unknown: "not installed" };

/**
 * A footprint with both kinds of pad reads “SMD+THT”, one with neither “—”.
 */
const footprintRow = ({ lib, name, pads, smd, tht, pitch, model }: FoundFootprint) => [
  `${lib}:${name}`,
  `${pads}`,
  joined([smd && "SMD", tht && "THT"], "+") || "—",
  pitch === null ? "" : `${pitch} mm`,
  MODEL[model],
];
