// Renaming and removing files on a system where a virus scanner, an indexer or a program that is just ending may hold
// a file for a moment: Windows. Elsewhere everything here is tried once.

import type { RmOptions } from "node:fs";
import { rename } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";

const BUSY = new Set(["EPERM", "EBUSY", "EACCES"]);

export interface RetryOptions {
  platform?: NodeJS.Platform;
  /** How many milliseconds to wait before each next try. */
  delays?: readonly number[];
}

/** Runs an operation, again while Windows says that its file is busy. */
export async function retryBusy<T>(operation: () => Promise<T>, options: RetryOptions = {}): Promise<T> {
  const { platform = process.platform, delays = [15, 40, 90, 200, 400] } = options;
  for (let tries = 0; ; tries++) {
    try {
      return await operation();
    } catch (error) {
      const delay = delays[tries];
      if (platform !== "win32" || delay === undefined || !BUSY.has((error as NodeJS.ErrnoException).code ?? ""))
        throw error;
      await wait(delay);
    }
  }
}

/** Renames a file over its target. */
export function renameRetry(from: string, to: string): Promise<void> {
  return retryBusy(() => rename(from, to));
}

/** How to remove a scratch folder. */
export function scratchRm(platform: NodeJS.Platform = process.platform): RmOptions {
  return { recursive: true, force: true, ...(platform === "win32" && { maxRetries: 8, retryDelay: 100 }) };
}
