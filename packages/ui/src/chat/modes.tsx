// A chat's mode: what the agent may write.

import type { ThreadMode, ThreadState } from "@gavrovesk/protocol/state";
import type { HarnessInfo } from "@gavrovesk/protocol/wire/agents";
import { useKept } from "../desk.js";
import { Segmented, useOnChange } from "../kit.js";
import { linesOf } from "../lib/text.js";
import { MODE_LABELS } from "../lib/turns.js";
import type { AgentPaneProps } from "./inputs.js";

export const MODE_HINTS: Record<ThreadMode, string> = {
  plan: "Design files are read-only; the agent edits the Brief and the layout plan.",
  review: "An older chat: edits are held as a change set until approved.",
  direct: "Edits are checked by KiCad, then written to the design files; each turn can be undone.",
};

interface ModeSwitchProps {
  mode: ThreadMode;
  /** Chosen while a turn runs. */
  queued: ThreadMode | undefined;
  /** What can be done with the chat's staged changes; null without any. */
  staged: "Approve" | "Apply" | null;
  harness: HarnessInfo | undefined;
  onChange(mode: ThreadMode): void;
}

export function ModeSwitch({ mode, queued, staged, harness, onChange }: ModeSwitchProps) {
  const modes: ThreadMode[] = mode === "review" && staged ? ["plan", "review", "direct"] : ["plan", "direct"];
  const shown = queued ?? (modes.includes(mode) ? mode : "direct");
  const flags =
    harness?.gate === "flags" && `${harness.label} can also edit files without approval (flagged, not blocked).`;
  const gateNote = harness?.gateNote ?? flags;
  const options = modes.map((value) => {
    const disabled = staged !== null && value !== shown && value !== "review";
    const note = value !== "direct" && gateNote;
    const hint = linesOf(MODE_HINTS[value], note, value === queued && "Applies when the current turn ends");
    const label = MODE_LABELS[value] + (note && value === shown ? "*" : "");
    return { value, label, disabled, title: disabled ? `${staged} or discard staged changes to switch mode` : hint };
  });
  return (
    <Segmented label="Mode" options={options} value={shown} onChange={(value) => value !== shown && onChange(value)} />
  );
}

/**
 * Modes that were chosen while their chat's turn ran. Each is sent when its own chat is idle, whichever chat is on
 * screen. A queued message may start the next turn first: then the switch waits for that turn's end as well.
 */
export function useQueuedModes(threads: readonly ThreadState[], onMode: AgentPaneProps["onMode"]) {
  const [modes, setModes] = useKept<ReadonlyMap<string, ThreadMode>>("queued modes", () => new Map());
  const queue = (threadId: string, mode: ThreadMode | null, instead?: ThreadMode) =>
    setModes((was) => {
      if (instead && was.get(threadId) !== instead) return was;
      const now = new Map(was);
      if (mode) now.set(threadId, mode);
      else now.delete(threadId);
      return now;
    });

  const idle = threads.filter(({ id, runningTurn }) => modes.has(id) && !runningTurn);
  useOnChange(idle.map(({ id, items }) => `${id} ${modes.get(id)} ${items.length}`).join(), () => {
    for (const { id, draft } of idle) {
      const mode = modes.get(id)!;
      if (draft && mode !== "review") queue(id, null);
      else void onMode(id, mode).then((settled) => settled && queue(id, null, mode));
    }
  });

  return { modes, queue };
}
