// The project's own documents: the Brief and the layout plan.

import { isText } from "@gavrovesk/protocol/json";
import { isPhaseId, type PhaseId } from "@gavrovesk/protocol/layout";
import { notBuilt } from "../hub/core.js";
import type { Hub } from "../hub.js";
import { type Params, text } from "./params.js";

/** The commit of a document's revision. */
function revision(commit: unknown): string {
  // The id has to be whole: 40 or 64 lowercase hex digits, the full lengths of git's SHA-1 and
  // SHA-256 ids. A shortened id, capitals, a branch name or `HEAD~1` all throw, so no other way of
  // naming a commit gets past this point.
  if (!isText(commit) || !/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/.test(commit)) throw new Error("Not a Brief revision.");
  return commit;
}

/**
 * Narrows the client's value to a `PhaseId`, so that `layout.check` never hands the hub a group
 * the protocol doesn't know. A missing group throws as well; there is no default.
 */
function groupOf(group: unknown): PhaseId {
  if (!isPhaseId(group)) throw new Error("Unknown group of checks.");
  return group;
}

/**
 * The hub is asked for its Brief or layout plan inside each handler, so building this table
 * touches neither of them.
 */
export function documentHandlers(hub: Hub) {
  return {
    "brief.read": ({ projectId }: Params) => hub.brief().read(projectId),
    "brief.edit": () => {
      // The handler isn't async, so this leaves the call itself as an exception and not as a
      // rejected promise. A caller has to be ready for both.
      throw notBuilt("The Brief");
    },
    "brief.undoTurn": ({ threadId, turnId, redo }: Params) => hub.brief().undoTurn(threadId, turnId, redo === true),
    "brief.accept": ({ threadId, turnId }: Params) => hub.brief().accept(threadId, turnId),
    "brief.markdown": async ({ projectId }: Params) => ({ text: await hub.brief().markdown(projectId) }),
    "brief.index": async ({ projectId }: Params) => ({ items: await hub.brief().index(projectId) }),
    "brief.at": ({ projectId, commit }: Params) => {
      const at = revision(commit);
      return hub.brief().at(projectId, at);
    },
    "brief.restore": ({ projectId, commit }: Params) => {
      // Null is a target of its own and goes on as null. A `commit` that was left out is
      // undefined, not null, so it goes to `revision` and is refused: forgetting the field can't
      // pass for asking for null.
      const to = commit === null ? null : revision(commit);
      return hub.brief().restore(projectId, to);
    },
    "brief.importEdited": ({ projectId }: Params) => hub.brief().importEdited(projectId),

    "layout.read": ({ projectId }: Params) => hub.layout().read(projectId),
    "layout.edit": () => {
      throw notBuilt("The layout plan");
    },
    "layout.check": ({ projectId, group }: Params) => {
      // Checked before the hub is asked for the layout plan, so an unknown group starts no check.
      const phase = groupOf(group);
      return hub.layout().check(projectId, phase);
    },
    "layout.waive": ({ projectId, rule, target, reason }: Params) =>
      hub.layout().waive(projectId, text(rule), text(target), text(reason ?? "")),
    "layout.undoTurn": ({ threadId, turnId, redo }: Params) => hub.layout().undoTurn(threadId, turnId, redo === true),
    "layout.at": ({ projectId, commit }: Params) => {
      const at = revision(commit);
      return hub.layout().at(projectId, at);
    },
    "layout.restore": ({ projectId, commit }: Params) => {
      const to = commit === null ? null : revision(commit);
      return hub.layout().restore(projectId, to);
    },
  };
}
