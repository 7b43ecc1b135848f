// The operations of `pcb_edit` as `parsePcbOps` passes them on. Lengths are mm in board coordinates, angles degrees;
// a pad is named REF.PIN.

import type { Rule } from "@gavrovesk/kicad/pcbops";
import type { ViaSize } from "@gavrovesk/kicad/route";
import type { Point } from "@gavrovesk/protocol/point";
import type { EdgeSide } from "../../layout/edges.js";
import type { BoardSide } from "../../layout/model.js";

/** What becomes of the copper on the pads of a part that moves; without it the part stays. */
export type Tracks = "refuse" | "remove" | "leave";

export type AreaShape =
  { rect: { at: Point; size: Point }; polygon?: undefined } | { polygon: Point[]; rect?: undefined };

// Setting a board up

export interface StackupOp {
  op: "stackup";
  count: number;
  template?: string;
  onRemoved?: "delete" | { move: string };
  /** The fab's id. */
  fab?: string;
}

export interface OutlineOp {
  op: "outline";
  polygon?: Point[];
  shape?: "rect" | "rounded";
  size?: Point;
  origin?: Point;
  radius?: number;
}

export type HoleSize = "M2" | "M2.5" | "M3" | "M4";

export interface MountingHoleOp {
  op: "mounting_hole";
  at: Point;
  size: HoleSize;
  ref?: string;
}

export interface KeepoutOp {
  op: "keepout";
  id: string;
  circle?: { at: Point; r: number };
  rect?: { at: Point; size: Point };
  polygon?: Point[];
  layers?: string[];
  no?: Partial<Record<"tracks" | "vias" | "pads" | "pour" | "footprints", boolean>>;
}

export interface RuleAreaOp {
  op: "rule_area";
  layers?: string[];
  name?: string;
  rules?: Partial<Record<"tracks" | "vias" | "pads" | "copperpour" | "footprints", Rule>>;
  points?: Point[];
  around?: { ref: string; margin?: number };
  under?: { pad: string; margin?: number; layers?: string[] };
}

// Placing parts

export interface PlacingOp {
  ref: string;
  tracks?: Tracks;
  reason?: string;
}

export interface PlaceOp extends PlacingOp {
  op: "place";
  at?: Point;
  rotation?: number;
  side?: BoardSide;
  /** Only from repeating a copy: the counterpart, whose reference's place on the silkscreen is repeated too. */
  fieldsLike?: string;
}

export interface PlaceNearOp extends PlacingOp {
  op: "place_near";
  anchor: string;
  gap?: number;
  side?: "n" | "e" | "s" | "w" | "auto";
  /** Only from the placement of a block: its region, and parts that are not in the way. */
  within?: BoxValues;
  ignore?: string[];
}

type BoxValues = [x1: number, y1: number, x2: number, y2: number];

/** Only from the placement of a block: into a region, the pins near to where their nets go. */
export interface PlaceInOp extends PlacingOp {
  op: "place_in";
  within: BoxValues;
  pulls: { pin: string; to: Point; w: number }[];
  ignore: string[];
  /** The gap that the block keeps from the parts of others. */
  channel?: { gap: number; own: string[] };
}

interface ArrangeOp {
  refs: string[];
  axis: "x" | "y";
  tracks?: Tracks;
}

/** What `itemOps` turns into changes of the board. */
export type ItemOp =
  | { op: "sync" }
  | { op: "netclasses"; classes?: string[] }
  | StackupOp
  | OutlineOp
  | MountingHoleOp
  | KeepoutOp
  | RuleAreaOp
  | { op: "rule_area_delete"; area: string }
  | { op: "lock"; refs: string[] }
  | PlaceOp
  | (PlacingOp & { op: "move"; by: Point })
  | (PlacingOp & { op: "rotate"; angle: number; any?: unknown })
  | (PlacingOp & { op: "flip" })
  | (PlacingOp & { op: "edge"; edge: EdgeSide; along: number; inset: number; rotation?: number })
  | PlaceNearOp
  | PlaceInOp
  | (ArrangeOp & { op: "align"; to?: number | "first" })
  | (ArrangeOp & { op: "distribute"; pitch?: number });

// Copper

export interface ZoneOp {
  op: "zone";
  net: string;
  layers: string[];
  outline: "board" | AreaShape;
  name: string;
  priority?: number;
  clearance?: number;
  minWidth?: number;
  connect?: "thermal" | "solid";
  thermal?: { gap: number; spoke: number };
}

export interface ZoneEditOp {
  op: "zone_edit";
  zone: string;
  cut?: AreaShape;
  set?: Record<string, unknown>;
}

export type TrackLeg = { via: Point } | { layer: string; points: Point[] };

export interface TrackOp {
  op: "track";
  net: string;
  path: TrackLeg[];
  from?: string;
  /** A pad, "via" or "zone". */
  to?: string;
  width?: number;
  any?: unknown;
}

export interface PairOp {
  op: "pair";
  /** P first, as everywhere. */
  nets: [string, string];
  layer: string;
  center: Point[];
  from?: [string, string];
  to?: [string, string];
  width?: number;
  gap?: number;
}

export interface ConnectOp {
  op: "connect";
  net: string;
  /** A pad, or a via that is there already. */
  from: string | { via: Point };
  to: string | { via: Point };
  layer?: string;
  through?: Point[];
  corridor?: number;
  width?: number;
}

export interface ViaOp {
  op: "via";
  net: string;
  at?: Point;
  near?: string;
  within?: number;
  stub?: unknown;
  size?: ViaSize;
}

export interface StitchOp {
  op: "stitch";
  net: string;
  along?: { net: string; offset: number; pitch: number };
  area?: Point[];
  pitch?: number;
  size?: ViaSize;
}

export interface ExtendOp {
  op: "extend";
  net: string;
  end?: Point;
  by: number;
}

interface ClearingOp {
  net?: string;
  /** A net group or a routing step, and its nets once they are looked up. */
  group?: string;
  groupNets?: string[];
}

export interface RemoveCopperOp extends ClearingOp {
  op: "remove_copper";
  between?: [string, string];
  near?: string;
  at?: Point;
  r?: number;
  box?: BoxValues;
}

export interface CleanupOp extends ClearingOp {
  op: "cleanup";
}

/** What `copperOps` carries out. */
export type CopperOp =
  | ZoneOp
  | ZoneEditOp
  | { op: "zone_delete"; zone: string }
  | TrackOp
  | PairOp
  | ConnectOp
  | ViaOp
  | StitchOp
  | ExtendOp
  | RemoveCopperOp
  | CleanupOp;
