// A comparison as a person reads it: what was drawn again where it lay has another id, and is no change to them.

import { groupBy } from "../lists.js";
import { EDITED, fieldName, type ItemChange, type ItemState, written } from "./compare.js";
import { atoms, child, isList, parseSexpr, type SexprList } from "./sexpr.js";

/** The changes but for those that only KiCad can tell. Whatever writes goes by all of them. */
export function withoutRedrawn(changes: readonly ItemChange[]): ItemChange[] {
  const isAnyNew = changes.some(({ type }) => type === "added");
  const gone = changes.flatMap((change) => (isAnyNew && change.type === "removed" ? change.before : []));
  const twins = groupBy(
    gone.filter(({ kind }) => !TIED_BY_ID.has(kind)),
    shapeOf,
  );
  const redrawn = new Set<ItemState>();
  const told = changes.flatMap((change): ItemChange | [] => {
    if (change.type === "removed") return change;
    const { after } = change;
    const before =
      change.type === "changed" ? sameBefore(change) : twins.size > 0 && twins.get(shapeOf(after))?.shift();
    if (!before) return change;
    redrawn.add(before);
    const detail = fillChange(before, after);
    return detail ? { type: "changed", before, after, detail } : [];
  });
  return told.filter((change) => change.type !== "removed" || !redrawn.has(change.before));
}

/** By their ids they belong to their parts on the board and to the sheets below them. */
const TIED_BY_ID = new Set(["symbol", "sheet"]);

/** A symbol may have other pins though its own text says the same. */
function sameBefore({ before, after, detail }: ItemChange & { type: "changed" }): ItemState | undefined {
  if ((detail !== EDITED && after.kind === "symbol") || before.text === after.text) return;
  // Up to KiCad 6 the first sheet had the references of all parts, beside those that they show.
  const left = [before, after].some(({ text }) => !text.includes("(instances")) ? "instances" : undefined;
  return shapeOf(before, left) === shapeOf(after, left) ? before : undefined;
}

/** What an item is drawn by, without its ids, a zone's fill and the lists `left` out: the same from each KiCad. */
function shapeOf(item: ItemState, left?: string): string {
  const fill = fillOf(item);
  const own = parseSexpr(fill ? `${item.text.slice(0, -fill.length)})` : item.text);
  if (!own) return item.text;
  return plain(left ? { ...own, items: own.items.filter((part) => !isList(part) || part.name !== left) } : own);
}

/** The end of a filled zone's text; else empty. */
function fillOf({ kind, text }: ItemState): string {
  const start = kind === "zone" ? text.indexOf("(filled_polygon") : -1;
  return start < 0 ? "" : text.slice(start);
}

/**
 * These change with KiCad alone, or most have them, as a sheet's usual font, and an older KiCad leaves them out. A
 * text's outlines are those of another font where its own isn't installed.
 */
const USUAL =
  /^(?:|in_pos_files|fields_autoplaced|unlocked|\((?:uuid|tstamp|tedit|id|render_cache|body_style 1|island_removal_mode 0|island_area_min 10|last_tuning\w*)\b.*\)|\(font \(size 1.27 1.27\)\))$/s;

