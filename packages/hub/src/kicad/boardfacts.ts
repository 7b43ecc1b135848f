// A board as KiCad itself reads it, from its position and GenCAD exports, and the sentences for what that breaks of an
// edit's promises. No board edit reaches the person's files before this.

import { resolve } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { readFile } from "../files.js";
import { offThread } from "../threads.js";
import { parseCsv } from "./bom.js";
import { exportText } from "./export.js";
import { angle180, type BoardRoute, type GencadPart, parseGencad } from "./gencad.js";
import type { Kicad } from "./register.js";

export type { BoardRoute };

export interface FootprintFact extends Omit<GencadPart, "twins"> {
  /** The position is GenCAD's, which has fewer digits than the position file. */
  coarse?: true;
  /** Other footprints of the same reference, such as mounting holes that are all called "REF**". */
  twins?: FootprintFact[];
}

export interface BoardFacts {
  footprints: Map<string, FootprintFact>;
  /** Net names by "REF.PAD"; a pad without a net has none. */
  padNets: Map<string, string>;
  /** All nets of the pads that share a name but not their net. */
  sharedPads: Map<string, string[]>;
  /** The box of everything drawn on Edge.Cuts, line widths included; null when nothing is. */
  outline: Box | null;
  routes: Map<string, BoardRoute>;
}

export type BoardExpectation =
  | { kind: "footprint"; ref: string; footprint: string; at: Readonly<Point>; angle: number; side: "front" | "back" }
  | { kind: "pad-net"; ref: string; pad: string; net: string | null };

export type RouteExpectation =
  | { kind: "segment"; net: string; layer: string; from: Readonly<Point>; to: Readonly<Point>; width: number }
  | { kind: "via"; net: string; at: Readonly<Point>; size: number; drill: number }
  | {
      /** Copper that was removed. */
      kind: "gone";
      net: string;
      what: "via" | "segment";
      /** Absent: any layer. */
      layer?: string;
      from: Readonly<Point>;
      to: Readonly<Point>;
      /** How many such items the edit itself leaves or makes anew. */
      left?: number;
    };

/** Reads a board (relative to a folder, or absolute) through KiCad; fails with a sentence when KiCad can't. */
export async function boardFacts(kicad: Kicad, folder: string, pcb: string): Promise<BoardFacts> {
  return offThread(import.meta.url, readFacts, await exportFacts(kicad, resolve(folder, pcb)));
}

/**
 * A sentence for each promise that KiCad's reading of a board breaks. The facts of a large board stay in the thread
 * that reads them: handing them over takes longer than checking them.
 */
export async function brokenOnBoard(
  kicad: Kicad,
  folder: string,
  pcb: string,
  expectations: readonly BoardExpectation[],
  routes: readonly RouteExpectation[] = [],
): Promise<string[]> {
  const exported = await exportFacts(kicad, resolve(folder, pcb));
  return offThread(import.meta.url, checkFacts, [exported, expectations, routes]);
}

/** The arguments of `readFacts`. */
export type ExportedFacts = Parameters<typeof readFacts>;

export async function exportFacts(kicad: Kicad, file: string): Promise<ExportedFacts> {
  const prefix = "gavrovesk-boardfacts-";
  const [gencad, pos] = await Promise.allSettled([
    exportText({ kicad, what: "GenCAD export", prefix, args: ["pcb", "export", "gencad"], file }),
    exportText({
      kicad,
      what: "Position export",
      prefix,
      args: ["pcb", "export", "pos", "--format", "csv", "--units", "mm", "--side", "both"],
      file,
    }),
  ]);
  if (gencad.status === "rejected") throw gencad.reason;
  if (pos.status === "rejected") throw pos.reason;
  return [file, gencad.value, pos.value];
}

/** Threads call it. */
export async function checkFacts(
  exported: ExportedFacts,
  expectations: readonly BoardExpectation[],
  routes: readonly RouteExpectation[],
): Promise<string[]> {
  const facts = await readFacts(...exported);
  return [...checkBoardExpect(expectations, facts), ...checkRoutes(routes, facts)];
}

