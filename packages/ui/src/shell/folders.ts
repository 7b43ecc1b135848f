// Opening a folder as a project: with the desktop's dialog, the hub's, or our own where there is neither.

import { failureCode } from "@gavrovesk/protocol/failure";
import type { HubState } from "@gavrovesk/protocol/state";
import { useState } from "react";
import { gavroveskDesktop, useCan, useClient } from "../client.js";
import type { Pane } from "./pane.js";
import type { Place } from "./route.js";
import type { Toasts } from "./toast.js";

/** The dialogs that it opens: the choice of a folder, and what is known of the open project. */
interface Dialogs {
  browse(): void;
  about(): void;
}

/** The open project's folder, or that of the last one: the next mostly lies beside it. */
export const lastRoot = ({ project, state }: Pick<Place, "project" | "state">): string | null =>
  (project ?? Object.values(state.projects).at(-1))?.root ?? null;

export function useFolders(place: Place, pane: Pane, toasts: Toasts, { browse, about }: Dialogs) {
  const { navigate } = place;
  const client = useClient();
  const can = useCan();
  const [picking, setPicking] = useState(false);

  const showOpenedProject = ({ projectId, designs }: { projectId: string; designs: number }) => {
    navigate({ project: projectId, stage: designs === 0 ? "brief" : "layout" });
    const chatsIn = ({ threads }: HubState) =>
      Object.values(threads).filter((thread) => thread.projectId === projectId).length;
    const known = chatsIn(client.snapshot.state);
    const action = { label: "New Plan chat", run: pane.newPlanChat };
    if (designs === 0) toasts.of(projectId).show({ text: "", action, holds: (state) => chatsIn(state) === known });
    if (designs > 1)
      toasts.of(projectId).show({
        text: `This folder holds ${designs} KiCad projects, of which one is open`,
        action: { label: "Which", run: about },
      });
  };
  const add = async (root: string) => showOpenedProject(await client.request("project.add", { root }));

  const pick = async () => {
    if (gavroveskDesktop?.pickFolder) {
      const root = await gavroveskDesktop.pickFolder(lastRoot(place));
      return root && add(root);
    }
    if (!can("project.pick")) return browse();
    try {
      const picked = await client.request("project.pick", { beside: lastRoot(place) });
      if (picked) showOpenedProject(picked);
    } catch (error) {
      if (failureCode(error) !== "no-dialog") throw error;
      browse();
    }
  };

  return {
    offered: Boolean(gavroveskDesktop?.pickFolder) || can("project.pick") || can("fs.folders"),
    picking,
    async openFolder() {
      if (picking) return;
      setPicking(true);
      await toasts.runToasted(pick);
      setPicking(false);
    },
    add,
    openPath: (root: string) => toasts.runToasted(() => add(root)),
  };
}
