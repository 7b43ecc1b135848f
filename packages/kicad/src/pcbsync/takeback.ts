// Takes a change of parts' fields and flags out of a board or a sheet that has changed further since. Nothing else
// there depends on these: a part's place, its copper and its wires are another matter.
import { isSourcingField } from "@gavrovesk/protocol/fabs";
import { isSameButIds, withoutIds } from "@gavrovesk/protocol/kicad/compare";
import { sameValue, tellsPart } from "@gavrovesk/protocol/partvalue";
import { atomsOf, type CstList, type CstNode, child, childrenOf, firstOf, glance, parseCst, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { toForm } from "../format.js";

/**
 * The `text` without the change that led from `before` to `after`. Null when that changed more than fields and
 * flags, or when one of these has changed since.
 */
export function withoutFieldChange(text: string, before: string, after: string): string | null {
  const [old, made] = [parseCst(before).items, parseCst(after).items];
  if (old.length !== made.length) return null;
  const now = partsIn(text);
  const edit = new TextEdit(text);
  for (const [i, is] of made.entries()) {
    const was = old[i]!;
    const [oldText, newText] = [textOf(before, was), textOf(after, is)];
    if (oldText === newText) continue;
    const part = isPart(is) && now.get(uuidOf(is));
    const left = part ? partWithoutFieldChange(textOf(text, part), oldText, newText) : null;
    if (!part || left === null) return null;
    edit.replace(part, left);
  }
  return edit.apply();
}

/** The same of the text of one part. */
export function partWithoutFieldChange(text: string, before: string, after: string): string | null {
  const [now, was, is] = [text, before, after].map((each) => parseCst(each)) as [CstList, CstList, CstList];
  if (![now, was, is].every(isPart) || kept(before, was) !== kept(after, is)) return null;
  if (text === after) return before;
  const edit = new TextEdit(text);
  return takeBack(edit, fieldsOf(text, now), fieldsOf(before, was), fieldsOf(after, is)) ? edit.apply() : null;
}

/**
 * A change, from `start` to `end`, less what others have decided anew in the `text` since: they gave a field yet
 * another value, put the part elsewhere, or removed the field or the part. Taken out, it leaves that. A part
 * number goes with the rest of the part as they saw it: it only stays where they decided anew all that the change
 * said of which part is bought.
 */
export function lessDecidedSince(text: string, start: string, end: string): [before: string, after: string] {
  const [before, after] = lessPlacedSince(text, start, end);
  const [now, old] = [text, before].map((each) => partsIn(each)) as [Parts, Parts];
  const [was, is] = [new TextEdit(before), new TextEdit(after)];
  for (const [id, made] of partsIn(after)) {
    const [left, first] = [now.get(id), old.get(id)];
    if (!first || textOf(before, first) === textOf(after, made)) continue;
    if (!left) {
      is.replace(made, textOf(before, first));
      continue;
    }
    const [here, then, since] = [fieldsOf(text, left), fieldsOf(before, first), fieldsOf(after, made)];
    const own = [...new Set([...then.keys(), ...since.keys()])].filter((name) => differs(name, then, since));
    const decided = own.filter((name) => differs(name, since, here) && differs(name, then, here));
    const isTheirPart = own.every((name) => !(isOrdered(name) || name === FOOTPRINT) || decided.includes(name));
    for (const name of decided) {
      if (isForBuying(name) && !isTheirPart) continue;
      const [theirs, value, second] = [here, then, since].map((fields) => fields.get(name));
      if (theirs?.value && value?.value && second?.value) {
        was.replace(value.value.node, theirs.value.text);
        is.replace(second.value.node, theirs.value.text);
      } else if (value && second) is.replace(second.node, value.text);
      else if (second) is.remove(second.node);
      else was.remove(value!.node);
    }
  }
  return [was.apply(), is.apply()];
}

/** The same of the places of parts alone. On a sheet, fields have places of their own, which go with the part's. */
function lessPlacedSince(text: string, before: string, after: string): [before: string, after: string] {
  const [now, old] = [text, before].map((each) => partsIn(each)) as [Parts, Parts];
  const [was, is] = [new TextEdit(before), new TextEdit(after)];
  for (const [id, made] of partsIn(after)) {
    const [left, first] = [now.get(id), old.get(id)];
    if (!left || !first || textOf(before, first) === textOf(after, made)) continue;
    const [here, then, since] = [placesOf(text, left), placesOf(before, first), placesOf(after, made)];
    if (new Set([here, then, since].map((places) => places.get("")?.text)).size < 3) continue;
    for (const [edit, places] of [[was, then] as const, [is, since] as const])
      for (const [name, { node }] of places) if (here.has(name)) edit.replace(node, here.get(name)!.text);
  }
  return [was.apply(), is.apply()];
}

/** Where a part stands, under no name, and its fields. */
function placesOf(text: string, part: CstList): ReadonlyMap<string, Words> {
  const own = glance(part);
  const lists = [
    ["", own] as const,
    ...childrenOf(own, "property").map((list) => [atomsOf(list)[0] ?? "", list] as const),
  ];
  return new Map(
    lists.flatMap(([name, list]) => {
      const node = child(list, "at");
      return node ? [[name, { node, text: textOf(text, node) }] as const] : [];
    }),
  );
}

/**
 * Takes back what a change did to the fields and flags of a part of which others have changed something else since:
 * moved a value's text, say, or used the part's sheet once more. Answers whether that can be told apart.
 */
function takeBack(edit: TextEdit, here: Fields, old: Fields, made: Fields): boolean {
  const names = [...new Set([...here.keys(), ...old.keys(), ...made.keys()])];
  const own = names.filter((name) => differs(name, old, made));
  const since = names.filter((name) => differs(name, made, here) && differs(name, old, here));
  // A part number that came since is for the new value and footprint: with the old ones, the wrong part
  // would be bought. Where the change only gave the part a number, or others cleared theirs, nothing is left
  // that could name another part.
  const back = own.filter((name) => isGiven(old, name));
  const theirs = since.filter((name) => isGiven(here, name));
  if (back.some(isOrdered) && theirs.some(isOrdered)) return false;
  if (back.includes(FOOTPRINT) && theirs.some(isForBuying)) return false;
  // So is a datasheet, unless the part only got its first number, or its value in other words.
  const isOther = own.some((name) => namesAnother(name, wordsIn(old, name), wordsIn(made, name)));
  if (isOther && theirs.some((name) => tellsPart(fieldName(name)))) return false;
  return [...new Set([...old.keys(), ...made.keys()])].every((name) => {
    const [now, was, is] = [here.get(name), old.get(name), made.get(name)];
    if (same(was, is) || same(now, was)) return true;
    // One with another id was given anew by others since.
    if (now?.text === is?.text) {
      if (!now) return putBack(edit, name, here, old);
      if (was) edit.replace(now.node, was.text);
      else edit.remove(now.node);
      return true;
    }
    // It was only given another value, and was moved or hidden since.
    if (!now?.value || !was?.value || was.rest !== is?.rest || now.value.text !== is.value?.text) return false;
    edit.replace(now.value.node, was.value.text);
    return true;
  });
}

const same = (one: Field | undefined, other: Field | undefined): boolean =>
  one === other || (!!one && !!other && isSameButIds(one.text, other.text));

const differs = (name: string, one: Fields, other: Fields): boolean =>
  one.get(name)?.value?.text !== other.get(name)?.value?.text;

/** Gives a part a field back that it has lost, after the one that it had followed. Flags have other places. */
function putBack(edit: TextEdit, name: string, here: Fields, old: Fields): boolean {
  const fields = [...old.keys()].filter((each) => each.startsWith("property "));
  const last = fields.slice(0, Math.max(0, fields.indexOf(name))).findLast((each) => here.has(each));
  if (last === undefined) return false;
  const { text } = old.get(name)!;
  edit.insertAfter(here.get(last)!.node, toForm(text, parseCst(text)));
  return true;
}

const FOOTPRINT = "property Footprint";

/** Whether a field says which part is bought. */
const isOrdered = (name: string): boolean => name === "property Value" || isForBuying(name);

const isForBuying = (name: string): boolean => isSourcingField(fieldName(name));

const fieldName = (name: string): string => name.replace("property ", "");

/** Whether a field's new words say that another part is bought. */
const namesAnother = (name: string, was: string, is: string): boolean =>
  name === "property Value" ? !sameValue(was, is) : isForBuying(name) && was !== "" && is !== "";

const isGiven = (fields: Fields, name: string): boolean => !/^~?$/.test(wordsIn(fields, name));

function wordsIn(fields: Fields, name: string): string {
  const node = fields.get(name)?.value?.node;
  return node?.kind === "atom" ? node.value.trim() : "";
}

interface Words {
  node: CstNode;
  text: string;
}

interface Field extends Words {
  /** Flags have none. */
  value?: Words;
  /** All but its value and its id. */
  rest: string;
}

type Fields = ReadonlyMap<string, Field>;

/** A part's fields and flags. */
function fieldsOf(text: string, part: CstList): Fields {
  const words = (node: CstNode): Words => ({ node, text: textOf(text, node) });
  return new Map(
    glance(part).items.flatMap((item): [string, Field][] => {
      if (item.kind === "atom" || !(FLAGS.has(item.name) || isField(item))) return [];
      if (FLAGS.has(item.name)) return [[item.name, { ...words(item), rest: "" }]];
      const value = item.items.findLast((one) => one.kind === "atom");
      const rest = item.items.filter((one) => one !== value).map((one) => textOf(text, one));
      const name = atomsOf(item).slice(0, -1).join(" ");
      const field = { ...words(item), ...(value && { value: words(value) }), rest: withoutIds(rest.join("\n")) };
      return [[`property ${name}`, field]];
    }),
  );
}

/** A footprint of a board, or a symbol of a sheet. */
const isPart = (node: CstNode): node is CstList =>
  node.kind === "list" && (node.name === "footprint" || node.name === "symbol");

type Parts = ReadonlyMap<string | undefined, CstList>;

const partsIn = (text: string): Parts =>
  new Map(
    parseCst(text)
      .items.filter(isPart)
      .map((part) => [uuidOf(part), part]),
  );

const uuidOf = (part: CstList) => firstOf(glance(part), "uuid");

const FLAGS = new Set(["attr", "dnp", "exclude_from_sim", "in_bom", "on_board"]);

/** A part's text without its fields and flags. */
const kept = (text: string, part: CstList): string =>
  glance(part)
    .items.filter((item) => item.kind === "atom" || !(FLAGS.has(item.name) || isField(item)))
    .map((item) => textOf(text, item))
    .join("\n");

const isField = (item: CstList) => item.name === "property" && atomsOf(item)[0] !== "Reference";
