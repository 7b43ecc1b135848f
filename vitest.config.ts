import { defineConfig } from "vitest/config";

// Tests run what ships: they import the packages by name, so compile first (`npm test` does).
const WAIT_S = process.env.GAVROVESK_WAIT_S ?? "300";

export default defineConfig({
  test: {
    include: ["{packages,apps}/*/test/**/*.test.ts"],
    pool: "forks",
    // Or every hub of a test would index all of KiCad's libraries.
    env: { GAVROVESK_LIBRARY_SCOPE: "projects", GAVROVESK_WAIT_S: WAIT_S },
    // These only end a test that hangs. None may fail because the machine is slow or busy.
    testTimeout: 900_000,
    hookTimeout: 900_000,
    expect: { poll: { timeout: Number(WAIT_S) * 1000 } },
  },
});
