// Reaches out to the person's desktop: opens a design in KiCad, shows a file in the file manager, lists KiCad's recent
// projects. What is started here lives on after the hub.

import { spawn } from "node:child_process";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, win32 } from "node:path";
import { pathToFileURL } from "node:url";
import type { RecentProject } from "@gavrovesk/protocol/wire/projects";
import { findCommand } from "./env.js";
import { isMissing, isReachable } from "./files.js";
import { kicadConfig } from "./library/tables.js";
import { run } from "./run.js";

/** Starts a program that outlives the hub; fails only when it can't be started, with `missing` when there is none. */
export function detach(
  cmd: string,
  args: readonly string[],
  { verbatim = false, missing }: { verbatim?: boolean; missing?: string } = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    // On Windows a detached program has no console; `windowsHide` would hide its own windows too.
    const child = spawn(cmd, args, {
      detached: true,
      stdio: "ignore",
      windowsVerbatimArguments: verbatim,
    });
    child.once("spawn", () => {
      child.unref();
      resolve();
    });
    child.once("error", (error) => reject(isMissing(error) ? new Error(missing ?? `${cmd} was not found.`) : error));
  });
}

/** The KiCad.app bundle on macOS, or null. */
export async function kicadApp(kicadCli: string | null): Promise<string | null> {
  const own = /^.*?\.app(?=\/)/.exec(kicadCli ?? "")?.[0];
  const usual = ["/Applications/KiCad/KiCad.app", join(homedir(), "Applications/KiCad/KiCad.app")];
  for (const bundle of own === undefined ? usual : [own, ...usual]) if (await isReachable(bundle)) return bundle;
  return null;
}

/** Opens a board, a schematic or a project (absolute) in its KiCad editor. */
export async function openInKicadEditor(file: string, kicadCli: string | null): Promise<void> {
  const editor = file.endsWith(".kicad_pcb") ? "pcbnew" : file.endsWith(".kicad_sch") ? "eeschema" : "kicad";
  const missing = `KiCad’s ${editor} was not found on this computer. Install KiCad in Settings › Setup.`;
  if (process.platform === "darwin") {
    const bundle = await kicadApp(kicadCli);
    if (bundle === null) throw new Error("KiCad.app was not found in /Applications/KiCad.");
    const app = editor === "kicad" ? bundle : join(bundle, "Contents/Applications", `${editor}.app`);
    await detach("open", ["-a", app, file]);
  } else if (process.platform === "win32") {
    const cli = kicadCli === null ? null : findCommand(kicadCli);
    await detach(cli === null ? `${editor}.exe` : join(dirname(cli), `${editor}.exe`), [file], { missing });
  } else await detach(editor, [file], { missing });
}

/** Shows a file selected in the system's file manager. */
export async function reveal(target: string, platform: NodeJS.Platform = process.platform, exec = run): Promise<void> {
  if (platform === "darwin") return detach("open", ["-R", target]);
  if (platform === "win32") return detach("explorer.exe", [`/select,"${win32.normalize(target)}"`], { verbatim: true });
  const shown = await exec(
    "dbus-send",
    [
      "--session",
      "--print-reply",
      "--dest=org.freedesktop.FileManager1",
      "--type=method_call",
      "/org/freedesktop/FileManager1",
      "org.freedesktop.FileManager1.ShowItems",
      // dbus-send splits an array at its commas
      `array:string:${pathToFileURL(target).href.replaceAll(",", "%2C")}`,
      "string:",
    ],
    { timeoutMs: 30_000 },
  );
  const missing = `No file manager was found to show ${target}.`;
  if (shown.error) await detach("xdg-open", [dirname(target)], { missing });
}

/** The person's KiCad settings folder of the newest version, or null. */
export async function kicadConfigDir(): Promise<string | null> {
  return (await kicadConfig())?.dir ?? null;
}

/** The projects that KiCad opened recently and that still exist, newest first. */
export async function kicadRecentProjects(): Promise<RecentProject[]> {
  const folder = await kicadConfigDir();
  if (folder === null) return [];
  let history: unknown;
  try {
    history = JSON.parse(await readFile(join(folder, "kicad.json"), "utf8")).system.file_history;
  } catch {
    return [];
  }
  const projects: RecentProject[] = [];
  for (const pro of Array.isArray(history) ? history : [])
    if (typeof pro === "string" && pro.endsWith(".kicad_pro") && (await isReachable(pro)))
      projects.push({ name: basename(pro, ".kicad_pro"), pro, root: dirname(pro) });
  return projects;
}
