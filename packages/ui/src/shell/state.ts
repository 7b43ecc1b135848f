// The state that several views share, one hook for each topic. A topic is given the topics that it builds on.

import { recordOf } from "@gavrovesk/protocol/json";
import { hashText } from "@gavrovesk/protocol/kicad/compare";
import { type ById, entryOf } from "@gavrovesk/protocol/state";
import { useMemo, useState } from "react";
import { useClient, useSnapshot } from "../client.js";
import { Desk } from "../desk.js";
import { useOnChange, useStable } from "../kit.js";
import { readStored, writeStored } from "../lib/storage.js";
import type { SettingsPane } from "../settings/panes.js";
import { type ProjectDesign, useProjectDesign } from "./design.js";
import { useFolders } from "./folders.js";
import { useFollowing } from "./following.js";
import { useHarnesses } from "./hub-states.js";
import { useKicad } from "./kicad.js";
import { usePane } from "./pane.js";
import { useRestores } from "./restore.js";
import { useReview } from "./review.js";
import { type Place, usePlace } from "./route.js";
import { useSelection } from "./selection.js";
import { useSideChat } from "./side-chat.js";
import { useTasks } from "./tasks.js";
import { useToast } from "./toast.js";
import { useDesignViews } from "./views.js";

type ShellDialog =
  { kind: "folder" | "connect" | "feedback" | "project" } | { kind: "settings"; pane: SettingsPane | null };

export type Shell = ReturnType<typeof useShell>;

export function useShell() {
  const place = usePlace();
  const [toast, toasts] = useToast(place);
  const [dialog, openDialog] = useState<ShellDialog | null>(null);
  const design = useProjectDesign(place);
  const client = useClient();
  useOnChange(place.projectId, () => client.answers.open(place.projectId));
  const { desk, hasUnsent } = useProjectDesk(place.projectId);
  const pane = usePane(place, desk);
  const selection = useSelection(place, design, desk);
  const views = useDesignViews(place, design, selection, desk);
  const following = useFollowing(place, selection, toasts, desk);
  const restores = useRestores(place, views, toasts);
  const underWay = useTasks(place, toasts, desk);

  return {
    place,
    toast: toast ?? restores.waiting ?? underWay,
    toasts,
    dialog,
    openDialog,
    desk,
    hasUnsent,
    design,
    pane,
    selection,
    views,
    following,
    kicad: useKicad(place, design, selection, following, toasts),
    restores,
    sideChat: useSideChat(place, design, pane, toasts, desk),
    folders: useFolders(place, pane, toasts, {
      browse: () => openDialog({ kind: "folder" }),
      about: () => openDialog({ kind: "project" }),
    }),
    harnesses: useHarnesses(),
    review: useReview(place, design, desk),
    ...useGaps(place, design),
  };
}

interface Counted {
  count: number;
  sheets: string;
  netlist: string | null;
}

/**
 * The Parts stage counts what the libraries lack, and a page that is opened later knows the count, too. With other parts
 * in the netlist it is out of date, until an Undo brings those back.
 */
function useGaps({ projectId }: Place, { versions: { sheets }, netlist: { answer, error } }: ProjectDesign) {
  const netlist = useMemo(() => answer && hashText(JSON.stringify(answer.parts)), [answer]);
  const [known, setKnown] = useState<ById<Counted>>({});
  const stored = useMemo(() => projectId && storedGaps(projectId), [projectId]);
  const counted = (projectId !== null && entryOf(known, projectId)) || stored;
  const setCounted = (news: Counted) => projectId !== null && setKnown((all) => ({ ...all, [projectId]: news }));
  // It may come before the netlist of the same sheets, which is read anew when the project is opened again.
  if (counted && netlist && counted.sheets === sheets && counted.netlist !== netlist)
    setCounted({ ...counted, netlist });
  // Without the sheets' versions, which count from the start of the hub.
  const lasting = counted && JSON.stringify({ count: counted.count, netlist: counted.netlist });
  useOnChange(`${projectId} ${lasting}`, () => projectId && lasting && writeStored(gapsKey(projectId), lasting));
  // With an error, the netlist is one from before the sheets changed.
  const isStale = ({ sheets: of, netlist: from }: Counted) =>
    (error !== null && of !== sheets) || (netlist !== null && from !== netlist);
  return {
    gaps: counted ? { count: counted.count, stale: isStale(counted) } : null,
    setGaps: (count: number) => setCounted({ count, sheets, netlist }),
  };
}

const gapsKey = (projectId: string): string => `gavrovesk.gaps.${projectId}`;

function storedGaps(projectId: string): Counted | null {
  try {
    const { count, netlist } = recordOf(JSON.parse(readStored(gapsKey(projectId)) ?? "null"));
    return typeof count === "number" && typeof netlist === "string" ? { count, sheets: "", netlist } : null;
  } catch {
    return null; // not of ours
  }
}

/** Each project has its own, which waits while another project is open. */
function useProjectDesk(projectId: string | null) {
  const [desks] = useState(() => new Map<string | null, Desk>());
  const desk = desks.get(projectId) ?? new Desk();
  desks.set(projectId, desk);
  const hellos = useSnapshot((snapshot) => snapshot.hellos);
  useOnChange(hellos, () => {
    for (const each of desks.values()) each.connected();
  });
  const { projects } = useClient().snapshot.state;
  const isOpen = (id: string | null) => id === null || Object.hasOwn(projects, id);
  return { desk, hasUnsent: useStable(() => [...desks].some(([id, desk]) => isOpen(id) && desk.hasUnsent())) };
}
