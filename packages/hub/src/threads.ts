// Reads what is too large for the hub's event loop, a 70 MB board for instance, in a thread that ends with its answer.

import { Worker } from "node:worker_threads";

/**
 * Calls an exported function of a module in a thread of its own. Arguments and result are copied, so they are plain
 * data; a failure keeps its message, not its class.
 */
export function offThread<T>(module: string, name: string, args: readonly unknown[]): Promise<T> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(new URL("./threads/offthread-worker.js", import.meta.url), {
      workerData: { module, name, args },
    });
    worker.once("message", resolve);
    worker.once("error", reject);
    worker.once("exit", (code) => reject(new Error(`${name} ended without an answer (exit ${code}).`)));
  });
}
