// The agent pane as the shell sees it: whether it is folded, and what it has been asked.

import type { ThreadMode } from "@gavrovesk/protocol/state";
import { useState } from "react";
import type { AskRequest } from "../chat/inputs.js";
import { useSnapshot } from "../client.js";
import type { Desk } from "../desk.js";
import { useActions, useKeyedState, useOnChange, useStoredSize, useStoredSwitch } from "../kit.js";
import { useNarrowWindow } from "./columns.js";
import type { Place } from "./route.js";

export type Pane = ReturnType<typeof usePane>;

export function usePane({ visits, followed, thread, navigate }: Place, desk: Desk) {
  const [newMode, setStartMode] = useKeyedState<ThreadMode>(thread?.id, "plan");
  // A side chat has no switch of its own: it starts in the mode of the chat beside it.
  const besideMode = thread?.mode === "review" ? "direct" : thread?.mode;
  const [picked, setPicked] = useState<string | null>(null);
  const [showChats, setShowChats] = useState(0);
  const [follow, setFollow] = useStoredSwitch("gavrovesk.follow");

  // In a narrow window the open pane covers all else, and without any agent a new chat's is empty. It starts folded
  // there, and what it does there is not remembered.
  const narrow = useNarrowWindow();
  const starts = useSnapshot(({ providers }) => providers?.starts.length);
  const empty = starts === 0 && !thread?.items.length;
  const [storedFolded, storeFolded] = useStoredSize("agentFolded", 0, 0, 1);
  const [asideFolded, setAsideFolded] = useState(true);
  const [emptyFolded, setEmptyFolded] = useState(true);
  // Where there was an agent, its removal folds nothing away.
  useOnChange(starts ? storedFolded : null, () => starts && setEmptyFolded(storedFolded === 1));
  // The person wants to see the stage that they opened, but goes on typing when the agent opened it.
  useOnChange(visits, () => narrow && !followed && setAsideFolded(true));
  const fold = (folded: boolean) => {
    setEmptyFolded(folded);
    if (narrow) setAsideFolded(folded);
    else if (!empty) storeFolded(Number(folded));
  };

  const askAgent = (text: string, extras: Omit<AskRequest, "text"> = {}) => {
    fold(false);
    desk.ask("ask", { text, ...extras });
  };
  const actions = useActions({
    fold,
    onAsk: (text: string, label?: string) => askAgent(text, label ? { label } : {}),
    newPlanChat() {
      navigate({ thread: null });
      askAgent("", { mode: "plan" });
    },
    toggleChats() {
      fold(false);
      setShowChats(showChats + 1);
    },
  });

  const folded = narrow ? asideFolded : empty ? emptyFolded : storedFolded === 1;
  const startMode = besideMode ?? newMode;
  return { folded, startMode, setStartMode, picked, setPicked, showChats, follow, setFollow, ...actions };
}
