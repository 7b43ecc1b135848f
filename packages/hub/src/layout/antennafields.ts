// Where copper of other nets detunes an antenna. Rule areas round antennas let tracks pass, for the feed: KiCad's DRC
// says nothing of a supply that runs through. The router keeps off, and LW-305 tells of what does.

import { type BoardFile, copperLayers, expandLayers, type FootprintInfo, sideLayer } from "@gavrovesk/kicad/board";
import { boxOf, pointInPolygon, type RuleArea } from "@gavrovesk/kicad/geometry";
import { arcPoints, copperItems, type Placed, placesOn } from "@gavrovesk/kicad/route";
import type { FilledArea } from "@gavrovesk/kicad/steproute";
import { boxCorners, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { armsOn } from "../em/arms.js";
import { isPlane, mainFills, planesOf } from "./checks/routing/planes.js";
import { edgesOf, padsByNet, partsOf } from "./checks/survey.js";
import { edgeKind } from "./edges.js";
import { areasRound, armFields, boxTaken, printedField } from "./slots.js";

export interface AntennaField {
  /** The antenna's part, or the net of an arm in tracks. */
  antenna: string;
  polygon: Point[];
  layers: readonly string[];
  /** The nets that lead to the antenna there: its own, and those behind the parts of its match. */
  own: ReadonlySet<string>;
  /** Whether a rule area says where it is. */
  isDrawn: boolean;
  /** Whether only the antenna's own pads can be in it. */
  isInner?: boolean;
}

/** How far copper may reach in at the rim of an antenna that its footprint draws, in mm. */
export const RIM = 0.15;

/** `recorded` are the nets of the RF setups' antennas. */
export function antennaFields(board: BoardFile, recorded: readonly string[] = []): AntennaField[] {
  const { candidates, areas } = edgesOf(board);
  const free = areas.filter(({ no, points }) => no.pour && no.vias && points.length > 2);
  const every = copperLayers(board.layers.copper);
  const drawn = (
    antenna: string,
    feeding: (points: readonly Point[]) => string[],
    isRound: (area: RuleArea) => boolean,
  ): AntennaField[] =>
    free.filter(isRound).map((area) => {
      const own = leadingTo(board, feeding(area.points), area.points);
      return { antenna, polygon: area.points, layers: keptFree(board, area), own, isDrawn: true };
    });

  const arms = armsOn(board, recorded);
  const footed = new Set(arms.values());
  const ofParts = candidates.flatMap(({ ref, kind }) => {
    const part = partsOf(board).get(ref);
    if (kind !== "antenna" || !part) return [];
    const isOwn = (area: RuleArea) => area.ref === ref;
    // A module's is fed inside it: only pads that lie there lead in.
    const nets = (points: readonly Point[]) =>
      part.pads.flatMap(({ net, at }) => (net && (!isIc(ref) || pointInPolygon(at, points)) ? net : []));
    // Of a module only the end is one, and an arm in tracks is one itself, not the pad at its foot.
    const isFoot = part.pads.length === 1 && footed.has(part.pads[0]!.net ?? "");
    // What its footprint keeps free is as its maker wants it.
    const isKept = areas.some((area) => isOwn(area) && (area.no.tracks || area.no.vias));
    const inner = edgeKind(part, 0)?.kind === "antenna" && !isFoot && !isKept ? innerField(board, part) : null;
    if (!inner) return drawn(ref, nets, isOwn);
    const round = areasRound(board, part, areas);
    const isRound = (area: RuleArea) => isOwn(area) || round.includes(area);
    return [{ ...inner, layers: every }, ...drawn(ref, nets, isRound)];
  });

  if (arms.size === 0) return ofParts;
  const copper = groupBy(
    copperItems(board).filter(({ uuid }) => arms.has(uuid)),
    ({ uuid }) => arms.get(uuid)!,
  );
  const ofArms = [...copper].flatMap(([net, items]) => {
    const points = items.flatMap((item) => arcPoints(item.points));
    return drawn(
      net,
      () => [net],
      (area) => area.ref === null && points.some((at) => pointInPolygon(at, area.points)),
    );
  });
  const open = armFields(board, recorded).map(({ net: antenna, box }): AntennaField => {
    const polygon = boxCorners(box);
    return { antenna, polygon, layers: every, own: leadingTo(board, [antenna], polygon), isDrawn: false };
  });
  return [...ofParts, ...ofArms, ...open];
}

/**
 * The copper layers on which an antenna's keepout holds. One on both sides means those between them, too: a board that
 * KiCad gives more layers keeps its keepouts on the old ones.
 */
export function keptFree(board: BoardFile, { layers }: Pick<RuleArea, "layers">): string[] {
  const every = copperLayers(board.layers.copper);
  const named = expandLayers(layers);
  return ["F.Cu", "B.Cu"].every((side) => named.includes(side)) ? every : every.filter((on) => named.includes(on));
}

/** What the antenna itself takes: a spring lies over the board from its one pad on. */
function innerField(board: BoardFile, part: FootprintInfo): Omit<AntennaField, "layers"> | null {
  const { reference: antenna, pads } = part;
  const nets = pads.flatMap(({ net }) => net ?? []);
  const printed = printedField(board, part);
  // Ground ends at its pads.
  if (printed)
    return {
      ...{ antenna, polygon: boxCorners(grow(printed, -RIM)), isDrawn: false },
      own: new Set(nets.filter((net) => !isGround(net))),
    };
  const box = boxTaken(board, part);
  return box ? { antenna, polygon: boxCorners(box), own: new Set(nets), isDrawn: false, isInner: true } : null;
}

/** Some nets, and those to which parts with two pads lead from them in an area. Ground leads everywhere. */
function leadingTo(board: BoardFile, nets: readonly string[], area: readonly Point[]): Set<string> {
  const own = new Set(nets);
  // Nets that are met on the way are walked too.
  for (const net of own) {
    if (isGround(net)) continue;
    for (const { part } of padsByNet(board).get(net) ?? [])
      if (part.pads.length === 2 && part.pads.some(({ at }) => pointInPolygon(at, area)))
        for (const pad of part.pads) if (pad.net) own.add(pad.net);
  }
  return own;
}

/** What the router keeps off. Nets that have pads in a field may lead there. */
export function offFields(board: BoardFile, recorded?: readonly string[]): Placed[] {
  const fields = antennaFields(board, recorded);
  const pads = fields.length > 0 ? [...padsByNet(board).values()].flat() : [];
  const ofAntenna = groupBy(fields, ({ antenna }) => antenna);
  return fields.map(({ antenna, polygon, layers, own, isInner }) => {
    const all = ofAntenna.get(antenna)!.filter((field) => !field.isInner);
    const reached = isInner
      ? []
      : pads.filter(({ at }) => all.some((field) => pointInPolygon(at, field.polygon))).map(({ net }) => net!);
    const shape = { parts: [{ pts: polygon, radius: 0 }] };
    return {
      obstacle: {
        ...{ kind: "keepout", net: null, label: `the field of antenna ${antenna}`, ref: antenna },
        ...{ at: polygon[0]!, shape, box: boxOf(polygon), blocks: { tracks: true, vias: true }, smd: null },
        joins: unique([...own, ...reached]),
      },
      layers,
    };
  });
}

/**
 * How far beside an antenna's field the ground belongs to the antenna, in mm: more takes the
 * ways out of a module's pins.
 */
export const GROUND_DEPTH = 4;
/** How many times its length a track of another net counts there. */
const IN_GROUND = 6;
/** How closely that ground is looked for, in mm. */
const LOOK = 1;

export interface AntennaGround extends FilledArea {
  antenna: string;
}

/** How many times its length the line to an antenna counts in the antenna's field, where it is part of it. */
const IN_FIELD = 10;
/** How far beside the field that line has ground on both its sides, in mm. */
const HELD = 1;

/** The fields of antennas on some layers. Of the nets that may lead there at all, none is to run on inside. */
export const antennaRooms = (board: BoardFile, on: readonly string[], recorded?: readonly string[]): FilledArea[] =>
  antennaFields(board, recorded).flatMap(({ polygon, layers, isInner }) => {
    const box = grow(boxOf(polygon), HELD);
    const kept = isInner ? [] : layers.filter((layer) => on.includes(layer));
    return kept.map((layer) => ({ net: "", layer, polygon: boxCorners(box), box, cost: IN_FIELD }));
  });

/**
 * The ground beside antennas' fields, on some layers: their current flows back along its rim, and a track cuts that off
 * from the rest. Where inner planes hold it, what the outer layers have there matters little.
 */
export function antennaGrounds(board: BoardFile, on: readonly string[], recorded?: readonly string[]): AntennaGround[] {
  const fields = antennaFields(board, recorded).filter(({ isInner }) => !isInner);
  if (fields.length === 0) return [];
  const groundOn = planesOf(board, isGround);
  const every = copperLayers(board.layers.copper);
  const planes = every.filter((layer) => isPlane(board, layer) && isGround(mainFills(board).get(layer)!.net));
  return fields.flatMap(({ antenna, polygon, own }) => {
    const part = partsOf(board).get(antenna);
    const holding = planes.length > 0 ? planes : every.filter((layer) => !part || layer !== sideLayer(part.side));
    const rim = grow(boxOf(polygon), LOOK);
    const box = grow(boxOf(polygon), GROUND_DEPTH);
    return holding.flatMap((layer): AntennaGround[] => {
      const ground = on.includes(layer) ? groundOn(layer) : null;
      const round = ground ? placesOn([...boxCorners(rim), [rim.x1, rim.y1]], LOOK) : [];
      const [net] = round.flatMap((at) => ground!.netAt(at) ?? []);
      return net ? [{ antenna, net, also: [...own], layer, polygon: boxCorners(box), box, cost: IN_GROUND }] : [];
    });
  });
}
