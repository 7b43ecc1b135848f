// Lets the person choose a folder in the system's own dialog, on this computer's screen.

import { statSync } from "node:fs";
import { CodedError } from "@gavrovesk/protocol/failure";
import { type Env, hasScreen } from "./env.js";
import { run } from "./run.js";

export const PROMPT = "Choose a folder with a KiCad project";

const OPEN_MS = 600_000;

/** This machine has no dialog to show. */
export class NoDialogError extends CodedError {
  override name = "NoDialogError";
  constructor() {
    super("no-dialog", "No folder dialog is available on this machine; paste the folder’s path instead.");
  }
}

interface PickOptions {
  /** Where the dialog begins, if that is there. */
  begin?: string | null;
  system?: NodeJS.Platform;
  exec?: typeof run;
  env?: Env;
}

/** The chosen folder, or null when the person cancelled. */
export async function pickFolder({
  begin = null,
  system = process.platform,
  exec = run,
  env = process.env,
}: PickOptions = {}): Promise<string | null> {
  // There zenity ends as if the person had cancelled.
  if (!hasScreen(system, env)) throw new NoDialogError();
  const isThere = begin !== null && statSync(begin, { throwIfNoEntry: false })?.isDirectory();
  for (const [program, args] of dialogsFor(system, isThere ? begin : null)) {
    const { code, stdout } = await exec(program, args, { timeoutMs: OPEN_MS });
    if (code === -1) continue;
    const path = code === 0 ? stdout.replace(/^\ufeff/, "").trim() : "";
    // "/" and "C:\" are folders only with their last character
    return path === "" ? null : path.replace(/(?<!^|^[a-z]:)[/\\]+$/i, "");
  }
  throw new NoDialogError();
}

/** The programs that show a folder dialog, in the order in which to try them. */
export function dialogsFor(system: NodeJS.Platform, begin: string | null = null): [program: string, args: string[]][] {
  if (system === "darwin") {
    const at = begin === null ? "" : ` default location (POSIX file "${begin.replace(/["\\]/g, "\\$&")}" as alias)`;
    const choose = `POSIX path of (choose folder with prompt "${PROMPT}"${at})`;
    return [["osascript", ["-e", "activate", "-e", choose]]];
  }
  if (system === "win32") return [["powershell.exe", ["-NoProfile", "-STA", "-Command", windowsDialog(begin)]]];
  return [
    ["zenity", ["--file-selection", "--directory", `--title=${PROMPT}`, ...(begin ? [`--filename=${begin}/`] : [])]],
    ["kdialog", ["--getexistingdirectory", begin ?? ".", "--title", PROMPT]],
  ];
}

const windowsDialog = (begin: string | null): string =>
  [
    "[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false",
    "Add-Type -AssemblyName System.Windows.Forms",
    "$dialog = New-Object System.Windows.Forms.FolderBrowserDialog",
    `$dialog.Description = '${PROMPT}'`,
    // PowerShell takes curly quotes for straight ones.
    ...(begin === null ? [] : [`$dialog.SelectedPath = '${begin.replace(/['‘’‚‛]/g, "$&$&")}'`]),
    "if ($dialog.ShowDialog() -eq [System.Windows.Forms.DialogResult]::OK) { [Console]::Out.Write($dialog.SelectedPath) }",
  ].join("; ");
