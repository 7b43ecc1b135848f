// What the step router takes and answers. Everything here crosses into a worker thread and back, so it is plain data.

import type { Point } from "@gavrovesk/protocol/point";
import type { CopperShape } from "../board.js";
import type { FilledArea } from "../route/areas.js";
import type { Placed } from "../route/obstacles.js";
import type { RouteLeg, ViaSize } from "../route/tracks.js";
import type { Stood } from "./stood.js";

export type { FilledArea };

/** One step of the routing plan. */
export interface RouteStepSpec {
  nets: readonly string[];
  /** In order of preference. */
  layers: readonly string[];
  /** By net, where its tracks run, if not on all of these: what makes room for a step keeps its own layers. */
  layersOf?: ReadonlyMap<string, readonly string[]>;
  /** Vias for each connection: none with 0, no limit with null. A connection may still need more. */
  viaBudget: number | null;
  /** The parts that the step serves; every part when empty. */
  refs: readonly string[];
  /** A pad, and others of its net that each get a way of their own from it, before all else. */
  first?: readonly string[];
  /** By `linkName`, those for which an earlier try found no way: they come next. */
  hard?: readonly string[];
  /** Those of the nets that were drawn before and make room: they are drawn again at all their pads. */
  moved?: readonly string[];
  /** Pads that other tracks have cut off from their planes: they are led there again, and nothing else is drawn. */
  cutOff?: readonly string[];
  /** Whether they still have their ways there, which tracks are about to close. */
  ahead?: boolean;
  geometry: ReadonlyMap<string, NetSize>;
  /** How many vias to the plane the current through a pad fills: 2.4 takes three. Through others flows little. */
  padVias?: ReadonlyMap<string, number>;
  /**
   * How many the most that can flow through a pad fills. Through one that is left out may flow all of its net's
   * current.
   */
  mostVias?: ReadonlyMap<string, number>;
  /** Pads that take little more than a supply's voltage, with those that each is to leave from: any for none. */
  taps?: ReadonlyMap<string, readonly string[]>;
  /** Those of them by which a current is measured: on a poured net, too, each is led to its shunt's own pad. */
  measuring?: ReadonlySet<string>;
  /** How wide the tracks to some of them are: these take no more than a signal does. */
  thin?: ReadonlyMap<string, number>;
  /** By net, the pads that only hang on a line with an impedance, as those of parts to ground: it runs on past them. */
  hanging?: ReadonlyMap<string, readonly string[]>;
  /** By net, how wide the tracks were that were taken off to be drawn again. */
  stood?: ReadonlyMap<string, Stood>;
  /** Which way each layer's tracks run: horizontally, vertically, or as they like. */
  direction: ReadonlyMap<string, "h" | "v" | null>;
  /** What a way's length counts times on some layers: those of planes, which long tracks would cut up. */
  dear?: ReadonlyMap<string, number>;
  /** Dear layers that count like others for some nets as long as these look for places: then who can leaves them. */
  through?: { layers: readonly string[]; nets: readonly string[] };
  cost: {
    /** Length added for each bend and each via, in mm. */
    bend: number;
    via: number;
    /** What running against a layer's direction multiplies a track's length by. */
    against: number;
  };
  pairs?: readonly PairSize[];
  /** The narrowest that a track may be in front of a narrower pad; without it, it keeps its width. */
  neck?: number;
  /** The most states that one search may look at. */
  budget?: number;
  /** When to take up nothing more, as `Date.now` tells it. */
  until?: number;
  /** With so many connections without a way the step is worth nothing, and ends: another try has drawn it as well. */
  lostAt?: number;
  /** By net, the ends of links that found no way: its pieces are linked elsewhere, if they can be. */
  blocked?: ReadonlyMap<string, readonly Ends[]>;
  /** Nets that an earlier try has cut apart: its ways go far round their fills, planes too. */
  spared?: readonly string[];
  /** Copper on the board that goes where a way needs its place, by its uuids. */
  yielding?: readonly string[];
  /** The ways by which pads of other nets drop to their planes, each by its uuids: they can be led there elsewhere. */
  drops?: readonly (readonly string[])[];
  /** What the step has on the board already, which may be drawn again in other ways. */
  earlier?: EarlierRoutes;
  /** What tracks go round, too: where the return currents of other nets flow, and what lies below their parts. */
  returns?: readonly FilledArea[];
  /** Where tracks go round copper that would disturb them. */
  quiet?: QuietPads;
  /** Where tracks go round the ground below others. */
  lines?: QuietLines;
  /** What keeps the step's copper off besides what stands on the board, though copper drawn by hand may be there. */
  fields?: readonly Placed[];
  /** What the step router finds on the board: the filled areas that tracks go round. */
  areas?: readonly FilledArea[];
}

export interface PairSize {
  nets: readonly [p: string, n: string];
  width: number;
  gap: number;
  /** How much longer one of its tracks may be than the other, in mm; any for none. */
  skew?: number;
  /** Whether it has no impedance to keep: then its tracks run singly where they find no way side by side. */
  mayPart?: boolean;
}

