// Places a region's blocks in the order in which a designer does: the cores of its converters, the key part,
// then what must be nearest to its pins. The operations run one after another, so a part is found by a later one
// where an earlier one put it.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { boxesMeet } from "@gavrovesk/protocol/box";
import type { Tracks } from "../../design/pcbops/types.js";
import type { BoardBlock, BoardModel } from "../blocks.js";
import { floorplanFor, modelFrom, partsOf, pinnedParts, placementFacts, withBlocksNow } from "../checks.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import { fromBox, toBox } from "../floorplan.js";
import type { LayoutRecord } from "../model.js";
import { leftUnlessNamed, type PartAtPin } from "../reasoned.js";
import { isPlaced, regionsOfParts } from "../regions.js";
import { boxTaken } from "../slots.js";
import { arranged } from "./arrange.js";
import { type Expansion, needsDesign } from "./expansion.js";
import { followed } from "./followed.js";
import { lateNotes, lentNotes } from "./notes.js";
import { isLent } from "./stays.js";

interface Known {
  /** The nets of the RF setups' antennas, whose arms stay where they are. */
  antennas?: readonly string[];
  /**
   * Parts that the same call placed for a reason or beside a pin, and those that are to be placed anew all the same.
   */
  reasoned?: readonly string[];
  atPins?: readonly PartAtPin[];
  also?: readonly string[];
  /** What the call says becomes of the tracks of parts that move. */
  tracks?: Tracks | undefined;
}

export function blockOps(
  asked: LayoutFacts,
  recorded: LayoutRecord,
  proposal: readonly ProposedClass[],
  id: string,
  { antennas = [], reasoned = [], atPins = [], also = [], tracks }: Known = {},
): Expansion {
  const facts = atPins.length > 0 ? { ...asked, atPins: [...(asked.atPins ?? []), ...atPins] } : asked;
  const { board } = facts;
  const model = modelFrom(facts, recorded, proposal);
  if (!board || !model) return needsDesign("place_block");
  const plan = withBlocksNow(recorded, model);
  const planned = plan.regions.find((each) => each.id === id);
  if (!planned) {
    const isProposed = floorplanFor(facts, recorded, proposal)?.regions.some((region) => region.id === id);
    return `Not done: no region ${id} in the layout${isProposed ? `; take Vesk's with layout_edit region {id: "${id}", adopt: true, reason}` : instead(plan, model, id)}.`;
  }
  const known = placementFacts(facts, plan, proposal);
  const pinned = pinnedParts(board, plan);
  const moved = followed(board, model, plan, known, { region: planned, pinned });
  const region = moved?.region ?? planned;
  const outline = boardOutline(board).box;
  if (outline && !boxesMeet(outline, fromBox(region.box)))
    return `Not done: region ${id} (${region.box.join(", ")}) lies off the board, which reaches from ${toBox(outline).join(", ")}: give it another box (layout_edit region {id: "${id}", box, reason}).`;
  const layout = moved ? { ...plan, regions: plan.regions.map((each) => (each === planned ? region : each)) } : plan;
  const regionOf = regionsOfParts(layout, model.blocks, { board, t: known.t, pinned });
  const isOwn = (ref: string) => regionOf.get(ref) === id;
  const mayGo = (ref: string) => isOwn(ref) && !pinned.has(ref) && !also.includes(ref);
  const lent = [...regionOf.keys()].filter(
    (ref) => mayGo(ref) && isLent(board, known, ref, fromBox(region.box), isOwn),
  );
  const isHere = (ref: string) => isOwn(ref) && !lent.includes(ref);
  if (region.blocks.length === 0 && ![...regionOf.keys()].some(isOwn))
    return `Not done: region ${id} names no blocks; give it its blocks (layout_edit region {id, blocks, reason}).`;
  const blocks = new Map(model.blocks.map((block) => [block.id, block]));
  const unknown = region.blocks.filter((block) => !blocks.has(block));
  if (unknown.length > 0)
    return `Not done: region ${id} names ${unknown.join(", ")}, which the design has no block for (layout_get section blocks).`;
  const members = region.blocks.map((block) => only(blocks.get(block)!, isHere));
  const guests = model.blocks.flatMap((block) => (region.blocks.includes(block.id) ? [] : only(block, isHere)));
  members.push(...guests.filter(({ refs }) => refs.length > 0));
  const strange = also.filter((ref) => !isHere(ref));
  if (strange.length > 0)
    return `Not done: region ${id} doesn't hold ${strange.join(", ")} (layout_get section blocks).`;
  const meant = new Set([...leftUnlessNamed(facts, layout), ...reasoned].filter((ref) => !also.includes(ref)));
  const site = { facts, layout, proposal, board, model, region, regionOf, antennas, meant, also, tracks };
  const { notes, ...rest } = arranged(site, members);
  const late = lateParts(board, model).filter((ref) => !pinned.has(ref));
  const waiting = layout.regions.flatMap((other) =>
    other === region
      ? []
      : lateNotes(
          other,
          late.filter((ref) => regionOf.get(ref) === other.id),
        ),
  );
  return { ...rest, notes: [...(moved ? [moved.note] : []), ...notes, ...lentNotes(lent), ...waiting] };
}

/** The parts that lie beside the board while their blocks have their places. */
function lateParts(board: BoardFile, { blocks }: BoardModel): string[] {
  const outline = boardOutline(board).box;
  const isBeside = (ref: string) => {
    const part = partsOf(board).get(ref);
    const box = part && boxTaken(board, part);
    return !!box && !!outline && !boxesMeet(outline, box);
  };
  return blocks.flatMap((block) => {
    const refs = block.refs.filter(isBeside);
    return isPlaced(block, (ref) => !refs.includes(ref)) ? refs : [];
  });
}

/** What to do where Vesk proposes no region of a name either. */
function instead({ regions }: LayoutRecord, { blocks }: BoardModel, id: string): string {
  const holding = regions.find((region) => region.blocks.includes(id));
  if (holding) return `; its block is in region ${holding.id}`;
  if (blocks.some((block) => block.id === id))
    return `; give its block one with layout_edit region {id: "${id}", box: [x1, y1, x2, y2], blocks: ["${id}"], reason}`;
  return regions.length > 0
    ? `, whose regions are ${regions.map((region) => region.id).join(", ")}`
    : ", which has none yet";
}

/** A block with some of its parts. */
function only(block: BoardBlock, isIn: (ref: string) => boolean): BoardBlock {
  const { anchor, refs } = block;
  return { ...block, refs: refs.filter(isIn), anchor: anchor !== null && isIn(anchor) ? anchor : null };
}
