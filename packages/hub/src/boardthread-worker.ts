// The program of a `BoardThread`.

import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { parentPort } from "node:worker_threads";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { BoardJob, BoardPlace, BoardQuestion, BoardReply } from "./boardthread.js";

/**
 * Holds one parsed board, so further questions about an unchanged file skip the parsing; asking
 * about another path replaces it.
 */
let last: { path: string; data: Buffer; board: BoardFile } | null = null;

async function read({ root, file }: BoardPlace): Promise<BoardFile> {
  const path = join(root, file);
  try {
    const data = await readFile(path);
    // The file is read for every job and compared byte by byte. Nothing awaits from here to the
    // return, so another message can't swap `last` in between.
    if (last?.path !== path || !last.data.equals(data)) {
      // Dropped before parsing, so a parse that throws leaves nothing stale behind.
      last = null;
      last = { path, data, board: new BoardFile(file, data.toString("utf8")) };
    }
    return last.board;
  } catch (error) {
    throw new Error(`${file} could not be read: ${(error as Error).message}`);
  }
}

async function answer(job: BoardJob): Promise<BoardReply> {
  try {
    const board = await read(job);
    // A name the module doesn't export fails at the call below and becomes an `ok: false` reply.
    const { [job.name]: question } = (await import(job.module)) as Record<string, BoardQuestion<unknown[], unknown>>;
    return { ok: true, answer: await question!(board, ...job.args) };
  } catch (error) {
    return { ok: false, error: (error instanceof Error && error.message) || String(error) };
  }
}

parentPort?.on("message", async (job: BoardJob) => parentPort?.postMessage(await answer(job)));
