// Searches one connection on one layer, as `connectPath` does, but round the return currents of
// other lines as a step's ways go.

import { lineLength } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import type { FilledArea } from "../route/areas.js";
import { type ConnectResult, type ConnectSpec, connectPath } from "../route/connect.js";
import type { ClearanceRules, Obstacles } from "../route/obstacles.js";
import { harmOf, isForeign, isLess, ROUND } from "./search.js";

export interface ConnectRoundSpec extends ConnectSpec {
  /** What it goes round, on any layer. */
  returns?: readonly FilledArea[];
  /** How wide its corridor may be for that, in mm, if wider than usual. */
  widest?: number;
}

export function connectRound(
  board: BoardFile,
  obstacles: Obstacles,
  { returns = [], widest, ...spec }: ConnectRoundSpec,
  rules: ClearanceRules,
): ConnectResult {
  const { net, layer } = spec;
  const areas = returns.filter((area) => area.layer === layer && isForeign(area, net));
  const search = (corridor: number) => connectPath(board, obstacles, { ...spec, corridor, areas }, rules);
  const harmIn = ({ points }: ConnectResult & { ok: true }) => harmOf(net, [{ layer, points }], areas);
  const usual = search(spec.corridor);
  const harm = usual.ok ? harmIn(usual) : null;
  if (!usual.ok || !harm || widest === undefined || widest <= spec.corridor) return usual;
  const round = search(widest);
  if (!round.ok || lineLength(round.points) > lineLength(usual.points) + ROUND) return usual;
  const left = harmIn(round);
  return !left || isLess(left, harm) ? round : usual;
}
