// What others did to the design since changes were staged, in the words in which the person
// reads why these don't go in.

import { rulesDiffer, setTwice } from "@gavrovesk/kicad/projectchanges";
import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import { problemTexts } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import type { DraftState } from "@gavrovesk/protocol/state";
import { bracketed, firstFew } from "@gavrovesk/protocol/text";
import type { Hub } from "../../hub.js";
import { drcProblems } from "../../kicad/checks.js";
import { type BoardFaults, unreviewedFaults, versionDrc } from "../edits/faults.js";
import { lastChanged, namesIn } from "../restore/clash.js";
import { readAlike } from "../restore/format.js";
import { YOU } from "../restore/since.js";
import { type Clash, changedTwice, comeAndGone, copperLeft, differingIn, itemChanges, madeIn } from "../texts.js";
import type { NetlistEffect } from "../types.js";

/** By file, what others have changed since as the draft does. */
export type Clashes = ReadonlyMap<string, readonly Clash[]>;

const namesOf = (clashes: Clashes): string[] => unique([...clashes.values()].flat().map(({ name }) => name));

/** No netlist tells of a part's place, nor of its value on the board. */
export async function clashesIn(
  hub: Hub,
  projectId: string,
  paths: readonly string[],
  versions: readonly (string | null)[],
): Promise<Clashes> {
  const clashes = new Map<string, readonly Clash[]>();
  for (const path of paths) {
    const isPro = path.endsWith(".kicad_pro");
    const [kind, texts] = await textsOf(hub, projectId, path, versions);
    const [base, head, now] = isPro ? await readAlike(hub, projectId, versions, path) : texts;
    if (!base || !head || !now) continue;
    const found = kind
      ? await changedTwice(kind, base, head, now)
      : setTwice(base, head, now).map((name) => ({ key: name, name, parts: [] }));
    if (found.length > 0) clashes.set(path, found);
  }
  return clashes;
}

/** A line for each other chat of whose changes the draft would override some. */
export async function overridden(
  hub: Hub,
  projectId: string,
  clashes: Clashes,
  [base, now]: readonly [string, string],
): Promise<string[]> {
  const lines: string[] = [];
  for (const [path, items] of clashes) {
    const [kind, [text]] = await textsOf(hub, projectId, path, [now]);
    const { by, items: last } =
      kind && text ? await lastChanged(hub, projectId, path, { version: base, now: text }, items) : NOBODY;
    // What the person did, they know.
    if (by && by !== YOU) lines.push(`${by} changed ${firstFew(namesIn(last), 4, ", ")}`);
  }
  return unique(lines);
}

const NOBODY = { by: null, items: [] };

/**
 * Lines for what others have drawn on a board since and a draft made again there takes off,
 * and for what it no longer does.
 */
export async function takenOff(
  hub: Hub,
  projectId: string,
  board: string,
  versions: readonly [base: string | null, head: string, now: string, made: string],
): Promise<string[]> {
  const [, [base, head, now, made]] = await textsOf(hub, projectId, board, versions);
  if (!base || !head || !now || !made) return [];
  const [theirs, left] = await Promise.all([comeAndGone("pcb", base, now, made), copperLeft(base, head, made)]);
  const line = (what: string, names: readonly string[]) =>
    names.length > 0 ? [`${what}: ${firstFew(unique(names), 4, ", ")}`] : [];
  return [...line("what was drawn meanwhile would go", theirs), ...line("what was to go would stay", left)];
}

/**
 * Whether a version has all that a draft changed, from `base` to `head`, whoever did it there. What was staged only
 * beside the design, no version tells.
 */
export async function isMade(
  hub: Hub,
  projectId: string,
  paths: readonly string[],
  [base, head, now]: readonly [string | null, string, string],
): Promise<boolean> {
  if (paths.length === 0) return false;
  const differing = new Set((await hub.history(projectId).diff(head, now)).map(({ path }) => path));
  for (const path of paths.filter((path) => differing.has(path))) {
    const [kind, [was, made, is]] = await textsOf(hub, projectId, path, [base, head, now]);
    if (!kind || !was || !made || !is || !(await madeIn(kind, is, was, made)).all) return false;
  }
  return true;
}

/** Who made in the design what a draft changed; empty where nothing tells. */
export async function madeBy(
  hub: Hub,
  projectId: string,
  paths: readonly string[],
  [base, head, now]: readonly [string | null, string, string],
): Promise<string> {
  const names: string[] = [];
  for (const path of paths) {
    const [kind, [was, made, is]] = await textsOf(hub, projectId, path, [base, head, now]);
    if (base === null || !kind || !was || !made || !is) continue;
    const { items } = await madeIn(kind, is, was, made);
    // What they were about may be gone.
    if ((await differingIn(kind, made, is, items)).length > 0) return "";
    if (items.length === 0) continue;
    const { by } = await lastChanged(hub, projectId, path, { version: base, now: is }, items);
    // Only a save in KiCad may have no version of its own yet.
    names.push(by ?? YOU);
  }
  return unique(names).join(" and ");
}

/**
 * Those of some changed files that hold design rules by which KiCad checks one of these boards, and hold others now.
 */
