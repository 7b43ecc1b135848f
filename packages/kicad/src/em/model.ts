// The record of an electromagnetic model cut out of a board, which the solver's process and the drawing over the board
// both read. It is hashed as JSON: write its fields in the order in which they stand here. Board
// points have y downward, model points upward, with the origin at the region's centre and z 0 at the
// copper of the feed or the antenna.

import type { Box } from "@gavrovesk/protocol/box";
import type { FailureCode } from "@gavrovesk/protocol/failure";
import type { Point } from "@gavrovesk/protocol/point";
import { round3, round6 } from "@gavrovesk/protocol/rounding";
import type { Ring } from "../polyclip.js";

export interface EmFeedModel {
  schema: typeof EM_SCHEMA;
  kind: "feed";
  net: string;
  /** The end pads' names, port 1's first. */
  ends: [string, string];
  /** On the board. */
  origin: Point;
  /** On the board. */
  region: Box;
  /** The outline of what is modelled, with sides parallel to the axes; absent where that is the whole region. */
  walls?: Ring;
  /** The modelled part of the board. */
  footprint: Ring;
  /** The copper layers that are drawn, the highest first. */
  layers: EmLayer[];
  /** The highest first. */
  plies: EmPly[];
  /** A ground layer that stands as a whole conducting plane. */
  floor: EmLayer | null;
  air: { above: number; below: number };
  copper: EmShape[];
  vias: EmBarrel[];
  ports: [EmPort, EmPort];
  /** The feed's tracks from port 1 to port 2. */
  feed: { layer: string; pts: Point[]; width: number }[];
  pads: { name: string; at: Point; size: number }[];
  mesh: EmMesh;
  band: EmBand;
  /** Where the field is sampled, in Hz. */
  field: { f: number };
  notes: string[];
  /** What the model leaves out, with the reasons, and the same in short. */
  left: string[];
  leftOut: string[];
  stats: EmStats & { length: number; width: number };
}

export interface EmAntennaModel {
  schema: typeof EM_SCHEMA;
  kind: "antenna";
  antenna: { footprint: string } | { net: string };
  /** The feed pad's name. */
  feed: string;
  origin: Point;
  region: Box;
  footprint: Ring;
  layers: EmLayer[];
  plies: EmPly[];
  /** The air round the board; its faces absorb. */
  box: Box & { z1: number; z2: number; clearance: number };
  copper: EmShape[];
  vias: EmBarrel[];
  ports: [EmPort];
  /** The antenna's own copper reaches so far. */
  extent: Box;
  /** Other copper within the extent: its area in mm² and its share. */
  keepout: { layer: string; area: number; share: number }[];
  /** Set when the parts of a matching network are left out. */
  match?: { omit: string[]; port: string; net: string; dropped: string[] };
  /** The open end of an antenna drawn in tracks, and by how much it may change. */
  arm: {
    tip: Point;
    along: Point;
    length: number;
    width: number;
    changed: number;
    reach: { shorten: number; lengthen: number };
  } | null;
  mesh: EmMesh;
  band: EmBand;
  /** Where the far field is computed, in Hz. */
  farfield: { f: number };
  notes: string[];
  left: string[];
  leftOut: string[];
  stats: EmStats & { area: number };
}

export type EmModel = EmFeedModel | EmAntennaModel;

export interface EmLayer {
  name: string;
  z: number;
}

export interface EmPly {
  name: string;
  top: number;
  bottom: number;
  er: number;
  tand: number;
}

/** "signal" is the feed's or the antenna's own copper. */
export type EmRole = "signal" | "ground" | "other";

export interface EmShape {
  layer: string;
  net: string | null;
  role: EmRole;
  /** What it was cut from: "track", a pad's name, "zone GND" and the like. */
  source: string;
  outer: Ring;
  holes: Ring[];
}

/** A via or a plated hole. */
export interface EmBarrel {
  at: Point;
  radius: number;
  top: number;
  bottom: number;
  net: string | null;
  role: EmRole;
  source: string;
}

/** A vertical sheet on a pad's edge, from the pad's copper to the ground below or above it. */
export interface EmPort {
  name: string;
  pad: string;
  at: Point;
  along: Point;
  width: number;
  top: number;
  bottom: number;
  ohms: number;
  /** Ground in the port's plane, which it stands on: from its bottom up to here. */
  wall?: { top: number; width: number };
  /** Ground in the port's plane, on which it stands if there is none below: from its bottom to here, so far along the
   * port from its middle, and at its ends up to the ground beside the port. */
  strap?: { top: number; from: number; to: number };
}

/** In Hz. */
export interface EmBand {
  start: number;
  stop: number;
  points: number;
}

export interface EmStats {
  shapes: number;
  vertices: number;
  /** Before clipping and simplifying. */
  verticesBefore: number;
  vias: number;
}

