// The whole Brief on one page: what is still open, and where to read on.

import { NEWER_FORMAT, needText } from "@gavrovesk/protocol/brief";
import { type Brief, type BriefFunction, candidatesOf } from "@gavrovesk/protocol/brief/document";
import { entryOf } from "@gavrovesk/protocol/state";
import { bracketed, firstFew, joined, labelled, listed } from "@gavrovesk/protocol/text";
import type { BriefReading } from "@gavrovesk/protocol/wire/brief";
import { choicesText, counted, countsLine } from "../../brief/markdown.js";
import { lines } from "../answers.js";
import { table } from "../design.js";
import { clip } from "./format.js";
import { type BriefView, diagramSize } from "./items.js";

/**
 * Builds the page that brief_get gives when no id or section is asked for, and the heading that
 * the section view shares. The page runs from heading, file notices and counts through capped
 * tables to one-line lists. The tables fill a shared list of shown ids as they are built, and the
 * candidates to count as read are worked out from that list, so the body has to come first. Cut
 * lists point to the section that has the rest.
 */
const EMPTY =
  "The Brief is empty. Add requirements, functions (the parts to choose), decisions and questions with brief_edit, diagrams with brief_diagram, and part candidates with brief_candidates.";

/**
 * Only a null or undefined title falls back to the project's name.
 */
export const briefHeading = (name: string, { summary, rev }: Brief): string =>
  `# Brief: ${summary.title ?? name} · rev ${rev}`;

export function outline(name: string, reading: BriefReading): BriefView {
  const { brief } = reading;
  const counts = outlineCounts(reading);
  const summary = clip(brief.summary.text, 200);
  const head = [briefHeading(name, brief), ...fileNotices(reading), counts];
  // The notices stay in front of the hint, so a missing or unreadable file is told even when there
  // is nothing else to show. No id counts as shown.
  if (!counts && !summary && brief.questions.length === 0) return { body: lines([...head, EMPTY]), shown: [] };

  // Filled further by firstRows below. The summary counts as shown only if it has text, even
  // though the page clips it to 200 characters.
  const shown = summary ? ["summary"] : [];
  /** The first items as a table, which counts them as shown. */
  const firstRows = <Item extends { id: string }>(
    title: string,
    section: string,
    items: readonly Item[],
    most: number,
    columns: string[],
    row: (item: Item) => string[],
  ) => {
    // With 13 open questions and a limit of 10, ten rows are made, ten ids are counted as shown,
    // and the line below reads "+3 more" with the section to ask for. An empty list gives no
    // heading at all.
    const first = items.slice(0, most);
    shown.push(...first.map(({ id }) => id));
    const more = items.length > most ? `+${items.length - most} more: brief_get {section: "${section}"}` : "";
    return first.length > 0 ? [`## ${title}`, table(columns, first.map(row)), more] : [];
  };
  const open = brief.questions.filter((item) => item.status === "open");
  // Only proposed requirements get rows here; the agreed ones are left to the requirements
  // section, which the last line of the page points to.
  const proposed = brief.requirements.filter((item) => item.status === "proposed");
  const body = lines([
    ...head,
    labelled("Summary: ", summary),
    ...firstRows("Open questions", "questions", open, 10, ["Id", "Question", "For"], (item) => [
      item.id,
      clip(item.text, 140),
      item.for,
    ]),
    ...firstRows(
      "Functions",
      "functions",
      brief.functions,
      25,
      ["Function", "Name", "Needs", "Chosen", "Other candidates", "State"],
      (item) => functionRow(item, reading),
    ),
    ...firstRows(
      "Proposed requirements",
      "requirements",
      proposed,
      10,
      ["Id", "Requirement", "Category", "Priority"],
      (item) => [item.id, clip(item.text, 70), item.category, item.priority],
    ),
    ...shortLists(reading),
  ]);
  // Needs `shown` as the tables left it. A candidate counts as read only if its function had a
  // row: with 30 functions and a limit of 25, the candidates of the last five do not. Rejected
  // ones are not in the rows, so they are left out too.
  const candidates = brief.candidates.filter((part) => part.status !== "rejected" && shown.includes(part.function));
  return { body, shown: [...shown, ...candidates.map(({ id }) => id)] };
}

