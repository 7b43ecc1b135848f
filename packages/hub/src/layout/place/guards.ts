// Places what protects a connector's lines: in front of it, on their way to the chip that they lead to. The connector's
// own region may lie beside that way; what stands there hangs on a branch, which a discharge passes by.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boardOutline, boxOf } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { type Box, centreOf, commonBox, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { partsOf } from "../checks/survey.js";
import { type PlacementFacts, pinnedParts } from "../checks.js";
import { OUTWARDS, overlaps } from "../floorplan/boxes.js";
import { fromBox } from "../floorplan.js";
import type { LayoutRecord, LayoutRegion } from "../model.js";
import { WIDE } from "../regions.js";
import { linesOf, type NetTopology, pinsOfPart } from "../roles/topology.js";
import type { PinRef } from "../roles.js";
import { rule } from "../rules.js";
import {
  type Area,
  bestSpot,
  boxTaken,
  type OffCopper,
  type Pull,
  padAfter,
  placeNear,
  ROTATIONS,
  type SlotOptions,
  sideOfPad,
  turn,
} from "../slots.js";
import { placeOp, type Spot, withPart } from "./trial.js";

/** How far from its connector it may stand, beyond its own size, in mm. */
const NEAR = 3;
/** How often the way from the connector counts beside that to the chip: it stands at the connector. */
const AT_CONNECTOR = 4;
/** By how much each of its lines has to be shorter there, in mm, for a place outside its region. */
const SHORTER = 1;
/** What tells pads in a row apart, in mm: their places have no height. */
const ROUNDING = 0.01;
/** How much more it counts that a part faces a jack than how its lines lie side by side. */
const FACING = 10;

interface Site {
  board: BoardFile;
  layout: LayoutRecord;
  region: LayoutRegion;
  /** The plan's regions. */
  areas: readonly (Area & { id: string })[];
  regionOf: ReadonlyMap<string, string>;
  offCopper?: OffCopper | undefined;
}

/**
 * At a connector that stands, what protects its lines comes first; the others then find their places behind it. So does
 * what waits to protect the lines of a chip that is placed here, though another region has it: `along` names those.
 * `waiting` has the parts that are to be placed here.
 */
export function guardOps(
  { board: start, layout, region, areas, regionOf, offCopper }: Site,
  { t, roles }: PlacementFacts,
  waiting: ReadonlySet<string>,
) {
  const outline = boardOutline(start).box;
  const parts = partsOf(start);
  const stands = (ref: string) => {
    const at = waiting.has(ref) ? undefined : parts.get(ref)?.at;
    return at !== undefined && outline !== null && boxHolds(outline, at);
  };
  const settled = new Set([...pinnedParts(start, layout), ...layout.anchors.map(({ ref }) => ref)]);
  const left = new Set(waiting);
  const along: string[] = [];
  let board = start;
  const ops = roles.flatMap(({ ref, role, anchor }) => {
    const part = parts.get(ref);
    if (role !== "esd" || !anchor || !part || !stands(anchor.ref)) return [];
    const connector = parts.get(anchor.ref)!;
    const chip = chipBehind(t, ref);
    const isOwn = left.has(ref);
    if (!isOwn && (chip === undefined || !waiting.has(chip) || stands(ref) || settled.has(ref))) return [];
    const homes = [isOwn ? region.id : regionOf.get(ref), chip && regionOf.get(chip)];
    const [home, there] = homes.map((id) => layout.regions.find((each) => each.id === id));
    const options = { ignore: new Set([...left, ref]), rotation: turnedAlong(part, connector), offCopper };
    const within = home && fromBox(home.box);
    const to = chip !== undefined && stands(chip) ? parts.get(chip)!.at : there && centreOf(fromBox(there.box));
    const avoid = areas.flatMap(({ id, ...area }) => (homes.includes(id) ? [] : area));
    const inLine = to && spotInLine(board, part, { connector, to, within, avoid, ...options });
    const spot = inLine ?? (within ? spotAt(board, ref, anchor, { ...options, within }) : null);
    if (!spot) return [];
    if (isOwn) left.delete(ref);
    else along.push(ref);
    board = withPart(board, ref, spot);
    return placeOp(ref, spot);
  });
  return { ops, board, along };
}

