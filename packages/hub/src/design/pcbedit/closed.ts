// Tells how the connections get drawn that other nets' tracks close off, once what the step
// itself could move has not helped.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type CopperItem, removalsOf } from "@gavrovesk/kicad/route";
import { type Freed, isOver, planes, type RouteStepSpec, refOf } from "@gavrovesk/kicad/steproute";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { sum, unique } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import { isPassive } from "@gavrovesk/protocol/partvalue";
import { lineLength } from "@gavrovesk/protocol/point";
import { allOf, firstFew } from "@gavrovesk/protocol/text";
import { copperByNet, padsByNet } from "../../layout/checks/survey.js";
import { removing } from "../../layout/checks/words.js";
import { FEW_PADS } from "../../layout/place/walled.js";
import { sideOfPad } from "../../layout/slots.js";
import { isRouted } from "../copper/routed.js";
import type { PcbOp } from "../pcbops.js";
import type { Best, Try } from "./makeroom.js";
import {
  closedIn,
  FREED_MS,
  givesParts,
  hasChoice,
  isSwap,
  MOST_NAMED,
  offeredOnes,
  partsOf,
  type Settings,
  stillOpen,
  type TakerTools,
  takingRoom,
} from "./others.js";
import type { WholeStep } from "./whole.js";

/**
 * What takes the room of connections that a step leaves closed off, and what a call that draws all of these anew would
 * do.
 */
export interface Room {
  freed: readonly Freed[];
  /** What this would still leave open; null where that is no less, or it was tried before. */
  left: readonly Link[] | null;
}

type Link = Pick<WholeStep["failed"][number], "net" | "from" | "to">;

/** Tries the call that a step's answer may advise, without KiCad, in what is left of the step's time. */
export async function roomFor(
  { result, tried }: Pick<Best, "result" | "tried">,
  settings: Settings,
  tools: TakerTools,
  route: (without: string[], spec: RouteStepSpec) => Promise<Pick<WholeStep, "failed">>,
  signal: AbortSignal,
  { until = Number.POSITIVE_INFINITY }: Pick<RouteStepSpec, "until">,
): Promise<Room> {
  const freed = await takingRoom(result, offeredOnes(result, settings), settings, tools, signal, { until });
  const takers = freed.map(({ by }) => by);
  if (takers.every((net) => tried.has(net)) || isOver({ until })) return { freed, left: null };
  const nets = unique(freed.flatMap((each) => each.nets));
  const lostAt = closedIn(result).filter(({ net }) => nets.includes(net)).length;
  const spec = { ...tools.specOf([...nets, ...takers]), lostAt, until: Math.min(until, Date.now() + FREED_MS) };
  try {
    const open = stillOpen(await route(takers, spec));
    return { freed, left: open.length < lostAt ? open : null };
  } catch (error) {
    // What was drawn stands without the advice.
    if (signal.aborted) throw error;
    console.error(`Looking for ways for ${nets.join(", ")} together with ${takers.join(", ")} failed:`, error);
    return { freed, left: null };
  }
}

/** Draws some nets anew on the board as the step leaves it, after further operations. */
export type RouteAfter = (
  after: readonly PcbOp[],
  nets: readonly string[],
  limit: Partial<RouteStepSpec>,
) => Promise<WholeStep>;

/** What may be had for ways that others lose, or that make others longer than a step draws them unasked. */
export interface Swap extends Pick<Try, "result" | "moved"> {
  /** What has to go for it. */
  removals: readonly Removal[];
}

/**
 * Tries the call that has ways for pads which can't be led elsewhere, and none for others instead, which can: those
 * tries that did so had ended with the first connection without one.
 */
