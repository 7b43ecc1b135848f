// Gives a board another number of copper layers and the plies to match: its layer table, its physical stackup, its
// thickness, and what becomes of the items on layers that go.

import { bracketed, plural } from "@gavrovesk/protocol/text";
import { BoardFile, copperLayers, layerId, mentions, mmText, toIU, writtenLayers } from "../board.js";
import { atomsOf, type CstList, child, childrenOf, glance, listsNamed, walk } from "../cst.js";
import { depthAt, TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { fchild, format, isFList, type KicadExpr, kw, L, str, toForm } from "../format.js";
import { childText, mapItems, mapLists, textsOf } from "../formvalues.js";
import { isTrack } from "../geometry.js";
import { layerForm } from "./forms.js";
import { type Category, categoryOf, drawingKey, type ItemKey, insertAll, netCode, trackKey, zoneKey } from "./order.js";
import { refitRuleAreas } from "./refit.js";
import { takeOff } from "./run.js";
import type { StackupOp, StackupPly } from "./types.js";

/**
 * What a change of layers comes to: the whole new text of the board and what happened to the items
 * on layers that went. At least one of `moved` and `deleted` is 0, since the items either go to
 * one target layer or are taken off together.
 */
export interface Restacked {
  text: string;
  summary: string;
  moved: number;
  deleted: number;
}

/** The solder mask's coat in a stackup that we write, in nanometres. */
const MASK_IU = 10_000;
/**
 * Written for a dielectric ply that gives no `lossTangent` of its own.
 */
const LOSS_TANGENT = 0.02;

/** The number of an inner copper layer in the layer table. */
const innerId = (k: number): number => 2 * k + 2;

/**
 * Works in two passes over the text. The first refits the rule areas and clears the layers that
 * go; the second edits the layer table, the connection lists, the stackup and the thickness of the
 * cleared board. `start` stays as it is: the caller gets text, and an error on the way leaves
 * nothing half done.
 */
export function restack(
  start: BoardFile,
  { count, plies, known, onRemoved, libraries }: Omit<StackupOp, "op">,
): Restacked {
  if (![2, 4, 6, 8].includes(count)) throw new EditError(`stackup: ${count} copper layers; Vesk writes 2, 4, 6 or 8.`);
  if (!alternates(plies, count)) {
    throw new EditError(
      `stackup: the plies run from the top copper to the bottom copper with ${count} copper layers ` +
        "and a dielectric ply or more between each two.",
    );
  }
  // Has to come before `itemsOn`. A rule area on all four layers of a board that goes down to two
  // comes back on F.Cu and B.Cu, so it no longer counts as an item on In1.Cu. One that lies on
  // layers that go and no others keeps them, and is moved or deleted like the rest.
  const { board, changed: refitted } = refitRuleAreas(start, count, libraries);
  const now = copperLayers(board.layers.copper);
  const then = copperLayers(count);
  const removed = new Set(now.filter((layer) => !then.includes(layer)));
  const added = then.filter((layer) => !now.includes(layer));
  // Both "delete" and a missing `onRemoved` leave this undefined; the missing one is refused below
  // as soon as there are items. A target is checked against the new layers, so a layer that is
  // itself going is refused too.
  const target = typeof onRemoved === "object" ? onRemoved.move : undefined;
  if (target !== undefined && !then.includes(target))
    throw new EditError(`stackup: ${target} is not a layer of the ${count}-layer board.`);

  const items = removed.size > 0 ? itemsOn(board, removed) : [];
  if (items.length > 0 && onRemoved === undefined) refuseItems(items, [...removed]);
  const text = clearLayers(board, items, removed, target);
  // Nodes hold positions in the text they were parsed from. Once items have been cleared, the
  // edits below need nodes of the new text, hence the second parse.
  const cleared = items.length > 0 ? new BoardFile(board.file, text) : board;

  const edit = new TextEdit(cleared.text);
  writeLayerTable(edit, cleared, removed, added);
  if (removed.size > 0) forgetConnections(edit, cleared, removed);
  const masks = writePlies(edit, cleared, plies);
  // The sum starts from the masks, which are not among the plies. Copper of 0.035 mm, a core of
  // 1.51 mm, copper of 0.035 mm and two masks of 0.01 mm give 1.6 mm. `writePlies` must therefore
  // run first.
  const total = mmText(plies.reduce((sum, ply) => sum + toIU(ply.thickness), masks));
  const general = child(cleared.root, "general");
  const thickness = general && child(general, "thickness");
  if (thickness) edit.replaceList(thickness, L("thickness", kw(total)));
  else if (general) edit.appendChild(general, L("thickness", kw(total)));

  const [moved, deleted] = target === undefined ? [0, items.length] : [items.length, 0];
  let summary = `stackup: ${count} copper layers, ${total} mm${bracketed(known)}`;
  if (removed.size > 0) summary += `; ${[...removed].join(" and ")} taken away`;
  if (moved > 0) summary += `, ${plural(moved, "item")} moved to ${target}`;
  if (deleted > 0) summary += `, ${plural(deleted, "item")} deleted`;
  if (added.length > 0) summary += `; ${added.join(" and ")} added`;
  if (refitted > 0 && removed.size === 0) summary += `; ${plural(refitted, "keepout")} extended to the inner layers`;
  return { text: edit.apply(), summary, moved, deleted };
}

const isCopperPly = (ply: StackupPly | undefined) => ply?.kind === "copper";

/**
 * Checks what `plyForms` relies on: copper at both ends, the right number of copper plies and no
 * two of them side by side. Several dielectrics in a row are fine, so copper, prepreg, core,
 * copper passes for a count of 2. After the last ply `plies[i + 1]` is undefined, which counts as
 * not copper.
 */
function alternates(plies: readonly StackupPly[], count: number): boolean {
  return (
    plies.filter(isCopperPly).length === count &&
    isCopperPly(plies[0]) &&
    isCopperPly(plies.at(-1)) &&
    !plies.some((ply, i) => isCopperPly(ply) && isCopperPly(plies[i + 1]))
  );
}

// Items on layers that go

const NO_ITEMS = new Set(["layers", "setup", "general", "paper", "title_block", "net", "property"]);

/** The board's items on some layers. Fails when footprints have copper of their own there. */
function itemsOn(board: BoardFile, layers: ReadonlySet<string>): CstList[] {
  const written = writtenLayers(board, layers);
  // An item may name its layers in either list, and the names are compared as the file writes
  // them, not as `board.layer` gives them.
  const lies = (item: CstList) =>
    [...atomsOf(child(item, "layer")), ...atomsOf(child(item, "layers"))].some((name) => written.has(name));
  const items: CstList[] = [];
  let own = 0;
  for (const node of board.root.items) {
    if (node.kind !== "list" || NO_ITEMS.has(node.name) || !mentions(board.text, node, written)) continue;
    if (node.name !== "footprint") {
      if (lies(glance(node))) items.push(node);
      continue;
    }
    // Looks at the parts inside a footprint, not at the footprint's own layer, which is its side.
    // Fills are left out because their zone is counted already, and rule areas because they are no
    // copper. The count runs over the whole board before the error, so that the message gives the
    // total.
    for (const part of walk(glance(node)))
      if (part.start !== node.start && part.name !== "filled_polygon" && !child(part, "keepout") && lies(part)) own++;
  }
  if (own > 0) {
    throw new EditError(
      `stackup: footprints have their own copper on ${[...layers].join(", ")} (${plural(own, "item")}); ` +
        "change those footprints first.",
    );
  }
  return items;
}

/**
 * Tracks, vias and zones are counted by kind. Other items are mentioned, as a plain number of
 * items, when none of these four kinds is there.
 */
function refuseItems(items: readonly CstList[], layers: string[]): never {
  const words = { segment: "track segment", arc: "track arc", via: "via", zone: "zone" };
  const counts = Object.entries(words).flatMap(([name, word]) => {
    const count = items.filter((item) => item.name === name).length;
    return count > 0 ? plural(count, word) : [];
  });
  throw new EditError(
    `stackup: ${layers.join(" and ")} hold ${counts.join(", ") || plural(items.length, "item")}; ` +
      'say where they go: onRemoved {move: "<layer>"} or "delete".',
  );
}

/** The board's text without the items, or with them on another layer. */
function clearLayers(
  board: BoardFile,
  items: readonly CstList[],
  removed: ReadonlySet<string>,
  target: string | undefined,
): string {
  const edit = new TextEdit(board.text);
  if (target === undefined) {
    // Deleted items must also leave the groups that list them. Moved ones keep their uuid, by
    // which groups know their members, so the path below leaves groups alone.
    takeOff(edit, board, items);
    return edit.apply();
  }
  // Gathered by category because `insertAll` takes the items of one category at a time.
  const moved = new Map<Category, { key: ItemKey; form: KicadExpr }[]>();
  for (const item of items) {
    edit.remove(item);
    const category = categoryOf(item.name) ?? "drawing";
    const entry = movedItem(board, item, category, (name) => (removed.has(board.layer(name)) ? target : name));
    moved.set(category, [...(moved.get(category) ?? []), entry]);
  }
  // The moved items still stand in `board` although the edit removes them, so `insertAll` is told
  // which nodes to pass over.
  const skip = new Set(items);
  for (const [category, entries] of moved) insertAll(edit, board, category, entries, skip);
  return edit.apply();
}

/** An item with its layers changed, and what it is ordered by. */
function movedItem(
  board: BoardFile,
  item: CstList,
  category: Category,
  change: (layer: string) => string,
): { key: ItemKey; form: KicadExpr } {
  // `change` takes and returns names as the file writes them; `board.layer` is applied for the
  // sort keys and for comparing. The key is built from the new layers, since these decide the
  // item's place in the file.
  const form = toForm(board.text, item);
  const uuid = childText(form, "uuid") ?? "";
  if (item.name === "via") {
    const old = textsOf(fchild(form, "layers"));
    // A via from In1.Cu to B.Cu whose inner end moves to B.Cu would span nothing, so it is
    // refused. One from F.Cu to In2.Cu moved to B.Cu becomes a through via.
    const [first = "F.Cu", second = "B.Cu"] = old.map(change);
    if (first === second) {
      throw new EditError(
        `stackup: a via from ${old[0]} to ${old[1]} would start and end on ${first}; delete it, or move to another layer.`,
      );
    }
    const key = trackKey(netCode(board, item), board.layer(first), "via", uuid);
    return {
      key,
      form: withLayers(
        viaKind(
          form,
          [first, second].map((name) => board.layer(name)),
        ),
        [first, second],
      ),
    };
  }
  if (isTrack(item.name)) {
    const layer = change(childText(form, "layer") ?? "");
    const key = trackKey(netCode(board, item), board.layer(layer), item.name, uuid);
    return { key, form: withLayers(form, [layer]) };
  }
  if (category === "zone") {
    const old = [...textsOf(fchild(form, "layers")), ...textsOf(fchild(form, "layer"))];
    // The set keeps a zone from naming the target twice, as when it lay on In1.Cu and In2.Cu, or
    // on the target already.
    const layers = [...new Set(old.map(change))].sort((a, b) => layerId(board.layer(a)) - layerId(board.layer(b)));
    // A fill was worked out for the layer it names and does not fit another, so the fills of
    // layers that go are dropped. Those of layers that stay are kept, the target's own among them.
    const kept = mapLists(form, (list) => {
      const filled = list.name === "filled_polygon" ? childText(list, "layer") : undefined;
      return filled !== undefined && change(filled) !== filled ? [] : list;
    });
    return {
      key: zoneKey(
        layers.map((name) => board.layer(name)),
        uuid,
      ),
      form: withLayers(kept, layers),
    };
  }
  // Goes down through nested lists, because an item such as a dimension carries a text with a
  // layer of its own.
  const everywhere = (list: KicadExpr): KicadExpr =>
    mapLists(list, (part) =>
      part.name === "layer" || part.name === "layers"
        ? layerForm([...new Set(textsOf(part).map(change))])
        : everywhere(part),
    );
  const placed = everywhere(form);
  return { key: category === "drawing" ? drawingKey(placed, board.syntax) : [uuid], form: placed };
}

/**
 * The via with the word for its new span: none through the whole board, "blind" from one side (KiCad 10 has "buried").
 */
function viaKind(via: KicadExpr, ends: readonly string[]): KicadExpr {
  // Counts the ends on an outer layer. With two, the bare words go; with none, the form stays as
  // it was. Going from six layers to four, a buried via from In2.Cu to In3.Cu with target B.Cu
  // ends up with one outer end, and "buried" turns into "blind".
  const outer = ends.filter((layer) => layer === "F.Cu" || layer === "B.Cu").length;
  return mapItems(via, (item) => {
    if (isFList(item) || outer === 0) return item;
    if (outer === 2) return [];
    return item.atom === "buried" ? kw("blind") : item;
  });
}

/** The form with its first list of layers replaced. */
function withLayers(form: KicadExpr, layers: readonly string[]): KicadExpr {
  // Looks at the form's direct children and replaces the one found by identity, so layer lists
  // deeper down are untouched. A form without such a list comes back with the same items.
  const old = form.items.find((item) => "name" in item && (item.name === "layer" || item.name === "layers"));
  return mapItems(form, (item) => (item === old ? layerForm(layers) : item));
}

/** Vias and pads list the layers on which a zone meets them, which keeps their copper there. */
function forgetConnections(edit: TextEdit, board: BoardFile, removed: ReadonlySet<string>): void {
  // Covers the pads inside footprints too, which `itemsOn` does not count for these lists. A list
  // that loses all its names stays, empty.
  for (const list of listsNamed(board.root, "zone_layer_connections")) {
    const layers = atomsOf(list);
    const kept = layers.filter((name) => !removed.has(board.layer(name)));
    if (kept.length < layers.length) edit.replaceList(list, L(list.name, ...kept.map(str)));
  }
}

// The layer table and the plies

function writeLayerTable(edit: TextEdit, board: BoardFile, removed: ReadonlySet<string>, added: string[]): void {
  const table = child(board.root, "layers");
  if (!table) throw new EditError(`${board.file} has no layer table.`);
  // New rows go after the last inner layer that stays, or after F.Cu when the board has none.
  let before: CstList | undefined;
  let front: CstList | undefined;
  for (const entry of table.items) {
    if (entry.kind !== "list") continue;
    const name = board.layer(atomsOf(entry)[0] ?? "");
    if (removed.has(name)) edit.remove(entry);
    else if (/^In\d+\.Cu$/.test(name)) before = entry;
    else if (name === "F.Cu") front = entry;
  }
  before ??= front;
  if (added.length === 0) return;
  if (!before) throw new EditError(`${board.file} has no layer table.`);
  // Going from two layers to four writes In1.Cu with number 4 and In2.Cu with number 6, in that
  // order behind the anchor.
  const entries = added.map((name) => `\n\t\t(${innerId(Number(/\d+/.exec(name)![0]))} "${name}" signal)`);
  edit.insertAt(before.end, entries.join(""));
}

/** Writes the plies into the board's physical stackup and answers how thick its solder masks are, in nanometres. */
function writePlies(edit: TextEdit, board: BoardFile, plies: readonly StackupPly[]): number {
  const setup = child(board.root, "setup");
  if (!setup) throw new EditError(`stackup: ${board.file} has no setup section to hold the stackup.`);
  const forms = plyForms(plies);
  const stackup = child(setup, "stackup");
  if (!stackup) {
    const first = setup.items.find((item) => item.kind === "list");
    if (first) edit.insertBefore(first, newStackup(forms));
    else edit.appendChild(setup, newStackup(forms));
    // The two mask coats that `newStackup` has just written; the two places must agree, or the
    // board's thickness comes out wrong.
    return 2 * MASK_IU;
  }

  const layers = childrenOf(stackup, "layer").map((node) => ({
    node,
    type: (atomsOf(child(node, "type"))[0] ?? "").toLowerCase(),
  }));
  // Formats the plies at the depth of the neighbour they are placed by, so that they line up with
  // it.
  const written = (node: CstList) => {
    const depth = depthAt(board.text, node.start);
    return { tabs: "\t".repeat(depth), texts: forms.map((form) => format(form, depth)) };
  };
  const old = layers.filter(({ type }) => ["copper", "core", "prepreg", "dielectric"].includes(type));
  // Without a solder mask the nearest other layer serves: the last of the top ones or the first of
  // the bottom ones, which are those next to the copper.
  const above =
    layers.find(({ type }) => type === "top solder mask") ?? layers.findLast(({ type }) => type.startsWith("top "));
  const below =
    layers.find(({ type }) => type === "bottom solder mask") ?? layers.find(({ type }) => type.startsWith("bottom "));
  if (old.length > 0) {
    const [first, last] = [old[0]!.node, old[old.length - 1]!.node];
    const { tabs, texts } = written(first);
    // One splice covers everything from the first old ply to the last, so whatever stands between
    // them goes as well.
    edit.splices.push({ start: first.start, end: last.end, text: texts.join(`\n${tabs}`) });
  } else if (above) {
    const { tabs, texts } = written(above.node);
    edit.insertAt(above.node.end, texts.map((text) => `\n${tabs}${text}`).join(""));
  } else if (below) {
    const { tabs, texts } = written(below.node);
    edit.insertAt(below.node.start, texts.map((text) => `${text}\n${tabs}`).join(""));
  } else {
    throw new EditError(
      `stackup: ${board.file}'s stackup lists no copper, dielectric, mask, paste or silkscreen layer to place the plies by. ` +
        "Remove its stackup in KiCad (Board Setup › Physical Stackup), then write it again.",
    );
  }
  return layers
    .filter(({ type }) => type === "top solder mask" || type === "bottom solder mask")
    .reduce((sum, { node }) => {
      // A mask with no readable thickness counts as `MASK_IU`. A stackup that lists no mask adds
      // 0.
      const thickness = toIU(atomsOf(child(node, "thickness"))[0] ?? Number.NaN);
      return sum + (Number.isNaN(thickness) ? MASK_IU : thickness);
    }, 0);
}

/** The stackup's entries; dielectric plies between two copper layers are one layer with sublayers. */
function plyForms(plies: readonly StackupPly[]): KicadExpr[] {
  const forms: KicadExpr[] = [];
  const last = plies.filter(isCopperPly).length - 1;
  let copper = 0;
  let dielectrics = 0;
  for (const [i, ply] of plies.entries()) {
    const thickness = L("thickness", kw(mmText(toIU(ply.thickness))));
    if (isCopperPly(ply)) {
      // Names follow the order of the copper plies: with four of them `last` is 3, giving F.Cu,
      // In1.Cu, In2.Cu and B.Cu.
      const name = copper === 0 ? "F.Cu" : copper === last ? "B.Cu" : `In${copper}.Cu`;
      copper++;
      forms.push(L("layer", str(name), L("type", str("copper")), thickness));
      continue;
    }
    const values = [
      thickness,
      L("material", str(ply.material ?? "")),
      L("epsilon_r", kw(String(ply.er))),
      L("loss_tangent", kw(String(ply.lossTangent ?? LOSS_TANGENT))),
    ];
    // The first dielectric after copper opens a numbered layer and gives it its type; the next
    // ones are appended to that same form. Copper, prepreg, prepreg, copper makes one "dielectric
    // 1" with one added sublayer. `forms` is not empty here because the plies begin with copper.
    if (isCopperPly(plies[i - 1]))
      forms.push(L("layer", str(`dielectric ${++dielectrics}`), L("type", str(ply.kind)), ...values));
    else forms.at(-1)!.items.push(kw("addsublayer"), ...values);
  }
  return forms;
}

/**
 * Lists the layers from top to bottom with the plies between the masks. Silkscreen and paste get
 * no thickness and do not enter the board's total.
 */
function newStackup(plies: readonly KicadExpr[]): KicadExpr {
  const coat = (name: string, type: string, thickness?: number) =>
    L("layer", str(name), L("type", str(type)), thickness !== undefined && L("thickness", kw(mmText(thickness))));
  return L(
    "stackup",
    coat("F.SilkS", "Top Silk Screen"),
    coat("F.Paste", "Top Solder Paste"),
    coat("F.Mask", "Top Solder Mask", MASK_IU),
    ...plies,
    coat("B.Mask", "Bottom Solder Mask", MASK_IU),
    coat("B.Paste", "Bottom Solder Paste"),
    coat("B.SilkS", "Bottom Silk Screen"),
    L("copper_finish", str("None")),
    L("dielectric_constraints", kw("no")),
  );
}
