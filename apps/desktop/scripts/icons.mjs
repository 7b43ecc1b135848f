// Draws app-icons/ from the UI's pictures. Run it by hand when those change.

import { readFileSync, writeFileSync } from "node:fs";
import { createCanvas, loadImage } from "@napi-rs/canvas";

const picture = (/** @type {string} */ colour) =>
  readFileSync(new URL(`../../../packages/ui/src/kit/pictures/app-icon-${colour}.svg`, import.meta.url), "utf8");

// macOS wants the menu bar's picture as a black glyph without a ground.
const glyph = picture("black")
  .replace(/<rect[^>]*>/, "")
  .replace(/stroke="#\w+"/g, 'stroke="#000"')
  .replace('viewBox="0 0 64 64"', 'viewBox="1 5 54 54"');

/** @type {[name: string, svg: string, pixels: number][]} */
const ICONS = [
  ["black", picture("black"), 1024],
  ["green", picture("green"), 512],
  ["purple", picture("purple"), 512],
  ["tray", picture("black"), 16],
  ["tray@2x", picture("black"), 32],
  ["trayTemplate", glyph, 16],
  ["trayTemplate@2x", glyph, 32],
];

for (const [name, svg, pixels] of ICONS) {
  const canvas = createCanvas(pixels, pixels);
  const sized = svg.replace("<svg ", `<svg width="${pixels}" height="${pixels}" `);
  canvas.getContext("2d").drawImage(await loadImage(Buffer.from(sized)), 0, 0);
  writeFileSync(new URL(`../app-icons/${name}.png`, import.meta.url), canvas.toBuffer("image/png"));
}
