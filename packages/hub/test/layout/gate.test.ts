/*
 * Checks which PCB edit operations are refused against a layout plan, and how planned copper is
 * matched to routing steps, nets and existing zones. Most tests share one `plan` and one `direct`
 * context; they spread changes into copies, so the shared objects stay unmodified. The gate and
 * zone checks return null when nothing stands in the way and otherwise a sentence starting "Not
 * done:". The same refusal for a fixed part is also expected from `carryOut`, where it arrives as
 * a rejected promise.
 */
import type { EditJob, HubCalls } from "@gavrovesk/hub/design/pcbedit/job";
import { carryOut } from "@gavrovesk/hub/design/pcbedit/operations";
import { kindOf, mayBringToBack, PCB_OPS, type ZoneOp } from "@gavrovesk/hub/design/pcbops";
import { groupNets, overlap, stepFor, zoneFit } from "@gavrovesk/hub/layout/copperfit";
import { formatRefusal, type GateContext, NEWER_PCB, OLDER_PCB, PLAN_PCB, pcbGate } from "@gavrovesk/hub/layout/gate";
import { emptyLayout, type LayoutRecord, type RoutingStep } from "@gavrovesk/hub/layout/model";
import { BoardFile } from "@gavrovesk/kicad/board";
import { expect, test } from "vitest";

const step = (id: string, order: number, state: RoutingStep["state"], nets: string[]) =>
  ({ id, order, state, nets }) as RoutingStep;

/**
 * J3 has a fixed position and J1 has `fixed: null`, so only J3 is held in place. RS-3 stands
 * before RS-2 in the array although its order is higher, so a lookup that relies on array position
 * gives a different answer from one that weighs the steps.
 */
const plan = {
  ...emptyLayout(),
  edges: [
    { id: "J3", fixed: { at: [0, 0], rotation: 0, side: "front" } },
    { id: "J1", fixed: null },
  ],
  decisions: [
    { id: "LD-1", kind: "decision", status: "accepted", agreed: true, links: ["LW-511"], title: "All on top" },
  ],
  groups: [{ id: "bus", nets: ["D0", "D1"] }],
  classes: [{ nets: ["RF"], target: { ohms: 50 } }],
  steps: [
    step("RS-1", 1, "done", ["A", "B"]),
    step("RS-3", 3, "planned", ["A", "B", "C"]),
    step("RS-2", 2, "active", ["C"]),
  ],
} as unknown as LayoutRecord;

const direct = { mode: "direct", apply: true, unwritable: null } as const;

