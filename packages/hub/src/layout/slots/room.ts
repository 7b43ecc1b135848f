// What keeps a part off places on a board.

import { type BoardFile, type FootprintInfo, sideLayer } from "@gavrovesk/kicad/board";
import { ruleAreas } from "@gavrovesk/kicad/geometry";
import { boxOfShape } from "@gavrovesk/kicad/route";
import { boardDrawings } from "@gavrovesk/kicad/route/drawings";
import type { Box } from "@gavrovesk/protocol/box";
import { antennaSpaces } from "./antennas.js";
import { type Blocker, boxTaken, drilledPads, isDrilled, partsOf } from "./taken.js";

/** The part, the boxes of its own and of the others, and the areas that it must stay out of. */
export function roomFor(board: BoardFile, ref: string, noRoom: string, ignore?: ReadonlySet<string>) {
  const { footprints, extents } = partsOf(board);
  const part = footprints.find(({ reference }) => reference === ref);
  if (!part) throw new Error(`No footprint ${ref} on the board.`);
  const box = boxTaken(board, part);
  if (!box) throw new Error(`${ref} has no courtyard and no pads${noRoom}`);
  const antennas = antennaSpaces(board).filter(
    (space) => space.ref !== ref && !ignore?.has(space.ref) && !space.match.has(ref),
  );
  return {
    footprints,
    part,
    box,
    others: extents.filter(({ footprint }) => footprint !== part),
    keepouts: [
      ...keepoutsFor(board, footprints, new Set([ref, ...(ignore ?? [])])),
      ...strayCopper(board, part),
      ...antennas.map(({ box }) => box),
    ],
    antennas,
    /** Those of the areas where an antenna's match may stand. */
    matched: antennas.flatMap(({ box, match }) => (match.size > 0 ? box : [])),
  };
}

export const PLACE_ANYWAY = "; place it with place {at} instead.";

/** But for the areas that some parts bring, as a debug socket does: those move along. */
function keepoutsFor(board: BoardFile, footprints: FootprintInfo[], without: ReadonlySet<string>): Box[] {
  return ruleAreas(board, footprints)
    .filter(({ ref, no }) => !(ref && without.has(ref)) && (no.footprints || no.pads || (no.tracks && no.vias)))
    .map(({ box }) => box);
}

/**
 * The board's own texts and drawings on copper that a part's pads could touch: without a net, they short what they
 * join.
 */
function strayCopper(board: BoardFile, { side, pads }: FootprintInfo): Box[] {
  const own = sideLayer(side);
  const isThrough = pads.some(isDrilled);
  return boardDrawings(board).flatMap(({ kind, net, layer, shape, box }) => {
    if (net !== null || (layer !== own && !isThrough)) return [];
    return kind === "text" ? box : shape.parts.map((part) => boxOfShape({ parts: [part] }));
  });
}

/** What keeps others off a part's side of the board as it stands, but for some parts. */
export function inTheWay(board: BoardFile, ref: string, ignore: ReadonlySet<string>, gap: number): Blocker[] {
  const { part, others, keepouts } = roomFor(board, ref, PLACE_ANYWAY, ignore);
  const there = others.filter((other) => !ignore.has(other.ref));
  const behind = new Set(there.flatMap(({ side, footprint }) => (side === part.side ? [] : footprint)));
  return [
    ...[...there.flatMap(({ side, box }) => (side === part.side ? box : [])), ...[...behind].flatMap(drilledPads)].map(
      (box) => ({ box, gap }),
    ),
    ...keepouts.map((box) => ({ box, gap: 0 })),
  ];
}
