// The room under modules, sockets and motion sensors, on their own side. Their makers want it kept clear: KiCad's DRC
// has nothing against a track there, but only solder mask keeps it apart from shields and test pads.

import { type BoardFile, type FootprintInfo, type PadInfo, sideLayer } from "@gavrovesk/kicad/board";
import { boxOf, footprintChords } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import type { FilledArea } from "@gavrovesk/kicad/steproute";
import { type Box, boxCorners, commonBox } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { courtyardOf } from "./edges.js";
import { type EdgeSide, insetsOf } from "./floorplan/boxes.js";
import { type LineOf, radioLines } from "./inlines.js";
import { padBox, sideOfPad } from "./slots.js";

/** How far a pad may stand back from its row, in mm. */
const IN_ROW = 0.3;
/** How many times its length a track counts under a module. */
const UNDER = 20;
/** The libraries that hold modules. */
const MODULE = /^RF_(?:GPS|GSM|WiFi):|module/i;
/** Those of sockets whose metal shell lies on the board. */
const SOCKET = /^Connector_(?:USB|Card|Video):(?!.*vertical)/i;
/** How a finding under one begins to name it. */
export const SHELL_OF = "the metal shell of ";
/** Those that hold chips. */
const PACKAGE = /^Package_/;
/** What KiCad's symbols say of motion sensors, whose makers ask for no tracks and vias below them. */
const MOTION_SENSOR = /acceleromet|gyroscope|inertial|motion (?:sensor|tracking)|(?:orientation|vibration) sensor/i;

export interface AreaUnder extends FilledArea {
  /** Under which part; none for a radio chip without a shield. */
  module?: string;
  /** What a finding calls that. */
  called?: string;
}

/**
 * What lies under modules and motion sensors between their pads, and under sockets' shells, on their own side: there
 * only solder mask keeps a track apart from shields and test pads. A socket lets its own nets pass, as its doubled lines meet there, and
 * so does a radio chip without a shield.
 */
export function underModules(board: BoardFile, { geometry }: { geometry: LineOf }, on: readonly string[]): AreaUnder[] {
  const radio = radioLines(board, geometry);
  return board.footprints().flatMap((part) => {
    const { reference, libId, side, pads, properties } = part;
    const layer = sideLayer(side);
    if (!on.includes(layer)) return [];
    if (SOCKET.test(libId)) {
      const box = shellOf(board, part) ?? betweenPads(board, part);
      if (!box) return [];
      const also = unique(pads.flatMap(({ net }) => net ?? []));
      const called = `${SHELL_OF}${reference}`;
      return { net: "", also, layer, polygon: boxCorners(box), box, module: reference, called, cost: UNDER };
    }
    if (!isIc(reference)) return [];
    const hasRadio = pads.some(({ net }) => net !== undefined && radio.has(net));
    const isSensor = MOTION_SENSOR.test(properties.get("Description") ?? "");
    const isModule = isSensor || MODULE.test(libId) || (hasRadio && !PACKAGE.test(libId));
    // One on pin headers stands high enough.
    const isFlat = pads.every(({ type, net = "" }) => type !== "thru_hole" || isGround(net));
    const box = (isModule || hasRadio) && isFlat ? betweenPads(board, part) : null;
    if (!box) return [];
    // Tracks of a module's outer pins lead away from it; ground may lie under its shield.
    const isBelow = ({ net = "", at }: PadInfo) => (isGround(net) && !isSensor) || boxHolds(box, at);
    const inside = isModule ? pads.filter(isBelow) : pads;
    const also = unique(inside.flatMap(({ net }) => net ?? []));
    const area = { net: "", also, layer, polygon: boxCorners(box), box };
    const called = `${isSensor ? "motion sensor" : "module"} ${reference}`;
    return isModule ? { ...area, module: reference, called, cost: UNDER } : area;
  });
}

/**
 * A socket's body, as far as its footprint draws it: the shell reaches past the tabs that hold it, up to the board's edge.
 * A card that sticks out may be drawn with it, outside the courtyard.
 */
function shellOf(board: BoardFile, part: FootprintInfo): Box | null {
  const drawn = drawnBody(board, part);
  const room = courtyardOf(board, part);
  if (drawn.length === 0) return null;
  return room ? commonBox(boxOf(drawn), room) : boxOf(drawn);
}

/** The ends of all that a footprint draws of its part's body. */
function drawnBody(board: BoardFile, part: FootprintInfo): Point[] {
  const fab = new Set([part.side === "front" ? "F.Fab" : "B.Fab"]);
  return footprintChords(part, fab, (name) => board.layer(name)).flatMap(({ a, b }) => [a, b]);
}

/** The room between the rows of a part's pads, up to the end of its body where it has no row; null for none. */
function betweenPads(board: BoardFile, part: FootprintInfo): Box | null {
  const outer = padBox(part);
  const body = boxOf([...boxCorners(outer), ...drawnBody(board, part)]);
  const rowOn = (side: EdgeSide) =>
    part.pads.flatMap((pad) => {
      const { box } = pad;
      return sideOfPad(part, pad) === side && insetsOf(box, outer)[side] < IN_ROW ? box : [];
    });
  const [left, top, right, bottom] = (["left", "top", "right", "bottom"] as const).map(rowOn);
  const inner = {
    x1: left!.length > 0 ? Math.max(...left!.map(({ x2 }) => x2)) : body.x1,
    y1: top!.length > 0 ? Math.max(...top!.map(({ y2 }) => y2)) : body.y1,
    x2: right!.length > 0 ? Math.min(...right!.map(({ x1 }) => x1)) : body.x2,
    y2: bottom!.length > 0 ? Math.min(...bottom!.map(({ y1 }) => y1)) : body.y2,
  };
  return inner.x1 < inner.x2 && inner.y1 < inner.y2 ? inner : null;
}
