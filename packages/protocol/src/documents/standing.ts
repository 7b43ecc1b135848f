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
  const withItems = (parts: Held): Held => parts * repeated;
  const start: Standing = { held: withItems(files), out: [] };
  /** Before the first restore, and after each of them. */
  const answers = [start];
  const after = (place: number): Standing => answers[place + 1] ?? start;
  const places = new Map<string, number>();
  /** The last older version of the whole design: what had been undone before may have come back with it. */
  let whole = -1;

  const aboutOf = (by: RestoreRecord): About | null => {
    const { to, undid } = by;
    if (undid === change.after && to === change.before) return { taken: ITSELF, first: ITSELF, by, again: false };
    const taken = places.get(`${to} ${undid}`);
    if (taken === undefined) return null;
    const earlier = taken > whole ? aboutOf(restores[taken]!) : null;
    return earlier ? { ...earlier, taken, again: !earlier.again } : { taken, first: taken, by, again: false };
  };
  const movedBy = (place: number): Held => (place === ITSELF ? start.held : after(place - 1).held ^ after(place).held);

  /** What an Undo or Redo leaves as it was. */
  const staysBy = (by: RestoreRecord, taken: number): Held => {
    const { kept = [], items: some = [], leftOf, unmoved, after: made } = by;
    if (leftOf && !leftOf.includes(change.after)) return 0n;
    if (unmoved?.includes(change.after)) return start.held;
    const still = taken === ITSELF ? [...kept, ...lackingFiles(project, made)] : kept;
    return withItems(change.inFiles(still)) | itemsOf(some);
  };

  const takenBy = ({ to, undid }: RestoreRecord): number | undefined => places.get(`${to} ${undid}`);
  /** In which parts an older version is taken back at a place, and that has not been taken back in turn. */
  const overIn = (taken: number, place: number): Held => {
    if (taken < 0 || restores[taken]!.undid) return 0n;
    const goneIn = (one: number): Held => {
      let parts = 0n;
      for (let i = one + 1; i < place; i++)
        if (takenBy(restores[i]!) === one) parts |= ~(staysBy(restores[i]!, one) | goneIn(i));
      return parts;
    };
    return goneIn(taken);
  };
  /** Whether an older version had been taken back before a place. */
  const isWholeAgain = (taken: number, place: number): boolean =>
    taken >= 0 && !restores[taken]!.undid && restores.slice(taken + 1, place).some((made) => takenBy(made) === taken);
  /**
   * In which parts the restores before a place have been taken back, and not been done again, once `now` is taken back.
   * Where that had something to do, it is told from what the design has, unless `now` had been taken back before.
   */
  const takenBack = (place: number, now: number): ReadonlyMap<RestoreRecord, Held> => {
    const over = new Map([[restores[now]!, -1n]]);
    const isAgain = isWholeAgain(now, place);
    for (let i = place - 1; i >= 0; i--) {
      const taken = takenBy(restores[i]!);
      if (taken === undefined) continue;
      const parts = ~(staysBy(restores[i]!, taken) | (over.get(restores[i]!) ?? 0n) | (isAgain ? 0n : movedBy(i)));
      over.set(restores[taken]!, (over.get(restores[taken]!) ?? 0n) | parts);
    }
    return over;
  };

  /** @param isMade it is no mere question */
  const takeBack = (
    restore: RestoreRecord,
    place: number,
    isMade: boolean = restore.files.length > 0 || restore.covered === true,
  ): Standing => {
    const last = after(place - 1);
    const it = aboutOf(restore);
    if (!it || (movedBy(it.taken) | movedBy(it.first)) === 0n) return last;
    // What else has become of its changes since it was taken back is not its doing. Older logs have some that did so.
    const stays = staysBy(restore, it.taken) | (isMade ? 0n : overIn(it.taken, place));
    if (it.taken === ITSELF) return partly(last, takenOutBy(restore, start), last.held & ~stays);
    const then = after(it.taken - 1);
    // What was undone or done again since is as that has left it.
    const asLeft = ~(last.held ^ after(it.taken).held);
    const moving = movedBy(it.taken) & asLeft & ~stays;
    const goes = moving & ~then.held;
    // What had been out before may have been taken back since, which then had nothing to do in these parts.
    const over = goes === 0n ? new Map<RestoreRecord, Held>() : takenBack(place, it.taken);
    const stale = then.out.reduce((all, { by, parts }) => all | (parts & (over.get(by) ?? 0n)), 0n);
    const now = partly(last, then, moving & ~stale);
    // A restore that is about more than the change would do more than bring it back.
    return it.first === ITSELF ? takenLast(restore, last, now) : now;
  };

  const putBack = (restore: RestoreRecord, place: number): Standing => {
    const { to, toAt } = restore;
    const last = after(place - 1);
    whole = place;
    const held = heldIn(restore, change);
    if (held !== null) {
      const then = { ...takenOutBy(restore, last), held: withItems(held) };
      return partly(last, then, last.held ^ then.held);
    }
    // the whole design as it was at an earlier time
    if (!toAt) return last;
    const then = after(restores.findLastIndex((old, i) => i < place && (old.after === to || old.at <= toAt)));
    // An older version that has been taken back since can't be so again.
    const out = then.out.flatMap(({ by, parts }) => {
      const over = parts & overIn(restores.indexOf(by), place);
      return [
        { by, parts: parts & ~over },
        { by: restore, parts: over },
      ];
    });
    return { ...then, out: out.filter(({ parts }) => parts !== 0n) };
  };

  /** What it would have changed to take a restore back just before the one at a place. */
  const leftBefore = (restore: RestoreRecord, place: number): Held => {
    const { kept: _, items: __, ...made } = restore;
    const back = { ...made, to: restore.before!, undid: restore.after ?? restore.to };
    whole = restores.findLastIndex(({ undid }, i) => i < place && !undid);
    return takeBack(back, place, false).held ^ after(place - 1).held;
  };
  /** What a restore did and had been taken back when an older version of the whole design came. */
  const takenBackOf = (restore: RestoreRecord): Held => {
    const own = restores.indexOf(restore);
    let back = 0n;
    for (const [place, { undid }] of restores.entries())
      if (place > own && !undid) back |= movedBy(own) & ~leftBefore(restore, place);
    return back;
  };

  for (const [place, restore] of restores.entries()) {
    answers.push(restore.undid ? takeBack(restore, place) : putBack(restore, place));
    places.set(`${restore.before} ${restore.after ?? restore.to}`, place);
  }
  const last = after(restores.length - 1);
  const first = last.out[0]?.by;
  // KiCad may have saved what it still held. Where nothing was left to undo, the design had been
  // like this without the change.
  const isBack = first?.afterTree && first.afterTree !== change.afterTree && project.tree === change.afterTree;
  let moving: ReadonlySet<RestoreRecord> | undefined;
  return {
    now: isBack ? start : last,
    after: (count) => after(Math.min(count - (all.length - later.length), restores.length) - 1).held,
    names: left,
    itemsOf,
    isLeft(restore) {
      moving ??= new Set(restores.filter((_, place) => movedBy(place) !== 0n));
      if (!moving.has(restore)) return null;
      return !isBack && (leftBefore(restore, restores.length) & ~takenBackOf(restore)) !== 0n;
    },
  };
}

