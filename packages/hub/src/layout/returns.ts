// Where the planes are to stay whole. Controlled lines have their return currents in the planes next to them: a track
// that runs there cuts the current's way, and the line has another impedance for it. Below crystals and radio chips a
// track brings noise into them, and under a module it lies against its shield.

import { type BoardFile, copperLayers, type FootprintInfo, type PadInfo, sideLayer } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { band, copperItems, placesOn, strip } from "@gavrovesk/kicad/route";
import { readStackup } from "@gavrovesk/kicad/stackup";
import type { FilledArea } from "@gavrovesk/kicad/steproute";
import { type Box, boxCorners, centreOf } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { calcLayers } from "@gavrovesk/protocol/stackup";
import type { CopperSettings } from "../design/copper/types.js";
import { heightBetween } from "../impedance/planes.js";
import { runsBy } from "../impedance/runs.js";
import { mayBeCrossed } from "../impedance/samples.js";
import { antennaGrounds, antennaRooms } from "./antennafields.js";
import { coilAreas, copperAreas, mayPass } from "./checks/routing/crossings.js";
import { padCopper } from "./checks/routing/lands.js";
import { planeGap, planesOf, referenceLayers, referencesOf } from "./checks/routing/planes.js";
import { isCrystal } from "./classify/names.js";
import { hotReturns, loopBox, nearestReturns, smoothedPads } from "./hotreturns.js";
import { controlledLines, gapsInLines, partsInLines, radioLines } from "./inlines.js";
import { isolatorGaps } from "./isolators.js";
import { rule } from "./rules.js";
import { padBox } from "./slots.js";
import { underModules } from "./undermodules.js";

/** How far the middle of a track keeps beside a switch node's or a controlled line's, in mm. */
const BESIDE = 0.3;
/**
 * How many times its length a track counts right below a controlled line, where it cuts the ground that the line runs
 * over, and between the pads of a part in it.
 */
const BELOW = 50;
/** How closely a line is looked over for where it may be crossed, in mm. */
const LOOK_BELOW = 0.25;
/**
 * How many times its length a track counts in the ground beside a controlled line. A few mm
 * there are better than two vias.
 */
const IN_GROUND = 3;
/** Ground beside a line is felt for so many times its height over its plane. */
const FELT = 2;
/** How much farther off a track keeps, so that ground is left there, in mm. */
const HELD = 0.5;
/** How closely that ground is looked for, in mm. */
const LOOK = 1;
/** The same below a switch node, whose edges it takes up. */
const BELOW_NODE = 50;
/** How far past a track's ends it does so, in mm: below the pads there. */
const PAST = 1;

/** All that tracks go round on some layers, though they may run there; `antennas` are the nets of the RF setups'. */
export const tracksAvoid = (
  board: BoardFile,
  settings: CopperSettings,
  on: readonly string[],
  antennas?: readonly string[],
): FilledArea[] => [
  ...[
    returnPaths,
    throughLines,
    groundsBeside,
    quietAreas,
    underModules,
    underSwitchNodes,
    hotGrounds,
    smoothed,
    betweenSides,
  ].flatMap((areas) => areas(board, settings, on)),
  ...[antennaGrounds, antennaRooms].flatMap((areas) => areas(board, on, antennas)),
];

/** A straight piece of a controlled line's copper. */
interface Piece {
  /** Its net; of a part in the line, those on both its sides. */
  nets: string[];
  layer: string;
  a: Point;
  b: Point;
  width: number;
  isTrack?: boolean;
}

/** The tracks of the lines that have an impedance to keep, the parts in them, and the pads that they end on. */
function controlledPieces(board: BoardFile, geometry: CopperSettings["geometry"]): Piece[] {
  const isControlled = controlledLines(board, geometry);
  const tracks = copperItems(board).flatMap(({ kind, net, layers: [layer], points, width }) =>
    kind !== "via" && isControlled(net)
      ? { nets: [net], layer: layer!, a: points[0]!, b: points.at(-1)!, width, isTrack: true }
      : [],
  );
  const drawn = new Set(tracks.flatMap(({ nets }) => nets));
  const parts = board.footprints().flatMap(({ side, pads }): Piece[] => {
    const layer = sideLayer(side);
    const ends = pads.filter(({ net, type }) => net !== undefined && drawn.has(net) && type !== "thru_hole");
    return ends.map((pad) => ({ nets: [pad.net!], layer, ...lengthwise(pad) }));
  });
  // Between its tracks the line runs through the parts in it.
  return [...tracks, ...parts, ...partsInLines(board, isControlled)];
}

/** A pad from end to end, as a track that is as wide. */
function lengthwise(pad: PadInfo): Pick<Piece, "a" | "b" | "width"> {
  const { x1, y1, x2, y2 } = pad.box;
  const [x, y] = pad.at;
  return x2 - x1 > y2 - y1 ? { a: [x1, y], b: [x2, y], width: y2 - y1 } : { a: [x, y1], b: [x, y2], width: x2 - x1 };
}

