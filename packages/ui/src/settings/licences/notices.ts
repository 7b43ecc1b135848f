// Reads THIRD_PARTY_NOTICES.md, which the build writes beside the page (scripts/notices.mjs).

import { NotSentError } from "../../client.js";

/**
 * Fetches the notices and turns their Markdown into entries and licence texts, which belong
 * together by number. The parser goes through the lines once and remembers the section, whether a
 * fence is open and which text it is collecting.
 */
export interface NoticeEntry {
  name: string;
  /** "-" for none. */
  version: string;
  licence: string;
  /** The number of its licence's text. */
  text: number | null;
}

export interface Notices {
  entries: NoticeEntry[];
  texts: Map<number, string>;
}

export async function readNotices(): Promise<Notices> {
  const response = await fetch("/THIRD_PARTY_NOTICES.md").catch(() => {
    throw new NotSentError();
  });
  if (!response.ok) throw new Error(`THIRD_PARTY_NOTICES.md: HTTP ${response.status}`);
  return parseNotices(await response.text());
}

export function parseNotices(markdown: string): Notices {
  const entries: NoticeEntry[] = [];
  const linesOfTexts = new Map<number, string[]>();
  let section = "";
  let fenced = false;
  let collecting: string[] | null = null;
  for (const line of markdown.split(/\r?\n/)) {
    const number = !fenced && /^## Licen[sc]e texts/.test(section) && /^### Text (\d+)\s*$/.exec(line)?.[1];
    // The fence must be tested first: inside it, a line such as "## Terms" belongs to the licence
    // and starts no section.
    if (line.trimStart().startsWith("```")) fenced = !fenced;
    else if (!fenced && line.startsWith("## ")) [section, collecting] = [line, null];
    else if (number) linesOfTexts.set(Number(number), (collecting = []));
    else if (section.startsWith("## Software")) entries.push(...entryIn(line));
    else collecting?.push(line);
  }
  return { entries, texts: new Map([...linesOfTexts].map(([number, lines]) => [number, lines.join("\n").trim()])) };
}

/**
 * The outer bars add an empty cell at each end, so "| a | 1.0 | MIT | x | y | 3 |" has 8 cells and
 * text 3. Headers, rulers and nameless rows give nothing.
 */
function entryIn(line: string): NoticeEntry[] {
  const cells = line.split("|").map((cell) => cell.trim());
  const [, name = "", version = "", licence = "", , , text = ""] = cells;
  if (cells.length < 8 || name === "Name" || /^-*$/.test(name)) return [];
  return [{ name, version, licence, text: /^\d+$/.test(text) ? Number(text) : null }];
}
