// The hub's program: prepares the home, makes sure that no other hub serves it, starts the hub and its server, and ends
// them when told to. The desktop shell reads what it prints, so nothing else may go to the standard output.

import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, statfsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { recordOf } from "@gavrovesk/protocol/json";
import { foundLine, portTakenLine, readyLine } from "@gavrovesk/protocol/startup";
import { reasonOf } from "@gavrovesk/protocol/text";
import { agentBins } from "./agents/templates.js";
import { Auth, loadSecret } from "./auth.js";
import { appendPath, homeNeedsWarning, makeHomePrivate } from "./env.js";
import { codeOf, useOwnTmp } from "./files.js";
import { gitAvailable, gitMissingMessage } from "./history/git.js";
import { apiSockets } from "./kicad/api/sockets.js";
import { removeHalfMade } from "./kicad/keep.js";
import { isTooOld, Kicads, nameOf } from "./kicad/register.js";
import { removeLeftScratch } from "./kicad/scratch.js";
import { useKicadConfig } from "./kicad/settings.js";
import { removeLock, takeHome, writeLock } from "./lock.js";
import { openSignedIn, removeLeftPages, signInLink } from "./main/browser.js";
import { options } from "./main/options.js";
import { readChoices } from "./setup/choices.js";
import { useNgspiceOverride } from "./sim/engine/find.js";

/** Private files that chats' programs and browsers were given; they hold tokens. */
const LEFTOVERS = /^(?:agent|open-vesk)-/;

const { home, ui, open, ...wanted } = options();
const privateDir = join(home, "run");
process.on("uncaughtException", failedToStart);
await prepareHome();
const auth = new Auth(await loadSecret(home), join(home, "sessions.json"));
const running = await takeHome(home, auth).catch((error) => fail(reasonOf(error)));
if (running !== null) await leadTo(running);
for (const name of readdirSync(privateDir)) if (LEFTOVERS.test(name)) rmSync(join(privateDir, name), { force: true });
removeLeftPages();
// Before KiCad is looked for, which is told where to work.
useOwnTmp(privateDir).catch((error) => console.error("Tidying the temporary folders failed:", error));
void removeLeftScratch();
void removeHalfMade(home);

useKicadConfig(join(home, "kicad-config"));
appendPath(agentBins(homedir()));
const uiDir = ui ?? fileURLToPath(new URL("../../ui/dist", import.meta.url));
const hasUi = existsSync(join(uiDir, "index.html"));
const kicads = new Kicads(() => readChoices(home).kicadCli ?? null);
// KiCad is looked for while the rest of the hub is loaded.
void kicads.current();
const [{ EventStore }, { Hub }, { startServer }] = await Promise.all([
  import("./store.js"),
  import("./hub.js"),
  import("./server.js"),
]);
useNgspiceOverride(readChoices(home).ngspice ?? null);

let { port } = wanted;
const address = () => `http://127.0.0.1:${port}`;
const store = new EventStore(join(home, "events.sqlite"));
const hub = new Hub({
  store,
  harnesses: [],
  kicads,
  baseUrl: address,
  cacheDir: join(home, "cache", "glb"),
  auth,
  privateDir,
  dataDir: home,
  kicadSockets: () => apiSockets(),
});
void hub.discoverAgents();
const server = await startServer(hub, { port, uiDir: hasUi ? uiDir : null, announce: true }).catch(async (error) => {
  await hub.close();
  const taken = (error as NodeJS.ErrnoException).code === "EADDRINUSE";
  return fail(taken ? portTakenLine(port) : `The hub could not listen on port ${port}: ${reasonOf(error)}`);
});
port = server.port;
writeLock(home, port);
process.off("uncaughtException", failedToStart);
endWhenTold();

const noUi = ui
  ? ` (no index.html in ${ui})`
  : " (no UI build: npm run build makes one, npm run dev -w packages/ui serves one for development)";
console.log(`${readyLine(address())}${hasUi ? "" : noUi}`);
printLink(address());
console.log(`home: ${home}`);
await printTools();
if (open) void openBrowser(address());

async function prepareHome(): Promise<void> {
  mkdirSync(home, { recursive: true, mode: 0o700 });
  try {
    chmodSync(home, 0o700);
  } catch {
    // a file system without modes
  }
  const profile = homedir();
  if (homeNeedsWarning(home, profile) && !(await makeHomePrivate(home)))
    console.error(
      `Warning: ${home} is outside your user profile and could not be made private; on Windows its access follows that folder's permissions. Keep it under ${profile}.`,
    );
}

/** Another hub has this home, so this process ends. */
async function leadTo(running: string): Promise<never> {
  console.log(foundLine(running));
  if (open) {
    console.log("Opening Vesk in the browser…");
    await openBrowser(running);
  } else printLink(running);
  process.exit(0);
}

/** SQLite has several codes for a disk without room, so the disk itself is asked too. */
function failedToStart(error: unknown): never {
  const room = existsSync(home) ? statfsSync(home).bavail : null;
  if (room === 0 || ["ENOSPC", "EDQUOT", "SQLITE_FULL"].includes(codeOf(error) ?? ""))
    fail(`The disk that holds ${home} is full. Make room on it and start Vesk again.`);
  console.error(error);
  process.exit(1);
}

function fail(problem: string): never {
  console.error(problem);
  process.exit(1);
}

async function openBrowser(at: string): Promise<void> {
  try {
    await openSignedIn(privateDir, signInLink(at, auth));
  } catch (error) {
    console.error(`Could not open the browser: ${reasonOf(error)}`);
  }
}

function printLink(at: string): void {
  console.log(`open: ${signInLink(at, auth)}`);
  console.log("(the link signs a browser in: keep it private; --open opens it in the browser, signed in)");
}

/** Says which tools the hub found, and which of its files it can't use. */
async function printTools(): Promise<void> {
  const kicad = await kicads.current();
  console.log(
    kicad
      ? `KiCad ${kicad.version || "does not answer"} (${nameOf(kicad)})${isTooOld(kicad) ? ": design tools need KiCad 9 or later" : ""}`
      : "kicad-cli: not found; design tools need KiCad 9 or later (or set GAVROVESK_KICAD_CLI)",
  );
  if (!(await gitAvailable())) console.log(gitMissingMessage());
  const { harnessesProblem } = hub.agents;
  const { problem } = hub.agentsState();
  if (harnessesProblem !== null) console.log(`harnesses.json: not migrated (${harnessesProblem})`);
  if (problem !== null) console.log(`agents.json: not used (${problem})`);
}

function endWhenTold(): void {
  let ending = false;
  const end = async () => {
    if (ending) return;
    ending = true;
    removeLock(home);
    await Promise.allSettled([hub.close(), server.close()]);
    store.close();
    process.exit(0);
  };
  // Once each: a second Ctrl+C ends the process at once.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.once(signal, end);
  // One kind of parent sends the message itself, another wraps it in `data`.
  const told = (message: unknown) => {
    const { type, data } = recordOf(message);
    if (type === "shutdown" || recordOf(data).type === "shutdown") void end();
  };
  process.on("message", told);
  // The parent was killed. Its next start would find this hub, take it for somebody else's, and never end it.
  process.once("disconnect", end);
  if (process.connected === false) void end();
  const { parentPort } = process as {
    parentPort?: { on(event: "message", listener: (message: unknown) => void): void };
  };
  parentPort?.on("message", told);
  process.on("exit", () => removeLock(home));
  // What nobody waited for must not end the chats under way.
  process.on("unhandledRejection", (reason) => console.error("Something in the background failed:", reason));
}
