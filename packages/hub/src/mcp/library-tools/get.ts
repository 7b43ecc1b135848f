// `library_get`: a symbol or footprint as KiCad finds it for the chat's design now, else an earlier board's copy.

import { toAgent } from "@gavrovesk/protocol/advice";
import { isUnsurePair, UNSURE_PAIR } from "@gavrovesk/protocol/kicad/pins";
import { PRINTED_ANTENNA } from "@gavrovesk/protocol/sim";
import { joined, labelled, plural } from "@gavrovesk/protocol/text";
import { z } from "zod";
import type { LibraryIndex } from "../../library/index.js";
import { isPrintedAntenna, scanFootprint, scanSymbol, symbolTextPins } from "../../library/scan.js";
import { type DesignLibraries, designLibraries, libraryFolder } from "../../library/tables.js";
import { fail, lines, text } from "../answers.js";
import { projectOf, table } from "../design.js";
import { READS, tool } from "../registry.js";

export const libraryGet = tool(
  "library_get",
  {
    title: "Library symbol or footprint",
    description:
      "One symbol (description, keywords, datasheet link, default footprint and footprint filters, then its pins) or one footprint (pads, kind, pitch, 3D model) by Library:Name. Without kind, whichever has that name, or both. When no library of this design has it, the copy that an earlier board used, and the answer says so.",
    inputSchema: z.object({
      kind: z.enum(["symbol", "footprint"]).optional(),
      id: z.string().describe("Library:Name, e.g. Interface_USB:CP2102N-Axx-xQFN24"),
    }),
    annotations: READS,
  },
  async (chat, { kind, id }) => {
    if (!id.includes(":")) return fail("Give the id as Library:Name.");
    const { hub, threadId } = chat;
    projectOf(chat);
    const { index } = await hub.library();
    const libraries = await designLibraries(
      await libraryFolder(await hub.workingRoot(threadId)),
      await hub.kicad(),
      index,
    );
    const found = [
      kind !== "footprint" && (await describeSymbol(id, libraries, index)),
      kind !== "symbol" && (await describeFootprint(id, libraries, index)),
    ];
    const answer = joined(found, "\n\n");
    const what = kind ?? "symbol or footprint";
    return answer
      ? text(answer)
      : fail(`No ${what} ${id} in the installed libraries or on earlier boards. Try library_search.`);
  },
);

const AT =
  "At: x, y in mm from the part’s place on the sheet, y downward. Turned by 90°, a pin at x, y is at y, −x; mirror y then puts it at −x, y, and mirror x at x, −y.";

async function describeSymbol(id: string, libraries: DesignLibraries, index: LibraryIndex): Promise<string | null> {
  const installed = await libraries.symbol(id);
  const copy = installed ? null : index.usedSymbolFor(id);
  const own = (installed ?? copy)?.text ?? "";
  const ancestors = installed?.ancestors ?? [];
  const scan = scanSymbol(own, ...ancestors);
  if (!scan) return null;
  const about = [
    labelled("Description: ", scan.description),
    labelled("Keywords: ", scan.keywords),
    labelled("Datasheet: ", scan.datasheet),
  ];
  const head = copy
    ? [
        `# ${id}`,
        `Not installed; pins from the copy on ${copy.folder}. sch_edit place uses that copy.`,
        ...about,
        labelled("Footprint on that board: ", scan.footprint),
      ]
    : [
        `# ${id}${scan.extends ? ` (derived from ${scan.extends})` : ""}`,
        ...about,
        labelled(
          "Default footprint: ",
          scan.footprint && `${scan.footprint}${await unlessInstalled(scan.footprint, libraries)}`,
        ),
        labelled("Footprint filters: ", scan.fpFilters),
      ];
  const pins = symbolTextPins(own, ...ancestors);
  const hasUnits = pins.some(({ unit }) => unit > 1);
  const rows = pins.map(({ number, name, type, unit, at }) => [
    number,
    name,
    type,
    ...(hasUnits ? [unit === 0 ? "all" : String(unit)] : []),
    at.join(", "),
  ]);
  const columns = ["Pin", "Name", "Type", ...(hasUnits ? ["Unit"] : []), "At"];
  const unsure = isUnsurePair(pins.map(({ name }) => name)) ? [UNSURE_PAIR] : [];
  return [...head, plural(pins.length, "pin"), "", table(columns, rows), "", ...unsure, AT].join("\n");
}

/** Some of KiCad's own symbols name a footprint that its libraries don't have. */
const unlessInstalled = async (footprint: string, libraries: DesignLibraries): Promise<string> =>
  (await libraries.footprint(footprint)) === null ? " (in no library that Vesk can read: give the part another)" : "";

async function describeFootprint(id: string, libraries: DesignLibraries, index: LibraryIndex): Promise<string | null> {
  const installed = await libraries.footprint(id);
  const [copy] = installed === null ? index.usedFootprints(id) : [];
  const own = installed ?? copy?.text ?? "";
  const scan = scanFootprint(own, id);
  if (!scan) return null;
  const kind = joined([scan.smd && "SMD", scan.tht && "through-hole"], " and ") || "no copper pads";
  return lines([
    `# ${id}`,
    copy ? `Not installed; pads from the copy on ${copy.folders[0]}.` : "",
    labelled("Description: ", scan.description),
    `Pads: ${scan.pads} · ${kind}${scan.pitch === null ? "" : ` · pitch ${scan.pitch} mm`}`,
    labelled("Tags: ", scan.tags),
    `3D model: ${scan.models.join(", ") || "none"}`,
    isPrintedAntenna(own, id) ? lines([`An antenna drawn in copper. ${toAgent(PRINTED_ANTENNA)}`, untied(own)]) : "",
  ]);
}

/** Copper that no pad's net is tied to lies too near to each of them, for KiCad. */
const untied = (footprint: string): string =>
  footprint.includes("(net_tie_pad_groups")
    ? ""
    : "KiCad's DRC reports clearance errors or shorts (KiCad 10) between its copper and its own pads on every board, as it names no net tie; only the person can exclude them, in KiCad.";
