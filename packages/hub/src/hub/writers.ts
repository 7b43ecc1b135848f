// Who wrote the files of the projects last. The design is recorded as a whole, whoever changed it; this tells what a chat
// did itself, which is all that its Undo may take back. In doubt a change is somebody else's.

import { join } from "node:path";
import type { FileChange, OthersFile } from "@gavrovesk/protocol/events";
import { ownFiles, type RestoreRecord, type ThreadItemOf } from "@gavrovesk/protocol/state";
import { type Identity, idAt, same } from "../design/write/disk.js";
import { writeWitness } from "../design/write.js";
import type { Hub } from "../hub.js";
import { requireProject } from "./core.js";
import { mayHold } from "./held/files.js";

/** What the hub last did to a file. */
interface Left {
  /** The chat that it was done for; null for the person. */
  by: string | null;
  /** The file as it was left, null for none. */
  as: Identity | null;
  /** Its place among the beginnings and ends of the agents' calls. */
  place: number;
}

/** A call of an agent's own tool, as far as it tells what it writes in the project. */
interface Announced {
  root: string;
  /** Whether it names a file as one that it writes. */
  names: (path: string) => boolean;
  /** It runs a command, during which the person may save something. */
  command: boolean;
}

type Files = ReadonlySet<string>;

/** A call that takes longer, until its version is recorded, leaves the person time to save something, too. */
const SHORT_MS = 1000;

interface Call extends Announced {
  /** What KiCad had open when it began or since; null before that. */
  openBefore: Files | null;
  /** Its place, and that of its end, among those of all calls. */
  began: number;
  ended: number | null;
  beganAt: number;
}

export class Writers {
  readonly #left = new Map<string, Left>();
  /** By chat: the files that the hub wrote for it since its last version. */
  readonly #fresh = new Map<string, Set<string>>();
  /** By chat: its agent's calls of tools that are not ours, by their ids; also those that ended while another ran. */
  readonly #calls = new Map<string, Map<string, Call>>();
  #places = 0;

  /** Runs a change of the hub's and remembers what it writes in the project. */
  noting<T>(by: string | null, project: string, change: () => Promise<T>): Promise<T> {
    return writeWitness.run(async (root, paths) => {
      // The rest are scratch copies.
      if (root !== project) return;
      for (const path of paths) {
        const file = join(root, path);
        this.#left.set(keyOf(file), { by, as: await found(file), place: ++this.#places });
        if (by !== null) this.#fresh.set(by, (this.#fresh.get(by) ?? new Set()).add(keyOf(file)));
      }
    }, change);
  }

  /** An agent is going to write by hand. What changes before the call begins is somebody else's. */
  announced(threadId: string, callId: string, call: Announced): void {
    const made: Call = { ...call, openBefore: null, began: 0, ended: null, beganAt: 0 };
    this.#calls.set(threadId, (this.#calls.get(threadId) ?? new Map()).set(callId, made));
  }

  isAnnounced(threadId: string, callId: string): boolean {
    return this.#calls.get(threadId)?.get(callId)?.ended === null;
  }

