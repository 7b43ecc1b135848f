// The state that several views share, one hook for each topic. A topic is given the topics that it builds on.

import { useState } from "react";
import { useKeyedState } from "../kit.js";
import type { SettingsPane } from "../settings/panes.js";
import { useProjectDesign } from "./design.js";
import { useFolders } from "./folders.js";
import { useHarnesses } from "./hub-states.js";
import { useKicad } from "./kicad.js";
import { usePane } from "./pane.js";
import { useRestores } from "./restore.js";
import { useReview } from "./review.js";
import { usePlace } from "./route.js";
import { useSelection } from "./selection.js";
import { useSideChat } from "./side-chat.js";
import { useToast } from "./toast.js";
import { useDesignViews } from "./views.js";

type ShellDialog =
  { kind: "folder" | "connect" | "feedback" | "project" } | { kind: "settings"; pane: SettingsPane | null };

export type Shell = ReturnType<typeof useShell>;

export function useShell() {
  const place = usePlace();
  const [toast, toasts] = useToast(place.stage);
  const [dialog, openDialog] = useState<ShellDialog | null>(null);
  const design = useProjectDesign(place);
  const pane = usePane(place);
  const selection = useSelection(place, design);
  const views = useDesignViews(place, design, selection);

  // The Parts stage counts them; the count holds until a sheet changes.
  const [gaps, setGaps] = useKeyedState<number | null>(`${place.projectId} ${design.versions.sheets}`, null);
  const [buildNow, setBuildNow] = useKeyedState(place.projectId, false);

  return {
    place,
    toast,
    toasts,
    dialog,
    openDialog,
    design,
    pane,
    selection,
    views,
    kicad: useKicad(place, design, selection, toasts),
    restores: useRestores(place, views, toasts),
    sideChat: useSideChat(place, design, pane, toasts),
    folders: useFolders(place, pane, toasts, () => openDialog({ kind: "folder" })),
    harnesses: useHarnesses(),
    review: useReview(place, design),
    gaps,
    setGaps,
    buildNow,
    setBuildNow,
  };
}
