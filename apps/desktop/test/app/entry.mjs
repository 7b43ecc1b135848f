// Starts the real application for a test. What would wait for a person or reach the system is noted in `seen` instead,
// and the test sends code to run here, in the main process, through a socket in its home folder.

import { appendFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import electron from "electron";

const { app, dialog, Notification, safeStorage, shell, Tray } = electron;
const home = String(process.env.HOME);

/** @type {import("../application.js").Seen} */
const seen = { boxes: [], notifications: [], opened: [], tray: null, press: process.env.TEST_PRESS ?? "" };

/** @param {{ message: string, detail?: string, buttons?: string[] }} box */
function ask({ message, detail = "", buttons = [] }) {
  seen.boxes.push(`${message} | ${detail}`);
  appendFileSync(join(home, "boxes"), `${seen.boxes.at(-1)}\n`);
  return Math.max(buttons.indexOf(seen.press), 0);
}

Object.assign(dialog, {
  showErrorBox: (/** @type {string} */ message, /** @type {string} */ detail) => ask({ message, detail }),
  showMessageBoxSync: (/** @type {any[]} */ ...args) => ask(args.at(-1)),
  showMessageBox: async (/** @type {{ message: string }} */ box) => ({ response: ask(box) }),
});
shell.openExternal = async (url) => void seen.opened.push(url);
Notification.isSupported = () => true;
Notification.prototype.show = function () {
  seen.notifications.push(this);
};
Tray.prototype.setContextMenu = (menu) => {
  seen.tray = menu;
};
// There is no key store here. The product never does this: the password is built into Electron.
safeStorage.setUsePlainTextEncryption(true);

// Electron itself is given this folder, so that is how a desktop starts it again.
app.getAppPath = () => import.meta.dirname;

await import("@gavrovesk/desktop/main");

if (app.hasSingleInstanceLock()) {
  const socket = join(home, "main.sock");
  rmSync(socket, { force: true });
  createServer(async (request, response) => {
    try {
      const job = new Function(`return ${await text(request)}`)();
      response.end(JSON.stringify({ result: await job({ electron, seen }) }));
    } catch (error) {
      response.end(JSON.stringify({ error: String(error) }));
    }
  }).listen(socket);
}
