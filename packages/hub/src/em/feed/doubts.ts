// What in a feed's answer comes from the model and not from the board.

import { portWay } from "@gavrovesk/kicad/em";
import { rounded } from "@gavrovesk/protocol/rounding";
import { percent } from "@gavrovesk/protocol/text";
import type { EmFinding } from "@gavrovesk/protocol/wire/em";
import type { RunnableFeed, SweepResult } from "../job.js";
import { mhz } from "../numbers.js";

/** The model's copper has no loss: what its dielectric doesn't take either has gone wrong in the solve. */
export function lostPower({ lost }: Pick<SweepResult, "lost">): EmFinding[] {
  if (!lost) return [];
  const { f, share, inPlies } = lost;
  const what = `${percent(share)} of the power is neither reflected nor passed on at ${mhz(f)}`;
  if (share - READS_LOW * inPlies > UNEXPLAINED) {
    const text = `${what}, and the board's dielectric takes only ${percent(inPlies)}: read these S-parameters as a rough guide only. Other end pads (ends) may stand on firmer ground.`;
    return [{ severity: "warning", text }];
  }
  if (share < WORTH_TELLING) return [];
  const text = `${what}: the board's dielectric takes it, along a long track or where a branch or a track beside it resonates. The model leaves such tracks' ends open; parts there shift that.`;
  return [{ severity: "info", text }];
}

const UNEXPLAINED = 0.05;
/** The dielectric's share is summed over points, which miss up to a fifth of a resonance's field. */
const READS_LOW = 1.25;
const WORTH_TELLING = 0.1;

/** A port whose ground is far is an inductance of its own, as a wire to there would be. */
export function farGround({ ports, band }: Pick<RunnableFeed, "ports" | "band">): EmFinding[] {
  const ways = ports.map((port) => ({ name: port.name, ...portWay(port) }));
  const total = ways.reduce((sum, { henries }) => sum + henries, 0);
  if (2 * Math.PI * band.stop * total < FAR_OHMS) return [];
  const where = ways.map(({ name, long }) => `${rounded(long, 1)} mm at ${name}`).join(" and ");
  const text = `The model's ports reach the ground over ${where}. The ${rounded(total * 1e9, 1)} nH that this adds are no part of the line, and are taken off, but for up to ${rounded(KEPT * total * 1e9, 1)} nH: on the board the parts' own ground pins decide that. An antenna seen through these S-parameters would seem that much more inductive: match it by a solve of its own, fed where the match begins.`;
  return [{ severity: "info", text }];
}

/**
 * What of it a feed's S-parameters may still hold: 2.2 mm of 55 Ω over 1.5 mm of board, whose ports add 1.3 nH, read
 * 1.2 nH in place of 0.7. The pads' ends have more capacitance in turn, so that S11 in 50 Ω is right all the same.
 */
const KEPT = 0.4;
/** Alone it would reflect a hundredth of the power. */
const FAR_OHMS = 10;
