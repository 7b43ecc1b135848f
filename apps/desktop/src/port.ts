// The port of the application's own hub. A page's storage belongs to its origin: on another port, the panes' widths,
// the chosen agent and what was typed into the Brief would be gone. So the last port is taken again while it is free.

import { existsSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { readObject } from "@gavrovesk/hub/files";

/** The port that this file names; 0, for any, when there is none or it is taken. */
export async function lastPort(file: string): Promise<number> {
  const port = readObject(file)?.port;
  if (typeof port !== "number" || !Number.isInteger(port) || port < 1 || port > 65535) return 0;
  const probe = createServer();
  return new Promise((resolve) =>
    probe.on("error", () => resolve(0)).listen(port, "127.0.0.1", () => probe.close(() => resolve(port))),
  );
}

/** The first hub of the application's own then has what the page kept with the one that ran before. */
export function keepFirstPort(file: string, url: string): void {
  if (!existsSync(file)) keepPort(file, url);
}

export function keepPort(file: string, url: string): void {
  try {
    writeFileSync(file, JSON.stringify({ port: Number(new URL(url).port) }));
  } catch {
    // a full disk: the next start takes any port
  }
}
