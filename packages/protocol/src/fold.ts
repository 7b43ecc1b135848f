// The state after an event. The hub and every client fold the same events with this code, so they hold the same state:
// it reads nothing but its arguments. It does not check events either. A chat or project that an event names but that
// does not exist is passed over. Where a field is read with care though its type promises it, a stored log may lack it.
import { lagsWith } from "./clock.js";
import { Copies } from "./copies.js";
import { foldBrief, foldFabCard, foldLayout, foldSim, updateCard } from "./documents.js";
import type {
  BeforeAfter,
  BoardCheckCounts,
  EventBody,
  HubEvent,
  OthersFile,
  Step,
  SwapView,
  TurnUsage,
} from "./events.js";
import {
  type ById,
  type CommentRecord,
  type DesignTurnCounts,
  type DocTurn,
  type DraftState,
  emptyState,
  entryOf,
  type HubState,
  noUsage,
  ownFiles,
  type ProjectOutside,
  type ProjectState,
  type ThreadItem,
  type ThreadState,
  type UsageTotals,
  updateProject,
  updateThread,
} from "./state.js";
import { joined } from "./text.js";
import type { SimRunSummary } from "./wire/sim.js";

/**
 * Takes a Copies of its own for each call, so nothing is shared between two single folds;
 * `foldAll` does otherwise.
 */
export const fold = (state: HubState, event: HubEvent): HubState => foldInto(state, event, new Copies());

/** Folds a whole log. Much quicker than one event after another, and just the same in the end. */
export function foldAll(events: readonly HubEvent[], start: HubState = emptyState()): HubState {
  // One Copies serves the whole log. The states between the first and the last go only from one
  // `foldInto` call to the next, so no caller ever holds one of them; `fold` returns every state
  // to its caller and has to start afresh.
  const copies = new Copies({ manyEvents: true });
  return events.reduce((state, event) => foldInto(state, event, copies), start);
}

/**
 * Folds one event over a shallow copy of the old state. The cases below build on this copy and not
 * on `old`, so whatever they return has the new `seq` and lags.
 */
