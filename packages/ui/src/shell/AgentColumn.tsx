// The agent pane with its inputs.

import { failureCode } from "@gavrovesk/protocol/failure";
import type { ProjectState, ThreadMode } from "@gavrovesk/protocol/state";
import { messageOf } from "@gavrovesk/protocol/text";
import { AgentPane } from "../chat/AgentPane.js";
import type { NewChat } from "../chat/inputs.js";
import { useCan, useClient } from "../client.js";
import { useActions } from "../kit.js";
import { useChatActions, useGetAgent, useSend } from "./actions.js";
import { QUICK_PROMPTS } from "./prompts.js";
import type { Shell } from "./state.js";

/**
 * Feeds the agent pane from the shell's state and turns what happens in the pane into requests to
 * the hub, navigation or toasts. Changes to an existing chat mostly go through `send`. Starting a
 * chat and changing its mode call the client directly, because they need the answer or the
 * failure's code. Messages carry the selection's `context`, both in an open chat and as the first
 * turn of a new one.
 */
export function AgentColumn({ shell, project }: { shell: Shell; project: ProjectState }) {
  const { place, pane, selection, toasts } = shell;
  const { thread, navigate } = place;
  const { context } = selection;
  const client = useClient();
  const can = useCan();
  const send = useSend(shell);
  const actions = useChatActions(shell, thread?.id ?? null);

  const callbacks = useActions({
    onSelectThread: (thread: string | null) => navigate({ thread }),
    onRename: (threadId: string, title: string) => send("thread.rename", { threadId, title }),
    // Does nothing without an open chat: there the model belongs to the NewChat that onStart gets.
    onModel: (model: string | null) => thread && send("thread.setModel", { threadId: thread.id, model }),
    // Answers false without an open chat, and otherwise whatever `send` answers.
    onSend: async (text: string, mode?: ThreadMode, label?: string) =>
      thread !== null && send("turn.send", { threadId: thread.id, text, context, mode, label }),
    // Two requests that must run in this order, as the turn needs the id that the first one
    // returns. A failure of either rejects inside runToasted.
    onStart: ({ text, label, mode, title, harness, providerModel }: NewChat, made: (threadId: string) => void) =>
      toasts.runToasted(async () => {
        const layout = place.stage === "layout";
        const fresh = { projectId: project.id, mode, harness, model: providerModel, layout, title };
        const { threadId } = await client.request("thread.create", fresh);
        // Told as soon as the chat exists and before its first turn is sent. If that turn then
        // fails, the chat is already made and opened.
        made(threadId);
        place.openMade({ projectId: project.id, threadId });
        await client.request("turn.send", { threadId, text, context, label });
      }),
    async onMode(threadId: string, mode: ThreadMode) {
      try {
        await client.request("thread.setMode", { threadId, mode });
      } catch (error) {
        // The one failure that is answered with false and no toast, so the pane can treat a
        // running chat in its own way. Other failures are shown here and still answer true.
        if (failureCode(error) === "chat-running") return false;
        toasts.show({ text: messageOf(error), error: true });
      }
      return true;
    },
  });

  return (
    <AgentPane
      project={project}
      threads={place.threads}
      inKicad={shell.kicad.known}
      thread={thread}
      harnesses={shell.harnesses}
      actions={actions}
      stage={context.stage}
      suggestions={QUICK_PROMPTS[place.stage]}
      context={selection.attachments.map(({ key, label }) => ({ key, label, onRemove: () => selection.remove(key) }))}
      onDrop={selection.add}
      showChats={pane.showChats}
      startMode={pane.startMode}
      onStartMode={pane.setStartMode}
      picked={pane.picked}
      onPick={pane.setPicked}
      folded={pane.folded}
      onFold={pane.fold}
      follow={pane.follow}
      onFollow={pane.setFollow}
      onFeedback={can("feedback.send") ? () => shell.openDialog({ kind: "feedback" }) : undefined}
      onGetAgent={useGetAgent(shell)}
      {...callbacks}
    />
  );
}
