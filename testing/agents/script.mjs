// What both stand-in agents share: reading a script, playing its steps, and remembering conversations. README.md
// describes the scripts.

import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { callTool } from "./mcp.mjs";

/**
 * @typedef {{ input?: number, output?: number, cacheRead?: number, cacheWrite?: number, costUsd?: number,
 *   context?: number, contextWindow?: number }} Usage
 * @typedef {Partial<{ say: string, tool: string, input: object, keep: Record<string, string>, run: string,
 *   write: string, text: string, todos: [string, string][], usage: Usage, limits: Record<string, number>,
 *   fail: string, stop: string, hang: "polite" | "deaf", die: number | NodeJS.Signals }>} Step
 * @typedef {{ turns: Step[][], pace?: number, strict?: boolean, models?: string[], efforts?: string[],
 *   start?: Step[], open?: Step[], load?: Step[], choose?: Step[] }} Script
 */

/**
 * A tool call: the name and kind by which the two protocols tell it, and the doing itself.
 * @typedef {{ ok: boolean, text: string }} Outcome
 * @typedef {{ name: string, title: string, kind: string, input: object, paths: string[], own: boolean,
 *   act: () => Promise<Outcome> }} Call
 */

/**
 * How one protocol tells what the agent does.
 * @typedef {object} Agent
 * @property {(word: string) => void} stream
 * @property {(text: string) => void} say
 * @property {(call: Call) => Promise<void>} call
 * @property {(items: { text: string, status: string }[]) => void} todos
 * @property {(windows: Record<string, number>) => void} limits
 * @property {() => void} alive
 * @property {() => import("./mcp.mjs").Server | undefined} designTools
 */

/** What the list of processes calls a program that hangs. */
export const HANGING = "hanging";

/** What steps kept of their tools' answers, by "$name". @type {Map<string, string | undefined>} */
const kept = new Map();

/** @typedef {{ status: "completed" | "interrupted" | "failed" | "stopped", words: string, usage: Usage }} End */

/**
 * @param {string | undefined} file
 * @returns {Script}
 */
export function readScript(file) {
  const path = file ?? fileURLToPath(new URL("demo.json", import.meta.url));
  const script = JSON.parse(readFileSync(path, "utf8"));
  if (!Array.isArray(script.turns) || !script.turns.every(Array.isArray) || script.turns.length === 0)
    throw new Error(`${path}: "turns" is not a list of lists of steps`);
  return script;
}

/**
 * Plays steps until they end, end the turn, or are interrupted.
 * @param {Step[]} steps
 * @param {Agent} agent
 * @param {AbortSignal} signal
 * @param {Pick<Script, "pace" | "strict">} [manner]
 * @returns {Promise<End>}
 */
export async function play(steps, agent, signal, { pace = 0, strict = false } = {}) {
  /** @type {Usage} */
  let usage = {};
  for (const step of steps) {
    if (signal.aborted) break;
    if (step.fail !== undefined) return { status: "failed", words: step.fail, usage };
    if (step.stop !== undefined) return { status: "stopped", words: step.stop, usage };
    if (step.die !== undefined) await die(step.die);
    if (step.hang !== undefined) await hang(step.hang, agent, signal);
    if (step.usage) usage = step.usage;
    if (step.limits) agent.limits(step.limits);
    if (step.todos) agent.todos(step.todos.map(([text, status]) => ({ text, status })));
    if (step.say !== undefined) await say(step.say, agent, signal, pace);
    const call = callOf(step, agent, signal);
    if (!call) continue;
    let failure = "";
    const act = async () => {
      const outcome = await outcomeOf(call);
      if (!outcome.ok) failure = `${call.title}: ${outcome.text}`;
      return outcome;
    };
    await agent.call({ ...call, act });
    if (strict && failure && !signal.aborted) return { status: "failed", words: failure, usage };
  }
  return { status: signal.aborted ? "interrupted" : "completed", words: "", usage };
}

/**
 * @param {string} text
 * @param {Agent} agent
 * @param {AbortSignal} signal
 * @param {number} pace
 */
async function say(text, agent, signal, pace) {
  for (const word of text.match(/\S+\s*|\s+/g) ?? []) {
    if (signal.aborted) return;
    agent.stream(word);
    if (pace > 0) await wait(pace);
  }
  agent.say(text);
}

/** @param {number | NodeJS.Signals} how */
async function die(how) {
  if (typeof how === "number") process.exit(how);
  process.kill(process.pid, how);
  await new Promise(() => {});
}

/**
 * @param {"polite" | "deaf"} how
 * @param {Agent} agent
 * @param {AbortSignal} signal
 */
async function hang(how, agent, signal) {
  if (how === "deaf") {
    process.on("SIGTERM", () => {});
    process.stdin.removeAllListeners();
    // No stand-in outlives the hub that started it, though.
    const hub = process.ppid;
    setInterval(() => process.ppid === hub || process.exit(), 1000);
  }
  process.title = HANGING;
  agent.alive();
  await new Promise((done) => {
    if (how === "polite") signal.addEventListener("abort", done);
  });
}