function foldInto(old: HubState, event: HubEvent, copies: Copies): HubState {
  // `seq` moves on before the type of the event is looked at. Hence an event that changes nothing
  // else, of a type unknown here or with a chat that is gone, still counts as folded.
  const state = { ...old, seq: event.seq, ...lagsWith(old.lags, event) };
  const { seq, at } = event;
  // For changes that are activity of the chat: the event's time goes along with the change. An
  // event without a chat leaves the state as it is, so the cases need not test for null
  // themselves.
  const inThread = (threadId: string | null, change: (thread: ThreadState) => ThreadState) =>
    threadId ? updateThread(state, threadId, at, change, copies) : state;
  /** For what the person sets, which is no activity: the chat keeps its time, and its place in the list. */
  const settingThread = (threadId: string, change: (thread: ThreadState) => ThreadState) =>
    updateThread(state, threadId, entryOf(state.threads, threadId)?.updatedAt ?? at, change, copies);
  const inProject = (projectId: string, change: (project: ProjectState) => ProjectState) =>
    updateProject(state, projectId, change, copies);
  // Adds one entry to what the chat shows. A case that changes more of the chat does that first
  // and passes the result in, as "PcbEdited" does with its counts, since the returned thread is
  // spread from the one given.
  const withItem = (thread: ThreadState, item: ThreadItem): ThreadState => {
    const timeline = copies.timeline(thread.items);
    timeline.add(item);
    return { ...thread, items: timeline.items };
  };

  switch (event.type) {
    case "ProjectAdded": {
      // Only what every project has is set here. Fields such as `outside`, `cutOff` or `overKicad`
      // stay absent until their first event, which is why the cases below read them with a
      // default.
      const { projectId: id, name, root, folder } = event;
      const empty = { checkpoints: [], restores: [], comments: [], tree: null, historyError: null };
      const project = { id, name, root, ...(folder && { folder }), ...empty };
      return { ...state, projects: copies.with(state.projects, id, project) };
    }
    case "ProjectRemoved":
      return { ...state, projects: copies.without(state.projects, event.projectId) };
    case "ProjectMoved":
      // The old `folder` is taken out before the event's is put in, so a move that names none
      // leaves none behind. The newest former place comes first: with `formerly` [a] and a move
      // from b it becomes [b, a].
      return inProject(event.projectId, ({ folder: _, ...project }) => ({
        ...project,
        root: event.root,
        ...(event.folder && { folder: event.folder }),
        ...(event.from && { formerly: [event.from, ...(project.formerly ?? [])] }),
      }));

    case "ThreadCreated": {
      const thread: ThreadState = {
        id: event.threadId,
        projectId: event.projectId,
        title: event.title,
        harness: event.harness,
        ...(event.agentName && { agentName: event.agentName }),
        sessionId: null,
        runningTurn: null,
        mode: event.mode ?? "direct",
        ...(event.anchor && { anchor: event.anchor }),
        draft: null,
        items: [],
        steps: [],
        turns: {},
        usage: noUsage(),
        createdAt: at,
        updatedAt: at,
      };
      return { ...state, threads: copies.with(state.threads, thread.id, thread) };
    }
    case "ThreadRenamed":
      return settingThread(event.threadId, (thread) => ({ ...thread, title: event.title }));
    case "ThreadModeSet":
      // A change of mode also lifts what the draft held back, with its reason. The rest of the
      // draft stays, and a chat without a draft keeps its null.
      return settingThread(event.threadId, (thread) => ({
        ...thread,
        mode: event.mode,
        draft: thread.draft && withoutHeld(thread.draft),
      }));
    case "ThreadModelSet":
      return settingThread(event.threadId, (thread) => ({ ...thread, model: event.model }));
    case "SessionBound":
      return inThread(event.threadId, (thread) => {
        // A new session counts its costs from zero.
        const renewed = thread.sessionId !== null && thread.sessionId !== event.sessionId;
        // Only `reported` is cleared, and the totals stay. `addUsage` then has no earlier figure
        // to subtract and takes the first cost of the new session whole. The first session of a
        // chat is no renewal, as its `sessionId` was null before.
        const usage = renewed ? { ...thread.usage, reported: null } : thread.usage;
        return { ...thread, sessionId: event.sessionId, usage };
      });

    case "MessageQueued":
      return inThread(event.threadId, (thread) => {
        const { messageId: id, text, context, mode, label } = event;
        // A message starts out as not held, even when "QueueHeld" has marked those before it: that
        // event marks just the ones waiting at its time.
        const message = {
          id,
          text,
          ...(context && { context }),
          ...(mode && { mode }),
          ...(label && { label }),
          held: false,
          at,
        };
        return { ...thread, queued: [...(thread.queued ?? []), message] };
      });
    case "MessageUnqueued":
      return inThread(event.threadId, (thread) => ({
        ...thread,
        queued: (thread.queued ?? []).filter((message) => message.id !== event.messageId),
      }));
    case "QueueHeld":
      return inThread(event.threadId, (thread) => ({
        ...thread,
        queued: (thread.queued ?? []).map((message) => ({ ...message, held: true })),
      }));
    case "MessageAdded":
      return inThread(event.threadId, (thread) => {
        const { messageId: id, role, text, context, mode, starts, label } = event;
        const timeline = copies.timeline(thread.items);
        // The card from "NextStepsProposed" is marked as started by the first message that takes
        // it up. A later message keeps the earlier mark, and one in "plan" mode sets none, so the
        // card can still be started after it.
        if (role === "user" && starts && mode && mode !== "plan")
          timeline.change("next-steps", (card) =>
            card.id === starts && card.started === null ? { ...card, started: mode } : card,
          );
        timeline.add({
          kind: "message",
          id,
          role,
          text,
          ...(context && { context }),
          ...(mode && { mode }),
          ...(label && { label }),
          at,
        });
        return { ...thread, items: timeline.items };
      });
    case "TurnStarted":
      return inThread(event.threadId, (thread) => ({ ...thread, runningTurn: event.turnId, runningSince: at }));
    case "TurnBaseRecorded":
      return inThread(event.threadId, (thread) => {
        const { turnId, commit: base, tree } = event;
        // The steps start empty, and "StepRecorded" adds its commits to them. A tree of null is
        // kept as such, apart from an event that has no tree at all.
        const turn = { base, steps: [], ...(tree !== undefined && { baseTree: tree }) };
        return { ...thread, turns: copies.with(thread.turns, turnId, turn) };
      });
    case "TurnEnded":
      // That a hub starts is no activity of the chat.
      return updateThread(state, event.threadId, event.heardAt ?? at, (thread) => {
        const { turnId, status, error, limit, heardAt, unsent } = event;
        const timeline = copies.timeline(thread.items);
        timeline.stopTools();
        const more = {
          ...(error && { error }),
          ...(limit && { limit }),
          ...(heardAt !== undefined && { heardAt }),
          ...(unsent && { unsent }),
        };
        timeline.add({ kind: "turn-end", turnId, status, ...more, at });
        // Only the end of the running turn makes the chat idle. If turn B already runs when the
        // end of turn A arrives, the end is shown in the timeline but B goes on running.
        const idle = thread.runningTurn === turnId && { runningTurn: null, runningSince: null };
        return { ...thread, ...idle, items: timeline.items };
      });

    case "ToolStarted":
      return inThread(event.threadId, (thread) => {
        const { toolId: id, name, input, doing } = event;
        return withItem(thread, { kind: "tool", id, name, input, state: "running", ...(doing && { doing }), at });
      });
    case "ToolEnded":
      return inThread(event.threadId, (thread) => {
        const timeline = copies.timeline(thread.items);
        timeline.endTools(event.toolId, event.ok, event);
        return { ...thread, items: timeline.items };
      });
    case "UsageRecorded":
      return inThread(event.threadId, (thread) => ({ ...thread, usage: addUsage(thread.usage, event.usage) }));
    case "TodosUpdated":
      return inThread(event.threadId, (thread) => {
        const { items, turnId } = event;
        const todoTurns = turnId && { todoTurns: copies.with(thread.todoTurns, turnId, items) };
        return { ...thread, todos: { items, turnId, at }, ...todoTurns };
      });
    case "AgentPointed":
      return inThread(event.threadId, (thread) =>
        withItem(thread, { kind: "pointer", targets: event.targets, caption: event.caption, at }),
      );
    case "NextStepsProposed":
      // The id is made from the event's `seq`, as are those of the other cards below. It comes out
      // the same wherever the log is folded, so a later message can name this card in `starts`.
      return inThread(event.threadId, (thread) =>
        withItem(thread, {
          kind: "next-steps",
          id: `steps-${seq}`,
          turnId: event.turnId,
          summary: event.summary,
          steps: event.steps,
          assumptions: event.assumptions ?? [],
          mode: event.mode,
          blockers: event.blockers,
          started: null,
          at,
        }),
      );
    case "GateNotice":
      return inThread(event.threadId, (thread) => {
        // The event's `kind` is renamed to `tone`, because `kind` on an item tells what sort of
        // item it is.
        const { kind: tone, text, files, cutOff } = event;
        return withItem(thread, { kind: "notice", tone, text, files, ...(cutOff && { cutOff }), at });
      });

    case "StepRecorded": {
      const { threadId, counts } = event;
      const step = { ...stepOf(event.step), at: event.at };
      // The chat is looked up ahead of the change because its `projectId` is needed for the second
      // half, where the project moves to the step's version. An unknown chat leaves both alone.
      const thread = entryOf(state.threads, threadId);
      if (!thread) return state;
      const next = inThread(threadId, (thread) => {
        const { turns } = thread;
        // A step may come after its turn has ended; then the event names the turn. Otherwise it
        // belongs to the one that runs.
        const turnId = event.turnId ?? thread.runningTurn;
        const turn = turnId && entryOf(turns, turnId);
        // The turn keeps only the commit, and the chat's `steps` the whole step. `withoutEdit`
        // finds the step again by that commit. Where no turn is known, `steps` is empty and the
        // turns stay unchanged below.
        const steps = turn && copies.added(turn.steps, step.commit);
        const timeline = copies.timeline(thread.items);
        if (step.toolId !== null) {
          // The end of a turn that is named took it for a call that did nothing.
          if (event.turnId) timeline.endTools(step.toolId, true);
          else if (ownFiles([step]).length > 0) timeline.toolMade(step.toolId);
        }
        // The order matters. `countOthers` first notes that others changed the board, and
        // `countChecks` then books the gap since the last check to them. The other way round, the
        // last figure would be replaced before the gap was taken, and the others' share would be
        // lost. `items` follows the spread so that the timeline changed above wins.
        return {
          ...countChecks(countOthers(thread, step, copies), counts, copies, false),
          items: timeline.items,
          steps: copies.added(thread.steps, step),
          turns: steps ? copies.with(turns, turnId, { ...turn, steps }) : turns,
        };
      });
      // A recorded step clears a history error that this same chat had. An error from another
      // chat, or from none, stays until an event that answers it. A step without a tree leaves the
      // project's version as it was.
      return updateProject(
        next,
        thread.projectId,
        (project) => ({
          ...project,
          ...(step.tree && movedTo(project, step.tree, step.commit)),
          historyError: project.historyError?.threadId === threadId ? null : project.historyError,
        }),
        copies,
      );
    }
    case "HistoryFailed":
      return inProject(event.projectId, (project) => ({
        ...project,
        historyError: { error: event.error, threadId: event.threadId, at },
      }));
    case "HistoryWorks":
      return inProject(event.projectId, (project) => ({ ...project, historyError: null }));
    case "DesignObserved":
      // The project moves to the observed tree in either case. A change made outside is kept only
      // if there is a commit, since that becomes its `after`.
      return inProject(event.projectId, (project) => ({
        ...project,
        ...movedTo(project, event.tree, event.commit),
        ...(event.outside &&
          event.commit &&
          withOutside(project, { at, tree: event.tree, ...event.outside }, event.commit)),
      }));
    case "WrittenOverKicad":
      return inProject(event.projectId, (project) => {
        const { before, after, open, lost, bare, anew, back, gone } = event;
        // An entry is known by its `after`. A later event for the same version replaces the entry,
        // and takes it off the list once nothing is open or lost any more.
        const others = (project.overKicad ?? []).filter((change) => change.after !== after);
        const isOver = open.length + lost.length === 0;
        const more = { ...(bare && { bare }), ...(anew && { anew }), ...(back && { back }), ...(gone && { gone }) };
        const made = { before, after, open, lost, ...more };
        return { ...project, overKicad: isOver ? others : [...others, made] };
      });
    case "BoardLeftApart":
      return inProject(event.projectId, (project) => {
        const { after, parts } = event;
        // As above, `after` is the key: a new event replaces what was left apart for that version,
        // and one with no parts removes it.
        const others = (project.apart ?? []).filter((left) => left.after !== after);
        return { ...project, apart: parts.length > 0 ? [...others, { after, parts }] : others };
      });
    case "DesignRestored":
      return inProject(event.projectId, (project) => {
        const { to, toAt, before, after, files, threadId, beforeTree, afterTree, undo, undid, kept, items } = event;
        const { undidAt, uuids, leftOf, unmoved, about, followed, covered, tried } = event;
        // `undo` and the two trees get a definite value even where the event lacks them, false and
        // null. The other details are left out when empty, so a reader has to treat them as
        // optional.
        const restore = {
          to,
          ...(toAt && { toAt }),
          before,
          after,
          files,
          threadId,
          at,
          beforeTree: beforeTree ?? null,
          afterTree: afterTree ?? null,
          undo: undo === true,
          ...(undid && { undid }),
          ...(undidAt && { undidAt }),
          ...(kept && { kept }),
          ...(items && { items }),
          ...(uuids && { uuids }),
          ...(leftOf && { leftOf }),
          ...(unmoved && { unmoved }),
          ...(about && { about }),
          ...(followed && { followed }),
          ...(covered && { covered }),
          ...(tried && { tried }),
        };
        // `before` is passed to `movedTo`, so the version restored from becomes `previous`,
        // whatever the project took for its current one. An event without `afterTree` changes no
        // version, while null is taken over as a tree that isn't known. Any history error is
        // cleared, whichever chat it came from.
        return {
          ...project,
          restores: copies.added(project.restores, restore),
          ...(afterTree !== undefined && movedTo(project, afterTree, after, before)),
          historyError: null,
        };
      });
    case "CheckpointCreated":
      return inProject(event.projectId, (project) => {
        const { checkpointId: id, name, commit, tree, brief, layout } = event;
        // `brief` and `layout` are compared with undefined and not tested for truth, so that a
        // null told by the event is kept and can be told from an event that says nothing of them.
        const checkpoint = {
          id,
          name,
          commit,
          at,
          ...(tree && { tree }),
          ...(brief !== undefined && { brief }),
          ...(layout !== undefined && { layout }),
        };
        // A checkpoint with a known id takes the old one's place and goes to the end of the list.
        // Of the history errors it clears those that belong to no chat; "StepRecorded" clears a
        // chat's own.
        return {
          ...project,
          checkpoints: [...project.checkpoints.filter((known) => known.id !== id), checkpoint],
          historyError: project.historyError?.threadId === null ? null : project.historyError,
        };
      });
    case "CheckpointRemoved":
      return inProject(event.projectId, (project) => ({
        ...project,
        checkpoints: project.checkpoints.filter((checkpoint) => checkpoint.id !== event.checkpointId),
      }));

    case "DesignEdited":
      return inThread(event.threadId, (thread) => {
        const board = event.files.some(isBoard);
        // Once the board has been edited without a check, `stale` stays true through further
        // edits, even checked ones, until counts arrive. An edit of other files alone doesn't set
        // it.
        const edited = (turn: DesignTurnCounts): DesignTurnCounts => ({
          ...turn,
          changes: turn.changes + 1,
          board: turn.board || board,
          stale: turn.stale || (board && event.checked !== true),
        });
        // The edit is counted first and the check after it, as `withChecks` takes `stale` away
        // again. With no counts in the event, the mark set by the edit stands.
        return countChecks(countDesign(thread, copies, false, edited, event.turnId), event.counts, copies, false);
      });
    case "EditTakenBack":
      return inThread(event.threadId, (thread) => withoutEdit(thread, event, copies));
    case "BoardChecked":
      return inThread(event.threadId, (thread) => countChecks(thread, event.counts, copies, false));
    case "PcbEdited":
      // An edit always counts as one of the board here. Staged and without counts it makes the
      // turn's figures stale; written and without counts it leaves them alone, as "DesignEdited"
      // deals with those. The card keeps the `open` pair so that "DraftChecked" can replace it
      // later.
      return inThread(event.threadId, (thread) =>
        withItem(countChecks(thread, countsOf(event, true), copies, event.inDraft), {
          kind: "pcb-step",
          id: `pcb-${seq}`,
          turnId: event.turnId,
          ops: event.ops,
          readback: event.readback,
          drc: event.drc,
          ...(event.counts && { open: event.counts.open }),
          summary: event.summary,
          kicad: event.kicad,
          inDraft: event.inDraft,
          projectId: event.projectId,
          step: event.step ?? null,
          at,
        }),
      );
    case "DesignApplied": {
      const { label, before, after, files } = event;
      // Without a version before it, the change isn't listed among the project's `applies`.
      if (!before) return state;
      return inProject(event.projectId, (project) => ({
        ...project,
        ...madeFrom(project, before, after),
        applies: copies.added(project.applies, { label, before, ...(after && { after }), files, at }),
      }));
    }
    case "ChangeCutOff": {
      const { before, files, threadId, again } = event;
      // The time of the event serves as the key of the entry: "ChangeMended" names it in its
      // `cutOff` to take the entry off the list.
      const change = { before, files, ...(threadId && { threadId }), ...(again && { again }), at };
      return inProject(event.projectId, (project) => ({ ...project, cutOff: copies.added(project.cutOff, change) }));
    }
    case "ChangeMended":
      return inProject(event.projectId, (project) => ({
        ...project,
        cutOff: (project.cutOff ?? []).filter((change) => change.at !== event.cutOff),
      }));
    case "PartMade":
      return inThread(event.threadId, (thread) => {
        const { partId, name, footprint, checks, summary } = event;
        return withItem(thread, { kind: "part", partId, name, footprint, checks, summary, saved: null, at });
      });
    case "PartSaved":
      return inThread(event.threadId, (thread) => {
        const { partId, symbol, footprint, inDraft } = event;
        const timeline = copies.timeline(thread.items);
        // One that was written has just been recorded as the chat's step, unless that failed
        // or the library had it already.
        const step = inDraft ? undefined : thread.steps.at(-1);
        // The last step is this part's only if it wrote a symbol library. If it didn't, it belongs
        // to something earlier, and the card is marked as saved without a `made`, as it also is
        // when the step has no parent.
        const isIt = step?.files.some((file) => file.path.endsWith(".kicad_sym"));
        const made = isIt && step?.parent && { made: { before: step.parent, after: step.commit, at } };
        timeline.change("part", (part) =>
          part.partId === partId ? { ...part, saved: { symbol, footprint, inDraft, ...made } } : part,
        );
        return { ...thread, items: timeline.items };
      });
    case "PartSwapped": {
      const { swap, files, inDraft, before, after } = event;
      // In a chat, the swap becomes a card of its timeline and counts for the running turn.
      // Without a chat it goes to the project's own `swaps`, where it needs the version before it.
      if (event.threadId)
        return inThread(event.threadId, (thread) => {
          // A swap that was written has just been recorded as the chat's step.
          const before = !inDraft && thread.steps.at(-1)?.parent;
          const item = { kind: "swap" as const, swap, files, inDraft, ...(before && { before }), at };
          // A staged swap without counts makes the figures stale only if it touches a board file.
          // A swap in the schematic alone leaves them as they are.
          return withItem(countChecks(thread, countsOf(event, files.some(isBoard)), copies, inDraft), item);
        });
      if (!before) return state;
      return inProject(event.projectId, (project) => ({
        ...project,
        ...madeFrom(project, before, after),
        swaps: copies.added(project.swaps, {
          ref: swap.ref,
          refs: swap.refs,
          to: newIn(swap),
          before,
          ...(after && { after }),
          files,
          at,
        }),
      }));
    }

    case "DraftChanged":
      return inThread(event.threadId, (thread) => {
        const { base, head, files, beside, targets, summary, held, toolId } = event;
        const timeline = copies.timeline(thread.items);
        if (toolId !== undefined) timeline.toolMade(toolId);
        const board = files.some((file) => isBoard(file.path));
        // As a staged change, the first one of a turn also puts the turn's earlier counts aside in
        // `unstaged`. `closeStaged` goes back to them if the draft is discarded.
        const counted = countDesign(thread, copies, true, (turn) => ({
          ...turn,
          changes: turn.changes + 1,
          board: turn.board || board,
        }));
        const old = thread.draft;
        // The note and the simulation runs carry over from the old draft; `differs` doesn't, as it
        // was said of the old content. Of what was held, the reason and place carry over while the
        // files are the event's. An event that holds nothing drops all of `held`.
        const draft: DraftState = {
          base,
          head,
          files,
          ...(beside && { beside }),
          ...(targets && { targets }),
          summary,
          note: old?.note ?? null,
          at,
          ...(old?.runs && { runs: old.runs }),
          ...(held && { held: { blocked: null, ...old?.held, files: held } }),
        };
        return { ...counted, items: timeline.items, draft };
      });
    case "DraftBlocked":
      return inThread(event.threadId, (thread) => {
        const { draft } = thread;
        if (!draft) return thread;
        const { reason: blocked, where } = event;
        // With nothing held back, the reason is told of the draft as a whole, in `differs`.
        // Otherwise it goes with the held files.
        if (!draft.held) return { ...thread, draft: { ...draft, differs: blocked } };
        // Once true, `asked` stays true: a block that names a place sets it, and a later one
        // without a place drops `where` but keeps `asked`.
        const asked = (where || draft.held.asked) && ({ asked: true } as const);
        const held = { files: draft.held.files, blocked, ...(where && { where }), ...asked };
        return { ...thread, draft: { ...draft, held } };
      });
    case "DraftNoted":
      return inThread(event.threadId, (thread) => ({
        ...thread,
        draft: thread.draft && { ...thread.draft, note: event.note },
      }));
    case "DraftChecked":
      return inThread(event.threadId, (thread) => {
        // A copy, because `shift` below takes entries away and the event must stay as it is in the
        // log.
        const steps = [...event.steps];
        const timeline = copies.timeline(thread.items);
        // Each edit still open in the draft takes the next result of the event, one after another.
        // Edits that are written or closed use none up, so the pairing doesn't slip.
        timeline.change("pcb-step", (edit) => {
          if (!edit.inDraft || edit.closed) return edit;
          // The old `open` goes even if no new one comes. With fewer results than edits, `shift`
          // gives undefined, and the edit is left without a figure instead of with an outdated
          // one.
          const { open: _, ...rest } = edit;
          return { ...rest, ...steps.shift() };
        });
        const designTurns = thread.designTurns && recountStaged(thread.designTurns, event.counts);
        return { ...thread, items: timeline.items, ...(designTurns && { designTurns }) };
      });
    case "DraftClosed": {
      const { threadId, outcome, files, before, step, held, left, already, fullLists } = event;
      const thread = entryOf(state.threads, threadId);
      if (!thread) return state;
      const next = inThread(threadId, (thread) => {
        const timeline = copies.timeline(thread.items);
        // Only cards of this draft are closed: those of earlier drafts have their outcome already
        // and keep it.
        timeline.change("swap", (swap) => (swap.inDraft && !swap.closed ? { ...swap, closed: outcome } : swap));
        timeline.change("pcb-step", (edit) => (edit.inDraft && !edit.closed ? { ...edit, closed: outcome } : edit));
        timeline.change("part", (part) => {
          // A part saved in the draft becomes one saved in the design when approved. Otherwise
          // `saved` returns to null, as it was before "PartSaved".
          if (!part.saved?.inDraft) return part;
          const made = before && step && { made: { before, after: step, at } };
          return { ...part, saved: outcome === "approved" ? { ...part.saved, inDraft: false, ...made } : null };
        });
        // `beside` is read from the draft here, which is still there: the chat loses it only in
        // the object returned below.
        timeline.add({
          kind: "draft",
          outcome,
          files,
          ...(thread.draft?.beside && { beside: thread.draft.beside }),
          before,
          step,
          ...(held && { held }),
          ...(left && { left }),
          ...(already !== undefined && { already }),
          ...(fullLists && { fullLists }),
          at,
        });
        const designTurns = thread.designTurns && closeStaged(thread.designTurns, outcome === "approved");
        return { ...thread, draft: null, items: timeline.items, ...(designTurns && { designTurns }) };
      });
      // The project follows the chat because the version made and the comments belong to it.
      // `previous` is set only if the project already stands at this step's version.
      return updateProject(
        next,
        thread.projectId,
        (project) => ({
          ...project,
          ...madeFrom(project, before, step),
          comments: closeComments(project.comments, threadId, outcome === "approved"),
        }),
        copies,
      );
    }

    case "CommentAdded":
      return inProject(event.projectId, (project) => {
        const { commentId: id, anchor, text, author, draft } = event;
        const comment = { id, anchor, text, author, at, draft: draft ?? null, resolved: null };
        return { ...project, comments: copies.added(project.comments, comment) };
      });
    case "CommentResolved":
      return inProject(event.projectId, (project) => {
        const { commentId, by, note, draft } = event;
        // Null opens the comment again. A `draft` says that the answer depends on that chat's
        // pending changes, and `closeComments` settles it when they are closed.
        const resolved = event.resolved ? { by, note, at, draft: draft ?? null } : null;
        return {
          ...project,
          comments: project.comments.map((comment) => (comment.id === commentId ? { ...comment, resolved } : comment)),
        };
      });
    case "CommentRemoved":
      return inProject(event.projectId, (project) => ({
        ...project,
        comments: project.comments.filter((comment) => comment.id !== event.commentId),
      }));

    case "PartsRenumbered":
      return foldNewNames(state, event, copies);

    case "BriefChanged":
      return foldBrief(state, event, copies);
    case "LayoutChanged":
      return foldLayout(state, event, copies);
    case "SimChanged":
      return foldSim(state, event, copies);
    case "BriefUnreadable":
    case "LayoutUnreadable":
    case "SimUnreadable": {
      // Only this one mark is added to the document's card. The rest of it, with what could last
      // be read, stays.
      const invalid = { error: event.error, line: event.line, at };
      return updateCard(state, event, documentOf(event.type), (card) => ({ ...card, invalid }), copies);
    }
    case "BriefMarkdownEdited":
    case "LayoutMarkdownEdited":
    case "SimMarkdownEdited": {
      const mdEdited = { commit: event.commit, at };
      return updateCard(state, event, documentOf(event.type), (card) => ({ ...card, mdEdited }), copies);
    }
    case "LayoutPhaseProposed":
      // The proposal leaves no trace in the state beyond `seq` and lags.
      return state;

    case "SimRan": {
      const { threadId, turnId, projectId, benchId, benchName, run, drafted, overtaken } = event;
      // Keeps one run for each bench, the latest. An overtaken run doesn't replace the one that is
      // there, though it still gets its card in the chat.
      const withRun = <Of extends { runs?: ById<SimRunSummary> }>(of: Of): Of =>
        overtaken ? of : { ...of, runs: copies.with(of.runs, benchId, run) };
      // A run on drafted files must not pass for one of the design, so the project's card stays
      // and the run goes to the chat's draft below. If that draft has closed meanwhile, the
      // timeline alone has the run.
      const next = updateCard(state, event, "sim", (card) => (drafted ? card : withRun(card)), copies);
      if (!threadId) return next;
      return updateThread(
        next,
        threadId,
        at,
        (thread) => ({
          ...withItem(thread, { kind: "sim", id: `sim-${seq}`, turnId, projectId, benchId, benchName, run, at }),
          ...(drafted && thread.draft && { draft: withRun(thread.draft) }),
        }),
        copies,
      );
    }
    case "ThermalRan":
      return inThread(event.threadId, (thread) => {
        const { turnId, projectId, run } = event;
        return withItem(thread, { kind: "thermal", id: `thermal-${seq}`, turnId, projectId, run, at });
      });
    case "EmRan":
      return inThread(event.threadId, (thread) => {
        const { turnId, projectId, setupId, card } = event;
        return withItem(thread, { kind: "rf", id: `rf-${seq}`, turnId, projectId, setupId, card, at });
      });
    case "PanelBuilt": {
      // A new build leaves the saved one as it is. After build 7 with 5 saved, the panel is {
      // build: 7, saved: 5 }, which tells that the newest isn't saved.
      const next = inProject(event.projectId, (project) => ({
        ...project,
        panel: { build: event.buildId, saved: project.panel?.saved ?? null, at },
      }));
      return foldFabCard(next, event, copies);
    }
    case "PanelSaved": {
      // Saving doesn't set the newest build back: if 7 was built last and 5 is saved, `build`
      // stays 7. The saved one stands in only where no build is known.
      const next = inProject(event.projectId, (project) => ({
        ...project,
        panel: { build: project.panel?.build ?? event.buildId, saved: event.buildId, at },
      }));
      return foldFabCard(next, event, copies);
    }
    case "FabOutputsWritten": {
      const { target, preview } = event;
      // A preview is no order, so the project isn't marked as `ordered` for it; the card gets the
      // event either way.
      const ordered = (project: ProjectState) => ({ ...project, ordered: { target, at } });
      return foldFabCard(preview ? state : inProject(event.projectId, ordered), event, copies);
    }

    default:
      // A newer hub's event: nothing to us. Every type of our own has its case above, or this does not compile.
      event satisfies never;
      return state;
  }
}

