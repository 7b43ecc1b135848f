// The desktop application's main process: one instance for each user, and the order in which everything starts and
// ends. Only this file, the bridge script and what lies in main/ import Electron; the rest runs in a plain Node, too.

import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Auth, loadSecret } from "@gavrovesk/hub/auth";
import { type Env, findCommand } from "@gavrovesk/hub/env";
import { runningHub } from "@gavrovesk/hub/lock";
import { defaultsDir } from "@gavrovesk/hub/shipped/data";
import { messageOf } from "@gavrovesk/protocol/text";
import { app, dialog } from "electron";
import { startedInBackground } from "./background.js";
import { ENTRY_NAME, takeLinks } from "./entry.js";
import { HubProcess } from "./hubprocess.js";
import { clientStart } from "./main/client.js";
import { appIconFile, applyAppIcon, loadAppIcon } from "./main/icon.js";
import { buildMenu } from "./main/menu.js";
import { mayQuit, quitUnasked } from "./main/quit.js";
import { answerRequests } from "./main/requests.js";
import { guardSession } from "./main/session.js";
import { lastWindowClosed, readSettings } from "./main/settings.js";
import { home, isLink, NAME, ownCommand, ownFile, snapshot, state, userFile } from "./main/state.js";
import { startBackground } from "./main/watch.js";
import { followHub, openLink, openWindow, showWindow } from "./main/window.js";
import { childEnv, userPath } from "./platform.js";
import { keepFirstPort } from "./port.js";

/** None in another computer's client, and where a hub was running already: that one lives on. */
let hub: HubProcess | null = null;

// A value from outside wins. It must be set before ownStart makes the hub's environment out of
// this one.
process.env.GAVROVESK_DEFAULTS ||= app.isPackaged ? join(process.resourcesPath, "defaults") : defaultsDir();
if (process.platform === "win32") app.setAppUserModelId("com.gavrovesk.vesk");
if (process.platform === "linux") app.setDesktopName(ENTRY_NAME);
// Must run while the module is evaluated: macOS can deliver the link that launched the application
// before Electron is ready.
listenForLinks();
answerRequests();
// A snapshot run doesn't ask for the lock, so it can run beside an open application. Any other
// second process quits below, and the first one gets its arguments.
if (snapshot || app.requestSingleInstanceLock()) {
  app.on("second-instance", (_, args) => {
    showWindow();
    openLinkIn(args);
  });
  app.on("activate", () => void openWindow());
  app.on("window-all-closed", lastWindowClosed);
  app.on("before-quit", (event) => mayQuit() || event.preventDefault());
  app.on("will-quit", endHub);
  // Not awaited: Electron is ready only after this module has been evaluated.
  app
    .whenReady()
    .then(start)
    .catch((error) => {
      // A quit in the middle of the start makes HubProcess.start throw as well, and that needs no
      // message.
      if (!state.quitting) dialog.showErrorBox(`Could not start ${NAME}`, messageOf(error));
      quitUnasked();
    });
} else app.quit();

/**
 * clientStart decides the path: "quit" ends here, "own" needs a hub before a window can open, and
 * "connected" goes without one.
 */
async function start(): Promise<void> {
  // Not awaited, as xdg-mime may take up to 30 seconds; a failure costs only the links, not the
  // start.
  if (process.platform === "linux" && !snapshot)
    takeLinks(ownCommand(), appIconFile("black")).catch((error) =>
      console.error(`KiCad’s button won’t reach ${NAME}: ${messageOf(error)}`),
    );
  readSettings();
  loadAppIcon();
  guardSession();
  const whose = snapshot ? "own" : await clientStart();
  if (whose === "quit") return quitUnasked();
  if (whose === "own") await ownStart();
  buildMenu();
  // A start at login stays without a window, except when clientStart has connected.
  if (whose === "connected" || !startedInBackground()) await openWindow();
  applyAppIcon();
  startBackground();
}

async function ownStart(): Promise<void> {
  const env = childEnv(process.env, await userPath());
  // Assigning undefined to a variable of process.env would store the text "undefined".
  process.env.PATH = env.PATH ?? "";
  const auth = new Auth(await loadSecret(home));
  state.token = auth.uiToken();
  const found = await runningHub(home, auth);
  // With a hub found, `hub` stays null, so endHub leaves that one running when the application
  // quits.
  if (found) keepFirstPort(portFile(), found);
  state.hubUrl = found ?? (await startHub(env));
}

/**
 * Answers only the first address. After a later death HubProcess starts the hub again by itself
 * and reports the new address through `restarted`.
 */
function startHub(env: Env): Promise<string> {
  const program = fileURLToPath(import.meta.resolve("@gavrovesk/hub/main"));
  const ui = app.isPackaged ? join(process.resourcesPath, "ui") : ownFile("../../packages/ui/dist");
  const restarted = (url: string) => {
    state.hubUrl = url;
    void followHub();
  };
  const gaveUp = (title: string, message: string) => {
    // They ended with the hub, and no later look will say so.
    state.running = [];
    state.tasks = [];
    dialog.showErrorBox(title, message);
  };
  const launch = { node: nodeFor(env), program, home, ui, env, portFile: portFile() };
  state.endsHub = true;
  // Set before the start is awaited, so that a quit meanwhile still finds the child to end. The
  // function lets HubProcess read `quitting` afresh each time.
  hub = new HubProcess(launch, { restarted, gaveUp }, () => state.quitting);
  return hub.start();
}

const portFile = () => userFile("hub.json");

/** The Node that the hub's SQLite was built for. */
function nodeFor(env: Env): string {
  if (app.isPackaged) return join(process.resourcesPath, process.platform === "win32" ? "node.exe" : "node");
  // npm sets this variable to the Node that runs it, which goes before whatever the PATH offers.
  const node = env.npm_node_execpath || findCommand("node", env);
  if (!node) throw new Error("Node.js was not found. Start the application with `npm run desktop`.");
  return node;
}

/**
 * On Windows the first pass holds the quit back until the hub has ended, then quits again; by then
 * `alive` is false and the second pass goes through. Elsewhere a signal is enough and nothing
 * waits.
 */
function endHub(event: { preventDefault(): void }): void {
  if (!hub?.alive) return;
  if (process.platform === "win32") {
    event.preventDefault();
    void hub.shutDown().finally(() => app.quit());
  } else hub.terminate();
}

function listenForLinks(): void {
  if (process.platform === "darwin") {
    // There the bundle declares the scheme.
    app.on("open-url", (event, link) => {
      event.preventDefault();
      openLink(link);
    });
    return;
  }
  const [program, ...args] = ownCommand();
  if (process.platform === "win32") app.setAsDefaultProtocolClient("gavrovesk", program, args);
  // Where the scheme isn't the bundle's matter, a link that launched this process is among its own
  // arguments; one opened later comes with "second-instance".
  openLinkIn(process.argv);
}

function openLinkIn(args: readonly string[]): void {
  const link = args.find(isLink);
  if (link) openLink(link);
}
