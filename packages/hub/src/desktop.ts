// Reaches out to the person's desktop: opens a design in KiCad, shows a file in the file manager, lists KiCad's recent
// projects. What is started here lives on after the hub.

import { spawn } from "node:child_process";
import { readFile } from "node:fs/promises";
import { basename, dirname, join, win32 } from "node:path";
import { pathToFileURL } from "node:url";
import type { RecentProject } from "@gavrovesk/protocol/wire/projects";
import { type Env, hasScreen } from "./env.js";
import { isMissing, isReachable } from "./files.js";
import { mustSee } from "./kicad/register/sandbox.js";
import type { Kicad } from "./kicad/register.js";
import { personalSettings } from "./kicad/settings.js";
import { type RunOptions, type RunResult, run } from "./run.js";

/** An opener that still runs then has found a program, and may last as long as that. */
const OPENER_MS = 3000;

/**
 * Starts a program that outlives the hub; fails only when it can't be started, with `missing` when there is none. An
 * `opener` starts another one for a file, and fails when it finds none.
 */
export function detach(
  cmd: string,
  args: readonly string[],
  {
    verbatim = false,
    missing,
    opener = cmd === "xdg-open",
  }: { verbatim?: boolean; missing?: string; opener?: boolean } = {},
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
      if (!opener) return resolve();
      setTimeout(resolve, OPENER_MS);
      child.once("exit", (code) =>
        code ? reject(new Error(missing ?? `${cmd} found no program for it.`)) : resolve(),
      );
    });
    child.once("error", (error) => reject(isMissing(error) ? new Error(missing ?? `${cmd} was not found.`) : error));
  });
}

/** Opens a board, a schematic or a project (absolute) in its KiCad editor. */
export async function openInKicadEditor(file: string, kicad: Kicad, env: Env = process.env): Promise<void> {
  // An editor would start, and end at once.
  if (!hasScreen(process.platform, env))
    throw new Error("The hub runs without a display, so it can’t open KiCad. Open the file in KiCad yourself.");
  await mustSee(kicad, dirname(file));
  const editor = file.endsWith(".kicad_pcb") ? "pcbnew" : file.endsWith(".kicad_sch") ? "eeschema" : "kicad";
  const { file: program, args } = kicad.editors[editor];
  const missing = `KiCad’s ${editor} was not found on this computer. Install KiCad in Settings › Setup.`;
  // `open` itself is always there
  if (process.platform === "darwin" && !(await isReachable(args.at(-1)!))) throw new Error(missing);
  await detach(program, [...args, file], { missing });
}

/** Shows a file selected in the system's file manager. */
export async function reveal(
  target: string,
  platform: NodeJS.Platform = process.platform,
  exec: (program: string, args: readonly string[], options: RunOptions) => Promise<RunResult> = run,
): Promise<void> {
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
  if (!shown.error) return;
  if (!hasScreen()) throw new Error(missing);
  await detach("xdg-open", [dirname(target)], { missing });
}

/** The projects that a KiCad opened recently and that still exist, newest first. */
export async function kicadRecentProjects(kicad: Kicad | null): Promise<RecentProject[]> {
  const folder = kicad && (await personalSettings(kicad));
  if (!folder) return [];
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
