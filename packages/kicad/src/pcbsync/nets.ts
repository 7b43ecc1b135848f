// The nets of a board and its pads, and the copper that meets a footprint. A KiCad 9 board has a net table, whose codes
// its items refer to; code 0 is no net. A KiCad 10 board names the net on each item.

import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import {
  type BoardFile,
  type CopperEnd,
  type CopperShape,
  copperLayers,
  expandLayers,
  type FootprintInfo,
  netName,
  padShape,
  shapeDistance,
} from "../board.js";
import { atomsOf, type CstList, child, childrenOf, glance, listsNamed, parseCst } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError, KicadSyntaxError } from "../errors.js";
import { netForms } from "../footprint/pads.js";
import { BEFORE_NET } from "../footprint/padstack.js";
import type { PadNetSpec } from "../footprint.js";
import { boxOf, pointInPolygon } from "../geometry.js";
import { numberOf } from "../util.js";
import { zones } from "../zones.js";
import type { UnconnectedCopper } from "./types.js";

/** The pad numbers of a library footprint, each once; mounting holes have the empty one. */
export function padNumbers(libText: string, libId: string): string[] {
  let root: CstList;
  try {
    root = parseCst(libText);
  } catch (error) {
    if (error instanceof KicadSyntaxError) throw new EditError(`${libId} can't be read: ${error.message}.`);
    throw error;
  }
  if (root.name !== "footprint") throw new EditError(`${libId} is not a footprint.`);
  return [...new Set(childrenOf(root, "pad").map((pad) => atomsOf(pad)[0] ?? ""))];
}

/** The name of a pad's net. */
export function padNet(board: BoardFile, pad: CstList): string | undefined {
  return netName(child(pad, "net"), board.netTable());
}

/** Puts a pad on a net, or takes it off its net. */
export function setPadNet(edit: TextEdit, pad: CstList, spec: PadNetSpec | null, k10: boolean): void {
  const forms = spec ? netForms(spec, k10) : [];
  let anchor = pad.items.findLast((item): item is CstList => item.kind === "list" && BEFORE_NET.includes(item.name));
  for (const name of ["net", "pinfunction", "pintype"]) {
    const form = forms.find((form) => form.name === name);
    const old = child(pad, name);
    if (old && form) edit.replaceList(old, form);
    else if (old) edit.remove(old);
    else if (form) {
      if (!anchor) throw new EditError("A pad without a position or size can’t be put on a net.");
      edit.insertAfter(anchor, form);
    }
    anchor = old ?? anchor;
  }
}

/**
 * Whether a board's text has each of these nets also outside the table, whose entries start at these places. To read
 * all that is on a net takes seconds on a large board.
 */
