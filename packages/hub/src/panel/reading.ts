// All that the profile, the panel and the order notes need of a board, read in one go. It runs in a thread.

import { basename } from "node:path";
import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf, footprintChords } from "@gavrovesk/kicad/geometry";
import { type Box, boxesMeet } from "@gavrovesk/protocol/box";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { messageOf } from "@gavrovesk/protocol/text";
import type { BoardFab } from "@gavrovesk/protocol/wire/fab";
import { type CopperAntenna, copperAntennas } from "../em/printed.js";
import {
  assembled,
  type BoardPart,
  type BoughtPart,
  boardFab,
  boardParts,
  boughtParts,
  isBare,
  shownFootprints,
} from "../fab/board.js";
import { isFitted, type PanelFacts, panelFacts } from "./facts.js";
import { boardPath, readSource, type SourceFiles } from "./source.js";

export interface BoardReading {
  root: string;
  design: Design;
  src: SourceFiles;
  /** A board without an outline has none, but still has its layers and parts; `factsError` says so. */
  facts: PanelFacts | null;
  factsError: string | null;
  fab: BoardFab;
  /** The references of all footprints, of those whose parts take room, and of the assembled ones on the back. */
  refs: string[];
  fitted: string[];
  bottom: string[];
  /** The references that each copy on a panel must have: not those of drawings beside the board, such as a logo. */
  copied: string[];
  parts: BoughtPart[];
  /** Also those that are not to be placed. */
  allParts: BoardPart[];
  /** Those of the markers asked for that its text holds. */
  markers: string[];
  antennas: CopperAntenna[];
}

/** `markers` are regular expressions, matched without regard to case. */
export async function readBoard(root: string, design: Design, markers: string[]): Promise<BoardReading> {
  const { src, board, text } = await readSource(boardPath(root, design));
  const footprints = shownFootprints(board);
  const { facts, factsError } = factsOf(board, basename(src.pcb, ".kicad_pcb"));
  return {
    root,
    design,
    src,
    facts,
    factsError,
    fab: boardFab(board),
    refs: footprints.map(({ reference }) => reference),
    fitted: footprints
      .filter((footprint) => isFitted(footprint) && !isBare(footprint))
      .map(({ reference }) => reference),
    bottom: assembled(footprints)
      .filter(({ side }) => side === "back")
      .map(({ reference }) => reference),
    copied: footprints
      .filter((footprint) => footprint.pads.length > 0 || (facts && boxesMeet(drawnBox(board, footprint), facts.box)))
      .map(({ reference }) => reference),
    parts: boughtParts(footprints),
    allParts: boardParts(footprints),
    markers: markers.filter((marker) => new RegExp(marker, "i").test(text)),
    antennas: copperAntennas(board),
  };
}

function drawnBox(board: BoardFile, footprint: FootprintInfo): Box {
  const chords = footprintChords(footprint, board.layers.enabled, (name) => board.layer(name));
  return boxOf(chords.length > 0 ? chords.flatMap(({ a, b }) => [a, b]) : [footprint.at]);
}

function factsOf(board: BoardFile, name: string): Pick<BoardReading, "facts" | "factsError"> {
  try {
    return { facts: panelFacts(board, name), factsError: null };
  } catch (error) {
    return { facts: null, factsError: messageOf(error) };
  }
}
