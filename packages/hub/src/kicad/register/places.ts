// Where KiCads may be on a machine, and what an upgrade changes there. Nothing is started here but Windows' `reg`.

import { existsSync } from "node:fs";
import { readdir, readlink, realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join, win32 } from "node:path";
import { type Env, findCommand } from "../../env.js";
import { run } from "../../run.js";

export interface Host {
  platform: NodeJS.Platform;
  env: Env;
  home: string;
}

export const thisHost = (): Host => ({ platform: process.platform, env: process.env, home: homedir() });

/**
 * Where a KiCad may be, the one on PATH first: the path of a kicad-cli, or "flatpak:user" or "flatpak:system".
 * Not all of these places exist.
 */
export async function places(host: Host = thisHost()): Promise<string[]> {
  const { platform, env, home } = host;
  const found = [findCommand("kicad-cli", env, platform) ?? []].flat();
  const kicadsIn = async (folder: string) =>
    (await readdir(folder).catch(() => [])).filter((name) => /^kicad/i.test(name));
  if (platform === "darwin") {
    for (const folder of ["/Applications", join(home, "Applications")])
      for (const name of await kicadsIn(folder)) found.push(join(folder, name, "KiCad.app/Contents/MacOS/kicad-cli"));
  } else if (platform === "win32") {
    const local = env.LOCALAPPDATA ?? win32.join(home, "AppData\\Local");
    for (const base of [
      win32.join(env.ProgramFiles ?? "C:\\Program Files", "KiCad"),
      win32.join(local, "Programs\\KiCad"),
    ])
      for (const name of await readdir(base).catch(() => [])) found.push(win32.join(base, name, "bin\\kicad-cli.exe"));
    for (const folder of await windowsInstallDirs()) found.push(win32.join(folder, "bin\\kicad-cli.exe"));
  } else {
    found.push("/usr/bin/kicad-cli", "/usr/local/bin/kicad-cli");
    for (const name of await kicadsIn("/opt")) found.push(join("/opt", name, "bin/kicad-cli"));
    found.push(
      join(home, ".nix-profile/bin/kicad-cli"),
      "/run/current-system/sw/bin/kicad-cli",
      "/nix/var/nix/profiles/default/bin/kicad-cli",
      "/snap/bin/kicad.kicad-cli",
      "/snap/bin/kicad-cli",
      flatpakPlace(host),
    );
  }
  return [...new Set(found)];
}

/** The place that a person or a variable names: a path, a command, or a Flatpak. */
export function placeNamed(text: string, host: Host = thisHost()): string {
  // Earlier versions started the Flatpak through a script of this name, and kept its path as the person's choice.
  if (isFlatpak(text) || basename(text) === "flatpak-kicad-cli") return flatpakPlace(host);
  return findCommand(text, host.env, host.platform) ?? text;
}

/** What an upgrade of the KiCad at a place changes; empty when there is nothing. */
export async function stampOf(place: string, host: Host = thisHost()): Promise<string> {
  try {
    if (isFlatpak(place)) {
      const app = join(installationOf(place, host), "app", FLATPAK_ID);
      // "active" is a link to the folder of a commit
      return await readlink(join(app, "current/active")).catch(() => realpath(app));
    }
    const file = await realpath(place);
    const { ino, mtimeMs, size } = await stat(file);
    return [file, ino, mtimeMs, size].join(" ");
  } catch {
    return "";
  }
}

// Flatpaks

export const FLATPAK_ID = "org.kicad.KiCad";

export const isFlatpak = (place: string): boolean => place.startsWith("flatpak:");

/** Where Flatpak keeps what is installed for the person, or for everybody. */
export const installationOf = (place: string, { env, home }: Host): string =>
  place === "flatpak:system" ? "/var/lib/flatpak" : join(env.XDG_DATA_HOME || join(home, ".local/share"), "flatpak");

/** `flatpak run` starts the person's where there are two. */
const flatpakPlace = (host: Host): string =>
  ["flatpak:user", "flatpak:system"].find((place) =>
    existsSync(join(installationOf(place, host), "app", FLATPAK_ID)),
  ) ?? "flatpak:user";

// Windows' registry

/** The four queries read some thousand keys. */
const REGISTRY_MS = 60_000;

let registry: { dirs: Promise<string[]>; until: number } | undefined;

/** The install folders that the Windows registry names for KiCad. */
function windowsInstallDirs(): Promise<string[]> {
  if (!registry || performance.now() > registry.until)
    registry = { dirs: askRegistry(), until: performance.now() + REGISTRY_MS };
  return registry.dirs;
}

async function askRegistry(): Promise<string[]> {
  const lists = ["HKLM", "HKCU"].flatMap((root) =>
    ["SOFTWARE", "SOFTWARE\\WOW6432Node"].map(async (software) => {
      const key = `${root}\\${software}\\Microsoft\\Windows\\CurrentVersion\\Uninstall`;
      const answer = await run("reg", ["query", key, "/s", "/v", "InstallLocation"], {
        timeoutMs: 15_000,
        maxBuffer: 16_777_216,
      });
      return parseRegInstallLocations(answer.stdout);
    }),
  );
  return [...new Set((await Promise.all(lists)).flat())];
}

export function parseRegInstallLocations(output: string): string[] {
  const found: string[] = [];
  let key = "";
  for (const line of output.split(/\r?\n/)) {
    if (/^HKEY_/i.test(line.trim())) key = line.trim();
    else if (/kicad/i.test(key)) {
      const value = /^\s*InstallLocation\s+REG_(?:EXPAND_)?SZ\s+(.*\S)\s*$/i.exec(line)?.[1];
      if (value !== undefined) found.push(value);
    }
  }
  return found;
}
