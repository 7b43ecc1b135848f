// Changes of a board that KiCad's board editor has open. The editor writes its own copy over the file at the person's
// next save, so a change starts from that copy, unsaved work included, and the editor reloads the file afterwards. Once
// the file is written, whatever goes wrong in KiCad fails nothing: the person is told what to do there, and the copy
// that KiCad was left with is remembered, so that it is not taken for work of its own later.

import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { CLOSED_BEFORE, RELOADED, SAVED_OVER } from "@gavrovesk/protocol/recorded";
import type { EditorBoard } from "../../design/types.js";
import { writeCheck, writeWitness } from "../../design/write.js";
import { digest, readFile, sha256 } from "../../files.js";
import { projectChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { isBusy, kicadMajor, type LinkedBoard, linkError, sameBoard } from "../../kicad/api/link.js";
import { TimeoutError } from "../../kicad/api/socket.js";
import { savedAnew } from "../../kicad/pcbnew.js";
import { keyOf } from "../../kicad/register.js";
import { kicadConfigHome } from "../../kicad/settings.js";
import { lately } from "../lately.js";
import type { KicadBoardState, KicadOutcome, ThroughKicad } from "../types.js";
import { kicadHolds } from "./files.js";
import type { Missed } from "./missed.js";

/** The message of a version that keeps the editor's board. */
export const AS_HELD = "board as KiCad held it, unsaved changes included";

/** Between two tries with an editor that has a dialog open or a tool in use. */
const BUSY_PAUSE_MS = 400;

export const BEHIND_IN_KICAD =
  "Not done: the board changed in KiCad while KiCad was missing Vesk’s last change. Nothing was written. In KiCad, File › Revert takes Vesk’s version; Save keeps KiCad’s.";

/** KiCad's copy of a board beside the file as it was then. */
interface Seen {
  copy: string;
  disk: string;
  /** Of the file. */
  hash: string;
  state: KicadBoardState;
}

/**
 * Runs a change so that KiCad's board editor takes part when it holds the board: the change is made on its copy, and it
 * reloads the file after. `wroteBoard` tells whether the change wrote the board.
 */
export async function throughKicad<Result>(
  hub: Hub,
  projectId: string,
  held: readonly string[],
  run: ThroughKicad<Result>,
  wroteBoard: (result: Result) => boolean,
): Promise<KicadOutcome<Result>> {
  const found = await hub.designOrNull(projectId);
  const pcb = found?.design.pcb;
  const abs = found && pcb && held.includes(pcb) ? join(found.root, pcb) : null;
  const linked = abs === null ? null : await hub.kicadLink.find(abs).catch(() => null);
  if (abs === null || !pcb || !linked) {
    const result = await run(held, (files) => kicadHolds(hub, projectId, files), null);
    return { result, kicad: null, kept: null };
  }

  const change = new EditorChange(hub, projectId, pcb, abs, linked);
  let result: Result;
  try {
    result = await change.noting(() =>
      run(
        held.filter((file) => file !== pcb),
        (files) => change.heldNow(files),
        change,
      ),
    );
  } catch (error) {
    await change.takeBack();
    throw error;
  }
  if (!wroteBoard(result)) {
    await change.takeBack();
    return { result, kicad: null, kept: null };
  }
  const kept = await change.kept();
  return { result, ...(await change.reload()), kept };
}

/**
 * Has the editor reload a board that a hub wrote and was ended before it could: the person's next save there would take
 * the change back.
 */
export async function reloadMissed(hub: Hub, projectId: string): Promise<void> {
  const found = await hub.designOrNull(projectId);
  const pcb = found?.design.pcb;
  const abs = found && pcb ? join(found.root, pcb) : null;
  if (abs === null || !pcb || !(await hub.missedReloads.get(abs))) return;
  const linked = await hub.kicadLink.find(abs);
  if (linked) await new EditorChange(hub, projectId, pcb, abs, linked).finish();
}

/** One change of a board that an editor holds. */
class EditorChange implements EditorBoard {
  #seen: Promise<Seen> | null = null;
  /** The change was made on what `read` answered, not on the file. */
  #used = false;
  #keeping: Promise<string | null> | null = null;
  /** The version that this change added to the project's chain. */
  #made: string | null = null;
  /** The board as the change wrote it: null when it removed it, undefined when that was not seen. */
  #wrote: string | null | undefined;
  /** What KiCad missed before; undefined unless the change is noted and not written yet. */
  #missedBefore: Missed | null | undefined;

  constructor(
    readonly hub: Hub,
    readonly projectId: string,
    readonly pcb: string,
    readonly abs: string,
    readonly linked: LinkedBoard,
  ) {}

  /**
   * Runs the change and notes what it writes to the board: KiCad may save over that before anybody can read it back,
   * and the person has to be told. What KiCad then misses is remembered first, as the hub may be ended before KiCad has
   * reloaded.
   */
  noting<T>(run: () => Promise<T>): Promise<T> {
    const [check, witness] = [writeCheck.getStore(), writeWitness.getStore()];
    const isBoard = (root: string, path: string) => join(root, path) === this.abs;
    const asked: typeof check = async (root, paths, writes) => {
      await check?.(root, paths, writes);
      const write = writes.find(({ path }) => isBoard(root, path));
      if (!write) return;
      const data = write.data && Buffer.from(write.data as string);
      this.#wrote = data?.toString() ?? null;
      const seen = await this.#seen?.catch(() => null);
      if (seen) await this.#willMiss(seen, data ? await digest("sha256", data) : "");
    };
    const written: typeof witness = async (root, paths, writes) => {
      if (paths.some((path) => isBoard(root, path))) this.#missedBefore = undefined;
      await witness?.(root, paths, writes);
    };
    return writeCheck.run(asked, () => writeWitness.run(written, run));
  }

  async #willMiss({ copy, hash }: Seen, is: string): Promise<void> {
    const { missedReloads } = this.hub;
    const before = await missedReloads.get(this.abs);
    this.#missedBefore = before;
    const was = before && sameBoard(before.copy, copy) ? before.was : hash;
    await missedReloads.set(this.abs, { editor: this.linked.api.token, copy, was, is });
  }

  /** Asked of KiCad once: a large board takes it seconds. */
  #look(): Promise<Seen> {
    this.#seen ??= (async () => {
      try {
        const copy = await whileBusy(() => this.#copy(), 10);
        const data = await readFile(this.abs);
        const disk = data.toString("utf8");
        return {
          copy,
          disk,
          hash: sha256(data),
          state: await kicadBoardState(this.hub, this.abs, this.linked, copy, disk),
        };
      } catch (error) {
        throw new Error(`${linkError(error)} Nothing was written.`);
      }
    })();
    return this.#seen;
  }

  #copy(): Promise<string> {
    return this.linked.api.boardCopy(this.linked.board);
  }

  /** What the editor held before the change; null when nobody asked, or KiCad did not say. */
  async #earlier(): Promise<string | null> {
    const seen = await this.#seen?.catch(() => null);
    return seen?.copy ?? null;
  }

  async #agreed(): Promise<Seen> {
    const seen = await this.#look();
    if (seen.state === "conflict") throw new Error(BEHIND_IN_KICAD);
    return seen;
  }

  async read(): Promise<{ text: string; expect: string; unsaved: boolean }> {
    this.#used = true;
    const { copy, disk, hash, state } = await this.#agreed();
    const unsaved = state === "work";
    return { text: unsaved ? copy : disk, expect: hash, unsaved };
  }

  async holds(): Promise<boolean> {
    const { copy } = await this.#look();
    const now = await whileBusy(() => this.#copy(), 10).catch((error) => {
      throw new Error(`${linkError(error)} Nothing was written.`);
    });
    return sameBoard(now, copy);
  }

  keep(before: string | null = null): Promise<string | null> {
    this.#keeping ??= (async () => {
      const { copy, state } = await this.#agreed();
      if (state === "nothing") return null;
      const history = this.hub.history(this.projectId);
      const chain = projectChain(this.projectId);
      const step = await history.capture(chain, null, AS_HELD, {
        given: [{ path: this.pcb, data: copy }],
        beside: { version: before, but: [] },
      });
      this.#made = step?.commit ?? null;
      return step?.commit ?? history.head(chain);
    })();
    return this.#keeping;
  }

  /** The version that holds KiCad's unsaved work, if the change needed one. */
  async kept(): Promise<string | null> {
    return this.#keeping?.catch(() => null) ?? null;
  }

  /** Withdraws what was noted for a change that wrote nothing in the end, and the version that it kept. */
  async takeBack(): Promise<void> {
    const { missedReloads } = this.hub;
    if (this.#missedBefore) await missedReloads.set(this.abs, this.#missedBefore);
    else if (this.#missedBefore === null) await missedReloads.delete(this.abs);
    await this.kept();
    if (this.#made !== null)
      await this.hub
        .history(this.projectId)
        .retract(projectChain(this.projectId), this.#made)
        .catch(() => {});
  }

  /** Of the files about to be written, those that KiCad would write over. */
  async heldNow(files: readonly string[]): Promise<string[]> {
    const others = await kicadHolds(
      this.hub,
      this.projectId,
      files.filter((file) => file !== this.pcb),
    );
    if (!files.includes(this.pcb) || others.length > 0) return others;
    if (this.#used) {
      await this.keep();
      return others;
    }
    // The change was made on the file, and would lose what KiCad has beyond it.
    const same = await this.#look().then(
      ({ state }) => state === "nothing",
      () => false,
    );
    return same ? others : [this.pcb];
  }

  /** Reloads what an earlier hub wrote, if neither the file nor the editor's board has changed since. */
  async finish(): Promise<void> {
    const missed = await this.hub.missedReloads.get(this.abs);
    const { copy, disk, hash, state } = await this.#look();
    const isLeft = missed?.is === hash && missed.editor === this.linked.api.token && state === "nothing";
    if (isLeft && !sameBoard(copy, disk)) await this.reload();
  }

  /** Has the editor show the written file, and answers what happened there. Never fails. */
  async reload(): Promise<Reload> {
    const { hub, abs, linked } = this;
    hub.kicadLink.invalidate(abs);
    const earlier = await this.#earlier();
    if (earlier === null) {
      await this.#leftBehind();
      return notShown(
        "The KiCad board editor did not reload the board. File › Revert there shows this change; saving there first would overwrite it.",
      );
    }
    const overwritten = async (kicad: string): Promise<Reload> => {
      await hub.missedReloads.delete(abs);
      return { reload: "saved-over", kicad };
    };
    const fileNow = () => readFile(abs, "utf8").catch(() => null);
    const written = this.#wrote === undefined ? await fileNow() : this.#wrote;
    const savedOver = async () => {
      const now = written === null ? null : await fileNow();
      return now !== null && now !== written;
    };

    let reverting = false;
    try {
      const changed = await whileBusy(async () => {
        reverting = false;
        if (!sameBoard(await this.#copy(), earlier)) return true;
        reverting = true;
        await linked.api.revert(linked.board, hub.opts.kicadReloadMs);
        return false;
      }, 20);
      if (changed) {
        if (await savedOver()) return overwritten(SAVED_OVER.meanwhile);
        return notShown(
          "The board changed in KiCad meanwhile, so KiCad did not reload it. File › Revert in KiCad shows this change; saving there first would overwrite it.",
        );
      }
    } catch (error) {
      if (!linked.api.open) {
        if (await savedOver()) return overwritten(SAVED_OVER.closing);
        // Else it was the hub that left.
        if (!hub.closed) await hub.missedReloads.delete(abs);
        return { reload: "shown", kicad: CLOSED_BEFORE };
      }
      // The request was sent, so KiCad may still carry it out.
      if (reverting && error instanceof TimeoutError) {
        await this.#leftBehind();
        return notShown(
          "KiCad has not finished reloading the board; it shows this change once it has. Saving there before then would overwrite it.",
        );
      }
      if (isBusy(error))
        return notShown(
          "KiCad stayed busy (a dialog open or a tool in use), so it did not reload the board. Once it is free, use File › Revert there; saving there first would overwrite this change.",
        );
      return notShown(
        `KiCad did not reload the board: ${linkError(error)} Use File › Revert there before saving; saving would overwrite this change.`,
      );
    }
    if (await savedOver()) return overwritten(SAVED_OVER.beforeReload);
    return this.#confirm(written);
  }

  /** Reads the reloaded board back from the editor. */
  async #confirm(written: string | null): Promise<Reload> {
    const { hub, abs, linked } = this;
    let differing: string[];
    try {
      differing = written === null ? [] : await hub.kicadLink.differs(linked, written);
    } catch (error) {
      await this.#leftBehind();
      const reason = linkError(error).replace(/\.$/, "");
      return notShown(
        `KiCad reloaded the board, but it could not be read back to confirm the change (${reason}). Check the board in KiCad before saving there.`,
      );
    }
    if (differing.length === 0) {
      await hub.missedReloads.delete(abs);
      return { reload: "shown", kicad: RELOADED };
    }
    await this.#leftBehind();
    const more = differing.length > 5 ? ` and ${differing.length - 5} more` : "";
    return notShown(
      `The KiCad board editor does not show the board as written (${differing.slice(0, 5).join(", ")}${more}). Close the board there without saving and open it again; saving there would overwrite this change.`,
    );
  }

  /** Remembers what the editor holds now as a copy that misses this change. */
  async #leftBehind(): Promise<void> {
    const copy = await this.#copy().catch(() => null);
    if (copy === null) return;
    const { was = "", is = "" } = (await this.hub.missedReloads.get(this.abs)) ?? {};
    await this.hub.missedReloads.set(this.abs, { editor: this.linked.api.token, copy, was, is });
  }
}

type Reload = Pick<KicadOutcome<unknown>, "reload"> & { kicad: string };

const notShown = (kicad: string): Reload => ({ reload: "not-shown", kicad });

export async function kicadBoardState(
  hub: Hub,
  abs: string,
  { api, version }: LinkedBoard,
  copy: string,
  disk: string,
): Promise<KicadBoardState> {
  const { missedReloads } = hub;
  if (sameBoard(copy, disk) || (await isAsLoaded(hub, version, copy, disk))) {
    await missedReloads.delete(abs);
    return "nothing";
  }
  const missed = await missedReloads.get(abs);
  if (!missed || (await neverCame(missed, disk))) return "work";
  if (sameBoard(copy, missed.copy)) return "nothing";
  return missed.editor === api.token ? "conflict" : "work";
}

/** Whether the write that was noted was cut off before the file had it. */
const neverCame = async ({ was, is }: Missed, disk: string): Promise<boolean> =>
  was !== "" && was !== is && (await digest("sha256", Buffer.from(disk))) === was;

/** To load and save a board of 70 MB takes a minute, for which each change would wait while the person works on it. */
const LOADED_MOST = 1 << 23;

/** Whether a KiCad's editor has only loaded the file: it writes some of an older one's board otherwise, or all of it. */
async function isAsLoaded(hub: Hub, version: string, copy: string, disk: string): Promise<boolean> {
  const kicad = disk.length > LOADED_MOST ? null : await hub.kicadFor(kicadMajor(version));
  if (!kicad) return false;
  const saved = await lately(["saved anew", keyOf(kicad), disk], () => savedAnew(kicad, disk, kicadConfigHome()));
  return saved !== undefined && sameBoard(copy, saved);
}

/** Runs an operation, again while KiCad is busy, at most so many times. */
async function whileBusy<T>(operation: () => Promise<T>, tries: number): Promise<T> {
  for (let left = tries - 1; ; left--) {
    try {
      return await operation();
    } catch (error) {
      if (left === 0 || !isBusy(error)) throw error;
      await wait(BUSY_PAUSE_MS);
    }
  }
}
