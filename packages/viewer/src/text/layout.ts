// Where the strokes of a text go. The proportions are KiCad's, as its plots show them.

import type { Box } from "@gavrovesk/protocol/box";
import { type Path, type Place, placeAt, placedPath, rectangle, within } from "../geometry.js";
import { glyphOf } from "./font.js";
import { runsOf } from "./markup.js";

export interface Text {
  /** With markup, without variables. */
  text: string;
  x: number;
  y: number;
  angle: number;
  /** The font's size each way. */
  width: number;
  height: number;
  thickness: number;
  /** Which share of the text lies before its anchor: 0 left or top, 0.5 centred, 1 right or bottom. */
  alignX: number;
  alignY: number;
  mirrored?: boolean;
  italic?: boolean;
  lineSpacing?: number;
  /** An outline font in place of the stroke font. The browser draws it, in another font where it lacks this one. */
  face?: string;
  bold?: boolean;
}

// In text sizes.
const LINE_PITCH = 1.61;
const FIRST_LINE = 1.17;
const SLANT = 1 / 8;
const SCRIPT_SIZE = 0.8;
const OVERBAR_HEIGHT = 1.23;
/** The gap after a line's last character, which does not count for its box. */
const LAST_GAP = 0.2;

export interface Lettering {
  /** From the text's own frame, in which the rest is given, to the file's. */
  at: Place;
  strokes: Path[];
  /** What the browser's font has to draw, each with its anchor on the line. */
  foreign: { text: string; x: number; y: number; size: number; alignX: number }[];
}

export function lettering(text: Text): Lettering {
  const { width, height, thickness, alignX, alignY } = text;
  const out: Lettering = { at: frameOf(text), strokes: [], foreign: [] };
  const lines = linesOf(text);
  const slant = text.italic ? SLANT : 0;
  let y = height - thickness * 0.052 - alignY * (height * FIRST_LINE + (lines.length - 1) * pitchOf(text));
  for (const line of lines) {
    const left = (1 - 2 * alignX) * (thickness / 1.52) - alignX * advanceOf(line) * width;
    let x = 0;
    const runs = runsOf(line);
    if (text.face) out.foreign.push({ text: runs.map((run) => run.text).join(""), x: 0, y, size: height, alignX });
    for (const run of text.face ? [] : runs) {
      const size = run.script ? SCRIPT_SIZE : 1;
      const base = y + (run.script === "^" ? -0.35 : run.script ? 0.15 : 0) * size * height;
      const from = x;
      for (const character of run.text) {
        const { strokes } = glyphOf(character);
        const next = after(x, character, size);
        const at: Place = [size * width, 0, -slant * size * height, size * height, left + x * width, base];
        if (strokes) for (const stroke of strokes) out.strokes.push(placedPath(at, stroke));
        else if (character > " ")
          out.foreign.push({
            text: character,
            x: left + ((x + next) / 2) * width,
            y: base,
            size: size * height,
            alignX: 0.5,
          });
        x = next;
      }
      const bar = y - OVERBAR_HEIGHT * height;
      if (run.overbar) out.strokes.push([left + (from + 0.1) * width, bar, left + (x - 0.1) * width, bar]);
    }
    y += pitchOf(text);
  }
  return out;
}

/** How long one line is, in text sizes. */
export function advanceOf(line: string): number {
  let x = 0;
  for (const run of runsOf(line))
    for (const character of run.text) x = after(x, character, run.script ? SCRIPT_SIZE : 1);
  return x;
}

/** The box that KiCad takes a text to have, in the text's own frame. Fields and labels are placed by it. */
export function textBox(text: Text): Box {
  const lines = linesOf(text);
  const longest = lines.reduce((most, line) => Math.max(most, advanceOf(line)), 0);
  const width = (longest - LAST_GAP) * text.width + 3 * text.thickness;
  const line = text.height + 3 * text.thickness;
  const spare = line * (FIRST_LINE - 1);
  const height = line + spare + (lines.length - 1) * pitchOf(text) + (lines[0]!.includes("~{") ? line / 6 : 0);
  const [x1, y1] = [-text.alignX * width, -text.alignY * height + (2 * text.alignY - 1) * spare];
  return { x1, y1, x2: x1 + width, y2: y1 + height };
}

export function textCorners(text: Text): Path {
  const { x1, y1, x2, y2 } = textBox(text);
  return placedPath(frameOf(text), rectangle(x1, y1, x2, y2));
}

/** The text with line breaks where a word would reach beyond a width. */
export function wrapped(text: Text, room: number): string {
  const fits = (line: string) => advanceOf(line.trimEnd()) * text.width <= room - text.thickness;
  const lines = text.text.split("\n").flatMap((paragraph) => {
    const broken = [""];
    for (const word of paragraph.match(/(?:[~^_]\{[^}]*\}|[^ ])+ *| +/g) ?? []) {
      if (broken.at(-1)!.trim() === "" || fits(broken.at(-1) + word)) broken[broken.length - 1] += word;
      else broken.push(word);
    }
    return broken.map((line) => line.trimEnd());
  });
  return lines.join("\n");
}

const linesOf = ({ text }: Text): string[] => (text.includes("\n") ? text.replace(/\n$/, "").split("\n") : [text]);

const pitchOf = (text: Text): number => text.height * LINE_PITCH * (text.lineSpacing ?? 1);

function frameOf(text: Text): Place {
  const frame = placeAt(text.x, text.y, text.angle);
  return text.mirrored ? within(frame, [-1, 0, 0, 1, 0, 0]) : frame;
}

/** Where the pen stands after a character. Tab stops are four sizes apart. */
const after = (x: number, character: string, size: number): number =>
  character === "\t" ? (Math.floor(x / 4) + 1) * 4 : x + glyphOf(character).advance * size;
