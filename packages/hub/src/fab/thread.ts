// The thread in which boards are read for the fab and order files are packed. It stays a little while, since one
// request brings several such jobs and a new thread must load its modules first.

import { KeptThread } from "../threads.js";

export const fabThread = new KeptThread({
  idleMs: 30_000,
  // one job that never ends would hold up the fabs of all projects
  limit: { ms: 600_000, late: "Reading the board for the fab took longer than ten minutes, so it was stopped." },
});
