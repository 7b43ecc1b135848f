// Which nets leave the open connections of a step no way, and which of those may run elsewhere.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { CopperItem } from "@gavrovesk/kicad/route";
import { type Freed, isOver, planes, type RouteStepSpec, refOf } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { unique } from "@gavrovesk/protocol/lists";
import { type BoardPad, copperByNet, padsByNet } from "../../layout/checks/survey.js";
import { DEBUG_CLOCK, fnMatches, isCrystal, ONE_PIN, ownName, PORT, pinFn } from "../../layout/classify/names.js";
import { isConnector, toldOf } from "../../layout/roles/parts.js";
import { isForProbe } from "../../layout/taps.js";
import { isLocked, isRouted } from "../copper/routed.js";
import type { CopperSettings } from "../copper/types.js";
import type { WholeStep } from "./whole.js";

/** Where these run is settled by more than what is in their way. */
const SETTLED: ReadonlySet<ClassKind | null> = new Set([
  ...(["diff", "rf", "ground", "switching", "high-current", "high-voltage"] as const),
]);
/** The most nets that make room. */
const MOST = 12;
/** Widths this close are the same, in mm. */
const SAME = 1e-6;

export type Settings = Pick<CopperSettings, "geometry">;

export interface TakerTools {
  /** A step of these nets, on the same layers unless others are given; `on` is the board that it begins on. */
  specOf(nets: string[], layers?: readonly string[], on?: BoardFile): RouteStepSpec;
  /** Which of some nets take the room of what a step lacks on a board. */
  freed(board: BoardFile, spec: RouteStepSpec, others: readonly string[]): Promise<Freed[]>;
}

/** Whether only a net's branches may run elsewhere, such as a shunt's sense line: the load's way is settled. */
export const givesBranches = (net: string, { geometry }: Settings): boolean => geometry(net).kind === "high-current";

/** Whether a net first gives up no more than lies in the way, also where whole nets make room. */
export const givesParts = (net: string, settings: Settings): boolean =>
  settings.geometry(net).kind === "power" || givesBranches(net, settings);

/** Whether all of a net's tracks that are in the way are thinner than the load's current takes: they lead to inputs. */
export function isBranch(drawn: readonly CopperItem[], inWay: ReadonlySet<string>, width: number): boolean {
  const tracks = drawn.filter(({ kind, uuid }) => kind !== "via" && inWay.has(uuid));
  return tracks.length > 0 && tracks.every((item) => item.width < width - SAME);
}

/**
 * The nets that may make room for what a step could not draw: plain ones that only the router has drawn. `inWay` has
 * the copper that lies across its ways.
 */
export function makingRoom(
  board: BoardFile,
  closing: ReadonlySet<string>,
  settings: Settings,
  inWay: ReadonlySet<string> = new Set(),
): string[] {
  const { geometry } = settings;
  const byNet = copperByNet(board);
  const others = [...closing].filter((net) => byNet.has(net));
  const poured = planes(board, others);
  return others
    .filter((net) => {
      const { controlled, kind, width } = geometry(net);
      const isAsNow = (item: CopperItem) => isRouted(item) && (item.kind === "via" || item.width <= width + SAME);
      const drawn = byNet.get(net)!;
      const isFree = !SETTLED.has(kind) || (givesBranches(net, settings) && isBranch(drawn, inWay, width));
      return !controlled && !poured.has(net) && isFree && drawn.every(isAsNow);
    })
    .slice(0, MOST);
}

/** What a step leaves without a way: not what thin tracks join already. */
export const stillOpen = ({ failed }: Pick<WholeStep, "failed">) => failed.filter(({ isThin }) => !isThin);

/** Those of a step's open connections that others' tracks close off. */
export const closedIn = ({ failed }: Pick<WholeStep, "failed">) =>
  failed.filter(({ closedBy = [], late }) => closedBy.length > 0 && !late);