/** The facts from both exports and the board file, which alone tells library ids as they are. */
export async function readFacts(file: string, gencadText: string, posText: string): Promise<BoardFacts> {
  const text = await readFile(file, "utf8").catch(() => "");
  let board: BoardFile | undefined;
  try {
    board = new BoardFile(file, text);
  } catch {
    // KiCad read it, so its exports stand by themselves
  }
  const ids = board && libraryIds(board);
  const gencad = parseGencad(gencadText, board?.layers.copper);
  const positions = parsePos(posText);
  const footprints = new Map<string, FootprintFact>();
  for (const [ref, part] of gencad.footprints) {
    if (part.twins) {
      // only GenCAD tells twins apart
      const [last, ...twins] = [part, ...part.twins].map(({ twins: _, ...twin }) => ({
        ...twin,
        coarse: true as const,
      }));
      footprints.set(ref, { ...last!, twins });
      continue;
    }
    const exact = positions.get(ref);
    const id = ids ? ids.get(ref) : shapeId(part.footprint, exact?.package);
    const { x, y, angle, side } = exact ?? part;
    footprints.set(ref, { x, y, angle, side, ...(id && { footprint: id }), ...(!exact && { coarse: true as const }) });
  }
  for (const [ref, { x, y, angle, side }] of positions)
    if (!footprints.has(ref)) footprints.set(ref, { x, y, angle, side });
  // Without an outline KiCad writes the copper's box in its place.
  const outlined = !board || /\(layer "?Edge\.Cuts"?\)/.test(text);
  return { ...gencad, footprints, outline: outlined ? gencad.outline : null };
}

function libraryIds(board: BoardFile): Map<string, string> {
  const ids = new Map<string, string>();
  for (const { reference, libId } of board.footprints())
    if (reference !== "" && !ids.has(reference)) ids.set(reference, libId);
  return ids;
}

/** GenCAD numbers the variants of one footprint; the position file's package has no number, but no library either. */
function shapeId(shape: string | undefined, name: string | undefined): string | undefined {
  const colon = shape?.indexOf(":") ?? -1;
  return shape && name && shape.slice(colon + 1).startsWith(name) ? shape.slice(0, colon + 1) + name : shape;
}

export interface PartPosition {
  x: number;
  y: number;
  angle: number;
  side: "front" | "back";
  package: string;
}

/** Reads kicad-cli's CSV position file, which counts y upwards. */
export function parsePos(text: string): Map<string, PartPosition> {
  const [header = [], ...rows] = parseCsv(text);
  const positions = new Map<string, PartPosition>();
  for (const row of rows) {
    const cell = (name: string) => row[header.indexOf(name)] ?? "";
    if (cell("Ref") === "") continue;
    positions.set(cell("Ref"), {
      x: Number(cell("PosX")),
      y: -Number(cell("PosY")) || 0,
      angle: angle180(Number(cell("Rot"))),
      side: cell("Side") === "bottom" ? "back" : "front",
      package: cell("Package"),
    });
  }
  return positions;
}

/** Two lengths are the same within half a micrometre. */
const SAME = 0.0005;

/**
 * How far GenCAD's number for a coordinate may lie from it: KiCad 9 writes inches with six significant digits, so from
 * 254 mm on only every 2.54 µm has a number.
 */
export function gencadError(mm: number): number {
  const inches = Math.abs(mm) / 25.4;
  return inches === 0 ? 0 : (10 ** (Math.floor(Math.log10(inches)) - 5) / 2) * 25.4;
}

const sameByGencad = (a: Readonly<Point>, b: Readonly<Point>) =>
  a.every((mm, i) => Math.abs(mm - b[i]!) <= SAME + gencadError(b[i]!));

/** A sentence for each promise about a footprint or a pad's net that KiCad's reading breaks. */
export function checkBoardExpect(expectations: readonly BoardExpectation[], facts: BoardFacts): string[] {
  return expectations.flatMap((expected) => {
    const { ref } = expected;
    if (expected.kind === "pad-net") {
      const pad = `${ref}.${expected.pad}`;
      const net = facts.padNets.get(pad) ?? null;
      const kept = net === expected.net || facts.sharedPads.get(pad)?.some((other) => other === expected.net);
      return kept ? [] : [`${pad} is on ${net ?? "no net"}, not ${expected.net ?? "no net"}`];
    }
    const found = facts.footprints.get(ref);
    if (!found) return [`${ref} is not on the board as KiCad reads it`];
    // of several footprints with one reference, the one that is nearest to the promise is meant
    return [found, ...(found.twins ?? [])]
      .map((fact) => differences(expected, fact))
      .reduce((best, next) => (next.length < best.length ? next : best));
  });
}

