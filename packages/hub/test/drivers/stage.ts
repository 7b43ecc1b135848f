// A stage for the stand-in agents: one chat's driver, the part of a hub that its program talks to, and a
// look at what is still running.

import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { drivers } from "@gavrovesk/hub/drivers";
import type { Driver, DriverEvent, DriverOptions, GateCall, Harness } from "@gavrovesk/hub/drivers/types";
import type { DriverName } from "@gavrovesk/protocol/wire/agents";
import { createMcpHandler, fromJsonSchema, McpServer } from "@modelcontextprotocol/server";
import { vi } from "vitest";
import { HANGING, type Script } from "../../../../testing/agents/script.mjs";
import { scratch } from "../../../../testing/kicad.js";

/**
 * Goes into the hook URLs as a query and to the design tools as a token, but a request is let in
 * by its Authorization header alone.
 */
const TOKEN = "0123abcd";

/** A program that is one line of shell. */
export function program(line: string): string {
  const file = join(scratch("program"), "agent");
  // The shebang and the execute bits let a driver start the file directly as its command.
  writeFileSync(file, `#!/bin/sh\n${line}\n`, { mode: 0o755 });
  return file;
}

/** The hooks and design tools of one chat; shell commands that hold "secret" are refused. */
export async function chatServer() {
  // Grows with each hook call that brings the token, refused ones included, in the order they
  // came. Calls to the design tools are not noted here.
  const told: { hook: string; tool_name: string }[] = [];
  const mcp = createMcpHandler(() => {
    const server = new McpServer({ name: "vesk", version: "1.0.0" });
    const inputSchema = fromJsonSchema<{ net: string }>({ type: "object", properties: { net: { type: "string" } } });
    server.registerTool("board_get", { inputSchema }, async ({ net }) => ({
      content: [{ type: "text", text: net === "GND" ? "# Board" : `Not done: No net ${net}.` }],
      isError: net !== "GND",
    }));
    return server;
  });
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const body = Buffer.concat(chunks).toString();
    if (request.headers.authorization !== `Bearer ${TOKEN}`) return response.writeHead(401).end("Unauthorized");
    if (request.url === "/mcp/c1") {
      const headers = request.headers as Record<string, string>;
      // The tool handler takes a web Request, so Node's request is rebuilt as one, with the body
      // already read above.
      const answer = await mcp.fetch(new Request(`http://${headers.host}/mcp/c1`, { method: "POST", headers, body }));
      return response.writeHead(answer.status, Object.fromEntries(answer.headers)).end(await answer.text());
    }
    const call = JSON.parse(body);
    told.push({ hook: request.url!, tool_name: call.tool_name });
    // Compared with the bare path: a caller must take the key off the URL's query and send it as
    // the bearer token, or a call is noted but not refused.
    const refused = request.url === "/hooks/pre/c1" && refusal(call.tool_input) !== null;
    const hookSpecificOutput = { permissionDecision: "deny", permissionDecisionReason: refusal(call.tool_input) };
    response.end(refused ? JSON.stringify({ hookSpecificOutput }) : "");
  });
  // Port 0 lets the system choose a free one, which can be read from the server only once it
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    told,
    options: {
      hookUrl: `${address}/hooks/tool/c1?key=${TOKEN}`,
      preHookUrl: `${address}/hooks/pre/c1?key=${TOKEN}`,
      mcp: { url: `${address}/mcp/c1`, token: TOKEN },
      // The same rule as the pre hook's, for a driver that asks in the process and not over HTTP.
      gate: ({ input }: GateCall) => refusal(input),
    },
    close: () => void server.close(),
  };
}

/**
 * Searches the whole input as JSON, so the word is found at any depth, in keys too. The input must
 * not be undefined, which has no JSON text.
 */
const refusal = (input: unknown): string | null =>
  JSON.stringify(input).includes("secret") ? "Not done: That is secret." : null;

