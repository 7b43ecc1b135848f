// A board as it was saved at one moment. A check asks it for models over many minutes, and all must be of that same board.
// It is parsed and modelled in a thread, which keeps the board that it was asked about last.

import { readFile } from "node:fs/promises";
import { basename } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { EmModelError } from "@gavrovesk/kicad/em";
import { digest } from "../files.js";
import { askHub, type KeptThread, named } from "../threads.js";
import type { answer, Questions } from "./questions.js";

type ArgsOf<Question> = Question extends (board: BoardFile, ...args: infer Args) => unknown ? Args : never;

const QUESTIONS = new URL("./questions.js", import.meta.url).href;

export class SavedBoard {
  private constructor(
    private readonly thread: KeptThread,
    private readonly name: string,
    private readonly bytes: Uint8Array,
    /** SHA-256 of the file. */
    readonly sha: string,
  ) {}

  static async read(thread: KeptThread, file: string): Promise<SavedBoard> {
    return SavedBoard.of(thread, basename(file), await readFile(file));
  }

  static async of(thread: KeptThread, name: string, bytes: Uint8Array): Promise<SavedBoard> {
    return new SavedBoard(thread, name, bytes, await digest("sha256", bytes));
  }

  async ask<Name extends keyof Questions>(
    question: Name,
    ...args: ArgsOf<Questions[Name]>
  ): Promise<ReturnType<Questions[Name]>> {
    const file = askHub({ bytes: async () => this.bytes });
    try {
      const board = { name: this.name, sha: this.sha };
      return (await this.thread.call(QUESTIONS, named<typeof answer>("answer"), [board, file, question, args], {
        silent: "The thread that models boards ended",
      })) as ReturnType<Questions[Name]>;
    } catch (error) {
      // Only its name comes across.
      throw error instanceof Error && error.name === "EmModelError" ? new EmModelError(error.message) : error;
    }
  }
}
