// Rule areas after a change of the number of copper layers. Of "every copper layer" KiCad keeps those that the board
// has, so an antenna's or a screw's keepout would leave the new ones open to planes.

import type { NmPoint } from "@gavrovesk/protocol/point";
import { BoardFile, type BoardLayers, copperLayers, expandLayers, type FootprintInfo, layerId } from "../board.js";
import { childrenOf, glance, parseCst, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { Frame } from "../footprint/frame.js";
import { placeZone, pointsOf } from "../footprint/items.js";
import { compareZones, placedZone } from "../footprint/place.js";
import { fchild, type KicadExpr, toForm } from "../format.js";
import { childText, mapLists, textsOf } from "../formvalues.js";
import { ruleAreaNodes } from "./areas.js";
import { layerForm } from "./forms.js";
import { insertAll, zoneKey } from "./order.js";

/** Both ways of turning a footprint round its place end within this, in nanometres. */
const ROUNDING = 10;

/**
 * The board with its rule areas on the copper layers that it is about to have, and how many changed.
 * `libraries` are the footprints as their libraries have them, by id: only these tell "both sides" from
 * "every layer" on a board of two.
 */
export function refitRuleAreas(
  board: BoardFile,
  count: number,
  libraries: ReadonlyMap<string, string> = new Map(),
): { board: BoardFile; changed: number } {
  const now = copperLayers(board.layers.copper);
  const then = copperLayers(count);
  const fitted = (old: readonly string[]): readonly string[] => {
    if (now.every((layer) => old.includes(layer)))
      return [...new Set([...old.filter((layer) => !now.includes(layer)), ...then])];
    const left = old.filter((layer) => !now.includes(layer) || then.includes(layer));
    return left.length > 0 ? left : old;
  };

  const edit = new TextEdit(board.text);
  const own = ruleAreaNodes(board).flatMap((node) => {
    const form = toForm(board.text, node);
    const old = layersOf(board, form);
    const layers = fitted(old);
    if (isSame(old, layers)) return [];
    return { node, key: zoneKey(layers, childText(form, "uuid") ?? ""), form: onLayers(form, layers) };
  });
  for (const { node } of own) edit.remove(node);
  insertAll(edit, board, "zone", own, new Set(own.map(({ node }) => node)));
  let changed = own.length;

  for (const part of board.footprints()) {
    if (!hasRuleArea(board, part)) continue;
    const zones = childrenOf(glance(part.node), "zone");
    const drawn = areasInLibrary(board, part, count, libraries.get(part.libId));
    const before = changed;
    const forms = zones.map((zone) => {
      const form = toForm(board.text, zone);
      if (!fchild(form, "keepout")) return form;
      const old = layersOf(board, form);
      const same = drawn.find(
        (area) => isOutline(area.outline, outlineOf(form)) && area.was.some((was) => isSame(was, old)),
      );
      const layers = same?.layers ?? fitted(old);
      if (isSame(old, layers)) return form;
      changed++;
      return onLayers(form, layers);
    });
    if (changed === before) continue;
    const sorted = forms.map(placedZone).sort(compareZones);
    for (const [i, { form }] of sorted.entries()) edit.replaceList(zones[i]!, form);
  }
  return { board: changed > 0 ? new BoardFile(board.file, edit.apply()) : board, changed };
}

/** Whether a footprint holds a rule area of its own. */
export const hasRuleArea = (board: BoardFile, { node }: FootprintInfo): boolean =>
  textOf(board.text, node).includes("(keepout");

/** A rule area that a part's library footprint draws, as it lies on the board. */
interface Drawn {
  outline: readonly NmPoint[];
  layers: readonly string[];
  /** Its layers on the board as it is, and on one of two copper layers that KiCad has given more. */
  was: readonly (readonly string[])[];
}

function areasInLibrary(board: BoardFile, part: FootprintInfo, count: number, libText: string | undefined): Drawn[] {
  if (libText === undefined) return [];
  const { copper, enabled } = board.layers;
  const others = [...enabled].filter((layer) => !layer.endsWith(".Cu"));
  const placed = (zone: KicadExpr, copper: number) => {
    const layers: BoardLayers = { copper, enabled: new Set([...copperLayers(copper), ...others]) };
    return placeZone(zone, new Frame(part, board.syntax === 10, copper), "", layers);
  };
  return childrenOf(parseCst(libText), "zone").flatMap((node) => {
    const zone = toForm(libText, node);
    if (!fchild(zone, "keepout")) return [];
    const [then, ...was] = [count, copper, 2].map((copper) => placed(zone, copper));
    return { outline: outlineOf(then!), layers: layersOf(board, then!), was: was.map((form) => layersOf(board, form)) };
  });
}

function outlineOf(zone: KicadExpr): NmPoint[] {
  const polygon = fchild(zone, "polygon");
  return pointsOf(polygon && fchild(polygon, "pts"));
}

const isOutline = (some: readonly NmPoint[], others: readonly NmPoint[]): boolean =>
  some.length === others.length &&
  some.every((point, i) => point.every((nm, axis) => Math.abs(nm - others[i]![axis]!) <= ROUNDING));

const isSame = (some: readonly string[], others: readonly string[]): boolean =>
  some.length === others.length && some.every((layer) => others.includes(layer));

const layersOf = (board: BoardFile, zone: KicadExpr): string[] =>
  expandLayers(
    [...textsOf(fchild(zone, "layers")), ...textsOf(fchild(zone, "layer"))].map((name) => board.layer(name)),
  );

const onLayers = (zone: KicadExpr, layers: readonly string[]): KicadExpr =>
  mapLists(zone, (list) =>
    list.name === "layers" || list.name === "layer"
      ? layerForm(layers.toSorted((a, b) => layerId(a) - layerId(b)))
      : list,
  );
