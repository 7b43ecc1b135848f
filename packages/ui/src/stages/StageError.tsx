// Why a stage can't be filled.

import type { FailureCode } from "@gavrovesk/protocol/failure";
import { kicadMissing, useSnapshot } from "../client.js";
import { ErrorNotice, IconButton } from "../kit.js";

/** As much of a question or an action as tells how it failed. */
export interface Failable {
  error: string | null;
  code?: FailureCode | undefined;
  /** Of an action. A question's failure stands until it is answered. */
  setError?(error: null): void;
}

/** Shows the first failure, but not once more that KiCad is missing. */
export function StageError({ of }: { of: readonly Failable[] }) {
  const isTold = useSnapshot(kicadMissing);
  const failed = of.find(({ error, code }) => error && !(isTold && code === "no-kicad"));
  return (
    <ErrorNotice error={failed?.error}>
      {failed?.setError && <IconButton c="close" sm label="Dismiss" onClick={() => failed.setError?.(null)} />}
    </ErrorNotice>
  );
}
