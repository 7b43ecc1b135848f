// Has the router draw a step of the layout plan on a board: a `route_step` operation becomes the tracks and vias that
// it stands for. Runs in the edit's thread, where the operations before it have been made in memory.

import { type BoardFile, copperLayers, type FootprintInfo } from "@gavrovesk/kicad/board";
import { connectivity, hasPad, islandsByNet } from "@gavrovesk/kicad/connectivity";
import { type CopperItem, copperItems, looseCopper, padsOf, segmentsOf } from "@gavrovesk/kicad/route";
import {
  dropsIn,
  dropsOn,
  endsLeadingOff,
  isOver,
  planes,
  type RoutedConnection,
  type RouteStepSpec,
  refOf,
  type StarvedPad,
  shortWays,
  spokes,
  spokesIn,
  spokesOn,
  toSmallPieces,
  toStray,
  withoutLoops,
} from "@gavrovesk/kicad/steproute";
import { toAgent } from "@gavrovesk/protocol/advice";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { plural } from "@gavrovesk/protocol/text";
import type { Refused } from "@gavrovesk/protocol/wire/design";
import { backVias, bypassNote, bypassVias, cutOffNote, cutOffPads, isCapacitor } from "../../layout/bypassvias.js";
import { farAside } from "../../layout/checks/aside.js";
import { plannedPins } from "../../layout/checks/floor.js";
import { branchFault } from "../../layout/checks/routing/branch.js";
import { farPinNote, farPins, filteredFar } from "../../layout/checks/routing/farfed.js";
import { nodesLedFar } from "../../layout/checks/routing/nodeways.js";
import { sensedFar } from "../../layout/checks/routing/sensed.js";
import { smoothedFar } from "../../layout/checks/routing/smoothed.js";
import { beyondPlan } from "../../layout/checks/routing/vias.js";
import { nodeOf, padsByNet } from "../../layout/checks/survey.js";
import { pinType } from "../../layout/classify/names.js";
import { isServed } from "../../layout/handrouted.js";
import { heatNote, heatVias, onUnwired } from "../../layout/heatvias.js";
import { matchNote, matchVias } from "../../layout/matchvias.js";
import type { LayoutRecord, RoutingStep } from "../../layout/model.js";
import { harmedGrounds, partedGrounds, partedNote } from "../../layout/partedgrounds.js";
import { returnNote, returnVias } from "../../layout/returnvias.js";
import {
  acrossCrystalsNote,
  aloneNote,
  alongAntennasNote,
  belowLinesNote,
  groundLostNote,
  hangingNote,
  NAMED,
  namedStep,
  roundaboutNote,
  routedOps,
  routeNotes,
  signalLayers,
  stepGeometry,
  stepSpec,
  throughGapsNote,
  throughPadsNote,
  underModulesNote,
  underNodesNote,
  untriedNote,
} from "../../layout/routestep.js";
import { leftToPlanes, missingPlanes, planesDone, stepProgress } from "../connectpool/progress.js";
import { activeStep, freedOffLoop, routeOffLoop } from "../connectpool.js";
import { doubledOn, type OfRouted, routedOn, untidyOn } from "../copper/clear.js";
import type { FileNames } from "../copper/names.js";
import { isRouted } from "../copper/routed.js";
import { copperOps, fullName, shortNet } from "../copper.js";
import type { CopperOp, PcbOp, RouteStepOp } from "../pcbops.js";
import { bluntedCorners } from "./bluntcorners.js";
import { anewFor, closedNote, offeredBy, type Room, roomFor, swapFor } from "./closed.js";
import { coarseNote } from "./coarse.js";
import { asTold, inFileNames } from "./filenames.js";
import { fitting } from "./fitting.js";
import { givingFor, givingNote } from "./giving.js";
import type { EditJob, HubCalls } from "./job.js";
import { cutNote, longerNote, roomNote } from "./longer.js";
import { routeWithRoom } from "./makeroom.js";
import { moreLayersNote, onMoreLayers } from "./morelayers.js";
import { carryOut, filled, keepsFills, Refusal, readStart, refuse } from "./operations.js";
import { pinNecks, pinNecksNote } from "./pinnecks.js";
import { isStarved, relieved, type Starved, starvedPads } from "./relief.js";
import { freeRound } from "./roundgrounds.js";
import { copperSettings } from "./settings.js";
import { singlyNotes } from "./singly.js";
import { goneNets, lacksVia } from "./steps.js";
import {
  looseOn,
  rejoinedNote,
  routeAgain,
  routeWhole,
  smallPiecesNote,
  spokesNote,
  type Tools,
  type WholeStep,
} from "./whole.js";
import { stoodNarrower, stoodWider, widthNotes } from "./widths.js";

export interface RouteJob extends EditJob {
  /** The `route_step`; the job's operations are those before it. */
  call: RouteStepOp;
}

