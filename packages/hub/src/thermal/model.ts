// Reads a board as the thermal model's plain geometry: its outline, each layer's copper, its barrels, and the pads by
// which each part's heat goes in.

import {
  type BoardFile,
  copperLayers,
  expandLayers,
  type FootprintInfo,
  onBoard,
  padShape,
} from "@gavrovesk/kicad/board";
import { childrenOf, firstOf, glance } from "@gavrovesk/kicad/cst";
import { padRings } from "@gavrovesk/kicad/em";
import { boxOf, fabAttributes, footprintChords, holes, polygonArea } from "@gavrovesk/kicad/geometry";
import { outlineRings } from "@gavrovesk/kicad/outline";
import { circleRing, type Ring, strokeRing } from "@gavrovesk/kicad/polyclip";
import { arcPoints, copperItems } from "@gavrovesk/kicad/route";
import { allZones, isUnfilled } from "@gavrovesk/kicad/zones";
import type { Box } from "@gavrovesk/protocol/box";
import { plural } from "@gavrovesk/protocol/text";
import { COPPER_DRAWINGS } from "@gavrovesk/protocol/thermal";
import type { Polygon } from "@gavrovesk/thermal/grid";
import { type Barrel, type HeatSource, PLATING, type ThermalInput } from "@gavrovesk/thermal/input";
import type { ThermalStack } from "./stack.js";

/**
 * thermalInput itself reads just `ref` and `watts`; `thetaJB` shapes no heat source here.
 */
export interface HeatedPart {
  ref: string;
  watts: number;
  /** From its junction to the board, in K/W. */
  thetaJB?: number;
}

/**
 * `left` holds notes on what the model leaves out, and they go after those that thermalInput finds
 * itself. Without a boundary the board stands in still air at 25 °C.
 */
export type ModelOptions = Partial<Pick<ThermalInput, "boundary" | "cell" | "maxUnknowns" | "left">>;

/** The share of a part's heat that goes through its exposed pad. */
const EXPOSED = 0.9;

/** What solder conducts of the heat that copper does: 55 of 385 W/(m·K). */
const SOLDER = 55 / 385;

/**
 * A copper layer's number is its index in `names`, and the stack's thicknesses, the barrels' ends
 * and the sources' layers all count by it. An order that differed in one of them would put copper
 * or heat on the wrong layer without an error.
 */
export function thermalInput(
  board: BoardFile,
  stack: ThermalStack,
  parts: readonly HeatedPart[],
  { boundary = { ambient: 25, air: "still" }, cell, maxUnknowns, left = [] }: ModelOptions = {},
): ThermalInput {
  const names = copperLayers(board.layers.copper);
  const count = names.length;
  // The thicknesses are read by index further down, so a shorter stack would give a layer an
  // undefined one.
  if (stack.copper.length !== count)
    throw new Error(`The stack has ${stack.copper.length} copper layers; the board has ${count}`);
  // One dielectric lies between each two neighbouring copper layers: four layers need three.
  if (stack.dielectrics.length !== count - 1)
    throw new Error(`The stack has ${stack.dielectrics.length} dielectrics; ${count} copper layers need ${count - 1}`);
  const outline = outlineRings(board);
  if (!outline) throw new Error("The board has no outline");
  const footprints = board.footprints();
  const sources = parts.map((part) => sourceOf(part, footprints, names));
  const { copper, vias, unfilled } = copperOf(board, footprints, names);
  return {
    outline: [outline],
    layers: names.map((name, l) => ({ name, thickness: stack.copper[l]!, copper: copper.get(name)! })),
    dielectrics: stack.dielectrics,
    vias,
    sources,
    boundary,
    cell,
    maxUnknowns,
    left: [COPPER_DRAWINGS, ...(unfilled > 0 ? [`${plural(unfilled, "zone")} not filled (no copper)`] : []), ...left],
  };
}

