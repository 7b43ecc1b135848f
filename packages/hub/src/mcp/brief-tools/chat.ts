// The Brief as one chat's tools reach it.

import { type Brief, findItem } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { entryOf } from "@gavrovesk/protocol/state";
import { listed } from "@gavrovesk/protocol/text";
import { refusalToAgent } from "@gavrovesk/protocol/wire/documents";
import { authorPhrase } from "../../brief/markdown.js";
import { bullets, lines } from "../answers.js";
import { itemsNow } from "../conflicts.js";
import { byCall, projectOf, unchanged } from "../design.js";
import { TOOL_NAMES } from "../names.js";
import type { ToolContext } from "../registry.js";
import { itemView, whoFor } from "./items.js";

export const APPLIES_NOW = "Brief changes apply now; they are not part of pending changes.";

/**
 * Binds the project, the chat and the Brief service together, so that a tool can't mix up whose
 * reading or edit it is. The title lookup goes to the hub's state at each use.
 */
export async function briefOf(chat: ToolContext) {
  const { hub, threadId } = chat;
  const project = projectOf(chat);
  const { projectId } = project;
  const service = await hub.brief();
  const titleOf = (id: string) => entryOf(hub.state.threads, id)?.title;
  const who = whoFor(threadId, titleOf);
  return {
    ...project,
    who,
    read: () => service.read(projectId),
    peek: () => service.peek(projectId),

    /** Marks the items that an answer shows as read by the chat. */
    saw(brief: Brief, ids: readonly string[]): void {
      // Repeated ids count once, and ids that the Brief lacks are passed over. The revision comes
      // from the Brief handed in, which must be the one the answer shows: a newer one would mark
      // changes as read that the chat never saw.
      for (const id of new Set(ids)) {
        const found = findItem(brief, id);
        if (found) service.saw(threadId, [{ id, rev: found.item.rev }]);
      }
    },

    /** Fails with every reason when the change is refused. */
    async edit(ops: readonly BriefOp[]) {
      const outcome = await service.edit(projectId, ops, { ...byCall(chat), tools: TOOL_NAMES });
      if (outcome.ok) return outcome.changes.length > 0 ? outcome : unchanged(chat, outcome);
      const { conflicts, errors } = outcome;
      // Read again only for conflicts, as these are shown with their present content; that is why
      // the callback may take it as set.
      const now = conflicts.length > 0 ? { ...(await service.read(projectId)), who } : null;
      const { texts, shown, left } = itemsNow(conflicts, ({ id, by, rev }) => {
        const changed = `${id} was changed ${authorPhrase(by, titleOf)} (rev ${rev}), and this chat may not have read it. Now:`;
        return `${changed}\n${itemView(id, now!, [])?.body ?? "(removed)"}`;
      });
      // Only the items written out in the error count as read. Those left over stay unread, and
      // the message asks for them by id.
      service.saw(threadId, shown);
      const unread = listed(
        "First read the others that were changed, with brief_get {id}: ",
        left.map(({ id }) => id),
      );
      throw new Error(
        lines([
          "Nothing saved.",
          ...texts,
          texts.length > 0 ? "Merge that and send the operations again." : "",
          unread && `${unread}.`,
          ...bullets(errors.map(refusalToAgent)),
        ]),
      );
    },
  };
}