/** What a call draws, and what there is to say of it: without operations, why it draws nothing. */
export interface DrawnStep {
  ok: true;
  ops: PcbOp[];
  notes: string[];
  /** All that it was to draw. */
  nets?: readonly string[];
  /** Whether it draws nothing though connections are open. */
  failed?: boolean;
}

export async function drawStep(asked: RouteJob, hub: HubCalls, signal: AbortSignal): Promise<DrawnStep | Refused> {
  let job = asked;
  try {
    const start = await readStart(asked, hub);
    job = inFileNames(asked, start.read);
    const { start: before, board, project } = await carryOut(job, start, hub, signal);
    if (!board || !before) return refuse("Not done: route_step needs the board.");
    const fill = (board: BoardFile) => filled(job, board, hub);
    const starved = (board: BoardFile, nets: readonly string[]) => starvedPads(job, { before, board }, nets, hub);
    const judge = { fill, starved, tellMade: (made: string | null) => void hub.tellMade(made) };
    const drawn = await draw(job, { before, start: await fill(board) }, project, judge, signal);
    const isByOld = drawn.ops.length > 0 && keepsFills(job, board);
    return asTold(isByOld ? { ...drawn, notes: [...drawn.notes, BY_OLD_FILLS] } : drawn, job);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return asTold(error.answer(), job);
  }
}

const BY_OLD_FILLS =
  "On this large board the router went by the pours as they were before the call. What its tracks cut off from them is among the opens; another route_step of that net joins it again.";

/** What KiCad makes of a board. */
interface Judge {
  fill(board: BoardFile): Promise<BoardFile>;
  starved(board: BoardFile, nets: readonly string[]): Promise<Starved>;
  tellMade(made: string | null): void;
}

interface Boards {
  /** As the call found it. */
  before: BoardFile;
  /** As the operations before the step leave it. */
  start: BoardFile;
}

/**
 * After so long the router takes up nothing more: who waits for minutes doubts that anything happens, and KiCad has to
 * fill and check after it.
 */
const ROUTE_MS = 90_000;
/** What a step that has to be drawn anew gets for that at least, also where its time is over. */
const ANEW_MS = 30_000;

/** Where nobody had the time to find out what closes a way, it may not be closed at all. */
const cutShort = ({ nets }: RoutingStep, { routed }: WholeStep): string => {
  const fewer = nets.length > 1 ? ", with fewer nets in a call" : "";
  const again = fewer || routed.length > 0 ? `: call it again for what is left${fewer}` : "";
  return `The step’s time was over before all ways were tried${again}.`;
};

