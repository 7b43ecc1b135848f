// The arms of antennas drawn in tracks. They are tuned as they stand, and no part's copper: what clears that,
// or tidies a net, leaves them.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { armCopper } from "@gavrovesk/kicad/em";
import { copperServing } from "@gavrovesk/kicad/route";
import { unique } from "@gavrovesk/protocol/lists";
import { isAntennaPart } from "@gavrovesk/protocol/sim";
import { antennaAt, USUAL } from "./keepout.js";

/**
 * The net of each track and via, by its uuid. `recorded` are the nets of the RF setups' antennas; others are
 * known by the part at their foot.
 */
export function armsOn(board: BoardFile, recorded: readonly string[] = []): ReadonlyMap<string, string> {
  const nets = board.footprints().flatMap(({ reference: ref, value, libId: footprint }) => {
    if (!isAntennaPart({ ref, value, footprint })) return [];
    const antenna = antennaAt(board, ref);
    return "net" in antenna ? antenna.net : [];
  });
  return new Map(
    unique([...recorded, ...nets]).flatMap((net) =>
      armCopper(board, net, USUAL.sweep).map(({ uuid }) => [uuid, net] as const),
    ),
  );
}

/** The tracks and vias that go when some parts move. */
export function copperGoing(
  board: BoardFile,
  refs: ReadonlySet<string>,
  recorded: readonly string[],
): ReadonlySet<string> {
  const arms = armsOn(board, recorded);
  return new Set([...copperServing(board, refs)].filter((uuid) => !arms.has(uuid)));
}
