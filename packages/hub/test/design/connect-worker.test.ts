/*
 * Runs board searches in a worker thread and checks their replies. `ask` adds fixed rules to a
 * case's job and sends it with the board as text. A way that is blocked is still an answer, `ok:
 * true` with a result that says no; `ok: false` with a sentence is for input that can't be
 * searched, such as a missing pad or a text that isn't a board.
 */
import { CONNECT_WORKER, type ConnectJob, type ConnectReply, searchBoard } from "@gavrovesk/hub/design/connect-worker";
import { offThread } from "@gavrovesk/hub/threads";
import { expect, test } from "vitest";

const part = (ref: string, x: number) => `(footprint "L:P" (layer "F.Cu") (at ${x} 0) (property "Reference" "${ref}")
  (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu") (net "A")))`;
const edge = '(gr_rect (start -5 -5) (end 15 5) (layer "Edge.Cuts"))';
const text = `(kicad_pcb (version 20260206) ${part("U1", 0)} ${part("U2", 10)} ${edge})`;

/**
 * Runs from edge to edge at x = 5, between the two parts, so on F.Cu alone nothing gets past it.
 * Of the other nets asked about, B is therefore named and C, which has no copper, is not.
 */
const wall = '(segment (start 5 -5) (end 5 5) (width 0.2) (layer "F.Cu") (net "B") (uuid "w"))';

type Asked = Partial<ConnectJob> & { text?: string; others?: string[] };

function ask(job: Asked): Promise<ConnectReply> {
  const rules = { clearances: new Map([["A", 0.2]]), clearance: 0.2, edge: 0.5 };
  const whole = { file: "amp.kicad_pcb", ...rules, ...job } as ConnectJob;
  return offThread(CONNECT_WORKER, searchBoard, [whole, job.text ?? text]);
}

/**
 * One case widens this to 12 mm, more than the 10 mm that the board is high, so no way can fit.
 */
const connect = { net: "A", from: "U1.1", to: "U2.1", layer: "F.Cu", width: 0.2, corridor: 1 };
const step = {
  nets: ["A"],
  layers: ["F.Cu"],
  viaBudget: null,
  refs: [],
  geometry: new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 } }]]),
  direction: new Map(),
  cost: { bend: 0.2, via: 2, against: 1.5 },
};

test.each<[string, Asked, object]>([
  [
    "one connection",
    { spec: connect },
    {
      ok: true,
      result: {
        points: [
          [0, 0],
          [9.5, 0],
          [10, 0],
        ],
      },
    },
  ],
  ["a routing step", { kind: "route", spec: step }, { ok: true, result: { routed: [{ from: "U1.1", to: "U2.1" }] } }],
  [
    "what takes a step's room",
    { kind: "freed", spec: step, others: ["C", "B"], text: text.replace(/\)$/, `${wall})`) },
    { ok: true, result: [{ by: "B", nets: ["A"] }] },
  ],
  ["a way that is blocked", { spec: { ...connect, width: 12 } }, { ok: true, result: { ok: false } }],
  [
    "a pad that isn't there",
    { spec: { ...connect, to: "U9.1" } },
    { ok: false, error: "No pad U9.1 on amp.kicad_pcb; name a pad as REF.PIN (U9.3)." },
  ],
  ["no board", { text: "(kicad_sch)", spec: connect }, { ok: false, error: "amp.kicad_pcb is not a KiCad board" }],
])("the search thread answers %s", async (_, job, reply) => {
  expect(await ask(job)).toMatchObject(reply);
});