async function draw(
  job: RouteJob,
  { before, start }: Boards,
  project: string | null,
  { fill, starved, tellMade }: Judge,
  signal: AbortSignal,
): Promise<DrawnStep> {
  const { call, layout, kicadClasses, antennas } = job;
  const asked = stepOf(call, layout, start, project, job.called?.names);
  const isAlone = asked.kind === "planes" && arePlanesAlone(asked, start);
  const step = withOwnPads(asked, layout, start);
  if (isAlone && step === asked)
    return nothing(
      `route_step ${step.id} has nothing to draw: its planes are filled. Pads join them by vias in a step that has these nets on the pads' layers, as the decoupling steps do.`,
    );
  const settings = copperSettings(layout, project, kicadClasses, start);
  const planned = stepSpec(step, layout, settings, start, antennas);
  const { rules } = planned;
  // The router's own pieces of track into pours give way: where a pad still lacks one, it gets another.
  const standing = spokesOn(start, step.nets).filter(({ item }) => isRouted(item));
  const drops = dropsOn(start, []).filter((drop) => drop.every(isRouted));
  const beside = drops.filter((drop) => drop.every(({ net }) => !step.nets.includes(net!)));
  const stood = stoodWider(before, start, settings);
  const narrow = stoodNarrower(before, start, settings);
  const spec: RouteStepSpec = {
    ...planned.spec,
    geometry: new Map(
      [...planned.spec.geometry].map(([net, size]) => [net, { ...size, width: narrow.get(net)?.width ?? size.width }]),
    ),
    ...(call.first && { first: padsFirst(call.first, start, step.nets) }),
    ...(stood.size > 0 && { stood }),
    until: Date.now() + ROUTE_MS,
    ...(standing.length > 0 && { yielding: standing.map(({ item }) => item.uuid) }),
    ...(beside.length > 0 && { drops: beside.map((drop) => drop.map(({ uuid }) => uuid)) }),
  };
  /** The edit draws a net as wide as its class, unless it is told another width. */
  const opsOf = (routes: readonly RoutedConnection[], { geometry } = spec) => {
    const routed = routes.map((route) => {
      const width = narrow.get(route.net)?.width;
      const isNarrow = width !== undefined && geometry.get(route.net)?.width === width;
      return isNarrow && !route.pair ? { width, ...route } : route;
    });
    return routedOps({ routed }, step.id);
  };
  const givenTo = (routes: readonly RoutedConnection[]): CopperItem[] => {
    const sizes = { geometry: geometryOf(unique(routes.map(({ net }) => net))) };
    return [
      ...spokesIn(routes, standing, sizes, rules).map(({ item }) => item),
      ...dropsIn(routes, drops, sizes, rules).flat(),
    ];
  };
  const geometryOf = (nets: readonly string[]) => stepGeometry(nets, layout, settings);
  /** By their nets: every try asks for the same ones again, and each takes 2 s on a board of 70 MB. */
  const specs = new Map<string, RouteStepSpec>();
  const specOf = (nets: string[], layers = spec.layers, on = start) => {
    const key = [...nets, "", ...layers].join("\0");
    const known =
      (on === start ? specs.get(key) : undefined) ??
      stepSpec(namedStep(nets, layers, null), layout, settings, on, antennas).spec;
    if (on === start) specs.set(key, known);
    return known;
  };
  const draws = (start: BoardFile, ops: readonly PcbOp[]) =>
    copperOps(start, ops as CopperOp[], settings, project === null ? {} : { project }).board;
  // They join their pads, too, which a track could only reach from the side.
  const own = heatVias(start, spec, rules, step.id);
  const all = [...own, ...heatVias(start, groundsBeside(start, step, specOf), rules, step.id)];
  const heat = step.id === NAMED ? onUnwired(start, all) : all;
  const heatOps = heat.map(({ op }) => op);
  const isLeft = routedOn(start, antennas);
  const leadingOff = removing(endsLeadingOff(start, spec, isLeft));
  const heated = heat.length + leadingOff.length > 0 ? draws(start, [...leadingOff, ...heatOps]) : start;
  const stray = toStray(heated, spec, rules, isRouted);
  const strayOps = opsOf(stray);
  const board = heat.length + stray.length > 0 ? await fill(draws(heated, strayOps)) : heated;
  const toolsOn = (start: BoardFile, by: RouteStepSpec): Tools => ({
    route: (board, spec) => routeOffLoop(board, spec, rules, signal, (made, of) => tellMade(madeWords(spec, made, of))),
    draw: (routed) => fill(draws(start, [...removing(givenTo(routed)), ...opsOf(routed, by)])),
    specOf,
  });
  const route = (start: BoardFile, spec: RouteStepSpec) =>
    routeWhole(start, spec, toolsOn(start, spec)).catch(refuseFor);
  const redraw = (made: WholeStep, nets: readonly string[], spec: RouteStepSpec, on = board) =>
    routeAgain(made, nets, spec, toolsOn(on, spec)).catch(refuseFor);
  const clearing = (nets: readonly string[]) => nets.map((net): PcbOp => ({ op: "remove_copper", net }));
  const without = (copper: readonly CopperItem[]) => fill(draws(board, removing(copper)));
  const freed = (board: BoardFile, spec: RouteStepSpec, others: readonly string[]) =>
    freedOffLoop(board, spec, rules, others, signal);
  const tools = { route, redraw, without, specOf, freed, drops };
  const tried = await routeWithRoom(board, spec, settings, layout, tools, signal);
  // Other ways may have ended on a branch, and lead more through it than it was drawn for.
  const anewBy = Math.max(spec.until!, Date.now() + ANEW_MS);
  const found = overloaded(tried.result, layout)
    ? await routeWithRoom(board, { ...withoutBranches(spec), until: anewBy }, settings, layout, tools, signal)
    : tried;
  const sizes = geometryOf(unique(found.result.drawn.map(({ net }) => net)));
  const replaced = [...found.gone, ...givenTo(found.result.drawn)];
  const sized = { ...spec, geometry: sizes };
  const drawAnew = async (routes: RoutedConnection[]) => {
    try {
      const start = found.gone.length > 0 ? draws(board, removing(found.gone)) : board;
      return await toolsOn(start, sized).draw(routes);
    } catch (error) {
      // What was drawn already stands, with all its ways.
      if (signal.aborted) throw error;
      console.error("Drawing a step without what other copper joins already failed:", error);
      return null;
    }
  };
  const made = await bare(found.result, board, replaced, sized, drawAnew);
  // What gave way may have been drawn again just as it was.
  const again = { routed: [], rejoined: [], drawn: [] };
  const best = isAlike(board, made.board)
    ? { ...found, result: { ...made, ...again }, moved: [], gone: [] }
    : { ...found, result: made };
  const { result, moved, gone } = best;
  const tryWithout = (nets: string[], spec: RouteStepSpec) =>
    routeOffLoop(draws(result.board, clearing(nets)), spec, rules, signal).catch(refuseFor);
  const coarse = coarseNote(result, spec, settings, job, project);
  const tryWith =
    (layers: readonly string[], viaBudget: number | null) =>
    async (board: BoardFile, nets: readonly string[], limit: Partial<RouteStepSpec>) => {
      const start = await fill(board);
      // What tracks keep from depends on those that are there.
      const { spec: own } = stepSpec(namedStep(nets, layers, viaBudget), layout, settings, start, antennas);
      return route(start, { ...own, ...limit });
    };
  const tryOn = tryWith(spec.layers, null);
  const { viaBudget } = step;
  const open = signalLayers(board, layout);
  const layers = copperLayers(board.layers.copper).filter((layer) => [...spec.layers, ...open].includes(layer));
  const onMore =
    coarse || step.kind === "planes"
      ? undefined
      : await onMoreLayers(result, spec, layers, settings, tryWith(layers, viaBudget), signal);
  const wider = onMore && moreLayersNote(onMore, spec, viaBudget);
  const room: Room =
    coarse || wider ? { freed: [], left: null } : await roomFor(best, settings, tools, tryWithout, signal, spec);
  const tryAfter = (ops: readonly PcbOp[], ...how: [readonly string[], Partial<RouteStepSpec>]) =>
    tryOn(draws(result.board, ops), ...how);
  const swap = coarse || wider ? undefined : await swapFor(best, settings, tryAfter, signal, spec);
  const anew =
    coarse || wider || room.left || swap ? undefined : await anewFor(board, best, settings, tryAfter, signal, spec);
  const moving = {
    route: tryOn,
    without: (board: BoardFile, copper: readonly CopperItem[]) => draws(board, removing(copper)),
  };
  const isHelped = coarse || wider || room.left || anew?.left;
  const aside = isHelped ? undefined : await givingFor(best, settings, layout, moving, signal, spec);
  // What it was at last may not be the best that it has found.
  tellMade("");
  const { rejoined, routed, drawn } = result;
  const { pads, unknown, added } = await relieved(
    result.board,
    await starved(result.board, step.nets),
    (board, pads) => spokes(board, pads, { geometry: geometryOf(unique(pads.map(({ net }) => net))) }, rules),
    (routes) => fill(draws(result.board, opsOf(routes))),
    (board) => starved(board, step.nets),
  );
  const short = shortOfSpokes(result.board, pads);
  const served = <Via extends { near: string }>(vias: readonly Via[]) =>
    vias.filter(({ near }) => isServed(start, refOf(near)));
  const feet = fitting(served(matchVias(result.board, settings, step.nets, step.id)), result.board, draws);
  const isAwaited = ({ offLayers }: { offLayers?: string }) => step.kind !== "planes" || offLayers === undefined;
  const necks = pinNecks(result.board, result.failed, settings, draws);
  const isUntried = !onMore && result.failed.filter(isAwaited).length > necks.length;
  const untried = isUntried ? untriedNote(step, spec.layers, board) : null;
  const back = fitting(served(returnVias(result.board, settings, step.nets, step.id)), feet.board, draws);
  const bypass = bypassOn(back.board, step, spec, { routed, rejoined }, served, draws);
  const parted = partedGrounds(board, bypass.far, [...routed, ...rejoined]);
  const cutOff = cutOffPads(board, result.board, [...routed, ...rejoined]);
  // While ways are missing, the advice is on these.
  const harmed = ({ board: made, routed, rejoined }: WholeStep) => harmedGrounds(board, made, [...routed, ...rejoined]);
  const harmedNow = [...cutOff, ...parted].map(({ name }) => name);
  const free =
    result.failed.length > 0 ? null : await freeRound(parted, routed, tryAfter, signal, spec, harmed, harmedNow);
  tellMade("");
  const vias = [...feet.ops, ...back.ops, ...bypass.ops];
  const more = [...opsOf(added), ...vias];
  const routeOn = (start: BoardFile, spec: RouteStepSpec) =>
    routeWhole(start, spec, {
      route: (board, spec) => routeOffLoop(board, spec, rules, signal),
      draw: (routed) => fill(draws(start, opsOf(routed))),
      specOf,
    }).catch(refuseFor);
  // Where a call is known that draws a pair side by side, its tracks need no ways one by one.
  const offered = offeredBy(room, anew, result);
  const pairs = (spec.pairs ?? []).filter(({ nets }) => !nets.every((net) => offered.includes(net)));
  const inPairs = { ...spec, pairs };
  const singly = await singlyNotes(result, more, inPairs, rules, settings, { route: routeOn, draw: draws }, signal);
  const drawnNets = unique(routed.map(({ net }) => net));
  const isJoined =
    own.some((each) => heat.includes(each)) || (stray.length + vias.length > 0 && result.failed.length === 0);
  const isNothing = routed.length + added.length === 0 && !isJoined;
  const nets = unique([...step.nets, ...drawn.map(({ net }) => net)]);
  const left = isNothing ? [] : leftLoose(start, result.board, nets, isLeft);
  // Where nothing is drawn, what leads nowhere stays, too.
  const stands = isNothing ? start : result.board;
  const tidied = left.length > 0 ? draws(stands, removing(left)) : stands;
  const loose = looseOn(tidied, step.nets);
  const rowOf = (net: string) => settings.geometry(net).row;
  const { lossy, far } = farPins(result.board, drawnNets, rowOf);
  // Where no way is drawn, none of this is.
  const besides = [
    heat.length > 0 && heatNote(heat),
    stray.length > 0 &&
      `Tracks join what lay beside its pads, and the ways go on from there: ${stray.map(({ net, from, to }) => `${from} → ${to} (${net})`).join(", ")}.`,
    feet.ops.length > 0 && matchNote(feet.ops),
    back.ops.length > 0 && returnNote(back.ops),
    bypass.ops.length > 0 && bypassNote(bypass.ops),
  ];
  const told = [
    ...widthNotes(routed, settings, narrow),
    ...lossy.map(toAgent),
    ...far.map((each) => farPinNote(each, spec.first)),
    ...filteredFar(result.board, drawnNets, rowOf).map(toAgent),
    ...sensedFar(result.board, drawnNets, rowOf).map(toAgent),
    ...smoothedFar(result.board, drawnNets, rowOf).map(toAgent),
    ...farAside(result.board, drawnNets, rowOf).map(toAgent),
    ...nodesLedFar(result.board, drawnNets, rowOf).map(toAgent),
    cutNote(result.board, routed, spec),
    longerNote(before, result.board, moved, rowOf, drawnNets),
    coarse ??
      wider ??
      (aside?.giving
        ? givingNote(aside.giving, spec)
        : (closedNote(board, spec, best, settings, room, {
            swap,
            anew,
            inVain: aside?.inVain,
            pinned: plannedPins(layout),
          }) ?? (best.isCutShort ? cutShort(step, result) : null))),
    best.fault,
    ...singly,
    pinNecksNote(necks),
    untried,
    short,
    ...besides,
    belowLinesNote([...routed, ...rejoined], spec),
    underModulesNote([...routed, ...rejoined], board, settings),
    throughGapsNote([...routed, ...rejoined], board, settings),
    underNodesNote([...routed, ...rejoined], result.board, settings),
    acrossCrystalsNote([...routed, ...rejoined], result.board, settings),
    groundLostNote(board, result.board, settings, drawnNets),
    cutOffNote(cutOff, [...rejoined.map(({ from }) => from), ...parted.map(({ name }) => name)]),
    parted.length > 0 && toAgent(partedNote(bypass.board, parted, free)),
    alongAntennasNote([...routed, ...rejoined], board, antennas),
    throughPadsNote(routed, spec),
    aloneNote(routed, spec),
    roundaboutNote(routed, isOver(spec) ? undefined : shortWays(result.board, spec, rules), spec.first),
    hangingNote(tidied, step.nets),
    call.nets !== undefined && planNote(step, layout, result.board),
    unknown !== null &&
      `DRC did not run on the routed board (${unknown}): pads may have too few spokes into their pours.`,
  ].filter((note) => typeof note === "string");
  const madeRoom = moved.length > 0 ? roomNote(board, result.board, moved, spec) : null;
  // What has no copper on the step's layers may have its via to the plane all the same.
  const failed = result.failed.filter(({ offLayers }) => !vias.some(({ near }) => near === offLayers));
  const notes = [...notesOn(step, { ...result, failed, loose }, madeRoom, added), ...told];
  if (isNothing) {
    const reasons = notes.filter((note) => !besides.includes(note));
    return {
      ...nothing(whyNothing(step, board, { ...result, loose }, reasons, short)),
      failed: result.failed.length > 0,
    };
  }
  const doubled = doubledOn(result.board, drawnNets, settings);
  const others = drawnNets.filter((net) => !doubled.includes(net));
  // What ends in a pour is only known once that is filled.
  const poured = planes(tidied, others);
  const joined = wholeOn(tidied, others).filter((net) => !poured.has(net));
  const tidying = (routed: OfRouted, nets: readonly string[]) =>
    untidyOn(tidied, nets, routed, isLeft).map((net): PcbOp => ({ op: "cleanup", net, routed }));
  const cleanups = [
    ...doubled.map((net): PcbOp => ({ op: "cleanup", net })),
    ...tidying("overlaid", others),
    ...tidying("overlong", joined),
    ...tidying("parted", others),
  ];
  const clean = cleanups.length > 0 ? draws(tidied, cleanups) : tidied;
  const ops = [
    ...[...leadingOff, ...heatOps, ...strayOps, ...removing(gone), ...removing(givenTo(drawn)), ...removing(left)],
    ...opsOf([...drawn, ...added]),
    ...vias,
    ...cleanups,
    ...bluntedCorners(before, clean, others, draws),
  ];
  return { ok: true, ops, notes, nets: step.nets };
}

