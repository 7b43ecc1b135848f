/*
 * Checks when saved window bounds are restored whole and when only their size survives.
 */
import { onScreen } from "@gavrovesk/desktop/bounds";
import { expect, test } from "vitest";

const LAPTOP = { x: 0, y: 30, width: 1366, height: 738 };
const LEFT = { x: -2560, y: 0, width: 2560, height: 1440 };

test("a window keeps its place only where a screen still shows its upper edge", () => {
  const saved = { x: -2000, y: 100, width: 1800, height: 700 };
  expect(onScreen(saved, [LAPTOP, LEFT])).toEqual(saved);
  // Without a fitting place only the size is left: 1800 is cut to 1366.
  for (const place of [saved, { x: 1300, y: 100 }, { x: 0, y: -200 }, { x: 0, y: 760 }, {}])
    expect(onScreen({ ...place, width: 1800, height: 700 }, [LAPTOP])).toEqual({ width: 1366, height: 700 });
});
