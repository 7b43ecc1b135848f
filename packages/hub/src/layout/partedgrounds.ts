// Tells of capacitors whose ground a step's tracks have parted from that of their chips: all is joined still, as KiCad
// finds, but their currents come back far round.

import { type BoardFile, sideLayer } from "@gavrovesk/kicad/board";
import { copperItems, itemObstacles, type Placed, shapeGap, strip } from "@gavrovesk/kicad/route";
import { type RoutedConnection, refOf } from "@gavrovesk/kicad/steproute";
import type { Advice } from "@gavrovesk/protocol/advice";
import { boxesMeet, boxOf } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import { type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { round2 } from "@gavrovesk/protocol/rounding";
import { cutOffPads, type FarBack, farBackFrom, farBackOn } from "./bypassvias.js";
import { padName } from "./checks/survey.js";
import { hangsOnTracks, wayBack } from "./groundways.js";

type Tracks = Pick<RoutedConnection, "net" | "path">;

/** One whose current came back shortly before some tracks were drawn. */
export interface PartedGround extends FarBack {
  /** Those of the tracks that run straight between the two on other layers. */
  across: { net: string; layer: string }[];
}

/** Of those whose currents come back far round now, the ones that some tracks have parted. */
export function partedGrounds(before: BoardFile, far: readonly FarBack[], routed: readonly Tracks[]): PartedGround[] {
  return far.flatMap((each) => {
    const chip = each.back.part.reference;
    const wasNear = Number.isFinite(wayBack(before, each, chip)?.way) && !farBackFrom(before, each, chip);
    return wasNear ? { ...each, across: acrossOn(each, routed) } : [];
  });
}

/** The ground pads of capacitors that some tracks have cut off from the plane or parted from their chips. */
export const harmedGrounds = (before: BoardFile, after: BoardFile, routed: readonly Tracks[]): string[] =>
  [...cutOffPads(before, after, routed), ...partedGrounds(before, farBackOn(after, routed), routed)].map(
    ({ name }) => name,
  );

/** The nets whose tracks part such a capacitor from its chip, as far as they run straight between the two. */
export const partingNets = ({ across }: PartedGround): string[] => unique(across.map(({ net }) => net));

/** Whether its current comes back shortly on another board. */
export const isJoinedOn = (board: BoardFile, ground: PartedGround): boolean =>
  farBackFrom(board, ground, ground.back.part.reference) === null;

/** `free` is one of them that is whole once what parts it is drawn again round a keepout. */
export function partedNote(board: BoardFile, parted: readonly PartedGround[], free: PartedGround | null): Advice {
  const ways = parted.map((each) => {
    const { name, net, back, apart, way, within } = each;
    const nets = partingNets(each);
    const long = Number.isFinite(way) ? Math.round(way) : `more than ${within}`;
    const by = nets.length > 0 ? `, across ${nets.join(", ")}` : "";
    return `${name} → ${padName(back)} (${net}, ${long} mm for ${Math.round(apart)}${by})`;
  });
  const hanging = parted.filter(({ net, back }) => hangsOnTracks(board, net, back.part.reference));
  const chips = unique(hanging.map(({ back }) => back.part.reference));
  const whole = chips.length > 0 ? ` All ground of ${chips.join(", ")} hangs on the rest by thin tracks.` : "";
  const text = `These tracks cut the ground between capacitors and their chips, whose currents come back far round now: ${ways.join("; ")}.${whole}`;
  if (!free) return { text: `${text} Move parts so that none has to run between.` };
  const nets = partingNets(free);
  const calls = [
    ...nets.map((net) => `remove_copper {net: "${net}"}`),
    keepoutFor(free),
    `route_step {nets: [${nets.map((net) => `"${net}"`).join(", ")}]}`,
    // KiCad faults the tracks of others that run there already.
    ...(isCrossed(board, free) ? [`rule_area_delete {area: "${keepoutId(free)}"}`] : []),
  ];
  return {
    text: `${text} Round a keepout at ${refOf(free.name)} there is a way for ${nets.join(", ")}.`,
    call: `pcb_edit with ${calls.join(", ")}, in this order`,
  };
}

const acrossOn = ({ at, back }: FarBack, routed: readonly Tracks[]): PartedGround["across"] =>
  routed.flatMap(({ net, path }) =>
    path.flatMap((leg) => {
      if ("via" in leg || leg.layer === sideLayer(back.part.side)) return [];
      const isAcross = leg.points.slice(1).some((to, i) => segmentsCross(leg.points[i]!, to, at, back.at));
      return isAcross ? { net, layer: leg.layer } : [];
    }),
  );

/** How far to both sides of the straight way no track may run, in mm. */
const KEPT = 0.4;

const keptAt = ({ at, back, across }: PartedGround) => ({
  polygon: strip(at, back.at, KEPT).map((corner) => corner.map(round2) as Point),
  layers: unique(across.map(({ layer }) => layer)),
});

/** What the router keeps its tracks off as by such a keepout. */
export function keptOff(ground: PartedGround): Placed {
  const { polygon, layers } = keptAt(ground);
  const label = `the ground between ${ground.name} and ${padName(ground.back)}`;
  const shape = { parts: [{ pts: polygon, radius: 0 }] };
  const own = { kind: "keepout" as const, net: null, ref: refOf(ground.name), label, joins: [ground.net] };
  const blocks = { tracks: true, vias: false };
  return { obstacle: { ...own, at: ground.at, shape, box: boxOf(polygon), blocks, smd: null }, layers };
}

const keepoutId = ({ name }: PartedGround) => `ground_${refOf(name)}`;

/** Whether such a keepout would lie on tracks that stay. */
function isCrossed(board: BoardFile, ground: PartedGround): boolean {
  const { obstacle: area, layers } = keptOff(ground);
  const drawnAnew = partingNets(ground);
  return copperItems(board).some(
    (item) =>
      item.kind !== "via" &&
      layers.includes(item.layers[0]!) &&
      !drawnAnew.includes(item.net ?? "") &&
      itemObstacles(item).some(
        ({ obstacle }) => boxesMeet(obstacle.box, area.box) && shapeGap(obstacle.shape, area.shape) === 0,
      ),
  );
}

function keepoutFor(ground: PartedGround): string {
  const kept = keptAt(ground);
  const polygon = kept.polygon.map((corner) => `[${corner.join(", ")}]`);
  const layers = kept.layers.map((layer) => `"${layer}"`).join(", ");
  return `keepout {id: "${keepoutId(ground)}", polygon: [${polygon.join(", ")}], layers: [${layers}], no: {tracks: true}}`;
}
