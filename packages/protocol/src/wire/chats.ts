// Chats and their turns, drafts, comments, and what the person looks at.

import type { ModelRef } from "../agents.js";
import type { CommentAnchor, FileChange, MessageContext, ThreadAnchor, ThreadMode, TurnStatus } from "../events.js";
import type { ReloadOutcome } from "../recorded.js";
import type { HarnessInfo } from "./agents.js";
import type { Empty } from "./empty.js";

export interface ChatMethods {
  "thread.create": {
    params: {
      projectId: string;
      harness?: string | null;
      title?: string | null;
      /** Agent unless given. */
      mode?: ThreadMode;
      model?: ModelRef | null;
      /** It begins with layout work, for which another model may be set: the one named here counts all the same. */
      layout?: boolean;
      anchor?: ThreadAnchor | null;
    };
    result: { threadId: string };
  };
  "thread.rename": { params: { threadId: string; title: string }; result: null };
  "thread.setMode": { params: { threadId: string; mode: ThreadMode }; result: Empty };
  /** Null: the model of the chat's mode again. */
  "thread.setModel": { params: { threadId: string; model: string | null }; result: Empty };
  /** While the chat runs, the message is queued and the answer is its id. */
  "turn.send": {
    params: {
      threadId: string;
      text: string;
      context?: MessageContext;
      starts?: string;
      mode?: ThreadMode;
      label?: string;
    };
    result: { turnId: string } | { queued: string };
  };
  "turn.unqueue": { params: { threadId: string; messageId: string }; result: null };
  "turn.sendNow": { params: { threadId: string; messageId: string }; result: null };
  "turn.interrupt": { params: { threadId: string }; result: null };
  "nextSteps.start": { params: { threadId: string; card: string }; result: { turnId: string } };
  "harness.list": { params: Empty; result: { harnesses: HarnessInfo[] } };
  "draft.approve": {
    params: {
      threadId: string;
      force?: boolean;
      /** The version of the draft that the person reviewed. */
      head?: string;
      /** As of "history.restore": how many drafts of the chat were known to be closed. */
      known?: number;
    };
    result: Approval;
  };
  "draft.preview": { params: { threadId: string }; result: DraftPreview };
  /** `left` are the files that may hold a part of it all the same. */
  "draft.discard": { params: { threadId: string }; result: { left: readonly string[] } };
  "comment.add": { params: { projectId: string; anchor: CommentAnchor; text: string }; result: { commentId: string } };
  "comment.resolve": {
    params: { projectId: string; commentId: string; resolved: boolean; note?: string | null };
    result: Empty;
  };
  "comment.remove": { params: { projectId: string; commentId: string }; result: Empty };
  "ui.view": { params: { projectId: string; view: Omit<ProjectView, "at"> }; result: null };
}

export type Approval =
  | {
      ok: true;
      files: readonly FileChange[];
      before: string | null;
      after: string | null;
      /** The draft's edits were made again on the current design. */
      replayed: boolean;
      /** Both as in `DraftClosed`. */
      fullLists?: readonly string[];
      already?: string;
      kicad?: string;
      reload?: ReloadOutcome | undefined;
    }
  /** The person has to review the draft again; `where`: the files that others have changed as it does. */
  | { ok: false; again: string; where?: readonly string[] }
  /** KiCad's board editor holds unsaved work: the person saves there and approves again. */
  | { ok: false; unsaved: string; where: readonly string[] }
  | { ok: false; conflict: string; where?: readonly string[] }
  | { ok: false; openInKicad: readonly string[] };

/** Staged changes as they would go into the design as it is now. */
export interface DraftPreview {
  /** The draft's version that this is about. */
  staged: string;
  /** The design as it is now, and with the changes. */
  base: string | null;
  head: string;
}

/** What the person looks at, as the UI reports it. */
export interface ProjectView {
  stage: string;
  file?: string | null;
  attached?: readonly string[];
  inspecting?: string | null;
  brief?: { item?: string | null };
  at: number;
}

/** What `/api/status` answers. */
export interface HubStatus {
  running: { threadId: string; projectId: string; title: string }[];
  /** What else is under way and takes long, such as "Writing order files". */
  tasks: string[];
  /** The last turns that ended, oldest first. */
  ended: { threadId: string; projectId: string; title: string; status: TurnStatus; seq: number }[];
  /** Whether paired devices can connect, and how many are connected. */
  remote?: { on: boolean; connected: number };
}
