// Takes a change out of a JSON text that has changed further since, such as KiCad's project file: KiCad completes that
// with its own defaults when a board is only looked at, and sorts the net classes.
import { members, Scanner } from "./jsonsplice.js";

/**
 * The JSON `text` without the change that led from `before` to `after`, all else left as it stands. Null when one of
 * the values that it changed has changed since, or when something would name a net class that there is not.
 * @param leavesTheirs what has changed since stays instead, and with a net class all that names it
 */
export function withoutJsonChange(text: string, before: string, after: string, leavesTheirs = false): string | null {
  const value = (json: string) => {
    const { start, end } = new Scanner(json).value();
    return json.slice(start, end);
  };
  const now = value(text);
  const theirs = leavesTheirs ? classesChangedSince(text, before, after) : null;
  const left = without(now, value(before), value(after), "\n", theirs);
  return left && text.replace(now, () => left);
}

/** The net classes, by name, whose settings were changed again since the change from `before` to `after`. */
export function classesChangedSince(text: string, before: string, after: string): string[] {
  const [now, was, made] = [text, before, after].map(classesIn) as [Classes, Classes, Classes];
  return [...new Set([...was.keys(), ...made.keys()])].filter((name) => {
    const [here, old, left] = [now.get(name), was.get(name), made.get(name)];
    return !same(old, left) && !same(here, old) && !(here && left && isStill(here, left));
  });
}

type Classes = ReadonlyMap<string, Json>;

function classesIn(text: string): Classes {
  const settings = JSON.parse(text).net_settings;
  const classes = isObject(settings) ? settings.classes : null;
  return new Map(isNamedList(classes) ? classes.map((entry) => [nameOf(entry)!, entry]) : []);
}

/** Stands for a member that there is not. */
const NONE = "null";

/**
 * The same for one value.
 * @param line begins the line that it ends on
 * @param theirs net classes that stay, as does all that has changed since; null where nothing may
 */
function without(
  now: string,
  before: string,
  after: string,
  line: string,
  theirs: readonly string[] | null,
): string | null {
  const [is, was, made] = [now, before, after].map((json) => JSON.parse(json));
  if (same(was, made) || same(is, was)) return now;
  if (same(is, made) && !theirs?.some((name) => mentions([was, is], name))) return before;
  const all = was === null ? [is, made] : [is, was, made];
  const isList = all.every(isNamedList);
  if (!isList && !all.every(isObject)) return null;

  const inner = `${line}  `;
  const [nows, olds, news] = [now, before, after].map(valuesOf) as [Values, Values, Values];
  const left = new Map(nows);
  for (const key of new Set([...olds.keys(), ...news.keys()])) {
    const [here, old, other] = [left.get(key), olds.get(key), news.get(key)];
    if (theirs?.some((name) => [here, old, other].some((json) => json && isAbout(JSON.parse(json), name, isList))))
      continue;
    if (here === undefined) {
      if (old !== undefined && other === undefined) left.set(key, old);
      else if (old !== undefined && !theirs && !same(JSON.parse(old), JSON.parse(other!))) return null;
    } else {
      // What an entry holds belongs together, such as the diameter of a class's vias and their drill.
      const kept = isList ? null : theirs;
      const taken = isList && old === undefined ? NONE : without(here, old ?? NONE, other ?? NONE, inner, kept);
      if (taken === null || (isList && taken !== here && !isStill(JSON.parse(here), JSON.parse(other!)))) {
        if (theirs) continue;
        return null;
      }
      if (taken === NONE && old === undefined) left.delete(key);
      else left.set(key, taken);
    }
  }
  if (left.size === nows.size && [...left].every(([key, json]) => nows.get(key) === json)) return now;
  const names = [nows, olds, news].flatMap((values) => namesIn(parsed(values)));
  const lacked = lacking(nows, names);
  if (lacking(left, names).some((name) => !lacked.includes(name))) return null;
  if (left.size === 0 && was === null) return before;

  const [open, close] = isList ? "[]" : "{}";
  const entries = [...left].map(([key, value]) => (isList ? value : `${JSON.stringify(key)}: ${value}`));
  return entries.length > 0 ? `${open}${inner}${entries.join(`,${inner}`)}${line}${close}` : `${open}${close}`;
}

/** What these hold is named by the person, so that each member is a setting. */
export const NAMED: ReadonlySet<string> = new Set([
  "bus_aliases",
  "net_colors",
  "netclass_assignments",
  "text_variables",
]);
/**
 * KiCad's own notes: the format, which a newer one raises, where files were last exported to, and what the sheets are.
 */
export const NOTES: ReadonlySet<string> = new Set(["last_paths", "meta", "sheets", "uuid"]);
/** What KiCad 10.0's board editor leaves out of the file, and its schematic editor adds again. */
export const BY_TURNS: ReadonlyMap<string, unknown> = new Map<string, unknown>([
  ["field_name_whitespace", "warning"],
  ["variants", []],
]);

