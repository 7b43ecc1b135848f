// How proposals for an antenna are drawn on the board.

import type { Point } from "@gavrovesk/protocol/point";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { KeepoutProposal, TuneResult } from "@gavrovesk/protocol/wire/em";
import { MARK_COLORS, type Mark } from "../marks.js";

/** The copper that a tuning adds to the arm's end, or takes from it. */
export function armMarks({ op, arm: { end, along, width } }: TuneResult): Mark[] {
  if (!op) return [];
  const step = op.by / (Math.hypot(...along) || 1);
  const at = (share: number): Point => [rounded(end[0] + along[0] * share, 4), rounded(end[1] + along[1] * share, 4)];
  const color = op.by > 0 ? MARK_COLORS.ok : MARK_COLORS.bad;
  return [
    { kind: "line", points: [at(0), at(step)], color, width: 4, dashed: true },
    { kind: "circle", at: at(step), r: width / 2, color },
  ];
}

export function keepoutMarks({ outline }: KeepoutProposal): Mark[] {
  if (outline.length < 3) return [];
  return [{ kind: "line", points: [...outline, outline[0]!], color: MARK_COLORS.muted, width: 1.5, dashed: true }];
}
