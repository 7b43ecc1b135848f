// One board file and what it holds. A `BoardFile` keeps the text and its tree and reads the rest from the tree each
// time it is asked, so take the footprints once when you need them several times. KiCad 9 boards refer to nets by the
// codes of a net table, KiCad 10 boards by name.

import type { Box } from "@gavrovesk/protocol/box";
import { atomsOf, type CstList, child, childrenOf, firstOf, glance, listsNamed, parseCst } from "../cst.js";
import { properties } from "../schematic.js";
import { numberOf } from "../util.js";
import { type Syntax, syntaxOf } from "../versions.js";
import { mentions } from "./find.js";
import { padExtent } from "./padshape.js";
import { type BoardLayers, canonicalLayers, copperLayers, onBoard } from "./units.js";

export interface BoardNet {
  code: number;
  name: string;
}

export interface FootprintInfo {
  /** Its list in the board's tree, for edits. */
  node: CstList;
  uuid: string;
  /** Library and footprint name, joined by a colon. */
  libId: string;
  reference: string;
  value: string;
  /** In mm. */
  at: [x: number, y: number];
  /** In degrees, counter-clockwise on screen. */
  angle: number;
  side: "front" | "back";
  locked: boolean;
  /** The path of the schematic symbol it belongs to. */
  path: string | undefined;
  /** Its fields by name. */
  properties: ReadonlyMap<string, string>;
  pads: PadInfo[];
}

export interface PadInfo {
  number: string;
  net: string | undefined;
  /** smd, thru_hole, np_thru_hole or connect. */
  type: string;
  shape: string;
  /** On the board, in mm. */
  at: [x: number, y: number];
  /** The pad's own turn on the board. KiCad writes it with the footprint's included. */
  angle: number;
  /** As its list has it: of a custom pad only that of its anchor, so measure to `box` instead. */
  size: [width: number, height: number];
  /** Round its copper as it lies on the board, in mm. */
  box: Box;
  /** Canonical names; wildcards such as *.Cu stay. */
  layers: string[];
  pinfunction?: string;
  pintype?: string;
}

/** A point where copper stops and may meet a pad. */
export interface CopperEnd {
  kind: "segment" | "arc" | "via";
  uuid: string;
  /** In mm. */
  at: [x: number, y: number];
  /** A track's one layer, or every copper layer that a via spans. */
  layers: string[];
  net: string | undefined;
  /** The track's width or the via's diameter, in mm. */
  width: number;
}

type NetTable = ReadonlyMap<number, string>;

export class BoardFile {
  readonly root: CstList;
  /** The board's own layer names, such as F.Silkscreen, to the canonical ones. */
  readonly layerNames: ReadonlyMap<string, string>;
  readonly layers: BoardLayers;
  #footprints: readonly FootprintInfo[] | undefined;

  constructor(
    readonly file: string,
    readonly text: string,
  ) {
    this.root = parseCst(text);
    if (this.root.name !== "kicad_pcb") throw new Error(`${file} is not a KiCad board`);
    const { names, layers } = canonicalLayers(this.root);
    this.layerNames = names;
    this.layers = layers;
  }

  get version(): number {
    return numberOf(firstOf(this.root, "version"));
  }

  /** 10 for boards that name nets on their items, 9 for those with a net table. */
  get syntax(): Syntax {
    return syntaxOf("board", this.version);
  }

  /** The canonical name of a layer as the file names it. */
  layer(name: string): string {
    return this.layerNames.get(name) ?? name;
  }

  /** The net table; empty in KiCad 10's syntax. */
  nets(): BoardNet[] {
    return childrenOf(this.root, "net").map((net) => {
      const [code, name = ""] = atomsOf(net);
      return { code: numberOf(code), name };
    });
  }

  /** The names of all nets that the board has. */
  netNames(): string[] {
    if (this.syntax === 9)
      return this.nets()
        .map(({ name }) => name)
        .filter((name) => name !== "");
    const names = new Set<string>();
    for (const list of listsNamed(this.root, "net")) {
      const name = netName(list, NO_NETS);
      if (name !== undefined) names.add(name);
    }
    return [...names];
  }

