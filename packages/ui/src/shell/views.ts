// The Schematic and the Layout stage's views, which outlive a visit to another stage, and which chat's staged changes
// they show.

import type { Point } from "@gavrovesk/protocol/point";
import { type DraftState, entryOf, type ThreadState } from "@gavrovesk/protocol/state";
import { useRef, useSyncExternalStore } from "react";
import { type Desk, useKeptOn } from "../desk.js";
import type { Work } from "../history/work.js";
import { useActions, useKeyedState, useOnChange } from "../kit.js";
import { type DesignViewState, newViewState } from "../lib/view-state.js";
import type { StageId } from "../stages/list.js";
import type { ReviewTarget } from "../stages/review/state.js";
import type { ProjectDesign } from "./design.js";
import type { Place } from "./route.js";
import type { Selection } from "./selection.js";

type Change = Partial<DesignViewState>;

/** The design as it is now, not a step or a named version. */
const NOW: Change = { pos: null, checkpoint: null };
/** A comparison marks nothing but what changed. */
const PLACE: Change = { ...NOW, comparing: false, mode: "2d" };

export type DesignViews = ReturnType<typeof useDesignViews>;

export function useDesignViews(
  place: Place,
  { design, board, info, index }: ProjectDesign,
  selection: Selection,
  desk: Desk,
) {
  const { state, projectId, stage, thread, navigate } = place;
  const [sch, setSch] = useKeptOn(desk, "schematic", newViewState);
  const [pcb, setPcb] = useKeptOn(desk, "layout", newViewState);
  const [shownDraft, setShownDraft] = useKeyedState<string | null>(`${projectId} ${thread?.id}`, null);

  const changeBoth = (change: (view: DesignViewState) => Change | false) => {
    for (const set of [setSch, setPcb]) set((view) => ({ ...view, ...change(view) }));
  };
  const go = (onBoard: boolean, change: Change) => {
    (onBoard ? setPcb : setSch)((view) => ({ ...view, ...change }));
    if (change.comparing) desk.ask("camera", { kind: "marked" });
    navigate({ stage: onBoard ? "layout" : "schematic" });
  };
  const look = (onBoard: boolean, change: Change) => {
    selection.uncoverStage();
    go(onBoard, change);
  };
  /** To one of the changed files: on another sheet there would be nothing to see. */
  const turnToSheet = (changed: readonly string[]) => {
    const sheet = changed.find((file) => info?.schematics.includes(file));
    if (sheet) setSch((view) => (changed.includes(view.sheet ?? design?.sch ?? "") ? view : { ...view, sheet }));
  };

  // The views take up the current chat's draft once, follow it while they still show it, and let go of any that is
  // gone.
  const draftChat = entryOf(state.threads, shownDraft ?? "");
  const tracked = useRef<string | null>(null);
  useOnChange(`${thread?.id} ${thread?.draft?.head} ${draftChat?.draft?.head}`, () => {
    const last = tracked.current;
    tracked.current = thread?.draft ? thread.id : null;
    if (thread?.draft && last !== thread.id) turnToSheet(thread.draft.files.map(({ path }) => path));
    if (thread?.draft) changeBoth((view) => (last !== thread.id || showsDraft(view, last)) && draftCompareView(thread));
    const there = [thread, draftChat].flatMap((chat) => (chat?.draft ? chat.id : []));
    changeBoth((view) => isOfDraft(view) && !there.some((id) => showsDraft(view, id)) && WITHOUT_DRAFT);
  });

  // Who asks for a part or a net wants to see it lit. In staged changes it is looked up among them.
  const camera = useSyncExternalStore(desk.subscribe, () => desk.request("camera"));
  useOnChange(camera, () => {
    if (camera && !camera.follows && camera.kind !== "marked")
      changeBoth(({ checkpoint }) => !checkpoint?.startsWith("draft-") && { comparing: false });
  });

  /** Where to show changed files: on the board, unless the person looks at the schematic and that has changed, too. */
  const showsOnBoard = (changed: readonly string[]) => {
    const has = (ending: string) => changed.some((path) => path.endsWith(ending));
    return has(".kicad_pcb") && !(stage === "schematic" && has(".kicad_sch"));
  };

  const actions = useActions({
    showNow: () => changeBoth(() => NOW),
    showBoard: () => look(true, NOW),
    showPlan: () => go(true, { ...PLACE, tool: "plan" }),
    /**
     * @param onBoard for what is to be seen there, not for the changes
     * @param where the files in which something is in their way
     */
    showDraft(threadId: string, onBoard = false, where?: readonly string[]) {
      const chat = entryOf(state.threads, threadId);
      if (!chat?.draft) return;
      setShownDraft(chat.id === thread?.id ? null : chat.id);
      changeBoth(() => ({ ...draftCompareView(chat), ...(!onBoard && { tool: "compare" }) }));
      const files = where?.length ? where : toReview(chat, chat.draft, stage);
      turnToSheet(files);
      if (!onBoard) desk.ask("camera", { kind: "marked" });
      navigate({ stage: onBoard || showsOnBoard(files) ? "layout" : "schematic" });
    },
    /** @param threadId the chat whose staged changes hold them; null for the board as it is */
    showPlaces(threadId: string | null, at: readonly Point[]) {
      if (board && at.length > 0) desk.ask("camera", { kind: "place", file: board, at });
      if (threadId !== null) actions.showDraft(threadId, true);
      look(true, threadId === null ? PLACE : { comparing: false, mode: "2d" });
    },
    /** The design as the work left it, beside what it started from. */
    showWork(chat: ThreadState, work: Work) {
      if (work.shows !== "version") return work.shows === "now" ? actions.showBoard() : actions.showDraft(chat.id);
      const { id, tree, files, compares } = work;
      const isNow = tree !== undefined && tree === entryOf(state.projects, chat.projectId)?.tree;
      turnToSheet(files);
      go(showsOnBoard(files), {
        ...{ pos: null, checkpoint: isNow ? null : id, mode: "2d", comparing: compares },
        ...(compares && { base: `before:${id}`, tool: "compare" }),
      });
    },
    compare(base: DesignViewState["base"], onBoard: boolean, changed: readonly string[]) {
      turnToSheet(changed);
      go(onBoard, { ...NOW, comparing: true, base, linked: true, mode: "2d", tool: "compare" });
    },
    /** Goes to where a check's finding is. */
    openTarget(target: ReviewTarget) {
      // A line that the impedance tab still lights would pass for what the next finding is about.
      const there: Change = { ...PLACE, ...(pcb.tool === "impedance" && { tool: "inspector" }) };
      if (target.kind === "panel") navigate({ stage: "fab" });
      else if (target.kind === "bench") selection.openBench(target.benchId);
      else if (target.kind === "brief") selection.openBrief(target.id, false);
      else if (target.kind === "locate") {
        const { file, x, y, ref, places = [[[x, y] as const]], lineIds, finding } = target;
        selection.pickHere();
        desk.ask("camera", {
          kind: "place",
          file,
          at: places.filter(({ length }) => length === 1).flat(),
          lines: places.filter(({ length }) => length > 1),
          lineIds,
          ref,
          finding,
        });
        if (file.endsWith(".kicad_pcb")) look(true, there);
        else look(false, { ...PLACE, sheet: file, page: index?.parts.get(ref ?? "")?.sheetName ?? null });
      } else if (target.kind === "regions") {
        selection.pickHere(...target.refs.map((ref) => ({ kind: "part", ref }) as const));
        desk.ask("camera", target);
        go(true, there);
      } else if (target.kind === "impedance") {
        selection.pickHere();
        desk.ask("impedance", { net: target.net });
        const { net, at } = target;
        desk.ask("camera", at && board ? { kind: "place", file: board, at: [at] } : { kind: "net", name: net });
        go(true, { ...PLACE, tool: "impedance", impPane: "board" });
      } else if (target.kind === "rf") {
        const { antenna } = target;
        selection.pickHere(index?.parts.has(antenna) ? { kind: "part", ref: antenna } : { kind: "net", name: antenna });
        go(true, { ...PLACE, tool: "rf" });
      } else if (target.kind === "stackup") go(true, { ...NOW, tool: "stackup" });
      else {
        const parts = target.refs.map((ref) => ({ kind: "part", ref }) as const);
        selection.pickHere(...parts, ...target.nets.map((name) => ({ kind: "net", name }) as const));
        go(board !== null, there);
      }
    },
  });

  const onSheet = stage === "schematic" || stage === "nets";
  return {
    sch,
    setSch,
    pcb,
    setPcb,
    thread: draftChat?.draft ? draftChat : thread,
    /** The file that the stage shows. */
    stageFile: design && (stage === "layout" ? design.pcb : onSheet ? (sch.sheet ?? design.sch) : design.pro),
    ...actions,
  };
}

