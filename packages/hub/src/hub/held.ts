// KiCad's editors keep their own copy of every file they have open and write it back when the person saves. So a change
// to such a file goes through KiCad's board editor where that can be made to reload, and else waits until KiCad lets
// go.

import { constants, existsSync } from "node:fs";
import { access } from "node:fs/promises";
import { dirname, join } from "node:path";
import { unique } from "@gavrovesk/protocol/lists";
import { mustBeRedone } from "@gavrovesk/protocol/recorded";
import { type DraftState, entryOf, type ThreadState } from "@gavrovesk/protocol/state";
import { messageOf } from "@gavrovesk/protocol/text";
import type { KicadSelection } from "@gavrovesk/protocol/wire/kicad";
import { inside, PartialWriteError, UnwritableError } from "../design/write.js";
import { openInKicadEditor, reveal as showInFiles } from "../desktop.js";
import { readFile } from "../files.js";
import type { Hub } from "../hub.js";
import { linkError } from "../kicad/api/link.js";
import { listSchematics } from "../kicad/designs.js";
import { openInKicad as heldOf } from "../kicad/held.js";
import { installPlugin, pluginInstalled, pluginsDir, removePlugin } from "../kicad/plugin.js";
import { logFailure, requireProject, runningChats } from "./core.js";
import { kicadBoardState } from "./held/editor.js";
import { needKicad } from "./services.js";

// What KiCad holds

/** The project's design files that KiCad has open. */
export async function openInKicad(hub: Hub, projectId: string): Promise<string[]> {
  const { root, design } = await hub.design(projectId);
  const sheets = await listSchematics(root, design).catch(() => []);
  const files = [design.pcb, design.sch, design.pro, ...sheets].filter((file) => file !== null);
  return heldOf(root, [...new Set(files)], hub.opts.kicadRunning, design);
}

/**
 * What KiCad has open as a change starts; none when that can't be told, since the change asks again before it writes.
 */
export const heldBeforeWriting = (hub: Hub, projectId: string): Promise<string[]> =>
  hub.openInKicad(projectId).catch(() => []);

/** The same without a board that KiCad can be made to reload. */
export async function heldBeyondKicad(hub: Hub, projectId: string): Promise<string[]> {
  const held = await heldBeforeWriting(hub, projectId);
  const board = await boardFile(hub, projectId).catch(() => null);
  if (!board || !held.includes(board.pcb) || !(await editorOf(hub, board.abs))) return held;
  return held.filter((file) => file !== board.pcb);
}

/** The files for which a change of a chat that writes directly has to wait; `writes` matches what it writes. */
export async function waitsForKicad(hub: Hub, threadId: string | null, writes: RegExp): Promise<string[]> {
  const thread = threadId === null ? undefined : entryOf(hub.state.threads, threadId);
  if (thread?.mode !== "direct" || thread.draft) return [];
  return (await heldBeyondKicad(hub, thread.projectId)).filter((file) => writes.test(file));
}

// Changes that wait

/** Which of the files that the chat's waiting changes write KiCad has open, and what else is in the way. */
export async function waitingFor(
  hub: Hub,
  { projectId, draft }: ThreadState,
): Promise<{ open: readonly string[]; blocked: string | null; asked: boolean; redo: boolean } | null> {
  if (!draft?.held) return null;
  const { files, blocked, asked = false } = draft.held;
  // when that can't be told, as it was
  const held = await hub.openInKicad(projectId).catch(() => files);
  const open = draft.files.map(({ path }) => path).filter((path) => held.includes(path));
  return { open, blocked, asked, redo: mustBeRedone(draft.held) };
}

/**
 * The chats whose changes wait for KiCad, or for what else is in their way. Chats outlive a project that is taken out.
 */
export const heldChats = (hub: Hub): ThreadState[] =>
  Object.values(hub.state.threads).filter(
    ({ mode, draft, projectId }) => mode === "direct" && draft?.held && entryOf(hub.state.projects, projectId),
  );

/** A failure that may pass, after so many tries in a row. */
export interface HeldFailure {
  reason: string;
  tries: number;
  /** As `causesFor` tells them. */
  causes: string;
  /** When the next try is due while they stay, in ms since the epoch. */
  due: number;
}

const periodOf = (hub: Hub): number => hub.opts.heldPollMs ?? 3000;

