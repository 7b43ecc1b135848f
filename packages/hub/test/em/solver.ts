// The stand-in for EMerge, and how a test tells it what to do.

import { fileURLToPath } from "node:url";
import { afterEach, vi } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";

export const STAND_IN = fileURLToPath(new URL("../../../../testing/emerge/install.py", import.meta.url));

let python: string | undefined;

afterEach(() => vi.unstubAllEnvs());

/** Makes it the hub's solver until the test ends. No solve depends on how much memory this machine has, or has free. */
export function useStandIn(
  told: { log?: string; hold?: string; fault?: string; freeGb?: number; compiles?: boolean } = {},
): string {
  python ??= tool("python3", [STAND_IN, scratch("emerge")]).trim();
  vi.stubEnv("GAVROVESK_EM_PYTHON", python);
  vi.stubEnv("GAVROVESK_EM_MAX_GB", "8");
  vi.stubEnv("EMERGE_STAND_IN", JSON.stringify({ freeGb: 64, ...told }));
  return python;
}