/** Those of the nets which close them off that may run elsewhere. */
export function plainOnes({ board, failed }: Pick<WholeStep, "board" | "failed">, { geometry }: Settings): string[] {
  const closing = unique(closedIn({ failed }).flatMap(({ closedBy = [] }) => closedBy));
  const poured = planes(board, closing);
  return closing.filter((net) => {
    const { controlled, kind } = geometry(net);
    const drawn = copperByNet(board).get(net) ?? [];
    return drawn.length > 0 && !drawn.some(isLocked) && !controlled && !SETTLED.has(kind) && !poured.has(net);
  });
}

/** The same for an advised call, in which nothing keeps a crystal's short lines from vias and ways round others. */
export const offeredOnes = (result: Pick<WholeStep, "board" | "failed">, settings: Settings): string[] =>
  plainOnes(result, settings).filter(
    (net) => !(padsByNet(result.board).get(net) ?? []).some(({ part }) => isCrystal(part.reference)),
  );

/** The parts at a connection's ends: it may also end on a track, a via or a plane, whose names are several words. */
export const partsOf = ({ from, to }: WholeStep["failed"][number]): string[] =>
  [from, to].flatMap((end) => (end.includes(" ") ? [] : refOf(end)));

/**
 * Whether a connection may leave from another pin: what a supply or a ground feeds has none,
 * nor have most pins of chips. Where one of its pins is shut in, it is that one which counts.
 */
export function hasChoice(board: BoardFile, link: WholeStep["failed"][number], { geometry }: Settings): boolean {
  const { net, from, to, shut } = link;
  const isSupply = isGround(net) || geometry(net).kind === "power" || to === `the ${net} plane`;
  const ends = shut?.map(({ pin }) => pin) ?? [from, to];
  return !isSupply && !hasOnePin(board, net) && ends.some((end) => !end.includes(" ") && isInterchangeable(board, end));
}

/** Whether a net belongs to certain pins, though their names may be those of ports: a debugger's, or a crystal's. */
function hasOnePin(board: BoardFile, net: string): boolean {
  const name = ownName(net);
  const isBound = ({ part }: BoardPad) => isCrystal(part.reference) || isForProbe(part);
  return ONE_PIN.test(name) || DEBUG_CLOCK.test(name) || (padsByNet(board).get(net) ?? []).some(isBound);
}

/**
 * Whether a pad does what any other of its part may do: a processor's port, or a connector's
 * pin without a name of its own.
 */
function isInterchangeable(board: BoardFile, name: string): boolean {
  const reference = refOf(name);
  const part = board.footprint(reference);
  const pin = name.slice(reference.length + 1);
  const fn = part?.pads.find(({ number }) => number === pin)?.pinfunction ?? null;
  if (isIc(reference)) return fnMatches({ fn, pin }, PORT);
  return part !== undefined && isConnector(toldOf(part)) && /^(?:Pin_?)?\d*$/i.test(pinFn({ fn, pin }));
}

/** Whether a try has found ways for some connections, and none for others instead that may leave from other pins. */
export const isSwap = ({ board, routed, failed }: WholeStep, links: WholeStep["failed"], settings: Settings): boolean =>
  failed.every((each) => hasChoice(board, each, settings)) &&
  links.every(({ net, from }) => routed.some((way) => way.net === net && [way.from, way.to].includes(from)));

/** The most nets that a call of `route_step` names. */
export const MOST_NAMED = 16;
/** How long is looked for the nets that take others' room, in ms. */
export const FREED_MS = 15_000;

/**
 * Which signals among some nets take the room of what a step leaves closed off. None where the search for that fails.
 */
export async function takingRoom(
  result: Pick<WholeStep, "board" | "failed">,
  among: readonly string[],
  { geometry }: Settings,
  { specOf, freed: freedOn }: TakerTools,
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
  // Both tracks of a pair are drawn together, and only so.
  const whole = ({ by, nets }: Freed): Freed => {
    const pairs = (spec.pairs ?? []).filter((pair) => pair.nets.some((net) => nets.includes(net)));
    return { by, nets: unique([...nets, ...pairs.flatMap((pair) => pair.nets)]) };
  };
  const found = freed.map(whole);
  // A call names no more nets.
  const named = (count: number) => unique(found.slice(0, count).flatMap(({ by, nets }) => [by, ...nets]));
  return found.filter((_, i) => named(i + 1).length <= MOST_NAMED);
}
