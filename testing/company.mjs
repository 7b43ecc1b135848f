// Two chats in one project, whose agents you play by hand, beside what the person does in the page and in KiCad: for
// trying what happens when several are at work. The hub runs where KiCad is, as an ordinary user with a home of its own
// (as root, and with `npm run build` done).
//
//     node testing/company.mjs FOLDER up PROJECT         copies a KiCad project into the new FOLDER and starts a hub on it
//     node testing/company.mjs FOLDER tools [TOOL]       the design tools, or all that an agent is told of one
//     node testing/company.mjs FOLDER call A TOOL INPUT  chat A's agent calls a tool, in a turn that lasts until its `end`
//     node testing/company.mjs FOLDER end A
//     node testing/company.mjs FOLDER ask METHOD INPUT   a request of the person's; METHOD@A is about chat A
//     node testing/company.mjs FOLDER page NAME CODE     runs CODE with Playwright's `page`, and prints what it returns;
//                                                        "person" is signed in, any other NAME is a browser to be paired
//     node testing/company.mjs FOLDER run CMD [ARG ...]  in the project's folder, as that user, with KiCad's programs
//     node testing/company.mjs FOLDER kill | start | stop
//
// INPUT is JSON, or "-" for standard input. Every call goes into FOLDER/calls.log. The other chat is B.

import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { Auth, loadSecret, WS_AUTH_PREFIX, WS_PROTOCOL } from "@gavrovesk/hub/auth";
import { runningHub } from "@gavrovesk/hub/lock";
import { chromium } from "playwright-core";
import { WebSocket } from "ws";
import { KICAD_ROOT, ROOT } from "../scripts/steps.mjs";
import { askTools } from "./agents/mcp.mjs";
import { askOver } from "./socket.mjs";

const NOBODY = 65534;
const CHATS = ["A", "B"];

const [folder = "", command = "", ...rest] = process.argv.slice(2);
const at = (/** @type {string[]} */ ...names) => join(resolve(folder), ...names);
const HOME = at("home", ".gavrovesk");
/** There for as long as the chat's turn runs, with the address of its tools. @param {string} chat */
const turnOf = (chat) => at(`turn-${chat}.json`);
/** @param {string} file */
const json = (file) => JSON.parse(readFileSync(file, "utf8"));
/** @param {string | undefined} words */
const inputOf = (words) => JSON.parse(words === "-" ? readFileSync(0, "utf8") : (words ?? "{}"));

