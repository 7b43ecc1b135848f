// Serves one client's WebSocket: the hello with every event so far, then whatever changes, and the answers to requests.

import { deviceAllowed, hostAction } from "@gavrovesk/protocol/access";
import { type FailureCode, failureCode } from "@gavrovesk/protocol/failure";
import { isRecord, isText, recordOf } from "@gavrovesk/protocol/json";
import { entryOf } from "@gavrovesk/protocol/state";
import type { HubHello, HubMessage, HubReply } from "@gavrovesk/protocol/wire";
import type { WebSocket } from "ws";
import { templateById } from "../agents/templates.js";
import { giveWay } from "../giveway.js";
import { type Handlers, withoutEnv } from "../handlers.js";
import { logFailure, refusalOf } from "../hub/core.js";
import type { Hub } from "../hub.js";
import { BUILD, VERSION } from "../shipped/version.js";
import type { Front } from "./fronts.js";
import { attendedTask } from "./tasks.js";

/** Events read at a time for a hello: some milliseconds' work, so that other requests come in between. */
const SLICE = 2000;

const COMMA = Buffer.from(",");

/** A client that leaves more than this unread is cut off. It gets everything again when it comes back. */
const MAX_UNREAD = 128 * 1_048_576;

/** Returns at once; all else happens as the socket's messages come. */
export function connect(
  hub: Hub,
  handlers: Handlers,
  ws: WebSocket,
  front: Pick<Front, "kind">,
  deviceId: string | null,
) {
  const access = front.kind === "local" ? null : deviceId === null ? "device" : hub.devices().accessOf(deviceId);
  const client = new Client(ws);
  const may = (method: string) => access === null || deviceAllowed(method, access);

  // The log's end and the subscription are taken in one step, so that no event is missed or told twice.
  const upTo = hub.opts.store.lastSeq;
  const own = new Set<string>();
  const unsubscribe = hub.subscribe((message) => {
    const { kind } = message;
    if (kind === "task" && own.has(message.id)) return;
    if (kind === "devices" && front.kind === "device") return;
    if ((kind === "system" || kind === "usage") && !may(`${kind}.status`)) return;
    client.send(pushText(message));
  });
  const rest: Omit<HubHello, "kind" | "version" | "build" | "events"> = {
    limits: Object.fromEntries(hub.limits),
    replies: hub.replies.texts(),
    waits: Object.fromEntries(hub.waits),
    tasks: Object.fromEntries(hub.tasks),
    agents: hub.agentSettings(),
    providers: hub.providers().current(),
    ...(access !== null && { device: true, access, hub: hub.devices().name }),
  };
  client.hello(hub, upTo, rest).catch((error) => {
    logFailure("Sending the log to a client")(error);
    ws.terminate();
  });

  let stage = "";
  const countView = (view: unknown) => {
    const seen = recordOf(view).stage;
    const now = isText(seen) ? seen.toLowerCase() : "";
    if (now === "" || now === stage) return null;
    stage = now;
    return `stage.${now}`;
  };

  const answer = async ({ id, method, params }: { id: number; method?: unknown; params?: unknown }) => {
    const refuse = (error: string, code?: FailureCode) =>
      client.send(JSON.stringify({ kind: "reply", id, ok: false, error, code } satisfies HubReply));
    const handler = isText(method) ? handlers.get(method) : undefined;
    if (!isText(method) || !handler)
      return refuse(`Unknown method: ${isText(method) ? method : JSON.stringify(method)}`);
    if (access !== null && (!may(method) || hostAction(method, params))) return refuse("Not available remotely.");
    try {
      const asker = { own, isThere: () => ws.readyState === ws.OPEN };
      const result = await attendedTask(hub, method, params, asker, async () => handler(params, ws));
      const reply = JSON.stringify({ kind: "reply", id, ok: true, result });
      for (const name of method === "ui.view"
        ? [countView(recordOf(params).view)]
        : usesOf(hub, method, params, result))
        if (name !== null) hub.usage().count(name);
      client.send(reply);
    } catch (error) {
      hub.usage().count(`failed.${method}`);
      refuse(refusalOf(method, error), failureCode(error));
    }
  };

  ws.on("message", (data) => {
    // A revoked device may go on asking until it takes note of the close.
    if (ws.readyState !== ws.OPEN) return;
    const request = readRequest(data.toString());
    if (request) void answer(request);
  });
  ws.on("error", () => {
    // the socket closes
  });
  ws.on("close", () => {
    unsubscribe();
    for (const service of Object.values(hub.services)) service.clientLeft(ws);
  });
}

