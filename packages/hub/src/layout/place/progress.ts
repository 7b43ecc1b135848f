// How far a plan for a region has come: which parts have their places, which stand on the board and stay, and which
// still wait. The functions that place parts all write into one of these; each plan begins with a new one.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { refOf } from "@gavrovesk/kicad/steproute";
import { type Box, centreOf, grow } from "@gavrovesk/protocol/box";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import type { Point } from "@gavrovesk/protocol/point";
import type { PlaceInOp, PlaceNearOp, Tracks } from "../../design/pcbops/types.js";
import { barriersTo } from "../barriers.js";
import type { BoardBlock, BoardModel } from "../blocks.js";
import { weightsOf } from "../checks/placed.js";
import { type PlacementFacts, partsOf } from "../checks.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import { overlaps } from "../floorplan/boxes.js";
import { fromBox, toBox } from "../floorplan.js";
import { type HeavyLoad, heavyLoads } from "../loads.js";
import type { LayoutRecord, LayoutRegion } from "../model.js";
import { isOwnSwitch, isSupply, linesOf, netsOf } from "../roles/topology.js";
import type { PinRef } from "../roles.js";
import { rule } from "../rules.js";
import { boardTest, inTheWay, type OffCopper, padAfter } from "../slots.js";
import type { Isolation } from "./barrier.js";
import type { Core } from "./core.js";
import { CORE_GAP } from "./laying.js";
import { pinsHolding } from "./sides.js";
import { boxOfPart, placeOp, type Spot, type SpotOp, withPart } from "./trial.js";
import { SupplyWay } from "./wayin.js";

export interface Site {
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
  tracks: Tracks | undefined;
  /** Keeps parts off the tracks that stay. */
  offCopper?: OffCopper | undefined;
  /** Of parts on two grounds that nothing joins. */
  isolation?: Isolation | null;
}

/** The cores as they were laid out, by their parts and by what stands beside them. */
export type LaidCores = Map<string, Core | null>;

export interface Placed {
  ops: SpotOp[];
  notes: string[];
  /** Whether a key part has no room in the region, and goes wherever the trial finds some. */
  lacksRoom?: boolean;
  /** As it then is, where that was tried out. */
  board?: BoardFile;
}

