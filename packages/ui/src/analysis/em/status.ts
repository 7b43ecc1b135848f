import { useState } from "react";
import { useAsk, useRunsOf } from "../../client.js";

const POLL_MS = 1500;

/**
 * The solver and the project's EM results. Of a check, which an agent may begin too, only that it runs is pushed. So it
 * polls while the hub works, or while `busy`.
 */
export function useEmStatus(projectId: string, version: string, busy = false) {
  const [working, setWorking] = useState(false);
  const status = useAsk(
    "em.status",
    { projectId },
    { version: `${version} ${useRunsOf(projectId)}`, everyMs: busy || working ? POLL_MS : undefined },
  );
  const { answer } = status;
  const works =
    Boolean(answer?.running) || answer?.install.state === "installing" || Boolean(answer?.install.preparing);
  if (works !== working) setWorking(works);
  // Changes with every result that is kept.
  const kept = answer && [answer.results, answer.antennas, answer.tunes, answer.matches].flat().map(({ at }) => at);
  return { ...status, kept: String(kept) };
}
