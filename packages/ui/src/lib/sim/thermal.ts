// The texts of thermal results.

import { rounded } from "@gavrovesk/protocol/rounding";
import { celsius, THERMAL_RAMP } from "@gavrovesk/protocol/thermal";

export function heatGradient(): string {
  const stops = THERMAL_RAMP.map(
    (rgb, i) => `rgb(${rgb.join(" ")}) ${Math.round((100 * i) / (THERMAL_RAMP.length - 1))}%`,
  );
  return `linear-gradient(to right, ${stops.join(", ")})`;
}

interface Heated {
  tj: number | null;
  max: number;
}

/** A junction is at least as hot as its pads, whatever its θJB gives. */
export const isBelowPads = ({ tj, max }: Heated): boolean => tj !== null && tj < max;

export const junctionText = (part: Heated): string =>
  part.tj === null ? "—" : isBelowPads(part) ? `> ${celsius(part.max)}` : celsius(part.tj);

export const powerText = (watts: number): string =>
  watts > 0 && watts < 1 ? `${rounded(watts * 1000, 1)} mW` : `${rounded(watts, 3)} W`;
