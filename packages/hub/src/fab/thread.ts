// The thread in which boards are read for the fab and order files are packed. It stays a little while, since one
// request brings several such jobs and a new thread must load its modules first.

import { KeptThread } from "../threads.js";

export const fabThread = new KeptThread({ idleMs: 30_000 });
