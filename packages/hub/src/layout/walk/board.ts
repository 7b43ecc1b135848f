// A board file as it was read once. A large one takes most of a second to decode and parse, so what every caller needs
// of it is read in a thread, and the board itself only when somebody asks for it.

import { createHash } from "node:crypto";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { knownHash, readFile } from "../../files.js";
import { offThread } from "../../threads.js";
import { shaOf, shared, textOf } from "./bytes.js";
import { boardMajor } from "./project.js";

/** What is known of a board without parsing it again. */
export interface BoardLook {
  /** The KiCad that wrote it. */
  major: number;
  /** Changes when a net comes, goes or is renamed. */
  nets: string;
}

/** A thread takes longer to start than a board of this size takes to read. */
const LARGE = 2 << 20;

export class BoardText {
  #board: BoardFile | undefined;
  #look: Promise<BoardLook> | undefined;

  constructor(
    readonly file: string,
    readonly data: Uint8Array,
    /** SHA-256, of the same bytes. */
    readonly sha: string,
  ) {}

  /** Reads a board file (relative to `root`); answers `known` while that still holds the same bytes. */
  static async read(root: string, file: string, known?: BoardText): Promise<BoardText> {
    if (known?.file === file && known.sha === (await knownHash(join(root, file)))) return known;
    const data = await readFile(join(root, file));
    return new BoardText(file, await shared(data), await shaOf(data));
  }

  /** Fails with the reader's sentence. */
  get board(): BoardFile {
    this.#board ??= new BoardFile(this.file, textOf(this.data));
    return this.#board;
  }

  look(): Promise<BoardLook> {
    this.#look ??=
      this.data.length > LARGE
        ? offThread(import.meta.url, lookAt, [this.file, this.data])
        : (async () => lookOf(this.board))();
    return this.#look;
  }
}

/** Threads call it. */
export const lookAt = (file: string, data: Uint8Array): BoardLook => lookOf(new BoardFile(file, textOf(data)));

const lookOf = (board: BoardFile): BoardLook => ({
  major: boardMajor(board),
  nets: createHash("sha256").update(board.netNames().sort().join("\0")).digest("hex"),
});
