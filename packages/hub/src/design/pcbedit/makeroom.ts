// Lets a step move tracks that earlier calls drew, of its own nets and of others: where they leave one of
// its connections no way, they are taken off and drawn again together with it, and vias that lead pads to
// their planes are set elsewhere.
//
// What costs the others least comes first:
//  1. only such vias, and ways through planes on outer layers;
//  2. the tracks that lie in the way, from pad to pad or branch;
//  3. whole nets: those that alone take the room, then all that may make some, supplies last.
// Signals also make room for a large current that changes layer by too few vias, as it has no way on one.
// In the end the step's own tracks that take the room of what it lacks are drawn again after that, and then others', too.
// A try holds only if the step lacks less afterwards, and no net that made room lacks more. Vias whose pads found no
// other way to their planes stay where they are in the next one.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type CopperItem, stretches } from "@gavrovesk/kicad/route";
import { type Drop, isOver, linkName, padsAt, type RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { isPaired } from "@gavrovesk/kicad/steproute/open";
import { sum, unique } from "@gavrovesk/protocol/lists";
import { lineLength } from "@gavrovesk/protocol/point";
import { copperByNet } from "../../layout/checks/survey.js";
import type { LayoutRecord } from "../../layout/model.js";
import type { CopperSettings } from "../copper/types.js";
import { LONGER, ROUND } from "./longer.js";
import {
  closedIn,
  givesBranches,
  givesParts,
  isBranch,
  makingRoom,
  plainOnes,
  type Settings,
  stillOpen,
  type TakerTools,
  takingRoom,
} from "./others.js";
import { whyFailed } from "./singly.js";
import type { WholeStep } from "./whole.js";

/** After a try that has looked at so many states there is no further one: it would take minutes. */
const ENOUGH = 20_000_000;
/** A step that looks at so many states leaves little time for others where all of it is drawn anew. */
const MUCH = 5_000_000;
/** The most nets that first give up only what lies in the way. With more, that takes long, and seldom is enough. */
const MOST_SPARED = 4;
/** How much of a step's time is left for the advice on what stays closed off, in ms. */
const ADVICE_MS = 15_000;

export interface RoomTools extends TakerTools {
  route(start: BoardFile, spec: RouteStepSpec): Promise<WholeStep>;
  /** The step with some nets drawn again, after what it lacks; `on` is the board that it began on, if not the first. */
  redraw(made: WholeStep, nets: readonly string[], spec: RouteStepSpec, on?: BoardFile): Promise<WholeStep>;
  /** The board without some tracks and vias, filled by KiCad. */
  without(copper: readonly CopperItem[]): Promise<BoardFile>;
  /** The ways to their planes that the router drew for pads before. Those that are cut off get another. */
  drops: readonly Drop[];
}

export interface Try {
  result: WholeStep;
  /** The nets of which tracks were drawn again with it. */
  moved: string[];
  /** Those tracks, and their vias, as they were. */
  gone: readonly CopperItem[];
}

export interface Best extends Try {
  /** The nets for which no places were found that leave room for all. */
  tried: ReadonlySet<string>;
  /**
   * Those that the step doesn't name and that alone stood in the way of such places: they would have been cut apart.
   */
  cuts: readonly string[];
  /** The same where only vias to planes gave way: no tracks have to be taken off for such places. */
  parted?: readonly string[];
  /** The tries for which others made room, and that were no better. */
  inVain: readonly Try[];
  /** Whether the step's time was over before all places were tried. */
  isCutShort: boolean;
  /** What there is to say where a try has failed by itself, and the step still lacks something. */
  fault: string | null;
}

/** What makes room in a try. */
interface Offer {
  /** What is taken off, and drawn again with the step. */
  gone: readonly CopperItem[];
  /** The vias to planes that may be set elsewhere, by their uuids. */
  yielding: readonly string[];
  /** The links that are drawn first then, by `linkName`. */
  hard?: readonly string[];
}

interface Job {
  board: BoardFile;
  spec: RouteStepSpec;
  settings: CopperSettings;
  layout: LayoutRecord;
  tools: RoomTools;
  signal: AbortSignal;
}

/** The step as it is drawn best. */
export async function routeWithRoom(
  board: BoardFile,
  given: RouteStepSpec,
  settings: CopperSettings,
  layout: LayoutRecord,
  tools: RoomTools,
  signal: AbortSignal,
): Promise<Best> {
  const first: Try = { result: await tools.route(board, given), moved: [], gone: [] };
  const spec = given.until === undefined ? given : { ...given, until: given.until - ADVICE_MS };
  const search = new RoomSearch({ board, spec, settings, layout, tools, signal }, first);
  // To give up as little as possible must not take the time of what would do.
  const half = () => (spec.until === undefined ? {} : { until: (Date.now() + spec.until) / 2 });
  if (first.result.states > MUCH) await search.drawLeft(half());
  await search.run("parts", half());
  await search.drawLeft(half());
  await search.run("whole", spec);
  await search.strengthen();
  await search.redraw();
  await search.drawLeft(spec);
  return search.outcome();
}

/** What nets give up: the parts of them that lie in the way, or all that they have. */
type Price = "parts" | "whole";
type Limit = Pick<RouteStepSpec, "until">;

class RoomSearch {
  #best: Try;
  #last: Try;
  /** Those for which no net's tracks were taken off. */
  readonly #sparing: Try[];
  /** What has made room in a try. */
  readonly #offered: Set<string>;
  /** What was asked for room for what is left alone, and for which links. */
  readonly #askedLast = new Set<string>();
  /** What lies in the way of any try, by its uuids. */
  readonly #inWay = new Set<string>();
  readonly #movedInVain = new Set<string>();
  /** By try, the ways to planes that gave way in it, and whose pads got no other. */
  readonly #lost = new Map<Try, readonly Drop[]>();
  readonly #inVain: Try[] = [];
  #fault: string | null = null;
  /** How long the last try took, in ms. */
  #took = 0;
  /** The step with ways through planes on outer layers, and whether there are such. */
  readonly #through: RouteStepSpec;
  readonly #hasOuterPlane: boolean;

  constructor(
    private readonly job: Job,
    private readonly first: Try,
  ) {
    this.#best = first;
    this.#last = first;
    this.#sparing = [first];
    this.#through = throughOuterPlanes(job.spec);
    this.#hasOuterPlane = this.#through !== job.spec;
    // Without such planes, a try for which nothing makes room would be the first one again.
    this.#offered = new Set(this.#hasOuterPlane ? [] : [keyOf({ gone: [], yielding: [] })]);
  }

  /** Tries one offer after another until nothing is open, nothing is left to offer, or the time is over. */
  async run(price: Price, limit: Limit): Promise<void> {
    // Whole nets make room for what the step lacks, not for what others did that made room in vain.
    const tries = [...this.#sparing];
    while (stillOpen(this.#best.result).length > 0 && !isOver(limit)) {
      const { result } = tries.at(-1)!;
      if (stillOpen(result).length === 0 || result.states > ENOUGH) return;
      const offer = await this.#nextOffer(tries, price, limit);
      if (!offer) return;
      const made = await this.#tryWith(offer, limit);
      if (!made) continue;
      tries.push(made);
      if (price === "whole" && made.result.failed.length > 0 && !isOver(this.job.spec))
        for (const net of made.moved) this.#movedInVain.add(net);
    }
  }

  /**
   * Lets signals make room for ways that have too few vias for their currents, or any before an ESD part, and would need
   * none without them. For the latter a supply's branches to mere inputs do, too.
   */
  async strengthen(): Promise<void> {
    const { board, spec, settings } = this.job;
    const { result, gone: given } = this.#best;
    if (result.failed.length > 0 || given.length > 0 || isOver(spec)) return;
    const closed = weakOn(result).flatMap(({ closed, exposed }) => {
      const inWay = new Set(closed?.inWay);
      const isThin = (net: string) =>
        !givesParts(net, settings) ||
        (exposed && isBranch(copperByNet(board).get(net) ?? [], inWay, settings.geometry(net).width));
      const thin = closed?.by.filter(isThin) ?? [];
      const nets = makingRoom(board, new Set(thin), settings);
      return closed && nets.length === closed.by.length ? closed.inWay : [];
    });
    const hard = weakOn(result).flatMap((route) => (route.exposed && route.closed ? linkName(route) : []));
    const gone = stretches(board, unique(closed));
    if (closed.length > 0) await this.#tryWith({ gone, yielding: [], hard }, spec);
  }

  /** Draws those of the step's own tracks again that take the room of what it lacks, after that. */
  async redraw(): Promise<void> {
    const { spec, settings, tools, signal } = this.job;
    const redrawn = new Set<string>();
    while (!isOver(spec)) {
      const { result, gone } = this.#best;
      // With others' tracks gone it is another board that the step begins on.
      const own = gone.length > 0 ? [] : plainOnes(result, settings).filter((net) => spec.nets.includes(net));
      const takers = (await takingRoom(result, own, settings, tools, signal, spec)).map(({ by }) => by);
      const nets = takers.length > 0 ? takers : own;
      const hard = closedIn(result).map(linkName);
      const what = [...hard, "before", ...nets].join();
      if (nets.length === 0 || redrawn.has(what) || isOver(spec)) return;
      redrawn.add(what);
      try {
        const made = await tools.redraw(result, nets, { ...spec, hard });
        if (made.isGivenUp || made.failed.length >= result.failed.length) return;
        this.#best = { ...this.#best, result: made };
      } catch (error) {
        // What was drawn already stands, whatever ends a further try.
        if (signal.aborted) throw error;
        console.error(`Drawing ${nets.join(", ")} after what they leave no way failed:`, error);
        return;
      }
    }
  }

  /**
   * Lets others make room for what is left, beside all that the step has drawn, as a further call for that alone would.
   * That takes a fraction of the time in which all of a step is drawn anew, where what makes room may find no way back.
   */
  async drawLeft(limit: Limit): Promise<void> {
    const { board, spec, settings, layout, tools, signal } = this.job;
    while (!isOver(limit)) {
      const { result, moved, gone } = this.#best;
      const closed = closedIn(result);
      // Where nothing is drawn, it is the whole step that is left.
      if (closed.length === 0 || result.drawn.length === 0) return;
      const closing = new Set(closed.flatMap(({ closedBy = [] }) => closedBy));
      const inWay = new Set(closed.flatMap(({ inWay = [] }) => inWay));
      const all = makingRoom(result.board, closing, settings, inWay);
      const hard = closed.map(linkName);
      const keyFor = (nets: readonly string[]) => [...hard, "before", ...nets].join();
      const isNew = (nets: readonly string[]) => !this.#askedLast.has(keyFor(nets));
      const nets = isNew([]) ? [] : isNew(all) ? await this.#firstOf(all, isNew, limit) : null;
      if (!nets || isOver(limit)) return;
      const between = stretches(board, [...inWay]);
      const stood = nets.flatMap((net) =>
        givesParts(net, settings) ? between.filter((item) => item.net === net) : (copperByNet(board).get(net) ?? []),
      );
      const others = nets.filter((net) => !spec.nets.includes(net));
      const again = unique([...gone, ...stood]);
      const vias = tools.drops.flat().filter((via) => closing.has(via.net!) && !again.includes(via));
      const offer = { gone: again, yielding: vias.map(({ uuid }) => uuid), hard };
      try {
        const start = again.length > 0 ? await tools.without(again) : board;
        const made = await tools.redraw(result, nets, { ...this.#specWith(offer, others, limit), ...limit }, start);
        const next = { result: made, moved: unique([...moved, ...stood.map(({ net }) => net!)]), gone: again };
        const isWhole = lostIn(made, result, offer, tools.drops).length === 0;
        if (isWhole && isBetter(board, spec, result, next, layout, settings)) this.#best = next;
      } catch (error) {
        // What was drawn already stands, whatever ends a further try.
        if (signal.aborted) throw error;
        console.error(`Drawing ${nets.join(", ")} after what they leave no way failed:`, error);
      }
      // What had too little time for it may do with more.
      if (!isOver(limit)) this.#askedLast.add(keyFor(nets));
    }
  }

  /** Those of some nets that alone take the room of what is left, if they have not been asked for it. */
  async #firstOf(all: string[], isNew: (nets: readonly string[]) => boolean, limit: Limit): Promise<string[]> {
    const { settings, tools, signal } = this.job;
    const takers = (await takingRoom(this.#best.result, all, settings, tools, signal, limit)).map(({ by }) => by);
    return takers.length > 0 && isNew(takers) ? takers : all;
  }

  outcome(): Best {
    const best = this.#best;
    const left = this.#last === best ? [] : this.#last.result.failed;
    const cuts = left.every(({ cuts }) => cuts) ? unique(left.map(({ cuts }) => cuts!)) : [];
    const spared = best === this.first ? this.#sparing.slice(1).map(({ result }) => result.failed) : [];
    const parted = unique(spared.find((failed) => failed.every(({ cuts }) => cuts))?.map(({ cuts }) => cuts!) ?? []);
    const isCutShort = best.result.failed.length > 0 && isOver(this.job.spec);
    const fault = best.result.failed.length + weakOn(best.result).length > 0 ? this.#fault : null;
    return { ...best, tried: this.#movedInVain, inVain: this.#inVain, cuts, parted, fault, isCutShort };
  }

  /** The cheapest offer that no try has had yet; null where there is none. */
  async #nextOffer(tries: readonly Try[], price: Price, { until }: Limit): Promise<Offer | null> {
    const { board, spec, settings, tools } = this.job;
    const before = tries.at(-1)!;
    // What has made room may find itself closed in by others.
    const failed = tries.flatMap(({ result }) => result.failed);
    const closing = new Set(failed.flatMap(({ closedBy = [] }) => closedBy));
    for (const { inWay = [] } of failed) for (const uuid of inWay) this.#inWay.add(uuid);
    const staying = [...this.#lost.values()].flat();
    const free = tools.drops.filter((drop) => !staying.includes(drop));
    const vias = free.flat().filter(({ net }) => closing.has(net!));
    const yielding = vias.map(({ uuid }) => uuid);
    // Beside nets that are drawn again, the step's own pads often find no place for another via.
    const others = vias.flatMap(({ net, uuid }) => (spec.nets.includes(net!) ? [] : uuid));
    const firstNew = (choices: readonly (readonly CopperItem[])[]) =>
      choices
        .map((gone): Offer => ({ gone, yielding: gone.length > 0 ? others : yielding }))
        .find((offer) => !this.#offered.has(keyOf(offer))) ?? null;

    // Where vias to planes are enough, or ways through a plane, no net has to be drawn again.
    const isLess = before === this.first ? this.#hasOuterPlane || yielding.length > 0 : this.#lost.get(before)?.length;
    const sparing = before.gone.length === 0 && isLess ? firstNew([[]]) : null;
    if (sparing) return sparing;
    const nets = makingRoom(board, closing, settings, this.#inWay);
    const inWay = stretches(board, [...this.#inWay]).filter(({ net }) => nets.includes(net!));
    // Supplies give up no more than that as whole nets either: one try of it then has all the time.
    if (price === "parts" && nets.every((net) => givesParts(net, settings))) return null;
    if (price === "parts") {
      const count = unique(inWay.map(({ net }) => net)).length;
      return count > 0 && count <= MOST_SPARED ? firstNew([inWay]) : null;
    }
    const inTurn = wholeInTurn(board, await this.#takersAmong(nets, before), nets, inWay, settings);
    // With time for one more try, it is not one that makes little room.
    const isLastTry = until !== undefined && isOver({ until: until - 2 * this.#took });
    return firstNew(isLastTry ? inTurn.slice(-2) : inTurn);
  }

  /** Where some signals alone take the room, the others first stay as they are. */
  async #takersAmong(nets: readonly string[], before: Try): Promise<string[]> {
    if (before.moved.length > 0) return [];
    const { settings, tools, signal, spec } = this.job;
    return (await takingRoom(this.#best.result, nets, settings, tools, signal, spec)).map(({ by }) => by);
  }

  /** Draws the step again with that room; null where that fails by itself: another try may not. */
  async #tryWith(offer: Offer, limit: Limit): Promise<Try | null> {
    const { board, spec, settings, layout, tools, signal } = this.job;
    const { gone } = offer;
    const moved = unique(gone.map(({ net }) => net!));
    const again = this.#specWith(offer, moved, limit);
    const began = Date.now();
    try {
      const start = gone.length > 0 ? await tools.without(gone) : board;
      this.#last = { result: await this.#drawOn(start, again, moved), moved, gone };
    } catch (error) {
      // What was drawn already stands, whatever ends a further try.
      if (signal.aborted) throw error;
      console.error(`Drawing ${moved.join(", ")} again to make room failed:`, error);
      this.#offered.add(keyOf(offer));
      this.#fault ??= `Whether ${moved.join(", ") || "vias to planes"} could make room is not known: the search for that failed (${whyFailed(error)}).`;
      return null;
    }
    this.#took = Date.now() - began;
    const lost = lostIn(this.#last.result, this.first.result, offer, tools.drops);
    this.#lost.set(this.#last, lost);
    // What had too little time for it may do with more.
    if (gone.length === 0 || !isOver(limit)) this.#offered.add(keyOf(offer));
    if (gone.length === 0) this.#sparing.push(this.#last);
    if (lost.length === 0 && isBetter(board, spec, this.#best.result, this.#last, layout, settings))
      this.#best = this.#last;
    else if (gone.length > 0) this.#inVain.push(this.#last);
    return this.#last;
  }

  /** Nobody knows where a pair needs the ground whole before it runs there: so what makes room for one comes after it. */
  async #drawOn(start: BoardFile, spec: RouteStepSpec, moved: readonly string[]): Promise<WholeStep> {
    const { spec: own, tools } = this.job;
    const others = moved.filter((net) => !own.nets.includes(net));
    if (others.length > 0 && own.nets.every((net) => isPaired(own, net))) {
      const first = await tools.route(start, { ...spec, nets: own.nets });
      const { returns } = tools.specOf(others, spec.layers, first.board);
      if (first.failed.length === 0)
        return tools.redraw(first, others, { ...spec, ...(returns && { returns }) }, start);
    }
    return tools.route(start, spec);
  }

  #specWith({ yielding, hard }: Offer, moved: string[], { until }: Limit): RouteStepSpec {
    const { board, spec, layout, tools } = this.job;
    const others = moved.filter((net) => !spec.nets.includes(net));
    const layersOf = new Map(others.map((net) => [net, ownLayers(board, net, layout, spec)]));
    const layers = unique([...spec.layers, ...[...layersOf.values()].flat()]);
    const more = tools.specOf(moved, layers);
    return {
      ...withNets(this.#through, more),
      ...(layers.length > spec.layers.length && {
        ...{ layers, layersOf: new Map([...spec.nets.map((net) => [net, spec.layers] as const), ...layersOf]) },
        ...(more.returns && { returns: more.returns }),
        ...(more.dear && { dear: more.dear }),
      }),
      ...(moved.length > 0 && until !== undefined && { until }),
      moved,
      ...(hard && { hard }),
      lostAt: Math.max(1, this.#best.result.failed.length),
      yielding: [...(spec.yielding ?? []), ...yielding],
    };
  }
}

const keyOf = ({ gone, yielding }: Offer): string => [...gone.map(({ uuid }) => uuid), ...yielding].join();

/** The ways to planes that gave way in a try, and whose pads it leaves open. */
function lostIn(made: WholeStep, first: WholeStep, { yielding }: Offer, drops: readonly Drop[]): Drop[] {
  const had = first.failed.map(linkName);
  const open = made.failed.filter((each) => !had.includes(linkName(each))).flatMap(({ from, to }) => [from, to]);
  if (open.length === 0) return [];
  return drops.filter(
    (drop) =>
      yielding.includes(drop[0]!.uuid) &&
      padsAt(made.board, drop).some(({ ref, number }) => open.includes(`${ref}.${number}`)),
  );
}

/**
 * What there is of whole nets to give up, one after the other: all of those that take the room, then of all that may
 * make some. A rail is worth more than a signal's way, so supplies first give up no more than lies in the way.
 */
function wholeInTurn(
  board: BoardFile,
  takers: readonly string[],
  all: readonly string[],
  inWay: readonly CopperItem[],
  settings: Settings,
): CopperItem[][] {
  const partOf = (net: string) => inWay.filter((item) => item.net === net);
  const wholeOf = (net: string) => (givesBranches(net, settings) ? partOf(net) : copperByNet(board).get(net)!);
  const sparing = (net: string) => (givesParts(net, settings) ? partOf(net) : wholeOf(net));
  const first = takers.length > 0 ? [takers.flatMap(wholeOf)] : [];
  return [...first, all.flatMap(sparing), all.flatMap(wholeOf)];
}

/**
 * The step with ways of its own nets through planes on outer layers; itself without any. Kept whole, these crowd all
 * tracks on the other side, where they shut each other in. Ground on an inner layer is worth more than that. What makes
 * room doesn't pay for it with the planes, and pairs, which come first, would stay there.
 */
function throughOuterPlanes(spec: RouteStepSpec): RouteStepSpec {
  const outer = [...(spec.dear ?? new Map<string, number>()).keys()].filter((layer) => !layer.startsWith("In"));
  const paired = (spec.pairs ?? []).flatMap(({ nets }) => nets);
  const nets = spec.nets.filter((net) => !paired.includes(net));
  return outer.length > 0 ? { ...spec, through: { layers: outer, nets } } : spec;
}

/** Where a net that makes room may run: as planned and as before, or with the step where nothing is planned. */
function ownLayers(board: BoardFile, net: string, { steps }: LayoutRecord, { layers }: RouteStepSpec): string[] {
  const planned = steps.flatMap((step) => (step.nets.includes(net) ? step.layers : []));
  const had = (copperByNet(board).get(net) ?? []).flatMap((item) => (item.kind === "via" ? [] : item.layers));
  return unique([...(planned.length > 0 ? planned : layers), ...had]);
}

/** A step of the nets of two, each drawn as in its own. */
const withNets = (spec: RouteStepSpec, other: RouteStepSpec): RouteStepSpec => ({
  ...spec,
  nets: unique([...spec.nets, ...other.nets]),
  geometry: joined(spec.geometry, other.geometry),
  padVias: joined(spec.padVias, other.padVias),
  mostVias: joined(spec.mostVias, other.mostVias),
  taps: joined(spec.taps, other.taps),
  thin: joined(spec.thin, other.thin),
});

const joined = <Value>(one: ReadonlyMap<string, Value> = new Map(), other: ReadonlyMap<string, Value> = new Map()) =>
  new Map([...one, ...other]);

/** How many vias more all such nets may have together for each connection that they made room for. */
const MORE_VIAS = 2;

/** The ways of a step that have fewer vias than their currents ask for, or some before an ESD part. */
const weakOn = ({ routed }: WholeStep) =>
  routed.filter(({ wanted, drop, exposed }) => (wanted !== undefined && !drop) || exposed);

/** Whether a further try, for which some nets made room, is worth it. */
function isBetter(
  start: BoardFile,
  { nets }: RouteStepSpec,
  before: WholeStep,
  { result, moved, gone }: Try,
  { steps }: LayoutRecord,
  { geometry }: CopperSettings,
): boolean {
  const { failed } = before;
  const isWhole = failed.length + result.failed.length === 0;
  const gained = isWhole ? weakOn(before).length - weakOn(result).length : failed.length - result.failed.length;
  const openIn = (all: typeof failed, net: string) => all.filter((each) => each.net === net).length;
  if (result.isGivenUp || gained <= 0 || moved.some((net) => openIn(result.failed, net) > openIn(failed, net)))
    return false;
  const others = moved.filter((net) => !nets.includes(net));
  const more = others.map((net) => {
    const had = copperByNet(start).get(net)!;
    const lost = had.filter((item) => gone.includes(item));
    const has = result.routed.filter((route) => route.net === net);
    const vias = sum(has.map((route) => route.vias)) - lost.filter(({ kind }) => kind === "via").length;
    const lengthOf = (items: readonly CopperItem[]) => sum(items.map(({ points }) => lineLength(points)));
    const longer = sum(has.map((route) => route.length)) - lengthOf(lost);
    const planned = steps.flatMap(({ nets, layers }) => (nets.includes(net) ? layers : []));
    const mayRunOn = (layer: string) =>
      planned.length === 0 || planned.includes(layer) || had.some(({ layers }) => layers.includes(layer));
    const isAsGood =
      has.every(({ path }) => path.every((leg) => "via" in leg || mayRunOn(leg.layer))) &&
      longer <= (LONGER - 1) * lengthOf(had) + ROUND &&
      (vias <= 0 || geometry(net).kind !== "clock");
    return isAsGood ? vias : Number.POSITIVE_INFINITY;
  });
  return sum(more) <= MORE_VIAS * gained;
}
