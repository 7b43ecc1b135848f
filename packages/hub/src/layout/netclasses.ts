// Writes the layout plan's class table as KiCad's own net classes into the project file, where only what changes is
// spliced, and its impedance targets into a file beside the plan. All in memory.

import { spliceJson } from "@gavrovesk/kicad/jsonsplice";
import { patternOf } from "@gavrovesk/kicad/jsontakeback";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder, plainOrder } from "@gavrovesk/protocol/order";
import { firstFew, joined, labelled, messageOf, plural } from "@gavrovesk/protocol/text";
import { withoutComments } from "../kicad/project.js";
import type { ClassRow, LayoutRecord } from "./model.js";
import type { BoardRules } from "./walk/project.js";

export const IMPEDANCE_JSON = ".gavrovesk/impedance.json";

export interface NetclassWrite {
  /** The project file's new text; the same text when nothing changed. */
  pro: string;
  /** What the written classes have in KiCad and the table leaves open, which stays, a line each. */
  open: string[];
  /** The impedance targets' new text; null leaves the file as it is. */
  impedance: string | null;
  /** What changed, a line each. */
  summary: string[];
}

/** A class as the project file has it, by KiCad's keys. */
type KicadClass = { name?: unknown; priority?: unknown } & Record<string, unknown>;

/** Reads one of KiCad's JSON files, which may hold comments. */
export function parse(text: string): unknown {
  return JSON.parse(withoutComments(text.replace(/^\uFEFF/, "")));
}

/** Fails with a sentence. `ids` are the table's rows to write; without them all are. */
export function netclassWrite(
  pro: string,
  layout: Pick<LayoutRecord, "classes">,
  impedance: string | null,
  ids?: readonly string[],
): NetclassWrite {
  const settings = settingsOf(pro);
  const rows = rowsToWrite(layout, ids);
  const summary: string[] = [];
  let text = writeClasses(pro, settings, rows, summary);
  text = writeAssignments(text, settings, rows, summary);
  summary.push(...takenOut(settings, rows, layout));
  return {
    pro: text,
    open: leftOpen(settings, rows, layout),
    impedance: writeTargets(layout.classes, impedance, summary, ids),
    summary,
  };
}

interface NetSettings {
  classes?: KicadClass[];
  netclass_assignments?: Record<string, unknown> | null;
  netclass_patterns?: { pattern?: unknown; netclass?: unknown }[] | null;
}

function settingsOf(pro: string): NetSettings {
  const { net_settings: settings } = (parse(pro) ?? {}) as { net_settings?: NetSettings };
  if (!settings)
    throw new Error(
      "The project file has no net_settings. Open the project in KiCad once and save it, then write the classes.",
    );
  return settings;
}

const rowsToWrite = ({ classes }: Pick<LayoutRecord, "classes">, ids?: readonly string[]): ClassRow[] =>
  classes.filter(({ id }) => ids?.includes(id) ?? true);

const DEFAULT = "Default";
const isNamed = ({ kicad }: ClassRow): boolean => kicad !== DEFAULT;

const same = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);

const sorted = <T>(record: Readonly<Record<string, T>>): Record<string, T> =>
  Object.fromEntries(Object.entries(record).sort(([a], [b]) => plainOrder(a, b)));

// Classes

const KEYS = ["track_width", "clearance", "diff_pair_width", "diff_pair_gap", "via_diameter", "via_drill"] as const;
type Key = (typeof KEYS)[number];

/** A row's values by KiCad's keys. */
function valuesOf({ width, clearance, pair, via }: ClassRow): [key: Key, value: number][] {
  const values: [Key, number | null | undefined][] = [
    ["track_width", width],
    ["clearance", clearance],
    ["diff_pair_width", pair?.width],
    ["diff_pair_gap", pair?.gap],
    ["via_diameter", via?.size],
    ["via_drill", via?.drill],
  ];
  return values.filter((entry): entry is [Key, number] => typeof entry[1] === "number");
}

/** The clearance that the table writes into a KiCad class, for all rows of that; undefined where it writes none. */
export const plannedClearance = ({ classes }: Pick<LayoutRecord, "classes">, kicad: unknown): number | undefined =>
  classes.find((row) => row.kicad === kicad && row.clearance !== null)?.clearance ?? undefined;

