// Stands in for the person and the UI: opens an empty folder in the running hub, has a stand-in agent take a
// small board from the idea to its order files there, and prints its events. `undo` takes the newest turn
// back, `redo` brings it again.
//
//     node testing/demo.mjs FOLDER [undo|redo]

import { mkdirSync, readdirSync, readFileSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { Auth, loadSecret, WS_AUTH_PREFIX, WS_PROTOCOL } from "@gavrovesk/hub/auth";
import { takeHome } from "@gavrovesk/hub/lock";
import { turnPlace } from "@gavrovesk/protocol/documents";
import { fold, foldAll } from "@gavrovesk/protocol/fold";
import { WebSocket } from "ws";

/** @param {string} name */
const inAgents = (name) => fileURLToPath(new URL(`agents/${name}`, import.meta.url));
const SCRIPT = inAgents("journey.json");

const [folder, what = "design"] = process.argv.slice(2);
if (!folder || folder.startsWith("-") || !["design", "undo", "redo"].includes(what))
  end("Usage: node testing/demo.mjs FOLDER [undo|redo]");
mkdirSync(folder, { recursive: true });
const root = realpathSync(resolve(folder));

if (what === "design" && readdirSync(root).length > 0) end(`${root} is not empty. Name a new folder.`);

const home = process.env.GAVROVESK_HOME || join(homedir(), ".gavrovesk");
const auth = new Auth(await loadSecret(home));
const address =
  (await takeHome(home, auth).catch((error) => end(error.message))) ??
  end("No hub is running. Start it with: npm start");
const socket = new WebSocket(`${address.replace("http", "ws")}/ws`, [WS_PROTOCOL, WS_AUTH_PREFIX + auth.uiToken()]);

/** @type {import("@gavrovesk/protocol/state").HubState} */
let state;
/** What to do with the answer to each question, by its id. @type {Map<number, (reply: any) => void>} */
const asked = new Map();
/** @type {(event: { threadId: string, status: string }) => void} */
let turnEnded = () => {};
/** Of the folder, once it is open. @type {string | undefined} */
let project;

/** What the terminal shows of an event. @type {Record<string, (event: any) => string | string[]>} */
const WORDS = {
  MessageAdded: ({ text }) => text,
  ToolStarted: ({ doing, name }) => doing ?? name,
  ToolEnded: ({ ok, reason }) => (ok ? "" : `failed: ${reason ?? "no reason given"}`),
  DesignEdited: ({ summary }) => summary,
  StepRecorded: ({ step }) => `v${step.commit.slice(0, 7)}: ${named(step.files)}`,
  DesignRestored: ({ files }) => named(files),
  TurnEnded: ({ status, error }) => error ?? status,
};
/** @param {{ status: string, path: string }[]} files */
const named = (files) => files.map(({ status, path }) => `${status} ${path}`).join(", ");

socket.on("error", (error) => end(`The hub does not answer: ${error.message}`));
socket.on("close", () => end("The hub ended."));
socket.on("message", (data) => {
  const message = JSON.parse(String(data));
  if (message.kind === "hello") {
    state = foldAll(message.events);
    run().then(
      () => end(),
      (error) => end(error.message),
    );
  } else if (message.kind === "reply") asked.get(message.id)?.(message);
  else if (message.kind === "event") {
    state = fold(state, message.event);
    if (isOurs(message.event)) {
      const words = [WORDS[message.event.type]?.(message.event) ?? ""].flat();
      console.log(`${message.event.type.padEnd(16)} ${words.join(`\n${" ".repeat(17)}`)}`);
    }
    if (message.event.type === "TurnEnded") turnEnded(message.event);
  }
});

/** The person may be at work in other projects meanwhile. @param {any} event */
function isOurs({ projectId, threadId }) {
  const of = projectId ?? state.threads[threadId]?.projectId;
  return !project || !of || of === project;
}

async function run() {
  if (what === "design") await needPrograms();
  const { projectId } = await ask("project.add", { root });
  project = projectId;
  return what === "design" ? design(projectId) : takeBack(projectId);
}

/** Before anything is made: a hub can't forget a project that stopped halfway. */
async function needPrograms() {
  /** @type {import("@gavrovesk/protocol/wire/system").SetupState} */
  const { rows } = await ask("system.status");
  for (const [id, name] of Object.entries({ kicad: "KiCad", git: "git", spice: "ngspice" }))
    if (!rows.some((row) => row.id === id && row.dot === "ready"))
      throw new Error(`The demonstration needs ${name}, which the hub has not found. See Settings › Setup.`);
}

/** The person's part; the journey's test does the same by clicks. @param {string} projectId */
async function design(projectId) {
  const { person } = JSON.parse(readFileSync(SCRIPT, "utf8"));
  const harness = await standIn();
  try {
    await converse(projectId, harness, person);
  } finally {
    // Or it would be offered, and even be chosen, in the person's own projects.
    await ask("agents.remove", { id: harness });
  }

  const patch = { fab: "jlcpcb", finish: "hasl-lead-free", assembly: { type: "none" }, quantity: 5 };
  await ask("fab.setProfile", { projectId, patch });
  const { folder } = await ask("fab.outputs", { projectId, request: { target: "board" } });
  console.log(`The order files are in ${join(root, folder)}.`);
}

/**
 * The chat, from the idea to the routed board.
 * @param {string} projectId
 * @param {string} harness
 * @param {{ idea: string, layout: string }} person
 */
async function converse(projectId, harness, person) {
  const { threadId } = await ask("thread.create", { projectId, harness, mode: "plan" });
  const turnId = await wholeTurn(threadId, "turn.send", { text: person.idea });

  await ask("brief.accept", { threadId, turnId });
  const card = state.threads[threadId]?.items.find(({ kind }) => kind === "next-steps");
  await wholeTurn(threadId, "nextSteps.start", { card: card && "id" in card && card.id });
  await wholeTurn(threadId, "turn.send", { text: person.layout });
}

/** Adds it to the hub's agents, and answers its id there. */
async function standIn() {
  const args = [inAgents("acp.mjs"), "--script", SCRIPT, "--sessions", join(home, "stand-in"), "--only", root];
  const { agents } = await ask("agents.add", { custom: { label: "Stand-in", command: "node", args } });
  return agents.at(-1).id;
}

/**
 * Starts a turn by a request and answers its id once it has ended well.
 * @param {string} threadId
 * @param {string} method
 * @param {object} params
 */
async function wholeTurn(threadId, method, params) {
  /** @type {Promise<{ status: string }>} */
  const ended = new Promise((done) => {
    turnEnded = (event) => event.threadId === threadId && done(event);
  });
  const { turnId } = await ask(method, { threadId, ...params });
  const { status } = await ended;
  if (status !== "completed") throw new Error("The agent did not come to its end.");
  return turnId;
}

/** @param {string} projectId */
async function takeBack(projectId) {
  const project = state.projects[projectId];
  const turns = Object.values(state.threads)
    .filter((thread) => thread.projectId === projectId)
    .flatMap((thread) =>
      thread.items.flatMap((item) => {
        const place = project && item.kind === "turn-end" && turnPlace(project, thread, item.turnId, item.at);
        return place ? [{ threadId: thread.id, at: item.at, turn: thread.turns[item.turnId], ...place }] : [];
      }),
    )
    .sort((a, b) => a.at - b.at);
  const newest = turns.findLastIndex(({ place }) => place === "in-place");
  const last = what === "undo" ? turns[newest] : turns.slice(newest + 1).find(({ place }) => place === "undone");
  if (!last) throw new Error(`There is nothing to ${what}.`);
  const { threadId, turn, redo } = last;
  const versions = what === "undo" ? { commit: turn?.base, after: turn?.steps.at(-1), undo: true } : redo;
  const { ok, openInKicad } = await ask("history.restore", { projectId, threadId, ...versions });
  if (!ok) throw new Error(`Close these in KiCad first: ${openInKicad.join(", ")}`);
}

/**
 * @param {string} method
 * @param {object} [params]
 * @returns {Promise<any>}
 */
function ask(method, params = {}) {
  const id = asked.size + 1;
  socket.send(JSON.stringify({ id, method, params }));
  return new Promise((resolve, reject) =>
    asked.set(id, ({ ok, result, error }) => (ok ? resolve(result) : reject(new Error(error)))),
  );
}

/**
 * @param {string} [problem]
 * @returns {never}
 */
function end(problem) {
  if (problem) console.error(problem);
  process.exit(problem ? 1 : 0);
}
