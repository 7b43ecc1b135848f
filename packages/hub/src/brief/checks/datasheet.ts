// Whether a candidate's datasheet is kept, and names its part number.

import { resolve } from "node:path";
import { mpnBase, normMpn } from "@gavrovesk/protocol/brief";
import type { Candidate } from "@gavrovesk/protocol/brief/document";
import type { CandidateCheck, CheckNote } from "@gavrovesk/protocol/brief/status";
import { entryOf } from "@gavrovesk/protocol/state";
import { findPages } from "../../design/datasheets/pages.js";
import { exists } from "../../files.js";
import { EMBEDDED } from "../../library/models.js";
import { expandVars } from "../../library/tables.js";
import { type CandidateCheckEnv, oncePerRead, type SheetIndex } from "./env.js";

type DatasheetCheck = CandidateCheck["datasheet"];

const UNREAD = { mpnPage: null, match: null, text: false };

export async function datasheetCheck(
  { mpn, datasheet: link }: Candidate,
  env: CandidateCheckEnv,
  notes: CheckNote[],
): Promise<DatasheetCheck> {
  const { datasheets, sheets } = env;
  const id = entryOf(datasheets, `mpn:${normMpn(mpn)}`) ?? (link ? entryOf(datasheets, `url:${link}`) : undefined);
  // A datasheet whose index can't be read is as good as not kept.
  const index = id && sheets && (await oncePerRead(env, `datasheet ${id}`, () => sheets.index(id).catch(() => null)));
  if (!id || (sheets && !index)) {
    const isThere = link !== null && (await leadsSomewhere(link, env));
    if (link && !isThere) notes.push({ level: "warning", text: `Its datasheet ${link} is not there.` });
    return { state: isThere ? "linked" : "none", id: null, ...UNREAD };
  }

  const found = index ? mpnInDatasheet(index, mpn) : UNREAD;
  if (found.text && found.mpnPage === null)
    notes.push({
      level: "warning",
      text: `${mpn} is not in its datasheet (${id}), nor its base part ${mpnBase(mpn)}.`,
    });
  if (found.match === "base")
    notes.push({
      level: "info",
      text: `The datasheet names the base part ${mpnBase(mpn)} (p. ${found.mpnPage}), not ${mpn} itself.`,
    });
  return { state: "cached", id, ...found };
}

/** Whether a file is there; a link to a web page is taken at its word. */
async function leadsSomewhere(link: string, env: CandidateCheckEnv): Promise<boolean> {
  if (/^(?:https?:|www\.)/i.test(link) || EMBEDDED.test(link)) return true;
  return exists(resolve(env.root, expandVars(link, await env.vars()) ?? link));
}

/** The page that names the part most often; one of the ordering information, if there is one. */
function mpnInDatasheet({ text, pageText, sections }: SheetIndex, mpn: string): Omit<DatasheetCheck, "state" | "id"> {
  if (!text) return UNREAD;
  const ordering = sections.find(({ section }) => section === "ordering information")?.pages ?? [];
  for (const [match, number] of [
    ["exact", normMpn(mpn)],
    ["base", mpnBase(mpn)],
  ] as const) {
    const pages = findPages(pageText, number, true).map(({ page }) => page);
    if (pages.length > 0) return { mpnPage: pages.find((page) => ordering.includes(page)) ?? pages[0]!, match, text };
  }
  return { ...UNREAD, text };
}
