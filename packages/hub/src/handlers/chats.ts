// Chats and their turns, drafts, comments, and what the person looks at.

import { nextStepsMessage } from "@gavrovesk/protocol/brief";
import type { CommentAnchor, MessageContext } from "@gavrovesk/protocol/events";
import { isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { entryOf } from "@gavrovesk/protocol/state";
import type { ChatMethods } from "@gavrovesk/protocol/wire/chats";
import type { Hub } from "../hub.js";
import { asSent, type HandlersOf, PERSON, text, words } from "./params.js";

/** Where the person was when sending, as far as it is words. */
function contextOf(value: unknown): MessageContext | undefined {
  const { stage, selection } = recordOf(value);
  // The stage carries the rest: without it the selection is dropped as well. With a stage, entries
  // that aren't text are left out, so ["R1", 5] becomes ["R1"], and the message is still sent.
  return isText(stage) ? { stage, selection: listOf(selection).filter(isText) } : undefined;
}

/** What a comment is pinned to, as far as its names are words. */
function anchorOf(value: unknown): CommentAnchor {
  // The position is set aside first, because the filter on the next line keeps nothing but text.
  const { at, ...names } = recordOf(value);
  // With { ref: "R1", pin: 3, at } this gives { ref: "R1", at }: names that aren't text go without
  // an error, and at is put back unchecked.
  return asSent({ ...Object.fromEntries(Object.entries(names).filter(([, name]) => isText(name))), at });
}

/**
 * Commands that have nothing to tell answer null or an empty object, which says no more than that
 * the hub did not throw. Those whose hub call is awaited answer after it has finished, so that its
 * failure reaches the client.
 */
export function chatHandlers(hub: Hub): HandlersOf<ChatMethods> {
  return {
    "thread.create": ({ projectId, harness, title, mode, model, layout, anchor }) => ({
      threadId: hub.createThread(asSent(projectId), {
        harness: harness ? text(harness) : null,
        title: words(title ?? "", "A title"),
        mode: asSent(mode),
        model: asSent(model),
        layout: layout === true,
        anchor: asSent(anchor),
      }),
    }),
    "thread.rename": ({ threadId, title }) => {
      hub.renameThread(asSent(threadId), words(title, "A title"));
      return null;
    },
    "thread.setMode": ({ threadId, mode }) => {
      hub.setMode(asSent(threadId), asSent(mode));
      return {};
    },
    "thread.setModel": ({ threadId, model }) => {
      // A model left out and one given as null come to the same: the hub gets null, not undefined.
      hub.setThreadModel(asSent(threadId), model ?? null);
      return {};
    },
    "turn.send": ({ threadId, text: message, context, starts, mode, label }) =>
      hub.send(asSent(threadId), words(message, "A message"), contextOf(context), {
        starts: isText(starts) ? starts : undefined,
        mode: asSent(mode),
        label: isText(label) && label.trim() !== "" ? label : undefined,
      }),
    "turn.unqueue": ({ threadId, messageId }) => {
      hub.unqueue(asSent(threadId), asSent(messageId));
      return null;
    },
    "turn.sendNow": async ({ threadId, messageId }) => {
      await hub.sendNow(asSent(threadId), asSent(messageId));
      return null;
    },
    "turn.interrupt": ({ threadId }) => {
      hub.interrupt(asSent(threadId));
      return null;
    },
    "nextSteps.start": async ({ threadId, card }) => {
      // An unknown chat gives an empty list here, so it ends in the same error as an unknown card.
      const items = entryOf(hub.state.threads, asSent(threadId))?.items ?? [];
      const steps = items.find((item) => item.kind === "next-steps" && item.id === card);
      // Catches a card that wasn't found, and tells the compiler the item's kind, which the
      // combined test inside find does not.
      if (steps?.kind !== "next-steps") throw new Error("No such Next steps card.");
      // Keeps a second click from sending the same steps again. The handler does not mark the card
      // itself: it passes the card's ID along with the message, as starts.
      if (steps.started !== null) throw new Error("Those steps were started already.");
      // Comes after both refusals, so a card that can't be started leaves the chat's mode alone,
      // and before the send, so that the message finds the chat in direct mode already.
      hub.setMode(asSent(threadId), "direct");
      const message = nextStepsMessage(steps.steps, steps.assumptions, steps.summary);
      const sent = await hub.send(asSent(threadId), message, undefined, { starts: steps.id, label: "Start" });
      if ("queued" in sent) throw new Error("This chat is running.");
      return { turnId: sent.turnId };
    },
    "harness.list": async () => ({ harnesses: await hub.listHarnesses() }),

    "draft.approve": ({ threadId, force, head, known }) =>
      hub.approveDraft(asSent(threadId), {
        force: force === true,
        ...(Boolean(head) && { head: text(head) }),
        ...(typeof known === "number" && { known }),
      }),
    "draft.preview": ({ threadId }) => hub.previewDraft(asSent(threadId)),
    "draft.discard": async ({ threadId }) => ({ left: await hub.discardDraft(asSent(threadId)) }),

    "comment.add": ({ projectId, anchor, text: comment }) => ({
      commentId: hub.addComment(asSent(projectId), anchorOf(anchor), words(comment, "A comment"), PERSON),
    }),
    "comment.resolve": ({ projectId, commentId, resolved, note }) => {
      // The author is set here, so a client can't resolve a comment in another's name. Any truthy
      // value counts as resolved, and a missing one reopens the comment; a missing note becomes
      // null.
      hub.resolveComment(asSent(projectId), asSent(commentId), {
        resolved: Boolean(resolved),
        by: PERSON,
        note: asSent(note ?? null),
      });
      return {};
    },
    "comment.remove": ({ projectId, commentId }) => {
      hub.removeComment(asSent(projectId), asSent(commentId));
      return {};
    },
    "ui.view": ({ projectId, view }) => {
      hub.setView(asSent(projectId), asSent(view));
      return null;
    },
  };
}
