import { messageOf } from "@gavrovesk/protocol/text";
import { useState } from "react";
import { CONNECTED_AGAIN, lostIn, useClient, useSnapshot } from "../client.js";
import { useStable } from "./hooks.js";

/** Why something failed, as it reads now: that the hub is not there ends when it is back. */
export function useFailure(): [error: string | null, setFailure: (failure: unknown) => void] {
  const client = useClient();
  const hellos = useSnapshot((snapshot) => snapshot.hellos);
  const [failed, setFailed] = useState<{ failure: unknown; hellos: number } | null>(null);
  const setFailure = useStable((failure: unknown) =>
    setFailed(failure === null ? null : { failure, hellos: client.snapshot.hellos }),
  );
  if (!failed) return [null, setFailure];
  const lost = failed.hellos === hellos ? null : lostIn(failed.failure);
  return [lost ? CONNECTED_AGAIN[lost] : messageOf(failed.failure), setFailure];
}

/** For an action whose view shows that it is under way, and why it failed. `run` answers whether it went through. */
export function useAttempt() {
  const [busy, setBusy] = useState(false);
  const [error, setFailure] = useFailure();
  const run = useStable(async (action: () => unknown): Promise<boolean> => {
    setBusy(true);
    setFailure(null);
    try {
      await action();
      return true;
    } catch (failure) {
      setFailure(failure);
      return false;
    } finally {
      setBusy(false);
    }
  });
  return { busy, error, setFailure, run };
}
