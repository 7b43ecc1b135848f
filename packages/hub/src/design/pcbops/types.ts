// The operations of `pcb_edit` as `parsePcbOps` passes them on. Lengths are mm in board coordinates, angles degrees;
// a pad is named REF.PIN. A field of type `never` is one that an agent may give in place of another.

import type { Rule, ZoneEditOp as ZoneChange } from "@gavrovesk/kicad/pcbops";
import type { RouteLeg, ViaSize } from "@gavrovesk/kicad/route";
import type { Point } from "@gavrovesk/protocol/point";
import type { EdgeSide } from "../../layout/edges.js";
import type { BoardSide } from "../../layout/model.js";

/** What becomes of the copper on the pads of a part that moves; without it the part stays. */
export type Tracks = "refuse" | "remove" | "leave";

export type AreaShape =
  { rect: { at: Point; size: Point }; polygon?: undefined } | { polygon: Point[]; rect?: undefined };

/** All operations, by what they do. `table.ts` has a row for each. */
export interface OpsByKind {
  /** Writes the project file, not the board. */
  project: NetclassesOp;
  /** Changes the board's set-up, or parts that stay where they are. */
  board:
    | SyncOp
    | StackupOp
    | OutlineOp
    | MountingHoleOp
    | KeepoutOp
    | RuleAreaOp
    | { op: "rule_area_delete"; area: string }
    | { op: "lock"; refs: string[] };
  /** Moves the part of its `ref`, or those of its `refs`: not one that the person fixed for fit. */
  part: PlaceOp | MoveOp | RotateOp | FlipOp | EdgeOp | PlaceNearOp | PlaceInOp;
  parts: AlignOp | DistributeOp;
  /** Draws or removes copper. */
  copper: TrackOp | PairOp | ConnectOp | ViaOp | StitchOp | ExtendOp | RemoveCopperOp | CleanupOp;
  /** Copper, too: draws, changes or deletes a zone. */
  zone: ZoneOp | ZoneEditOp | ZoneDeleteOp;
  /** Works on a whole region or routing step; the hub puts plainer operations in its place. A call has at most one. */
  whole: PlaceBlockOp | ReplicateOp | ReplicateCopperOp | RouteStepOp;
}

export type OpKind = keyof OpsByKind;
export type PcbOp = OpsByKind[OpKind];

/** What `copperOps` carries out. */
export type CopperOp = OpsByKind["copper" | "zone"];
/** What `itemOps` turns into changes of the board. */
export type ItemOp = OpsByKind["project" | "board" | "part" | "parts"];

// Setting a board up

export interface SyncOp {
  op: "sync";
}

export interface NetclassesOp {
  op: "netclasses";
  /** Rows of the layout's class table; all without them. */
  classes?: string[];
}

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

interface PlacingOp {
  ref: string;
  tracks?: Tracks;
  reason?: string;
  /** Whether it stands for one part of a whole block, whose place nobody named. */
  arranged?: boolean;
}

export interface PlaceOp extends PlacingOp {
  op: "place";
  at?: Point;
  rotation?: number;
  side?: BoardSide;
  /** Only from repeating a copy: the counterpart, whose reference's place on the silkscreen is repeated too. */
  fieldsLike?: string;
}

export interface MoveOp extends PlacingOp {
  op: "move";
  by: Point;
}

export interface RotateOp extends PlacingOp {
  op: "rotate";
  angle: number;
  any?: unknown;
}

export interface FlipOp extends PlacingOp {
  op: "flip";
  /** Only from the step that did it: the side that the part came to, where it then stays. */
  to?: BoardSide;
}

export interface EdgeOp extends PlacingOp {
  op: "edge";
  edge: EdgeSide;
  along: number;
  inset: number;
  rotation?: number;
}

export interface PlaceNearOp extends PlacingOp {
  op: "place_near";
  anchor: string;
  gap?: number;
  side?: "n" | "e" | "s" | "w" | "auto";
  /**
   * Only from the placement of a block: its region, parts that are not in the way, the nets that its lines may not
   * cross, and whether its other end belongs as near to the same part.
   */
  within?: BoxValues;
  ignore?: string[];
  feeds?: string[];
  both?: boolean;
}

type BoxValues = [x1: number, y1: number, x2: number, y2: number];