/** What an Undo or a Redo is about, by places among the restores, or `ITSELF`. */
interface About {
  /** What it takes back. */
  taken: number;
  /** What was done first, of which that may be an Undo or a Redo. */
  first: number;
  /** The first Undo of it. */
  by: RestoreRecord;
  /** It is done again. */
  again: boolean;
}

/** Stands for the change itself, which is older than all restores since. */
const ITSELF = -1;

const takenOutBy = (by: RestoreRecord, { held }: Standing): Standing => ({ held: 0n, out: [{ by, parts: held }] });

/**
 * What the last restore took out, that one brings back, though it was not the first to do so: others may have gone on
 * with the change between the two.
 */
function takenLast(by: RestoreRecord, last: Standing, now: Standing): Standing {
  const gone = last.held & ~now.held;
  if (gone === 0n || foundNothing(by)) return now;
  const earlier = now.out.map((taken) => ({ ...taken, parts: taken.parts & ~gone }));
  return { ...now, out: [...earlier.filter(({ parts }) => parts !== 0n), { by, parts: gone }] };
}

/** Whether nothing was left to undo or to do again. */
export const foundNothing = ({ files, beforeTree, afterTree, tried, covered }: RestoreRecord): boolean =>
  files.length === 0 && beforeTree !== null && beforeTree === afterTree && !tried && !covered;

/** The one standing, but in some parts the other. */
function partly(one: Standing, other: Standing, parts: Held): Standing {
  const some = ({ out }: Standing, parts: Held) => out.map((taken) => ({ ...taken, parts: taken.parts & parts }));
  return {
    held: (one.held & ~parts) | (other.held & parts),
    out: [...some(one, ~parts), ...some(other, parts)].filter(({ parts }) => parts !== 0n),
  };
}

/** What the version that the whole design was put back to holds of a change; null for one from after the change. */
function heldIn({ to, toAt, afterTree }: RestoreRecord, { after, versions, since }: Change): Held | null {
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
 * What became of a change that was written though KiCad had files of it open; `after` is the version that it led to.
 */
export const overKicad = ({ overKicad }: ProjectState, after: string | null | undefined): OverKicad | undefined =>
  overKicad?.find((change) => change.after === after);

/** The files in which KiCad's save took a change back, and nobody has made it anew. */
export function lackingFiles(project: ProjectState, after: string | null | undefined): string[] {
  const { lost = [], anew = [] } = overKicad(project, after) ?? {};
  return lost.filter((path) => !anew.includes(path));
}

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