function readRequest(text: string): { id: number; method?: unknown; params?: unknown } | null {
  try {
    const message: unknown = JSON.parse(text);
    return isRecord(message) && typeof message.id === "number" ? { ...message, id: message.id } : null;
  } catch {
    return null;
  }
}

/** What is sent to one client: the hello first, and all else behind it. */
class Client {
  readonly #ws: WebSocket;
  /** What waits for the end of the hello; null after it. */
  #waiting: string[] | null = [];
  #waitingLength = 0;

  constructor(ws: WebSocket) {
    this.#ws = ws;
  }

  send(text: string): void {
    if (this.#ws.readyState !== this.#ws.OPEN) return;
    if (this.#ws.bufferedAmount + this.#waitingLength > MAX_UNREAD) this.#ws.terminate();
    else if (this.#waiting === null) this.#ws.send(text);
    else {
      this.#waiting.push(text);
      this.#waitingLength += text.length;
    }
  }

  /** Sends the log as one message in pieces, each read from the file when the client has taken the one before. */
  async hello(hub: Hub, upTo: number, rest: object): Promise<void> {
    const { store } = hub.opts;
    const head = JSON.stringify({ kind: "hello", version: VERSION, build: BUILD });
    const start = Buffer.from(`${head.slice(0, -1)},"events":[`);
    let piece = Buffer.concat([start, store.json(0, Math.min(SLICE, upTo))]);
    for (let after = SLICE; after < upTo; after += SLICE) {
      const sent = this.#piece(piece, false);
      piece = Buffer.concat([COMMA, store.json(after, Math.min(after + SLICE, upTo))]);
      if (!(await sent)) return;
      await giveWay();
    }
    await this.#piece(Buffer.concat([piece, Buffer.from(`],${JSON.stringify(rest).slice(1)}`)]), true);

    const waiting = this.#waiting ?? [];
    this.#waiting = null;
    this.#waitingLength = 0;
    for (const text of waiting) this.send(text);
  }

  /** Answers whether the client is still there. */
  #piece(data: Buffer, fin: boolean): Promise<boolean> {
    return new Promise((resolve) => {
      if (this.#ws.readyState !== this.#ws.OPEN) return resolve(false);
      this.#ws.send(data, { fin, binary: false }, (error) => resolve(!error));
    });
  }
}

/** Each push is written once for all clients, which are told of it one after the other. */
let written: { message: HubMessage; text: string } | undefined;

function pushText(message: HubMessage): string {
  if (written?.message !== message)
    written = {
      message,
      text: JSON.stringify(message.kind === "agents" ? { ...message, state: withoutEnv(message.state) } : message),
    };
  return written.text;
}

// Usage statistics

const USAGE_OF: ReadonlyMap<string, string> = new Map([
  ["project.add", "projects.opened"],
  ["draft.approve", "changes.applied"],
  ["draft.discard", "changes.discarded"],
  ["review.checks", "checks"],
  ["sim.run", "sim.circuit"],
  ["sim.runSetup", "sim.rf"],
  ["thermal.run", "sim.thermal"],
  ["em.run", "rf.feed"],
  ["em.antennaRun", "rf.antenna"],
  ["em.tune", "rf.tune"],
  ["em.match", "rf.match"],
  ["layout.edit", "layout.edits"],
  ["layout.check", "layout.checks"],
  ["fab.outputs", "fab.outputs"],
  ["panel.build", "panels.built"],
  ["part.swap", "parts.swapped"],
  ["library.search", "library.searches"],
  ["brief.edit", "brief.edits"],
]);

/** What a request that succeeded counts as. */
function usesOf(hub: Hub, method: string, params: unknown, result: unknown): string[] {
  if (method === "project.pick") return result === null ? [] : ["projects.opened"];
  if (method === "thread.create") {
    const thread = entryOf(hub.state.threads, String(recordOf(result).threadId));
    return thread ? [`chats.${thread.mode}`] : [];
  }
  if (method === "turn.send") {
    const agent = entryOf(hub.state.threads, String(recordOf(params).threadId))?.harness ?? "";
    return ["turns", `agent.${templateById(agent) ? agent : "custom"}`];
  }
  return [USAGE_OF.get(method) ?? []].flat();
}
