// What can be told of a library's footprint from its text and its name.

import { atoms, child, children, parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";

/** In mm, as KiCad's names say it: "QFN-24-1EP_4x4mm_P0.5mm". */
export interface PackageSize {
  pitch: number | null;
  bodyW: number | null;
  bodyH: number | null;
}

export interface FootprintScan extends PackageSize {
  name: string;
  description: string;
  tags: string;
  /** How many different pad numbers it has. */
  pads: number;
  smd: boolean;
  tht: boolean;
  /** The paths of its 3D models, as written. */
  models: string[];
}

/** Null for a text that is no footprint. */
export function scanFootprint(text: string, fallbackName: string): FootprintScan | null {
  const root = parseSexpr(text);
  if (root?.name !== "footprint" && root?.name !== "module") return null;
  const name = atoms(root)[0] ?? fallbackName;
  const pads = children(root, "pad").map(atoms);
  return {
    name,
    description: atoms(child(root, "descr"))[0] ?? "",
    tags: atoms(child(root, "tags"))[0] ?? "",
    pads: new Set(pads.flatMap(([number]) => number || [])).size,
    smd: pads.some(([, type]) => type === "smd"),
    tht: pads.some(([, type]) => type === "thru_hole"),
    ...packageOf(name),
    models: children(root, "model").flatMap((model) => atoms(model)[0] || []),
  };
}

export function packageOf(name: string): PackageSize {
  const [, pitch] = /_P(\d+(?:\.\d+)?)mm/.exec(name) ?? [];
  const [, width, height] = /_(\d+(?:\.\d+)?)x(\d+(?:\.\d+)?)(?:x\d+(?:\.\d+)?)?mm/.exec(name) ?? [];
  const mm = (text: string | undefined) => (text === undefined ? null : Number(text));
  return { pitch: mm(pitch), bodyW: mm(width), bodyH: mm(height) };
}
