// What the thermal service itself must know of a board. It runs in a thread, since a large board takes a second.

import { basename } from "node:path";
import { BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { drawnSha } from "../design/drawn.js";
import { sha256 } from "../files/hash.js";
import { readFileSync } from "../files.js";
import { handOver } from "../threads/crossing.js";

/** All of it comes from one read, and so do the bytes that are then solved. */
export function readBoard(file: string) {
  const bytes = new Uint8Array(readFileSync(file));
  const board = new BoardFile(basename(file), new TextDecoder().decode(bytes));
  const facts = {
    name: board.file,
    bytes,
    sha: sha256(bytes),
    drawnSha: drawnSha(board),
    stackup: readStackup(board),
    layers: copperLayers(board.layers.copper),
    refs: new Set(board.footprints().map(({ reference }) => reference)),
    frame: boardOutline(board).box,
  };
  return handOver(facts, [bytes.buffer]);
}

export type SavedBoard = ReturnType<typeof readBoard>;
