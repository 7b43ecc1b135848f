// The design stage as its tests see it. The viewer is reached through the list that an address with "debug" keeps.

import type { Viewer } from "@gavrovesk/viewer/viewer";
import type { Page } from "playwright-core";
import { openWorkbench, type Scene } from "../../../../testing/browser.js";

declare global {
  const __veskViewers: Viewer[];
}

export async function openDesign(stage: "schematic" | "layout" | "review", scene: Scene) {
  const bench = await openWorkbench({ ...scene, stage: `${stage}&debug` });
  if (stage !== "review") await sharp(bench.page);
  return bench;
}

/** Waits until the picture is the sharp one of where the camera is. */
export const sharp = (page: Page) =>
  page.waitForFunction(
    () => "__veskViewers" in globalThis && __veskViewers.at(-1)?.canvas.isConnected && __veskViewers.at(-1)?.sharp,
  );

export const camera = (page: Page) =>
  page.evaluate(() => {
    const { center, zoom } = __veskViewers.at(-1)!.camera;
    return { ...center, zoom };
  });

/** Where a point of the design is in the window. */
export const onScreen = (page: Page, x: number, y: number) =>
  page.evaluate(
    (point) => {
      const { camera, canvas } = __veskViewers.at(-1)!;
      const [spot, { left, top }] = [camera.toScreen(point), canvas.getBoundingClientRect()];
      return [left + spot.x, top + spot.y] as [number, number];
    },
    { x, y },
  );

/** The picture's red, green, blue and alpha at a point of the design. */
export const colorAt = (page: Page, x: number, y: number) =>
  page.evaluate(
    (point) => {
      const { camera, canvas } = __veskViewers.at(-1)!;
      const { x, y } = camera.toScreen(point);
      return canvas
        .getContext("2d")!
        .getImageData(x * devicePixelRatio, y * devicePixelRatio, 1, 1)
        .data.join();
    },
    { x, y },
  );

/** The middle of the marks in one colour, as a point of the design; null when there are none. */
export const markedAt = (page: Page, rgb: [number, number, number]) =>
  page.evaluate((rgb) => {
    const canvas = document.querySelector<HTMLCanvasElement>("canvas.marks");
    if (!canvas) return null;
    const { data } = canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height);
    const [xs, ys] = [new Set<number>(), new Set<number>()];
    for (let i = 0; i < data.length / 4; i++) {
      if (!rgb.every((value, k) => data[i * 4 + k] === value)) continue;
      xs.add(i % canvas.width);
      ys.add(Math.floor(i / canvas.width));
    }
    const middle = (values: Set<number>) => (Math.min(...values) + Math.max(...values) + 1) / 2 / devicePixelRatio;
    return xs.size > 0 ? __veskViewers.at(-1)!.camera.toBoard({ x: middle(xs), y: middle(ys) }) : null;
  }, rgb);

/** Matches a point within about so many millimetres of this one. */
export const near = (x: number, y: number, reach: number) => ({
  asymmetricMatch: (point: { x: number; y: number } | null) =>
    point !== null && Math.hypot(point.x - x, point.y - y) < reach,
  toAsymmetricMatcher: () => `near ${x}, ${y}`,
  $$typeof: Symbol.for("jest.asymmetricMatcher"),
});