export async function newRules(
  hub: Hub,
  projectId: string,
  boards: ReadonlySet<string>,
  changed: readonly string[],
  versions: readonly (string | null)[],
): Promise<string[]> {
  const found: string[] = [];
  for (const path of changed.filter((path) => boards.has(boardOf(path)))) {
    const [was, is] = path.endsWith(".kicad_pro") ? await readAlike(hub, projectId, versions, path) : [];
    // KiCad saves the project file for much else.
    if (!was || !is || rulesDiffer(was, is)) found.push(path);
  }
  return found;
}

const boardOf = (rules: string): string => rules.replace(/\.kicad_(?:pro|dru)$/, ".kicad_pcb");

/** What DRC finds by staged design rules on a board that others have changed since: nobody has checked it by them. */
export async function faultsByRules(
  hub: Hub,
  projectId: string,
  draft: DraftState,
  moved: readonly string[],
  versions: readonly [now: string, made: string],
): Promise<BoardFaults> {
  const paths = draft.files.map(({ path }) => path);
  const rules = await newRules(hub, projectId, new Set(moved), paths, [draft.base, draft.head]);
  if (rules.length === 0) return { faults: [], full: [] };
  const [before, after] = await Promise.all(versions.map((version) => versionDrc(hub, projectId, version)));
  const problems = [before!, after!].flatMap(drcProblems);
  if (problems.length > 0)
    throw new Error(`DRC did not run on the board with the staged design rules (${problemTexts(problems)}).`);
  return unreviewedFaults(hub, projectId, [before!, after!], draft);
}

async function textsOf(
  hub: Hub,
  projectId: string,
  path: string,
  versions: readonly (string | null)[],
): Promise<[kind: TextKind | undefined, texts: (string | null)[]]> {
  const kind = /\.kicad_(pcb|sch)$/.exec(path)?.[1] as TextKind | undefined;
  return [kind, kind ? await readAlike(hub, projectId, versions, path) : []];
}

/**
 * How the sentence begins that tells why a draft can't be made again. It names the parts that others changed as the
 * draft does, and then those that they changed in its files, since a staged track may lead to one. Where none of these
 * changed, it is made again for the sake of new rules.
 */
export async function changedMeanwhile(
  hub: Hub,
  projectId: string,
  clashes: Clashes,
  paths: readonly string[],
  versions: readonly (string | null)[],
): Promise<string> {
  if (paths.length === 0) return "The design rules changed after these changes were staged";
  const names = new Set(namesOf(clashes));
  for (const path of paths) {
    const [kind, [before, now]] = await textsOf(hub, projectId, path, versions);
    const changes = kind && before && now ? await itemChanges(kind, before, now) : null;
    for (const change of changes ?? []) if (change.type !== "added" && change.before.ref) names.add(change.before.ref);
  }
  // With its value and without, a part is the same.
  const parts = unique([...names].map((name) => name.replace(/ \([^()]*\)$/, "")));
  return `Design files in these staged changes also changed after staging${bracketed(firstFew(parts, 4, ", "))}`;
}

/** @param redrawn what the netlist tells, which says more of a part than that it was changed */
export const clashLines = (clashes: Clashes, redrawn: readonly string[]): string[] =>
  namesOf(clashes)
    .filter((name) => !redrawn.some((line) => line.includes(`“${name.split(" (")[0]}: `)))
    .slice(0, 4)
    .map((name) => `${name} was changed meanwhile, too`);

/** A part's new value without the footprint that it keeps, which would hide it. */
const withoutFootprint = (line: string): string => line.replace(/ (\S+:\S+) → (.*) \1$/, " → $2");

/**
 * How a result's connections and parts differ from what was staged, a few of each kind.
 * @param seen whether somebody has reviewed that
 */
export function differences(staged: NetlistEffect, result: NetlistEffect, seen: "reviewed" | "staged"): string[] {
  const without = (lines: ReadonlySet<string>, others: ReadonlySet<string>) =>
    [...lines].filter((line) => !others.has(line));
  const [missing, come] = [without(staged.lines, result.lines), without(result.lines, staged.lines)];
  // They may differ in the footprint alone.
  const isClear = (short: string) => ![missing, come].every((lines) => lines.map(withoutFootprint).includes(short));
  const told = (line: string) => `“${isClear(withoutFootprint(line)) ? withoutFootprint(line) : line}”`;
  const lines = seen === "staged" ? inPairs(missing, come, told) : inTurn(missing, come, told);
  return [...lines, ...(result.duplicates.length > 0 ? [`${result.duplicates.join(", ")} would be used twice`] : [])];
}

type Told = (line: string) => string;

const inTurn = (missing: readonly string[], come: readonly string[], told: Told): string[] => [
  ...missing.slice(0, 4).map((line) => `missing ${told(line)}`),
  ...come.slice(0, 4).map((line) => `unreviewed ${told(line)}`),
];

/** What became of each part and pin. */
function inPairs(missing: readonly string[], come: readonly string[], told: Told): string[] {
  const subject = (line: string) => line.split(/:? /)[0]!;
  const now = new Map(come.map((line) => [subject(line), line]));
  const was = new Set(missing.map(subject));
  const gone = missing.map((line) => {
    const other = now.get(subject(line));
    return other === undefined ? `no longer ${told(line)}` : `${told(line)} became ${told(other)}`;
  });
  const further = come.filter((line) => !was.has(subject(line))).map((line) => `also ${told(line)}`);
  return [...gone.slice(0, 4), ...further.slice(0, 4)];
}