/** A footprint's pads that have copper. */
export function copperPads(footprint: FootprintInfo) {
  // Taken in the same order as `footprint.pads`, since the two are matched by index below.
  const lists = childrenOf(glance(footprint.node), "pad");
  return footprint.pads.flatMap(({ type, number, layers }, i) => {
    // Skipped here and not filtered out beforehand, which would shift `i` against `lists`.
    if (type === "np_thru_hole") return [];
    // A pad without a number gets its index as a name, so padsByNumber does not take all such pads
    // for one.
    return {
      number: number || `#${i}`,
      layers: expandLayers(layers),
      rings: padRings(padShape(footprint, lists[i]!)),
      isHeatsink: firstOf(lists[i]!, "property") === "pad_prop_heatsink",
    };
  });
}

/** The box of a part's courtyard, else of its pads, in the footprint's own coordinates. */
export function partBox(board: BoardFile, footprint: FootprintInfo): Box {
  const { node, side, at, angle } = footprint;
  const yard = new Set([side === "back" ? "B.CrtYd" : "F.CrtYd"]);
  // Drawn at the origin and unturned, the footprint's lines stay in its own coordinates.
  const drawn = footprintChords({ node, at: [0, 0], angle: 0 }, yard, (name) => board.layer(name));
  if (drawn.length > 0) return boxOf(drawn.flatMap(({ a, b }) => [a, b]));
  const points = copperPads(footprint).flatMap(({ rings }) => rings.flat());
  // The pads' rings are in board coordinates, so the footprint's position is taken off and its
  // angle turned back. Unturned at (10, 20), a corner at (11, 20) becomes (1, 0).
  return boxOf(points.map(([x, y]) => onBoard([0, 0], -angle, [x - at[0], y - at[1]])));
}

function copperOf(board: BoardFile, footprints: readonly FootprintInfo[], names: readonly string[]) {
  // Every copper layer has an entry from the start, even one that stays empty; `add` passes over a
  // name without one, such as a mask layer of a pad.
  const copper = new Map(names.map((name): [string, Polygon[]] => [name, []]));
  const add = (layers: readonly string[], polygon: Polygon) => {
    for (const layer of layers) copper.get(layer)?.push(polygon);
  };
  const vias: Barrel[] = [];
  for (const { kind, layers, points, width, drill } of copperItems(board)) {
    if (kind !== "via") {
      if (width > 0) add(layers, [strokeRing(arcPoints(points), width / 2, 8)]);
      continue;
    }
    const at = points[0]!;
    // The bore is what the plating leaves open, so the wall still counts as copper. It cannot go
    // below a radius of 0 for a very small drill.
    const bore = drill > 0 ? [circleRing(at, Math.max(0, drill / 2 - PLATING), 12)] : [];
    add(layers, [circleRing(at, width / 2, 16), ...bore]);
    // A barrel needs a hole and two layers to join. It runs from the first to the last layer that
    // the via names, which for a buried one are not the board's outer two.
    if (drill > 0 && layers.length > 1)
      vias.push({ at, drill, from: names.indexOf(layers[0]!), to: names.indexOf(layers.at(-1)!) });
  }
  for (const footprint of footprints) {
    for (const { layers, rings } of copperPads(footprint)) for (const ring of rings) add(layers, [ring]);
    const { type, dnp } = fabAttributes(footprint);
    // Only a through-hole part that is fitted has solder in its holes; others keep a barrel
    // without a `plating` of its own.
    const isSoldered = type === "through_hole" && !dnp;
    for (const { at, drill, plated } of holes([footprint]))
      if (plated)
        vias.push({ at, drill, from: 0, to: names.length - 1, ...(isSoldered && { plating: filled(drill) }) });
  }
  // Keepouts and zones off the copper are dropped first, or they would be counted as unfilled
  // below.
  const zones = allZones(board).filter(({ keepout, layers }) => !keepout && layers.some((layer) => copper.has(layer)));
  for (const zone of zones) for (const [layer, rings] of zone.fills) for (const ring of rings) add([layer], [ring]);
  return { copper, vias, unfilled: zones.filter(isUnfilled).length };
}

