// Tracks, vias and zones, and what vias share with pads.

import { atoms, children } from "@gavrovesk/protocol/kicad/sexpr";
import type { Point } from "@gavrovesk/protocol/point";
import { arcOf, type Form, flag, idOf, numberOf, part, pathOf, pointOf, wordAt, wordOf } from "../forms.js";
import { boxOf, closed, type Path, UNMOVED } from "../geometry.js";
import { area, colored, disc, line, type Pen, penOn, write } from "../layer.js";
import { hatch } from "../stroke.js";
import { advanceOf } from "../text/layout.js";
import { shownText } from "../text/markup.js";
import type { Site } from "./site.js";
import { upright } from "./texts.js";

export function paintTrack(site: Site, form: Form): void {
  const [start, end] = [pointOf(form, "start"), pointOf(form, "end")];
  const path = form.name === "arc" ? arcOf(form) : [...start, ...end];
  const [width, net] = [numberOf(form, "width"), numberOf(form, "net")];
  // A track that is free of solder mask names the mask's layer too.
  for (const name of atoms(part(form, "layer") ?? part(form, "layers"))) {
    const ply = site.stack.plies.get(name);
    if (!ply) continue;
    line(penOn(ply.items, UNMOVED, ply.bit && net), path, width);
    if (!ply.bit) continue;
    addTarget(site, form, path, width, ply.bit);
    if (!site.trackEnds.has(net)) site.trackEnds.set(net, []);
    site.trackEnds.get(net)!.push(...start, ply.bit, ...end, ply.bit);
    if (form.name === "segment") nameTrack(penOn(ply.labels, UNMOVED, net), netLabel(site, net), start, end, width);
  }
}

function addTarget(site: Site, form: Form, path: Path, width: number, copper: number): void {
  site.targets.push({ id: idOf(form), box: boxOf(path, width / 2), track: { path, width, copper } });
}

/** A net's name without the sheets that lead to it. */
export function netLabel(site: Site, net: number): string {
  const name = site.nets.get(net) ?? "";
  return name.startsWith("unconnected-(") ? "x" : shownText(name.slice(name.lastIndexOf("/") + 1));
}

/** A centred line of at most this height and length. */
export function writeLabel(pen: Pen, text: string, [x, y]: Point, angle: number, tallest: number, room: number): void {
  const height = Math.min(tallest, room / advanceOf(text));
  write(pen, { text, x, y, angle, width: height, height, thickness: height / 7, alignX: 0.5, alignY: 0.5 });
}

function nameTrack(pen: Pen, name: string, [x1, y1]: Point, [x2, y2]: Point, width: number): void {
  const length = Math.hypot(x2 - x1, y2 - y1);
  if (length < width * (name.length + 2)) return;
  const angle = upright((Math.atan2(y1 - y2, x2 - x1) * 180) / Math.PI);
  writeLabel(pen, name, [(x1 + x2) / 2, (y1 + y2) / 2], angle, width * 0.55, length);
}

const VIA_COLORS = new Map([
  ["micro", "#008484"],
  ["blind", "#bb9726"],
  ["buried", "#bb9726"],
]);

export function paintVia(site: Site, form: Form): void {
  const { stack } = site;
  const [x, y] = pointOf(form, "at");
  const [size, net] = [numberOf(form, "size"), numberOf(form, "net")];
  const ends = atoms(part(form, "layers")).map((name) => stack.copper.indexOf(name));
  const span = stack.copper.slice(Math.max(0, Math.min(...ends)), Math.max(...ends) + 1);
  const copper = stack.bits(span);
  if (!copper) return;
  const pen = (bits: number) => colored(penOn(stack.vias, UNMOVED, net, bits), VIA_COLORS.get(wordAt(form, 0)));
  const flashed = flashedLayers(site, form, span, [x, y], size / 2);
  for (const [shape, bits] of shapesByLayer(site, form, flashed))
    disc(pen(bits), x, y, numberOf(shape, "size", size) / 2);
  const hole = numberOf(form, "drill") / 2;
  if (flashed !== copper) disc(pen(copper), x, y, hole + PLATING);
  disc(penOn(stack.holes, UNMOVED, net, copper), x, y, hole);
  addTarget(site, form, [x, y, x, y], size, copper);
}

/** How thick a hole's wall is drawn where it has no ring, in mm. */
export const PLATING = 0.02;

/** The bits of the layers on which a via or pad has its ring: it may be set to have none where nothing connects. */
export function flashedLayers(site: Site, form: Form, layers: string[], [x, y]: Point, reach: number): number {
  const { stack } = site;
  const all = stack.bits(layers);
  if (!flag(form, "remove_unused_layers")) return all;
  let bits = stack.bits(atoms(part(form, "zone_layer_connections")));
  if (flag(form, "keep_end_layers")) bits |= stack.bits([layers[0]!, layers.at(-1)!]);
  const ends = site.trackEnds.get(numberOf(form, "net")) ?? [];
  for (let i = 0; i < ends.length; i += 3)
    if ((ends[i]! - x) ** 2 + (ends[i + 1]! - y) ** 2 <= reach * reach) bits |= ends[i + 2]!;
  return bits & all;
}

/** The forms that give a via's or pad's shape on these copper layers, each with the bits of its own layers. */
export function shapesByLayer({ stack }: Site, form: Form, copper: number): [shape: Form, bits: number][] {
  const padstack = part(form, "padstack");
  const others = (padstack ? children(padstack, "layer") : []).map((layer): [Form, number] => {
    const name = wordAt(layer, 0);
    return [layer, copper & stack.bits(name === "Inner" ? stack.copper.slice(1, -1) : [name])];
  });
  const rest = others.reduce((bits, [, taken]) => bits & ~taken, copper);
  return [...others, [form, rest] as [Form, number]].filter(([, bits]) => bits !== 0);
}

/** A zone is written in the board's coordinates even inside a footprint. */
export function paintZone({ stack }: Site, form: Form): void {
  const net = numberOf(form, "net");
  for (const fill of children(form, "filled_polygon")) {
    const ply = stack.plies.get(wordOf(fill, "layer") || wordOf(form, "layer"));
    // A teardrop is a zone in the file, and a piece of track to the eye.
    if (ply) area(penOn(isTeardrop(form) ? ply.items : ply.zones, UNMOVED, net), pathOf(fill));
  }
  if (isTeardrop(form)) return;
  const pitch = Number(wordAt(part(form, "hatch"), 1)) || 0.5;
  const style = wordOf(form, "hatch");
  const rings = children(form, "polygon").map(pathOf);
  for (const name of stack.named(atoms(part(form, "layers") ?? part(form, "layer")))) {
    const pen = penOn(stack.plies.get(name)!.outlines, UNMOVED, net);
    for (const ring of rings) {
      line(pen, closed(ring), 0);
      if (part(form, "keepout") && style !== "none")
        hatch(pen, ring, -1, 2 * pitch, 0, style === "full" ? Infinity : pitch);
    }
  }
}

const isTeardrop = (zone: Form): boolean => part(part(zone, "attr"), "teardrop") !== undefined;