/** Twice as long after each failure, up to so many periods: a try may keep KiCad and the project busy for a minute. */
const LONGEST_PAUSE = 64;

/** Has the waiting changes tried again for as long as there are any. */
export function watchHeld(hub: Hub): void {
  const period = periodOf(hub);
  if (period <= 0 || hub.heldTimer || hub.closed || heldChats(hub).length === 0) return;
  hub.heldTimer = hub.outside(() =>
    setTimeout(async () => {
      hub.heldTimer = null;
      await applyHeld(hub).catch(logFailure("Applying changes that waited for KiCad"));
      watchHeld(hub);
    }, period).unref(),
  );
}

/**
 * One try to put the waiting changes into the design, or to tell what is in the way of those that the person applies.
 */
export async function applyHeld(hub: Hub): Promise<void> {
  const triesOf = ({ id }: ThreadState) => hub.heldFailures.get(id)?.tries ?? 0;
  // What has failed lets the others go first.
  const chats = heldChats(hub).sort((a, b) => triesOf(a) - triesOf(b));
  for (const { id: threadId, projectId, draft } of chats) {
    // A running chat's next version would take these changes for its own.
    if (!draft?.held || hub.closed || runningChats(hub, projectId).length > 0) continue;
    const waits = draft.held.blocked === null && !draft.held.asked;
    const held = waits ? await heldBeyondKicad(hub, projectId) : [];
    const isOpen = draft.files.some(({ path }) => held.includes(path));
    // What was refused is tried again when the reason may be gone, also while KiCad has the files open: it must not go
    // on being told. Nor must it that changes wait which others have made.
    const causes = await causesFor(hub, projectId, draft, isOpen ? held : undefined);
    if ((isOpen || !waits) && hub.heldTried.get(threadId) === causes) continue;
    if (isOpen) {
      hub.heldTried.set(threadId, causes);
      await hub.endIfMade(threadId).catch(logFailure("Looking whether others have made changes that wait"));
      continue;
    }
    const failed = hub.heldFailures.get(threadId);
    if (failed?.causes === causes && hub.opts.store.now() < failed.due) continue;
    // The person may be applying it, and meet what has to be reviewed first.
    const answer = await hub
      .approveDraft(threadId, { head: draft.head, unasked: true })
      .catch((error) => whyNotApplied(hub, threadId, causes, error));
    if (!answer) continue;
    if (!("passing" in answer)) {
      hub.heldFailures.delete(threadId);
      hub.heldTried.set(threadId, causes);
    }
    if (answer.ok || "again" in answer) continue;
    const reason = "openInKicad" in answer ? null : "unsaved" in answer ? answer.unsaved : answer.conflict;
    const where = "where" in answer ? answer.where : undefined;
    const told = entryOf(hub.state.threads, threadId)?.draft?.held?.blocked;
    if (reason !== told) hub.commit({ type: "DraftBlocked", threadId, reason, ...(where && { where }) });
  }
}

/** All on which it depends whether changes go in, and why not; `held` is what KiCad has open, where that is known. */
async function causesFor(
  hub: Hub,
  projectId: string,
  { head, files }: DraftState,
  held?: readonly string[],
): Promise<string> {
  const { root, tree } = requireProject(hub, projectId);
  const folders = unique(files.map(({ path }) => dirname(join(root, path))));
  const canWrite = (folder: string) =>
    access(folder, constants.W_OK).then(
      () => true,
      () => false,
    );
  const open = held ?? (await heldBeforeWriting(hub, projectId));
  return JSON.stringify([head, tree, open, await Promise.all(folders.map(canWrite))]);
}

/**
 * A failure that the next try would meet again, for the person. Others may pass, and are told once
 * they go on; null before that.
 */
function whyNotApplied(
  hub: Hub,
  threadId: string,
  causes: string,
  error: unknown,
): { ok: false; conflict: string; passing?: true } | null {
  const reason = messageOf(error);
  if (!entryOf(hub.state.threads, threadId)?.draft) {
    // the person was quicker
    hub.heldFailures.delete(threadId);
    return null;
  }
  if (error instanceof UnwritableError || error instanceof PartialWriteError) return { ok: false, conflict: reason };
  const last = hub.heldFailures.get(threadId);
  const tries = last?.causes === causes ? last.tries + 1 : 1;
  const due = hub.opts.store.now() + periodOf(hub) * Math.min(2 ** tries, LONGEST_PAUSE);
  hub.heldFailures.set(threadId, { reason, tries, causes, due });
  if (last?.reason === reason) return { ok: false, conflict: reason, passing: true };
  logFailure(`Applying the changes of chat ${threadId} that waited for KiCad`)(error);
  return null;
}

