// As KiCad opens a board, it gives tracks and vias the net of the pads that they lead to, where these are all on one.
// A board that is written otherwise shows shorts and open connections that KiCad doesn't know.

import { boxesMeet } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import { BoardFile } from "../board.js";
import { islandsOf, itemsByNet } from "../connectivity.js";
import { child } from "../cst.js";
import { TextEdit } from "../edit.js";
import { kw, L, str } from "../format.js";
import { netCodes } from "../pcbops/order.js";
import { copperItems } from "../route/copper.js";
import { shapeGap } from "../route/distance.js";
import { padsOf } from "../route/pads.js";

/** Carries the tracks and vias of some nets along to the net that all pads under them are on now. */
export function followPads(board: BoardFile, nets: Iterable<string>): BoardFile {
  const moves = new Map<string, string>();
  const own = itemsByNet(board, new Set(nets));
  for (const items of own.values())
    for (const island of islandsOf(items.filter(({ kind }) => kind === "pad" || kind === "track" || kind === "via"))) {
      const leads = island.flatMap((item) => (item.kind === "track" || item.kind === "via" ? item : []));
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
  if (moves.size === 0) return board;
  const edit = new TextEdit(board.text);
  for (const { uuid, node } of copperItems(board)) {
    const [to, net] = [moves.get(uuid), child(node, "net")];
    if (to === undefined || !net) continue;
    edit.replaceList(net, L("net", board.syntax === 10 ? str(to) : kw(String(netCodes(board).get(to)))));
  }
  return new BoardFile(board.file, edit.apply());
}