function fileNotices({ invalid, missing, source }: BriefReading): string[] {
  // Worked out even when `invalid` is absent, and used only under the test for it below. A file in
  // a newer format gets its own words, because there is no line to mend.
  const fault =
    invalid?.error === NEWER_FORMAT
      ? "Written by a newer Vesk; read-only."
      : `brief.json can’t be read (${invalid?.error}${invalid?.line ? `, line ${invalid.line}` : ""}); changes are refused until the person fixes or restores it.`;
  return [
    invalid ? `${fault} The last valid version is shown.` : "",
    missing ? "brief.json is missing; the last recorded version is shown. The next change writes it again." : "",
    source === "legacy"
      ? "Converted from .gavrovesk/brief.md (summary and notes); the first change saves it as brief.json."
      : "",
  ];
}

const outlineCounts = ({ brief, status: { counts } }: BriefReading): string =>
  joined([countsLine(counts, choicesText(brief)), counted(counts.notes, "note")], " · ");

function functionRow({ id, name, needs }: BriefFunction, { brief, status }: BriefReading): string[] {
  // Rejected candidates appear neither as chosen nor among the others.
  const candidates = candidatesOf(brief, id).filter((part) => part.status !== "rejected");
  const chosen = candidates.find((part) => part.status === "chosen");
  // Only an explicit false counts as failing; a need whose result is anything else is not
  // reported. The result is text or a falsy value, which leaves the brackets out.
  const failing = ({ id }: { id: string }) =>
    entryOf(status.candidates, id)?.needs.some(({ ok }) => ok === false) && "fails a need";
  const others = candidates
    .filter((part) => part !== chosen)
    .map((part) => {
      // A recommended candidate that misses a need reads like "CAND-3 ABC123 (recommended, fails a
      // need)".
      const notes = joined([part.recommended && "recommended", failing(part)], ", ");
      return `${part.id} ${clip(part.mpn, 24)}${bracketed(notes)}`;
    });
  return [
    id,
    name,
    clip(needs.map(needText).join(" · "), 50) || "—",
    chosen ? `${chosen.id} ${chosen.mpn}${bracketed(failing(chosen))}` : "—",
    others.join(", ") || "—",
    entryOf(status.functions, id)?.state ?? "open",
  ];
}

function shortLists({ brief, status }: BriefReading): string[] {
  // Lists up to eight decisions of one status, with clipped titles. It is called for accepted and
  // proposed ones, which stand under separate labels so that an idea is not taken for something
  // agreed.
  const decisions = (being: string) =>
    firstFew(
      brief.decisions.filter((item) => item.status === being).map(({ id, title }) => `${id} ${clip(title, 50)}`),
      8,
      " · ",
      " · ",
    );
  const answered = brief.questions.filter((item) => item.status === "answered");
  // The trim drops the space that would be left at the end when there is no answer text.
  const answers = answered.map(({ id, text, answer }) => `${id} ${clip(text, 60)} ${clip(answer ?? "", 50)}`.trim());
  // Real ids as examples of what to ask next: the first function and the first candidate. An empty
  // list gives undefined, and its example is left out.
  const firsts = [brief.functions[0], brief.candidates[0]].map((item) => item && `{id: "${item.id}"}`);
  return [
    listed(
      "Diagrams: ",
      brief.diagrams.map(({ id }) => `${id} (${diagramSize(entryOf(status.diagrams, id)) || "does not parse"})`),
    ),
    labelled("Decisions agreed: ", decisions("accepted")),
    labelled("Ideas from chats, not agreed: ", decisions("proposed")),
    labelled("Questions answered: ", firstFew(answers, 8, " · ", " · ")),
    listed(
      "Notes: ",
      brief.notes.map(({ id, title }) => `${id} (${clip(title, 40)})`),
    ),
    labelled(
      "Warnings: ",
      firstFew(
        status.warnings.map(({ text }) => text),
        6,
        " · ",
        " · ",
      ),
    ),
    joined(['More: brief_get {section: "requirements"}', ...firsts], " · "),
  ];
}
