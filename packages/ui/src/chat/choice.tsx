// The controls beside the send button: the agent program, the mode and the model, of the chat or of the one to be made.

import { chooseStart, type Mode, startKey } from "@gavrovesk/protocol/agents";
import type { ThreadMode, ThreadState } from "@gavrovesk/protocol/state";
import type { HarnessInfo } from "@gavrovesk/protocol/wire/agents";
import { useSnapshot } from "../client.js";
import { useKept } from "../desk.js";
import { Select, useOnChange } from "../kit.js";
import { chatIn, hasLayoutTurns, modelMenu, startOptions, startsOf } from "../lib/models.js";
import { readStored, writeStored } from "../lib/storage.js";
import { approveVerb } from "../lib/turns.js";
import type { AgentPaneProps, NewChat } from "./inputs.js";
import { ModeSwitch, useQueuedModes } from "./modes.js";

const HARNESS_KEY = "gavrovesk.harness";
/**
 * The agent that was chosen last for a new chat. A choice in another window must not turn over the one that shows here.
 */
const lastAgent = readStored(HARNESS_KEY);

const NOTHING_ASKED = {};

/** What new chats can start in, and what one of this mode starts in. */
export function useStarts(mode: Mode, picked: string | null, agents: readonly HarnessInfo[]) {
  const settings = useSnapshot((snapshot) => snapshot.agents?.settings);
  const starts = useSnapshot((snapshot) => startsOf(snapshot.providers));
  return { starts, start: chooseStart(starts, { mode, settings, agents, picked, last: lastAgent }) };
}

export function useChatChoice({
  thread,
  threads,
  harnesses,
  stage,
  startMode,
  onStartMode,
  picked,
  onPick,
  onMode,
  onModel,
}: AgentPaneProps) {
  const [asked, setAsked] = useKept<{ mode?: ThreadMode; title?: string }>("new chat", NOTHING_ASKED);
  useOnChange(thread?.id, () => thread && setAsked(NOTHING_ASKED));
  const { modes, queue } = useQueuedModes(threads, onMode);

  const mode = thread?.mode ?? asked.mode ?? startMode;
  const { starts, start } = useStarts(mode, picked, harnesses);
  const agent = thread?.harness ?? start?.agent;
  const harness = harnesses.find(({ id }) => id === agent);
  const queued = thread ? modes.get(thread.id) : undefined;

  const changeMode = (next: ThreadMode) => {
    if (thread) return queue(thread.id, next === thread.mode ? null : next);
    setAsked({ title: asked.title });
    onStartMode(next);
  };
  const pick = (key: string) => {
    onPick(key);
    writeStored(HARNESS_KEY, starts.find((start) => startKey(start) === key)?.agent ?? "");
  };

  const controls = (
    <>
      <ModeSwitch
        mode={mode}
        queued={queued}
        staged={thread?.draft ? approveVerb(thread.draft) : null}
        harness={harness}
        onChange={changeMode}
      />
      {thread
        ? harness && <ModelSelect {...{ thread, harness, stage, onModel }} mode={queued ?? mode} />
        : start && (
            <Select quiet label="Model" value={startKey(start)} options={startOptions(starts)} onChange={pick} />
          )}
    </>
  );

  const newChat: Omit<NewChat, "text"> | undefined = start && { mode, title: asked.title, ...chatIn(start) };
  /** A message that is queued takes the waiting switch with it. */
  const takeQueuedMode = () => {
    if (!thread?.runningTurn) return undefined;
    queue(thread.id, null);
    return queued;
  };
  return { harness, controls, newChat, setAsked, takeQueuedMode, queue };
}

/** The model of a chat that has begun, among those of its agent. */
function ModelSelect({
  thread,
  harness,
  mode,
  stage,
  onModel,
}: Pick<AgentPaneProps, "stage" | "onModel"> & { thread: ThreadState; harness: HarnessInfo; mode: Mode }) {
  const agents = useSnapshot((snapshot) => snapshot.agents);
  const layout = stage.trim().toLowerCase() === "layout" || hasLayoutTurns(thread);
  const menu = modelMenu(harness, agents, { mode, pin: thread.model, layout });
  if (!menu) return null;
  const change = (value: string) => onModel(value && value !== menu.modeModel ? value : null);
  return <Select quiet label="Model" value={menu.value} options={menu.options} onChange={change} />;
}
