// Our picture of a file beside kicad-cli's plot of it: how much of each one's ink lies near the other's.
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { paint, type Surface } from "@gavrovesk/viewer/paint";
import { readScene, type Scene } from "@gavrovesk/viewer/scene";
import { type Canvas, createCanvas, loadImage } from "@napi-rs/canvas";

const WIDTH = 2000;
/** How far ink may lie from the other picture's, in pixels. */
const NEAR = 2;

type Window = [left: number, top: number, width: number, height: number];

export interface Likeness {
  what: string;
  /** The smaller of the two shares. */
  share: number;
  ours: Canvas;
  theirs: Canvas;
}

/** Its copper, silkscreen and edge layers, one by one, over the board's outline and a little more. */
export async function* boardLikeness(name: string, text: string, folder: string): AsyncGenerator<Likeness> {
  const scene = readScene("pcb", name, text);
  const all = scene.outline.layers.map((layer) => layer.name);
  const file = written(folder, name, text);
  const { x1, y1, x2, y2 } = scene.outline.board ?? scene.outline.page;
  const window: Window = [x1 - 5, y1 - 5, x2 - x1 + 10, y2 - y1 + 10];
  for (const [kind, more] of [
    [/\.Cu$/, []],
    [/\.SilkS$|^Edge/, ["--drill-shape-opt", "0"]],
  ] as const) {
    const layers = all.filter((layer) => kind.test(layer));
    const options = ["--mode-multi", "--exclude-drawing-sheet", "--layers", layers.join(), ...more];
    const said = execFileSync("kicad-cli", ["pcb", "export", "svg", ...options, "-o", `${folder}/`, file], {
      encoding: "utf8",
      stdio: "pipe",
    });
    // The files bear the names that the board's author gave the layers, and are told in the order asked for.
    const plots = [...said.matchAll(/'(.*\.svg)'/g)].map(([, plot]) => plot!);
    for (const [i, layer] of layers.entries()) {
      const hidden = all.filter((other) => other !== layer);
      yield await likeness(`${name} ${layer}`, scene, hidden, readFileSync(plots[i]!, "utf8"), window);
    }
  }
}

/** The sheet is plotted alone, as the viewer sees it: without its project and the sheets above and below it. */
export async function sheetLikeness(name: string, text: string, folder: string): Promise<Likeness> {
  const scene = readScene("sch", name, text);
  const out = join(folder, `plot of ${name}`);
  const options = ["--exclude-drawing-sheet", "--no-background-color", "--pages", "1"];
  execFileSync("kicad-cli", ["sch", "export", "svg", ...options, "-o", out, written(folder, name, text)], {
    stdio: "pipe",
  });
  const plot = readdirSync(out).sort((a, b) => a.length - b.length)[0]!;
  const { x2, y2 } = scene.outline.page;
  return likeness(name, scene, [], readFileSync(join(out, plot), "utf8"), [0, 0, x2, y2]);
}

function written(folder: string, name: string, text: string): string {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, basename(name)), text);
  return join(folder, basename(name));
}