function wantedClasses(rows: readonly ClassRow[]): Map<string, Map<string, number>> {
  const wanted = new Map<string, { ids: string[]; values: Map<string, number> }>();
  for (const row of rows) {
    let target = wanted.get(row.kicad);
    if (!target) wanted.set(row.kicad, (target = { ids: [], values: new Map() }));
    target.ids.push(row.id);
    for (const [key, value] of valuesOf(row)) {
      const other = target.values.get(key);
      if (other !== undefined && other !== value)
        throw new Error(
          `Rows ${target.ids.join(" and ")} both write KiCad class ${row.kicad} with different ${key} (${other} and ${value}). Give one row its own KiCad class, or the same values.`,
        );
      target.values.set(key, value);
    }
  }
  return new Map([...wanted].map(([name, { values }]) => [name, values]));
}

/**
 * Nobody can tell whether such a value was set in KiCad, or was once the table's: it stays, and whoever took it out of
 * the table has to hear of that. What is the default class's as well makes no difference.
 */
function leftOpen(
  { classes = [] }: NetSettings,
  rows: readonly ClassRow[],
  layout: Pick<LayoutRecord, "classes">,
): string[] {
  const usual = classes.find(({ name }) => name === DEFAULT);
  return unique(rows.filter(isNamed).map(({ kicad }) => kicad)).flatMap((name) => {
    const own = classes.find((each) => each.name === name);
    const given = new Set(
      layout.classes.filter(({ kicad }) => kicad === name).flatMap((row) => valuesOf(row).map(([key]) => key)),
    );
    const kept = KEYS.flatMap((key) => {
      const value = own?.[key];
      return typeof value === "number" && !given.has(key) && value !== usual?.[key] ? `${key} ${value}` : [];
    });
    return kept.length > 0
      ? `class ${name} keeps ${kept.join(", ")} in KiCad, which the table leaves open: to change that, give its row a number`
      : [];
  });
}

const NO_COLOR = "rgba(0, 0, 0, 0.000)";

function writeClasses(pro: string, settings: NetSettings, rows: readonly ClassRow[], summary: string[]): string {
  const classes = [...(settings.classes ?? [])];
  const priorities = classes.flatMap(({ name, priority }) =>
    name === DEFAULT ? [] : typeof priority === "number" ? priority : 0,
  );
  let priority = Math.max(-1, ...priorities) + 1;
  let text = pro;
  let added = false;
  for (const [name, values] of [...wantedClasses(rows)].sort(([a], [b]) => naturalOrder(a, b))) {
    const i = classes.findIndex((each) => each.name === name);
    if (i < 0) {
      const told = [...values].map(([key, value]) => `${key} ${value}`).join(", ");
      const fresh = { name, pcb_color: NO_COLOR, priority: priority++, schematic_color: NO_COLOR };
      classes.push(sorted<unknown>({ ...fresh, ...Object.fromEntries(values) }));
      summary.push(`class ${name} added${told && ` (${told})`}`);
      added = true;
      continue;
    }
    const was = classes[i]!;
    const merged = sorted<unknown>({ ...was, ...Object.fromEntries(values) });
    if (same(merged, sorted(was))) continue;
    // What goes may have been set in KiCad, and is in no table.
    const told = [...values]
      .filter(([key, value]) => was[key] !== value)
      .map(([key, value]) => (was[key] === undefined ? `${key} ${value}` : `${key} ${was[key]} → ${value}`))
      .join(", ");
    classes[i] = merged;
    text = spliceJson(text, ["net_settings", "classes", i], merged);
    summary.push(`class ${name}: ${told}`);
  }
  return added ? spliceJson(text, ["net_settings", "classes"], classes) : text;
}

// Which net is in which class

function writeAssignments(pro: string, settings: NetSettings, rows: readonly ClassRow[], summary: string[]): string {
  const before = new Map(Object.entries(settings.netclass_assignments ?? {}));
  const after = new Map(before);
  for (const net of rows.flatMap(({ nets }) => nets)) after.delete(net);
  const assigned = rows.filter(isNamed).flatMap(({ nets, kicad }) => nets.map((net) => [net, kicad] as const));
  for (const [net, name] of assigned) after.set(net, name);
  const inOrder = (assignments: ReadonlyMap<string, unknown>) => sorted(Object.fromEntries(assignments));
  const next = inOrder(after);
  if (same(next, inOrder(before))) return pro;
  summary.push(`${plural(assigned.length, "net assignment")} by name`);
  return spliceJson(pro, ["net_settings", "netclass_assignments"], after.size > 0 ? next : null);
}

