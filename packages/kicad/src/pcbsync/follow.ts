// As KiCad opens a board, it gives tracks and vias the net of the pads that they lead to, where these are all on one.
// A board that is written otherwise shows shorts and open connections that KiCad doesn't know.

import { boxesMeet } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import { BoardFile } from "../board.js";
import { islandsOf, itemsByNet, type NetItem } from "../connectivity.js";
import { child } from "../cst.js";
import { TextEdit } from "../edit.js";
import { kw, L, str } from "../format.js";
import { netCodes } from "../pcbops/order.js";
import { copperItems } from "../route/copper.js";
import { shapeGap } from "../route/distance.js";
import { padsOf } from "../route/pads.js";

/**
 * Carries the tracks and vias of some nets along to the net that all pads under them are on now, if they led to a pad
 * on the board before. What a pad has only come to lie on, such as a ground's via, keeps its net though KiCad shows it
 * on the pad's: it is a short to tell of, and the via has to be the ground's again once the pad is elsewhere.
 */
export function followPads(start: BoardFile, board: BoardFile, nets: Iterable<string>): BoardFile {
  const moves = new Map<string, string>();
  for (const island of wired(board, nets)) {
    const leads = island.filter((item) => item.kind !== "pad");
    if (leads.length < island.length) continue;
    const under = padsOf(board).filter(({ box, layers, shape }) =>
      leads.some(
        (lead) =>
          boxesMeet(box, lead.box) &&
          layers.some((layer) => lead.layers.has(layer)) &&
          shapeGap(shape, lead.shape) === 0,
      ),
    );
    const [to, ...others] = unique(under.map(({ net }) => net));
    if (to && others.length === 0) for (const { uuid } of leads) if (uuid) moves.set(uuid, to);
  }
  if (moves.size > 0) {
    const before = copperItems(start).flatMap(({ uuid, net }) => (moves.has(uuid) && net ? net : []));
    const led = wired(start, before).filter((island) => island.some(({ kind }) => kind === "pad"));
    const leading = new Set(led.flatMap((island) => island.map(({ uuid }) => uuid)));
    for (const uuid of [...moves.keys()]) if (!leading.has(uuid)) moves.delete(uuid);
  }
  if (moves.size === 0) return board;
  const edit = new TextEdit(board.text);
  for (const { uuid, node } of copperItems(board)) {
    const [to, net] = [moves.get(uuid), child(node, "net")];
    if (to === undefined || !net) continue;
    edit.replaceList(net, L("net", board.syntax === 10 ? str(to) : kw(String(netCodes(board).get(to)))));
  }
  return new BoardFile(board.file, edit.apply());
}

/** What pads, tracks and vias of some nets join. */
const wired = (board: BoardFile, nets: Iterable<string>) =>
  [...itemsByNet(board, new Set(nets)).values()].flatMap((items) => islandsOf(items.filter(isWired)) as Wired[][]);

type Wired = Extract<NetItem, { kind: "pad" | "track" | "via" }>;

const isWired = (item: NetItem): item is Wired => ["pad", "track", "via"].includes(item.kind);
