// Where the window opens. The screen that it was last on may be gone, or smaller by now.

export interface Bounds {
  /** Without a place, the system chooses one. */
  x?: number;
  y?: number;
  width: number;
  height: number;
}

type Area = Required<Bounds>;

/** How much of the window's upper edge must be on a screen for the person to take hold of it. */
const GRIP = { width: 120, height: 32 };

/** The bounds as they are where they can be reached; else no larger than the first screen, and without a place. */
export function onScreen(bounds: Bounds, screens: readonly Area[]): Bounds {
  const [first] = screens;
  if (!first || screens.some((area) => holdsGrip(area, bounds))) return bounds;
  return { width: Math.min(bounds.width, first.width), height: Math.min(bounds.height, first.height) };
}

function holdsGrip(area: Area, { x, y, width }: Bounds): boolean {
  if (x === undefined || y === undefined) return false;
  const shown = Math.min(x + width, area.x + area.width) - Math.max(x, area.x);
  return shown >= GRIP.width && y > area.y - GRIP.height && y <= area.y + area.height - GRIP.height;
}
