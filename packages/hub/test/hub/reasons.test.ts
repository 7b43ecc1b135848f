import { reasonedPlaces } from "@gavrovesk/hub/hub/edits/reasons";
import type { PcbStep } from "@gavrovesk/protocol/events";
import type { ThreadState } from "@gavrovesk/protocol/state";
import { expect, it } from "vitest";

it("keeps where parts were put for a reason, in whichever chat, until one is put there without", () => {
  const step = (at: number, projectId: string, ...ops: PcbStep["ops"]) => ({ kind: "pcb-step", projectId, at, ops });
  const put = (ref: string, x: number, reason?: string): PcbStep["ops"][number] => ({
    ...{ op: "place", target: `place ${ref}`, at: [x, 0, 90] },
    ...(reason !== undefined && { reason }),
  });
  const threads = [
    { items: [step(3, "P", put("C1", 2), put("C2", 1)), step(4, "Q", put("C3", 1, "There"))] },
    { items: [step(1, "P", put("C1", 1, "Near"), put("C2", 1, "Near")), step(2, "P", put("C2", 3, "Free"))] },
  ] as unknown as ThreadState[];
  expect(reasonedPlaces(threads, "P").map(({ ref, at }) => `${ref} ${at[0]}`)).toEqual(["C1 1", "C2 3"]);
});
