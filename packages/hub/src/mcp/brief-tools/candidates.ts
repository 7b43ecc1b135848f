// `brief_candidates`.

import { FOUND_VIA } from "@gavrovesk/protocol/brief";
import { type Candidate, candidateStatus, candidatesOf, LIMITS, TIERS } from "@gavrovesk/protocol/brief/document";
import type { DocChange } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import { bracketed, joined, listed, messageOf, plural } from "@gavrovesk/protocol/text";
import { z } from "zod";
import { LCSC_NUMBER } from "../../brief/checks/mpn.js";
import { DATE, noFunctionText } from "../../brief/ops/candidate.js";
import type { Hub } from "../../hub.js";
import { ASK_FOR_PDF, DatasheetRefused } from "../../library/refused.js";
import { bullets, fail, lines, text, warningLines } from "../answers.js";
import { freshLibrary } from "../library-tools/fresh.js";
import { tool, WRITES } from "../registry.js";
import { APPLIES_NOW, briefOf } from "./chat.js";
import { slug } from "./edit.js";
import { candidateNotes, candidateTable, checkedAgainst } from "./table.js";

/**
 * Text over the limit is refused by the schema, not cut.
 */
const upTo = (max: number) => z.string().max(max).optional();
const figure = z.number().optional();
/**
 * Exactly one colon with something on both sides: Device:R passes, while R, Device: and A:B:C
 * fail. Null is accepted as well as leaving the field out, and the two reach the operation as
 * different things.
 */
const libraryId = z
  .string()
  .regex(/^[^:]+:[^:]+$/, "Lib:Name")
  .nullable()
  .optional();
const date = z.string().regex(DATE, "YYYY-MM-DD");
const url = z.url().max(500);

/**
 * Only param is required, so a spec may carry a single figure, or just text.
 */
const spec = z.object({
  param: z.string().max(30).describe("As the function’s needs name it (Vin, Iout), so Vesk compares the two"),
  min: figure,
  typ: figure,
  max: figure,
  unit: upTo(10),
  text: upTo(120).describe("“rating” where max is what the part can do, such as a bit rate or an output power"),
  page: z.number().int().min(1).optional(),
});

/**
 * The status can't be "chosen" here, since that choice is the person's. The source is required,
 * though only its kind must be given, which lets a candidate without an address be recorded
 * honestly. A report, once given, must have both its URL and its date. An id such as CAND-0 or
 * CAND-01 is refused.
 */
const candidate = z.object({
  id: z
    .string()
    .regex(/^CAND-[1-9][0-9]*$/)
    .optional(),
  mpn: z.string().min(2).max(80),
  manufacturer: upTo(80),
  package: upTo(80),
  value: upTo(80),
  description: upTo(200),
  specs: z.array(spec).max(LIMITS.candidate.specs).optional(),
  symbol: libraryId,
  footprint: libraryId,
  part: z.string().optional().describe("A part_make id"),
  datasheet: upTo(500),
  lcsc: z.string().regex(LCSC_NUMBER, "C followed by digits").nullable().optional(),
  reported: z
    .object({
      jlc: z.enum(TIERS).optional().describe("The fab’s assembly tier"),
      price: upTo(60),
      stock: upTo(60),
      url,
      date,
    })
    .nullable()
    .optional(),
  found: z.object({ via: z.enum(FOUND_VIA), url: url.optional(), date: date.optional() }),
  status: z.enum(["candidate", "rejected"]).optional(),
  recommended: z.boolean().optional(),
  rationale: upTo(LIMITS.candidate.rationale),
  notes: upTo(LIMITS.candidate.notes),
});

/**
 * The order of the steps matters: the edit is saved first, then the library is refreshed, then the
 * checks are read, and only then are datasheets fetched. A datasheet that can't be kept therefore
 * never undoes the record; it becomes a bullet in the answer.
 */
