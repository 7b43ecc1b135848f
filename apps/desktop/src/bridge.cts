// The page's one door to the main process: `gavroveskDesktop` on its window. It runs in the sandbox, which knows only
// CommonJS and loads nothing but Electron. What is asked here is checked on the other side, in main/requests.ts.

import electron = require("electron");

import type { Bridge, Channel, Request } from "./channels.cjs";

const { contextBridge, ipcRenderer } = electron;

const request = <Name extends Request>(name: Name) =>
  ((...args: unknown[]) =>
    ipcRenderer.invoke(`vesk:${name}` satisfies Channel, ...args).catch((error: Error) => {
      throw new Error(error.message.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, ""));
    })) as Bridge[Name];

function listen<Args extends unknown[]>(channel: Channel, listener: (...args: Args) => void): () => void {
  // The event itself would hand the page the whole of `ipcRenderer`.
  const hear = (_event: unknown, ...args: unknown[]) => listener(...(args as Args));
  ipcRenderer.on(channel, hear);
  return () => void ipcRenderer.removeListener(channel, hear);
}

const look = (on: boolean) => ipcRenderer.send("vesk:findComputers" satisfies Channel, on);

const everywhere = {
  appIcons: request("appIcons"),
  setAppIcon: request("setAppIcon"),
  desktopSettings: request("desktopSettings"),
  setDesktopSetting: request("setDesktopSetting"),
  onCommand: (listener) => listen("vesk:command", listener),
} satisfies Partial<Bridge>;

const forOwnHub: Omit<Bridge, keyof typeof everywhere> = {
  pickFolder: request("pickFolder"),
  connectComputer: request("connectComputer"),
  peekComputer: request("peekComputer"),
  connectByCode: request("connectByCode"),
  findComputers(listener) {
    const remove = listen("vesk:computers", listener);
    look(true);
    return () => {
      remove();
      look(false);
    };
  },
};

contextBridge.exposeInMainWorld(
  "gavroveskDesktop",
  process.argv.includes("--vesk-remote") ? everywhere : { ...everywhere, ...forOwnHub },
);
