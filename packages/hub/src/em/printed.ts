// The antennas that are copper of the board itself, drawn by a footprint or in tracks: the board decides how they
// resonate. One in a part's body is none of them, nor is a tag's coil.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { canRadiate } from "@gavrovesk/kicad/em";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { unique } from "@gavrovesk/protocol/lists";
import { printedCopper } from "../layout/slots.js";
import { antennaAt, USUAL } from "./keepout.js";
import { nameOf } from "./view.js";

export interface CopperAntenna {
  /** Its part's reference, or the net of its arm. */
  name: string;
  /** By which of these somebody may have it analyzed: its reference, and its nets. */
  subjects: string[];
}

const COIL = /rfid|nfc|coil|13\.56/i;

export function copperAntennas(board: BoardFile): CopperAntenna[] {
  return board.footprints().flatMap((part) => {
    const { reference: ref, value, libId, pads } = part;
    // An electrode has the letter E too, and a socket's value may be "Antenna".
    if (!(/^(?:AE|ANT)\d/i.test(ref) || /antenna/i.test(libId)) || COIL.test(`${libId} ${value}`)) return [];
    const antenna = antennaAt(board, ref);
    const drawn = printedCopper(board, part);
    if ("footprint" in antenna && !(drawn && canRadiate(drawn.copper, USUAL.sweep))) return [];
    const nets = pads.flatMap(({ net }) => (net && !isGround(net) ? net : []));
    return { name: nameOf(antenna), subjects: unique([ref, ...nets]) };
  });
}
