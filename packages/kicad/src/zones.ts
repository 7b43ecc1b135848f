// Reads a board's zones: their nets, layers, outlines and the copper that KiCad has filled them with.

import { boxesMeet, boxOf } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { type BoardFile, copperLayers, insidePolygon, netRef, ptsOf } from "./board.js";
import { atomsOf, type CstList, child, childrenOf, glance } from "./cst.js";
import { type Forbidden, forbiddenBy, polygonArea, unionArea } from "./geometry.js";
import { numberOf, once } from "./util.js";

export interface ZoneInfo {
  /** Empty when it has none. */
  uuid: string;
  name: string | null;
  net: string | null;
  /** Wildcards written out; a layer named twice stays twice. */
  layers: string[];
  priority: number;
  /** The clearance written with its pad connections. */
  clearance: number | null;
  /** Its drawn polygons: the outline, then holes. */
  outline: Point[][];
  /** The filled polygons by layer. A fill with holes is one ring that runs out and back to each of them. */
  fills: Map<string, Point[][]>;
  /** The filled area by layer, in mm². */
  area: Map<string, number>;
  /** KiCad's mark that it has filled it, which may have left it no copper. */
  isFilled: boolean;
  /** What a rule area forbids; null for copper. */
  keepout: Forbidden | null;
  teardrop: boolean;
  /** Its list in the board's tree, for edits. */
  node: CstList;
}

/** KiCad gives the teardrops that it makes priorities from here on. */
const TEARDROP_PRIORITY = 30000;

/** The board's own zones, in file order; those inside footprints are not among them. A board's are read once. */
export const zones: (board: BoardFile) => readonly ZoneInfo[] = once((board) => {
  const nets = board.netTable();
  return childrenOf(board.root, "zone").map((zone) =>
    zoneOf(zone, nets, (name) => board.layer(name), board.layers.copper),
  );
});

/** A zone that a net's copper is poured into. */
export type Pour = ZoneInfo & { net: string; keepout: null; teardrop: false };

/** The board's zones of nets: neither rule areas nor teardrops. */
export const pours: (board: BoardFile) => readonly Pour[] = once((board) =>
  zones(board).filter((zone): zone is Pour => zone.net !== null && zone.keepout === null && !zone.teardrop),
);

export const poursOf = (board: BoardFile, net: string | null): Pour[] =>
  pours(board).filter((zone) => zone.net === net);

/** The filled area of each net on each layer, in mm², by both names. Zones of one net may lie over each other. */
export const planeAreas: (board: BoardFile) => ReadonlyMap<string, number> = once((board) => {
  const planes = new Map<string, Pour[]>();
  for (const pour of pours(board))
    for (const layer of pour.area.keys()) {
      const plane = `${pour.net} ${layer}`;
      planes.set(plane, [...(planes.get(plane) ?? []), pour]);
    }
  return new Map(
    [...planes].map(([plane, filled]) => {
      const layer = plane.slice(plane.lastIndexOf(" ") + 1);
      const boxes = filled.map(({ outline }) => boxOf(outline.flat()));
      const isOver = boxes.some((box, i) => boxes.slice(0, i).some((other) => boxesMeet(box, other)));
      const area = isOver
        ? unionArea(filled.flatMap(({ fills }) => fills.get(layer) ?? []))
        : filled.reduce((sum, pour) => sum + pour.area.get(layer)!, 0);
      return [plane, area];
    }),
  );
});

/** The board's own zones, then those inside its footprints. */
export function allZones(board: BoardFile): ZoneInfo[] {
  const nets = board.netTable();
  const inside = childrenOf(board.root, "footprint").flatMap((footprint) => childrenOf(glance(footprint), "zone"));
  return [
    ...zones(board),
    ...inside.map((zone) => zoneOf(zone, nets, (name) => board.layer(name), board.layers.copper)),
  ];
}

const unpoured = once((board: BoardFile) => allZones(board).filter(({ keepout }) => keepout?.pour));

/** Whether a rule area keeps a layer's pours off a place, as under a launch's pad or round a mains input. */
export const isUnpoured = (board: BoardFile, layer: string, at: Point): boolean =>
  unpoured(board).some((zone) => zone.layers.includes(layer) && outlineHolds(zone, at));

/** Reads one zone. `layer` gives a layer's canonical name, `copper` is how many copper layers the board has. */
export function zoneOf(
  node: CstList,
  nets: ReadonlyMap<number, string>,
  layer: (written: string) => string = (name) => name,
  copper = 2,
): ZoneInfo {
  const zone = glance(node);
  const first = (name: string) => atomsOf(child(zone, name))[0];
  const written = [...atomsOf(child(zone, "layers")), ...atomsOf(child(zone, "layer"))];
  const name = first("name") ?? null;
  const priority = numberOf(first("priority"));

  const clearance = atomsOf(child(child(zone, "connect_pads") ?? NOTHING, "clearance"))[0];
  let copperFills: Pick<ZoneInfo, "fills" | "area"> | undefined;
  const filled = () => {
    copperFills ??= fillsOf(glance(node), layer, written[0]);
    return copperFills;
  };
  return {
    uuid: first("uuid") ?? "",
    name,
    net: (first("net_name") ?? netRef(atomsOf(child(zone, "net")), nets)) || null,
    layers: written.flatMap((name) => {
      if (name === "*.Cu") return copperLayers(copper);
      return name === "F&B.Cu" ? ["F.Cu", "B.Cu"] : [layer(name)];
    }),
    priority,
    clearance: clearance === undefined ? null : numberOf(clearance),
    outline: childrenOf(zone, "polygon").map((polygon) => ptsOf(child(polygon, "pts"))),
    // Fills are most of a large board, and few callers look at them.
    get fills() {
      return filled().fills;
    },
    get area() {
      return filled().area;
    },
    isFilled: first("fill") === "yes",
    keepout: forbiddenBy(zone),
    teardrop:
      child(child(zone, "attr") ?? NOTHING, "teardrop") !== undefined ||
      (name?.startsWith("$teardrop") ?? false) ||
      priority >= TEARDROP_PRIORITY,
    node,
  };
}

/** Whether a zone waits for its first fill; one that KiCad could give no copper doesn't. */
export const isUnfilled = ({ fills, isFilled }: Pick<ZoneInfo, "fills" | "isFilled">): boolean =>
  !isFilled && fills.size === 0;

/** Whether a point lies inside a zone as it is drawn, filled or not. */
export const outlineHolds = ({ outline }: Pick<ZoneInfo, "outline">, point: Point): boolean =>
  outline.filter((polygon) => insidePolygon(point, polygon)).length % 2 === 1;

function fillsOf(zone: CstList, layer: (written: string) => string, firstLayer = ""): Pick<ZoneInfo, "fills" | "area"> {
  const fills = new Map<string, Point[][]>();
  const area = new Map<string, number>();
  for (const filled of childrenOf(zone, "filled_polygon")) {
    const on = layer(atomsOf(child(filled, "layer"))[0] ?? firstLayer);
    const points = ptsOf(child(filled, "pts"));
    const polygons = fills.get(on);
    if (polygons) polygons.push(points);
    else fills.set(on, [points]);
    area.set(on, (area.get(on) ?? 0) + polygonArea(points));
  }
  return { fills, area };
}

const NOTHING: CstList = { kind: "list", start: 0, end: 0, name: "", items: [] };
