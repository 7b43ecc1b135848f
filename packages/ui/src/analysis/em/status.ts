import { useState } from "react";
import { useAsk } from "../../client.js";

const POLL_MS = 1500;

/**
 * The solver and the project's EM results. Nothing is pushed of them, so it polls while `busy` or while the hub works.
 */
export function useEmStatus(projectId: string, version: string, busy = false) {
  const [working, setWorking] = useState(false);
  const status = useAsk("em.status", { projectId }, { version, everyMs: busy || working ? POLL_MS : undefined });
  const { answer } = status;
  const works =
    Boolean(answer?.running) || answer?.install.state === "installing" || Boolean(answer?.install.preparing);
  if (works !== working) setWorking(works);
  // Changes with every result that is kept.
  const kept = answer && [answer.results, answer.antennas, answer.tunes, answer.matches].flat().map(({ at }) => at);
  return { ...status, kept: String(kept) };
}
