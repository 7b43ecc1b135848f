// The records of actions that the shell hands a chat's timeline and the History panel.

import type { Method } from "@gavrovesk/protocol/access";
import { nextStepsMessage } from "@gavrovesk/protocol/brief";
import { countFaults, type Finding, netIn } from "@gavrovesk/protocol/kicad/reports";
import { agentReady } from "@gavrovesk/protocol/setup";
import { entryOf, type HubState, type ThreadMode } from "@gavrovesk/protocol/state";
import { endPlaces } from "@gavrovesk/protocol/swap";
import { joined, messageOf } from "@gavrovesk/protocol/text";
import type { ParamsOf } from "@gavrovesk/protocol/wire";
import type { TurnUndone } from "@gavrovesk/protocol/wire/documents";
import type { SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import { useMemo } from "react";
import type { DiagramSaver } from "../chat/diagram-saver.js";
import { useCan, useClient } from "../client.js";
import type { Work } from "../history/work.js";
import { useActions, useStable } from "../kit.js";
import { nextVersionName, shortDate } from "../lib/history.js";
import { baseName } from "../lib/os.js";
import { refusalText } from "../lib/text.js";
import { openInKicad, REDO_LABEL } from "../lib/turns.js";
import type { Shell } from "./state.js";

/**
 * Derived from the hook, so an action added there reaches the users of this type without a second
 * declaration.
 */
export type ChatActions = ReturnType<typeof useChatActions>;

/** Opens the settings where an agent is to be had, for who may change them. */
export function useGetAgent(shell: Shell): (() => void) | undefined {
  const client = useClient();
  // A program that the person installed by hand is ready in Setup, and only has to be added.
  const open = () =>
    shell.openDialog({ kind: "settings", pane: client.snapshot.system?.rows.some(agentReady) ? "agents" : "setup" });
  // Without the permission there is no function at all, which lets a caller leave out its button.
  // The pane is chosen at the click, from the snapshot of that moment.
  return useCan()("settings.write") ? open : undefined;
}

/** Until the chat exists nothing shows that could call one of them. */
export function useChatActions(shell: Shell, chat: string | null) {
  // Gathers what a chat's cards can do from the parts of the shell. The actions come in groups,
  // one for each kind of card, and the memo at the end joins them with the values that change,
  // such as `busy` and `openNets`.
  const { place, design, selection, views, kicad, restores, toasts } = shell;
  const { navigate } = place;
  const client = useClient();
  const send = useSend(shell);
  const threadId = chat ?? "";
  const projectId = place.projectId ?? "";
  const { context } = selection;

  /** For a card that shows the answer itself; null after a failure, which is a toast. */
  const undoTurn = <M extends `${"brief" | "layout" | "sim"}.undoTurn`>(method: M, turnId: string, redo: boolean) =>
    (client.request(method, { threadId, turnId, redo } as ParamsOf<M>) as Promise<TurnUndone>).catch((error) => {
      toasts.show({ text: messageOf(error), error: true });
      return null;
    });

  // A function, not a value, so the draft is looked up when an action runs. `showBoard` and
  // `route` fall back to the plain board once the draft is gone, even if their card still says
  // staged.
  const hasDraft = () => Boolean(entryOf(place.state.threads, threadId)?.draft);
  /** @param staged with the chat's staged changes, while it has any */
  const showBoard = (staged: boolean) => (staged && hasDraft() ? views.showDraft(threadId, true) : views.showBoard());

  const turn = useActions({
    onStop: () => send("turn.interrupt", { threadId }),
    onUnqueue: (messageId: string) => send("turn.unqueue", { threadId, messageId }),
    onSendNow: (messageId: string) => send("turn.sendNow", { threadId, messageId }),
    onRestore: (commit: string, undo = false, after?: string | null) =>
      restores.runRestore({ projectId, commit, threadId, undo, after }),
  });
  // Approving and discarding go through `restores`, whose `approving` list gives `busy` below.
  // `revise` and `again` change no file themselves: they send the agent a message, along with the
  // current selection's context.
  const drafts = useActions({
    approve: () => restores.runDraftApproval(threadId),
    discard: () => restores.discardDraft(threadId),
    discardAndRedo: (conflict: string) => restores.discardAndRedo(threadId, conflict),
    show: () => views.showDraft(threadId),
    revise(label: string) {
      const text = `Changes requested: ${label}\n\nThe pending changes are still in the draft. Revise them, then update draft_note.`;
      return send("turn.send", { threadId, text, label, context });
    },
    // The files are named in the message, so that the agent repeats only the changes that were
    // lost and leaves the others alone.
    again(files: readonly string[]) {
      const text = `KiCad still had ${files.join(", ")} as it was before your applied changes, and its save took them back there. Make the same changes there again; the other files still have them.`;
      return send("turn.send", { threadId, text, label: REDO_LABEL, context });
    },
    compare: views.compare,
    /** Shows what is left to route. */
    route: (staged: boolean, ends: readonly string[]) =>
      views.showPlaces(staged && hasDraft() ? threadId : null, endPlaces(ends)),
  });
  // `preview` hands the request's own promise to the caller, failure included, while `save` goes
  // through `send`, which turns a failure into a toast.
  const parts = useActions({
    preview: (partId: string) => client.request("part.preview", { partId }),
    save: (partId: string) => send("part.save", { threadId, partId }),
    open: () => navigate({ stage: "parts" }),
  });
  // `save` is a bare request too, so its caller has to handle a rejection. `rebuild` asks for the
  // panel before it moves to the stage that shows it.
  const fab = useActions({
    save: (buildId: string, force: boolean) => client.request("panel.save", { projectId, buildId, force }),
    view: () => navigate({ stage: "fab" }),
    rebuild() {
      shell.desk.ask("panel", {});
      navigate({ stage: "fab" });
    },
  });
  const sim = useActions({
    open: (benchId?: string | null, run?: SimRunSummary) => selection.openBench(benchId, { run }),
    undo: (turnId: string, redo: boolean) => undoTurn("sim.undoTurn", turnId, redo),
  });
  const brief = useActions({
    view: selection.markBriefItems,
    undo: (turnId: string, redo: boolean) => undoTurn("brief.undoTurn", turnId, redo),
    // Puts the chat into the chosen mode, then sends the steps, assumptions and summary as one
    // message that names the card it starts from.
    start: (
      card: string,
      mode: ThreadMode,
      steps: readonly string[],
      assumptions: readonly string[],
      summary: string,
    ) =>
      toasts.runToasted(async () => {
        // Awaited before the message goes out: if the mode can't be set, this throws and nothing
        // is sent.
        await client.request("thread.setMode", { threadId, mode });
        const text = nextStepsMessage(steps, assumptions, summary);
        await client.request("turn.send", { threadId, text, context, starts: card, label: "Start" });
      }),
  });
  const layout = useActions({
    plan: views.showPlan,
    // Does nothing when the chat is no longer in the state.
    viewWork(work: Work) {
      const thread = entryOf(place.state.threads, threadId);
      if (thread) views.showWork(thread, work);
    },
    undo: (turnId: string, redo: boolean) => undoTurn("layout.undoTurn", turnId, redo),
    // Selects the part as well as opening the board, with the staged changes only while the chat
    // still has a draft.
    show(ref: string, staged: boolean) {
      selection.inspectHere({ kind: "part", ref });
      showBoard(staged);
    },
    // Handed out only under `opensKicad` below, which also requires that the design has a board.
    kicad: () => kicad.openFile(design.board),
  });

  const { restoring } = restores;
  // True only while this chat's own draft is being approved; another chat's approval doesn't
  // count.
  const busy = restores.approving.includes(threadId);
  const stale = design.panelStale;
  const draft = entryOf(place.state.threads, threadId)?.draft;
  /** As a text, since a list would be a new one each time. */
  const inKicad = draft ? openInKicad(draft, kicad.known).join(", ") : "";
  const { openedAt } = kicad;
  const { drc } = shell.review.checks;
  // A check counts only if it was made of the current version of the design and ran without
  // problems. After an edit the old result no longer matches, and `findings` is null until a new
  // check arrives.
  const isKnown = drc?.of === design.versions.design && drc.problems.length === 0;
  const findings = isKnown ? drc.findings : null;
  // Null means not known, which differs from an empty set, where the check found nothing left to
  // route. `faults` keeps the same difference between null and zero.
  const openNets = useMemo(() => findings && netsToRoute(findings), [findings]);
  const faults = useMemo(() => findings && countFaults(findings), [findings]);
  const opensKicad = useCan()("kicad.launch") && design.board !== null;
  // Gives the same object until a listed value changes. A value used in the object but missing
  // from the list would stay as it was at the last rebuild.
  return useMemo(
    () => ({
      ...turn,
      restoring,
      drafts: { ...drafts, busy, inKicad, parts, sim, fab: { ...fab, stale } },
      brief,
      layout: { ...layout, openedAt, openNets, faults, kicad: opensKicad ? layout.kicad : undefined },
    }),
    [
      turn,
      restoring,
      drafts,
      busy,
      inKicad,
      parts,
      sim,
      fab,
      stale,
      brief,
      layout,
      openedAt,
      openNets,
      faults,
      opensKicad,
    ],
  );
}

/**
 * Takes the nets from unconnected items alone. As a set it names a net once, however many gaps it
 * has: three findings on GND give one entry.
 */
const netsToRoute = (findings: readonly Finding[]): ReadonlySet<string> =>
  new Set(
    findings.flatMap(({ source, items }) => (source === "unconnected" ? items.map((item) => netIn(item) ?? "") : [])),
  );

export type HistoryActions = ReturnType<typeof useHistoryActions>;

/**
 * Restores of the Brief and the layout share `restoreDocument`, and those of the whole project go
 * to `restores`. The requests here report through toasts, apart from the folder listing, whose
 * failure is passed over.
 */
export function useHistoryActions(shell: Shell) {
  const { place, restores, toasts } = shell;
  const client = useClient();
  const send = useSend(shell);
  const projectId = place.projectId ?? "";
  // Its toast's button calls it again with `undo` flipped, so Undo and Redo can alternate. Going
  // back to rev 3 from rev 7 makes rev 8, and Undo then restores what rev 7 held, as rev 9.
  const restoreDocument = (name: "brief" | "layout", commit: string | null, undo = false) =>
    toasts.runToasted(async () => {
      // A function of the state, since the card is read from three of them: before the request,
      // after it, and later in `offers`.
      const cardIn = ({ projects }: HubState) => entryOf(projects, projectId)?.[name];
      // Has to be read before the request; afterwards the snapshot may already hold the new
      // revision, and the comparison below would find no change.
      const known = cardIn(client.snapshot.state)?.rev;
      const { rev } = await client.request(`${name}.restore`, { projectId, commit });
      // What can't be read, or is gone, is asked about on the stage itself, and has no way back.
      if (commit === null) return;
      // Other rows than the newest may hold the same, too.
      if (rev === known) return toasts.show({ text: `The ${name === "brief" ? "Brief" : name} is as it was then` });
      const log = cardIn(client.snapshot.state)?.log ?? [];
      // The revision that left this commit, for its number and date in the toast. If the log has
      // none, the toast names just the document.
      const to = log.find(({ after }) => after === commit);
      // The last revision below the new one, so what was current until now. With `rev` 8 and a log
      // up to 8, that is rev 7.
      const before = log.findLast((revision) => revision.rev < rev)?.after;
      // The `!` holds because the toast takes `back` only where `before` is set.
      const back = { label: undo ? "Redo" : "Undo", run: () => restoreDocument(name, before!, !undo) };
      const what = `${name === "brief" ? "Brief" : "Layout"}${to ? ` rev ${to.rev} · ${shortDate(to.at)}` : ""}`;
      toasts.show({
        text: `${undo ? "Undone" : "Restored"} · ${what}`,
        action: before ? back : undefined,
        inHistory: true,
        // The hub may note on a layout at once how far the board has come with it.
        offers: (state) => !cardIn(state)?.log.some((later) => later.rev > rev && later.source !== "board"),
      });
    });
  const actions = useActions({
    restore: (commit: string, threadId: string | null = null, undo = false, after?: string | null) =>
      restores.runRestore({ projectId, commit, threadId, undo, after }),
    restoreBrief: (commit: string | null) => restoreDocument("brief", commit),
    restoreLayout: (commit: string | null) => restoreDocument("layout", commit),
    restoreSetup: (id: string) =>
      toasts.runToasted(async () => {
        // Wanted only for its name in the toast; the restore itself needs no more than the id.
        const setup = place.project?.sim?.removed?.find((removed) => removed.id === id);
        await client.request("sim.restore", { projectId, id });
        toasts.show({ text: `Restored · ${joined([id, setup?.name], " ")}`, inHistory: true });
      }),
    // Like `removeCheckpoint`, answers whether the request went through, as `send` does.
    checkpoint: (name: string, commit?: string | null) => send("history.checkpoint", { projectId, name, commit }),
    removeCheckpoint: (checkpointId: string) => send("history.removeCheckpoint", { projectId, checkpointId }),
    /** A name for a new revision's folder that none beside the project's has, as far as that can be told. */
    revisionFolder: async () => {
      const { projects } = client.snapshot.state;
      const { root } = projects[projectId]!;
      // The root without its last name keeps the separator at the end: `/home/a/amp` gives
      // `/home/a/`. The prefix test below therefore can't match a sibling such as `/home/ab`.
      const path = root.slice(0, -baseName(root).length);
      const open = Object.values(projects).flatMap((one) => (one.root.startsWith(path) ? baseName(one.root) : []));
      // Those beyond the person's home are not listed.
      const listed = await client.request("fs.folders", { path }).catch(() => null);
      // Names of open projects and of listed folders count together. If the listing failed, the
      // open projects alone decide.
      return nextVersionName(baseName(root), [...open, ...(listed?.folders.map(({ name }) => name) ?? [])]);
    },
    fork: (commit: string, folder: string) =>
      toasts.runToasted(async () => {
        const made = await client.request("history.fork", { projectId, commit, folder });
        const action = { label: "Open project", run: () => place.navigate({ project: made.projectId }) };
        // True while the hub's state has the new project, which the button needs in order to open
        // it.
        const holds = ({ projects }: HubState) => Boolean(entryOf(projects, made.projectId));
        toasts.show({ text: `Created · ${baseName(made.root)}`, title: made.root, action, holds });
      }),
  });
  // These two are plain values that can change between renders, so they stand beside the actions
  // and not among them.
  return { ...actions, restoring: restores.restoring, canFork: useCan()("history.fork") };
}

/** Saves a diagram of a chat into the Brief. A failure is answered, not toasted: the diagram's save box shows it. */
export function useDiagramSaver({ place: { projectId }, selection, toasts }: Shell): DiagramSaver | null {
  const client = useClient();
  // Made on every render, even without a project, because a hook can't be called conditionally;
  // the last line decides whether it is handed out.
  const save = useStable(async (diagram: Parameters<DiagramSaver>[0]): ReturnType<DiagramSaver> => {
    if (!projectId) return { ok: false, error: "No project open." };
    try {
      const answer = await client.request("brief.edit", { projectId, ops: [{ op: "diagram", ...diagram }] });
      // The hub can refuse an edit in a normal answer, while a failed request throws. Both end as
      // `ok: false` with a text, so the save box has one case to handle.
      if (!answer.ok) return { ok: false, error: refusalText(...answer.errors) || "Not saved." };
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
    const action = { label: "Open Brief", run: () => selection.openBrief(diagram.id, false) };
    toasts.show({ text: `Saved · ${diagram.id}`, action, leadsTo: "brief" });
    return { ok: true };
  });
  return projectId ? save : null;
}

/** Sends one request whose answer nobody needs. Answers whether it went through; a failure is a toast. */
export function useSend({ toasts }: Pick<Shell, "toasts">) {
  const client = useClient();
  // `M` ties the parameters to the method, so a wrong pair doesn't compile. Callers that need the
  // answer use `client.request` themselves.
  return <M extends Method>(method: M, params: ParamsOf<M>) => toasts.runToasted(() => client.request(method, params));
}
