// A run of tool calls: one line that says what they did, and opened, each call and each board step.

import { activityWords, veskToolName } from "@gavrovesk/protocol/progress";
import type { ProjectState, ThreadItemOf, ThreadState } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import { useState } from "react";
import { Chevron, type GlyphKey, Icon, Spinner } from "../../kit.js";
import { reloadNote } from "../../lib/text.js";
import { onClock } from "../../lib/time.js";
import { type ToolVerb, toolKind, toolSummary, toolTarget } from "../../lib/tool-calls.js";
import type { ChatActions } from "../../shell/actions.js";
import { BoardStepCard, ReloadNote } from "../cards/BoardStepCard.js";
import type { Call } from "./entries.js";

type Tool = ThreadItemOf<"tool">;

/**
 * Typed as a full record, so a verb added to `ToolVerb` does not compile until it has an icon
 * here.
 */
const VERB_ICONS: Record<ToolVerb, GlyphKey> = {
  design: "verbEdit",
  edit: "verbEdit",
  board: "verbEdit",
  brief: "verbTodo",
  layout: "verbTodo",
  todo: "verbTodo",
  vesk: "verbSearch",
  search: "verbSearch",
  read: "verbRead",
  command: "verbCommand",
  web: "verbWeb",
  agent: "verbAgent",
  tool: "verbTool",
};

interface ToolGroupProps {
  calls: readonly Call[];
  thread: ThreadState;
  project: ProjectState;
  actions: ChatActions;
}

/**
 * Splits the run by kind: opened, it lists the tool calls first and the board steps after them,
 * whatever order they came in.
 */
export function ToolGroup({ calls, thread, project, actions }: ToolGroupProps) {
  const [open, setOpen] = useState(false);
  const tools = calls.filter((call) => call.kind === "tool");
  const steps = calls.filter((call) => call.kind === "pcb-step");
  // A running call counts as done, so that the line does not call it "not done" while it works.
  // What remains has failed or was stopped.
  const done = tools.filter(({ state }) => state === "ok" || state === "running");
  // Without the length check, a run of board steps alone would be headed "Not done".
  const notDone = tools.length > 0 && done.length === 0;
  const { openedAt } = actions.layout;
  // The first step with a reload note lends it to the closed line, where it shows without opening
  // the group.
  const warned = steps.find(({ kicad, at }) => reloadNote(kicad, onClock(at) < openedAt));
  const rest = tools.length - done.length;
  // With no tool call to sum up, the board steps are counted instead. Of three calls with one
  // stopped, the head is the summary of the other two and then ", 1 not done".
  const did = toolSummary(done) || plural(steps.length, "board change");
  const head = notDone ? "Not done" : rest > 0 ? `${did}, ${rest} not done` : did;
  return (
    <div className="tools">
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        <StateMark state={done.some(({ state }) => state === "running") ? "running" : notDone ? "error" : "ok"} />
        <span className="cut">
          {head}
          {warned && <ReloadNote step={warned} openedAt={openedAt} />}
        </span>
        <Chevron />
      </button>
      {open && (
        <div>
          {tools.map((tool, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: calls are only appended, and an agent may use an id twice
            <CallRow key={at} tool={tool} />
          ))}
          {steps.map((step) => (
            <BoardStepCard key={step.id} item={step} {...{ thread, project, actions }} />
          ))}
        </div>
      )}
    </div>
  );
}

function CallRow({ tool }: { tool: Tool }) {
  // Set for the program's own tools: they show activity words, with the tool's name kept as the
  // tooltip. Another tool shows its name as it is.
  const own = veskToolName(tool.name, tool.input);
  const name = own ? activityWords(tool.name, tool.input) : tool.name;
  const target = toolTarget(tool.input);
  // How the call ended goes before its target. The target is left out where the name already says
  // it: contained in an own tool's words, or equal to another's name.
  const text = toolEndText(tool) ?? ((own ? name.includes(target) : name === target) ? "" : target);
  return (
    <div className="call">
      <Icon c={VERB_ICONS[toolKind(tool)]} />
      <span className="name" title={own ?? name}>
        {name}
      </span>
      <span className="cut" title={text || undefined}>
        {text}
      </span>
      <StateMark state={tool.state} />
    </div>
  );
}

/**
 * Null for a call that runs or went well, which lets the row show the target instead.
 */
function toolEndText({ state, reason }: Tool): string | null {
  if (state === "stopped") return "Stopped";
  if (state !== "error") return null;
  return reason ? `Not done: ${reason}` : "Not done";
}

/**
 * A stopped call gets the same faint mark as a failed one; the row's text tells them apart.
 */
function StateMark({ state }: { state: Tool["state"] }) {
  if (state === "running") return <Spinner />;
  return state === "ok" ? <Icon c="ok" className="ok" /> : <Icon c="notDone" className="faint" />;
}
