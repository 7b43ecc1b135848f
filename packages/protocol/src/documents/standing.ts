// Which parts of a change the design holds, after older versions were restored, and changes undone and done again in
// whatever order. What one Undo does may depend on what else is undone by then: that has to be told here as the hub's
// `reordered` does it in the files.

import type { OverKicad, ProjectState, RestoreRecord } from "../state.js";

/** A change of the design, from one version to another. */
export interface Change {
  before: string;
  after: string;
  /** When it had been made. */
  at: number;
  /** The trees of the two versions, where known. */
  beforeTree?: string | null | undefined;
  afterTree?: string | undefined;
  /** By commit and by tree: what its versions, from the first to the last, hold of it. */
  versions: ReadonlyMap<string, Held>;
  /** What versions from a time on hold of it, in order: others may have recorded some while it was made. */
  since: readonly { at: number; held: Held }[];
  /** What it did in some of its files. */
  inFiles(files: readonly string[]): Held;
  /** What one of its steps did in some of its files. */
  inStep(version: string, isIt: (file: string) => boolean): Held;
}

/**
 * A bit for each file of each step of a change that is in the design. Above them, the same once more for each item that
 * a restore has left as it was, by its name: which others the change has is not known by now.
 */
export type Held = bigint;

export interface Standing {
  held: Held;
  /** What took the change, or parts of it, out of the design, in order; empty while all of it is there. */
  out: readonly TakenOut[];
}

export interface TakenOut {
  by: RestoreRecord;
  /** What is out since. */
  parts: Held;
}

/** What became of a change. */
export interface Tale {
  now: Standing;
  /** What the design held of it after so many restores of the project. */
  after(count: number): Held;
  /** The parts that some restore has left as they were, by their names: each may stand where the rest doesn't. */
  names: readonly string[];
  /** Stands for them in some parts. */
  itemsOf(names: readonly string[], parts: Held): Held;
  /**
   * Whether to take a restore back would still take some of the change out, or bring some back; null if it did neither.
   * What had been taken back when an older version of the whole design came doesn't count: that has its own Undo.
   */
  isLeft(restore: RestoreRecord): boolean | null;
}