// Each row gives the operations, the context fields laid over `direct`, and the answer: null for
// accepted, a string for the exact text, a pattern for its start. The first two rows fix
// precedence: an empty list is reported even in plan mode, while plan mode is reported ahead of an
// unknown name. "constructor" is there because a plain object lookup would find that inherited
// key. An unwritable board stops `move` only when `apply` is true, and `netclasses` alone still
// passes.
test.each([
  [[], { mode: "plan" }, "Not done: no operations."],
  [[{ op: "nonsense" }], { mode: "plan" }, PLAN_PCB],
  [[{ op: "constructor" }], {}, "Not done: constructor is not a pcb_edit operation."],
  [[null], {}, "Not done: undefined is not a pcb_edit operation."],
  [
    [{ op: "align", refs: ["J1", "J2", "J3"], axis: "y" }],
    {},
    "Not done: J3 is fixed for fit; the person placed it, and it stays where it is. Line the others up to it: align without J3, with to: its y.",
  ],
  [
    [{ op: "place_near", ref: "J3" }],
    {},
    "Not done: J3 is fixed for fit; the person placed it, and it stays where it is.",
  ],
  [[{ op: "route_step" }, { op: "route_step" }], {}, /^Not done: at most one of place_block/],
  [[{ op: "netclasses" }, { op: "move", ref: "U1" }], { unwritable: formatRefusal(11) }, NEWER_PCB],
  [[{ op: "move", ref: "U1" }], { unwritable: formatRefusal(8) }, OLDER_PCB],
  [[{ op: "netclasses" }], { unwritable: NEWER_PCB }, null],
  [[{ op: "move", ref: "U1" }], { unwritable: NEWER_PCB, apply: false }, null],
  [
    [{ op: "place", ref: "U1", side: "back" }],
    {},
    "Not done: LD-1 keeps every part on one side (LW-511): All on top. U1 stays on the top unless the person changes that decision.",
  ],
  [[{ op: "place", ref: "U1", side: "front" }], {}, null],
  [[{ op: "flip", ref: "U1" }], {}, /^Not done: LD-1 keeps every part on one side/],
  [
    [{ op: "route_step", step: "RS-9" }],
    {},
    'Not done: no routing step RS-9; layout_get {section: "routing"} shows the plan, or give route_step its nets.',
  ],
  [[{ op: "route_step" }], {}, null],
  [PCB_OPS.filter((op) => kindOf(op) !== "whole" && !mayBringToBack({ op })).map((op) => ({ op })), {}, null],
])("gate %#: %j", (ops, context, answer) => {
  const refusal = pcbGate(plan, ops, { ...direct, ...(context as Partial<GateContext>) });
  if (answer instanceof RegExp) expect(refusal).toMatch(answer);
  else expect(refusal).toBe(answer);
});

test.each([
  ...PCB_OPS.filter((op) => kindOf(op) === "part").map((op) => ({ op, ref: "J3" })),
  ...PCB_OPS.filter((op) => kindOf(op) === "parts").map((op) => ({ op, refs: ["J1", "J3"], axis: "x" })),
])("leaves a part that is fixed for fit where it is: $op", (op) => {
  // The harmless `sync` in front shows that the gate looks beyond the first operation.
  expect(pcbGate(plan, [{ op: "sync" }, op], direct)).toMatch(/^Not done: J3 is fixed for fit; the person placed it/);
  // `replace` changes only the first "J3", which is enough because each operation names it once.
  const other = JSON.parse(JSON.stringify(op).replace("J3", "J2"));
  // Dropping the decisions takes LD-1's one-side rule out of play, so null here depends on the
  // part alone.
  expect(pcbGate({ ...plan, decisions: [] }, [other], direct)).toBeNull();
});

test("has a part that is fixed for fit brought back there, where the person has moved it in KiCad", () => {
  // This matches J3's fixed position, rotation and side exactly, so it passes; moving y from 0 to
  // 1 is refused.
  const back = { op: "place", ref: "J3", at: [0, 0], rotation: 0, side: "front", tracks: "remove" };
  expect(pcbGate(plan, [back], direct)).toBeNull();
  expect(pcbGate(plan, [{ ...back, at: [0, 1] }], direct)).toMatch(/^Not done: J3 is fixed for fit/);
});

test("has the reference of a fixed part settled", () => {
  expect(pcbGate(plan, [{ op: "move", ref: "J3", by: [0, 0] }], direct)).toBeNull();
});

test.each(["place", "place_in"])("leaves it there also where another operation brings a %s for it", async (op) => {
  // There is no board and the hub calls are an empty object, so the refusal has to come before
  // either is needed.
  const job = { design: { pcb: null }, layout: plan, ops: [{ op, ref: "J3" }] } as unknown as EditJob;
  const start = { project: null, board: null, read: null, fromEditor: false };
  const done = carryOut(job, start, {} as HubCalls, new AbortController().signal);
  await expect(done).rejects.toThrow(/^Not done: J3 is fixed for fit/);
});

test("needs a step for route_step without nets", () => {
  expect(pcbGate(emptyLayout(), [{ op: "route_step" }], direct)).toMatch(/^Not done: no active routing step;/);
  expect(pcbGate(emptyLayout(), [{ op: "route_step", nets: ["A"] }], direct)).toBeNull();
});

