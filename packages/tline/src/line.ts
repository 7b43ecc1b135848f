// One line's cross-section as every model takes it, and the values that the models answer. Lengths are in mm and
// impedances in Ω throughout this package.

import type { LineFlag, LineStructure, LineValues, MaskCoat, Ply } from "@gavrovesk/protocol/impedance";

/** The wave impedance of free space. Several closed forms were fitted with 377, 60π or 30π instead, and keep those. */
export const ETA0 = 376.730313668;

export interface LineSection {
  structure: LineStructure;
  /** Of the track, or of each track of a pair. */
  w: number;
  /** Between a pair's tracks, edge to edge; null for a single line. */
  s: number | null;
  /** From the outer track edge to coplanar ground; null without any. */
  g: number | null;
  /** 0 is an infinitely thin strip. */
  t: number;
  /**
   * From the line outward: to an outer line's one plane, on whichever face it lies, or to an inner line's lower one.
   */
  below: Ply[];
  /** From the line outward; null for an outer line. */
  above: Ply[] | null;
  /** The εr beside the track, where its layer's copper is etched away. */
  fill: number;
  /** Null for an inner line. */
  mask: MaskCoat | null;
}

export interface SingleValues {
  z0: number;
  eeff: number;
  flags: LineFlag[];
}

/** Each impedance is that of one line of the pair. */
export interface ModeValues {
  zOdd: number;
  zEven: number;
  eeffOdd: number;
  eeffEven: number;
  flags: LineFlag[];
}

/** One line in one mode. */
export interface Mode {
  z: number;
  eeff: number;
}

export const thickness = (plies: readonly Ply[]): number => plies.reduce((sum, ply) => sum + ply.thickness, 0);

/** The εr of one slab that has the same plate capacitance as the plies in series. */
export const seriesEr = (plies: readonly Ply[]): number =>
  thickness(plies) / plies.reduce((sum, ply) => sum + ply.thickness / ply.er, 0);

export function single(z0: number, eeff: number): LineValues {
  return { z0, zdiff: null, zcm: null, zodd: null, zeven: null, eeff, eeffEven: null };
}

export function modes({ zOdd, zEven, eeffOdd, eeffEven }: Omit<ModeValues, "flags">): LineValues {
  return { z0: null, zdiff: 2 * zOdd, zcm: zEven / 2, zodd: zOdd, zeven: zEven, eeff: eeffOdd, eeffEven };
}

export function pairOf(odd: Mode, even: Mode, flags: LineFlag[] = []): ModeValues {
  return { zOdd: odd.z, zEven: even.z, eeffOdd: odd.eeff, eeffEven: even.eeff, flags };
}
