// Chats and their turns, drafts, comments, and what the person looks at.

import { nextStepsMessage } from "@gavrovesk/protocol/brief";
import type { MessageContext } from "@gavrovesk/protocol/events";
import { isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { entryOf } from "@gavrovesk/protocol/state";
import type { Hub } from "../hub.js";
import { type Params, PERSON, words } from "./params.js";

/** Where the person was when sending, as far as it is words. */
function contextOf(value: unknown): MessageContext | undefined {
  const { stage, selection } = recordOf(value);
  return isText(stage) ? { stage, selection: listOf(selection).filter(isText) } : undefined;
}

export function chatHandlers(hub: Hub) {
  return {
    "thread.create": ({ projectId, harness, title, mode, model, anchor }: Params) => ({
      threadId: hub.createThread(projectId, harness, title, mode, model, anchor),
    }),
    "thread.rename": ({ threadId, title }: Params) => {
      hub.renameThread(threadId, words(title, "A title"));
      return null;
    },
    "thread.setMode": ({ threadId, mode }: Params) => {
      hub.setMode(threadId, mode);
      return {};
    },
    "thread.setModel": ({ threadId, model }: Params) => {
      hub.setThreadModel(threadId, model ?? null);
      return {};
    },
    "turn.send": ({ threadId, text, context, starts, mode, label }: Params) =>
      hub.send(threadId, words(text, "A message"), contextOf(context), {
        starts: isText(starts) ? starts : undefined,
        mode,
        label: isText(label) && label.trim() !== "" ? label : undefined,
      }),
    "turn.unqueue": ({ threadId, messageId }: Params) => {
      hub.unqueue(threadId, messageId);
      return null;
    },
    "turn.sendNow": async ({ threadId, messageId }: Params) => {
      await hub.sendNow(threadId, messageId);
      return null;
    },
    "turn.interrupt": ({ threadId }: Params) => {
      hub.interrupt(threadId);
      return null;
    },
    "nextSteps.start": async ({ threadId, card }: Params) => {
      const items = entryOf(hub.state.threads, threadId)?.items ?? [];
      const steps = items.find((item) => item.kind === "next-steps" && item.id === card);
      if (steps?.kind !== "next-steps") throw new Error("No such Next steps card.");
      if (steps.started !== null) throw new Error("Those steps were started already.");
      hub.setMode(threadId, "direct");
      const message = nextStepsMessage(steps.steps, steps.assumptions, steps.summary);
      const sent = await hub.send(threadId, message, undefined, { starts: steps.id, label: "Start" });
      if ("queued" in sent) throw new Error("This chat is running.");
      return { turnId: sent.turnId };
    },
    "harness.list": async () => ({ harnesses: await hub.listHarnesses() }),

    "draft.approve": ({ threadId, force, head }: Params) =>
      hub.approveDraft(threadId, { force: force === true, ...(head && { head }) }),
    "draft.discard": async ({ threadId }: Params) => {
      await hub.discardDraft(threadId);
      return {};
    },

    "comment.add": ({ projectId, anchor, text }: Params) => ({
      commentId: hub.addComment(projectId, anchor, text, PERSON),
    }),
    "comment.resolve": ({ projectId, commentId, resolved, note }: Params) => {
      hub.resolveComment(projectId, commentId, Boolean(resolved), PERSON, note ?? null);
      return {};
    },
    "comment.remove": ({ projectId, commentId }: Params) => {
      hub.removeComment(projectId, commentId);
      return {};
    },
    "ui.view": ({ projectId, view }: Params) => {
      hub.setView(projectId, view);
      return null;
    },
  };
}