/** The nets that leave a class which the table doesn't know: somebody has given it to them in KiCad. */
function takenOut(
  { netclass_assignments, netclass_patterns }: NetSettings,
  rows: readonly ClassRow[],
  { classes }: Pick<LayoutRecord, "classes">,
): string[] {
  const known = new Set([DEFAULT, ...classes.map(({ kicad }) => kicad)]);
  const patterns = groupBy(netclass_patterns ?? [], ({ pattern }) => pattern);
  const out = rows.flatMap(({ nets }) =>
    nets.flatMap((net) => {
      const own = patterns.get(patternOf(net)) ?? [];
      const had = [netclass_assignments?.[net], ...own.map(({ netclass }) => netclass)].flat();
      return unique(had).flatMap((name) => (typeof name === "string" && !known.has(name) ? { name, net } : []));
    }),
  );
  return [...groupBy(out, ({ name }) => name)].map(
    ([name, own]) =>
      `taken out of class ${name}, which the table doesn’t have: ${firstFew(
        own.map(({ net }) => net),
        4,
        ", ",
      )}; to keep it, give these nets a row of that class`,
  );
}

/**
 * The project file's text with a pattern for each net that the rows assign. KiCad builds the assignments anew from the
 * schematic's labels whenever it loads a project, so without the patterns the classes would be gone at the person's
 * next save (KiCad 9.0.2). All other patterns are the person's and stay.
 */
export function keepClasses(pro: string, layout: Pick<LayoutRecord, "classes">, ids?: readonly string[]): string {
  const before = settingsOf(pro).netclass_patterns ?? [];
  const rows = rowsToWrite(layout, ids);
  const held = new Set(rows.flatMap(({ nets }) => nets.map(patternOf)));
  const missing = new Map(
    rows.filter(isNamed).flatMap(({ nets, kicad }) => nets.map((net) => [patternOf(net), kicad] as const)),
  );
  const after = before.flatMap((entry) => {
    const { pattern } = entry;
    if (typeof pattern !== "string" || !held.has(pattern)) return [entry];
    const netclass = missing.get(pattern);
    missing.delete(pattern);
    return netclass === undefined ? [] : [{ ...entry, netclass }];
  });
  for (const [pattern, netclass] of [...missing].sort(([a], [b]) => plainOrder(a, b)))
    after.push({ netclass, pattern });
  return same(after, before) ? pro : spliceJson(pro, ["net_settings", "netclass_patterns"], after);
}

/**
 * What the project's classes have otherwise than the table, a line each: "Power: track_width 0.8 (the table: 0.5)". What
 * a class lacks, KiCad takes from the default one.
 */
export function valueMismatches(
  { classes }: Pick<LayoutRecord, "classes">,
  kicad: readonly Readonly<Record<string, unknown>>[],
): string[] {
  const usual = kicad.find(({ name }) => name === DEFAULT);
  return kicad.flatMap((own) => {
    const rows = classes.filter((row) => row.kicad === own.name);
    const differing = rows.flatMap(valuesOf).flatMap(([key, value]) => {
      const has = own[key] ?? usual?.[key];
      return typeof has === "number" && has !== value ? `${key} ${has} (the table: ${value})` : [];
    });
    return differing.length > 0 ? `${own.name}: ${unique(differing).join(", ")}` : [];
  });
}

/** What a row plans finer than the board's own rules allow, and what comes of that; empty for nothing. */
export function finerThan(
  { width, via, pair }: Pick<ClassRow, "width" | "via" | "pair">,
  { minTrack, via: least }: Pick<BoardRules, "minTrack" | "via">,
): string {
  const track = Math.min(...[width, pair?.width].flatMap((each) => each ?? []));
  const finer = [
    minTrack !== null && track < minTrack && `tracks of ${track} mm, where the board’s least is ${minTrack} mm`,
    via &&
      (via.size < least.size || via.drill < least.drill) &&
      `vias of ${via.size}/${via.drill} mm, where the board’s least is ${least.size}/${least.drill} mm`,
  ];
  return labelled(
    "KiCad’s DRC faults ",
    joined(finer, ", and ") &&
      `${joined(finer, ", and ")}, and they are drawn as large as that. For finer ones the person lowers the board’s minimum in KiCad (Board Setup › Constraints).`,
  );
}

export interface ClassMismatch {
  net: string;
  want: string;
  /** KiCad's classes of the net, the effective one first. */
  got: string;
}

