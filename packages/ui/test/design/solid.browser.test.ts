/*
 * Opens the 3D view of a board in a real browser and judges it by counting pixels in screenshots.
 * One test turns a board to each side, restarts the hub, changes the board file and makes the
 * export fail, in that order, because each step relies on the page that the last one left. The
 * other takes WebGL away from the browser and expects a sentence in its place.
 */
import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { look, route } from "../../../../testing/browser.js";
import { copyOf, rounds } from "../../../../testing/kicad.js";
import { openDesign } from "./page.js";

/**
 * How many pixels in the middle of the 3D view, clear of its controls, are not its background, and how many of them
 * red.
 */
async function ink(page: Page): Promise<{ pixels: number; red: number }> {
  const box = (await page.getByRole("img", { name: "Board in 3D" }).boundingBox())!;
  // The clip leaves out 20 pixels at the left and right and 80 at the top and bottom, where
  // controls would count as drawn.
  const png = await page.screenshot({
    clip: { x: box.x + 20, y: box.y + 80, width: box.width - 40, height: box.height - 160 },
  });
  // The browser decodes the PNG itself. Arguments to evaluate have to be serialisable, so the
  // bytes travel as base64.
  return page.evaluate(async (base64) => {
    const picture = await createImageBitmap(new Blob([Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0))]));
    const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
    context.drawImage(picture, 0, 0);
    // Each pixel becomes one number. On a little-endian machine red is the lowest byte and alpha
    // the highest, so the background 0xff1a1817 is red 0x17, green 0x18, blue 0x1a, opaque.
    const all = new Uint32Array(context.getImageData(0, 0, picture.width, picture.height).data.buffer);
    const drawn = all.filter((pixel) => pixel !== 0xff1a1817);
    // Red has to exceed 2.5 times the larger of green and blue: with a red of 200, both must be
    // below 80.
    const red = drawn.filter((pixel) => (pixel & 0xff) > 2.5 * Math.max((pixel >> 8) & 0xff, (pixel >> 16) & 0xff));
    return { pixels: drawn.length, red: red.length };
  }, png.toString("base64"));
}

const BOARDS = {
  ecc83: "ecc83-pp.kicad_pcb",
  ...(rounds(1) > 1 && { stickhub: "StickHub.kicad_pcb", video: "video.kicad_pcb" }),
};

test.each(Object.entries(BOARDS))(
  "%s shows in 3D from each side, and offers a rebuild when it changed",
  async (demo, file) => {
    const root = copyOf(demo);
    const board = readFileSync(join(root, file), "utf8");
    // The masks are coloured before the page opens, so the first model is already built from them.
    // The Bottom view of ecc83 checks below that the colour arrives.
    writeFileSync(join(root, file), board.replace(/(Solder Mask"\)\s*\(color )"\w+"/g, '$1"Red"'));
    const { page, killHub, startHub } = await openDesign("layout", { root, restarts: true });
    await page.getByRole("tab", { name: "3D" }).click();
    await page.getByRole("img", { name: "Board in 3D" }).waitFor();
    // A screenshot taken while the status is still shown would count an unfinished view.
    await page.locator(".viewer").getByRole("status").waitFor({ state: "detached" });
    await look(page, `3d-${demo}`);
    const seen = new Set<number>();
    for (const label of ["Top", "Bottom", "Front", "Back", "Left", "Right", "Iso"]) {
      if (label === "Iso") await page.getByRole("tab", { name: "Ortho" }).click();
      await page.getByLabel("View", { exact: true }).selectOption({ label });
      const { pixels, red } = await ink(page);
      if (demo === "ecc83" && label === "Bottom") expect(red / pixels).toBeGreaterThan(0.5);
      // The lower bound catches an empty view, the upper one a view that is filled from edge to
      // edge.
      expect(pixels, label).toBeGreaterThan(500);
      expect(pixels, label).toBeLessThan(400_000);
      seen.add(pixels);
    }
    // If the three pairs of opposite sides each gave equal counts, they and Iso would make 4
    // different numbers. More than 4 shows that the choice of view really turns the board.
    expect(seen.size).toBeGreaterThan(4);

    // A hub that was away has lost sight of the board, which is looked at again without a word.
    const again = page.waitForResponse(/variant=full/);
    await killHub();
    await startHub();
    await again;
    expect(await page.getByRole("button", { name: "Rebuild 3D" }).count()).toBe(0);

    // A line break at the end changes the file but not the board, and that is enough to offer the
    // rebuild.
    appendFileSync(join(root, file), "\n");
    await page.getByRole("button", { name: "Rebuild 3D" }).waitFor();
    // The body of the failed answer must reach the person, so it is looked for as the title of the
    // message.
    await route(page, "**/api/glb*", (request) => request.fulfill({ status: 500, body: "No board outline." }));
    await page.getByRole("button", { name: "Rebuild 3D" }).click();
    await page.getByTitle("No board outline.").getByText("3D export failed").waitFor();
  },
);

test("a browser without WebGL gets a sentence", async () => {
  // Contexts of kind 2d still work, because the flat layout is drawn with one before the 3D tab is
  // clicked. Any other kind gets null, as in a browser that lacks it.
  const initScript = () => {
    const { getContext } = HTMLCanvasElement.prototype;
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string) {
      return kind === "2d" ? getContext.call(this, kind) : null;
    } as typeof getContext;
  };
  const { page } = await openDesign("layout", { demo: "ecc83", initScript });
  await page.getByRole("tab", { name: "3D" }).click();
  await page.getByText("This browser can’t show 3D: it has no WebGL.").waitFor();
});