/** Whether more can flow through a branch than the width for which it was drawn allows. */
const overloaded = ({ board, drawn }: WholeStep, layout: LayoutRecord): boolean =>
  drawn.some(({ net, width, path, connection }) => {
    if (width === undefined || width !== connection?.thinner) return false;
    const segments = path.flatMap((leg) => ("via" in leg ? [] : segmentsOf(leg, width)));
    return branchFault(board, layout, { net, width, isTap: true, segments }) !== null;
  });

const withoutBranches = (spec: RouteStepSpec): RouteStepSpec => ({
  ...spec,
  geometry: new Map([...spec.geometry].map(([net, { branches: _, ...size }]) => [net, size])),
});

/**
 * A drawn step without what of its ways joins nothing that other copper of their net doesn't. What they replace is none:
 * where they run as it did, they have its very uuids.
 */
async function bare(
  result: WholeStep,
  start: BoardFile,
  replaced: readonly CopperItem[],
  spec: Pick<RouteStepSpec, "geometry" | "taps" | "first">,
  draw: (routes: RoutedConnection[]) => Promise<BoardFile | null>,
): Promise<WholeStep> {
  const stood = new Set(copperItems(start).map(({ uuid }) => uuid));
  for (const { uuid } of replaced) stood.delete(uuid);
  const fresh = new Set(copperItems(result.board).flatMap(({ uuid }) => (stood.has(uuid) ? [] : uuid)));
  const left = withoutLoops(result.board, fresh, result.drawn, spec);
  if (left.every(([way], i) => way === result.drawn[i])) return result;
  const leftOf = new Map(result.drawn.map((way, i) => [way, left[i]!]));
  const drawn = left.flat();
  const routed = result.routed.flatMap((way) => leftOf.get(way) ?? way);
  const board = await draw(drawn);
  return board ? { ...result, drawn, routed, board } : result;
}