/** Only from the placement of a block: into a region, the pins near to where their nets go. */
export interface PlaceInOp extends PlacingOp {
  op: "place_in";
  within: BoxValues;
  /** Each to a point, or to the free room in front of another part's pin (U3.7), wherever that is by then. */
  pulls: { pin: string; from?: Point; to: Point | string; w: number; straight?: boolean }[];
  ignore: string[];
  /** To all other parts, as far as the region has room. */
  gap?: number;
  /** The gap that the block keeps from the parts of others. */
  channel?: { gap: number; own: string[] };
  /** Keeps out of the short lines between others, and out of those that spread from fine-pitch pins. */
  offLines?: boolean;
  /** The nets of antennas' feeds, which nothing may cross. */
  feeds?: string[];
}

interface ArrangeOp {
  refs: string[];
  axis: "x" | "y";
  tracks?: Tracks;
}

export interface AlignOp extends ArrangeOp {
  op: "align";
  to?: number | "first";
}

export interface DistributeOp extends ArrangeOp {
  op: "distribute";
  pitch?: number;
}

// Whole regions and routing steps

export interface PlaceBlockOp {
  op: "place_block";
  region: string;
  /** Parts that are placed anew though they were put where they are for a reason. */
  also?: string[];
  tracks?: Tracks;
}

/** Left out, `to` stands for every other copy. */
export interface ReplicateOp {
  op: "replicate";
  from: string;
  to?: string[];
  tracks?: Tracks;
}

export interface ReplicateCopperOp {
  op: "replicate_copper";
  from: string;
  to?: string[];
}

/** Of a recorded step, the active one by default, or of these nets. */
export interface RouteStepOp {
  op: "route_step";
  step?: string;
  nets?: string[];
  layers?: string[];
  viaBudget?: number;
  /** A pad, and those to join to it by ways of their own, before the others. */
  first?: string[];
}

// Copper

interface GroupedOp {
  /** A net group or a routing step. */
  group?: string;
}

export interface ZoneOp extends GroupedOp {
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

export interface ZoneEditOp extends GroupedOp {
  op: "zone_edit";
  zone: string;
  cut?: AreaShape;
  set?: ZoneChange["set"];
}

export interface ZoneDeleteOp extends GroupedOp {
  op: "zone_delete";
  zone: string;
}

export type TrackLeg = RouteLeg;

export interface TrackOp extends GroupedOp {
  op: "track";
  net: string;
  path: TrackLeg[];
  /** With `points`, a path of one leg. */
  layer?: never;
  points?: never;
  from?: string;
  /** A pad, "via" or "zone". */
  to?: string;
  width?: number;
  any?: unknown;
  /** Whether the step router found it, so that a later step may move it. */
  routed?: boolean;
  /** Whether it repeats a track of another copy, of which it keeps the width. */
  repeated?: boolean;
}

export interface PairOp extends GroupedOp {
  op: "pair";
  /** P first, as everywhere. */
  nets: [string, string];
  layer: string;
  center: Point[];
  centre?: never;
  from?: [string, string];
  to?: [string, string];
  width?: number;
  gap?: number;
  /** Only from the router, which has settled whether its tracks neck in front of fine pins. */
  necked?: boolean;
}

export interface ConnectOp extends GroupedOp {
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

export interface ViaOp extends GroupedOp {
  op: "via";
  net: string;
  at?: Point;
  near?: string;
  within?: number;
  stub?: unknown;
  /** Of its track to the pad, if not the net's. */
  width?: number;
  size?: ViaSize;
}

export interface StitchOp extends GroupedOp {
  op: "stitch";
  net: string;
  along?: { net: string; offset: number; pitch: number };
  area?: Point[];
  pitch?: number;
  size?: ViaSize;
}

export interface ExtendOp extends GroupedOp {
  op: "extend";
  net: string;
  end?: Point;
  by: number;
}

interface ClearingOp extends GroupedOp {
  net?: string;
  /** The nets of the group, once they are looked up. */
  groupNets?: string[];
}

export interface RemoveCopperOp extends ClearingOp {
  op: "remove_copper";
  between?: [string, string];
  near?: string;
  at?: Point;
  r?: number;
  box?: BoxValues;
  /** Never from an agent: just these items go, those in the router's way or those that a part leaves behind. */
  uuids?: readonly string[];
}

export interface CleanupOp extends ClearingOp {
  op: "cleanup";
  /**
   * Only what the router drew under wider tracks, what of its tracks goes on past the last copper that leaves them, or
   * where they join the middle of others, which are parted there.
   */
  routed?: "overlaid" | "overlong" | "parted";
}
