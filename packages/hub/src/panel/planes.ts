// Whether each copy of the board on a panel has the copper of the board's planes. KiCad fills a panel's zones anew, round
// what lies beside them there: that may take copper away where no connection opens, which its DRC doesn't tell.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { planeAreas } from "@gavrovesk/kicad/zones";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import { fewOf, firstOf, veskFinding } from "../fab/rules.js";
import { panelCopies } from "./copies.js";

/** Tabs take a little copper at the edge, in mm² and of the whole. */
const AT_TABS = { area: 10, share: 0.02 };

/** The zones of both are filled. */
export function checkPlanes(panel: BoardFile, board: BoardFile): FabFinding[] {
  const [whole, made] = [planeAreas(board), planeAreas(panel)];
  const lacking = panelCopies(panel.footprints()).copies.flatMap(({ index, kikit }) =>
    [...whole].flatMap(([plane, area]) => {
      const lost = area - (made.get(`Board_${kikit}-${plane}`) ?? 0);
      if (lost <= Math.max(AT_TABS.area, AT_TABS.share * area)) return [];
      const name = `${plane} of board ${index}`;
      return { name, text: `${name} (${Math.round(lost)} of ${Math.round(area)} mm²)` };
    }),
  );
  if (lacking.length === 0) return [];
  const list = firstOf(
    lacking.map(({ text }) => text),
    8,
  );
  const text = `The panel lacks copper that the board itself has: ${list}. Something beside it keeps the zone off: turn the boards, or set them farther apart.`;
  return [veskFinding("F-copies", "built", "error", text, `Copper missing: ${fewOf(lacking.map(({ name }) => name))}`)];
}