  /** @param open the files that KiCad has open; may grow while the call runs */
  begins(threadId: string, callId: string, open: Files): void {
    const call = this.#calls.get(threadId)?.get(callId);
    if (call) Object.assign(call, { openBefore: open, began: ++this.#places, beganAt: performance.now() });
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
  #another(threadId: string, root: string, path: string, since: number): string | null | undefined {
    const left = this.#left.get(keyOf(join(root, path)));
    if (left && left.by !== threadId && left.place > since) return left.by;
    for (const [other, calls] of this.#calls)
      for (const { openBefore, ended, names, root: its } of other === threadId ? [] : calls.values())
        if (openBefore && its === root && (ended === null || ended > since) && names(path)) return other;
    return undefined;
  }

  /**
   * Of what a chat's new version changed, the files that others wrote. Asked once the version is recorded.
   * @param openNow the files that KiCad has open
   */
  async others(
    threadId: string,
    root: string,
    files: readonly FileChange[],
    openNow: () => Promise<Files>,
  ): Promise<OthersFile[]> {
    const calls = [...(this.#calls.get(threadId)?.values() ?? [])].filter(
      ({ openBefore, ended }) => openBefore && ended === null,
    );
    const now = performance.now();
    let open: Files | undefined;
    const fresh = this.#fresh.get(threadId);
    this.#fresh.delete(threadId);
    const others: OthersFile[] = [];
    for (const { path } of files) {
      const file = join(root, path);
      const left = await this.#asLeft(file);
      if (left?.by === threadId) continue;
      const byHand = calls.filter(({ names }) => names(path));
      const since = Math.min(...byHand.map(({ began }) => began));
      const by = left ? left.by : this.#another(threadId, root, path, since);
      if (by !== undefined || byHand.length === 0) {
        const too = byHand.length > 0 || fresh?.has(keyOf(file));
        others.push({ path, by: by ?? null, ...(too && { too }) });
        continue;
      }
      const long = byHand.filter(({ command, beganAt }) => command || now - beganAt > SHORT_MS);
      if (long.length === 0) continue;
      open ??= await openNow();
      if ([open, ...long.map(({ openBefore }) => openBefore!)].some((held) => mayHold(held, path)))
        others.push({ path, by: null, too: true, open: true });
    }
    return others;
  }

  /** Of the files that the hub has just written, those that nobody has saved since: an Undo may take these back. */
  async asWritten<File extends string | FileChange>(root: string, files: readonly File[]): Promise<File[]> {
    const left = await Promise.all(files.map((file) => this.#asLeft(join(root, pathOf(file)))));
    return files.filter((_, i) => left[i]);
  }

  /** Null for a file that is no longer, or never was, as the hub left it. */
  async #asLeft(file: string): Promise<Left | null> {
    const left = this.#left.get(keyOf(file));
    const now = await found(file);
    return left && (left.as === null ? now === null : same(left.as, now)) ? left : null;
  }
}

/** macOS writes names decomposed where git records them composed, and a restore may correct a name's letter case. */
const keyOf = (file: string): string => file.normalize("NFC").toLowerCase();

const found = (file: string): Promise<Identity | null> => idAt(file).catch(() => null);

/** What a change did between two versions of the design, which also hold what others did meanwhile. */
export interface Extent {
  /** Its recorded steps, oldest first, with the files that each wrote. */
  steps: readonly { from: string | null; to: string; files: readonly string[] }[];
  /** The files that others wrote. */
  others: readonly OthersFile[];
}

/**
 * The change that led from one version to another: a restore, an approval, a chat's turn or one of its steps. Null when
 * the log knows of none.
 */
export function changeBetween(hub: Hub, projectId: string, from: string, to: string): Extent | null {
  const { applies = [], swaps = [], restores } = requireProject(hub, projectId);
  const inOne = (files: readonly (string | FileChange)[], others: readonly OthersFile[] = []): Extent => ({
    steps: [{ from, to, files: files.map(pathOf) }],
    others,
  });
  const changes = [...applies, ...swaps, ...restores.map((made) => ({ ...made, after: afterRestore(made) }))];
  const byPerson = changes.findLast(({ before, after }) => before === from && after === to);
  if (byPerson) return inOne(byPerson.files);
  const chats = chatsOf(hub, projectId);
  const othersOf = (commit: string) =>
    chats.flatMap(({ steps }) => steps.find((step) => step.commit === commit)?.others ?? []);
  const approval = approvalsIn(hub, projectId).findLast(({ before, step }) => before === from && (step ?? to) === to);
  if (approval)
    return inOne(
      approval.files,
      othersOf(to).filter(({ too }) => too),
    );
  for (const { steps, turns } of chats) {
    const end = steps.findLastIndex(({ commit }) => commit === to);
    if (end === -1) continue;
    const turn = Object.values(turns).find(({ base, steps }) => base === from && steps.includes(to));
    const first = steps.findLastIndex(({ commit, parent }) => (turn ? commit === turn.steps[0] : parent === from));
    if (first === -1 || first > end) continue;
    const made = steps.slice(first, end + 1);
    return {
      steps: made.map((step) => ({ from: step.parent, to: step.commit, files: ownFiles(step).map(pathOf) })),
      others: made.flatMap((step) => step.others ?? []),
    };
  }
  // Its result may not have been recorded, and came with whatever was recorded next.
  const unrecorded = changes.findLast(({ before, after }) => before === from && !after);
  return unrecorded ? inOne(unrecorded.files) : null;
}

/** The version that a restore left its files as. When the result was not recorded, that is the one that it restored. */
export const afterRestore = ({ to, after }: RestoreRecord): string => after ?? to;

const chatsOf = (hub: Hub, projectId: string) =>
  Object.values(hub.state.threads).filter((thread) => thread.projectId === projectId);

export const approvalsIn = (hub: Hub, projectId: string): ThreadItemOf<"draft">[] =>
  chatsOf(hub, projectId).flatMap(
    ({ items }) =>
      items.filter((item) => item.kind === "draft" && item.outcome === "approved") as ThreadItemOf<"draft">[],
  );

const pathOf = (file: string | FileChange): string => (typeof file === "string" ? file : file.path);
