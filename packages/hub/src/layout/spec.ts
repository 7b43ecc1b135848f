// What the document store needs to know of the layout plan.

import { layoutSummary, layoutUnreadableText } from "@gavrovesk/protocol/layout";
import { entryOf } from "@gavrovesk/protocol/state";
import type { DocumentSpec } from "../docstore.js";
import { layoutChain } from "../history.js";
import { renderLayout } from "./markdown.js";
import { parseLayout, serializeLayout } from "./model/file.js";
import {
  diffLayouts,
  markLayoutOutside,
  outsideIds,
  putItem,
  sameContent,
  sortNumbered,
  withStateOf,
} from "./model/items.js";
import { emptyLayout, findItem, LAYOUT_JSON, LAYOUT_MD, type LayoutItem, type LayoutRecord, LIMITS } from "./model.js";

/**
 * Mostly hands over the model's own functions as they are. Those written out here translate
 * between the store's general shape and the layout's names, in state and in events.
 */
export const LAYOUT_SPEC: DocumentSpec<LayoutRecord, LayoutItem> = {
  name: "layout",
  label: "layout.json",
  json: LAYOUT_JSON,
  md: LAYOUT_MD,
  limit: LIMITS.fileBytes,
  chain: layoutChain,
  empty: emptyLayout,
  parse(text) {
    // A good read has its `layout` renamed to `doc`; a failed one goes back unchanged, with
    // whatever parseLayout said of the failure.
    const read = parseLayout(text);
    return read.ok ? { ok: true, doc: read.layout } : read;
  },
  serialize: serializeLayout,
  render: renderLayout,
  sort: sortNumbered,
  diff: diffLayouts,
  find: findItem,
  same: sameContent,
  withOwn: withStateOf,
  put: putItem,
  markOutside: markLayoutOutside,
  outsideIds,
  unreadableText: layoutUnreadableText,
  record: (state, projectId) => entryOf(state.projects, projectId)?.layout,
  // Looks up twice, the thread and then the turn in it. For a thread without layoutTurns the outer
  // entryOf is given undefined, and has to bear that.
  turn: (state, threadId, turnId) => entryOf(entryOf(state.threads, threadId)?.layoutTurns, turnId),
  noTurn: "This turn did not change the layout.",
  // The event has the revision's fields and a summary in place of the layout itself.
  changed: (revision, layout) => ({ type: "LayoutChanged", ...revision, summary: layoutSummary(layout) }),
  unreadable: (projectId, invalid) => ({ type: "LayoutUnreadable", projectId, ...invalid }),
  mdEdited: (projectId, commit) => ({ type: "LayoutMarkdownEdited", projectId, commit }),
};
