/*
 * Checks that giveWay lets an overdue timer run before it resolves, both after a file read and
 * after a timer.
 */
import { readFile } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import { giveWay } from "@gavrovesk/hub/giveway";
import { expect, it } from "vitest";

it.each([
  ["a file was read", () => readFile(import.meta.filename)],
  ["a timer has run", () => wait(1)],
])("lets a timer that is due go first when the work began as %s", async (_, begin) => {
  await begin();
  let hasRun = false;
  setTimeout(() => {
    hasRun = true;
  });
  // Spins without awaiting, so the timer falls due but cannot fire.
  const start = performance.now();
  while (performance.now() - start < 5);
  await giveWay();
  expect(hasRun).toBe(true);
});
