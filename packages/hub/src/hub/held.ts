// KiCad's editors keep their own copy of every file they have open and write it back when the person saves. So a change
// to such a file goes through KiCad's board editor where that can be made to reload, and else waits until KiCad lets go.

import type { ThreadState } from "@gavrovesk/protocol/state";
import type { Hub } from "../hub.js";
import { logFailure, notBuilt } from "./core.js";
import type { KicadBoardState, KicadOutcome, ThroughKicad } from "./types.js";

/** The project's design files that KiCad has open. */
export async function openInKicad(_hub: Hub, _projectId: string): Promise<string[]> {
  throw notBuilt("The question what KiCad holds");
}

/** Those of the given files that KiCad holds now. */
export async function kicadHolds(_hub: Hub, _projectId: string, _files: readonly string[]): Promise<string[]> {
  throw notBuilt("The question what KiCad holds");
}

/** What KiCad has open as a change starts; none when that can't be told, since the change asks again before it writes. */
export async function heldBeforeWriting(_hub: Hub, _projectId: string): Promise<string[]> {
  throw notBuilt("The question what KiCad holds");
}

/** The same without a board that KiCad can be made to reload. */
export async function heldBeyondKicad(_hub: Hub, _projectId: string): Promise<string[]> {
  throw notBuilt("The question what KiCad holds");
}

/** The files for which a change of a chat that writes directly has to wait; `writes` matches what it writes. */
export async function waitsForKicad(_hub: Hub, _threadId: string | null, _writes: RegExp): Promise<string[]> {
  throw notBuilt("The question what KiCad holds");
}

/** The chats whose changes wait for KiCad. */
export const heldChats = (hub: Hub): ThreadState[] =>
  Object.values(hub.state.threads).filter(({ mode, draft }) => mode === "direct" && draft?.held?.blocked === null);

/** Has the waiting changes tried again for as long as there are any. */
export function watchHeld(hub: Hub): void {
  const period = hub.opts.heldPollMs ?? 3000;
  if (period <= 0 || hub.heldTimer || hub.closed || heldChats(hub).length === 0) return;
  hub.heldTimer = hub.outside(() =>
    setTimeout(async () => {
      hub.heldTimer = null;
      await applyHeld(hub).catch(logFailure("Applying changes that waited for KiCad"));
      watchHeld(hub);
    }, period).unref(),
  );
}

/** One try to put the waiting changes into the design. */
export async function applyHeld(_hub: Hub): Promise<void> {
  throw notBuilt("The writing of changes that wait for KiCad");
}

/**
 * Runs a change so that KiCad's board editor takes part when it holds the board: the change is made on its copy, and it
 * reloads the file after. `wroteBoard` tells whether the change wrote the board.
 */
export async function throughKicad<Result>(
  _hub: Hub,
  _projectId: string,
  _held: readonly string[],
  _run: ThroughKicad<Result>,
  _wroteBoard: (result: Result) => boolean,
): Promise<KicadOutcome<Result>> {
  throw notBuilt("Changing a board that KiCad holds");
}

export function kicadBoardState(_hub: Hub, _abs: string, _copy: string, _disk: string): KicadBoardState {
  throw notBuilt("The comparison with KiCad's board");
}

/** Whether KiCad's board editor has the project's board open, and whether it holds unsaved work (null: can't tell). */
export async function kicadBoard(_hub: Hub, _projectId: string): Promise<{ open: boolean; unsaved: boolean | null }> {
  throw notBuilt("The question what KiCad holds");
}

/** Whether KiCad holds unsaved work on the board, for a caller that holds the project's section. */
export async function unsavedNow(_hub: Hub, _projectId: string): Promise<boolean | null> {
  throw notBuilt("The question what KiCad holds");
}

/** The same, asked between changes. */
export async function kicadUnsaved(_hub: Hub, _projectId: string): Promise<boolean | null> {
  throw notBuilt("The question what KiCad holds");
}

/** The KiCad that answers on its API, and the project's board if it is open there; null when none answers. */
export async function kicadLive(
  _hub: Hub,
  _projectId: string,
): Promise<{ version: string; board: string | null } | null> {
  throw notBuilt("The live link to KiCad");
}

export async function kicadShow(
  _hub: Hub,
  _projectId: string,
  _target: { refs?: readonly string[]; net?: string },
): Promise<unknown> {
  throw notBuilt("Showing parts in KiCad");
}

export async function kicadSelection(
  _hub: Hub,
  _projectId: string,
): Promise<{ parts: readonly string[]; nets: readonly string[] } | null> {
  throw notBuilt("The live link to KiCad");
}

export async function kicadPlugin(_hub: Hub): Promise<{ installed: boolean; dir: string }> {
  throw notBuilt("KiCad's toolbar button");
}

/** Answers the folder. */
export async function installKicadPlugin(_hub: Hub): Promise<string> {
  throw notBuilt("KiCad's toolbar button");
}

export async function launchKicad(_hub: Hub, _projectId: string, _file: string): Promise<void> {
  throw notBuilt("Opening files in KiCad");
}

export async function reveal(_hub: Hub, _projectId: string, _file?: string): Promise<void> {
  throw notBuilt("Showing files in the file manager");
}
