// Chats and their turns, drafts, comments, and what the person looks at.

import { nextStepsMessage } from "@gavrovesk/protocol/brief";
import type { MessageContext } from "@gavrovesk/protocol/events";
import { isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { entryOf } from "@gavrovesk/protocol/state";
import type { ChatMethods } from "@gavrovesk/protocol/wire/chats";
import type { Hub } from "../hub.js";
import { asSent, type HandlersOf, PERSON, text, words } from "./params.js";

/** Where the person was when sending, as far as it is words. */
function contextOf(value: unknown): MessageContext | undefined {
  const { stage, selection } = recordOf(value);
  return isText(stage) ? { stage, selection: listOf(selection).filter(isText) } : undefined;
}

export function chatHandlers(hub: Hub): HandlersOf<ChatMethods> {
  return {
    "thread.create": ({ projectId, harness, title, mode, model, anchor }) => ({
      threadId: hub.createThread(
        text(projectId),
        asSent(harness),
        asSent(title),
        asSent(mode),
        asSent(model),
        asSent(anchor),
      ),
    }),
    "thread.rename": ({ threadId, title }) => {
      hub.renameThread(text(threadId), words(title, "A title"));
      return null;
    },
    "thread.setMode": ({ threadId, mode }) => {
      hub.setMode(text(threadId), asSent(mode));
      return {};
    },
    "thread.setModel": ({ threadId, model }) => {
      hub.setThreadModel(text(threadId), model ?? null);
      return {};
    },
    "turn.send": ({ threadId, text: message, context, starts, mode, label }) =>
      hub.send(text(threadId), words(message, "A message"), contextOf(context), {
        starts: isText(starts) ? starts : undefined,
        mode: asSent(mode),
        label: isText(label) && label.trim() !== "" ? label : undefined,
      }),
    "turn.unqueue": ({ threadId, messageId }) => {
      hub.unqueue(text(threadId), text(messageId));
      return null;
    },
    "turn.sendNow": async ({ threadId, messageId }) => {
      await hub.sendNow(text(threadId), text(messageId));
      return null;
    },
    "turn.interrupt": ({ threadId }) => {
      hub.interrupt(text(threadId));
      return null;
    },
    "nextSteps.start": async ({ threadId, card }) => {
      const items = entryOf(hub.state.threads, text(threadId))?.items ?? [];
      const steps = items.find((item) => item.kind === "next-steps" && item.id === card);
      if (steps?.kind !== "next-steps") throw new Error("No such Next steps card.");
      if (steps.started !== null) throw new Error("Those steps were started already.");
      hub.setMode(text(threadId), "direct");
      const message = nextStepsMessage(steps.steps, steps.assumptions, steps.summary);
      const sent = await hub.send(text(threadId), message, undefined, { starts: steps.id, label: "Start" });
      if ("queued" in sent) throw new Error("This chat is running.");
      return { turnId: sent.turnId };
    },
    "harness.list": async () => ({ harnesses: await hub.listHarnesses() }),

    "draft.approve": ({ threadId, force, head }) =>
      hub.approveDraft(text(threadId), { force: force === true, ...(Boolean(head) && { head: text(head) }) }),
    "draft.discard": async ({ threadId }) => {
      await hub.discardDraft(text(threadId));
      return {};
    },

    "comment.add": ({ projectId, anchor, text: comment }) => ({
      commentId: hub.addComment(text(projectId), asSent(anchor), words(comment, "A comment"), PERSON),
    }),
    "comment.resolve": ({ projectId, commentId, resolved, note }) => {
      hub.resolveComment(text(projectId), text(commentId), Boolean(resolved), PERSON, asSent(note ?? null));
      return {};
    },
    "comment.remove": ({ projectId, commentId }) => {
      hub.removeComment(text(projectId), text(commentId));
      return {};
    },
    "ui.view": ({ projectId, view }) => {
      hub.setView(text(projectId), asSent(view));
      return null;
    },
  };
}