export function taleOf(project: ProjectState, change: Change): Tale {
  const all = restoresInEffect(project);
  const later = all.filter(({ at }) => at >= change.at);
  // Most changes stand as they were made, and there may be hundreds for a list to tell of.
  const isTouched = later.some(({ to, undid }) => !undid || (undid === change.after && to === change.before));
  const restores = isTouched ? later : [];
  const files = change.versions.get(change.after)!;
  const size = files.toString(2).length;
  const left = [...new Set(restores.flatMap(({ items = [] }) => items))];
  const itemsOf = (names: readonly string[], parts = files): Held =>
    names.reduce((all, name) => all | (parts << BigInt(size * (1 + left.indexOf(name)))), 0n);
  /** Has a one where each repetition of the parts begins. */
  const repeated = ((1n << BigInt(size * (1 + left.length))) - 1n) / ((1n << BigInt(size)) - 1n);
  const withItems = (parts: Held): Held => (parts * repeated) & ~absent;
  // Where it is known what a step was about, there is no more to go or to come back.
  const absent = restores
    .flatMap(({ about = [] }) => about)
    .filter(({ items }) => items.every((name) => left.includes(name)))
    .reduce((all, { version, items }) => {
      const step = change.inStep(version, () => true);
      const others = left.filter((name) => !items.includes(name));
      return all | step | itemsOf(others, step);
    }, 0n);
  const start = withItems(files);
  /** Before the first restore, and after each of them. */
  const answers: Answer[] = [{ lots: [{ parts: start, moves: [] }], held: start }];
  const after = (place: number) => answers[place + 1] ?? answers[0]!;
  const movedBy = (place: number): Held => after(place).held ^ after(place - 1).held;
  const places = new Map<string, number>();
  const abouts: (About | null)[] = [];

  const aboutOf = ({ to, undid }: RestoreRecord): About | null => {
    if (undid === change.after && to === change.before) return { taken: ITSELF, first: ITSELF, again: false };
    const taken = places.get(`${to} ${undid}`);
    if (taken === undefined) return null;
    const { first, again } = abouts[taken] ?? { first: taken, again: true };
    return { taken, first, again: !again };
  };

  /** What an Undo or Redo leaves as it was. */
  const staysBy = (by: RestoreRecord, taken: number): Held => {
    const { kept = [], items: some = [], leftOf, unmoved, after: made } = by;
    if (leftOf && !leftOf.includes(change.after)) return 0n;
    if (unmoved?.includes(change.after)) return withItems(files);
    const still = taken === ITSELF ? [...kept, ...lackingIn(overKicad(project, made))] : kept;
    return withItems(change.inFiles(still)) | itemsOf(some);
  };

  /** The parts for which an Undo or Redo of an older version is as one of a change alone. */
  const aloneBy = ({ files }: RestoreRecord, { first, again }: About): Held => {
    const paths = files.map(({ path }) => path);
    const last = abouts.findLastIndex((about) => about?.first === first);
    // Older logs have some that took one back twice.
    const isTwice = !again && last >= 0 && !abouts[last]!.again && !restores[last]!.kept && !restores[last]!.items;
    if (isTwice && paths.some((path) => TOLD_APART.test(path))) return start;
    // Other files are put back as they were.
    return change.inFiles === SOME ? 0n : withItems(change.inFiles(paths.filter((path) => !TOLD_APART.test(path))));
  };

  /** What is taken back counts as never done, but an Undo takes a change out whatever had become of it before. */
  const takeBack = (restore: RestoreRecord, place: number, it: About | null): readonly Lot[] => {
    const last = after(place - 1);
    if (!it || (it.first !== ITSELF && movedBy(it.first) === 0n)) return last.lots;
    const { taken, first, again } = it;
    const moving = ~staysBy(restore, taken);
    const alone = first === ITSELF ? start : aloneBy(restore, it);
    const replayed = inParts(last.lots, moving & ~alone, (moves) => {
      const move = lastOf(moves);
      const isBack = !again && move?.by === taken && !move.isIn;
      return isBack ? broughtBack(moves, place, taken) : [...moves, { by: place, over: taken }];
    });
    const [own, was] = taken === ITSELF ? [start, 0n] : [movedBy(taken), after(taken - 1).held];
    const turning = moving & alone & own & (last.held ^ was);
    const back = inParts(replayed, turning & was, (moves) => broughtBack(moves, place, taken));
    return turned(back, turning & ~was, place);
  };

  const putBack = (restore: RestoreRecord, place: number): readonly Lot[] => {
    const { to, toAt } = restore;
    const last = after(place - 1);
    const known = heldInVersion(restore, change);
    // the whole design as it was at an earlier time
    if (known === null && !toAt) return last.lots;
    const isThen = (old: RestoreRecord, i: number) => i < place && (old.after === to || old.at <= toAt!);
    const then = known === null ? after(restores.findLastIndex(isThen)) : { lots: [], held: withItems(known) };
    const moving = last.held ^ then.held;
    if (moving === 0n) return last.lots;
    const now = turned(last.lots, moving, place);
    // An Undo of the change alone is what took it out of that version.
    return then.lots.reduce((lots, { parts, moves }) => {
      if (isIn(moves)) return lots;
      const { by, undo = by } = lastOf(moves)!;
      if (!restores[undo]!.undid) return lots;
      return inParts(lots, parts & moving, (moves) => [...moves.slice(0, -1), { ...moves.at(-1)!, undo }]);
    }, now);
  };

  for (const [place, restore] of restores.entries()) {
    const last = after(place - 1);
    const about = restore.undid ? aboutOf(restore) : null;
    const lots = restore.undid ? takeBack(restore, place, about) : putBack(restore, place);
    answers.push(lots === last.lots ? last : { lots, held: heldIn(lots) });
    abouts.push(about);
    places.set(`${restore.before} ${restore.after ?? restore.to}`, place);
  }
  const last = after(restores.length - 1);
  const out = last.lots
    .filter(({ moves }) => !isIn(moves))
    .map(({ parts, moves }) => {
      const { by, undo = by } = lastOf(moves)!;
      return { by: restores[undo]!, parts };
    })
    .sort((a, b) => restores.indexOf(a.by) - restores.indexOf(b.by));
  const first = out[0]?.by;
  // KiCad may have saved what it still held. Where nothing was left to undo, the design had been
  // like this without the change.
  const isBack = first?.afterTree && first.afterTree !== change.afterTree && project.tree === change.afterTree;
  return {
    now: isBack ? { held: start, out: [] } : { held: last.held, out },
    after: (count) => after(Math.min(count - (all.length - later.length), restores.length) - 1).held,
    names: left,
    itemsOf,
    isLeft(restore) {
      const place = restores.indexOf(restore);
      if (place < 0 || movedBy(place) === 0n) return null;
      const { kept: _, items: __, ...made } = restore;
      const files = restore.files.filter(({ path }) => !TOLD_APART.test(path));
      const back = { ...made, files, to: restore.before!, undid: restore.after ?? restore.to };
      let moving = heldIn(takeBack(back, restores.length, aboutOf(back))) ^ last.held;
      if (restore.undid)
        for (const [i, { undid }] of restores.entries())
          if (i > place && !undid) moving &= ~(after(place).held ^ after(i - 1).held);
      return !isBack && moving !== 0n;
    },
  };
}

interface Answer {
  lots: readonly Lot[];
  /** All parts of them that are in the design. */
  held: Held;
}

/** Parts of a change that have fared alike. */
interface Lot {
  parts: Held;
  moves: readonly Move[];
}