function differences(expected: BoardExpectation & { kind: "footprint" }, found: FootprintFact): string[] {
  const { ref, side, footprint } = expected;
  const [x, y] = expected.at;
  const inPlace = found.coarse
    ? sameByGencad([found.x, found.y], expected.at)
    : Math.hypot(found.x - x, found.y - y) <= SAME;
  const broken: string[] = [];
  if (!inPlace) broken.push(`${ref} is at (${short(found.x)}, ${short(found.y)}), not (${short(x)}, ${short(y)})`);
  if (Math.abs(angle180(found.angle - expected.angle)) > 0.001 + 1e-9)
    broken.push(`${ref} is at ${short(found.angle)}°, not ${short(angle180(expected.angle))}°`);
  if (found.side !== side) broken.push(`${ref} is on the ${found.side}, not the ${side}`);
  if (found.footprint !== undefined && !isVariant(found.footprint, footprint))
    broken.push(`${ref} is ${found.footprint}, not ${footprint}`);
  return broken;
}

const isVariant = (found: string, id: string) =>
  found === id || (found.startsWith(id) && /^_\d+$/.test(found.slice(id.length)));

/** KiCad gives a via that touches nothing of its own net to the zone that it stands in. */
function missingVia(net: string, at: Readonly<Point>, { routes }: BoardFacts): string {
  const missing = `no ${net} via at ${spot(at)} as KiCad reads the board`;
  const [taker] = [...routes].find(([, { vias }]) => vias.some((via) => sameByGencad(via.at, at))) ?? [];
  if (taker === undefined) return missing;
  return `${missing}: KiCad gives it to ${taker}, as it does when no copper of its own net touches it; draw its track in the same call (near a pad: stub: true)`;
}

/** A sentence for each promise about copper that KiCad's reading breaks. */
export function checkRoutes(expectations: readonly RouteExpectation[], facts: BoardFacts): string[] {
  const broken: string[] = [];
  const differs = (a: number, b: number) => Math.abs(a - b) > SAME;
  for (const expected of expectations) {
    const { net } = expected;
    const { segments, vias } = facts.routes.get(net) ?? { segments: [], vias: [] };
    const between = (from: Readonly<Point>, to: Readonly<Point>, layer?: string) =>
      segments.filter(
        ({ layer: on, a, b }) =>
          (layer === undefined || on === layer) &&
          ((sameByGencad(a, from) && sameByGencad(b, to)) || (sameByGencad(a, to) && sameByGencad(b, from))),
      );
    if (expected.kind === "segment") {
      const { from, to, layer, width } = expected;
      const found = between(from, to, layer);
      if (found.length === 0)
        broken.push(`no ${net} segment ${spot(from)} → ${spot(to)} on ${layer} as KiCad reads the board`);
      else if (found.every((segment) => differs(segment.width, width)))
        broken.push(`the ${net} segment at ${spot(from)} is ${short(found[0]!.width)} mm wide, not ${short(width)}`);
    } else if (expected.kind === "via") {
      const { at, size, drill } = expected;
      const found = vias.filter((via) => sameByGencad(via.at, at));
      if (found.length === 0) broken.push(missingVia(net, at, facts));
      else if (found.every((via) => differs(via.size, size) || differs(via.drill, drill))) {
        const is = `${short(found[0]!.size)}/${short(found[0]!.drill)}`;
        broken.push(`the ${net} via at ${spot(at)} is ${is} mm, not ${short(size)}/${short(drill)}`);
      }
    } else {
      const { what, layer, from, to, left = 0 } = expected;
      const remain =
        what === "via" ? vias.filter(({ at }) => sameByGencad(at, from)).length : between(from, to, layer).length;
      const on = layer === undefined ? "" : ` on ${layer}`;
      if (remain > left)
        broken.push(`the removed ${net} ${what} at ${spot(from)}${on} is still on the board as KiCad reads it`);
    }
  }
  return broken;
}

/** Six decimals at most: 1.5, not 1.500000. */
const short = (value: number) => String(Math.round(value * 1e6) / 1e6 || 0);
const spot = ([x, y]: Readonly<Point>) => `${short(x)}, ${short(y)}`;
