// What only the UI asks of KiCad's texts: where a sheet's pins are, and which track a click meant.

import { arcEnds } from "@gavrovesk/protocol/kicad/arcs";
import {
  type CompareItem,
  drawnFrom,
  instanceAt,
  instancesOf,
  libSymbols,
  pinEnds,
  placement,
  propertyValue,
  symbolUnit,
  unitDrawings,
} from "@gavrovesk/protocol/kicad/compare";
import { pinNumbers } from "@gavrovesk/protocol/kicad/pins";
import { atoms, child, children, num, parseSexpr, type SexprList, unread } from "@gavrovesk/protocol/kicad/sexpr";
import type { Point } from "@gavrovesk/protocol/point";
import { distanceToPath } from "@gavrovesk/viewer/geometry";

export interface SchematicPin {
  ref: string;
  /** Its number. */
  pin: string;
  /** Where a wire connects, in the sheet's mm. */
  x: number;
  y: number;
}

const word = (form: SexprList, name: string): string | undefined => atoms(child(form, name))[0];

/** Every pin of every placed symbol: in one use of the sheet where its uuids are given, else once for each. */
export function schematicPins(text: string, uuidPath = ""): SchematicPin[] {
  const root = parseSexpr(text);
  if (!root) return [];
  const libraries = libSymbols(root);
  return children(root, "symbol").flatMap((symbol) => {
    const library = libraries.get(drawnFrom(symbol));
    if (!library) return [];
    const place = placement(symbol);
    const style = num(word(symbol, "convert") ?? word(symbol, "body_style"), 1);
    return partsOf(symbol, uuidPath).flatMap(({ ref, unit }) =>
      unitDrawings(library, unit, style)
        .filter((drawing) => drawing.name === "pin")
        .flatMap((pin) => {
          const [x, y] = place(...pinEnds(pin)[0]);
          return pinNumbers(word(pin, "number") ?? "").map((number) => ({ ref, pin: number, x, y }));
        }),
    );
  });
}

function partsOf(symbol: SexprList, uuidPath: string): { ref: string; unit: number }[] {
  const own = instanceAt(symbol, uuidPath);
  const uses = (own ? [own] : instancesOf(symbol)).map((use) => ({
    ref: word(use, "reference") ?? "",
    unit: num(word(use, "unit"), symbolUnit(symbol)),
  }));
  const all = uses.length > 0 ? uses : [{ ref: propertyValue(symbol, "Reference") ?? "", unit: symbolUnit(symbol) }];
  return [...new Map(all.filter(({ ref }) => ref).map((use) => [`${use.ref} ${use.unit}`, use])).values()];
}

const USUAL_TRACK_WIDTH = 0.2;

/** Where a track runs, as x and y in turn; absent for any other item. */
export function trackPath(item: CompareItem): number[] | undefined {
  const path = item.kind === "segment" || item.kind === "arc" ? linePath(item) : [];
  return path.length > 0 ? path : undefined;
}

/** The same of any line: a track, a wire, or a piece of the board's edge. */
export function linePath({ form }: CompareItem): number[] {
  const numbersOf = (point: SexprList | undefined) => atoms(point).map((value) => num(value));
  if (child(form, "start") && child(form, "end")) {
    const read = (name: string) => numbersOf(child(form, name));
    // KiCad 4 gives straight lines an angle, too.
    const angle = form.name.endsWith("_arc") ? word(form, "angle") : undefined;
    if (angle !== undefined) return arcEnds((name) => read(name) as Point, num(angle)).flat();
    return ["start", "mid", "end"].flatMap(read);
  }
  const points = child(unread(form), "pts");
  return points ? children(points, "xy").flatMap(numbersOf) : [];
}

/** The track whose edge is nearest to a point, when that is within the tolerance. All in mm. */
export function nearestTrack(items: readonly CompareItem[], { x, y }: { x: number; y: number }, tolerance: number) {
  let nearest: CompareItem | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const item of items) {
    const { kind, form, box } = item;
    if (kind !== "segment" && kind !== "arc") continue;
    // The box spares the reading of all the tracks far away.
    if (box && Math.max(box.x1 - x, x - box.x2, box.y1 - y, y - box.y2) > tolerance) continue;
    const path = trackPath(item);
    if (!path) continue;
    const distance = distanceToPath(path, x, y) - num(word(form, "width"), USUAL_TRACK_WIDTH) / 2;
    if (distance <= tolerance && distance < least) [nearest, least] = [item, distance];
  }
  return nearest;
}