export async function swapFor(
  { result, inVain }: Pick<Best, "result" | "inVain">,
  settings: Settings,
  route: RouteAfter,
  signal: AbortSignal,
  { until = Number.POSITIVE_INFINITY }: Pick<RouteStepSpec, "until">,
): Promise<Swap | undefined> {
  const closed = closedIn(result);
  const bound = closed.filter((link) => !hasChoice(result.board, link, settings));
  const swaps = bound.length > 0 ? inVain.filter((each) => isSwap(each.result, bound, settings)) : [];
  const offers = new Map<string, Pick<Swap, "moved" | "removals">>();
  const offer = (moved: string[], removals: readonly Removal[]) => {
    // All of a short net may be what lies between two pads.
    const uuids = removals.flatMap(({ copper }) => copper.map(({ uuid }) => uuid));
    const key = uuids.sort(plainOrder).join();
    if (removals.length > 0 && !offers.has(key)) offers.set(key, { moved, removals });
  };
  for (const { moved, gone } of swaps) {
    // Others made room for what the step has drawn elsewhere since.
    const inWay = moved.filter((net) => closed.some(({ closedBy = [] }) => closedBy.includes(net)));
    for (const nets of [inWay, moved]) {
      offer(
        nets,
        nets.flatMap((net) => removalsFor(result.board, net, closed, settings)),
      );
      const isWhole = (net: string) => gone.filter((item) => item.net === net).length >= copperOf(result, net).length;
      if (nets.every(isWhole))
        offer(
          nets,
          nets.map((net) => removalOf(net, copperOf(result, net))),
        );
    }
  }
  for (const { moved, removals } of offers.values()) {
    if (isOver({ until })) return undefined;
    const nets = unique([...closed.map(({ net }) => net), ...moved]);
    try {
      const ops = removals.map(({ does }) => does);
      const made = await route(ops, nets, { lostAt: closed.length + 1, until });
      const isNoWorse = !made.isGivenUp && made.failed.length <= closed.length;
      if (isNoWorse && isSwap(made, bound, settings)) return { result: made, moved, removals };
    } catch (error) {
      // What was drawn stands without the advice.
      if (signal.aborted) throw error;
      console.error(`Looking for ways beside those of ${moved.join(", ")} failed:`, error);
    }
  }
  return undefined;
}

const copperOf = ({ board }: Pick<WholeStep, "board">, net: string) => copperByNet(board).get(net) ?? [];

/** " VBUS then takes 85 mm of track instead of 53.": a step makes nothing so much longer unasked. */
function costNote(before: Pick<WholeStep, "board">, { result, moved }: Swap): string {
  const longer = moved.flatMap((net) => {
    const [had, has] = [before, result].map((each) =>
      Math.round(sum(copperOf(each, net).map(({ points }) => lineLength(points)))),
    );
    return has! > had! ? `${net} then takes ${has} mm of track instead of ${had}` : [];
  });
  return longer.length > 0 ? ` ${longer.join(", ")}.` : "";
}

/** A try that has less time comes to nothing. */
const LEAST_MS = 5000;

/** What drawing other nets anew together with what is left would come to. */
export interface Anew {
  /** Those nets. */
  nets: readonly string[];
  /** What would still be open; null where that is no less. */
  left: readonly Link[] | null;
}

/**
 * Tries the call that draws anew what stood in the way before the step, also by hand. Undefined
 * where there is none, or no time.
 */
export async function anewFor(
  start: BoardFile,
  best: Pick<Best, "result" | "moved" | "tried">,
  settings: Settings,
  route: RouteAfter,
  signal: AbortSignal,
  { until = Number.POSITIVE_INFINITY }: Pick<RouteStepSpec, "until">,
): Promise<Anew | undefined> {
  const { result } = best;
  const closed = closedIn(result);
  const nets = untried(start, best, settings);
  // KiCad fills the board before and after, which alone takes a while.
  if (nets.length === 0 || isOver({ until: until - LEAST_MS })) return undefined;
  const ops = nets.flatMap((net) => removalsFor(result.board, net, closed, settings)).map(({ does }) => does);
  try {
    const made = await route(ops, together(closed, nets), { lostAt: closed.length, until });
    // What it had no time for may still be there.
    if (isOver({ until })) return undefined;
    const open = stillOpen(made);
    return { nets, left: made.isGivenUp || open.length >= closed.length ? null : open };
  } catch (error) {
    // What was drawn stands without the advice.
    if (signal.aborted) throw error;
    console.error(`Looking for ways together with ${nets.join(", ")} failed:`, error);
    return undefined;
  }
}

