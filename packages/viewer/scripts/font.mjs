// Makes src/text/glyphs.json: Hershey's strokes, each stretched to the room that KiCad gives the same character, so
// that a text is as long and as high as in KiCad. Run it where KiCad is: scripts/kicad-root node
// packages/viewer/scripts/font.mjs
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";

const read = (name) => readFileSync(createRequire(import.meta.url).resolve(`hersheytext/${name}`), "utf8");
const { futural, greek } = JSON.parse(read("hersheytext.json"));
const sans = read("svg_fonts/HersheySans1.svg");

/** Path data as strokes of [x, y] points. */
const strokesOf = (path, ySign = 1) =>
  path
    .split("M")
    .slice(1)
    .map((stroke) => [...stroke.matchAll(/(-?[\d.]+)[ ,](-?[\d.]+)/g)].map(([, x, y]) => [Number(x), ySign * y]));

const glyphs = new Map([[" ", []]]);
for (const [, code, path] of sans.matchAll(/unicode="&#x([\da-f]+);"[^>]*? d="([^"]*)"/g))
  glyphs.set(String.fromCodePoint(Number.parseInt(code, 16)), strokesOf(path, -1));
for (let i = 0; i < 94; i++) glyphs.set(String.fromCharCode(33 + i), strokesOf(futural.chars[i].d));
// The Greek font has each letter in the place of a Latin one that is like it.
for (const [first, letters] of [
  [32, "ΑΒΧΔΕΦΓΗΙ ΚΛΜΝΟΠΘΡΣΤΥ ΩΞΨΖ"],
  [64, "αβχδεφγηι κλμνοπθρστυ ωξψζ"],
])
  for (const [i, letter] of [...letters].entries())
    if (letter !== " ") glyphs.set(letter, strokesOf(greek.chars[first + i].d));
for (const [sign, letter] of ["\u00b5μ", "\u2126Ω", "\u2212-", "\u2018'", "\u2019'"])
  glyphs.set(sign, glyphs.get(letter));

// Hershey's 1, l and I are hard to tell apart in a net's name: a foot and a hook. KiCad's 4 is open.
glyphs.set("1", strokesOf("M5,6 L7,5 9,3 11,1 11,22 M5,22 L17,22"));
glyphs.set("4", strokesOf("M10,0 L5,15 18,15 M15,8 L15,22"));
glyphs.set("l", strokesOf("M4,1 L4,19 5,21 7,22"));
// Its braces, with their double curves, look the same in a bus's name.
glyphs.set("{", strokesOf("M11,0 L9,0.7 8,2.5 8,11 7.2,14 5,15.5 7.2,17 8,20 8,28.5 9,30.3 11,31"));
glyphs.set("}", strokesOf("M3,0 L5,0.7 6,2.5 6,11 6.8,14 9,15.5 6.8,17 6,20 6,28.5 5,30.3 3,31"));

// In units of 1/21 of the text's size, Hershey's own: the advance, and the ink's box from the pen's place on the line.
const MEASURE = `
import json, sys, pcbnew
UNIT = 1000000
board = pcbnew.BOARD()
def ink(string):
    text = pcbnew.PCB_TEXT(board)
    text.SetText(string)
    text.SetTextSize(pcbnew.VECTOR2I(21 * UNIT, 21 * UNIT))
    text.SetTextThickness(2)
    text.SetHorizJustify(pcbnew.GR_TEXT_H_ALIGN_LEFT)
    text.SetVertJustify(pcbnew.GR_TEXT_V_ALIGN_TOP)
    box = text.GetEffectiveTextShape().BBox()
    return [box.GetLeft() / UNIT, box.GetTop() / UNIT - 21, box.GetRight() / UNIT, box.GetBottom() / UNIT - 21]
print(json.dumps([[ink("H" + c + "H")[2] - ink("HH")[2], *ink(c)] for c in json.load(sys.stdin)]))
`;
const measures = JSON.parse(execFileSync("python3", ["-c", MEASURE], { input: JSON.stringify([...glyphs.keys()]) }));

const tenth = (value) => Math.round(value * 10) / 10;

/** Maps the range of some values onto another. */
function stretch(values, from, to) {
  const [low, high] = [Math.min(...values), Math.max(...values)];
  return (value) => tenth(high > low ? from + ((value - low) / (high - low)) * (to - from) : (from + to) / 2);
}

const fitted = [...glyphs].map(([character, strokes], i) => {
  const [advance, left, top, right, bottom] = measures[i];
  const along = (axis) => strokes.flat().map((point) => point[axis]);
  const [x, y] = [stretch(along(0), left, right), stretch(along(1), top, bottom)];
  const paths = strokes.map((stroke) => stroke.flatMap((point) => [x(point[0]), y(point[1])]).join(" "));
  return [character, [tenth(advance), ...paths].join(",")];
});
const font = {
  acknowledgement: /The Hershey Fonts are a set[^<]*/.exec(sans)[0].replace(/\s+/g, " ").trim(),
  glyphs: Object.fromEntries(fitted),
};
writeFileSync(new URL("../src/text/glyphs.json", import.meta.url), `${JSON.stringify(font, null, 2)}\n`);
