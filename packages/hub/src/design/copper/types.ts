// What copper operations work from and answer. Lengths are in mm, in board coordinates.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { Coupled, ViaSize } from "@gavrovesk/kicad/route";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import type { Point } from "@gavrovesk/protocol/point";
import type { BoardPlan } from "../../layout/boardplan.js";
import type { Branch } from "../../layout/checks/routing/branch.js";
import type { ClassRow } from "../../layout/model.js";

/** How a net's copper is drawn: by its row of the layout plan, else by its KiCad class. */
export interface NetGeometry {
  /** The row's kind and the row itself; null for a net that no row lists. */
  kind: ClassKind | null;
  row: ClassRow | null;
  width: number;
  clearance: number;
  via: ViaSize;
  pair: { width: number; gap: number } | null;
  /** What it keeps from the other net of its pair, where KiCad lets that be less than its clearance. */
  coupled?: Coupled;
  /** Whether the row has an impedance target, so that nobody may draw the net wider or narrower. */
  controlled: boolean;
  /** The supply behind a fuse or the like by which a net is drawn that no row lists. */
  like?: string;
}

export interface CopperSettings {
  /** Null stands for copper without a net, which follows the Default class. */
  geometry(net: string | null): NetGeometry;
  /** From copper to the board's edge. */
  edge: number;
  /** From copper to a hole. */
  hole: number;
  /** Between the walls of two holes. */
  holeToHole: number;
  /** The board's narrowest track. */
  minWidth: number;
  /** By its currents a branch of a heavy net may be thinner than its class; without it, none may. */
  layout?: BoardPlan;
}

/** A track thinner than its class, which only what can flow there allows: that is known once the whole edit is drawn. */
export interface ThinTrack extends Branch {
  /** What there is to say of it otherwise. */
  refusal: string;
}

/** What KiCad must read of the copper once the board is saved. */
export type CopperExpectation =
  | { kind: "segment"; net: string; layer: string; from: Point; to: Point; width: number }
  | { kind: "via"; net: string; at: Point; size: number; drill: number }
  | {
      kind: "gone";
      /** Empty for copper without a net. */
      net: string;
      what: "segment" | "via";
      /** Segments only. */
      layer?: string;
      from: Point;
      to: Point;
      /** How many other items lie exactly there. */
      left: number;
    };

/** What copper operations did. */
export interface CopperPlan {
  text: string;
  /** The same text, read already: what comes next need not read it again. */
  board: BoardFile;
  expect: CopperExpectation[];
  /** A line for each thing done. */
  summary: string[];
  warnings: string[];
  /** The nets whose copper changed. */
  nets: Set<string>;
  /** Tracks and vias written; stitching vias count apart. */
  segments: number;
  vias: number;
  stitched: number;
  /** Zones made, changed or deleted. */
  zones: number;
  layers: Set<string>;
  /** Of the tracks written, by net. */
  length: Map<string, number>;
  removed: { segments: number; vias: number };
  /** To be judged by `thinFaults` on the board with all of the edit. */
  thin: ThinTrack[];
}
