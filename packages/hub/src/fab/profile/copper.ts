// Copper weights. An order form has one for both outer layers and one for all inner ones, while a board may have
// heavier planes between its signal layers: what the form can't say is told beside its answer.

import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { allOf, joined } from "@gavrovesk/protocol/text";
import type { BoardFab, FabProfile, ProfileStatus } from "@gavrovesk/protocol/wire/fab";
import { ouncesOf } from "../stackups.js";

export const COPPER_SIDES = ["outer", "inner"] as const;

export type CopperSide = (typeof COPPER_SIDES)[number];

interface LayerWeight {
  /** Counted from the top, as fabs do: "L1". */
  layer: string;
  oz: number;
}

/** The weights of the board's layers; none where it doesn't list the copper of as many as are ordered. */
export function boardWeights(side: CopperSide, { layers }: FabProfile, board: BoardFab | null): LayerWeight[] {
  const copper = board?.stackup?.copper ?? [];
  if (copper.length !== layers) return [];
  const isOuter = (i: number) => i === 0 || i === layers - 1;
  return copper.flatMap((thickness, i) =>
    isOuter(i) === (side === "outer") ? { layer: `L${i + 1}`, oz: ouncesOf(thickness) } : [],
  );
}

/** The layers whose copper has another weight than is ordered, where the board's have several. */
export function otherWeights(side: CopperSide, profile: FabProfile, board: BoardFab | null): LayerWeight[] {
  const weights = boardWeights(side, profile, board);
  const isMixed = unique(weights.map(({ oz }) => oz)).length > 1;
  return isMixed ? weights.filter(({ oz }) => oz !== profile[`${side}Oz`]) : [];
}

export function copperTexts(profile: FabProfile, board: BoardFab | null): ProfileStatus["copper"] {
  const told = (side: CopperSide, ordered: number) => {
    const others = [...groupBy(otherWeights(side, profile, board), ({ oz }) => oz)].map(
      ([oz, same]) => `${allOf(same.map(({ layer }) => layer))} ${oz} oz`,
    );
    return joined([`${ordered} oz`, others.length > 0 && `but ${others.join(", ")}`], ", ");
  };
  const { layers, outerOz, innerOz } = profile;
  const inner = layers > 2 && innerOz !== null ? told("inner", innerOz) : null;
  return { outer: told("outer", outerOz), inner };
}
