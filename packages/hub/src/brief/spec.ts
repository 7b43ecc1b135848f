// What the document store needs to know of the Brief.

import { briefUnreadableText, countsOf } from "@gavrovesk/protocol/brief";
import { type Brief, type BriefItem, findItem, itemsOf, LIMITS } from "@gavrovesk/protocol/brief/document";
import { entryOf } from "@gavrovesk/protocol/state";
import type { DocumentSpec } from "../docstore.js";
import { briefChain } from "../history.js";
import { isExport, legacyBrief } from "./legacy.js";
import { renderBrief } from "./markdown.js";
import {
  BRIEF_JSON,
  BRIEF_MD,
  diffBriefs,
  emptyBrief,
  markOutside,
  parseBrief,
  put,
  sameContent,
  serializeBrief,
  sortNumbered,
} from "./model.js";

/**
 * Adapts the Brief to what the document store asks of a document kind, mostly by handing over
 * functions of the model, history and Markdown modules. The members written out here reshape:
 * parsing puts the brief under `doc`, and the lookups go through entries of the hub's state. The
 * rest build the events for a change, an unreadable file and an edited Markdown file.
 */
export const BRIEF_SPEC: DocumentSpec<Brief, BriefItem> = {
  name: "brief",
  label: "brief.json",
  json: BRIEF_JSON,
  md: BRIEF_MD,
  limit: LIMITS.fileBytes,
  chain: briefChain,
  empty: emptyBrief,
  parse(text) {
    const read = parseBrief(text);
    return read.ok ? { ok: true, doc: read.brief } : read;
  },
  serialize: serializeBrief,
  render: renderBrief,
  sort: sortNumbered,
  diff: diffBriefs,
  // Gives diffBriefs the ids of all items in `to` as its third argument; a single resulting change
  // is enough for true.
  reordered: (from, to) => diffBriefs(from, to, new Set(itemsOf(to).map(({ id }) => id))).length > 0,
  find: findItem,
  same: sameContent,
  put,
  markOutside,
  unreadableText: briefUnreadableText,
  record: (state, projectId) => entryOf(state.projects, projectId)?.brief,
  turn: (state, threadId, turnId) => entryOf(entryOf(state.threads, threadId)?.briefTurns, turnId),
  noTurn: "This turn did not change the Brief.",
  // The counts cover the whole Brief after the change, while the questions are only those this
  // revision touched. If it touches Q1 (open, for the person) and Q2 (closed), only Q1 is listed.
  changed(revision, brief) {
    const touched = new Set(revision.changes.map(({ id }) => id));
    const asked = brief.questions.filter(
      (item) => touched.has(item.id) && item.status === "open" && item.for === "person",
    );
    return { type: "BriefChanged", ...revision, counts: countsOf(brief), personQuestions: asked.map(({ id }) => id) };
  },
  unreadable: (projectId, invalid) => ({ type: "BriefUnreadable", projectId, ...invalid }),
  mdEdited: (projectId, commit) => ({ type: "BriefMarkdownEdited", projectId, commit }),
  legacy: { isExport, convert: legacyBrief },
};