export const briefCandidates = tool(
  "brief_candidates",
  {
    title: "Record part candidates",
    description:
      "Records or updates the candidates of one function of the Brief; the same function and MPN update the existing candidate. Look for parts in this order: the person's earlier boards, then parts that KiCad has symbols and footprints for (library_search, library_get), then research. Give the MPN as the maker writes it, the package as the datasheet names it, specs with their datasheet pages, symbol and footprint as Lib:Name (or a part_make id as part), the maker's PDF link, and where you found the part. Give the LCSC number and the reported tier, price and stock only as a source page states them, with its URL and date. Never invent a part number or an LCSC number; a candidate from memory alone shows as having no source. recommended marks your pick, a rejection needs a rationale, and the person chooses. The answer is Vesk's checks of each candidate.",
    inputSchema: z.object({ function: slug, candidates: z.array(candidate).min(1).max(8) }),
    annotations: { ...WRITES, openWorldHint: true },
  },
  async (chat, { function: id, candidates: given }) => {
    const { hub } = chat;
    const { projectId, review, peek, edit, read, saw } = await briefOf(chat);
    const before = await peek();
    // Stops before anything is saved when the function is unknown. An invalid Brief skips this
    // test and goes on to edit.
    if (!before.invalid && !before.brief.functions.some((item) => item.id === id)) return fail(noFunctionText(id));
    // All candidates go in as one edit, and a refusal throws, so nothing below runs for it. The
    // operation and function come after the spread so that they hold over fields of the same name.
    const { rev, ids, changes, notes, warnings } = await edit(
      given.map((part) => ({ ...part, op: "candidate", function: id })),
    );

    // The checks make do with the index as it is.
    await freshLibrary(hub).catch(() => {});
    let reading = await read();
    // Limited to the candidates of this call that have a link and no kept file; older ones in the
    // same function are not fetched again. A candidate without a status entry is tried too.
    const unkept = reading.brief.candidates.filter(
      (part) =>
        ids.includes(part.id) &&
        part.datasheet &&
        entryOf(reading.status.candidates, part.id)?.datasheet.state !== "cached",
    );
    // Each failure comes back as text and not as a rejection, so one bad link doesn't lose the
    // results of the others.
    const problems = await Promise.all(unkept.map((part) => keepDatasheet(hub, projectId, part)));
    // Null stands for a datasheet that was kept, which makes the earlier reading stale. With
    // [null, "CAND-2: …"] the Brief is read again and one problem is reported; with failures alone
    // the first reading serves.
    if (problems.includes(null)) reading = await read();

    const { brief, status } = reading;
    const candidates = candidatesOf(brief, id);
    // The table shows every candidate of the function, not just those sent, so all of them count
    // as read by this chat, at the revisions of the reading that the answer is made from.
    saw(brief, [id, ...candidates.map((part) => part.id)]);
    return text(
      lines([
        joined([headLine(id, rev, changes, candidates), checkedAgainst(status)], " "),
        status.pending
          ? "The library index is still being built: symbols and footprints may read as not found until it is done."
          : "",
        candidateTable(candidates, status),
        ...candidateNotes(candidates, status),
        ...bullets([...problems.filter((problem) => problem !== null), ...notes]),
        ...warningLines(warnings),
        candidates.some((part) => part.reported) ? "Not checked by Vesk: fab tier, price, stock (reported)." : "",
        review ? APPLIES_NOW : "",
      ]),
    );
  },
);

/** Answers why it was not kept, or null. */
async function keepDatasheet(hub: Hub, projectId: string, { id, mpn, datasheet }: Candidate): Promise<string | null> {
  // The caller passes only candidates that have a datasheet, which the assertion below relies on.
  // The request for a PDF is added only to a DatasheetRefused; other errors give just their
  // message.
  try {
    await hub.datasheet(projectId, { source: datasheet!, mpn });
    return null;
  } catch (error) {
    return `${id}: datasheet not kept: ${messageOf(error)}${error instanceof DatasheetRefused ? ` ${ASK_FOR_PDF}` : ""}`;
  }
}

function headLine(id: string, rev: number, changes: readonly DocChange[], candidates: readonly Candidate[]): string {
  // Changes to items of other kinds in the same edit are left out of the counts.
  const changed = (op: string) =>
    changes.filter((change) => change.kind === "candidate" && change.op === op).map((change) => change.id);
  const done = joined([listed("added ", changed("added")), listed("updated ", changed("changed"))], "; ");
  // False when no candidate has the status, so that the choice below can fall through.
  const being = (status: string) => {
    const ids = candidates.filter((part) => candidateStatus(part) === status).map((part) => part.id);
    return ids.length > 0 && `${ids.join(", ")} ${status}`;
  };
  // A chosen part hides the recommended ones: with CAND-1 chosen and CAND-2 recommended, only
  // CAND-1 is named.
  const pick = bracketed(being("chosen") || being("recommended"));
  return `${id}: ${done || "nothing changed"}. ${plural(candidates.length, "candidate")} at rev ${rev}${pick}.`;
}
