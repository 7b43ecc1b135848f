// A board as it was saved at one moment. A check asks it for models over many minutes, and all must be of that same
// board. It is parsed and modelled in a thread, which keeps the board that it was asked about last. Its nets are called
// as in the schematic.

import { basename } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { EmModelError } from "@gavrovesk/kicad/em";
import { failureCode } from "@gavrovesk/protocol/failure";
import type { OfBoard } from "@gavrovesk/protocol/wire/runs";
import { digest, openFile } from "../files.js";
import type { SentNets } from "../kicad/renamed.js";
import { type KeptThread, named } from "../threads.js";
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
    private readonly nets: SentNets | null,
  ) {}

  static async read(thread: KeptThread, file: string, nets: SentNets | null): Promise<SavedBoard> {
    const bytes = await readShared(file);
    return new SavedBoard(thread, basename(file), bytes, await digest("sha256", bytes), nets);
  }

  /** Changes with all that its answers hang on. */
  get key(): string {
    return `${this.sha} ${this.nets?.key}`;
  }

  /** For a result, which took hours and is not lost for the second hash. */
  async stamp(): Promise<OfBoard> {
    return { boardSha: this.sha, drawnSha: await this.ask("drawnSha").catch(() => undefined) };
  }

  async ask<Name extends keyof Questions>(
    question: Name,
    ...args: ArgsOf<Questions[Name]>
  ): Promise<ReturnType<Questions[Name]>> {
    try {
      const board = { name: this.name, key: this.key, bytes: this.bytes, nets: this.nets };
      return (await this.thread.call(QUESTIONS, named<typeof answer>("answer"), [board, question, args], {
        silent: "The thread that models boards ended",
      })) as ReturnType<Questions[Name]>;
    } catch (error) {
      // Its class is lost on the way.
      throw error instanceof Error && error.name === "EmModelError"
        ? new EmModelError(error.message, failureCode(error))
        : error;
    }
  }
}

/** Into memory that threads share: copying a large board into one would hold the event loop. */
async function readShared(file: string): Promise<Uint8Array> {
  const { handle, found } = await openFile(file);
  try {
    const bytes = new Uint8Array(new SharedArrayBuffer(found.size));
    for (let at = 0; ; ) {
      const { bytesRead } = await handle.read(bytes, at, bytes.length - at, at);
      at += bytesRead;
      if (bytesRead === 0 || at === bytes.length) return bytes.subarray(0, at);
    }
  } finally {
    await handle.close();
  }
}
