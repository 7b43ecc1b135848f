// The stroke font, made by scripts/font.mjs. Lengths are in text sizes, from the pen's place on the line, y downwards.
//
/*! The Hershey Fonts were originally created by Dr. A. V. Hershey while working at the U. S. National Bureau of
 * Standards. The format of the Font data in this distribution was originally created by James Hurt, Cognition, Inc.,
 * 900 Technology Park Drive, Billerica, MA 01821 (mit-eddie!ci-dandelion!hurt). */
import type { Path } from "../geometry.js";
import font from "./glyphs.json" with { type: "json" };

export interface Glyph {
  advance: number;
  /** Absent for a character that the browser's font has to draw. */
  strokes?: Path[];
}

/** A capital letter is this many of the data's units high. */
const UNITS = 21;

const GLYPHS = new Map<string, Glyph>(
  Object.entries(font.glyphs).map(([character, data]) => {
    const [advance, ...strokes] = data.split(",").map((stroke) => stroke.split(" ").map((n) => Number(n) / UNITS));
    return [character, { advance: advance![0]!, strokes }];
  }),
);

const NARROW: Glyph = { advance: 20 / UNITS };
const WIDE: Glyph = { advance: 31 / UNITS };

export const glyphOf = (character: string): Glyph => GLYPHS.get(character) ?? (character >= "\u2e80" ? WIDE : NARROW);