function areInUse(text: string, codes: readonly number[], entries: ReadonlySet<number>): boolean {
  const left = new Set(codes.filter((code) => code !== 0));
  const mention = /\(net (\d+)/g;
  for (let found = mention.exec(text); found && left.size > 0; found = mention.exec(text))
    if (!entries.has(found.index)) left.delete(Number(found[1]));
  return left.size === 0;
}

/**
 * A KiCad 9 board's text without the nets that nothing refers to, the others counted from 1; nothing when all are used.
 */
export function unusedNets(board: BoardFile): { text: string; dropped: string[] } | undefined {
  const table = childrenOf(board.root, "net");
  const entries = new Set(table.map(({ start }) => start));
  const codeOf = (net: CstList) => numberOf(atomsOf(net)[0]);
  if (areInUse(board.text, table.map(codeOf), entries)) return undefined;
  const all = listsNamed(board.root, "net");
  const used = new Set([0]);
  for (const net of all) if (!entries.has(net.start)) used.add(codeOf(net));
  const unused = table.filter((net) => !used.has(codeOf(net)));
  if (unused.length === 0) return undefined;

  const kept = [...new Set(table.map(codeOf))].filter((code) => used.has(code) && code !== 0).sort((a, b) => a - b);
  const codes = new Map(kept.map((code, i) => [code, i + 1]));
  // An item on a code that the table lacks would end up on another net.
  const free = [...used].every((code) => code === 0 || codes.has(code));
  const edit = new TextEdit(board.text);
  const gone = new Set(unused.map(({ start }) => start));
  for (const net of unused) edit.remove(net);
  for (const net of free ? all : []) {
    const code = codes.get(codeOf(net));
    const first = net.items[0];
    if (!gone.has(net.start) && first && code !== undefined && code !== codeOf(net)) edit.replace(first, String(code));
  }
  return { text: edit.apply(), dropped: unused.map((net) => atomsOf(net)[1] ?? "") };
}

// The copper that meets a footprint

/** A footprint's pad as copper. */
export interface CopperPad {
  number: string;
  /** The copper layers that it is on. */
  layers: ReadonlySet<string>;
  shape: CopperShape;
  net: string | undefined;
}

/** A track end or via that meets a footprint's pad, and the layer on which it does. */
export interface PadContact {
  end: CopperEnd;
  layer: string;
  /** False where it only lies on pads of other nets. */
  isOwn: boolean;
}

/** What lies closer than this, in mm, meets. */
const TOLERANCE = 1e-6;

export function copperPads(board: BoardFile, footprint: FootprintInfo): CopperPad[] {
  const copper = copperLayers(board.layers.copper);
  const nets = board.netTable();
  return childrenOf(glance(footprint.node), "pad").flatMap((pad) => {
    const [number = "", type] = atomsOf(pad);
    if (type === "np_thru_hole") return [];
    const named = new Set(expandLayers(atomsOf(child(pad, "layers")).map((name) => board.layer(name))));
    const layers = copper.filter((layer) => named.has(layer));
    if (layers.length === 0) return [];
    return { number, layers: new Set(layers), shape: padShape(footprint, pad), net: netName(child(pad, "net"), nets) };
  });
}

/** The board's track ends and vias that meet a footprint's pads. */
export function touchingEnds(board: BoardFile, footprint: FootprintInfo, ends = board.copperEnds()): PadContact[] {
  const pads = copperPads(board, footprint);
  const box = boxOf(pads.flatMap(({ shape }) => corners(shape)));
  const contacts: PadContact[] = [];
  for (const end of ends) {
    if (!near(end.at, box, end.width)) continue;
    const meeting = pads.filter((pad) => meets(end, pad));
    const layer = end.layers.find((layer) => meeting.some(({ layers }) => layers.has(layer)));
    if (layer !== undefined) contacts.push({ end, layer, isOwn: meeting.some(({ net }) => net === end.net) });
  }
  return contacts;
}

const meets = (end: CopperEnd, { shape }: CopperPad): boolean =>
  shapeDistance(shape, end.at) <= end.width / 2 + TOLERANCE;

const corners = (shape: CopperShape): Point[] =>
  shape.parts.flatMap(({ pts, radius }) =>
    pts.flatMap(([x, y]): Point[] => [
      [x - radius, y - radius],
      [x + radius, y + radius],
    ]),
  );

const near = ([x, y]: Point, box: Box, reach: number): boolean =>
  x >= box.x1 - reach - TOLERANCE &&
  x <= box.x2 + reach + TOLERANCE &&
  y >= box.y1 - reach - TOLERANCE &&
  y <= box.y2 + reach + TOLERANCE;

/** Which of the contacts that a footprint had before meet no pad of their net now. */
export function stillUnconnected(
  board: BoardFile,
  footprint: FootprintInfo,
  contacts: readonly PadContact[],
): UnconnectedCopper[] {
  const pads = copperPads(board, footprint);
  return contacts.flatMap(({ end, layer, isOwn }) => {
    const { kind, uuid, at, net } = end;
    const meeting = pads.filter((pad) => end.layers.some((layer) => pad.layers.has(layer)) && meets(end, pad));
    if (meeting.some((pad) => pad.net === net) || (meeting.length === 0 && !isOwn)) return [];
    const copper: UnconnectedCopper = { kind, uuid, at, layer, net: net ?? "" };
    const [pad] = meeting;
    if (pad) copper.pad = { number: pad.number, net: pad.net };
    return copper;
  });
}

/** A zone whose fill reaches one of a footprint's pads, by its name or the start of its uuid. */
export function zoneOnPads(board: BoardFile, footprint: FootprintInfo): string | undefined {
  const pads = copperPads(board, footprint);
  for (const zone of zones(board)) {
    const own = pads.filter(({ net }) => net !== undefined && net === zone.net);
    if (own.length === 0 || zone.keepout || zone.teardrop) continue;
    for (const [layer, fills] of zone.fills) {
      const reached = own.some(
        ({ layers, shape }) => layers.has(layer) && fills.some((fill) => fillReaches(fill, shape)),
      );
      if (reached) return zone.name ?? zone.uuid.slice(0, 8);
    }
  }
  return undefined;
}

function fillReaches(fill: readonly Point[], shape: CopperShape): boolean {
  const box = boxOf(corners(shape));
  return (
    shape.parts.some(({ pts }) => pts.some((point) => pointInPolygon(point, fill))) ||
    fill.some((corner) => near(corner, box, 0) && shapeDistance(shape, corner) <= TOLERANCE)
  );
}

// The last check

/** The uuids that more than one top-level item carries. */
export function sharedUuids(board: BoardFile): Set<string> {
  const seen = new Set<string>();
  const shared = new Set<string>();
  for (const item of board.root.items) {
    const uuid = item.kind === "list" ? atomsOf(child(glance(item), "uuid"))[0] : undefined;
    if (uuid === undefined) continue;
    if (seen.has(uuid)) shared.add(uuid);
    seen.add(uuid);
  }
  return shared;
}

/** Refuses an edited board whose items clash or whose pads lie on nets that its table lacks. */
export function checkBoard(board: BoardFile, refs: ReadonlySet<string>, before: BoardFile): void {
  const known = sharedUuids(before);
  for (const uuid of sharedUuids(board))
    if (!known.has(uuid)) throw new EditError(`Two items on the board share the uuid ${uuid}.`);
  if (refs.size === 0) return;
  const nets = board.netTable();
  for (const { node, libId, reference } of board.footprints()) {
    if (!refs.has(reference)) continue;
    for (const pad of childrenOf(glance(node), "pad")) {
      const [code, name] = atomsOf(child(pad, "net"));
      if (name === undefined || nets.get(numberOf(code)) === name) continue;
      throw new EditError(
        `Pad ${atomsOf(pad)[0] ?? ""} of ${libId} is on net ${code} “${name}”, which the net table doesn't have.`,
      );
    }
  }
}