export interface QuietPads {
  /** The pads, as REF.PIN, whose tracks keep away. */
  ends: readonly string[];
  /** The nets that are quiet as a whole, from which the tracks of `from` keep away. */
  nets: readonly string[];
  /** From the copper of these nets. */
  from: readonly string[];
  /** In mm. */
  keep: number;
  /** By layer, the layers whose copper disturbs a track there. */
  heard: ReadonlyMap<string, readonly string[]>;
}

export interface QuietLines {
  /** A crystal's: what runs across below them brings noise into them, and cuts the way of their return current. */
  nets: readonly string[];
  /** Those that may: grounds. */
  also: readonly string[];
  /** By layer, those next to it. */
  next: ReadonlyMap<string, readonly string[]>;
}

export type Ends = readonly [from: Point, to: Point];

export interface EarlierRoutes {
  /** Those without a connection stay as they are. */
  routes: readonly RoutedConnection[];
  /** The uuids of all their tracks and vias. */
  copper: readonly string[];
}

export interface NetSize {
  width: number;
  /** For a pair's line: how wide it is beside the other, and where it runs by itself and has room for that. */
  paired?: number;
  via: ViaSize;
  /** How many vias carry the net's current from layer to layer: 1 unless given. */
  vias?: number;
  /** How wide the tracks to several vias for a pad's current are where there is room, the widest first. */
  dropWidths?: readonly number[];
  /** For a supply: its pins run to the capacitor beside them, and share the way that has to the plane. */
  decoupled?: boolean;
  /** How narrow such a track may be where nothing wider leads there directly. */
  pinWidth?: number;
  /** For a net with a heavy current: what can flow through its pads, in A by REF.PIN, and how wide that wants tracks. */
  branches?: { amps: ReadonlyMap<string, number>; widths: readonly BranchWidth[] };
  /** For a net with an impedance target or ESD parts, and for both of a pair: no track of theirs ends on another. */
  padsOnly?: boolean;
  /** The connectors by which a surge comes in, and the ESD parts that it is to meet before all others. */
  guarded?: { entries: readonly string[]; guards: readonly string[] };
}

/** So wide is a track through which no more than so much can flow, in mm and A; the least comes first. */
export interface BranchWidth {
  amps: number;
  width: number;
}

export interface ConnectionEnd {
  /** A pad as REF.PIN, or what a point is called. */
  name: string;
  /** What a track ends on there, if not in the middle of a pad; another part of a pad counts as a zone. */
  onto?: "via" | "zone";
  at: Point;
  shape?: CopperShape | undefined;
  /** The smaller size of its pad. */
  narrow?: number;
  layers: readonly string[];
}

/** One connection to search. */
export interface StepConnection {
  net: string;
  a: ConnectionEnd;
  /** Absent for a drop to the net's plane. */
  b?: ConnectionEnd | undefined;
  /** The straight way in mm; 0 for a drop to a plane that is everywhere. */
  length: number;
  /** What to drop to, if not any of the net's fills. */
  plane?: Plane;
  /** How many vias a drop takes for the current of its net: 1 unless given. */
  vias?: number;
  /** How wide the tracks to these are where there is room, the widest first. */
  dropWidths?: readonly number[];
  /** Routes that its way may cross, since they can be drawn again. */
  crossing?: readonly Crossing[];
  /** The same connection from vias that somebody drew for it, which is tried first. */
  meant?: StepConnection;
  /** A way to copper that leads to the net's plane and lies much nearer than that: it is tried first. */
  nearer?: StepConnection;
  /** The same connection as wide as tracks were that had joined its ends: the widest is tried first. */
  wider?: readonly StepConnection[];
  /**
   * From a chip's pin to its capacitor the same connection in some widths, each tried first as a short track on one
   * layer.
   */
  direct?: readonly StepConnection[];
  /**
   * Whether the via of a drop may stand closer to its net's pads than other copper does: it is
   * tried where no other place is.
   */
  isClose?: boolean;
  /** Whether it is drawn only where a short track on one layer does, and else its start drops to the plane. */
  orDrop?: boolean;
  /** The nearest pads that may lead it to its net's plane where it finds no way of its own. */
  beside?: readonly Pick<ConnectionEnd, "name" | "at">[];
  /** Places on other copper beside its pad that leads there: a via which stands there leaves none room. */
  landings?: readonly ConnectionEnd[];
  /** Nets whose copper is not in the way. */
  own?: readonly string[];
  /** Searched instead of the net's track width. */
  width?: number;
  /** How wide it may be at least for what can flow there, in mm, where its net's width finds no way. */
  thinner?: number;
  /** Whether tracks join its ends already, but are as thin as those to taps. */
  isThin?: boolean;
  /** Whether it measures a current, though it begins on other copper than the pin that does. */
  isMeasuring?: boolean;
  /** The direction in which the way leaves its start. */
  startDir?: number;
  /** The direction in which it arrives, when `minRun` is given. */
  endDir?: number;
  /** The least length of every straight run, in mm. */
  minRun?: number;
}

