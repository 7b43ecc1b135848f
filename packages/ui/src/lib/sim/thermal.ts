// The texts of thermal results.

import { rounded } from "@gavrovesk/protocol/rounding";
import { THERMAL_RAMP } from "@gavrovesk/protocol/thermal";

export function heatGradient(): string {
  // The first colour lands at 0% and the last at 100%, evenly spaced, so the ramp needs at least
  // two colours.
  const stops = THERMAL_RAMP.map(
    (rgb, i) => `rgb(${rgb.join(" ")}) ${Math.round((100 * i) / (THERMAL_RAMP.length - 1))}%`,
  );
  return `linear-gradient(to right, ${stops.join(", ")})`;
}

/**
 * 0.25 reads as 250 mW, while zero and negative powers stay in W.
 */
export const powerText = (watts: number): string =>
  watts > 0 && watts < 1 ? `${rounded(watts * 1000, 1)} mW` : `${rounded(watts, 3)} W`;
