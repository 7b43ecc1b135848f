// Runs kicad-cli on a scratch copy of a design. Whether it did its work is told by the file it was to write, not by
// its exit code: it also ends with an error after findings, missing fonts and missing 3D models.

import { join } from "node:path";
import { isFile, readFile } from "../files.js";
import { MB, type RunOptions, type RunResult, run } from "../run.js";
import type { Kicad } from "./register.js";
import { inScratchFolder, onCopy } from "./scratch.js";
import { cliFailure, kicadEnv } from "./settings.js";

/** What the reports of KiCad's checks are to have. */
export const REPORT = ["--format", "json", "--severity-all", "--units", "mm"] as const;
/**
 * Of a track with several faults, KiCad would tell the one that it finds first, which changes from run to run: then a
 * change seems to add faults that were there, or hides its own behind them.
 */
export const DRC_REPORT = [...REPORT, "--all-track-errors"] as const;

/** `env` stands in place of `kicadEnv`'s. */
export type ExportOptions = Omit<RunOptions, "cwd">;

/**
 * Runs kicad-cli with a design file (absolute) as its last argument. Its words name the person's files; `said` makes
 * those of a file that it wrote do so, too.
 */
export async function kicadOnCopy(
  kicad: Kicad,
  args: readonly string[],
  file: string,
  { timeoutMs = 180_000, maxBuffer = 32 * MB, env: given, ...more }: ExportOptions = {},
): Promise<RunResult & { said: (text: string) => string }> {
  const env = given ?? (await kicadEnv(kicad));
  return onCopy(kicad, file, async (copy) => {
    const result = await run(kicad.cli, [...args, copy.file], { ...more, cwd: copy.dir, env, timeoutMs, maxBuffer });
    return { ...result, stdout: copy.said(result.stdout), stderr: copy.said(result.stderr), said: copy.said };
  });
}

export interface Export {
  kicad: Kicad;
  /** Names it in the sentence of a failure. */
  what: string;
  /** Of its scratch folder's name. */
  prefix: string;
  args: readonly string[];
  /** The design file. */
  file: string;
  options?: ExportOptions;
}

/** The text that kicad-cli exports. */
export const exportText = (asked: Export): Promise<string> => withExport(asked, (output) => readFile(output, "utf8"));

/** The same for a caller that reads the exported file itself. It is gone afterwards. */
export function withExport<T>(
  { kicad, what, prefix, args, file, options }: Export,
  read: (output: string) => Promise<T>,
): Promise<T> {
  return inScratchFolder(kicad, prefix, async (folder) => {
    const output = join(folder, "output");
    const { stderr } = await kicadOnCopy(kicad, [...args, "-o", output], file, options);
    if (!isFile(output)) throw new Error(await cliFailure(what, stderr, file, kicad));
    return read(output);
  });
}
