// What a change drew to connect parts of a sheet or board. Where such a part stays while the rest of the
// change goes, it stays connected.

import { unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { BoardFile } from "../board.js";
import { atomsOf, type CstList, childrenOf, firstOf, glance } from "../cst.js";
import { TextEdit } from "../edit.js";
import { looseCopper } from "../route/cleanup.js";
import { copperItems } from "../route/copper.js";
import { pointAt, properties, type SheetFile, type SheetPoint, symbolPins, uuidOf, wirePoints } from "../schematic.js";
import { LABELS, onSegment } from "../sheetitems.js";
import { isPower } from "../swap/sheetindex.js";
import { touchingEnds } from "./nets.js";

/** What joins others, or gives a net its name. */
interface Joint {
  id: string;
  /** The ends of a wire; twice the place of a label or junction, and of a power symbol's pin. */
  ends: readonly [SheetPoint, SheetPoint];
  /** The net's, by a label or power symbol. */
  name?: string | undefined;
}

/**
 * What a change drew to connect some parts of a sheet: wires, labels and power symbols, by their uuids.
 * @param parts the parts' uuids
 * @param added the uuids of all that the change drew, of which the rest goes
 */
export function connectionsOf(sheet: SheetFile, parts: ReadonlySet<string>, added: ReadonlySet<string>): string[] {
  const pinsIn = (symbols: readonly CstList[]) => symbols.flatMap((symbol) => pinsOf(sheet, symbol));
  const pins = pinsIn(sheet.symbols().filter((symbol) => parts.has(uuidOf(symbol))));
  if (pins.length === 0) return [];
  const joints = jointsOf(sheet);
  const groups = grouped(joints.filter(({ id }) => added.has(id)));
  const kept = groups.filter((group) => pins.some((pin) => group.some((joint) => isAt(pin, joint))));

  // Where the change drew all of a net, the ends at what stays are kept as well.
  const staying = joints.filter(({ id }) => !added.has(id));
  const known = namesIn(staying);
  const nets = namesIn(kept.flat()).filter((name) => !known.includes(name));
  const others = pinsIn(sheet.symbols().filter((symbol) => !added.has(uuidOf(symbol))));
  const isNeeded = (group: readonly Joint[]) =>
    namesIn(group).some((name) => nets.includes(name)) &&
    group.some((joint) => others.some((pin) => isAt(pin, joint)) || staying.some((other) => isJoined(joint, other)));
  return groups
    .filter((group) => kept.includes(group) || isNeeded(group))
    .flatMap((group) => group.map(({ id }) => id));
}

/** The same of a board's footprints: the tracks and vias that lead from their pads. */
export function tracksFrom(board: BoardFile, parts: ReadonlySet<string>, added: ReadonlySet<string>): string[] {
  const ends = board.copperEnds().filter(({ uuid }) => added.has(uuid));
  const own = ends.length > 0 ? board.footprints().filter(({ uuid }) => parts.has(uuid)) : [];
  const found = new Set(own.flatMap((part) => touchingEnds(board, part, ends)).map(({ end }) => end.uuid));
  // This goes on to what is found on the way.
  for (const uuid of found)
    for (const { at, width, layers, net } of ends.filter((end) => end.uuid === uuid))
      for (const next of ends)
        if (
          next.net === net &&
          distance(next.at, at) < width / 2 &&
          next.layers.some((layer) => layers.includes(layer))
        )
          found.add(next.uuid);
  return [...found];
}

/**
 * Of these tracks and vias, those that still lead somewhere without some other things on the board, as where a
 * part goes to which they lead.
 */
export function leadingOn(
  board: BoardFile,
  tracks: readonly string[],
  isGoing: (uuid: string) => boolean,
): readonly string[] {
  if (tracks.length === 0) return tracks;
  const edit = new TextEdit(board.text);
  for (const item of board.root.items)
    if (item.kind === "list" && isGoing(firstOf(glance(item), "uuid") ?? "")) edit.remove(item);
  const left = new BoardFile(board.file, edit.apply());
  const own = new Set(tracks);
  const nets = copperItems(left).flatMap(({ uuid, net }) => (own.has(uuid) && net) || []);
  const loose = looseCopper(left, unique(nets), { has: (uuid) => !own.has(uuid) });
  for (const { uuid } of loose) own.delete(uuid);
  return [...own];
}

const namesIn = (joints: readonly Joint[]): string[] => joints.flatMap(({ name }) => name ?? []);

function pinsOf(sheet: SheetFile, symbol: CstList): SheetPoint[] {
  const lib = sheet.placedLib(symbol);
  return lib ? symbolPins(symbol, lib).map(({ at }) => at) : [];
}

function jointsOf(sheet: SheetFile): Joint[] {
  const { root } = sheet;
  const all = (...kinds: string[]) => kinds.flatMap((kind) => childrenOf(root, kind));
  const placed = (item: CstList, at: SheetPoint, name?: string): Joint => ({ id: uuidOf(item), ends: [at, at], name });
  return [
    ...all("wire").flatMap((wire): Joint[] => {
      const [from, to] = wirePoints(wire);
      return from && to ? [{ id: uuidOf(wire), ends: [from, to] }] : [];
    }),
    ...all("junction", "no_connect").map((item) => placed(item, pointAt(item))),
    ...all(...LABELS).map((item) => placed(item, pointAt(item), atomsOf(item)[0])),
    ...all("symbol")
      .filter((symbol) => isPower(sheet, symbol))
      .flatMap((symbol) => pinsOf(sheet, symbol).map((at) => placed(symbol, at, properties(symbol).get("Value")))),
  ];
}

const isAt = (point: SheetPoint, { ends }: Joint): boolean => onSegment(point, ...ends);

const isJoined = (one: Joint, other: Joint): boolean =>
  one.ends.some((point) => isAt(point, other)) || other.ends.some((point) => isAt(point, one));

/** Those that touch each other, directly or by others. */
function grouped(joints: readonly Joint[]): Joint[][] {
  const groups: Joint[][] = [];
  const left = new Set(joints);
  for (const first of joints) {
    if (!left.delete(first)) continue;
    const group = [first];
    for (const joint of group)
      for (const other of left) if (isJoined(joint, other) && left.delete(other)) group.push(other);
    groups.push(group);
  }
  return groups;
}
