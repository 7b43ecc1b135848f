// Asks the installed agent programs about themselves: their version, whether they are signed in and through what, and
// which models they have. Each question starts a program, so the answers are kept for five minutes.

import type { ChildProcess } from "node:child_process";
import { mkdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { filled } from "@gavrovesk/protocol/json";
import { reasonOf } from "@gavrovesk/protocol/text";
import type { AgentConnection, AgentTemplate } from "@gavrovesk/protocol/wire/agents";
import { chatlessEnv } from "../drivers/program-env.js";
import type { Harness } from "../drivers/types.js";
import { findCommand, hasScreen, killTree, spawnCommand } from "../env.js";
import { crashReason, MB } from "../run.js";
import {
  type AgentCredential,
  parseVersion,
  probeModels,
  readCredentials,
  readJson,
  readList,
  readText,
  short,
  statusOf,
} from "./answers.js";
import { modelVariants, neededNode, signInLine, templateFor, textValues } from "./templates.js";

export interface CommandAnswer {
  ok: boolean;
  out: string;
}

export type RunCommand = (
  command: string,
  args: readonly string[],
  timeoutMs: number,
  cwd?: string,
  /** Beside the hub's own variables. */
  env?: Record<string, string>,
) => Promise<CommandAnswer>;

/** Runs a command line, given word by word, in a terminal window; answers whether it could. */
export type OpenTerminal = (line: string[]) => boolean | Promise<boolean>;

export interface ProbeOptions {
  run: RunCommand;
  /** Starts a program whose end nobody here waits for. */
  spawner: (command: string, args: readonly string[], env: Record<string, string>) => void;
  find: (command: string) => string | null;
  now: () => number;
  /** Whether a program can open the browser: its sign-in would lead nowhere else. */
  screen: boolean;
  /** Where programs are asked for their models: a folder of no project. */
  scratch: string;
  /** False: the programs are not asked for their models. */
  models: boolean;
  /** A sign-in has begun, whose end nobody here waits for. */
  signingIn: (agent: Harness) => void;
  /** Told without the agents that may have an account of their own. */
  answered: (connections: readonly AgentConnection[]) => void;
}

/** How long answers are good for. */
const TTL = 300_000;
/** How long a program may take to answer. */
const TIMEOUT = 10_000;

interface Probed {
  connection: AgentConnection;
  credentials?: AgentCredential[];
}

interface Remembered {
  at: number;
  /** Which agents were asked. */
  asked: string;
  list: AgentConnection[];
  credentials: Map<string, AgentCredential[]>;
}

/** Whether one program's sign-in reads differently in two lists: somebody has signed in or out between them. */
export function signInsDiffer(some: readonly AgentConnection[], others: readonly AgentConnection[]): boolean {
  const told = some.filter(({ path, signedIn }) => path !== null && signedIn !== null);
  return told.some(({ path, signedIn }) =>
    others.some((other) => other.path === path && other.signedIn !== null && other.signedIn !== signedIn),
  );
}

export class AgentConnections {
  /** What `answered` was told last, even if it no longer counts. */
  said: readonly AgentConnection[] = [];
  private readonly options: ProbeOptions;
  private remembered: Remembered | undefined;
  /** Grows whenever what was remembered is forgotten: an answer to an earlier question is not kept. */
  private forgotten = 0;

  constructor(
    private readonly harnesses: () => readonly Harness[],
    options: Partial<ProbeOptions> = {},
  ) {
    this.options = {
      run: runCommand,
      spawner: startSignIn,
      find: (command) => findCommand(command),
      now: Date.now,
      screen: hasScreen(),
      scratch: join(tmpdir(), "gavrovesk-agent-probe"),
      models: true,
      signingIn: () => {},
      answered: () => {},
      ...options,
    };
  }

  /** Every agent's answer, in the agents' order. Never fails: what went wrong is in the answers. */
  async connections(refresh = false): Promise<AgentConnection[]> {
    const { now } = this.options;
    const agents = this.harnesses();
    const asked = JSON.stringify(agents.map(({ id, command, env }) => [id, command, env]));
    const known = this.remembered;
    if (!refresh && known?.asked === asked && now() - known.at < TTL) return known.list;
    const { forgotten } = this;
    const at = now();
    const probed = await Promise.all(agents.map((agent) => this.probe(agent)));
    const list = probed.map(({ connection }) => connection);
    this.said = list.filter((_, i) => !hasOwnEnv(agents[i]!));
    this.options.answered(this.said);
    if (this.forgotten === forgotten) {
      const credentials = new Map<string, AgentCredential[]>();
      for (const { connection, credentials: held } of probed) if (held) credentials.set(connection.harness, held);
      this.remembered = { at, asked, list, credentials };
    }
    return list;
  }

  /** Asks one agent again; null when there is none of that id. */
  async refreshOne(id: string): Promise<AgentConnection | null> {
    const agent = this.harnesses().find((each) => each.id === id);
    if (!agent) return null;
    const { connection, credentials } = await this.probe(agent);
    const known = this.remembered;
    if (known) {
      const others = known.list.some(({ harness }) => harness === id);
      known.list = others
        ? known.list.map((other) => (other.harness === id ? connection : other))
        : [...known.list, connection];
      if (credentials) known.credentials.set(id, credentials);
    }
    return connection;
  }

  /** The credentials that each agent listed, by agent id: names and kinds, never a key. */
  credentials(): ReadonlyMap<string, readonly AgentCredential[]> {
    return this.remembered?.credentials ?? new Map();
  }

  /** The next question is asked anew. */
  invalidate(): void {
    this.remembered = undefined;
    this.forgotten++;
  }

  /** The arguments that have a program sign in in the browser, where one can open. */
  browserSignIn(template: AgentTemplate | null): readonly string[] | undefined {
    return this.options.screen ? statusOf(template).signIn : undefined;
  }

  /** Starts a sign-in, in the browser or else in a terminal, and doesn't wait for its end. */
  async signIn(id: string, terminal?: OpenTerminal): Promise<{ started: true }> {
    const agent = this.find(id);
    const template = templateFor(agent);
    const browser = this.browserSignIn(template);
    const line = filled(template?.signIn)?.trim().split(/\s+/);
    if (!browser && !(terminal && line)) throw new Error(`${agent.label} signs in in a terminal; Vesk can't start it.`);
    const path = this.installed(agent);
    if (browser) this.options.spawner(agent.command, browser, chatlessEnv(agent));
    else if (!(await terminal!([path, ...line!.slice(1)]))) throw new Error("No terminal to open here.");
    this.invalidate();
    this.options.signingIn(agent);
    return { started: true };
  }

  async signOut(id: string, args: readonly string[]): Promise<void> {
    const agent = this.find(id);
    this.installed(agent);
    const { ok, out } = await this.options.run(agent.command, args, TIMEOUT, undefined, chatlessEnv(agent));
    this.invalidate();
    if (!ok) throw new Error(`${agent.label} did not sign out: ${short(out)}.`);
  }

  private find(id: string): Harness {
    const agent = this.harnesses().find((each) => each.id === id);
    if (!agent) throw new Error(`No agent “${id}”.`);
    return agent;
  }

  private installed({ command, label }: Harness): string {
    const path = this.options.find(command);
    if (path === null) throw new Error(`${label} isn't installed.`);
    return path;
  }

  private async probe(agent: Harness): Promise<Probed> {
    const connection: AgentConnection = {
      harness: agent.id,
      installed: false,
      path: null,
      version: null,
      signedIn: null,
      via: null,
      signInCommand: null,
      canSignIn: false,
      models: [],
      checkedAt: this.options.now(),
      error: null,
    };
    try {
      const path = this.options.find(agent.command);
      if (path === null) return { connection };
      return await this.ask(agent, { ...connection, installed: true, path });
    } catch (error) {
      return { connection: { ...connection, error: short(reasonOf(error)) } };
    }
  }

  private async ask(agent: Harness, connection: AgentConnection): Promise<Probed> {
    const env = chatlessEnv(agent);
    const run = (args: readonly string[], cwd?: string) => this.options.run(agent.command, args, TIMEOUT, cwd, env);
    const complain = (out: string) => {
      connection.error ??= short(out);
    };
    const template = templateFor(agent);
    const { check, models } = statusOf(template);

    // An unknown command with arguments may only be what runs the agent, such as "node".
    const version = template || agent.args.length === 0 ? await run(["--version"]) : null;
    if (version?.ok) connection.version = parseVersion(version.out);
    else if (version) complain(version.out);
    connection.signInCommand = signInLine(template, agent.command);
    connection.canSignIn = this.browserSignIn(template) !== undefined;

    let credentials: AgentCredential[] | undefined;
    /** What a check in words answered: it may name the models, too. */
    let said: CommandAnswer | undefined;
    if (check) {
      const answer = await run(check.args);
      if (check.json) {
        const state = readJson(answer.out, check.json);
        if (state.signedIn === null) complain(answer.out);
        Object.assign(connection, state);
      } else if (check.text) {
        const state = readText(answer.out, check.text);
        // A program may end with a failure to say that it is signed out.
        if (answer.ok || state.signedIn === false) Object.assign(connection, state);
        else complain(answer.out);
        if (answer.ok) said = answer;
      } else if (!answer.ok) complain(answer.out);
      else if (check.list) {
        const items = readList(answer.out, check.list);
        credentials = readCredentials(items, (check.list as { credentials?: unknown }).credentials);
        connection.signedIn = credentials.length > 0;
        connection.via = credentials.map(({ name }) => name).join(", ") || null;
      }
    }

    if (this.options.models && models?.probe) {
      if (connection.signedIn) await this.askForModels(run, models.probe, template, connection);
    } else if (this.options.models && models?.list) {
      const answer = models.args ? await run(models.args) : said;
      if (answer?.ok) connection.models = readList(answer.out, models.list).map((value) => ({ value, label: value }));
      else if (answer) complain(answer.out);
    }
    const crash =
      template && version?.ok === false && connection.signedIn === null && crashReason(version.out, neededNode(agent));
    if (crash) connection.broken = crash;
    return { connection, ...(credentials && { credentials }) };
  }

  private async askForModels(
    run: (args: readonly string[], cwd: string) => Promise<CommandAnswer>,
    probe: unknown,
    template: AgentTemplate | null,
    connection: AgentConnection,
  ): Promise<void> {
    const { scratch } = this.options;
    try {
      mkdirSync(scratch, { recursive: true });
      const ask = async (args: string[]) => (await run(args, scratch)).out;
      const { models, resolved } = await probeModels(ask, probe, modelVariants(template));
      if (models.length > 0) Object.assign(connection, { models, resolved });
    } catch {
      // the template's own models do
    }
  }
}

/** Whether the person gave the agent variables, which may sign it in otherwise than its program is elsewhere. */
export function hasOwnEnv(agent: Harness): boolean {
  const usual = textValues(templateFor(agent)?.env);
  return Object.keys(agent.env ?? {}).some((name) => !Object.hasOwn(usual, name));
}

/** How long a program that has ended may leave its output open: something that it started can hold it for ever. */
const DRAIN_MS = 1000;

/** Runs a program and gathers all that it prints. Never throws. */
export const runCommand: RunCommand = (command, args, timeoutMs, cwd, env) =>
  new Promise((resolve) => {
    try {
      const child = spawnCommand(command, args, {
        cwd,
        env: { ...process.env, ...env, NO_COLOR: "1", CI: "1" },
        stdio: ["ignore", "pipe", "pipe"],
        detached: process.platform !== "win32",
      });
      let out = "";
      for (const stream of [child.stdout!, child.stderr!])
        stream.setEncoding("utf8").on("data", (text: string) => {
          if (out.length < MB) out += text;
        });
      let drain: NodeJS.Timeout | undefined;
      const answer = (ok: boolean) => {
        clearTimeout(timer);
        clearTimeout(drain);
        child.stdout!.destroy();
        child.stderr!.destroy();
        resolve({ ok, out });
      };
      const timer = setTimeout(() => {
        killTree(child, "SIGKILL", true);
        answer(false);
      }, timeoutMs);
      child.on("error", (error) => {
        out ||= error.message;
        answer(false);
      });
      child.on("exit", (code) => {
        drain = setTimeout(() => answer(code === 0), DRAIN_MS);
      });
      child.on("close", (code) => answer(code === 0));
    } catch (error) {
      resolve({ ok: false, out: reasonOf(error) });
    }
  });

// A sign-in ends with the hub, but not what it has opened: that may be the person's browser.
const signIns = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of signIns) killTree(child);
});

function startSignIn(command: string, args: readonly string[], env: Record<string, string>): void {
  try {
    const child = spawnCommand(command, args, { env: { ...process.env, ...env }, detached: true, stdio: "ignore" });
    signIns.add(child);
    child.on("error", () => {}).on("exit", () => signIns.delete(child));
    child.unref();
  } catch {
    // nobody waits for it
  }
}
