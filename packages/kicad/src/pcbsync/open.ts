// Which of the copper that lost a footprint's pad leads nowhere now. A track may only have passed under the pad, or
// still meet it elsewhere than at its end.

import { distance } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { connectivity } from "../connectivity.js";
import { copperItems } from "../route/copper.js";
import type { LostContact } from "./run.js";
import type { UnconnectedCopper } from "./types.js";

/** In mm. */
const SAME_PLACE = 1e-6;

/**
 * The copper that ends there, isn't joined to all pads of its net that the footprint has, or
 * lies on a pad of another net.
 */
export function openCopper(board: BoardFile, lost: readonly LostContact[]): UnconnectedCopper[] {
  const alone = lost.filter(({ copper }) => !copper.pad);
  if (alone.length === 0) return lost.map(({ copper }) => copper);
  const { islands, dangling } = connectivity(board, new Set(alone.map(({ copper }) => copper.net)));
  const ids = new Map(copperItems(board).map(({ kind, uuid }, i) => [uuid, `${kind}${i + 1}`]));
  const isOpen = ({ ref, copper: { uuid, net, at } }: LostContact) => {
    const id = ids.get(uuid);
    const own = islands.get(net)?.find(({ items }) => id !== undefined && items.includes(id));
    if (!own || dangling.some((end) => end.item === id && distance(end.at, at) < SAME_PLACE)) return true;
    return islands.get(net)!.some((each) => each !== own && each.pads.some((pad) => pad.startsWith(`${ref}.`)));
  };
  return lost.filter((each) => each.copper.pad || isOpen(each)).map(({ copper }) => copper);
}