/** Whether a project file only has more members than before, as KiCad adds its defaults: nobody has set anything. */
export function onlyFilledIn(before: string, after: string): boolean {
  const keeps = (was: unknown, is: unknown, areClasses = false): boolean => {
    const keep = areClasses ? keepsClass : keeps;
    if (Array.isArray(was) && Array.isArray(is))
      return was.length === is.length && was.every((entry) => is.some((other) => keep(entry, other)));
    if (!isObject(was) || !isObject(is)) return same(was, is);
    return Object.entries(was).every(([key, value]) => {
      const there = Object.hasOwn(is, key) ? is[key] : BY_TURNS.get(key);
      return NOTES.has(key) || (NAMED.has(key) ? same(value, there) : keeps(value, there, key === "classes"));
    });
  };
  const keepsClass = (was: unknown, is: unknown): boolean =>
    keeps(was, is) && (!isObject(was) || !isObject(is) || nameOf(was) === DEFAULT || isStill(is, was));
  try {
    const [was, is] = [before, after].map((text) => withoutEchoes(JSON.parse(text)));
    return keeps(was, is);
  } catch {
    return false; // somebody's own hand left comments or half a file
  }
}

/** The net class pattern that takes exactly one net. KiCad reads a bare "USB_D+" as one that takes "USB_D", too. */
export const patternOf = (net: string): string => net.replace(/[\\^$.*+?()[\]|]/g, "\\$&");

/**
 * A project's settings without the net class assignments that a pattern says again: KiCad
 * drops and makes them as it likes.
 */
export function withoutEchoes<T>(settings: T): T {
  const nets = isObject(settings) && settings.net_settings;
  if (!isObject(nets) || !isObject(nets.netclass_assignments) || !isNamedList(nets.netclass_patterns)) return settings;
  const patterns = new Set(nets.netclass_patterns.map((entry) => `${nameOf(entry)} ${entry.netclass}`));
  const own = Object.entries(nets.netclass_assignments).filter(
    ([net, classes]) => ![classes].flat().every((name) => patterns.has(`${patternOf(net)} ${name}`)),
  );
  const netclass_assignments = own.length > 0 ? Object.fromEntries(own) : null;
  return { ...settings, net_settings: { ...nets, netclass_assignments } };
}

type Json = Readonly<Record<string, unknown>>;

/** The texts of an object's members by their keys, or of a list's entries by their names. */
type Values = Map<string, string>;

const valuesOf = (json: string): Values =>
  new Map(
    members(json, 0)?.map(({ key, span }) => {
      const value = json.slice(span.start, span.end);
      return [typeof key === "string" ? key : nameOf(JSON.parse(value))!, value];
    }),
  );

export const isObject = (value: unknown): value is Json =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** What tells an entry of a list from the others: a net class's name, or the nets that a pattern takes. */
export const nameOf = (entry: unknown): string | undefined => {
  const name = isObject(entry) ? (entry.name ?? entry.pattern) : undefined;
  return typeof name === "string" ? name : undefined;
};

export const isNamedList = (value: unknown): value is Json[] =>
  Array.isArray(value) &&
  value.every((entry) => nameOf(entry) !== undefined) &&
  new Set(value.map(nameOf)).size === value.length;

const parsed = (values: Values): unknown[] => [...values.values()].map((json) => JSON.parse(json));

/** The names by which others can refer to the entries of some lists. */
const namesIn = (lists: readonly unknown[]): unknown[] =>
  lists.flatMap((list) => (isNamedList(list) ? list.flatMap(({ name }) => name ?? []) : []));

/** Those of some names that the values mention though none of their lists has them. */
function lacking(values: Values, names: readonly unknown[]): unknown[] {
  const all = parsed(values);
  const there = namesIn(all);
  return names.filter((name) => !there.includes(name) && mentions(all, name));
}

/** Whether an entry of a list, or a single setting, names a net class. */
const isAbout = (value: unknown, name: string, isEntry: boolean): boolean =>
  (isEntry || !(isObject(value) || isNamedList(value))) && mentions([value], name);

const mentions = (value: unknown, name: unknown): boolean =>
  typeof value === "object" && value !== null
    ? Object.values(value).some((inner) => mentions(inner, name))
    : value === name;

export function same(a: unknown, b: unknown): boolean {
  if (Array.isArray(a) && Array.isArray(b)) return a.length === b.length && a.every((entry, i) => same(entry, b[i]));
  if (isObject(a) && isObject(b)) {
    const keys = Object.keys(a);
    return keys.length === Object.keys(b).length && keys.every((key) => Object.hasOwn(b, key) && same(a[key], b[key]));
  }
  // KiCad turns the one class of a net into a list of one.
  const [one, other] = [a, b].map((value) => (Array.isArray(value) && value.length === 1 ? value[0] : value));
  return one === other;
}

/** KiCad's own net class, the only one that it gives rules by itself. */
export const DEFAULT = "Default";

/** What KiCad 10.0 gives a net class that lacks its colors and its tuning profile. */
const FILLED: readonly unknown[] = ["", "rgba(0, 0, 0, 0.000)"];

/** Whether KiCad may have given this to a net class by itself: it numbers them anew when their settings are left. */
export const isFilled = (key: string, value: unknown): boolean => key === "priority" || FILLED.includes(value);

/** Whether an entry is as a change made it. */
export const isStill = (entry: Json, made: Json): boolean =>
  Object.keys({ ...entry, ...made }).every((key) =>
    Object.hasOwn(made, key) && key !== "priority" ? same(entry[key], made[key]) : isFilled(key, entry[key]),
  );
