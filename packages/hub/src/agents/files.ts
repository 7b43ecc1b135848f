// How the files about agents are written: whole, and in one step for whoever reads them.

import { chmodSync, renameSync, rmSync, writeFileSync } from "node:fs";

/** Writes a file that only this user may read. */
export const writePrivate = (file: string, value: unknown): void => replaceJson(file, value, 0o600);

/** Without a mode the file gets that of any new file. */
export function replaceJson(file: string, value: unknown, mode?: number): void {
  const temporary = `${file}.${process.pid}.tmp`;
  rmSync(temporary, { force: true });
  try {
    writeFileSync(temporary, `${JSON.stringify(value, null, 2)}\n`, {
      flag: "wx",
      ...(mode !== undefined && { mode }),
    });
    // what the process takes from every new file's mode
    if (mode !== undefined) chmodSync(temporary, mode);
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Why something failed, on one line. */
export const reasonOf = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error)).replace(/\s+/g, " ");

export const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException | null)?.code === "ENOENT";
