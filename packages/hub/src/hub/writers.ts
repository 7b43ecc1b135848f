// Who wrote the files of the projects last. The design is recorded as a whole, whoever changed it; this tells what a
// chat did itself, which is all that its Undo may take back. In doubt a change is somebody else's.

import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { approvalsOf, overKicad, TOLD_APART } from "@gavrovesk/protocol/documents";
import type { FileChange, OthersFile } from "@gavrovesk/protocol/events";
import { unique } from "@gavrovesk/protocol/lists";
import {
  ownFiles,
  type RestoreRecord,
  type Step,
  type ThreadItemOf,
  type ThreadState,
} from "@gavrovesk/protocol/state";
import type { Naming } from "../design/gate.js";
import { type Identity, idAt, same } from "../design/write/disk.js";
import { type FileWrite, writeWitness } from "../design/write.js";
import type { Beside, GivenFile, Sources } from "../history.js";
import type { Hub } from "../hub.js";
import { folded } from "../paths.js";
import { requireProject } from "./core.js";
import { mayHold } from "./held/files.js";
import { nameNow } from "./namethen.js";

/** What the hub last did to a file. */
interface Left {
  /** The chat that it was done for; null for the person. */
  by: string | null;
  /** The root of the project in which it was done: the folder of another one may hold the file, too. */
  project: string;
  /** The file as it was left, null for none. */
  as: Identity | null;
  /** Its place among the beginnings and ends of the agents' calls. */
  place: number;
}

/** A call of an agent's own tool, as far as it tells what it writes in the project. */
interface Announced {
  root: string;
  /** How it names a file. */
  names: (path: string) => Naming | null;
  /** It runs a command, during which the person may save something. */
  command: boolean;
}

type Files = ReadonlySet<string>;

/** A call that takes longer, until its version is recorded, leaves the person time to save something in KiCad, too. */
const SHORT_MS = 1000;
/** What is written this long after a call began may be a save in any program. */
const LONG_MS = 60_000;

interface Call extends Announced {
  /** What KiCad had open when it began or since; null before that. */
  openBefore: Files | null;
  /** What others did before it is in an earlier version. Else the version that tells its work may hold that, too. */
  isApart: boolean;
  /** Its place, and that of its end, among those of all calls. */
  began: number;
  ended: number | null;
  /** In ms since the epoch. */
  beganAt: number;
}

const isQuick = ({ command, isApart, beganAt }: Call): boolean =>
  !command && isApart && Date.now() - beganAt <= SHORT_MS;

/** Whether a file was written when some calls had run for long. Its own time may be that of another machine. */
async function savedLate(file: string, calls: readonly Call[]): Promise<boolean> {
  const written = (await lstat(file).catch(() => null))?.ctimeMs ?? 0;
  return calls.some(({ beganAt }) => written - beganAt > LONG_MS);
}

export type Wrote = (path: string) => "all" | "some" | undefined;

export class Writers {
  readonly #left = new Map<string, Left>();
  /**
   * By chat, or by project for the person: what the hub wrote since the last version that `record` made for
   * them. Null where that failed.
   */
  readonly #fresh = new Map<string, Map<string, FileWrite | null>>();
  /** By chat: its agent's calls of tools that are not ours, by their ids; also those that ended while another ran. */
  readonly #calls = new Map<string, Map<string, Call>>();
  /** The files that chats wrote by hand, as they were soon after: this tells names, not who may take them back. */
  readonly #byHand = new Map<string, Pick<Left, "as"> & { by: string }>();
  #places = 0;

  /** Runs a change of the hub's and remembers what it writes in the project. */
  noting<T>(by: string | null, project: string, change: () => Promise<T>): Promise<T> {
    const whose = by ?? project;
    // What the person's last change left unrecorded is in a version by now, as it was found.
    this.#fresh.delete(project);
    return writeWitness.run(async (root, _paths, writes) => {
      // The rest are scratch copies.
      if (root !== project) return;
      for (const write of writes) {
        const file = join(root, write.path);
        this.#left.set(folded(file), { by, project, as: await found(file), place: ++this.#places });
        this.#fresh.set(whose, (this.#fresh.get(whose) ?? new Map()).set(folded(file), write));
      }
    }, change);
  }