/** Whether two boards have the same tracks and vias. The router's are called by where they run. */
function isAlike(one: BoardFile, other: BoardFile): boolean {
  const [some, others] = [one, other].map((board) => new Set(copperItems(board).map(({ uuid }) => uuid)));
  return some!.size === others!.size && [...some!].every((uuid) => others!.has(uuid));
}

const removing = (items: readonly CopperItem[]): PcbOp[] =>
  [...groupBy(items, ({ net }) => net!)].map(([net, own]) => ({
    op: "remove_copper",
    net,
    uuids: own.map(({ uuid }) => uuid),
  }));

/** Those of some nets whose pads are all joined. */
const wholeOn = (board: BoardFile, nets: readonly string[]): string[] =>
  [...islandsByNet(board, nets)].flatMap(([net, islands]) => (islands.filter(hasPad).length === 1 ? net : []));

/**
 * The router's earlier tracks that lead nowhere now that their nets are joined: where a part has moved away from its
 * track, the new one goes on before the old end.
 */
function leftLoose(
  start: BoardFile,
  drawn: BoardFile,
  nets: readonly string[],
  isLeft: (item: CopperItem) => boolean,
): CopperItem[] {
  const whole = wholeOn(drawn, nets);
  const earlier = copperItems(start).filter((item) => item.net !== null && whole.includes(item.net));
  const uuids = new Set(earlier.filter(isLeft).map(({ uuid }) => uuid));
  return uuids.size === 0 ? [] : looseCopper(drawn, whole, { has: (uuid) => !uuids.has(uuid) });
}

