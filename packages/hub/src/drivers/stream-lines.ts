// Reads what a stream-json agent program prints, one JSON object a line, and tells it as driver events. What a
// sub-agent does (`parent_tool_use_id`) is the program's own affair and gives none.

import { countOf, filled, isRecord, isText, type Json, listOf, numberOrNull, recordOf } from "@gavrovesk/protocol/json";
import { isLimitText, isTodoStatus, type TodoChange } from "@gavrovesk/protocol/progress";
import type { LimitWindow } from "@gavrovesk/protocol/wire/agents";
import { signInError } from "./driver.js";
import { notDoneReason } from "./reason.js";
import type { DriverEvent, TurnLimit, TurnUsage } from "./types.js";

/** A call of the program's task tools. A new task's number is only in the call's result. */
interface TaskCall {
  name: string;
  input: Json;
}

const TASK_TOOLS = ["TaskCreate", "TaskUpdate", "TaskList"];

type TodoItems = Extract<TodoChange, { items: unknown }>["items"];

/** The state of one process's output. */
export class StreamLines {
  /** Task calls that wait for their results, by the calls' ids. */
  private readonly calls = new Map<string, TaskCall>();
  /** What the running turn ran into before its result line tells of the end. */
  private limit: TurnLimit | undefined;
  /**
   * Words of the latest assistant line that carried an error, used only when the result line has
   * no text of its own.
   */
  private apiError: string | undefined;
  /**
   * Follows the latest error line, so a later error of another kind sets it back to false.
   */
  private signedOut = false;
  /** The model's server failed, and the program tries again: for minutes, even after a refused key. */
  private retrying = false;

  constructor(private readonly label = "The agent") {}

  /**
   * Runs before each message the driver sends, and again in `result` once the fields have been
   * copied there. `calls` is left alone, so a task call still finds its result afterwards.
   */
  newTurn(): void {
    this.limit = undefined;
    this.apiError = undefined;
    this.signedOut = this.retrying = false;
  }

  /**
   * An empty array isn't ignored by the driver: it reports the line as a sign of life. Sub-agent
   * lines leave before the switch, so they can't touch the state of the turn either.
   */
  parse(line: Json): DriverEvent[] {
    if (isText(line.parent_tool_use_id)) return [];
    switch (line.type) {
      case "system":
        if (line.subtype === "api_retry") return this.retry(line);
        return line.subtype === "init" && isText(line.session_id)
          ? [{ type: "session", sessionId: line.session_id }]
          : [];
      case "stream_event":
        // The first stream event after a retry shows that the server answers again, whether or not
        // it carries text. The waiting notice is therefore withdrawn before the delta is told.
        return [...this.answered(), ...streamed(recordOf(line.event))];
      case "assistant":
        return this.assistant(line);
      case "user":
        return this.toolResults(line);
      case "result":
        return this.result(line);
      case "rate_limit_event":
        return this.rateLimit(recordOf(line.rate_limit_info));
      default:
        return [];
    }
  }

  private retry({ error_status, error, attempt, max_retries }: Json): DriverEvent[] {
    this.retrying = true;
    // Status 529 with error "overloaded_error" becomes "529 overloaded error". A missing part is
    // left out, and "no answer" stands in when both are missing.
    const why = [numberOrNull(error_status), filled(error)?.replaceAll("_", " ")].filter(Boolean).join(" ");
    return [{ type: "waiting", text: `Retry ${countOf(attempt)} of ${countOf(max_retries)}: ${why || "no answer"}` }];
  }

  private answered(): DriverEvent[] {
    if (!this.retrying) return [];
    this.retrying = false;
    return [{ type: "waiting", text: null }];
  }

