// Approving staged changes and putting the design back to a version, with the toasts that tell how it
// went and offer the way back.

import { leftApart, movedBy, overKicad } from "@gavrovesk/protocol/documents";
import { failureCode } from "@gavrovesk/protocol/failure";
import { fullListsText, lookedAround, openedText } from "@gavrovesk/protocol/kicad/reports";
import { differencesIn, type ReloadOutcome, readDraftBlock } from "@gavrovesk/protocol/recorded";
import { entryOf, type HubState, type ProjectState, type RestoreRecord } from "@gavrovesk/protocol/state";
import { capitalize, firstFew, joined, labelled, listed, messageOf, plural } from "@gavrovesk/protocol/text";
import type { ParamsOf, ResultOf } from "@gavrovesk/protocol/wire";
import type { RestoreResult } from "@gavrovesk/protocol/wire/design";
import { useRef, useState } from "react";
import { useClient, useSnapshot } from "../client.js";
import { restoredInShort } from "../history/entries.js";
import { useActions, useSettled } from "../kit.js";
import {
  apartLines,
  apartText,
  followedText,
  itemsText,
  leftText,
  movedText,
  restoreAsks,
  restoreToast,
} from "../lib/history.js";
import { BLOCK_LABELS, RELOAD_LABELS } from "../lib/text.js";
import { approveVerb, MADE_ALREADY, REDO_LABEL } from "../lib/turns.js";
import type { Place } from "./route.js";
import type { ToastNote, Toasts } from "./toast.js";
import type { DesignViews } from "./views.js";

export interface Restore {
  projectId: string;
  commit: string;
  threadId?: string | null;
  undo?: boolean;
  /** Takes out, or puts back, only the change between `commit` and this version. */
  after?: string | null;
  /** Writes also what KiCad holds open. */
  force?: boolean;
  /** Leaves out what others changed as well. */
  partly?: boolean;
  /** Leaves also what KiCad finds fault with. */
  withFaults?: boolean;
}

/** A large board takes half a minute; what is soon done needs no word. */
const LONG_MS = 1000;

/** An earlier version may have hundreds. */
const ERRORS_TOLD = 10;

const COVERED = "Back under newer changes: the files stay as they are";

const GERUNDS = { Approve: "approving", Apply: "applying", Undo: "undoing", Redo: "redoing", Restore: "restoring" };

const verbOf = ({ undo, after }: Restore) => (undo ? "Undo" : after ? "Redo" : "Restore");