type Versions = Pick<ProjectState, "tree" | "version" | "previous">;

/** @param before the version that the design was changed from, where the event tells */
function movedTo(
  { tree: was, version = null, previous = null }: ProjectState,
  tree: string | null,
  commit: string | null = null,
  before?: string | null,
): Versions {
  // Null counts as told, and then `previous` becomes null. Only undefined leads to the comparison
  // of trees below.
  if (before !== undefined) return { tree, version: commit, previous: before };
  // The same tree under a new commit is no new version. At tree A with version c1 and previous c0,
  // an event with A and c2 changes nothing, whereas B and c2 give version c2 and previous c1. If
  // no version was known, the same tree still takes the commit.
  return tree === was ? { tree, version: version ?? commit, previous } : { tree, version: commit, previous: version };
}

/** What was saved just before a change may not have been told as a version of its own. */
const madeFrom = ({ version }: ProjectState, before: string | null, after: string | null | undefined) =>
  before && after && after === version ? { previous: before } : {};

/**
 * Days of work, with a save every few minutes: what is no longer among them has lost its Undo. Each may be
 * as large as a whole library.
 */
const MAX_OUTSIDE = 1000;

/** The changes made outside with one more, which may be an earlier one that goes on. */
function withOutside(
  { outside = [] }: ProjectState,
  { before, files, at, tree, maybe, tookBack, tookAll }: Omit<ProjectOutside, "after">,
  after: string,
): Pick<ProjectState, "outside" | "outsideGone"> {
  // A change that starts from the same version is the earlier one going on. From c1 to c2 and then
  // from c1 to c3 makes one entry, c1 to c3.
  const earlier = outside.find((change) => change.before === before);
  const others = outside.filter((change) => change !== earlier);
  // No files differ any more, so the earlier entry goes and none takes its place.
  if (files.length === 0) return { outside: others };
  // Whom it may come from is remembered when a later event of the same change doesn't say so.
  // `tookBack` and `tookAll` aren't carried over in this way.
  const by = maybe ?? earlier?.maybe;
  // An older event names only one.
  const more = {
    ...(by && { maybe: by }),
    ...(tookBack && { tookBack: [tookBack].flat() }),
    ...(tookAll && { tookAll }),
  };
  // A change that goes on moves to the end of the list but keeps the time at which it began.
  const all = [...others, { before, after, files, at: earlier?.at ?? at, tree, ...more }];
  // The newest entry that no longer fits. With 1001 entries, index -1001 is the first, which
  // `slice` drops; with 1000 or fewer there is none, and the project keeps the `outsideGone` it
  // had.
  const gone = all.at(-MAX_OUTSIDE - 1);
  return { outside: all.slice(-MAX_OUTSIDE), ...(gone && { outsideGone: gone.at }) };
}

