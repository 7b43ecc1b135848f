// A hub that finds no KiCad running, until it can look for itself.

import type { EditorBoard } from "@gavrovesk/hub/design/types";
import type { Hub } from "@gavrovesk/hub/hub";
import { vi } from "vitest";

/** `held` are files that KiCad has open; with `board` its board editor takes part in changes of the first of them. */
export function kicadAway(hub: Hub, held: readonly string[] = [], board: EditorBoard | null = null): void {
  vi.spyOn(hub, "heldBeforeWriting").mockResolvedValue([...held]);
  vi.spyOn(hub, "kicadHolds").mockImplementation(async (_, files) => files.filter((file) => held.includes(file)));
  vi.spyOn(hub, "throughKicad").mockImplementation(async (_, files, run) => ({
    result: await run(board ? files.slice(1) : files, async () => [], board),
    kicad: board ? "Reloaded." : null,
    kept: null,
  }));
}
