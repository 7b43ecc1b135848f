// What the workbench installed on this computer, from where and under which licence: `installs.json` in the hub's home.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { plainOrder } from "@gavrovesk/protocol/order";
import type { InstallEntry } from "@gavrovesk/protocol/wire/system";
import { replacePrivate } from "../files.js";

/** The newest first; none when the file can't be used. */
export function readInstalls(home: string): InstallEntry[] {
  try {
    const saved = listOf(JSON.parse(readFileSync(fileOf(home), "utf8")));
    return saved.filter(isEntry).sort((a, b) => plainOrder(b.date, a.date));
  } catch {
    return [];
  }
}

/** Replaces an entry of the same id. */
export function recordInstall(home: string, entry: InstallEntry): void {
  write(home, [entry, ...readInstalls(home).filter(({ id }) => id !== entry.id)]);
}

export function forgetInstall(home: string, id: string): void {
  const all = readInstalls(home);
  const others = all.filter((entry) => entry.id !== id);
  if (others.length < all.length) write(home, others);
}

function isEntry(value: unknown): value is InstallEntry {
  const { id, name, version, source, licence, host, date } = recordOf(value);
  return [id, name, source, licence, host, date].every(isText) && (version === null || isText(version));
}

const write = (home: string, entries: InstallEntry[]) =>
  replacePrivate(fileOf(home), `${JSON.stringify(entries, null, 2)}\n`);

const fileOf = (home: string) => join(home, "installs.json");
