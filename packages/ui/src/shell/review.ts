// What the Review stage has found. The shell keeps it, since the rail counts it on every stage.

import { useMemo } from "react";
import { useAsk } from "../client.js";
import { useKeyedState, useStable } from "../kit.js";
import { beforeClasses, type ReviewSources } from "../stages/review/groups.js";
import { newReviewState } from "../stages/review/state.js";
import { type ProjectDesign, SETTLE_MS } from "./design.js";
import type { Place } from "./route.js";

export function useReview({ projectId, stage }: Place, { design, versions }: ProjectDesign) {
  const [state, setAnyState] = useKeyedState(projectId, newReviewState);
  // Checks take long. What they found in one project must not be shown for the next.
  const isOpen = useStable((id: string | null) => id === projectId);
  const setState: typeof setAnyState = (change) => {
    if (isOpen(projectId)) setAnyState(change);
  };

  // Each reading of a changed design costs an ERC and a DRC, so none is asked for while nothing would show it.
  const shown = (stage === "review" && state.section === "checks") || state.checks !== null;
  const plan = useAsk("layout.read", shown && design && projectId ? { projectId } : null, {
    version: versions.layout,
    delayMs: SETTLE_MS,
  });
  const { answer } = plan;
  const checks = useMemo(
    () => answer && (answer.layout.classes.length > 0 ? answer.status.checks : beforeClasses(answer.status.checks)),
    [answer],
  );
  const layout: ReviewSources["layout"] = checks ?? (plan.loading ? "loading" : null);

  return { state, setState, layout };
}