/** The chip that the lines lead to which a part protects, past what stands in them. */
function chipBehind(t: NetTopology, guard: string): string | undefined {
  const nets = new Set(linesOf(t, guard));
  for (const net of nets) {
    if (t.on(net).length > WIDE) continue;
    for (const { ref } of t.on(net)) {
      if (ref === guard) continue;
      if (isIc(ref)) return ref;
      const lines = linesOf(t, ref);
      if (lines.length === 2 && pinsOfPart(t, ref).length === 2) for (const next of lines) nets.add(next);
    }
  }
  return;
}

/** The place beside a connector's pin that a part finds in its region. */
function spotAt(board: BoardFile, ref: string, anchor: PinRef, options: SlotOptions & { within: Box }): Spot | null {
  try {
    const spot = placeNear(board, ref, `${anchor.ref}.${anchor.pin}`, options);
    return boxHolds(options.within, spot.at) ? spot : null;
  } catch {
    return null; // there is no room
  }
}

interface Way {
  connector: FootprintInfo;
  /** Where its lines lead. */
  to: Point;
  /** The part's own region. */
  within: Box | undefined;
  rotation: number | undefined;
  ignore: ReadonlySet<string>;
  /** The regions of others. */
  avoid: readonly Area[];
  offCopper: OffCopper | undefined;
}

/** Where a part stands in a connector's lines: in its own region as long as they are about as short there. */
function spotInLine(board: BoardFile, part: FootprintInfo, { connector, to, within, ...options }: Way): Spot | null {
  const [box, beside] = [part, connector].map((each) => boxTaken(board, each));
  const outline = boardOutline(board).box;
  const pulls = part.pads.flatMap(({ number: pin, net }): Pull[] => {
    // A jack that is plugged in either way round has each line twice.
    const there = connector.pads.flatMap((pad) => (net && !isGround(net) && pad.net === net ? [pad.at] : []));
    return there.length > 0
      ? [
          { pin, to: centreOf(boxOf(there)), w: AT_CONNECTOR },
          { pin, to, w: 1 },
        ]
      : [];
  });
  if (!box || !beside || !outline || pulls.length === 0) return null;
  const size = Math.max(box.x2 - box.x1, box.y2 - box.y1);
  const room = commonBox(grow(beside, size + NEAR), grow(outline, -rule("LW-502").params.min));
  const spotIn = (room: Box) => bestSpot(board, part.reference, room, pulls, options);
  const spot = spotIn(room);
  const own = within ? spotIn(commonBox(room, within)) : null;
  // Nearer to the connector on the same way is no shorter.
  const length = ({ at, rotation }: Spot) =>
    sum(pulls.map(({ pin, to }) => distance(padAfter(part, at, rotation, pin)!, to)));
  return spot && (!own || length(spot) < length(own) - SHORTER * (pulls.length / 2)) ? spot : own;
}

/**
 * The angle at which a part has two lines side by side as another one has them, so that a pair runs
 * through without a twist. Where that has them by turns, as a jack that is plugged in either way round,
 * they face it: there is no twist then.
 */
function turnedAlong(part: FootprintInfo, other: FootprintInfo): number | undefined {
  const middle = (at: readonly Point[]): Point => [
    sum(at.map(([x]) => x)) / at.length,
    sum(at.map(([, y]) => y)) / at.length,
  ];
  const placesOf = ({ pads }: FootprintInfo, net: string) => pads.flatMap((pad) => (pad.net === net ? [pad.at] : []));
  const shared = unique(part.pads.flatMap(({ net }) => net ?? [])).filter(
    (net) => !isGround(net) && other.pads.some((pad) => pad.net === net),
  );
  const lines = shared.map((net) => ({ at: placesOf(part, net), there: placesOf(other, net) }));
  const [first, second] = lines;
  if (!first || !second) return;
  const [x, y] = offset(middle(first.there), middle(second.there));
  const alike = (vector: Point, [x, y]: Point, rotation: number) => {
    const [u, v] = turn(vector, rotation - part.angle);
    return u * x + v * y;
  };
  const apart = offset(middle(first.at), middle(second.at));
  const out = OUTWARDS[sideOfPad(other, other.pads.find(({ net }) => net === shared[0])!)];
  const inner = offset(middle([...first.at, ...second.at]), part.at);
  const facing = overlaps(boxOf(first.there), boxOf(second.there), ROUNDING) ? FACING : 0;
  return greatest(ROTATIONS, (rotation) => alike(apart, [x, y], rotation) + facing * alike(inner, out, rotation));
}
