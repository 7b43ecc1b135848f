// Whether ground vias fence an RF feed on both sides (LW-603).

import { segmentDistance } from "@gavrovesk/kicad/board";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { boardStack } from "../../stack.js";
import { frequenciesIn, wavelength } from "../radio.js";
import type { Verdicts } from "../verdicts.js";
import { mm, tenths } from "../words.js";
import { isInAntennaRoom, piecesOf } from "./arms.js";
import { along, groundVias, heading, type Routed, runsOf, type Seg } from "./nets.js";

/** A via belongs to the fence within so many mm of the line, and so many beyond a piece's end. */
const BESIDE = 2;
const BEYOND = 1;
const FR4 = 4.4;

export function rfFences(out: Verdicts, { board, layers, nets }: Routed) {
  const feeds = nets.filter(({ row, segs }) => row?.kind === "rf" && segs.length > 0);
  if (feeds.length === 0) return out.skip("LW-603", "No RF tracks.");
  const vias = groundVias(board);
  const er = boardStack(board).plies.find(({ type }) => type !== "copper")?.er ?? FR4;
  for (const { name, row, segs } of feeds) {
    const hertz = Math.max(0, ...frequenciesIn(row!.rate ?? ""));
    if (hertz === 0) {
      out.skip("LW-603", `${name}: its class names no frequency (rate).`);
      continue;
    }
    const limit = wavelength(hertz, (er + 1) / 2) / 10;
    const isInRoom = (layer: string) => (at: Point) => isInAntennaRoom(board, layers, layer, at, [name]);
    // An antenna's own room takes no vias.
    const fenced = segs.flatMap((seg) =>
      piecesOf(seg, isInRoom(seg.layer)).flatMap((piece) => (piece.isBare ? [] : piece.seg)),
    );
    const sides = runsOf(fenced).flatMap((run) => [1, -1].map((side) => gapsAlong(run, side, vias)));
    const { gap = 0, at } = greatest(sides.flat(), (each) => each.gap) ?? {};
    if (gap > limit)
      out.hit(
        "LW-603",
        name,
        `${name}: ground vias ${mm(gap)} apart along it; λG/10 is ${tenths(limit)} at ${hertz / 1e6} MHz (λG/20 ${tenths(limit / 2)} recommended).`,
        { at, off: gap },
      );
    else {
      // Each side has one stretch more than vias.
      const found = sides.some(({ length }) => length > 1) ? `largest gap ${mm(gap)}` : `no via beside its ${mm(gap)}`;
      out.fact(`Fence ${name}`, `${found} ≤ λG/10 ${tenths(limit)}`);
    }
  }
}

/**
 * The stretches of one side between its vias and the run's ends, each with its start. A via stands for one place, however
 * many pieces the line is drawn in.
 */
function gapsAlong(run: readonly Seg[], side: number, vias: readonly Point[]): { gap: number; at: Point }[] {
  const marks = [{ way: 0, at: run[0]!.a }];
  const starts = run.map((_, i) => sum(run.slice(0, i).map(({ length }) => length)));
  const whole = starts.at(-1)! + run.at(-1)!.length;
  for (const via of vias) {
    const places = run.flatMap((seg, i) => {
      const { a, b, length } = seg;
      const [ux, uy] = heading(seg);
      const [dx, dy] = [via[0] - a[0], via[1] - a[1]];
      const on = dx * ux + dy * uy;
      if (side * (dx * uy - dy * ux) <= 0 || on < -BEYOND || on > length + BEYOND) return [];
      const clamped = Math.min(length, Math.max(0, on));
      return { off: segmentDistance(via, a, b), way: starts[i]! + clamped, at: along(seg, clamped / length) };
    });
    const nearest = greatest(places, ({ off }) => -off);
    if (nearest && nearest.off <= BESIDE) marks.push(nearest);
  }
  marks.sort((p, q) => p.way - q.way);
  return marks.map((mark, i) => ({ gap: (marks[i + 1]?.way ?? whole) - mark.way, at: mark.at }));
}
