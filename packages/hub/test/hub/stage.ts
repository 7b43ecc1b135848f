// A whole hub for tests: a throw-away home and project, the stand-in agent, and the part of the server that agent
// programs talk to.

import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { writeFiles } from "@gavrovesk/hub/design/write";
import type { Harness } from "@gavrovesk/hub/drivers/types";
import { Hub, type HubOptions } from "@gavrovesk/hub/hub";
import { EventStore } from "@gavrovesk/hub/store";
import type { EventType, HubEvent } from "@gavrovesk/protocol/events";
import { escapeRegExp } from "@gavrovesk/protocol/text";
import type { HubMessage } from "@gavrovesk/protocol/wire";
import type { DriverName } from "@gavrovesk/protocol/wire/agents";
import { afterEach, expect, vi } from "vitest";
import type { Script } from "../../../../testing/agents/script.mjs";
import { scratch } from "../../../../testing/kicad.js";
import { eventually, WAIT_MS } from "../../../../testing/wait.js";

export interface Scene extends Partial<HubOptions> {
  script?: Script;
  driver?: DriverName;
  /** What the agent's record says beyond its program. */
  agent?: Partial<Harness>;
  /** A folder whose copy becomes the project; a small design without KiCad's own files unless given. */
  design?: string;
}

const stages: Stage[] = [];
afterEach(async () => {
  for (const stage of stages.splice(0)) await stage.end();
});

export class Stage {
  readonly home = scratch("home");
  readonly root = join(scratch("project"), "amp");
  readonly sessions = join(this.home, "sessions");
  readonly messages: HubMessage[] = [];
  hub!: Hub;
  projectId = "";
  #store!: EventStore;
  #options: Partial<HubOptions> & Pick<HubOptions, "harnesses">;
  readonly #server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const [, , kind, threadId = ""] = new URL(request.url!, "http://hub").pathname.split("/");
    const body = JSON.parse(Buffer.concat(chunks).toString());
    const answer = kind === "pre" ? await this.hub.beforeTool(threadId, body) : await this.hub.toolHook(threadId, body);
    response.end(answer ? JSON.stringify(answer) : "");
  });

  constructor({ script, driver = "stream-json", agent, design, ...options }: Scene) {
    if (design) cpSync(design, this.root, { recursive: true });
    else {
      mkdirSync(this.root);
      writeFileSync(join(this.root, "amp.kicad_pro"), "{}");
      writeFileSync(join(this.root, "amp.kicad_sch"), "(kicad_sch (version 20250114))\n");
    }
    this.play(script ?? { turns: [[{ say: "Done." }]] });
    const harness: Harness = {
      id: "stand-in",
      label: "Stand-in",
      driver,
      command: fileURLToPath(new URL(`../../../../testing/agents/${driver}.mjs`, import.meta.url)),
      args: ["--script", join(this.home, "script.json"), "--sessions", this.sessions],
      ...agent,
    };
    const quiet = { prebuild3d: false, mcp: false, library: false };
    // Whose a hand edit is must not depend on how busy the machine is.
    this.#options = { harnesses: [harness], ...quiet, beforeHandEditMs: WAIT_MS, ...options };
  }

  /** What the agent does from its next program on. One that is just starting may read this script or the one before. */
  play(script: Script): void {
    const file = join(this.home, "script.json");
    writeFileSync(`${file}.new`, JSON.stringify(script));
    renameSync(`${file}.new`, file);
  }

  async begin(): Promise<this> {
    await new Promise<void>((resolve) => this.#server.listen(0, "127.0.0.1", resolve));
    this.open();
    this.projectId = await this.hub.addProject(this.root);
    return this;
  }

  open(): void {
    this.#store = new EventStore(join(this.home, "events.sqlite"));
    this.hub = new Hub({
      store: this.#store,
      baseUrl: () => `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`,
      dataDir: this.home,
      privateDir: join(this.home, "run"),
      ...this.#options,
    });
    this.hub.subscribe((message) => this.messages.push(message));
  }

  /** Ends the hub and starts another on the same home. */
  async restart(): Promise<void> {
    await this.hub.close();
    this.#store.close();
    this.open();
  }

  async end(): Promise<void> {
    await this.hub.close();
    this.#server.close();
  }

  events<Type extends EventType>(type: Type): HubEvent<Type>[] {
    return this.hub.events().filter((event) => event.type === type) as HubEvent[] as HubEvent<Type>[];
  }

  thread(threadId: string) {
    return this.hub.state.threads[threadId]!;
  }

  /** Waits until the chat has ended so many turns and is idle. */
  async turns(threadId: string, count: number): Promise<void> {
    await eventually(() => {
      const ended = this.thread(threadId).items.filter(({ kind }) => kind === "turn-end").length;
      if (ended < count || this.thread(threadId).runningTurn !== null) throw new Error(`${ended} turns have ended.`);
    }, 20);
  }

  /** Every message that the agent was ever sent. */
  heard(): string[] {
    if (!existsSync(this.sessions)) return [];
    return readdirSync(this.sessions).flatMap((name) => {
      const { said } = JSON.parse(readFileSync(join(this.sessions, name), "utf8"));
      return (said as { by: string; text: string }[]).filter(({ by }) => by === "user").map(({ text }) => text);
    });
  }
}

export async function stage(scene: Scene = {}): Promise<Stage> {
  const made = new Stage(scene);
  stages.push(made);
  return made.begin();
}

/** A sheet for tests that only ask which one stands where. */
export const sheetOf = (name: string): string => `(kicad_sch (uuid "${name}"))\n`;

/** A refusal, or its end, in which each TIME stands for one that nobody knows beforehand. */
export const refusal = (text: string): RegExp =>
  new RegExp(`${escapeRegExp(text).replaceAll("TIME", "\\d{4}-\\d\\d-\\d\\dT[\\d:.]+Z")}$`);

/** Adds a line to a file as the pipelines write it. */
export const append = (root: string, path: string) =>
  writeFiles(root, [{ path, data: `${readFileSync(join(root, path), "utf8")}\n` }]);

/** From now on nothing can be told, until `end`, which answers what the hub said of it. It may complain of nothing else. */
export function fullLog({ hub }: Stage) {
  const full = "disk full";
  const telling = vi.spyOn(hub.opts.store, "append").mockImplementation(() => {
    throw new Error(full);
  });
  const logging = vi.spyOn(console, "error").mockImplementation(() => {});
  const end = () => {
    const said = logging.mock.calls.map(String);
    for (const spy of [telling, logging]) spy.mockRestore();
    expect(said.filter((line) => !line.includes(full))).toEqual([]);
    return said;
  };
  return { end };
}
