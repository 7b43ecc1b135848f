import { messageOf } from "@gavrovesk/protocol/text";
import { useState } from "react";
import { useStable } from "./hooks.js";

/** For an action whose view shows that it is under way, and why it failed. `run` answers whether it went through. */
export function useAttempt() {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const run = useStable(async (action: () => unknown): Promise<boolean> => {
    setBusy(true);
    setError(null);
    try {
      await action();
      return true;
    } catch (failure) {
      setError(messageOf(failure));
      return false;
    } finally {
      setBusy(false);
    }
  });
  return { busy, error, setError, run };
}
