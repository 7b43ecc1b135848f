// Builds KiCad forms and writes them laid out as KiCad 9 and 10 lay out their own files, so that KiCad's next save
// changes nothing. An atom is written exactly as it is: quote texts with `str`, never with `kw`.
import { sliceIn } from "./cst/lists.js";
import { type CstList, glance } from "./cst.js";

/** A form to be written: a name and what follows it. */
export interface KicadExpr {
  name: string;
  items: KicadItem[];
}

/** A token exactly as it is to stand in the file, quotes and escapes included. */
export interface KicadAtom {
  atom: string;
}

export type KicadItem = KicadExpr | KicadAtom;

/** A line of leading atoms takes no further atom from this length on. A tab counts as one character. */
export const TOKEN_WRAP_COLUMN = 72;
/** A line of packed points takes no further point from this length on. */
export const XY_WRAP_COLUMN = 99;

/** A text as a quoted KiCad string. */
export function quote(text: string): string {
  return `"${text.replace(/[\\"\n\r\t]/g, (c) => ESCAPES[c as keyof typeof ESCAPES])}"`;
}

const ESCAPES = { "\\": "\\\\", '"': '\\"', "\n": "\\n", "\r": "\\r", "\t": "\\t" };

/** A number's text with at most that many decimals. Schematics use 4. Board lengths have `mmText` instead. */
export function number(n: number, decimals = 4): string {
  if (!Number.isFinite(n)) throw new Error(`not a number: ${n}`);
  const text = n.toFixed(decimals).replace(/\.?0+$/, "");
  return text === "-0" ? "0" : text;
}

/** A keyword, a bare token or a number in its final text. */
export function kw(text: string): KicadAtom {
  return { atom: text };
}

/** A quoted string. */
export function str(text: string): KicadAtom {
  return { atom: quote(text) };
}

export function num(n: number, decimals = 4): KicadAtom {
  return { atom: number(n, decimals) };
}

/** A form. Texts become keywords, numbers get 4 decimals; absent and false items are left out. */
export function L(name: string, ...items: (KicadItem | string | number | false | null | undefined)[]): KicadExpr {
  const kept: KicadItem[] = [];
  for (const item of items) {
    if (item === undefined || item === null || item === false) continue;
    kept.push(typeof item === "string" ? kw(item) : typeof item === "number" ? num(item) : item);
  }
  return { name, items: kept };
}

/** Whether an item is a form rather than an atom. */
export function isFList(item: KicadItem): item is KicadExpr {
  return "name" in item;
}

/** The first form of that name among a form's items. */
export function fchild(form: KicadExpr, name: string): KicadExpr | undefined {
  for (const item of form.items) if (isFList(item) && item.name === name) return item;
  return undefined;
}

export function fchildren(form: KicadExpr, name: string): KicadExpr[] {
  return form.items.filter((item): item is KicadExpr => isFList(item) && item.name === name);
}

/** A parsed list as a form that is written back with every atom as it stands in the text. */
export function toForm(text: string, list: CstList): KicadExpr {
  const form = (from: CstList): KicadExpr => ({
    name: from.name,
    items: from.items.map((item) =>
      item.kind === "list" ? form(glance(item)) : { atom: sliceIn(text, from, item.start, item.end) },
    ),
  });
  return form(glance(list));
}

/** A form's text for a first line that already has `depth` tabs before it. */
export function format(form: KicadExpr, depth = 0): string {
  const lines: string[] = [];
  write(form, depth, lines);
  return lines.join("\n").slice(depth);
}

/** Adds a form's lines, each with its full indentation. */
function write(form: KicadExpr, depth: number, lines: string[]): void {
  const tabs = "\t".repeat(depth);
  const inner = `${tabs}\t`;
  const { name, items } = form;
  const before = lines.length;
  let line = `${tabs}(${name}`;
  let i = 0;
  for (; i < items.length; i++) {
    const item = items[i]!;
    if (isFList(item)) break;
    if (line.length >= TOKEN_WRAP_COLUMN) {
      lines.push(line);
      line = inner + item.atom;
    } else line += ` ${item.atom}`;
  }
  if (i === items.length) {
    if (lines.length === before) lines.push(`${line})`);
    else lines.push(line, `${tabs})`);
    return;
  }
  lines.push(line);
  const rest = items.slice(i);
  if (name === "pts" && rest.every(isFList)) writePoints(rest, depth + 1, lines);
  else {
    for (const item of rest) {
      if (isFList(item)) write(item, depth + 1, lines);
      else lines[lines.length - 1] += ` ${item.atom}`;
    }
  }
  if (isFList(items[items.length - 1]!)) lines.push(`${tabs})`);
  else lines[lines.length - 1] += ")";
}

/** Points stand several to a line; anything else among them (an arc) has lines of its own. */
function writePoints(points: KicadExpr[], depth: number, lines: string[]): void {
  const tabs = "\t".repeat(depth);
  let line = "";
  for (const point of points) {
    if (point.name === "xy") {
      const text = format(point, depth);
      if (line !== "" && line.length < XY_WRAP_COLUMN) line += ` ${text}`;
      else {
        if (line !== "") lines.push(line);
        line = tabs + text;
      }
    } else {
      if (line !== "") lines.push(line);
      line = "";
      write(point, depth, lines);
    }
  }
  if (line !== "") lines.push(line);
}