/**
 * The nets in the way of what is left that may run elsewhere, if the step has not tried all of
 * them, and one call can name them.
 */
function untried(
  start: BoardFile,
  { result, moved, tried }: Pick<Best, "result" | "moved" | "tried">,
  settings: Settings,
): string[] {
  const closed = closedIn(result);
  const plain = offeredOnes(result, settings).filter(
    (net) => removalsFor(result.board, net, closed, settings).length > 0,
  );
  const isUntried = plain.some((net) => copperByNet(start).has(net) && !moved.includes(net) && !tried.has(net));
  return isUntried && together(closed, plain).length <= MOST_NAMED ? plain : [];
}

const together = (closed: WholeStep["failed"], nets: readonly string[]): string[] =>
  unique([...closed.map(({ net }) => net), ...nets]);

/** The nets for which one of these calls has ways. */
export function offeredBy(room: Room, anew: Anew | undefined, result: Pick<WholeStep, "failed">): string[] {
  const { left } = room.left ? room : (anew ?? { left: null });
  if (!left) return [];
  const nets = room.left ? room.freed.flatMap((each) => each.nets) : closedIn(result).map(({ net }) => net);
  return nets.filter((net) => !left.some((link) => link.net === net));
}

/** The most parts that are named as in the way, and the most nets round a pin. */
const MOST_PARTS = 6;
const MOST_WALLS = 4;

/** What else was tried for them. */
interface Tried {
  swap?: Swap | undefined;
  anew?: Anew | undefined;
  /** The parts that were tried elsewhere, and still left no way. */
  inVain?: readonly string[] | undefined;
  /** The parts that the plan keeps where they are. */
  pinned?: ReadonlySet<string>;
}

