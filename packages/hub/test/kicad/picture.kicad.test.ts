/*
 * Draws a demo board with KiCad and checks the result by its pixels, then tests the helpers behind
 * the picture: cropping an SVG, spacing a grid and removing zone fills. The board is parsed once
 * and shared, so pad positions in the file can be looked up in the drawn picture.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { boardPicture, cropped, grid, type PictureBox, withoutFills } from "@gavrovesk/hub/kicad/picture";
import { BoardFile } from "@gavrovesk/kicad/board";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { expect, it } from "vitest";
import { DEMOS } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";

const place = { root: join(DEMOS, "stickhub"), file: "StickHub.kicad_pcb" };
const board = new BoardFile(place.file, readFileSync(join(place.root, place.file), "utf8"));

async function pixels(box: PictureBox, layers: string[], fills: boolean) {
  const { png, pxPerMm } = await boardPicture({ kicad: KICAD, board: place, layers, box, fills });
  const image = await loadImage(Buffer.from(png, "base64"));
  const context = createCanvas(image.width, image.height).getContext("2d");
  context.drawImage(image, 0, 0);
  // Takes board millimetres and tells whether the pixel there is coloured: grey, black and white
  // have nearly equal channels, so their spread stays below 60.
  const painted = (x: number, y: number) => {
    const [r, g, b] = context.getImageData((x - box.x1) * pxPerMm, (y - box.y1) * pxPerMm, 1, 1).data;
    return Math.max(r!, g!, b!) - Math.min(r!, g!, b!) > 60;
  };
  return { size: [image.width, image.height], pxPerMm, painted };
}

it("shows an area's copper where the board has it", async () => {
  const box = { x1: 141, y1: 80, x2: 159, y2: 89 };
  const pads = board
    .footprints()
    .filter(({ side }) => side === "front")
    // the corner of a large pad: labels stand on the parts' centres
    .flatMap(({ pads }) => pads.filter(({ type, size }) => type === "smd" && Math.min(...size) > 0.5))
    .filter(({ at: [x, y] }) => x > box.x1 && x < box.x2 && y > box.y1 + 1 && y < box.y2);
  expect(pads.length).toBeGreaterThan(5);

  const bare = await pixels(box, ["F.Cu"], false);
  // The box is 18 by 9 mm, so a width of 1200 pixels gives 66.7 pixels per mm and a height of 600.
  expect(bare).toMatchObject({ size: [1200, 600], pxPerMm: 1200 / 18 });
  for (const { at } of pads) expect(bare.painted(...at), `pad at ${at}`).toBe(true);
  // between parts: covered by the ground zone only
  expect(bare.painted(142.3, 88.9)).toBe(false);
  expect((await pixels(box, ["F.Cu"], true)).painted(142.3, 88.9)).toBe(true);
});

it("refuses what it can't draw", async () => {
  const draw = (box: PictureBox, layer = "F.Cu") =>
    boardPicture({ kicad: KICAD, board: place, layers: [layer], box, fills: true });
  await expect(draw({ x1: 1, y1: 1, x2: 1, y2: 2 })).rejects.toThrow("The area has no size.");
  await expect(draw({ x1: 1, y1: 1, x2: 2, y2: 2 }, "Nowhere")).rejects.toThrow(/^The board picture failed: ./);
  const inches = '<svg width="11in" height="8in" viewBox="0 0 11 8">';
  expect(() => cropped(inches, { x1: 0, y1: 0, x2: 1, y2: 1 }, 10, 10)).toThrow("has no size to cut it by");
  // 1000 units over 10 cm are 10 units per mm. The cut starts 1 mm and 2 mm in, at 1 + 10 = 11 and
  // 2 + 20 = 22, and its 3 by 2 mm take 30 by 20 units.
  expect(
    cropped('<svg width="10cm" height="5cm" viewBox="1,2 1000 500">', { x1: 1, y1: 2, x2: 4, y2: 4 }, 30, 20),
  ).toBe('<svg width="30" height="20" viewBox="11 22 30 20">');
});

it("draws the grid at round millimetres", () => {
  const across = (x1: number, x2: number) => {
    const { lines, marks } = grid({ x1, y1: 0.1, x2, y2: 0.2 }, 10, 1, 100);
    // At 10 pixels per mm, the line for 10.5 lies 0.2 mm right of the edge at 10.3, hence at pixel
    // 2.
    return lines.map(([x], i) => [marks[i]!.text, Math.round(x)]);
  };
  expect(across(10.3, 12.9)).toEqual([
    ["10.5", 2],
    ["11", 7],
    ["11.5", 12],
    ["12", 17],
    ["12.5", 22],
  ]);
  // With the left edge at 0, the label of the second line equals the step between lines.
  const step = (width: number) => Number(across(0, width)[1]![0]);
  expect([10, 30, 3000].map(step)).toEqual([1, 5, 200]);
});

it("takes out fills and nothing else", () => {
  const bare = withoutFills(board);
  expect(bare).not.toContain("filled_polygon");
  // The pattern runs from each fill's opening to the first closing parenthesis at the same two
  // tabs. The lookahead leaves the newline for the next match, so fills that follow each other all
  // go.
  expect(bare.split("\n")).toEqual(
    board.text.replace(/\n\t\t\(filled_polygon\n[\s\S]*?\n\t\t\)(?=\n)/g, "").split("\n"),
  );
});
