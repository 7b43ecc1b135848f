/*
 * Pins down how placements recorded in `pcb-step` items are read back across chats: which places
 * had a reason, which parts an op list counts as reasoned, and which pins a part was put beside.
 * The tests build bare threads by hand, with the chats out of time order and a second project
 * mixed in. So order and ownership have to come from each step's `at` and `projectId`, not from
 * its position.
 */
import { partsAtPins, reasonedParts, reasonedPlaces } from "@gavrovesk/hub/hub/edits/reasons";
import type { PcbStep } from "@gavrovesk/protocol/events";
import type { ProjectState, ThreadState } from "@gavrovesk/protocol/state";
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
  // A reason falls only when the part is put at that same place without one. C2 went to 1 again at
  // time 3, so its 1 is gone and its 3 stays; C1 went to 2, which leaves its 1.
  expect(reasonedPlaces(threads, { id: "P" }).map(({ ref, at }) => `${ref} ${at[0]}`)).toEqual(["C1 1", "C2 3"]);
  const edge = { op: "edge", target: "edge SW1", at: [5, 1, 0] } as const;
  expect(reasonedParts([put("C1", 1), edge]), "an edge is one by itself").toEqual(["SW1"]);
});

it("keeps beside which pins parts were put, the latest last", () => {
  const step = (at: number, projectId: string, serves: string) => {
    const op = { op: "place_near", target: "place_near C1", at: [at, 0, 0], serves };
    return { kind: "pcb-step", projectId, at, ops: [op, { op: "place", target: "place C2", at: [1, 0, 0] }] };
  };
  const threads = [{ items: [step(2, "P", "U2.1"), step(3, "Q", "U3.1")] }, { items: [step(1, "P", "U1.1")] }];
  const given = (renumbered?: ProjectState["renumbered"]) =>
    partsAtPins(threads as unknown as ThreadState[], { id: "P", ...(renumbered && { renumbered }) });
  expect(given()).toEqual([
    { ref: "C1", pin: "U1.1", at: [1, 0, 0] },
    { ref: "C1", pin: "U2.1", at: [2, 0, 0] },
  ]);
  const swapped = {
    parts: [
      ["C1", "C2"],
      ["C2", "C1"],
      ["U1", "U7"],
    ] as const,
    nets: [],
    savedAt: 0,
  };
  const refs = (at: number) => given([{ ...swapped, at }]).map(({ ref, pin }) => `${ref} ${pin}`);
  // The pairs apply at once, not one after another, and only to steps before `at`: C1 beside U1.1
  // at time 1 becomes C2 beside U7.1, while the step at time 2 keeps its names.
  expect(refs(1.5), "annotated anew between the two").toEqual(["C2 U7.1", "C1 U2.1"]);
  expect(refs(0.5)).toEqual(["C1 U1.1", "C1 U2.1"]);
});
