// Answers questions about boards in a thread, since a large one takes seconds to read and search. The thread keeps the
// board that it read last, so that an agent's next question about it is answered at once.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { SentNets } from "../kicad/renamed.js";
import { KeptThread } from "./kept.js";
import { askBoard, LAST_BOARD } from "./lastboard.js";

/** A board file, relative to the folder in which it is read: a project's own or a draft's. */
export interface BoardPlace {
  root: string;
  file: string;
  /** With these, its nets are called as the schematic has them. */
  nets?: SentNets | null;
}

/** What a thread can be asked: an exported function whose other parameters and answer are plain data. */
export type BoardQuestion<Args extends unknown[], Answer> = (board: BoardFile, ...args: Args) => Answer;

/** Agents give up on a call after a minute. */
const PATIENCE_MS = 50_000;

export class BoardThread {
  readonly #thread = new KeptThread();

  /**
   * Questions are answered one after another. One that takes longer than its limit, in ms, fails and ends the thread.
   */
  ask<Args extends unknown[], Answer>(
    { root, file, nets = null }: BoardPlace,
    module: string,
    question: BoardQuestion<Args, Answer>,
    args: Args,
    ms = PATIENCE_MS,
  ): Promise<Awaited<Answer>> {
    return this.#thread.call(LAST_BOARD, askBoard, [{ root, file, nets }, module, question.name, args], {
      limit: { ms, late: `This takes longer than ${Math.round(ms / 1000)} s on ${file}, so it was stopped.` },
      silent: "The thread that reads boards ended",
    }) as Promise<Awaited<Answer>>;
  }

  /** Ends the thread; its questions fail. The next question starts another thread. */
  close(): void {
    this.#thread.close();
  }
}

/** The thread for questions that are answered in seconds. Long searches start threads of their own. */
export const boardThread = new BoardThread();
