// One item of the Brief as an agent reads it. Every view says which items it shows: those count as read by the chat.

import {
  type Brief,
  type BriefDecision,
  type BriefDiagram,
  type BriefEntry,
  type BriefFunction,
  type BriefNote,
  type BriefQuestion,
  candidatesOf,
  findItem,
  type Requirement,
} from "@gavrovesk/protocol/brief/document";
import type { BriefStatus, DiagramCheck } from "@gavrovesk/protocol/brief/status";
import type { Author } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import { bracketed, joined, labelled, listed, plural } from "@gavrovesk/protocol/text";
import type { PlacedPart } from "../../brief/checks/mpn.js";
import { diagramFault } from "../../brief/diagram.js";
import {
  authorPhrase,
  decisionBody,
  fenced,
  functionBody,
  functionTitle,
  questionBody,
  type TitleOf,
} from "../../brief/markdown.js";
import { lines } from "../answers.js";
import { candidateView } from "./candidate.js";
import { candidateNotes, candidateTable } from "./table.js";

/**
 * Turns single Brief items into Markdown for brief_get, and lends the same blocks to the views of
 * whole sections. itemView finds the entry, itemText picks the renderer by kind, and idsShown
 * gives the ids to count as read. The renderers draw on one Seen: the Brief for a function's
 * candidates, the status for states and parse results, and `who` to word an author from the asking
 * chat's side. Some take a heading mark from the caller, so that an item stands under "#" alone
 * and "##" inside a section.
 */
export interface BriefView {
  body: string;
  /** Ids; one may stand twice. */
  shown: string[];
}

/** An author as a sentence ends: "by the person", "in this chat". */
export type Who = (by: Author | null) => string;

/**
 * Binds the chat and the title lookup once, and gives a function to call for each author. No
 * author gives an empty string. An agent counts as "in this chat" only if its thread is the same;
 * the person and agents of other chats are worded by authorPhrase.
 */
export const whoFor =
  (threadId: string, titleOf: TitleOf): Who =>
  (by) => {
    if (!by) return "";
    return by.kind === "agent" && by.threadId === threadId ? "in this chat" : authorPhrase(by, titleOf);
  };

/** Whether others have changed since what only the person decides. */
const isChangedSince = ({ status, by }: { status: string; by: Author }): boolean =>
  ["accepted", "agreed", "dropped"].includes(status) && by.kind !== "person";

/** A Brief as one chat sees it. */
export interface Seen {
  brief: Brief;
  /**
   * States and check results, looked up by item id. An item may have no entry, so readers need a
   * fallback, as functionBlock has with "open".
   */
  status: BriefStatus;
  who: Who;
}

/** Null when no item has the id. */
export function itemView(id: string, seen: Seen, parts: readonly PlacedPart[]): BriefView | null {
  const entry = findItem(seen.brief, id);
  return entry && { body: itemText(entry, seen, parts), shown: idsShown(seen.brief, id) };
}

/** A function is shown with its candidates. */
export const idsShown = (brief: Brief, id: string): string[] => [id, ...candidatesOf(brief, id).map((part) => part.id)];

function itemText({ kind, item }: BriefEntry, seen: Seen, parts: readonly PlacedPart[]): string {
  // Each case narrows `item` to the type that belongs to `kind`. There is no default, so under
  // strict null checks a kind added to BriefEntry fails to compile until it has a case here.
  switch (kind) {
    case "summary":
      return `# Summary${labelled(": ", item.title)}\n${item.text || "(empty)"}`;
    case "requirement":
      return requirementBlock(item, seen);
    case "function":
      return functionBlock(item, seen);
    case "candidate":
      return candidateView(item, seen, parts);
    case "diagram":
      return diagramBlock(item, seen);
    case "decision":
      return decisionBlock(item, seen, "#");
    case "question":
      return questionBlock(item, seen, "#");
    case "note":
      return noteBlock(item, "#");
  }
}

function requirementBlock(item: Requirement, { who }: Seen): string {
  const { id, category, priority, status, by, text, verify, note, links } = item;
  // An agreed requirement last written by this chat's agent reads "last changed in this chat",
  // which warns that its words may differ from what the person agreed to. A proposed one written
  // by the person reads just "by the person".
  const author = `${isChangedSince(item) ? "last changed " : ""}${who(by)}`;
  return lines([
    `# ${id} · ${category} · ${priority} · ${status} (${author})`,
    text,
    labelled("Verify: ", verify),
    labelled("Note: ", note),
    listed("Links: ", links),
  ]);
}

export function functionBlock(item: BriefFunction, { brief, status }: Seen): string {
  // A function without a status entry reads as open, with no detail in brackets.
  const { state = "open", detail } = entryOf(status.functions, item.id) ?? {};
  // Rejected candidates are still in this list, unlike in the outline, which filters them out.
  const candidates = candidatesOf(brief, item.id);
  return lines([
    `## ${functionTitle(item)} · ${state}${bracketed(detail)}`,
    ...functionBody(item),
    candidates.length > 0
      ? candidateTable(candidates, status)
      : `No candidates. Record them with brief_candidates {function: "${item.id}"}.`,
    ...candidateNotes(candidates, status),
  ]);
}

/** "flowchart-v2, 4 nodes"; empty for a diagram that does not parse. */
export const diagramSize = (check: DiagramCheck | undefined): string =>
  check?.ok ? `${check.type}, ${plural(check.nodes.length, "node")}` : "";

export function diagramBlock({ id, title, kind, caption, mermaid }: BriefDiagram, { status }: Seen): string {
  // Three cases: no check gives no line about parsing, a good one lists the linked functions, and
  // a failed one tells the fault. The source is given in each case, so a diagram that does not
  // parse can still be read and mended.
  const check = entryOf(status.diagrams, id);
  return joined(
    [
      `## ${id} · ${title} (${kind}${labelled("; ", diagramSize(check))})`,
      check && (check.ok ? listed("Functions: ", check.functions) : `Does not parse: ${diagramFault(check)}`),
      caption,
      fenced(mermaid),
    ],
    "\n",
  );
}

export function decisionBlock(item: BriefDecision, { who }: Seen, mark: string): string {
  // A proposed decision names no author. An accepted one reads "accepted by the person", or
  // "accepted, last changed in this chat" if this chat's agent wrote to it afterwards.
  const author = labelled(isChangedSince(item) ? ", last changed " : " ", item.status !== "proposed" && who(item.by));
  return lines([
    `${mark} ${item.id} · ${item.title} · ${item.status}${author}`,
    ...decisionBody(item),
    listed("Links: ", item.links),
  ]);
}

/**
 * The heading tells whom the question is for, not who asked it. The only author named is the one
 * who answered, in brackets before the answer.
 */
export const questionBlock = (item: BriefQuestion, { who }: Seen, mark: string): string =>
  lines([
    `${mark} ${item.id} · for the ${item.for} · ${item.status}`,
    ...questionBody(item),
    labelled(`Answer${bracketed(who(item.answeredBy))}: `, item.answer),
    listed("Links: ", item.links),
  ]);

export const noteBlock = ({ id, title, text }: BriefNote, mark: string): string =>
  lines([`${mark} ${title} (${id})`, text]);
