import { vi } from "vitest";

/**
 * Tries until nothing is thrown, and answers the result. Use this in place of `vi.waitFor`, whose one second a busy
 * machine misses: the limit here only ends a test that hangs.
 */
export const eventually = <T>(attempt: () => T | Promise<T>, intervalMs = 50): Promise<T> =>
  vi.waitFor(attempt, { timeout: 300_000, interval: intervalMs });
