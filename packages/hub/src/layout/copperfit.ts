// What the layout plan says of new copper: whether a zone may lie where it is asked for, which nets a group holds, and
// which routing step some nets belong to.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { pointInPolygon } from "@gavrovesk/kicad/geometry";
import { zoneNode } from "@gavrovesk/kicad/pcbops";
import { wholeOutline } from "@gavrovesk/kicad/route";
import { type ZoneInfo, zones } from "@gavrovesk/kicad/zones";
import type { Point } from "@gavrovesk/protocol/point";
import { activeStep } from "../design/connectpool.js";
import { cornersOf } from "../design/copper/zones.js";
import type { OpsByKind } from "../design/pcbops/types.js";
import type { LayoutRecord, RoutingStep } from "./model.js";

/** A zone as an operation will leave it. */
export interface ZoneShape {
  name: string;
  net: string | null;
  layers: readonly string[];
  polygon: readonly Point[];
  priority: number;
  /** Null for a zone not yet drawn. */
  uuid: string | null;
}

/** The sentence that refuses zone operations on a board, or null. */
export function zoneFit(layout: LayoutRecord, board: BoardFile, ops: readonly OpsByKind["zone"][]): string | null {
  for (const op of ops) {
    const net = op.op === "zone" ? op.net : (zoneNamed(board, op.zone)?.net ?? null);
    if (net !== null && controlledNet(layout, net))
      return `Not done: ${net} is a controlled net; its copper is track (track, pair or connect), never a zone.`;
    const shape = zoneShape(board, op);
    const other = shape && zones(board).find((zone) => clashes(shape, zone));
    if (!other) continue;
    const shared = [...new Set(shape.layers)].filter((layer) => other.layers.includes(layer));
    return `Not done: zone ${shape.name} overlaps ${other.name ?? other.uuid} (${other.net ?? "no net"}) on ${shared.join(", ")} at the same priority (${shape.priority}); zones that overlap take distinct priorities (the KiCad zones_intersect check).`;
  }
  return null;
}

const clashes = (shape: ZoneShape, zone: ZoneInfo): boolean =>
  zone.keepout === null &&
  !zone.teardrop &&
  zone.net !== shape.net &&
  zone.uuid !== shape.uuid &&
  zone.priority === shape.priority &&
  zone.layers.some((layer) => shape.layers.includes(layer)) &&
  overlap(shape.polygon, zone.outline[0] ?? []);

/** The zone that a name, a uuid or NET@LAYER stands for; none when several do. */
function zoneNamed(board: BoardFile, id: string): ZoneInfo | undefined {
  try {
    const node = zoneNode(board, id);
    return zones(board).find((zone) => zone.node.start === node.start);
  } catch (error) {
    if (error instanceof EditError) return undefined;
    throw error;
  }
}

export function zoneShape(board: BoardFile, op: OpsByKind["zone"]): ZoneShape | null {
  if (op.op === "zone") {
    const { name, net, layers, outline, priority = 0 } = op;
    const polygon = outline === "board" ? (wholeOutline(board) ?? []) : cornersOf(outline);
    return { name, net, layers, polygon, priority, uuid: null };
  }
  const priority = op.op === "zone_edit" ? op.set?.priority : undefined;
  if (priority === undefined) return null;
  const { zone: id } = op;
  const zone = zoneNamed(board, id);
  if (!zone) return null;
  const { name, net, layers, outline, uuid } = zone;
  return { name: name ?? id, net, layers, polygon: outline[0] ?? [], priority, uuid };
}

/** Whether two polygons share an area; those whose edges only touch do not. */
export function overlap(a: readonly Point[], b: readonly Point[]): boolean {
  if (a.length < 3 || b.length < 3) return false;
  if (a.some((corner) => pointInPolygon(corner, b)) || b.some((corner) => pointInPolygon(corner, a))) return true;
  const others = edgesOf(b);
  return edgesOf(a).some(([p, q]) => others.some(([r, t]) => cross(p, q, r, t)));
}

const edgesOf = (polygon: readonly Point[]): [Point, Point][] =>
  polygon.map((corner, i) => [polygon.at(i - 1)!, corner]);

const turn = (a: Point, b: Point, c: Point): number => (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);

const cross = (p: Point, q: Point, r: Point, t: Point): boolean =>
  turn(p, q, r) * turn(p, q, t) < 0 && turn(r, t, p) * turn(r, t, q) < 0;

/** The nets of a net group, else of a routing step. */
export const groupNets = ({ groups, steps }: LayoutRecord, id: string): string[] | null =>
  (groups.find((group) => group.id === id) ?? steps.find((step) => step.id === id))?.nets ?? null;

/** The routing step that all of these nets belong to: the active one first. */
export function stepFor(layout: LayoutRecord, nets: readonly string[]): RoutingStep | null {
  if (nets.length === 0) return null;
  const holds = (step: RoutingStep) => nets.every((net) => step.nets.includes(net));
  const active = activeStep(layout);
  if (active && holds(active)) return active;
  const steps = layout.steps.toSorted((a, b) => a.order - b.order);
  return steps.find((step) => step.state !== "deferred" && holds(step)) ?? null;
}

/** Whether a net's copper has an impedance to keep. */
export const controlledNet = ({ classes }: LayoutRecord, net: string): boolean =>
  Boolean(classes.find(({ nets }) => nets.includes(net))?.target);