async function likeness(what: string, scene: Scene, hidden: string[], svg: string, window: Window): Promise<Likeness> {
  const [left, top, width, height] = window;
  const scale = WIDTH / width;
  const blank = () => createCanvas(WIDTH, Math.round(height * scale));
  const [ours, theirs] = [blank(), blank()];
  const layers = scene.layers.filter(({ role }) => role !== "labels" && role !== "guides");
  for (const picture of layers.flatMap((layer) => layer.pictures))
    picture.decoded = (await loadImage(Buffer.from(picture.bytes))) as never;
  // On a plot a hole without plating is as empty as any other.
  for (const { colors } of layers) if (colors[0] === scene.outline.background) colors.fill(colors[0]);
  const view = { x: left + width / 2, y: top + ours.height / scale / 2, scale, width: WIDTH, height: ours.height };
  paint(ours.getContext("2d") as unknown as Surface, { ...scene, layers }, view, {
    hidden,
    zones: true,
    sheet: false,
    top: "F.Cu",
    nets: [],
  });

  const { background } = scene.outline;
  const head = `width="${WIDTH}" height="${ours.height}" viewBox="${left} ${top} ${width} ${ours.height / scale}"`;
  // The plot has each text once more, unseen, for searching; and it paints a board's holes white or black.
  const plain = svg
    .replace(/width="[^"]*" height="[^"]*" viewBox="[^"]*"/, head)
    .replace(/<text[\s\S]*?<\/text>/g, "")
    .replace(/#FFFFFF|#000000/g, (color) => (hidden.length > 0 ? background : color));
  const surface = theirs.getContext("2d");
  surface.fillStyle = background;
  surface.fillRect(0, 0, WIDTH, ours.height);
  surface.drawImage(await loadImage(Buffer.from(plain)), 0, 0);
  // The SVG reader at hand passes over embedded pictures.
  for (const [, x = "", y = "", data = "", w = "", h = ""] of svg.matchAll(
    /<image x="(.*?)" y="(.*?)"[^>]*?base64,([^"]*)"[^>]*?width="(.*?)" height="(.*?)"/g,
  ))
    surface.drawImage(
      await loadImage(Buffer.from(data, "base64")),
      (+x - left) * scale,
      (+y - top) * scale,
      +w * scale,
      +h * scale,
    );

  const [a, b] = [contrast(ours, background), contrast(theirs, background)];
  return { what, share: Math.min(shareNear(a, b), shareNear(b, a)), ours, theirs };
}

/** How far each pixel is from the background's colour. */
function contrast(canvas: Canvas, background: string): Uint8Array {
  const [r = 0, g = 0, b = 0] = [1, 3, 5].map((i) => Number.parseInt(background.slice(i, i + 2), 16));
  const { data } = canvas.getContext("2d").getImageData(0, 0, canvas.width, canvas.height);
  const pixels = new Uint8Array(data.length / 4);
  for (let i = 0; i < pixels.length; i++)
    pixels[i] = Math.max(Math.abs(data[i * 4]! - r), Math.abs(data[i * 4 + 1]! - g), Math.abs(data[i * 4 + 2]! - b));
  return pixels;
}

/** The contrast from which a pixel is ink. */
const INK = 24;

function shareNear(ink: Uint8Array, other: Uint8Array): number {
  const around: number[] = [0];
  for (let dy = -NEAR; dy <= NEAR; dy++)
    for (let dx = -NEAR; dx <= NEAR; dx++) if (Math.hypot(dx, dy) <= NEAR) around.push(dy * WIDTH + dx);
  let [all, near] = [0, 0];
  for (let i = 0; i < ink.length; i++) {
    if (ink[i]! < INK) continue;
    all++;
    if (around.some((step) => other[i + step]! >= INK)) near++;
  }
  return all === 0 ? 1 : near / all;
}

/** The file with nothing left to be lettered: every text is emptied, or hidden where KiCad needs it. */
export function withoutTexts(text: string): string {
  // A sheet's pins of one name would get one shape.
  let pins = 0;
  const quoted = String.raw`"(?:[^"\\]|\\.)*"`;
  return text
    .replace(
      new RegExp(
        String.raw`\((gr_text|gr_text_box|fp_text user|text|text_box|table_cell|label|global_label|hierarchical_label|name|number) ${quoted}(?=\s*\(|\s+locked)`,
        "g",
      ),
      '($1 ""',
    )
    .replace(
      new RegExp(String.raw`\(pin ${quoted} (?=input|output|bidirectional|tri_state|passive)`, "g"),
      () => `(pin "${" ".repeat(++pins)}" `,
    )
    .replace(
      new RegExp(
        String.raw`(\((?:property ${quoted}|fp_text (?:reference|value)) ${quoted}(?:(?!\(property|\(pad)[\s\S]){0,400}?\(effects)`,
        "g",
      ),
      "$1 (hide yes)",
    )
    .replaceAll("(hide no)", "");
}
