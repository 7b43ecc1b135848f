// The jobs of a board edit's thread.

import { SOLVED, type Solved, takeSolved } from "../../layout/solve.js";
import { handOver } from "../../threads.js";
import type { EditJob, EditOutcome, HubCalls } from "./job.js";
import { runEdit } from "./run.js";

export { drawStep } from "./routing.js";

/** The field solves so far, which would else end with the thread. */
interface Solves {
  solved: Solved[];
}

export async function editInThread(
  { solved, ...job }: EditJob & Solves,
  hub: HubCalls,
  signal: AbortSignal,
): Promise<EditOutcome & Solves> {
  takeSolved(solved);
  const outcome = await runEdit(job, hub, signal);
  const buffers = outcome.writes.flatMap(({ data }) =>
    data instanceof Uint8Array ? (data.buffer as ArrayBuffer) : [],
  );
  return handOver({ ...outcome, solved: [...SOLVED] }, buffers);
}
