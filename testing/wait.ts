import { vi } from "vitest";

/** As `expect.poll` waits (vitest.config.ts): while a test is written, GAVROVESK_WAIT_S makes both give up sooner. */
export const WAIT_MS = Number(process.env.GAVROVESK_WAIT_S) * 1000;

/**
 * Tries until nothing is thrown, and answers the result. Use this in place of `vi.waitFor`, whose one second a busy
 * machine misses: the limit here only ends a test that hangs.
 */
export const eventually = <T>(attempt: () => T | Promise<T>, intervalMs = 50): Promise<T> =>
  vi.waitFor(attempt, { timeout: WAIT_MS, interval: intervalMs });