/** The same in the lists of one name alone. */
const USUAL_IN: ReadonlyMap<string, RegExp> = new Map([
  // KiCad 8 has a field for the footprint's own name, KiCad 7 the pads of a net tie.
  ["footprint", /^\((?:property Footprint|net_tie_pad_groups) /],
  // Only a track that is tuned by time has a delay to reach.
  ["generated", /^\(target_delay/],
]);

const OLD_WORDS: ReadonlySet<string> = new Set(["pad locked", "at unlocked"]);

const OFF: ReadonlySet<string | undefined> = new Set(["", "no", "none"]);

/** Empty for what is off and for an empty field, and a word for what is on: older KiCads have no list there. */
function plain(list: SexprList): string {
  const { items } = list;
  const name = RENAMED.get(list.name) ?? list.name;
  if (name === "tenting") return tenting(list);
  // Lines had only a width up to KiCad 6.
  const width = name === "stroke" && isUsualStroke(list) ? child(list, "width") : undefined;
  if (width) return plain(width);
  const parts = partsOf(list);
  // On unless it says otherwise, also where an older KiCad says nothing.
  if (name === "in_bom" || name === "on_board") return parts[0] === "no" ? `(${name} no)` : "";
  const field = fieldIn(name, parts[0]);
  if (field !== undefined) return fieldText(field, parts);
  // KiCad 9 leaves a footprint's hidden texts out when it saves.
  if (name === "fp_text" && parts.indexOf("hide", 2) > 0) return "";
  const only = parts.length === 1 ? parts[0] : undefined;
  if ((items.length > 0 && parts.length === 0) || OFF.has(only)) return "";
  return parts.length === 0 || only === "yes" || (name === "fill" && only === "solid")
    ? name
    : `(${[name, ...parts].join(" ")})`;
}

const RENAMED: ReadonlyMap<string, string> = new Map([["solder_paste_ratio", "solder_paste_margin_ratio"]]);

const SOLID: ReadonlySet<string | undefined> = new Set([undefined, "solid", "default"]);

const isUsualStroke = (list: SexprList): boolean =>
  SOLID.has(atoms(child(list, "type"))[0]) && atoms(child(list, "color")).every((part) => Number(part) === 0);

/** A field's name. Up to KiCad 7 a footprint's reference and value were texts of it. */
function fieldIn(list: string, first = ""): string | undefined {
  const text = list === "fp_text" ? /^(?:reference|value)$/.exec(first)?.[0] : undefined;
  return list === "property" ? fieldName(first) : text && text[0]!.toUpperCase() + text.slice(1);
}

/** A hidden field without its place, which those of older boards lack; empty for an empty field. */
function fieldText(name: string, [, value = "", ...drawn]: readonly string[]): string {
  if (value === "") return "";
  const isHidden = drawn.includes("hide") || !drawn.some((part) => part.startsWith("(at "));
  // A footprint had these as fields up to KiCad 7. Those of a sheet are drawn beside it.
  if (isHidden && /^Sheet(?:file|name)$/.test(name)) return `(${name.toLowerCase()} ${value})`;
  return `(property ${[name, value, ...(isHidden ? [] : drawn)].join(" ")})`;
}

/**
 * The sides on which a via or pad has its own way, covered or open; on the others it has the board's. KiCad
 * 9 names the covered sides, or "none" where both are open. From KiCad 10 each side has a list, in which
 * "none" stands for the board's way.
 */
function tenting(list: SexprList): string {
  const ownOf = (side: string) =>
    list.items.some(isList) ? (atoms(child(list, side))[0] ?? "none") : list.items.includes(side) ? "yes" : "no";
  const sides = ["front", "back"].flatMap((side) => (ownOf(side) === "none" ? [] : `${side} ${ownOf(side)}`));
  return sides.length > 0 ? `(tenting ${sides.join(" ")})` : "";
}

/**
 * A list's values, then its lists in one order, but for points. A field may be hidden in its effects, or beside them.
 */
function partsOf({ name, items }: SexprList): string[] {
  const first = items.findIndex(isList);
  // Pads can't be locked any more, and whether a text keeps upright has a list of its own.
  const written = items.slice(0, first < 0 ? items.length : first) as string[];
  const read = written
    .filter((item) => !OLD_WORDS.has(`${name} ${item}`))
    .map((item, i) => (name === "at" && i === 2 ? fullTurns(item) : valueIn(item)));
  const values = name === "layers" ? inOrder(read.join(" ")) : read;
  if (name === "at" && values.length === 2) values.push("0");
  const rest = items.slice(written.length).flatMap((item) => {
    if (!isList(item)) return item;
    return item.name === "effects" ? partsOf(item) : plain(item);
  });
  const usual = rest.includes("is_time_domain") ? undefined : USUAL_IN.get(name);
  // KiCad 10 gives each unplated hole all copper layers.
  const isUnplated = name === "pad" && values[1] === "np_thru_hole";
  const told = rest
    .filter((part) => !USUAL.test(part) && !usual?.test(part))
    .map((part) => (isUnplated ? part.replace(/(?<=^\(layers ).*(?=\))/, withOuterCopper) : part));
  // Those that another project's copy or "Save as" began with keep that project's name until the next save.
  const isUnnamed = name === "project" || (name === "fill" && told.length > 0);
  return [...(isUnnamed ? [] : values), ...(name === "pts" ? told : told.sort())];
}

const inOrder = (layers: string): string[] => layers.split(" ").sort();
const withOuterCopper = (layers: string): string => inOrder(layers.replace("*.Cu", "F.Cu B.Cu")).join(" ");

/** Some KiCads write more zeros, and some have one word for both outer layers. */
const valueIn = (atom: string): string =>
  /^-?\d+\.\d*0$/.test(atom) ? String(Number(atom)) : atom === "F&B.Cu" ? "F.Cu B.Cu" : written(atom);

/** An angle from 0 to 360: -90 and 270 are one. */
const fullTurns = (angle: string): string => String(((Number(angle) % 360) + 360) % 360);

function fillChange(before: ItemState, after: ItemState): string {
  const [was, is] = [fillOf(before), fillOf(after)];
  if (was === is || withoutBlanks(was) === withoutBlanks(is)) return "";
  return is ? (was ? REFILLED : "filled") : "fill removed";
}

/** A change's detail when KiCad filled a zone round what changed in it, and nothing else of it is new. */
export const REFILLED = "filled anew";

const withoutBlanks = (text: string): string => text.replace(/\s+/g, "");
