// Writes that fail however often they are tried, each with its true reason.

import { mkdtemp, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { FailureCode } from "@gavrovesk/protocol/failure";
import { codeOf } from "../../files.js";

/** A place can't be written as it is. Nothing is changed. */
export class UnwritableError extends Error {
  override name = "UnwritableError";
  code?: FailureCode;
}

/**
 * What to throw for a failure to write in or below a folder: that it is read-only where that is so, else the failure.
 * The failure's own code can't tell: Node's recursive `mkdir` answers ENOENT on a read-only disk, and git only words.
 */
export async function whyUnwritable(folder: string, failure: unknown): Promise<unknown> {
  try {
    await rmdir(await mkdtemp(join(folder, ".vesk-")));
  } catch (error) {
    const code = codeOf(error);
    if (code === "ENOENT" && dirname(folder) !== folder) return whyUnwritable(dirname(folder), failure);
    if (code === "EROFS" || code === "EACCES" || code === "EPERM")
      return Object.assign(new UnwritableError(`The folder ${folder} is read-only`, { cause: failure }), {
        code: "read-only" as const,
      });
  }
  return failure;
}
