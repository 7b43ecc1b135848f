// Where running KiCads listen on this machine. The first one takes "api.sock", one started beside it "api-<pid>.sock".
// A socket file can outlive its KiCad, so some of these may refuse.

import { readdir, stat } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { posix, win32 } from "node:path";
import type { Env } from "../../env.js";
import { FLATPAK_ID } from "../register/places.js";

export interface SocketHost {
  platform: NodeJS.Platform;
  env: Env;
  temp: string;
  home: string;
  /** The names in a folder; none when it can't be read. */
  list: (folder: string) => Promise<string[]>;
}

export const socketHost = (): SocketHost => ({
  platform: process.platform,
  env: process.env,
  temp: tmpdir(),
  home: homedir(),
  list: (folder) => listOwn(folder).catch(() => []),
});

/** Where the temporary folder is shared, another user could pose as a KiCad and hand us their board for ours. */
async function listOwn(folder: string): Promise<string[]> {
  const user = process.getuid?.();
  return user === undefined || (await stat(folder)).uid === user ? readdir(folder) : [];
}

const PIPE = "\\\\.\\pipe\\";

export async function apiSockets(host: SocketHost = socketHost()): Promise<string[]> {
  const windows = host.platform === "win32";
  const named = host.env.KICAD_API_SOCKET?.replace(/^ipc:\/\//, "");
  const first = named ? [windows && !named.startsWith(PIPE) ? PIPE + named : named] : [];
  return [...new Set([...first, ...(windows ? await pipes(host) : await socketFiles(host))])];
}

/** Whether a socket is that of KiCad's Flatpak, which has a temporary folder of its own and sees the home folder. */
export const isFlatpakSocket = (socket: string): boolean =>
  socket.includes(`/.var/app/${FLATPAK_ID}/`) || socket.includes(`/.flatpak/${FLATPAK_ID}/`);

async function pipes({ env, temp, list }: SocketHost): Promise<string[]> {
  const usual = [env.TEMP, env.TMP, temp].filter((folder) => folder !== undefined && folder !== "");
  const listed = (await list(PIPE)).filter((name) => /kicad/i.test(name) && /api(?:-\d+)?\.sock$/i.test(name));
  return [
    ...usual.map((folder) => PIPE + win32.join(folder!, "kicad", "api.sock")),
    ...listed.map((name) => PIPE + name),
  ];
}

async function socketFiles({ platform, env, temp, home, list }: SocketHost): Promise<string[]> {
  const folders = new Set(["/tmp/kicad"]);
  if (platform !== "darwin") {
    folders.clear();
    folders.add(posix.join(temp, "kicad")).add("/tmp/kicad");
    folders.add(posix.join(home, ".var/app", FLATPAK_ID, "cache/tmp/kicad"));
    // Flatpak 1.12 and later keeps an application's /tmp here.
    if (env.XDG_RUNTIME_DIR) folders.add(posix.join(env.XDG_RUNTIME_DIR, ".flatpak", FLATPAK_ID, "tmp/kicad"));
  }
  const found = await Promise.all(
    [...folders].map(async (folder) =>
      (await list(folder))
        .filter((name) => /^api(?:-\d+)?\.sock$/.test(name))
        .sort((a, b) => a.length - b.length || (a < b ? -1 : 1))
        .map((name) => posix.join(folder, name)),
    ),
  );
  return found.flat();
}
