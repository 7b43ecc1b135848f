// V-cuts are drawn on Edge.Cuts, across the whole panel, where the fab reads them. KiCad takes them for edges of the board,
// and then finds neither cut-outs nor notches.

import { BoardFile } from "@gavrovesk/kicad/board";
import { type CstList, child, childrenOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { boardOutline, itemLayer, xy } from "@gavrovesk/kicad/geometry";
import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";

/** Whether a line on Edge.Cuts crosses the whole panel and is not one of its own edges. */
export function isVCut([ax, ay]: Point, [bx, by]: Point, { x1, y1, x2, y2 }: Box): boolean {
  const crosses = (along: number, span: number, at: number, drift: number, edges: number[]) =>
    Math.abs(drift) <= 0.001 && Math.abs(along) >= 0.95 * span && edges.every((edge) => Math.abs(at - edge) > 0.01);
  return crosses(bx - ax, x2 - x1, ay, by - ay, [y1, y2]) || crosses(by - ay, y2 - y1, ax, bx - ax, [x1, x2]);
}

/** `box` is the panel's. */
export const vCutLines = (panel: BoardFile, box: Box): CstList[] =>
  childrenOf(panel.root, "gr_line").filter(
    (line) =>
      panel.layer(itemLayer(line)) === "Edge.Cuts" && isVCut(xy(child(line, "start")), xy(child(line, "end")), box),
  );

/** The panel's text for whoever draws the board itself. */
export function withoutVCuts(text: string): string {
  const panel = new BoardFile("", text);
  const { box } = boardOutline(panel);
  const edit = new TextEdit(text);
  for (const line of box ? vCutLines(panel, box) : []) edit.remove(line);
  return edit.apply();
}
