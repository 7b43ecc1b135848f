// For work in the hub's own thread that takes a while: done in pieces with this between them, it holds up nobody.

import { setImmediate as nextImmediate } from "node:timers/promises";

/** Comes back when all else that waited for the event loop has had its turn. */
export async function giveWay(): Promise<void> {
  // The first comes in the same round of the loop where a file, a socket or a thread began the work: no timer and no
  // request has run by then.
  await nextImmediate();
  await nextImmediate();
}