/** What lies below controlled lines, on some layers. */
export function returnPaths(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  on: readonly string[],
): FilledArea[] {
  const layers = copperLayers(board.layers.copper);
  const { margin } = rule("LW-613").params;
  const planeOn = referencesOf(board);
  return controlledPieces(board, geometry).flatMap((piece) => {
    const { nets, layer: own, a, b, width, isTrack } = piece;
    const [net, ...also] = nets;
    const middle: Point = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
    const polygon = strip(a, b, width / 2 + BESIDE, isTrack ? PAST : 0);
    const staysClosed = layers.length === 2 && { staysClosed: belowOffPads(board, piece) };
    const below = { polygon, cost: BELOW, isClosed: true, ...staysClosed };
    const areas = [{ polygon: strip(a, b, margin) }, below].map((area) => ({ ...area, box: boxOf(area.polygon) }));
    return referenceLayers(layers, own).flatMap((layer) => {
      const plane = on.includes(layer) ? [a, middle, b].flatMap((at) => planeOn(layer)?.netAt(at) ?? []) : [];
      // Tracks of the plane's own net don't cut it.
      return plane.length > 0 ? areas.map((area) => ({ net: net!, also: [...also, ...plane], layer, ...area })) : [];
    });
  });
}

/** What lies below a piece where no other track may cross it, as some may by its line's pads on two layers. */
function belowOffPads(board: BoardFile, { nets, a, b, width }: Piece) {
  const pads = nets.flatMap((net) => padCopper(board).get(net) ?? []);
  const places = placesOn([a, b], LOOK_BELOW).map((at) => ({ at, isOff: !mayBeCrossed(pads, at, planeGap(board)) }));
  return runsBy(places, ({ isOff }) => `${isOff}`).flatMap((run, i, runs) => {
    if (!run[0]!.isOff) return [];
    const polygon = strip(run[0]!.at, runs[i + 1]?.[0]?.at ?? b, width / 2 + BESIDE);
    return { polygon, box: boxOf(polygon) };
  });
}

/** Between the pads of the parts in controlled lines, on some layers: a track there couples into the line. */
function throughLines(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  on: readonly string[],
): FilledArea[] {
  const grounds = board.netNames().filter(isGround);
  return gapsInLines(board, geometry).flatMap(({ ref: between, nets: [net, other], layer, polygon }) => {
    const area = { net, also: [other, ...grounds], layer, polygon, box: boxOf(polygon), between };
    return on.includes(layer) ? { ...area, cost: BELOW, isClosed: true } : [];
  });
}

/** The ground beside controlled lines, on some layers: a track there takes it away, or cuts it off from the rest. */
export function groundsBeside(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  on: readonly string[],
): FilledArea[] {
  const layers = copperLayers(board.layers.copper);
  const groundOn = planesOf(board, isGround);
  const plies = calcLayers(readStackup(board)) ?? null;
  return controlledPieces(board, geometry).flatMap(({ nets, layer, a, b, width }) => {
    const ground = on.includes(layer) ? groundOn(layer) : null;
    if (!ground) return [];
    // The lines of a bus run side by side.
    const [net, ...also] = unique([...nets, ...nets.flatMap((net) => geometry(net).row?.nets ?? [])]);
    const own = layers.indexOf(layer);
    const heights = referenceLayers(layers, layer).map((next) => heightBetween(plies, own, layers.indexOf(next)));
    const [near, far] = [width / 2, width / 2 + FELT * Math.min(...heights) + HELD];
    return [1, -1].flatMap((side) => {
      const middle = (side * (near + far)) / 2;
      const grounds = placesOn(band(a, b, middle, middle), LOOK).flatMap((at) => ground.netAt(at) ?? []);
      const polygon = band(a, b, side * near, side * far);
      return grounds.length > 0
        ? { net: net!, also: [...also, ...grounds], layer, polygon, box: boxOf(polygon), cost: IN_GROUND }
        : [];
    });
  });
}

/**
 * The areas of crystals and radio chips, on some layers: a crystal's own side is one of them,
 * a chip's holds its ways out.
 */
export function quietAreas(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  on: readonly string[],
): FilledArea[] {
  const layers = copperLayers(board.layers.copper);
  const radio = radioLines(board, geometry);
  return board.footprints().flatMap((part) => {
    const { reference, side, pads } = part;
    const nets = pads.flatMap(({ net }) => net ?? []);
    const isQuiet = isCrystal(reference) && nets.some((net) => geometry(net).kind === "clock");
    const lines = isIc(reference) ? nets.filter((net) => radio.has(net)) : [];
    const grounds = nets.filter((net) => geometry(net).kind === "ground");
    const [net, ...also] = isQuiet ? nets : lines.length > 0 ? [...lines, ...grounds] : [];
    if (net === undefined) return [];
    const own = sideLayer(side);
    const box = padBox(part);
    return [...(isQuiet ? [own] : []), ...referenceLayers(layers, own)]
      .filter((layer) => on.includes(layer))
      .map((layer) => ({ net, also, layer, polygon: boxCorners(box), box }));
  });
}

