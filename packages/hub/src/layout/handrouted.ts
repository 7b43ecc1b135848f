// For whom a routing step does more than draw connections. What people have routed is as they want it: there it serves
// only the parts that lack a connection.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { islandsByNet } from "@gavrovesk/kicad/connectivity";
import { copperItems } from "@gavrovesk/kicad/route";
import { refOf } from "@gavrovesk/kicad/steproute";
import { once } from "@gavrovesk/kicad/util";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import { lineLength } from "@gavrovesk/protocol/point";
import { isRouted } from "../design/copper/routed.js";

/** Whether a step may set vias at a part, by the board before it. */
export const isServed = (board: BoardFile, ref: string): boolean =>
  !isHandRouted(board) || unwiredParts(board).has(ref);

/**
 * Whether most of its tracks are somebody's own, and most of its parts are joined: on a board in the making they may be
 * the first that an agent drew, or an antenna's.
 */
const isHandRouted = once((board: BoardFile): boolean => {
  const tracks = copperItems(board).filter(({ kind }) => kind !== "via");
  const lengthOf = (items: typeof tracks) => sum(items.map(({ points }) => lineLength(points)));
  const isOwn = lengthOf(tracks.filter(isRouted)) < lengthOf(tracks) / 2;
  const parts = board.footprints().filter(({ pads }) => pads.some(({ net }) => net));
  return isOwn && unwiredParts(board).size < parts.length / 2;
});

/** Those with a pad that the most of its net doesn't reach. */
const unwiredParts = once((board: BoardFile): ReadonlySet<string> => {
  const padsIn = (items: readonly { kind: string; id: string }[]) => items.filter(({ kind }) => kind === "pad");
  const apart = [...islandsByNet(board, board.netNames()).values()].flatMap((islands) => {
    const wired = islands.map(padsIn).filter((pads) => pads.length > 0);
    const most = greatest(wired, (pads) => pads.length);
    // While no two pads are joined, none of them is.
    return wired.length > 1 ? wired.filter((pads) => pads !== most || pads.length === 1) : [];
  });
  return new Set(apart.flat().map(({ id }) => refOf(id)));
});