function draftCompareView({ id, draft }: ThreadState): Change {
  const base = `cp:draftbase-${id}` as const;
  return { pos: null, checkpoint: `draft-${id}`, comparing: Boolean(draft?.base), base, linked: true };
}

/**
 * The files of staged changes in which to look first: those in which something is in the way, else the sheets where the
 * board only follows them and is not looked at.
 */
function toReview({ items }: ThreadState, { files, held }: DraftState, stage: StageId): readonly string[] {
  if (held?.where?.length) return held.where;
  const all = files.map(({ path }) => path);
  const sheets = all.filter((path) => path.endsWith(".kicad_sch"));
  const isBoardsOwn = items.some(
    (item) =>
      (item.kind === "pcb-step" || (item.kind === "swap" && item.swap.board !== null)) && item.inDraft && !item.closed,
  );
  return sheets.length > 0 && !isBoardsOwn && stage !== "layout" ? sheets : all;
}

const WITHOUT_DRAFT: Change = { checkpoint: null, comparing: false, base: "start" };

const isOfDraft = ({ checkpoint, base }: DesignViewState): boolean =>
  checkpoint?.startsWith("draft-") === true || base.startsWith("cp:draftbase-");

const showsDraft = (view: DesignViewState, threadId: string): boolean =>
  view.checkpoint === `draft-${threadId}` || view.base === `cp:draftbase-${threadId}`;
