// What the person points at: the part or net in the inspector, and the Brief's items and the benches that they open.

import { lastNamed, namesSince } from "@gavrovesk/protocol/newnames";
import type { MessageContext, ThreadAnchor } from "@gavrovesk/protocol/state";
import { useMemo } from "react";
import { type Desk, type Requests, useKeptOn } from "../desk.js";
import { type Design, useActions, useKeyedState, useOnChange } from "../kit.js";
import { anchorMatches } from "../lib/anchors.js";
import type { PickedItem } from "../stages/inputs.js";
import { type StageId, stageLabel } from "../stages/list.js";
import { attachmentOf, useAttachments } from "./attachments.js";
import { isStageSmall } from "./columns.js";
import type { ProjectDesign } from "./design.js";
import type { Place } from "./route.js";

export type InspectTarget = { kind: "part"; ref: string } | { kind: "net"; name: string };

/** The stages that can show a part or a net. */
const SHOWN_ON: Record<InspectTarget["kind"], readonly StageId[]> = {
  part: ["brief", "parts", "nets", "schematic", "layout", "simulate"],
  net: ["brief", "nets", "schematic", "layout", "simulate"],
};

/** The stage that has to be opened to show it; null when the current one can. */
export function stageFor({ kind }: InspectTarget, stage: StageId, partStage: StageId = "schematic"): StageId | null {
  if (SHOWN_ON[kind].includes(stage)) return null;
  return kind === "part" ? partStage : "nets";
}

export type Selection = ReturnType<typeof useSelection>;

export function useSelection({ project, projectId, stage, navigate }: Place, design: ProjectDesign, desk: Desk) {
  const { index, briefIndex, versions } = design;
  const boardVersion = design.board && versions.board;
  const { all: attachments, attach, attachOnly, followNames, ...attached } = useAttachments(desk, design);
  const [target, setTarget] = useKeptOn<InspectTarget | null>(desk, "inspected", null);
  const [briefMarks, setBriefMarks] = useKeyedState<readonly string[]>(projectId, []);
  const [briefItem, setBriefItem] = useKeyedState<string | null>(projectId, null);
  const [pickedBench, setPickedBench] = useKeyedState<string | null>(projectId, null);
  useOnChange(stage, () => stage !== "brief" && setBriefMarks([]));

  const named = lastNamed(project);
  const [followed, setFollowed] = useKeyedState(project?.id, named);
  useOnChange(named, () => {
    if (!project || named === followed) return;
    setFollowed(named);
    // The inspector stays: a form in it tells that it is about another part now.
    followNames(namesSince(project, followed));
  });

  const inspectHere = (target: InspectTarget, follows = false) => {
    setTarget(target);
    desk.ask("inspector", {});
    desk.ask("camera", { ...(target.kind === "part" ? { kind: "parts", refs: [target.ref] } : target), follows });
  };
  /** @param follows the person did not ask for it */
  const inspectTarget = (target: InspectTarget, partStage?: StageId, follows = false) => {
    inspectHere(target, follows);
    const next = stageFor(target, stage, partStage);
    if (next) navigate({ stage: next }, follows);
  };
  /** As clicks on them do, on whatever stage comes next; on none of them, what was clicked before is picked no more. */
  const pickHere = (...targets: readonly InspectTarget[]) => {
    attachOnly(targets.map((target) => attachmentOf(selectionAnchor(target))));
    if (targets[0]) inspectHere(targets[0]);
    else setTarget(null);
    const refs = targets.flatMap((target) => (target.kind === "part" ? target.ref : []));
    if (refs.length > 1) desk.ask("camera", { kind: "parts", refs });
  };
  const open = (target: InspectTarget, shift: boolean) => {
    attach(attachmentOf(selectionAnchor(target)), shift);
    if (!shift) inspectTarget(target);
  };
  /** Before the person is shown a stage: in a small one they would see only what they inspected before. */
  const uncoverStage = () => {
    if (isStageSmall()) setTarget(null);
  };
  const showBriefItem = (id: string | undefined) => {
    if (id) desk.ask("brief", { id });
    navigate({ stage: "brief" });
  };

  const actions = useActions({
    inspectHere,
    inspectTarget,
    pickHere,
    closeInspector: () => setTarget(null),
    uncoverStage,
    openStage(stage: StageId) {
      uncoverStage();
      navigate({ stage });
    },
    openRef: (ref: string, shift: boolean) => open({ kind: "part", ref }, shift),
    openNet: (name: string, shift: boolean) => open({ kind: "net", name }, shift),
    openBrief(id: string, shift: boolean) {
      if (shift) attach(attachmentOf({ brief: { id, label: briefIndex?.get(id)?.label ?? id } }), true);
      else showBriefItem(id);
    },
    markBriefItems(ids: readonly string[]) {
      setBriefMarks(ids);
      showBriefItem(ids[0]);
    },
    openBench(benchId?: string | null, { tab, run }: Omit<Requests["bench"], "benchId"> = {}) {
      if (benchId) desk.ask("bench", { benchId, tab, run });
      navigate({ stage: "simulate" });
    },
    /** A click in a design view. The view does not move: the thing is under the pointer. */
    pick({ ref, uuid, file, label, net }: PickedItem, shift: boolean) {
      attach(ref ? attachmentOf({ ref }) : { key: `item:${file}:${uuid}`, label, uuid, file, net }, shift);
      if (shift) return;
      // What the inspector showed is picked no more.
      if (!ref) return setTarget((last) => (last && net ? { kind: "net", name: net } : null));
      setTarget({ kind: "part", ref });
      if (!anchorMatches(target && selectionAnchor(target), { ref })) desk.ask("inspector", {});
    },
  });

  const { openRef, openNet, openBrief } = actions;
  const inspected = target && stageFor(target, stage) === null ? target : null;
  const inspectedNet = inspected?.kind === "net" ? inspected.name : null;
  const context: MessageContext = { stage: stageLabel(stage), selection: attachments.map(({ label }) => label) };
  return {
    attachments,
    /** Sent with every message of the agent pane. */
    context,
    target,
    /** The target, while this stage can show it. */
    inspected,
    inspectedNet,
    nets: useMemo(
      () => [...new Set([...attachments.map(({ net }) => net), inspectedNet])].filter((net) => typeof net === "string"),
      [attachments, inspectedNet],
    ),
    picked: useMemo(() => attachments.filter(({ ref, uuid }) => ref || uuid), [attachments]),
    lines: useMemo(() => attachments.flatMap(({ line }) => line ?? []), [attachments]),
    designContext: useMemo<Design>(
      () => ({
        ...{ index, brief: briefIndex, openRef, openNet, openBrief },
        board: projectId === null || boardVersion === null ? null : { projectId, version: boardVersion },
      }),
      [index, briefIndex, openRef, openNet, openBrief, projectId, boardVersion],
    ),
    briefMarks,
    briefItem,
    setBriefItem,
    pickedBench,
    setPickedBench,
    ...attached,
    ...actions,
  };
}

export const selectionAnchor = (target: InspectTarget): ThreadAnchor =>
  target.kind === "part" ? { ref: target.ref } : { net: target.name };
