// How the window's width is shared among rail, stage and agent pane.

import { clamp } from "@gavrovesk/protocol/order";
import { useSyncExternalStore } from "react";
import { useStoredSize } from "../kit.js";

export const RAIL = { min: 160, max: 360 };
export const AGENT = { min: 320, max: 1100 };
/** The most of the window that the agent pane takes; shell.css has the same figure. */
export const AGENT_SHARE = 0.42;

const STANDARD = { rail: 216, agent: 520 };
/** The narrowest rail that shows every stage's name with its badge. */
const SLIM_RAIL = 184;
/** Below this width a stage is laid out for a phone: its columns stack and a drawer covers it. */
const STAGE_MIN = 520;
/** The same of a stage of sentences and forms, as to its drawer. */
const WORDY_MIN = 620;

/**
 * A width that the person has dragged holds, until it is set to null. The others give way to the stage in a small
 * window: first the agent pane, then the rail.
 */
export function useColumnWidths() {
  const spare = useWindow(() => Math.min(innerWidth - STAGE_MIN, RAIL.max + STANDARD.agent));
  const [rail, setRail] = useStoredSize("rail", clamp(spare - AGENT.min, SLIM_RAIL, STANDARD.rail), RAIL.min, RAIL.max);
  const [agent, setAgent] = useStoredSize(
    "agent",
    clamp(spare - rail, AGENT.min, STANDARD.agent),
    AGENT.min,
    AGENT.max,
  );
  return { rail, setRail, agent, setAgent };
}

/** Whether a drawer that opens now hides what the stage shows; kit.css has the same figures. */
export function drawerCovers(): boolean {
  const stage = document.querySelector("main.stage");
  if (!stage || stage.querySelector(".drawer")) return false;
  return stage.clientWidth < (stage.querySelector(".stage-body.wordy") ? WORDY_MIN : STAGE_MIN);
}

/** Whether the inspector would cover some stage, or leave little of it. */
export const isStageSmall = (): boolean => (document.querySelector("main.stage")?.clientWidth ?? 0) < WORDY_MIN;

/** Whether there is one column only; shell.css has the same figure. */
export function useNarrowWindow(): boolean {
  return useWindow(() => matchMedia("(width < 900px)").matches);
}

function useWindow<T>(measure: () => T): T {
  return useSyncExternalStore(onResize, measure);
}

function onResize(listener: () => void): () => void {
  addEventListener("resize", listener);
  return () => removeEventListener("resize", listener);
}
