// Whether a net runs under a crystal, a switch node, a part in a controlled line, a module or a socket's shell (LW-607).

import { type BoardFile, copperLayers, segmentDistance, sideLayer } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { padsOf } from "@gavrovesk/kicad/route";
import { boxHolds, fillHolds, SpatialIndex } from "@gavrovesk/kicad/spatial";
import { lengthWithin } from "@gavrovesk/kicad/steproute";
import { zones } from "@gavrovesk/kicad/zones";
import { type Box, boxCorners, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { isCrystal, pinFn } from "../../classify/names.js";
import { gapsInLines, type LineOf } from "../../inlines.js";
import type { BoardSide, ClassRow } from "../../model.js";
import { isCoil } from "../../roles/parts.js";
import { FEEDBACK } from "../../roles/passives.js";
import { padBox } from "../../slots.js";
import { underModules } from "../../undermodules.js";
import { padsByNet } from "../survey.js";
import { tellOnce, type Verdicts } from "../verdicts.js";
import { copperOf, type Routed, type RoutedNet, type Seg, samples } from "./nets.js";
import { referenceLayers } from "./planes.js";

type KindOf = (net: string) => ClassRow["kind"] | null | undefined;

/** In mm. */
const STEP = 0.25;
/** How far from the middle of its own pad a track may lead under a module, as to a via, in mm. */
const WAY_OUT = 4;
/** How far another may reach under a part's edge, in mm. */
const TOUCH = 0.5;

type Piece = Omit<Seg, "isArc">;

const extent = ({ a, b, width }: Piece) => grow(boxOf([a, b]), width / 2);

export interface CopperArea {
  net: string;
  layer: string;
  polygon: Point[];
  box: Box;
}

/** The pads and filled areas of some nets: of a switch node they are often more than its tracks. */
export function copperAreas(board: BoardFile, nets: ReadonlySet<string>): CopperArea[] {
  const pads = padsOf(board).flatMap(({ net, layers, box }) =>
    net !== null && nets.has(net) ? layers.map((layer) => ({ net, layer, polygon: boxCorners(box), box })) : [],
  );
  const fills = zones(board).flatMap(({ net, fills }) =>
    net !== null && nets.has(net)
      ? [...fills].flatMap(([layer, polygons]) =>
          polygons.map((polygon) => ({ net, layer, polygon, box: boxOf(polygon) })),
        )
      : [],
  );
  return [...pads, ...fills];
}

/** Under the coils of switch nodes, on their own side: only `also`, the nets of a coil's pads, run there by right. */
export function coilAreas(
  board: BoardFile,
  nodes: Pick<ReadonlySet<string>, "has">,
): (CopperArea & { also: string[]; coil: string })[] {
  return board.footprints().flatMap((part) => {
    const { reference: ref, value, libId: footprint, side, pads } = part;
    const also = unique(pads.flatMap(({ net }) => net ?? []));
    const net = also.find((each) => nodes.has(each));
    if (net === undefined || !isCoil({ ref, value, footprint })) return [];
    const box = padBox(part);
    return { net, also, coil: ref, layer: sideLayer(side), polygon: boxCorners(box), box };
  });
}

/** Whether a net supplies the converter that switches a node, or is supplied by it: it can't but pass there. */
function feeds(board: BoardFile, net: string, node: string): boolean {
  const padsOn = (name: string) => (padsByNet(board).get(name) ?? []).filter(({ part }) => isIc(part.reference));
  const converters = new Set(padsOn(node).map(({ part }) => part.reference));
  const own = padsOn(net).filter(({ part }) => converters.has(part.reference));
  return own.length > 0 && !own.some(({ number, pinfunction: fn = "" }) => FEEDBACK.test(pinFn({ fn, pin: number })));
}

/** Whether a net may run under a switch node, or without one under a crystal. */
export function mayPass(board: BoardFile, kindOf: KindOf, net: string, node?: string): boolean {
  const kind = kindOf(net);
  if (isGround(net) || kind === "switching") return true;
  return node !== undefined && (kind === "power" || kind === "high-current") && feeds(board, net, node);
}

/** Tells under which crystal, switch node or part in a line a net's piece of track runs that may not pass there. */
export function runsUnder(board: BoardFile, lineOf: LineOf): (seg: Piece, own: string) => string | undefined {
  const kindOf: KindOf = (net) => lineOf(net).kind;
  const gaps = gapsInLines(board, lineOf);
  const layers = copperLayers(board.layers.copper);
  const crystals = board
    .footprints()
    .filter(({ reference, pads }) => isCrystal(reference) && pads.some(({ net }) => kindOf(net ?? "") === "clock"))
    .map((part) => ({ part, box: padBox(part) }));
  const switching = new Set(board.netNames().filter((net) => kindOf(net) === "switching"));
  /** Each tells whether the middle of a track of some width runs under it. */
  const hot = new SpatialIndex<{
    net: string;
    also?: readonly string[];
    coil?: string;
    covers(point: Point, width: number): boolean;
  }>();
  for (const net of switching)
    for (const seg of copperOf(board, net).segs) {
      const covers = (point: Point, width: number) => segmentDistance(point, seg.a, seg.b) < (seg.width + width) / 2;
      hot.add({ net, covers }, extent(seg), [seg.layer, ...referenceLayers(layers, seg.layer)]);
    }
  for (const { net, layer, polygon, box } of copperAreas(board, switching))
    hot.add({ net, covers: (point) => fillHolds(polygon, point) }, box, referenceLayers(layers, layer));
  for (const { net, also, coil, layer, box } of coilAreas(board, switching))
    hot.add({ net, also, coil, covers: (point) => boxHolds(box, point) }, box, [layer]);

  const near = (side: BoardSide) => {
    const own = sideLayer(side);
    return [own, ...referenceLayers(layers, own)];
  };
  return (seg, own) => {
    const gap = gaps.find(
      ({ nets, layer, polygon }) =>
        layer === seg.layer &&
        !nets.includes(own) &&
        !isGround(own) &&
        samples(seg, STEP).some((point) => fillHolds(polygon, point)),
    );
    if (gap) return `${gap.ref} between ${gap.nets.toSorted(plainOrder).join(" and ")}`;
    if (mayPass(board, kindOf, own)) return undefined;
    const reach = extent(seg);
    const crystal = crystals.find(
      ({ part, box }) =>
        near(part.side).includes(seg.layer) &&
        boxesMeet(box, reach) &&
        part.pads.every(({ net }) => net !== own) &&
        samples(seg, STEP).some((point) => boxHolds(box, point)),
    );
    if (crystal) return `crystal ${crystal.part.reference}`;
    const node = hot.query(reach, seg.layer).find(
      ({ net, also, covers }) =>
        !also?.includes(own) &&
        samples(seg, STEP).some((point) => covers(point, seg.width)) &&
        // A supply has no need to lead through a coil.
        (also !== undefined || !mayPass(board, kindOf, own, net)),
    );
    return node && `${node.coil ? `coil ${node.coil} of ` : ""}switch node ${node.net}`;
  };
}

/** Where nets run under modules, motion sensors and the shells of sockets, which the router leads them round. */
function underParts(board: BoardFile, lineOf: LineOf, nets: readonly RoutedNet[]) {
  const areas = underModules(board, { geometry: lineOf }, copperLayers(board.layers.copper));
  return nets.flatMap(({ name, segs, pads }) =>
    areas.flatMap((area) => {
      const { called, module, layer, box } = area;
      if (called === undefined || isGround(name)) return [];
      const own = pads.filter(({ part }) => part.reference === module);
      const isWayOut = ({ a, b }: Seg) => own.some(({ at }) => [a, b].every((end) => distance(at, end) < WAY_OUT));
      const near = segs.filter((seg) => seg.layer === layer && boxesMeet(box, extent(seg)) && !isWayOut(seg));
      const lengths = near.map(({ a, b }) => lengthWithin(name, [{ layer, points: [a, b] }], [area]));
      const first = near[lengths.findIndex((length) => length > 0)];
      return first && sum(lengths) > TOUCH ? { name, at: first.a, layer, what: called } : [];
    }),
  );
}

export function underCrystals(out: Verdicts, { board, layout, nets, rows }: Routed) {
  const lineOf: LineOf = (net) => {
    const { kind = null, target } = rows.get(net) ?? {};
    return { kind, controlled: Boolean(target) };
  };
  const above = runsUnder(board, lineOf);
  const crossing = nets.flatMap(({ name, segs }) => {
    const seg = segs.find((each) => above(each, name));
    return seg ? { name, at: seg.a, layer: seg.layer, what: above(seg, name)! } : [];
  });
  const found = [...crossing, ...underParts(board, lineOf, nets)];
  for (const [what, under] of groupBy(found, (each) => each.what))
    tellOnce(out, layout, ["LW-607", what], under, (left) => {
      const tracks = left.map(({ name, layer }) => `${name} on ${layer}`);
      return `${plural(left.length, "net runs", "nets run")} under ${what}: ${firstFew(tracks, 6, ", ")}.`;
    });
}
