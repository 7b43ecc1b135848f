// What runs in a `BoardThread`: it keeps the board that it read last.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { readFile, stampOf } from "../files.js";
import { asDrawn, netsSent } from "../kicad/renamed.js";
import type { BoardPlace, BoardQuestion } from "./boardthread.js";

interface Read {
  path: string;
  /** As it was just before the file was read. */
  stamp: string | null;
  data: Buffer;
  board: BoardFile;
  /** The same with the nets' names of the schematic that was given last. */
  drawn?: { key: string; board: BoardFile };
}

let last: Read | null = null;

export const LAST_BOARD = import.meta.url;

export async function askBoard(place: BoardPlace, module: string, name: string, args: unknown[]): Promise<unknown> {
  const board = await read(place);
  const question: BoardQuestion<unknown[], unknown> = (await import(module))[name];
  return question(board, ...args);
}

async function read(place: BoardPlace): Promise<BoardFile> {
  const read = await readFrom(place);
  const { nets } = place;
  if (!nets) return read.board;
  if (read.drawn?.key !== nets.key) read.drawn = { key: nets.key, board: asDrawn(read.board, netsSent(nets)) };
  return read.drawn!.board;
}

async function readFrom({ root, file }: BoardPlace): Promise<Read> {
  const path = join(root, file);
  try {
    const stamp = await stampOf(path);
    if (last?.path === path && last.stamp === stamp && stamp !== null) return last;
    const data = await readFile(path);
    if (last?.path === path && last.data.equals(data)) last.stamp = stamp;
    else {
      // The old board goes before the new one comes: either may take a gigabyte.
      last = null;
      last = { path, stamp, data, board: new BoardFile(file, data.toString("utf8")) };
    }
    return last;
  } catch (error) {
    throw new Error(`${file} could not be read: ${(error as Error).message}`);
  }
}
