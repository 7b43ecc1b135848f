/**
 * The forms of new board items, child by child as KiCad 9 and KiCad 10 write them: the outline, keepouts and rule
 * areas, tracks, vias and unfilled zones. Lengths come in as millimetres unless a name says otherwise.
 */

import type { NmPoint } from "@gavrovesk/protocol/point";
import { type BoardFile, copperLayers, kiRound, layerId, mmText, toIU } from "../board.js";
import { boardSetup } from "../boardsetup.js";
import { EditError } from "../errors.js";
import { arcMid } from "../footprint/frame.js";
import { distinctCorners } from "../footprint/items.js";
import { type KicadExpr, kw, L, num, str } from "../format.js";
import { childText, pointForm, toPoint } from "../formvalues.js";
import type { Forbidden } from "../geometry.js";
import { netCodes } from "./order.js";

type Pair = readonly [number, number];

/** The bars of a mounting hole's keepout. */
export const HOLE_KEEPOUT: Readonly<Forbidden> = {
  tracks: true,
  vias: true,
  pads: false,
  pour: true,
  footprints: false,
};

/** How many corners a round keepout's polygon has. */
export const KEEPOUT_CORNERS = 32;

const OUTLINE_WIDTH = 0.05;

const mm = (length: number) => kw(mmText(toIU(length)));

/** The width of the outline's lines: the project's own, or KiCad's. */
export function outlineWidth(project?: string): number {
  const width = boardSetup(project).defaults?.board_outline_line_width;
  return typeof width === "number" && width > 0 ? width : OUTLINE_WIDTH;
}

export interface OutlineShape {
  polygon?: readonly Pair[];
  /** "rounded", or anything else for a plain rectangle. */
  shape?: string;
  size?: Pair;
  /** The top left corner. */
  origin?: Pair;
  radius?: number;
}

const edgeForm = (name: string, geometry: readonly KicadExpr[], width: number, uuid: () => string): KicadExpr =>
  L(
    name,
    ...geometry,
    L("stroke", L("width", mm(width)), L("type", kw("default"))),
    name === "gr_rect" && L("fill", kw("no")),
    L("layer", str("Edge.Cuts")),
    L("uuid", str(uuid())),
  );

export const edgeLine = (from: NmPoint, to: NmPoint, width: number, uuid: () => string): KicadExpr =>
  edgeForm("gr_line", [pointForm("start", from), pointForm("end", to)], width, uuid);

/** The Edge.Cuts items of a board outline, clockwise from the top. */
export function outlineForms(outline: OutlineShape, width: number, uuid: () => string): KicadExpr[] {
  const edge = (name: string, ...geometry: KicadExpr[]) => edgeForm(name, geometry, width, uuid);
  const line = (from: NmPoint, to: NmPoint) => edgeLine(from, to, width, uuid);

  if (outline.polygon) {
    // A point given twice, the first one again at the end for instance, would make a side without length.
    const points = distinctCorners(outline.polygon.map(toPoint), true);
    if (points.length < 3 || !points.flat().every(Number.isFinite))
      throw new EditError("outline: a polygon needs three or more points (mm).");
    return points.map((point, i) => line(point, points[(i + 1) % points.length]!));
  }

  const [x, y] = toPoint(outline.origin ?? [0, 0]);
  const [w, h] = toPoint(outline.size ?? [0, 0]);
  if (![x, y, w, h].every(Number.isFinite) || w <= 0 || h <= 0) {
    throw new EditError("outline: size must be a width and a height above 0 (mm), from origin (the top left corner).");
  }
  if (outline.shape !== "rounded")
    return [edge("gr_rect", pointForm("start", [x, y]), pointForm("end", [x + w, y + h]))];

  const r = toIU(outline.radius ?? 0);
  if (!(r > 0 && 2 * r <= Math.min(w, h)))
    throw new EditError("outline: a rounded rectangle’s radius must be above 0 and at most half its shorter side.");
  const arc = (from: NmPoint, to: NmPoint, centre: NmPoint) =>
    edge("gr_arc", pointForm("start", from), pointForm("mid", arcMid(from, to, centre)), pointForm("end", to));
  // Where the radius is half a side, no line is left between two arcs: KiCad's DRC calls one without length malformed.
  const side = (from: NmPoint, to: NmPoint) => (from[0] === to[0] && from[1] === to[1] ? [] : [line(from, to)]);
  const [right, bottom] = [x + w, y + h];
  return [
    ...side([x + r, y], [right - r, y]),
    arc([right - r, y], [right, y + r], [right - r, y + r]),
    ...side([right, y + r], [right, bottom - r]),
    arc([right, bottom - r], [right - r, bottom], [right - r, bottom - r]),
    ...side([right - r, bottom], [x + r, bottom]),
    arc([x + r, bottom], [x, bottom - r], [x + r, bottom - r]),
    ...side([x, bottom - r], [x, y + r]),
    arc([x, y + r], [x + r, y], [x + r, y + r]),
  ];
}

/** The corners, in nanometres, of a polygon that holds a whole circle. */
export function circlePoints(centre: Pair, radius: number, corners = KEEPOUT_CORNERS): NmPoint[] {
  const [x, y] = toPoint(centre);
  const reach = (radius / Math.cos(Math.PI / corners)) * 1e6;
  return Array.from({ length: corners }, (_, i) => {
    const angle = (2 * Math.PI * i) / corners;
    return [kiRound(x + reach * Math.cos(angle)), kiRound(y - reach * Math.sin(angle))];
  });
}

