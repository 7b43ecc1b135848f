// A board's stack is too thin to be seen beside its width, so the 3D view of an EM model thickens it. All in mm.

/** How many times thicker it is drawn. */
export const stackExaggeration = (span: number, thickness: number): number =>
  thickness > 0 ? Math.min(6, Math.max(1, (0.06 * span) / thickness)) : 1;

/** Where a height is drawn. The air above and below the stack keeps its true size. */
export function exaggeratedZ(top: number, bottom: number, factor: number): (z: number) => number {
  return (z) => {
    const inside = Math.min(top, Math.max(bottom, z));
    return inside * factor + (z - inside);
  };
}
