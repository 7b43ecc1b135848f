// Reads a brief.md that was written by hand and has no brief.json beside it: its opening and its purpose become the
// summary, every other section a note.

import { type Brief, LIMITS } from "@gavrovesk/protocol/brief/document";
import type { Author } from "@gavrovesk/protocol/events";
import { joined } from "@gavrovesk/protocol/text";
import { OUTSIDE } from "../docstore/format.js";
import { EXPORT_MARKER } from "./markdown.js";
import { emptyBrief } from "./model.js";

/** Lines that only prompt for what to write there. */
const HINTS = new Set(
  [
    "Function, intended users and application.",
    "What the board does, for whom, and where it lives.",
    "Inputs (voltage, current, connectors), rails needed, battery or backup.",
    "Connectors, signals, protocols, user controls and indicators.",
    "Temperature, enclosure, ESD and surge exposure, certifications.",
    "Board outline and size, mounting holes, height limits, connector positions.",
    "Fab and assembly house, layer count, quantity, target cost.",
  ].map((hint) => hint.toLowerCase()),
);

/**
 * A byte order mark would stand before the first character, so the export marker would not be
 * found at the start and an opening "# " line would not count as a heading.
 */
const withoutMark = (text: string) => text.replace(/^\uFEFF/, "");

/** Whether a brief.md is one that was generated. */
export const isExport = (markdown: string): boolean => withoutMark(markdown).startsWith(EXPORT_MARKER);

export function legacyBrief(
  markdown: string,
  { rev, at, by = OUTSIDE }: { rev: number; at: number; by?: Author },
): Brief {
  const brief = { ...emptyBrief(), rev };
  const lines = withoutMark(markdown).split(/\r\n?|\n/);
  // Drops the blank lines at the top, so that the title is looked for in the first written line.
  // When all lines are blank, findIndex gives -1, splice removes nothing, and the lines come to an
  // empty summary text.
  lines.splice(
    0,
    lines.findIndex((line) => line.trim() !== ""),
  );
  const heading = headingOf(lines[0] ?? "", "#");
  if (heading !== null) lines.shift();
  // A plain "# Brief" names the document and not the board, so it gives no title, yet its line is
  // gone from the text all the same.
  const title = heading === null || heading.toLowerCase() === "brief" ? null : heading.slice(0, LIMITS.title);

  const prose: string[] = [];
  // "summary" is the summary's id: no lookup would find a note of that name.
  const taken = new Set(["summary"]);
  for (const { heading, body } of sectionsOf(lines)) {
    // A section with a heading but no body is dropped, and so are sections past the limit of
    // notes.
    if (heading === null || heading.toLowerCase() === "purpose") prose.push(body);
    else if (body !== "" && brief.notes.length < LIMITS.items.notes) {
      const slug = slugOf(heading);
      let id = slug;
      // Two sections named "Power" get the ids "power" and "power_2". Cutting the slug to 37
      // characters leaves room for a suffix of up to "_99" within 40.
      for (let n = 2; taken.has(id); n++) id = `${slug.slice(0, 37)}_${n}`;
      taken.add(id);
      brief.notes.push({ id, title: heading.slice(0, LIMITS.title), text: body.slice(0, LIMITS.prose), rev, at, by });
    }
  }
  const text = joined(prose, "\n\n").slice(0, LIMITS.prose);
  if (title !== null || text !== "") brief.summary = { title, text, rev, at, by };
  return brief;
}

/**
 * The marks must be followed by white space, so "### Rails" is no heading for "##" and stays in
 * its section's body. Closing marks go, as in "## Power ##", but the sign in "C#" stays, having no
 * space before it. A heading without text gives null.
 */
function headingOf(line: string, marks: string): string | null {
  if (!line.startsWith(marks) || !/\s/.test(line.charAt(marks.length))) return null;
  return line.slice(marks.length).trim().replace(/\s#+$/, "").trim() || null;
}

/** The first has no heading. */
function sectionsOf(lines: readonly string[]): { heading: string | null; body: string }[] {
  const sections = [{ heading: null as string | null, lines: [] as string[] }];
  for (const line of lines) {
    const heading = headingOf(line, "##");
    if (heading !== null) sections.push({ heading, lines: [] });
    else if (!HINTS.has(line.trim().toLowerCase())) sections.at(-1)!.lines.push(line);
  }
  return sections.map(({ heading, lines }) => ({ heading, body: lines.join("\n").trim() }));
}

function slugOf(heading: string): string {
  const plain = heading
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase();
  // NFKD has split "é" into "e" and a mark that was then removed, so accented letters survive here
  // as plain ones. A heading with no Latin letter or digit left becomes "note".
  const slug = plain.replace(/[^a-z0-9]+/g, "_").replace(/^_|_$/g, "") || "note";
  // An id has to begin with a letter: "3V3 rail" gives "n_3v3_rail". The cut at 40 can end on an
  // underscore, which is taken off last.
  return (/^[a-z]/.test(slug) ? slug : `n_${slug}`).slice(0, 40).replace(/_$/, "");
}
