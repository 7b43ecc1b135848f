// Whole sections of the Brief, as far as they fit into one answer.

import type { Requirement } from "@gavrovesk/protocol/brief/document";
import { capitalize } from "@gavrovesk/protocol/text";
import { noteAndLinks } from "../../brief/markdown.js";
import { lines } from "../answers.js";
import { table } from "../design.js";
import {
  type BriefView,
  decisionBlock,
  diagramBlock,
  functionBlock,
  idsShown,
  noteBlock,
  questionBlock,
  type Seen,
} from "./items.js";
import { briefHeading } from "./outline.js";

/**
 * Puts together whole sections from blocks, each of which pairs a piece of text with the ids it
 * shows. `section` collects a heading and the item blocks for each list asked for, and `capped`
 * cuts that sequence at a block boundary. Since ids travel with their text, items that were cut do
 * not count as read. The order of the names here is the order of the sections under "all".
 */
export const SECTIONS = ["requirements", "functions", "diagrams", "decisions", "questions", "notes"] as const;

/**
 * Each name is also a key of the Brief's lists and of BLOCKS, so a new section needs an entry in
 * both.
 */
type Section = (typeof SECTIONS)[number];

/** In characters. */
const SECTION_MAX = 12_000;
/**
 * Requirements are split into tables so that the cap can drop the later ones and keep the earlier:
 * 45 of them make tables of 20, 20 and 5.
 */
const ROWS_PER_TABLE = 20;

const IDEAS =
  "Proposed ones are ideas from chats, not agreed. Mention one if it matters; don't act on it unless the person asks.";

export function section(name: string, asked: Section | "all", seen: Seen): BriefView {
  const { brief } = seen;
  // The heading and the summary come only with "all", and only then does the summary count as
  // shown.
  const opening = asked === "all" ? [block(lines([briefHeading(name, brief), brief.summary.text]), "summary")] : [];
  const blocks = (asked === "all" ? SECTIONS : [asked]).flatMap((list) => [
    block(`# ${capitalize(list)}`),
    ...(brief[list].length === 0 ? [block(`No ${list}.`)] : BLOCKS[list](seen)),
  ]);
  return capped([...opening, ...blocks], "brief_get {id} reads one item");
}

const block = (body: string, ...shown: string[]): BriefView => ({ body, shown });

const BLOCKS: Record<Section, (seen: Seen) => BriefView[]> = {
  requirements: ({ brief: { requirements } }) =>
    Array.from({ length: Math.ceil(requirements.length / ROWS_PER_TABLE) }, (_, i) =>
      requirementsTable(requirements.slice(i * ROWS_PER_TABLE, (i + 1) * ROWS_PER_TABLE)),
    ),
  functions: (seen) =>
    seen.brief.functions.map((item) => block(functionBlock(item, seen), ...idsShown(seen.brief, item.id))),
  diagrams: (seen) => seen.brief.diagrams.map((item) => block(diagramBlock(item, seen), item.id)),
  // The caution about ideas is a block of its own, without ids, and appears only if at least one
  // decision is proposed.
  decisions: (seen) => [
    ...(seen.brief.decisions.some(({ status }) => status === "proposed") ? [block(IDEAS)] : []),
    ...seen.brief.decisions.map((item) => block(decisionBlock(item, seen, "##"), item.id)),
  ],
  questions: (seen) => seen.brief.questions.map((item) => block(questionBlock(item, seen, "##"), item.id)),
  notes: (seen) => seen.brief.notes.map((item) => block(noteBlock(item, "##"), item.id)),
};

function requirementsTable(requirements: readonly Requirement[]): BriefView {
  const rows = requirements.map((item) => [
    item.id,
    item.text,
    item.category,
    item.priority,
    item.status,
    item.verify ?? "",
    noteAndLinks(item),
  ]);
  const head = ["Id", "Requirement", "Category", "Priority", "Status", "Verify", "Note / links"];
  return block(table(head, rows), ...requirements.map(({ id }) => id));
}

/** Whole blocks only, and the first whatever its length. */
function capped(blocks: readonly BriefView[], pointer: string): BriefView {
  let size = 0;
  // Each block counts with the newline that joins it to the next, less one for the last. Blocks of
  // 7,000 and 4,999 characters come to exactly 12,000 and both fit; one more block would be cut. A
  // first block of 15,000 stays because of `i > 0`, and the cut falls before the second.
  const over = blocks.findIndex(({ body }, i) => (size += body.length + 1) - 1 > SECTION_MAX && i > 0);
  const fitting = over < 0 ? blocks : [...blocks.slice(0, over), block(`+${blocks.length - over} more: ${pointer}`)];
  return { body: fitting.map(({ body }) => body).join("\n"), shown: fitting.flatMap(({ shown }) => shown) };
}
