// The Brief as one chat's tools reach it.

import { type Brief, findItem } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { entryOf } from "@gavrovesk/protocol/state";
import { refusalToAgent } from "@gavrovesk/protocol/wire/documents";
import { conflictText } from "../../brief/markdown.js";
import { bullets, lines } from "../answers.js";
import { projectOf, unchanged } from "../design.js";
import { TOOL_NAMES } from "../names.js";
import type { ToolContext } from "../registry.js";
import { whoFor } from "./items.js";

export const APPLIES_NOW = "Brief changes apply now; they are not part of pending changes.";

export async function briefOf(chat: ToolContext) {
  const { hub, threadId } = chat;
  const project = projectOf(chat);
  const { projectId } = project;
  const service = await hub.brief();
  const titleOf = (id: string) => entryOf(hub.state.threads, id)?.title;
  return {
    ...project,
    who: whoFor(threadId, titleOf),
    read: () => service.read(projectId),
    peek: () => service.peek(projectId),

    /** Marks the items that an answer shows as read by the chat. */
    saw(brief: Brief, ids: readonly string[]): void {
      for (const id of new Set(ids)) {
        const found = findItem(brief, id);
        if (found) service.saw(threadId, [{ id, rev: found.item.rev }]);
      }
    },

    /** Fails with every reason when the change is refused. */
    async edit(ops: readonly BriefOp[]) {
      const by = { kind: "agent", threadId } as const;
      const outcome = await service.edit(projectId, ops, {
        by,
        threadId,
        turnId: hub.liveTurn(threadId),
        tools: TOOL_NAMES,
      });
      if (outcome.ok) return outcome.changes.length > 0 ? outcome : unchanged(chat, outcome);
      const { conflicts, errors } = outcome;
      throw new Error(
        lines([
          conflicts.length > 0 ? conflictText(conflicts, titleOf) : "Nothing saved.",
          ...bullets(errors.map(refusalToAgent)),
        ]),
      );
    },
  };
}
