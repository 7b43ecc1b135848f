// One hub serves a home. `hub.lock` tells others where it listens; `run/hub.sqlite` is locked for as long as it lives,
// also while it is stopped or too busy to answer, and is freed by the system however it ends. Two hubs on one event log
// would make the first lose every event after the second's first.

import { randomBytes } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { recordOf } from "@gavrovesk/protocol/json";
import Database from "better-sqlite3";
import type { Auth } from "./auth.js";
import { readObject, replacePrivate } from "./files.js";

const ANSWER_MS = 1500;

/** How long a hub that holds the home without answering gets to answer, or to end. */
const PATIENCE_MS = 10_000;

/** Whether the hub at this address holds the same secret. Any program may listen where a hub once did. */
export async function isOurHub(url: string, auth: Auth): Promise<boolean> {
  const nonce = randomBytes(16).toString("hex");
  try {
    const answer = await fetch(`${url}/api/hello?nonce=${nonce}`, {
      signal: AbortSignal.timeout(ANSWER_MS),
      redirect: "error",
    });
    const { name, proof } = recordOf(await answer.json());
    return name === "gavrovesk" && proof === auth.proof(nonce);
  } catch {
    return false;
  }
}

export const lockPath = (home: string): string => join(home, "hub.lock");

/** The address of the hub that serves this home, or null. */
export async function runningHub(home: string, auth: Auth): Promise<string | null> {
  const { pid, port } = readObject(lockPath(home)) ?? {};
  if (typeof pid !== "number" || typeof port !== "number" || pid === process.pid) return null;
  try {
    process.kill(pid, 0);
  } catch {
    return null;
  }
  const address = `http://127.0.0.1:${port}`;
  return (await isOurHub(address, auth)) ? address : null;
}

export const writeLock = (home: string, port: number): void =>
  replacePrivate(lockPath(home), JSON.stringify({ pid: process.pid, port }));

/** Removes this process's own lock; works while the process exits. */
export function removeLock(home: string): void {
  try {
    if (readObject(lockPath(home))?.pid === process.pid) rmSync(lockPath(home));
  } catch {
    // it names a process that is gone
  }
}

/** Takes the home for the rest of this process's life, or answers the address of the hub that has it. */
export async function takeHome(home: string, auth: Auth): Promise<string | null> {
  for (const until = Date.now() + PATIENCE_MS; ; await wait(250)) {
    const running = await runningHub(home, auth);
    if (running !== null || holdHome(home)) return running;
    if (Date.now() > until) throw new Error(`The hub that serves ${home} does not answer. End it first.`);
  }
}

/** False when another process has the home. */
function holdHome(home: string): boolean {
  const folder = join(home, "run");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = new Database(join(folder, "hub.sqlite"), { timeout: 0 });
  try {
    file.pragma("journal_mode = MEMORY");
    file.exec("BEGIN EXCLUSIVE");
  } catch (error) {
    file.close();
    if ((error as { code?: string }).code?.startsWith("SQLITE_BUSY")) return false;
    throw error;
  }
  // It would be closed, and the home free, once nothing refers to it.
  process.once("exit", () => file.close());
  return true;
}