export class Progress {
  readonly ops: SpotOp[] = [];
  readonly notes: string[] = [];
  readonly footprints: ReadonlyMap<string, FootprintInfo>;
  readonly outline: Box | null;
  readonly box: Box;
  /** The parts of the region's blocks, and those of them that this call is to place. */
  readonly refs: string[];
  readonly toPlace: Set<string>;
  readonly done = new Set<string>();
  lacksRoom = false;
  knownWay: SupplyWay | undefined;
  knownLoads: readonly HeavyLoad[] | undefined;
  /** The parts of a match that stand at its antenna, not in the row of the chip's. */
  atAntenna: ReadonlyMap<string, string> = new Map();
  /** Only of parts given their place here is it known before the operations run. */
  readonly planned = new Map<string, Spot>();
  readonly board: BoardFile;
  readonly layout: LayoutRecord;
  readonly region: LayoutRegion;
  readonly model: BoardModel;
  readonly regionOf: ReadonlyMap<string, string>;
  readonly offCopper: OffCopper | undefined;
  readonly isolation: Isolation | null | undefined;
  readonly also: readonly string[];
  readonly #weightOf: (net: string) => number;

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
    readonly members: readonly BoardBlock[],
    readonly shared: PlacementFacts,
    staying: ReadonlySet<string>,
    readonly laid: LaidCores,
  ) {
    this.board = board;
    this.layout = layout;
    this.region = region;
    this.model = model;
    this.regionOf = regionOf;
    this.offCopper = offCopper;
    this.isolation = isolation;
    this.also = also;
    this.#weightOf = weightsOf(shared.rows);
    this.footprints = partsOf(board);
    this.outline = boardOutline(board).box;
    this.box = fromBox(region.box);
    this.refs = members.flatMap(({ refs }) => refs);
    this.toPlace = new Set(this.refs.filter((ref) => this.footprints.has(ref) && !staying.has(ref)));
  }

  /** Whether a part would lie on the board, with its pads off the edge. */
  isOnBoard(ref: string, spot: Spot): boolean {
    const part = this.footprints.get(ref)!;
    const box = boxOfPart(withPart(this.board, ref, spot), ref)!;
    const offEdge = this.offCopper?.edge ?? this.offCopper;
    return boardTest(this.board, part)(box) && offEdge?.(this.board, part)(spot.at, spot.rotation) !== false;
  }

  /** Whether it would also be clear of what stands. */
  isFree(ref: string, spot: Spot): boolean {
    const moved = withPart(this.board, ref, spot);
    const box = boxOfPart(moved, ref)!;
    return (
      this.isOnBoard(ref, spot) &&
      !inTheWay(moved, ref, this.toPlace, CORE_GAP).some((each) => overlaps(box, each.box, each.gap)) &&
      this.offCopper?.(this.board, this.footprints.get(ref)!)(spot.at, spot.rotation) !== false
    );
  }

  /**
   * Whether it is the region's key part that somebody put inside for the others to follow. Where most of them lie
   * inside too, the block was placed before, and is placed anew.
   */
  keepsPlace(ref: string): boolean {
    const isInside = (each: string) => boxHolds(this.box, this.footprints.get(each)!.at);
    const others = [...this.toPlace].filter((each) => each !== ref);
    const inside = others.filter(isInside).length;
    const isKey = ref === this.members[0]!.anchor && !this.also.includes(ref);
    return isKey && isInside(ref) && inside <= others.length / 2;
  }

  /** Whether a part is on the board already while most of those to be placed with it wait beside the board. */
  isAwaited(ref: string): boolean {
    const isOn = (each: string) => this.outline !== null && boxHolds(this.outline, this.footprints.get(each)!.at);
    const others = [...this.toPlace].filter((each) => each !== ref);
    return isOn(ref) && !this.also.includes(ref) && others.filter(isOn).length < others.length / 2;
  }

  /** The board with the parts that have been given their places here. */
  withPlanned(): BoardFile {
    return [...this.planned].reduce((board, [ref, spot]) => withPart(board, ref, spot), this.board);
  }

  isFeed(net: string): boolean {
    return this.shared.rows.some(({ kind, nets }) => kind === "rf" && nets.includes(net));
  }

  put(ref: string, spot: Spot): void {
    this.ops.push(placeOp(ref, spot));
    this.plan(ref, spot);
  }

  plan(ref: string, spot: Spot): void {
    this.planned.set(ref, spot);
    this.done.add(ref);
  }

  /** What a supply passes on its way in. */
  get way(): SupplyWay {
    return (this.knownWay ??= new SupplyWay(this.shared));
  }

  /** The loads that take much of that supply. */
  get loads(): readonly HeavyLoad[] {
    return (this.knownLoads ??= heavyLoads(this.shared.t, this.shared.rows, this.way.chain));
  }

  add(op: Omit<PlaceNearOp, "within" | "ignore"> | Omit<PlaceInOp, "within" | "ignore">): void {
    this.done.add(op.ref);
    const beside = op.op === "place_near" ? refOf(op.anchor) : undefined;
    const { t, rows } = this.shared;
    // What a radio's line runs through stands in its way, also where that leads out between the regions.
    const isInLine = op.op === "place_near" && netsOf(t, op.ref).every((net) => this.isFeed(net));
    const room = isInLine ? grow(this.box, rule("LW-517").params.channel) : this.box;
    const box = (beside !== undefined && this.#outside(beside, op.ref)) || room;
    const within = this.isolation?.roomFor(op.ref, box, beside) ?? box;
    // What a chip's own small converter switches couples into little, and its next pins have no other way out.
    const feeds = barriersTo(rows, linesOf(t, op.ref)).filter((net) => !isOwnSwitch(t, net));
    this.ops.push({ ...op, within: toBox(within), ignore: this.waiting(), ...(feeds.length > 0 && { feeds }) });
  }

  /** The pin at which a part belongs though what has it stays outside the region. */
  pinOutside(part: string): PinRef | undefined {
    return pinsHolding(this.shared, part).find(({ ref }) => this.#outside(ref, part) !== null);
  }

  /**
   * The room round one of the block's parts that stays outside the region, for what belongs at its pins: the capacitor
   * of an LED in a ring, the resistors of a transistor on its heat sink.
   */
  #outside(ref: string, part: string): Box | null {
    const isHeld = pinsHolding(this.shared, part).some((pin) => pin.ref === ref);
    if (!isHeld || !this.refs.includes(ref) || !this.stands(ref)) return null;
    const box = boxOfPart(this.board, ref);
    return box && !overlaps(box, this.box) ? grow(box, rule("LW-503").params.warn) : null;
  }

  /** The middle of the region that a part of another block goes to. */
  otherRegionOf(ref: string): Point | null {
    const region = this.layout.regions.find(({ id }) => id === this.regionOf.get(ref));
    return region && region !== this.region ? centreOf(fromBox(region.box)) : null;
  }

  weightOf(net: string): number {
    const kind = this.kindOf(net);
    return isSupply(this.shared.t, net) && kind !== "high-current" ? 1 : this.#weightOf(net);
  }

  /** A load's line carries much as well, but only between what switches it and its terminal. */
  isRail(net: string): boolean {
    const { t } = this.shared;
    return isSupply(t, net) && (t.rails.has(net) || this.kindOf(net) !== "high-current");
  }

  kindOf(net: string): ClassKind {
    return this.shared.rows.find(({ nets }) => nets.includes(net))?.kind ?? "signal";
  }

  pointOf({ ref, pin }: PinRef): Point | null {
    const spot = this.planned.get(ref);
    return spot ? padAfter(this.footprints.get(ref)!, spot.at, spot.rotation, pin) : this.shared.pad(ref, pin);
  }

  canAnchor({ ref, pin }: PinRef): boolean {
    return (this.done.has(ref) || this.stands(ref)) && this.shared.pad(ref, pin) !== null;
  }

  /** Whether a part is within the outline and this call leaves it there. */
  stands(ref: string): boolean {
    const at = this.footprints.get(ref)?.at;
    return !this.toPlace.has(ref) && at !== undefined && this.outline !== null && boxHolds(this.outline, at);
  }

  waits(ref: string): boolean {
    return this.toPlace.has(ref) && !this.done.has(ref);
  }

  waiting(): string[] {
    return [...this.toPlace].filter((ref) => !this.done.has(ref));
  }
}
