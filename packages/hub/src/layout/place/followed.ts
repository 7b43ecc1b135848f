// A region whose block's key part stays elsewhere by now, as a connector that was moved to another edge does: its parts
// belong beside that, and not where the plan has had them since.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { Box } from "@gavrovesk/protocol/box";
import { firstFew } from "@gavrovesk/protocol/text";
import type { BoardModel } from "../blocks.js";
import { floorInputFrom } from "../checks/floor.js";
import type { PlacementFacts } from "../checks/placed.js";
import { partsOf } from "../checks/survey.js";
import { fromBox, proposeFloorplan, rectGap, toBox } from "../floorplan.js";
import { type LayoutRecord, type LayoutRegion, regionName } from "../model.js";
import { rule } from "../rules.js";
import { boxTaken } from "../slots.js";
import { hasPlaces } from "./standing.js";

interface Followed {
  region: LayoutRegion;
  note: string;
}

/** What a new region may leave of the way to its key part: the proposal itself differs by a little each time. */
const NEARER = 1 / 2;

/** Null where the region lies near one of them, or where there is no room for another much nearer by. */
export function followed(
  board: BoardFile,
  model: BoardModel,
  layout: LayoutRecord,
  known: PlacementFacts,
  { region, pinned }: { region: LayoutRegion; pinned: ReadonlySet<string> },
): Followed | null {
  const members = model.blocks.filter(({ id }) => region.blocks.includes(id));
  const keys = members.flatMap(({ anchor }) => (anchor !== null && pinned.has(anchor) ? anchor : []));
  if (members.length === 0 || keys.length < members.length || !hasPlaces(board, keys)) return null;
  const parts = partsOf(board);
  const awayFrom = (box: Box) => Math.min(...keys.map((ref) => rectGap(boxTaken(board, parts.get(ref)!) ?? box, box)));
  const away = awayFrom(fromBox(region.box));
  const { warn } = rule("LW-510").params;
  if (away <= warn) return null;

  const regions = layout.regions.filter((each) => each !== region);
  const input = floorInputFrom(board, model, { ...layout, regions }, known);
  const own = new Set(members.flatMap(({ refs }) => refs.filter((ref) => !pinned.has(ref))));
  const waiting = new Map(
    [...input.parts].map(([ref, part]) => [ref, own.has(ref) ? { ...part, onBoard: false } : part]),
  );
  const anew = proposeFloorplan({ ...input, parts: waiting }).regions.find(({ blocks }) =>
    blocks.includes(members[0]!.id),
  );
  if (!anew || awayFrom(fromBox(anew.box)) > Math.min(warn, NEARER * away)) return null;
  const far = `${firstFew(keys, 4, ", ")} ${keys.length === 1 ? "stands" : "stand"} ${Math.round(away)} mm from region ${regionName(region)}`;
  const box = toBox(fromBox(anew.box));
  return {
    region: { ...region, box },
    note: `${far}, so its parts belong in ${box.join(", ")} by now: record that with layout_edit region {id: "${region.id}", box: [${box.join(", ")}], reason}.`,
  };
}