  /** Read once: of a large board that takes longer than most of what is asked of them. */
  footprints(): FootprintInfo[] {
    this.#footprints ??= this.read(childrenOf(this.root, "footprint"));
    return [...this.#footprints];
  }

  /** The first footprint with that reference. */
  footprint(reference: string): FootprintInfo | undefined {
    return this.footprintsNamed(reference)[0];
  }

  /** Every footprint with that reference. */
  footprintsNamed(reference: string): FootprintInfo[] {
    return this.footprintsWith([reference]).filter((footprint) => footprint.reference === reference);
  }

  /** The footprints that hold one of these texts, whatever as, and maybe some more. */
  footprintsWith(texts: Iterable<string>): FootprintInfo[] {
    return this.read(childrenOf(this.root, "footprint").filter((node) => mentions(this.text, node, texts)));
  }

  private read(footprints: readonly CstList[]): FootprintInfo[] {
    const nets = this.netTable();
    return footprints.map((node) => footprintInfo(node, nets, (name) => this.layer(name)));
  }

  /** The ends of all tracks and arcs, and the vias, in file order. */
  copperEnds(): CopperEnd[] {
    const nets = this.netTable();
    const copper = copperLayers(this.layers.copper);
    const ends: CopperEnd[] = [];
    for (const node of this.root.items) {
      if (node.kind !== "list") continue;
      const kind = node.name;
      if (kind !== "segment" && kind !== "arc" && kind !== "via") continue;
      const item = glance(node);
      const uuid = firstOf(item, "uuid") ?? "";
      const net = netName(child(item, "net"), nets);
      if (kind === "via") {
        const layers = this.viaLayers(atomsOf(child(item, "layers")), copper);
        ends.push({ kind, uuid, at: pointOf(item, "at"), layers, net, width: numberOf(firstOf(item, "size")) });
      } else {
        const layer = this.layer(firstOf(item, "layer") ?? "");
        const width = numberOf(firstOf(item, "width"));
        for (const end of ["start", "end"])
          ends.push({ kind, uuid, at: pointOf(item, end), layers: [layer], net, width });
      }
    }
    return ends;
  }

  /** A via names two layers, in either order, and has copper on all between them. */
  private viaLayers(names: string[], copper: string[]): string[] {
    const from = copper.indexOf(this.layer(names[0] ?? "F.Cu"));
    const to = copper.indexOf(this.layer(names[1] ?? "B.Cu"));
    if (from < 0 || to < 0) return names.map((name) => this.layer(name));
    return copper.slice(Math.min(from, to), Math.max(from, to) + 1);
  }

  /** Net names by their codes; empty in KiCad 10's syntax. */
  netTable(): NetTable {
    return new Map(this.nets().map(({ code, name }) => [code, name]));
  }
}

const NO_NETS: NetTable = new Map();

/** Reads a footprint of a board. `layer` gives a layer's canonical name. */
export function footprintInfo(own: CstList, nets: NetTable, layer: (name: string) => string): FootprintInfo {
  const node = glance(own);
  const atoms = atomsOf(node);
  const fields = properties(node);
  const at = pointOf(node, "at");
  const angle = numberOf(atomsOf(child(node, "at"))[2]);
  let pads: PadInfo[] | undefined;
  return {
    node: own,
    uuid: firstOf(node, "uuid") ?? firstOf(node, "tstamp") ?? "",
    libId: atoms[0] ?? "",
    reference: fields.get("Reference") ?? "",
    value: fields.get("Value") ?? "",
    at,
    angle,
    side: layer(firstOf(node, "layer") ?? "") === "B.Cu" ? "back" : "front",
    locked: isLocked(node),
    path: firstOf(node, "path"),
    properties: fields,
    // Large boards have tens of thousands of pads, and most callers look at one footprint's.
    get pads() {
      pads ??= childrenOf(glance(own), "pad").map((pad) => padInfo(pad, at, angle, nets, layer));
      return pads;
    },
  };
}

/** Whether somebody has locked an item. Up to KiCad 7, "locked" stood among a footprint's items as a bare word. */
export const isLocked = (item: CstList): boolean =>
  firstOf(item, "locked") === "yes" ||
  item.items.some((own) => own.kind === "atom" && !own.quoted && own.value === "locked");

function padInfo(
  pad: CstList,
  at: [number, number],
  angle: number,
  nets: NetTable,
  layer: (name: string) => string,
): PadInfo {
  const [number = "", type = "", shape = ""] = atomsOf(pad);
  const sides = atomsOf(child(pad, "size"));
  const width = numberOf(sides[0]);
  const size: PadInfo["size"] = [width, numberOf(sides[1], width)];
  const centre = onBoard(at, angle, pointOf(pad, "at"));
  const turn = numberOf(atomsOf(child(pad, "at"))[2]);
  const info: PadInfo = {
    number,
    net: netName(child(pad, "net"), nets),
    type,
    shape,
    at: centre,
    angle: turn,
    size,
    box: padExtent(pad, centre, turn, size),
    layers: atomsOf(child(pad, "layers")).map(layer),
  };
  const pinfunction = firstOf(pad, "pinfunction");
  const pintype = firstOf(pad, "pintype");
  if (pinfunction !== undefined) info.pinfunction = pinfunction;
  if (pintype !== undefined) info.pintype = pintype;
  return info;
}

/** The net that the atoms of an item's net list name: code and name, a code alone, or a name alone. */
export function netRef(atoms: readonly string[], nets: NetTable): string | undefined {
  const [first, second] = atoms;
  if (first === undefined) return undefined;
  const name = second ?? (/^-?\d+$/.test(first) ? nets.get(Number(first)) : first);
  return name === "" ? undefined : name;
}

/** The net that an item's net list names. A single quoted atom is a name even when it reads as a number. */
export function netName(list: CstList | undefined, nets: NetTable): string | undefined {
  if (list === undefined) return undefined;
  const atoms = list.items.filter((item) => item.kind === "atom");
  const only = atoms.length === 1 ? atoms[0] : undefined;
  if (only?.quoted) return only.value === "" ? undefined : only.value;
  return netRef(atomsOf(list), nets);
}

function pointOf(list: CstList, name: string): [x: number, y: number] {
  const [x, y] = atomsOf(child(list, name));
  return [numberOf(x), numberOf(y)];
}