/**
 * @param {Step} step
 * @param {Agent} agent
 * @param {AbortSignal} signal
 * @returns {Call | undefined}
 */
function callOf({ tool, input: written = {}, keep = {}, run, write, text = "" }, agent, signal) {
  if (tool !== undefined) {
    const input = JSON.parse(JSON.stringify(written), (_, value) => kept.get(value) ?? value);
    const act = async () => {
      const server = agent.designTools();
      if (!server) return { ok: false, text: "There are no design tools." };
      const outcome = await callTool(server, tool, input, signal);
      for (const [name, pattern] of Object.entries(keep)) kept.set(`$${name}`, outcome.text.match(pattern)?.[1]);
      return outcome;
    };
    return { name: `mcp__vesk__${tool}`, title: `vesk_${tool}`, kind: "other", input, paths: [], own: false, act };
  }
  if (run !== undefined) {
    const act = () => shell(run, signal);
    return { name: "Bash", title: run, kind: "execute", input: { command: run }, paths: [], own: true, act };
  }
  if (write === undefined) return undefined;
  const path = resolve(write);
  const act = async () => {
    writeFileSync(path, text);
    return { ok: true, text: `Wrote ${path}` };
  };
  const given = { file_path: path, content: text };
  return { name: "Write", title: `Write ${write}`, kind: "edit", input: given, paths: [path], own: true, act };
}

/**
 * @param {string} command
 * @param {AbortSignal} signal
 * @returns {Promise<Outcome>}
 */
function shell(command, signal) {
  return new Promise((done) => {
    const child = spawn("sh", ["-c", command], { stdio: ["ignore", "pipe", "pipe"], signal });
    let text = "";
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding("utf8").on("data", (piece) => {
        text += piece;
      });
    child.on("error", (error) => done({ ok: false, text: error.message }));
    child.on("exit", (code) => setImmediate(() => done({ ok: code === 0, text: text.trim() || `Exit code ${code}` })));
  });
}

/**
 * What a call came to; failures are what the agent reads.
 * @param {Call} call
 * @returns {Promise<Outcome>}
 */
export async function outcomeOf(call) {
  try {
    return await call.act();
  } catch (error) {
    return { ok: false, text: error instanceof Error ? error.message : String(error) };
  }
}

/** One conversation: how many turns were played, and what was said. */
export class Conversation {
  /** @type {{ turns: number, said: { by: "user" | "agent", text: string }[] }} */
  #kept = { turns: 0, said: [] };
  #folder;

  /**
   * @param {string | undefined} folder
   * @param {string} [id]
   */
  constructor(folder, id = randomUUID()) {
    this.id = id;
    this.#folder = folder;
  }

  /**
   * An earlier conversation, or undefined when it isn't known.
   * @param {string | undefined} folder
   * @param {string} id
   */
  static load(folder, id) {
    const conversation = new Conversation(folder, id);
    const file = conversation.#file();
    if (file === undefined || !existsSync(file)) return undefined;
    conversation.#kept = JSON.parse(readFileSync(file, "utf8"));
    return conversation;
  }

  get said() {
    return this.#kept.said;
  }

  /**
   * The steps that answer a message.
   * @param {Script} script
   * @param {string} message
   */
  next({ turns }, message) {
    const steps = turns[Math.min(this.#kept.turns, turns.length - 1)] ?? [];
    this.#kept.turns += 1;
    this.#kept.said.push({ by: "user", text: message });
    for (const { say: text } of steps) if (text !== undefined) this.#kept.said.push({ by: "agent", text });
    const file = this.#file();
    if (file !== undefined) {
      mkdirSync(/** @type {string} */ (this.#folder), { recursive: true });
      writeFileSync(file, JSON.stringify(this.#kept));
    }
    return steps;
  }

  #file() {
    return this.#folder === undefined ? undefined : join(this.#folder, `${this.id.replace(/[^\w-]/g, "")}.json`);
  }
}

/**
 * Reads messages from standard input: JSON objects from a hub, or lines that a person types. The program ends with it.
 * @param {(message: any) => void} onMessage
 * @param {(text: string) => void} onTyped
 */
export function listen(onMessage, onTyped) {
  let rest = "";
  process.stdin.setEncoding("utf8").on("data", (text) => {
    const lines = (rest + text).split("\n");
    rest = lines.pop() ?? "";
    for (const line of lines)
      if (line.startsWith("{")) onMessage(JSON.parse(line));
      else if (line.trim() !== "") onTyped(line);
  });
  process.stdin.on("end", () => process.exit(0));
}

/** @param {object} message */
export const print = (message) => void process.stdout.write(`${JSON.stringify(message)}\n`);
