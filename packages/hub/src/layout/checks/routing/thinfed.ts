// Tells of supplies that lose much of their voltage on tracks narrower than their class's (LW-601): these may keep
// cool, as one does that was drawn for a pull-up and now feeds a processor.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { removalsOf } from "@gavrovesk/kicad/route";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round2 } from "@gavrovesk/protocol/rounding";
import { railVolts } from "../../classify/names.js";
import { copperByNet } from "../survey.js";
import type { Verdicts } from "../verdicts.js";
import { figure, mm, removing, spot } from "../words.js";
import { flowsIn } from "./current.js";
import { lengthOf, neckTest, type Routed, runsOf, type Seg } from "./nets.js";
import { MOST_LOST, RESISTIVITY, thicknessOn } from "./sizes.js";

export function thinFed(out: Verdicts, routed: Routed) {
  const thickness = thicknessOn(routed);
  for (const net of routed.nets) {
    const { name, row, segs } = net;
    const volts = railVolts(name);
    if (!volts || !row?.current || !row.width) continue;
    const { width } = row;
    const isNeck = neckTest(routed.board, net);
    const narrow = segs.filter((seg) => seg.width < width - 1e-6 && !isNeck(seg));
    if (narrow.length === 0) continue;
    const flowsOf = flowsIn(routed, net, () => width);
    // What nobody knows is no reason to draw it anew.
    const flowOf = (seg: (typeof narrow)[number]) => flowsOf(seg).sure;
    // What only leads on to a test point or a pull-up is no part of the way.
    const runs = runsOf(narrow.filter((seg) => flowOf(seg) > 0)).map((run) => ({
      run,
      lost: sum(run.map((seg) => (flowOf(seg) * RESISTIVITY * seg.length) / (seg.width * thickness(seg.layer)))),
    }));
    const worst = greatest(runs, ({ lost }) => lost);
    if (!worst || worst.lost < MOST_LOST * volts) continue;
    const { run, lost } = worst;
    const at = run[0]!.a;
    const text = `${name}: ${Math.round(lengthOf(run))} mm of track from ${spot(at)} are ${mm(Math.min(...run.map((seg) => seg.width)))} wide (its class: ${mm(width)}) and carry ${figure(Math.max(...run.map(flowOf)), 3)} A: up to ${round2(lost)} V of ${volts} V are lost there.`;
    const call = `pcb_edit with ${offWith(routed.board, name, run).join(", ")}, route_step {nets: ["${name}"]}, in this order`;
    out.hit("LW-601", name, text, { about: "drop", at, call });
  }
}

/** How an agent takes such a run off: from pad to pad, as the rest of the supply may stay. */
function offWith(board: BoardFile, net: string, run: readonly Seg[]): string[] {
  const isOfRun = ({ points }: { points: readonly Point[] }) =>
    run.some(({ a, b }) => [a, b].includes(points[0]!) && [a, b].includes(points.at(-1)!));
  const { removals, left } = removalsOf(board, (copperByNet(board).get(net) ?? []).filter(isOfRun));
  return left.length > 0 ? [`remove_copper {net: "${net}"}`] : removals.map(({ between }) => removing(net, between));
}
