// Whether each copy of the board on a panel has the copper of the board's planes. KiCad fills a panel's zones anew,
// round what lies beside them there: that may take copper away where no connection opens, which its DRC doesn't tell.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { clipRing, type PolygonWithHoles, type Ring, signedArea, unfracture } from "@gavrovesk/kicad/polyclip";
import { planeAreas, poursOf } from "@gavrovesk/kicad/zones";
import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import { fewOf, firstOf, veskFinding } from "../fab/rules.js";
import { bitesByTab, panelCopies } from "./copies.js";
import { turned } from "./edges.js";

/** What KiCad fills otherwise for no reason that matters, in mm² and of the whole. */
const LITTLE = { area: 10, share: 0.02 };

/** A zone keeps less far off the middle of a mouse bite, in mm. */
const ROUND_BITES = 1;

/** The zones of both are filled. */
export function checkPlanes(panel: BoardFile, board: BoardFile): FabFinding[] {
  const [whole, made] = [planeAreas(board), planeAreas(panel)];
  const { copies, copyOf } = panelCopies(panel.footprints());
  const lacking = copies.flatMap((copy) =>
    [...whole].flatMap(([plane, area]) => {
      const onPanel = `Board_${copy.kikit}-${plane}`;
      const isMissing = (mm2: number) => mm2 > Math.max(LITTLE.area, LITTLE.share * area);
      let lost = area - (made.get(onPanel) ?? 0);
      if (!isMissing(lost)) return [];
      const place = placeOnBoard(
        [...copyOf].flatMap(([part, own]) => (own === copy ? [part] : [])),
        board,
      );
      const [full, left] = [fillsOf(board, plane), fillsOf(panel, onPanel)];
      if (place)
        for (const tab of tabsOn(panel)) lost -= areaIn(full, boxOf(boxCorners(tab).map(place))) - areaIn(left, tab);
      if (!isMissing(lost)) return [];
      const name = `${plane} of board ${copy.index}`;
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

/** Where the mouse bites of each tab take copper. */
const tabsOn = (panel: BoardFile): Box[] =>
  bitesByTab(panel.footprints()).map((bites) => grow(boxOf(bites.map(({ at }) => at)), ROUND_BITES));

/** From a place on the panel to the board's own, by a part of that copy which the board has once. */
function placeOnBoard(copied: readonly FootprintInfo[], board: BoardFile): ((at: Point) => Point) | null {
  const parts = board.footprints();
  for (const { reference, at: from, angle } of copied) {
    const [like, another] = parts.filter((part) => part.reference === reference);
    if (!like || another) continue;
    const back = (4 - (Math.round((angle - like.angle) / 90) % 4)) % 4;
    return ([x, y]) => {
      const [dx, dy] = turned([x - from[0], y - from[1]], 90 * back);
      return [like.at[0] + dx, like.at[1] + dy];
    };
  }
  return null;
}

/** `plane` names the net and the layer. */
function fillsOf(board: BoardFile, plane: string): PolygonWithHoles[] {
  const end = plane.lastIndexOf(" ");
  const fills = poursOf(board, plane.slice(0, end)).flatMap((zone) => zone.fills.get(plane.slice(end + 1)) ?? []);
  return fills.map(unfracture);
}

/** In mm². */
function areaIn(fills: readonly PolygonWithHoles[], within: Box): number {
  const area = (...rings: Ring[]) =>
    rings.flatMap((ring) => clipRing(ring, within)).reduce((sum, part) => sum + Math.abs(signedArea(part)), 0);
  return fills.reduce((sum, { outer, holes }) => sum + area(outer) - area(...holes), 0);
}