/** Tells that nobody but this call knows of its via budget, where the plan's is less than the nets took. */
function planNote(step: RoutingStep, layout: LayoutRecord, board: BoardFile): string | null {
  const { viaBudget } = step;
  if (viaBudget === null) return null;
  const over = beyondPlan({ board, layout, deltaT: layout.settings.deltaT }, step);
  if (over.length === 0) return null;
  const calls = unique(over.map(({ allowing }) => `layout_edit ${allowing}, viaBudget: ${viaBudget}, reason}`));
  return `The viaBudget of ${viaBudget} is this call's alone, and LW-604 counts the vias of ${over.map(({ net }) => net).join(", ")} by the plan's. Where it is to hold, record it: ${calls.join("; ")}.`;
}

function refuseFor(error: Error): never {
  throw error instanceof Refusal ? error : new Refusal(`Not done: ${error.message}`);
}

/** How far the router is with a step; null for one that only leads pads to their planes again. */
function madeWords({ cutOff, moved = [] }: RouteStepSpec, made: number, of: number): string | null {
  if (cutOff) return null;
  const others = moved.length > 0 ? `, with ${plural(moved.length, "net")} making room` : "";
  return `${made} of ${plural(of, "connection")} made${others}`;
}

/**
 * Vias beside the ground of what a step serves. One that decouples, or draws only grounds, is for all its parts; any
 * other for those that it has joined to a supply, or to what a chip makes for itself (VCAP, DEC, VREF).
 */
