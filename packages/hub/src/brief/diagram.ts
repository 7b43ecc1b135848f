// Checks the Mermaid sources of diagrams; the UI draws them. Mermaid takes most of a second to load, so it lives in a
// thread of its own, which starts with the first diagram.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { DiagramCheck } from "@gavrovesk/protocol/brief/status";
import { messageOf } from "@gavrovesk/protocol/text";
import { sha256 } from "../files.js";
import { KeptThread, named } from "../threads.js";
import type { parseDiagram } from "./diagram/parse.js";

const PARSER = new URL("./diagram/parse.js", import.meta.url).href;
const LIMIT = { ms: 30_000, late: "Parsing the diagram took too long." };
const MOST_KEPT = 500;

const thread = new KeptThread();
/** By the hash of the source. */
const checks = new Map<string, Promise<DiagramCheck>>();

/** Never fails. Its `functions` are left empty. */
export function checkMermaid(source: string): Promise<DiagramCheck> {
  const key = sha256(source);
  const known = checks.get(key);
  if (known) return known;
  const check = thread
    .call(PARSER, named<typeof parseDiagram>("parseDiagram"), [source], { limit: LIMIT })
    .catch((error): DiagramCheck => {
      // The thread failed, which says nothing of the source.
      checks.delete(key);
      return { ok: false, error: messageOf(error), line: null, column: null };
    });
  if (checks.size > MOST_KEPT) checks.clear();
  checks.set(key, check);
  return check;
}

type Failed = Extract<DiagramCheck, { ok: false }>;

/** The error with its place: "line 2, column 5: …". */
export const diagramFault = ({ error, line, column }: Failed): string =>
  line === null ? error : `line ${line}${column === null ? "" : `, column ${column}`}: ${error}`;

/** The same, with the source's line and a caret under the column. */
export function diagramErrorText(source: string, check: Failed): string {
  const written = check.line === null ? undefined : source.split("\n")[check.line - 1];
  if (!written?.trim()) return diagramFault(check);
  const caret = check.column === null ? "" : `\n${"-".repeat(check.column + 1)}^`;
  return `${diagramFault(check)}\n  ${written}${caret}`;
}

/** The ids of the functions that none of these diagrams draws. */
export function undrawn(brief: Brief, diagrams: Iterable<DiagramCheck>): string[] {
  const drawn = new Set([...diagrams].flatMap((check) => (check.ok ? check.functions : [])));
  return brief.functions.map(({ id }) => id).filter((id) => !drawn.has(id));
}
