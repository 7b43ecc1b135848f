// From a design's facts to the models that plan its floor: its blocks, the board as the
// proposal reads it, and the proposal.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxOf, isWithin } from "@gavrovesk/kicad/geometry";
import { areaOf, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import { type BoardModel, blockSlug, boardModel } from "../blocks.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import { standsAtEdge, tabFor } from "../edges.js";
import { sidesTaken } from "../floorplan/sides.js";
import { type FloorInput, type Floorplan, fromBox, proposeFloorplan } from "../floorplan.js";
import { touchSpacing } from "../ipc.js";
import type { BoardSide, LayoutRecord } from "../model.js";
import { lengthWithLarge } from "../place/largebeside.js";
import { leftUnlessNamed } from "../reasoned.js";
import { regionsOfParts } from "../regions.js";
import { rule } from "../rules.js";
import { type Area, boxTaken, drilledPads } from "../slots.js";
import { type PlacedAnew, radioFeeds } from "./feeds.js";
import { type PlacementFacts, placementFacts, type Row } from "./placed.js";
import { edgesOf, outlineOf, padsByNet, partsOf, yardsOf } from "./survey.js";

/** By what the plan's regions hold. */
const models = new WeakMap<PlacementFacts, Map<string, BoardModel>>();

/** Null without a netlist. */
export function modelFrom(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
): BoardModel | null {
  const { netlist, board, brief, watts = new Map() } = facts;
  if (!netlist) return null;
  const placed = placementFacts(facts, layout, proposal);
  const area = (ref: string) => {
    const yard = board && yardsOf(board).get(ref);
    return yard ? areaOf(yard) : null;
  };
  const { regions } = layout;
  const known = models.get(placed) ?? new Map<string, BoardModel>();
  models.set(placed, known);
  const held = JSON.stringify(regions.map(({ blocks }) => blocks));
  if (!known.has(held)) known.set(held, boardModel({ ...placed, netlist, brief, regions, watts, area }));
  return known.get(held)!;
}

/**
 * A block takes its function's name once the Brief gives that to its chip. Regions that still call it by the chip hold
 * it. What is another block's by now, as a filter is its radio's, leaves a region that has others.
 */
export function withBlocksNow(layout: LayoutRecord, { blocks }: BoardModel): LayoutRecord {
  const ids = new Set(blocks.map(({ id }) => id));
  if (layout.regions.every((region) => region.blocks.every((id) => ids.has(id)))) return layout;
  const byChip = new Map(blocks.flatMap(({ id, anchor }) => (anchor ? [[blockSlug(anchor), id] as const] : [])));
  const parts = new Set(blocks.flatMap(({ refs }) => refs.map(blockSlug)));
  const now = (id: string) => (ids.has(id) ? id : (byChip.get(id) ?? id));
  const heldNow = (held: readonly string[]) => {
    const all = unique(held.map(now));
    const left = all.filter((id) => ids.has(id) || !parts.has(id));
    return left.length > 0 ? left : all;
  };
  return { ...layout, regions: layout.regions.map((each) => ({ ...each, blocks: heldNow(each.blocks) })) };
}

export function placedAnew(facts: LayoutFacts, recorded: LayoutRecord, proposal: readonly ProposedClass[]): PlacedAnew {
  const model = modelFrom(facts, recorded, proposal);
  const layout = model ? withBlocksNow(recorded, model) : recorded;
  const regionOf = regionsOfParts(layout, model?.blocks ?? []);
  return {
    regionOf: (ref) => layout.regions.find(({ id }) => id === regionOf.get(ref)),
    pinned: facts.board ? pinnedParts(facts.board, layout) : new Set(),
    left: new Set(leftUnlessNamed(facts, layout)),
  };
}

/** Null without a board or a netlist. */
export function floorplanFor(
  facts: LayoutFacts,
  recorded: LayoutRecord,
  proposal: readonly ProposedClass[],
): (Floorplan & { model: BoardModel }) | null {
  const { board } = facts;
  const model = board && modelFrom(facts, recorded, proposal);
  if (!model) return null;
  const layout = withBlocksNow(recorded, model);
  return {
    ...proposeFloorplan(floorInputFrom(board, model, layout, placementFacts(facts, layout, proposal))),
    model,
  };
}

export function floorInputFrom(
  board: BoardFile,
  model: BoardModel,
  layout: LayoutRecord,
  { t, roles, rows, decoupling, pad }: PlacementFacts,
): FloorInput {
  const { box: outline, chords } = outlineOf(board);
  const pinned = pinnedParts(board, layout);
  const parts = floorParts(board, pinned);
  const serving = [
    ...decoupling.flatMap(({ pin, caps }) => caps.map((ref) => ({ ref, anchor: pin }))),
    ...roles.flatMap(({ ref, anchor }) => (anchor ? { ref, anchor } : [])),
  ];
  const served = serving.flatMap(({ ref, anchor }) => {
    const at = pinned.has(anchor.ref) ? pad(anchor.ref, anchor.pin) : null;
    return at ? [[ref, { ref: anchor.ref, at }] as const] : [];
  });
  return {
    model,
    outline,
    chords,
    keepouts: [
      ...edgesOf(board).areas.flatMap(({ no, box }) =>
        no.footprints || no.pads || (no.vias && (no.tracks || no.pour)) ? box : [],
      ),
      ...[...partsOf(board)].flatMap(([ref, part]) => (pinned.has(ref) ? [] : (tabFor(board, part)?.box ?? []))),
      // One that names parts by their groups alone.
      ...layout.regions.flatMap(({ blocks, box }) => (blocks.length === 0 ? [fromBox(box)] : [])),
    ],
    live: liveIn(board, rows),
    parts,
    pinned,
    edgeParts: edgePartsOf(board, layout),
    served: new Map(served),
    feeds: new Map(radioFeeds(board, t).map((feed) => [feed.chip, feed])),
    withLarge: new Map(
      [...parts].flatMap(([ref, { onBoard }]) =>
        onBoard || !isIc(ref)
          ? []
          : [[ref, lengthWithLarge(board, t, ref, (each) => parts.get(each)?.onBoard === false)] as const],
      ),
    ),
    recorded: layout.regions.map(({ id, blocks, box }) => ({ id, blocks, box: fromBox(box) })),
    taken: new Set([...layout.classes, ...layout.groups, ...layout.edges].map(({ id }) => id)),
    edge: rule("LW-502").params.min,
  };
}

/** The parts at a dangerous voltage, and how far others keep from their pads. */
function liveIn(board: BoardFile, rows: readonly Row[]): NonNullable<FloorInput["live"]> {
  const spacing = new Map(
    rows.flatMap(({ nets, voltage }) => nets.map((net) => [net, touchSpacing(voltage)] as const)),
  );
  const pads = [...padsByNet(board)].flatMap(([net, pads]) => (spacing.get(net) ? pads : []));
  return {
    parts: new Set(pads.map(({ part }) => part.reference)),
    areas: pads.map((pad) => grow(pad.box, spacing.get(pad.net!)!)),
  };
}

/** The board's footprints as the floorplan reads them. */
function floorParts(board: BoardFile, pinned: ReadonlySet<string>): FloorInput["parts"] {
  const { chords } = outlineOf(board);
  const parts = [...partsOf(board)].flatMap(([ref, part]) => {
    const { at, side, pads } = part;
    const drilled = drilledPads(part).flatMap(boxCorners);
    const box = yardsOf(board).get(ref) ?? null;
    // A mid-mount connector's body lies in a notch of the outline.
    const isOn =
      isWithin(at, chords) ||
      (box !== null && isWithin(centreOf(box), chords)) ||
      (pads.length > 0 && pads.every((pad) => isWithin(pad.at, chords)));
    const taken = box || isOn ? null : boxTaken(board, part);
    const round = isOn && isIc(ref) && pinned.has(ref) ? { pads: boxOf(pads.map((pad) => pad.at)) } : {};
    return ref === ""
      ? []
      : [
          [
            ref,
            {
              at,
              box,
              side,
              ...(drilled.length > 0 && { drilled: boxOf(drilled) }),
              onBoard: isOn,
              ...(taken && { taken }),
              ...round,
            },
          ] as const,
        ];
  });
  return new Map(parts);
}

/** By its id, the sides of the board that a region's parts take up. */
export const regionSides = (
  { model, parts, pinned }: Pick<FloorInput, "model" | "parts" | "pinned">,
  { regions }: LayoutRecord,
): [id: string, sides: readonly BoardSide[]][] =>
  regions.map(({ id, blocks }) => {
    const refs = model.blocks.flatMap((block) => (blocks.includes(block.id) ? block.refs : []));
    return [
      id,
      sidesTaken(
        refs.filter((ref) => !pinned.has(ref)),
        parts,
      ),
    ];
  });

/** What the plan's regions take up. */
export function regionAreas(board: BoardFile, model: BoardModel, layout: LayoutRecord): (Area & { id: string })[] {
  const pinned = pinnedParts(board, layout);
  const sidesOf = new Map(regionSides({ model, pinned, parts: floorParts(board, pinned) }, layout));
  return layout.regions.map(({ id, box }) => ({ id, ...fromBox(box), sides: sidesOf.get(id)! }));
}

/** The parts that the plan fixes for fit, or gives a side of the board. */
export const plannedPins = ({ edges }: Pick<LayoutRecord, "edges">): Set<string> =>
  new Set(edges.flatMap(({ id, fixed, edge }) => (fixed || edge ? id : [])));

/** The parts that stay where they are: those, the locked ones, and the ones that somebody has put at an edge. */
export const pinnedParts = (board: BoardFile, layout: LayoutRecord): Set<string> =>
  new Set([
    ...plannedPins(layout),
    ...[...partsOf(board)].flatMap(([ref, { locked }]) => (locked ? ref : [])),
    ...edgesOf(board).candidates.flatMap((part) => (standsAtEdge(part) ? part.ref : [])),
  ]);

/** The parts that may stand at the outline. */
export const edgePartsOf = (board: BoardFile, { edges }: LayoutRecord): Set<string> =>
  new Set([
    ...edgesOf(board).candidates.flatMap(({ ref, kind }) => (kind === "excluded" ? [] : ref)),
    ...edges.map(({ id }) => id),
  ]);