function bypassOn(
  board: BoardFile,
  step: RoutingStep,
  { refs, geometry }: RouteStepSpec,
  { routed, rejoined }: Pick<WholeStep, "routed" | "rejoined">,
  served: <Via extends { near: string }>(vias: readonly Via[]) => Via[],
  draw: (board: BoardFile, ops: readonly PcbOp[]) => BoardFile,
) {
  const supplied = routed.filter(({ net }) => geometry.get(net)?.decoupled || isOfChip(board, net));
  const joined = new Set(supplied.flatMap(({ from, to }) => [refOf(from), refOf(to)]));
  const isForAll = step.kind === "decoupling" || step.nets.every((net) => isGround(net));
  const serves = (ref: string) => (isForAll ? refs.length === 0 || refs.includes(ref) : joined.has(ref));
  const caps = fitting(
    served(bypassVias(board, step, (part) => isCapacitor(part) && serves(part.reference))),
    board,
    draw,
  );
  // Most chips have their capacitors' beside them.
  const isChip = ({ reference }: FootprintInfo) => isIc(reference) && serves(reference);
  const chips = fitting(served(bypassVias(caps.board, step, isChip)), caps.board, draw);
  const back = backVias(chips.board, step, [...routed, ...rejoined], (on, via) => {
    const { ops, board } = fitting(served([via]), on, draw);
    return ops.length > 0 ? board : null;
  });
  return { ...back, ops: [...caps.ops, ...chips.ops, ...back.ops] };
}

/** Whether a net belongs to a chip's pin that neither hears nor tells a signal. */
const isOfChip = (board: BoardFile, net: string): boolean =>
  (padsByNet(board).get(net) ?? []).some((pad) => isIc(pad.part.reference) && OWN_PINS.includes(pinType(nodeOf(pad))));
const OWN_PINS = ["passive", "power_in", "power_out"];

/**
 * A step of the other grounds of the chips that a step leads to: its tracks would take the
 * room for the vias below them.
 */
function groundsBeside(board: BoardFile, { nets }: RoutingStep, specOf: (nets: string[]) => RouteStepSpec) {
  const parts = board
    .footprints()
    .filter(({ pads }) => pads.some(({ net }) => net !== undefined && nets.includes(net)));
  const grounds = parts.flatMap(({ pads }) => pads.flatMap(({ net = "" }) => (isGround(net) ? net : [])));
  const others = unique(grounds).filter((net) => !nets.includes(net));
  return { ...specOf(others), refs: parts.map(({ reference }) => reference) };
}

interface Told extends WholeStep {
  /** The nets with copper that reaches no pad. */
  loose: string[];
}

/** What there is to say of a drawn step: its summary, then what else came of it. */
function notesOn(step: RoutingStep, result: Told, room: string | null, added: RoutedConnection[]): string[] {
  const { failed, loose, board } = result;
  const aside = toSmallPieces(board, result.rejoined);
  const rejoined = result.rejoined.filter((way) => !aside.includes(way));
  const routed = result.routed.filter(({ net }) => step.nets.includes(net));
  return [
    ...(routed.length + failed.length > 0 ? routeNotes(step, { ...result, routed }) : []),
    ...(room !== null ? [room] : []),
    ...(rejoined.length > 0 ? [rejoinedNote(rejoined)] : []),
    ...(aside.length > 0 ? [smallPiecesNote(aside)] : []),
    ...(added.length > 0 ? [spokesNote(added)] : []),
    ...(loose.length > 0 ? [looseNote(loose)] : []),
  ];
}

const looseNote = (nets: readonly string[]) =>
  `Copper of ${nets.join(", ")} reaches no pad, and KiCad counts it as open: cleanup removes it.`;

/** Tells of the pads whose thermal relief stays as it is, since no piece of track helps them. */
function shortOfSpokes(board: BoardFile, starved: readonly StarvedPad[]): string | null {
  const names = starved.flatMap((each) => {
    const pad = padsOf(board).find(isStarved(each));
    return pad ? `${pad.ref}.${pad.number} (${pad.net})` : [];
  });
  return names.length > 0
    ? `These pads have too few spokes into their pours, and a piece of track finds no way from them: ${unique(names).join(", ")}. Make room beside them.`
    : null;
}

const nothing = (why: string): DrawnStep => ({ ok: true, ops: [], notes: [why] });

