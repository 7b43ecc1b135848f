#!/usr/bin/env node
// A stand-in for agent programs that take and print JSON lines. README.md tells how to use it.

import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { parseArgs } from "node:util";
import { Conversation, listen, outcomeOf, play, print, readScript } from "./script.mjs";

/**
 * Plays a script as an agent that takes and prints JSON lines. A user message goes to answer,
 * which hands the conversation's next steps to play; play calls the members of agent, which print
 * lines, and a result line closes the turn. Tool calls pass through the hooks of the settings
 * before and after they run. The first message also brings the open or load steps and the init
 * line. parseArgs throws on an option that is not listed, so a caller's new flag has to be added
 * here.
 */
const { values: given } = parseArgs({
  options: {
    version: { type: "boolean" },
    print: { type: "boolean", short: "p" },
    verbose: { type: "boolean" },
    "include-partial-messages": { type: "boolean" },
    "input-format": { type: "string" },
    "output-format": { type: "string" },
    settings: { type: "string" },
    "mcp-config": { type: "string" },
    "strict-mcp-config": { type: "boolean" },
    allowedTools: { type: "string" },
    disallowedTools: { type: "string" },
    "append-system-prompt": { type: "string" },
    "append-system-prompt-file": { type: "string" },
    resume: { type: "string" },
    model: { type: "string" },
    effort: { type: "string" },
    script: { type: "string" },
    sessions: { type: "string" },
  },
});
if (given.version) {
  console.log("1.0.0 (stand-in)");
  process.exit(0);
}

const script = readScript(given.script);
const settings = given.settings ? JSON.parse(readFileSync(given.settings, "utf8")) : {};
const mcp = given["mcp-config"] ? JSON.parse(readFileSync(given["mcp-config"], "utf8")) : {};
const model = given.model ?? "stand-in";

const earlier = given.resume === undefined ? undefined : Conversation.load(given.sessions, given.resume);
if (given.resume !== undefined && !earlier) {
  console.error(`No conversation found with session ID: ${given.resume}`);
  process.exit(1);
}
/**
 * A resumed conversation keeps its count of turns: after two turns the next message gets turns[2],
 * or the last list if the script is shorter.
 */
const conversation = earlier ?? new Conversation(given.sessions);
const session_id = conversation.id;
/** The running turn. @type {AbortController | undefined} */
let turn;
let begun = false;
/** Tokens in the model's context, told with all that the agent says. */
let context = 0;

/** @type {import("./script.mjs").Agent} */
const agent = {
  stream: (text) =>
    print({
      type: "stream_event",
      event: { type: "content_block_delta", index: 0, delta: { type: "text_delta", text } },
      session_id,
      parent_tool_use_id: null,
    }),
  // Follows the streamed pieces with the whole text. An interrupt before the last piece leaves it
  // out.
  say: (text) => assistant([{ type: "text", text }]),
  todos(items) {
    const todos = items.map(({ text, status }) => ({ content: text, status, activeForm: text }));
    const id = toolId();
    assistant([{ type: "tool_use", id, name: "TodoWrite", input: { todos } }]);
    toolResult(id, { ok: true, text: "Noted." });
  },
  limits(windows) {
    // Windows of { a: 0.5 } become { a: { utilization: 0.5, resetsAt: 0 } }.
    const unified = Object.entries(windows).map(([name, utilization]) => [name, { utilization, resetsAt: 0 }]);
    print({
      type: "rate_limit_event",
      rate_limit_info: { status: "allowed", unifiedWindows: Object.fromEntries(unified) },
    });
  },
  alive: () => print({ type: "system", subtype: "status", session_id }),
  designTools: () => mcp.mcpServers?.vesk,
  async call(call) {
    const id = toolId();
    const { name, input } = call;
    assistant([{ type: "tool_use", id, name, input }]);
    const told = { session_id, cwd: process.cwd(), tool_name: name, tool_input: input, tool_use_id: id };
    const refusal = await beforeTool(told);
    // Compared with undefined because an empty reason refuses too. A refused call skips act, in
    // which play notes failures, so a strict script goes on.
    const outcome = refusal === undefined ? await outcomeOf(call) : { ok: false, text: refusal };
    if (refusal === undefined) {
      // The tool has already run: a block only adds its reason to the text, and only the first
      // answer is read.
      const [answer] = await hooks("PostToolUse", { ...told, tool_response: outcome.text });
      if (answer?.decision === "block") outcome.text += `\n${answer.reason}`;
    }
    toolResult(id, outcome);
  },
};

const toolId = () => `toolu_${randomUUID()}`;

/** @param {object[]} content */
const assistant = (content, more = {}) =>
  print({
    type: "assistant",
    message: { role: "assistant", model, content, usage: { input_tokens: context, output_tokens: 0 } },
    parent_tool_use_id: null,
    session_id,
    ...more,
  });

