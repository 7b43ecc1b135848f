// The thread in which the hub reads large designs while agents and clients wait. An Undo has dozens of jobs for it, one
// after the other: to start a thread for each took longer than the work.

import { type Job, offThread, SpareThread } from "../threads.js";

const spare = new SpareThread();

/** Calls an exported function of a module there. */
export const inThread = <Args extends unknown[], Answer>(
  module: string,
  job: Job<Args, Answer>,
  args: NoInfer<Args>,
): Promise<Awaited<Answer>> => offThread(module, job, args, { spare });
