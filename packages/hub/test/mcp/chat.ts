// A chat whose design tools are called as agent programs call them: over HTTP, through the whole tool server.

import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { VeskMcp } from "@gavrovesk/hub/mcp/server";
import type { ThreadMode } from "@gavrovesk/protocol/events";
import { afterEach } from "vitest";
import { type Scene, type Stage, stage } from "../hub/stage.js";

export interface Chat {
  stage: Stage;
  threadId: string;
  mcp: VeskMcp;
  /** Where the chat's agent finds its tools. */
  url: string;
  // biome-ignore lint/suspicious/noExplicitAny: whatever the server answers
  ask(method: string, params: object): Promise<any>;
  /** Calls a tool; answers what it said, or the failure after "✗ ". */
  call(name: string, input?: object): Promise<string>;
}

const closing: (() => unknown)[] = [];
afterEach(async () => {
  for (const close of closing.splice(0)) await close();
});

export async function chat(scene: Scene = {}, mode: ThreadMode = "direct"): Promise<Chat> {
  const made = await stage({ watch: false, ...scene });
  return chatOf(made, made.hub.createThread(made.projectId, { mode }));
}

export async function chatOf(made: Stage, threadId: string): Promise<Chat> {
  const mcp = new VeskMcp(made.hub, "1.2.3");
  const server = createServer((request, response) => void mcp.serve(threadId, request, response));
  // A test that holds the loop while KiCad runs would find its idle connection closed as it sends the next call.
  server.keepAliveTimeout = 0;
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  closing.push(async () => {
    await mcp.close();
    server.closeAllConnections();
    server.close();
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp/${threadId}`;
  const ask = async (method: string, params: object) => {
    const headers = { "content-type": "application/json", accept: "application/json, text/event-stream" };
    const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method, params });
    const said = await (await fetch(url, { method: "POST", headers, body })).text();
    const { result, error } = JSON.parse(/^data: (.+)$/m.exec(said)?.[1] ?? said);
    return result ?? { error: error.message };
  };
  const call = async (name: string, input: object = {}) => {
    const { content, isError } = await ask("tools/call", { name, arguments: input });
    const text = content.map((part: { text?: string; type: string }) => part.text ?? `[${part.type}]`).join("\n");
    return isError ? `✗ ${text}` : text;
  };
  return { stage: made, threadId, mcp, url, ask, call };
}

/** The rows of an answer's table. */
export const rowsOf = (answer: string) =>
  answer
    .split("\n")
    .filter((line) => line.startsWith("| "))
    .slice(2)
    .map((line) => line.slice(2, -2).split(" | "));