  private assistant(line: Json): DriverEvent[] {
    const blocks = contentOf(line).filter(isRecord);
    // The text of an error line isn't told as the agent's words. It is kept for the result line,
    // which reports it as the reason of the failed turn.
    if (isText(line.error)) {
      const words = blocks.filter((block) => block.type === "text").map((block) => block.text);
      this.apiError = words.filter(isText).join("\n") || line.error;
      this.signedOut = line.error === "authentication_failed";
      // A limit already taken from a rate limit event may know its reset time, so this emptier one
      // must not replace it.
      if (isLimitText(this.apiError)) this.limit ??= { resetsAt: null, window: null };
      return [];
    }
    const events: DriverEvent[] = [];
    for (const { type, text, id, name, input = null } of blocks) {
      if (type === "text" && filled(text)) events.push({ type: "text", text: text as string });
      if (type !== "tool_use" || !isText(id)) continue;
      const tool = isText(name) ? name : "tool";
      events.push({ type: "tool.start", toolId: id, name: tool, input });
      const items = tool === "TodoWrite" ? todoWriteItems(input) : null;
      if (items) events.push({ type: "todos", change: { items } });
      // The input has to be kept, since the result block refers to the call only by its id.
      if (TASK_TOOLS.includes(tool)) this.calls.set(id, { name: tool, input: recordOf(input) });
    }
    return events;
  }

  private toolResults(line: Json): DriverEvent[] {
    const events: DriverEvent[] = [];
    for (const block of contentOf(line)) {
      if (!isRecord(block) || block.type !== "tool_result" || !isText(block.tool_use_id)) continue;
      const toolId = block.tool_use_id;
      // Only a literal true is a failure; a result without the flag counts as done.
      const ok = block.is_error !== true;
      const reason = ok ? null : notDoneReason(block.content);
      events.push({ type: "tool.end", toolId, ok, ...(reason !== null && { reason }) });
      const call = this.calls.get(toolId);
      // Forgotten after a failure too, so that failed calls don't pile up. They change nothing in
      // the to-do list.
      this.calls.delete(toolId);
      if (call && ok) events.push(...taskResult(call, line.tool_use_result, block.content));
    }
    return events;
  }

  /**
   * The end of the turn comes last, after usage and sign-out. The remembered limit and error are
   * copied before `newTurn` clears them, and a turn that succeeded in spite of them drops both.
   */
  private result(line: Json): DriverEvent[] {
    const usage = resultUsage(line);
    const events: DriverEvent[] = usage ? [{ type: "usage", usage }] : [];
    const { limit: known, apiError, signedOut } = this;
    if (signedOut) events.push({ type: "signed.out" });
    this.newTurn();
    if (!isFailure(line)) return [...events, { type: "turn.end", status: "completed" }];
    const words = filled(line.result) ?? apiError ?? (isText(line.subtype) ? line.subtype : "error");
    // The program's own advice is for its terminal.
    const error = signedOut ? signInError(this.label, words.replace(" · Please run /login", "")) : words;
    // A remembered limit wins, as it may hold a reset time; otherwise the wording of the error
    // decides.
    const limit = known ?? (isLimitText(error) ? { resetsAt: null, window: null } : undefined);
    return [...events, { type: "turn.end", status: "failed", error, ...(limit && { limit }) }];
  }

  private rateLimit(info: Json): DriverEvent[] {
    if (info.status === "rejected") {
      // Seconds become milliseconds: 1700000000 gives 1700000000000. A missing time turns into NaN
      // and null into 0, and both end as null below.
      const resetsAt = Number(info.resetsAt) * 1000;
      this.limit = {
        resetsAt: Number.isFinite(resetsAt) && resetsAt > 0 ? resetsAt : null,
        window: filled(info.rateLimitType) ?? null,
      };
    }
    const windows: LimitWindow[] = [];
    for (const [name, window] of Object.entries(recordOf(info.unifiedWindows))) {
      if (!isRecord(window) || typeof window.utilization !== "number") continue;
      windows.push({ name, utilization: window.utilization, resetsAt: countOf(Number(window.resetsAt ?? 0)) * 1000 });
    }
    // A rejection without windows gives no event here; it only shows later, in the `turn.end` of a
    // failed turn.
    return windows.length > 0 ? [{ type: "limits", windows }] : [];
  }
}

/** Whether a result line tells of a turn that failed. */
export const isFailure = (result: Json): boolean => result.subtype !== "success" || result.is_error === true;

const contentOf = (line: Json): readonly unknown[] => listOf(recordOf(line.message).content);

