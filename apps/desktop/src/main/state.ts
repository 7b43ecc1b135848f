// What the pieces of the main process share, and where the application's files lie.

import { homedir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { HubStatus } from "@gavrovesk/protocol/wire/chats";
import { app } from "electron";
import type { RemoteRecord } from "../remote.js";

export const NAME = "Gavro Vesk";

const { env } = process;

export const home = env.GAVROVESK_HOME || join(homedir(), ".gavrovesk");
/** The PNG file of a run that only takes a picture of the page. */
export const snapshot = env.GAVROVESK_SNAPSHOT || null;
export const hidden = env.GAVROVESK_HIDDEN === "1";

export const state = {
  /** The origin that the window shows. A restart of the hub may change it: read it when it is needed, keep no copy. */
  hubUrl: null as string | null,
  /** What signs the requests to that origin in. */
  token: null as string | null,
  /** The other computer whose client this application is, or is becoming. */
  remote: null as RemoteRecord | null,
  /** The hub is this application's own and ends with it. One that ran already lives on. */
  endsHub: false,
  /** The turns that ran at the last look. */
  running: [] as HubStatus["running"],
  tasks: [] as HubStatus["tasks"],
  /** It is decided: no question is asked any more, and the hub's end is no death. */
  quitting: false,
  /** The page isn't asked any more, either. */
  leaving: false,
};

/** A file of the application's own, by its path from the top of its package. */
export const ownFile = (path: string): string => fileURLToPath(new URL(`../../${path}`, import.meta.url));

/** A file in which the application keeps something for this user. */
export const userFile = (name: string): string => join(app.getPath("userData"), name);

/**
 * The program and arguments that start this application again. An AppImage's executable lies in a mount that is gone
 * afterwards, and Electron's own must be told which application to run.
 */
export const ownCommand = (): [program: string, ...args: string[]] =>
  app.isPackaged ? [env.APPIMAGE || process.execPath] : [process.execPath, app.getAppPath()];

/** Whether a launch argument is a link that the system hands over. */
export const isLink = (argument: string): boolean => argument.startsWith("gavrovesk://");

export function sameOrigin(a: string | undefined, b: string | null): boolean {
  if (a === undefined || b === null || !URL.canParse(a) || !URL.canParse(b)) return false;
  return new URL(a).origin === new URL(b).origin;
}