/** The copper layers that an area covers, all of them when none is named, in the order in which KiCad writes them. */
export function keepoutLayers(board: BoardFile, layers?: readonly string[]): string[] {
  const all = copperLayers(board.layers.copper);
  const named = layers?.length ? layers : all;
  const unknown = named.find((layer) => !all.includes(layer));
  if (unknown !== undefined)
    throw new EditError(`${board.file} has no copper layer ${unknown} (it has ${all.join(", ")}).`);
  return [...new Set(named)].sort((a, b) => layerId(a) - layerId(b));
}

export const layerForm = (layers: readonly string[]): KicadExpr =>
  L(layers.length > 1 ? "layers" : "layer", ...layers.map(str));

/** A polygon of points in nanometres. */
export const polygonForm = (points: readonly NmPoint[]): KicadExpr =>
  L("polygon", L("pts", ...points.map((point) => pointForm("xy", point))));

/** A rule area, which KiCad holds as a zone without copper; its points are in nanometres. */
export function ruleAreaForm(
  board: BoardFile,
  name: string,
  layers: readonly string[],
  bars: Forbidden,
  points: readonly NmPoint[],
  uuid: string,
): KicadExpr {
  const k9 = board.syntax === 9;
  const bar = (list: string, barred: boolean) => L(list, kw(barred ? "not_allowed" : "allowed"));
  return L(
    "zone",
    k9 && L("net", num(0)),
    k9 && L("net_name", str("")),
    layerForm(layers),
    L("uuid", str(uuid)),
    name !== "" && L("name", str(name)),
    L("hatch", kw("edge"), num(0.5)),
    L("connect_pads", L("clearance", num(0))),
    L("min_thickness", num(0.25)),
    k9 && L("filled_areas_thickness", kw("no")),
    L(
      "keepout",
      bar("tracks", bars.tracks),
      bar("vias", bars.vias),
      bar("pads", bars.pads),
      bar("copperpour", bars.pour),
      bar("footprints", bars.footprints),
    ),
    L("placement", L("enabled", kw("no")), L("sheetname", str(""))),
    fillForm(board, num(0.5), num(0.5)),
    polygonForm(points),
  );
}

const fillForm = (board: BoardFile, gap: ReturnType<typeof num>, spoke: ReturnType<typeof num>): KicadExpr =>
  L(
    "fill",
    L("thermal_gap", gap),
    L("thermal_bridge_width", spoke),
    board.syntax === 10 && L("island_removal_mode", num(0)),
  );

/** A reference to one of the board's nets: by name on KiCad 10, by code on KiCad 9. */
export function netRefForm(board: BoardFile, net: string): KicadExpr {
  const code = netCodes(board).get(net);
  if (code === undefined) throw new EditError(`${board.file} has no net ${net}.`);
  return L("net", board.syntax === 10 ? str(net) : kw(String(code)));
}

export interface TrackSegment {
  from: Pair;
  to: Pair;
  width: number;
  layer: string;
}

export function segmentForm(board: BoardFile, net: string, segment: TrackSegment, uuid: string): KicadExpr {
  if (!copperLayers(board.layers.copper).includes(segment.layer))
    throw new EditError(`${board.file} has no copper layer ${segment.layer}.`);
  return L(
    "segment",
    pointForm("start", toPoint(segment.from)),
    pointForm("end", toPoint(segment.to)),
    L("width", mm(segment.width)),
    L("layer", str(segment.layer)),
    netRefForm(board, net),
    L("uuid", str(uuid)),
  );
}

/** A via through the whole board. */
export function viaForm(board: BoardFile, net: string, at: Pair, size: number, drill: number, uuid: string): KicadExpr {
  return L(
    "via",
    pointForm("at", toPoint(at)),
    L("size", mm(size)),
    L("drill", mm(drill)),
    L("layers", str("F.Cu"), str("B.Cu")),
    netRefForm(board, net),
    L("uuid", str(uuid)),
  );
}

export interface ZoneSpec {
  net: string;
  name: string;
  polygon: readonly Pair[];
  priority?: number;
  clearance?: number;
  minWidth?: number;
  thermal?: { gap: number; spoke: number };
  connect?: "solid" | "thermal";
}

/** A copper zone without its fill, which KiCad makes. */
export function zoneForm(board: BoardFile, zone: ZoneSpec, layers: readonly string[], uuid: string): KicadExpr {
  const k9 = board.syntax === 9;
  return L(
    "zone",
    netRefForm(board, zone.net),
    k9 && L("net_name", str(zone.net)),
    layerForm(layers),
    L("uuid", str(uuid)),
    L("name", str(zone.name)),
    L("hatch", kw("edge"), num(0.5)),
    !!zone.priority && L("priority", num(zone.priority)),
    L("connect_pads", zone.connect === "solid" && kw("yes"), L("clearance", mm(zone.clearance ?? 0.5))),
    L("min_thickness", mm(zone.minWidth ?? 0.25)),
    k9 && L("filled_areas_thickness", kw("no")),
    fillForm(board, mm(zone.thermal?.gap ?? 0.5), mm(zone.thermal?.spoke ?? 0.5)),
    polygonForm(zone.polygon.map(toPoint)),
  );
}

/** The uuid that a form carries; empty when it has none. */
export const uuidOf = (form: KicadExpr): string => childText(form, "uuid") ?? "";