function streamed(event: Json): DriverEvent[] {
  const delta = recordOf(event.delta);
  if (event.type !== "content_block_delta" || delta.type !== "text_delta") return [];
  return [{ type: "text.delta", text: isText(delta.text) ? delta.text : "" }];
}

/** The whole to-do list that a TodoWrite call gives; items without an id are numbered by their places. */
export function todoWriteItems(input: unknown): TodoItems | null {
  // Null means that the input holds no list, while an empty list is a real change that leaves no
  // items. Places count dropped items too: if the second of three is invalid, the third still gets
  // the id "3".
  const todos = recordOf(input).todos;
  if (!Array.isArray(todos)) return null;
  return todos.flatMap((todo: unknown, i) => {
    const { id, content, subject, status, activeForm } = recordOf(todo);
    const text = filled(content) ?? filled(subject);
    if (!isTodoStatus(status) || text === undefined) return [];
    const active = filled(activeForm);
    return [{ id: filled(id) ?? String(i + 1), text, status, ...(active && { active }) }];
  });
}

/** What a finished task call changed in the to-do list. */
export function taskResult({ name, input }: TaskCall, result: unknown, content: unknown): DriverEvent[] {
  const change = taskChange(name, input, recordOf(result), content);
  return change ? [{ type: "todos", change }] : [];
}

function taskChange(name: string, input: Json, result: Json, content: unknown): TodoChange | undefined {
  const active = filled(input.activeForm);
  const subject = filled(input.subject);
  if (name === "TaskCreate") {
    // The structured result is preferred; failing that, the id is read from the words, where "Task
    // #7 created" gives "7".
    const id = filled(recordOf(result.task).id) ?? /Task #(\w+) created/.exec(wordsOf(content))?.[1];
    const text = subject ?? filled(input.description);
    return id && text ? { id, text, status: "pending", ...(active && { active }) } : undefined;
  }
  if (name === "TaskUpdate") {
    // A numeric 7 becomes "7", so that it matches the text ids under which tasks were created.
    const id = typeof input.taskId === "number" ? String(input.taskId) : filled(input.taskId);
    if (id === undefined) return undefined;
    // Checked before the status is narrowed, so a removal carries no other change.
    if (input.status === "deleted") return { id, remove: true };
    const status = isTodoStatus(input.status) ? input.status : undefined;
    if (!subject && !status && !active) return undefined;
    // Only what the call named is included, so an absent field can't be mistaken for a cleared
    // one.
    return { id, ...(subject && { text: subject }), ...(status && { status }), ...(active && { active }) };
  }
  // Of the remembered tools only TaskList gets this far. Its result replaces the whole list,
  // unlike the single changes above.
  if (!Array.isArray(result.tasks)) return undefined;
  const items = result.tasks.flatMap((task: unknown) => {
    const { id, subject, status } = recordOf(task);
    return filled(id) && filled(subject) && isTodoStatus(status)
      ? [{ id: id as string, text: subject as string, status }]
      : [];
  });
  return { items };
}

function wordsOf(content: unknown): string {
  if (isText(content)) return content;
  return listOf(content)
    .map((part) => recordOf(part).text)
    .filter(isText)
    .join("");
}

/** The turn's tokens; `context` is not in a result line. */
export function resultUsage(line: Json): TurnUsage | null {
  if (!isRecord(line.usage)) return null;
  const { usage } = line;
  let main: { model: string; output: number; contextWindow: number | null } | undefined;
  for (const [model, used] of Object.entries(recordOf(line.modelUsage))) {
    if (!isRecord(used)) continue;
    const output = countOf(used.outputTokens);
    // The model with the most output tokens stands for the turn: with 200 for one and 1500 for the
    // next, the second is taken. On a tie the earlier one stays.
    if (!main || output > main.output) main = { model, output, contextWindow: numberOrNull(used.contextWindow) };
  }
  return {
    input: countOf(usage.input_tokens),
    output: countOf(usage.output_tokens),
    cacheRead: countOf(usage.cache_read_input_tokens),
    cacheWrite: countOf(usage.cache_creation_input_tokens),
    costUsd: numberOrNull(line.total_cost_usd),
    model: main?.model ?? null,
    context: null,
    contextWindow: main?.contextWindow ?? null,
  };
}