/** A stored step. For a time `unsure` was told as `open`. */
function stepOf(step: Step): Step {
  // The old name is taken out as the new one is set, so the rest of the code has to know `unsure`
  // alone.
  const named = ({ open, ...other }: OthersFile & { open?: true }): OthersFile =>
    open ? { ...other, unsure: true } : other;
  return step.others ? { ...step, others: step.others.map(named) } : step;
}

/**
 * The newest renumberings that a project remembers; older ones fall off the front of its list.
 */
const MAX_RENUMBERED = 50;

/** Items of the layout plan that go by their part's reference, or by that in small letters. */
const BY_PART: ReadonlySet<string> = new Set(["anchor", "passive", "edge", "region"]);

/** Comments, chats and what these did to the layout plan stay with their parts. */
function foldNewNames(state: HubState, event: HubEvent<"PartsRenumbered">, copies: Copies): HubState {
  const { projectId, parts, nets, at, behind = 0 } = event;
  const savedAt = event.savedAt + behind;
  const [partNames, netNames] = [new Map(parts), new Map(nets)];
  // Each name is looked up once among the old ones, so two parts that trade names come out right:
  // with R1 to R2 and R2 to R1, neither is renamed twice. In `via` only the text before the first
  // dot is a part: "U1.3" becomes "U7.3" when U1 is now U7. Names without a new one stay.
  const now = <Anchor extends { ref?: string; net?: string; via?: string }>(anchor: Anchor): Anchor => {
    const { ref, net, via } = anchor;
    const part = via?.split(".")[0];
    return {
      ...anchor,
      ...(ref !== undefined && { ref: partNames.get(ref) ?? ref }),
      ...(net !== undefined && { net: netNames.get(net) ?? net }),
      ...(via !== undefined && { via: `${partNames.get(part!) ?? part}${via.slice(part!.length)}` }),
    };
  };
  // Holds each pair as written and in small letters, R1 to R2 and r1 to r2. The pairs as written
  // come last, so they win where both forms have the same key.
  const ids = new Map([...parts.map(([was, is]) => [was.toLowerCase(), is.toLowerCase()] as const), ...parts]);
  const renamed = ([turnId, turn]: [string, DocTurn]): [string, DocTurn] => {
    // The key of an item contains its id, so the whole record is built anew. Items of other kinds
    // keep their id even if it looks like a part's. The new id goes into the label through a
    // function, because `replace` would read a "$" in a plain string as a pattern.
    const items = Object.values(turn.items).map((item) => {
      const id = (BY_PART.has(item.kind) && ids.get(item.id)) || item.id;
      return [`${item.kind}:${id}`, { ...item, id, label: item.label.replace(item.id, () => id) }];
    });
    return [turnId, { ...turn, items: Object.fromEntries(items) }];
  };
  let { threads } = state;
  // The loop walks the list as it was at the start, so `threads` may be replaced meanwhile. The
  // chats are written directly and not through `inThread`: being renumbered is no activity, and
  // their time stays.
  for (const thread of Object.values(threads))
    if (thread.projectId === projectId && (thread.anchor || thread.layoutTurns))
      threads = copies.with(threads, thread.id, {
        ...thread,
        ...(thread.anchor && { anchor: now(thread.anchor) }),
        ...(thread.layoutTurns && {
          layoutTurns: Object.fromEntries(Object.entries(thread.layoutTurns).map(renamed)),
        }),
      });
  return updateProject(
    { ...state, threads },
    projectId,
    (project) => ({
      ...project,
      comments: project.comments.map((comment) => ({ ...comment, anchor: now(comment.anchor) })),
      renumbered: [...(project.renumbered ?? []), { parts, nets, savedAt, at }].slice(-MAX_RENUMBERED),
    }),
    copies,
  );
}

