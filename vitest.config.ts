import { defineConfig } from "vitest/config";

// Tests run what ships: they import the packages by name, so compile first (`npm test` does).
export default defineConfig({
  test: {
    include: ["packages/*/test/**/*.test.ts"],
    pool: "forks",
    testTimeout: 120_000,
    hookTimeout: 120_000,
  },
});
