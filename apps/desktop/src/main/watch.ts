// What goes on without a window: the tray, the update checks, and the watch over the agents, which keeps the computer
// awake while one works and says when it has ended.

import { join } from "node:path";
import { openSignedIn } from "@gavrovesk/hub/main/browser";
import { messageOf } from "@gavrovesk/protocol/text";
import { dialog, powerSaveBlocker } from "electron";
import { notify } from "./notify.js";
import { askToQuit } from "./quit.js";
import { home, snapshot, state } from "./state.js";
import { lookAtHub } from "./status.js";
import { MenuBar } from "./tray.js";
import { checkForUpdates, restartToUpdate, startUpdates } from "./updates.js";
import { command, showWindow, windowFocused } from "./window.js";

const POLL_MS = 3000;
const TITLES: Readonly<Record<string, string>> = { completed: "Agent finished", interrupted: "Agent stopped" };

let menuBar: MenuBar | undefined;
/** Of the last turn that ended; null until the first look, which announces nothing. */
let lastSeq: number | null = null;
let blocker: number | null = null;

export function startBackground(): void {
  if (snapshot || menuBar) return;
  const clientOf = state.remote?.hub;
  startUpdates((update) => menuBar?.set({ update }));
  menuBar = new MenuBar({
    open: showWindow,
    ...(!state.remote && { openInBrowser }),
    settings: () => command("settings"),
    checkForUpdates,
    restartToUpdate,
    quit: askToQuit,
  });
  menuBar.set(state.remote ? { clientOf } : { remote: { on: false, connected: 0 } });
  if (!state.remote) setInterval(watchAgents, POLL_MS);
}

async function watchAgents(): Promise<void> {
  const status = await lookAtHub();
  // Also without an answer: they may have ended with a hub that is not started any more.
  const agents = state.running.length;
  menuBar?.set({ agents, ...(status?.remote && { remote: status.remote }) });
  keepAwake(agents > 0);
  if (!status) return;

  const { ended } = status;
  const fresh = ended.filter(({ seq }) => lastSeq !== null && seq > lastSeq);
  lastSeq = Math.max(lastSeq ?? 0, ...ended.map(({ seq }) => seq));
  if (windowFocused()) return;
  for (const { status, title, projectId, threadId } of fresh)
    notify(TITLES[status] ?? "Agent failed", title, () => command("open-thread", `p=${projectId}&t=${threadId}`));
}

function keepAwake(wanted: boolean): void {
  if (wanted) blocker ??= powerSaveBlocker.start("prevent-app-suspension");
  else if (blocker !== null) {
    powerSaveBlocker.stop(blocker);
    blocker = null;
  }
}

function openInBrowser(): void {
  openSignedIn(join(home, "run"), `${state.hubUrl}/#token=${state.token}`).catch((error) =>
    dialog.showErrorBox("Couldn’t open the browser", messageOf(error)),
  );
}