test("finds the routing step and the nets that copper belongs to", () => {
  // C is in both RS-3 and RS-2, and RS-2 wins despite its later place in the array. B and C
  // together are only in RS-3. No step holds D, so A with D finds nothing, and neither does an
  // empty list.
  expect([["C"], ["A"], ["B", "C"], ["A", "D"], []].map((nets) => stepFor(plan, nets)?.id ?? null)).toEqual([
    ...["RS-2", "RS-1", "RS-3"],
    ...[null, null],
  ]);
  expect(["bus", "RS-2", "none"].map((id) => groupNets(plan, id))).toEqual([["D0", "D1"], ["C"], null]);
});

const square = (x: number, y: number, w: number, h = w): [number, number][] => [
  [x, y],
  [x + w, y],
  [x + w, y + h],
  [x, y + h],
];

// Nested squares have no crossing edges, and the bars of the plus sign have no corner inside each
// other, so neither test alone would find both overlaps. `slice(2)` leaves two points, which do
// not count as a polygon even though they lie inside the big square.
test.each([
  ["one inside the other", square(0, 0, 10), square(2, 2, 2), true],
  ["a plus sign", square(0, 4, 10, 2), square(4, 0, 2, 10), true],
  ["apart", square(0, 0, 2), square(3, 0, 2), false],
  ["too few corners", square(0, 0, 10), square(2, 2, 2).slice(2), false],
])("overlapping polygons: %s", (_, a, b, answer) => {
  expect(overlap(a, b)).toBe(answer);
  // Swapping the arguments must not change the answer, which matters most for the nested pair.
  expect(overlap(b, a)).toBe(answer);
});

test("refuses zones on controlled nets and over others of the same priority", () => {
  const zone = (name: string, net: string, more: string) =>
    `(zone (net_name "${net}") (layer "F.Cu") (uuid "${name}-id") (name "${name}") ${more}
      (polygon (pts (xy 0 0) (xy 10 0) (xy 10 10) (xy 0 10))))`;
  const board = new BoardFile(
    "b.kicad_pcb",
    `(kicad_pcb (version 20241229) (layers (0 "F.Cu" signal) (2 "B.Cu" signal))
      ${zone("AREA", "", "(keepout (tracks not_allowed))")} ${zone("P3V3", "+3V3", "")} ${zone("OLD", "GND", "(priority 3)")})`,
  );
  const drawn: ZoneOp = {
    op: "zone",
    name: "G",
    net: "GND",
    layers: ["F.Cu", "B.Cu"],
    outline: { rect: { at: [5, 5], size: [9, 9] } },
  };
  const clash =
    "Not done: zone G overlaps P3V3 (+3V3) on F.Cu at the same priority (0); zones that overlap take distinct priorities (the KiCad zones_intersect check).";
  // Neither G nor P3V3 states a priority, so both count as 0 and clash on F.Cu. The keepout AREA
  // covers the same square without being reported, and OLD has priority 3.
  expect(zoneFit(plan, board, [drawn])).toBe(clash);
  // Priority 1 differs from both P3V3's 0 and OLD's 3.
  expect(zoneFit(plan, board, [{ ...drawn, priority: 1 }])).toBeNull();
  // An edit that leaves priority out keeps OLD at 3; setting it to 0 brings it level with P3V3.
  expect(zoneFit(plan, board, [{ op: "zone_edit", zone: "OLD", set: { clearance: 1 } }])).toBeNull();
  expect(zoneFit(plan, board, [{ op: "zone_edit", zone: "OLD", set: { priority: 0 } }])).toMatch(
    /^Not done: zone OLD overlaps P3V3/,
  );
  // RF is refused because the plan gives its class a target of 50 ohms.
  expect(zoneFit(plan, board, [{ ...drawn, net: "RF" }])).toMatch(/^Not done: RF is a controlled net;/);
});
