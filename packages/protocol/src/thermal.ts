// How hot is too hot, and the colours of heat maps, alike in the hub's images and the web UI's legends.

/** °C, for the board's hottest point and for every part's junction. */
export const THERMAL_LIMITS = { warn: 85, fail: 125 } as const;

export type ThermalTone = "ok" | "warn" | "fail";

/** sRGB from cold to hot, evenly spaced. */
export const THERMAL_RAMP: readonly (readonly [red: number, green: number, blue: number])[] = [
  [40, 11, 84],
  [87, 16, 110],
  [136, 34, 106],
  [186, 54, 85],
  [227, 89, 51],
  [249, 140, 10],
  [249, 201, 50],
  [252, 255, 164],
];

/** Tells a thermal result by its hottest place: the board's (`max.t`) or a part's junction (`tj`). */
export function thermalTone(result: {
  max: { t: number };
  parts: readonly { tj?: number | null | undefined }[];
}): ThermalTone {
  const hottest = result.parts.reduce((t, part) => Math.max(t, part.tj ?? t), result.max.t);
  return hottest >= THERMAL_LIMITS.fail ? "fail" : hottest >= THERMAL_LIMITS.warn ? "warn" : "ok";
}