function whyNothing(
  step: RoutingStep,
  board: BoardFile,
  { failed, loose }: Told,
  notes: string[],
  starved: string | null,
): string {
  const { id, nets, refs } = step;
  if (failed.length > 0) return `route_step ${id} drew nothing. ${notes.slice(1).join(" ")}`.trim();
  const short = shortNet(board, nets);
  if (short !== null) refuse(`Not done: ${short}`);
  const left = loose.length > 0 ? ` ${looseNote(loose)}` : "";
  if (starved !== null) return `route_step ${id} drew nothing. ${starved}${left}`;
  const gone = goneNets(board, step);
  if (gone.length > 0)
    return `route_step ${id} has nothing to draw of ${nets.join(", ")}, but the board has no net ${gone.join(" or ")}. Where it has another name now, give the step that one (layout_edit step).${left}`;
  const served = refs.length > 0 ? ` that serves ${refs.join(", ")}` : "";
  return `route_step ${id} has nothing to draw: every connection of its nets (${nets.join(", ")})${served} is already made on the board. To draw them again, remove their copper first (remove_copper before route_step in the same call).${left}`;
}

/**
 * The router serves a step of planes only by joining pads to zones that are there; else it
 * would draw tracks in their place.
 */
function arePlanesAlone(step: RoutingStep, board: BoardFile): boolean {
  const { id, nets, layers } = step;
  const missing = missingPlanes(board, step);
  const where = missing.layers.length > 0 ? ` on ${missing.layers.join(" and ")}` : "";
  if (missing.nets.length > 0 || where)
    refuse(
      `Not done: ${id} is a step of planes, which are zones and not tracks. Draw the zones of ${(missing.nets.length > 0 ? missing.nets : nets).join(", ")}${where} first, in a call of their own (pcb_edit zone).`,
    );
  return layers.length > 0 && layers.every((layer) => layer.startsWith("In"));
}

/** A step of planes also draws what no other step leads to them, wherever that lies. */
function withOwnPads(step: RoutingStep, layout: LayoutRecord, board: BoardFile): RoutingStep {
  const refs = leftToPlanes(board, layout, step);
  return refs ? { ...step, kind: "signals", layers: signalLayers(board, layout), refs } : step;
}

/** The pads that the call joins first, all of one net that it draws. */
function padsFirst(first: string[], board: BoardFile, nets: readonly string[]): string[] {
  const netsOf = (name: string) =>
    padsOf(board).flatMap(({ ref, number, net }) => (`${ref}.${number}` === name && net ? net : []));
  const own = first.map(netsOf);
  if (!nets.some((net) => own.every((each) => each.includes(net))))
    refuse(
      `Not done: first lists pads of one net that the call draws; ${first.map((name, i) => `${name} is on ${own[i]![0] ?? "no net"}`).join(", ")}.`,
    );
  return first;
}

/** The layers to which the plan keeps the classes of some nets; undefined where one of them may run anywhere. */
function layersOfClasses(nets: readonly string[], { classes }: LayoutRecord): string[] | undefined {
  const own = nets.map((net) => classes.findLast((row) => row.nets.includes(net))?.layers ?? []);
  return own.every((layers) => layers.length > 0) ? unique(own.flat()) : undefined;
}

/** The step that a call means. */
function stepOf(
  { step, nets: asked, layers, viaBudget }: RouteStepOp,
  layout: LayoutRecord,
  board: BoardFile,
  project: string | null,
  called?: FileNames,
): RoutingStep {
  if (asked) {
    const names = board.netNames();
    const nets = unique(asked.map((net) => fullName(board, net, called)));
    const missing = nets.filter((net) => !names.includes(net));
    if (missing.length > 0)
      refuse(`Not done: ${shortNet(board, missing) ?? `${board.file} has no net ${missing.join(", ")}.`}`);
    const on = layers ?? layersOfClasses(nets, layout) ?? copperLayers(board.layers.copper);
    return namedStep(nets, on, viaBudget ?? null);
  }
  if (step !== undefined)
    return layout.steps.find(({ id }) => id === step) ?? refuse(`Not done: no routing step ${step}.`);
  return stepToDraw(layout, board, project) ?? activeStep(layout) ?? refuse("Not done: no active routing step.");
}

/**
 * The plan's next step that this board lacks: the plan's states are those of the project's
 * board, and this may be a draft.
 */
function stepToDraw(layout: LayoutRecord, board: BoardFile, project: string | null): RoutingStep | undefined {
  const steps = layout.steps.filter(({ state }) => state !== "deferred").sort((a, b) => a.order - b.order);
  const known = connectivity(board, new Set(steps.flatMap(({ nets }) => nets)));
  const isOpen = (step: RoutingStep) => stepProgress(board, step, known, layout).drawable > 0;
  return steps.find((step) => {
    if (step.kind !== "planes") return isOpen(step) || lacksVia(layout, board, step, project) !== undefined;
    const refs = leftToPlanes(board, layout, step);
    return !planesDone(board, step) || (refs !== null && isOpen({ ...step, refs }));
  });
}
