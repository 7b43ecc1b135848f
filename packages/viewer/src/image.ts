// A picture in a sheet. Its size on the sheet comes from its pixels and its resolution, which the file's head tells.
import { atoms } from "@gavrovesk/protocol/kicad/sexpr";
import { type Form, numberOf, part, positionOf } from "./forms.js";
import { type Pen, picture } from "./layer.js";

const USUAL_PPI = 300;

export function paintImage(pen: Pen, form: Form): void {
  const base64 = atoms(part(form, "data"))
    .join("")
    .replace(/[^A-Za-z0-9+/]/g, "");
  // Base64 of length 4n + 1 would make `atob` throw, so the odd character is dropped.
  const file = atob(base64.length % 4 === 1 ? base64.slice(0, -1) : base64);
  const size = file.startsWith("\x89PNG") ? pngSize(file) : jpegSize(file);
  if (!size) return;
  const [x, y] = positionOf(form);
  // Half a pixel's size in mm, as the position is the picture's middle: 600 pixels at 300 ppi and
  // scale 1 reach 25.4 mm to each side.
  const half = (numberOf(form, "scale", 1) * 25.4) / (size.ppi || USUAL_PPI) / 2;
  const [dx, dy] = [size.width * half, size.height * half];
  const bytes = new Uint8Array(file.length).map((_, i) => file.charCodeAt(i));
  picture(pen, bytes, { x1: x - dx, y1: y - dy, x2: x + dx, y2: y + dy });
}

interface Size {
  width: number;
  height: number;
  /** 0 when the file does not say. */
  ppi: number;
}

const u16 = (file: string, at: number) => file.charCodeAt(at) * 256 + file.charCodeAt(at + 1);
/**
 * Multiplied, not shifted, so that a set top bit does not make the number negative.
 */
const u32 = (file: string, at: number) => u16(file, at) * 65536 + u16(file, at + 2);

function pngSize(file: string): Size {
  // The search ends at the pixel data, in which the same letters could turn up by chance.
  const chunk = file.slice(0, file.indexOf("IDAT")).indexOf("pHYs");
  const perMetre = chunk > 0 && file.charCodeAt(chunk + 12) === 1 ? u32(file, chunk + 4) : 0;
  // KiCad has the resolution in whole pixels a centimetre.
  return { width: u32(file, 16), height: u32(file, 20), ppi: Math.round(Math.floor(perMetre / 100) * 2.54) };
}

function jpegSize(file: string): Size | undefined {
  let ppi = 0;
  // A segment's length counts its own two bytes but not the marker's two. Past the file's end
  // `charCodeAt` gives NaN, which ends the walk.
  for (let at = 2; file.charCodeAt(at) === 0xff; at += 2 + u16(file, at + 2)) {
    const marker = file.charCodeAt(at + 1);
    // A density per centimetre is multiplied by 2.54; an unknown unit gives 0, so the usual
    // resolution applies.
    if (marker === 0xe0) ppi = u16(file, at + 12) * ([0, 1, 2.54][file.charCodeAt(at + 11)] ?? 0);
    if (marker >= 0xc0 && marker <= 0xc2) return { width: u16(file, at + 7), height: u16(file, at + 5), ppi };
  }
  return undefined;
}