/**
 * The copper wall that conducts as well as a hole's own with solder inside. The lead in it counts as solder, too: most
 * conduct better, but how thick one is no board tells.
 */
function filled(drill: number): number {
  // A wall t in a drill d has the cross-section π·t·(d − t). Setting t·(d − t) equal to the
  // plating's share plus the solder's, scaled by SOLDER, gives a quadratic, and its smaller root
  // is the wall. For a drill of 1, were PLATING 0.02, the sum is 0.0196 + 0.0329 = 0.0525 and the
  // wall comes to about 0.056.
  const inside = (drill / 2 - PLATING) ** 2;
  // Such a hole has no room for solder, yet the square above would turn its negative radius into a
  // positive area.
  if (drill <= 2 * PLATING) return PLATING;
  return (drill - Math.sqrt(drill ** 2 - 4 * (PLATING * (drill - PLATING) + SOLDER * inside))) / 2;
}

function sourceOf(
  { ref, watts }: HeatedPart,
  footprints: readonly FootprintInfo[],
  names: readonly string[],
): HeatSource {
  // If several footprints share a reference, the first takes all the heat.
  const footprint = footprints.find(({ reference }) => reference === ref);
  if (!footprint) throw new Error(`No footprint ${ref} on the board`);
  const layer = footprint.side === "back" ? names.length - 1 : 0;
  const { groups, exposed } = padsByNumber(footprint, names[layer]!);
  if (groups.length === 0) throw new Error(`${ref} has no copper pads on ${names[layer]}`);
  const others = groups.filter((group) => group !== exposed).flatMap(({ rings }) => rings);
  // With no other pad to take the rest, the exposed one gets all of it.
  const share = areaOf(others) > 0 ? EXPOSED : 1;
  // An exposed pad beside two equal others weighs 0.9, and they weigh 0.05 each. Without an
  // exposed pad no weights are given at all.
  const pads = exposed
    ? [...sharing(exposed.rings, share), ...sharing(others, 1 - share)]
    : others.map((ring) => ({ shape: [ring] }));
  return { id: ref, watts, layer, pads };
}

/** A part's pads on a layer, those of one number together, and those among them that take most of its heat. */
export function padsByNumber(footprint: FootprintInfo, layer: string) {
  const byNumber = new Map<string, { number: string; rings: Ring[]; isHeatsink: boolean }>();
  for (const { number, layers, rings, isHeatsink } of copperPads(footprint)) {
    if (!layers.includes(layer)) continue;
    const known = byNumber.get(number);
    const all = [...(known?.rings ?? []), ...rings];
    // One marked pad makes its whole number count as the heatsink.
    byNumber.set(number, { number, rings: all, isHeatsink: known?.isHeatsink || isHeatsink });
  }
  const groups = [...byNumber.values()].sort((a, b) => areaOf(b.rings) - areaOf(a.rings));
  const [largest, second] = groups;
  // Areas of 4 and 2 are enough, 3.9 and 2 are not. A part with a single number never stands out,
  // as it has no second to compare with.
  const standsOut = largest && second && areaOf(largest.rings) >= 2 * areaOf(second.rings);
  // The heatsink mark goes before size; of several marked groups the largest wins, since they are
  // sorted.
  const exposed = groups.find(({ isHeatsink }) => isHeatsink) ?? (standsOut ? largest : null);
  return { groups, exposed };
}

const areaOf = (rings: readonly Ring[]) => rings.reduce((sum, ring) => sum + polygonArea(ring), 0);

/**
 * The weights add up to `share`: rings of area 3 and 1 with a share of 0.1 get 0.075 and 0.025.
 */
function sharing(rings: readonly Ring[], share: number): HeatSource["pads"] {
  const total = areaOf(rings);
  return rings.map((ring) => ({ shape: [ring], weight: (share * polygonArea(ring)) / total }));
}