export interface Crossing {
  copper: readonly Placed[];
  /** How much longer a way counts where it crosses the route, a whole number below 250. */
  price: number;
}

/** The filled polygons of a net's zones, on every layer. */
export type Plane = readonly { layer: string; polygon: Point[] }[];

export type SearchResult =
  | {
      ok: true;
      path: RouteLeg[];
      length: number;
      vias: number;
      /** Where a drop's via goes. */
      drop?: Point;
      states: number;
    }
  | {
      ok: false;
      why: string;
      obstacles: string[];
      states: number;
      /** Its pad without copper on the step's layers. */
      offLayers?: string;
    };

export interface RoutedConnection {
  net: string;
  /** Where it is not the net's. */
  width?: number;
  from: string;
  /** Empty for a drop to the plane. */
  to: string;
  /** What its ends lie on, where that is no pad. */
  onto?: { from?: "via" | "zone"; to?: "via" | "zone" };
  path: RouteLeg[];
  /** In mm. */
  length: number;
  vias: number;
  /** Where a drop's via goes; none where the track ends in the plane's own layer. */
  drop?: Point;
  /** The ways to a drop's further vias, where the current of its net asks for several. */
  more?: { path: RouteLeg[]; drop: Point }[];
  /** The ways over further vias beside those where it changes layer, for the current of its net. */
  beside?: RouteLeg[][];
  /** How many vias the current asks for where it drops or changes layer, if there are fewer. */
  wanted?: number;
  /** Whether a surge meets vias or other parts on it before the line's ESD part. */
  exposed?: true;
  /**
   * The nets that leave it no way without vias where it has too few of them or is exposed, "" for what has none, and
   * their tracks and vias on the board, by their uuids.
   */
  closed?: { by: string[]; inWay: string[] };
  /** Where it has more vias than the step's budget: how much a way that keeps this would cut up which planes, in mm. */
  fewer?: { vias: number; inPlane: number; layers: string[] };
  /** What was searched, to draw it in another way; none for pairs. */
  connection?: StepConnection;
  /** On the first track of a pair. */
  pair?: {
    nets: [p: string, n: string];
    layer: string;
    centre: Point[];
    /** Both pads at each end, P's first. */
    from: [string, string];
    to: [string, string];
    /** Whether its tracks are narrower in front of fine pins. */
    necked?: boolean;
  };
  /** On the second track of a pair: the net of the first. */
  coupled?: string;
  /** Which of a pair's two tracks it is that run by themselves near their pads, or over a short way. */
  apart?: "first" | "second";
  /** How much of it does so, in mm. */
  single?: number;
  /**
   * On the first track of a pair that was to be coupled, but does better as two single connections: the other's net and
   * length, and how long they would be side by side, null for no way.
   */
  parted?: { other: string; length: number; coupled: number | null };
  /** On the first track of a pair's short link that goes far round: the pins that its short way would close. */
  closes?: string[];
  /**
   * On the first track of a pair: the ends of its nets' other link that it goes far round, as that would go round it.
   */
  across?: [from: string, to: string];
}

export interface FailedConnection {
  net: string;
  from: string;
  to: string;
  why: string;
  /** How wide a track was looked for, in mm. */
  width?: number;
  /** What lies in the way, five at most. */
  obstacles: string[];
  /** The step's time was over before all its ways were tried: why it is open is not known. */
  late?: true;
  /** Its pad without copper on the step's layers, where that is why. */
  offLayers?: string;
  /** Thin tracks join its ends: it is no open connection, and nothing makes room for it. */
  isThin?: true;
  /** The nets whose tracks close its way: with them elsewhere there is one past all pads. */
  closedBy?: string[];
  /** The tracks and vias on the board that its way would run across, by their uuids. */
  inWay?: string[];
  /**
   * Its pads out of which no track leads, and the nets whose tracks shut each in: for a track so wide on these layers, and
   * where it may have vias for such, in mm.
   */
  shut?: { pin: string; by: string[]; width: number; layers: string[]; via?: number }[];
  /** The parts without which there is a way. */
  without?: string[];
  /** That way: where the parts keep off it, it may stay. */
  past?: readonly Placed[];
  /** The net that its way would cut apart, and that a step which names it, too, joins again. */
  cuts?: string;
  /** Where it would begin and end, if its pieces may be linked elsewhere, too. */
  ends?: Ends;
}

export interface RouteStepResult {
  /** The tracks of pairs, then the other connections in their order of work. */
  routed: RoutedConnection[];
  /** The places of those earlier routes that are drawn in another way now, and are among the routed. */
  moved?: number[];
  failed: FailedConnection[];
  /** How many connections were taken up and drawn again. */
  ripped: number;
  /** How many states all searches looked at. */
  states: number;
}
