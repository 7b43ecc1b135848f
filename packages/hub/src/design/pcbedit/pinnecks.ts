// Pins that the router leaves open though a pour of their net lies right before them, such as a half bridge's output. It
// draws no narrow track longer than its necks are, while one that ends in so much copper stays cool.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import { EditError } from "@gavrovesk/kicad/errors";
import { padsByName } from "@gavrovesk/kicad/route";
import { type FailedConnection, refOf } from "@gavrovesk/kicad/steproute";
import { greatest } from "@gavrovesk/protocol/lists";
import { lineLength } from "@gavrovesk/protocol/point";
import { necksToPours } from "../../layout/shortnecks.js";
import type { CopperSettings } from "../copper/types.js";
import type { PcbOp, TrackOp } from "../pcbops.js";

/** The tracks that join such pins. `draw` fails where one is refused. */
export function pinNecks(
  board: BoardFile,
  failed: readonly FailedConnection[],
  settings: Pick<CopperSettings, "geometry">,
  draw: (board: BoardFile, ops: readonly PcbOp[]) => BoardFile,
): TrackOp[] {
  const open = (made: BoardFile, net: string) => connectivity(made, [net]).unrouted.length;
  return failed.flatMap(({ net, from, to }) => {
    const { controlled, width, row } = settings.geometry(net);
    if (controlled || !row?.current) return [];
    const necks = [from, to].flatMap((pin) => {
      if (!board.footprint(refOf(pin))) return [];
      return padsByName(board, pin).flatMap((pad) =>
        pad.narrow < width ? necksToPours(board, net, pad, row.current!).map((neck) => ({ pin, ...neck })) : [],
      );
    });
    const tracks = necks.flatMap(({ pin, layer, points, width }): TrackOp | [] => {
      const op: TrackOp = { op: "track", net, path: [{ layer, points: [...points] }], from: pin, to: "zone", width };
      try {
        return open(draw(board, [op]), net) < open(board, net) ? op : [];
      } catch (error) {
        // Other copper is in its way.
        if (error instanceof EditError) return [];
        throw error;
      }
    });
    return greatest(tracks, ({ path }) => -lineLength("via" in path[0]! ? [] : path[0]!.points)) ?? [];
  });
}

export const pinNecksNote = (necks: readonly TrackOp[]): string | null =>
  necks.length > 0
    ? `As narrow as the pin, a track joins each of these to the pour before it, and is so short that it stays cool: pcb_edit {ops: ${JSON.stringify(necks)}}.`
    : null;
