// The tools that keep a datasheet and read it.

import { joined, labelled, plural } from "@gavrovesk/protocol/text";
import { z } from "zod";
import { findPages } from "../../design/datasheets/pages.js";
import type { DatasheetInfo } from "../../design/datasheets.js";
import { ASK_FOR_PDF, DatasheetRefused } from "../../library/refused.js";
import { fail, lines, text } from "../answers.js";
import { briefMatches } from "../brief-tools/overview.js";
import { projectOf, table } from "../design.js";
import { READS, tool, WRITES } from "../registry.js";

const id = z.string().describe("The id datasheet_get gave");

export const datasheetGet = tool(
  "datasheet_get",
  {
    title: "Get a datasheet",
    description:
      "Keeps a datasheet for the project: from a link or a file (source), from the Datasheet field of a part of the design (part), or the one kept before for a part number (mpn). Says on which pages its sections are, and gives the local PDF's path. The project remembers it by part, MPN and link. Works before a KiCad project exists, except with part.",
    inputSchema: z.object({
      part: z.string().optional(),
      source: z.string().optional().describe("A link (https://…) or a file path"),
      mpn: z.string().optional().describe("The part number the datasheet is for"),
    }),
    annotations: { ...WRITES, openWorldHint: true },
  },
  async (chat, { part, source, mpn }) => {
    const { hub } = chat;
    const { projectId } = projectOf(chat);
    const query = { ...(part && { part }), ...(source && { source }), ...(mpn && { mpn }) };
    const sheet = await hub.datasheet(projectId, query).catch((error) => {
      throw error instanceof DatasheetRefused ? new Error(`${error.message} ${ASK_FOR_PDF}`) : error;
    });
    return text(
      lines([
        `Datasheet ${sheet.id}${labelled(": ", sheet.title)}, ${sheet.pages > 0 ? plural(sheet.pages, "page") : "which can’t be opened"}.`,
        `PDF: ${sheet.file}`,
        await briefMatches(chat, mpn, source),
        sectionTable(sheet),
        sheet.text
          ? `datasheet_find {id: "${sheet.id}", query} finds pages by words; datasheet_page gives a page's text.`
          : "",
      ]),
    );
  },
);

function sectionTable({ sections, text: readable }: DatasheetInfo): string {
  const rows = sections.map(({ section, pages }) => [section, pageRuns(pages)]);
  if (rows.length > 0) return table(["Section", "Pages"], rows);
  return readable ? "No familiar section headings found; use datasheet_find." : NO_TEXT;
}

const NO_TEXT = "No text could be read from it, as from a scanned one: look at the PDF itself.";

/** "1, 4–7" */
function pageRuns(pages: readonly number[]): string {
  const runs: [number, number][] = [];
  for (const page of pages) {
    const last = runs.at(-1);
    if (last?.[1] === page - 1) last[1] = page;
    else runs.push([page, page]);
  }
  return runs.map(([from, to]) => (from === to ? `${from}` : `${from}–${to}`)).join(", ");
}

export const datasheetFind = tool(
  "datasheet_find",
  {
    title: "Find in a datasheet",
    description:
      "The pages of a kept datasheet that mention all the words, the best first, with the lines around the best match.",
    inputSchema: z.object({ id, query: z.string().min(2) }),
    annotations: READS,
  },
  async ({ hub }, { id, query }) => {
    const pages = await (await hub.datasheets()).pageText(id);
    if (!pages) return fail(noneKept(id));
    const bare = pages.flatMap((page, i) => (page.trim() === "" ? i + 1 : []));
    if (bare.length === pages.length) return fail(NO_TEXT);
    const found = findPages(pages, query);
    const shown = found.filter(({ snippet }) => snippet !== "");
    const others = found.flatMap(({ page, snippet }) => (snippet === "" ? page : [])).sort((a, b) => a - b);
    return text(
      joined(
        [
          found.length === 0 && `No page of ${id} mentions all of: ${query}.`,
          ...shown.map(({ page, hits, snippet }) => `Page ${page} (${plural(hits, "hit")}):\n${snippet}`),
          others.length > 0 && `Also on ${pageRuns(others)}.`,
          found.length === 0 && bare.length > 0 && `Pages without text, which may be pictures: ${pageRuns(bare)}.`,
        ],
        "\n\n",
      ),
    );
  },
);

export const datasheetPage = tool(
  "datasheet_page",
  {
    title: "A datasheet page",
    description:
      "One page of a kept datasheet as text, with its layout kept, so that tables stay readable. For drawings, such as a land pattern, read that page of the PDF itself.",
    inputSchema: z.object({ id, page: z.int().min(1).describe("From 1") }),
    annotations: READS,
  },
  async ({ hub }, { id, page }) => {
    const pages = await (await hub.datasheets()).pageText(id);
    if (!pages) return fail(noneKept(id));
    if (pages.length === 0) return fail(NO_TEXT);
    if (page > pages.length) return fail(`Datasheet ${id} has ${plural(pages.length, "page")}.`);
    return text(pages[page - 1]!.trimEnd() || "(this page has no text: it is probably a drawing; read the PDF page)");
  },
);

/** Agents also try the part number that `datasheet_get` takes. */
const noneKept = (id: string) => `No datasheet has the id ${id}: datasheet_get gives it, also by part or mpn.`;
