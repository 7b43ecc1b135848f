// Takes a change out of a JSON text that has changed further since, such as KiCad's project file: KiCad completes that
// with its own defaults when a board is only looked at.
import { members, Scanner } from "./jsonsplice.js";

/**
 * The JSON `text` without the change that led from `before` to `after`, all else left as it stands. Null when one of the
 * values that it changed has changed since.
 */
export function withoutJsonChange(text: string, before: string, after: string): string | null {
  const value = (json: string) => {
    const { start, end } = new Scanner(json).value();
    return json.slice(start, end);
  };
  const now = value(text);
  const left = without(now, value(before), value(after), "\n");
  return left && text.replace(now, () => left);
}

/** The same for one value; `line` begins the line that it ends on. */
function without(now: string, before: string, after: string, line: string): string | null {
  const [is, was, made] = [now, before, after].map((json) => JSON.parse(json));
  if (same(was, made)) return now;
  const inner = `${line}  `;
  const enclosed = (entries: string[], [open, close]: string) =>
    entries.length > 0 ? `${open}${inner}${entries.join(`,${inner}`)}${line}${close}` : `${open}${close}`;
  const all = [is, was, made];
  const [nows, olds, news] = [now, before, after].map(valuesOf) as [Values, Values, Values];

  if (all.every(Array.isArray)) {
    if (is.length !== made.length || !made.every((entry: unknown, i: number) => alike(entry, is[i]))) return null;
    const added = made.filter((entry: unknown) => !was.some((old: unknown) => alike(old, entry)));
    if (!added.every((entry: unknown) => covers(is[made.indexOf(entry)], entry))) return null;
    const left = was.map((old: unknown, i: number) => {
      const at = made.findIndex((entry: unknown) => alike(old, entry));
      return at < 0 ? olds.get(i)! : without(nows.get(at)!, olds.get(i)!, news.get(at)!, inner);
    });
    return left.includes(null) ? null : enclosed(left, "[]");
  }

  if (!all.every(isObject)) return same(is, made) ? before : null;
  const left = new Map(nows);
  for (const key of new Set([...olds.keys(), ...news.keys()])) {
    const [here, old, other] = [nows.get(key), olds.get(key), news.get(key)];
    if (old === undefined) {
      if (here === undefined || !covers(JSON.parse(here), JSON.parse(other!))) return null;
      left.delete(key);
    } else if (other === undefined) {
      if (here !== undefined) return null;
      left.set(key, old);
    } else if (here !== undefined) {
      const taken = without(here, old, other, inner);
      if (taken === null) return null;
      left.set(key, taken);
    } else if (!same(JSON.parse(old), JSON.parse(other))) return null;
  }
  return enclosed(
    [...left].map(([key, value]) => `${JSON.stringify(key)}: ${value}`),
    "{}",
  );
}

type Values = Map<string | number, string>;

const valuesOf = (json: string): Values =>
  new Map(members(json, 0)?.map(({ key, span }) => [key, json.slice(span.start, span.end)]));

type Json = Readonly<Record<string, unknown>>;

const isObject = (value: unknown): value is Json =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** Whether a value holds all of another; objects may have more members. */
function covers(value: unknown, other: unknown): boolean {
  if (Array.isArray(value) && Array.isArray(other))
    return value.length === other.length && value.every((entry, i) => covers(entry, other[i]));
  if (isObject(value) && isObject(other))
    return Object.keys(other).every((key) => Object.hasOwn(value, key) && covers(value[key], other[key]));
  return value === other;
}

const same = (a: unknown, b: unknown): boolean => covers(a, b) && covers(b, a);

/** Whether two entries of lists are one and the same: net classes go by their names. */
const alike = (a: unknown, b: unknown): boolean =>
  isObject(a) && isObject(b) && a.name !== undefined ? a.name === b.name : same(a, b);
