// What the layout operations take and answer. Lengths and points are board millimetres, y downward; angles are degrees,
// counter-clockwise on screen. A zone is named by its name, its uuid, or NET@LAYER (GND@In1.Cu); a track, via or zone
// without a uuid by "@" and the offset at which its list starts in the board's text.

import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import type { Forbidden } from "../geometry.js";
import type { OutlineShape, TrackSegment, ZoneSpec } from "./forms.js";

export interface MoveFootprintOp {
  op: "move";
  ref: string;
  by: Readonly<Point>;
}

export interface RotateOp {
  op: "rotate";
  ref: string;
  angle: number;
}

export interface FlipOp {
  op: "flip";
  ref: string;
}

/** What is absent stays as the footprint has it. */
export interface PlaceFootprintOp {
  op: "place";
  ref: string;
  at?: Readonly<Point>;
  rotation?: number;
  side?: "front" | "back";
  /** A part of the same angle and side, whose reference and other fields this one's are put like. */
  fieldsLike?: string;
}

export interface LockOp {
  op: "lock";
  refs: readonly string[];
}

export interface OutlineOp extends OutlineShape {
  op: "outline";
  /** The width of its lines. */
  width?: number;
}

export interface KeepoutOp {
  op: "keepout";
  /** Its name. */
  id: string;
  circle?: { at: Readonly<Point>; r: number };
  /** From the top left corner. */
  rect?: { at: Readonly<Point>; size: Readonly<Point> };
  polygon?: readonly Readonly<Point>[];
  layers?: readonly string[];
  no?: Partial<Forbidden>;
}

export type Rule = "allowed" | "not_allowed";

export interface RuleAreaOp {
  op: "rule_area";
  name?: string;
  layers?: readonly string[];
  rules?: { tracks?: Rule; vias?: Rule; pads?: Rule; copperpour?: Rule; footprints?: Rule };
  points?: readonly Readonly<Point>[];
  /** A footprint's courtyard. */
  around?: { ref: string; margin?: number };
  /** A pad, such as J1.1. */
  under?: { pad: string; margin?: number; layers?: readonly string[] };
}

export interface RuleAreaDeleteOp {
  op: "rule_area_delete";
  /** Its uuid or name. */
  area: string;
}

export interface MountingHoleOp {
  op: "mounting_hole";
  ref: string;
  at: Readonly<Point>;
  /** "Library:Name". */
  footprint: string;
  /** The library footprint's text. */
  libText: string;
  /** The keepout's radius. */
  keepout: number;
}

export interface TrackOp {
  op: "track";
  net: string;
  segments: readonly TrackSegment[];
}

export interface ViaOp {
  op: "via";
  net: string;
  at: Readonly<Point>;
  size: number;
  drill: number;
}

export interface ZoneOp extends ZoneSpec {
  op: "zone";
  layers?: readonly string[];
}

export interface ZoneEditOp {
  op: "zone_edit";
  zone: string;
  set?: Partial<Pick<ZoneSpec, "priority" | "clearance" | "connect" | "minWidth" | "thermal" | "name">>;
  /** The corners of a hole to cut into it. */
  cut?: readonly Readonly<Point>[];
}

export interface ZoneDeleteOp {
  op: "zone_delete";
  zone: string;
}

export interface RemoveOp {
  op: "remove";
  uuids: readonly string[];
}

export interface SegmentOp {
  op: "segment";
  uuid: string;
  start: Readonly<Point>;
  end: Readonly<Point>;
}

export interface ExtendOp {
  op: "extend";
  net: string;
  /** Where the open end is now. */
  end: Readonly<Point>;
  /** Negative shortens. */
  by: number;
}

export interface StackupOp {
  op: "stackup";
  /** How many copper layers the board gets. */
  count: number;
  /** From the top copper to the bottom copper. */
  plies: readonly StackupPly[];
  /** What the plies are, in brackets behind their sum: "JLC0216, sold as 1.6 mm". */
  known?: string;
  /** What becomes of items on copper layers that go. */
  onRemoved?: "delete" | { move: string };
  /** The libraries' texts of the footprints that have keepouts, by id. */
  libraries?: ReadonlyMap<string, string>;
}

export interface StackupPly {
  /** "copper", or a dielectric: "core" or "prepreg". */
  kind: string;
  thickness: number;
  material?: string;
  er?: number;
  lossTangent?: number;
}

export type BoardItemOp =
  | MoveFootprintOp
  | RotateOp
  | FlipOp
  | PlaceFootprintOp
  | LockOp
  | OutlineOp
  | KeepoutOp
  | RuleAreaOp
  | RuleAreaDeleteOp
  | MountingHoleOp
  | TrackOp
  | ViaOp
  | ZoneOp
  | ZoneEditOp
  | ZoneDeleteOp
  | RemoveOp
  | SegmentOp
  | ExtendOp
  | StackupOp;

/** One promise about the board as KiCad reads it after an edit. */
export type BoardExpectation =
  | {
      kind: "footprint";
      ref: string;
      /** Its library id. */
      footprint: string;
      at: [x: number, y: number];
      angle: number;
      side: "front" | "back";
    }
  | {
      kind: "pad-net";
      ref: string;
      pad: string;
      /** Null for no net. */
      net: string | null;
    };

export interface BoardItemsOptions {
  uuid?: () => string;
  /** The text of the project file, which sets the width of the board's outline. */
  project?: string;
}

export interface BoardItemsResult {
  board: BoardFile;
  text: string;
  summary: string[];
  expect: BoardExpectation[];
  /** The extent of the board's outline. */
  outline: Box | null;
  /** Whether copper may have changed, so that zones need filling again. */
  copper: boolean;
  warnings: string[];
}
