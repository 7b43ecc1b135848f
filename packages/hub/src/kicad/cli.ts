// Finds KiCad's command-line program on this machine, the newest that answers, and names the settings folder in which
// the hub runs KiCad. kicad-cli writes its settings even when it is only asked its version, so no KiCad program is
// ever started without that folder.

import { existsSync } from "node:fs";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { basename, join, resolve, win32 } from "node:path";
import { type Env, findCommand, onPath } from "../env.js";
import { run } from "../run.js";

export const NO_KICAD_CLI =
  "kicad-cli not found. Install KiCad 9 or later, or start the hub with GAVROVESK_KICAD_CLI set to a kicad-cli.";

const FLATPAK_ID = "org.kicad.KiCad";

export interface InstalledKicad {
  /** The text by which it is started: the bare "kicad-cli" when it was found on PATH, else a full path. */
  cli: string;
  version: string;
}

export interface Host {
  platform: NodeJS.Platform;
  env: Env;
  home: string;
}

const thisHost = (): Host => ({ platform: process.platform, env: process.env, home: homedir() });

let configHome: string | undefined;

/** Sets the settings folder in which the hub runs KiCad; once, before anything is run. */
export function useKicadConfig(folder: string | undefined): void {
  configHome = folder === undefined ? undefined : resolve(folder);
}

export function kicadConfigHome(): string {
  return configHome ?? join(tmpdir(), `gavrovesk-kicad-config-${process.getuid?.() ?? "user"}`);
}

const FLATPAK_CLI = "flatpak-kicad-cli";

/** Told by the name alone, since a thread doesn't know the hub's settings folder. */
export const isFlatpakCli = (cli: string | null): boolean => cli !== null && basename(cli) === FLATPAK_CLI;

/** The script that runs the kicad-cli inside KiCad's Flatpak. */
function flatpakCliWrapper(): string {
  return join(kicadConfigHome(), FLATPAK_CLI);
}

/** The kicad-cli to use, or null: the one that the environment names, else the newest that answers. */
export async function findKicadCli(): Promise<string | null> {
  const named = process.env.GAVROVESK_KICAD_CLI;
  if (named) return named;
  let best: InstalledKicad | undefined;
  for (const kicad of await installedKicads())
    if (!best || ordinal(kicad.version) > ordinal(best.version)) best = kicad;
  return best?.cli ?? null;
}

/** Every kicad-cli that answers, in search order. */
export async function installedKicads(): Promise<InstalledKicad[]> {
  const places = [...(onPath("kicad-cli") ? ["kicad-cli"] : []), ...(await allCandidates())];
  const answers = await Promise.all(places.map(kicadCliVersion));
  return places.flatMap((cli, i) => {
    const version = answers[i];
    return version ? [{ cli, version }] : [];
  });
}

const versions = new Map<string, Promise<string | null>>();
const unanswered = new Set<string>();

/** The version of a kicad-cli ("10.0.7"), or null when it does not answer. It is asked once. */
export function kicadCliVersion(cli: string): Promise<string | null> {
  if (cli === "") return Promise.resolve(null);
  let version = versions.get(cli);
  if (!version) {
    version = askVersion(cli).then((answer) => {
      if (answer === null) unanswered.add(cli);
      return answer;
    });
    versions.set(cli, version);
  }
  return version;
}

async function askVersion(cli: string): Promise<string | null> {
  const folder = kicadConfigHome();
  await mkdir(folder, { recursive: true }).catch(() => {});
  // Most places of the search hold nothing, and to try one holds the hub as long as to start a program.
  if (findCommand(cli) === null) return null;
  const answer = await run(cli, ["--version"], {
    timeoutMs: 20_000,
    env: { ...process.env, KICAD_CONFIG_HOME: folder },
  });
  return answer.error ? null : (/\d+\.\d+(\.\d+)?/.exec(answer.stdout)?.[0] ?? null);
}

/** Lets the next search ask again what did not answer, as a KiCad may have been installed since. */
export function forgetMissingKicads(): void {
  for (const cli of unanswered) versions.delete(cli);
  unanswered.clear();
  registryDirs = undefined;
}

/** A version as one number, by which versions are ordered. */
export function ordinal(version: string): number {
  return version.split(".").reduce((sum, part, i) => sum + Number(part) * 1000 ** (2 - i), 0);
}

async function allCandidates(): Promise<string[]> {
  const places = await candidates();
  const wrapper = flatpakCliWrapper();
  if (places.includes(wrapper)) {
    const script = `#!/bin/sh\nexec flatpak run --command=kicad-cli ${FLATPAK_ID} "$@"\n`;
    try {
      await mkdir(kicadConfigHome(), { recursive: true });
      await writeFile(wrapper, script, { mode: 0o755 });
    } catch {
      // then it does not answer
    }
  }
  return places;
}

/** Where a kicad-cli may lie on a machine. Not all of these places exist. */
export async function candidates(host: Host = thisHost()): Promise<string[]> {
  const { platform, env, home } = host;
  const places: string[] = [];
  const kicadsIn = async (folder: string) =>
    (await readdir(folder).catch(() => [])).filter((name) => /^kicad/i.test(name));
  if (platform === "darwin") {
    for (const folder of ["/Applications", join(home, "Applications")])
      for (const name of await kicadsIn(folder)) places.push(join(folder, name, "KiCad.app/Contents/MacOS/kicad-cli"));
  } else if (platform === "win32") {
    const local = env.LOCALAPPDATA ?? win32.join(home, "AppData\\Local");
    for (const base of [
      win32.join(env.ProgramFiles ?? "C:\\Program Files", "KiCad"),
      win32.join(local, "Programs\\KiCad"),
    ])
      for (const name of await readdir(base).catch(() => [])) places.push(win32.join(base, name, "bin\\kicad-cli.exe"));
    for (const folder of await windowsInstallDirs()) places.push(win32.join(folder, "bin\\kicad-cli.exe"));
  } else {
    places.push("/usr/bin/kicad-cli", "/usr/local/bin/kicad-cli");
    for (const name of await kicadsIn("/opt")) places.push(join("/opt", name, "bin/kicad-cli"));
    places.push(
      join(home, ".nix-profile/bin/kicad-cli"),
      "/run/current-system/sw/bin/kicad-cli",
      "/nix/var/nix/profiles/default/bin/kicad-cli",
      "/snap/bin/kicad.kicad-cli",
      "/snap/bin/kicad-cli",
    );
    const dataHome = env.XDG_DATA_HOME || join(home, ".local/share");
    if (["/var/lib", dataHome].some((folder) => existsSync(join(folder, "flatpak/app", FLATPAK_ID))))
      places.push(flatpakCliWrapper());
  }
  return [...new Set(places)];
}

let registryDirs: Promise<string[]> | undefined;

/** The install folders that the Windows registry names for KiCad. */
function windowsInstallDirs(): Promise<string[]> {
  registryDirs ??= Promise.all(
    ["HKLM", "HKCU"].flatMap((root) =>
      ["SOFTWARE", "SOFTWARE\\WOW6432Node"].map(async (software) => {
        const key = `${root}\\${software}\\Microsoft\\Windows\\CurrentVersion\\Uninstall`;
        const answer = await run("reg", ["query", key, "/s", "/v", "InstallLocation"], {
          timeoutMs: 15_000,
          maxBuffer: 16_777_216,
        });
        return parseRegInstallLocations(answer.stdout);
      }),
    ),
  ).then((lists) => [...new Set(lists.flat())]);
  return registryDirs;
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
