#!/usr/bin/env node
// A stand-in for agent programs that speak the Agent Client Protocol. README.md tells how to use it.

import { randomUUID } from "node:crypto";
import { parseArgs } from "node:util";
import { Conversation, listen, outcomeOf, play, print, readScript } from "./script.mjs";

/**
 * Reads JSON-RPC messages from standard input and answers them by playing the steps of a script.
 * receive sorts them: a cancel aborts the running turn, a reply goes to the question that waits
 * for it, and a request runs its entry in methods. A prompt hands steps to play, which calls the
 * members of agent, and these print session updates. session/new and session/load set the
 * conversation, folder and design tools that later prompts use.
 */
const { values: given } = parseArgs({
  options: {
    version: { type: "boolean" },
    script: { type: "string" },
    sessions: { type: "string" },
    only: { type: "string" },
  },
});
if (given.version) {
  console.log("1.0.0 (stand-in)");
  process.exit(0);
}

const script = readScript(given.script);
/**
 * Serves until session/new or session/load replaces it, so that updates from the start steps and
 * lines typed without a session have an id.
 */
let conversation = new Conversation(given.sessions);
/** The project's folder. @type {string | undefined} */
let folder;
/** @type {import("./mcp.mjs").Server | undefined} */
let designTools;
/** The running turn. @type {AbortController | undefined} */
let turn;
/** Questions to the client, by their ids. @type {Map<string, (result: any) => void>} */
const asked = new Map();

/**
 * An empty list is dropped, which also keeps values[0] defined. Efforts of "low" and "high" give a
 * select whose current value is "low".
 */
const choices = [
  { id: "model", name: "Model", category: "model", values: script.models ?? [] },
  { id: "effort", name: "Effort", category: "thought_level", values: script.efforts ?? [] },
]
  .filter(({ values }) => values.length > 0)
  .map(({ values, ...choice }) => ({
    ...choice,
    type: "select",
    currentValue: values[0],
    options: values.map((value) => ({ value, name: value })),
  }));

/** @param {string} kind @param {object} fields */
const update = (kind, fields) =>
  print({
    jsonrpc: "2.0",
    method: "session/update",
    params: { sessionId: conversation.id, update: { sessionUpdate: kind, ...fields } },
  });

/** @param {string} text */
const words = (text) => ({ content: { type: "text", text } });

/** @type {import("./script.mjs").Agent} */
const agent = {
  stream: (text) => update("agent_message_chunk", words(text)),
  // Empty because stream has already sent the same text word by word; sending it here would repeat
  // it.
  say() {},
  todos: (items) =>
    update("plan", { entries: items.map(({ text, status }) => ({ content: text, status, priority: "medium" })) }),
  limits() {},
  alive: () => update("agent_thought_chunk", words("…")),
  designTools: () => designTools,
  async call(call) {
    const { title, kind, input, paths } = call;
    const toolCallId = randomUUID();
    const toolCall = { toolCallId, title, kind, rawInput: input, locations: paths.map((path) => ({ path })) };
    update("tool_call", { ...toolCall, status: "pending" });
    // Only run and write steps are the agent's own and ask first; calls to the design tools go
    // ahead unasked.
    const allowed = !call.own || (await permission(toolCall));
    if (allowed) update("tool_call_update", { toolCallId, status: "in_progress" });
    // A refused call skips act, in which play notes failures, so even a strict script goes on
    // after a refusal.
    const { ok, text } = allowed ? await outcomeOf(call) : { ok: false, text: "Not allowed." };
    const content = [{ type: "content", ...words(text) }];
    update("tool_call_update", { toolCallId, status: ok ? "completed" : "failed", content });
  },
};

/** @param {object} toolCall */
async function permission(toolCall) {
  const id = randomUUID();
  const options = [
    { optionId: "yes", name: "Allow", kind: "allow_once" },
    { optionId: "no", name: "Reject", kind: "reject_once" },
  ];
  const params = { sessionId: conversation.id, toolCall, options };
  print({ jsonrpc: "2.0", id, method: "session/request_permission", params });
  // The reply is read in a later event, when the entry in asked is in place. Aborting the turn
  // does not end this wait, so a client that cancels must still reply.
  const result = await new Promise((answered) => asked.set(id, answered));
  // An error reply has no result and a cancelled outcome has no optionId, so both count as a
  // refusal.
  return result?.outcome?.optionId === "yes";
}

/**
 * What the agent answers to each request of the client.
 * @type {Record<string, (params: any) => Promise<object>>}
 */