/** @type {Record<string, (...args: string[]) => Promise<unknown>>} */
const COMMANDS = {
  async up(project = "") {
    mkdirSync(at());
    cpSync(project, at("design"), { recursive: true });
    mkdirSync(at("home"));
    spawnSync("chown", ["-R", `${NOBODY}:${NOBODY}`, at()]);
    await start();
    const { projectId } = await ask("project.add", { root: at("design") });
    /** @type {Record<string, string>} */
    const ids = { projectId };
    for (const chat of CHATS) {
      const args = [fileURLToPath(import.meta.url), at(), "--agent", chat];
      const { agents } = await ask("agents.add", { custom: { label: `Agent ${chat}`, command: "node", args } });
      const harness = agents.at(-1).id;
      ids[chat] = (await ask("thread.create", { projectId, harness, mode: "direct" })).threadId;
    }
    writeFileSync(at("ids.json"), JSON.stringify(ids));
    return link();
  },
  async tools(name) {
    const { tools } = await rpc("A", "tools/list", {});
    /** @type {{ name: string, description: string, inputSchema: object }[]} */
    const wanted = name ? tools.filter((/** @type {{ name: string }} */ tool) => tool.name === name) : tools;
    if (name) return wanted.map((tool) => `${tool.description}\n\n${JSON.stringify(tool.inputSchema, null, 1)}`).join();
    return wanted.map((tool) => `${tool.name}: ${tool.description.split(/(?<=\.)\s/)[0]}`).join("\n");
  },
  async call(chat = "", name = "", words) {
    const input = inputOf(words);
    const { content, isError } = await rpc(chat, "tools/call", { name, arguments: input });
    const text = content.map(textOf).join("\n");
    appendFileSync(
      at("calls.log"),
      `${chat} ${name} ${JSON.stringify(input)}\n${isError ? "REFUSED " : ""}${text}\n\n`,
    );
    if (isError) process.exitCode = 1;
    return text;
  },
  async end(chat = "") {
    rmSync(turnOf(chat), { force: true });
  },
  async ask(what = "", words) {
    const [method = "", chat] = what.split("@");
    const { projectId, ...threads } = json(at("ids.json"));
    const answer = await ask(method, { projectId, ...(chat && { threadId: threads[chat] }), ...inputOf(words) });
    return JSON.stringify(answer, null, 1);
  },
  async page(name = "", code = "") {
    const profile = at(`browser-${name}`);
    const port = join(profile, "DevToolsActivePort");
    const isOpen = () => existsSync(port) && readFileSync(port, "utf8") !== "";
    if (!isOpen()) {
      const url = name === "person" ? link() : (await hub()).address;
      const args = ["--headless", "--no-sandbox", "--remote-debugging-port=0", "--window-size=1440,900"];
      detached(KICAD_ROOT, ["chromium", ...args, `--user-data-dir=${profile}`, url], `browser-${name}.log`);
      await until("the browser", isOpen);
    }
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${readFileSync(port, "utf8").split("\n")[0]}`);
    const page = browser.contexts()[0]?.pages()[0];
    const AsyncFunction = /** @type {FunctionConstructor} */ ((async () => {}).constructor);
    const answer = await new AsyncFunction("page", code)(page);
    await browser.close();
    return typeof answer === "string" ? answer : JSON.stringify(answer, null, 1);
  },
  async run(...words) {
    const child = spawn(KICAD_ROOT, asNobody("sh", "-c", 'cd "$0" && exec "$@"', at("design"), ...words), {
      cwd: ROOT,
      stdio: "inherit",
    });
    [process.exitCode] = await once(child, "exit");
  },
  start,
  kill: async () => endAll("KILL", "packages/hub/dist/main.js"),
  async stop() {
    endAll("TERM", "packages/hub/dist/main.js");
    endAll("TERM", "--user-data-dir");
    // Chromium leaves it there, and the next `page` would look for the old browser.
    const ports = readdirSync(at()).map((name) => at(name, "DevToolsActivePort"));
    for (const port of ports.filter(existsSync)) rmSync(port);
  },
};

if (command === "--agent") playAgent(rest[0] ?? "");
else if (!Object.hasOwn(COMMANDS, command)) {
  const [usage] = readFileSync(fileURLToPath(import.meta.url), "utf8").split("\n\n");
  console.error(usage);
  process.exit(2);
} else {
  const answer = await COMMANDS[command]?.(...rest);
  if (answer !== undefined) console.log(answer);
  process.exit();
}

async function start() {
  for (const chat of CHATS) rmSync(turnOf(chat), { force: true });
  const main = join(ROOT, "packages/hub/dist/main.js");
  // The pages look for it where it was.
  const port = (existsSync(at("hub.log")) && /:(\d+)/.exec(link())?.[1]) || "0";
  detached(KICAD_ROOT, asNobody("node", main, "--port", port, "--home", HOME), "hub.log");
  await until("the hub", () => /^open: /m.test(readFileSync(at("hub.log"), "utf8")));
}

/** It signs a browser in. */
function link() {
  return /^open: (.+)$/m.exec(readFileSync(at("hub.log"), "utf8"))?.[1] ?? "";
}

/** @param {string[]} words */
function asNobody(...words) {
  const user = ["setpriv", `--reuid=${NOBODY}`, `--regid=${NOBODY}`, "--clear-groups"];
  return [...user, "env", `HOME=${at("home")}`, "XDG_RUNTIME_DIR=", ...words];
}

/**
 * @param {string} program
 * @param {string[]} args
 * @param {string} log
 */
function detached(program, args, log) {
  const out = openSync(at(log), "w");
  spawn(program, args, { cwd: ROOT, detached: true, stdio: ["ignore", out, out] }).unref();
}

/**
 * Ends those of the programs started here that have some word among their arguments.
 * @param {string} signal
 * @param {string} word
 */
function endAll(signal, word) {
  // Another folder's name may begin as this one's.
  const { stdout } = spawnSync("pgrep", ["-af", at("/")], { encoding: "utf8" });
  for (const line of stdout.split("\n").filter((each) => each.includes(word) && !each.includes("kicad-root")))
    spawnSync("kill", [`-${signal}`, line.split(" ")[0] ?? ""]);
}

async function hub() {
  const auth = new Auth(await loadSecret(HOME));
  const address = await runningHub(HOME, auth);
  if (!address) throw new Error("No hub is running: `start` it.");
  return { auth, address };
}

/**
 * @param {string} method
 * @param {object} params
 * @returns {Promise<any>}
 */
async function ask(method, params) {
  const { auth, address } = await hub();
  const socket = new WebSocket(`${address.replace("http", "ws")}/ws`, [WS_PROTOCOL, WS_AUTH_PREFIX + auth.uiToken()]);
  return askOver(socket, /** @type {any} */ (method), /** @type {any} */ (params));
}

/**
 * @param {string} chat
 * @param {string} method
 * @param {object} params
 * @returns {Promise<any>}
 */
async function rpc(chat, method, params) {
  if (!existsSync(turnOf(chat))) {
    await ask("turn.send", { threadId: json(at("ids.json"))[chat], text: "Go on." });
    await until("the turn", () => existsSync(turnOf(chat)));
  }
  /** @type {{ url: string, headers: { name: string, value: string }[] }} */
  const { url, headers } = json(turnOf(chat));
  return askTools(
    { url, headers: Object.fromEntries(headers.map(({ name, value }) => [name, value])) },
    method,
    params,
  );
}

/** A picture is kept in a file. @param {{ text?: string, data?: string, mimeType?: string }} part */
function textOf({ text, data, mimeType }) {
  if (data === undefined) return text;
  const file = at(`picture-${Date.now()}.${mimeType?.split("/")[1]}`);
  writeFileSync(file, Buffer.from(data, "base64"));
  return `[a picture: ${file}]`;
}

/**
 * @param {string} what
 * @param {() => boolean} holds
 */
async function until(what, holds) {
  for (const end = Date.now() + 120_000; !holds(); await sleep(50))
    if (Date.now() > end) throw new Error(`Waited two minutes for ${what}.`);
}

/**
 * The agent's program: it tells where its tools are, and its turn lasts until that note is gone.
 * @param {string} chat
 */
function playAgent(chat) {
  /** @type {unknown} */
  let server;
  /** @param {{ mcpServers: { name: string }[] }} params */
  const open = ({ mcpServers }) => {
    server = mcpServers.find(({ name }) => name === "vesk");
    return { sessionId: chat };
  };
  /** @type {Record<string, (params: any) => unknown>} */
  const methods = {
    initialize: () => ({
      protocolVersion: 1,
      agentCapabilities: { loadSession: true, mcpCapabilities: { http: true } },
      authMethods: [],
    }),
    "session/new": open,
    "session/load": open,
    async "session/prompt"() {
      writeFileSync(`${turnOf(chat)}.new`, JSON.stringify(server));
      renameSync(`${turnOf(chat)}.new`, turnOf(chat));
      while (existsSync(turnOf(chat))) await sleep(20);
      return { stopReason: "end_turn" };
    },
  };
  createInterface(process.stdin)
    .on("line", async (line) => {
      const { id, method, params } = JSON.parse(line);
      if (method === "session/cancel") rmSync(turnOf(chat), { force: true });
      else if (method && id !== undefined)
        console.log(JSON.stringify({ jsonrpc: "2.0", id, result: (await methods[method]?.(params)) ?? {} }));
    })
    .on("close", () => process.exit(0));
}
