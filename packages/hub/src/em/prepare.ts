// EMerge compiles itself as it first solves, which takes minutes. A small solve of each kind right after the install
// has that done before anybody waits for an answer.

import { rm } from "node:fs/promises";
import { join } from "node:path";
import { readJsonOrNull, scratchRm } from "../files.js";
import { dataPath } from "../shipped/data.js";
import { type EmEnv, emLimitBytes, type JobModel, runEmJob } from "./job.js";

/** Never fails: a solver that isn't prepared compiles itself later. */
export async function prepareEm(env: EmEnv, dataDir: string, signal: AbortSignal): Promise<void> {
  // Beside the runs: what is compiled is kept in the folder next to them.
  const runs = join(dataDir, "em", `prepare-${process.pid}`);
  try {
    const models = (await readJsonOrNull(dataPath("em/prepare.json"))) as Record<string, JobModel> | null;
    for (const model of Object.values(models!))
      await runEmJob(env, runs, model, { limitBytes: emLimitBytes(), signal });
  } catch (error) {
    if (!signal.aborted) console.error("Preparing the RF solver failed:", error);
  }
  await rm(runs, scratchRm()).catch(() => {});
}
