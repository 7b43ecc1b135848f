// Places a region's blocks in the order in which a designer does: the cores of its converters, the key part,
// then what must be nearest to its pins. The operations run one after another, so a part is found by a later one
// where an earlier one put it.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { boardOutline, boxOf } from "@gavrovesk/kicad/geometry";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { copperItems } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { refOf } from "@gavrovesk/kicad/steproute";
import { areaOf, type Box, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { greatest, groupBy, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { firstFew } from "@gavrovesk/protocol/text";
import { copperOn, standsAt } from "../../design/pcbops/items.js";
import type { PlaceInOp, PlaceNearOp, Tracks } from "../../design/pcbops/types.js";
import { copperGoing } from "../../em/arms.js";
import { barriersTo } from "../barriers.js";
import { type BoardBlock, type BoardModel, WEIGHT } from "../blocks.js";
import { onBoard } from "../checks/placed.js";
import {
  isServed,
  modelFrom,
  type PlacementFacts,
  partsOf,
  pinnedParts,
  placementFacts,
  suppliesAt,
  withBlocksNow,
} from "../checks.js";
import { ANALOG_PIN, fnMatches, isCrystal } from "../classify/names.js";
import type { ProposedClass } from "../classify.js";
import { clearanceOf, type LayoutFacts } from "../context.js";
import { edgePlacement, tabFor } from "../edges.js";
import { type EdgeSide, marginFor, OUTWARDS, overlaps, rectGap } from "../floorplan/boxes.js";
import { fromBox, toBox } from "../floorplan.js";
import { oneSideDecision } from "../gate.js";
import { type HeavyLoad, heavyLoads } from "../loads.js";
import { type LayoutRecord, type LayoutRegion, regionName } from "../model.js";
import { outletsOn } from "../padvias.js";
import { type PartAtPin, placedForReason } from "../reasoned.js";
import { regionsOfParts, WIDE } from "../regions.js";
import { placedApart } from "../roles/drawn.js";
import { coilPin, freewheelPin, type Hanging, hangingGroups, isUnhurried, leadsOf } from "../roles/hanging.js";
import { matchParts } from "../roles/match.js";
import { isCap, isCoil, isConnector, isInductor, isRelay, isRes, type Told } from "../roles/parts.js";
import {
  isSupply,
  isSwitchPin,
  linesOf,
  type NetTopology,
  netsOf,
  partIs,
  pinsAcross,
  pinsOfPart,
} from "../roles/topology.js";
import { farads, guardsOf, type NetPin, type PassiveRole, type PinRef } from "../roles.js";
import { rule } from "../rules.js";
import {
  armFields,
  boardTest,
  boxTaken,
  type Compass,
  inTheWay,
  isFine,
  keptOff,
  type OffCopper,
  offEdge,
  type PartSpot,
  type Pull,
  padAfter,
  padExtent,
  type SpotOptions,
  sideOfPad,
  spotFor,
  tracksOn,
  turn,
  withArms,
  yielding,
} from "../slots.js";
import { type Isolation, isolationOf } from "./barrier.js";
import { type Bounds, type Core, coreOf, movedCore, type Small } from "./core.js";
import { entrySpots, type Fed } from "./entry.js";
import { type Expanded, type Expansion, needsDesign } from "./expansion.js";
import { freeRoom } from "./freeroom.js";
import { guardOps } from "./guards.js";
import { headerLength, headerLines } from "./headers.js";
import { type HotLoop, hotLoopOf } from "./hotloop.js";
import { BEHIND, BESIDE, CORE_GAP, type Standing } from "./laying.js";
import { antennasMatch, type LineRow, lineRow, ROW_FORMS, type RowForm } from "./line.js";
import { type RowLine, rowBehind } from "./row.js";
import { pinsServed, sideOps } from "./sides.js";
import { gain, hasPlaces, isBetter } from "./standing.js";
import {
  areaOfPart,
  boxOfPart,
  type Clear,
  isTight,
  type Packing,
  packBulky,
  placeOp,
  type Spot,
  type SpotOp,
  type Trial,
  tryOut,
  withPart,
} from "./trial.js";
import { unfittedOps } from "./unfitted.js";
import { SupplyWay } from "./wayin.js";

const LATER = ["esd", "series", "filter", "pull", "led"] as const;
/**
 * What other parts keep free round them as far as their region has room, in mm: for tracks, vias and their references.
 */
const AIR = 1;
/**
 * What a capacitor between two pins of a chip, which lies across the next ones, leaves in
 * front of them for a via, in mm.
 */
const FOR_VIA = 0.65;
/** What must stand at its pin, whatever room there is. */
const HURRIED: readonly PassiveRole["role"][] = ["hot-loop", "bootstrap", "decoupling", "crystal-load", "feedback"];
/** What a crystal keeps free round it, in mm, for its capacitors and for its chip's other signals. */
const ROUND_CRYSTAL = 0.5;
/**
 * How far a match may end from its antenna, in mm, and where it is the only one: it stands
 * near both ends of the line then.
 */
const FEED = 4;
const FEED_ALONE = 8;
/**
 * By how much nearer a match has to end to its antenna, in mm, to be worth another form, and by how much less aside of
 * it to be worth the room beside the chip.
 */
const NEARER = 1;
/** A track so wide, in mm, finds no way of its own between parts. */
const HEAVY = 1;
/**
 * How hard the rest of its line pulls a pull-up against its chip's 1: it may stand anywhere
 * between, but rather near the chip.
 */
const ALONG = 0.9;
/** A chip with so many parts at its pins needs room for them round it. */
const FEW = 3;
/** Parts are placed on a grid of this many mm, which a region's corner need not lie on. */
const GRID_PLAY = 0.25;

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
  const layout = withBlocksNow(recorded, model);
  const region = layout.regions.find((each) => each.id === id);
  if (!region)
    return `Not done: no region ${id} in the layout; take Vesk's with layout_edit region {id: "${id}", adopt: true, reason}.`;
  const known = placementFacts(facts, layout, proposal);
  const pinned = pinnedParts(board, layout);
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
  const meant = new Set(
    [...placedForReason(facts), ...reasoned, ...layout.edges.map((edge) => edge.id)].filter(
      (ref) => !also.includes(ref),
    ),
  );
  const site = { facts, layout, proposal, board, model, region, regionOf, antennas, meant, also, tracks };
  const { notes, ...rest } = arranged(site, members);
  return { ...rest, notes: [...notes, ...lentNotes(lent)] };
}

/**
 * Whether a capacitor would be lost where it stands: at another chip's supply pin, while no pin of these parts counts
 * on it, or as a large one at the output that its supply comes from.
 */
function isLent(
  board: BoardFile,
  known: PlacementFacts,
  cap: string,
  region: Box,
  isOwn: (ref: string) => boolean,
): boolean {
  const at = partsOf(board).get(cap)?.at;
  const outline = boardOutline(board).box;
  if (!at || !outline || !boxHolds(outline, at) || boxHolds(region, at)) return false;
  const role = known.roles.find(({ ref }) => ref === cap);
  if (role?.role === "bulk" && !role.planned && isAtOutlet(board, known, role, isOwn)) return true;
  const supplied = known.decoupling.flatMap(({ pin, caps }) => (caps.includes(cap) ? pin : []));
  if ([...pinsServed(known, cap), ...supplied].some((pin) => isOwn(pin.ref))) return false;
  return suppliesAt(known, cap, (ref) => !isOwn(ref));
}

function isAtOutlet(
  board: BoardFile,
  known: PlacementFacts,
  { ref, net }: PassiveRole,
  isOwn: (ref: string) => boolean,
): boolean {
  const own = pinsOfPart(known.t, ref).find((pin) => pin.net === net);
  const rowOf = (name: string) => known.rows.find(({ nets }) => nets.includes(name));
  return (
    own !== undefined &&
    outletsOn(board, own.net, rowOf).some(
      ({ part: { reference: outlet }, number: pin }) =>
        !isOwn(outlet) && isServed({ d: known.gap(own, { ref: outlet, pin }) }),
    )
  );
}

const lentNotes = (refs: readonly string[]): string[] =>
  refs.length > 0
    ? [
        `${refs.join(", ")} ${stay(refs)}, beside another block's part that needs ${refs.length > 1 ? "them" : "it"}; also: [refs] has them placed here.`,
      ]
    : [];

interface Site {
  facts: LayoutFacts;
  layout: LayoutRecord;
  proposal: readonly ProposedClass[];
  board: BoardFile;
  model: BoardModel;
  region: LayoutRegion;
  regionOf: ReadonlyMap<string, string>;
  antennas: readonly string[];
  /** The parts that stay where somebody put them. */
  meant: ReadonlySet<string>;
  /** The parts that the call names to be placed anew. */
  also: readonly string[];
  /** Whether the others stay. */
  alone?: boolean;
  tracks: Known["tracks"];
  /** Keeps parts off the tracks that stay. */
  offCopper?: OffCopper | undefined;
  /** Of parts on two grounds that nothing joins. */
  isolation?: Isolation | null;
}

/** The parts with a recorded place go there first, and the others round them. */
function arranged(given: Omit<Site, "offCopper">, members: readonly BoardBlock[]): Expanded {
  const { facts, layout, proposal, region } = given;
  const refs = members.flatMap((block) => block.refs);
  const pinned = pinnedParts(given.board, layout);
  const { left, called } = leftInPlace(given, members, pinned);
  for (const ref of left) pinned.add(ref);
  const routed = keepingTracks(given, refs, pinned);
  const others = refs.filter((ref) => !pinned.has(ref) && !routed.includes(ref) && !given.also.includes(ref));
  const still = [...routed, ...(given.alone ? others : [])];
  for (const ref of still) pinned.add(ref);
  const offCopper = offTracks(
    given,
    refs.filter((ref) => !pinned.has(ref)),
  );
  const site = { ...given, offCopper };
  const planned = recordedPlaces(site.board, layout, new Set(refs.filter((ref) => !pinned.has(ref))));
  const isSettled = (ref: string) => pinned.has(ref) || planned.some((each) => each.ref === ref);
  const cards = cardPlaces(
    site.board,
    refs.filter((ref) => !isSettled(ref)),
  );
  const recorded = [...planned, ...cards];
  const begun = recorded.length > 0 ? editItems(site.board, recorded, {}).board : site.board;
  const staying = new Set([...pinned, ...recorded.map(({ ref }) => ref)]);
  const known = placementFacts(facts, layout, proposal);
  const waiting = new Set(refs.filter((ref) => !staying.has(ref)));
  const unfitted = unfittedOps(facts, layout, proposal, { refs, staying, within: fromBox(region.box) });
  const { ops: flips, board: sided } = oneSideDecision(layout)
    ? { ops: [], board: begun }
    : sideOps(begun, known, waiting, unfitted);
  const { ops: guards, board, along } = guardOps({ ...site, board: sided }, known, waiting);
  for (const { ref } of guards) staying.add(ref);
  const shared = { ...known, ...onBoard(board) };
  const hotLoops = sortedNames(refs.filter(isIc)).flatMap((ic) => hotLoopOf(shared, ic, refs) ?? []);
  const laid: LaidCores = new Map();
  let isolation: Isolation | null = null;
  const placing = () => new Placing({ ...site, board, isolation }, members, shared, staying, laid);
  // A copy that reaches over its region's edge would be repeated onto its neighbour.
  const isCopy = members.some(({ copies }) => copies !== null);
  const avoid = layout.regions.filter((other) => isCopy || other !== region).map(({ box }) => fromBox(box));
  const held = refs.filter(
    (ref) => pinned.has(ref) && !left.has(ref) && !still.includes(ref) && partsOf(board).has(ref),
  );
  const answer = ({ ops, notes }: Placed): Expanded => ({
    ops: [...recorded, ...flips, ...guards, ...ops],
    notes: [
      ...notes,
      ...alongNotes(along),
      ...stayingNotes(held, [...left], refsOf(planned), refsOf(cards)),
      ...routedNotes(routed),
      ...calledNotes(called),
    ],
    ...(hotLoops.length > 0 && { hotLoops }),
  });
  const triesAll = unfitted.length > 0 && board.text.length < LARGE;
  /** What isn't fitted comes last, and must not keep the others from their places. */
  const whole = ({ ops, notes, board: tried }: Placed): Placed => {
    if (!triesAll || !tried) return { ops: [...ops, ...unfitted], notes };
    const last = tryOut(tried, unfitted, fromBox(region.box), { avoid, offCopper });
    return { ops: [...ops, ...last.ops], notes: [...notes, ...homelessNotes(last.homeless)] };
  };
  const moving = [...waiting].filter((ref) => partsOf(board).has(ref));
  const measured = {
    ...{ refs: moving, block: refs, meant: given.meant },
    ...{ facts: known, hotLoops, region: fromBox(region.box) },
  };
  /**
   * What stands well stays: its neighbours and tracks have changed what the search finds, and it would lose its tracks.
   */
  const unlessStanding = (made: Placed): Expanded => {
    const anew = answer(made);
    const isSet = recorded.every(({ ref, at, rotation, side }) =>
      standsAt(partsOf(given.board).get(ref)!, at, rotation, side),
    );
    if (given.alone || !isSet || flips.length > 0 || given.board.text.length >= LARGE) return anew;
    const unnamed = moving.filter((ref) => !given.also.includes(ref));
    if (!hasPlaces(given.board, unnamed)) return anew;
    const box = fromBox(region.box);
    const after = tryOut(begun, [...guards, ...made.ops], box, { avoid, offCopper }).board;
    if (given.also.length > 0) {
      // The others stand round the key part.
      if (members.some(({ anchor }) => anchor !== null && given.also.includes(anchor))) return anew;
      const alone = arranged({ ...given, alone: true }, members);
      const clear = { avoid, offCopper: offTracks(given, given.also) };
      const beside = tryOut(given.board, alone.ops as SpotOp[], box, clear).board;
      if (gain(beside, after, measured) !== null) return anew;
      const rest = `${firstFew(unnamed, 8, ", ")} ${stay(unnamed)}: the block gains nothing if they are placed anew, which also: [refs] does.`;
      return { ...alone, notes: [...alone.notes, rest] };
    }
    const gained = gain(begun, after, measured);
    if (gained !== null)
      return { ...anew, notes: [`The block in ${regionName(region)} is placed anew: ${gained}.`, ...anew.notes] };
    const notes = [
      `${regionName(region)} stands as well as it would anew, so its parts stay where they are; also: [refs] has them placed anew.`,
      ...stayingNotes(held, [], [], []),
    ];
    return { ops: [], notes, standing: refs.filter((ref) => partsOf(board).has(ref)) };
  };
  try {
    const first = placing();
    const packing: Packing = { lead: first.lead(), pulls: (ref) => first.pullsFor(ref) };
    const plan = (cores: Spots, headersFirst = false) => ({
      ...fitted(
        board,
        region,
        { avoid, offCopper, ...packing, triesAll },
        new Map([...cores, ...(isolation?.spots ?? [])]),
        (settled) => placing().run(settled, headersFirst),
      ),
      cores,
    });
    type Plan = ReturnType<typeof plan>;
    const boardOf = ({ ops, board: tried }: Placed) => tried ?? tryOut(board, ops, box, { avoid, offCopper }).board;
    /**
     * Where there was no row for what the supply passes on its way in, its parts and their chip may have one together:
     * the chip else leaves the last of them no room but behind it.
     */
    const withWayIn = (made: Plan): Plan => {
      const { way } = first;
      const isLoose = made.ops.some(({ ref, op }) => op !== "place" && way.inTurn([ref]).length > 0);
      if (!isLoose || board.text.length >= LARGE) return made;
      const one = boardOf(made);
      const behind = (on: BoardFile) => way.behindChip(on, moving).length;
      for (const spots of placing().wayWithChip(hotLoops)) {
        const other = plan(spots);
        if (other.spilt > made.spilt) continue;
        const on = boardOf(other);
        if (behind(on) <= behind(one) && gain(on, one, measured) === null) return other;
      }
      return made;
    };
    /**
     * Pulls and lamps else take the room before a header's pins, which leaves it some on the chip's far side. Where it
     * costs the others anything, it comes last.
     */
    const withHeaders = (made: Plan): Plan => {
      const headers = first.headers();
      if (headers.length === 0 || board.text.length >= LARGE) return made;
      const other = plan(made.cores, true);
      if (other.spilt > made.spilt) return made;
      const [on, one] = [boardOf(other), boardOf(made)];
      const length = (there: BoardFile) => sum(headers.map((each) => headerLength(known.t, there, ...each)));
      return length(on) < length(one) && isBetter(on, one, measured) ? other : made;
    };
    const cores = hotLoops.length > 0 ? placing().cores(hotLoops, { withEntry: true }) : placing().inLine();
    const box = fromBox(region.box);
    if (board.text.length < LARGE)
      isolation = isolationOf(
        { board, t: known.t, refs, staying, region: box, offCopper },
        () => tryOut(board, placing().run(cores).ops, box, { avoid, offCopper }).board,
      );
    let best = plan(cores);
    if (cores.size > 0 && best.spilt > 0 && board.text.length < LARGE) {
      const tryWith = (spots: Spots) => {
        const other = plan(spots);
        if (other.spilt < best.spilt) best = other;
      };
      // A row's parts then go one by one, as do those that a supply passes on its way in.
      const alone = placing().cores(hotLoops);
      if (alone.size < cores.size) tryWith(alone);
      if (best.spilt > 0 && hotLoops.length > 0) tryWith(placing().cores(hotLoops, { pack: true }));
      // A core that is torn apart is as bad as one outside.
      const torn = hotLoops.length > 0 && best.spilt > 0 && plan(new Map());
      if (torn && torn.spilt + sum([...cores.keys()].map((ref) => areaOfPart(board, ref))) < best.spilt) best = torn;
    }
    return unlessStanding(whole(withHeaders(withWayIn(best))));
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    // The call's earlier operations may yet draw an outline; if not, the edit itself refuses with this sentence.
    const { ops, notes } = placing().run();
    return answer({ ops: [...ops, ...unfitted], notes });
  }
}

/**
 * The parts on the board that somebody put where they are for a reason, and those of them that are `called` away: one
 * that serves a part which is placed anew goes along with it, unless it stands at another that stays, and a block's key
 * part goes into the region that was made for it.
 */
function leftInPlace(
  { facts, layout, proposal, board, region, meant }: Omit<Site, "offCopper">,
  members: readonly BoardBlock[],
  pinned: ReadonlySet<string>,
): { left: ReadonlySet<string>; called: string[] } {
  const outline = boardOutline(board).box;
  const known = placementFacts(facts, layout, proposal);
  const refs = members.flatMap((block) => block.refs);
  const keys = members.map(({ anchor }) => anchor);
  const planned = layout.anchors.flatMap(({ ref, position }) => (position ? ref : []));
  const isIn = (room: Box | null, ref: string) => {
    const at = partsOf(board).get(ref)?.at;
    return at !== undefined && room !== null && boxHolds(room, at);
  };
  const put = refs.filter((ref) => meant.has(ref) && !pinned.has(ref) && !planned.includes(ref) && isIn(outline, ref));
  const left = new Set(put.filter((ref) => !keys.includes(ref) || isIn(fromBox(region.box), ref)));
  const moves = (ref: string) => refs.includes(ref) && !left.has(ref) && !pinned.has(ref);
  const stays = (ref: string) => !refs.includes(ref) || pinned.has(ref);
  const atOthers = new Set(put.filter((ref) => standsAtOne(known, ref, stays)));
  // A crystal's capacitors go along with it, which goes along with its chip.
  for (let size = Number.POSITIVE_INFINITY; left.size < size; ) {
    size = left.size;
    for (const ref of left)
      if (!atOthers.has(ref) && pinsServed(known, ref).some((pin) => moves(pin.ref))) left.delete(ref);
  }
  return { left, called: put.filter((ref) => !left.has(ref)) };
}

/**
 * The parts that would lose their tracks to others which wait for their places, though the call says nothing of tracks:
 * a block that is routed gets a new part without being placed anew.
 */
function keepingTracks(
  { board, also, tracks }: Omit<Site, "offCopper">,
  refs: readonly string[],
  pinned: ReadonlySet<string>,
): string[] {
  const free = refs.filter((ref) => partsOf(board).has(ref) && !pinned.has(ref) && !also.includes(ref));
  if (tracks !== undefined || hasPlaces(board, free)) return [];
  return free.filter((ref) => hasPlaces(board, [ref]) && copperOn(board, ref) > 0);
}

/** Whether a part stands at a pin of one of these parts that it may serve. */
function standsAtOne(known: PlacementFacts, part: string, isOne: (ref: string) => boolean): boolean {
  const { t, gap } = known;
  const isNear = (pin: PinRef) => isServed({ d: placedApart(t, gap, pin, part) });
  const joined = linesOf(t, part).some((net) =>
    t.on(net).some((pin) => pin.ref !== part && isOne(pin.ref) && isNear(pin)),
  );
  return joined || suppliesAt(known, part, isOne);
}

/** What keeps parts off the board's edge, and off the tracks that stay when some move. */
function offTracks({ facts, layout, board, antennas }: Omit<Site, "offCopper">, refs: readonly string[]): OffCopper {
  const { edge, hole } = facts.boardRules;
  const rules = { clearance: clearanceOf(facts, layout), edge, hole };
  if (copperItems(board).length === 0) return offEdge(rules);
  const tracks = tracksOn(board, copperGoing(board, new Set(refs), antennas));
  const standing = withArms(tracks, armFields(board, antennas));
  return keptOff(standing, rules);
}

/** What puts the parts that the plan has a place for there; a part without a recorded angle keeps its own. */
function recordedPlaces(board: BoardFile, { anchors }: LayoutRecord, refs: ReadonlySet<string>) {
  return anchors.flatMap(({ ref, position: at, rotation, side }) => {
    const part = refs.has(ref) ? partsOf(board).get(ref) : undefined;
    if (!at || !part) return [];
    return { op: "place" as const, ref, at, rotation: ((rotation ?? part.angle) + 360) % 360, side };
  });
}

/** What puts a card's gold fingers on the outline's tab. */
const cardPlaces = (board: BoardFile, refs: readonly string[]) =>
  refs.flatMap((ref) => {
    const part = partsOf(board).get(ref);
    const tab = part && tabFor(board, part);
    return tab ? { ...placeOp(ref, edgePlacement(board, { ref, ...tab })), side: part.side } : [];
  });

const refsOf = (ops: readonly { ref: string }[]) => ops.map(({ ref }) => ref);

const stay = (refs: readonly string[]) => (refs.length === 1 ? "stays where it is" : "stay where they are");

const homelessNotes = (refs: readonly string[]): string[] =>
  refs.length > 0 ? [`${refs.join(", ")} found no room on the board and ${stay(refs)}.`] : [];

const alongNotes = (refs: readonly string[]): string[] =>
  refs.length > 0
    ? [
        `${refs.join(", ")} of another region ${refs.length === 1 ? "is" : "are"} placed as well: what protects lines that lead here stands in them, at their connector.`,
      ]
    : [];

const routedNotes = (refs: readonly string[]): string[] =>
  refs.length > 0
    ? [
        `${firstFew(refs, 8, ", ")} ${stay(refs)}, with ${refs.length > 1 ? "their" : "its"} tracks; tracks: "remove" has all placed anew.`,
      ]
    : [];

const calledNotes = (refs: readonly string[]): string[] =>
  refs.length > 0
    ? [
        `Placed for a reason, and moved with the block all the same: ${firstFew(refs, 8, ", ")}. What must stay is fixed with layout_edit edge {id, fixed: true, reason}.`,
      ]
    : [];

/** What there is to say of the parts that no place is searched for. */
function stayingNotes(
  held: readonly string[],
  left: readonly string[],
  planned: readonly string[],
  cards: readonly string[],
): string[] {
  return [
    ...(held.length > 0 ? [`${held.join(", ")} ${stay(held)} (fixed or at an edge).`] : []),
    ...(left.length > 0
      ? [`${left.join(", ")} ${stay(left)} (placed for a reason, or an edge item); also: [refs] has them placed anew.`]
      : []),
    ...(planned.length > 0 ? [`${planned.join(", ")}: placed as the layout plan records.`] : []),
    ...cards.map((ref) => `${ref}: on the outline’s tab that its gold fingers fit.`),
  ];
}

/** A block with some of its parts. */
function only(block: BoardBlock, isIn: (ref: string) => boolean): BoardBlock {
  const { anchor, refs } = block;
  return { ...block, refs: refs.filter(isIn), anchor: anchor !== null && isIn(anchor) ? anchor : null };
}

/** Each part that is tried out has the board read again; of a board with more characters only one plan is tried. */
const LARGE = 8e6;

/** The cores as they were laid out, by their parts and by what stands beside them. */
type LaidCores = Map<string, Core | null>;

interface Placed {
  ops: SpotOp[];
  notes: string[];
  /** As it then is, where that was tried out. */
  board?: BoardFile;
}

type Spots = ReadonlyMap<string, Spot>;
const NOWHERE: Spots = new Map();

/**
 * The designer's order as long as it fits the region; else the large parts first, if that leaves less outside. A roomy
 * region is tried out only with `triesAll`. `spilt` is the area of the parts that found no room, in mm².
 */
function fitted(
  board: BoardFile,
  region: LayoutRegion,
  { lead, pulls, triesAll, ...clear }: Clear & Packing & { triesAll: boolean },
  cores: Spots,
  after: (settled: Spots) => Placed,
): Placed & { spilt: number } {
  const [name, box] = [regionName(region), fromBox(region.box)];
  const plain = after(cores);
  const refs = plain.ops.map(({ ref }) => ref);
  const there = board
    .footprints()
    .flatMap(({ reference: ref, at }) => (boxHolds(box, at) && !refs.includes(ref) ? ref : []));
  if (!triesAll && !isTight(board, [...refs, ...there], box)) return { ...plain, spilt: 0 };
  const tried = ({ ops, notes }: Placed) => ({ ...tryOut(board, ops, box, clear), notes });
  const lost = ({ outside, homeless }: Trial) => [...outside, ...homeless];
  const spilt = (trial: Trial) => sum(lost(trial).map((ref) => areaOfPart(board, ref)));

  let best = tried(plain);
  const isFree = (ref: string) => !cores.has(ref);
  // A crystal's place is at its chip, however large it is.
  const mayGo = (ref: string) => isFree(ref) && !isCrystal(ref);
  const begun = lost(best).length > 0 && [...cores].reduce((made, [ref, spot]) => withPart(made, ref, spot), board);
  // The key part stays free to take the middle as long as it can: its small parts need room on all its sides.
  for (const first of [lost(best), refs]) {
    const packed =
      begun &&
      lost(best).length > 0 &&
      packBulky(begun, first.filter(mayGo), refs.filter(isFree), box, { lead, pulls, ...clear });
    if (!packed || packed.size === 0) continue;
    const other = tried(after(new Map([...cores, ...packed])));
    other.notes.push(`${name} is tight: ${[...packed.keys()].join(", ")} went in first, packed from one end.`);
    // What serves a chip would be left without it.
    const left = lost(best);
    const losesChip = lost(other).some((ref) => isIc(ref) && !left.includes(ref));
    if (!losesChip && spilt(other) < spilt(best)) best = other;
  }
  const { ops, notes, outside, homeless } = best;
  notes.push(...homelessNotes(homeless));
  if (outside.length > 0) {
    const beside = there.length > 0 ? ` beside ${firstFew(there, 8, ", ")}` : "";
    notes.push(
      `${outside.join(", ")} found no room in ${name}${beside} and ${outside.length === 1 ? "lies" : "lie"} outside it; give the region more room and place it again.`,
    );
  }
  return { ops, notes, board: best.board, spilt: spilt(best) };
}

/** Of rows in the order of preference, the first that ends about as near to its antenna as any. */
function firstNear<Row>(rows: readonly Row[], left: (row: Row) => number): Row | undefined {
  const all = rows.map(left);
  return rows[all.findIndex((mm) => mm <= Math.min(...all) + NEARER)];
}

/** The chip's pin that a capacitor has for itself whose other end is at that chip, too: a charge pump's. */
function pumpedPin(t: NetTopology, ref: string): NetPin | undefined {
  const nets = partIs(t, ref, isCap) ? netsOf(t, ref) : [];
  if (nets.some(t.isGround)) return;
  const pins = nets.map((net) => t.on(net).filter((pin) => pin.ref !== ref));
  return pins
    .flatMap((own) => (own.length === 1 && isIc(own[0]!.ref) ? own : []))
    .find((pin) => pins.every((others) => others.some((other) => other.ref === pin.ref)));
}

/** On which side of a point a pin lies. */
export function away(from: Point, pin: Point): Compass {
  const [x, y] = [pin[0] - from[0], pin[1] - from[1]];
  if (Math.abs(x) >= Math.abs(y)) return x > 0 ? "e" : "w";
  return y > 0 ? "s" : "n";
}

/** Tells whether a box goes into a region, as it lies or turned; its place is on a grid. */
function goesInto(region: Box): (box: Box) => boolean {
  const sidesOf = ({ x1, y1, x2, y2 }: Box) => [x2 - x1, y2 - y1].sort((a, b) => a - b);
  const room = sidesOf(region);
  return (box) => sidesOf(box).every((side, i) => side + GRID_PLAY <= room[i]!);
}

/** Keeps all of a core off copper, wherever its IC goes. */
const coreTest =
  (offCopper: OffCopper, core: Core): OffCopper =>
  (board, ic) => {
    const tests = new Map([...core.spots.keys()].map((ref) => [ref, offCopper(board, partsOf(board).get(ref)!)]));
    return (at, rotation) =>
      [...movedCore(core, ic, { at, rotation })].every(([ref, spot]) => tests.get(ref)!(spot.at, spot.rotation));
  };

/** By how much a converter's loop may be longer, in mm, for room for its small parts. */
const LONGER = 0.6;

/** What is left out of a converter's core, one after another, until there is room for it. */
const STAGES = ["nothing", "fed", "set", "small", "all"] as const;

class Placing {
  readonly #ops: SpotOp[] = [];
  readonly #notes: string[] = [];
  readonly #footprints: ReadonlyMap<string, FootprintInfo>;
  readonly #outline: Box | null;
  readonly #box: Box;
  /** The parts of the region's blocks, and those of them that this call is to place. */
  readonly #refs: string[];
  readonly #toPlace: Set<string>;
  readonly #done = new Set<string>();
  #knownWay: SupplyWay | undefined;
  #knownLoads: readonly HeavyLoad[] | undefined;
  /** The parts of a match that stand at its antenna, not in the row of the chip's. */
  #atAntenna: ReadonlyMap<string, string> = new Map();
  /** Only of parts given their place here is it known before the operations run. */
  readonly #planned = new Map<string, Spot>();

  private readonly board: BoardFile;
  private readonly layout: LayoutRecord;
  private readonly region: LayoutRegion;
  private readonly model: BoardModel;
  private readonly regionOf: ReadonlyMap<string, string>;
  private readonly offCopper: OffCopper | undefined;
  private readonly isolation: Isolation | null | undefined;
  private readonly also: readonly string[];

  /** `staying` has the parts that are left where the board has them. */
  constructor(
    {
      board,
      layout,
      region,
      model,
      regionOf,
      offCopper,
      isolation,
      also,
    }: Omit<Site, "facts" | "proposal" | "antennas" | "meant" | "tracks">,
    private readonly members: readonly BoardBlock[],
    private readonly shared: PlacementFacts,
    staying: ReadonlySet<string>,
    private readonly laid: LaidCores,
  ) {
    this.board = board;
    this.layout = layout;
    this.region = region;
    this.model = model;
    this.regionOf = regionOf;
    this.offCopper = offCopper;
    this.isolation = isolation;
    this.also = also;
    this.#footprints = partsOf(board);
    this.#outline = boardOutline(board).box;
    this.#box = fromBox(region.box);
    this.#refs = members.flatMap(({ refs }) => refs);
    this.#toPlace = new Set(this.#refs.filter((ref) => this.#footprints.has(ref) && !staying.has(ref)));
  }

  /**
   * Where the converters' cores go, each with its share of the region round it, or packed at one end; none where there
   * is no room for it whole. If that leaves room for more cores, the regulators that they feed stay out, then the
   * resistors that set something, then the small parts at the other pins, then the capacitors that only smooth.
   * `withEntry` puts what the supply passes on its way in before them: it would else find room only behind.
   */
  cores(loops: readonly HotLoop[], { pack = false, withEntry = false } = {}): Spots {
    const entry = withEntry ? this.#entry(loops) : NOWHERE;
    for (const [ref, spot] of entry) this.#plan(ref, spot);
    const start = this.#withPlanned();
    let most: Spots[] = [];
    for (const without of STAGES) {
      const placed = most.length < loops.length ? this.#coresIn(start, loops, pack, without) : [];
      if (placed.length > most.length) most = placed;
    }
    const cores = new Map(most.flatMap((core) => [...core]));
    if (entry.size > 0 && most.length < loops.length) {
      for (const ref of entry.keys()) this.#planned.delete(ref);
      const alone = this.cores(loops, { pack });
      if (alone.size > cores.size) return alone;
    }
    return new Map([...entry, ...cores]);
  }

  /**
   * Where parts go that have their order at a connector: the equal ones at its pins, else those in the supply's way.
   */
  inLine(): Spots {
    const row = this.#row();
    return row.size > 0 ? row : this.#entry([]);
  }

  /**
   * Where equal parts go that carry heavy lines of a connector beside the region; none where
   * there is no room for them so.
   */
  #row(): Spots {
    const parts = [...this.#toPlace].flatMap((ref) => {
      const part = this.#footprints.get(ref)!;
      const box = boxTaken(this.board, part);
      const lines = isIc(ref) || part.pads.length < 3 ? [] : this.#heavyLines(ref);
      const [to, ...more] = unique(lines.map(({ connector }) => connector));
      return box && to && more.length === 0 ? { part, box, lines, to } : [];
    });
    const rows = groupBy(parts, ({ part, to }) => `${part.libId} ${to.reference}`);
    const row = greatest([...rows.values()], ({ length }) => length) ?? [];
    const connector = row.length > 1 && boxTaken(this.board, row[0]!.to);
    const spots = connector && rowBehind(row, connector, this.#box);
    return spots && [...spots].every(([ref, spot]) => this.#isFree(ref, spot)) ? spots : new Map();
  }

  /**
   * Where what a supply passes on its way in goes, to a heavy load as far as that; none where there is no room for it
   * so.
   */
  #entry(loops: readonly HotLoop[]): Spots {
    const { t } = this.shared;
    const entry = this.#wayIn(loops);
    if (!entry) return NOWHERE;
    const { refs, source, last } = entry;
    const boxed = (part: FootprintInfo) => ({ part, box: boxTaken(this.board, part)! });
    const isSwitch = (ref: string) => !partIs(t, ref, isConnector) && this.#isAlone(ref);
    const switches = this.#loads.flatMap(({ from, ref }) => (from === last && isSwitch(ref) ? ref : []));
    for (const more of switches.length > 0 ? [unique(switches), []] : [[]]) {
      const way = [...refs, ...more];
      const spots = entrySpots({
        source: boxed(source),
        parts: way.map((ref) => boxed(this.#footprints.get(ref)!)),
        fed: this.#fedBy(entry, more),
        room: this.#box,
        blockers: inTheWay(this.board, refs[0]!, this.#toPlace, CORE_GAP),
        isGround: t.isGround,
      });
      if (spots.size > 0 && [...spots].every(([ref, spot]) => this.#isFree(ref, spot))) return spots;
    }
    return NOWHERE;
  }

  /**
   * Where it goes together with the chip that it leads to: with the room that this needs for its small parts, in the
   * order of preference, or with what a converter has beside it.
   */
  *wayWithChip(loops: readonly HotLoop[]): Generator<Spots> {
    const { t } = this.shared;
    const entry = this.#wayIn(loops);
    const chip = entry && isIc(entry.fed) && this.#waits(entry.fed) && this.#footprints.get(entry.fed);
    if (!chip || this.#keepsPlace(entry.fed) || chip.angle % 90 !== 0) return;
    const boxed = (part: FootprintInfo) => ({ part, box: boxTaken(this.board, part)! });
    const whole = loops.find(({ ic }) => ic === entry.fed);
    const core =
      whole && this.#laidOnce(this.board, ...this.#coreWithout("nothing", whole), { fits: goesInto(this.#box) });
    const pulls = this.pullsFor(entry.fed);
    const weight = sum(pulls.map(({ w }) => w));
    const fed = pulls.flatMap(({ pin, to, w }): Fed | [] => {
      const { net } = t.pinsOf.get(entry.fed)!.get(pin)!;
      return netsOf(t, entry.last).includes(net) ? [] : { ref: entry.fed, net, at: to, share: w / weight };
    });
    const rooms = whole ? (core ? [core.box] : []) : [...this.#roomBeside(entry.fed).flat(), boxed(chip).box];
    for (const box of rooms) {
      const spots = entrySpots({
        source: boxed(entry.source),
        parts: [...entry.refs.map((ref) => boxed(this.#footprints.get(ref)!)), { part: chip, box }],
        ...{ fed, room: this.#box, isGround: t.isGround },
        blockers: inTheWay(this.board, entry.refs[0]!, this.#toPlace, CORE_GAP),
      });
      const spot = spots.get(entry.fed);
      const all = core && spot ? new Map([...spots, ...movedCore(core, chip, spot)]) : spots;
      if (all.size > 0 && [...all].every(([ref, spot]) => this.#isFree(ref, spot))) yield all;
    }
  }

  /** Whether a part waits for its place with so few others at its pins that it needs no room round it. */
  #isAlone(ref: string): boolean {
    const { roles, decoupling } = this.shared;
    const serving = [
      ...roles.flatMap((each) => (each.anchor?.ref === ref ? each.ref : [])),
      ...decoupling.flatMap(({ pin, caps }) => (pin.ref === ref ? caps : [])),
    ];
    const waiting = unique(serving).filter((each) => this.#waits(each));
    return this.#waits(ref) && !this.#keepsPlace(ref) && waiting.length < FEW;
  }

  /**
   * Where a supply goes on to behind the last part on its way in: to heavy loads, some of them past `switches` in the
   * same row, and with the rest to the next part in its way.
   */
  #fedBy({ last, fed }: { last: string; fed: string }, switches: readonly string[]): Fed[] {
    const { t } = this.shared;
    const loads = this.#loads.flatMap(({ from, ref, rail, line, share }): Fed | [] => {
      if (from !== last) return [];
      const isHere = switches.includes(ref);
      const net = isHere ? line : rail;
      const end = t.on(net).find((pin) => (isHere ? pin.ref !== ref : pin.ref === ref) && this.#canAnchor(pin));
      const at = end ? this.#pointOf(end) : isHere ? null : this.#otherRegionOf(ref);
      return at ? { ref: isHere ? ref : last, net, at, share } : [];
    });
    const taken = sum(loads.map(({ share }) => share));
    const all = Math.max(1, taken);
    const out = pinsOfPart(t, fed).find(({ net }) => !t.isGround(net) && netsOf(t, last).includes(net))!;
    const next = this.#canAnchor(out) ? this.#pointOf(out) : (this.#otherRegionOf(fed) ?? centreOf(this.#box));
    return [
      ...loads.map((load) => ({ ...load, share: load.share / all })),
      ...(next ? [{ ref: last, net: out.net, at: next, share: 1 - taken / all }] : []),
    ];
  }

  /**
   * The parts that a supply passes between one that stands and the first chip or converter. None before a chip of the
   * region that stays: its own parts come first then, and these find their places on the way to it. In a region without
   * that chip, one alone finds its place by its pin.
   */
  #wayIn(loops: readonly HotLoop[] = []) {
    const chain = this.way.chain;
    const end = chain.findIndex((ref) => isIc(ref) || loops.some(({ refs }) => refs.has(ref)));
    const chip = chain[end];
    const isHere = chip !== undefined && this.#refs.includes(chip);
    if (isHere && (!this.#toPlace.has(chip) || this.#keepsPlace(chip) || this.board.text.length >= LARGE)) return;
    const way = end < 0 ? chain : chain.slice(0, end);
    const refs = this.way
      .inTurn([...this.#toPlace])
      .filter((ref) => way.includes(this.way.isClamp(ref) ? this.way.feederOf(ref)! : ref));
    const source = this.#footprints.get(chain[chain.indexOf(refs[0]!) - 1] ?? "");
    if (refs.length < (isHere ? 1 : 2) || !source || !this.#stands(source.reference)) return;
    const last = refs.findLast((ref) => chain.includes(ref))!;
    return { refs, source, last, fed: chain[chain.indexOf(last) + 1] ?? last };
  }

  /** A part's lines with wide tracks to connectors that stand. */
  #heavyLines(ref: string): (RowLine & { connector: FootprintInfo })[] {
    const { t } = this.shared;
    return pinsOfPart(t, ref).flatMap(({ pin, net }) => {
      const { width, clearance } = this.layout.classes.find(({ nets }) => nets.includes(net)) ?? {};
      if (!width || width < HEAVY || t.isGround(net) || isSupply(t, net)) return [];
      const ends = t.on(net).filter((end) => isConnector(t.parts.get(end.ref)!) && this.#stands(end.ref));
      return ends.flatMap((end) => {
        const connector = this.#footprints.get(end.ref)!;
        const to = connector.pads.find(({ number }) => number === end.pin);
        return to ? { pad: pin, to, room: width + 2 * (clearance ?? 0), connector } : [];
      });
    });
  }

  /** Whether a part would lie on the board, with its pads off the edge. */
  #isOnBoard(ref: string, spot: Spot): boolean {
    const part = this.#footprints.get(ref)!;
    const box = boxOfPart(withPart(this.board, ref, spot), ref)!;
    const offEdge = this.offCopper?.edge ?? this.offCopper;
    return boardTest(this.board, part)(box) && offEdge?.(this.board, part)(spot.at, spot.rotation) !== false;
  }

  /** Whether it would also be clear of what stands. */
  #isFree(ref: string, spot: Spot): boolean {
    const moved = withPart(this.board, ref, spot);
    const box = boxOfPart(moved, ref)!;
    return (
      this.#isOnBoard(ref, spot) &&
      !inTheWay(moved, ref, this.#toPlace, CORE_GAP).some((each) => overlaps(box, each.box, each.gap)) &&
      this.offCopper?.(this.board, this.#footprints.get(ref)!)(spot.at, spot.rotation) !== false
    );
  }

  /** Where small parts need their room: at a key part that stands, else where the lines of one that waits lead. */
  lead(): Point {
    const key = this.members[0]?.anchor;
    const part = key ? this.#footprints.get(key) : undefined;
    if (!key || !part) return [this.#box.x2, this.#box.y2];
    if (this.#stands(key)) return part.at;
    const pulls = this.pullsFor(key);
    const weight = sum(pulls.map(({ w }) => w));
    const mean = (axis: 0 | 1) => sum(pulls.map(({ to, w }) => to[axis] * w)) / weight;
    return weight > 0 ? [mean(0), mean(1)] : [this.#box.x2, this.#box.y2];
  }

  #coresIn(start: BoardFile, loops: readonly HotLoop[], pack: boolean, without: (typeof STAGES)[number]): Spots[] {
    this.#done.clear();
    for (const ref of this.#planned.keys()) this.#done.add(ref);
    let board = start;
    return loops.flatMap((whole) => {
      const core = this.#coreIn(board, ...this.#coreWithout(without, whole), pack);
      for (const [ref, spot] of core ?? []) {
        this.#done.add(ref);
        if (whole !== loops.at(-1)) board = withPart(board, ref, spot);
      }
      return core ?? [];
    });
  }

  #coreWithout(without: (typeof STAGES)[number], whole: HotLoop): [HotLoop, Small[]] {
    const more = [...(without === "all" ? [] : whole.smoothing), ...(without === "nothing" ? whole.fed : [])];
    const smoothing = more.filter(({ ref }) => this.#waits(ref));
    const small = without === "small" || without === "all" ? [] : this.#smallAt(whole, without !== "set");
    return [{ ...whole, smoothing }, small];
  }

  #coreIn(start: BoardFile, loop: HotLoop, small: readonly Small[], pack: boolean): Spots | undefined {
    const ic = this.#footprints.get(loop.ic);
    const others = [...loop.refs].filter((ref) => ref !== loop.ic);
    if (!ic || !others.every((ref) => this.#waits(ref))) return;
    const ignore = new Set(this.#waiting());
    if (!this.#waits(loop.ic) || this.#keepsPlace(loop.ic)) {
      ignore.delete(loop.ic);
      const beside = inTheWay(start, loop.ic, ignore, CORE_GAP);
      const core = this.#laidOnce(start, loop, small, { beside, room: this.#box });
      const spots = [...(core?.spots ?? [])].filter(([ref]) => ref !== loop.ic);
      return core && spots.every(([ref, spot]) => this.#isOnBoard(ref, spot)) ? new Map(spots) : undefined;
    }
    const board = ic.angle % 90 === 0 ? start : withPart(start, loop.ic, { at: ic.at, rotation: 0 });
    const wide = this.#laidOnce(board, loop, small, { fits: goesInto(this.#box) });
    const spots = wide && this.#spotsOf(board, loop, wide, pack);
    if (spots) return spots;
    // What stands in the region may leave room for another shape, which is worth no longer loop.
    const room = wide && freeRoom(this.#box, inTheWay(board, loop.ic, ignore, CORE_GAP));
    if (!room || areaOf(room) >= areaOf(this.#box)) return;
    const other = this.#laidOnce(board, loop, small, { fits: goesInto(room) }, room);
    return other && other.length < wide.length + LONGER ? this.#spotsOf(board, loop, other, pack) : undefined;
  }

  /** Where a core's parts go when it finds room as one piece. */
  #spotsOf(board: BoardFile, loop: HotLoop, core: Core, pack: boolean): Spots | undefined {
    const ignore = new Set(this.#waiting());
    const share = areaOf(this.#box) / sum(this.#refs.map((ref) => areaOfPart(board, ref)));
    const own = new Set(this.members.find(({ refs }) => refs.includes(loop.ic))!.refs);
    const channel = { gap: rule("LW-517").params.channel, own };
    const pulls = this.pullsFor(loop.ic);
    for (const offCopper of yielding(this.offCopper).map((off) => off && coreTest(off, core)))
      for (const part of pack ? [0] : [1, 0.5, 0]) {
        const company = grow(core.box, marginFor(core.box, 1 + part * (share - 1)));
        const options = { ignore, company, offCopper, ...(pack && { pack: [this.#box.x2, this.#box.y2] as Point }) };
        const spot =
          spotFor(board, loop.ic, this.#box, pulls, { ...options, channel }) ??
          spotFor(board, loop.ic, this.#box, pulls, options);
        if (spot) return movedCore(core, board.footprint(loop.ic)!, spot);
      }
    return;
  }

  /** The search takes a second, and the same parts come up again in later stages and plans. */
  #laidOnce(board: BoardFile, loop: HotLoop, small: readonly Small[], bounds: Bounds, room?: Box): Core | null {
    const refs = [loop.ic, ...[...loop.smoothing, ...small].map(({ ref }) => ref)];
    const key = JSON.stringify([refs, bounds.beside, room]);
    if (!this.laid.has(key)) this.laid.set(key, coreOf(board, loop, small, bounds));
    return this.laid.get(key)!;
  }

  /** The small parts that a converter's pins need beside them, but for those of its hot loop. */
  #smallAt({ ic, refs, smoothing }: HotLoop, withSetting: boolean): Small[] {
    const { t, roles, decoupling } = this.shared;
    const serving = (role: PassiveRole["role"]) =>
      roles.flatMap((each) =>
        each.role === role && each.anchor?.ref === ic
          ? { ref: each.ref, pin: each.anchor.pin, quiet: role === "feedback" }
          : [],
      );
    const beside = decoupling.flatMap(({ pin, caps }) =>
      pin.ref === ic ? caps.map((ref) => ({ ref, pin: pin.pin, quiet: false })) : [],
    );
    const isOnRail = ({ pin }: Small) => isSupply(t, t.pinsOf.get(ic)!.get(pin)!.net);
    const steadying = [...serving("filter"), ...serving("bulk")].filter(
      (each) => partIs(t, each.ref, isCap) && isOnRail(each),
    );
    const setting = (role: "filter" | "pull"): Small[] =>
      roles.flatMap((each) =>
        withSetting && each.role === role && each.anchor?.ref === ic && !isUnhurried(t, each)
          ? { ref: each.ref, pin: each.anchor.pin, quiet: false, last: role === "pull" }
          : [],
      );
    // What leads on from such a pin, as a compensation's resistor to its capacitor, is as sensitive as what ends there.
    const compensating = serving("series").flatMap((each) =>
      fnMatches(t.pinsOf.get(ic)!.get(each.pin)!.node, ANALOG_PIN) ? { ...each, quiet: true } : [],
    );
    // Its track would else lead the switch node round the converter, past the feedback.
    const atNode = serving("series").filter((each) => isSwitchPin(t, t.pinsOf.get(ic)!.get(each.pin)!));
    return [
      ...serving("bootstrap"),
      ...beside,
      ...steadying,
      // A soft start's capacitor has but one way to its pin, and the divider beside it stands as well round the corner.
      ...setting("filter").filter((each) => !isOnRail(each)),
      ...serving("feedback"),
      ...compensating,
      ...atNode,
      ...setting("pull"),
    ].filter(({ ref }) => this.#waits(ref) && !refs.has(ref) && !smoothing.some((each) => each.ref === ref));
  }

  #isLarger(ref: string, than: string): boolean {
    const area = (each: string) => (this.#footprints.has(each) ? areaOfPart(this.board, each) : 0);
    return area(ref) > area(than);
  }

  /**
   * Whether it is the region's key part that somebody put inside for the others to follow. Where most of them lie
   * inside too, the block was placed before, and is placed anew.
   */
  #keepsPlace(ref: string): boolean {
    const isInside = (each: string) => boxHolds(this.#box, this.#footprints.get(each)!.at);
    const others = [...this.#toPlace].filter((each) => each !== ref);
    const inside = others.filter(isInside).length;
    const isKey = ref === this.members[0]!.anchor && !this.also.includes(ref);
    return isKey && isInside(ref) && inside <= others.length / 2;
  }

  /** The headers that wait for their places, each with its chip. */
  headers(): [ref: string, chip: string][] {
    return this.#refs.filter(isIc).flatMap((chip) => this.#headersOf(chip).map((ref): [string, string] => [ref, chip]));
  }

  /** `settled` has the parts whose places are known beforehand. Headers come before what is in no hurry, or last. */
  run(settled: Spots = new Map(), headersFirst = false): Placed {
    const notes = this.#notes;
    for (const [ref, spot] of settled) this.#put(ref, spot);
    const entry = this.#wayIn();
    const left = entry?.refs.filter((ref) => this.#waits(ref)) ?? [];
    if (left.length > 1)
      notes.push(
        `Placed one by one, not in a row from ${entry!.source.reference} to ${entry!.fed} as the supply passes them: ${left.join(", ")}. See where they stand.`,
      );
    for (const ref of this.#refs)
      if (!this.#footprints.has(ref)) notes.push(`${ref} is not on the board; sync brings it.`);
    // What the plan gives to a chip's pin goes there.
    const given = this.shared.roles.flatMap(({ ref, planned, anchor }) =>
      planned && anchor && isIc(anchor.ref) ? ref : [],
    );
    const isHere = (ref: string) => !given.includes(ref) && (this.#waits(ref) || this.#stands(ref));
    const hanging = hangingGroups(this.shared.t)
      .filter(({ at }) => this.#refs.includes(at.ref))
      .map(({ at, refs }) => ({ at, refs: refs.filter(isHere) }));
    const apart = new Set(hanging.flatMap(({ refs }) => refs));
    for (const whole of this.members) {
      const block = { ...whole, refs: whole.refs.filter((ref) => !apart.has(ref)) };
      const { anchor } = block;
      if (anchor !== null && !apart.has(anchor)) {
        if (this.#waits(anchor)) this.#placeKey(anchor, whole);
        this.#placeLine(anchor);
      }
      this.#placeServing(block, headersFirst);
      const tie = (ref: string) => this.model.ties.get(ref) ?? 0;
      for (const ref of sortedNames(block.refs).sort((a, b) => tie(b) - tie(a))) this.#emit(ref);
    }
    // The largest finds room near its pin only as long as there is some.
    const room = ({ refs }: Hanging) => sum(refs.map((ref) => areaOfPart(this.board, ref)));
    for (const group of hanging.toSorted((a, b) => room(b) - room(a))) this.#placeHanging(group);
    return { ops: this.#ops, notes };
  }

  #placeKey(ref: string, block: BoardBlock): void {
    const name = regionName(this.region);
    const row = this.#rowFor(ref);
    const pulls = row ? this.#pullsPast(row, ref) : this.pullsFor(ref);
    // Between a chip and its antenna runs their own line alone.
    const fed = row ? this.shared.t.on(row.end.net).map((pin) => pin.ref) : [];
    const own = sortedNames(unique([...block.refs, ...guardsOf(this.shared.t, this.shared.roles, ref), ...fed]));
    if (this.#keepsPlace(ref)) {
      this.#done.add(ref);
      this.#notes.push(`${ref} stays where it is, inside ${name}; also: [refs] has it placed anew.`);
      return;
    }
    // Where a search places what comes before it, its own has to wait for that.
    const isFirst =
      this.#ops.length === 0 || (ref === this.members[0]!.anchor && this.#ops.length === this.#planned.size);
    if (!isFirst) {
      this.#searchForKey(ref, pulls, own);
      return;
    }
    const { spot, hasChannel } = this.#spotForKey(ref, pulls, own, row);
    if (!spot && this.#ops.length > 0) {
      // It may go closer to the others.
      this.#searchForKey(ref, pulls, own);
      return;
    }
    if (!spot) {
      const { x1, y1, x2, y2 } = this.#box;
      const size = [x2 - x1, y2 - y1].map((side) => Number(side.toFixed(1))).join(" × ");
      this.#notes.push(`${ref} has no room in ${name} (${size} mm); place it by hand or give the region more room.`);
      return;
    }
    if (row && this.#atAntenna.size === 0) {
      this.#atAntenna = this.#partedFrom(row, ref, spot);
      if (this.#atAntenna.size > 0) {
        this.#placeKey(ref, block);
        return;
      }
    }
    if (!hasChannel)
      this.#notes.push(
        `${ref} has no room in ${name} ${rule("LW-517").params.channel} mm clear of the other blocks' parts (LW-517); placed closer.`,
      );
    this.#put(ref, spot);
  }

  /**
   * A key part's place among those that have theirs, clear of other blocks' parts where there is room for a channel.
   */
  #spotForKey(
    ref: string,
    pulls: readonly Pull[],
    own: readonly string[],
    row: LineRow | null,
  ): { spot: PartSpot | null; hasChannel: boolean } {
    const board = this.#withPlanned();
    const box = this.#box;
    const ignore = new Set(this.#waiting());
    const channel = { gap: rule("LW-517").params.channel, own: new Set(own) };
    const straight = pulls.filter((pull) => pull.straight);
    const feed = row || straight.length === 1 ? straight.at(-1) : undefined;
    const withRow = (room: Box) => (row ? boxOf([room, row.box].flatMap(boxCorners)) : room);
    const rooms = this.#roomBeside(ref).map((boxes) => boxes.map(withRow));
    const spotWith = (more: Pick<SpotOptions, "channel" | "offCopper">) => {
      const tight =
        (row && spotFor(board, ref, box, pulls, { ignore, ...more, company: row.box })) ??
        spotFor(board, ref, box, pulls, { ignore, ...more });
      // Its lines turn it as they would without its small parts, unless there is less room for those then. An
      // antenna's feed turns it even so.
      if (!tight) return null;
      // Where it can't run straight anyway, the small parts count.
      const aside = feed ? this.#asideOf(feed, ref, tight) : 0;
      const isAside = (spot: PartSpot) =>
        feed !== undefined && aside <= FEED && this.#asideOf(feed, ref, spot) > aside + NEARER;
      const isAway = (spot: PartSpot) =>
        row !== null && this.#leftFrom(row, ref, spot) > this.#leftFrom(row, ref, tight) + FEED;
      const unlessAway = (spot: PartSpot | null) => (spot && (isAside(spot) || isAway(spot)) ? null : spot);
      const spotIn = (rooms: readonly Box[], rotation?: number) =>
        rooms.reduce<PartSpot | null>(
          (spot, company) =>
            spot ?? unlessAway(spotFor(board, ref, box, pulls, { ignore, ...more, company, rotation })),
          null,
        );
      // A pair that would have to go round its chip costs more than small parts that find their places farther off.
      const isTurned = this.#hasPair(pulls, ref);
      const roomy = rooms.reduce<PartSpot | null>(
        (spot, each) => spot ?? spotIn(each, tight.rotation) ?? (isTurned ? null : spotIn(each)),
        null,
      );
      return roomy ?? tight;
    };
    const { offCopper } = this;
    const wishes = yielding(offCopper).flatMap((off) => [{ offCopper: off, channel }, { offCopper: off }]);
    for (const wish of wishes) {
      const spot = spotWith(wish);
      if (spot) return { spot, hasChannel: "channel" in wish };
    }
    return { spot: null, hasChannel: false };
  }

  #searchForKey(ref: string, pulls: readonly Pull[], own: string[]): void {
    // What its lines lead to elsewhere says where a chip goes, and a socket hangs on the chip.
    const isHanging = pulls.length === 0 || partIs(this.shared.t, ref, isConnector);
    const lines = isHanging ? this.#linesHere(ref) : [];
    const others = pulls.filter(({ pin }) => !lines.some((line) => line.pin === pin));
    this.#add({
      ...{ op: "place_in", ref, pulls: [...others, ...lines], channel: { gap: rule("LW-517").params.channel, own } },
      ...(lines.length > 0 && { offLines: true }),
    });
  }

  /** The board with the parts that have been given their places here. */
  #withPlanned(): BoardFile {
    return [...this.#planned].reduce((board, [ref, spot]) => withPart(board, ref, spot), this.board);
  }

  #rowAt(board: BoardFile, ref: string, form?: RowForm): LineRow | null {
    return lineRow(board, this.shared.t, ref, (each) => this.#waits(each) && !this.#atAntenna.has(each), form);
  }

  /** The row in front of a chip that is to be placed, in the first form for which there is room towards the antenna. */
  #rowFor(ref: string): LineRow | null {
    const rows = ROW_FORMS.flatMap((form) => this.#rowAt(this.board, ref, form) ?? []);
    const left = (row: LineRow) => {
      const options = { ignore: new Set(this.#waiting()), company: row.box };
      const spot = spotFor(this.board, ref, this.#box, this.#pullsPast(row, ref), options);
      return spot ? this.#leftFrom(row, ref, spot) : Number.POSITIVE_INFINITY;
    };
    return firstNear(rows, left) ?? null;
  }

  /** How far a line straight out of a part at a place would pass what it leads to. */
  #asideOf({ pin, from, to }: Pull, ref: string, { at, rotation }: Spot): number {
    const part = this.#footprints.get(ref)!;
    const pad = part.pads.find(({ number }) => number === pin);
    if (!pad) return 0;
    const angle = rotation - part.angle;
    const [x, y] = turn(offset(part.at, from ?? pad.at), angle);
    const out = turn(OUTWARDS[sideOfPad(part, pad)], angle);
    return Math.abs((at[0] + x - to[0]) * out[1] - (at[1] + y - to[1]) * out[0]);
  }

  /** How far a row ends from its antenna, with its chip at a place. */
  #leftFrom({ end }: LineRow, ref: string, { at, rotation }: Spot): number {
    const part = this.#footprints.get(ref)!;
    const [x, y] = turn(offset(part.at, end.at), rotation - part.angle);
    return this.#gapToAntenna({ net: end.net, at: [at[0] + x, at[1] + y] });
  }

  /** How far a line that ends at a point still has to go to its antenna; 0 where that has no place yet. */
  #gapToAntenna({ net, at }: LineRow["end"]): number {
    const antenna = this.shared.t.on(net).find((pin) => this.#stands(pin.ref));
    // The pad of a socket at the edge is 5 mm long.
    const pad = antenna && this.#footprints.get(antenna.ref)!.pads.find(({ number }) => number === antenna.pin);
    return pad ? rectGap(boxOf([at]), padExtent(pad)) : 0;
  }

  /** Of a row that ends far from its antenna, what stands there instead; none of one with a single match. */
  #partedFrom(row: LineRow, ref: string, spot: Spot): ReadonlyMap<string, string> {
    const left = this.#leftFrom(row, ref, spot);
    const match = left > FEED ? antennasMatch(this.shared.t, row) : new Map<string, string>();
    return match.size < row.parts.size || left > FEED_ALONE ? match : new Map();
  }

  /** Stands the match of a radio's line in front of its chip, as far as there is room. */
  #placeLine(ref: string): void {
    if (this.#waits(ref) || !(this.#planned.has(ref) || this.#stands(ref))) return;
    const { t } = this.shared;
    if (this.#atAntenna.size === 0 && !this.#rowAt(this.board, ref)) return;
    const board = this.#withPlanned();
    const isFree = boardTest(board, partsOf(board).get(ref)!);
    const blockers = inTheWay(board, ref, new Set(this.#waiting()), CORE_GAP);
    const isBarred = ([ref, { box, spot }]: [string, Standing]) =>
      !isFree(box) ||
      blockers.some((each) => overlaps(box, each.box, each.gap)) ||
      this.offCopper?.(board, partsOf(board).get(ref)!)(spot.at, spot.rotation) === false;
    const rows = ROW_FORMS.flatMap((form) => {
      const row = this.#rowAt(board, ref, form);
      const parts = [...(row?.parts ?? [])];
      const barred = parts.findIndex(isBarred);
      return row ? { end: row.end, parts: barred < 0 ? parts : parts.slice(0, barred) } : [];
    });
    const most = Math.max(...rows.map(({ parts }) => parts.length));
    const whole = rows.filter(({ parts }) => parts.length === most);
    const row = firstNear(whole, ({ end }) => this.#gapToAntenna(end));
    for (const [each, { spot }] of row?.parts ?? []) this.#put(each, spot);
    for (const [each, net] of this.#atAntenna) {
      const isMatched = ({ ref }: NetPin) => this.#atAntenna.has(ref) && this.#done.has(ref);
      this.#emit(each, t.on(net).find((pin) => this.#stands(pin.ref)) ?? t.on(net).find(isMatched));
    }
  }

  /** The chip's pulls, with its radio line drawn to the antenna where the row of its parts ends. */
  #pullsPast({ pins, end }: LineRow, ref: string): Pull[] {
    const pulls = this.pullsFor(ref);
    const nets = [end.net, ...this.#atAntenna.values()];
    const ends = nets.flatMap(this.shared.t.on).filter((pin) => !this.#waits(pin.ref));
    const points = ends.map((pin) => (this.#stands(pin.ref) ? this.#pointOf(pin) : this.#otherRegionOf(pin.ref)));
    const to = points.find((point) => point !== null);
    if (!to) return pulls;
    const others = pulls.filter(({ pin }) => !pins.includes(pin));
    const w = WEIGHT.rf + sum(others.map((pull) => pull.w));
    return [...others, { pin: pins[0]!, from: end.at, to, w, straight: true }];
  }

  /**
   * The key part with room for its small parts: on all sides, else only where they must be close to their pins; first
   * with a second row of them there, then without.
   */
  #roomBeside(ref: string): Box[][] {
    const { t, roles, decoupling } = this.shared;
    const part = this.#footprints.get(ref)!;
    const taken = boxTaken(this.board, part);
    if (!taken) return [];
    const served = [
      ...decoupling.flatMap(({ pin, caps }) => (caps.length > 0 ? pin : [])),
      // A charger's output has no other capacitor than its large one.
      ...roles.flatMap(({ role, anchor }) => (role === "bulk" && anchor ? anchor : [])),
    ];
    const isServed = ({ pin }: NetPin) => served.some((each) => each.ref === ref && each.pin === pin);
    const isClocked = ({ net }: NetPin) =>
      !t.isGround(net) && !isSupply(t, net) && t.on(net).some((other) => isCrystal(other.ref));
    const sidesOf = (isClose: (pin: NetPin) => boolean) => {
      const close = pinsOfPart(t, ref).flatMap((pin) => (isClose(pin) ? pin.pin : []));
      return part.pads.flatMap((pad) => (close.includes(pad.number) ? sideOfPad(part, pad) : []));
    };
    const clocked = sidesOf(isClocked);
    const forClock = Math.max(
      0,
      ...pinsOfPart(t, ref)
        .filter(isClocked)
        .flatMap((pin) => this.#crystalDepth(pin)),
    );
    const withRoom = (sides: readonly EdgeSide[], everywhere: number, there: number): Box => {
      const margin = (side: EdgeSide) =>
        sides.includes(side) ? Math.max(there, clocked.includes(side) ? forClock : 0) : everywhere;
      const { x1, y1, x2, y2 } = taken;
      return { x1: x1 - margin("left"), y1: y1 - margin("top"), x2: x2 + margin("right"), y2: y2 + margin("bottom") };
    };
    const deep = BESIDE + BEHIND;
    // Another IC needs what is left in one piece, but an antenna's feed begins with its match.
    if (this.members.some(({ anchor }) => anchor !== null && anchor !== ref && isIc(anchor))) {
      const fed = sidesOf((pin) => this.#isFeed(pin.net));
      return fed.length > 0 ? [[withRoom(fed, 0, deep)], [withRoom(fed, 0, BESIDE)]] : [];
    }
    const sides = sidesOf((pin) => isServed(pin) || isClocked(pin) || this.#isFeed(pin.net));
    return [deep, BESIDE].map((there) => [withRoom(sides, BESIDE, there), withRoom(sides, 0, there)]);
  }

  /** The room that the crystal on a pin's net needs beside its chip, as it stands there with its longer side. */
  #crystalDepth({ net }: NetPin): number[] {
    return this.shared.t.on(net).flatMap(({ ref }) => {
      const part = isCrystal(ref) && this.#footprints.get(ref);
      const box = part && boxTaken(this.board, part);
      return box ? Math.min(box.x2 - box.x1, box.y2 - box.y1) + ROUND_CRYSTAL : [];
    });
  }

  #isFeed(net: string): boolean {
    return this.shared.rows.some(({ kind, nets }) => kind === "rf" && nets.includes(net));
  }

  #put(ref: string, spot: Spot): void {
    this.#ops.push(placeOp(ref, spot));
    this.#plan(ref, spot);
  }

  #plan(ref: string, spot: Spot): void {
    this.#planned.set(ref, spot);
    this.#done.add(ref);
  }

  /** The parts that serve a pin, those first whose distance matters most. */
  #placeServing({ refs }: BoardBlock, headersFirst: boolean): void {
    const { t, roles, decoupling } = this.shared;
    const own = new Set(refs);
    const those = (is: (part: Told) => boolean) => sortedNames(refs).filter((ref) => partIs(t, ref, is));
    const serving = (...wanted: PassiveRole["role"][]) =>
      roles.filter(({ ref, role }) => own.has(ref) && wanted.includes(role)).sort((a, b) => naturalOrder(a.ref, b.ref));
    const place = (parts: readonly PassiveRole[]) => {
      for (const { ref, anchor } of parts) this.#emit(ref, anchor);
    };
    const atAnchors = (role: PassiveRole["role"]) => place(serving(role));
    const atIcPin = (ref: string, fits: (pin: NetPin) => boolean) => {
      const pin = pinsOfPart(t, ref)
        .flatMap(({ net }) => t.on(net))
        .find((other) => other.ref !== ref && isIc(other.ref) && fits(other));
      if (pin) this.#emit(ref, pin);
    };
    // a diode's value, 1N5819, reads like a capacitor's
    const capacity = (ref: string) => (partIs(t, ref, isCap) && farads(t.parts.get(ref)?.value ?? "")) || 1;
    /** A capacitor that is larger than its IC would take the room beside several pins, so the small parts go first. */
    const large: [ref: string, anchor: PinRef][] = [];
    const placeCapacitor = (ref: string, anchor: PinRef | null) => {
      if (anchor && partIs(t, ref, isCap) && this.#isLarger(ref, anchor.ref)) large.push([ref, anchor]);
      else this.#emit(ref, anchor);
    };

    for (const ref of those(isCoil)) atIcPin(ref, (pin) => isSwitchPin(t, pin));
    for (const { ref, anchor } of serving("hot-loop").sort((a, b) => capacity(a.ref) - capacity(b.ref)))
      placeCapacitor(ref, anchor);
    atAnchors("bootstrap");
    // An RF line's match stands in the line's way, before what serves the pins beside it.
    const inMatch = (role: PassiveRole["role"]) =>
      [...matchParts(t).keys()].flatMap((ref) => serving(role).find((each) => each.ref === ref) ?? []);
    const isAtChip = ({ anchor }: PassiveRole) => anchor !== null && isIc(anchor.ref);
    place([...inMatch("series"), ...inMatch("filter").filter(isAtChip)]);
    // A coil that feeds the line from a supply of its chip hangs on it there, before that
    // supply's capacitors take the place.
    const isOnFeed = ({ ref }: PassiveRole) => netsOf(t, ref).some((net) => this.#isFeed(net));
    place(serving("series").filter((each) => partIs(t, each.ref, isCoil) && isOnFeed(each)));
    // A crystal's lines must be short and go past nothing. What stands in them comes before it.
    const isLine = ({ net }: NetPin) => !t.isGround(net) && !isSupply(t, net);
    const isClock = (pin: NetPin) => isLine(pin) && t.on(pin.net).some(({ ref }) => isCrystal(ref));
    for (const ref of those((part) => isCoil(part) || isRes(part)))
      if (pinsOfPart(t, ref).some(isClock)) atIcPin(ref, (pin) => isLine(pin) && !isClock(pin));
    // A crystal's case is on ground and an oscillator is on a rail, as every IC is.
    for (const ref of sortedNames(refs).filter(isCrystal)) atIcPin(ref, isLine);
    const supplied = decoupling
      .filter(({ pin }) => own.has(pin.ref))
      .map(({ pin, net, caps }) => ({ pin, net, caps: sortedNames(caps).sort((a, b) => capacity(a) - capacity(b)) }));
    for (const [i, { pin, net, caps }] of supplied.entries()) {
      const sharer = supplied.slice(0, i).find((each) => each.caps[0] === caps[0]);
      const [larger] =
        sharer && this.#isFar(pin, sharer.pin)
          ? serving("bulk").filter((each) => each.net === net && each.anchor?.ref === pin.ref && this.#waits(each.ref))
          : [];
      const first = larger?.ref ?? caps[0];
      if (first) placeCapacitor(first, pin);
    }
    for (const ref of sortedNames(refs)) {
      const pin = pumpedPin(t, ref);
      if (pin) this.#emit(ref, pin);
    }
    place(inMatch("filter"));
    // A pin with nothing but capacitors is the output of its chip's own regulator: a crystal's can stand farther off.
    const isOwn = ({ net, anchor }: PassiveRole) =>
      net !== null &&
      t.on(net).every(({ ref }) => ref === anchor?.ref || partIs(t, ref, isCap) || partIs(t, ref, isCoil));
    place(serving("filter").filter(isOwn));
    place(serving("series").filter(({ ref }) => partIs(t, ref, isCoil)));
    atAnchors("crystal-load");
    for (const { ref, anchor } of serving("feedback")) if (anchor) this.#emit(ref, anchor, this.#quietSide(anchor));
    // What filters a pin's own supply goes behind its capacitor, before other parts take that place.
    const isFiltered = (net: string) => t.on(net).length <= WIDE && supplied.some((each) => each.net === net);
    for (const ref of those(isInductor)) if (pinsOfPart(t, ref).some(({ net }) => isFiltered(net))) this.#emit(ref);
    for (const [ref, anchor] of large.splice(0)) this.#emit(ref, anchor);
    // A pin's further capacitors can stand back.
    for (const { pin, caps } of supplied) for (const ref of caps) placeCapacitor(ref, pin);
    place(serving("filter").filter((each) => isAtChip(each) && !isUnhurried(t, each)));
    for (const { ref, anchor, beside, net } of serving("decoupling", "bulk")) {
      const pin =
        anchor ??
        t.on(net ?? "").find((p) => p.ref === beside && own.has(p.ref)) ??
        t.supplyPins.find((p) => own.has(p.ref) && t.pinsOf.get(p.ref)?.get(p.pin)?.net === net);
      if (pin) placeCapacitor(ref, pin);
    }
    // A supply's way, with what clamps it, comes before what only holds a level beside it.
    for (const ref of this.way.inTurn(refs)) this.#emit(ref);
    for (const ref of sortedNames(refs)) {
      const pin = freewheelPin(t, ref);
      if (pin) this.#emit(ref, pin);
    }
    for (const header of headersFirst ? refs.filter(isIc).flatMap((ref) => this.#headersOf(ref)) : [])
      this.#add({ op: "place_in", ref: header, pulls: this.#linesHere(header), ...this.#offChips(), offLines: true });
    for (const role of LATER)
      for (const each of serving(role)) {
        const half = this.#otherHalf(each);
        // One that serves nothing here follows the parts whose line it measures.
        if (!half && !each.anchor && role === "pull") continue;
        if (half || !isUnhurried(t, each) || !this.#placeOff(each)) this.#emit(each.ref, half ?? each.anchor);
      }
    for (const [ref, anchor] of large) this.#emit(ref, anchor);
  }

  /** The headers of a chip that wait for their places. */
  #headersOf(chip: string): string[] {
    return [...this.#toPlace].filter((ref) => this.#waits(ref) && headerLines(this.shared.t, ref, chip).length > 0);
  }

  /** What hangs on a chip by one signal stands together, and leaves the chip's pins their ways out. */
  #placeHanging({ at, refs }: Hanging): void {
    const { t } = this.shared;
    // Of equal ones, that at the chip's line: the next would else stand between it and the chip.
    const isFirst = (ref: string) => Number(leadsOf(t, ref).includes(at.net));
    const key = greatest(
      refs.toSorted((a, b) => isFirst(b) - isFirst(a)),
      (ref) => areaOfPart(this.board, ref),
    );
    if (key !== undefined && this.#canAnchor(at) && refs.every((ref) => this.#waits(ref))) {
      const lines = leadsOf(t, key);
      const line = lines.includes(at.net) ? at.net : lines[0];
      const { pin } = pinsOfPart(t, key).find(({ net }) => net === line)!;
      this.#add({
        op: "place_in",
        ref: key,
        gap: AIR,
        pulls: [{ pin, to: `${at.ref}.${at.pin}`, w: 1 }],
        ...this.#offChips(),
        offLines: true,
      });
    }
    // The others follow from those that have their places.
    const met = refs.filter((ref) => !this.#waits(ref));
    for (const ref of met)
      for (const next of refs) {
        const pin = pinsOfPart(t, ref).find(({ net }) => leadsOf(t, next).includes(net));
        if (!pin || !this.#waits(next)) continue;
        this.#emit(next, pin);
        met.push(next);
      }
    for (const ref of refs) this.#emit(ref);
  }

  /**
   * Places a part a way off its pin where that is one of many at a fine pitch, which need their
   * ways out; tells whether it is.
   */
  #placeOff({ ref, role, anchor: served }: PassiveRole): boolean {
    // A button's capacitor serves no pin of its own.
    const anchor = served ?? this.#partner(ref, false);
    const chip = anchor && isIc(anchor.ref) && this.#footprints.get(anchor.ref);
    if (!chip || !isFine(chip) || !this.#waits(ref)) return false;
    this.#emit(anchor.ref);
    const { t } = this.shared;
    const net = t.pinsOf.get(anchor.ref)?.get(anchor.pin)?.net;
    const own = pinsOfPart(t, ref).find((pin) => pin.net === net);
    if (!own || !this.#canAnchor(anchor)) return false;
    const pulls: PlaceInOp["pulls"] = [{ pin: own.pin, to: `${anchor.ref}.${anchor.pin}`, w: 1 }];
    // A pull does as well anywhere along its line.
    const ends = role === "pull" ? this.#otherEnds(own.net, [ref, anchor.ref]) : [];
    for (const to of ends) pulls.push({ pin: own.pin, to, w: ALONG / ends.length });
    this.#add({ op: "place_in", ref, gap: AIR, pulls, ...this.#offChips(), offLines: true });
    return true;
  }

  /** Where a line leads besides some parts. */
  #otherEnds(net: string, but: readonly string[]): Point[] {
    const others = this.shared.t.on(net).filter(({ ref }) => !but.includes(ref));
    return others.flatMap((pin) => {
      const to = this.#stands(pin.ref) ? this.#pointOf(pin) : this.#otherRegionOf(pin.ref);
      return to ? [to] : [];
    });
  }

  /** Keeps a part as far off the region's chips as off other blocks. */
  #offChips(): Pick<PlaceInOp, "channel"> {
    const isKey = (ref: string) => isIc(ref) || this.members.some(({ anchor }) => anchor === ref);
    return { channel: { gap: rule("LW-517").params.channel, own: this.#refs.filter((ref) => !isKey(ref)) } };
  }

  /** Of a divider's second resistor, the first one's pin that they share. */
  #otherHalf({ ref, role, net, anchor }: PassiveRole): PinRef | undefined {
    const { t, roles } = this.shared;
    if (role !== "pull" || !anchor) return;
    const first = roles.find(
      (each) => each.ref !== ref && each.role === role && each.net === net && this.#done.has(each.ref),
    );
    return first && pinsOfPart(t, first.ref).find((pin) => pin.net === net);
  }

  /** Whether two pins are too far from each other to share a capacitor. */
  #isFar(pin: PinRef, other: PinRef): boolean {
    const [a, b] = [this.#pointOf(pin), this.#pointOf(other)];
    return a !== null && b !== null && distance(a, b) > rule("LW-503").params.pass;
  }

  /** The side of a feedback pin that faces away from its IC's switch node. */
  #quietSide(feedback: PinRef): Compass | undefined {
    const { t } = this.shared;
    const switching = pinsOfPart(t, feedback.ref).find((pin) => isSwitchPin(t, pin));
    const [from, to] = [switching && this.#pointOf(switching), this.#pointOf(feedback)];
    return from && to ? away(from, to) : undefined;
  }

  /** Places a part by the pin that it serves, else by its strongest partner, else anywhere in the region. */
  #emit(ref: string, pin?: PinRef | null, side?: Compass): void {
    if (!this.#waits(ref)) return;
    const { t } = this.shared;
    const served = pin ?? coilPin(t, ref);
    // What it serves comes first: a block may hold several ICs, transistors and relays.
    const isPlanned = this.shared.roles.some((each) => each.ref === ref && each.planned);
    if (
      served &&
      served.ref !== ref &&
      (isPlanned || isIc(served.ref) || prefixOf(served.ref) === "Q" || partIs(t, served.ref, isRelay))
    )
      this.#emit(served.ref);
    const kept = served && this.#canAnchor(served) ? served : undefined;
    const anchor = kept ?? this.#feedingPin(ref) ?? this.#partner(ref, false) ?? this.#partner(ref, true);
    if (anchor)
      this.#add({
        ...{ op: "place_near", ref, anchor: `${anchor.ref}.${anchor.pin}` },
        ...(kept && side && { side }),
        ...(kept &&
          pinsAcross(t, ref)?.some((each) => each.ref === kept.ref && each.pin === kept.pin) && { both: true }),
        ...this.#gapOf(ref),
      });
    else this.#add({ op: "place_in", ref, gap: AIR, pulls: this.pullsFor(ref) });
  }

  /**
   * What a part keeps from others where there is room; one that must be as near to its pin as it goes has the usual
   * gap.
   */
  #gapOf(ref: string): { gap?: number } {
    if (isCrystal(ref)) return { gap: ROUND_CRYSTAL };
    if (pumpedPin(this.shared.t, ref)) return { gap: FOR_VIA };
    return this.#isHurried(ref) ? {} : { gap: AIR };
  }

  #isHurried(ref: string): boolean {
    const { t, roles } = this.shared;
    return (
      partIs(t, ref, isCoil) ||
      matchParts(t).has(ref) ||
      roles.some(
        (each) =>
          each.ref === ref && (HURRIED.includes(each.role) || (each.role === "filter" && !isUnhurried(t, each))),
      )
    );
  }

  /**
   * Where the supply comes from to a fuse or a diode in its way, which stands on that side of the block; where it goes
   * on, as long as what feeds the block has no place.
   */
  #feedingPin(ref: string): NetPin | undefined {
    const feeder = isIc(ref) ? undefined : this.way.feederOf(ref);
    if (feeder === undefined) return;
    if (!this.way.isClamp(ref) && !this.#isFed(ref)) return this.#fedPin(ref);
    this.#emit(feeder);
    const { t } = this.shared;
    const pin = pinsOfPart(t, ref)
      .flatMap(({ net }) => (t.isGround(net) ? [] : t.on(net)))
      .find((each) => each.ref === feeder && this.#canAnchor(each));
    // What clamps the line comes before the next part in its way, or its track would run back.
    if (pin && !this.way.isClamp(ref))
      for (const other of t.on(pin.net)) if (this.way.isClamp(other.ref)) this.#emit(other.ref, pin);
    return pin;
  }

  /** Whether the supply comes to a part from one that stands, past others that this call is to place. */
  #isFed(ref: string): boolean {
    const feeder = this.way.feederOf(ref);
    return (
      feeder !== undefined &&
      (this.#waits(feeder) ? this.#isFed(feeder) : this.#done.has(feeder) || this.#stands(feeder))
    );
  }

  /** Where the next part in the supply's way has its place: the pin of a capacitor there, else its own. */
  #fedPin(ref: string): NetPin | undefined {
    const { t } = this.shared;
    const next = this.way.chain[this.way.chain.indexOf(ref) + 1];
    if (next === undefined) return;
    this.#emit(next);
    const lines = netsOf(t, ref).filter((net) => !t.isGround(net) && netsOf(t, next).includes(net));
    const placed = lines.flatMap(t.on).filter((pin) => pin.ref !== ref && this.#canAnchor(pin));
    return placed.find((pin) => partIs(t, pin.ref, isCap)) ?? placed.find((pin) => pin.ref === next);
  }

  /** What a supply passes on its way in. */
  get way(): SupplyWay {
    return (this.#knownWay ??= new SupplyWay(this.shared));
  }

  /** The loads that take much of that supply. */
  get #loads(): readonly HeavyLoad[] {
    return (this.#knownLoads ??= heavyLoads(this.shared.t, this.shared.rows, this.way.chain));
  }

  #add(op: Omit<PlaceNearOp, "within" | "ignore"> | Omit<PlaceInOp, "within" | "ignore">): void {
    this.#done.add(op.ref);
    const beside = op.op === "place_near" ? refOf(op.anchor) : undefined;
    const within = this.isolation?.roomFor(op.ref, this.#box, beside) ?? this.#box;
    const { t, rows } = this.shared;
    const feeds = barriersTo(rows, linesOf(t, op.ref));
    this.#ops.push({ ...op, within: toBox(within), ignore: this.#waiting(), ...(feeds.length > 0 && { feeds }) });
  }

  #partner(ref: string, rails: boolean): NetPin | undefined {
    const { t } = this.shared;
    const byName = (a: PinRef, b: PinRef) => naturalOrder(a.ref, b.ref) || naturalOrder(a.pin, b.pin);
    // What filters a chip's supply stands there, not at what else its rail feeds.
    const isFilter = partIs(t, ref, isInductor);
    const pinsOn = ({ net }: NetPin) => (isFilter ? t.on(net).length : 0);
    const candidates = pinsOfPart(t, ref)
      .sort((a, b) => pinsOn(a) - pinsOn(b) || byName(a, b))
      .flatMap(({ net }) => {
        const pins = t.on(net);
        const wide = pins.length > WIDE;
        if (t.isGround(net) || (wide && !rails)) return [];
        return pins.filter((pin) => this.#canAnchor(pin) && (!wide || this.#done.has(pin.ref))).sort(byName);
      });
    const nearness = ({ ref }: NetPin) => (this.#done.has(ref) ? 2 : this.#refs.includes(ref) ? 1.5 : 1);
    return greatest(candidates, (pin) => this.#weightOf(pin.net) * nearness(pin));
  }

  /** Where each of a part's nets goes: to parts that stay, else to the regions of those that are still to come. */
  pullsFor(ref: string): Pull[] {
    const { t } = this.shared;
    const feeder = this.way.feederOf(ref) ?? this.#loads.find((load) => load.ref === ref)?.from;
    const pulls = pinsOfPart(t, ref).flatMap(({ pin, net }): Pull | [] => {
      let others = t.on(net).filter((other) => other.ref !== ref);
      // A supply comes from one side, wherever else it goes.
      const feeding = others.filter((other) => other.ref === feeder);
      if (others.length > WIDE || feeding.length > 0) others = feeding;
      else if (!this.#isRail(net)) others = this.#beyond(net, ref);
      if (t.isGround(net)) return [];
      const known = (point: Point | null) => point !== null;
      const isThere = ({ ref }: NetPin) => this.#stands(ref) || (ref === feeder && this.#planned.has(ref));
      let targets = others.map((other) => (isThere(other) ? this.#pointOf(other) : null)).filter(known);
      if (targets.length === 0) targets = others.map((other) => this.#otherRegionOf(other.ref)).filter(known);
      if (targets.length === 0 && feeding.length > 0) targets = [this.#sourceOf(ref)].filter(known);
      if (targets.length === 0) return [];
      const mean = (axis: 0 | 1) => sum(targets.map((point) => point[axis])) / targets.length;
      const out = this.#kindOf(net) === "diff" ? this.#inFrontOf(ref, pin) : null;
      return { pin, ...(out && { from: out }), to: [mean(0), mean(1)], w: this.#weightOf(net) };
    });
    // An antenna's feed must be short, however many other lines its chip has.
    const isFeed = ({ pin }: Pull) => this.#isFeed(t.pinsOf.get(ref)!.get(pin)!.net);
    const others = sum(pulls.map((pull) => (isFeed(pull) ? 0 : pull.w)));
    return pulls.map((pull) => (isFeed(pull) ? { ...pull, w: pull.w + others, straight: true } : pull));
  }

  /** Where a line has left its part, as that lies now: its tracks can't turn at the pin. */
  #inFrontOf(ref: string, pin: string): Point | null {
    const part = this.#footprints.get(ref)!;
    const pad = part.pads.find(({ number }) => number === pin);
    if (!pad) return null;
    const [x, y] = OUTWARDS[sideOfPad(part, pad)];
    return [pad.at[0] + BESIDE * x, pad.at[1] + BESIDE * y];
  }

  /** Whether both lines of a pair pull a part. */
  #hasPair(pulls: readonly Pull[], ref: string): boolean {
    const nets = this.shared.t.pinsOf.get(ref);
    return pulls.filter(({ pin }) => this.#kindOf(nets?.get(pin)?.net ?? "") === "diff").length > 1;
  }

  /** Draws a part's lines to the pins that they lead to on those that this call has placed before. */
  #linesHere(ref: string): PlaceInOp["pulls"] {
    const { t } = this.shared;
    return pinsOfPart(t, ref).flatMap(({ pin, net }) => {
      const others = t.isGround(net) || this.#isRail(net) || t.on(net).length > WIDE ? [] : t.on(net);
      const placed = others.filter(
        (other) => other.ref !== ref && this.#toPlace.has(other.ref) && this.#canAnchor(other),
      );
      return placed.map((other) => ({ pin, to: `${other.ref}.${other.pin}`, w: this.#weightOf(net) / placed.length }));
    });
  }

  /** The pins that a part's line leads to, those behind waiting parts with two pads among them. */
  #beyond(line: string, from: string): NetPin[] {
    const { t } = this.shared;
    const nets = new Set([line]);
    const met: NetPin[] = [];
    for (const net of nets) {
      if (t.isGround(net) || this.#isRail(net) || t.on(net).length > WIDE) continue;
      for (const pin of t.on(net)) {
        if (pin.ref === from) continue;
        met.push(pin);
        const pins = this.#waits(pin.ref) ? pinsOfPart(t, pin.ref) : [];
        if (pins.length === 2) for (const other of pins) nets.add(other.net);
      }
    }
    return met;
  }

  /** Where a part's supply comes from, past those in its way that this call is still to place. */
  #sourceOf(ref: string): Point | null {
    const feeder = this.way.feederOf(ref);
    if (feeder === undefined) return null;
    if (this.#stands(feeder)) return this.#footprints.get(feeder)!.at;
    return this.#otherRegionOf(feeder) ?? this.#sourceOf(feeder);
  }

  /** The middle of the region that a part of another block goes to. */
  #otherRegionOf(ref: string): Point | null {
    const region = this.layout.regions.find(({ id }) => id === this.regionOf.get(ref));
    return region && region !== this.region ? centreOf(fromBox(region.box)) : null;
  }

  #weightOf(net: string): number {
    const kind = this.#kindOf(net);
    return isSupply(this.shared.t, net) && kind !== "high-current" ? 1 : WEIGHT[kind];
  }

  /** A load's line carries much as well, but only between what switches it and its terminal. */
  #isRail(net: string): boolean {
    const { t } = this.shared;
    return isSupply(t, net) && (t.rails.has(net) || this.#kindOf(net) !== "high-current");
  }

  #kindOf(net: string): ClassKind {
    return this.shared.rows.find(({ nets }) => nets.includes(net))?.kind ?? "signal";
  }

  #pointOf({ ref, pin }: PinRef): Point | null {
    const spot = this.#planned.get(ref);
    return spot ? padAfter(this.#footprints.get(ref)!, spot.at, spot.rotation, pin) : this.shared.pad(ref, pin);
  }

  #canAnchor({ ref, pin }: PinRef): boolean {
    return (this.#done.has(ref) || this.#stands(ref)) && this.shared.pad(ref, pin) !== null;
  }

  /** Whether a part is within the outline and this call leaves it there. */
  #stands(ref: string): boolean {
    const at = this.#footprints.get(ref)?.at;
    return !this.#toPlace.has(ref) && at !== undefined && this.#outline !== null && boxHolds(this.#outline, at);
  }

  #waits(ref: string): boolean {
    return this.#toPlace.has(ref) && !this.#done.has(ref);
  }

  #waiting(): string[] {
    return [...this.#toPlace].filter((ref) => !this.#done.has(ref));
  }
}