// The board editor

interface OpenableBoard {
  pcb: string;
  abs: string;
}

async function boardFile(hub: Hub, projectId: string): Promise<OpenableBoard | null> {
  const { root, design } = await hub.design(projectId);
  return design.pcb === null ? null : { pcb: design.pcb, abs: join(root, design.pcb) };
}

/** The board editor that holds a board and answers, or null. */
const editorOf = (hub: Hub, abs: string) => hub.kicadLink.find(abs).catch(() => null);

/** Whether KiCad's board editor has the project's board open, and whether it holds unsaved work (null: can't tell). */
export async function kicadBoard(hub: Hub, projectId: string): Promise<{ open: boolean; unsaved: boolean | null }> {
  const board = await boardFile(hub, projectId);
  const linked = board && (await editorOf(hub, board.abs));
  if (!linked) return { open: false, unsaved: null };
  try {
    const copy = await linked.api.boardCopy(linked.board);
    const disk = await readFile(board.abs, "utf8");
    return { open: true, unsaved: (await kicadBoardState(hub, board.abs, linked, copy, disk)) !== "nothing" };
  } catch {
    return { open: true, unsaved: null };
  }
}

/** Whether KiCad holds unsaved work on the board, for a caller that holds the project's section. */
export const unsavedNow = async (hub: Hub, projectId: string): Promise<boolean | null> =>
  (await kicadBoard(hub, projectId)).unsaved;

/** The KiCad that answers on its API, and the project's board if it is open there; null when none answers. */
export async function kicadLive(
  hub: Hub,
  projectId: string,
): Promise<{ version: string; board: string | null } | null> {
  const version = await hub.kicadLink.available();
  if (!version) return null;
  const board = await boardFile(hub, projectId).catch(() => null);
  const linked = board && (await editorOf(hub, board.abs));
  return linked ? { version: linked.version, board: board.pcb } : { version, board: null };
}

/** Selects parts, or a net's pads, in the board editor and brings them into view. */
export async function kicadShow(
  hub: Hub,
  projectId: string,
  target: { refs?: readonly string[]; net?: string },
): Promise<{ shown: number; selection: KicadSelection }> {
  const board = await boardFile(hub, projectId);
  if (!board) throw new Error("This design has no board.");
  return hub.kicadLink.show(board.abs, target).catch(inWords);
}

export async function kicadSelection(hub: Hub, projectId: string): Promise<KicadSelection | null> {
  const board = await boardFile(hub, projectId);
  return board && hub.kicadLink.selection(board.abs).catch(inWords);
}

const inWords = (error: unknown): never => {
  throw new Error(linkError(error));
};

const buttonDir = async (hub: Hub): Promise<string> => hub.opts.kicadPluginsDir ?? pluginsDir(await needKicad(hub));

/** Whether the hub's button is in KiCad's toolbar, and the folder of KiCad's plugins. */
export async function kicadPlugin(hub: Hub): Promise<{ installed: boolean; dir: string }> {
  const dir = await buttonDir(hub);
  return { installed: await pluginInstalled(dir), dir };
}

/** Answers the button's own folder. Only the person asks for it. */
export const installKicadPlugin = async (hub: Hub): Promise<string> => installPlugin(await buttonDir(hub));

export const removeKicadPlugin = async (hub: Hub): Promise<void> => removePlugin(await buttonDir(hub));

// The desktop

export async function launchKicad(hub: Hub, projectId: string, file: string): Promise<void> {
  const { root } = requireProject(hub, projectId);
  if (!/\.kicad_(?:pcb|sch|pro)$/.test(file))
    throw new Error("Only boards, schematics and projects can be opened in KiCad.");
  const path = inside(root, file);
  if (!existsSync(path)) throw new Error(`${file} does not exist.`);
  await openInKicadEditor(path, await needKicad(hub));
}

export async function reveal(hub: Hub, projectId: string, file?: string): Promise<void> {
  const { root } = requireProject(hub, projectId);
  await showInFiles(file ? inside(root, file) : root);
}
