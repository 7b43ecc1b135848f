// Why a stage can't be filled.

import type { FailureCode } from "@gavrovesk/protocol/failure";
import { kicadMissing, useSnapshot } from "../client.js";
import { ErrorNotice } from "../kit.js";

/** As much of a question or an action as tells how it failed. */
export interface Failable {
  error: string | null;
  code?: FailureCode | undefined;
}

/** Shows the first failure, but not once more that KiCad is missing. */
export function StageError({ of }: { of: readonly Failable[] }) {
  const isTold = useSnapshot(kicadMissing);
  const failed = of.find(({ error, code }) => error && !(isTold && code === "no-kicad"));
  return <ErrorNotice error={failed?.error ?? null} />;
}