/** The nets that KiCad puts into another class than the table; `kicad` holds each net's classes as KiCad reads them. */
export function classMismatches(
  layout: Pick<LayoutRecord, "classes">,
  kicad: ReadonlyMap<string, readonly string[]>,
  ids?: readonly string[],
): ClassMismatch[] {
  return rowsToWrite(layout, ids).flatMap(({ nets, kicad: want }) =>
    nets.flatMap((net) => {
      const got = kicad.get(net);
      return got === undefined || (got[0] ?? DEFAULT) === want ? [] : { net, want, got: got.join(",") };
    }),
  );
}

// Impedance targets

function writeTargets(
  classes: readonly ClassRow[],
  earlier: string | null,
  summary: string[],
  ids?: readonly string[],
): string | null {
  if (earlier !== null) JSON.parse(earlier);
  const text = impedanceTargets(classes, earlier, ids);
  if (text !== null) summary.push(`${plural(targetsIn(text).length, "impedance target")} in ${IMPEDANCE_JSON}`);
  return text;
}

/**
 * The new text of the impedance targets; null where the earlier one, or none, does. `ids` are the rows to write,
 * without which all are: another row's target may belong to a change that waits.
 */
export function impedanceTargets(
  classes: readonly ClassRow[],
  earlier: string | null,
  ids?: readonly string[],
): string | null {
  const had = ids ? targetsIn(earlier) : [];
  const targets = classes.flatMap(({ id, kicad, target, nets, pairs }): Target[] => {
    if (ids && !ids.includes(id)) return had.filter((row) => row.class === id);
    return target
      ? [{ class: id, kicad, mode: target.mode, ohms: target.ohms, tolerance: target.tolerance, nets, pairs }]
      : [];
  });
  targets.push(...had.filter((row) => !classes.some(({ id }) => id === row.class)));
  if (targets.length === 0 && earlier === null) return null;
  const text = targetsText(targets);
  return text === earlier ? null : text;
}

type Target = { class: string } & Record<string, unknown>;

function targetsText(targets: readonly Target[]): string {
  const note = "Impedance targets of the layout’s class table, written by Gavro Vesk (pcb_edit netclasses).";
  return `${JSON.stringify({ format: 1, note, targets }, null, 2)}\n`;
}

function targetsIn(text: string | null): Target[] {
  if (text === null) return [];
  try {
    return (JSON.parse(text) as { targets?: Target[] }).targets ?? [];
  } catch (error) {
    throw new Error(`${IMPEDANCE_JSON} can’t be read (${messageOf(error)}). Mend or remove it, then try again.`);
  }
}

/** What one change did to the text of the impedance targets, null for no file. */
export interface TargetsChange {
  was: string | null;
  is: string | null;
}

/** The table's rows whose target a change is about, each with what became of it: "usb 90 Ω → 85 Ω". */
export function targetChanges({ was, is }: TargetsChange): { id: string; text: string }[] {
  const [before, after] = [was, is].map((text) => new Map(targetsIn(text).map((row) => [row.class, row])));
  return unique([...before!.keys(), ...after!.keys()]).flatMap((id) => {
    const [old, now] = [before!.get(id), after!.get(id)];
    if (same(old, now)) return [];
    const [from, to] = [old, now].map((row) => (row ? `${row.ohms} Ω` : "—"));
    return { id, text: from === to ? `${id} edited` : `${id} ${from} → ${to}` };
  });
}

/**
 * The text of the impedance targets with one change in it, and all that others wrote there left as it is.
 * @param gently leaves also the rows that others have changed as well
 */
export function withTargets(now: string | null, { was, is }: TargetsChange, gently = false): string | null {
  const [here, before, after] = [now, was, is].map((text) => new Map(targetsIn(text).map((row) => [row.class, row])));
  const next = [...here!.values()];
  const order = [...after!.keys()];
  let isChanged = false;
  for (const id of unique([...before!.keys(), ...order])) {
    const [old, made, found] = [before!.get(id), after!.get(id), here!.get(id)];
    if (same(old, made) || same(found, made) || (gently && !same(found, old))) continue;
    isChanged = true;
    const place = next.findIndex((row) => row.class === id);
    if (place >= 0) next.splice(place, 1, ...(made ? [made] : []));
    else if (made) {
      // In the table's order, or the next one written from it would seem to change something.
      const earlier = order.slice(0, order.indexOf(id));
      next.splice(next.findLastIndex((row) => earlier.includes(row.class)) + 1, 0, made);
    }
  }
  if (!isChanged) return now;
  return next.length === 0 && is === null ? null : targetsText(next);
}
