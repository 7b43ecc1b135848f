// What the person points at: the things attached to the next message, the part or net in the inspector, and what the
// Brief and the Simulate stage are asked to show.

import type { MessageContext, ThreadAnchor } from "@gavrovesk/protocol/state";
import { useMemo } from "react";
import { type Design, type DragPayload, useActions, useKeyedState, useOnChange } from "../kit.js";
import { partLabel } from "../lib/design-index.js";
import type { BenchFocus, FocusRequest, ItemFocus, PickedItem } from "../stages/inputs.js";
import { type StageId, stageLabel } from "../stages/list.js";
import type { ProjectDesign } from "./design.js";
import type { Place } from "./route.js";

/** Two with one key are the same. */
export interface Attachment extends PickedItem {
  key: string;
  /** The key of a line of the bill of materials. */
  line?: string;
}

export type InspectTarget = { kind: "part"; ref: string } | { kind: "net"; name: string };

/** The stages that can show a part or a net. */
const SHOWN_ON: Record<InspectTarget["kind"], readonly StageId[]> = {
  part: ["brief", "parts", "nets", "schematic", "layout", "simulate"],
  net: ["brief", "nets", "schematic", "layout", "simulate"],
};

export type Selection = ReturnType<typeof useSelection>;

export function useSelection({ projectId, stage, navigate }: Place, { index, briefIndex }: ProjectDesign) {
  const [kept, setAttachments] = useKeyedState<readonly Attachment[]>(projectId, []);
  const [target, setTarget] = useKeyedState<InspectTarget | null>(projectId, null);
  const [focus, setFocus] = useKeyedState<ItemFocus | null>(projectId, null);
  const [briefFocus, setBriefFocus] = useKeyedState<FocusRequest<{ id: string }> | null>(projectId, null);
  const [briefMarks, setBriefMarks] = useKeyedState<readonly string[]>(projectId, []);
  const [briefItem, setBriefItem] = useKeyedState<string | null>(projectId, null);
  const [benchFocus, setBenchFocus] = useKeyedState<BenchFocus | null>(projectId, null);
  const [pickedBench, setPickedBench] = useKeyedState<string | null>(projectId, null);
  useOnChange(stage, () => {
    if (stage === "brief") return;
    setBriefMarks([]);
    setBriefFocus(null);
  });

  // A part's label follows its value.
  const attachments = useMemo(
    () => kept.map((item) => (item.ref ? { ...item, label: partLabel(index, item.ref) } : item)),
    [kept, index],
  );

  const attachmentOf = (payload: DragPayload): Attachment => {
    if ("ref" in payload) return { key: `ref:${payload.ref}`, label: payload.ref, ref: payload.ref };
    if ("net" in payload) return { key: `net:${payload.net}`, label: `net ${payload.net}`, net: payload.net };
    if ("note" in payload) return { key: `note:${payload.note}`, label: payload.note };
    if ("line" in payload)
      return { key: `line:${payload.line.key}`, label: payload.line.label, line: payload.line.key };
    return { key: `brief:${payload.brief.id}`, label: briefChipLabel(payload.brief.id, payload.brief.label) };
  };
  /** With Shift the thing is toggled; without, it becomes the only one. */
  const attach = (item: Attachment, shift: boolean) =>
    setAttachments((all) => {
      if (!shift) return [item];
      const others = all.filter(({ key }) => key !== item.key);
      return others.length < all.length ? others : [...all, item];
    });
  const inspectHere = (target: InspectTarget) => {
    setTarget(target);
    setFocus({ ...selectionAnchor(target), n: Date.now() });
  };
  const inspectTarget = (target: InspectTarget, partStage: StageId = "schematic") => {
    inspectHere(target);
    if (!SHOWN_ON[target.kind].includes(stage)) navigate({ stage: target.kind === "part" ? partStage : "nets" });
  };
  const open = (target: InspectTarget, shift: boolean) => {
    attach(attachmentOf(selectionAnchor(target)), shift);
    if (!shift) inspectTarget(target);
  };
  const showBriefItem = (id: string | undefined) => {
    if (id) setBriefFocus({ id, n: Date.now() });
    navigate({ stage: "brief" });
  };

  const actions = useActions({
    inspectHere,
    inspectTarget,
    closeInspector: () => setTarget(null),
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
    openBench(benchId?: string | null, tab?: string) {
      if (benchId) setBenchFocus({ benchId, n: Date.now(), ...(tab && { tab }) });
      navigate({ stage: "simulate" });
    },
    add(payload: DragPayload) {
      const item = attachmentOf(payload);
      setAttachments((all) => (all.some(({ key }) => key === item.key) ? all : [...all, item]));
    },
    remove: (key: string) => setAttachments((all) => all.filter((item) => item.key !== key)),
    selectLines(keys: readonly string[], labels: readonly string[]) {
      const lines = keys.map((key, at) => attachmentOf({ line: { key, label: labels[at] ?? key } }));
      setAttachments((all) => [...all.filter((item) => item.line === undefined), ...lines]);
    },
    /** A click in a design view. The view does not move: the thing is under the pointer. */
    pick({ ref, uuid, file, label }: PickedItem, shift: boolean) {
      attach(ref ? attachmentOf({ ref }) : { key: `item:${file}:${uuid}`, label, uuid, file }, shift);
      if (ref && !shift) setTarget({ kind: "part", ref });
    },
  });

  const { openRef, openNet, openBrief } = actions;
  const inspected = target && SHOWN_ON[target.kind].includes(stage) ? target : null;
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
      () => [...new Set([...kept.map(({ net }) => net), inspectedNet])].filter((net) => typeof net === "string"),
      [kept, inspectedNet],
    ),
    picked: useMemo(() => attachments.filter(({ ref, uuid }) => ref || uuid), [attachments]),
    lines: useMemo(() => kept.flatMap(({ line }) => line ?? []), [kept]),
    designContext: useMemo<Design>(
      () => ({ index, brief: briefIndex, openRef, openNet, openBrief }),
      [index, briefIndex, openRef, openNet, openBrief],
    ),
    focus,
    setFocus,
    briefFocus,
    briefMarks,
    briefItem,
    setBriefItem,
    benchFocus,
    pickedBench,
    setPickedBench,
    ...actions,
  };
}

export const selectionAnchor = (target: InspectTarget): ThreadAnchor =>
  target.kind === "part" ? { ref: target.ref } : { net: target.name };

/** "REQ-3 (Runs from USB)" of the label "REQ-3 Runs from USB", in at most 60 characters. */
export function briefChipLabel(id: string, label: string): string {
  const words = label.startsWith(`${id} `) ? label.slice(id.length).trim() : "";
  const whole = words ? `${id} (${words})` : id;
  return whole.length > 60 ? `${whole.slice(0, 58).trimEnd()}…)` : whole;
}
