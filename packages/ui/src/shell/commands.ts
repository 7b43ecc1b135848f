// What the desktop application's menus, notifications and links ask of the page.

import { useEffect } from "react";
import { gavroveskDesktop, useCan } from "../client.js";
import { useStable } from "../kit.js";
import { isStageId } from "../stages/list.js";
import { useSend } from "./actions.js";
import { readRoute } from "./route.js";
import type { Shell } from "./state.js";

/** The application's menu offers them without knowing whether a project is open. */
const OF_PROJECT = ["stage", "new-chat", "chats", "project-info", "open-in-kicad", "kicad-show", "reveal"];

/**
 * Turns each named command of the desktop application into a call on the shell's parts. What an
 * entry returns is ignored, so a condition before && simply makes the command do nothing.
 */
export function useDesktopCommands(shell: Shell): void {
  const { place, pane, folders, kicad, selection, views, openDialog, toasts } = shell;
  const { project, thread, navigate } = place;
  const can = useCan();
  const send = useSend(shell);

  const commands: Record<string, (argument: string | null) => unknown> = {
    // An argument that is no stage id, null included, leaves the open stage as it is.
    stage: (stage) => isStageId(stage) && selection.openStage(stage),
    "new-chat"() {
      pane.fold(false);
      navigate({ thread: null });
    },
    chats: () => pane.toggleChats(),
    "open-folder": () => folders.openFolder(),
    "connect-computer": () => openDialog({ kind: "connect" }),
    "project-info": () => openDialog({ kind: "project" }),
    settings: () => openDialog({ kind: "settings", pane: null }),
    licences: () => can("system.installs") && openDialog({ kind: "settings", pane: "licences" }),
    feedback: () => openDialog({ kind: "feedback" }),
    stop: () => thread?.runningTurn && send("turn.interrupt", { threadId: thread.id }),
    "open-in-kicad": () => kicad.openFile(views.stageFile),
    "kicad-show": () => kicad.takeSelection(),
    reveal: () => kicad.reveal(views.stageFile),
    "open-thread"(query) {
      // Without a query there is no thread to go to, so the pane stays as it was.
      if (!query) return;
      pane.fold(false);
      // The stage comes after the spread and so wins over one in the query: the chat changes while
      // the stage in view stays.
      navigate({ ...readRoute(query), stage: place.stage });
    },
  };

  // The project is checked first, so a command that needs one ends in a toast and never reaches
  // its entry. Object.hasOwn keeps inherited names such as "toString" from being called as
  // commands; an unknown name is ignored.
  const run = useStable((command: string, argument: string | null) => {
    if (!project && OF_PROJECT.includes(command)) toasts.show({ text: "No project open" });
    else if (Object.hasOwn(commands, command)) commands[command]!(argument);
  });
  // In a plain browser there is no bridge and nothing is subscribed. What onCommand returns
  // becomes the effect's cleanup.
  useEffect(() => gavroveskDesktop?.onCommand(run), [run]);
}
