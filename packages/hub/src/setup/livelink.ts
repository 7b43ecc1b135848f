// Turns KiCad's API server on or off in the person's own `kicad_common.json`. Only that setting changes, a dated copy
// is kept, and nothing is written while KiCad runs: it writes its settings back when it quits.

import { open, realpath, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isRecord, type Json, recordOf } from "@gavrovesk/protocol/json";
import { messageOf } from "@gavrovesk/protocol/text";
import { codeOf, copyFile, readTextOrNull, renameRetry } from "../files.js";

export class LiveLinkRefused extends Error {
  /** `short` is shown as the row's state, and the detail as its tooltip. */
  constructor(
    readonly short: string,
    detail: string,
  ) {
    super(detail);
  }
}

export const CLOSE_KICAD = "Close KiCad first";

/** Answers the backup's path, or null when the server was so already. */
export async function switchKicadApi(
  file: string,
  on: boolean,
  { running, now = () => new Date() }: { running(): Promise<boolean>; now?: () => Date },
): Promise<string | null> {
  const way = `then turn the live link ${on ? "on" : "off"}.`;
  if (await running())
    throw new LiveLinkRefused(
      CLOSE_KICAD,
      `KiCad is running: it writes its settings back when it quits. Close KiCad, ${way}`,
    );
  const settings = await readSettings(file);
  const api = recordOf(settings.api);
  if ((api.enable_server === true) === on) return null;
  const backup = await backUp(file, now());

  // It may be a link into the person's dotfiles, which a rename would replace.
  const real = await realpath(file);
  const temporary = join(dirname(real), `.${basename(real)}.${process.pid}.tmp`);
  const text = `${JSON.stringify({ ...settings, api: { ...api, enable_server: on } }, null, 2)}\n`;
  try {
    await writeFlushed(temporary, text, (await stat(real)).mode & 0o777);
    if (await running()) throw new LiveLinkRefused(CLOSE_KICAD, `KiCad started: close it, ${way}`);
    await renameRetry(temporary, real);
  } finally {
    await rm(temporary, { force: true });
  }
  return backup;
}

/** Who turns it on and off at once gets two copies, the later one dated a second on. */
async function backUp(file: string, at: Date): Promise<string> {
  const backup = backupName(file, at);
  try {
    await copyFile(file, backup, "wx");
    return backup;
  } catch (error) {
    if (codeOf(error) !== "EEXIST") throw error;
    return backUp(file, new Date(at.getTime() + 1000));
  }
}

/** In local time: `kicad_common.json.2026-10-29-013000.bak`. */
export function backupName(file: string, at: Date): string {
  const two = (...numbers: number[]) => numbers.map((number) => String(number).padStart(2, "0"));
  const day = [at.getFullYear(), ...two(at.getMonth() + 1, at.getDate())].join("-");
  return `${file}.${day}-${two(at.getHours(), at.getMinutes(), at.getSeconds()).join("")}.bak`;
}

async function readSettings(file: string): Promise<Json> {
  const text = await readTextOrNull(file);
  if (text === null)
    throw new LiveLinkRefused("Open KiCad once", `${file} does not exist yet: KiCad makes it the first time it runs.`);
  const unreadable = (why: string) => new LiveLinkRefused("Settings unreadable", `${why}; nothing was changed.`);
  let settings: unknown;
  try {
    settings = JSON.parse(text);
    if (!isRecord(settings)) throw new Error("not an object");
  } catch (error) {
    throw unreadable(`${file} could not be read as KiCad settings (${messageOf(error)})`);
  }
  if (settings.api !== undefined && !isRecord(settings.api)) throw unreadable(`${file}: "api" is not an object`);
  return settings;
}

async function writeFlushed(file: string, text: string, mode: number): Promise<void> {
  const handle = await open(file, "w", mode);
  try {
    // what the process takes from every new file's mode
    await handle.chmod(mode);
    await handle.writeFile(text);
    await handle.sync();
  } finally {
    await handle.close();
  }
}