/**
 * Boards are told by the ending of the path alone; the counts of checks and the `stale` marks hang
 * on this.
 */
const isBoard = (path: string): boolean => path.endsWith(".kicad_pcb");

const documentOf = (type: `${"Brief" | "Layout" | "Sim"}${string}`): "brief" | "layout" | "sim" =>
  type.startsWith("Brief") ? "brief" : type.startsWith("Layout") ? "layout" : "sim";

function withoutHeld({ held: _, ...draft }: DraftState): DraftState {
  return draft;
}

/** Counts what a turn does to the design, usually the running one; between turns there is nothing to count for. */
function countDesign(
  thread: ThreadState,
  copies: Copies,
  isStaged: boolean,
  change: (turn: DesignTurnCounts) => DesignTurnCounts,
  turnId = thread.runningTurn,
): ThreadState {
  // `change` gets the turn's counts, or zeros for its first change, and must return a whole
  // record. Null in `drc` and `open` means never checked, which is not the same as no violations.
  const { designTurns } = thread;
  if (!turnId) return thread;
  const was = entryOf(designTurns, turnId);
  const turn = was ?? { changes: 0, board: false, drc: null, open: null, stale: false };
  // Taken once, at the first staged change; later ones find it set and leave it. Null says that
  // the turn had no counts before, and an absent `unstaged` that nothing of it is staged.
  const unstaged = isStaged && turn.unstaged === undefined && { unstaged: was ?? null };
  return { ...thread, designTurns: copies.with(designTurns, turnId, { ...change(turn), ...unstaged }) };
}

