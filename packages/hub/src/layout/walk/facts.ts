// The facts of a gathering as they cross to the walk's thread, and the same with the board and the schematic at hand.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { SchematicProject } from "@gavrovesk/kicad/schematic";
import { asDrawn } from "../../kicad/renamed.js";
import type { LayoutFacts } from "../context.js";
import type { BoardText } from "./board.js";
import { textOf } from "./bytes.js";
import { readSchematic } from "./project.js";

export type PlainFacts = Omit<LayoutFacts, "board" | "schematic"> & {
  /** The project's text variables, which the names of sheet files may hold. */
  variables: ReadonlyMap<string, string>;
};

export interface Gathering {
  plain: PlainFacts;
  /** Null without a board that reads. */
  text: BoardText | null;
  /** The schematic's files by name. */
  sheets: ReadonlyMap<string, Uint8Array> | null;
}

/** The board and the schematic are parsed when first asked for. */
export function factsOf({ plain, text, sheets }: Gathering): LayoutFacts {
  let schematic: SchematicProject | null | undefined;
  let board: BoardFile | null | undefined;
  return {
    ...plain,
    get board() {
      if (board === undefined) board = text && asDrawn(text.board, plain.netlist?.nets);
      return board;
    },
    get schematic() {
      if (schematic === undefined)
        schematic = sheets && readSchematic(plain, new Map([...sheets].map(([file, data]) => [file, textOf(data)])));
      return schematic;
    },
  };
}
