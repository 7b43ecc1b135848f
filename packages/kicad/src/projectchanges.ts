// What somebody has set otherwise in KiCad's project file, in words. KiCad completes that file
// by itself, which is no change.

import { EDITED } from "@gavrovesk/protocol/kicad/compare";
import { settingChange } from "@gavrovesk/protocol/kicad/settings";
import { unique } from "@gavrovesk/protocol/lists";
import { firstFew } from "@gavrovesk/protocol/text";
import {
  BY_TURNS,
  DEFAULT,
  isFilled,
  isNamedList,
  isObject,
  isStill,
  NAMED,
  NOTES,
  nameOf,
  onlyFilledIn,
  patternOf,
  same,
  withoutEchoes,
} from "./jsontakeback.js";

export interface ProjectChange {
  /** As what a person knows the settings. */
  heading: string;
  /** All that stands under it, as JSON. */
  before: string;
  after: string;
  detail: string;
}

const HEADINGS: ReadonlyMap<string, string> = new Map([
  ["net_settings", "Net classes"],
  ["text_variables", "Text variables"],
  ["board", "Board setup"],
  ["schematic", "Schematic setup"],
  ["erc", "ERC"],
]);
const OTHERS = "Project settings";

const CHANGES_TOLD = 8;
const LONGEST = 40;

/** One for each heading under which two versions of the file differ. */
export function projectChanges(before: string, after: string): ProjectChange[] {
  if (before === after) return [];
  const [was, is] = [before, after].map(settingsIn).map(withoutEchoes);
  if (!was || !is) return [{ heading: OTHERS, before, after, detail: EDITED }];
  return [...HEADINGS.values(), OTHERS].flatMap((heading) => {
    const under = ([key]: [string, unknown]) => (HEADINGS.get(key) ?? OTHERS) === heading;
    const [old, now] = [was, is].map((all) => Object.fromEntries(Object.entries(all).filter(under)));
    const detail = firstFew(unique(differences([], old, now, false).flatMap(toldAs)), CHANGES_TOLD, ", ");
    return detail ? { heading, before: JSON.stringify(old), after: JSON.stringify(now), detail } : [];
  });
}

/** Whether KiCad checks a board otherwise by one version of the file than by the other. */
export function rulesDiffer(before: string, after: string): boolean {
  const [was, is] = [before, after].map(settingsIn).map(withoutEchoes);
  return was && is ? differences([], rulesIn(was), rulesIn(is), false).length > 0 : before !== after;
}

/** What two later versions of the file have both set otherwise than it was, and not alike. */
export function setTwice(before: string, one: string, other: string): string[] {
  const [was, mine, theirs] = [before, one, other].map(settingsIn);
  if (!was || !mine || !theirs) return [];
  const since = differences([], was, theirs, false);
  const clash = (set: Setting) => since.some((other) => meet(set.path, other.path) && !alike(set.is, other.is));
  // KiCad makes the assignments anew whenever it loads the project: the patterns tell what was set.
  const isOwn = ({ path }: Setting) => !path.includes("netclass_assignments");
  return unique(
    differences([], was, mine, false)
      .filter((set) => isOwn(set) && clash(set))
      .map(({ path }) => wordsOf(path)),
  );
}

/** Whether one of two settings is the other, or holds it. */
const meet = (one: readonly string[], other: readonly string[]): boolean =>
  one.every((key, i) => i >= other.length || key === other[i]);

const alike = (one: unknown, other: unknown): boolean =>
  isObject(one) && isObject(other) ? isStill(one, other) || isStill(other, one) : same(one, other);

const rulesIn = ({ board, net_settings }: Readonly<Record<string, unknown>>) => ({
  design_settings: isObject(board) ? board.design_settings : undefined,
  net_settings,
});

function settingsIn(text: string): Readonly<Record<string, unknown>> | null {
  try {
    const settings: unknown = JSON.parse(text);
    return isObject(settings) ? settings : null;
  } catch {
    return null; // somebody's own hand left comments or half a file
  }
}

interface Setting {
  path: readonly string[];
  was: unknown;
  is: unknown;
}

/** @param isNamed whether the person named the members, so that one that is new is no default of KiCad's */
function differences(path: readonly string[], was: unknown, is: unknown, isNamed: boolean): Setting[] {
  if (same(was, is)) return [];
  const all = [was, is].map((value) => value ?? (isNamed ? {} : []));
  const areLists = all.every(isNamedList);
  if (areLists || all.every(isObject)) {
    const [old, now] = all.map(membersOf) as [Members, Members];
    const isClass = path.at(-2) === "classes" && path.at(-1) !== DEFAULT;
    return unique([...old.keys(), ...now.keys()]).flatMap((key) => {
      const isMade = isNamed || areLists || NAMED.has(key) || (isClass && !isFilled(key, now.get(key)));
      const isLeftOut = BY_TURNS.has(key) || (path.at(-2) === "classes" && isFilled(key, old.get(key)));
      const isFilledIn = old.has(key) ? !now.has(key) && isLeftOut : !isMade;
      if (isFilledIn || NOTES.has(key)) return [];
      return differences([...path, key], old.get(key), now.get(key), NAMED.has(key));
    });
  }
  if (was && is && onlyFilledIn(JSON.stringify(was), JSON.stringify(is))) return [];
  return [{ path, was, is }];
}

/** Nothing for what reads the same, such as an empty text and none. */
function toldAs({ path, was, is }: Setting): string | [] {
  const change = changeOf(path, was, is);
  return change === null ? [] : `${wordsOf(path)} ${change}`;
}

/** Of lengths. People name the text variables. */
function unitOf(path: readonly string[]): string {
  if (path[0] === "text_variables") return "";
  return path[0] === "schematic" || /^(?:bus|wire)_width$/.test(path.at(-1)!) ? "mils" : "mm";
}

type Members = ReadonlyMap<string, unknown>;

/** A pattern stands for the net class that it gives. */
const membersOf = (value: unknown): Members =>
  isNamedList(value)
    ? new Map(value.map((entry) => [nameOf(entry)!, entry.netclass ?? entry]))
    : new Map(Object.entries(value as object));

/** What only groups the others says nothing to a person. */
const GROUPS: ReadonlySet<string> = new Set([
  ...HEADINGS.keys(),
  ...["classes", "design_settings", "netclass_assignments", "netclass_patterns", "rules"],
]);

const wordsOf = (path: readonly string[]): string =>
  path
    .filter((key, i) => i > 2 || !GROUPS.has(key))
    .map((key) => (path[1] === "netclass_patterns" ? netOf(key) : key))
    .map((key) => (/^[a-z0-9_]+$/.test(key) ? key.replaceAll("_", " ") : key))
    .join(" ");

/** The name of the only net that a pattern takes; else the pattern. */
function netOf(pattern: string): string {
  const net = pattern.replace(/\\(.)/g, "$1");
  return patternOf(net) === pattern ? net : pattern;
}

function changeOf(path: readonly string[], was: unknown, is: unknown): string | null {
  const [old, now] = [was, is].map((value) => (Array.isArray(value) ? value : [value]));
  if (old!.some(isObject) || now!.some(isObject))
    return was === undefined ? "added" : is === undefined ? "removed" : EDITED;
  const [from = "", to = ""] = [old, now].map((values) => values!.join(" "));
  if (from === to) return null;
  return from.length > LONGEST || to.length > LONGEST ? EDITED : settingChange(wordsOf(path), from, to, unitOf(path));
}