/** Forgets what was told of a turn's edit since its last version. */
function withoutEdit(
  thread: ThreadState,
  { turnId, changes }: { turnId: string; changes: number },
  copies: Copies,
): ThreadState {
  // What came after the turn's last version is the edit in question. If the turn has none yet,
  // `since` is 0 and all its board edits qualify.
  const last = entryOf(thread.turns, turnId)?.steps.at(-1);
  const since = thread.steps.findLast(({ commit }) => commit === last)?.at ?? 0;
  const was = entryOf(thread.designTurns, turnId);
  // An edit may have been told as a count, as a card, or both. If neither is found, the turn's
  // counts stay untouched.
  let isTold = was !== undefined && was.changes > changes;
  const timeline = copies.timeline(thread.items);
  timeline.change("pcb-step", (step) => {
    if (step.turnId !== turnId || step.inDraft || step.at <= since) return step;
    isTold = true;
    return { ...step, closed: "discarded" };
  });
  // `changes` is set to the number that the event gives and not lowered by one, so folding it on
  // counts that are already right does no harm. The figures of the last check may include the lost
  // edit, so a turn that touched the board becomes stale.
  const turn = was && isTold && { ...was, changes, stale: was.board };
  return {
    ...thread,
    items: timeline.items,
    ...(turn && { designTurns: copies.with(thread.designTurns, turnId, turn) }),
  };
}