/** How an agent gets those connections drawn that others' tracks close off; null where none are. */
export function closedNote(
  start: BoardFile,
  { nets, layers }: Pick<RouteStepSpec, "nets" | "layers">,
  { result, moved, tried, cuts, parted = [], isCutShort }: Omit<Best, "fault" | "gone" | "inVain">,
  settings: Settings,
  { freed, left }: Room = { freed: [], left: null },
  { swap, anew, inVain = [], pinned }: Tried = {},
): string | null {
  const { board } = result;
  const closed = closedIn(result);
  if (closed.length === 0) return null;
  const mayMove = (ref: string) => !pinned?.has(ref) && !board.footprint(ref)?.locked;
  const takers = freed.map(({ by }) => by);
  const isBound = (link: (typeof closed)[number]) => !hasChoice(board, link, settings);
  // A small part is moved sooner than the chip beside it, on whose place others go by. Where the trouble lies at the
  // other end, that would help nothing.
  const isSmall = (ref: string) => (board.footprint(ref)?.pads.length ?? 0) <= FEW_PADS;
  const isFreed =
    ({ shut }: (typeof closed)[number]) =>
    (ref: string) =>
      !shut || shut.some(({ pin }) => refOf(pin) === ref);
  const remediesFor = (links: typeof closed) => {
    const barring = unique(links.flatMap(({ without = [] }) => without)).filter(
      (ref) => !inVain.includes(ref) && mayMove(ref),
    );
    const bound = links.filter(isBound);
    const atEnds = bound.flatMap(
      (link) =>
        partsOf(link)
          .filter((ref) => isSmall(ref) && mayMove(ref) && isFreed(link)(ref))
          .sort((a, b) => Number(isPassive(b)) - Number(isPassive(a)))[0] ?? [],
    );
    const remedies = takers.flatMap((net) => strapText(board, net) ?? []);
    const toMove = unique([...barring, ...atEnds]);
    if (toMove.length > 0) remedies.push(`move ${firstFew(toMove, MOST_PARTS, ", ")}`);
    if (bound.length < links.length) remedies.push("take another pin");
    if (remedies.length === 0) remedies.push("move what is in their way");
    const last = remedies.pop();
    return `${remedies.map((each) => `${each}, `).join("")}${remedies.length > 0 ? "or " : ""}${last}.`;
  };
  const room = remediesFor(closed);
  // To find them takes a while on a rail with many branches.
  const known = new Map<string, readonly Removal[]>();
  const removals = (nets: readonly string[]) =>
    nets.flatMap((net) => {
      const found = known.get(net) ?? removalsFor(board, net, closed, settings);
      known.set(net, found);
      return found;
    });
  const call = (nets: readonly string[], step: readonly string[], taken: readonly Removal[] = removals(nets)) =>
    `${taken
      .map(({ op }) => `${op}, `)
      .join("")}route_step {nets: ${JSON.stringify(step)}, layers: ${JSON.stringify(layers)}}.`;
  const handNote = (nets: readonly string[], taken: readonly Removal[] = removals(nets)) => {
    const drawn = taken.flatMap(({ copper }) => copper);
    const byHand = unique(drawn.filter((item) => !isRouted(item)).map(({ net }) => net!));
    return byHand.length > 0 ? ` Some of ${byHand.join(", ")} was drawn by hand, and would be drawn anew.` : "";
  };
  const why = freed.map(({ by, nets }) => `${by}’s tracks take the room of ${nets.join(", ")}`).join("; ");
  const whose = firstFew(unique(closed.map(({ net }) => net)), MOST_PARTS, ", ");
  const pins = unique(closed.flatMap(({ shut = [] }) => shut.map(({ pin }) => pin)));
  const walls = pins.flatMap((pin) => {
    const at = closed.flatMap(({ shut = [] }) => shut.filter((each) => each.pin === pin));
    const by = unique(at.flatMap((each) => each.by));
    const { width, via, layers } = at[0]!;
    // A finer track, a smaller via or another layer may yet lead out.
    const size = `a track of ${width} mm on ${layers.join(", ")}${via === undefined ? "" : ` with vias of ${via} mm`}`;
    return by.length > 0 ? `${pin} is shut in by tracks of ${firstFew(by, MOST_WALLS, ", ")} for ${size}` : [];
  });
  const told = (text: string) => (why ? `${why}. ${text}` : text);
  const toldWhy = (text: string) => told([firstFew(walls, MOST_PARTS, "; "), text].filter(Boolean).join(". "));
  const found = (
    nets: readonly string[],
    named: readonly string[],
    left: readonly Link[],
    doubt = "",
    taken: readonly Removal[] = removals(nets),
  ) => {
    const names = left.map(({ net, from, to }) => `${net} ${from} → ${to}`);
    const but = left.length > 0 ? ` but ${firstFew(names, MOST_PARTS, ", ")}` : "";
    // What made room may have no way back instead. The call itself lets more make room than was tried, and may join all.
    const lacking = closed.filter(({ net, from }) =>
      left.some((link) => link.net === net && [link.from, link.to].includes(from)),
    );
    const rest = left.length > 0 ? ` If that leaves some, ${remediesFor(lacking.length > 0 ? lacking : closed)}` : "";
    return told(
      `The router has found ways for all of these${but} where they are drawn together, in one call: ${call(nets, named, taken)}${doubt}${handNote(nets, taken)}${rest}`,
    );
  };
  if (left) {
    const named = unique([...freed.flatMap((each) => each.nets), ...takers]);
    // They were looked for without KiCad, which fills the planes round them: a step joins only its own nets' again.
    const others = board.netNames().filter((net) => !named.includes(net));
    const cut = [...planes(board, others)].flatMap(([net, plane]) =>
      plane.some(({ layer }) => layers.includes(layer)) ? net : [],
    );
    const all = [...named, ...cut];
    const doubt =
      cut.length > 0
        ? ` Whether the new tracks cut off pads of ${allOf(cut)} that are joined now shows only once KiCad fills that anew: should more be open then, restore the version before.`
        : "";
    if (all.length <= MOST_NAMED) return found(takers, all, left, doubt);
    return found(takers, named, left, " Those that would cut a plane apart stay open.");
  }
  if (anew?.left) return found(anew.nets, together(closed, anew.nets), anew.left);
  // The nets that made room for those places have to go again: beside their tracks there is still no way. Where none
  // did, and no via either, it was the step's own that ran elsewhere.
  const [cut, gone] = parted.length > 0 ? [parted, []] : [cuts, [...tried]];
  const withCuts = unique([...closed.map(({ net }) => net), ...cut, ...gone]);
  if (cut.length > 0 && (parted.length > 0 || gone.length > 0) && withCuts.length <= MOST_NAMED)
    return told(
      `Places that leave room for all would cut ${cut.join(", ")} apart. To have them looked for in a step that names that, too, and so may join it again, in one call: ${call(gone, withCuts)} If that leaves some, ${room}`,
    );
  if (swap) {
    const { moved, result: made, removals } = swap;
    if (made.failed.length === 0) return found(moved, together(closed, moved), [], costNote(result, swap), removals);
    const lost = made.failed.map(({ net, from, to }) => `${net} ${from} → ${to}`);
    return told(
      `There is a way from ${allOf(unique(closed.filter(isBound).map(({ from }) => from)))} where ${allOf(moved)} ${moved.length > 1 ? "make" : "makes"} room, but then ${allOf(lost)} ${lost.length > 1 ? "have" : "has"} none, unless others make room in turn, and may take another pin. Where ${lost.length > 1 ? "they" : "it"} can, in one call: ${call(moved, together(closed, moved), removals)}${handNote(moved, removals)} Or ${room}`,
    );
  }
  // What was tried in vain is no advice.
  const plain = anew ? [] : untried(start, { result, moved, tried }, settings);
  if (plain.length === 0) {
    if (isCutShort && offeredOnes(result, settings).length > 0)
      return toldWhy(
        `Other tracks leave ${whose} no way as they run now, and the step’s time was over while others’ places were tried: ${nets.length > 1 ? "name fewer nets in a call, or " : ""}${room}`,
      );
    return toldWhy(`Other tracks leave ${whose} no way. Untried, but may help: ${room}`);
  }
  const late = isCutShort ? ", and the step’s time was over before others’ places were tried" : "";
  return toldWhy(
    `Tracks that stood before leave ${whose} no way${late}. To have places looked for that leave room for all, in one call: ${call(plain, together(closed, plain))}${handNote(plain)} If that leaves some, ${room}`,
  );
}

interface Removal {
  /** As an agent writes it. */
  op: string;
  does: PcbOp;
  copper: readonly CopperItem[];
}

const removalOf = (net: string, copper: readonly CopperItem[]): Removal => ({
  ...{ op: `remove_copper {net: "${net}"}`, does: { op: "remove_copper", net }, copper },
});

/**
 * What takes a net's tracks out of the way of some connections: of a supply or a load only from pad to pad where they
 * lie in it.
 */
function removalsFor(
  board: BoardFile,
  net: string,
  closed: WholeStep["failed"],
  settings: Settings,
): readonly Removal[] {
  // What has made room may have found no way back.
  const all = copperByNet(board).get(net) ?? [];
  if (all.length === 0) return [];
  if (!givesParts(net, settings)) return [removalOf(net, all)];
  const inWay = all.filter(({ uuid }) => closed.some((each) => each.inWay?.includes(uuid)));
  return removalsOf(board, inWay).removals.map(({ between, copper }) => ({
    op: removing(net, between),
    does: { op: "remove_copper", net, between },
    copper,
  }));
}

/**
 * What helps where a net joins pins on two sides of a chip to their pull-up alone, and has to
 * run round the chip for that.
 */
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
