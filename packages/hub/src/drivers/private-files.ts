// Files that hold a chat's token for its agent's program. Only this user may read them.

import { randomUUID } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DriverOptions } from "./types.js";

export const privateFile = (options: DriverOptions, prefix: string, content: object): string =>
  writePrivate(options, `${prefix}-${randomUUID()}.json`, JSON.stringify(content));

export function writePrivate({ privateDir }: DriverOptions, name: string, text: string): string {
  mkdirSync(privateDir, { recursive: true, mode: 0o700 });
  const file = join(privateDir, name);
  writeFileSync(file, text, { mode: 0o600, flag: "wx" });
  return file;
}
