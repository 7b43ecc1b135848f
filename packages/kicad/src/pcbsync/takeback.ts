// Takes a change of parts' fields and flags out of a board or a sheet that has changed further since. Nothing else there
// depends on these: a part's place, its copper and its wires are another matter.
import { isSourcingField } from "@gavrovesk/protocol/fabs";
import { atomsOf, type CstList, type CstNode, firstOf, glance, parseCst, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";

/**
 * The `text` without the change that led from `before` to `after`. Null when that changed more than fields and
 * flags, or when one of these has changed since.
 */
export function withoutFieldChange(text: string, before: string, after: string): string | null {
  const [old, made] = [parseCst(before).items, parseCst(after).items];
  if (old.length !== made.length) return null;
  const now = new Map(
    parseCst(text)
      .items.filter(isPart)
      .map((part) => [uuidOf(part), part]),
  );
  const edit = new TextEdit(text);
  for (const [i, is] of made.entries()) {
    const was = old[i]!;
    const [oldText, newText] = [textOf(before, was), textOf(after, is)];
    if (oldText === newText) continue;
    if (!isPart(was) || !isPart(is) || kept(before, was) !== kept(after, is)) return null;
    const part = now.get(uuidOf(is));
    if (!part) return null;
    if (textOf(text, part) === newText) edit.replace(part, oldText);
    else if (!takeBack(edit, fieldsOf(text, part), fieldsOf(before, was), fieldsOf(after, is))) return null;
  }
  return edit.apply();
}

/**
 * Takes back what a change did to the fields and flags of a part of which others have changed something else since: moved a
 * value's text, say, or used the part's sheet once more. Answers whether that can be told apart.
 */
function takeBack(edit: TextEdit, here: Fields, old: Fields, made: Fields): boolean {
  // A part number that came since is the new value's: beside the old one, an order would take the wrong part.
  const ordered = [...new Set([...here.keys(), ...old.keys(), ...made.keys()])].filter(isOrdered);
  const differs = (name: string, one: Fields, other: Fields) =>
    one.get(name)?.value?.text !== other.get(name)?.value?.text;
  if (
    ordered.some((name) => differs(name, old, made)) &&
    ordered.some((name) => differs(name, made, here) && differs(name, old, here))
  )
    return false;
  return [...new Set([...old.keys(), ...made.keys()])].every((name) => {
    const [now, was, is] = [here.get(name), old.get(name), made.get(name)];
    if (was?.text === is?.text || now?.text === was?.text) return true;
    if (now?.text === is?.text) {
      if (now && was) edit.replace(now.node, was.text);
      else if (now) edit.remove(now.node);
      return now !== undefined;
    }
    // It was only given another value, and was moved or hidden since.
    if (!now?.value || !was?.value || was.rest !== is?.rest || now.value.text !== is.value?.text) return false;
    edit.replace(now.value.node, was.value.text);
    return true;
  });
}

/** Whether a field says which part is bought. */
const isOrdered = (name: string): boolean =>
  name === "property Value" || isSourcingField(name.replace("property ", ""));

interface Words {
  node: CstNode;
  text: string;
}

interface Field extends Words {
  /** Flags have none. */
  value?: Words;
  /** All but its value. */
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
      return [[`property ${name}`, { ...words(item), ...(value && { value: words(value) }), rest: rest.join("\n") }]];
    }),
  );
}

/** A footprint of a board, or a symbol of a sheet. */
const isPart = (node: CstNode): node is CstList =>
  node.kind === "list" && (node.name === "footprint" || node.name === "symbol");

const uuidOf = (part: CstList) => firstOf(glance(part), "uuid");

const FLAGS = new Set(["attr", "dnp", "exclude_from_sim", "in_bom", "on_board"]);

/** A part's text without its fields and flags. */
const kept = (text: string, part: CstList): string =>
  glance(part)
    .items.filter((item) => item.kind === "atom" || !(FLAGS.has(item.name) || isField(item)))
    .map((item) => textOf(text, item))
    .join("\n");

const isField = (item: CstList) => item.name === "property" && atomsOf(item)[0] !== "Reference";
