// Stops the thread that writes the index. Ending a thread while it is inside the SQLite binding aborts the whole
// process, so the hub first waits until the thread is outside, and the thread never goes in again.

import { STOPPED } from "../../threads/thread.js";

/** Memory that the hub and the thread share. */
export type Brake = Int32Array;

const [PULLED, INSIDE] = [0, 1];

/** One file's rows are written in a fraction of this. */
const PATIENCE_MS = 5000;

export const newBrake = (): Brake => new Int32Array(new SharedArrayBuffer(8));

/** In the hub. Afterwards the thread may be ended. */
export function pull(brake: Brake): void {
  Atomics.store(brake, PULLED, 1);
  Atomics.wait(brake, INSIDE, 1, PATIENCE_MS);
}

/** In the thread, around everything that touches the database. */
export function unlessPulled<T>(brake: Brake, job: () => T): T {
  Atomics.store(brake, INSIDE, 1);
  try {
    if (Atomics.load(brake, PULLED) === 1) throw new Error(STOPPED);
    return job();
  } finally {
    Atomics.store(brake, INSIDE, 0);
    Atomics.notify(brake, INSIDE);
  }
}
