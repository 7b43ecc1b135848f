// The shell follows the agent and KiCad, and tells the hub what the person looks at. Following never takes the place of
// something that the person has typed and not sent: then it only offers to.

import { useMemo, useRef } from "react";
import { useClient, useSnapshot } from "../client.js";
import type { Desk } from "../desk.js";
import { useActions, useKeyedState, useOnChange } from "../kit.js";
import { anchorLabel } from "../lib/anchors.js";
import { onClock, timeNow } from "../lib/time.js";
import type { StageId } from "../stages/list.js";
import { drawerCovers } from "./columns.js";
import type { Place } from "./route.js";
import { type InspectTarget, type Selection, selectionAnchor, stageFor } from "./selection.js";
import type { Shell } from "./state.js";
import type { Toasts } from "./toast.js";

/** A chat that is opened later than this after its last pointer does not move the view. */
const FRESH_POINTER_MS = 5000;
const VIEW_SETTLE_MS = 400;

export type Following = ReturnType<typeof useFollowing>;

export function useFollowing({ projectId, stage }: Place, selection: Selection, toasts: Toasts, desk: Desk) {
  const [offered, setOffered] = useKeyedState<{ target: InspectTarget; partStage?: StageId | undefined } | null>(
    `${projectId} ${stage}`,
    null,
  );
  const inHand = (spot: "drawer" | "stage") => desk.hasTyped(spot) || typesIn(spot);
  const { follow, show } = useActions({
    follow(target: InspectTarget, partStage?: StageId) {
      const hidesStage = stageFor(target, stage, partStage) !== null || drawerCovers();
      if (inHand("drawer")) setOffered({ target, partStage });
      else if (hidesStage && inHand("stage")) {
        const run = () => selection.inspectTarget(target, partStage);
        toasts.show({ text: "", passing: true, action: { label: offerLabel(target), run } });
      } else {
        setOffered(null);
        selection.inspectTarget(target, partStage, true);
      }
    },
    show() {
      setOffered(null);
      if (offered) selection.inspectTarget(offered.target, offered.partStage);
    },
  });
  const label = offered && offerLabel(offered.target);
  return {
    follow,
    /** For the head of the drawer that holds what was typed. */
    offer: useMemo(() => (label ? { label, run: show } : null), [label, show]),
  };
}

/** The keys of somebody who searches or calculates must not end up elsewhere either. */
const typesIn = (spot: "drawer" | "stage"): boolean =>
  document.activeElement?.matches(
    `main.stage ${spot === "drawer" ? ".drawer " : ""}:is(textarea, input:not([type="checkbox"]))`,
  ) ?? false;

const offerLabel = (target: InspectTarget): string => `Show ${anchorLabel(selectionAnchor(target))}`;

export function useAgentPointer({ place: { thread }, pane, following }: Shell): void {
  const pointer = thread?.items.findLast((item) => item.kind === "pointer");
  const seen = useRef({ threadId: undefined as string | undefined, at: 0 });
  useOnChange(`${thread?.id} ${pointer?.at}`, () => {
    const last = seen.current;
    seen.current = { threadId: thread?.id, at: pointer?.at ?? 0 };
    const target = pointer?.targets[0];
    if (!pointer || !target || !pane.follow) return;
    const isNew =
      last.threadId === thread?.id ? pointer.at > last.at : timeNow() - onClock(pointer.at) < FRESH_POINTER_MS;
    if (isNew) following.follow(target);
  });
}

/** Staged changes wait for the person, so a folded pane opens for them. The side chat shows its own. */
export function useUnfoldForDrafts({ place: { projectId, threads }, pane, sideChat }: Shell): void {
  const staged = threads.filter((thread) => thread.draft).map((thread) => thread.id);
  const seen = useRef({ projectId, staged });
  useOnChange(`${projectId} ${staged}`, () => {
    const last = seen.current;
    seen.current = { projectId, staged };
    const isNew = (id: string) => !last.staged.includes(id) && id !== sideChat.current?.threadId;
    if (last.projectId === projectId && staged.some(isNew)) pane.fold(false);
  });
}

export function useReportedView({ place: { projectId, stage }, selection, views }: Shell): void {
  const client = useClient();
  const connected = useSnapshot((snapshot) => snapshot.connected);
  const { context, target, briefItem } = selection;
  const view = {
    stage: context.stage,
    file: views.stageFile,
    attached: context.selection,
    inspecting: target && (target.kind === "part" ? target.ref : `net ${target.name}`),
    ...(stage === "brief" && { brief: { item: briefItem } }),
  };
  useOnChange(JSON.stringify([connected, projectId, view]), () => {
    if (!connected || !projectId) return;
    // Only a closed socket fails it, and the view is told again when the next one opens.
    const timer = setTimeout(() => client.request("ui.view", { projectId, view }).catch(() => {}), VIEW_SETTLE_MS);
    return () => clearTimeout(timer);
  });
}
