// Small files that are whole for whoever reads them. What the hub itself remembers, in its home, is private as well.

import { randomBytes } from "node:crypto";
import { chmodSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname } from "node:path";
import { renameRetry } from "./busy.js";

/** Replaces a file in one step, and makes its folder; only this user may read them. */
export function replacePrivate(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  replaceFile(file, text, 0o600);
}

/** Replaces a file in one step. Without a mode it gets that of any new file. */
export function replaceFile(file: string, text: string, mode?: number): void {
  const temporary = `${file}.${process.pid}.tmp`;
  rmSync(temporary, { force: true });
  try {
    writeFileSync(temporary, text, { flag: "wx", ...(mode !== undefined && { mode }) });
    // what the process takes from every new file's mode
    if (mode !== undefined) chmodSync(temporary, mode);
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Replaces a file by a value's JSON, laid out for people to edit. */
export const replaceJson = (file: string, value: unknown, mode?: number): void =>
  replaceFile(file, `${JSON.stringify(value, null, 2)}\n`, mode);

/** Like `replaceJson`; only this user may read the file. */
export const writePrivate = (file: string, value: unknown): void => replaceJson(file, value, 0o600);

/** Makes a file under another name, which `make` is given, and puts it in place once it is whole. */
export async function replaceWith(file: string, make: (temporary: string) => Promise<unknown>): Promise<void> {
  const temporary = `${file}.${randomBytes(4).toString("hex")}.tmp`;
  try {
    await make(temporary);
    await renameRetry(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}
