// EM jobs: one model solved once by the runner under the memory supervisor, and the folders that keep their results.

export { pythonEnv } from "./job/process.js";
export { isJobKey, type PruneOptions, pruneRuns } from "./job/prune.js";
export { asSolved, emLimitBytes, type JobOptions, jobKey, meshTooLarge, runEmJob } from "./job/run.js";
export type * from "./job/types.js";
export { EmRunError, failedAs, stopped } from "./job/types.js";