/** What was counted of staged changes stays once they are approved, and goes with them. */
function closeStaged(turns: ById<DesignTurnCounts>, isApproved: boolean): ById<DesignTurnCounts> {
  // A turn with nothing staged passes through. With 5 changes of which 2 came before the draft,
  // approval keeps the 5 and notes 3 as `approved`. Discarding brings back the record of the 2,
  // and a turn that had none before the draft disappears.
  const left = Object.entries(turns).flatMap(([turnId, turn]): [string, DesignTurnCounts][] => {
    const { unstaged, ...all } = turn;
    if (unstaged === undefined) return [[turnId, turn]];
    const approved = turn.changes - (unstaged?.changes ?? 0);
    if (isApproved) return [[turnId, { ...all, wasStaged: true, approved }]];
    return unstaged ? [[turnId, unstaged]] : [];
  });
  return Object.fromEntries(left);
}

/** What was counted as changes were staged gives way to what they do to the board as others have changed it since. */
function recountStaged(turns: ById<DesignTurnCounts>, counts: BoardCheckCounts | null): ById<DesignTurnCounts> {
  const KINDS = ["drc", "open"] as const;
  // The turns whose figures moved while changes were staged. The pairs are compared as text, [2,
  // 5] as "2,5", since two arrays with the same numbers aren't equal to each other.
  const counted = Object.entries(turns).filter(
    ([, turn]) => turn.unstaged !== undefined && KINDS.some((kind) => `${turn[kind]}` !== `${turn.unstaged?.[kind]}`),
  );
  // What the staged changes added by the old counts. With a pair of [4, 9] and 6 as the end before
  // staging, a turn adds 3; without an earlier figure it adds 5, from its own start.
  const added = (kind: "drc" | "open") =>
    counted.reduce((sum, [, turn]) => {
      const [start, end] = turn[kind] ?? [0, 0];
      return sum + end - (turn.unstaged?.[kind]?.[1] ?? start);
    }, 0);
  const isAlike = counts && KINDS.every((kind) => added(kind) === counts[kind][1] - counts[kind][0]);
  // Several turns whose sum still agrees with the new check keep their figures. A single turn is
  // counted anew all the same, because the start and end of its pair may have moved though the
  // difference didn't.
  if (isAlike && counted.length > 1) return turns;
  const anew = counted.map(([turnId, turn]): [string, DesignTurnCounts] => {
    // Of several replies, nobody knows which does how much of it there.
    if (!counts || counted.length > 1) return [turnId, { ...turn, stale: true }];
    // Starts again from the counts before staging, and so drops the `others` gathered since, which
    // would be counted twice. With [4, 6] before and [8, 9] now, the turn gets [4, 9], and the 2
    // between 6 and 8 go to others.
    const { others: _, ...all } = turn;
    const { drc = null, open = null, others = { drc: 0, open: 0 } } = turn.unstaged ?? {};
    return [turnId, withChecks({ ...all, drc, open, ...(drc && { others: { ...others, since: true } }) }, counts)];
  });
  return { ...turns, ...Object.fromEntries(anew) };
}