/** The mesher's sizes, in mm. */
export interface EmMesh {
  signal: number;
  /** On the other copper. */
  copper: number;
  port: number;
  max: number;
  /**
   * Of the shortest wavelength. This and what follows are an antenna model's, but for `edge`
   * and `near`: a coplanar feed's.
   */
  air?: number;
  edge?: number;
  /** Of a feed: how far from its edges `copper` holds. From there on the sizes grow to `max`. */
  reach?: number;
  copperEdge?: number;
  /**
   * How far round the antenna the mesh is refined, and to what sizes: the plies, other copper's
   * edges and its faces; 0 leaves it.
   */
  near?: number;
  nearPly?: number;
  nearEdge?: number;
  nearFace?: number;
}

export const EM_SCHEMA = "gavrovesk.em/1";

/** A model that can't be built; the message is for the person or the agent. */
export class EmModelError extends Error {
  override name = "EmModelError";

  constructor(
    message: string,
    readonly code?: FailureCode,
  ) {
    super(message);
  }
}

// Mesh sizes

export const EM_MESH: Readonly<EmMesh> = { signal: 0.18, copper: 0.5, port: 0.09, max: 1.5 };
export const EM_MESH_FINE: Readonly<EmMesh> = { signal: 0.12, copper: 0.4, port: 0.06, max: 1.2 };
/** The finer of a feed's two meshes: as much finer than its coarser one as `EM_MESH_FINE` is than `EM_MESH`. */
export const feedFineMesh = (mesh: Readonly<EmMesh>): EmMesh => {
  const finer = (size: "signal" | "copper" | "port" | "max") =>
    round3((mesh[size] * EM_MESH_FINE[size]) / EM_MESH[size]);
  const edge = mesh.edge !== undefined && { edge: round3((mesh.edge * EM_MESH_FINE.copper) / EM_MESH.copper) };
  return { ...mesh, signal: finer("signal"), copper: finer("copper"), port: finer("port"), max: finer("max"), ...edge };
};
export const EM_ANTENNA_MESH: Readonly<Required<Omit<EmMesh, "reach">>> = {
  signal: 0.5,
  copper: 7,
  port: 0.08,
  max: 7,
  air: 1 / 6,
  edge: 0.2,
  copperEdge: 0,
  near: 3,
  nearPly: 1.5,
  nearEdge: 0.3,
  nearFace: 0,
};
export const EM_ANTENNA_REFINE = 0.7;

/**
 * What `EM_ANTENNA_MESH` has on the antenna and along edges is for waves up to so long, in
 * quarters, and copper so wide; in mm.
 */
const FINE_FOR = { quarter: 37.5, width: 0.4 };
const COARSEST = 2;

/**
 * Away from the antenna an eighth of a wave in the board will do: the plies between poured grounds are thin, and with
 * smaller steps a board of four layers takes more memory than a laptop has. An antenna for longer waves has far more
 * edge, which is most of its mesh, and bears larger steps there as long as its copper is wide beside them.
 */
export function antennaMesh(highest: number, width: number): EmMesh {
  const far = round3(quarterWave(highest) / 4);
  const nearPly = Math.min(EM_ANTENNA_MESH.nearPly, round3(quarterWave(highest) / 18));
  const larger = Math.min(quarterWave(highest) / FINE_FOR.quarter, width / FINE_FOR.width, COARSEST);
  const [signal, edge, nearEdge] = (["signal", "edge", "nearEdge"] as const).map((size) =>
    round3(EM_ANTENNA_MESH[size] * Math.max(larger, 1)),
  ) as [number, number, number];
  return { ...EM_ANTENNA_MESH, signal, edge, nearEdge, copper: far, max: far, nearPly };
}

/** The finer of an antenna's two meshes. */
export function antennaFineMesh(mesh: Readonly<EmMesh>, factor = EM_ANTENNA_REFINE): EmMesh {
  const fine: EmMesh = { ...mesh };
  for (const size of ["signal", "port", "edge", "nearEdge", "nearFace"] as const) {
    const value = mesh[size];
    if (value !== undefined) fine[size] = r6(value * factor);
  }
  return fine;
}

// Numbers and texts

/** To a nanometre, halves up, without a negative zero. */
export const r6 = (v: number): number => round6(v) + 0;

/** A number in a message. */
export const fmt = (v: number): string => String(round3(v) + 0);

/** A model point on the board. */
export const emToBoard = ({ origin }: Pick<EmModel, "origin">, [x, y]: Point): Point => [
  r6(x + origin[0]),
  r6(origin[1] - y),
];

const LIGHT_SPEED = 299_792_458;

/** A quarter of the wavelength in air, in mm. */
export const quarterWave = (hertz: number): number => (LIGHT_SPEED / hertz / 4) * 1000;

/** Something that a model leaves out, in short, and the reason, which begins with ": " or " (". */
export type Left = [short: string, reason?: string];

export const CUT_OUTS: Left = ["Cut-outs in the board"];

export const leftText = ([short, reason = ""]: Left): string => short + reason;
