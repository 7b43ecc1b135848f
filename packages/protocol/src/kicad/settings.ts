// What a board or a sheet says of itself besides its items: its page, a board's stackup and setup, and so on.

import { firstFew } from "../text.js";
import { isOwnName } from "./layers.js";
import { isTakenOver, layerTable } from "./oldboards.js";
import { atoms, child, children, isList, type SexprList } from "./sexpr.js";

type Setting = readonly [name: string, value: string];

/**
 * By what a person knows them as. KiCad numbers the layers itself, and how a board was plotted last is no part of the
 * design.
 */
const SETTINGS: readonly [heading: string, read: (root: SexprList) => Setting[]][] = [
  [
    "Page",
    (root) => ["paper", "page"].flatMap((name) => children(root, name)).map((paper) => ["", atoms(paper).join(" ")]),
  ],
  ["Title block", (root) => inside(root, "title_block").map(titleLine)],
  ["Stackup", (root) => [...inside(root, "general").filter(isThickness), ...stackupOf(root)].flatMap(stackupSettings)],
  ["Layers", (root) => layerTable(root).map(layerSetting)],
  ["Board setup", (root) => inside(root, "setup").filter(isSetup).map(setting)],
  ["Text variables", (root) => children(root, "property").map(named)],
];

/** Elsewhere people give the names. */
const MEASURED: ReadonlySet<string> = new Set(["Stackup", "Board setup"]);

const SETTINGS_TOLD = 8;

export interface SettingsChange {
  heading: string;
  /** The settings under it, each as a list. */
  before: SexprList;
  after: SexprList;
  detail: string;
}

/** One for each heading under which two files differ; none when either has nothing in it. */
export function settingsChanged(older: SexprList, newer: SexprList): SettingsChange[] {
  if (older.items.length === 0 || newer.items.length === 0) return [];
  const takenOver = isTakenOver(older, newer);
  return SETTINGS.flatMap(([heading, read]) => {
    const [old, now] = [byName(read(older)), byName(read(newer))];
    const unit = MEASURED.has(heading) ? "mm" : "";
    const changes = [...new Set([...old.keys(), ...now.keys()])]
      .filter((name) => (old.get(name) ?? "") !== (now.get(name) ?? ""))
      .filter((name) => !(takenOver && isLeftToKicad(heading, name)) || (old.has(name) && now.has(name)))
      .map((name) => `${name} ${settingChange(name, old.get(name), now.get(name), unit)}`.trim());
    const detail = firstFew(changes, SETTINGS_TOLD, ", ");
    return detail ? { heading, before: listOf(heading, old), after: listOf(heading, now), detail } : [];
  });
}

/**
 * What KiCad 6 and later have in the project's settings, leave out where it is as usual, or add to each board. Taken
 * over by one, a board has not changed in it.
 */
const isLeftToKicad = (heading: string, name: string): boolean =>
  heading === "Board setup" || (heading === "Layers" && !name.endsWith(".Cu"));

/** KiCad's names of lengths, as words; what it calls a length or an offset is in nanometres, or a share. */
const LENGTH =
  /(?:^| )(?:amplitude|clearance|connection|diameter|drill|gap|height|hole to hole|max error|origin|size(?: [hv])?|spacing|thickness|widths?)$/;

/** From what to what a setting went; `unit` is that of lengths. */
export function settingChange(name: string, was = "", is = "", unit = ""): string {
  // An origin has two numbers, and a dielectric's thickness may be "0.2 locked".
  const measured = (value: string) =>
    unit && LENGTH.test(name) ? value.replace(/^-?[\d.]+(?: (?:\+ )?-?[\d.]+)*(?= |$)/, `$& ${unit}`) : value;
  return is === "" ? `${measured(was) || "—"} → —` : `${was || "—"} → ${measured(is)}`;
}

const listOf = (name: string, settings: ReadonlyMap<string, string>): SexprList => ({
  name,
  items: [...settings].map(([name, value]) => ({ name, items: [value], start: 0, end: 0 })),
  start: 0,
  end: 0,
});

/** A dielectric of several sheets has a thickness for each. */
function byName(settings: readonly Setting[]): ReadonlyMap<string, string> {
  const values = new Map<string, string>();
  for (const [name, value] of settings) values.set(name, [values.get(name), value].filter(Boolean).join(" + "));
  return values;
}

const listsIn = (list: SexprList | undefined): SexprList[] => (list?.items ?? []).filter(isList);
const inside = (root: SexprList, name: string): SexprList[] => listsIn(child(root, name));

const isThickness = ({ name }: SexprList): boolean => name === "thickness";
const isSetup = ({ name }: SexprList): boolean => name !== "stackup" && name !== "pcbplotparams";

const stackupOf = (root: SexprList): SexprList[] =>
  inside(root, "setup")
    .filter(({ name }) => name === "stackup")
    .flatMap(listsIn);

const stackupSettings = (list: SexprList): Setting[] =>
  list.name === "layer"
    ? listsIn(list).map((inner) => [`${atoms(list)[0]} ${inner.name.replaceAll("_", " ")}`, onValue(inner)])
    : [setting(list)];

/** The words of a list whose first one is a name. */
function named(list: SexprList): Setting {
  const [name = "", ...value] = atoms(list);
  return [name, value.join(" ")];
}

function layerSetting([layer = "", type = "", shown]: readonly string[]): Setting {
  return [layer, isOwnName(layer, shown) ? `${type} ${shown}` : type];
}

/** Its comments are numbered. */
function titleLine(line: SexprList): Setting {
  const words = [line.name, ...atoms(line)];
  return [words.slice(0, -1).join(" "), words.at(-1)!];
}

const setting = (list: SexprList): Setting => [
  list.name.replaceAll("_", " "),
  list.name === "tenting" ? tenting(list) : onValue(list),
];

/** Vias are tented on both sides where a board does not say, which KiCad writes down at its next save. */
function tenting(list: SexprList): string {
  const sides = onValue(list) || "none";
  return sides === "front back" ? "" : sides;
}

/** What is off reads as absent: a newer KiCad also writes what an older one left out. */
function onValue(list: SexprList): string {
  const words = list.items.map((item) => {
    if (!isList(item)) return item;
    const value = atoms(item).join(" ");
    return value === "yes" ? item.name : value === "no" ? "" : `${item.name} ${value}`;
  });
  return words.filter((word) => word !== "no" && word !== "").join(" ");
}
