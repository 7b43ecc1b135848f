/*
 * Checks path comparison against a small tree of real folders and links, and the retry of an
 * operation that fails because a file is busy. The tree is built once in a temporary folder, and
 * the first test's expectations are read off it. The retry test passes in the platform and the
 * delays, so it neither depends on the system it runs on nor waits.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { retryBusy } from "@gavrovesk/hub/files";
import { canonical, canonicalTarget, ignoresCase, relativeIn, samePath } from "@gavrovesk/hub/paths";
import { afterAll, expect, it } from "vitest";

/**
 * The system's temporary folder can itself be a link. Resolved here, paths joined from it can
 * equal what canonical returns.
 */
const dir = realpathSync(mkdtempSync(join(tmpdir(), "gavrovesk-paths-test-")));
afterAll(() => rmSync(dir, { recursive: true, force: true }));

it("compares files by what they are, not by how they are named", () => {
  mkdirSync(join(dir, "real"));
  writeFileSync(join(dir, "real/board.kicad_pcb"), "");
  symlinkSync(join(dir, "real"), join(dir, "link"));
  symlinkSync(join(dir, "real/board.kicad_pcb"), join(dir, "real/other.kicad_pcb"));

  expect(canonical(join(dir, "link/new/file"))).toBe(join(dir, "real/new/file"));
  expect(samePath(join(dir, "link/board.kicad_pcb"), join(dir, "real/other.kicad_pcb"))).toBe(true);
  expect(samePath(join(dir, "link/new"), join(dir, "real/newer"))).toBe(false);
  expect(canonicalTarget(join(dir, "link/other.kicad_pcb"))).toBe(join(dir, "real/other.kicad_pcb"));

  expect(relativeIn(dir, join(dir, "real/a"))).toBe("real/a");
  // "re" begins the text "real" but is no parent folder of it.
  expect(relativeIn(join(dir, "re"), join(dir, "real/a"))).toBeNull();
  const shouted = relativeIn(join(dir, "real"), join(dir, "REAL/Sub/a"));
  expect(shouted).toBe(ignoresCase(dir) ? "Sub/a" : null);
});

it("tries a busy file again on Windows only", async () => {
  const busy = Object.assign(new Error("busy"), { code: "EBUSY" });
  for (const [platform, failures, tries] of [
    ["win32", 2, 3],
    ["win32", 9, 4],
    ["linux", 9, 1],
  ] as const) {
    let tried = 0;
    const result = retryBusy(
      async () => {
        // Two failures: tries 1 and 2 throw, try 3 answers. Nine: the first try and one per delay
        // make four, then the same error object comes out.
        if (tried++ < failures) throw busy;
        return "done";
      },
      { platform, delays: [0, 0, 0] },
    );
    if (tries > failures) expect(await result).toBe("done");
    else await expect(result).rejects.toBe(busy);
    expect(tried).toBe(tries);
  }
});