const methods = {
  async initialize() {
    await prepare(script.start);
    return {
      protocolVersion: 1,
      agentCapabilities: { loadSession: given.sessions !== undefined, mcpCapabilities: { http: true, sse: false } },
      agentInfo: { name: "stand-in", title: "Stand-in", version: "1.0.0" },
      authMethods: [],
    };
  },
  async "session/new"({ cwd, mcpServers }) {
    await prepare(script.open);
    folder = cwd;
    conversation = new Conversation(given.sessions);
    connect(mcpServers);
    return { sessionId: conversation.id, configOptions: choices };
  },
  async "session/load"({ sessionId, cwd, mcpServers }) {
    await prepare(script.load);
    folder = cwd;
    const earlier = Conversation.load(given.sessions, sessionId);
    if (!earlier) throw new Error(`There is no session ${sessionId}.`);
    // Replaced only once the session is found, and before the replay, because update puts
    // conversation.id into what it prints.
    conversation = earlier;
    connect(mcpServers);
    for (const { by, text } of earlier.said) update(`${by}_message_chunk`, words(text));
    return { configOptions: choices };
  },
  async "session/set_config_option"({ configId, value }) {
    await prepare(script.choose);
    for (const choice of choices) if (choice.id === configId) choice.currentValue = value;
    return { configOptions: choices };
  },
  async "session/prompt"({ prompt }) {
    const running = new AbortController();
    turn = running;
    const elsewhere = given.only !== undefined && folder !== given.only;
    // In a folder other than the one --only names, conversation.next is not called, so the message
    // neither counts as a turn nor is saved.
    const steps = elsewhere ? [{ say: notHere(given.only) }] : conversation.next(script, prompt[0].text);
    const end = await play(steps, agent, running.signal, script);
    turn = undefined;
    if (end.status === "failed") throw new Error(end.words);
    const { input, output, cacheRead, cacheWrite, costUsd, context, contextWindow } = end.usage;
    if (context !== undefined)
      update("usage_update", {
        used: context,
        size: contextWindow ?? 0,
        ...(costUsd !== undefined && { cost: { amount: costUsd, currency: "USD" } }),
      });
    // A stop step gives its own words as the reason: a stop of "max_tokens" answers "max_tokens".
    // A failed turn has thrown above.
    const stopReason = { completed: "end_turn", interrupted: "cancelled", stopped: end.words }[end.status];
    const usage = {
      inputTokens: input,
      outputTokens: output,
      cachedReadTokens: cacheRead,
      cachedWriteTokens: cacheWrite,
    };
    return { stopReason, ...(input !== undefined && { usage }) };
  },
};

/** @param {string | undefined} place */
const notHere = (place) =>
  `I only stand in for an agent, and play my script in ${place} alone. I have done nothing here: choose another agent.`;

/**
 * Plays what comes before an answer.
 * @param {import("./script.mjs").Step[]} [steps]
 */
async function prepare(steps = []) {
  // Without a manner, words come unpaced and a failed tool call does not count, so only a fail
  // step throws. Nothing aborts this signal: session/cancel does not reach these steps.
  const { status, words: why } = await play(steps, agent, new AbortController().signal);
  if (status === "failed") throw new Error(why);
}

/** @param {{ name: string, url: string, headers: { name: string, value: string }[] }[]} servers */
function connect(servers) {
  // Without a server of this name designTools becomes undefined, even if the session before had
  // one, and tool steps then fail.
  const server = servers.find(({ name }) => name === "vesk");
  const headers = server?.headers.map(({ name, value }) => [name, value]) ?? [];
  designTools = server && { url: server.url, headers: Object.fromEntries(headers) };
}

/** @param {any} message */
async function receive({ id, method, params, result }) {
  // A cancel gets no reply of its own. A message without a method is a reply to permission, and
  // one with an unknown id is ignored.
  if (method === "session/cancel") turn?.abort();
  else if (method === undefined) asked.get(id)?.(result);
  else
    try {
      const act = methods[method];
      if (!act) throw new Error(`There is no method ${method}.`);
      print({ jsonrpc: "2.0", id, result: await act(params) });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      print({ jsonrpc: "2.0", id, error: { code: -32603, message } });
    }
}

// Neither handler is waited for, so a cancel or a permission reply is handled while a prompt is
// still playing.
listen(
  (message) => void receive(message),
  (text) => void receive({ id: "typed", method: "session/prompt", params: { prompt: [{ text }] } }),
);