/**
 * What lies below the copper of switch nodes, where only supplies of their converters have to pass, and on their own
 * side under their coils, on some layers.
 */
export function underSwitchNodes(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  on: readonly string[],
): FilledArea[] {
  const layers = copperLayers(board.layers.copper);
  const kindOf = (net: string) => geometry(net).kind;
  const names = board.netNames();
  const also = new Map(
    names.flatMap((node) =>
      kindOf(node) === "switching" ? [[node, names.filter((net) => mayPass(board, kindOf, net, node))]] : [],
    ),
  );
  const tracks = copperItems(board).flatMap(({ kind, net, layers: [own], points, width }) =>
    kind !== "via" && net !== null && also.has(net)
      ? { net, layer: own!, polygon: strip(points[0]!, points.at(-1)!, width / 2 + BESIDE) }
      : [],
  );
  const below = [...tracks, ...copperAreas(board, new Set(also.keys()))].flatMap(({ net, layer: own, polygon }) =>
    referenceLayers(layers, own).map((layer) => ({ net, also: also.get(net)!, layer, polygon, box: boxOf(polygon) })),
  );
  const grounds = names.filter(isGround);
  const under = coilAreas(board, also).map(({ coil: _, ...area }) => ({ ...area, also: [...grounds, ...area.also] }));
  return [...below, ...under].filter(({ layer }) => on.includes(layer)).map((area) => ({ ...area, cost: BELOW_NODE }));
}

/** How many times its length a track counts that cuts a converter's capacitor off from the chip's ground. */
const HOT = 20;
/** The same elsewhere in the plane below the converter's loop. */
const BELOW_LOOP = 10;

/**
 * Where a converter's switched current comes back: between the ground of its input capacitors and the chip's own, and
 * in the plane below its loop.
 */
export function hotGrounds(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  on: readonly string[],
): FilledArea[] {
  const kindOf = (net: string) => geometry(net).kind;
  const planeOn = referencesOf(board);
  const layersBelow = (side: FootprintInfo["side"]) =>
    referenceLayers(copperLayers(board.layers.copper), sideLayer(side));
  const returns = hotReturns(board, kindOf);
  const between = returns.flatMap(({ chip: { side }, back, ground, rail }) => {
    const polygon = strip(ground.at, back.at, Math.max(...ground.size) / 2);
    const area = { net: ground.net!, polygon, cost: HOT };
    // The capacitor's other track closes the same loop: led round this, it would make that larger.
    const own = { ...area, layer: sideLayer(side), also: [rail] };
    return [own, ...layersBelow(side).map((layer) => ({ ...area, layer }))];
  });
  const below = nearestReturns(returns).flatMap((each) => {
    const box = loopBox(board, kindOf, each);
    return layersBelow(each.chip.side).flatMap((layer) => {
      const net = planeOn(layer)?.netAt(centreOf(box)) ?? "";
      return isGround(net) ? { net, layer, polygon: boxCorners(box), cost: BELOW_LOOP } : [];
    });
  });
  return [...between, ...below]
    .filter(({ layer }) => on.includes(layer))
    .map((area) => ({ ...area, box: boxOf(area.polygon) }));
}

/**
 * Between a converter and the capacitors at its input and its output, on their own side: its
 * current is to have no way round.
 */
function smoothed(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  on: readonly string[],
): FilledArea[] {
  return smoothedPads(board, (net) => geometry(net).kind).flatMap(({ side, pad, cap }) => {
    const layer = sideLayer(side);
    const polygon = strip(pad.at, cap.at, Math.min(...pad.size, ...cap.size) / 2);
    return on.includes(layer) ? { net: pad.net!, layer, polygon, box: boxOf(polygon), cost: HOT } : [];
  });
}

/** How many times its length a track counts in an isolator's gap. */
const IN_GAP = 50;

/** Between an isolator's two rows of pads, on some layers: copper there brings its two sides nearer to each other. */
export function betweenSides(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  on: readonly string[],
  there?: Box,
): (FilledArea & { isolator: string })[] {
  const grounds = board.netNames().filter((net) => isGround(net) || geometry(net).kind === "ground");
  return isolatorGaps(board, new Set(grounds), there).flatMap(({ ref: isolator, nets: also, box }) =>
    on.map((layer) => ({ net: "", also, layer, polygon: boxCorners(box), box, isolator, cost: IN_GAP, offVias: true })),
  );
}
