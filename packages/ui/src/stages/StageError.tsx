// Why a stage can't be filled.

import type { FailureCode } from "@gavrovesk/protocol/failure";
import { useSnapshot } from "../client.js";
import { ErrorNotice } from "../kit.js";

/** As much of a question or an action as tells how it failed. */
export interface Failable {
  error: string | null;
  code?: FailureCode | undefined;
}

/** Shows the first failure. The line above every stage says already that KiCad is missing. */
export function StageError({ of }: { of: readonly Failable[] }) {
  const isTold = useSnapshot(({ system }) => system?.rows.some(({ id, dot }) => id === "kicad" && dot !== "ready"));
  const failed = of.find(({ error, code }) => error && !(isTold && code === "no-kicad"));
  return <ErrorNotice error={failed?.error ?? null} />;
}
