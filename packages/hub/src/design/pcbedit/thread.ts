// The jobs of a board edit's thread.

import { handOver } from "../../threads.js";
import type { EditJob, EditOutcome, HubCalls } from "./job.js";
import { runEdit } from "./run.js";

export { drawStep } from "./routing.js";

export async function editInThread(job: EditJob, hub: HubCalls, signal: AbortSignal): Promise<EditOutcome> {
  const outcome = await runEdit(job, hub, signal);
  const buffers = outcome.writes.flatMap(({ data }) =>
    data instanceof Uint8Array ? (data.buffer as ArrayBuffer) : [],
  );
  return handOver(outcome, buffers);
}
