// How the files about agents are written: whole, and in one step for whoever reads them.

import { replaceFile } from "../statefile.js";

/** Writes a file that only this user may read. */
export const writePrivate = (file: string, value: unknown): void => replaceJson(file, value, 0o600);

/** Without a mode the file gets that of any new file. */
export const replaceJson = (file: string, value: unknown, mode?: number): void =>
  replaceFile(file, `${JSON.stringify(value, null, 2)}\n`, mode);

/** Why something failed, on one line. */
export const reasonOf = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error)).replace(/\s+/g, " ");

export const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException | null)?.code === "ENOENT";
