// How the panes ask the hub: every failure goes to the dialog's one error line, which the next
// action that succeeds clears.

import { messageOf } from "@gavrovesk/protocol/text";
import { createContext, useContext, useState } from "react";
import { useStable } from "../kit.js";

export const ErrorLine = createContext<(text: string | null) => void>(() => {});

/** `load` and `act` answer whether the job went through. */
export function useRequests() {
  const onError = useContext(ErrorLine);
  const [running, setRunning] = useState(0);
  /** For what a pane reads by itself: its success must not clear the failure of something else. */
  const load = useStable(async (job: () => Promise<unknown>) => {
    setRunning((count) => count + 1);
    try {
      await job();
      return true;
    } catch (error) {
      onError(messageOf(error));
      return false;
    } finally {
      setRunning((count) => count - 1);
    }
  });
  /** For what the person does. */
  const act = useStable((job: () => Promise<unknown>) => load(() => job().then(() => onError(null))));
  return { load, act, busy: running > 0 };
}
