// A board or sheet, read and ready to be painted, and what lies under a point of it.

import type { Box } from "@gavrovesk/protocol/box";
import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import { parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import { boardScene } from "./board.js";
import { BoxTree } from "./boxtree.js";
import { distanceToPath, type Path } from "./geometry.js";
import type { Layer } from "./layer.js";
import { numberNets } from "./numbernets.js";
import { ALONE } from "./page.js";
import { sheetScene } from "./sheet.js";

export interface BoardLayer {
  /** KiCad's canonical name, such as "In2.Cu". */
  name: string;
  /** What the person calls it, where the board gives it a name of its own. */
  label?: string;
  color: string;
}

/** What the page needs to know of a scene. */
export interface Outline {
  background: string;
  page: Box;
  /** Round what is on Edge.Cuts, all footprints and dimensions; absent when that has no width or height. */
  board?: Box;
  /** A board's layers in the order of KiCad's layer list. */
  layers: BoardLayer[];
}

/** What a click can hit. */
export interface Candidate {
  /** The item's uuid; empty when it has none. */
  id: string;
  box: Box;
}

export interface Target extends Candidate {
  /** Of a track or via, whose box says too little: its middle line, its width and its copper layers' bits. */
  track?: { path: Path; width: number; copper: number };
}

export interface Scene {
  outline: Outline;
  /** The lowest first. */
  layers: Layer[];
  /** The same with another copper layer than the front on top, by its name. */
  raised: ReadonlyMap<string, Layer[]>;
  /** The copper layers' names; each has the bit of its place here. */
  copper: string[];
  /** The nets' numbers by name. */
  nets: Map<string, number>;
  targets: Target[];
}

/** Throws for a text whose brackets are broken. What it does not know it passes over. */
export function readScene(kind: TextKind, fileName: string, text: string, place = ALONE): Scene {
  const root = parseSexpr(kind === "pcb" ? numberNets(text) : text);
  if (!root) throw new Error("The file’s brackets do not match.");
  return kind === "pcb" ? boardScene(root, fileName) : sheetScene(root, fileName, place);
}

/** The bits of the copper layers that are not hidden. */
export const shownCopper = (scene: Scene, hidden: readonly string[]): number =>
  scene.copper.reduce((bits, name, i) => (hidden.includes(name) ? bits : bits | (1 << i)), 0);

const trees = new WeakMap<Scene, BoxTree>();

/** The footprints, symbols, sheets, and the tracks and vias on shown layers, that lie at a point. */
export function candidatesAt(scene: Scene, x: number, y: number, hidden: readonly string[]): Candidate[] {
  let tree = trees.get(scene);
  if (!tree) {
    tree = new BoxTree(new Float32Array(scene.targets.flatMap(({ box }) => [box.x1, box.y1, box.x2, box.y2])));
    trees.set(scene, tree);
  }
  const shown = shownCopper(scene, hidden);
  return Array.from(tree.search({ x1: x, y1: y, x2: x, y2: y }), (i) => scene.targets[i]!)
    .filter(({ track }) => !track || (track.copper & shown && distanceToPath(track.path, x, y) <= track.width / 2))
    .map(({ id, box }) => ({ id, box }));
}
