// What KiCad's board editors were left with after writes that they did not reload. It outlasts the hub, in
// its home: taken for unsaved work by the next one, such a copy would be what the next change is made on,
// and the write would be lost.

import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { readCopyOrNull, replaceWith, sha256 } from "../../files.js";
import { logFailure } from "../core.js";

export interface Missed {
  /** The KiCad that held the copy; one that was started since has read the file. */
  editor: string;
  copy: string;
  /** Hashes of the file before the write, of which it is noted first, and after it; "" where that isn't known. */
  was: string;
  is: string;
}

export class MissedReloads {
  /** By board file; null for none. */
  readonly #known = new Map<string, Missed | null>();

  constructor(readonly dir: string) {}

  async get(board: string): Promise<Missed | null> {
    let missed = this.#known.get(board);
    if (missed === undefined) {
      const text = await readCopyOrNull(this.#file(board)).catch(() => null); // as good as none
      const end = text?.indexOf("\n") ?? -1;
      // An earlier Vesk noted no hashes.
      const [editor = "", was = "", is = ""] = text?.slice(0, end).split(" ") ?? [];
      missed = text === null || end < 0 ? null : { editor, was, is, copy: text.slice(end + 1) };
      this.#known.set(board, missed);
    }
    return missed;
  }

  async set(board: string, missed: Missed): Promise<void> {
    const { editor, was, is, copy } = missed;
    this.#known.set(board, missed);
    const write = async () => {
      await mkdir(this.dir, { recursive: true, mode: 0o700 });
      await replaceWith(this.#file(board), (file) =>
        writeFile(file, `${editor} ${was} ${is}\n${copy}`, { mode: 0o600 }),
      );
    };
    await write().catch(logFailure("Keeping a board that KiCad did not reload"));
  }

  async delete(board: string): Promise<void> {
    if (this.#known.get(board) === null) return;
    this.#known.set(board, null);
    await rm(this.#file(board), { force: true }).catch(logFailure("Forgetting a board that KiCad has reloaded"));
  }

  #file(board: string): string {
    return join(this.dir, `${sha256(board)}.kicad_pcb`);
  }
}
