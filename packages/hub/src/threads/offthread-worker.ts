// The other end of `offThread`.

import { parentPort, workerData } from "node:worker_threads";

const { module, name, args } = workerData as { module: string; name: string; args: unknown[] };
const { [name]: call } = (await import(module)) as Record<string, (...args: unknown[]) => unknown>;
// A promise can't be cloned into a message, so the call's result is awaited before it is posted.
parentPort?.postMessage(await call!(...args));
