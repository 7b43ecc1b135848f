// What the shell hands the agent pane and a side chat. They send nothing themselves: each callback sends its request
// and shows a refusal as a toast. What changes many times a second (the streaming reply, signs of life, progress) and
// the agents' settings, limits and providers come from `useSnapshot`, so that nothing around them draws again.

import type { ModelRef } from "@gavrovesk/protocol/agents";
import type { ProjectState, ThreadAnchor, ThreadMode, ThreadState } from "@gavrovesk/protocol/state";
import type { HarnessInfo } from "@gavrovesk/protocol/wire/agents";
import type { DragPayload } from "../kit.js";
import type { ChatActions } from "../shell/actions.js";

/** For the composer. Without a text it keeps what it holds. */
export interface AskRequest {
  text: string;
  /** With it, the text is attached as instructions and the composer shows the label. */
  label?: string;
  /** For a new chat. */
  mode?: ThreadMode;
  title?: string;
}

export interface NewChat {
  text: string;
  label?: string;
  mode: ThreadMode;
  title?: string;
  harness?: string;
  providerModel?: ModelRef;
}

interface ChatProps {
  project: ProjectState;
  /** Null for a chat that its first message will make. */
  thread: ThreadState | null;
  harnesses: readonly HarnessInfo[];
  /** For this chat's timeline and cards. It keeps its identity while nothing in it changes. */
  actions: ChatActions;
  startMode: ThreadMode;
  /** What the person chose on this page for new chats to start in, by its `startKey`. */
  picked: string | null;
  /** Opens the settings where an agent is to be had. */
  onGetAgent: (() => void) | undefined;
}

export interface AgentPaneProps extends ChatProps {
  /** The project's chats. */
  threads: readonly ThreadState[];
  /** The project's files that KiCad has open, null while that can't be told. */
  inKicad: readonly string[] | null;
  /** The label of the stage on screen. */
  stage: string;
  suggestions: readonly { label: string; text: string }[];
  context: readonly { key: string; label: string; onRemove(): void }[];
  /** Each change toggles the list of chats. */
  showChats: number;
  /** Folded, the pane is an `.agent-strip`, else an `.agent-pane`: the workspace's grid goes by these classes. */
  folded: boolean;
  follow: boolean;
  onFold(folded: boolean): void;
  onFollow(on: boolean): void;
  onStartMode(mode: ThreadMode): void;
  onPick(start: string): void;
  onDrop(payload: DragPayload): void;
  onFeedback?(): void;
  onSelectThread(threadId: string | null): void;
  onRename(threadId: string, title: string): void;
  /** These two answer whether the message went. `made` is told the chat as soon as there is one. */
  onStart(chat: NewChat, made: (threadId: string) => void): Promise<boolean>;
  onSend(text: string, mode?: ThreadMode, label?: string): Promise<boolean>;
  /** Answers false, without a toast, when that chat's next turn runs already: the switch has to wait for its end. */
  onMode(threadId: string, mode: ThreadMode): Promise<boolean>;
  onModel(model: string | null): void;
}

export interface SideChatProps extends ChatProps {
  anchor: ThreadAnchor;
  /** `start` is what the chat is made with, if this is its first message. Answers whether the message went. */
  onSend(text: string, label: string | undefined, start: Pick<NewChat, "harness" | "providerModel">): Promise<boolean>;
  /** Moves the chat to the agent pane. */
  onOpen?(): void;
  onClose(): void;
}
