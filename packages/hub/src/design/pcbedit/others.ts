// Lets a step move tracks that earlier calls drew, of its own nets and of others: where they leave one of its connections no
// way, they are taken off and drawn again together with it, and vias that lead pads to their planes are set elsewhere. What
// lies in the way goes first, from pad to pad or branch; only where that isn't enough do whole nets: those that alone take the
// room before others, and supplies last. That holds only if the step lacks less afterwards, and no net that made room lacks
// more.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type CopperItem, removalOf, stretches } from "@gavrovesk/kicad/route";
import { type Drop, type Freed, isOver, planes, type RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { sum, unique } from "@gavrovesk/protocol/lists";
import { lineLength } from "@gavrovesk/protocol/point";
import { firstFew } from "@gavrovesk/protocol/text";
import { copperByNet, padsByNet } from "../../layout/checks/survey.js";
import type { LayoutRecord } from "../../layout/model.js";
import { sideOfPad } from "../../layout/slots.js";
import { isLocked, isRouted } from "../copper/routed.js";
import type { CopperSettings } from "../copper/types.js";
import { LONGER, ROUND } from "./longer.js";
import { whyFailed } from "./singly.js";
import type { WholeStep } from "./whole.js";

/** Where these run is settled by more than what is in their way. */
const SETTLED: ReadonlySet<ClassKind | null> = new Set([
  ...(["diff", "rf", "ground", "switching", "high-current", "high-voltage"] as const),
]);
/** After a try that has looked at so many states there is no further one: it would take minutes. */
const ENOUGH = 20_000_000;
/** The most nets that make room. */
const MOST = 12;
/** The most that first give up only what lies in the way. With more, that takes long, and seldom is enough. */
const MOST_SPARED = 4;
/** Widths this close are the same, in mm. */
const SAME = 1e-6;

export interface RoomTools {
  route(start: BoardFile, spec: RouteStepSpec): Promise<WholeStep>;
  /** The board without some tracks and vias, filled by KiCad. */
  without(copper: readonly CopperItem[]): Promise<BoardFile>;
  /** A step of these nets. */
  specOf(nets: string[]): RouteStepSpec;
  /** Which of some nets take the room of what a step lacks on a board. */
  freed(board: BoardFile, spec: RouteStepSpec, others: readonly string[]): Promise<Freed[]>;
  /** The ways to their planes that the router drew for other nets' pads. Those that are cut off get another. */
  drops: readonly Drop[];
}

interface Try {
  result: WholeStep;
  /** The nets of which tracks were drawn again with it. */
  moved: string[];
  /** Those tracks, and their vias, as they were. */
  gone: readonly CopperItem[];
}

interface Best extends Try {
  /** The nets for which no places were found that leave room for all. */
  tried: ReadonlySet<string>;
  /** Those that the step doesn't name and that alone stood in the way of such places: they would have been cut apart. */
  cuts: readonly string[];
  /** Whether the step's time was over before all places were tried. */
  isCutShort: boolean;
  /** What there is to say where a try has failed by itself. */
  fault: string | null;
}

/** How much of a step's time is left for the advice on what stays closed off, in ms. */
const ADVICE_MS = 15_000;

/** The step as it is drawn best. */
export async function routeWithRoom(
  board: BoardFile,
  given: RouteStepSpec,
  settings: CopperSettings,
  layout: LayoutRecord,
  tools: RoomTools,
  signal: AbortSignal,
): Promise<Best> {
  const { route, without, specOf, drops } = tools;
  const first: Try = { result: await route(board, given), moved: [], gone: [] };
  const spec = given.until === undefined ? given : { ...given, until: given.until - ADVICE_MS };
  const tried = new Set<string>();
  /** What lies in the way of any try, by its uuids. */
  const met = new Set<string>();
  let best = first;
  let last = first;
  let fault: string | null = null;
  /** How long the last try took, in ms. */
  let took = 0;
  const through = throughOuterPlanes(spec);
  const hasOuterPlane = through !== spec;
  /** Those for which all tracks stayed. */
  const plain = [first];
  /** What has made room in a try, by its uuids. */
  const done = new Set(hasOuterPlane ? [] : [""]);
  for (const areWhole of [false, true]) {
    // Whole nets make room for what the step lacks, not for what others did that made room in vain.
    const tries = [...plain];
    // To give up as little as possible must not take the time of what would do.
    const until = areWhole || spec.until === undefined ? spec.until : (Date.now() + spec.until) / 2;
    const limit = until === undefined ? {} : { until };
    while (best.result.failed.length > 0 && !isOver(limit) && fault === null) {
      const before = tries.at(-1)!;
      if (before.result.failed.length === 0 || before.result.states > ENOUGH) break;
      // What has made room may find itself closed in by others.
      const failed = tries.flatMap(({ result }) => result.failed);
      const closing = new Set(failed.flatMap(({ closedBy = [] }) => closedBy));
      for (const { inWay = [] } of failed) for (const uuid of inWay) met.add(uuid);
      const yielding = drops.flat().flatMap(({ net, uuid }) => (closing.has(net!) ? uuid : []));
      // Where vias to planes are enough, or ways through a plane, no net has to be drawn again.
      const isEnough = before === first && (hasOuterPlane || yielding.length > 0);
      const all = isEnough ? [] : makingRoom(board, closing, settings);
      const inWay = stretches(board, [...met]).filter(({ net }) => all.includes(net!));
      // Where some signals alone take the room, the others first stay as they are.
      const few =
        areWhole && before.moved.length === 0 ? await takingRoom(best.result, all, settings, tools, signal, spec) : [];
      const takers = few.map(({ by }) => by);
      const isLocal = unique(inWay.map(({ net }) => net)).length <= MOST_SPARED;
      const little = isLocal ? [inWay] : [];
      const inTurn = areWhole ? wholeInTurn(board, takers, all, inWay, settings) : little;
      // With time for one more try, it is not one that makes little room.
      const choices = until !== undefined && isOver({ until: until - 2 * took }) ? inTurn.slice(-2) : inTurn;
      const keyOf = (gone: readonly CopperItem[]) => [...gone.map(({ uuid }) => uuid), ...yielding].join();
      const gone = choices.find((each) => (isEnough || areWhole || each.length > 0) && !done.has(keyOf(each)));
      if (!gone) break;
      const moved = unique(gone.map(({ net }) => net!));
      const others = moved.filter((net) => !spec.nets.includes(net));
      const more = {
        ...{ ...withNets(through, specOf(moved)), ...(moved.length > 0 && limit) },
        // What makes room doesn't pay for it with the planes.
        ...(hasOuterPlane && { dearFor: new Map(others.map((net) => [net, spec.dear!])) }),
        moved,
        lostAt: best.result.failed.length,
        yielding: [...(spec.yielding ?? []), ...yielding],
      };
      const began = Date.now();
      try {
        const start = gone.length > 0 ? await without(gone) : board;
        last = { result: await route(start, more), moved, gone };
      } catch (error) {
        // What was drawn already stands, whatever ends a further try.
        if (signal.aborted) throw error;
        console.error(`Drawing ${moved.join(", ")} again to make room failed:`, error);
        fault = `Whether ${moved.join(", ") || "vias to planes"} could make room is not known: the search for that failed (${whyFailed(error)}).`;
        break;
      }
      took = Date.now() - began;
      // What had too little time for it may do with more.
      if (gone.length === 0 || !isOver(limit)) done.add(keyOf(gone));
      tries.push(last);
      if (gone.length === 0) plain.push(last);
      if (areWhole && last.result.failed.length > 0 && !isOver(spec)) for (const net of moved) tried.add(net);
      if (isBetter(board, spec, best.result, last, layout, settings)) best = last;
    }
  }
  const left = last === best ? [] : last.result.failed;
  const cuts = left.every(({ cuts }) => cuts) ? unique(left.map(({ cuts }) => cuts!)) : [];
  return { ...best, tried, cuts, fault, isCutShort: best.result.failed.length > 0 && isOver(spec) };
}

/**
 * What there is of whole nets to give up, one after the other: all of those that take the room, then of all that may make some.
 * A rail is worth more than a signal's way, so supplies first give up no more than lies in the way.
 */
function wholeInTurn(
  board: BoardFile,
  takers: readonly string[],
  all: readonly string[],
  inWay: readonly CopperItem[],
  { geometry }: Settings,
): CopperItem[][] {
  const wholeOf = (net: string) => copperByNet(board).get(net)!;
  const sparing = (net: string) =>
    geometry(net).kind === "power" ? inWay.filter((item) => item.net === net) : wholeOf(net);
  const first = takers.length > 0 ? [takers.flatMap(wholeOf)] : [];
  return [...first, all.flatMap(sparing), all.flatMap(wholeOf)];
}

/**
 * The step with planes on outer layers at the plain length of ways through them; itself without any. Kept whole, these crowd
 * all tracks on the other side, where they shut each other in. Ground on an inner layer is worth more than that.
 */
function throughOuterPlanes(spec: RouteStepSpec): RouteStepSpec {
  const { dear = new Map<string, number>() } = spec;
  const inner = [...dear].filter(([layer]) => layer.startsWith("In"));
  return inner.length < dear.size ? { ...spec, dear: new Map(inner) } : spec;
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

/** The nets that may make room for what a step could not draw: plain ones that only the router has drawn. */
function makingRoom(board: BoardFile, closing: ReadonlySet<string>, { geometry }: CopperSettings): string[] {
  const byNet = copperByNet(board);
  const others = [...closing].filter((net) => byNet.has(net));
  const poured = planes(board, others);
  return others
    .filter((net) => {
      const { controlled, kind, width } = geometry(net);
      const isAsNow = (item: CopperItem) => isRouted(item) && (item.kind === "via" || item.width <= width + SAME);
      return !controlled && !poured.has(net) && !SETTLED.has(kind) && byNet.get(net)!.every(isAsNow);
    })
    .slice(0, MOST);
}

/** How many vias more all such nets may have together for each connection that they made room for. */
const MORE_VIAS = 2;

/** Whether a further try, for which some nets made room, is worth it. */
function isBetter(
  start: BoardFile,
  { nets }: RouteStepSpec,
  { failed }: WholeStep,
  { result, moved, gone }: Try,
  { steps }: LayoutRecord,
  { geometry }: CopperSettings,
): boolean {
  const gained = failed.length - result.failed.length;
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

/** Those of a step's open connections that others' tracks close off. */
const closedIn = ({ failed }: Pick<WholeStep, "failed">) =>
  failed.filter(({ closedBy = [], late }) => closedBy.length > 0 && !late);

/** Those of the nets which close them off that may run elsewhere. */
function plainOnes({ board, failed }: Pick<WholeStep, "board" | "failed">, { geometry }: Settings): string[] {
  const closing = unique(closedIn({ failed }).flatMap(({ closedBy = [] }) => closedBy));
  const poured = planes(board, closing);
  return closing.filter((net) => {
    const { controlled, kind } = geometry(net);
    const drawn = copperByNet(board).get(net) ?? [];
    return drawn.length > 0 && !drawn.some(isLocked) && !controlled && !SETTLED.has(kind) && !poured.has(net);
  });
}

type Settings = Pick<CopperSettings, "geometry">;

/** The most nets that a call of `route_step` names. */
const MOST_NAMED = 16;
/** How long is looked for the nets that take others' room, in ms. */
const FREED_MS = 15_000;

/** Which signals among some nets take the room of what a step leaves closed off. None where the search for that fails. */
async function takingRoom(
  result: Pick<WholeStep, "board" | "failed">,
  among: readonly string[],
  { geometry }: Settings,
  { specOf, freed: freedOn }: Pick<RoomTools, "specOf" | "freed">,
  signal: AbortSignal,
  { until = Number.POSITIVE_INFINITY }: Pick<RouteStepSpec, "until">,
): Promise<Freed[]> {
  const nets = unique(closedIn(result).map(({ net }) => net));
  const isSignal = (net: string) => ["signal", null].includes(geometry(net).kind);
  const others = among.filter((net) => isSignal(net) && !nets.includes(net));
  if (nets.length === 0 || others.length === 0 || isOver({ until })) return [];
  const spec = { ...specOf(nets), until: Math.min(until, Date.now() + FREED_MS) };
  const freed = await freedOn(result.board, spec, others).catch((error) => {
    // What was drawn stands without it.
    if (signal.aborted) throw error;
    console.error(`Looking for what takes the room of ${nets.join(", ")} failed:`, error);
    return [];
  });
  // A call names no more nets.
  const named = (count: number) => unique(freed.slice(0, count).flatMap(({ by, nets }) => [by, ...nets]));
  return freed.filter((_, i) => named(i + 1).length <= MOST_NAMED);
}

/** What takes the room of connections that a step leaves closed off, and what a call that draws all of these anew would do. */
export interface Room {
  freed: readonly Freed[];
  /** The nets that this would still leave open; null where it would leave no fewer, or was tried before. */
  left: readonly string[] | null;
}

/** Tries the call that a step's answer may advise, without KiCad, in what is left of the step's time. */
export async function roomFor(
  { result, tried }: Pick<Best, "result" | "tried">,
  settings: Settings,
  tools: Pick<RoomTools, "specOf" | "freed">,
  route: (without: string[], spec: RouteStepSpec) => Promise<Pick<WholeStep, "failed">>,
  signal: AbortSignal,
  { until = Number.POSITIVE_INFINITY }: Pick<RouteStepSpec, "until">,
): Promise<Room> {
  const freed = await takingRoom(result, plainOnes(result, settings), settings, tools, signal, { until });
  const takers = freed.map(({ by }) => by);
  if (takers.every((net) => tried.has(net)) || isOver({ until })) return { freed, left: null };
  const nets = unique(freed.flatMap((each) => each.nets));
  const lostAt = closedIn(result).filter(({ net }) => nets.includes(net)).length;
  const spec = { ...tools.specOf([...nets, ...takers]), lostAt, until: Math.min(until, Date.now() + FREED_MS) };
  try {
    const { failed } = await route(takers, spec);
    return { freed, left: failed.length < lostAt ? unique(failed.map(({ net }) => net)) : null };
  } catch (error) {
    // What was drawn stands without the advice.
    if (signal.aborted) throw error;
    console.error(`Looking for ways for ${nets.join(", ")} together with ${takers.join(", ")} failed:`, error);
    return { freed, left: null };
  }
}

/** The most parts that are named as in the way. */
const MOST_PARTS = 6;

/** How an agent gets those connections drawn that others' tracks close off; null where none are. */
export function closedNote(
  start: BoardFile,
  { nets, layers }: Pick<RouteStepSpec, "nets" | "layers">,
  { result, moved, tried, cuts, isCutShort }: Omit<Best, "fault" | "gone">,
  settings: Settings,
  { freed, left }: Room = { freed: [], left: null },
): string | null {
  const { board, routed } = result;
  const closed = closedIn(result);
  if (closed.length === 0) return null;
  const barring = unique(closed.flatMap(({ without = [] }) => without));
  const takers = freed.map(({ by }) => by);
  const remedies = takers.flatMap((net) => strapText(board, net) ?? []);
  if (barring.length > 0) remedies.push(`move ${firstFew(barring, MOST_PARTS, ", ")}`);
  const room = `${remedies.map((each) => `${each}, `).join("")}${remedies.length > 0 ? "or " : ""}take another pin.`;
  // To find them takes a while on a rail with many branches.
  const known = new Map<string, readonly Removal[]>();
  const removals = (nets: readonly string[]) =>
    nets.flatMap((net) => {
      const found = known.get(net) ?? removalsOf(board, net, closed, settings);
      known.set(net, found);
      return found;
    });
  const anew = (nets: readonly string[], step: readonly string[]) =>
    `${removals(nets)
      .map(({ op }) => `${op}, `)
      .join("")}route_step {nets: ${JSON.stringify(step)}, layers: ${JSON.stringify(layers)}}.`;
  const handNote = (nets: readonly string[]) => {
    const drawn = removals(nets).flatMap(({ copper }) => copper);
    const byHand = unique(drawn.filter((item) => !isRouted(item)).map(({ net }) => net!));
    return byHand.length > 0 ? ` Some of ${byHand.join(", ")} was drawn by hand, and would be drawn anew.` : "";
  };
  const why = freed.map(({ by, nets }) => `${by}’s tracks take the room of ${nets.join(", ")}`).join("; ");
  const told = (text: string) => (why ? `${why}. ${text}` : text);
  if (left) {
    const named = unique([...freed.flatMap((each) => each.nets), ...takers]);
    const but = left.length > 0 ? ` but ${left.join(", ")}` : "";
    const rest = left.length > 0 ? ` For the rest, ${room}` : "";
    return told(
      `The router has found ways for all of these${but} where they are drawn together, in one call: ${anew(takers, named)}${handNote(takers)}${rest}`,
    );
  }
  // The nets that made room for those places have to go again: beside their tracks there is still no way. Where none did, it
  // was the step's own that ran elsewhere.
  const withCuts = unique([...closed.map(({ net }) => net), ...cuts, ...tried]);
  if (cuts.length > 0 && tried.size > 0 && withCuts.length <= MOST_NAMED)
    return told(
      `Places that leave room for all would cut ${cuts.join(", ")} apart. To have them looked for in a step that names that, too, and so may join it again, in one call: ${anew([...tried], withCuts)} If that leaves some, ${room}`,
    );
  const plain = plainOnes(result, settings).filter((net) => removals([net]).length > 0);
  const together = unique([...closed.map(({ net }) => net), ...plain]);
  const isUntried = plain.some((net) => copperByNet(start).has(net) && !moved.includes(net) && !tried.has(net));
  if (!isUntried || together.length > MOST_NAMED) {
    if (isCutShort && plain.length > 0)
      return told(
        `Other tracks leave these no way as they run now, and the step’s time was over while others’ places were tried: ${nets.length > 1 ? "name fewer nets in a call, or " : ""}${room}`,
      );
    // A further call begins from what this one drew.
    return told(
      plain.length > 0 && routed.length > 0
        ? `Other tracks leave these no way as they run now. Call it once more for these: from here, others may make room. If that leaves some, ${room}`
        : `Other tracks leave these no way: ${room}`,
    );
  }
  const late = isCutShort ? ", and the step’s time was over before others’ places were tried" : "";
  return told(
    `Tracks that stood before leave these no way${late}. To have places looked for that leave room for all, in one call: ${anew(plain, together)}${handNote(plain)} If that leaves some, ${room}`,
  );
}

interface Removal {
  /** As an agent writes it. */
  op: string;
  copper: readonly CopperItem[];
}

/** What takes a net's tracks out of the way of some connections: of a supply only from pad to pad where they lie in it. */
function removalsOf(
  board: BoardFile,
  net: string,
  closed: WholeStep["failed"],
  { geometry }: Settings,
): readonly Removal[] {
  // What has made room may have found no way back.
  const all = copperByNet(board).get(net) ?? [];
  if (all.length === 0) return [];
  if (geometry(net).kind !== "power") return [{ op: `remove_copper {net: "${net}"}`, copper: all }];
  const found: Removal[] = [];
  for (const item of all) {
    const isInWay = closed.some(({ inWay }) => inWay?.includes(item.uuid));
    if (!isInWay || found.some(({ copper }) => copper.some(({ uuid }) => uuid === item.uuid))) continue;
    const way = removalOf(board, item);
    const between = way?.between.map((pad) => `"${pad}"`).join(", ");
    if (way) found.push({ op: `remove_copper {net: "${net}", between: [${between}]}`, copper: way.copper });
  }
  return found;
}

/** What helps where a net joins pins on two sides of a chip to their pull-up alone, and has to run round the chip for that. */
function strapText(board: BoardFile, net: string): string | null {
  const pads = padsByNet(board).get(net) ?? [];
  const pins = pads.filter(({ part }) => isIc(part.reference));
  const others = pads.filter((pad) => !pins.includes(pad));
  const isStrap = others.length === 1 && prefixOf(others[0]!.part.reference) === "R";
  const [first, ...more] = pins;
  const last = more.find(
    (pin) => pin.part === first!.part && sideOfPad(pin.part, pin) !== sideOfPad(first!.part, first!),
  );
  if (!isStrap || !last) return null;
  const { reference } = last.part;
  return `give ${reference}.${first!.number} and ${reference}.${last.number}, which ${net} joins round ${reference}, a resistor each`;
}
