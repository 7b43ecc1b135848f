// Whether a candidate's datasheet is kept, and names its part number.

import { mpnBase, normMpn } from "@gavrovesk/protocol/brief";
import type { Candidate } from "@gavrovesk/protocol/brief/document";
import type { CandidateCheck, CheckNote } from "@gavrovesk/protocol/brief/status";
import { entryOf } from "@gavrovesk/protocol/state";
import { findPages } from "../../design/datasheets/pages.js";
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
  if (!id || (sheets && !index)) return { state: link ? "linked" : "none", id: null, ...UNREAD };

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

/** The page that names the part most often; one of the ordering information, if there is one. */
function mpnInDatasheet({ text, pageText, sections }: SheetIndex, mpn: string): Omit<DatasheetCheck, "state" | "id"> {
  if (!text) return UNREAD;
  const ordering = sections.find(({ section }) => section === "ordering information")?.pages ?? [];
  for (const [match, number] of [
    ["exact", normMpn(mpn)],
    ["base", mpnBase(mpn)],
  ] as const) {
    const pages = findPages(pageText, number, 50, true).map(({ page }) => page);
    if (pages.length > 0) return { mpnPage: pages.find((page) => ordering.includes(page)) ?? pages[0]!, match, text };
  }
  return { ...UNREAD, text };
}
