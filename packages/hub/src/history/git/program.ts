// The small process that starts git for the hub; see starter.ts. It ends with the hub.

import { type GitJob, runJob } from "./job.js";
import type { FromProgram } from "./starter.js";

// A message that can't be sent fails because the hub has ended.
const tell = (message: FromProgram) => void process.send!(message, () => {});

process.on("message", async ({ id, job }: { id: number; job: GitJob }) => {
  const failure = await runJob(job, {
    started: (pid) => tell({ id, pid }),
    printed: (output) => tell({ id, output }),
  });
  tell({ id, failure });
});
// A signal to everything of the hub's leaves it time to record what is under way.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => {});
process.on("disconnect", () => process.exit());
tell("ready");