/** That a restore took them out of the design or brought them back. */
interface Move {
  /** Its place. */
  by: number;
  /** Of an older version: the Undo that had taken them out of that. */
  undo?: number;
  /** Not there where it only takes another back. */
  isIn?: boolean;
  /** The place of one that counts as never done, until this is taken back itself. */
  over?: number;
}

/** What an Undo or a Redo is about, by places among the restores, or `ITSELF`. */
interface About {
  /** What it takes back. */
  taken: number;
  /** What was done first, of which that may be an Undo or a Redo. */
  first: number;
  /** That is done again. */
  again: boolean;
}

/** Stands for the change itself, which is older than all restores since. */
const ITSELF = -1;

/** The last that counts. */
function lastOf(moves: readonly Move[]): Move | undefined {
  const over = new Set<number | undefined>();
  return moves.findLast((move) => {
    if (over.has(move.by)) return false;
    over.add(move.over);
    return move.isIn !== undefined;
  });
}

const isIn = (moves: readonly Move[]): boolean => lastOf(moves)?.isIn ?? true;
const heldIn = (lots: readonly Lot[]): Held =>
  lots.reduce((all, { parts, moves }) => (isIn(moves) ? all | parts : all), 0n);

const inParts = (
  lots: readonly Lot[],
  some: Held,
  move: (moves: readonly Move[]) => readonly Move[],
): readonly Lot[] =>
  some === 0n
    ? lots
    : lots.flatMap((lot) => {
        const [moving, others] = [lot.parts & some, lot.parts & ~some];
        if (moving === 0n) return lot;
        const moved = { parts: moving, moves: move(lot.moves) };
        return others === 0n ? moved : [{ ...lot, parts: others }, moved];
      });

/** Who brings a change back means it, whatever else had taken it out before. */
function broughtBack(moves: readonly Move[], by: number, over: number): readonly Move[] {
  const back = [...moves, { by, over }];
  return isIn(back) ? back : [...moves, { by, over, isIn: true }];
}

/** Those that are in the design go, and the others come. */
const turned = (lots: readonly Lot[], some: Held, by: number): readonly Lot[] =>
  inParts(lots, some, (moves) => [...moves, { by, isIn: !isIn(moves) }]);

/** Whether nothing was left to undo or to do again. */
export const foundNothing = ({ files, beforeTree, afterTree, tried, covered }: RestoreRecord): boolean =>
  files.length === 0 && beforeTree !== null && beforeTree === afterTree && !tried && !covered;

/** What the version that the whole design was put back to holds of a change; null for one from after the change. */
function heldInVersion({ to, toAt, afterTree }: RestoreRecord, { after, versions, since }: Change): Held | null {
  // By its tree first: an agent may have gone back to an earlier version itself.
  const own = versions.get(afterTree ?? "") ?? versions.get(to);
  if (own !== undefined || toAt === undefined) return own ?? null;
  const held = since.findLast(({ at }) => at <= toAt)?.held ?? 0n;
  return held === versions.get(after) ? null : held;
}

const SECOND_MS = 1000;

/** For a change that was made at once, whose version is known to the second. */
export const sinceSecond = (at: number, held: Held): Change["since"] => [{ at: at - (at % SECOND_MS), held }];

/**
 * What became of a change that was written though KiCad had files of it open, as it stands now: without what was brought
 * back since. `after` is the version that the change led to.
 */
export function overKicad(
  { overKicad }: Pick<ProjectState, "overKicad">,
  after: string | null | undefined,
): OverKicad | undefined {
  const change = overKicad?.find((change) => change.after === after);
  if (!change?.back?.length) return change;
  const { back, gone: _, lost, anew = [], ...rest } = change;
  const isStill = (path: string) => !back.includes(path);
  return { ...rest, lost: lost.filter(isStill), anew: anew.filter(isStill) };
}

/** Those in which KiCad's save took a change back, and nobody has made it anew. */
export const lackingIn = ({ lost, anew = [] }: Pick<OverKicad, "lost" | "anew"> = { lost: [] }): string[] =>
  lost.filter((path) => !anew.includes(path));

/**
 * Without those that KiCad's save took back, as what they took out is there again, and without each Redo that had
 * nothing to do: others had made the same by then. It is theirs, and goes with their Undo.
 */
export const restoresInEffect = (
  project: ProjectState,
  restores: readonly RestoreRecord[] = project.restores,
): readonly RestoreRecord[] =>
  restores.filter((restore) => !overKicad(project, restore.after)?.gone && !isIdleRedo(restore));

const isIdleRedo = (restore: RestoreRecord): boolean =>
  restore.undid !== undefined && !restore.undo && foundNothing(restore);

/** The files in which several changes can be told apart, and one be taken out alone. */
export const TOLD_APART = /\.kicad_(?:pcb|pro|sch)$/;

/** Where a change's files are not known, some of them are as good as others. */
export const SOME = ({ length }: readonly string[]): Held => (length > 0 ? 1n : 0n);
