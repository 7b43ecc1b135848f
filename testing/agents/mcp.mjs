// Calls the tools of an MCP server over HTTP, as agent programs do: JSON-RPC in POST requests, answered by
// plain JSON or by an event stream.

const VERSION = "2025-06-18";

/** @typedef {{ url: string, headers: Record<string, string> }} Server */

/**
 * Calls one tool and answers what it said.
 * @param {Server} server
 * @param {string} name
 * @param {object} input
 * @param {AbortSignal} signal
 * @returns {Promise<{ ok: boolean, text: string }>}
 */
export async function callTool(server, name, input, signal) {
  const result = await askTools(server, "tools/call", { name, arguments: input }, signal);
  /** @type {{ type: string, text?: string }[]} */
  const content = result.content ?? [];
  return { ok: result.isError !== true, text: content.map((part) => part.text ?? `[${part.type}]`).join("\n") };
}

/**
 * One request in a session of its own.
 * @param {Server} server
 * @param {string} method
 * @param {object} params
 * @param {AbortSignal} [signal]
 * @returns {Promise<any>}
 */
export async function askTools(server, method, params, signal) {
  const hello = { protocolVersion: VERSION, capabilities: {}, clientInfo: { name: "stand-in", version: "1.0.0" } };
  const opened = await post(server, { id: 1, method: "initialize", params: hello }, signal);
  const session = opened.headers.get("mcp-session-id");
  const within = {
    url: server.url,
    headers: { ...server.headers, "mcp-protocol-version": VERSION, ...(session && { "mcp-session-id": session }) },
  };
  await answerOf(opened, 1);
  await post(within, { method: "notifications/initialized" }, signal);
  return answerOf(await post(within, { id: 2, method, params }, signal), 2);
}

/**
 * @param {Server} server
 * @param {object} message
 * @param {AbortSignal | undefined} signal
 */
async function post({ url, headers }, message, signal) {
  const response = await fetch(url, {
    method: "POST",
    headers: { ...headers, "content-type": "application/json", accept: "application/json, text/event-stream" },
    body: JSON.stringify({ jsonrpc: "2.0", ...message }),
    ...(signal && { signal }),
  });
  if (!response.ok) throw new Error(`The design tools answered ${response.status}: ${await response.text()}`);
  return response;
}

/**
 * @param {Response} response
 * @param {number} id
 */
async function answerOf(response, id) {
  const text = await response.text();
  const streamed = response.headers.get("content-type")?.includes("text/event-stream");
  const messages = streamed ? [...text.matchAll(/^data: ?(.+)$/gm)].map(([, data]) => data ?? "") : [text];
  const answer = messages.map((message) => JSON.parse(message)).find((message) => message.id === id);
  if (!answer) throw new Error("The design tools gave no answer.");
  if (answer.error) throw new Error(answer.error.message);
  return answer.result;
}
