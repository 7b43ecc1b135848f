// Gives each chat's agent the design tools over the Model Context Protocol. The route has checked the chat and its
// token before anything reaches this module.

import { once } from "node:events";
import type { IncomingMessage, ServerResponse } from "node:http";
import { createMcpHandler, type McpHttpHandler, McpServer } from "@modelcontextprotocol/server";
import type { Hub } from "../hub.js";
import { INSTRUCTIONS } from "./instructions.js";
import { registerTools } from "./tools.js";

/** The largest request body taken. */
const MAX_BODY = 4 * 1_048_576;

export class VeskMcp {
  readonly hub: Hub;
  readonly version: string;
  /** By chat. */
  readonly handlers = new Map<string, McpHttpHandler>();

  constructor(hub: Hub, version: string) {
    this.hub = hub;
    this.version = version;
  }

  /** No session is kept between requests: the library builds a server for each. */
  handlerFor(threadId: string): McpHttpHandler {
    const known = this.handlers.get(threadId);
    if (known) return known;
    const { hub, version } = this;
    const build = () => {
      const server = new McpServer({ name: "vesk", version }, { instructions: INSTRUCTIONS });
      registerTools(server, { hub, threadId });
      return server;
    };
    const handler = createMcpHandler(build, {
      legacy: "stateless",
      maxRequestBodySize: MAX_BODY,
      onerror: (error) => console.error(`vesk mcp (${threadId}): ${error.message}`),
    });
    this.handlers.set(threadId, handler);
    return handler;
  }

  /** Finishes when the answer has been sent, or the client has gone away. */
  async serve(threadId: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      await this.#answer(threadId, request, response);
    } catch (error) {
      if (!request.socket.destroyed) throw error;
    }
  }

  async #answer(threadId: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const gone = new AbortController();
    response.once("close", () => gone.abort());

    const { method = "GET", url = "/" } = request;
    const body = method === "POST" ? await readBody(request) : undefined;
    if (body === null) {
      response.writeHead(413, { "content-type": "text/plain; charset=utf-8", connection: "close" });
      response.end("Request body too large.");
      return;
    }
    const headers = new Headers();
    for (const [name, values = []] of Object.entries(request.headersDistinct))
      for (const value of values) headers.append(name, value);
    const answer = await this.handlerFor(threadId).fetch(
      new Request(`http://127.0.0.1${url}`, { method, headers, body, signal: gone.signal }),
    );

    response.writeHead(answer.status, [...answer.headers].flat());
    for await (const chunk of answer.body ?? []) {
      if (gone.signal.aborted) return;
      if (!response.write(chunk)) await once(response, "drain", { signal: gone.signal });
    }
    response.end();
  }

  async close(): Promise<void> {
    await Promise.allSettled([...this.handlers.values()].map((handler) => handler.close()));
    this.handlers.clear();
  }
}

/** The whole body, or null as soon as it is too large. */
async function readBody(request: IncomingMessage): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  // Leaving the loop must not destroy the request's connection: the answer goes over it.
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > MAX_BODY) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
