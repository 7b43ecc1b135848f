// Nets of KiCad's StickHub demo, cleared and drawn again; KiCad's checks and its reading of the saved board judge the copper.

import { connectOffLoop, routeOffLoop } from "@gavrovesk/hub/design/connectpool";
import { type CopperOptions, connectJob, connectLayer, copperOps } from "@gavrovesk/hub/design/copper";
import { newFaults, openFindings } from "@gavrovesk/hub/design/pcbedit/findings";
import type { PcbOp } from "@gavrovesk/hub/design/types";
import { boardFacts, checkRoutes } from "@gavrovesk/hub/kicad/boardfacts";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { namedStep, routedOps, routeNotes, signalLayers, stepSpec } from "@gavrovesk/hub/layout/routestep";
import { copperItems } from "@gavrovesk/kicad/route";
import { beforeAll, expect, it } from "vitest";
import { judgedDemo } from "./judged.js";

/**
 * routeOffLoop's spec needs a layout for signalLayers and stepSpec; the empty one suffices, as
 * what the step has to keep comes from the demo's own settings.
 */
const layout = emptyLayout();
let demo: Awaited<ReturnType<typeof judgedDemo>>;
beforeAll(async () => void (demo = await judgedDemo("stickhub", "StickHub")), 60_000);

/**
 * The ops are applied to the demo's untouched start board, so a list that draws a net again must
 * carry its clearing as well. The new text is judged before boardFacts reads the board. Three
 * things must hold: no fault that was not there before, as many open connections as before, and
 * the copper that the plan promises found in what kicad-cli reports.
 */
async function holds(ops: readonly PcbOp[], options?: CopperOptions) {
  const { root, pcb, start, settings, judge, before } = demo;
  const plan = copperOps(start, ops, settings, options);
  const after = await judge(plan.text);
  expect(newFaults(before, after)).toEqual([]);
  expect(openFindings(after)).toHaveLength(openFindings(before).length);
  expect(checkRoutes(plan.expect, await boardFacts("kicad-cli", root, pcb))).toEqual([]);
  return plan;
}

it("draws three cleared nets again, each with a search of its own", { timeout: 120_000 }, async () => {
  const { start, settings } = demo;
  const pads = { "/LED1": ["R7.2", "U1.3"], "/LED5": ["R11.2", "U1.48"], "Net-(U2-CAP)": ["U2.7", "C28.1"] };
  const clear = Object.keys(pads).map((net) => ({ op: "remove_copper", net }));
  let { board } = copperOps(start, clear, settings);
  const ops: PcbOp[] = [...clear];
  const searched = new Map();
  for (const [net, [from, to]] of Object.entries(pads)) {
    const op: PcbOp = { op: "connect", net, from, to };
    op.layer = connectLayer(board, op);
    const { spec, rules } = connectJob(op, settings);
    // The map is keyed by the op object itself, not by its content, so the same object must go
    // into ops and into copperOps; an equal copy would not find its search.
    searched.set(op, await connectOffLoop(board, spec, rules));
    ops.push(op);
    // Each net is drawn before the next is searched, so a later search sees the copper of the
    // earlier ones.
    ({ board } = copperOps(board, [op], settings, { searched }));
  }
  const { removed, nets, segments } = await holds(ops, { searched });
  expect(removed).toEqual({ segments: 11, vias: 0 });
  expect([...nets]).toEqual(Object.keys(pads));
  expect(segments).toBeGreaterThan(2);
});

it("draws three cleared nets again as a step of the routing plan", { timeout: 120_000 }, async () => {
  const { start, settings } = demo;
  const nets = ["/LED4", "Net-(J1-Pin_1)", "Net-(U1-REXT)"];
  const clear = nets.map((net) => ({ op: "remove_copper", net }));
  const { board } = copperOps(start, clear, settings);
  // Were copper of these nets left, the count of three drawn connections below would prove little.
  expect(copperItems(board).filter(({ net }) => nets.includes(net!))).toEqual([]);
  const step = namedStep(nets, signalLayers(board, layout), null);
  const { spec, rules } = stepSpec(step, layout, settings, board);
  const result = await routeOffLoop(board, spec, rules);
  expect(routeNotes(step, result)[0]).toMatch(/^route_step nets \(3 nets\): 3 of 3 connections drawn, 1 via/);
  // The routed ops were found on the cleared board, so the clearing has to precede them when holds
  // starts from the untouched one.
  await holds([...clear, ...routedOps(result, step.id)]);
});