/** Null for a staged change of the board that KiCad couldn't check; `DesignEdited` tells of others. */
const countsOf = ({ counts, inDraft }: { counts?: BoardCheckCounts; inDraft: boolean }, ofBoard: boolean) =>
  counts ?? (inDraft && ofBoard ? null : undefined);

function countChecks(
  thread: ThreadState,
  counts: BoardCheckCounts | null | undefined,
  copies: Copies,
  isStaged: boolean,
): ThreadState {
  // Three cases: undefined says nothing of a check and changes nothing, null tells of one that
  // couldn't be made and marks the figures as stale, and counts replace them.
  if (counts === undefined) return thread;
  return countDesign(thread, copies, isStaged, (turn) =>
    counts ? withChecks(turn, counts) : { ...turn, stale: true },
  );
}

function withChecks(turn: DesignTurnCounts, counts: BoardCheckCounts): DesignTurnCounts {
  // Keeps the start of the turn's first check and takes the end of the latest: [5, 4] followed by
  // [4, 2] gives [5, 2].
  const paired = (first: BeforeAfter | null, now: BeforeAfter): BeforeAfter => [first ? first[0] : now[0], now[1]];
  // What changed between two checks of the turn: after [5, 3], a check of [7, 6] finds 4 more that
  // the turn didn't make. The figure is negative if others mended some.
  const between = (last: BeforeAfter | null, now: BeforeAfter): number => (last ? now[0] - last[1] : 0);
  const { others, drc, open } = turn;
  // The gap is given to others only after `since` was set, and the mark is then taken off, so each
  // gap is booked once. Without the mark `others` stays as it was.
  const meanwhile = others?.since && {
    drc: others.drc + between(drc, counts.drc),
    open: others.open + between(open, counts.open),
    since: false,
  };
  return {
    ...turn,
    drc: paired(drc, counts.drc),
    open: paired(open, counts.open),
    stale: false,
    ...(meanwhile && { others: meanwhile }),
  };
}

function countOthers(thread: ThreadState, { others = [] }: Step, copies: Copies): ThreadState {
  // Others' changes are told apart only once the running turn has a check. Before that there is no
  // end figure to measure from, and the first check starts at whatever they left.
  const isCounted = entryOf(thread.designTurns, thread.runningTurn ?? "")?.drc;
  if (!isCounted || !others.some(({ path }) => isBoard(path))) return thread;
  return countDesign(thread, copies, false, (turn) => ({
    ...turn,
    others: { ...(turn.others ?? { drc: 0, open: 0 }), since: true },
  }));
}

function addUsage(sum: UsageTotals, usage: TurnUsage): UsageTotals {
  // Some agents report the cost of the whole session so far, some that of the turn: a figure below the last one can
  // only be a new count.
  const total = usage.costUsd ?? null;
  const before = sum.reported;
  // With 0.50 reported before, 0.80 adds 0.30; a following 0.20 is lower and counts whole. The
  // same figure again adds nothing. A turn without a cost gives null, which leaves both the sum
  // and `reported` as they were.
  const cost = total !== null && before !== null && total >= before ? total - before : total;
  return {
    turns: sum.turns + 1,
    input: sum.input + usage.input,
    output: sum.output + usage.output,
    cacheRead: sum.cacheRead + usage.cacheRead,
    cacheWrite: sum.cacheWrite + usage.cacheWrite,
    costUsd: cost === null ? sum.costUsd : (sum.costUsd ?? 0) + cost,
    reported: total ?? before,
    last: { ...usage, costUsd: cost },
  };
}

/** What was said about a chat's pending changes goes with them, or stays as said about the design. */
function closeComments(comments: readonly CommentRecord[], threadId: string, approved: boolean): CommentRecord[] {
  // Comments on the draft itself go when it is discarded. All that remain are gone through, as one
  // on the design may have been resolved by the draft.
  return comments
    .filter((comment) => approved || comment.draft !== threadId)
    .map((comment) => {
      const draft = comment.draft === threadId ? null : comment.draft;
      const ours = comment.resolved?.draft === threadId;
      // A comment that the draft resolved stays resolved when approved, now without the tie to the
      // chat. If the draft is discarded, so is the answer, and the comment is open again.
      const resolved =
        ours && comment.resolved ? (approved ? { ...comment.resolved, draft: null } : null) : comment.resolved;
      return { ...comment, draft, resolved };
    });
}

/** The chat whose streaming reply ends with an event: the log has it now, or nothing more comes. */
export const endedReply = (event: EventBody): string | null =>
  event.type === "MessageAdded" || event.type === "ToolStarted" || event.type === "TurnEnded" ? event.threadId : null;

/**
 * What a replaced part has now of symbol and value, as far as they are new, else its new footprint or part number. Many
 * parts are called as their symbol.
 */
function newIn({ from, to, fields, footprint }: SwapView): string {
  // A field that was emptied is no new name for the part, so it is passed over here.
  const changed = fields.filter((field) => field.to && field.to !== field.from);
  const value = changed.find(({ name }) => name === "Value")?.to;
  // The value tells most, unless the symbol's name after the colon is the same: for
  // "Amplifier:LM358" with the value "LM358" the next line gives the symbol alone. The symbol goes
  // before the value only if it is new too.
  if (value && !to.endsWith(`:${value}`)) return joined([from !== to && to, value], ", ");
  if (from !== to) return to;
  if (footprint.to && footprint.to !== footprint.from) return footprint.to;
  // The part number is preferred to whichever other field changed first, and is given with the
  // field's name, as in "MPN X1". If nothing at all is new, the symbol has to do.
  const other = changed.find(({ name }) => name === "MPN") ?? changed[0];
  return other ? `${other.name} ${other.to}` : to;
}
