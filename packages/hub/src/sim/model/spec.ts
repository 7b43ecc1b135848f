// What the document store needs to know of the simulation setups.

import { kindOf, type Setup, type SetupKind, type SimDocument } from "@gavrovesk/protocol/sim/document";
import { entryOf } from "@gavrovesk/protocol/state";
import type { DocumentSpec } from "../../docstore.js";
import { simChain } from "../../history.js";
import { diffSim, emptySim, parseSim, sameContent, serializeSim, setupsOf, sortSim } from "./file.js";
import { renderSim } from "./markdown.js";

/**
 * Ties the simulation setups' JSON file and its Markdown rendering to the generic document store.
 * SIM_SPEC passes on the file functions, finds and replaces single setups within a parsed
 * document, and words the events for a change, an unreadable file or edited Markdown. Lookup and
 * replacement both reach a setup through the list of its kind.
 */
export const SIM_JSON = ".gavrovesk/sim.json";
export const SIM_MD = ".gavrovesk/sim.md";
const LIMIT = 1_048_576;

export const SIM_SPEC: DocumentSpec<SimDocument, Setup> = {
  name: "sim",
  label: "sim.json",
  json: SIM_JSON,
  md: SIM_MD,
  limit: LIMIT,
  chain: simChain,
  empty: emptySim,
  parse: parseSim,
  serialize: serializeSim,
  render: renderSim,
  sort: sortSim,
  diff: diffSim,
  // The id alone tells the kind, so just that kind's list is searched. Null covers both an id
  // without a kind and one that no setup has.
  find(doc, id) {
    const kind = kindOf(id);
    const item = kind && setupsOf(doc, kind).find((setup) => setup.id === id);
    return kind && item ? { kind, item } : null;
  },
  same: (_kind, a, b) => sameContent(a, b),
  // Edits doc in place, so it depends on setupsOf returning the document's own array. Removing the
  // old entry first makes a put replace instead of duplicate; without an item it is a deletion.
  put(doc, kind, id, item) {
    const items = setupsOf(doc, kind as SetupKind);
    const at = items.findIndex((setup) => setup.id === id);
    if (at >= 0) items.splice(at, 1);
    if (item) items.push(item);
    sortSim(doc);
  },
  unreadableText: ({ error, line }) =>
    `sim.json can’t be read (${error}${line === null ? "" : `, line ${line}`}). Fix it or restore it before the setups can change.`,
  record: (state, projectId) => entryOf(state.projects, projectId)?.sim,
  turn: (state, threadId, turnId) => entryOf(entryOf(state.threads, threadId)?.simTurns, turnId),
  noTurn: "This turn did not change the simulation setups.",
  changed: (revision) => ({ type: "SimChanged", ...revision }),
  unreadable: (projectId, invalid) => ({ type: "SimUnreadable", projectId, ...invalid }),
  mdEdited: (projectId, commit) => ({ type: "SimMarkdownEdited", projectId, commit }),
};
