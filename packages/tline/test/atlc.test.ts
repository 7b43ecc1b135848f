// Thick copper and solder mask have no exact result, so the field solver is compared with atlc, an independent one.
// A case takes it 15 s: the last holds all of the features, and GAVROVESK_ROUNDS=3 runs the others too.

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { LineSection } from "@gavrovesk/tline/line";
import { fieldSolve } from "@gavrovesk/tline/models";
import { expect, it } from "vitest";
import { rounds, scratch, tool } from "../../../testing/kicad.js";

/** In mm. At twice this atlc itself is 3 % off. */
const PIXEL = 0.005;
const [WIDTH, HEIGHT] = [800, 400];
const [SIGNAL, GROUND, AIR, LAMINATE, MASK] = [0xff0000, 0x00ff00, 0xffffff, 0xac82ac, 0xa0a040];

const H = 0.2;
const bare: LineSection = {
  structure: "microstrip",
  w: 0.3,
  s: null,
  g: null,
  t: 0.04,
  below: [{ thickness: H, er: 4.3 }],
  above: null,
  fill: 4.3,
  mask: null,
};
const masked: LineSection = { ...bare, mask: { onCopper: 0.02, onLaminate: 0.03, er: 3.8 } };
const coplanar: LineSection = { ...masked, structure: "cpwg", g: 0.15 };

it.each([bare, masked, coplanar].slice(-rounds(1)))(
  "is within 1.5 percent of atlc: $structure, mask εr $mask.er",
  (line) => {
    const file = join(scratch("atlc"), "line.bmp");
    writeFileSync(file, bitmap(line));
    const said = tool("atlc", [
      "-S",
      "-s",
      "-d",
      `${LAMINATE.toString(16)}=4.3`,
      "-d",
      `${MASK.toString(16)}=3.8`,
      file,
    ]);
    const theirs = Number(/Zo=\s*([\d.]+)/.exec(said)?.[1]);
    expect(Math.abs(fieldSolve(line).z0! / theirs - 1)).toBeLessThan(0.015);
  },
);

function colourAt({ w, g, t, mask }: LineSection, x: number, y: number): number {
  if (y < H) return LAMINATE;
  const onSignal = (coat: number) => x < w / 2 + coat && y < H + t + coat;
  const onGround = (coat: number) => g !== null && x > w / 2 + g - coat && y < H + t + coat;
  if (onSignal(0)) return SIGNAL;
  if (onGround(0)) return GROUND;
  return mask && (y < H + mask.onLaminate || onSignal(mask.onCopper) || onGround(mask.onCopper)) ? MASK : AIR;
}

/** A 24-bit BMP, whose rows run upwards, in a frame of ground. */
function bitmap(line: LineSection): Buffer {
  const image = Buffer.alloc(54 + 3 * WIDTH * HEIGHT);
  image.write("BM");
  for (const [i, value] of [image.length, 0, 54, 40, WIDTH, HEIGHT, (24 << 16) | 1].entries())
    image.writeUInt32LE(value, 2 + 4 * i);
  for (let row = 0; row < HEIGHT; row++) {
    for (let column = 0; column < WIDTH; column++) {
      const frame = row === 0 || row === HEIGHT - 1 || column === 0 || column === WIDTH - 1;
      const colour = frame ? GROUND : colourAt(line, Math.abs(column + 0.5 - WIDTH / 2) * PIXEL, (row - 0.5) * PIXEL);
      image.writeUIntLE(colour, 54 + 3 * (row * WIDTH + column), 3);
    }
  }
  return image;
}