type TurnEnd = Extract<DriverEvent, { type: "turn.end" }>;

export interface Chat {
  driver: Driver & { interruptGraceMs: number; silenceMs?: number };
  events: DriverEvent[];
  folder: string;
  /** Sends a message and waits for the end of its turn. */
  turn(text?: string, choice?: { model?: string; effort?: string }): Promise<TurnEnd>;
  /** A variable that everything has which the chat's program started. */
  mark: string;
}

export interface Play extends Partial<DriverOptions> {
  script?: Script;
  /** Where the stand-in keeps its conversations. */
  sessions?: string;
  /** Another program than the stand-in. */
  command?: string;
  harness?: Partial<Harness>;
}

export function chat(driver: DriverName, { script, sessions, command, harness: own, ...options }: Play): Chat {
  const mark = `STAND_IN=${randomUUID()}`;
  const folder = scratch("chat");
  const file = join(folder, "script.json");
  writeFileSync(file, JSON.stringify(script ?? { turns: [[]] }));
  // A chat's own harness may replace any default but STAND_IN: the environment is merged last,
  // since runningOf finds the chat's processes by it. The slice drops the nine characters of
  // "STAND_IN=".
  const harness: Harness = {
    id: "stand-in",
    label: "Stand-in",
    driver,
    command: command ?? fileURLToPath(new URL(`../../../../testing/agents/${driver}.mjs`, import.meta.url)),
    args: command ? [] : ["--script", file, ...(sessions ? ["--sessions", sessions] : [])],
    efforts: [{ value: "high", label: "High" }],
    ...own,
    env: { ...own?.env, STAND_IN: mark.slice(9) },
  };
  // The caller's options come last, so those of chatServer replace the hook address given here.
  const made = drivers[driver](harness, {
    cwd: folder,
    sessionId: null,
    instructions: "Be exact.",
    hookUrl: "http://127.0.0.1:9/hooks/tool/c1",
    privateDir: join(folder, "run"),
    env: {},
    ...options,
  }) as Chat["driver"];
  const events: DriverEvent[] = [];
  made.onEvent((event) => events.push(event));
  return {
    driver: made,
    mark,
    events,
    folder,
    turn(text = "Go.", { model = null, effort = null }: { model?: string | null; effort?: string | null } = {}) {
      // Listens before it sends, so that even an immediate end is caught. Any turn.end resolves
      // it, so turns of one chat must not overlap.
      const end = new Promise<TurnEnd>((resolve) =>
        made.onEvent((event) => {
          if (event.type === "turn.end") resolve(event);
        }),
      );
      made.send(text, { model, effort });
      return end;
    },
  };
}

/** The command lines of all that runs of each chat's programs. */
export function runningOf(chats: readonly Chat[]): string[][] {
  const running = chats.map((): string[] => []);
  for (const id of readdirSync("/proc")) {
    if (!/^\d+$/.test(id)) continue;
    const env = readOr(`/proc/${id}/environ`);
    // Children inherit the variable, so what the program started is found too. A process of no
    // chat gives -1, where there is no list, and its command line isn't even read.
    const of = env.includes("STAND_IN=") ? chats.findIndex(({ mark }) => env.includes(mark)) : -1;
    running[of]?.push(readOr(`/proc/${id}/cmdline`).replaceAll("\0", " "));
  }
  return running;
}

/** Waits until each chat's stand-in has come to a step where it hangs. */
export const allHang = (chats: readonly Chat[]) =>
  vi.waitUntil(() => runningOf(chats).every((lines) => lines.some((line) => line.startsWith(HANGING))), {
    timeout: 60_000,
    interval: 100,
  });

/** Empty for a process that is gone. */
function readOr(file: string): string {
  // A process may end between the listing of /proc and this read, and some can't be read at all.
  // Latin-1 takes any byte.
  try {
    return readFileSync(file, "latin1");
  } catch {
    return "";
  }
}