  /**
   * Records what the hub has written for a chat, or for the person, as it was written: somebody may have saved over it
   * by now, which is a change of its own.
   * @param capture records the design with these files in place of the disk's
   * @param beside for a change outside a running turn: the version that all other files are taken from, as what
   * others saved since is told apart
   * @returns the version, and how much of a file's change in it the hub wrote for them
   */
  async record(
    by: string | null,
    root: string,
    capture: (sources: Sources) => Promise<Step | null>,
    beside?: Beside,
  ): Promise<{ step: Step | null; wrote: Wrote }> {
    const fresh = this.#fresh.get(by ?? root);
    // What is written from now on may come too late for this version, and is the next one's.
    const noted = [...(fresh ?? [])];
    const stillFresh = () => noted.filter(([key, write]) => fresh?.get(key) === write);
    const wrote = new Map<string, "all" | "some">();
    const savedOver = async () => {
      wrote.clear();
      const given: GivenFile[] = [];
      for (const [key, write] of stillFresh()) {
        wrote.set(key, "some");
        if (!write) continue;
        const file = join(root, write.path);
        if ((await this.#asLeft(file))?.by !== by) {
          // A version can't be given a link, and who has removed a file may want it out of the history.
          if (write.link || (write.data !== null && (await found(file)) === null)) continue;
          given.push({ path: write.path, data: write.data });
        }
        wrote.set(key, "all");
      }
      return given;
    };
    let step: Step | null;
    try {
      const written = noted.flatMap(([, write]) => write?.path ?? []);
      step = await capture({
        given: savedOver,
        ...(beside && { beside: { ...beside, but: [...beside.but, ...written] } }),
      });
    } catch (error) {
      // By the time of the next version, the file may have been changed for long.
      for (const [key] of stillFresh()) fresh?.set(key, null);
      throw error;
    }
    for (const [key] of stillFresh()) fresh?.delete(key);
    return { step, wrote: (path) => wrote.get(folded(join(root, path))) };
  }

  /** An agent is going to write by hand. What changes before the call begins is somebody else's. */
  announced(threadId: string, callId: string, call: Announced): void {
    const made: Call = { ...call, openBefore: null, isApart: false, began: 0, ended: null, beganAt: 0 };
    this.#calls.set(threadId, (this.#calls.get(threadId) ?? new Map()).set(callId, made));
  }

  isAnnounced(threadId: string, callId: string): boolean {
    return this.#calls.get(threadId)?.get(callId)?.ended === null;
  }

  /**
   * @param open the files that KiCad has open; may grow while the call runs
   * @param isApart whether what others did before is in an earlier version
   */
  begins(threadId: string, callId: string, open: Files, isApart: boolean): void {
    const call = this.#calls.get(threadId)?.get(callId);
    if (call) Object.assign(call, { openBefore: open, isApart, began: ++this.#places, beganAt: Date.now() });
  }

  ended(threadId: string, callId: string): void {
    const call = this.#calls.get(threadId)?.get(callId);
    if (call) call.ended ??= ++this.#places;
    if (this.#all().every(({ ended }) => ended !== null)) this.#calls.clear();
  }

  turnEnded(threadId: string): void {
    for (const callId of this.#calls.get(threadId)?.keys() ?? []) this.ended(threadId, callId);
  }

  #all(): Call[] {
    return [...this.#calls.values()].flatMap((calls) => [...calls.values()]);
  }

  /** Who else wrote a file since a call of the chat's began, or may have by hand; undefined for nobody. */
  #another(
    threadId: string,
    root: string,
    path: string,
    since: number,
  ): { by: string | null; unsure: boolean } | undefined {
    const left = this.#left.get(folded(join(root, path)));
    if (left && left.by !== threadId && left.place > since) return { by: left.by, unsure: false };
    const named = [...this.#calls].flatMap(([by, calls]) =>
      [...calls.values()]
        .filter((call) => by !== threadId && call.openBefore && call.root === root)
        .filter(({ ended }) => ended === null || ended > since)
        .map(({ names }) => ({ by, how: names(path) })),
    );
    const found = named.find(({ how }) => how === "writes") ?? named.find(({ how }) => how);
    return found && { by: found.by, unsure: found.how === "mentions" };
  }

  /**
   * Of what a chat's new version changed, the files that others wrote. Asked once the version is recorded.
   * @param openNow the files that KiCad has open
   * @param hubWrote whether the hub wrote some of a file's change for the chat
   */
  async others(
    threadId: string,
    root: string,
    files: readonly FileChange[],
    openNow: () => Promise<Files>,
    hubWrote: (path: string) => boolean = () => false,
  ): Promise<OthersFile[]> {
    const calls = [...(this.#calls.get(threadId)?.values() ?? [])].filter(
      ({ openBefore, ended }) => openBefore && ended === null,
    );
    let open: Promise<Files> | undefined;
    const others: OthersFile[] = [];
    for (const { path } of files) {
      const told = await this.#shared(threadId, root, path, calls, hubWrote(path), () => (open ??= openNow()));
      if (told) others.push({ path, ...told });
    }
    return others;
  }

  /** What others did to a file that a chat's new version changed; null when the chat alone wrote it. */
  async #shared(
    threadId: string,
    root: string,
    path: string,
    calls: readonly Call[],
    hubWrote: boolean,
    openNow: () => Promise<Files>,
  ): Promise<Omit<OthersFile, "path"> | null> {
    const file = join(root, path);
    const left = await this.#asLeft(file);
    if (left?.by === threadId) return null;
    const mine = calls.filter(({ names, began }) => names(path) && (!left || left.place > began));
    const wrote = hubWrote || mine.some(({ names }) => names(path) === "writes");
    const since = Math.min(...mine.map(({ began }) => began));
    const other = left ? { by: left.by, unsure: false } : this.#another(threadId, root, path, since);
    if (mine.length === 0 || other?.unsure === false) {
      const by = other?.unsure === false ? other.by : await this.#handOf(file, threadId);
      return { by, ...(wrote && { too: true }) };
    }
    this.#byHand.set(folded(file), { by: threadId, as: await found(file) });
    if (mine.some(isQuick)) return null;
    const mayBeSaved = async () =>
      mine.some(({ isApart }) => !isApart) ||
      (await savedLate(file, mine)) ||
      [await openNow(), ...mine.map(({ openBefore }) => openBefore!)].some((held) => mayHold(held, path));
    if (!other && !(await mayBeSaved())) return null;
    return { by: other?.by ?? null, too: wrote || "maybe", unsure: true };
  }

  /** The other chat that wrote a file by hand, when nobody has saved it since. */
  async #handOf(file: string, threadId: string): Promise<string | null> {
    const hand = this.#byHand.get(folded(file));
    return hand && hand.by !== threadId && isAs(hand.as, await found(file)) ? hand.by : null;
  }

  /**
   * Of the files that the hub has just written in a project, those that nobody has saved since: an Undo may take these
   * back.
   */
  async asWritten<File extends string | FileChange>(root: string, files: readonly File[]): Promise<File[]> {
    const left = await Promise.all(files.map((file) => this.#asLeft(join(root, pathOf(file)))));
    return files.filter((_, i) => left[i]?.project === root);
  }

  /**
   * Who wrote a file last: a chat, or null for the person; undefined when nothing is known of it since the hub's start.
   */
  async lastOf(root: string, path: string): Promise<string | null | undefined> {
    const file = join(root, path);
    const hand = this.#byHand.get(folded(file));
    if (hand && isAs(hand.as, await found(file))) return hand.by;
    const left = this.#left.get(folded(file));
    return left && isAs(left.as, await found(file)) ? left.by : left && null;
  }

  /** Null for a file that is no longer, or never was, as the hub left it. */
  async #asLeft(file: string): Promise<Left | null> {
    const left = this.#left.get(folded(file));
    return left && isAs(left.as, await found(file)) ? left : null;
  }
}

const isAs = (was: Identity | null, now: Identity | null): boolean => (was === null ? now === null : same(was, now));

const found = (file: string): Promise<Identity | null> => idAt(file).catch(() => null);

/** What a change did between two versions of the design, which also hold what others did meanwhile. */
export interface Extent {
  /** The chat that made it in a turn. */
  by?: string;
  /** Its recorded steps, oldest first, with the files that each wrote. */
  steps: readonly { from: string | null; to: string; files: readonly string[] }[];
  /**
   * The same of an earlier try that was cut off: what it did in some files, the change's own versions have all the
   * time.
   */
  tried?: Extent["steps"];
  /** The files that others wrote. */
  others: readonly OthersFile[];
}

/**
 * The change that led from one version to another: a restore, an approval, a chat's turn or one of its steps. Null when
 * the log knows of none.
 */
export function changeBetween(hub: Hub, projectId: string, from: string, to: string): Extent | null {
  const project = requireProject(hub, projectId);
  const { applies = [], swaps = [], outside = [], restores } = project;
  const anew = overKicad(project, to)?.anew ?? [];
  const named = (paths: readonly string[]) => unique(paths.map((path) => nameNow(hub, projectId, path)));
  const ofOthers = (others: readonly OthersFile[]) =>
    others.map((other) => ({ ...other, path: nameNow(hub, projectId, other.path) }));
  const inOne = (files: readonly (string | FileChange)[], others: readonly OthersFile[] = []): Extent => ({
    steps: [{ from, to, files: named(files.map(pathOf).filter((path) => !anew.includes(path))) }],
    others: ofOthers(others),
  });
  const changes = [
    ...applies,
    ...swaps,
    ...outside,
    ...restores.map((made) => ({ ...made, after: afterRestore(made) })),
  ];
  const byPerson = changes.findLast(({ before, after }) => before === from && after === to);
  if (byPerson)
    return { ...inOne(byPerson.files), ...("tried" in byPerson && { tried: triedSteps(hub, projectId, byPerson) }) };
  const chats = chatsOf(hub, projectId);
  const othersOf = (commit: string) =>
    chats.flatMap(({ steps }) => steps.find((step) => step.commit === commit)?.others ?? []);
  const approval = approvalsIn(hub, projectId).findLast(({ before, step }) => before === from && (step ?? to) === to);
  if (approval)
    return inOne(
      approval.files,
      othersOf(to).filter(({ too }) => too),
    );
  for (const { id, steps, turns } of chats) {
    const end = steps.findLastIndex(({ commit }) => commit === to);
    if (end === -1) continue;
    const turn = Object.values(turns).find(({ base, steps }) => base === from && steps.includes(to));
    const first = steps.findLastIndex(({ commit, parent }) => (turn ? commit === turn.steps[0] : parent === from));
    if (first === -1 || first > end) continue;
    const made = steps.slice(first, end + 1);
    const own = ownFiles(made);
    return {
      by: id,
      steps: made.map((step) => ({
        from: step.parent,
        to: step.commit,
        files: named(ownFiles([step]).filter((path) => own.includes(path))),
      })),
      others: ofOthers(made.flatMap((step) => step.others ?? [])),
    };
  }
  // Its result may not have been recorded, and came with whatever was recorded next.
  const unrecorded = changes.findLast(({ before, after }) => before === from && !after);
  return unrecorded ? inOne(unrecorded.files) : null;
}

/** To take a change out of a file is to go its steps back. */
function triedSteps(hub: Hub, projectId: string, { to, undid, tried }: RestoreRecord): Extent["steps"] {
  const { before } = tried!;
  const files = tried!.files.map((path) => nameNow(hub, projectId, path));
  const taken = undid === undefined ? null : changeBetween(hub, projectId, to, undid)?.steps;
  return (taken ?? [{ from: to, to: undid ?? before, files }]).toReversed().flatMap((step) => {
    const some = step.files.filter((path) => files.includes(path) && TOLD_APART.test(path));
    return step.from !== null && some.length > 0 ? [{ from: step.to, to: step.from, files: some }] : [];
  });
}

/** The version that a restore left its files as. When the result was not recorded, that is the one that it restored. */
export const afterRestore = ({ to, after }: RestoreRecord): string => after ?? to;

export const chatsOf = (hub: Hub, projectId: string): ThreadState[] =>
  Object.values(hub.state.threads).filter((thread) => thread.projectId === projectId);

export const approvalsIn = (hub: Hub, projectId: string): ThreadItemOf<"draft">[] =>
  approvalsOf(chatsOf(hub, projectId));

const pathOf = (file: string | FileChange): string => (typeof file === "string" ? file : file.path);
