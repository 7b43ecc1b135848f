// How the panes ask the hub: every failure goes to the dialog's one error line, which the next
// action that succeeds clears.

import { createContext, useContext, useState } from "react";
import { useClient } from "../client.js";
import { useStable } from "../kit.js";

export const ErrorLine = createContext<(failure: unknown) => void>(() => {});

/** `load` and `act` answer whether the job went through. */
export function useRequests() {
  const client = useClient();
  const onError = useContext(ErrorLine);
  const [running, setRunning] = useState(0);
  const run = async (job: () => Promise<unknown>) => {
    setRunning((count) => count + 1);
    try {
      await job();
      return true;
    } catch (error) {
      onError(error);
      return false;
    } finally {
      setRunning((count) => count - 1);
    }
  };
  /**
   * For what a pane reads by itself: its success must not clear the failure of something else. What the hub was not
   * there for is read once it is back.
   */
  const load = useStable((job: () => Promise<unknown>) => run(() => client.change(job, job)));
  /** For what the person does. */
  const act = useStable((job: () => Promise<unknown>) => run(() => job().then(() => onError(null))));
  return { load, act, busy: running > 0 };
}