/** @param {string} id @param {import("./script.mjs").Outcome} outcome */
const toolResult = (id, { ok, text }) =>
  print({
    type: "user",
    message: { role: "user", content: [{ type: "tool_result", tool_use_id: id, is_error: !ok, content: text }] },
    parent_tool_use_id: null,
    session_id,
  });

/**
 * Why the tool may not be called, or undefined. A hook that fails refuses when its settings say so.
 * @param {{ tool_name: string }} told
 */
async function beforeTool(told) {
  try {
    const answers = await hooks("PreToolUse", told);
    const denied = answers
      .map((answer) => answer?.hookSpecificOutput)
      .find((each) => each?.permissionDecision === "deny");
    // String keeps a denial without a reason a refusal: it becomes the text "undefined", whereas
    // undefined itself would let the call run.
    return denied && String(denied.permissionDecisionReason);
  } catch (error) {
    return `PreToolUse:${told.tool_name} hook error: ${error instanceof Error ? error.message : error}`;
  }
}

/**
 * Calls every hook of an event.
 * @param {"PreToolUse" | "PostToolUse"} event
 * @param {object} told
 */
async function hooks(event, told) {
  /** @type {any[]} */
  const answers = [];
  for (const hook of (settings.hooks?.[event] ?? []).flatMap((/** @type {any} */ entry) => entry.hooks)) {
    try {
      // The hook's timeout is in seconds: 5 gives 5000 milliseconds, which cover reading the body
      // too.
      const response = await fetch(hook.url, {
        method: "POST",
        headers: { ...hook.headers, "content-type": "application/json" },
        body: JSON.stringify({ hook_event_name: event, ...told }),
        signal: AbortSignal.timeout(hook.timeout * 1000),
      });
      const text = await response.text();
      if (!response.ok) throw new Error(`${hook.url} answered ${response.status}`);
      answers.push(text === "" ? undefined : JSON.parse(text));
    } catch (error) {
      // Covers a failed connection, a timeout, a bad status and unreadable JSON alike. Unless the
      // hook says "block", it is passed over and adds no answer.
      if (hook.onFailure === "block") throw error;
    }
  }
  return answers;
}

/**
 * Runs at once up to its first wait, so it has to stand below the constants that agent uses, such
 * as toolId. A fail step only ends these steps, as the outcome is not read.
 */
const started = play(script.start ?? [], agent, new AbortController().signal);

/** @param {string} message */
async function answer(message) {
  const running = new AbortController();
  // Set before the wait for the start steps, so that an interrupt during it counts: play then
  // finds the signal aborted and ends before its first step.
  turn = running;
  await started;
  if (!begun) {
    await play((earlier ? script.load : script.open) ?? [], agent, running.signal);
    print({ type: "system", subtype: "init", session_id, cwd: process.cwd(), model, tools: [] });
    begun = true;
  }
  // Counts the turn before it is played, so an interrupted turn is not repeated for the next
  // message.
  const steps = conversation.next(script, message);
  // Looks ahead to the first step with usage, so that what is said before it carries the number
  // too: if a say comes before a usage with context 1200, the say already prints 1200. Without a
  // number the former one stays.
  context = steps.find((step) => step.usage)?.usage?.context ?? context;
  const { status, words, usage } = await play(steps, agent, running.signal, script);
  const tokens = {
    input_tokens: usage.input ?? 0,
    output_tokens: usage.output ?? 0,
    cache_read_input_tokens: usage.cacheRead ?? 0,
    cache_creation_input_tokens: usage.cacheWrite ?? 0,
  };
  if (status === "failed") assistant([{ type: "text", text: words }], { error: "unknown" });
  turn = undefined;
  // A failed turn has the subtype "success" with is_error true; a stop of "max_turns" gives
  // "error_max_turns".
  print({
    type: "result",
    subtype: {
      completed: "success",
      failed: "success",
      interrupted: "error_during_execution",
      stopped: `error_${words}`,
    }[status],
    is_error: status !== "completed",
    ...(status === "failed" && { result: words }),
    usage: tokens,
    modelUsage: { [model]: { outputTokens: tokens.output_tokens, contextWindow: usage.contextWindow } },
    total_cost_usd: usage.costUsd,
    session_id,
  });
}

listen(
  (message) => {
    if (message.type === "user") void answer(message.message.content[0].text);
    // Control requests other than an interrupt get no reply. An interrupt is confirmed even when
    // no turn is running.
    if (message.request?.subtype !== "interrupt") return;
    print({ type: "control_response", response: { subtype: "success", request_id: message.request_id } });
    turn?.abort();
  },
  (text) => void answer(text),
);
