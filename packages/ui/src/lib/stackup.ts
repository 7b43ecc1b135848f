// A board's layer build as it is drawn and written. Thicknesses are mm.

import { rounded } from "@gavrovesk/protocol/rounding";
import type { BoardStackup, StackupPly } from "@gavrovesk/protocol/stackup";

const THIN_PIXELS = 3;

export const hasPlies = (stackup: BoardStackup | null | undefined): stackup is BoardStackup =>
  Boolean(stackup && stackup.source !== "none" && stackup.plies.length > 0);

export const thicknessText = (mm: number): string =>
  mm < 0.1 ? `${Math.round(mm * 1000)} µm` : `${rounded(mm, 3)} mm`;

export const isDielectric = ({ kind }: Pick<StackupPly, "kind">): boolean => kind !== "copper" && kind !== "mask";

/** In pixels, with one between plies. Only the dielectrics are to scale. */
export function stackupRowHeights(plies: readonly Pick<StackupPly, "kind" | "thickness">[], total: number): number[] {
  const dielectrics = plies.filter(isDielectric);
  const thickness = dielectrics.reduce((sum, ply) => sum + ply.thickness, 0);
  const room = Math.max(0, total - THIN_PIXELS * (plies.length - dielectrics.length) - plies.length);
  return plies.map((ply) =>
    isDielectric(ply) && thickness > 0 ? Math.max(THIN_PIXELS, (room * ply.thickness) / thickness) : THIN_PIXELS,
  );
}

/**
 * By KiCad's names for them; black and white stand out from both themes. Green is the usual one, in which the style
 * sheet draws a mask.
 */
const MASK_COLOURS: ReadonlyMap<string, string> = new Map([
  ["red", "#a3201f"],
  ["blue", "#1d4fa3"],
  ["purple", "#4b2a6b"],
  ["black", "#3d3d40"],
  ["white", "#d9d9d6"],
  ["yellow", "#c9b21c"],
]);

/** A colour of the person's own comes without its opacity, since nothing lies under the drawn mask. */
export const maskColour = (named = ""): string | undefined =>
  MASK_COLOURS.get(named.toLowerCase()) ?? /^#[\da-f]{6}/i.exec(named)?.[0];