export function useRestores({ state, projectId }: Place, views: DesignViews, toasts: Toasts) {
  const client = useClient();
  /** One a project at most. */
  const [restoring, setRestoring] = useState<readonly Restore[]>([]);
  /** The chats whose staged changes go in, or are redone. */
  const [approving, setApproving] = useState<readonly string[]>([]);
  /** The projects of those. */
  const underWay = useRef(new Set<string>());

  /** @param known how many such changes the page knew before */
  function ask<M extends "history.restore" | "draft.approve">(
    method: M,
    asked: ParamsOf<M>,
    known = 0,
  ): Promise<ResultOf<M>> {
    return client.change(
      () => client.request(method, asked),
      () => client.request(method, { ...asked, known }),
      (text) => toasts.show({ text, error: true, lost: "answer" }),
    );
  }

  async function restore(wish: Restore): Promise<void> {
    const { projectId, commit, threadId = null, undo = false, after, force = false, partly, withFaults } = wish;
    const more = { ...(after && { after }), ...(partly && { partly }), ...(withFaults && { withFaults }) };
    const asked = { projectId, commit, force, threadId, undo, ...more };
    const restoresIn = ({ projects }: HubState) => entryOf(projects, projectId)?.restores ?? [];
    const known = restoresIn(client.snapshot.state).length;
    const refuse = (note: ToastNote) => toasts.show({ ...note, chat: threadId });
    // Somebody else may do what was refused here. Any other Undo of theirs leaves the refusal unread.
    const isSame = (made: RestoreRecord) => made.to === commit && made.undo === undo;
    const holds = (state: HubState) => !restoresIn(state).slice(known).some(isSame);
    const answer = await ask("history.restore", asked, known).catch((error) => {
      const verb = undo ? "Undo" : "Redo";
      if (failureCode(error) === "partly") {
        const title = "Leave what is named as it is, and take back all else of this change";
        const run = () => actions.runRestore({ ...wish, partly: true });
        const action = { label: `${verb} the rest`, title: undo ? title : undefined, run };
        return refuse({ text: messageOf(error), error: true, action, holds });
      }
      if (failureCode(error) === "faults") {
        const title = `The design then has what is told here. ${undo ? "Redo" : "Undo"} leads back.`;
        const run = () => actions.runRestore({ ...wish, withFaults: true });
        const action = { label: `${verb} anyway`, title, run };
        // Once somebody has changed the design, there may be others.
        return refuse({ text: messageOf(error), error: true, action, holds, offers: asNow(projectId) });
      }
      if (!undo || failureCode(error) !== "changed-since") throw error;
      const title = "Replace your files with the version before this change: what came later goes, too";
      const restoring = { label: "Restore", title, run: () => actions.runRestore({ projectId, commit, threadId }) };
      // The refusal names only what is in the way, and the person's own saves would go without a word.
      const run = () => refuse({ text: restoreAsks(false), action: restoring, holds });
      refuse({ text: messageOf(error), error: true, action: { label: "Restore version", title, run }, holds });
    });
    if (!answer) return;
    if (!answer.ok) {
      const verb = verbOf(wish);
      const anyway = () => actions.runRestore({ ...wish, force: true });
      return refuse({ ...heldInKicad(answer.openInKicad, verb, anyway), holds });
    }
    views.showNow();
    const {
      files,
      before,
      left = [],
      unsure,
      items = [],
      followed,
      stranded = [],
      fullLists = [],
      errors = [],
      gone,
      hadErrors,
      opened = [],
      isPart,
    } = answer;
    const project = entryOf(client.snapshot.state.projects, projectId);
    // One whose answer was lost may have been told late.
    const lost = project && overKicad(project, answer.after)?.lost;
    const apart = project ? leftApart(project, answer.after).filter(({ ref }) => !stranded.includes(ref)) : [];
    const covered = project && recordOf(project, answer)?.covered;
    const text = [
      files.length > 0 ? restoreToast(undo, files.length, [...items, ...left], lost) : covered ? COVERED : "No changes",
      files.length > 0
        ? whatOf(projectId, answer)
        : undo && !covered && left.length === 0 && "Nothing was left to undo",
      itemsText(items),
      followedText(followed),
      left.length > 0 && leftText(left, unsure),
      stranded.length > 0 && `${firstFew(stranded, 4, ", ")} kept on the board`,
      apartText(apart),
      opened.length > 0 && openedText(opened),
      // Where others have gone on, one may come up that no version had. Never "more": others may have gone.
      errors.length > 0 &&
        joined(
          [
            hadErrors ? `${plural(errors.length, "KiCad error")} back` : plural(errors.length, "new KiCad error"),
            gone !== undefined && `${gone} gone`,
          ],
          ", ",
        ),
      listed("DRC list full: ", fullLists),
      isPart && "DRC looked only around it",
    ];
    const lines = [
      ...(left.length > 1 ? left : []),
      ...apartLines(apart),
      ...errors.slice(0, ERRORS_TOLD),
      ...doubtOf(fullLists),
      ...(isPart ? [lookedAround("what was undone")] : []),
    ];
    const detail = lines.join("\n");
    const back = before &&
      files.length > 0 && { projectId, commit: before, threadId, undo: !undo, after: answer.after };
    toasts.show({
      ...outcome(text.filter(Boolean).join(" · "), answer, detail),
      action: back ? { label: undo ? "Redo" : "Undo", run: () => actions.runRestore(back) } : undefined,
      inHistory: true,
      holds: untilLost(projectId, answer.after),
      offers: asNow(projectId),
    });
  }

  /** What was undone or restored, much as History names it: the toast may stand for long. */
  function whatOf(projectId: string, answer: Restored): string {
    const { projects, threads } = client.snapshot.state;
    const project = entryOf(projects, projectId);
    const made = project && recordOf(project, answer);
    if (!made) return "";
    const chats = Object.values(threads).filter((thread) => thread.projectId === projectId);
    return movedText(movedBy(project!, chats, made)) || restoredInShort(project!, threads, made);
  }

  async function approve(threadId: string, force: boolean, head: string | undefined): Promise<void> {
    const thread = entryOf(state.threads, threadId);
    const verb = approveVerb(thread?.draft ?? {});
    const tell = (note: ToastNote) => toasts.show({ ...note, chat: threadId });
    const known = thread?.items.filter(({ kind }) => kind === "draft").length;
    const answer = await ask("draft.approve", { threadId, force, head }, known);
    // A repeat names the same head: it approves what the person saw, not what the agent has staged since.
    const again = (force: boolean) => () => actions.runDraftApproval(threadId, force, head);
    const headIn = ({ threads }: HubState) => entryOf(threads, threadId)?.draft?.head;
    const staged = headIn(client.snapshot.state);
    const refused = { error: true, holds: (state: HubState) => headIn(state) === staged };
    if (answer.ok) {
      views.showNow();
      if (answer.already !== undefined)
        return tell({ text: [MADE_ALREADY.title, MADE_ALREADY.by(answer.already)].filter(Boolean).join(" · ") });
      const files = answer.files.length + (thread?.draft?.beside?.length ?? 0);
      const { replayed, fullLists = [] } = answer;
      const done = `${verb === "Apply" ? "Applied" : "Approved"} · ${plural(files, "file")}`;
      const text = joined([done, listed("DRC list full: ", fullLists)], " · ");
      const verified = fullLists.length > 0 ? "" : " and re-verified";
      const detail = [
        ...(replayed ? [`Edits were reapplied to the current design${verified}.`] : []),
        ...doubtOf(fullLists),
      ].join("\n");
      const back = thread && answer.files.length > 0 && undoable(thread.projectId, answer, threadId);
      const holds = thread && untilLost(thread.projectId, answer.after);
      tell({ ...outcome(text, answer, detail), ...back, holds });
    } else if ("openInKicad" in answer) tell({ ...heldInKicad(answer.openInKicad, verb, again(true)), ...refused });
    else if ("again" in answer) {
      const action = { label: "View changes", run: () => views.showDraft(threadId, false, answer.where) };
      const text = `${BLOCK_LABELS[readDraftBlock(answer.again)]}${labelled(": ", differencesIn(answer.again))}`;
      tell({ text, title: answer.again, action, ...refused });
    } else if ("unsaved" in answer) {
      // Saving in KiCad is all that it needs; discarding would destroy the staged work for nothing.
      const action = { label: `${verb} again`, run: again(false) };
      tell({ text: BLOCK_LABELS.unsaved, title: answer.unsaved, action, ...refused });
    } else if (!answer.where) {
      tell({ text: answer.conflict, action: { label: `${verb} again`, run: again(false) }, ...refused });
    } else {
      const action = { label: "Discard and redo", run: () => actions.discardAndRedo(threadId, answer.conflict) };
      // A chat is Staged only while it has staged changes.
      const directly = thread?.draft?.held
        ? ""
        : " Redone, they go into the design directly, as steps that you can undo.";
      const conflict = directly && !answer.conflict.endsWith(".") ? `${answer.conflict}.` : answer.conflict;
      tell({ text: `${BLOCK_LABELS.conflict}: ${conflict}${directly}`, action, ...refused });
    }
  }

  async function redoAnew(threadId: string, conflict: string): Promise<void> {
    const { left } = await client.request("draft.discard", { threadId });
    const but = left.length > 0 ? `, but ${left.join(", ")} may still hold some of it` : "";
    // Not "then describe them with draft_note": without a draft the turn runs in Agent mode, where that tool refuses.
    const text = `Approval failed: ${conflict}\n\nThe draft was discarded${but}. Reapply the same changes to the current design.`;
    await client.request("turn.send", { threadId, text, label: REDO_LABEL });
  }

  /**
   * What a toast about a change offers, which is nothing where the version before it is not known, and for how long.
   */
  function undoable(
    projectId: string,
    change: { before?: string | null; after?: string | null },
    threadId?: string,
  ): Pick<ToastNote, "action" | "inHistory" | "offers"> {
    const { before: commit, after } = change;
    if (!commit) return {};
    const run = () => actions.runRestore({ projectId, commit, threadId, undo: true, after });
    return { action: { label: "Undo", run }, inHistory: true, offers: asNow(projectId) };
  }

  /** Until somebody changes the design. */
  function asNow(projectId: string): ToastNote["offers"] {
    const treeIn = ({ projects }: HubState) => entryOf(projects, projectId)?.tree;
    const tree = treeIn(client.snapshot.state);
    return (state) => treeIn(state) === tree;
  }

  /** Until KiCad's save takes some of it back, which the chat and History tell from then on. */
  function untilLost(projectId: string, after: string | null | undefined): NonNullable<ToastNote["holds"]> {
    const lostIn = ({ projects }: HubState) => overKicad(entryOf(projects, projectId) ?? {}, after)?.lost.join() ?? "";
    const lost = lostIn(client.snapshot.state);
    return (state) => lostIn(state) === lost;
  }

  async function settle(threadId: string, action: () => Promise<void>): Promise<void> {
    setApproving((all) => [...all, threadId]);
    await toasts.runToasted(action);
    setApproving((all) => all.toSpliced(all.indexOf(threadId), 1));
  }

  const actions = useActions({
    undoable,
    discardDraft: (threadId: string) =>
      settle(threadId, async () => void (await client.request("draft.discard", { threadId }))),
    discardAndRedo: (threadId: string, conflict: string) => settle(threadId, () => redoAnew(threadId, conflict)),
    /** One at a time in a project: another that is asked for meanwhile does nothing. */
    async runRestore(wish: Restore): Promise<void> {
      if (underWay.current.has(wish.projectId)) return;
      underWay.current.add(wish.projectId);
      setRestoring((all) => [...all, wish]);
      await toasts.runToasted(() => restore(wish));
      underWay.current.delete(wish.projectId);
      setRestoring((all) => all.filter((each) => each !== wish));
    },
    runDraftApproval: (
      threadId: string,
      force = false,
      head = entryOf(state.threads, threadId)?.draft?.head,
    ): Promise<void> => settle(threadId, () => approve(threadId, force, head)),
  });

  const here = restoring.find((wish) => wish.projectId === projectId) ?? null;
  const isLong = useSettled(here, LONG_MS) === here;
  const held = useSnapshot(({ waits }) => entryOf(waits, projectId ?? ""));
  // Another page may have asked for it, also while this one's own is what it waits for.
  const waitText = held && `${capitalize(held.job)} waits for ${held.what === held.job ? "another" : held.what}`;
  const text = waitText ?? (here && isLong && `${capitalize(GERUNDS[verbOf(here)])}…`);
  const waiting: ToastNote | null = text ? { text, waits: true } : null;
  return { restoring: here !== null, approving, waiting, ...actions };
}

type Restored = Extract<RestoreResult, { ok: true }>;

const recordOf = ({ restores }: ProjectState, { before, after }: Restored): RestoreRecord | undefined =>
  restores.findLast((restore) => restore.before === before && restore.after === after);

function heldInKicad(files: readonly string[], verb: keyof typeof GERUNDS, anyway: () => void): ToastNote {
  const them = files.length > 1 ? "them" : "it";
  const title = `Save and close ${them} in KiCad before ${GERUNDS[verb]}; KiCad overwrites files when it saves.`;
  return {
    text: `Open in KiCad: ${files.join(", ")}`,
    error: true,
    held: files,
    action: { label: `${verb} anyway`, title, run: anyway },
  };
}

const doubtOf = (fullLists: readonly string[]): string[] => (fullLists.length > 0 ? [fullListsText(fullLists)] : []);

/** The text, and what there is to say of KiCad's board editor, unless that went well. */
function outcome(text: string, { kicad, reload }: { kicad?: string; reload?: ReloadOutcome }, detail = ""): ToastNote {
  const label = reload && RELOAD_LABELS[reload];
  const title = [detail, label && kicad].filter(Boolean).join("\n");
  return { text: label ? `${text} · ${label}` : text, title: title || undefined };
}
