// Clients of a served hub: plain requests with any header, and sockets that fold what they are told, as the UI does.

import { type OutgoingHttpHeaders, request as plain } from "node:http";
import { request as secure } from "node:https";
import { WS_AUTH_PREFIX, WS_PROTOCOL } from "@gavrovesk/hub/auth";
import { type RunningServer, startServer } from "@gavrovesk/hub/server";
import { fold, foldAll } from "@gavrovesk/protocol/fold";
import type { HubState } from "@gavrovesk/protocol/state";
import type { HubHello, HubMessage, HubReply } from "@gavrovesk/protocol/wire";
import { afterEach } from "vitest";
import { WebSocket } from "ws";
import { type Scene, type Stage, stage } from "../hub/stage.js";

const closing: (() => unknown)[] = [];
afterEach(async () => {
  for (const close of closing.splice(0).reverse()) await close();
});

export interface Served {
  stage: Stage;
  server: RunningServer;
  /** Where the local front is; the device front once remote access is on. */
  local: string;
  /** The credential of this computer's own UI. */
  token: string;
}

export async function served(scene: Scene = {}, uiDir: string | null = null): Promise<Served> {
  let server: RunningServer;
  const baseUrl = () => `http://127.0.0.1:${server.port}`;
  const made = await stage({ watch: false, mcp: true, baseUrl, ...scene });
  server = await startServer(made.hub, { port: 0, uiDir, announce: false });
  closing.push(() => server.close());
  return { stage: made, server, local: baseUrl(), token: made.hub.auth.uiToken() };
}

/** Switches remote access on and answers where the device front is. */
export async function remote({ stage: { hub } }: Served): Promise<string> {
  await hub.devices().setEnabled(true, 0);
  return `https://127.0.0.1:${hub.devices().state().listening}`;
}

export interface Paired {
  token: string;
  deviceId: string;
}

/** Pairs a device as it would itself; the person allows it. */
export async function pair({ stage: { hub } }: Served, front: string, kind: "phone" | "computer"): Promise<Paired> {
  const { link, computerLink } = hub.devices().openPairing();
  const code = new URL((kind === "phone" ? link : computerLink)!).searchParams.get("c");
  const stop = hub.devices().onChange(({ pending: [ask] }) => {
    if (ask) queueMicrotask(() => hub.devices().decide(ask.id, true));
  });
  const answer = await ask(front, "POST", "/api/pair", {}, JSON.stringify({ code, kind, name: kind }));
  stop();
  return JSON.parse(answer.body);
}

/** Everything that hubs answered and pushed in this file, to look for secrets in. */
export const heard: string[] = [];

export interface Answer {
  status: number;
  headers: Record<string, string>;
  body: string;
}

/** One request over a connection of its own, with its path just as given. */
export function ask(
  base: string,
  method: string,
  path: string,
  headers: OutgoingHttpHeaders = {},
  body = "",
): Promise<Answer> {
  const { hostname, port, protocol } = new URL(base);
  const options = { hostname, port, method, path, headers, rejectUnauthorized: false, agent: false as const };
  return new Promise((resolve, reject) => {
    const request = (protocol === "https:" ? secure : plain)(options, async (response) => {
      const chunks: Buffer[] = [];
      for await (const chunk of response) chunks.push(chunk as Buffer);
      const text = Buffer.concat(chunks).toString();
      heard.push(text);
      resolve({ status: response.statusCode!, headers: response.headers as Record<string, string>, body: text });
    });
    request.on("error", reject);
    request.end(body);
  });
}

export const bearing = (token: string) => ({ authorization: `Bearer ${token}` });

export class Client {
  readonly ws: WebSocket;
  readonly pushes: HubMessage[] = [];
  hello!: HubHello;
  state!: HubState;
  readonly #waiting = new Map<number, (reply: HubReply) => void>();
  #lastId = 0;
  /** Replies that nothing waited for. */
  stray = 0;

  constructor(base: string, token: string) {
    const url = `${base.replace("http", "ws")}/ws`;
    this.ws = new WebSocket(url, [WS_PROTOCOL, WS_AUTH_PREFIX + token], { rejectUnauthorized: false });
    closing.push(() => this.ws.terminate());
  }

  /** Ready once the hello is folded. */
  open(): Promise<this> {
    return new Promise((resolve, reject) => {
      this.ws.on("error", reject);
      this.ws.on("message", (data) => {
        if (`${data}`.length < 1e6) heard.push(`${data}`);
        const message = JSON.parse(`${data}`) as HubHello | HubReply | HubMessage;
        if (message.kind === "hello") {
          this.hello = message;
          this.state = foldAll(message.events);
          resolve(this);
        } else if (message.kind === "reply") {
          const settle = this.#waiting.get(message.id);
          this.#waiting.delete(message.id);
          if (settle) settle(message);
          else this.stray++;
        } else {
          if (message.kind === "event") this.state = fold(this.state, message.event);
          this.pushes.push(message);
        }
      });
    });
  }

  call(method: unknown, params?: unknown): Promise<HubReply> {
    const id = ++this.#lastId;
    this.ws.send(JSON.stringify({ id, method, params }));
    return new Promise((resolve) => this.#waiting.set(id, resolve));
  }

  /** The call's result, or its error. */
  async ask(method: unknown, params?: unknown): Promise<unknown> {
    const reply = await this.call(method, params);
    return reply.ok ? reply.result : reply.error;
  }

  closed(): Promise<string> {
    return new Promise((resolve) => this.ws.on("close", (code, reason) => resolve(`${code} ${reason}`)));
  }
}

export const client = (base: string, token: string): Promise<Client> => new Client(base, token).open();
