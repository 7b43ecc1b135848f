// V-cuts are drawn on Edge.Cuts, across the whole panel, where the fab reads them. KiCad takes them for edges of the
// board, and then finds neither cut-outs nor notches.

import { BoardFile } from "@gavrovesk/kicad/board";
import { type CstList, child, childrenOf, firstOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { itemLayer, xy } from "@gavrovesk/kicad/geometry";
import { numberOf, once } from "@gavrovesk/kicad/util";
import type { Point } from "@gavrovesk/protocol/point";

/** In mm. Nothing else tells a V-cut from the edge of a gap across the panel, and KiKit draws edges 0.1 mm wide. */
export const VCUT_WIDTH = 0.3;

export const vCutLines = (panel: BoardFile): CstList[] =>
  childrenOf(panel.root, "gr_line").filter(
    (line) =>
      panel.layer(itemLayer(line)) === "Edge.Cuts" &&
      Math.abs(numberOf(firstOf(child(line, "stroke") ?? line, "width")) - VCUT_WIDTH) < 0.01,
  );

export const vCutEnds = (panel: BoardFile): [Point, Point][] =>
  vCutLines(panel).map((line) => [xy(child(line, "start")), xy(child(line, "end"))]);

/** As KiCad checks it. */
export const uncut = once((panel: BoardFile) => new BoardFile(panel.file, withoutVCuts(panel.text)));

/** The panel's text for whoever draws the board itself. */
export function withoutVCuts(text: string): string {
  const edit = new TextEdit(text);
  for (const line of vCutLines(new BoardFile("", text))) edit.remove(line);
  return edit.apply();
}
